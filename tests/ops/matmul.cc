// Matrix products and fully connected layers.
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Checks matrix products against sums of doubles, for layers with stored weights and for two
// tensors that are both computed. Each test builds cases of operands, formats and a reference
// function, and expect_right_everywhere() runs them and compares. The layers share connected(),
// which flattens the inputs into rows, while product() builds the two-tensor cases and their
// reference from one rule for adjoint axes. Several tests choose scales, lengths or zeros so that
// biases or sums come near the end of 32 bits or pass it.
constexpr Format weight_codes = {DType::QUint8, {1 / 64.0f, 128}},
                 other_weights = {DType::QUint8, {1 / 64.0f, 90}},
                 without_zero = {DType::QUint8, {1 / 256.0f, -64}};
constexpr Format signed_weights = {DType::QInt8, {1 / 64.0f, 0}};
constexpr Format sums = {DType::QUint8, {0.25f, 120}}, long_sums = {DType::QUInt16, {1 / 64.0f, 30000}};
constexpr Format short_sums = {DType::QInt16, {1 / 64.0f, 0}}, own_steps = {DType::QInt32, {1 / 1000.0f, 0}},
                 exact_sums = {DType::QInt32, {1 / 512.0f, 0}};

// The inputs are read as rows as long as those of the weights.
float connected(Nodes const& in, coords c) {
  uint32_t const length = in[1].size[3];
  double sum = in[2].at({0, 0, 0, c[3]});
  for (uint32_t k = 0; k < length; ++k)
    sum += in[0].values[size_t(c[2]) * length + k] * in[1].at({0, 0, c[3], k});
  return float(sum);
}

TEST(MatrixProducts, FullyConnectedLayersAreRightEverywhere) {
  struct Formats {
    Format in, weights, out;
    float tolerance;
  };
  // rows * length must equal the number of input elements, as connected() reads that far: 2 * 4 *
  // 3 * 40 is 24 * 40.
  struct Sizes {
    coords in;
    uint32_t rows, length, outputs;
  };
  // Every pair of formats and sizes is also run with fewer outputs declared than there are weight
  // rows and biases: of 33 outputs, 33, 30 and 16 are asked for. Biases are floats or halves where
  // the inputs are, and 32-bit codes otherwise.
  for (Formats const& f : {Formats{floats, floats, floats, 4},
                           {halves, halves, halves, 8},
                           {finer_bytes, weight_codes, sums, 1},
                           {finer_bytes, other_weights, sums, 1},
                           {finer_bytes, signed_weights, sums, 0.51f},
                           {finer_bytes, without_zero, sums, 1},
                           {finer_words, weight_codes, long_sums, 24},
                           {finer_bytes, weight_codes, short_sums, 1},
                           {finer_bytes, weight_codes, exact_sums, 0},
                           {finer_bytes, other_weights, own_steps, 1}})
    for (Sizes const& s : {Sizes{{1, 1, 3, 40}, 3, 40, 33},
                           {{1, 3, 5, 8}, 1, 120, 10},
                           {{5, 1, 1, 12}, 5, 12, 300},
                           {{1, 1, 19, 40}, 19, 40, 33},
                           {{2, 4, 3, 40}, 24, 40, 10},
                           {{1, 1, 2, 18}, 2, 18, 7},
                           {{1, 1, 2, 20}, 2, 20, 64}})
      for (uint32_t const declared : {s.outputs, s.outputs - 3, s.outputs / 2})  // the first ones
        expect_right_everywhere(
            {"TKA_FullyConnected",
             {data(s.in, f.in, -2, 2), constant({1, 1, s.outputs, s.length}, f.weights, -1, 1),
              constant({1, 1, 1, s.outputs},
                       f.in.type == DType::Float16   ? halves
                       : f.in.type == DType::Float32 ? floats
                                                     : exact_sums,
                       -4, 4)},
             {{{1, 1, s.rows, declared}, f.out, connected}},
             {.tolerance = f.tolerance}});
}

// Counted in the steps of such weights, a bias takes all 32 bits, or more.
TEST(MatrixProducts, OfWeightsThatHaveNearlyVanished) {
  // One step of a product is 1e-7 / 255, so the bias of 0.842 counts about 2147100000 steps, just
  // under 2^31 = 2147483648. The four products add merely 4e-7, and the result is byte 215.
  Format const unit = {DType::QUint8, {1 / 255.0f, 0}}, vanished = {DType::QInt8, {1e-7f, 0}},
               of_products = {DType::QInt32, {1e-7f / 255, 0}};
  coords const row = {1, 1, 1, 4}, one = {1, 1, 1, 1};
  expect_right_everywhere({"TKA_FullyConnected",
                           {data(row, unit, 1, 1), constant(row, vanished, 1e-7f, 1e-7f),
                            constant(one, of_products, 0.842f, 0.842f)},
                           {{one, unit, connected}}});
  // With inputs of 16 bits the bias of 0.8 is about 5.2e11 product steps, far beyond 32 bits. The
  // zero of -1 makes even weight code 0 stand for 1e-7.
  Format const unit_words = {DType::QUInt16, {1 / 65535.0f, 0}},
               vanished_bytes = {DType::QUint8, {1e-7f, -1}};
  expect_right_everywhere({"TKA_FullyConnected",
                           {data(row, unit_words, 1, 1), constant(row, vanished_bytes, 1e-7f, 1e-7f),
                            constant(one, unit, 0.8f, 0.8f)},
                           {{one, unit_words, connected}},
                           {.tolerance = 1}});
}

