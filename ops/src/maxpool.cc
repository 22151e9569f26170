// The largest element under each window.
#include <limits>

#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/padded_windows.h"
#include "internal_includes/pooling.h"
#include "kernels/elementwise.h"

using kernels::window;

namespace {

// Size and stride come as shapes of four axes, of which only height and width, axes 1 and 2, are
// read.
window window_of(Shape4 const& size, Shape4 const& stride) {
  return {size.dim(1), size.dim(2), stride.dim(1), stride.dim(2)};
}
// The result may have fewer images or channels than the input, but not more, as there would be
// nothing to read for them. Strides of 0 would never move the window.
bool fits(Tensor const& out, Tensor const& in, window const& k) {
  coords const to = view_of(out).size, from = view_of(in).size;
  return k.stride_h >= 1 && k.stride_w >= 1 && to[0] <= from[0] && to[3] <= from[3];
}

// As an object, which the compiler sees through, unlike a pointer.
constexpr auto larger = [](auto a, auto b) { return kernels::maximum_of(a, b); };

int in_reals(values const& out, values const& in, window const& k) {
  // Starts from the lowest finite float, since numeric_limits::min() is the smallest positive one
  // and would hide negative elements. The last function leaves the maximum as it is.
  pool_in_reals(out, in, k, -std::numeric_limits<float>::max(), larger, [](float x, uint32_t) { return x; });
  return 0;
}

// Whether the vector unit pools such windows, into codes whose steps are so many times smaller.
bool knows(window const& k, kernels::layout const& order, float ratio) {
  static constexpr UnitWindow known[] = {
      {2, 2, UnitWindow::all}, {3, 2, UnitWindow::all}, {5, 2, UnitWindow::tall_bytes}};
  // Windows that move by one element may be of any height, but at most 31 wide, and only over
  // bytes.
  bool const neighbours = k.stride_h == 1 && k.stride_w == 1 && k.width <= 31 && order.bytes == 1;
  return ratio >= 1 / 256.0f && ratio < 64 &&
         (neighbours || std::ranges::any_of(known, [&](UnitWindow const& w) { return w.serves(k, order); }));
}

// With equal encodings the codes are compared directly, whatever the window. Otherwise the unit
// pools if it knows the window and the ratio, and floats are the way out for the rest.
int quantized(LayoutTensor& out, LayoutTensor const& in, window const& k) {
  if (!fits(out, in, k)) return status::error;
  kernels::view const to = view_of(out), from = view_of(in);
  bool const alike = out.interface()->compare_equal(*in.interface());
  if (!alike && !knows(k, from.order, ratio_of_steps(in, out))) return in_reals(out, in, k);
  // Writes codes that still have the input's encoding, so `reencode` must follow. With steps of
  // 0.5 and 0.25 and zeros of 0 and 10, a largest code of 6 becomes 3 / 0.25 + 10 = 22. Changing
  // only the winners gives the same maximum, as the order of codes is kept.
  max_pool(to, from, k);
  if (!alike) reencode(out, in);
  return 0;
}

}  // namespace

template <bool Same, class T>
int maxpool_impl(T& out, T const& in, Shape4 const& size, Shape4 const& stride) {
  // Only windows that lie within the image are pooled here; the rules turn "MaxPool_same" into
  // padding and a valid pooling.
  static_assert(!Same);
  window const k = window_of(size, stride);
  return fits(out, in, k) ? in_reals(out, in, k) : status::error;
}
template <class T> int maxpool_opt(T& out, T const& in, Shape4 const& size, Shape4 const& stride) {
  return quantized(out, in, window_of(size, stride));
}

void maxpool_ops() {
  using namespace cls;
  Cost const cost = {by_window, 1};
  char const *const name = "MaxPool_valid", *const in_vtcm = "MaxPool_valid.tcm";
  op<maxpool_impl<false, Tensor>>(name);
  op<maxpool_impl<false, PlainFloat>>(name, cost);
  // The same function serves both memories, but under a name of its own in fast memory, which the
  // rules choose.
  each_pair<OutIn<QUint8Crouton, QUint8Crouton_TCM>, OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>>(
      [&]<class Main, class Vtcm>() {
        op<maxpool_opt<Main>>(name, cost, uses_zel);
        op<maxpool_opt<Vtcm>>(in_vtcm, cost, uses_zel);
      });
  op<maxpool_opt<QUint16Crouton>>(name, cost, uses_zel);
  op<maxpool_opt<QUint16Crouton_TCM>>(in_vtcm, DEFAULT, uses_zel);
}

