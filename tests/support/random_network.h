// Random networks in fast memory, put together as a client does it, and what they compute:
//
//   test::RandomNetwork n(random, {{"df_subsequencer", "df_topo"}});
//   ASSERT_EQ(n.client.prepare(), 0);
//   EXPECT_EQ(n.run(), n.expected());
#pragma once
#include <numeric>
#include <random>

#include "include/op_unit.h"
#include "tests/support/client.h"
#include "tests/support/toy_ops.h"

using RandomNetworkTensor = cls::QUint8Crouton_TCM;

// Copies the client's flat input into fast memory in croutons; random_out_impl goes the other way.
// RandomOut is needed since the other ops here leave their results in fast memory.
inline int random_in_impl(RandomNetworkTensor& out, cls::QuantUint8 const& in) { return assign_repeated(out, in); }
inline int random_out_impl(cls::QuantUint8& out, RandomNetworkTensor const& in) { return assign_repeated(out, in); }
// Weighs a and b differently, so swapped operands change the result. For operands of 0 to 250 it
// is a whole number of at most 250 that fits a byte exactly: 100 and 50 give 351, which leaves
// 100.
inline float random_sum(float a, float b) { return fmodf(3 * a + b + 1, 251); }
// The body does not use `flags`. They make two distinct functions of one body, so that each can be
// registered with its own flags.
template <uint64_t flags>
int random_sum_impl(RandomNetworkTensor& out, RandomNetworkTensor const& a, RandomNetworkTensor const& b) {
  return pointwise(out, random_sum, a, b);
}
inline int random_sort_impl(RandomNetworkTensor& low, RandomNetworkTensor& high, RandomNetworkTensor const& a,
                            RandomNetworkTensor const& b) {
  return pointwise(low, fminf, a, b) | pointwise(high, fmaxf, a, b);
}
// The second half of the channels, and the channels of both, where they are.
inline int random_half_impl(RandomNetworkTensor&, RandomNetworkTensor const&) { return 0; }
// Moves no elements: `out` becomes a window into the storage of `in`, beginning at channel
// out.dim(3). With 256 channels in and 128 out that is channel 128, the start of the second half.
inline int random_half_place(RandomNetworkTensor& out, RandomNetworkTensor const& in) {
  share_storage(out, in, {0, 0, 0, out.dim(3)});
  return 0;
}
inline int random_join_impl(RandomNetworkTensor&, RandomNetworkTensor const&, RandomNetworkTensor const&) {
  return 0;
}
// Only block pointers are copied, those of `a` first, so the table of `out` must have room for
// both.
inline int random_join_place(RandomNetworkTensor& out, RandomNetworkTensor const& a,
                             RandomNetworkTensor const& b) {
  std::copy_n(a.blocktab_ptr(), a.blocktab_len(), out.blocktab_ptr());
  std::copy_n(b.blocktab_ptr(), b.blocktab_len(), out.blocktab_ptr() + a.blocktab_len());
  return 0;
}

namespace test {

inline void random_network_rows() {
  op<random_in_impl>("RandomIn");
  op<random_out_impl>("RandomOut");
  op<random_sum_impl<0>>("RandomSum");
  op<random_sum_impl<uses_zel>>("RandomZelSum", DEFAULT, uses_zel);
  op<random_sort_impl>("RandomSort");
  inplace<random_half_impl, random_half_place>("RandomHalf", DEFAULT, null_exec);
  inplace<random_join_impl, random_join_place>("RandomJoin", DEFAULT, null_exec);
}

// Builds the network and works out beside it, in plain loops, what each node must hold. After
// construction both are fixed, and run() can be repeated with the same image.
class RandomNetwork {
 public:
  // The limit on values is drawn anew before each step, so a network ends with 8 to 67 of them,
  // and short ones are far more likely.
  RandomNetwork(std::mt19937& random, std::vector<std::pair<char const*, char const*>> const& options)
      : client(options), random_(random) {
    register_once<random_network_rows>();
    add(client.input(size(most), DType::QUint8, plain), image_ = pixels(most));
    values_.back().in_main_memory = true;
    while (values_.size() < 8 + random_() % 60) add_step();
    // Values that nothing reads become the outputs; the others are checked only through what was
    // made of them. `results` and `expected_` grow together, so that run() and expected() have the
    // same order.
    std::vector<uint32_t> results;
    for (Value const& v : values_)
      if (!v.read) {
        results.push_back(v.in_main_memory ? v.node : node("RandomOut", {v.node}, channels(v)));
        expected_.push_back(v.data);
      }
    client.output(results);
  }

