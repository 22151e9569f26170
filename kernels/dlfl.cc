/*
 * Takes the 4 x 4 corner of an image to a vector, by maximum or by plain reordering, and
 * multiplies such vectors by a weight matrix. The C entry points wrap single blocks as views for
 * the corner functions, or pass raw arrays with fixed sizes to the connected layer. That layer
 * works on four inputs and all outputs at a time, so its weights must be stored in that order.
 */
#include "kernels/dlfl.h"

#include <algorithm>

#include "kernels/dot.h"
#include "kernels/pixel_maps.h"

namespace kernels {

namespace {

// f(c, pixel) for the pixels of the corner, 32 channels at a time.
template <class F> void each_in_corner(view const& in, F f) {
  each_pixel(range(range(in, 1, 0, dlfl_corner), 2, 0, dlfl_corner),
             [&](coords c) { f(c, pixel<tall_8>(in, c)); });
}
// At a depth of 40, the second step starts at channel 32 and has 8 left; this bound keeps writes
// inside the caller's vector.
uint32_t channels_from(view const& in, uint32_t c) { return std::min(32u, in.size[3] - c); }

}  // namespace

void largest_in_corner(uint8_t* out, view const& in) {
  // 0 is the smallest code, so the first pixel always replaces it or equals it.
  std::fill_n(out, in.size[3], 0);
  each_in_corner(in, [&](coords c, uint8_t const* x) {
    for (uint32_t i = 0; i < channels_from(in, c[3]); ++i) out[c[3] + i] = std::max(out[c[3] + i], x[i]);
  });
}

void corner_by_channel(uint8_t* out, view const& in) {
  each_in_corner(in, [&](coords c, uint8_t const* x) {
    // Channel 3, row 1, column 2 goes to (3 * 4 + 1) * 4 + 2 = 54. The batch coordinate plays no
    // part, so `in` should hold one image.
    for (uint32_t i = 0; i < channels_from(in, c[3]); ++i)
      out[((c[3] + i) * dlfl_corner + c[1]) * dlfl_corner + c[2]] = x[i];
  });
}

// The instruction wants one operand unsigned. So the weights are raised by 128, and what that adds, 128 times
// the sum of the inputs, is taken off in advance.
void dlfl_connect(int32_t* out, uint8_t const* in, uint32_t inputs, int8_t const* weights,
                  int32_t const* bias) {
  constexpr uint32_t vectors = dlfl_outputs / 16;
  int32_t sum = 0;
  for (uint32_t k = 0; k < inputs; ++k) sum += in[k] - 128;
  i32x16 sums[vectors];
  // For input 130 and weight -3, the raised product is 2 * 125 = 250; taking off 128 * 2 leaves
  // -6, which is 2 * -3.
  for (i32x16& s : sums) s = i32x16{} - 128 * sum;
  // Inputs are read four at a time, so their number must be a multiple of 4. Each step uses up 18
  // vectors of weights, 1152 bytes.
  for (uint32_t k = 0; k < inputs; k += 4) {
    int32_t four;
    std::memcpy(&four, in + k, sizeof four);
    // Flipping the top bit of each byte subtracts 128: 0x82 (130) becomes 2. All 16 lanes get the
    // same four inputs, as each lane is another output.
    i8x64 const around_0 = i8x64(i32x16{} + int32_t(uint32_t(four) ^ 0x80808080));
    for (uint32_t v = 0; v < vectors; ++v, weights += sizeof(i8x64))
      sums[v] = dot4(sums[v], load<u8x64>(weights) ^ 0x80, around_0);
  }
  // The bias is added in 64 bits, so that a sum out of range ends at the limit instead of
  // wrapping.
  for (uint32_t o = 0; o < dlfl_outputs; ++o)
    out[o] = int32_t(std::clamp<int64_t>(int64_t(sums[o / 16][o % 16]) + bias[o], INT32_MIN, INT32_MAX));
}

}  // namespace kernels

using namespace kernels;

void DLFL_maxpool_ZEL(void const* in0, void const* in1, void const* in2, void const* in3, void* out) {
  uint8_t* to = static_cast<uint8_t*>(out);
  for (void const* const in : {in0, in1, in2, in3}) {
    void* const block = const_cast<void*>(in);
    largest_in_corner(to, row_of_blocks(&block, 1));
    to += 32;
  }
}
void DLFL_reshape_ZEL(void const* in, void* out) {
  void* const block = const_cast<void*>(in);
  corner_by_channel(static_cast<uint8_t*>(out), row_of_blocks(&block, 1));
}
void DLFL_reshape_permute(void const* in, void* out) { DLFL_reshape_ZEL(in, out); }

void DLFL_conv_ZEL(void const* in, void* out, void const* weights, void const* bias) {
  dlfl_connect(static_cast<int32_t*>(out), static_cast<uint8_t const*>(in), dlfl_inputs,
               static_cast<int8_t const*>(weights), static_cast<int32_t const*>(bias));
}
void DLFL_conv_ZEL_Morvel(void const* in, void* out, void const* weights, void const* bias) {
  constexpr uint32_t inputs = 512, used = 8, of = 32;
  uint8_t packed[inputs];
  // Input 8 comes from byte 32, the next pixel. The weights are those of the 512 packed inputs,
  // without gaps for the skipped ones.
  for (uint32_t k = 0; k < inputs; k += used)
    std::memcpy(packed + k, static_cast<uint8_t const*>(in) + k / used * of, used);
  dlfl_connect(static_cast<int32_t*>(out), packed, inputs, static_cast<int8_t const*>(weights),
               static_cast<int32_t const*>(bias));
}

void DLFL_concat_ZEL(void const* in1, void const* in2, void* out) {
  constexpr uint32_t pixel_bytes = 32, cleared = 128;
  auto* to = static_cast<uint8_t*>(out);
  for (void const* const in : {in1, in2})
    for (uint32_t c = 0; c < dlfl_inputs; c += pixel_bytes, to += crouton_bytes) {
      std::memcpy(to, static_cast<uint8_t const*>(in) + c, pixel_bytes);
      // Of each block only the first 128 bytes are written, 32 codes and 96 zeros; the others keep
      // what they held.
      std::memset(to + pixel_bytes, 0, cleared - pixel_bytes);
    }
}
