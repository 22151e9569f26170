// What the reductions share, and ops that need one: the axes, and the walk over the elements.
#pragma once
#include "include/rule.h"
#include "internal_includes/real_runs.h"
#include "kernels/reduce.h"

// total = add(total, x) for the elements x of a box, in their order. It holds all that makes a run of
// results, of which each has a total: along an axis where it is longer than the run, its elements share them.
//
// An `add` that has `join` and `of`, of which it is made, lets neighbours come in any order.
template <class T, class Add> void add_up(values const& box, T* total, coords run, Add add) {
  bool const by_column = box.at.size[2] == run[2], by_channel = box.at.size[3] == run[3];
  each_run(box.at.size, [&](coords at, coords some) {
    float room[run_length];
    float const* const x = floats_of_run(box, at, some, room);
    if (by_column && by_channel) some = {1, 1, 1, some[2] * some[3]};  // nothing lies between their totals
    for (uint32_t c = 0; c < some[2]; ++c) {
      float const* const from = x + c * some[3];
      T* const to = total + (by_column ? (at[2] + c) * run[3] : 0) + (by_channel ? at[3] : 0);
      if (by_channel)
        kernels::run(add, some[3], to, to, from);
      else if constexpr (requires { add.join(*to, *to); })
        *to = combined(from, some[3], *to, add.join, add.of);
      else
        for (uint32_t i = 0; i < some[3]; ++i) *to = add(*to, from[i]);
    }
  });
}

// out(p) = done(total, n): the n elements for each result of a run, which lie in box_of(at, run), added up
// from `first` on.
template <class Box, class T, class Add, class Done>
void fold(values const& out, Box box_of, T first, Add add, Done done, uint32_t most_columns = run_length) {
  auto const fold_run = [&](coords at, coords run) {
    T total[run_length];
    float result[run_length];
    uint32_t const results = run[2] * run[3];
    std::fill_n(total, results, first);
    values const box = box_of(at, run);
    add_up(box, total, run, add);
    uint64_t const n = count(box.at) / kernels::count(run);
    for (uint32_t i = 0; i < results; ++i) result[i] = done(total[i], n);
    write_run(out, at, run, result);
  };
  each_run(out.at.size, fold_run, most_columns);
}

// Whether `out` has, along each axis, the extent of `in`, or 1: there it is reduced.
inline bool is_reduction(kernels::view const& out, kernels::view const& in) {
  for (int i = 0; i < 4; ++i)
    if (out.size[i] != 1 && out.size[i] != in.size[i]) return false;
  return true;
}

// The box of all that makes a run of `out`.
inline auto all_reduced(values const& out, values const& in) {
  return [&out, &in](coords at, coords size) {
    for (int i = 0; i < 4; ++i)
      if (out.at.size[i] == 1) at[i] = 0, size[i] = in.at.size[i];
    return part(in, at, size);
  };
}

// out = in, reduced, where is_reduction() holds.
template <class T, class Add, class Done>
void reduce(values const& out, values const& in, T first, Add add, Done done) {
  fold(out, all_reduced(out, in), first, add, done);
}

namespace rules {

// Axes are constants. A client lists any number of them, also negative ones, and the same ones again.
Cond is_listed(Ref axes, int axis);
// The shape of `in` with an extent of 1 along each of them.
Tree reduce_keepdims_shape(Ref in, Ref axes);

// Once that has been read: four numbers from 0 to 3, and how many of them count. Each kind of list has
// functions of its own, as nothing tells five axes of a client from this one.
Tree canonical_reduce_axes(Ref clients_list);
Cond is_reduced(Ref axes, int axis);
// How ops on codes get to know them: six numbers.
Tree reduction_plan(Ref in, Tree axes);

}  // namespace rules
