// Makes a plan real: the ops that a graph needs so that data can go through main memory where its edges say
// so.
#pragma once
#include "src/seq/op_graph.h"

// Edits the op graph, the order and the graph's ops. Afterwards each op of the order, with the ops that the
// op graph puts before it, reads what its producer wrote. `insert_spills` is false where another pass spills.
// Throws std::runtime_error where an op that has to run twice can't be cloned.
void insert_data_movement(DPOpGraph&, DPOrder&, OpSort, bool insert_spills);
