// Rows that become columns. Squares of 16 bytes a side are turned in registers: in each step two rows are
// interleaved, until neighbours have come from one column.
#pragma once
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

// out[i * out_row + j] = in[j * in_row + i] for i < rows and j < columns. The two share no element.
template <class T>
void transpose(T* out, ptrdiff_t out_row, T const* in, ptrdiff_t in_row, size_t rows, size_t columns) {
  constexpr size_t side = square<T>::side;
  auto const one_by_one = [=](size_t i, size_t end_i, size_t from_j, size_t end_j) {
    for (; i < end_i; ++i)
      for (size_t j = from_j; j < end_j; ++j)
        store(out + ptrdiff_t(i) * out_row + j, load<T>(in + ptrdiff_t(j) * in_row + i));
  };
  size_t const whole_rows = rows - rows % side, whole_columns = columns - columns % side;
  for (size_t i = 0; i < whole_rows; i += side)
    for (size_t j = 0; j < whole_columns; j += side) {
      square<T> s;
      s.load(in + ptrdiff_t(j) * in_row + i, in_row);
      s.turn();
      s.store(out + ptrdiff_t(i) * out_row + j, out_row);
    }
  one_by_one(0, whole_rows, whole_columns, columns);
  one_by_one(whole_rows, rows, 0, columns);
}

}  // namespace kernels
