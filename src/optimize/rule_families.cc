#include "include/rule_families.h"

#include <cmath>

#include "include/op_registry.h"
#include "include/tensor_classes.h"

using pelk::Role;

namespace rules {

// ---- Pieces

Tree with(Tree op, Tag tag, Tree other) {
  Trees operands(op.operands().begin(), op.operands().end());
  auto const is_meant = [&](Tree const& operand) { return operand.tag == tag; };
  if (std::ranges::none_of(operands, is_meant))
    throw std::invalid_argument(std::string(op.op.view()) + " has no operand " + tag.c_str());
  std::ranges::replace_if(operands, is_meant, other);
  Tree changed(op.op.view(), operands, op.more);
  changed.tag = op.tag;
  return changed;
}

void split(int priority, Tree op, int axis, Size size, std::vector<Cut> cuts, Cond when) {
  Tree piece = op;
  for (auto const& [x, own] : cuts)
    piece = with(piece, x, own ? *own : SELECT(DIM(x, axis) == DIM("*", axis), TYPICAL_SLICE(x, "I"), x));
  rule(priority, op, DIM("*", axis) > size && when, AUTOSPLIT(axis, "I", size, piece));
}

// ---- Moves into VTCM

double tiled_bytes(OutputDef const& d, std::array<uint32_t, 4> tile) {
  double bytes = element_size(d.dtype);
  for (size_t i = 0; i < tile.size(); ++i) {
    double const step = std::max(tile[i], 1u);
    bytes *= std::ceil(d.max_sizes[i] / step) * step;
  }
  return bytes;
}

static double bytes_in_vtcm(Context c, std::span<Tag const> tensors, Moves const& as) {
  constexpr std::array<uint32_t, 4> largest_block = {1, 8, 8, 32}, element = {1, 1, 1, 1};
  double bytes = 0;
  for (Tag const x : tensors)
    bytes += tiled_bytes(c.outdef(c.lookup(x)), as.blocked ? largest_block : element);
  return bytes;
}

Cond fits_vtcm(std::vector<Tag> tensors, Moves as) {
  return [=](Context c) { return bytes_in_vtcm(c, tensors, as) < c.config.vtcm_size; };
}

namespace {

bool takes(Context c, pelk::TensorKind const& kind, OpRef x, Moves const& as) {
  return kind.tcm() && kind.blocked() == as.blocked && kind.makes(c.outdef(x), c.graph);
}

// Whether an implementation with this signature takes the data and makes the result as the form describes.
bool implements(Context c, VtcmForm const& form, OpRef result, pelk::Signature const& signature) {
  std::span<Tree const> operands = form.op.operands();
  for (auto const& [role, kind] : signature.slots) {
    if (role == Role::out && !takes(c, *kind, result, form.result)) return false;
    if (role != Role::in) continue;
    if (operands.empty()) return false;
    Tag const x = operands.front().tag;
    operands = operands.subspan(1);
    bool const moves = std::ranges::count(form.data, x) != 0, any_class = kind->dtype == Multi;
    if (moves && !any_class && !takes(c, *kind, c.lookup(x), form.operands)) return false;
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

Cond works(VtcmForm const& form) {
  Tag const result = "*";
  Cond const fits = [=](Context c) {
    double const bytes =
        bytes_in_vtcm(c, form.data, form.operands) + bytes_in_vtcm(c, {&result, 1}, form.result);
    return bytes < c.config.vtcm_size;
  };
  Cond const implemented = [=, all = implementations(form.name)](Context c) {
    return std::ranges::any_of(
        all, [&](auto* signature) { return implements(c, form, c.lookup(result), *signature); });
  };
  return form.when && fits && implemented;
}

static Tree in_vtcm(VtcmForm const& form) {
  Tree op = form.op;
  op.op = pelk::make_opname(form.name);
  return op;
}

void pull_in(int priority, VtcmForm const& form) {
  Tree moved = in_vtcm(form);
  for (Tag const x : form.data) moved = with(moved, x, like(x, Op(form.operands.into, x)));
  rule(priority, Op(form.result.into, form.op), works(form), moved);
}

void push_out(int priority, VtcmForm const& form) {
  Tree found = form.op;
  for (Tag const x : form.data) found = with(found, x, Op(form.operands.out_of, x));
  rule(priority, found, works(form), Op(form.result.out_of, in_vtcm(form)));
}

// ---- Conditions

Cond same_shape(Ref a, Ref b) {
  return on_every_axis([&](int axis) { return DIM(a, axis) == DIM(b, axis); });
}

}  // namespace rules
