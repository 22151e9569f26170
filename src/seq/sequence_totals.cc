/*
 * Replays a run list against a clock for the issuing thread, four vector lanes and one DMA lane,
 * with a table of when each tensor is ready carrying the waits from op to op.
 */
#include "src/seq/sequence_totals.h"

#include <algorithm>
#include <unordered_map>

#include "include/op.h"

// One thread issues the ops. Those that start work hand it to the lane of their unit that is free first.
SequenceTotals estimate_sequence_totals(std::span<Op* const> run_list) {
  constexpr uint32_t plain_op = 250, start_or_wait = 150, vector_work = 1000, transfer = 150;
  uint32_t now = 0, stall = 0, vector_lanes[4] = {}, dma_lane = 0;
  std::unordered_map<Tensor const*, uint32_t> ready_at;
  for (Op const* const op : run_list) {
    uint64_t const flags = op->get_flag_word();
    auto const is = [flags](uint64_t unit, uint64_t move) { return (flags & unit) && (flags & move); };
    auto const [inputs, outputs] = op->num_inputs_outputs();
    uint32_t start = now;
    // A tensor that no earlier op in the list has written gets 0 from the map, so it holds nothing
    // back.
    for (uint32_t i = 0; i < inputs; ++i) start = std::max(start, ready_at[op->get_input_output(i, true)]);
    if (is(pelk::for_zel, pelk::move_late)) stall += start - now;

    now = start;
    uint32_t done = start;
    if (!(flags & pelk::null_exec)) {
      now += is(pelk::for_zel | pelk::for_dma, pelk::move_early | pelk::move_late) ? start_or_wait : plain_op;
      // A vector start at 0 leaves now at 150 and done at 1150; a wait for its output right after
      // stalls 1000 and ends at 1300.
      auto const work_on = [now](uint32_t& lane, uint32_t time) { return lane = std::max(lane, now) + time; };
      if (is(pelk::for_zel, pelk::move_early))
        done = work_on(*std::ranges::min_element(vector_lanes), vector_work);
      else if (is(pelk::for_dma, pelk::move_early))
        done = work_on(dma_lane, transfer);
      else
        done = now;
    }
    for (uint32_t i = 0; i < outputs; ++i) ready_at[op->get_input_output(i, false)] = done;
  }
  return {stall, std::max({now, dma_lane, std::ranges::max(vector_lanes)})};
}
