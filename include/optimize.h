// What a rewrite rule sees of the graph, and what it may do to it.
#pragma once
#include <functional>

#include "include/graph.h"

// The settings that conditions read.
struct optim_config {
  uint32_t vtcm_size = 8 << 20;  // of the graph, in bytes
  uint32_t tile_height = 8;
  bool disable_wide_croutons = true, disable_tall_croutons = false;
  bool fold_relu_flag = true, kro_short_conv_flag = true, relaxed_precision_flag = false;
  explicit optim_config(Graph const&);
};

// The piece of a split that is being made, or the index of an iteration.
struct Split_Context {
  int32_t start, size, dim;
};

namespace constraint_lib {

// A match, as conditions see it. Nothing here allocates.
class Constraint {
 public:
  explicit Constraint(Graph& g) : graph(g), config(g) {}

  // The node bound to a tag; "*" is the matched one. Throws std::runtime_error("match parm not found").
  OpRef lookup(pelk::string_tag_t) const;
  OpDef const& opdef(OpRef) const;  // throws std::out_of_range where there is no definition
  OutputDef const& outdef(OpRef x) const { return opdef(x).output; }
  Split_Context const& split(pelk::string_tag_t) const;  // throws std::out_of_range

  // Element i of a constant, as a number. INT_MIN or a NaN where there is none, and for INT_MIN also where it
  // is not whole.
  int32_t getconst_int(OpRef, int i) const;
  float getconst_float(OpRef, int i) const;

  Graph& graph;
  optim_config const config;

 protected:
  struct binding {
    pelk::string_tag_t tag;
    OpRef node;
    mutable OpDef const* def;  // once it was looked up
  };
  static constexpr uint32_t most_bindings = 80;
  std::array<binding, most_bindings> bound_;
  uint32_t n_bound_ = 0;
  std::vector<std::pair<pelk::string_tag_t, Split_Context>> splits_;  // the innermost last
};

}  // namespace constraint_lib

// ... and as replacements see it: they make nodes. `as` describes the output of what is made.
class Replacement : public constraint_lib::Constraint {
 public:
  using constraint_lib::Constraint::Constraint;
  using Make = std::function<OpRef(OpDef const& as)>;

  // "name" gets the package of the built-in ops, unless it begins with "$".
  OpRef gen_node(pelk::string_tag_t full_name, std::vector<OpRef> inputs, OpDef const& as);
  OpRef gen_Shape(OpDef const& as, std::span<uint32_t const> dims) { return graph.gen_Shape(as, dims); }
  // `as` with the extents of x (mask 1), its type and encoding (2), or all of it (3).
  OpDef immed_modifier(OpRef x, OpDef const& as, int mask) const;
  OpDef immed_WITH_MULTI_OUT(OpDef const& as, uint32_t outputs) const;

  // The output in pieces of at most `most` along an axis, each made with a shorter `as`, joined by "Concat".
  // Throws for pieces of 0.
  OpRef do_AUTOSPLIT(OpDef const& as, int axis, pelk::string_tag_t split, uint32_t most, Make const&);
  // What the current piece covers of x, along the split's axis or another; it ends where x ends.
  OpRef do_TYPICAL_SLICE(OpDef const& as, OpRef x, pelk::string_tag_t split, int axis = -1);
  // The subject op with one more input for each index.
  OpRef do_OP_ITER(OpDef const& as, OpRef subject, pelk::string_tag_t split, int from, int to, Make const&);
};
