// Stands for an LSTM that cannot be run. A graph with one can be prepared and stored like any other.
#include "include/op_unit.h"

template <class T> int tka_lstm_bad_config(T&, T&, Vector<T*> const&) { return status::bad_description; }

// It takes any inputs, and reads none.
namespace pelk {
using BadLstm = decltype(&tka_lstm_bad_config<Tensor>);
using BesideInputs =
    SignatureOf<int (*)(Tensor&, Tensor&, Vector<Tensor*> const&, Vector<Tensor const*> const&)>;
template <> struct SignatureOf<BadLstm> : BesideInputs {
  static int call(TypicalOpUtil const& op, BadLstm f) {
    return BesideInputs::call(
        op, [f](Tensor& a, Tensor& b, auto const& more, auto const&) { return f(a, b, more); });
  }
};
}  // namespace pelk

void lstm_fail_ops() { op<tka_lstm_bad_config<Tensor>>("TKA_LSTM_FAIL"); }
