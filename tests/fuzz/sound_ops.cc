#include "tests/fuzz/sound_ops.h"

#include "include/dtype.h"
#include "tests/support/descriptions.h"

namespace fuzz {
namespace {

using kernels::coords;
using Operand = SoundOp::Operand;
using enum DType;

struct Format {
  DType type;
  kernels::encoding codes = {};
};
constexpr Format bytes = {QUint8, {1 / 16.0f, 100}}, fine = {QUint8, {1 / 32.0f, 7}},
                 words = {QUInt16, {1 / 256.0f, 30000}}, floats = {Float32}, halves = {Float16},
                 integers = {Int32};
constexpr Format weight_codes = {QUint8, {1 / 64.0f, 128}}, signed_weights = {QInt8, {1 / 64.0f, 0}},
                 wide_codes = {QInt32, {1 / 1024.0f, 0}};
constexpr Format all[] = {bytes, words, floats, halves, integers}, codes[] = {bytes, words};

constexpr coords odd = {1, 5, 6, 3}, blocks = {1, 8, 8, 32};

OutputDef def(coords size, Format const& f) { return test::Descriptions::def(size, f.type, f.codes); }
Operand data(coords size, Format const& f) { return {def(size, f), {}}; }

Operand constant(coords size, Format const& f) {
  size_t const elements = size_t(size[0]) * size[1] * size[2] * size[3];
  std::vector<float> numbers(elements);
  std::vector<uint8_t> small(elements);
  std::vector<uint16_t> medium(elements);
  std::vector<int32_t> wide(elements);
  for (size_t i = 0; i < elements; ++i) {
    numbers[i] = float(i * 7 % 33) / 16 - 1;
    small[i] = uint8_t(i * 37);
    medium[i] = uint16_t(i * 3700);
    wide[i] = int32_t(i * 37 % 251);
  }
  return {def(size, f), f.type == Float32           ? bytes_of(numbers)
                        : element_size(f.type) == 1 ? bytes_of(small)
                        : element_size(f.type) == 2 ? bytes_of(medium)
                                                    : bytes_of(wide)};
}
Operand ints(coords size, std::vector<int32_t> const& numbers) {
  return {def(size, integers), bytes_of(numbers)};
}
Operand list(std::vector<int32_t> const& numbers) {
  return ints({1, 1, 1, uint32_t(numbers.size())}, numbers);
}
Operand number(float x) { return {def({1, 1, 1, 1}, floats), bytes_of(std::vector{x})}; }
Operand pads(std::vector<int32_t> const& amounts) {
  return ints({1, 1, uint32_t(amounts.size() / 2), 2}, amounts);
}
Operand shape(coords size) { return {def(size, integers), Bytes()}; }

class Ops {
 public:
  std::vector<SoundOp> made;

  Ops() {
    layers();
    images();
    elementwise();
    along_axes();
    shapes();
    encodings();
    detection();
    single_networks();
  }

 private:
  void add(char const* name, std::vector<Operand> operands, std::vector<OutputDef> outputs) {
    made.push_back({name, std::move(operands), std::move(outputs)});
  }
  void add(char const* name, std::vector<Operand> operands, coords size, Format const& f) {
    add(name, std::move(operands), {def(size, f)});
  }

