/*
 * Shows a graph as a Graphviz drawing, as a listing with the leading values of constants, or as C
 * code that builds it again, and holds the helpers for opening files, escaping names and walking
 * the order. Each writer gets its output from open_dump, stops if there is none, and leaves the
 * closing to the File, which reports failed writes. The drawing takes opdefs as stored, the
 * listing has the graph ordered first, and the C code needs an ordering that is already valid.
 */
#include <cstring>

#include "include/log.h"
#include "src/dump/dump.h"

namespace pelk {

void CloseFile::operator()(FILE* f) const {
  // Has to be asked before the stream is closed, as fclose ends its life. stdout is only flushed,
  // since the process may go on printing. The close stands first in the condition below so that it
  // happens even after a failed write.
  bool const failed = std::ferror(f);
  errno = EIO;  // where an earlier part is missing, but not the last one
  if ((f == stdout ? std::fflush(f) : std::fclose(f)) || failed)
    std::perror((name + " is incomplete").c_str());
}

// An empty name asks for no dump and gives an empty File without a message; "--" stands for
// stdout. A file that cannot be opened is reported here and gives an empty File too, so callers
// have to test for it.
File open_dump(std::string const& name) {
  if (name.empty()) return {};
  File file = name == "--" ? File(stdout, {"the dump"}) : open_file(name);
  if (!file) std::perror(name.c_str());
  return file;
}

// A single quote becomes \047 and a newline \012. There are always three octal digits, so a digit
// that follows in the name is not drawn into the escape. uint8_t keeps bytes from 0x80 up from
// turning negative.
std::string escaped(std::string_view name) {
  std::string s;
  for (char const c : name) {
    char octal[5];
    bool const harmless = c >= ' ' && c <= '~' && c != '\'' && c != '"' && c != '\\';
    std::snprintf(octal, sizeof octal, harmless ? "%c" : "\\%03o", uint8_t(c));
    s += octal;
  }
  return s;
}

// By their ids: a definition may have gone since the graph was ordered.
std::vector<std::pair<OpDef const*, uint32_t>> by_level(Graph const& g) {
  std::vector<std::pair<OpDef const*, uint32_t>> all;
  // Without a valid ordering callers get an empty list, not an error.
  if (!g.ordering.valid) return all;
  for (Graph::GraphOrdering::record const* const r : g.ordering.sorted)
    if (OpDef const* const def = g.find({r->id})) all.emplace_back(def, r->level);
  return all;
}

// The result points at definitions and owns none. Outside the truegraph there is at most one
// output; in it collect_multi_outputdef finds them, and a nonzero status gives an empty list.
std::vector<OutputDef const*> outputs_of(Graph const& g, OpDef const& def, bool truegraph) {
  if (!truegraph) return def.has_output() ? std::vector{&def.output} : std::vector<OutputDef const*>();
  std::vector<Graph::OutNode> nodes;
  std::vector<OutputDef const*> all;
  if (g.collect_multi_outputdef(def, nodes) == 0)
    for (auto const& n : nodes) all.push_back(n.def);
  return all;
}

void graphviz_pprint(Graph const& g, std::string const& file, bool with_consts) {
  File const out = open_dump(file);
  FILE* const f = out.get();
  if (!f) return;
  std::fprintf(f, "digraph g {\n");
  for (auto const& [id, entry] : g.opdefs) {
    if (!entry.def) continue;
    OpDef const& def = *entry.def;
    std::string const name = escaped(def.name.view());
    if (def.has(opdef_flag_const)) {  // drawn once for each use
      if (!with_consts) continue;
      // Each copy is named after constant and reader: constant 5 read by 8 and 9 becomes x5_8 and
      // x5_9. The edges below build the same names, and the two must stay alike.
      for (uint64_t const reader : entry.consumers)
        std::fprintf(f, " x%llx_%llx [ label = \"%llx\\n%s\" ];\n", id + 0ull, reader + 0ull, id + 0ull,
                     name.c_str());
      continue;
    }
    auto const& dims = def.output.max_sizes;
    std::fprintf(f, " x%llx [ label = \"%llx\\n%s\\n%u*%u*%u*%u\" ];\n", id + 0ull, id + 0ull, name.c_str(),
                 dims[0], dims[1], dims[2], dims[3]);
    if (def.inputs.empty()) continue;
    std::fprintf(f, " { ");
    for (OpRef const input : def.inputs) {
      OpDef const* const source = g.find(input);
      // An input without a definition still gets its edge, and Graphviz then makes up a node for
      // it. Constants get no edge if their copies were not drawn.
      if (!source || !source->has(opdef_flag_const))
        std::fprintf(f, "x%llx ", input.id + 0ull);
      else if (with_consts)
        std::fprintf(f, "x%llx_%llx ", input.id + 0ull, id + 0ull);
    }
    std::fprintf(f, "} -> x%llx;\n", id + 0ull);
  }
  std::fprintf(f, "}\n");
}

// ---- Listing

namespace {

// Shown is the type to print, for a T that std::to_string does not take, as with Float16. memcpy
// needs no alignment of the data, and a rest shorter than T is dropped.
template <class T, class Shown = T> std::string list_of(std::span<std::byte const> data) {
  std::string text;
  for (; data.size() >= sizeof(T); data = data.subspan(sizeof(T))) {
    T value;
    std::memcpy(&value, data.data(), sizeof value);
    text += std::to_string(Shown(value)) + ",";
  }
  return text;
}

std::string leading_values(DType type, Tensor const& t) {
  // Holds whole elements of each size below: 24, 12 or 6 values.
  constexpr size_t most_bytes = 24;
  std::span const data(static_cast<std::byte const*>(t.raw_data()),
                       std::min(t.total_storage_bytes(), most_bytes));
  switch (type) {
    case DType::QUint8:
      return list_of<uint8_t>(data);
    case DType::QInt8:
      return list_of<int8_t>(data);
    case DType::QUInt16:
      return list_of<uint16_t>(data);
    case DType::QInt16:
      return list_of<int16_t>(data);
    case DType::Int32:
    case DType::QInt32:
      return list_of<int32_t>(data);
    case DType::Float16:
      return list_of<Float16, float>(data);
    case DType::Float32:
      return list_of<float>(data);
    default:
      return "";
  }
}

void print_dims(FILE* f, OutputDef const& d) {
  for (uint32_t const extent : d.dims()) std::fprintf(f, "%u,", extent);
  std::fprintf(f, "]");
}

void opref_detailed_pprint(FILE* f, Graph const& g, OpDef const& def) {
  std::fprintf(f, "{");
  for (OpRef const input : def.inputs) {
    std::fprintf(f, "\n\t(%llx:", input.id + 0ull);
    OpDef const* const source = g.find(input);
    if (!source) continue;
    OutputDef const& d = source->output;
    std::fprintf(f, "%s:R(%d) D(%d) Z(%d) S(%f) X[", escaped(source->name.view()).c_str(), int(d.rank),
                 int(d.dtype), d.zero_offset, d.stepsize);
    print_dims(f, d);
    if (!source->has(opdef_flag_const)) continue;
    Tensor const* const t = source->get_tensor();
    // Zero also covers a constant without a tensor, so t is dereferenced only where there is one.
    size_t const bytes = t ? t->total_storage_bytes() : 0;
    std::fprintf(f, "C(%zu),", bytes);
    if (bytes) std::fprintf(f, "Data( %s ),", leading_values(d.dtype, *t).c_str());
  }
  std::fprintf(f, "}");
}

}  // namespace

void graph_by_dependency_pprint(Graph& g, std::string const& file) {
  File const out = open_dump(file);
  FILE* const f = out.get();
  if (!f) return;
  // Needs a graph that is not const. It comes after the file test, so without an output the graph
  // is left as it was.
  g.order_nodes(true);
  for (auto at = g.opdefs.rbegin(); at != g.opdefs.rend(); ++at) {
    if (!at->second.def) continue;
    OpDef const& def = *at->second.def;
    std::fprintf(f, "%llx:%s:%zu:%d", at->first + 0ull, escaped(def.name.view()).c_str(), def.inputs.size(),
                 def.has_output());
    opref_detailed_pprint(f, g, def);
    if (def.has_output()) {
      OutputDef const& d = def.output;
      std::fprintf(f, "%d %d %d %f [", int(d.rank), int(d.dtype), d.zero_offset, d.stepsize);
      print_dims(f, d);
    }
    std::fprintf(f, "]\n");
  }
}

// ---- Replay

namespace {

// Turns definitions into C statements under new numbers. All numbers are given out in the
// constructor, so a node can name any source that is in the ordering; looking up another one
// throws.
class Replay {
 public:
  Replay(Graph const& g, FILE* f, bool truegraph) : graph_(g), f_(f), truegraph_(truegraph) {
    // The first definition in order gets 256, or 0x100, the next 0x101. Definitions that the
    // truegraph leaves out use up a number too.
    uint32_t next = 256;
    for (auto const& [def, level] : by_level(g)) numbers_[def->id.id] = next++;
  }

