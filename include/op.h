// Ops: the nodes of a prepared graph.
//
// While a graph is prepared, a factory makes an op on the heap, with outputs that have no storage yet. The op
// that is chosen is prepared, allocated once more when addresses are known, and compiled to a step of the run
// list. An op that is read from a stored graph lives in the graph's crate and comes with its storage.
#pragma once
#include <algorithm>
#include <array>
#include <memory>
#include <span>
#include <vector>

#include "include/run_list.h"
#include "include/status.h"
#include "include/tensor_classes.h"

class OpDef;

namespace pelk {

// What is known of an implementation, besides how to make it.
enum OpFlags : uint64_t {
  no_fold = 0x2,      // never run while the graph is prepared
  uses_zel = 0x4,     // runs on a vector thread
  uses_kro = 0x8,     // needs the matrix unit
  uses_dma = 0x10,    // starts transfers, which go on when it has returned
  for_zel = 0x20,     // starts an op on a vector thread, or waits for one
  for_dma = 0x40,     // the same for transfers
  move_early = 0x80,  // is best run as early as can be
  move_late = 0x100,  // or as late
  null_exec = 0x200,  // does nothing when the graph runs
  is_spill = 0x400,
  is_fill = 0x800
};

struct Signature;
class OpIoPtrs;

class Executable {
 public:
  virtual ~Executable() = default;
  // Does the work. Must not throw.
  virtual GraphStatus execute() const = 0;
  // The step of the run list, valid as long as this object. The default calls execute().
  virtual RunItem compile() const {
    return {[](void const* self, Graph*) { return static_cast<Executable const*>(self)->execute(); }, this};
  }
  static int no_op_function(void const*, Graph*) { return 0; }  // such a step is left out
};

struct IoCounts {
  uint32_t inputs, outputs;
};

}  // namespace pelk

class Op : public pelk::Executable {
 public:
  // The graph must outlive the op.
  Op(Graph& g, uint64_t id) : graph_(g), id_(id) {}
  Op(Graph&, pelk::Deserializer&);  // reads the id
  Op(Op const&) = delete;

  Graph& graph() const { return graph_; }
  uint64_t id() const { return id_; }

  // Connects the op and gives its outputs their storage. `to_keep` is false for an op that is made only to be
  // run once, while the graph is prepared; not_before_a_run when that cannot be.
  virtual GraphStatus prepare(pelk::OpIoPtrs const&, bool to_keep) = 0;
  // Gives the outputs storage where they have none; once addresses are known, puts those in place of ids.
  virtual GraphStatus allocate() = 0;
  // Lets the op read another tensor, of the same class. False where it takes none.
  virtual bool set_input(uint32_t, Tensor const*) { return false; }
  // False for the ops that the graph adds itself: they stand for no node.
  virtual bool is_valid() const = 0;
  // Whether the outputs are there from the start, so that the op is never run.
  virtual bool is_const() const { return false; }
  virtual pelk::IoCounts num_inputs_outputs() const = 0;
  // An operand; the index must be below their number.
  virtual Tensor const* get_input_output(uint32_t index, bool input) const = 0;
  // Exchanges an output with `t`. False, and nothing changes, where both hold a tensor or there is no such
  // output.
  virtual bool swap_output(uint32_t, TensorPtr&) { return false; }
  virtual uint64_t get_flag_word() const { return 0; }  // pelk::OpFlags
  // What the operands must be; null for ops that no unit registers.
  virtual pelk::Signature const* signature() const { return nullptr; }
  // Whether they are so. Whoever reads an op from outside asks, once all references are resolved.
  virtual bool operands_fit() const;

  // Stored graphs name the op's type so.
  virtual char const* true_name() const { return typeid(*this).name(); }
  // Writes the op's record, with those of its outputs. Persisted, don't change.
  virtual void serialize(pelk::Serializer&) const = 0;
  void serialize_common(pelk::Serializer&) const;  // every record begins with the type and the id

  // The blocks of the inputs, or of the outputs.
  virtual void enumerate_blocks(pelk::MemBlockEnumerator&, bool inputs) const;
  // The same, and any further storage that the op has.
  virtual void enumerate_all_blocks(pelk::MemBlockEnumerator& e, bool inputs) const {
    enumerate_blocks(e, inputs);
  }
  // The same as a set: those of one memory class, or all where that is negative.
  pelk::BlockSet input_output_blocks(bool inputs, int memory_class) const;

  // The type under which the op is registered.
  virtual std::type_info const& get_type_extended() const { return typeid(*this); }
  // As registered for that type; pelk::DEFAULT where it is not.
  float cost() const;

