// Rules that nearly every op family needs, each written once: cuts into pieces, moves into fast memory
// (VTCM), look-up tables.
//
//   Tree const lookup = Op("TableLookup", "In", "Table");
//   split(2008, lookup, 0, 1, {"In"});            // single images
//   split(2008, lookup, 1, TILE_HEIGHT, {"In"});  // bands of rows
//   pull_in(4010, {lookup, {"In"}, "TableLookup"});
//   push_out(4010, {lookup, {"In"}, "TableLookup"});
#pragma once
#include "include/rule.h"

namespace rules {

// ---- Pieces

// An op with another operand in place of its own that is called `tag`. Throws where it has none.
Tree with(Tree op, Tag tag, Tree other);

// An operand that is cut with the output, and what a piece reads of it. Where that is left open, it is the
// same stretch, and an operand that does not span the axis stays whole.
struct Cut {
  Tag operand;
  std::optional<Tree> piece;  // the split is called "I"
  Cut(char const* tag) : operand(tag) {}
  Cut(char const* tag, Tree t) : operand(tag), piece(t) {}
};

// The op in pieces of at most `size` along an axis, where it is longer. Those of its operands that are ops
// themselves have a tag, by LET.
void split(int priority, Tree op, int axis, Size size, std::vector<Cut> cuts, Cond when = ALWAYS);

// ---- Moves into VTCM

// The moves between main memory and VTCM: a pair for tensors in croutons, a pair for flat ones.
struct Moves {
  char const *into, *out_of;
  bool blocked;
};
constexpr Moves croutons = {"ConvLayer.opt.activations_to_vtcm", "ConvLayer.opt.activations_from_vtcm", true};
constexpr Moves flats = {"flat_to_vtcm", "flat_from_vtcm", false};

// The bytes of a tensor whose extents are rounded up to multiples of those of a tile. It never wraps.
double tiled_bytes(OutputDef const&, std::array<uint32_t, 4> tile);
// Whether these tensors fit into VTCM together.
Cond fits_vtcm(std::vector<Tag> tensors, Moves as = croutons);

// An op with a form for data in VTCM, under the same name or another.
struct VtcmForm {
  Tree op;
  std::vector<Tag> data;  // the operands that move
  std::string name;       // of the form; "Op.tmp" has the implementations of "Op", if none of its own
  Cond when = ALWAYS;
  Moves operands = croutons, result = croutons;
};

// Whether some implementation takes the data and makes the result in VTCM, for the types at hand, and all of
// it fits. A move without this test makes ops that nothing implements, and the graph cannot be prepared.
Cond works(VtcmForm const&);

// into(op(x)) becomes op(into(x)): the result is wanted in VTCM, so the op runs there.
void pull_in(int priority, VtcmForm const&);
// op(out_of(x)) becomes out_of(op(x)): the data are in VTCM, so the op runs there.
void push_out(int priority, VtcmForm const&);

// ---- Tables

// x through a table of 256 codes, which `generator` makes from the encoding of x and further operands.
template <class... T> Tree table_lookup(Tag x, std::string_view generator, T... more) {
  Tree const step = gen_ConstScalar_f32(STEPSIZE(x)), zero = gen_ConstScalar_i32(ZERO_OFFSET(x));
  return Op("TableLookup", x, shaped(gen_Shape(1, 1, 1, 256), Op(generator, step, zero, more...)));
}

// ---- Conditions

// test(0) && ... && test(3): on_every_axis([](int i) { return DIM("Start", i) == 0; }).
template <class F> Cond on_every_axis(F test) { return test(0) && test(1) && test(2) && test(3); }
Cond same_shape(Ref, Ref);

}  // namespace rules
