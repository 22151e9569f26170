// Images of bytes at twice or half their size.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "kernels/resize.h"

namespace {

// Positions are in fixed point with 32 fractional bits, so quarters and halves of a pixel are
// exact.
constexpr int64_t one = int64_t(1) << 32;  // pixel

// One axis description serves rows and columns alike. The output has to have the expected size
// already; it is not set here.
int resize(Tensor& out, Tensor const& in, coords const& size, kernels::resize_axis const& axis) {
  if (view_of(out).size != size) return status::error;
  resizebilin_special(view_of(out), view_of(in), axis, axis);
  return 0;
}

coords half_of(Tensor const& in) {
  auto const [b, h, w, d] = view_of(in).size;
  return {b, h / 2, w / 2, d};
}

}  // namespace

// Four pixels between each four neighbours.
template <class T> int bilinear_upsample_mid(T& out, T const& in) {
  log_line("tarsine/ops/src/bilinear_python:25:bilinear_upsample_mid execute... ");
  auto const [b, h, w, d] = view_of(in).size;
  // 5 rows have 4 gaps and give 8 rows. The maximum keeps an extent of 0 from wrapping; like 1, it
  // gives 0.
  uint32_t const rows = 2 * (std::max(h, 1u) - 1), columns = 2 * (std::max(w, 1u) - 1);
  // Samples lie at 0.25, 0.75, 1.25 and so on: two in each gap, none outside the outermost pixels.
  return resize(out, in, {b, rows, columns, d}, {one / 4, one / 2});
}

// The means of 2 x 2 pixels.
template <class T> int bilinear_downsample(T& out, T const& in) {
  log_line("tarsine/ops/src/bilinear_python:132:bilinear_downsample execute... ");
  // Samples lie at 0.5, 2.5 and so on, halfway between two pixels, where both weigh the same. Of 5
  // rows the last is not used, as half_of rounds down.
  return resize(out, in, half_of(in), {one / 2, 2 * one});
}

// Every second row and column.
template <class T> int interleave_downsample(T& out, T const& in) {
  coords const size = half_of(in);
  if (view_of(out).size != size) return status::error;
  // Takes rows and columns 0, 2, 4 and so on, codes unchanged.
  copy(view_of(out), part(view_of(in), {}, size, {1, 2, 2, 1}));
  return 0;
}

void bilinear_python_ops() {
  using namespace cls;
  op<bilinear_upsample_mid<QUint8Crouton>>("bilinear_upsample_mid", SNAIL, uses_zel);
  op<bilinear_downsample<QUint8Crouton>>("bilinear_downsample", SNAIL, uses_zel);
  op<interleave_downsample<QUint8Crouton>>("interleave_downsample", SNAIL, uses_zel);
  op<interleave_downsample<QUint8Crouton_TCM>>("interleave_downsample.tcm", DEFAULT, uses_zel);
}

namespace rules {

void bilinear_python_rules() {
  // Twice as large: with mirrored edges, there is something between all pixels that are wanted.
  auto const between = [](Replacement& r, OpDef const&, OpRef padded) {
    // Must agree with the size in bilinear_upsample_mid, which fails on any other. 8 rows with one
    // more at each edge are 10 and give 18, from which "crop_python" cuts the wanted part.
    QuickShape shape = QuickShape::of(r.outdef(padded));
    for (int axis : {1, 2}) shape.dims[axis] = 2 * (std::max(shape.dims[axis], 1u) - 1);
    return shape;
  };
  Tree const size = shape_after_pad("Input", "pad");
  Tree const padded = shaped(size, Op("ForceFormat_Crouton", Op("MirrorPad", "Input", "pad", "MirrorMode")));
  Tree const twice =
      Op("crop_python", shaped(CALL(between, size), Op("bilinear_upsample_mid", padded)), "crop_vale");
  rule(2000, Op("bilinear_upsample", "Input", "pad", "MirrorMode", "crop_vale"), ALWAYS,
       typed("Input", twice));

  auto const first_row = [](Replacement&, OpDef const&, Split_Context piece) {
    // Row r of the result is row 2r of the input: a piece of 8 rows from row 16 on reads 16 rows
    // from row 32 on. The other axes start at 0 and keep their extents.
    return QuickShape{4, {0, 2 * uint32_t(piece.start)}};
  };
  auto const rows = [](Replacement& r, OpDef const&, Split_Context piece, OpRef in) {
    QuickShape shape = QuickShape::of(r.outdef(in));
    shape.dims[1] = 2 * uint32_t(piece.size);
    return shape;
  };
  Tree const every_second = Op("interleave_downsample", "In");
  split(2008, every_second, 1, 8,
        {{"In", AUTOSPLIT_SLICE("In", SPLIT_CALL(first_row, "I"), SPLIT_CALL(rows, "I", "In"))}});
  // The three ops work on codes without a look at scales, so their results are in the encoding of
  // the input.
  for (char const* const name : {"bilinear_upsample_mid", "bilinear_downsample", "interleave_downsample"})
    requantize_behind(Op(name, "In"));

  // Both moves exchange the op for the one registered for VTCM.
  VtcmForm const form = {.op = every_second, .data = {"In"}, .name = "interleave_downsample.tcm"};
  push_out(2020, form);
  pull_in(4010, form);
}

}  // namespace rules
