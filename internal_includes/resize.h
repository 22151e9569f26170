// What resizes in pieces share: tables that say how an axis of a piece lies over the input, and the rules
// that cut such ops. The way through real numbers is in resize_in_reals.h.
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
// differs by more than codes show.
using ResizeKernel = void(kernels::view const& out, kernels::view const& in, kernels::resize_axis const& rows,
                          kernels::resize_axis const& columns);
int resize_codes(LayoutTensor& out, LayoutTensor const& in, Tensor const& rows, Tensor const& columns,
                 ResizeKernel);
int resize_codes(kernels::view const& out, kernels::view const& in, Tensor const& rows, Tensor const& columns,
                 ResizeKernel);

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
