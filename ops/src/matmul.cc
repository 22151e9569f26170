// Matrix products in real numbers, and the way of a client's products to the matrix unit: a fully connected
// layer is a convolution of one pixel.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/conv_rules.h"
#include "internal_includes/real_matrix.h"
#include "kernels/code_product.h"

using namespace cls;

namespace {

// f(image, row of images) for each; the matrices lie in the last two axes.
template <class F> void each_matrix(coords const& size, F f) {
  for (uint32_t b = 0; b < size[0]; ++b)
    for (uint32_t h = 0; h < size[1]; ++h) f(b, h);
}

// All rows of `in` by the same weights, [1, 1, outputs, inputs].
int multiply(Tensor& out, Tensor const& in, Tensor const& weights, std::optional<values> bias) {
  coords const from = view_of(in).size, to = view_of(out).size, of_weights = view_of(weights).size;
  uint64_t const rows = uint64_t(from[0]) * from[1] * from[2];
  if (from[0] == 0) return 0;
  if (to[0] != 1 || to[1] != 1 || to[2] != rows || of_weights[2] < to[3]) return status::bad_shapes;
  uint32_t done = 0;
  each_matrix(from, [&](uint32_t b, uint32_t h) {
    multiply_real(part(out, {0, 0, done, 0}, {1, 1, from[2], to[3]}),
                  part(in, {b, h, 0, 0}, {1, 1, from[2], from[3]}),
                  {.weights = weights, .bias = bias, .outputs_first = true});
    done += from[2];
  });
  return 0;
}

// f(matrix of out, of a, of b) for all products of a batch. One matrix of b may serve for a whole axis.
template <class F> int each_product(values const& out, values const& a, values b, F f) {
  coords const to = out.at.size, rows = a.at.size, columns = b.at.size;
  auto const serves = [&](int axis) { return columns[axis] == 1 || columns[axis] == rows[axis]; };
  if (to != coords{rows[0], rows[1], rows[2], columns[3]} || columns[2] != rows[3] || !serves(0) ||
      !serves(1))
    return status::bad_shapes;
  b.at = repeated(b.at, {rows[0], rows[1], columns[2], columns[3]});
  each_matrix(rows, [&](uint32_t i, uint32_t h) {
    auto const matrix = [=](values const& v) {
      return part(v, {i, h, 0, 0}, {1, 1, v.at.size[2], v.at.size[3]});
    };
    f(matrix(out), matrix(a), matrix(b));
  });
  return 0;
}

// Of one type, in flat tensors.
template <class Code> int multiply_codes(values const& out, values const& a, values const& b) {
  auto const largest_byte = [](values const& v) {
    double const zero = v.codes->get_offset();
    return std::max(std::abs(zero), std::abs(UINT8_MAX - zero));
  };
  double const largest_product = largest_byte(a) * largest_byte(b);
  auto const matrix = [](values const& v) {
    return kernels::code_matrix<Code>{v.at.at<Code const>({}), step_along(v.at, 2), step_along(v.at, 3),
                                      v.codes->get_offset()};
  };
  return each_product(out, a, b, [=](values const& to, values const& rows, values const& columns) {
    uint32_t const length = rows.at.size[3];
    if (sizeof(Code) == 1 && length * largest_product > INT32_MAX)
      return multiply_real(to, rows, {.weights = columns});
    kernels::multiply_codes(to.at.at<Code>({}), step_along(to.at, 2), matrix(rows), matrix(columns),
                            {to.at.size[2], length, to.at.size[3]},
                            a.codes->get_scale() * b.codes->get_scale() / out.codes->get_scale(),
                            out.codes->get_offset());
  });
}

}  // namespace

template <class T> int batch_matmul(T& out, T const& a, T const& b) {
  return each_product(out, a, b, [](values const& to, values const& rows, values const& columns) {
    multiply_real(to, rows, {.weights = columns});
  });
}

