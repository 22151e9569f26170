/*
 * Checks reading and writing tensors by tiles, pieces of up to 8 rows and 32 channels whose
 * position may lie partly or wholly outside the tensor. A slow model, each_common, finds every
 * shared element both in the tile and in the tensor, and random reads and stores are compared with
 * it. Further tests settle when a read returns the tensor's own memory instead of the caller's
 * buffer, so the returned pointer is the one to use. The rest builds on tiles: raw copies between
 * layouts, functions applied tile by tile, and stores through a window.
 */
#include "include/tiles.h"

#include "tests/support/tensors.h"

using namespace cls;
using namespace tileExt;

namespace {

using pelk::tensor_kind;

// Rows, columns and channels do not divide evenly into tiles: 19 = 2 * 8 + 3, 21 = 2 * 8 + 5 and
// 71 = 2 * 32 + 7, so partly filled tiles occur along each of these axes.
constexpr coords size = {2, 19, 21, 71};

std::vector<pelk::TensorKind const*> const all_kinds = {
    &tensor_kind<QuantUint8>,       &tensor_kind<QuantInt16>,           &tensor_kind<PlainFloat>,
    &tensor_kind<QUint8Crouton>,    &tensor_kind<QUint16Crouton>,       &tensor_kind<QInt32Crouton>,
    &tensor_kind<QUint8Crouton4x1>, &tensor_kind<QUint8WideCrouton2x2>, &tensor_kind<D32PaddedFloat>,
    &tensor_kind<pkSWeights>,       &tensor_kind<WeightsF16_TCM>};

// Signed, because a tile may begin before the tensor does.
struct Position {
  int b, h, w, d;
};

// Where a tile has the element of its row, column and channel.
size_t index_in_tile(uint32_t bytes, uint32_t flags, int row, int column, int channel) {
  if (bytes == 4) return row * 256 + column * 32 + channel;
  if (bytes == 1) return row * 256 + column * 32 + channel;
  if (flags & plain) return row * 128 + column * 32 + channel;
  // Columns go in pairs with their channels interleaved: column 3, channel 5 is at 64 + 10 + 1 =
  // 75 of its row, while the plain order has it at 3 * 32 + 5 = 101.
  return row * 128 + column / 2 * 64 + channel * 2 + column % 2;
}

// f(the place in the tile, the element) for all that a tile has in common with a tensor.
template <class F> void each_common(LayoutTensor const& t, uint32_t flags, Position p, F f) {
  uint32_t const bytes = t.def().layout.order.bytes;
  // The height bits give the number of rows; zero stands for a full tile, which is 2048 bytes for
  // each element size.
  int const rows = flags & height ? flags & height : bytes == 4 ? 2 : 8;
  for (int r = 0; r < rows; ++r)
    for (int c = 0; c < (bytes == 2 ? 4 : 8); ++c)
      for (int k = 0; k < 32; ++k) {
        int at[] = {p.b, p.h + r, p.w + c, p.d + k};
        bool inside = true;
        for (int i = 0; i < 4; ++i) {
          // An axis of one element is repeated along the whole tile, so no place on it is outside.
          if (flags & broadcast && t.dim(i) == 1) at[i] = 0;
          inside &= at[i] >= 0 && at[i] < int(t.dim(i));
        }
        if (!inside) continue;
        coords const element = {uint32_t(at[0]), uint32_t(at[1]), uint32_t(at[2]), uint32_t(at[3])};
        f(index_in_tile(bytes, flags, r, c, k) * bytes, t.element_addr(element.data()));
      }
}

int from_to(int low, int high) { return low + int(test::up_to(high - low)); }
// The ranges go far enough for a tile to miss the tensor: 8 rows from -9 end at -2, and 32
// channels from -33 end at -2 too.
Position anywhere() { return {from_to(0, 1), from_to(-9, 20), from_to(-9, 22), from_to(-33, 72)}; }

struct TileTest : testing::Test {
  test::Tensors t;
  // Has to hold the largest request, 8 rows of 256 four-byte elements, which is 8192 bytes.
  Tile<4> buffer;
};

}  // namespace

TEST_F(TileTest, HoldsWhatTheTensorHasThere) {
  for (auto const* kind : all_kinds)
    for (uint32_t single : {0, 0, 1, 2, 4, 8, 14, 15}) {  // which axes have one element
      coords extents = size;
      for (int i = 0; i < 4; ++i)
        if (single >> i & 1) extents[i] = 1;
      LayoutTensor const& from = t.make(*kind, extents, {}, {0, 5, 3, 32 * test::up_to(1)});
      SCOPED_TRACE(typeid(from).name());
      for (int i = 0; i < 20; ++i) {
        uint32_t const flags = test::up_to(8) | test::up_to(7) * copied;
        Position const p = anywhere();
        // The result may point into the tensor, so the comparison goes through it and not through
        // the buffer. What the tile has outside the tensor is not checked.
        void const* const tile = from.read_tile(flags, &buffer, p.b, p.h, p.w, p.d);
        each_common(from, flags, p, [&](size_t at, void const* element) {
          ASSERT_EQ(std::memcmp(static_cast<char const*>(tile) + at, element, element_size(kind->dtype)), 0);
        });
      }
    }
}

