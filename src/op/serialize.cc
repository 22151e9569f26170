#include "include/serialize.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>

#include "include/log.h"
#include "include/op_registry.h"

namespace pelk {

namespace {

size_t whole_words(size_t bytes) { return (bytes + 3) & ~size_t(3); }

// A record refers to a tensor by its number, counted from 1, or by `forward` | the number of a forward
// reference. In front of such a word may stand which forward references a tensor resolves: `resolves` | its
// number, then the list of theirs. Persisted, don't change.
constexpr uint32_t forward = 0x80000000, resolves = 0x40000000, number_bits = 0x3FFFFFFF;
constexpr uint32_t no_reference = ~0u;

// That list is made of units of 16 bits, two to a word, the high half first. A number takes one unit or two;
// the first has these flags. Persisted, don't change.
constexpr uint32_t two_units = 0x8000, last_number = 0x4000, unit_bits = 0x3FFF;

class NumberListWriter {
 public:
  explicit NumberListWriter(Serializer& s) : s_(s) {}

  void write(uint32_t number, bool last) {
    uint32_t const end = last ? last_number : 0;
    if (number > unit_bits || (last && !half_full_)) {
      put(two_units | end | number >> 16);
      put(number & 0xFFFF);
    } else {
      put(end | number);
    }
    if (last && half_full_) put(0);
  }

 private:
  void put(uint32_t unit) {
    word_ = word_ << 16 | unit;
    if (half_full_) s_.simple_serialize(word_);
    half_full_ = !half_full_;
  }

  Serializer& s_;
  uint32_t word_ = 0;
  bool half_full_ = false;
};

class NumberListReader {
 public:
  explicit NumberListReader(Deserializer& d) : d_(d) {}

  bool done() const { return done_; }
  uint32_t read() {
    uint32_t const unit = take();
    done_ = unit & last_number;
    return unit & two_units ? (unit & unit_bits) << 16 | take() : unit & unit_bits;
  }

 private:
  uint32_t take() {
    if (!half_left_) word_ = d_.simple_deserialize();
    half_left_ = !half_left_;
    return half_left_ ? word_ >> 16 : word_ & 0xFFFF;
  }

