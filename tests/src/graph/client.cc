/*
 * Checks the calls with which a client builds a graph: append_node, append_const_node and the
 * fixups that change nodes afterwards. The tests compare status codes, printed lines and the nodes
 * that result, and after refusals also that the graph is as before. Appending needs a graph in
 * construction, and an exception inside append_node ends that state. Lines from append_node print
 * ids in hexadecimal, so node 10 appears as A or a.
 */
#include "tests/support/definitions.h"

using Construction = test::Definitions;

TEST_F(Construction, NamesOpsWithOrWithoutTheirPackage) {
  add("Input", 1, {});
  add("k::Nop", 2, {{1, 0}});
  add("Nop", 3, {{1, 0}});
  add("k::Output", 4, {{3, 0}}, 0);
  EXPECT_EQ(def(2).name, def(3).name);
  EXPECT_EQ(graph.input_node.id, 1);
  EXPECT_EQ(graph.output_node.id, 4);
  // The lookup wants the full name, while append_node adds the package itself.
  EXPECT_TRUE(graph.is_opname_registered("k::Nop"));
  EXPECT_FALSE(graph.is_opname_registered("Nop"));
}

TEST_F(Construction, RefusesBadNodesAndStaysAsItWas) {
  constant(1, {1, 2});
  constant(2, {1, 2});  // the same once more
  add("Output", 3, {{1, 0}}, 0);
  // Rank 9 and the type Multi are both refused below, each in a line with its index; row stands
  // between them and is not mentioned.
  OutputDef const deep = {9, DType::Int32}, reserved = {4, DType::Multi};
  struct {
    char const* op;
    uint32_t node;
    Inputs inputs;
    std::vector<OutputDef> outputs;
    GraphStatus status;
    std::vector<std::string> lines;
  } const cases[] = {
      {"", 10, {}, {}, 7, {"1205:append_node, name \"\" not allowed"}},
      {"$Out", 10, {}, {}, 7, {"1205:append_node, name \"$Out\" not allowed"}},
      {"A", 0, {}, {}, 9, {"1210:can't add node with zero id"}},
      {"k::a::b", 10, {}, {}, 16, {"1218:append_node, node a has invalid op name k::a::b"}},
      {"p::A",
       10,
       {},
       {},
       16,
       {"1222:append_node, node a with op name p::A refers to unregistered op package p"}},
      {"A",
       10,
       {},
       {deep, row, reserved},
       7,
       {"1232:node A, output 0  has improper OutputDef", "1232:node A, output 2  has improper OutputDef"}},
      {"A", 10, {}, std::vector(4097, row), 9, {}},
      {"A", 2, {}, {}, 9, {"1243:id 2 already in graph"}},
      {"Output", 10, {}, {}, 9, {"1260:graph has second Output node (nids = 3 and A"}},
      {"Input", 10, {{0, 0}}, {row}, 9, {"1275:node a has input with id 0"}},
      {"A", 10, {{1, 0}, {10, 0}}, {}, 9, {"1275:node a has input with id a"}},
      {"A", 10, {{1, 4096}}, {}, 9, {"1283:Output index too high (max 4095): 1:4096, ref in op id A"}},
      {"Input", 3, {}, {row}, 9, {"3953:id 3 already in graph"}},
  };
  for (auto const& c : cases) {
    expect_refusal([&] { return graph.append_node(c.op, c.node, c.inputs, c.outputs); }, c.status, c.lines);
    // The two are node 1, with which 2 was merged, and node 3. The id 2 stays taken all the same,
    // as one of the cases shows.
    EXPECT_EQ(graph.opdefs.size(), 2);
    // One case has a good input 1 before its bad one. Node 1 must not gain a consumer from it, so
    // inputs have to be checked before they are entered.
    EXPECT_EQ(consumers_of(1), Ids{3});
  }
  add("Input", 10, {});  // none of the refused ones counts
  expect_refusal([&] { return graph.append_node("Input", 11, {}, {}); }, 9,
                 {"1253:graph has second Input node (nids = A and B"});

  // The exception is caught inside append_node and becomes status 99, but the graph is left in
  // state 5, in which both calls below are refused.
  expect_refusal([&] { return graph.append_node(std::string(5000, 'x'), 11, {}, {}); }, 99,
                 {"2924:Exception during append_node with string too long"});
  expect_refusal([&] { return graph.append_node("A", 11, {}, {}); }, 8,
                 {"1200:append_node, not in construction phase. state 5"});
  expect_refusal([&] { return graph.append_const_node(11, row, nullptr, 0); }, 98,
                 {"2939:Graph not in construction. Cannot append_const_node. state = 5"});
}

