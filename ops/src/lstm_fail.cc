// Stands for an LSTM that cannot be run. A graph with one can be prepared and stored like any other.
#include "include/op_unit.h"

template <class T> int tka_lstm_bad_config(T&, T&, Vector<T*> const&, Vector<T const*> const&) { return 7; }

void lstm_fail_ops() { op<tka_lstm_bad_config<Tensor>>("TKA_LSTM_FAIL"); }
