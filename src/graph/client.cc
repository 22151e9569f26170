// How clients put a graph together. Whatever they pass is checked here.
#include "include/graph.h"
#include "include/log.h"
#include "include/op_registry.h"

namespace {

// Rank and type come straight from the client, so both are held against the highest value taken
// here. Extents, step and zero offset aren't looked at.
bool is_proper(OutputDef const& d) { return d.rank <= OutputDef::most_dims && d.dtype <= DType::Float16; }

// Tells three cases apart: no value means that the name can't be split, an empty package passes,
// and any other must be registered by now.
GraphStatus check_package(uint32_t node, std::string const& op) {
  std::optional<std::string> const package = pelk::package_of_op_name(op);
  if (!package) {
    log_line("tarsine/src/graph:1218:append_node, node %x has invalid op name %s", node, op.c_str());
    return status::unknown_package;
  }
  if (!package->empty() && !pelk::find_op_package(*package)) {
    log_line(
        "tarsine/src/graph:1222:append_node, node %x with op name %s refers to unregistered op package %s",
        node, op.c_str(), package->c_str());
    return status::unknown_package;
  }
  return 0;
}

// Goes on after a bad output, so that the log names every improper one of the node. The count is
// tested first, as insert_node() makes an id from each position.
GraphStatus check_outputs(uint32_t node, std::span<OutputDef const> outputs) {
  if (outputs.size() > OpRef::most_outputs)
    return status::bad_id;  // the ids of further ones belong to other nodes
  GraphStatus status = 0;
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (is_proper(outputs[i])) continue;
    log_line("tarsine/src/graph:1232:node %X, output %d  has improper OutputDef", node, int(i));
    status = status::bad_description;
  }
  return status;
}

// The nodes that a client's inputs mean.
GraphStatus resolve_inputs(Graph const& g, uint32_t node, std::span<InputDef const> inputs,
                           std::vector<OpRef>& resolved) {
  resolved.reserve(inputs.size());
  for (InputDef const& input : inputs) {
    // Id 0 is refused for nodes too, so no node can be meant by it, and a node can't read itself.
    if (input.node == 0 || input.node == node) {
      log_line("tarsine/src/graph:1275:node %x has input with id %x", node, input.node);
      return status::bad_id;
    }
    if (input.output >= OpRef::most_outputs) {
      log_line("tarsine/src/graph:1283:Output index too high (max %d): %X:%d, ref in op id %X",
               int(OpRef::most_outputs - 1), input.node, int(input.output), node);
      return status::bad_id;
    }
    // After try_reduce_const() a constant may live under another id, with its own left as an
    // alias. Resolving it here lets the new node refer to the place where the constant is.
    resolved.push_back(g.real_id(OpRef::output(input.output, input.node)));
  }
  return 0;
}

// With at most one output, the node is a single OpDef under the client's plain id. With several,
// that OpDef gets the multi_output id instead, and each output becomes a $Out OpDef that reads it.
// Consumers can thus refer to OpRef::output(j, node) either way.
GraphStatus insert_node(Graph& g, pelk::string_tag_t name, uint32_t node, std::vector<OpRef> inputs,
                        std::span<OutputDef const> outputs) {
  uint32_t const n = outputs.size();
  if (n <= 1) {
    OutputDef const* const output = n ? &outputs[0] : nullptr;
    return g.op_node_insert(std::make_unique<OpDef>(g, OpRef{node}, name, std::move(inputs), output));
  }
  static pelk::string_tag_t const out_name = pelk::make_opname("$Out");
  // This description has no extents; zero_offset carries the number of outputs, and ClientNode
  // reads it there for its message. For three outputs it is 3.
  OutputDef const several = {0, DType::Multi, {}, int32_t(n), 1};
  OpRef const id = OpRef::output(OpRef::multi_output, node);
  auto def = std::make_unique<OpDef>(g, id, name, std::move(inputs), &several);
  for (uint32_t j = 0; j < n; ++j) {
    // The marker tells a $Out which output it is: with n = 3 and j = 1 its extents are 0, 0, 3, 1.
    // gen_Shape() is given *def, so def must still be owned here; that is why it moves into the
    // graph last.
    OpRef const marker = g.gen_Shape(*def, std::array{0u, 0u, n, j});
    auto out =
        std::make_unique<OpDef>(g, OpRef::output(j, node), out_name, std::vector{id, marker}, &outputs[j]);
    if (GraphStatus const status = g.op_node_insert(std::move(out)); failed(status)) return status;
  }
  return g.op_node_insert(std::move(def));
}

