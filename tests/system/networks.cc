// Networks from their definition to their result; just prepared, and read back from what a client gets.
#include <numeric>

#include "tests/support/client.h"

using test::Bytes;
using test::Client;

namespace {

TEST(Networks, BringTheirInputToTheirOutput) {
  coords const size = {1, 9, 10, 33};
  std::vector<float> image(9 * 10 * 33);
  std::iota(image.begin(), image.end(), -100.0f);
  Client n;
  n.output({n.node("Nop", {n.input(size, DType::Float32)}, size, DType::Float32)});
  Bytes const in = test::bytes_of(image);
  ASSERT_EQ(n.run({in}), (std::vector<Bytes>{in}));

  Bytes const stored = n.stored();
  pelk::Deserializer d(stored.data(), stored.size());
  Graph read(7, d, true);
  ASSERT_EQ(read.get_status(), 0) << (d.error_text ? d.error_text : "");
  EXPECT_EQ(Client::execute(read, {in}), (std::vector<Bytes>{in}));
}

}  // namespace
