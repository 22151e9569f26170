#include "src/optimize/passes.h"

#include <set>

#include "include/log.h"
#include "include/op_units.h"
#include "include/rule_shapes.h"

using rules::Rule;
using rules::Tree;

// ---- From tables to passes

namespace {

struct Entries {
  std::vector<Rule> rules;
  std::vector<rules::Promise> promises;
};
Entries& entered() {  // since the last passes were built
  static auto& all = *new Entries;
  return all;
}

}  // namespace

void rules::rule(int priority, Tree pattern, Cond when, Recipe replacement, uint32_t flags) {
  entered().rules.push_back({priority, pattern, when, replacement, flags | opt_flag_base});
}
void rules::rely_on(Promise promise) { entered().promises.push_back(promise); }

namespace pelk {

namespace {

// What a pattern binds.
struct Bindings {
  int ops = 0;
  std::set<string_tag_t> labels, tags;  // of its ops, and of its other operands

  void add(Tree const& op) {
    ++ops;
    if (!op.tag.empty() && !labels.insert(op.tag).second) {
      log_line("tarsine/src/match_op:197:LET(\"%s\",..) used more than once", op.tag.c_str());
      throw std::runtime_error("bad match rule");
    }
    for (Tree const& operand : op.operands()) {
      if (operand.kind == Tree::Kind::function) throw std::runtime_error("bad match rule");
      if (operand.tag == "*") throw std::runtime_error("ref is root op?");
      if (operand.kind == Tree::Kind::op)
        add(operand);
      else
        tags.insert(operand.tag);
    }
  }
};

// Refuses a pattern that could never match, or binds more than there is room for.
void check_pattern(Tree const& root) {
  // Constants are shared and come into the graph at any place: the walks don't look for them.
  if (root.kind != Tree::Kind::op || root.op == "$Const" || root.op == "$Shape")
    throw std::runtime_error("bad match rule");
  if (!root.tag.empty()) {
    log_line("tarsine/src/match_op:188:LET() cannot be applied to root of pattern");
    throw std::runtime_error("bad match rule");
  }
  Bindings bound;
  bound.add(root);
  bound.tags.merge(bound.labels);
  int const tags = int(bound.tags.size()), most = Replacement::most_bindings;
  if (bound.ops + tags > most) {
    log_line("tarsine/src/match_op:352:pattern too large: %d op + %d parm > %d", bound.ops, tags, most);
    throw std::length_error("match pattern");
  }
}

}  // namespace

void GraphOptPass::add(Rule const& rule) {
  flags |= rule.flags & (rules::cleanup_after | rules::needs_cleanup | rules::const_prop_after);
  root_mask_ |= mask_bit(rule.pattern.op);
  chains_[rule.pattern.op.identity()].push_back(&rule);
}

OptimizationPasses::OptimizationPasses(std::span<void (*const)()> tables) {
  entered() = {};  // what a build that failed has left
  for (auto const table : tables) table();
  rules.swap(entered().rules);
  promises.swap(entered().promises);
  for (auto rule = rules.rbegin(); rule != rules.rend(); ++rule) {  // that entered last is tried first
    check_pattern(rule->pattern);
    by_priority[rule->priority].add(*rule);
  }
}

namespace {

// Never destroyed: graphs outlive static objects.
struct AllRules {
  std::vector<void (*)()> tables;
  std::unique_ptr<OptimizationPasses const> passes;

