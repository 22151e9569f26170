// Ops that come in packages beside the built-in one, each a class of its own, with their rules.
//
//   struct Blur final : pelk::SimpleOpBase { ... };
//   pelk::package_op<Blur>("photo", "Blur");
//   pelk::register_package_ops("photo");  // from now on graphs may contain photo::Blur
//
// Such ops run in programs that link `kavro_vul`. The library that clients load knows only its own.
//
// Persisted, don't change: the name of such a class is its key in stored graphs. Nothing here may be called
// while a graph is built, prepared or read.
#pragma once
#include <string>
#include <unordered_map>

#include "include/op_registry.h"

namespace pelk {

class SimpleOpBase {
 public:
  virtual ~SimpleOpBase() = default;
  virtual uint32_t num_inputs() const = 0;
  // The class of each output, by its number: 2 is PlainFloat, 4 PlainFloat16, 8 Int32, 12 QuantUint8 and 16
  // QuantUint16. src/tensor/tensor_generators.cc lists them all.
  virtual std::span<uint8_t const> output_codes() const = 0;
  // Whether it can do this. The number of operands is checked before, the classes of the inputs are not.
  virtual bool suits(OpIoPtrs const&) const { return true; }
  // Whether it must not run while the graph is prepared.
  virtual bool check(OpIoPtrs const&) const { return false; }
  // An op that was read from a stored graph may get inputs that suits() has never seen.
  virtual GraphStatus execute(std::span<Tensor const* const> inputs,
                              std::span<TensorPtr const> outputs) const = 0;
};

// The op of a graph that runs such an op; empty where that does not suit.
OpPtr make_simple_op(OpIoPtrs const&, SimpleOpFactory);
// The same from its record, in the graph's crate.
OpPtr deserialize_simple_op_wrapper(Deserializer&, Graph&, std::unique_ptr<SimpleOpBase>);

// Keeps an op until its package is registered.
void add_package_op(std::string_view package, std::string_view full_name, op_reg_parms const&);

// The same for a class.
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

// Keeps a table of rules (include/rule.h) until its package is registered. They name its ops in full.
void add_package_rules(std::string_view package, void (*table)());

// Registers what is kept for a package, and makes its name known. Left out, with a message, are ops whose
// names have another package and ops whose outputs have no class.
void register_package_ops(std::string_view package);
// Drops what is kept for a package instead.
void unregister_package(std::string_view package);

// ---- What a package tells its tools about the parameters of its ops. Graphs don't look at it.

struct ParamConfig_t {
  std::string name;
  bool mandatory;
  void* default_value;
};
using ParamMap = std::unordered_map<std::string, std::vector<ParamConfig_t>>;  // by the op's name

// A new, empty list for an op; null where it has one already.
std::vector<ParamConfig_t>* add_to_param_map(ParamMap&, std::string_view op);

}  // namespace pelk
