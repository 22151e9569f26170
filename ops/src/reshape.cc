// Other extents for the same elements. Of most flat tensors nothing is copied.
#include "internal_includes/reshape.h"

#include "include/rule_families.h"
#include "include/rule_shapes.h"

// ---- In place

template <class T> int reshape_inplace(T& out, T const& in) { return reshape::share(out, in); }
// The body is that of reshape_inplace; inplace<> below is given the two as a pair, so they have to
// stay two functions.
template <class T> int reshape_inplace_alloc(T& out, T const& in) { return reshape::share(out, in); }

// ---- Copies

template <class T> int copy_op(T& out, T const& in) { return reshape::copy(out, in); }
// Same work as copy_op. Which of the two is passed to reshape_impl follows the layout of the
// class: this one for flat classes, copy_op for blocked ones.
template <class T> int copy_op_flat(T& out, T const& in) { return reshape::copy(out, in); }
// The copy is a template argument and not a parameter, so that every pairing of class and copy is
// a function of its own that op<> can register with the plain signature (out, in).
template <class T, int (*copy)(T&, T const&)> int reshape_impl(T& out, T const& in) { return copy(out, in); }

// Only the layout changes here. Codes are carried over as they are, so the two encodings have to
// agree, and the messages name which half of them did not.
template <class Out, class In> int crouton_to_flat_reshape_impl(Out& out, In const& in) {
  return reshape::copy_codes(out, in, "tarsine/ops/src/reshape:60:Scale mismatch in data_prepare!",
                             "tarsine/ops/src/reshape:61:offset mismatch in data_prepare!");
}

// Images of one pixel become the columns of fewer.
static int batch_to_width(LayoutTensor& out, LayoutTensor const& in) {
  // The extents of the output decide how the input is dealt out. An output of 2 x 1 x 4 x 32
  // demands an input of exactly 8 x 1 x 1 x 32; anything else is an error before a single element
  // is written.
  auto const [images, rows, columns, channels] = view_of(out).size;
  if (rows != 1 || view_of(in).size != coords{images * columns, 1, 1, channels}) return status::error;
  // Without channels there is nothing to move, and no empty parts have to be formed in the loop.
  if (channels == 0) return 0;
  coords const pixel = {1, 1, 1, channels};
  // Input image b * columns + w lands in column w of output image b. With 4 columns, input image 6
  // goes to image 1, column 2.
  for (uint32_t b = 0; b < images; ++b)
    for (uint32_t w = 0; w < columns; ++w)
      assign_repeated(part(out, {b, 0, w, 0}, pixel), part(in, {b * columns + w, 0, 0, 0}, pixel));
  return 0;
}
template <class T> int crouton_b2w_q8(T& out, T const& in) { return batch_to_width(out, in); }
template <class T> int crouton_b2w_q16(T& out, T const& in) { return batch_to_width(out, in); }

// ---- Rows

static void reshape_in_any_class() {
  using namespace cls;
  char const* const name = "Reshape";
  // Flat tensors hold their elements in the same order whatever their extents are, so these
  // classes can share the storage of the input. The copying forms that follow include the blocked
  // layouts, where other extents put elements in other places.
  each_class<QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, Int32, Int32_TCM, PlainFloat16,
             PlainFloat16_TCM, PlainFloat, PlainFloat_TCM>(
      [=]<class T>() { inplace<reshape_inplace<T>, reshape_inplace_alloc<T>>(name, FREE); });

  auto const flat = [=]<class T>(Cost cost) { op<reshape_impl<T, copy_op_flat<T>>>(name, cost, uses_zel); };
  auto const blocked = [=]<class T>() { op<reshape_impl<T, copy_op<T>>>(name, DEFAULT, uses_zel); };
  flat.operator()<PlainFloat16>(DEFAULT);
  flat.operator()<PlainFloat>(SNAIL);
  each_class<D32Float, D32PaddedFloat>(blocked);
  // each_class calls its argument without parameters while flat wants a cost, hence the wrapper.
  // As T is a dependent type there, the call has to be spelled with the word template.
  each_class<QuantInt8, QuantInt16, QuantInt32>([=]<class T>() { flat.template operator()<T>(DEFAULT); });
  each_class<QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton, QUint8WideCrouton_TCM, QUint16Crouton_TCM>(
      blocked);
  flat.operator()<PlainFloat_TCM>(DEFAULT);
  each_class<F16Crouton_TCM>(blocked);

  // One explicit cost of 2^22 for all pairs below, in place of a named one.
  constexpr float unpacking = 0x1p22f;
  // Output first, input second. Each pair keeps the element type and the kind of memory and goes
  // from blocks to flat, never the other way.
  each_pair<OutIn<QuantUint8_TCM, QUint8Crouton_TCM>, OutIn<QuantUint8, QUint8Crouton>,
            OutIn<QuantUint8_TCM, QUint8WideCrouton_TCM>, OutIn<QuantUint8, QUint8WideCrouton>,
            OutIn<QuantUint16_TCM, QUint16Crouton_TCM>, OutIn<QuantUint16, QUint16Crouton>,
            OutIn<PlainFloat16, F16Crouton>, OutIn<PlainFloat16_TCM, F16Crouton_TCM>,
            OutIn<QuantInt8, QInt8Crouton>, OutIn<QuantInt8_TCM, QInt8Crouton_TCM>>(
      [=]<class Out, class In>() { op<crouton_to_flat_reshape_impl<Out, In>>(name, unpacking, uses_zel); });
}

