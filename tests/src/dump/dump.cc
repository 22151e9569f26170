/*
 * Tests the dumps of graphs and tensors: as Python, drawing, listing, C source, binary file and
 * raw data. Small graphs are described by hand, dumped into a directory of the test's own and
 * compared with the expected text or read back word by word. Some dumps are called directly and
 * need no prepared graph, others are turned on by options and written while the graph is prepared
 * or run. So options have to be set before the step that writes. The last tests check that dumps
 * which fail are reported, and that dumping leaves the results of a network right.
 */
#include "src/dump/dump.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "include/nndebug.h"
#include "tests/support/ops.h"
#include "tests/support/random_network.h"
#include "tests/support/scripted_graph.h"
#include "tests/support/silence.h"
#include "tests/support/small_graph.h"

int to_weights_impl(cls::SWeights& out, Tensor const& in) { return assign_repeated(out, in); }

namespace {

void weight_rows() { op<to_weights_impl>("ToWeights"); }

// Gives each test a fresh directory, which goes with all its files when the test ends, passed or
// not.
class Dumps : public testing::Test {
 protected:
  ~Dumps() { std::filesystem::remove_all(directory); }

  static std::string make_directory() {
    // An array and not a pointer to a literal, as mkdtemp writes the final name over the X's. The
    // returned pointer is into this array and becomes a string before it goes.
    char name[] = "/tmp/dumps.XXXXXX";
    return mkdtemp(name);
  }
  std::string file(std::string const& name) const { return directory + "/" + name; }
  // A file that is missing reads as an empty string, like an empty one, so comparing with ""
  // checks both that it exists and that something is in it.
  std::string text(std::string const& name) const {
    std::stringstream s;
    s << std::ifstream(file(name)).rdbuf();
    return s.str();
  }
  // With the dumps that go to the current directory.
  GraphStatus prepare_here(Graph& g) const {
    g.options.nn_debug_graphs = true;
    // The current directory belongs to the whole process. It has to be set back before anything
    // returns, or later tests would run in a directory that is deleted.
    std::filesystem::path const before = std::filesystem::current_path();
    std::filesystem::current_path(directory);
    GraphStatus const status = g.prepare();
    std::filesystem::current_path(before);
    return status;
  }

  std::string const directory = make_directory();
};

// A constant, a node with two outputs and an awkward name, and one that reads the second of them and a node
// that is not there.
void describe(Graph& g) {
  uint8_t const data[] = {1, 2, 250};
  // Only three elements, but 250 shows that the data are read as unsigned.
  OutputDef const three = {4, DType::QUint8, {1, 1, 1, 3}, 0, 1}, plain = {2, DType::Float32, {5, 6}};
  g.append_const_node(1, three, data, 3);
  // In the dumps the id of this node has 0x100000000000 added, as that of the two-output Input in
  // the replay has. The ids of nodes with fewer outputs are shown as given.
  g.append_node("It's", 2, {{{1, 0}}}, {{plain, plain}});
  g.append_node("Last", 3, {{{2, 1}, {9, 0}}}, {});
}

TEST_F(Dumps, PythonSummary) {
  test::SmallGraph g;
  describe(*g);
  pelk::PythonDump(*g, file("a")).python_pprint_graph_summary("before");
  // The nodes are sorted by id, so node 2 with its large id comes after node 3. The data are the
  // constant's bytes in hex, 250 being FA. The apostrophe is written as \047, since it would end
  // the Python string.
  EXPECT_EQ(text("a"), R"(# python_pprint_graph_summary, truegraph = 1, inorder=0
before = { # :::BEGIN:before:::
	0x0000000000000001: {
		'operation':'$Const',
# VALUES: 1.000000, 2.000000, 250.000000, 
		'data': "0102FA",
		'inputs' : [],
		'outputs' : [	{
			'dtype': 'QUint8', 'rank': 4,
				'zero_offset': 0, 'stepsize': 1.0,
				'dims': [1,1,1,3,],
			},
		],
	},
	0x0000000000000003: {
		'operation':'k::Last',
		'inputs' : [
			(0x100000000002,1),
			(0x9,0),
		],
		'outputs' : [
		],
	},
	0x0000100000000002: {
		'operation':'k::It\047s',
		'inputs' : [
			(0x1,0),
		],
		'outputs' : [	{
			'dtype': 'Float32', 'rank': 2,
				'zero_offset': 0, 'stepsize': 0.0,
				'dims': [5,6,],
			},	{
			'dtype': 'Float32', 'rank': 2,
				'zero_offset': 0, 'stepsize': 0.0,
				'dims': [5,6,],
			},
		],
	},
}
# :::END:before:::
before_remapped_ids = {
}
before_dead_nodes = {
# 0 items
# id map 0 items
}
)");
}

TEST_F(Dumps, Drawing) {
  test::SmallGraph g;
  describe(*g);
  pelk::graphviz_pprint(*g, file("a"), true);
  std::string const all = text("a");
  // The constant's box carries the id of its reader besides its own.
  EXPECT_NE(all.find(R"( x1_100000000002 [ label = "1\n$Const" ];)"), all.npos);
  // Here 0x100000002 is output 1 of node 2: the index of the output stands above the lower 32
  // bits. Node 9 gets its arrow although it does not exist.
  EXPECT_NE(all.find(R"( x3 [ label = "3\nk::Last\n0*0*0*0" ];
 { x100000002 x9 } -> x3;
)"),
            all.npos);
  // The last argument decides whether constants are drawn.
  pelk::graphviz_pprint(*g, file("a"), false);
  EXPECT_EQ(text("a").find("$Const"), all.npos);
}

TEST_F(Dumps, Listing) {
  test::SmallGraph g;
  describe(*g);
  pelk::graph_by_dependency_pprint(*g, file("a"));
  std::string const all = text("a");
  // The values of the constant are listed with the node that reads it, and it has an entry of its
  // own at the end of the text.
  EXPECT_NE(all.find(R"(100000000002:k::It\047s:1:1{
	(1:$Const:R(4) D(1) Z(0) S(1.000000) X[1,1,1,3,]C(3),Data( 1,2,250, ),}0 255 2 1.000000 []]
)"),
            all.npos);
  EXPECT_TRUE(all.ends_with("1:$Const:0:1{}4 1 0 1.000000 [1,1,1,3,]]\n"));
}

