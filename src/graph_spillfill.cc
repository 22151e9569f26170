// Where the ops of a run list hold more than a share of the fast memory, blocks that nobody needs for a while
// go to main memory, and come back right before their next use.
//
// Blocks of one tensor may go at different times, and come back at different times where other tensors share
// them. So a tensor has versions: what a spill has left of it, then what each fill makes of the version
// before. Ops read the last one, which has all blocks; the others only lead from fill to fill.
#include <algorithm>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/spillfill_types.h"
#include "src/dma_control.h"
#include "src/fa_plan.h"

namespace {

constexpr int tcm = int(MemoryClass::TCM);
constexpr uint64_t whole_units(uint64_t bytes) {
  return (bytes + fa::unit_bytes - 1) / fa::unit_bytes * fa::unit_bytes;
}

// Steps are places in the run list as it was before the pass.
class SpillFillPass {
 public:
  explicit SpillFillPass(Graph&);
  GraphStatus run();

 private:
  struct Block {
    void* id;
    uint64_t bytes;
    std::vector<uint32_t> uses;  // steps
    bool stays;
  };
  struct Version {
    Tensor* tensor;
    uint32_t step;    // behind which it stands for the tensor
    uint32_t number;  // in the order in which all are made
    Op* fill;         // that makes it; null for the first one
  };
  struct LiveTensor {
    std::vector<Version> versions;  // the present one and those to come
    uint32_t last_use;
  };
  struct Idle {
    uint32_t next_use;
    Block* block;
  };

  void survey(Op const&, uint32_t step);
  void go_to(uint32_t step);
  std::vector<Idle> idle_blocks(uint32_t step) const;
  std::vector<LiveTensor*> holders(pelk::BlockSet const&) const;
  std::vector<Op*> ops_at(std::vector<uint32_t> steps) const;
  GraphStatus spill(std::span<Idle const>, uint32_t step, size_t position);

