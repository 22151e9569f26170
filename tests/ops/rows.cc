// What holds for the rows of all units.
#include <cxxabi.h>

#include <sstream>

#include "tests/support/ops.h"

namespace {

// The search goes on behind what was put in, so a replacement that contains `from` is not replaced
// again and the loop ends. Neighbours are still found: with " >" replaced by ">", "a > >" becomes
// "a> >" and then "a>>".
void replace_all(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
    text = text.substr(0, at).append(to).append(text, at + from.size());
}

// Leaves only what stands between `open` and the next `close`, wherever they are.
void unwrap(std::string& text, std::string_view open, std::string_view close) {
  // Searching again from where `open` stood also finds one that follows directly or is nested
  // inside. Each `open` needs a `close` behind it, since erase() throws when find() has returned
  // npos.
  for (size_t at = text.find(open); at != text.npos; at = text.find(open, at)) {
    // The end goes first, as erasing the beginning would shift the text under the place just
    // found. ConcreteTensor<Tdefs::Int32>& becomes Int32& this way.
    text.erase(text.find(close, at + open.size()), close.size());
    text.erase(at, open.size());
  }
}

// The implementation of a row, with tensor classes as op code names them, and S for a shape.
std::string function_of(test::Row const& row) {
  // __cxa_demangle allocates its result with malloc, so free has to release it.
  std::unique_ptr<char, decltype(&std::free)> const type(
      abi::__cxa_demangle(row.type->name(), nullptr, nullptr, nullptr), std::free);
  std::string text = type.get();
  // The order of these steps counts. Tensor classes lose their wrapper first, so that parameters
  // become plain names, and the spaces before > go before the last unwrap, which looks for )>
  // without one. What is left reads like quantize_impl<QuantUint8, QuantUint8>(QuantUint8&,
  // QuantUint8 const&).
  unwrap(text, "ConcreteTensor<Tdefs::", ">");
  replace_all(text, "TensorShape<4u> const&", "S");
  replace_all(text, " >", ">");
  unwrap(text, "pelk::TypicalOp<&(", ")>");
  if (text.starts_with("int ")) text.erase(0, text.find(' ') + 1);  // only a template names its result
  return text;
}

// Costs and flags are kept by type, so those of a second row would silently be lost.
TEST(Rows, OfOneImplementationAgree) {
  // Rows of the same type share one entry in the map. Where two of them differ, at least one
  // differs from that entry, whichever row it was made from, so comparing each row with the entry
  // is enough.
  for (pelk::string_tag_t const name : pelk::registered_op_names())
    for (test::Row const& row : pelk::registered_ops(name)) {
      test::Row const& first = *pelk::op_info_map_lookup(*row.type);
      EXPECT_TRUE(row.cost.fn == first.cost.fn && row.cost.value == first.cost.value &&
                  row.flags == first.flags)
          << name.view() << ": " << function_of(row);
    }
}

// Its operands, the output first, without shapes.
std::string tensors_of(test::Row const& row) {
  // The last opening bracket begins the parameters. The template arguments before it have commas
  // of their own and would otherwise be read as operands.
  std::string const function = function_of(row);
  std::stringstream parameters(function.substr(function.rfind('(') + 1));
  std::string all;
  // Splitting at commas works because function_of() has reduced the parameters to simple names.
  // The first substr drops the space behind a comma, the second cuts off const, & and the closing
  // bracket.
  for (std::string type; std::getline(parameters, type, ',');) {
    type = type.substr(type.find_first_not_of(' '));
    type = type.substr(0, type.find_first_of(" &)"));
    // Shapes and the graph are no tensors. Of output_via_dma_impl<Int32>(Int32 const&, S, Graph
    // const&) just Int32 is left, while a conversion from PlainFloat to QuantUint8 reads
    // QuantUint8<PlainFloat.
    if (type != "S" && type != "Graph") all += (all.empty() ? "" : "<") + type;
  }
  return all;
}

// Those whose tests go through all rows there are, and so would not miss one. Of rows that cost the same the
// first is taken, so their order counts too.
TEST(Rows, OfMovesAndConversionsAreAllThere) {
  using enum pelk::OpFlags;
  // A run of neighbouring rows with the same flags. Groups follow the order of the rows, so the
  // same flags may come again in a later group, as they do for activations_to_vtcm.
  struct Group {
    uint64_t flags;
    // Rows are separated by spaces, and a literal that is continued on the next line needs one at
    // its end: without it two rows would melt into one word.
    char const* tensors;
  };
  // The same operands may stand twice in a list, as QuantUint8_TCM<QUint8Crouton_TCM does for
  // ForceFormat_Flat. These are two rows, and both have to be there.
  struct {
    char const* op;
    std::vector<Group> rows;
  } const cases[] = {
      {"ForceFormat_Flat",
       {{0,
         "QuantUint8_TCM<QuantUint8_TCM QuantUint8<QuantUint8 QuantInt8_TCM<QuantInt8_TCM "
         "QuantInt8<QuantInt8 QuantUint16_TCM<QuantUint16_TCM QuantUint16<QuantUint16 PlainFloat<PlainFloat "
         "PlainFloat_TCM<PlainFloat_TCM PlainFloat16<PlainFloat16 PlainFloat16_TCM<PlainFloat16_TCM"},
        {uses_zel,
         "QuantUint8_TCM<QUint8Crouton_TCM QuantUint8<QUint8Crouton QuantUint8_TCM<QUint8WideCrouton_TCM "
         "QuantUint8<QUint8WideCrouton QuantInt8_TCM<QInt8Crouton_TCM QuantInt8<QInt8Crouton "
         "QuantUint16<QUint16Crouton QuantUint16_TCM<QUint16Crouton_TCM PlainFloat16<F16Crouton "
         "PlainFloat16_TCM<F16Crouton_TCM QuantUint8_TCM<QUint8Crouton_TCM "
         "QuantUint8_TCM<QUint8WideCrouton_TCM QuantInt8_TCM<QInt8Crouton_TCM "
         "QuantUint16_TCM<QUint16Crouton_TCM PlainFloat16_TCM<F16Crouton_TCM"}}},
      {"ForceFormat_Crouton",
       {{uses_zel,
         "QUint8Crouton<QuantUint8 QUint8Crouton_TCM<QuantUint8_TCM QUint8WideCrouton<QuantUint8 "
         "QUint8WideCrouton_TCM<QuantUint8_TCM QInt8Crouton<QuantInt8 QInt8Crouton_TCM<QuantInt8_TCM "
         "QUint16Crouton<QuantUint16 F16Crouton<PlainFloat16 F16Crouton_TCM<PlainFloat16_TCM "
         "QUint16Crouton_TCM<QuantUint16_TCM QUint8Crouton_TCM<QuantUint8_TCM "
         "QUint8WideCrouton_TCM<QuantUint8_TCM QUint16Crouton_TCM<QuantUint16_TCM "
         "F16Crouton_TCM<PlainFloat16_TCM"},
        {null_exec,
         "QUint8Crouton<QUint8Crouton QUint8Crouton_TCM<QUint8Crouton_TCM "
         "QUint8WideCrouton<QUint8WideCrouton QUint8WideCrouton_TCM<QUint8WideCrouton_TCM "
         "QInt8Crouton<QInt8Crouton QInt8Crouton_TCM<QInt8Crouton_TCM QUint16Crouton<QUint16Crouton "
         "QUint16Crouton_TCM<QUint16Crouton_TCM F16Crouton<F16Crouton F16Crouton_TCM<F16Crouton_TCM"}}},
      {"ConvLayer.opt.activations_to_vtcm",
       {{0,
         "QUint8Crouton_TCM<QuantUint8 QInt8Crouton_TCM<QuantInt8 QUint8WideCrouton_TCM<QuantUint8 "
         "QUint8Crouton_TCM<QUint8Crouton QInt8Crouton_TCM<QInt8Crouton"},
        {uses_zel, "QUint16Crouton_TCM<QuantUint16"},
        {0, "QUint16Crouton_TCM<QUint16Crouton"},
        {uses_zel, "F16Crouton_TCM<PlainFloat16"},
        {0, "F16Crouton_TCM<F16Crouton QUint8WideCrouton_TCM<QUint8WideCrouton"}}},
      {"ConvLayer.opt.activations_from_vtcm",
       {{uses_zel,
         "QUint8Crouton<QUint8Crouton_TCM QInt8Crouton<QInt8Crouton_TCM QUint16Crouton<QUint16Crouton_TCM "
         "F16Crouton<F16Crouton_TCM QUint8WideCrouton<QUint8WideCrouton_TCM"}}},
      {"flat_to_vtcm",
       {{uses_zel,
         "QuantUint8_TCM<QuantUint8 QuantUint16_TCM<QuantUint16 PlainFloat_TCM<PlainFloat "
         "PlainFloat16_TCM<PlainFloat16 Int32_TCM<Int32"}}},
      {"flat_from_vtcm",
       {{uses_zel,
         "QuantUint8<QuantUint8_TCM QuantInt8<QuantInt8_TCM QuantUint16<QuantUint16_TCM "
         "QuantInt16<QuantInt16_TCM PlainFloat<PlainFloat_TCM Int32<Int32_TCM "
         "PlainFloat16<PlainFloat16_TCM"}}},
      {"ConvLayer.opt.weights_to_vtcm",
       {{uses_dma | no_fold,
         "SWeights_TCM<SWeights pkSWeights_TCM<pkSWeights F16Weights_TCM<F16Weights "
         "WeightsF16_TCM<WeightsF16 pkWeightsF16_TCM<pkWeightsF16 QuantInt8_TCM<QuantInt8 "
         "QuantUint8_TCM<QuantUint8 PlainFloat16_TCM<PlainFloat16"}}},
      {"ConvLayer.opt.bias_to_vtcm",
       {{uses_dma | no_fold,
         "PlainFloat16_TCM<PlainFloat16 Int32_TCM<Int32 QuantInt32_TCM<QuantInt32 "
         "PlainFloat_TCM<PlainFloat"}}},
      {"Quantize",
       {{uses_zel, "QuantUint8<PlainFloat QuantUint8_TCM<PlainFloat_TCM"},
        {0, "QuantUint8<QuantUint8"},
        {uses_zel,
         "QuantUint16<PlainFloat QuantUint16_TCM<PlainFloat_TCM QUint16Crouton<PlainFloat "
         "QUint16Crouton_TCM<PlainFloat_TCM QuantInt16<PlainFloat QuantInt16<PlainFloat_TCM"}}},
      {"Dequantize",
       {{uses_zel,
         "PlainFloat<QuantUint16 PlainFloat_TCM<QuantUint16_TCM PlainFloat<QUint16Crouton "
         "PlainFloat_TCM<QUint16Crouton_TCM PlainFloat<QuantInt16 PlainFloat<QuantUint8 "
         "PlainFloat_TCM<QuantUint8_TCM PlainFloat<QUint8Crouton PlainFloat_TCM<QUint8Crouton_TCM "
         "PlainFloat<QUint8WideCrouton PlainFloat_TCM<QUint8WideCrouton_TCM PlainFloat<QuantInt8 "
         "PlainFloat_TCM<QuantInt8_TCM PlainFloat<QInt8Crouton PlainFloat_TCM<QInt8Crouton_TCM"},
        {0, "PlainFloat<Tensor"}}},
      {"*InputSlice",
       {{uses_dma,
         "QuantUint8_TCM QuantInt8_TCM QuantInt16_TCM QuantUint16_TCM PlainFloat_TCM PlainFloat16_TCM"}}},
      {"*Output",
       {{uses_dma,
         "QuantUint8 QuantUint8_TCM QuantUint16 QuantUint16_TCM QuantInt8 QuantInt8_TCM QuantInt16 "
         "QuantInt16_TCM QuantInt32 QuantInt32_TCM Int32 Int32_TCM PlainFloat PlainFloat_TCM PlainFloat16 "
         "PlainFloat16_TCM"},
        {uses_zel,
         "QUint8Crouton QUint8Crouton_TCM QInt8Crouton QInt8Crouton_TCM QUint8WideCrouton "
         "QUint8WideCrouton_TCM QUint16Crouton QUint16Crouton_TCM QInt32Crouton QInt32Crouton_TCM F16Crouton "
         "F16Crouton_TCM"}}},
  };
  // One line for each row, so that a failed comparison shows which row is missing, new, moved or
  // has other flags.
  auto const line = [](std::string const& tensors, uint64_t flags) {
    return tensors + " " + std::to_string(flags) + "\n";
  };
  // Keeps the order of the rows and their repetitions. Sorting them or dropping doubles would hide
  // just what is tested here.
  auto const found = [&](std::string const& op) {
    std::string all;
    for (test::Row const& row : test::rows(op)) all += line(tensors_of(row), row.flags);
    return all;
  };
  for (auto const& [op, rows] : cases) {
    std::string expected;
    for (auto const& [flags, tensors] : rows) {
      // Extraction skips the white space between words, and each word takes the flags of its
      // group.
      std::stringstream words(tensors);
      for (std::string word; words >> word;) expected += line(word, flags);
    }
    EXPECT_EQ(found(op), expected) << op;
  }
  // A slice of an output has one shape more among its parameters. As tensors_of() leaves shapes
  // out, both lists have to be the same, flags included.
  EXPECT_EQ(found("*OutputSlice"), found("*Output"));
}

// Stored graphs name their ops so: where this fails, they can no longer be read.
TEST(Rows, KeepTheNamesOfTheirImplementations) {
  // An op name and the index of a row among the rows of that op. An index shifts when a row is
  // added before it: Int32 is row 10 of *Output behind five quantized classes with two rows each,
  // and F16Crouton is row 26 behind 16 flat rows and 10 of other croutons.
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
    // Stops when there are fewer rows than that, as the next line would read beyond the end of the
    // list.
    ASSERT_LT(row, test::rows(op).size()) << op;
    // The whole signature is compared, so renaming a function, changing its template arguments or
    // parameters, or putting another row in front of it makes this fail.
    EXPECT_EQ(function_of(test::rows(op)[row]), function);
  }
}

}  // namespace
