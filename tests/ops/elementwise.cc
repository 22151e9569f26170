// Two operands, element by element.
#include "include/rule_families.h"
#include "internal_includes/ewise_param.h"
#include "tests/support/ops.h"
#include "tests/support/silence.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

using rules::croutons, rules::flats;

// Turns a function of two floats into the form the checks want, a function of all input nodes and
// one output coordinate. Both operands get the output's coordinate unchanged, so repeating an
// operand of size 1 is left to at().
template <class F> auto plain(F f) {
  return [=](Nodes const& in, coords c) { return f(in[0].at(c), in[1].at(c)); };
}

// 9 rows and 37 channels go 1 beyond 8 and 5 beyond 32, so blocks of 8 rows or 32 channels end
// partly filled. The other three sizes are 1 wherever they differ from image, which makes them
// operands to be repeated.
constexpr coords image = {1, 9, 7, 37}, number = {1, 1, 1, 1}, channels = {1, 1, 1, 37},
                 column = {1, 9, 1, 1};

// ---- Whole graphs

struct Binary {
  char const* name;
  float (*plain)(float, float);
  // Divide raises this to 1, and the arithmetic test takes any value above 0 as the sign of a
  // division.
  float low = -8;  // of the second operand
};
// Later tests pick entries by position: 0 adds, 1 subtracts, 2 multiplies, 3 divides, 4 and 5 are
// minimum and maximum. A new entry belongs at the end, or those tests would check an op against
// the wrong function.
Binary const arithmetic[] = {{"Add", [](float a, float b) { return a + b; }},
                             {"Subtract", [](float a, float b) { return a - b; }},
                             {"Multiply", [](float a, float b) { return a * b; }},
                             {"Divide", [](float a, float b) { return a / b; }, 1},
                             {"Minimum", [](float a, float b) { return std::min(a, b); }},
                             {"Maximum", [](float a, float b) { return std::max(a, b); }}};

// Six ops, seven formats, four sizes of the second operand and three ways to supply the operands
// make 504 cases. The output has the size of image in each of them.
TEST(Elementwise, ArithmeticIsRightEverywhere) {
  for (Binary const& op : arithmetic)
    for (Format const& f : {bytes, words, signed_bytes, signed_words, halves, floats, integers})
      for (coords const other : {image, number, channels, column}) {
        OpCase c = {
            std::string("TKA_ElementWise") + op.name, {}, {{image, f, plain(op.plain)}}, {.tolerance = 1}};
        // Divisors start at 1, so the data itself holds no 0. Zeros put around the operands would
        // still be divided by, which is why that place is taken off the list for this op.
        bool const divides = op.low > 0;
        if (divides) std::erase(c.details.places, Place::behind_pad);  // of zeros
        // Either both operands are data, or one of them is a constant. In the third pair the
        // constant of the smaller size comes first, so the left operand is the one repeated. The
        // lower bound stays with the second operand throughout, as that is the divisor.
        for (auto const& [a, b] : {std::pair(data(image, f), data(other, f, op.low)),
                                   std::pair(data(image, f), constant(other, f, op.low)),
                                   std::pair(constant(other, f), data(image, f, op.low))}) {
          c.operands = {a, b};
          expect_right_everywhere(c);
        }
      }
}

TEST(Elementwise, ComparisonsAreRightEverywhere) {
  // Results are the real numbers 0 and 1, not codes, so an output of bytes has to encode them in
  // its own step and zero.
  Binary const comparisons[] = {{"Equal", [](float a, float b) { return float(a == b); }},
                                {"NotEqual", [](float a, float b) { return float(a != b); }},
                                {"Less", [](float a, float b) { return float(a < b); }},
                                {"LessEqual", [](float a, float b) { return float(a <= b); }},
                                {"Greater", [](float a, float b) { return float(a > b); }},
                                {"GreaterEqual", [](float a, float b) { return float(a >= b); }}};
  // The operand that may be smaller comes first here, so Less and Greater, which change when their
  // operands are swapped, are tried with a repeated left side.
  for (Binary const& op : comparisons)
    for (Format const& f : {bytes, words, floats})
      for (Format const& to : {bytes, floats})
        for (coords const other : {image, channels})
          expect_right_everywhere({std::string("TKA_ElementWise") + op.name,
                                   {data(other, f, -1, 1), data(image, f, -1, 1)},
                                   {{image, to, plain(op.plain)}}});
  // Any value other than 0 counts as true, and the result is exactly 0 or 1.
  auto const both = [](float a, float b) { return float(a != 0 && b != 0); };
  auto const either = [](float a, float b) { return float(a != 0 || b != 0); };
  for (Format const& f : {bytes, floats}) {
    expect_right_everywhere(
        {"LogicalAnd", {data(image, f, 0, 1), data(image, f, 0, 1)}, {{image, f, plain(both)}}});
    expect_right_everywhere(
        {"LogicalOr", {data(image, f, 0, 1), data(image, f, 0, 1)}, {{image, f, plain(either)}}});
  }
}

