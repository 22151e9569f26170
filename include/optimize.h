// What a rewrite rule sees of the graph, and what it may do to it.
#pragma once
#include <functional>
#include <optional>

#include "include/graph.h"

// A word that the host leaves for the op packages of this process. No built-in rule reads it.
[[gnu::visibility("default")]] void set_backend_features(unsigned features);
unsigned get_backend_features();

// The settings that conditions read.
struct optim_config {
  explicit optim_config(Graph const&);

  uint32_t vtcm_size;    // of the graph, in bytes
  uint32_t tile_height;  // never 0
  bool disable_wide_croutons, disable_tall_croutons;
  bool fold_relu_flag, kro_short_conv_flag, relaxed_precision_flag;
};

// The piece of a split that is being made, or the index of an iteration.
struct Split_Context {
  int32_t start, size, dim;
};

// The values of a shape constant: QuickShape{4, {1, h, w, d}}.
struct QuickShape {
  uint32_t rank = 0;  // 8 at most
  std::array<uint32_t, 8> dims = {};

  static QuickShape of(OutputDef const& d) { return {std::min(d.rank, 8u), d.max_sizes}; }
};

// How much a graph may grow while it is rewritten: to an eighth of this machine's memory, unless told
// otherwise, as its ops will need several times as much. Beyond that, take() throws std::length_error, before
// anything is made.
class MemoryLimit {
 public:
  static uint64_t usual_bytes();
  MemoryLimit(Graph const&, uint64_t bytes);

  void take(uint64_t bytes);
  void take_nodes(uint64_t n) { take(n * bytes_per_node); }
  void take_node(size_t inputs) { take(bytes_per_node + inputs * bytes_per_input); }

 private:
  static constexpr uint64_t bytes_per_node = 400, bytes_per_input = 64;  // with their places in all tables
  uint64_t bytes_in_use() const;

  Graph const& graph_;
  uint32_t const first_made_;  // the high word of the first id that counts
  uint64_t const most_;
  uint64_t left_;  // as far as is known: what was deleted is only seen by counting again
};

// Clamps that no op does any more: an encoding does, whose codes end where the clamp did. It is known by that
// encoding alone, so whatever hands codes on keeps it.
class EncodedClamps {
 public:
  // From now on, an encoding stands for a clamp to these limits, beside those that it stands for already.
  void add(OutputDef const& encoding, float min, float max);
  bool contains(OutputDef const& encoding) const { return find(encoding) != nullptr; }
  // Whether numbers that are stored as `to`, not as `from`, are clamped as before. Who stores them that way
  // passes the clamp on: `to` stands for it as well then.
  bool outlasts(OutputDef const& from, OutputDef const& to) const;
  void pass_on(OutputDef const& from, OutputDef const& to);

 private:
  struct Limits {
    float min, max;
  };
  using Key = std::tuple<DType, int32_t, uint32_t>;  // type, zero offset, bits of the step size
  static Key key(OutputDef const&);
  Limits const* find(OutputDef const&) const;

  std::map<Key, Limits> clamps_;
};

namespace constraint_lib {

// A match, as conditions see it. Nothing here allocates.
class Constraint {
 public:
  explicit Constraint(Graph& g) : graph(g), config(g) {}

  // The node bound to a tag; "*" is the matched one. Throws std::runtime_error("match parm not found").
  OpRef lookup(pelk::string_tag_t) const;
  OpDef const& opdef(OpRef) const;  // throws std::out_of_range where the graph has none
  OutputDef const& outdef(OpRef x) const { return opdef(x).output; }
  OpRef input(OpRef, int i) const;  // throws std::range_error("bad INPUT_OF index")
  // The innermost split or iteration with this tag. Throws std::out_of_range where there is none.
  Split_Context split(pelk::string_tag_t) const;

  // Element [0, 0, row, i] of a constant, or a scalar. Nothing where there is no such element.
  std::optional<double> const_element(OpRef, int i, int row = 0) const;
  // The same where it must be there, also cut off to a whole number. Both throw std::range_error.
  double known_element(OpRef, int i, int row = 0) const;
  int32_t known_int(OpRef x, int i, int row = 0) const {
    return kernels::to_int(float(std::trunc(known_element(x, i, row))));
  }
  // Element i of row 0. Where there is none, a NaN or `otherwise`; the latter also where it is not whole.
  int32_t getconst_int(OpRef, int i, int32_t otherwise = INT32_MIN) const;
  float getconst_float(OpRef, int i) const;