TEST_F(Dumps, Replay) {
  test::SmallGraph g;
  g.add("Input", 1, {}, 2);
  g.add("Output", 2, {{1, 1}}, 0);
  // The dump goes through the nodes in the order that is made here.
  ASSERT_EQ(g->order_nodes(true), 0);
  EXPECT_EQ(pelk::opdef_serialize(*g, file("a"), true), 0);
  // Nodes get new ids, 100 and 105 in hex, and the old ones stay only in the comments. The input
  // of the second node has to name the new id as well. An empty list of inputs or outputs becomes
  // a macro, as C has no arrays of length 0.
  EXPECT_EQ(text("a"), R"(#include "dumped_graph_common"
#include "tarsine/include/c_interface"
#include <assert.h>
void init_graph(int nn_id) {
 assert(tarsine_nn_set_option(nn_id,"skip_optimize","1")==0);

// This op was formerly known as ID 100000000001, now 100
// opstr: k::Input n_inputs: 0 n_outputs: 2
  static const tarsine_nn_output outputs_for_100[2] = {
     {.rank=4, .elementtype=5, .zero_offset=0, .stepsize=0.000000, .max_sizes={1,1,1,4}},
     {.rank=4, .elementtype=5, .zero_offset=0, .stepsize=0.000000, .max_sizes={1,1,1,4}},
  };
// Not const Op.
APPEND_NODE(0x100,"k::Input",NO_INPUTS,outputs_for_100);

// This op was formerly known as ID 2, now 105
// opstr: k::Output n_inputs: 1 n_outputs: 0
  static const tarsine_nn_input inputs_for_105[1] = {
     { .src_id = 0x100, .output_idx = 1 },    // k::Input
  };
// Not const Op.
APPEND_NODE(0x105,"k::Output",inputs_for_105,NO_OUTPUTS);
};
)");
  EXPECT_EQ(pelk::opdef_serialize(*g, file("none/a"), true), 255);
}

// An order that is out of date may name definitions that are gone.
TEST_F(Dumps, ReplayLeavesOutWhatIsGone) {
  test::SmallGraph g;
  // Nothing reads this constant. It gets its place in the order, then the removal of dead code
  // deletes it, and the dump has to pass over that place without failing.
  g.add_const(1, {1, 2, 3, 4});
  g.add("Input", 2, {});
  g.add("Output", 3, {{2, 0}}, 0);
  ASSERT_EQ(g->order_nodes(true), 0);
  ASSERT_EQ(g->remove_dead_code(true), 0);
  EXPECT_EQ(pelk::opdef_serialize(*g, file("a")), 0);
  EXPECT_EQ(text("a").find("$Const"), std::string::npos);
}

