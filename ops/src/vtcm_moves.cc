// Tensors on their way into fast memory (VTCM) and back, from a flat layout to croutons if need be. The rules
// of nearly every family place these ops where an op with data in fast memory meets one without.
#include "include/graph.h"
#include "include/op_unit.h"

template <class Out, class In> int data_prepare(Out& out, In const& in) { return assign(out, in); }

// Weights and biases, whose transfer goes on when the op is done.
template <class Out, class In> int data_prepare_dma(Out& out, In const& in, Graph& g) {
  size_t const bytes = out.total_storage_bytes();
  if (in.total_storage_bytes() != bytes) return 255;
  bool const constant = in.shape().flags & uint16_t(pelk::ShapeFlag::persistent);
  return g.dma.do_memcpy(out.raw_data(), in.raw_data(), bytes, constant ? uint32_t(pelk::dma_bypass_src) : 0), 0;
}

static float weights_conversion_cost(Cost const&, Op const* op) {
  Tensor const& in = *op->get_input_output(0, true);
  return (float(in.dim(0) * in.dim(1) * in.dim(2) * in.dim(3)) + 400) / 24;
}

void vtcm_move_ops() {
  using namespace cls;
  auto const out_of = []<class Out, class In>() {
    op<data_prepare<Out, In>>("flat_from_vtcm", DEFAULT, uses_zel);
  };
  out_of.operator()<QuantUint8, QuantUint8_TCM>();
  out_of.operator()<QuantInt8, QuantInt8_TCM>();
  out_of.operator()<QuantUint16, QuantUint16_TCM>();
  out_of.operator()<QuantInt16, QuantInt16_TCM>();
  out_of.operator()<PlainFloat, PlainFloat_TCM>();
  out_of.operator()<Int32, Int32_TCM>();
  out_of.operator()<PlainFloat16, PlainFloat16_TCM>();
  auto const into = []<class Out, class In>() {
    op<data_prepare<Out, In>>("flat_to_vtcm", DEFAULT, uses_zel);
  };
  into.operator()<QuantUint8_TCM, QuantUint8>();
  into.operator()<QuantUint16_TCM, QuantUint16>();
  into.operator()<PlainFloat_TCM, PlainFloat>();
  into.operator()<PlainFloat16_TCM, PlainFloat16>();
  into.operator()<Int32_TCM, Int32>();

  op<data_prepare<F16Weights, PlainFloat16>>("flatfloat16_to_weights");
  op<data_prepare<PlainFloat16, F16Weights>>("weights_to_flatfloat16");

  auto const activations = []<class Out, class In>(uint64_t flags = 0) {
    op<data_prepare<Out, In>>("ConvLayer.opt.activations_to_vtcm", DEFAULT, flags);
  };
  activations.operator()<QUint8Crouton_TCM, QuantUint8>();
  activations.operator()<QInt8Crouton_TCM, QuantInt8>();
  activations.operator()<QUint8WideCrouton_TCM, QuantUint8>();
  activations.operator()<QUint8Crouton_TCM, QUint8Crouton>();
  activations.operator()<QInt8Crouton_TCM, QInt8Crouton>();
  activations.operator()<QUint16Crouton_TCM, QuantUint16>(uses_zel);
  activations.operator()<QUint16Crouton_TCM, QUint16Crouton>();
  activations.operator()<F16Crouton_TCM, PlainFloat16>(uses_zel);
  activations.operator()<F16Crouton_TCM, F16Crouton>();
  activations.operator()<QUint8WideCrouton_TCM, QUint8WideCrouton>();
  auto const results = []<class Out, class In>() {
    op<data_prepare<Out, In>>("ConvLayer.opt.activations_from_vtcm", DEFAULT, uses_zel);
  };
  results.operator()<QUint8Crouton, QUint8Crouton_TCM>();
  results.operator()<QInt8Crouton, QInt8Crouton_TCM>();
  results.operator()<QUint16Crouton, QUint16Crouton_TCM>();
  results.operator()<F16Crouton, F16Crouton_TCM>();
  results.operator()<QUint8WideCrouton, QUint8WideCrouton_TCM>();

  auto const constants = []<class Out, class In>(char const* name) {
    op<data_prepare_dma<Out, In>>(name, weights_conversion_cost, uses_dma | no_fold);
  };
  char const *const weights = "ConvLayer.opt.weights_to_vtcm", *const bias = "ConvLayer.opt.bias_to_vtcm";
  constants.operator()<SWeights_TCM, SWeights>(weights);
  constants.operator()<pkSWeights_TCM, pkSWeights>(weights);
  constants.operator()<F16Weights_TCM, F16Weights>(weights);
  constants.operator()<WeightsF16_TCM, WeightsF16>(weights);
  constants.operator()<pkWeightsF16_TCM, pkWeightsF16>(weights);
  constants.operator()<QuantInt8_TCM, QuantInt8>(weights);
  constants.operator()<QuantUint8_TCM, QuantUint8>(weights);
  constants.operator()<PlainFloat16_TCM, PlainFloat16>(weights);
  constants.operator()<PlainFloat16_TCM, PlainFloat16>(bias);
  constants.operator()<Int32_TCM, Int32>(bias);
  constants.operator()<QuantInt32_TCM, QuantInt32>(bias);
  constants.operator()<PlainFloat_TCM, PlainFloat>(bias);
}
