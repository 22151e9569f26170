/*
 * Checks the two stored forms of a graph, the prepared one that can run at once and the list of
 * definitions that still needs prepare(), and the registry that hands out ids for them. A stored
 * form is taken as words, changed where a test wants damage, and read back, after which status,
 * printed lines or results are compared. A read through the registry can give a usable graph, a
 * registered graph whose status tells the failure, or id 0 with nothing registered.
 */
#include "include/c_interface.h"
#include "include/fa_alloc.h"
#include "tests/support/scripted_graph.h"
#include "tests/support/words.h"

using test::ends_with;
using test::printed_by;
using test::SmallGraph;
using test::stored_words;
using test::Words;
using Bytes = std::vector<std::byte>;

namespace {

Words definitions_of(Graph& g) {
  return test::written([&](pelk::Serializer& s) { g.serialize_opdefs(s); });
}
// prepared tells which of the two forms words holds. The result is the new graph's id, or 0 if
// none was registered.
uint32_t read(Words const& words, bool prepared = true) {
  return graph_registry_deserialize(words.data(), 4 * words.size(), prepared);
}

// A graph without anything, and where its words stand.
Words const empty = {2 << 20,    0,                                         // fast memory
                     7,          0x34616439, 0x00383932,                    // "9da4298"
                     0xFA0000FA, 4,          2 << 20,    1,                 // the memory plan
                     2 << 20,    1024,       1,          0xFFFD0002, 0, 0,  // inputs, outputs
                     0,          0,          0,                             // ops: all, running, spawning
                     0,          0xBEEFF00D};
// Indices into empty. need and need_high are the two halves of one 64-bit size, low half first.
enum Place { need = 0, need_high = 1, version = 3, pools = 8, all_ops = 15, running_ops = 16, end_word = 19 };

Words changed(Words words, size_t place, uint32_t word) {
  words[place] = word;
  return words;
}

class Pickles : public test::ScriptedGraph {
 protected:
  // Has a constant, several outputs, an op without work, transfers, and steps, a tenth of them in the
  // background.
  void build(int32_t steps = 20) {
    g.add("Input", 1, {}, 2);
    g.add_const(2, {100, 200, 300, 400});
    g.add("ToySort", 3, {{1, 0}, {1, 1}}, 2);
    g.add("ToyAdd", 4, {{3, 1}, {2, 0}});
    g.add("ToySame", 10, {{3, 0}});
    uint32_t const last = 10 + steps;
    // With 20 steps the ids run from 11 to 30, and 20 and 30 are the background steps.
    for (uint32_t id = 11; id <= last; ++id) g.add(id % 10 ? "Step" : "BackgroundStep", id, {{id - 1, 0}});
    g.add("Output", 5, {{last, 0}, {4, 0}}, 0);
    // ToySort gives the smaller and the larger number of each pair. From 1, 9, 3, 7 and 5, 2, 4, 6
    // the smaller ones 1, 2, 3, 6 gain 1 with each step, and the larger ones 5, 9, 4, 7 are added
    // to the constant, giving 105, 209, 304, 407.
    outputs = {{1 + steps, 2 + steps, 3 + steps, 6 + steps}, {105, 209, 304, 407}};
  }
  Numbers const inputs = {{1, 9, 3, 7}, {5, 2, 4, 6}};
  Numbers outputs;
};

TEST_F(Pickles, AnEmptyGraphWordByWord) {
  SmallGraph const graph(read(empty));
  ASSERT_EQ(graph->state(), Graph::prepared);
  EXPECT_EQ(graph->executable.size(), 3u);
  EXPECT_EQ(stored_words(*graph), empty);
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(graph->execute({}, {}), 21); }),
            "tarsine/src/graph:3446:No ops to execute?\n");
}

