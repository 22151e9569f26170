// The mean of the elements under each window. What lies outside the image does not count, unless it was
// padded before.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/padded_windows.h"
#include "internal_includes/pooling.h"

using kernels::scaling, kernels::window;

namespace {

// Where a window lies outside the image, it is 0. Many pixels are added up as doubles.
int mean_in_reals(values const& out, values const& in, window const& k) {
  // The divisor is the number of pixels found inside, not the area of the window: a 3x3 window
  // with four pixels inside divides by 4. Without the test for none, 0 / 0 would give NaN.
  pool_in_reals(out, in, k, 0.0, std::plus(),
                [](float sum, uint64_t n) { return n == 0 ? 0 : sum / float(n); });
  return 0;
}

// The image as it would be padded and cut. Nothing is: the windows begin elsewhere, and the image may end
// sooner.
struct View {
  values in;  // its images and channels
  window k;
};
std::optional<View> view_of_padded(Tensor const& out, Tensor const& in, Shape4 const& size,
                                   Shape4 const& stride, Shape4 const& before, Shape4 const& start,
                                   Shape4 const& total) {
  // The cut begins at start - before in the coordinates of the unpadded image, which is negative
  // within the padding in front. With 8 rows, before 1, start 0 and total 10, windows begin at row
  // -1 and the image ends at min(9, 8) = 8. With start 4 and total 2 they begin at row 3, and the
  // image ends at 5.
  coords const to = view_of(out).size, from = view_of(in).size;
  // A step of 0 is taken as 1, here and for rows and columns below.
  uint32_t const every = std::max<uint32_t>(stride.dim(3), 1);
  auto const first = [&](int axis) { return int64_t(start.dim(axis)) - before.dim(axis); };
  auto const end = [&](int axis) {
    return uint32_t(std::clamp<int64_t>(first(axis) + total.dim(axis), 0, from[axis]));
  };
  // Images and channels cannot be padded, so all that the output asks for must exist in the input.
  // The test for no channels comes before to[3] - 1, which would wrap. Rows and columns may begin
  // outside, but their beginnings must fit the 32 bits of the window.
  bool const sound = first(0) >= 0 && first(3) >= 0 && uint64_t(first(0)) + to[0] <= from[0] &&
                     (to[3] == 0 || uint64_t(first(3)) + uint64_t(to[3] - 1) * every < from[3]) &&
                     std::abs(first(1)) <= INT32_MAX && std::abs(first(2)) <= INT32_MAX;
  if (!sound) return std::nullopt;
  // The part keeps the rows and columns in front of the cut; the last two numbers of the window
  // skip them.
  return View{part(in, {uint32_t(first(0)), 0, 0, uint32_t(first(3))}, {to[0], end(1), end(2), to[3]},
                   {1, 1, 1, every}),
              {size.dim(1), size.dim(2), std::max<uint32_t>(stride.dim(1), 1),
               std::max<uint32_t>(stride.dim(2), 1), int32_t(first(1)), int32_t(first(2))}};
}

// How the vector unit scales the sum of a window.
struct Scaled {
  scaling factor;
  uint32_t pixels;  // that it counts with
};

// The square windows that it scales in a way of their own.
struct UnitMean {
  UnitWindow window;
  uint32_t least_padding, most_padding;  // columns in front of the image
  float most_ratio;                      // of the steps
  uint32_t pixels;
  scaling (*factor)(float);
};
// The pixels here are not the area of the window: 3x3 counts with 4. So they travel with the
// factor in Scaled, and must not be worked out again from the window.
constexpr UnitMean square_windows[] = {
    {{3, 1, UnitWindow::all}, 1, 3, 32, 4, scaling::of_small_window},
    {{3, 2, UnitWindow::all}, 0, 0, 32, 4, scaling::of_small_window},
    {{2, 2, UnitWindow::tall_bytes | UnitWindow::words}, 0, 0, 32, 4, scaling::of_small_window},
    {{5, 1, UnitWindow::tall_bytes}, 2, 2, 36, 9, scaling::of_5x5_window},
    {{5, 2, UnitWindow::tall_bytes}, 1, 2, 36, 9, scaling::of_5x5_window}};

// Nothing for windows that it doesn't know: those are left to real numbers.
std::optional<Scaled> scaled(kernels::view const& in, window const& k, coords const& out, float ratio) {
  // A window that begins inside the image has a positive left, which wraps to a huge number here:
  // 2 becomes 4294967294. It then fails both the limits of the table and the test for 0 below.
  uint32_t const padding = uint32_t(-k.left), n = k.height * k.width;
  // The table goes first, so a 2x2 window with steps of 2 uses its own row if the order and the
  // ratio allow it, and only otherwise counts as adjoining. For 3x3 the ratio must be at least 4 /
  // 256 and below 32.
  for (UnitMean const& w : square_windows)
    if (w.window.serves(k, in.order) && padding >= w.least_padding && padding <= w.most_padding &&
        ratio >= float(w.pixels) / 256 && ratio < w.most_ratio)
      return Scaled{w.factor(ratio / float(w.pixels)), w.pixels};

  // The last window must end within the columns: 4 windows of width 3 at steps of 2 need 3 * 2 + 3
  // = 9. The output must have a column, or out[2] - 1 would wrap; the caller returns early for an
  // empty one.
  bool const inside = padding == 0 && uint64_t(out[2] - 1) * k.stride_w + k.width <= in.size[2];
  if (inside && out[2] == 1 && n > 0)
    return Scaled{in.order.bytes == 2 ? scaling::of_sum<uint16_t>(ratio / float(n), n)
                                      : scaling::of_sum<uint8_t>(ratio / float(n), n),
                  n};
  // Windows that neither overlap nor leave gaps, such as 4x4 at steps of 4.
  bool const adjoining = k.height == k.stride_h && k.width == k.stride_w && n > 1;
  if (inside && adjoining && in.order != kernels::wide_8)
    return Scaled{scaling::of_adjoining_windows(ratio / float(n), n), n};
  return std::nullopt;
}

int quantized(LayoutTensor& out, LayoutTensor const& in, std::optional<View> const& v) {
  if (!v) return status::error;
  coords const to = view_of(out).size;
  // Has to come before scaled(), which counts on at least one column.
  if (empty(view_of(out))) return 0;
  auto const s = scaled(v->in.at, v->k, to, ratio_of_steps(in, out));
  if (!s) return mean_in_reals(out, v->in, v->k);
  average_pool(view_of(out), v->in.at, v->k, {s->factor, in.interface_offset(), out.interface_offset()},
               s->pixels);
  return 0;
}

}  // namespace

