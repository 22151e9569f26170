/*
 * Runs prepared graphs through execute and checks results, statuses and printed messages, both
 * when all goes well and when buffers, the machine or an op let it down. The usual graph is a
 * chain of steps that each add one, so the output tells how many steps took effect, and a
 * replaceable hook lets a test observe, fail or delay a step. The threaded tests let others claim
 * the fast memory during a run, which makes the run yield: it gives up its turn and that memory,
 * takes both back and goes on. The last tests look at what surrounds a run, namely the aperture,
 * the profiles and the lookup of ops.
 */
#include <thread>

#include "include/c_interface.h"
#include "include/fa_alloc.h"
#include "tests/support/scripted_graph.h"
#include "tests/support/yields.h"

using test::ends_with;
using test::mentions;
using test::on_step;
using test::printed_by;
using test::yields_of;

namespace {

class Execution : public test::ScriptedGraph {
 protected:
  void prepare(std::vector<char const*> const& ops) {
    chain(g, ops);
    ASSERT_EQ(g->prepare(), 0);
  }
  std::string printed_by_run() {
    return printed_by([&] { g.run(start); });
  }
  // What a chain of n steps makes of `start`; step i sees the number i.
  static Numbers after(int32_t n) { return {{n, 10 + n, 20 + n, 30 + n}}; }
  // Runs a graph that other threads use too, or that is only known by its handle.
  static void expect_steps(TarsineNNGraph& graph, int32_t first, int32_t steps) {
    // The buffers are local to the call, so threads that use this together share nothing but the
    // graph.
    std::vector<int32_t> x = after(first)[0], y(4);
    tarsine_nn_tensordef const in = {1, 1, 1, 4, x.data(), 16, 16, 0};
    tarsine_nn_tensordef out = {1, 1, 1, 4, y.data(), 16, 0, 0};
    EXPECT_EQ(graph.execute({&in, 1}, {&out, 1}), 0);
    EXPECT_EQ(y, after(first + steps)[0]);
  }
  Numbers const start = after(0);
};
using ExecutionThreaded = Execution;

TEST_F(Execution, RefusesOtherNumbersOfBuffersWithoutATurn) {
  prepare({"Step"});
  // This thread holds the turn itself. If execute asked for it before counting the buffers, the
  // call could not return.
  std::lock_guard const taken(pelk::execution_mutex());
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(g->execute({}, {}), 255); }),
            "tarsine/src/graph:3263:Execute with 0 in, 0 out; graph expects 1 in and 1 out\n");
}

TEST_F(Execution, TellsWhichBuffersDoNotFit) {
  g.add("Input", 1, {}, 2);
  g.add("ToySort", 2, {{1, 0}, {1, 1}}, 2);
  g.add("Output", 3, {{2, 0}, {2, 1}}, 0);
  ASSERT_EQ(g->prepare(), 0);
  int32_t data[4] = {};
  auto const buffer = [&](uint32_t bytes) { return tarsine_nn_tensordef{1, 1, 1, 4, data, bytes, 0, 0}; };
  // Input 1 is a byte short, which ends the call before the outputs are looked at, though they are
  // too small as well.
  tarsine_nn_tensordef in[] = {buffer(16), buffer(15)}, out[] = {buffer(0), buffer(15)};
  auto const refused = [&] { EXPECT_EQ(g->execute(in, out), 6); };
  EXPECT_EQ(printed_by(refused),
            "tarsine/src/graph:3271:Expected 16 bytes of data for input 1, but only found 15 bytes\n");
  in[1] = buffer(16);
  // A valid length above the tensor's size is only noted; the call goes on to the outputs, and it
  // reports both of them instead of stopping at the first.
  in[1].data_valid_len = 17;
  EXPECT_EQ(printed_by(refused),
            "input 1 with 17 bytes, takes 16\n"
            "tarsine/src/graph:3298:Need 16 bytes of data for output 0, but only found 0 bytes\n"
            "tarsine/src/graph:3298:Need 16 bytes of data for output 1, but only found 15 bytes\n");
  // A refused call still tells the caller how much room each output needs.
  EXPECT_EQ(out[0].data_valid_len, 16u);
  EXPECT_EQ(out[1].data_valid_len, 16u);
  // The two inputs are sorted position by position: 9 and 2 become 2 and 9. That it runs at all
  // shows that the refusals have left the graph usable.
  EXPECT_EQ(g.run({{1, 9, 3, 7}, {5, 2, 4, 6}}), (Numbers{{1, 2, 3, 6}, {5, 9, 4, 7}}));
}

