/*
 * Checks ops that work in the background, on other threads or by DMA, while the run goes on. Each
 * such op is split in two: one op starts the work, and a later one waits for it through a bundle,
 * a tensor that both share. The first tests look at how these pairs are placed and merged, then at
 * results and statuses with four threads, one or none. The last group stores a prepared graph as
 * words, damages some of them and reads it again, expecting a refusal or a run that ends.
 */
#include "src/transfers/background_ops.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "tests/support/network.h"
#include "tests/support/silence.h"
#include "tests/support/toy_ops.h"
#include "tests/support/vector_threads.h"
#include "tests/support/words.h"

using cls::PlainFloat;

// Atomic because several threads may count at once. It is shared by the tests, so each one that
// reads it sets it to 0 first.
static std::atomic<int> slow_ops_done;

// Takes its time.
int slow_impl(PlainFloat& out, PlainFloat const& in) {
  // Long enough for a run that did not wait to return while the op is still at work.
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  ++slow_ops_done;
  return assign_repeated(out, in);
}
// Returns its last input; for 99 it throws.
template <uint64_t flags> int answer_impl(PlainFloat& out, PlainFloat const& in, PlainFloat const& status) {
  // Thrown before anything is written, whereas with other statuses the output is complete when the
  // status is returned.
  if (value(status) == 99) throw std::runtime_error("as asked");
  assign_repeated(out, in);
  return int(value(status));
}
int dma_copy_impl(PlainFloat& out, PlainFloat const& in, Graph& g) {
  // The length is that of the input, so the output needs at least as much storage.
  g.dma.do_memcpy(out.raw_data(), in.raw_data(), in.total_storage_bytes());
  return 0;
}

namespace {

// The flag decides the kind of pair: uses_dma gives a start and a sync, uses_zel a spawn and a
// validate. Without a flag the op stays as it is.
void background_rows() {
  op<slow_impl>("TestSlow", DEFAULT, uses_zel);
  op<dma_copy_impl>("TestDmaCopy", DEFAULT, uses_dma);
  op<answer_impl<0>>("TestAnswer", DEFAULT);
  op<answer_impl<uses_dma>>("TestAnswerDma", DEFAULT, uses_dma);
  op<answer_impl<uses_zel>>("TestAnswerZel", DEFAULT, uses_zel);
}

class BackgroundOps : public testing::Test, public test::Network {
 protected:
  BackgroundOps() {
    toy_ops();
    // The fixture is built anew for each test, but its ops may be registered only once.
    test::register_once<background_rows>();
  }
  std::vector<std::string> ops() const {
    std::vector<std::string> names;
    for (Op const* const op : graph.run_list) names.push_back(op->true_name());
    return names;
  }
};
using BackgroundOpsThreaded = BackgroundOps;

}  // namespace

TEST_F(BackgroundOps, TakeTheirPlaceInPairs) {
  uint32_t const a = constant({1}), ok = constant({0});
  uint32_t const copy = node("TestDmaCopy", {a}), two = node("TestAnswerDma", {a, ok}),
                 slow = node("TestSlow", {a}), other = node("TestSlow", {a});
  node("ToyNegate", {other});
  make_ops();
  Op* const negate = graph.run_list.back();
  for (int times = 0; times < 2; ++times) {  // there is nothing left to do for the second one
    graph.make_dma_sync_pairs();
    graph.make_validate_pairs();
    EXPECT_EQ(ops(), (std::vector<std::string>{"10DmaStartOp", "9DmaSyncOp", "15DmaStartMultiOp",
                                               "14DmaSyncMultiOp", "7SpawnOp", "10ValidateOp", "7SpawnOp",
                                               "10ValidateOp", negate->true_name()}));
    EXPECT_EQ(graph.spawn_count, 2u);
  }
  // A starting op keeps the id of the op it starts, so the nodes can still be found.
  EXPECT_EQ(graph.run_list[0]->id(), copy);
  EXPECT_EQ(graph.run_list[2]->id(), two);
  uint64_t const first = graph.run_list[5]->id(), second = graph.run_list[7]->id();
  // The key is the id of the waiting op, the list holds the ops it waits for.
  EXPECT_EQ(graph.correlate_spawns_and_validates(),
            (std::map<uint64_t, std::vector<uint64_t>>{{first, {slow}}, {second, {other}}}));

  start_early();
  ASSERT_EQ(give_memory(), 0);
  // The two waits have become one. It keeps the id of the first and takes over both spawned ops,
  // and the id of the second disappears from the map.
  EXPECT_EQ(ops().at(6), "15ValidateMultiOp");
  EXPECT_EQ(graph.correlate_spawns_and_validates(),
            (std::map<uint64_t, std::vector<uint64_t>>{{first, {slow, other}}}));
  EXPECT_FALSE(graph.op_map.contains(second));
}

