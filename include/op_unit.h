// An op from a plain function.
//
// The parameter types of an implementation are its signature: `T&` is an output, `T const&` an input of
// exactly that tensor class (`Tensor`: of any), `Vector<T*> const&` and `Vector<T const*> const&` stand for
// all further ones, `Graph&` for the graph. What an op accepts, makes and runs follows from that.
//
//   template <class T> int floor_impl(T& out, T const& in) { return pointwise(out, floorf, in); }
//
//   void floor_ops() {
//     op<floor_impl<cls::QuantUint8>>("Floor");
//     op<floor_impl<cls::QUint8Crouton>>("Floor", SNAIL, uses_zel);
//   }
//
// Persisted, don't change: the name and template arguments of an implementation are its key in stored graphs.
// So it is never a lambda, static, or in an unnamed namespace.
#pragma once
#include "include/op_registry.h"
#include "include/tensor_access.h"

// Operands that have extents only, a size, an offset or a stride; and those that are one number.
using Shape4 = TensorShape<4>;
template <DType D> using Number = TensorSclrDT<D>;

// All further operands of an op.
template <class T> struct Vector;
template <class T> struct Vector<T*> {
  std::span<TensorPtr const> all;
  size_t size() const { return all.size(); }
  T& operator[](size_t i) const { return static_cast<T&>(*all[i]); }
};
template <class T> struct Vector<T const*> {
  std::span<Tensor const* const> all;
  size_t size() const { return all.size(); }
  T const& operator[](size_t i) const { return static_cast<T const&>(*all[i]); }
};

namespace pelk {

// What a parameter type means, and how an op hands over the operand.
template <class P> struct Param;
template <class T> struct Param<T&> {
  static constexpr Slot slot{Role::out, &tensor_kind<T>};
  static T& get(TypicalOpUtil const& op, uint32_t i) { return static_cast<T&>(*op.output(i)); }
};
template <class T> struct Param<T const&> {
  static constexpr Slot slot{Role::in, &tensor_kind<T>};
  static T const& get(TypicalOpUtil const& op, uint32_t i) { return static_cast<T const&>(*op.input(i)); }
};
template <class T> struct Param<Vector<T*> const&> {
  static constexpr Slot slot{Role::more_out, &tensor_kind<T>};
  static Vector<T*> get(TypicalOpUtil const& op, uint32_t i) { return {op.outputs(i)}; }
};
template <class T> struct Param<Vector<T const*> const&> {
  static constexpr Slot slot{Role::more_in, &tensor_kind<T>};
  static Vector<T const*> get(TypicalOpUtil const& op, uint32_t i) { return {op.inputs(i)}; }
};
template <> struct Param<Graph&> {
  static constexpr Slot slot{Role::graph, nullptr};
  static Graph& get(TypicalOpUtil const& op, uint32_t) { return op.graph(); }
};
template <> struct Param<Graph const&> : Param<Graph&> {};

// What follows from the type of an implementation.
template <class F> struct SignatureOf;
template <class... P> struct SignatureOf<int (*)(P...)> {
  static constexpr Slot slots[] = {Param<P>::slot...};
  static constexpr Signature value{slots};
  static constexpr bool variadic = value.count(Role::more_out) + value.count(Role::more_in) != 0;
  using Fixed = TypicalOpIoBase<value.count(Role::out), value.count(Role::in)>;
  using Base = std::conditional_t<variadic, VariadicOpBase, Fixed>;

  // Calls f with the operands of an op, each as its parameter wants it.
  static auto call(TypicalOpUtil const& op, auto&& f) { return call(op, f, std::index_sequence_for<P...>()); }

 private:
  template <size_t I> static constexpr uint32_t operand = value.first(I);
  template <size_t... I> static auto call(TypicalOpUtil const& op, auto& f, std::index_sequence<I...>) {
    return f(Param<P>::get(op, operand<I>)...);
  }
};

// The op that runs F.
template <auto F> class TypicalOp : public SignatureOf<decltype(F)>::Base {
 public:
  using S = SignatureOf<decltype(F)>;
  explicit TypicalOp(OpIoPtrs const& io) : S::Base(io.graph, io.id) { this->create(io); }
  TypicalOp(Graph& g, Deserializer& d) : S::Base(g, d) { this->read(d); }
  Signature const* signature() const override { return &S::value; }
  GraphStatus execute() const noexcept override {
    try {
      return S::call(*this, F);
    } catch (...) { return exception_status(); }
  }
  RunItem compile() const override {
    if (this->get_flag_word() & null_exec) return {this->no_op_function, nullptr};
    return {[](void const* op, Graph*) { return static_cast<TypicalOp const*>(op)->TypicalOp::execute(); },
            this};
  }
};
// The same for any number of operands: stored graphs know it under a name of its own.
template <auto F> class VariadicOp : public TypicalOp<F> {
 public:
  using TypicalOp<F>::TypicalOp;
};
template <auto F>
using OpOf = std::conditional_t<SignatureOf<decltype(F)>::variadic, VariadicOp<F>, TypicalOp<F>>;

// Params::fill(outputs, inputs) works out once what every run needs, and returns the function that runs on
// it and must not throw, or null for the ordinary way. It reads no elements, since memory is the graph's only
// while that runs, and keeps no address of a flat tensor's data: that may change.
template <auto F, class Params> class TypicalOpWithCompiler : public TypicalOp<F> {
 public:
  using TypicalOp<F>::TypicalOp;
  RunItem compile() const override {
    RunFn const run =
        TypicalOp<F>::S::call(*this, [&](auto&&... operands) { return params_.fill(operands...); });
    return run ? RunItem{run, &params_} : TypicalOp<F>::compile();
  }

 private:
  mutable Params params_{};
};

// Registers a class of ops under a name of the built-in package.
template <class O> void row(std::string_view name, cost_function_t cost, uint64_t flags) {
  auto const make = [](OpIoPtrs const& io, SimpleOpFactory) {
    return O::S::value.accepts(io) ? OpPtr(new O(io)) : OpPtr();
  };
  constexpr bool in_place = requires { O::in_place; };
  make_op_custom(name, {make, &typeid(O), read_op<O>, cost, flags, &O::S::value, nullptr, in_place});
}

}  // namespace pelk

