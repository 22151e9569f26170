// Bytes as a source of decisions, and damage that such decisions do to a stream of words.
#pragma once
#include <algorithm>
#include <random>
#include <span>

#include "examples/remote_client.h"

namespace fuzz {

using Input = std::span<std::byte const>;

inline Bytes noise(uint32_t seed, size_t size) {
  std::mt19937 random(seed);
  Bytes all(size);
  for (std::byte& b : all) b = std::byte(random());
  return all;
}

// Each decision uses up a byte or a few, so a small change of the input is a small change of what happens.
// Behind the end everything is 0, and nothing rare happens.
class Choices {
 public:
  explicit Choices(Input bytes) : left_(bytes) {}

  Input take(size_t n) {
    Input const taken = left_.first(std::min(n, left_.size()));
    left_ = left_.subspan(taken.size());
    return taken;
  }
  uint32_t number(size_t bytes = 4) {
    uint32_t x = 0;
    std::ranges::copy(take(bytes), reinterpret_cast<std::byte*>(&x));
    return x;
  }
  uint32_t below(size_t n) { return number(n <= 256 ? 1 : 4) % n; }
  bool one_in(size_t n) { return below(n) == n - 1; }
  template <class List> auto const& of(List const& all) { return all[below(std::size(all))]; }

  // A count, a size or a number that means trouble.
  uint32_t trouble() {
    static constexpr uint32_t known[] = {0,      1,       2,       3,          4,          8,          255,
                                         0xFFFF, 0x10000, 1 << 24, 0x40000000, 0x7FFFFFFF, 0x80000000, ~0u};
    if (one_in(4)) return number();
    uint32_t const x = of(known);
    return x + one_in(8);
  }
  uint32_t mostly(uint32_t usual) { return one_in(32) ? trouble() : usual; }

 private:
  Input left_;
};

// Damages a stream of words in one to four places.
inline Bytes damaged(Bytes b, uint32_t seed) {
  Bytes const decisions = noise(seed, 96);
  Choices c(decisions);
  for (size_t n = 1 + c.below(4); n > 0 && b.size() >= 8; --n) {
    size_t const at = c.below(b.size() / 4) * 4, from = c.below(b.size() / 4) * 4;
    size_t const length = std::min<size_t>(4 + 4 * c.below(16), b.size() - std::max(at, from));
    uint32_t const old = record_of<uint32_t>(b, at / 4);
    auto const put = [&](uint32_t x) { std::memcpy(&b[at], &x, 4); };
    enum { flip, replace, nudge, repeat, swap, drop, insert, cut };
    switch (c.one_in(64) ? uint32_t(cut) : c.below(cut)) {
      case flip:
        put(old ^ 1u << c.below(32));
        break;
      case replace:
        put(c.trouble());
        break;
      case nudge:
        put(old + c.below(9) - 4);
        break;
      case repeat:
        std::memmove(&b[at], &b[from], length);
        break;
      case swap:
        for (size_t i = 0; i < length; ++i) std::swap(b[at + i], b[from + i]);
        break;
      case drop:
        b.erase(b.begin() + at, b.begin() + at + length);
        break;
      case insert:
        b.insert(b.begin() + at, length, std::byte(0));
        break;
      case cut:
        b.resize(c.below(b.size()));
    }
  }
  return b;
}

}  // namespace fuzz
