// Softmax over the channels of each pixel: exp(beta * x), divided by the sum of these.
#include "kernels/softmax.h"

#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/flat_operands.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/patches.h"
#include "internal_includes/real_runs.h"
#include "kernels/exponential.h"
#include "kernels/quantize.h"

using cls::QuantUint8;

namespace {

// The number with the largest share.
struct Foremost {
  float beta;
  // Set from beta, so beta must stay declared before it: members are initialised in the order of
  // their declaration.
  float least = beta < 0 ? INFINITY : -INFINITY;  // any other is before it
  // Picks the number with the larger beta * x. With beta = -2, 1 wins over 3, as -2 is more than
  // -6.
  float operator()(float a, float b) const { return (beta < 0 ? a < b : a > b) ? a : b; }
};

// x becomes exp((x - first) * beta).
void exponentials(float* x, uint32_t n, float first, float beta) {
  // With first taken from Foremost, no exponent is above 0, so the largest result is about 1 and
  // none overflows.
  for (uint32_t i = 0; i < n; ++i) x[i] = (x[i] - first) * beta;
  kernels::run(kernels::exponential, n, x, x);
}

// Some pixels at once.
void softmax_of_run(values const& out, values const& in, coords at, coords run, Foremost const& foremost) {
  // A run must hold whole pixels, run[2] of them with all their channels, since each share is
  // worked out from what is in x. softmax_in_reals sees to it by coming here only when a pixel
  // fits into run_length.
  uint32_t const depth = run[3], n = run[2] * depth;
  float x[run_length];
  read_run(in, at, run, x);
  for (float* pixel = x; pixel < x + n; pixel += depth) {
    // Subtracting the same number from all channels leaves the shares as they are. For 1000 and
    // 1001 with beta 1, exp itself would overflow a float; after the subtraction the exponents are
    // -1 and 0, and the shares 0.269 and 0.731.
    float const first = combined(pixel, depth, foremost.least, foremost);
    for (uint32_t i = 0; i < depth; ++i) pixel[i] = (pixel[i] - first) * foremost.beta;
  }
  // One call serves all pixels of the run, which works because each has already had its own first
  // subtracted.
  kernels::run(kernels::exponential, n, x, x);
  for (float* pixel = x; pixel < x + n; pixel += depth) {
    // For finite input the foremost channel adds about 1 to the sum, so this does not divide by
    // zero.
    float const share = 1 / combined(pixel, depth, 0.0f, std::plus<float>());
    for (uint32_t i = 0; i < depth; ++i) pixel[i] *= share;
  }
  write_run(out, at, run, x);
}

// A pixel with more channels than fit into a run: its exponentials are worked out twice.
void softmax_of_pixel(values const& out, values const& in, Foremost const& foremost) {
  // first and sum are carried from run to run, so the three passes have to stay apart and in
  // order: no exponential is right before first has seen all channels, and no share before sum
  // has.
  float x[run_length], first = foremost.least, sum = 0;
  each_run(in.at.size, [&](coords at, coords run) {
    read_run(in, at, run, x);
    first = combined(x, run[3], first, foremost);
  });
  each_run(in.at.size, [&](coords at, coords run) {
    read_run(in, at, run, x);
    exponentials(x, run[3], first, foremost.beta);
    sum = combined(x, run[3], sum, std::plus<float>());
  });
  each_run(in.at.size, [&](coords at, coords run) {
    // The input is read again because x holds a single run and was overwritten by the next one in
    // the pass before.
    read_run(in, at, run, x);
    exponentials(x, run[3], first, foremost.beta);
    for (uint32_t i = 0; i < run[3]; ++i) x[i] *= 1 / sum;
    write_run(out, at, run, x);
  });
}

int softmax_in_reals(values const& out, values const& in, float beta) {
  coords const size = in.at.size;
  if (out.at.size != size) return status::error;
  Foremost const foremost = {beta};
  if (size[3] <= run_length)
    each_run(size, [&](coords at, coords run) { softmax_of_run(out, in, at, run, foremost); });
  else
    kernels::each_coords({size[0], size[1], size[2], 1}, [&](coords at) {
      // Taking parts of one pixel makes each_run in softmax_of_pixel go through the channels of
      // that pixel alone, so sums of different pixels do not mix.
      coords const pixel = {1, 1, 1, size[3]};
      softmax_of_pixel(part(out, at, pixel), part(in, at, pixel), foremost);
    });
  return 0;
}

template <class Code> int softmax_of_codes(LayoutTensor& out, LayoutTensor const& in, float beta) {
  kernels::view const to = view_of(out), from = view_of(in);
  if (to.size != from.size) return status::error;
  // Has to come before the addresses of the first elements are taken, which an empty tensor does
  // not have.
  if (empty(from)) return 0;
  auto const [images, rows, columns, depth] = from.size;
  // Only the input's scale is handed over. Its offset would add the same amount to every exponent
  // of a pixel and cancels out in the division. The kernel runs through all pixels from one
  // address, so both tensors must lie flat; the count is multiplied as size_t so that it does not
  // wrap at 32 bits.
  kernels::softmax_fast_f(to.at<float>({}), from.at<Code const>({}), in.interface_scale() * beta, depth,
                          size_t(images) * rows * columns);
  return 0;
}

// By way of a flat buffer that stays in the cache.
int softmax_in_croutons(LayoutTensor& out, LayoutTensor const& in, float beta) {
  kernels::view const to = view_of(out), from = view_of(in);
  constexpr uint32_t most = 8192;  // elements at once
  uint32_t const depth = from.size[3];
  // A deeper pixel does not fit into the buffers, and most / depth would become 0 pixels for a
  // patch.
  if (depth > most) return softmax_in_reals(out, in, beta);
  if (to.size != from.size) return status::error;
  // This also catches a depth of 0, which would otherwise be the divisor in most / depth.
  if (empty(from)) return 0;

  // The two buffers take 8 KiB and 32 KiB of the stack, so raising most costs five bytes of stack
  // per element.
  uint8_t codes[most];
  float shares[most];
  void* buffer = codes;
  kernels::quantize_f_to_b const to_code(out.interface_scale(), out.interface_offset());
  // A patch has as many whole pixels as fit: with 128 channels, 64 of them.
  each_patch(from.size, most / depth, [&](coords start, coords size) {
    // dense is a flat view of codes, made of a single block, so copying into it fills the array
    // that the kernel reads.
    kernels::view const dense = kernels::flat(&buffer, 1, size);
    uint32_t const pixels = size[1] * size[2];
    copy(dense, part(from, start, size));
    kernels::softmax_fast_f(shares, codes, in.interface_scale() * beta, depth, pixels);
    // The input codes are no longer needed once the shares are there, so codes is used again for
    // the result, and dense then shows the output for the copy back.
    kernels::run(to_code, pixels * depth, codes, shares);
    copy(part(to, start, size), dense);
  });
  return 0;
}

}  // namespace

