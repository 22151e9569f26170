// The implementations of all ops, entered while the library is loaded and only read afterwards.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "include/op.h"
#include "include/string_tag.h"

namespace pelk {

// The usual costs, falling: a row that tells none loses against a slow one, a fast one, one without work.
inline constexpr float DEFAULT = 0x1p48f, SNAIL = 0x1p32f, FAST = 256, FREE = 0x1p-64f;

// How expensive an implementation is, for an op whose operands are known.
struct cost_function_t {
  float (*fn)(cost_function_t const&, Op const*) = simple_cost_function;
  float value = DEFAULT;

  cost_function_t() = default;
  cost_function_t(float v) : value(v) {}
  cost_function_t(float (*f)(cost_function_t const&, Op const*), float v = 1) : fn(f), value(v) {}
  float operator()(Op const* op) const { return fn(*this, op); }

  static float simple_cost_function(cost_function_t const& c, Op const*) { return c.value; }
  // -1, 0 or 1, where both are plain values.
  std::optional<int> compare(cost_function_t const&) const;
};
// "FAST", "FREE", "SNAIL", or the default for any other text.
cost_function_t cost_func_from_str(std::string_view);

class SimpleOpBase;  // include/op_package.h
using SimpleOpFactory = std::unique_ptr<SimpleOpBase> (*)();
// Makes the op, or nothing where the operands do not suit the implementation.
using OpFactory = OpPtr (*)(OpIoPtrs const&, SimpleOpFactory);

// Reads an op into the memory of its graph.
template <class O> OpPtr read_op(Deserializer& d, Graph& g) {
  return OpPtr(graph_crate(g).emplace<O>(g, d), DeleterWithDisable<Op>(true));
}

// One implementation.
struct op_reg_parms {
  OpFactory factory;
  std::type_info const* type;
  op_deserializer read;
  cost_function_t cost = {};
  uint64_t flags = 0;  // OpFlags
  Signature const* signature = nullptr;
  SimpleOpFactory simple = nullptr;  // of an op from a package
  bool in_place = false;             // the outputs live in the storage of an input
};

// Enters an implementation under "package::name". Of a type that comes twice, the first cost and flags count.
// Not while a graph is prepared or read.
void register_op(string_tag_t full_name, op_reg_parms const&);
// The same in the built-in package.
inline void make_op_custom(std::string_view name, op_reg_parms const& r) {
  register_op(make_opname(name), r);
}

// The implementations of a name, in the order in which they were entered.
std::span<op_reg_parms const> registered_ops(string_tag_t full_name);
// All names that have one, in no particular order.
std::vector<string_tag_t> registered_op_names();
// What is registered for a type, or null.
op_reg_parms const* op_info_map_lookup(std::type_info const&);

// The cheapest implementation that accepts the operands; of equal ones, the first entered. Empty when there
// is none.
OpPtr op_factory_generate(OpIoPtrs const&, string_tag_t full_name);

// "package" of "package::name"; empty for a name without package, nothing for a malformed one.
std::optional<std::string> package_of_op_name(std::string_view);
// The packages whose ops clients may name. The built-in one, "k", is always among them.
void register_op_package(std::string_view);
bool find_op_package(std::string_view);
// Forgets all other packages and their implementations. No graph may be left that holds one.
void remove_package_ops();

}  // namespace pelk
