// The factors of arithmetic on codes. A factor is a mantissa of 15 bits or 31, and a shift that all of them
// share.
#include "include/log.h"
#include "internal_includes/ewise_param.h"
#include "internal_includes/ewise_sums.h"
#include "kernels/lanes.h"

using kernels::exponent_of, kernels::saturate, kernels::to_int, kernels::to_uint;

// ---- Which ops have them

bool runs_on_codes(Ewise op, OutputDef const& out, OutputDef const& a, OutputDef const& b) {
  // The three zeros must be codes of the type itself. For signed words that means 0 exactly, as
  // their records have no place for an offset.
  auto const codes_of_zero_lie_in = [&](int32_t low, int32_t high) {
    for (OutputDef const* const d : {&out, &a, &b})
      if (d->zero_offset < low || d->zero_offset > high) return false;
    return true;
  };
  bool const is_byte = out.dtype == DType::QUint8, is_word = out.dtype == DType::QUInt16,
             is_signed_word = out.dtype == DType::QInt16;
  if (a.dtype != out.dtype || b.dtype != out.dtype) return false;
  if (!(is_byte && codes_of_zero_lie_in(0, UINT8_MAX)) && !(is_word && codes_of_zero_lie_in(0, UINT16_MAX)) &&
      !(is_signed_word && codes_of_zero_lie_in(0, 0)))
    return false;

  // A NaN is in no range.
  if (!(a.stepsize > 0 && b.stepsize > 0 && out.stepsize > 0)) return false;
  // The limits that follow belong to the functions below that make the factors; a change in one
  // place needs the same in the other.
  float const larger = std::max(a.stepsize, b.stepsize) / out.stepsize;
  float const product = a.stepsize * b.stepsize;
  constexpr float most_of_bytes = 63.98f, most_of_words = 8192;
  switch (op) {
    case Ewise::add:
      // Terms of one sign add up, so the sum of the ratios is what counts for bytes; in a
      // difference the larger one does. 63.98 times the margin in sum_of_bytes() is 63.996, still
      // under 64, where that function gives up.
      return is_byte ? (a.stepsize + b.stepsize) / out.stepsize <= most_of_bytes : larger <= most_of_words;
    case Ewise::sub:
      return larger <= (is_byte ? most_of_bytes : most_of_words);
    case Ewise::mul:
      // 0.99975586 is 0x7FF80000 / 2^31, the multiplier product_of_words() falls back on, so
      // beyond this limit the result would be scaled wrongly.
      return is_word ? 8 * product <= 0.99975586f * out.stepsize : product / out.stepsize <= 1;
    case Ewise::maximum:
    case Ewise::minimum:
      // Signed words have no record for extremes. The limit for words keeps ratio * 2^18 within 32
      // bits: 8191 * 262144 is just below 2^31.
      return !is_signed_word && larger < (is_byte ? 128 : 8191);
    case Ewise::div:
    // words_for() has nothing for these two, so elementwise_params() throws for them even with
    // bytes.
    case Ewise::weighted_sum:
      return is_byte;
  }
  return false;
}

// ---- Sums

