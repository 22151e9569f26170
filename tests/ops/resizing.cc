// Resizes, by any ratio and with each way to count the pixels.
#include "tests/support/surroundings.h"

namespace test {
namespace {

struct Resize {
  coords in;
  uint32_t height, width;
  bool corners = false, centres = false;

  coords out() const { return {in[0], height, width, in[3]}; }
  // Where row or column i of the output lies in the input.
  double place(int axis, uint32_t i) const {
    double const n = in[axis], m = out()[axis];
    double const at = corners && m > 1 ? i * (n - 1) / (m - 1)
                      : centres        ? (i + 0.5) * n / m - 0.5
                                       : i * n / m;
    return std::clamp(at, 0.0, n - 1);
  }
};

Resize const resizes[] = {{{1, 9, 7, 40}, 18, 14, false, true},
                          {{1, 9, 9, 33}, 36, 36},
                          {{1, 5, 5, 21}, 17, 33, true},
                          {{2, 1, 1, 300}, 9, 40},
                          {{1, 16, 20, 3}, 8, 10, false, true},
                          {{1, 3, 100, 5}, 2, 9},
                          {{1, 20, 130, 5}, 9, 17, false, true},
                          {{1, 7, 9, 8}, 7, 9},
                          {{1, 9, 7, 33}, 17, 13},
                          {{1, 3, 5, 70}, 24, 40}};

TEST(Resizing, IsBilinear) {
  for (Format const& in : {floats, bytes, words})
    for (Resize const& r : resizes)
      for (Format const& out : {in, in.type == DType::QUint8 ? finer_bytes : in}) {
        auto const between = [&](Nodes const& x, coords c) {
          double const y = r.place(1, c[1]), z = r.place(2, c[2]);
          auto const at = [&](double row, double column) {
            return x[0].at({c[0], uint32_t(std::min<double>(row, r.in[1] - 1)),
                            uint32_t(std::min<double>(column, r.in[2] - 1)), c[3]});
          };
          double const h = y - std::floor(y), w = z - std::floor(z);
          return float((1 - h) * ((1 - w) * at(y, z) + w * at(y, z + 1)) +
                       h * ((1 - w) * at(y + 1, z) + w * at(y + 1, z + 1)));
        };
        expect_right_everywhere({"TKA_ResizeBilinear",
                                 {data(r.in, in), integer(r.corners), integer(r.centres)},
                                 {{r.out(), out, between}},
                                 {.tolerance = in.type == DType::QUint8 ? 1.0f : 128.0f}});
      }
}

TEST(Resizing, TakesTheNearestPixel) {
  for (Format const& in : {floats, bytes, words, integers})
    for (Resize const& r : resizes)
      for (Format const& out : {in, in.type == DType::QUint8 ? finer_bytes : in}) {
        auto const along = [&](int axis, uint32_t i) {
          uint32_t const n = r.in[axis], m = r.out()[axis];
          if (r.corners) return uint32_t(std::floor(r.place(axis, i) + 0.5));
          if (r.centres) return uint32_t((i + 0.5) * n / m);
          return m == 2 * n - 1 ? i / 2 : uint32_t(uint64_t(i) * n / m);
        };
        auto const nearest = [&](Nodes const& x, coords c) {
          return x[0].at({c[0], along(1, c[1]), along(2, c[2]), c[3]});
        };
        expect_right_everywhere({"TKA_ResizeNearestNeighbor",
                                 {data(r.in, in), integer(r.corners), integer(r.centres)},
                                 {{r.out(), out, nearest}},
                                 {.tolerance = out.codes == in.codes ? 0.0f : 1.0f}});
      }
}

}  // namespace
}  // namespace test
