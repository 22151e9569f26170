/*
 * Computes a tile of convolution outputs: sums begin with given values, gather products of inputs
 * and weights, and are then scaled, clamped and stored. The entry point at the end picks a kernel
 * compiled for the tile's pixel count, for one or two registers per pixel, and for depthwise or
 * full sums. That kernel takes all else from the tile. A mask cuts the last register of each pixel
 * down to the outputs that exist.
 */
#include "kernels/float_conv.h"

#include <array>

namespace kernels {

namespace {

using floats = vec<float>;
constexpr int lanes = per_register<float>;

// The first lanes of a register; of memory no more is touched.
class some_lanes {
 public:
#ifdef __AVX512BW__
  explicit some_lanes(int n) : mask_(__mmask16(_bzhi_u32(0xFFFF, n))) {}
  floats load(float const* from) const { return floats(_mm512_maskz_loadu_ps(mask_, from)); }
  void store(float* to, floats v) const { _mm512_mask_storeu_ps(to, mask_, __m512(v)); }

 private:
  __mmask16 mask_;
#else
  // A chosen lane is -1 since AVX2's masked loads and stores look at its highest bit.
  explicit some_lanes(int n) {
    for (int i = 0; i < lanes; ++i) mask_[i] = i < n ? -1 : 0;
  }
#ifdef __AVX2__
  floats load(float const* from) const { return floats(_mm256_maskload_ps(from, __m256i(mask_))); }
  void store(float* to, floats v) const { _mm256_maskstore_ps(to, __m256i(mask_), __m256(v)); }
#else
  floats load(float const* from) const {
    floats v = {};
    for (int i = 0; i < lanes; ++i)
      if (mask_[i]) v[i] = from[i];
    return v;
  }
  void store(float* to, floats v) const {
    for (int i = 0; i < lanes; ++i)
      if (mask_[i]) to[i] = v[i];
  }
#endif

 private:
  vec<int32_t> mask_;
#endif
};

// With their numbers constants, the sums stay in registers.
template <int pixels, int parts, bool depthwise>
void compute_tile(float_tile const& t, float* to, ptrdiff_t next_pixel) {
  // With 8 lanes, 2 parts and 11 outputs, the last part has 3 lanes.
  some_lanes const last(int(t.outputs) - (parts - 1) * lanes);
  auto const load_part = [&](float const* p, int i) {
    return i < parts - 1 ? load<floats>(p + i * lanes) : last.load(p + i * lanes);
  };
  floats sums[pixels][parts];
  auto const each_sum = [&](auto const& f) {
    // Goes pixel by pixel: with 2 parts, n = 5 is part 1 of pixel 2.
    unrolled<pixels * parts>([&](auto n) { f(sums[n / parts][n % parts], n / parts, n % parts); });
  };

  each_sum([&](floats& sum, int p, int i) { sum = load_part(t.start + p * t.next_start, i); });
  for (uint32_t fh = 0; fh < t.rows; ++fh)
    for (uint32_t fw = 0; fw < t.columns; ++fw) {
      float const* x = t.image.first + fh * t.image.row + fw * t.image.column;
      float const* w = t.weights.first + fh * t.weights.row + fw * t.weights.column;
      for (uint32_t c = 0; c < t.inputs; ++c, ++x, w += t.weights.input) {
        floats weights[parts];
        unrolled<parts>([&](auto i) { weights[i] = load_part(w, i); });
        if constexpr (!depthwise)
          unrolled<parts>([&](auto i) { __builtin_prefetch(w + t.weights.ahead + i * lanes, 0, 2); });
        // The weights are loaded once per input and serve all pixels. Depthwise multiplies lane by
        // lane; otherwise one input is spread over all outputs.
        each_sum([&](floats& sum, int p, int i) {
          float const* const pixel = x + p * t.image.next_pixel;
          if constexpr (depthwise)
            sum += load_part(pixel, i) * weights[i];
          else
            sum += *pixel * weights[i];
        });
      }
    }
  // Scaling comes before the clamp, so `most` bounds the scaled sums.
  if (t.scale) each_sum([&](floats& sum, int, int i) { sum *= load_part(t.scale, i); });
  if (t.rectified)  // a NaN and -0 become +0, too
    each_sum([&](floats& sum, int, int) {
      sum = sum > 0 ? sum : floats{};
      sum = sum < t.most ? sum : floats{} + t.most;
    });
  each_sum([&](floats const& sum, int p, int i) {
    float* const part = to + p * next_pixel + i * lanes;
    i < parts - 1 ? store(part, sum) : last.store(part, sum);
  });
}

// Entry i handles i + 1 pixels, so `pixels` must be from 1 to most_pixels.
template <int parts, bool depthwise> constexpr auto by_pixels = []<size_t... i>(std::index_sequence<i...>) {
  return std::array{compute_tile<i + 1, parts, depthwise>...};
}
(std::make_index_sequence<float_tile::most_pixels>());

}  // namespace

void float_tile::compute(float* to, ptrdiff_t next_pixel) const {
  // Exactly `lanes` outputs still take one part; with two, the last would have no lanes.
  bool const narrow = outputs <= lanes;
  auto const& kernels = depthwise ? (narrow ? by_pixels<1, true> : by_pixels<2, true>)
                                  : (narrow ? by_pixels<1, false> : by_pixels<2, false>);
  kernels[pixels - 1](*this, to, next_pixel);
}

}  // namespace kernels
