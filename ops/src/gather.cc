// Elements that are chosen by numbers: slices along an axis, and rows of a table with keys.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/flat_operands.h"

namespace {

// Stored with the graph. All but the first are in bytes or steps through flat tensors.
struct GatherParams {
  // The order of these fields is the stored format: gather_params_const casts the struct to six
  // integers, and gather_u8_impl reads them back into it.
  int32_t indices, slice, outer_steps, in_step, out_step, long_slices;

  bool describes(Tensor const& out, Tensor const& in, Tensor const& idx) const {
    // A positive slice makes the remainder and the later division valid, and the remainder of 0
    // means that a step holds whole slices.
    if (indices <= 0 || slice <= 0 || outer_steps <= 0 || in_step <= 0 || in_step % slice != 0) return false;
    // Two 32-bit factors cannot overflow 64 bits. An out_step that was capped when the parameters
    // were made then differs from this product and is refused.
    int64_t const per_step = int64_t(indices) * slice;
    return out_step == per_step && size_t(indices) <= idx.total_storage_elements() &&
           uint64_t(outer_steps) * uint64_t(in_step) == in.total_storage_elements() &&
           uint64_t(outer_steps) * uint64_t(per_step) == out.total_storage_elements();
  }
};

}  // namespace

template <class Out, class In, class Idx>
int gather_u8_impl(Out& out, In const& in, cls::Int32 const&, Idx const& idx, cls::Int32 const& params) {
  GatherParams p;
  // Comes before the check of the parameters, since describes refuses a count of 0, which an empty
  // output may well have.
  if (empty(view_of(out))) return 0;
  if (!record(params, p) || !p.describes(out, in, idx)) return status::error;
  // In a damaged network the output may lie over the indices: each is checked when it is used.
  std::span const indices(static_cast<int32_t const*>(idx.raw_data()), size_t(p.indices));
  int32_t const slices = p.in_step / p.slice;
  auto const* from = static_cast<uint8_t const*>(in.raw_data());
  auto* to = static_cast<uint8_t*>(out.raw_data());
  // With an input of 2x3x4 gathered along its middle axis, slice is 4 and in_step 12: index 2
  // copies from byte 8 of each step. The output pointer just runs on, as slices are written
  // without gaps.
  for (int32_t step = 0; step < p.outer_steps; ++step, from += p.in_step)
    for (int32_t const i : indices) {
      // Negative indices are an error and do not count from the end. What was copied before the
      // bad index stays in the output.
      if (i < 0 || i >= slices) return status::error;
      to = std::copy_n(from + size_t(i) * p.slice, p.slice, to);
    }
  return 0;
}

// For each of the wanted keys its row of values, or bytes of zero, and whether it was there. The keys are
// sorted.
template <class Tdef>
int hashtable_lookup(ConcreteTensor<Tdef>& out, cls::QuantUint8& hits, cls::Int32 const& wanted,
                     cls::Int32 const& keys, ConcreteTensor<Tdef> const& values) {
  size_t const n = wanted.dim(3), n_keys = keys.dim(3);
  if (n == 0) return 0;
  // Computed in double, so that large dimensions cannot wrap around and slip past the size checks.
  double const row_bytes =
      double(values.dim(1)) * values.dim(2) * values.dim(3) * values.interface()->element_size();
  auto const holds = [](Tensor const& t, double bytes) { return double(t.total_storage_bytes()) >= bytes; };
  if (!holds(out, n * row_bytes) || !holds(hits, n) || !holds(values, n_keys * row_bytes) ||
      !holds(wanted, n * sizeof(int32_t)) || !holds(keys, n_keys * sizeof(int32_t)))
    return status::error;
  // n is at least 1 here, so the check of `out` has already bounded row_bytes by a real tensor's
  // size.
  size_t const row = size_t(row_bytes);
  uint8_t hit, miss;
  // The flags are the numbers 1 and 0 in the encoding of `hits`, which need not be the codes 1 and
  // 0.
  hits.interface()->write_float(&hit, 1);
  hits.interface()->write_float(&miss, 0);

  std::optional<kernels::tabulated> recoded;  // where the rows have another encoding
  if (values.interface()->element_size() == 1 && !out.interface()->compare_equal(*values.interface()))
    recoded = pelk::table_of(*out.interface(), std::identity(), *values.interface());

  std::span const sorted(static_cast<int32_t const*>(keys.raw_data()), n_keys);
  for (size_t i = 0; i < n; ++i) {
    int32_t const key = static_cast<int32_t const*>(wanted.raw_data())[i];
    // Finds the first key not less than the wanted one, so the first of equal keys wins. Among
    // keys 2, 5, 9, a wanted 5 gives row 1; a wanted 6 stops at 9 and is a miss.
    auto const at = std::ranges::lower_bound(sorted, key);
    bool const found = at != sorted.end() && *at == key;
    auto* const to = static_cast<uint8_t*>(out.raw_data()) + i * row;
    // For a key beyond the last, this points just behind the checked rows; it is read only after a
    // hit.
    auto const* const from = static_cast<uint8_t const*>(values.raw_data()) + (at - sorted.begin()) * row;
    if (!found)
      std::memset(to, 0, row);
    else if (recoded)
      kernels::run(*recoded, row, to, from);
    else
      std::memmove(to, from, row);  // a damaged graph may let its tensors overlap
    static_cast<uint8_t*>(hits.raw_data())[i] = found ? hit : miss;
  }
  return 0;
}

