/*
 * Replaces ops that compute nothing by dummies that merely hold the outputs, then checks where
 * these stand in the run list and how they are stored. The graph's op map owns the ops, while the
 * run list and the list of null ops hold bare pointers into it. The conversion moves the needed
 * ones from the second list into the first and deletes the rest; the storage test then writes the
 * resulting run list and reads it back in the same order.
 */
#include <gtest/gtest.h>

#include "tests/support/ops.h"
#include "tests/support/toy_ops.h"

using cls::PlainFloat;

// The body is beside the point: the signature supplies the number of outputs, here two from one
// input.
int null_pair(PlainFloat&, PlainFloat&, PlainFloat const&) { return 0; }
int null_triple(PlainFloat&, PlainFloat&, PlainFloat&, PlainFloat const&) { return 0; }

namespace {

void null_ops() {
  op<null_pair>("NullPair", FREE, null_exec);
  op<null_triple>("NullTriple", FREE, null_exec);
}

class DummyOps : public test::Ops, public testing::Test {
 protected:
  DummyOps() {
    toy_ops();
    test::register_once<null_ops>();
  }
  Op* add(std::string const& name, std::vector<Tensor const*> in, size_t outputs = 1) {
    OpPtr made = make_op(name, std::move(in), std::vector<OutputDef>(outputs, image));
    // The map owns the op, so the returned pointer lasts no longer than its entry.
    return (graph.op_map[made->id()] = std::move(made)).get();
  }
  static Tensor const* out(Op* op, uint32_t i = 0) { return op->get_input_output(i, false); }
  std::vector<uint64_t> ids(std::vector<Op*> const& ops) {
    std::vector<uint64_t> all;
    for (Op* op : ops) all.push_back(op->id());
    return all;
  }

  OutputDef const image = {4, DType::Float32, {1, 1, 2, 3}};
  Tensor const& a = make<PlainFloat>({1, 1, 2, 3});
};

}  // namespace

TEST_F(DummyOps, StandWhereTheirOutputsAreNeeded) {
  Op *const x = add("ToyNegate", {&a}), *const y = add("ToyNegate", {&a});
  // Nobody reads the second ToySame, so it must vanish instead of becoming a dummy.
  Op *const same = add("ToySame", {out(x)}), *const unread = add("ToySame", {out(x)});
  Op *const p = add("NullTriple", {out(y)}, 3), *const q = add("NullTriple", {out(x)}, 3);
  // A null op that reads another null op: p has to stand before r, although both are needed by sum
  // alone.
  Op* const r = add("NullTriple", {out(p, 2)}, 3);
  Op* const sum = add("ToySum", {out(p, 1), out(r), out(same), out(q, 2)});
  Op* const last = add("ToyNegate", {out(same)});
  // Taken before the conversion, which deletes or replaces the ops behind these pointers.
  uint64_t const unread_id = unread->id(), same_id = same->id();
  Tensor const* const taken = out(same);

  std::vector<Op*> run_list = {x, y, sum, last}, null_ops = {same, unread, p, q, r};
  // The four dummies come after x and y, which they read, and before sum, their first reader. The
  // one for same is also read by last but stands in the list once.
  std::vector<uint64_t> const expected = ids({x, y, same, q, p, r, sum, last});
  EXPECT_EQ(graph.process_null_ops_to_dummy(run_list, null_ops), 0);
  EXPECT_EQ(ids(run_list), expected);
  EXPECT_FALSE(graph.op_map.contains(unread_id));

  Op const& dummy = *graph.op_map.at(same_id);
  EXPECT_EQ(dummy.num_inputs_outputs().inputs, 0);
  // The dummy takes over the very same tensor, so the pointers that sum and last already hold stay
  // good.
  EXPECT_EQ(dummy.get_input_output(0, false), taken);
  // An index beyond the last output gives null.
  EXPECT_EQ(dummy.get_input_output(1, false), nullptr);
  EXPECT_EQ(dummy.compile().run, pelk::Executable::no_op_function);
}

TEST_F(DummyOps, AreStoredWithTheirOutputs) {
  Op *const one = add("ToySame", {&a}), *const two = add("NullPair", {&a}, 2);
  std::vector<Op*> run_list = {add("ToySum", {out(one), out(two, 1)})}, null_ops = {one, two};
  graph.process_null_ops_to_dummy(run_list, null_ops);
  // One output and two outputs lead to different classes, so the test stores one of each.
  EXPECT_STREQ(run_list[0]->true_name(), "N4pelk11DummyOpBaseE");
  EXPECT_STREQ(run_list[1]->true_name(), "N4pelk7DummyOpILj2EEE");

  std::vector<uint32_t> words(1000);
  pelk::Serializer s(words.data(), words.size() * 4, &memory);
  for (Op const* const op : run_list) op->serialize(s);
  // References between ops are completed only after the last op has been written, and likewise
  // after the last one has been read.
  s.finish_refs();
  pelk::Deserializer d(words.data(), s.total_bytes(), &graph);
  d.allocator = &memory;
  // Declarators are initialised from left to right, so the ops are read in the order in which they
  // were written.
  OpPtr const first = d.deserialize_op(graph), second = d.deserialize_op(graph),
              sum = d.deserialize_op(graph);
  d.finish_refs();
  EXPECT_EQ(d.remaining(), 0);
  // The inputs of the sum must point into the dummies just read, not into the originals.
  EXPECT_EQ(sum->get_input_output(0, true), out(first.get()));
  EXPECT_EQ(sum->get_input_output(1, true), out(second.get(), 1));
}
