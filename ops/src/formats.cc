// Flat tensors become croutons and the other way round. Where a tensor has the wanted layout already, the
// output lives in its storage, and nothing is done.
#include "include/op_unit.h"
#include "include/rule_families.h"

template <class Out, class In> int format_translate(Out& out, In const& in) { return assign(out, in); }
// The same, and cheaper than other forms for up to 32 channels.
template <class Out, class In> int crouton_flatten_le32d(Out& out, In const& in) { return assign(out, in); }
template <class Out, class In> int flat2crouton_le32d(Out& out, In const& in) { return assign(out, in); }

// A flat input may lie elsewhere in the next run.
template <class T> int format_no_translate_flat(T& out, T const& in) { return share_storage(out, in), 0; }
template <class T> int format_no_translate_crouton(T&, T const&) { return 0; }
template <class T> int no_translate_inplace_alloc(T& out, T const& in) { return share_storage(out, in), 0; }

static float few_channels(Cost const& cost, Op const* op) {
  bool const few = op->get_input_output(0, false)->dim(3) <= 32;
  return few ? output_elements(cost, op) : std::numeric_limits<float>::infinity();
}

void format_ops() {
  using namespace cls;
  each_class<QuantUint8_TCM, QuantUint8, QuantInt8_TCM, QuantInt8, QuantUint16_TCM, QuantUint16, PlainFloat,
             PlainFloat_TCM, PlainFloat16, PlainFloat16_TCM>([]<class T>() {
    inplace<format_no_translate_flat<T>, no_translate_inplace_alloc<T>>("ForceFormat_Flat");
  });
  auto const flat = []<class Out, class In>() {
    op<format_translate<Out, In>>("ForceFormat_Flat", DEFAULT, uses_zel);
  };
  flat.operator()<QuantUint8_TCM, QUint8Crouton_TCM>();
  flat.operator()<QuantUint8, QUint8Crouton>();
  flat.operator()<QuantUint8_TCM, QUint8WideCrouton_TCM>();
  flat.operator()<QuantUint8, QUint8WideCrouton>();
  flat.operator()<QuantInt8_TCM, QInt8Crouton_TCM>();
  flat.operator()<QuantInt8, QInt8Crouton>();
  flat.operator()<QuantUint16, QUint16Crouton>();
  flat.operator()<QuantUint16_TCM, QUint16Crouton_TCM>();
  flat.operator()<PlainFloat16, F16Crouton>();
  flat.operator()<PlainFloat16_TCM, F16Crouton_TCM>();
  auto const flat_le32d = []<class Out, class In>() {
    op<crouton_flatten_le32d<Out, In>>("ForceFormat_Flat", few_channels, uses_zel);
  };
  flat_le32d.operator()<QuantUint8_TCM, QUint8Crouton_TCM>();
  flat_le32d.operator()<QuantUint8_TCM, QUint8WideCrouton_TCM>();
  flat_le32d.operator()<QuantInt8_TCM, QInt8Crouton_TCM>();
  flat_le32d.operator()<QuantUint16_TCM, QUint16Crouton_TCM>();
  flat_le32d.operator()<PlainFloat16_TCM, F16Crouton_TCM>();

  auto const crouton = []<class Out, class In>() {
    op<format_translate<Out, In>>("ForceFormat_Crouton", DEFAULT, uses_zel);
  };
  crouton.operator()<QUint8Crouton, QuantUint8>();
  crouton.operator()<QUint8Crouton_TCM, QuantUint8_TCM>();
  crouton.operator()<QUint8WideCrouton, QuantUint8>();
  crouton.operator()<QUint8WideCrouton_TCM, QuantUint8_TCM>();
  crouton.operator()<QInt8Crouton, QuantInt8>();
  crouton.operator()<QInt8Crouton_TCM, QuantInt8_TCM>();
  crouton.operator()<QUint16Crouton, QuantUint16>();
  crouton.operator()<F16Crouton, PlainFloat16>();
  crouton.operator()<F16Crouton_TCM, PlainFloat16_TCM>();
  crouton.operator()<QUint16Crouton_TCM, QuantUint16_TCM>();
  auto const crouton_le32d = []<class Out, class In>() {
    op<flat2crouton_le32d<Out, In>>("ForceFormat_Crouton", few_channels, uses_zel);
  };
  crouton_le32d.operator()<QUint8Crouton_TCM, QuantUint8_TCM>();
  crouton_le32d.operator()<QUint8WideCrouton_TCM, QuantUint8_TCM>();
  crouton_le32d.operator()<QUint16Crouton_TCM, QuantUint16_TCM>();
  crouton_le32d.operator()<F16Crouton_TCM, PlainFloat16_TCM>();
  each_class<QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton, QUint8WideCrouton_TCM, QInt8Crouton,
             QInt8Crouton_TCM, QUint16Crouton, QUint16Crouton_TCM, F16Crouton, F16Crouton_TCM>([]<class T>() {
    inplace<format_no_translate_crouton<T>, no_translate_inplace_alloc<T>>("ForceFormat_Crouton", FREE,
                                                                           null_exec);
  });
}

namespace rules {

void format_rules() {
  Tree const flat = Op("ForceFormat_Flat", "In"), crouton = Op("ForceFormat_Crouton", "In");
  VtcmForm const flatten = {flat, {"In"}, "ForceFormat_Flat", ALWAYS, croutons, flats};
  VtcmForm const unflatten = {crouton, {"In"}, "ForceFormat_Crouton", ALWAYS, flats, croutons};
  push_out(4010, flatten);
  pull_in(4010, flatten);
  push_out(4010, unflatten);
  push_out(4020, unflatten);

  split(2003, flat, 0, 1, {"In"});
  split(2004, flat, 3, 256, {"In"}, DIM("*", 1) > 10);
  split(2008, flat, 1, TILE_HEIGHT, {"In"}, DIM("*", 1) > TILE_HEIGHT + 2);

  push_out(4010, {crouton, {"In"}, "ForceFormat_Crouton", ALWAYS, croutons, croutons});
  push_out(4020, {flat, {"In"}, "ForceFormat_Flat", ALWAYS, flats, flats});

  // There and back again.
  Cond const same = SAME_ENCODING("*", "In");
  rule(4100, Op(croutons.into, Op(flats.out_of, "In")), same, crouton);
  rule(4100, Op("ForceFormat_Flat", crouton), same, flat);
  rule(4100, Op("ForceFormat_Crouton", flat), same, crouton);
}

}  // namespace rules
