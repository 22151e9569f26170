// The sequencer: orders the ops of a graph so that what they need at a time fits into the fast memory, and
// moves what doesn't. Mostly it finds an order in which nothing has to move.
#pragma once
#include "src/seq/batches.h"
#include "src/seq/op_graph.h"

class InitialSequencer {
 public:
  // `op_def_count`: before anything was removed from the graph. `on_trial` tells whether another scheduler
  // will be tried too; run() may clear it.
  InitialSequencer(Graph& g, size_t op_def_count, bool& on_trial)
      : graph_(g), op_def_count_(op_def_count), on_trial_(on_trial) {}

  SequencerOptions options;

  // Appends all ops but constants to the run list. op_too_large for one that doesn't fit by itself.
  GraphStatus run();

  // Of the last run.
  bool has_order = false;                     // else another scheduler has to do it
  bool small_vector_order = false;            // which nothing has to leave
  std::vector<std::pair<Op*, Op*>> op_pairs;  // the ops of a batch, each with the last one
  bool inserts_spills() const { return options.spill_mode != SequencerOptions::spill_stcut; }

 private:
  bool find_plain_order(DPOpGraph const&, BatchedOrder&) const;
  BatchedOrder find_order(DPOpGraph&) const;
  std::optional<uint32_t> budget() const;

  Graph& graph_;
  size_t const op_def_count_;
  bool& on_trial_;
};

// Null for any name but "df".
std::unique_ptr<InitialSequencer> make_initial_sequencer(std::string const& name, Graph&, size_t op_def_count,
                                                         bool& on_trial);

// Once ops that run in the background have their pairs: lets each one wait only when the last op of its batch
// has been started.
void apply_sequencer_op_map(std::vector<std::pair<Op*, Op*>> const& op_pairs, std::vector<Op*>& run_list);
