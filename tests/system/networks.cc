// Networks from their definition to their result; just prepared, and read back from what a client gets.
#include <numeric>

#include "tests/support/client.h"

using test::Client;

namespace {

// A ramp with steps that no encoding here meets exactly.
std::vector<float> image_of(coords size) {
  std::vector<float> image(size[0] * size[1] * size[2] * size[3]);
  for (size_t i = 0; i < image.size(); ++i) image[i] = float(i * 37 % 1009) / 101 - 4;
  return image;
}

struct Activation {
  char const* op;
  std::vector<float> parameters;
  float (*value)(float);
};

struct Case {
  DType type;
  coords size;
  bool with_layout = false;  // through croutons
};

std::string name(testing::TestParamInfo<Case> const& c) {
  auto const& [type, s, with_layout] = c.param;
  std::string const of = type == DType::Float32 ? "Float" : type == DType::QUint8 ? "Bytes" : "Words";
  return of + (with_layout ? "_Crouton_" : "_Flat_") + std::to_string(s[1]) + "x" + std::to_string(s[2]) +
         "x" + std::to_string(s[3]);
}

class Networks : public testing::TestWithParam<Case> {};

// Quantized, clamped, and floats again.
TEST_P(Networks, ClampAnImage) {
  auto const& [type, size, with_layout] = GetParam();
  test::Encoding const e =
      type == DType::QUint8 ? test::Encoding{1 / 16.0f, 100} : test::Encoding{1 / 4096.0f, 30000};
  Client n;
  uint32_t x = n.input(size, DType::Float32);
  if (type != DType::Float32) x = n.node("Quantize", {x}, size, type, e);
  if (with_layout) x = n.node("ForceFormat_Crouton", {x}, size, type, e);
  x = n.node("Relu6", {x}, size, type, e);
  if (with_layout) x = n.node("ForceFormat_Flat", {x}, size, type, e);
  if (type != DType::Float32) x = n.node("Dequantize", {x}, size, DType::Float32);
  n.output({x});

  std::vector<float> const image = image_of(size);
  ASSERT_EQ(n.prepare(), 0);
  Bytes const result = n.run({bytes_of(image)})[0];
  ASSERT_EQ(result.size(), image.size() * sizeof(float));
  auto const* const got = reinterpret_cast<float const*>(result.data());
  float const step = type == DType::Float32 ? 0 : e.scale;
  for (size_t i = 0; i < image.size(); ++i)
    ASSERT_NEAR(got[i], std::clamp(image[i], 0.0f, 6.0f), step) << "element " << i;

  Bytes const stored = n.graph().stored();
  pelk::Deserializer d(stored.data(), stored.size());
  Graph read(7, d, true);
  ASSERT_EQ(read.get_status(), 0) << (d.error_text ? d.error_text : "");
  EXPECT_EQ(Client::execute(read, {bytes_of(image)})[0], result);
}

constexpr coords small = {1, 8, 8, 32}, odd = {1, 7, 13, 37}, one = {1, 1, 1, 1}, large = {1, 61, 50, 300},
                 batches = {3, 9, 10, 5};
INSTANTIATE_TEST_SUITE_P(, Networks,
                         testing::Values(Case{DType::Float32, small}, Case{DType::Float32, odd},
                                         Case{DType::Float32, large}, Case{DType::QUint8, small},
                                         Case{DType::QUint8, odd}, Case{DType::QUint8, one},
                                         Case{DType::QUint8, large}, Case{DType::QUint8, batches},
                                         Case{DType::QUint8, small, true}, Case{DType::QUint8, odd, true},
                                         Case{DType::QUint8, large, true}, Case{DType::QUInt16, small},
                                         Case{DType::QUInt16, odd, true}, Case{DType::QUInt16, large, true}),
                         name);

}  // namespace
