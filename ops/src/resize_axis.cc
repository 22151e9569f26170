// How resizes are cut into pieces, each with tables of its own.
#include "include/rule_families.h"
#include "internal_includes/pooling.h"
#include "internal_includes/resize.h"

// Runs resize kernels on codes and cuts resizes into pieces that can be computed alone. A kernel
// works in the codes of the input, and a differing output encoding is applied afterwards. For a
// cut, window_of finds which input a piece reads; split_resize slices the data to it and makes a
// constant table with positions counted from its start. Tables travel through the graph as 7 words
// of 32 bits, written by gen_AxisTable and read back by axis_table_of.
int resize_codes(kernels::view const& out, kernels::view const& in, Tensor const& rows, Tensor const& columns,
                 ResizeKernel kernel) {
  auto const axes = ResizeAxes::of(out, in, rows, columns);
  if (!axes) return status::error;
  kernel(out, in, axes->rows.axis(), axes->columns.axis());
  return 0;
}

int resize_codes(LayoutTensor& out, LayoutTensor const& in, Tensor const& rows, Tensor const& columns,
                 ResizeKernel kernel) {
  if (int const s = resize_codes(view_of(out), view_of(in), rows, columns, kernel)) return s;
  // Step sizes that differ by less than 0.5 % count as equal for bytes, where code 255 would move
  // by about 1.3. With 16 bits the bound is 0.005 %, about 3.3 codes at 65535.
  float const ratio = ratio_of_steps(in, out), tolerance = view_of(out).order.bytes == 1 ? 0.005f : 0.00005f;
  bool const alike = ratio > 1 - tolerance && ratio < 1 + tolerance;
  if (!alike || out.interface_offset() != in.interface_offset()) reencode(out, in);
  return 0;
}

// Columns written and columns read both count, rounded up to 4 and 8, times the padded depth and
// the rows. With 33 columns from 20, 40 channels and 8 rows: (36 + 24) * 64 * 8 = 30720.
float resize_cost(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  uint32_t const read = view_of(input_of(op)).size[2];
  auto const round_up = [](uint32_t x, uint32_t to) { return (x + to - 1) / to * to; };
  return float(round_up(w, 4) + round_up(read, 8)) * float(round_up(d, 32) * b * h);
}

namespace rules {

OpRef gen_AxisTable(Replacement& r, OpDef const& as, AxisTable const& t) {
  return r.graph.gen_Const_int32_vec(as, std::bit_cast<std::array<int32_t, 7>>(t));
}

// The counterpart of gen_AxisTable. std::bit_cast compiles only while AxisTable is exactly 28
// bytes, so a new field means changing the 7 in both.
AxisTable axis_table_of(Context c, OpRef constant) {
  std::array<int32_t, 7> words;
  for (int i = 0; i < 7; ++i) words[i] = c.getconst_int(constant, i, 0);
  return std::bit_cast<AxisTable>(words);
}

void client_resize(std::string const& name) {
  Tree const resize = Op(name, "In", "align", "hpc");
  rule(1000, Op("TKA_" + name, "In", "align", "hpc"), ALWAYS, resize);
  // Without an hpc input a constant 0 is put in, so that later rules need to match only the form
  // with three inputs.
  for (std::string const& given : {"TKA_" + name, name})
    rule(1000, Op(given, "In", "align"), ALWAYS, Op(name, "In", "align", gen_ConstScalar_i32(0)));
}

Cond one_way_to_resize() {
  Int const align = CONST_INT("align", 0), hpc = CONST_INT("hpc", 0);
  return align != INT32_MIN && hpc != INT32_MIN && (align == 0 || hpc == 0);
}

namespace {

// The part of the input that a piece reads, from a multiple of the extents of a block on.
struct Window {
  uint32_t first, size;
  kernels::resize_axis axis;  // from there
};
// Take steps of half a pixel from 0, blocks of 8 rows and 64 input rows. Output rows 16 to 31 lie
// at 8.0 to 15.5 and read pixels 8 to 16, so the window is rows 8 to 23 and the piece's axis
// starts at 0.
Window window_of(Context c, Split_Context const& piece, OpRef in, OpRef table) {
  kernels::resize_axis const axis = axis_table_of(c, table).axis();
  int64_t const inputs = c.outdef(in).max_sizes[piece.dim];
  constexpr int64_t one = int64_t(1) << 32;  // pixel
  int64_t const block = piece.dim == 1 ? c.config.tile_height : std::max(64 / c.config.tile_height, 1u);

  int64_t const from = axis.position(piece.start), to = axis.position(piece.start + piece.size - 1);
  auto const pixel = [&](int64_t at) {
    // The inner maximum keeps the upper bound at 0 for an empty input; std::clamp is undefined if
    // its bounds are crossed.
    return std::clamp<int64_t>(at >> 32, 0, std::max(inputs, int64_t(1)) - 1);
  };
  int64_t const first = pixel(from) / block * block;
  // Adding one pixel less a unit rounds the last position up to the pixel after it. The minimum
  // before that keeps the sum from overflowing.
  int64_t const end =
      std::min(inputs, (pixel(std::min(to, INT64_MAX - one) + one - 1) + block) / block * block);
  return {uint32_t(first), uint32_t(std::max(end - first, int64_t(0))), {from - (first << 32), axis.step}};
}

}  // namespace

void split_resize(int priority, Tree op, int axis, Size size, std::vector<Tag> data, Tag table, Cond when) {
  std::vector<Cut> cuts;
  for (Tag const x : data) {
    auto const start = [](Replacement& r, OpDef const&, Split_Context s, OpRef in, OpRef t) {
      QuickShape shape = {4};
      shape.dims[s.dim] = window_of(r, s, in, t).first;
      return shape;
    };
    auto const length = [](Replacement& r, OpDef const&, Split_Context s, OpRef in, OpRef t) {
      QuickShape shape = QuickShape::of(r.outdef(in));
      shape.dims[s.dim] = window_of(r, s, in, t).size;
      return shape;
    };
    cuts.push_back(
        {x.c_str(), AUTOSPLIT_SLICE(x, SPLIT_CALL(start, "I", x, table), SPLIT_CALL(length, "I", x, table))});
  }
  auto const own_table = [](Replacement& r, OpDef const& as, Split_Context s, OpRef in, OpRef t) {
    Window const w = window_of(r, s, in, t);
    return gen_AxisTable(r, as, {w.size, uint32_t(s.size), w.axis});
  };
  // The table is made from the window of the first tensor alone, so the others in data must have
  // the same extent along this axis.
  cuts.push_back({table.c_str(), SPLIT_CALL(own_table, "I", data.front(), table)});
  split(priority, op, axis, size, cuts, when);
}

void split_resize_columns(int priority, Tree op, Cond when) {
  Size const read = MAX(DIM("In", 2), DIM("*", 2));
  // Deep images and strong reductions get narrower pieces. From 256 to 128 columns with 256
  // channels: 1024 / 256 * 128 / 256 = 2 bands, 64 columns. The maximum with 1 keeps the width
  // from becoming 0.
  Size const bands = 1024 / ROUNDUP(DIM("*", 3), 32) * DIM("*", 2) / read;
  split_resize(priority, op, 2, 32 * MAX(bands, 1), {"In"}, "Winfo", when);
}

}  // namespace rules