  // Without storage, the outputs of a clone refer to the blocks of the original's. That is the automatic
  // choice for an op that does nothing when the graph runs.
  enum op_clonemode { automatic, with_storage, without_storage };
  // The same op under another id, or one of another registered type with such operands; prepared, but in no
  // list of the graph. Empty on failure, and for ops from packages.
  OpPtr clone(uint64_t new_id, op_clonemode = automatic, std::type_info const* type = nullptr) const;
  // Takes an output away; empty where the op gives none.
  TensorPtr steal_output(uint32_t);
  // Fills an output that is empty. On failure the caller keeps the tensor.
  bool install_output(uint32_t, TensorPtr&&);

 protected:
  GraphStatus allocate_generic();  // storage for all outputs

 private:
  Graph& graph_;
  uint64_t const id_;
};

namespace pelk {

// Collects blocks into a set, of one memory class or of all.
class MemBlockEnumToSet : public MemBlockEnumerator {
 public:
  MemBlockEnumToSet(BlockSet& set, int memory_class) : set_(set), class_(memory_class) {}
  void supply_blocks_func(Tensor const*, MemoryClass, void* const* blocks, uint32_t n) override;

 private:
  BlockSet& set_;
  int class_;
};

// Hands the blocks of each tensor to a function: f(tensor, memory class, span of blocks).
template <class F> class MemBlockEnumWrapper final : public MemBlockEnumerator {
 public:
  explicit MemBlockEnumWrapper(F f) : f_(std::move(f)) {}
  void supply_blocks_func(Tensor const* t, MemoryClass c, void* const* blocks, uint32_t n) override {
    f_(t, c, std::span(blocks, n));
  }

 private:
  F f_;
};

// What an op is made from: the tensors it reads and what its outputs shall be, or another op to copy.
class OpIoPtrs {
 public:
  // The outputs of a clone: copies that are still to be allocated, copies that refer to the same blocks, or
  // the source's own, which it loses.
  enum clonemode { fresh_storage, same_storage, stolen };
  // For the op of a node. Those of the nodes that it reads must be in the graph's op_map; see `status`.
  OpIoPtrs(Graph&, OpDef const&);
  // For a clone.
  OpIoPtrs(Graph&, Op const& source, uint64_t id, clonemode);
  // For tests and for ops that are made by hand.
  OpIoPtrs(Graph& g, uint64_t i, std::vector<Tensor const*> in, std::vector<OutputDef const*> out)
      : graph(g), id(i), inputs(std::move(in)), outputs(std::move(out)), n_outputs(outputs.size()) {}

  Graph& graph;
  uint64_t id;
  GraphStatus status = 0;  // while not 0, something is missing
  OpDef const* opdef = nullptr;
  Op const* clone_source = nullptr;
  clonemode mode = fresh_storage;
  std::vector<Tensor const*> inputs;
  std::vector<OutputDef const*> outputs;  // none when cloning
  size_t n_outputs = 0;

  // As `mode` says.
  TensorPtr get_output_for_cloned_op(uint32_t index) const;
};

// ---- The operands of an implementation

// What a parameter stands for: one operand, all further ones, or the graph.
enum class Role : uint8_t { out, in, more_out, more_in, graph };
struct Slot {
  Role role;
  TensorKind const* kind;  // null for the graph
};

struct Signature {
  std::span<Slot const> slots;  // in the order of the parameters

  constexpr uint32_t count(Role role) const { return std::ranges::count(slots, role, &Slot::role); }
  // The index of the operand that a parameter stands for, or of the first of them.
  constexpr uint32_t first(size_t slot) const {
    Role const role = slots[slot].role;
    if (role == Role::more_out) return count(Role::out);
    if (role == Role::more_in) return count(Role::in);
    return Signature{slots.first(slot)}.count(role);
  }
  // Whether an op may have so many operands.
  bool takes(IoCounts) const;
  // The class of an operand, of a number that it takes.
  TensorKind const* kind(uint32_t index, bool input) const;
  // Whether every operand is of its parameter's class, and none is missing or left over.
  bool accepts(OpIoPtrs const&) const;
  bool accepts(Op const&) const;
  // Whether an output lies in fast memory: such an op is never run while the graph is prepared.
  bool makes_tcm() const;
};

// ---- Ops with tensors

// All that ops from functions have in common. The derived class holds the operands.
class TypicalOpUtil : public Op {
 public:
  Tensor const* input(uint32_t i) const { return inputs_[i]; }
  Tensor* output(uint32_t i) const { return outputs_[i].get(); }
  std::span<Tensor const* const> inputs(uint32_t from) const { return inputs_.subspan(from); }
  std::span<TensorPtr const> outputs(uint32_t from) const { return outputs_.subspan(from); }

  // Between the creation of the outputs and their allocation, which leaves alone what is filled in here.
  virtual GraphStatus place() { return 0; }

