// Local response normalisation: x * (bias + alpha * s) ^ -beta, where s is the sum of the squares around x.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/real_runs.h"
#include "kernels/exponential.h"

using cls::Int32, cls::PlainFloat;

namespace {

// How far the squares go: along the channels, or over neighbouring pixels.
struct Around {
  int64_t channels = 0, pixels = 0;
  Around(int32_t radius, float mode) {
    if (std::trunc(mode) == 0) channels = radius;
    if (std::trunc(mode) == 1) pixels = radius;
  }
};

// Adds to each sum the square of the element that lies so far from that of the run, if there is one.
void add_squares(float* sums, coords run, values const& in, coords at, std::array<int64_t, 4> distance) {
  coords first, begin, size;  // where it begins in the run, and in the tensor
  for (int i = 0; i < 4; ++i) {
    int64_t const from = at[i] + distance[i], inside = std::max<int64_t>(from, 0),
                  end = std::min<int64_t>(from + run[i], in.at.size[i]);
    if (inside >= end) return;
    first[i] = uint32_t(inside - from), begin[i] = uint32_t(inside), size[i] = uint32_t(end - inside);
  }
  float others[run_length];
  read_run(in, begin, size, others);
  if (size[3] == run[3]) size = {1, 1, 1, size[2] * size[3]};  // nothing lies between them
  for (uint32_t c = 0; c < size[2]; ++c) {
    float* const to = sums + (first[2] + c) * run[3] + first[3];
    float const* const from = others + c * size[3];
    for (uint32_t i = 0; i < size[3]; ++i) to[i] += from[i] * from[i];
  }
}

// The same for all distances up to `radius` along the channels of whole pixels, which are x. With as many
// zeros between the pixels, no channel is the last one.
void add_squares_of_channels(float* sums, float const* x, coords run, uint32_t radius) {
  uint32_t const pixels = run[2], depth = run[3], distance = depth + radius, n = pixels * distance - radius;
  float squares[3 * run_length], spread[2 * run_length];
  std::fill_n(squares, n + 2 * radius, 0.0f);
  for (uint32_t p = 0; p < pixels; ++p)
    for (uint32_t i = 0; i < depth; ++i) {
      float const channel = x[p * depth + i];
      squares[radius + p * distance + i] = channel * channel;
    }
  for (uint32_t i = 0; i < n; ++i) {
    float sum = 0;
    for (uint32_t shift = 0; shift <= 2 * radius; ++shift) sum += squares[i + shift];
    spread[i] = sum;
  }
  for (uint32_t p = 0; p < pixels; ++p) std::copy_n(spread + p * distance, depth, sums + p * depth);
}

int normalise(values const& out, values const& in, Around const& around, float bias, float alpha,
              float beta) {
  if (out.at.size != in.at.size) return status::error;
  auto const radius = [&](int64_t wanted, int axis) { return std::min<int64_t>(wanted, in.at.size[axis]); };
  int64_t const rows = radius(around.pixels, 1), columns = radius(around.pixels, 2),
                channels = radius(around.channels, 3);
  each_run(in.at.size, [&](coords at, coords run) {
    uint32_t const n = run[2] * run[3];
    float sums[run_length], x[run_length];
    std::fill_n(sums, n, 0.0f);
    read_run(in, at, run, x);
    if (rows == 0 && columns == 0 && channels >= 0 && run[3] == in.at.size[3])
      add_squares_of_channels(sums, x, run, uint32_t(channels));
    else
      for (int64_t h = -rows; h <= rows; ++h)
        for (int64_t w = -columns; w <= columns; ++w)
          for (int64_t d = -channels; d <= channels; ++d) add_squares(sums, run, in, at, {0, h, w, d});
    // One after the other: in a single loop, too few of the long chains would be on the way at a time.
    kernels::run([=](float sum) { return kernels::logarithm(bias + alpha * sum) * -beta; }, n, sums, sums);
    kernels::run([](float x, float log) { return x * kernels::exponential(log); }, n, x, x, sums);
    write_run(out, at, run, x);
  });
  return 0;
}

}  // namespace

template <class T>
int lrn_impl(T& out, T const& in, Int32 const& radius, PlainFloat const& bias, PlainFloat const& alpha,
             PlainFloat const& beta, Tensor const& mode) {
  int32_t r;
  if (!record(radius, r)) return status::error;
  return normalise(out, in, {r, value(mode)}, value(bias), value(alpha), value(beta));
}

void lrn_ops() {
  op<lrn_impl<Tensor>>("LRN");
  each_class<cls::QUint8Crouton, cls::QUint8Crouton_TCM>(
      []<class T>() { op<lrn_impl<T>>("LRN", SNAIL, uses_zel); });
}

namespace rules {

void lrn_rules() {
  Tree const lrn = Op("LRN", "In", "Radius", "Bias", "Alpha", "Beta", "Mode");
  rule(1000, Op("TKA_Lrn", "In", "Alpha", "Beta", "Bias", "Radius", "Mode"), ALWAYS, lrn);

  // Never through a window.
  split(2000, lrn, 0, 1, {"In"});
  split(2001, lrn, 3, 256, {"In"}, CONST_INT("Mode", 0) == 1);
  split(2008, lrn, 1, TILE_HEIGHT, {"In"}, CONST_INT("Mode", 0) == 0);

  runs_on_croutons_in_vtcm({.op = lrn, .data = {"In"}});
}

}  // namespace rules
