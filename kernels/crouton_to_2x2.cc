/*
 * Packs 2 x 2 pixels into one vector with a 32-bit word per channel: from the lowest byte up,
 * upper left, upper right, lower left, lower right. Tall and wide blocks have a fast loop; the
 * general copy does the rest.
 */
#include "kernels/crouton_to_2x2.h"

#include "kernels/copy.h"
#include "kernels/pixels.h"

namespace kernels {
namespace {

// A group at the edge of the image repeats its last row or column.
template <layout Out, layout In> [[gnu::flatten]] void mix(view const out, view const in) {
  uint32_t const height = in.size[1], width = in.size[2];
  each_row(in, [&](coords c) {
    if (c[1] % 2) return;
    pixel_row<Out> const to(out, c);
    pixel_row<In> const upper(in, c), lower(in, {c[0], std::min(c[1] + 1, height - 1), 0, c[3]});
    for (uint32_t x = 0; x < width; x += 2) {
      // With a width of 5, the group at x = 4 has no column 5, so column 4 serves as both.
      auto const pair = [left = x, right = std::min(x + 1, width - 1)](pixel_row<In> const& row) {
        return convert<uint32_t>(row[left].template load<uint16_t>() | row[right].template load<uint16_t>()
                                                                           << 8);
      };
      x32<uint32_t> const group = pair(upper) | pair(lower) << 16;
      std::memcpy(to[x].address(), &group, sizeof group);
    }
  });
}

}  // namespace

void crouton_to_2x2(view const& out, view const& in) {
  // From an odd row or column on, a group of `in` would straddle several vectors of `out`.
  bool const begins_with_group = out.first[1] % 2 == 0 && out.first[2] % 2 == 0;
  if (begins_with_group && has_whole_pixels(out, tall_2x2) && has_whole_pixels(in, tall_8))
    mix<tall_2x2, tall_8>(out, in);
  else if (begins_with_group && has_whole_pixels(out, wide_2x2) && has_whole_pixels(in, wide_8))
    mix<wide_2x2, wide_8>(out, in);
  else
    copy(part(out, {}, in.size), in);
}

}  // namespace kernels
