// Convolutions whose client has made their constants: signed weights, and scales and biases as the matrix
// unit takes them. What is left to choose is the form of the computation.
//
// There are three kinds, which differ in what becomes of the sums. Each is padded, cut, and put on the matrix
// unit in the same way.
#include "internal_includes/conv_rules.h"

namespace rules {

namespace {

struct Kind {
  std::string letter = {}, ending = {};  // of its names
  Trees scales;
  std::function<Tree(std::function<Tree(char const* scales)>)> result;  // in VTCM, of such convolutions
  std::string named(char const* step) const { return "ConvLayer_fast" + letter + step + ending; }
  Tree layer(char const* step) const { return Op(named(step), "Activations", "Weights", "Stride", scales); }
};

// Images, output channels, bands of 8 rows, and columns.
void pad_and_cut(Kind const& k) {
  Tree const layer = k.layer("");
  // The scales were made for one encoding of the output.
  fixed_encoding({k.named("_same"), k.named("")});
  rule(2000, k.layer("_same"), ALWAYS, Op(k.named(""), padded_to_same(), "Weights", "Stride", k.scales));
  split(2001, layer, 0, 1, {"Activations"});
  if (k.ending.empty()) {
    std::vector<Cut> cuts = {"Weights"};
    // 32 channels have 64 numbers.
    for (Tree const& x : k.scales)
      cuts.push_back({x.tag.c_str(), AUTOSPLIT_SLICE(x.tag, gen_Shape(0, 0, 0, 2 * START("I")),
                                                     gen_Shape(1, 1, 1, 2 * ROUNDUP(SIZE("I"), 32)))});
    split(2001, layer, 3, channels_at_once(), cuts);
  }
  Tree const rows =
      AUTOSPLIT_SLICE("Activations", conv_split_start_valid("I", "Activations", "Weights", "Stride"),
                      conv_split_size_valid("I", "Activations", "Weights", "Stride"));
  split(2002, layer, 1, 8, {{"Activations", rows}});
  halve(2003, layer, 2, {{"Activations", columns_seen()}}, fits_unit());
}

void gather_few_channels(Kind const& k) {
  auto const gathered = [&](Gather const& g, Cond when) {
    Tree const flat = through("ForceFormat_Flat", "Activations");
    Tree const window = Op("ConvLayer.opt.inconv_im2col", flat, gen_ShapeOf("Weights"), "Stride");
    Tree const weights = Op("ConvLayer.opt.weights_for_im2col_int", "Weights");
    rule(2004, k.layer(""), g.suits && when,
         Op(k.named(""), sized("Activations", std::apply(gen_Shape, g.image), window),
            sized("Weights", std::apply(gen_Shape, g.filter), weights), gen_Shape(1, 1, 1, 1), k.scales));
  };
  gathered(gather_whole_filter("Activations"), height > 1);
  gathered(gather_pairs_of_rows("Activations"), ALWAYS);
}

void put_on_matrix_unit(Kind const& k, int priority) {
  auto const converted = [&](char const* op, Size stored_depth) {
    Tree const weights = encoded(
        QInt8, 0, STEPSIZE("Weights"),
        shaped(gen_Shape(height, width, stored_depth, outputs), Op(op, "Weights", "Stride", long_codes)));
    return Op(k.named("_tmp1"), "Activations", weights, "Stride", k.scales);
  };
  rule(priority, k.layer(""), !are_packed,
       converted("ConvLayer.opt.convert_weights_fast", ROUNDUP(depth, 32)));
  rule(priority, k.layer(""), are_packed,
       converted("ConvLayer.opt.convert_weights_fast.packed", ROUNDUP(depth, 4)));

  auto const result = [&](char const* op, Tree image) {
    return Op(croutons.out_of,
              k.result([=](char const* scales) { return on_matrix_unit(op, image, scales); }));
  };
  rule(priority + 1, k.layer("_tmp1"), strides_are(1), result("ConvLayer_valid_s1.opt", "Activations"));
  rule(priority + 1, k.layer("_tmp1"), strides_are(2), result("ConvLayer_valid_s2.opt", image_in_phases()));
}

}  // namespace

void conv_fast_rules() {
  Kind const plain = {.scales = list("Bias"), .result = [](auto convolve) { return convolve("Bias"); }};
  // The sum of two, which have other scales.
  Kind const two = {.letter = "P", .scales = list("Bias1", "Bias2"), .result = [](auto convolve) {
                      return Op("Add.tcm", convolve("Bias1"), convolve("Bias2"));
                    }};
  // Of 32 channels the second half is added to the first.
  Kind const halves = {.ending = "_16", .scales = list("Bias"), .result = [](auto convolve) {
                         return Op("interleave_add.tcm", ResizeDim(3, 32, convolve("Bias")));
                       }};
  for (Kind const& k : {plain, two, halves}) pad_and_cut(k);
  gather_few_channels(plain);
  put_on_matrix_unit(plain, 2005);
  for (Kind const& k : {two, halves}) put_on_matrix_unit(k, 2004);
}

}  // namespace rules