  GraphStatus prepare(OpIoPtrs const&, bool to_keep) override;
  GraphStatus allocate() override { return allocate_generic(); }
  bool set_input(uint32_t, Tensor const*) override;  // throws std::out_of_range
  bool is_valid() const override { return true; }
  IoCounts num_inputs_outputs() const override {
    return {uint32_t(inputs_.size()), uint32_t(outputs_.size())};
  }
  Tensor const* get_input_output(uint32_t i, bool in) const override {
    return in ? inputs_[i] : outputs_[i].get();
  }
  bool swap_output(uint32_t, TensorPtr&) override;
  uint64_t get_flag_word() const override;  // as registered
  void serialize(Serializer&) const override;

 protected:
  using Op::Op;
  void create(OpIoPtrs const&);  // takes the inputs, makes the outputs as the signature says
  void read(Deserializer&);      // throws std::runtime_error for a number of operands that it does not take
  // Room for as many operands as the op takes: lets inputs_ and outputs_ point to it.
  virtual void make_room(IoCounts) = 0;

  std::span<Tensor const*> inputs_;
  std::span<TensorPtr> outputs_;
};

// A fixed number of operands.
template <uint32_t NOut, uint32_t NIn> class TypicalOpIoBase : public TypicalOpUtil {
 protected:
  using TypicalOpUtil::TypicalOpUtil;
  void make_room(IoCounts) override {
    inputs_ = in_;
    outputs_ = out_;
  }

 private:
  std::array<Tensor const*, NIn> in_{};
  std::array<TensorPtr, NOut> out_;
};

// Any number of operands, the least of which the signature tells.
class VariadicOpBase : public TypicalOpUtil {
 protected:
  using TypicalOpUtil::TypicalOpUtil;
  void make_room(IoCounts n) override {
    in_.resize(n.inputs);
    out_.resize(n.outputs);
    inputs_ = in_;
    outputs_ = out_;
  }

 private:
  std::vector<Tensor const*> in_;
  std::vector<TensorPtr> out_;
};

// ---- Ops that the graph makes itself

// Holds a copy of the data, which outlives the graph's preparation; see Tensor::persistent_clone. Throws
// std::runtime_error where no tensor is described so.
std::unique_ptr<Tensor> constant_tensor(Graph&, OutputDef const&, void const* data,
                                        bool second_count = false);

// Owns one tensor that is there from the start.
class WrapperOp : public Op {
 public:
  GraphStatus execute() const override { return 0; }
  RunItem compile() const override { return {no_op_function, nullptr}; }
  GraphStatus prepare(OpIoPtrs const&, bool) override { return 0; }
  GraphStatus allocate() override { return 0; }
  bool is_valid() const override { return true; }
  bool is_const() const override { return true; }
  IoCounts num_inputs_outputs() const override { return {0, 1}; }
  Tensor const* get_input_output(uint32_t, bool input) const override {
    return input ? nullptr : tensor_.get();
  }
  void enumerate_blocks(MemBlockEnumerator&, bool) const override {}
  void serialize(Serializer&) const override;

 protected:
  WrapperOp(Graph& g, uint64_t id, TensorPtr t) : Op(g, id), tensor_(std::move(t)) {}
  WrapperOp(Graph&, Deserializer&);

  TensorPtr const tensor_;
};

// The op of a constant.
class ConstWrapperOp final : public WrapperOp {
 public:
  ConstWrapperOp(Graph&, uint64_t id, Tensor const& constant);              // shares its storage
  ConstWrapperOp(Graph&, uint64_t id, OutputDef const&, void const* data);  // copies the data
  ConstWrapperOp(Graph& g, Deserializer& d) : WrapperOp(g, d) {}
  ~ConstWrapperOp() override;
  char const* true_name() const override { return "Const"; }
};

// The op of a shape of 1 to 4 extents; throws std::runtime_error("Bad ShapeWrapper") for anything else.
class ShapeWrapperOp final : public WrapperOp {
 public:
  ShapeWrapperOp(Graph&, uint64_t id, OutputDef const&);
  ShapeWrapperOp(Graph&, Deserializer&);
  char const* true_name() const override { return "Shape"; }
};

// Ops without inputs, outside the registry.
class MetaOpBase : public Op {
 public:
  using Op::Op;
  GraphStatus prepare(OpIoPtrs const&, bool) override { return 0; }
  GraphStatus allocate() override { return allocate_generic(); }
  bool is_valid() const override { return false; }
  IoCounts num_inputs_outputs() const override { return {0, 0}; }
  Tensor const* get_input_output(uint32_t, bool) const override { return nullptr; }
  void enumerate_blocks(MemBlockEnumerator&, bool) const override {}
  void serialize(Serializer&) const override {}
};

void register_dummy_ops();  // which stand for ops without work in stored graphs

}  // namespace pelk
