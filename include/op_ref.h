// The ids of nodes.
#pragma once
#include <compare>
#include <cstdint>

// A node by its id. The low word is the client's number; the high word tells the kind:
// 0 a client's node, j the "$Out" node of its output j, 4096 a node with several outputs, 4097 to 4101 shared
// constants, 4112 and up whatever the graph made itself.
struct OpRef {
  uint64_t id = 0;
  bool operator==(OpRef const&) const = default;
  auto operator<=>(OpRef const&) const = default;

  static constexpr uint64_t multi_output = 4096, first_generated = 4112;
  static constexpr uint32_t most_outputs = multi_output;  // of one node
  static constexpr OpRef output(uint64_t index, uint32_t node) { return {index << 32 | node}; }
};
