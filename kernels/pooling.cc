// `pool_rows` does the walk. What is chosen here are the narrowest lanes that hold a window's sum, and the
// products that make a code of it.
#include "kernels/pooling.h"

#include <functional>

#include "kernels/rows.h"

namespace kernels {
namespace {

// From sums to codes, 32 at a time, as `rescale` does it for one. `Work` holds every product on the way.
template <class Work> class mean {
 public:
  mean(rescale const& change, uint32_t of, uint32_t largest_code)
      : change_(change), of_(of), largest_code_(largest_code) {}

  template <class Sums> Sums operator()(Sums const& sums, uint32_t pixels) {
    if (pixels != pixels_) prepare(pixels);
    // Copies, which the compiler knows to stay the same.
    Work const factor = factor_, zeros = zeros_, far = far_, largest_code = largest_code_;
    Work const zero_out = change_.zero_out, half = (Work(1) << change_.factor.right) >> 1;
    int const right = change_.factor.right;
    Sums codes;
    for (int i = 0; i < 32; ++i) {
      Work steps = Work(sums[i]) - zeros;
      if constexpr (sizeof(Work) == 8) steps = std::clamp(steps, -far, far);
      Work const scaled = round_shift(steps * factor, 15);
      codes[i] = std::clamp<Work>(((scaled + half) >> right) + zero_out, 0, largest_code);
    }
    return codes;
  }

 private:
  [[gnu::noinline]] void prepare(uint32_t pixels) {
    constexpr int64_t largest_product = int64_t(1) << 61;  // saturates, as more would
    int64_t multiplier = change_.factor.multiplier;
    if (pixels != of_ && pixels != 0) {
      int64_t const fraction = ((int64_t(of_) << 16) + pixels / 2) / pixels;
      multiplier = std::min<int64_t>(round_shift(multiplier * fraction, 16), INT32_MAX);
    }
    int64_t const factor = std::min(multiplier << change_.factor.left, largest_product);
    pixels_ = pixels;
    factor_ = Work(factor);
    zeros_ = Work(int64_t(pixels) * change_.zero_in);
    far_ = saturate<Work>(largest_product / std::max<int64_t>(factor, 1));
  }

  rescale const change_;
  uint32_t const of_;
  Work const largest_code_;
  uint32_t pixels_ = ~0u;  // that the rest is prepared for
  Work factor_ = 0, zeros_ = 0, far_ = 0;
};

// In lanes of type Sum, and with products of type Work.
template <class Row, class Sum, class Work>
void average(view const& out, view const& in, window const& k, rescale const& change, uint32_t of) {
  mean<Work> const to_codes(change, of, std::numeric_limits<typename Row::element>::max());
  pool_rows<Row, Sum>(out, in, k, std::plus(), to_codes);
}

// The products are as large as those of `of` pixels, however many a window has.
bool products_fit_32_bits(rescale const& change, uint32_t of, double largest_code) {
  double const largest_sum = (largest_code + std::abs(double(change.zero_in))) * of;
  return std::ldexp(largest_sum, 15 + change.factor.left) < 0x1p30 && change.factor.right < 31 &&
         std::abs(double(change.zero_out)) < 0x1p30;
}

}  // namespace

void max_pool(view const& out, view const& in, window const& k) {
  auto const larger = [](auto a, auto b) { return a > b ? a : b; };
  with_rows({out, in}, [&]<class Row>(std::type_identity<Row>) {
    pool_rows<Row, typename Row::element>(out, in, k, larger, [](auto largest, uint32_t) { return largest; });
  });
}

void average_pool(view const& out, view const& in, window const& k, rescale const& change, uint32_t of) {
  with_rows({out, in}, [&]<class Row>(std::type_identity<Row>) {
    using T = typename Row::element;
    constexpr double largest_code = std::numeric_limits<T>::max();
    double const largest_sum = largest_code * std::min(k.height, in.size[1]) * std::min(k.width, in.size[2]);
    if constexpr (sizeof(T) == 1)
      if (largest_sum <= UINT16_MAX && products_fit_32_bits(change, of, largest_code))
        return average<Row, uint16_t, int32_t>(out, in, k, change, of);
    if (largest_sum <= UINT32_MAX) return average<Row, uint32_t, int64_t>(out, in, k, change, of);
    average<any_row<T>, uint64_t, int64_t>(out, in, k, change, of);  // too rare to be fast
  });
}

}  // namespace kernels