  void layers() {
    Operand const once = list({1, 1}), twice = list({2, 2}), one = list({1}), two = list({2}),
                  around = pads({1, 1, 1, 1}), nothing = pads({0, 0, 0, 0});
    for (Format const& f : codes) {
      add("TKA_Conv2d",
          {data(odd, f), constant({3, 3, 3, 8}, weight_codes), constant({1, 1, 1, 8}, wide_codes), once,
           around, one, once},
          {1, 5, 6, 8}, f);
      add("TKA_Conv2d",
          {data(blocks, f), constant({1, 1, 32, 32}, weight_codes), constant({1, 1, 1, 32}, wide_codes),
           twice, nothing, one, once},
          {1, 4, 4, 32}, f);
      add("TKA_Conv2d",
          {data({1, 5, 6, 4}, f), constant({3, 3, 2, 4}, weight_codes), constant({1, 1, 1, 4}, wide_codes),
           once, around, two, once},
          {1, 5, 6, 4}, f);
      add("TKA_Conv2d",
          {data(odd, f), constant({2, 2, 3, 8}, weight_codes), constant({1, 1, 1, 8}, wide_codes), once,
           nothing, one, twice},
          {1, 3, 4, 8}, f);
      add("TKA_Conv2d_w_scale",
          {data(odd, f),
           constant({3, 3, 3, 8}, signed_weights),
           constant({1, 1, 1, 8}, integers),
           once,
           around,
           one,
           once,
           {def({1, 1, 1, 8}, floats), bytes_of(std::vector(8, 1 / 64.0f))}},
          {1, 5, 6, 8}, f);
      add("DepthwiseConvLayerWithDilation",
          {data(blocks, f), constant({3, 3, 32, 1}, weight_codes), shape({1, 1, 1, 1}),
           constant({1, 1, 1, 32}, floats), constant({1, 1, 1, 32}, floats), once},
          {1, 6, 6, 32}, f);
      add("DepthwiseConvLayerWithDilation",
          {data(blocks, f), constant({3, 3, 32, 1}, weight_codes), shape({1, 2, 2, 1}),
           constant({1, 1, 1, 32}, floats), constant({1, 1, 1, 32}, floats), once},
          {1, 3, 3, 32}, f);
      add("DepthwiseConvLayerWithDilation",  // over time, and with gaps
          {data({1, 1, 48, 32}, f), constant({1, 17, 32, 1}, weight_codes), shape({1, 1, 1, 1}),
           constant({1, 1, 1, 32}, floats), constant({1, 1, 1, 32}, floats), list({1, 2})},
          {1, 1, 16, 32}, f);
      add("TKA_FullyConnected",
          {data({1, 1, 3, 16}, f), constant({1, 1, 8, 16}, weight_codes), constant({1, 1, 1, 8}, wide_codes)},
          {1, 1, 3, 8}, f);
    }
    add("TKA_Conv2d",
        {data(odd, floats), constant({3, 3, 3, 4}, floats), constant({1, 1, 1, 4}, floats), once, around, one,
         once},
        {1, 5, 6, 4}, floats);
    for (Format const& f : {bytes, floats})
      add("TKA_MatMul", {data({1, 2, 5, 8}, f), data({1, 2, 8, 6}, f), list({0}), list({0})}, {1, 2, 5, 6},
          f);
  }

  void images() {
    for (Format const& f : {bytes, words, floats}) {
      Operand const x = data(blocks, f), twos = list({2, 2}), nothing = pads({0, 0, 0, 0}), no = list({0});
      add("TKA_PoolMax2d", {x, twos, twos, nothing}, {1, 4, 4, 32}, f);
      add("TKA_PoolMax2d", {data(odd, f), list({3, 3}), list({1, 1}), pads({1, 1, 1, 1})}, odd, f);
      add("TKA_PoolMax2d", {x, list({1, 1}), twos, nothing}, {1, 4, 4, 32}, f);
      add("TKA_PoolAvg2d", {x, twos, twos, nothing, no}, {1, 4, 4, 32}, f);
      add("TKA_PoolAvg2d", {data(odd, f), list({3, 3}), list({1, 1}), pads({1, 1, 1, 1}), no}, odd, f);
      add("TKA_ResizeBilinear", {x, no, list({1})}, {1, 16, 16, 32}, f);
      add("TKA_ResizeBilinear", {data(odd, f), list({1}), no}, {1, 9, 11, 3}, f);
      add("TKA_ResizeNearestNeighbor", {x, no, no}, {1, 16, 16, 32}, f);
    }
  }

  void elementwise() {
    coords const row = {1, 1, 1, 3};
    for (Format const& f : codes)
      for (char const* const op : {"TKA_ElementWiseAdd", "TKA_ElementWiseSubtract", "TKA_ElementWiseMultiply",
                                   "TKA_ElementWiseMinimum", "TKA_ElementWiseMaximum"}) {
        add(op, {data(blocks, f), data(blocks, f)}, blocks, f);
        add(op, {data(odd, f), constant(row, f)}, odd, f);
      }
    for (char const* const op : {"TKA_ElementWiseAdd", "TKA_ElementWiseMaximum", "TKA_ElementWiseDivide"})
      add(op, {data(odd, floats), data(odd, floats)}, odd, floats);
    add("TKA_ElementWiseDivide", {data(odd, bytes), data(odd, fine)}, odd, bytes);
    for (Format const& f : {bytes, words, floats}) {
      add("TKA_ElementWisePower", {data(odd, f), number(2)}, odd, f);
      add("TKA_ElementWisePower", {data(odd, f), number(-1.5f)}, odd, f);
      add("TKA_ElementWisePower", {number(3), data(odd, f)}, odd, f);
      add("TKA_Relu1", {data(odd, f)}, odd, f);
      add("TKA_Relu6", {data(blocks, f)}, blocks, f);
      add("TKA_ReluMinMax", {data(odd, f), number(-1), number(2)}, odd, f);
      add("TKA_Prelu", {data(odd, f), constant(row, f)}, odd, f);
      add("Clamp", {data(odd, f), number(-1), number(2)}, odd, f);
    }
    for (char const* const op :
         {"TKA_ElementWiseEqual", "TKA_ElementWiseNotEqual", "TKA_ElementWiseLess",
          "TKA_ElementWiseLessEqual", "TKA_ElementWiseGreater", "TKA_ElementWiseGreaterEqual", "LogicalAnd"})
      add(op, {data(odd, bytes), data(odd, bytes)}, odd, bytes);
    for (char const* const op : {"TKA_ElementWiseFloor", "TKA_Gelu", "TKA_HardSwish", "Ceiling", "Reciprocal",
                                 "TKA_ElementWiseSquareRoot", "Neg"})
      add(op, {data(odd, bytes)}, odd, bytes);
    add("TKA_ElementWiseSquareRoot", {data(odd, words)}, odd, words);
    add("TableLookup", {data(odd, bytes), constant({1, 1, 1, 256}, bytes)}, odd, fine);
  }

