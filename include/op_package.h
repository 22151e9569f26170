// Ops that come in packages beside the built-in one, each a class of its own.
//
//   struct Blur final : pelk::SimpleOpBase { ... };
//   pelk::package_op<Blur>("photo", "Blur");
//   pelk::register_package_ops("photo");  // from now on graphs may contain photo::Blur
#pragma once
#include "include/op_registry.h"

namespace pelk {

class SimpleOpBase {
 public:
  virtual ~SimpleOpBase() = default;
  // Whether it can do this. The number of operands is checked before, the classes of the inputs are not.
  virtual bool suits(OpIoPtrs const&) const { return true; }
  virtual uint32_t num_inputs() const = 0;
  // The class of each output, as include/tensor_info.h numbers them.
  virtual std::span<uint8_t const> output_codes() const = 0;
  // Whether it must not run while the graph is prepared.
  virtual bool check(OpIoPtrs const&) const { return false; }
  virtual GraphStatus execute(std::span<Tensor const* const> inputs,
                              std::span<TensorPtr const> outputs) const = 0;
};

// The op of a graph that runs such an op; empty where that does not suit.
OpPtr make_simple_op(OpIoPtrs const&, SimpleOpFactory);
OpPtr deserialize_simple_op_wrapper(Deserializer&, Graph&, std::unique_ptr<SimpleOpBase>);

// Keeps an op until its package is registered.
void add_package_op(std::string_view package, std::string_view full_name, op_reg_parms const&);

template <class O>
void package_op(std::string_view package, std::string_view name, cost_function_t cost = {},
                uint64_t flags = 0) {
  SimpleOpFactory const simple = []() -> std::unique_ptr<SimpleOpBase> { return std::make_unique<O>(); };
  auto const read = [](Deserializer& d, Graph& g) {
    return deserialize_simple_op_wrapper(d, g, std::make_unique<O>());
  };
  add_package_op(package, make_opname(name, package).view(),
                 {make_simple_op, &typeid(O), read, cost, flags, nullptr, simple});
}

// Registers the ops of a package and makes its name known. Ops whose names have another package are left out.
// Not while a graph is prepared or read.
void register_package_ops(std::string_view package);

}  // namespace pelk
