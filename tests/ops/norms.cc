// Normalisations by batch, instance, layer and neighbours.
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Checks four kinds of normalisation against their formulas, then that bad extents are refused.
// Most tests pair operand formats and sizes with a plain function of the elements, and
// expect_right_everywhere() compares the two; this helper makes the one-element constants they
// pass as parameters. One test builds a network by hand, to see a relu behind a normalisation, and
// another feeds sums straight to the layer norm ops and decodes their float words. The last runs
// single ops on tensors that do not belong together and wants a failing status.
Operand number(float x, Format const& f = floats) { return constant({1, 1, 1, 1}, f, std::vector{x}); }

constexpr Format weight_bytes = {DType::QUint8, {1 / 64.0f, 120}},
                 weight_ints = {DType::QInt8, {1 / 64.0f, 0}};

TEST(BatchNorm, ScalesAndShiftsEverywhere) {
  // The image format is that of the result too, so input and output share their codes in this
  // test.
  struct Kind {
    Format image, weights, bias;
  };
  // Weights and biases may have extents of 1 where the image has more. The reference passes them
  // the full position, so it relies on at() repeating the one element along such an axis. The
  // sizes cover a value per channel, per row, per element and a single one.
  struct Sizes {
    coords image, weights, bias;
  };
  for (Kind const& k : {Kind{floats, floats, floats},
                        {halves, floats, floats},
                        {integers, integers, integers},
                        {finer_bytes, weight_bytes, wide_codes},
                        {bytes, weight_ints, signed_bytes},
                        {bytes, weight_bytes, floats},
                        {words, weight_bytes, wide_codes}})
    for (Sizes const& s : {Sizes{{2, 9, 7, 37}, {1, 1, 1, 37}, {1, 1, 1, 37}},
                           {{1, 3, 5, 300}, {1, 1, 1, 300}, {1, 1, 1, 300}},
                           {{2, 9, 7, 5}, {1, 1, 1, 5}, {1, 1, 1, 1}},
                           {{1, 9, 7, 5}, {1, 9, 7, 5}, {1, 9, 1, 1}},
                           {{1, 9, 7, 5}, {1, 1, 1, 5}, {1, 9, 7, 5}},
                           {{1, 4, 4, 6}, {1, 1, 1, 1}, {1, 1, 1, 1}}}) {
      auto const plain = [](Nodes const& x, coords c) { return x[0].at(c) * x[1].at(c) + x[2].at(c); };
      expect_right_everywhere(
          {"TKA_Batchnorm",
           {data(s.image, k.image), constant(s.weights, k.weights, -1, 1), constant(s.bias, k.bias, -4, 4)},
           {{s.image, k.image, plain}},
           {.tolerance = k.image.type == DType::QUInt16 ? 4.0f : 1.0f}});
    }
}

// Few digits are left of such a factor, but the result has all of them.
TEST(BatchNorm, TakesSmallWeights) {
  // In the first case the largest weight is 255 / 131072, about 0.0019, so the products merely
  // move the bias of 1 between about 0.951 and 1.068. That is still codes 125 to 140 of the
  // result. In the second, the top result is about 48.8, or code 249 above a zero of 200, so
  // nothing saturates.
  struct {
    Format image, weights, result;
    float low, high;  // of the image
  } const cases[] = {
      {bytes, {DType::QUint8, {0x1p-17f, 0}}, {DType::QUint8, {0x1p-7f, 3}}, -25, 35},
      {{DType::QUint8, {1, 0}}, {DType::QUint8, {0.00125f, 0}}, {DType::QUint8, {1, 200}}, 0, 150}};
  coords const size = {1, 3, 4, 5};
  // The bias is a single number, so it is read at the position of zeros.
  auto const plain = [](Nodes const& x, coords c) { return x[0].at(c) * x[1].at(c) + x[2].at({}); };
  for (auto const& c : cases)
    expect_right_everywhere(
        {"TKA_Batchnorm",
         {data(size, c.image, c.low, c.high), constant(size, c.weights, 0, 255 * c.weights.codes.scale),
          number(1, wide_codes)},
         {{size, c.result, plain}},
         {.tolerance = 1}});
}

