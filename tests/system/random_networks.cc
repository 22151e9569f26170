// Networks of ops drawn at random. Rules that are right one by one may still build, together, what nothing
// implements or what gives other values. A new family adds a step for its ops.
//
// KAVRO_VUL_TEST_SEEDS=500-99999 draws other networks than the usual ones, or one of them again.
#include <cstdlib>
#include <functional>
#include <optional>

#include "include/rule_families.h"
#include "kernels/activations.h"
#include "tests/support/checked_network.h"

namespace test {
namespace {

// Each op works on an earlier result that it is meant for, mostly the last one.
class RandomNetwork {
 public:
  // `error` is measured in values, while the tolerance of the node counts steps of its format.
  // `add` keeps the two in agreement.
  struct Result {
    Node node;
    bool blocked;     // it may be in croutons
    float error = 0;  // at most. What a step says adds to that of its input, which no step makes larger
  };
  using Maybe = std::optional<Result>;  // nothing: the op is not meant for this tensor
  using Step = Maybe (RandomNetwork::*)(Result const&);
  // The ops that both tests at the end draw from. `change_nothing` and `cut_off` are not among
  // them, as `expect_results` calls those itself.
  static std::span<Step const> steps();

  // Of one input.
  RandomNetwork(unsigned seed, Format const& format) : random_(seed), n_(options()) {
    // Small images, since the test of pairs builds thousands of such networks. The lone input is
    // the first entry of `made_`, which the steps rely on not being empty.
    coords const size = {1, 1 + below(9), 1 + below(9), one_of({1u, 2u, 8u, 32u})};
    made_.push_back({n_.inputs({{size, format}})[0], false});
  }
  explicit RandomNetwork(unsigned seed) : random_(seed), n_(options()) {
    std::vector<CheckedNetwork::Input> inputs(1 + below(2));
    for (auto& [size, format, low, high] : inputs) {
      // One or two images in the first try. One time in 12 this size is replaced by one with 260
      // channels, and one time in 40 by a large one of 76,800 to 188,160 elements.
      size = {one_of({1u, 1u, 1u, 2u}), 1 + below(20), 1 + below(12), one_of({1u, 3u, 8u, 32u, 37u})};
      if (below(12) == 0) size = {1, 1 + below(10), 1 + below(4), 260};
      if (below(40) == 0) size = {1, 20 + below(30), 40, 96};  // more than fast memory may hold of it
      // An entry that is repeated is drawn more often: floats and bytes two times in six each,
      // words once, and any other format once.
      format = one_of({floats, floats, bytes, bytes, words, any_format()});
    }
    // A constant with the description of the first input goes to the front, so steps may also meet
    // a tensor whose values are known before the network runs.
    if (below(4) == 0) made_.push_back({n_.constant(inputs[0]), false});
    for (Node const& x : n_.inputs(inputs)) made_.push_back({x, false});
  }

  // One op behind another, with a clamp between that the first one's encoding makes needless. False where one
  // of them is not meant for its input.
  bool expect_pair(Step first, Step second) {
    // While this is set, `make` puts a clamp behind each quantized op. It is taken back before the
    // second step, so that the clamp stands between the two ops for certain, and behind the second
    // only by chance.
    clamps_all_ = true;
    if (!add(first, made_.back())) return false;
    clamps_all_ = false;
    // The second step works on what `add` has just appended, which is the output of the clamp
    // where there is one. A refusal here means that nothing has been run, and the caller tries
    // another seed.
    if (!add(second, made_.back())) return false;
    n_.expect_results({made_.back().node});
    return true;
  }

  // Appends 1 to 8 results. A step that refuses its input adds nothing and another is drawn. The
  // loop comes to an end because `no_op` takes every tensor.
  void expect_results() {
    for (size_t const wanted = made_.size() + 1 + below(8); made_.size() < wanted;) {
      // Three times in four the last result, so that long chains form, and otherwise any earlier
      // one, so that results get several readers. It is a copy, because `add` appends to the
      // vector that it comes from.
      Result const x = below(4) ? made_.back() : made_[below(made_.size())];
      // One step in four is an op without an effect on the values, far more often than if it were
      // one entry among the others.
      add(below(4) ? steps()[below(steps().size())] : &RandomNetwork::change_nothing, x);
    }
    // This has to come last: no later op may read a result whose values were cut off by its
    // encoding alone.
    if (below(3) == 0) add(&RandomNetwork::cut_off, made_.back());
    // The last result is an output in any case. Each further one follows with a chance of one in
    // three and may be a result that is an output already.
    std::vector<Node> outputs = {made_.back().node};
    while (below(3) == 0) outputs.push_back(made_[below(made_.size())].node);
    // Results that are not among the outputs are not compared, but their errors count in what was
    // made from them.
    n_.expect_results(outputs);
  }

 private:
  // Runs one step and appends what it made. `x` may be an element of `made_`, as may results that
  // a step refers to, so steps must not append themselves, and `x` must not be read after the
  // append below.
  bool add(Step step, Result const& x) {
    Maybe y = (this->*step)(x);
    if (!y) return false;
    // As long as all is exact, the error stays 0 and the values have to match exactly. Once
    // something is inexact, the step's own error, that of its input and the rounding of the new
    // node are added up.
    if (x.error > 0 || y->error > 0 || y->node.tolerance > 0) y->error += x.error + rounding(y->node);
    // From values to steps of the format: an error of 0.25 in an encoding with a step of 1/16
    // becomes a tolerance of 4.
    y->node.tolerance = y->error / y->node.format.step_at(0);
    made_.push_back(*y);
    return true;
  }
  static float rounding(Node const& x) {
    // The step is taken at 8 since results are mostly kept between -8 and 8, and the steps of
    // float formats grow with the value. The lower bound of 0.0001 keeps the allowance above 0 for
    // fine formats.
    return std::max(x.format.step_at(8) * std::max(x.tolerance, 1.0f), 0.0001f);
  }

  // From 0 to n - 1, so `n` must not be 0. A slight preference for small numbers doesn't matter
  // here.
  uint32_t below(size_t n) { return random_() % n; }
  // All entries are evaluated before one is chosen, so draws inside the list advance the generator
  // even if their entry is not taken.
  template <class T> T one_of(std::initializer_list<T> all) { return all.begin()[below(all.size())]; }
  Format any_codes() { return one_of({bytes, finer_bytes, words, finer_words, signed_bytes, signed_words}); }
  Format any_format() { return one_of({any_codes(), any_codes(), floats, halves, wide_codes}); }
  static bool is(Node const& x, std::initializer_list<DType> types) {
    return std::ranges::count(types, x.format.type);
  }
  // The types that `change_layout` and `through_vtcm` may put into croutons. Float32 is not among
  // them.
  static bool has_croutons(Node const& x) {
    return is(x, {DType::QUint8, DType::QInt8, DType::QUInt16, DType::Float16});
  }

  // Draws how the graph is prepared. This runs while `n_` is being initialised, before any input
  // is drawn, so a further option here changes the network behind every seed.
  CheckedNetwork::Options options() {
    return {{"initial_sequencer", one_of({"df", "df", "stcut"})},
            {"tile_height", one_of({"8", "8", "4", "16"})},
            {"disable_wide_croutons", one_of({"1", "0"})},
            {"vtcm_mb", one_of({"1", "4"})}};
  }

  // ---- Encodings

  // Any encoding of this type that holds these numbers: exactly if they are quarters, but for some.
  Format holding(DType type, std::vector<float> const& values) {
    // The types without codes need no scale or offset, and the 32-bit codes share one encoding.
    if (!is_quantized(type)) return {type};
    if (type == DType::QInt32) return wide_codes;
    auto const [least, most] = std::ranges::minmax(values);
    // The range is widened to include 0, so that 0 has a code in each encoding made here. `window`
    // falls back on that for its padding.
    float const low = std::min(least, 0.0f), high = std::max(most, 0.0f);
    auto const [first, last] = codes_of(type);
    // Two codes are left spare because rounding up both ends below may take almost one more each.
    // For QUint8 and values from -1 to 1 this gives 2 / 253, about 0.0079. The lower bound avoids
    // a step of 0 when all values are 0.
    float step = std::max((high - low) / float(last - first - 2), 0x1p-11f);
    // Five times in six, quarters get a power of two up to 1/4 as their step, which holds them
    // exactly. The 0.0079 from above becomes 1/64, 1/32 or 1/16. Other values, and the sixth case,
    // get an odd step up to almost three times as wide, so that conversions round.
    if (below(6) && step <= 0.25f && std::ranges::all_of(values, is_quarter))
      step = std::min(std::exp2(std::ceil(std::log2(step)) + float(below(3))), 0.25f);
    else
      step *= 1 + float(below(64)) / 32;
    // The smallest and the largest offset that still hold both ends. With a step of 1/64 and
    // values from -1 to 1, QUint8 allows 64 to 191. The two extremes are drawn often, as there the
    // range ends right at a value.
    int64_t const from = first + int64_t(std::ceil(-low / step)), to = last - int64_t(std::ceil(high / step));
    return {type, {step, int32_t(one_of({from, to, from + int64_t(below(size_t(to - from + 1)))}))}};
  }
  // True if `x` survives a trip through the format unchanged: its code must be whole, lie within
  // the type and stand for exactly `x`. Types without codes pass at once, half floats too.
  static bool has_code(Format const& f, float x) {
    float const code = f.code_of(x), held = (code - float(f.codes.offset)) * f.codes.scale;
    return !is_quantized(f.type) ||
           (code == std::rint(code) && held == x && code >= float(codes_of(f.type).least) &&
            code <= float(codes_of(f.type).most));
  }
  // Decides between a tolerance of 0 and of one step, so a single value between two codes loosens
  // the comparison for the whole tensor.
  static bool is_exact(Format const& f, std::vector<float> const& values) {
    return std::ranges::all_of(values, [&](float x) { return has_code(f, x); });
  }
  // 1.75 is one, as 4 * 1.75 = 7, while 0.3 gives 1.2 and is not.
  static bool is_quarter(float x) { return 4 * x == std::rint(4 * x); }

