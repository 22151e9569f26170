// How padding is lowered, and where it happens. In VTCM it costs no copy: the padded tensor consists of the
// image's own blocks and one block of padding, again and again.
#include "include/lent_blocks.h"
#include "include/log.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/paddings.h"

namespace rules {

// The amounts of the last axes, {before, after} for each, become those of all four.
OpRef paddings_from_pad_amount(Replacement& r, OpDef const& as, OpRef amounts) {
  auto const& extents = r.outdef(amounts).max_sizes;
  bool const of_all_axes = extents[2] == 4;  // with a pair in each row
  uint32_t const per_row = of_all_axes ? 2 : std::max(extents[3], 1u), n = extents[2] * per_row;
  if (n == 0 || n > 8 || n % 2 != 0) throw std::range_error("padding has no pairs for up to four axes");
  std::array<int32_t, 8> all = {};
  for (uint32_t i = 0; i < n; ++i) {
    double const amount = r.known_element(amounts, i % per_row, i / per_row);
    all[8 - n + i] = kernels::to_int(float(std::max(amount, 0.0)));
  }
  return r.graph.gen_Const_int32_vec4(as, all);
}

namespace {

// The code of a real number in the encoding of `in`.
OpRef pad_value_to_int32(Replacement& r, OpDef const& as, OpRef in, OpRef pad) {
  float const number = float(r.known_element(pad, 0)), value = std::isnan(number) ? 0 : number;
  OutputDef const& d = r.outdef(in);
  bool const has_codes = is_quantized(d.dtype);
  int32_t const code = kernels::to_int(has_codes ? value / d.stepsize + float(d.zero_offset) : value);
  if (d.dtype != QUint8 && d.dtype != QUInt16)
    log_line("tarsine/ops/src/pad:189:Unsupported dtype for pad value. Casting to int");
  auto const [least, most] = codes_of(d.dtype);
  return r.graph.gen_Const_int32_vec(as, std::array{int32_t(std::clamp<int64_t>(code, least, most))});
}

// What a number becomes in an encoding.
float as_stored_in(OutputDef const& d, double number) {
  auto const [least, most] = codes_of(d.dtype);
  double const code = std::rint(number / d.stepsize) + d.zero_offset;
  return float((std::clamp(code, double(least), double(most)) - d.zero_offset) * d.stepsize);
}
// Whether the result has a code for a number that the image has not. An Int32 is a code already.
Cond has_own_code(Ref result, Ref image, Ref value) {
  return [=](Context c) {
    OutputDef const &to = c.outdef(result(c)), &from = c.outdef(image(c));
    if (!is_quantized(to.dtype) || !is_quantized(from.dtype) || c.outdef(value(c)).dtype == Int32)
      return false;
    double const number = c.getconst_float(value(c), 0);
    return std::abs(as_stored_in(to, number) - as_stored_in(from, number)) > to.stepsize / 2;
  };
}

// ---- In blocks of the image

enum class Way { in_place, after_padzap, by_copy };

// Where the window begins or ends outside the image, the blocks at that edge show what lies beside the image
// in them: nothing in front; and behind it what "Padzap" writes, the code of 0, if the blocks are its own.
Way way_of_padding(Context c, OpRef in, OpRef before, OpRef start, OpRef out, OpRef value) {
  OutputDef const& image = c.outdef(in);
  uint32_t const bytes = element_size(image.dtype);
  uint32_t const columns = bytes == 1 && !c.config.disable_wide_croutons ? 32 : 8 / bytes;
  std::array<uint32_t, 4> const block = {1, 8, columns, 32};
  bool in_front = false, behind = false, fills_blocks = true;
  for (int const axis : {1, 2}) {
    uint32_t const size = image.max_sizes[axis];
    int64_t const first = int64_t(c.outdef(start).max_sizes[axis]) - c.outdef(before).max_sizes[axis];
    in_front |= first < 0;
    behind |= first + c.outdef(out).max_sizes[axis] > size;
    fills_blocks &= size % block[axis] == 0;
  }
  if ((in_front || behind) && shares_blocks(c, in)) return Way::by_copy;
  if (!behind || fills_blocks) return Way::in_place;
  double const zero = is_quantized(image.dtype) ? image.zero_offset : 0;
  return c.const_element(value, 0) == zero ? Way::after_padzap : Way::by_copy;
}

// ---- The rules

Tree window(char const* name, Tree in, Tree padding) {
  return Op(name, in, "Before", "Start", "Out", padding);
}

void lower_front_end() {
  Tree const paddings = CALL(paddings_from_pad_amount, "Amounts");
  rule(1000, Op("TKA_Pad", "In", "Scheme", "Amounts", "Value"), CONST_INT("Scheme", 0) == 0,
       Op("Pad_value", "In", paddings, "Value"));
  Cond const needs_code = DTYPE("Value") != Int32 && DTYPE("In") != Float32 && DTYPE("In") != Float16;
  auto const padded = [](Tree in, Ref encoding) {
    return Op("Pad_value", in, "Paddings", CALL(pad_value_to_int32, encoding, "Value"));
  };
  Tree const pad = Op("Pad_value", "In", "Paddings", "Value");
  rule(1000, pad, needs_code, padded("In", "In"));
  // Of floats, a whole number is a number, too.
  rule(1000, Op("Pad_value", "In", "Paddings", constant("Value")),
       DTYPE("Value") == Int32 && DTYPE("In") == Float32 && DTYPE("*") == Float32,
       Op("Pad_value", "In", "Paddings", gen_ConstScalar_f32(CONST_FLOAT("Value", 0))));
  // Where the image has no such code, the value is one of the result.
  rule(1000, pad, has_own_code("*", "In", "Value"), padded(shaped("In", Op("Requantize", "In")), "*"));
  // A pad value is a number or a code, so an image of the other kind is converted in front of it.
  Cond const changes_kind = (has_codes("In") && !has_codes("*")) || (!has_codes("In") && has_codes("*"));
  rule(1000, pad, DTYPE("Value") != Int32 && changes_kind,
       Op("Pad_value", shaped("In", Op("Requantize", "In")), "Paddings", "Value"));
}

// The pad value fills a crouton of its own, from which everything else takes it.
void take_padding_from_a_crouton() {
  struct {
    DType type;
    char const* op;
    Tree block;
  } const fills[] = {{QUint8, "FillCrouton", gen_Shape(1, 1, 1, 32)},
                     {QUInt16, "FillCrouton_h", gen_Shape(1, 1, 1, 32)},
                     {QInt32, "FillCrouton_w", gen_Shape(1, 8, 2, 32)},
                     {Int32, "FillCrouton_w", gen_Shape(1, 8, 2, 32)},
                     {Float16, "FillCrouton_f16", gen_Shape(1, 8, 4, 32)}};
  auto const is = [](Way way) -> Cond {
    return [=, in = Ref("In"), before = Ref("Before"), start = Ref("Start"), out = Ref("Out"),
            value = Ref("Value")](Context c) {
      return way_of_padding(c, in(c), before(c), start(c), out(c), value(c)) == way;
    };
  };
  Cond const is_constant =
      PRED([](Context c, OpRef value) { return c.const_element(value, 0).has_value(); }, "Value");
  for (auto const& [type, fill, block] : fills) {
    Tree const half = shaped(gen_Shape(1, 1, 1, 1), encoded(Int32, 0, 1, Op("ConvertFp16Padding", "Value")));
    Tree const code = type == Float16 ? half : gen_ConstScalar_i32(CONST_INT("Value", 0));
    Tree const padding = shaped(block, encoded(type, 0, 1, Op(fill, code)));
    Tree const zapped = through("Padzap", "In");
    rule(4001, window("SlicePad_shape", "In", "Value"),
         DTYPE("*") == type && is_constant && can_stand_for("In", "*"),
         SELECT(is(Way::by_copy), window("SlicePad_shape_inplace_const", "In", padding),
                window("SlicePad_shape_inplace", SELECT(is(Way::after_padzap), zapped, "In"), padding)));
    rule(4001, Op("GenPad", "Out", "Value"), DTYPE("*") == type && is_constant,
         Op("GenPad_inplace", "Out", padding));
    rule(4001, Op("GenPad", "Out"), DTYPE("*") == type,
         Op("GenPad", "Out", gen_ConstScalar_i32(zero_in("*"))));
  }
  rule(4001, Op("SlicePad_shape", "In", "Before", "Start", "Out"), ALWAYS,
       window("SlicePad_shape", "In", gen_ConstScalar_i32(zero_in("*"))));

  // What is copied needs nothing written around it.
  Tree const pad = window("SlicePad_shape_inplace", Op("Padzap", "In"), "Zero");
  rule(4100, pad, ALWAYS, window("SlicePad_shape_inplace", "In", "Zero"));
  rule(4100, window("SlicePad_shape_inplace_const", "In", "Zero"), ALWAYS,
       window("SlicePad_shape_inplace", "In", "Zero"));
}

void pad_in_vtcm() {
  Tree const pad = window("SlicePad_shape_inplace", "In", "Zero");
  char const* const in_place = "SlicePad_shape_inplace.tcm";
  auto const moved = [](Tag x) { return through(croutons.into, x); };

  // A constant that is too large stays in main memory, with its padding.
  rule(4009, window("SlicePad_shape_inplace", constant("In"), "Zero"), !fits_vtcm({{"In"}, {"*"}}),
       window("SlicePad_shape_inplace_const", "In", "Zero"));

  Cond const whole_blocks = DIM("Before", 3) % 32 == 0 && DIM("Start", 3) % 32 == 0;
  Cond const only_cuts_channels = DIM("Before", 3) <= DIM("Start", 3) &&
                                  DIM("Out", 3) + DIM("Start", 3) <= DIM("In", 3) + DIM("Before", 3);
  VtcmForm const blocks = {.op = pad,
                           .data = {"In"},
                           .fetched = {"Zero"},
                           .name = in_place,
                           .when = whole_blocks && only_cuts_channels};
  pull_in(4010, blocks);
  push_out(4010, blocks);

  // Of channels that begin within the one block, an aligned copy is made first.
  Cond const has_copy = has_type("In", {QUint8, QUInt16, Float16}) && fits_vtcm({{"In"}, {"In"}, {"*"}});
  Cond const within_block = has_copy && DIM("In", 3) <= 32 && DIM("Start", 3) > 0 && DIM("Before", 3) == 0 &&
                            DIM("In", 3) >= DIM("Out", 3) + DIM("Start", 3);
  auto const after_slice = [&](Tree in) {
    Tree const size = gen_Shape(DIM("In", 0), DIM("In", 1), DIM("In", 2), DIM("Out", 3));
    Tree const slice = Op("AlignedSlice.tcm", in, gen_Shape(0, 0, 0, DIM("Start", 3)));
    Tree const start = gen_Shape(DIM("Start", 0), DIM("Start", 1), DIM("Start", 2), 0);
    return Op(in_place, typed("In", shaped(size, slice)), "Before", start, "Out", moved("Zero"));
  };
  rule(4010, Op(croutons.into, pad), within_block, after_slice(moved("In")));
  rule(4010, with(pad, "In", Op(croutons.out_of, "In")), within_block,
       Op(croutons.out_of, after_slice("In")));

  // Any other channels are easier to reach in a flat tensor.
  Tree const flat = like("In", Op("ForceFormat_Flat", moved("In")));
  rule(4010, Op(croutons.into, pad), has_copy && DIM("In", 3) > 32 && !whole_blocks,
       Op("ForceFormat_Crouton", with(pad, "In", flat)));

  pull_in(4010, {.op = Op("GenPad_inplace", "Out", "Zero"), .data = {"Zero"}, .name = "GenPad_inplace.tcm"});
  VtcmForm const zap = {.op = Op("Padzap", "In"), .data = {"In"}, .name = "Padzap.tcm"};
  pull_in(4010, zap);
  VtcmForm deep_zap = zap;
  deep_zap.when = DIM("*", 3) >= 256;
  push_out(4010, deep_zap);
}

void pad_flat_tensors_in_vtcm() {
  Tree const pad = window("SlicePad_shape_inplace", "In", "Zero");
  Cond const cuts_rows =
      on_every_axis([](int axis) {
        return DIM("Before", axis) == 0 &&
               (axis == 1 || (DIM("Start", axis) == 0 && DIM("In", axis) == DIM("*", axis)));
      }) &&
      DIM("In", 1) >= DIM("*", 1) + DIM("Start", 1);
  push_out(4020, {.op = pad, .data = {"In"}, .operands = flats, .when = !cuts_rows});

  // Rows of one image follow each other: nothing is copied. But what lends its memory never leaves VTCM.
  rule(4020, with(pad, "In", Op(flats.out_of, "In")),
       cuts_rows && DIM("In", 0) == 1 && has_type("*", {Int32, QUint8, QUInt16, Float16}) &&
           fits_vtcm({{"In", flats}}, 4),
       Op(flats.out_of, Op("Slice_inplace.tcm", "In", "Start", "Out")));
}

}  // namespace

void pad_rules() {
  lends_blocks({"Padzap"});
  lends_blocks({"GenPad", "GenPad_inplace"}, {});
  lends_blocks({"SlicePad_shape_inplace", "SlicePad_shape_inplace.tcm"}, {.start = 2, .before = 1});
  lower_front_end();
  take_padding_from_a_crouton();
  pad_in_vtcm();
  pad_flat_tensors_in_vtcm();
}

}  // namespace rules
