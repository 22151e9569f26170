// Codes of one encoding become codes of another, and elements of one type those of another.
#include "include/rule_families.h"
#include "internal_includes/linearclip.h"
#include "internal_includes/lookup_table.h"

// Requantize and Cast share one implementation, which hands the whole conversion to assign_front.
// The rules bring the client's op to Requantize, drop it where the encodings agree, make a table
// lookup of bytes into bytes, and cut what remains into pieces for the vector memory.
template <class Out, class In> int requantize_impl(Out& out, In const& in) { return assign_front(out, in); }

// The function is the identity on real numbers, so the table expresses nothing but the change from
// one encoding to the other.
int requantize_tablegen_impl(cls::QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, std::identity());
}

void requantize_ops() {
  using cls::QUint16Crouton_TCM;
  op<requantize_impl<QUint16Crouton_TCM, QUint16Crouton_TCM>>("Requantize");
  op<requantize_impl<Tensor, Tensor>>("Requantize");
  op<requantize_impl<Tensor, Tensor>>("Cast");
  op<requantize_tablegen_impl>("Requant_TableGen");
}

namespace rules {

void requantize_rules() {
  Tree const requantize = Op("Requantize", "Input");
  moves_numbers({"Requantize"});
  // Both Dynamic inputs have to be the constant 0 and the shape has to stay as it is; otherwise
  // this rule leaves the TKA_Convert alone.
  rule(1000, Op("TKA_Convert", "Input", "Dynamic_In", "Dynamic_Out"),
       CONST_INT("Dynamic_In", 0) == 0 && CONST_INT("Dynamic_Out", 0) == 0 && same_shape("Input", "*"),
       requantize);
  for (int const priority : {2000, 2002, 4100, 4101})  // other rules leave such ops behind
    rule(priority, requantize, SAME_ENCODING("Input", "*"), "Input");
  rule(2004, requantize, DTYPE("Input") == QUint8 && DTYPE("*") == QUint8,
       table_lookup("Input", "Requant_TableGen"));

  split(2005, requantize, 0, 1, {"Input"});
  split(2005, requantize, 3, 256, {"Input"});
  split(2006, requantize, 1, TILE_HEIGHT, {"Input"});

  runs_on_croutons_in_vtcm({.op = requantize, .data = {"Input"}});
  runs_in_vtcm(
      {.op = requantize, .data = {"Input"}, .by = {"linearclip"}, .when = becomes_linearclip("Input")});
}

}  // namespace rules
