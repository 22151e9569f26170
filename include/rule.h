// The language of rewrite rules.
//
// A rule has a priority, a pattern, a condition and a replacement:
//
//   rule(2000, Op("Relu", Op("Neg", "X")), DTYPE("X") == Float32 && DIM("*", 3) > 32,
//        Op("Neg", Op("Minimum", "X", gen_ConstScalar_f32(0))));
//
// The pattern describes an op and, as deep as it goes, the ops that make its inputs. A text in the place of
// an operand is a tag: it takes any node, and is its name in the condition and the replacement. A tag that
// comes twice means one node. "*" is the matched op itself.
//
// Where the condition holds, the replacement is made, operands first, and all that read the matched op read
// the replacement instead. It may be a mere tag; "*" leaves everything as it is. Every op that is made has
// the output of the matched op (extents, type, encoding), unless like(), shaped(), typed() or encoded() says
// otherwise. "*" is never an operand of a new op: that would read itself.
//
// Rewriting changes how numbers are encoded only where nobody can tell, and sees to that by itself: what is
// encoded otherwise than the matched op gets a "Requantize" behind it. A clamp that the encoding of its
// output does as well disappears by drop_clamp (include/rule_shapes.h), never by a mere rule.
//
// The rules of one priority (this file ends with a list) are applied until none matches any more, then those
// of the next. So a replacement must not match its own rule for ever. Of several for one op, the last wins.
//
// Patterns, conditions and replacements are values: one that recurs is a variable or a small function, a
// family of rules is a loop. A table of rules is a function in namespace `rules` that include/op_units.h
// lists; keep it below 40 rules, for the compiler's sake. The test RuleTables finds most typing errors in it.
// Before writing a split, a move to VTCM or a shape, see include/rule_families.h and include/rule_shapes.h.
#pragma once
#include <tuple>

#include "include/rule_function.h"

