// The tensor classes that hold elements: ConcreteTensor<Tdefs::QUint8Crouton> and its like.
//
// A class is a layout, an element type and a memory. Everything they do stands once, in LayoutTensor, which
// looks these up; the classes differ in their type, by which ops say what they take and stored graphs what
// they hold. Persisted, don't change: the names of the classes.
#pragma once
#include "include/tensor.h"

// How elements lie in storage.
struct LayoutDef {
  enum Storage : uint8_t { flat, blocked, weights };
  enum ImageAxis { batch, row, column, channel };
  enum WeightsAxis { filter_row, filter_column, input, output };
  Storage storage;
  uint8_t tile_support;
  kernels::layout order;      // within a block; of a flat layout, only the element size counts
  bool front_padding = true;  // whether addresses count it in
  std::array<uint8_t, 4> nesting = {batch, row, column, channel};  // of the blocks, the fastest axis last

  uint32_t element_bytes() const { return order.bytes; }
  uint32_t extent(int axis) const { return storage == flat ? 1 : 1u << order.bits[axis]; }
  uint32_t block_bytes() const { return order.bytes << (order.bits[1] + order.bits[2] + order.bits[3]); }
};

namespace Ldefs {

constexpr LayoutDef flat_def(uint32_t bytes) {
  return {.storage = LayoutDef::flat,
          .tile_support = uint8_t(0x10 | bytes),
          .order = {.bytes = bytes, .bits = {}, .step = {}},
          .front_padding = false};
}
constexpr LayoutDef blocked_def(kernels::layout const& order, uint8_t tiles) {
  return {.storage = LayoutDef::blocked, .tile_support = tiles, .order = order};
}
// Blocks of 4 columns, those of one slice of channels side by side.
constexpr LayoutDef depth32_def(bool front_padding) {
  return {.storage = LayoutDef::blocked,
          .tile_support = 4,
          .order = kernels::crouton(4, 1, 4),
          .front_padding = front_padding,
          .nesting = {LayoutDef::batch, LayoutDef::row, LayoutDef::channel, LayoutDef::column}};
}

// The blocks of weights follow each other in one piece of storage. From the slowest to the fastest:
//   32 outputs; 32 inputs; filter row; filter column; | 4 bytes of inputs; output; input
// `packed` ones have only one such group of inputs in a block, and end with the last that is used:
//   32 outputs; filter row; filter column; 4 bytes of inputs; | output; input
constexpr LayoutDef weights_def(uint32_t bytes, bool packed) {
  using L = LayoutDef;
  using Nesting = std::array<uint8_t, 4>;
  uint32_t const group = 4 / bytes, inputs = packed ? group : 32;
  return {.storage = L::weights,
          .tile_support = uint8_t(bytes),
          .order = {.bytes = bytes,
                    .bits = {0, 0, uint32_t(std::countr_zero(inputs)), 5},
                    .step = {0, 0, 32, group},
                    .mixed_cols = group},
          .nesting = packed ? Nesting{L::output, L::filter_row, L::filter_column, L::input}
                            : Nesting{L::output, L::input, L::filter_row, L::filter_column}};
}
// Those of depthwise convolutions have one output for each input:
//   32 inputs; filter row; 4 filter columns; | input; filter column
constexpr LayoutDef depthwise_weights_def() {
  using L = LayoutDef;
  return {.storage = L::weights,
          .tile_support = 1,
          .order = {.bytes = 1, .bits = {0, 2, 5, 0}, .step = {0, 0, 4, 0}, .mixed_rows = 4},
          .nesting = {L::output, L::input, L::filter_row, L::filter_column}};
}

inline constexpr LayoutDef Flat_8 = flat_def(1), Flat_16 = flat_def(2), Flat_32 = flat_def(4);
inline constexpr LayoutDef Crouton_8 = blocked_def(kernels::tall_8, 0x31);
inline constexpr LayoutDef Crouton_16 = blocked_def(kernels::tall_16, 0x32);
inline constexpr LayoutDef Crouton_32 = blocked_def(kernels::tall_32, 0x14);
inline constexpr LayoutDef Crouton4x1_8 = blocked_def(kernels::tall_4x1, 1);
inline constexpr LayoutDef Crouton2x2_8 = blocked_def(kernels::tall_2x2, 1);
inline constexpr LayoutDef WideCrouton_8 = blocked_def(kernels::wide_8, 1);
inline constexpr LayoutDef WideCrouton2x2_8 = blocked_def(kernels::wide_2x2, 1);
inline constexpr LayoutDef WideCrouton_32 = blocked_def(kernels::wide_32, 4);
inline constexpr LayoutDef R4Depth32_32 = depth32_def(false), R4Depth32_32pad = depth32_def(true);
inline constexpr LayoutDef Weights_8 = weights_def(1, false), packedWeights_8 = weights_def(1, true);
inline constexpr LayoutDef Weights_F16 = weights_def(2, false), packedWeights_F16 = weights_def(2, true);
inline constexpr LayoutDef dwconvWeights_8 = depthwise_weights_def();

}  // namespace Ldefs

