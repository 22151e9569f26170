// Where the ops of a run list hold more than a share of the fast memory, blocks that nobody needs for a while
// go to main memory, and come back right before their next use.
//
// Blocks of one tensor may go at different times, and come back at different times where other tensors share
// them. So a tensor has versions: what a spill has left of it, then what each fill makes of the version
// before. Ops read the last one, which has all blocks; the others only lead from fill to fill.
#include <algorithm>
#include <deque>
#include <map>
#include <numeric>
#include <optional>
#include <set>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/fa_alloc/plan.h"
#include "src/transfers/block_moves.h"

namespace {

// Whether the op finds its output, which is only a part, in a flat tensor that has all of the block: then it
// does so wherever the block is.
bool finds_a_part(fa::FancyAllocator& allocator, Op const& op) {
  auto const [inputs, outputs] = op.num_inputs_outputs();
  if (inputs == 0 || outputs != 1) return false;
  Tensor const &whole = *op.get_input_output(0, true), &part = *op.get_input_output(0, false);
  return pelk::is_part_of_block(allocator, part) && whole.raw_data() == part.raw_data() &&
         !pelk::is_part_of_block(allocator, whole);
}

uint64_t tcm_bytes(fa::BlockRecord const& block) { return fa::round_up(block.size, fa::unit_bytes); }

// Steps are places in the run list as it was before the pass.
class SpillFillPass {
 public:
  explicit SpillFillPass(Graph&, pelk::SpillPlan const* = nullptr);
  GraphStatus run(double budget);

 private:
  struct Block {
    void* id;  // changes with each fill
    uint64_t bytes;
    std::vector<uint32_t> uses;           // steps, ascending; from its last fill on
    uint32_t last_write;                  // the step
    bool pinned;                          // an op writes it ahead of time: it is counted, but never spilled
    std::optional<uint32_t> only_holder;  // the number of a flat tensor that came back apart
  };
  struct Version {
    Tensor const* tensor;
    uint32_t step;    // behind which it stands for the tensor
    uint32_t number;  // in the order in which all are made
    Op* fill;         // that makes it; null for the first one
  };
  class LiveTensor {
   public:
    LiveTensor(Version const& first, bool is_flat)
        : last_use(first.step), flat(is_flat), written_at_(first.step), versions_{first} {}

    Version const& present() const { return versions_.front(); }
    std::span<Version const> to_come() const { return std::span(versions_).subspan(1); }

    // Drops the versions that have been replaced before the step, and tells whether the tensor lives then.
    bool lives_at(uint32_t step) {
      while (versions_.size() > 1 && versions_[1].step < step) versions_.erase(versions_.begin());
      return written_at_ < step && (versions_.size() > 1 || last_use >= step);
    }
    // The present version, and what the fills before a step make of it.
    pelk::SpilledTensor as_spilled_until(uint32_t step) const {
      pelk::SpilledTensor spilled{present().tensor};
      for (Version const& later : to_come()) {
        if (later.step >= step) break;
        spilled.current = later.tensor;
        spilled.fills.push_back(later.fill);
      }
      return spilled;
    }
    // Takes note of a pair: `filled` joins those to come, and what the spill has left becomes the present
    // one.
    void note_pair(std::optional<Version> const& rest, Version const& filled) {
      auto const later =
          std::ranges::find_if(to_come(), [&](Version const& v) { return v.step >= filled.step; });
      versions_.insert(versions_.begin() + 1 + (later - to_come().begin()), filled);
      if (rest)
        versions_[0] = *rest;
      else
        versions_.erase(versions_.begin());
    }

    uint32_t last_use;
    bool flat;

   private:
    uint32_t written_at_;            // the step
    std::vector<Version> versions_;  // the present one and those to come, by their steps
  };
  struct Idle {
    uint32_t next_use;
    Block* block;
  };
  using BlockAndTensor = std::pair<uint32_t, uint32_t>;  // their numbers