  struct Clamp {
    char const* op;
    std::vector<uint32_t> limits;
    float low, high;
  };
  // Limits are quarters as well, from -7.25 to 0 and from 0.25 to 7.5, so clamping leaves exact
  // values exact. Half of the draws end in the plain Relu, which has no upper limit.
  Clamp any_clamp() {
    float const low = -float(below(30)) / 4, high = float(1 + below(30)) / 4;
    switch (below(8)) {
      case 0:
        return {"TKA_Relu6", {}, 0, 6};
      case 1:
        return {"TKA_Relu1", {}, -1, 1};
      case 2:
        return {"ReluX", {n_.client.scalar(high)}, 0, high};
      case 3:
        return {
            one_of({"TKA_ReluMinMax", "Clamp"}), {n_.client.scalar(low), n_.client.scalar(high)}, low, high};
      default:
        return {"TKA_Relu", {}, 0, INFINITY};
    }
  }

  // An op whose output has any encoding that holds its numbers. Behind some there is a clamp: the encoding of
  // the op then only holds what that leaves, so that it clamps already.
  template <class F>
  Node make(std::string const& op, std::vector<uint32_t> const& operands, coords size, DType type, F plain) {
    // The model is asked once for each element, in the order of `each_coords`, and from there on
    // the values are just a list that encodings can be fitted to.
    std::vector<float> all;
    all.reserve(elements(size));
    kernels::each_coords(size, [&](coords c) { all.push_back(plain(c)); });
    return make(op, operands, size, type, std::move(all));
  }
  Node make(std::string const& op, std::vector<uint32_t> const& operands, coords size, DType type,
            std::vector<float> values) {
    auto const node = [&](std::string const& name, std::vector<uint32_t> const& inputs, Format const& f) {
      // Takes the values one after the other instead of by coordinate. That is right as long as
      // the network asks for each element once and in the order in which the list was filled.
      Node x = n_.node(name, inputs, size, f, [&, i = size_t(0)](coords) mutable { return values[i++]; });
      x.tolerance = is_exact(f, values) ? 0 : 1;
      return x;
    };
    // Floats get no clamp here, because no encoding could make it needless. Quantized ops get one
    // in a quarter of the cases, or each time while `clamps_all_` is set.
    if (!is_quantized(type) || (!clamps_all_ && below(4) != 0))
      return node(op, operands, holding(type, values));
    Clamp const clamp = any_clamp();
    // From here on the list holds what the clamp leaves. The first node gets these values too,
    // although it may still hold others; that does no harm, since of that node no more than its
    // tolerance is used below.
    for (float& v : values) v = std::clamp(v, clamp.low, clamp.high);
    Format inner = holding(type, values), outer = below(2) ? inner : holding(type, values);
    // The clamp gets the wider steps of the two. So one step of the first op is at most one step
    // of the clamp, and the larger of both tolerances can be taken below although they count
    // different steps.
    if (inner.codes.scale > outer.codes.scale) std::swap(inner, outer);
    Node const x = node(op, operands, inner);
    std::vector<uint32_t> inputs = {x.id};
    inputs.insert(inputs.end(), clamp.limits.begin(), clamp.limits.end());
    Node y = node(clamp.op, inputs, outer);
    y.tolerance = std::max(x.tolerance, y.tolerance);
    return y;
  }
  // One whose result may grow: a clamp behind it leaves what every format holds.
  template <class F>
  Node make_limited(std::string const& op, std::vector<uint32_t> const& operands, coords size, DType type,
                    F plain) {
    // The encoding is fitted to the limited values, while the node keeps the unlimited model. What
    // the op itself cuts off beyond the encoding lies beyond the limits as well, so the clamp
    // behind it gives the same result either way.
    std::vector<float> values;
    kernels::each_coords(size, [&](coords c) { values.push_back(limited(plain(c))); });
    return limit(n_.node(op, operands, size, holding(type, values), plain));
  }
  static float limited(float v) { return std::clamp(v, -8.0f, 8.0f); }
  Node limit(Node const& x) {
    return n_.map("TKA_ReluMinMax", x, limited, {n_.client.scalar(-8), n_.client.scalar(8)});
  }
  // One that keeps the values.
  Node convert(std::string const& op, Node const& x, DType to, std::vector<uint32_t> more = {}) {
    // Further operands stand behind the tensor. The result goes through `make`, so it gets an
    // encoding of its own and perhaps a clamp, even where the op as such changes nothing.
    more.insert(more.begin(), x.id);
    return make(op, more, x.size, to, x.values);
  }

  // ---- Steps with exact results

