// The op units, each a file in ops/src/. Either function may be null.
//
// Their order is the order in which rows and rules are entered, and so decides between implementations that
// cost the same and between rules of one priority. A new unit is declared here and takes its place in the
// list.
#pragma once
struct OpUnit {
  void (*ops)();    // enters its implementations, while the library is loaded
  void (*rules)();  // enters its rules, when the first graph is created
};

// ---- Slices, pads and reshapes
void slice_and_pad_ops();
void aligned_slice_ops();
void split_ops();
void pad_ops();
void pad_inplace_ops();
void mirrorpad_ops();
void reshape_ops();
void flatten_ops();
void stridedslice_ops();
void gather_ops();
void tile_ops();
// ---- Joins, rearrangement and detection
void concat_ops();
void concat_inplace_ops();
void transpose_ops();
void depth_to_space_ops();
void batch_to_space_ops();
void batch_to_space_opt_ops();
void space_to_batch_ops();
void space_to_depth_ops();
void qsmult_ops();
void nms_score_filter_ops();
void proposal_ops();
void extract_glimpse_ops();
void pprint_ops();
void lstm_fail_ops();
void quantize_for_test_ops();
// ---- Convolutions
void conv_lowering_ops();
void conv_ops();
void conv_layer_ops();
void conv_constant_ops();
void conv_input_ops();
void depthwise_conv_ops();
void conv_float_ops();
// ---- Matrix products
void matmul_ops();
void matmul_opt_ops();
// ---- Elementwise ops
void elementwise_ops();
void elementwise_sum_ops();
void elementwise_table_ops();
void masking_mul_ops();
void compare_ops();
void biasadd_ops();
void power_ops();
void div_ops();
void sqrt_ops();
void q_elementwise_ops();
// ---- Activations and clamps
void table_activation_ops();
void table_lookup_ops();
void relu_ops();
void clamp_ops();
void prelu_ops();
void prelu_opt_ops();
// ---- Pooling and resizing
void maxpool_ops();
void decimate_ops();
void avgpool_ops();
void resize_bilinear_ops();
void resize_bilinear_general_ops();
void resize_argmax_ops();
void resizenear_ops();
void resizenear_opt_ops();
void bilinear_python_ops();
// ---- Reductions, normalisations and softmax
void softmax_ops();
void reduce_ops();
void reduce_opt_ops();
void normalize_ops();
void l2norm_ops();
void batchnorm_ops();
void instancenorm_ops();
void lrn_ops();
void layernorm_ops();
// ---- Ops of single image networks
void ruv_uza_ops();
void color_net_ops();
void crop_pad_align_ops();
void qll_conv_ops();
void dlfl_ops();
void nv21_to_rgb_ops();
// ---- Inputs, outputs, encodings and layouts
void input_ops();
void output_ops();
void nop_ops();
void quantize_ops();
void dequantize_ops();
void requantize_ops();
void requantize_opt_ops();
void linearclip_ops();
void format_ops();
void vtcm_move_ops();

namespace rules {
void core_rules();
// ---- Slices, pads and reshapes
void slice_and_pad_rules();
void aligned_slice_rules();
void split_rules();
void pad_rules();
void mirrorpad_rules();
void reshape_rules();
void flatten_rules();
void stridedslice_rules();
void gather_rules();
void tile_rules();
// ---- Joins, rearrangement and detection
void concat_rules();
void concat_lowering_rules();
void depth_to_space_rules();
void batch_to_space_rules();
void batch_to_space_opt_rules();
void space_to_batch_rules();
void space_to_depth_rules();
void qsmult_rules();
void nms_score_filter_rules();
void proposal_rules();
void extract_glimpse_rules();
// ---- Convolutions
void conv_lowering_rules();
void conv_piece_rules();
void conv_row_rules();
void conv_layer_rules();
void conv_fast_rules();
void depthwise_conv_rules();
void conv_float_rules();
// ---- Matrix products
void matmul_rules();
void matmul_opt_rules();
// ---- Elementwise ops
void elementwise_rules();
void elementwise_table_rules();
void masking_mul_rules();
void compare_rules();
void power_rules();
void div_rules();
void sqrt_rules();
void elementwise_vtcm_rules();
void q_elementwise_rules();
// ---- Activations and clamps
void table_activation_rules();
void table_lookup_rules();
void relu_rules();
void clamp_rules();
void prelu_rules();
void prelu_opt_rules();
// ---- Pooling and resizing
void maxpool_rules();
void decimate_rules();
void avgpool_rules();
void resize_bilinear_rules();
void resize_bilinear_general_rules();
void resize_argmax_rules();
void resizenear_rules();
void resizenear_opt_rules();
void bilinear_python_rules();
// ---- Reductions, normalisations and softmax
void softmax_rules();
void reduce_rules();
void reduce_opt_rules();
void normalize_rules();
void l2norm_rules();
void batchnorm_rules();
void instancenorm_rules();
void lrn_rules();
// ---- Ops of single image networks
void ruv_uza_rules();
void color_net_rules();
void crop_pad_align_rules();
void qll_conv_rules();
void dlfl_rules();
void nv21_to_rgb_rules();
// ---- Inputs, outputs, encodings and layouts
void input_rules();
void output_rules();
void nop_rules();
void quantize_rules();
void dequantize_rules();
void requantize_rules();
void requantize_opt_rules();
void linearclip_rules();
void format_rules();
void vtcm_move_rules();
}  // namespace rules

