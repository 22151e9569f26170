// Stored graphs: a stream of 32-bit little-endian words. Persisted, don't change.
//
// Both sides keep the same tables: type names and shared objects are written once and then named by a number;
// tensors are numbered as they are written, and may be referred to before.
#pragma once
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <stdexcept>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "include/crate.h"
#include "include/minihash.h"

class Graph;
class Op;
class Tensor;
using OpPtr = std::unique_ptr<Op, pelk::DeleterWithDisable<Op>>;
using TensorPtr = std::unique_ptr<Tensor, pelk::DeleterWithDisable<Tensor>>;

namespace pelk {

class Allocator;
class Deserializer;

// What rebuilds an object of one class from its record.
using op_deserializer = OpPtr (*)(Deserializer&, Graph&);
using tensor_deserializer = TensorPtr (*)(Deserializer&, Graph&);

// What could not be written or read, null while all is well. Set by parts that cannot go on; whoever drives
// the writing or reading looks at it.
struct DeSerError {
  char const* error_text = nullptr;
  void fail(char const* text) {
    if (!error_text) error_text = text;
  }
};

class Serializer : public DeSerError {
 public:
  // Writes into the buffer while there is room, and counts on when there is none.
  Serializer(void* buffer, size_t bytes, Allocator* a = nullptr)
      : allocator(a), start_(static_cast<char*>(buffer)), room_(bytes) {}

  // One word.
  void simple_serialize(uint32_t word) {
    if (position_ + 4 <= room_) std::memcpy(start_ + position_, &word, 4);
    position_ += 4;
  }
  void simple_serialize(float x) { simple_serialize(std::bit_cast<uint32_t>(x)); }
  // One word for each value: its low 32 bits.
  template <class... W> void serialize_uint32(W... words) { (simple_serialize(uint32_t(words)), ...); }
  // Two words, the low one first.
  void serialize_uint64(uint64_t x) { serialize_uint32(x, x >> 32); }
  // The words, without their number.
  void serialize_uint32_arr(std::span<uint32_t const> words) {
    serialize_fwrite(words.data(), words.size_bytes(), false);
  }
  // The bytes; where `padded`, zeros follow up to a whole word.
  void serialize_fwrite(void const* data, size_t bytes, bool padded);
  // The length, then the padded bytes. Sets the error text where a word cannot hold the length.
  void serialize_buf_withlen(void const* data, size_t bytes);

  enum Kind { op, tensor };
  // The number of a type and, where it is new, its name: the given one, or else the mangled one. Ops and
  // tensors are numbered apart.
  void serialize_type(Kind, std::type_info const&, char const* name = nullptr);
  // The number of an object that several records share. True: it is new, and its body must follow now.
  bool serialize_shared_obj(void const*);

  // References to tensors, which may be written later.
  void write_refs(std::span<Tensor const* const>);
  void write_ref1(Tensor const* t) { write_refs({&t, 1}); }
  void add_written(Tensor const*);  // by the tensor's own record
  // Once, behind the last record. Sets the error text where a tensor was referred to but not written.
  void finish_refs();

  // All that was written or counted: the size that the buffer needs.
  size_t total_bytes() const { return position_; }
  // Whether the buffer was too small. Its contents are of no use then.
  bool overflowed() const { return position_ > room_; }

  Allocator* const allocator;  // knows where the blocks of tensors lie

 private:
  uint32_t new_forward_reference(uint32_t before);
  void write_resolved();

  char* const start_;
  size_t const room_;
  size_t position_ = 0;
  minObj::hashmap<std::type_info const*, uint32_t, false> types_[2];
  minObj::hashmap<void const*, uint32_t, false> shared_;
  // A tensor's number, or 0x80000000 | its newest forward reference.
  minObj::hashmap<Tensor const*, uint32_t, false> numbers_;
  std::vector<uint32_t> chain_;  // of a forward reference: the one before it of the same tensor
  uint32_t free_ = ~0u;          // the newest that is resolved, and through the same chain the others
  uint32_t written_ = 0;         // tensors
  uint32_t unresolved_ = 0;      // forward references
  struct resolved {
    uint32_t tensor, newest;
  };
  std::vector<resolved> resolved_;  // still to be written
};

// Only counts.
class NullSerializer : public Serializer {
 public:
  explicit NullSerializer(Allocator* a = nullptr) : Serializer(nullptr, 0, a) {}
};

// Reads what may come from anybody: every read is checked, and throws std::length_error("deserialize
// underflow") at the end of the data. Compare a count with remaining() before making room for it.
class Deserializer : public DeSerError {
 public:
  // The buffer is not copied; it must stay as long as the reader.
  Deserializer(void const* buffer, size_t bytes, Graph* g = nullptr)
      : graph(g), start_(static_cast<char const*>(buffer)), end_(start_ + bytes), position_(start_) {}

