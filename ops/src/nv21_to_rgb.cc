// Camera frames to RGB. A frame is a plane of brightness and, behind it, a plane with a pair of colour codes
// for every 2 x 2 pixels.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "kernels/pixels.h"

using cls::QuantUint8, cls::QuantUint8_TCM;

namespace {

// What the colour pair adds to a channel, in 16384ths.
struct Mix {
  int32_t u, v, offset;
  Mix(float from_u, float from_v)
      : u(kernels::to_int(from_u * 16384)),
        v(kernels::to_int(from_v * 16384)),
        offset(kernels::to_int((from_u + from_v) * -(128 * 16384))) {}
  uint8_t operator()(uint8_t brightness, uint8_t cu, uint8_t cv) const {
    int32_t const x = 256 * brightness + ((offset + v * cv + u * cu) >> 6);
    return uint8_t(std::clamp(x, 0, 65535) >> 8);
  }
};

// Channel by channel, which the compiler does in vectors, and then interleaved.
void convert_row(uint8_t* rgb, uint8_t const* brightness, uint8_t const* colours, uint32_t width) {
  Mix const mixes[3] = {{0.0f, 1.403f}, {-0.344f, -0.714f}, {1.773f, 0.0f}};
  constexpr size_t most = 64;
  for (size_t x = 0; x < width; x += most) {
    size_t const n = std::min(most, width - x);
    uint8_t u[most], v[most], channel[3][most];
    for (size_t i = 0; i < n; i += 2) {
      v[i] = v[i + 1] = colours[x + i];
      u[i] = u[i + 1] = colours[x + i + 1];
    }
    for (int c = 0; c < 3; ++c)
      for (size_t i = 0; i < n; ++i) channel[c][i] = mixes[c](brightness[x + i], u[i], v[i]);
    for (size_t i = 0; i < n; ++i)
      for (int c = 0; c < 3; ++c) rgb[3 * (x + i) + c] = channel[c][i];
  }
}

}  // namespace

template <class T> int nv21_to_rgb_zel_impl(T& out, T const& in) {
  kernels::view const to = view_of(out), from = view_of(in);
  auto const [images, height, width, channels] = to.size;
  if (height % 2 || width % 2 || channels != 3 || from.size[3] != 1 ||
      !contains(in, {0, height, 0, 0}, {images, height / 2, width, 1}))
    return status::error;
  each_row(to, [&](coords c) {
    convert_row(to.at<uint8_t>(c), from.at<uint8_t>(c), from.at<uint8_t>({c[0], height + c[1] / 2, 0, 0}),
                width);
  });
  return 0;
}

void nv21_to_rgb_ops() {
  each_class<QuantUint8, QuantUint8_TCM>(
      []<class T>() { op<nv21_to_rgb_zel_impl<T>>("Nv21ToRgb", SNAIL, uses_zel); });
}

namespace rules {

void nv21_to_rgb_rules() {
  Tree const convert = Op("Nv21ToRgb", "in"), client = Op("TKA_Nv21ToRgb", "in", "order");
  // It takes flat tensors only.
  auto const flat = [](Tree x) { return Op("Nv21ToRgb", like("in", Op("ForceFormat_Flat", x))); };

  // A frame may come as one row of bytes.
  Size const rows = 3 * DIM("*", 1) / 2;
  Tree const frame = shaped(gen_Shape(DIM("*", 0), rows, DIM("*", 2), 1), typed("in", Op("Reshape", "in")));
  rule(1000, client,
       CONST_INT("order", 0) == 0 && DIM("*", 0) == DIM("in", 2) && DIM("in", 3) == DIM("*", 2) * rows,
       Op("Nv21ToRgb", frame));
  rule(1001, client, CONST_INT("order", 0) == 0, flat("in"));

  fixed_encoding({"TKA_Nv21ToRgb", "Nv21ToRgb"});
  split(2000, convert, 0, 1, {"in"});
  push_out(4020, {.op = convert, .data = {"in"}, .operands = flats});
}

}  // namespace rules
