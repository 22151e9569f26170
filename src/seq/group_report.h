// Files about groups of ops and the runs that they form, for people who debug a plan.
#pragma once
#include "src/seq/subgraphs.h"

// Into the current directory. The runs are numbered, and the edges between them are marked.
void write_group_reports(DPOpGraph const&, std::vector<GroupRun> const&, OpSetOrder const&);
