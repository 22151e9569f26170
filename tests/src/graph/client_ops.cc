/*
 * Checks what a client is told about nodes that cannot be prepared, and which unusual ones are
 * accepted. Mistaken adds short makers of inputs, constants and nodes to the test client. A test
 * builds a graph with them, names its results through output, and then calls prepare, or run where
 * the computed bytes matter. The large table has one mistake in each row, with the text that must
 * follow the number of the node. The last tests hold the list of client ops against rules,
 * registered implementations and the documentation.
 */
#include "src/graph/client_ops.h"

#include <fstream>
#include <regex>

#include "include/op_registry.h"
#include "src/optimize/passes.h"
#include "tests/support/client.h"
#include "tests/support/silence.h"

namespace {

using enum DType;
using kernels::coords;

// Nodes with the constants that they want.
struct Mistaken : test::Client {
  // node below gives outputs the same step and zero code, so an op has equal scales on both sides
  // unless a row asks for others.
  uint32_t x(coords size = {1, 8, 8, 4}, DType type = QUint8) { return input(size, type, {1 / 16.0f, 128}); }
  uint32_t ints(coords size, std::vector<int32_t> const& x) { return constant(def(size, Int32), x); }
  uint32_t pair(int32_t a, int32_t b) { return ints({1, 1, 1, 2}, {a, b}); }
  uint32_t pad(int32_t n) { return ints({1, 1, 2, 2}, {n, n, n, n}); }
  // Zeros are enough, since the tests look at messages, at the status or at empty results. For a
  // convolution the extents are rows, columns, the depth read and the depth made.
  uint32_t weights(coords size, float step = 1 / 64.0f) {
    return constant(def(size, QUint8, {step, 128}),
                    std::vector<uint8_t>(size_t(size[0]) * size[1] * size[2] * size[3]));
  }
  // 1/1024 is 1/16 times 1/64, the step of x times that of the weights.
  uint32_t bias(uint32_t n, float step = 1 / 1024.0f) {
    return constant(def({1, 1, 1, n}, QInt32, {step}), std::vector<int32_t>(n));
  }
  uint32_t ones(uint32_t n) { return constant(def({1, 1, 1, n}, Float32), std::vector<float>(n, 1)); }
  // Hides Client::node and sets a step for the output; rows that want none call Client::node by
  // its full name.
  uint32_t node(char const* op, std::vector<uint32_t> const& in, coords size = {1, 8, 8, 4},
                DType type = QUint8) {
    return Client::node(op, in, size, type, {1 / 16.0f, 128});
  }
  // Stride 1 and a padding of 1 let 3 x 3 weights keep 8 x 8 pixels. The last pair is the
  // dilation.
  uint32_t conv(uint32_t in, uint32_t w, uint32_t b, coords size) {
    return node("TKA_Conv2d", {in, w, b, pair(1, 1), pad(1), integer(1), pair(1, 1)}, size);
  }
  // The stride is given by the extents of its tensor, not by values in it, and no padding is
  // passed.
  uint32_t depthwise(uint32_t stride, coords size) {
    return node("DepthwiseConvLayerWithDilation",
                {x(), weights({3, 3, 4, 1}), stride, bias(4), ones(4), pair(1, 1)}, size);
  }
  // Looks up three keys in a table of three. hits is the size claimed for output 1, which needs
  // one element for each key.
  uint32_t lookup(coords keys, uint32_t hits) {
    std::vector const x = {1, 2, 3};
    return nodes("Hashtable_lookup", {ints({1, 1, 1, 3}, x), ints(keys, x), ints({3, 1, 1, 1}, x)},
                 {def({3, 1, 1, 1}, Int32), def({1, 1, 1, hits}, QUint8)})[0];
  }
};

TEST(ClientOps, MistakesAreToldBeforeAnythingRuns) {
  // make returns the number of the node with the mistake, and told is what follows that number in
  // the printed line. Just the row of TKA_Crop sets another status than the default.
  struct {
    std::function<uint32_t(Mistaken&)> make;
    char const* told;
    GraphStatus status = status::no_implementation;
  } const cases[] = {
      {[](auto& n) {
         // The third extent of the weights is the depth they read, 3 against the 4 of x.
         return n.conv(n.x(), n.weights({3, 3, 3, 8}), n.bias(8), {1, 8, 8, 8});
       },
       " (TKA_Conv2d): weights have depth 3, x has 4"},
      {[](auto& n) {
         return n.conv(n.x(), n.weights({3, 3, 4, 32}), n.bias(8), {1, 8, 8, 32});
       },
       " (TKA_Conv2d): bias has depth 8, weights make 32"},
      {[](auto& n) {
         return n.conv(n.x(), n.weights({3, 3, 4, 8}, 0), n.bias(8), {1, 8, 8, 8});
       },
       " (TKA_Conv2d): weights have no step"},
      {[](auto& n) {
         return n.conv(n.x(), n.weights({3, 3, 4, 8}), n.bias(8, 0), {1, 8, 8, 8});
       },
       " (TKA_Conv2d): bias has no step"},
      {[](auto& n) {
         return n.node("TKA_Relu", {n.input({1, 8, 8, 4}, QUint8, {0, 0})});
       },
       " (TKA_Relu): x has no step"},
      {[](auto& n) {
         return n.Client::node("TKA_Relu", {n.x()}, {1, 8, 8, 4}, QUint8, {0, 0});
       },
       " (TKA_Relu): the output has no step"},
      {[](auto& n) {
         // Two halves of depth 2 fit an x of depth 4, so the step of 0 is left as the mistake.
         OutputDef const half = n.def({1, 8, 8, 2}, QUint8, {0, 0});
         return n.nodes("TKA_Split", {n.x(), n.integer(3), n.integer(2)}, {half, half})[0];
       },
       " (TKA_Split): an output has no step"},
      {[](auto& n) {
         // Windows of 3 that move by 1 over 8 pixels have 8 - 3 + 1 = 6 places.
         return n.depthwise(n.shape({1, 1, 1, 1}), {1, 8, 8, 4});
       },
       " (DepthwiseConvLayerWithDilation): the output is [1,8,8,4], at most [1,6,6,4]"},
      {[](auto& n) {
         // A pool takes its stride as such a pair, but here the extents count, and [1,1,1,2] does
         // not end in 1.
         return n.depthwise(n.pair(2, 2), {1, 3, 3, 4});
       },
       " (DepthwiseConvLayerWithDilation): stride has extents [1,1,1,2], not [1,h,w,1]"},
      {[](auto& n) {
         // (8 - 2) / 2 + 1 = 4, so 5 is one too many; fewer would be accepted.
         return n.node("TKA_PoolMax2d", {n.x(), n.pair(2, 2), n.pair(2, 2), n.pad(0)}, {1, 5, 5, 4});
       },
       " (TKA_PoolMax2d): the output is [1,5,5,4], at most [1,4,4,4]"},
      {[](auto& n) {
         // Stride and padding have changed places, which shows in the extents of the padding.
         return n.node("TKA_PoolMax2d", {n.x(), n.pair(2, 2), n.pad(0), n.pair(2, 2)}, {1, 4, 4, 4});
       },
       " (TKA_PoolMax2d): pad has extents [1,1,1,2], not [1,1,2,2]"},
      {[](auto& n) {
         auto const in =
             n.nodes("Input", {}, {n.def({1, 8, 8, 4}, QUint8, {1}), n.def({1, 4, 4, 4}, QUint8, {1})});
         return n.node("TKA_ElementWiseAdd", in);
       },
       " (TKA_ElementWiseAdd): a is [1,8,8,4], b is [1,4,4,4]"},
      {[](auto& n) {
         // The two values would do, but they lie along the batch and not along the depth.
         uint32_t const axes = n.constant(n.def({2, 1, 1, 1}, Int32), std::vector{1, 2});
         return n.node("TKA_L2Norm", {n.x(), axes, n.scalar(0)});
       },
       " (TKA_L2Norm): axes has extents [2,1,1,1], not [1,1,1,2]"},
      {[](auto& n) {
         // With a dilation of 4, three rows of weights span 2 * 4 + 1 = 9 rows, one more than x
         // has.
         uint32_t const once = n.pair(1, 1), one = n.integer(1), gaps = n.pair(4, 4);
         return n.node("TKA_Conv2d", {n.x(), n.weights({3, 3, 4, 8}), n.bias(8), once, n.pad(0), one, gaps},
                       {1, 1, 1, 8});
       },
       " (TKA_Conv2d): windows reach to row 9 of 8"},
      {[](auto& n) {
         // The dilation is 1 for rows and 4 for columns, so three rows fit while three columns
         // span 9.
         uint32_t const once = n.shape({1, 1, 1, 1}), gaps = n.pair(1, 4);
         return n.node("DepthwiseConvLayerWithDilation",
                       {n.x(), n.weights({3, 3, 4, 1}), once, n.bias(4), n.ones(4), gaps}, {1, 6, 1, 4});
       },
       " (DepthwiseConvLayerWithDilation): windows reach to column 9 of 8"},
      {[](auto& n) {
         uint32_t const once = n.shape({1, 1, 1, 1}), gaps = n.pair(1, 0);
         return n.node("DepthwiseConvLayerWithDilation",
                       {n.x(), n.weights({3, 3, 4, 1}), once, n.bias(4), n.ones(4), gaps}, {1, 6, 6, 4});
       },
       " (DepthwiseConvLayerWithDilation): dilation is less than 1"},
      {[](auto& n) {
         // Axes 1 and 2 are rows and columns; reduced to one each, they leave [1,1,1,4].
         return n.node("TKA_ReduceSum", {n.x(), n.pair(1, 2), n.integer(1)}, {1, 1, 4, 1});
       },
       " (TKA_ReduceSum): the output is [1,1,4,1], not [1,1,1,4]"},
      {[](auto& n) {
         return n.node("Prod", {n.x(), n.integer(3)}, {1, 1, 8, 8});
       },
       " (Prod): the output is [1,1,8,8], not [1,8,8,1]"},
      {[](auto& n) {
         uint32_t const of_rows = n.constant(n.def({1, 8, 1, 1}, Float32), std::vector<float>(8, 1));
         return n.node("TKA_InstanceNorm", {n.x(), of_rows, n.ones(4), n.scalar(1)});
       },
       " (TKA_InstanceNorm): gamma is [1,8,1,1], not [1,1,1,depth]"},
      {[](auto& n) {
         return n.node("TKA_Split", {n.x(), n.integer(3), n.integer(1)});
       },
       " (TKA_Split): the output is [1,8,8,4], at most [1,8,8,3]"},
      {[](auto& n) {
         // Each pair holds the amounts before and after one axis, so 8 rows go on top and 16 rows
         // are right for the output. But mirroring leaves out the row at the edge, and 8 rows have
         // just 7 others.
         uint32_t const amounts = n.ints({1, 1, 4, 2}, {0, 0, 8, 0, 0, 0, 0, 0});
         return n.node("TKA_Pad", {n.x(), n.integer(2), amounts, n.scalar(0)}, {1, 16, 8, 4});
       },
       " (TKA_Pad): amounts have 8, x can be mirrored by 7"},
      {[](auto& n) {
         OutputDef const scores = {2, QUint8, {1, 8}, 0, 1};
         return n.nodes("TKA_FullyConnected", {n.x(), n.weights({1, 1, 8, 256}), n.bias(8)}, {scores})[0];
       },
       " (TKA_FullyConnected): the output has 2 extents, not 4"},
      {[](auto& n) {
         return n.nodes("ScoreFilter", {n.x({2, 8, 8, 4}), n.scalar(1)},
                        {n.def({2, 8, 8, 4}, QInt32), n.def({1, 1, 8, 8}, Int32), n.def({1, 1, 1, 1}, Int32),
                         n.def({1, 1, 1, 1}, QUint8)})[0];
       },
       " (ScoreFilter): x has batch 2, it can only be 1"},
      {[](auto& n) {
         return n.lookup({3, 1, 1, 1}, 3);
       },
       " (Hashtable_lookup): keys are [3,1,1,1], not in a row"},
      {[](auto& n) {
         return n.lookup({1, 1, 1, 3}, 4);
       },
       " (Hashtable_lookup): output 1 has 4 elements, not 3"},
      {[](auto& n) {
         return n.node("TKA_Relu", {n.x()}, {1, 8, 8, 3});
       },
       " (TKA_Relu): the output is [1,8,8,3], not [1,8,8,4]"},
      {[](auto& n) {
         return n.node("TKA_Reshape", {n.x()}, {1, 1, 1, 255});
       },
       " (TKA_Reshape): the output has elements 255, x has 256"},
      {[](auto& n) {
         OutputDef const row = {2, QUint8, {1, 16}, 0, 1};
         return n.nodes("TKA_Relu", n.nodes("Input", {}, {row}), {row})[0];
       },
       " (TKA_Relu): x has 2 extents, not 4"},
      {[](auto& n) { return n.node("TKA_Softmax", {n.x()}); },
       " (TKA_Softmax): 1 operands, takes 2: x, beta f1"},
      {[](auto& n) {
         return n.node("TKA_Gelu", {n.x({1, 8, 8, 4}, Float32)}, {1, 8, 8, 4}, Float32);
       },
       " (TKA_Gelu): x is Float32, not QUint8"},
      {[](auto& n) {
         // The type of x is accepted here, so the line names the whole signature that has no
         // implementation.
         return n.node("TKA_Gelu", {n.x()}, {1, 8, 8, 4}, Float32);
       },
       " (TKA_Gelu): no gelu(QUint8 [1,8,8,4]) -> Float32 [1,8,8,4]"},
      {[](auto& n) { return n.node("TKA_Sigmoid", {n.x()}); }, " (TKA_Sigmoid): no op of this name"},
      {[](auto& n) {
         // Negative axes are not counted from the end.
         return n.node("TKA_Concat", {n.x(), n.integer(-1)});
       },
       " (TKA_Concat): axis is -1, not 0 to 3"},
      {[](auto& n) {
         uint32_t const x = n.x();
         return n.node("TKA_Concat", {x, x, n.integer(3)}, {1, 8, 8, 9});
       },
       " (TKA_Concat): the output is [1,8,8,9], not [1,8,8,8]"},
      {[](auto& n) {
         // The ranges are triples of begin, end and step: 8 rows, 8 columns and 2 channels leave
         // 128 elements, while the output has 8 * 8 * 3 = 192.
         return n.node("TKA_Crop", {n.x(), n.ints({1, 1, 3, 3}, {0, 8, 1, 0, 8, 1, 0, 2, 1})}, {1, 8, 8, 3});
       },
       " (TKA_Crop): the ranges leave 128 elements, the output has 192", status::exception},
      {[](auto& n) {
         // The two factors belong to the last two axes: 8 columns twice are 16, and the depth
         // stays 4.
         return n.node("TKA_Tile", {n.x(), n.pair(2, 1)});
       },
       " (TKA_Tile): the output is [1,8,8,4], not [1,8,16,4]"},
      {[](auto& n) {
         // Two indices along axis 3 make 8 * 8 * 2 = 128 elements.
         return n.node("TKA_Gather", {n.x(), n.pair(1, 3), n.integer(3)});
       },
       " (TKA_Gather): the output has elements 256, x and indices make 128"},
      {[](auto& n) {
         return n.node("Normalization", {n.x(), n.integer(3), n.bias(1), n.ones(1), n.ones(1)});
       },
       " (Normalization): gamma is QInt32, not Float32"},
      {[](auto& n) {
         // Elements are moved and not converted, so their size has to stay the same.
         return n.node("Transpose", {n.x(), n.ints({1, 1, 1, 4}, {0, 2, 1, 3})}, {1, 8, 8, 4}, QUInt16);
       },
       " (Transpose): x has elements of bytes 1, the output 2"},
      {[](auto& n) {
         // These 3,200,000,000 elements can still be counted in 32 bits, so it is the extents that
         // must be refused.
         uint32_t const x = n.x(), no = n.integer(0);
         return n.node("TKA_MatMul", {x, n.weights({1, 8, 4, 4}), no, no}, {1, 8, 8, 50'000'000});
       },
       " (TKA_MatMul): the output is [1,8,8,50000000], not [1,8,8,4]"},
      {[](auto& n) {
         // Equal limits are refused too, not just limits in reverse order.
         return n.node("TKA_ReluMinMax", {n.x(), n.scalar(2), n.scalar(2)});
       },
       " (TKA_ReluMinMax): limits are 2 and 2"},
      {[](auto& n) {
         uint32_t const x = n.x();
         return n.node("TKA_ElementWiseLess", {x, x}, {1, 8, 7, 4});
       },
       " (TKA_ElementWiseLess): the output is [1,8,7,4], not [1,8,8,4]"},
      {[](auto& n) {
         OutputDef const d = n.def({1, 1, 1, 3}, Float32);
         uint32_t const x = n.x({1, 8, 8, 4}, Float32);
         return n.nodes("TKA_Moments", {x, n.pair(1, 2), n.integer(1)}, {d, d})[0];
       },
       " (TKA_Moments): output 0 is [1,1,1,3], not [1,1,1,4]"},
      {[](auto& n) {
         // NV21 keeps half as many rows of colour below the rows of brightness, so an image of 6
         // rows needs 9 in x, not 8.
         return n.node("TKA_Nv21ToRgb", {n.x({1, 8, 8, 1}), n.integer(0)}, {1, 6, 8, 3});
       },
       " (TKA_Nv21ToRgb): x is [1,8,8,1]"},
      {[](auto& n) {
         return n.node("ReluX", {n.x(), n.scalar(-1)});
       },
       " (ReluX): limits are 0 and -1"},
      {[](auto& n) {
         uint32_t const yes = n.integer(1);
         return n.node("TKA_ResizeBilinear", {n.x(), yes, yes});
       },
       " (TKA_ResizeBilinear): only one of align_corners and half_pixel may be 1"},
      {[](auto& n) {
         // The extents are right. The index 4 is not, since a depth of 4 ends with index 3.
         return n.node("TKA_Gather", {n.x(), n.pair(1, 4), n.integer(3)}, {1, 8, 8, 2});
       },
       " (TKA_Gather): indices have 4, x ends at 4"},
      {[](auto& n) {
         return n.node("Transpose", {n.x(), n.ints({1, 1, 1, 4}, {0, 1, 2, -1})});
       },
       " (Transpose): order has axis -1, not 0 to 3"},
      {[](auto& n) {
         uint32_t const x = n.x();
         return n.node("TKA_Pack", {x, x, n.integer(1)}, {1, 16, 8, 4});
       },
       " (TKA_Pack): the output is [1,16,8,4], not [2,8,8,4]"},
      {[](auto& n) {
         return n.node("TKA_DepthToSpace", {n.x(), n.integer(0)});
       },
       " (TKA_DepthToSpace): block is 0 x 0"},
      {[](auto& n) {
         // The block has 1 row and 3 columns, and 8 columns are no multiple of 3.
         return n.node("TKA_SpaceToDepth", {n.x(), n.pair(1, 3)});
       },
       " (TKA_SpaceToDepth): x has 8 x 8 pixels, block is 1 x 3"},
      {[](auto& n) {
         // Padding makes 8 + 1 + 1 = 10 rows, which blocks of 2 turn into 5; the same holds for
         // columns, and the batch grows by 2 * 2.
         return n.node("TKA_SpaceToBatch", {n.x(), n.integer(2), n.pad(1)}, {4, 4, 4, 4});
       },
       " (TKA_SpaceToBatch): the output is [4,4,4,4], not [4,5,5,4]"},
      {[](auto& n) {
         // The way back: 8 * 2 = 16 rows lose one on each side, which leaves 14, and a batch of 4
         // becomes 1.
         return n.node("TKA_BatchToSpace", {n.x({4, 8, 8, 4}), n.integer(2), n.pad(1)}, {1, 16, 16, 4});
       },
       " (TKA_BatchToSpace): the output is [1,16,16,4], not [1,14,14,4]"},
      {[](auto& n) {
         // in[1] has the extents of a single number, but as an input it has no value yet while the
         // graph is prepared.
         auto const in = n.nodes("Input", {}, {n.def({1, 8, 8, 4}, QUint8, {1}), n.def({1, 1, 1, 1}, Int32)});
         uint32_t const twos = n.pair(2, 2);
         return n.node("TKA_PoolAvg2d", {in[0], twos, twos, n.pad(0), in[1]}, {1, 4, 4, 4});
       },
       " (TKA_PoolAvg2d): count_pad must be constant"},
      {[](auto& n) {
         // The operands have changed places, so x lands where beta is expected.
         return n.node("TKA_Softmax", {n.scalar(1), n.x()});
       },
       " (TKA_Softmax): beta must be constant"},
      {[](auto& n) {
         OutputDef const d = n.def({1, 8, 8, 4}, QUint8, {1});
         return n.nodes("ScoreFilter", {n.x(), n.scalar(-1)}, {d, d, d, d})[0];
       },
       " (ScoreFilter): threshold is -1"},
      {[](auto& n) {
         OutputDef const d = n.def({1, 8, 8, 4}, QUint8, {1});
         return n.nodes("TKA_Relu", {n.x()}, {d, d})[0];
       },
       " (TKA_Relu): 2 outputs, makes 1"}};
  for (auto const& [make, told, refused] : cases) {
    // Each row gets a new graph, so neither the line nor the status can come from an earlier
    // mistake.
    Mistaken n;
    uint32_t const node = make(n);
    n.output({node});
    GraphStatus status = 0;
    EXPECT_PRED2(test::mentions, test::printed_by([&] { status = n.prepare(); }),
                 "node " + std::to_string(node) + told);
    EXPECT_EQ(status, refused) << told;
  }
}

TEST(ClientOps, ResultsOfElementsAreNeverCutOff) {
  for (std::string const op :
       {"TKA_ElementWiseAdd", "TKA_ElementWiseSubtract", "TKA_ElementWiseMultiply", "TKA_ElementWiseMinimum",
        "TKA_ElementWiseMaximum", "TKA_ElementWiseDivide", "TKA_ElementWisePower", "TKA_L2Norm"}) {
    Mistaken n;
    uint32_t const x = n.x({1, 3, 1, 1}, Float32);
    std::vector<uint32_t> operands = {x, x};
    if (op == "TKA_L2Norm") operands = {x, n.integer(3), n.scalar(0)};
    // x has 3 rows and the output 2, which these ops must not accept. The end of the line differs
    // between them, so the text is compared up to the comma.
    n.output({n.node(op.c_str(), operands, {1, 2, 1, 1}, Float32)});
    EXPECT_PRED2(test::mentions, test::printed_by([&] { EXPECT_NE(n.prepare(), 0) << op; }),
                 " (" + op + "): the output is [1,2,1,1], ");
  }
}

// Layers and pools may: they have the first rows, columns and channels.
TEST(ClientOps, ThoseThatMakeLessThanTheyCouldAreSound) {
  Mistaken n;
  uint32_t const x = n.x({1, 7, 7, 4}), twos = n.pair(2, 2);
  // Whole windows have (7 - 2) / 2 + 1 = 3 places, and the fourth hangs over the edge. The
  // convolution could make 7 x 7 and is asked for 5 x 6.
  n.output({n.node("TKA_PoolMax2d", {x, twos, twos, n.pad(0)}, {1, 4, 4, 4}),  // rounded up
            n.conv(x, n.weights({3, 3, 4, 8}), n.bias(8), {1, 5, 6, 8})});
  EXPECT_EQ(n.prepare(), 0);
}

TEST(ClientOps, ThereMayBeNoImages) {
  Mistaken n;
  uint32_t const x = n.x({0, 8, 8, 4}), twos = n.pair(2, 2);
  // With a batch of 0 the input has no bytes, and neither have the three results. The second
  // operand of the addition has batch 1 and follows the 0.
  n.output({n.node("TKA_PoolMax2d", {x, twos, twos, n.pad(0)}, {0, 4, 4, 4}),
            n.conv(x, n.weights({3, 3, 4, 8}), n.bias(8), {0, 8, 8, 8}),
            n.node("TKA_ElementWiseAdd", {x, n.weights({1, 8, 8, 4})}, {0, 8, 8, 4})});
  EXPECT_EQ(n.run({{}}), std::vector<Bytes>(3));
}

// However a client hands over single numbers.
TEST(ClientOps, NumbersNeedNoExtents) {
  for (uint32_t rank = 0; rank <= 4; ++rank) {
    Mistaken n;
    uint32_t const x = n.x(), ones = n.ones(4);
    // Makes a constant of one element with the rank of this round; T gives the vector the element
    // type that belongs to type.
    auto const number = [&]<class T>(DType type, T number) {
      return n.constant(OutputDef{rank, type, {1, 1, 1, 1}}, std::vector{number});
    };
    uint32_t const small = number(Float32, 0.01f), one = number(Float32, 1.0f), last = number(Int32, 3);
    n.output({n.node("TKA_InstanceNorm", {x, ones, ones, small}), n.node("TKA_L2Norm", {x, last, small}),
              n.node("TKA_Lrn", {x, small, one, one, last, number(Int32, 0)}),
              n.node("Normalization", {x, last, one, one, small}),
              n.nodes("ScoreFilter", {x, one},
                      {n.def({1, 8, 8, 4}, QInt32, {1}), n.def({1, 1, 8, 8}, Int32),
                       n.def({1, 1, 1, 1}, Int32), n.def({1, 1, 1, 1}, QUint8, {1})})[1]});
    EXPECT_EQ(n.prepare(), 0) << rank;
  }
}

// However many operands rules and implementations know of an op, a client may hand over.
TEST(ClientOps, TakeAsManyOperandsAsTheLibrary) {
  for (pelk::ClientOp const& op : pelk::client_ops()) {
    // The operands are a text such as "x, beta f1", where one comma means two operands. A [ marks
    // one that may be left out, and … an open end.
    auto const count = [&](char letter) { return size_t(std::ranges::count(op.operands, letter)); };
    size_t const most = 1 + count(','), least = most - count('[');
    bool const open = op.operands.find("…") != op.operands.npos;
    // n counts the fixed operands, and more says that others may follow. With nothing fixed and
    // more set, whatever comes is matched, so that passes. Otherwise more needs an open list, and
    // a fixed count must be at least least and, unless the list is open, at most most.
    auto const takes = [&](size_t n, bool more) {
      bool const any = more && n == 0;
      return any || (more ? open : n >= least && (open || n <= most));
    };
    std::istringstream names{std::string(op.names)};
    for (std::string name; names >> name;) {
      pelk::string_tag_t const full = pelk::make_opname(name);
      for (rules::Rule const& rule : pelk::get_optimization_passes().rules) {
        // Rules for other ops pass untested; the priority in the message helps to find the rule
        // that fails.
        bool const fits = rule.pattern.op != full || takes(rule.pattern.operands().size(), rule.pattern.more);
        EXPECT_TRUE(fits) << name << " at " << rule.priority;
      }
      for (pelk::op_reg_parms const& row : pelk::registered_ops(full))
        EXPECT_TRUE(takes(row.signature->count(pelk::Role::in), row.signature->count(pelk::Role::more_in)))
            << name;
    }
  }
}

TEST(ClientOps, TensorsThatAreTooLargeAreTold) {
  for (bool const is_result : {false, true}) {
    Mistaken n;
    // 8 * 4096 is 2^15 for rows and columns alike, and 2^15 * 2^15 * 4 = 4294967296 elements are
    // one more than 32 bits can count.
    uint32_t const tiled =
        n.node("TKA_Tile", {n.x(), n.ints({1, 1, 1, 4}, {1, 4096, 4096, 1})}, {1, 1 << 15, 1 << 15, 4});
    uint32_t const most = n.node("TKA_ReduceMax", {tiled, n.pair(1, 2), n.integer(1)}, {1, 1, 1, 4});
    // As a result of the graph the tensor is refused by its bytes, with a limit of 2^32 - 65536;
    // between two ops, by its number of elements.
    n.output({is_result ? tiled : most});
    EXPECT_PRED2(test::mentions, test::printed_by([&] { EXPECT_NE(n.prepare(), 0); }),
                 "node " + std::to_string(tiled) +
                     (is_result ? ": a tensor takes 4294901760 bytes at most\n"
                                : " (TKA_Tile): the output has 4294967296 elements, at most 4294967295\n"));
  }
}

// Nobody asks what the codes mean.
TEST(ClientOps, CodesThatAreOnlyMovedNeedNoStep) {
  Mistaken n;
  // A step of 0 is refused for TKA_Relu, but Transpose and TKA_Concat just move the codes.
  uint32_t const x = n.input({1, 2, 2, 1}, QUint8, {0, 0});
  uint32_t const turned =
      n.Client::node("Transpose", {x, n.ints({1, 1, 1, 4}, {0, 2, 1, 3})}, {1, 2, 2, 1}, QUint8, {0, 0});
  uint32_t const joined =
      n.Client::node("TKA_Concat", {x, turned, n.integer(3)}, {1, 2, 2, 2}, QUint8, {0, 0});
  n.output({joined});
  auto const codes = [](auto... x) { return Bytes{std::byte(x)...}; };
  // The rows 1 2 and 3 4 turn into 1 3 and 2 4. Joined along the depth, they give the pairs 1 1, 2
  // 3, 3 2 and 4 4.
  EXPECT_EQ(n.run({codes(1, 2, 3, 4)})[0], codes(1, 1, 2, 3, 3, 2, 4, 4));
}

// The first code in the second cell of a row lists the operands; the third cell has the types.
TEST(ClientOps, AreDescribedInTheDocumentation) {
  std::ifstream file(DOCUMENTATION);
  std::map<std::string, std::pair<std::string, std::string>> described;
  std::regex const row(R"(\| (`.*?) \| `([^`]*)`.* \| ([^|]*?) ?\|)"), code("`([^`]*)`");
  for (std::string line; std::getline(file, line);)
    if (std::smatch cells; std::regex_match(line, cells, row)) {
      // A string of its own is needed, since the iterators below point into it while they run.
      std::string const names = cells[1];
      for (std::sregex_iterator name(names.begin(), names.end(), code), end; name != end; ++name)
        described[(*name)[1]] = {cells[2], cells[3]};
    }
  size_t ops = 0;
  for (pelk::ClientOp const& op : pelk::client_ops()) {
    std::istringstream names{std::string(op.names)};
    for (std::string name; names >> name; ++ops) {
      // For a name without a row, operator[] adds an empty entry, so the missing row shows as a
      // difference in the operands.
      EXPECT_EQ(described[name].first, op.operands) << name;
      // An op that lists no types leaves the third cell free.
      if (!op.types.empty()) { EXPECT_EQ(described[name].second, op.types) << name; }
    }
  }
  // Finds rows for names that are no client op, and names listed twice, which ops counts twice but
  // the map holds once.
  EXPECT_EQ(described.size(), ops);
}

}  // namespace