TEST_F(Execution, NeedsAPreparedGraph) {
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(g->execute({}, {}), 8); }),
            "tarsine/src/graph:3443:execute() when not in PREPARED state. state = 1\n");
}

// No tensor is made for an input of another rank than 4.
TEST_F(Execution, PassesOverAnInputWithoutATensor) {
  // The second output has rank 2 and so no tensor, but it keeps its place among the buffers: the
  // run below still passes two, the second one empty, while only one definition is listed. Such a
  // graph can run but not be stored.
  g->append_node("Input", 1, {}, {{g.image, {2, DType::Int32, {1, 4}}}});
  g.add("Output", 2, {{1, 0}}, 0);
  ASSERT_EQ(g->prepare(), 0);
  EXPECT_EQ(g->get_input_output_tensor(1, true), nullptr);
  std::vector<OutputDef> defs;
  g->get_defs_for_inputs(defs);
  EXPECT_EQ(defs.size(), 1u);
  EXPECT_EQ(g.run({start[0], {}}), start);
  EXPECT_THROW(g->stored(), std::runtime_error);
}

TEST_F(Execution, EndsWhereTheMachineRefuses) {
  prepare({"Step"});
  struct {
    char const* call;
    GraphStatus status;
    char const* message;
  } const cases[] = {
      {"VEK_power_set", 26, "graph:3461:Failed to kro power on, cannot execute\n"},
      {"compute_resource_kro_lock", 25, "graph:3469:failed to kro acquire, cannot execute\n"},
      {"compute_resource_acquire_cached", 24, "graph:3429:failed to vtcm acquire, cannot execute\n"}};
  on_step = [](int32_t) {
    ADD_FAILURE() << "an op ran";
    return 0;
  };
  // The cases share one graph, so the order matters. After either of the first two failures the
  // next run gets as far as its own; after the last one, a run without a planted failure still
  // ends with 24.
  for (auto const& [call, status, message] : cases) {
    platform::fail_once(call, -1);
    EXPECT_PRED2(ends_with, printed_by_run(), message);
    EXPECT_EQ(g.status, status);
  }
  g.run(start);
  EXPECT_EQ(g.status, 24) << "its addresses in the fast memory are no longer its own";
}

TEST_F(Execution, StartsAnewAfterAFailure) {
  prepare({"Step", "Step", "Step"});
  std::vector<int32_t> seen;
  on_step = [&](int32_t x) {
    seen.push_back(x);
    // Fails on the second call only. The first run sees 0 and 1 and stops, and the next one sees
    // 0, 1 and 2, so it starts from the input and not from where the other ended.
    return seen.size() == 2 ? 7 : 0;
  };
  EXPECT_EQ(printed_by_run(), "node 3 (Step): Step fails with 7\n");
  EXPECT_EQ(g.status, 7);
  EXPECT_EQ(g.run(start), after(3));
  EXPECT_EQ(seen, (std::vector<int32_t>{0, 1, 0, 1, 2}));
}

// Where work runs on another thread, the step that fails is the one that waits for it.
TEST_F(ExecutionThreaded, TellsWhichOpHasFailedInTheBackground) {
  prepare({"BackgroundStep", "Step", "BackgroundStep", "Step"});
  // The input is node 1 and the steps are nodes 2 to 5, so the step that sees 2 is node 4. The
  // message has to name that one, although the failure is noticed later.
  on_step = [&](int32_t x) { return x == 2 ? 7 : 0; };
  EXPECT_EQ(printed_by_run(), "node 4 (BackgroundStep): BackgroundStep fails with 7\n");
}

