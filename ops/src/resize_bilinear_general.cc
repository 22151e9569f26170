// Images of codes, resized between their four nearest pixels by the vector unit, in pieces.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/graph_output.h"
#include "internal_includes/resize.h"
#include "internal_includes/resize_in_reals.h"

namespace {

// Lowers resizes of 8 and 16 bit codes to an op that takes its positions from constant tables, and
// runs that op. The rules build the tables from the flags, let the resize absorb a following
// Requantize, cut it along the four axes and move pieces to VTCM. The ops pass through
// resize_codes with the general kernel or one for a few known steps; a form in real numbers,
// registered for Tensor, computes the same blend. A resize that feeds a slice of a graph output
// can be written straight into that output.
constexpr int64_t one = int64_t(1) << 32;  // pixel
// 2^32 * 128 / 513 with the remainder dropped, the step of a resize from 128 to 513 pixels without
// aligned corners.
constexpr int64_t step_128_to_513 = 0x3FE00FF8;

// Whether the vector unit has a kernel for just these steps.
bool is_special(uint32_t bytes, AxisTable const& rows, AxisTable const& columns, uint32_t h, uint32_t w) {
  if (rows.step != columns.step) return false;
  // Wherever pieces of an image begin, their pixels lie at the same distance from those of the input.
  auto const both_at = [&](int64_t distance) {
    // Starts are compared modulo the step, or modulo a pixel for larger steps, so pieces from the
    // middle of an image match like the first. Doubling with centres starts at -1/4 pixel, which
    // modulo 1/2 is 1/4. The cast to unsigned keeps this right for negative starts, since the
    // powers of two used here divide 2^64.
    int64_t const apart = std::min(rows.axis().step, one);
    auto const lies = [=](AxisTable const& t) {
      return uint64_t(t.axis().start) % apart == uint64_t(distance);
    };
    return lies(rows) && lies(columns);
  };
  // Steps of 1/2, 1/4 and 2 pixels are tied to certain starts, some of them for bytes only. With
  // centres, a step of 1/4 starts at 1/8 - 1/2 = -3/8, which modulo 1/4 is 1/8. The step from 128
  // to 513 is taken for 16 bits with whatever start.
  auto const known = [&] {
    switch (rows.axis().step) {
      case one / 2:
        return both_at(one / 4) || (bytes == 1 && both_at(0));
      case one / 4:
        return both_at(0) || (bytes == 1 && both_at(one / 8));
      case 2 * one:
        return both_at(one / 2);
      case step_128_to_513:
        return bytes == 2;
    }
    return false;
  };
  // From an input of one pixel the output is that pixel everywhere, so the position does not
  // matter. Unequal steps have been turned down before this.
  return known() || (h == 1 && w == 1);
}

float special_cost(Cost const&, Op const* op) {
  return special_resize_cost(op, [](auto const& in, auto const& rows, auto const& columns) {
    return is_special(in.order.bytes, rows, columns, in.size[1], in.size[2]);
  });
}

int resize_into_output(Tensor const& in, Tensor const& rows, Tensor const& columns, Shape4 const& size,
                       Shape4 const& offset, uint32_t index, Graph const& g) {
  if (index >= g.output_tensors.size())
    log_line("tarsine/ops/src/resize_bilinear_general:1385:Graph does not have %d outputs\n", int(index + 1));
  auto const out = part_of_output(g, index, offset.dims, size.dims);
  // The form of resize_codes for views does not convert afterwards, so the codes written have to
  // be valid in the output's encoding already.
  bool const alike = out && out->codes->compare_equal(*in.interface());
  if (!alike || out->at.order.bytes != view_of(in).order.bytes) return status::error;
  return resize_codes(out->at, view_of(in), rows, columns, kernels::resize_bilinear);
}

}  // namespace

int resize_bilinear_slice_ref(Tensor& out, Tensor const& in, cls::Int32 const& rows,
                              cls::Int32 const& columns) {
  auto const axes = ResizeAxes::of(view_of(out), view_of(in), rows, columns);
  if (!axes) return status::error;
  auto const along = [&](AxisTable const& table, uint32_t inputs) {
    kernels::resize_axis axis = table.axis();
    // Half of the 2^8 units that the shift below drops: a fraction of 0xC0 becomes 0x140 and then
    // 1, not 0. The sum is formed unsigned because signed overflow would be undefined.
    axis.start =
        int64_t(uint64_t(axis.start) + (1 << 7));  // so that a fraction cut off to 24 bits is the nearest
    return [=](uint32_t i) {
      auto const [before, after, fraction] = axis(i, inputs);
      return Place{before, after, float(fraction >> 8) * 0x1p-24f};
    };
  };
  // For y == 0 the lower row is left out altogether; 0 times an infinite value there would turn
  // the result into a NaN.
  auto const blend = [](float a, float b, float c, float d, float y, float x) {
    float const top = a + x * (b - a);
    return y == 0 ? top : top + y * (c + x * (d - c) - top);
  };
  coords const from = view_of(in).size;
  return resize_in_reals(out, in, along(axes->rows, from[1]), along(axes->columns, from[2]), blend);
}

