#include "kernels/matmul.h"

#include "kernels/dot.h"

namespace kernels {

void matmul_qu8xqx8_32_zel_inner(int32_t* out, uint8_t const* row, int8_t const* weights,
                                 int32_t const* offsets, uint32_t nc, uint32_t nd) {
  constexpr uint32_t chains = 4;  // sums of the same columns, which don't wait for each other
  for (size_t j = 0; j < nc; ++j) {
    i32x16 sums[chains][2] = {};
    auto const add = [&](uint32_t chain, size_t k) {
      u8x64 const four = u8x64(i32x16{} + load<int32_t>(row + 4 * k));
      for (int half = 0; half < 2; ++half)
        sums[chain][half] =
            dot4(sums[chain][half], four, load<i8x64>(weights + (j * nd + k) * 128 + half * 64));
    };
    size_t k = 0;
    for (; k + chains <= nd; k += chains)
      for (uint32_t chain = 0; chain < chains; ++chain) add(chain, k + chain);
    for (; k < nd; ++k) add(0, k);

    for (int half = 0; half < 2; ++half) {
      auto total = load<u32x16>(offsets + j * 32 + half * 16);
      for (auto const& chain : sums) total += u32x16(chain[half]);
      std::memcpy(out + j * 32 + half * 16, &total, sizeof total);
    }
  }
}

}  // namespace kernels
