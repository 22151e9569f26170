// Rules that nearly every op family needs, each written once: cuts into pieces, moves into fast memory
// (VTCM), look-up tables.
//
//   Tree const lookup = Op("TableLookup", "In", "Table");
//   split(2008, lookup, 0, 1, {"In"});            // single images
//   split(2008, lookup, 1, TILE_HEIGHT, {"In"});  // bands of rows
//   pull_in(4010, {lookup, {"In"}, "TableLookup"});
//   push_out(4010, {lookup, {"In"}, "TableLookup"});
#pragma once
#include <set>

#include "include/op_unit.h"
#include "include/rule.h"

namespace rules {

// t with another operand in place of the one called `tag`.
inline Tree with(Tree t, Tag const& tag, Tree const& other) {
  for (Tree& operand : t.operands)
    if (operand.tag == tag) operand = other;
  return t;
}

// An operand that is cut with the output, and what a piece reads of it. Where that is left open, it is the
// same stretch, and an operand that does not span the axis stays whole.
struct Cut {
  Tag operand;
  Trees piece = {};
  Cut(char const* tag) : operand(tag) {}
  Cut(char const* tag, Tree t) : operand(tag), piece{t} {}
};

// The op in pieces of at most `size` along an axis.
inline void split(int priority, Tree op, int axis, Size size, std::vector<Cut> cuts, Cond when = ALWAYS) {
  Tree piece = op;
  for (auto const& [x, own] : cuts) {
    Tree const same = SELECT(DIM(x, axis) == DIM("*", axis), CHANGEDIM_SLICE(x, "I"), x);
    piece = with(piece, x, own.empty() ? same : own[0]);
  }
  rule(priority, op, DIM("*", axis) > size && when, AUTOSPLIT(axis, "I", size, piece));
}

// The moves between main memory and VTCM: a pair for tensors in croutons, a pair for flat ones.
struct Moves {
  char const *into, *out_of;
  bool blocked;
};
constexpr Moves croutons = {"ConvLayer.opt.activations_to_vtcm", "ConvLayer.opt.activations_from_vtcm", true};
constexpr Moves flats = {"flat_to_vtcm", "flat_from_vtcm", false};

// Whether these tensors fit into VTCM together.
inline Cond fits_vtcm(std::vector<Tag> tensors, Moves as = croutons) {
  return [=](Context c) {
    uint64_t bytes = 0;
    for (Tag const& x : tensors) {
      OutputDef const& d = c.outdef(c.lookup(x));
      auto const up = [&](int i, uint64_t n) {
        return as.blocked ? (d.max_sizes[i] + n - 1) / n * n : d.max_sizes[i];
      };
      bytes += d.max_sizes[0] * up(1, 8) * up(2, 8) * up(3, 32) * element_size(d.dtype);
    }
    return bytes < c.config.vtcm_size;
  };
}

// An op with a form for data in VTCM, under the same name or another.
struct VtcmForm {
  Tree op;
  std::vector<Tag> data;  // the operands that move
  std::string name;
  Cond when = ALWAYS;
  Moves operands = croutons, result = croutons;
};

// Whether some implementation takes the data and makes the result in VTCM, for the types at hand, and all of
// it fits. A move without this test makes ops that nothing implements, and the graph cannot be prepared.
inline Cond works(VtcmForm const& f) {
  auto const takes = [=](Context c, pelk::Slot const& s, Tag const& x, Moves const& m) {
    if (s.role == pelk::Role::in && s.kind->dtype == Multi) return true;
    return s.kind->tcm() && s.kind->blocked() == m.blocked && s.kind->makes(c.outdef(c.lookup(x)), c.graph);
  };
  auto const implements = [=](Context c, pelk::Signature const& signature) {
    size_t i = 0;
    for (pelk::Slot const& s : signature.slots) {
      if (s.role == pelk::Role::out && !takes(c, s, "*", f.result)) return false;
      if (s.role != pelk::Role::in) continue;
      if (i == f.op.operands.size()) return false;
      Tag const& x = f.op.operands[i++].tag;
      if (std::count(f.data.begin(), f.data.end(), x) && !takes(c, s, x, f.operands)) return false;
    }
    return true;
  };
  Cond const implemented = [=](Context c) {
    auto rows = pelk::registered_ops(pelk::make_opname(f.name));
    if (rows.empty())  // a name such as "Op.tmp", which a later rule turns into "Op"
      rows = pelk::registered_ops(pelk::make_opname(f.name.substr(0, f.name.rfind('.'))));
    return std::any_of(rows.begin(), rows.end(), [&](pelk::op_reg_parms const& row) {
      return row.signature && implements(c, *row.signature);
    });
  };
  std::vector<Tag> tensors = f.data;
  tensors.push_back("*");
  return f.when && implemented && fits_vtcm(tensors, f.result);
}

// into(op(x)) becomes op(into(x)): the result is wanted in VTCM, so the op runs there.
inline void pull_in(int priority, VtcmForm const& f) {
  Tree moved = f.op;
  moved.op = pelk::make_opname(f.name);
  for (Tag const& x : f.data) moved = with(moved, x, like(x, Op(f.operands.into, x)));
  rule(priority, Op(f.result.into, f.op), works(f), moved);
}

// op(out_of(x)) becomes out_of(op(x)): the data are in VTCM, so the op runs there.
inline void push_out(int priority, VtcmForm const& f) {
  Tree found = f.op, moved = f.op;
  moved.op = pelk::make_opname(f.name);
  for (Tag const& x : f.data) found = with(found, x, Op(f.operands.out_of, x));
  rule(priority, found, works(f), Op(f.result.out_of, moved));
}

// x through a table of 256 codes, which `generator` makes from the encoding of x and further operands.
template <class... T> Tree table_lookup(Tag x, std::string generator, T const&... more) {
  Tree const step = gen_ConstScalar_f32(STEPSIZE(x)), zero = gen_ConstScalar_i32(ZERO_OFFSET(x));
  return Op("TableLookup", x, shaped(gen_Shape(1, 1, 1, 256), Op(generator, step, zero, more...)));
}

// Ops with constants that were made for one output encoding. A rule that would give such an op another one
// puts a "Requantize" behind it instead. A family enters its ops beside the rules that make the constants.
inline std::set<std::string>& fixed_encoding() {
  static auto& names = *new std::set<std::string>;
  return names;
}

inline Cond same_shape(Ref a, Ref b) {
  return DIM(a, 0) == DIM(b, 0) && DIM(a, 1) == DIM(b, 1) && DIM(a, 2) == DIM(b, 2) && DIM(a, 3) == DIM(b, 3);
}

// No code of x stands for a value outside min to max, so a clamp to them changes nothing.
inline Cond codes_within(Ref x, Real min, Real max) {
  return [=](Context c) {
    OutputDef const& d = c.outdef(x(c));
    float const top = d.dtype == QUint8 ? 255 : d.dtype == QUInt16 ? 65535 : NAN, zero = float(d.zero_offset);
    return min(c) / d.stepsize + zero <= 0.5f && max(c) / d.stepsize + zero >= top - 0.5f;
  };
}

}  // namespace rules