  void survey(Op const&, uint32_t step);
  void go_to(uint32_t step);
  std::vector<Idle> idle_blocks(uint32_t step);
  bool can_go(Block const&, uint32_t step);
  bool is_planned(Idle const&) const;
  // f(tensor) for those that have had the block, perhaps before it has moved.
  template <class F> void each_holder(Block const& b, F f) {
    if (b.only_holder) return f(*b.only_holder);
    uint32_t const index = uint32_t(&b - blocks_.data());
    for (auto const& [block, tensor] : std::ranges::equal_range(holders_, index, {}, &BlockAndTensor::first))
      f(tensor);
  }
  std::vector<LiveTensor*> live_holders(std::span<Idle const>, pelk::BlockSet const&, uint32_t step);
  std::vector<Op*> ops_at(std::vector<uint32_t> steps) const;
  GraphStatus relieve_all(double budget);
  GraphStatus relieve(uint32_t step, double budget);
  template <class F> GraphStatus spill_until(F enough, std::span<Idle const>, uint32_t step);
  GraphStatus spill(std::span<Idle const> group, uint32_t step);
  void count_as_away(std::span<Idle const> group, uint32_t step, TensorBlockReplacer const&);
  void note_apart(LiveTensor const&, Tensor const& filled, uint32_t back,
                  std::vector<uint32_t> const& concerned);