struct TensorDef {
  DType dtype;
  LayoutDef const& layout;
  MemoryClass memory;
  bool tcm() const { return memory == MemoryClass::TCM; }
  // Heads every stored tensor. Persisted, don't change.
  uint32_t info() const {
    constexpr uint32_t has_elements = 0x400, may_be_padded_in_front = 0x10;
    bool const never_padded = layout.storage == LayoutDef::blocked && !layout.front_padding;
    return uint32_t(memory) << 16 | has_elements | (never_padded ? 0 : may_be_padded_in_front) |
           uint32_t(dtype);
  }
};

class LayoutTensor : public RankedTensor<4> {
 public:
  LayoutTensor(TensorDef const&, OutputDef const&, Graph&);  // without storage
  LayoutTensor(TensorDef const&, pelk::Deserializer&);
  LayoutTensor(LayoutTensor const&);  // refers to the same storage

  TensorDef const& def() const { return def_; }
  Shape<4> const& shape() const { return *shape_; }
  // The block table; a flat tensor is its own, with one block.
  void** blocktab_ptr() const {
    return flat_or_weights() ? const_cast<void**>(&data_) : static_cast<void**>(data_);
  }
  uint32_t blocktab_len() const;
  size_t blocktab_blocksize_bytes() const;
  // Other padding in front, 255 at most. The tensor has no storage afterwards.
  void change_pad(std::array<uint32_t, 4> const& pad);

  float interface_scale() const { return interface_->get_scale(); }
  float interface_scale_recip() const { return interface_->get_scale_recip(); }
  int32_t interface_offset() const { return interface_->get_offset(); }

  Interface const* interface() const final { return interface_; }
  DTypeScaleOff get_dtype_intfc() const final { return {def_.dtype, *interface_}; }
  uint32_t get_tensor_info() const final { return def_.info(); }
  uint32_t dim(uint32_t i) const final { return shape_->dims[i]; }
  std::span<uint32_t const> get_dims() const final { return shape_->dims; }
  kernels::view elements() const final;
  void* element_addr(uint32_t const* coordinates) const final;
  void* raw_data() const final { return blocktab_ptr() ? *blocktab_ptr() : nullptr; }
  void set_raw_data_despite_danger(void* p) final {
    if (flat_or_weights()) data_ = p;
  }
  size_t total_storage_elements() const final;
  size_t total_storage_bytes() const final;
  void enum_memory_blocks(pelk::MemBlockEnumerator&) const final;
  void allocate_func(pelk::Allocator&, uint32_t flags = 0) final;
  void serialize(pelk::Serializer&) const final;
  uint32_t find_content_hash() const final;
  uint64_t get_checksum() const final;
  int compare_sametype(Tensor const* other) const final;
  void const* read_tile(uint32_t flags, void* buffer, uint32_t b, int h, int w, int d) const final;
  void write_tile(uint32_t flags, void const* buffer, uint32_t b, int h, int w, int d) final;
  uint32_t tile_support_bits() const final { return def_.layout.tile_support; }
  void** clone_util(pelk::Allocator*, std::unique_ptr<Tensor>*, tensor_blockinfo*) const final;

 protected:
  virtual std::unique_ptr<Tensor> clone() const = 0;  // of the same class

