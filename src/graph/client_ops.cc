// The ops that clients may name, in one table: their operands, the types that they take, and what the extents
// must agree in. It refuses what no op could do, and says why; whatever may be sound passes.
//
// Operands stand in their order. "stride i2" are two whole numbers or more, "min f1" is a real one, and "pad"
// has a row for each of two axes; those are constants. "[...]" may be missing, and "x …" comes any number of
// times.
#include "src/graph/client_ops.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <optional>

#include "include/log.h"
#include "include/op_registry.h"
#include "include/optimize.h"
#include "include/rule_shapes.h"
#include "src/optimize/passes.h"

namespace pelk {

using Extents = std::array<int64_t, 4>;  // lower ranks have 1s in front
using Pair = std::array<int64_t, 2>;     // of rows and columns
using enum DType;

namespace {

// One entry of an operand text, taken apart. "[half_pixel i1]" gives the name half_pixel,
// optional, with numbers 'i' and least 1; "axes iN" gives a list with least 1.
struct Operand {
  std::string name;
  bool optional = false, repeated = false;
  char numbers = 0;  // 'i' or 'f'; 'p' for padding
  int least = 0;     // how many there must be
  bool is_list = false;

  explicit Operand(std::string_view text) {
    optional = text.starts_with('[');
    // The brackets go first, so that the tests of the last characters below see what stood inside
    // them.
    if (optional) text = text.substr(1, text.size() - 2);
    repeated = text.ends_with("…");
    size_t const space = text.find(' ');
    name = text.substr(0, space);
    if (name == "pad") numbers = 'p';
    // Repeated operands stop here, as their text ends in dots and not in a count. pad has no space
    // and keeps least at 0, so check_numbers() has a case for it.
    if (space == text.npos || repeated) return;
    numbers = text[space + 1];
    is_list = text.back() == 'N';
    least = is_list ? 1 : text.back() - '0';
  }
};

// The parts are views into text and mustn't outlive it. An empty text has no parts, and a
// separator at the very end adds none.
std::vector<std::string_view> parts_of(std::string_view text, std::string_view separator) {
  std::vector<std::string_view> parts;
  for (size_t end; !text.empty(); text.remove_prefix(std::min(end, text.size()))) {
    // For the last part end is npos; min() in the loop head then takes away all that is left,
    // which ends the loop.
    end = text.find(separator);
    parts.push_back(text.substr(0, end));
    if (end != text.npos) end += separator.size();
  }
  return parts;
}

std::string text_of(auto const& extents) {
  std::string text = "[";
  for (auto const x : extents) text.append(text.size() == 1 ? "" : ",").append(std::to_string(x));
  return text + "]";
}

// A product too large for 64 bits counts as INT64_MAX, so that comparisons with an upper limit
// still refuse it.
int64_t elements(Extents const& e) {
  int64_t n = 1;
  for (int64_t const x : e)
    if (__builtin_mul_overflow(n, x, &n)) return INT64_MAX;
  return n;
}

}  // namespace

// A node with its operands, as the functions below see it. The first thing that doesn't fit counts.
class ClientNode {
 public:
  // Checks the node.
  ClientNode(constraint_lib::Constraint const&, OpDef const&, ClientOp const&);

  std::string misfit;  // empty where all may be sound

  size_t inputs() const { return def_.inputs.size(); }
  char const* name(size_t operand) const { return operands_[operand].name.c_str(); }
  // Optional operands stand at the end of their texts, so one that is left out has a place behind
  // the last input.
  bool has(std::string_view operand) const { return place(operand) < inputs(); }
  Extents input(size_t i) const { return extents(c_.outdef(def_.inputs[i])); }
  Extents operator[](std::string_view operand) const { return input(place(operand)); }
  Extents output() const { return extents(def_.output); }
  DType type(std::string_view operand) const { return c_.outdef(def_.inputs[place(operand)]).dtype; }
  DType output_type() const { return def_.output.dtype; }
  // Number i of a constant, in one of its rows.
  std::optional<double> element(std::string_view operand, int i = 0, int row = 0) const {
    // Gives nothing where there is no such constant element, so a caller can count up until the
    // numbers end, as gathered() does.
    return c_.const_element(def_.inputs[place(operand)], i, row);
  }
  // NaN stands for a missing number. Tests written as !(a < b) refuse it without a case of their
  // own.
  double real(std::string_view operand) const { return element(operand).value_or(NAN); }
  // 0 where that is no Int32.
  int64_t number(std::string_view operand, int i = 0, int row = 0) const {
    // The range is tested before the cast, as converting a double that doesn't fit is undefined.
    // The 0 also fails wherever at least 1 is asked for, as with strides, groups and blocks.
    double const x = element(operand, i, row).value_or(0);
    return x >= INT32_MIN && x <= INT32_MAX ? int64_t(x) : 0;
  }
  Pair pair(std::string_view operand) const { return {number(operand, 0), number(operand, 1)}; }
  // Of an operand that may be one number for both.
  Pair one_or_two(std::string_view operand) const {
    // The comparison itself is the index, 0 or 1. A block with the single number 2 gives {2, 2},
    // and one with 2, 3 gives {2, 3}.
    return {number(operand, 0), number(operand, (*this)[operand][3] > 1)};
  }
  // What a row of padding adds before and behind. Less than nothing is nothing.
  int64_t padding(std::string_view operand, int row) const {
    // The two sides are limited separately, so -1 before and 3 behind make 3, not 2.
    return std::max<int64_t>(number(operand, 0, row), 0) + std::max<int64_t>(number(operand, 1, row), 0);
  }

