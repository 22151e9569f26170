// The head of an image network, between images in croutons and vectors.
#include "kernels/dlfl.h"

#include "internal_includes/pixel_ops.h"
#include "kernels/copy.h"

using cls::QUint8Crouton, cls::QuantUint8, cls::QuantInt8, cls::QuantInt32;
using kernels::dlfl_corner, kernels::dlfl_inputs, kernels::dlfl_outputs;

namespace {

// Elements of one image of a flat tensor, which lie there without gaps.
uint64_t elements_of_image(Tensor const& t) {
  coords const size = view_of(t).size;
  // The batch is left out, and the first factor is widened so that the product is formed in 64
  // bits.
  return uint64_t(size[1]) * size[2] * size[3];
}
// Checks nothing: callers must first make sure that image b exists and holds as many elements as
// they will touch.
template <class T> T* image(Tensor const& t, uint32_t b) { return view_of(t).at<T>({b, 0, 0, 0}); }

// f(vector, image) for each image: `channels` of its corner, with as many numbers for each.
template <class F> int corners(F f, Tensor& out, Tensor const& in, uint32_t channels, uint32_t numbers) {
  kernels::view const v = view_of(in);
  uint32_t const images = v.size[0];
  // The output need not have a particular shape, only enough images and enough elements in each,
  // because f writes through a bare pointer.
  if (!has_pixels(in, {images, dlfl_corner, dlfl_corner, channels}) || v.size[3] < channels ||
      view_of(out).size[0] < images || elements_of_image(out) < uint64_t(channels) * numbers)
    return status::error;
  clear(out);  // it may be longer
  // The inner range picks one image, the outer one its first channels. Each result begins at its
  // own image in the output, so what an image has beyond channels * numbers stays cleared.
  for (uint32_t b = 0; b < images; ++b) f(image<uint8_t>(out, b), range(range(v, 0, b, 1), 3, 0, channels));
  return 0;
}

}  // namespace

template <class Out, class In> int DLFL_maxpool(Out& out, In const& in) {
  return corners(kernels::largest_in_corner, out, in, dlfl_inputs, 1);
}
template <class Out, class In> int DLFL_reshape(Out& out, In const& in) {
  return corners(kernels::corner_by_channel, out, in, 64, dlfl_corner * dlfl_corner);
}

template <class Out, class In>
int DLFL_conv(Out& out, In const& in, QuantInt8 const& weight, QuantInt32 const& bias) {
  uint32_t const images = view_of(in).size[0];
  // Counts the whole tensor, batch included, since one set of weights and biases serves all
  // images; input and output are measured for each image instead.
  auto const elements = [](Tensor const& t) { return view_of(t).size[0] * elements_of_image(t); };
  if (view_of(out).size[0] < images || elements_of_image(out) < dlfl_outputs ||
      elements_of_image(in) < dlfl_inputs || elements(weight) < kernels::dlfl_weight_bytes ||
      elements(bias) < dlfl_outputs)
    return status::error;
  // Cleared only after all checks, so that a refused call leaves the output as it was.
  clear(out);
  for (uint32_t b = 0; b < images; ++b)
    kernels::dlfl_connect(image<int32_t>(out, b), image<uint8_t>(in, b), dlfl_inputs,
                          image<int8_t>(weight, 0), image<int32_t>(bias, 0));
  return 0;
}

// Two vectors become the channels of the first pixel: the first from channel 0 on, the second from 1024 on.
// Only whole groups of 32 do.
template <class Out, class In> int DLFL_concat(Out& out, In const& a1, QuantUint8 const& a2) {
  kernels::view const to = view_of(out), first = view_of(a1), second = view_of(a2);
  // Rounds down: 1000 channels become 992, and the last 8 are not copied. The second vector has to
  // offer as many as this, whatever its own size.
  uint32_t const images = first.size[0], channels = first.size[3] / 32 * 32;
  coords const vector = {images, 1, 1, channels};
  // More than dlfl_inputs channels would run into the place of the second vector. With fewer, such
  // as 992, channels 992 to 1023 stay cleared between the two.
  if (channels > dlfl_inputs || !contains(a1, {}, vector) || !contains(a2, {}, vector) ||
      !contains(out, {}, {images, 1, 1, dlfl_inputs + channels}))
    return status::error;
  clear(out);
  uint8_t const zero = 0;
  // The 0u gives both pairs the same type, without which the braced list could not be deduced.
  for (auto const& [from, channel] : {std::pair(first, 0u), std::pair(second, dlfl_inputs)})
    copy_window(range(to, 3, channel, channels), part(from, {}, vector), {}, &zero);
  return 0;
}

// A vector, and behind it the channels of the first pixel.
template <class Out, class In> int DLFL_combine(Out& out, In const& a1, QUint8Crouton const& a2) {
  uint32_t const images = view_of(a1).size[0], first = view_of(a1).size[3], second = view_of(a2).size[3];
  // The sum is taken in 64 bits, so that two large channel counts can't wrap round and pass the
  // test.
  if (!contains(a1, {}, {images, 1, 1, first}) || !contains(a2, {}, {images, 1, 1, second}) ||
      view_of(out).size[0] < images || elements_of_image(out) < uint64_t(first) + second)
    return status::error;
  clear(out);
  for (uint32_t b = 0; b < images; ++b) {
    // copy_n returns the position behind the last number it wrote, so with 10 numbers in the first
    // vector to[0] is element 10 of the image.
    int32_t* const to = std::copy_n(image<int32_t>(a1, b), first, image<int32_t>(out, b));
    // Channels in croutons need not be adjacent, so each is looked up through the view; the byte
    // is widened to int32_t as it is, with no scale or offset applied.
    for (uint32_t c = 0; c < second; ++c) to[c] = *view_of(a2).at<uint8_t>({b, 0, 0, c});
  }
  return 0;
}

void dlfl_ops() {
  op<DLFL_maxpool<QuantUint8, QUint8Crouton>>("DLFL_maxpool", SNAIL, uses_zel);
  op<DLFL_reshape<QuantUint8, QUint8Crouton>>("DLFL_reshape", SNAIL, uses_zel);
  op<DLFL_conv<QuantInt32, QuantUint8>>("DLFL_conv", SNAIL, uses_zel);
  op<DLFL_concat<QUint8Crouton, QuantUint8>>("DLFL_concat", SNAIL, uses_zel);
  op<DLFL_combine<QuantInt32, QuantInt32>>("DLFL_combine", SNAIL);
}

namespace rules {

void dlfl_rules() {
  // None of the bodies above reads a scale or offset: codes are taken and stored as plain numbers.
  fixed_encoding({"DLFL_maxpool", "DLFL_reshape", "DLFL_conv", "DLFL_concat", "DLFL_combine"});
  // Each op works image by image, so the batch can be cut into single images.
  split(2001, Op("DLFL_maxpool", "in"), 0, 1, {"in"});
  split(2001, Op("DLFL_reshape", "in"), 0, 1, {"in"});
  // Only the input is cut; weight and bias stay whole, as every image uses all of them.
  split(2001, Op("DLFL_conv", "in", "weight", "bias"), 0, 1, {"in"});
  // Both operands are cut together, so that image b of one still meets image b of the other.
  split(2001, Op("DLFL_concat", "in1", "in2"), 0, 1, {"in1", "in2"});
  split(2001, Op("DLFL_combine", "in1", "in2"), 0, 1, {"in1", "in2"});
}

}  // namespace rules