// Words may be hashes of 32 bits, which floats don't tell apart.
TEST(Elementwise, ComparisonsOfWordsAreExact) {
  Ops t;
  auto &a = t.make<cls::Int32>({1, 1, 1, 3}), &b = t.make<cls::Int32>({1, 1, 1, 1});
  // Around a thousand million, neighbouring floats are 64 apart. 1000000015 and 1000000030 both
  // become 1000000000 as floats, so a comparison by way of floats would call them equal.
  set<int32_t>(a, {1000000015, 1000000030, -5});
  set<int32_t>(b, {1000000030});
  // The single element of b is compared with all three of a: 1000000015 is less, 1000000030 is
  // equal and -5 is less. The answers must be the same whatever the output type.
  for (auto const& [name, wanted] : {std::pair("Equal", std::array{0, 1, 0}), {"Less", {1, 0, 1}}})
    for (DType const type : {DType::QUint8, DType::Int32, DType::Float32}) {
      OpPtr const op = t.make_op(name, {&a, &b}, {t.def({1, 1, 1, 3}, type)});
      ASSERT_EQ(t.run(*op), 0) << name;
      expect_values(t.result(*op), [&](coords c) { return wanted[c[3]]; });
    }
}

TEST(Elementwise, PowersAndRootsAreRightEverywhere) {
  // With four operands the op is (base * factor + summand) ^ exponent, in the order base,
  // exponent, factor, summand. Base 4, factor 2, summand 1 and exponent 1.5 give 9 ^ 1.5 = 27.
  auto const power = [](Nodes const& in, coords c) {
    return std::pow(in[0].at(c) * in[2].at(c) + in[3].at(c), in[1].at(c));
  };
  auto const square = [](Nodes const& in, coords c) { return in[0].at(c) * in[0].at(c); };
  // A third operand without a fourth is a factor with nothing added. The 0.5 must match the scalar
  // handed to the op below.
  auto const scaled_square = [](Nodes const& in, coords c) { return std::pow(in[0].at(c) * 0.5f, 2.0f); };
  auto const root = [](Nodes const& in, coords c) { return std::sqrt(in[0].at(c)); };
  for (Format const& f : {bytes, words, halves, floats}) {
    expect_right_everywhere(
        {"TKA_ElementWisePower", {data(image, f), scalar(2)}, {{image, f, square}}, {.tolerance = 1}});
    expect_right_everywhere(  // all rows and columns are alike
        {"TKA_ElementWisePower", {data(channels, f), scalar(2)}, {{image, f, square}}, {.tolerance = 1}});
    expect_right_everywhere({"TKA_ElementWisePower",
                             {data(image, f), scalar(2), scalar(0.5f)},
                             {{image, f, scaled_square}},
                             {.tolerance = 1}});
    // Bases of 1 to 4, factors of 0.5 to 2 and summands of 0 to 1 keep what is raised between 0.5
    // and 9. A negative number to the power of 1.5 would be NaN. Factors and summands come once as
    // single numbers and once per channel.
    for (coords const parameters : {number, channels})
      for (float const exponent : {1.0f, 1.5f})
        expect_right_everywhere({"TKA_ElementWisePower",
                                 {data(image, f, 1, 4), constant(number, floats, std::vector{exponent}),
                                  constant(parameters, floats, 0.5f, 2), constant(parameters, floats, 0, 1)},
                                 {{image, f, power}},
                                 {.tolerance = 1}});
  }
  // The data start at 0, since a negative number has no real root to compare with.
  for (Format const& f : {bytes, words})
    expect_right_everywhere(
        {"TKA_ElementWiseSquareRoot", {data(image, f, 0, 8)}, {{image, f, root}}, {.tolerance = 1}});
}

