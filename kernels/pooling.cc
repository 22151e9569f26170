#include "kernels/pooling.h"

#include "kernels/slices.h"

namespace kernels {
namespace {

// For the layouts that `pool` doesn't know.
template <class T, class V, class Add, class Done>
void pool_slices(view const& out, view const& in, window const& k, Add add, Done done) {
  any_slices<T> const to(out), from(in);
  each_pixel(out, [&](coords c) {
    rectangle const r = inside(in.size, k, c[1], c[2]);
    x32<V> sum = {};
    for (uint32_t y = r.top; y < r.bottom; ++y)
      for (uint32_t x = r.left; x < r.right; ++x) sum = add(sum, from.template load<V>({c[0], y, x, c[3]}));
    to.store(c, done(sum, r.pixels()));
  });
}

template <class V8, class V16, class Add, class Done>
void pool_codes(view const& out, view const& in, window const& k, Add add, Done done) {
  bool const slices = out.order == in.order && out.first[3] % 32 == 0 && in.first[3] % 32 == 0;
  if (slices && in.order == tall_8)
    pool<tall_8, V8>(out, in, k, add, done);
  else if (slices && in.order == wide_8)
    pool<wide_8, V8>(out, in, k, add, done);
  else if (slices && in.order == tall_16)
    pool<tall_16, V16>(out, in, k, add, done);
  else if (in.order.bytes == 1)
    pool_slices<uint8_t, V8>(out, in, k, add, done);
  else
    pool_slices<uint16_t, V16>(out, in, k, add, done);
}

// From sums to codes, 32 at a time; `Work` holds every product on the way.
template <class Work> class mean {
 public:
  mean(rescale const& change, uint32_t of, uint32_t most) : change_(change), of_(of), most_(most) {}

  template <class Sums> Sums operator()(Sums const& sums, uint32_t n) {
    if (n != n_) prepare(n);
    Work const factor = factor_, start = start_, far = far_, most = most_, zero = change_.zero_out;
    Work const half = (Work(1) << change_.factor.right) >> 1;
    int const right = change_.factor.right;
    Sums codes;
    for (int i = 0; i < 32; ++i) {
      Work const scaled = (std::min(Work(sums[i]), far) * factor + start) >> 15;
      codes[i] = std::clamp<Work>(((scaled + half) >> right) + zero, 0, most);
    }
    return codes;
  }

 private:
  // For windows of n pixels: of_ / n has 16 bits after the point.
  void prepare(uint32_t n) {
    int64_t multiplier = change_.factor.multiplier;
    if (n != of_ && n != 0)
      multiplier = (multiplier * int64_t(((uint64_t(of_) << 16) + n / 2) / n) + (1 << 15)) >> 16;
    int64_t const factor = multiplier << change_.factor.left, far = (int64_t(1) << 61) / factor;
    n_ = n, factor_ = Work(factor);
    far_ = Work(
        std::min<int64_t>(far, std::numeric_limits<Work>::max()));  // gives the largest code, as more would
    start_ = Work((1 << 14) - std::clamp(int64_t(n) * change_.zero_in, -far, far) * factor);
  }

  rescale const change_;
  uint32_t const of_;
  Work const most_;
  uint32_t n_ = ~0u;
  Work factor_ = 0, start_ = 0, far_ = 0;
};

}  // namespace

void max_pool(view const& out, view const& in, window const& k) {
  auto const larger = [](auto a, auto b) { return a > b ? a : b; };
  pool_codes<uint8_t, uint16_t>(out, in, k, larger, [](auto most, uint32_t) { return most; });
}

void average_pool(view const& out, view const& in, window const& k, rescale const& change, uint32_t of) {
  auto const sum = [](auto a, auto b) { return a + b; };
  uint32_t const most = in.order.bytes == 1 ? 255 : 65535;
  uint64_t const pixels = std::min<uint64_t>(k.height, in.size[1]) * std::min<uint64_t>(k.width, in.size[2]);
  // The products are as large as those of `of` pixels, however many there are.
  double const product =
      (double(most) + std::abs(double(change.zero_in))) * of * std::exp2(15 + change.factor.left);
  if (pixels * most < 1 << 16 && product < 0x1p30 && change.factor.right < 31)
    pool_codes<uint16_t, uint32_t>(out, in, k, sum, mean<int32_t>(change, of, most));
  else if (pixels * most < uint64_t(1) << 32)
    pool_codes<uint32_t, uint32_t>(out, in, k, sum, mean<int64_t>(change, of, most));
  else
    pool_codes<uint64_t, uint64_t>(out, in, k, sum, mean<int64_t>(change, of, most));
}

}  // namespace kernels
