// Where the ops of two operands run: in fast memory, if their data are there or their result is wanted there.
// So the sum behind two convolutions reads what they have made, and the next one reads the sum.
//
// In between, ops have names that end in ".tcm": they keep a rule from matching its own result.
#include "internal_includes/ewise_rules.h"

namespace rules {

namespace {

// An op, and the one that runs it on codes.
struct BinaryOp {
  char const* name;
  Ewise op;
  RunBy by;

  // It in fast memory, under its name and this ending.
  VtcmForm form(char const* ending, Moves const& as, std::vector<Datum> const& data = {"A", "B"}) const {
    return {.op = Op(name, "A", "B"),
            .data = data,
            .name = std::string(name) + ending,
            .by = {by},
            .operands = as,
            .when = on_codes(op, "A", "B")};
  }
};

// What is worked out from constants while the graph is prepared stays where it is, too.
Tree slice_of_constant(char const* tag) {
  return LET(tag, Op("SlicePad_shape_inplace", Op("$Const"), "Before", "Start", "Out", "Zero"));
}
Tree lookup_of(char const* tag, Tree const& constant) {
  return LET(tag, Op("TableLookup", constant, "Table"));
}

// Those of equal extents have an implementation of their own, under the name "Add.tcm".
void sums_in_croutons(BinaryOp const& add) {
  VtcmForm const any = add.form("", croutons);
  Cond const alike = same_shape("A", "B");
  runs_on_croutons_in_vtcm(
      {.op = any.op, .data = any.data, .name = "Add.tcm", .by = {"Add.tcm"}, .when = any.when && alike});
  runs_on_croutons_in_vtcm({.op = any.op, .data = any.data, .by = any.by, .when = any.when && !alike});
  push_out_beside_constants(4010, any);
  push_out_beside(4010, any, slice_of_constant("A"));
  push_out_beside(4010, any, slice_of_constant("B"));
}

void others_in_croutons(BinaryOp const& b) {
  VtcmForm const form = b.form(".tcm", croutons);
  runs_on_croutons_in_vtcm(form);
  push_out_beside_constants(4010, form);
}

void in_flat_tensors(VtcmForm const& form) {
  push_out(4020, form);
  push_out_beside_constants(4020, form);
}

void weighted_sums() {
  // Where one operand is flat and the other is not, few channels would leave croutons nearly empty.
  Cond const many = DIM("*", 3) >= 8;
  struct {
    std::vector<Datum> data;
    Moves as;
    Cond when;
  } const mixed[] = {{{{"A", flats}, "B"}, croutons, many},
                     {{"A", {"B", flats}}, croutons, many},
                     {{"A", {"B", croutons}}, flats, !many},
                     {{{"A", croutons}, "B"}, flats, !many},
                     {{"A", "B"}, flats, ALWAYS}};
  Tree const sum = Op("WeightedSum", "A", "B", "ScaleA", "ScaleB");
  auto const form = [&](std::vector<Datum> const& data, Moves const& as, Cond const& when) {
    return VtcmForm{.op = sum,
                    .data = data,
                    .name = "WeightedSum.tcm",
                    .by = {"WeightedSum"},
                    .operands = as,
                    .when = on_codes(Ewise::weighted_sum, "A", "B") && when};
  };
  runs_on_croutons_in_vtcm(form({"A", "B"}, croutons, ALWAYS));
  for (auto const& [data, as, when] : mixed) push_out(4020, form(data, as, when));
  rule(4100, Op("WeightedSum.tcm", "A", "B", "ScaleA", "ScaleB"), ALWAYS, sum);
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
  BinaryOp const add = {"Add", Ewise::add, {"addsub_op", 2}}, sub = {"Sub", Ewise::sub, {"addsub_op", 2}},
                 mul = {"Mul", Ewise::mul, {"mul_op", 2}},
                 most = {"Maximum", Ewise::maximum, {"minimax_op", 2}},
                 least = {"Minimum", Ewise::minimum, {"minimax_op", 2}};
  sums_in_croutons(add);
  for (BinaryOp const& b : {sub, mul, most, least}) others_in_croutons(b);
  push_out_beside(4010, mul.form("", croutons), lookup_of("B", slice_of_constant("Slice")));

  for (BinaryOp const& b : {most, least}) in_flat_tensors(b.form(".tcm", flats));
  for (BinaryOp const& b : {add, sub, mul}) {
    in_flat_tensors(b.form("", flats));
    push_out(4020, b.form("", flats, {"A", {"B", croutons}}));
    push_out(4020, b.form("", flats, {{"A", croutons}, "B"}));
  }
  push_out_beside(4020, mul.form("", flats), LET("A", Op("Quantize", "Real")));
  push_out_beside(4020, mul.form("", flats), lookup_of("B", Op("$Const")));

  weighted_sums();
  flat_products();
  for (BinaryOp const& b : {sub, mul, most, least})
    rule(4100, Op(b.form(".tcm", croutons).name, "A", "B"), ALWAYS, Op(b.name, "A", "B"));
}

}  // namespace rules