TEST_F(Construction, GivesEachOfSeveralOutputsANode) {
  add("Input", 5, {}, 3);
  add("Split", 6, {{5, 2}}, 3);
  // With several outputs the op itself goes under multi(5); 5 then stands for output 0, and out(j,
  // 5) for the others.
  EXPECT_EQ(graph.input_node.id, multi(5));
  EXPECT_EQ(consumers_of(multi(5)), (Ids{5, out(1, 5), out(2, 5)}));
  EXPECT_EQ(consumers_of(out(2, 5)), Ids{multi(6)});
  for (uint32_t j = 0; j < 3; ++j) {
    // The second input of an output node carries in its extents the number of outputs, 3, and the
    // index j.
    uint64_t const marker = inputs_of(out(j, 5))[1];
    EXPECT_TRUE(pelk::compare_eq(def(marker).output, {4, DType::Int32, {0, 0, 3, j}}));
    EXPECT_EQ(inputs_of(out(j, 6)), (Ids{multi(6), marker}));
  }

  // 4096 outputs are the most, since 4095 is the highest index that an input may name.
  add("Split", 7, {{5, 0}}, 4096);
  sink(8, {{7, 4095}});
  EXPECT_EQ(graph.truegraph_outputdefs(def(multi(7))).size(), 4096);
  EXPECT_EQ(graph.truegraph_source_id({inputs_of(8)[0]}).output, 4095);
}

TEST_F(Construction, KeepsOneOfEqualConstants) {
  sink(1, {{11, 0}, {12, 0}});  // before they come
  constant(10, {1, 2});
  constant(11, {1, 2});
  constant(12, {1, 3});
  sink(2, {{11, 0}});
  // 11 was merged into 10. Reader 1, which came earlier, is redirected, and reader 2, which came
  // later, gets 10 as well.
  EXPECT_EQ(nodes(), (Ids{1, 2, 10, 12}));
  EXPECT_EQ(inputs_of(1), (Ids{10, 12}));
  EXPECT_EQ(consumers_of(10), (Ids{1, 2}));

  // Zero bytes make a $Shape of the constant, where 7 bytes for the same output are refused as too
  // few.
  ASSERT_EQ(graph.append_const_node(13, row, &row, 0), 0);
  EXPECT_EQ(def(13).name, "$Shape");
}

