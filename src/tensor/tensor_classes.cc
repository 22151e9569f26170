/*
 * Implements tensors whose elements lie either in one buffer or in blocks reached through a table
 * of pointers, as their layout says. A shape comes first, since the length of the table and the
 * size of its blocks follow from it; then make_table provides the table, and allocation, reading
 * or sharing fills it. elements() turns layout, shape and table into a view, through which single
 * elements are found. Shapes and interfaces are shared objects of the graph, so changing a
 * tensor's shape means pointing it at another one.
 */
#include "include/tensor_classes.h"

#include <cstring>

#include "include/crate.h"

using kernels::view;

namespace {

// Saturates where 64 bits would overflow, so that an impossible size still compares as too large.
uint64_t product(std::array<uint32_t, 4> const& extents) {
  uint64_t n = 1;
  for (uint32_t const x : extents)
    if (__builtin_mul_overflow(n, uint64_t(x), &n)) return ~uint64_t(0);
  return n;
}

// Loops over a tensor count with 32 bits, in steps of up to 2^16. Those of a larger one would never end.
constexpr uint64_t most_bytes = (uint64_t(1) << 32) - (1 << 16);

// The storage that a shape describes must exist for the layout, and hold all elements. An extent of 0 excuses
// none of the others: loops run over them, and steps are their products.
bool is_sound(LayoutDef const& layout, Shape<4> const& s) {
  std::array<uint32_t, 4> at_least_one = s.max_dims;
  std::ranges::replace(at_least_one, 0u, 1u);
  // Dividing the limit avoids a product that could overflow: with 4 bytes per element, up to
  // 1073725440 elements pass.
  bool sound = product(at_least_one) <= most_bytes / layout.order.bytes;
  for (int i = 0; i < 4; ++i) {
    // Padding in front takes up room before the first element, so it counts towards the end. The
    // sum is taken in 64 bits and cannot wrap.
    uint64_t const end = uint64_t(s.dims[i]) + (layout.front_padding ? s.pad[i] : 0);
    sound &= end <= s.max_dims[i] && s.max_dims[i] % layout.extent(i) == 0;
  }
  return sound;
}

}  // namespace

// Rounds each extent up to whole blocks and installs the matching shared shape. With blocks of 8,
// extent 13 and front padding 2, the end is (15 + 7) & ~7 = 16. The mask requires block extents
// that are powers of two. shape_ changes only after the check, so a throw leaves the old shape in
// place.
void LayoutTensor::take_shape(std::array<uint32_t, 4> const& dims, std::array<uint32_t, 4> const& pad,
                              uint16_t flags) {
  Shape<4> s{flags, 0, dims};
  for (int i = 0; i < 4; ++i) {
    s.pad[i] = uint8_t(pad[i]);
    uint64_t const last = def_.layout.extent(i) - 1;
    uint64_t const end = (uint64_t(dims[i]) + (def_.layout.front_padding ? s.pad[i] : 0) + last) & ~last;
    // An end beyond 32 bits is capped, not wrapped to a small number, and is_sound then rejects
    // it.
    s.max_dims[i] = uint32_t(std::min<uint64_t>(end, UINT32_MAX));
  }
  if (!is_sound(def_.layout, s))
    throw std::runtime_error("a tensor takes " + std::to_string(most_bytes) + " bytes at most");
  shape_ = Shape<4>::canonical_shape(graph_, s);
}

// In a block layout data_ holds the table, which comes from the graph's crate and is not freed
// here. Otherwise data_ is the storage itself and is left alone. The shape must be set before the
// call.
void LayoutTensor::make_table() {
  if (uint32_t const n = blocktab_len(); !flat_or_weights())
    data_ = n ? pelk::graph_crate(graph_).bytes(n * sizeof(void*), alignof(void*)) : nullptr;
}

