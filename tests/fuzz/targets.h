// The ways by which bytes from outside get in. Whatever comes must end in a status: no crash, no hang, no
// memory beyond what the input is worth.
#pragma once
#include "tests/fuzz/damage.h"

class Graph;

namespace fuzz {

struct Target {
  char const* name;
  std::vector<Bytes> (*seeds)();  // inputs that are sound
  bool (*take)(Input);            // does all that can be done with an input; whether it was found sound
};

extern Target const stored_networks;     // with their memory plans and the control records of their spills
extern Target const stored_definitions;  // of networks that are still to be prepared
extern Target const recordings;          // of the calls that built a network
extern Target const remote_calls;
extern Target const confused_clients;  // who set any option to any text, and append any nodes

inline Target const* const targets[] = {&stored_networks, &stored_definitions, &recordings, &remote_calls,
                                        &confused_clients};

// Prepares a graph, runs it and stores it; whether it could be prepared. Ends the process where a run leaves
// old bytes in its results, or what was stored can't be read. Graphs with large tensors are passed over.
bool prepare_and_run(Graph&);
// Whether the results of a prepared graph depend on what its memory, or theirs, held before.
bool leaves_old_bytes(Graph&);

}  // namespace fuzz
