/*
 * Describes the nodes of a graph, from which ops are generated: their flags, their stored form, an
 * order and an equality, and the constants among them. Flags follow from name, inputs and output,
 * so a node read from a record derives them anew. Both comparisons leave out the id, so two nodes
 * of the same content are equal. Constants are compared in their own way: by a hash that is found
 * once and kept, then by kind and description, and by data last.
 */
#include "include/opdef.h"

#include <compare>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/op_registry.h"

using pelk::string_tag_t;

namespace {

constexpr uint16_t constant_flags = opdef_flag_const | opdef_flag_constbase;
// Masked out of the flag word when a node is stored.
constexpr uint16_t unstored_flags = opdef_flag_in_const_table | opdef_flag_replaced;

// The order of the tests matters: a name with '#' is constant even without an output, and "$Out"
// gets its own flags only if it has both inputs and an output.
uint16_t flags_of(string_tag_t name, bool inputs, bool output) {
  std::string_view const own = without_package(name);
  if (own.empty()) return 0;
  if (own[0] == '#') return opdef_flag_const;
  if (!output) return opdef_flag_no_fold | opdef_flag_sink;
  if (!inputs || own[0] == '*') return opdef_flag_no_fold;
  return name == "$Out" ? opdef_flag_out | opdef_flag_sink : 0;
}

// Not the mark of a node without output, or with several.
bool is_one_tensor(OutputDef const& d) { return d.dtype != DType::None && d.dtype != DType::Multi; }

// Unordered where a step size is a NaN.
std::partial_ordering order(OutputDef const& a, OutputDef const& b) {
  if (auto const o = int32_t(a.dtype) <=> int32_t(b.dtype); o != 0) return o;
  if (auto const o = a.zero_offset <=> b.zero_offset; o != 0) return o;
  // Rank, extents and step size do not count here, so two such marks with the same zero_offset are
  // equal.
  if (a.dtype == DType::Multi) return std::partial_ordering::equivalent;
  if (auto const o = a.stepsize <=> b.stepsize; o != 0) return o;
  if (auto const o = a.rank <=> b.rank; o != 0) return o;
  // The ranks agree by now, so the number of a's extents serves for b as well.
  for (size_t i = 0; i < a.dims().size(); ++i)
    if (auto const o = int32_t(a.max_sizes[i]) <=> int32_t(b.max_sizes[i]); o != 0) return o;
  return std::partial_ordering::equivalent;
}

// Both must carry opdef_flag_constbase, which the constructors of OpDef_ConstBase set; the casts
// check nothing. Both callers have made sure that the flag is the same in a and b.
int compare_constants(OpDef const& a, OpDef const& b) {
  using Constant = pelk::OpDef_ConstBase;
  return Constant::compare(static_cast<Constant const&>(a), static_cast<Constant const&>(b));
}

}  // namespace

// The flags look at `in` before it is moved from, so the class must declare flags ahead of inputs.
// A null `out` is kept as DType::None.
OpDef::OpDef(Graph& g, OpRef node, string_tag_t op, std::vector<OpRef> in, OutputDef const* out)
    : flags(flags_of(op, !in.empty(), out)),
      graph(&g),
      id(node),
      name(op),
      inputs(std::move(in)),
      output(out ? *out : OutputDef{.dtype = DType::None}) {}

OpPtr OpDef::generate(pelk::OpIoPtrs const& io) const { return pelk::op_factory_generate(io, name); }

// The constructor from a Deserializer reads the fields in this same order. The rank has to precede
// the extents, as it tells the reader how many follow.
void OpDef::serialize(pelk::Serializer& s) const {
  s.serialize_uint32(flags & ~unstored_flags, name.hash());
  s.serialize_uint64(id.id);
  s.serialize_buf_withlen(name.c_str(), name.view().size());
  s.serialize_uint32(inputs.size());
  for (OpRef const in : inputs) s.serialize_uint64(in.id);
  s.serialize_uint32(output.rank, output.dtype);
  s.serialize_uint32_arr(output.dims());
  s.serialize_uint32(output.zero_offset);
  s.simple_serialize(output.stepsize);
}

