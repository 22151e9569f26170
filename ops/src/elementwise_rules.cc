// What becomes of two-operand ops before it is known where they run.
#include "include/rule_shapes.h"
#include "internal_includes/ewise_rules.h"

namespace rules {

namespace {

// ---- Names

void names() {
  for (auto const& [theirs, ours] :
       {std::pair("Add", "Add"), std::pair("Subtract", "Sub"), std::pair("Multiply", "Mul"),
        std::pair("Divide", "Div"), std::pair("Minimum", "Minimum"), std::pair("Maximum", "Maximum")})
    rule(1000, Op(std::string("TKA_ElementWise") + theirs, "A", "B"), ALWAYS, Op(ours, "A", "B"));
}

// A sum whose result is clamped at 0 can as well be stored in an encoding that begins there.
void folded_relus() {
  for (char const* const name : {"TKA_ElementWiseAdd", "TKA_ElementWiseSubtract", "TKA_ElementWiseMultiply"})
    rule(0, Op("TKA_Relu", LET("Inner", Op(name, "A", "B"))),
         has_type("*", {QUint8, QUInt16}) && DTYPE("Inner") == DTYPE("*") && ZERO_OFFSET("*") == 0,
         shaped("Inner", Op(name, "A", "B")), when_fold_relu);
}

// A bias of every channel is a sum like any other, where its codes can be added.
void biases() {
  rule(2002, Op("BiasAdd", "InA", "InB"),
       (has_type("InA", {QUint8, QUInt16, Float16}) || (DTYPE("InA") == QInt16 && ZERO_OFFSET("InA") == 0)) &&
           DTYPE("InA") == DTYPE("InB") && DTYPE("InA") == DTYPE("*"),
       Op("Add", "InA", "InB"));
}

// ---- Pieces

void pieces() {
  for (char const* const name : {"Add", "Mul", "Sub", "Div", "Maximum", "Minimum"}) {
    Tree const op = Op(name, "A", "B");
    bool const is_extreme = name == std::string_view("Maximum") || name == std::string_view("Minimum");
    auto const fit = [](int axis) { return reaches("A", axis) && reaches("B", axis); };
    split(2003, op, 0, 1, {"A", "B"}, is_extreme ? fit(0) : same_shape("A", "B"));
    split(2004, op, 3, 256, {"A", "B"}, fit(3));
    split(2008, op, 1, is_extreme ? 8 : TILE_HEIGHT, {"A", "B"}, fit(1));
  }
}

}  // namespace

void elementwise_rules() {
  names();
  folded_relus();
  biases();
  pieces();
}

}  // namespace rules
