// Instance normalisation: each channel of an image gets mean 0 and variance 1, then a scale and a shift.
//
// Codes take three steps. Bands of rows are summed up, with their squares; the sums become a factor and an
// offset for each channel; and these are applied to the codes, band by band.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/patches.h"
#include "internal_includes/real_op.h"
#include "internal_includes/reduction.h"

using cls::Int32, cls::PlainFloat;
using kernels::view;

// ---- In real numbers

template <class T, class G, class B>
int instancenorm_impl(T& out, T const& in, G const& gamma, B const& beta, PlainFloat const& epsilon) {
  coords const size = view_of(in).size;
  // A gamma or beta without elements could not be repeated over the extents of the input.
  if (view_of(out).size != size || empty(view_of(gamma)) || empty(view_of(beta))) return status::error;
  values const scales = {repeated(view_of(gamma), size), gamma.interface()};
  values const shifts = {repeated(view_of(beta), size), beta.interface()};
  double const pixels = double(size[1]) * size[2], e = value(epsilon);

  // Rows and columns count as 1 here, so a run is a stretch of channels of one image, and image()
  // widens it again to all pixels of that image.
  each_run({size[0], 1, 1, size[3]}, [&](coords at, coords run) {
    auto const image = [&](values const& v) { return part(v, at, {1, size[1], size[2], run[3]}); };
    double sum[run_length], squares[run_length];
    for (double* const total : {sum, squares}) std::fill_n(total, run[3], 0.0);
    add_up(image(in), sum, run, std::plus<double>());
    add_up(image(in), squares, run, [](double sum, float x) { return sum + double(x) * x; });
    float mean[run_length], factor[run_length];
    // Variance is the mean of the squares less the square of the mean: pixels 1 and 3 give sums 4
    // and 10, so 5 - 2 * 2 = 1. Rounding can take a channel of equal pixels slightly below 0,
    // hence the limit before the root.
    for (uint32_t i = 0; i < run[3]; ++i) {
      double const exact_mean = sum[i] / pixels, variance = squares[i] / pixels - exact_mean * exact_mean;
      mean[i] = float(exact_mean);
      factor[i] = float(1 / std::sqrt(std::max(variance, 0.0) + e));
    }
    auto const by_channel = [run](void* const& numbers) {
      return values(kernels::flat(&numbers, sizeof(float), run),
                    &pelk::plain_interface<PlainInterface<float>>);
    };
    auto const normalize = [](float x, float mean, float factor, float scale, float shift) {
      return factor * ((x - mean) * scale) + shift;
    };
    // by_channel() takes the address of the pointer that it is given, so the pointers need names
    // that live until the numbers have been read.
    void *const means = mean, *const factors = factor;
    in_real_numbers(image(out), normalize, image(in), by_channel(means), by_channel(factors), image(scales),
                    image(shifts));
  });
  return 0;
}

// ---- Sums of codes and of their squares
//
// A tensor of these holds, for each image, band and channel, the low and the high word of both. Persisted,
// don't change.

namespace {

// In this order: codes low, codes high, squares low, squares high. The rule that shapes the sums
// spells out the same 4.
constexpr uint32_t words = 4;

// Of 32 channels.
struct Sums {
  // Even 256 codes of 65535 add up to 16776960, far below 2^32.
  static constexpr uint32_t channels = 32, most = 256;  // pixels at once
  uint64_t codes[channels] = {}, squares[channels] = {};

  // Sums of so few codes fit into 32 bits, as do those of the halves of their squares.
  template <class Code> void add(Code const* x, uint32_t pixels) {
    uint32_t sum[channels] = {}, low[channels] = {}, high[channels] = {};
    for (uint32_t p = 0; p < pixels; ++p, x += channels)
      for (uint32_t i = 0; i < channels; ++i) {
        // Widened first: 16-bit codes would multiply as signed int, and 65535 * 65535 = 4294836225
        // fits into 32 bits only without a sign.
        uint32_t const code = x[i], square = code * code;
        sum[i] += code;
        low[i] += square & 0xFFFF;
        high[i] += square >> 16;
      }
    for (uint32_t i = 0; i < channels; ++i) {
      codes[i] += sum[i];
      // Two codes of 300 have squares of 90000 = 1 * 65536 + 24464, so low is 48928, high is 2,
      // and the total is 48928 + 131072 = 180000.
      squares[i] += low[i] + (uint64_t(high[i]) << 16);
    }
  }

