/*
 * Copies, shifts, pads and pools bytes in pieces of fixed size. The C entry points take bare
 * addresses and check no lengths, so callers must provide buffers of the full size. Shifted pieces
 * are cut from two neighbours joined on the stack, and packed pixels are spread over zeroed rows
 * of blocks. Pooling alone goes through views, made from the block addresses.
 */
#include "kernels/crop_pad_align.h"

#include <algorithm>
#include <cstring>

#include "kernels/pixel_maps.h"

namespace kernels {

// Column 3 of `out` takes columns 6 and 7 of `in`, so `in` needs twice as many columns. Each step
// handles 32 channels, whatever the depth.
void max_of_pairs(view const& out, view const& in) {
  each_pixel(out, [&](coords c) {
    uint8_t* const to = pixel<tall_8>(out, c);
    uint8_t const* const a = pixel<tall_8>(in, {c[0], c[1], 2 * c[2], c[3]});
    uint8_t const* const b = pixel<tall_8>(in, {c[0], c[1], 2 * c[2] + 1, c[3]});
    for (int i = 0; i < 32; ++i) to[i] = std::max(a[i], b[i]);
  });
}

namespace {

constexpr uint32_t piece = 128, pixel_bytes = 32;
constexpr uint8_t pad = 128;

// n packed pixels, each into the first channels of its own.
void spread(void const* in, uint32_t channels, uint32_t n, void* out) {
  auto const* from = static_cast<uint8_t const*>(in);
  auto* to = static_cast<uint8_t*>(out);
  // Clearing comes first, since the copies fill just the first `channels` bytes of each 32: with 8
  // channels, pixel 1 moves from byte 8 to byte 32.
  std::memset(to, 0, n * pixel_bytes);
  for (uint32_t i = 0; i < n; ++i) std::memcpy(to + i * pixel_bytes, from + i * channels, channels);
}

}  // namespace

}  // namespace kernels

using namespace kernels;

void pytorch_crop_align(void const* in, void* out) { std::memcpy(out, in, piece); }
void pytorch_crop_unalign(void const* first, void const* second, void* out, uint32_t shift) {
  uint8_t both[2 * piece];
  std::memcpy(both, first, piece);
  std::memcpy(both + piece, second, piece);
  // The remainder keeps the read within the 256 bytes; a shift of 128 counts as 0 and gives the
  // first piece again.
  std::memcpy(out, both + shift % piece, piece);
}

void python_128_copy(void* out) { std::memset(out, pad, piece); }
void python_128_left(void const* in, void* out) {
  auto* const to = static_cast<uint8_t*>(out);
  std::memset(to, pad, pixel_bytes);
  std::memcpy(to + pixel_bytes, in, piece - pixel_bytes);
}
void python_128_mid(void const* before, void const* in, void* out) {
  // A shift of 96 leaves the last 32 bytes of `before`, then the first 96 of `in`.
  pytorch_crop_unalign(before, in, out, piece - pixel_bytes);
}
void python_128_right(void const* before, void const* in, void* out, uint32_t n) {
  python_128_mid(before, in, out);
  // A larger n would start the fill before `out`; n = 32 overwrites bytes 96 to 127.
  n = std::min(n, piece);
  std::memset(static_cast<uint8_t*>(out) + piece - n, pad, n);
}

void one_crouton_copy(void const* in, void* out) { std::memcpy(out, in, crouton_bytes); }
void maxpool_PDN_zel(void const* in0, void const* in1, void* out) {
  void* const in[] = {const_cast<void*>(in0), const_cast<void*>(in1)};
  max_of_pairs(row_of_blocks(&out, 1), row_of_blocks(in, 2));
}

void pytorch_PSN_couton(void const* in, void* out1, void* out2) {
  spread(in, 8, 8, out1);
  spread(static_cast<uint8_t const*>(in) + 64, 8, 8, out2);
}
void pytorch_PSN_couton_half(void const* in, void* out) { spread(in, 8, 8, out); }
void pytorch_PSN_couton_unaligned(void const* in, void* out1, void* out2) {
  pytorch_PSN_couton(in, out1, out2);
}
void pytorch_PSN_couton_unaligned_half(void const* in, void* out) { pytorch_PSN_couton_half(in, out); }

void pytorch_depth2_couton(void const* in, void* out0, void* out1, void* out2, void* out3, void* out4,
                           void* out5, void* out6, void* out7) {
  auto const* from = static_cast<uint8_t const*>(in);
  // Each output takes 8 pixels of 2 channels, so the source moves on by 16 bytes.
  for (void* const out : {out0, out1, out2, out3, out4, out5, out6, out7})
    spread(from, 2, 8, out), from += 16;
}
void pytorch_depth2_couton_end(void const* in, void* out) { spread(in, 2, 4, out); }
void pytorch_depth2_couton_unaligned(void const* in, void* out0, void* out1, void* out2, void* out3,
                                     void* out4, void* out5, void* out6, void* out7) {
  pytorch_depth2_couton(in, out0, out1, out2, out3, out4, out5, out6, out7);
}
void pytorch_depth2_couton_unaligned_end(void const* in, void* out) { pytorch_depth2_couton_end(in, out); }