// Counted in the steps of such products, the bias takes more than 32 bits.
TEST(BatchNorm, TakesLargeBiases) {
  auto const plain = [](Nodes const& x, coords c) { return x[0].at(c) * x[1].at(c) + x[2].at(c); };
  // A product counts in steps of 1 / (65535 * 255), so a bias of 270 is 4512084750 steps, more
  // than 2^32 = 4294967296. Results reach at most 281, inside the 290 of the output format.
  for (coords const size : {coords{1, 1, 1, 4}, {1, 1, 1, 257}, {1, 3, 1, 1}})
    expect_right_everywhere(
        {"TKA_Batchnorm",
         {data(size, {DType::QUInt16, {1 / 65535.0f, 0}}, 0, 1),
          constant(size, {DType::QUint8, {1 / 255.0f, 0}}, 0, 1), constant(size, wide_codes, 270, 280)},
         {{size, {DType::QUInt16, {290 / 65535.0f, 0}}, plain}},
         {.tolerance = 1}});
}

// One row of them fills a row of croutons, which hold eight.
TEST(BatchNorm, TakesMorePixelsThanFastMemoryHolds) {
  // Padded to eight rows, the image takes 8 * 1680 * 96 = 1290240 bytes, more than the 1048576 of
  // the one megabyte allowed below, and twice that in words. So the image cannot be held whole,
  // though it is one row high.
  coords const size = {1, 1, 1680, 96}, channels = {1, 1, 1, 96};
  auto const plain = [](Nodes const& x, coords c) { return x[0].at(c) * x[1].at(c) + x[2].at(c); };
  for (Format const& f : {bytes, words})
    expect_right_everywhere(
        {"TKA_Batchnorm",
         {data(size, f), constant(channels, weight_bytes, -1, 1), constant(channels, wide_codes, -4, 4)},
         {{size, f, plain}},
         {.tolerance = f.type == DType::QUInt16 ? 4.0f : 1.0f,
          .options = {{"vtcm_mb", "1"}},
          .places = {Place::alone, Place::croutons}}});
}

TEST(InstanceNorm, GivesEveryChannelMeanAndVariance) {
  for (Format const& f : {floats, halves, bytes, finer_bytes, words})
    for (coords const& size : {coords{2, 20, 7, 5}, {1, 9, 6, 300}, {1, 5, 90, 3}}) {
      float const epsilon = 0.01f, pixels = float(size[1] * size[2]);
      auto const plain = [&](Nodes const& x, coords c) {
        // Averages g over the height and width of one image and one channel, those of the element
        // asked for. It runs anew for every element, which makes the reference quadratic in the
        // number of pixels; larger sizes soon become slow.
        auto const average = [&](auto g) {
          double sum = 0;
          kernels::each_coords({1, size[1], size[2], 1}, [&](coords p) {
            sum += g(x[0].at({c[0], p[1], p[2], c[3]}));
          });
          return sum / pixels;
        };
        double const mean = average([](double v) { return v; });
        // Needs the mean first. The sum of squares is divided by the number of pixels, not by one
        // less, and epsilon is added under the root.
        double const variance = average([=](double v) { return (v - mean) * (v - mean); });
        return float((x[0].at(c) - mean) / std::sqrt(variance + epsilon) * x[1].at({0, 0, 0, c[3]}) +
                     x[2].at({0, 0, 0, c[3]}));
      };
      coords const channels = {1, 1, 1, size[3]}, one = {1, 1, 1, 1};
      std::vector<Operand> operands = {data(size, f), constant(channels, floats, -2, 2),
                                       constant(size[3] == 3 ? one : channels, floats, -1, 1),
                                       number(epsilon)};
      // The depth picks how many optional operands follow: none for 300 channels, one for 5 and
      // two for 3. With 3 channels the bias is also a single number. A new size with one of these
      // depths takes on the same choices.
      size_t const more = size[3] == 3 ? 2 : size[3] == 5;  // the mode, and the region
      operands.insert(operands.end(), more, integer(0));
      expect_right_everywhere({"TKA_InstanceNorm",
                               operands,
                               {{size, f, plain}},
                               {.tolerance = f.type == DType::Float32 ? 20.0f : 1.0f}});
    }
}

