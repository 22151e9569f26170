// An image cut into cells: the pixels of each cell, row by row, are the channels of one.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/gentranspose.h"
#include "internal_includes/rearrange.h"

template <class T> int space_to_depth_impl(T& out, T const& in, cls::Int32 const& block) {
  BlockSize const of(block);
  auto const [images, height, width, depth] = view_of(out).size;
  coords const from = view_of(in).size;
  if (of.rows < 1)
    log_line("tarsine/ops/src/space_to_depth:77:Expected block size height to be >= 1");
  else if (of.columns < 1)
    log_line("tarsine/ops/src/space_to_depth:81:Expected block size width to be >= 1");
  else if (images != from[0])
    log_line("tarsine/ops/src/space_to_depth:85:Expected matching in and out batch");
  else if (uint64_t(height) * of.rows != from[1])
    log_line("tarsine/ops/src/space_to_depth:89:Expected out height to be %d got %d\n", from[1] / of.rows,
             height);
  else if (uint64_t(width) * of.columns != from[2])
    log_line("tarsine/ops/src/space_to_depth:93:Expected out width to be %d got %d\n", from[2] / of.columns,
             width);
  else if (!rearrange(space_into_depth, out, in, of))
    log_line("tarsine/ops/src/space_to_depth:97:Expected out depth to be %d got %d\n",
             uint32_t(of.pixels() * from[3]), depth);
  else
    return 0;
  return status::error;
}

void space_to_depth_ops() { op<space_to_depth_impl<Tensor>>("SpaceToDepth"); }

namespace rules {

void space_to_depth_rules() {
  Tree const to_depth = Op("SpaceToDepth", "In", "bsize");
  Size const rows = block_rows("bsize"), columns = block_columns("bsize");
  rule(1000, Op("TKA_SpaceToDepth", "In", "bsize"), ALWAYS, to_depth);

  rule(2000, to_depth, DIM("bsize", 3) == 1,
       Op("SpaceToDepth", "In", gen_ConstArr_i32(CONST_INT("bsize", 0), 2)));
  Cond const same_images = DIM("*", 0) == DIM("In", 0);
  split(2003, to_depth, 0, 1, {"In"}, same_images);
  auto const piece = [&](int axis, Size const& step) {
    auto const start = [&](int i) -> Size { return i == axis ? START("I") * step : Size(0); };
    return AUTOSPLIT_SLICE("In", gen_Shape(0, start(1), start(2), 0),
                           resized("In", {{axis, SIZE("I") * step}}));
  };
  split(2004, to_depth, 1, TILE_HEIGHT, {{"In", piece(1, rows)}}, DIM("*", 1) == DIM("In", 1) / rows);
  halve(2005, to_depth, 2, {{"In", piece(2, columns)}},
        DIM("*", 2) != DIM("In", 2) / columns || fits_vtcm({{"In", flats}, {"*"}}, 2));

  // What is left becomes a transpose, wherever the data are. Extents that don't fit are left to the op, which
  // says so.
  Cond const fits = CONST_INT("bsize", 0) != INT32_MIN && same_images && DIM("*", 1) == DIM("In", 1) / rows &&
                    DIM("*", 2) == DIM("In", 2) / columns && DIM("In", 1) == DIM("*", 1) * rows &&
                    DIM("In", 2) == DIM("*", 2) * columns && DIM("*", 3) == DIM("In", 3) * rows * columns;
  VtcmForm const flat = {
      .op = to_depth, .data = {"In"}, .by = {"Transpose_impl"}, .operands = flats, .when = fits};
  VtcmForm of_croutons = flat;
  of_croutons.data = {{"In", croutons}};
  push_out(4020, flat);
  push_out(4010, of_croutons);
  rule(4010, Op(croutons.into, to_depth), works(of_croutons) && fits_vtcm({{"*", flats}, {"*"}}),
       Op("ForceFormat_Crouton", Op("SpaceToDepth", through(croutons.into, "In"), "bsize")));
  rule(4100, to_depth, fits && one_type_of({QUint8, QUInt16, Float16, Float32}, "In", "*"),
       Op("Reshape",
          middle_axes_exchanged("In", DIM("In", 0) * DIM("*", 1), rows, DIM("*", 2), columns * DIM("In", 3),
                                {"tarsine/ops/src/space_to_depth:178:bad transpose configuration",
                                 "tarsine/ops/src/space_to_depth:208:making invalid transpose strategy"})));

  // Of few channels, the gather in front of a convolution makes the same, and in croutons.
  Tree const gather = Op("ConvLayer.opt.inconv_im2col.tcm", "In", gen_Shape(rows, columns, DIM("In", 3), 32),
                         gen_Shape(1, rows, columns, 1));
  Cond const is_gather = SAME_ENCODING("In", "*") && DIM("In", 3) * rows * columns <= 32 && fits;
  rule(4002, Op("SpaceToDepth", Op(flats.out_of, "In"), "bsize"),
       works({.op = gather, .data = {"In"}, .operands = flats, .result = croutons, .when = is_gather}),
       Op(croutons.out_of, gather));
}

}  // namespace rules
