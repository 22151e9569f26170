/*
 * Runs the float convolution of one tile with random shapes and steps and demands the same bits as
 * a plain loop. Its inputs and its output lie in `guarded_floats`, each exactly as long as the
 * tile reaches, so a read or write past the end crashes. `plain` fills in the wanted numbers from
 * the same tile before the kernel writes its output.
 */
#include "kernels/float_conv.h"

#include <sys/mman.h>
#include <unistd.h>

#include "tests/support/images.h"

using kernels::float_tile;
using namespace test;

namespace {

// Random numbers that end where no memory follows: whoever reads or writes beyond them crashes.
class guarded_floats {
 public:
  explicit guarded_floats(size_t n) : n_(n), page_(size_t(sysconf(_SC_PAGESIZE))) {
    // The size is rounded up to whole pages, with one more page after them that can't be touched.
    bytes_ = (n * sizeof(float) + page_ - 1) / page_ * page_;
    memory_ = static_cast<char*>(
        mmap(nullptr, bytes_ + page_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    if (memory_ == MAP_FAILED || mprotect(memory_ + bytes_, page_, PROT_NONE) != 0) throw std::bad_alloc();
    std::generate_n(data(), n, any_number);
  }
  guarded_floats(guarded_floats const&) = delete;
  ~guarded_floats() { munmap(memory_, bytes_ + page_); }
  // Counts back from the closed page, so that element n is already the first forbidden byte. The
  // slack from rounding lies before the numbers, where an access would not crash.
  float* data() const { return reinterpret_cast<float*>(memory_ + bytes_) - n_; }
  std::vector<float> all() const { return {data(), data() + n_}; }

 private:
  static float any_number() {
    static constexpr float special[] = {0.0f, -0.0f, INFINITY, -INFINITY, NAN, 1e-40f};
    // One number in a thousand is a special one; the others lie between -2 and 2.
    return up_to(999) ? float(int32_t(random_number())) * 0x1p-30f : special[up_to(5)];
  }
  size_t n_, page_, bytes_;
  char* memory_;
};

// Of all the NaNs, any will do.
bool same_bits(float a, float b) { return (a != a && b != b) || std::memcmp(&a, &b, sizeof a) == 0; }

float plain(float_tile const& t, uint32_t pixel, uint32_t output) {
  // Float sums depend on their order. The start comes first, then rows, columns and inputs, and
  // the kernel must add in an order that gives the same bits.
  float sum = t.start[pixel * t.next_start + output];
  for (uint32_t y = 0; y < t.rows; ++y)
    for (uint32_t x = 0; x < t.columns; ++x)
      for (uint32_t i = 0; i < t.inputs; ++i) {
        float const* const seen =
            t.image.first + pixel * t.image.next_pixel + y * t.image.row + x * t.image.column;
        sum += seen[i + (t.depthwise ? output : 0)] *
               t.weights.first[y * t.weights.row + x * t.weights.column + i * t.weights.input + output];
      }
  if (t.scale) sum *= t.scale[output];
  // The comparison also turns NaN and -0.0 into 0.0, since neither is greater than 0.
  if (t.rectified) sum = std::min(sum > 0 ? sum : 0.0f, t.most);
  return sum;
}

TEST(FloatConvolution, HasTheBitsOfThePlainLoop) {
  for (int round = 0; round < 1000; ++round) {
    float_tile t = {.pixels = 1 + up_to(float_tile::most_pixels - 1),
                    .outputs = 1 + up_to(float_tile::most_outputs - 1),
                    .depthwise = up_to(1) == 1,
                    .start = nullptr};
    // Rows, columns and inputs may be 0; then nothing is added and the start alone is scaled and
    // limited.
    t.rows = up_to(3), t.columns = up_to(3), t.inputs = t.depthwise ? 1 : up_to(9);
    t.image = {nullptr, up_to(40), up_to(99), up_to(20)};
    t.weights = {nullptr, up_to(99), up_to(99), up_to(40)};
    // A step of 0 lets all pixels share one row of start values.
    t.next_start = up_to(1) * (t.outputs + up_to(2));
    t.rectified = up_to(1), t.most = up_to(1) ? 1.5f : INFINITY;

    // The distance to the last of n items, or 0 if there are none. These distances plus the length
    // of the last run give the exact size of a buffer.
    auto const last = [](uint32_t n, ptrdiff_t step) { return n ? (n - 1) * step : 0; };
    guarded_floats const start(last(t.pixels, t.next_start) + t.outputs), scale(t.outputs);
    guarded_floats const image(last(t.pixels, t.image.next_pixel) + last(t.rows, t.image.row) +
                               last(t.columns, t.image.column) + (t.depthwise ? t.outputs : t.inputs));
    guarded_floats const weights(last(t.rows, t.weights.row) + last(t.columns, t.weights.column) +
                                 last(t.inputs, t.weights.input) + t.outputs);
    t.start = start.data(), t.image.first = image.data(), t.weights.first = weights.data();
    if (up_to(1)) t.scale = scale.data();

    ptrdiff_t const next_pixel = t.outputs + up_to(3);
    guarded_floats const out(last(t.pixels, next_pixel) + t.outputs);
    // Copied before the kernel runs, so the gaps between pixels keep their old numbers and a stray
    // write into one is noticed.
    std::vector<float> wanted = out.all();
    for (uint32_t p = 0; p < t.pixels; ++p)
      for (uint32_t o = 0; o < t.outputs; ++o) wanted[p * next_pixel + o] = plain(t, p, o);
    t.compute(out.data(), next_pixel);
    ASSERT_TRUE(std::ranges::equal(out.all(), wanted, same_bits))
        << t.pixels << " pixels, " << t.outputs << " outputs, depthwise " << t.depthwise;
  }
}

}  // namespace