TEST_F(Construction, RefusesBadConstants) {
  constant(1, {1, 2});
  constant(2, {1, 2});
  char const* const improper = "1329:const node A has improper OutputDef";
  struct {
    uint32_t node;
    OutputDef output;
    size_t bytes;
    GraphStatus status;
    char const* line;
  } const cases[] = {
      {0, row, 8, 9, "1325:can't add node with zero id"},
      {2, row, 8, 9, "1337:id 2 already in graph"},
      {1, row, 8, 9, "1344:id 1 already in graph"},
      {10, {9, DType::Int32}, 0, 7, improper},
      {10, {4, DType::None}, 0, 7, improper},
      {10, row, 7, 7, "node 10: constant with too few bytes"},
      {10, {0, DType::Float32}, 3, 7, improper},
      {10, {4, DType::QUint8, {1 << 16, 1 << 16, 1 << 16, 1 << 16}}, 8, 7, improper},
      {10, {5, DType::Int32, {1, 1, 1, 1, 2}}, 8, 7, "node 10: no tensor has this rank and type"},
  };
  // Ids 1 and 2 are refused by different lines, since 2 was merged into 1. Four extents of 65536
  // multiply to 2^64, which wraps to 0 in 64 bits, so a plain product would let the 8 bytes pass.
  for (auto const& c : cases) {
    std::vector<uint8_t> const data(c.bytes, 7);
    GraphStatus status = 0;
    auto const append = [&] { status = graph.append_const_node(c.node, c.output, data.data(), c.bytes); };
    EXPECT_PRED2(test::mentions, test::printed_by(append), c.line);
    EXPECT_EQ(status, c.status) << c.line;
  }
  EXPECT_EQ(graph.opdefs.size(), 1);
  // Unlike the overlong name in append_node, these refusals leave the graph in construction.
  EXPECT_EQ(graph.state(), Graph::construction);
}

TEST_F(Construction, GivesConstantsOfLowerRanksFourExtents) {
  uint32_t node = 0;
  // Twelve bytes cover the largest cases, three floats or 4 x 3 codes.
  std::vector<uint8_t> const data(12);
  for (auto const& [output, extents] : std::vector<std::pair<OutputDef, std::vector<uint32_t>>>{
           {{3, DType::Int32, {1, 1, 2}}, {1, 1, 1, 2}},
           {{2, DType::QUint8, {4, 3}, 7, 1}, {1, 1, 4, 3}},
           {{1, DType::Float32, {3}}, {1, 1, 1, 3}},
           {{0, DType::QUint8, {}, 7, 1}, {1, 1, 1, 1}},
           {{0, DType::Float32}, {}}}) {
    // Smaller cases leave bytes over, such as 4 of the 12 behind two ints, which would be printed.
    Silence const quiet;
    ASSERT_EQ(graph.append_const_node(++node, output, data.data(), data.size()), 0);
    // Lower ranks get ones in front, so {4, 3} becomes {1, 1, 4, 3}. A QUint8 of rank 0 gets four
    // ones, a Float32 of rank 0 keeps no extents.
    EXPECT_TRUE(std::ranges::equal(def(node).output.dims(), extents)) << node;
  }
}

// A buffer may be larger, but it may also be of another type.
TEST_F(Construction, TellsOfBytesThatAConstantDoesNotTake) {
  std::vector<float> const data(9);
  // Expects status 0 in any case: leftover bytes bring a message, not a refusal. Nine floats take
  // all 36 bytes, nine codes take 9.
  auto const told = [&](uint32_t node, OutputDef const& d) {
    return test::printed_by([&] { EXPECT_EQ(graph.append_const_node(node, d, data.data(), 36), 0); });
  };
  EXPECT_EQ(told(1, {4, DType::QUint8, {1, 1, 1, 9}, 0, 1}), "node 1: constant with 36 bytes, takes 9\n");
  EXPECT_EQ(told(2, {4, DType::Float32, {1, 1, 1, 9}}), "");
}

