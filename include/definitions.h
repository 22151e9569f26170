// The nodes of a graph while it is built and prepared, and the tables around them: who reads whom, what
// replaced what, which constants there are, in which order nodes can be computed.
#pragma once
#include <map>
#include <optional>
#include <span>
#include <typeinfo>
#include <vector>

#include "include/content_table.h"
#include "include/id_map.h"
#include "include/opdef.h"

class Definitions {
 public:
  // Forgotten whenever a node is entered, redirected or deleted.
  struct GraphOrdering {
    struct record {
      uint64_t id;
      OpDef* def;          // null: not defined, or merged into another
      bool const_derived;  // computes a constant
      uint32_t level;      // one more than the highest of its inputs
    };
    bool valid = false;
    uint32_t levels = 0;
    std::vector<record> records;  // by id
    std::vector<record*> sorted;  // by level, then id; empty unless valid

    void make_sorted_optrs();
    void clear() {
      valid = false;
      levels = 0;
      records.clear();
      sorted.clear();
    }
  };

  explicit Definitions(Graph& g) : graph_(g) {}
  Definitions(Definitions const&) = delete;

  // ---- The tables, for all to read. Only the functions below change them: so consumers always mirror
  // inputs, and an ordering that is there holds.

  IdMap<OpDefPtr> const& opdefs = opdefs_;
  std::map<uint64_t, uint64_t> const& aliases = aliases_;  // replaced ids, and what replaced them
  pelk::ContentTable<pelk::OpDef_ConstBase> const& constants = constants_;  // that try_reduce_const() shares
  std::map<uint64_t, OpDefPtr> const& deleted = deleted_;                   // for the dumps
  std::vector<uint64_t> const& pending_deletions = pending_deletions_;
  GraphOrdering const& ordering = ordering_;

  bool dead_code_scan = false;  // some node may be without consumers and not pending
  uint32_t next_id = uint32_t(OpRef::first_generated);
  OpRef input_node, output_node;  // 0: none

  OpDef* find(OpRef) const;    // null where there is no definition
  OpRef real_id(OpRef) const;  // follows the aliases; throws std::runtime_error("alias loop")
  // An id that no node has had, with the low word of the hint.
  OpRef new_id(OpRef hint) { return {uint64_t(next_id++) << 32 | uint32_t(hint.id)}; }
  size_t num_consumers_of(OpRef) const;  // throws std::out_of_range for an unknown id

  // Enters a node; bad_id where its id is taken. Under construction its inputs may come later; afterwards an
  // unknown one is an error, and the node stays.
  GraphStatus op_node_insert(std::unique_ptr<OpDef>);
  // The same, with at most one output. Throws std::runtime_error("make_op_node failed").
  void make_op_node(pelk::string_tag_t name, OpRef id, std::vector<OpRef> inputs, OutputDef const*);
  // Enters a "$Const", or a "$Shape" where there is no data, that is not shared. bad_id for 0 or a known one.
  GraphStatus internal_const_node(OpRef id, OutputDef const&, void const* data, size_t bytes);
  // Constants for the node `ref`; the data is copied. Equal scalars and shapes are made only once.
  OpRef gen_Const_int32_common(OpDef const& ref, OutputDef const&, void const* data, size_t bytes);
  OpRef gen_Const_float_common(OpDef const& ref, OutputDef const&, void const* data, size_t bytes);
  OpRef gen_Shape(OpDef const& ref, std::span<uint32_t const> dims);
  OpRef gen_Const_scalar_int32(OpDef const& ref, int32_t);
  OpRef gen_Const_scalar_float(OpDef const& ref, float);
  OpRef gen_Const_int32_vec(OpDef const& ref, std::span<int32_t const>);   // [1, 1, 1, n]
  OpRef gen_Const_int32_vec4(OpDef const& ref, std::span<int32_t const>);  // [1, 1, 4, n / 4]
  OpRef gen_Const_float_vec(OpDef const& ref, std::span<float const>);
  OpRef gen_Const_1D_array_int32(OpDef const& ref, int32_t value, uint32_t n);  // n times the value
  OpRef gen_Const_1D_array_float(OpDef const& ref, float value, uint32_t n);
  // Enters a constant, whose id no node has, or finds an equal one that came this way. Returns the id under
  // which it lives.
  OpRef try_reduce_const(std::unique_ptr<pelk::OpDef_ConstBase>);

