/*
 * Checks the matrix products against plain sums. The first test multiplies a row of bytes by
 * signed and then unsigned weights that are grouped in vectors of 128 bytes, and wants exact
 * 32-bit sums. The second multiplies two matrices of codes with zero points, with the second
 * matrix stored by rows or by columns, and allows a small tolerance for rounding.
 */
#include "kernels/matmul.h"

#include "kernels/code_product.h"
#include "tests/support/images.h"

using namespace test;

namespace {

TEST(Matmul, AddsTheProductsOfARowToItsOffsets) {
  for (int round = 0; round < 200; ++round) {
    // Both counts can be 0: without groups no sum is written, and without weights the sums are
    // just the offsets. `odd` shifts the pointers, so that the kernels cannot rely on alignment.
    uint32_t const nc = up_to(4), nd = up_to(20), odd = up_to(3);
    image const row(nullptr, 1, {1, 1, 1, 4 * nd + odd}), weights(nullptr, 1, {1, 1, nc, nd * 128 + odd});
    image const offsets(nullptr, 4, {1, 1, 1, 32 * nc});
    std::vector<char> out(nc * 128 + odd);
    uint8_t const* const a = row.elements.at<uint8_t>({}) + odd;
    int8_t const* const w = weights.elements.at<int8_t>({}) + odd;
    int32_t const* const b = offsets.elements.at<int32_t>({});
    auto* const sums = reinterpret_cast<int32_t*>(out.data() + odd);
    auto const expect_sums_by = [&](auto const* weights) {
      for (uint32_t j = 0; j < 32 * nc; ++j) {
        // Unsigned, because the random offsets can make the sum wrap, which signed numbers must
        // not do.
        uint32_t want = b[j];
        for (uint32_t k = 0; k < 4 * nd; ++k)
          want += a[k] * weights[(j / 32 * nd + k / 4) * 128 + j % 32 * 4 + k % 4];
        uint32_t is;
        // Copied out by bytes, since the sums may lie at an address that is not a multiple of
        // four.
        std::memcpy(&is, out.data() + odd + j * 4, 4);
        ASSERT_EQ(is, want) << nc << ' ' << nd << ' ' << j;
      }
    };
    kernels::matmul_qu8xqx8_32_zel_inner(sums, a, w, b, nc, nd);
    // A failed ASSERT leaves only the lambda, so this check is needed to end the test itself.
    ASSERT_NO_FATAL_FAILURE(expect_sums_by(w));
    // The same bytes serve again, now read as 0 to 255, so weights from 128 on must give other
    // sums than before.
    auto const* const unsigned_weights = reinterpret_cast<uint8_t const*>(w);
    kernels::matmul_qu8xqu8_32_zel_inner(sums, a, unsigned_weights, b, nc, nd);
    ASSERT_NO_FATAL_FAILURE(expect_sums_by(unsigned_weights));
  }
}

// Codes anywhere, and zero offsets too; `odd` elements lie between the rows. The results spread over all
// codes.
template <class Code>
void expect_right_product(kernels::product_size size, bool by_columns, float tolerance) {
  auto const [rows, length, columns] = size;
  int32_t const top = std::numeric_limits<Code>::max(), zero_a = up_to(top), zero_b = up_to(top);
  uint32_t const odd = up_to(3), row_of_b = (by_columns ? length : columns) + odd;
  image const a(nullptr, sizeof(Code), {1, 1, rows, length + odd});
  image const b(nullptr, sizeof(Code), {1, 1, by_columns ? columns : length, row_of_b});
  std::vector<Code> out(rows * columns);
  auto const* const first = a.elements.at<Code>({});
  auto const* const second = b.elements.at<Code>({});
  // A step along the length is one element if b is stored by columns and a whole row otherwise;
  // the step to the next column is the other one.
  kernels::code_matrix<Code> const of_b = {second, by_columns ? 1 : row_of_b, by_columns ? row_of_b : 1,
                                           zero_b};
  // A sum of random products grows about with the root of their number, so dividing by it keeps
  // results spread over the codes for short and long rows alike.
  double const factor = 1 / (std::sqrt(length) * top);
  kernels::multiply_codes(out.data(), columns, {first, length + odd, 1, zero_a}, of_b, size, float(factor),
                          top / 2);
  for (uint32_t i = 0; i < rows; ++i)
    for (uint32_t j = 0; j < columns; ++j) {
      double sum = 0;
      for (uint32_t k = 0; k < length; ++k)
        sum += double(first[i * (length + odd) + k] - zero_a) *
               (second[k * of_b.next_row + j * of_b.next_column] - zero_b);
      // The exact value is limited but not rounded, so the tolerance has to cover half a step of
      // rounding and a little float error.
      double const want = std::clamp(sum * factor + top / 2, 0.0, double(top));
      ASSERT_NEAR(out[i * columns + j], want, tolerance) << rows << ' ' << length << ' ' << columns;
    }
}

TEST(CodeProduct, IsRightForAllSizes) {
  for (int round = 0; round < 60; ++round)
    for (bool const by_columns : {false, true}) {
      // One round in ten has up to 1101 elements to add and up to 151 rows; the others stay small
      // to save time.
      uint32_t const most = round % 10 ? 80 : 1100;  // more than are packed at a time
      kernels::product_size const size = {1 + up_to(round % 10 ? 40 : 150), 1 + up_to(most), 1 + up_to(70)};
      expect_right_product<uint8_t>(size, by_columns, 0.51f);
      expect_right_product<uint16_t>(size, by_columns, 0.6f);
    }
}

}  // namespace