TEST_F(Construction, ShiftsAxes) {
  struct {
    DType type;
    uint32_t before, after;  // four bytes
  } const cases[] = {
      {DType::QUint8, 0xFF020100, 0x01040302},  {DType::QInt16, 0xFFFF00FF, 0x00010101},
      {DType::Int32, 0x0000FFFF, 0x00010001},   {DType::Float32, 0x3F800000, 0x40400000},
      {DType::Float16, 0x3C000000, 0x42004000},
  };
  uint32_t node = 0;
  for (auto const& [type, before, after] : cases) {
    // Each case uses two ids, an even one for the source and the odd one after it for the result.
    node += 2;
    ASSERT_EQ(graph.append_const_node(node, {4, type, {1, 1, 1, 4 / element_size(type)}, 0, 1}, &before, 4),
              0);
    // Adds 2 to each element in its own type. The codes 0, 1, 2 and 0xFF become 2, 3, 4 and 1, so
    // -1 wraps round; 0x00FF as QInt16 becomes 0x0101, with the carry inside the element. As
    // floats, 1.0 becomes 3.0.
    ASSERT_EQ(graph.fixup_axis_const_node(node, node + 1, 2), 0);
    ASSERT_EQ(def(node + 1).const_data_len(), 4);
    EXPECT_EQ(*static_cast<uint32_t const*>(def(node + 1).const_data_ptr()), after) << DType_name(type);
    EXPECT_EQ(def(node + 1).output.dtype, type);
  }
}

TEST_F(Construction, ChecksWhatItFixesUp) {
  add("In", 1, {}, {row, {4, DType::Int32, {2, 1, 1, 1}}});
  add("In", 2, {}, std::vector<OutputDef>{{4, DType::Int32, {2, 1, 1, 1}}});
  add("In", 3, {}, std::vector<OutputDef>{{2, DType::Int32, {1, 1}}});
  uint32_t const shape[] = {5, 6, 7, 8};
  // Axis 0 leaves nothing to do, so even the absent node 99 is accepted.
  EXPECT_EQ(graph.fixup_batch_axis(99, 0), 0);
  EXPECT_EQ(graph.fixup_batch_axis(1, 2), 0);
  EXPECT_EQ(graph.fixup_node_shape({1, 1}, shape, 4), 0);
  // Output 1 takes the new extents, while output 0 of the same node keeps row.
  EXPECT_TRUE(std::ranges::equal(def(out(1, 1)).output.dims(), shape));
  EXPECT_TRUE(pelk::compare_eq(def(1).output, row));

  Graph& g = graph;
  struct {
    std::function<GraphStatus()> call;
    char const* line;
  } const cases[] = {
      {[&] { return g.fixup_axis_const_node(1, 9, 4); },
       "3753:fixup_axis_const_node, invalid backfill amount 4"},
      {[&] { return g.fixup_axis_const_node(8, 9, 1); },
       "3759:fixup_axis_const_node, did not find axis node 8"},
      {[&] { return g.fixup_axis_const_node(2, 9, 1); },
       "3795:fixup_axis_const_node, invalid node 2 dtype 5 len 0"},
      {[&] { return g.fixup_batch_axis(1, 3); }, "3845:fixup_batch_axis, invalid batch axis 3"},
      {[&] { return g.fixup_batch_axis(8, 1); }, "3851:fixup_batch_axis, did not find node 8"},
      {[&] { return g.fixup_batch_axis(3, 1); }, "3857:fixup_batch_axis, incompatible node 3 of rank 2"},
      {[&] { return g.fixup_batch_axis(2, 1); }, "3862:fixup_batch_axis, incompatible node 2 of outer dim 2"},
      {[&] {
         return g.fixup_node_shape({1, 0}, shape, 3);
       },
       "3877:fixup_node_shape, rank 3 is not supported"},
      {[&] {
         // Node 2 has a single output. The line prints the whole id in decimal, with output 1 in
         // the upper 32 bits: 4294967296 + 2.
         return g.fixup_node_shape({2, 1}, shape, 4);
       },
       "3886:fixup_node_shape, did not find node 4294967298"},
      {[&] {
         return g.fixup_node_shape({3, 0}, shape, 4);
       },
       "3892:fixup_node_shape, incompatible node 3 of rank 2"},
      {[&] {
         return g.fixup_node_shape({1, 0}, nullptr, 4);
       },
       "3898:fixup_node_shape, invalid new_shape, dim 0 is null"},
  };
  // The status is 10 throughout, so the lines are what tells the cases apart.
  for (auto const& [call, line] : cases) expect_refusal(call, 10, {line});
}
