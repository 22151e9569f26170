// The weights of 32 by 32 channels of which only the diagonal counts.
#pragma once
#include "kernels/vectors.h"

namespace kernels {

class diagonal_weights {
 public:
  using words = vec<uint32_t>;
  static constexpr uint32_t parts = 128 / register_bytes;  // registers for a word of each channel

  // From the stream of a convolution, whose chunks have so many groups of four input channels.
  diagonal_weights(int8_t const* stream, uint32_t quads) : chunk_(stream), quads_(quads) {
    for (int i = 0; i < per_register<int32_t>; ++i) byte_[i] = i % 4 * 8;
    for (uint32_t g = 0; g < groups; ++g)
      for (uint32_t i = 0; i < per_register<int32_t>; ++i) own_[g][i] = i / 4 == g ? 255u << i % 4 * 8 : 0;
  }

  // The diagonal of the next chunk: each channel's weight, in the lowest byte of its word.
  void next(words (&weights)[parts]) {
    words diagonal[parts] = {};
    unrolled<8 * parts>([&](auto i) {
      constexpr uint32_t quad = i / parts, part = i % parts;
      if (quad >= quads_) return;
      words const some = load<words>(chunk_ + i * register_bytes);
      if constexpr (part == quad / groups) {
        diagonal[part] |= some & own_[quad % groups];
        others_ |= some & ~own_[quad % groups];
      } else {
        others_ |= some;
      }
    });
    chunk_ += quads_ * 128;
    for (uint32_t part = 0; part < parts; ++part) weights[part] = diagonal[part] >> byte_;
  }
  // Whether all that `next` has left out was 0.
  bool are_all() const { return !any(vec<int32_t>(others_)); }

 private:
  static constexpr uint32_t groups = register_bytes / 16;  // of 16 bytes in a register

  int8_t const* chunk_;
  uint32_t const quads_;
  words own_[groups], byte_, others_ = {};  // where the diagonal lies in the words of a group, and in all
};

}  // namespace kernels