  Maybe quantize(Result const& x) {
    // Codes that are quantized once more, from one encoding into another. Other than these, the op
    // takes Float32 alone.
    if (is(x.node, {DType::QUint8}) && !x.blocked)
      return Result{convert("TKA_Quantize", x.node, DType::QUint8), false};
    if (!is(x.node, {DType::Float32})) return {};
    return Result{convert("TKA_Quantize", x.node, one_of({DType::QUint8, DType::QUInt16, DType::QInt16})),
                  false};
  }
  Maybe dequantize(Result const& x) {
    if (is(x.node, {DType::Float32})) return {};
    return Result{n_.convert("TKA_Dequantize", x.node, floats), false};
  }
  Maybe requantize(Result const& x) {
    uint32_t const no = n_.client.integer(0);
    // Of all draws a quarter take this op, a quarter the Cast and the rest Requantize, which
    // refuses tensors without codes.
    if (below(4) == 0) return Result{convert("TKA_Convert", x.node, any_format().type, {no, no}), x.blocked};
    if (below(3) == 0) return Result{convert("Cast", x.node, any_format().type), false};
    if (!is_quantized(x.node.format.type)) return {};
    return Result{convert("Requantize", x.node, any_codes().type), x.blocked};
  }
  // As exporters leave them everywhere.
  Maybe change_nothing(Result const& x) {
    if (!has_moves(x.node)) return {};
    // The operands make each op below a copy: one part, one repetition, no padding, the whole
    // range, the order as it is. The type is kept too, but `convert` draws a new encoding, so
    // codes may still have to change.
    auto const kept = [&](char const* op, std::vector<uint32_t> const& operands) {
      return Result{convert(op, x.node, x.node.format.type, operands), true};
    };
    switch (below(9)) {
      case 0:
        return kept("TKA_Reshape", {});
      case 1:
        return kept("TKA_Squeeze", {});
      case 2:
        return kept("TKA_ExpandDims", {n_.client.integer(0)});
      case 3:
        return kept("TKA_Tile", {integers({1, 1, 1, 4}, {1, 1, 1, 1})});
      case 4: {
        std::vector<float> all;
        // Begin, end and stride for each axis, here from the first element to the last without a
        // gap.
        for (uint32_t const extent : x.node.size) all.insert(all.end(), {0, float(extent), 1});
        return kept(one_of({"TKA_StridedSlice", "TKA_Crop"}), {integers({1, 1, 4, 3}, all)});
      }
      case 5:
        return kept("TKA_Pad", {n_.client.integer(0), integers({1, 1, 4, 2}, std::vector<float>(8)),
                                n_.client.scalar(0)});
      case 6:
        return kept("TKA_Concat", {n_.client.integer(int(below(4)))});
      case 7:
        return kept("TKA_Split", {n_.client.integer(int(below(4))), integers({1, 1, 1, 1}, {0})});
      default:
        return kept("Transpose", {integers({1, 1, 1, 4}, {0, 1, 2, 3})});
    }
  }
  Maybe no_op(Result const& x) {
    // Codes in flat layout may get an op that exists for them alone. All others get one of the two
    // that take any type.
    if (is(x.node, {DType::QUint8}) && !x.blocked && below(2))
      return Result{n_.pass("NullRequant", x.node), false};
    return Result{n_.pass(one_of({"Nop", "InhibitConstProp"}), x.node), false};
  }
  Maybe change_layout(Result const& x) {
    if (!has_croutons(x.node)) return {};
    // A flat image goes into croutons and back by the pair of ops named after its type:
    // `qu8_to_crt` and then `crt_to_qu8`. The inner call comes first in the network.
    if (!x.blocked && is(x.node, {DType::QUint8, DType::QUInt16}) && below(4) == 0) {
      std::string const type = is(x.node, {DType::QUint8}) ? "qu8" : "qu16";
      return Result{n_.pass("crt_to_" + type, n_.pass(type + "_to_crt", x.node)), false};
    }
    bool const blocked = below(3);
    return Result{n_.pass(blocked ? "ForceFormat_Crouton" : "ForceFormat_Flat", x.node), blocked};
  }
  Maybe through_vtcm(Result const& x) {
    // The flat way is for flat tensors of four types and is taken half of the time. Otherwise the
    // type must have croutons.
    bool const flat =
        !x.blocked && is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32, DType::Float16}) && below(2);
    auto const [b, h, w, d] = x.node.size;
    // Extents are counted as if rounded up to blocks of 8 by 8 by 32, or more: 9 rows, 9 columns
    // and 32 channels count as 16 * 16 * 63 = 16,128 elements. The limit keeps both copies far
    // below the 1 MB that `options` may draw.
    bool const fits = elements({b, h + 7, w + 7, d + 31}) < 100'000;
    if (!fits || (!flat && !has_croutons(x.node))) return {};
    rules::Moves const& moves = flat ? rules::flats : rules::croutons;
    return Result{n_.pass(moves.out_of, n_.pass(moves.into, x.node)), !flat};
  }
  Maybe clamp(Result const& x) {
    Clamp const c = any_clamp();
    std::vector<uint32_t> inputs = {x.node.id};
    inputs.insert(inputs.end(), c.limits.begin(), c.limits.end());
    DType const type = x.node.format.type;
    // One clamp in four of 8-bit codes has an output of 16 bits, so the op has to change the type
    // as well.
    bool const longer = type == DType::QUint8 && below(4) == 0;
    return Result{make(c.op, inputs, x.node.size, longer ? DType::QUInt16 : type,
                       [&](coords at) { return std::clamp(x.node.at(at), c.low, c.high); }),
                  x.blocked};
  }
  Maybe look_up(Result const& x) {
    // Floor and ceiling jump: an error that turns 3 into 2.999 would turn the result from 3 into
    // 2. So the input has to be exact.
    if (!is(x.node, {DType::QUint8}) || x.error > 0) return {};
    bool const down = below(2);
    return Result{make(down ? "TKA_ElementWiseFloor" : "Ceiling", {x.node.id}, x.node.size, DType::QUint8,
                       [&](coords c) { return down ? std::floor(x.node.at(c)) : std::ceil(x.node.at(c)); }),
                  x.blocked};
  }
  // By a table that clamps, too, so that a clamp behind it is needless.
  Maybe tabulate(Result const& x) {
    if (!is(x.node, {DType::QUint8})) return {};
    // None of the three is steeper than 1, so an error in the input doesn't grow. The type of the
    // list is spelled out because each lambda has a type of its own.
    auto const bend = one_of<float (*)(float)>(
        {[](float v) { return v; }, [](float v) { return std::abs(v); }, [](float v) { return -v / 2; }});
    Clamp const c = any_clamp();
    auto const result = [&](float v) { return std::clamp(bend(v), c.low, c.high); };
    std::vector<float> values;
    // The encoding of the table is fitted to the results that the expected values lead to, not to
    // those of all 256 codes.
    for (float const v : x.node.values) values.push_back(result(v));
    Node table = {0, {1, 1, 1, 256}, holding(DType::QUint8, values), std::vector<float>(256)};
    kernels::encoding const& codes = x.node.format.codes;
    // `lut_index` says where the entry of a code belongs, so the table must not be filled in plain
    // order. The counter is an int because a byte would wrap at 255 and never end the loop.
    for (int code = 0; code < 256; ++code)
      table.values[kernels::lut_index(uint8_t(code))] = result(float(code - codes.offset) * codes.scale);
    Node y = n_.node("TableLookup", {x.node.id, n_.constant(table).id}, x.node.size, table.format,
                     [&](coords at) { return result(x.node.at(at)); });
    // The table has already clamped its entries to the same limits, so the identity is the model
    // of this op, and leaving it out must not change a value.
    if (clamps_all_ || below(4) == 0) y = n_.map(c.op, y, std::identity(), c.limits);
    y.tolerance = is_exact(y.format, values) ? 0 : 1;
    return Result{y, x.blocked};
  }
  Maybe window(Result const& x) {
    // Draws for each axis what lies in front, where the part starts and how long the result is. An
    // axis that isn't drawn keeps its whole extent.
    coords before = {}, start = {}, size = x.node.size;
    for (int i = 0; i < 4; ++i) {
      uint32_t const sixths = i == 1 || i == 2 ? 4 : 1;  // mostly rows and columns
      if (below(6) >= sixths) continue;
      uint32_t const most_padding = i == 0 ? 1 : 4;
      before[i] = below(2) * below(most_padding + 1);
      start[i] = below(2) * below(size[i]);
      // At most the padding in front, the rest of the image and the padding behind: with 9 rows, 2
      // before and a start at row 4, up to 2 + 5 + 4 = 11. A small draw can leave nothing but
      // padding.
      size[i] = 1 + below(before[i] + size[i] - start[i] + most_padding);
    }
    float const pad = one_of({0.0f, 0.0f, 1.75f});
    // A window keeps the format of its input, so the padding must have a code in it. Where 1.75
    // has none, 0 is used.
    return Result{n_.window(x.node, before, start, size, has_code(x.node.format, pad) ? pad : 0), x.blocked};
  }
  Maybe join(Result const& x) {
    Result const& other = made_[below(made_.size())];
    int const axis = below(4);
    coords size = other.node.size;
    // The extents have to agree on all axes but the joined one, so that one is made equal before
    // the comparison. The extent of the other part is added further down.
    size[axis] = x.node.size[axis];
    if (size != x.node.size) return {};
    // `add` knows just the error of `x`, so that of the other part has to be handed on from here.
    float const error = other.error > 0 ? other.error + rounding(other.node) : 0;
    // One third of the joins of parts in the same encoding keep it and go through `join` of the
    // network. The others get a new encoding, and in a third of those cases a newly drawn type.
    if (below(3) == 0 && other.node.format.type == x.node.format.type &&
        other.node.format.codes == x.node.format.codes)
      return Result{n_.join(axis, x.node, other.node), x.blocked || other.blocked, error};
    size[axis] += other.node.size[axis];
    DType const type = below(3) ? x.node.format.type : any_format().type;
    auto const plain = [&](coords c) {
      // Up to the extent of `x` the element is its own. Behind that the coordinate is shifted:
      // with 20 rows in `x`, row 23 is row 3 of the other part.
      if (c[axis] < x.node.size[axis]) return x.node.at(c);
      c[axis] -= x.node.size[axis];
      return other.node.at(c);
    };
    return Result{make("TKA_Concat", {x.node.id, other.node.id, n_.client.integer(axis)}, size, type, plain),
                  true, error};
  }

  // Side by side along a new axis.
  Maybe pack(Result const& x) {
    Result const& other = made_[below(made_.size())];
    DType const type = x.node.format.type;
    // Tensors have four extents here, so the new axis has to take the place of the first one,
    // which must therefore be 1.
    if (x.node.size[0] != 1 || other.node.size != x.node.size || other.node.format.type != type) return {};
    int const axis = below(4);
    coords size = x.node.size;
    // The extents in front of the new axis move up by one. With {1, 5, 6, 7} and axis 1, the
    // result is {5, 2, 6, 7}. The op counts the dropped extent as well, so it is told axis 2.
    std::copy(size.begin() + 1, size.begin() + 1 + axis, size.begin());
    size[axis] = 2;
    Node const y =
        make("TKA_Pack", {x.node.id, other.node.id, n_.client.integer(axis + 1)}, size, type, [&](coords c) {
          Node const& from = c[axis] ? other.node : x.node;
          // The way back: for axis 1, {4, 1, 5, 6} chooses the second tensor and becomes {0, 4, 5,
          // 6} in it. The copy runs backwards because source and target overlap.
          std::copy_backward(c.begin(), c.begin() + axis, c.begin() + axis + 1);
          c[0] = 0;
          return from.at(c);
        });
    return Result{y, true, other.error > 0 ? other.error + rounding(other.node) : 0};
  }

  // ---- Steps with results between the codes

