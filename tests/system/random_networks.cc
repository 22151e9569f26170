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
      Result const x = below(4) ? made_.back() : made_[below(made_.size())];
      std::optional<Result> y = all[below(all.size())](x);
      if (!y) continue;
      if (x.error > 0) y->error += x.error + rounding(y->node);
      y->node.tolerance = y->error / y->node.format.step_at(0);
      made_.push_back(*y);
    }
    std::vector<Node> outputs = {made_.back().node};
    while (below(3) == 0) outputs.push_back(made_[below(made_.size())].node);
    n_.expect_results(outputs);
  }

 private:
  struct Result {
    Node node;
    bool blocked;     // it may be in croutons
    float error = 0;  // at most. What a step says adds to that of its input, which no step makes larger
  };
  static float rounding(Node const& x) { return std::max(x.format.step_at(8), 0.0001f); }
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
    return {{"initial_sequencer", one_of({"df", "df", "stcut"})},
            {"tile_height", one_of({"8", "8", "4", "16"})},
            {"disable_wide_croutons", one_of({"1", "0"})},
            {"vtcm_mb", one_of({"1", "4"})}};
  }

  std::vector<Step> steps() {
    std::vector<Step> all;
    for (auto const step :
         {&RandomNetwork::quantize, &RandomNetwork::dequantize, &RandomNetwork::requantize,
          &RandomNetwork::no_op, &RandomNetwork::change_layout, &RandomNetwork::through_vtcm,
          &RandomNetwork::clamp, &RandomNetwork::look_up, &RandomNetwork::window, &RandomNetwork::join,
          &RandomNetwork::convolve, &RandomNetwork::convolve, &RandomNetwork::pool, &RandomNetwork::combine,
          &RandomNetwork::reduce, &RandomNetwork::normalise, &RandomNetwork::scale, &RandomNetwork::rearrange,
          &RandomNetwork::softmax})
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
    if (!is(x.node, {DType::QUint8}) || x.error > 0) return {};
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
    float const error = other.error > 0 ? other.error + rounding(x.node) : 0;
    return Result{n_.join(axis, x.node, other.node), x.blocked || other.blocked, error};
  }

  // ---- Steps with results between the codes

  uint32_t integers(coords size, std::vector<float> const& x) {
    return n_.constant({0, size, test::integers, x}).id;
  }
  uint32_t pair(uint32_t a, uint32_t b) { return integers({1, 1, 1, 2}, {float(a), float(b)}); }
  Format of_same_type(Node const& x) {
    if (is(x, {DType::QUint8})) return one_of({bytes, finer_bytes});
    if (is(x, {DType::QUInt16})) return one_of({words, finer_words});
    return x.format;
  }

  // Windows of an image that lies between `before` and more padding, and how many there are.
  struct Windows {
    uint32_t size, stride, before, after;
    uint32_t along(uint32_t extent) const { return (extent + before + after - size) / stride + 1; }
  };
  std::optional<Windows> windows_of(Node const& x) {
    uint32_t const size = one_of({1u, 2u, 3u, 3u, 5u}), stride = one_of({1u, 1u, 2u});
    Windows const w = {size, stride, below((size + 1) / 2), below((size + 1) / 2)};
    if (std::min(x.size[1], x.size[2]) + w.before + w.after < size) return {};
    return w;
  }
  uint32_t pads(Windows const& w) {
    return integers({1, 1, 2, 2}, {float(w.before), float(w.after), float(w.before), float(w.after)});
  }

  // Each result is half the difference of two elements, so that no error grows.
  Maybe convolve(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    std::optional<Windows> const w = windows_of(x.node);
    if (!w) return {};
    uint32_t const depth = x.node.size[3], channels = one_of({1u, 32u, 37u, 40u}), n = w->size;
    coords const filter = {n, n, depth, channels};
    Node weights = {0, filter, {DType::QUint8, {1 / 64.0f, 128}}, std::vector<float>(elements(filter))};
    std::vector<std::array<uint32_t, 2>> taps(channels);  // row, column and channel in one
    for (uint32_t c = 0; c < channels; ++c) {
      taps[c] = {below(n * n * depth), below(n * n * depth)};
      weights.values[taps[c][0] * channels + c] += 0.5f;
      weights.values[taps[c][1] * channels + c] -= 0.5f;
    }
    auto const element = [&](coords c, uint32_t tap) {
      uint32_t const row = c[1] * w->stride + tap / depth / n - w->before,
                     column = c[2] * w->stride + tap / depth % n - w->before;
      return row < x.node.size[1] && column < x.node.size[2] ? x.node.at({c[0], row, column, tap % depth})
                                                             : 0;
    };
    Node const y = n_.node(
        "TKA_Conv2d",
        {x.node.id, n_.constant(weights).id, n_.constant({{1, 1, 1, channels}, wide_codes, 0, 0}).id,
         pair(w->stride, w->stride), pads(*w), n_.client.integer(1), pair(1, 1)},
        {x.node.size[0], w->along(x.node.size[1]), w->along(x.node.size[2]), channels}, of_same_type(x.node),
        [&](coords c) { return (element(c, taps[c[3]][0]) - element(c, taps[c[3]][1])) / 2; });
    return Result{y, true, std::max(rounding(y), 1 / 60.0f)};  // sums of 16-bit codes lose their last 8 bits
  }

  Maybe pool(Result const& x) {
    std::optional<Windows> const w = windows_of(x.node);
    if (!w || !is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    bool const mean = below(2);
    std::vector<uint32_t> operands = {x.node.id, pair(w->size, w->size), pair(w->stride, w->stride),
                                      pads(*w)};
    if (mean) operands.push_back(n_.client.integer(1));  // padding counts
    auto const plain = [&](coords c) {
      float most = -INFINITY, sum = 0;
      for (uint32_t i = 0; i < w->size; ++i)
        for (uint32_t k = 0; k < w->size; ++k) {
          uint32_t const row = c[1] * w->stride + i - w->before, column = c[2] * w->stride + k - w->before;
          if (row >= x.node.size[1] || column >= x.node.size[2]) continue;
          float const element = x.node.at({c[0], row, column, c[3]});
          most = std::max(most, element), sum += element;
        }
      return mean ? sum / float(w->size * w->size) : most;
    };
    Node const y =
        n_.node(mean ? "TKA_PoolAvg2d" : "TKA_PoolMax2d", operands,
                {x.node.size[0], w->along(x.node.size[1]), w->along(x.node.size[2]), x.node.size[3]},
                x.node.format, plain);
    return Result{y, true, mean ? std::max(rounding(y), 0.005f) : 0};
  }

  // Two results, or a result and a constant; a sum is clamped to what every format holds.
  Maybe combine(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    Result const other = made_[below(made_.size())];
    Format const out = of_same_type(x.node);
    if (below(2) || other.node.size != x.node.size || other.node.format.type != x.node.format.type) {
      Node const factor = n_.constant({{1, 1, 1, below(2) ? x.node.size[3] : 1}, x.node.format, -1, 1});
      Node const y =
          n_.node("TKA_ElementWiseMultiply", {x.node.id, factor.id}, x.node.size, out, [&](coords c) {
            return x.node.at(c) * factor.at({0, 0, 0, c[3] % factor.size[3]});
          });
      return Result{y, true, rounding(y)};
    }
    bool const sum = below(2);
    auto const clamped = [](float v) { return std::clamp(v, -8.0f, 8.0f); };
    Node const y = n_.node(sum ? "TKA_ElementWiseAdd" : "TKA_ElementWiseMaximum", {x.node.id, other.node.id},
                           x.node.size, out, [&](coords c) {
                             float const a = x.node.at(c), b = other.node.at(c);
                             return sum ? a + b : std::max(a, b);
                           });
    if (!sum) return Result{y, true, other.error + rounding(y)};
    return Result{n_.map("TKA_ReluMinMax", y, clamped, {n_.client.scalar(-8), n_.client.scalar(8)}),
                  x.blocked, other.error + rounding(y)};
  }

  // What the elements along some axes have in common.
  struct Group {
    float least = INFINITY, most = -INFINITY;
    double sum = 0, squares = 0, n = 0;
    double mean() const { return sum / n; }
    double variance() const { return squares / n - mean() * mean(); }
  };
  std::vector<Group> groups(Node const& x, coords size) {
    std::vector<Group> all(elements(size));
    kernels::each_coords(x.size, [&](coords c) {
      float const v = x.at(c);
      Group& g = all[index(size, c)];
      g = {std::min(g.least, v), std::max(g.most, v), g.sum + v, g.squares + double(v) * v, g.n + 1};
    });
    return all;
  }
  // Of a tensor with an extent of 1 along the axes of a group.
  static size_t index(coords size, coords c) {
    size_t at = 0;
    for (int i = 0; i < 4; ++i) at = at * size[i] + (size[i] == 1 ? 0 : c[i]);
    return at;
  }
  uint32_t some_axes(coords& size) {
    std::vector<float> axes;
    for (uint32_t i = 0; i < 4; ++i)
      if (below(2)) axes.push_back(float(i) - float(4 * below(2))), size[i] = 1;
    if (axes.empty()) axes.push_back(3), size[3] = 1;
    return integers({1, 1, 1, uint32_t(axes.size())}, axes);
  }

  Maybe reduce(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    struct Kind {
      char const* op;
      float (*result)(Group const&);
    };
    auto const& [op, result] =
        one_of<Kind>({{"TKA_ReduceMin", [](Group const& g) { return g.least; }},
                      {"TKA_ReduceMax", [](Group const& g) { return g.most; }},
                      {"TKA_ReduceMean", [](Group const& g) { return float(g.mean()); }}});
    coords size = x.node.size;
    uint32_t const axes = some_axes(size);
    std::vector<Group> const all = groups(x.node, size);
    Node const y = n_.node(op, {x.node.id, axes, n_.client.integer(1)}, size, of_same_type(x.node),
                           [&](coords c) { return result(all[index(size, c)]); });
    return Result{y, true, rounding(y)};
  }

  // Variances and sums of squares count from 1 on, so errors don't grow much.
  Maybe normalise(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    uint32_t const one = n_.constant({0, {1, 1, 1, 1}, floats, {1}}).id;
    Format const out = of_same_type(x.node);
    coords size = x.node.size;
    if (below(2)) {
      if (x.error > 0) return {};
      uint32_t const axes = some_axes(size);
      std::vector<Group> const all = groups(x.node, size);
      Node const y = n_.node("TKA_L2Norm", {x.node.id, axes, one}, x.node.size, out, [&](coords c) {
        return float(x.node.at(c) / std::sqrt(all[index(size, c)].squares + 1));
      });
      return Result{y, true, rounding(y)};
    }
    size[1] = size[2] = 1;
    std::vector<Group> const all = groups(x.node, size);
    coords const channels = {1, 1, 1, size[3]};
    Node const gamma = n_.constant({channels, floats, -0.25f, 0.25f}),
               beta = n_.constant({channels, floats, -1, 1});
    Node const y =
        n_.node("TKA_InstanceNorm", {x.node.id, gamma.id, beta.id, one}, x.node.size, out, [&](coords c) {
          Group const& g = all[index(size, c)];
          double const unit = (x.node.at(c) - g.mean()) / std::sqrt(g.variance() + 1);
          return float(unit * gamma.at({0, 0, 0, c[3]}) + beta.at({0, 0, 0, c[3]}));
        });
    return Result{y, true, rounding(y) + 2 * x.error};
  }
  Maybe scale(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    bool const codes = is_quantized(x.node.format.type);
    coords const channels = {1, 1, 1, x.node.size[3]};
    Node const weights =
                   n_.constant({channels, codes ? Format{DType::QUint8, {1 / 64.0f, 128}} : floats, -1, 1}),
               bias = n_.constant({channels, codes ? wide_codes : floats, -1, 1});
    Node const y = n_.node("TKA_Batchnorm", {x.node.id, weights.id, bias.id}, x.node.size,
                           of_same_type(x.node), [&](coords c) {
                             coords const channel = {0, 0, 0, c[3]};
                             return x.node.at(c) * weights.at(channel) + bias.at(channel);
                           });
    return Result{y, true, rounding(y) + 1 / 60.0f};
  }

  Maybe rearrange(Result const& x) {
    auto const [b, h, w, d] = x.node.size;
    switch (below(3)) {
      case 0: {
        Node y = x.node;
        y.size = {1, b, h * w, d};
        return Result{
            n_.node("TKA_Reshape", {x.node.id}, y.size, y.format, [&](coords c) { return y.at(c); }), true};
      }
      case 1:
        return Result{n_.node("Transpose", {x.node.id, integers({1, 1, 1, 4}, {0, 2, 1, 3})}, {b, w, h, d},
                              x.node.format,
                              [&](coords c) {
                                return x.node.at({c[0], c[2], c[1], c[3]});
                              }),
                      true};
      default:
        if (h % 2 || w % 2 || d > 40) return {};
        return Result{
            n_.node("TKA_SpaceToDepth", {x.node.id, pair(2, 2)}, {b, h / 2, w / 2, 4 * d}, x.node.format,
                    [&, d = d](coords c) {
                      uint32_t const pixel = c[3] / d;
                      return x.node.at({c[0], 2 * c[1] + pixel / 2, 2 * c[2] + pixel % 2, c[3] % d});
                    }),
            true};
    }
  }

  Maybe softmax(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::Float32}) || below(2)) return {};
    Format const probability = is(x.node, {DType::QUint8}) ? Format{DType::QUint8, {1 / 256.0f, 0}} : floats;
    Node const y =
        n_.node("TKA_Softmax", {x.node.id, n_.client.scalar(1)}, x.node.size, probability, [&](coords c) {
          float sum = 0;
          for (uint32_t i = 0; i < x.node.size[3]; ++i)
            sum += std::exp(x.node.at({c[0], c[1], c[2], i}) - x.node.at(c));
          return 1 / sum;
        });
    return Result{n_.convert("Requantize", y, is(y, {DType::QUint8}) ? bytes : floats), true,
                  2 * rounding(y) + 0.25f};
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