static void batch_to_width_ops() {
  using namespace cls;
  char const *const name = "Reshape_B2W", *const in_vtcm = "Reshape_B2W.tcm";
  // OutIn serves as a plain pair here: the same layout in main memory and in VTCM, not an output
  // and its input. The second gets the name that the push_out rule for Reshape_B2W gives to the
  // op.
  each_pair<OutIn<QUint8Crouton, QUint8Crouton_TCM>, OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>>(
      [=]<class Main, class Vtcm>() {
        op<crouton_b2w_q8<Main>>(name, FAST, uses_zel);
        op<crouton_b2w_q8<Vtcm>>(in_vtcm, FAST, uses_zel);
      });
  each_pair<OutIn<QUint16Crouton, QUint16Crouton_TCM>, OutIn<F16Crouton, F16Crouton_TCM>>(
      [=]<class Main, class Vtcm>() {
        op<crouton_b2w_q16<Main>>(name, FAST, uses_zel);
        op<crouton_b2w_q16<Vtcm>>(in_vtcm, FAST, uses_zel);
      });
  // In flat classes, images that become columns keep their order in memory, so the ordinary
  // reshape copy gives the same result as the loop in batch_to_width.
  op<reshape_impl<PlainFloat16, copy_op_flat<PlainFloat16>>>(name, DEFAULT, uses_zel);
  op<reshape_impl<PlainFloat, copy_op_flat<PlainFloat>>>(name, SNAIL, uses_zel);
  each_class<QuantUint8, QuantUint16>([=]<class T>() { op<reshape_impl<T, copy_op_flat<T>>>(name); });
}

void reshape_ops() {
  reshape_in_any_class();
  batch_to_width_ops();
}

