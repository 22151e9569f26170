// Quantized matrix products on the vector unit: bytes by bytes into sums of 32 bits, then codes again.
//
// Weights are stored in blocks of 32 outputs, four inputs side by side for each. What the codes of 0 add to
// the sums, and the bias, is one vector of offsets.
#include <numeric>

#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "kernels/matmul.h"

using namespace cls;
using kernels::matmul_qu8xqx8_32_zel_inner, kernels::matmul_qu8xqu8_32_zel_inner;
using kernels::round_up, kernels::saturate;

namespace {

// One tile of the stored weights is 32 x 4 bytes: the four weights of four neighbouring inputs for
// the first output, then for the next. Kernels, repacking and rules have to agree on both numbers.
constexpr uint32_t block = 32, side_by_side = 4;  // outputs and inputs

// The first two axes, blocks and quads, are left to the callers, who compare them with their other
// operands.
bool is_repacked(coords const& size) { return size[2] == block && size[3] == side_by_side; }

// x times a ratio of two step sizes. `half` is added before the last 31 bits are dropped.
int64_t scaled(int64_t x, kernels::long_fixed const& ratio, int64_t half) {
  // A fraction of 1 << 30 with `up` at 0 is a ratio of one half. Then 3 gives 2 when `half` is 1
  // << 30, but 1 when it is 0; -3 gives -1 and -2, since the shift rounds down. The product is
  // taken in 128 bits because `up` can push it beyond 64.
  return int64_t((__int128(x) * (int64_t(ratio.fraction) << ratio.up) + half) >> 31);
}
// A number is its code times the step, so a code changes steps when multiplied by from / to: from
// steps of 0.5 to steps of 0.25, 100 becomes 200.
kernels::long_fixed ratio_of(float from, float to) { return kernels::long_fixed_of(from / to, 31); }
// Half of the 1 << 31 that `scaled` divides by.
constexpr int64_t to_nearest = 1 << 30;

// ---- The product

// The stored weights, and what is added to the sum of each output.
struct Layer {
  // Kept as bytes whatever their sign; `multiply` casts the pointer for the signed kernel.
  uint8_t const* weights;
  // One for each of outputs(), those that merely fill up the last block included.
  int32_t const* added;
  // The tiles along the outputs and along the inputs: 96 outputs of 8 inputs are 3 blocks and 2
  // quads.
  uint32_t blocks, quads;
  uint64_t outputs() const { return uint64_t(blocks) * block; }
};

// A row that ends beside its last weights, where the kernel would read on.
void multiply_ragged(int32_t* result, std::span<uint8_t const> row, Layer const& l) {
  for (uint64_t o = 0; o < l.outputs(); ++o) {
    // Finds the weight of one output and input in the tiles. With 2 quads, output 33 starts at (1
    // * 2 * 32 + 1) * 4 = 260, and its input 5 lies 1 * 128 + 1 = 129 further on, at 389.
    uint8_t const* const of_output = l.weights + (o / block * l.quads * block + o % block) * side_by_side;
    // The sum runs unsigned, so that one beyond 32 bits wraps around, where signed overflow would
    // be undefined.
    uint32_t total = uint32_t(l.added[o]);
    // Ends with the row, so the weights that fill up its last quad are not read either.
    for (size_t k = 0; k < row.size(); ++k)
      total += row[k] * of_output[k / side_by_side * block * side_by_side + k % side_by_side];
    result[o] = int32_t(total);
  }
}

// Unsigned weights have a code of 0 that counts in every product.
void multiply_unsigned(int32_t* result, std::span<uint8_t const> row, Layer const& l, int32_t zero,
                       int32_t zero_in) {
  // The kernel is told only whole quads: a row of 6 has 2 of them, and it would take two bytes
  // from behind the row.
  if (row.size() % side_by_side)
    multiply_ragged(result, row, l);
  else
    matmul_qu8xqu8_32_zel_inner(result, row.data(), l.weights, l.added, l.blocks, l.quads);
  // A product of numbers is (a - zero_in) * (w - zero). Multiplied out, a * w comes from the
  // kernel and -zero_in * w from `added`; the two terms with `zero` are left for here. They depend
  // on the row but not on the output, so one value serves all outputs.
  int64_t const sum = std::accumulate(row.begin(), row.end(), int64_t(0));
  // With codes 1, 2, 3, 4, a zero_in of 2 and a zero of 128, this is 128 * (4 * 2 - 10) = -256.
  auto const of_zeros = uint32_t(int64_t(zero) * (int64_t(row.size()) * zero_in - sum));
  for (uint64_t o = 0; o < l.outputs(); ++o) result[o] = int32_t(uint32_t(result[o]) + of_zeros);
}

// Checks the shapes once, then multiplies row by row. Which kernel runs is found from the type of
// the weights at run time, as the callers' tensor types are no longer known here.
int multiply(LayoutTensor& out, LayoutTensor const& in, LayoutTensor const& weights,
             LayoutTensor const& offsets) {
  coords const w = view_of(weights).size;
  if (!is_repacked(w)) {
    log_line(
        "tarsine/ops/src/matmul_opt:412:matmul_qu8xqx8_zel_impl got invalid weight shape: "
        "[%zu,%zu,%zu,%zu]\n",
        size_t(w[0]), size_t(w[1]), size_t(w[2]), size_t(w[3]));
    return status::bad_shapes;
  }
  coords const from = view_of(in).size, to = view_of(out).size;
  uint32_t const rows = from[2], length = from[3];
  // The first two axes of the weights become blocks and quads, and the offsets must have an
  // element for every output of these blocks.
  Layer const l = {static_cast<uint8_t const*>(weights.raw_data()),
                   elements<int32_t>(offsets, uint64_t(w[0]) * block), w[0], w[1]};
  bool const is_signed = weights.def().dtype == DType::QInt8;
  // Signed weights have no slow path for ragged rows, so their length must be a multiple of four.
  // For unsigned ones a length of 6 is fine with 2 quads.
  if (from[0] != 1 || from[1] != 1 || to != coords{1, 1, rows, uint32_t(l.outputs())} || !l.added ||
      round_up(length, side_by_side) / side_by_side != l.quads || (is_signed && length % side_by_side))
    return status::bad_shapes;

  for (uint32_t r = 0; r < rows; ++r) {
    // Rows lie directly behind each other, without gaps, in the input as in the result; the
    // operands therefore have to be flat.
    auto const* const row = static_cast<uint8_t const*>(in.raw_data()) + size_t(r) * length;
    int32_t* const result = static_cast<int32_t*>(out.raw_data()) + r * l.outputs();
    // The code of 0 of signed weights is not looked at. The rules keep others than 0 away with
    // `usable`.
    if (is_signed)
      matmul_qu8xqx8_32_zel_inner(result, row, reinterpret_cast<int8_t const*>(l.weights), l.added, l.blocks,
                                  l.quads);
    else
      multiply_unsigned(result, {row, length}, l, weights.interface_offset(), in.interface_offset());
  }
  return 0;
}

}  // namespace

