// Exchanges between space and depth, or space and batch. An image is cut into cells of some rows and columns,
// and the pixels at one place of all cells become an image of their own: in the depth or in the batch.
#pragma once
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule.h"
#include "kernels/relayout.h"

// The rows and columns of a cell, or one number for both.
struct BlockSize {
  int32_t rows, columns;

  explicit BlockSize(Tensor const& t) {
    rows = whole_value(t);
    columns = contains(t, {}, {1, 1, 1, 2}) ? whole_value(t, {0, 0, 0, 1}) : rows;
  }
  bool valid() const { return rows >= 1 && columns >= 1; }
  uint64_t pixels() const { return uint64_t(rows) * uint64_t(columns); }
};

// What happens to the pixels of a cell, and the axis along which the images lie that they belong to.
struct Exchange {
  bool into_space;
  int axis;
};
inline constexpr Exchange batch_into_space = {true, 0}, depth_into_space = {true, 3};
inline constexpr Exchange space_into_batch = {false, 0}, space_into_depth = {false, 3};

// Moves every pixel, and converts it where the encodings differ. Returns false, and writes nothing, where the
// extents don't fit each other. The block size must be valid.
inline bool rearrange(Exchange const& how, values const& out, values const& in, BlockSize const& of) {
  values const &image = how.into_space ? out : in, &parts = how.into_space ? in : out;
  coords const whole = image.at.size, part = parts.at.size;
  int const axis = how.axis, other = 3 - axis;
  bool const fits = of.pixels() <= UINT32_MAX && part[axis] == whole[axis] * of.pixels() &&
                    part[other] == whole[other] && whole[1] == uint64_t(part[1]) * uint32_t(of.rows) &&
                    whole[2] == uint64_t(part[2]) * uint32_t(of.columns);
  if (!fits) return false;
  kernels::cell const cell = {uint32_t(of.rows), uint32_t(of.columns)};
  if (out.codes->compare_equal(*in.codes)) {
    exchange(image.at, parts.at, axis, cell, how.into_space);
    return true;
  }
  each_place(image.at, parts.at, axis, cell, [&](kernels::view const& pixels, kernels::view const& piece) {
    values const a = {pixels, image.codes}, b = {piece, parts.codes};
    how.into_space ? assign_repeated(a, b) : assign_repeated(b, a);
  });
  return true;
}

// `rearrange` for the ops that make an image, which say what is wrong. The second message takes how many
// parts there are, and the rows and columns of a cell.
struct IntoSpaceMessages {
  char const *bad_block, *not_divisible;
};
inline int into_space(Exchange const& how, Tensor& out, Tensor const& in, Tensor const& block,
                      IntoSpaceMessages const& say) {
  BlockSize const of(block);
  if (!of.valid()) {
    log_line(say.bad_block);
    return status::refused;
  }
  uint32_t const parts = view_of(in).size[how.axis];
  if (parts % of.pixels()) {
    log_line(say.not_divisible, size_t(parts), of.rows, of.columns);
    return status::refused;
  }
  return rearrange(how, out, in, of) ? 0 : status::refused;
}

// The cost of forms on croutons, which move 32 channels at once.
inline constexpr float whole_pixels = 0x1p22f;

// The bodies of several ops.
int depth_to_space(Tensor& out, Tensor const& in, Tensor const& block);
int batch_to_space(Tensor& out, Tensor const& in, Tensor const& block);

namespace rules {

// The same for rules; 0 where the operand is no constant.
inline Size block_rows(Ref block) { return CONST_INT(block, 0, 0); }
inline Size block_columns(Ref block) {
  return IF(DIM(block, 3) == 1, block_rows(block), CONST_INT(block, 1, 0));
}

// What is cropped is cut off afterwards, of an image with these extents. The result must lie within it.
inline void cut_off_crops(char const* op, std::array<Size, 4> const& whole) {
  auto const [images, height, width, depth] = whole;
  Cond const is_part = DIM("*", 0) == images && DIM("begin", 1) + DIM("*", 1) <= height &&
                       DIM("begin", 2) + DIM("*", 2) <= width && DIM("*", 3) == depth;
  rule(1000, Op(op, "in", "bsize", "begin", "end"), is_part,
       Op("Slice_shape", shaped(gen_Shape(images, height, width, depth), Op(op, "in", "bsize")), "begin",
          gen_ShapeOf("*")));
}

// Whether both are of one of these types.
inline Cond one_type_of(std::initializer_list<DType> types, Ref a, Ref b) {
  Cond any = false;
  for (DType const type : types) any = any || DTYPE(a) == type;
  return any && DTYPE(a) == DTYPE(b);
}

}  // namespace rules