TEST_F(Pickles, OneThatIsReadRunsAndWritesTheSameAgain) {
  build(6000);
  g->options.vtcm_mb = 2;
  ASSERT_EQ(g->prepare(), 0);
  Words const words = stored_words(*g);
  EXPECT_EQ(g.run(inputs), outputs);
  EXPECT_EQ(stored_words(*g), words) << "a run changes nothing";

  SmallGraph copy(read(words));
  ASSERT_EQ(copy->get_status(), 0);
  // What makes the run list longer must not be written, since the words compared next are still
  // the same.
  EXPECT_GT(copy->run_list.size(), g->run_list.size() + 1) << "it fetches each piece of its memory ahead";
  EXPECT_EQ(stored_words(*copy), words);
  EXPECT_EQ(copy.run(inputs), outputs);
  EXPECT_EQ(stored_words(*copy), words);
}

TEST_F(Pickles, OpsAreCountedAndNumbered) {
  build();
  ASSERT_EQ(g->prepare(), 0);
  Words words = stored_words(*g);
  // Op k is marked by k XOR a fixed word, so different numbers give different markers, and the one
  // past the last must not be found.
  auto const marker = [&](uint32_t k) { return std::ranges::find(words, k ^ 0x1303EE71); };
  uint32_t const all = g->op_map.size();
  ASSERT_NE(marker(all - 1), words.end());
  EXPECT_EQ(marker(all), words.end());
  // Three counts stand just before the marker of op 0: all ops, those that run, and those that
  // spawn, 2 for the two background steps.
  auto const header = marker(0) - 3;
  EXPECT_EQ(Words(header, header + 3), (Words{all, uint32_t(g->run_list.size()), 2}));

  // Neither the markers nor the number of ops that spawn are relied on.
  header[2] = 1;
  *marker(1) = 0;
  EXPECT_EQ(SmallGraph(read(words)).run(inputs), outputs);
}

TEST_F(Pickles, TheStatusTellsWhyOneWasNotRead) {
  uint32_t const hardware = platform::configuration().vtcm_bytes;
  std::string const too_small =
      "graph:5512:Deserialize VTCM check failed. Hardware size 8388608, pickle needs ";
  std::string const cut_off = "graph:5647:Exception during Deserialize Graph with deserialize underflow\n";
  // A need equal to the hardware size is accepted and one byte more is refused. need_high = 1
  // gives 2^32 + 2097152 = 4297064448, so both halves count. A count of ops beyond the words that
  // are there ends in an underflow.
  struct {
    Words words;
    GraphStatus status;
    std::string message;
  } const cases[] = {{changed(empty, version, 0), 0, ""},
                     {changed(empty, end_word, 0), 0, ""},
                     {changed(empty, need, hardware), 0, ""},
                     {changed(empty, need, hardware + 1), 97, too_small + "8388609\n"},
                     {changed(empty, need_high, 1), 97, too_small + "4297064448\n"},
                     {changed(empty, all_ops, ~0u), 255, cut_off},
                     {changed(empty, running_ops, 1), 255, cut_off},
                     {Words(empty.begin(), empty.end() - 1), 255, cut_off},
                     {{}, 255, cut_off}};
  for (auto const& c : cases) {
    uint32_t id = 0;
    EXPECT_PRED2(ends_with, printed_by([&] { id = read(c.words); }), c.message);
    ASSERT_NE(id, 0u) << c.message;
    EXPECT_EQ(SmallGraph(id)->get_status(), c.status) << c.message;
  }
  platform::fail_once("compute_resource_acquire", 0);
  EXPECT_PRED2(ends_with, printed_by([&] { EXPECT_EQ(SmallGraph(read(empty))->get_status(), 255); }),
               "graph:5518:failed to vtcm acquire, cannot prepare\n");
}

