#include "src/seq/graph_profile.h"

#include "include/graph.h"
#include "src/fa_alloc/plan.h"
#include "src/seq/tcm_usage.h"

namespace {

struct Bounds {
  uint32_t upper, lower;  // above it the sequencer is better, and below it the cut scheduler
  std::optional<bool> prefers_cuts(uint64_t value) const {
    if (value > upper) return false;
    if (value < lower) return true;
    return {};
  }
};
// How sure an answer is, in percent.
constexpr int sure = 90, likely = 70, a_guess = 50;

struct Profile {
  int confidence;
  Bounds avg_layer_size, total_block_size, peak_tcm_usage;
};
// What has been found to decide, by the size of the fast memory.
struct ProfileGroup {
  uint32_t tcm_size;  // the largest
  Profile profiles[2];
  // Where neither of them decides: the share of the data that vector ops have to write, and the bytes that
  // may be read of what each of them writes.
  double least_share;
  uint32_t read_limit;
};
constexpr ProfileGroup groups[] = {
    {0x2FFFFF,
     {{sure, {1700000, 230000}, {370000000, 41000000}, {9400000, 1800000}},
      {likely, {1260000, 300000}, {134000000, 44000000}, {9400000, 1800000}}},
     0.24,
     350000},
    {0x5FFFFF,
     {{sure, {18000000, 400000}, {1100000000, 22000000}, {60000000, 1400000}},
      {likely, {5450000, 530000}, {450000000, 140000000}, {27000000, 3100000}}},
     0.42,
     438000},
    {~0u,
     {{sure, {15000000, 630000}, {1780000000, 132000000}, {210000000, 4200000}},
      {likely, {5400000, 630000}, {750000000, 140000000}, {32000000, 5300000}}},
     0.16,
     1000000},
};

struct Figures {
  uint64_t total_block_size = 0;   // in fast memory, each block once
  uint64_t vector_block_size = 0;  // of those that vector ops write
  uint64_t vector_read_bytes = 0;  // of what they write, anywhere, counted for each reader
  uint64_t vector_ops = 0;
};

Figures measure(Graph const& graph) {
  fa::FancyAllocator& allocator = *graph.allocator;
  pelk::minObj::hashmap<Tensor const*, uint32_t, false> readers;
  for (auto const& [id, op] : graph.op_map)
    for (uint32_t i = 0; i < op->num_inputs_outputs().inputs; ++i) ++readers[op->get_input_output(i, true)];
  auto const size_of = [&](void* id) { return fa::round_up(allocator.block_size(id), fa::unit_bytes); };

  Figures f;
  pelk::BlockSet written, written_by_vector_ops;
  for (auto const& [id, op] : graph.op_map) {
    bool const on_vectors = op->get_flag_word() & pelk::uses_zel;
    f.vector_ops += on_vectors;
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i) {
      Tensor const* const t = op->get_input_output(i, false);
      pelk::BlockSet blocks;
      t->get_memory_blocks(blocks);
      uint64_t bytes = 0;
      blocks.each([&](void* block, auto) {
        bytes += size_of(block);
        if (!allocator.block_is_tcm(block)) return;
        if (written.insert(block)) f.total_block_size += size_of(block);
        if (on_vectors && written_by_vector_ops.insert(block)) f.vector_block_size += size_of(block);
      });
      if (auto const* const n = readers.find(t); n && on_vectors) f.vector_read_bytes += n->value * bytes;
    }
  }
  return f;
}

}  // namespace

bool select_by_graph_profile(DPOpGraph const& g, uint32_t tcm_size, size_t op_def_count, bool& on_trial) {
  DPOrder order = topo_order<DPOpNode>(g, sort_nodes_by_name);
  place_sources_before_consumers(g, order, sort_nodes_by_name);
  Figures const f = measure(g.graph);
  ProfileGroup const& group =
      *std::ranges::find_if(groups, [&](ProfileGroup const& p) { return tcm_size <= p.tcm_size; });

  std::optional<bool> answer;
  int confidence = a_guess;
  for (Profile const& p : group.profiles) {
    for (auto const& [bounds, value] :
         {std::pair(p.avg_layer_size, f.total_block_size / std::max<size_t>(op_def_count, 1)),
          {p.total_block_size, f.total_block_size},
          {p.peak_tcm_usage, peak_tcm_of_order(order)}})
      if (!answer && (answer = bounds.prefers_cuts(value))) confidence = p.confidence;
  }
  if (!answer)
    answer = double(f.vector_block_size) > group.least_share * double(f.total_block_size) &&
             (f.vector_ops ? f.vector_read_bytes / f.vector_ops : 0) < group.read_limit;

  if (on_trial && int(g.graph.options.seq_select_confidence_threshold) > confidence) return false;
  on_trial = false;
  return *answer;
}
