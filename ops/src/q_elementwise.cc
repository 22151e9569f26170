// Sums, products, minima and maxima of codes, in fixed point. Three ops do them all, each with a constant
// that rules work out: "addsub_op", "mul_op" and "minimax_op".
//
// One lane for each operation and element type serves all layouts; the rows differ in their tensor classes.
#include "include/op_unit.h"
#include "internal_includes/ewise_rows.h"
#include "internal_includes/ewise_rules.h"
#include "internal_includes/ewise_sums.h"
#include "internal_includes/real_op.h"
#include "kernels/elementwise.h"

// ---- Operations

namespace {

struct Operands {
  LayoutTensor& out;
  LayoutTensor const &a, &b;
  Tensor const& param;  // a constant, which a stored graph may have cut short
};

template <class Lane> int run(Operands const& x, Lane const& lane) {
  return each_element(view_of(x.out), lane, view_of(x.a), view_of(x.b));
}
// The lane is made from the parameters, a P.
template <class P, class F> int run_by(Operands const& x, F lane_of) {
  // `p` is read only after record() has succeeded. A constant that fails there ends the op with an
  // error before a lane exists or an element is written.
  P p;
  return record(x.param, p) ? run(x, lane_of(p)) : status::error;
}

// The type of the output picks the record to read and the lane to make; whatever is neither of the
// two unsigned types is taken for signed words. Subtraction has no case of its own: it is already
// in the factors, as a negative one for b or, with unsigned words, as `flip`.
int add(Operands const& x) {
  switch (x.out.def().dtype) {
    case DType::QUint8:
      return run_by<ewise::SumOfBytes>(x, [](auto const& p) {
        // sum_of_bytes() makes no shift above 7, so this changes nothing but a constant that came
        // from elsewhere.
        int const shift = std::min<int>(p.shift, 7);
        return kernels::elementwise_add_u8{p.scale_a, p.scale_b, {p.offset, shift}};
      });
    case DType::QUInt16:
      return run_by<ewise::SumOfWords>(x, [](auto const& p) {
        return kernels::elementwise_add_u16{p.scale_a, p.scale_b, p.flip, {p.offset, p.shift}};
      });
    default:
      return run_by<ewise::SumOfSignedWords>(
          x, [](auto const& p) { return kernels::elementwise_add_s16(p.pair_a[0], p.pair_b[0], p.shift); });
  }
}

// Whole runs, tiles and single elements are rounded differently, and stored networks rely on it.
enum class Walk { runs, tiles, elements };
enum class Rounding { half_up, half_down, cut_off };
// For bytes the two ways differ by one in what is added before the shift by 15: 16384 or 16383. A
// scaled product that ends in exactly a half thus goes up in runs and down in tiles or single
// elements. For signed words a walk by elements adds nothing, and the other two add a half.
Rounding rounding_of(DType type, Walk by) {
  if (type == DType::QUint8) return by == Walk::runs ? Rounding::half_up : Rounding::half_down;
  return by == Walk::elements ? Rounding::cut_off : Rounding::half_up;
}

int multiply(Operands const& x, Walk by) {
  DType const type = x.out.def().dtype;
  Rounding const rounding = rounding_of(type, by);
  switch (type) {
    case DType::QUint8:
      return run_by<ewise::ProductOfBytes>(x, [&](auto const& p) {
        kernels::elementwise_mul_u8 lane = {p.multiplier, p.centre, p.zero_a, p.zero_b, {p.offset, p.shift}};
        // product_of_bytes() gives a negative shift where the factor reaches 1, which 15 bits
        // can't hold. The lane then takes 32767 and no shift, so the stored offset, made for the
        // other scale, must be worked out again from the output's own zero. With both zeros at 0,
        // `middle` is 32512 and becomes (32767 * 32512 + 16384) >> 15 = 32511. The sum is unsigned
        // because a stored zero may be large enough to overflow.
        if (p.shift < 0) {  // a factor of 1
          lane.multiplier = INT16_MAX;
          int const middle = (INT16_MAX * p.middle + (1 << 14)) >> 15;
          lane.last = {int32_t(uint32_t(x.out.interface_offset()) + uint32_t(middle)), 0};
        }
        lane.half = (1 << 14) - (rounding == Rounding::half_down);
        return lane;
      });
    case DType::QUInt16:
      return run_by<ewise::ProductOfWords>(x, [](auto const& p) {
        // No rounding is handed over: for this type the walk makes no difference.
        return kernels::elementwise_mul_u16{p.multiplier, p.centre, p.zero_a, p.zero_b, p.offset};
      });
    default:
      return run_by<ewise::ProductOfSignedWords>(x, [&](auto const& p) {
        // The multiplier counts 2^31 as one, so 2^30 is the half.
        return kernels::elementwise_mul_s16{p.multiplier, rounding == Rounding::cut_off ? 0 : 1 << 30};
      });
  }
}

// One code of an operand in the encoding of the output. As a signed byte the mask is minus a power
// of two, so `distance` is zero minus code, scaled up; the multiplier is negative too, and the
// signs cancel. With steps alike and zeros at 0, the mask is -64, the multiplier -32768 and the
// shift 6: code 10 gives -640, then 640, then 10. The sum is held to 16 bits before the shift and
// to a byte after it, so codes out of range end at 0 or 255.
uint8_t requantized(ewise::ByteRequant const& r, uint8_t code) {
  int const distance = int16_t(r.zero + code * int8_t(r.mask));
  int const scaled = kernels::saturate<int16_t>((distance * r.multiplier + (1 << 14)) >> 15) + r.offset;
  int const shift = std::min<int>(r.shift, 15);
  return kernels::saturate<uint8_t>(kernels::round_shift(int(kernels::saturate<int16_t>(scaled)), shift));
}

// Each operand gets a table from its codes to those of the output, made once before the walk.
// After the tables both sides share one encoding, so the lane can compare plain bytes.
int choose_byte(Operands const& x) {
  ewise::ExtremeOfBytes p;
  if (!record(x.param, p)) return status::error;
  auto const to_out = [](ewise::ByteRequant const& r) {
    return kernels::tabulated([&](uint8_t code) { return requantized(r, code); });
  };
  if (p.is_minimum_too) return run(x, kernels::elementwise_extreme_u8<true>{to_out(p.a), to_out(p.b)});
  return run(x, kernels::elementwise_extreme_u8<false>{to_out(p.a), to_out(p.b)});
}
// Unlike bytes, words are compared in a scale of their own, by the `compare_` factors, and have
// separate factors that lead to the output's encoding. A minimum needs no other lane, because
// extreme_of_words() turns the signs of the factors round.
int choose(Operands const& x) {
  if (x.out.def().dtype == DType::QUint8) return choose_byte(x);
  return run_by<ewise::ExtremeOfWords>(x, [](auto const& p) {
    return kernels::elementwise_extreme_u16{{p.a.multiplier, p.a.offset},
                                            {p.b.multiplier, p.b.offset},
                                            p.compare_a,
                                            p.compare_b,
                                            p.compare_offset};
  });
}

}  // namespace

