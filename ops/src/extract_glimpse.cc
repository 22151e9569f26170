// Windows of one size, cut out of each image at a place of its own. What lies outside is 0 or noise.
#include <cmath>

#include "include/op_unit.h"
#include "include/random.h"
#include "include/rule_shapes.h"

using cls::Int32, cls::PlainFloat;

namespace {

// The values are the numbers a graph passes as its noise operand, and zeros must stay the last, as
// it is the upper bound of the check in ExtractGlimpseFull_impl. With raw_zeros the gap gets zero
// bytes; with zeros it gets the number 0, written through the output's encoding.
enum Filling : uint8_t { raw_zeros, uniform, normal, zeros };

// Numbers like those of an image. Every image begins with the same random ones.
class Noise {
 public:
  Noise(Filling how, values const& image) : how_(how) {
    double sum = 0, squares = 0;
    uint64_t n = 0;
    float low = 255, high = 0;
    auto const each_number = [&](auto f) {
      kernels::each_coords(image.at.size,
                           [&](coords c) { f(image.codes->read_float(image.at.at<void>(c))); });
    };
    // The bounds are whole numbers: an image from 10.7 to 200.2 gives a start of 10 and a factor
    // of 190.
    if (how == uniform) {
      each_number([&](float x) {
        low = std::min(low, float(kernels::to_int(std::trunc(x))));
        high = std::max(high, float(kernels::to_int(std::trunc(x))));
      });
      factor_ = high - low;
      start_ = low;
    } else if (how == normal) {
      // The mean needs a full pass of its own before the deviations from it can be summed.
      each_number([&](float x) { sum += x, ++n; });
      start_ = float(sum / double(n));
      each_number([&](float x) { squares += (x - start_) * (x - start_); });
      factor_ = float(std::sqrt(squares));
    }
  }

  float operator()() {
    if (how_ == zeros) return 0;
    int64_t bits = 0;
    // Twelve uniform numbers between 0 and 1 add up to a mean of 6 and a variance of 1, so their
    // sum less 6 is close to a normal distribution.
    int const terms = how_ == normal ? 12 : 1;
    for (int i = 0; i < terms; ++i) bits += random_() >> 1;
    float const centre = how_ == normal ? 6 : 0;
    return (float(bits) * 0x1p-30f - centre) * factor_ + start_;
  }

 private:
  Filling const how_;
  float factor_ = 0, start_ = 0;
  Random random_{0};
};

// From one row or column to another, which is not part of it.
struct Stretch {
  // Half open: `to` is the first row or column behind the stretch.
  int64_t from, to;
  bool empty() const { return from >= to; }
};

// What a window of `size` pixels from `start` on has of an image of `extent`.
Stretch inside(int64_t start, int64_t size, int64_t extent) {
  // A window of 10 from -3 on an image of 5 gives 3 to 8, the window pixels that show image pixels
  // 0 to 5. A window wholly outside has both ends clamped to the same value, which makes it empty.
  return {std::clamp<int64_t>(-start, 0, size), std::clamp<int64_t>(extent - start, 0, size)};
}

// Fills all of the window but the part the image covers, in four bands. The corners belong to two
// bands and are written twice, so the order of the bands decides which random numbers end up
// where.
void fill_with(Noise noise, values const& glimpse, Stretch rows, Stretch columns) {
  int64_t const height = glimpse.at.size[1], width = glimpse.at.size[2];
  auto const fill = [&](Stretch h, Stretch w) {
    for (int64_t y = h.from; y < h.to; ++y)
      for (int64_t x = w.from; x < w.to; ++x)
        for (uint32_t d = 0; d < glimpse.at.size[3]; ++d)
          glimpse.codes->write_float(glimpse.at.at<void>({0, uint32_t(y), uint32_t(x), d}), noise());
  };
  Stretch const all_rows = {0, height}, all_columns = {0, width};
  if (rows.empty() || columns.empty()) return fill(all_rows, all_columns);
  fill(all_rows, {columns.to, width});
  fill(all_rows, {0, columns.from});
  fill({rows.to, height}, all_columns);
  fill({0, rows.from}, all_columns);
}

}  // namespace

