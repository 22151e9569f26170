/*
 * Exercises the graph of definitions: inserting nodes, following aliases, sharing constants,
 * redirecting consumers and keeping memos. A test builds a few nodes with the helpers of its
 * fixture, calls the graph, and compares node ids, input lists and consumer sets. Inputs and
 * consumers describe the same edges from both ends, so the test of remap_id looks at both. Ids in
 * the expected lines are hexadecimal, so node 10 appears as A.
 */
#include <random>

#include "tests/support/definitions.h"

using DefinitionTables = test::Definitions;

TEST_F(DefinitionTables, TakeInputsThatComeLaterOnlyUnderConstruction) {
  add("Add", 2, {{1, 0}, {1, 0}});
  EXPECT_EQ(graph.find({1}), nullptr);
  add("In", 1, {});
  // Node 2 reads node 1 twice but is one consumer, and it is known although it came before node 1.
  EXPECT_EQ(consumers_of(1), Ids{2});

  graph.set_state(Graph::preparing);
  auto node = std::make_unique<OpDef>(graph, OpRef{3}, def(2).name, std::vector<OpRef>{{10}, {1}}, &row);
  expect_refusal([&] { return graph.op_node_insert(std::move(node)); }, 255,
                 {"3979:tried to add hanging ref A to 3"});
  // Node 3 is listed although its insert returned 255.
  EXPECT_EQ(nodes(), (Ids{1, 2, 3}));
  EXPECT_THROW(forge("A", 0, {}), std::runtime_error);
  EXPECT_THROW(forge("A", 1, {}), std::runtime_error);
  EXPECT_THROW(graph.num_consumers_of({10}), std::out_of_range);
  expect_refusal([&] { return graph.internal_const_node({1}, row, nullptr, 0); }, 9,
                 {"4012:id 1 already in graph"});
}

TEST_F(DefinitionTables, FollowAliasesToAnEnd) {
  for (uint64_t id = 1; id <= 200; ++id) graph.add_alias({id}, {id + 1});
  // From 2 to 201 there are 199 steps, which real_id still walks; from 1 there are 200, and it
  // gives up.
  EXPECT_EQ(graph.real_id({2}).id, 201);
  EXPECT_THROW(graph.real_id({1}), std::runtime_error);
}

TEST_F(DefinitionTables, MakeEqualScalarsOnce) {
  add("In", 5, {});
  OpDef const& ref = def(5);
  OpRef const seven = graph.gen_Const_scalar_int32(ref, 7);
  // The id is made from the value: 7 here, and the bits of 7.0f, 0x40E00000, below. 4098 and 4097
  // keep the two types apart.
  EXPECT_EQ(seven.id, out(4098, 7));
  EXPECT_EQ(graph.gen_Const_scalar_int32(ref, 7), seven);
  EXPECT_EQ(graph.gen_Const_scalar_float(ref, 7).id, out(4097, 0x40E00000));

  graph.delete_opdef_if_no_refs(seven);  // one that is about to go cannot serve
  // While the first 7 is on its way out, the new one gets the number 4112 beside the id of ref;
  // the table after it gets 4113.
  EXPECT_EQ(graph.gen_Const_scalar_int32(ref, 7).id, out(4112, 5));

  int32_t const values[] = {1, 2, 3, 4, 5, 6, 7, 8};
  OpRef const table = graph.gen_Const_int32_vec4(ref, values);
  EXPECT_EQ(table.id, out(4113, 5));
  EXPECT_TRUE(pelk::compare_eq(def(table.id).output, {4, DType::Int32, {1, 1, 4, 2}}));
  EXPECT_EQ(std::memcmp(def(table.id).const_data_ptr(), values, sizeof values), 0);
}

TEST_F(DefinitionTables, TellShapesOfOneHashApart) {
  add("In", 5, {});
  // One more in the first extent adds as much to the hash as 16789795 in the second.
  auto const shape = [&](uint32_t i) { return graph.gen_Shape(def(5), std::array{i, 0 - i * 16789795}).id; };
  // The hash starts with 11111111 and is multiplied by 16789795 before an extent is added. For {i,
  // -i * 16789795} the two additions cancel in 32 bits, so the four shapes share this value. Three
  // of them find a place under it, the fourth gets a number beside node 5.
  uint32_t const hash = 11111111u * 16789795u * 16789795u;
  Ids const made = {shape(0), shape(1), shape(2), shape(3)};
  EXPECT_EQ(made, (Ids{out(4099, hash), out(4100, hash), out(4101, hash), out(4112, 5)}));
  for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(shape(i), made[i]);
}