OpDef::OpDef(Graph& g, pelk::Deserializer& d) : graph(&g) {
  d.skip(2 * sizeof(uint32_t), false);  // the flags and the hash of the name follow from the rest
  id.id = d.deserialize_uint64();
  if (id.id > INT64_MAX) throw std::runtime_error("bad node id");  // the graph's own ids count on from here
  name = string_tag_t::map_str(d.deserialize_str());
  size_t const bytes = d.simple_deserialize() * sizeof(OpRef);
  void const* const stored = d.skip(bytes, false);  // before there is room made for them
  // Sized from the bytes that were passed over, so the copy matches the block exactly. The copy is
  // left out for none, since memcpy must not get a null pointer even for length zero.
  inputs.resize(bytes / sizeof(OpRef));
  if (bytes) std::memcpy(inputs.data(), stored, bytes);
  output.rank = d.simple_deserialize();
  output.dtype = DType(d.simple_deserialize());
  d.deserialize_uint32_arr(std::span(output.max_sizes).first(output.dims().size()));
  output.zero_offset = d.simple_deserialize();
  output.stepsize = d.deserialize_float();
  // Only now are the name, the inputs and the output known, from which the flags follow.
  flags = flags_of(name, !inputs.empty(), has_output());
  if (name == "$Out" && (inputs.size() != 2 || !is_one_tensor(output)))
    throw std::runtime_error("bad $Out node");
}

// Takes rank and extents from `shape`, and the type, zero offset and step size from `type`; a null
// stands for this node's own output. With a shape of 3 by 5 and a type of step 0.5, the result is
// 3 by 5 with step 0.5. It throws only if its own output is needed and there is none.
OpDef OpDef::make_output_exemplar(OutputDef const* shape, OutputDef const* type) const {
  if ((!shape || !type) && !has_output()) throw std::length_error("no outputs");
  OutputDef const& extents = shape ? *shape : output;
  OutputDef mixed = type ? *type : output;
  mixed.rank = extents.rank;
  mixed.max_sizes = extents.max_sizes;
  return OpDef(*graph, id, string_tag_t::map_str("_"), {}, &mixed);
}

bool OpDef::compare_less(OpDef const& a, OpDef const& b) {
  // Constants with a class of their own come first, then nodes that are constant by a '#' name,
  // then the rest. Past this loop both nodes agree in both flags.
  for (OpDefFlag const first : {opdef_flag_const, opdef_flag_constbase})
    if (a.has(first) != b.has(first)) return a.has(first);
  if (a.has(opdef_flag_constbase)) return compare_constants(a, b) < 0;
  if (a.name != b.name) return a.name < b.name;
  if (a.inputs.size() != b.inputs.size()) return a.inputs.size() < b.inputs.size();
  if (auto const o = a.inputs <=> b.inputs; o != 0) return o < 0;
  if (!a.has_output() || !b.has_output()) return !a.has_output() && b.has_output();
  return order(a.output, b.output) < 0;
}

bool OpDef::compare_eq(OpDef const& a, OpDef const& b) {
  // Not just a short cut: a node whose step size is a NaN equals itself only by its address.
  if (&a == &b) return true;
  if ((a.flags ^ b.flags) & constant_flags) return false;
  if (a.has(opdef_flag_constbase)) return compare_constants(a, b) == 0;
  if (a.name != b.name || a.inputs != b.inputs || a.has_output() != b.has_output()) return false;
  return !a.has_output() || pelk::compare_eq(a.output, b.output);
}