TEST_F(Pickles, FilesOfAnotherKindAreToldFromThoseThatAreCutShort) {
  build();
  ASSERT_EQ(g->prepare(), 0);
  Bytes const whole = g->stored();
  std::string_view const text = "a line of text, as somebody may have passed it\n";
  struct {
    Bytes file;
    // 14 bytes are the 8 of the size, the 4 of the version's length and 2 of its text: enough to
    // tell the kind of file although the version is incomplete.
    char const* told;
  } const cases[] = {{{}, "not a stored network\n"},
                     {Bytes(reinterpret_cast<std::byte const*>(text.begin()),
                            reinterpret_cast<std::byte const*>(text.end())),
                      "not a stored network\n"},
                     {Bytes(whole.begin(), whole.begin() + 14), "a stored network that was cut short\n"},
                     {Bytes(whole.begin(), whole.end() - 4), "a stored network that was cut short\n"}};
  auto const printed_for = [](Bytes const& file) {
    return printed_by([&] {
      pelk::Deserializer d(file.data(), file.size());
      Graph(7, d, true);
    });
  };
  for (auto const& [file, told] : cases) EXPECT_EQ(printed_for(file).find(told), 0u) << told;

  // Bytes after the end are ignored without a message.
  Bytes larger = whole;
  larger.resize(whole.size() + 100);
  EXPECT_EQ(printed_for(larger), "");
}

TEST_F(Pickles, OneWithABadRecordIsNotRegistered) {
  Words const words = changed(empty, pools, 0);
  EXPECT_PRED2(ends_with, printed_by([&] { EXPECT_EQ(read(words), 0u); }),
               "tarsine/src/graph:5608:deserialize failed: failed to deserialize pools\n"
               "tarsine/src/graph_registry:124:Deserialize error: failed to deserialize pools\n");
  // The failed read took g.id + 1, so the next graph gets g.id + 2.
  EXPECT_EQ(SmallGraph().id, g.id + 2) << "it has used up an id";
  EXPECT_EQ(graph_handle_deserialize(words.data(), 4 * words.size()), nullptr);
  pelk::Deserializer d(words.data(), 4 * words.size());
  EXPECT_EQ(Graph(1, d, true).get_status(), 95);
}

// The op would take it for a tensor of its own class.
TEST_F(Pickles, OneWithAnOperandOfAnotherClassIsRefused) {
  chain(g, {"Step"});
  ASSERT_EQ(g->prepare(), 0);
  Op &input = *g->run_list.front(), &step = **std::ranges::find(g->run_list, 2, &Op::id);
  Tensor const* const shape = input.get_input_output(0, true);
  // set_input() accepts the tensor, so the refusal has to come from reading.
  ASSERT_TRUE(step.set_input(0, shape));
  EXPECT_PRED2(ends_with, printed_by([&] { EXPECT_EQ(read(stored_words(*g)), 0u); }),
               "op with operands of another class\n");
}

// No caller's buffer could take the place of its blocks.
TEST_F(Pickles, OneWithAResultInBlocksIsRefused) {
  chain(g, {"Step"});
  ASSERT_EQ(g->prepare(), 0);
  auto result = std::make_unique<cls::QUint8Crouton>(OutputDef{4, DType::QUint8, {1, 8, 8, 32}}, *g);
  result->blocktab_ptr()[0] = pelk::absent_block;
  g->output_tensors[0] = std::move(result);
  EXPECT_PRED2(ends_with, printed_by([&] { EXPECT_EQ(read(stored_words(*g)), 0u); }),
               "graph input or output in blocks\n");
}

TEST_F(Pickles, OnlyPreparedGraphsAreStored) {
  build();
  EXPECT_THROW(g->stored(), std::runtime_error);
  ASSERT_EQ(g->prepare(), 0);
  EXPECT_EQ(g.run(inputs), outputs);
}

// ---- Definitions

TEST_F(Pickles, DefinitionsThatAreReadPrepareToTheSameGraph) {
  build();
  Words const words = definitions_of(*g);
  EXPECT_EQ(Words(words.begin(), words.begin() + 5), (Words{1, 4096, 5, 0, uint32_t(g->opdefs.size())}));
  SmallGraph copy(read(words, false));
  EXPECT_EQ(definitions_of(*copy), words);
  ASSERT_EQ(g->prepare(), 0);
  ASSERT_EQ(copy->prepare(), 0);
  EXPECT_EQ(copy.run(inputs), outputs);
  // The two graphs were prepared apart, so prepare() has to give the same words for the same
  // definitions.
  EXPECT_EQ(stored_words(*copy), stored_words(*g));
}

