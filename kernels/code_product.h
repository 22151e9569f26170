// Products of two matrices of codes that are both computed while a graph runs.
#pragma once
#include <cstddef>
#include <cstdint>

namespace kernels {

// Codes of 8 or 16 bits. Steps count in codes.
template <class Code> struct code_matrix {
  Code const* first;
  ptrdiff_t next_row, next_column;
  int32_t zero;  // the code of 0
};

struct product_size {
  uint32_t rows, length, columns;
};

// out = a * b * factor + zero, to the nearest code: [rows, columns] = [rows, length] * [length, columns]. In
// a and `out`, the columns lie side by side; in b either these or the rows. Sums of bytes must fit 32 bits.
template <class Code>
void multiply_codes(Code* out, ptrdiff_t next_row, code_matrix<Code> const& a, code_matrix<Code> const& b,
                    product_size const& size, float factor, int32_t zero);
extern template void multiply_codes(uint8_t*, ptrdiff_t, code_matrix<uint8_t> const&,
                                    code_matrix<uint8_t> const&, product_size const&, float, int32_t);
extern template void multiply_codes(uint16_t*, ptrdiff_t, code_matrix<uint16_t> const&,
                                    code_matrix<uint16_t> const&, product_size const&, float, int32_t);

}  // namespace kernels