template <class Out, class In, class W>
int matmul_qu8xqx8_32_zel_wrapper(Out& out, In const& in, W const& weights, Out const& offsets) {
  return multiply(out, in, weights, offsets);
}
// In fast memory, but for the offsets.
template <class W>
int matmul_qu8xqx8_32_in_vtcm(QuantInt32_TCM& out, QuantUint8_TCM const& in, W const& weights,
                              QuantInt32 const& offsets) {
  // The other wrapper takes offsets of the same type as the result; this one lets them stay in
  // main memory while the result is in fast memory.
  return multiply(out, in, weights, offsets);
}

// ---- Its constants

template <class T> int repack_matmul_weights(T& out, T const& in) {
  // Weight (o, k) of the flat matrix goes to [o / 32, k / 4, o % 32, k % 4]: output 33, input 5
  // lands at [1, 1, 1, 1].
  coords const to = view_of(out).size, from = view_of(in).size;
  if (!is_repacked(to)) {
    log_line(
        "tarsine/ops/src/matmul_opt:176:matmul weight repack got invalid weight repack shape: "
        "[%zu,%zu,%zu,%zu]\n",
        size_t(to[0]), size_t(to[1]), size_t(to[2]), size_t(to[3]));
    return status::bad_shapes;
  }
  // The input must already be filled up to whole tiles, which "Pad" does before. Multiplying in 64
  // bits keeps a product that wraps from passing for a match.
  if (from[0] != 1 || from[1] != 1 || uint64_t(to[0]) * block != from[2] ||
      uint64_t(to[1]) * side_by_side != from[3])
    return status::bad_shapes;
  for (uint32_t i = 0; i < to[0]; ++i)
    for (uint32_t t = 0; t < to[1]; ++t)
      if (int const status =
              assign_repeated(part(out, {i, t, 0, 0}, {1, 1, block, side_by_side}),
                              part(in, {0, 0, i * block, t * side_by_side}, {1, 1, block, side_by_side})))
        return status;
  return 0;
}