namespace pelk {

bool compare_eq(OutputDef const& a, OutputDef const& b) { return order(a, b) == 0; }

// ---- Constants

OpDef_ConstBase::OpDef_ConstBase(Graph& g, OpRef id, std::string_view kind, OutputDef const& d)
    : OpDef(g, id, string_tag_t::map_str(kind), {}, &d) {
  // Replaces what flags_of gave, which for a node without inputs is opdef_flag_no_fold.
  flags = constant_flags;
}

OpDef_ConstBase::OpDef_ConstBase(Graph& g, Deserializer& d, std::string_view kind) : OpDef(g, d) {
  if (name != kind || !inputs.empty() || !is_one_tensor(output))
    throw std::runtime_error("bad constant node");
  flags = constant_flags;
}

uint32_t OpDef_ConstBase::content_hash() const {
  // Zero means not found yet, so a hash that comes out as 0 is kept as 1. Output and data must not
  // change after the first call, or the kept hash is stale.
  if (hash_ == 0) hash_ = std::max(find_content_hash(), 1u);
  return hash_;
}

// Must use nothing that compare ignores, or equal constants would get different hashes and be told
// apart by them.
uint32_t OpDef_ConstBase::find_basic_hash() const {
  auto const dims = output.dims();
  uint32_t h = uint32_t(dims.size()) | name.hash() << 16;
  for (uint32_t const dim : dims) h = h * 1060881 ^ dim;
  // 0.0 and -0.0 compare equal, so they must hash alike: 0x80000000 shifted by one is 0. Steps of
  // 0.5 and -0.5 share a hash too, but order still separates them.
  uint32_t const step = std::bit_cast<uint32_t>(output.stepsize) << 1;  // without its sign
  uint32_t const encoding = uint32_t(output.zero_offset) * 266753 ^ step;
  return encoding * 1066001 ^ uint32_t(output.dtype) * 5247545 ^ h;
}

int OpDef_ConstBase::compare(OpDef_ConstBase const& a, OpDef_ConstBase const& b) {
  if (a.content_hash() != b.content_hash()) return a.content_hash() < b.content_hash() ? -1 : 1;
  if (a.name != b.name) return a.get_tensor() ? 1 : -1;  // shapes first
  if (auto const o = order(a.output, b.output); o != 0) return o < 0 ? -1 : 1;
  // The names agree here, so either both have a tensor or neither has, and two shapes with the
  // same description are equal.
  return a.get_tensor() ? a.get_tensor()->compare(*b.get_tensor()) : 0;
}

OpDef_Shape::OpDef_Shape(Graph& g, OpRef id, OutputDef const& d) : OpDef_ConstBase(g, id, "$Shape", d) {}
OpDef_Shape::OpDef_Shape(Graph& g, Deserializer& d) : OpDef_ConstBase(g, d, "$Shape") {}

OpPtr OpDef_Shape::generate(OpIoPtrs const& io) const {
  return std::make_unique<ShapeWrapperOp>(io.graph, io.id, output);
}

namespace {

// Whether so many bytes hold all elements. Divides, since the product of the extents may overflow.
bool enough(OutputDef const& d, size_t bytes) {
  // Rounding down at each step gives the same as dividing by the product. For 2 by 3 elements of 4
  // bytes, 24 bytes give 6, 3, 1 and are enough; 20 give 5, 2, 0 and are not. An element size of 0
  // counts as 1, to keep the division defined.
  size_t room = bytes / std::max(element_size(d.dtype), 1u);
  for (uint32_t const dim : d.dims()) {
    if (dim == 0) return true;
    room /= dim;
  }
  return room > 0;
}

std::unique_ptr<Tensor> checked_constant(Graph& g, OutputDef const& d, void const* data, size_t bytes) {
  // Checked before a tensor is made from the data. For a scalar the generator may return null, and
  // then constant_tensor makes it.
  if (!enough(d, bytes)) throw std::runtime_error("constant with too few bytes");
  std::unique_ptr<Tensor> scalar = d.rank == 0 ? tensor_generator_scalar(d, data) : nullptr;
  return scalar ? std::move(scalar) : constant_tensor(g, d, data);
}

bool is_flat(Tensor const& t) {
  auto const* const with_layout = dynamic_cast<LayoutTensor const*>(&t);
  return with_layout && with_layout->def().layout.storage == LayoutDef::flat;
}

}  // namespace

OpDef_Const::OpDef_Const(Graph& g, OpRef id, OutputDef const& d, void const* data, size_t bytes)
    : OpDef_ConstBase(g, id, "$Const", d), tensor_(checked_constant(g, d, data, bytes)) {}

// The base is constructed before tensor_, so t can still be read for the description; it must not
// be null.
OpDef_Const::OpDef_Const(Graph& g, OpRef id, std::unique_ptr<Tensor> t)
    : OpDef_ConstBase(g, id, "$Const", t->gen_output_def()), tensor_(std::move(t)) {}

OpDef_Const::OpDef_Const(Graph& g, Deserializer& d) : OpDef_ConstBase(g, d, "$Const") {
  uint32_t const bytes = d.simple_deserialize();
  tensor_ = checked_constant(g, output, d.skip(bytes, true), bytes);
}

// Needs the graph's allocator, so the node must go before it does. If a constructor throws, this
// does not run, and tensor_ need not have been set.
OpDef_Const::~OpDef_Const() { tensor_->persistent_decref(graph->allocator.get(), false); }

OpPtr OpDef_Const::generate(OpIoPtrs const& io) const {
  return std::make_unique<ConstWrapperOp>(io.graph, io.id, *tensor_);
}

void OpDef_Const::serialize(Serializer& s) const {
  OpDef::serialize(s);
  // Scalars come first because is_flat says no to a tensor that is not a LayoutTensor. Both
  // branches write a length and then the bytes, as the reader expects.
  if (tensor_->rank() == 0) {
    s.serialize_buf_withlen(const_data_ptr(), element_size(output.dtype));
  } else if (is_flat(*tensor_)) {
    s.serialize_buf_withlen(const_data_ptr(), const_data_len());
  } else {
    s.fail("constant in another layout than flat");  // the record tells no layout
  }
}

uint32_t OpDef_Const::find_content_hash() const {
  return (tensor_->find_content_hash() ^ 0x11111111) * 67985 ^ find_basic_hash();
}

std::unique_ptr<OpDef_ConstBase> make_constant(Graph& g, OpRef id, OutputDef const& d, void const* data,
                                               size_t bytes) {
  // Without data or with zero bytes the result is a shape, whatever the extents, and the check for
  // too few bytes is not reached.
  if (data && bytes) return std::make_unique<OpDef_Const>(g, id, d, data, bytes);
  return std::make_unique<OpDef_Shape>(g, id, d);
}

}  // namespace pelk