template <bool Same, class T>
int avgpool_impl(T& out, T const& in, Shape4 const& size, Shape4 const& stride) {
  coords const to = view_of(out).size, from = view_of(in).size;
  auto const before = [&](int axis) {
    // Half the window lies in front, rounded down: 3 gives -1, 5 gives -2 and 2 gives 0. A size of
    // 0 is caught first, since 0 - 1 would wrap.
    return Same && size.dim(axis) ? -int32_t((size.dim(axis) - 1) / 2) : 0;
  };
  window const k = {size.dim(1), size.dim(2), stride.dim(1), stride.dim(2), before(1), before(2)};
  // Each image and channel of the output is read from its counterpart in the input. Rows and
  // columns need no such test, as a window outside the image gives 0.
  if (to[0] > from[0] || to[3] > from[3]) return status::error;
  return mean_in_reals(out, in, k);
}

template <class T>
int avgpool_pad_ref_impl(T& out, T const& in, Shape4 const& size, Shape4 const& stride, Shape4 const& before,
                         Shape4 const& start, Shape4 const& total) {
  // The same view as for the quantized op, but worked out in real numbers for every window.
  auto const v = view_of_padded(out, in, size, stride, before, start, total);
  return v ? mean_in_reals(out, v->in, v->k) : status::error;
}
template <class T>
int avgpool_pad_impl(T& out, T const& in, Shape4 const& size, Shape4 const& stride, Shape4 const& before,
                     Shape4 const& start, Shape4 const& total) {
  return quantized(out, in, view_of_padded(out, in, size, stride, before, start, total));
}

int avgpool_weight_fill(Tensor& out, Tensor const&) {
  // The output stands in as its own operand, because the function ignores what it gets. The input
  // is never read either: the rules pass the window just to have one.
  return pointwise(
      out, [](float) { return 1.0f; }, out);
}

void avgpool_ops() {
  using namespace cls;
  Cost const cost = {by_window, 1};
  op<avgpool_impl<true, Tensor>>("AvgPool_same");
  op<avgpool_impl<false, Tensor>>("AvgPool_valid");
  op<avgpool_impl<true, PlainFloat>>("AvgPool_same", SNAIL);
  op<avgpool_impl<false, PlainFloat>>("AvgPool_valid", SNAIL);
  op<avgpool_pad_ref_impl<Tensor>>("AvgPool_with_pad");
  // The quantized form is registered for both memories, with a name of its own for VTCM that the
  // last rule below asks for.
  each_pair<OutIn<QUint8Crouton, QUint8Crouton_TCM>, OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>,
            OutIn<QUint16Crouton, QUint16Crouton_TCM>>([&]<class Main, class Vtcm>() {
    op<avgpool_pad_impl<Main>>("AvgPool_with_pad", cost, uses_zel);
    op<avgpool_pad_impl<Vtcm>>("AvgPool_with_pad.tcm", cost, uses_zel);
  });
  op<avgpool_weight_fill>("AvgPool_Weight_Fill");
}