TEST_F(DefinitionTables, ShareNoConstantThatIsDead) {
  constant(1, {1, 2});
  graph.delete_opdef_if_no_refs({1});
  constant(2, {1, 2});
  // Deletion takes two steps: node 1 was given up above and leaves here, so 3 can merge only with
  // 2.
  ASSERT_EQ(graph.collect_deletable_nodes(), 0);
  constant(3, {1, 2});
  EXPECT_EQ(nodes(), Ids{2});

  graph.delete_opdef_if_no_refs({2});
  ASSERT_EQ(graph.collect_deletable_nodes(), 0);
  EXPECT_EQ(graph.constants.size(), 0);
}

TEST_F(DefinitionTables, RedirectConsumers) {
  for (uint32_t const id : {1, 2, 3, 4}) add("In", id, {});
  sink(11, {{1, 0}, {2, 0}, {1, 0}});
  sink(12, {{2, 0}});
  sink(13, {{3, 0}});

  EXPECT_EQ(graph.remap_id({1}, {1}), 0);
  EXPECT_EQ(graph.remap_id({4}, {1}), 0);        // nobody reads it
  EXPECT_EQ(graph.remap_id({3}, {4}, true), 1);  // nor here, where it would have to give way
  EXPECT_TRUE(graph.aliases.empty());

  EXPECT_EQ(graph.remap_id({1}, {3}), 0);
  EXPECT_EQ(inputs_of(11), (Ids{3, 2, 3}));
  // With true, remap_id may turn the direction round, and the result 1 says that it did. Here 3
  // gives way to 2, so 1, which led to 3, now ends at 2.
  EXPECT_EQ(graph.remap_id({2}, {3}, true), 1);
  EXPECT_EQ(inputs_of(11), (Ids{2, 2, 2}));
  EXPECT_EQ(consumers_of(2), (Ids{11, 12, 13}));
  EXPECT_EQ(consumers_of(3), Ids{});
  EXPECT_EQ(graph.real_id({1}).id, 2);

  for (uint64_t const id : {4, 0xBAD}) forge_consumers(2).insert(id);  // no reader, and no node
  // The two forged consumers are reported and passed over, while the real readers 11, 12 and 13
  // still move and the status stays 0.
  expect_refusal([&] { return graph.remap_id({2}, {1}); }, 0,
                 {"4094:node bad not found in remap_id", "4135:failed to find 2 refs in remap_id(2,1)"});
  EXPECT_EQ(consumers_of(1), (Ids{11, 12, 13}));
}

TEST_F(DefinitionTables, RedirectTheInputsOfAWideNode) {
  constexpr uint32_t sources = 300, wide = 1000;
  std::mt19937 random(1);
  auto const any = [&] { return uint32_t(1 + random() % sources); };
  for (uint32_t id = 1; id <= sources; ++id) add("In", id, {});
  Inputs inputs(1000);
  for (InputDef& input : inputs) input = {any(), 0};
  sink(wide, inputs);
  Ids expected = inputs_of(wide);
  for (int i = 0; i < 500; ++i) {
    uint64_t const from = any(), to = any();
    graph.remap_id({from}, {to});
    // The model is a plain replace on a copy of the inputs. It also covers from equal to to, and
    // sources that have lost their readers.
    std::ranges::replace(expected, from, to);
    ASSERT_EQ(inputs_of(wide), expected);
  }
}

namespace {

struct Fleeting : OpDefMemoBase {};
// Returning true from on_remap keeps the memo; Fleeting, with the inherited answer, is dropped.
struct Lasting : OpDefMemoBase {
  OpRef told;
  bool on_remap(OpRef, OpRef to) override {
    told = to;
    return true;
  }
};

}  // namespace

TEST_F(DefinitionTables, KeepMemosWhileTheyHold) {
  add("In", 1, {});
  add("In", 2, {});
  sink(3, {{1, 0}});
  graph.add_memo({3}, std::make_unique<Lasting>());
  graph.add_memo({3}, std::make_unique<Fleeting>());
  // There is no node 9, so this memo is not kept.
  graph.add_memo({9}, std::make_unique<Lasting>());
  EXPECT_TRUE(graph.find_memo<Fleeting>({3}));
  EXPECT_FALSE(graph.find_memo<Lasting>({9}));

  // Node 3 reads node 1, so its memos are asked when 1 gives way to 2.
  graph.remap_id({1}, {2});
  EXPECT_FALSE(graph.find_memo<Fleeting>({3}));
  Lasting* const memo = graph.find_memo<Lasting>({3});
  ASSERT_TRUE(memo);
  EXPECT_EQ(memo->told.id, 2);
  graph.remove_memo({3}, memo);
  EXPECT_FALSE(graph.find_memo<Lasting>({3}));
}
