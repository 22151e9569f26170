#include "kernels/crouton_to_2x2.h"

#include "kernels/copy.h"
#include "kernels/pixels.h"

namespace kernels {
namespace {

template <layout Out, layout In> [[gnu::flatten]] void mix(view const out, view const in) {
  auto const [B, H, W, D] = in.size;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t d = 0; d < D; d += 32)
      for (uint32_t h = 0; h < H; h += 2)
        for (uint32_t w = 0; w < W; w += 2) {
          uint32_t const below = std::min(h + 1, H - 1), right = std::min(w + 1, W - 1);
          auto const row = [&](uint32_t y) {
            return load<In, uint16_t>(in, {b, y, w, d}) | load<In, uint16_t>(in, {b, y, right, d}) << 8;
          };
          x32<uint32_t> const group = convert<uint32_t>(row(h)) | convert<uint32_t>(row(below)) << 16;
          std::memcpy(pixel<Out>(out, {b, h, w, d}), &group, sizeof group);
        }
}

}  // namespace

void crouton_to_2x2(view const& out, view const& in) {
  bool const aligned = (out.first[1] | out.first[2]) % 2 == 0 && out.first[3] == 0 && in.first[3] == 0;
  if (aligned && out.order == tall_2x2 && in.order == tall_8)
    mix<tall_2x2, tall_8>(out, in);
  else if (aligned && out.order == wide_2x2 && in.order == wide_8)
    mix<wide_2x2, wide_8>(out, in);
  else
    copy(part(out, {}, in.size), in);
}

}  // namespace kernels
