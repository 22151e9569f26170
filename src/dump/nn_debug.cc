#include <cinttypes>
#include <sstream>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/nndebug.h"
#include "include/tensor_access.h"
#include "src/dump/dump.h"
#include "src/graph/client_ops.h"
#include "src/transfers/background_ops.h"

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
  std::span<uint32_t const> const dims = def.output.dims();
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

NnDebugDumper::NnDebugDumper(std::string const& selection) {
  if (!selection.starts_with('#')) return;
  std::istringstream ids(selection.substr(1));
  for (std::string id; std::getline(ids, id, ',');) {
    char* end;
    long long const number = std::strtoll(id.c_str(), &end, 10);
    if (end != id.c_str()) selected_.insert(uint64_t(number));
  }
}

void NnDebugDumper::nndebug_capture_phase(IdMap<OpDefPtr> const& opdefs) {
  phases_.push_back(serialized(nullptr, [&](pelk::Serializer& s) {
    s.serialize_uint32(std::ranges::count_if(opdefs, [](auto const& entry) { return !!entry.second.def; }));
    for (auto const& [id, entry] : opdefs)
      if (entry.def) nndebug_serialize(s, *entry.def);
  }));
}

int NnDebugDumper::nndebug_save_all_graphs(Graph& graph) {
  pelk::File const file = pelk::open_file(graphs_file, "wb");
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
  if (!all.empty() && all.size() == expected)
    return std::fwrite(all.data(), 1, all.size(), file.get()) == all.size() ? 0 : -1;
  log_line("tarsine/src/nn_debug:449:Failed ser frozen graphs actual = %zu vs expected = %zu", all.size(),
           expected);
  return -1;
}

// ---- Tensors that were folded

namespace {

// The classes that tools know, and what they are told of each.
struct KnownClass {
  pelk::TensorKind const& kind;
  std::string_view name;
  bool with_padding;
  coords block = {};  // none for those in one piece
};
template <class T> constexpr pelk::TensorKind const& kind = pelk::tensor_kind<T>;
constexpr coords crouton = {1, 8, 8, 32}, depth_32 = {1, 1, 4, 32};
KnownClass const known_classes[] = {
    {kind<cls::PlainFloat>, "PlainFloatTensor", true},
    {kind<cls::PlainFloat_TCM>, "PlainFloatTensor_TCM", true},
    {kind<cls::D32Float>, "D32FloatTensor", true, depth_32},
    {kind<cls::D32PaddedFloat>, "D32PaddedFloatTensor", false, depth_32},
    {kind<cls::QuantUint8>, "QuantUint8Tensor", true},
    {kind<cls::QuantUint8_TCM>, "QuantUint8Tensor_TCM", true},
    {kind<cls::QuantInt8>, "QuantInt8Tensor", true},
    {kind<cls::QuantUint16>, "QuantUint16Tensor", true},
    {kind<cls::QuantInt16>, "QuantInt16Tensor", true},
    {kind<cls::QuantInt32>, "QuantInt32Tensor", true},
    {kind<cls::Int32>, "Int32Tensor", true},
    {kind<cls::Int32_TCM>, "Int32Tensor_TCM", true},
    {kind<cls::QUint8Crouton>, "QUint8CroutonTensor", false, crouton},
    {kind<cls::QUint8Crouton_TCM>, "QUint8CroutonTensor_TCM", false, crouton},
    {kind<cls::QInt8Crouton>, "QInt8CroutonTensor", false, crouton},
    {kind<cls::QInt8Crouton_TCM>, "QInt8CroutonTensor_TCM", false, crouton},
    {kind<cls::QUint8Crouton4x1>, "QUint8Crouton4x1Tensor", false, crouton},
    {kind<cls::QUint8Crouton4x1_TCM>, "QUint8Crouton4x1Tensor_TCM", false, crouton},
    {kind<cls::UWeights>, "UWeightsTensor", false},
    {kind<cls::SWeights>, "SWeightsTensor", false},
    {kind<cls::SWeights_TCM>, "SWeightsTensor_TCM", false}};

pelk::File create(std::string const& path) {
  pelk::File file = pelk::open_file(path, "wb");
  if (!file) log_line("tarsine/src/nn_debug:38:create file failed for %s ret %d", path.c_str(), -1);
  return file;
}

// The codes as they are, one after the other in the order of their coordinates.
bool save_tensor_data_flat(std::string const& path, LayoutTensor const& t) {
  pelk::File const file = create(path);
  if (!file) return false;
  size_t const bytes = t.interface()->element_size();
  kernels::each_coords(t.shape().dims,
                       [&](coords c) { std::fwrite(t.element_addr(c.data()), bytes, 1, file.get()); });
  return true;
}

void write_description(pelk::Serializer& s, LayoutTensor const& t, KnownClass const& known) {
  auto const product = [](coords c) { return c[0] * c[1] * c[2] * c[3]; };
  DTypeScaleOff const encoding = t.get_dtype_intfc();
  Shape<4> const& shape = t.shape();
  uint32_t const elements = product(shape.max_dims), of_block = product(known.block);
  s.simple_serialize(encoding.scale);
  s.simple_serialize(float(encoding.offset));
  s.serialize_uint32(t.rank());
  s.serialize_uint32_arr(shape.dims);
  s.serialize_uint32_arr(shape.max_dims);
  s.serialize_uint32(known.with_padding);
  if (known.with_padding) s.serialize_uint32(shape.pad[0], shape.pad[1], shape.pad[2], shape.pad[3]);
  s.serialize_uint32(of_block ? elements / of_block : 0, elements, element_size(encoding.dtype),
                     encoding.dtype, of_block);
  if (of_block) s.serialize_uint32_arr(known.block);
}

}  // namespace