TEST_F(Execution, OnlyTheLowByteOfAStatusTells) {
  prepare({"Step", "Step"});
  // The low byte of 0x100 is 0, so both steps count as successful.
  on_step = [](int32_t) { return 0x100; };
  EXPECT_EQ(g.run(start), after(2));
}

TEST_F(Execution, AnExceptionBreaksTheGraph) {
  prepare({"Step"});
  on_step = [](int32_t) -> int { throw std::runtime_error("bad luck"); };
  EXPECT_EQ(printed_by_run(), "tarsine/src/graph:3320:Exception during execution with bad luck\n");
  // The caller gets 99, while the graph keeps a status of its own. Unlike a step that returns a
  // failure, a throw takes the graph out of its prepared state, so the next run is refused with 8.
  EXPECT_EQ(g.status, 99);
  EXPECT_EQ(g->get_status(), 255);
  g.run(start);
  EXPECT_EQ(g.status, 8);
}

// ---- Yields

TEST_F(Execution, KeepsAllWhileNobodyWaits) {
  prepare({"Step", "Step"});
  // The low byte of 101 is not 0, yet it is not taken for a failure. It offers a yield, and with
  // nobody waiting for the fast memory the run simply goes on.
  on_step = [](int32_t) { return 101; };
  EXPECT_EQ(g.run(start), after(2));
  EXPECT_EQ(yields_of(*g), 0u);
}

// Whoever gets the fast memory overwrites it.
TEST_F(ExecutionThreaded, GoesOnAfterAYieldAtAnyStep) {
  prepare({"Step", "BackgroundStep", "Step"});
  test::Taker taker(*g);
  for (size_t i = 1; i + 2 < taker.steps(); ++i) {
    taker.come_before(i);
    EXPECT_EQ(g.run(start), after(3)) << i;
    // The count adds up over the runs: one yield in each makes i after the run numbered i.
    EXPECT_EQ(yields_of(*g), i);
  }
}

TEST_F(ExecutionThreaded, AFailureComesBeforeAYield) {
  prepare({"Step", "Step"});
  on_step = [](int32_t) {
    // The same step asks for a yield and fails. The failure must win, or the run would give up its
    // memory and take it back only to end.
    platform::request_release();
    return 7;
  };
  g.run(start);
  EXPECT_EQ(g.status, 7);
  EXPECT_EQ(yields_of(*g), 0u);
}

TEST_F(ExecutionThreaded, EndsWhereAYieldGetsNothingBack) {
  prepare({"Step", "Step"});
  struct {
    char const* call;
    GraphStatus status;
    char const* message;
  } const cases[] = {
      {"compute_resource_kro_lock", 25, "graph:3565:failed to kro acquire after yield, cannot execute\n"},
      {"compute_resource_acquire_cached", 24, "graph:3429:failed to vtcm acquire, cannot execute\n"}};
  for (auto const& c : cases) {
    on_step = [&](int32_t x) {
      // Only the first step may run, as the run ends in the yield that follows it.
      EXPECT_EQ(x, 0);
      platform::request_release();
      // Planted from inside the step because the same call has to succeed once at the start of the
      // run.
      platform::fail_once(c.call, -1);
      return 0;
    };
    EXPECT_PRED2(ends_with, printed_by_run(), c.message);
    EXPECT_EQ(g.status, c.status);
  }
}