TEST_F(TileTest, IsStoredWhereTheTensorReachesAndNowhereElse) {
  for (auto const* kind : all_kinds) {
    LayoutTensor& to = t.make(*kind, size, {}, {0, 5, 3, 1});
    size_t const bytes = element_size(kind->dtype);
    for (int i = 0; i < 50; ++i) {
      for (char& c : buffer.data) c = char(test::random_number());
      uint32_t const flags = test::up_to(8) | test::up_to(1) * plain;
      Position const p = anywhere();
      // Whole blocks are gathered, padding included, so that a store beside the elements shows as
      // well.
      auto const contents = [&] {
        std::string all;
        for (void* block : std::span(to.blocktab_ptr(), to.blocktab_len()))
          all.append(static_cast<char*>(block), to.blocktab_blocksize_bytes());
        return all;
      };
      std::string const before = contents();
      to.write_tile(flags, &buffer, p.b, p.h, p.w, p.d);
      // Has to be taken before the old contents are put back, since both use the same memory.
      std::string const after = contents();
      size_t at = 0;  // put back what was there, and do the same element by element
      for (void* block : std::span(to.blocktab_ptr(), to.blocktab_len()))
        at += before.copy(static_cast<char*>(block), to.blocktab_blocksize_bytes(), at);
      each_common(to, flags, p,
                  [&](size_t at, void* element) { std::memcpy(element, buffer.data + at, bytes); });
      ASSERT_TRUE(after == contents()) << typeid(to).name();
    }
  }
}

TEST_F(TileTest, LiesInItsBlockWhereItCan) {
  auto& t8 = t.make<QUint8Crouton>({1, 16, 24, 64});
  void* const place = view_of(t8).at<void>({0, 8, 16, 32});
  EXPECT_EQ(t8.read_tile(0, &buffer, 0, 8, 16, 32), place);
  // Rows 11 to 13 lie within the block of rows 8 to 15, so a tile of three rows can still be used
  // in place.
  EXPECT_EQ(t8.read_tile(3 | probe, &buffer, 0, 11, 16, 32), view_of(t8).at<void>({0, 11, 16, 32}));
  EXPECT_EQ(t8.read_tile(copied, &buffer, 0, 8, 16, 32), &buffer);
  EXPECT_EQ(std::memcmp(&buffer, place, 2048), 0);
  // Rows 4 to 11 span two blocks and have to be gathered in the buffer.
  EXPECT_EQ(t8.read_tile(0, &buffer, 0, 4, 16, 32), &buffer);

  auto& t16 = t.make<F16Crouton>({1, 8, 4, 32}, {}, {0, 8, 3, 0});
  // With 8 rows and 3 columns of padding in front, column -3 begins a block. The padded width of 7
  // takes two blocks of 4 columns, so the second row of blocks starts at index 2.
  EXPECT_EQ(t16.read_tile(0, &buffer, 0, 0, -3, 0), t16.blocktab_ptr()[2]);
  EXPECT_EQ(t16.read_tile(plain, &buffer, 0, 0, -3, 0), &buffer);

  auto& flat = t.make<QuantUint8>({1, 8, 8, 32});
  Tile<4> const before = buffer;
  // A probe tells only where the tile would be; the buffer is not filled.
  EXPECT_EQ(flat.read_tile(probe, &buffer, 0, 0, 0, 0), &buffer);
  EXPECT_EQ(std::memcmp(&buffer, &before, sizeof before), 0);
  EXPECT_THROW(flat.read_tile(9, &buffer, 0, 0, 0, 0), std::runtime_error);
  EXPECT_THROW(flat.write_tile(9, &buffer, 0, 0, 0, 0), std::runtime_error);
}