// Lower ranks get 1s in front, as tensors have four extents. Only a single number may do without.
OutputDef with_all_extents(OutputDef d) {
  bool const is_number = d.rank == 0 && (d.dtype == DType::Float32 || d.dtype == DType::Int32);
  if (d.rank >= 4 || is_number) return d;
  // For rank 2 with extents 5, 7 the rotation brings these two to the end, and the fill makes it
  // 1, 1, 5, 7. For rank 0 the rotation does nothing and all four become 1.
  std::rotate(d.max_sizes.begin(), d.max_sizes.begin() + d.rank, d.max_sizes.begin() + 4);
  std::fill_n(d.max_sizes.begin(), 4 - d.rank, 1);
  d.rank = 4;
  return d;
}

// Empty where the description is improper, no tensor is described so, or the bytes are too few for it.
std::unique_ptr<pelk::OpDef_ConstBase> client_constant(Graph& g, OpRef id, OutputDef const& d,
                                                       void const* data, size_t bytes) {
  // A runtime_error from make_constant() refuses this one constant. If it got through to
  // append_const_node(), the whole graph would count as broken.
  try {
    // Without elements the description goes on as it was given, because 1s in front would change
    // the list that it stands for.
    bool const has_elements = data && bytes;  // or it is a list of extents
    return is_proper(d) ? pelk::make_constant(g, id, has_elements ? with_all_extents(d) : d, data, bytes)
                        : nullptr;
  } catch (std::runtime_error const& e) {
    log_line("node %llu: %s", id.id + 0ull, e.what());
    return nullptr;
  }
}

}  // namespace

GraphStatus Graph::append_node(std::string const& op, uint32_t node, std::span<InputDef const> inputs,
                               std::span<OutputDef const> outputs) {
  // An exception can leave a node half inserted, for instance with some of its outputs, so the
  // state becomes broken and the state tests of later calls refuse. An error that is returned as a
  // status leaves the state as it was.
  try {
    return do_append_node(op, node, inputs, outputs);
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:2924:Exception during append_node with %s", e.what());
    state_ = broken;
    return status::exception;
  }
}

GraphStatus Graph::do_append_node(std::string const& op, uint32_t node, std::span<InputDef const> inputs,
                                  std::span<OutputDef const> outputs) {
  if (state_ != construction) {
    log_line("tarsine/src/graph:1200:append_node, not in construction phase. state %d", int(state_));
    return status::wrong_state;
  }
  // Names with $ in front are kept for nodes that the graph makes itself, such as $Out in
  // insert_node().
  if (op.empty() || op[0] == '$') {
    log_line("tarsine/src/graph:1205:append_node, name \"%s\" not allowed", op.c_str());
    return status::bad_description;
  }
  if (node == 0) {
    log_line("tarsine/src/graph:1210:can't add node with zero id");
    return status::bad_id;
  }
  if (GraphStatus const status = check_package(node, op)) return status;
  if (GraphStatus const status = check_outputs(node, outputs)) return status;
  // An id that do_append_const_node() turned into an alias has no OpDef of its own, so it has to
  // be looked for in this table.
  if (aliases.contains(node)) {
    log_line("tarsine/src/graph:1243:id %llx already in graph", node + 0ull);
    return status::bad_id;
  }
  // Input and Output are recognised by what make_opname() returns, with the package in front, and
  // not by the client's spelling.
  pelk::string_tag_t const name = pelk::make_opname(op);
  bool const is_input = name == "k::Input", is_output = name == "k::Output";
  if (is_input && input_node.id) {
    log_line("tarsine/src/graph:1253:graph has second Input node (nids = %llX and %llX", input_node.id + 0ull,
             node + 0ull);
    return status::bad_id;
  }
  if (is_output && output_node.id) {
    log_line("tarsine/src/graph:1260:graph has second Output node (nids = %llX and %llX",
             output_node.id + 0ull, node + 0ull);
    return status::bad_id;
  }
  // Up to the insertion nothing in the graph has changed, so a refusal before it leaves the graph
  // as it was.
  std::vector<OpRef> resolved;
  if (GraphStatus const status = resolve_inputs(*this, node, inputs, resolved)) return status;
  if (GraphStatus const status = insert_node(*this, name, node, std::move(resolved), outputs)) return status;
  // Noted after the insertion has worked, so that a refused Input or Output doesn't make the next
  // one count as a second. An Input with several outputs is kept under the multi_output id, where
  // insert_node() put it.
  if (is_input) input_node = OpRef::output(outputs.size() > 1 ? OpRef::multi_output : 0, node);
  if (is_output) output_node = {node};
  return 0;
}

