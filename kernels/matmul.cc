#include "kernels/matmul.h"

#include "kernels/dot.h"

namespace kernels {

void matmul_qu8xqx8_32_zel_inner(int32_t* out, uint8_t const* row, int8_t const* weights,
                                 int32_t const* offsets, uint32_t nc, uint32_t nd) {
  for (uint32_t j = 0; j < nc; ++j, offsets += 32, out += 32) {
    i32x16 sum[4][2] = {load<i32x16>(offsets), load<i32x16>(offsets + 16)};  // four don't wait for each other
    uint32_t k = 0;
    auto const add = [&](i32x16(&s)[2]) {
      u8x64 const four = u8x64(i32x16{} + load<int32_t>(row + 4 * k++));
      for (i32x16& half : s) half = dot4(half, four, load<i8x64>(weights)), weights += 64;
    };
    while (k + 4 <= nd)
      for (auto& s : sum) add(s);
    while (k < nd) add(sum[0]);
    for (int half = 0; half < 2; ++half) {
      i32x16 const total = sum[0][half] + sum[1][half] + sum[2][half] + sum[3][half];
      std::memcpy(out + 16 * half, &total, 64);
    }
  }
}

}  // namespace kernels
