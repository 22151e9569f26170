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

Tree constant(char const* tag) { return LET(tag, Op("$Const")); }

// A constant stays where it is.
void push_out_beside_constants(int priority, BinaryOp const& b, VtcmForm form) {
  form.op = Op(b.name, constant("A"), "B");
  form.data = {"B"};
  push_out(priority, form);
  form.op = Op(b.name, "A", constant("B"));
  form.data = {"A"};
  push_out(priority, form);
}

void in_croutons(BinaryOp const& b) {
  VtcmForm const form = {.op = Op(b.name, "A", "B"),
                         .data = {"A", "B"},
                         .name = std::string(b.name) + ".tcm",
                         .by = {b.by},
                         .when = on_codes(b.op, "A", "B")};
  VtcmForm plain = form;
  plain.name = b.name;
  if (b.op != Ewise::add) {
    pull_in(4010, form);
    push_out(4010, form);
    push_out_beside_constants(4010, b, form);
    return;
  }
  // Sums of equal extents have an implementation of their own, under that very name.
  VtcmForm alike = form;
  alike.by = {"Add.tcm"};
  alike.when = form.when && same_shape("A", "B");
  plain.when = form.when && !same_shape("A", "B");
  for (VtcmForm const& f : {alike, plain}) {
    pull_in(4010, f);
    push_out(4010, f);
  }
  plain.when = form.when;
  push_out_beside_constants(4010, b, plain);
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
  push_out_beside_constants(4020, b, form);
  if (is_extreme) return;
  form.data = {"A", {"B", croutons}};
  push_out(4020, form);
  form.data = {{"A", croutons}, "B"};
  push_out(4020, form);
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
  for (char const* const name : {"Sub", "Mul", "Maximum", "Minimum"})
    rule(4100, Op(std::string(name) + ".tcm", "A", "B"), ALWAYS, Op(name, "A", "B"));
}

}  // namespace rules