namespace rules {

void maxpool_rules() {
  Tree const pool = Op("MaxPool_valid", "In", "Window", "Stride");

  // What is padded never is the largest: it has the lowest code, or number.
  Int const lowest_code = [in = Ref("In")](Context c) {
    // For unsigned bytes this is 0.
    return int32_t(codes_of(c.outdef(in(c)).dtype).least);
  };
  // Floats are padded with the number, all other types with a code, so the scalar differs in type
  // too.
  Tree const lowest =
      SELECT(has_type("In", {Float32, Float16}), gen_ConstScalar_f32(-std::numeric_limits<float>::max()),
             gen_ConstScalar_i32(lowest_code));
  // Padding keeps the type and encoding of the input, so that the lowest code still means the
  // lowest number.
  auto const padded = [&](Tree before, Tree total) {
    return typed("In",
                 shaped(total, Op("SlicePad_shape", "In", before, gen_Shape(0, 0, 0, 0), total, lowest)));
  };
  rule(1000, Op("TKA_PoolMax2d", "In", "filter_size", "stride", "pads"),
       reads_padding("pads", "filter_size", "stride"),
       Op("MaxPool_valid", padded(pad_before_for_tka("In", "pads"), pad_total_for_tka("In", "pads")),
          reshape_hw_to_4d("filter_size"), reshape_hw_to_4d("stride")));
  rule(2001, Op("MaxPool_same", "In", "Window", "Stride"), ALWAYS,
       Op("MaxPool_valid",
          padded(pool_same_before("In", "Window", "Stride"), pool_same_padded_size("In", "Window", "Stride")),
          gen_ShapeOf("Window"), gen_ShapeOf("Stride")));
  // Replaces window and stride by constants that have nothing but their shapes. The detour over
  // another name keeps the rule from matching its own result without end; the next rule puts the
  // name back.
  rule(2000, pool, ALWAYS, Op("MaxPool_valid.tmp", "In", gen_ShapeOf("Window"), gen_ShapeOf("Stride")));
  rule(2001, Op("MaxPool_valid.tmp", "In", "Window", "Stride"), ALWAYS, pool);

  // Step sizes that lie too far apart are changed behind the pooling.
  Cond const codes = DTYPE("In") == DTYPE("*") && has_unsigned_codes("*");
  Real const ratio = STEPSIZE("In") / STEPSIZE("*");
  // Input steps of 1 and result steps of 0.01 have a ratio of 100, which `knows` refuses. Pooled
  // in the input's type the ratio is 1, so the rule doesn't match again. 63.99 stays a little
  // below the limit of 64 there.
  rule(2001, pool, codes && (ratio < 1 / 256.0f || ratio > 63.99f), typed("In", pool));

  Cond const cuts = DTYPE("*") != Float16;  // halves are pooled where floats are, and stay whole like them
  split(2003, pool, 0, 1, {"In"}, cuts);
  split(2004, pool, 3, 256, {"In"}, cuts);
  // Windows reach over the cuts, so the input's slices overlap. With a height of 3 and a stride of
  // 2, rows 8 to 15 of the result need rows 16 to 32 of the input.
  split(2005, pool, 1, TILE_HEIGHT,
        {{"In", AUTOSPLIT_SLICE("In", pool_split_start_valid("I", "In", "Window", "Stride"),
                                pool_split_size_valid("I", "In", "Window", "Stride"))}},
        cuts);

  // Without a window only the stride is left. A stride in rows only comes behind the pooling. "Decimate" goes
  // to the end of an image: a result that ends before it, or beyond, is left to the pooling.
  Size const height = DIM("Window", 1), width = DIM("Window", 2);
  // An image of 10 rows has 8 places for a window of 3.
  Size const rows = DIM("In", 1) - height + 1, columns = DIM("In", 2) - width + 1;  // where windows can begin
  auto const goes_to_the_end = [](int axis, Size const& places) {
    // Rounded up: 8 places with a stride of 2 give 4 rows, which begin at 0, 2, 4 and 6.
    return DIM("*", axis) == (places + DIM("Stride", axis) - 1) / DIM("Stride", axis);
  };
  // Images and channels must agree as well, since a pooling may have fewer of them than its input.
  Cond const decimates = goes_to_the_end(1, rows) && goes_to_the_end(2, columns) &&
                         DIM("*", 0) == DIM("In", 0) && DIM("*", 3) == DIM("In", 3);
  Cond const single = height == 1 && width == 1, strided = DIM("Stride", 1) > 1 || DIM("Stride", 2) > 1;
  // The largest of one element is the element itself.
  rule(4000, pool, single && strided && decimates, Op("Decimate", "In", "Stride"));
  Tree const every_row = Op("MaxPool_valid", "In", "Window", gen_Shape(1, 1, 1, 1));
  // Pools at every place first, then drops every other row. Strides of 1 make it a window that
  // `knows` accepts for bytes up to 31 wide. The result in between has to be given its shape, as
  // it is larger than that of the pooling replaced.
  rule(4000, pool, height == width && !single && DIM("Stride", 2) == 1 && DIM("Stride", 1) == 2 && decimates,
       Op("Decimate", shaped(gen_Shape(DIM("In", 0), rows, columns, DIM("In", 3)), every_row), "Stride"));

  runs_on_croutons_in_vtcm({.op = pool, .data = {"In"}, .name = "MaxPool_valid.tcm"});
  // Does the same for poolings that have been moved to fast memory already.
  rule(4011, Op("MaxPool_valid.tcm", "In", "Window", "Stride"), single && strided && decimates,
       Op("Decimate.tcm", "In", "Stride"));
}

}  // namespace rules
