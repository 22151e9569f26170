// Op definitions: the nodes of a graph that is being built and prepared.
#pragma once
#include <forward_list>
#include <map>
#include <memory>
#include <vector>

#include "include/id_set.h"
#include "include/op.h"
#include "include/op_ref.h"
#include "include/output_def.h"
#include "include/string_tag.h"

// Persisted, don't change.
enum OpDefFlag : uint16_t {
  opdef_flag_queued = 0x01,          // waits for its deletion
  opdef_flag_dead = 0x02,            // removed or replaced
  opdef_flag_const = 0x04,           // a constant
  opdef_flag_no_fold = 0x08,         // never counts as constant, whatever its inputs
  opdef_flag_sink = 0x10,            // has no output, and so stays without consumers
  opdef_flag_out = 0x20,             // one output of a node that has several
  opdef_flag_constbase = 0x40,       // an OpDef_ConstBase
  opdef_flag_in_const_table = 0x80,  // among the constants that the graph shares; never stored
  opdef_flag_replaced = 0x100,       // has an alias; never stored
};

class OpDef {
 public:
  // Without `out` the node has no output. The flags follow from the name and the operands.
  OpDef(Graph&, OpRef id, pelk::string_tag_t name, std::vector<OpRef> inputs, OutputDef const* out);
  // Reads what serialize() wrote. Throws where that is cut short, or no graph could hold such a node.
  OpDef(Graph&, pelk::Deserializer&);
  virtual ~OpDef() = default;

  uint16_t flags = 0;
  Graph* graph;
  OpRef id;
  pelk::string_tag_t name;
  std::vector<OpRef> inputs;  // of a node in a graph, only the graph changes them
  OutputDef output;

  bool has(OpDefFlag f) const { return flags & f; }
  bool has_output() const { return output.dtype != DType::None; }

  // The op: the cheapest implementation that takes these operands, or nothing.
  virtual OpPtr generate(pelk::OpIoPtrs const&) const;
  // The tensor of a "$Const", and its storage; null and 0 for other nodes. A scalar counts no bytes.
  virtual Tensor const* get_tensor() const { return nullptr; }
  void const* const_data_ptr() const { return get_tensor() ? get_tensor()->raw_data() : nullptr; }
  size_t const_data_len() const { return get_tensor() ? get_tensor()->total_storage_bytes() : 0; }
  // Writes the node's record. Persisted, don't change.
  virtual void serialize(pelk::Serializer&) const;

  // A node "_" that is described as `shape` in its extents and as `type` in type and encoding; by this node
  // where either is null, which throws std::length_error("no outputs") if it has no output.
  OpDef make_output_exemplar(OutputDef const* shape, OutputDef const* type) const;

  // An order in which constants come first and equal nodes stand together. It is no strict one where a step
  // size is a NaN: sort with std::stable_sort, which stays in bounds all the same.
  static bool compare_less(OpDef const&, OpDef const&);
  // Whether both compute the same, whatever their ids. A NaN step size equals nothing.
  static bool compare_eq(OpDef const&, OpDef const&);
};

namespace pelk {

// Type, encoding and extents; of nodes with several outputs, only their number.
bool compare_eq(OutputDef const&, OutputDef const&);

// A node that is known by its content. It has no inputs.
class OpDef_ConstBase : public OpDef {
 public:
  uint32_t content_hash() const;  // never 0; worked out once
  // Three-way, by the hashes first: only the sign tells.
  static int compare(OpDef_ConstBase const&, OpDef_ConstBase const&);

 protected:
  OpDef_ConstBase(Graph&, OpRef id, std::string_view kind, OutputDef const&);
  OpDef_ConstBase(Graph&, Deserializer&, std::string_view kind);

  uint32_t find_basic_hash() const;
  virtual uint32_t find_content_hash() const { return find_basic_hash(); }

 private:
  mutable uint32_t hash_ = 0;
};

// "$Shape": extents without elements.
class OpDef_Shape final : public OpDef_ConstBase {
 public:
  OpDef_Shape(Graph&, OpRef id, OutputDef const&);
  OpDef_Shape(Graph&, Deserializer&);
  OpPtr generate(OpIoPtrs const&) const override;
};

// "$Const": owns its tensor.
class OpDef_Const final : public OpDef_ConstBase {
 public:
  // Copies the bytes. Throws std::runtime_error where they are fewer than `d` describes, or it has no tensor.
  OpDef_Const(Graph&, OpRef id, OutputDef const& d, void const* data, size_t bytes);
  OpDef_Const(Graph&, OpRef id, std::unique_ptr<Tensor>);  // whose storage is persistent
  OpDef_Const(Graph&, Deserializer&);
  ~OpDef_Const() override;
  OpPtr generate(OpIoPtrs const&) const override;
  Tensor const* get_tensor() const override { return tensor_.get(); }
  // Sets the error text for a tensor that is neither flat nor a scalar.
  void serialize(Serializer&) const override;

 private:
  uint32_t find_content_hash() const override;
  std::unique_ptr<Tensor> tensor_;
};

// A "$Const" where there is data, else a "$Shape".
std::unique_ptr<OpDef_ConstBase> make_constant(Graph&, OpRef id, OutputDef const&, void const* data,
                                               size_t bytes);

}  // namespace pelk

// What a rewrite rule remembers about a node.
struct OpDefMemoBase {
  virtual ~OpDefMemoBase() = default;
  // An input was redirected. False: the memo holds no longer and is dropped.
  virtual bool on_remap(OpRef /*from*/, OpRef /*to*/) { return false; }
};

// An entry of a graph's map of definitions.
struct OpDefPtr {
  std::unique_ptr<OpDef> def;  // null: named by others, but not defined yet
  IdSet consumers;
  size_t record = 0;  // its place among the records of the graph's ordering, while there are any
  std::forward_list<std::unique_ptr<OpDefMemoBase>> memos;  // the newest first
  // Of a node with many inputs, once one has been redirected: where each stands among them.
  std::unique_ptr<std::multimap<OpRef, uint32_t>> input_places;
};