// Products and sums that become one op.
TEST(Elementwise, WeightedSumsAndMasksAreRightEverywhere) {
  // The weights are single numbers, so they are read at coordinate 0 wherever the output element
  // lies.
  auto const sum = [](Nodes const& in, coords c) {
    return in[0].at(c) * in[2].at({}) + in[1].at(c) * in[3].at({});
  };
  // One pair has a negative weight, so the sum also has to work as a difference. Sizes with 37 and
  // with 3 channels are both tried.
  for (auto const& [a, b] : {std::pair(0.5f, 0.25f), std::pair(0.75f, -0.5f)})
    for (coords const size : {image, coords{1, 9, 7, 3}})
      expect_right_everywhere({"WeightedSum",
                               {data(size, bytes), data(size, bytes), scalar(a), scalar(b)},
                               {{size, bytes, sum}},
                               {.tolerance = 1}});
  // The codes of shares cover exactly 0 to 1. With around_0 the number 0 is code 127 and one step
  // is 4 / 127, so a product of 1 is 31.75 steps up and lands near code 159.
  Format const shares = {DType::QUint8, {1 / 255.0f, 0}}, around_0 = {DType::QUint8, {4 / 127.0f, 127}};
  struct {
    Format in;
    float low, high;
    Format out;
  } const masked[] = {{bytes, -4, 4, bytes},
                      {words, -4, 4, words},
                      {floats, -4, 4, floats},
                      {shares, 0, 1, shares},
                      {shares, 0, 1, around_0}};  // products and zero offset don't fit into 16 bits together
  for (auto const& [f, low, high, result] : masked) {
    // Picture and mask are cut out of one input of four channels: channels 0 to 2 are the picture,
    // channel 3 is the mask. Both cover the same rows and columns, which the rule that fuses them
    // asks for.
    CheckedNetwork n;
    Node const x = n.inputs({{{1, 20, 7, 4}, f, low, high}})[0];
    coords const picture = {1, 20, 7, 3}, mask = {1, 20, 7, 1};
    Node const a = n.window(x, {}, {0, 0, 0, 0}, picture, 0), b = n.window(x, {}, {0, 0, 0, 3}, mask, 0);
    // The mask is the left operand here, and its one channel is repeated over the three of the
    // picture. Floats must match exactly, codes to within one step of the output.
    n.expect_results({n.node("TKA_ElementWiseMultiply", {b.id, a.id}, picture, result,
                             [&](coords c) { return b.at(c) * a.at(c); })},
                     f.type == DType::Float32 ? 0 : result.codes.scale);
    // The 20 rows of codes are handled in bands of 8, 8 and 4, hence three ops, while floats are
    // done by a single one. Without this count the test would also pass if nothing had been fused.
    EXPECT_EQ(std::ranges::count(ops_of(n.client.graph()), "MaskingMul"), f.type == DType::Float32 ? 1 : 3);
  }
}