  // An output whose depth was rounded up to 32 gets zeros in the channels beyond the input.
  void store(view const& to, uint32_t image, uint32_t first) const {
    for (uint32_t i = 0; i < channels && first + i < to.size[3]; ++i) {
      auto const put = [&](uint32_t word, uint64_t sum) {
        *to.at<uint32_t>({image, 0, word, first + i}) = uint32_t(sum);
        *to.at<uint32_t>({image, 0, word + 1, first + i}) = uint32_t(sum >> 32);
      };
      put(0, codes[i]);
      put(2, squares[i]);
    }
  }
};

// Whatever rows come in are summed into band 0, so each band takes a call of its own with just its
// rows.
template <class Code> int add_up(Tensor& out, view const& in) {
  auto const [images, rows, columns, depth] = in.size;
  if (!contains(out, {}, {images, 1, words, depth})) return status::error;
  for (uint32_t image = 0; image < images; ++image)
    for (uint32_t d = 0; d < depth; d += Sums::channels) {
      Sums sums;
      Code pixels[Sums::most * Sums::channels] = {};  // channels that there are not stay 0
      void* buffer = pixels;
      uint32_t const n = std::min(Sums::channels, depth - d);
      view const channels = part(in, {image, 0, 0, d}, {1, rows, columns, n});
      each_patch(channels.size, Sums::most, [&](coords start, coords size) {
        // A pixel takes 32 places here even where only n channels exist, since Sums::add() steps
        // by 32.
        view const dense = kernels::flat(&buffer, sizeof(Code), {1, size[1], size[2], Sums::channels});
        copy(range(dense, 3, 0, n), part(channels, start, size));
        sums.add(pixels, size[1] * size[2]);
      });
      sums.store(view_of(out), image, d);
    }
  return 0;
}

}  // namespace

// Only the element type matters to the sums, so the two names below share this body.
template <class T> int instnorm_ref_tile_reduce(Int32& out, T const& in) {
  return add_up<ElementOf<T>>(out, view_of(in));
}
template <class T> int instnorm_q16_tile_reduce(Int32& out, T const& in) {
  return instnorm_ref_tile_reduce(out, in);
}
template <class T> int instnorm_q8_tile_reduce(Int32& out, T const& in) {
  return instnorm_ref_tile_reduce(out, in);
}

// ---- A factor and an offset for each channel, from codes to codes

int instnorm_param_reduce(PlainFloat& out, Int32 const& sums, PlainFloat const& gamma, PlainFloat const& beta,
                          PlainFloat const& epsilon, Number<DType::Float32> const& step_out,
                          Number<DType::Int32> const& zero_out, Number<DType::Float32> const& step_in,
                          Number<DType::Int32> const& pixels) {
  view const from = view_of(sums), to = view_of(out);
  auto const [images, bands, four, depth] = from.size;
  if (four != words || !contains(out, {}, {images, 1, 2, depth})) return status::error;
  // The variance is in squared input steps, so epsilon is brought to them: 0.01 at a step of 0.1
  // becomes 1.
  double const e = value(epsilon) / (step_in.value * step_in.value), n = pixels.value, step = step_out.value;
  kernels::each_coords({images, 1, 1, depth}, [&](coords c) {
    // Joins the two words of a sum and adds up the bands as whole numbers, before the change to
    // double.
    auto const sum = [&](uint32_t word) {
      uint64_t all = 0;
      for (uint32_t band = 0; band < bands; ++band)
        all += *from.at<uint32_t>({c[0], band, word, c[3]}) +
               (uint64_t(*from.at<uint32_t>({c[0], band, word + 1, c[3]})) << 32);
      return double(all);
    };
    // Codes 2 and 4 give sums 6 and 20, mean 3 and variance (20 - 6 * 3) / 2 = 1.
    double const codes = sum(0), mean = codes / n, variance = (sum(2) - codes * mean) / n;
    // All pixels of a channel without variance are its mean, of which a large factor would leave a rest.
    double const factor = variance > 0 ? value(gamma, {0, 0, 0, c[3]}) / std::sqrt(variance + e) / step : 0;
    // Pixels and mean are both codes, so the input's zero offset cancels out and is no operand.
    // With mean 3, factor 10, beta 0 and an output zero offset of 128, the offset is 98, and code
    // 4 becomes 4 * 10 + 98 = 138.
    double const offset = value(beta, {0, 0, 0, c[3]}) / step - factor * mean + zero_out.value;
    *to.at<float>(c) = float(factor);
    *to.at<float>({c[0], 0, 1, c[3]}) = float(offset);
  });
  return 0;
}

