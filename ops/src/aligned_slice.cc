// A box out of a tensor, which begins with a block of its own, as the matrix unit wants it. Where it does so
// in the input too, it consists of the input's blocks.
#include "include/lent_blocks.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"

// Cuts a box out of a tensor in one of two ways under the same op name: by copying it, or by
// letting the output share the input's storage. The cost function decides where sharing is free,
// since the shared form checks nothing itself. The rules cut large slices into pieces, each of
// which slices its stretch out of the input first, and move the work into VTCM where input and
// output fit.
template <class T> constexpr bool in_blocks = false;
template <class Tdef>
constexpr bool in_blocks<ConcreteTensor<Tdef>> = Tdef::def.layout.storage == LayoutDef::blocked;

// ---- Copies

template <class T> int aligned_slice(T& out, T const& in, Shape4 const& start) {
  values to = out, from = in;
  if (!contains(from, start.dims, to.at.size)) return status::error;
  if constexpr (in_blocks<T>)
    // "Padzap" may have written behind the last rows and columns. That goes with them.
    for (int const axis : {1, 2}) {
      // Rows or columns that the storage has behind the last real one, apart from the padding in
      // front: 8 in storage, none in front and 5 real ones leave 3.
      auto const behind = [&](LayoutTensor const& t) {
        return t.shape().max_dims[axis] - t.shape().pad[axis] - t.dim(axis);
      };
      // Only a box that reaches the end of the input has padding behind it; behind others lie real
      // elements that are not asked for. The smaller of the two margins keeps the copy within both
      // storages.
      if (start.dims[axis] + to.at.size[axis] == in.dim(axis))
        to.at.size[axis] += std::min(behind(out), behind(in));
    }
  return assign_repeated(to, part(from, start.dims, to.at.size));
}

// ---- In place

template <class T> int already_aligned_slice_alloc(T& out, T const& in, Shape4 const& start) {
  share_storage(out, in, start.dims);
  return 0;
}
// A flat tensor may lie elsewhere in every run; blocks stay where they are.
template <class T> int already_aligned_slice(T& out, T const& in, Shape4 const& start) {
  return in_blocks<T> ? 0 : already_aligned_slice_alloc(out, in, start);
}

static float already_aligned_slice_cost(Cost const&, Op const* op) {
  Tensor const &out = output_of(op), &in = input_of(op);
  coords const start = static_cast<Shape4 const&>(input_of(op, 1)).dims;
  values const all = in, box = part(all, start, view_of(out).size);
  bool const whole = start == coords{} && box.at.size == all.at.size;
  // Sharing needs the same encoding, as no code is rewritten, and a box within the input. A flat
  // tensor can only be lent as a whole, one in blocks from the start of a block on. Anything else
  // gets the high price.
  bool const lent = contains(all, start, box.at.size) && out.interface()->compare_equal(*in.interface()) &&
                    (all.at.order.flat() ? whole : starts_at_block(box.at));
  return lent ? FREE : 4 * DEFAULT;
}

void aligned_slice_ops() {
  using namespace cls;
  char const* const name = "AlignedSlice";
  each_class<QUint8Crouton_TCM, QUint8Crouton, QUint8WideCrouton_TCM, QUint8WideCrouton, QUint16Crouton_TCM,
             QUint16Crouton>([=]<class T>() { op<aligned_slice<T>>(name, SNAIL, uses_zel); });
  each_class<QuantUint8, QuantUint16>([=]<class T>() { op<aligned_slice<T>>(name, SNAIL); });
  op<aligned_slice<Tensor>>(name);
  each_class<F16Crouton_TCM, F16Crouton>([=]<class T>() { op<aligned_slice<T>>(name, SNAIL, uses_zel); });
  op<aligned_slice<PlainFloat16>>(name, SNAIL);

  each_class<QUint8Crouton_TCM, QUint8WideCrouton_TCM, QUint16Crouton_TCM, F16Crouton_TCM, QuantUint8,
             QuantUint16, QuantUint8_TCM, QuantUint16_TCM>([=]<class T>() {
    // Blocks are shared once, at allocation, so a run has nothing to do for them.
    uint64_t const flags = in_blocks<T> ? uint64_t(null_exec) : 0;
    inplace<already_aligned_slice<T>, already_aligned_slice_alloc<T>>(name, already_aligned_slice_cost,
                                                                      flags);
  });
}

namespace rules {

void aligned_slice_rules() {
  Tree const slice = Op("AlignedSlice", "In", "Start");
  fixed_encoding({"AlignedSlice"});
  lends_blocks({"AlignedSlice", "AlignedSlice.tcm"}, {});
  requantize_behind(slice);

  // A piece cuts its stretch out of the input first, and then begins with it.
  auto const cut = [&](int priority, int axis, Size size) {
    auto const shape = [=](Size along, auto others) {
      auto const extent = [&](int i) { return i == axis ? along : Size(others(i)); };
      return gen_Shape(extent(0), extent(1), extent(2), extent(3));
    };
    // Cutting channels with a Start of 32 there, the piece at 256 takes its stretch from channel
    // 288 on. Other axes stay whole in this first cut, and their Start is applied by the slice
    // that remains, whose own start on the cut axis is 0.
    Tree const start = shape(DIM("Start", axis) + START("I"), [](int) { return 0; });
    Tree const stretch = shape(SIZE("I"), [](int i) { return DIM("In", i); });
    Tree const rest = shape(0, [](int i) { return DIM("Start", i); });
    split(priority, slice, axis, size,
          {Cut("In", AUTOSPLIT_SLICE("In", start, stretch)), Cut("Start", rest)});
  };
  cut(2003, 0, 1);
  cut(2004, 3, 256);
  cut(2008, 1, TILE_HEIGHT);

  VtcmForm const form = {.op = slice,
                         .data = {"In"},
                         .name = "AlignedSlice.tcm",
                         .by = {"AlignedSlice"},
                         .when = fits_vtcm({{"In"}, {"*"}})};
  pull_in(4010, form);
  Tree const in_vtcm = Op("AlignedSlice.tcm", through(croutons.into, "In"), "Start");
  rule(4010, slice, works(form), Op(croutons.out_of, in_vtcm));
  push_out(4020, {.op = slice, .data = {"In"}, .operands = flats, .when = same_shape("In", "*")});
  // Ops are registered under the plain name only, for VTCM classes too, so the name with the
  // suffix has to be turned back.
  rule(4100, Op("AlignedSlice.tcm", "In", "Start"), ALWAYS, slice);
}

}  // namespace rules