template <class T>
int ExtractGlimpseFull_impl(T& out, T const& in, Int32 const& sizes, PlainFloat const& offsets,
                            Tensor const& centered, Tensor const& normalized, Tensor const& noise) {
  values const glimpses = out, images = in;
  auto const [n, height, width, depth] = images.at.size;
  std::array<int32_t, 2> size;
  uint64_t const places = offsets.total_storage_elements(), step = offsets.dim(3);
  // The last image needs two floats from (n - 1) * step on. The test of n > 0 keeps the unsigned n
  // - 1 from wrapping.
  if (!record(sizes, size) || size[0] < 0 || size[1] < 0 ||
      glimpses.at.size != coords{n, uint32_t(size[0]), uint32_t(size[1]), depth} ||
      (n > 0 && (n - 1) * step + 2 > places))
    return status::error;
  uint8_t const mode = uint8_t(whole_value(noise));
  Filling const filling = mode <= zeros ? Filling(mode) : raw_zeros;

  for (uint32_t b = 0; b < n; ++b) {
    float const* const place = static_cast<float const*>(offsets.raw_data()) + b * step;
    auto const start = [&](int axis, uint32_t extent) -> int64_t {
      float at = place[axis];
      // Scaling has to come before centring, which works in pixels. For an extent of 100, a
      // normalized and centred 0.5 becomes 50, then 50 + 25 = 75; a window of 20 around it starts
      // at 65.
      if (whole_value(normalized)) at *= float(extent);
      if (whole_value(centered)) at = float(extent) * 0.5f + at * 0.5f;
      return kernels::to_int(std::trunc(at - float(size[axis]) * 0.5f));
    };
    int64_t const top = start(0, height), left = start(1, width);
    Stretch const rows = inside(top, size[0], height), columns = inside(left, size[1], width);
    values const glimpse = part(glimpses, {b, 0, 0, 0}, {1, uint32_t(size[0]), uint32_t(size[1]), depth});
    values const image = part(images, {b, 0, 0, 0}, {1, height, width, depth});

    bool const all = rows.to - rows.from == size[0] && columns.to - columns.from == size[1];
    if (!all && filling == raw_zeros) {
      uint32_t const zero = 0;
      kernels::copy_window(glimpse.at, range(image.at, 1, 0, 0), {}, &zero);
    } else if (!all) {
      fill_with({filling, image}, glimpse, rows, columns);
    }
    // Without any overlap there is nothing to copy, and the offsets into the image computed below
    // could lie outside it.
    if (rows.empty() || columns.empty()) continue;
    coords const common = {1, uint32_t(rows.to - rows.from), uint32_t(columns.to - columns.from), depth};
    // The sums cannot be negative here: with top = -3, rows.from is 3 and the copy starts at image
    // row 0.
    assign_repeated(part(glimpse, {0, uint32_t(rows.from), uint32_t(columns.from), 0}, common),
                    part(image, {0, uint32_t(top + rows.from), uint32_t(left + columns.from), 0}, common));
  }
  return 0;
}

void extract_glimpse_ops() {
  using namespace cls;
  each_class<PlainFloat, QuantUint8>(
      []<class T>() { op<ExtractGlimpseFull_impl<T>>("ExtractGlimpse", DEFAULT, uses_zel); });
}

namespace rules {

void extract_glimpse_rules() {
  Trees const others = list("Centered", "Normalized", "Noise");
  Tree const flat = through("ForceFormat_Flat", "In");
  // The operands change places: the implementation takes the window sizes before the offsets.
  rule(1000, Op("TKA_ExtractGlimpse", "In", "Offset", "Glimpses", others), ALWAYS,
       Op("ExtractGlimpse", flat, "Glimpses", "Offset", others));
  fixed_encoding({"TKA_ExtractGlimpse", "ExtractGlimpse"});  // it may fill with a code
}

}  // namespace rules
