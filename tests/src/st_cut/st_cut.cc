#include "src/st_cut/st_cut.h"

#include <gtest/gtest.h>

#include <random>

#include "include/graph.h"
#include "tests/src/st_cut/plain.h"
#include "tests/support/bare_op.h"
#include "tests/support/silence.h"

namespace {

using st_cut::Network;
using st_cut::Nodes;
using st_cut::Ops;
using test::BareOp;
using Ids = std::vector<uint64_t>;

// Ops that write blocks of the fast memory and read those of others.
class Schedules : public testing::Test {
 protected:
  Schedules() { graph.vtcm.size = 1 << 20; }

  // Ids grow from op to op. Those with the same origin are siblings.
  BareOp& op(std::vector<BareOp*> producers, std::vector<uint32_t> sizes = {2048}, uint32_t origin = 0,
             uint64_t flags = 0) {
    uint64_t const number = graph.op_map.size() + 1, id = number << 32 | (origin ? origin : number);
    return test::add_bare_op(graph, id, producers, sizes, flags);
  }
  // Without the fast schedule. The ops by their numbers, counted from 1.
  Ids schedule(GraphStatus expected = 0) {
    Ids order;
    next_id = 1000;
    graph.options.sched_fast_threshold_ratio = 0;
    EXPECT_EQ(graph.schedule_for_alloc(graph.op_map, order, next_id), expected);
    for (uint64_t& id : order) id >>= 32;
    return order;
  }
  void random_graph(std::mt19937&);