// Encodings for which 16 bits are only just enough, or the codes alone are not.
TEST(Elementwise, AnyEncodingWillDo) {
  // Both helpers take the zero first and the step second, the reverse of the order in Format.
  auto const code = [](int32_t zero, float step) { return Format{DType::QUint8, {step, zero}}; };
  auto const word = [](int32_t zero, float step) { return Format{DType::QUInt16, {step, zero}}; };
  // Several outputs can't hold every result, so cutting off is tested as well: 255 * 255 = 65025
  // is about 500 steps of 130, far beyond code 255. The zeros -20 and 300 lie outside the codes of
  // a byte, so such operands can't represent 0 at all. In the cases with words, steps of 1 and of
  // 1 / 16384 meet in one op.
  struct {
    Binary op;
    Format a, b, out;
  } const cases[] = {
      {arithmetic[2], code(0, 1), code(0, 1), code(6, 130)},
      {arithmetic[1], code(0, 0.4f), code(250, 0.4f), code(200, 1)},
      {arithmetic[2], code(10, 0.5f), code(20, 0.5f), code(101, 0.25f)},
      {arithmetic[2], code(10, 2), code(20, 2), code(30, 1)},
      {arithmetic[0], code(10, 40), code(20, 40), code(30, 1)},
      {arithmetic[0], code(100, 100), code(20, 1), code(30, 1)},
      {arithmetic[5], code(100, 200), code(20, 1), code(30, 1)},
      {arithmetic[5], code(-20, 1), code(300, 1), code(30, 1)},
      {arithmetic[0], code(-20, 1), code(300, 1), code(30, 1)},
      {arithmetic[2], word(0, 1), word(0, 1), word(0, 1)},
      {arithmetic[1], word(30000, 1), word(100, 0x1p-14f), word(50, 0x1p-14f)},
      {arithmetic[4], word(30000, 1), word(100, 0x1p-14f), word(50, 0x1p-14f)},
      {arithmetic[4], word(30000, 0.3f), word(100, 0.01f), word(50, 0.1f)},
  };
  for (auto const& [op, a, b, out] : cases) {
    // Gives the real numbers of the lowest and the highest code, so the data use the whole range
    // of their encoding. For bytes with zero 10 and step 0.5 these are (0 - 10) * 0.5 = -5 and
    // (255 - 10) * 0.5 = 122.5. Any type other than QUint8 is taken to have 16 bits.
    auto const ends = [](Format const& f) {
      float const most = f.type == DType::QUint8 ? 255 : 65535;
      return std::pair(float(-f.codes.offset) * f.codes.scale,
                       (most - float(f.codes.offset)) * f.codes.scale);
    };
    expect_right_everywhere(
        {std::string("TKA_ElementWise") + op.name,
         {data(image, a, ends(a).first, ends(a).second), data(image, b, ends(b).first, ends(b).second)},
         {{image, out, plain(op.plain)}},
         {.tolerance = 1, .places = {Place::alone, Place::croutons, Place::vtcm}}});
  }
}

// 1 x 1, with as many channels as before.
Node convolution(CheckedNetwork& n, Node const& in) {
  // As many channels come out as go in, so the result has the size and format of the input and the
  // two can be added afterwards.
  uint32_t const depth = in.size[3];
  coords const channels = {1, 1, 1, depth};
  // A step of 1 / 64 around code 128 puts weights from -0.25 to 0.25 on codes 112 to 144. The
  // third dimension of the weights is the input channel, the fourth the output channel.
  Node const weights = n.constant({{1, 1, depth, depth}, {DType::QUint8, {1 / 64.0f, 128}}, -0.25f, 0.25f}),
             bias = n.constant({channels, floats, -1, 1}), scale = n.constant({channels, floats, 1, 1});
  return n.node("ConvLayer_valid", {in.id, weights.id, n.client.shape({1, 1, 1, 1}), bias.id, scale.id},
                in.size, in.format, [&](coords c) {
                  // The reference is the bias plus the weighted sum over the input channels of one
                  // pixel. It leaves out the scales, which holds only as long as they are all 1.
                  float sum = bias.at({0, 0, 0, c[3]});
                  for (uint32_t i = 0; i < depth; ++i)
                    sum += in.at({c[0], c[1], c[2], i}) * weights.at({0, 0, i, c[3]});
                  return sum;
                });
}

// Each sum is read twice: by the next convolution, and by the sum behind that. It is made only once.
TEST(Elementwise, SumsStayInFastMemoryBetweenConvolutions) {
  for (Format const& codes : {bytes, words}) {
    CheckedNetwork n;
    // The chain begins with a convolution, so the first sum too has operands made by an op rather
    // than the graph's input itself.
    Node x = convolution(n, n.inputs({{{1, 16, 16, 32}, codes, -1, 1}})[0]);
    for (int block = 0; block < 3; ++block) {
      // Both a and b hang on the same x: one goes straight to the sum, the other through a
      // convolution. Then x becomes the sum, which gives it two readers in the next round.
      Node const a = x, b = convolution(n, x);
      x = n.node("TKA_ElementWiseAdd", {a.id, b.id}, x.size, codes,
                 [&](coords c) { return a.at(c) + b.at(c); });
    }
    n.expect_results({convolution(n, x)}, 1);
    std::vector<std::string> const ops = ops_of(n.client.graph());
    auto const count = [&](char const* name) { return std::ranges::count(ops, name); };
    // 16 rows make two bands, so three sums are six ops. A sum made again for its second reader
    // would raise the number.
    EXPECT_EQ(count("Add.tcm"), 3 * 2) << testing::PrintToString(ops);  // in bands of 8 rows
    // At most one op may take croutons out again. More would mean that results leave fast memory
    // between the blocks.
    EXPECT_LE(count(croutons.out_of), 1) << testing::PrintToString(ops);
  }
}

