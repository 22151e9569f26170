/*
 * Builds rules of one pattern for many ops: cutting a large output along an axis, and carrying an
 * op into VTCM from either side. pull_in and push_out share works(), which joins the caller's
 * condition, a size estimate and a check of the registered signatures. These conditions are
 * closures that run later, on a match. The last two compare shapes and quantized ranges.
 */
#include "include/rule_families.h"

#include "include/op_registry.h"
#include "include/tensor_classes.h"

using pelk::Role;

namespace rules {

// Only direct operands are compared, and each one with this tag is replaced, so an operand used
// twice changes in both places.
Tree with(Tree t, Tag tag, Tree other) {
  Trees operands(t.operands().begin(), t.operands().end());
  for (Tree& operand : operands)
    if (operand.tag == tag) operand = other;
  return LET(t.tag, {t.op.view(), operands, t.more});
}

void split(int priority, Tree op, int axis, Size size, std::vector<Cut> cuts, Cond when) {
  Tree piece = op;
  for (auto const& [x, own] : cuts) {
    // An operand whose extent on this axis differs from the output's, such as a broadcast 1, goes
    // whole to each piece.
    Tree const same = SELECT(DIM(x, axis) == DIM("*", axis), CHANGEDIM_SLICE(x, "I"), x);
    piece = with(piece, x, own.empty() ? same : own[0]);
  }
  rule(priority, op, DIM("*", axis) > size && when, AUTOSPLIT(axis, "I", size, piece));
}

// ---- Moves into VTCM

Cond fits_vtcm(std::vector<Tag> tensors, Moves as) {
  return [tensors = std::move(tensors), as](Context c) {
    double bytes = 0;  // whatever the extents, it does not wrap
    for (Tag const x : tensors) {
      OutputDef const& d = c.outdef(c.lookup(x));
      double elements = 1;
      for (int const i : {0, 1, 2, 3}) {
        // Blocked tensors round axes 1 and 2 up to 8 and axis 3 up to 32: 1x10x10x40 counts as
        // 1x16x16x64, or 16384 elements.
        uint64_t const block = !as.blocked || i == 0 ? 1 : i == 3 ? 32 : 8;
        elements *= double((d.max_sizes[i] + block - 1) / block * block);
      }
      bytes += elements * element_size(d.dtype);
    }
    return bytes < c.config.vtcm_size;
  };
}

namespace {

bool takes(Context c, pelk::TensorKind const& kind, Tag x, Moves const& m) {
  return kind.tcm() && kind.blocked() == m.blocked && kind.makes(c.outdef(c.lookup(x)), c.graph);
}

// Whether an implementation with this signature works on the match as f describes it.
bool implements(Context c, VtcmForm const& f, pelk::Signature const& signature) {
  // Input slots consume operands in order; slots of other roles don't advance i. Operands outside
  // f.data, and input slots of type Multi, skip the layout check.
  size_t i = 0;
  for (pelk::Slot const& s : signature.slots) {
    if (s.role == Role::out && !takes(c, *s.kind, "*", f.result)) return false;
    if (s.role != Role::in) continue;
    if (i == f.op.operands().size()) return false;
    Tag const x = f.op.operands()[i++].tag;
    bool const moves = std::count(f.data.begin(), f.data.end(), x);
    if (moves && s.kind->dtype != Multi && !takes(c, *s.kind, x, f.operands)) return false;
  }
  return true;
}

std::vector<pelk::Signature const*> implementations(std::string const& name) {
  auto rows = pelk::registered_ops(pelk::make_opname(name));
  if (rows.empty())  // a name such as "Op.tmp", which a later rule turns into "Op"
    rows = pelk::registered_ops(pelk::make_opname(name.substr(0, name.rfind('.'))));
  std::vector<pelk::Signature const*> all;
  for (pelk::op_reg_parms const& row : rows)
    if (row.signature) all.push_back(row.signature);
  return all;
}

}  // namespace

Cond works(VtcmForm const& f) {
  std::vector<Tag> tensors = f.data;
  tensors.push_back("*");
  // Signatures are looked up here, while the rule is being built, so the op must be registered by
  // then; with none, any_of is false and the rule never applies.
  return f.when && fits_vtcm(std::move(tensors), f.result) && [f, all = implementations(f.name)](Context c) {
    return std::any_of(all.begin(), all.end(), [&](auto* signature) { return implements(c, f, *signature); });
  };
}

void pull_in(int priority, VtcmForm const& f) {
  // into(op(x, y)) becomes op'(into(x), into(y)), where op' is f.name and only tensors in f.data
  // are wrapped.
  Tree moved = f.op;
  moved.op = pelk::make_opname(f.name);
  for (Tag const x : f.data) moved = with(moved, x, like(x, Op(f.operands.into, x)));
  rule(priority, Op(f.result.into, f.op), works(f), moved);
}

void push_out(int priority, VtcmForm const& f) {
  Tree found = f.op, moved = f.op;
  moved.op = pelk::make_opname(f.name);
  for (Tag const x : f.data) found = with(found, x, Op(f.operands.out_of, x));
  rule(priority, found, works(f), Op(f.result.out_of, moved));
}

// ---- Encodings

Cond same_shape(Ref a, Ref b) {
  return [=](Context c) {
    auto const &x = c.outdef(a(c)).max_sizes, &y = c.outdef(b(c)).max_sizes;
    return std::equal(x.begin(), x.begin() + 4, y.begin());
  };
}

Cond codes_within(Ref x, Real min, Real max) {
  return [=](Context c) {
    OutputDef const& d = c.outdef(x(c));
    // NAN fails the last comparison, so other types never pass. For QUint8 with stepsize 0.02 and
    // zero offset 0, a max of 6 lies at 300, past 254.5, and passes; with stepsize 0.05 it lies at
    // 120 and fails.
    float const top = d.dtype == QUint8 ? 255 : d.dtype == QUInt16 ? 65535 : NAN, zero = float(d.zero_offset);
    return min(c) / d.stepsize + zero <= 0.5f && max(c) / d.stepsize + zero >= top - 0.5f;
  };
}

}  // namespace rules