template <class T> int softmax_withbeta_wrapper(T& out, T const& in, Tensor const& beta) {
  return softmax_in_reals(out, in, value(beta));
}

template <class Out, class In> int softmax_withbeta_fast_wrapper(Out& out, In const& in, Tensor const& beta) {
  return softmax_of_codes<ElementOf<In>>(out, in, value(beta));
}

template <class Out, class In> int softmax_crouton_impl(Out& out, In const& in, Tensor const& beta) {
  return softmax_in_croutons(out, in, value(beta));
}

// Of two channels only the difference counts: the table holds the larger one's share for each.
template <class Out, class In>
int softmax_d2_withbeta_fast_wrapper(Out& out, In const& in, Tensor const&, QuantUint8 const& shares) {
  // The beta operand goes unused, as softmax_d2_tablegen_impl has already worked it into the
  // table. The input must have exactly two channels, and a table that cannot be loaded is an
  // error.
  kernels::view const to = view_of(out), from = view_of(in);
  tablegen_lut table;
  if (to.size != from.size || from.size[3] != 2 || !record(shares, table)) return status::error;
  if (empty(from)) return 0;
  auto const [images, rows, columns, depth] = from.size;
  kernels::softmax_d2_fast_b(to.at<uint8_t>({}), from.at<uint8_t const>({}), table.data(),
                             size_t(images) * rows * columns);
  return 0;
}

