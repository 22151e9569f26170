/*
 * Measures how much fast memory ops need, alone or in a given order, and gives it as a number, a
 * file or log rows. steps_of() lists the ops of each step, and BlockLives finds from these the
 * first and last step that use a block; the peak and the file add and subtract its bytes there.
 * TcmTrace starts from the same lives but also follows the spill marks on the edges, so a block
 * can leave and come back in between.
 */
#include "src/seq/tcm_report.h"

#include <fstream>
#include <unordered_map>
#include <unordered_set>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/fa_alloc/plan.h"

LargestOp check_single_op_tcm(DPOpGraph const& g) {
  LargestOp largest = {nullptr, 0};
  for (auto const& n : g.nodes()) {
    pelk::BlockSet blocks = n->op->input_output_blocks(true, int(MemoryClass::TCM));
    n->op->input_output_blocks(false, int(MemoryClass::TCM)).each([&](void* id, auto) { blocks.insert(id); });
    uint64_t need = 0;
    blocks.each([&](void* id, auto) { need += g.graph.allocator->block_size(id); });
    // The test for null lets the first op in even if it needs 0 bytes; on a tie the earlier op
    // stays.
    if (!largest.node || need > largest.bytes) largest = {n.get(), need};
  }
  return largest;
}

// ---- Which steps use a block

namespace {

// Of each step: its op, and those without a node that run right before it.
std::vector<TcmStep> steps_of(DPOrder const& order) {
  std::vector<TcmStep> steps;
  // An op without a node may be on the edges to several readers; it counts at the first of them in
  // the order.
  std::unordered_set<Op const*> seen;
  for (DPOpNode const* const n : order) {
    steps.push_back({n->type, {n->op}});
    for (auto const& [producer, edge] : n->predecessors)
      std::ranges::copy_if(edge->bypassed, std::back_inserter(steps.back().ops),
                           [&](Op const* op) { return seen.insert(op).second; });
  }
  return steps;
}

// A block in the fast memory counts once, whoever writes into it: from the first step that uses it to the
// last.
struct BlockLife {
  uint64_t bytes;
  size_t first, last;
};

class BlockLives {
 public:
  BlockLives(fa::FancyAllocator& allocator, std::vector<TcmStep> const& steps) : used_(steps.size()) {
    for (size_t step = 0; step < steps.size(); ++step)
      for (Op const* const op : steps[step].ops)
        for (bool const input : {false, true})
          fa::each_block(allocator, *op, input, MemoryClass::TCM, [&](fa::BlockRecord const& b) {
            void* const id = allocator.id_of(b);
            BlockLife const first = {fa::round_up(b.size, fa::unit_bytes), step, step};
            // try_emplace leaves a known block as it is, so `first` stays while `last` moves on:
            // use at steps 2, 5 and 7 gives 2 and 7.
            lives_.try_emplace(id, first).first->second.last = step;
            if (used_[step].empty() || used_[step].back() != id) used_[step].push_back(id);
          });
  }
  BlockLife const& operator[](void* block) const { return lives_.at(block); }
  std::vector<void*> const& used_at(size_t step) const { return used_[step]; }  // perhaps more than once

  struct Change {
    uint64_t begin = 0, end = 0;  // bytes of the blocks that a step is the first to use, or the last
  };
  std::vector<Change> changes() const {
    std::vector<Change> all(used_.size());
    for (auto const& [block, life] : lives_) {
      all[life.first].begin += life.bytes;
      all[life.last].end += life.bytes;
    }
    return all;
  }

 private:
  std::unordered_map<void*, BlockLife> lives_;
  std::vector<std::vector<void*>> used_;
};

}  // namespace

uint32_t block_peak_tcm(DPOpGraph const& g, DPOrder const& order) {
  uint64_t in_use = 0, most = 0;
  // changes() returns a vector of its own, so the loop can outlive the temporary BlockLives.
  for (auto const [begin, end] : BlockLives(*g.graph.allocator, steps_of(order)).changes()) {
    // New blocks are added before those used for the last time are taken off, as both are there
    // while the step runs. With 100 units in steps 0 to 1 and 200 in steps 1 to 2, the peak is
    // 300.
    most = std::max(most, in_use += begin);
    in_use -= end;
  }
  return saturated(most);
}