namespace {

// How much is added behind the last element of each axis, for "Pad".
int amounts_behind(Tensor& out, uint32_t columns, uint32_t channels) {
  // One row for each axis, with the amount before it and the amount behind it.
  if (view_of(out).size != coords{1, 1, 4, 2}) return status::bad_shapes;
  // What isn't set below has to be 0: nothing is added before an axis, nor to the first two at
  // all.
  clear(out);
  *view_of(out).at<int32_t>({0, 0, 2, 1}) = int32_t(columns);
  *view_of(out).at<int32_t>({0, 0, 3, 1}) = int32_t(channels);
  return 0;
}
// For 70 and a unit of 32 this is 96 - 70 = 26; a whole multiple gives 0.
uint32_t missing(uint32_t n, uint32_t unit) { return uint32_t(round_up(n, unit) - n); }

}  // namespace

// Weights of 70 outputs and 6 inputs get 26 rows and 2 columns more, as the repacking demands.
template <class T> int gen_weight_paddings(Int32& out, T const& in) {
  return amounts_behind(out, missing(in.dim(2), block), missing(in.dim(3), side_by_side));
}
// Reads the outputs from axis 2 of the weights but fills axis 3, because the vector of weight sums
// has its outputs there.
template <class T> int gen_gemmsumA_paddings(Int32& out, T const& in) {
  return amounts_behind(out, 0, missing(in.dim(2), block));
}
template <class T> int gen_bias_paddings(Int32& out, T const& in) {
  return amounts_behind(out, 0, missing(in.dim(3), block));
}

// What the code of 0 of the activations adds to each output, taken off again.
template <class W, class Out>
int matmul_ZEL_compute_in_offset_vec(Out& out, W const& weights, Tensor const& zero_in) {
  // Takes the weights before repacking, one row for each output, so that `codes` can walk through
  // them in one go.
  auto const [b, h, outputs, length] = view_of(weights).size;
  if (b != 1 || h != 1) {
    log_line(
        "tarsine/ops/src/matmul_opt:218:matmul_ZEL_compute_in_offset_vec got invalid weight shape: "
        "[%zu,%zu,%zu,%zu]\n",
        size_t(b), size_t(h), size_t(outputs), size_t(length));
    return status::bad_shapes;
  }
  int32_t* const result = elements<int32_t>(out, outputs);
  if (!result) return status::bad_shapes;
  // Read in the weights' own type, since a byte of 255 counts as -1 if they are signed.
  auto const* codes = static_cast<ElementOf<W> const*>(weights.raw_data());
  int32_t const zero = int32_t(value(zero_in));
  // The vector may be longer than the number of outputs, as `onto_unit` asks for whole blocks when
  // there is no bias. The places behind stay 0.
  std::fill_n(result, view_of(out).size[3], 0);
  for (uint32_t o = 0; o < outputs; ++o, codes += length)
    result[o] = int32_t(-int64_t(zero) * std::accumulate(codes, codes + length, int64_t(0)));
  return 0;
}