  void node(OpDef const& def) const {
    uint32_t const n = numbers_.at(def.id.id);
    auto const outputs = outputs_of(graph_, def, truegraph_);
    std::string const name = escaped(def.name.view()), number = hex(n);
    std::fprintf(f_, "\n// This op was formerly known as ID %llx, now %x\n", def.id.id + 0ull, n);
    std::fprintf(f_, "// opstr: %s n_inputs: %zu n_outputs: %zu\n", name.c_str(), def.inputs.size(),
                 outputs.size());
    // C has no arrays of length zero, so a fixed name takes the place of an array that is not
    // written. For number 0x100 the arrays are inputs_for_100 and outputs_for_100, and they have
    // to be printed before the statement that uses them.
    std::string const in = def.inputs.empty() ? "NO_INPUTS" : "inputs_for_" + number;
    std::string const out = outputs.empty() ? "NO_OUTPUTS" : "outputs_for_" + number;
    if (!def.inputs.empty()) print_inputs(in, def);
    if (!outputs.empty()) print_outputs(out, outputs);

    Tensor const* const t = def.get_tensor();
    if (!def.has(opdef_flag_const)) {
      std::fprintf(f_, "// Not const Op.\nAPPEND_NODE(0x%x,\"%s\",%s,%s);\n", n, name.c_str(), in.c_str(),
                   out.c_str());
    } else if (t && t->raw_data()) {
      std::fprintf(f_, " static const uint8_t const_data_for_%x[%zd] = {\nFIXME\n  };\n", n,
                   t->total_storage_bytes());
      std::fprintf(f_, "APPEND_CONST_NODE(0x%x,%s,const_data_for_%x);\n", n, out.c_str(), n);
    } else {
      std::fprintf(f_, "APPEND_SHAPE_NODE(0x%x,%s); // FIXME could be scalar const or # node?\n", n,
                   out.c_str());
    }
  }

