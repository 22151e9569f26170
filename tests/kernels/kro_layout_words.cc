// The words are a format of their own: worked out by hand, since the builders and the readers could agree on
// wrong ones.
#include "kernels/kro_layout_words.h"

#include <gtest/gtest.h>

#include <array>

using namespace kernels;

namespace {

constexpr uint32_t kept = 0xA5A5A5A5;  // a word that the builder leaves alone
using Words = std::array<uint32_t, 13>;

// The cast compiles only while the structure is exactly 13 words long, so a field added or removed
// shows up here at once.
Words read(kro_layout_words const& words) { return std::bit_cast<Words>(words); }
kro_layout_words const untouched = std::bit_cast<kro_layout_words>([] {
  Words words;
  words.fill(kept);
  return words;
}());

TEST(KroLayoutWords, TellTheWindowInParts) {
  // Each case names the builder to call, its filter and all 13 words. Where `kept` stands, the
  // builder must not write, which is as much a part of the test as the words it sets.
  struct {
    char const* what;
    void (*build)(kro_layout_words&, kro_filter const&);
    kro_filter filter;
    Words want;
  } const cases[] = {
      {"1x1",
       kro_act_layout_words,
       {tall_8, 1, 1, 32},
       {0, 0x700, 0, 0x71F, kept, kept, 1023, kept, kept, kept, kept, kept, 0}},
      {"1x1, packed",
       kro_act_layout_words,
       {tall_8, 1, 1, 40, 3, 2},
       {0xC0, 0x700, 0x300, 0x707, kept, kept, 255, kept, kept, kept, kept, kept, 0}},
      {"3x3",
       kro_act_layout_words_general,
       {tall_8, 3, 3, 64},
       {0xC0, 0x700, 0x240, 0x71F, kept, kept, 9215, kept, kept, kept, kept, kept, 0}},
      {"3x3 from row 6",
       kro_act_layout_words_general,
       {tall_8, 3, 3, 64, 6, 0, kro_own_slice},
       {0xC0, 0x700, 0x040, 0x71F, 0x640, 0x71F, 3071, 6143, kept, kept, kept, kept, 0x80000008}},
      {"3x5 on 16 bits",
       kro_act_layout_words_general,
       {tall_16, 3, 5, 32, 0, 3},
       {0x002, 0x700, 0x283, 0x77C, kept, kept, 12287, kept, 3071, kept, 0x201, kept, 0}},
      {"3x3, wide",
       kro_act_layout_words_pair,
       {wide_8, 3, 3, 32, 1, 0},
       {0x3C0, 0x400, 0x440, 0x41F, kept, kept, 3071, kept, kept, kept, kept, kept, 0}},
      {"3x3, stride 2",
       kro_act_layout_words_s2,
       {tall_8, 3, 3, 32},
       {0x0E0, 0x700, 0x120, 0x71F, 0x100, 0x71F, 4095, 2047, 2047, 1023, 0x020, 0x000, 0}},
      {"3x3, stride 2, wide",
       kro_act_layout_words_b,
       {wide_8, 3, 3, 32},
       {0x3E0, 0x400, 0x020, 0x41F, 0x000, 0x41F, 2047, 1023, kept, kept, kept, kept, 0}},
  };
  for (auto const& c : cases) {
    // Each case starts from a fresh copy, so words set by one builder cannot pass for those of the
    // next.
    kro_layout_words words = untouched;
    c.build(words, c.filter);
    EXPECT_EQ(read(words), c.want) << c.what;
  }
}

TEST(KroLayoutWords, TellTheTapsOfADilatedFilter) {
  kro_layout_words words = untouched;
  dil_tap_table taps;
  // The view has no data behind it, since only its shape is needed to place the taps.
  block_view const in = {nullptr, 2, 10, 0, 0, 0};
  kro_weight_layout_words(words, taps, {tall_8, 3, 3, 32, 0, 3}, in, 5, 2);
  EXPECT_EQ(read(words), (Words{0x20, 0x700, 0, 0x71F, kept, kept, 9215, kept, kept, kept, kept, kept, 0}));
  EXPECT_EQ(taps.columns, 3u);
  EXPECT_EQ(taps.rows, 3u);
  // The first three entries are the columns, last one first: the filter starts at column 3 with
  // steps of 2. The others are the rows in rising order. A row inside a block counts 8 places, so
  // row 5 is place 40. Row 10 is row 2 of the next blocks, hence entry 10 and place 16.
  uint32_t const want[][2] = {{0, 0}, {0, 64}, {0, 192},
                              {0, 0}, {0, 40}, {10, 16}};  // columns 7, 5, 3; rows 0, 5, 10
  // Only these six entries are compared, as the table was not initialized and the rest may hold
  // anything.
  for (int i = 0; i < 6; ++i) {
    EXPECT_EQ(taps.taps[i].entry, want[i][0]) << i;
    EXPECT_EQ(taps.taps[i].place, want[i][1]) << i;
  }
}

}  // namespace
