#include "kernels/matmul.h"

#include "tests/support/images.h"

using namespace test;

namespace {

TEST(Matmul, AddsTheProductsOfARowToItsOffsets) {
  for (int round = 0; round < 200; ++round) {
    uint32_t const nc = up_to(4), nd = up_to(20), odd = up_to(3);
    image const row(nullptr, 1, {1, 1, 1, 4 * nd + odd}), weights(nullptr, 1, {1, 1, nc, nd * 128 + odd});
    image const offsets(nullptr, 4, {1, 1, 1, 32 * nc});
    std::vector<char> out(nc * 128 + odd);
    uint8_t const* const a = row.elements.at<uint8_t>({}) + odd;
    int8_t const* const w = weights.elements.at<int8_t>({}) + odd;
    int32_t const* const b = offsets.elements.at<int32_t>({});
    kernels::matmul_qu8xqx8_32_zel_inner(reinterpret_cast<int32_t*>(out.data() + odd), a, w, b, nc, nd);
    for (uint32_t j = 0; j < 32 * nc; ++j) {
      uint32_t want = b[j];
      for (uint32_t k = 0; k < 4 * nd; ++k)
        want += a[k] * w[(j / 32 * nd + k / 4) * 128 + j % 32 * 4 + k % 4];
      uint32_t is;
      std::memcpy(&is, out.data() + odd + j * 4, 4);
      ASSERT_EQ(is, want) << nc << ' ' << nd << ' ' << j;
    }
  }
}

}  // namespace
