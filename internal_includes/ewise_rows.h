// The rows of an op on two operands of codes: one for each pair of places where these may lie.
#pragma once
#include "include/op_unit.h"

namespace ewise {

enum Place { flat = 0, flat_tcm = 1, blocks = 2, blocks_tcm = 3 };
struct Pair {
  Place a, b;
};

// The classes of an element type, by place.
template <class... T> struct Classes {
  template <int Place> using at = std::tuple_element_t<Place, std::tuple<T...>>;
};
using Bytes = Classes<cls::QuantUint8, cls::QuantUint8_TCM, cls::QUint8Crouton, cls::QUint8Crouton_TCM>;
using Wide =
    Classes<cls::QuantUint8, cls::QuantUint8_TCM, cls::QUint8WideCrouton, cls::QUint8WideCrouton_TCM>;
using Words = Classes<cls::QuantUint16, cls::QuantUint16_TCM, cls::QUint16Crouton, cls::QUint16Crouton_TCM>;
using SignedWords = Classes<cls::QuantInt16, cls::QuantInt16_TCM>;

// The result lies in croutons if one operand does, and in VTCM likewise.
template <class Classes, Pair p> struct Triple {
  using Out = typename Classes::template at<p.a | p.b>;
  using A = typename Classes::template at<p.a>;
  using B = typename Classes::template at<p.b>;
};

// rows<Bytes, Pair{flat, flat}, Pair{blocks, flat}>([]<class T>() { op<f<T::Out, T::A, T::B>>("Op"); });
template <class Classes, Pair... pairs> void rows(auto row) {
  (row.template operator()<Triple<Classes, pairs>>(), ...);
}

// Rules bring operands together from anywhere: whatever pair the op has no row for yet gets one.
template <class Classes> void other_pairs(std::string_view name, auto row) {
  auto const unless_there = [&]<class T>() {
    for (pelk::op_reg_parms const& r : pelk::registered_ops(pelk::make_opname(name)))
      if (r.signature->kind(0, true) == &pelk::tensor_kind<typename T::A> &&
          r.signature->kind(1, true) == &pelk::tensor_kind<typename T::B>)
        return;
    row.template operator()<T>();
  };
  [&]<int... i>(std::integer_sequence<int, i...>) {
    rows<Classes, Pair{Place(i / 4), Place(i % 4)}...>(unless_there);
  }
  (std::make_integer_sequence<int, 16>());
}

}  // namespace ewise
