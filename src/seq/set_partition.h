// Runs of groups in any order, for so few of them that each set of groups is a word.
#pragma once
#include "src/seq/subgraphs.h"

// Those between which the fewest bytes pass, if these are less than `cost`. Nothing also where it would take
// too long.
std::optional<std::vector<GroupRun>> set_partition(std::vector<DPGroupNode*> const&, OpSetOrder const&,
                                                   SequencerOptions const&, int64_t cost);
