// The control records of ops that move blocks of tensors, which say what moves.
//
// Records name the blocks of a tensor by their places in its table. One word is one block; `several` | the
// first place, then a number, are several in a row; `end_of_places` follows. Persisted, don't change.
#pragma once
#include <span>
#include <vector>

#include "include/dma.h"
#include "include/tensor_classes.h"

namespace pelk {

constexpr uint32_t several = 1u << 31, end_of_places = 0x7FFFFFFF;

// Appends some places, which ascend, and the end.
void write_places(std::vector<uint32_t>& record, std::span<uint32_t const> places);

// Goes through a record that may come from anybody. Behind its end there are zeros.
class RecordReader {
 public:
  explicit RecordReader(std::span<uint32_t const> words) : words_(words) {}

  uint32_t next() {
    size_t const at = position_++;
    return at < words_.size() ? words_[at] : 0;
  }

  // Reads the places of `count` blocks in a table of `length`, and their end. f(first, n) takes those in a
  // row. False where the words are something else, or f is.
  template <class F> bool read_places(uint32_t count, size_t length, F f) {
    while (count > 0) {
      uint32_t const word = next(), first = word & ~several, n = word & several ? next() : 1;
      if (past_end() || n == 0 || n > count || size_t(first) + n > length || !f(first, n)) return false;
      count -= n;
    }
    return next() == end_of_places;
  }

  std::span<uint32_t const> words() const { return words_; }
  size_t position() const { return position_; }
  bool past_end() const { return position_ > words_.size(); }

 private:
  std::span<uint32_t const> words_;
  size_t position_ = 0;
};

// Queues copies of n blocks, from(i) to to(i). Those that follow each other at both ends go in one piece.
// False where a block is missing.
template <class To, class From>
bool copy_blocks(DMA_Manager& dma, uint32_t n, size_t bytes, uint32_t flags, To to, From from) {
  for (uint32_t i = 0; i < n;) {
    char* const dst = to(i);
    char const* const src = from(i);
    if (!dst || dst == absent_block || !src || src == absent_block) return false;
    size_t together = bytes;
    for (++i; i < n && to(i) == dst + together && from(i) == src + together; ++i) together += bytes;
    dma.do_memcpy(dst, src, together, flags);
  }
  return true;
}

// The block table of a tensor; a flat one has one block.
struct BlockTable {
  explicit BlockTable(Tensor const&);  // which must be a LayoutTensor
  BlockTable() = default;
  char* address(uint32_t place) const { return static_cast<char*>(blocks[place]); }

  std::span<void*> blocks;
  size_t block_bytes = 0;
};

}  // namespace pelk