// Adds the bias to the weight sums, element by element. The result may be longer than both, to
// reach whole blocks, but not shorter.
template <class Out, class In>
int matmul_add_bias_to_weight_sum_impl(Out& out, In const& weight_sum, Out const& bias) {
  uint32_t const n = view_of(bias).size[3];
  auto const is_vector = [](Tensor const& t) { return t.dim(0) == 1 && t.dim(1) == 1 && t.dim(2) == 1; };
  if (!is_vector(out) || !is_vector(weight_sum) || !is_vector(bias) || weight_sum.dim(3) != n ||
      out.dim(3) < n) {
    log_line("tarsine/ops/src/matmul_opt:274:matmul_add_bias_to_weight_sum got invalid shapes!");
    auto const tell = [](char const* text, Tensor const& t) {
      log_line(text, ssize_t(t.dim(0)), ssize_t(t.dim(1)), ssize_t(t.dim(2)), ssize_t(t.dim(3)));
    };
    tell("tarsine/ops/src/matmul_opt:276:matmul_add_bias_to_weight_sum weight_sum shape [%zdx%zdx%zdx%zd]\n",
         weight_sum);
    tell("tarsine/ops/src/matmul_opt:278:matmul_add_bias_to_weight_sum bias shape [%zdx%zdx%zdx%zd]\n", bias);
    tell("tarsine/ops/src/matmul_opt:280:matmul_add_bias_to_weight_sum output shape [%zdx%zdx%zdx%zd]\n",
         out);
    return status::bad_shapes;
  }
  float const step = out.interface_scale(), sum_step = weight_sum.interface_scale(),
              bias_step = bias.interface_scale();
  if (sum_step != step)
    log_line(
        "tarsine/ops/src/matmul_opt:289:matmul_add_bias_to_weight_sum weight sum scale: %f != output scale: "
        "%f\n",
        sum_step, step);
  if (bias.interface_offset() != 0 || out.interface_offset() != 0)
    log_line(
        "tarsine/ops/src/matmul_opt:298:matmul_add_bias_to_weight_sum 0!= bias_offset: %d or 0!= out_offset: "
        "%d\n",
        bias.interface_offset(), out.interface_offset());
  int32_t* const result = elements<int32_t>(out, n);
  int32_t const *const sums = elements<int32_t>(weight_sum, n), *const biases = elements<int32_t>(bias, n);
  if (!result || !sums || !biases) return status::bad_shapes;
  constexpr float about_equal = 1e-5f;
  bool const rescales = std::abs(step - bias_step) > about_equal;
  // Brings the bias to the step of the result, in which the sums are counted.
  kernels::long_fixed const ratio = ratio_of(bias_step, step);
  // Outputs that only fill up the last block get an offset of 0.
  std::fill_n(result, out.dim(3), 0);
  for (uint32_t i = 0; i < n; ++i) {
    int64_t const added = rescales ? scaled(biases[i], ratio, to_nearest) : biases[i];
    // Added in 64 bits and then clamped, so a large bias stops at the end of the range and doesn't
    // change its sign.
    result[i] = saturate<int32_t>(sums[i] + added);
  }
  return 0;
}

// ---- From sums to codes

template <class Out, class In> int rescale_matmul_wrapper(Out& out, In const& in) {
  using Code = ElementOf<Out>;
  constexpr bool bytes = std::is_same_v<Code, uint8_t>;
  uint64_t const n = count(view_of(in));
  Code* const to = elements<Code>(out, n);
  auto const* const sums = elements<int32_t>(in, n);
  if (!to || !sums) return status::error;
  kernels::long_fixed const ratio = ratio_of(in.interface_scale(), out.interface_scale());
  // Bytes are rounded down, because `make_codes` has put half a step into the bias already; adding
  // a half here too would round twice. Words are rounded here, and have no offset since the rules
  // demand a code of 0 that is 0.
  int64_t const half = bytes ? 0 : to_nearest, factor = ratio.fraction,
                offset = bytes ? out.interface_offset() : 0;
  // Without a shift the product with a 32-bit sum needs no 128 bits; with one, `scaled` must do
  // it.
  if (ratio.up == 0)  // the usual case, in 64 bits
    for (uint64_t i = 0; i < n; ++i) to[i] = saturate<Code>(((sums[i] * factor + half) >> 31) + offset);
  else
    for (uint64_t i = 0; i < n; ++i) to[i] = saturate<Code>(scaled(sums[i], ratio, half) + offset);
  return 0;
}

