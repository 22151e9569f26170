#include "include/dma.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "include/dma_descriptor.h"
#include "platform/testing.h"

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
  for (auto const& [bytes, transfers] : {std::pair<size_t, uint32_t>{0, 1}, {0xFFFF00, 1}, {0xFFFF01, 2}}) {
    std::vector<uint8_t> const from = some_bytes(bytes + 1);
    std::vector<uint8_t> to(bytes + 1), expected(from);
    expected[bytes] = 0;
    uint32_t const before = dma.next_id();
    dma.wait_for(dma.do_memcpy(to.data(), from.data(), bytes, pelk::dma_bypass_dst));
    EXPECT_EQ(dma.next_id() - before, transfers);
    EXPECT_TRUE(to == expected) << bytes;
  }
}

TEST(Dma, CopiesRowsOfAnySizeAndDistance) {
  struct {
    size_t width, height, dst_stride, src_stride;
    uint32_t transfers;
  } const cases[] = {
      {64, 100, 128, 64, 1},
      {3, 5, 3, 0x10000, 5},  // strides and widths beyond 16 bits: row by row
      {0x10001, 3, 0x10001, 0x10002, 3},
      {1, 2 * 0xFFFF + 2, 2, 1, 3},
      {5, 2, 9, 0, 1},
      {1, 2 * 0xFFFF, 2, 1, 2},
      {64, 0, 64, 64, 1},
      {0x10000, 0, 0x10000, 0x10000, 0},
  };
  pelk::OverlappedDMA dma;
  for (auto const& [width, height, dst_stride, src_stride, transfers] : cases) {
    std::vector<uint8_t> const from = some_bytes(height * src_stride + width);
    std::vector<uint8_t> to(height * dst_stride + width, 7), expected = to;
    for (size_t y = 0; y < height; ++y) std::memcpy(&expected[y * dst_stride], &from[y * src_stride], width);
    uint32_t const before = dma.next_id();
    dma.do_memcpy2d({to.data(), from.data(), width, height, dst_stride, src_stride});
    dma.wait_all();
    EXPECT_EQ(dma.next_id() - before, transfers);
    EXPECT_TRUE(to == expected) << width << " x " << height;
  }
}

TEST(Dma, IdsGoOnBeyondTheRing) {
  platform::slow_transfers const slow;
  std::vector<uint8_t> const from = some_bytes(600);
  std::vector<uint8_t> to(from.size());
  pelk::DMA_Manager dma;
  for (uint32_t i = 0; i < from.size(); ++i) ASSERT_EQ(dma.do_memcpy(&to[i], &from[i], 1, ~0u), i);
  for (uint32_t const id : {0u, 600u, ~0u}) dma.wait_for(id);  // long done, never given
  EXPECT_NE(to[500], from[500]);
  dma.wait_for(500);
  EXPECT_EQ(to[500], from[500]);
  EXPECT_NE(to[501], from[501]);
  dma.wait_for(599);
  EXPECT_EQ(to, from);
  dma.reset();
  EXPECT_EQ(dma.next_id(), 0);
}

TEST(Dma, SingleCopies) {
  std::vector<uint8_t> const from = some_bytes(300);
  std::vector<uint8_t> to(from.size());
  pelk::PortableDMA first;
  EXPECT_EQ(pelk::dma_linear(&to[0], &from[0], 100, first), 0);
  EXPECT_EQ(first.control, 0xA0000064) << "done, past the cache, 100 bytes";
  pelk::PortableDMA* tail = &first;
  pelk::dma_memcpy(&to[100], &from[100], 200, &tail);
  EXPECT_EQ(to, from);
  EXPECT_EQ(tail->control, 0) << "a descriptor that is still there";
}

TEST(Dma, FieldsKeepToTheirBits) {
  pelk::PortableDMA d{};
  d.control = 0x90000001;
  set_dma_desc(d, pelk::dma_desc::length, 0xFF123456);
  set_dma_desc(d, pelk::dma_desc::desctype, 5);
  set_dma_desc(d, pelk::dma_desc::dstate, 0);
  EXPECT_EQ(d.control, 0x11123456);
  EXPECT_EQ(get_dma_desc(d, pelk::dma_desc::bypassdst), 1);
  EXPECT_EQ(pelk::dma_dm2_cfg::outstanding_transactions_write.with(0x12345678, 0x1AB), 0xAB345678);
}