template <class T> int batch_matmul_codes(T& out, T const& a, T const& b) {
  return multiply_codes<ElementOf<T>>(out, a, b);
}
// The matrices of b lie with their columns as rows.
template <class T> int batch_matmul_codes_adj_b(T& out, T const& a, T const& b) {
  values columns = b;
  std::swap(columns.at.size[2], columns.at.size[3]);
  std::swap(columns.at.order.step[2], columns.at.order.step[3]);
  return multiply_codes<ElementOf<T>>(out, a, columns);
}

template <class T> int matmul_impl(T& out, T const& in, T const& weights) {
  if (view_of(in).size[3] != view_of(weights).size[3]) {
    log_line("tarsine/ops/src/matmul:59:invalid matrix shapes");
    return status::bad_shapes;
  }
  return multiply(out, in, weights, {});
}

template <class T> int matmul_bias_impl(T& out, T const& in, T const& weights, T const& bias) {
  if (view_of(in).size[3] != view_of(weights).size[3]) {
    log_line("tarsine/ops/src/matmul:95:invalid matrix shapes");
    return status::bad_shapes;
  }
  coords const of_bias = view_of(bias).size;
  if (of_bias != coords{1, 1, 1, of_bias[3]} || of_bias[3] < view_of(out).size[3]) {
    log_line("tarsine/ops/src/matmul:102:invalid bias depth %zu\n", size_t(view_of(bias).size[3]));
    return status::bad_shapes;
  }
  return multiply(out, in, weights, bias);
}

void matmul_ops() {
  op<batch_matmul<Tensor>>("Batch_MatMul");
  op<batch_matmul<PlainFloat>>("Batch_MatMul", SNAIL);
  // Not on a vector thread: what follows needs the product at once, and to wake a thread takes as long as it.
  each_class<QuantUint8, QuantUint16>([]<class T>() {
    op<batch_matmul_codes<T>>("Batch_MatMul", SNAIL);
    op<batch_matmul_codes_adj_b<T>>("Batch_MatMul_adj_B");
  });
  op<matmul_impl<Tensor>>("MatMul");
  op<matmul_impl<PlainFloat>>("MatMul", SNAIL);
  op<matmul_bias_impl<Tensor>>("MatMul_bias");
  op<matmul_bias_impl<PlainFloat>>("MatMul_bias", SNAIL);
  op<matmul_bias_impl<PlainFloat16>>("MatMul_bias");
}