  uint32_t integers(coords size, std::vector<float> const& x) {
    // Qualified, since inside the class the plain name means this function and not the format.
    return n_.constant({0, size, test::integers, x}).id;
  }
  uint32_t number(float x) { return n_.constant({0, {1, 1, 1, 1}, floats, {x}}).id; }
  uint32_t pair(uint32_t a, uint32_t b) { return integers({1, 1, 1, 2}, {float(a), float(b)}); }
  // Along one axis: `size` neighbours that lie `gap` apart, at each `stride`, in an image with padding on
  // both sides.
  struct Taps {
    uint32_t size, gap, stride, before, after;
    // From the first neighbour to the last: 3 of them with a gap of 2 reach over 5 elements. In 9
    // rows without padding and with a stride of 2 they fit (9 - 5) / 2 + 1 = 3 times.
    uint32_t reach() const { return (size - 1) * gap + 1; }
    uint32_t count(uint32_t extent) const { return (extent + before + after - reach()) / stride + 1; }
  };
  Taps taps_along(uint32_t extent, std::initializer_list<uint32_t> gaps = {1}, bool pads = true) {
    // Draws until the window fits into the padded extent, which `count` depends on: its
    // subtraction is unsigned and would wrap. A single neighbour fits into any extent, so the loop
    // ends.
    for (;;) {
      uint32_t const size = one_of({1u, 2u, 3u, 3u, 4u, 5u, 7u}), most = pads ? size : 1;
      // Padding is smaller than the number of neighbours. With a gap of 1 each window therefore
      // covers at least one element of the image, and `pool` may divide by how many it covers.
      // Without `pads` both draws give 0.
      Taps const t = {size, one_of(gaps), one_of({1u, 1u, 2u, 3u, size}), below(most), below(most)};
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
    // Channels must divide evenly among the groups. Where they don't, or where there would be more
    // than 64 groups, one group takes them all.
    if (depth % groups || groups > 64) groups = 1;
    uint32_t const inputs = depth / groups, outputs = one_of({1u, 3u, 16u, 33u}), channels = groups * outputs;
    coords const size = {b, v.count(h), u.count(w), channels}, filter = {v.size, u.size, inputs, channels};
    // Refuses what would take the model too long: it computes all elements one by one.
    if (channels > 130 || elements(size) > 60'000) return {};
    bool const by_channel = is_quantized(x.node.format.type) && below(3) == 0;  // with a scale for each
    constexpr float step = 1 / 64.0f;
    Node weights = {
        0, filter, by_channel ? Format{DType::QInt8, {step, 0}} : Format{DType::QUint8, {step, 128}}, {}};
    // Chooses two taps for each output channel. As the model below is half their difference,
    // weights of 1/2 and -1/2 are what counts, and both are whole multiples of the step of 1/64.
    Pairs const pairs = half_differences(random_, weights, elements(filter) / channels, channels);
    // A tap runs over channels first, then columns, then rows. With 3 columns and 2 inputs, tap 11
    // is row 1, column 2 and channel 1.
    auto const element = [&, h = h, w = w](coords c, uint32_t tap) {  // row, column and channel in one
      // The numbers are unsigned, so a position in front of the image wraps to a huge one. One
      // comparison below then finds padding on both sides, which counts as 0.
      uint32_t const row = c[1] * v.stride + tap / inputs / u.size * v.gap - v.before,
                     column = c[2] * u.stride + tap / inputs % u.size * u.gap - u.before;
      return row < h && column < w ? x.node.at({c[0], row, column, c[3] / outputs * inputs + tap % inputs})
                                   : 0;
    };
    // With a scale for each channel the bias consists of plain integers, counted in the scale of
    // the input times that of the weights. Drawing them up to 1 / unit keeps the bias between -1
    // and 1 in values.
    float const unit = by_channel ? x.node.format.codes.scale * step : 1;  // of the bias
    Node bias =
        n_.constant({{1, 1, 1, channels}, by_channel ? test::integers : wide_codes, -1 / unit, 1 / unit});
    // The constant is in the network by now. This turns the copy kept for the model from integers
    // into values.
    for (float& v : bias.values) v *= unit;
    std::vector<uint32_t> operands = {
        x.node.id,  n_.constant(weights).id,        bias.id,           pair(v.stride, u.stride),
        pads(v, u), n_.client.integer(int(groups)), pair(v.gap, u.gap)};
    // All channels get the same scale, though the op takes one for each.
    if (by_channel) operands.push_back(n_.constant({{1, 1, 1, channels}, floats, step, step}).id);
    Node const y = make(by_channel ? "TKA_Conv2d_w_scale" : "TKA_Conv2d", operands, size, x.node.format.type,
                        [&](coords c) {
                          auto const& [plus, minus] = pairs[c[3]];
                          return (element(c, plus) - element(c, minus)) / 2 + bias.values[c[3]];
                        });
    return Result{y, true, 1 / 30.0f};  // sums of 16-bit codes lose their last 8 bits
  }

  // Each channel by itself, without padding.
  Maybe filter(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, depth] = x.node.size;
    // Without padding each tap lies inside the image, so the model below needs no check of its
    // bounds.
    Taps const v = taps_along(h, {1, 1, 2, 3}, false), u = taps_along(w, {1, 1, 2, 3}, false);
    bool const codes = is_quantized(x.node.format.type);
    coords const channels = {1, 1, 1, depth};
    Node weights = {
        0, {v.size, u.size, depth, 1}, codes ? Format{DType::QUint8, {1 / 64.0f, 128}} : floats, {}};
    // Here a channel has as many taps as the filter has rows times columns, because it reads no
    // other channel.
    Pairs const pairs = half_differences(random_, weights, v.size * u.size, depth);
    Node const bias = n_.constant({channels, codes ? wide_codes : floats, -1, 1}),
               ones = n_.constant({channels, floats, 1, 1});
    auto const element = [&](coords c, uint32_t tap) {
      return x.node.at(
          {c[0], c[1] * v.stride + tap / u.size * v.gap, c[2] * u.stride + tap % u.size * u.gap, c[3]});
    };
    Node const y = make("DepthwiseConvLayerWithDilation",
                        {x.node.id, n_.constant(weights).id, n_.client.shape({1, v.stride, u.stride, 1}),
                         bias.id, ones.id, pair(v.gap, u.gap)},
                        {b, v.count(h), u.count(w), depth}, x.node.format.type, [&](coords c) {
                          auto const& [plus, minus] = pairs[c[3]];
                          return (element(c, plus) - element(c, minus)) / 2 + bias.values[c[3]];
                        });
    return Result{y, true, 1 / 30.0f};
  }

  Maybe connect(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, depth] = x.node.size;
    uint32_t const inputs = depth, outputs = one_of({1u, 8u, 33u, 64u});
    bool const codes = is_quantized(x.node.format.type);
    // Outputs come before inputs here, unlike in the filters of `convolve`.
    Node weights = {0, {1, 1, outputs, inputs}, codes ? Format{DType::QUint8, {1 / 64.0f, 128}} : floats, {}};
    Pairs const pairs = half_differences(random_, weights, inputs, outputs, true);
    Node const bias = n_.constant({{1, 1, 1, outputs}, codes ? wide_codes : floats, -1, 1});
    // All pixels of all images become the columns of one row. The model can therefore read the
    // input as a plain list, `inputs` values for each pixel.
    Node const y = make("TKA_FullyConnected", {x.node.id, n_.constant(weights).id, bias.id},
                        {1, 1, b * h * w, outputs}, x.node.format.type, [&](coords c) {
                          auto const& [plus, minus] = pairs[c[3]];
                          float const* const row = &x.node.values[size_t(c[2]) * inputs];
                          return (row[plus] - row[minus]) / 2 + bias.values[c[3]];
                        });
    return Result{y, true, 1 / 30.0f};
  }

  // By a matrix for each of its own, all alike.
  Maybe multiply(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, depth] = x.node.size;
    uint32_t const columns = one_of({1u, 8u, 33u});
    if (elements({b, h, depth, columns}) > 20'000) return {};
    bool const codes = is_quantized(x.node.format.type);
    Node weights = {0, {b, h, depth, columns}, codes ? Format{DType::QUint8, {1 / 64.0f, 128}} : floats, {}};
    Pairs const pairs = half_differences(random_, weights, depth, columns);
    // A copy, since a vector can't insert a range of its own elements into itself. The loop
    // repeats the one matrix for each row of each image, so one set of pairs describes them all.
    std::vector<float> const one = weights.values;
    while (weights.values.size() < elements(weights.size))
      weights.values.insert(weights.values.end(), one.begin(), one.end());
    uint32_t const no = n_.client.integer(0);
    Node const y =
        make("TKA_MatMul", {x.node.id, n_.constant(weights).id, no, no}, {b, h, w, columns},
             x.node.format.type, [&](coords c) {
               auto const& [plus, minus] = pairs[c[3]];
               return (x.node.at({c[0], c[1], c[2], plus}) - x.node.at({c[0], c[1], c[2], minus})) / 2;
             });
    return Result{y, true, 1 / 30.0f};
  }

  // Twice as many rows and columns, every second of them between two others.
  Maybe enlarge(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, d] = x.node.size;
    if (elements(x.node.size) > 25'000) return {};
    Node const y = make("TKA_ResizeBilinear", {x.node.id, n_.client.integer(0), n_.client.integer(0)},
                        {b, 2 * h, 2 * w, d}, x.node.format.type, [&, h = h, w = w](coords c) {
                          float sum = 0;
                          // The mean of four samples, at half the coordinate rounded down and
                          // rounded up. Row 5 takes rows 2 and 3, row 4 takes row 2 twice, and the
                          // last row stays on the edge.
                          for (uint32_t i = 0; i < 4; ++i)
                            sum += x.node.at({c[0], std::min((c[1] + i / 2) / 2, h - 1),
                                              std::min((c[2] + i % 2) / 2, w - 1), c[3]});
                          return sum / 4;
                        });
    return Result{y, true, rounding(x.node)};  // the new pixels are codes of x at first
  }

  Maybe bend(Result const& x) {
    struct Kind {
      char const* op;
      float (*result)(float);
      bool has_long_codes;
    };
    auto const& [op, result, has_long_codes] = one_of<Kind>(
        {{"Neg", [](float v) { return -v; }, true},
         {"TKA_Gelu", [](float v) { return v * (1 + std::erf(v / std::sqrt(2.0f))) / 2; }, false},
         {"TKA_HardSwish", [](float v) { return v * std::clamp(v + 3, 0.0f, 6.0f) / 6; }, false}});
    // The curved functions are drawn for 8-bit codes alone, while the change of sign takes 16-bit
    // codes too.
    if (!is(x.node, {DType::QUint8}) && !(has_long_codes && is(x.node, {DType::QUInt16}))) return {};
    Node const y = make(op, {x.node.id}, x.node.size, x.node.format.type,
                        [&](coords c) { return result(x.node.at(c)); });
    return Result{y, x.blocked, least_error + x.error / 2};  // the slope of a swish is up to 1.5
  }