 private:
  bool flat_or_weights() const { return def_.layout.storage != LayoutDef::blocked; }
  void take_shape(std::array<uint32_t, 4> const& dims, std::array<uint32_t, 4> const& pad, uint16_t flags);
  void make_table();

  TensorDef const& def_;
  Graph& graph_;
  Interface const* interface_;
  Shape<4> const* shape_ = nullptr;
  void* data_ = nullptr;  // the elements, or the block table, which lives in the graph's crate

  friend void share_storage(LayoutTensor&, LayoutTensor const&, coords);
};

// Out's elements are from now on those of `in`, an equal class, from `start` on. A tensor in blocks takes the
// padding that this needs; a flat one has to follow its new data without gaps, and may start elsewhere only
// once addresses are known.
void share_storage(LayoutTensor& out, LayoutTensor const& in, coords start = {});

template <class Tdef> class ConcreteTensor final : public LayoutTensor {
 public:
  ConcreteTensor(OutputDef const& d, Graph& g) : LayoutTensor(Tdef::def, d, g) {}
  explicit ConcreteTensor(pelk::Deserializer& d) : LayoutTensor(Tdef::def, d) {}

 private:
  std::unique_ptr<Tensor> clone() const override { return std::make_unique<ConcreteTensor>(*this); }
};

