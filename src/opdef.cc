/*
 * Holds the nodes of a graph as plain descriptions: a name, references to input nodes and the form
 * of the output, from which flags_of() derives the flags. Nodes are built directly or read back
 * from a serialized stream, compared by content, and turned into runnable ops by generate().
 * Constants add a content hash, worked out on first use, that their comparison looks at first. The
 * reading constructors must take the fields in exactly the order in which serialize() writes them.
 */
#include "include/opdef.h"

#include <compare>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/op_registry.h"

using pelk::string_tag_t;

namespace {

constexpr uint16_t constant_flags = opdef_flag_const | opdef_flag_constbase;

// The first match wins, so the order counts: a name that begins with # is a constant even without
// inputs, and a node without output is a sink whatever its inputs are. The package before :: is
// ignored for the first character, but "$Out" must be the full name.
uint16_t flags_of(string_tag_t name, bool inputs, bool output) {
  std::string_view own = name.view();
  if (size_t const at = own.find("::"); at != own.npos) own.remove_prefix(at + 2);
  if (own.empty()) return 0;
  if (own[0] == '#') return opdef_flag_const;
  if (!output) return opdef_flag_no_fold | opdef_flag_sink;
  if (!inputs || own[0] == '*') return opdef_flag_no_fold;
  return name == "$Out" ? opdef_flag_out | opdef_flag_sink : 0;
}

std::span<uint32_t const> dims_of(OutputDef const& d) { return {d.max_sizes.data(), std::min(d.rank, 8u)}; }

// Partial, since a stepsize of NaN is neither less than, equal to nor greater than another. For
// DType::Multi the step and the sizes don't count, but zero_offset does.
std::partial_ordering order(OutputDef const& a, OutputDef const& b) {
  if (auto const o = int32_t(a.dtype) <=> int32_t(b.dtype); o != 0) return o;
  if (auto const o = a.zero_offset <=> b.zero_offset; o != 0) return o;
  if (a.dtype == DType::Multi) return std::partial_ordering::equivalent;
  if (auto const o = a.stepsize <=> b.stepsize; o != 0) return o;
  if (auto const o = a.rank <=> b.rank; o != 0) return o;
  // The ranks are equal by now, so the number of dims of a serves for both.
  for (size_t i = 0; i < dims_of(a).size(); ++i)
    if (auto const o = int32_t(a.max_sizes[i]) <=> int32_t(b.max_sizes[i]); o != 0) return o;
  return std::partial_ordering::equivalent;
}

}  // namespace

// Initializers run in the order in which the members are declared, so flags has to be declared
// before inputs: in.empty() must be asked before in is moved from.
OpDef::OpDef(Graph& g, OpRef i, string_tag_t n, std::vector<OpRef> in, OutputDef const* out)
    : flags(flags_of(n, !in.empty(), out)), graph(&g), id(i), name(n), inputs(std::move(in)) {
  if (out)
    output = *out;
  else
    output.dtype = DType::None;
}

OpPtr OpDef::generate(pelk::OpIoPtrs const& io) const { return pelk::op_factory_generate(io, name); }

void OpDef::serialize(pelk::Serializer& s) const {
  s.serialize_uint32(flags & ~opdef_flag_in_const_table, name.hash());
  s.serialize_uint64(id.id);
  s.serialize_buf_withlen(name.c_str(), name.view().size());
  s.serialize_uint32(inputs.size());
  for (OpRef const in : inputs) s.serialize_uint64(in.id);
  s.serialize_uint32(output.rank, output.dtype);
  s.serialize_uint32_arr(dims_of(output));
  s.serialize_uint32(output.zero_offset);
  s.simple_serialize(output.stepsize);
}

// The stored flags and the hash of the name follow from the rest, and are not believed.
OpDef::OpDef(Graph& g, pelk::Deserializer& d) : graph(&g) {
  d.skip(8, false);
  id.id = d.deserialize_uint64();
  name = string_tag_t::map_str(d.deserialize_str());
  uint32_t const n = d.simple_deserialize();
  // Each input takes 8 bytes, so 20 remaining bytes allow a count of at most 2. A larger count is
  // refused before the vector grows.
  if (n > d.remaining() / 8) throw std::length_error("deserialize underflow");
  for (uint32_t i = 0; i < n; ++i) inputs.push_back({d.deserialize_uint64()});
  if (name == "$Out" && n != 2) throw std::runtime_error("$Out without its two inputs");
  output.rank = d.simple_deserialize();
  output.dtype = DType(d.simple_deserialize());
  // Needs the rank read above, of which dims_of() uses at most 8.
  d.deserialize_uint32_arr(std::span(output.max_sizes).first(dims_of(output).size()));
  output.zero_offset = d.simple_deserialize();
  output.stepsize = d.deserialize_float();
  flags = flags_of(name, n != 0, has_output());
}