  // What lies below 1 is clamped, for ops that are steep near 0.
  Node from_one(Node const& x) {
    // A tensor that starts at 1 anyway is used as it is, without a further op in the network.
    if (std::ranges::min(x.values) >= 1) return x;
    std::vector<float> values;
    for (float const v : x.values) values.push_back(std::clamp(v, 1.0f, 8.0f));
    Node y =
        n_.node("Clamp", {x.id, n_.client.scalar(1), n_.client.scalar(8)}, x.size,
                holding(x.format.type, values), [&](coords c) { return std::clamp(x.at(c), 1.0f, 8.0f); });
    y.tolerance = is_exact(y.format, values) ? 0 : 1;
    return y;
  }
  Maybe take_root(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16})) return {};
    // An exact input may go down to 0. With an error it may not, because near 0 a root magnifies
    // it: 0.01 too much becomes 0.1. From 1 on the slope is at most 1/2.
    bool const fits = x.error == 0 && std::ranges::min(x.node.values) >= 0;
    Node const in = fits ? x.node : from_one(x.node);
    Node const y = make("TKA_ElementWiseSquareRoot", {in.id}, in.size, in.format.type,
                        [&](coords c) { return std::sqrt(in.at(c)); });
    return Result{y, x.blocked, rounding(in)};
  }
  Maybe invert(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    // From 1 on the slope of 1 / v is at most 1, so the error of the input doesn't grow, and a
    // division by 0 can't happen.
    Node const in = from_one(x.node);
    if (is(in, {DType::QUint8}) && below(2))
      return Result{
          make("Reciprocal", {in.id}, in.size, in.format.type, [&](coords c) { return 1 / in.at(c); }),
          x.blocked, rounding(in)};
    Node const one = n_.constant({{1, 1, 1, 1}, holding(in.format.type, {1}), 1, 1});
    return Result{make("TKA_ElementWiseDivide", {one.id, in.id}, in.size, in.format.type,
                       [&](coords c) { return one.at(c) / in.at(c); }),
                  true, rounding(in)};
  }
  // By a constant, or by another result.
  Maybe divide(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    DType const type = x.node.format.type;
    Result const& other = made_[below(made_.size())];
    Node by = n_.constant({{1, 1, 1, below(2) ? x.node.size[3] : 1}, holding(type, {1, 4}), 1, 4});
    // Another result takes the place of the constant if it has the same size and type and is exact
    // even after it was clamped to 1 and more. A divisor of at least 1 doesn't enlarge the error
    // of `x`.
    if (other.error == 0 && other.node.size == x.node.size && other.node.format.type == type)
      if (Node const exact = from_one(other.node); exact.tolerance == 0) by = exact;
    Node const y = make("TKA_ElementWiseDivide", {x.node.id, by.id}, x.node.size, type,
                        [&](coords c) { return x.node.at(c) / by.at(c); });
    return Result{y, true, least_error};
  }

  Maybe power(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    DType const type = x.node.format.type;
    // Squares are for exact inputs: at 8 the slope is 16, which would magnify an error as much.
    // They may also reach 64, hence the limited form.
    if (x.error == 0 && below(2))
      return Result{make_limited("TKA_ElementWisePower", {x.node.id, n_.client.scalar(2)}, x.node.size, type,
                                 [&](coords c) { return x.node.at(c) * x.node.at(c); }),
                    true, least_error};
    // The op scales and shifts first. Inputs from -8 to 8 end up between 1 and 2, where none of
    // these exponents is steep and a power of -1 is harmless.
    float const exponent = one_of({1.0f, 2.0f, 0.5f, -1.0f});
    return Result{
        make("TKA_ElementWisePower",
             {x.node.id, n_.client.scalar(exponent), n_.client.scalar(1 / 16.0f), n_.client.scalar(1.5f)},
             x.node.size, type, [&](coords c) { return std::pow(x.node.at(c) / 16 + 1.5f, exponent); }),
        true, least_error};
  }

  Maybe pool(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    auto const [b, h, w, d] = x.node.size;
    Taps const v = taps_along(h);
    // One time in three both axes get the same window, provided that the columns are enough for
    // it.
    bool const is_square = below(3) == 0 && w + v.before + v.after >= v.reach();
    Taps const u = is_square ? v : taps_along(w);
    bool const mean = below(2), padding_counts = below(2);
    std::vector<uint32_t> operands = {x.node.id, pair(v.size, u.size), pair(v.stride, u.stride), pads(v, u)};
    if (mean) operands.push_back(n_.client.integer(padding_counts));
    auto const plain = [&, h = h, w = w](coords c) {
      float most = -INFINITY, sum = 0, inside = 0;
      for (uint32_t i = 0; i < v.size; ++i)
        for (uint32_t k = 0; k < u.size; ++k) {
          // As in `convolve`, positions in front of the image wrap and fail the comparison below.
          uint32_t const row = c[1] * v.stride + i - v.before, column = c[2] * u.stride + k - u.before;
          if (row >= h || column >= w) continue;
          float const element = x.node.at({c[0], row, column, c[3]});
          most = std::max(most, element), sum += element, ++inside;
        }
      // A 3 by 3 window over a corner, with one row and one column of padding, covers 4 elements.
      // The mean divides their sum by 9 if padding counts and by 4 if not.
      return mean ? sum / (padding_counts ? float(v.size * u.size) : inside) : most;
    };
    Node const y = make(mean ? "TKA_PoolAvg2d" : "TKA_PoolMax2d", operands, {b, v.count(h), u.count(w), d},
                        x.node.format.type, plain);
    return Result{y, true, mean ? 0.005f : 0};
  }

  // Two results, or a result and a constant.
  Maybe combine(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    // May be the result `x` itself, which makes it a difference of 0 or a sum of twice the value.
    Result const other = made_[below(made_.size())];
    DType const type = x.node.format.type;
    // A constant takes over where the other result doesn't match, and half of the time anyway. Its
    // factors lie between -1 and 1, so the product is no larger than `x` and neither is its error.
    if (below(2) || other.node.size != x.node.size || other.node.format.type != type) {
      Node const factor = n_.constant({{1, 1, 1, below(2) ? x.node.size[3] : 1}, x.node.format, -1, 1});
      Node const y =
          make("TKA_ElementWiseMultiply", {x.node.id, factor.id}, x.node.size, type, [&](coords c) {
            // A constant with one element serves all channels, since anything modulo 1 is 0.
            return x.node.at(c) * factor.at({0, 0, 0, c[3] % factor.size[3]});
          });
      return Result{y, true, rounding(y) / 2};
    }
    struct Kind {
      char const* op;
      float (*result)(float, float);
    };
    auto const& [op, result] =
        one_of<Kind>({{"TKA_ElementWiseAdd", [](float a, float b) { return a + b; }},
                      {"TKA_ElementWiseSubtract", [](float a, float b) { return a - b; }},
                      {"TKA_ElementWiseMinimum", [](float a, float b) { return std::min(a, b); }},
                      {"TKA_ElementWiseMaximum", [](float a, float b) { return std::max(a, b); }}});
    // Two values up to 8 may add up to 16, so the result is limited. The errors of both operands
    // count: this one's from `x` is added by `add`, the other's is handed on here.
    Node const y = make_limited(op, {x.node.id, other.node.id}, x.node.size, type,
                                [&](coords c) { return result(x.node.at(c), other.node.at(c)); });
    return Result{y, x.blocked || other.blocked, other.error + least_error};
  }

  // What the elements along some axes have in common.
  struct Group {
    float least = INFINITY, most = -INFINITY;
    double sum = 0, squares = 0, n = 0, product = 1;
    double mean() const { return sum / n; }
    // The mean of the squares less the square of the mean: 1 and 3 give 10 / 2 - 2 * 2 = 1.
    // Doubles keep this difference of similar numbers precise.
    double variance() const { return squares / n - mean() * mean(); }
  };
  // `size` is that of `x` with an extent of 1 on each reduced axis, so `some_axes` has to change
  // it before this is called.
  std::vector<Group> groups(Node const& x, coords size) {
    std::vector<Group> all(elements(size));
    kernels::each_coords(x.size, [&](coords c) {
      float const v = x.at(c);
      Group& g = all[index(size, c)];
      // Built from the old group in the order of its members, so a new member needs its place here
      // too.
      g = {std::min(g.least, v), std::max(g.most, v), g.sum + v, g.squares + double(v) * v, g.n + 1,
           g.product * v};
    });
    return all;
  }
  // Of a tensor with an extent of 1 along the axes of a group.
  static size_t index(coords size, coords c) {
    size_t at = 0;
    // Counts as in a dense tensor but ignores coordinates on axes of extent 1. For a size of {1,
    // 1, 1, 8}, {0, 4, 2, 5} gives 5. `slope` uses this as well to find the slope that an element
    // shares with others.
    for (int i = 0; i < 4; ++i) at = at * size[i] + (size[i] == 1 ? 0 : c[i]);
    return at;
  }
  // Draws the axes to reduce, sets their extents in `size` to 1 and returns the operand. An axis
  // may be named from the end, so that the last one is either 3 or -1. If none is drawn, the
  // channels are reduced.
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
    Node const y = make(op, {x.node.id, axes, n_.client.integer(1)}, size, x.node.format.type,
                        [&](coords c) { return result(all[index(size, c)]); });
    // Compared as text, because two pointers to equal literals need not be equal. Minimum and
    // maximum return one of the elements and add no error of their own.
    return Result{y, true, op == std::string_view("TKA_ReduceMean") ? rounding(y) : 0};
  }

  // Errors grow with the number of elements.
  Maybe add_up(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    coords size = x.node.size;
    std::vector<uint32_t> operands = {x.node.id, some_axes(size)};
    std::vector<Group> const all = groups(x.node, size);
    // All groups have the same number of elements, so the first can speak for them. An error of
    // 0.01 in 20 elements may add up to 0.2; beyond 0.5 the step refuses.
    float const n = float(all[0].n), error = n * x.error;
    std::string const op = error > 0 ? "TKA_ReduceSum" : one_of({"TKA_ReduceSum", "SumSquared", "Prod"});
    if (error > 0.5f || (op == "Prod" && n > 30)) return {};  // a product of more may be beyond all floats
    // The other two ops get no further operand behind the axes.
    if (op == "TKA_ReduceSum") operands.push_back(n_.client.integer(1));
    Node const y = make_limited(op, operands, size, x.node.format.type, [&](coords c) {
      Group const& g = all[index(size, c)];
      return float(op == "Prod" ? g.product : op == "SumSquared" ? g.squares : g.sum);
    });
    return Result{y, true, least_error + error};
  }
  Maybe measure(Result const& x) {
    if (!is(x.node, {DType::Float32}) || x.error > 0) return {};
    coords size = x.node.size;
    uint32_t const axes = some_axes(size);
    std::vector<Group> const all = groups(x.node, size);
    // Both outputs are built, but one alone goes on as the result. It is limited because the
    // variance of values up to 8 may reach 64.
    std::vector<Node> const made =
        n_.nodes("TKA_Moments", {x.node.id, axes, n_.client.integer(1)},
                 {{size, floats, [&](coords c) { return float(all[index(size, c)].mean()); }},
                  {size, floats, [&](coords c) { return float(all[index(size, c)].variance()); }}});
    return Result{limit(made[below(2)]), true, least_error};
  }

  // Variances and sums of squares count from 1 on, so errors don't grow much.
  Maybe normalise(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    uint32_t const one = number(1);
    DType const out = x.node.format.type;
    coords size = x.node.size;
    if (below(2)) {
      // These two forms divide by something that depends on the input itself, so they ask for
      // exact values.
      if (x.error > 0) return {};
      uint32_t const axes = some_axes(size);
      std::vector<Group> const all = groups(x.node, size);
      if (is(x.node, {DType::QUint8}) && below(2)) {
        uint32_t const quarter = number(0.25f), little = number(0.001f);
        Node const y =
            make("Normalization", {x.node.id, axes, quarter, one, little}, x.node.size, out, [&](coords c) {
              Group const& g = all[index(size, c)];
              double const unit = (x.node.at(c) - g.mean()) / std::sqrt(g.variance());
              // In a group of equal elements the variance is 0 and the quotient has no value.
              // Their distance from the mean is 0 too, which leaves the shift of 1.
              return g.least < g.most ? float(unit / 4 + 1) : 1;
            });
        // In a group of n elements one can lie up to about the root of n deviations from the mean,
        // and an inexact factor is multiplied by that. So 100 elements are allowed 0.04.
        return Result{y, true, 0.004f * float(std::sqrt(all[0].n))};  // factors and means have 15 bits
      }
      Node const y = make("TKA_L2Norm", {x.node.id, axes, one}, x.node.size, out, [&](coords c) {
        return float(x.node.at(c) / std::sqrt(all[index(size, c)].squares + 1));
      });
      return Result{y, true, least_error};
    }
    // Here a group is one channel of one image. With 1 added to its variance the divisor is at
    // least 1, even if all elements are equal.
    size[1] = size[2] = 1;
    std::vector<Group> const all = groups(x.node, size);
    coords const channels = {1, 1, 1, size[3]};
    Node const gamma = n_.constant({channels, floats, -0.25f, 0.25f}),
               beta = n_.constant({channels, floats, -1, 1});
    Node const y =
        make("TKA_InstanceNorm", {x.node.id, gamma.id, beta.id, one}, x.node.size, out, [&](coords c) {
          Group const& g = all[index(size, c)];
          double const unit = (x.node.at(c) - g.mean()) / std::sqrt(g.variance() + 1);
          return float(unit * gamma.at({0, 0, 0, c[3]}) + beta.at({0, 0, 0, c[3]}));
        });
    return Result{y, true, least_error + 2 * x.error};
  }
  Maybe respond(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    bool const in_plane = below(2);
    // The neighbours lie either in the rows and columns of one channel or along the channels of
    // one pixel. The radius of the other kind is 0, so the same three loops below serve both.
    int const radius = 1 + int(below(2)), pixels = in_plane ? radius : 0, channels = in_plane ? 0 : radius;
    coords const size = x.node.size;
    Node const y = make("TKA_Lrn",
                        {x.node.id, number(1 / 1024.0f), number(0.75f), number(1),
                         integers({1, 1, 1, 1}, {float(radius)}), integers({1, 1, 1, 1}, {float(in_plane)})},
                        size, x.node.format.type, [&](coords c) {
                          float sum = 0;
                          for (int h = -pixels; h <= pixels; ++h)
                            for (int w = -pixels; w <= pixels; ++w)
                              for (int d = -channels; d <= channels; ++d) {
                                // Neighbours in front of the image wrap to huge coordinates and
                                // are left out together with those behind it.
                                coords const at = {c[0], c[1] + h, c[2] + w, c[3] + d};
                                if (at[1] < size[1] && at[2] < size[2] && at[3] < size[3])
                                  sum += x.node.at(at) * x.node.at(at);
                              }
                          // With a radius of 1 along the channels and values of 8, the sum is 192,
                          // the factor is 1.1875 to the power of -0.75, about 0.88, and the result
                          // about 7.03.
                          return x.node.at(c) * std::pow(1 + sum / 1024, -0.75f);
                        });
    return Result{y, true, least_error + x.error};
  }
  Maybe scale(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    bool const codes = is_quantized(x.node.format.type);
    coords const channels = {1, 1, 1, x.node.size[3]};
    // Factors between -1 and 1 keep the error of the input from growing.
    Node const weights =
                   n_.constant({channels, codes ? Format{DType::QUint8, {1 / 64.0f, 128}} : floats, -1, 1}),
               bias = n_.constant({channels, codes ? wide_codes : floats, -1, 1});
    Node const y = make("TKA_Batchnorm", {x.node.id, weights.id, bias.id}, x.node.size, x.node.format.type,
                        [&](coords c) {
                          coords const channel = {0, 0, 0, c[3]};
                          return x.node.at(c) * weights.at(channel) + bias.at(channel);
                        });
    return Result{y, true, 1 / 60.0f};
  }

  // The types that steps which just move elements are drawn for, 32-bit integers among them.
  static bool has_moves(Node const& x) {
    return is(x, {DType::QUint8, DType::QUInt16, DType::Float32, DType::Float16, DType::Int32});
  }
  // Each element comes from one of x.
  struct Move {
    char const* op;
    std::vector<uint32_t> operands;  // behind x
    coords size;
    std::function<coords(coords)> source;
    float pad = 0;  // what comes from `outside`
  };
  // A marker in the coordinate of the image, where no real element can have it. `moved` then
  // returns the padding without reading `x`.
  static constexpr uint32_t outside = UINT32_MAX;  // as the image
  Maybe moved(Result const& x, Move const& m) {
    // Bounds the size, as tiles and enlargements may follow one another. The values are copied, so
    // such a step adds no error but that of a new encoding.
    if (elements(m.size) > 100'000 || !has_moves(x.node)) return {};
    std::vector<uint32_t> operands = m.operands;
    operands.insert(operands.begin(), x.node.id);
    return Result{make(m.op, operands, m.size, x.node.format.type,
                       [&](coords c) {
                         c = m.source(c);
                         return c[0] == outside ? m.pad : x.node.at(c);
                       }),
                  true};
  }

  Maybe rearrange(Result const& x) {
    coords const size = x.node.size;
    auto const [b, h, w, d] = size;
    uint32_t const bh = 1 + below(3), bw = 1 + below(3);
    switch (below(3)) {
      case 0: {
        // The elements keep their order and their number while the extents are regrouped. The
        // third shape exchanges the extents of rows and columns, but it is no transposition.
        coords const folded =
            one_of<coords>({{1, b, h * w, d}, {1, 1, b * h, w * d}, {b, w, h, d}, {1, b * w, 1, h * d}});
        return moved(x, {"TKA_Reshape", {}, folded, [=, w = w, h = h, d = d](coords c) {
                           // The position in the list is the same in both shapes. From it the
                           // coordinates in `x` are found: in {1, 2, 3, 4}, position 17 is {0, 1,
                           // 1, 1}.
                           uint32_t const at =
                               ((c[0] * folded[1] + c[1]) * folded[2] + c[2]) * folded[3] + c[3];
                           return coords{at / d / w / h, at / d / w % h, at / d % w, at % d};
                         }});
      }
      case 1: {
        coords order = {0, 1, 2, 3}, to;
        std::shuffle(order.begin(), order.end(), random_);
        // Axis i of the result is axis order[i] of `x`. The order {0, 3, 1, 2} turns {1, 5, 6, 7}
        // into {1, 7, 5, 6}, and the function below goes the other way by writing to order[i].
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
        // Rows and columns must consist of whole blocks. The pixels of a block lie behind one
        // another in the depth: with 3 channels and blocks of 2 by 2, channel 7 is channel 1 of
        // the pixel in row 1, column 0.
        if (!whole) return {};
        return moved(x, {"TKA_SpaceToDepth", {block}, {b, h / bh, w / bw, d * n}, [=](coords c) {
                           uint32_t const pixel = c[3] / depth;
                           return coords{c[0], c[1] * bh + pixel / bw, c[2] * bw + pixel % bw, c[3] % depth};
                         }});
      case 1:
        // The reverse, so the depth must hold a whole number of pixels for each block. The
        // position in the block selects which of them is read.
        if (d % n) return {};
        return moved(
            x,
            {"TKA_DepthToSpace", {block}, {b, h * bh, w * bw, d / n}, [=](coords c) {
               return coords{c[0], c[1] / bh, c[2] / bw, (c[1] % bh * bw + c[2] % bw) * (depth / n) + c[3]};
             }});
      case 2:
        return into_batch(x, bh, bw);
      default:
        // Each block is gathered from images that lie images / n apart, so their number must be
        // divisible by that of the pixels in a block.
        if (b % n) return {};
        return moved(
            x,
            {"TKA_BatchToSpace", {block, nothing}, {b / n, h * bh, w * bw, d}, [=](coords c) {
               return coords{(c[1] % bh * bw + c[2] % bw) * (images / n) + c[0], c[1] / bh, c[2] / bw, c[3]};
             }});
    }
  }

  Maybe into_batch(Result const& x, uint32_t bh, uint32_t bw) {
    auto const [b, h, w, d] = x.node.size;
    // Rounded up, and the padding behind fills the last block: 5 rows with 2 on top and blocks of
    // 3 make 3 rows of blocks, with 9 - 5 - 2 = 2 rows of padding below.
    uint32_t const top = below(3), left = below(3), rows = (h + top + bh - 1) / bh,
                   columns = (w + left + bw - 1) / bw;
    uint32_t const pads = integers(
        {1, 1, 2, 2}, {float(top), float(rows * bh - h - top), float(left), float(columns * bw - w - left)});
    return moved(x, {"TKA_SpaceToBatch",
                     {pair(bh, bw), pads},
                     {b * bh * bw, rows, columns, d},
                     [=, b = b, h = h, w = w](coords c) {
                       // The images of the result come in runs of b, one run for each pixel of the
                       // block. Positions in the padding in front wrap and are found to be outside
                       // like those behind.
                       uint32_t const pixel = c[0] / b, row = c[1] * bh + pixel / bw - top,
                                      column = c[2] * bw + pixel % bw - left;
                       return coords{row < h && column < w ? c[0] % b : outside, row, column, c[3]};
                     }});
  }

  // Some elements are left out, or come more than once.
  Maybe select(Result const& x) {
    coords const size = x.node.size;
    coords to = size;
    switch (below(5)) {
      case 0: {
        std::vector<float> times(4, 1);
        // Each axis is repeated with a chance of one in three, though it may be just once. The
        // function below goes back by the remainder.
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
          // At least one element is left on each axis. Below, the count is rounded up: from 2 to 9
          // with a stride of 3 come elements 2, 5 and 8.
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
        uint32_t const scheme = below(3);
        float const pad = one_of({0.0f, 0.0f, -1.0f, 1.75f});
        coords before{};
        std::vector<float> amounts;
        for (int i = 0; i < 4; ++i) {
          // Scheme 0 fills with a constant, and the other two mirror the image. Scheme 1 repeats
          // the edge and can mirror as many elements as there are; scheme 2 leaves it out and so
          // has one fewer. An axis of extent 1 then gets no padding.
          uint32_t const most = scheme == 0 ? 4 : std::min(size[i] - (scheme == 2), 4u);
          before[i] = below(2) * below(most + 1);
          uint32_t const after = below(2) * below(most + 1);
          to[i] += before[i] + after;
          amounts.insert(amounts.end(), {float(before[i]), float(after)});
        }
        return moved(
            x, {"TKA_Pad",
                {n_.client.integer(int(scheme)), integers({1, 1, 4, 2}, amounts), n_.client.scalar(pad)},
                to,
                [=](coords c) {
                  for (int i = 0; i < 4; ++i) {
                    int const n = int(size[i]), at = int(c[i]) - int(before[i]), edge = scheme == 1;
                    if (scheme == 0 && (at < 0 || at >= n)) return coords{outside};
                    // With n = 5, position -1 is element 0 in scheme 1 and element 1 in scheme 2.
                    // Position 5 is element 4 or element 3.
                    c[i] = uint32_t(at < 0 ? -at - edge : at >= n ? 2 * n - 2 + edge - at : at);
                  }
                  return c;
                },
                pad});
      }
      case 3: {
        if (!is(x.node, {DType::QUint8})) return {};
        int const axis = int(below(4));
        // Up to five indices, in any order and with repetitions. Their number becomes the extent
        // of the axis.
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
        // Whole factors, so that a division finds the source pixel. The expected values are the
        // same for both settings of the last operand.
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

  // In an encoding that ends sooner. Only for a result of the network: no clamp says so, and what is cut off
  // may come back behind it.
  Maybe cut_off(Result const& x) {
    Format f = x.node.format;
    if (!is(x.node, {DType::QUint8, DType::QUInt16})) return {};
    // A quarter of the scale at the same offset holds a quarter of the range. For QUint8 with a
    // scale of 1/16 and an offset of 100, what reached from -6.25 to 9.69 now ends at -1.56 and
    // 2.42.
    f.codes = {f.codes.scale / 4, f.codes.offset};
    float const low = code_0(f), high = low + float(codes_of(f.type).most) * f.codes.scale;
    Node y = n_.node(one_of({"Requantize", "TKA_Reshape"}), {x.node.id}, x.node.size, f,
                     [&](coords c) { return std::clamp(x.node.at(c), low, high); });
    y.tolerance = 1;
    return Result{y, true};
  }

  // What a fill of code 0 means: an op may write that, whatever the encoding.
  static float code_0(Format const& f) {
    // For an offset of 100 and a scale of 1/16 this is -6.25. For floats it is 0.
    return is_quantized(f.type) ? -float(f.codes.offset) * f.codes.scale : 0;
  }
  // A window in each image, which may reach beyond it.
  Maybe glimpse(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::Float32})) return {};
    auto const [b, h, w, d] = x.node.size;
    coords const size = {b, 1 + below(h + 2), 1 + below(w + 2), d};
    std::vector<float> centres;
    std::vector<uint32_t> first;
    for (uint32_t i = 0; i < b; ++i)
      for (int const axis : {1, 2}) {
        // Windows start up to 2 elements in front of the image or behind its last one by as much,
        // so some lie beyond it in part or entirely. The op wants the centre, the model the start.
        int const start = int(below(x.node.size[axis] + 4)) - 2;
        centres.push_back(float(start) + float(size[axis]) / 2);
        first.push_back(uint32_t(start));
      }
    std::vector<float> values;
    std::vector<bool> outside;
    kernels::each_coords(size, [&](coords c) {
      // Two starts for each image, the row before the column. Negative ones were stored wrapped,
      // and adding the coordinate brings them back: a start of -1 and row 1 give row 0.
      c[1] += first[2 * c[0]], c[2] += first[2 * c[0] + 1];
      outside.push_back(c[1] >= x.node.size[1] || c[2] >= x.node.size[2]);
      values.push_back(outside.back() ? 0 : x.node.at(c));
    });
    Format const f = holding(x.node.format.type, values);
    // What code 0 means is known once the encoding is, so the elements outside are filled in after
    // `holding` has seen them as 0. The encodings in which code 0 lies below -8 use the other
    // fill, which keeps results small.
    bool const by_code = below(2) && code_0(f) >= -8;
    for (size_t i = 0; i < values.size(); ++i)
      if (outside[i] && by_code) values[i] = code_0(f);
    uint32_t const no = n_.client.integer(0), fill = n_.client.integer(by_code ? 0 : 3);
    Node y = n_.node(
        "TKA_ExtractGlimpse",
        {x.node.id, n_.constant({0, {1, 1, b, 2}, floats, centres}).id, pair(size[1], size[2]), no, no, fill},
        size, f, [&, i = size_t(0)](coords) mutable { return values[i++]; });
    y.tolerance = is_exact(f, values) ? 0 : 1;
    return Result{y, true};
  }

  // Whole images that have keys.
  Maybe find(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::Float32, DType::Int32})) return {};
    Format const f = holding(x.node.format.type, x.node.values);
    uint32_t const n = 1 + below(3), images = x.node.size[0];
    std::vector<float> keys, wanted;
    // Image i has the key 3 * i. Of the numbers that are looked up, those divisible by 3 are
    // found: with two images, 3 is the second of them and 4 is missing.
    for (uint32_t i = 0; i < images; ++i) keys.push_back(float(3 * i));
    for (uint32_t i = 0; i < n; ++i)
      wanted.push_back(code_0(f) >= -8 ? float(below(3 * images)) : keys[below(images)]);
    coords const size = {n, x.node.size[1], x.node.size[2], x.node.size[3]};
    Format const flags = {DType::QUint8, {1, 0}};
    auto const is_there = [&](uint32_t i) { return uint32_t(wanted[i]) % 3 == 0; };
    auto const image = [&](coords c) {
      if (!is_there(c[0])) return code_0(f);
      c[0] = uint32_t(wanted[c[0]]) / 3;
      return x.node.at(c);
    };
    // The second output tells for each number if it was found. It belongs to the op but is not
    // passed on as a result.
    std::vector<Node> made = n_.nodes(
        "Hashtable_lookup", {integers({1, 1, 1, n}, wanted), integers({1, 1, 1, images}, keys), x.node.id},
        {{size, f, image}, {{1, 1, 1, n}, flags, [&](coords c) { return float(is_there(c[3])); }}});
    made[0].tolerance = is_exact(f, x.node.values) ? 0 : 1;
    return Result{made[0], true};
  }

  // The brightness of a camera frame without colours.
  Maybe develop(Result const& x) {
    auto const [b, h, w, d] = x.node.size;
    // The colours have half as many rows as the brightness, and two bytes for each pair of
    // columns, so both extents must be even. The step rounds down below, which needs exact input
    // as in `look_up`.
    if (!is(x.node, {DType::QUint8}) || x.error > 0 || h % 2 || w * d % 2) return {};
    Format const pixels = {DType::QUint8, {1, 0}};
    // Builds the frame from any 8-bit tensor: nothing below 0, whole numbers, channels laid side
    // by side as columns, and half as many rows of 128 underneath. As 128 stands for no colour,
    // red, green and blue all equal the brightness.
    Node const positive = n_.map("TKA_Relu", x.node, [](float v) { return std::max(v, 0.0f); }),
               whole = n_.node("TKA_ElementWiseFloor", {positive.id}, x.node.size, pixels,
                               [&](coords c) { return std::floor(positive.at(c)); }),
               bright = n_.node("TKA_Reshape", {whole.id}, {b, h, w * d, 1}, pixels,
                                [&, i = size_t(0)](coords) mutable { return whole.values[i++]; }),
               grey = n_.constant({{b, h / 2, w * d, 1}, pixels, 128, 128}),
               frame = n_.concat(1, bright, grey, pixels);
    return Result{n_.node("TKA_Nv21ToRgb", {frame.id, n_.client.integer(0)}, {b, h, w * d, 3}, pixels,
                          [&](coords c) {
                            return bright.at({c[0], c[1], c[2], 0});
                          }),
                  true};
  }

  Maybe split(Result const& x) {
    if (!has_moves(x.node)) return {};
    int const axis = int(below(4));
    coords first = x.node.size, second = first;
    if (first[axis] < 2) return {};
    // Both parts get at least one element, which is why an extent of 1 is refused above.
    uint32_t const at = 1 + below(first[axis] - 1);
    first[axis] = at, second[axis] -= at;
    std::vector<CheckedNetwork::Output> parts = {{first, {}, [&](coords c) { return x.node.at(c); }},
                                                 {second, {}, [&](coords c) {
                                                    c[axis] += at;
                                                    return x.node.at(c);
                                                  }}};
    // Each part gets an encoding for its own values. The formats were left empty until here
    // because the values come from the functions in the same list.
    for (auto& [size, format, plain] : parts) {
      std::vector<float> values;
      kernels::each_coords(size, [&](coords c) { values.push_back(plain(c)); });
      format = holding(x.node.format.type, values);
    }
    std::vector<Node> made = n_.nodes(
        "TKA_Split", {x.node.id, n_.client.integer(axis), integers({1, 1, 1, 2}, {0, float(at)})}, parts);
    // Either part may go on, while the other stays without a reader in the network.
    Node& y = made[below(2)];
    y.tolerance = is_exact(y.format, y.values) ? 0 : 1;
    return Result{y, true};
  }

  // A slope below 0, with an element for each channel or pixel, or one for all.
  Maybe slope(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::QUInt16, DType::Float32})) return {};
    coords size = x.node.size;
    for (int i = 0; i < 4; ++i)
      if (i < 3 ? below(4) : below(2)) size[i] = 1;
    Node const slopes = n_.constant({size, x.node.format, -1, 1});
    Node const y = make(one_of({"TKA_Prelu", "LeakyRelu"}), {x.node.id, slopes.id}, x.node.size,
                        x.node.format.type, [&](coords c) {
                          float const v = x.node.at(c);
                          return v < 0 ? v * slopes.values[index(size, c)] : v;
                        });
    return Result{y, true, least_error};
  }

  Maybe compare(Result const& x) {
    // The smallest error could turn a comparison around, most of all for equality, so both
    // operands must be exact.
    if (x.error > 0) return {};
    Result const& other = made_[below(made_.size())];
    if (other.error > 0 || other.node.size != x.node.size) return {};
    struct Kind {
      char const* op;
      bool (*holds)(float, float);
    };
    auto const& [op, holds] =
        one_of<Kind>({{"TKA_ElementWiseLess", [](float a, float b) { return a < b; }},
                      {"TKA_ElementWiseLessEqual", [](float a, float b) { return a <= b; }},
                      {"TKA_ElementWiseGreater", [](float a, float b) { return a > b; }},
                      {"TKA_ElementWiseGreaterEqual", [](float a, float b) { return a >= b; }},
                      {"TKA_ElementWiseNotEqual", [](float a, float b) { return a != b; }},
                      {"LogicalAnd", [](float a, float b) { return a != 0 && b != 0; }},
                      {"LogicalOr", [](float a, float b) { return a != 0 || b != 0; }},
                      {"TKA_ElementWiseEqual", [](float a, float b) { return a == b; }}});
    return Result{make(op, {x.node.id, other.node.id}, x.node.size,
                       one_of({DType::QUint8, DType::QUInt16, DType::Float32, DType::Float16}),
                       [&](coords c) { return float(holds(x.node.at(c), other.node.at(c))); }),
                  true};
  }

  Maybe softmax(Result const& x) {
    if (!is(x.node, {DType::QUint8, DType::Float32}) || below(2)) return {};
    Node const y =
        make("TKA_Softmax", {x.node.id, n_.client.scalar(1)}, x.node.size, x.node.format.type, [&](coords c) {
          // Dividing by the largest term isn't needed: the differences are taken first, and the
          // sum includes the element itself as exp(0) = 1. Two equal channels give 1 / 2 each.
          float sum = 0;
          for (uint32_t i = 0; i < x.node.size[3]; ++i)
            sum += std::exp(x.node.at({c[0], c[1], c[2], i}) - x.node.at(c));
          return 1 / sum;
        });
    return Result{y, true, 1 / 128.0f + x.error};
  }

  static constexpr float least_error = 0.001f;  // of a step that computes
  bool clamps_all_ = false;                     // there is a needless clamp behind every op
  // Must be declared before `n_`, whose options are drawn from it while the members are being
  // initialised.
  std::mt19937 random_;
  CheckedNetwork n_;
  // Holds the inputs and whatever the steps made, in order. The constructors leave at least one
  // entry, which the draws from it need.
  std::vector<Result> made_;
};

