// Runs of groups, whose ops run together in the fast memory. Between runs data may go through main memory.
#pragma once
#include "src/seq/groups.h"

using GroupRun = std::vector<DPGroupNode*>;
DPOrder ops_of(GroupRun const&);  // by index

// Orders all ops but the sources with one of the algorithms from `layer` to `dp_pin`, and marks the edges
// whose data has to go through main memory in between.
BatchedOrder sequence_by_groups(DPOpGraph&, SequencerOptions const&);

// ---- Ways to make runs of the groups, which all are in order then. A run that needs more fast memory than
// the limit is a single group.

// As many groups as fit, one after the other.
std::vector<GroupRun> greedy_runs(DPGraph<DPGroupNode> const&, OpSetOrder const&, SequencerOptions const&);
// The same, but a group begins a new run where it needs less memory so, with the data that it reads left
// there. Unmarks the edges with such data; all others are marked as spilled.
std::vector<GroupRun> pinned_greedy_runs(DPOpGraph&, DPGraph<DPGroupNode> const&, OpSetOrder const&,
                                         SequencerOptions const&);
// The fewest bytes pass from run to run that can be: for `dp` in any order of the groups, which are few then;
// else where they keep to one that seems good. Ops have indices below `end_index`.
std::vector<GroupRun> partition(DPGraph<DPGroupNode> const&, uint32_t end_index, OpSetOrder const&,
                                SequencerOptions const&);

// Lets data stay in the fast memory that the next run reads, as far as there is room.
void opportunistic_pin(std::vector<GroupRun> const&, OpSetOrder const&, SequencerOptions const&);