namespace Tdefs {

template <DType Type, LayoutDef const& Layout, MemoryClass Memory = MemoryClass::Plain> struct of {
  static constexpr TensorDef def{Type, Layout, Memory};
};
template <DType Type, LayoutDef const& Layout> using in_tcm = of<Type, Layout, MemoryClass::TCM>;

struct PlainFloat : of<DType::Float32, Ldefs::Flat_32> {};
struct PlainFloat_TCM : in_tcm<DType::Float32, Ldefs::Flat_32> {};
struct PlainFloat16 : of<DType::Float16, Ldefs::Flat_16> {};
struct PlainFloat16_TCM : in_tcm<DType::Float16, Ldefs::Flat_16> {};
struct QFloat : of<DType::Int32, Ldefs::Flat_32> {};
struct QFloat_TCM : in_tcm<DType::Int32, Ldefs::Flat_32> {};
struct Int32 : of<DType::Int32, Ldefs::Flat_32> {};
struct Int32_TCM : in_tcm<DType::Int32, Ldefs::Flat_32> {};
struct QuantUint8 : of<DType::QUint8, Ldefs::Flat_8> {};
struct QuantUint8_TCM : in_tcm<DType::QUint8, Ldefs::Flat_8> {};
struct QuantInt8 : of<DType::QInt8, Ldefs::Flat_8> {};
struct QuantInt8_TCM : in_tcm<DType::QInt8, Ldefs::Flat_8> {};
struct QuantUint16 : of<DType::QUInt16, Ldefs::Flat_16> {};
struct QuantUint16_TCM : in_tcm<DType::QUInt16, Ldefs::Flat_16> {};
struct QuantInt16 : of<DType::QInt16, Ldefs::Flat_16> {};
struct QuantInt16_TCM : in_tcm<DType::QInt16, Ldefs::Flat_16> {};
struct QuantInt32 : of<DType::QInt32, Ldefs::Flat_32> {};
struct QuantInt32_TCM : in_tcm<DType::QInt32, Ldefs::Flat_32> {};
struct F16Weights : of<DType::Float16, Ldefs::Flat_16> {};
struct F16Weights_TCM : in_tcm<DType::Float16, Ldefs::Flat_16> {};
struct QUint8Crouton : of<DType::QUint8, Ldefs::Crouton_8> {};
struct QUint8Crouton_TCM : in_tcm<DType::QUint8, Ldefs::Crouton_8> {};
struct QInt8Crouton : of<DType::QInt8, Ldefs::Crouton_8> {};
struct QInt8Crouton_TCM : in_tcm<DType::QInt8, Ldefs::Crouton_8> {};
struct QUint8Crouton4x1 : of<DType::QUint8, Ldefs::Crouton4x1_8> {};
struct QUint8Crouton4x1_TCM : in_tcm<DType::QUint8, Ldefs::Crouton4x1_8> {};
struct QUint8Crouton2x2 : of<DType::QUint8, Ldefs::Crouton2x2_8> {};
struct QUint8Crouton2x2_TCM : in_tcm<DType::QUint8, Ldefs::Crouton2x2_8> {};
struct QUint16Crouton : of<DType::QUInt16, Ldefs::Crouton_16> {};
struct QUint16Crouton_TCM : in_tcm<DType::QUInt16, Ldefs::Crouton_16> {};
struct F16Crouton : of<DType::Float16, Ldefs::Crouton_16> {};
struct F16Crouton_TCM : in_tcm<DType::Float16, Ldefs::Crouton_16> {};
struct QInt32Crouton : of<DType::QInt32, Ldefs::Crouton_32> {};
struct QInt32Crouton_TCM : in_tcm<DType::QInt32, Ldefs::Crouton_32> {};
struct Int32Crouton : of<DType::Int32, Ldefs::Crouton_32> {};
struct Int32Crouton_TCM : in_tcm<DType::Int32, Ldefs::Crouton_32> {};
struct QFloatCrouton : of<DType::Int32, Ldefs::Crouton_32> {};
struct QFloatCrouton_TCM : in_tcm<DType::Int32, Ldefs::Crouton_32> {};
struct FloatCrouton : of<DType::Float32, Ldefs::Crouton_32> {};
struct FloatCrouton_TCM : in_tcm<DType::Float32, Ldefs::Crouton_32> {};
struct QUint8WideCrouton : of<DType::QUint8, Ldefs::WideCrouton_8> {};
struct QUint8WideCrouton_TCM : in_tcm<DType::QUint8, Ldefs::WideCrouton_8> {};
struct QUint8WideCrouton2x2 : of<DType::QUint8, Ldefs::WideCrouton2x2_8> {};
struct QUint8WideCrouton2x2_TCM : in_tcm<DType::QUint8, Ldefs::WideCrouton2x2_8> {};
struct QInt32WideCrouton : of<DType::QInt32, Ldefs::WideCrouton_32> {};
struct QInt32WideCrouton_TCM : in_tcm<DType::QInt32, Ldefs::WideCrouton_32> {};
struct D32Float : of<DType::Float32, Ldefs::R4Depth32_32> {};
struct D32PaddedFloat : of<DType::Float32, Ldefs::R4Depth32_32pad> {};
struct SWeights : of<DType::QInt8, Ldefs::Weights_8> {};
struct SWeights_TCM : in_tcm<DType::QInt8, Ldefs::Weights_8> {};
struct pkSWeights : of<DType::QInt8, Ldefs::packedWeights_8> {};
struct pkSWeights_TCM : in_tcm<DType::QInt8, Ldefs::packedWeights_8> {};
struct WeightsF16 : of<DType::Float16, Ldefs::Weights_F16> {};
struct WeightsF16_TCM : in_tcm<DType::Float16, Ldefs::Weights_F16> {};
struct pkWeightsF16 : of<DType::Float16, Ldefs::packedWeights_F16> {};
struct pkWeightsF16_TCM : in_tcm<DType::Float16, Ldefs::packedWeights_F16> {};
struct UWeights : of<DType::QUint8, Ldefs::Weights_8> {};
struct dwUWeights : of<DType::QUint8, Ldefs::dwconvWeights_8> {};
}  // namespace Tdefs