std::span<RandomNetwork::Step const> RandomNetwork::steps() {
  // Static, so that the returned span stays valid. `convolve` stands here twice and is drawn twice
  // as often. A new step has to be added to this list to be drawn at all.
  static constexpr Step all[] = {
      &RandomNetwork::quantize,  &RandomNetwork::dequantize,    &RandomNetwork::requantize,
      &RandomNetwork::no_op,     &RandomNetwork::change_layout, &RandomNetwork::through_vtcm,
      &RandomNetwork::clamp,     &RandomNetwork::look_up,       &RandomNetwork::window,
      &RandomNetwork::join,      &RandomNetwork::convolve,      &RandomNetwork::convolve,
      &RandomNetwork::pool,      &RandomNetwork::combine,       &RandomNetwork::reduce,
      &RandomNetwork::normalise, &RandomNetwork::scale,         &RandomNetwork::rearrange,
      &RandomNetwork::select,    &RandomNetwork::split,         &RandomNetwork::slope,
      &RandomNetwork::compare,   &RandomNetwork::connect,       &RandomNetwork::softmax,
      &RandomNetwork::multiply,  &RandomNetwork::enlarge,       &RandomNetwork::bend,
      &RandomNetwork::tabulate,  &RandomNetwork::pack,          &RandomNetwork::filter,
      &RandomNetwork::take_root, &RandomNetwork::invert,        &RandomNetwork::divide,
      &RandomNetwork::power,     &RandomNetwork::add_up,        &RandomNetwork::measure,
      &RandomNetwork::respond,   &RandomNetwork::glimpse,       &RandomNetwork::find,
      &RandomNetwork::develop};
  return all;
}

TEST(NetworksThreaded, OfRandomOpsRunAndAreRight) {
  // A range that gives one number replaces the first seed and leaves the last at 499. To draw one
  // network again, both numbers have to be the same.
  unsigned first = 0, last = 499;
  if (char const* const seeds = std::getenv("KAVRO_VUL_TEST_SEEDS"))
    std::sscanf(seeds, "%u-%u", &first, &last);
  // Stops at the first failure, so that the seed in the trace is the one to repeat.
  for (unsigned seed = first; seed <= last && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    RandomNetwork(seed).expect_results();
  }
}

TEST(NetworksThreaded, OfEveryOpBehindEveryOtherAreRight) {
  unsigned seed = 0;
  for (Format const& format : {bytes, words})
    for (auto const first : RandomNetwork::steps())
      for (auto const second : RandomNetwork::steps())
        for (int attempts = 10, wanted = 2; attempts > 0 && wanted > 0 && !HasFailure(); --attempts) {
          SCOPED_TRACE("seed " + std::to_string(++seed));
          // Counts down by one if the pair was built and run, and by nothing if a step refused.
          wanted -= RandomNetwork(seed, format).expect_pair(first, second);
        }
}

}  // namespace
}  // namespace test
