// Preparation changes how numbers are encoded, leaves out clamps that an encoding does as well, and drops ops
// that change nothing. Nobody may be able to tell.
#include "kernels/activations.h"
#include "tests/support/checked_network.h"

namespace test {
namespace {

using Options = CheckedNetwork::Options;

// Zero point first, then step; a code stands for (code - zero) * step, so codes(64, 0x1p-4f) runs
// from -4 to 11.9375.
constexpr Format codes(int32_t zero, float step) { return {DType::QUint8, {step, zero}}; }
// The range of an encoding is what can replace a clamp. around_0 reaches from -8 to 7.9375, so it
// can hold what a relu must remove; from_0 (up to 15.9375) and fine (up to 7.96875) have no codes
// below 0. With a step of 6 / 255, the last code of up_to_6 is 6 itself, which is just what a
// relu6 cuts off.
constexpr Format around_0 = codes(128, 0x1p-4f), from_0 = codes(0, 0x1p-4f), fine = codes(0, 0x1p-5f),
                 up_to_6 = codes(0, 6 / 255.0f), up_to_4 = codes(0, 4 / 255.0f),
                 up_to_12 = codes(0, 12 / 255.0f);
// Both have four elements, so that either can be reshaped into the other.
constexpr coords image = {1, 2, 2, 1}, row = {1, 1, 4, 1};

// Builds ops along with the results to expect of them. The helpers pass node() the operands, the
// extents, the encoding and a function that gives the real number at a coordinate, computed from
// the operand Nodes. Helpers that return a bare id make operands whose numbers no such function
// reads.
class Network : public CheckedNetwork {
 public:
  using CheckedNetwork::CheckedNetwork;

  Node input(coords size, float low = -4, float high = 4, Format f = around_0) {
    return inputs({{size, f, low, high}})[0];
  }
  uint32_t numbers(coords size, std::vector<float> const& all) {
    return constant({0, size, integers, all}).id;
  }
  uint32_t list(std::vector<float> const& all) { return numbers({1, 1, 1, uint32_t(all.size())}, all); }
  uint32_t no_padding() { return numbers({1, 1, 2, 2}, {0, 0, 0, 0}); }
  Node all(float x, coords size, Format f = around_0) {
    return constant({0, size, f, std::vector<float>(elements(size), x)});
  }

  // An op that hands on the elements of x in their order, and perhaps with other extents.
  Node keep(char const* op, Node const& x, Format f, std::vector<uint32_t> const& operands = {}) {
    return reshape(op, x, f, x.size, operands);
  }
  // The function ignores the coordinate and counts instead, so it relies on node() asking for the
  // elements in their order, once each. `size` must have as many elements as x.
  Node reshape(char const* op, Node const& x, Format f, coords size, std::vector<uint32_t> operands = {}) {
    operands.insert(operands.begin(), x.id);
    return node(op, operands, size, f, [&, i = size_t(0)](coords) mutable { return x.values[i++]; });
  }
  // `limits` are further operands of the op, put behind x; `low` and `high` serve the expected
  // numbers only. The two must agree, or the op must reach the same limits by its encoding, as the
  // Maximum of a tensor with itself does at 4 further down.
  Node clamp(char const* op, Node const& x, Format f, float low, float high,
             std::vector<uint32_t> limits = {}) {
    limits.insert(limits.begin(), x.id);
    return node(op, limits, x.size, f, [&](coords c) { return std::clamp(x.at(c), low, high); });
  }
  Node relu(Node const& x, Format f = from_0) { return clamp("TKA_Relu", x, f, 0, INFINITY); }
  Node relu6(Node const& x, Format f = up_to_6) { return clamp("TKA_Relu6", x, f, 0, 6); }
  Node between(Node const& x, Format f, float low, float high) {
    return clamp("TKA_ReluMinMax", x, f, low, high, {client.scalar(low), client.scalar(high)});
  }