namespace rules {

using enum DType;

// ---- Values, for conditions and for the numbers in replacements
//
// They combine with each other and with literals by + - * / % == != < <= > >=. Integers wrap at 32 bits, and
// a division by 0 gives 0. An Int beside a Size counts as a Size; all other conversions are written out.

using Size = Ex<uint32_t>;
using Int = Ex<int32_t>;
using Real = Ex<float>;
using Cond = Ex<bool>;
using Ref = Ex<OpRef>;  // a node: a tag, INPUT() or OUTPUT()

Cond operator&&(Cond, Cond);  // the second is asked only where it matters
Cond operator||(Cond, Cond);
Cond operator!(Cond);
inline Cond const ALWAYS = true;

// What the output of a node looks like.
Ex<DType> DTYPE(Ref);
Size ELEMENTSIZE(Ref);  // in bytes
Int ZERO_OFFSET(Ref);
Real STEPSIZE(Ref);
Cond SAME_ENCODING(Ref, Ref);  // one type and, if that is quantized, one step size and zero offset
Size RANK(Ref);
Size DIM(Ref, int axis);  // 0 batch, 1 height, 2 width, 3 depth; of a shape, that value. 0 beyond the rank

// Its neighbours. INPUT and OUTPUT end the preparation where there is no such one.
Int N_INPUTS(Ref);
Ref INPUT(Ref, Int i);
Int N_OUTPUTS(Ref);  // of one of several outputs, how many there are
Ref OUTPUT(Ref, Int i);

// Element i of a constant's last axis; a scalar has element 0. Where there is none, a NaN or `otherwise`,
// which CONST_INT also gives for a number that is not whole.
Int CONST_INT(Ref, int i, int32_t otherwise = INT32_MIN);
Real CONST_FLOAT(Ref, int i);

// The settings of the graph: VTCM_SIZE is in bytes. Others by OPTION(&optim_config::disable_wide_croutons).
inline Size const VTCM_SIZE = [](Context c) { return c.config.vtcm_size; };
inline Size const TILE_HEIGHT = [](Context c) { return c.config.tile_height; };
Cond OPTION(bool optim_config::*);

// The piece of an AUTOSPLIT that is being made. In an OP_ITER, START is the index.
Int START(Tag split);
Int SIZE(Tag split);

Size MIN(Size, Size);
Size MAX(Size, Size);
Size ROUNDUP(Size, Size multiple);  // 0 for a multiple of 0
Size IF(Cond, Size then, Size otherwise);
Real FLOAT(Size);
Real FLOAT(Int);
Size UINT(Real);  // cut off; the nearest where it does not fit
Int INT(Real);
Int INT(Size);
Int INT(Ex<DType>);

// ---- Trees, for patterns and replacements

// Operands that several trees share: Op("Conv", list("In", "Weights"), "Stride") has three.
template <class... T> Trees list(T... operands) {
  Trees all;
  (append(all, operands), ...);
  return all;
}
// An op over tags, trees and lists.
template <class... T> Tree Op(std::string_view name, T... in) { return {name, list(in...), false}; }
// A pattern for an op with these inputs and any number of further ones. A replacement names all inputs.
template <class... T> Tree OpV(std::string_view name, T... in) { return {name, list(in...), true}; }
// Gives an op inside a pattern a tag. In a replacement, the result stands for that tag: nothing is made.
Tree LET(Tag, Tree op);
// A pattern for any constant that has elements.
inline Tree constant(Tag tag) { return LET(tag, Op("$Const")); }

// ---- Trees for replacements only

// All ops of a tree get an output like that of x: in everything, in its extents, or in type and encoding.
Tree like(Recipe x, Recipe);
Tree shaped(Recipe x, Recipe);
Tree typed(Recipe x, Recipe);
// ... or this type and encoding.
Tree encoded(Ex<DType>, Int zero_offset, Real stepsize, Recipe);
// ... or another extent along one axis.
Tree ResizeDim(int axis, Size size, Recipe);
// ... or n outputs; OUT is output k of such an op.
Tree WITH_MULTI_OUT(uint32_t n, Recipe);
Tree OUT(uint32_t k, uint32_t n, Recipe);
// x as it comes out of an op that changes none of that: through("ForceFormat_Flat", "In").
inline Tree through(std::string_view op, Recipe x) { return like(x, Op(op, x)); }

// One of two trees; the other is not made.
Tree SELECT(Cond, Recipe then, Recipe otherwise);

// Constants. A shape has extents only, no elements.
Tree gen_Shape(Size b, Size h, Size w, Size d);
Tree gen_ShapeOf(Recipe x);
Tree gen_ConstScalar_i32(Int);
Tree gen_ConstScalar_f32(Real);
Tree gen_ConstArr_i32(Int, Size n);  // [1, 1, 1, n], all alike
Tree gen_ConstArr_f32(Real, Size n);
Tree gen_ConstMat_i32(uint32_t rows, std::vector<Int> elements);  // [1, 1, rows, n / rows]

// The output in pieces of `size` along an axis, joined by "Concat". The tree is made once for each piece, and
// is shorter accordingly; inside it, the tag `split` (by custom "I") names that piece:
//
//   AUTOSPLIT(1, "I", TILE_HEIGHT, Op("TableLookup", TYPICAL_SLICE("In", "I"), "Table"))
Tree AUTOSPLIT(Int axis, Tag split, Size size, Recipe);
// What the piece covers of x, along the split's axis or another; it ends where x ends.
Tree CHANGEDIM_SLICE(Recipe x, Tag split, int axis = -1);
inline Tree TYPICAL_SLICE(Recipe x, Tag split) { return CHANGEDIM_SLICE(x, split); }
// Any other part of x, by two shapes.
Tree AUTOSPLIT_SLICE(Recipe x, Recipe start, Recipe size);

// The subject op with one more input, the tree, for every index from `from` to `to` - 1:
//
//   OP_ITER(Op("Concat", "Axis"), "I", 1, N_INPUTS("*"), Op("Relu", INPUT("*", START("I"))))
//
// An op without output is replaced by several with the subject Op("$").
Tree OP_ITER(Recipe subject, Tag split, Int from, Int to, Recipe);

// ---- Functions of one's own
//
// include/optimize.h says what they can ask and make. They run while a graph is rewritten, so they call none
// of the builders above; to refuse a graph, they throw. As they are, `T f(Context)` is a value, and
// `OpRef f(Replacement&, OpDef const& as)` a tree: `as` describes the output to make, and at the root of a
// replacement it is the matched op.

// bool f(Context, OpRef x).
template <class F> Cond PRED(F f, Ref x) {
  return [=](Context c) -> bool { return f(c, x(c)); };
}

// f(Replacement&, OpDef const& as, arguments...), which returns an OpRef or a QuickShape. Tags and trees
// arrive as OpRef, values and literals as numbers: CALL(scaled_bias, "Bias", STEPSIZE("In"), 32).
template <class F, class... T> Tree CALL(F f, T... arguments) {
  return [f, ... get = argument(arguments)](Replacement& r, OpDef const& as) {
    std::tuple<decltype(get(r, as))...> const values{get(r, as)...};  // from left to right
    return node_of(r, as, std::apply([&](auto... x) { return f(r, as, x...); }, values));
  };
}
// The same with the current piece, a Split_Context, before the arguments.
template <class F, class... T> Tree SPLIT_CALL(F f, Tag split, T... arguments) {
  auto const piece = [split](Context c) { return c.split(split); };
  return CALL(f, piece, arguments...);
}

// ---- Rules

// What a rule asks for besides. A clean-up removes unused nodes and makes one of equal ones.
enum RuleFlag : uint32_t {
  cleanup_after = 0x2,        // after this priority, if any rule has applied since the last clean-up
  const_prop_after = 0x100,   // the same, and ops of constants become constants
  cleanup_if_applied = 0x4,   // after this priority, if this rule has applied
  cleanup_when_needed = 0x8,  // if this rule has applied, before the next priority that has a rule with ...
  needs_cleanup = 0x10,       // ... this flag
  when_fold_relu = 0x80,      // the rule is only tried with the option fold_relu_flag,
  when_short_conv = 0x200,    // kro_short_conv_flag,
  when_relaxed_precision = 0x400  // or relaxed_precision_flag
};

// Enters ops that only move numbers, or clamp them, beside the rules of their family. Where an encoding
// stands for a clamp, patterns look into no others, and through no others at it: one that is missing here
// costs time, never values.
void moves_numbers(std::initializer_list<std::string_view> ops);

// Enters a rule. Only for tables, while they are called.
void rule(int priority, Tree pattern, Cond when, Recipe replacement, uint32_t flags = 0);

}  // namespace rules

