// Codes that are scaled, shifted and clamped in fixed point.
#include "internal_includes/linearclip.h"

#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Checks, from four sides, the op that scales, shifts and clamps codes. Small networks are
// compared with plain functions of floats, such as this one for conversions that must keep the
// number. Then linearclip_params() is held to fixed records, the op is run on records from that
// same function and compared bit by bit with 64-bit integer arithmetic, and ill-fitting records
// and tensors must be refused. The record ties the last three together: it is worked out from two
// tensor definitions and a LinearClip, and handed to the op as ten Int32 words.
float same(Nodes const& in, coords c) { return in[0].at(c); }

TEST(LinearClip, IsRightEverywhere) {
  auto const negative = [](Nodes const& in, coords c) { return -in[0].at(c); };
  auto const clamped = [](Nodes const& in, coords c) { return std::clamp(in[0].at(c), -1.5f, 3.0f); };
  auto const relu6 = [](Nodes const& in, coords c) { return std::clamp(in[0].at(c), 0.0f, 6.0f); };
  coords const image = {1, 9, 7, 37}, pixel = {1, 1, 1, 5};
  // A code stands for (code - zero) * scale. So finest_bytes spans -0.25 to 127 / 512, and inputs
  // of up to 0.3 either way also reach both of its ends. One step of coarse_negative is about 5527
  // steps of up_to_6, and the highest code of ending_at_0 is the number 0.
  Format const finest_bytes = {DType::QUint8, {0x1p-9f, 128}}, up_to_6 = {DType::QUInt16, {6 / 65535.0f, 0}},
               coarse_negative = {DType::QUInt16, {0.506f, 52893}},
               ending_at_0 = {DType::QUInt16, {0x1p-9f, 65535}};
  Format const coarse_words = {DType::QUInt16, {0.125f, 1000}}, fine_shorts = {DType::QInt16, {0x1p-10f, 0}};
  for (OpCase const& c : {
           OpCase{"Requantize", {data(image, words)}, {{image, finer_words, same}}},
           OpCase{"Requantize", {data(image, words)}, {{image, bytes, same}}},
           OpCase{"Requantize", {data(image, bytes)}, {{image, words, same}}},
           OpCase{"Requantize", {data(image, bytes)}, {{image, finer_bytes, same}}},
           OpCase{"Requantize", {data(pixel, finer_bytes)}, {{pixel, coarse_words, same}}},
           OpCase{"Requantize", {data(image, fine_shorts)}, {{image, bytes, same}}},
           OpCase{"Requantize", {data(image, signed_bytes)}, {{image, bytes, same}}},
           OpCase{"TKA_Quantize", {data(image, bytes)}, {{image, words, same}}},
           OpCase{"TKA_Quantize", {data(image, words)}, {{image, bytes, same}}},
           OpCase{"TKA_Quantize", {data(image, signed_bytes)}, {{image, bytes, same}}},
           OpCase{"Neg", {data(image, bytes)}, {{image, bytes, negative}}},
           OpCase{"Neg", {data(image, words)}, {{image, bytes, negative}}},
           OpCase{"ReluMinMax", {data(image, words), scalar(-1.5f), scalar(3)}, {{image, words, clamped}}},
           // No record holds such factors.
           OpCase{"Requantize", {data(image, words, -0.3f, 0.3f)}, {{image, finest_bytes, same}}},
           OpCase{"Neg", {data(image, words, -0.3f, 0.3f)}, {{image, finest_bytes, negative}}},
           OpCase{"Requantize", {data(image, ending_at_0, -0.1f, 0)}, {{image, finest_bytes, same}}},
           OpCase{"TKA_Relu6", {data(image, coarse_negative, -9000, 3000)}, {{image, up_to_6, relu6}}},
       })
    expect_right_everywhere(c);
}