// The other way round, it would wait for the turn of a run that waits for the fast memory.
TEST_F(ExecutionThreaded, AYieldTakesTheTurnBeforeTheFastMemory) {
  prepare({"Step"});
  test::SmallGraph other;
  chain(other, {"ToyNegate"});
  ASSERT_EQ(other->prepare(), 0);
  // Polls until somebody else asks for the memory that is held.
  auto const until_wanted = [](VtcmData& held) {
    while (!vtcm_release_requested(held)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  std::jthread taker;
  on_step = [&](int32_t) {
    // Taking the memory for the other graph makes this run see a request and yield. The taker then
    // holds on until the run wants the memory back, and at that moment the run must already have
    // the turn.
    taker = std::jthread([&] {
      VtcmCacheInstance const held(other->vtcm);
      until_wanted(other->vtcm);
      // The lock is a temporary, so if the attempt did succeed, the turn would be free again at
      // the end of the statement.
      EXPECT_FALSE(std::unique_lock(pelk::execution_mutex(), std::try_to_lock));
    });
    until_wanted(g->vtcm);
    return 101;
  };
  EXPECT_EQ(g.run(start), after(1));
  EXPECT_EQ(yields_of(*g), 1u);
}

// In a yield the turn is free. Another graph may take it; whoever wants this graph waits for the run's end.
TEST_F(ExecutionThreaded, OthersGetTheTurnButNotTheGraph) {
  constexpr int32_t steps = 8, rounds = 6;
  prepare(std::vector<char const*>(steps, "Step"));
  test::SmallGraph other;
  chain(other, {"ToyNegate"});
  ASSERT_EQ(other->prepare(), 0);
  on_step = [](int32_t) {
    platform::request_release();
    return 0;
  };
  auto const repeat = [](auto work) {
    // The work is copied into the thread, since the parameter is gone once this function returns.
    return std::jthread([work] {
      for (int i = 0; i < rounds; ++i) work();
    });
  };
  auto const run_other = [&] { EXPECT_EQ(other.run(start), (Numbers{{0, -10, -20, -30}})); };
  // Two threads run the same graph from 0 and from 100, so mixed runs would show in the numbers.
  // Each step asks for a release, which makes eight yields a run, and a count that is no multiple
  // of eight would have been read in the middle of one. The threads are declared last and thus
  // joined before anything they use goes away.
  std::jthread const threads[] = {repeat([&] { expect_steps(*g, 0, steps); }),
                                  repeat([&] { expect_steps(*g, 100, steps); }), repeat(run_other),
                                  repeat([&] { g->stored(); }),  // unbinds the buffers
                                  repeat([&] { EXPECT_EQ(yields_of(*g) % steps, 0u) << "of half a run"; })};
}

TEST_F(ExecutionThreaded, AHandleIsDestroyedAfterItsRun) {
  auto doomed = std::make_unique<test::SmallGraph>();
  chain(*doomed, std::vector<char const*>(20, "Step"));
  ASSERT_EQ((*doomed)->prepare(), 0);
  std::vector<std::byte> const pickle = (*doomed)->stored();
  graph_handle const handle = graph_handle_deserialize(pickle.data(), pickle.size());
  // Read beforehand, because the handle is gone by the time the id is looked up again.
  uint32_t const id = handle->get_id();
  std::thread destroyer;
  on_step = [&](int32_t x) {
    // The destruction begins during the first step, and the yields after each of the 20 steps give
    // it many chances to get in too early. Until the run is over, the graph must still be found
    // under its id.
    if (x == 0) destroyer = std::thread(graph_handle_destroy, handle);
    EXPECT_TRUE(graph_registry_find(id));
    platform::request_release();
    return 0;
  };
  expect_steps(*handle, 0, 20);
  destroyer.join();
  EXPECT_FALSE(graph_registry_find(id));
}

// ---- Around the run

TEST_F(Execution, OpensTheApertureForTheRunOnly) {
  g->options.enable_dlbc = true;
  prepare({"Step"});
  std::vector<bool> open;
  on_step = [&](int32_t) {
    open.push_back(g->is_spill_fill_compression_enabled());
    return 0;
  };
  // Without the driver the run complains but succeeds, with the aperture closed.
  EXPECT_EQ(printed_by_run(), "tarsine/src/graph:3498:Error with opening PLIX driver\n");
  EXPECT_EQ(g.status, 0);

  // The memory that it shows: a plan with a pool of uncached memory.
  std::vector<uint32_t> const plan = {0, 0, 0, 2, 0, 1024, 1, 65536, 65536, 2, 0xFFFC0003};
  pelk::Deserializer d(plan.data(), 4 * plan.size());
  auto with_pool = std::make_unique<fa::FancyAllocator>(pelk::Allocator::Plan, *g);
  with_pool->deserialize(d);
  // Swapped rather than assigned, so that the graph's own allocator survives and can be put back
  // at the end.
  g->allocator.swap(with_pool);

  enum { create = 257, destroy = 258, query = 259 };
  std::vector<int> calls;
  int aperture = -1;
  platform::plug_in("/dev/plix", [&](int method, void const*, size_t, void* out, size_t) {
    calls.push_back(method);
    if (method == query) *static_cast<uint32_t*>(out) = 2;
    // Reads the variable at the time of the call: with -1 the creation fails, and once it is 5 the
    // same plug-in lets it succeed.
    return method == create ? aperture : 0;
  });
  size_t const allocations = g->tracked_allocations.size();
  EXPECT_EQ(printed_by_run(), "tarsine/src/graph:3492:Error with creating aperture\n");
  aperture = 5;
  EXPECT_EQ(g.run(start), after(1));
  // Taken out before the locals that the plug-in refers to go out of scope.
  platform::plug_in("/dev/plix", nullptr);
  EXPECT_EQ(open, (std::vector{false, false, true}));
  // The failed creation is not followed by a destroy; the successful one is. The first run came
  // before the plug-in and left no calls.
  EXPECT_EQ(calls, (std::vector<int>{query, create, query, create, destroy}));
  EXPECT_FALSE(g->is_spill_fill_compression_enabled());
  EXPECT_EQ(g->tracked_allocations.size(), allocations);
  g->allocator.swap(with_pool);
}

TEST_F(ExecutionThreaded, ProfilesSumUpByClientNode) {
  g->options.op_debug = true;  // its steps count for nobody
  prepare({"Step", "BackgroundStep"});
  on_step = [](int32_t x) {
    uint64_t const begin = drel_cycle_counter();
    // Spins for a million cycles in the step that sees 1. That is the second step, node 3, whose
    // time is expected in the third record.
    while (x == 1 && drel_cycle_counter() - begin < 1'000'000) {}
    return 0;
  };
  g.run(start);
  ProfileStat::op_record ops[4] = {};
  ProfileStat::yield_record yield;
  ProfileStat stat{};
  stat.ops = ops;
  EXPECT_PRED2(mentions, printed_by([&] { EXPECT_EQ(g->get_profiles(&stat, 4, true), 255); }), ":3616:");
  stat.yields = &yield;
  EXPECT_PRED2(mentions, printed_by([&] { EXPECT_EQ(g->get_profiles(&stat, 3, true), 255); }), ":3689:");
  // A refused call has written no record, even with room for three of the four.
  EXPECT_EQ(ops[0].op_id, 0u);
  ASSERT_EQ(g->get_profiles(&stat, 4, true), 0);
  ASSERT_EQ(stat.n_ops, 4u);
  for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(ops[i].op_id, i + 1);
  EXPECT_GE(ops[2].cycles, 1'000'000u);
  EXPECT_GE(stat.counter, 1'000'000u);
}

TEST_F(Execution, LocatesOnlyOpsThatLive) {
  prepare({"Step"});
  Op* const step = g->op_map.at(2).get();
  EXPECT_EQ(g->locate_op(step), step);
  // Addresses that are no ops give null, whether they lie inside the graph's own data or
  // elsewhere.
  EXPECT_EQ(g->locate_op(&g->executable[0]), nullptr);
  EXPECT_EQ(g->locate_op(&g), nullptr);
  OpPtr const candidate = step->clone(2);  // under an id that another op has
  ASSERT_TRUE(candidate);
  // The clone is a real op with the id of a living one, so a match of the id alone is not enough;
  // the address has to be that of the op in the map.
  EXPECT_EQ(g->locate_op(candidate.get()), nullptr);
}

}  // namespace