// ---- Priorities
//
// What the rules of each do. A new op mostly has some at 1000, where its client's name ends; at 2000, where
// it gets another form; from 2003 on, by `split`; and at 4010 and 4020, by `runs_in_vtcm`.
//
//      0          numbers get extents; a clamp behind a client's layer ends where the encoding does it, too
//    500,  501    clients' convolutions, matrix products and joins: groups, transposed operands, axes
//    999, 1000    all other clients' names become the library's own, and lists of numbers become shapes
//   1001 to 1010  what that leaves to do: scales of channels, dense layers, slices with strides
//   2000 to 2002  the few forms that later rules know: one clamp, tables for functions of bytes, layers that
//                 pad nothing, layers of floats; and a node for each graph input and output
//   2003 to 2010  pieces that fit into VTCM: single images, then channels, bands of rows, and last columns
//   2011, 2015    an op that only moves codes leaves a change of encoding to another, before or behind it
//   2012 to 2014  exchanges between depth, batch and space get ops that suit them, and are cut
//   2016 to 2019  slices and pads, also of each other, become one "SlicePad_shape"
//   2020 to 2026  a join of joins is one; what is cut out of a join, or padded, is made of its inputs. Ops of
//                 single image networks move into VTCM
//   2100          ops that ask what a tensor looks like become constants
//   3000, 3001    graph inputs are cut, padded and brought into VTCM while they are read
//   3999, 4000    layers go to the matrix or the vector unit, if that has room
//   4001 to 4005  ... and get their constants, each from those before; pads and resizes choose their forms
//   4009 to 4012  ops on croutons move into VTCM: a move there or back changes places with them
//   4020, 4021    the same for flat tensors
//   4100 to 4104  arithmetic on codes gets its fixed point, and names that only a move needed go
//   4200          what has just left VTCM doesn't go back there
//   4300          layers that no unit has taken are summed in real numbers
//   5000 to 5002  graph outputs read each piece where it lies; what is left over
