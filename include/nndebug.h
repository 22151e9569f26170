// Debug dumps of graphs and tensors.
#pragma once

class Graph;

// A step of the run list behind every op, where options.op_debug is set: writes the op's outputs to files in
// options.op_debug_dumpdir. Always 0.
int nndebug_dump_op_outputs(void const* op, Graph*);
