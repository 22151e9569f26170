/*
 * Applies one rescaling to every element, taking the code's type from the element size of `out`
 * alone.
 */
#include "kernels/rescale.h"

#include "kernels/each.h"

namespace kernels {

void requant_blocks(view const& out, view const& in, rescale const& change) {
  auto const of_8_bits = [=](uint8_t code) { return change.apply(code); };
  auto const of_16_bits = [=](uint16_t code) { return change.apply(code); };
  // A byte has just 256 codes, few enough for a table.
  if (out.order.bytes == 1)
    each(out, tabulated(of_8_bits), in);
  else
    each(out, of_16_bits, in);
}

}  // namespace kernels
