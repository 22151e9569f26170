// "linearclip": one multiplication and one shift for every code. The bits of the results are those of the
// vector unit, which rounds the products of 16-bit lanes.
#include "internal_includes/linearclip.h"

#include "include/op_unit.h"

using kernels::saturate, kernels::view;

namespace {

// What all lanes end with.
struct Finish {
  int32_t shift, half, low, high;

  explicit Finish(LinearClipParams const& p)
      : shift(std::clamp(p.shift, 0, 31)),
        half(shift > 0 ? 1 << (shift - 1) : 0),
        low(p.clamp_lo),
        high(p.clamp_hi) {}
  template <class Out> Out operator()(int32_t code) const {
    int32_t const nearest = saturate<Out>((code + half) >> shift);
    return Out(std::min(std::max(nearest, low), high));
  }
};

// a * b / 2^15 to the nearest, of 16 bits each. Only the product of -2^15 by itself needs a bit more.
int32_t multiply(int32_t a, int32_t b) { return std::min((a * b + (1 << 14)) >> 15, INT16_MAX + 0); }

template <class Out, class In> struct Clip;

template <> struct Clip<uint8_t, uint8_t> {
  int32_t addend, weight, mult, offset;
  Finish finish;

  explicit Clip(LinearClipParams const& p)
      : addend(int16_t(p.addend)),
        weight(int8_t(p.in_weight)),
        mult(int16_t(p.mult)),
        offset(p.out_offset),
        finish(p) {}
  uint8_t operator()(uint8_t x) const {
    int32_t const product = multiply(int16_t(addend + x * weight), mult);
    return finish.operator()<uint8_t>(saturate<int16_t>(product + offset));
  }
};

template <> struct Clip<uint8_t, uint16_t> {
  int32_t addend, mult;
  Finish finish;

  // Sums far beyond the result's codes would only wrap.
  explicit Clip(LinearClipParams const& p)
      : addend(std::clamp(p.addend, -(1 << 29), 1 << 29)), mult(int16_t(p.mult)), finish(p) {}
  uint8_t operator()(uint16_t x) const {
    return finish.operator()<uint8_t>(multiply(INT16_MAX - x, mult) + addend);
  }
};

template <> struct Clip<uint16_t, uint8_t> {
  int32_t addend, weight, mult;
  Finish finish;

  explicit Clip(LinearClipParams const& p)
      : addend(p.addend), weight(int8_t(p.in_weight)), mult(uint16_t(p.mult)), finish(p) {}
  uint16_t operator()(uint8_t x) const {
    int32_t const product = int16_t(x * weight) * mult;
    return finish.operator()<uint16_t>((product >> 1) + (addend >> 1) +
                                       (product & addend & 1));  // half their sum
  }
};

// The codes of an even and an odd column: only the products of the first are rounded.
template <class I> struct ClipPair {
  I mult, addend;
  Finish finish;

  explicit ClipPair(LinearClipParams const& p)
      : mult(p.mult), addend(int32_t(uint32_t(p.addend) + uint32_t(p.mult))), finish(p) {
    finish.shift = 3;
    finish.half = 4;
  }
  uint32_t operator()(uint32_t x) const {
    return one(uint16_t(x), 1 << 14) | one(uint16_t(x >> 16), 0) << 16;
  }

 private:
  uint32_t one(uint16_t x, I half) const {
    I const code = I(x) - 32768;
    I product = 0;
    if constexpr (sizeof(I) == 8)
      product = (code * mult + half) >> 15;
    else  // in two parts, so that it stays within 32 bits
      product = code * (mult >> 16) * 2 + ((code * (mult & 0xFFFF) + half) >> 15);
    I const most = 1 << 30;  // far beyond any code
    return finish.operator()<uint16_t>(int32_t(std::clamp(saturate<int32_t>(product) + addend, -most, most)));
  }
};

// Where the codes of two columns alternate, they are one element of 32 bits.
std::optional<view> column_pairs(view v) {
  if (v.order != kernels::tall_16 || v.first[2] % 2) return {};
  v.order = kernels::tall_32;
  v.first[2] /= 2;
  v.size[2] = (v.size[2] + 1) / 2;
  return v;
}

void clip_words(view const& out, view const& in, LinearClipParams const& p) {
  auto const clip = [&]<class I>(ClipPair<I> const& pair) {
    std::optional<view> const to = column_pairs(out), from = column_pairs(in);
    if (to && from) return each(*to, pair, *from);
    for (uint32_t const odd : {0, 1}) {
      auto const columns = [&](view const& v) { return range(v, 2, odd, (v.size[2] + 1 - odd) / 2, 2); };
      auto const one = [=](uint16_t x) -> uint16_t { return pair(x << 16 * odd) >> 16 * odd; };
      each(columns(out), one, columns(in));
    }
  };
  ClipPair<int64_t> const exact(p);
  constexpr int64_t room = 1 << 30;
  bool const small = std::abs(exact.mult) < room && std::abs(exact.addend) < room;
  small ? clip(ClipPair<int32_t>(p)) : clip(exact);
}

}  // namespace

