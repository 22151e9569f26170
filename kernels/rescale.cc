#include "kernels/rescale.h"

#include "kernels/each.h"

namespace kernels {

void requant_blocks(view const& out, view const& in, rescale const& change) {
  if (out.order.bytes == 1)
    each(out, tabulated([&](uint8_t code) { return change.apply(code); }), in);
  else
    each(
        out, [=](uint16_t code) { return change.apply(code); }, in);
}

}  // namespace kernels