  Graph& graph_;
  std::vector<uint64_t> in_use_;     // at each step, in bytes
  std::vector<size_t> position_;     // of each step's op in the run list now
  std::vector<LiveTensor> tensors_;  // by their first step
  pelk::minObj::hashmap<Tensor const*, uint32_t, false> tensor_index_;
  std::vector<Block> blocks_;  // as the allocator counts them
  std::vector<Block*> by_first_use_;
  std::vector<LiveTensor*> live_tensors_;
  std::vector<Block*> live_blocks_;
  size_t next_tensor_ = 0, next_block_ = 0;  // which do not live yet
  uint32_t next_number_ = 0;
};

// ---- What the ops use

SpillFillPass::SpillFillPass(Graph& g)
    : graph_(g), in_use_(g.run_list.size() + 1), blocks_(g.allocator->blocks().size()) {
  for (uint32_t step = 0; step < g.run_list.size(); ++step) {
    position_.push_back(step);
    if (!g.run_list[step]->is_const()) survey(*g.run_list[step], step);
  }
  for (Block const* const b : by_first_use_)
    in_use_[b->uses.front()] += b->bytes, in_use_[b->uses.back() + 1] -= b->bytes;
  for (size_t step = 1; step < in_use_.size(); ++step) in_use_[step] += in_use_[step - 1];
}

void SpillFillPass::survey(Op const& op, uint32_t step) {
  auto const [inputs, outputs] = op.num_inputs_outputs();
  for (uint32_t i = 0; i < outputs; ++i) {
    auto* const t = const_cast<Tensor*>(op.get_input_output(i, false));
    tensor_index_[t] = uint32_t(tensors_.size());
    tensors_.push_back({{{t, step, next_number_++, nullptr}}, step});
  }
  for (uint32_t i = 0; i < inputs; ++i)
    if (auto const* const known = tensor_index_.find(op.get_input_output(i, true)))
      tensors_[known->value].last_use = step;
  fa::FancyAllocator& allocator = *graph_.allocator;
  for (bool const input : {true, false})
    each_block(allocator, op, input, [&](fa::BlockRecord& record) {
      if (record.mem_class != MemoryClass::TCM) return;
      Block& b = blocks_[&record - allocator.blocks().data()];
      if (b.uses.empty()) {
        b.id = allocator.id_of(record), b.bytes = whole_units(record.size);
        by_first_use_.push_back(&b);
      }
      if (b.uses.empty() || b.uses.back() != step) b.uses.push_back(step);
      b.stays |= !input && op.get_flag_word() & (pelk::for_dma | pelk::move_early);
    });
}

// ---- Step by step

GraphStatus SpillFillPass::run() {
  uint64_t const size = graph_.allocator->tcm_size();
  double const budget = double(size) * graph_.options.sched_threshold_ratio;
  for (uint32_t step = 0; step < position_.size(); ++step) {
    if (double(in_use_[step]) <= budget) continue;
    go_to(step);
    std::vector<Idle> const idle = idle_blocks(step);
    uint64_t idle_bytes = 0;
    for (Idle const& i : idle) idle_bytes += i.block->bytes;
    if (in_use_[step] - idle_bytes > size) {
      Op const& op = *graph_.run_list[position_[step]];
      log_line(
          "tarsine/src/graph_spillfill:1042:Unable to reduce VTCM usage below 0x%llx by spilling! "
          "total_sizes[%d] == %d, spillable_blocks_size==%d\n",
          size + 0ull, int(step), int(in_use_[step]), int(idle_bytes));
      log_line("tarsine/src/graph_spillfill:1045:ID=%llx type: %s\n", op.id() + 0ull, op.true_name());
      return 14;
    }
    // Those that come back together go together, behind those of this step that went before.
    size_t spills = 0;
    for (auto from = idle.begin(); from != idle.end() && double(in_use_[step]) > budget;) {
      auto const to =
          std::find_if(from, idle.end(), [&](Idle const& i) { return i.next_use != from->next_use; });
      GraphStatus const status = spill({from, to}, step, position_[step - 1] + 1 + spills++);
      if (failed(status)) return status;
      from = to;
    }
  }
  return 0;
}

void SpillFillPass::go_to(uint32_t step) {
  for (; next_tensor_ < tensors_.size() && tensors_[next_tensor_].versions[0].step < step; ++next_tensor_)
    live_tensors_.push_back(&tensors_[next_tensor_]);
  for (; next_block_ < by_first_use_.size() && by_first_use_[next_block_]->uses[0] < step; ++next_block_)
    if (!by_first_use_[next_block_]->stays) live_blocks_.push_back(by_first_use_[next_block_]);
  for (LiveTensor* const t : live_tensors_) {
    auto const next = std::find_if(t->versions.begin() + 1, t->versions.end(),
                                   [&](Version const& v) { return v.step >= step; });
    t->versions.erase(t->versions.begin(), next - 1);
  }
  std::erase_if(live_tensors_, [&](LiveTensor* t) { return t->versions.size() == 1 && t->last_use < step; });
  std::erase_if(live_blocks_, [&](Block* b) { return b->uses.back() < step; });
}

// Those that are needed last come first.
std::vector<SpillFillPass::Idle> SpillFillPass::idle_blocks(uint32_t step) const {
  // Flat tensors that share a block may begin at different places of it, which only the ops that make them
  // know. It can go while there is one of them, but not while there are several.
  pelk::minObj::hashmap<void*, uint32_t, false> flat_tensors;
  for (LiveTensor const* const t : live_tensors_) {
    auto const* const flat = dynamic_cast<LayoutTensor const*>(t->versions[0].tensor);
    if (flat && flat->def().layout.storage != LayoutDef::blocked) ++flat_tensors[*flat->blocktab_ptr()];
  }
  std::vector<Idle> idle;
  for (Block* const b : live_blocks_) {
    auto const next = std::ranges::lower_bound(b->uses, step);
    if (next == b->uses.begin() || next == b->uses.end() || *next == step) continue;
    auto const* const flat = flat_tensors.find(b->id);
    if (!flat || flat->value == 1) idle.push_back({*next, b});
  }
  std::sort(idle.begin(), idle.end(), [](Idle const& a, Idle const& b) {
    return a.next_use != b.next_use ? a.next_use > b.next_use : a.block->id < b.block->id;
  });
  return idle;
}

// ---- One group

std::vector<SpillFillPass::LiveTensor*> SpillFillPass::holders(pelk::BlockSet const& blocks) const {
  std::vector<LiveTensor*> all;
  for (LiveTensor* const t : live_tensors_) {
    auto const table = pelk::block_table(*t->versions[0].tensor).blocks;
    if (std::any_of(table.begin(), table.end(), [&](void* b) { return blocks.count(b); })) all.push_back(t);
  }
  std::sort(all.begin(), all.end(),
            [](auto* a, auto* b) { return a->versions[0].number < b->versions[0].number; });
  return all;
}

// The ops of some steps, with all that the pass has put right before them.
std::vector<Op*> SpillFillPass::ops_at(std::vector<uint32_t> steps) const {
  std::sort(steps.begin(), steps.end());
  steps.erase(std::unique(steps.begin(), steps.end()), steps.end());
  std::vector<Op*> ops;
  for (uint32_t const step : steps)
    ops.insert(ops.end(), graph_.run_list.begin() + position_[step - 1] + 1,
               graph_.run_list.begin() + position_[step] + 1);
  return ops;
}

GraphStatus SpillFillPass::spill(std::span<Idle const> idle, uint32_t step, size_t position) {
  uint32_t const back = idle[0].next_use;
  pelk::SpillFillRequest request{};
  std::vector<uint32_t> later;  // steps that have to do with the blocks
  auto const concerns = [&](uint32_t s) {
    if (s > step) later.push_back(s);
  };
  for (Idle const& i : idle) {
    request.blocks.insert(i.block->id);
    std::ranges::for_each(i.block->uses, concerns);
  }
  std::vector<LiveTensor*> const tensors = holders(request.blocks);
  if (tensors.empty()) return 0;
  for (LiveTensor const* const t : tensors) {
    pelk::SpilledTensor& spilled = request.tensors.emplace_back(pelk::SpilledTensor{t->versions[0].tensor});
    for (Version const& v : std::span(t->versions).subspan(1)) {
      concerns(v.step);
      if (v.step < back) spilled.current = v.tensor, spilled.fills.push_back(v.fill);
    }
  }
  request.id_hint = graph_.run_list[position_[tensors[0]->versions[0].step]]->id();

  pelk::SpillFillPair made;
  GraphStatus const status =
      graph_.insert_spill_fill_pair(request, position, position_[back - 1] + 1, ops_at(later), made);
  if (failed(status)) return status;
  uint64_t bytes = 0;
  for (Idle const& i : idle) {
    Block& b = *i.block;
    auto const* const moved = made.blocks.find(b.id);
    if (!moved) continue;
    b.id = moved->value;
    b.uses.erase(b.uses.begin(), std::ranges::lower_bound(b.uses, back));
    bytes += b.bytes;
  }
  for (size_t s = step; s < position_.size(); ++s) {
    position_[s] += s < back ? 1 : 2;
    if (s < back) in_use_[s] -= bytes;
  }

  for (size_t i = 0; i < tensors.size(); ++i) {
    std::vector<Version>& versions = tensors[i]->versions;
    FilledTensor const now = made.inputs.at(request.tensors[i].current);
    versions.insert(versions.begin() + 1 + request.tensors[i].fills.size(),
                    {now.fill, back, next_number_++, made.fill});
    if (now.spill_duplicate)
      versions[0] = {now.spill_duplicate, step - 1, next_number_++, nullptr};
    else
      versions.erase(versions.begin());
  }
  return 0;
}

}  // namespace

GraphStatus Graph::insert_spill_fill() { return SpillFillPass(*this).run(); }

GraphStatus Graph::check_op_tcm_size() {
  uint32_t const size = allocator->tcm_size();
  GraphStatus result = 0;
  for (auto const& [id, op] : op_map) {
    pelk::BlockSet blocks = op->input_output_blocks(true, tcm);
    op->input_output_blocks(false, tcm).each([&](void* b, auto) { blocks.insert(b); });
    uint64_t need = 0;
    blocks.each([&](void* b, auto) {
      if (allocator->block_is_tcm(b)) need += whole_units(allocator->block_size(b));
    });
    if (need <= size) continue;
    OpDef const* const def = find({id});
    log_line(
        "tarsine/src/graph_spillfill:799:A single op: %s (0x%llx) requires 0x%x bytes of TCM, which is "
        "greater than the TCM size of 0x%llx!\n",
        def ? def->name.c_str() : "", (unsigned long long)uint32_t(id), unsigned(need), size + 0ull);
    result = 13;
  }
  return result;
}
