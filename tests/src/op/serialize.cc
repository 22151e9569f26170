/*
 * Pins down the words that Serializer writes and what Deserializer makes of them. Most tests hand
 * a callback to `written`, compare the words it returns with literals, and often give them to a
 * Deserializer, which must be asked for the same things in the same order. References are tried
 * with fixed orders, with random ones and with damaged words.
 */
#include "include/serialize.h"

#include <gtest/gtest.h>

#include <random>

#include "include/graph.h"
#include "tests/support/words.h"

using namespace pelk;

namespace {

using test::Words;
using test::written;

// Addresses of tensors that are never looked into.
Tensor const* tensor(size_t i) { return reinterpret_cast<Tensor const*>(64 * (i + 1)); }

}  // namespace

TEST(Serializer, WritesWords) {
  Words const words = written([](Serializer& s) {
    s.serialize_uint32(1, -2);
    // A 64-bit value goes out low half first. A string is its byte count and then its bytes,
    // padded to whole words: "abcde" takes a 5 and two words, "abcd" a 4 and one, and a null
    // pointer of length 0 only the count.
    s.serialize_uint64(0x1122334455667788);
    s.simple_serialize(1.0f);
    s.serialize_buf_withlen("abcde", 5);
    s.serialize_buf_withlen("abcd", 4);
    s.serialize_buf_withlen(nullptr, 0);
  });
  EXPECT_EQ(words,
            (Words{1, ~1u, 0x55667788, 0x11223344, 0x3F800000, 5, 0x64636261, 0x65, 4, 0x64636261, 0}));

  Deserializer d(words.data(), words.size() * 4);
  EXPECT_EQ(d.deserialize_uint32_vec(2), (Words{1, ~1u}));
  EXPECT_EQ(d.deserialize_uint64(), 0x1122334455667788);
  EXPECT_EQ(d.deserialize_float(), 1);
  EXPECT_EQ(d.deserialize_str(), "abcde");
  EXPECT_EQ(d.deserialize_str(), "abcd");
  EXPECT_EQ(d.deserialize_str(), "");
  EXPECT_EQ(d.remaining(), 0);
  EXPECT_THROW(d.simple_deserialize(), std::length_error);
}

TEST(Serializer, CountsOnWhenTheBufferIsFull) {
  std::array<uint8_t, 70> memory;
  memory.fill(0xAA);
  // Of the 66 bytes only 64, or 16 whole words, can be filled. The next word would straddle the
  // end, so byte 64 must keep its fill, while the total still counts all 100 words.
  Serializer s(memory.data(), 66);
  for (uint32_t i = 0; i < 100; ++i) s.simple_serialize(i);
  EXPECT_EQ(s.total_bytes(), 400);
  EXPECT_TRUE(s.overflowed());
  EXPECT_EQ(memory[64], 0xAA);
}

TEST(Deserializer, ChecksLengthsBeforeItMakesRoom) {
  Words const words = {0x7FFFFFFF, 1, 2};
  auto const reader = [&](size_t bytes = 12) { return Deserializer(words.data(), bytes); };
  EXPECT_THROW(reader().deserialize_uint32_vec(), std::length_error);
  EXPECT_THROW(reader().deserialize_uint32_vec(4), std::length_error);
  EXPECT_THROW(reader().deserialize_str(), std::length_error);
  EXPECT_THROW(reader().skip(13, false), std::length_error);
  EXPECT_THROW(reader(10).skip(9, true), std::length_error);  // no room for the padding
  EXPECT_THROW(reader(6).deserialize_uint64(), std::length_error);
  EXPECT_EQ(reader().deserialize_uint32_vec(3), words);
}

