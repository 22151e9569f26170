// What holds for the rows of all units.
#include <cxxabi.h>

#include "tests/support/ops.h"

namespace {

void replace_all(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
    text = text.substr(0, at).append(to).append(text, at + from.size());
}

// Leaves only what stands between `open` and the next `close`, wherever they are.
void unwrap(std::string& text, std::string_view open, std::string_view close) {
  for (size_t at = text.find(open); at != text.npos; at = text.find(open, at)) {
    text.erase(text.find(close, at + open.size()), close.size());
    text.erase(at, open.size());
  }
}

// The implementation of a row, with tensor classes as op code names them, and S for a shape.
std::string function_of(test::Row const& row) {
  std::unique_ptr<char, decltype(&std::free)> const type(
      abi::__cxa_demangle(row.type->name(), nullptr, nullptr, nullptr), std::free);
  std::string text = type.get();
  unwrap(text, "ConcreteTensor<Tdefs::", ">");
  replace_all(text, "TensorShape<4u> const&", "S");
  replace_all(text, " >", ">");
  unwrap(text, "pelk::TypicalOp<&(", ")>");
  if (text.starts_with("int ")) text.erase(0, text.find(' ') + 1);  // only a template names its result
  return text;
}

// Costs and flags are kept by type, so those of a second row would silently be lost.
TEST(Rows, OfOneImplementationAgree) {
  for (pelk::string_tag_t const name : pelk::registered_op_names())
    for (test::Row const& row : pelk::registered_ops(name)) {
      test::Row const& first = *pelk::op_info_map_lookup(*row.type);
      EXPECT_TRUE(row.cost.fn == first.cost.fn && row.cost.value == first.cost.value &&
                  row.flags == first.flags)
          << name.view() << ": " << function_of(row);
    }
}

// Stored graphs name their ops so: where this fails, they can no longer be read.
TEST(Rows, KeepTheNamesOfTheirImplementations) {
  struct {
    char const* op;
    size_t row;
    char const* function;
  } const keys[] = {
      {"*Input", 0, "input_impl<Tensor>(Tensor&, S, S, S, Graph const&)"},
      {"*InputSlice", 5,
       "Input_ContiguousSlice_dma<PlainFloat16_TCM, PlainFloat16>(PlainFloat16_TCM&, S, S, S, S, S, S, "
       "Graph&)"},
      {"*InputSlicePad", 6,
       "Input_SlicePad_impl<PlainFloat_TCM, PlainFloat, Int32>(PlainFloat_TCM&, S, S, S, Int32 const&, S, S, "
       "S, Graph const&)"},
      {"*Output", 10, "output_via_dma_impl<Int32>(Int32 const&, S, Graph const&)"},
      {"*Output", 26, "output_via_tile_impl<F16Crouton>(F16Crouton const&, S, Graph const&)"},
      {"*OutputSlice", 10, "output_slice_via_dma_impl<Int32>(Int32 const&, S, S, Graph const&)"},
      {"*OutputSlice", 26, "output_slice_via_tile_impl<F16Crouton>(F16Crouton const&, S, S, Graph const&)"},
      {"Nop", 0, "nop_impl<Tensor, Tensor>(Tensor&, Tensor const&)"},
      {"NullRequant", 0, "null_requant_impl<QuantUint8, QuantUint8>(QuantUint8&, QuantUint8 const&)"},
      {"Quantize", 0, "quantize_zel_impl<QuantUint8, PlainFloat>(QuantUint8&, PlainFloat const&)"},
      {"Quantize", 2, "quantize_impl<QuantUint8, QuantUint8>(QuantUint8&, QuantUint8 const&)"},
      {"Quantize", 8,
       "quantize_f_to_x16_tile<QuantInt16, PlainFloat_TCM>(QuantInt16&, PlainFloat_TCM const&)"},
      {"Dequantize", 4, "dequantize_f_from_x16_tile<PlainFloat, QuantInt16>(PlainFloat&, QuantInt16 const&)"},
      {"Dequantize", 11, "dequantize_f_from_x8_tile<PlainFloat, QuantInt8>(PlainFloat&, QuantInt8 const&)"},
      {"Dequantize", 15, "dequantize_impl<PlainFloat, Tensor>(PlainFloat&, Tensor const&)"},
      {"Cast", 0, "requantize_impl<Tensor, Tensor>(Tensor&, Tensor const&)"},
      {"Requant_TableGen", 0, "requantize_tablegen_impl(QuantUint8&, Tensor const&, Tensor const&)"},
  };
  for (auto const& [op, row, function] : keys) {
    ASSERT_LT(row, test::rows(op).size()) << op;
    EXPECT_EQ(function_of(test::rows(op)[row]), function);
  }
}

}  // namespace
