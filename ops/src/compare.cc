// Comparisons, "and" and "or": 1 for true, 0 for false.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/real_op.h"

// Persisted, don't change: the names of the operations.
template <class T> struct equal_to_operation {
  T operator()(T a, T b) const { return a == b; }
};
template <class T> struct not_equal_to_operation {
  T operator()(T a, T b) const { return a != b; }
};
template <class T> struct less_operation {
  T operator()(T a, T b) const { return a < b; }
};
template <class T> struct less_equal_operation {
  T operator()(T a, T b) const { return a <= b; }
};
template <class T> struct greater_operation {
  T operator()(T a, T b) const { return a > b; }
};
template <class T> struct greater_equal_operation {
  T operator()(T a, T b) const { return a >= b; }
};
template <class T> struct logical_and_operation {
  // The single & and | work on two bools, so both sides are evaluated and there is no branch. Any
  // number but zero counts as true, NaN too: 0.5 and -2 give 1, 0.5 and 0 give 0.
  T operator()(T a, T b) const { return (a != 0) & (b != 0); }
};
template <class T> struct logical_or_operation {
  T operator()(T a, T b) const { return (a != 0) | (b != 0); }
};

namespace {

// Takes a comparison written for float and gives the same one for another element type, so that
// the callers name an operation once and it can still run on integers.
template <class F> struct OnCodes;
template <template <class> class F> struct OnCodes<F<float>> { template <class Code> using type = F<Code>; };

// Codes of one encoding are in the order of their numbers. Returns false, and does nothing, where these are
// not, or where a result is larger or smaller than they.
template <class Code, class F> bool compare_codes(values const& out, values const& a, values const& b) {
  auto const* const codes = dynamic_cast<ScaleOffsetInterface<Code> const*>(a.codes);
  // The cast gives null where the codes are not of this type. A negative scale would turn the
  // order round, so only positive ones pass, and a NaN fails both bounds.
  bool const are_ordered = codes && codes->scale > 0x1p-100f && codes->scale < 0x1p100f;
  // The operands must share one encoding, but the output needs only elements of the same width:
  // its own scale and offset come in through the two results below.
  if (!are_ordered || !codes->compare_equal(*b.codes) || out.at.order.bytes != sizeof(Code)) return false;
  float const numbers[] = {0, 1};
  Code results[2];
  // The numbers 0 and 1 are encoded once, by the output's own encoding. After that each element
  // only picks one of the two codes.
  out.codes->write_floats(results, numbers, 2);
  using Comparison = typename OnCodes<F>::template type<Code>;
  auto const compare = [no = results[0], yes = results[1]](Code a, Code b) -> Code {
    return Comparison()(a, b) ? yes : no;
  };
  each(out.at, compare, a.at, b.at);
  return true;
}

// Words may be hashes, which floats don't tell apart. Returns false, and does nothing, for anything else.
template <class F> bool compare_words(values const& out, values const& a, values const& b) {
  auto const are_words = [](values const& v) {
    return v.codes == &pelk::plain_interface<PlainInterface<int32_t>>;
  };
  // An empty output is refused here too, which leaves it to in_real_numbers in compare.
  if (!are_words(a) || !are_words(b) || empty(out.at)) return false;
  // Comparing as integers is exact: 16777216 and 16777217 differ here, but would be the same
  // number as floats.
  auto const compare = [](int32_t a, int32_t b) -> float {
    return typename OnCodes<F>::template type<int32_t>()(a, b);
  };
  using Words = kernels::operand_of<int32_t>;
  kernels::compute(out.at, compare, pelk::RealOperand(out), Words(repeated(a.at, out.at.size)),
                   Words(repeated(b.at, out.at.size)));
  return true;
}

}  // namespace

// Each operand may be repeated along other axes than the other one. `message` names the first axis on which
// they don't fit.
template <class F>
static int compare(values const& out, values const& a, values const& b, char const* message, bool by_order) {
  coords size;
  for (int i = 0; i < 4; ++i) {
    uint32_t const x = a.at.size[i], y = b.at.size[i];
    if (x != y && x != 1 && y != 1) {
      log_line("%s%d\n", message, i);
      return status::bad_shapes;
    }
    // An extent of 1 gives way to the other one: 1 and 5 make 5, and 1 and 0 make 0, an empty
    // result.
    size[i] = x == 1 ? y : x;
  }
  if (out.at.size != size) return status::bad_shapes;
  // The attempts run in turn until one returns true. One that returns false has written nothing,
  // so the next can start afresh, and real numbers remain for whatever none of them takes.
  if (by_order && (compare_codes<uint8_t, F>(out, a, b) || compare_codes<uint16_t, F>(out, a, b) ||
                   compare_words<F>(out, a, b)))
    return 0;
  return in_real_numbers(out, F(), a, b);
}
template <class Out, class In, class F> int compare_impl(Out& out, In const& a, In const& b) {
  return compare<F>(out, a, b, "tarsine/ops/src/compare:45:incompatible on dim ", true);
}
template <class Out, class In, class F> int logical_impl(Out& out, In const& a, In const& b) {
  // Codes can't stand in for numbers here: with an offset of 128 the number 0 has the code 128,
  // which would count as true. So the shortcuts are switched off.
  return compare<F>(out, a, b, "tarsine/ops/src/logical:40:incompatible on dim ", false);
}

template <class F> static void comparison(std::string_view name) {
  using namespace cls;
  op<compare_impl<Tensor, Tensor, F>>(name);
  op<compare_impl<Tensor, PlainFloat, F>>(name);
  op<compare_impl<QUint8Crouton_TCM, QUint8Crouton_TCM, F>>(name, SNAIL);
}
template <class F> static void logical(std::string_view name) {
  op<logical_impl<Tensor, Tensor, F>>(name);
  op<logical_impl<Tensor, cls::PlainFloat, F>>(name, SNAIL);
}

void compare_ops() {
  comparison<equal_to_operation<float>>("Equal");
  comparison<not_equal_to_operation<float>>("NotEqual");
  comparison<less_operation<float>>("Less");
  comparison<less_equal_operation<float>>("LessEqual");
  comparison<greater_operation<float>>("Greater");
  comparison<greater_equal_operation<float>>("GreaterEqual");
  logical<logical_and_operation<float>>("LogicalAnd");
  logical<logical_or_operation<float>>("LogicalOr");
}

namespace rules {

void compare_rules() {
  for (char const* const name : {"NotEqual", "Equal", "Less", "LessEqual", "Greater", "GreaterEqual"}) {
    rule(1000, Op(std::string("TKA_ElementWise") + name, "A", "B"), ALWAYS, Op(name, "A", "B"));
    // This matches the short name, so it also covers what the rule above has renamed.
    pull_in(4010, {.op = Op(name, "A", "B"), .data = {"A", "B"}});
  }
}

}  // namespace rules