// They show a graph that can't be prepared, and change nothing about why.
TEST_F(Dumps, OfABrokenGraph) {
  test::SmallGraph g;
  describe(*g);
  g->options.python_out = file("python");
  g->options.graphviz_before = file("drawing");
  g->options.graph_by_dependency_pprint = file("list");
  // Fails because of node 9, which is read but never defined. The files must be there all the
  // same, so they have to be written before preparing gives up.
  EXPECT_EQ(g->prepare(), 15);
  for (char const* const name : {"python", "drawing", "list_unoptimized.txt"}) EXPECT_NE(text(name), "");
}

// All blocks of the record, without their numbers, which go through the whole process.
TEST_F(Dumps, PythonRecord) {
  test::SmallGraph g;
  g->options.python_out = file("a");
  g->options.python_detail = true;
  g.add("Input", 1, {});
  g.add("ToyNegate", 2, {{1, 0}});
  g.add("Output", 3, {{2, 0}}, 0);
  ASSERT_EQ(g->prepare(), 0);
  // Collects the names of the blocks. A block opens with " = {" or " = [", and as npos is the
  // largest value, the smaller of both positions is the one that was found. The name is cut at its
  // first digit, which drops the numbers that differ from run to run.
  std::string blocks;
  std::stringstream all(text("a"));
  for (std::string line; std::getline(all, line);)
    if (size_t const n = std::min(line.find(" = {"), line.find(" = [")); n != line.npos)
      blocks += line.substr(0, std::min(line.find_first_of("0123456789"), n)) + '\n';
  EXPECT_EQ(blocks, R"(graph_before_optimization
graph_before_optimization_remapped_ids
graph_before_optimization_dead_nodes
graph_after_optimization
graph_after_optimization_remapped_ids
graph_after_optimization_dead_nodes
graph_detail
runlist
graph_detail
runlist
runlist
validates
)");
}

// Weights lie in one piece, not in a table of blocks.
TEST_F(Dumps, PythonShowsTheLengthOfWeights) {
  test::register_once<weight_rows>();
  test::SmallGraph g;
  g->options.python_out = file("a");
  g.add("Input", 1, {});
  // The literal has three characters and its final zero, together the 4 bytes of the number 1 in
  // little endian.
  ASSERT_EQ(g->append_const_node(2, {4, DType::Int32, {1, 1, 1, 1}}, "\1\0\0", 4), 0);
  OutputDef const weights = {4, DType::QInt8, {1, 1, 8, 8}, 0, 1};
  ASSERT_EQ(g->append_node("ToWeights", 3, {{{2, 0}}}, {{weights}}), 0);
  g.add("ToyAdd", 4, {{1, 0}, {3, 0}});
  g.add("Output", 5, {{4, 0}}, 0);
  ASSERT_EQ(g->prepare(), 0);
  // The shape has only 64 elements of one byte, so the length is that of the storage and not of
  // the shape.
  EXPECT_PRED2(test::mentions, text("a"), "'datalen': 1024,");
  EXPECT_FALSE(test::mentions(text("a"), "nblocks"));
}

// The definitions before and after rewriting, and the prepared graph.
TEST_F(Dumps, GraphsForTools) {
  test::SmallGraph g;
  g.add("Input", 1, {});
  g.add("Output", 2, {{1, 0}}, 0);
  ASSERT_EQ(prepare_here(*g), 0);

  std::string const all = text("serialized_nndebug_graphs.bin");
  // Reads from the string in place, which has to live as long as the reader.
  pelk::Deserializer d(all.data(), all.size());
  using Words = std::vector<uint32_t>;
  auto const next = [&](size_t n) {
    Words words(n);
    d.deserialize_uint32_arr(words);
    return words;
  };
  EXPECT_EQ(next(4), (Words{2, 1, 0xBAADBAAD, 0}));
  // The length is read first, then the rest is measured, so end is what remains behind this block.
  // With 500 bytes left and a length of 120 it is 380, and the skip below goes on until just 380
  // remain.
  size_t const length = next(1)[0], end = d.remaining() - length;
  EXPECT_EQ(next(1), Words{2});
  EXPECT_EQ(d.deserialize_str(), "k::Input");
  EXPECT_EQ(next(2), (Words{1, 0}));
  next(3);  // the flags
  EXPECT_EQ(next(14), (Words{0, 1, 4, 5, 1, 0, 1, 0, 1, 0, 4, 0, 0, 0}));
  EXPECT_EQ(d.deserialize_str(), "k::Output");
  EXPECT_EQ(next(9), (Words{2, 0, 0, 1, 0, 1, 1, 1, 0}));
  d.skip(d.remaining() - end, false);
  EXPECT_EQ(next(2), (Words{0xBAADBAAD, 1}));
  // The second block is passed over by its own length, without a look inside.
  d.skip(next(1)[0], false);
  EXPECT_EQ(next(1), Words{0xBAADBAAD});
  // All that is left is the prepared graph. It starts where the reader stands, which is the end of
  // the text less what remains. Loaded again, it has to run like the one it came from.
  test::SmallGraph read(
      graph_registry_deserialize(all.data() + all.size() - d.remaining(), d.remaining(), 1));
  for (test::SmallGraph* const graph : {&g, &read})
    EXPECT_EQ(graph->run({{1, 2, 3, 4}}), (test::SmallGraph::Numbers{{1, 2, 3, 4}}));
}