  Deserializer& d_;
  uint32_t word_ = 0;
  bool half_left_ = false, done_ = false;
};

}  // namespace

// ---- Writing

void Serializer::serialize_fwrite(void const* data, size_t bytes, bool padded) {
  size_t const end = position_ + bytes, next = padded ? whole_words(end) : end;
  if (next <= room_) {
    std::copy_n(static_cast<char const*>(data), bytes, start_ + position_);
    std::fill(start_ + end, start_ + next, 0);
  }
  position_ = next;
}

void Serializer::serialize_buf_withlen(void const* data, size_t bytes) {
  if (bytes > UINT32_MAX) return fail("too many bytes in one piece");
  serialize_uint32(bytes);
  if (bytes) serialize_fwrite(data, bytes, true);
}

void Serializer::serialize_type(Kind kind, std::type_info const& type, char const* name) {
  auto const [slot, is_new] = types_[kind].try_emplace(&type);
  if (is_new) slot->value = types_[kind].size() - 1;
  simple_serialize(slot->value);
  if (!is_new) return;
  std::string_view const text = name ? name : type.name();
  serialize_buf_withlen(text.data(), text.size());
}

bool Serializer::serialize_shared_obj(void const* object) {
  auto const [slot, is_new] = shared_.try_emplace(object);
  if (is_new) slot->value = shared_.size();
  simple_serialize(slot->value);
  return is_new;
}

void Serializer::write_refs(std::span<Tensor const* const> tensors) {
  if (tensors.empty()) return;
  write_resolved();
  for (Tensor const* const t : tensors) {
    if (!t) fail("reference to no tensor");
    auto const [slot, is_new] = numbers_.try_emplace(t);
    if (is_new || slot->value & forward) {
      slot->value = forward | new_forward_reference(is_new ? no_reference : slot->value & number_bits);
    }
    simple_serialize(slot->value);
  }
}

// Numbers that are resolved serve again, so that they stay small.
uint32_t Serializer::new_forward_reference(uint32_t before) {
  ++unresolved_;
  if (free_ == no_reference) {
    chain_.push_back(before);
    return chain_.size() - 1;
  }
  uint32_t const number = free_;
  free_ = std::exchange(chain_[number], before);
  return number;
}

void Serializer::add_written(Tensor const* t) {
  auto const [slot, is_new] = numbers_.try_emplace(t);
  ++written_;
  if (!is_new && slot->value & forward) resolved_.push_back({written_, slot->value & number_bits});
  slot->value = written_;
}

void Serializer::write_resolved() {
  for (auto const& [tensor, newest] : resolved_) {
    simple_serialize(resolves | tensor);
    NumberListWriter list(*this);
    for (uint32_t number = newest; number != no_reference;) {
      uint32_t const before = std::exchange(chain_[number], free_);
      list.write(number, before == no_reference);
      free_ = number;
      --unresolved_;
      number = before;
    }
  }
  resolved_.clear();
}

void Serializer::finish_refs() {
  write_resolved();
  simple_serialize(0u);
  if (unresolved_) fail("reference to a tensor that is not stored");
}

// ---- Reading

char const Deserializer::past_end[] =
    "tarsine/include/serialize:662:deserialize error: data pos %p overbounds buffer end %p\n";
char const Deserializer::past_end_64[] =
    "tarsine/include/serialize:779:deserialize 64-bits error: data pos %p overbounds buffer end %p\n";

void Deserializer::underflow(char const* message, size_t bytes) const {
  log_line(message, reinterpret_cast<void*>(uintptr_t(position_) + bytes), static_cast<void const*>(end_));
  throw std::length_error("deserialize underflow");
}

void const* Deserializer::skip(size_t bytes, bool padded) {
  size_t const left = remaining();
  if (bytes > left) {
    log_line("tarsine/src/serialize:447:deserialize data error: %zu bytes not read, no buffer remain\n",
             bytes - left);
    throw std::length_error("deserialize underflow");
  }
  size_t const at = position_ - start_, next = padded ? whole_words(at + bytes) : at + bytes;
  if (next - at > left)
    underflow("tarsine/src/serialize:454:deserialize data error: data pos %p overbounds buffer end %p\n",
              next - at);
  return std::exchange(position_, start_ + next);
}

void Deserializer::deserialize_fread(void* to, size_t bytes, bool padded) {
  void const* const from = skip(bytes, padded);
  if (bytes) std::memcpy(to, from, bytes);
}

std::vector<uint32_t> Deserializer::deserialize_uint32_vec(int32_t n) {
  if (n < 0) n = simple_deserialize();
  if (n <= 0) return {};
  void const* const words = skip(size_t(n) * 4, false);  // before there is room made for them
  std::vector<uint32_t> all(n);
  std::memcpy(all.data(), words, all.size() * 4);
  return all;
}

std::string_view Deserializer::deserialize_str() {
  uint32_t const length = simple_deserialize();
  constexpr uint32_t longest = 4096;
  if (length > longest) throw std::length_error("text too long");
  return {static_cast<char const*>(skip(length, true)), length};
}

size_t Deserializer::shared_index() {
  uint32_t const number = simple_deserialize();
  if (number >= 1 && number <= shared_.size()) return number - 1;
  shared_.emplace_back();
  return shared_.size() - 1;
}

// The next reference, after what is resolved in front of it.
uint32_t Deserializer::read_index() {
  for (;;) {
    uint32_t const word = simple_deserialize();
    if (!(word & resolves)) return word;
    resolve(word & number_bits);
  }
}

void Deserializer::resolve(uint32_t tensor) {
  Tensor const* const t = tensors_.at(size_t(tensor) - 1);
  for (NumberListReader list(*this); !list.done();) {
    auto& places = waiting_.at(list.read());
    if (!places[0]) throw std::out_of_range("no such forward reference");
    for (Tensor const**& place : places)
      if (place) *std::exchange(place, nullptr) = t;
  }
}

void Deserializer::read_refs(std::span<Tensor const*> slots) {
  for (Tensor const*& slot : slots) {
    uint32_t const word = read_index(), number = word & number_bits;
    if (!(word & forward)) {
      slot = tensors_.at(size_t(number) - 1);
      continue;
    }
    if (number == waiting_.size()) waiting_.emplace_back();
    auto& places = waiting_.at(number);
    Tensor const**& place = places[0] ? places[1] : places[0];
    if (place) throw std::out_of_range("forward reference used too often");
    slot = nullptr;
    place = &slot;
  }
}

void Deserializer::add_read(Tensor const* t) { tensors_.push_back(t); }

Tensor const* Deserializer::read_known_ref() {
  uint32_t const word = read_index();
  if (word & forward) throw std::out_of_range("reference to a later tensor");
  return tensors_.at(size_t(word) - 1);
}

void Deserializer::finish_refs() {
  if (read_index() != 0) throw std::out_of_range("references do not end");
  for (auto const& places : waiting_)
    if (places[0]) throw std::out_of_range("reference to a tensor that is not stored");
}

// ---- Types

namespace {

// By type name. The names live as long as the process.
auto& op_deserializers() {
  static auto& all = *new std::unordered_map<std::string_view, op_deserializer>{
      {"Const", read_op<ConstWrapperOp>}, {"Shape", read_op<ShapeWrapperOp>}};
  return all;
}
auto& tensor_deserializers() {
  static auto& all = *new std::unordered_map<std::string_view, tensor_deserializer>;
  return all;
}

}  // namespace

void deserialize_op_register(char const* name, op_deserializer read) {
  if (op_deserializers().try_emplace(name, read).first->second != read)
    throw std::runtime_error("duplicate op key");
}
void deserialize_op_register(std::type_info const& type, op_deserializer read) {
  deserialize_op_register(type.name(), read);
}
void deserialize_tensor_register(std::type_info const& type, tensor_deserializer read) {
  tensor_deserializers().try_emplace(type.name(), read);
}

// Any number beyond the known types announces a new one, whose name follows.
OpPtr Deserializer::deserialize_op(Graph& g) {
  size_t type = simple_deserialize();
  if (type >= op_factories_.size()) {
    std::string_view const name = deserialize_str();
    auto const known = op_deserializers().find(name);
    if (known == op_deserializers().end()) {
      log_line("tarsine/src/serialize:102:Op deserialization failed: op [[%s]] not found\n",
               std::string(name).c_str());
      throw std::runtime_error("Op deserialization failed");
    }
    type = op_factories_.size();
    op_factories_.push_back(known->second);
  }
  // An op may contain the one that it starts in the background, but that contains no other.
  if (depth_ == 2) throw std::runtime_error("ops within ops");
  ++depth_;
  OpPtr op = op_factories_[type](*this, g);
  --depth_;
  return op;
}

TensorPtr Deserializer::deserialize_tensor(Graph& g) {
  size_t type = simple_deserialize();
  if (type >= tensor_factories_.size()) {
    auto const known = tensor_deserializers().find(deserialize_str());
    if (known == tensor_deserializers().end()) throw std::runtime_error("tensor deserialization failed");
    type = tensor_factories_.size();
    tensor_factories_.push_back(known->second);
  }
  simple_deserialize();  // the tensor-info word, which the type implies
  return tensor_factories_[type](*this, g);
}

}  // namespace pelk