LayoutTensor::LayoutTensor(TensorDef const& def, OutputDef const& d, Graph& g)
    : def_(def), graph_(g), interface_(pelk::make_interface(g, def.dtype, d)) {
  // Starts without padding. Storage is not allocated here; that is left to allocate_func.
  take_shape({d.max_sizes[0], d.max_sizes[1], d.max_sizes[2], d.max_sizes[3]}, {}, 0);
  make_table();
}

// Members are read from the record while they are initialized, which C++ does in the order of
// their declaration. The interface has to be read before the shape, as serialize writes them.
LayoutTensor::LayoutTensor(TensorDef const& def, pelk::Deserializer& d)
    : RankedTensor<4>(d),
      def_(def),
      graph_(*d.graph),
      interface_(pelk::read_interface(d, def.dtype)),
      shape_(Shape<4>::deserialize(d)) {
  // This shape did not pass through take_shape, so it is checked before any size is derived from
  // it.
  if (!is_sound(def.layout, *shape_)) throw std::runtime_error("bad tensor shape");
  constexpr size_t blocks_per_word = 255;  // at most
  // Keeps a short record from demanding a huge table: with 400 bytes left, which is 100 words,
  // 25755 blocks are refused, since 25755 / 255 = 101.
  if (blocktab_len() / blocks_per_word > d.remaining() / 4) throw std::runtime_error("bad tensor shape");
  make_table();
  d.allocator->deserialize_blocks(d, blocktab_ptr(), blocktab_blocksize_bytes(), blocktab_len());
  if (flat_or_weights() && data_ == pelk::absent_block) throw std::runtime_error("tensor without storage");
  d.simple_deserialize();  // the end mark, whatever it is
}

// The copy gets a table of its own but the same block pointers, so both tensors refer to the same
// storage until one of them is given other blocks.
LayoutTensor::LayoutTensor(LayoutTensor const& from)
    : RankedTensor<4>(from),
      def_(from.def_),
      graph_(from.graph_),
      interface_(from.interface_),
      shape_(from.shape_) {
  make_table();
  std::copy_n(from.blocktab_ptr(), blocktab_len(), blocktab_ptr());
}

// ---- Storage

size_t LayoutTensor::total_storage_elements() const { return product(shape_->max_dims); }
size_t LayoutTensor::total_storage_bytes() const {
  return total_storage_elements() * def_.layout.order.bytes;
}

// A flat or weights tensor counts as one block that holds everything. Otherwise is_sound has made
// sure that each stored extent is a whole number of blocks. The byte limit there also keeps the
// result within 32 bits.
uint32_t LayoutTensor::blocktab_len() const {
  return flat_or_weights() ? 1 : uint32_t(total_storage_bytes() / def_.layout.block_bytes());
}
size_t LayoutTensor::blocktab_blocksize_bytes() const {
  return flat_or_weights() ? total_storage_bytes() : def_.layout.block_bytes();
}

// Other padding can change the number of blocks: extent 8 in blocks of 8 needs one block along its
// axis, but two once it starts at 1. A table that is still long enough is reused with its entries
// cleared. The old contents are not carried over, so storage has to be assigned again.
void LayoutTensor::change_pad(std::array<uint32_t, 4> const& pad) {
  uint32_t const room = blocktab_len();
  take_shape(shape_->dims, pad, shape_->flags);
  if (blocktab_len() > room)
    make_table();
  else
    std::fill_n(blocktab_ptr(), blocktab_len(), nullptr);
}

void LayoutTensor::allocate_func(pelk::Allocator& a, uint32_t flags) {
  // Whole blocks, and whole cache lines for the kernels.
  size_t const size = blocktab_blocksize_bytes(), alignment = flat_or_weights() ? 128 : size;
  a.allocate_n(blocktab_ptr(), blocktab_len(), size, uint32_t(alignment), def_.memory, flags);
}

void LayoutTensor::enum_memory_blocks(pelk::MemBlockEnumerator& e) const {
  e.supply_blocks_func(this, def_.memory, blocktab_ptr(), blocktab_len());
}