// ---- Applied

namespace {

// code * factor + offset, to the nearest code.
template <class Code> struct Applied {
  bool ties_up;  // or else to even

  Code operator()(Code code, float factor, float offset) const {
    constexpr float most = std::numeric_limits<Code>::max();
    float const x = std::fma(float(code), factor, offset);
    // The limits come before the conversion, which is undefined for a float beyond the integer's
    // range; NaN fails x > 0 and becomes 0. With ties_up, 2.5 becomes (5 + 1) >> 1 = 3; without,
    // it becomes 2 in the default rounding mode.
    float const inside = x > 0 ? (x < most ? x : most) : 0;
    return Code(ties_up ? (int32_t(2 * inside) + 1) >> 1 : int32_t(std::nearbyint(inside)));
  }
};

template <class Code> int apply(view const& out, view const& in, Tensor const& parameters, bool ties_up) {
  auto const [images, rows, columns, depth] = out.size;
  // The parameters may be deeper than the output, as the rules round their depth up; row() leaves
  // out the rest.
  if (in.size != out.size || !contains(parameters, {}, {images, 1, 2, depth})) return status::error;
  for (uint32_t image = 0; image < images; ++image) {
    auto const row = [&](uint32_t i) {
      return part(view_of(parameters), {image, 0, i, 0}, {1, 1, 1, depth});
    };
    each(range(out, 0, image, 1), Applied<Code>{ties_up}, range(in, 0, image, 1), row(0), row(1));
  }
  return 0;
}

}  // namespace

template <class T> int instnorm_apply(T& out, T const& in, PlainFloat const& parameters) {
  return apply<ElementOf<T>>(view_of(out), view_of(in), parameters, false);
}
template <class T> int instnorm_q16_apply(T& out, T const& in, PlainFloat const& parameters) {
  return apply<uint16_t>(view_of(out), view_of(in), parameters, true);
}
template <class T> int instnorm_q8_apply(T& out, T const& in, PlainFloat const& parameters) {
  return apply<uint8_t>(view_of(out), view_of(in), parameters, true);
}

void instancenorm_ops() {
  using namespace cls;
  op<instancenorm_impl<Tensor, Tensor, Tensor>>("InstanceNorm");

  char const *const sums = "InstanceNorm.SumAndSquares_Tile", *const applied = "InstanceNorm.Apply";
  each_class<QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, QUint8WideCrouton,
             QUint8WideCrouton_TCM>([&]<class T>() {
    op<instnorm_ref_tile_reduce<T>>(sums, DEFAULT, uses_zel);
    op<instnorm_apply<T>>(applied, DEFAULT, uses_zel);
  });
  each_class<QUint16Crouton_TCM, QUint16Crouton>([&]<class T>() {
    op<instnorm_q16_tile_reduce<T>>(sums, DEFAULT, uses_zel);
    op<instnorm_q16_apply<T>>(applied, DEFAULT, uses_zel);
  });
  each_class<QUint8Crouton_TCM, QUint8Crouton>([&]<class T>() {
    op<instnorm_q8_tile_reduce<T>>(sums, DEFAULT, uses_zel);
    op<instnorm_q8_apply<T>>(applied, DEFAULT, uses_zel);
  });
  op<instnorm_param_reduce>("InstanceNorm.ReduceParams", DEFAULT, uses_zel);
}