// Rows so long that the weights of a few outputs fill fast memory, or do so beside the inputs.
TEST(MatrixProducts, OfVeryLongRows) {
  // Thirty-two rows of 36000 bytes are 1152000 bytes, more than the 1048576 of one megabyte.
  // Thirty-two of 24000 are 768000, which fit until the 480000 bytes of inputs lie beside them.
  for (auto const& [rows, length] : {std::pair(1u, 36000u), std::pair(20u, 24000u)})
    expect_right_everywhere({"TKA_FullyConnected",
                             {data({1, 1, rows, length}, finer_bytes, -0.25f, 0.25f),
                              constant({1, 1, 5, length}, weight_codes, -0.25f, 0.25f),
                              constant({1, 1, 1, 5}, exact_sums, -4, 4)},
                             {{{1, 1, rows, 5}, sums, connected}},
                             {.tolerance = 1, .options = {{"vtcm_mb", "1"}}, .places = {Place::alone}}});
}

// The product of two tensors, whose last two axes change places where they are adjoint. One matrix may serve
// for all.
OpCase product(coords out, uint32_t length, Format in, Format to, bool adj_a, bool adj_b,
               bool shared = false) {
  auto const [images, rows, height, width] = out;
  // Gives the position of element (m, n) of a matrix, or the extents of an m by n matrix, with the
  // last two swapped if it is adjoint. Shapes and lookups both go through it, so they cannot
  // disagree: for 35 rows and a length of 16, an adjoint first operand has the extents {2, 3, 16,
  // 35}.
  auto const matrix = [](uint32_t b, uint32_t h, uint32_t m, uint32_t n, bool adjoint) {
    return adjoint ? coords{b, h, n, m} : coords{b, h, m, n};
  };
  // Captures by value, because the returned case keeps this function after the locals of product()
  // are gone.
  auto const plain = [=](Nodes const& x, coords c) {
    double sum = 0;
    for (uint32_t k = 0; k < length; ++k)
      sum += x[0].at(matrix(c[0], c[1], c[2], k, adj_a)) *
             x[1].at(matrix(shared ? 0 : c[0], shared ? 0 : c[1], k, c[3], adj_b));
    return float(sum);
  };
  return {"TKA_MatMul",
          {data(matrix(images, rows, height, length, adj_a), in, -2, 2),
           data(matrix(shared ? 1 : images, shared ? 1 : rows, length, width, adj_b), in, -2, 2),
           integer(adj_a), integer(adj_b)},
          {{out, to, plain}}};
}

TEST(MatrixProducts, OfTwoTensorsAreRightEverywhere) {
  for (auto const& [in, out, tolerance] :
       {std::tuple(floats, floats, 4.0f), {finer_bytes, sums, 1.0f}, {finer_words, long_sums, 1.0f}})
    for (bool const adj_a : {false, true})
      for (bool const adj_b : {false, true})
        for (bool const shared : {false, true}) {
          OpCase c = product({2, 3, 35, 40}, 16, in, out, adj_a, adj_b, shared);
          c.details.tolerance = tolerance;
          expect_right_everywhere(c);
          if (!shared) continue;
          // A shared matrix can also be a constant, so the same case runs a second time that way.
          // For words the tolerance then rises to the 24 that fully connected layers of words have
          // above; other formats keep theirs.
          c.operands[1].kind = Operand::constant;
          c.details.tolerance = std::max(tolerance, 24.0f * (in.type == DType::QUInt16));  // a layer
          expect_right_everywhere(c);
        }
  OpCase by_constant = product({2, 3, 35, 40}, 16, finer_bytes, sums, false, false, true);
  // No weight can be 0 here: code 0 stands for 0.25 and code 255 for about 1.25.
  by_constant.operands[1] = constant({1, 1, 16, 40}, without_zero);
  by_constant.details.tolerance = 1;
  expect_right_everywhere(by_constant);
  OpCase of_words_and_bytes = product({1, 2, 9, 20}, 16, finer_words, long_sums, false, true);
  // The operand is replaced by hand, so its extents have to be those of an adjoint 16 by 20
  // matrix, as the reference will index it that way.
  of_words_and_bytes.operands[1] = data({1, 2, 20, 16}, finer_bytes, -2, 2);
  of_words_and_bytes.details.tolerance = 1;
  expect_right_everywhere(of_words_and_bytes);
  OpCase in_sums = product({1, 2, 22, 298}, 8, bytes, sums, false, true);
  in_sums.details = {.tolerance = 1, .options = {{"kro_short_conv_flag", "0"}}};
  expect_right_everywhere(in_sums);
}

// A few such products fill 32 bits.
TEST(MatrixProducts, OfBytesFarFromTheirZero) {
  // Codes 0 to 255 stand for 100 to about 104, and a product counts in steps of 1 / 4096. One of
  // 100 * 100 is 40960000 steps, so 64 of them make 2621440000, past 2^31. The sums lie between
  // 640000 and 678976, which are about codes 50 and 202 of far_sums.
  Format const far = {DType::QUint8, {1 / 64.0f, -6400}}, far_sums = {DType::QUint8, {256, -2450}};
  OpCase c = product({1, 1, 3, 5}, 64, far, far_sums, false, false);
  // product() gave both matrices the range -2 to 2, which this encoding cannot express. The other
  // two operands are the adjoint flags and stay as they are.
  for (Operand& x : std::span(c.operands).first(2)) x.low = 100, x.high = 103;
  c.details.places = {Place::alone, Place::croutons};
  expect_right_everywhere(c);
}

}  // namespace
}  // namespace test