template <class Out, class In>
int resize_bilinear_slice_qu8(Out& out, In const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  return resize_codes(out, in, rows, columns, kernels::resize_bilinear);
}
template <class Out, class In>
int resize_bilinear_slice_qu16(Out& out, In const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  return resize_codes(out, in, rows, columns, kernels::resize_bilinear);
}
// The kernel handles just the steps that is_special accepts. Nothing is tested here; special_cost
// asks that question when the op is priced.
template <class T>
int resize_bilinear_slice_special(T& out, T const& in, cls::Int32 const& rows, cls::Int32 const& columns) {
  return resize_codes(out, in, rows, columns, kernels::resizebilin_special);
}

template <class T>
int resize_bilinear_output_slice_qu8(T const& in, cls::Int32 const& rows, cls::Int32 const& columns,
                                     Shape4 const& size, Shape4 const& offset, Shape4 const& selector,
                                     Graph const& g) {
  // The number of the graph output is not a value but the last extent of the selector's shape.
  return resize_into_output(in, rows, columns, size, offset, selector.dims[3], g);
}
template <class T>
int resize_bilinear_output_slice_qu16(T const& in, cls::Int32 const& rows, cls::Int32 const& columns,
                                      Shape4 const& size, Shape4 const& offset, Shape4 const& selector,
                                      Graph const& g) {
  return resize_into_output(in, rows, columns, size, offset, selector.dims[3], g);
}

void resize_bilinear_general_ops() {
  using namespace cls;
  // The general kernel is priced by the columns it reads and writes, the special one by whether
  // is_special holds for the tables at hand.
  Cost const cost = {resize_cost}, special = {special_cost};
  char const *const name = "ResizeBilinear_slice", *const in_vtcm = "ResizeBilinear_slice.tcm";
  op<resize_bilinear_slice_ref>(name, SNAIL);
  each_pair<OutIn<QuantUint8, QuantUint8_TCM>, OutIn<QUint8Crouton, QUint8Crouton_TCM>>(
      [&]<class Main, class Vtcm>() {
        op<resize_bilinear_slice_qu8<Main, Main>>(name, cost, uses_zel);
        op<resize_bilinear_slice_qu8<Vtcm, Vtcm>>(in_vtcm, cost, uses_zel);
      });
  op<resize_bilinear_slice_qu8<QUint8WideCrouton_TCM, QUint8WideCrouton_TCM>>(in_vtcm, cost, uses_zel);
  each_pair<OutIn<QuantUint16, QuantUint16_TCM>, OutIn<QUint16Crouton, QUint16Crouton_TCM>>(
      [&]<class Main, class Vtcm>() {
        op<resize_bilinear_slice_qu16<Main, Main>>(name, cost, uses_zel);
        op<resize_bilinear_slice_qu16<Vtcm, Vtcm>>(in_vtcm, cost, uses_zel);
      });
  // These share names and classes with general ops registered above, so the cost has to tell them
  // apart. For bytes there is one in VTCM only, for 16 bits one in either memory.
  op<resize_bilinear_slice_special<QUint8Crouton_TCM>>(in_vtcm, special, uses_zel);
  op<resize_bilinear_slice_special<QUint16Crouton>>(name, special, uses_zel);
  op<resize_bilinear_slice_special<QUint16Crouton_TCM>>(in_vtcm, special, uses_zel);

  char const* const into_output = "*OutputResizeBilinear_slice";
  each_class<QuantUint8, QuantUint8_TCM, QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton,
             QUint8WideCrouton_TCM>(
      [=]<class T>() { op<resize_bilinear_output_slice_qu8<T>>(into_output, DEFAULT, uses_zel); });
  each_class<QuantUint16, QuantUint16_TCM, QUint16Crouton, QUint16Crouton_TCM>(
      [=]<class T>() { op<resize_bilinear_output_slice_qu16<T>>(into_output, DEFAULT, uses_zel); });
}

