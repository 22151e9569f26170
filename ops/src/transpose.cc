// Tensors whose axes change places.
#include <numeric>

#include "include/log.h"
#include "include/op_unit.h"
#include "internal_includes/gentranspose.h"

// ---- Planning

namespace {

using Records = std::vector<TransposeDim>;

// Axes that are neighbours in both tensors become one; those of size 1 vanish.
void merge_records(Records& all) {
  while (all.size() > 1 && all.back().size == 1) all.pop_back();
  // Runs from the outside in, so the outer neighbour is already merged. Comparing input strides is
  // enough: the records come in the order of the output, which is dense, so their output strides
  // always join. Record 0 stays first even at size 1, because later steps take it for the run of
  // consecutive bytes.
  for (size_t i = all.size() - 1; i-- > 0;) {
    TransposeDim& inner = all[i];
    TransposeDim const& outer = all[i + 1];
    if (i > 0 && inner.size == 1)
      inner = outer;
    else if (uint64_t(inner.size) * inner.in_stride == outer.in_stride)
      inner.size *= outer.size;
    else
      continue;
    all.erase(all.begin() + i + 1);
  }
}

// 0 is left free for a plan that failed. Running a plan only checks that its number lies in this
// range; the records alone determine what is copied.
enum Strategy : uint32_t { copy_all = 1, short_rows, long_rows, bulk_tiles, deinterleave, interleave };

// How the vector unit would best go about it; the order of the records follows from that. 0: not at all.
uint32_t choose_strategy(TransposePlan& plan, uint32_t whole) {
  auto& records = plan.records;
  if (plan.nrec == 1) return copy_all;
  // Records 1 and 2 exist here: the setup refuses plans of two records, and a single one has just
  // returned.
  uint32_t const run = records[0].size, a = records[1].size, b = records[2].size;
  uint32_t const shorter = std::min(a, b);
  bool const power_of_two = std::has_single_bit(run);
  if (plan.nrec == 3 && power_of_two && run <= 64 && shorter >= 2 && shorter <= 4) {
    // The order of the sides settles ties: 2 wins over 4, and 4 over 3. With a = 3 and b = 4 the
    // match is b, hence deinterleave.
    for (uint32_t const side : {2, 4, 3})
      if (a == side || b == side) return a == side ? interleave : deinterleave;
  }
  if (run > 31 || !power_of_two) {
    // True when b > 2 * a, written so that nothing overflows: for a = 3, b = 7 swaps and b = 6
    // does not. Each record carries both its strides, so the swap changes the order of the loops
    // but not the result. The alignment below is that of the record now in place 1.
    if (b / 2 > a || (b / 2 == a && b % 2)) std::swap(records[1], records[2]);
    bool const aligned = records[1].in_stride % 64 == 0 && records[1].out_stride % 64 == 0;
    return run > 256 || aligned ? long_rows : short_rows;
  }
  if (a <= 3) return short_rows;
  auto const used = std::span(records).first(plan.nrec).subspan(2);
  // Looks for the axis that lies right behind the run in the input, since bulk tiles need it as
  // record 2.
  auto const found = std::ranges::find(used, run, &TransposeDim::in_stride);
  TransposeDim& source_row = found == used.end() ? records[2] : *found;
  if (source_row.size <= 3) return short_rows;

  if (plan.nrec == 3) {
    // The outer loop becomes the fourth record, and a loop of one pass over the whole tensor takes
    // its place. Nothing needs swapping here, as source_row can only be record 2.
    records[plan.nrec++] = {plan.outer_count, plan.outer_in_stride, plan.outer_out_stride};
    plan.outer_count = 1;
    plan.outer_bytes = whole;
    plan.outer_in_stride = plan.outer_out_stride = 0;
  } else {
    std::swap(source_row, records[2]);
  }
  if (records[1].out_stride == run && records[2].in_stride == run) return bulk_tiles;
  log_line("tarsine/src/gentranspose:275:failed to set up bulk transpose");
  return 0;
}

}  // namespace