TEST_F(TileTest, CopiesBetweenAnyTwoLayouts) {
  auto const check = [&]<uint32_t bytes>(std::vector<pelk::TensorKind const*> kinds) {
    for (auto const* from : kinds)
      for (auto const* to : kinds) {
        LayoutTensor const& src = t.make(*from, size, {}, {0, 3, 0, 0});
        LayoutTensor& dst = t.make(*to, size, {}, {0, 0, 1, 0});
        EXPECT_EQ(raw_copy_by_tiles<bytes>(dst, src), 0);
        // The checksum depends on the elements and not on layout or padding, so it can be compared
        // across kinds.
        EXPECT_EQ(dst.get_checksum(), src.get_checksum()) << typeid(src).name() << typeid(dst).name();
      }
  };
  // The element size cannot be deduced, so it is given explicitly. The copy converts nothing, and
  // therefore each list holds kinds of one size.
  check.operator()<1>({&tensor_kind<QuantUint8>, &tensor_kind<QUint8Crouton>, &tensor_kind<QUint8WideCrouton>,
                       &tensor_kind<SWeights>});
  check.operator()<2>({&tensor_kind<PlainFloat16>, &tensor_kind<F16Crouton>, &tensor_kind<pkWeightsF16_TCM>});
  check.operator()<4>({&tensor_kind<PlainFloat>, &tensor_kind<FloatCrouton>, &tensor_kind<D32Float>});
}

TEST_F(TileTest, IsWhatAFunctionOfTilesSees) {
  struct : UnaryTileFunctor {
    void operator()(void* out, void const* in, uint32_t rows) const override {
      for (uint32_t i = 0; i < rows * 256; ++i)
        static_cast<uint8_t*>(out)[i] = uint8_t(static_cast<uint8_t const*>(in)[i] + 3);
    }
  } const add_three;
  auto& in = t.make<QUint8WideCrouton>({1, 1, 21, 1});
  for (LayoutTensor* out : {static_cast<LayoutTensor*>(&t.make<QUint8Crouton>({1, 19, 21, 71})),
                            static_cast<LayoutTensor*>(&t.make<QuantUint8>({1, 19, 21, 71}))}) {
    EXPECT_EQ(unary_by_tiles<1>(*out, in, add_three, broadcast), 0);
    test::each_coords({1, 19, 21, 71}, [&](coords c) {
      // Row and channel of the input are 0 throughout, as it has one of each; only the column
      // varies.
      ASSERT_EQ(*view_of(*out).at<uint8_t>(c), uint8_t(*view_of(in).at<uint8_t>({0, 0, c[2], 0}) + 3));
    });
  }
}

// Only reads repeat what a tensor has once.
TEST_F(TileTest, IsStoredWithoutRepeating) {
  struct : UnaryTileFunctor {
    void operator()(void* out, void const* in, uint32_t rows) const override {
      for (uint32_t i = 0; i < rows * 256; ++i)
        static_cast<uint8_t*>(out)[i] = uint8_t(static_cast<uint8_t const*>(in)[i] + i % 32);
    }
  } const add_channel;
  auto &in = t.make<QuantUint8>({1, 1, 2, 1}), &out = t.make<QuantUint8>({1, 1, 2, 1});
  auto const [from, to] =
      std::pair(static_cast<uint8_t*>(in.raw_data()), static_cast<uint8_t*>(out.raw_data()));
  from[0] = 10;
  from[1] = 20;
  // The function sees 10 repeated over 32 channels and returns 10 to 41. Only channel 0 exists in
  // the output, so 10 is stored; storing the repeats too could leave another channel's sum there.
  EXPECT_EQ(unary_by_tiles<1>(out, in, add_channel, broadcast), 0);
  EXPECT_EQ(std::pair(to[0], to[1]), std::pair(uint8_t(10), uint8_t(20)));

  // The window shows column 1 alone, and its extent of 0 means all channels. The 5 is the first
  // byte of the tile and zeros follow, which must not reach the element.
  TileStoreWindow(out, TensorShape<4>({1, 1, 1, 0}), TensorShape<4>({0, 0, 1, 0}), out.interface())
      .write_tile(broadcast, std::array<uint8_t, 2048>{5}.data(), 0, 0, 0, 0);
  EXPECT_EQ(std::pair(to[0], to[1]), std::pair(uint8_t(10), uint8_t(5)));
}

TEST_F(TileTest, GoesIntoAWindow) {
  auto& target = t.make<QuantUint8>({1, 10, 10, 16});
  std::memset(target.raw_data(), 0, 1600);
  TensorShape<4> const extents({1, 8, 8, 0}), offset({0, 2, 3, 0}), far({0, 8, 9, 0});
  TileStoreWindow window(target, extents, offset, target.interface());
  std::memset(&buffer, 1, sizeof buffer);
  // Window row 7 is row 9 of the target, and columns 5 to 7 are 8 to 10, of which the target has 8
  // and 9. The rest of the tile is dropped.
  window.write_tile(0, &buffer, 0, 7, 5, 0);
  test::each_coords({1, 10, 10, 16},
                    [&](coords c) { ASSERT_EQ(*view_of(target).at<uint8_t>(c), c[1] == 9 && c[2] >= 8); });
  // The extents are cut to what is left behind the offset: 10 - 8 = 2 rows and 10 - 9 = 1 column.
  EXPECT_EQ(TileStoreWindow(target, extents, far, target.interface()).get_dims_4(), (coords{1, 2, 1, 16}));
}
