// What the stored elements of a tensor mean: how they turn into real numbers and back.
//
// Interfaces are never deleted. Those of plain types stand for the whole process; those with a scale and an
// offset live in a graph's crate, one for each pair, so that equal pointers mean equal encodings. Interfaces
// read from a stored graph are not shared in this way: compare them with `compare_equal`.
#pragma once
#include <concepts>
#include <typeinfo>

#include "include/dtype.h"
#include "include/output_def.h"
#include "kernels/lanes.h"

class Graph;
namespace pelk {
class Serializer;
class Deserializer;
}  // namespace pelk

class Interface {
 public:
  virtual uint32_t element_size() const = 0;
  // n elements at once; these are loops without calls.
  virtual void write_floats(void* to, float const* from, size_t n) const = 0;
  virtual void read_floats(float* to, void const* from, size_t n) const = 0;
  virtual void write_float(void* to, float value) const = 0;
  virtual float read_float(void const* from) const = 0;
  virtual float get_scale() const { return 1; }
  virtual float get_scale_recip() const { return 1; }
  virtual int32_t get_offset() const { return 0; }
  virtual uint32_t interface_hash() const { return 1; }
  virtual void serialize(pelk::Serializer&) const {}
  // `other` is of the same class.
  virtual bool compare_eq_same_type(Interface const* other) const = 0;

  bool compare_equal(Interface const& other) const {
    return this == &other || (typeid(*this) == typeid(other) && compare_eq_same_type(&other));
  }

 protected:
  ~Interface() = default;
};

// Of tensors without elements: reads zeros.
class NullInterface final : public Interface {
 public:
  uint32_t element_size() const override { return 0; }
  void write_floats(void*, float const*, size_t) const override {}
  void read_floats(float* to, void const*, size_t n) const override { std::fill_n(to, n, 0.0f); }
  void write_float(void*, float) const override {}
  float read_float(void const*) const override { return 0; }
  bool compare_eq_same_type(Interface const*) const override { return true; }
};

// The element is the number itself: float, int32_t, Float16.
template <class T> class PlainInterface final : public Interface {
 public:
  static float convert_to_float(T);
  static T convert_from_float(float);
  uint32_t element_size() const override { return sizeof(T); }
  void write_floats(void* to, float const* from, size_t n) const override;
  void read_floats(float* to, void const* from, size_t n) const override;
  void write_float(void* to, float x) const override { *static_cast<T*>(to) = convert_from_float(x); }
  float read_float(void const* from) const override { return convert_to_float(*static_cast<T const*>(from)); }
  bool compare_eq_same_type(Interface const*) const override { return true; }
};

// real = scale * (code - offset), for codes of type uint8_t, int8_t, uint16_t, int16_t, int32_t.
template <class T> class ScaleOffsetInterface final : public Interface {
 public:
  int32_t offset = 0;
  float scale = 1, scale_recip = 1;

  ScaleOffsetInterface() = default;
  ScaleOffsetInterface(int32_t zero, float step) : offset(zero), scale(step), scale_recip(1 / step) {}
  explicit ScaleOffsetInterface(OutputDef const& d) : ScaleOffsetInterface(d.zero_offset, d.stepsize) {}

  float convert_to_float(T) const;
  T convert_from_float(float) const;
  kernels::encoding encoding() const { return {scale, offset, scale_recip}; }

  uint32_t element_size() const override { return sizeof(T); }
  void write_floats(void* to, float const* from, size_t n) const override;
  void read_floats(float* to, void const* from, size_t n) const override;
  void write_float(void* to, float x) const override { *static_cast<T*>(to) = convert_from_float(x); }
  float read_float(void const* from) const override { return convert_to_float(*static_cast<T const*>(from)); }
  float get_scale() const override { return scale; }
  float get_scale_recip() const override { return scale_recip; }
  int32_t get_offset() const override { return offset; }
  uint32_t interface_hash() const override;
  void serialize(pelk::Serializer&) const override;  // a shared object: offset, then scale
  bool compare_eq_same_type(Interface const*) const override;
  int compare(ScaleOffsetInterface const&) const;  // offsets first
};

// The encoding of a tensor, in short.
struct DTypeScaleOff {
  DType dtype;
  float scale;
  int32_t offset;
  DTypeScaleOff(DType t, Interface const& i) : dtype(t), scale(i.get_scale()), offset(i.get_offset()) {}
  DTypeScaleOff(DType t, float s, int32_t o) : dtype(t), scale(s), offset(o) {}
};

namespace pelk {

// The one of a type without scale and offset.
template <class I> inline constexpr I plain_interface;

// The interface of an element type with the scale and offset of `d`; equal ones are one object per graph.
Interface const* make_interface(Graph&, DType, OutputDef const& d);
// Reads what `serialize` wrote for this type. Throws std::runtime_error where something else stands there.
Interface const* read_interface(Deserializer&, DType);

}  // namespace pelk
