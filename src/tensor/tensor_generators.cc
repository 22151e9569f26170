// How tensors come to be: from a description, or from a stored graph.
#include "include/graph.h"
#include "include/tensor_info.h"

namespace pelk {

namespace {

using namespace cls;

// The tensor is built in the graph's crate and not by a plain new, so the pointer gets a deleter
// made with true.
template <class T> TensorPtr read(Deserializer& d, Graph& g) {
  return TensorPtr(graph_crate(g).emplace<T>(d), DeleterWithDisable<Tensor>(true));
}

// Registers one reader per class under its typeid, the same type that Tensor::serialize writes at
// the head of a record.
template <class... T> void readable() { (deserialize_tensor_register(typeid(T), read<T>), ...); }

}  // namespace

// Makes the classes listed here readable from a stored graph. The crouton classes marked
// on_request in get_tensor_info_map are absent and become readable only through
// tensor_deserializer_register_ext. TensorShape<4> is in both places.
void register_tensor_classes() {
  readable<TensorShape<4>, TensorShape<3>, TensorShape<2>, TensorShape<1>, TensorSclrDT<DType::Float32>,
           TensorSclrDT<DType::Int32>>();
  readable<PlainFloat, PlainFloat_TCM, PlainFloat16, PlainFloat16_TCM, Int32, Int32_TCM, QFloat>();
  readable<QuantUint8, QuantUint8_TCM, QuantInt8, QuantInt8_TCM, QuantUint16, QuantUint16_TCM, QuantInt16,
           QuantInt16_TCM, QuantInt32, QuantInt32_TCM>();
  readable<QUint8Crouton, QUint8Crouton_TCM, QInt8Crouton, QInt8Crouton_TCM, QUint16Crouton,
           QUint16Crouton_TCM, F16Crouton, F16Crouton_TCM, QInt32Crouton, QInt32Crouton_TCM, Int32Crouton,
           Int32Crouton_TCM, QFloatCrouton, QUint8Crouton2x2_TCM>();
  readable<QUint8WideCrouton, QUint8WideCrouton_TCM, QUint8WideCrouton2x2_TCM, QInt32WideCrouton,
           QInt32WideCrouton_TCM, D32Float, D32PaddedFloat>();
  readable<SWeights, SWeights_TCM, pkSWeights, pkSWeights_TCM, F16Weights, F16Weights_TCM, WeightsF16_TCM,
           pkWeightsF16_TCM, dwUWeights>();
}

namespace {

// The null reader marks a class that tensor_deserializer_register_ext passes over.
template <class T> TensorInfo info() { return {&typeid(T), &tensor_kind<T>, nullptr}; }
template <class T> TensorInfo on_request() { return {&typeid(T), &tensor_kind<T>, read<T>}; }

}  // namespace

TensorInfoMap get_tensor_info_map() {
  // The position in the array is the code, as the numbers beside it show. Inserting or removing an
  // entry in the middle would give all later classes another code, so new ones belong at the end.
  // Being static, the array is built once and outlives the call.
  static TensorInfo const all[] = {
      info<Tensor>(),                      // 0
      info<Tensor>(),                      // 1
      info<PlainFloat>(),                  // 2
      info<PlainFloat_TCM>(),              // 3
      info<PlainFloat16>(),                // 4
      info<PlainFloat16_TCM>(),            // 5
      info<D32Float>(),                    // 6
      info<D32PaddedFloat>(),              // 7
      info<Int32>(),                       // 8
      info<Int32_TCM>(),                   // 9
      info<Int32Crouton>(),                // 10
      info<Int32Crouton_TCM>(),            // 11
      info<QuantUint8>(),                  // 12
      info<QuantUint8_TCM>(),              // 13
      info<QuantInt8>(),                   // 14
      info<QuantInt8_TCM>(),               // 15
      info<QuantUint16>(),                 // 16
      info<QuantUint16_TCM>(),             // 17
      info<QuantInt16>(),                  // 18
      info<QuantInt16_TCM>(),              // 19
      info<QuantInt32>(),                  // 20
      info<QuantInt32_TCM>(),              // 21
      info<QUint8Crouton>(),               // 22
      info<QUint8Crouton_TCM>(),           // 23
      info<QInt8Crouton>(),                // 24
      info<QInt8Crouton_TCM>(),            // 25
      on_request<QUint8Crouton4x1>(),      // 26
      on_request<QUint8Crouton4x1_TCM>(),  // 27
      on_request<QUint8Crouton2x2>(),      // 28
      info<QUint8Crouton2x2_TCM>(),        // 29
      info<QUint8WideCrouton>(),           // 30
      info<QUint8WideCrouton_TCM>(),       // 31
      on_request<QUint8WideCrouton2x2>(),  // 32
      info<QUint8WideCrouton2x2_TCM>(),    // 33
      info<QUint16Crouton>(),              // 34
      info<QUint16Crouton_TCM>(),          // 35
      info<QInt32Crouton>(),               // 36
      info<QInt32Crouton_TCM>(),           // 37
      info<QInt32WideCrouton>(),           // 38
      info<QInt32WideCrouton_TCM>(),       // 39
      on_request<TensorShape<4>>(),        // 40
      info<F16Crouton>(),                  // 41
      info<F16Crouton_TCM>(),              // 42
  };
  return {all};
}

TensorInfo const& TensorInfoMap::at(int code) const {
  // The sign is tested before the conversion to size_t, which would turn a negative code into a
  // huge one. With the table above, codes 0 to 42 are accepted.
  if (code < 0 || size_t(code) >= all.size()) throw std::out_of_range("map::at:  key not found");
  return all[code];
}

// Registers readers for the classes whose codes are given. Of the codes 26 and 22, the first
// registers QUint8Crouton4x1, and the second is skipped because it has no reader on request. An
// unknown code throws from at(), with the codes before it already registered. The result is 0
// whenever the call returns.
int tensor_deserializer_register_ext(uint32_t n, uint8_t const* codes) {
  for (uint32_t i = 0; i < n; ++i) {
    TensorInfo const t = get_tensor_info_map().at(codes[i]);
    if (t.on_request) deserialize_tensor_register(*t.type, t.on_request);
  }
  return 0;
}

// ---- From a description

std::unique_ptr<Tensor> tensor_generator_lookup<Tensor>::make(OutputDef const& d, Graph& g) {
  // The element type alone selects the class, and the _TCM variants are not candidates. A type
  // that none of these kinds has, such as UNKNOWN, gives null, which the caller must expect.
  for (TensorKind const* flat : {&tensor_kind<PlainFloat>, &tensor_kind<PlainFloat16>,
                                 &tensor_kind<QuantUint8>, &tensor_kind<QuantInt8>, &tensor_kind<QuantUint16>,
                                 &tensor_kind<QuantInt16>, &tensor_kind<QuantInt32>, &tensor_kind<Int32>})
    if (flat->dtype == d.dtype) return flat->make(d, g);
  return nullptr;
}

std::unique_ptr<Tensor> tensor_generator_lookup<TensorShape<4>>::make(OutputDef const& d, Graph&) {
  // A list of extents has no element type, so only a description with UNKNOWN fits. Any other type
  // or rank gives null instead of an exception.
  if (d.rank != 4 || d.dtype != DType::UNKNOWN) return nullptr;
  return std::make_unique<TensorShape<4>>(
      std::array{d.max_sizes[0], d.max_sizes[1], d.max_sizes[2], d.max_sizes[3]});
}

// Builds a scalar from the raw bytes at data, which must hold one value of the type described. For
// types other than Float32 and Int32 the result is null and data is not read.
std::unique_ptr<Tensor> tensor_generator_scalar(OutputDef const& d, void const* data) {
  auto const made = [&]<DType D>() -> std::unique_ptr<Tensor> {
    typename TensorSclrDT<D>::value_type value;
    // Copying bytes puts no demand on the alignment of data.
    std::memcpy(&value, data, sizeof value);
    return std::make_unique<TensorSclrDT<D>>(value);
  };
  // The type is not a function argument and cannot be deduced, hence the explicit call of
  // operator().
  if (d.dtype == DType::Float32) return made.operator()<DType::Float32>();
  if (d.dtype == DType::Int32) return made.operator()<DType::Int32>();
  return nullptr;
}

// Tells whether this kind can build a tensor for the description in the given graph. A kind
// without a make function, or a rank other than 4, rules it out at once.
bool TensorKind::makes(OutputDef const& d, Graph const& g) const {
  if (!make || d.rank != 4) return false;
  // A kind for several types accepts each one whose element size is known. It returns here, so the
  // graph's crouton settings below do not apply to it.
  if (dtype == DType::Multi) return element_size(d.dtype) != 0;
  if (blocked() && def->layout.order.bytes == 1) {
    // Block layouts with one byte per element come in two forms, told apart by an extent of 32 on
    // axis 2, and a graph can disable either. A wide kind is then refused even if its element type
    // matches.
    bool const wide = def->layout.extent(2) == 32;
    if (wide ? tensor_wide_crouton_disabled(g) : tensor_tall_crouton_disabled(g)) return false;
  }
  return d.dtype == dtype;
}

}  // namespace pelk
