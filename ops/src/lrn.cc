// Local response normalisation: x * (bias + alpha * s) ^ -beta, where s is the sum of the squares around x.
#include "include/op_unit.h"
#include "include/rule_families.h"

using cls::Int32, cls::PlainFloat;

namespace {

constexpr uint32_t most = 256;  // channels at once

// How far the squares go: along the channels, or over neighbouring pixels.
struct Around {
  int64_t channels = 0, pixels = 0;
  Around(int32_t radius, float mode) {
    if (std::trunc(mode) == 0) channels = radius;
    if (std::trunc(mode) == 1) pixels = radius;
  }
};

// Adds up the squares around each of n channels of a pixel, from c on, in the order of the channels.
void add_squares(float* sums, uint32_t n, values const& in, coords c, int64_t radius) {
  int64_t const depth = in.at.size[3];
  radius = std::min(radius, depth);
  for (int64_t from = -radius; from <= radius; from += most) {
    uint32_t const steps = uint32_t(std::min<int64_t>(most, radius - from + 1));
    int64_t const first = c[3] + from, begin = std::clamp<int64_t>(first, 0, depth),
                  end = std::clamp<int64_t>(first + steps + n - 1, 0, depth);
    float squares[2 * most] = {};  // beyond the channels there are none
    float* const inside = squares + (begin - first);
    if (begin < end) read_channels(in, {c[0], c[1], c[2], uint32_t(begin)}, uint32_t(end - begin), inside);
    for (float& x : squares) x *= x;
    for (uint32_t step = 0; step < steps; ++step)
      for (uint32_t i = 0; i < n; ++i) sums[i] += squares[step + i];
  }
}

int normalise(values const& out, values const& in, Around const& around, float bias, float alpha,
              float beta) {
  if (out.at.size != in.at.size) return status::error;
  auto const [images, rows, columns, depth] = in.at.size;
  auto const window = [&](uint32_t at, uint32_t length) {
    auto const inside = [&](int64_t x) { return uint32_t(std::clamp<int64_t>(x, 0, length)); };
    return std::pair(inside(at - around.pixels), inside(at + around.pixels + 1));
  };
  kernels::each_coords({images, rows, columns, (depth + most - 1) / most}, [&](coords c) {
    c[3] *= most;
    uint32_t const n = std::min(most, depth - c[3]);
    auto const [top, bottom] = window(c[1], rows);
    auto const [left, right] = window(c[2], columns);
    float sums[most] = {}, x[most];
    for (uint32_t h = top; h < bottom; ++h)
      for (uint32_t w = left; w < right; ++w) add_squares(sums, n, in, {c[0], h, w, c[3]}, around.channels);
    read_channels(in, c, n, x);
    for (uint32_t i = 0; i < n; ++i) x[i] *= expf(logf(bias + alpha * sums[i]) * -beta);
    write_channels(out, c, n, x);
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

  VtcmForm const form = {.op = lrn, .data = {"In"}};
  pull_in(4010, form);
  push_out(4010, form);
}

}  // namespace rules
