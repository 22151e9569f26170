/*
 * Collects rewrite rules, files them by priority and root op, and tries a single rule on a single
 * node. Tables enter their rules through rule() into one shared list, which the constructor
 * empties, fills, takes over and checks. On a node, attempt() first matches the pattern, then asks
 * the condition, then builds the replacement; the order is fixed because the last two read the
 * tags that matching has bound. The shared list has no lock, so passes must be built one at a
 * time.
 */
#include "src/optimize_passes.h"

#include <set>

#include "include/log.h"
#include "include/op_units.h"

using rules::Rule;
using rules::Tree;

// ---- From tables to passes

static std::vector<Rule>& entered() {  // since the last passes were built
  static auto& all = *new std::vector<Rule>;
  return all;
}

void rules::rule(int priority, Tree pattern, Cond when, Tree replacement, uint32_t flags) {
  entered().push_back({priority, std::move(pattern), std::move(when), std::move(replacement), flags | 1});
}

namespace pelk {

namespace {

constexpr uint32_t pass_flags = 0x112;  // those of a rule that concern its whole pass
constexpr size_t most_inputs = 60000;   // of an op that takes any number

// Refuses patterns that could never match, or bind more than there is room for.
class PatternCheck {
 public:
  explicit PatternCheck(Tree const& root) {
    if (root.op.empty() || root.op == "$Const" || root.op == "$Shape") fail("pattern without an op", root);
    if (!root.tag.empty()) fail("LET() cannot be applied to root of pattern", root);
    operands(root);
    // An upper bound on what match() can bind: ops without a label are counted too, although they
    // bind nothing. For an Add of a Mul of a and b, and of a again, it is 2 + 2 = 4.
    if (ops_ + tags_.size() <= Replacement::most_bindings) return;
    log_line("tarsine/src/match_op:352:pattern too large: %d op + %d parm > %d", int(ops_), int(tags_.size()),
             int(Replacement::most_bindings));
    throw std::length_error("match pattern");
  }

 private:
  [[noreturn]] static void fail(char const* why, Tree const& op) {
    log_line("tarsine/src/match_op:188:%s: %s", why, op.op.c_str());
    throw std::runtime_error("bad match rule");
  }

  void operands(Tree const& op) {
    ++ops_;
    for (Tree const& t : op.operands()) {
      if (t.make || (t.op.empty() && t.tag.empty())) fail("operand without op and tag", op);
      // match() binds this tag to the root, which cannot be its own input.
      if (t.tag == "*") throw std::runtime_error("ref is root op?");
      if (t.op.empty()) {
        if (std::count(around_.begin(), around_.end(), t.tag)) fail("LET() over its own tag", op);
        tags_.insert(t.tag);
        continue;
      }
      // A label may be set once but referred to again elsewhere, which then demands the same node.
      if (!t.tag.empty() && !labels_.insert(t.tag).second) fail("LET() used more than once", op);
      around_.push_back(t.tag);
      operands(t);
      around_.pop_back();
    }
  }

  uint32_t ops_ = 0;
  std::set<string_tag_t> tags_, labels_;
  std::vector<string_tag_t> around_;  // the labels of the ops that are being looked at
};

}  // namespace

OptimizationPasses::OptimizationPasses(std::span<void (*const)()> tables) {
  // A table that threw during an earlier build may have left rules behind.
  entered().clear();
  for (auto const table : tables) table();
  // The rules have to be in their final place before they are filed, since the passes keep
  // pointers to them. Adding to this vector later could leave those pointers dangling.
  rules = std::move(entered());
  for (auto rule = rules.rbegin(); rule != rules.rend(); ++rule) {  // that entered last is tried first
    PatternCheck const sound(rule->pattern);
    string_tag_t const root = rule->pattern.op;
    GraphOptPass& pass = by_priority[rule->priority];
    pass.flags |= rule->flags & pass_flags;
    // A hash of 70 sets bit 6. Different roots may share a bit, so a set bit only says that a
    // lookup is worthwhile, while a clear one rules the op out.
    pass.root_mask |= uint64_t(1) << (root.hash() & 63);
    pass.rules[root.identity()].push_back(&*rule);
  }
}

OptimizationPasses const& get_optimization_passes() {
  static OptimizationPasses const& all = *[] {
    std::vector<void (*)()> tables;
    for (OpUnit const& unit : op_units)
      if (unit.rules) tables.push_back(unit.rules);
    return new OptimizationPasses(tables);
  }();
  return all;
}

// ---- One rule on one node

bool GraphOptContext::match(Tree const& pattern, OpDef const& root) {
  static string_tag_t const matched = string_tag_t::map_str("*");
  bound_[0] = {matched, root.id};
  n_bound_ = 1;
  return root.name == pattern.op && bind_operands(pattern, root);
}

bool GraphOptContext::bind_operands(Tree const& op, OpDef const& def) {
  size_t const n = op.operands().size(), inputs = def.inputs.size();
  // Without more the number of inputs must be exact. With it, inputs beyond the pattern's operands
  // are accepted but not looked at.
  if (inputs < n || inputs > (op.more ? most_inputs : n)) return false;
  for (size_t i = 0; i < n; ++i)
    if (!bind(op.operands()[i], def.inputs[i])) return false;
  return true;
}

bool GraphOptContext::bind(Tree const& operand, OpRef x) {
  if (!operand.tag.empty()) {
    // Room is not checked here: PatternCheck has limited the tags before the rule was filed.
    binding* const end = &bound_[n_bound_];
    binding* const known = std::find_if(&bound_[0], end, [&](auto& b) { return b.tag == operand.tag; });
    if (known == end)
      *end = {operand.tag, x}, ++n_bound_;
    else if (known->node != x)  // a tag that comes twice means one node
      return false;
  }
  if (operand.op.empty()) return true;
  OpDef const* const def = graph.find(x);
  return def && def->name == operand.op && bind_operands(operand, *def);
}

bool GraphOptContext::attempt(Rule const& rule, OpDef& op) {
  // After a failed match the bindings are incomplete, so the condition must not run.
  if (!match(rule.pattern, op) || !rule.when(*this)) return false;
  first_new_ = graph.next_id;
  OpRef const replacement = rule.replacement.build(*this, op);
  if (replacement == op.id) return false;  // it declines
  if (!op.has_output()) {
    graph.supersede_outputless_op(op, replacement);
  } else if (op.has(opdef_flag_out)) {  // goes with the other outputs of its node
    op.flags |= opdef_flag_dead;
    graph.dead_code_scan = true;
    graph.remap_id(op.id, replacement);
  } else {
    // The consumers move over first; only then can the old op be without references and be
    // deleted.
    graph.remap_id(op.id, replacement);
    graph.delete_opdef_if_no_refs(op.id);
  }
  return true;
}

}  // namespace pelk
