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
         {&RandomNetwork::quantize,  &RandomNetwork::dequantize,    &RandomNetwork::requantize,
          &RandomNetwork::no_op,     &RandomNetwork::change_layout, &RandomNetwork::through_vtcm,
          &RandomNetwork::clamp,     &RandomNetwork::look_up,       &RandomNetwork::window,
          &RandomNetwork::join,      &RandomNetwork::convolve,      &RandomNetwork::convolve,
          &RandomNetwork::pool,      &RandomNetwork::combine,       &RandomNetwork::reduce,
          &RandomNetwork::normalise, &RandomNetwork::scale,         &RandomNetwork::rearrange,
          &RandomNetwork::select,    &RandomNetwork::split,         &RandomNetwork::slope,
          &RandomNetwork::compare,   &RandomNetwork::connect,       &RandomNetwork::softmax})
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

  // Along one axis: `size` neighbours that lie `gap` apart, at each `stride`, in an image with padding on
  // both sides.
  struct Taps {
    uint32_t size, gap, stride, before, after;
    uint32_t reach() const { return (size - 1) * gap + 1; }
    uint32_t count(uint32_t extent) const { return (extent + before + after - reach()) / stride + 1; }
  };
  Taps taps_along(uint32_t extent, std::initializer_list<uint32_t> gaps = {1}) {
    for (;;) {
      uint32_t const size = one_of({1u, 2u, 3u, 3u, 4u, 5u, 7u});
      Taps const t = {size, one_of(gaps), one_of({1u, 1u, 2u, 3u}), below(size), below(size)};
      if (extent + t.before + t.after >= t.reach()) return t;
    }
  }
  uint32_t pads(Taps const& rows, Taps const& columns) {
    return integers({1, 1, 2, 2},
                    {float(rows.before), float(rows.after), float(columns.before), float(columns.after)});
  }

  // Each result is half the difference of two elements, so that no error grows.
  Maybe convolve(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, depth] = x.node.size;
    Taps const v = taps_along(h, {1, 1, 2, 3}), u = taps_along(w, {1, 1, 2, 3});
    uint32_t groups = one_of({1u, 1u, 2u, 4u, depth});
    if (depth % groups || groups > 64) groups = 1;
    uint32_t const inputs = depth / groups, outputs = one_of({1u, 3u, 16u, 33u}), channels = groups * outputs;
    coords const size = {b, v.count(h), u.count(w), channels}, filter = {v.size, u.size, inputs, channels};
    if (channels > 130 || elements(size) > 60'000) return {};
    Node weights = {0, filter, {DType::QUint8, {1 / 64.0f, 128}}, {}};
    Pairs const pairs = half_differences(weights, elements(filter) / channels, channels);
    auto const element = [&, h = h, w = w](coords c, uint32_t tap) {  // row, column and channel in one
      uint32_t const row = c[1] * v.stride + tap / inputs / u.size * v.gap - v.before,
                     column = c[2] * u.stride + tap / inputs % u.size * u.gap - u.before;
      return row < h && column < w ? x.node.at({c[0], row, column, c[3] / outputs * inputs + tap % inputs})
                                   : 0;
    };
    Node const bias = n_.constant({{1, 1, 1, channels}, wide_codes, -1, 1});
    Node const y = n_.node("TKA_Conv2d",
                           {x.node.id, n_.constant(weights).id, bias.id, pair(v.stride, u.stride), pads(v, u),
                            n_.client.integer(int(groups)), pair(v.gap, u.gap)},
                           size, of_same_type(x.node), [&](coords c) {
                             auto const& [plus, minus] = pairs[c[3]];
                             return (element(c, plus) - element(c, minus)) / 2 + bias.values[c[3]];
                           });
    return Result{y, true, std::max(rounding(y), 1 / 30.0f)};  // sums of 16-bit codes lose their last 8 bits
  }

  // Two inputs for each output of a layer.
  using Pairs = std::vector<std::array<uint32_t, 2>>;
  // Weights [inputs, outputs], which may be transposed.
  Pairs half_differences(Node& weights, uint32_t inputs, uint32_t outputs, bool transposed = false) {
    weights.values.assign(inputs * outputs, 0);
    Pairs pairs(outputs);
    for (uint32_t i = 0; i < outputs; ++i) {
      auto const weight = [&](uint32_t input) -> float& {
        return weights.values[transposed ? i * inputs + input : input * outputs + i];
      };
      pairs[i] = {below(inputs), below(inputs)};
      weight(pairs[i][0]) += 0.5f;
      weight(pairs[i][1]) -= 0.5f;
    }
    return pairs;
  }

  Maybe connect(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, depth] = x.node.size;
    uint32_t const inputs = depth, outputs = one_of({1u, 8u, 33u, 64u});
    bool const codes = is_quantized(x.node.format.type);
    Node weights = {0, {1, 1, outputs, inputs}, codes ? Format{DType::QUint8, {1 / 64.0f, 128}} : floats, {}};
    Pairs const pairs = half_differences(weights, inputs, outputs, true);
    Node const bias = n_.constant({{1, 1, 1, outputs}, codes ? wide_codes : floats, -1, 1});
    Node const y = n_.node("TKA_FullyConnected", {x.node.id, n_.constant(weights).id, bias.id},
                           {1, 1, b * h * w, outputs}, of_same_type(x.node), [&](coords c) {
                             auto const& [plus, minus] = pairs[c[3]];
                             float const* const row = &x.node.values[size_t(c[2]) * inputs];
                             return (row[plus] - row[minus]) / 2 + bias.values[c[3]];
                           });
    return Result{y, true, std::max(rounding(y), 1 / 30.0f)};
  }

  Maybe pool(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, d] = x.node.size;
    Taps const v = taps_along(h), u = taps_along(w);
    bool const mean = below(2);
    std::vector<uint32_t> operands = {x.node.id, pair(v.size, u.size), pair(v.stride, u.stride), pads(v, u)};
    if (mean) operands.push_back(n_.client.integer(1));  // padding counts
    auto const plain = [&, h = h, w = w](coords c) {
      float most = -INFINITY, sum = 0;
      for (uint32_t i = 0; i < v.size; ++i)
        for (uint32_t k = 0; k < u.size; ++k) {
          uint32_t const row = c[1] * v.stride + i - v.before, column = c[2] * u.stride + k - u.before;
          if (row >= h || column >= w) continue;
          float const element = x.node.at({c[0], row, column, c[3]});
          most = std::max(most, element), sum += element;
        }
      return mean ? sum / float(v.size * u.size) : most;
    };
    Node const y = n_.node(mean ? "TKA_PoolAvg2d" : "TKA_PoolMax2d", operands, {b, v.count(h), u.count(w), d},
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
                  x.blocked || other.blocked, other.error + rounding(y)};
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

  static bool has_moves(Node const& x) {
    return is(x, {DType::QUint8, DType::QUInt16, DType::Float32, DType::Float16, DType::Int32});
  }
  // Each element comes from one of x.
  struct Move {
    char const* op;
    std::vector<uint32_t> operands;  // behind x
    coords size;
    std::function<coords(coords)> source;
  };
  Maybe moved(Result const& x, Move const& m) {
    if (elements(m.size) > 100'000 || !has_moves(x.node)) return {};
    std::vector<uint32_t> operands = m.operands;
    operands.insert(operands.begin(), x.node.id);
    Node const y =
        n_.node(m.op, operands, m.size, x.node.format, [&](coords c) { return x.node.at(m.source(c)); });
    return Result{y, true};
  }

  Maybe rearrange(Result const& x) {
    coords const size = x.node.size;
    auto const [b, h, w, d] = size;
    uint32_t const bh = 1 + below(3), bw = 1 + below(3);
    switch (below(3)) {
      case 0: {
        coords const folded =
            one_of<coords>({{1, b, h * w, d}, {1, 1, b * h, w * d}, {b, w, h, d}, {1, b * w, 1, h * d}});
        return moved(x, {"TKA_Reshape", {}, folded, [=, w = w, h = h, d = d](coords c) {
                           uint32_t const at =
                               ((c[0] * folded[1] + c[1]) * folded[2] + c[2]) * folded[3] + c[3];
                           return coords{at / d / w / h, at / d / w % h, at / d % w, at % d};
                         }});
      }
      case 1: {
        coords order = {0, 1, 2, 3}, to;
        std::shuffle(order.begin(), order.end(), random_);
        for (int i = 0; i < 4; ++i) to[i] = size[order[i]];
        std::vector<float> const numbers(order.begin(), order.end());
        return moved(x, {"Transpose", {integers({1, 1, 1, 4}, numbers)}, to, [=](coords c) {
                           coords from;
                           for (int i = 0; i < 4; ++i) from[order[i]] = c[i];
                           return from;
                         }});
      }
      default:
        return exchange(x, bh, bw);
    }
  }

  // Pixels go into the depth or the batch, or come from there.
  Maybe exchange(Result const& x, uint32_t bh, uint32_t bw) {
    auto const [b, h, w, d] = x.node.size;
    uint32_t const block = pair(bh, bw), n = bh * bw, images = b, depth = d;
    uint32_t const nothing = integers({1, 1, 2, 2}, {0, 0, 0, 0});
    bool const whole = h % bh == 0 && w % bw == 0;
    switch (below(4)) {
      case 0:
        if (!whole) return {};
        return moved(x, {"TKA_SpaceToDepth", {block}, {b, h / bh, w / bw, d * n}, [=](coords c) {
                           uint32_t const pixel = c[3] / depth;
                           return coords{c[0], c[1] * bh + pixel / bw, c[2] * bw + pixel % bw, c[3] % depth};
                         }});
      case 1:
        if (d % n) return {};
        return moved(
            x,
            {"TKA_DepthToSpace", {block}, {b, h * bh, w * bw, d / n}, [=](coords c) {
               return coords{c[0], c[1] / bh, c[2] / bw, (c[1] % bh * bw + c[2] % bw) * (depth / n) + c[3]};
             }});
      case 2:
        if (!whole) return {};
        return moved(x, {"TKA_SpaceToBatch", {block, nothing}, {b * n, h / bh, w / bw, d}, [=](coords c) {
                           uint32_t const pixel = c[0] / images;
                           return coords{c[0] % images, c[1] * bh + pixel / bw, c[2] * bw + pixel % bw, c[3]};
                         }});
      default:
        if (b % n) return {};
        return moved(
            x,
            {"TKA_BatchToSpace", {block, nothing}, {b / n, h * bh, w * bw, d}, [=](coords c) {
               return coords{(c[1] % bh * bw + c[2] % bw) * (images / n) + c[0], c[1] / bh, c[2] / bw, c[3]};
             }});
    }
  }

  // Some elements are left out, or come more than once.
  Maybe select(Result const& x) {
    coords const size = x.node.size;
    coords to = size;
    switch (below(5)) {
      case 0: {
        std::vector<float> times(4, 1);
        for (int i = 0; i < 4; ++i)
          if (below(3) == 0) times[i] = float(1 + below(3)), to[i] *= uint32_t(times[i]);
        return moved(x, {"TKA_Tile", {integers({1, 1, 1, 4}, times)}, to, [=](coords c) {
                           for (int i = 0; i < 4; ++i) c[i] %= size[i];
                           return c;
                         }});
      }
      case 1: {
        coords begin, stride;
        std::vector<float> ranges;
        for (int i = 0; i < 4; ++i) {
          begin[i] = below(2) * below(size[i]);
          stride[i] = below(3) ? 1 : 1 + below(3);
          uint32_t const end = begin[i] + 1 + below(size[i] - begin[i]);
          to[i] = (end - begin[i] + stride[i] - 1) / stride[i];
          ranges.insert(ranges.end(), {float(begin[i]), float(end), float(stride[i])});
        }
        return moved(x, {"TKA_StridedSlice", {integers({1, 1, 4, 3}, ranges)}, to, [=](coords c) {
                           for (int i = 0; i < 4; ++i) c[i] = begin[i] + c[i] * stride[i];
                           return c;
                         }});
      }
      case 2: {
        uint32_t const scheme = 1 + below(2);
        coords before{};
        std::vector<float> amounts;
        for (int i = 0; i < 4; ++i) {
          uint32_t const most = std::min(size[i] - (scheme == 2), 4u);
          before[i] = below(2) * below(most + 1);
          uint32_t const after = below(2) * below(most + 1);
          to[i] += before[i] + after;
          amounts.insert(amounts.end(), {float(before[i]), float(after)});
        }
        return moved(x,
                     {"TKA_Pad",
                      {n_.client.integer(int(scheme)), integers({1, 1, 4, 2}, amounts), n_.client.scalar(0)},
                      to,
                      [=](coords c) {
                        for (int i = 0; i < 4; ++i) {
                          int const n = int(size[i]), at = int(c[i]) - int(before[i]), edge = scheme == 1;
                          c[i] = uint32_t(at < 0 ? -at - edge : at >= n ? 2 * n - 2 + edge - at : at);
                        }
                        return c;
                      }});
      }
      case 3: {
        if (!is(x.node, {DType::QUint8})) return {};
        int const axis = int(below(4));
        std::vector<float> indices(1 + below(5));
        for (float& i : indices) i = float(below(size[axis]));
        to[axis] = uint32_t(indices.size());
        return moved(x, {"TKA_Gather",
                         {integers({1, 1, 1, to[axis]}, indices), n_.client.integer(axis)},
                         to,
                         [=](coords c) {
                           c[axis] = uint32_t(indices[c[axis]]);
                           return c;
                         }});
      }
      default: {
        uint32_t const fh = 1 + below(3), fw = 1 + below(3);
        to[1] *= fh, to[2] *= fw;
        return moved(x, {"TKA_ResizeNearestNeighbor",
                         {n_.client.integer(0), n_.client.integer(int(below(2)))},
                         to,
                         [=](coords c) {
                           return coords{c[0], c[1] / fh, c[2] / fw, c[3]};
                         }});
      }
    }
  }

  Maybe split(Result const& x) {
    if (!has_moves(x.node)) return {};
    int const axis = int(below(4));
    coords first = x.node.size, second = first;
    if (first[axis] < 2) return {};
    uint32_t const at = 1 + below(first[axis] - 1);
    first[axis] = at, second[axis] -= at;
    auto const parts =
        n_.nodes("TKA_Split", {x.node.id, n_.client.integer(axis), integers({1, 1, 1, 2}, {0, float(at)})},
                 {{first, x.node.format, [&](coords c) { return x.node.at(c); }},
                  {second, x.node.format, [&](coords c) {
                     c[axis] += at;
                     return x.node.at(c);
                   }}});
    return Result{parts[below(2)], true};
  }

  // A slope below 0, with an element for each channel or pixel, or one for all.
  Maybe slope(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    coords size = x.node.size;
    for (int i = 0; i < 4; ++i)
      if (i < 3 ? below(4) : below(2)) size[i] = 1;
    Node const slopes = n_.constant({size, x.node.format, -1, 1});
    Node const y =
        n_.node("TKA_Prelu", {x.node.id, slopes.id}, x.node.size, of_same_type(x.node), [&](coords c) {
          float const v = x.node.at(c);
          return v < 0 ? v * slopes.values[index(size, c)] : v;
        });
    return Result{y, true, rounding(y)};
  }

  Maybe compare(Result const& x) {
    if (x.error > 0) return {};
    Result const& other = made_[below(made_.size())];
    if (other.error > 0 || other.node.size != x.node.size) return {};
    struct Kind {
      char const* op;
      bool (*holds)(float, float);
    };
    auto const& [op, holds] =
        one_of<Kind>({{"TKA_ElementWiseLess", [](float a, float b) { return a < b; }},
                      {"TKA_ElementWiseGreaterEqual", [](float a, float b) { return a >= b; }},
                      {"TKA_ElementWiseEqual", [](float a, float b) { return a == b; }}});
    return Result{n_.node(op, {x.node.id, other.node.id}, x.node.size, one_of({bytes, words, floats, halves}),
                          [&](coords c) { return float(holds(x.node.at(c), other.node.at(c))); }),
                  true};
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
