// Where the ops of two operands run: in fast memory, if their data are there or their result is wanted there.
// So the sum behind two convolutions reads what they have made, and the next one reads the sum.
//
// In between, ops have names that end in ".tcm": they keep a rule from matching its own result.
#include "internal_includes/ewise_rules.h"

namespace rules {

namespace {

// An op, and what its implementations in fast memory are called.
struct BinaryOp {
  char const* name;
  Ewise op;
  RunBy by;
};

// What is worked out from constants while the graph is prepared stays where it is, too.
Tree slice_of_constant(char const* tag) {
  return LET(tag, Op("SlicePad_shape_inplace", Op("$Const"), "Before", "Start", "Out", "Zero"));
}
Tree lookup_of(char const* tag, Tree const& constant) {
  return LET(tag, Op("TableLookup", constant, "Table"));
}

// Sums of equal extents have an implementation of their own, under the name "Add.tcm".
void sums_in_croutons(VtcmForm const& form) {
  VtcmForm alike = form, others = form;
  alike.by = {"Add.tcm"};
  alike.when = form.when && same_shape("A", "B");
  others.name = "Add";
  others.when = form.when && !same_shape("A", "B");
  runs_on_croutons_in_vtcm(alike);
  runs_on_croutons_in_vtcm(others);

  VtcmForm any = form;
  any.name = "Add";
  push_out_beside_constants(4010, any);
  push_out_beside(4010, any, slice_of_constant("A"));
  push_out_beside(4010, any, slice_of_constant("B"));
}

void in_croutons(BinaryOp const& b) {
  VtcmForm form = {.op = Op(b.name, "A", "B"),
                   .data = {"A", "B"},
                   .name = std::string(b.name) + ".tcm",
                   .by = {b.by},
                   .when = on_codes(b.op, "A", "B")};
  if (b.op == Ewise::add) return sums_in_croutons(form);
  runs_on_croutons_in_vtcm(form);
  push_out_beside_constants(4010, form);
  form.name = b.name;
  if (b.op == Ewise::mul) push_out_beside(4010, form, lookup_of("B", slice_of_constant("Slice")));
}

void in_flat_tensors(BinaryOp const& b) {
  bool const is_extreme = b.op == Ewise::maximum || b.op == Ewise::minimum;
  VtcmForm form = {.op = Op(b.name, "A", "B"),
                   .data = {"A", "B"},
                   .name = std::string(b.name) + (is_extreme ? ".tcm" : ""),
                   .by = {b.by},
                   .operands = flats,
                   .when = on_codes(b.op, "A", "B")};
  push_out(4020, form);
  push_out_beside_constants(4020, form);
  if (is_extreme) return;
  if (b.op == Ewise::mul) {
    push_out_beside(4020, form, LET("A", Op("Quantize", "Real")));
    push_out_beside(4020, form, lookup_of("B", Op("$Const")));
  }
  form.data = {"A", {"B", croutons}};
  push_out(4020, form);
  form.data = {{"A", croutons}, "B"};
  push_out(4020, form);
}

void weighted_sums() {
  VtcmForm const form = {.op = Op("WeightedSum", "A", "B", "ScaleA", "ScaleB"),
                         .data = {"A", "B"},
                         .name = "WeightedSum.tcm",
                         .by = {"WeightedSum"},
                         .when = on_codes(Ewise::weighted_sum, "A", "B")};
  runs_on_croutons_in_vtcm(form);

  // Where one operand is flat and the other is not, few channels would leave croutons nearly empty.
  auto const beside_flat = [&](std::vector<Datum> const& data, Moves const& as, Cond when) {
    VtcmForm other = form;
    other.data = data;
    other.operands = other.result = as;
    other.when = form.when && when;
    push_out(4020, other);
  };
  beside_flat({{"A", flats}, "B"}, croutons, DIM("*", 3) >= 8);
  beside_flat({"A", {"B", flats}}, croutons, DIM("*", 3) >= 8);
  beside_flat({"A", {"B", croutons}}, flats, DIM("*", 3) < 8);
  beside_flat({{"A", croutons}, "B"}, flats, DIM("*", 3) < 8);
  beside_flat({"A", "B"}, flats, ALWAYS);
  rule(4100, Op("WeightedSum.tcm", "A", "B", "ScaleA", "ScaleB"), ALWAYS, form.op);
}

// Behind a join, a product is of flat tensors.
void flat_products() {
  push_out(4020, {.op = Op("Mul_flat", "A", "B"),
                  .data = {"B"},
                  .by = {RunBy("mul_op", 2)},
                  .operands = flats,
                  .when = on_codes(Ewise::mul, "A", "B")});
  rule(4021, Op("Mul_flat", "A", "B"), ALWAYS, Op("Mul", "A", "B"));
}

}  // namespace

void elementwise_vtcm_rules() {
  for (BinaryOp const& b : {BinaryOp{"Add", Ewise::add, {"addsub_op", 2}},
                            {"Sub", Ewise::sub, {"addsub_op", 2}},
                            {"Mul", Ewise::mul, {"mul_op", 2}},
                            {"Maximum", Ewise::maximum, {"minimax_op", 2}},
                            {"Minimum", Ewise::minimum, {"minimax_op", 2}}}) {
    in_croutons(b);
    in_flat_tensors(b);
  }
  weighted_sums();
  flat_products();
  for (char const* const name : {"Sub", "Mul", "Maximum", "Minimum"})
    rule(4100, Op(std::string(name) + ".tcm", "A", "B"), ALWAYS, Op(name, "A", "B"));
}

}  // namespace rules
