// How long a run list takes, by a model in which all ops of a kind cost the same. It serves to compare two
// orders of the same ops.
#pragma once
#include <cstdint>
#include <span>

class Op;

struct SequenceTotals {
  uint32_t stall;  // spent waiting for the vector threads
  uint32_t span;   // until the last op is done
};
SequenceTotals estimate_sequence_totals(std::span<Op* const> run_list);