// Outputs that live in their input's storage: Place, a function like an implementation, runs between the
// creation of the outputs and their allocation, which leaves alone what Place has filled in.
template <class Base, auto Place> class PlacementOp : public Base {
 public:
  using Base::Base;
  static constexpr bool in_place = true;
  GraphStatus place() override { return pelk::SignatureOf<decltype(Place)>::call(*this, Place); }
};

// Of the implementations that accept, the cheapest is taken; of equal ones, the one whose row comes first.
using Cost = pelk::cost_function_t;
using pelk::DEFAULT, pelk::SNAIL, pelk::FAST, pelk::FREE;  // from the highest to the lowest
// The operands that a cost may depend on.
inline Tensor const& output_of(Op const* op, uint32_t i = 0) { return *op->get_input_output(i, false); }
inline Tensor const& input_of(Op const* op, uint32_t i = 0) { return *op->get_input_output(i, true); }
// A cost that grows with the first output: {output_elements, cost of one element}.
inline float output_elements(Cost const& cost, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  return cost.value * float(b) * float(h) * float(w) * float(d);
}
using enum pelk::OpFlags;

// The rows of a unit: an ordinary op, one whose outputs are placed, one that works out its parameters once.
template <auto F> void op(std::string_view name, Cost cost = DEFAULT, uint64_t flags = 0) {
  pelk::row<pelk::OpOf<F>>(name, cost, flags);
}
template <auto F, auto Place> void inplace(std::string_view name, Cost cost = DEFAULT, uint64_t flags = 0) {
  pelk::row<PlacementOp<pelk::OpOf<F>, Place>>(name, cost, flags);
}
template <auto F, class P> void compiled(std::string_view name, Cost cost = DEFAULT, uint64_t flags = 0) {
  pelk::row<pelk::TypicalOpWithCompiler<F, P>>(name, cost, flags);
}
// each_class<A, B>([]<class T>() { op<floor_impl<T>>("Floor"); }): rows that differ in a tensor class.
template <class... T> void each_class(auto rows) { (rows.template operator()<T>(), ...); }

// The same for rows that differ in two classes:
//
//   each_pair<OutIn<PlainFloat, QuantUint8>, OutIn<PlainFloat_TCM, QuantUint8_TCM>>(
//       []<class Out, class In>() { op<dequantize_impl<Out, In>>("Dequantize"); });
template <class O, class I> struct OutIn {
  using Out = O;
  using In = I;
};
template <class... Pairs> void each_pair(auto rows) {
  (rows.template operator()<typename Pairs::Out, typename Pairs::In>(), ...);
}
