// What becomes of "DepthToSpace" and "BatchToSpace": pieces that fit into VTCM, in the form that suits their
// depth.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/gentranspose.h"
#include "internal_includes/rearrange.h"

using cls::Int32;

// The last operand says which of the two it is; 0 is "DepthToSpace".
template <class T> int x2s_opt_impl(T& out, T const& in, Int32 const& block, Tensor const& from_batch) {
  // Any number but 0 selects batch_to_space.
  bool const of_depth = whole_value(from_batch) == 0;
  return (of_depth ? depth_to_space : batch_to_space)(out, in, block);
}

// Stored graphs name these for up to 32 channels.
template <class T> int d2s_shortd_impl(T& out, T const& in, Int32 const& block) {
  return depth_to_space(out, in, block);
}
template <class Out, class In> int d2s_shortd_flatout_impl(Out& out, In const& in, Int32 const& block) {
  return depth_to_space(out, in, block);
}

void batch_to_space_opt_ops() {
  using namespace cls;
  // `row` is a lambda with a template parameter for the tensor class, so that both ops below
  // register the same classes with the same costs and flags.
  auto const each_form = [](auto row) {
    row.template operator()<Tensor>(DEFAULT, 0);
    each_class<PlainFloat, QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM>(
        [&]<class T>() { row.template operator()<T>(SNAIL, 0); });
    each_class<QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton, QUint8WideCrouton_TCM, QUint16Crouton,
               QUint16Crouton_TCM, F16Crouton, F16Crouton_TCM>(
        [&]<class T>() { row.template operator()<T>(whole_pixels, uses_zel); });
    each_class<PlainFloat16, PlainFloat16_TCM>(
        [&]<class T>() { row.template operator()<T>(SNAIL, uses_zel); });
  };
  each_form([]<class T>(float cost, uint64_t flags) { op<x2s_opt_impl<T>>("x2s_opt", cost, flags); });
  each_form([]<class T>(float cost, uint64_t flags) { op<d2s_shortd_impl<T>>("d2s.shortD", cost, flags); });

  op<d2s_shortd_flatout_impl<Tensor, Tensor>>("d2s.shortD.flatout");
  each_pair<OutIn<QuantUint8, QUint8Crouton>, OutIn<QuantUint8_TCM, QUint8Crouton_TCM>,
            OutIn<QuantUint8, QUint8WideCrouton>, OutIn<QuantUint8_TCM, QUint8WideCrouton_TCM>>(
      []<class Out, class In>() {
        op<d2s_shortd_flatout_impl<Out, In>>("d2s.shortD.flatout", FREE, uses_zel);
      });
}