template <class Out, class In> int linearclip_opt_impl(Out& out, In const& in, cls::Int32 const& params) {
  view const to = view_of(out), from = view_of(in);
  LinearClipParams p;
  if (!record(params, p) || to.size != from.size) return status::error;
  using Lane = Clip<ElementOf<Out>, ElementOf<In>>;
  if constexpr (std::is_same_v<Lane, Clip<uint16_t, uint16_t>>)
    clip_words(to, from, p);
  else if constexpr (std::is_same_v<Lane, Clip<uint8_t, uint8_t>>)
    each(to, kernels::tabulated(Lane(p)), from);
  else
    each(to, Lane(p), from);
  return 0;
}

// Stored graphs name these two where the codes of both sides are the same, or differ by a factor of 256.
// Their records say so as well.
template <class Out, class In> int convert_same_quant_impl(Out& out, In const& in, cls::Int32 const& params) {
  return linearclip_opt_impl(out, in, params);
}
template <class Out, class In> int convert_256_impl(Out& out, In const& in, cls::Int32 const& params) {
  return linearclip_opt_impl(out, in, params);
}

void linearclip_ops() {
  using namespace cls;
  constexpr auto row = [](Cost const& cost) {
    return [=]<class Out, class In>() { op<linearclip_opt_impl<Out, In>>("linearclip", cost, uses_zel); };
  };
  Cost const by_size = {output_elements, pelk::FAST};
  each_pair<OutIn<QuantUint8, QuantUint8>, OutIn<QUint8Crouton, QUint8Crouton>,
            OutIn<QUint8Crouton_TCM, QUint8Crouton_TCM>, OutIn<QUint8WideCrouton, QUint8WideCrouton>,
            OutIn<QUint8WideCrouton_TCM, QUint8WideCrouton_TCM>, OutIn<QuantUint16, QuantUint16>,
            OutIn<QUint16Crouton, QUint16Crouton>, OutIn<QUint16Crouton_TCM, QUint16Crouton_TCM>,
            OutIn<QuantUint16, QuantUint8>, OutIn<QUint16Crouton, QUint8Crouton>,
            OutIn<QuantUint8, QuantUint16>, OutIn<QUint8Crouton, QUint16Crouton>>(row(by_size));
  each_pair<OutIn<QuantUint8_TCM, QuantUint8_TCM>, OutIn<QuantUint16_TCM, QuantUint16_TCM>,
            OutIn<QUint16Crouton, QuantUint16>, OutIn<QUint16Crouton_TCM, QuantUint16_TCM>,
            OutIn<QuantUint16, QUint16Crouton>, OutIn<QuantUint16_TCM, QUint16Crouton_TCM>,
            OutIn<QuantUint16_TCM, QuantUint8_TCM>, OutIn<QUint16Crouton_TCM, QUint8Crouton_TCM>,
            OutIn<QuantUint8_TCM, QuantUint16_TCM>, OutIn<QUint8Crouton_TCM, QUint16Crouton_TCM>,
            OutIn<QUint16Crouton, QUint8WideCrouton>, OutIn<QUint8WideCrouton, QUint16Crouton>,
            OutIn<QUint16Crouton_TCM, QUint8WideCrouton_TCM>,
            OutIn<QUint8WideCrouton_TCM, QUint16Crouton_TCM>>(row(DEFAULT));
  each_pair<OutIn<QUint16Crouton, QUint8Crouton>, OutIn<QUint16Crouton_TCM, QUint8Crouton_TCM>,
            OutIn<QUint8Crouton, QUint16Crouton>, OutIn<QUint8Crouton_TCM, QUint16Crouton_TCM>>(
      []<class Out, class In>() {
        constexpr float never = 0x1p50f;
        op<convert_same_quant_impl<Out, In>>("linearclip", never, uses_zel);
        op<convert_256_impl<Out, In>>("linearclip", never, uses_zel);
      });
}
