// Images in any layout, filled with random bytes, for tests that compare a fast function with a plain loop.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <random>
#include <vector>

#include "kernels/blocks.h"

namespace test {

using kernels::coords;
using kernels::each_coords;
using kernels::layout;

inline std::mt19937 random_number(1);
inline uint32_t up_to(uint32_t n) { return random_number() % (n + 1); }

// What a file may hold in place of a number: often an extreme, or a small one.
inline int32_t anything() {
  uint32_t const x = random_number() >> up_to(31);
  return int32_t(up_to(2) ? x : INT32_MAX + up_to(1));
}

// Each block is allocated by itself and as long as its elements, so the address sanitizer sees every
// over-read.
struct image {
  std::vector<void*> blocks;
  kernels::view elements;

  // Flat without `order`; `front` is the padding before the first element.
  image(layout const* order, uint32_t bytes, coords size, coords front = {}) {
    coords padded = size;
    for (int i = 0; order && i < 4; ++i) {
      uint32_t const extent = 1u << order->bits[i];
      padded[i] = (size[i] + front[i] + extent - 1) / extent * extent;
    }
    size_t const total = size_t(padded[0]) * padded[1] * padded[2] * padded[3] * bytes;
    block_bytes_ = order ? kernels::crouton_bytes : total;
    blocks.resize(order ? std::max<size_t>(total / block_bytes_, 1) : 1);
    for (void*& block : blocks) block = operator new(block_bytes_, alignment);
    each_byte([](char& byte) { byte = char(random_number()); });
    elements = order ? kernels::blocked(blocks.data(), *order, size, padded, front)
                     : kernels::flat(blocks.data(), bytes, size);
  }
  image(image const&) = delete;
  ~image() {
    for (void* block : blocks) operator delete(block, alignment);
  }

  // f(byte) for all of them, also those of padding.
  void each_byte(auto f) {
    for (void* block : blocks)
      for (size_t i = 0; i < block_bytes_; ++i) f(static_cast<char*>(block)[i]);
  }
  std::vector<char> contents() const {
    std::vector<char> all(blocks.size() * block_bytes_);
    for (size_t i = 0; i < blocks.size(); ++i)
      std::copy_n(static_cast<char*>(blocks[i]), block_bytes_, all.data() + i * block_bytes_);
    return all;
  }

 private:
  static constexpr std::align_val_t alignment{128};
  size_t block_bytes_;
};

// In a random layout for elements of this size, with random padding.
inline std::unique_ptr<image> any_image(uint32_t bytes, coords size) {
  using namespace kernels;
  std::vector<layout const*> of = {nullptr, &tall_8, &wide_8, &tall_2x2, &wide_2x2, &tall_4x1};
  if (bytes == 2) of = {nullptr, &tall_16};
  if (bytes == 4) of = {nullptr, &tall_32, &wide_32};
  layout const* const order = of[up_to(of.size() - 1)];
  coords const front = order ? coords{up_to(1), up_to(9), up_to(9), up_to(1) * 5} : coords{};
  return std::make_unique<image>(order, bytes, size, front);
}

// fast() must write plain(c) to every c of `to`, which lies in `out`, and nothing else.
template <class T, class Fast, class Plain>
void expect_same(image& out, kernels::view const& to, Fast fast, Plain plain) {
  std::vector<char> const before = out.contents();
  fast();
  std::vector<char> const result = out.contents();
  out.each_byte([next = before.begin()](char& byte) mutable { byte = *next++; });
  each_coords(to.size, [&](coords c) { *to.at<T>(c) = plain(c); });
  ASSERT_TRUE(out.contents() == result);
}

}  // namespace test
