// Batches of ops that can run side by side.
#pragma once
#include "src/seq/options.h"
#include "src/seq/tcm_usage.h"

using BatchEnds = std::map<DPOpNode*, DPOpNode*, by_index>;

struct BatchedOrder {
  DPOrder order;
  BatchEnds batch_ends;                // for each op the last one of its batch; may be empty
  std::vector<TcmLifetime> lifetimes;  // in this order, where they were asked for
};

struct BatchRules {
  ParallelismOptions limits;  // one that is 0 counts as 1
  OpSort sort;                // for sources that the same op reads
  bool consecutive;           // a batch has only ops that stood together
  bool with_lifetimes;        // only then, and with limits.update_lifetimes, are there batch ends
  bool honour_spills = false;
};

// Rearranges an order: batch after batch, each with as many ready ops as the limits allow, the earliest
// first.
BatchedOrder schedule_parallel_batches(DPOrder const&, BatchRules const&);