  // Gives every consumer of `from` the node `to` instead, and notes the alias; no node is deleted. Where
  // `lower_survives` and `from` is the lower id, it goes the other way round, and 1 is returned.
  int remap_id(OpRef from, OpRef to, bool lower_survives = false);
  // Lets an id without definition stand for a node, also where others name it already.
  void add_alias(OpRef id, OpRef node);
  // The node `old` without output goes, and what a rule has made for it takes its place.
  void supersede_outputless_op(OpDef& old, OpRef replacement);
  // What rules remember about a node; it ends with the node. Nothing happens for an unknown id.
  void add_memo(OpRef, std::unique_ptr<OpDefMemoBase>);
  void remove_memo(OpRef, OpDefMemoBase*);
  template <class M> M* find_memo(OpRef id) const {
    return static_cast<M*>(find_memo_by_type(id, typeid(M)));
  }
  OpDefMemoBase* find_memo_by_type(OpRef, std::type_info const&) const;  // the newest, or null

  // Which of how many outputs a "$Out" node stands for; nothing for other nodes, or without its marker.
  struct OutputMarker {
    uint32_t outputs, index;
  };
  std::optional<OutputMarker> output_marker(OpDef const&) const;
  // The outputs of a node, each with the node that its readers name. An error where "$Out" nodes are wrong.
  struct OutNode {
    OutputDef const* def;
    OpRef id;
  };
  GraphStatus collect_multi_outputdef(OpDef const&, std::vector<OutNode>&) const;
  // The graph as its client sees it: without "$Out" nodes and their markers.
  struct Source {
    OpRef node;
    uint32_t output;
  };
  Source truegraph_source_id(OpRef) const;
  OpDef const* truegraph_source_opdef(OpRef) const;
  std::vector<OutputDef const*> truegraph_outputdefs(OpDef const&) const;  // throws std::runtime_error
  static uint32_t truegraph_n_outputs(OpDef const&);
  bool truegraph_is_needed(OpDef const&) const;  // whether it belongs to that graph
  // The node that stands for an output of a node, which may be named by any of its outputs. Where there is
  // none: null, or with `fail_hard` std::runtime_error("OUTPUT_OF failed").
  OpDef const* implement_OUTPUT_OF(OpRef, int index, bool fail_hard) const;

  // ---- Passes over the definitions. None takes longer than sorting them would.

  // Fills `ordering`, unless that is still valid; only `make_sorted` makes it so. An error for a loop that a
  // sink reads; the nodes of any other loop get level 0.
  GraphStatus order_nodes(bool make_sorted);
  // Deletes the pending nodes or, where there are none, all that nobody reads. Fails where a node reads one
  // that is not defined or has no output; if `strict`, with bad_id.
  GraphStatus remove_dead_code(bool strict);
  // Deletes the pending nodes, and whatever only they have read.
  GraphStatus collect_deletable_nodes();
  // Marks a node as dead and makes it pending: one that nobody reads any more; or only if that is so.
  void queue_deletion(OpDef&);
  void delete_opdef_if_no_refs(OpRef);
  // Merges equal nodes of a valid ordering into the one with the lowest id. With `keep_ordering` the others
  // are deleted and the ordering stays valid; without, they are pending.
  GraphStatus common_subexpr_eliminate(bool keep_ordering);
  GraphStatus dead_code_removal_and_cse();  // leaves a valid ordering

  // Equal constants that come from now on are no longer shared with earlier ones.
  void forget_constants() { constants_.clear(); }
  void forget_ordering() { ordering_ = {}; }

 private:
  void opdef_delete(uint64_t id);
  GraphStatus delete_pending(uint64_t id);

  Graph& graph_;
  IdMap<OpDefPtr> opdefs_;
  std::map<uint64_t, uint64_t> aliases_;
  pelk::ContentTable<pelk::OpDef_ConstBase> constants_;
  std::map<uint64_t, OpDefPtr> deleted_;
  std::vector<uint64_t> pending_deletions_;
  GraphOrdering ordering_;
};
