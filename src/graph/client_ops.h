// What the ops take that clients may name. docs/ops.md says the same in words.
#pragma once
#include <span>
#include <string>

#include "include/graph.h"

namespace pelk {

class ClientNode;

struct ClientOp {
  std::string_view names;               // separated by spaces
  std::string_view operands;            // in order: see client_ops.cc
  std::string_view types;               // that x may have, where it may not have any
  void (*fits)(ClientNode&) = nullptr;  // what the extents must agree in
};
std::span<ClientOp const> client_ops();

// Looks at all nodes of an ordered graph, as its client has put it together. Prints a line for each that no
// op can do, and returns the first of them; 0 where all may be sound. What nobody describes is left to
// others.
OpRef find_misfit(Graph&);

// The client's node that a node was made for, as messages name it: "node 8 (TKA_Conv2d)".
std::string client_name(Graph const&, OpRef);

// For a node that has become an op which nobody can make: "node 8 (TKA_Gelu): no gelu(Float32) -> Float32".
std::string why_there_is_no_op(Graph const&, OpDef const&);

}  // namespace pelk