// Axis i of the result is axis map[i] of the input, and dims run from the outermost axis to the
// innermost. outdims may be null; otherwise it needs room for as many entries as dims, and may be
// partly written on failure.
int gentranspose_setup(TransposePlan& plan, uint32_t element_bytes, std::span<uint32_t const> dims,
                       std::span<uint32_t const> map, uint32_t* outdims) {
  // Set ahead of all checks, so that each early return leaves the 0 by which a caller knows a
  // failed plan.
  plan.strategy = 0;
  size_t const n = dims.size();
  if (n < 2 || n > 6 || map.size() != n) {
    log_line("tarsine/src/gentranspose:52:bad ndims");
    return status::error;
  }
  uint64_t whole = element_bytes;
  std::array<uint32_t, 6> strides;
  for (size_t i = n; i-- > 0;) {
    strides[i] = uint32_t(whole);
    whole *= dims[i];
    // Checked after each axis, so the 64-bit product cannot overflow and all strides fit 32 bits.
    if (whole > INT32_MAX) return status::error;
  }

  // A record is size, input stride and output stride, in bytes. The first is the element itself.
  // For bytes of 1x3x4x8 with map 0, 2, 1, 3, merging leaves {8, 1, 1}, {3, 32, 8} and {4, 8, 24}.
  Records records = {{element_bytes, 1, 1}};
  uint32_t out_stride = element_bytes, taken = 0;
  for (size_t i = n; i-- > 0;) {
    uint32_t const axis = map[i];
    // The range is tested first, as it bounds the shift. n different axes below n make a
    // permutation; 0, 2, 2, 3 fails at the second 2.
    if (axis >= n || taken >> axis & 1) {
      log_line("tarsine/src/gentranspose:81:bad dimension map in gentranspose");
      return status::error;
    }
    taken |= 1u << axis;
    if (outdims) outdims[i] = dims[axis];
    records.push_back({dims[axis], strides[axis], out_stride});
    out_stride *= dims[axis];
  }
  merge_records(records);

  plan.outer_count = 1;
  plan.outer_bytes = uint32_t(whole);
  plan.outer_in_stride = plan.outer_out_stride = 0;
  // An outermost axis with equal strides just repeats the same smaller transpose, so it becomes
  // the outer loop. With 2 batches in the example above that is {2, 96, 96}. The record is copied
  // before pop_back destroys it.
  if (TransposeDim const outer = records.back(); records.size() > 1 && outer.in_stride == outer.out_stride) {
    records.pop_back();
    plan.outer_count = outer.size;
    plan.outer_bytes = plan.outer_in_stride = plan.outer_out_stride = outer.in_stride;
  }
  if (records.size() == 2 || records.size() > plan.records.size()) {
    log_line("tarsine/src/gentranspose:149:?? %d rows in gentranspose\n", int(records.size()));
    return status::error;
  }
  plan.nrec = uint32_t(records.size());
  std::ranges::copy(records, plan.records.begin());
  plan.strategy = choose_strategy(plan, uint32_t(whole));
  return plan.strategy ? 0 : status::error;
}

// ---- Running

namespace {

// The loops of a plan that do something, the innermost first: its records, and the outer one.
struct Loops {
  std::array<TransposeDim, 6> all;
  size_t n = 0;

  explicit Loops(TransposePlan const& plan) {
    // Unused places are loops of one pass without a step, so execute_transpose can read all six
    // unconditionally.
    all.fill({1, 0, 0});
    for (size_t i = 0; i < std::min<size_t>(plan.nrec, plan.records.size()); ++i) add(plan.records[i]);
    add({plan.outer_count, plan.outer_in_stride, plan.outer_out_stride});
  }
  std::span<TransposeDim> used() { return std::span(all).first(n); }

 private:
  void add(TransposeDim const& d) {
    // Size 0 is kept, because fits() has to see that there is nothing to copy.
    if (d.size != 1) all[n++] = d;
  }
};

bool is_run(TransposeDim const& d) { return d.in_stride == 1 && d.out_stride == 1; }

}  // namespace

