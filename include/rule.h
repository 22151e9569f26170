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
#include "include/rule_function.h"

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

// What an expression of type T accepts: int32_t turns into uint32_t and bool into int32_t, never back.
template <class V, class T>
concept Literal = std::same_as<V, T> ||(std::integral<V>&& std::integral<T> && !std::same_as<T, bool>) ||
                  (std::is_arithmetic_v<V> && std::floating_point<T>);
template <class F, class T>
concept Value = requires(F f, Context c) {
  { f(c) } -> std::same_as<T>;
}
||
    (std::same_as<T, uint32_t> &&
     requires(F f, Context c) {
       { f(c) } -> std::same_as<int32_t>;
     }) ||
    (std::same_as<T, int32_t> && requires(F f, Context c) {
      { f(c) } -> std::same_as<bool>;
    });

// A literal, an expression of others, or any function of the context. Integers wrap; a division by 0 gives 0.
template <class T> class Ex {
 public:
  template <Literal<T> V> Ex(V value) : f_(constant(T(value))) {}
  template <Value<T> F> Ex(F f) : f_(f) {}
  // An operand, by its tag.
  template <class S>
  requires(std::same_as<T, OpRef>&& std::convertible_to<S, Tag>) Ex(S const& tag)
      : f_([tag = Tag(tag)](Context c) { return c.lookup(tag); }) {}

  T operator()(Context c) const { return f_(c); }

  friend Ex operator+(Ex a, Ex b) { return arithmetic(a, plus, b); }
  friend Ex operator-(Ex a, Ex b) { return arithmetic(a, minus, b); }
  friend Ex operator*(Ex a, Ex b) { return arithmetic(a, times, b); }
  friend Ex operator/(Ex a, Ex b) { return arithmetic(a, by, b); }
  friend Ex operator%(Ex a, Ex b) { return arithmetic(a, modulo, b); }
  friend Ex<bool> operator==(Ex a, Ex b) { return comparison(a, equal, b); }
  friend Ex<bool> operator!=(Ex a, Ex b) { return comparison(a, unequal, b); }
  friend Ex<bool> operator<(Ex a, Ex b) { return comparison(a, less, b); }
  friend Ex<bool> operator>(Ex a, Ex b) { return comparison(b, less, a); }
  friend Ex<bool> operator<=(Ex a, Ex b) { return comparison(a, at_most, b); }
  friend Ex<bool> operator>=(Ex a, Ex b) { return comparison(b, at_most, a); }

 private:
  enum operation : char { plus, minus, times, by, modulo, equal, unequal, less, at_most };
  static Ex arithmetic(Ex, operation, Ex);
  static Ex<bool> comparison(Ex, operation, Ex);
  static Function<T(Context)> constant(T);
  Function<T(Context)> f_;
};
using Size = Ex<uint32_t>;
using Int = Ex<int32_t>;
using Real = Ex<float>;
using Cond = Ex<bool>;
using Ref = Ex<OpRef>;  // an operand; its tag names it

Cond operator&&(Cond, Cond);  // the second is asked only where it matters
Cond operator||(Cond, Cond);
Cond operator!(Cond);
inline Cond const ALWAYS = true;

// What an operand looks like.
Ex<DType> DTYPE(Ref);
Size ELEMENTSIZE(Ref);
Int ZERO_OFFSET(Ref);
Real STEPSIZE(Ref);
Cond SAME_ENCODING(Ref, Ref);  // one type and, of codes, one scale and offset
Size RANK(Ref);
Size DIM(Ref, int i);  // 0 beyond the rank
Int N_INPUTS(Ref);
Ref INPUT(Ref, Int i);
// Element i of a constant; INT_MIN or a NaN where there is none.
Int CONST_INT(Ref, int i);
Real CONST_FLOAT(Ref, int i);

inline Size const VTCM_SIZE = [](Context c) { return c.config.vtcm_size; };
inline Size const TILE_HEIGHT = [](Context c) { return c.config.tile_height; };
// The piece of an AUTOSPLIT, or the index of an OP_ITER, that is being made.
Int START(Tag split);
Int SIZE(Tag split);

Size MIN(Size, Size);
Size MAX(Size, Size);
Size ROUNDUP(Size, Size multiple);
Size IF(Cond, Size then, Size otherwise);
Real FLOAT(Size);
Real FLOAT(Int);
Size UINT(Real);  // cut off; the nearest where it does not fit
Int INT(Real);
Int INT(Size);
Int INT(Ex<DType>);