// A reference to a later tensor is resolved in front of the next reference.
TEST(Serializer, WritesReferences) {
  Words const words = written([](Serializer& s) {
    Tensor const *const a = tensor(0), *const b = tensor(1);
    s.write_ref1(a);
    s.write_ref1(a);
    s.add_written(a);
    s.write_refs({});  // resolves nothing, since no reference follows
    // Now a reference follows, so tensor 1 is resolved first: 0x40000001 names it and 0x00014000
    // lists its references 1 and 0. With both free again, b gets 0, and a further reference to a
    // is just its number, 1.
    s.write_ref1(b);
    s.write_ref1(a);
    s.add_written(b);
    s.finish_refs();
  });
  EXPECT_EQ(words, (Words{0x80000000, 0x80000001,              // a, twice
                          0x40000001, 0x00014000, 0x80000000,  // is resolved; b takes a number that is free
                          1, 0x40000002, 0xC0000000, 0}));
}

// Two neighbours below 16384 share a word, the newer in the upper half, and 0x4000 marks the lower
// one as the last. Otherwise a number stands alone with the top bit set, plus 0x40000000 if it is
// the last. So {70000, 4, 3} gives 0x80011170, then 0x00044003 for 4 and 3.
TEST(Serializer, PacksTheNumbersOfReferences) {
  struct {
    std::vector<uint32_t> numbers;  // of the references to one tensor, newest first
    Words packed;
  } const cases[] = {{{5}, {0xC0000005}},
                     {{7, 5}, {0x00074005}},
                     {{9, 7, 5}, {0x00090007, 0xC0000005}},
                     {{16384}, {0xC0004000}},
                     {{16384, 16383}, {0x80004000, 0xC0003FFF}},
                     {{16384, 3}, {0x80004000, 0xC0000003}},
                     {{70000, 69999, 3}, {0x80011170, 0x8001116F, 0xC0000003}},
                     {{70000, 4, 3}, {0x80011170, 0x00044003}},
                     {{70000, 4, 3, 2}, {0x80011170, 0x00040003, 0xC0000002}}};
  for (auto const& c : cases) {
    Words const words = written([&](Serializer& s) {
      // Reference i gets number i because nothing is resolved in between. The listed ones go to
      // tensor 0, the others to tensors of their own that are never stored, hence the error below.
      for (uint32_t i = 0; i <= c.numbers[0]; ++i)
        s.write_ref1(tensor(std::ranges::count(c.numbers, i) ? 0 : i + 1));
      s.add_written(tensor(0));
      s.finish_refs();
      EXPECT_STREQ(std::exchange(s.error_text, nullptr),
                   "reference to a tensor that is not stored");  // all others
    });
    Words expected = {0x40000001};
    expected.insert(expected.end(), c.packed.begin(), c.packed.end());
    expected.push_back(0);
    EXPECT_EQ(Words(words.begin() + c.numbers[0] + 1, words.end()), expected);
  }
}

namespace {

// A random order of references and tensors; each is read as it was written.
struct Story {
  struct event {
    uint32_t tensor;
    bool written;
  };
  std::vector<event> events;
  uint32_t references = 0;

  Story(std::mt19937& random, uint32_t tensors, uint32_t ahead) {
    for (uint32_t t = 0; t < tensors; ++t) {
      // `ahead` must be at least 1, or the first tensor could divide by zero. At 1 a reference
      // reaches at most the tensor that comes next; far beyond the number of tensors, many are cut
      // to the last one and stay open until the end.
      for (uint32_t n = random() % 4; n > 0; --n, ++references)
        events.push_back({std::min(uint32_t(random() % (t + ahead)), tensors - 1), false});
      events.push_back({t, true});
    }
  }
  void write(Serializer& s) const {
    for (auto const& [t, written] : events) written ? s.add_written(tensor(t)) : s.write_ref1(tensor(t));
    s.finish_refs();
  }
  // The slots must not move before finish_refs: one that refers to a later tensor can be filled
  // only once that tensor is read.
  void read(Deserializer& d, std::vector<Tensor const*>& slots) const {
    auto slot = slots.begin();
    for (auto const& [t, written] : events) written ? d.add_read(tensor(t)) : d.read_ref1(*slot++);
    d.finish_refs();
  }
};

}  // namespace

