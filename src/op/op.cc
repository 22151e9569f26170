#include "include/op.h"

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/op_registry.h"

using pelk::OpIoPtrs;

Op::Op(Graph& g, pelk::Deserializer& d) : Op(g, d.deserialize_uint64()) {}

void Op::serialize_common(pelk::Serializer& s) const {
  s.serialize_type(pelk::Serializer::op, get_type_extended(), true_name());
  s.serialize_uint64(id());
}

float Op::cost() const {
  pelk::op_reg_parms const* const known = pelk::op_info_map_lookup(get_type_extended());
  return known ? known->cost(this) : pelk::DEFAULT;
}

bool Op::operands_fit() const { return !signature() || signature()->accepts(*this); }

GraphStatus Op::allocate_generic() {
  for (uint32_t i = 0; i < num_inputs_outputs().outputs; ++i)
    const_cast<Tensor*>(get_input_output(i, false))->allocate_func(*graph_.allocator);
  return 0;
}

void Op::enumerate_blocks(pelk::MemBlockEnumerator& e, bool inputs) const {
  pelk::IoCounts const n = num_inputs_outputs();
  for (uint32_t i = 0; i < (inputs ? n.inputs : n.outputs); ++i)
    get_input_output(i, inputs)->enum_memory_blocks(e);
}

pelk::BlockSet Op::input_output_blocks(bool inputs, int memory_class) const {
  pelk::BlockSet blocks;
  pelk::MemBlockEnumToSet into(blocks, memory_class);
  enumerate_blocks(into, inputs);
  return blocks;
}

OpPtr Op::clone(uint64_t new_id, op_clonemode mode, std::type_info const* type) const {
  if (mode == automatic) mode = get_flag_word() & pelk::null_exec ? without_storage : with_storage;
  OpIoPtrs const io(graph_, *this, new_id,
                    mode == without_storage ? OpIoPtrs::same_storage : OpIoPtrs::fresh_storage);
  pelk::op_reg_parms const* const known = pelk::op_info_map_lookup(type ? *type : get_type_extended());
  if (failed(io.status) || !known || known->simple) return {};
  OpPtr copy = known->factory(io, nullptr);
  if (!copy || !copy->operands_fit() || failed(copy->prepare(io, true))) return {};
  return copy;
}

TensorPtr Op::steal_output(uint32_t i) {
  TensorPtr t;
  swap_output(i, t);
  return t;
}

bool Op::install_output(uint32_t i, TensorPtr&& t) { return t && swap_output(i, t); }

namespace pelk {

void MemBlockEnumToSet::supply_blocks_func(Tensor const*, MemoryClass c, void* const* blocks, uint32_t n) {
  if (class_ >= 0 && int(c) >= 0 && int(c) != class_) return;
  for (uint32_t i = 0; i < n; ++i)
    if (blocks[i] != absent_block) set_.insert(blocks[i]);
}

// ---- What an op is made from

OpIoPtrs::OpIoPtrs(Graph& g, OpDef const& def) : graph(g), id(def.id.id), status(-1), opdef(&def) {
  inputs.reserve(def.inputs.size());
  for (OpRef const in : def.inputs) {
    Graph::Source const from = g.truegraph_source_id(in);
    Tensor const* const t = g.get_tensor(from.node, from.output);
    if (!t) {
      log_line("tarsine/src/graph:5139:Can't find input tensor from node %llX to node %llX", in.id + 0ull,
               id + 0ull);
      return;
    }
    inputs.push_back(t);
  }
  std::vector<Graph::OutNode> nodes;
  status = g.collect_multi_outputdef(def, nodes);
  for (Graph::OutNode const& node : nodes) outputs.push_back(node.def);
  n_outputs = outputs.size();
}

OpIoPtrs::OpIoPtrs(Graph& g, Op const& source, uint64_t new_id, clonemode how)
    : graph(g), id(new_id), clone_source(&source), mode(how) {
  IoCounts const n = source.num_inputs_outputs();
  for (uint32_t k = 0; k < n.inputs; ++k) inputs.push_back(source.get_input_output(k, true));
  if (std::count(inputs.begin(), inputs.end(), nullptr)) status = -1;
  n_outputs = n.outputs;
}

TensorPtr OpIoPtrs::get_output_for_cloned_op(uint32_t i) const {
  if (mode == stolen) return const_cast<Op*>(clone_source)->steal_output(i);
  return clone_source->get_input_output(i, false)->reallocate_clone(graph.allocator.get(),
                                                                    mode == same_storage);
}

// ---- Constants

WrapperOp::WrapperOp(Graph& g, Deserializer& d) : Op(g, d), tensor_(d.deserialize_tensor(g)) {}

void WrapperOp::serialize(Serializer& s) const {
  serialize_common(s);
  tensor_->serialize(s);
}

std::unique_ptr<Tensor> constant_tensor(Graph& g, OutputDef const& d, void const* data, bool second_count) {
  std::unique_ptr<Tensor> const over_data = tensor_generator_lookup<Tensor>::make(d, g);
  if (!over_data) throw std::runtime_error("no tensor has this rank and type");
  over_data->set_raw_data_despite_danger(const_cast<void*>(data));
  return over_data->persistent_clone(g.allocator.get(), second_count);
}

namespace {

template <uint32_t N> std::unique_ptr<Tensor> shape(OutputDef const& d) {
  std::array<uint32_t, N> dims;
  std::copy_n(d.max_sizes.begin(), N, dims.begin());
  return std::make_unique<TensorShape<N>>(dims);
}
std::unique_ptr<Tensor> any_shape(OutputDef const& d) {
  constexpr std::unique_ptr<Tensor> (*make[])(OutputDef const&) = {shape<1>, shape<2>, shape<3>, shape<4>};
  if (d.rank < 1 || d.rank > 4) throw std::runtime_error("Bad ShapeWrapper");
  return make[d.rank - 1](d);
}
template <uint32_t... N> bool is_shape(Tensor const* t) { return (is_exactly<TensorShape<N>>(t) || ...); }

}  // namespace

ConstWrapperOp::ConstWrapperOp(Graph& g, uint64_t id, Tensor const& constant)
    : WrapperOp(g, id, constant.shallow_clone_Op(g.allocator.get())) {}
ConstWrapperOp::ConstWrapperOp(Graph& g, uint64_t id, OutputDef const& d, void const* data)
    : WrapperOp(g, id, constant_tensor(g, d, data, true)) {}
ConstWrapperOp::~ConstWrapperOp() {
  if (!tensor_.get_deleter().delete_disabled()) tensor_->persistent_decref(graph().allocator.get(), true);
}

ShapeWrapperOp::ShapeWrapperOp(Graph& g, uint64_t id, OutputDef const& d) : WrapperOp(g, id, any_shape(d)) {}
ShapeWrapperOp::ShapeWrapperOp(Graph& g, Deserializer& d) : WrapperOp(g, d) {
  if (!is_shape<1, 2, 3, 4>(tensor_.get())) throw std::runtime_error("Bad ShapeWrapper");
}

}  // namespace pelk