TEST_F(Dumps, FoldedTensors) {
  test::SmallGraph g;
  // Negating these gives letters, so the dumped data can be read as text. As the input is
  // constant, the node is folded while the graph is prepared, and its result is dumped without a
  // run.
  g.add_const(1, {-'a', -'b', -'c', -'d'});
  // The id is 0x1a, which shows that file names have it in hex, followed by the index of the
  // output.
  g.add("ToyNegate", 0x1a, {{1, 0}});
  g.add("Output", 3, {{0x1a, 0}}, 0);
  for (char const* const name : {"tensor_info", "tensor_data"}) std::filesystem::create_directory(file(name));
  ASSERT_EQ(prepare_here(*g), 0);
  // Each letter is a 32 bit number in little endian. The length has to be given, or the string
  // would end at the first zero.
  EXPECT_EQ(text("tensor_data/1a_0_flat"), std::string("a\0\0\0b\0\0\0c\0\0\0d\0\0\0", 16));

  using Words = std::vector<uint32_t>;
  std::string const info = text("tensor_info/1a_0");
  pelk::Deserializer d(info.data(), info.size());
  Words head(7), body(22);
  d.deserialize_uint32_arr(head);
  EXPECT_EQ(head, (Words{0xBAADBAAD, 0x55AA00FF, 0, 0x1a, 0, 0, 1}));
  // Two numbers of 64 bits that differ from run to run, so only their order is checked.
  uint64_t const start = d.deserialize_uint64();
  EXPECT_GT(d.deserialize_uint64(), start);
  d.deserialize_uint32_arr(body);
  // The second word, 0x3F800000, is the bit pattern of the float 1.
  EXPECT_EQ(body, (Words{0, 0x3F800000, 0, 4, 1, 1, 1, 4, 1, 1, 1, 4, 1, 0, 0, 0, 0, 0, 4, 4, 5, 0}));
  EXPECT_EQ(d.deserialize_str(), "tensor_data/1a_0_flat");
  EXPECT_EQ(d.deserialize_str(), "Int32Tensor");
  EXPECT_EQ(d.simple_deserialize(), 0xBAADBAADu);
}

TEST_F(Dumps, FoldedTensorsOfSomeOps) {
  for (char const* const name : {"tensor_info", "tensor_data"}) std::filesystem::create_directory(file(name));
  // Ids in the selection are decimal, while the files have them in hex: 26 is 1a and 27 is 1b.
  // Numbers choose ops only behind a '#'. Without it, or with no number after it, both are saved,
  // and "all" next to a number adds nothing.
  struct {
    char const* selection;
    bool first, second;  // of the ops is saved
  } const cases[] = {{"#27", false, true}, {"#27,26,", true, true}, {"#27,all", false, true},
                     {"#", true, true},    {"#all", true, true},    {"27", true, true}};
  for (auto const& c : cases) {
    test::SmallGraph g;
    g->options.nn_debug_tensors = c.selection;
    g.add_const(1, {1, 2, 3, 4});
    g.add("ToyNegate", 26, {{1, 0}});
    g.add("ToyNegate", 27, {{26, 0}});
    g.add("Output", 3, {{27, 0}}, 0);
    ASSERT_EQ(prepare_here(*g), 0);
    // remove() tells whether the file was there and clears it away, so the next selection starts
    // without it.
    EXPECT_EQ(std::filesystem::remove(file("tensor_info/1a_0")), c.first) << c.selection;
    EXPECT_EQ(std::filesystem::remove(file("tensor_info/1b_0")), c.second) << c.selection;
  }
}

