/*
 * Writes a graph as Python source: nested dictionaries, lists and tuples, with remarks as Python
 * comments. The constructor opens the output once; the printers share it and append their blocks
 * in the order they are called. Some print definitions, live ones and then deleted ones; others
 * print ops with their tensors and blocks, the run order, flags and joins. Entry points that find
 * no file return without output, and the helpers rely on that test.
 */
#include <atomic>
#include <cmath>
#include <unordered_map>

#include "include/fa_alloc.h"
#include "src/dump/dump.h"

namespace pelk {

namespace {

// Blocks of these kinds are numbered through the whole process.
std::atomic<int> details, runlists;

constexpr std::pair<OpFlags, char const*> flag_names[] = {
    {uses_zel, "uses_zel"}, {uses_kro, "uses_kro"},     {uses_dma, "uses_dma"},   {for_zel, "for_zel"},
    {for_dma, "for_dma"},   {move_early, "move_early"}, {move_late, "move_late"}, {null_exec, "null_exec"}};

// The comma behind each name matters: ('uses_zel',) is a tuple in Python, ('uses_zel') a plain
// string. Without flags the result is (), an empty tuple.
void print_flags(FILE* f, Op const& op) {
  std::fprintf(f, "\t\t\t'flags': (");
  for (auto const& [flag, name] : flag_names)
    if (op.get_flag_word() & flag) std::fprintf(f, "'%s',", name);
  std::fprintf(f, "),\n");
}

// Python has no literal for what is not finite.
std::string number(float x) {
  char text[32];
  // Nine significant digits bring back the same float. Infinity and NaN come in quotes, as a
  // string that Python's float() accepts.
  std::snprintf(text, sizeof text, std::isfinite(x) ? "%.9g" : "'%g'", x);
  return text;
}

std::string name_of(Graph const& g, Op const& op) {
  OpDef const* const def = g.find({op.id()});
  return def ? escaped(def->name.view()) : "<unknown>";
}

// Pads with ones: rank 2 with extents 5 and 7 gives 5, 7, 1, 1 for i from 0 to 3. Rank 0 asks
// dim() for every i.
uint32_t extent_of(Tensor const& t, uint32_t i) { return t.rank() == 0 || i < t.rank() ? t.dim(i) : 1; }

}  // namespace

PythonDump::PythonDump(Graph const& g, std::string const& file) : graph_(g), out_(open_dump(file)) {}

// ---- Definitions

void PythonDump::python_pprint_graph_summary(char const* name, bool truegraph, bool inorder) const {
  FILE* const f = out_.get();
  if (!f) return;
  if (inorder && !graph_.ordering.valid) {
    std::fprintf(f,
                 "# !! python_pprint_graph_summary called with inorder=true; ignored because no ordering\n");
    inorder = false;
  }
  std::fprintf(f, "# python_pprint_graph_summary, truegraph = %d, inorder=%d\n%s = { # :::BEGIN:%s:::\n",
               truegraph, inorder, name, name);
  // Consumers are counted only outside the truegraph, where the count gets printed. The loop
  // without order passes level -1, which leaves out the 'distance' line.
  auto const print = [&](OpDef const* def, int level) {
    if (!def || (truegraph && !graph_.truegraph_is_needed(*def))) return;
    python_pprint_one_opdef(*def, truegraph ? 0 : graph_.num_consumers_of(def->id), level, truegraph);
  };
  if (inorder)
    for (auto const& [def, level] : by_level(graph_)) print(def, int(level));
  else
    for (auto const& [id, entry] : graph_.opdefs) print(entry.def.get(), -1);
  std::fprintf(f, "}\n# :::END:%s:::\n", name);
  python_pprint_dead_nodes(name);
  std::fflush(f);
}

void PythonDump::python_pprint_one_opdef(OpDef const& def, size_t references, int distance,
                                         bool truegraph) const {
  FILE* const f = out_.get();
  std::fprintf(f, "\t0x%016llx: {\n\t\t'operation':'%s',\n", def.id.id + 0ull,
               escaped(def.name.view()).c_str());
  print_constant(def);
  if (!truegraph) std::fprintf(f, "\t\t'references':%d,\n", int(references));
  if (distance >= 0) std::fprintf(f, "\t\t'distance':%d,\n", distance);

  std::fprintf(f, "\t\t'inputs' : [%s\n", def.inputs.empty() ? "]," : "");
  for (OpRef const input : def.inputs) {
    // In a truegraph an input is a pair of source node and output index, such as (0x12,1).
    // Otherwise the stored id is printed, and printf ignores the argument left over.
    auto const [node, output] = truegraph ? graph_.truegraph_source_id(input) : Graph::Source{input, 0};
    std::fprintf(f, truegraph ? "\t\t\t(0x%llx,%d),\n" : "\t\t\t0x%016llx,\n", node.id + 0ull, int(output));
  }
  if (!def.inputs.empty()) std::fprintf(f, "\t\t],\n");

  std::fprintf(f, "\t\t'outputs' : [");
  for (OutputDef const* const d : outputs_of(graph_, def, truegraph)) {
    std::string step = number(d->stepsize);
    // A stepsize of 2 arrives as "2", which Python would read as an int, so it becomes 2.0. Texts
    // with a point, an exponent or quotes hold some other character and stay as they are.
    if (step.find_first_not_of("-0123456789") == step.npos) step += ".0";
    std::fprintf(f, "\t{\n\t\t\t'dtype': '%s', 'rank': %d,\n", DType_name(d->dtype), int(d->rank));
    std::fprintf(f, "\t\t\t\t'zero_offset': %d, 'stepsize': %s,\n", d->zero_offset, step.c_str());
    std::fprintf(f, "\t\t\t\t'dims': [");
    for (uint32_t const extent : d->dims()) std::fprintf(f, "%u,", extent);
    std::fprintf(f, "],\n\t\t\t},");
  }
  std::fprintf(f, "\n\t\t],\n\t},\n");
}

// Prints nothing for a definition without tensor data in memory. A short vector gets its values as
// a Python comment, and then one of three forms follows: block count with a length, length alone,
// or bytes in hex.
void PythonDump::print_constant(OpDef const& def) const {
  FILE* const f = out_.get();
  Tensor const* const t = def.get_tensor();
  if (!t || !t->raw_data()) return;
  constexpr uint32_t most_values = 16, most_bytes = 32;
  kernels::view const v = view_of(*t);
  if (v.size[0] == 1 && v.size[1] == 1 && v.size[2] == 1 && v.size[3] <= most_values) {
    std::fprintf(f, "# VALUES: ");
    for (uint32_t i = 0; i < v.size[3]; ++i)
      std::fprintf(f, "%f, ", t->interface()->read_float(v.at<void>({0, 0, 0, i})));
    std::fprintf(f, "\n");
  }
  Tensor::tensor_blockinfo info;
  t->clone_util(nullptr, nullptr, &info);
  size_t const bytes = info.src_blocks ? info.blocksize : element_size(info.dtype);
  bool const has_block_table = info.src_blocks && !v.order.flat() && v.block_bytes == 0;
  // The length is left as a product for Python to work out: 4 blocks of 2048 bytes give 4*2048.
  if (has_block_table) {
    std::fprintf(f, "\t\t'nblocks': %u, 'datalen': %u*%u,\n", info.nblocks, info.nblocks, unsigned(bytes));
  } else if (bytes > most_bytes) {
    std::fprintf(f, "\t\t'datalen': %u,\n", unsigned(bytes));
  } else {
    std::fprintf(f, "\t\t'data': \"");
    // Two digits a byte, in memory order. Reading as uint8_t keeps 0xFF from being widened to
    // FFFFFFFF.
    for (size_t i = 0; i < bytes; ++i) std::fprintf(f, "%02X", static_cast<uint8_t const*>(t->raw_data())[i]);
    std::fprintf(f, "\",\n");
  }
}

// A deleted id with an alias is only a comment in the second dictionary, since the first one
// already maps it. Multi-output nodes are a comment too; the rest are printed as truegraph entries
// without distance.
void PythonDump::python_pprint_dead_nodes(char const* name) const {
  FILE* const f = out_.get();
  std::fprintf(f, "%s_remapped_ids = {\n", name);
  for (auto const& [from, to] : graph_.aliases)
    std::fprintf(f, "\t0x%llx: 0x%llx,\n", from + 0ull, to + 0ull);
  std::fprintf(f, "}\n%s_dead_nodes = {\n# %zd items\n# id map %zd items\n", name, graph_.deleted.size(),
               graph_.aliases.size());
  for (auto const& [id, entry] : graph_.deleted) {
    if (auto const alias = graph_.aliases.find(id); alias != graph_.aliases.end())
      std::fprintf(f, "# %llx --> %llx\n", id + 0ull, alias->second + 0ull);
    else if (entry.def->output.dtype == DType::Multi)
      std::fprintf(f, "# Sorry, skipping multi-output dead node\n");
    else
      python_pprint_one_opdef(*entry.def, entry.consumers.size(), -1, true);
  }
  std::fprintf(f, "}\n");
}

// ---- Ops

namespace {

// Handed to enum_memory_blocks, which calls back with tables of blocks. It holds references, so
// the allocator and the tensor have to outlive it.
struct PrintBlocks final : MemBlockEnumerator {
  PrintBlocks(FILE* f, Graph const& g, Tensor const& t) : file(f), allocator(*g.allocator), tensor(t) {}
  void supply_blocks_func(Tensor const* owner, MemoryClass, void* const* blocks, uint32_t n) override {
    // Stays set: one table of another owner is enough. The index j below starts again with each
    // call.
    is_wrapper |= owner != &tensor;
    for (uint32_t j = 0; j < n; ++j) {
      std::fprintf(file, "\t\t\t\t{ # [%u] in %p\n", j, static_cast<void const*>(owner));
      std::fprintf(file, "\t\t\t\t\t'id': 0x%llx,\n", reinterpret_cast<unsigned long long>(blocks[j]));
      std::fprintf(file, "\t\t\t\t\t'size': %u,\n", allocator.block_size(blocks[j]));
      std::fprintf(file, "\t\t\t\t\t'alignment': %u,\n", allocator.block_alignment(blocks[j]));
      std::fprintf(file, "\t\t\t\t\t'is_tcm': %s,\n", allocator.block_is_tcm(blocks[j]) ? "True" : "False");
      std::fprintf(file, "\t\t\t\t},\n");
    }
  }

