// The largest channel of every pixel of a resized image, which is never stored as a whole. Most of it needs
// no resizing: a map tells where all pixels around have one label.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/resize.h"
#include "kernels/argminmax.h"

namespace {

// Finds the strongest channel of each pixel of a resized image while holding only 8 x 8 pixels of
// it at a time. If the label map shows one known label wherever the resize reads, the output is
// filled with that label; else each block is resized onto the stack, reduced to channel numbers
// and written out. The rules cut the op by images, rows and columns, giving pieces their own axis
// tables, and then move them to VTCM. The value 255 in the map marks no label, so channel 255 can
// be found only by resizing.
constexpr uint8_t unknown = 255;

// The label that all pixels have between the first and the last that a resize reads, if there is one.
std::optional<uint8_t> common_label(kernels::view const& map, ResizeAxes const& axes) {
  // The first pixel before and the last pixel after bound what is read, as positions grow with the
  // output index. This needs at least one output pixel, because outputs - 1 would wrap around; the
  // caller has returned on an empty output by then.
  auto const reads = [&](AxisTable const& table, int axis) {
    uint32_t const inputs = map.size[axis];
    return std::pair(table.axis()(0, inputs).before, table.axis()(table.outputs - 1, inputs).after);
  };
  auto const [top, bottom] = reads(axes.rows, 1);
  auto const [left, right] = reads(axes.columns, 2);
  // Testing the first label for unknown is enough: the loops demand equality with it, so an
  // unknown one further on ends the search as well.
  uint8_t const label = *map.at<uint8_t>({0, top, left, 0});
  if (label == unknown || top > bottom || left > right) return std::nullopt;
  for (uint32_t y = top; y <= bottom; ++y)
    for (uint32_t x = left; x <= right; ++x)
      if (*map.at<uint8_t>({0, y, x, 0}) != label) return std::nullopt;
  return label;
}

// An axis from output pixel i on.
kernels::resize_axis from(kernels::resize_axis const& a, uint32_t i) { return {a.position(i), a.step}; }

int largest_channels(Tensor& out, Tensor const& in, Tensor const& labels, Tensor const& rows,
                     Tensor const& columns) {
  constexpr uint32_t side = 8, most_channels = 256, most_blocks = most_channels / 32;
  kernels::view const to = view_of(out), image = view_of(in), map = view_of(labels);
  coords const resized = {to.size[0], to.size[1], to.size[2], image.size[3]};
  // The resized image exists as extents only. A view without data is enough to check the tables
  // against.
  kernels::view const shape = {nullptr, {}, resized};
  auto const axes = ResizeAxes::of(shape, image, rows, columns);
  // One image with one number per pixel, and a map that has the image's extents in all but the
  // channels. The limit of 256 channels is what the buffer on the stack can hold, 8 blocks of 32
  // channels.
  bool const fits = to.size[0] == 1 && to.size[3] == 1 && image.size[3] <= most_channels && map.size[3] > 0 &&
                    coords{map.size[0], map.size[1], map.size[2], image.size[3]} == image.size;
  if (!axes || !fits) return status::error;
  if (empty(to)) return 0;

  // The const is cast away just because a view is built from pointers to void; the copy reads from
  // these numbers. A view of a single pixel is repeated over the whole target, which the shortcut
  // below uses.
  auto const fill = [](kernels::view const& pixels, int32_t const* channels, coords size) {
    void* start = const_cast<int32_t*>(channels);
    copy(pixels, kernels::flat(&start, sizeof *channels, size));
  };
  if (auto const label = common_label(map, *axes)) {
    int32_t const channel = *label;
    fill(to, &channel, {1, 1, 1, 1});
    return 0;
  }

  kernels::resize_axis const down = axes->rows.axis(), along = axes->columns.axis();
  // Positions count 2^32 to a pixel, so this step is a quarter of a pixel, an enlargement by 4.
  constexpr int64_t quarter = int64_t(1) << 30;
  bool const is_special = image.order == kernels::tall_8 && down.step == quarter && along.step == quarter &&
                          axes->rows.start[0] == 0 && along.start == 0;
  auto* const resize = is_special ? kernels::resizebilin_special : kernels::resize_bilinear;
  alignas(128) uint8_t codes[most_blocks][kernels::crouton_bytes];
  void* blocks[most_blocks];
  for (uint32_t i = 0; i < most_blocks; ++i) blocks[i] = codes[i];
  // Channels fill whole blocks: 19 are padded to 32 and take one block, 33 to 64 and take two.
  coords const padded = {1, side, side, (image.size[3] + 31) / 32 * 32};
  for (uint32_t y = 0; y < to.size[1]; y += side)
    for (uint32_t x = 0; x < to.size[2]; x += side) {
      // At the lower and right edges a block is smaller: 20 columns are done as 8, 8 and 4. The
      // buffer keeps its padded extents.
      coords const size = {1, std::min(side, to.size[1] - y), std::min(side, to.size[2] - x), image.size[3]};
      kernels::view const band = blocked(blocks, kernels::tall_8, size, padded);
      // Both axes are moved on, so that pixel 0 of the band is output pixel (y, x).
      resize(band, image, from(down, y), from(along, x));
      int32_t channels[side * side];
      argminmax_depth(channels, band, kernels::extreme::largest);
      coords const pixels = {1, size[1], size[2], 1};
      // The numbers lie packed with size[2] to a row, so a block of 4 columns has 4 to a row and
      // not 8.
      fill(part(to, {0, y, x, 0}, pixels), channels, pixels);
    }
  return 0;
}

}  // namespace

template <class Out, class In>
int argmax_resize(Out& out, In const& in, In const& map, cls::Int32 const& rows, cls::Int32 const& columns) {
  return largest_channels(out, in, map, rows, columns);
}

void resize_argmax_ops() {
  using namespace cls;
  each_pair<OutIn<Int32_TCM, QUint8Crouton_TCM>, OutIn<QuantInt32_TCM, QUint8Crouton_TCM>,
            OutIn<Int32_TCM, QUint8WideCrouton_TCM>, OutIn<QuantInt32_TCM, QUint8WideCrouton_TCM>>(
      []<class Out, class In>() { op<argmax_resize<Out, In>>("ArgmaxResize.depth.tcm", DEFAULT, uses_zel); });
}

namespace rules {

void resize_argmax_rules() {
  Tree const rows = constant("Hinfo"), columns = constant("Winfo");
  auto const argmax = [](Tree h, Tree w) { return Op("ArgmaxResize.depth", "In", "map", h, w); };
  split(2004, argmax("Hinfo", "Winfo"), 0, 1, {"In", "map"});
  // Pieces need new tables along the axis that is cut, and these are computed while the rules run.
  // So that table has to be a constant, while the other may be anything.
  split_resize(2005, argmax(rows, "Winfo"), 1, TILE_HEIGHT, {"In", "map"}, "Hinfo");
  split_resize(2006, argmax("Hinfo", columns), 2, 32, {"In", "map"}, "Winfo");

  // There is no other form.
  std::string const in_vtcm = "ArgmaxResize.depth.tcm";
  auto const moved = [](Tag x) { return through(croutons.into, x); };
  rule(4002, argmax("Hinfo", "Winfo"), ALWAYS,
       Op(flats.out_of, Op(in_vtcm, moved("In"), moved("map"), "Hinfo", "Winfo")));
}

}  // namespace rules