  [[gnu::format(printf, 2, 3)]] void refuse(char const* why, ...) {
    // A refusal doesn't stop the caller. Checks may run on, since later texts are dropped here,
    // and they return by themselves where going on makes no sense. Texts are cut at 399
    // characters.
    if (!misfit.empty()) return;
    char text[400];
    va_list values;
    va_start(values, why);
    std::vsnprintf(text, sizeof text, why, values);
    va_end(values);
    misfit = text;
  }
  // "weights have depth 4, x has 3"
  void equal(char const* one, int64_t a, char const* other, int64_t b) {
    if (a != b) refuse("%s %lld, %s %lld", one, a + 0ll, other, b + 0ll);
  }
  void output_is(Extents const& e) {
    if (output() != e) refuse("the output is %s, not %s", text_of(output()).c_str(), text_of(e).c_str());
  }
  // It may be a part of what the op can make.
  void output_is_within(Extents const& e) {
    for (int i = 0; i < 4; ++i)
      if (output()[i] > e[i])
        return refuse("the output is %s, at most %s", text_of(output()).c_str(), text_of(e).c_str());
  }
  // Of an op with several. Those that nobody reads don't matter.
  std::optional<Extents> output(int i) const {
    OpDef const* const out = c_.graph.implement_OUTPUT_OF(def_.id, i, false);
    return out ? std::optional(extents(out->output)) : std::nullopt;
  }
  void output_has(int i, int64_t least, int64_t most = INT64_MAX) {
    // An output that isn't in the graph is taken to have the least number of elements, and so
    // passes.
    int64_t const n = output(i) ? elements(*output(i)) : least;
    if (n < least || n > most) refuse("output %d has %lld elements, not %lld", i, n + 0ll, least + 0ll);
  }
  void output_is(int i, Extents const& e) {
    if (Extents const is = output(i).value_or(e); is != e)
      refuse("output %d is %s, not %s", i, text_of(is).c_str(), text_of(e).c_str());
  }

 private:
  // Extents are aligned at the end: 5, 7 become 1, 1, 5, 7. Of more than four, the last four are
  // kept.
  static Extents extents(OutputDef const& d) {
    Extents e = {1, 1, 1, 1};
    size_t const n = std::min<size_t>(d.dims().size(), 4);
    std::copy_n(d.dims().end() - n, n, e.end() - n);
    return e;
  }
  // The reverse of place(). With "x …, axis i1" and 4 inputs, up to 4 - 2 = 2 are taken off as
  // repeats, so inputs 0, 1 and 2 lead to x and 3 to axis. Where the last entry repeats, the outer
  // min() leads all further inputs to it. The subtraction needs at least as many inputs as
  // entries, which the constructor has tested by then.
  Operand const& operand(size_t input) const {
    size_t const repeated = operands_[0].repeated ? std::min(input, inputs() - operands_.size()) : 0;
    return operands_[std::min(input - repeated, operands_.size() - 1)];
  }
  // The name must stand in the operand text, as the search has no other end. Behind a repeated
  // first operand, places count from the back: with 4 inputs, axis in "x …, axis i1" is at 4 - (2
  // - 1) = 3.
  size_t place(std::string_view operand) const {
    size_t i = 0;
    while (operands_[i].name != operand) ++i;
    bool const behind_repeated = operands_[0].repeated && i > 0;
    return behind_repeated ? inputs() - (operands_.size() - i) : i;
  }

  void check_types(std::string_view letters);
  void check_steps(bool moves_codes);
  bool check_numbers(Operand const&);

