// The ops of single image networks, which work on whole pixels of 8-bit codes in croutons.
#pragma once
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "kernels/pixels.h"

// Whether `in` has pixels wherever an image of this size has some, with their first channel at a block's
// beginning.
inline bool has_pixels(Tensor const& in, coords size) {
  kernels::view const v = view_of(in);
  auto const groups = [](uint32_t channels) { return channels / 32 + (channels % 32 != 0); };
  return has_whole_pixels(v, kernels::tall_8) && v.size[0] >= size[0] && v.size[1] >= size[1] &&
         v.size[2] >= size[2] && groups(v.size[3]) >= groups(size[3]);
}

// f(out, in...), where each input has a pixel for every one of `out`; else an error.
template <class F, class... In> int on_pixels(F f, Tensor& out, In const&... in) {
  coords const size = view_of(out).size;
  if (!has_pixels(out, size) || !(has_pixels(in, size) && ...)) return status::error;
  f(view_of(out), view_of(in)...);
  return 0;
}

// The rows of an op that also runs in VTCM, there under a name of its own.
template <auto Main, auto Vtcm> void pixel_op(std::string const& name, Cost in_vtcm = DEFAULT) {
  op<Main>(name, SNAIL, uses_zel);
  op<Vtcm>(name + ".tcm", in_vtcm, uses_zel);
}

namespace rules {

// Its moves: it runs where all its data are, or where its result is wanted.
inline void pixel_op_moves(int from_vtcm, std::optional<int> into_vtcm, Tree const& op,
                           std::vector<Datum> data) {
  std::string const name = std::string(pelk::without_package(op.op));
  VtcmForm const form = {.op = op, .data = std::move(data), .name = name + ".tcm"};
  fixed_encoding({name, form.name});  // these ops know nothing of encodings
  push_out(from_vtcm, form);
  if (into_vtcm) pull_in(*into_vtcm, form);
}

}  // namespace rules
