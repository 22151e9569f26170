// What a rewrite rule sees of the graph, and what it may do to it.
#pragma once
#include <functional>
#include <optional>

#include "include/graph.h"

// The settings that conditions read.
struct optim_config {
  uint32_t vtcm_size = 8 << 20;  // of the graph, in bytes
  uint32_t tile_height = 8;      // never 0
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
  OpDef const& opdef(OpRef) const;  // throws std::out_of_range there
  OutputDef const& outdef(OpRef x) const { return opdef(x).output; }
  OpRef input(OpRef, int i) const;                       // throws std::range_error("bad INPUT_OF index")
  Split_Context const& split(pelk::string_tag_t) const;  // throws std::out_of_range

  // Element [0, 0, row, i] of a constant. Nothing where there is none.
  std::optional<double> const_element(OpRef, int i, int row = 0) const;
  // Element i of a scalar or of a constant's last axis: INT_MIN or a NaN where there is none, and INT_MIN
  // also where it is not whole.
  int32_t getconst_int(OpRef, int i) const;
  float getconst_float(OpRef, int i) const;

  Graph& graph;
  optim_config const config;
  static constexpr uint32_t most_bindings = 80;  // ops and tags of one pattern
  bool thorough = false;  // evaluate both sides of every && and ||: finds tags that nothing binds

 protected:
  struct binding {
    pelk::string_tag_t tag;
    OpRef node;
  };
  std::array<binding, most_bindings> bound_;
  uint32_t n_bound_ = 0;
  std::vector<std::pair<pelk::string_tag_t, Split_Context>> splits_;  // the innermost last
};

}  // namespace constraint_lib

// ... and as replacements see it: they make nodes. `as` describes the output of what is made.
class Replacement : public constraint_lib::Constraint {
 public:
  explicit Replacement(Graph& g) : Constraint(g), most_nodes_(1'000'000 + 4 * g.opdefs.size()) {}
  using Make = std::function<OpRef(OpDef const& as)>;

  // "name" gets the package of the built-in ops, unless it begins with "$". Throws std::length_error where
  // the graph grows beyond all measure: so ends a rewriting that does not end by itself.
  OpRef gen_node(pelk::string_tag_t name, std::vector<OpRef> inputs, OpDef const& as);
  OpRef gen_node(std::string_view name, std::vector<OpRef> inputs, OpDef const& as) {
    return gen_node(pelk::make_opname(name), std::move(inputs), as);
  }
  OpRef gen_Shape(OpDef const& as, std::span<uint32_t const> dims) { return graph.gen_Shape(as, dims); }
  // `as` with the extents of x (mask 1), its type and encoding (2), or all of it (3).
  OpDef immed_modifier(OpRef x, OpDef const& as, int mask) const;
  OpDef immed_WITH_MULTI_OUT(OpDef const& as, uint32_t outputs) const;

  // The output in pieces of at most `most` along an axis, each made with a shorter `as`, joined by "Concat".
  // Throws for pieces of 0.
  OpRef do_AUTOSPLIT(OpDef const& as, int axis, pelk::string_tag_t split, uint32_t most, Make const&);
  // What the current piece covers of x, along the split's axis or another; it ends where x ends.
  OpRef do_TYPICAL_SLICE(OpDef const& as, OpRef x, pelk::string_tag_t split, int axis = -1);
  // `size` elements of x from `start` on; both are shapes.
  OpRef do_AUTOSPLIT_SLICE(OpDef const& as, OpRef x, OpRef start, OpRef size);
  // The subject op with one more input for each index.
  OpRef do_OP_ITER(OpDef const& as, OpRef subject, pelk::string_tag_t split, int from, int to, Make const&);

  // Before a constant of this size is made: throws std::length_error beyond what any sound network needs.
  void charge(uint64_t bytes);

 protected:
  size_t const most_nodes_;
  uint64_t charged_ = 0;
  uint32_t first_new_ = 0;  // the high word of the first id that the current replacement makes
};
