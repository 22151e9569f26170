/*
 * Writes graphs into a buffer of 32-bit words and reads them back, with types, shared objects and
 * tensors replaced by numbers that both sides count up in the same order. A type's name follows
 * only its first number. Tensors may be referred to before they are stored: the writer hands out a
 * forward number, and once the tensor has been written, the next references are preceded by a
 * record that resolves it. Reader and writer therefore have to make matching calls in the same
 * sequence, ending with finish_refs on both sides.
 */
#include "include/serialize.h"

#include <string>
#include <unordered_map>

#include "include/log.h"
#include "include/op_registry.h"

namespace pelk {

namespace {

// Rounds up to a multiple of 4: 5 becomes 8, and 8 stays.
size_t whole_words(size_t bytes) { return (bytes + 3) & ~size_t(3); }

// How a record refers to a tensor: by its number, or by the number of a forward reference. In front of such a
// word may stand which forward references a tensor resolves: `resolves` | its number, then their numbers in
// units of 16 bits, two to a word. One unit is `last` | number; two are `two_units`, `last`, number.
// Persisted, don't change.
constexpr uint32_t forward = 0x80000000, resolves = 0x40000000, number_bits = 0x3FFFFFFF;
// The low 14 bits of a unit are left for the number, so one unit reaches up to 0x3FFF. With two
// units these 14 bits are the upper part and the second unit holds the lower 16, which covers all
// 30 bits.
constexpr uint16_t two_units = 0x8000, last = 0x4000;
// Ends a chain of forward numbers, and the list of free ones.
constexpr uint32_t none = ~0u;

}  // namespace

// ---- Writing

void Serializer::serialize_fwrite(void const* data, size_t bytes, bool padded) {
  // The position moves on even where nothing fits, so that after a run with too little room it
  // still tells how many bytes are needed.
  size_t const end = position_ + bytes, next = padded ? whole_words(end) : end;
  if (next <= room_ && bytes > 0) {
    std::memcpy(start_ + position_, data, bytes);
    std::memset(start_ + end, 0, next - end);
  }
  position_ = next;
}

void Serializer::serialize_buf_withlen(void const* data, size_t bytes) {
  // The length is that without padding; the reader rounds it up by itself.
  serialize_uint32(bytes);
  if (bytes) serialize_fwrite(data, bytes, true);
}

void Serializer::serialize_type(Kind kind, std::type_info const& type, char const* name) {
  auto const [slot, is_new] = types_[kind].try_emplace(&type);
  // Numbers count from 0 for each kind. The reader recognises a new type by a number that is not
  // below the count it has so far, and then expects the name.
  if (is_new) slot->value = types_[kind].size() - 1;
  simple_serialize(slot->value);
  if (!is_new) return;
  std::string_view const text = name ? name : type.name();
  serialize_buf_withlen(text.data(), text.size());
}

bool Serializer::serialize_shared_obj(void const* object) {
  auto const [slot, is_new] = shared_.try_emplace(object);
  // The new entry is already counted, so numbers start at 1. The caller has to write the object
  // itself where this returns true.
  if (is_new) slot->value = shared_.size();
  simple_serialize(slot->value);
  return is_new;
}

void Serializer::write_refs(std::span<Tensor const* const> tensors) {
  if (tensors.empty()) return;
  // Has to come before the first reference, as the reader looks for these records in front of such
  // a word. With no tensors they stay queued until a later call.
  write_resolved();
  for (Tensor const* const t : tensors) {
    if (!t) fail("reference to no tensor");
    auto const [slot, is_new] = numbers_.try_emplace(t);
    if (is_new || slot->value & forward) {
      // Each reference to a tensor not yet written gets a forward number of its own. The slot
      // keeps the newest, and `chain_` leads from each number to the one before it for the same
      // tensor, down to `none`.
      uint32_t const before = is_new ? none : slot->value & number_bits;
      uint32_t number = free_;
      // Numbers that were resolved are used again before new ones are made, so new ones are handed
      // out without gaps. The reader counts on that when it appends to `waiting_`.
      if (number == none)
        number = chain_.size(), chain_.push_back(before);
      else
        free_ = std::exchange(chain_[number], before);
      slot->value = forward | number;
      ++unresolved_;
    }
    simple_serialize(slot->value);
  }
}

void Serializer::add_written(Tensor const* t) {
  auto const [slot, is_new] = numbers_.try_emplace(t);
  ++written_;
  // Just queued here, with the head of its chain. The slot then loses the forward bit, and later
  // references use the final number, which starts at 1 because 0 ends the references.
  if (!is_new && slot->value & forward) resolved_.push_back({written_, slot->value & number_bits});
  slot->value = written_;
}

void Serializer::write_resolved() {
  for (auto const& [tensor, newest] : resolved_) {
    simple_serialize(resolves | tensor);
    uint32_t word = 0;
    bool half = false;  // of the word is full
    auto const put = [&](uint32_t unit) {
      word = word << 16 | unit;
      if (half) simple_serialize(word);
      half = !half;
    };
    for (uint32_t number = newest, next; number != none; number = next) {
      // Reads the rest of the chain before the same entry is linked into the free list.
      next = std::exchange(chain_[number], free_);
      free_ = number;
      --unresolved_;
      uint32_t const end = next == none ? last : 0;
      // The last number takes two units if it would start a word, which then comes out full. A
      // lone 5 becomes 0xC000 and 0x0005, so the word 0xC0000005. For 5 and then 3 the units are
      // 0x0005 and 0x4003, so the word 0x00054003.
      if (number >= last || (end && !half))
        put(two_units | end | number >> 16), put(number & 0xFFFF);
      else
        put(end | number);
    }
    // A large number that starts in the lower half leaves a word half full. The reader drops this
    // filler, since it stops at the unit marked `last`.
    if (half) put(0);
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
  // Checked before anything is added to the position, so that a huge length can't wrap around. The
  // padding is checked separately below, because the data may fit while its padding doesn't.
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
  // A negative argument means that the count stands in front of the words.
  if (n < 0) n = simple_deserialize();
  if (n <= 0) return {};
  void const* const words = skip(size_t(n) * 4, false);  // before there is room made for them
  std::vector<uint32_t> all(n);
  std::memcpy(all.data(), words, all.size() * 4);
  return all;
}

// The view points into the buffer and is valid no longer than that. The limit keeps out absurd
// lengths; 4096 itself is accepted.
std::string_view Deserializer::deserialize_str() {
  uint32_t const length = simple_deserialize();
  if (length > 4096) throw std::length_error("text too long");
  return {static_cast<char const*>(skip(length, true)), length};
}

size_t Deserializer::shared_index() {
  uint32_t const number = simple_deserialize();
  // Any other number makes a new entry, whose index is the last one. The caller then has to read
  // the object in.
  if (number >= 1 && number <= shared_.size()) return number - 1;
  shared_.emplace_back();
  return shared_.size() - 1;
}

uint32_t Deserializer::read_index() {
  uint32_t word;
  while (word = simple_deserialize(), word & resolves) resolve(word & number_bits);
  return word;
}

void Deserializer::resolve(uint32_t tensor) {
  // Number 0 wraps to the largest size_t here, so that at() throws for it as it does for a tensor
  // not read yet.
  Tensor const* const t = tensors_.at(size_t(tensor) - 1);
  uint32_t word = 0;
  bool half = false;  // of the word is still to be used
  auto const take_unit = [&] {
    if (!half) word = simple_deserialize();
    half = !half;
    return half ? word >> 16 : word & 0xFFFF;
  };
  // The mark stands in the first unit of a pair, and `unit` still holds that one after the second
  // has been taken.
  for (uint32_t unit = 0; !(unit & last);) {
    unit = take_unit();
    uint32_t const number = unit & two_units ? (unit & (last - 1)) << 16 | take_unit() : unit & (last - 1);
    auto& places = waiting_.at(number);
    if (!places[0]) throw std::out_of_range("no such forward reference");
    // Fills in the waiting slots and empties the entry, so that the number can be used again.
    for (Tensor const**& place : places)
      if (place) *std::exchange(place, nullptr) = t;
  }
}

// The addresses of slots that wait are kept, so their memory must not move or go away until the
// tensor is resolved.
void Deserializer::read_refs(std::span<Tensor const*> slots) {
  for (Tensor const*& slot : slots) {
    uint32_t const word = read_index(), number = word & number_bits;
    if (!(word & forward)) {
      slot = tensors_.at(size_t(number) - 1);
      continue;
    }
    if (number == waiting_.size()) waiting_.emplace_back();
    auto& places = waiting_.at(number);
    // The second place if the first is taken. One number can thus serve two slots, and a third is
    // refused.
    Tensor const**& place = places[places[0] != nullptr];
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

void deserialize_op_register(char const* name, op_deserializer read, bool) {
  // Registering the same function again does no harm, but another one under the same name throws.
  if (op_deserializers().try_emplace(name, read).first->second != read)
    throw std::runtime_error("duplicate op key");
}
void deserialize_op_register(std::type_info const& type, op_deserializer read, bool removable) {
  deserialize_op_register(type.name(), read, removable);
}
void deserialize_tensor_register(std::type_info const& type, tensor_deserializer read) {
  tensor_deserializers().try_emplace(type.name(), read);
}

OpPtr Deserializer::deserialize_op(Graph& g) {
  uint32_t const type = simple_deserialize();
  // A new type brings its name along. Its function is appended, and the std::min below picks that
  // last entry even if the number is larger than its index.
  if (type >= op_factories_.size()) {
    std::string_view const name = deserialize_str();
    auto const known = op_deserializers().find(name);
    if (known == op_deserializers().end()) {
      log_line("tarsine/src/serialize:102:Op deserialization failed: op [[%s]] not found\n",
               std::string(name).c_str());
      throw std::runtime_error("Op deserialization failed");
    }
    op_factories_.push_back(known->second);
  }
  // An op may contain the one that it starts in the background, but that contains no other.
  if (depth_ == 2) throw std::runtime_error("ops within ops");
  ++depth_;
  OpPtr op = op_factories_[std::min<size_t>(type, op_factories_.size() - 1)](*this, g);
  --depth_;
  return op;
}

TensorPtr Deserializer::deserialize_tensor(Op const* owner, Graph& g) {
  uint32_t const type = simple_deserialize();
  if (type >= tensor_factories_.size()) {
    auto const known = tensor_deserializers().find(deserialize_str());
    if (known == tensor_deserializers().end()) throw std::runtime_error("tensor deserialization failed");
    tensor_factories_.push_back(known->second);
  }
  simple_deserialize();  // the tensor-info word, which the type implies
  return tensor_factories_[std::min<size_t>(type, tensor_factories_.size() - 1)](owner, *this, g);
}

}  // namespace pelk