int softmax_d2_tablegen_impl(QuantUint8& out, Tensor const& scale, Tensor const& beta) {
  // With a difference of d codes, the larger share is 1 / (exp(-scale * beta * d) + 1). For scale
  // 0.1, beta 1 and d = 10 that is 0.731, stored as 186; for d = 0 it is a half, 127.5, rounded to
  // 128. Entries are placed through lut_index, the order in which the table is looked up, and not
  // simply by d.
  float const step = -(value(scale) * value(beta));
  tablegen_lut table;
  for (size_t difference = 0; difference < table.size(); ++difference)
    table[kernels::lut_index(difference)] = uint8_t(std::round(255 / (expf(step * float(difference)) + 1)));
  return store_lut(out, table);
}

void softmax_ops() {
  using namespace cls;
  op<softmax_withbeta_wrapper<Tensor>>("Softmax");
  op<softmax_withbeta_wrapper<PlainFloat>>("Softmax", SNAIL);
  op<softmax_withbeta_wrapper<QuantUint8>>("Softmax");
  // The fast flat kernels give real numbers. Where codes are wanted, slower ops can make them
  // directly, and the rules put a Quantize behind a real-valued Softmax instead.
  each_pair<OutIn<PlainFloat, QuantUint8>, OutIn<PlainFloat_TCM, QuantUint8_TCM>,
            OutIn<PlainFloat, QuantUint16>, OutIn<PlainFloat_TCM, QuantUint16_TCM>>(
      []<class Out, class In>() {
        op<softmax_withbeta_fast_wrapper<Out, In>>("Softmax", output_elements, uses_zel);
      });
  each_class<QuantUint8, QuantUint8_TCM>(
      []<class T>() { op<softmax_d2_withbeta_fast_wrapper<T, T>>("Softmax.d2", output_elements, uses_zel); });
  op<softmax_d2_tablegen_impl>("Softmax.d2.TableGen", FREE);
  each_class<QUint8Crouton, QUint8Crouton_TCM>(
      []<class T>() { op<softmax_crouton_impl<T, T>>("Softmax_Crouton", DEFAULT, uses_zel); });
}