inline constexpr OpUnit op_units[] = {
    {nullptr, rules::core_rules},
    // ---- Slices, pads and reshapes
    {slice_and_pad_ops, rules::slice_and_pad_rules},
    {aligned_slice_ops, rules::aligned_slice_rules},
    {split_ops, rules::split_rules},
    {pad_ops, rules::pad_rules},
    {pad_inplace_ops, nullptr},
    {mirrorpad_ops, rules::mirrorpad_rules},
    {reshape_ops, rules::reshape_rules},
    {flatten_ops, rules::flatten_rules},
    {stridedslice_ops, rules::stridedslice_rules},
    {gather_ops, rules::gather_rules},
    {tile_ops, rules::tile_rules},
    // ---- Joins, rearrangement and detection
    {concat_ops, rules::concat_rules},
    {concat_inplace_ops, rules::concat_lowering_rules},
    {transpose_ops, nullptr},
    {depth_to_space_ops, rules::depth_to_space_rules},
    {batch_to_space_ops, rules::batch_to_space_rules},
    {batch_to_space_opt_ops, rules::batch_to_space_opt_rules},
    {space_to_batch_ops, rules::space_to_batch_rules},
    {space_to_depth_ops, rules::space_to_depth_rules},
    {qsmult_ops, rules::qsmult_rules},
    {nms_score_filter_ops, rules::nms_score_filter_rules},
    {proposal_ops, rules::proposal_rules},
    {extract_glimpse_ops, rules::extract_glimpse_rules},
    {pprint_ops, nullptr},
    {lstm_fail_ops, nullptr},
    {quantize_for_test_ops, nullptr},
    // ---- Convolutions
    {conv_lowering_ops, rules::conv_lowering_rules},
    {conv_ops, rules::conv_piece_rules},
    {nullptr, rules::conv_row_rules},
    {conv_layer_ops, rules::conv_layer_rules},
    {nullptr, rules::conv_fast_rules},
    {conv_constant_ops, nullptr},
    {conv_input_ops, nullptr},
    {depthwise_conv_ops, rules::depthwise_conv_rules},
    {conv_float_ops, rules::conv_float_rules},
    // ---- Matrix products
    {matmul_ops, rules::matmul_rules},
    {matmul_opt_ops, rules::matmul_opt_rules},
    // ---- Elementwise ops
    {elementwise_ops, rules::elementwise_rules},
    {elementwise_sum_ops, nullptr},
    {nullptr, rules::elementwise_vtcm_rules},
    {elementwise_table_ops, rules::elementwise_table_rules},
    {masking_mul_ops, rules::masking_mul_rules},
    {q_elementwise_ops, rules::q_elementwise_rules},
    {compare_ops, rules::compare_rules},
    {biasadd_ops, nullptr},
    {power_ops, rules::power_rules},
    {div_ops, rules::div_rules},
    {sqrt_ops, rules::sqrt_rules},
    // ---- Activations and clamps
    {table_activation_ops, rules::table_activation_rules},
    {table_lookup_ops, rules::table_lookup_rules},
    {relu_ops, rules::relu_rules},
    {clamp_ops, rules::clamp_rules},
    {prelu_ops, rules::prelu_rules},
    {prelu_opt_ops, rules::prelu_opt_rules},
    // ---- Pooling and resizing
    {maxpool_ops, rules::maxpool_rules},
    {decimate_ops, rules::decimate_rules},
    {avgpool_ops, rules::avgpool_rules},
    {resize_bilinear_ops, rules::resize_bilinear_rules},
    {resize_bilinear_general_ops, rules::resize_bilinear_general_rules},
    {resize_argmax_ops, rules::resize_argmax_rules},
    {resizenear_ops, rules::resizenear_rules},
    {resizenear_opt_ops, rules::resizenear_opt_rules},
    {bilinear_python_ops, rules::bilinear_python_rules},
    // ---- Reductions, normalisations and softmax
    {softmax_ops, rules::softmax_rules},
    {reduce_ops, rules::reduce_rules},
    {reduce_opt_ops, rules::reduce_opt_rules},
    {normalize_ops, rules::normalize_rules},
    {l2norm_ops, rules::l2norm_rules},
    {batchnorm_ops, rules::batchnorm_rules},
    {instancenorm_ops, rules::instancenorm_rules},
    {lrn_ops, rules::lrn_rules},
    {layernorm_ops, nullptr},
    // ---- Ops of single image networks
    {ruv_uza_ops, rules::ruv_uza_rules},
    {color_net_ops, rules::color_net_rules},
    {crop_pad_align_ops, rules::crop_pad_align_rules},
    {qll_conv_ops, rules::qll_conv_rules},
    {dlfl_ops, rules::dlfl_rules},
    {nv21_to_rgb_ops, rules::nv21_to_rgb_rules},
    // ---- Inputs, outputs, encodings and layouts
    {format_ops, rules::format_rules},
    {vtcm_move_ops, rules::vtcm_move_rules},
    {input_ops, rules::input_rules},
    {nop_ops, rules::nop_rules},
    {output_ops, rules::output_rules},
    {quantize_ops, rules::quantize_rules},
    {dequantize_ops, rules::dequantize_rules},
    {requantize_ops, rules::requantize_rules},
    {requantize_opt_ops, rules::requantize_opt_rules},
    {linearclip_ops, rules::linearclip_rules},
};
