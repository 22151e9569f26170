// Images resized by the nearest pixel, in pieces.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/resize.h"
#include "internal_includes/resize_in_reals.h"

namespace {

// Starts and steps are fixed-point numbers with 32 fraction bits, so one / 2 is half a pixel.
constexpr int64_t one = int64_t(1) << 32;  // pixel

// A pixel that is missed by less counts as reached: the errors of the steps add up.
kernels::resize_axis later(kernels::resize_axis const& a) {
  // The shift is 2^16 / 2^32 of a pixel. A third of a pixel cut down to 1431655765 makes
  // 4294967295 after three steps, one short of a whole pixel, and the shift carries it over. The
  // sum is taken unsigned because signed overflow would be undefined.
  return {int64_t(uint64_t(a.start) + (1 << 16)), a.step};
}

void nearest(kernels::view const& out, kernels::view const& in, kernels::resize_axis const& rows,
             kernels::resize_axis const& columns) {
  resize_nearest(out, in, later(rows), later(columns));
}

// Whether the vector unit has a kernel that repeats whole pixels, from this place on.
bool is_special(kernels::layout const& order, AxisTable const& rows, AxisTable const& columns) {
  int64_t const step = rows.axis().step, row = rows.axis().start, column = columns.axis().start;
  // The repeating kernels enlarge both axes by the same factor: 2, 4 or 8 for steps of a half, a
  // quarter or an eighth. A table that starts half a step in, such as at one / 4 for a step of one
  // / 2, fails in each layout by its column.
  if (step != columns.axis().step) return false;
  auto const multiple = [](int64_t at, int64_t of) { return at % of == 0; };
  if (order == kernels::tall_8)
    return multiple(row, one) && (((step == one / 2 || step == one / 4) && column == 0) ||
                                  (step == one / 8 && multiple(column, one)));
  // The column starts asked for here amount to 32 output columns each time: 4 pixels repeated 8
  // times, 8 repeated 4 times, 16 repeated twice. Rows may start inside a pixel, but on a whole
  // output row pair: for a step of one / 8, 2.75 passes and 2.125 does not.
  if (order == kernels::wide_8)
    return (step == one / 8 && multiple(row % one, one / 4) && multiple(column, 4 * one)) ||
           (step == one / 4 && multiple(row % one, one / 2) && multiple(column, 8 * one)) ||
           (step == one / 2 && multiple(row, one) && multiple(column, 16 * one));
  return step == one / 2 && multiple(row % one, one / 4) && multiple(column, 4 * one);
}

float special_cost(Cost const&, Op const* op) {
  return special_resize_cost(op, [](auto const& in, auto const& rows, auto const& columns) {
    return is_special(in.order, rows, columns);
  });
}

}  // namespace

// Works for any layout by way of index maps, and shifts the starts by later as the fast kernels
// do, so that both pick the same pixel where a position falls just short of a whole one.
int resize_near_slice_ref(Tensor& out, Tensor const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  auto const axes = ResizeAxes::of(view_of(out), view_of(in), rows, columns);
  if (!axes) return status::error;
  auto const along = [&](AxisTable const& table, int axis) {
    return [a = later(table.axis()), inputs = view_of(in).size[axis]](uint32_t i) {
      return a(i, inputs).before;
    };
  };
  return pick_pixels(out, in, along(axes->rows, 1), along(axes->columns, 2));
}

template <class Out, class In>
int resize_near_slice_qu8(Out& out, In const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  return resize_codes(out, in, rows, columns, nearest);
}
template <class Out, class In>
int resize_near_slice_qu16(Out& out, In const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  return resize_codes(out, in, rows, columns, nearest);
}
// The tables go to the kernel without later: steps of a half, a quarter or an eighth are exact in
// 32 fraction bits, so no error adds up, and a shifted start would no longer be the multiple that
// is_special has checked.
template <class T>
int resize_near_slice_special(T& out, T const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  return resize_codes(out, in, rows, columns, kernels::resize_nearest);
}