// All pixels are the mean, however finely the result tells them apart.
TEST(InstanceNorm, LeavesNothingOfAChannelWithoutVariance) {
  coords const size = {1, 4, 4, 1};
  auto const nothing = [](Nodes const&, coords) { return 0.0f; };
  // With a variance of 0 the factor is 1 / sqrt(1e-5), about 316. If the mean were off by a
  // hundredth of an input step, 0.0003, the result would be off by nearly 0.1, some 790 of its own
  // fine steps. So the mean has to equal the pixels almost exactly.
  expect_right_everywhere({"TKA_InstanceNorm",
                           {data(size, {DType::QUInt16, {2000 / 65535.0f, 32768}}, 220.7f, 220.7f), number(1),
                            number(0), number(1e-5f)},
                           {{size, {DType::QUInt16, {8 / 65535.0f, 32768}}, nothing}},
                           {.places = {Place::alone, Place::croutons}}});
}

// Codes below that of 0 are negative numbers: an encoding clamps only where there are none.
TEST(Norms, FoldOnlyAClampThatTheirEncodingDoes) {
  coords const size = {1, 5, 6, 8}, channels = {1, 1, 1, 8};
  for (char const* const op : {"TKA_Batchnorm", "TKA_InstanceNorm"})
    for (Format const& f : {bytes, {DType::QUint8, {0.0625f, 0}}}) {
      CheckedNetwork n;
      Node const x = n.inputs({{size, bytes}})[0];
      Node const weights = n.constant({channels, floats, 0.5f, 1}),
                 bias = n.constant({channels, floats, -1, 1});
      std::vector<uint32_t> operands = {x.id, weights.id, bias.id};
      // op is a pointer to characters, so one side is made a string; comparing the pointers would
      // compare addresses.
      bool const of_batch = op == std::string("TKA_Batchnorm");
      // Instance norm takes epsilon as a fourth operand, batch norm takes three. The value has to
      // match the 0.01 in the reference below.
      if (!of_batch) operands.push_back(n.constant(Node{0, {1, 1, 1, 1}, floats, {0.01f}}).id);
      Node const norm = n.node(op, operands, size, f, [&](coords c) {
        if (of_batch) return x.at(c) * weights.at(c) + bias.at(c);
        double sum = 0, squares = 0;
        kernels::each_coords({1, 5, 6, 1}, [&](coords p) {
          double const element = x.at({0, p[1], p[2], c[3]});
          sum += element, squares += element * element;
        });
        // The variance comes from the mean of the squares less the square of the mean, so one pass
        // over the pixels is enough. The 30 is the 5 by 6 pixels of size and has to change with
        // it.
        double const mean = sum / 30, deviation = std::sqrt(squares / 30 - mean * mean + 0.01);
        return float((x.at(c) - mean) / deviation * weights.at(c) + bias.at(c));
      });
      Node relu = n.map("TKA_Relu", norm, [](float v) { return std::max(v, 0.0f); });
      relu.tolerance = 1.5f;
      // The relu alone is a result, so the normalisation stays inside the network and may be
      // merged with it. With a zero of 0 the output codes hold no negative numbers and clamp by
      // themselves; with bytes the relu still has work to do.
      n.expect_results({relu});
    }
}

TEST(LocalResponseNorm, DividesBySquaresAround) {
  // Mode 0 sums over neighbouring channels and mode 1 over a square of pixels. In the reference
  // mode 2 widens neither, so the sum is the element's own square whatever the radius. A radius of
  // -1 leaves the window empty, and the element is just multiplied by 1.5 to the power of -0.75,
  // about 0.738. A radius of 300 reaches past all channels.
  struct Window {
    float radius, mode;
  };
  for (Format const& f : {floats, halves, integers, finer_bytes, words})
    for (coords const& size : {coords{2, 9, 7, 5}, {1, 3, 2, 300}})
      for (auto const& [radius, mode] : {Window{2, 0}, {300, 0}, {1, 1}, {-1, 0}, {4, 2}}) {
        auto const plain = [&, radius = int(radius), mode = mode](Nodes const& x, coords c) {
          int const channels = mode == 0 ? radius : 0, pixels = mode == 1 ? radius : 0;
          double sum = 0;
          for (int h = -pixels; h <= pixels; ++h)
            for (int w = -pixels; w <= pixels; ++w)
              for (int d = -channels; d <= channels; ++d) {
                // Coordinates are unsigned, so one step before the first wraps to 4294967295 and
                // fails the test against the extent. One comparison thus drops neighbours on both
                // sides, and the image counts as zero outside.
                coords const at = {c[0], c[1] + h, c[2] + w, c[3] + d};
                if (at[1] < size[1] && at[2] < size[2] && at[3] < size[3]) sum += std::pow(x[0].at(at), 2);
              }
          return float(x[0].at(c) * std::pow(1.5 + 0.01 * sum, -0.75));
        };
        expect_right_everywhere({"TKA_Lrn",
                                 {data(size, f), number(0.01f), number(0.75f), number(1.5f),
                                  number(radius, integers), number(mode, integers)},
                                 {{size, f, plain}},
                                 {.tolerance = f.type == DType::Float32 ? 20.0f : 0.5f}});
      }
}

