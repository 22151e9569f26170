// Networks of ops drawn at random. Rules that are right one by one may still build, together, what nothing
// implements or what gives other values. A new family adds a step for its ops.
#include <functional>
#include <optional>

#include "include/rule_families.h"
#include "tests/support/checked_network.h"

namespace test {
namespace {

// Each op works on an earlier result that it is meant for, mostly the last one.
class RandomNetwork {
 public:
  explicit RandomNetwork(unsigned seed) : random_(seed), n_(options()) {
    std::vector<CheckedNetwork::Input> inputs(1 + below(2));
    for (auto& [size, format, low, high] : inputs) {
      size = {one_of({1u, 1u, 1u, 2u}), 1 + below(20), 1 + below(12), one_of({1u, 3u, 8u, 32u, 37u})};
      if (below(12) == 0) size = {1, 1 + below(10), 1 + below(4), 260};
      if (below(40) == 0) size = {1, 20 + below(30), 40, 96};  // more than fast memory may hold of it
      format = one_of({floats, floats, bytes, bytes, words, any_format()});
    }
    if (below(4) == 0) made_.push_back({n_.constant(inputs[0]), false});
    for (Node const& x : n_.inputs(inputs)) made_.push_back({x, false});
  }

  void expect_results() {
    std::vector<Step> const all = steps();
    for (size_t const wanted = made_.size() + 1 + below(8); made_.size() < wanted;) {
      Result const& x = below(4) ? made_.back() : made_[below(made_.size())];
      if (std::optional<Result> const y = all[below(all.size())](x)) made_.push_back(*y);
    }
    std::vector<Node> outputs = {made_.back().node};
    while (below(3) == 0) outputs.push_back(made_[below(made_.size())].node);
    n_.expect_results(outputs);
  }

 private:
  struct Result {
    Node node;
    bool blocked;  // it may be in croutons
  };
  using Maybe = std::optional<Result>;  // nothing: the op is not meant for this tensor
  using Step = std::function<Maybe(Result const&)>;

  uint32_t below(size_t n) { return random_() % n; }
  template <class T> T one_of(std::initializer_list<T> all) { return all.begin()[below(all.size())]; }
  Format any_codes() { return one_of({bytes, finer_bytes, words, finer_words, signed_bytes, signed_words}); }
  Format any_format() { return one_of({any_codes(), any_codes(), floats, halves, wide_codes}); }
  static bool is(Node const& x, std::initializer_list<DType> types) {
    return std::ranges::count(types, x.format.type);
  }
  static bool has_croutons(Node const& x) {
    return is(x, {DType::QUint8, DType::QInt8, DType::QUInt16, DType::Float16});
  }

  CheckedNetwork::Options options() {
    return {{"tile_height", one_of({"8", "8", "4", "16"})},
            {"disable_wide_croutons", one_of({"1", "0"})},
            {"vtcm_mb", one_of({"1", "4"})}};
  }

  std::vector<Step> steps() {
    std::vector<Step> all;
    for (auto const step :
         {&RandomNetwork::quantize, &RandomNetwork::dequantize, &RandomNetwork::requantize,
          &RandomNetwork::no_op, &RandomNetwork::change_layout, &RandomNetwork::through_vtcm,
          &RandomNetwork::clamp, &RandomNetwork::look_up, &RandomNetwork::window, &RandomNetwork::join})
      all.push_back(std::bind_front(step, this));
    return all;
  }

