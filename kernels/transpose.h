// Rows that become columns. Squares of 16 bytes a side are turned in registers: in each step two rows are
// interleaved, until neighbours have come from one column.
#pragma once
#include <algorithm>
#include <cstddef>
#include <utility>

#include "kernels/vectors.h"

namespace kernels {

template <class T> class square {
 public:
  static constexpr size_t side = 16 / sizeof(T);

  void load(T const* from, ptrdiff_t row) {
    for (size_t i = 0; i < side; ++i) rows_[i] = kernels::load<vector>(from + ptrdiff_t(i) * row);
  }
  void store(T* to, ptrdiff_t row) const {
    for (size_t i = 0; i < side; ++i) kernels::store(to + ptrdiff_t(i) * row, rows_[i]);
  }
  void turn() {
    for (size_t done = 1; done < side; done *= 2) step(std::make_index_sequence<side>());
  }

 private:
  using vector __attribute__((vector_size(16))) = T;

  template <size_t... i> void step(std::index_sequence<i...>) {
    constexpr vector front = {T(i / 2 + i % 2 * side)...}, back = front + T(side / 2);
    vector mixed[side];
    for (size_t k = 0; k < side / 2; ++k) {
      mixed[2 * k] = __builtin_shuffle(rows_[k], rows_[k + side / 2], front);
      mixed[2 * k + 1] = __builtin_shuffle(rows_[k], rows_[k + side / 2], back);
    }
    for (size_t k = 0; k < side; ++k) rows_[k] = mixed[k];
  }

  vector rows_[side];
};

// out[i * columns + j] = in[j * in_row + i], and the way back: a few rows become short pixels, or come from
// them. Where the compiler knows how many, it shuffles registers.
template <class T, int columns>
void interleave(T* out, T const* in, ptrdiff_t in_row, size_t n, std::integral_constant<int, columns>) {
#pragma GCC ivdep
  for (size_t i = 0; i < n; ++i)
    for (int j = 0; j < columns; ++j) store(out + i * columns + j, load<T>(in + j * in_row + i));
}
template <class T, int rows>
void separate(T* out, ptrdiff_t out_row, T const* in, size_t n, std::integral_constant<int, rows>) {
#pragma GCC ivdep
  for (size_t j = 0; j < n; ++j)
    for (int i = 0; i < rows; ++i) store(out + i * out_row + j, load<T>(in + j * rows + i));
}

// out[i * out_row + j] = in[j * in_row + i] for i < rows and j < columns. The two share no element.
template <class T>
void transpose(T* out, ptrdiff_t out_row, T const* in, ptrdiff_t in_row, size_t rows, size_t columns) {
  constexpr size_t side = square<T>::side;
  auto const with_constant = [](size_t n, auto f) {
    if (n == 2) return f(std::integral_constant<int, 2>()), true;
    if (n == 3) return f(std::integral_constant<int, 3>()), true;
    if (n == 4) return f(std::integral_constant<int, 4>()), true;
    return false;
  };
  if (size_t(out_row) == columns &&
      with_constant(columns, [=](auto few) { interleave(out, in, in_row, rows, few); }))
    return;
  if (size_t(in_row) == rows &&
      with_constant(rows, [=](auto few) { separate(out, out_row, in, columns, few); }))
    return;
  if (rows < side || columns < side) {
    for (size_t i = 0; i < rows; ++i)
      for (size_t j = 0; j < columns; ++j)
        store(out + ptrdiff_t(i) * out_row + j, load<T>(in + ptrdiff_t(j) * in_row + i));
    return;
  }
  // Whole cache lines of `in`, since it may be long until the next squares need them. The last squares reach
  // back over what is done.
  constexpr size_t line = 64 / sizeof(T);
  for (size_t begin_line = 0; begin_line < rows; begin_line += line)
    for (size_t begin_j = 0; begin_j < columns; begin_j += side)
      for (size_t begin_i = begin_line; begin_i < std::min(begin_line + line, rows); begin_i += side) {
        ptrdiff_t const i = std::min(begin_i, rows - side), j = std::min(begin_j, columns - side);
        square<T> s;
        s.load(in + j * in_row + i, in_row);
        s.turn();
        s.store(out + i * out_row + j, out_row);
      }
}

}  // namespace kernels
