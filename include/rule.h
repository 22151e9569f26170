// The language of rewrite rules.
//
//   rule(2008, Op("TableLookup", "In", "Table"), DIM("*", 1) > TILE_HEIGHT,
//        AUTOSPLIT(1, "I", TILE_HEIGHT, Op("TableLookup", CHANGEDIM_SLICE("In", "I"), "Table")));
//
// A rule has a priority, a pattern, a condition and a replacement. The pattern binds operands to tags; "*" is
// the matched op itself. Patterns and replacements are the same trees: one that recurs is a variable or a
// small function, a family of rules is a loop. Rule tables stand in namespace `rules`, in functions that the
// list of units calls when the first graph is created.
#pragma once
#include "include/optimize.h"

namespace rules {

using enum DType;
// The name of an operand.
struct Tag : pelk::string_tag_t {
  Tag() = default;
  Tag(char const* text) : string_tag_t(map_str(text)) {}
  Tag(std::string const& text) : string_tag_t(map_str(text)) {}
};
using Context = constraint_lib::Constraint const&;  // the match that a rule looks at

// ---- Values

// A literal, an expression of others, or any function of the context. int32_t turns into uint32_t and bool
// into int32_t, never back. Integers wrap; a division by 0 gives 0.
template <class T> class Ex {
  template <class A, class B> static constexpr bool same = std::is_same_v<A, B>;
  template <class R>
  static constexpr bool fits = same<R, T> || (same<R, int32_t> && same<T, uint32_t>) ||
                               (same<R, bool> && same<T, int32_t>);
  using Integer = std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>;
  using Wide = std::conditional_t<std::is_integral_v<T>, Integer, T>;
  std::function<T(Context)> f_;

 public:
  template <class V>
  requires(std::is_arithmetic_v<V> || std::is_enum_v<V>) Ex(V literal)
      : f_([v = T(literal)](Context) { return v; }) {}
  template <class F>
  requires(fits<std::invoke_result_t<F, Context>>) Ex(F f) : f_(std::move(f)) {}
  template <class S>
  requires(same<T, OpRef>&& std::is_convertible_v<S, Tag>) Ex(S const& tag)
      : f_([tag = Tag(tag)](Context c) { return c.lookup(tag); }) {}

  T operator()(Context c) const { return f_(c); }

  template <class R, class F> static Ex<R> join(Ex a, Ex b, F f) {
    return [a = std::move(a), b = std::move(b), f](Context c) {
      Wide x = a(c);
      return R(f(x, Wide(b(c))));
    };
  }
  static Wide quotient(Wide x, Wide y) { return std::is_integral_v<T> && y == 0 ? 0 : x / y; }
  static Wide remainder(Wide x, Wide y) { return y == 0 ? 0 : x % y; }
  friend Ex operator+(Ex a, Ex b) { return join<T>(a, b, std::plus<Wide>()); }
  friend Ex operator-(Ex a, Ex b) { return join<T>(a, b, std::minus<Wide>()); }
  friend Ex operator*(Ex a, Ex b) { return join<T>(a, b, std::multiplies<Wide>()); }
  friend Ex operator/(Ex a, Ex b) { return join<T>(a, b, quotient); }
  friend Ex operator%(Ex a, Ex b) { return join<T>(a, b, remainder); }
  friend Ex<bool> operator==(Ex a, Ex b) { return join<bool>(a, b, std::equal_to<Wide>()); }
  friend Ex<bool> operator!=(Ex a, Ex b) { return join<bool>(a, b, std::not_equal_to<Wide>()); }
  friend Ex<bool> operator<(Ex a, Ex b) { return join<bool>(a, b, std::less<Wide>()); }
  friend Ex<bool> operator>(Ex a, Ex b) { return join<bool>(a, b, std::greater<Wide>()); }
  friend Ex<bool> operator<=(Ex a, Ex b) { return join<bool>(a, b, std::less_equal<Wide>()); }
  friend Ex<bool> operator>=(Ex a, Ex b) { return join<bool>(a, b, std::greater_equal<Wide>()); }
};
using Size = Ex<uint32_t>;
using Int = Ex<int32_t>;
using Real = Ex<float>;
using Cond = Ex<bool>;
using Ref = Ex<OpRef>;  // an operand; its tag names it

inline Cond operator&&(Cond a, Cond b) {
  return [=](Context c) { return a(c) && b(c); };
}
inline Cond operator||(Cond a, Cond b) {
  return [=](Context c) { return a(c) || b(c); };
}
inline Cond operator!(Cond a) {
  return [=](Context c) { return !a(c); };
}
inline Cond const ALWAYS = true;

template <class T> Ex<T> of_output(Ref x, T OutputDef::*field) {
  return [=](Context c) { return c.outdef(x(c)).*field; };
}
inline Ex<DType> DTYPE(Ref x) { return of_output(x, &OutputDef::dtype); }
inline Int ZERO_OFFSET(Ref x) { return of_output(x, &OutputDef::zero_offset); }
inline Real STEPSIZE(Ref x) { return of_output(x, &OutputDef::stepsize); }
inline Size RANK(Ref x) { return of_output(x, &OutputDef::rank); }
inline Size DIM(Ref x, int i) {
  return [=](Context c) { return c.outdef(x(c)).max_sizes.at(i); };
}
inline Int N_INPUTS(Ref x) {
  return [=](Context c) { return int(c.opdef(x(c)).inputs.size()); };
}
inline Ref INPUT(Ref x, Int i) {
  return [=](Context c) { return c.opdef(x(c)).inputs.at(i(c)); };
}
// Element i of a constant; INT_MIN or a NaN where there is none.
inline Int CONST_INT(Ref x, int i) {
  return [=](Context c) { return c.getconst_int(x(c), i); };
}
inline Real CONST_FLOAT(Ref x, int i) {
  return [=](Context c) { return c.getconst_float(x(c), i); };
}
inline Size const VTCM_SIZE = [](Context c) { return c.config.vtcm_size; };
inline Size const TILE_HEIGHT = [](Context c) { return c.config.tile_height; };
// The piece of an AUTOSPLIT, or the index of an OP_ITER, that is being made.
inline Int START(Tag split) {
  return [=](Context c) { return c.split(split).start; };
}
inline Int SIZE(Tag split) {
  return [=](Context c) { return c.split(split).size; };
}

// ---- Trees, for patterns and replacements

struct Tree {
  Tag tag;                     // pattern: binds an operand; replacement: is the operand bound to it
  pelk::string_tag_t op;       // an op, by its full name ...
  std::vector<Tree> operands;  // ... over these
  bool more = false;           // pattern: and any others
  std::function<OpRef(Replacement&, OpDef const&)> make;  // replacement: whatever else yields a node