std::optional<SumFactors> sum_of_bytes(SumRatios const& r) {
  // One sign: both can add up.
  float const a = std::abs(r.a), b = std::abs(r.b);
  // Ratios of 1 and 1 make `most` 2 for a sum and 1 for a difference. The shift is then 4 or 5,
  // and the factors are 4096 and 4096 or 8192 and -8192.
  float const most = (r.a < 0) == (r.b < 0) ? a + b : std::max(a, b);
  // The margin lifts a ratio just below a power of two to the next exponent, so that the rounded
  // factors still fit. Less than no room means that even a shift of 0 is too much.
  int const room = 6 - exponent_of(most * 0x1.001002p0f);
  if (room < 0) return std::nullopt;
  SumFactors f = {};
  // Kernels and stored graphs have 16 bits for the offset.
  for (f.shift = std::min(room, 7);; --f.shift) {
    // The factors depend on the shift, so each turn works them out afresh. With ratios of 0.49 and
    // -0.49, a's zero at 0 and the others at 255, the offset is about 48600 at shift 7, too much
    // for 16 bits, and about 24300 at shift 6, which is taken.
    float const scale = std::ldexp(256.0f, f.shift);
    f.a = saturate<int16_t>(to_int(r.a * scale));
    f.b = saturate<int16_t>(to_int(r.b * scale));
    // A stored graph may have any zero.
    int64_t const zeros = int64_t(r.zero_a) * f.a + int64_t(r.zero_b) * f.b;
    int64_t const offset = int64_t(r.zero_out) * (1 << f.shift) - ((zeros + 128) >> 8);
    f.offset = saturate<int32_t>(offset);
    // At shift 0 there is nothing left to give up, so the offset is returned even if it doesn't
    // fit; the caller saturates it.
    if (f.shift == 0 || offset == int16_t(offset)) return f;
  }
}

// Takes r.a as not negative; the sign of r.b goes into `flip`. Subtracting b is adding its
// mirrored code: -(code - zero) equals (65535 - code) - (65535 - zero), which is why zero_b is
// mirrored as well.
std::optional<SumFactors> sum_of_words(SumRatios const& r) {
  float const a = r.a, b = std::abs(r.b), most = std::max(a, b);
  // Written this way round so that a NaN is refused too.
  if (!(most <= 8192)) return std::nullopt;
  int const exponent = std::max(-1, exponent_of(most * 0x1.0002ap0f));
  float const scale = std::ldexp(1.0f, 15 - exponent);
  SumFactors f = {.shift = 14 - exponent, .flip = uint16_t(r.b < 0 ? UINT16_MAX : 0)};
  f.a = int32_t(std::min(to_uint(a * scale), 32767u));
  f.b = int32_t(std::min(to_uint(b * scale), 32767u));
  uint32_t const zero_b = f.flip ? UINT16_MAX - uint32_t(r.zero_b) : uint32_t(r.zero_b);
  // Two factors of at most 32767 times zeros of at most 65535 stay just below 2^32, so the
  // unsigned sum doesn't wrap.
  uint32_t const zeros = uint32_t(f.a) * uint32_t(r.zero_a) + uint32_t(f.b) * zero_b;
  // The factors have one bit more than the shift, hence the half. For ratios of 1 they are 16384
  // and the shift is 13: half of 16384 is 8192, one code of the output.
  f.offset = int32_t((uint32_t(r.zero_out) << f.shift) - (zeros >> 1));
  return f;
}

// ---- The constants