// Checks a stored plan against the real tensors before any pointer is used. In the example of 8, 3
// and 4, the last byte read is 7 + 2 * 32 + 3 * 8 = 95, within 96, and the bytes written grow from
// 1 to 8, 24 and 96.
bool fits(TransposePlan const& plan, uint64_t out_bytes, uint64_t in_bytes) {
  Loops loops(plan);
  uint64_t last_read = 0;
  for (TransposeDim const& d : loops.used()) {
    if (d.size == 0) return out_bytes == 0;
    last_read += uint64_t(d.size - 1) * d.in_stride;
  }
  // The result is dense: what one loop writes is a step of the next.
  uint64_t written = 1;
  for (size_t i = 0; i < loops.n; ++i) {
    // Loops may stand in any order, so the next one is found by its output stride. A gap or an
    // overlap in the result leaves no match.
    auto const next = std::ranges::find(loops.used(), written, &TransposeDim::out_stride);
    if (next == loops.used().end()) return false;
    written *= next->size;
  }
  return written == out_bytes && written <= INT32_MAX && last_read < in_bytes;
}

int execute_transpose(TransposePlan const& plan, void* out, void const* in) {
  if (plan.strategy < copy_all || plan.strategy > interleave) {
    log_line("tarsine/src/gentranspose:322:Bad strategy code %d for execute_transpose\n", int(plan.strategy));
    return status::error;
  }
  // All strategies are one copy between two views, whose elements are as large as the strides allow.
  Loops loops(plan);
  // The unit comes out as 1, 2 or 4 bytes and divides every stride and the run, so the divisions
  // below are exact.
  uint32_t unit = std::gcd(4u, plan.records[0].size);
  for (TransposeDim const& d : loops.used())
    unit = std::gcd(unit, is_run(d) ? d.size : std::gcd(d.in_stride, d.out_stride));

  using namespace kernels;
  layout const bytes = {unit, {flat_bits, flat_bits, flat_bits, flat_bits}, {}};
  // Each view takes its one block through the address of these pointers, so setting them in the
  // loops below moves both views.
  void *to_data = out, *from_data = const_cast<void*>(in);
  view to = {&to_data, bytes, {1, 1, 1, 1}}, from = {&from_data, bytes, {1, 1, 1, 1}};
  int axis = 4;
  for (TransposeDim d : std::span(loops.all).first<4>()) {
    // The run turns into units side by side: 8 bytes at unit 4 are 2 elements of step 1. A run of
    // just one unit becomes size 1 and needs no axis.
    if (is_run(d)) d = {d.size / unit, unit, unit};
    if (d.size == 1) continue;
    --axis;
    to.size[axis] = from.size[axis] = d.size;
    to.order.step[axis] = d.out_stride / unit;
    from.order.step[axis] = d.in_stride / unit;
  }
  auto const [inner, outer] = std::pair(loops.all[4], loops.all[5]);  // views have four axes
  // With four loops or fewer both sizes are 1, and a single copy does it all.
  for (uint32_t i = 0; i < outer.size; ++i)
    for (uint32_t j = 0; j < inner.size; ++j) {
      to_data = static_cast<char*>(out) + size_t(i) * outer.out_stride + size_t(j) * inner.out_stride;
      from_data = const_cast<char*>(static_cast<char const*>(in)) + size_t(i) * outer.in_stride +
                  size_t(j) * inner.in_stride;
      copy(to, from);
    }
  return 0;
}

// ---- Ops

// The codes of `out` are still those of another tensor.
static int convert_in_place(Tensor& out, Interface const& codes) {
  // With equal encodings the moved bytes are already right. Otherwise each element is read by
  // `codes` and written back in the encoding of `out`.
  if (out.interface()->compare_equal(codes)) return 0;
  return pointwise(out, std::identity(), values(view_of(out), &codes));
}