  Tree(char const* t) : tag(t) {}
  Tree(Tag t) : tag(std::move(t)) {}
  Tree(Ref x) : make([=](auto& r, auto&) { return x(r); }) {}
  template <class F>
  requires std::is_invocable_v<F, Replacement&, OpDef const&> Tree(F f) : make(f) {}
  Tree(std::string const& name, std::vector<Tree> in, bool any)
      : op(pelk::make_opname(name)), operands(std::move(in)), more(any) {}

  // The node that a replacement stands for. `as` describes the output of every op that is made for it.
  OpRef build(Replacement& r, OpDef const& as) const {
    if (make) return make(r, as);
    if (!tag.empty()) return r.lookup(tag);
    std::vector<OpRef> inputs;
    for (Tree const& t : operands) inputs.push_back(t.build(r, as));
    return r.gen_node(op, inputs, as);
  }
};
using Trees = std::vector<Tree>;

// Operands are tags, trees, or lists of them.
inline void append(Trees& all, Trees const& more) { all.insert(all.end(), more.begin(), more.end()); }
inline void append(Trees& all, Tree const& one) { all.push_back(one); }
template <class... T> Trees list(T const&... operands) {
  Trees all;
  return (append(all, operands), ...), all;
}
template <class... T> Tree Op(std::string name, T const&... in) { return {name, list(in...), false}; }
template <class... T> Tree OpV(std::string name, T const&... in) { return {name, list(in...), true}; }
inline Tree LET(Tag tag, Tree t) { return t.tag = tag, t; }

// t, its outputs described like that of x: in all, in shape, or in type and encoding.
inline Tree described(Tree x, int what, Tree t) {
  return [=](auto& r, auto& as) { return t.build(r, r.immed_modifier(x.build(r, as), as, what)); };
}
inline Tree like(Tree x, Tree t) { return described(x, 3, t); }
inline Tree shaped(Tree x, Tree t) { return described(x, 1, t); }
inline Tree typed(Tree x, Tree t) { return described(x, 2, t); }
inline Tree encoded(Ex<DType> type, Int zero_offset, Real stepsize, Tree t) {
  return [=](auto& r, auto& as) {
    OutputDef const from{0, type(r), {}, zero_offset(r), stepsize(r)};
    return t.build(r, as.make_output_exemplar(nullptr, &from));
  };
}
inline Tree SELECT(Cond when, Tree a, Tree b) {
  return [=](auto& r, auto& as) { return (when(r) ? a : b).build(r, as); };
}
inline Tree gen_Shape(Size b, Size h, Size w, Size d) {
  return [=](auto& r, auto& as) { return r.gen_Shape(as, std::array{b(r), h(r), w(r), d(r)}); };
}
inline Tree gen_ConstScalar_i32(Int x) {
  return [=](auto& r, auto& as) { return r.graph.gen_Const_scalar_int32(as, x(r)); };
}
inline Tree gen_ConstScalar_f32(Real x) {
  return [=](auto& r, auto& as) { return r.graph.gen_Const_scalar_float(as, x(r)); };
}
// Output k of a tree that makes an op with n outputs.
inline Tree OUT(uint32_t k, uint32_t n, Tree t) {
  Tree const all = [=](auto& r, auto& as) { return t.build(r, r.immed_WITH_MULTI_OUT(as, n)); };
  return Op("$Out", all, gen_Shape(0, 0, n, k));
}

// The output in pieces of `size` along an axis, each an own t and shorter accordingly, joined by "Concat".
inline Tree AUTOSPLIT(int axis, Tag split, Size size, Tree t) {
  return [=](Replacement& r, OpDef const& as) {
    return r.do_AUTOSPLIT(as, axis, split, size(r), [&](OpDef const& each) { return t.build(r, each); });
  };
}
// What the current piece covers of x, along the split's axis or another; it ends where x ends.
inline Tree CHANGEDIM_SLICE(Tree x, Tag split, int axis = -1) {
  return [=](auto& r, auto& as) { return r.do_TYPICAL_SLICE(as, x.build(r, as), split, axis); };
}
inline Tree AUTOSPLIT_SLICE(Tree x, Tree start, Tree size) {
  return shaped(size, typed(x, Op("Slice_shape", x, start, size)));
}
// The subject op with one more input, an own t, for every index from `from` to `to` - 1.
inline Tree OP_ITER(Tree subject, Tag split, Int from, Int to, Tree t) {
  return [=](Replacement& r, OpDef const& as) {
    auto const input = [&](OpDef const& each) { return t.build(r, each); };
    return r.do_OP_ITER(as, subject.build(r, as), split, from(r), to(r), input);
  };
}

// ---- Rules

constexpr uint32_t cleanup_after = 2, cleanup_if_applied = 4, when_fold_relu = 0x80, when_short_conv = 0x200;
struct Rule {
  int priority;
  Tree pattern;
  Cond when;
  Tree replacement;
  uint32_t flags;
};
inline std::vector<Rule>& registered() {
  static auto& all = *new std::vector<Rule>;
  return all;
}
// Rules run in the order of their priorities; of equal ones, that registered last is tried first.
inline void rule(int priority, Tree pattern, Cond when, Tree replacement, uint32_t flags = 0) {
  registered().push_back({priority, pattern, when, replacement, flags | 1});
}

}  // namespace rules
