// An op on bytes and one constant number is a function of a byte: a table.
#include "internal_includes/ewise_rules.h"
#include "internal_includes/lookup_table.h"
#include "kernels/elementwise.h"

using cls::QuantUint8;

// The generators differ only in the function they hand to make_lut_from_function; the data operand
// itself is not an input, just its step size and zero offset. The rules below supply these with
// encoding_of, and through_table then applies the finished table to the data.
int max_tablegen_impl(QuantUint8& out, Tensor const& c, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset,
                                [c = value(c)](float x) { return kernels::maximum_of(c, x); });
}
int min_tablegen_impl(QuantUint8& out, Tensor const& c, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset,
                                [c = value(c)](float x) { return kernels::minimum_of(c, x); });
}
int add_tablegen_impl(QuantUint8& out, Tensor const& c, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, [c = value(c)](float x) { return x + c; });
}
int mul_tablegen_impl(QuantUint8& out, Tensor const& c, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, [c = value(c)](float x) { return x * c; });
}
// Reversed, the constant is what is subtracted from.
int sub_tablegen_impl(QuantUint8& out, Tensor const& c, Tensor const& stepsize, Tensor const& zero_offset,
                      Tensor const& reverse) {
  // The rules pass 0 or 1. With c = 3 and x = 5, the flag 1 gives 3 - 5 = -2 and the flag 0 gives
  // 5 - 3 = 2.
  bool const is_reverse = std::abs(value(reverse)) >= 1;
  auto const f = [=, c = value(c)](float x) { return is_reverse ? c - x : x - c; };
  return make_lut_from_function(out, stepsize, zero_offset, f);
}

void elementwise_table_ops() {
  op<max_tablegen_impl>("Max_TableGen");
  op<min_tablegen_impl>("Min_TableGen");
  op<add_tablegen_impl>("Add_TableGen");
  op<sub_tablegen_impl>("Sub_TableGen");
  op<mul_tablegen_impl>("Mul_TableGen");
}

namespace rules {

void elementwise_table_rules() {
  // The type checks name both operands outright, so only the shape and single-element checks
  // depend on which one is the constant. The data must have the shape of the result, since a table
  // maps element to element and cannot broadcast.
  auto const of_bytes = [](char const* data, char const* constant) {
    return DTYPE("A") == QUint8 && DTYPE("B") == QUint8 && DTYPE("*") == QUint8 && is_single(constant) &&
           same_shape(data, "*");
  };
  // A constant is the second operand, where that makes no difference. In between, the op has another name:
  // of two constants, each would come second for ever.
  struct {
    char const *name, *generator;
    int priority;
  } const ops[] = {{"Maximum", "Max_TableGen", 2001},
                   {"Minimum", "Min_TableGen", 2001},
                   {"Add", "Add_TableGen", 2002},
                   {"Mul", "Mul_TableGen", 2001}};
  for (auto const& [name, generator, priority] : ops) {
    std::string const swapped = std::string(name) + ".swapped";
    // Add(constant, x) becomes Add.swapped(x, constant), and the next rule gives it back its plain
    // name with the operands in their new order.
    rule(2000, Op(name, constant("A"), "B"), ALWAYS, Op(swapped, "B", "A"));
    rule(2001, Op(swapped, "A", "B"), ALWAYS, Op(name, "A", "B"));
    rule(priority, Op(name, "A", constant("B")), of_bytes("A", "B"),
         through_table("A", Op(generator, "B", encoding_of("A"))));
  }
  // The table takes the encoding of the data operand, not of the constant, because its entries are
  // indexed by the data's codes.
  auto const difference = [](char const* data, char const* constant, int32_t reverse) {
    Tree const table = Op("Sub_TableGen", constant, encoding_of(data), gen_ConstScalar_i32(reverse));
    return through_table(data, table);
  };
  rule(2001, Op("Sub", "A", constant("B")), of_bytes("A", "B"), difference("A", "B", 0));
  // Subtraction cannot swap its operands, so a constant in front keeps its meaning through the
  // flag 1, and the data operand is B here.
  rule(2001, Op("Sub", constant("A"), "B"), of_bytes("B", "A"), difference("B", "A", 1));
}

}  // namespace rules
