// Files about groups of ops and the runs that they form, for people who debug a plan.
#pragma once
#include "src/seq/subgraphs.h"

// Into the current directory. The runs are numbered, and the edges between them are marked. A run is called
// by its first group, or by its number where the runs are a partition.
void write_group_reports(DPOpGraph const&, DPGraph<DPGroupNode> const&, std::vector<GroupRun> const&,
                         OpSetOrder const&, bool by_number);

// Groups with their ops, and the extents of what those read and write.
void write_correlation_dump(std::vector<DPGroupNode*> const&);