TEST_F(Pickles, NewIdsLieAboveAllThatWereRead) {
  EXPECT_EQ(SmallGraph(read(definitions_of(*g), false))->next_id, 0x1010u);
  // New ids count in the upper half: a node at 0x2000 << 32 moves next_id to 0x2001. With an upper
  // half of 0xFFFFFFFF there is no next one, and the read fails.
  g->make_op_node(pelk::make_opname("Step"), {uint64_t(0x2000) << 32}, {}, &g.image);
  EXPECT_EQ(SmallGraph(read(definitions_of(*g), false))->next_id, 0x2001u);
  g->make_op_node(pelk::make_opname("Step"), {~uint64_t(0)}, {}, &g.image);
  EXPECT_EQ(read(definitions_of(*g), false), 0u) << "none would be left";
}

TEST_F(Pickles, DefinitionsThatAreCutOffOrIncomplete) {
  chain(g, {"Step"});
  Words words = definitions_of(*g);
  words.pop_back();
  EXPECT_EQ(read(words, false), 0u);
  EXPECT_EQ(printed_by([] { EXPECT_EQ(graph_handle_create_from_opdefs(nullptr, 8), nullptr); }),
            "tarsine/src/graph:6018:cannot deserialize nullptr or zero length opdefs buffer\n");

  // Node 9 does not exist. The list is refused while it is written, through error_text and not by
  // an exception.
  g.add("Step", 4, {{9, 0}});
  pelk::NullSerializer s;
  g->serialize_opdefs(s);
  EXPECT_NE(s.error_text, nullptr);
}

// ---- The registry

TEST_F(Pickles, AGraphOutlivesItsIdWhileItIsInUse) {
  chain(g, {"Step"});
  ASSERT_EQ(g->prepare(), 0);
  EXPECT_GE(g.id, 256u);
  // Removal takes the id out of the registry, but g still holds the graph, so it can run
  // afterwards. A second removal finds nothing and gives -1.
  EXPECT_EQ(graph_registry_remove(g.id), 0);
  EXPECT_EQ(graph_registry_find(g.id), nullptr);
  EXPECT_EQ(graph_registry_remove(g.id), -1);
  EXPECT_EQ(g.run({{1, 2, 3, 4}}), (Numbers{{2, 3, 4, 5}}));
}

TEST_F(Pickles, HandlesBindBuffers) {
  chain(g, {"Step"});
  ASSERT_EQ(g->prepare(), 0);
  std::vector<int32_t> x = {1, 2, 3, 4}, y(4);
  // With one input and one output, 0 is the only good index. As a signed number ~0u would be -1
  // and pass a check against the count alone.
  EXPECT_EQ(printed_by([&] {
              EXPECT_EQ(graph_handle_set_input_ptr(&*g, 1, x.data()), 255);
              EXPECT_EQ(graph_handle_set_output_ptr(&*g, ~0u, y.data()), 255);
            }),
            "tarsine/src/graph:6076:bad input to set_input_ptr_despite_danger\n"
            "tarsine/src/graph:6086:bad input to set_output_ptr_despite_danger\n");
  // The graph is given bare pointers, so x and y must live until do_execute() has read and written
  // them.
  EXPECT_EQ(graph_handle_set_input_ptr(&*g, 0, x.data()), 0);
  EXPECT_EQ(graph_handle_set_output_ptr(&*g, 0, y.data()), 0);
  EXPECT_EQ(g->do_execute(), 0);
  EXPECT_EQ(y, (std::vector<int32_t>{2, 3, 4, 5}));
}

}  // namespace
