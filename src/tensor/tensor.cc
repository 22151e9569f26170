/*
 * Provides what tensors of all classes share: descriptions, records, hashing, ordering and
 * copying. The copying methods rest on clone_util, which a class implements to make a copy,
 * describe its blocks, or both. They then decide whether the blocks of the copy are new, shared or
 * cleared; a null result from clone_util means there is no storage to handle. FakeTensor answers
 * the calls that need elements with an exception.
 */
#include "include/tensor.h"

#include <cstring>

#include "include/log.h"
#include "include/op.h"

// Runs before the members of a derived class are read, just as serialize calls add_written before
// a derived class writes its own fields.
Tensor::Tensor(pelk::Deserializer& d) { d.add_read(this); }

std::array<uint32_t, 4> Tensor::get_dims_4() const {
  std::span const dims = get_dims();
  if (dims.size() != 4) throw std::runtime_error("rank not 4");
  return {dims[0], dims[1], dims[2], dims[3]};
}

OutputDef Tensor::gen_output_def() const {
  DTypeScaleOff const encoding = get_dtype_intfc();
  OutputDef d{rank(), encoding.dtype, {}, encoding.offset, encoding.scale};
  // The description keeps the full rank, but only the extents that fit into max_sizes are copied.
  for (uint32_t i = 0; i < d.rank && i < d.max_sizes.size(); ++i) d.max_sizes[i] = dim(i);
  return d;
}

void Tensor::get_memory_blocks(pelk::BlockSet& set, int memory_class) const {
  pelk::MemBlockEnumToSet collect(set, memory_class);
  enum_memory_blocks(collect);
}

// A derived class calls this first and then appends its own data. typeid(*this) yields the most
// derived class, whose name must be known to the reader.
void Tensor::serialize(pelk::Serializer& s) const {
  s.serialize_type(pelk::Serializer::tensor, typeid(*this));
  s.simple_serialize(get_tensor_info());
  s.add_written(this);
}

// Covers the class name only, so a class with content overrides it to tell its tensors apart.
uint32_t Tensor::find_content_hash() const {
  uint32_t h = 5381;
  for (char const* c = typeid(*this).name(); *c; ++c) h = h * 33 ^ uint8_t(*c);
  return h;
}

// Tensors of different classes are ordered by type name. compare_sametype may cast without a check
// because the types were found equal here.
int Tensor::compare(Tensor const& other) const {
  if (typeid(*this) == typeid(other)) return compare_sametype(&other);
  return std::strcmp(typeid(*this).name(), typeid(other).name()) < 0 ? -1 : 1;
}

namespace {

// Returns the exception instead of throwing it, so that the throw stands in the caller and
// read_tile needs no return value.
std::runtime_error unsupported(char const* access, Tensor const* t) {
  std::fprintf(stderr, "unsupported: %s tile on tensor type: %s\n", access, typeid(*t).name());
  return std::runtime_error("unsupported tile access");
}

}  // namespace

void const* Tensor::read_tile(uint32_t, void*, uint32_t, int, int, int) const {
  throw unsupported("read", this);
}
void Tensor::write_tile(uint32_t, void const*, uint32_t, int, int, int) { throw unsupported("write", this); }

// ---- Copies

using pelk::Allocator;

namespace {

uint32_t count_flag(bool second) { return second ? uint32_t(Allocator::second_count) : 0; }

}  // namespace

// Makes a copy with storage of its own: clone_util copies the tensor, the allocator puts new
// blocks into the copy's table, and the contents are then copied from the blocks of the source.
std::unique_ptr<Tensor> Tensor::persistent_clone(Allocator* a, bool second_count) const {
  std::unique_ptr<Tensor> copy;
  tensor_blockinfo info;
  void** const blocks = clone_util(a, &copy, &info);
  if (!blocks) return copy;
  // Shapes are shared between tensors, so the flag cannot be set in place. The slot belongs to the
  // copy, which is pointed at another shape while the source keeps its own.
  if (info.shape_slot && !((*info.shape_slot)->flags & uint16_t(pelk::ShapeFlag::persistent)))
    *info.shape_slot = Shape<4>::canonical_shape(a->owner, **info.shape_slot, pelk::ShapeFlag::persistent);
  a->allocate_persistent_blocks(blocks, info.nblocks, info.blocksize, 8,
                                Allocator::make | count_flag(second_count));
  for (uint32_t i = 0; i < info.nblocks && info.blocksize; ++i)
    std::memcpy(blocks[i], info.src_blocks[i], info.blocksize);
  return copy;
}

// The copy keeps the source's block pointers and copies no contents; the allocator is only told
// that they are now shared.
std::unique_ptr<Tensor> Tensor::shallow_clone_Op(Allocator* a) const {
  std::unique_ptr<Tensor> copy;
  tensor_blockinfo info;
  if (void** const blocks = clone_util(a, &copy, &info))
    a->allocate_persistent_blocks(blocks, info.nblocks, info.blocksize, 8,
                                  Allocator::share | Allocator::second_count);
  return copy;
}

void Tensor::persistent_decref(Allocator* a, bool second_count) const {
  tensor_blockinfo info;
  // Without a place for a copy, clone_util just describes this tensor, and its own blocks are the
  // ones released.
  clone_util(a, nullptr, &info);
  if (info.nblocks)
    a->allocate_persistent_blocks(const_cast<void**>(info.src_blocks), info.nblocks, info.blocksize, 8,
                                  Allocator::release | count_flag(second_count));
}

std::unique_ptr<Tensor> Tensor::reallocate_clone(Allocator* a, bool keep_storage) const {
  std::unique_ptr<Tensor> copy;
  tensor_blockinfo info;
  void** const blocks = clone_util(a, &copy, &info);
  // Cleared entries leave the copy without storage until blocks are allocated for it. With
  // keep_storage it points at the source's blocks, and the allocator is not told.
  if (blocks && !keep_storage) std::fill_n(blocks, info.nblocks, nullptr);
  return copy;
}

// ---- Tensors without elements

namespace {

// Being noreturn lets the methods below omit a return value. A line of 0 means that nothing is
// logged before the throw.
[[noreturn]] void bad_call(char const* method, int line = 0) {
  if (line) log_line("tarsine/src/tensor:%d:FakeTensor bad method call", line);
  throw FakeTensor_badmethod(method);
}

}  // namespace

Interface const* FakeTensor::interface() const { bad_call("interface", 590); }
void* FakeTensor::raw_data() const { bad_call("raw_data", 627); }
void* FakeTensor::element_addr(uint32_t const*) const { bad_call("element_addr", 634); }
size_t FakeTensor::total_storage_elements() const { bad_call("total_storage_elements"); }
size_t FakeTensor::total_storage_bytes() const { bad_call("total_storage_bytes"); }
void FakeTensor::allocate_func(Allocator&, uint32_t) { bad_call("allocate"); }
int FakeTensor::compare_sametype(Tensor const*) const { bad_call("compare_sametype"); }
void** FakeTensor::clone_util(Allocator*, std::unique_ptr<Tensor>*, tensor_blockinfo*) const {
  bad_call("clone_util");
}