// 2a + 2b + ..., each step of it in the background.
TEST_F(BackgroundOpsThreaded, GiveTheirResultsToLaterOps) {
  std::vector<uint32_t> copies;
  for (float x = 1; x <= 8; ++x) {
    uint32_t const a = constant({x, -x});
    // The slow op needs the result of a copy and is copied in turn, so work in the background
    // depends on other such work. Each x enters the sum twice: 2 * (1 + ... + 8) = 72.
    copies.push_back(node("TestSlow", {node("TestDmaCopy", {a})}));
    copies.push_back(node("TestDmaCopy", {copies.back()}));
  }
  uint32_t const sum = node("ToySum", copies);
  ASSERT_EQ(finish(), 0);
  // The same graph runs three times, so nothing left by one run may disturb the next.
  for (uint32_t const threads : {4, 1, 0}) {
    test::pool_of const pool(threads);
    ASSERT_EQ(graph.do_execute(), 0);
    EXPECT_EQ(values_of(sum), (std::vector<float>{72, -72}));
  }

  std::vector<std::byte> const all = graph.stored();
  pelk::Deserializer d(all.data(), all.size());
  Graph read(2, d, true);
  ASSERT_EQ(read.state(), Graph::prepared);
  ASSERT_EQ(read.do_execute(), 0);
  EXPECT_EQ(test::all_values(*read.run_list.back()->get_input_output(0, false)),
            (std::vector<float>{72, -72}));
}

// And nobody works for the graph any more when the run has ended.
TEST_F(BackgroundOpsThreaded, EndTheRunWithTheirStatus) {
  struct {
    char const* op;
    float status;
  } const cases[] = {{"TestAnswer", 14},     {"TestAnswerDma", 255}, {"TestAnswerDma", -1},
                     {"TestAnswerZel", 14},  {"TestAnswerZel", -1},  {"TestAnswerZel", 255},
                     {"TestAnswerDma", 256}, {"TestAnswerZel", 256}, {"TestAnswer", 99},
                     {"TestAnswerDma", 99},  {"TestAnswerZel", 99}};
  for (uint32_t const threads : {4, 1, 0})
    for (auto const& [op, status] : cases) {
      SCOPED_TRACE(std::string(op) + " " + std::to_string(status));
      test::pool_of const pool(threads);
      slow_ops_done = 0;
      {
        // The network goes before the pool does, and before the ops are counted.
        Network n;
        uint32_t const a = n.constant({1}), s = n.constant({status});
        std::vector<uint32_t> all = {a};
        for (int i = 0; i < 6; ++i) all.push_back(n.node("TestSlow", {a}));
        all.push_back(n.node(op, {a, s}));
        n.node("ToySum", all);
        ASSERT_EQ(n.finish(true), 0);
        // Only a status for which failed() holds ends the run and is returned; others count as
        // success.
        EXPECT_EQ(n.graph.do_execute(), failed(int(status)) ? int(status) : 0);
      }
      // All six were started ahead of the op that may fail, and each has to finish even then.
      EXPECT_EQ(slow_ops_done, 6);
    }
}

TEST_F(BackgroundOpsThreaded, AreDoneAfterTheRunEvenIfNoOpWaits) {
  slow_ops_done = 0;
  node("TestSlow", {constant({1})});
  ASSERT_EQ(finish(), 0);
  // The last op is the one that waits. Compiling again makes the run follow the shortened list, so
  // the run itself has to wait before it returns.
  graph.run_list.pop_back();
  graph.compile();
  EXPECT_EQ(graph.do_execute(), 0);
  EXPECT_EQ(slow_ops_done, 1);
}

// A graph may be stored by anybody, and results that were never written are no success.
TEST_F(BackgroundOpsThreaded, FailTheRunEvenIfNoOpWaits) {
  for (uint32_t const threads : {4, 0}) {
    test::pool_of const pool(threads);
    Network n;
    n.node("TestAnswerZel", {n.constant({1}), n.constant({14})});
    ASSERT_EQ(n.finish(), 0);
    n.graph.run_list.pop_back();
    n.graph.compile();
    // No op asks for the status of the background op, yet it becomes that of the run.
    EXPECT_EQ(n.graph.do_execute(), 14);
  }
}

// ---- Stored graphs

namespace {

using test::Words;

// Its tensors are numbered so: two constants, then of each op that starts early the output and the bundle.
class StoredBackgroundOpsThreaded : public BackgroundOps {
 protected:
  void SetUp() override {
    uint32_t const a = constant({1, 2}), zero = constant({0, 0});
    // The sum is {3, 6}: three of the ops pass on {1, 2} and the last one {0, 0}. The zeros also
    // serve as the status, so all succeed.
    node("ToySum", {node("TestDmaCopy", {a}), node("TestAnswerDma", {a, zero}),
                    node("TestAnswerZel", {a, zero}), node("TestAnswerZel", {zero, zero})});
    ASSERT_EQ(finish(true), 0);
    words = test::stored_words(graph);
  }