  uint32_t simple_deserialize() { return take<uint32_t>(past_end); }
  // The number of things that follow, each a word or more. Fewer than `least` is an underflow, too.
  uint32_t deserialize_count(uint32_t least) {
    uint32_t const n = simple_deserialize();
    if (n < least || n > remaining() / 4) throw std::length_error("deserialize underflow");
    return n;
  }
  float deserialize_float() { return std::bit_cast<float>(simple_deserialize()); }
  uint64_t deserialize_uint64() { return take<uint64_t>(past_end_64); }  // the low word first
  void deserialize_uint32_arr(std::span<uint32_t> words) {
    deserialize_fread(words.data(), words.size_bytes(), false);
  }
  // n words; where n is negative, their number stands in front of them.
  std::vector<uint32_t> deserialize_uint32_vec(int32_t n = -1);
  void deserialize_fread(void* to, size_t bytes, bool padded);
  // Passes over the bytes, and returns where they stand in the buffer.
  void const* skip(size_t bytes, bool padded);
  // Up to 4096 bytes that follow their length; valid as long as the data.
  std::string_view deserialize_str();
  size_t remaining() const { return end_ - position_; }  // bytes

  // The next record, made in the graph's crate, which owns it. Both throw std::runtime_error for a type that
  // is not registered. The record of an op may hold that of another, but no deeper.
  OpPtr deserialize_op(Graph&);
  TensorPtr deserialize_tensor(Graph&);

  // An object that several records share; `read` makes it from its body, which stands at its first place.
  // Throws std::runtime_error where the number names an object of another class.
  template <class T, class F> T const* deserialize_shared_obj(F read) {
    size_t const i = shared_index();
    if (!shared_[i].object) {
      T const* const object = read();
      shared_[i] = {object, &typeid(T)};
    }
    if (*shared_[i].type != typeid(T)) throw std::runtime_error("shared object of another type");
    return static_cast<T const*>(shared_[i].object);
  }

  // Fills the slots, some of them later: they must stay where they are until finish_refs. Throws
  // std::out_of_range for a reference that means no tensor.
  void read_refs(std::span<Tensor const*> slots);
  void read_ref1(Tensor const*& slot) { read_refs({&slot, 1}); }
  void add_read(Tensor const*);  // by the tensor's own constructor
  // A tensor that was already read. Throws where the reference points forward.
  Tensor const* read_known_ref();
  void finish_refs();  // once, behind the last record; throws where a slot is still empty

  Allocator* allocator = nullptr;  // once the memory plan is read
  Graph* graph;

 private:
  static char const past_end[], past_end_64[];
  [[noreturn]] void underflow(char const* message, size_t bytes) const;
  template <class T> T take(char const* message) {
    if (remaining() < sizeof(T)) underflow(message, sizeof(T));
    T x;
    std::memcpy(&x, position_, sizeof(T));
    position_ += sizeof(T);
    return x;
  }

  size_t shared_index();
  uint32_t read_index();
  void resolve(uint32_t tensor);

  char const* const start_;
  char const* const end_;
  char const* position_;
  int depth_ = 0;                              // of the op record that is being read
  std::vector<op_deserializer> op_factories_;  // by the number of the type
  std::vector<tensor_deserializer> tensor_factories_;
  struct shared {
    void const* object = nullptr;
    std::type_info const* type = nullptr;
  };
  std::vector<shared> shared_;
  std::vector<Tensor const*> tensors_;
  std::vector<std::array<Tensor const**, 2>> waiting_;  // by forward reference
};

// Makes a class known to all readers, by its type name or by a name that lives as long as the process. Not
// while a graph is read. An op type that comes again with another function throws
// std::runtime_error("duplicate op key"); a tensor type keeps its first one.
void deserialize_op_register(std::type_info const&, op_deserializer);
void deserialize_op_register(char const* name, op_deserializer);
void deserialize_tensor_register(std::type_info const&, tensor_deserializer);

}  // namespace pelk