// ---- Implementations

using Param = cls::Int32;

// Of any layouts and extents.
template <EwiseOper Oper, class Out, class A, class B>
int elementwise_tile_impl(Out& out, A const& a, B const& b, Param const& param) {
  if constexpr (Oper == EwiseOper::sum) return add({out, a, b, param});
  if constexpr (Oper == EwiseOper::product) return multiply({out, a, b, param}, Walk::tiles);
  if constexpr (Oper == EwiseOper::extreme) return choose({out, a, b, param});
}

// Flat tensors of one shape. Their sums take the factors from the tensors.
template <EwiseOper Oper, class Out, class A, class B>
int elementwise_flat_impl(Out& out, A const& a, B const& b, Param const& param) {
  // For products the shapes decide no more than the rounding. For sums they decide where the
  // factors come from: the constant when a shape differs, the tensors when all three agree.
  bool const alike = same_extents(out, a) && same_extents(out, b);
  if constexpr (Oper == EwiseOper::product)
    return multiply({out, a, b, param}, alike ? Walk::runs : Walk::elements);
  if (!alike) return add({out, a, b, param});
  // Sums of words get here too and are read as the same record. Nothing but `subtracts` is used of
  // it, so that field has to keep one place in both records.
  ewise::SumOfBytes p;
  return record(param, p) ? weighted_sum(out, a, b, 1, p.subtracts ? -1 : 1) : status::error;
}

// Croutons, where both operands have the extents of the output or one is a vector of its channels.
template <class Out, class A, class B>
int elementwise_mul_crouton_impl(Out& out, A const& a, B const& b, Param const& param) {
  // With an output of 1x8x8x32, operands of 1x8x8x32 or 1x1x1x32 count as runs, and one of 1x1x1x1
  // as tiles. This shows in the results of bytes alone, since words are rounded alike in both
  // walks.
  coords const size = view_of(out).size, channels = {1, 1, 1, size[3]};
  auto const fits = [&](Tensor const& t) { return view_of(t).size == size || view_of(t).size == channels; };
  return multiply({out, a, b, param}, fits(a) && fits(b) ? Walk::runs : Walk::tiles);
}

