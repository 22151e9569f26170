// Runs of groups, priced as if data that the next run reads stays in the fast memory wherever there is room.
#pragma once
#include "src/seq/subgraphs.h"

// The groups are in order, from the last to run to the first, and so is only left where runs begin and end.
// Nothing where it would take too long. Edges lose their marks.
std::optional<std::vector<GroupRun>> pinned_partition(std::vector<DPGroupNode*> const&, OpSetOrder const&,
                                                      SequencerOptions const&);