void write_tcm_usage_csv(fa::FancyAllocator& allocator, std::vector<TcmStep> const& steps, char const* path) {
  std::ofstream file(path);
  // A locale with thousands separators could put commas into the numbers and break the columns.
  file.imbue(std::locale::classic());
  file << "node,phase,tcm_usage\n";
  std::vector<BlockLives::Change> const changes = BlockLives(allocator, steps).changes();
  uint64_t in_use = 0;
  for (size_t step = 0; step < steps.size(); ++step) {
    auto const note = [&](char const* phase) {
      file << steps[step].name.view() << ',' << phase << ',' << in_use << '\n';
    };
    note("deallocate_start");
    in_use += changes[step].begin;
    note("allocate");
    in_use -= changes[step].end;
    note("deallocate_end");
  }
}
void write_tcm_usage_csv(DPOpGraph const& g, DPOrder const& order, char const* path) {
  write_tcm_usage_csv(*g.graph.allocator, steps_of(order), path);
}

// ---- What comes and goes

namespace {

class TcmTrace {
 public:
  TcmTrace(DPOpGraph const& g, DPOrder const& order)
      : order_(order), places_(order), lives_(*g.graph.allocator, steps_of(order)) {}

  void print() {
    for (step_ = 0; step_ < order_.size(); ++step_) {
      DPOpNode const& n = *order_[step_];
      Blocks const used(lives_.used_at(step_).begin(), lives_.used_at(step_).end());
      Blocks back, unread;
      for (void* const block : used) {
        if (lives_[block].first < step_) back.insert(block);
        if (lives_[block].last == step_) unread.insert(block);
      }
      // Fills have to come first: what is left for output_alloc is then just the blocks used for
      // the first time. The other way round, returning blocks would show up as outputs.
      come("fill_alloc", back);
      come("output_alloc", used);
      // What the op has written leaves at once if no later reader finds it there. No fill is
      // involved yet, hence 0.
      go("spill_dealloc", away_for_all(n, 0));
      for (auto const& [producer, edge] : n.predecessors)
        go("final_dealloc", away_for_all(*producer, edge->spill_id));
      // go() passes over what has left already, so a block that is in several of these sets is
      // subtracted once.
      go("final_dealloc", unread);
    }
    log_line("Non zeroed ops");  // a list of those whose data stays, which is empty
  }

 private:
  using Blocks = std::set<void*>;

  // What none of the later readers finds in fast memory. Those that a fill with this id serves do.
  Blocks away_for_all(DPOpNode const& producer, uint32_t filled_id) const {
    // Unset until a later reader turns up, which tells that case from edges that have no block in
    // common.
    std::optional<Blocks> common;
    for (auto const& [reader, edge] : producer.successors) {
      if (reader->place <= step_) continue;
      // One reader that still finds the data keeps all of it. With later readers under ids 3 and
      // 5, a call for 3 gives nothing, and a call for 4 gives the blocks spilled on both edges.
      if (!edge->spilled || edge->spill_id == filled_id) return {};
      Blocks blocks;
      each_spilled_block(producer, *edge, *reader, [&](void* block, uint32_t) { blocks.insert(block); });
      if (!common)
        common = blocks;
      else
        std::erase_if(*common, [&](void* block) { return !blocks.contains(block); });
    }
    return common.value_or(Blocks());
  }

  void come(char const* what, Blocks const& blocks) {
    // Only blocks that were away are counted, so blocks that are already there add no row.
    std::map<size_t, int64_t> bytes;  // by the step that was the first to write them
    for (void* const block : blocks)
      if (there_.insert(block).second) bytes[lives_[block].first] += int64_t(lives_[block].bytes);
    note(what, bytes);
  }
  void go(char const* what, Blocks const& blocks) {
    std::map<size_t, int64_t> bytes;
    for (void* const block : blocks)
      if (there_.erase(block)) bytes[lives_[block].first] -= int64_t(lives_[block].bytes);
    note(what, bytes);
  }
  void note(char const* what, std::map<size_t, int64_t> const& changes) {
    for (auto const& [writer, bytes] : changes) {
      most_ = std::max(most_, in_use_ += bytes);
      log_line("%zu,%s,%zu,%zu,%zu,%zu\n", step_, what, writer, size_t(std::abs(bytes)), size_t(in_use_),
               size_t(most_));
    }
  }

  DPOrder const& order_;
  Places<DPOpNode> const places_;
  BlockLives const lives_;
  Blocks there_;
  size_t step_ = 0;
  int64_t in_use_ = 0, most_ = 0;
};

}  // namespace

void print_tcm_phase_rows(DPOpGraph const& g, DPOrder const& order) { TcmTrace(g, order).print(); }
