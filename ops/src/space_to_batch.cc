// An image cut into cells: the pixels at place (i, j) of all cells are image i * columns + j of the batch.
// What runs a dilated convolution as a plain one.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/rearrange.h"

static int space_to_batch(Tensor& out, Tensor const& in, Tensor const& block) {
  BlockSize const of(block);
  if (!of.valid()) {
    log_line("tarsine/ops/src/space_to_batch:58:Block size must be greater than 1.");
    return status::refused;
  }
  coords const size = view_of(in).size;
  if (size[1] % of.rows) {
    log_line(
        "tarsine/ops/src/space_to_batch:61:Input height after padded %d must be divisible by block height "
        "%d.\n",
        size[1], of.rows);
    return status::refused;
  }
  if (size[2] % of.columns) {
    log_line(
        "tarsine/ops/src/space_to_batch:64:Input width after padded %d must be divisible by block width "
        "%d.\n",
        size[2], of.columns);
    return status::refused;
  }
  return rearrange(space_into_batch, out, in, of) ? 0 : status::refused;
}

// Padding has become an op of its own by now.
template <class T> int s2b_ref_impl(T& out, T const& in, Tensor const& block, Tensor const&) {
  return space_to_batch(out, in, block);
}
template <class T> int s2b_opt_impl(T& out, T const& in, cls::Int32 const& block, Tensor const&) {
  return space_to_batch(out, in, block);
}

void space_to_batch_ops() {
  using namespace cls;
  each_class<Tensor, PlainFloat, PlainFloat16, QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM>(
      []<class T>() { op<s2b_ref_impl<T>>("SpaceToBatch"); });
  op<s2b_opt_impl<Tensor>>("SpaceToBatch.opt");
  each_class<QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, PlainFloat16, PlainFloat16_TCM>(
      []<class T>() { op<s2b_opt_impl<T>>("SpaceToBatch.opt", SNAIL); });
  each_class<QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton, QUint8WideCrouton_TCM, QUint16Crouton,
             QUint16Crouton_TCM, F16Crouton_TCM, F16Crouton>(
      []<class T>() { op<s2b_opt_impl<T>>("SpaceToBatch.opt", whole_pixels, uses_zel); });
}

namespace rules {

// Whether the result has room for the cells of the padded image along an axis. One that is padded far beyond
// would only fill memory.
static Cond has_room(int axis, Size cell) {
  return [=, pads = Ref("pads"), in = DIM("In", axis), cells = DIM("*", axis)](Context c) {
    auto const pad = [&](int i) { return c.const_element(pads(c), i, axis - 1).value_or(0); };
    return double(in(c)) + pad(0) + pad(1) < (cells(c) + 1.0) * cell(c);
  };
}

void space_to_batch_rules() {
  Tree const to_batch = Op("SpaceToBatch", "In", "bsize", "pads");
  rule(1000, Op("TKA_SpaceToBatch", "In", "bsize", "pads"),
       has_room(1, block_rows("bsize")) && has_room(2, block_columns("bsize")), to_batch);
  rule(2011, OpV("SpaceToBatch"), producer_requant_differs("*"), fold_requant_into_producer);

  Tree const total = pad_total_for_tka("In", "pads"), before = pad_before_for_tka("In", "pads");
  Tree const padded = typed("In", shaped(total, Op("Pad_shape", "In", before, total)));
  rule(2012, to_batch, any_pad_positive("pads"), Op("SpaceToBatch", padded, "bsize", gen_Shape(1, 1, 4, 2)));

  Tree const opt = Op("SpaceToBatch.opt", "In", "bsize", "pads");
  Cond const has_fast_form = has_type("In", {QUint8, QUInt16, Float16});
  rule(2013, to_batch, has_fast_form && !any_pad_positive("pads"), opt);

  split(2014, opt, 3, 32, {"In"});
  Size const rows = block_rows("bsize"), columns = block_columns("bsize");
  Tree const band =
      AUTOSPLIT_SLICE("In", gen_Shape(0, START("I") * rows, 0, 0), resized("In", {{1, SIZE("I") * rows}}));
  split(2014, opt, 1, TILE_HEIGHT, {{"In", band}},
        TILE_HEIGHT > 0 && DIM("*", 1) == DIM("In", 1) / rows && DIM("*", 2) == DIM("In", 2) / columns &&
            !fits_vtcm({{"In"}, {"*"}}));

  runs_in_vtcm({.op = opt, .data = {"In"}});
}

}  // namespace rules
