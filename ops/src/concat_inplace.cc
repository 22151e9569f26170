// Joins that copy nothing: the output's blocks are those of the inputs. That is how the pieces of an op that
// was cut become one tensor again.
#include "include/fa_alloc.h"
#include "include/log.h"
#include "include/op_unit.h"

namespace {

// Whether the inputs input(0) to input(n - 1) can serve as parts of the output as they lie in their blocks.
template <class F> bool keeps_blocks(Tensor const& out, int axis, size_t n, F input) {
  kernels::view const whole = view_of(out);
  if (axis < 0 || axis > 3 || !starts_at_block(whole)) return false;
  uint64_t length = 0;
  for (size_t i = 0; i < n; ++i) {
    Tensor const& x = input(i);
    kernels::view const part = view_of(x);
    if (length % whole.order.extent(axis) || !starts_at_block(part)) return false;
    if (!out.interface()->compare_equal(*x.interface())) return false;
    for (int d = 0; d < 4; ++d)
      if (d != axis && part.size[d] != whole.size[d]) return false;
    length += part.size[axis];
  }
  return length == whole.size[axis];
}

// f(entry of out's block table, block) for every block of an input that begins at `at` in the output.
template <class F> void each_block(kernels::view const& out, coords at, kernels::view const& in, F f) {
  kernels::view const to = part(out, at, in.size);
  coords blocks = in.size;
  for (int i = 1; i < 4; ++i) blocks[i] = (in.size[i] + in.order.extent(i) - 1) >> in.order.bits[i];
  kernels::each_coords(blocks, [&](coords c) {
    for (int i = 1; i < 4; ++i) c[i] <<= in.order.bits[i];
    f(to.find(c).block, in.blocks[in.find(c).block]);
  });
}

// Both ask for the axis before memory is given out: one that is still to be computed is not a number yet.
float known_axis(Tensor const& axis) {
  kernels::view const v = view_of(axis);
  void const* const element = empty(v) ? nullptr : v.at<void>({});
  return element && !fa::FancyAllocator::is_block_id(element) ? value(axis) : NAN;
}

// The last choice where blocks would have to be cut: any copy is better.
float concat_inplace_cost(Cost const&, Op const* op) {
  constexpr float never = 0x1p50f;
  float const wanted = known_axis(input_of(op));
  int const axis = kernels::to_int(std::trunc(wanted));
  if (float(axis) != wanted)
    log_line("tarsine/ops/src/concat:493:Oops: axis not an integral value? %a\n", double(wanted));
  if (uint32_t(axis) > 3) log_line("tarsine/ops/src/concat:494:Oops: unexpected axis: %d\n", axis);
  auto const input = [&](size_t i) -> Tensor const& { return input_of(op, uint32_t(i) + 1); };
  size_t const n = op->num_inputs_outputs().inputs - 1;
  bool const fits = float(axis) == wanted && keeps_blocks(output_of(op), axis, n, input);
  return fits ? pelk::FREE : never;
}

}  // namespace

template <class T> int concat_inplace_impl(T&, Tensor const&, T const&, Vector<T const*> const&) { return 0; }

template <class O, class T>
int concat_inplace_alloc(T& out, Tensor const& axis, T const& first, Vector<T const*> const& rest) {
  auto const input = [&](size_t i) -> T const& { return i == 0 ? first : rest[i - 1]; };
  int const along = kernels::to_int(known_axis(axis));
  size_t const n = rest.size() + 1;
  if (!keeps_blocks(out, along, n, input)) return status::error;
  coords at{};
  for (size_t i = 0; i < n; ++i) {
    kernels::view const in = view_of(input(i));
    each_block(view_of(out), at, in, [&](size_t entry, void* block) { out.blocktab_ptr()[entry] = block; });
    at[along] += in.size[along];
  }
  return 0;
}

void concat_inplace_ops() {
  using namespace cls;
  each_class<QUint8Crouton_TCM, QUint8Crouton, QUint16Crouton_TCM, QUint16Crouton, F16Crouton_TCM, F16Crouton,
             QUint8WideCrouton_TCM, QUint8WideCrouton>([]<class T>() {
    inplace<concat_inplace_impl<T>, concat_inplace_alloc<pelk::OpOf<concat_inplace_impl<T>>, T>>(
        "Concat", {concat_inplace_cost, 1}, null_exec);
  });
}
