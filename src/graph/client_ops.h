// What the ops take that clients may name. docs/ops.md says the same in words.
#pragma once
#include <span>
#include <string>

#include "include/graph.h"

namespace pelk {

class ClientNode;

struct ClientOp {
  enum Trait { moves_codes = 1, several_outputs = 2 };  // it only moves them, where all have one encoding
  std::string_view names;                               // separated by spaces
  std::string_view operands;                            // in order: see client_ops.cc
  std::string_view types;                               // that x may have, where it may not have any
  void (*fits)(ClientNode&) = nullptr;                  // what the extents must agree in
  int traits = 0;
};
std::span<ClientOp const> client_ops();

// Looks at all nodes of an ordered graph, as its client has put it together. Prints a line for each that no
// op can do, and returns the first of them; 0 where all may be sound. What nobody describes is left to
// others.
OpRef find_misfit(Graph&);

// The client's node that a node was made for, as messages name it: "node 8 (TKA_Conv2d)".
std::string client_name(Graph const&, OpRef);

// The name of an op that was made for it: "ConvLayer.opt", or "an op" where nobody knows one.
std::string op_name(Op const&);

// Prints a line for a definition that no op can be made of, or that its op refuses: "node 8 (TKA_Crop): no
// Reshape(Float32 [1,4,8,4]) -> Float32 [1,6,8,4]".
void tell_of_missing_op(Graph const&, OpDef const&);

}  // namespace pelk
