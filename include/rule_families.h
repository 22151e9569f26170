// Rules that nearly every op family needs, each written once: cuts into pieces, moves into fast memory
// (VTCM), look-up tables.
//
//   Tree const lookup = Op("TableLookup", "In", "Table");
//   split(2008, lookup, 0, 1, {"In"});            // single images
//   split(2008, lookup, 1, TILE_HEIGHT, {"In"});  // bands of rows
//   runs_in_vtcm({.op = lookup, .data = {"In"}});
#pragma once
#include "include/rule.h"

namespace rules {

// ---- Pieces

// An op with another operand in place of its own that is called `tag`. Throws where it has none.
Tree with(Tree op, Tag tag, Tree other);

// An operand that is cut with the output, and what a piece reads of it. Left open, it is the same stretch, as
// far as the operand goes. One of extent 1 stays whole; but where it is the first, the op does.
struct Cut {
  Tag operand;
  std::optional<Tree> piece;  // the split is called "I"
  Cut(char const* tag) : operand(tag) {}
  Cut(char const* tag, Tree t) : operand(tag), piece(t) {}
};

// The op in pieces of at most `size` along an axis, where it is longer; from priority 2000 on, floats stay
// whole. Operands that are ops have a tag, by LET. Pieces have the op's name, unless they are given another.
void split(int priority, Tree op, int axis, Size size, std::vector<Cut> cuts, Cond when = ALWAYS,
           std::string_view name_of_pieces = {});

// ---- Moves into VTCM

// The moves between main memory and VTCM: a pair for tensors in croutons, a pair for flat ones.
struct Moves {
  char const *into, *out_of;
  bool blocked;
};
constexpr Moves croutons = {"ConvLayer.opt.activations_to_vtcm", "ConvLayer.opt.activations_from_vtcm", true};
constexpr Moves flats = {"flat_to_vtcm", "flat_from_vtcm", false};
// Of a result that is made in main memory.
constexpr Moves not_moved = {};

// A tensor, or a piece of one, as it will lie in VTCM: it knows its bytes. Every question whether something
// fits there counts these, and nothing else.
struct Room {
  OutputDef def;
  Moves as = croutons;
  // Where it begins in its first block. A window on another tensor consists of the other's blocks.
  std::array<uint32_t, 4> first = {};

  // Of whole blocks, of the kind of crouton that the graph's options allow. It never wraps.
  double bytes(optim_config const&) const;
};
// The output of a node. Until its turn comes, a slice or a pad counts as a window.
Room room_of(Context, OpRef, Moves const& = croutons);

// A tensor in VTCM: a node's output, or one like it that is still to be made.
struct Resident {
  Ref x;
  Moves as = croutons;
  std::vector<Size> size = {};  // four extents, where they are others than those of x
  std::optional<Ex<DType>> type = {};
};
// Whether these tensors fit into VTCM together, so many `times`: fits_vtcm({{"In", flats}, {"*"}}).
Cond fits_vtcm(std::vector<Resident> const&, uint32_t times = 1);
// The op in two pieces along an axis, and these again, until it fits or has only one block there.
void halve(int priority, Tree op, int axis, std::vector<Cut> cuts, Cond fits);

// An operand that an op reads in VTCM.
struct Datum {
  Tag operand;
  // How it lies there before, if not as the op wants it: its layout is then changed in VTCM.
  std::optional<Moves> found;
  Datum(char const* tag) : operand(tag) {}
  Datum(char const* tag, Moves const& m) : operand(tag), found(m) {}
};

// An op that later rules make of another.
struct RunBy {
  std::string op;
  size_t same_operands;  // so many, the first ones, are those of the other op; what follows is its own
  RunBy(std::string const& name, size_t same = SIZE_MAX) : op(name), same_operands(same) {}
  RunBy(char const* name, size_t same = SIZE_MAX) : op(name), same_operands(same) {}
};

// An op that can run on data in VTCM. Operands that are not listed stay where they are.
//
//   {.op = Op("Add", "A", "B"), .data = {"A", "B"}, .name = "Add.tcm", .by = {"addsub_op"}}
struct VtcmForm {
  Tree op;
  std::vector<Datum> data;
  std::vector<Tag> fetched = {};  // operands that push_out does not find in VTCM, but moves there
  // What is made; another name keeps a rule from matching its own result.
  std::string name = std::string(pelk::without_package(op.op));
  std::vector<RunBy> by = {name};  // the ops whose implementations will run it
  Moves operands = croutons, result = operands;
  Cond when = ALWAYS;
};

// Whether some implementation takes the operands and makes the result where the form says, for the types at
// hand; and whether, besides, all of it fits. A move without this test makes ops that nothing implements, and
// the graph cannot be prepared. For rules that pull_in and push_out cannot say; all inputs of an OpV count.
Cond implemented(VtcmForm const&);
Cond works(VtcmForm const&);

// into(op(x)) becomes op(into(x)): the result is wanted in VTCM, so the op runs there.
void pull_in(int priority, VtcmForm const&);
// op(out_of(x)) becomes out_of(op(x)): the data are in VTCM, so the op runs there.
void push_out(int priority, VtcmForm const&);
// Both at the usual priority: for ops on croutons.
void runs_on_croutons_in_vtcm(VtcmForm const&);
// ... and push_out for flat tensors: for ops on either.
void runs_in_vtcm(VtcmForm const&);

// ---- Tables

// x through a table of 256 codes. Most generators make theirs from the encoding of x and further operands.
inline Tree through_table(Tag x, Tree const& table) {
  return Op("TableLookup", x, shaped(gen_Shape(1, 1, 1, 256), table));
}
inline Trees encoding_of(Tag x) {
  return list(gen_ConstScalar_f32(STEPSIZE(x)), gen_ConstScalar_i32(ZERO_OFFSET(x)));
}
template <class... T> Tree table_lookup(Tag x, std::string_view generator, T... more) {
  return through_table(x, Op(generator, encoding_of(x), more...));
}

// ---- Conditions

// test(0) && ... && test(3): on_every_axis([](int i) { return DIM("Start", i) == 0; }).
template <class F> Cond on_every_axis(F test) { return test(0) && test(1) && test(2) && test(3); }
Cond same_shape(Ref, Ref);
// Whether it is one number, or one for each channel: a scalar has no axes.
inline Cond is_single(Ref x) {
  return RANK(x) == 0 || on_every_axis([&](int axis) { return DIM(x, axis) == 1; });
}
inline Cond is_vector(Ref x) { return DIM(x, 0) == 1 && DIM(x, 1) == 1 && DIM(x, 2) == 1; }

}  // namespace rules
