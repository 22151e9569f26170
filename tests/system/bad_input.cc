// Whatever comes from outside ends in a status: no crash, no hang, no memory beyond what the input is worth.
#include "tests/support/hostile.h"
#include "tests/support/silence.h"

using test::Client;

namespace {

Bytes stored_network(coords size, DType type, bool croutons,
                     std::vector<std::pair<char const*, char const*>> const& options = {}) {
  test::Encoding const e = {1 / 16.0f, type == DType::Float32 ? 0 : 100};
  Client n(options);
  uint32_t x = n.input(size, DType::Float32);
  if (type != DType::Float32) x = n.node("Quantize", {x}, size, type, e);
  if (croutons) x = n.node("ForceFormat_Crouton", {x}, size, type, e);
  x = n.node("Relu6", {x}, size, type, e);
  if (croutons) x = n.node("ForceFormat_Flat", {x}, size, type, e);
  if (type != DType::Float32) x = n.node("Dequantize", {x}, size, DType::Float32);
  n.output({x});
  EXPECT_EQ(n.prepare(), 0);
  return n.graph().stored();
}

std::vector<Bytes> const& stored_networks() {
  static std::vector<Bytes> const all = {stored_network({1, 3, 5, 7}, DType::Float32, false),
                                         stored_network({1, 7, 13, 37}, DType::QUint8, false),
                                         stored_network({1, 8, 8, 32}, DType::QUint8, true),
                                         stored_network({1, 40, 9, 40}, DType::QUInt16, true)};
  return all;
}

// The whole input follows from its number, so that one that fails can be tried again alone.
Bytes damaged_network(uint64_t number) {
  test::Random r(number);
  Bytes const& network = r.of(stored_networks());
  return test::damaged(network, r.of(stored_networks()), r);
}

TEST(BadInput, StoredNetworks) {
  auto const end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
  uint64_t tried = 0, readable = 0;
  stored_networks();
  {
    test::Silence const quiet;
    for (; std::chrono::steady_clock::now() < end; ++tried)
      readable += test::try_network(damaged_network(tried));
  }
  RecordProperty("tried", int(tried));
  EXPECT_GT(readable, 0);
  EXPECT_LT(readable, tried);
}

}  // namespace
