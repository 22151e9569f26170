// The weights of a layer are rearranged once, before a graph runs. Here that is part of the product: a few
// columns of the second matrix are packed in the order in which the sums read them, and then serve many rows
// while they are in the cache.
#include "kernels/code_product.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "kernels/dot.h"
#include "kernels/float_conv.h"
#include "kernels/lanes.h"
#include "kernels/transpose.h"

namespace kernels {

namespace {

constexpr uint32_t panel_columns = 2 * per_register<int32_t>;  // that are packed together
constexpr uint32_t most_rows = 128;                            // that they serve
constexpr uint32_t tile_rows = float_tile::most_pixels;        // whose sums stay in registers

// Some columns of the second matrix, as far as `longest` rows go, packed. The sum of a row begins with
// `start_of_row`; for each piece of its length, `add_products` then adds what comes of the packed one.
template <class Code> class Panel;

// Four bytes are multiplied at a time, unsigned by signed. So the packed codes are lowered by 128, and what
// that and the zero offsets change in the sums is added apart: a number for each row, and one for each
// column.
template <> class Panel<uint8_t> {
 public:
  using Sum = int32_t;
  static constexpr uint32_t longest = 1024;

  Panel(int32_t zero_of_rows, int32_t zero) : zero_of_rows_(zero_of_rows), lowered_(128 - uint32_t(zero)) {}

  Sum start_of_row(uint8_t const* row, uint32_t length) const {
    return lowered_ ? Sum(lowered_ * (std::accumulate(row, row + length, 0u) - length * zero_of_rows_)) : 0;
  }

  void pack(code_matrix<uint8_t> const& m, uint32_t length, uint32_t columns) {
    if (columns < panel_columns) std::memset(packed_, 0, (length + 3) / 4 * sizeof packed_[0]);
    if (m.next_row == 1)
      pack_columns(m, length, columns);
    else
      pack_rows(m, length, columns);

    vec<int32_t> totals[2] = {};
    vec<uint8_t> const ones = vec<uint8_t>{} + uint8_t(1);
    for (uint32_t q = 0; q < (length + 3) / 4; ++q)
      for (int half = 0; half < 2; ++half) {
        auto const lowered = vec<int8_t>(load<vec<uint8_t>>(packed_[q][half]) ^ code_of_0);
        store(packed_[q][half], lowered);
        totals[half] = dot4(totals[half], ones, lowered);
      }
    for (int half = 0; half < 2; ++half) of_columns_[half] = vec<uint32_t>(totals[half]) * -zero_of_rows_;
  }

  void add_products(Sum* sums, uint8_t const* rows, ptrdiff_t next_row, uint32_t n, uint32_t length) const {
    static constexpr auto by_rows = []<size_t... i>(std::index_sequence<i...>) {
      return std::array{&Panel::add_tile<i + 1>...};
    }
    (std::make_index_sequence<tile_rows>());
    (this->*by_rows[n - 1])(sums, rows, next_row, length);
  }

 private:
  static constexpr uint8_t code_of_0 = 128;

  // Four codes of a column lie side by side, as they are packed.
  void pack_columns(code_matrix<uint8_t> const& m, uint32_t length, uint32_t columns) {
    uint32_t const whole = length / 4, rest = length % 4;
    auto* const quads = reinterpret_cast<uint32_t*>(packed_);
    auto const column = [&](uint32_t i) { return m.first + i * m.next_column; };
    if (m.next_column % 4 == 0)
      transpose(quads, panel_columns, reinterpret_cast<uint32_t const*>(m.first), m.next_column / 4, whole,
                columns);
    else
      for (uint32_t i = 0; i < columns; ++i)
        for (uint32_t q = 0; q < whole; ++q) std::memcpy(quads + q * panel_columns + i, column(i) + 4 * q, 4);
    for (uint32_t i = 0; rest && i < columns; ++i) {
      uint8_t last[4] = {code_of_0, code_of_0, code_of_0, code_of_0};
      std::memcpy(last, column(i) + 4 * whole, rest);
      std::memcpy(quads + whole * panel_columns + i, last, 4);
    }
  }

  // Four rows are interleaved, within groups of 16 columns.
  void pack_rows(code_matrix<uint8_t> const& m, uint32_t length, uint32_t columns) {
    using row __attribute__((vector_size(panel_columns))) = uint8_t;
    using pairs __attribute__((vector_size(panel_columns))) = uint16_t;
    for (uint32_t k = 0; k < length; k += 4) {
      row rows[4];
      for (uint32_t i = 0; i < 4; ++i)
        rows[i] =
            k + i < length ? load_first<row>(m.first + (k + i) * m.next_row, columns) : row{} + code_of_0;
      auto const low01 = pairs(zip_low(rows[0], rows[1])), low23 = pairs(zip_low(rows[2], rows[3])),
                 high01 = pairs(zip_high(rows[0], rows[1])), high23 = pairs(zip_high(rows[2], rows[3]));
      pairs const quads[] = {zip_low(low01, low23), zip_high(low01, low23), zip_low(high01, high23),
                             zip_high(high01, high23)};
      auto* const to = reinterpret_cast<uint8_t*>(packed_[k / 4]);
      for (uint32_t i = 0; i < 4; ++i)
        for (uint32_t group = 0; group < panel_columns / 16; ++group)
          std::memcpy(to + group * 64 + i * 16, reinterpret_cast<uint8_t const*>(quads + i) + group * 16, 16);
    }
  }

  template <int rows> void add_tile(Sum* to, uint8_t const* row, ptrdiff_t next_row, uint32_t length) const {
    using sums = vec<int32_t>;
    sums sum[rows][2];
    unrolled<2 * rows>([&](auto i) {
      auto const before = load<vec<uint32_t>>(to + i * per_register<int32_t>);
      sum[i / 2][i % 2] = sums(before + of_columns_[i % 2]);
    });
    auto const add = [&](uint32_t q, auto four_codes) {
      auto const low = load<vec<int8_t>>(packed_[q][0]), high = load<vec<int8_t>>(packed_[q][1]);
      unrolled<rows>([&](auto r) {
        auto const four = vec<uint8_t>(sums{} + four_codes(row + r * next_row + 4 * q));
        sum[r][0] = dot4(sum[r][0], four, low);
        sum[r][1] = dot4(sum[r][1], four, high);
      });
    };
    uint32_t const whole = length / 4, rest = length % 4;
    for (uint32_t q = 0; q < whole; ++q) add(q, [](uint8_t const* p) { return load<int32_t>(p); });
    if (rest)  // what lies behind them may be no memory
      add(whole, [=](uint8_t const* p) {
        int32_t last = 0;
        std::memcpy(&last, p, rest);
        return last;
      });
    unrolled<2 * rows>([&](auto i) { store(to + i * per_register<int32_t>, sum[i / 2][i % 2]); });
  }

  uint32_t zero_of_rows_, lowered_;
  alignas(64) uint8_t packed_[longest / 4][2][register_bytes];
  vec<uint32_t> of_columns_[2];
};

// Products of 16-bit codes need 32 bits each, so they are summed as floats.
template <> class Panel<uint16_t> {
 public:
  using Sum = float;
  static constexpr uint32_t longest = 256;

  Panel(int32_t zero_of_rows, int32_t zero) : of_rows_{1, zero_of_rows}, of_panel_{1, zero} {}

  Sum start_of_row(uint16_t const*, uint32_t) const { return 0; }

  void pack(code_matrix<uint16_t> const& m, uint32_t length, uint32_t columns) {
    if (m.next_row == 1) {
      uint16_t codes[longest * panel_columns] = {};
      transpose(codes, panel_columns, m.first, m.next_column, length, columns);
      decode(of_panel_, length * panel_columns, packed_, codes);
    } else {
      for (uint32_t k = 0; k < length; ++k)
        decode(of_panel_, columns, packed_ + k * panel_columns, m.first + k * m.next_row);
    }
  }

  void add_products(Sum* sums, uint16_t const* rows, ptrdiff_t next_row, uint32_t n, uint32_t length) const {
    float numbers[tile_rows * longest];
    for (uint32_t r = 0; r < n; ++r) decode(of_rows_, length, numbers + r * longest, rows + r * next_row);
    float_tile const tile = {.pixels = n,
                             .outputs = panel_columns,
                             .start = sums,
                             .next_start = panel_columns,
                             .rows = 1,
                             .columns = 1,
                             .inputs = length,
                             .image = {numbers, longest, 0, 0},
                             .weights = {packed_, 0, 0, panel_columns}};
    tile.compute(sums, panel_columns);
  }

 private:
  static void decode(encoding const& e, size_t n, float* to, uint16_t const* codes) {
    run([=](uint16_t code) { return e.decode(code); }, n, to, codes);
  }

  encoding of_rows_, of_panel_;
  alignas(64) float packed_[longest * panel_columns] = {};
};

}  // namespace

template <class Code>
void multiply_codes(Code* out, ptrdiff_t next_row, code_matrix<Code> const& a, code_matrix<Code> const& b,
                    product_size const& size, float factor, int32_t zero) {
  using Sum = typename Panel<Code>::Sum;
  using codes_of_row __attribute__((vector_size(panel_columns * sizeof(Code)))) = Code;
  Panel<Code> panel(a.zero, b.zero);
  alignas(64) Sum sums[most_rows * panel_columns], starts[most_rows];
  encoding const result = {.offset = zero, .steps_per_unit = factor};
  auto const to_code = [=](Sum sum) { return result.encode<Code>(float(sum)); };

  for (uint32_t r = 0; r < size.rows; r += most_rows) {
    uint32_t const rows = std::min(most_rows, size.rows - r);
    Code const* const first = a.first + r * a.next_row;
    for (uint32_t i = 0; i < rows; ++i) starts[i] = panel.start_of_row(first + i * a.next_row, size.length);
    for (uint32_t c = 0; c < size.columns; c += panel_columns) {
      uint32_t const columns = std::min(panel_columns, size.columns - c);
      for (uint32_t i = 0; i < rows; ++i) std::fill_n(sums + i * panel_columns, panel_columns, starts[i]);
      for (uint32_t k = 0; k < size.length; k += panel.longest) {
        uint32_t const length = std::min(panel.longest, size.length - k);
        panel.pack({b.first + k * b.next_row + c * b.next_column, b.next_row, b.next_column, b.zero}, length,
                   columns);
        for (uint32_t i = 0; i < rows; i += tile_rows)
          panel.add_products(sums + i * panel_columns, first + i * a.next_row + k, a.next_row,
                             std::min(tile_rows, rows - i), length);
      }
      for (uint32_t i = 0; i < rows; ++i) {
        codes_of_row codes;  // whole registers of them, however few columns are left
        run(to_code, panel_columns, reinterpret_cast<Code*>(&codes), sums + i * panel_columns);
        store_first(out + (r + i) * next_row + c, columns * sizeof(Code), codes);
      }
    }
  }
}

template void multiply_codes(uint8_t*, ptrdiff_t, code_matrix<uint8_t> const&, code_matrix<uint8_t> const&,
                             product_size const&, float, int32_t);
template void multiply_codes(uint16_t*, ptrdiff_t, code_matrix<uint16_t> const&, code_matrix<uint16_t> const&,
                             product_size const&, float, int32_t);

}  // namespace kernels