void gather_ops() {
  using namespace cls;
  op<gather_u8_impl<QuantUint8, QuantUint8, Int32>>("Gather", DEFAULT, uses_zel);
  op<gather_u8_impl<QuantUint8_TCM, QuantUint8_TCM, Int32>>("Gather", DEFAULT, uses_zel);
  op<gather_u8_impl<QuantUint8_TCM, QuantUint8, Int32_TCM>>("Gather", DEFAULT, uses_zel);
  op<hashtable_lookup<Tdefs::PlainFloat>>("Hashtable_lookup", SNAIL);
  op<hashtable_lookup<Tdefs::Int32>>("Hashtable_lookup", SNAIL);
  op<hashtable_lookup<Tdefs::QuantUint8>>("Hashtable_lookup", SNAIL);
}

namespace rules {

namespace {

// The axes of a shape from the first on that is not 1.
int apparent_rank(QuickShape const& s) {
  // A shape of 1x1x5x3 gives 2, and one of nothing but ones gives 0.
  uint32_t leading = 0;
  while (leading < s.rank && s.dims[leading] == 1) ++leading;
  return int(s.rank - leading);
}

OpRef gather_params_const(Replacement& r, OpDef const& as, OpRef in, int axis, OpRef idx) {
  QuickShape const data = QuickShape::of(r.outdef(in)), indices = QuickShape::of(r.outdef(idx));
  if (axis > 3) log_line("tarsine/ops/src/gather:117:Gather does not support axis dim > 3");
  // An axis of -1 on data of rank 4 becomes 3. Whatever is still outside 0 to 3 throws, whereas
  // the rank messages below only log and let the work go on.
  if (axis < 0) axis += int(data.rank);
  if (axis < 0 || axis > 3) throw std::range_error("no such axis to gather along");
  int const index_rank = apparent_rank(indices), span = std::max(4 - axis, apparent_rank(data));
  if (index_rank > 4)
    log_line("tarsine/ops/src/gather:133:Index apparent rank is too high! %d\n", index_rank);
  if (index_rank + span > 5)
    log_line("tarsine/ops/src/gather:138:Can't gather into an output with rank > 4!");

  // The cap after each factor keeps the next product within 64 bits. An empty range gives 1, as
  // for the slice behind axis 3.
  auto const product = [](QuickShape const& s, int from, int to) {
    uint64_t n = 1;
    for (int i = from; i < to; ++i) n = std::min<uint64_t>(n * s.dims[i], INT32_MAX);  // no tensor has more
    return int32_t(n);
  };
  // Data of 1x2x3x4 with axis 2 and 5 indices gives a slice of 4, 2 outer steps, an in_step of 12
  // and an out_step of 20.
  int32_t const n = product(indices, 0, int(indices.rank)), slice = product(data, axis + 1, 4);
  GatherParams const p = {.indices = n,
                          .slice = slice,
                          .outer_steps = product(data, 0, axis),
                          .in_step = product(data, axis, 4),
                          .out_step = int32_t(std::min<int64_t>(int64_t(n) * slice, INT32_MAX)),
                          .long_slices = slice > 127};
  return r.graph.gen_Const_int32_vec(as, std::bit_cast<std::array<int32_t, 6>>(p));
}

}  // namespace

void gather_rules() {
  Tree const gather = Op("Gather", "In", "Axis", "Idx");
  // The axis moves in front of the indices and becomes a constant array of one element.
  rule(1000, Op("TKA_Gather", "In", "Idx", "Axis"), ALWAYS,
       Op("Gather", "In", gen_ConstArr_i32(CONST_INT("Axis", 0), 1), "Idx"));
  reads_flat(2006, gather, {"In"});
  fixed_encoding({"TKA_Gather", "Gather"});
  requantize_behind(gather);

  reads_flat(2006, Op("Hashtable_lookup", "Wanted", "Keys", "Values"), {"Values"}, DTYPE("Values") == QUint8);

  // Either the data or the indices come out of VTCM.
  VtcmForm form = {.op = gather, .data = {"In"}, .name = "Gather.tcm", .by = {"Gather"}, .operands = flats};
  push_out(4020, form);
  // The same form is used again with the indices as its data. The condition leaves out a gather
  // whose input is itself a move out of VTCM.
  form.data = {"Idx"};
  form.when =
      PRED([](Context c, OpRef in) { return without_package(c.opdef(in).name) != flats.out_of; }, "In");
  push_out(4020, form);

  Tree const params = CALL(gather_params_const, "In", CONST_INT("Axis", 0), "Idx");
  // Both names end as Gather with a fifth operand, the parameters that gather_u8_impl needs to
  // run.
  for (char const* const name : {"Gather", "Gather.tcm"})
    rule(4100, Op(name, "In", "Axis", "Idx"), ALWAYS, Op("Gather", "In", "Axis", "Idx", params));
}

}  // namespace rules
