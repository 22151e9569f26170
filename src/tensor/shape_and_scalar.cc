// Operands that are a list of extents or one number: they have no storage of their own.
#include "include/tensor.h"

// The base class reads its part of the record first, so the extents must come last in serialize as
// well.
template <uint32_t N> TensorShape<N>::TensorShape(pelk::Deserializer& d) : RankedTensor<N>(d) {
  d.deserialize_uint32_arr(dims);
}
template <uint32_t N> Interface const* TensorShape<N>::interface() const {
  return &pelk::plain_interface<NullInterface>;
}
template <uint32_t N> void TensorShape<N>::serialize(pelk::Serializer& s) const {
  Tensor::serialize(s);
  s.serialize_uint32_arr(dims);
}
template <uint32_t N> uint32_t TensorShape<N>::find_content_hash() const {
  return Tensor::build_hash(dims, 0x113014);
}
// The first differing extent decides: {1, 2, 3, 4} against {1, 5, 3, 4} gives 2 - 5 = -3.
// Tensor::compare calls this only for equal dynamic types, which the cast relies on.
template <uint32_t N> int TensorShape<N>::compare_sametype(Tensor const* other) const {
  auto const [mine, its] = std::ranges::mismatch(dims, static_cast<TensorShape const*>(other)->dims);
  return mine == dims.end() ? 0 : int32_t(*mine - *its);
}
template <uint32_t N>
void** TensorShape<N>::clone_util(pelk::Allocator*, std::unique_ptr<Tensor>* copy,
                                  Tensor::tensor_blockinfo* info) const {
  // The extents are the whole content, so the copy is complete at once. The null result tells the
  // copying methods of Tensor that there are no blocks to allocate, share or clear.
  if (copy) *copy = std::make_unique<TensorShape>(dims);
  if (info) *info = {};
  return nullptr;
}
template class TensorShape<1>;
template class TensorShape<2>;
template class TensorShape<3>;
template class TensorShape<4>;

template <DType D>
TensorSclrDT<D>::TensorSclrDT(pelk::Deserializer& d)
    : Tensor(d), value(std::bit_cast<value_type>(d.simple_deserialize())) {}
template <DType D> Interface const* TensorSclrDT<D>::interface() const {
  return &pelk::plain_interface<PlainInterface<value_type>>;
}
template <DType D> void TensorSclrDT<D>::serialize(pelk::Serializer& s) const {
  Tensor::serialize(s);
  s.simple_serialize(std::bit_cast<uint32_t>(value));
}
// The value's bytes are hashed with a flag that tells floats from integers, and the constant mixed
// in differs between the two as well.
template <DType D> uint32_t TensorSclrDT<D>::find_content_hash() const {
  constexpr bool is_float = D == DType::Float32;
  return content_hash_data(&value, sizeof value, is_float) ^ (is_float ? 0xF8F71B05 : 0x77104B04);
}
template <DType D> int TensorSclrDT<D>::compare_sametype(Tensor const* other) const {
  value_type const its = static_cast<TensorSclrDT const*>(other)->value;
  return value == its ? 0 : value < its ? -1 : 1;
}
template <DType D>
void** TensorSclrDT<D>::clone_util(pelk::Allocator*, std::unique_ptr<Tensor>* copy,
                                   tensor_blockinfo* info) const {
  // Copying the value finishes the clone, and the null returned below says that no blocks follow.
  if (copy) *copy = std::make_unique<TensorSclrDT>(value);
  if (info) {
    *info = {};
    // The element type is reported even though there are no blocks to describe.
    info->dtype = D;
  }
  return nullptr;
}
template class TensorSclrDT<DType::Float32>;
template class TensorSclrDT<DType::Int32>;
