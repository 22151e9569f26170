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
    drop_clamp(0, Op("TKA_Relu", LET("Inner", Op(name, "A", "B"))), 0.0f, INFINITY,
               has_unsigned_codes("*") && DTYPE("Inner") == DTYPE("*"), shaped("Inner", Op(name, "A", "B")),
               when_fold_relu);
}

// A bias of every channel is a sum like any other, where its codes can be added.
void biases() {
  rule(2002, Op("BiasAdd", "InA", "InB"),
       (has_type("InA", {QUint8, QUInt16, Float16}) || (DTYPE("InA") == QInt16 && ZERO_OFFSET("InA") == 0)) &&
           DTYPE("InA") == DTYPE("InB") && DTYPE("InA") == DTYPE("*"),
       Op("Add", "InA", "InB"));
}

// ---- Operands

// One number, or one channel, comes second.
void order_of_factors() {
  Tree const swapped = Op("Mul", "B", "A");
  rule(1001, Op("Mul", "A", "B"), is_single("A") && !is_single("B"), swapped);
  rule(2001, Op("Mul", "A", "B"), DIM("A", 3) == 1 && DIM("B", 3) > 1, swapped);
}

// The op repeats one channel by itself. The other operand must have all of them: else nothing would.
void tiles() {
  Tree const tile = Op("Tile", "A", "Multiples");
  Cond const repeats_a_channel = DIM("A", 0) == DIM("*", 0) && DIM("A", 1) == DIM("*", 1) &&
                                 DIM("A", 2) == DIM("*", 2) && DIM("A", 3) == 1 && DIM("B", 3) == DIM("*", 3);
  for (char const* const name : {"Add", "Mul", "Sub"}) {
    rule(2000, Op(name, tile, "B"), repeats_a_channel, Op(name, "A", "B"));
    rule(2000, Op(name, "B", tile), repeats_a_channel,
         name == std::string_view("Sub") ? Op(name, "B", "A") : Op(name, "A", "B"));
  }
}

// A vector of channels, blown up to the extents of the output.
void constant_vectors() {
  Cond const is_whole_vector = is_vector("B") && DIM("B", 3) == DIM("*", 3);
  for (Tree const& vector : {constant("B"), LET("B", Op("TableLookup", Op("$Const"), "Table"))})
    rule(4100, Op("Mul", "A", vector), is_whole_vector, Op("Mul", "A", typed("B", Op("Broadcast", "B"))));
}

// ---- Weighted sums

void weighted_sums() {
  rule(2000, Op("Add", Op("Mul", "A", "ScaleA"), Op("Mul", "B", "ScaleB")),
       DTYPE("A") == QUint8 && DTYPE("B") == QUint8 && DTYPE("*") == QUint8 && same_shape("*", "A") &&
           same_shape("*", "B") && is_single("ScaleA") && is_single("ScaleB"),
       Op("WeightedSum", "A", "B", "ScaleA", "ScaleB"));

  // Between an input and an output of the graph all is flat, but for a convolution of few channels.
  Tree const input = LET("In", Op("*Input", "Sel", "Orig", "Eff"));
  Tree const conv = LET("Conv", Op("ConvLayer_valid", "Act", "Weights", "Stride", "Bias", "Scale"));
  auto const sum = [](Tree a, Tree b) { return Op("WeightedSum", a, b, "ScaleA", "ScaleB"); };
  rule(2001, Op("*Output", LET("Sum", sum(input, conv)), "Output"), DIM("Sum", 3) < 16,
       Op("*Output", like("Sum", sum("In", through("ForceFormat_Flat", "Conv"))), "Output"));
}

// ---- Products with a convolution of one channel

// It can as well make all channels of the other factor.
void repeated_convolutions() {
  Trees const operands = list("Act", "Weights", "Stride", "Bias", "Scale");
  Tree const product = Op("Mul", "A", LET("Conv", Op("ConvLayer_valid", operands)));
  Cond const one_channel = DIM("Conv", 3) == 1 && DIM("Weights", 3) == 1 && DIM("Bias", 3) == 1 &&
                           DIM("Scale", 3) == 1 && DIM("A", 0) == DIM("Conv", 0) &&
                           DIM("A", 1) == DIM("Conv", 1) && DIM("A", 2) == DIM("Conv", 2);
  rule(2001, product, DIM("A", 3) > 32 && one_channel,
       AUTOSPLIT(3, "I", 32, Op("Mul", TYPICAL_SLICE("A", "I"), "Conv")));
  rule(2001, product, DIM("A", 3) > 1 && DIM("A", 3) <= 32 && one_channel,
       Op("Mul", "A", typed("Conv", shaped("A", Op("ConvLayer_valid_BCAST", operands)))));
}

// ---- Pieces

void pieces() {
  std::vector const both = {"A", "B"};
  auto const cut = [&](Tree const& op, Cond const& single_images, Size rows) {
    split_elements(2003, op, 0, 1, both, single_images);
    split_elements(2008, op, 1, rows, both);
  };
  Tree const weighted = Op("WeightedSum", "A", "B", "ScaleA", "ScaleB");
  for (char const* const name : {"Add", "Mul", "Sub", "Div", "Mul_flat"})
    cut(Op(name, "A", "B"), same_shape("A", "B"), TILE_HEIGHT);
  cut(weighted, same_shape("A", "B"), TILE_HEIGHT);
  for (char const* const name : {"Maximum", "Minimum"}) cut(Op(name, "A", "B"), ALWAYS, 8);

  for (char const* const name : {"Add", "Mul", "Sub", "Div", "Maximum", "Minimum"})
    split_elements(2004, Op(name, "A", "B"), 3, 256, both);
  split_elements(2004, weighted, 3, 256, both);
}

}  // namespace

void elementwise_rules() {
  names();
  folded_relus();
  order_of_factors();
  tiles();
  weighted_sums();
  repeated_convolutions();
  biases();
  pieces();
  constant_vectors();
}

}  // namespace rules
