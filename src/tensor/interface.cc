/*
 * Converts between stored element codes and floats, singly or in arrays, and supplies tensors with
 * the interface object that describes their encoding. Plain types convert directly, while
 * quantized codes go through the encoding built from a scale and an offset. make_interface shares
 * equal encodings through the graph's hash table, and read_interface rebuilds them from a record.
 * Both leave it to for_type to turn the runtime type into a template argument.
 */
#include "include/interface.h"

#include "include/graph.h"
#include "include/serialize.h"
#include "kernels/halves.h"

using kernels::run;

// ---- Plain numbers

template <class T> float PlainInterface<T>::convert_to_float(T x) { return float(x); }
// Casting a float outside the range of int32_t would be undefined in C++, so integers go through a
// helper instead of a plain cast.
template <class T> T PlainInterface<T>::convert_from_float(float x) {
  if constexpr (std::same_as<T, int32_t>)
    return kernels::to_int(x);
  else if constexpr (std::same_as<T, Float16>)
    return Float16::saturated(x);
  else
    return x;
}
template <class T> void PlainInterface<T>::write_floats(void* to, float const* from, size_t n) const {
  if constexpr (std::same_as<T, Float16>)
    return kernels::floats_to_halves(static_cast<uint16_t*>(to), from, n);
  run([](float x) { return convert_from_float(x); }, n, static_cast<T*>(to), from);
}
template <class T> void PlainInterface<T>::read_floats(float* to, void const* from, size_t n) const {
  if constexpr (std::same_as<T, Float16>)
    return kernels::halves_to_floats(to, static_cast<uint16_t const*>(from), n);
  run([](T x) { return convert_to_float(x); }, n, to, static_cast<T const*>(from));
}
template class PlainInterface<float>;
template class PlainInterface<int32_t>;
template class PlainInterface<Float16>;

// ---- Codes with a scale and an offset

template <class T> float ScaleOffsetInterface<T>::convert_to_float(T code) const {
  return encoding().decode(code);
}
template <class T> T ScaleOffsetInterface<T>::convert_from_float(float x) const {
  return encoding().template encode<T>(x);
}
template <class T> void ScaleOffsetInterface<T>::write_floats(void* to, float const* from, size_t n) const {
  // The encoding is fetched once and captured by value, so the loop does not fetch it again for
  // each element.
  run([e = encoding()](float x) { return e.template encode<T>(x); }, n, static_cast<T*>(to), from);
}
template <class T> void ScaleOffsetInterface<T>::read_floats(float* to, void const* from, size_t n) const {
  run([e = encoding()](T code) { return e.decode(code); }, n, to, static_cast<T const*>(from));
}
// Doubling drops the sign bit of the scale, so 0.0 and -0.0, which compare_eq_same_type treats as
// equal, also hash alike. For offset 1 and scale 1.0 the result is 0x10661 ^ 0x7F000000 =
// 0x7F010661.
template <class T> uint32_t ScaleOffsetInterface<T>::interface_hash() const {
  return uint32_t(offset) * 67169 ^ std::bit_cast<uint32_t>(scale) * 2;
}
// Offset, then scale: read_interface takes them back in this order.
template <class T> void ScaleOffsetInterface<T>::serialize(pelk::Serializer& s) const {
  if (!s.serialize_shared_obj(this)) return;
  s.serialize_uint32(offset);
  s.simple_serialize(scale);
}
// The cast is unchecked, so the caller must have compared the dynamic types first, as
// make_interface does.
template <class T> bool ScaleOffsetInterface<T>::compare_eq_same_type(Interface const* other) const {
  auto const& o = static_cast<ScaleOffsetInterface const&>(*other);
  return offset == o.offset && scale == o.scale;
}
template <class T> int ScaleOffsetInterface<T>::compare(ScaleOffsetInterface const& o) const {
  // The difference is taken in 64 bits and clamped, which keeps its sign: 2147483647 against -1
  // gives 2147483647 where 32 bits would wrap to a negative number.
  if (offset != o.offset) return kernels::saturate<int32_t>(int64_t(offset) - o.offset);
  return scale == o.scale ? 0 : scale < o.scale ? -1 : 1;
}
template class ScaleOffsetInterface<uint8_t>;
template class ScaleOffsetInterface<int8_t>;
template class ScaleOffsetInterface<uint16_t>;
template class ScaleOffsetInterface<int16_t>;
template class ScaleOffsetInterface<int32_t>;

// ---- Those of a graph

namespace pelk {

namespace {

// Calls f with the type of the codes, or returns the interface of a type without scale and offset.
template <class F> Interface const* for_type(DType t, F f) {
  // The zero handed to f carries only its type; its value is of no interest.
  switch (t) {
    case DType::QUint8:
      return f(uint8_t());
    case DType::QInt8:
      return f(int8_t());
    case DType::QUInt16:
      return f(uint16_t());
    case DType::QInt16:
      return f(int16_t());
    case DType::QInt32:
      return f(int32_t());
    case DType::Float32:
      return &plain_interface<PlainInterface<float>>;
    case DType::Int32:
      return &plain_interface<PlainInterface<int32_t>>;
    case DType::Float16:
      return &plain_interface<PlainInterface<Float16>>;
    // UNKNOWN and Multi end up here, as does a number that names no type.
    default:
      return &plain_interface<NullInterface>;
  }
}

}  // namespace

Interface const* make_interface(Graph& g, DType type, OutputDef const& d) {
  return for_type(type, [&]<class T>(T) -> Interface const* {
    ScaleOffsetInterface<T> const wanted(d);
    // The hash leaves out the code type, so uint8_t and int8_t encodings with equal numbers
    // collide. The typeid test in equal keeps them apart and must come before the unchecked cast
    // in compare_eq_same_type.
    uint32_t const hash = wanted.interface_hash();
    auto const equal = [&](Interface const& other) {
      return typeid(other) == typeid(wanted) && other.compare_eq_same_type(&wanted);
    };
    if (Interface const* const known = g.interfaces.find(hash, equal)) return known;
    // The object lives in the graph's crate, and callers receive a pointer they do not own.
    Interface const* const made = g.crate.emplace<ScaleOffsetInterface<T>>(wanted);
    g.interfaces.insert(hash, *made);
    return made;
  });
}

Interface const* read_interface(Deserializer& d, DType type) {
  return for_type(type, [&]<class T>(T) -> Interface const* {
    using I = ScaleOffsetInterface<T>;
    return d.deserialize_shared_obj<I>([&] {
      // The offset is read into a local first because C++ does not fix the order in which function
      // arguments are evaluated, and the scale follows it in the record.
      int32_t const offset = d.simple_deserialize();
      return d.graph->crate.emplace<I>(offset, d.deserialize_float());
    });
  });
}

}  // namespace pelk
