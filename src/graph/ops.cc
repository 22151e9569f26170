// Ops for the definitions, and memory for their tensors.
#include <set>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/op_registry.h"
#include "src/graph/client_ops.h"

static GraphStatus not_found(OpRef id) {
  log_line("tarsine/src/graph:218:Oops, op %llx not found\n", id.id + 0ull);
  return status::error;
}

namespace {

// Brings the operands of an op into another layout. The ops that do it stand in front of that one and are the
// graph's own: they have no definitions.
class Conversions {
 public:
  Conversions(pelk::OpIoPtrs& io, char const* format) : io_(io), format_(pelk::make_opname(format)) {
    for (Tensor const*& x : io.inputs) x = converted(*x);
  }
  GraphStatus keep() {
    for (auto& [from, op] : made_) {
      if (!op) continue;
      GraphStatus const status = op->prepare(pelk::OpIoPtrs(io_.graph, op->id(), {from}, {}), true);
      if (failed(status)) return status;
      io_.graph.op_map[op->id()] = std::move(op);
    }
    return 0;
  }

 private:
  struct Conversion {
    Tensor const* from;
    OpPtr op;  // empty where it has that layout already, or can't have it
  };

  Tensor const* converted(Tensor const& x) {
    auto known = std::ranges::find(made_, &x, &Conversion::from);
    if (known == made_.end()) known = made_.insert(known, {&x, conversion_of(x)});
    return known->op ? known->op->get_input_output(0, false) : &x;
  }
  OpPtr conversion_of(Tensor const& x) {
    OutputDef const same = x.gen_output_def();
    uint64_t const id = io_.graph.new_id({io_.id}).id;
    OpPtr op = pelk::op_factory_generate(pelk::OpIoPtrs(io_.graph, id, {&x}, {&same}), format_);
    bool const changes = op && typeid(*op->get_input_output(0, false)) != typeid(x);
    return changes ? std::move(op) : OpPtr();
  }

  pelk::OpIoPtrs& io_;
  pelk::string_tag_t const format_;
  std::vector<Conversion> made_;
};

// Where no implementation takes the operands as they lie, one may take them flat, or in croutons.
OpPtr make_behind_conversions(OpDef const& def, pelk::OpIoPtrs& io) {
  std::vector<Tensor const*> const found = io.inputs;
  for (char const* const format : {"ForceFormat_Flat", "ForceFormat_Crouton"}) {
    Conversions conversions(io, format);
    OpPtr op = io.inputs != found ? def.generate(io) : OpPtr();
    if (op && !failed(conversions.keep())) return op;
    io.inputs = found;
  }
  return {};
}

}  // namespace

// Runs `make` for a client's node, which it is told of where that throws.
template <class F> static auto named(Graph const& g, OpRef node, F make) try {
  return make();
} catch (std::exception const& e) {
  log_line("%s: %s", pelk::client_name(g, node).c_str(), e.what());
  throw;
}

// Of a definition whose inputs all have theirs.
static GraphStatus make_op(Graph& g, OpDef const& def, bool to_keep) {
  pelk::OpIoPtrs io(g, def);
  if (failed(io.status)) {
    log_line("tarsine/src/graph:270:can't collect I/O for op %s, %llX\n", def.name.c_str(), def.id.id + 0ull);
    return status::error;
  }
  OpPtr op = def.generate(io);
  if (!op && to_keep) op = make_behind_conversions(def, io);
  if (!op) {
    log_line("tarsine/src/graph:295:couldn't create op: %s\n", def.name.c_str());
    return status::error;
  }
  if (GraphStatus const status = op->prepare(io, to_keep); failed(status)) return status;
  g.op_map[def.id.id] = std::move(op);
  return 0;
}

// Depth first, with a stack of our own: a graph may be deep.
GraphStatus Graph::prepare_op(OpRef id, bool to_keep, Failures* failures) {
  OpDef const* const wanted = find(id);
  if (!wanted) return not_found(id);
  if (wanted->has(opdef_flag_out)) return status::nothing_to_do;
  if (op_map.contains(id.id)) return 0;
  if (failures && failures->contains(id.id)) return failures->at(id.id);

  struct Step {
    OpDef const* def;
    size_t next_input;
  };
  std::vector<Step> path = {{wanted, 0}};  // each reads the one behind it
  std::set<uint64_t> entered;              // without an op, such a node is on the path
  auto const give_up = [&](GraphStatus status) {
    if (failures)
      for (Step const& step : path) failures->emplace(step.def->id.id, status);
    return status;
  };
  while (!path.empty()) {
    auto& [def, next_input] = path.back();
    if (next_input == def->inputs.size()) {
      auto const make = [&, of = def] { return make_op(*this, *of, to_keep); };
      if (GraphStatus const status = named(*this, def->id, make); failed(status)) return give_up(status);
      path.pop_back();
      continue;
    }
    OpRef const input = truegraph_source_id(def->inputs[next_input++]).node;
    // Before the op map: an op that was made but could not be run has nothing in its outputs.
    if (failures && failures->contains(input.id)) return give_up(failures->at(input.id));
    if (op_map.contains(input.id)) continue;
    OpDef const* const source = find(input);
    if (!source) return give_up(not_found(input));
    if (!entered.insert(input.id).second) return give_up(status::error);  // it reads its own result
    path.push_back({source, 0});
  }
  return 0;
}

GraphStatus Graph::allocate_io_tensors() {
  auto const make = [this](std::vector<TensorPtr>& to, OpRef node, OutputDef const& d) {
    named(*this, node, [&] { to.push_back(pelk::tensor_generator_lookup<Tensor>::make(d, *this)); });
  };
  if (OpDef const* const in = find(input_node)) {
    std::vector<OutNode> outputs;
    if (GraphStatus const status = collect_multi_outputdef(*in, outputs)) return status;
    for (OutNode const& o : outputs) make(input_tensors, o.id, *o.def);
  } else {
    input_node = {};
  }
  if (OpDef const* const out = find(output_node)) {
    for (OpRef const i : out->inputs) make(output_tensors, i, find(i)->output);
  } else {
    output_node = {};
  }
  return 0;
}

GraphStatus Graph::allocate_for_reschedule() {
  if (options.allocator_version == "simple") return allocator->allocate_tcm_blocks(run_list, false);
  if (options.allocator_version == "reserving") return allocator->allocate_tcm_blocks(run_list, true);
  if (options.allocator_version != "1") return status::error;
  double const bytes = options.allocator_lifetime_extension_tcm_threshold * 0x1p20;
  return allocator->allocate_tcm_blocks_bestfit(run_list, options.allocator_bestfit, kernels::to_uint(bytes));
}

GraphStatus Graph::allocate_physical() {
  if (GraphStatus const status = allocator->allocate_physical(run_list); failed(status)) return status;
  allocator->set_mode(pelk::Allocator::Resolve);
  for (Op* const op : run_list)
    if (GraphStatus const status = op->allocate(); failed(status)) {
      log_line("tarsine/src/graph:3237:could not allocate memory for op %llx\n", op->id() + 0ull);
      return status;
    }
  return 0;
}
