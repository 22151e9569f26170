// What anybody may send: stored networks that were damaged, and what happens to them here. The same input
// comes out of the same seed everywhere.
#pragma once
#include "tests/support/client.h"

namespace test {

class Random {  // splitmix64
 public:
  explicit Random(uint64_t seed) : state_(seed) {}
  uint64_t bits() {
    uint64_t x = state_ += 0x9E3779B97F4A7C15;
    x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
    x = (x ^ x >> 27) * 0x94D049BB133111EB;
    return x ^ x >> 31;
  }
  size_t below(size_t n) { return n ? bits() % n : 0; }
  bool one_in(size_t n) { return below(n) == 0; }
  template <class List> auto const& of(List const& all) { return all[below(std::size(all))]; }

  // A count, a size or a number that means trouble.
  uint32_t word() {
    static constexpr uint32_t known[] = {0,      1,       2,       3,          4,          8,          255,
                                         0xFFFF, 0x10000, 1 << 24, 0x40000000, 0x7FFFFFFF, 0x80000000, ~0u};
    return one_in(4) ? uint32_t(bits()) : of(known) + uint32_t(one_in(8));
  }

 private:
  uint64_t state_;
};

// Damages a stream of words in one to four places. `other` may lend a part of itself.
inline Bytes damaged(Bytes b, Bytes const& other, Random& r) {
  for (size_t n = 1 + r.below(4); n > 0 && b.size() >= 8; --n) {
    size_t const at = r.below(b.size() / 4) * 4, from = r.below(b.size() / 4) * 4;
    size_t const length = std::min(4 * (1 + r.below(16)), b.size() - std::max(at, from));
    auto const put = [&](uint32_t x) { std::memcpy(&b[at], &x, 4); };
    uint32_t old;
    std::memcpy(&old, &b[at], 4);
    switch (r.below(9)) {
      case 0:
        b[r.below(b.size())] ^= std::byte(1 << r.below(8));
        break;
      case 1:
        put(r.word());
        break;
      case 2:
        put(old + uint32_t(r.below(9)) - 4);
        break;
      case 3:
        std::memmove(&b[at], &b[from], length);
        break;
      case 4:
        for (size_t i = 0; i < length; ++i) std::swap(b[at + i], b[from + i]);
        break;
      case 5:
        if (size_t const there = r.below(other.size() / 4) * 4; there + length <= other.size())
          std::copy_n(&other[there], length, &b[at]);
        break;
      case 6:
        b.erase(b.begin() + at, b.begin() + at + length);
        break;
      case 7:
        b.insert(b.begin() + at, length, std::byte(0));
        break;
      default:
        if (r.one_in(8)) b.resize(r.below(b.size()));
    }
  }
  return b;
}

// One run, with buffers as the graph asks for them. Of a large tensor they only hold a part: that must be
// refused.
inline void run_once(Graph& g) {
  constexpr size_t most = 1 << 20;
  std::vector<Bytes> buffers;
  std::vector<tarsine_nn_tensordef> defs[2];
  for (bool const input : {true, false})
    for (int i = 0; Tensor const* const t = g.get_input_output_tensor(i, input); ++i) {
      buffers.emplace_back(std::min(most, t->total_storage_bytes()), std::byte(i + 1));
      uint32_t const bytes = buffers.back().size();
      defs[!input].push_back({0, 0, 0, 0, buffers.back().data(), bytes, bytes, 0});
    }
  g.execute(defs[0], defs[1]);
}

// Reads a network and, if that succeeds, runs it. Whether it could be read.
inline bool try_network(std::span<std::byte const> network) {
  uint32_t const id = graph_registry_deserialize(network.data(), network.size(), 1);
  std::shared_ptr<Graph> const g = graph_registry_find_graph(id);
  bool const readable = g && g->get_status() == 0;
  if (readable) run_once(*g);
  graph_registry_remove(id);
  return readable;
}

}  // namespace test