// Products of signed words, one by one.
template <EwiseOper Oper, class Out, class In>
int elementwise_impl(Out& out, In const& a, In const& b, Param const& param) {
  return multiply({out, a, b, param}, Walk::elements);
}

// Real numbers, whatever the classes.
template <EwiseOper Oper, class Out, class In>
int elementwise_impl_generic(Out& out, In const& a, In const& b, Param const& param) {
  // The record for bytes is read whatever the element type is, for its `is_minimum`. The scaling
  // factors aren't needed, as in_real_numbers() is given a function on floats.
  ewise::ExtremeOfBytes p;
  if (!record(param, p)) return status::error;
  auto const chosen = [is_minimum = p.is_minimum != 0](float x, float y) {
    return is_minimum ? kernels::minimum_of(x, y) : kernels::maximum_of(x, y);
  };
  return in_real_numbers(out, chosen, a, b);
}

// ---- Rows

namespace {

// Shapes that differ cost 2^50, which leaves them to the tiled rows for the same classes. The flat
// functions still handle such shapes if they are picked.
float flat_cost(Cost const& cost, Op const* op) {
  values const out = output_of(op);
  bool const alike = same_extents(out, input_of(op, 0)) && same_extents(out, input_of(op, 1));
  return alike ? output_elements(cost, op) : 0x1p50f;
}
// Functions, because rows are entered before globals of this file are ready.
Cost by_element() { return {output_elements, 1 / 32.0f}; }
// Half the factor of by_element(), so that a flat row beats a tiled one for the same classes when
// the shapes agree.
Cost by_flat_element() { return {flat_cost, 1 / 64.0f}; }

using namespace ewise;
constexpr Place F = flat, Ft = flat_tcm, C = blocks, Ct = blocks_tcm;

// rows() calls the lambda once for each pair, with a T that names the three tensor classes; each
// call enters one instance of the function under `name`.
template <EwiseOper O, class Classes, Pair... pairs>
void tiled(std::string_view name, Cost cost = by_element()) {
  rows<Classes, pairs...>([&]<class T>() {
    op<elementwise_tile_impl<O, typename T::Out, typename T::A, typename T::B>>(name, cost, uses_zel);
  });
}
template <EwiseOper O, class Classes, Pair... pairs> void flat_ones(std::string_view name) {
  rows<Classes, pairs...>([&]<class T>() {
    op<elementwise_flat_impl<O, typename T::Out, typename T::A, typename T::B>>(name, by_flat_element(),
                                                                                uses_zel);
  });
}
template <class Classes, Pair... pairs> void products_of_blocks() {
  rows<Classes, pairs...>([]<class T>() {
    op<elementwise_mul_crouton_impl<typename T::Out, typename T::A, typename T::B>>("mul_op", by_element(),
                                                                                    uses_zel);
  });
}
// Signed words are left out here, so the pairs listed for them in sums() and products() are all
// they get.
template <EwiseOper O> void the_other_pairs(std::string_view name) {
  auto const row = [&]<class T>() {
    op<elementwise_tile_impl<O, typename T::Out, typename T::A, typename T::B>>(name, by_element(), uses_zel);
  };
  other_pairs<Bytes>(name, row);
  other_pairs<Words>(name, row);
  other_pairs<Wide>(name, row);
}

// Flat pairs such as F with F are entered twice, by tiled() and by flat_ones(). Their costs choose
// between them, so the two cost functions must stay in step.
void sums() {
  constexpr EwiseOper sum = EwiseOper::sum;
  char const* const name = "addsub_op";
  tiled<sum, Bytes, Pair{F, F}, Pair{C, C}, Pair{Ct, Ct}, Pair{Ct, C}, Pair{F, Ft}, Pair{Ft, F}>(name);
  using cls::QuantUint8_TCM, cls::QUint8Crouton_TCM;
  op<elementwise_tile_impl<sum, QuantUint8_TCM, QuantUint8_TCM, QUint8Crouton_TCM>>(name, by_element(),
                                                                                    uses_zel);
  tiled<sum, Bytes, Pair{F, C}, Pair{C, F}, Pair{Ct, F}, Pair{F, Ct}, Pair{Ct, Ft}>(name);
  tiled<sum, Wide, Pair{C, C}, Pair{Ct, Ct}, Pair{F, C}, Pair{C, F}, Pair{Ct, F}, Pair{F, Ct}, Pair{Ct, Ft}>(
      name);
  tiled<sum, Words, Pair{F, F}, Pair{C, C}, Pair{Ct, Ct}, Pair{Ct, Ft}, Pair{Ft, Ct}, Pair{F, C}, Pair{C, F},
        Pair{Ct, F}, Pair{F, Ct}>(name);
  tiled<sum, SignedWords, Pair{F, F}, Pair{Ft, Ft}, Pair{Ft, F}, Pair{F, Ft}>(name);
  flat_ones<sum, Bytes, Pair{F, F}, Pair{Ft, Ft}>(name);
  flat_ones<sum, Words, Pair{F, F}, Pair{Ft, Ft}>(name);
  the_other_pairs<sum>(name);
}

// Where a byte pair is entered decides its rounding: flat_ones() and products_of_blocks() look at
// the shapes for it, tiled() doesn't. Moving a pair from one to another can change the results of
// stored networks.
void products() {
  constexpr EwiseOper product = EwiseOper::product;
  char const* const name = "mul_op";
  flat_ones<product, Bytes, Pair{F, F}, Pair{Ft, Ft}, Pair{Ft, F}>(name);
  flat_ones<product, Words, Pair{F, F}, Pair{Ft, Ft}, Pair{Ft, F}, Pair{F, Ft}>(name);
  products_of_blocks<Bytes, Pair{C, C}, Pair{Ct, Ct}, Pair{Ct, C}>();
  products_of_blocks<Wide, Pair{C, C}, Pair{Ct, Ct}>();
  tiled<product, Bytes, Pair{F, F}, Pair{Ft, F}>(name);
  tiled<product, Bytes, Pair{Ft, Ft}>(name, DEFAULT);
  tiled<product, Bytes, Pair{F, Ft}>(name);
  tiled<product, Words, Pair{F, F}, Pair{Ft, Ft}, Pair{F, Ft}, Pair{C, C}>(name);
  tiled<product, Bytes, Pair{F, C}, Pair{C, F}, Pair{Ct, F}, Pair{Ct, Ft}>(name);
  tiled<product, Wide, Pair{F, C}, Pair{C, F}, Pair{Ct, F}, Pair{Ct, Ft}>(name);
  tiled<product, Words, Pair{F, C}, Pair{C, F}, Pair{F, Ct}, Pair{Ct, F}, Pair{Ct, Ct}>(name);
  using cls::QuantInt16;
  // This row cuts products off, while the tiled ones for signed words round them half up, so the
  // two can't stand in for each other.
  op<elementwise_impl<product, QuantInt16, QuantInt16>>(name, DEFAULT, uses_zel);
  tiled<product, SignedWords, Pair{F, F}, Pair{Ft, Ft}, Pair{Ft, F}, Pair{F, Ft}>(name);
  the_other_pairs<product>(name);
}

void minima_and_maxima() {
  constexpr EwiseOper extreme = EwiseOper::extreme;
  char const* const name = "minimax_op";
  tiled<extreme, Bytes, Pair{F, F}, Pair{Ft, Ft}, Pair{C, C}, Pair{Ct, Ct}>(name);
  tiled<extreme, Words, Pair{F, F}, Pair{Ft, Ft}, Pair{C, C}, Pair{Ct, Ct}>(name);
  // For plain Tensors, worked out in real numbers; this is the row that takes classes the typed
  // ones don't name.
  op<elementwise_impl_generic<extreme, Tensor, Tensor>>(name);
  tiled<extreme, Wide, Pair{C, C}>(name);
  the_other_pairs<extreme>(name);
}

}  // namespace

