// Who looks for what takes the time is told in terms of the client's network, whatever was made of it.
#include <set>

#include "tests/support/client.h"

namespace test {
namespace {

using enum DType;
using Nodes = std::set<uint32_t>;

// Layers with what often stands behind them. Notes who has work left: an op that has become a part of another
// has none.
struct Network : Client {
  Network(DType t, kernels::encoding e) : type(t), codes(e), last(input({1, 24, 24, 32}, t, e)) {}

  uint32_t list(coords size, std::vector<int32_t> const& x) { return constant(def(size, Int32), x); }
  template <class T> uint32_t filled(coords size, DType t, kernels::encoding e, T x) {
    return constant(def(size, t, e), std::vector<T>(size_t(size[0]) * size[1] * size[2] * size[3], x));
  }
  // Puts an op behind `last`, with `more` as its further operands, and makes it the new `last`.
  // That happens whether or not `works` is set; the flag just decides if the node is expected to
  // show up in the profile.
  void add(char const* op, std::vector<uint32_t> const& more, coords size, bool works = true) {
    std::vector<uint32_t> in = {last};
    in.insert(in.end(), more.begin(), more.end());
    last = node(op, in, size, type, codes);
    if (works) working.insert(last);
  }
  // One pixel of padding on each side makes up for the 3 by 3 filter: 24 + 2 - 3 + 1 = 24, so
  // layers can be chained. The constants don't pass through `add` and so are not expected to work.
  void layer(coords size) {
    coords const taps = {3, 3, 32, 32};
    uint32_t const weights = is_quantized(type) ? filled(taps, QUint8, {1 / 512.0f, 128}, uint8_t(130))
                                                : filled(taps, Float32, {}, 0.01f);
    uint32_t const bias = filled({1, 1, 1, 32}, Float32, {}, 0.1f), one = list({1, 1, 1, 2}, {1, 1});
    add("TKA_Conv2d", {weights, bias, one, list({1, 1, 2, 2}, {1, 1, 1, 1}), integer(1), one}, size);
  }

  DType const type;
  kernels::encoding const codes;
  uint32_t last;
  Nodes working;
};

// Runs the network once and collects the nodes that the op records name. Several records of one
// node fall together in the set.
Nodes with_cycles(Client& n, Bytes const& image) {
  n.run({image});
  std::vector<ProfileStat::op_record> ops(100);
  ProfileStat::yield_record yield;
  ProfileStat stat{};
  stat.ops = ops.data();
  stat.yields = &yield;
  EXPECT_EQ(n.graph().get_profiles(&stat, int(ops.size()), true), 0);
  Nodes nodes;
  for (uint32_t i = 0; i < stat.n_ops; ++i) nodes.insert(uint32_t(ops[i].op_id));
  return nodes;
}

TEST(ProfilesThreaded, NameTheNodesThatWork) {
  struct {
    DType type;
    kernels::encoding codes;
    bool clamps_behind_layers, clamps_behind_sums;  // are ops of their own
  } const kinds[] = {{QUint8, {1 / 32.0f, 0}, false, false},
                     {QUint8, {1 / 32.0f, 128}, true, true},
                     {QUInt16, {0x1p-13f, 32768}, true, true},
                     {Float32, {}, false, true},
                     {Float16, {}, true, true}};
  coords const all = {1, 24, 24, 32}, part = {1, 20, 24, 32};
  for (auto const& [type, codes, clamps_behind_layers, clamps_behind_sums] : kinds) {
    SCOPED_TRACE(DType_name(type) + std::string(" from ") + std::to_string(codes.offset));
    Network n(type, codes);
    // The input and the output don't come from `add`, so they are noted by hand: this one before
    // the first layer, the other as the id behind that of the last op.
    n.working.insert(n.last);
    for (int i = 0; i < 3; ++i) {
      // Kept for the sum below, which adds what went into the two layers to what came out of them.
      uint32_t const before = n.last;
      n.layer(all);
      n.add("TKA_Relu", {}, all, clamps_behind_layers);
      n.layer(all);
      n.add("TKA_ElementWiseAdd", {before}, all);
      n.add("TKA_Relu", {}, all, clamps_behind_sums);
    }
    n.layer(all);
    // Begin, end and stride for each axis: rows 2 up to 22 are the 20 of `part`.
    uint32_t const rows = n.list({1, 1, 4, 3}, {0, 1, 1, 2, 22, 1, 0, 24, 1, 0, 32, 1});
    n.add("TKA_Crop", {rows}, part);
    n.output({n.last});
    n.working.insert(n.last + 1);
    // Zeros will do as an image, since who worked is compared and not the values. Without clamps
    // of their own 13 nodes work, with both kinds of clamps 19.
    EXPECT_EQ(with_cycles(n, Bytes(24 * 24 * 32 * element_size(type))), n.working);
  }
}

}  // namespace
}  // namespace test