  Maybe quantize(Result const& x) {
    if (is(x.node, {DType::QUint8}) && !x.blocked)
      return Result{n_.convert("TKA_Quantize", x.node, one_of({bytes, finer_bytes})), false};
    if (!is(x.node, {DType::Float32})) return {};
    return Result{n_.convert("TKA_Quantize", x.node, one_of({bytes, finer_bytes, words, signed_words})),
                  false};
  }
  Maybe dequantize(Result const& x) {
    if (is(x.node, {DType::Float32})) return {};
    return Result{n_.convert("TKA_Dequantize", x.node, floats), false};
  }
  Maybe requantize(Result const& x) {
    if (below(3) == 0) return Result{n_.convert("Cast", x.node, any_format()), false};
    if (!is_quantized(x.node.format.type)) return {};
    return Result{n_.convert("Requantize", x.node, any_codes()), x.blocked};
  }
  Maybe no_op(Result const& x) {
    if (is(x.node, {DType::QUint8}) && !x.blocked && below(2))
      return Result{n_.pass("NullRequant", x.node), false};
    return Result{n_.pass(one_of({"Nop", "InhibitConstProp"}), x.node), false};
  }
  Maybe change_layout(Result const& x) {
    if (!has_croutons(x.node)) return {};
    if (!x.blocked && is(x.node, {DType::QUint8, DType::QUInt16}) && below(4) == 0) {
      std::string const type = is(x.node, {DType::QUint8}) ? "qu8" : "qu16";
      return Result{n_.pass("crt_to_" + type, n_.pass(type + "_to_crt", x.node)), false};
    }
    bool const blocked = below(3);
    return Result{n_.pass(blocked ? "ForceFormat_Crouton" : "ForceFormat_Flat", x.node), blocked};
  }
  Maybe through_vtcm(Result const& x) {
    bool const flat =
        !x.blocked && is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32, DType::Float16}) && below(2);
    auto const [b, h, w, d] = x.node.size;
    bool const fits = elements({b, h + 7, w + 7, d + 31}) < 100'000;
    if (!fits || (!flat && !has_croutons(x.node))) return {};
    rules::Moves const& moves = flat ? rules::flats : rules::croutons;
    return Result{n_.pass(moves.out_of, n_.pass(moves.into, x.node)), !flat};
  }
  Maybe clamp(Result const& x) {
    if (below(3) == 0)
      return Result{n_.map("TKA_Relu", x.node, [](float v) { return std::max(v, 0.0f); }), x.blocked};
    float const low = -float(below(30)) / 4, high = float(1 + below(30)) / 4;
    auto const clamped = [=](float v) { return std::clamp(v, low, high); };
    return Result{n_.map("TKA_ReluMinMax", x.node, clamped, {n_.client.scalar(low), n_.client.scalar(high)}),
                  x.blocked};
  }
  Maybe look_up(Result const& x) {
    if (!is(x.node, {DType::QUint8})) return {};
    return Result{below(2) ? n_.map("Floor", x.node, floorf) : n_.map("Ceiling", x.node, ceilf), x.blocked};
  }
  Maybe window(Result const& x) {
    coords before = {}, start = {}, size = x.node.size;
    for (int i = 0; i < 4; ++i) {
      uint32_t const sixths = i == 1 || i == 2 ? 4 : 1;  // mostly rows and columns
      if (below(6) >= sixths) continue;
      uint32_t const most_padding = i == 0 ? 1 : 4;
      before[i] = below(2) * below(most_padding + 1);
      start[i] = below(2) * below(size[i]);
      size[i] = 1 + below(before[i] + size[i] - start[i] + most_padding);
    }
    return Result{n_.window(x.node, before, start, size, one_of({0.0f, 0.0f, 1.75f})), x.blocked};
  }
  Maybe join(Result const& x) {
    Result const& other = made_[below(made_.size())];
    int const axis = below(4);
    coords size = other.node.size;
    size[axis] = x.node.size[axis];
    if (size != x.node.size || other.node.format.type != x.node.format.type) return {};
    return Result{n_.join(axis, x.node, other.node), x.blocked || other.blocked};
  }

  std::mt19937 random_;
  CheckedNetwork n_;
  std::vector<Result> made_;
};

TEST(NetworksThreaded, OfRandomOpsRunAndAreRight) {
  for (unsigned seed = 0; seed < 500 && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    RandomNetwork(seed).expect_results();
  }
}

}  // namespace
}  // namespace test