// Some ops in a row, in formats that may change from one to the next, on data from anywhere and for anyone.
TEST(Elementwise, AnyChainPrepares) {
  Format const formats[] = {bytes, words, finer_bytes, signed_bytes, signed_words, halves, floats};
  for (uint32_t graph = 0; graph < 200; ++graph) {
    // The number of the graph fixes everything drawn for it, so a failure can be repeated from
    // that number alone. Adding 1 matters because this generator treats a seed of 0 like a seed of
    // 1.
    std::minstd_rand random(graph + 1);
    // Small seeds begin with related numbers: the first draws for 1, 2 and 3 are 48271, 96542 and
    // 144813. The first ten are thrown away.
    random.discard(10);
    auto const any = [&](auto const& of) { return of[random() % std::size(of)]; };
    CheckedNetwork n;
    std::vector<CheckedNetwork::Input> wanted;
    Format const usual = any(formats);
    // The inputs share one format and differ in size. Two are as large as image, so an op can have
    // two different full operands.
    for (coords const size : {image, image, channels, number, column}) wanted.push_back({size, usual, -1, 1});
    std::vector<Node> nodes = n.inputs(wanted);
    nodes.push_back(n.constant({any(std::array{image, channels, number}), usual, -1, 1}));
    // One to four steps follow, and what a step makes may be an operand of any later one. A step
    // that turns out not to be possible is skipped but still counts.
    for (uint32_t steps = 1 + random() % 4; steps > 0; --steps) {
      Node const a = any(nodes), b = any(nodes);
      coords size;
      // Sizes here are either 1 or those of image, so the larger one is the size after repeating.
      // Channels with column give {1, 9, 1, 37}, which is smaller than image.
      for (int i = 0; i < 4; ++i) size[i] = std::max(a.size[i], b.size[i]);
      // Three times in four the format of the first operand is kept. Otherwise it is drawn, and
      // may turn out the same.
      Format const to = random() % 4 ? a.format : any(formats);
      if (random() % 4 == 0) {
        static char const* const moves[] = {croutons.into, flats.into, "ForceFormat_Crouton"};
        bool const has_croutons = a.format.type != DType::Float32 && a.format.type != DType::QInt16;
        // Ids up to 5 are taken to be the graph's inputs. Adding an input above means changing
        // this number and the 6 used when the results are chosen.
        bool const has_flats = a.id <= 5 && a.format.type != DType::QInt8 && a.format.type != DType::QInt16;
        char const* const move = any(moves);
        // This compares pointers, not text. It works because moves holds the very pointers that
        // flats and croutons hold.
        if (move == flats.into ? !has_flats : !has_croutons) continue;
        nodes.push_back(n.pass(move, a));
        // What went into fast memory is brought out at once, and the node in the list is replaced,
        // so later steps never pick the one in between.
        if (move == croutons.into) nodes.back() = n.pass(croutons.out_of, nodes.back());
        if (move == flats.into) nodes.back() = n.pass(flats.out_of, nodes.back());
        continue;
      }
      if (random() % 6 == 0 && a.size == image) {
        // Only unsigned codes get a convolution. Other formats get a window of the same size in
        // its place.
        bool const has_codes = a.format.type == DType::QUint8 || a.format.type == DType::QUInt16;
        nodes.push_back(has_codes ? convolution(n, a) : n.window(a, {0, 1, 1, 0}, {}, image, 0));
        continue;
      }
      // Index 3, the division, is left out, because operands between -1 and 1 may hold 0.
      Binary const& op = arithmetic[std::array{0, 1, 2, 4, 5}[random() % 5]];
      nodes.push_back(n.node(std::string("TKA_ElementWise") + op.name, {a.id, b.id}, size, to,
                             [&](coords c) { return op.plain(a.at(c), b.at(c)); }));
    }
    std::vector<Node> results;
    // Up to three computed nodes of full size become results. If there are none, a Nop on the
    // first input keeps the graph from being without an output.
    for (Node const& x : nodes)
      if (x.size == image && results.size() < 3 && x.id > 6) results.push_back(x);
    if (results.empty()) results.push_back(n.pass("Nop", nodes[0]));
    float step = 0.05f;  // convolutions are no better
    // Errors add up along a chain, so three of the coarsest steps are allowed, and never less than
    // 0.15. With a step of 0.1 somewhere in the graph the limit is 0.3.
    for (Node const& x : nodes) step = std::max(step, is_quantized(x.format.type) ? x.format.codes.scale : 0);
    n.expect_results(results, 3 * step);
    if (HasFailure()) {
      ADD_FAILURE() << "graph " << graph;
      return;
    }
  }
}

