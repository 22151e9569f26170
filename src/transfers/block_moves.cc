/*
 * Redirects ops to tensors and blocks at new places, and makes the copies of tensors that use
 * them. The replacers change ops and block tables in place. BlockMove makes clones instead: moved
 * gives the moving blocks new memory, and without marks them absent. Its shared_ and new_blocks_
 * outlast a call, so that tensors with a common block can share its new place too.
 */
#include "src/transfers/block_moves.h"

#include <algorithm>
#include <typeinfo>

#include "include/fa_alloc.h"
#include "include/log.h"
#include "src/transfers/block_move_op.h"

// ---- Replacements

int spillfill_replace_inputs(OpInputReplacer const& replacer, Op& op) {
  int replaced = 0;
  bool refused = false;
  for (uint32_t i = 0; i < op.num_inputs_outputs().inputs; ++i) {
    Tensor const* const input = op.get_input_output(i, true);
    auto const* const known = replacer.find(input);
    if (!known || !known->value.fill || known->value.fill == input) continue;
    if (op.set_input(i, known->value.fill)) {
      ++replaced;
    } else {
      log_line("tarsine/include/spillfill_types:86:Failed to replace input # %d of %llX\n", int(i),
               op.id() + 0ull);
      // The loop goes on after a refusal, so a result of -1 may leave the op with some inputs
      // replaced.
      refused = true;
    }
  }
  return refused ? -1 : replaced;
}

uint32_t TensorBlockReplacer::apply(Tensor const& t, bool mark_absent) const {
  uint32_t replaced = 0;
  pelk::MemBlockEnumWrapper replace([&](Tensor const*, MemoryClass, std::span<void* const> table) {
    for (void* const& block : table) {
      auto const* const known = find(block);
      if (!known) continue;
      const_cast<void*&>(block) = mark_absent ? pelk::absent_block : known->value;
      ++replaced;
    }
  });
  t.enum_memory_blocks(replace);
  return replaced;
}

uint32_t TensorBlockReplacer::apply_to_outputs(Op const& op, bool mark_absent) const {
  uint32_t replaced = 0;
  for (uint32_t i = 0; i < op.num_inputs_outputs().outputs; ++i)
    replaced += apply(*op.get_input_output(i, false), mark_absent);
  return replaced;
}

namespace pelk {

bool use_moved(std::span<Op* const> ops, OpInputReplacer const& tensors, TensorBlockReplacer const& blocks) {
  for (Op* const op : ops)
    if (spillfill_replace_inputs(tensors, *op) < 0) return false;
  // Block tables change only after every op has taken its inputs. A false result leaves them
  // alone, though some inputs may be replaced already.
  for (Op const* const op : ops) blocks.apply_to_outputs(*op);
  return true;
}

// ---- Copies with other blocks

bool holds_any(Tensor const& t, BlockSet const& blocks) {
  bool found = false;
  MemBlockEnumWrapper search([&](Tensor const*, MemoryClass, std::span<void* const> table) {
    found = found || std::ranges::any_of(table, [&](void* block) { return blocks.count(block); });
  });
  t.enum_memory_blocks(search);
  return found;
}

bool is_part_of_block(fa::FancyAllocator& allocator, Tensor const& t) {
  auto const* const with_blocks = dynamic_cast<LayoutTensor const*>(&t);
  if (!with_blocks || with_blocks->def().layout.storage == LayoutDef::blocked) return false;
  fa::BlockRecord const* const block = allocator.block(t.raw_data());
  // A tensor of 512 bytes in an allocated block of 2048 is a part; one that fills its block is
  // not.
  return block && t.total_storage_bytes() < block->size;
}

BlockMove::Moved BlockMove::moved(Tensor const& t, Tensor const& current) {
  if (!blocks_of_any.is(&t) || typeid(t) != typeid(current)) throw std::bad_cast();
  Moved result{current.reallocate_clone(graph_.allocator.get(), true), {}};
  std::span<void*> const old = BlockTable(t).blocks, now = BlockTable(*result.copy).blocks;
  if (moving_.count(old[0]) && is_part_of_block(*graph_.allocator, t)) {
    now[0] = nullptr;
    result.copy->allocate_func(*graph_.allocator);
    // Several tensors may be parts of one old block; the first to get memory sets its entry, and
    // later ones leave it.
    if (auto const [known, is_new] = new_blocks_.try_emplace(old[0]); is_new) known->value = now[0];
    result.places = {0};
    return result;
  }
  // The allocator fills the entries that are null: one for each block that has no new place yet.
  for (uint32_t i = 0; i < old.size(); ++i) {
    if (!moving_.count(old[i])) continue;
    // For old blocks A, B, A with only A moving, the first A becomes null and the second absent,
    // so memory is requested once and places is {0}. The last loop puts the new address into both.
    // A later tensor with A requests nothing and takes the same address.
    bool const first_owner = shared_.insert(old[i]);
    now[i] = first_owner ? nullptr : absent_block;
    if (first_owner) result.places.push_back(i);
  }
  result.copy->allocate_func(*graph_.allocator);
  for (uint32_t const i : result.places) new_blocks_[old[i]] = now[i];
  for (uint32_t i = 0; i < old.size(); ++i)
    if (moving_.count(old[i])) now[i] = new_blocks_.at(old[i]);
  return result;
}

TensorPtr BlockMove::without(Tensor const& t, bool needed) const {
  TensorPtr copy = t.reallocate_clone(graph_.allocator.get(), true);
  for (void*& block : BlockTable(*copy).blocks) {
    if (moving_.count(block)) block = absent_block;
    // Checked after the marking: a copy with no block left is dropped, unless the caller needs it
    // anyway.
    needed |= block != absent_block;
  }
  return needed ? std::move(copy) : TensorPtr();
}

}  // namespace pelk
