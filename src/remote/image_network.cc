#include "src/remote/image_network.h"

#include <string_view>

#include "include/log.h"
#include "include/os_drel.h"
#include "kernels/image_gain.h"

using namespace kernels;

namespace {

enum Input { image = 1, factor_tables, input_count };
enum Output { luma_gains, result_image, chroma_gains, output_count };

// Does one half of each pass: on a thread where it gets a stack and a thread, else on that of its caller.
class Half {
 public:
  using Kernel = void (*)(gain_planes const&);

  explicit Half(std::string_view thread_name) {
    thread_name.copy(attr_.name, sizeof attr_.name - 1);
    attr_.stack_size = 16384;
    attr_.stack = drel_malloc(attr_.stack_size);
    attr_.priority = 182;
  }
  ~Half() { drel_free(attr_.stack); }
  Half(Half const&) = delete;

  bool has_stack() const { return attr_.stack != nullptr; }

  // Whether it got its thread. Either way the work is done once finish() returns.
  bool start(Kernel kernel, gain_planes const& planes) {
    kernel_ = kernel;
    planes_ = planes;
    has_thread_ = has_stack() && drel_thread_create(&thread_, &attr_, work, this) == 0;
    return has_thread_;
  }
  void finish() {
    if (!has_thread_) return work(this);
    int status;
    drel_thread_join(thread_, &status);
  }

 private:
  static void work(void* self) {
    Half const& half = *static_cast<Half*>(self);
    half.kernel_(half.planes_);
  }

  drel_thread_attr_t attr_;
  drel_thread_t thread_ = 0;
  bool has_thread_ = false;
  Kernel kernel_ = nullptr;
  gain_planes planes_{};
};

struct Pass {
  Half::Kernel top, bottom;
  char const *spawned, *not_spawned;  // what is said of the bottom half's thread
};
constexpr Pass luma_pass = {zel_gain_apply_luma_top, zel_gain_apply_luma_bottom,
                            "tarsine/src/kavro_interface:409:thread spawn success\n",
                            "tarsine/src/kavro_interface:405:thread spawn failure\n"};
constexpr Pass chroma_pass = {zel_gain_apply_chroma_top, zel_gain_apply_chroma_bottom,
                              "tarsine/src/kavro_interface:442:thread spawn success\n",
                              "tarsine/src/kavro_interface:438:thread spawn failure\n"};

void run_pass(Half& top, Half& bottom, Pass const& pass, gain_planes const& planes) {
  top.start(pass.top, planes);
  log_line("%s\n", bottom.start(pass.bottom, planes) ? pass.spawned : pass.not_spawned);
  top.finish();
  bottom.finish();
}

void describe(tarsine_nn_tensordef& output, uint32_t height, uint32_t width, uint32_t bytes) {
  output.batches = output.depth = 1;
  output.height = height;
  output.width = width;
  output.data_valid_len = bytes;
}

}  // namespace

int check_image_buffers(std::span<tarsine_nn_tensordef const> inputs,
                        std::span<tarsine_nn_tensordef const> outputs) {
  constexpr int too_few = -1, too_small = 6;
  if (inputs.size() < input_count || outputs.size() < output_count) return too_few;
  bool const room =
      inputs[image].data_len >= image_bytes && inputs[factor_tables].data_len >= gain_tables_bytes &&
      outputs[luma_gains].data_len >= gain_plane_bytes && outputs[result_image].data_len >= image_bytes &&
      outputs[chroma_gains].data_len >= gain_plane_bytes;
  return room ? 0 : too_small;
}

void finish_image(std::span<tarsine_nn_tensordef const> inputs, std::span<tarsine_nn_tensordef> outputs) {
  auto const plane = [&](Output which) { return static_cast<gain_t*>(outputs[which].data); };
  auto const source = static_cast<uint8_t const*>(inputs[image].data);
  auto const result = static_cast<uint8_t*>(outputs[result_image].data);

  log_line("tarsine/src/kavro_interface:210:KAVRO_TEST: GainModulation start");
  modulate_gains(plane(luma_gains), plane(chroma_gains),
                 static_cast<gain_t const*>(inputs[factor_tables].data));
  log_line("tarsine/src/kavro_interface:229:KAVRO_TEST: GainModulation End");

  log_line("tarsine/src/kavro_interface:352:KAVRO_TEST: START Y \n");
  Half top("th1"), bottom("th2");
  if (!top.has_stack()) log_line("tarsine/src/kavro_interface:376:thread spawn failure at stack mem1\n");
  if (!bottom.has_stack()) log_line("tarsine/src/kavro_interface:391:thread spawn failure at stack mem2\n");
  run_pass(top, bottom, luma_pass, {source, plane(luma_gains), result});
  log_line("tarsine/src/kavro_interface:415:KAVRO_TEST: DONE Y\n");

  log_line("tarsine/src/kavro_interface:417:KAVRO_TEST: START UV\n");
  run_pass(top, bottom, chroma_pass, {source, plane(chroma_gains), result});
  describe(outputs[result_image], image_bytes, 1, image_bytes);
  describe(outputs[chroma_gains], gain_rows, gain_row, gain_plane_bytes);
  log_line("tarsine/src/kavro_interface:456:KAVRO_TEST: DONE UV\n");
}