  std::vector<Bytes> run() { return client.run({bytes(image_)}); }
  std::vector<Bytes> expected() const {
    std::vector<Bytes> all;
    for (Pixels const& p : expected_) all.push_back(bytes(p));
    return all;
  }

  Client client;

 private:
  using Pixels = std::vector<uint8_t>;  // 8 by 8 of them, channel by channel
  struct Value {
    uint32_t node;
    Pixels data;
    bool in_main_memory = false, read = false;
  };
  static constexpr uint32_t most = 256;  // channels
  // With scale 1 and offset 0 a code is the number itself, so bytes can be compared directly with
  // what random_sum gives.
  static constexpr kernels::encoding plain = {1, 0};

  static coords size(uint32_t channels) { return {1, 8, 8, channels}; }
  static uint32_t channels(Value const& v) { return uint32_t(v.data.size()) / 64; }
  static Bytes bytes(Pixels const& p) {
    auto const* const first = reinterpret_cast<std::byte const*>(p.data());
    return {first, first + p.size()};
  }
  Pixels pixels(uint32_t channels) {
    Pixels p(64 * channels);
    // Stays within the 0 to 250 that random_sum yields too, so this holds for all data in the
    // network.
    for (uint8_t& x : p) x = uint8_t(random_() % 251);
    return p;
  }
  uint32_t node(char const* op, std::vector<uint32_t> const& inputs, uint32_t channels) {
    return client.node(op, inputs, size(channels), DType::QUint8, plain);
  }
  void add(uint32_t node, Pixels data) { values_.push_back({node, std::move(data)}); }

  // Mostly a late one.
  Value& pick(auto suits) {
    // Two times in three the choice is among the last five that suit, otherwise among all. The
    // reference is good only until the next add(), which may move the values.
    std::vector<Value*> all;
    for (Value& v : values_)
      if (suits(v)) all.push_back(&v);
    if (all.empty()) return values_[0];
    Value& v =
        *all[all.size() - 1 - random_() % (random_() % 3 ? std::min<size_t>(all.size(), 5) : all.size())];
    v.read = true;
    return v;
  }

  void add_step() {
    auto const in_tcm = [](Value const& v) { return !v.in_main_memory; };
    // The first two steps always bring data into fast memory, so that pick() has something to
    // find. Later, 1 is a half, 2 a join, 3 to 5 a RandomSum and 6 to 9 a RandomZelSum; a half or
    // join that the channel count forbids becomes a RandomSum.
    uint32_t const kind = values_.size() < 3 ? 0 : random_() % 10;
    if (kind == 0) {  // of the input, or of a constant
      Pixels const data = values_.size() % 2 ? image_ : pixels(most);
      uint32_t const from = values_.size() % 2
                                ? values_[0].node
                                : client.constant(Client::def(size(most), DType::QUint8, plain), data);
      values_[0].read = true;
      return add(node("RandomIn", {from}, most), data);
    }
    Value& a = pick(in_tcm);
    uint32_t const n = channels(a);
    // Halving stops at 32 channels and joining at `most`, so there are only 32, 64, 128 or 256.
    if (kind == 1 && n > 32) {
      Pixels half;
      for (size_t i = 0; i < a.data.size(); ++i)
        if (i % n >= n / 2) half.push_back(a.data[i]);
      return add(node("RandomHalf", {a.node}, n / 2), half);
    }
    // `a` itself suits, so there is always a `b`, and it may be the same node.
    Value& b = pick([&](Value const& v) { return in_tcm(v) && channels(v) == n; });
    if (kind == 2 && n < most) {
      Pixels both;
      // The channels of a pixel lie side by side in `data`, so the join takes turns: n bytes of
      // `a`, then n of `b`, for each of the 64 pixels.
      for (size_t at = 0; at < a.data.size(); at += n)
        for (Value const* const v : {&a, &b}) both.insert(both.end(), &v->data[at], &v->data[at] + n);
      return add(node("RandomJoin", {a.node, b.node}, 2 * n), both);
    }
    Pixels result(a.data.size());
    for (size_t i = 0; i < result.size(); ++i) result[i] = uint8_t(random_sum(a.data[i], b.data[i]));
    add(node(kind < 6 ? "RandomSum" : "RandomZelSum", {a.node, b.node}, n), result);
  }

  std::mt19937& random_;
  std::vector<Value> values_;
  Pixels image_;
  std::vector<Pixels> expected_;
};

}  // namespace test