// Sizes come from shape, dtype and encoding from type, and a null one falls back on this node's
// own output. So a node without output throws unless both are given. The result keeps the id, but
// has no inputs.
OpDef OpDef::make_output_exemplar(OutputDef const* shape, OutputDef const* type) const {
  if ((!shape || !type) && !has_output()) throw std::length_error("no outputs");
  OutputDef d = type ? *type : output;
  d.rank = (shape ? shape : &output)->rank, d.max_sizes = (shape ? shape : &output)->max_sizes;
  return OpDef(*graph, id, string_tag_t::map_str("_"), {}, &d);
}

bool OpDef::compare_less(OpDef const& a, OpDef const& b) {
  // Constants sort first. Once both flags agree, testing a alone also covers b, which the casts
  // below rely on.
  for (OpDefFlag const f : {opdef_flag_const, opdef_flag_constbase})
    if (a.has(f) != b.has(f)) return a.has(f);
  if (a.has(opdef_flag_constbase))
    return pelk::OpDef_ConstBase::compare(static_cast<pelk::OpDef_ConstBase const&>(a),
                                          static_cast<pelk::OpDef_ConstBase const&>(b)) < 0;
  if (a.name != b.name) return a.name < b.name;
  if (a.inputs.size() != b.inputs.size()) return a.inputs.size() < b.inputs.size();
  if (a.inputs != b.inputs) return a.inputs < b.inputs;
  if (!a.has_output() || !b.has_output()) return !a.has_output() && b.has_output();
  return order(a.output, b.output) < 0;
}

bool OpDef::compare_eq(OpDef const& a, OpDef const& b) {
  // A stepsize of NaN can make order() unordered, and then a node would differ from itself without
  // this test.
  if (&a == &b) return true;
  if ((a.flags ^ b.flags) & constant_flags) return false;
  if (a.has(opdef_flag_constbase)) {
    auto const& x = static_cast<pelk::OpDef_ConstBase const&>(a);
    auto const& y = static_cast<pelk::OpDef_ConstBase const&>(b);
    return pelk::OpDef_ConstBase::compare(x, y) == 0;
  }
  if (a.name != b.name || a.inputs != b.inputs || a.has_output() != b.has_output()) return false;
  return !a.has_output() || pelk::compare_eq(a.output, b.output);
}