namespace rules {

namespace {

void lower_front_end() {
  // The Axis of an ExpandDims is not carried along, since the extents of the output already tell
  // where the new axis is.
  for (Tree const& named :
       {Op("TKA_Reshape", "In"), Op("TKA_Squeeze", "In"), Op("TKA_ExpandDims", "In", "Axis")}) {
    rule(1000, named, is_vector("*"), Op("Flatten", "In"));
    rule(1000, named, !is_vector("*"), Op("Reshape", "In"));
  }
}

void fewer_reshapes() {
  Tree const reshape = Op("Reshape", "In");
  moves_numbers({"Reshape"});
  Cond const changes_nothing = same_shape("In", "*") && DTYPE("In") == DTYPE("*");
  for (int const priority : {1000, 2000}) rule(priority, reshape, changes_nothing, "In");
  Cond const are_floats = DTYPE("In") == DTYPE("*") && (DTYPE("*") == Float16 || DTYPE("*") == Float32);
  // Codes may be passed through only if they mean the same numbers on both sides. Floats have no
  // encoding that could differ, so for them equal types are enough.
  for (char const* const name : {"Reshape", "Flatten"})
    rule(1001, Op(name, "In"), same_shape("In", "*") && (SAME_ENCODING("In", "*") || are_floats), "In");
  // A reshape does not reorder elements, so of two in a row only the last extents count: 1 x 4 x 4
  // x 8 to 1 x 1 x 16 x 8 to 1 x 1 x 1 x 128 is a single step.
  for (int const priority : {2000, 4000}) rule(priority, Op("Reshape", reshape), ALWAYS, reshape);
  rule(2000, Op("Reshape", "In", "Shape"), ALWAYS, reshape);
  rule(2011, OpV("Reshape"), producer_requant_differs("*"), fold_requant_into_producer);
  requantize_behind(reshape);
}

// A stack of pixels becomes rows of at most 8 of them, each within a block.
void batches_to_columns() {
  Tree const b2w = Op("Reshape_B2W", "In");
  Ex<DType> const type = DTYPE("*");
  Cond const has_rows = type == QUint8 || type == QUInt16 || type == Float16 || type == Float32;
  // For example 16 x 1 x 1 x 32 into 2 x 1 x 8 x 32. An output of one column is left out because
  // it would have the very shape of the input.
  rule(2000, Op("Reshape", "In"),
       has_rows && DIM("In", 3) == DIM("*", 3) && DIM("In", 2) == 1 && DIM("In", 1) == 1 &&
           DIM("*", 1) == 1 && DIM("In", 0) != 1 && DIM("*", 2) != 1 &&
           DIM("In", 0) == DIM("*", 0) * DIM("*", 2),
       b2w);
  fixed_encoding({"Reshape_B2W"});
  requantize_behind(b2w);

  Size const columns = DIM("*", 2);
  // One output image takes as many input images as it has columns: with 8 columns, output image 3
  // reads input images 24 to 31.
  Tree const of_image = AUTOSPLIT_SLICE("In", gen_Shape(columns * START("I"), 0, 0, 0),
                                        gen_Shape(columns * SIZE("I"), 1, 1, DIM("In", 3)));
  split(2003, b2w, 0, 1, {Cut("In", of_image)});
  // A range of output columns is the same range of input images only while the output has a single
  // image, so this cut relies on the one at 2003 having been made before.
  split(2004, b2w, 2, 8, {Cut("In", CHANGEDIM_SLICE("In", "I", 0))});
  // A piece of one column, such as the last of 9, has equal shapes on both sides and needs no op.
  rule(2005, b2w, same_shape("In", "*"), "In");
  push_out(4010, {.op = b2w, .data = {"In"}, .name = "Reshape_B2W.tcm"});
}

// Large ones, along an axis that is one of the input too. Where a piece would be cut again, it has another
// name.
void in_pieces() {
  // Each condition below makes one output axis the same as one input axis, so that a range on one
  // is the same range on the other. If 1 x 2 x 64 x 96 becomes 2 x 64 x 3 x 32, output row 5 is
  // input column 5 in both images, and pieces by rows do not depend on each other.
  Tree const reshape = Op("Reshape", "In");
  auto const in = [](int axis) { return DIM("In", axis); };
  auto const out = [](int axis) { return DIM("*", axis); };

  // Columns that become rows.
  split(2005, reshape, 1, TILE_HEIGHT, {Cut("In", CHANGEDIM_SLICE("In", "I", 2))},
        in(0) == 1 && in(2) >= 2 * TILE_HEIGHT && in(2) == out(1) && out(0) == in(0) * in(1) &&
            in(3) == out(2) * out(3) && DTYPE("*") != Int32);
  // Rows that become columns.
  split(2005, reshape, 2, TILE_HEIGHT, {Cut("In", CHANGEDIM_SLICE("In", "I", 1))},
        in(0) == out(0) * out(1) && in(1) == out(2) && out(3) == in(2) * in(3) && in(1) >= 2 * TILE_HEIGHT &&
            !fits_vtcm({{"*"}}, 2));
  // Images that become rows.
  rule(2005, reshape, in(0) == out(1) && out(0) == 1 && in(0) > 1, Op("Reshape.b2h", "In"));
  split(2006, Op("Reshape.b2h", "In"), 1, 1, {Cut("In", CHANGEDIM_SLICE("In", "I", 0))});
  // An image that becomes a single row.
  Tree const rows = AUTOSPLIT_SLICE("In", gen_Shape(0, START("I") / in(2), 0, 0),
                                    gen_Shape(1, SIZE("I") / in(2), in(2), in(3)));
  // The width of a piece is a multiple of the input's columns, which makes the divisions by in(2)
  // exact. Were it 100 columns and a tile height of 8, the piece from column 800 on would read
  // input rows 8 to 15. Another width would cut through a row.
  split(2005, reshape, 2, in(2) * TILE_HEIGHT, {Cut("In", rows)},
        in(0) == 1 && out(0) == 1 && out(1) == 1 && out(2) == in(1) * in(2) && in(1) > TILE_HEIGHT &&
            out(3) >= 256 && !fits_vtcm({{"*"}}, 2),
        "Reshape.tmp");
  // Once cut, the pieces take the common name back, so that the later rules for Reshape and its
  // registered ops apply to them.
  for (char const* const name : {"Reshape.b2h", "Reshape.tmp"}) rule(2007, Op(name, "In"), ALWAYS, reshape);
}

}  // namespace

void reshape_rules() {
  lower_front_end();
  fewer_reshapes();
  batches_to_columns();
  in_pieces();
  push_out(4020, {.op = Op("Reshape", "In"), .data = {"In"}, .operands = flats});
  push_out(4010, {.op = Op("Reshape", "In"), .data = {"In"}, .result = flats});
}

}  // namespace rules
