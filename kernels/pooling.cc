// `pool_rows` does the walk. What is chosen here are the narrowest lanes that hold a window's sum, and the
// products that make a code of it.
#include "kernels/pooling.h"

#include <functional>

#include "kernels/rows.h"

namespace kernels {
namespace {

// The pixels of a window that lie inside the image.
struct rectangle {
  uint32_t top, left, bottom, right;
  uint32_t pixels() const { return (bottom - top) * (right - left); }
};
inline rectangle inside(coords const& image, window const& k, uint32_t row, uint32_t column) {
  auto const within = [](int64_t at, uint32_t end) { return uint32_t(std::clamp<int64_t>(at, 0, end)); };
  int64_t const top = int64_t(row) * k.stride_h + k.top, left = int64_t(column) * k.stride_w + k.left;
  return {within(top, image[1]), within(left, image[2]), within(top + k.height, image[1]),
          within(left + k.width, image[2])};
}

// Each output pixel is done(a, n): n pixels of its window lie inside the image, and `add` combined them, from
// 0 on and in any order. V is the narrowest lane that holds the result; a wider one costs up to ten times.
// Windows that touch or overlap share the columns under them; others go one by one.
template <class Row, class V, class Add, class Done> class window_walk {
 public:
  window_walk(view const& out, view const& in, window const& k, Add add, Done done)
      : out_(out), in_(in), k_(k), add_(add), done_(done) {}

  void run() {
    bool const share_columns = k_.stride_w >= 1 && k_.stride_w <= k_.width && k_.width <= most_columns;
    if (!share_columns) return each_pixel(out_, [this](coords c) { one_window(c); });
    uint32_t const band = (most_columns - k_.width) / k_.stride_w + 1;
    each_row(out_, [&](coords c) {
      for (; c[2] < out_.size[2]; c[2] += band) neighbouring_windows(c, std::min(band, out_.size[2] - c[2]));
    });
  }

 private:
  static constexpr uint32_t most_columns = 64;

  [[gnu::flatten]] void one_window(coords c) {
    rectangle const r = inside(in_.size, k_, c[1], c[2]);
    x32<V> all = {};
    for (uint32_t y = r.top; y < r.bottom; ++y)
      Row(in_, {c[0], y, 0, c[3]}).each(r.left, r.right, [&](uint32_t, auto pixel) {
        all = add_(all, pixel.template load<V>());
      });
    Row(out_, c)[0].store(done_(all, r.pixels()));
  }

  // The columns under `count` windows from c on are combined from top to bottom first, each of them once.
  [[gnu::flatten]] void neighbouring_windows(coords c, uint32_t count) {
    uint32_t const width = k_.width, stride = k_.stride_w, span = (count - 1) * stride + width;
    int64_t const left = int64_t(c[2]) * stride + k_.left;
    rectangle const r = inside(in_.size, {k_.height, span, k_.stride_h, stride, k_.top, k_.left}, c[1], c[2]);
    uint32_t const begin = uint32_t(std::clamp<int64_t>(r.left - left, 0, span));
    uint32_t const end = r.pixels() ? begin + (r.right - r.left) : begin;

    x32<V> columns[most_columns];  // 0 outside the image
    for (uint32_t x = 0; x < begin; ++x) columns[x] = x32<V>{};
    for (uint32_t x = end; x < span; ++x) columns[x] = x32<V>{};
    for (uint32_t y = r.top; y < r.bottom; ++y)
      Row(in_, {c[0], y, uint32_t(left), c[3]}).each(begin, end, [&](size_t x, auto pixel) {
        columns[x] = add_(y == r.top ? x32<V>{} : columns[x], pixel.template load<V>());
      });

    Done done = done_;  // a copy that no store can touch
    auto const windows = [&](auto width) {
      Row(out_, c).each(0, count, [&](uint32_t i, auto pixel) {
        uint32_t const x = i * stride;
        x32<V> all = columns[x];
        for (size_t j = 1; j < width; ++j) all = add_(all, columns[x + j]);
        uint32_t const columns_inside = std::clamp(x + width, begin, end) - std::clamp(x, begin, end);
        pixel.store(done(all, (r.bottom - r.top) * columns_inside));
      });
    };
    if (width == 2)  // the common ones as constants
      windows(std::integral_constant<uint32_t, 2>());
    else if (width == 3)
      windows(std::integral_constant<uint32_t, 3>());
    else
      windows(width);
  }

  view const out_, in_;
  window const k_;
  Add add_;
  Done done_;
};

template <class Row, class V, class Add, class Done>
void pool_rows(view const& out, view const& in, window const& k, Add add, Done done) {
  window_walk<Row, V, Add, Done>(out, in, k, add, done).run();
}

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
