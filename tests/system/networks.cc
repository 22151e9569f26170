// Networks from their definition to their result; just prepared, and read back from what a client gets.
#include "include/rule_families.h"
#include "tests/support/checked_network.h"

namespace test {
namespace {

using rules::croutons;

float relu6(float x) { return std::clamp(x, 0.0f, 6.0f); }

// The last of them is too large to be read into fast memory as floats.
constexpr coords sizes[] = {{1, 1, 1, 1}, {1, 8, 8, 32}, {1, 7, 13, 37}, {3, 9, 10, 5}, {1, 41, 50, 300}};

// A stored graph names the classes of its tensors.
bool has_croutons_in_vtcm(Graph& g) {
  // The search runs over the stored length, since a stored graph may contain zero bytes that would
  // end a C string early.
  Bytes const stored = g.stored();
  return std::string_view(reinterpret_cast<char const*>(stored.data()), stored.size()).find("Crouton_TCM") !=
         std::string_view::npos;
}

TEST(NetworksThreaded, CarryEveryTypeFromInputToOutput) {
  for (Format const format : {floats, halves, bytes, signed_bytes, words, signed_words, wide_codes})
    for (coords const size : sizes) {
      // A fresh network for each pair of format and size, whose inputs are its results as well.
      // With no op between them, a wrong value must come from how inputs are read or outputs are
      // written.
      CheckedNetwork n;
      n.expect_results(n.inputs({{size, format}}));
    }
}

// With steps that no value meets, so that every conversion rounds.
TEST(NetworksThreaded, ClampAnImageInEveryLayoutAndMemory) {
  enum Way { flat, in_croutons, in_vtcm };
  for (Format const format :
       {floats, Format{DType::QUint8, {0.07f, 120}}, Format{DType::QUInt16, {0.0003f, 30000}}})
    for (Way const way : {flat, in_croutons, in_vtcm})
      for (coords const size : sizes) {
        bool const quantized = is_quantized(format.type);
        // Floats are clamped in the flat way alone and the two quantized formats in all three
        // ways, which makes 7 combinations and, with 5 sizes, 35 networks.
        if (!quantized && way != flat) continue;
        CheckedNetwork n;
        Node x = n.inputs({{size, floats}})[0];
        // The input stays in floats and is quantized inside the network, so the clamp reads codes
        // that have already been rounded.
        if (quantized) x = n.convert("TKA_Quantize", x, format);
        if (way != flat) x = n.pass(way == in_vtcm ? croutons.into : "ForceFormat_Crouton", x);
        if (way == in_vtcm) x = n.pass(croutons.out_of, x);
        x = n.map("TKA_Relu6", x, relu6);
        if (quantized) x = n.convert("TKA_Dequantize", x, floats);
        // Rounding to the nearest code can be off by half a step. An allowance of 0.6 steps, 0.042
        // for the scale of 0.07, leaves a little more for the arithmetic in floats.
        n.expect_results({x}, quantized ? 0.6f * format.codes.scale : 0);
        // The values would come out right even if both moves had been dropped, hence this look at
        // the classes in the stored graph.
        if (way == in_vtcm) { EXPECT_TRUE(has_croutons_in_vtcm(n.client.graph())); }
      }
}

TEST(NetworksThreaded, CutAndPadInputsAndResults) {
  // `before` counts the padding in front, `start` is the first element taken and `size` is that of
  // the result, so the padding behind follows from them. In the first window, 3 rows of padding
  // and 9 of the image leave 2 of 14 rows, and 1 column of padding and 11 of the image leave 3 of
  // 15.
  struct {
    coords before, start, size;
  } const windows[] = {
      {{0, 3, 1, 0}, {}, {1, 14, 15, 5}},            // padding on every side
      {{}, {1, 2, 3, 0}, {1, 5, 4, 5}},              // a part of the second image
      {{0, 2, 0, 0}, {0, 0, 4, 0}, {1, 6, 11, 5}},   // both
      {{1, 1, 0, 2}, {0, 0, 1, 0}, {3, 11, 9, 40}},  // images and channels too
      {{0, 12, 0, 0}, {}, {1, 8, 11, 5}},            // nothing but padding
  };
  for (Format const format : {floats, halves, bytes, signed_bytes, words, signed_words})
    for (auto const& [before, start, size] : windows)
      for (float const pad : {0.0f, -2.5f}) {
        CheckedNetwork n;
        std::vector<Node> const in = n.inputs({{{2, 9, 11, 5}, format}, {{2, 9, 11, 5}, floats}});
        std::vector<Node> images = {in[0], n.pass("Nop", in[0])};
        // These two types get three more images: one quantized inside the network, one forced into
        // croutons, one taken into fast memory and back. With the plain input and the one behind a
        // Nop, that makes five windows in one network.
        if (format.type == DType::QUint8 || format.type == DType::QUInt16) {
          images.push_back(n.convert("Quantize", in[1], format));
          images.push_back(n.pass("ForceFormat_Crouton", in[0]));
          images.push_back(n.pass(croutons.out_of, n.pass(croutons.into, in[0])));
        }
        std::vector<Node> results;
        for (Node const& x : images) results.push_back(n.window(x, before, start, size, pad));
        n.expect_results(results);
      }
}

// Fast memory holds the image, but not the part of it as well.
TEST(NetworksThreaded, CutWideImagesWhereThereIsRoom) {
  CheckedNetwork n(CheckedNetwork::Options{{"vtcm_mb", "1"}});
  Node const x =
      n.map("TKA_Relu", n.inputs({{{1, 1, 1640, 8}, words}})[0], [](float v) { return std::max(v, 0.0f); });
  // Begin, end and stride for each axis. Columns 3 up to 1240 are 1237, and the function of the
  // node below adds the same 3 to find its source.
  Node const ranges = n.constant({0, {1, 1, 4, 3}, integers, {0, 1, 1, 0, 1, 1, 3, 1240, 1, 0, 8, 1}});
  Node const cut = n.node("TKA_StridedSlice", {x.id, ranges.id}, {1, 1, 1237, 8}, words, [&](coords c) {
    return x.at({0, 0, c[2] + 3, c[3]});
  });
  // The identity is the right model of this Relu, because x has already been through one and has
  // no values below 0.
  n.expect_results({n.map("TKA_Relu", cut, [](float v) { return v; })});
}

TEST(NetworksThreaded, KeepSeveralInputsAndOutputsApart) {
  CheckedNetwork n;
  std::vector<Node> const in = n.inputs(
      {{{1, 20, 9, 3}, floats}, {{1, 5, 9, 3}, finer_bytes}, {{1, 1, 1, 7}, words}, {{2, 3, 4, 5}, halves}});
  Node const joined = n.join(1, n.convert("Quantize", in[0], bytes), in[1]);
  Node const reshaped =
      n.node("Reshape", {in[3].id}, {1, 1, 1, 120}, halves, [&](coords c) { return in[3].values[c[3]]; });
  // The order differs from that of the inputs: what comes from the last of them is first. `in[1]`
  // is an input, an output and a part of `joined` at once, and `joined` is given out twice, so a
  // mix-up of buffers shows.
  n.expect_results(
      {reshaped, joined, in[1], n.convert("Dequantize", joined, floats), joined});  // one input is unused
}

TEST(NetworksThreaded, ConvertBetweenAnyTwoFormats) {
  std::vector const formats = {floats, halves,      bytes,        finer_bytes, signed_bytes,
                               words,  finer_words, signed_words, wide_codes};
  // Each network holds 18 results: two ops for each of 9 target formats, the format of the input
  // among them.
  for (Format const from : formats)
    for (coords const size : {coords{1, 3, 5, 7}, coords{2, 9, 2, 260}}) {
      CheckedNetwork n;
      Node const x = n.inputs({{size, from}})[0];
      std::vector<Node> results;
      for (Format const to : formats) {
        results.push_back(n.convert("Cast", x, to));
        results.push_back(n.convert("TKA_Convert", x, to, {n.client.integer(0), n.client.integer(0)}));
      }
      n.expect_results(results);
    }
}

// The cuts find no order for the first network, but the sequencer does. In the second, a flat image has to
// leave while parts of it are still to be read.
TEST(NetworksThreaded, AreTheSameInLittleFastMemory) {
  static constexpr kernels::encoding e = {1 / 16.0f, 100};
  auto const nearest = [](Client& n) {
    uint32_t const x = n.input({1, 224, 224, 3}, DType::QUint8, e);
    n.output({n.node("TKA_ResizeNearestNeighbor", {x, n.integer(1), n.integer(0)}, {1, 14, 14, 3},
                     DType::QUint8, e)});
  };
  auto const deep_filter = [](Client& n) {
    auto const ints = [&](coords size, std::vector<int32_t> const& x) {
      return n.constant(Client::def(size, DType::Int32), x);
    };
    std::vector<uint8_t> weights(16 * 2 * 1024 * 8);
    // Codes from 120 to 136 around the offset of 128, so that weights of both signs largely cancel
    // out.
    for (size_t i = 0; i < weights.size(); ++i) weights[i] = uint8_t(120 + i * i % 17);
    uint32_t const x = n.input({1, 252, 1, 1024}, DType::QUint8, e),
                   both = n.node("Concat", {n.integer(2), x, x}, {1, 252, 2, 1024}, DType::QUint8, e),
                   filter =
                       n.constant(Client::def({16, 2, 1024, 8}, DType::QUint8, {1 / 4096.0f, 128}), weights),
                   bias = n.constant(Client::def({1, 1, 1, 8}, DType::QInt32, {1 / 65536.0f, 0}),
                                     std::vector<int32_t>(8, 1000));
    // At a stride of 2, the 16 rows of the filter fit (252 - 16) / 2 + 1 = 119 times into the
    // image, and its 2 columns fit once.
    n.output({n.node("TKA_Conv2d",
                     {both, filter, bias, ints({1, 1, 1, 2}, {2, 2}), ints({1, 1, 2, 2}, {0, 0, 0, 0}),
                      n.integer(1), ints({1, 1, 1, 2}, {1, 1})},
                     {1, 119, 1, 8}, DType::QUint8, e)});
  };
  struct {
    char const* vtcm_mb;
    std::function<void(Client&)> build;
    size_t input_bytes;
  } const cases[] = {{"1", nearest, 224 * 224 * 3}, {"2", deep_filter, 252 * 1024}};
  for (auto const& [vtcm_mb, build, input_bytes] : cases) {
    Bytes image(input_bytes), results[2];
    // Bits 24 to 31 of a product: neighbours differ, yet both runs below see the same image.
    for (size_t i = 0; i < image.size(); ++i) image[i] = std::byte(i * 2654435761u >> 24);
    // The run with 8 MB is the reference for the one with little memory, so no model of the values
    // is needed.
    for (bool const little : {false, true}) {
      Client n(CheckedNetwork::Options{{"vtcm_mb", little ? vtcm_mb : "8"}});
      build(n);
      ASSERT_EQ(n.prepare(), 0) << vtcm_mb;
      results[little] = n.run({image})[0];
    }
    EXPECT_EQ(results[true], results[false]) << vtcm_mb;
  }
}

}  // namespace
}  // namespace test