namespace rules {

namespace {

Size rows() { return block_rows("bsize"); }
Size columns() { return block_columns("bsize"); }
Tree from_depth() { return Op("DepthToSpace", "In", "bsize"); }
Tree from_batch() { return Op("BatchToSpace", "In", "bsize"); }

void into_pieces() {
  // An image of the result comes from one image of the input here, so the batch can be cut. For
  // "BatchToSpace" several images are woven into one, and it is the depth that stays as it is.
  split(2003, from_depth(), 0, 1, {"In"}, DIM("*", 0) == DIM("In", 0));
  split(2003, from_batch(), 3, 256, {"In"});

  // What a band of rows or columns of the result is made from.
  auto const source = [](int axis, Size const& step) {
    // With 2 rows in a block, a piece of 16 rows from row 32 on reads 8 rows of the input from row
    // 16 on. The division leaves no remainder because pieces start at multiples of the block.
    auto const start = [&](int i) -> Size { return i == axis ? START("I") / step : Size(0); };
    return Cut("In", AUTOSPLIT_SLICE("In", gen_Shape(0, start(1), start(2), 0),
                                     resized("In", {{axis, SIZE("I") / step}})));
  };
  // Both are multiples of the block, which `source` relies on. A column piece of the result is
  // made from 128 columns of the input.
  Size const band = rows() * TILE_HEIGHT, column = columns() * 128;
  // `source` divides by the block, which is right only if the result is exactly that many times
  // larger than the input.
  Cond const grows_by_blocks =
      DIM("*", 1) == DIM("In", 1) * rows() && DIM("*", 2) == DIM("In", 2) * columns();
  split(2005, from_depth(), 1, band, {source(1, rows())},
        band > 0 && DIM("*", 1) >= band * 2 && grows_by_blocks);
  // Other than above, bands are cut here only while fits_vtcm denies that the result fits.
  split(2005, from_batch(), 1, band, {source(1, rows())},
        band > 0 && grows_by_blocks && !fits_vtcm({{"*"}}, 2));

  auto const block_is = [](int n) { return rows() == n && columns() == n; };
  // For a block of 2 x 2, 960 columns of the input are 1920 of the result, in pieces of 256.
  // Larger blocks are cut without such a minimum.
  split(2006, from_depth(), 2, column, {source(2, columns())},
        grows_by_blocks && DIM("In", 3) < 16 && DTYPE("In") == QUint8 &&
            ((block_is(2) && DIM("In", 2) >= 960) || block_is(3) || block_is(4)));
}

// The ops with an implementation for the layout at hand.
void into_forms() {
  auto const block_is = [](int n) { return rows() == n && columns() == n; };
  Cond const shallow = DIM("In", 3) <= 32, bytes = DTYPE("In") == QUint8,
             same_type = DTYPE("In") == DTYPE("*");

  // Neither few channels nor whole pixels: seen as flat, two axes change places.
  Cond const whole_slices =
      DIM("In", 3) % 32 == 0 && DIM("*", 3) % 32 == 0 &&
      (columns() == 1 || columns() == 2 || columns() == 3 || columns() == 4 || columns() == 8);
  // Bytes have a form for blocks of 2, 3 and 4, the other types for 2 alone: 27 channels of bytes
  // with a block of 3 x 3 have one, the same in Float16 do not.
  Cond const has_form = shallow && (block_is(2) || (bytes && (block_is(3) || block_is(4))));
  // For example 1 x 4 x 5 x 64 with a block of 8 x 8: seen as 4 x 5 x 8 x 8, exchanged to 4 x 8 x
  // 5 x 8, and reshaped to 1 x 32 x 40 x 1. The rows of a block thereby come to stand before the
  // columns of the image, and its columns stay next to the channels.
  rule(2006, from_depth(),
       !has_form && !whole_slices && CONST_INT("bsize", 0) != INT32_MIN &&
           one_type_of({QUint8, QUInt16, Float16, Float32}, "In", "*"),
       Op("Reshape", middle_axes_exchanged(
                         "In", DIM("In", 0) * DIM("In", 1), DIM("In", 2), rows(), columns() * DIM("*", 3),
                         {"tarsine/ops/src/batch_to_space_opt:1441:bad transpose configuration",
                          "tarsine/ops/src/batch_to_space_opt:1471:making invalid transpose strategy"})));

  // The constant becomes the operand from_batch, which x2s_opt_impl reads and the splits below
  // test.
  rule(2012, from_batch(), ALWAYS, Op("x2s_opt", "In", "bsize", gen_ConstScalar_i32(1)));
  rule(2012, from_depth(),
       (DTYPE("In") == QUInt16 || DTYPE("In") == Float16) && same_type && shallow && block_is(2),
       Op("d2s.shortD", "In", "bsize"));
  rule(2012, from_depth(), bytes && same_type && shallow && (block_is(2) || block_is(3) || block_is(4)),
       Op("d2s.shortD.flatout", "In", "bsize"));
  // Takes what the two rules of 2012 left over, so its priority has to stay behind theirs.
  rule(2013, from_depth(), ALWAYS, Op("x2s_opt", "In", "bsize", gen_ConstScalar_i32(0)));

  Tree const either = Op("x2s_opt", "In", "bsize", "from_batch");
  // A piece of 256 channels from the earlier split becomes eight of 32. The test of from_batch
  // matters: with "DepthToSpace" a slice of the result's depth is no slice of the input's.
  split(2014, either, 3, 32, {"In"}, CONST_INT("from_batch", 0) == 1);
  split(2014, either, 0, 1, {"In"}, CONST_INT("from_batch", 0) == 0 && DIM("*", 0) == DIM("In", 0));
}

void into_vtcm() {
  runs_in_vtcm({.op = Op("x2s_opt", "In", "bsize", "from_batch"), .data = {"In"}});
  runs_in_vtcm({.op = Op("d2s.shortD", "In", "bsize"), .data = {"In"}});
  // Where the result moves on as croutons, it is never flat.
  Tree const flat = Op("d2s.shortD.flatout", "In", "bsize");
  // This exchanges the flat op for "d2s.shortD" and has the earlier priority; the rule of 4020
  // sees those that are still flat.
  pull_in(4010, {.op = flat, .data = {"In"}, .name = "d2s.shortD"});
  push_out(4020, {.op = flat, .data = {"In"}, .result = flats});
}

}  // namespace

// The priorities form stages: blocks are spelled out at 2000, pieces and transpositions follow
// from 2003 to 2006, and from 2012 on other names replace the two ops. Requantisation is folded at
// 2000 and once more at 2011, the last moment at which these names can be found.
void batch_to_space_opt_rules() {
  // A block given as one number gets an operand with two, before the later stages ask for rows and
  // columns. The new operand no longer has an extent of 1, so the rule does not match again.
  rule(2000, from_depth(), DIM("bsize", 3) == 1,
       Op("DepthToSpace", "In", gen_ConstArr_i32(CONST_INT("bsize", 0), 2)));
  // The producer makes the encoding of the result, so that only codes move.
  for (int const priority : {2000, 2011})
    for (char const* const name : {"BatchToSpace", "DepthToSpace"})
      rule(priority, OpV(name), producer_requant_differs("*"), fold_requant_into_producer);
  into_forms();
  into_pieces();  // of one priority, the rules that come last are tried first
  into_vtcm();
}

}  // namespace rules