namespace ewise {
namespace {

struct Encodings {
  OutputDef const &out, &a, &b;
  SumRatios ratios(bool subtracts) const {
    float const ratio_b = b.stepsize / out.stepsize;
    return {a.stepsize / out.stepsize, subtracts ? -ratio_b : ratio_b, out.zero_offset, a.zero_offset,
            b.zero_offset};
  }
};

// The bytes of the record are the stored form, which record() reads back in the kernels, so moving
// a field changes the meaning of constants already stored. A record whose size is no multiple of 4
// doesn't compile.
template <class P> std::vector<int32_t> words_of(P const& p) {
  auto const words = std::bit_cast<std::array<int32_t, sizeof(P) / 4>>(p);
  return {words.begin(), words.end()};
}

// Each of these returns the words of a constant, or none where it cannot be.

std::vector<int32_t> sum_of_bytes(Head const& head, Encodings const& e, bool subtracts) {
  // The `::` is needed: without it the name would mean the functions of this namespace.
  auto const f = ::sum_of_bytes(e.ratios(subtracts));
  if (!f) {
    log_line("tarsine/ops/src/q_elementwise:151:scale for add or sub is too large");
    return {};
  }
  // The factors are stored whole and also split at bit 7: 8192 becomes 0 and 64, as 64 * 128 + 0.
  return words_of(SumOfBytes{.head = head,
                             .subtracts = subtracts,
                             .scale_a = int16_t(f->a),
                             .scale_b = int16_t(f->b),
                             .offset = saturate<int16_t>(f->offset),
                             .shift = uint16_t(f->shift),
                             .low_a = uint8_t(f->a & 127),
                             .low_b = uint8_t(f->b & 127),
                             .high_a = uint8_t(f->a >> 7),
                             .high_b = uint8_t(f->b >> 7)});
}

std::vector<int32_t> sum_of_words(Head const& head, Encodings const& e, bool subtracts) {
  OutputDef out = e.out;
  // The larger step divided by 8192 is the finest output step that sum_of_words() accepts. A finer
  // one is replaced in a copy, so the ratio becomes 8192 and the op still gets factors, though for
  // a coarser output than its own.
  float const least = std::max(e.a.stepsize, e.b.stepsize) * 0x1p-13f;
  if (least > out.stepsize) {
    log_line("tarsine/ops/src/q_elementwise:458:add or sub q16 out of scaling range");
    out.stepsize = least;
  }
  auto const f = ::sum_of_words(Encodings{out, e.a, e.b}.ratios(subtracts));
  if (!f) return {};
  return words_of(SumOfWords{.head = head,
                             .subtracts = subtracts,
                             .scale_a = uint16_t(f->a),
                             .scale_b = uint16_t(f->b),
                             .offset = f->offset,
                             .flip = f->flip,
                             .shift = int16_t(f->shift)});
}

// Both ratios are taken as positive, because to_uint() and the upper bound work on magnitudes; the
// sign of b is put on afterwards. Ratios of 0.5 and 1 give 8192 and 16384 with a shift of 14.
// Zeros are left out: runs_on_codes() demands that they are 0.
std::vector<int32_t> sum_of_signed_words(Head const& head, Encodings const& e, bool subtracts) {
  SumRatios const r = e.ratios(false);
  int const exponent = std::max(0, exponent_of(std::max(r.a, r.b) * 0x1.0002ap0f));
  auto const scaled = [&](float ratio) {
    return int16_t(std::min(to_uint(std::ldexp(ratio, 15 - exponent)), 32767u));
  };
  int16_t const a = scaled(r.a), b = int16_t(subtracts ? -scaled(r.b) : scaled(r.b));
  return words_of(SumOfSignedWords{.head = head,
                                   .scale_a = a,
                                   .scale_b = b,
                                   .subtracts = uint16_t(subtracts ? UINT16_MAX : 0),
                                   .shift = int16_t(15 - exponent),
                                   .pair_a = {a, a},
                                   .pair_b = {b, b}});
}

std::vector<int32_t> product_of_bytes(Head const& head, Encodings const& e) {
  float const factor = e.a.stepsize / e.out.stepsize * e.b.stepsize;
  int const zero_a = e.a.zero_offset, zero_b = e.b.zero_offset;
  // About half way between the least and the greatest product of codes less their zeros, as a
  // multiple of 256. Taking it away lets the products fit 16 signed bits: with both zeros at 0
  // they run from 0 to 65025, `middle` is 32512, and what is left runs from -32512 to 32513. The
  // offset puts the scaled middle back.
  int const middle = ((2 * zero_b - 255) * (2 * zero_a - 255) + 256) >> 9 << 8;
  // Starts with the largest shift the multiplier allows and goes down while the offset needs more
  // than 16 bits. With a factor of 1/256, an output zero of 255 and operand zeros of 0, shift 7
  // gives 32640 + 16256 = 48896, too much; shift 6 gives 16320 + 8128 = 24448. From 0 down the
  // first shift is final. A negative one marks a factor of 1, which multiply() treats apart.
  for (int shift = std::min(-exponent_of(factor), 7);; --shift) {
    int const multiplier = saturate<int16_t>(to_int(std::ldexp(factor, 15 + shift)));
    int const zero_out = shift < 0 ? e.out.zero_offset >> std::min(-shift, 31) : e.out.zero_offset << shift;
    int const offset = zero_out + ((multiplier * middle + (1 << 14)) >> 15);
    if (shift > 0 && offset != int16_t(offset)) continue;
    return words_of(ProductOfBytes{.head = head,
                                   .multiplier = int16_t(multiplier),
                                   .zero_a = uint8_t(zero_a),
                                   .zero_b = uint8_t(zero_b),
                                   .middle = int16_t(middle),
                                   .centre = int16_t(zero_a * zero_b - middle),
                                   .offset = int16_t(offset),
                                   .shift = int16_t(shift)});
  }
}

std::vector<int32_t> product_of_words(Head const& head, Encodings const& e) {
  // Eight times the product, because results are kept in eighths of an output code; the offset has
  // 8 times the output's zero for the same reason.
  float const product = float(8 * double(e.a.stepsize) * double(e.b.stepsize));
  int32_t multiplier = 0x7FF80000;
  if (product > e.out.stepsize * 0.99975586f)
    log_line("tarsine/ops/src/q_elementwise:744:NOTE: mul16 scaling is infeasible");
  else
    multiplier = int32_t(std::min(to_uint(product / e.out.stepsize * 0x1p31f), uint32_t(INT32_MAX)));
  uint32_t const zero_a = uint32_t(e.a.zero_offset), zero_b = uint32_t(e.b.zero_offset);
  // The negative of the middle of the products, worked out in unsigned numbers, which may wrap on
  // the way. With both zeros at 0 it is -2147418112, and products from 0 to 4294836225 then end at
  // 2147418113, within 32 signed bits. With both at 32768 it is 0.
  int32_t const middle = int32_t(32768 - (zero_a + (2 * zero_a - UINT16_MAX) * (zero_b - 32768)));
  int64_t const scaled = (int64_t(multiplier) * middle + (1 << 30)) >> 31;
  return words_of(ProductOfWords{.head = head,
                                 .multiplier = multiplier,
                                 .zero_a = uint16_t(zero_a),
                                 .zero_b = uint16_t(zero_b),
                                 .centre = int32_t(uint32_t(middle) + zero_a * zero_b),
                                 .offset = int32_t(8 * uint32_t(e.out.zero_offset) - uint32_t(scaled))});
}

std::vector<int32_t> product_of_signed_words(Head const& head, Encodings const& e) {
  float factor = e.a.stepsize * e.b.stepsize / e.out.stepsize;
  if (factor > 1) {
    log_line("tarsine/ops/src/q_elementwise:834:NOTE: scaling value of %f in mul:qint is infeasible!\n",
             double(factor));
    factor = 1;
  }
  // In double, because a factor of 1 gives 2^31 exactly, one more than 32 signed bits hold; it is
  // stored as INT32_MAX.
  double const multiplier = std::round(double(factor) * 0x1p31);
  return words_of(ProductOfSignedWords{.head = head,
                                       .multiplier = multiplier < 0x1p31 ? int32_t(multiplier) : INT32_MAX});
}

// Makes the numbers for requantized(): codes are shifted up by `up`, multiplied, and shifted down
// by `down` at the end. A ratio of 0.5 gives up 5, down 6 and a multiplier of -32768: code 10
// becomes -320, then 320, then 5.
ByteRequant requant_q8_scaling(OutputDef const& in, OutputDef const& out) {
  float ratio = in.stepsize / out.stepsize;
  int const exponent = exponent_of(ratio * 0x1.fffe08p-1f);
  int up = 7, down = 0;
  // Small ratios shift the code up less, which leaves the multiplier its full precision. From
  // exponent 2 on the shift up stays at 7 and `down` shrinks instead, to keep the scaled value
  // within 16 bits. A ratio of 6 gives up 7, down 4 and -24576: code 10 becomes 960, then 60.
  if (exponent <= 4) {
    up = std::clamp(exponent, -6, 1) + 6;
    down = exponent > 1 ? 7 - exponent : 6;
  } else if (exponent > 7) {
    log_line("tarsine/ops/src/q_elementwise:947:scale too large for requant qu8->qu8: %.6f\n", double(ratio));
    ratio = 128;
  }
  // The multiplier is negative because -32768 fits 16 bits and 32768 doesn't; the mask, minus 2^up
  // as a signed byte, turns the sign back.
  return {.mask = uint8_t(0xFF << up),
          .shift = uint8_t(down),
          .zero = int16_t(in.zero_offset << up),
          .multiplier = int16_t(to_int(std::ldexp(-ratio, 15 + down - up))),
          .offset = int16_t(out.zero_offset << down)};
}

std::vector<int32_t> extreme_of_bytes(Head const& head, Encodings const& e, bool is_minimum) {
  return words_of(ExtremeOfBytes{.head = head,
                                 .is_minimum = is_minimum,
                                 .a = requant_q8_scaling(e.a, e.out),
                                 .b = requant_q8_scaling(e.b, e.out),
                                 .is_minimum_too = is_minimum});
}

WordRequant requant_q16_scaling(OutputDef const& in, OutputDef const& out) {
  float const ratio = in.stepsize / out.stepsize;
  if (std::abs(ratio) >= 8191.9902f)
    log_line("tarsine/ops/src/q_elementwise:1101:scale too large for requant qu16->qu16: %.6f\n",
             double(ratio));
  // 2^18 less the 15 bits shifted out leaves 8, so here too results are in eighths of an output
  // code. The input's zero is taken relative to 32768.
  int32_t const multiplier = to_int(ratio * 0x1p18f);
  int64_t const zero = (int64_t(multiplier) * (in.zero_offset - 32768) + (1 << 14)) >> 15;
  return {multiplier, int32_t(8 * uint32_t(out.zero_offset) - uint32_t(saturate<int32_t>(zero)))};
}

std::vector<int32_t> extreme_of_words(Head const& head, Encodings const& e, bool is_minimum) {
  // Real numbers are compared: each code is multiplied by its step size, the larger of which becomes 32640.
  float const low = std::min(e.a.stepsize, e.b.stepsize), high = std::max(e.a.stepsize, e.b.stepsize);
  float const scaled = low * 32640 / high;
  // Rounding up a small factor would push the other one past 16 bits. For steps of 1 and 1000,
  // `scaled` is 32.64: 33 would make the larger factor 33000, while 32 makes it 32000. From 130
  // on, rounding adds at most about 126 to 32640, which still fits.
  int const of_low = int(scaled >= 130 ? scaled + 0.5f : scaled);
  // If the steps are so far apart that the smaller factor is 0, dividing by it makes no sense; the
  // other gets a fixed 16384, and the finer operand compares as zero.
  int const of_high = of_low != 0 ? to_int(high * float(of_low) / low) : 16384;
  bool const a_is_low = e.b.stepsize > e.a.stepsize;
  int const sign = is_minimum ? -1 : 1;
  int const a = sign * (a_is_low ? of_low : of_high), b = sign * (a_is_low ? of_high : of_low);
  // With codes relative to 32768, a * code_a - b * code_b + offset is the scaled difference of the
  // two real numbers. For a minimum both factors are negative, so the same test picks the smaller
  // one.
  int64_t const offset = int64_t(e.b.zero_offset - 32768) * b - int64_t(e.a.zero_offset - 32768) * a;
  return words_of(ExtremeOfWords{.head = head,
                                 .is_minimum = is_minimum,
                                 .a = requant_q16_scaling(e.a, e.out),
                                 .b = requant_q16_scaling(e.b, e.out),
                                 .compare_a = int16_t(a),
                                 .compare_b = int16_t(b),
                                 .compare_offset = saturate<int32_t>(offset)});
}

// An a of 1x1x1x32 with a b of 1x8x8x32 gives a_is_repeated and a_is_vector, 5 in all. Shapes that
// don't fit are logged and still get flags; a rank other than 4 ends the work early with
// a_is_repeated.
uint16_t broadcast_flags(OutputDef const& a, OutputDef const& b) {
  enum { a_is_repeated = 1, b_is_repeated = 2, a_is_vector = 4, b_is_vector = 8 };
  if (a.rank != 4 || b.rank != 4) {
    log_line("tarsine/ops/src/q_elementwise:1882:elementwise applied to tensor with rank !=4 (a=%d,b=%d)\n",
             int(a.rank), int(b.rank));
    return a_is_repeated;
  }
  int flags = a_is_vector | b_is_vector;
  bool fit = true;
  for (int i = 0; i < 4; ++i) {
    uint32_t const x = a.max_sizes[i], y = b.max_sizes[i];
    if (x == 1 && y > 1) flags |= a_is_repeated;
    if (x != 1 && y == 1) flags |= b_is_repeated;
    fit &= x == 1 || y == 1 || x == y;
    if (i < 3 && x != 1) flags &= ~a_is_vector;
    if (i < 3 && y != 1) flags &= ~b_is_vector;
  }
  if (!fit) log_line("tarsine/ops/src/q_elementwise:1903:elementwise op applied to mismatched shapes");
  return uint16_t(flags);
}

std::vector<int32_t> words_for(Ewise op, Encodings const& e) {
  bool const is_sum = op == Ewise::add || op == Ewise::sub, is_product = op == Ewise::mul,
             is_extreme = op == Ewise::maximum || op == Ewise::minimum;
  // An op that is none of the three kinds gets `extreme` here, but no record is made from it,
  // because the switch below finds no case for it.
  Head const head = {.type = uint8_t(e.a.dtype),
                     .oper = is_sum       ? EwiseOper::sum
                             : is_product ? EwiseOper::product
                                          : EwiseOper::extreme,
                     .broadcast = broadcast_flags(e.a, e.b)};
  switch (e.a.dtype) {
    case DType::QUint8:
      if (is_sum) return sum_of_bytes(head, e, op == Ewise::sub);
      if (is_product) return product_of_bytes(head, e);
      if (is_extreme) return extreme_of_bytes(head, e, op == Ewise::minimum);
      break;
    case DType::QUInt16:
      if (is_sum) return sum_of_words(head, e, op == Ewise::sub);
      if (is_product) return product_of_words(head, e);
      if (is_extreme) return extreme_of_words(head, e, op == Ewise::minimum);
      break;
    case DType::QInt16:
      if (is_sum) return sum_of_signed_words(head, e, op == Ewise::sub);
      if (is_product) return product_of_signed_words(head, e);
      break;
    default:
      break;
  }
  // No words means no support: signed words have no extremes, and other types have nothing at all.
  return {};
}

}  // namespace
}  // namespace ewise

// The result is never empty: where there are no factors this throws instead. A mismatch of types
// is just logged, and the type of a then decides for all three.
std::vector<int32_t> elementwise_params(Ewise op, OutputDef const& out, OutputDef const& a,
                                        OutputDef const& b) {
  if (b.dtype != a.dtype || out.dtype != a.dtype)
    log_line("tarsine/ops/src/q_elementwise:1877:dtype mismatch in elementwise");
  std::vector<int32_t> words = ewise::words_for(op, {out, a, b});
  if (words.empty()) {
    log_line("tarsine/ops/src/q_elementwise:1980:unsupported situation for elementwise: op=%d dt=%d\n",
             int(op), int(a.dtype));
    throw std::runtime_error("elementwise op without parameters");
  }
  return words;
}