// ---- Single ops

// Every implementation on codes, between any two layouts.
TEST(Elementwise, EveryRowAgreesWithRealNumbers) {
  // addsub_op and minimax_op each do two things. The name of the row doesn't say which: that is in
  // the parameter words, made from the value in the second column.
  struct {
    char const* name;
    Ewise op;
    float (*plain)(float, float);
  } const ops[] = {{"addsub_op", Ewise::add, arithmetic[0].plain},
                   {"addsub_op", Ewise::sub, arithmetic[1].plain},
                   {"mul_op", Ewise::mul, arithmetic[2].plain},
                   {"minimax_op", Ewise::minimum, arithmetic[4].plain},
                   {"minimax_op", Ewise::maximum, arithmetic[5].plain}};
  for (auto const& [name, op, plain] : ops)
    for (Row const& row : test::rows(name))
      for (coords const other : {image, channels, column}) {
        SCOPED_TRACE(row.type->name() + testing::PrintToString(other));
        Ops t;
        t.graph.options.disable_wide_croutons = false;
        if (!input_kind(row).def) continue;
        DType const type = input_kind(row).dtype;
        // Bytes get steps of 0.25 around 100, so they hold -25 to 38.75. Types of 16 bits get
        // steps of 1 / 256.
        float const step = type == DType::QUint8 ? 0.25f : 0x1p-8f;
        int32_t const zero = type == DType::QInt16 ? 0 : type == DType::QUint8 ? 100 : 30000;
        auto const make = [&](uint32_t i, coords size) -> Tensor const& {
          pelk::TensorKind const& kind = input_kind(row, i);
          return t.make(kind, size, {step, zero}, kind.blocked() ? coords{0, 3, 2, 0} : coords{});
        };
        Tensor const &a = make(0, image), &b = make(1, other);
        // The output has twice the step and half the zero of the operands, so an implementation
        // that merely passes codes on would fail.
        OutputDef const out = t.def(image, type, {2 * step, zero / 2});
        // The words depend on all three encodings and on the op, so they are worked out anew for
        // each case and handed over as a third operand.
        std::vector<int32_t> const words = elementwise_params(op, out, Ops::like(a), Ops::like(b));
        auto& param = t.make<cls::Int32>({1, 1, 1, uint32_t(words.size())});
        std::memcpy(param.raw_data(), words.data(), words.size() * 4);
        OpPtr const made = t.make_op(row, {&a, &b, &param}, {out});
        ASSERT_EQ(t.run(*made), 0);
        Interface const& codes = *Ops::result(*made).interface();
        kernels::each_coords(image, [&](coords c) {
          // A failed ASSERT leaves only the lambda, not the loop around it. Without this line each
          // further element would be reported too.
          if (HasFatalFailure()) return;
          // value() gets a coordinate that exists in the smaller operand: for column, {0, 4, 3,
          // 20} becomes {0, 4, 0, 0}.
          coords repeated = c;
          for (int i = 0; i < 4; ++i)
            if (other[i] == 1) repeated[i] = 0;
          // The exact result is written and read back through the output's own encoding, so it is
          // rounded and cut off like the op's. The 4 bytes hold an element of any type used here.
          // The limit is then one step of the output, which is two of the operands, and a little
          // for the floats.
          uint32_t wanted = 0;
          codes.write_float(&wanted, plain(value(a, c), value(b, repeated)));
          ASSERT_NEAR(value(Ops::result(*made), c), codes.read_float(&wanted), 2.01f * step)
              << testing::PrintToString(c);
        });
      }
}