namespace rules {

namespace {

Tree const softmax = Op("Softmax", "In", "Beta");

void client_op() {
  // Channels are axis 3, the only one these kernels sum over. With another axis the op is not
  // matched here and stays as it is.
  rule(1000, Op("TKA_Softmax", "In", "Beta", "Axis"), CONST_INT("Axis", 0) == 3, softmax);
  rule(1000, Op("TKA_Softmax", "In", "Beta"), ALWAYS, softmax);
  rule(2000, Op("Softmax", "In"), ALWAYS, Op("Softmax", "In", gen_ConstScalar_f32(1.0f)));

  // Pixels may be in any order.
  rule(2001, Op("Reshape", LET("Shares", Op("Softmax", Op("Reshape", "In"), "Beta"))),
       same_shape("In", "*") && DIM("Shares", 3) == DIM("In", 3), softmax);
  // The channel count must be the same on both sides, so that each pixel keeps its own set of
  // channels: 1x4x4x8 to 1x1x16x8 passes, 1x4x8x4 does not. Moving the Reshape behind the Softmax
  // lets it meet other reshapes there.
  rule(2002, Op("Softmax", LET("Reshaped", Op("Reshape", "In")), "Beta"), DIM("In", 3) == DIM("Reshaped", 3),
       Op("Reshape", shaped("In", softmax)));
}

// Two channels of bytes go through a table, whose entries count in 256ths.
void two_channels() {
  // Half a percent of tolerance lets a step of 1 / 255 pass as well, since 256 / 255 is 1.0039.
  Real const steps = STEPSIZE("*") * 256.0f;
  Cond const in_256ths = steps > 0.995f && steps < 1.005f && ZERO_OFFSET("*") == 0;
  Cond const bytes = DTYPE("In") == QUint8 && DTYPE("*") == QUint8 && DIM("In", 3) == 2;
  // The new op has the step 1 / 256 and offset 0, so in_256ths holds for it: this rule does not
  // match it again, and the table rule below can.
  rule(2003, softmax, bytes && !in_256ths, encoded(QUint8, 0, 1 / 256.0f, softmax));
  // The table needs the input's step but not its offset, which drops out of a difference of two
  // codes. Differences of bytes run from 0 to 255, hence the 256 entries.
  Tree const table = Op("Softmax.d2.TableGen", gen_ConstScalar_f32(STEPSIZE("In")), "Beta");
  rule(2006, softmax, bytes && in_256ths,
       Op("Softmax.d2", through("ForceFormat_Flat", "In"), "Beta",
          typed("In", shaped(gen_Shape(1, 1, 1, 256), table))));
  // The entries are finished output codes, so another encoding of the result would give them
  // another meaning.
  fixed_encoding({"Softmax.d2"});
}

void in_vtcm() {
  VtcmForm const of_codes = {.op = softmax, .data = {"In"}, .operands = flats};
  push_out(4020, of_codes);
  rule(4020, Op("Softmax", Op(croutons.out_of, "In"), "Beta"), ALWAYS, softmax);

  VtcmForm const by_table = {
      .op = Op("Softmax.d2", "In", "Beta", "Table"), .data = {"In"}, .operands = flats};
  push_out(4020, by_table);
  // Changing the format needs the flat result and its croutons at the same time, so there must be
  // room for both.
  rule(4010, Op(croutons.into, by_table.op), works(by_table) && fits_vtcm({{"*", flats}, {"*"}}),
       Op("ForceFormat_Crouton", with(by_table.op, "In", through(flats.into, "In"))));

  // Only croutons are padded in place.
  Tree const codes = Op("Quantize.tcm", softmax);
  Trees const window = list("Before", "Start", "Out", "Zero");
  // The same step is taken whether the codes come straight from the Softmax or are pieces joined
  // by a Concat, as splitting leaves them.
  for (Tree const& found : {codes, OpV("Concat", "Axis", codes)})
    rule(4020, Op("SlicePad_shape_inplace.tcm", LET("Codes", found), window), ALWAYS,
         Op("SlicePad_shape_inplace.tcm", through("ForceFormat_Crouton", "Codes"), window));
}

}  // namespace

void softmax_rules() {
  client_op();
  two_channels();

  // Images, rows and columns may be cut, but not channels, as each share depends on the sum over
  // all of them.
  split(2004, softmax, 0, 1, {"In"});
  split(2004, softmax, 1, TILE_HEIGHT, {"In"});
  // Shallow pixels go in pieces of 256 columns and deep ones in pieces of 32. From 32 to 256
  // channels the width stays whole.
  split(2005, softmax, 2, 256, {"In"}, DIM("*", 3) < 32);
  split(2005, softmax, 2, 32, {"In"}, DIM("*", 3) > 256);

  // Codes are made of real numbers, which are made of codes on the vector unit.
  rule(2007, softmax, has_unsigned_codes("*"), Op("Quantize", encoded(Float32, 0, 1.0f, softmax)));

  // All work on flat tensors, but for a few channels of halves.
  Cond const few_halves = DTYPE("In") == Float16 && DIM("In", 3) <= 4 && DIM("In", 1) > 1 && DIM("In", 2) > 1;
  Cond const has_flat_form = DTYPE("In") != QInt16 && DTYPE("In") != QInt32 && DTYPE("In") != Int32;
  // Halves with up to 4 channels and more than one row and column keep their layout, as do the
  // three types without a flat form.
  reads_flat(2008, softmax, {"In"}, !few_halves && has_flat_form);

  in_vtcm();

  // Between croutons, nothing needs to become flat.
  Cond const tall_bytes = DTYPE("In") == QUint8 && DTYPE("*") == QUint8 &&
                          OPTION(&optim_config::disable_wide_croutons) &&
                          !OPTION(&optim_config::disable_tall_croutons);
  // The Quantize in this chain is the one that the rule for unsigned codes puts in.
  // Softmax_Crouton replaces all four steps, going through its own small buffer; at 128 channels
  // or more, that holds 64 pixels or fewer at a time.
  rule(5000, Op("ForceFormat_Crouton", Op("Quantize", Op("Softmax", Op("ForceFormat_Flat", "In"), "Beta"))),
       tall_bytes && DIM("In", 1) <= 8 && DIM("In", 3) >= 128,
       Op("Softmax_Crouton", through("ForceFormat_Crouton", "In"), "Beta"));
}

}  // namespace rules
