/*
 * Carries a memory plan from one allocator to another as 32-bit words and checks both the words
 * and what is read back. The writer first serializes its pools with the contents of the constants,
 * then references that name blocks by pool and offset; the reader must take them in the same
 * order, since a reference means nothing without the pools. Each side has fast memory of its own,
 * so a correct result has the same offsets at different addresses. The later tests change words
 * and expect an error or an exception instead of a block outside the pools.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "tests/support/silence.h"
#include "tests/support/words.h"

namespace {

using test::Words;
using test::written;

constexpr uint32_t tcm_bytes = 65536;

class PlanRecord : public testing::Test {
 protected:
  PlanRecord() {
    writer.set_tcm_pool(tcm, tcm_bytes);
    reader.set_tcm_pool(other_tcm, tcm_bytes);
  }
  // The default flag matters: a constant held only by the first count is not written into the
  // plan. Each call fills with the next byte value, so that mixed-up constants differ when
  // compared.
  void* constant(size_t size, uint32_t flags = pelk::Allocator::second_count) {
    void* p = nullptr;
    writer.allocate_persistent_blocks(&p, 1, size, 1, flags);
    std::memset(p, ++fill, size);
    return p;
  }
  Words plan() {
    return written([&](pelk::Serializer& s) { writer.serialize(s); });
  }
  Words references(std::vector<void*> const& blocks) {
    return written([&](pelk::Serializer& s) { writer.serialize_blocks(s, blocks.data(), 1, blocks.size()); });
  }
  // The error text, if any.
  std::string read_plan(Words const& words) {
    pelk::Deserializer d(words.data(), words.size() * 4);
    reader.deserialize(d);
    return d.error_text ? d.error_text : "";
  }
  std::string read_references(Words const& words, std::vector<void*>& blocks, size_t size = 1) {
    pelk::Deserializer d(words.data(), words.size() * 4);
    reader.deserialize_blocks(d, blocks.data(), size, blocks.size());
    return d.error_text ? d.error_text : "";
  }

  // Two separate arrays, so that an address of the writer can't pass for one of the reader.
  static inline char tcm[tcm_bytes], other_tcm[tcm_bytes];
  Graph from{1}, to{2};
  fa::FancyAllocator &writer = *from.allocator, &reader = *to.allocator;
  uint8_t fill = 0;
};

TEST_F(PlanRecord, Words) {
  // Behind the pool count come three words for each pool: size, alignment and memory class. The
  // closing marker has the pool count plus one in its low half and the complement of that in the
  // high half, so one pool gives 0xFFFD0002.
  EXPECT_EQ(plan(), (Words{0xFA0000FA, 4, tcm_bytes, 1, tcm_bytes, 1024, 1, 0xFFFD0002}));

  Graph g(3);
  fa::FancyAllocator& a = *g.allocator;
  uint32_t const data = 0x01020304;
  void *kept = nullptr, *not_kept = nullptr;
  a.allocate_persistent_blocks(&not_kept, 1, 4, 1, 0);
  a.allocate_persistent_blocks(&kept, 1, 4, 1, pelk::Allocator::second_count);
  std::memcpy(kept, &data, 4);
  Words expected = {0xFA0000FA, 4, 0, 2, 0, 1024, 1, 256, 256, 15, 0xFFFD0000 ^ 2, 256, data};
  // The 4 bytes of data are padded with zeros to the 256 of their pool: one word and 63 more.
  expected.resize(expected.size() + 63);
  expected.push_back(0xFFFC0000 ^ 3);
  EXPECT_EQ(written([&](pelk::Serializer& s) { a.serialize(s); }), expected);
}

TEST_F(PlanRecord, ReferencesToBlocks) {
  plan();
  void* const none = nullptr;
  void* const gone = pelk::absent_block;
  auto const at = [&](uint32_t offset) -> void* { return tcm + offset; };
  // A word with low bits 01 has the pool from bit 22 on and the offset in units of 256 from bit 2
  // on: 1 << 22 | 4 | 1 is pool 1, offset 256. In pool 0 that field is 0 for null, or counts up to
  // 255 absent blocks, so 300 take two words. An even offset in the same pool stands as it is; an
  // odd one needs the long form, pool << 3 | 3 and then the offset.
  struct {
    std::vector<void*> blocks;
    Words words;
  } const cases[] = {
      {{at(256), at(2304), at(4352), at(6400), at(8448)}, {1 << 22 | 4 | 1, 3, 4 << 16 | 2048}},
      {{at(256), at(2304), at(4352), at(6400)}, {1 << 22 | 4 | 1, 2304, 4352, 6400}},
      {{at(8192), at(6144), at(4096), at(2048), at(0)}, {1 << 22 | 128 | 1, 3, 4 << 16 | 0xF800}},
      {{at(0), none, at(512)}, {1 << 22 | 1, 1, 1 << 22 | 8 | 1}},
      {{at(0), gone, gone, at(512)}, {1 << 22 | 1, 2 << 2 | 1, 1 << 22 | 8 | 1}},
      {{at(2), at(4), at(7)}, {1 << 3 | 3, 2, 4, 1 << 3 | 3, 7}},
      {std::vector<void*>(300, gone), {255 << 2 | 1, 45 << 2 | 1}},
      {{}, {}},
  };
  ASSERT_EQ(read_plan(plan()), "");
  // A 3 starts a run: the next word has the number of further blocks in its high half and the
  // signed step in its low half, so 0xF800 is 2048 downwards. Three further blocks are still
  // written one by one.
  for (auto const& [blocks, words] : cases) {
    EXPECT_EQ(references(blocks), words);
    std::vector<void*> read(blocks.size(), &read), expected = blocks;
    EXPECT_EQ(read_references(words, read), "");
    // Null and absent_block are the same on both sides; real addresses move to the reader's memory
    // with their offset kept.
    for (void*& p : expected)
      if (p > gone) p = other_tcm + (static_cast<char*>(p) - tcm);
    EXPECT_EQ(read, expected);
  }

  int elsewhere;
  void* const unknown[] = {at(0), &elsewhere};
  pelk::NullSerializer s;
  writer.serialize_blocks(s, unknown, 1, 2);
  EXPECT_STREQ(s.error_text, "Unrecognized pointer");
}

// Large constants have pools of their own, the others share.
TEST_F(PlanRecord, Constants) {
  size_t const sizes[] = {100,     2 << 20, (2 << 20) - 1, 2 << 20, 2 << 20,
                          1 << 20, 3 << 19, 3 << 19,       5,       (2 << 20) - 1};
  std::vector<void*> constants;
  for (size_t size : sizes) constants.push_back(constant(size));
  Words words(10 << 20);
  pelk::Serializer s(words.data(), words.size() * 4);
  writer.serialize(s);
  writer.serialize_blocks(s, constants.data(), 1, constants.size());
  // The constants of 2 MiB are the large ones. Rounded up to 256, the other seven need 8 MiB and
  // 512 bytes.
  EXPECT_EQ(words[3], 6) << "fast memory, three large ones, two groups";

  // Only the bytes that were written are offered, so that nothing remaining means both records
  // were used up exactly.
  pelk::Deserializer d(words.data(), s.total_bytes());
  reader.deserialize(d);
  std::vector<void*> read(constants.size());
  reader.deserialize_blocks(d, read.data(), 1, read.size());
  EXPECT_EQ(d.remaining(), 0);
  ASSERT_EQ(d.error_text, nullptr);
  for (size_t i = 0; i < read.size(); ++i) EXPECT_EQ(std::memcmp(read[i], constants[i], sizes[i]), 0);

  Words again(words.size());
  pelk::Serializer s2(again.data(), again.size() * 4);
  reader.serialize(s2);
  reader.serialize_blocks(s2, read.data(), 1, read.size());
  EXPECT_TRUE(again == words) << "what was read is written as it was";
}

TEST_F(PlanRecord, ConstantWithoutBytes) {
  std::vector<void*> constants = {constant(256), constant(0)};
  ASSERT_EQ(read_plan(plan()), "");
  // The references are complete before the same vector is overwritten by reading. Size 0 is asked
  // for, since the second constant has no byte that could lie in a pool.
  EXPECT_EQ(read_references(references(constants), constants, 0), "");
}

TEST_F(PlanRecord, UncachedPoolIsTheAperture) {
  ASSERT_EQ(read_plan({0xFA0000FA, 4, 0, 2, 0, 1024, 1, 100000, 256, 2, 0xFFFC0003}), "");
  EXPECT_NE(reader.get_aperture_base(), nullptr);
  // The 100000 bytes of the pool are rounded up to 128 KiB.
  EXPECT_EQ(reader.get_aperture_size(), 131072);
}

TEST_F(PlanRecord, RefusesBadPlans) {
  constant(4);
  Words const good = plan();
  ASSERT_EQ(read_plan(good), "");
  // Each case changes one word of a plan that was just accepted, so the refusal is due to that
  // word. Word 3 is the pool count, 4 to 6 describe the fast memory, 7 to 9 the pool of the
  // constant, 10 is its marker and 11 its length in bytes.
  struct {
    size_t word;
    uint32_t value;
    std::string message;
  } const cases[] = {
      {3, 0, "543:pool count not sane"},
      {3, 1 << 20, "543:pool count not sane"},
      {4, 2 * tcm_bytes, "559:pickled tcm size 131072 is larger than available 65536"},
      {5, 3, "553:bad align code 3 in pool 1"},
      {5, 0, "553:bad align code 0 in pool 1"},
      {8, 1 << 17, "553:bad align code 131072 in pool 2"},
      {6, 0, "557:first is not TCM"},
      {9, 1, "565:bad mem class 1 in pool 2"},
      {7, 0xFFFFFF00, "543:pool count not sane"},  // with its alignment, a size of 0 in 32 bits
      {7, 1 << 20, "584:bad deserialize"},         // more than there is data
      {7, 0, "592:bad deserialize"},
      {10, 0, "584:bad deserialize"},    // the marker
      {11, 512, "584:bad deserialize"},  // longer than the pool
      {good.size() - 1, 0, "592:bad deserialize"},
  };
  for (auto const& [word, value, message] : cases) {
    Words bad = good;
    bad[word] = value;
    EXPECT_EQ(test::printed_by([&] { EXPECT_EQ(read_plan(bad), "failed to deserialize pools"); }),
              "tarsine/src/fa_alloc:" + message + "\ntarsine/src/fa_alloc:489:failed to deserialize pools\n");
  }
  // Many pools that are never filled.
  Words many = {0xFA0000FA, 4, 0, 1000, 0, 1024, 1};
  // These few words ask for almost 2 TiB, and no contents follow.
  for (int i = 0; i < 999; ++i) many.insert(many.end(), {0x7FFFFFFF, 256, 0});
  EXPECT_EQ(read_plan(many), "failed to deserialize pools");
}

TEST_F(PlanRecord, RefusesBadReferences) {
  ASSERT_EQ(read_plan(plan()), "");
  // The last offset at which a block of 2048 bytes still fits: 63488 + 2048 = 65536.
  uint32_t const last = tcm_bytes - 2048;
  struct {
    Words words;
    char const* error;
  } const cases[] = {
      {{0}, "bad encoding"},                                  // the same pool as none
      {{1 << 22 | 1, last + 2}, "bad encoding"},              // ends outside
      {{1 << 3 | 3, last + 1}, "bad offset"},                 //
      {{5 << 2 | 1}, "bad encoding"},                         // more than there is room for
      {{7}, "bad encoding"},                                  //
      {{1 << 22 | 1, 3, 4 << 16 | 2048}, "bad encoding"},     // too long,
      {{1 << 22 | 1, 3, 2 << 16 | 2048}, "bad encoding"},     // too short,
      {{1 << 22 | 1, 3, 3 << 16 | 1}, "bad encoding"},        // with an odd step,
      {{3, 3 << 16}, "bad encoding"},                         // or after nothing
      {{1 << 22 | 1, 3, 3 << 16 | 0xFFC0}, "bad format-4"},   //
      {{1 << 3 | 3, last, 3, 3 << 16 | 64}, "bad format-4"},  //
  };
  for (auto const& [words, error] : cases) {
    std::vector<void*> blocks(4, &blocks);
    EXPECT_EQ(read_references(words, blocks, 2048), error);
    // The slots start out with a pointer, so this shows that a refusal clears them and leaves no
    // stale address to the caller.
    EXPECT_EQ(blocks.back(), nullptr);
  }
  std::vector<void*> block(1);
  // The plan has only pool 1, and a reference to pool 2 throws instead of setting the error text.
  EXPECT_THROW(read_references({2 << 22 | 1}, block), std::out_of_range);
}

// Whatever the words are, what is read lies inside the memory of the plan, or is refused.
TEST_F(PlanRecord, SurvivesRandomWords) {
  constant(3000);
  Words const good = plan();
  std::mt19937 random(1);
  int found = 0;
  for (int i = 0; i < 20000; ++i) {
    Words words = good;
    // The shift makes small numbers as likely as large ones, and index 15 still exists, as the
    // contents of the constant alone take 768 words.
    for (int n = random() % 3; n--;) words[random() % 16] = random() >> random() % 32;
    for (int n = 0; n < 12; ++n)
      words.push_back(random() % 2 ? random() >> random() % 32 : (random() % 4) << 22 | 1);
    pelk::Deserializer d(words.data(), words.size() * 4);
    std::vector<void*> blocks(20);
    try {
      reader.deserialize(d);
      reader.deserialize_blocks(d, blocks.data(), 1000, blocks.size());
    } catch (std::logic_error const&) {  // the end of the data, or a pool that isn't there
      continue;
    }
    for (void* block : blocks)
      if (block > pelk::absent_block) {
        // Writes all the bytes that were asked for, so a block that reaches outside its pool does
        // harm that can show up.
        std::memset(block, 0xAA, 1000);
        ++found;
      }
  }
  // Without this the test would also pass if every input were refused.
  EXPECT_GT(found, 1000);
}

}  // namespace
