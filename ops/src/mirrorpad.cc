// Padding with the image's own elements, mirrored at its edges.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/paddings.h"
#include "internal_includes/window.h"

// Where the mirror stands: behind the last element, which then comes twice, or on it.
constexpr int behind_edge = 0, on_edge = 1;

// Each axis in turn mirrors what is there already.
static int mirror_pad(Tensor& out, Tensor const& in, Tensor const& paddings, Tensor const& mode) {
  coords const size = view_of(in).size, whole = view_of(out).size;
  // The mode may come as a float, so its fraction is dropped before it is compared.
  float const wanted = std::trunc(value(mode));
  if (wanted != float(behind_edge) && wanted != float(on_edge)) return status::bad_shapes;
  // 1 if the edge element is the mirror itself and must not be repeated.
  uint32_t const skipped = wanted == on_edge;
  // A mirror has no more to give than the image holds: 3 elements allow a padding of 3 behind the
  // edge, but 2 on it. The larger of size and `skipped` lets an empty axis pass if nothing is
  // added to it.
  Paddings const added(paddings);
  auto const& [before, after] = added;
  for (int i = 0; i < 4; ++i)
    if (uint64_t(std::max(before[i], after[i])) + skipped > std::max(size[i], skipped))
      return status::bad_shapes;
  if (!added.make(whole, size)) return status::error;
  // The image goes to its place first; from then on elements are copied within the result only.
  if (int const s = assign_repeated(part(out, before, size), in); failed(s)) return s;

  kernels::view const all = view_of(out);
  // Starts as the image alone and grows by each finished axis.
  coords start = before, extent = size;  // of what is there
  // A later axis copies the paddings of earlier ones along with the image, which is how the
  // corners get filled.
  for (int const axis : {3, 2, 1, 0}) {
    // Writes `count` places upwards from `to` while it reads downwards from `last`.
    auto const mirror = [&](uint32_t to, uint32_t last, uint32_t count) {
      coords from = start, target = start, n = extent, backwards = {1, 1, 1, 1};
      target[axis] = to;
      from[axis] = last;
      n[axis] = count;
      // As an unsigned number this is a step of -1 by wrapping around.
      backwards[axis] = -1u;
      // Without padding `last` may have wrapped below 0, so it must not be used.
      if (count > 0) copy(part(all, target, n), part(all, from, n, backwards));
    };
    // With a b c d behind 2 places, mode 0 reads from index 3 down and gives b a; mode 1 reads
    // from 4 and gives c b.
    mirror(0, 2 * before[axis] - 1 + skipped, before[axis]);
    // In the same example index 6 is filled from 5 down, d c, or in mode 1 from 4 down, c b.
    mirror(before[axis] + size[axis], before[axis] + size[axis] - 1 - skipped, after[axis]);
    // The whole axis is there now, paddings included.
    start[axis] = 0;
    extent[axis] = whole[axis];
  }
  return 0;
}

using Int32 = cls::Int32;
template <class T> int mirrorpad_ref_impl(T& out, T const& in, Int32 const& paddings, Tensor const& mode) {
  return mirror_pad(out, in, paddings, mode);
}
template <class T>
int mirrorpad_flatten_impl(T& out, T const& in, Int32 const& paddings, Tensor const& mode) {
  return mirror_pad(out, in, paddings, mode);
}
template <class T> int mirrorpad_opt_impl(T& out, T const& in, Int32 const& paddings, Tensor const& mode) {
  return mirror_pad(out, in, paddings, mode);
}

void mirrorpad_ops() {
  using namespace cls;
  for (char const* const name : {"MirrorPad", "MirrorPad.ref"})
    each_class<Tensor, PlainFloat, QuantUint8, QuantUint8_TCM>(
        [=]<class T>() { op<mirrorpad_ref_impl<T>>(name, SNAIL); });
  // The same work as above at the price FREE instead of SNAIL; a general Tensor has only the slow
  // entry.
  each_class<PlainFloat, QuantUint8, QuantUint8_TCM>(
      []<class T>() { op<mirrorpad_flatten_impl<T>>("MirrorPad", FREE); });
  each_class<QuantUint8, QuantUint8_TCM>([]<class T>() { op<mirrorpad_opt_impl<T>>("MirrorPad.opt"); });
  each_class<QUint8Crouton, QUint8Crouton_TCM>(
      []<class T>() { op<mirrorpad_opt_impl<T>>("MirrorPad.opt", DEFAULT, uses_zel); });
}

namespace rules {

void mirrorpad_rules() {
  Trees const operands = list("In", "Paddings", "Mode");
  Tree const mirror = Op("MirrorPad", operands), image = Op("MirrorPad.opt", operands);
  // Scheme 1 becomes mode 0 and scheme 2 mode 1; other schemes don't match. "Value" isn't needed,
  // as the image supplies the elements.
  for (int const mode : {behind_edge, on_edge})
    rule(1000, Op("TKA_Pad", "In", "Scheme", "Amounts", "Value"), CONST_INT("Scheme", 0) == mode + 1,
         Op("MirrorPad", "In", CALL(paddings_from_pad_amount, "Amounts"), gen_ConstScalar_i32(mode)));

  // One without other images or channels can be cut by them.
  auto const is_unpadded = [](Context c, OpRef paddings) {
    auto const none = [&](int axis) {
      // The amounts before and behind the axis, which have to be constants of 0.
      return c.const_element(paddings, 0, axis) == 0.0 && c.const_element(paddings, 1, axis) == 0.0;
    };
    return none(0) && none(3);
  };
  rule(2001, mirror,
       PRED(is_unpadded, "Paddings") && DTYPE("In") == QUint8 && DTYPE("*") == QUint8 &&
           !OPTION(&optim_config::disable_tall_croutons),
       image);
  // Only an axis without padding can be cut this way, since each slice of the result then needs
  // just the same slice of the input. Along height or width a mirrored row would come from
  // elsewhere.
  for (auto const& [priority, axis, size] : {std::tuple(2002, 0, 1), {2003, 3, 32}})
    split(priority, image, axis, size, {"In"}, DIM("In", axis) == DIM("*", axis));
  fixed_encoding({"MirrorPad", "MirrorPad.opt"});
  requantize_behind(mirror);
  requantize_behind(image);
  pull_in(4010, {.op = image, .data = {"In"}});
}

}  // namespace rules