// The words of a record are stored, so they are pinned: worked out by hand.
TEST(LinearClip, RecordsAreStored) {
  struct {
    Format in, out;
    float gain;
    // From words to words, mult is the factor times 2^18: for equal formats it is 262144, and
    // three of those bits stay below the point until the last shift. From bytes to words, the row
    // from steps of 256 to a zero of 3 turns code 1 into (32768 + 384) >> 1 = 16576, then (16576 +
    // 32) >> 6 = 259, which is 256 + 3. From words to bytes, factors 1 and 2 share one record, as
    // mult cannot go below -32768 in 16 bits.
    int mult, addend, out_offset, in_weight, shift;
  } const cases[] = {
      {{DType::QUint8, {0.5f, 10}}, {DType::QUint8, {0.5f, 20}}, 1, -32768, 640, 1280, -64, 6},
      {{DType::QUint8, {0.5f, 10}}, {DType::QUint8, {0.5f, 20}}, -1, 16384, 1280, 1280, -128, 6},
      {{DType::QUint8, {300, 0}}, {DType::QUint8, {1, 0}}, 1, -32768, 0, 0, -128, 0},
      {{DType::QUInt16, {1, 0}}, {DType::QUint8, {1, 0}}, 1, -32768, 32767, 0, 0, 0},
      {{DType::QUInt16, {2, 0}}, {DType::QUint8, {1, 0}}, 1, -32768, 32767, 0, 0, 0},
      {{DType::QUInt16, {1, 4}}, {DType::QUInt16, {1, 4}}, 1, 262144, 0, 0, 0, 0},
      {{DType::QUint8, {256, 0}}, {DType::QUInt16, {1, 3}}, 1, 32768, 384, 0, 1, 6},
      {{DType::QUint8, {3e6f, 0}}, {DType::QUInt16, {1, 0}}, 1, 65535, 0, 0, 64, 0},
  };
  for (auto const& c : cases) {
    auto const def = [](Format const& f) { return Ops::def({1, 1, 1, 1}, f.type, f.codes); };
    LinearClipParams const p = linearclip_params(def(c.out), def(c.in), {c.gain});
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(p.mult, c.mult);
    EXPECT_EQ(p.addend, c.addend);
    EXPECT_EQ(p.out_offset, c.out_offset);
    EXPECT_EQ(p.in_weight, c.in_weight);
    EXPECT_EQ(p.shift, c.shift);
  }
}