// The classes as op code names them: using namespace cls.
namespace cls {

using PlainFloat = ConcreteTensor<Tdefs::PlainFloat>;
using PlainFloat_TCM = ConcreteTensor<Tdefs::PlainFloat_TCM>;
using PlainFloat16 = ConcreteTensor<Tdefs::PlainFloat16>;
using PlainFloat16_TCM = ConcreteTensor<Tdefs::PlainFloat16_TCM>;
using QFloat = ConcreteTensor<Tdefs::QFloat>;
using QFloat_TCM = ConcreteTensor<Tdefs::QFloat_TCM>;
using Int32 = ConcreteTensor<Tdefs::Int32>;
using Int32_TCM = ConcreteTensor<Tdefs::Int32_TCM>;
using QuantUint8 = ConcreteTensor<Tdefs::QuantUint8>;
using QuantUint8_TCM = ConcreteTensor<Tdefs::QuantUint8_TCM>;
using QuantInt8 = ConcreteTensor<Tdefs::QuantInt8>;
using QuantInt8_TCM = ConcreteTensor<Tdefs::QuantInt8_TCM>;
using QuantUint16 = ConcreteTensor<Tdefs::QuantUint16>;
using QuantUint16_TCM = ConcreteTensor<Tdefs::QuantUint16_TCM>;
using QuantInt16 = ConcreteTensor<Tdefs::QuantInt16>;
using QuantInt16_TCM = ConcreteTensor<Tdefs::QuantInt16_TCM>;
using QuantInt32 = ConcreteTensor<Tdefs::QuantInt32>;
using QuantInt32_TCM = ConcreteTensor<Tdefs::QuantInt32_TCM>;
using F16Weights = ConcreteTensor<Tdefs::F16Weights>;
using F16Weights_TCM = ConcreteTensor<Tdefs::F16Weights_TCM>;
using QUint8Crouton = ConcreteTensor<Tdefs::QUint8Crouton>;
using QUint8Crouton_TCM = ConcreteTensor<Tdefs::QUint8Crouton_TCM>;
using QInt8Crouton = ConcreteTensor<Tdefs::QInt8Crouton>;
using QInt8Crouton_TCM = ConcreteTensor<Tdefs::QInt8Crouton_TCM>;
using QUint8Crouton4x1 = ConcreteTensor<Tdefs::QUint8Crouton4x1>;
using QUint8Crouton4x1_TCM = ConcreteTensor<Tdefs::QUint8Crouton4x1_TCM>;
using QUint8Crouton2x2 = ConcreteTensor<Tdefs::QUint8Crouton2x2>;
using QUint8Crouton2x2_TCM = ConcreteTensor<Tdefs::QUint8Crouton2x2_TCM>;
using QUint16Crouton = ConcreteTensor<Tdefs::QUint16Crouton>;
using QUint16Crouton_TCM = ConcreteTensor<Tdefs::QUint16Crouton_TCM>;
using F16Crouton = ConcreteTensor<Tdefs::F16Crouton>;
using F16Crouton_TCM = ConcreteTensor<Tdefs::F16Crouton_TCM>;
using QInt32Crouton = ConcreteTensor<Tdefs::QInt32Crouton>;
using QInt32Crouton_TCM = ConcreteTensor<Tdefs::QInt32Crouton_TCM>;
using Int32Crouton = ConcreteTensor<Tdefs::Int32Crouton>;
using Int32Crouton_TCM = ConcreteTensor<Tdefs::Int32Crouton_TCM>;
using QFloatCrouton = ConcreteTensor<Tdefs::QFloatCrouton>;
using QFloatCrouton_TCM = ConcreteTensor<Tdefs::QFloatCrouton_TCM>;
using FloatCrouton = ConcreteTensor<Tdefs::FloatCrouton>;
using FloatCrouton_TCM = ConcreteTensor<Tdefs::FloatCrouton_TCM>;
using QUint8WideCrouton = ConcreteTensor<Tdefs::QUint8WideCrouton>;
using QUint8WideCrouton_TCM = ConcreteTensor<Tdefs::QUint8WideCrouton_TCM>;
using QUint8WideCrouton2x2 = ConcreteTensor<Tdefs::QUint8WideCrouton2x2>;
using QUint8WideCrouton2x2_TCM = ConcreteTensor<Tdefs::QUint8WideCrouton2x2_TCM>;
using QInt32WideCrouton = ConcreteTensor<Tdefs::QInt32WideCrouton>;
using QInt32WideCrouton_TCM = ConcreteTensor<Tdefs::QInt32WideCrouton_TCM>;
using D32Float = ConcreteTensor<Tdefs::D32Float>;
using D32PaddedFloat = ConcreteTensor<Tdefs::D32PaddedFloat>;
using SWeights = ConcreteTensor<Tdefs::SWeights>;
using SWeights_TCM = ConcreteTensor<Tdefs::SWeights_TCM>;
using pkSWeights = ConcreteTensor<Tdefs::pkSWeights>;
using pkSWeights_TCM = ConcreteTensor<Tdefs::pkSWeights_TCM>;
using WeightsF16 = ConcreteTensor<Tdefs::WeightsF16>;
using WeightsF16_TCM = ConcreteTensor<Tdefs::WeightsF16_TCM>;
using pkWeightsF16 = ConcreteTensor<Tdefs::pkWeightsF16>;
using pkWeightsF16_TCM = ConcreteTensor<Tdefs::pkWeightsF16_TCM>;
using UWeights = ConcreteTensor<Tdefs::UWeights>;
using dwUWeights = ConcreteTensor<Tdefs::dwUWeights>;
}  // namespace cls