  void along_axes() {
    Operand const keeps = list({1}), channels = list({3}), pixels = list({1, 2}), epsilon = number(0.01f);
    for (Format const& f : {bytes, words, floats}) {
      for (char const* const op : {"TKA_ReduceSum", "TKA_ReduceMean", "TKA_ReduceMin", "TKA_ReduceMax"})
        add(op, {data(blocks, f), pixels, keeps}, {1, 1, 1, 32}, f);
      add("TKA_ReduceMean", {data(odd, f), channels, keeps}, {1, 5, 6, 1}, f);
      add("TKA_Softmax", {data(odd, f), number(1)}, odd, f);
      add("TKA_InstanceNorm",
          {data(odd, f), constant({1, 1, 1, 3}, floats), constant({1, 1, 1, 3}, floats), epsilon}, odd, f);
      add("TKA_L2Norm", {data(odd, f), channels, epsilon}, odd, f);
      add("TKA_Lrn", {data(odd, f), number(0.01f), number(0.75f), number(1), list({1}), list({0})}, odd, f);
    }
    add("TKA_Batchnorm",
        {data(odd, bytes), constant({1, 1, 1, 3}, weight_codes), constant({1, 1, 1, 3}, wide_codes)}, odd,
        bytes);
    add("TKA_Batchnorm", {data(odd, floats), constant({1, 1, 1, 3}, floats), constant({1, 1, 1, 3}, floats)},
        odd, floats);
    add("Normalization",
        {data(odd, bytes), channels, constant({1, 1, 1, 1}, floats), constant({1, 1, 1, 1}, floats), epsilon},
        odd, bytes);
    add("TKA_Moments", {data(odd, floats), pixels, keeps},
        {def({1, 1, 1, 3}, floats), def({1, 1, 1, 3}, floats)});
  }

  void shapes() {
    for (Format const& f : {bytes, words, floats}) {
      Operand const x = data(odd, f), large = data(blocks, f);
      add("TKA_Reshape", {large}, {1, 1, 64, 32}, f);
      add("TKA_Concat", {x, data(odd, f), list({3})}, {1, 5, 6, 6}, f);
      add("TKA_Concat", {large, data(blocks, f), list({1})}, {1, 16, 8, 32}, f);
      add("TKA_Split", {large, list({3}), list({0, 16})}, {def({1, 8, 8, 16}, f), def({1, 8, 8, 16}, f)});
      add("TKA_StridedSlice", {x, ints({1, 1, 4, 3}, {0, 1, 1, 1, 5, 2, 0, 6, 3, 0, 3, 1})}, {1, 2, 2, 3}, f);
      add("TKA_Pad", {x, list({0}), pads({0, 0, 1, 2, 1, 0, 0, 0}), number(0)}, {1, 8, 7, 3}, f);
      add("TKA_Pad", {x, list({2}), pads({0, 0, 1, 2, 1, 0, 0, 0}), number(0)}, {1, 8, 7, 3}, f);
      add("TKA_Tile", {x, list({1, 2, 1, 2})}, {1, 10, 6, 6}, f);
      add("Transpose", {x, list({0, 2, 3, 1})}, {1, 6, 3, 5}, f);
      add("TKA_DepthToSpace", {large, list({2, 2})}, {1, 16, 16, 8}, f);
      add("TKA_SpaceToDepth", {large, list({2, 2})}, {1, 4, 4, 128}, f);
      add("TKA_SpaceToBatch", {large, list({2, 2}), pads({0, 0, 0, 0})}, {4, 4, 4, 32}, f);
      add("TKA_BatchToSpace", {data({4, 4, 4, 8}, f), list({2, 2}), pads({0, 0, 0, 0})}, {1, 8, 8, 8}, f);
    }
    add("TKA_Squeeze", {data(odd, bytes)}, {1, 1, 30, 3}, bytes);
    add("TKA_ExpandDims", {data(odd, bytes), list({1})}, odd, bytes);
    add("TKA_Pack", {data(odd, bytes), data(odd, bytes), list({1})}, {2, 5, 6, 3}, bytes);
    add("TKA_Crop", {data(odd, bytes), ints({1, 1, 4, 3}, {0, 1, 1, 1, 5, 1, 0, 6, 1, 0, 3, 1})},
        {1, 4, 6, 3}, bytes);
    add("TKA_Gather", {data(odd, bytes), list({4, 0}), list({1})}, {1, 2, 6, 3}, bytes);
  }

