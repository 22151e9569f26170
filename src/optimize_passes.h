// Rewrite rules, ready to be tried on a graph.
#pragma once
#include <map>

#include "include/rule.h"

namespace pelk {

// The rules of one priority.
struct GraphOptPass {
  uint32_t flags = 0;      // of the rules, as far as they concern the whole pass
  uint64_t root_mask = 0;  // has a bit for every root: the lowest six of its hash
  minObj::hashmap<string_tag_t::entry const*, std::vector<rules::Rule const*>, false> rules;  // by root
};

class OptimizationPasses {
 public:
  // Calls the tables and keeps the rules that they enter. Throws where a pattern makes no sense.
  explicit OptimizationPasses(std::span<void (*const)()> tables);

  std::vector<rules::Rule> rules;  // in the order in which they were entered
  std::map<int, GraphOptPass> by_priority;

 private:
  void file(rules::Rule const&);
};
// Those of the core and of all op units, built at the first call.
OptimizationPasses const& get_optimization_passes();

// One rewriting of a graph.
class GraphOptContext final : public Replacement {
 public:
  using Replacement::Replacement;
  // Replaces the op if the rule applies to it. The old definition stays, marked dead.
  bool attempt(rules::Rule const&, OpDef&);
  // Whether a pattern describes this node; binds its tags.
  bool match(rules::Tree const& pattern, OpDef const& root);

 private:
  bool bind(rules::Tree const& pattern, OpRef);
  bool bind_operands(rules::Tree const& pattern, OpDef const&);
};

GraphStatus rewrite(Graph&, OptimizationPasses const&);  // 0 or 17

}  // namespace pelk
