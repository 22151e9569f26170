#include "kernels/matmul.h"

#include "kernels/dot.h"

namespace kernels {

void matmul_qu8xqx8_32_zel_inner(int32_t* out, uint8_t const* row, int8_t const* weights,
                                 int32_t const* offsets, uint32_t nc, uint32_t nd) {
  using sums = vec<int32_t>;
  constexpr uint32_t parts = 2;   // registers whose columns are worked on together
  constexpr uint32_t chains = 4;  // sums of the same columns, which don't wait for each other
  constexpr size_t columns = parts * per_register<int32_t>;
  for (size_t j = 0; j < nc * 32; j += columns) {
    int8_t const* const stream = weights + j / 32 * nd * 128 + j % 32 * 4;
    sums chain_sums[chains][parts] = {};
    auto const add = [&](uint32_t chain, size_t k) {
      auto const four = vec<uint8_t>(sums{} + load<int32_t>(row + 4 * k));
      for (uint32_t part = 0; part < parts; ++part)
        chain_sums[chain][part] =
            dot4(chain_sums[chain][part], four, load<vec<int8_t>>(stream + k * 128 + part * register_bytes));
    };
    size_t k = 0;
    for (; k + chains <= nd; k += chains)
      for (uint32_t chain = 0; chain < chains; ++chain) add(chain, k + chain);
    for (; k < nd; ++k) add(0, k);

    for (uint32_t part = 0; part < parts; ++part) {
      size_t const first = j + part * per_register<int32_t>;
      auto total = load<vec<uint32_t>>(offsets + first);
      for (auto const& chain : chain_sums) total += vec<uint32_t>(chain[part]);
      store(out + first, total);
    }
  }
}

// The instruction wants one operand signed. So the row is lowered by 128, and what that takes off, 128 times
// the sum of the weights, is summed beside it.
void matmul_qu8xqu8_32_zel_inner(int32_t* out, uint8_t const* row, uint8_t const* weights,
                                 int32_t const* offsets, uint32_t nc, uint32_t nd) {
  using sums = vec<int32_t>;
  vec<int8_t> const ones = vec<int8_t>{} + int8_t(1);
  for (size_t j = 0; j < nc * 32; j += per_register<int32_t>) {
    uint8_t const* const stream = weights + j / 32 * nd * 128 + j % 32 * 4;
    sums products = {}, of_weights = {};
    for (size_t k = 0; k < nd; ++k) {
      auto const w = load<vec<uint8_t>>(stream + k * 128);
      int32_t const four = int32_t(load<uint32_t>(row + 4 * k) ^ 0x80808080);
      products = dot4(products, w, vec<int8_t>(sums{} + four));
      of_weights = dot4(of_weights, w, ones);
    }
    auto const total = vec<uint32_t>(products) + 128 * vec<uint32_t>(of_weights);
    store(out + j, load<vec<uint32_t>>(offsets + j) + total);
  }
}

}  // namespace kernels