namespace rules {

namespace {

Tree transposed(char const* x) {
  return typed(x, shaped(gen_Shape(DIM(x, 0), DIM(x, 1), DIM(x, 3), DIM(x, 2)),
                         Op("Transpose", x, gen_ConstMat_i32(1, {0, 1, 3, 2}))));
}

// Products of two tensors. A matrix that is known beforehand, and the same for all rows, makes a fully
// connected layer.
void products_of_tensors() {
  Tree const named = Op("TKA_MatMul", "A", "B", "adj_A", "adj_B");
  for (int const adjoint : {0, 1})
    rule(500, named, CONST_INT("adj_A", 0) == adjoint,
         Op("Batch_MatMul.A", adjoint ? transposed("A") : Tree("A"), "B", "adj_B"));

  Tree const product = Op("Batch_MatMul.A", "A", "B", "adj_B"),
             by_constant = Op("Batch_MatMul.A", "A", constant("B"), "adj_B");
  // Both become flat, in the type of the result: bytes are words, too.
  auto const operand = [](char const* x) {
    Tree const words = Op("ForceFormat_Flat", Op("Requantize", x));
    return SELECT(DTYPE(x) == DTYPE("*"), through("ForceFormat_Flat", x),
                  shaped(x, encoded(QUInt16, 256 * ZERO_OFFSET(x), STEPSIZE(x) / 256.0f, words)));
  };
  auto const suits = [](char const* x) { return DTYPE(x) == DTYPE("*") || DTYPE(x) == QUint8; };
  Cond const codes = has_unsigned_codes("*") && suits("A") && suits("B"),
             one_for_all = DIM("B", 0) == 1 && DIM("B", 1) == 1;
  for (int const adjoint : {0, 1}) {
    Cond const is_meant = CONST_INT("adj_B", 0) == adjoint;
    Size const outputs = DIM("B", adjoint ? 2 : 3);
    Tree const no_bias = shaped(gen_Shape(1, 1, 1, outputs),
                                encoded(QInt32, 0, 1.0f, Op("Nop", gen_ConstArr_i32(0, outputs))));
    rule(501, product, is_meant, Op("Batch_MatMul", "A", adjoint ? transposed("B") : Tree("B")));
    rule(501, product, is_meant && codes,
         Op(adjoint ? "Batch_MatMul_adj_B" : "Batch_MatMul", operand("A"), operand("B")));
    rule(501, by_constant, is_meant && one_for_all && DTYPE("B") != QUInt16,
         Op("TKA_FullyConnected", "A", adjoint ? Tree("B") : transposed("B"), no_bias));
  }
}

// Rows as long as those of the weights.
QuickShape fc_input_shape(Replacement& r, OpDef const&, OpRef x, OpRef weights) {
  OutputDef const &in = r.outdef(x), &w = r.outdef(weights);
  uint64_t elements = 1;
  for (uint32_t const n : in.dims()) elements *= n;
  uint32_t const length = w.rank == 4 ? w.max_sizes[3] : 0;
  if (length == 0 || elements % length != 0 || elements / length > UINT32_MAX)
    throw std::runtime_error("a fully connected layer has other weights than inputs");
  return {4, {1, 1, uint32_t(elements / length), length}};
}

// A layer is a convolution of one pixel.
void convolutions_of_rows() {
  Tree const rows = Op("MatMul_bias", "Input", "Weights", "Bias");
  // Signed weights are for the vector unit, which adds half a code to the bias. Where its sums have no room
  // for that, they become unsigned, and go to the matrix unit.
  rule(1002, rows,
       DTYPE("Input") == QUint8 && DTYPE("*") == QUint8 && DTYPE("Weights") == QInt8 &&
           ZERO_OFFSET("Weights") == 0 &&
           !has_room_in_sums("Bias", STEPSIZE("*") * 0.5f, STEPSIZE("Input") * STEPSIZE("Weights")),
       with(rows, "Weights",
            shaped("Weights", encoded(QUint8, 128, STEPSIZE("Weights"), Op("Cast", "Weights")))));
  Tree const as_convolution = Op("ConvLayer_valid", "Input", transposed("Weights"), gen_Shape(1, 1, 1, 1),
                                 "Bias", gen_ConstArr_f32(1.0f, DIM("*", 3)));
  rule(1003, rows,
       has_type("*", {Float32, Float16}) && DTYPE("Input") == DTYPE("*") && DTYPE("Weights") == DTYPE("*"),
       as_convolution);

  // A single row of pixels leaves most of each block empty. So many rows of the matrix become an image with
  // as many rows as a block has.
  Size const n = DIM("Input", 2), length = DIM("Input", 3);
  Size const height = IF(OPTION(&optim_config::disable_tall_croutons), 2, 8),
             width = (n + height - 1) / height;
  Tree const whole = gen_Shape(1, 1, height * width, length), none = gen_Shape(0, 0, 0, 0);
  Tree const filled_up =
      SELECT(n % height == 0, "Input", typed("Input", shaped(whole, Op("Pad_shape", "Input", none, whole))));
  Tree const image = typed("Input", shaped(gen_Shape(1, height, width, length), Op("Reshape.fc", filled_up)));
  Tree const pixels = shaped(gen_Shape(1, height, width, DIM("*", 3)), with(as_convolution, "Input", image));
  Tree const all_rows = shaped(gen_Shape(1, 1, height * width, DIM("*", 3)), Op("Reshape", pixels));
  constexpr uint32_t columns = 8;  // of a block
  Cond const codes = DTYPE("Input") == DTYPE("*") && has_unsigned_codes("*") && DTYPE("Weights") == QUint8 &&
                     has_zero("Weights") &&
                     fits_vtcm({{"Input", croutons, {1, 1, MIN(n, columns), length}}}, 2);
  rule(1003, rows, codes && n <= columns, as_convolution, when_short_conv);
  rule(1003, rows, codes && n > columns,
       SELECT(n % height == 0, Op("Reshape", pixels), Op("Slice_shape", all_rows, none, gen_ShapeOf("*"))),
       when_short_conv);
}

void fully_connected() {
  Trees const layer = list("Activations", "Weights", "Bias");
  Tree const named = Op("TKA_FullyConnected", layer), bound = LET("FC", named);
  Cond const codes = DTYPE("FC") == DTYPE("*") && has_unsigned_codes("*");
  drop_clamp(0, Op("TKA_Relu", bound), 0.0f, INFINITY, codes, named, when_fold_relu);
  drop_clamp(0, Op("TKA_ReluMinMax", bound, "Min", "Max"), CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0),
             codes, named, when_fold_relu);

