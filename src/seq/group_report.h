// Files about groups of ops and the runs that they form, for people who debug a plan.
#pragma once
#include "src/seq/subgraphs.h"

// Into the current directory. The runs are numbered, and the edges between them are marked.
void write_group_reports(DPOpGraph const&, DPGraph<DPGroupNode> const&, std::vector<GroupRun> const&,
                         OpSetOrder const&);

// Groups with their ops, and the extents of what those read and write.
void write_correlation_dump(std::vector<DPGroupNode*> const&);