void matmul_opt_ops() {
  char const* const product = "MatMul_u8_x8";
  // The types can't be deduced from arguments, hence the calls by `operator()` below. The offsets
  // share the type of the result in each of these.
  auto const row = [=]<class Out, class In, class W>() {
    op<matmul_qu8xqx8_32_zel_wrapper<Out, In, W>>(product, DEFAULT, uses_zel);
  };
  row.operator()<QuantInt32_TCM, QuantUint8_TCM, QuantInt8_TCM>();
  row.operator()<QuantInt32, QuantUint8, QuantInt8>();
  row.operator()<QuantInt32, QuantUint8, QuantInt8_TCM>();
  row.operator()<QuantInt32_TCM, QuantUint8_TCM, QuantUint8_TCM>();
  row.operator()<QuantInt32, QuantUint8, QuantUint8>();
  row.operator()<QuantInt32, QuantUint8, QuantUint8_TCM>();
  row.operator()<QuantInt32_TCM, QuantUint8_TCM, QuantUint8>();
  row.operator()<QuantInt32_TCM, QuantUint8, QuantInt8_TCM>();
  row.operator()<QuantInt32_TCM, QuantUint8, QuantUint8_TCM>();
  each_class<QuantInt8_TCM, QuantUint8_TCM>(
      [=]<class W>() { op<matmul_qu8xqx8_32_in_vtcm<W>>(product, DEFAULT, uses_zel); });

  each_class<QuantUint8, QuantUint8_TCM, QuantInt8, QuantInt8_TCM>(
      []<class T>() { op<repack_matmul_weights<T>>("MatMul_ZEL_weight_repacking"); });
  each_class<QuantInt8, QuantInt8_TCM, QuantUint8, QuantUint8_TCM>(
      []<class T>() { op<gen_weight_paddings<T>>("MatMul_ZEL_weight_pad"); });
  each_class<QuantInt8, QuantInt8_TCM, QuantUint8, QuantUint8_TCM>(
      []<class T>() { op<gen_gemmsumA_paddings<T>>("MatMul_ZEL_gemmsumA_pad"); });
  // The pairs name the result first, but the function wants its weights' type first, as the
  // result's type can be put last.
  each_pair<OutIn<QuantInt32, QuantUint8>, OutIn<QuantInt32_TCM, QuantUint8_TCM>,
            OutIn<QuantInt32, QuantInt8>, OutIn<QuantInt32_TCM, QuantInt8_TCM>>(
      []<class Out, class W>() { op<matmul_ZEL_compute_in_offset_vec<W, Out>>("MatMul_ZEL_in_offset_vec"); });
  // The bias has the type of the result, so the last pair takes only the weight sums from main
  // memory.
  each_pair<OutIn<QuantInt32, QuantInt32>, OutIn<QuantInt32_TCM, QuantInt32_TCM>,
            OutIn<QuantInt32_TCM, QuantInt32>>([]<class Out, class In>() {
    op<matmul_add_bias_to_weight_sum_impl<Out, In>>("MatMul_add_bias_to_weight_sum");
  });
  each_class<QuantInt32, QuantInt32_TCM>([]<class T>() { op<gen_bias_paddings<T>>("MatMul_ZEL_bias_pad"); });

  each_pair<OutIn<QuantUint8_TCM, QuantInt32_TCM>, OutIn<QuantUint8, QuantInt32>>([]<class Out, class In>() {
    op<rescale_matmul_wrapper<Out, In>>("MatMul_ZEL_qu8_rescale", DEFAULT, uses_zel);
  });
  each_pair<OutIn<QuantInt16_TCM, QuantInt32_TCM>, OutIn<QuantInt16, QuantInt32>>([]<class Out, class In>() {
    op<rescale_matmul_wrapper<Out, In>>("MatMul_ZEL_qi16_rescale", DEFAULT, uses_zel);
  });
}