// Says too_late where do_append_node() says wrong_state. The state is tested before the try block,
// so a late call is refused without changing the state to broken.
GraphStatus Graph::append_const_node(uint32_t node, OutputDef const& d, void const* data, size_t bytes) {
  if (state_ != construction) {
    log_line("tarsine/src/graph:2939:Graph not in construction. Cannot append_const_node. state = %d",
             int(state_));
    return status::too_late;
  }
  try {
    return do_append_const_node(node, d, data, bytes);
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:2946:Exception during append_const_node with %s", e.what());
    state_ = broken;
    return status::exception;
  }
}

// Makes the constant before it looks at the ids, so where both description and id are bad, the
// client hears of the description. def owns the constant until try_reduce_const() takes it.
GraphStatus Graph::do_append_const_node(uint32_t node, OutputDef const& d, void const* data, size_t bytes) {
  if (node == 0) {
    log_line("tarsine/src/graph:1325:can't add node with zero id");
    return status::bad_id;
  }
  OpRef const id = {node};
  std::unique_ptr<pelk::OpDef_ConstBase> def = client_constant(*this, id, d, data, bytes);
  if (!def) {
    log_line("tarsine/src/graph:1329:const node %X has improper OutputDef", node);
    return status::bad_description;
  }
  // Surplus bytes are logged but don't fail the call; too few were refused by client_constant(). A
  // length of 0 gives nothing to compare with.
  if (size_t const takes = def->const_data_len(); takes && bytes > takes)
    log_line("node %u: constant with %zu bytes, takes %zu", node, bytes, takes);
  // Both tables must be asked, as an alias isn't among the nodes and a node isn't among the
  // aliases.
  if (aliases.contains(node)) {
    log_line("tarsine/src/graph:1337:id %llx already in graph", node + 0ull);
    return status::bad_id;
  }
  if (find(id)) {
    log_line("tarsine/src/graph:1344:id %llx already in graph", node + 0ull);
    return status::bad_id;
  }
  // The constant may end up under another id than its own. The client's id then becomes an alias
  // of that one, so that later inputs still find it. def is empty from here on, which is why id is
  // held separately.
  OpRef const lives_at = try_reduce_const(std::move(def));
  if (lives_at == id) return 0;
  add_alias(id, lives_at);
  return 0;
}

// Goes by implementations alone; an op that is merely known to an optimization rule gives false.
bool Graph::is_opname_registered(std::string const& name) {
  return !pelk::registered_ops(pelk::string_tag_t::map_str_checked(name)).empty();
}

// ---- Clients whose tensors have fewer than four dimensions

namespace {

// Copies with memcpy because the bytes needn't be aligned for T. Bytes at the end that make no
// whole T stay as they are.
template <class T> void add_to_all(std::span<std::byte> data, T addend) {
  for (size_t at = 0; at + sizeof(T) <= data.size(); at += sizeof(T)) {
    T value;
    std::memcpy(&value, &data[at], sizeof value);
    // Small whole numbers are added as int and cut back to T: for uint8_t, 250 + 10 = 260 is
    // stored as 4.
    value = value + addend;
    std::memcpy(&data[at], &value, sizeof value);
  }
}

// Whole numbers wrap. False for a type without elements.
bool add_to_all(std::span<std::byte> data, DType type, uint32_t addend) {
  // The real types must come before the sizes. Float32 has four bytes and Float16 two, so further
  // down their bits would be added to as if they were whole numbers. Signed and unsigned types can
  // share a branch, since wrapping addition gives the same bits.
  if (type == DType::Float32) {
    add_to_all(data, float(addend));
  } else if (type == DType::Float16) {
    add_to_all(data, Float16(float(addend)));
  } else if (element_size(type) == 1) {
    add_to_all(data, uint8_t(addend));
  } else if (element_size(type) == 2) {
    add_to_all(data, uint16_t(addend));
  } else if (element_size(type) == 4) {
    add_to_all(data, addend);
  } else {
    return false;
  }
  return true;
}

}  // namespace

