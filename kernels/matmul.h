// The core of the quantized matrix product: one row of activations by a matrix of signed weights.
#pragma once
#include <cstdint>

namespace kernels {

// out = offsets + row * weights, for 32 * nc columns and 4 * nd rows of weights; sums wrap. The weights lie
// [nc][nd][32][4]: four rows side by side for each of 32 columns. No address needs any alignment. The
// caller must have made sure that the row has 4 * nd bytes, and offsets and output 32 * nc words.
void matmul_qu8xqx8_32_zel_inner(int32_t* out, uint8_t const* row, int8_t const* weights,
                                 int32_t const* offsets, uint32_t nc, uint32_t nd);

// The same for unsigned weights.
void matmul_qu8xqu8_32_zel_inner(int32_t* out, uint8_t const* row, uint8_t const* weights,
                                 int32_t const* offsets, uint32_t nc, uint32_t nd);

}  // namespace kernels