// Their results are floats of the vector unit: a mantissa above 8 bits of exponent.
TEST(LayerNorm, MeasuresChannelsBySums) {
  // room is depth rounded up to a multiple of 32; the words between the two are padding and are
  // not looked at.
  constexpr uint32_t depth = 40, room = 64, pixels = 100;
  // The upper 24 bits are a signed mantissa and the lower 8 an exponent with a bias of 149. The
  // number 1 can be a mantissa of 4194304, or 2^22, with an exponent of 127: 2^22 * 2^(127 - 149)
  // = 1.
  auto const number_at = [](Bytes const& words, size_t i) {
    int32_t const word = record_of<int32_t>(words, i);
    return std::ldexp(word >> 8, (word & 255) - 149);
  };
  // Each holds a row of sums and then a row of sums of squares, and the op adds the two tensors.
  // Channel c gets 80 * c over 100 pixels, hence the mean of 0.8 * c. Its squares are 114 * c * c,
  // a variance of 0.5 * c * c, or from channel 30 on 64 * c * c, which leaves a variance of 0.
  std::vector<int32_t> some(2 * depth), more(2 * depth);
  for (uint32_t c = 0; c < depth; ++c) {
    some[c] = int32_t(50 * c), more[c] = int32_t(30 * c);  // the last ones are of pixels that are all alike
    some[depth + c] = int32_t(c < 30 ? 90 * c * c : 40 * c * c), more[depth + c] = int32_t(24 * c * c);
  }
  // Read as unsigned, each is 4294967295. Their sum has to stay at that limit, as the expected
  // UINT32_MAX says; wrapped around it would be 4294967294.
  some.back() = more.back() = -1;  // together more than a word holds
  for (std::string const name :
       {"layernorm_2d_quant_va_normvals", "layernorm_2d_quant_va_normvals_reshaped"}) {
    // The plain op writes every channel 32 times in a row, the reshaped one once. The loop below
    // looks at the first and last copy, which are the same word where there is one.
    uint32_t const copies = name.ends_with("reshaped") ? 1 : 32;
    Client n;
    OutputDef const sums = Client::def({1, 1, 2, depth}, DType::Int32);
    std::vector<uint32_t> const in = n.nodes("Input", {}, {sums, sums});
    n.output({n.node(name, {n.scalar(0.25f), n.integer(pixels), n.scalar(0.5f), n.scalar(0), in[0], in[1]},
                     {1, 1, 2, room * copies}, DType::Int32)});
    Bytes const words = n.run({bytes_of(some), bytes_of(more)}).at(0);
    for (uint32_t c = 0; c < depth; ++c) {
      double const mean = 0.8 * c, squares = c + 1 == depth ? UINT32_MAX : (c < 30 ? 114.0 : 64.0) * c * c;
      double const factor = 1 / std::sqrt(squares / pixels - mean * mean + 1);
      for (uint32_t const i : {c * copies, c * copies + copies - 1}) {
        // For channel 0 the tolerance is 0, so its mean must be exactly 0.
        EXPECT_NEAR(number_at(words, i), mean, 1e-6 * mean) << name << c;
        EXPECT_NEAR(number_at(words, room * copies + i), factor, 1e-6 * factor) << name << c;
      }
    }
  }
}

