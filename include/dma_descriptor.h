// The words that the DMA engine reads, field by field, and copies for those who keep descriptors of their
// own. The layouts are the hardware's. Whoever only wants to copy takes include/dma.h.
#pragma once
#include <cstdint>

#include "platform/user_dma.h"

namespace pelk {

// Addresses and the 16-bit fields are plain members of these.
using PortableDMA = user_dma_descriptor;
using PortableDMA2D = user_dma_descriptor_2d;

// Some bits of a word.
struct BitField {
  uint32_t first, bits;
  constexpr uint32_t mask() const { return ((1u << bits) - 1) << first; }
  constexpr uint32_t get(uint32_t word) const { return (word & mask()) >> first; }
  // The word with the low bits of `value` in this field.
  constexpr uint32_t with(uint32_t word, uint32_t value) const {
    return (word & ~mask()) | (value << first & mask());
  }
};

// Of a descriptor's control word.
namespace dma_desc {
inline constexpr BitField dstate{31, 1};  // the engine sets it when the transfer is done
inline constexpr BitField order{30, 1};
inline constexpr BitField bypasssrc{29, 1}, bypassdst{28, 1};  // the cache
inline constexpr BitField srccomp{27, 1}, dstcomp{26, 1};      // compression
inline constexpr BitField desctype{24, 2};                     // 1: two-dimensional
inline constexpr BitField length{0, 24};
}  // namespace dma_desc

inline uint32_t get_dma_desc(PortableDMA const& d, BitField field) { return field.get(d.control); }
inline void set_dma_desc(PortableDMA& d, BitField field, uint32_t value) {
  d.control = field.with(d.control, value);
}

// Of `word4` of a two-dimensional descriptor.
inline constexpr BitField dma_desc_padding{28, 4};

// Of the engine's configuration word.
namespace dma_dm2_cfg {
inline constexpr BitField guest_mode_stall{0, 1}, monitor_mode_stall{1, 1};
inline constexpr BitField exception_stall{3, 1}, debug_stall{4, 1};
inline constexpr BitField dlbc_enable{7, 1}, ooo_write_ctrl{8, 1}, error_exception_ctrl{9, 1};
inline constexpr BitField outstanding_transactions_read{16, 8}, outstanding_transactions_write{24, 8};
}  // namespace dma_dm2_cfg

// Copies fewer than 2^24 bytes in a new chain of the caller's descriptor. Returns the engine's status once it
// is idle again.
uint32_t dma_linear(void* dst, void const* src, uint32_t bytes, PortableDMA&);

// Copies fewer than 2^24 bytes behind the chain that ends in `*tail`, and waits for that. `*tail` then is a
// descriptor that lives for ever.
[[gnu::visibility("default")]] void dma_memcpy(void* dst, void const* src, uint32_t bytes,
                                               PortableDMA** tail);

}  // namespace pelk
