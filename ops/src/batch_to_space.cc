// Images of a batch that become neighbouring pixels, the other way round than space_to_batch.cc.
#include "include/rule_shapes.h"
#include "internal_includes/rearrange.h"

// Rearranges pixels by handing tensors and block to into_space, together with batch_into_space and
// the two messages for a bad block or batch. The registered ops only forward to it. It knows
// nothing of crops: the rules first turn the crops into shapes before and after, then have them
// cut off a result of full size.
int batch_to_space(Tensor& out, Tensor const& in, Tensor const& block) {
  return into_space(
      batch_into_space, out, in, block,
      {"tarsine/ops/src/batch_to_space:30:Block size must be greater than or equal to 1.",
       "tarsine/ops/src/batch_to_space:33:The batch size of the input tensor %lu must be divisible by "
       "block_size %d * block_size %d\n"});
}

template <class T> int batch_to_space_ref_impl(T& out, T const& in, Tensor const& block) {
  return batch_to_space(out, in, block);
}

void batch_to_space_ops() {
  using namespace cls;
  each_class<Tensor, PlainFloat, QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, PlainFloat16_TCM,
             PlainFloat16, QUint8WideCrouton, QUint8WideCrouton_TCM>(
      []<class T>() { op<batch_to_space_ref_impl<T>>("BatchToSpace"); });
  op<batch_to_space_ref_impl<Tensor>>("BatchToSpace_ref");
}

namespace rules {

void batch_to_space_rules() {
  Trees const operands = list("in", "bsize", "crops");
  Size const rows = block_rows("bsize"), columns = block_columns("bsize");
  // The new op has four operands where the pattern has three, so a rule that keeps the name does
  // not match its own result.
  auto const crop_apart = [&](char const* from, char const* to) {
    rule(1000, Op(from, operands), CONST_INT("crops", 0) != INT32_MIN,
         Op(to, "in", "bsize", hw_pad_before_shape("crops"), hw_pad_after_shape("crops", "*")));
  };
  crop_apart("TKA_BatchToSpace", "BatchToSpace");
  for (char const* const name : {"BatchToSpace", "BatchToSpace_ref"}) {
    crop_apart(name, name);
    // The extents are those before cropping: 8 images of 3 x 5 with a block of 2 x 2 become 2
    // images of 6 x 10.
    cut_off_crops(
        name, {DIM("in", 0) / (rows * columns), DIM("in", 1) * rows, DIM("in", 2) * columns, DIM("in", 3)});
  }
}

}  // namespace rules