  FILE* const file;
  fa::FancyAllocator& allocator;
  Tensor const& tensor;
  bool is_wrapper = false;
};

void print_tensor(FILE* f, Graph const& g, size_t number_of, Tensor const& t) {
  DTypeScaleOff const e = t.get_dtype_intfc();
  std::fprintf(f, "\t\t%zu: {\n\t\t\t'pointer': 0x%llx,\n\t\t\t'dtype': '%s',\n", number_of,
               reinterpret_cast<unsigned long long>(&t), DType_name(e.dtype));
  if (is_quantized(e.dtype))
    std::fprintf(f, "\t\t\t'zero_offset': %d,\n\t\t\t'stepsize': float(%s),\n", e.offset,
                 number(e.scale).c_str());
  std::fprintf(f, "\t\t\t'dims': [\n");
  for (uint32_t i = 0; i < 4; ++i) std::fprintf(f, "\t\t\t\t%u,\n", extent_of(t, i));
  std::fprintf(f, "\t\t\t],\n\t\t\t'blocks': [\n");
  PrintBlocks blocks(f, g, t);
  t.enum_memory_blocks(blocks);
  // is_wrapper is known only when the enumeration has ended, so it has to follow the list of
  // blocks.
  std::fprintf(f, "\t\t\t],\n\t\t\t'is_wrapper':%s,\n\t\t},\n", blocks.is_wrapper ? "True" : "False");
}

}  // namespace

void PythonDump::python_pprint_detail() const {
  FILE* const f = out_.get();
  if (!f) return;
  // Finds the op behind each tensor. It has to be complete before the first op is printed, so that
  // op_map need not list producers first. If two ops name the same output, the first in the map
  // counts.
  std::unordered_map<Tensor const*, uint64_t> producers;
  for (auto const& [id, op] : graph_.op_map)
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      producers.try_emplace(op->get_input_output(i, false), id);

  std::vector<Tensor const*> tensors;
  std::unordered_map<Tensor const*, size_t> numbers;
  // numbers[t] is the index of t in tensors, and both grow together. If the first op reads A and B
  // and writes C, they get 0, 1 and 2; a later op reading C prints 2 and adds nothing.
  auto const print_tensors = [&](Op const& op, bool inputs) {
    auto const n = op.num_inputs_outputs();
    std::fprintf(f, "\t\t\t'%s': [\n", inputs ? "inputs" : "outputs");
    for (uint32_t i = 0; i < (inputs ? n.inputs : n.outputs); ++i) {
      auto const [at, is_new] = numbers.try_emplace(op.get_input_output(i, inputs), tensors.size());
      if (is_new) tensors.push_back(at->first);
      std::fprintf(f, "\t\t\t\t%zu,\n", at->second);
    }
    std::fprintf(f, "\t\t\t],\n");
  };

  int const k = ++details;
  std::fprintf(f, "graph_detail%d = { # :::BEGIN:graph_detail%d:::\n\t'graph': {\n", k, k);
  for (auto const& [id, op] : graph_.op_map) {
    uint32_t const inputs = op->num_inputs_outputs().inputs;
    std::fprintf(f, "\t\t0x%llx: {\n\t\t\t'operation': '%s',\n", id + 0ull, name_of(graph_, *op).c_str());
    // Empty braces would be a dictionary in Python, hence set(). Two inputs from the same op count
    // once in the set.
    std::fprintf(f, "\t\t\t'predecessors': %s\n", inputs ? "{" : "set(),");
    // at() throws for an input that no op in op_map puts out, so the map has to hold the producers
    // of all inputs.
    for (uint32_t i = 0; i < inputs; ++i)
      std::fprintf(f, "\t\t\t\t0x%llx,\n", producers.at(op->get_input_output(i, true)) + 0ull);
    if (inputs) std::fprintf(f, "\t\t\t},\n");
    print_tensors(*op, true);
    print_tensors(*op, false);
    std::fprintf(f, "\t\t\t'cost': %.1f,\n", op->is_const() ? 0 : op->cost());
    print_flags(f, *op);
    std::fprintf(f, "\t\t},\n");
  }
  std::fprintf(f, "\t},\n\t'tensors': {\n");
  // Has to follow the ops, since printing them is what collects and numbers the tensors.
  for (size_t i = 0; i < tensors.size(); ++i) print_tensor(f, graph_, i, *tensors[i]);
  std::fprintf(f, "\t},\n}\n# :::END:graph_detail%d:::\n", k);
  if (k == 1) std::fprintf(f, "graph = graph_detail1['graph']\ntensors = graph_detail1['tensors']\n");
  std::fflush(f);
}

void PythonDump::python_pprint_runlist() const {
  FILE* const f = out_.get();
  if (!f) return;
  int const k = ++runlists;
  std::fprintf(f, "runlist%d = [\n", k);
  for (Op const* const op : graph_.run_list) std::fprintf(f, "\t0x%llx,\n", op->id() + 0ull);
  std::fprintf(f, k == 1 ? "]\nrunlist = runlist1\n" : "]\n");
  std::fflush(f);
}

// The dictionary has a fixed name, so in a script with two such blocks the later one replaces the
// earlier.
void PythonDump::python_pprint_flags() const {
  FILE* const f = out_.get();
  if (!f) return;
  std::fprintf(f, "graph_res_flags0 = { # :::BEGIN:graph_flag0:::\n\t'graph': {\n");
  for (auto const& [id, op] : graph_.op_map) {
    std::fprintf(f, "\t\t0x%llx: {\n", id + 0ull);
    print_flags(f, *op);
    std::fprintf(f, "\t\t},\n");
  }
  std::fprintf(f, "\t}\n}\n# :::END:graph_flag0:::\n");
  std::fflush(f);
}

void PythonDump::python_pprint_joins() const {
  FILE* const f = out_.get();
  if (!f) return;
  std::fprintf(f, "\nvalidates = {\n");
  for (auto const& [validate, spawns] : graph_.correlate_spawns_and_validates()) {
    std::fprintf(f, "  0x%llx : [\n", validate + 0ull);
    for (uint64_t const id : spawns) std::fprintf(f, "\t0x%llx,\n", id + 0ull);
    std::fprintf(f, "  ],\n");
  }
  std::fprintf(f, "}\n\n");
  std::fflush(f);
}

}  // namespace pelk