int NnDebugDumper::nndebug_save_tensor_info_any(uint64_t op_id, int index, Tensor const& tensor,
                                                PcyclePoint const& run) {
  constexpr uint64_t tensor_marker = 0x55AA00FF;
  if (nndebug_is_excluded(op_id)) return 0;
  uint32_t const sequence = tensors_seen_++;
  auto const known =
      std::ranges::find_if(known_classes, [&](KnownClass const& c) { return c.kind.is(&tensor); });
  if (known == std::end(known_classes)) {
    log_line("tarsine/src/nn_debug:406:Unknown tensor type from op id %llx : %s", op_id + 0ull,
             typeid(tensor).name());
    return -1;
  }
  auto const& t = static_cast<LayoutTensor const&>(tensor);
  char name[32];
  std::snprintf(name, sizeof name, "%" PRIx64 "_%d", op_id, index);
  std::string data_path = std::string("tensor_data/") + name + "_flat";
  if (!save_tensor_data_flat(data_path, t)) {
    log_line("tarsine/src/nn_debug:218:%s save_tensor_data_flat for %llx failed", data_path.c_str(),
             op_id + 0ull);
    data_path.clear();
  }

  std::vector<std::byte> const info = serialized(nullptr, [&](pelk::Serializer& s) {
    s.simple_serialize(marker);
    s.serialize_uint64(tensor_marker);
    s.serialize_uint64(op_id);
    s.serialize_uint32(index, 1);
    s.serialize_uint64(run.start_cycles());
    s.serialize_uint64(run.stop_cycles());
    s.simple_serialize(sequence);
    write_description(s, t, *known);
    s.serialize_buf_withlen(data_path.data(), data_path.size());
    s.serialize_buf_withlen(known->name.data(), known->name.size());
    s.simple_serialize(marker);
  });
  std::string const info_path = std::string("tensor_info/") + name;
  pelk::File const file = create(info_path);
  if (file && std::fwrite(info.data(), info.size(), 1, file.get()) == 1) return 0;
  log_line("tarsine/src/nn_debug:296:%s save_tensor_info for %llx failed", info_path.c_str(), op_id + 0ull);
  return -1;
}

// ---- Outputs of ops

// Two files: what the output is, as a Python dictionary, and its elements as real numbers. Nothing where they
// can't be opened.
static void dump_output(std::string const& directory, Op const& op, uint32_t index) {
  auto const open = [&](char const* kind, char const* type) {
    char name[64];
    std::snprintf(name, sizeof name, "/%s_%016" PRIx64 "_%02u.%s", kind, op.id(), index, type);
    return pelk::open_file(directory + name);
  };
  pelk::File const about = open("meta", "py");
  pelk::File const data = about ? open("data", "raw") : pelk::File();
  if (!data) return;
  Tensor const& t = *op.get_input_output(index, false);
  auto const* const in_blocks = dynamic_cast<LayoutTensor const*>(&t);
  auto const is_there = [&](coords c) {  // and hasn't been spilled
    kernels::view const v = view_of(*in_blocks);
    return v.block(v.find(c).block) != pelk::absent_block;
  };
  coords const size = {t.dim(0), t.dim(1), t.dim(2), t.dim(3)};
  std::fprintf(about.get(), "{\t'id':0x%016" PRIx64 ", 'out_idx':%u,\n\t'dims':[%u,%u,%u,%u],\n", op.id(),
               index, size[0], size[1], size[2], size[3]);
  std::fprintf(about.get(), "\t'op':'%s', 'for':'%s',\n}\n", pelk::escaped(pelk::op_name(op)).c_str(),
               pelk::escaped(pelk::client_name(op.graph(), {op.id()})).c_str());
  kernels::each_coords(size, [&](coords c) {
    float const x = !in_blocks || is_there(c) ? t.interface()->read_float(t.element_addr(c.data())) : 0;
    std::fwrite(&x, sizeof x, 1, data.get());
  });
}

int nndebug_dump_op_outputs(void const* argument, Graph* graph) {
  Op const& op = *static_cast<Op const*>(argument);
  std::string const& directory = graph->options.op_debug_dumpdir;
  if (directory.empty()) return 0;
  std::vector<Op const*> done;  // what has been started in the background is dumped once it was waited for
  for (TensorBundle const* const b : pelk::awaited_by(op)) done.push_back(&b->worker());
  if (done.empty()) done.push_back(&op);
  for (Op const* const o : done)
    for (uint32_t i = 0; i < o->num_inputs_outputs().outputs; ++i)
      if (!dynamic_cast<FakeTensor const*>(o->get_input_output(i, false))) dump_output(directory, *o, i);
  return 0;
}