  Graph& graph_;
  pelk::SpillPlan const* const plan_;
  std::vector<Op*> ops_;  // of the steps
  struct Added {
    std::vector<Op*> spills, fills;
  };
  std::vector<Added> before_;           // the op of each step, in this order
  std::vector<uint64_t> in_use_;        // at each step, in bytes
  std::vector<uint32_t> concerned_by_;  // at each step, the last group that has left and is used there
  std::vector<LiveTensor> tensors_;     // in fast memory, by their first step
  pelk::minObj::hashmap<Tensor const*, uint32_t, false> tensor_index_;
  std::vector<Block> blocks_;            // as the allocator counts them
  std::deque<Block> apart_;              // of flat tensors that once were parts of others
  std::vector<BlockAndTensor> holders_;  // which tensors have a block; sorted
  std::vector<Block*> by_first_use_;
  std::vector<Block*> live_blocks_;       // but for those that are away
  size_t next_block_ = 0;                 // which doesn't live yet
  std::multimap<uint32_t, Block*> away_;  // by their next use
  uint32_t next_number_ = 0;
  uint32_t groups_spilled_ = 0;
};

// ---- What the ops use

SpillFillPass::SpillFillPass(Graph& g, pelk::SpillPlan const* plan)
    : graph_(g),
      plan_(plan),
      ops_(g.run_list),
      before_(ops_.size()),
      in_use_(ops_.size() + 1),
      concerned_by_(ops_.size()),
      blocks_(g.allocator->blocks().size()) {
  for (uint32_t step = 0; step < ops_.size(); ++step)
    if (!ops_[step]->is_const()) survey(*ops_[step], step);
  std::ranges::sort(holders_);
  for (Block const* const b : by_first_use_) {  // only the changes for now
    in_use_[b->uses.front()] += b->bytes;
    in_use_[b->uses.back() + 1] -= b->bytes;
  }
  std::partial_sum(in_use_.begin(), in_use_.end(), in_use_.begin());
}

void SpillFillPass::survey(Op const& op, uint32_t step) {
  auto const [inputs, outputs] = op.num_inputs_outputs();
  for (uint32_t i = 0; i < outputs; ++i) {
    auto const* const t = dynamic_cast<LayoutTensor const*>(op.get_input_output(i, false));
    if (!t || !t->def().tcm()) continue;
    uint32_t const index = tensor_index_[t] = uint32_t(tensors_.size());
    tensors_.emplace_back(Version{t, step, next_number_++, nullptr},
                          t->def().layout.storage != LayoutDef::blocked);
    pelk::MemBlockEnumWrapper note([&](Tensor const*, MemoryClass, std::span<void* const> table) {
      for (void* const id : table)
        if (fa::BlockRecord const* const record = graph_.allocator->block(id))
          holders_.emplace_back(graph_.allocator->index_of(*record), index);
    });
    t->enum_memory_blocks(note);
  }
  for (uint32_t i = 0; i < inputs; ++i)
    if (auto const* const known = tensor_index_.find(op.get_input_output(i, true)))
      tensors_[known->value].last_use = step;
  fa::FancyAllocator& allocator = *graph_.allocator;
  bool const writes = !finds_a_part(allocator, op);
  bool const writes_early = op.get_flag_word() & (pelk::for_dma | pelk::move_early);
  for (bool const input : {true, false})
    each_block(allocator, op, input, MemoryClass::TCM, [&](fa::BlockRecord& record) {
      Block& b = blocks_[allocator.index_of(record)];
      if (b.uses.empty()) {
        b.id = allocator.id_of(record);
        b.bytes = tcm_bytes(record);
        by_first_use_.push_back(&b);
      }
      if (b.uses.empty() || b.uses.back() != step) b.uses.push_back(step);
      if (!input && writes) b.last_write = step;
      b.pinned |= !input && writes_early;
    });
}

// ---- Step by step

// The pairs get into the run list all at once, when they are there.
GraphStatus SpillFillPass::run(double budget) {
  GraphStatus const status = relieve_all(budget);
  graph_.run_list.clear();
  for (uint32_t step = 0; step < ops_.size(); ++step) {
    for (std::vector<Op*> const* const added : {&before_[step].spills, &before_[step].fills})
      graph_.run_list.insert(graph_.run_list.end(), added->begin(), added->end());
    graph_.run_list.push_back(ops_[step]);
  }
  return status;
}

GraphStatus SpillFillPass::relieve_all(double budget) {
  for (uint32_t step = 0; step < ops_.size(); ++step) {
    if (double(in_use_[step]) <= budget) continue;
    go_to(step);
    if (GraphStatus const status = relieve(step, budget)) return status;
  }
  return 0;
}

// Spills idle blocks until the step keeps to the budget, or none are left. Only the whole size is a must.
GraphStatus SpillFillPass::relieve(uint32_t step, double budget) {
  std::vector<Idle> idle = idle_blocks(step);
  uint64_t const tcm_size = graph_.allocator->tcm_size();
  uint64_t idle_bytes = 0;
  for (Idle const& i : idle) idle_bytes += i.block->bytes;
  if (in_use_[step] - idle_bytes > tcm_size) {
    Op const& op = *ops_[step];
    log_line(
        "tarsine/src/graph_spillfill:1042:Unable to reduce VTCM usage below 0x%llx by spilling! "
        "total_sizes[%d] == %d, spillable_blocks_size==%d\n",
        tcm_size + 0ull, int(step), int(in_use_[step]), int(idle_bytes));
    log_line("tarsine/src/graph_spillfill:1045:ID=%llx type: %s\n", op.id() + 0ull, op.true_name());
    return status::out_of_vtcm;
  }
  auto const enough = [&] { return double(in_use_[step]) <= budget; };
  if (!plan_) return spill_until(enough, idle, step);
  auto const others = std::ranges::stable_partition(idle, [&](Idle const& i) { return is_planned(i); });
  GraphStatus const status = spill_until(enough, {idle.begin(), others.begin()}, step);
  double const limit = budget > 0 ? budget : double(tcm_size);  // 0: what is planned leaves, but no others
  return status ? status : spill_until([&] { return double(in_use_[step]) <= limit; }, others, step);
}

// Those that come back together go together. The spills come before the fills for this step.
template <class F>
GraphStatus SpillFillPass::spill_until(F enough, std::span<Idle const> idle, uint32_t step) {
  for (auto from = idle.begin(); from != idle.end() && !enough();) {
    auto const to =
        std::find_if(from, idle.end(), [&](Idle const& i) { return i.next_use != from->next_use; });
    if (GraphStatus const status = spill({from, to}, step)) return status;
    from = to;
  }
  return 0;
}

// Brings up to date which blocks live and are there.
void SpillFillPass::go_to(uint32_t step) {
  for (; next_block_ < by_first_use_.size() && by_first_use_[next_block_]->uses[0] < step; ++next_block_)
    if (!by_first_use_[next_block_]->pinned) live_blocks_.push_back(by_first_use_[next_block_]);
  for (; !away_.empty() && away_.begin()->first < step; away_.erase(away_.begin()))
    live_blocks_.push_back(away_.begin()->second);
  std::erase_if(live_blocks_, [&](Block* b) { return b->uses.back() < step; });
}

// Flat tensors that share a block but aren't all of it come back apart. So none may be written any more.
bool SpillFillPass::can_go(Block const& b, uint32_t step) {
  if (b.last_write < step) return true;
  uint32_t all = 0, parts = 0;
  each_holder(b, [&](uint32_t tensor) {
    LiveTensor& t = tensors_[tensor];
    if (!t.flat || !t.lives_at(step) || t.present().tensor->raw_data() != b.id) return;
    ++all;
    parts += pelk::is_part_of_block(*graph_.allocator, *t.present().tensor);
  });
  return all < 2 || parts == 0;
}

// The blocks that were used before the step and will be behind it. Those that are needed last come first.
std::vector<SpillFillPass::Idle> SpillFillPass::idle_blocks(uint32_t step) {
  std::vector<Idle> idle;
  for (Block* const b : live_blocks_)
    if (auto const next = std::ranges::lower_bound(b->uses, step);
        next != b->uses.end() && *next != step && can_go(*b, step))
      idle.push_back({*next, b});
  std::sort(idle.begin(), idle.end(), [](Idle const& a, Idle const& b) {
    return a.next_use != b.next_use ? a.next_use > b.next_use : a.block->id < b.block->id;
  });
  return idle;
}

bool SpillFillPass::is_planned(Idle const& idle) const {
  fa::FancyAllocator& allocator = *graph_.allocator;
  Block const& b = *idle.block;  // which has had other numbers since the plan was made
  if (b.only_holder) return false;
  std::pair const leaving(allocator.id_of(allocator.blocks()[&b - blocks_.data()]),
                          *(std::ranges::lower_bound(b.uses, idle.next_use) - 1));
  return std::ranges::binary_search(plan_->leaving, leaving);
}

// ---- One group

// The live tensors that have one of the blocks, in the order in which they were made.
std::vector<SpillFillPass::LiveTensor*> SpillFillPass::live_holders(std::span<Idle const> group,
                                                                    pelk::BlockSet const& blocks,
                                                                    uint32_t step) {
  std::set<uint32_t> candidates;
  for (Idle const& idle : group)
    each_holder(*idle.block, [&](uint32_t tensor) { candidates.insert(tensor); });
  std::vector<LiveTensor*> all;
  for (uint32_t const i : candidates)
    if (LiveTensor& t = tensors_[i]; t.lives_at(step) && pelk::holds_any(*t.present().tensor, blocks))
      all.push_back(&t);
  std::ranges::sort(all, {}, [](LiveTensor const* t) { return t->present().number; });
  return all;
}

// The ops of some later steps, each of them once, with all that the pass has put right before them.
std::vector<Op*> SpillFillPass::ops_at(std::vector<uint32_t> steps) const {
  std::sort(steps.begin(), steps.end());
  std::vector<Op*> ops;
  for (uint32_t const step : steps) {
    ops.insert(ops.end(), before_[step].fills.begin(), before_[step].fills.end());
    ops.push_back(ops_[step]);
  }
  return ops;
}

// Adds the pair for blocks with the same next use.
GraphStatus SpillFillPass::spill(std::span<Idle const> group, uint32_t step) {
  uint32_t const back = group[0].next_use;
  pelk::SpillFillRequest request{};
  for (Idle const& idle : group) request.blocks.insert(idle.block->id);
  std::vector<LiveTensor*> const tensors = live_holders(group, request.blocks, step);
  if (tensors.empty()) return 0;  // nobody reads what they hold now

  std::vector<uint32_t> concerned;  // later steps that use the blocks, or fill their tensors
  ++groups_spilled_;
  auto const add = [&](uint32_t later) {  // mostly the same ones use all blocks
    if (std::exchange(concerned_by_[later], groups_spilled_) != groups_spilled_) concerned.push_back(later);
  };
  for (Idle const& idle : group)
    std::for_each(std::ranges::upper_bound(idle.block->uses, step), idle.block->uses.end(), add);
  for (LiveTensor const* const t : tensors) {
    request.tensors.push_back(t->as_spilled_until(back));
    for (Version const& later : t->to_come())
      if (later.step > step) add(later.step);
  }
  request.id_hint = ops_[tensors[0]->present().step]->id();

  pelk::SpillFillPair const made = graph_.make_spill_fill_pair(request);
  if (!pelk::use_moved(ops_at(concerned), made.inputs, made.blocks)) {
    log_line("tarsine/src/graph_spillfill:746:tensor input replace failed");
    return status::error;
  }
  before_[step].spills.push_back(made.spill);
  before_[back].fills.insert(before_[back].fills.begin(), made.fill);
  count_as_away(group, step, made.blocks);

  for (size_t i = 0; i < tensors.size(); ++i) {
    FilledTensor const now = made.inputs.at(request.tensors[i].current);
    Version const filled = {now.fill, back, next_number_++, made.fill};
    std::optional<Version> rest;
    if (now.spill_duplicate) rest = {now.spill_duplicate, step - 1, next_number_++, nullptr};
    tensors[i]->note_pair(rest, filled);
    if (pelk::is_part_of_block(*graph_.allocator, *request.tensors[i].tensor))
      note_apart(*tensors[i], *now.fill, back, concerned);
  }
  return 0;
}

// A tensor that has come back with a block of its own, which others had too, may leave again with that.
void SpillFillPass::note_apart(LiveTensor const& t, Tensor const& filled, uint32_t back,
                               std::vector<uint32_t> const& concerned) {
  Block& b = apart_.emplace_back();
  b.id = filled.raw_data();
  b.bytes = tcm_bytes(*graph_.allocator->block(b.id));
  b.only_holder = uint32_t(&t - tensors_.data());
  for (uint32_t const step : concerned) {
    Op const& op = *ops_[step];
    for (uint32_t i = 0; i < op.num_inputs_outputs().inputs; ++i)
      if (op.get_input_output(i, true) == &filled && (b.uses.empty() || b.uses.back() != step))
        b.uses.push_back(step);
  }
  if (b.uses.empty()) b.uses.push_back(back);
  std::ranges::sort(b.uses);
  for (uint32_t s = back; s <= b.uses.back(); ++s) in_use_[s] += b.bytes;
  away_.emplace(back, &b);
}

// Takes note of a new pair: the blocks are new ones from their next use on.
void SpillFillPass::count_as_away(std::span<Idle const> group, uint32_t step,
                                  TensorBlockReplacer const& filled) {
  uint32_t const back = group[0].next_use;
  uint64_t bytes = 0;
  for (Idle const& idle : group) {
    Block& b = *idle.block;
    auto const* const moved = filled.find(b.id);
    if (!moved) continue;
    b.id = moved->value;
    b.uses.erase(b.uses.begin(), std::ranges::lower_bound(b.uses, back));
    bytes += b.bytes;
    if (tcm_bytes(*graph_.allocator->block(b.id)) == b.bytes) {
      away_.emplace(back, &b);
    } else {  // nobody needs all of it: its parts come back, and each has a block of its own then
      for (uint32_t s = back; s <= b.uses.back(); ++s) in_use_[s] -= b.bytes;
    }
  }
  std::erase_if(live_blocks_, [&](Block const* b) { return b->uses.front() >= step; });
  for (uint32_t s = step; s < back; ++s) in_use_[s] -= bytes;
}

// The blocks that an op reads or writes, each once.
uint64_t tcm_need(fa::FancyAllocator& allocator, Op const& op) {
  pelk::BlockSet seen;
  uint64_t need = 0;
  for (bool const input : {true, false})
    each_block(allocator, op, input, MemoryClass::TCM, [&](fa::BlockRecord& block) {
      if (seen.insert(&block)) need += tcm_bytes(block);
    });
  return need;
}

}  // namespace

GraphStatus Graph::insert_spill_fill() {
  return SpillFillPass(*this).run(double(allocator->tcm_size()) * options.sched_threshold_ratio);
}
GraphStatus pelk::insert_planned_spills(Graph& g, SpillPlan const& plan) {
  return SpillFillPass(g, &plan).run(double(plan.budget));
}

GraphStatus Graph::check_op_tcm_size() {
  uint32_t const size = allocator->tcm_size();
  GraphStatus result = 0;
  for (auto const& [id, op] : op_map) {
    uint64_t const need = tcm_need(*allocator, *op);
    if (need <= size) continue;
    OpDef const* const def = find({id});
    log_line(
        "tarsine/src/graph_spillfill:799:A single op: %s (0x%llx) requires 0x%x bytes of TCM, which is "
        "greater than the TCM size of 0x%llx!\n",
        def ? def->name.c_str() : "", uint32_t(id) + 0ull, unsigned(need), size + 0ull);
    result = status::op_too_large;
  }
  return result;
}