// Makes a second constant whose numbers are each raised by backfill, so axis 1 with a backfill of
// 2 becomes 3. The new node takes the usual way through append_const_node(), with all its checks.
GraphStatus Graph::fixup_axis_const_node(uint32_t axis_node, uint32_t new_node, uint32_t backfill) {
  if (state_ != construction) {
    log_line("tarsine/src/graph:3748:fixup_axis_const_node, not in construction phase. state = %d",
             int(state_));
    return status::wrong_state;
  }
  if (backfill > 3) {
    log_line("tarsine/src/graph:3753:fixup_axis_const_node, invalid backfill amount %d", int(backfill));
    return status::cannot_adapt;
  }
  OpDef const* const axis = find(real_id({axis_node}));
  if (!axis) {
    log_line("tarsine/src/graph:3759:fixup_axis_const_node, did not find axis node %d", int(axis_node));
    return status::cannot_adapt;
  }
  DType const type = axis->output.dtype;
  size_t const bytes = axis->const_data_len();
  if (bytes == 0) {
    log_line("tarsine/src/graph:3795:fixup_axis_const_node, invalid node %d dtype %d len %zu", int(axis_node),
             int(type), bytes);
    return status::cannot_adapt;
  }
  // Works on a copy, as the constant found may serve several ids through aliases and must keep its
  // numbers.
  auto const* const from = static_cast<std::byte const*>(axis->const_data_ptr());
  std::vector<std::byte> data(from, from + bytes);
  if (!add_to_all(data, type, backfill)) {
    log_line("tarsine/src/graph:3782:fixup_axis_const_node, node id %d invalid dtype %d", int(axis_node),
             int(type));
    return status::cannot_adapt;
  }
  OutputDef const d = {axis->output.rank, type, axis->output.max_sizes};
  return append_const_node(new_node, d, data.data(), data.size());
}

GraphStatus Graph::fixup_batch_axis(uint32_t node, uint32_t batch_axis) {
  if (state_ != construction) {
    log_line("tarsine/src/graph:3834:fixup_batch_dim, not in construction phase. state = %d", int(state_));
    return status::wrong_state;
  }
  // Axis 0 passes without a look at the node. For 1 and 2 the node must have four extents with a 1
  // in front; this is a test and changes nothing.
  if (batch_axis == 0) return 0;
  if (batch_axis > 2) {
    log_line("tarsine/src/graph:3845:fixup_batch_axis, invalid batch axis %d", int(batch_axis));
    return status::cannot_adapt;
  }
  OpDef const* const def = find({node});
  if (!def) {
    log_line("tarsine/src/graph:3851:fixup_batch_axis, did not find node %d", int(node));
    return status::cannot_adapt;
  }
  if (def->output.rank != 4) {
    log_line("tarsine/src/graph:3857:fixup_batch_axis, incompatible node %d of rank %d", int(node),
             int(def->output.rank));
    return status::cannot_adapt;
  }
  if (def->output.max_sizes[0] != 1) {
    log_line("tarsine/src/graph:3862:fixup_batch_axis, incompatible node %d of outer dim %zu", int(node),
             size_t(def->output.max_sizes[0]));
    return status::cannot_adapt;
  }
  return 0;
}

GraphStatus Graph::fixup_node_shape(InputDef node, uint32_t const* shape, uint32_t rank) {
  if (rank != 4) {
    log_line("tarsine/src/graph:3877:fixup_node_shape, rank %d is not supported", int(rank));
    return status::cannot_adapt;
  }
  OpRef const id = OpRef::output(node.output, node.node);
  OpDef* const def = find(id);
  if (!def) {
    log_line("tarsine/src/graph:3886:fixup_node_shape, did not find node %lld", id.id + 0ll);
    return status::cannot_adapt;
  }
  if (def->output.rank != 4) {
    log_line("tarsine/src/graph:3892:fixup_node_shape, incompatible node %lld of rank %d", id.id + 0ll,
             int(def->output.rank));
    return status::cannot_adapt;
  }
  if (!shape) {
    log_line("tarsine/src/graph:3898:fixup_node_shape, invalid new_shape, dim %d is null", 0);
    return status::cannot_adapt;
  }
  // Both ranks were found to be 4, so there are four extents to read and four to replace. Type,
  // step and zero offset of the output stay as they are.
  std::copy_n(shape, 4, def->output.max_sizes.begin());
  return 0;
}
