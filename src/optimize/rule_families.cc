/*
 * Turns short descriptions of an op into rewrite rules that cut it into pieces along an axis or
 * move its work into VTCM. Cutting goes through split, for which halve works out the size. For
 * VTCM, a VtcmForm says where operands and result lie: registered implementations are matched
 * against it when the rule is made, types and room are tested when it is tried, and the
 * replacement is built from the same form. Implementations therefore have to be registered before
 * these rules are entered.
 */
#include "include/rule_families.h"

#include <cmath>

#include "include/fa_alloc.h"
#include "include/lent_blocks.h"
#include "include/op_registry.h"
#include "include/tensor_classes.h"
#include "src/optimize/passes.h"

using pelk::Role;

namespace rules {

// ---- Pieces

Tree with(Tree op, Tag tag, Tree other) {
  // A copy of the operands is altered and a new tree made of it, so the pattern that split starts
  // from stays as it was.
  Trees operands(op.operands().begin(), op.operands().end());
  auto const is_meant = [&](Tree const& operand) { return operand.tag == tag; };
  if (std::ranges::none_of(operands, is_meant))
    throw std::invalid_argument(std::string(op.op.view()) + " has no operand " + tag.c_str());
  std::ranges::replace_if(operands, is_meant, other);
  Tree changed(op.op.view(), operands, op.more);
  changed.tag = op.tag;
  return changed;
}

static Tree renamed(Tree op, std::string_view name) {
  op.op = pelk::make_opname(name);
  return op;
}

// From this priority on, ops are cut so that pieces fit into VTCM. Floats stay in main memory: there, pieces
// would only bring copies.
constexpr int first_cut_for_room = 2000;

void split(int priority, Tree op, int axis, Size size, std::vector<Cut> cuts, Cond when,
           std::string_view name_of_pieces) {
  Tree piece = name_of_pieces.empty() ? op : renamed(op, name_of_pieces);
  // An operand without a piece of its own is sliced along the axis; where its extent there is 0 or
  // 1, it is used whole for the pieces, as in broadcasting.
  for (auto const& [x, own] : cuts)  // a scalar has no axes
    piece = with(piece, x, own ? *own : SELECT(DIM(x, axis) <= 1, x, TYPICAL_SLICE(x, "I")));
  // What the result is made of is not repeated: an op that lacks most of it is left whole, and fails.
  if (!cuts.empty() && !cuts[0].piece) when = DIM(cuts[0].operand, axis) != 1 && when;
  if (priority >= first_cut_for_room) when = DTYPE("*") != DType::Float32 && when;
  // The size test ends the rewriting: with an extent of 100 and size 32, pieces have at most 32
  // and the rule no longer applies to them.
  rule(priority, op, DIM("*", axis) > size && when, AUTOSPLIT(axis, "I", size, piece));
}

// Half the extent is rounded up to whole blocks: 100 on axis 3 gives 50, then 64; 20 on axis 1
// gives 10, then 16. An extent of 32 on axis 3 gives 32 again, which is not exceeded, so halving
// stops at one block even where the op does not fit.
void halve(int priority, Tree op, int axis, std::vector<Cut> cuts, Cond fits) {
  uint32_t const block = axis == 3 ? 32 : 8;
  split(priority, op, axis, ROUNDUP((DIM("*", axis) + 1) / 2, block), cuts, !fits);
}

// ---- Moves into VTCM

double Room::bytes(optim_config const& config) const {
  uint32_t const element = element_size(def.dtype);
  // An offset into the first block can cost another block: with extent 8, a size of 8 that starts
  // at 5 takes ceil(13 / 8) * 8 = 16.
  auto const in_blocks = [&](LayoutDef const& l) {
    double bytes = element;
    for (int i = 0; i < 4; ++i) {
      double const extent = l.extent(i);
      bytes *= std::ceil((first[i] % l.extent(i) + double(def.max_sizes[i])) / extent) * extent;
    }
    return bytes;
  };
  if (!as.into) return 0;
  if (as.blocked && element == 1)
    return in_blocks(config.disable_tall_croutons ? Ldefs::WideCrouton_8 : Ldefs::Crouton_8);
  if (as.blocked) return in_blocks(element == 2 ? Ldefs::Crouton_16 : Ldefs::Crouton_32);
  double bytes = element;
  for (int i = 0; i < 4; ++i) bytes *= def.max_sizes[i];
  return std::ceil(bytes / fa::unit_bytes) * fa::unit_bytes;
}

Room room_of(Context c, OpRef x, Moves const& as) { return {c.outdef(x), as, first_in_blocks(c, x)}; }

Cond fits_vtcm(std::vector<Resident> const& tensors, uint32_t times) {
  return [=](Context c) {
    double bytes = 0;
    for (Resident const& t : tensors) {
      Room room = room_of(c, t.x(c), t.as);
      if (t.type) room.def.dtype = (*t.type)(c);
      for (size_t i = 0; i < t.size.size(); ++i) room.def.max_sizes.at(i) = t.size[i](c);
      bytes += room.bytes(c.config);
    }
    return bytes * times <= c.config.vtcm_size;
  };
}

namespace {

// An implementation that a form may end in.
struct Row {
  pelk::Signature const* signature;
  std::span<Tree const> operands;  // of the form, that are also its own
  bool in_place;
};

bool is_read_in_vtcm(VtcmForm const& form, Tag x) {
  return std::ranges::count(form.fetched, x) || std::ranges::count(form.data, x, &Datum::operand);
}

// Whether tensors of a class lie where the moves take them.
bool lies(pelk::TensorKind const& kind, Moves const& as) {
  return as.into ? kind.tcm() && kind.blocked() == as.blocked : !kind.tcm();
}

// Whether an implementation has every operand and the result where the form says, whatever their types.
bool suits_form(VtcmForm const& form, Row const& row) {
  pelk::Signature const& signature = *row.signature;
  if (signature.count(Role::out) != 1 || !lies(*signature.kind(0, false), form.result)) return false;
  for (uint32_t i = 0; i < row.operands.size(); ++i) {
    // No kind means that the signature has no such operand. A kind without def is not tied to a
    // place, so none is tested.
    pelk::TensorKind const* const kind = signature.kind(i, true);
    bool const moves = is_read_in_vtcm(form, row.operands[i].tag);
    if (!kind || (kind->def && !lies(*kind, moves ? form.operands : not_moved))) return false;
  }
  return true;
}

std::vector<Row> rows_for(VtcmForm const& form) {
  std::vector<Row> rows;
  // The operands lie in memory from lasting, so rows can keep spans of them inside a condition
  // after this form is gone.
  std::span<Tree const> const operands = form.op.operands();
  for (auto const& [name, same] : form.by)
    for (pelk::op_reg_parms const& r : pelk::registered_ops(pelk::make_opname(name))) {
      // Under the form's own name an implementation must take exactly these operands; for another
      // op, just the first `same` are compared.
      if (!r.signature || (name == form.name && !r.signature->takes({uint32_t(operands.size()), 1})))
        continue;
      Row const row = {r.signature, operands.first(std::min(same, operands.size())), r.in_place};
      if (suits_form(form, row)) rows.push_back(row);
    }
  return rows;
}

// Whether the types at hand are those of an implementation.
bool takes_types(Context c, VtcmForm const& form, Row const& row) {
  static Tag const result = "*";
  if (!row.signature->kind(0, false)->makes(c.outdef(c.lookup(result)), c.graph)) return false;
  for (uint32_t i = 0; i < row.operands.size(); ++i) {
    pelk::TensorKind const& kind = *row.signature->kind(i, true);
    Tag const x = row.operands[i].tag;
    if (!kind.def || x.empty()) continue;
    OpDef const& op = c.opdef(c.lookup(x));
    // An operand left where it is may be a constant, and then the tensor itself is tested. One
    // that is read in VTCM is judged by its definition, since a move can stand between the
    // constant and the op.
    Tensor const* const constant = is_read_in_vtcm(form, x) ? nullptr : op.get_tensor();
    if (constant ? !kind.is(constant) : !kind.makes(op.output, c.graph)) return false;
  }
  return true;
}

// Whether the op that is made fits, and each change of layout in front of it.
bool fits(Context c, VtcmForm const& form, bool in_place) {
  static Tag const root = "*";
  auto const bytes = [&](OpRef x, Moves const& as) { return room_of(c, x, as).bytes(c.config); };
  double data = 0, most = 0;
  for (auto const& [tag, found] : form.data) {
    OpRef const x = c.lookup(tag);
    data += bytes(x, form.operands);
    // During a change of layout both versions need room at once. This is a peak of its own in
    // front of the op, so the larger of the two counts and not their sum.
    if (found && found->blocked != form.operands.blocked)
      most = std::max(most, bytes(x, form.operands) + bytes(x, *found));
  }
  for (Tag const x : form.fetched) data += bytes(c.lookup(x), form.operands);
  if (form.op.more) {
    OpDef const& op = c.opdef(c.lookup(form.op.tag.empty() ? root : form.op.tag));
    for (size_t i = form.op.operands().size(); i < op.inputs.size(); ++i)
      data += bytes(op.inputs[i], form.operands);
  }
  double const result = bytes(c.lookup(root), form.result);
  // With 3 MB of data and a result of 2 MB, an op in place needs 3 MB, any other 5 MB.
  most = std::max(most, in_place ? std::max(data, result) : data + result);
  return most <= c.config.vtcm_size;
}

}  // namespace

// Whether there is an implementation for the types at hand that satisfies a test.
template <class F> static Cond any_row(VtcmForm const& form, F test) {
  for (RunBy const& by : form.by)
    if (by.op != form.name) rely_on({pelk::make_opname(form.name), pelk::make_opname(by.op)});
  // The rows are gathered once, when the condition is made. With none the rule never applies; a
  // thorough check throws instead, so that this is noticed.
  return [=, rows = rows_for(form)](Context c) {
    if (rows.empty() && c.thorough) {
      std::string ops;
      for (RunBy const& by : form.by) ops += " " + by.op;
      throw std::logic_error("has no implementation in VTCM:" + ops);
    }
    return form.when(c) && std::ranges::any_of(rows, [&](Row const& row) {
             return takes_types(c, form, row) && test(c, row);
           });
  };
}

Cond implemented(VtcmForm const& form) {
  return any_row(form, [](Context, Row const&) { return true; });
}
Cond works(VtcmForm const& form) {
  return any_row(form, [=](Context c, Row const& row) { return fits(c, form, row.in_place); });
}

// What the form makes: all its data are brought to where it wants them.
static Tree in_vtcm(VtcmForm const& form, bool from_main_memory) {
  Tree op = renamed(form.op, form.name);
  // With the tag left on, build would look up the matched op and return it instead of making a new
  // one.
  op.tag = {};
  for (auto const& [x, found] : form.data) {
    Moves const as = found.value_or(form.operands);
    Tree moved = from_main_memory ? Op(as.into, x) : Tree(x);
    if (as.blocked != form.operands.blocked)
      moved = Op(form.operands.blocked ? "ForceFormat_Crouton" : "ForceFormat_Flat", moved);
    // A tag left on `moved` means that nothing was put around x, so the operand stays. Otherwise
    // like gives the move the shape and type of x, not those of the result.
    if (moved.tag.empty()) op = with(op, x, like(x, moved));
  }
  for (Tag const x : form.fetched) op = with(op, x, like(x, Op(form.operands.into, x)));
  return op;
}

void pull_in(int priority, VtcmForm const& form) {
  if (!form.result.into) throw std::invalid_argument("a result in main memory is not wanted in VTCM");
  rule(priority, Op(form.result.into, form.op), works(form), in_vtcm(form, true));
}

// The pattern has the data coming out of VTCM, so x names the tensor still in there and the
// replacement reads it directly. A result made in VTCM is moved out again for the users of the old
// one.
void push_out(int priority, VtcmForm const& form) {
  Tree found = form.op;
  for (auto const& [x, as] : form.data) found = with(found, x, Op(as.value_or(form.operands).out_of, x));
  Tree const made = in_vtcm(form, false);
  rule(priority, found, works(form), form.result.into ? Op(form.result.out_of, made) : made);
}

void runs_on_croutons_in_vtcm(VtcmForm const& form) {
  pull_in(4010, form);
  push_out(4010, form);
}
void runs_in_vtcm(VtcmForm const& form) {
  runs_on_croutons_in_vtcm(form);
  // A datum with Moves of its own keeps them, so one found in croutons gets a ForceFormat_Flat in
  // front of the op.
  VtcmForm flat = form;
  flat.operands = flat.result = flats;
  push_out(4020, flat);
}

// ---- Conditions

Cond same_shape(Ref a, Ref b) {
  // Sizes alone are compared; types and encodings may differ.
  return on_every_axis([&](int axis) { return DIM(a, axis) == DIM(b, axis); });
}

}  // namespace rules
