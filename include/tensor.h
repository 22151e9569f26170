// Tensors, as the graph, the allocator and generic code see them.
#pragma once
#include <array>
#include <functional>
#include <memory>
#include <span>
#include <stdexcept>

#include "include/allocator.h"
#include "include/interface.h"
#include "include/output_def.h"
#include "include/serialize.h"
#include "include/shape.h"
#include "kernels/blocks.h"

using kernels::coords;

namespace pelk {

// Is told the storage blocks of tensors, group by group.
struct MemBlockEnumerator {
  virtual ~MemBlockEnumerator() = default;
  virtual void supply_blocks_func(Tensor const*, MemoryClass, void* const* blocks, uint32_t n) = 0;
};

using BlockSet = minObj::hashset<void*, true>;

}  // namespace pelk

class Tensor {
 public:
  Tensor() = default;
  // Base of every tensor that is read: from here on references find it.
  explicit Tensor(pelk::Deserializer&);
  virtual ~Tensor() = default;

  virtual Interface const* interface() const = 0;
  virtual DTypeScaleOff get_dtype_intfc() const = 0;
  virtual uint32_t get_tensor_info() const { return 0; }

  virtual uint32_t rank() const = 0;
  virtual uint32_t dim(uint32_t i) const = 0;  // i < rank
  virtual std::span<uint32_t const> get_dims() const = 0;
  std::array<uint32_t, 4> get_dims_4() const;  // throws std::runtime_error("rank not 4")
  OutputDef gen_output_def() const;

  // Where the elements lie; empty for tensors that have none.
  virtual kernels::view elements() const { return {}; }
  // One element, for code that is not in a hurry. No coordinate is checked.
  virtual void* element_addr(uint32_t const* coordinates) const = 0;

  // The storage; of a tensor in several blocks, the first one.
  virtual void* raw_data() const = 0;
  virtual void set_raw_data_despite_danger(void*) {}
  virtual size_t total_storage_elements() const = 0;
  virtual size_t total_storage_bytes() const = 0;
  virtual void enum_memory_blocks(pelk::MemBlockEnumerator&) const = 0;
  // Adds the blocks of a memory class, or of all.
  void get_memory_blocks(pelk::BlockSet&, int memory_class = -1) const;
  virtual void allocate_func(pelk::Allocator&, uint32_t flags = 0) = 0;

  // Every record begins with its type, the tensor-info word and the tensor's number.
  virtual void serialize(pelk::Serializer&) const;

  // Equal contents have equal hashes.
  virtual uint32_t find_content_hash() const;
  virtual uint64_t get_checksum() const { return 0; }
  // Three-way: only the sign tells. The second one is for tensors of the same class.
  int compare(Tensor const&) const;
  virtual int compare_sametype(Tensor const* other) const = 0;

  // Bricks of 8 rows by some columns by 32 channels; see include/tiles.h.
  virtual void const* read_tile(uint32_t flags, void* buffer, uint32_t b, int h, int w, int d) const;
  virtual void write_tile(uint32_t flags, void const* buffer, uint32_t b, int h, int w, int d);
  virtual uint32_t tile_support_bits() const { return 0; }

  // What a copy needs to know of the storage.
  struct tensor_blockinfo {
    void* const* src_blocks = nullptr;
    Shape<4> const** shape_slot = nullptr;
    uint32_t nblocks = 0;
    size_t blocksize = 0;
    DType dtype = DType::UNKNOWN;
    MemoryClass memclass = MemoryClass::Plain;
  };
  // A copy of the tensor on the heap that refers to the same storage, and its blocks; `info` describes them.
  // Either may be left out. Null for tensors without storage.
  virtual void** clone_util(pelk::Allocator*, std::unique_ptr<Tensor>* copy,
                            tensor_blockinfo* info) const = 0;

  // A copy with storage of its own, which outlives the graph's preparation.
  std::unique_ptr<Tensor> persistent_clone(pelk::Allocator*, bool second_count = false) const;
  // A copy that shares such storage.
  std::unique_ptr<Tensor> shallow_clone_Op(pelk::Allocator*) const;
  // Gives up one reference of either.
  void persistent_decref(pelk::Allocator*, bool second_count) const;
  // A copy that still has to be allocated, or one that keeps referring to the same storage.
  std::unique_ptr<Tensor> reallocate_clone(pelk::Allocator*, bool keep_storage) const;

  static uint32_t build_hash(std::span<uint32_t const> words, uint32_t seed);
  static uint32_t content_hash_data(void const*, size_t bytes, bool is_float);
  static uint32_t content_hash_data_indirect(uint32_t seed, void* const* blocks, uint32_t n, size_t blocksize,
                                             bool is_float);
};