  Graph graph{1};
  uint64_t next_id = 0;
};

// ---- The fast schedule

// Every op runs as late as its readers allow.
TEST_F(Schedules, FastOrder) {
  auto &a = op({}), &b = op({}), &c = op({&b}), &d = op({&c, &a, &a});
  op({&d, &b});
  Ids order;
  EXPECT_TRUE(st_cut::try_stupid_fast(graph, Ops(graph.op_map), order));
  for (uint64_t& id : order) id >>= 32;
  EXPECT_EQ(order, (Ids{2, 1, 3, 4, 5}));
}

// The peak of a chain is the sum of two neighbours, in whole units. It has to stay below the limit.
TEST_F(Schedules, FastScheduleFits) {
  auto &a = op({}, {1}), &b = op({&a}, {4097});
  op({&b}, {1 << 19});  // which nobody reads
  for (auto const& [limit, fits] : {std::pair(8191, false), {8192, false}, {8193, true}, {0, false}}) {
    graph.options.sched_fast_threshold_ratio = double(limit) / (1 << 20);
    Ids order;
    EXPECT_EQ(st_cut::try_stupid_fast(graph, Ops(graph.op_map), order), fits) << limit;
    EXPECT_EQ(order.size(), fits ? 3 : 0);
  }
}

// ---- The network

// Memory is live from its first writer to its last user. Nodes behind the ops stand for that of several
// users.
TEST_F(Schedules, MemoryBetweenOps) {
  auto &a = op({}, {1, 2049}), &b = op({&a}, {2048}), &in_place = op({&b}, {}), &c = op({&in_place}, {2048}),
       &plain = op({&c}, {}), &unread = op({&plain}, {4096});
  in_place.writes = b.writes;
  plain.memory = MemoryClass::Plain;
  plain.writes = {graph.allocator->new_block(2048, 2048, MemoryClass::Plain)};
  unread.writes.push_back(pelk::absent_block);
  Network const n(graph, Ops(graph.op_map));
  std::map<uint32_t, std::pair<uint32_t, int64_t>> live;
  std::map<uint32_t, Nodes> users;
  for (st_cut::Edge const& e : n.edges) {
    if (e.capacity) live[e.from] = {n.is_op(e.to) ? e.to : 99, e.capacity};
    if (!n.is_op(e.to) && !n.is_terminal(e.to)) users[e.to].push_back(e.from);
  }
  EXPECT_EQ(live, (decltype(live){{0, {1, 3}}, {1, {99, 1}}, {3, {4, 1}}, {5, {99, 2}}}));
  std::vector<Nodes> sets;
  for (auto const& [node, from] : users) sets.push_back(from);
  std::sort(sets.begin(), sets.end());
  EXPECT_EQ(sets, (std::vector<Nodes>{{1, 2, 3}, {5}}));
}

// Siblings on one level form a group, in which those that read the same are neighbours.
TEST_F(Schedules, Siblings) {
  auto &a = op({}, {2048}, 7), &b = op({}, {2048}, 7), &c = op({}, {2048}, 7), &d = op({}, {2048}, 7);
  op({&b, &c}, {2048}, 7);
  op({&c, &d}, {2048}, 7);
  op({&a, &b}, {2048}, 7);
  op({&d}, {2048}, 7);
  op({}, {2048}, 8);
  std::vector<Nodes> groups = Network(graph, Ops(graph.op_map)).siblings;
  std::sort(groups.begin(), groups.end());
  EXPECT_EQ(groups, (std::vector<Nodes>{{0, 1, 2, 3}, {7, 5, 4, 6}, {8}}));
}

// ---- Transfers

TEST_F(Schedules, TransfersWaitForTheirReader) {
  constexpr uint64_t start = pelk::for_dma | pelk::move_early, wait = pelk::for_dma | pelk::move_late;
  auto const transfer = [&](std::vector<BareOp*> from) -> BareOp& {
    return op({&op(from, {2048}, 0, start)}, {2048}, 0, wait);
  };
  BareOp &first = transfer({}), &second = transfer({});           // 0 1, 2 3
  BareOp &unread = transfer({}), &chained = transfer({});         // 4 5, 6 7
  BareOp &observed = transfer({}), &next = transfer({&chained});  // 8 9, 10 11
  BareOp& lone = op({}, {2048}, 0, pelk::for_dma);                // 12
  op({const_cast<BareOp*>(observed.producers[0])});               // 13, which reads what is not complete
  op({&second, &first, &lone});                                   // 14
  op({&first, &observed, &next, &chained});                       // 15
  (void)unread;
  Nodes order(16);
  std::iota(order.begin(), order.end(), 0);
  st_cut::delay_dma_nodes(Ops(graph.op_map), order);
  EXPECT_EQ(order, (Nodes{4, 5, 6, 7, 8, 9, 12, 13, 2, 3, 0, 1, 14, 10, 11, 15}));
}

// ---- Searches

// A network of layers: each op reads some neighbours in the layer before, or further back. Some write where
// their inputs lie.
void Schedules::random_graph(std::mt19937& random) {
  graph.op_map.clear();
  graph.allocator->blocks().resize(1);
  uint32_t const layers = 2 + random() % 12, width = 1 + random() % 14;
  std::vector<std::vector<BareOp*>> made(layers);
  for (uint32_t l = 0; l < layers; ++l) {
    uint32_t const reach = 1 + random() % 3, size = 2048 * (1 + random() % 8);
    bool const in_place = random() % 3 == 0;
    for (uint32_t i = 0, n = random() % 4 ? width : 1; i < n; ++i) {
      std::vector<BareOp*> from;
      for (uint32_t k = 0; l && k < reach; ++k) {
        auto const& layer = made[random() % 6 ? l - 1 : random() % l];
        from.push_back(layer[std::min<size_t>(i * layer.size() / n + k, layer.size() - 1)]);
      }
      std::vector<uint32_t> sizes(random() % 3, size);
      BareOp& o = op(from, sizes, random() % 8 ? l + 1 : l / 2 + 1);
      if (in_place && !o.reads.empty() && random() % 2) o.writes = o.reads;
      made[l].push_back(&o);
    }
  }
}

TEST_F(Schedules, EqualsThePlainSearch) {
  std::mt19937 random(1);
  GraphOptions& o = graph.options;
  o.sched_lower_threshold_ratio = 0;
  o.sched_debug = 0;
  o.sched_regions_list = "";
  for (int i = 0; i < 300; ++i) {
    random_graph(random);
    o.sched_regions = random() % 30;
    o.sched_threshold_ratio = random() % 4 * 0.2;
    o.sched_hint_depthwise = random() % 4 == 0;
    o.sched_discard_bad_scoring_cuts = random() % 4 == 0;
    o.sched_afterburner = random() % 4;
    o.sched_random_pick_ratio64 = random() % 4 ? 0 : random() % 100;
    o.sched_random_cut_removal = random() % 4 ? 0 : random() % 4;
    graph.vtcm.size = 2048 << random() % 8;
    Network const network(graph, Ops(graph.op_map));
    Ids plain;
    for (uint32_t const x : st_cut::PlainSearch(network, o, graph.vtcm.size).run())
      if (network.is_op(x)) plain.push_back(x + 1);
    ASSERT_EQ(schedule(), plain) << i;
  }
}

// What the searches say of themselves.
TEST_F(Schedules, Options) {
  std::mt19937 random(3);
  while (graph.op_map.size() < 60) random_graph(random);
  graph.vtcm.size = 2048;
  struct {
    std::vector<std::pair<char const*, char const*>> options;
    char const* searches;
  } const cases[] = {
      {{}, "3"},
      {{{"sched_full_retries", "0"}, {"sched_regions_list", "x"}}, "0"},
      {{{"sched_full_retries", "-1"}}, "0"},
      {{{"sched_lower_threshold_ratio", "1e9"}}, "0"},
      {{{"sched_threshold_ratio", "1e9"}}, "1"},
      {{{"sched_threshold_ratio", "1e9"}, {"sched_early_out_list", ",, 0"}}, "2"},
  };
  GraphOptions const defaults = graph.options;
  for (auto const& [options, searches] : cases) {
    graph.options = defaults;
    for (auto const& [name, value] : options) ASSERT_EQ(graph.options.set_option(name, value), 0);
    EXPECT_PRED2(test::mentions, test::printed_by([&] { schedule(); }),
                 "SCHED_ITERS: " + std::string(searches) + "\n");
  }
}

TEST_F(Schedules, OptionsThatAreNoLists) {
  op({});
  for (char const* const list :
       {"1,x", "4294967296", "-4294967296", "9223372036854775808", "99999999999999999999"}) {
    graph.options.sched_hint_depthwise_list = list;
    EXPECT_THROW(schedule(), std::logic_error) << list;
  }
}

// Long graphs have more levels than 16 bits tell. With this timeout, there is no time left for cuts.
TEST_F(Schedules, LongGraph) {
  graph.options.sched_timeout = 0;
  graph.vtcm.size = 2048;
  BareOp* last = &op({});
  while (graph.op_map.size() < 66000) last = &op({last});
  Ids const order = schedule();
  EXPECT_EQ(order.size(), 66000);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
  EXPECT_EQ(next_id, 1002);
}

// Two ops share memory, and the first one is a transfer that would be moved behind the second.
TEST_F(Schedules, BadSchedule) {
  graph.vtcm.size = 2048;
  graph.options.sched_regions_list = "0,0,0";
  graph.options.sched_afterburner = false;
  auto &first = op({}, {2048}, 0, pelk::for_dma | pelk::move_early),
       &second = op({&first}, {2048}, 0, pelk::for_dma | pelk::move_late);
  auto& a = op({&(op({&op({})}))}, {});
  a.writes = second.writes;
  op({&second, &a});
  std::string const said = test::printed_by([&] { EXPECT_EQ(schedule(), (Ids{3, 4, 5, 1, 2, 6})); });
  EXPECT_TRUE(said.starts_with("tarsine/src/st_cut:1122:WARN: Bad Schedule Detected (seed=1)\n")) << said;
  graph.options.sched_abort_on_mistake = true;
  EXPECT_EQ(schedule(12), Ids());
}

}  // namespace