  Tree const product = Op("MatMul_bias", layer);
  rule(1000, named, ALWAYS, product);
  needs_zero(1000, named, "Weights", DTYPE("*") == QUint8 && !have_ten_bits);
  rule(1000, Op("BiasAdd", Op("MatMul", "Activations", "Weights"), "Bias"), ALWAYS, product);

  // Inputs become rows, whatever extents they had, and so do the results.
  Tree const shape = CALL(fc_input_shape, "Activations", "Weights");
  Tree const rows_of_input = typed("Activations", shaped(shape, Op("Reshape.fc", "Activations")));
  Size const elements =
      DIM("Activations", 0) * DIM("Activations", 1) * DIM("Activations", 2) * DIM("Activations", 3);
  Tree const result = gen_Shape(1, 1, elements / DIM("Weights", 3), DIM("*", 3));
  for (char const* const name : {"MatMul", "MatMul_bias"}) {
    Trees constants = list("Weights");
    if (name == std::string_view("MatMul_bias")) constants.push_back("Bias");
    std::string const done = std::string(name) + ".tmp";
    rule(1001, Op(name, "Activations", constants), ALWAYS,
         Op("Reshape", shaped(result, Op(done, rows_of_input, constants))));
    rule(1002, Op(done, "Activations", constants), ALWAYS, Op(name, "Activations", constants));
  }

  Real const step = STEPSIZE("Activations") * STEPSIZE("Weights");
  Tree const fine_bias = shaped("Bias", encoded(QInt32, 0, step, Op("Requantize", "Bias")));
  rule(1009, product, DTYPE("Bias") == QUint8 && has_room_in_sums("Bias", 0.0f, step),
       Op("MatMul_bias", "Activations", "Weights", fine_bias));
}

// The reshape of their inputs keeps to fast memory where the layer is there.
void reshapes_of_inputs() {
  Tree const reshape = Op("Reshape.fc", "In");
  rule(1004, reshape, same_shape("In", "*"), "In");
  for (char const* const name : {"Reshape", "Reshape.fc"})
    rule(1004, Op("Reshape.fc", LET("Before", Op(name, "In"))), SAME_ENCODING("Before", "In"), reshape);
  rule(1010, reshape,
       DIM("In", 3) == DIM("*", 3) && DIM("In", 2) == 1 && DIM("In", 1) == 1 && DIM("*", 1) == 1 &&
           DIM("In", 0) != 1 && DIM("*", 2) != 1,
       Op("Reshape_B2W", "In"));
  auto const is = [](Ex<DType> type) { return DTYPE("In") == type && DTYPE("*") == type; };
  Cond const fits = (is(QUint8) || is(QUInt16) || is(Float16)) && fits_vtcm({{"In"}, {"*"}});
  auto const in_vtcm = [](Tree x) { return Op("ForceFormat_Crouton", Op("Reshape.fc", x)); };
  rule(4010, Op(croutons.into, reshape), fits, in_vtcm(through(croutons.into, "In")));
  rule(4010, Op("Reshape.fc", Op(croutons.out_of, "In")), fits, Op(croutons.out_of, in_vtcm("In")));
  rule(5000, reshape, ALWAYS, Op("Reshape", "In"));
}

}  // namespace

void matmul_rules() {
  products_of_tensors();
  fully_connected();
  convolutions_of_rows();
  reshapes_of_inputs();
}

}  // namespace rules
