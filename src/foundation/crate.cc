#include "include/crate.h"

#include <cstring>
#include <functional>

namespace pelk {

namespace {

constexpr size_t smallest_chunk = 512 << 10;

// What stands in an entry while there is no destructor to call. All may be called.
void without_destructor(void*) {}
void being_erased(void*) {}

}  // namespace

// Records lie one behind the other from the start of the memory; their entries grow towards them from its
// end. An entry without function belongs to a record that is gone.
struct Crate::chunk {
  size_t const size;
  size_t used = 0;
  uint32_t count = 0;
  std::unique_ptr<std::byte[]> const memory;

  explicit chunk(size_t n) : size((n + 7) & ~size_t(7)), memory(new std::byte[size]) {}

  entry& operator[](uint32_t i) const {
    return reinterpret_cast<entry*>(memory.get() + size)[-1 - int64_t(i)];
  }
  void* address(uint32_t i) const { return memory.get() + (*this)[i].offset; }
  size_t room() const { return size - used - count * sizeof(entry); }

  // The entry of the record that begins at p; null where none does.
  entry* find(void const* p) const {
    std::byte const* const b = static_cast<std::byte const*>(p);
    if (std::less<>()(b, memory.get()) || !std::less<>()(b, memory.get() + used)) return nullptr;
    std::span const entries(&(*this)[0] + 1 - count, count);  // the newest first
    size_t const offset = b - memory.get();
    auto const at = std::ranges::lower_bound(entries, offset, std::greater<>(), &entry::offset);
    return at != entries.end() && at->offset == offset ? &*at : nullptr;
  }
};

Crate::Crate() = default;
Crate::~Crate() { clear(); }

Crate::recposn Crate::add_record_slot(size_t size, size_t alignment) {
  size = std::max<size_t>(size, 1);
  alignment = std::max<size_t>(alignment, 4);
  size_t const need = alignment - 1 + size + sizeof(entry);
  if (std::max(size, need) > UINT32_MAX - 7) throw std::length_error("too large for a crate");

  if (chunks_.empty() || chunks_.back()->room() < need) {
    if (!free_.empty() && free_.back()->size >= need) {
      chunks_.push_back(std::move(free_.back()));
      free_.pop_back();
    } else {
      free_.reserve(free_.size() + chunks_.size() + 1);  // clear() must not fail for lack of memory
      chunks_.push_back(std::make_unique<chunk>(std::max(need, smallest_chunk)));
    }
  }
  chunk& c = *chunks_.back();
  uintptr_t const start = reinterpret_cast<uintptr_t>(c.memory.get());
  size_t const offset = ((start + c.used + alignment - 1) & -alignment) - start;
  c.used = offset + size;
  c[c.count] = {uint32_t(offset), without_destructor};
  return {&c, c.address(c.count), c.count++};
}

void Crate::install_dtor(recposn const& at, void (*destroy)(void*)) {
  (*at.in)[at.index].destroy = destroy;
  ++objects_;
}

void Crate::recover_ctor_throw(recposn const& at) {
  chunk& c = *at.in;
  c[at.index].destroy = nullptr;
  if (at.index + 1 == c.count) {
    c.used = c[at.index].offset;
    c.count = at.index;
  }
}

void* Crate::bytes(size_t n, size_t alignment) {
  void* const p = add_record_slot(n, alignment).record;
  ++objects_;
  return std::memset(p, 0, n);
}

void Crate::erase(void* p) {
  if (!p || clearing_ || chunks_.empty()) return;
  entry* e = nullptr;
  for (size_t i = chunks_.size(); i-- > 0 && !e;) e = chunks_[i]->find(p);
  if (!e || !e->destroy) throw std::runtime_error("bad Crate::erase");
  if (e->destroy == being_erased) return;
  std::exchange(e->destroy, being_erased)(p);
  e->destroy = nullptr;
  --objects_;
  // The destructor may have erased others and so moved the chunks.
  auto const in =
      std::ranges::find_if(chunks_, [&](auto const& c) { return c->count && e == &(*c)[c->count - 1]; });
  if (in == chunks_.end()) return;
  chunk& c = **in;
  for (uint32_t i = 0; i < c.count; ++i)
    if (c[i].destroy) return;
  c.used = c.count = 0;
  free_.push_back(std::move(*in));
  chunks_.erase(in);
}

void Crate::clear() {
  if (clearing_) throw std::runtime_error("Crate::clear reenters!");
  clearing_ = true;
  while (!chunks_.empty()) {
    chunk& c = *chunks_.back();
    if (c.count > 0) {
      uint32_t const newest = --c.count;
      if (auto const destroy = c[newest].destroy) destroy(c.address(newest));
    } else {
      c.used = 0;
      free_.push_back(std::move(chunks_.back()));
      chunks_.pop_back();
    }
  }
  objects_ = 0;
  clearing_ = false;
}

std::vector<std::span<std::byte const>> Crate::chunks() const {
  std::vector<std::span<std::byte const>> all;
  for (auto const& c : chunks_) all.emplace_back(c->memory.get(), c->used);
  return all;
}

}  // namespace pelk