namespace pelk {

// What rules, generators and signatures know of a tensor class. `Tensor` itself stands for any class.
struct TensorKind {
  TensorDef const* def;  // null: Tensor, or a shape
  DType dtype;           // Multi: any; UNKNOWN: a shape
  bool (*is)(Tensor const*);
  std::unique_ptr<Tensor> (*make)(OutputDef const&, Graph&);  // null: none is ever made

  bool tcm() const { return def && def->tcm(); }
  bool blocked() const { return def && def->layout.storage == LayoutDef::blocked; }
  // Whether the class can hold such an output in this graph, whose options may rule out some layouts.
  bool makes(OutputDef const&, Graph const&) const;
};

// New tensors without storage; empty where the class does not fit the description.
template <class T> struct tensor_generator_lookup;
template <class Tdef> struct tensor_generator_lookup<ConcreteTensor<Tdef>> {
  static std::unique_ptr<Tensor> make(OutputDef const& d, Graph& g) {
    if (d.rank != 4 || d.dtype != Tdef::def.dtype) return nullptr;
    return std::make_unique<ConcreteTensor<Tdef>>(d, g);
  }
};
// Any class: the flat one of the element type.
template <> struct tensor_generator_lookup<Tensor> {
  static std::unique_ptr<Tensor> make(OutputDef const&, Graph&);
};
template <> struct tensor_generator_lookup<TensorShape<4>> {
  static std::unique_ptr<Tensor> make(OutputDef const&, Graph&);
};
// The scalar whose value stands at `data`, for Float32 and Int32.
std::unique_ptr<Tensor> tensor_generator_scalar(OutputDef const&, void const* data);

template <class T> bool is_exactly(Tensor const* t) { return t && typeid(*t) == typeid(T); }
inline bool is_tensor(Tensor const* t) { return t != nullptr; }

template <class T> inline constexpr TensorKind tensor_kind;
template <class Tdef>
inline constexpr TensorKind tensor_kind<ConcreteTensor<Tdef>> = {
    &Tdef::def, Tdef::def.dtype, is_exactly<ConcreteTensor<Tdef>>,
    tensor_generator_lookup<ConcreteTensor<Tdef>>::make};
template <>
inline constexpr TensorKind tensor_kind<Tensor> = {nullptr, DType::Multi, is_tensor,
                                                   tensor_generator_lookup<Tensor>::make};
template <>
inline constexpr TensorKind tensor_kind<TensorShape<4>> = {
    nullptr, DType::UNKNOWN, is_exactly<TensorShape<4>>, tensor_generator_lookup<TensorShape<4>>::make};
template <DType D>  // never an output
inline constexpr TensorKind tensor_kind<TensorSclrDT<D>> = {nullptr, D, is_exactly<TensorSclrDT<D>>, nullptr};

template <DType D> auto an_element() {
  if constexpr (D == DType::QUint8) return uint8_t();
  if constexpr (D == DType::QInt8) return int8_t();
  if constexpr (D == DType::QUInt16) return uint16_t();
  if constexpr (D == DType::QInt16) return int16_t();
  if constexpr (D == DType::Int32 || D == DType::QInt32) return int32_t();
  if constexpr (D == DType::Float32) return float();
  if constexpr (D == DType::Float16) return Float16();
}

}  // namespace pelk

// What an element of a tensor class is in storage: uint8_t for cls::QuantUint8.
template <class T> using ElementOf = decltype(pelk::an_element<pelk::tensor_kind<T>.dtype>());