  Graph& graph;
  optim_config const config;
  // For checks of the tables: both sides of every &&, ||, IF and SELECT are worked out, and notes are taken.
  struct Notes {
    std::vector<std::pair<void const*, bool>> parts;  // of conditions joined by &&, and whether each held
  };
  Notes* thorough = nullptr;

  static constexpr uint32_t most_bindings = 80;  // ops and tags of one pattern
  static constexpr size_t most_inputs = 60000;   // of an op that a pattern matches

 protected:
  struct Binding {
    pelk::string_tag_t tag;
    OpRef node;
  };
  Binding const* find_binding(pelk::string_tag_t) const;  // null where the tag is not bound

  std::array<Binding, most_bindings> bound_;  // inner ops of the pattern once more, without a tag
  uint32_t n_bound_ = 0;
  std::vector<std::pair<pelk::string_tag_t, Split_Context>> splits_;  // the innermost last
};

}  // namespace constraint_lib

// ... and as replacements see it: they make nodes. `as` describes the output of what is made; constants come
// from `graph`.
class Replacement : public constraint_lib::Constraint {
 public:
  explicit Replacement(Graph& g, uint64_t most_bytes = MemoryLimit::usual_bytes())
      : Constraint(g), memory(g, most_bytes) {}

  // An op by its full name or that in the built-in package, for the client's node whose work it does. A
  // tensor moves into VTCM once: who wants it later gets the first move, or what this pass has made of it.
  OpRef gen_node(pelk::string_tag_t name, std::vector<OpRef> inputs, OpDef const& as);
  OpRef gen_node(std::string_view name, std::vector<OpRef> inputs, OpDef const& as) {
    return gen_node(pelk::make_opname(name), std::move(inputs), as);
  }
  OpRef gen_Shape(OpDef const& as, QuickShape const&);

  // `as` with the extents of x, its type and encoding, or both.
  enum Like { like_shape = 1, like_type = 2, like_both = 3 };
  OpDef immed_modifier(OpRef x, OpDef const& as, Like) const;
  // `as` with several outputs.
  OpDef immed_WITH_MULTI_OUT(OpDef const& as, uint32_t outputs) const;

  using Make = std::function<OpRef(OpDef const& as)>;
  // The output in pieces of at most `most` along an axis, each made with a shorter `as`, joined by "Concat".
  // Throws std::range_error for pieces below 1 and for an axis that no tensor has.
  OpRef do_AUTOSPLIT(OpDef const& as, int axis, pelk::string_tag_t split, int32_t most, Make const&);
  // What the current piece covers of x, along the split's axis or another. It ends where x ends, and is all
  // of an x that has no such axis.
  OpRef do_TYPICAL_SLICE(OpDef const& as, OpRef x, pelk::string_tag_t split, int axis = -1);
  // `size` elements of x from `start` on; both are shapes. Where these are an input of a join, that is it.
  OpRef do_AUTOSPLIT_SLICE(OpDef const& as, OpRef x, OpRef start, OpRef size);
  // The subject op with one more input for each index from `from` to `to` - 1.
  OpRef do_OP_ITER(OpDef const& as, OpRef subject, pelk::string_tag_t split, int from, int to, Make const&);

  // x with the output of `as`, which differs in its encoding: made for the first who asks, and there for all.
  OpRef copy_of(OpRef x, OpDef const& as, Make const&);

  MemoryLimit memory;
  EncodedClamps clamps;

 protected:
  // The high words of the first ids that the current replacement and the current pass make.
  uint32_t first_new_ = 0, first_of_pass_ = 0;

 private:
  bool still_moves(OpDef const& what_became_of_it, pelk::string_tag_t move) const;

  std::map<std::pair<OpRef, pelk::string_tag_t>, OpRef> moves_;   // by what is moved, and how
  std::map<std::tuple<OpRef, int32_t, uint32_t>, OpRef> copies_;  // by zero offset and step size
};
