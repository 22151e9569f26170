// Crops, pads and cuts of images by fixed amounts, as single image networks need them. All copy codes.
#include "kernels/crop_pad_align.h"

#include "internal_includes/pixel_ops.h"
#include "kernels/copy.h"

using cls::QUint8Crouton, cls::QUint8Crouton_TCM;

namespace {

// out = the part of `in` that begins there; an error where that is no part.
int cut(Tensor& out, Tensor const& in, int64_t row, int64_t column) {
  kernels::view const to = view_of(out), from = view_of(in);
  // The casts come before the test, but start is used only after row and column prove to be
  // neither negative nor beyond the input, so a wrapped value never counts. The size of the cut is
  // that of the output.
  coords const start = {0, uint32_t(row), uint32_t(column), 0};
  if (row < 0 || column < 0 || row > from.size[1] || column > from.size[2] || !contains(in, start, to.size))
    return status::error;
  copy(to, part(from, start, to.size));
  return 0;
}

constexpr uint32_t side = 40;    // what the crops of fixed size leave out
constexpr uint32_t overlap = 8;  // rows by which each part reaches beyond the cut

}  // namespace

template <class T> int crop_python(T& out, T const& in, Tensor const& amount) {
  float const n = value(amount);
  // Written as a negation so that NaN fails too. The bounds also keep the casts to int64_t
  // defined; a fraction is dropped, so 2.7 crops 2.
  if (!(n >= 0 && n <= 65536)) return status::error;
  // The amount applies to the top and the left. What goes at the bottom and the right follows from
  // the size of out.
  return cut(out, in, int64_t(n), int64_t(n));
}

template <class T> int pad128_python(T& out, T const& in) {
  uint8_t const value = 128;
  kernels::view const to = view_of(out), from = view_of(in);
  coords const padded = {from.size[0], from.size[1] + 2, from.size[2] + 2, from.size[3]};
  if (to.size != padded) return status::error;
  // The window begins one row and one column before the input, which shares the two extra rows and
  // columns between both sides: output pixel (1, 1) is input pixel (0, 0), and the places around
  // the input take 128.
  copy_window(to, from, {0, -1, -1, 0}, &value);
  return 0;
}

template <class T> int maxpool_PDN(T& out, T const& in) {
  coords size = view_of(out).size;
  // The limit on the columns keeps the doubling below from wrapping around.
  if (!has_pixels(out, size) || size[2] > UINT32_MAX / 2) return status::error;
  // From here on size is what the input must have: as many rows as the output but twice the
  // columns, so 100 columns out need 200 in. The input may have more channels than the output.
  size[2] *= 2;
  if (!has_pixels(in, size) || view_of(in).size[3] < size[3]) return status::error;
  kernels::max_of_pairs(view_of(out), view_of(in));
  return 0;
}

template <class T> int python_align(T& out, T const& in) { return cut(out, in, 0, 0); }
// With 336 rows and columns in and 256 out, 40 are left out on each side. Another output size
// changes only what is lost at the bottom and the right.
template <class T> int crop_python_PSN(T& out, T const& in) { return cut(out, in, side, side); }
template <class T> int crop_python_PSN_width(T& out, T const& in) { return cut(out, in, 0, side); }

template <class T> int QSeg_split_upper(T& out, T const& in) { return cut(out, in, 0, 0); }
// Counts from the bottom: of 100 rows, an output of 58 begins at row 42. The subtraction is done
// in 64 bits, so an output taller than the input gives a negative row, which cut rejects.
template <class T> int QSeg_split_lower(T& out, T const& in) {
  return cut(out, in, int64_t(view_of(in).size[1]) - view_of(out).size[1], 0);
}
// The upper part loses its last 8 rows and the lower one its first 8. For 128 rows out of an upper
// part of 72, rows 0 to 63 come from above and the other 64 from rows 8 to 71 below.
template <class T> int QSeg_Merge(T& out, T const& upper, T const& lower) {
  kernels::view const to = view_of(out), above = view_of(upper), below = view_of(lower);
  coords size = to.size, lower_size = to.size;
  // Both tests guard the unsigned subtractions that follow: a short upper part would wrap the
  // first, and one that is too tall the second.
  if (above.size[1] < overlap || above.size[1] - overlap > to.size[1]) return status::error;
  size[1] = above.size[1] - overlap;
  lower_size[1] -= size[1];
  coords const start = {0, overlap, 0, 0};
  if (!contains(upper, {}, size) || !contains(lower, start, lower_size)) return status::error;
  copy(part(to, {}, size), part(above, {}, size));
  copy(part(to, {0, size[1], 0, 0}, lower_size), part(below, start, lower_size));
  return 0;
}

void crop_pad_align_ops() {
  op<crop_python<QUint8Crouton>>("crop_python", SNAIL, uses_zel);
  op<pad128_python<QUint8Crouton>>("pad128_python", SNAIL, uses_zel);
  pixel_op<maxpool_PDN<QUint8Crouton>, maxpool_PDN<QUint8Crouton_TCM>>("maxpool_PDN");
  pixel_op<python_align<QUint8Crouton>, python_align<QUint8Crouton_TCM>>("python_align", SNAIL);
  op<crop_python_PSN<QUint8Crouton>>("crop_python_PSN", SNAIL, uses_zel);
  pixel_op<crop_python_PSN_width<QUint8Crouton>, crop_python_PSN_width<QUint8Crouton_TCM>>(
      "crop_python_PSN_width");
  op<QSeg_split_upper<QUint8Crouton>>("QSeg_split_upper", SNAIL, uses_zel);
  op<QSeg_split_lower<QUint8Crouton>>("QSeg_split_lower", SNAIL, uses_zel);
  op<QSeg_Merge<QUint8Crouton>>("QSeg_Merge", SNAIL, uses_zel);
}

namespace rules {

void crop_pad_align_rules() {
  fixed_encoding({"crop_python", "pad128_python", "crop_python_PSN", "QSeg_split_upper", "QSeg_split_lower",
                  "QSeg_Merge"});
  // Only whole images are split off, since each call puts a border around all that it gets.
  split(2001, Op("pad128_python", "in"), 0, 1, {"in"});
  split(2000, Op("maxpool_PDN", "in"), 1, 8, {"in"});
  split(2003, Op("python_align", "in"), 3, 32, {"in"});
  split(2008, Op("python_align", "in"), 1, 8, {"in"});
  // Rows keep their places here, so the same op can cut a piece of them. crop_python_PSN would
  // leave out 40 rows of every piece.
  split(2008, Op("crop_python_PSN_width", "in"), 1, 8, {"in"});
  for (char const* const name : {"maxpool_PDN", "python_align", "crop_python_PSN_width"})
    pixel_op_moves(4020, {}, Op(name, "in"), {"in"});
}

}  // namespace rules
