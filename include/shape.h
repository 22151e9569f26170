// The extents of a tensor and of the storage around it, shared by all tensors of a graph that are alike.
#pragma once
#include <array>
#include <cstdint>

#include "include/output_def.h"

class Graph;
namespace pelk {
class Serializer;
class Deserializer;
enum class ShapeFlag : uint16_t { none = 0, persistent = 1, planned = 2 };
}  // namespace pelk

template <uint32_t N> struct Shape {
  uint16_t flags = 0;  // pelk::ShapeFlag
  uint16_t unused = 0;
  std::array<uint32_t, N> dims = {};
  std::array<uint32_t, N> max_dims = {};  // with all padding
  std::array<uint8_t, N> pad = {};        // the padding in front

  bool operator==(Shape const&) const = default;

  // The one shape of the graph that equals `s`. It lives as long as the graph.
  static Shape const* canonical_shape(Graph&, Shape const& s);
  static Shape const* canonical_shape(Graph& g, Shape s, pelk::ShapeFlag flags) {
    s.flags = uint16_t(flags);
    return canonical_shape(g, s);
  }
  static Shape const* canonical_shape(Graph&, OutputDef const&);  // without padding

  void serialize(pelk::Serializer&) const;  // a shared object
  // Not shared with equal shapes. Throws std::runtime_error for extents that no storage can have.
  static Shape const* deserialize(pelk::Deserializer&);
};