TEST(Elementwise, RootsOfWordsAreRounded) {
  // Codes are given directly. In the last case code 0 stands for -1, whose root is taken as 0 and
  // so gives the output's zero, 10. Code 101 stands for 0.01, and its root 0.1 is 100 steps of
  // 0.001 above 10.
  struct {
    kernels::encoding in, out;
    std::vector<std::pair<uint16_t, uint16_t>> codes;
  } const cases[] = {
      {{1, 0}, {1, 0}, {{0, 0}, {1, 1}, {2, 1}, {3, 2}, {255, 16}, {1000, 32}, {32767, 181}, {65535, 256}}},
      {{1, 0}, {0x1p-8f, 0}, {{1, 256}, {2, 362}, {4, 512}, {59407, 62396}, {65535, 65535}}},
      {{0.01f, 100}, {0.001f, 10}, {{0, 10}, {100, 10}, {101, 110}}}};
  for (auto const& [in, out, codes] : cases)
    for (auto const& [code, root] : codes) {
      Ops t;
      auto& x = t.make<cls::QuantUint16>({1, 1, 1, 1}, in);
      std::memcpy(x.raw_data(), &code, 2);
      OpPtr const op = t.make_op("Sqrt", {&x}, {t.def({1, 1, 1, 1}, DType::QUInt16, out)});
      ASSERT_EQ(t.run(*op), 0);
      EXPECT_EQ(bits_at(t.result(*op), {}), root) << code;
    }
}

// A stored graph may hold any constant, and tensors of any size.
TEST(Elementwise, BadOperandsDoNoHarm) {
  // Sizes and encodings are drawn at random, so the three rounds with 8 words are three different
  // attempts. 0 and 1 are too few words for the ops that take parameters.
  for (char const* const name : {"addsub_op", "mul_op", "minimax_op", "Div.exe", "Add", "Add.tcm",
                                 "WeightedSum", "Div", "Less", "BiasAdd", "Power", "Sqrt"})
    for (Row const& row : test::rows(name))
      for (uint32_t const words : {0u, 1u, 8u, 8u, 8u}) {
        Ops t;
        t.graph.options.disable_wide_croutons = false;
        // Steps of 0, NaN and 1e30 and zeros at both ends of 32 bits are what a careless division
        // or subtraction would stumble over.
        auto const any_encoding = [] {
          float const steps[] = {0.1f, 0, NAN, 1e30f};
          int32_t const zeros[] = {7, 0, INT32_MIN, INT32_MAX};
          return kernels::encoding{steps[up_to(3)], zeros[up_to(3)]};
        };
        std::vector<Tensor const*> in;
        for (uint32_t i = 0; i < row.signature->count(pelk::Role::in); ++i) {
          pelk::TensorKind const& kind = input_kind(row, i);
          // Any of these sizes may be 0, which makes the operand empty, and the operands of one op
          // need not fit each other.
          coords const some = {up_to(2), up_to(9), up_to(9), up_to(40)};
          bool const is_param = kind.def && kind.dtype == DType::Int32;
          in.push_back(&t.make(kind.def ? kind : pelk::tensor_kind<cls::QuantUint8>,
                               is_param ? coords{1, 1, 1, words} : some, any_encoding()));
        }
        DType const type = output_kind(row).def ? output_kind(row).dtype : DType::QUint8;
        printed_by([&] {
          OpPtr const op = t.make_op(row, in, {t.def({1, 8, 8, 33}, type, any_encoding())});
          // Refusing to make the op is a good answer as well. Once made, it must fail if one of
          // its first two operands is empty. In other cases any status will do, as long as the run
          // ends properly.
          if (!op) return;
          GraphStatus const status = t.run(*op);
          if (empty(view_of(*in[0])) || (in.size() > 1 && empty(view_of(*in[1])))) {
            EXPECT_TRUE(failed(status)) << name;
          }
          if (words < 2 && std::string_view(name).ends_with("_op")) { EXPECT_EQ(t.run(*op), 255) << name; }
        });
      }
}