namespace rules {

namespace {

// The form with four operands, which the rules on pieces and the final lowering match. A pool with
// three gets its count_pad from rule 2000 first.
Tree const pool = Op("AvgPool_valid", "In", "Window", "Stride", "count_pad");
Size const height = DIM("Window", 1), width = DIM("Window", 2);
Int const counts_padding = CONST_INT("count_pad", 0);

// Padding that does not count has an op of its own: it must not become one with padding that does.
Tree left_out(Tree before, Tree size) {
  // Starts as the whole padded image: start 0 and the full size as total. Cuts narrow these two
  // later, while "In" and "before" stay as they are.
  return typed("In", shaped(size, Op("AvgPool_valid.pad", "In", before, gen_Shape(0, 0, 0, 0), size)));
}

void client_op() {
  Tree const named = Op("TKA_PoolAvg2d", "In", "window", "stride", "pads", "count_pad");
  Tree const padded_size = pad_total_for_tka("In", "pads"), before = pad_before_for_tka("In", "pads");
  Tree const padded = typed("In", shaped(padded_size, Op("Pad_shape", "In", before, padded_size)));
  Tree const window = reshape_hw_to_4d("window"), stride = reshape_hw_to_4d("stride");
  // A pooling that pads nothing has nothing to leave out.
  Tree const counts = SELECT(any_pad_positive("pads"), "count_pad", gen_ConstScalar_i32(1));
  // Either way the pool itself becomes a valid one, with the padding as an op in front of it.
  // Whether that padding counts depends on which of the two ops it is.
  rule(1000, named, reads_padding("pads", "window", "stride"),
       Op("AvgPool_valid", SELECT(counts_padding == 0, left_out(before, padded_size), padded), window, stride,
          counts));

  // Some are convolutions with weights of 1, where no window reaches beyond what is padded.
  auto const is = [](char const* pair, int32_t n) {
    return CONST_INT(pair, 0) == n && CONST_INT(pair, 1) == n;
  };
  Size const rows = CONST_INT("window", 0), columns = CONST_INT("window", 1);
  // The sum over weights of 1 is scaled by one over the area, the same for each channel: 1/9 for
  // 3x3.
  Tree const mean = gen_ConstArr_f32(1.0f / FLOAT(rows * columns), DIM("In", 3));
  auto const ones = [](Tree shape) {
    // With zero at 128 and a step of 1/32, a weight of 1 is the code 128 + 32 = 160, so it is held
    // exactly.
    return shaped(shape, encoded(QUint8, 128, 1 / 32.0f, Op("AvgPool_Weight_Fill", "window")));
  };
  Tree const no_bias = gen_ConstArr_f32(0.0f, DIM("In", 3)), once = gen_ConstScalar_i32(1);
  Cond const inside = ends_inside("In", "pads", "window", "stride");
  Cond const codes = has_unsigned_codes("*");
  auto const convolution = [&](char const* op, Tree weights) {
    return Op(op, "In", weights, no_bias, reshape_hw_to_4d("stride"), "pads", once, gen_ConstArr_i32(1, 2),
              mean);
  };
  rule(999, named,
       is("window", 2) && is("stride", 2) && codes && inside && DIM("*", 3) == 1 && counts_padding == 1,
       convolution("TKA_Conv_w_scale", ones(gen_Shape(rows, columns, 1, 1))));
  // A convolution scales all windows alike, so it can stand in only if padding counts or there is
  // none. Otherwise a 3x3 window with four pixels inside would need 1/4, not 1/9.
  rule(999, named,
       codes && inside && DIM("*", 3) > 1 && DIM("*", 1) > 1 && DIM("*", 2) > 1 &&
           (counts_padding == 1 || !any_pad_positive("pads")) &&
           (is("window", 3) || is("window", 5) || is("window", 16)) && (is("stride", 1) || is("stride", 2)),
       convolution("TKA_DepthwiseConv_w_scale", ones(gen_Shape(rows, columns, DIM("In", 3), 1))));
  needs_zero(999, named, "In", counts_padding == 1 && any_pad_positive("pads"));
}

void named_forms() {
  rule(2000, Op("AvgPool_valid", "In", "Window", "Stride"), ALWAYS,
       Op("AvgPool_valid", "In", "Window", "Stride", gen_ConstScalar_i32(1)));
  Tree const padded_size = pool_same_padded_size("In", "Window", "Stride");
  // Padding of this kind never counts, so it must go through left_out() and not through a real
  // pad, whose zeros would lower the mean at the edges.
  rule(2001, Op("AvgPool_same", "In", "Window", "Stride"), ALWAYS,
       Op("AvgPool_valid", left_out(pool_same_before("In", "Window", "Stride"), padded_size), "Window",
          "Stride", gen_ConstScalar_i32(0)));

  // The mean of one pixel is the pixel itself, so at most its encoding changes.
  rule(2001, pool,
       height == 1 && width == 1 && DIM("Stride", 1) == 1 && DIM("Stride", 2) == 1 && same_shape("In", "*"),
       Op("Requantize", "In"));
}

// It is never made, but where a piece has none.
void padding_that_does_not_count() {
  Tree const padded = Op("AvgPool_valid.pad", "In", "before", "start", "total");
  moves_numbers({"AvgPool_valid.pad"});
  // A piece's slice of the padding is merged into its start and total, so nothing has to be padded
  // as a whole. "before" still refers to the full image, which keeps the coordinates of all pieces
  // the same.
  rule(2016, Op("Slice_shape", padded, "Start", "Size"), ALWAYS,
       Op("AvgPool_valid.pad", "In", "before", split_merge_start("start", "Start"), gen_ShapeOf("*")));
  // With before 1 and 16 rows in the input, the image fills rows 1 to 16 of the padded one. A
  // piece with start 8 and total 8 ends at 16, not above 17, so it lies inside; start 0 reaches
  // the padding in front, and start 10 with total 8 that behind.
  auto const reaches_outside = [](int axis) {
    return DIM("start", axis) < DIM("before", axis) ||
           DIM("start", axis) + DIM("total", axis) > DIM("before", axis) + DIM("In", axis);
  };
  // Must be tried before the next rule, which turns the padding into real elements that would
  // count in the mean.
  rule(
      2017, Op("AvgPool_valid", padded, "Window", "Stride", "count_pad"),
      reaches_outside(1) || reaches_outside(2),
      Op("AvgPool_with_pad", "In", gen_ShapeOf("Window"), gen_ShapeOf("Stride"), "before", "start", "total"));
  rule(2018, padded, ALWAYS,
       Op("SlicePad_shape", "In", "before", "start", "total", gen_ConstScalar_i32(zero_in("*"))));
}

void pieces() {
  Cond const cuts = DTYPE("*") != Float16;  // halves are pooled where floats are, and stay whole like them
  split(2003, pool, 0, 1, {"In"}, cuts);
  // So many channels that a band of rows fits into VTCM.
  Size const rows = MIN(DIM("*", 1), TILE_HEIGHT),
             read = MIN(DIM("In", 1), (rows - 1) * DIM("Stride", 1) + height);
  auto const band_of = [](char const* x, Size rows) {
    return Resident{x, croutons, {DIM(x, 0), rows, DIM(x, 2), DIM(x, 3)}};
  };
  // This condition tells when to stop halving, unlike those of the splits, which tell when to cut.
  // Hence types that stay whole satisfy it at once.
  halve(2004, pool, 3, {"In"}, !cuts || fits_vtcm({band_of("In", read), band_of("*", rows)}));
  // For an output of a single pixel, where there are no rows to split, only channels.
  split(2005, pool, 3, 256, {"In"}, cuts && DIM("*", 1) == 1 && DIM("*", 2) == 1);
  // Pieces of the input overlap where the window is higher than its step: 8 output rows from row 8
  // on, with height 3 and step 1, read the 10 input rows from 8 to 17.
  split(2008, pool, 1, TILE_HEIGHT,
        {{"In", AUTOSPLIT_SLICE("In", pool_split_start_valid("I", "In", "Window", "Stride"),
                                pool_split_size_valid("I", "In", "Window", "Stride"))}},
        cuts);
}

}  // namespace

void avgpool_rules() {
  // A client's pool becomes a valid one at 999 or 1000, unless it becomes a convolution; the named
  // forms join it at 2000 and 2001. It is cut into pieces from 2003 to 2008, and only then, from
  // 2016 on, does each piece settle whether it touches padding. What is left as a valid pool is
  // lowered at 3001.
  client_op();
  named_forms();
  pieces();
  padding_that_does_not_count();

  Tree const none = gen_Shape(0, 0, 0, 0);
  // No padding and the whole input as total make the view equal to the input. count_pad can be
  // dropped, since padding that doesn't count has been handled by its own op, and any other is
  // part of the input by now.
  rule(3001, pool, ALWAYS,
       Op("AvgPool_with_pad", "In", gen_ShapeOf("Window"), gen_ShapeOf("Stride"), none, none,
          gen_ShapeOf("In")));

  runs_on_croutons_in_vtcm(
      {.op = Op("AvgPool_with_pad", "In", "Window", "Stride", "before", "start", "total"),
       .data = {"In"},
       .name = "AvgPool_with_pad.tcm"});
}

}  // namespace rules