// Rules make it for what is then reshaped, so the result may have another encoding.
template <class T> int transpose_impl(T& out, T const& in, Tensor const& stored, Tensor const&) {
  auto const bytes = [](Tensor const& t) { return count(view_of(t)) * view_of(t).order.bytes; };
  TransposePlan plan;
  // The order matters: the plan has no content until record() succeeds, and execute_transpose
  // relies on fits() for its bounds.
  if (!record(stored, plan) || !fits(plan, bytes(out), bytes(in))) return status::error;
  if (bytes(out) == 0) return 0;
  if (int const status = execute_transpose(plan, out.raw_data(), in.raw_data())) return status;
  return convert_in_place(out, *in.interface());
}

// Axis i of the result is axis order[i] of `in`.
int transpose_by_order(Tensor& out, Tensor const& in, Tensor const& order) {
  kernels::view const dense = view_of(out), from = view_of(in);
  // Only the result must be flat, since its steps are reassigned axis by axis; `from` keeps
  // whatever layout its view describes.
  if (!dense.blocks || !dense.order.flat() || !from.blocks || dense.order.bytes != from.order.bytes)
    return status::error;
  // Seen with the axes of `in`, the result is a tensor like any other.
  kernels::view to = dense;
  uint32_t taken = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    float const wanted = value(order, {0, 0, 0, i});
    // The range is tested before the conversion, as a float that does not fit an int has no
    // defined result. NaN fails the test too and counts as 0.
    int const axis = wanted >= 0 && wanted < 4 ? int(wanted) : 0;
    if (taken >> axis & 1 || dense.size[i] != from.size[axis]) return status::error;
    taken |= 1u << axis;
    // For the order 0, 2, 1, 3, axis 2 of `to` gets the size and step of axis 1 of the result.
    // Four different axes fill every place.
    to.size[axis] = dense.size[i];
    to.order.step[axis] = dense.order.step[i];
  }
  copy(to, from);
  return convert_in_place(out, *in.interface());
}

void transpose_ops() {
  using namespace cls;
  each_class<QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, PlainFloat16, PlainFloat16_TCM,
             PlainFloat, PlainFloat_TCM>(
      []<class T>() { op<transpose_impl<T>>("Transpose_impl", SNAIL, uses_zel); });
  op<transpose_by_order>("Transpose", DEFAULT, uses_zel);
}

namespace rules {

Tree middle_axes_exchanged(Ref x, Size a, Size b, Size c, Size d, PlanMessages messages) {
  // Runs while the graph is rewritten, and stores plan and extents as a constant for
  // transpose_impl. A failed plan is stored too, with strategy 0, which execute_transpose refuses.
  auto const plan = [=](Replacement& r, OpDef const& as, OpRef in, uint32_t a, uint32_t b, uint32_t c,
                        uint32_t d) {
    struct {
      TransposePlan plan;
      std::array<uint32_t, 4> extents;  // of the result
    } stored = {};
    OutputDef const& from = r.outdef(in);
    uint32_t const bytes = element_size(from.dtype);
    // The transpose moves bytes without converting them, so both types must be the same.
    if (bytes == 0 || from.rank != 4 || from.dtype != as.output.dtype)
      log_line("%s", messages.bad_configuration);
    else if (gentranspose_setup(stored.plan, bytes, std::array{a, b, c, d}, std::array{0u, 2u, 1u, 3u}) == 0)
      stored.extents = {a, c, b, d};
    if (stored.plan.strategy == 0) log_line("%s", messages.invalid_strategy);
    // The cast compiles only while plan and extents together take exactly 100 bytes, so a new
    // field in TransposePlan needs a new count here.
    return r.graph.gen_Const_int32_vec(as, std::bit_cast<std::array<int32_t, 25>>(stored));
  };
  // The input is forced flat because the strides of the plan assume dense memory in the order of
  // the axes.
  return shaped(gen_Shape(a, c, b, d), Op("Transpose_impl", through("ForceFormat_Flat", x),
                                          CALL(plan, Tree(x), a, b, c, d), gen_ConstArr_i32(0, 4)));
}

}  // namespace rules