TEST(Deserializer, FindsWhatReferencesMean) {
  std::mt19937 random(1);
  for (uint32_t const ahead : {1, 10, 1000, 100000}) {
    Story const story(random, 50000, ahead);
    Words const words = written([&](Serializer& s) { story.write(s); });
    Deserializer d(words.data(), words.size() * 4);
    std::vector<Tensor const*> slots(story.references);
    story.read(d, slots);
    auto slot = slots.begin();
    for (auto const& [t, written] : story.events) {
      if (!written) { ASSERT_EQ(*slot++, tensor(t)); }
    }
  }
}

TEST(Deserializer, SurvivesDamagedReferences) {
  std::mt19937 random(1);
  Story const story(random, 50, 30);
  Words const words = written([&](Serializer& s) { story.write(s); });
  int refused = 0;
  for (int i = 0; i < 20000; ++i) {
    Words damaged = words;
    // One flipped bit, and in every second run also a replaced word, seven times in eight by a
    // number below 64 that may pass for a real one.
    damaged[random() % words.size()] ^= 1u << random() % 32;
    if (i % 2) damaged[random() % words.size()] = random() % 8 ? random() % 64 : random();
    Deserializer d(damaged.data(), damaged.size() * 4);
    std::vector<Tensor const*> slots(story.references);
    try {
      story.read(d, slots);
      // Damage may lead to the wrong tensor, but a reading that is not refused must leave no slot
      // empty.
      EXPECT_EQ(std::ranges::count(slots, nullptr), 0);
    } catch (std::exception const&) { ++refused; }
  }
  EXPECT_GT(refused, 10000);
}

TEST(Serializer, WritesTypesAndSharedObjectsOnce) {
  int const object = 0, other = 0;
  Words const words = written([&](Serializer& s) {
    s.serialize_type(Serializer::op, typeid(int));
    s.serialize_type(Serializer::op, typeid(char), "Const");
    s.serialize_type(Serializer::op, typeid(int));
    s.serialize_type(Serializer::tensor, typeid(char));
    for (int const* p : {&object, &other, &object})
      if (s.serialize_shared_obj(p)) s.serialize_uint32(77);
  });
  // A type is its number, followed by its name at the first use; ops and tensors count apart, both
  // from 0. Shared objects count from 1, and their content follows only once.
  EXPECT_EQ(words, (Words{0, 1, 'i', 1, 5, 0x736E6F43, 't', 0, 0, 1, 'c', 1, 77, 2, 77, 1}));
}

TEST(Deserializer, KnowsWhatASharedObjectIs) {
  Words const words = {1, 5, 1, 1};
  Deserializer d(words.data(), words.size() * 4);
  auto const shared = [&]<class T>(T) {
    return d.deserialize_shared_obj<T>([&] { return new T(d.simple_deserialize()); });
  };
  std::unique_ptr<int const> const object(shared(int()));
  EXPECT_EQ(*object, 5);
  EXPECT_EQ(shared(int()), object.get());
  EXPECT_THROW(shared(float()), std::runtime_error);
}

namespace {

OpPtr read_nested(Deserializer& d, Graph& g) { return d.deserialize_op(g); }
OpPtr read_other(Deserializer&, Graph&) { return {}; }

}  // namespace

TEST(Deserializer, FindsTypesByName) {
  Graph g(1);
  deserialize_op_register("nested", read_nested);
  deserialize_op_register("nested", read_nested);
  EXPECT_THROW(deserialize_op_register("nested", read_other), std::runtime_error);
  EXPECT_THROW(deserialize_op_register("Const", read_other), std::runtime_error);

  auto const read = [&](Words const& words) {
    Deserializer(words.data(), words.size() * 4, &g).deserialize_op(g);
  };
  EXPECT_THROW(read({0, 4, 0x65706F4E}), std::runtime_error);
  // A std::length_error is no std::runtime_error, so this is a refusal to nest deeper, not the end
  // of the words.
  EXPECT_THROW(read({0, 6, 0x7473656E, 0x6465, 0, 0, 0, 0, 0}),
               std::runtime_error);  // an op in an op in an op ...
  Words const tensors = {0, 4, 0x65706F4E};
  EXPECT_THROW(Deserializer(tensors.data(), 12, &g).deserialize_tensor(g), std::runtime_error);
}