// Every code, in croutons and flat, with the arithmetic of 16-bit vectors spelled out.
TEST(LinearClip, RoundsLikeTheVectorUnit) {
  Ops t;
  auto const run = [&](pelk::TensorKind const& kind, Format const& from, Format const& to,
                       LinearClip const& wanted, auto plain) {
    coords const size = {1, 5, 7, 35};
    auto& in = t.make(kind, size, from.codes);
    auto const def = Ops::def(size, to.type, to.codes);
    auto& words = t.make<cls::Int32>({1, 1, 1, 10});
    LinearClipParams const p = linearclip_params(def, Ops::like(in), wanted);
    // The op gets the record as a tensor of words, so the struct is copied in byte for byte; its
    // layout is part of what the op reads.
    std::memcpy(words.raw_data(), &p, sizeof p);
    OpPtr const op = t.make_op("linearclip", {&in, &words}, {def});
    ASSERT_TRUE(op);
    ASSERT_EQ(t.run(*op), 0);
    expect_bits(t.result(*op), [&](coords c) { return plain(int64_t(bits_at(in, c)), c, p); });
  };
  auto const sat = [](int64_t x, int64_t low, int64_t high) { return std::clamp(x, low, high); };
  // Halves go up, for negative numbers too: 5 by one bit gives 3, and -5 gives -2. A shift of 0
  // needs its own branch, since 1 << -1 is undefined.
  auto const rounded = [](int64_t x, int s) { return s > 0 ? (x + (1 << (s - 1))) >> s : x; };
  auto const words_to_words = [&](int64_t x, coords c, LinearClipParams const& p) {
    // Columns with an even index are rounded here and those with an odd index are cut off, so the
    // reference needs the position as well as the code. The 64-bit product keeps bits that 32
    // would lose.
    int64_t const product = ((x - 32768) * p.mult * 2 + (c[2] % 2 ? 0 : 32768)) >> 16;
    // Codes were centred by taking off 32768, and adding mult puts that back: 32768 * mult * 2 >>
    // 16 is mult. The two are added as unsigned numbers because this sum wraps at 32 bits, which
    // would be undefined for signed ones.
    int64_t const sum = product + int32_t(uint32_t(p.addend) + uint32_t(p.mult));
    return sat(sat((sum + 4) >> 3, 0, 65535), p.clamp_lo, p.clamp_hi);
  };
  auto const words_to_bytes = [&](int64_t x, coords, LinearClipParams const& p) {
    // The code is taken from 32767 so that it fits 16 signed bits, which is why a positive gain
    // has a negative mult. With mult at -32768, code 65535 gives a product of 32768, one too many
    // for 16 bits, so it is held at 32767 before the addend comes in.
    int64_t const product = sat(((32767 - x) * p.mult * 2 + 32768) >> 16, -32768, 32767);
    return sat(sat(rounded(product + p.addend, p.shift), 0, 255), p.clamp_lo, p.clamp_hi);
  };
  auto const bytes_to_words = [&](int64_t x, coords, LinearClipParams const& p) {
    // The product is halved before the rounding shift, so the addend counts in steps of half that
    // size: an output zero of 3 with a shift of 6 is 3 * 2 * 64 = 384.
    return sat(sat(rounded((x * p.in_weight * p.mult + p.addend) >> 1, p.shift), 0, 65535), p.clamp_lo,
               p.clamp_hi);
  };
  Format const odd_words = {DType::QUInt16, {0.013f, 31234}}, other_words = {DType::QUInt16, {0.0171f, 5}};
  Format const large_steps = {DType::QUInt16, {150, 3}}, odd_bytes = {DType::QUint8, {0.31f, 77}};
  for (auto const* kind : {&pelk::tensor_kind<cls::QuantUint16>, &pelk::tensor_kind<cls::QUint16Crouton>}) {
    run(*kind, odd_words, other_words, {.min = 3, .max = 900}, words_to_words);
    run(*kind, large_steps, other_words, {}, words_to_words);  // products of more than 32 bits
    run(*kind, odd_words, odd_bytes, {.gain = -1}, words_to_bytes);
    // Far from its zero, a byte still has its own code.
    run(*kind, {DType::QUInt16, {1 / 256.0f, 0}}, {DType::QUint8, {1, 200}}, {}, words_to_bytes);
  }
  for (auto const* kind : {&pelk::tensor_kind<cls::QuantUint8>, &pelk::tensor_kind<cls::QUint8Crouton_TCM>})
    run(*kind, odd_bytes, odd_words, {.gain = -0.7f}, bytes_to_words);
}

TEST(LinearClip, RefusesRecordsAndTensorsThatDoNotFit) {
  Ops t;
  auto& in = t.make<cls::QuantUint16>({1, 2, 3, 4});
  auto& record = t.make<cls::Int32>({1, 1, 1, 10});
  auto& short_record = t.make<cls::Int32>({1, 1, 1, 9});
  // Making the op succeeds even for tensors that do not fit; the refusal is the status of the run.
  // Random words in a record of the right length are accepted, so it is the extents that are
  // checked here and not the contents.
  auto const run = [&](Tensor const& p, coords size) {
    return t.run(*t.make_op("linearclip", {&in, &p}, {t.def(size, DType::QUint8, {1, 0})}));
  };
  EXPECT_EQ(run(record, {1, 2, 3, 4}), 0);  // of random numbers
  EXPECT_EQ(run(record, {1, 2, 3, 5}), 255);
  EXPECT_EQ(run(short_record, {1, 2, 3, 4}), 255);
}

}  // namespace
}  // namespace test
