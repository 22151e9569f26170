// Rewrite rules, ready to be tried on a graph.
#pragma once
#include <map>

#include "include/rule.h"

namespace rules {

struct Rule {
  int priority;
  Tree pattern;
  Cond when;
  Recipe replacement;
  uint32_t flags;  // any RuleFlag, and opt_flag_base
};
constexpr uint32_t opt_flag_base = 0x1;  // among the flags of rules that have applied: there was one

// What a table relies on: that rules, maybe of others, make the one op of the other. The test RuleTables sees
// whether they do.
struct Promise {
  pelk::string_tag_t op, becomes;
};
void rely_on(Promise);  // only while tables are called

// Whether an op was entered as one that only moves numbers, or clamps them; as one of a fixed encoding.
bool moves_numbers(pelk::string_tag_t op);
bool has_fixed_encoding(pelk::string_tag_t op);

}  // namespace rules

namespace pelk {

// The rules of one priority.
struct GraphOptPass {
  using Chain = std::vector<rules::Rule const*>;  // in the order in which they are tried

  void add(rules::Rule const&);  // behind those that are there
  // The rules for ops of this name; null where there are none.
  Chain const* rules_for(string_tag_t op) const {
    if (!(root_mask_ & mask_bit(op))) return nullptr;
    auto const* const slot = chains_.find(op.identity());
    return slot ? &slot->value : nullptr;
  }

  uint32_t flags = 0;  // of the rules, as far as they concern the whole pass

 private:
  static uint64_t mask_bit(string_tag_t op) { return uint64_t(1) << op.hash() % 64; }

  uint64_t root_mask_ = 0;  // turns most other names away without a look into the table
  minObj::hashmap<string_tag_t::entry const*, Chain, false> chains_;
};

class OptimizationPasses {
 public:
  // Calls the tables and keeps the rules that they enter. Throws where a table does, or a pattern makes no
  // sense; nothing of these tables stays behind then. One thread at a time.
  explicit OptimizationPasses(std::span<void (*const)()> tables);
  OptimizationPasses(OptimizationPasses&&) = default;  // the passes point to the rules: no copies

  std::vector<rules::Rule> rules;  // in the order in which they were entered
  std::vector<rules::Promise> promises;
  std::map<int, GraphOptPass> by_priority;
};
// Those of the core and of all op units, built at the first call.
OptimizationPasses const& get_optimization_passes();
// Builds those anew, with the tables of a package behind all others. Not while a graph is prepared.
void add_rule_tables(std::span<void (*const)()> tables);

// One rewriting of a graph.
class GraphOptContext final : public Replacement {
 public:
  using Replacement::Replacement;
  void begin_pass() { first_of_pass_ = graph.next_id; }
  // Replaces the op if the rule applies to it; else nothing is allocated. The old definition stays, marked
  // dead, until the graph collects it.
  bool attempt(rules::Rule const&, OpDef&);
  // Whether a pattern describes this node; binds its tags.
  bool match(rules::Tree const& pattern, OpDef const& root);

 private:
  // `moved`: from here to the root, numbers are only moved and clamped.
  bool bind(rules::Tree const& pattern, OpRef, bool moved);
  bool bind_operands(rules::Tree const& pattern, OpDef const&, bool moved);
  bool keeps_clamp(OpDef const& inner, bool moved);
  bool outlasts(OutputDef const& from, OutputDef const& to);
  OpRef in_encoding_of(OpDef const& replaced, OpRef);

  rules::Tag const root_tag_ = "*", no_tag_;
  // The encodings that have to do the work of others, if the rule applies.
  std::vector<std::pair<OutputDef const*, OutputDef const*>> heirs_;
};

// Applies all passes. Returns 0, or rewriting_failed where a clean-up between them fails; throws what a rule
// throws, and std::length_error where rewriting would not end, or not before it takes all this memory.
GraphStatus rewrite(Graph&, OptimizationPasses const&, uint64_t most_bytes = MemoryLimit::usual_bytes());

}  // namespace pelk