inline kernels::view view_of(Tensor const& t) { return t.elements(); }

template <uint32_t N> class RankedTensor : public Tensor {
 public:
  using Tensor::Tensor;
  uint32_t rank() const final { return N; }
};

// A list of N extents, as an operand.
template <uint32_t N> class TensorShape final : public RankedTensor<N> {
 public:
  std::array<uint32_t, N> dims;

  explicit TensorShape(std::array<uint32_t, N> const& d) : dims(d) {}
  explicit TensorShape(pelk::Deserializer&);

  Interface const* interface() const override;
  DTypeScaleOff get_dtype_intfc() const override { return {DType::UNKNOWN, 1, 0}; }
  uint32_t dim(uint32_t i) const override { return dims[i]; }
  std::span<uint32_t const> get_dims() const override { return dims; }
  void* element_addr(uint32_t const*) const override { return nullptr; }
  void* raw_data() const override { return nullptr; }
  size_t total_storage_elements() const override { return 0; }
  size_t total_storage_bytes() const override { return 0; }
  void enum_memory_blocks(pelk::MemBlockEnumerator&) const override {}
  void allocate_func(pelk::Allocator&, uint32_t) override {}
  void serialize(pelk::Serializer&) const override;
  uint32_t find_content_hash() const override;
  int compare_sametype(Tensor const* other) const override;
  void** clone_util(pelk::Allocator*, std::unique_ptr<Tensor>*, Tensor::tensor_blockinfo*) const override;
};

// One number: DType::Float32 or DType::Int32.
template <DType D> class TensorSclrDT final : public Tensor {
 public:
  using value_type = std::conditional_t<D == DType::Float32, float, int32_t>;
  value_type value;

  explicit TensorSclrDT(value_type v) : value(v) {}
  explicit TensorSclrDT(pelk::Deserializer&);

  Interface const* interface() const override;
  DTypeScaleOff get_dtype_intfc() const override { return {D, 1, 0}; }
  uint32_t rank() const override { return 0; }
  uint32_t dim(uint32_t) const override { return 1; }
  std::span<uint32_t const> get_dims() const override { return {}; }
  kernels::view elements() const override { return kernels::flat(&data_, sizeof value, {1, 1, 1, 1}); }
  void* element_addr(uint32_t const*) const override { return data_; }
  void* raw_data() const override { return data_; }
  size_t total_storage_elements() const override { return 0; }
  size_t total_storage_bytes() const override { return 0; }
  void enum_memory_blocks(pelk::MemBlockEnumerator&) const override {}
  void allocate_func(pelk::Allocator&, uint32_t) override {}
  void serialize(pelk::Serializer&) const override;
  uint32_t find_content_hash() const override;
  int compare_sametype(Tensor const* other) const override;
  void** clone_util(pelk::Allocator*, std::unique_ptr<Tensor>*, tensor_blockinfo*) const override;

 private:
  void* const data_ = &value;
};

// Stands for something that has no elements of its own. Whoever asks for them gets a FakeTensor_badmethod.
class FakeTensor : public Tensor {
 public:
  using Tensor::Tensor;
  Interface const* interface() const override;
  DTypeScaleOff get_dtype_intfc() const override { return {DType::None, 1, 0}; }
  uint32_t rank() const override { return 0; }
  uint32_t dim(uint32_t) const override { return 0; }
  std::span<uint32_t const> get_dims() const override { return {}; }
  void* element_addr(uint32_t const*) const override;
  void* raw_data() const override;
  size_t total_storage_elements() const override;
  size_t total_storage_bytes() const override;
  void enum_memory_blocks(pelk::MemBlockEnumerator&) const override {}
  void allocate_func(pelk::Allocator&, uint32_t) override;
  int compare_sametype(Tensor const*) const override;
  void** clone_util(pelk::Allocator*, std::unique_ptr<Tensor>*, tensor_blockinfo*) const override;
};
struct FakeTensor_badmethod : std::runtime_error {
  using std::runtime_error::runtime_error;
};

namespace pelk {

// Element by element, in real numbers or, where both encodings are equal, bit by bit.
int check_dims(Tensor const& lhs, Tensor const& rhs);  // 0; 1 other rank; 2 other extents
int tensor_compare(Tensor const&, Tensor const&, std::function<int(float, float)> const& same);
int tensor_copy(Tensor& to, Tensor const& from);
// Row by row, whatever the extents: a copy that reshapes. Stops where `to` is full.
void tensor_copy_4d(Tensor& to, Tensor const& from);

uint64_t checksum_bytes(uint64_t seed, uint8_t const* bytes, size_t n);

}  // namespace pelk
