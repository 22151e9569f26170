// Flat tensors become croutons and the other way round. Where a tensor has the wanted layout already, the
// output lives in its storage, and nothing is copied.
#include "include/lent_blocks.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/reshape.h"

// ---- Copies

template <class Out, class In> int format_translate(Out& out, In const& in) { return assign_front(out, in); }

// Stored graphs name these two for tensors of up to 32 channels. `copy` finds the way for any depth itself.
template <class Out, class In> int crouton_flatten_le32d(Out& out, In const& in) {
  return assign_front(out, in);
}
template <class Out, class In> int flat2crouton_le32d(Out& out, In const& in) {
  return assign_front(out, in);
}

// The number of pixels; no deeper tensor is taken.
static float depth_cost(Cost const&, Op const* op) {
  auto const [b, h, w, d] = output_of(op).get_dims_4();
  return d <= 32 ? float(b * h * w) : INFINITY;
}

// ---- In place

// The input may lie elsewhere in every run.
template <class T> int format_no_translate_flat(T& out, T const& in) {
  return no_translate_inplace_alloc(out, in);
}

// With the blocks of the input, the output takes its front padding. Blocks stay where they are.
template <class T> int no_translate_inplace_crouton_alloc(T& out, T const& in) {
  return no_translate_inplace_alloc(out, in);
}
template <class T> int format_no_translate_crouton(T&, T const&) { return 0; }

// An output that does not begin where a block begins is the last choice, after any copy.
static float alignment_cost(Cost const&, Op const* op) {
  return starts_at_block(view_of(input_of(op))) ? FREE : 4 * DEFAULT;
}

// ---- Rows

static void to_flat_ops() {
  using namespace cls;
  each_class<QuantUint8_TCM, QuantUint8, QuantInt8_TCM, QuantInt8, QuantUint16_TCM, QuantUint16, PlainFloat,
             PlainFloat_TCM, PlainFloat16, PlainFloat16_TCM>([]<class T>() {
    inplace<format_no_translate_flat<T>, no_translate_inplace_alloc<T>>("ForceFormat_Flat");
  });

  each_pair<OutIn<QuantUint8_TCM, QUint8Crouton_TCM>, OutIn<QuantUint8, QUint8Crouton>,
            OutIn<QuantUint8_TCM, QUint8WideCrouton_TCM>, OutIn<QuantUint8, QUint8WideCrouton>,
            OutIn<QuantInt8_TCM, QInt8Crouton_TCM>, OutIn<QuantInt8, QInt8Crouton>,
            OutIn<QuantUint16, QUint16Crouton>, OutIn<QuantUint16_TCM, QUint16Crouton_TCM>,
            OutIn<PlainFloat16, F16Crouton>, OutIn<PlainFloat16_TCM, F16Crouton_TCM>>(
      []<class Out, class In>() { op<format_translate<Out, In>>("ForceFormat_Flat", DEFAULT, uses_zel); });

  each_pair<OutIn<QuantUint8_TCM, QUint8Crouton_TCM>, OutIn<QuantUint8_TCM, QUint8WideCrouton_TCM>,
            OutIn<QuantInt8_TCM, QInt8Crouton_TCM>, OutIn<QuantUint16_TCM, QUint16Crouton_TCM>,
            OutIn<PlainFloat16_TCM, F16Crouton_TCM>>([]<class Out, class In>() {
    op<crouton_flatten_le32d<Out, In>>("ForceFormat_Flat", depth_cost, uses_zel);
  });
}

// Of the two croutons for bytes the tall one comes first, and so wins where the graph allows both.
static void to_crouton_ops() {
  using namespace cls;
  each_pair<OutIn<QUint8Crouton, QuantUint8>, OutIn<QUint8Crouton_TCM, QuantUint8_TCM>,
            OutIn<QUint8WideCrouton, QuantUint8>, OutIn<QUint8WideCrouton_TCM, QuantUint8_TCM>,
            OutIn<QInt8Crouton, QuantInt8>, OutIn<QInt8Crouton_TCM, QuantInt8_TCM>,
            OutIn<QUint16Crouton, QuantUint16>, OutIn<F16Crouton, PlainFloat16>,
            OutIn<F16Crouton_TCM, PlainFloat16_TCM>, OutIn<QUint16Crouton_TCM, QuantUint16_TCM>>(
      []<class Out, class In>() { op<format_translate<Out, In>>("ForceFormat_Crouton", DEFAULT, uses_zel); });

  each_pair<OutIn<QUint8Crouton_TCM, QuantUint8_TCM>, OutIn<QUint8WideCrouton_TCM, QuantUint8_TCM>,
            OutIn<QUint16Crouton_TCM, QuantUint16_TCM>, OutIn<F16Crouton_TCM, PlainFloat16_TCM>>(
      []<class Out, class In>() {
        op<flat2crouton_le32d<Out, In>>("ForceFormat_Crouton", depth_cost, uses_zel);
      });

  each_class<QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton, QUint8WideCrouton_TCM, QInt8Crouton,
             QInt8Crouton_TCM, QUint16Crouton, QUint16Crouton_TCM, F16Crouton, F16Crouton_TCM>([]<class T>() {
    inplace<format_no_translate_crouton<T>, no_translate_inplace_crouton_alloc<T>>("ForceFormat_Crouton",
                                                                                   alignment_cost, null_exec);
  });
}

void format_ops() {
  to_flat_ops();
  to_crouton_ops();
}

namespace rules {

void format_rules() {
  Tree const flat = Op("ForceFormat_Flat", "In"), crouton = Op("ForceFormat_Crouton", "In");

  // An output in the storage of its input cannot have other codes.
  fixed_encoding({"ForceFormat_Flat", "ForceFormat_Crouton"});
  moves_numbers({"ForceFormat_Flat", "ForceFormat_Crouton"});
  lends_blocks({"ForceFormat_Flat", "ForceFormat_Crouton"});  // there and back again is neither

  split(2003, flat, 0, 1, {"In"});
  split(2004, flat, 3, 256, {"In"}, DIM("*", 1) > 10);
  split(2008, flat, 1, TILE_HEIGHT, {"In"}, DIM("*", 1) > TILE_HEIGHT + 2);

  // Beside a move, the layout changes in VTCM.
  VtcmForm const croutons_to_flat = {.op = flat, .data = {"In"}, .result = flats};
  VtcmForm const flat_to_croutons = {.op = crouton, .data = {"In"}, .operands = flats, .result = croutons};
  push_out(4010, croutons_to_flat);
  pull_in(4010, croutons_to_flat);
  push_out(4010, flat_to_croutons);
  push_out(4020, flat_to_croutons);

  // These leave a conversion in place, which must not be the one that changes the encoding.
  Cond const same_codes = SAME_ENCODING("*", "In");
  push_out(4010, {.op = crouton, .data = {"In"}, .when = same_codes});
  push_out(4020, {.op = flat, .data = {"In"}, .operands = flats, .when = same_codes});

  // There and back again.
  rule(4100, Op(croutons.into, Op(flats.out_of, "In")), works(flat_to_croutons), crouton);
  rule(4100, Op("ForceFormat_Flat", crouton), same_codes, flat);
  rule(4100, Op("ForceFormat_Crouton", flat), same_codes, crouton);
}

}  // namespace rules