// ---- Trees, for patterns and replacements

struct Tree {
  Tag tag;                // pattern: binds an operand; replacement: is the operand bound to it
  pelk::string_tag_t op;  // an op, by its full name, over its operands
  bool more = false;      // pattern: and any others
  Function<OpRef(Replacement&, OpDef const&)> make;  // replacement: whatever else yields a node

  Tree(char const* t) : tag(t) {}
  Tree(Tag t) : tag(t) {}
  Tree(Ref);
  template <class F>
  requires std::is_invocable_r_v<OpRef, F, Replacement&, OpDef const&> Tree(F f) : make(f) {}
  Tree(std::string_view name, std::vector<Tree> const& in, bool any);

  std::span<Tree const> operands() const { return {operands_, n_operands_}; }
  // The node that a replacement stands for. `as` describes the output of every op that is made for it.
  OpRef build(Replacement&, OpDef const& as) const;

 private:
  Tree const* operands_ = nullptr;
  size_t n_operands_ = 0;
};
using Trees = std::vector<Tree>;

// Operands are tags, trees, or lists of them.
inline void append(Trees& all, Trees const& more) { all.insert(all.end(), more.begin(), more.end()); }
inline void append(Trees& all, Tree const& one) { all.push_back(one); }
template <class... T> Trees list(T... operands) {
  Trees all;
  return (append(all, operands), ...), all;
}
template <class... T> Tree Op(std::string_view name, T... in) { return {name, list(in...), false}; }
template <class... T> Tree OpV(std::string_view name, T... in) { return {name, list(in...), true}; }
Tree LET(Tag, Tree);

// A tree, its outputs described like that of x: in all, in shape, or in type and encoding.
Tree like(Tree x, Tree);
Tree shaped(Tree x, Tree);
Tree typed(Tree x, Tree);
Tree encoded(Ex<DType>, Int zero_offset, Real stepsize, Tree);
Tree SELECT(Cond, Tree, Tree otherwise);

// Constants. A shape has extents only.
Tree gen_Shape(Size b, Size h, Size w, Size d);
Tree gen_ShapeOf(Tree x);
Tree gen_ConstScalar_i32(Int);
Tree gen_ConstScalar_f32(Real);
Tree gen_ConstArr_i32(Int, Size n);  // [1, 1, 1, n], all alike
Tree gen_ConstArr_f32(Real, Size n);
Tree gen_ConstMat_i32(uint32_t rows, std::vector<Int> elements);

// Output k of a tree that makes an op with n outputs.
Tree OUT(uint32_t k, uint32_t n, Tree);

// The output in pieces of `size` along an axis, each a tree of its own and shorter accordingly, joined by
// "Concat".
Tree AUTOSPLIT(int axis, Tag split, Size size, Tree);
// What the current piece covers of x, along the split's axis or another; it ends where x ends.
Tree CHANGEDIM_SLICE(Tree x, Tag split, int axis = -1);
Tree AUTOSPLIT_SLICE(Tree x, Tree start, Tree size);
// The subject op with one more input, a tree of its own, for every index from `from` to `to` - 1.
Tree OP_ITER(Tree subject, Tag split, Int from, Int to, Tree);

// ---- Rules

// What a rule asks for besides: a clean-up of the graph, or a setting without which it is not tried.
enum RuleFlag : uint32_t {
  cleanup_after = 0x2,        // after every pass with such a rule, if any rule has applied since the last
  cleanup_if_applied = 0x4,   // after the pass in which it applied
  cleanup_when_needed = 0x8,  // before the next pass that has a rule with ...
  needs_cleanup = 0x10,       // ... this flag
  when_fold_relu = 0x80,      // these name options of the graph
  const_prop_after = 0x100,   // as cleanup_after, and constants are worked out
  when_short_conv = 0x200,
  when_relaxed_precision = 0x400
};
struct Rule {
  int priority;
  Tree pattern;
  Cond when;
  Tree replacement;
  uint32_t flags;
};
// Rules run in the order of their priorities; of equal ones, that entered last is tried first.
void rule(int priority, Tree pattern, Cond when, Tree replacement, uint32_t flags = 0);

}  // namespace rules
