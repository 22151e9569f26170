/*
 * Boils a graph down to five figures and picks the cut scheduler or the sequencer by comparing
 * them with fixed bounds. Sizes come from walking the ops' output blocks, the peak from laying the
 * graph out in a plain order. The size of the fast memory selects the bounds; the surer ones are
 * asked first, and the figures of vector ops decide only where all bounds leave it open.
 */
#include "src/seq/graph_profile.h"

#include "include/graph.h"
#include "src/fa_alloc/plan.h"
#include "src/seq/tcm_usage.h"

namespace {

// The bounds themselves and what lies between leave the question open: with {1700000, 230000},
// 1800000 gives false, 200000 true and 1000000 nothing.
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

struct ProfileBounds {
  int confidence;
  Bounds avg_layer_size, total_block_size, peak_tcm_usage;
};
// What has been found to decide, by the size of the fast memory.
struct ProfileGroup {
  uint32_t tcm_size;  // the largest
  ProfileBounds profiles[2];
  // Where neither of them decides: the share of the data that vector ops have to write, and the bytes that
  // may be read of what each of them writes.
  double least_share;
  uint32_t read_limit;
};
// Must stay sorted by size, since the first group that is large enough is taken. The last one
// admits every 32-bit size, so there is always a match.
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

}  // namespace

DPOrder plain_order(DPOpGraph const& g) {
  DPOrder order = topo_order<DPOpNode>(g, sort_nodes_by_name);
  place_sources_before_consumers(g, order, sort_nodes_by_name);
  return order;
}

GraphProfile measure_profile(DPOpGraph const& g, size_t op_def_count) {
  Graph const& graph = g.graph;
  fa::FancyAllocator& allocator = *graph.allocator;
  // Counts inputs, not ops: one that reads a tensor twice adds two.
  pelk::minObj::hashmap<Tensor const*, uint32_t, false> readers;
  for (auto const& [id, op] : graph.op_map)
    for (uint32_t i = 0; i < op->num_inputs_outputs().inputs; ++i) ++readers[op->get_input_output(i, true)];
  auto const size_of = [&](void* id) { return fa::round_up(allocator.block_size(id), fa::unit_bytes); };

  uint64_t all_bytes = 0, vector_bytes = 0;  // in fast memory, each block once
  uint64_t vector_read_bytes = 0, vector_ops = 0;
  pelk::BlockSet written, written_by_vector_ops;
  for (auto const& [id, op] : graph.op_map) {
    bool const on_vectors = op->get_flag_word() & pelk::uses_zel;
    vector_ops += on_vectors;
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i) {
      Tensor const* const t = op->get_input_output(i, false);
      pelk::BlockSet blocks;
      t->get_memory_blocks(blocks);
      uint64_t bytes = 0;
      blocks.each([&](void* block, auto) {
        // Comes before the check for fast memory, because reads of vector outputs count wherever
        // the blocks lie.
        bytes += size_of(block);
        if (!allocator.block_is_tcm(block)) return;
        if (written.insert(block)) all_bytes += size_of(block);
        if (on_vectors && written_by_vector_ops.insert(block)) vector_bytes += size_of(block);
      });
      if (auto const* const n = readers.find(t); n && on_vectors) vector_read_bytes += n->value * bytes;
    }
  }
  // Without bytes in fast memory the share is 0/0, which is not a number. It isn't consulted then:
  // an average of 0 lies below the lower bound and decides first.
  return {.avg_layer_size = all_bytes / std::max<size_t>(op_def_count, 1),
          .total_block_size = all_bytes,
          .peak_tcm_usage = peak_tcm_of_order(plain_order(g)),
          .zel_output_share = double(vector_bytes) / double(all_bytes),
          .zel_read_bytes_per_op = vector_ops ? vector_read_bytes / vector_ops : 0};
}

bool select_by_graph_profile(DPOpGraph const& g, uint32_t tcm_size, size_t op_def_count, bool& on_trial) {
  GraphProfile const of_graph = measure_profile(g, op_def_count);
  ProfileGroup const& group =
      *std::ranges::find_if(groups, [&](ProfileGroup const& p) { return tcm_size <= p.tcm_size; });

  std::optional<bool> answer;
  int confidence = a_guess;
  // The first figure that decides also fixes the confidence. With 2 MB of fast memory, an average
  // of 1500000 passes the sure bounds undecided but exceeds 1260000; if no other sure bound
  // decides, the answer is no at 70.
  for (ProfileBounds const& p : group.profiles)
    for (auto const& [bounds, value] : {std::pair(p.avg_layer_size, of_graph.avg_layer_size),
                                        {p.total_block_size, of_graph.total_block_size},
                                        {p.peak_tcm_usage, of_graph.peak_tcm_usage}})
      if (!answer && (answer = bounds.prefers_cuts(value))) confidence = p.confidence;
  if (!answer)
    answer =
        of_graph.zel_output_share > group.least_share && of_graph.zel_read_bytes_per_op < group.read_limit;

  // With a threshold of 80, an answer at 70 returns no and leaves the trial running; one at 90
  // ends it.
  if (on_trial && int(g.graph.options.seq_select_confidence_threshold) > confidence) return false;
  on_trial = false;
  return *answer;
}
