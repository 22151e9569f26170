// All is done on vectors of 16 channels, also where a pixel has fewer or no multiple of 16: small pixels
// share a vector, and the last vector of a large one begins 16 channels before its end, whatever the one
// before covers.
#include "kernels/softmax.h"

#include <cstring>

#include "kernels/activations.h"
#include "kernels/vectors.h"

namespace kernels {
namespace {

constexpr uint32_t lanes = 16;

constexpr auto larger = [](auto a, auto b) { return a > b ? a : b; };
constexpr auto plus = [](auto a, auto b) { return a + b; };

// `flip` is all ones where the smallest code gets the largest share, else 0.
template <class Code> i32x16 codes(Code const* from, int flip) {
  using narrow [[gnu::vector_size(lanes * sizeof(Code))]] = Code;
  using half [[gnu::vector_size(lanes * 2)]] = uint16_t;
  return __builtin_convertvector(__builtin_convertvector(load<narrow>(from), half), i32x16) ^ flip;
}

// How pixels of up to 16 channels share a vector.
struct packing {
  uint32_t used;    // lanes of whole pixels
  i32x16 first;     // for each lane, the first of its pixel
  i32x16 after[4];  // the one 8, 4, 2 and 1 channels on, or 16 where the pixel ends before

  explicit packing(int depth) : used(lanes / depth * depth) {
    for (int i = 0; i < int(lanes); ++i) {
      int const pixel = i / depth;
      first[i] = i < int(used) ? pixel * depth : lanes;
      for (int k = 0; k < 4; ++k) {
        int const next = i + (8 >> k);
        after[k][i] = next / depth == pixel ? next : lanes;
      }
    }
  }
  // Combines the lanes of each pixel, and gives all of them the result; the others get `rest`.
  template <class V> V combine(V v, V rest, auto f) const {
    for (i32x16 const& next : after) v = f(v, __builtin_shuffle(v, V{}, next));
    return __builtin_shuffle(v, rest, first);
  }
};

template <class Code>
void small_pixels(float* out, Code const* in, softmax_exponential<Code> const f, int flip, uint32_t depth,
                  size_t pixels) {
  packing const pack(depth);
  auto const group = [&](float* to, Code const* from) {
    i32x16 const x = codes(from, flip);
    f32x16 const e = f(pack.combine(x, i32x16{}, larger) - x);
    store(to, e / pack.combine(e, f32x16{} + 1, plus));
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

template <class Code>
void large_pixels(float* out, Code const* in, softmax_exponential<Code> const f, int flip, uint32_t depth,
                  size_t pixels) {
  packing const pack(lanes);
  uint32_t const last = depth - lanes;
  i32x16 counted{};  // lanes of the last vector that the one before doesn't cover
  for (uint32_t i = -depth % lanes; i < lanes; ++i) counted[i] = -1;

  for (; pixels; --pixels, in += depth, out += depth) {
    i32x16 const end = codes(in + last, flip);
    i32x16 most = end;
    for (uint32_t i = 0; i < last; i += lanes) most = larger(most, codes(in + i, flip));
    most = pack.combine(most, most, larger);

    f32x16 const tail = f(most - end);
    f32x16 sum = f32x16(i32x16(tail) & counted);
    for (uint32_t i = 0; i < last; i += lanes) {
      f32x16 const e = f(most - codes(in + i, flip));
      store(out + i, e);
      sum += e;
    }
    f32x16 const share = 1 / pack.combine(sum, sum, plus);
    for (uint32_t i = 0; i < last; i += lanes) store(out + i, load<f32x16>(out + i) * share);
    store(out + last, tail * share);
  }
}

template <class Code> void softmax(float* out, Code const* in, float scale, uint32_t depth, size_t pixels) {
  if (depth == 0) return;
  auto const f = depth > lanes ? large_pixels<Code> : small_pixels<Code>;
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
  using pixel_lanes = x32<uint16_t>;
  tabulated const shares = table_lookup(table);
  auto const softmax = [&](u8x64 x) {
    u8x64 const other = u8x64(pixel_lanes(x) << 8 | pixel_lanes(x) >> 8);
    u8x64 const is_second = u8x64(pixel_lanes{} + 0xFF00);
    u8x64 const is_larger = u8x64(x > other) | (u8x64(x == other) & is_second);
    u8x64 const share = shares.wide(x > other ? x - other : other - x);
    return is_larger ? share : 255 - share;
  };
  for (size_t i = 0, n = pixels * 2; i < n; i += sizeof(u8x64)) {
    size_t const bytes = std::min(n - i, sizeof(u8x64));
    store_first(out + i, bytes, softmax(load_first<u8x64>(in + i, bytes)));
  }
}

}  // namespace kernels