  // Constraint and OpDef are held by reference, so a ClientNode mustn't outlive either.
  constraint_lib::Constraint const& c_;
  OpDef const& def_;
  std::vector<Operand> operands_;
};

// ---- What extents must agree in

namespace {

using Node = ClientNode;

void as_x(Node& n) { n.output_is(n["x"]); }

// Equal limits are refused as well, so a ReluX with a max of 0 doesn't pass.
void clamped_from(double low, Node& n) {
  as_x(n);
  double const high = n.real("max");
  if (!(low < high)) n.refuse("limits are %g and %g", low, high);  // a NaN, too
}
void clamped(Node& n) { clamped_from(n.real("min"), n); }
void clamped_from_zero(Node& n) { clamped_from(0, n); }

// Either is repeated along its extents of 1.
void two(Node& n) {
  // For example, [1,8,8,4] and [1,1,1,4] make [1,8,8,4]. The loop runs on after a misfit, which is
  // harmless because the first text stays.
  Extents const a = n["a"], b = n["b"];
  Extents all;
  for (int i = 0; i < 4; ++i) {
    if (a[i] != b[i] && a[i] != 1 && b[i] != 1)
      n.refuse("a is %s, b is %s", text_of(a).c_str(), text_of(b).c_str());
    all[i] = a[i] == 1 ? b[i] : a[i];
  }
  n.output_is(all);
}
// Here the result may be repeated, too.
void power(Node& n) {
  // Goes by the number of inputs, as scale and shift may be missing. An extent must be 1 or that
  // of the output, so the output may be larger than all the inputs.
  for (size_t k = 0; k < n.inputs(); ++k)
    for (int i = 0; i < 4; ++i)
      if (int64_t const size = n.input(k)[i]; size != 1 && size != n.output()[i])
        n.refuse("the output is %s, %s is %s", text_of(n.output()).c_str(), n.name(k),
                 text_of(n.input(k)).c_str());
}

// The place of the windows that move over an image. The last ones may end beyond it.
Extents places(Node& n, Pair const& padding, Pair const& window, Pair const& stride) {
  Extents most = n["x"];
  // Must come before the division below. The extents of x are returned just to have some; the
  // misfit is noted already.
  if (std::ranges::min(stride) < 1) {
    n.refuse("a stride is less than 1");
    return most;
  }
  for (int i = 0; i < 2; ++i) {
    // Counts the first window, then one for each stride begun in what remains. 224 rows with a
    // window of 3 and a stride of 2 leave 221, which makes 111 further windows and 112 in all. A
    // window larger than the padded image still has one place.
    int64_t const further = std::max<int64_t>(most[i + 1] + padding[i] - window[i], 0);
    most[i + 1] = (further + stride[i] - 1) / stride[i] + 1;
  }
  return most;
}
Pair padding(Node const& n) { return {n.padding("pad", 0), n.padding("pad", 1)}; }
// The pixels that the taps reach over: 3 taps with a dilation of 2 span (3 - 1) * 2 + 1 = 5. A
// negative dilation counts as 0, which keeps the reach at 1.
Pair taps(Node const& n) {
  Extents const weights = n["weights"];
  Pair const gaps = n.pair("dilation");
  auto const reach = [](int64_t n, int64_t gap) { return (n - 1) * std::max<int64_t>(gap, 0) + 1; };
  return {reach(weights[0], gaps[0]), reach(weights[1], gaps[1])};
}

// Where there are gaps between the taps, no window may end beyond the image.
void gaps_lie_within(Node& n, Pair const& padding, Pair const& stride) {
  Pair const gaps = n.pair("dilation"), reach = taps(n);
  // An axis with a reach of 1 has no gaps, whatever its dilation says. As soon as one axis has
  // gaps, both are tested.
  if ((gaps[0] == 1 || reach[0] == 1) && (gaps[1] == 1 || reach[1] == 1)) return;
  for (int i : {0, 1}) {
    // Goes by the output that the client asks for, not by the most that places() allows. With 10
    // pixels, a reach of 5 and a stride of 2, places() allows 4 windows, but the fourth ends at 3
    // * 2 + 5 = 11. An output of 3 passes, ending at 9.
    int64_t const all = n["x"][i + 1] + padding[i], last = (n.output()[i + 1] - 1) * stride[i] + reach[i];
    if (last > all) n.refuse("windows reach to %s %lld of %lld", i ? "column" : "row", last + 0ll, all + 0ll);
  }
}

void bias_for(Node& n, int64_t outputs) { n.equal("bias has depth", n["bias"][3], "weights make", outputs); }

void convolution(Node& n) {
  // Weights have the extents rows, columns, depth, filters. groups must be tested before the
  // remainder is taken, as number() may give 0.
  Extents const weights = n["weights"];
  int64_t const groups = n.number("groups");
  if (groups < 1 || n["x"][3] % groups != 0)
    return n.refuse("x has %lld channels, in %lld groups", n["x"][3] + 0ll, groups + 0ll);
  if (std::ranges::min(n.pair("dilation")) < 1) return n.refuse("dilation is less than 1");
  // With 32 channels in 4 groups a filter sees 8 of them, so the weights need depth 8. The bias
  // has one number for each filter.
  n.equal("weights have depth", weights[2], groups > 1 ? "each group of x has" : "x has", n["x"][3] / groups);
  bias_for(n, weights[3]);
  // places() leaves the depth of x in its result, so the number of filters replaces it before the
  // comparison.
  Extents most = places(n, padding(n), taps(n), n.pair("stride"));
  most[3] = weights[3];
  n.output_is_within(most);
  gaps_lie_within(n, padding(n), n.pair("stride"));
}

void convolution_with_scales(Node& n) {
  convolution(n);
  n.equal("scale has depth", n["scale"][3], "weights make", n["weights"][3]);
}

// The stride is read from the extents of its operand, not from its numbers. That is why the table
// gives it no letter and check_steps() passes over it. There is no padding operand either, so
// windows are placed on x as it is.
void depthwise(Node& n) {
  Extents const stride = n["stride"];
  if (stride[0] != 1 || stride[3] != 1)
    n.refuse("stride has extents %s, not [1,h,w,1]", text_of(stride).c_str());
  n.equal("weights have depth", n["weights"][2], "x has", n["x"][3]);
  n.equal("weights have filters for a channel", n["weights"][3], "takes", 1);
  // Along an axis with a single tap the dilation has no effect, so even 0 passes there.
  for (int i : {0, 1})
    if (n["weights"][i] > 1 && n.number("dilation", i) < 1) return n.refuse("dilation is less than 1");
  bias_for(n, n["x"][3]);
  n.equal("scale has depth", n["scale"][3], "x has", n["x"][3]);
  n.output_is_within(places(n, {}, taps(n), {stride[1], stride[2]}));
  gaps_lie_within(n, {}, {stride[1], stride[2]});
}

void dense(Node& n) {
  // x counts as one run of elements, cut into rows as long as weights[3]; its own extents don't
  // matter. [1,7,7,64] has 3136 elements, which is one row for weights of [1,1,10,3136], and the
  // output may be [1,1,1,10].
  Extents const weights = n["weights"];
  int64_t const all = elements(n["x"]), row = std::max<int64_t>(weights[3], 1);
  if (all % row != 0) n.refuse("weights have rows of %lld, x has %lld elements", row + 0ll, all + 0ll);
  bias_for(n, weights[2]);
  // max() keeps a depth of 0 from becoming a divisor, as it does for row above.
  n.equal("x has rows", all / row, "the output", elements(n.output()) / std::max<int64_t>(n.output()[3], 1));
  // The output may have fewer columns than the weights make, but not more. equal() is called for
  // its text.
  if (n.output()[3] > weights[2]) n.equal("the output has depth", n.output()[3], "weights make", weights[2]);
}

void product(Node& n) {
  Extents a = n["a"], b = n["b"];
  // Swapping first lets the tests below be the same with and without adj. With adj_b, a of 2 x 3
  // and b of 4 x 3 make 2 x 4.
  if (n.number("adj_a")) std::swap(a[2], a[3]);
  if (n.number("adj_b")) std::swap(b[2], b[3]);
  n.equal("a has columns", a[3], "b has rows", b[2]);
  // b may be repeated along the two outer axes, a may not.
  for (int i = 0; i < 2; ++i)
    if (b[i] != a[i] && b[i] != 1) n.refuse("a is %s, b is %s", text_of(a).c_str(), text_of(b).c_str());
  n.output_is({a[0], a[1], a[2], b[3]});
}

void pool(Node& n) { n.output_is_within(places(n, padding(n), n.pair("window"), n.pair("stride"))); }

void resized(Node& n) {
  // Rows and columns are the client's choice, so the output is compared with its own there. Batch
  // and depth must be those of x.
  n.output_is({n["x"][0], n.output()[1], n.output()[2], n["x"][3]});
  if (n.number("align_corners") && n.has("half_pixel") && n.number("half_pixel"))
    n.refuse("only one of align_corners and half_pixel may be 1");
}

void reshaped(Node& n) {
  n.equal("the output has elements", elements(n.output()), "x has", elements(n["x"]));
}

// Factors and shifts are repeated, x isn't.
void repeated(Node& n, char const* operand, Extents const& size) {
  for (int i = 0; i < 4; ++i)
    if (size[i] != 1 && size[i] != n["x"][i])
      n.refuse("%s is %s, x is %s", operand, text_of(size).c_str(), text_of(n["x"]).c_str());
}
void scaled(Node& n) {
  as_x(n);
  // Takes in whatever follows x. For normed_by_channel() that includes epsilon, mode and region,
  // which fit x as single numbers.
  for (size_t k = 1; k < n.inputs(); ++k) repeated(n, n.name(k), n.input(k));
}

void normed(Node& n) {
  as_x(n);
  for (char const* const x : {"gamma", "beta"}) {
    if (n.type(x) != Float32) n.refuse("%s is %s, not Float32", x, DType_name(n.type(x)));
    repeated(n, x, n[x]);
  }
}
void normed_by_channel(Node& n) {
  scaled(n);
  for (char const* const x : {"gamma", "beta"})
    if (elements(n[x]) != n[x][3]) n.refuse("%s is %s, not [1,1,1,depth]", x, text_of(n[x]).c_str());
}

void softmax(Node& n) {
  as_x(n);
  if (n.has("axis")) n.equal("axis is", n.number("axis"), "it can only be", 3);
}

void looked_up(Node& n) {
  as_x(n);
  // A longer table passes, as equal() is reached just where it is too short.
  if (n["table"][3] < 256) n.equal("table has length", n["table"][3], "codes are", 256);
}

Extents left_by_axes(Node& n) {
  Extents left = n["x"];
  // The mask turns negative axes into places: -1 & 3 is 3, and -4 & 3 is 0. Axes outside the range
  // are passed over, and naming one twice changes nothing.
  for (int i = 0; i < n["axes"][3]; ++i)
    if (int64_t const axis = n.number("axes", i); axis >= -4 && axis <= 3) left[axis & 3] = 1;
  return left;
}
void reduced_to_ones(Node& n) { n.output_is(left_by_axes(n)); }
void reduced(Node& n) {
  if (n.number("keepdims")) return reduced_to_ones(n);
  // Without keepdims the reduced axes vanish and others may move, so the elements are counted
  // instead. x of [1,8,8,4] over axis 3 makes 64, which fits [1,1,8,8] as well as [1,8,8,1].
  n.equal("the output has elements", elements(n.output()), "x makes", elements(left_by_axes(n)));
}
void moments(Node& n) {
  for (int const i : {0, 1}) n.output_is(i, left_by_axes(n));
}

void padded(Node& n) {
  Extents sum = n["x"];
  // The rows of amounts belong to the last axes of x: with 2 rows, row 0 is for axis 2 and row 1
  // for axis 3.
  int const rows = int(std::min<int64_t>(n["amounts"][2], 4));
  int64_t const scheme = n.number("scheme");
  for (int i = 0; i < rows; ++i) {
    // Under scheme 2 one element fewer can be mirrored, so 4 of 5. Under any other scheme but 0 it
    // is all 5, and scheme 0 has no such limit.
    int64_t const most = std::max<int64_t>(n["x"][4 - rows + i] - (scheme == 2), 0);  // that can be mirrored
    for (int side : {0, 1})
      if (int64_t const amount = n.number("amounts", side, i); scheme != 0 && amount > most)
        n.refuse("amounts have %lld, x can be mirrored by %lld", amount + 0ll, most + 0ll);
    sum[4 - rows + i] += n.padding("amounts", i);
  }
  n.output_is(sum);
}

void tiled(Node& n) {
  Extents all = n["x"];
  int const axes = int(std::min<int64_t>(n["multiples"][3], 4));
  // The multiples belong to the last axes: 2, 3 make [1,4,8,24] of [1,4,4,8]. One below 1 counts
  // as 1.
  for (int i = 0; i < axes; ++i) all[4 - axes + i] *= std::max<int64_t>(n.number("multiples", i), 1);
  n.output_is(all);
}

void gathered(Node& n) {
  int64_t const axis = n.number("axis");
  if (axis < -4 || axis > 3) return n.refuse("axis is %lld, not -4 to 3", axis + 0ll);
  // Each index takes a slice of x that has extent 1 along the axis. For x of [1,1,10,4], axis 2
  // and 3 indices, that makes 4 * 3 = 12 elements.
  Extents one = n["x"];
  one[axis & 3] = 1;
  n.equal("the output has elements", elements(n.output()), "x and indices make",
          elements({elements(one), elements(n["indices"]), 1, 1}));
  int64_t const end = n["x"][axis & 3];
  // Both loops end where element() gives nothing. If the indices are no constant, that is at the
  // first call.
  for (int row = 0; n.element("indices", 0, row); ++row)  // another node may compute them
    for (int i = 0; std::optional<double> const index = n.element("indices", i, row); ++i)
      if (*index < 0 || *index >= double(end))
        return n.refuse("indices have %.0f, x ends at %lld", *index, end + 0ll);
}

// Stricter than gathered() and cut(), which take negative axes: joined() uses the number as an
// index as it is.
bool has_axis(Node& n) {
  int64_t const axis = n.number("axis");
  if (axis < 0 || axis > 3) n.refuse("axis is %lld, not 0 to 3", axis + 0ll);
  return n.misfit.empty();
}

void joined(Node& n) {
  if (!has_axis(n)) return;
  size_t const axis = size_t(n.number("axis"));
  Extents sum = n.input(0);
  // The last input is the axis, so the loop stops before it.
  for (size_t i = 1; i + 1 < n.inputs(); ++i) {
    Extents x = n.input(i);
    // Puts the new total into both. The exchange gives x the total and returns its old extent,
    // which is then added to sum. With 3 and 5 both come to 8, so x and sum are equal exactly
    // where the other extents agree.
    sum[axis] += std::exchange(x[axis], sum[axis] + x[axis]);
    if (x != sum) return n.refuse("x is %s and %s", text_of(n.input(0)).c_str(), text_of(n.input(i)).c_str());
  }
  n.output_is(sum);
}

// Whether each of several outputs lies within x is seen where they become slices.
void cut(Node& n) {
  int64_t const axis = n.number("axis");
  if (axis < -4 || axis > 3) return n.refuse("axis is %lld, not -4 to 3", axis + 0ll);
  if (n.output_type() == Multi) return;
  Extents left = n["x"];
  // A single output may take what lies behind the first start: of 10 elements with a start of 6,
  // at most 4.
  left[size_t(axis & 3)] -= n.number("starts");
  n.output_is_within(left);
}

// A new axis, counted as the client sees its tensors: without the batch, which is 1.
void packed(Node& n) {
  // Both 0 and 1 mean the front, and negative numbers count from the end, so -1 and 4 both give
  // place 3.
  int64_t const wanted = n.number("axis"), axis = wanted < 0 ? wanted + 4 : std::max<int64_t>(wanted - 1, 0);
  if (axis < 0 || axis > 3) return n.refuse("axis is %lld, not -4 to 4", wanted + 0ll);
  Extents all = n.input(0);
  n.equal("x has batch", all[0], "it can only be", 1);
  for (size_t i = 1; i + 1 < n.inputs(); ++i)
    if (n.input(i) != all)
      return n.refuse("x is %s and %s", text_of(all).c_str(), text_of(n.input(i)).c_str());
  // Moves the batch of 1 to the place of the new axis, where the number of tensors then replaces
  // it. Two of [1,4,5,6] with axis 3 give place 2: first [4,5,1,6], then [4,5,2,6]. The axis
  // operand isn't counted, hence the - 1.
  std::rotate(all.begin(), all.begin() + 1, all.begin() + 1 + axis);
  all[axis] = int64_t(n.inputs()) - 1;
  n.output_is(all);
}

// ---- Cells of pixels that become one pixel of several channels or images, and the other way round

// The cell, where it is one.
std::optional<Pair> cell(Node& n) {
  // Both numbers become divisors in the callers, so a block with one below 1 must end their check.
  Pair const size = n.one_or_two("block");
  if (std::ranges::min(size) > 0) return size;
  n.refuse("block is %lld x %lld", size[0] + 0ll, size[1] + 0ll);
  return std::nullopt;
}

// x is passed by value and needn't be the operand itself, as space_to_batch() adds the padding
// first. axis is the one that takes up the pixels of a cell, 3 for channels and 0 for images. With
// a block of 2, [1,8,8,3] becomes [1,4,4,12] along axis 3.
void gather_cells(Node& n, Extents x, int axis) {
  std::optional<Pair> const size = cell(n);
  if (!size) return;
  auto const [rows, columns] = *size;
  if (x[1] % rows || x[2] % columns)
    return n.refuse("x has %lld x %lld pixels, block is %lld x %lld", x[1] + 0ll, x[2] + 0ll, rows + 0ll,
                    columns + 0ll);
  x[1] /= rows;
  x[2] /= columns;
  x[axis] = elements({x[axis], rows, columns, 1});
  n.output_is(x);
}
// Undoes gather_cells(), with the cropping taken off after the cells are spread. With a block of 2
// along axis 0, [4,4,4,3] becomes [1,8,8,3], and cropping one row leaves [1,7,8,3].
void spread_cells(Node& n, Pair const& cropped, int axis) {
  std::optional<Pair> const size = cell(n);
  if (!size) return;
  auto const [rows, columns] = *size;
  Extents x = n["x"];
  if (x[axis] % (rows * columns))
    return n.refuse("x is %s, block is %lld x %lld", text_of(x).c_str(), rows + 0ll, columns + 0ll);
  x[axis] /= rows * columns;
  x[1] = x[1] * rows - cropped[0];
  x[2] = x[2] * columns - cropped[1];
  n.output_is(x);
}

void space_to_depth(Node& n) { gather_cells(n, n["x"], 3); }
void depth_to_space(Node& n) { spread_cells(n, {}, 3); }
void space_to_batch(Node& n) {
  auto const [b, h, w, d] = n["x"];
  auto const [rows, columns] = padding(n);
  gather_cells(n, {b, h + rows, w + columns, d}, 0);
}
void batch_to_space(Node& n) {
  // padding() would count a negative number as nothing, so it has to be refused before. i = 0 and
  // 1 are the two sides of the first row of pad, 2 and 3 those of the second.
  for (int i = 0; i < 4; ++i)
    if (int64_t const cropped = n.number("pad", i % 2, i / 2); cropped < 0)
      return n.refuse("pad is %lld", cropped + 0ll);
  spread_cells(n, padding(n), 0);
}

void transposed(Node& n) {
  Extents turned;
  int axes = 0;
  for (int i = 0; i < 4; ++i) {
    int64_t const axis = n.number("order", i);
    if (axis < 0 || axis > 3) return n.refuse("order has axis %lld, not 0 to 3", axis + 0ll);
    // Sets one bit for each axis met. All four make 1 + 2 + 4 + 8 = 15, while the order 0, 1, 1, 2
    // makes just 7.
    axes |= 1 << axis;
    turned[i] = n["x"][axis];
  }
  if (axes != 15) return n.refuse("order has an axis twice");
  n.output_is(turned);
  // Elements are moved as they are, so the types may differ, but not in size.
  n.equal("x has elements of bytes", element_size(n.type("x")), "the output", element_size(n.output_type()));
}

// ---- Detection

void found(Node& n) {
  // values have one entry of h x w x d in each row, and there must be a row for each key. Output 0
  // needs room for an entry per lookup and may have more; output 1 has exactly one element per
  // lookup.
  auto const [rows, h, w, d] = n["values"];
  int64_t const lookups = n["lookups"][3];
  for (char const* const x : {"lookups", "keys"})
    if (elements(n[x]) != n[x][3]) n.refuse("%s are %s, not in a row", x, text_of(n[x]).c_str());
  if (rows < n["keys"][3]) n.equal("values have rows", rows, "keys are", n["keys"][3]);
  n.output_has(0, elements({lookups, h, w, d}));
  n.output_has(1, lookups, lookups);
}
void filtered(Node& n) {
  // Written with ! so that a NaN is refused along with negative thresholds.
  if (!(n.real("threshold") >= 0)) n.refuse("threshold is %g", n.real("threshold"));
  auto const [b, h, w, d] = n["x"];
  n.equal("x has batch", b, "it can only be", 1);
  // An output deeper than x is compared with its own depth and passes; one less deep is refused.
  // If nobody reads it, x stands in for it.
  n.output_is(0, {b, h, w, std::max(d, n.output(0).value_or(n["x"])[3])});  // rows may have room to spare
  n.output_is(1, {1, 1, h, w});
}
void glimpsed(Node& n) {
  int64_t const images = n["x"][0];
  // size has rows first, then columns. The offsets must be two for each image, and more are let
  // through.
  n.output_is({images, n.number("size", 0), n.number("size", 1), n["x"][3]});
  if (int64_t const all = elements(n["offsets"]); all < 2 * images)
    n.equal("offsets are", all, "x needs", 2 * images);
}
void coloured(Node& n) {
  auto const [images, rows, columns, depth] = n["x"];
  auto const [b, h, w, d] = n.output();
  // Frames may also come flattened: 10 of 4 x 4 pixels are an x of [1,1,10,24], as 4 / 2 * 3 * 4 =
  // 24, with an output of [10,4,4,3]. h / 2 rounds down, so the next line asks for even sides too.
  bool const in_rows = images * rows == 1 && columns == b && depth == h / 2 * 3 * w;  // a frame in each
  if (in_rows && h % 2 == 0 && w % 2 == 0 && d == 3) return;
  // Otherwise x has half as many rows again as the picture: 720 rows make 720 / 3 * 2 = 480 rows
  // of pixels.
  if (rows % 3 || columns % 2 || depth != 1) n.refuse("x is %s", text_of(n["x"]).c_str());
  n.output_is({images, rows / 3 * 2, columns, 3});
}

// ---- The ops

constexpr char const bytes[] = "8", codes[] = "8, 16", any[] = "";
using enum ClientOp::Trait;

// clang-format off
constexpr ClientOp ops[] = {
    // Layers
    {"TKA_Conv2d", "x, weights, bias, stride i2, pad, groups i1, dilation i2", any, convolution},
    {"TKA_Conv2d_w_scale", "x, weights, bias, stride i2, pad, groups i1, dilation i2, scale", any, convolution_with_scales},
    {"DepthwiseConvLayerWithDilation", "x, weights, stride, bias, scale, dilation i2", any, depthwise},
    {"TKA_FullyConnected", "x, weights, bias", any, dense},
    {"TKA_MatMul", "a, b, adj_a i1, adj_b i1", any, product},
    {"TKA_PoolMax2d", "x, window i2, stride i2, pad", any, pool},
    {"TKA_PoolAvg2d", "x, window i2, stride i2, pad, count_pad i1", any, pool},
    {"TKA_ResizeBilinear TKA_ResizeNearestNeighbor", "x, align_corners i1, [half_pixel i1]", any, resized},

    // Element by element
    {"TKA_ElementWiseAdd TKA_ElementWiseSubtract TKA_ElementWiseMultiply TKA_ElementWiseMinimum "
     "TKA_ElementWiseMaximum TKA_ElementWiseDivide", "a, b", any, two},
    {"TKA_ElementWiseEqual TKA_ElementWiseNotEqual TKA_ElementWiseLess TKA_ElementWiseLessEqual "
     "TKA_ElementWiseGreater TKA_ElementWiseGreaterEqual LogicalAnd LogicalOr", "a, b", any, two},
    {"TKA_ElementWisePower", "x, exponent, [scale], [shift]", any, power},
    {"TKA_ElementWiseSquareRoot Neg", "x", codes, as_x},
    {"TKA_ElementWiseFloor TKA_Gelu TKA_HardSwish Ceiling Reciprocal", "x", bytes, as_x},
    {"TKA_Relu TKA_Relu1 TKA_Relu6", "x", any, as_x},
    {"TKA_ReluMinMax Clamp", "x, min f1, max f1", any, clamped},
    {"ReluX", "x, max f1", any, clamped_from_zero},
    {"TKA_Prelu LeakyRelu", "x, slope", any},
    {"TableLookup", "x, table", bytes, looked_up},

    // Along axes
    {"TKA_ReduceSum TKA_ReduceMean TKA_ReduceMin TKA_ReduceMax", "x, axes iN, keepdims i1", any, reduced},
    {"TKA_Moments", "x, axes iN, keepdims i1", any, moments, several_outputs},
    {"Prod SumSquared", "x, axes iN", any, reduced_to_ones},
    {"TKA_Softmax", "x, beta f1, [axis i1]", any, softmax},
    {"TKA_Batchnorm", "x, weights, bias", any, scaled},
    {"TKA_InstanceNorm", "x, gamma, beta, epsilon f1, [mode i1], [region i1]", any, normed_by_channel},
    {"Normalization", "x, axes iN, gamma, beta, epsilon f1", bytes, normed},
    {"TKA_L2Norm", "x, axes iN, epsilon f1", any, as_x},
    {"TKA_Lrn", "x, alpha f1, beta f1, bias f1, radius i1, mode i1", any, as_x},

    // Shapes
    {"TKA_Reshape TKA_Squeeze", "x", any, reshaped, moves_codes},
    {"TKA_ExpandDims", "x, axis", any, reshaped, moves_codes},
    {"TKA_Concat", "x …, axis i1", any, joined, moves_codes},
    {"TKA_Pack", "x …, axis i1", any, packed, moves_codes},
    {"TKA_Split", "x, axis i1, starts iN", any, cut, moves_codes | several_outputs},
    {"TKA_StridedSlice", "x, ranges, [masks i1 …]", any, nullptr, moves_codes},
    {"TKA_Crop", "x, ranges", any, nullptr, moves_codes},
    {"TKA_Pad", "x, scheme i1, amounts i2, value f1", any, padded},
    {"TKA_Tile", "x, multiples iN", any, tiled, moves_codes},
    {"TKA_Gather", "x, indices, axis i1", bytes, gathered, moves_codes},
    {"Transpose", "x, order i4", any, transposed, moves_codes},
    {"TKA_DepthToSpace", "x, block i1", any, depth_to_space, moves_codes},
    {"TKA_SpaceToDepth", "x, block i1", any, space_to_depth, moves_codes},
    {"TKA_BatchToSpace", "x, block i1, pad", any, batch_to_space, moves_codes},
    {"TKA_SpaceToBatch", "x, block i1, pad", any, space_to_batch, moves_codes},

    // Encodings
    {"TKA_Quantize TKA_Dequantize Requantize Cast", "x", any, as_x},
    {"TKA_Convert", "x, dynamic_in i1, dynamic_out i1", any, as_x},

    // Detection and images
    {"TKA_GenerateProposals", "scores, deltas, anchors, sizes, strides f2, min_size f1, pre_nms i1, post_nms i1, "
                              "iou f1", any, nullptr, several_outputs},
    {"ScoreFilter", "x, threshold f1", bytes, filtered, several_outputs},
    {"Hashtable_lookup", "lookups, keys, values", any, found, several_outputs},
    {"TKA_ExtractGlimpse", "x, offsets, size i2, centered i1, normalized i1, noise i1", any, glimpsed},
    {"TKA_Nv21ToRgb", "x, order i1", bytes, coloured},
};
// clang-format on

using ByName = std::map<string_tag_t, ClientOp const*>;
// Made at the first call and never deleted, so that it can still be read while the program shuts
// down. A row with several names gets an entry for each, all pointing to the same ClientOp.
ByName const& by_name() {
  static ByName const& names = *[] {
    auto* const made = new ByName;
    for (ClientOp const& op : ops)
      for (std::string_view const name : parts_of(op.names, " ")) (*made)[make_opname(name)] = &op;
    return made;
  }();
  return names;
}

// A name without any implementation is still known if an optimization pass has rules for it.
bool is_known(string_tag_t name) {
  if (!registered_ops(name).empty()) return true;
  auto const& passes = get_optimization_passes().by_priority;
  return std::ranges::any_of(passes, [&](auto const& pass) { return pass.second.rules_for(name); });
}

// The letter must be in this list, as the result of the search is used without a test. Another
// letter in the table of ops needs its pair here first.
DType type_of(std::string_view letter) {
  static constexpr std::pair<std::string_view, DType> letters[] = {{"8", QUint8}, {"16", QUInt16}};
  return std::ranges::find(letters, letter, &std::pair<std::string_view, DType>::first)->second;
}

}  // namespace

std::span<ClientOp const> client_ops() { return ops; }

// The order matters. The number of operands comes first, because later steps find inputs by their
// entries and are skipped after a misfit. Types, steps and constants follow, and op.fits runs
// last, when it can rely on all of them.
ClientNode::ClientNode(constraint_lib::Constraint const& c, OpDef const& def, ClientOp const& op)
    : c_(c), def_(def) {
  for (std::string_view const text : parts_of(op.operands, ", ")) operands_.emplace_back(text);
  size_t const needed = size_t(std::ranges::count(operands_, false, &Operand::optional));
  bool const open = std::ranges::count(operands_, true, &Operand::repeated) > 0;
  if (inputs() < needed || (inputs() > operands_.size() && !open))
    refuse("%zu operands, takes %zu: %s", inputs(), needed, op.operands.data());
  // The first operand is required in all rows of the table, so inputs[0] exists once the count
  // fits. Rank 0 passes as a plain number.
  if (uint32_t const rank = misfit.empty() ? c.outdef(def.inputs[0]).rank : 0; rank != 0 && rank != 4)
    refuse("%s has %u extents, not 4", operands_[0].name.c_str(), rank);
  constexpr int64_t most_elements = UINT32_MAX;  // of any tensor
  if (int64_t const n = def_.has_output() ? elements(output()) : 0; n > most_elements)
    refuse("the output has %lld elements, at most %lld", n + 0ll, most_elements + 0ll);
  if (def_.has_output() && output_type() != Multi && def_.output.rank != 4)
    refuse("the output has %u extents, not 4", def_.output.rank);
  if (misfit.empty()) check_types(op.types);
  if (misfit.empty()) check_steps(op.traits & moves_codes);
  // For several outputs, zero_offset holds how many there are, as insert_node() in client.cc sets
  // it.
  if (def_.has_output() && output_type() == Multi && !(op.traits & several_outputs))
    refuse("%d outputs, makes 1", def_.output.zero_offset);
  // op.fits reads constants and the output without asking whether they are there. It is therefore
  // skipped where a number is still to be made by another node, or where there is no output. After
  // an unknown operand the loop goes on, so that the later ones are checked as well.
  bool known = misfit.empty() && def_.has_output();
  for (Operand const& x : operands_)
    if (misfit.empty() && x.numbers && has(x.name)) known &= check_numbers(x);
  if (known && misfit.empty() && op.fits) op.fits(*this);
}

// Goes by the first operand alone. The names of the types tried are collected on the way, so that
// a refusal can list what the op takes.
void ClientNode::check_types(std::string_view letters) {
  if (letters.empty()) return;
  DType const given = c_.outdef(def_.inputs[0]).dtype;
  std::string taken;
  for (std::string_view const letter : parts_of(letters, ", ")) {
    DType const type = type_of(letter);
    if (type == given) return;
    taken += (taken.empty() ? "" : " or ") + std::string(DType_name(type));
  }
  refuse("%s is %s, not %s", operands_[0].name.c_str(), DType_name(given), taken.c_str());
}

// Without a step, all codes mean 0. That doesn't matter where codes are only moved, nor where an operand's
// numbers aren't read.
void ClientNode::check_steps(bool moves_codes) {
  // Each tensor is kept with the start of its message. Names that end in s get "have", with bias
  // as the exception.
  std::vector<std::pair<std::string, OutputDef const*>> tensors;
  for (size_t i = 0; i < inputs(); ++i) {
    Operand const& x = operand(i);
    bool const is_read = x.numbers || (x.name != "stride" && x.name != "axis" && x.name != "table");
    bool const are_many = x.name.ends_with('s') && x.name != "bias";
    if (is_read) tensors.emplace_back(x.name + (are_many ? " have" : " has"), &c_.outdef(def_.inputs[i]));
  }
  if (def_.output.dtype != Multi) tensors.emplace_back("the output has", &def_.output);
  // The OpDef of several outputs has no encoding of its own, so the nodes that read it are asked
  // for theirs.
  if (def_.output.dtype == Multi)
    for (uint64_t const id : c_.graph.opdefs.at(def_.id.id).consumers)
      tensors.emplace_back("an output has", &c_.outdef({id}));
  std::erase_if(tensors, [](auto const& t) { return !is_quantized(t.second->dtype); });
  // tensors[0] is the first quantized tensor left, which needn't be x. If none is left, all_of()
  // doesn't call this.
  auto const is_like_x = [&](auto const& t) { return rules::same_encoding(*t.second, *tensors[0].second); };
  // Where encodings differ, even an op that moves codes has to convert them, and then the steps
  // count.
  if (moves_codes && std::ranges::all_of(tensors, is_like_x)) return;
  for (auto const& [has, def] : tensors)
    if (!(def->stepsize > 0)) refuse("%s no step", has.c_str());
}

// Whether the numbers are known: other nodes may have to make them, of constants. Real ones may even come
// with each run, where an implementation reads them then.
bool ClientNode::check_numbers(Operand const& x) {
  OpRef const id = def_.inputs[place(x.name)];
  OpDefPtr const& entry = c_.graph.opdefs.at(id.id);
  if (!entry.def || !entry.def->has(opdef_flag_constbase)) {
    // An operand derived from constants isn't refused, just not read yet. One that comes with each
    // run is refused, unless it is a real number with as many elements as the operand text says.
    bool const comes_with_runs = !c_.graph.ordering.records[entry.record].const_derived;
    bool const may_come = x.numbers == 'f' && elements((*this)[x.name]) == x.least;
    if (comes_with_runs && !may_come) refuse("%s must be constant", x.name.c_str());
    return false;
  }
  bool const in_rows = x.numbers == 'p';
  Extents const size = (*this)[x.name];
  // A list must lie in one row. [1,1,2,2] has 4 elements but a last extent of 2, so it is refused,
  // with [1,1,1,4] named as the right form.
  if (x.is_list && elements(size) > size[3])
    refuse("%s has extents %s, not [1,1,1,%lld]", x.name.c_str(), text_of(size).c_str(),
           elements(size) + 0ll);
  // If the last number needed is there, so are those before it. That is element 1 for i2, element
  // 0 for a list, which mustn't be empty, and element 1 of row 1 for pad.
  if (!c_.const_element(id, in_rows ? 1 : x.least - 1, in_rows))
    refuse("%s has extents %s, not %s", x.name.c_str(), text_of(size).c_str(),
           in_rows ? "[1,1,2,2]" : ("[1,1,1," + std::to_string(x.least) + "]").c_str());
  return true;
}

// Logs all misfits but returns the first. An id of 0 means that there was none, which is clear
// because clients can't add a node 0. An unknown name is logged without counting as a misfit.
OpRef find_misfit(Graph& g) {
  constraint_lib::Constraint const c(g);
  OpRef first;
  for (auto const& [id, entry] : g.opdefs) {
    OpDef const* const def = entry.def.get();
    if (!def || def->has(opdef_flag_out) || def->has(opdef_flag_constbase)) continue;
    // Must come before the messages below, as client_name() looks the op up here. The cast keeps
    // the low 32 bits of the id, which are the client's number for the node.
    g.client_ops.emplace_hint(g.client_ops.end(), uint32_t(id), def->name);
    auto const op = by_name().find(def->name);
    if (op == by_name().end()) {
      if (!is_known(def->name)) log_line("%s: no op of this name", client_name(g, def->id).c_str());
      continue;
    }
    std::string const misfit = ClientNode(c, *def, *op->second).misfit;
    if (misfit.empty()) continue;
    log_line("%s: %s", client_name(g, def->id).c_str(), misfit.c_str());
    if (!first.id) first = def->id;
  }
  return first;
}

// An output's id and the multi_output id have the same low 32 bits as their node, so they lead to
// the same entry. Without an entry from find_misfit() the text is just the number, such as "node
// 17".
std::string client_name(Graph const& g, OpRef made) {
  uint32_t const node = uint32_t(made.id);
  auto const op = g.client_ops.find(node);
  std::string const name = "node " + std::to_string(node);
  return op == g.client_ops.end() ? name : name + " (" + std::string(without_package(op->second)) + ")";
}

std::string op_name(Op const& op) {
  // If the graph has no OpDef under the op's id, its type is compared with those of the registered
  // forms. That search goes through the names one by one, and the first match gives the name.
  if (OpDef const* const def = op.graph().find({op.id()})) return std::string(without_package(def->name));
  for (string_tag_t const name : registered_op_names())
    for (op_reg_parms const& form : registered_ops(name))
      if (*form.type == op.get_type_extended()) return std::string(without_package(name));
  return "an op";
}

void tell_of_missing_op(Graph const& g, OpDef const& def) {
  if (!is_known(def.name)) return;  // find_misfit() has told
  auto const described = [](OutputDef const& d) {
    std::string const type = DType_name(d.dtype);
    // Multi stands for several outputs and has no extents to show, so the type alone is given.
    return d.dtype == Multi ? type : type + " " + text_of(d.dims());
  };
  std::string operands;
  for (OpRef const input : def.inputs) {
    // find() may come back empty for an input; the text then has "nothing" in that place, so the
    // other operands keep their positions.
    OpDef const* const x = g.find(input);
    operands.append(operands.empty() ? "" : ", ").append(x ? described(x->output) : "nothing");
  }
  log_line("%s: no %s(%s) -> %s", client_name(g, def.id).c_str(),
           std::string(without_package(def.name)).c_str(), operands.c_str(), described(def.output).c_str());
}

}  // namespace pelk