namespace pelk {

bool compare_eq(OutputDef const& a, OutputDef const& b) { return order(a, b) == 0; }

// ---- Constants

uint32_t OpDef_ConstBase::content_hash() const {
  // 0 marks a hash not worked out yet, so a real 0 is stored as 1. Output and tensor must be final
  // before the first call, because the value is kept.
  if (hash_ == 0) hash_ = std::max(find_content_hash(), 1u);
  return hash_;
}

uint32_t OpDef_ConstBase::find_basic_hash() const {
  auto const dims = dims_of(output);
  uint32_t h = uint32_t(dims.size()) | name.hash() << 16;
  for (uint32_t const dim : dims) h = h * 1060881 ^ dim;
  // The shift drops the sign bit of the step, so 0.0 and -0.0, which order() takes as equal, also
  // hash alike.
  uint32_t const encoding = uint32_t(output.zero_offset) * 266753 ^ std::bit_cast<uint32_t>(output.stepsize)
                                                                        << 1;
  return encoding * 1066001 ^ uint32_t(output.dtype) * 5247545 ^ h;
}

int OpDef_ConstBase::compare(OpDef_ConstBase const& a, OpDef_ConstBase const& b) {
  // Hashes decide first, so constants are not sorted by value. Equal hashes may still be a
  // collision, hence the full comparison below.
  if (a.content_hash() != b.content_hash()) return a.content_hash() < b.content_hash() ? -1 : 1;
  Tensor const *const x = a.get_tensor(), *const y = b.get_tensor();
  if (!x != !y) return x ? 1 : -1;
  if (auto const o = order(a.output, b.output); o != 0) return o < 0 ? -1 : 1;
  return x ? x->compare(*y) : 0;
}

OpDef_Shape::OpDef_Shape(Graph& g, OpRef id, OutputDef const& d)
    : OpDef_ConstBase(g, id, string_tag_t::map_str("$Shape"), {}, &d) {
  // flags_of() would give opdef_flag_no_fold here, as there are no inputs. Without the constant
  // flags, comparisons would not go by content.
  flags = constant_flags;
}
OpDef_Shape::OpDef_Shape(Graph& g, Deserializer& d) : OpDef_ConstBase(g, d) { flags = constant_flags; }

OpPtr OpDef_Shape::generate(OpIoPtrs const& io) const {
  return std::make_unique<ShapeWrapperOp>(io.graph, io.id, output);
}

namespace {

// Whether so many bytes hold all elements.
bool enough(OutputDef const& d, size_t bytes) {
  // Dividing avoids a product that could overflow. For 100 bytes, elements of 4 bytes and dims {2,
  // 3, 4}, room goes 25, 12, 4, 1 and suffices; with 95 bytes it goes 23, 11, 3, 0.
  size_t room = bytes / std::max(element_size(d.dtype), 1u);
  for (uint32_t const dim : dims_of(d)) {
    if (dim == 0) return true;
    room /= dim;
  }
  return room > 0;
}

std::unique_ptr<Tensor> checked_constant(Graph& g, OutputDef const& d, void const* data, size_t bytes) {
  if (!enough(d, bytes)) throw std::runtime_error("constant with too few bytes");
  std::unique_ptr<Tensor> number;
  if (d.rank == 0) number = tensor_generator_scalar(d, data);
  return number ? std::move(number) : constant_tensor(g, d, data);
}

}  // namespace

OpDef_Const::OpDef_Const(Graph& g, OpRef id, OutputDef const& d, void const* data, size_t bytes)
    : OpDef_ConstBase(g, id, string_tag_t::map_str("$Const"), {}, &d),
      tensor_(checked_constant(g, d, data, bytes)) {
  flags = constant_flags;
}

OpDef_Const::OpDef_Const(Graph& g, OpRef id, std::unique_ptr<Tensor> t)
    : OpDef_ConstBase(g, id, string_tag_t::map_str("$Const"), {}, nullptr), tensor_(std::move(t)) {
  // The base was built without an output, so the tensor, which must not be null, supplies it.
  output = tensor_->gen_output_def();
  flags = constant_flags;
}

OpDef_Const::OpDef_Const(Graph& g, Deserializer& d) : OpDef_ConstBase(g, d) {
  uint32_t const bytes = d.simple_deserialize();
  tensor_ = checked_constant(g, output, d.skip(bytes, true), bytes);
  flags = constant_flags;
}

OpDef_Const::~OpDef_Const() {
  // Reaches through the graph pointer, so the graph must still be alive when its constants go.
  if (tensor_) tensor_->persistent_decref(graph->allocator.get(), false);
}

OpPtr OpDef_Const::generate(OpIoPtrs const& io) const {
  return std::make_unique<ConstWrapperOp>(io.graph, io.id, *tensor_);
}

void OpDef_Const::serialize(Serializer& s) const {
  OpDef::serialize(s);
  // Read back, it would be flat.
  if (!view_of(*tensor_).order.flat()) return s.fail("constant in another layout than flat");
  size_t const bytes = tensor_->rank() == 0 ? 4 : tensor_->total_storage_bytes();
  s.serialize_buf_withlen(tensor_->raw_data(), bytes);
}

std::unique_ptr<OpDef_ConstBase> make_constant(Graph& g, OpRef id, OutputDef const& d, void const* data,
                                               size_t bytes) {
  // Without data or with 0 bytes only the form is kept, and no check of the size takes place.
  if (data && bytes) return std::make_unique<OpDef_Const>(g, id, d, data, bytes);
  return std::make_unique<OpDef_Shape>(g, id, d);
}

uint32_t OpDef_Const::find_content_hash() const {
  return (tensor_->find_content_hash() ^ 0x11111111) * 67985 ^ find_basic_hash();
}

}  // namespace pelk