  // The factor is stored as a code with a step of 1/64 from 0, while the expected numbers use it
  // as given. It therefore has to be a multiple of 1/64 and below 4: 0.5 is code 32, 2 is code
  // 128.
  Node times(Node const& x, float factor, Format f = around_0) {
    Node const constant = all(factor, {1, 1, 1, 1}, {DType::QUint8, {1 / 64.0f, 0}});
    return node("TKA_ElementWiseMultiply", {x.id, constant.id}, x.size, f,
                [&](coords c) { return x.at(c) * factor; });
  }
  // The result takes its extents from `a`, and b is read at the same coordinates, so a constant of
  // a single element has to come second.
  Node plus(Node const& a, Node const& b, Format f = around_0) {
    return node("TKA_ElementWiseAdd", {a.id, b.id}, a.size, f, [&](coords c) { return a.at(c) + b.at(c); });
  }
  // Each pixel of x, whose one channel is multiplied.
  Node layer(Node const& x, Format f, float factor = 1) {
    // The weight's codes reach from -2 to 127/64, so that a factor of 1.5 is code 224 and one of 2
    // would not fit.
    Node const weight = all(factor, {1, 1, 1, 1}, {DType::QUint8, {1 / 64.0f, 128}}),
               bias = all(0, {1, 1, 1, 1}, wide_codes);
    uint32_t const once = list({1, 1});
    return node("TKA_Conv2d", {x.id, weight.id, bias.id, once, no_padding(), list({1}), once}, x.size, f,
                [&](coords c) { return x.at(c) * factor; });
  }
  // Along an axis; the type of the result may be another.
  Node join(int axis, std::vector<Node> const& parts, Format f) {
    coords size = parts[0].size;
    std::vector<uint32_t> operands;
    size[axis] = 0;
    for (Node const& x : parts) size[axis] += x.size[axis], operands.push_back(x.id);
    operands.push_back(client.integer(axis));
    return node("TKA_Concat", operands, size, f, [&](coords c) {
      size_t i = 0;
      // Walks past whole parts until the coordinate lies in one. With two parts of one channel,
      // channel 1 becomes channel 0 of parts[1]. The coordinates are unsigned, so the comparison
      // has to come before the subtraction.
      for (; c[axis] >= parts[i].size[axis]; ++i) c[axis] -= parts[i].size[axis];
      return parts[i].at(c);
    });
  }
  // Columns of `value` in front of x.
  Node pad(Node const& x, float value, Format f, uint32_t columns = 1) {
    coords size = x.size;
    size[2] += columns;
    // A pair of amounts for each dimension, before and after; the fifth number is what goes in
    // front of the columns. With two columns, results 0 and 1 are `value` and result 2 is column 0
    // of x.
    uint32_t const amounts = numbers({1, 1, 4, 2}, {0, 0, 0, 0, float(columns), 0, 0, 0});
    return node("TKA_Pad", {x.id, client.integer(0), amounts, client.scalar(value)}, size, f, [&](coords c) {
      if (c[2] < columns) return value;
      c[2] -= columns;
      return x.at(c);
    });
  }
  // The table that changes nothing.
  Node look_up(Node const& x) {
    std::vector<uint8_t> table(256);
    // The place of a code in the table is left to lut_index, and the entry there is the code
    // itself. That keeps the numbers only if the op receives codes of x.format: 1.0 is code 32 in
    // `fine` but 16 in from_0, and 16 handed through would be read as 0.5. The counter is an int
    // because a uint8_t never gets to 256.
    for (int code = 0; code < 256; ++code) table[kernels::lut_index(uint8_t(code))] = uint8_t(code);
    uint32_t const id = client.constant(Client::def({1, 1, 1, 256}, DType::QUint8, x.format.codes), table);
    return keep("TableLookup", x, x.format, {id});
  }
};

// `result` adds its ops to the network it is given and returns the last Node, with the numbers to
// expect. It is called again for each new network, so it must keep nothing between calls.
struct Case {
  char const* name;
  std::function<Node(Network&)> result;
};

Case const clamps[] = {
    {"a sum of tensors times a number",
     [](Network& n) {
       // The products have codes for negative numbers and the sum has too, so the zeros of both
       // relus must show in the end: products of -2 and 1.5 give 1.5, not -0.5.
       auto const x = n.inputs({{image, around_0, -4, 4}, {image, around_0, -4, 4}});
       return n.plus(n.relu(n.times(x[0], 0.5f)), n.relu(n.times(x[1], 0.5f)));
     }},
    {"a tensor times a number, and itself",
     [](Network& n) {
       // y has two readers, and only one of them wants it clamped. Where y is -1 the sum is 0 - 1
       // = -1; a product cut off at 0 for both would give 0.
       Node const y = n.times(n.input(image), 0.5f);
       return n.plus(n.relu(y), y);
     }},
    {"a sum of what ends at 6",
     [](Network& n) {
       // Doubling gives up to 10, which up_to_6 ends at 6. For inputs of 4 and 5 the sum is 6 + 6
       // = 12, the last code of up_to_12, instead of 18.
       auto const x = n.inputs({{image, codes(0, 1), 0, 5}, {image, codes(0, 1), 0, 5}});
       return n.plus(n.relu6(n.times(x[0], 2, up_to_6)), n.relu6(n.times(x[1], 2, up_to_6)), up_to_12);
     }},
    {"a sum of tiles",
     [](Network& n) {
       Node const x = n.input(image);
       // Two copies along the channels. The function asks x for channel 1 although x has one
       // channel, and relies on at() to give that one.
       Node const tiles = n.node("TKA_Tile", {x.id, n.list({1, 1, 1, 2})}, {1, 2, 2, 2}, from_0,
                                 [&](coords c) { return x.at(c); });
       return n.plus(n.relu(tiles), n.all(1, tiles.size));
     }},
    {"a layer and a constant",
     [](Network& n) {
       Node const x = n.input({1, 4, 4, 1});
       uint32_t const weight = n.all(1, {1, 1, 1, 1}, {DType::QUint8, {1 / 64.0f, 128}}).id;
       return n.plus(n.relu(n.keep("Conv2d_valid", x, from_0, {weight, n.client.shape({1, 1, 1, 1})})),
                     n.all(1, {1, 1, 1, 1}));
     }},
    {"a sum of products",
     [](Network& n) {
       Node const x = n.input({1, 1, 4, 32}),
                  weights = n.constant({{1, 1, 32, 32}, {DType::QInt8, {1 / 64.0f, 0}}, 0, 0.25f}),
                  bias = n.all(0, {1, 1, 1, 32}, wide_codes),
                  more = n.constant({{1, 1, 32, 32}, {DType::QUint8, {1 / 64.0f, 128}}, 0, 0.25f});
       // Element c[3] of a result row is the row of x times row c[3] of w. With 32 terms of at
       // most 4 * 0.25 a sum stays within 32 of 0, which is what the step of 0.25 in `wide` is
       // for.
       auto const product = [&](Node const& w) {
         return [&](coords c) {
           float sum = 0;
           for (uint32_t i = 0; i < 32; ++i) sum += x.at({0, 0, c[2], i}) * w.at({0, 0, c[3], i});
           return sum;
         };
       };
       Format const wide = codes(128, 0.25f), positive = codes(0, 0.25f);
       return n.plus(n.relu(n.node("TKA_FullyConnected", {x.id, weights.id, bias.id}, x.size, positive,
                                   product(weights)),
                            positive),
                     n.node("MatMul", {x.id, more.id}, x.size, wide, product(more)), wide);
     }},
    {"quantized and back",
     [](Network& n) {
       Node const x = n.input(image, -4, 4, floats);
       // The codes of from_0 already end at 0, so the relu does nothing more to them. Without
       // both, -1.5 would come out as a real number below 0.
       return n.keep("TKA_Dequantize", n.relu(n.keep("TKA_Quantize", x, from_0)), floats);
     }},
    {"reshaped there and back",
     [](Network& n) {
       // The outer reshapes undo each other's extents and encoding, but what lies between them
       // still turns -1 into 0. They cancel only as far as the shape goes.
       return n.reshape("TKA_Reshape", n.relu(n.reshape("TKA_Reshape", n.input(row), from_0, image)),
                        around_0, row);
     }},
    {"constants, reshaped there and back",
     [](Network& n) {
       // All four are exact in around_0. The result must be 0, 2, 1, 0, also if it is computed
       // during preparation.
       Node const x = n.constant(Node{0, row, around_0, {-2, 2, 1, -1}});
       return n.reshape("TKA_Reshape", n.relu(n.reshape("TKA_Reshape", x, from_0, image)), around_0,
                        {1, 4, 1, 1});
     }},
    {"resized, in another encoding",
     [](Network& n) {
       Node const x = n.input({1, 2, 2, 1});
       Node const wide =
           n.node("TKA_ResizeBilinear", {x.id, n.client.integer(0), n.client.integer(0)}, {1, 2, 8, 1},
                  from_0, [&](coords c) {
                    // Four result columns for each column of x. Column 1 is 3/4 of the first and
                    // 1/4 of the second; from column 4 on both terms read the last column, which
                    // is how the edge is repeated.
                    float const share = float(c[2] % 4) / 4;
                    return (1 - share) * x.at({0, c[1], c[2] / 4, 0}) + share * x.at({0, c[1], 1, 0});
                  });
       return n.keep("TKA_Convert", n.relu(wide), around_0, {n.client.integer(0), n.client.integer(0)});
     }},
    {"a softmax",
     [](Network& n) {
       // Softmax depends on differences, so a lost clamp shows in its result: for the pair -2 and
       // 1 the first share is 1 / (1 + e), about 0.27, but 0.05 if -2 came through.
       Node const x = n.relu(n.reshape("TKA_Reshape", n.input({1, 2, 1, 2}), from_0, {1, 1, 2, 2}));
       return n.node("TKA_Softmax", {x.id, n.client.scalar(1)}, x.size, codes(0, 1 / 256.0f), [&](coords c) {
         float const other = x.at({0, 0, c[2], 1 - c[3]});
         return 1 / (1 + std::exp(other - x.at(c)));
       });
     }},
    {"clamped twice behind a layer",
     [](Network& n) {
       // The second clamp lets -6 to 6 pass and its encoding begins at -4, so it can't stand in
       // for the relu: -2 has to end as code 128, not 64.
       return n.between(n.relu(n.layer(n.input(image), from_0)), codes(128, 0x1p-5f), -6, 6);
     }},
    {"clamped twice behind rows",
     [](Network& n) {
       Node const x = n.input({1, 1, 4, 1}),
                  weight = n.all(1, {1, 1, 1, 1}, {DType::QUint8, {1 / 64.0f, 128}});
       Node const y =
           n.keep("TKA_FullyConnected", x, from_0, {weight.id, n.all(0, {1, 1, 1, 1}, wide_codes).id});
       return n.between(n.relu(y), codes(128, 0x1p-5f), -6, 6);
     }},
    {"a layer that ends at 4, moved",
     [](Network& n) {
       // The layer gives up to 12 and is cut at 4, but the op behind it writes codes that reach
       // 12. An input of 6 makes 9 and must arrive as 4, even if the layer were to write the last
       // encoding directly.
       Node const x =
           n.between(n.layer(n.input({1, 1, 4, 1}, 0, 8, codes(0, 0x1p-4f)), up_to_4, 1.5f), up_to_4, 0, 4);
       return n.node("TKA_SpaceToBatch", {x.id, n.list({1, 2}), n.no_padding()}, {2, 1, 2, 1}, up_to_12,
                     [&](coords c) {
                       // Batches take turns with the columns: batch 1, column 1 is column 3 of x.
                       return x.at({0, 0, 2 * c[2] + c[0], 0});
                     });
     }},
    {"an encoding that ends below 6",
     [](Network& n) {
       Node const x = n.input(image, 0, 8, codes(0, 10 / 255.0f));
       // The larger of x and x is x, so it is the encoding alone that ends the numbers at 4. The
       // relu6 behind it names a higher limit, and the reshape has codes up to 10: an input of 7
       // must give 4, not 6 or 7.
       Node const most = n.clamp("TKA_ElementWiseMaximum", x, up_to_4, -INFINITY, 4, {x.id});
       return n.reshape("TKA_Reshape", n.relu6(most, up_to_4), codes(0, 10 / 255.0f), row);
     }},
    {"joined twice",
     [](Network& n) {
       auto const x = n.inputs({{image, around_0, -4, 4}, {image, around_0, -4, 4}});
       // x[1] gets into the result twice, clamped in channel 1 and as it is in channel 2. Where it
       // is -3 these are 0 and -3, so one joined copy of it can't serve for both.
       return n.join(3, {n.relu(n.join(3, {x[0], x[1]}, from_0)), x[1]}, around_0);
     }},
    {"joined, one of them through an op that changes nothing",
     [](Network& n) {
       auto const x = n.inputs({{{1, 6, 6, 3}, around_0, -4, 4}, {{1, 6, 6, 3}, around_0, -4, 4}});
       Node const y = n.relu(n.join(3, {n.keep("TKA_Reshape", x[0], around_0), x[1]}, from_0));
       Node const weights = n.all(1 / 16.0f, {3, 3, 6, 1}, {DType::QUint8, {1 / 64.0f, 128}}),
                  bias = n.all(0, {1, 1, 1, 1}, wide_codes);
       return n.node("TKA_Conv2d",
                     {y.id, weights.id, bias.id, n.list({2, 2}), n.numbers({1, 1, 2, 2}, {1, 1, 1, 1}),
                      n.list({1}), n.list({1, 1})},
                     {1, 3, 3, 1}, codes(0, 0.125f), [&](coords c) {
                       float sum = 0;
                       for (uint32_t i = 0; i < 54; ++i) {
                         // i runs over 3 rows, 3 columns and 6 channels of a window. In the
                         // padding before the image, 0 - 1 wraps round to a huge unsigned number,
                         // so `< 6` leaves out both sides at once.
                         uint32_t const h = 2 * c[1] + i / 18 - 1, w = 2 * c[2] + i / 6 % 3 - 1;
                         if (h < 6 && w < 6) sum += y.at({0, h, w, i % 6}) / 16;
                       }
                       return sum;
                     });
     }},
};

// Ops that change nothing but the encoding, before one that was made for it.
Case const encodings[] = {
    {"tiled once",
     [](Network& n) {
       // A tile of one copy moves nothing but does halve the step. 2 is code 32 before it and 64
       // after; code 32 read as `fine` would be 1, and the result 2 instead of 3.
       Node const x = n.keep("TKA_Tile", n.input(image, 0, 4, from_0), fine, {n.list({1, 1, 1, 1})});
       uint32_t const weight = n.all(1, {1, 1, 1, 1}, {DType::QUint8, {1 / 64.0f, 0}}).id,
                      bias = n.all(1, {1, 1, 1, 1}, wide_codes).id;
       return n.node("TKA_Batchnorm", {x.id, weight, bias}, x.size, from_0,
                     [&](coords c) { return x.at(c) + 1; });
     }},
    {"reshaped, before a table",
     [](Network& n) { return n.look_up(n.keep("TKA_Reshape", n.input(image, 0, 4, from_0), fine)); }},
    {"reshaped there and back, before a table",
     [](Network& n) {
       Node const x = n.reshape("TKA_Squeeze", n.input(image, 0, 4, from_0), from_0, row);
       return n.look_up(n.reshape("TKA_ExpandDims", x, fine, image, {n.client.integer(0)}));
     }},
    {"a slice of everything, before a pad",
     [](Network& n) {
       // Begin, end and step for each dimension, which together take the whole image. What is left
       // is a change of zero point: 0 is code 128 in the input and 64 behind the slice, where 128
       // would mean 4.
       uint32_t const ranges = n.numbers({1, 1, 4, 3}, {0, 1, 1, 0, 2, 1, 0, 2, 1, 0, 1, 1});
       return n.pad(n.keep("TKA_StridedSlice", n.input(image), codes(64, 0x1p-4f), {ranges}), 0,
                    codes(64, 0x1p-4f));
     }},
    {"a crop of everything, before a pad",
     [](Network& n) {
       uint32_t const ranges = n.numbers({1, 1, 4, 3}, {0, 1, 1, 0, 2, 1, 0, 2, 1, 0, 1, 1});
       return n.pad(n.keep("TKA_Crop", n.input(image), codes(64, 0x1p-4f), {ranges}), 0, codes(64, 0x1p-4f));
     }},
    {"split into one, before a pad",
     [](Network& n) {
       // The single split index is 0, so the one part begins at the first channel and is the whole
       // image.
       return n.pad(
           n.keep("TKA_Split", n.input(image), codes(64, 0x1p-4f), {n.client.integer(3), n.list({0})}), 0,
           codes(64, 0x1p-4f));
     }},
    {"a join of codes into real numbers",
     [](Network& n) {
       auto const x = n.inputs({{image, bytes, -4, 4}, {image, bytes, -4, 4}});
       return n.join(3, {x[0], x[1]}, floats);
     }},
    {"a join of short and long codes",
     [](Network& n) {
       auto const x = n.inputs({{image, bytes, -4, 4}, {image, finer_words, -4, 4}});
       return n.join(3, {x[0], x[1]}, words);
     }},
    {"padded for a batch, in another encoding",
     [](Network& n) {
       Node const x = n.input({1, 4, 6, 16}, -4, 4, bytes),
                  part = n.window(x, {}, {0, 0, 0, 3}, {1, 4, 6, 2}, 0);
       return n.node("TKA_SpaceToBatch", {part.id, n.list({2, 1}), n.numbers({1, 1, 2, 2}, {2, 0, 0, 0})},
                     {2, 3, 6, 2}, finer_bytes, [&](coords c) {
                       // Two rows of padding on top make six rows, shared out between two batches.
                       // Result row 0 is therefore padding in both, and batch 1, row 1 is row 2 +
                       // 1 - 2 = 1 of `part`.
                       return c[1] == 0 ? 0 : part.at({0, 2 * c[1] + c[0] - 2, c[2], c[3]});
                     });
     }},
    {"a pad value that only the result has a code for",
     [](Network& n) { return n.pad(n.input(image, 0, 4, from_0), -1, around_0); }},
    {"a pad value between two codes of the image",
     [](Network& n) { return n.pad(n.input(image, 0, 8, codes(0, 1)), 0.5f, around_0); }},
};

// Work that must not be done, or undone, for the sake of an encoding.
Case const others[] = {
    {"a mean that leaves out its own padding only",
     [](Network& n) {
       // The two columns of zeros belong to the image and count in the mean; the column that the
       // pool adds at the end doesn't. If the first pixel is 2, column 1 is (0 + 2) / 2 = 1. Were
       // the pad taken over into the pool's own padding, it would become 2.
       Node const x = n.pad(n.input({1, 1, 2, 1}), 0, around_0, 2);
       return n.node(
           "TKA_PoolAvg2d",
           {x.id, n.list({1, 2}), n.list({1, 1}), n.numbers({1, 1, 2, 2}, {0, 0, 0, 1}), n.client.integer(0)},
           x.size, around_0, [&](coords c) {
             return c[2] == 3 ? x.at(c) : (x.at(c) + x.at({0, 0, c[2] + 1, 0})) / 2;
           });
     }},
    {"the same of real numbers",
     [](Network& n) {
       Node const x = n.pad(n.input({1, 1, 2, 1}, -4, 4, floats), 0, floats, 2);
       return n.node(
           "TKA_PoolAvg2d",
           {x.id, n.list({1, 2}), n.list({1, 1}), n.numbers({1, 1, 2, 2}, {0, 0, 0, 1}), n.client.integer(0)},
           x.size, floats, [&](coords c) {
             return c[2] == 3 ? x.at(c) : (x.at(c) + x.at({0, 0, c[2] + 1, 0})) / 2;
           });
     }},
    {"resized into a result whose encoding is nearly the same",
     [](Network& n) {
       Node const x = n.input({1, 1, 3, 1});
       Node const wide =
           n.node("TKA_ResizeBilinear", {x.id, n.client.integer(0), n.client.integer(0)}, {1, 1, 7, 1},
                  around_0, [&](coords c) {
                    float const at = float(3 * c[2]) / 7, share = at - std::floor(at);
                    // The last columns have no right neighbour: for c[2] = 6, `at` is 18/7, and
                    // both `before` and `after` are column 2.
                    uint32_t const before = uint32_t(at), after = std::min(before + 1, 2u);
                    return (1 - share) * x.at({0, 0, before, 0}) + share * x.at({0, 0, after, 0});
                  });
       // The steps differ by one part in 4096. Even 128 codes away from the zero point that is
       // 1/32 of a step, so the codes may stay, though the encodings are not equal.
       return n.keep("TKA_Reshape", wide, codes(128, 0x1.001p-4f));
     }},
    {"the mean of large windows, whose parts have means that the result has no codes for",
     [](Network& n) {
       // Windows of 8 by 8 leave the last row and column unread. The result ends at 31.75 while
       // the inputs reach 127, so a partial mean can't be kept in the result's encoding: halves
       // with means of 60 and -20 make 20, but 5.875 if the first is cut to 31.75.
       Node const x = n.input({1, 17, 17, 1}, -127, 127, codes(128, 1));
       return n.node("TKA_PoolAvg2d",
                     {x.id, n.list({8, 8}), n.list({8, 8}), n.no_padding(), n.client.integer(1)},
                     {1, 2, 2, 1}, codes(128, 0.25f), [&](coords c) {
                       float sum = 0;
                       for (uint32_t i = 0; i < 64; ++i)
                         sum += x.at({0, 8 * c[1] + i / 8, 8 * c[2] + i % 8, 0});
                       return sum / 64;
                     });
     }},
    {"a grey camera frame, joined in another encoding",
     [](Network& n) {
       // Two rows of brightness and one of colour make an image of 2 by 2. Colour values of 128
       // are neutral, so red, green and blue are all 128. In the join, with its step of 2, that is
       // code 64.
       auto const x = n.inputs({{{1, 3, 2, 1}, codes(0, 1), 128, 128}, {{1, 2, 2, 1}, codes(0, 1), 0, 255}});
       Node const rgb = n.node("TKA_Nv21ToRgb", {x[0].id, n.client.integer(0)}, {1, 2, 2, 3}, codes(0, 1),
                               [](coords) { return 128; });
       return n.join(3, {rgb, x[1]}, codes(0, 2));
     }},
    {"a glimpse beyond the edge of an image, joined in another encoding",
     [](Network& n) {
       auto const x = n.inputs({{{1, 2, 2, 1}, from_0, 0, 4}, {{1, 2, 2, 1}, from_0, 0, 4}});
       uint32_t const centre = n.constant({0, {1, 1, 1, 2}, floats, {0, 1}}).id, no = n.client.integer(0);
       // The upper row of the glimpse lies outside the image and is 0, the lower one is row 0 of
       // the image. 0 is code 0 in from_0 but 128 in around_0, where code 0 would mean -8.
       Node const y = n.node("TKA_ExtractGlimpse", {x[0].id, centre, n.list({2, 2}), no, no, no},
                             {1, 2, 2, 1}, from_0, [&](coords c) {
                               return c[1] == 0 ? 0 : x[0].at({0, 0, c[2], 0});
                             });
       return n.join(3, {y, x[1]}, around_0);
     }},
    {"a pool that changes nothing, between a pad and a layer with padding of its own",
     [](Network& n) {
       // Eight rows below and four columns to the right turn one pixel into 9 by 5.
       uint32_t const once = n.list({1, 1}), amounts = n.numbers({1, 1, 4, 2}, {0, 0, 0, 8, 0, 4, 0, 0});
       Node const x =
           n.node("TKA_Pad",
                  {n.input({1, 1, 1, 1}, 1, 1, words).id, n.client.integer(0), amounts, n.client.scalar(1)},
                  {1, 9, 5, 1}, words, [](coords) { return 1; });
       Node const same = n.keep("TKA_PoolAvg2d", x, words, {once, once, n.no_padding(), n.client.integer(0)});
       Node const weights = n.all(1, {3, 3, 1, 1}, {DType::QUint8, {1 / 64.0f, 128}}),
                  bias = n.all(0, {1, 1, 1, 1}, wide_codes);
       return n.node(
           "TKA_Conv2d",
           {same.id, weights.id, bias.id, once, n.numbers({1, 1, 2, 2}, {1, 1, 1, 1}), n.list({1}), once},
           x.size, words,
           [](coords c) { return (1 + (c[1] > 0) + (c[1] < 8)) * (1 + (c[2] > 0) + (c[2] < 4)); });
     }},
    {"long codes of short ones, before a layer",
     [](Network& n) { return n.layer(n.relu(n.input(image), words), finer_words); }},
};

TEST(KeptNumbersThreaded, WhateverPreparationLeavesOut) {
  // Spans, because the three tables differ in length and so in type.
  for (std::span<Case const> const table :
       {std::span<Case const>(clamps), std::span<Case const>(encodings), std::span<Case const>(others)})
    for (auto const& [name, result] : table)
      for (char const* const sequencer : {"df", "stcut"}) {
        SCOPED_TRACE(std::string(name) + ", " + sequencer);
        // A new network for each case and sequencer, since the case adds its ops to it.
        Network n(Options{{"initial_sequencer", sequencer}});
        Node y = result(n);
        y.tolerance = 2;  // three ops round
        n.expect_results({y});
      }
}

// How many ops convolve in a block whose layers read a join of all earlier ones.
size_t convolutions(bool ranges_differ) {
  constexpr uint32_t layers = 24, width = 32;
  Client n;
  // The bytes are all 1 because the network is only prepared and never run; extents and encodings
  // are what count here.
  auto const constant = [&](coords size, DType type, kernels::encoding e) {
    return n.constant(Client::def(size, type, e),
                      std::vector<uint8_t>(elements(size) * element_size(type), 1));
  };
  uint32_t const pads = n.constant<int32_t>(Client::def({1, 1, 2, 2}, DType::Int32), {1, 1, 1, 1}),
                 pair = n.constant<int32_t>(Client::def({1, 1, 1, 2}, DType::Int32), {1, 1});
  std::vector<uint32_t> made = {n.input({1, 14, 14, width}, DType::QUint8, {1, 0})};
  // At the start of round i, `made` holds the input and i - 1 layers, hence i * width channels in
  // the join. `parts` is a copy, so that the axis doesn't end up among the tensors.
  for (uint32_t i = 1; i <= layers; ++i) {
    std::vector<uint32_t> parts = made;
    parts.push_back(n.integer(3));
    // With ranges_differ the steps go from 1.1 to 3.4, none equal to the step of 1 that the layers
    // have; otherwise all are 1 and a join needs no new codes.
    uint32_t const join = n.node("TKA_Concat", parts, {1, 14, 14, i * width}, DType::QUint8,
                                 {1 + 0.1f * float(ranges_differ * i), 0});
    uint32_t const weights = constant({3, 3, i * width, width}, DType::QUint8, {1 / 64.0f, 0}),
                   bias = constant({1, 1, 1, width}, DType::QInt32, {1 / 64.0f, 0});
    made.push_back(n.node("TKA_Conv2d", {join, weights, bias, pair, pads, n.integer(1), pair},
                          {1, 14, 14, width}, DType::QUint8, {1, 0}));
  }
  n.output({made.back()});
  EXPECT_EQ(n.prepare(), 0);
  // Ops for which the graph finds no definition are passed over, so the null check has to come
  // before the name is read.
  return std::ranges::count_if(n.graph().run_list, [&](Op const* op) {
    OpDef const* const def = n.graph().find({op->id()});
    return def && def->name.view().find("ConvLayer") != def->name.view().npos;
  });
}

// Each in an encoding of its own, and in bands of rows.
TEST(KeptNumbers, ResizesInARowAreMadeOnce) {
  Client n;
  uint32_t x = n.input({1, 300, 16, 3}, DType::QUint8, {1, 0});
  for (uint32_t i = 1; i <= 5; ++i)
    x = n.node("TKA_ResizeNearestNeighbor", {x, n.integer(0), n.integer(0)}, {1, 300 + 10 * i, 16, 3},
               DType::QUint8, {1 + 0.1f * float(i), 0});
  n.output({x});
  ASSERT_EQ(n.prepare(), 0);
  // Each resize is read by the next alone. If its bands were made again for each band that reads
  // them, the number of ops would multiply from step to step along the five.
  EXPECT_LT(n.graph().run_list.size(), 1500);
}

TEST(KeptNumbers, ALayerRunsOnceHoweverManyReadIt) {
  size_t const with_one_range = convolutions(false);
  // At least one op per layer. Without this the check below could hold because the search by name
  // found nothing.
  EXPECT_GE(with_one_range, 24);
  // Layer i is read by 24 - i joins. Made again for each of them, the layers would take 23 + 22 +
  // ... + 1 = 276 runs and more; the limit leaves room for one further op per layer.
  EXPECT_LE(convolutions(true), with_one_range + 24);
}

}  // namespace
}  // namespace test