// What an op puts out, as real numbers.
TEST_F(Dumps, OpOutputs) {
  toy_ops();
  test::Ops t;
  Tensor const& in = t.make<cls::QUint8Crouton>({1, 2, 3, 4}, {0.5f, 128});
  // Both inputs are the same tensor, so the second output is expected to equal it too.
  OpPtr const op = t.make_op("ToySort", {&in, &in}, {t.like(in), t.like(in)});
  ASSERT_EQ(t.run(*op), 0);
  // Set only after the run, so the files come from the call below.
  t.graph.options.op_debug_dumpdir = directory;
  EXPECT_EQ(nndebug_dump_op_outputs(op.get(), &t.graph), 0);
  EXPECT_EQ(text("meta_0000000000000001_01.py"),
            "{\t'id':0x0000000000000001, 'out_idx':1,\n\t'dims':[1,2,3,4],\n"
            "\t'op':'ToySort', 'for':'node 1',\n}\n");
  // The raw file has one float per element in plain order, though the tensor lies in croutons.
  // With scale 0.5 and offset 128, code 130 has to appear as 1.
  std::string const data = text("data_0000000000000001_01.raw");
  ASSERT_EQ(data.size(), 24 * sizeof(float));
  kernels::each_coords({1, 2, 3, 4}, [&, i = 0](coords c) mutable {
    float x;
    std::memcpy(&x, &data[4 * i++], 4);
    EXPECT_EQ(x, value(in, c));
  });
}

// An op on a vector thread has written nothing before somebody waits for it.
TEST_F(Dumps, OpOutputsFromTheBackground) {
  test::register_once<test::step_ops>();
  test::SmallGraph g;
  g.add("Input", 1, {});
  g.add("BackgroundStep", 2, {{1, 0}});
  g.add("Output", 3, {{2, 0}}, 0);
  g->options.op_debug = true;
  g->options.op_debug_dumpdir = directory;
  ASSERT_EQ(g->prepare(), 0);
  g.run({{1, 2, 3, 4}});
  // Each input plus 1, which the file holds only if the dump came after the work in the background
  // was done.
  float const expected[] = {2, 3, 4, 5};
  EXPECT_EQ(text("data_0000000000000002_00.raw"),
            std::string(reinterpret_cast<char const*>(expected), sizeof expected));
  // No other op may have left an empty file either.
  for (auto const& entry : std::filesystem::directory_iterator(directory))
    EXPECT_GT(entry.file_size(), 0u) << entry.path();
}

TEST_F(Dumps, OnesThatCantBeWrittenAreTold) {
  test::SmallGraph g;
  describe(*g);
  auto const printed_by = [](auto work) {
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
  };
  // On Linux this device can be opened, but writing to it fails as on a full disk. So the error
  // shows only once the text is written out, and the message differs from that for a file that
  // can't be opened.
  EXPECT_EQ(printed_by([&] { pelk::graphviz_pprint(*g, "/dev/full", true); }),
            "/dev/full is incomplete: No space left on device\n");
  std::string const missing = file("missing"), told = missing + ": No such file or directory\n";
  EXPECT_EQ(printed_by([&] { pelk::PythonDump(*g, missing + "/file"); }),
            missing + "/file: No such file or directory\n");

  test::SmallGraph chain;
  chain.add("Input", 1, {});
  chain.add("ToyNegate", 2, {{1, 0}});
  chain.add("Output", 3, {{2, 0}}, 0);
  chain->options.op_debug = true;
  chain->options.op_debug_dumpdir = missing;
  ASSERT_EQ(chain->prepare(), 0);
  // The run goes on without its dumps, and the missing directory is told once, not for each op.
  EXPECT_EQ(printed_by([&] { chain.run({{1, 2, 3, 4}}); }), told);
}

TEST_F(Dumps, OpOutputsThatAreSpilled) {
  // A fixed seed, so that each run of the test gets the same random numbers.
  std::mt19937 random(5);
  // With little VTCM and everything spilled, an output may have left its place by the time it is
  // dumped. The results still have to match those expected.
  test::RandomNetwork n(random, {{"op_debug", "1"},
                                 {"op_debug_dumpdir", directory.c_str()},
                                 {"vtcm_mb", "1"},
                                 {"df_subsequencer", "df_topo"},
                                 {"df_spill_mode", "spill_all"}});
  EXPECT_EQ(n.run(), n.expected());
}

}  // namespace
