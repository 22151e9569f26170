#include "include/op_registry.h"

#include <limits>
#include <map>
#include <set>
#include <unordered_map>

namespace pelk {

namespace {

// Made on first use and never destroyed: ops outlive static objects.
struct Registry {
  std::map<string_tag_t, std::vector<op_reg_parms>> by_name;
  std::unordered_map<std::type_info const*, op_reg_parms> by_type;
  std::set<std::string, std::less<>> packages;  // beside the built-in one
};
Registry& registry() {
  static Registry& all = *new Registry;
  return all;
}

}  // namespace

void register_op(string_tag_t full_name, op_reg_parms const& r) {
  deserialize_op_register(*r.type, r.read);
  registry().by_type.try_emplace(r.type, r);
  registry().by_name[full_name].push_back(r);
}

std::span<op_reg_parms const> registered_ops(string_tag_t full_name) {
  auto const& all = registry().by_name;
  auto const at = all.find(full_name);
  return at != all.end() ? at->second : std::span<op_reg_parms const>();
}

std::vector<string_tag_t> registered_op_names() {
  std::vector<string_tag_t> names;
  for (auto const& [name, rows] : registry().by_name) names.push_back(name);
  return names;
}

op_reg_parms const* op_info_map_lookup(std::type_info const& type) {
  auto const& all = registry().by_type;
  auto const at = all.find(&type);
  return at != all.end() ? &at->second : nullptr;
}

OpPtr op_factory_generate(OpIoPtrs const& io, string_tag_t full_name) {
  OpPtr best;
  float least = std::numeric_limits<float>::max();
  for (op_reg_parms const& r : registered_ops(full_name)) {
    OpPtr candidate = r.factory(io, r.simple);
    if (!candidate) continue;
    float const cost = candidate->cost();
    if (cost < least) {  // never for a NaN
      best = std::move(candidate);
      least = cost;
    }
  }
  return best;
}

std::optional<int> cost_function_t::compare(cost_function_t const& other) const {
  if (fn != simple_cost_function || other.fn != simple_cost_function) return {};
  return int(value > other.value) - int(value < other.value);
}

cost_function_t cost_func_from_str(std::string_view text) {
  if (text == "FAST") return FAST;
  if (text == "FREE") return FREE;
  if (text == "SNAIL") return SNAIL;
  return DEFAULT;
}

std::optional<std::string> package_of_op_name(std::string_view name) {
  size_t const at = name.find("::");
  if (at == name.npos) return "";
  if (at == 0 || at + 2 == name.size() || name.find("::", at + 2) != name.npos) return {};
  return std::string(name.substr(0, at));
}

void register_op_package(std::string_view name) { registry().packages.emplace(name); }
bool find_op_package(std::string_view name) { return name == "k" || registry().packages.contains(name); }

void remove_package_ops() {
  Registry& all = registry();
  for (auto& [name, rows] : all.by_name) std::erase_if(rows, [](op_reg_parms const& r) { return r.simple; });
  std::erase_if(all.by_name, [](auto const& entry) { return entry.second.empty(); });
  std::erase_if(all.by_type, [](auto const& entry) { return entry.second.simple; });
  all.packages.clear();
}

}  // namespace pelk
