// What the resizes share: tables that say how an axis of the result, or of a piece of it, lies over the
// input, the rules that cut such ops, and the way through real numbers.
#pragma once
#include "include/op_unit.h"
#include "include/rule.h"
#include "kernels/resize.h"

// Seven words of a constant. Persisted, don't change.
struct AxisTable {
  using Word64 = std::array<uint32_t, 2>;  // the low one first

  uint32_t inputs, outputs;  // pixels
  Word64 step, start;        // of the `axis`
  uint32_t needed;           // of the inputs

  AxisTable() = default;
  AxisTable(uint32_t from, uint32_t to, kernels::resize_axis const& a)
      : inputs(from),
        outputs(to),
        step(std::bit_cast<Word64>(a.step)),
        start(std::bit_cast<Word64>(a.start)),
        needed(uint32_t(std::min<int64_t>(from, std::max<int64_t>(a.position(to - 1) >> 32, 0) + 2))) {}

  kernels::resize_axis axis() const { return {std::bit_cast<int64_t>(start), std::bit_cast<int64_t>(step)}; }
};

// Both tables of an op.
struct ResizeAxes {
  AxisTable rows, columns;

  // Nothing where they do not describe how `out` comes from `in`.
  static std::optional<ResizeAxes> of(kernels::view const& out, kernels::view const& in, Tensor const& rows,
                                      Tensor const& columns) {
    ResizeAxes a;
    if (!record(rows, a.rows) || !record(columns, a.columns)) return std::nullopt;
    bool const fits = out.size == coords{in.size[0], a.rows.outputs, a.columns.outputs, in.size[3]};
    return fits && (empty(out) || !empty(in)) ? std::optional(a) : std::nullopt;
  }
};

// For images of codes: a kernel that gives them the encoding of `in`, and a change to that of `out` where it
// differs. Step sizes that are as close as `tolerance` count as equal.
using ResizeKernel = void(kernels::view const& out, kernels::view const& in, kernels::resize_axis const& rows,
                          kernels::resize_axis const& columns);
int resize_codes(LayoutTensor& out, LayoutTensor const& in, Tensor const& rows, Tensor const& columns,
                 ResizeKernel, float tolerance = 0.005f);
int resize_codes(kernels::view const& out, kernels::view const& in, Tensor const& rows, Tensor const& columns,
                 ResizeKernel);

// How far two neighbours of the result lie apart in the input. Its outermost pixels may be those of the
// input.
inline float pixels_apart(uint32_t inputs, uint32_t outputs, bool ends_meet) {
  bool const meet = ends_meet && outputs > 1;
  return float(inputs - meet) / float(outputs - meet);
}

// Between two input pixels.
struct Place {
  uint32_t before, after;
  float weight;  // of the latter
};
// n channels of the output row from `at` on, as resize_in_reals makes them.
template <class Along, class Blend>
void resize_row(values const& out, values const& in, coords at, uint32_t n, Place y, Along columns,
                Blend blend) {
  float corners[4][256], result[256];
  Place last = {};
  for (; at[2] < out.at.size[2]; ++at[2]) {
    Place const x = columns(at[2]);
    bool const are_known = at[2] > 0 && x.before == last.before && x.after == last.after;
    last = x;
    for (int i = 0; i < 4 && !are_known; ++i)
      read_channels(in, {at[0], i < 2 ? y.before : y.after, i % 2 ? x.after : x.before, at[3]}, n,
                    corners[i]);
    for (uint32_t c = 0; c < n; ++c)
      result[c] = blend(corners[0][c], corners[1][c], corners[2][c], corners[3][c], y.weight, x.weight);
    write_channels(out, at, n, result);
  }
}

// out(p) = blend(upper left, upper right, lower left, lower right, row.weight, column.weight) in real
// numbers, channel by channel, with the places that rows(i) and columns(i) give, all inside the input.
template <class Along, class Blend>
int resize_in_reals(values const& out, values const& in, Along rows, Along columns, Blend blend) {
  constexpr uint32_t most = 256;  // channels at once
  coords const size = out.at.size, from = in.at.size;
  if (size[0] > from[0] || size[3] > from[3] || (empty(in.at) && !empty(out.at))) return status::error;
  for (coords at{}; at[3] < size[3]; at[3] += most)
    for (at[0] = 0; at[0] < size[0]; ++at[0])
      for (at[1] = 0; at[1] < size[1]; ++at[1])
        resize_row(out, in, at, std::min(most, size[3] - at[3]), rows(at[1]), columns, blend);
  return 0;
}

// out(p) = the pixel of the input in row rows(i) and column columns(j), all of which must be inside.
template <class Along> int pick_pixels(values const& out, values const& in, Along rows, Along columns) {
  coords const size = out.at.size, pixel = {1, 1, 1, size[3]};
  if (size[0] > in.at.size[0] || size[3] != in.at.size[3] || (empty(in.at) && !empty(out.at)))
    return status::error;
  kernels::each_coords({size[0], size[1], size[2], 1}, [&](coords c) {
    assign_repeated(part(out, c, pixel), part(in, {c[0], rows(c[1]), columns(c[2]), 0}, pixel));
  });
  return 0;
}

// What an implementation for codes costs, but for those of special steps.
float resize_cost(Cost const&, Op const*);
// ... and one of those, which exist only where is_special(input, rows, columns) holds.
template <class F> float special_resize_cost(Op const* op, F is_special) {
  constexpr float never = 0x1p50f;
  AxisTable rows, columns;
  bool const exists = record(input_of(op, 1), rows) && record(input_of(op, 2), columns) &&
                      is_special(view_of(input_of(op)), rows, columns);
  return exists ? FAST : never;
}

namespace rules {

// num / den input pixels, to the nearest 2^-32.
inline int64_t resize_step(uint64_t num, uint64_t den) { return int64_t(((num << 32) + den / 2) / den); }
OpRef gen_AxisTable(Replacement&, OpDef const& as, AxisTable const&);
AxisTable axis_table_of(Context, OpRef constant);

// A client's resize, by its name without "TKA_", of an operand "In". The second flag may be missing.
void client_resize(std::string const& name);

// Whether the flags "align" and "hpc" are constants of which one at most is set. A resize with both is left
// as it is, and fails.
Cond one_way_to_resize();

// The resize in pieces, along the axis of `table`: each reads what it needs of the `data`, and has a table of
// its own. For that the operand must be a LET over Op("$Const").
void split_resize(int priority, Tree op, int axis, Size size, std::vector<Tag> data, Tag table,
                  Cond when = ALWAYS);
// A resize of "In" in pieces of whole blocks of columns. Each is sent to a thread and waited for, so it has
// some work: it makes or reads 1024 columns of 32 channels.
void split_resize_columns(int priority, Tree op, Cond when = ALWAYS);

}  // namespace rules