namespace rules {

namespace {

// Unsigned weights may have any code of 0, since `multiply_unsigned` corrects for it. For signed
// ones nothing does, so it must be 0.
Cond usable(char const* weights) {
  return DTYPE(weights) == QUint8 || (DTYPE(weights) == QInt8 && ZERO_OFFSET(weights) == 0);
}
// The weights of the fewest outputs that are computed at once.
Resident const fewest_weights = {"Weights", flats, {1, 1, 32, DIM("Weights", 3)}};
// What is multiplied here, and what comes of it: codes, or the sums themselves.
Cond const suits =
    DTYPE("Input") == QUint8 && DIM("Input", 3) % 4 == 0 && usable("Weights") && fits_vtcm({fewest_weights});
// Words and sums get no offset when they are made, so only a code of 0 that is 0 fits them.
Cond const makes_bytes = DTYPE("*") == QUint8, makes_words = DTYPE("*") == QInt16 && ZERO_OFFSET("*") == 0,
           makes_sums = DTYPE("*") == QInt32 && ZERO_OFFSET("*") == 0;
Cond const taken = suits && (makes_bytes || makes_words || makes_sums);

// For 70 outputs, whole_blocks is 96.
Size const outputs = DIM("Weights", 2), length = DIM("Weights", 3), whole_blocks = ROUNDUP(outputs, block);
Tree vector_of(Size n, Tree x) { return shaped(gen_Shape(1, 1, 1, n), x); }
Tree flat(char const* x) { return through("ForceFormat_Flat", x); }
// A product of two codes counts in the product of their steps: with 0.5 and 0.25, a sum of 8
// stands for 1.
Real const step_of_sums = STEPSIZE("Input") * STEPSIZE("Weights");
Tree in_sums(Tree x) { return encoded(QInt32, 0, step_of_sums, x); }

// "MatMul", or "MatMul_bias" with one operand more.
struct Product {
  // Lets the same rules be written once for both operators.
  char const* name;
  Trees bias;
  template <class I, class W> Tree of(I input, W weights) const { return Op(name, input, weights, bias); }
  // Built from `name` and `bias`, so it must be declared behind them.
  Tree const op = of("Input", "Weights");
};

// A sum of two products is one, of longer rows.
void joined_products() {
  // x * A + b + y * B equals [x y] * [A B] + b, which saves one product and the addition.
  Tree const first = Op("MatMul_bias", "Input", "Weights", "Bias"),
             second = Op("MatMul", "More", "More_weights");
  // Codes can be joined unchanged only if they mean the same numbers. The last axis may differ, as
  // that is where they are joined: 64 and 32 inputs become 96.
  auto const alike = [](char const* a, char const* b) {
    return STEPSIZE(a) == STEPSIZE(b) && ZERO_OFFSET(a) == ZERO_OFFSET(b) && DTYPE(a) == DTYPE(b) &&
           DIM(a, 0) == DIM(b, 0) && DIM(a, 1) == DIM(b, 1) && DIM(a, 2) == DIM(b, 2);
  };
  auto const joined = [](char const* a, char const* b) {
    return typed(a, shaped(gen_Shape(DIM(a, 0), DIM(a, 1), DIM(a, 2), DIM(a, 3) + DIM(b, 3)),
                           Op("Concat", gen_ConstScalar_i32(3), a, b)));
  };
  // Type and code of 0 are tested on the first product only; `alike` carries them over to the
  // second.
  rule(1010, Op("Add", first, second),
       alike("Input", "More") && alike("Weights", "More_weights") && usable("Weights") &&
           DTYPE("Input") == QUint8 && DTYPE("Bias") == QInt32,
       Op("MatMul_bias", joined("Input", "More"), joined("Weights", "More_weights"), "Bias"));
}

// Whole blocks of outputs are made, and those that nobody asked for cut off.
void fill_blocks(Product const& p) {
  // The number stays the same: code 130 with a zero of 128 becomes code 2 with a zero of 0, in the
  // same step.
  Tree const signed_weights =
      shaped("Weights", encoded(QInt8, 0, STEPSIZE("Weights"), Op("Cast", "Weights")));
  // Signed weights with a zero of 0 spare the pass over each row and its results that
  // `multiply_unsigned` needs.
  rule(2001, p.op,
       suits && (makes_bytes || makes_words) && DTYPE("Weights") == QUint8 && ZERO_OFFSET("Weights") == 128,
       p.of("Input", signed_weights));
  // For 70 outputs the product makes 96 and the slice keeps the first 70. The new product is
  // whole_blocks wide, so the rule doesn't match it again. Weights and bias keep their 70 until
  // `onto_unit` fills them up.
  rule(2002, p.op, taken && DIM("*", 3) != whole_blocks,
       Op("Slice_shape", shaped(gen_Shape(1, 1, DIM("Input", 2), whole_blocks), p.op), gen_Shape(0, 0, 0, 0),
          gen_Shape(1, 1, DIM("Input", 2), outputs)));
}

void cut_up(Product const& p) {
  // Axis 3 of the result is axis 2 of the weights, so their slice has to change axes. The input is
  // needed whole by each piece.
  std::vector<Cut> cuts = {{"Weights", CHANGEDIM_SLICE("Weights", "I", 2)}};
  if (!p.bias.empty()) cuts.push_back("Bias");
  // Both sizes are multiples of 32, so cuts fall between blocks. At 4096 inputs, 128 outputs need
  // 524288 bytes of weights; longer rows take fewer outputs at once.
  split(2005, p.op, 3, IF(DIM("Input", 3) <= 4096, 128, 32), cuts, taken);
}

// It runs where its activations are.
void run_in_vtcm(Product const& p) {
  // The result is counted twice, as sums of 32 bits and as codes, because rescaling reads the one
  // while it writes the other.
  Cond const fits = suits && (makes_bytes || makes_words) &&
                    fits_vtcm({{"Input", flats}, fewest_weights, {"*", flats, {}, QInt32}, {"*", flats}});
  // The input isn't moved out first; the product reads it in fast memory and only the result is
  // moved out. Croutons are flattened later, in `onto_unit`.
  rule(4010, p.of(Op(croutons.out_of, "Input"), "Weights"), fits, Op(flats.out_of, p.op));
  rule(4020, p.of(Op(flats.out_of, "Input"), "Weights"), fits, Op(flats.out_of, p.op));
}

void make_codes(Product const& p) {
  // The inner product now yields sums, so it meets `makes_sums` and is left to `onto_unit`.
  rule(4102, p.op, suits && makes_words, Op("MatMul_ZEL_qi16_rescale", in_sums(p.op)));
  // For bytes, whatever is less than a code is cut off: with half a one in the bias, that rounds.
  Tree const half = gen_ConstArr_f32(STEPSIZE("*") * 0.5f, outputs);
  // Added as floats, before the bias is rounded to the step of the sums. With sums in steps of 0.5
  // and codes in steps of 1, the half is one sum: 5 becomes 6, and 6 / 2 = 3 is 2.5 rounded.
  Tree const raised = encoded(Float32, 0, 1.0f, shaped("Bias", Op("Add", "Bias", half)));
  Tree const bias = p.bias.empty() ? half : raised;
  // Even a product without bias becomes "MatMul_bias" here, with the half alone as its bias.
  rule(4102, p.op, suits && makes_bytes,
       Op("MatMul_ZEL_qu8_rescale", in_sums(Op("MatMul_bias", "Input", "Weights", bias))));
}

// Weights that are computed may come in croutons.
void onto_unit(Product const& p) {
  // Uses the weights as they were before filling up, so the filling has no part in these sums.
  Tree const of_zeros =
      Op("MatMul_ZEL_in_offset_vec", flat("Weights"), gen_ConstScalar_i32(ZERO_OFFSET("Input")));
  // Gives the bias the step of the sums and a zero of 0, as the addition expects.
  Tree const fine_bias = shaped("Bias", in_sums(Op("Requantize", "Bias")));
  Tree const offsets = p.bias.empty()
                           ? of_zeros
                           : Op("MatMul_add_bias_to_weight_sum", vector_of(outputs, of_zeros), fine_bias);
  // The shape and type that `amounts_behind` writes.
  Tree const amounts =
      shaped(gen_Shape(1, 1, 4, 2), encoded(Int32, 0, 1.0f, Op("MatMul_ZEL_weight_pad", flat("Weights"))));
  Size const quads = ROUNDUP(length, side_by_side) / side_by_side;
  Tree const filled_up =
      shaped(gen_Shape(1, 1, whole_blocks, quads * side_by_side), Op("Pad", flat("Weights"), amounts));
  // 70 outputs of 8 inputs are filled up to 96 x 8 and stored as [3, 2, 32, 4].
  Tree const repacked = typed(
      "Weights", shaped(gen_Shape(whole_blocks / block, quads, block, side_by_side),
                        Op("ConvLayer.opt.weights_to_vtcm", Op("MatMul_ZEL_weight_repacking", filled_up))));
  // The offsets are asked for in whole blocks, as `multiply` reads one for every output of a
  // block; those beyond the real outputs are 0.
  rule(4104, p.op, suits && makes_sums,
       in_sums(Op("MatMul_u8_x8", flat("Input"), repacked, vector_of(whole_blocks, offsets))));
}

}  // namespace

void matmul_opt_rules() {
  joined_products();
  // The rules for bytes turn "MatMul" into "MatMul_bias", so the second round is needed for
  // products without bias too.
  for (Product const& p : {Product{"MatMul", {}}, Product{"MatMul_bias", list("Bias")}}) {
    fill_blocks(p);
    cut_up(p);
    run_in_vtcm(p);
    make_codes(p);
    onto_unit(p);
  }
}

}  // namespace rules