namespace rules {

void instancenorm_rules() {
  Trees const operands = list("In", "Gamma", "Beta", "Epsilon");
  Tree const named = Op("TKA_InstanceNorm", operands, "Mode", "Region"), norm = Op("InstanceNorm", operands);
  Cond const codes = has_unsigned_codes("*");

  // This has to come before the rules at 1000, which replace the op that it looks for.
  drop_clamp(0, Op("TKA_Relu", LET("Norm", named)), 0.0f, INFINITY, codes && DTYPE("Norm") == DTYPE("*"),
             named, when_fold_relu);

  // One number for each channel, even where a single one was given: the split by channels cuts
  // these operands, and the parameter step indexes them by channel.
  auto const by_channel = [](Tag x) {
    return encoded(Float32, 0, 1.0f, shaped(gen_Shape(1, 1, 1, DIM("*", 3)), Op("Broadcast", x)));
  };
  Tree const prepared = Op("InstanceNorm", "In", by_channel("Gamma"), by_channel("Beta"), "Epsilon");
  rule(1000, named, CONST_INT("Mode", 0) == 0 && CONST_INT("Region", 0) == 0, prepared);
  rule(1000, Op("TKA_InstanceNorm", operands, "Mode"), CONST_INT("Mode", 0) == 0, prepared);
  rule(1000, Op("TKA_InstanceNorm", operands), ALWAYS, prepared);

  // Mean and variance belong to one image and channel, so neither cut changes them. Gamma and beta
  // have a single image and are cut by channel only. Both splits come before 2007, where the norm
  // is taken apart.
  split(2003, norm, 0, 1, {"In"});
  split(2004, norm, 3, 256, {"In", "Gamma", "Beta"});

  // The three steps.
  Size const depth = ROUNDUP(DIM("*", 3), 32), bands = ROUNDUP(DIM("*", 1), TILE_HEIGHT) / TILE_HEIGHT;
  Tree const sum = Op("InstanceNorm.SumAndSquares_Tile", "In");
  Tree const sums = encoded(Int32, 0, 1.0f, shaped(gen_Shape(DIM("*", 0), bands, 4, depth), sum));
  // The pixel count is that of the whole input, not of a band, since the sums of all bands meet in
  // this op.
  Tree const parameters =
      Op("InstanceNorm.ReduceParams", sums, "Gamma", "Beta", "Epsilon", gen_ConstScalar_f32(STEPSIZE("*")),
         gen_ConstScalar_i32(ZERO_OFFSET("*")), gen_ConstScalar_f32(STEPSIZE("In")),
         gen_ConstScalar_i32(INT(DIM("In", 1) * DIM("In", 2))));
  // Where the types differ or are not unsigned codes, the norm stays as it is and is computed in
  // real numbers.
  rule(2007, norm, codes && DTYPE("In") == DTYPE("*"),
       Op("InstanceNorm.Apply", "In",
          encoded(Float32, 0, 1.0f, shaped(gen_Shape(DIM("*", 0), 1, 2, depth), parameters))));
  // The factor and offset already contain the step and zero offset of this output, so they hold
  // for that encoding alone.
  fixed_encoding({"InstanceNorm.Apply"});

  // Band by band.
  Size const begin = START("I") * TILE_HEIGHT;
  // The last band takes only the rows that are left.
  Tree const band = AUTOSPLIT_SLICE(
      "In", gen_Shape(0, begin, 0, 0),
      gen_Shape(DIM("In", 0), MIN(TILE_HEIGHT, DIM("In", 1) - begin), DIM("In", 2), DIM("In", 3)));
  // One row of the sums stands for TILE_HEIGHT rows of the input, so the slice of the input is
  // spelled out.
  split(2008, sum, 1, 1, {{"In", band}});
  Tree const apply = Op("InstanceNorm.Apply", "In", "Params");
  // The parameters are the same for all rows and stay whole.
  split(2008, apply, 1, TILE_HEIGHT, {"In"});

  runs_in_vtcm({.op = apply, .data = {"In"}});
  rule(4010, Op("InstanceNorm.SumAndSquares_Tile", Op(croutons.out_of, "In")), ALWAYS, sum);
}

}  // namespace rules
