#include <cinttypes>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/nndebug.h"
#include "src/dump.h"

// ---- Graphs
//
//   number of phases, 1
//   of each phase:  marker, its number, length, definitions
//   marker, the prepared graph

namespace {

constexpr char graphs_file[] = "serialized_nndebug_graphs.bin";
constexpr uint32_t marker = 0xBAADBAAD;

void nndebug_serialize(pelk::Serializer& s, OpDef const& def) {
  std::string_view const name = def.name.view();
  s.serialize_buf_withlen(name.data(), name.size());
  s.serialize_uint64(def.id.id);
  s.serialize_uint32(def.has(opdef_flag_queued), def.has(opdef_flag_sink), def.has(opdef_flag_const));
  s.serialize_uint32(def.inputs.size(), 1);
  for (OpRef const input : def.inputs) s.serialize_uint64(input.id);
  std::span<uint32_t const> const dims = pelk::dims_of(def.output);
  s.serialize_uint32(dims.size(), def.output.dtype);
  for (uint32_t const extent : dims) s.serialize_uint64(extent);
  s.serialize_uint32(def.output.zero_offset);
  s.simple_serialize(def.output.stepsize);
}

// What `write` gives a serializer; it is called twice. Nothing where it fails.
template <class F> std::vector<std::byte> serialized(pelk::Allocator* allocator, F write) {
  pelk::NullSerializer measure(allocator);
  write(measure);
  if (measure.error_text) return {};
  std::vector<std::byte> bytes(measure.total_bytes());
  pelk::Serializer s(bytes.data(), bytes.size(), allocator);
  write(s);
  return bytes;
}

}  // namespace

void NnDebugDumper::nndebug_capture_phase(OpDefMap const& opdefs) {
  phases_.push_back(serialized(nullptr, [&](pelk::Serializer& s) {
    s.serialize_uint32(std::ranges::count_if(opdefs, [](auto const& entry) { return !!entry.second.def; }));
    for (auto const& [id, entry] : opdefs)
      if (entry.def) nndebug_serialize(s, *entry.def);
  }));
}

int NnDebugDumper::nndebug_save_all_graphs(Graph& graph) {
  pelk::File const file(std::fopen(graphs_file, "wb"));
  if (!file) {
    log_line("tarsine/src/nn_debug:433:save_all_graphs failed open/create file %s", graphs_file);
    return -1;
  }
  nndebug_capture_phase(graph.opdefs);
  size_t expected = 0;
  std::vector<std::byte> const all = serialized(graph.allocator.get(), [&](pelk::Serializer& s) {
    s.serialize_uint32(phases_.size(), 1);
    for (size_t i = 0; i < phases_.size(); ++i) {
      s.serialize_uint32(marker, i);
      s.serialize_buf_withlen(phases_[i].data(), phases_[i].size());
    }
    s.simple_serialize(marker);
    graph.serialize(s);
    expected = s.total_bytes();
  });
  size_t const written = all.empty() ? 0 : std::fwrite(all.data(), 1, all.size(), file.get());
  if (written == expected) return 0;
  log_line("tarsine/src/nn_debug:449:Failed ser frozen graphs actual = %zu vs expected = %zu", written,
           expected);
  return -1;
}

// ---- Outputs of ops

// Two files: what the output is, as a Python dictionary, and its elements as real numbers. Nothing where they
// can't be opened.
static void dump_output(std::string const& directory, Op const& op, uint32_t index) {
  auto const open = [&](char const* kind, char const* type) {
    char name[64];
    std::snprintf(name, sizeof name, "/%s_%016" PRIx64 "_%02u.%s", kind, op.id(), index, type);
    return pelk::File(std::fopen((directory + name).c_str(), "w"));
  };
  pelk::File const about = open("meta", "py");
  pelk::File const data = about ? open("data", "raw") : pelk::File();
  if (!data) return;
  Tensor const& t = *op.get_input_output(index, false);
  coords const size = {t.dim(0), t.dim(1), t.dim(2), t.dim(3)};
  std::fprintf(about.get(), "{\t'id':0x%016" PRIx64 ", 'out_idx':%u,\n\t'dims':[%u,%u,%u,%u],\n}\n", op.id(),
               index, size[0], size[1], size[2], size[3]);
  kernels::each_coords(size, [&](coords c) {
    float const x = t.interface()->read_float(t.element_addr(c.data()));
    std::fwrite(&x, sizeof x, 1, data.get());
  });
}

int nndebug_dump_op_outputs(void const* argument, Graph* graph) {
  Op const& op = *static_cast<Op const*>(argument);
  std::string const& directory = graph->options.op_debug_dumpdir;
  if (directory.empty()) return 0;
  for (uint32_t i = 0; i < op.num_inputs_outputs().outputs; ++i) dump_output(directory, op, i);
  return 0;
}
