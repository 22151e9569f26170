#include "include/op_package.h"

#include <algorithm>
#include <map>

#include "include/log.h"
#include "include/tensor_info.h"
#include "src/optimize/passes.h"

namespace pelk {

namespace {

// What waits until its package is registered.
struct Package {
  std::vector<std::pair<std::string, op_reg_parms>> ops;  // by full name
  std::vector<void (*)()> rule_tables;
};
std::map<std::string, Package>& waiting_packages() {
  static auto& all = *new std::map<std::string, Package>;
  return all;
}

// Lets stored graphs hold the outputs of the op. False where their classes are not known.
bool register_outputs(op_reg_parms const& op) {
  if (!op.simple) return false;
  std::unique_ptr<SimpleOpBase> const sample = op.simple();
  std::span<uint8_t const> const codes = sample->output_codes();
  if (std::ranges::any_of(codes, [](uint8_t code) { return code >= get_tensor_info_map().all.size(); }))
    return false;
  tensor_deserializer_register_ext(codes.size(), codes.data());
  return true;
}

void register_package_op(std::string const& package, std::string const& name, op_reg_parms const& op) {
  if (package.empty() || package_of_op_name(name) != package) {
    log_line(
        "tarsine/src/op_package_ops_opts_registration:27:Invalid op definition %s for package %s. "
        "Skipping this op registration.\n",
        name.c_str(), package.c_str());
  } else if (!register_outputs(op)) {
    log_line(
        "tarsine/src/op_package_ops_opts_registration:30:Invalid op definition %s with undefined tensor "
        "types for package %s. Skipping this op registration.\n",
        name.c_str(), package.c_str());
  } else {
    register_op(string_tag_t::map_str(name), op);
  }
}

}  // namespace

void add_package_op(std::string_view package, std::string_view full_name, op_reg_parms const& op) {
  waiting_packages()[std::string(package)].ops.emplace_back(full_name, op);
}

void add_package_rules(std::string_view package, void (*table)()) {
  waiting_packages()[std::string(package)].rule_tables.push_back(table);
}

void register_package_ops(std::string_view package) {
  register_op_package(package);
  auto const waiting = waiting_packages().extract(std::string(package));
  if (!waiting) return;
  for (auto const& [name, op] : waiting.mapped().ops) register_package_op(waiting.key(), name, op);
  if (!waiting.mapped().rule_tables.empty()) add_rule_tables(waiting.mapped().rule_tables);
}

void unregister_package(std::string_view package) { waiting_packages().erase(std::string(package)); }

std::vector<ParamConfig_t>* add_to_param_map(ParamMap& all, std::string_view op) {
  auto const [entry, is_new] = all.try_emplace(std::string(op));
  return is_new ? &entry->second : nullptr;
}

}  // namespace pelk
