// All is done on whole registers, also where a pixel has fewer channels or no multiple of that: small pixels
// share a register, and the last one of a large pixel ends where the pixel does, whatever the one before
// covers. Shares have the same bits on every machine: channels are always added in 16 lanes, which may take
// two registers.
#include "kernels/softmax.h"

#include <cstring>

#include "kernels/activations.h"
#include "kernels/vectors.h"

namespace kernels {
namespace {

using ints = vec<int32_t>;
using reals = vec<float>;
constexpr uint32_t lanes = per_register<float>, halvings = std::countr_zero(lanes);
constexpr uint32_t row = 16, parts = row / lanes;

constexpr auto larger = [](auto a, auto b) { return a > b ? a : b; };
constexpr auto plus = [](auto a, auto b) { return a + b; };

// `flip` is all ones where the smallest code gets the largest share, else 0.
template <class Code> ints codes(Code const* from, int flip) {
  using narrow [[gnu::vector_size(lanes * sizeof(Code))]] = Code;
  using half [[gnu::vector_size(lanes * 2)]] = uint16_t;
  return __builtin_convertvector(__builtin_convertvector(load<narrow>(from), half), ints) ^ flip;
}

// How pixels share a register that has room for them.
struct packing {
  uint32_t used;         // lanes of whole pixels
  ints first;            // for each lane, the first of its pixel
  ints after[halvings];  // the one so many channels on, from half the lanes down to 1; `lanes` where the
                         // pixel ends before

  explicit packing(int depth) : used(lanes / depth * depth) {
    for (int i = 0; i < int(lanes); ++i) {
      int const pixel = i / depth;
      first[i] = i < int(used) ? pixel * depth : lanes;
      for (uint32_t k = 0; k < halvings; ++k) {
        int const next = i + int(lanes / 2 >> k);
        after[k][i] = next / depth == pixel ? next : lanes;
      }
    }
  }
  // Combines the lanes of each pixel, and gives all of them the result; the others get `rest`.
  template <class V> V combine(V v, V rest, auto f) const {
    for (ints const& next : after) v = f(v, __builtin_shuffle(v, V{}, next));
    return __builtin_shuffle(v, rest, first);
  }
};

template <class Code>
void small_pixels(float* out, Code const* in, softmax_exponential<Code> const f, int flip, uint32_t depth,
                  size_t pixels) {
  packing const pack(depth);
  auto const group = [&](float* to, Code const* from) {
    ints const x = codes(from, flip);
    reals const e = f(pack.combine(x, ints{}, larger) - x);
    store(to, e / pack.combine(e, reals{} + 1, plus));
  };
  size_t const n = pixels * depth;
  size_t i = 0;
  for (; i + lanes <= n; i += pack.used) group(out + i, in + i);
  for (; i < n; i += pack.used) {
    size_t const left = std::min<size_t>(n - i, pack.used);
    Code last[lanes] = {};
    float result[lanes];
    std::memcpy(last, in + i, left * sizeof(Code));
    group(result, last);
    std::memcpy(out + i, result, left * sizeof(float));
  }
}

// Of one row, which takes two registers. The second one ends where the pixel does.
template <class Code>
void pixels_of_a_row(float* out, Code const* in, softmax_exponential<Code> const f, int flip, uint32_t depth,
                     size_t pixels) {
  packing const pack(lanes);
  uint32_t const last = depth - lanes;
  ints uncovered;  // the lanes of the second that the first doesn't cover, from the front; 0 behind them
  for (uint32_t i = 0; i < lanes; ++i) uncovered[i] = std::min(2 * lanes - depth + i, lanes);
  for (; pixels; --pixels, in += depth, out += depth) {
    ints const begin = codes(in, flip), end = codes(in + last, flip);
    ints const most = pack.combine(larger(begin, end), ints{}, larger);
    reals const head = f(most - begin), tail = f(most - end);
    reals const sum = pack.combine(head + __builtin_shuffle(tail, reals{}, uncovered), reals{}, plus);
    store(out, head / sum);
    store(out + last, tail / sum);
  }
}

template <class Code>
void large_pixels(float* out, Code const* in, softmax_exponential<Code> const f, int flip, uint32_t depth,
                  size_t pixels) {
  packing const pack(lanes);
  uint32_t const last = depth - row;
  ints counted[parts]{};  // lanes of the last row that the one before doesn't cover
  for (uint32_t i = -depth % row; i < row; ++i) counted[i / lanes][i % lanes] = -1;

  for (; pixels; --pixels, in += depth, out += depth) {
    ints end[parts], most{};
    unrolled<parts>([&](auto p) {
      end[p] = codes(in + last + p * lanes, flip);
      most = larger(most, end[p]);
    });
    for (uint32_t i = 0; i < last; i += lanes) most = larger(most, codes(in + i, flip));
    most = pack.combine(most, most, larger);

    reals tail[parts], sums[parts];
    unrolled<parts>([&](auto p) {
      tail[p] = f(most - end[p]);
      sums[p] = reals(ints(tail[p]) & counted[p]);
    });
    for (uint32_t i = 0; i < last; i += row)
      unrolled<parts>([&](auto p) {
        reals const e = f(most - codes(in + i + p * lanes, flip));
        store(out + i + p * lanes, e);
        sums[p] += e;
      });
    reals const sum = parts == 1 ? sums[0] : sums[0] + sums[parts - 1];
    reals const share = 1 / pack.combine(sum, sum, plus);
    for (uint32_t i = 0; i < last; i += lanes) store(out + i, load<reals>(out + i) * share);
    unrolled<parts>([&](auto p) { store(out + last + p * lanes, tail[p] * share); });
  }
}

template <class Code> void softmax(float* out, Code const* in, float scale, uint32_t depth, size_t pixels) {
  if (depth == 0) return;
  auto const f = depth <= lanes ? small_pixels<Code>
                 : depth <= row ? pixels_of_a_row<Code>
                                : large_pixels<Code>;
  f(out, in, softmax_exponential<Code>(scale), scale < 0 ? Code(-1) : 0, depth, pixels);
}

}  // namespace

void softmax_fast_f(float* out, uint8_t const* in, float scale, uint32_t depth, size_t pixels) {
  softmax(out, in, scale, depth, pixels);
}
void softmax_fast_f(float* out, uint16_t const* in, float scale, uint32_t depth, size_t pixels) {
  softmax(out, in, scale, depth, pixels);
}

void softmax_d2_fast_b(uint8_t* out, uint8_t const* in, uint8_t const* table, size_t pixels) {
  using codes = vec<uint8_t>;
  using pairs = vec<uint16_t>;
  tabulated const shares = table_lookup(table);
  auto const softmax = [&](codes x) {
    codes const other = codes(pairs(x) << 8 | pairs(x) >> 8), is_second = codes(pairs{} + 0xFF00);
    codes const is_larger = codes(x > other) | (codes(x == other) & is_second);
    uint8_t share[sizeof(codes)];
    store(share, x > other ? x - other : other - x);
    run(shares, sizeof share, share, share);
    return is_larger ? load<codes>(share) : 255 - load<codes>(share);
  };
  for (size_t i = 0, n = pixels * 2; i < n; i += sizeof(codes)) {
    size_t const bytes = std::min(n - i, sizeof(codes));
    store_first(out + i, bytes, softmax(load_first<codes>(in + i, bytes)));
  }
}

}  // namespace kernels
