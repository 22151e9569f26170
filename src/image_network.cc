// The end of the image network. Its graph makes a coarse plane of gains; here they are applied to the
// client's image, luma and chroma each in two halves at once.
#include "include/kavro_domains.h"
#include "include/log.h"
#include "kernels/image_gain.h"

using namespace kernels;

namespace {

struct Half {
  uint8_t* to;
  uint8_t const* from;
  gain_t const* gains;
  uint32_t first, last;
};
template <gain_pattern P> int apply(void const* half, Graph*) {
  auto const& [to, from, gains, first, last] = *static_cast<Half const*>(half);
  return apply_gains<P>(to, from, gains, first, last), 0;
}

template <gain_pattern P> void apply_in_halves(uint8_t* to, uint8_t const* from, gain_t const* gains) {
  constexpr uint32_t steps = gain_rows - 1, middle = (steps + 1) / 2;
  Half const top = {to, from, gains, 0, middle}, bottom = {to, from, gains, middle, steps};
  pelk::BGExecutionReturn done;
  pelk::send_to_vector_threads({&top, apply<P>, nullptr, &done});
  apply<P>(&bottom, nullptr);
  pelk::wait_for_background(done);
}

}  // namespace

bool domains::fits_image_network(std::span<tarsine_nn_tensordef const> in,
                                 std::span<tarsine_nn_tensordef const> out) {
  return in.size() >= 3 && out.size() >= 3 && in[1].data_len >= image_bytes &&
         in[2].data_len >= gain_tables_bytes && out[0].data_len >= gain_plane_bytes &&
         out[1].data_len >= image_bytes && out[2].data_len >= gain_plane_bytes;
}

void domains::finish_image(std::span<tarsine_nn_tensordef const> in, std::span<tarsine_nn_tensordef> out) {
  auto const from = static_cast<uint8_t const*>(in[1].data);
  auto const to = static_cast<uint8_t*>(out[1].data);
  auto const luma_gains = static_cast<gain_t*>(out[0].data), chroma_gains = static_cast<gain_t*>(out[2].data);

  log_line("tarsine/src/kavro_interface:210:KAVRO_TEST: GainModulation start");
  modulate_gains(luma_gains, chroma_gains, static_cast<gain_t const*>(in[2].data));
  log_line("tarsine/src/kavro_interface:229:KAVRO_TEST: GainModulation End");

  log_line("tarsine/src/kavro_interface:352:KAVRO_TEST: START Y \n");
  log_line("tarsine/src/kavro_interface:409:thread spawn success\n");
  apply_in_halves<luma>(to, from, luma_gains);
  log_line("tarsine/src/kavro_interface:415:KAVRO_TEST: DONE Y\n");
  log_line("tarsine/src/kavro_interface:417:KAVRO_TEST: START UV\n");
  log_line("tarsine/src/kavro_interface:442:thread spawn success\n");
  apply_in_halves<chroma>(to, from, chroma_gains);

  auto const describe = [](tarsine_nn_tensordef& t, uint32_t height, uint32_t width, uint32_t bytes) {
    t.batches = t.depth = 1, t.height = height, t.width = width;
    t.data_valid_len = bytes;
  };
  describe(out[1], image_bytes, 1, image_bytes);
  describe(out[2], gain_rows, gain_row, gain_plane_bytes);
  log_line("tarsine/src/kavro_interface:456:KAVRO_TEST: DONE UV\n");
}
