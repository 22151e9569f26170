#include "src/seq/tcm_report.h"

#include <fstream>
#include <unordered_map>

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
    if (!largest.node || need > largest.bytes) largest = {n.get(), need};
  }
  return largest;
}

uint32_t write_tcm_usage_csv(DPOrder const& order, char const* path) {
  std::ofstream file;
  if (path) file.open(path);
  file.imbue(std::locale::classic());
  file << "node,phase,tcm_usage\n";
  std::unordered_map<DPOpNode const*, size_t> readers;  // still to come
  for (DPOpNode const* const n : order) readers[n] = n->successors.size();
  uint64_t in_use = 0, most = 0;
  for (DPOpNode const* const n : order) {
    auto const note = [&](char const* phase) {
      file << n->type.view() << ',' << phase << ',' << in_use << '\n';
    };
    note("deallocate_start");
    in_use += n->new_out_bytes;
    most = std::max(most, in_use);
    note("allocate");
    for (auto const& [producer, edge] : n->predecessors)
      if (auto const known = readers.find(producer); known != readers.end() && --known->second == 0)
        in_use -= producer->new_out_bytes;
    note("deallocate_end");
  }
  return saturated(most);
}

namespace {

class TcmTrace {
 public:
  TcmTrace(DPOpGraph const& g, DPOrder const& order)
      : allocator_(*g.graph.allocator), order_(order), places_(order), balance_(order.size()) {}

  uint32_t print() {
    std::vector<size_t> readers;  // still to come
    for (DPOpNode const* const n : order_) readers.push_back(n->successors.size());
    for (step_ = 0; step_ < order_.size(); ++step_) {
      DPOpNode const& n = *order_[step_];
      for (auto const& [producer, edge] : n.predecessors)
        note("fill_alloc", *producer, bytes(not_yet_back(*producer, *edge, n)));
      note("output_alloc", n, n.new_out_bytes);
      note("spill_dealloc", n, -bytes(away_for_all(n, 0)));
      for (auto const& [producer, edge] : n.predecessors)
        note("final_dealloc", *producer,
             --readers[producer->place] ? -bytes(away_for_all(*producer, edge->spill_id))
                                        : -int64_t(producer->new_out_bytes));
    }
    log_line("Non zeroed ops");
    for (size_t step = 0; step < order_.size(); ++step)
      if (balance_[step]) log_line("%zu,%zu\n", step, size_t(uint32_t(balance_[step])));
    return saturated(uint64_t(most_));
  }

 private:
  using Blocks = std::set<void*>;

  static Blocks spilled(DPOpNode const& producer, DPEdge const& edge, DPOpNode const& reader) {
    Blocks all;
    each_spilled_block(producer, edge, reader, [&](void* block, uint32_t) { all.insert(block); });
    return all;
  }
  // What an earlier reader hasn't brought back already.
  Blocks not_yet_back(DPOpNode const& producer, DPEdge const& edge, DPOpNode const& reader) const {
    Blocks blocks = spilled(producer, edge, reader);
    if (!blocks.empty())
      for (auto const& [other, way] : producer.successors)
        if (way->spill_id == edge.spill_id && other->place < step_)
          for (void* const block : spilled(producer, *way, *other)) blocks.erase(block);
    return blocks;
  }
  // What none of the later readers finds in fast memory. Those that a fill with this id serves do.
  Blocks away_for_all(DPOpNode const& producer, uint32_t filled_id) const {
    std::optional<Blocks> common;
    for (auto const& [reader, edge] : producer.successors) {
      if (reader->place <= step_) continue;
      if (!edge->spilled || edge->spill_id == filled_id) return {};
      Blocks const blocks = spilled(producer, *edge, *reader);
      if (!common)
        common = blocks;
      else
        std::erase_if(*common, [&](void* block) { return !blocks.contains(block); });
    }
    return common.value_or(Blocks());
  }
  int64_t bytes(Blocks const& blocks) const {
    int64_t sum = 0;
    for (void* const block : blocks) sum += allocator_.block_size(block);
    return sum;
  }

  void note(char const* what, DPOpNode const& writer, int64_t change) {
    if (!change) return;
    most_ = std::max(most_, in_use_ += change);
    balance_[writer.place] += change;
    log_line("%zu,%s,%zu,%zu,%zu,%zu\n", step_, what, size_t(writer.place), size_t(std::abs(change)),
             size_t(in_use_), size_t(most_));
  }

  fa::FancyAllocator& allocator_;
  DPOrder const& order_;
  Places<DPOpNode> const places_;
  std::vector<int64_t> balance_;  // of what each step has written
  size_t step_ = 0;
  int64_t in_use_ = 0, most_ = 0;
};

}  // namespace

uint32_t print_tcm_phase_rows(DPOpGraph const& g, DPOrder const& order) { return TcmTrace(g, order).print(); }

uint32_t block_peak_tcm(DPOpGraph const& g, DPOrder const& order) {
  fa::FancyAllocator& allocator = *g.graph.allocator;
  struct Life {
    uint64_t bytes;
    size_t first, last;
  };
  std::unordered_map<size_t, Life> lives;
  std::set<Op const*> seen;
  for (size_t step = 0; step < order.size(); ++step) {
    std::vector<Op const*> ops = {order[step]->op};
    for (auto const& [producer, edge] : order[step]->predecessors)
      std::ranges::copy_if(edge->bypassed, std::back_inserter(ops),
                           [&](Op* op) { return seen.insert(op).second; });
    for (Op const* const op : ops)
      for (bool const input : {false, true})
        fa::each_block(allocator, *op, input, MemoryClass::TCM, [&](fa::BlockRecord const& b) {
          Life const first = {fa::round_up(b.size, fa::unit_bytes), step, step};
          lives.try_emplace(allocator.index_of(b), first).first->second.last = step;
        });
  }
  std::vector<int64_t> change(order.size() + 1);
  for (auto const& [block, life] : lives) {
    change[life.first] += int64_t(life.bytes);
    change[life.last + 1] -= int64_t(life.bytes);
  }
  int64_t in_use = 0, most = 0;
  for (int64_t const c : change) most = std::max(most, in_use += c);
  return saturated(uint64_t(most));
}