namespace rules {

namespace {

// Example: 5 pixels to 9 with aligned corners give a step of 4 / 8, half a pixel, from 0. With
// centres, 64 to 128 give a step of 1/2 and a start of 1/4 - 1/2 = -1/4.
OpRef axis_table(Replacement& r, OpDef const& as, OpRef in, int32_t align, int32_t hpc, int axis) {
  uint32_t const n = r.outdef(in).max_sizes[axis], m = as.output.max_sizes[axis];
  kernels::resize_axis a = {};
  // An input of one pixel keeps step and start at 0, so that each output pixel reads pixel 0.
  if (n > 1 && m > 0) {
    // Corners can be aligned only if there are two of them; for m == 1 the divisor m - 1 would be
    // 0.
    bool const ends_meet = align != 0 && m > 1;
    a.step = resize_step(n - ends_meet, m - ends_meet);
    if (hpc != 0) a.start = a.step / 2 - one / 2;
  }
  return gen_AxisTable(r, as, {n, m, a});
}

// Whether a kernel of its own serves a resize of `in` by constant tables.
bool has_special(Context c, OpRef in, OpRef rows, OpRef columns) {
  // The same question that special_cost asks of the op, answered here from the definitions in the
  // graph while the rules run.
  OutputDef const& d = c.outdef(in);
  return is_special(element_size(d.dtype), axis_table_of(c, rows), axis_table_of(c, columns), d.max_sizes[1],
                    d.max_sizes[2]);
}

// Whether x has the encoding of the graph output of that number. What takes a result's place may be encoded a
// little otherwise.
bool has_codes_of_output(Context c, OpRef x, OpRef selector) {
  // As in the op, the number is the last extent of the selector.
  uint32_t const index = c.outdef(selector).max_sizes[3];
  auto const& all = c.graph.output_tensors;
  if (index >= all.size() || !all[index]) return true;  // which the op reports
  Interface const& codes = *all[index]->interface();
  OutputDef const& d = c.outdef(x);
  // Compared exactly, with no tolerance, because resize_into_output returns an error when the
  // encodings differ.
  return codes.get_scale() == d.stepsize && codes.get_offset() == d.zero_offset;
}

}  // namespace

void resize_bilinear_general_rules() {
  auto const both = [](DType type) { return DTYPE("In") == type && DTYPE("*") == type; };
  Cond const codes = both(QUint8) || both(QUInt16);
  auto const table = [](int axis) {
    return CALL(axis_table, "In", CONST_INT("align", 0), CONST_INT("hpc", 0), axis);
  };
  // With both flags set the op is not lowered. It stays a ResizeBilinear, whose implementation
  // reports the conflict.
  rule(2002, Op("ResizeBilinear", "In", "align", "hpc"), codes && one_way_to_resize(),
       Op("ResizeBilinear_slice", "In", table(1), table(2)), cleanup_if_applied);

  // A change of the encoding is made by the resize itself.
  Tree const slice = Op("ResizeBilinear_slice", "In", "Hinfo", "Winfo");
  Real const ratio = STEPSIZE("In") / STEPSIZE("*");
  // The new resize yields the encoding of the Requantize, and resize_codes converts after the
  // kernel. A second consumer would still need the old encoding, hence the demand for a single
  // one.
  rule(2003, Op("Requantize", LET("Resize", slice)),
       codes && has_single_consumer("Resize") && ratio > 1 / 256.0f && ratio < 63.99f, slice);

  split(2004, slice, 0, 1, {"In"});
  // Channels do not mix in a resize, so a cut along them, like one by images, leaves both tables
  // as they are.
  split(2004, slice, 3, 256, {"In"});
  Tree const columns = constant("Winfo"), rows = constant("Hinfo");
  Cond const of_1_pixel = DIM("In", 1) == 1 && DIM("In", 2) == 1;
  // Word 2 of a table is its step.
  auto const steps_like_513 = [](char const* x) { return CONST_INT(x, 2) == int32_t(step_128_to_513); };
  Cond const to_513 = DTYPE("In") == QUInt16 && DIM("In", 2) == 128 && DIM("*", 2) == 513 &&
                      steps_like_513("Hinfo") && steps_like_513("Winfo");
  // Two cases keep their full width: inputs of one pixel, and 16 bit images from 128 to 513
  // columns. The cut along rows below still applies to both.
  split_resize_columns(2009, Op("ResizeBilinear_slice", "In", "Hinfo", columns), !of_1_pixel && !to_513);
  split_resize(2008, Op("ResizeBilinear_slice", "In", rows, "Winfo"), 1, TILE_HEIGHT, {"In"}, "Hinfo");

  std::string const in_vtcm = "ResizeBilinear_slice.tcm";
  rule(4002, slice, works({.op = slice, .data = {"In"}, .name = in_vtcm}),
       Op(croutons.out_of, Op(in_vtcm, through(croutons.into, "In"), "Hinfo", "Winfo")));

  // What only a result needs is made there.
  Cond const in_codes_of_output = [in = Ref("In"), selector = Ref("insel")](Context c) {
    return has_codes_of_output(c, in(c), selector(c));
  };
  // The rule at 4002 may have renamed the op by now, so both names are looked for.
  for (std::string const& name : {std::string("ResizeBilinear_slice"), in_vtcm}) {
    Tree const resize = LET("Resize", Op(name, "In", "Hinfo", "Winfo"));
    // The op that writes into the output does not convert, so the resize must not have been
    // changing the encoding either.
    Cond const alike = SAME_ENCODING("In", "Resize") && has_unsigned_codes("In");
    // That op runs the general kernel alone; a resize with a special kernel is therefore left as
    // it is.
    Cond const special = [in = Ref("In"), rows = Ref("Hinfo"), columns = Ref("Winfo")](Context c) {
      return has_special(c, in(c), rows(c), columns(c));
    };
    // The resize and its result vanish from the graph here, so the extents of the result are
    // handed on as a shape. The offset and the selector pass through unchanged.
    rule(5001, Op("*OutputSlice", resize, "offset", "insel"), alike && !special && in_codes_of_output,
         Op("*OutputResizeBilinear_slice", "In", "Hinfo", "Winfo", gen_ShapeOf("Resize"), "offset", "insel"));
  }
}

}  // namespace rules