// Makes out a window into the storage of in, beginning at start, without copying elements. A
// single buffer needs only a shifted pointer. With blocks, the pointers of the blocks that the
// window touches are copied, and padding makes up for a start inside a block.
void share_storage(LayoutTensor& out, LayoutTensor const& in, coords start) {
  view const from = in.elements();
  if (out.flat_or_weights()) {
    size_t const skipped = from.find(start).element * from.order.bytes;  // any number, for any start
    size_t const needed = out.total_storage_bytes(), all = in.total_storage_bytes();
    // needed is compared with all first, so that all - needed cannot wrap below zero.
    if (needed > all || skipped > all - needed) throw std::out_of_range("share_storage");
    out.data_ = skipped ? static_cast<char*>(in.data_) + skipped : in.data_;
    return;
  }
  LayoutDef const& layout = out.def_.layout;
  coords first_block, pad, blocks;  // where `start` lies in the grid of `in`, and within its block
  for (int i = 0; i < 4; ++i) {
    if (uint64_t(start[i]) + out.dim(i) > in.dim(i)) throw std::out_of_range("share_storage");
    // With padding 2 in the source, start 7 and blocks of 8, position 9 lies in block 1 at offset
    // 1, which becomes the padding of out.
    first_block[i] = (from.first[i] + start[i]) / layout.extent(i);
    pad[i] = (from.first[i] + start[i]) % layout.extent(i);
  }
  out.take_shape(out.shape_->dims, pad, out.shape_->flags);
  out.make_table();
  // Taken only now, because the view depends on the new shape and the new table.
  view const to = out.elements();
  for (int i = 0; i < 4; ++i) blocks[i] = out.shape_->max_dims[i] / layout.extent(i);
  auto const entry = [](view const& v, coords c) {
    return c[0] * v.entry[0] + c[1] * v.entry[1] + c[2] * v.entry[2] + c[3] * v.entry[3];
  };
  void* const* const first = in.blocktab_ptr() + entry(from, first_block);
  // The same block coordinates are turned into an index with the steps of each table, as the two
  // grids may differ in size.
  kernels::each_coords(blocks, [&](coords c) { out.blocktab_ptr()[entry(to, c)] = first[entry(from, c)]; });
}

// ---- Elements

view LayoutTensor::elements() const {
  LayoutDef const& layout = def_.layout;
  std::array<uint32_t, 4> const& stored = shape_->max_dims;
  if (layout.storage == LayoutDef::flat) {
    // Steps follow from the stored extents, but the size is set to the real ones, so loops over
    // the view leave out the padding.
    view v = kernels::flat(blocktab_ptr(), layout.order.bytes, stored);
    v.size = shape_->dims;
    return v;
  }
  view v{blocktab_ptr(), layout.order, shape_->dims};
  if (layout.storage == LayoutDef::weights) v.block_bytes = layout.block_bytes();
  // Steps through the block grid are built from the innermost axis outwards. Stored extents 1, 16,
  // 16, 32 with block bits 0, 3, 3, 5 and nesting 0, 1, 2, 3 give the steps 4, 2, 1, 1.
  uint32_t step = 1;
  for (int i = 3; i >= 0; --i) {
    int const axis = layout.nesting[i];
    v.entry[axis] = step;
    step *= stored[axis] >> layout.order.bits[axis];
  }
  if (layout.front_padding) std::copy_n(shape_->pad.begin(), 4, v.first.begin());
  return v;
}

void* LayoutTensor::element_addr(uint32_t const* c) const {
  return elements().at<void>({c[0], c[1], c[2], c[3]});
}