 private:
  static std::string hex(uint32_t n) {
    char text[9];
    std::snprintf(text, sizeof text, "%x", n);
    return text;
  }
  void print_inputs(std::string const& array, OpDef const& def) const {
    std::fprintf(f_, "  static const tarsine_nn_input %s[%zu] = {\n", array.c_str(), def.inputs.size());
    for (OpRef const input : def.inputs) {
      // The source id is printed as its new number. The old name follows in a C comment, escaped
      // so that it cannot run into the next line.
      auto const [node, output] = truegraph_ ? graph_.truegraph_source_id(input) : Graph::Source{input, 0};
      std::fprintf(f_, "     { .src_id = 0x%x, .output_idx = %u },    // %s\n", numbers_.at(node.id), output,
                   escaped(graph_.opdefs.at(node.id).def->name.view()).c_str());
    }
    std::fprintf(f_, "  };\n");
  }
  void print_outputs(std::string const& array, std::vector<OutputDef const*> const& outputs) const {
    std::fprintf(f_, "  static const tarsine_nn_output %s[%zu] = {\n", array.c_str(), outputs.size());
    for (OutputDef const* const d : outputs)
      std::fprintf(f_,
                   "     {.rank=%d, .elementtype=%d, .zero_offset=%d, .stepsize=%f, "
                   ".max_sizes={%u,%u,%u,%u}},\n",
                   int(d->rank), int(d->dtype), d->zero_offset, d->stepsize, d->max_sizes[0], d->max_sizes[1],
                   d->max_sizes[2], d->max_sizes[3]);
    std::fprintf(f_, "  };\n");
  }

  Graph const& graph_;
  FILE* const f_;
  bool const truegraph_;
  std::map<uint64_t, uint32_t> numbers_;
};

}  // namespace

GraphStatus opdef_serialize(Graph const& g, std::string const& file, bool truegraph) {
  // No file name means nothing to do and counts as success, unlike a file that cannot be opened.
  if (file.empty()) return 0;
  File const out = open_dump(file);
  if (!out) {
    log_line("tarsine/src/graph:5375:can't open %s\n", file.c_str());
    return status::error;
  }
  std::fprintf(out.get(),
               "#include \"dumped_graph_common\"\n"
               "#include \"tarsine/include/c_interface\"\n"
               "#include <assert.h>\n"
               "void init_graph(int nn_id) {\n"
               " assert(tarsine_nn_set_option(nn_id,\"skip_optimize\",\"1\")==0);\n");
  Replay const replay(g, out.get(), truegraph);
  for (auto const& [def, level] : by_level(g))
    if (!truegraph || g.truegraph_is_needed(*def)) replay.node(*def);
  std::fprintf(out.get(), "};\n");
  return 0;
}

}  // namespace pelk
