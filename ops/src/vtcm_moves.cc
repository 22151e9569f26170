// Tensors on their way into fast memory (VTCM) and back, from a flat layout to croutons if need be. The rules
// of nearly every family place these ops where an op with data in fast memory meets one without.
#include "include/graph.h"
#include "include/lent_blocks.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"

// Whether the blocks of one have the same meaning in the other, down to the padding.
static bool alike(LayoutTensor const& a, LayoutTensor const& b) {
  Shape<4> const &s = a.shape(), &t = b.shape();
  return a.def().layout.storage == LayoutDef::blocked && &a.def().layout == &b.def().layout &&
         s.dims == t.dims && s.max_dims == t.max_dims && s.pad == t.pad &&
         a.interface()->compare_equal(*b.interface());
}

// Between tensors that are alike, whole blocks move: their padding may hold what a later op reads.
template <class Out, class In> int data_prepare(Out& out, In const& in, Graph const&) {
  if (!alike(out, in)) return assign_front(out, in);
  for (uint32_t i = 0; i < in.blocktab_len(); ++i)
    std::memmove(out.blocktab_ptr()[i], in.blocktab_ptr()[i], in.blocktab_blocksize_bytes());
  return 0;
}

// Weights and biases, as they lie in storage. The transfer goes on when the op is done. Behind the last of
// them everything is 0.
template <class Out, class In> int data_prepare_dma(Out& out, In const& in, Graph const& graph) {
  size_t const bytes = in.total_storage_bytes(), room = out.total_storage_bytes();
  if (bytes > room) return status::error;
  std::memset(static_cast<char*>(out.raw_data()) + bytes, 0, room - bytes);
  bool const constant = in.shape().flags & uint16_t(pelk::ShapeFlag::persistent);
  graph.dma.do_memcpy(out.raw_data(), in.raw_data(), bytes, constant ? uint32_t(pelk::dma_bypass_src) : 0);
  return 0;
}

static float weights_conversion_cost(Cost const&, Op const* op) {
  constexpr float start_up = 400, elements_per_unit = 24;
  auto const [b, h, w, d] = input_of(op).get_dims_4();
  return (float(b * h * w * d) + start_up) / elements_per_unit;
}

// ---- Rows

static void flat_move_ops() {
  using namespace cls;
  each_pair<OutIn<QuantUint8, QuantUint8_TCM>, OutIn<QuantInt8, QuantInt8_TCM>,
            OutIn<QuantUint16, QuantUint16_TCM>, OutIn<QuantInt16, QuantInt16_TCM>,
            OutIn<PlainFloat, PlainFloat_TCM>, OutIn<Int32, Int32_TCM>,
            OutIn<PlainFloat16, PlainFloat16_TCM>>(
      []<class Out, class In>() { op<data_prepare<Out, In>>("flat_from_vtcm", DEFAULT, uses_zel); });

  each_pair<OutIn<QuantUint8_TCM, QuantUint8>, OutIn<QuantUint16_TCM, QuantUint16>,
            OutIn<PlainFloat_TCM, PlainFloat>, OutIn<PlainFloat16_TCM, PlainFloat16>,
            OutIn<Int32_TCM, Int32>>(
      []<class Out, class In>() { op<data_prepare<Out, In>>("flat_to_vtcm", DEFAULT, uses_zel); });

  op<data_prepare<F16Weights, PlainFloat16>>("flatfloat16_to_weights");
  op<data_prepare<PlainFloat16, F16Weights>>("weights_to_flatfloat16");
}

static void activation_move_ops() {
  using namespace cls;
  char const* const into = "ConvLayer.opt.activations_to_vtcm";
  op<data_prepare<QUint8Crouton_TCM, QuantUint8>>(into);
  op<data_prepare<QInt8Crouton_TCM, QuantInt8>>(into);
  op<data_prepare<QUint8WideCrouton_TCM, QuantUint8>>(into);
  op<data_prepare<QUint8Crouton_TCM, QUint8Crouton>>(into);
  op<data_prepare<QInt8Crouton_TCM, QInt8Crouton>>(into);
  op<data_prepare<QUint16Crouton_TCM, QuantUint16>>(into, DEFAULT, uses_zel);
  op<data_prepare<QUint16Crouton_TCM, QUint16Crouton>>(into);
  op<data_prepare<F16Crouton_TCM, PlainFloat16>>(into, DEFAULT, uses_zel);
  op<data_prepare<F16Crouton_TCM, F16Crouton>>(into);
  op<data_prepare<QUint8WideCrouton_TCM, QUint8WideCrouton>>(into);

  each_pair<OutIn<QUint8Crouton, QUint8Crouton_TCM>, OutIn<QInt8Crouton, QInt8Crouton_TCM>,
            OutIn<QUint16Crouton, QUint16Crouton_TCM>, OutIn<F16Crouton, F16Crouton_TCM>,
            OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>>([]<class Out, class In>() {
    op<data_prepare<Out, In>>("ConvLayer.opt.activations_from_vtcm", DEFAULT, uses_zel);
  });
}

static void constant_move_ops() {
  using namespace cls;
  each_pair<OutIn<SWeights_TCM, SWeights>, OutIn<pkSWeights_TCM, pkSWeights>,
            OutIn<F16Weights_TCM, F16Weights>, OutIn<WeightsF16_TCM, WeightsF16>,
            OutIn<pkWeightsF16_TCM, pkWeightsF16>, OutIn<QuantInt8_TCM, QuantInt8>,
            OutIn<QuantUint8_TCM, QuantUint8>, OutIn<PlainFloat16_TCM, PlainFloat16>>(
      []<class Out, class In>() {
        op<data_prepare_dma<Out, In>>("ConvLayer.opt.weights_to_vtcm", weights_conversion_cost,
                                      uses_dma | no_fold);
      });

  each_pair<OutIn<PlainFloat16_TCM, PlainFloat16>, OutIn<Int32_TCM, Int32>, OutIn<QuantInt32_TCM, QuantInt32>,
            OutIn<PlainFloat_TCM, PlainFloat>>([]<class Out, class In>() {
    op<data_prepare_dma<Out, In>>("ConvLayer.opt.bias_to_vtcm", weights_conversion_cost, uses_dma | no_fold);
  });
}

void vtcm_move_ops() {
  flat_move_ops();
  activation_move_ops();
  constant_move_ops();
}

namespace rules {

void vtcm_move_rules() {
  // Whatever changes places with a move takes it to hand on the codes.
  fixed_encoding({croutons.into, croutons.out_of, flats.into, flats.out_of});
  moves_numbers({croutons.into, croutons.out_of, flats.into, flats.out_of});
  lends_blocks({croutons.into, croutons.out_of});  // it may turn out to be for nothing
}

}  // namespace rules