TEST(Elementwise, ParametersKeepTheirWords) {
  auto const bytes_of = [](int32_t zero, float step) {
    return Ops::def({1, 8, 8, 64}, DType::QUint8, {step, zero});
  };
  auto const words_of = [](int32_t zero, float step) {
    return Ops::def({1, 8, 8, 64}, DType::QUInt16, {step, zero});
  };
  using Words = std::vector<uint32_t>;
  // Words are compared bit for bit, so any change in rounding or packing shows up here. In the
  // product the zeros 128 and 100 are packed as 0x6480, and 12800 is 128 * 100. In the sum of
  // words the steps are a quarter and half of the output's, which gives 8192 and 16384 as parts of
  // 32768.
  struct {
    Ewise op;
    OutputDef out, a, b;
    Words words;
  } const cases[] = {
      {Ewise::add,
       bytes_of(120, 0.2f),
       bytes_of(128, 0.05f),
       bytes_of(100, 0.1f),
       {0x00000101, 0x10000000, 0x09802000, 0x00000006, 0x00004020}},
      {Ewise::sub,
       bytes_of(120, 0.2f),
       bytes_of(128, 0.05f),
       bytes_of(100, 0.1f),
       {0x00000101, 0x10000001, 0x2280E000, 0x00000006, 0x0000C020}},
      // 16384; 128 and 100; 0, 12800; 20, 1
      {Ewise::mul,
       bytes_of(10, 0.02f),
       bytes_of(128, 0.05f),
       bytes_of(100, 0.1f),
       {0x00000301, 0x40000000, 0x00006480, 0x00143200, 0x00000001}},
      // 8192, 16384; 156893184; 14
      {Ewise::add,
       words_of(32768, 0.004f),
       words_of(32768, 0.001f),
       words_of(30000, 0.002f),
       {0x00000102, 0x20000000, 0x00004000, 156893184, 0x000E0000}},
  };
  for (auto const& c : cases) {
    std::vector<int32_t> const words = elementwise_params(c.op, c.out, c.a, c.b);
    EXPECT_EQ(Words(words.begin(), words.end()), c.words) << int(c.op);
  }
}

TEST(Elementwise, SaysWhatDoesNotFit) {
  Ops t;
  // 5 columns against 4 can't be matched, as neither is 1. The operand of zeros has 2 channels,
  // which doesn't fit the 8 of a either.
  auto const &a = t.make<cls::PlainFloat>({1, 3, 5, 8}), &b = t.make<cls::PlainFloat>({1, 3, 4, 8});
  auto& zeros = t.make<cls::PlainFloat>({1, 1, 1, 2});
  std::memset(zeros.raw_data(), 0, 8);
  auto const run = [&](char const* name, Tensor const& x, Tensor const& y, coords size) {
    return t.run(*t.make_op(name, {&x, &y}, {t.def(size, DType::Float32)}));
  };
  // The messages come in the order of the calls. The division prints one line for each of its two
  // elements and still returns 0, while the last two calls fail without printing anything.
  EXPECT_EQ(
      printed_by([&] {
        EXPECT_EQ(run("Less", a, b, {1, 3, 5, 8}), 2);
        EXPECT_EQ(run("LogicalOr", a, b, {1, 3, 5, 8}), 2);
        EXPECT_EQ(run("BiasAdd", a, zeros, {1, 3, 5, 8}), 2);
        EXPECT_EQ(run("Div", zeros, zeros, {1, 1, 1, 2}), 0);
        // An output is written whole or not at all.
        EXPECT_EQ(run("Less", a, a, {2, 3, 5, 8}), 2);
        EXPECT_EQ(run("BiasAdd", a, a, {1, 4, 5, 8}), 2);
      }),
      "tarsine/ops/src/compare:45:incompatible on dim 2\n"
      "tarsine/ops/src/logical:40:incompatible on dim 2\n"
      "tarsine/ops/src/biasadd:20:oops, bad out dims on biases... or maybe you are trying to make them 1D?\n"
      "tarsine/ops/src/elementwise:106:You shouldn't be dividing by 0... returning 255\n"
      "tarsine/ops/src/elementwise:106:You shouldn't be dividing by 0... returning 255\n");
}

}  // namespace
}  // namespace test
