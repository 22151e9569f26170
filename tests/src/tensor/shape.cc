/*
 * Checks that a graph keeps one object per distinct shape, and that shapes survive being written
 * as words and read back. Reading goes through the same per-graph sharing, so a repeated shape
 * resolves to the same pointer. Impossible shapes can be written but must be refused on reading.
 */
#include "include/shape.h"

#include <gtest/gtest.h>

#include "include/graph.h"
#include "tests/support/words.h"

using pelk::Deserializer;
using pelk::Serializer;

namespace {

using test::words_of;

Shape<4> shape(std::array<uint32_t, 4> dims, std::array<uint32_t, 4> max_dims,
               std::array<uint8_t, 4> pad = {}, uint16_t flags = 0) {
  return {flags, 0, dims, max_dims, pad};
}

}  // namespace

TEST(Shape, IsOneForEachGraph) {
  Graph g(1);
  Shape<4> s = shape({1, 5, 9, 33}, {1, 8, 16, 64}, {0, 1, 2, 0});
  Shape<4> const* const first = Shape<4>::canonical_shape(g, s);
  EXPECT_EQ(*first, s);
  EXPECT_EQ(Shape<4>::canonical_shape(g, s), first);
  EXPECT_NE(Shape<4>::canonical_shape(g, s, pelk::ShapeFlag::persistent), first);
  OutputDef const d = {2, DType::QUint8, {4, 5}, 0, 1};
  EXPECT_EQ(*Shape<2>::canonical_shape(g, d), (Shape<2>{0, 0, {4, 5}, {4, 5}, {}}));
}

TEST(Shape, IsStoredInFewWords) {
  // Small values share a word: extent 64, padded extent 66 and front padding 1 become 0x01020040,
  // that is 1, 66 - 64 = 2 and 0x40. Larger ones spread out, until 1 << 24 takes separate words
  // for extent, padded extent and padding.
  struct {
    Shape<4> shape;
    std::vector<uint32_t> words;  // behind the number of the shared object
  } const cases[] = {
      {shape({1, 1, 1, 1}, {1, 1, 1, 1}), {0x40000000}},
      {shape({1, 1, 1, 1}, {1, 1, 1, 1}, {}, 1), {0xCCCC0001, 0x40000000}},
      {shape({1, 64, 64, 32}, {1, 66, 66, 32}, {0, 1, 1, 0}), {0x40001110, 0x01020040, 0x01020040, 32}},
      {shape({70000, 100, 1, 2}, {70000, 400, 1, 2}), {0x40001052, 70000, 100, 400, 2}},
      {shape({1, 1, 70000, 0}, {1, 1, 70001, 8}, {0, 0, 3, 0}), {0x40001600, 0x03011170, 70001, 0x00080000}},
      {shape({1 << 24, 1, 1, 1}, {(1 << 24) + 8, 1, 1, 1}, {5, 0, 0, 0}),
       {0x4000000F, 1 << 24, (1 << 24) + 8, 5}},
  };
  for (auto const& c : cases) {
    std::vector<uint32_t> expected = {1};
    expected.insert(expected.end(), c.words.begin(), c.words.end());
    std::vector<uint32_t> words = words_of(c.shape);
    EXPECT_EQ(words, expected);

    Graph g(1);
    words.push_back(1);  // the same shape again
    Deserializer d(words.data(), words.size() * 4, &g);
    Shape<4> const* const read = Shape<4>::deserialize(d);
    EXPECT_EQ(*read, c.shape);
    // Only the repeated number is left in the input here, so it must lead back to the object just
    // read.
    EXPECT_EQ(Shape<4>::deserialize(d), read);
    EXPECT_EQ(d.remaining(), 0);
  }
}

TEST(Shape, RefusesWhatNoStorageHolds) {
  // The first has a padded extent below its extent, 7 < 8. The other two reach 2^32 padded
  // elements, the last although it has no elements of its own.
  for (auto const& bad : {shape({1, 8, 8, 32}, {1, 8, 7, 32}),
                          shape({1, 1 << 11, 1 << 11, 1 << 10}, {1, 1 << 11, 1 << 11, 1 << 10}),
                          shape({0, 1, 1, 1}, {1, 1u << 31, 2, 1})}) {
    Graph g(1);
    std::vector<uint32_t> const words = words_of(bad);
    Deserializer d(words.data(), words.size() * 4, &g);
    EXPECT_THROW(Shape<4>::deserialize(d), std::runtime_error);
  }
}