  void encodings() {
    for (Format const& f : codes) {
      add("TKA_Quantize", {data(odd, floats)}, odd, f);
      add("TKA_Dequantize", {data(odd, f)}, odd, floats);
    }
    for (Format const& f : all) add("TKA_Convert", {data(odd, f), list({0}), list({0})}, odd, fine);
    add("Requantize", {data(blocks, bytes)}, blocks, fine);
    add("Cast", {data(odd, words)}, odd, fine);
  }

  void detection() {
    add("TKA_GenerateProposals",
        {data({1, 2, 2, 1}, floats),
         data({1, 2, 2, 4}, floats),
         data({1, 1, 1, 4}, floats),
         data({1, 1, 1, 2}, floats),
         {def({1, 1, 1, 2}, floats), bytes_of(std::vector{8.0f, 8.0f})},
         number(1),
         list({4}),
         list({4}),
         number(0.5f)},
        {def({1, 1, 1, 4}, floats), def({1, 1, 4, 4}, floats), def({1, 1, 1, 4}, integers)});
    add("ScoreFilter", {data(odd, bytes), number(2)},
        {def(odd, wide_codes), def({1, 1, 5, 6}, integers), def({1, 1, 1, 1}, integers),
         def({1, 1, 1, 1}, bytes)});
    add("Hashtable_lookup",
        {data({1, 1, 1, 3}, integers), data({1, 1, 1, 4}, integers), data({4, 1, 1, 5}, floats)},
        {def({3, 1, 1, 5}, floats), def({1, 1, 1, 3}, bytes)});
    add("Hashtable_lookup",
        {data({1, 1, 1, 3}, integers), data({1, 1, 1, 4}, integers), data({4, 1, 1, 5}, bytes)},
        {def({3, 1, 1, 5}, fine), def({1, 1, 1, 3}, bytes)});
    add("TKA_ExtractGlimpse",
        {data({2, 6, 7, 3}, floats), data({1, 1, 2, 2}, floats), list({3, 4}), list({1}), list({1}),
         list({0})},
        {2, 3, 4, 3}, floats);
    add("TKA_Nv21ToRgb", {data({1, 9, 8, 1}, bytes), list({0})}, {1, 6, 8, 3}, bytes);
  }

  void single_networks();
};

void Ops::single_networks() {
  auto const image = [](coords size) { return data(size, bytes); };
  add("RuvUza_Space", {image(blocks)}, {1, 8, 8, 2}, bytes);
  add("RuvUzaV_Attetion_Merge", {image(blocks), image({1, 1, 8, 32})}, {1, 8, 8, 16}, bytes);
  add("RuvUza_Upsize", {image(blocks)}, {1, 16, 16, 8}, bytes);
  add("interleave_add", {image(blocks)}, {1, 8, 8, 16}, bytes);
  add("pad128_python", {image(blocks)}, {1, 10, 10, 32}, bytes);
  add("crop_python", {image({1, 20, 19, 8}), list({5})}, {1, 10, 9, 8}, bytes);
  add("maxpool_PDN", {image(blocks)}, {1, 8, 4, 32}, bytes);
  add("python_align", {image(blocks)}, blocks, bytes);
  add("QSeg_split_upper", {image({1, 32, 8, 32})}, {1, 24, 8, 32}, bytes);
  add("QSeg_split_lower", {image({1, 32, 8, 32})}, {1, 24, 8, 32}, bytes);
  add("QSeg_Merge", {image({1, 24, 8, 32}), image({1, 24, 8, 32})}, {1, 32, 8, 32}, bytes);
  add("DLFL_maxpool", {image({1, 4, 4, 1024})}, {1, 1, 1, 1024}, bytes);
  add("DLFL_reshape", {image({1, 4, 4, 64})}, {1, 1, 1, 1024}, bytes);
}

}  // namespace

std::vector<SoundOp> const& sound_ops() {
  static std::vector<SoundOp> const all = Ops().made;
  return all;
}

}  // namespace fuzz