void resizenear_opt_ops() {
  using namespace cls;
  Cost const cost = {resize_cost}, special = {special_cost};
  char const *const name = "ResizeNear_slice", *const in_vtcm = "ResizeNear_slice.tcm";
  op<resize_near_slice_ref>(name, SNAIL);
  each_pair<OutIn<QuantUint8, QuantUint8_TCM>, OutIn<QUint8Crouton, QUint8Crouton_TCM>,
            OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>>([&]<class Main, class Vtcm>() {
    op<resize_near_slice_qu8<Main, Main>>(name, cost, uses_zel);
    op<resize_near_slice_qu8<Vtcm, Vtcm>>(in_vtcm, cost, uses_zel);
  });
  // These have the same name and tensor classes as general kernels registered in this function.
  // What tells them apart is special_cost, which looks at the layout and both tables.
  op<resize_near_slice_special<QUint8Crouton_TCM>>(in_vtcm, special, uses_zel);
  op<resize_near_slice_special<QUint8WideCrouton_TCM>>(in_vtcm, special, uses_zel);
  each_pair<OutIn<QuantUint16, QuantUint16_TCM>, OutIn<QUint16Crouton, QUint16Crouton_TCM>>(
      [&]<class Main, class Vtcm>() {
        op<resize_near_slice_qu16<Main, Main>>(name, cost, uses_zel);
        op<resize_near_slice_qu16<Vtcm, Vtcm>>(in_vtcm, cost, uses_zel);
      });
  op<resize_near_slice_special<QUint16Crouton_TCM>>(in_vtcm, special, uses_zel);
}

namespace rules {

static OpRef axis_table(Replacement& r, OpDef const& as, OpRef in, int32_t align, int32_t hpc, int axis) {
  uint32_t const n = r.outdef(in).max_sizes[axis], m = as.output.max_sizes[axis];
  kernels::resize_axis a = {};
  // With one input pixel, or no output, step and start stay 0, so each position falls on pixel 0.
  if (n > 1 && m > 0) {
    bool const ends_meet = align != 0 && m > 1;
    // From n to 2n - 1 pixels is twice as large, but for the last one.
    bool const twice = align == 0 && hpc == 0 && uint64_t(m) + 1 == uint64_t(n) * 2;
    // With aligned corners the gaps are counted, not the pixels: from 3 to 5 the step is that of 2
    // over 4, and output 4 meets input 2. That is why ends_meet needs m > 1, or the divisor would
    // be 0. From 4 to 7 without alignment, twice makes it 4 over 8, a step the repeating kernels
    // can take. The 64-bit sum keeps m + 1 from wrapping.
    a.step = resize_step(n - ends_meet, uint64_t(m) - ends_meet + twice);
    if (hpc != 0) a.start = a.step / 2;
  }
  AxisTable table = {n, m, a};
  // The kernels cut positions down, so half a pixel is added for rounding: 1.5 becomes 2.0 and
  // picks pixel 2.
  if (align == 1) table.start = std::bit_cast<AxisTable::Word64>(a.start + one / 2);  // to the nearest
  return gen_AxisTable(r, as, table);
}

void resizenear_opt_rules() {
  auto const table = [](int axis) {
    return CALL(axis_table, "In", CONST_INT("align", 0), CONST_INT("hpc", 0), axis);
  };
  Tree const slice = Op("ResizeNear_slice", "In", "Hinfo", "Winfo");
  rule(2003, Op("ResizeNearestNeighbor", "In", "align", "hpc"), one_way_to_resize(),
       Op("ResizeNear_slice", "In", table(1), table(2)));

  Cond const cuts = DTYPE("*") != Float16;  // halves stay whole like floats
  // Pieces along images and channels use the same positions in rows and columns, so only "In" is
  // cut and both tables are handed on whole.
  split(2004, slice, 0, 1, {"In"}, cuts);
  split(2004, slice, 3, 256, {"In"}, cuts);
  Tree const columns = constant("Winfo"), rows = constant("Hinfo");
  // Cutting along rows or columns changes where a piece starts in its table, so each of these
  // rules asks for the table of its own axis to be a constant.
  split_resize_columns(2009, Op("ResizeNear_slice", "In", "Hinfo", columns), cuts);
  split_resize(2008, Op("ResizeNear_slice", "In", rows, "Winfo"), 1, TILE_HEIGHT, {"In"}, "Hinfo", cuts);
  rule(2011, OpV("ResizeNear_slice"), producer_requant_differs("*"), fold_requant_into_producer);

  std::string const in_vtcm = "ResizeNear_slice.tcm";
  rule(4002, slice, works({.op = slice, .data = {"In"}, .name = in_vtcm}),
       Op(croutons.out_of, Op(in_vtcm, through(croutons.into, "In"), "Hinfo", "Winfo")));
}

}  // namespace rules
