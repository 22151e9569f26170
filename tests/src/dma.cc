/*
 * Compares copies with plain memory operations and counts the transfers they take by the
 * difference of next_id() before and after. The data has to be waited for before it is looked at.
 */
#include "include/dma.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

std::vector<uint8_t> some_bytes(size_t n) {
  std::vector<uint8_t> all(n);
  for (size_t i = 0; i < n; ++i) all[i] = uint8_t(i * 2654435761u >> 24);
  return all;
}

}  // namespace

TEST(Dma, CopiesWhatOneDescriptorCannotHold) {
  pelk::DMA_Manager dma;
  dma.wait_all();
  // One descriptor holds up to 0xFFFF00 bytes, one more byte needs a second. Copying nothing still
  // takes one.
  for (auto const& [bytes, transfers] : {std::pair<size_t, uint32_t>{0, 1}, {0xFFFF00, 1}, {0xFFFF01, 2}}) {
    std::vector<uint8_t> const from = some_bytes(bytes + 1);
    std::vector<uint8_t> to(bytes + 1), expected(from);
    // The byte behind the copy has to stay 0.
    expected[bytes] = 0;
    uint32_t const before = dma.next_id();
    dma.wait_for(dma.do_memcpy(to.data(), from.data(), bytes, pelk::dma_bypass_dst));
    EXPECT_EQ(dma.next_id() - before, transfers);
    EXPECT_TRUE(to == expected) << bytes;
  }
}

TEST(Dma, CopiesRowsOfAnySizeAndDistance) {
  // 131072 rows of one byte are split at 65535: 65535 + 65535 + 2, three transfers. A source
  // stride of 0 repeats the same row.
  struct {
    size_t width, height, dst_stride, src_stride;
    uint32_t transfers;
  } const cases[] = {
      {64, 100, 128, 64, 1},
      {3, 5, 3, 0x10000, 5},  // strides and widths beyond 16 bits: row by row
      {0x10001, 3, 0x10001, 0x10002, 3},
      {1, 2 * 0xFFFF + 2, 2, 1, 3},
      {5, 2, 9, 0, 1},
      {64, 0, 64, 64, 0},
  };
  pelk::OverlappedDMA dma;
  for (auto const& [width, height, dst_stride, src_stride, transfers] : cases) {
    std::vector<uint8_t> const from = some_bytes(height * src_stride + width);
    // The 7s between the rows must survive.
    std::vector<uint8_t> to(height * dst_stride + width, 7), expected = to;
    for (size_t y = 0; y < height; ++y) std::memcpy(&expected[y * dst_stride], &from[y * src_stride], width);
    uint32_t const before = dma.next_id();
    dma.do_memcpy2d({to.data(), from.data(), width, height, dst_stride, src_stride});
    dma.wait();
    EXPECT_EQ(dma.next_id() - before, transfers);
    EXPECT_TRUE(to == expected) << width << " x " << height;
  }
}
