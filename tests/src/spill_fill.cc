/*
 * Checks ops that move blocks out of the fast memory and back, from the choice of what to move
 * down to the copying itself. Random block graphs get spills and fills, or a move within the fast
 * memory, then addresses, and are run to see whether ops still find the contents they expect. A
 * small table pins down where spills go, and a real network is computed before and after storing
 * it. Two tests deal with the words that tell a spill or fill what to copy. In the graph tests the
 * contents to expect are noted before ops are inserted, and addresses are given afterwards.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "src/spill_fill_ops.h"
#include "tests/support/block_graph.h"
#include "tests/support/network.h"
#include "tests/support/tensors.h"
#include "tests/support/toy_ops.h"

using cls::PlainFloat, cls::PlainFloat_TCM;

int test_into_tcm(PlainFloat_TCM& out, PlainFloat const& in) { return assign(out, in); }
int test_out_of_tcm(PlainFloat& out, PlainFloat_TCM const& in) { return assign(out, in); }
// One half of the input, where it lies.
int test_half(PlainFloat_TCM& out, PlainFloat_TCM const& in, PlainFloat const& which) {
  // The offset in the last dimension is zero or one whole output: with halves of 20000 values, a
  // second half starts at value 20000. Nothing is copied, so the output keeps the memory of the
  // input in use.
  return share_storage(out, in, {0, 0, 0, uint32_t(value(which)) * out.dim(3)}), 0;
}
// Places the output at the start of the input for either half. The third input isn't looked at.
int test_half_place(PlainFloat_TCM& out, PlainFloat_TCM const& in, PlainFloat const&) {
  return share_storage(out, in), 0;
}

namespace {

// Ops that write new blocks, ops that write into those of their inputs, and ops that only group some anew.
void add_random_ops(test::BlockGraph& g, std::mt19937& random) {
  std::vector<Tensor const*> tensors;
  // From 5 to 44 ops. The reach bounds how far back most inputs are taken from, so graphs differ
  // in how long their blocks stay live.
  uint32_t const steps = 5 + random() % 40, reach = 2 + random() % 20;
  while (g.run_list.size() < steps) {
    std::vector<Tensor const*> inputs;
    std::vector<void*> shared;
    for (uint32_t n = tensors.empty() ? 0 : random() % 4; n--;) {
      // Two draws in three stay within the reach, the third may go back 100 tensors. Both are cut
      // to the number there are, so the index below can't pass the front of the list.
      size_t const most = std::min<size_t>(tensors.size(), random() % 3 ? reach : 100);
      auto const& t = static_cast<LayoutTensor const&>(*tensors[tensors.size() - 1 - random() % most]);
      if (t.def().layout.storage == LayoutDef::blocked)
        for (void* block : std::span(t.blocktab_ptr(), t.blocktab_len()))
          if (random() % 3) shared.push_back(block);
      inputs.push_back(&t);
    }
    // Kinds 0 and 1 group blocks of inputs if there are any, kind 2 writes into such blocks and
    // new ones, and the rest write one or two tensors of new blocks. Without blocks to group,
    // kinds 0 and 1 do as the rest.
    uint32_t const kind = random() % 8, fresh = 1 + random() % 8;
    bool const groups = kind < 2 && !shared.empty();
    // An op that only groups carries null_exec. Of the others about one in ten is marked for_dma.
    test::BlockOp& o = g.add_op(inputs, groups          ? uint64_t(pelk::null_exec)
                                        : random() % 10 ? 0
                                                        : uint64_t(pelk::for_dma));
    if (groups || kind == 2)
      tensors.push_back(o.write_croutons(MemoryClass::TCM, shared.size() + (groups ? 0 : fresh), shared));
    else
      for (uint32_t n = 1 + random() % 2; n--;) tensors.push_back(o.write_croutons(MemoryClass::TCM, fresh));
  }
}

TEST(SpillFill, EveryOpFindsItsInputs) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  int spilled = 0;
  for (int i = 0; i < 3000; ++i) {
    test::BlockGraph g;
    add_random_ops(g, random);
    g.expect_contents();
    // From 30 to 100 percent of the peak. At the low end a single op may need more than that,
    // which is why status 14 below is an accepted end for a graph.
    uint32_t const size = g.most_live_bytes() / 10 * (3 + random() % 8);
    size_t const steps = g.run_list.size();
    g.set_tcm_size(size);
    if (GraphStatus const status = g.graph.insert_spill_fill()) {
      ASSERT_EQ(status, 14);
      continue;
    }
    // Counts graphs whose run list grew, not the ops that were added.
    spilled += g.run_list.size() > steps;
    ASSERT_LE(g.most_live_bytes(), size) << "graph " << i;
    // The remainders by 4, 2 and 3 vary the later steps independently: no sync pairs, pairs alone,
    // or pairs and a new schedule, each with and without the aperture, so twelve graphs in a row
    // cover the mixtures.
    if (i % 4) g.graph.make_dma_sync_pairs();
    // Peak use within the size doesn't mean that the blocks can be laid out in it. While status 14
    // comes back, the room grows by a quarter and the allocation is tried again.
    for (uint32_t room = size; g.allocator.allocate_tcm_blocks(g.run_list, i % 2) == 14;)
      g.set_tcm_size(room += room / 4);  // so that it is cramped, but no more
    if (i % 4 > 1) g.graph.schedule_for_perf();
    ASSERT_EQ(g.allocator.allocate_physical(g.run_list), 0);
    g.graph.aperture_open = i % 3 == 0;  // so that data moves compressed
    ASSERT_EQ(g.run(), 0) << "graph " << i;
  }
  EXPECT_GT(spilled, 1000);
}

TEST(SpillFill, StaysWithinBudget) {
  // A unit is 2048 bytes, and the budget is a share of the units. With 10 units and 0.8, 8 may be
  // used: the third op would make it 10, so the first tensor leaves before it and comes back for
  // the last op. With 0.75 the second op is too much already, and the spill moves ahead of it.
  struct {
    uint32_t units;
    double budget;
    uint64_t flags;
    GraphStatus fits, status;
    std::string ops;  // in the end, with S for a spill and F for a fill
  } const cases[] = {
      {10, 1, 0, 0, 0, "0123"},  // 4, 8, 10 and 6 units are in use
      {10, 0.8, 0, 0, 0, "01S2F3"},
      {10, 0.75, 0, 0, 0, "0S12F3"},
      {5, 1, 0, 13, 14, "0S12F3"},             // the last step needs 6 units itself
      {10, 0.8, pelk::for_dma, 0, 0, "0123"},  // such blocks stay,
      {9, 0.8, pelk::move_early, 0, 14, "0123"},
  };
  // The run list is compared in the failing cases too, so what a graph looks like after status 14
  // is part of the expectation.
  for (auto const& [units, budget, flags, fits, status, ops] : cases) {
    test::BlockGraph g;
    // Only the op that writes this tensor gets the flags of the case. It is the one worth
    // spilling, since it is read by the last op alone and waits through two others.
    auto const* const a = g.add_op({}, flags).write_croutons(MemoryClass::TCM, 4);
    auto const* const b = g.add_op().write(MemoryClass::TCM, 4 * 2048 - 100);
    auto const* const c = g.add_op({b}).write_croutons(MemoryClass::TCM, 2);
    g.add_op({a, c});
    g.set_tcm_size(units * 2048);
    g.graph.options.sched_threshold_ratio = budget;
    EXPECT_EQ(g.graph.check_op_tcm_size(), fits);
    EXPECT_EQ(g.graph.insert_spill_fill(), status);
    std::string found;
    for (Op const* const op : g.run_list) {
      uint64_t const kind = op->get_flag_word();
      // Ids start at 1 here, so the four original ops show as the digits 0 to 3.
      found += kind & pelk::is_spill ? 'S' : kind & pelk::is_fill ? 'F' : char('0' + op->id() - 1);
    }
    EXPECT_EQ(found, ops) << units << " " << budget;
  }
}

// In a graph that goes through all of preparation behind it, and that is stored and read.
TEST(SpillFill, NetworkComputesTheSame) {
  toy_ops();
  op<test_into_tcm>("TestIntoTcm");
  op<test_out_of_tcm>("TestOutOfTcm");
  op<toy_add_impl<PlainFloat_TCM>>("TestAddInTcm");
  inplace<test_half, test_half_place>("TestHalf");

  test::Network n;
  constexpr uint32_t size = 40000;  // of which six fit
  std::vector<uint32_t> parts;
  for (float const x : {1, 2, 4, 8, 16, 32, 64, 128}) {
    std::vector<float> values(size, x);
    // The first two parts differ in their halves: 1000 and 1, then 2000 and 2. A half read from
    // the wrong place changes the sum.
    if (x < 4) std::fill_n(values.begin(), size / 2, 1000 * x);
    parts.push_back(n.node("TestIntoTcm", {n.constant(values)}));
  }
  auto const half = [&](uint32_t of, float which) {
    return n.node("TestHalf", {of, n.constant({which})}, {n.floats(size / 2)});
  };
  // Both halves of a part stay in its memory while others come and go. One alone can go itself.
  uint32_t const first = half(parts[0], 0), second = half(parts[0], 1), lone = half(parts[1], 1);
  uint32_t sum = parts.back();
  // Adds parts 6 down to 2 to part 7, which is 128 + 64 + 32 + 16 + 8 + 4 = 252. With the lone
  // half it is 254, and with both halves of the first part, 1000 + 1, it ends at 1255.
  for (uint32_t i = 7; i-- > 2;) sum = n.node("TestAddInTcm", {sum, parts[i]});
  sum = n.node("TestAddInTcm", {half(sum, 1), lone});
  uint32_t const both = n.node("TestAddInTcm", {first, second});
  n.node("TestOutOfTcm", {n.node("TestAddInTcm", {both, sum})});

  n.make_ops();
  size_t const steps = n.graph.run_list.size();
  // Spill insertion needs the size of the pool, not its address, so it gets a null pointer here.
  // Real memory follows once the run list is final.
  n.graph.allocator->set_tcm_pool(nullptr, 1 << 20);
  ASSERT_EQ(n.graph.insert_spill_fill(), 0);
  EXPECT_GT(n.graph.run_list.size(), steps);
  n.graph.make_dma_sync_pairs();
  ASSERT_EQ(n.give_memory(), 0);
  auto const expect_result = [](Graph& g) {
    ASSERT_EQ(g.do_execute(), 0);
    std::vector<float> const values = test::all_values(*g.run_list.back()->get_input_output(0, false));
    EXPECT_EQ(std::ranges::count(values, 1000 + 255), size / 2) << values[0];
  };
  expect_result(n.graph);
  // Stored after a run and read into a second graph, which must be prepared at once and give the
  // same result without going through preparation.
  std::vector<std::byte> const stored = n.graph.stored();
  pelk::Deserializer d(stored.data(), stored.size());
  Graph read(2, d, true);
  ASSERT_EQ(read.state(), Graph::prepared);
  expect_result(read);
}

// ---- Control records

using Words = std::vector<uint32_t>;

TEST(ControlRecord, Words) {
  // The first tensor has no blocks to move and leaves no entry, so two are counted and the entries
  // name tensors 1 and 2. The third word is the room for all data: four blocks of 2048 bytes, and
  // 300 bytes that count as 512, 8704 together.
  pelk::MovedBlocks const tensors[] = {{2048, {}}, {2048, {0, 1, 2, 5}}, {300, {0}}};
  EXPECT_EQ(pelk::spillfill_build_dma_record(tensors),
            (Words{0xBF61D093, 2, 8192 + 512,                                               //
                   1,          0, 2048,       4, 3, 0x80000000, 3,          5, 0x7FFFFFFF,  //
                   2,          0, 300,        1, 1, 0,          0x7FFFFFFF,                 //
                   0x91A44AD4}));
}

// Copies what the record names into a buffer, and from there into equal tensors. Each block has memory of its
// own, so that the address sanitizer sees what happens beside it.
TEST(ControlRecord, IsReadWithCare) {
  test::Tensors t;
  auto const make = [&] {
    // Six blocks of 2048 bytes, of which the record names 0, 1, 2 and 5, and one flat tensor of
    // 300 bytes.
    return std::array<LayoutTensor*, 2>{&t.make<cls::QUint8Crouton_TCM>({1, 8, 8, 32 * 6}),
                                        &t.make<cls::QuantUint8_TCM>({1, 1, 1, 300})};
  };
  auto const from = make(), to = make();
  auto const owned = [](LayoutTensor& x) { return TensorPtr(&x, pelk::DeleterWithDisable<Tensor>(true)); };
  Words const good = pelk::spillfill_build_dma_record({{{2048, {0, 1, 2, 5}}, {300, {0}}}});
  auto& record = t.make<cls::Int32>({1, 1, 1, uint32_t(good.size())});
  auto& buffer = t.make<cls::Int32>({1, 1, 1, good[2] / 4});
  std::unique_ptr<void, void (*)(void*)> const memory(std::aligned_alloc(256, good[2]), std::free);
  buffer.set_raw_data_despite_danger(memory.get());
  std::vector<TensorPtr> spilled, filled;
  spilled.push_back(owned(buffer));
  for (LayoutTensor* const x : to) filled.push_back(owned(*x));
  SpillOp const spill(t.graph, 1, {{&record, from[0], from[1]}, std::move(spilled)});
  FillOp const fill(t.graph, 2, {{&record, &buffer}, std::move(filled)});
  // Spill and fill read the same record tensor, so overwriting its words changes both. They have
  // to judge it alike, whether they accept it or not.
  auto const run = [&](Words const& words) {
    std::copy(words.begin(), words.end(), static_cast<uint32_t*>(record.raw_data()));
    GraphStatus const out = spill.execute(), in = fill.execute();
    EXPECT_EQ(out, in);
    return out;
  };

  ASSERT_EQ(run(good), 0);
  EXPECT_EQ(t.graph.dma.next_id(), 10) << "one for each block, as none of them are neighbours";
  // Blocks 3 and 4 aren't in the record, so they must still differ from their source after the
  // copy.
  for (uint32_t i = 0; i < 6; ++i)
    EXPECT_EQ(std::memcmp(from[0]->blocktab_ptr()[i], to[0]->blocktab_ptr()[i], 2048) == 0, i < 3 || i == 5);
  EXPECT_EQ(from[1]->compare(*to[1]), 0);

  std::mt19937 random(1);
  testing::internal::CaptureStdout();
  int accepted = 0;
  for (int i = 0; i < 30000; ++i) {
    Words bad = good;
    // Changes up to three words. The shift by a random amount makes small numbers as likely as
    // large ones, and small ones are more apt to pass as counts or indices.
    for (int n = 1 + random() % 3; n--;) bad[random() % bad.size()] = random() >> random() % 32;
    GraphStatus const status = run(bad);
    ASSERT_TRUE(status == 0 || status == 255);
    accepted += status == 0;
  }
  testing::internal::GetCapturedStdout();
  // Some changed records have to be accepted, or the loop would only show that refusing works and
  // never that a changed copy stays within its blocks.
  EXPECT_GT(accepted, 100);
  // The refused records leave nothing behind in the two ops: the good one still works.
  EXPECT_EQ(run(good), 0);
  // Block 1 is named by the record, so its absence has to be noticed when the op runs.
  from[0]->blocktab_ptr()[1] = to[0]->blocktab_ptr()[1] = pelk::absent_block;
  EXPECT_EQ(run(good), 255);
}

// ---- Moves within the fast memory

TEST(TcmMove, LaterOpsFindTheirInputs) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    test::BlockGraph g;
    add_random_ops(g, random);
    g.expect_contents();
    size_t const position = random() % g.run_list.size();
    // Collects what is written up to the position and read behind it. Only these tensors must be
    // told of a move. At the last position there are none, and the insertion still has to succeed.
    std::set<Tensor const*> made, live;
    for (size_t step = 0; step < g.run_list.size(); ++step) {
      for (Tensor const* const t : g.op(step).inputs)
        if (step > position && made.contains(t)) live.insert(t);
      for (TensorPtr const& t : g.op(step).outputs)
        if (step <= position) made.insert(t.get());
    }
    std::vector<Tensor const*> const tensors(live.begin(), live.end());
    pelk::BlockSet all, moving;
    for (Tensor const* const t : tensors) t->get_memory_blocks(all);
    // About half of the blocks move. Tensors may share some, and the set gives each block one
    // decision for all of them.
    all.each([&](void* block, auto) {
      if (random() % 2) moving.insert(block);
    });
    ASSERT_EQ(g.graph.insert_tcm_move_op(1, tensors, moving, position), 0);
    g.set_tcm_size(64 << 20);
    ASSERT_EQ(g.allocator.allocate_tcm_blocks(g.run_list, false), 0);
    ASSERT_EQ(g.allocator.allocate_physical(g.run_list), 0);
    ASSERT_EQ(g.run(), 0) << "graph " << i;
  }
}

}  // namespace