// Extents from a stored graph.
TEST(Norms, RefuseWhatDoesNotFit) {
  using namespace cls;
  Ops t;
  // Each op must be made without trouble and then fail when it runs, so a case whose op cannot be
  // made stops at the assertion instead of passing.
  auto const expect_error = [&](char const* name, std::vector<Tensor const*> const& operands, coords out,
                                DType type) {
    OpPtr const op = t.make_op(name, operands, {t.def(out, type)});
    ASSERT_TRUE(op) << name;
    EXPECT_NE(t.run(*op), 0) << name << testing::PrintToString(out);
  };
  coords const size = {2, 3, 4, 5};
  Tensor const &blocks = t.make<QUint8Crouton>(size), &codes = t.make<QuantUint8>(size),
               &floats = t.make<PlainFloat>(size), &number = t.make<PlainFloat>({1, 1, 1, 1}),
               &weights = t.make<QuantInt16>({1, 1, 1, 10}), &bias = t.make<QuantInt32>({1, 1, 1, 5});
  // Height and width have changed places, so the number of elements is still right; a check of the
  // total size would let this through.
  expect_error("Batchnorm", {&floats, &number, &number}, {2, 4, 3, 5}, DType::Float32);
  expect_error("Batchnorm.opt", {&codes, &codes, &bias}, {3, 3, 4, 5}, DType::QUint8);
  char const* const by_channel = "Batchnorm.w1x1x1xd.opt";
  // Five channels go with ten weight words and five biases. This call is one weight short, the
  // next one bias.
  expect_error(by_channel, {&blocks, &t.make<QuantInt16>({1, 1, 1, 9}), &bias}, size, DType::QUint8);
  expect_error(by_channel, {&blocks, &weights, &t.make<QuantInt32>({1, 1, 1, 4})}, size, DType::QUint8);
  expect_error("bn.preprocess_batchnorm_weight", {&codes}, {2, 3, 4, 9}, DType::QInt16);
  Tensor const *const zero = t.integer(0), *const one = t.scalar(1);
  expect_error("bn.preprocess_batchnorm_bias", {&bias, &codes, zero, zero, one}, {1, 1, 1, 32},
               DType::QInt32);
  expect_error("bn.preprocess_batchnorm_bias", {&bias, &codes, zero, zero, one}, {2, 3, 4, 4}, DType::QInt32);

  expect_error("InstanceNorm", {&floats, &t.make<PlainFloat>({1, 1, 1, 0}), &number, &number}, size,
               DType::Float32);
  expect_error("InstanceNorm.SumAndSquares_Tile", {&blocks}, {2, 1, 3, 32}, DType::Int32);
  expect_error("InstanceNorm.SumAndSquares_Tile", {&blocks}, {1, 1, 4, 32}, DType::Int32);
  std::vector<Tensor const*> sums = {
      &t.make<Int32>({1, 1, 3, 32}), &number, &number, &number, one, zero, one, zero};
  expect_error("InstanceNorm.ReduceParams", sums, {1, 1, 2, 32}, DType::Float32);
  // The sums now have four rows instead of three, and it is the output that is one short of their
  // depth of 32.
  sums[0] = &t.make<Int32>({1, 1, 4, 32});
  expect_error("InstanceNorm.ReduceParams", sums, {1, 1, 2, 31}, DType::Float32);
  expect_error("InstanceNorm.Apply", {&blocks, &t.make<PlainFloat>({1, 1, 2, 32})}, size, DType::QUint8);

  // A tensor without elements has no first one to read, so an operand that should hold a number
  // must be checked for that before it is used.
  Tensor const& none = t.make<Int32>({1, 1, 1, 0});
  expect_error("LRN", {&blocks, &none, &number, &number, &number, zero}, size, DType::QUint8);
  // Five channels round up to 32, and 32 copies of each need 1024 words in a row; 1023 is one
  // short.
  expect_error("layernorm_2d_quant_va_normvals", {one, zero, one, one, &t.make<Int32>({1, 1, 2, 5})},
               {1, 1, 2, 1023}, DType::Int32);
  // The output has room enough here, but the two tensors of sums have different depths, 5 and 4,
  // and could not be added channel by channel.
  expect_error("layernorm_2d_quant_va_normvals_reshaped",
               {one, zero, one, one, &t.make<Int32>({1, 1, 2, 5}), &t.make<Int32>({1, 1, 2, 4})},
               {1, 1, 2, 32}, DType::Int32);
}

}  // namespace
}  // namespace test
