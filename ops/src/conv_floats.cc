// Layers of floats, and all others that no unit takes: they sum real numbers in main memory, each in one
// piece.
//
// Other types become floats in front of the layer, and not in it: so each number is converted once, not for
// every tile that it meets; weights even before a graph runs.
#include "include/op_unit.h"
#include "internal_includes/conv_rules.h"

// A filter for each 32 outputs, one below the other: a tile of the result finds its weights side by side. The
// last one is filled up with zeros.
int conv_weights_by_tile(Tensor& out, Tensor const& weights) {
  auto const [rows, columns, depth, outputs] = view_of(weights).size;
  auto const [all_rows, out_columns, out_depth, of_tile] = view_of(out).size;
  uint32_t const tiles = of_tile == 0 || outputs == 0 ? 0 : (outputs - 1) / of_tile + 1;
  if (out_columns != columns || out_depth != depth || of_tile == 0 || all_rows != uint64_t(rows) * tiles)
    return status::error;
  for (uint32_t tile = 0; tile < tiles; ++tile) {
    uint32_t const first = tile * of_tile, row = tile * rows, n = std::min(of_tile, outputs - first);
    coords const size = {rows, columns, depth, n};
    assign_repeated(part(out, {row, 0, 0, 0}, size), part(weights, {0, 0, 0, first}, size));
    clear(part(out, {row, 0, 0, n}, {rows, columns, depth, of_tile - n}));
  }
  return 0;
}

void conv_float_ops() { op<conv_weights_by_tile>("FloatConvLayer.weights_by_tile"); }

namespace rules {

namespace {

// Whether it is a constant, or so few ops away from constants as rules put behind them.
bool is_made_of_constants(Context c, OpRef x, int ops) {
  OpDef const& def = *c.graph.find(x);
  auto const is_too = [&](OpRef in) { return is_made_of_constants(c, in, ops - 1); };
  return def.has(opdef_flag_constbase) ||
         (ops > 0 && !def.inputs.empty() && std::ranges::all_of(def.inputs, is_too));
}

Tree as_floats(char const* like, Tree x) { return shaped(like, encoded(Float32, 0, 1.0f, x)); }
Tree in_floats(char const* x) { return SELECT(DTYPE(x) == Float32, x, as_floats(x, Op("Cast", x))); }

Tree weights_by_tile() {
  constexpr uint32_t of_tile = 32;
  Tree const by_tile = Op("FloatConvLayer.weights_by_tile", in_floats("Weights"));
  Size const rows = height * ((outputs + (of_tile - 1)) / of_tile);
  auto const is_known = [](Context c, OpRef x) { return is_made_of_constants(c, x, 8); };
  return SELECT(outputs > of_tile && outputs == DIM("*", 3) && PRED(is_known, "Weights"),
                shaped(gen_Shape(rows, width, depth, of_tile), encoded(Float32, 0, 1.0f, by_tile)),
                in_floats("Weights"));
}

// What a layer becomes, under one of the names below. The last operands say where in its output the result
// lies, and how large it is.
Tree float_layer(std::string const& name, Tree weights, Tree dilation) {
  Tree const layer = Op(name, in_floats("Activations"), weights, "Stride", "Bias", "Scale", dilation,
                        gen_Shape(0, 0, 0, 0), gen_ShapeOf("*"));
  return SELECT(DTYPE("*") == Float32, layer, Op("Cast", as_floats("*", layer)));
}

void layers(int priority, Cond const& when) {
  Tree const no_gaps = gen_ConstMat_i32(1, {1, 1});
  for (std::string const form : {"", "_relu", "_relu6"})
    rule(priority, Op("ConvLayer_valid" + form, layer_operands), when,
         float_layer("FloatConvLayer" + form, weights_by_tile(), no_gaps));
  rule(priority, Op("ConvLayer_valid.dilated", layer_operands, "Dilation"), when,
       float_layer("FloatConvLayer", weights_by_tile(), "Dilation"));

  Cond const one_filter = when && outputs == 1;  // for each channel
  for (std::string const form : {"", "_relu"})
    rule(priority, Op("DepthwiseConvLayer_valid" + form, layer_operands), one_filter,
         float_layer("FloatDepthwiseConvLayer" + form, in_floats("Weights"), no_gaps));
  rule(priority, Op("DepthwiseConvLayerWithDilation", layer_operands, "Dilation"),
       one_filter && CONST_INT("Dilation", 0) >= 1 && CONST_INT("Dilation", 1) >= 1,
       float_layer("FloatDepthwiseConvLayer", in_floats("Weights"), "Dilation"));
}

// Clamps and zeros around the result are no ops of their own where nobody else reads it.
void on_the_way_out() {
  for (std::string const name : {"FloatConvLayer", "FloatDepthwiseConvLayer"}) {
    Trees const operands = list(layer_operands, "Dilation");
    Tree const layer = LET("Layer", Op(name, operands, "Place", "Size"));
    Cond const alone = DTYPE("*") == Float32 && has_single_consumer("Layer");
    rule(2002, Op("Relu", layer), alone, Op(name + "_relu", operands, "Place", "Size"));
    rule(2002, Op("ReluMinMax", layer, "Min", "Max"),
         alone && CONST_FLOAT("Min", 0) == 0.0f && CONST_FLOAT("Max", 0) == 6.0f,
         Op(name + "_relu6", operands, "Place", "Size"));

    Cond const only_pads = on_every_axis([](int i) {
      return DIM("Start", i) == 0 && DIM("Place", i) == 0 && DIM("Layer", i) == DIM("Size", i) &&
             DIM("Before", i) + DIM("Size", i) <= DIM("*", i);
    });
    for (std::string const form : {"", "_relu", "_relu6"}) {
      Tree const inner = LET("Layer", Op(name + form, operands, "Place", "Size"));
      rule(2020, Op("SlicePad_shape", inner, "Before", "Start", "Padded", "Value"),
           alone && only_pads && CONST_FLOAT("Value", 0) == 0.0f,
           Op(name + form, operands, "Before", "Size"));
    }
  }
}

}  // namespace

void conv_float_rules() {
  auto const is_float = [](char const* x) { return DTYPE(x) == Float32 || DTYPE(x) == Float16; };
  layers(2002, is_float("Activations") && is_float("Weights"));
  layers(4300, ALWAYS);  // what is left by now
  on_the_way_out();
}

}  // namespace rules
