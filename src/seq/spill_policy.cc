#include "src/seq/spill_policy.h"

#include <unordered_map>

#include "include/graph.h"
#include "src/fa_alloc/plan.h"

bool tcm_outputs_spillable(DPOpNode const& n, fa::FancyAllocator& allocator) {
  constexpr uint32_t most_bytes = 8 << 20, whole_units = 0x00FFFF00;
  pelk::BlockSet const blocks = n.op->input_output_blocks(false, int(MemoryClass::TCM));
  uint64_t total = 0;
  bool fit_together = true;
  blocks.each([&](void* block, auto) {
    uint32_t const size = allocator.block_size(block);
    fit_together &= (size & ~whole_units) == 0;
    total += size;
  });
  return blocks.size() > 0 && (blocks.size() == 1 || fit_together) && total <= most_bytes;
}

namespace {

void spill_everything(DPOpGraph& g) {
  uint32_t next_id = 1;
  for (auto const& n : g.nodes())
    if (tcm_outputs_spillable(*n, *g.graph.allocator))
      for (auto const& [reader, edge] : n->successors) edge->spill(next_id++);
}

// Walks through the order and, wherever too much is in use, gives up blocks that the step doesn't need.
class SpillSimulation {
 public:
  SpillSimulation(DPOpGraph& g, DPOrder const& order, SequencerOptions const& options)
      : allocator_(*g.graph.allocator),
        order_(order),
        policy_(options.spill_mode),
        limit_(options.tcm_limit) {
    for (uint32_t step = 0; step < order.size(); ++step) {
      each_block(step, false, [&](void* id, uint32_t bytes) {
        blocks_.try_emplace(id, Block{id, uint32_t(blocks_.size()), bytes, {step}, step});
      });
      each_block(step, true, [&](void* id, uint32_t) {
        if (auto const known = blocks_.find(id); known != blocks_.end() && known->second.uses.back() != step)
          known->second.uses.push_back(step);
      });
    }
  }

  void run() {
    for (uint32_t step = 0; step < order_.size(); ++step) {
      std::vector<Block*> used;
      for (bool const input : {false, true})
        each_block(step, input, [&](void* id, uint32_t) {
          auto const known = blocks_.find(id);
          if (known == blocks_.end() || known->second.next_use() != step) return;
          used.push_back(&known->second);
        });
      std::ranges::sort(used, {}, &Block::number);
      used.erase(std::ranges::unique(used).begin(), used.end());
      for (Block const* const b : used)
        if (b->entry == step) in_use_ += b->bytes;
      if (in_use_ > limit_) relieve(step);
      for (Block* const b : used) pass(*b, step);
    }
  }

 private:
  struct Block {
    void* id;
    uint32_t number;  // in the order in which they are first written
    uint32_t bytes;
    std::vector<uint32_t> uses;  // the step that writes it first, and those that read it
    uint32_t entry;              // the step at which it comes into fast memory, for the first time or again
    size_t passed = 0;           // uses
    uint64_t rank = 0;           // while it is resident

    uint32_t next_use() const { return passed < uses.size() ? uses[passed] : never; }
  };
  struct by_rank {
    bool operator()(Block const* a, Block const* b) const {
      return a->rank != b->rank ? a->rank < b->rank : a->number < b->number;
    }
  };
  static constexpr uint32_t never = ~0u;

  template <class F> void each_block(uint32_t step, bool input, F f) {
    fa::each_block(allocator_, *order_[step]->op, input, MemoryClass::TCM,
                   [&](fa::BlockRecord const& b) { f(allocator_.id_of(b), b.size); });
  }

  // Which one goes first: the one that came first or last, or one that nobody needs any more and then the one
  // that is needed next.
  uint64_t rank_of(Block const& b) {
    switch (policy_) {
      case SequencerOptions::spill_lru:
        return ++arrivals_;
      case SequencerOptions::spill_mru:
        return ~++arrivals_;
      default:
        return uint32_t(b.next_use() + 1);
    }
  }

  void relieve(uint32_t step) {
    for (auto at = resident_.begin(); at != resident_.end() && in_use_ > limit_;) {
      Block& b = **at;
      if (b.next_use() == step) {
        ++at;
        continue;
      }
      at = resident_.erase(at);
      in_use_ -= b.bytes;
      spill(b, step);
    }
  }

  // Its further readers get it from main memory, all from one fill.
  void spill(Block& b, uint32_t step) {
    b.entry = b.next_use();
    DPOpNode& writer = *order_[b.uses[0]];
    for (size_t i = b.passed; i < b.uses.size(); ++i)
      if (auto const known = writer.successors.find(order_[b.uses[i]]); known != writer.successors.end()) {
        known->second->spill(step);
        known->second->spilled_blocks[b.id] = step;
      }
  }

  // The step has used the block.
  void pass(Block& b, uint32_t step) {
    bool const arrives = b.entry == step;
    if (!arrives && policy_ == SequencerOptions::spill_furthest) resident_.erase(&b);
    ++b.passed;
    if (b.next_use() == never && b.passed > 1) {  // one that nobody ever reads stays until it has to go
      if (!arrives) resident_.erase(&b);
      in_use_ -= b.bytes;
    } else if (arrives || policy_ == SequencerOptions::spill_furthest) {
      b.rank = rank_of(b);
      resident_.insert(&b);
    }
  }

  fa::FancyAllocator& allocator_;
  DPOrder const& order_;
  SequencerOptions::SpillMode const policy_;
  uint64_t const limit_;
  std::unordered_map<void*, Block> blocks_;
  std::set<Block*, by_rank> resident_;
  uint64_t in_use_ = 0, arrivals_ = 0;
};

}  // namespace

void simulate_spills(DPOpGraph& g, DPOrder const& order, SequencerOptions const& options) {
  if (options.spill_mode == SequencerOptions::spill_all)
    spill_everything(g);
  else if (options.spill_mode != SequencerOptions::spill_stcut)
    SpillSimulation(g, order, options).run();
}