  AllRules() {
    for (OpUnit const& unit : op_units)
      if (unit.rules) tables.push_back(unit.rules);
    passes = std::make_unique<OptimizationPasses>(tables);
  }
};
AllRules& all_rules() {
  static AllRules& all = *new AllRules;
  return all;
}

}  // namespace

OptimizationPasses const& get_optimization_passes() { return *all_rules().passes; }

void add_rule_tables(std::span<void (*const)()> more) {
  std::vector<void (*)()> tables = all_rules().tables;
  tables.insert(tables.end(), more.begin(), more.end());
  all_rules().passes = std::make_unique<OptimizationPasses>(tables);
  all_rules().tables = std::move(tables);  // unless one of them has thrown
}

// ---- One rule on one node

bool GraphOptContext::match(Tree const& pattern, OpDef const& root) {
  bound_[0] = {root_tag_, root.id};
  n_bound_ = 1;
  heirs_.clear();
  return root.name == pattern.op && bind_operands(pattern, root, rules::moves_numbers(root.name));
}

bool GraphOptContext::bind_operands(Tree const& op, OpDef const& def, bool moved) {
  size_t const n = op.operands().size(), inputs = def.inputs.size();
  if (inputs < n || inputs > (op.more ? most_inputs : n)) return false;
  for (size_t i = 0; i < n; ++i)
    if (!bind(op.operands()[i], def.inputs[i], moved)) return false;
  return true;
}

bool GraphOptContext::bind(Tree const& operand, OpRef x, bool moved) {
  if (!operand.tag.empty()) {
    Binding const* const known = find_binding(operand.tag);
    if (known && known->node != x) return false;  // a tag that comes twice means one node
    if (!known) bound_[n_bound_++] = {operand.tag, x};
  }
  if (operand.kind == Tree::Kind::tag) return true;
  OpDef const* const def = graph.find(x);
  if (!def || def->name != operand.op || !keeps_clamp(*def, moved)) return false;
  bound_[n_bound_++] = {no_tag_, x};  // for who makes another of it
  return bind_operands(operand, *def, moved && rules::moves_numbers(def->name));
}

// Whether an operand of an op that moves numbers only says how: a join has its axis first, all others have
// their data there.
static bool is_parameter(OpDef const& op, size_t operand) {
  bool const joins = without_package(op.name).starts_with("Concat");
  return joins ? operand == 0 : operand > 0;
}

// Whether a clamp that the encoding of an inner op stands for outlasts that op, of which the rule may leave
// nothing: the matched op or all inputs of the inner one clamp as well.
bool GraphOptContext::keeps_clamp(OpDef const& inner, bool moved) {
  if (!clamps.contains(inner.output) || inner.has(opdef_flag_const)) return true;
  OpDef const& root = opdef(bound_[0].node);
  if (moved && (!root.has_output() || outlasts(inner.output, root.output))) return true;
  if (!rules::moves_numbers(inner.name)) return false;
  for (size_t i = 0; i < inner.inputs.size(); ++i) {
    OpDef const* const in = graph.find(inner.inputs[i]);
    if (in && !is_parameter(inner, i) && !outlasts(inner.output, in->output)) return false;
  }
  return true;
}

bool GraphOptContext::outlasts(OutputDef const& from, OutputDef const& to) {
  if (!clamps.outlasts(from, to)) return false;
  heirs_.push_back({&from, &to});
  return true;
}

// What takes an op's place means the same numbers: its readers may have been made for them.
OpRef GraphOptContext::in_encoding_of(OpDef const& replaced, OpRef x) {
  OutputDef const &made = outdef(x), &wanted = replaced.output;
  // Scalars tell their readers how to work; of several outputs or none, each is another node's affair.
  if (made.rank == 0 || element_size(made.dtype) == 0 || element_size(wanted.dtype) == 0) return x;
  if (!rules::can_stand_for(made, wanted) || !clamps.outlasts(wanted, made))
    return gen_node("Requantize", {x}, replaced);
  clamps.pass_on(wanted, made);
  return x;
}

bool GraphOptContext::attempt(Rule const& rule, OpDef& op) {
  if (!match(rule.pattern, op) || !rule.when(*this)) return false;
  for (auto const& [from, to] : heirs_) clamps.pass_on(*from, *to);
  first_new_ = graph.next_id;
  OpRef replacement = rule.replacement.build(*this, op);
  if (replacement == op.id) return false;  // it declines
  if (op.has_output()) replacement = in_encoding_of(op, replacement);
  if (!op.has_output()) {
    graph.supersede_outputless_op(op, replacement);
  } else if (op.has(opdef_flag_out)) {  // goes with the other outputs of its node
    op.flags |= opdef_flag_dead;
    graph.dead_code_scan = true;
    graph.remap_id(op.id, replacement);
  } else {
    graph.remap_id(op.id, replacement);
    graph.delete_opdef_if_no_refs(op.id);
  }
  return true;
}

}  // namespace pelk
