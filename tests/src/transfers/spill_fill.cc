/*
 * Checks how a graph whose tensors outgrow the fast memory gets ops that copy blocks out and back,
 * and how such ops follow their control records. The block graphs first note what each input
 * should hold, then go through spilling or moving, planning and placing, and when run their ops
 * compare what they find with those notes. The notes must therefore be taken before any op is
 * inserted. Two tests send real arithmetic through a client instead, with a result that can be
 * worked out by hand. The record tests overwrite words of a good record and expect a status, not a
 * stray copy.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "include/spillfill_types.h"
#include "platform/testing.h"
#include "src/transfers/block_moves.h"
#include "src/transfers/spill_fill_ops.h"
#include "tests/support/block_graph.h"
#include "tests/support/client.h"
#include "tests/support/silence.h"
#include "tests/support/tensors.h"
#include "tests/support/toy_ops.h"
#include "tests/support/words.h"

using cls::PlainFloat, cls::PlainFloat_TCM;

int test_into_tcm(PlainFloat_TCM& out, PlainFloat const& in) { return assign_repeated(out, in); }
int test_out_of_tcm(PlainFloat& out, PlainFloat_TCM const& in) { return assign_repeated(out, in); }
// One half of the input, where it lies.
int test_half(PlainFloat_TCM& out, PlainFloat_TCM const& in, PlainFloat const& which) {
  // The offset counts in elements of the last dimension, so with an output of 16384, which = 0
  // starts at element 0 and which = 1 at element 16384. Nothing is copied, so the output keeps the
  // storage of its input in use.
  share_storage(out, in, {0, 0, 0, uint32_t(value(which)) * out.dim(3)});
  return 0;
}
// The counterpart of test_half for its registration as an in-place op. It takes the storage from
// its start and ignores which half is asked for; test_half applies the offset.
int test_half_place(PlainFloat_TCM& out, PlainFloat_TCM const& in, PlainFloat const&) {
  share_storage(out, in);
  return 0;
}

namespace {

void ops_in_tcm() {
  op<test_into_tcm>("TestIntoTcm");
  op<test_out_of_tcm>("TestOutOfTcm");
  op<toy_add_impl<PlainFloat_TCM>>("TestAddInTcm");
  inplace<test_half, test_half_place>("TestHalf");
}

// Ops that write new blocks, ops that write into those of their inputs, and ops that only group some anew.
void add_random_ops(test::BlockGraph& g, std::mt19937& random) {
  // Holds all outputs so far in the order of their making, so that inputs can be picked by how
  // recent they are.
  std::vector<Tensor const*> tensors;
  // Between 5 and 44 steps, and a reach of 2 to 21 tensors. A short reach gives brief lives, a
  // long one keeps many blocks alive at once.
  uint32_t const steps = 5 + random() % 40, reach = 2 + random() % 20;
  while (g.run_list.size() < steps) {
    std::vector<Tensor const*> inputs;
    std::vector<void*> shared;
    for (uint32_t n = tensors.empty() ? 0 : random() % 4; n--;) {
      // Two times out of three the input comes from the last few tensors, else from the last 100,
      // so that some blocks are needed again after a long pause. The same tensor may be picked
      // twice.
      size_t const most = std::min<size_t>(tensors.size(), random() % 3 ? reach : 100);
      auto const& t = static_cast<LayoutTensor const&>(*tensors[tensors.size() - 1 - random() % most]);
      // Flat tensors are read but lend no blocks; of a blocked one, about two thirds of the blocks
      // are offered for sharing.
      if (t.def().layout.storage == LayoutDef::blocked)
        for (void* block : std::span(t.blocktab_ptr(), t.blocktab_len()))
          if (random() % 3) shared.push_back(block);
      inputs.push_back(&t);
    }
    uint32_t const kind = random() % 8, fresh = 1 + random() % 8;
    // Grouping needs blocks to group. With none to share, kinds 0 and 1 fall through to the last
    // branch and write new croutons.
    bool const groups = kind < 2 && !shared.empty();
    // Eight of the ten entries are zero, so about one in five of the ops that write carries a DMA
    // flag.
    uint64_t const flags[10] = {pelk::for_dma, pelk::uses_dma};
    // An op that groups gets null_exec and leaves its blocks untouched, so the contents expected
    // in them stay those of the earlier writer.
    test::BlockOp& o = g.add_op(inputs, groups ? pelk::null_exec : flags[random() % 10]);
    // When grouping, the count equals the shared blocks and nothing new is made. Kind 2 adds fresh
    // blocks behind the shared ones and overwrites both, so later readers of the shared ones must
    // find the new contents.
    if (groups || kind == 2)
      tensors.push_back(o.write_croutons(MemoryClass::TCM, shared.size() + (groups ? 0 : fresh), shared));
    else if (kind == 3)
      tensors.push_back(o.write(MemoryClass::TCM, 4 + random() % 16000));
    else
      for (uint32_t n = 1 + random() % 2; n--;) tensors.push_back(o.write_croutons(MemoryClass::TCM, fresh));
  }
}

// The ops by their first places, with S for a spill and F for a fill.
std::string order_of(test::BlockGraph const& g) {
  std::string order;
  for (Op const* const op : g.run_list) {
    uint64_t const kind = op->get_flag_word();
    // Ids start at 1, so the first op shows as 0. One digit is enough for the small graphs here,
    // up to id 10.
    order += kind & pelk::is_spill ? 'S' : kind & pelk::is_fill ? 'F' : char('0' + op->id() - 1);
  }
  return order;
}

TEST(SpillFill, EveryOpFindsItsInputs) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  int spilled = 0;
  for (int i = 0; i < 5000; ++i) {
    test::BlockGraph g;
    add_random_ops(g, random);
    // Must come before the spilling: it walks the run list as it stands and treats every entry as
    // a BlockOp, which inserted ops are not.
    g.expect_contents();
    // From three tenths of the peak up to all of it. A peak of 20480 bytes gives 6144 to 20480.
    uint32_t const size = g.most_live_bytes() / 10 * (3 + random() % 8);
    size_t const steps = g.run_list.size();
    g.set_tcm_size(size);
    // Some budgets can't be met, as when one op alone needs more. Then 14 is the only status
    // allowed, and the graph is dropped, since it may already hold some of the new ops.
    if (GraphStatus const status = g.graph.insert_spill_fill()) {
      ASSERT_EQ(status, 14);
      continue;
    }
    spilled += g.run_list.size() > steps;
    ASSERT_LE(g.most_live_bytes(), size) << "graph " << i;
    // 0 leaves the graph as spilled, 1 pairs the DMA ops, and 2 also reorders the ops once they
    // have been planned.
    uint32_t const further_passes = random() % 3;
    if (further_passes > 0) g.graph.make_dma_sync_pairs();
    // Live bytes within the size don't promise a plan, since free room may lie in pieces. The four
    // planners take turns, and on 14 the memory grows by a quarter until the plan succeeds.
    for (uint32_t room = size; test::planners[i % 4].plan(g.allocator, g.run_list) == 14;)
      g.set_tcm_size(room += room / 4);  // so that it is cramped, but no more
    if (further_passes > 1) g.graph.schedule_for_perf();
    ASSERT_EQ(g.allocator.allocate_physical(g.run_list), 0);
    // Lives are taken from the present run list, so this also catches a reordering that makes two
    // blocks overlap in time after they were given the same bytes.
    ASSERT_TRUE(g.places_are_sound()) << "graph " << i;
    g.graph.aperture_open = i % 3 == 0;  // so that data moves compressed
    ASSERT_EQ(g.run(), 0) << "graph " << i;
  }
  // Keeps the test from passing on graphs that were refused or had room enough.
  EXPECT_GT(spilled, 2000);
}

TEST(SpillFill, StaysWithinBudget) {
  // Units are blocks of 2048 bytes. With 10 units and a ratio of 0.8 the limit is 8, which op 2
  // exceeds with 10, so the first tensor leaves just before it. At 0.75 the limit is 7.5, which op
  // 1 exceeds with 8, so it leaves one step earlier. Blocks that must stay may exceed the ratio,
  // as 10 units still fit in 10, but not the memory itself, as with 9.
  struct {
    uint32_t units;
    double budget;
    uint64_t flags;
    // What check_op_tcm_size and insert_spill_fill return. The first looks at single ops, so it
    // can be 0 where the second is 14.
    GraphStatus fits, status;
    std::string ops;  // in the end
  } const cases[] = {
      {10, 1, 0, 0, 0, "0123"},  // 4, 8, 10 and 6 units are in use
      {10, 0.8, 0, 0, 0, "01S2F3"},
      {10, 0.75, 0, 0, 0, "0S12F3"},
      {5, 1, 0, 13, 14, "0S12F3"},             // the last step needs 6 units itself
      {10, 0.8, pelk::for_dma, 0, 0, "0123"},  // such blocks stay,
      {9, 0.8, pelk::move_early, 0, 14, "0123"},
  };
  for (auto const& [units, budget, flags, fits, status, ops] : cases) {
    test::BlockGraph g;
    auto const* const a = g.add_op({}, flags).write_croutons(MemoryClass::TCM, 4);
    // 8092 bytes, which still take up 4 whole units.
    auto const* const b = g.add_op().write(MemoryClass::TCM, 4 * 2048 - 100);
    auto const* const c = g.add_op({b}).write_croutons(MemoryClass::TCM, 2);
    g.add_op({a, c});
    g.set_tcm_size(units * 2048);
    g.graph.options.sched_threshold_ratio = budget;
    EXPECT_EQ(g.graph.check_op_tcm_size(), fits);
    EXPECT_EQ(g.graph.insert_spill_fill(), status);
    EXPECT_EQ(order_of(g), ops) << units << " " << budget;
  }
}

// What a plan doesn't name keeps to its budget all the same. Without one, it stays as long as there is room.
TEST(SpillFill, BlocksOutsideThePlanLeaveToo) {
  // The three tensors need 4 + 4 + 2 = 10 units at op 2. A budget of 8 sends the first one away
  // until op 3 reads it; 0 stands for no budget, and 10 units just fit.
  for (auto const& [units, ops] : {std::pair(8u, "01S2F3"), std::pair(0u, "0123")}) {
    test::BlockGraph g;
    auto const* const a = g.add_op().write_croutons(MemoryClass::TCM, 4);
    auto const* const b = g.add_op().write_croutons(MemoryClass::TCM, 4);
    // The inner op is made before the outer one, as it is part of its argument, so they are ops 2
    // and 3.
    g.add_op({a, g.add_op({b}).write_croutons(MemoryClass::TCM, 2)});
    g.set_tcm_size(10 * 2048);
    EXPECT_EQ(pelk::insert_planned_spills(g.graph, {units * 2048, {}}), 0);
    EXPECT_EQ(order_of(g), ops);
  }
}

// What is needed last goes first, and only as much as has to.
TEST(SpillFill, EachGroupHasItsPair) {
  // Op 3 writes 7 units while 3 + 2 wait for their readers. With 9 units it is enough that the 3
  // leave, as 2 + 7 = 9. With 7 both must leave, and each comes back right before its own reader.
  for (auto const& [units, ops] : {std::pair(9, "012S34F5"), std::pair(7, "012SS3F4F5")}) {
    test::BlockGraph g;
    auto const* const later = g.add_op().write_croutons(MemoryClass::TCM, 3);
    auto const* const sooner = g.add_op().write_croutons(MemoryClass::TCM, 2);
    g.add_op().write_croutons(MemoryClass::TCM, 2);
    g.add_op().write_croutons(MemoryClass::TCM, 7);
    g.add_op({sooner});
    g.add_op({later});
    g.set_tcm_size(units * 2048);
    g.graph.options.sched_threshold_ratio = 1;
    EXPECT_EQ(g.graph.insert_spill_fill(), 0);
    EXPECT_EQ(order_of(g), ops);
  }
}

TEST(SpillFill, SaysWhatDoesNotFit) {
  test::BlockGraph g;
  // The second op holds both blocks at once. The 100 bytes take a whole 2048, which makes the
  // 0x1000 bytes of the message.
  g.add_op({g.add_op().write(MemoryClass::TCM, 100)}).write(MemoryClass::TCM, 2048);
  g.set_tcm_size(2048);
  // Both calls print into the same string, so their order here is the order of the expected lines.
  std::string const said = test::printed_by([&] {
    EXPECT_EQ(g.graph.check_op_tcm_size(), 13);
    EXPECT_EQ(g.graph.insert_spill_fill(), 14);
  });
  EXPECT_EQ(
      said,
      "tarsine/src/graph_spillfill:799:A single op:  (0x2) requires 0x1000 bytes of TCM, which is greater "
      "than the TCM size of 0x800!\n"
      "tarsine/src/graph_spillfill:1042:Unable to reduce VTCM usage below 0x800 by spilling! "
      "total_sizes[1] == 4096, spillable_blocks_size==0\n"
      "tarsine/src/graph_spillfill:1045:ID=2 type: N4test7BlockOpE\n");
}

TEST(SpillFill, AReaderMayRefuseWhatIsFilledOrMoved) {
  test::BlockGraph g;
  Tensor const* const t = g.add_op().write_croutons(MemoryClass::TCM, 2);
  g.add_op().write_croutons(MemoryClass::TCM, 2);
  // Makes set_input return false, so the reader can't be pointed at a new tensor.
  g.add_op({t}).keeps_inputs = true;
  pelk::BlockSet blocks;
  t->get_memory_blocks(blocks);
  // The refusal has to leave the run list as it was, which the next check confirms.
  EXPECT_EQ(g.graph.insert_tcm_move_op(1, {&t, 1}, blocks, 0), 255);
  EXPECT_EQ(order_of(g), "012");
  // Two units hold either tensor but not both, so the first has to be spilled, and its reader
  // refuses the filled one.
  g.set_tcm_size(2 * 2048);
  EXPECT_EQ(g.graph.insert_spill_fill(), 255);
}

// Parts of a block come back apart. Only who finds a part in the whole may still come.
TEST(SpillFill, BlockOfSeveralFlatTensors) {
  struct {
    // Each view is made by a null_exec op and starts at the first byte of the whole, so several
    // views overlap.
    std::vector<uint32_t> views;  // bytes of each
    // Whether the last op also reads the whole, and whether it writes into the block again. Two
    // views without the whole can come back as separate copies, but not if the block is written
    // afterwards, hence the 14.
    bool whole_lives, written_later;
    GraphStatus status;
  } const cases[] = {{{4096}, false, true, 0}, {{4096, 4096}, false, false, 0},
                     {{4096}, true, false, 0}, {{8192, 8192}, true, true, 0},
                     {{4096}, true, true, 0},  {{4096, 4096}, false, true, 14}};
  for (auto const& [views, whole_lives, written_later, status] : cases) {
    test::BlockGraph g;
    Tensor const* const whole = g.add_op().write(MemoryClass::TCM, 8192);
    std::vector<Tensor const*> live;
    if (whole_lives) live.push_back(whole);
    for (uint32_t const bytes : views)
      live.push_back(g.add_op({whole}, pelk::null_exec).write(MemoryClass::TCM, bytes, {whole->raw_data()}));
    g.add_op({g.add_op().write(MemoryClass::TCM, 8192)});
    test::BlockOp& last = g.add_op(live);
    if (written_later) last.write(MemoryClass::TCM, views[0], {whole->raw_data()});
    g.expect_contents();
    // 12288 bytes, too few for two blocks of 8192, so the first block must leave while the second
    // is written.
    g.set_tcm_size(3 * 8192 / 2);
    EXPECT_EQ(g.graph.insert_spill_fill(), status);
    if (status) continue;
    ASSERT_EQ(g.allocator.allocate_tcm_blocks(g.run_list, false), 0);
    ASSERT_EQ(g.allocator.allocate_physical(g.run_list), 0);
    EXPECT_EQ(g.run(), 0);
  }
}

// A long way there and back, on which each tensor is needed again beside another form of it that lies in the
// same place: all of it, or a half.
TEST(SpillFill, TensorsAreNeededAgainBesideTheirViews) {
  // Each tensor takes 32768 * 4 bytes = 128 KiB, an eighth of the 1 MB set below.
  constexpr uint32_t layers = 12, size = 32768;  // of which eight fit
  test::register_once<ops_in_tcm>();
  platform::slow_transfers const slow;
  for (bool const halves : {false, true}) {
    test::Client n;
    n.graph().options.vtcm_mb = 1;
    uint32_t const second = n.constant<float>(n.def({1, 1, 1, 1}, DType::Float32), {1});
    uint32_t const extent = halves ? size / 2 : size;
    auto const node = [&](char const* op, std::vector<uint32_t> const& inputs, uint32_t elements) {
      return n.node(op, inputs, {1, 1, 1, elements}, DType::Float32);
    };
    auto const view = [&](uint32_t x) {
      return halves ? node("TestHalf", {x, second}, extent) : node("ForceFormat_Flat", {x}, extent);
    };
    std::vector<uint32_t> levels = {node("TestIntoTcm", {n.input({1, 1, 1, size}, DType::Float32)}, size)},
                          views;
    // Level i is the input times 2 to the power i. The views are made on the way up and read on
    // the way down, so the first ones wait longest.
    while (levels.size() < layers) {
      views.push_back(view(levels.back()));
      levels.push_back(node("TestAddInTcm", {levels.back(), levels.back()}, size));
    }
    uint32_t sum = levels.back(), sum_of_views = view(sum);
    // Runs from layers - 2 down to 0, since the last level already started both sums. At each step
    // a tensor and its view are needed close together.
    for (uint32_t i = layers - 1; i-- > 0;) {
      sum = node("TestAddInTcm", {sum, levels[i]}, size);
      sum_of_views =
          node("TestAddInTcm", {sum_of_views, node("TestAddInTcm", {view(sum), views[i]}, extent)}, extent);
    }
    n.output({node("TestOutOfTcm", {sum_of_views}, extent)});

    // Follows the graph for an input of 1. After adding level 2^i the total is 4096 - 2^i, so each
    // of the 11 steps adds 4096 to the expected value: 2048 + 11 * 4096 = 47104, which a float
    // holds exactly.
    float level = 1 << (layers - 1), total = level, expected = level;  // of an element that is 1
    while ((level /= 2) >= 1) {
      total += level;
      expected += total + level;
    }
    std::vector<float> image(size, 1);
    // Only the second half holds ones, so a view that lost its offset would give a wrong sum.
    if (halves) std::fill_n(image.begin(), size / 2, 1000.f);
    ASSERT_EQ(n.prepare(), 0) << halves;
    EXPECT_EQ(n.run({bytes_of(image)})[0], bytes_of(std::vector<float>(extent, expected))) << halves;
  }
}

// Through all of preparation, and as a client gets it.
TEST(SpillFill, NetworkComputesTheSame) {
  test::register_once<ops_in_tcm>();
  platform::slow_transfers const slow;
  constexpr uint32_t size = 40000;  // of which six fit
  test::Client n;
  n.graph().options.vtcm_mb = 1;
  auto const node = [&](char const* op, std::vector<uint32_t> const& inputs, uint32_t extent) {
    return n.node(op, inputs, {1, 1, 1, extent}, DType::Float32);
  };
  auto const half = [&](uint32_t x, float which) {
    return node("TestHalf", {x, n.constant<float>(n.def({1, 1, 1, 1}, DType::Float32), {which})}, size / 2);
  };
  // Each level is twice the one before, and all are added on the way back.
  std::vector<uint32_t> levels = {node("TestIntoTcm", {n.input({1, 1, 1, size}, DType::Float32)}, size)};
  while (levels.size() < 8) levels.push_back(node("TestAddInTcm", {levels.back(), levels.back()}, size));
  uint32_t sum = levels.back();
  // Stops at level 1: 128 + 64 + ... + 2 = 254. The half of level 0 adds the last 1, which gives
  // the 255 expected below.
  for (int i = 6; i > 0; --i) sum = node("TestAddInTcm", {sum, levels[i]}, size);
  // One half of the first level, which goes alone.
  uint32_t const out = node("TestAddInTcm", {half(sum, 1), half(levels[0], 1)}, size / 2);
  n.output({node("TestOutOfTcm", {out}, size / 2)});

  std::vector<float> image(size, 1);
  std::fill_n(image.begin(), size / 2, 1000.f);
  ASSERT_EQ(n.prepare(), 0);
  // Without this the right result could come from a graph that never moved anything.
  EXPECT_GT(std::ranges::count(n.graph().run_list, std::string("15DmaStartMultiOp"), &Op::true_name), 1)
      << "nothing had to go";
  Bytes const expected = bytes_of(std::vector<float>(size / 2, 255));
  EXPECT_EQ(n.run({bytes_of(image)})[0], expected);
  // The prepared graph must also survive being written out and read back, and then compute the
  // same without another preparation.
  Bytes const stored = n.graph().stored();
  pelk::Deserializer d(stored.data(), stored.size());
  Graph read(7, d, true);
  ASSERT_EQ(read.state(), Graph::prepared);
  EXPECT_EQ(test::Client::execute(read, {bytes_of(image)})[0], expected);
}

// ---- Control records

using test::Words;

TEST(ControlRecord, Words) {
  // The first tensor names no blocks and gets no entry, yet the others keep their numbers 1 and 2.
  // Places 0, 1 and 2 become one run, a start with the top bit set and then its length, while 5
  // stands alone. In the total, the 300 bytes count as 512.
  pelk::MovedBlocks const tensors[] = {{2048, {}}, {2048, {0, 1, 2, 5}}, {300, {0}}};
  EXPECT_EQ(pelk::spillfill_build_dma_record(tensors).words,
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
    return std::array<LayoutTensor*, 2>{&t.make<cls::QUint8Crouton_TCM>({1, 8, 8, 32 * 6}),
                                        &t.make<cls::QuantUint8_TCM>({1, 1, 1, 300})};
  };
  auto const from = make(), to = make();
  // The tensors stay with t, so the pointers handed to the ops carry a deleter that is switched
  // off.
  auto const owned = [](LayoutTensor& x) { return TensorPtr(&x, pelk::DeleterWithDisable<Tensor>(true)); };
  Words const good = pelk::spillfill_build_dma_record({{{2048, {0, 1, 2, 5}}, {300, {0}}}}).words;
  auto& record = t.make<cls::Int32>({1, 1, 1, uint32_t(good.size())});
  auto& buffer = t.make<cls::Int32>({1, 1, 1, good[2] / 4});
  // Exactly as long as the record says, so that one byte too many falls outside the allocation.
  std::unique_ptr<void, void (*)(void*)> const memory(std::aligned_alloc(256, good[2]), std::free);
  buffer.set_raw_data_despite_danger(memory.get());
  std::vector<TensorPtr> spilled, filled;
  spilled.push_back(owned(buffer));
  for (LayoutTensor* const x : to) filled.push_back(owned(*x));
  SpillOp const spill(t.graph, 1, {{&record, from[0], from[1]}, std::move(spilled)});
  FillOp const fill(t.graph, 2, {{&record, &buffer}, std::move(filled)});
  // Both ops read the same record, so one copy changes what both do, and they must agree on it.
  // The words must be as many as in the good record.
  auto const run = [&](Words const& words) {
    std::copy(words.begin(), words.end(), static_cast<uint32_t*>(record.raw_data()));
    GraphStatus const out = spill.execute(), in = fill.execute();
    EXPECT_EQ(out, in);
    return out;
  };

  ASSERT_EQ(run(good), 0);
  // Five blocks go out, four of the first tensor and one of the second, and five come back.
  EXPECT_EQ(t.graph.dma.next_id(), 10) << "one for each block, as none of them are neighbours";
  // The record doesn't name places 3 and 4, so these must still differ.
  for (uint32_t i = 0; i < 6; ++i)
    EXPECT_EQ(std::memcmp(from[0]->blocktab_ptr()[i], to[0]->blocktab_ptr()[i], 2048) == 0, i < 3 || i == 5);
  EXPECT_EQ(from[1]->compare(*to[1]), 0);

  // Each case changes one word of the good record. With 0x200000 blocks of 2048 bytes the product
  // is 2^32, which wraps to 0 in 32 bits, so a check on the product alone would let it pass.
  struct {
    size_t word;
    uint32_t value;
    char const* message;
  } const cases[] = {
      {0, 7, ":2102:bad DMA header 0x7 0x7 0x2\n"},
      {1, 0x10000, ":2102:"},
      {2, good[2] + 1, ":2102:"},                                    // more than the buffer holds
      {3, 2, ":2121:bad DMA tensor header 0x2 0x0 0x800 0x4 0x3 "},  // no such tensor
      {5, 4096, ":2121:"},                                           // larger than its blocks
      {6, 0x200000, ":2121:"},                                       // 0 bytes in 32 bits
      {7, 2, ":2155:sync error in dma control, tens record 0\n"},    // the list is longer
      {9, 5, ":2155:"},                                              // more blocks than are left
      {10, 6, ":2155:"},                                             // behind the table
      {1, 3, ":2121:"},                                              // behind the record
      {good.size() - 1, 0, ":2160:improper dma control record\n"},
  };
  for (auto const& [word, value, message] : cases) {
    Words bad = good;
    bad[word] = value;
    EXPECT_PRED2(test::mentions, test::printed_by([&] { EXPECT_EQ(run(bad), 255); }), message)
        << word << " " << value;
  }

  std::mt19937 random(1);
  int accepted = 0, refused = 0;
  constexpr int tries = 30000;
  {
    test::Silence const quiet;
    for (int i = 0; i < tries; ++i) {
      Words bad = good;
      // The random shift spreads the values over all magnitudes, so that small ones, which come
      // close to valid counts and places, are frequent.
      for (int n = 1 + random() % 3; n--;) bad[random() % bad.size()] = random() >> random() % 32;
      GraphStatus const status = run(bad);
      accepted += status == 0;
      refused += status == 255;
    }
  }
  EXPECT_EQ(accepted + refused, tries);
  // Some changes leave a valid record, such as one that names another place within the table. Both
  // outcomes have to occur for the loop to mean much.
  EXPECT_GT(accepted, 100);
  EXPECT_EQ(run(good), 0);
  // Place 1 is in the good record but now has no block on either side, so both ops must refuse.
  // This comes last, as the tables stay changed.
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
    // Collects the tensors that are made up to the chosen step and read after it, the ones whose
    // readers a move there has to redirect.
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
    // Draws once for each block rather than for each tensor, so that tensors which share a block
    // agree on whether it moves.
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

TEST(TcmMove, FollowsItsRecordWithCare) {
  test::BlockGraph g;
  Tensor const* const stays = g.add_op().write_croutons(MemoryClass::TCM, 1);
  auto const* const t = static_cast<LayoutTensor const*>(g.add_op().write_croutons(MemoryClass::TCM, 8));
  g.add_op({stays, t});
  g.expect_contents();
  pelk::BlockSet moving;
  // One block alone and three in a row, so that the record holds both a single place and a run.
  for (uint32_t const place : {1, 5, 6, 7}) moving.insert(t->blocktab_ptr()[place]);
  ASSERT_EQ(g.graph.insert_tcm_move_op(1, std::array<Tensor const*, 2>{stays, t}, moving, 1), 0);
  g.set_tcm_size(1 << 20);
  ASSERT_EQ(g.allocator.allocate_tcm_blocks(g.run_list, false), 0);
  ASSERT_EQ(g.run(), 0);
  EXPECT_EQ(g.graph.dma.next_id(), 2) << "neighbours at both ends go together";

  // The move was inserted behind step 1, so it is third in the list.
  Op const& move = *g.run_list[2];
  Tensor const& record = *move.get_input_output(0, true);
  // Looks straight into the memory of the record, so that the changes below reach the op.
  std::span const words(static_cast<uint32_t*>(record.raw_data()), record.dim(3));
  // The tensor that stays is not counted, so the one that moves has number 0. Its 4 blocks are
  // place 1 and the run of 3 from place 5.
  Words const good = {1, 0, 2048, 4, 1, 0x80000005, 3, 0x7FFFFFFF};
  ASSERT_EQ(Words(words.begin(), words.end()), good);
  // The block counts contradict the 1 + 3 places listed. Place 8 lies behind the table of 8, and a
  // run of 3 from place 6 would end there too.
  std::pair<size_t, uint32_t> const damages[] = {
      {0, 2},                              // tensors
      {1, 1},                              // which one
      {2, 4096},                           // bytes of a block
      {3, 0},    {3, 3},          {3, 5},  // blocks
      {4, 8},    {5, 0x80000006},          // places
      {7, 0},
  };
  for (auto const& [word, value] : damages) {
    // Restores the whole record first, so that just one word is wrong at a time.
    std::ranges::copy(good, words.begin());
    words[word] = value;
    EXPECT_EQ(move.execute(), 255) << word << " " << value;
  }
}

}  // namespace