  size_t first_op() const { return std::ranges::find(words, 0x1303EE71) - words.begin(); }
  // Of the first record of a type: the word with the length of its name, and the one behind its id.
  size_t name_of(std::string_view type) const {
    // Names begin on a word boundary, so the byte position divided by four is the word of the
    // name, and the length is one before it. The type has to occur in the graph.
    return std::string_view(reinterpret_cast<char const*>(words.data()), words.size() * 4).find(type) / 4 - 1;
  }
  // Skips the length, the name filled up to whole words and the two words of the id. For the 12
  // letters of 10DmaStartOp that is 1 + 3 + 2 = 6 words.
  size_t body_of(std::string_view type) const { return name_of(type) + 1 + (type.size() + 3) / 4 + 2; }

  // What a run gives; nothing where the graph is refused.
  static std::optional<std::vector<float>> read_and_run(Words const& stored) {
    pelk::Deserializer d(stored.data(), stored.size() * 4);
    Graph read(2, d, true);
    if (read.state() != Graph::prepared) return std::nullopt;
    if (read.execute({}, {}) != 0) return std::vector<float>();
    return test::all_values(*read.run_list.back()->get_input_output(0, false));
  }

  Words words;
};

}  // namespace

TEST_F(StoredBackgroundOpsThreaded, Words) {
  std::pair<char const*, Words> const bodies[] = {
      {"9DmaSyncOp", {1, 4}}, {"14DmaSyncMultiOp", {3, 1, 1, 2, 6}}, {"15ValidateMultiOp", {2, 8, 10}}};
  for (auto const& [type, body] : bodies) {
    auto const found = words.begin() + body_of(type);
    EXPECT_EQ(Words(found, found + body.size()), body) << type;
  }
}

TEST_F(StoredBackgroundOpsThreaded, NeedNotBeCountedRight) {
  // The word in front of the ops counts the spawned ones. With 0 in its place the result is still
  // right, so reading does not rely on it.
  ASSERT_EQ(words[first_op() - 1], 2);
  words[first_op() - 1] = 0;
  EXPECT_EQ(read_and_run(words), (std::vector<float>{3, 6}));
}

TEST_F(StoredBackgroundOpsThreaded, AreRefusedWithBadOperands) {
  // Tensor 3 is the output of the first op: it exists, but is no bundle and cannot be waited for.
  constexpr uint32_t no_bundle = 3, not_read_yet = 0x80000000;
  struct {
    char const* type;
    size_t word;
    uint32_t value;
  } const cases[] = {
      {"14DmaSyncMultiOp", 0, 0},          {"14DmaSyncMultiOp", 0, ~0u},    {"14DmaSyncMultiOp", 1, 2},
      {"15ValidateMultiOp", 0, 0},         {"15ValidateMultiOp", 0, ~0u},   {"9DmaSyncOp", 1, no_bundle},
      {"15ValidateMultiOp", 2, no_bundle}, {"9DmaSyncOp", 1, not_read_yet}, {"9DmaSyncOp", 0, not_read_yet},
  };
  for (auto const& [type, word, value] : cases) {
    Words damaged = words;
    damaged[body_of(type) + word] = value;
    EXPECT_EQ(read_and_run(damaged), std::nullopt) << type << " " << word << " " << value;
  }
}

TEST_F(StoredBackgroundOpsThreaded, AreRefusedWithinEachOther) {
  // The number of the type stands before the length of its name. Further records of that type give
  // the number alone.
  uint32_t const type_number = words[name_of("10DmaStartOp") - 1];
  // Cut off where the started op would follow. Each record added there, a type and the two words
  // of an id, is again a starting op that contains the next, so a reader that followed them all
  // would go 200000 calls deep.
  words.resize(body_of("10DmaStartOp"));
  for (int depth = 0; depth < 200000; ++depth) words.insert(words.end(), {type_number, 7, 0});
  EXPECT_EQ(read_and_run(words), std::nullopt);
}

// Whatever a stored graph says, reading and running it ends, and touches nothing that is not its own.
TEST_F(StoredBackgroundOpsThreaded, AreReadWithCare) {
  test::Silence const quiet;
  int prepared = 0;
  // Each word from the first op on is damaged alone, in a fresh copy: set to zero, raised by one,
  // or with all bits set.
  for (size_t i = first_op(); i < words.size(); ++i)
    for (uint32_t const x : {0u, words[i] + 1, ~0u}) {
      Words damaged = words;
      damaged[i] = x;
      pelk::Deserializer d(damaged.data(), damaged.size() * 4);
      Graph read(2, d, true);
      if (read.state() != Graph::prepared) continue;
      ++prepared;
      // The status is ignored, since a damaged graph may well fail; what matters is that the call
      // returns.
      read.execute({}, {});
    }
  // Without a graph that gets this far, the loop would have tested reading only.
  EXPECT_GT(prepared, 0);
}