void q_elementwise_ops() {
  sums();
  products();
  minima_and_maxima();
}

// ---- Rules

namespace rules {

void q_elementwise_rules() {
  // Add and Sub become one op, and so do Maximum and Minimum. What tells them apart afterwards is
  // the constant alone.
  struct {
    char const *name, *becomes;
    Ewise op;
  } const ops[] = {{"Add", "addsub_op", Ewise::add},
                   {"Sub", "addsub_op", Ewise::sub},
                   {"Mul", "mul_op", Ewise::mul},
                   {"Maximum", "minimax_op", Ewise::maximum},
                   {"Minimum", "minimax_op", Ewise::minimum}};
  for (auto const& [name, becomes, op] : ops) {
    // `op` is copied into the lambda, so that it doesn't hang on the loop's variables.
    auto const param = [op = op](Replacement& r, OpDef const& as, OpRef a, OpRef b) {
      return r.graph.gen_Const_int32_vec(as, elementwise_params(op, as.output, r.outdef(a), r.outdef(b)));
    };
    // elementwise_params() throws where it finds no factors, so the condition has to turn such
    // operands away before the replacement is built.
    rule(4101, Op(name, "InA", "InB"), on_codes(op, "InA", "InB"),
         Op(becomes, "InA", "InB", CALL(param, "InA", "InB")));
  }
}

}  // namespace rules