// Walks the elements by coordinate and not by storage, so padding does not enter the sum. Each
// element is first combined with the first one by XOR, which turns a constant tensor into a run of
// zeros, and the first element is mixed in again at the end.
uint64_t LayoutTensor::get_checksum() const {
  view const v = elements();
  // Without elements there is no first one to read.
  if (empty(v)) return 0;
  uint32_t const bytes = def_.layout.order.bytes;
  auto const element = [&](coords c) {
    uint32_t bits = 0;
    std::memcpy(&bits, v.at<void>(c), bytes);
    return bits;
  };
  uint32_t const first = element({});
  uint64_t sum = 0;
  kernels::each_coords(v.size, [&](coords c) {
    uint32_t const bits = element(c) ^ first;
    sum = pelk::checksum_bytes(sum, reinterpret_cast<uint8_t const*>(&bits), bytes);
  });
  return sum ^ first;
}

// Covers element type, encoding, extents and the stored bytes, padding included, so the storage
// must be present and filled.
uint32_t LayoutTensor::find_content_hash() const {
  bool const is_float = def_.dtype == DType::Float32 || def_.dtype == DType::Float16;
  uint32_t h = uint32_t(def_.dtype) * 0x107301 ^ interface_->interface_hash();
  h = build_hash(shape_->dims, h);
  bool const padding_may_differ = def_.layout.front_padding;  // between tensors of equal extents
  if (padding_may_differ) h = build_hash(shape_->max_dims, h);
  if (flat_or_weights()) return content_hash_data(data_, total_storage_bytes(), is_float) ^ h * 0x223131;
  return content_hash_data_indirect(h, blocktab_ptr(), blocktab_len(), blocktab_blocksize_bytes(), is_float);
}

int LayoutTensor::compare_sametype(Tensor const* with) const {
  LayoutTensor const& other = static_cast<LayoutTensor const&>(*with);
  // Subtracting as unsigned avoids signed overflow, and any difference other than 0 decides.
  if (uint32_t const d = uint32_t(interface_offset()) - uint32_t(other.interface_offset())) return int(d);
  float const scale = interface_scale(), other_scale = other.interface_scale();
  if (!(scale == other_scale)) return other_scale > scale ? -1 : 1;
  if (shape_->dims != other.shape_->dims) return shape_->dims < other.shape_->dims ? -1 : 1;
  if (shape_->max_dims != other.shape_->max_dims) return shape_->max_dims < other.shape_->max_dims ? -1 : 1;
  size_t const bytes = blocktab_blocksize_bytes();
  // Whole blocks are compared, so padding bytes count as well. Each entry must point to storage
  // unless the blocks have no bytes.
  for (uint32_t i = 0; i < blocktab_len() && bytes; ++i)
    if (int const r = std::memcmp(blocktab_ptr()[i], other.blocktab_ptr()[i], bytes)) return r;
  return 0;
}

// ---- Records and copies

void LayoutTensor::serialize(pelk::Serializer& s) const {
  Tensor::serialize(s);
  interface_->serialize(s);
  shape_->serialize(s);
  s.allocator->serialize_blocks(s, blocktab_ptr(), blocktab_blocksize_bytes(), blocktab_len());
  // The reading constructor consumes one word here without looking at its value, so leaving it out
  // would shift everything that follows in the record.
  s.simple_serialize(0x1337BEEFu);
}

// Copies, describes, or does both, depending on which pointers are given. The source blocks are
// always those of this tensor, while the shape slot is the copy's if one is made, so that
// persistent_clone can replace it there. The table returned is the copy's, and null if no copy was
// asked for.
void** LayoutTensor::clone_util(pelk::Allocator*, std::unique_ptr<Tensor>* copy,
                                tensor_blockinfo* info) const {
  LayoutTensor* made = nullptr;
  if (copy) {
    *copy = clone();
    made = static_cast<LayoutTensor*>(copy->get());
  }
  if (info)
    *info = {blocktab_ptr(), made ? &made->shape_ : const_cast<Shape<4> const**>(&shape_),
             blocktab_len(), blocktab_blocksize_bytes(),
             def_.dtype,     def_.memory};
  return made ? made->blocktab_ptr() : nullptr;
}
