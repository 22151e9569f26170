// Every registered rule is tried on nodes that its pattern describes, so that a typing error in one of many
// hundred rules comes to light here. Replacements also run where their conditions do not hold: there they may
// throw, but no more.
#include <gtest/gtest.h>

#include <random>

#include "include/op_registry.h"
#include "src/optimize_passes.h"

using pelk::string_tag_t;

namespace rules {
namespace {

// Ops that rules make, but whose units are still to be written.
std::set<string_tag_t> const to_come = {
    pelk::make_opname("BiasAdd"),
    pelk::make_opname("Mul_flat"),
    pelk::make_opname("PRelu"),
    pelk::make_opname("Tile_depth_thrice"),
};

// Nodes that a pattern describes, with whatever outputs.
class Example {
 public:
  // Odd seeds make bare operands constants and even ones make them $Any ops, so the first 50 seeds
  // try a rule 25 times with each kind.
  Example(Graph& g, unsigned seed) : graph_(g), random_(seed), constants_(seed % 2) {}

  // Makes the operands before the node that reads them. A tag that occurs again gets the node it
  // had at first, so a pattern that names X twice is given the same node twice.
  OpRef make(Tree const& t) {
    if (auto const known = bound_.find(t.tag); !t.tag.empty() && known != bound_.end()) return known->second;
    OpRef const x = t.op.empty() ? operand() : t.op == "$Const" ? constant() : op(t);
    if (!t.tag.empty()) bound_[t.tag] = x;
    return x;
  }

 private:
  template <class T> T one_of(std::initializer_list<T> all) { return all.begin()[random_() % all.size()]; }

  OpRef operand() { return constants_ ? constant() : add(string_tag_t::map_str("$Any"), {constant()}); }
  OpRef constant() {
    // The 32 equal values fill 1 x 1 x 4 x 8 elements of 4 bytes each, which gives the 128 bytes
    // passed below.
    std::vector<int32_t> const values(32, one_of({0, 1, 2, 3}));
    OpRef const id = graph_.new_id({});
    graph_.internal_const_node(id, {4, Int32, {1, 1, 4, 8}}, values.data(), 128);
    return id;
  }
  OpRef op(Tree const& t) {
    std::vector<OpRef> inputs;
    for (Tree const& operand : t.operands()) inputs.push_back(make(operand));
    // A pattern that allows further operands gets two of them, so that it isn't tried with its
    // named operands alone.
    if (t.more) inputs.insert(inputs.end(), {operand(), operand()});
    return add(t.op, inputs);
  }
  OpRef add(string_tag_t name, std::vector<OpRef> const& inputs) {
    // QUint8 stands here twice, so about a third of the outputs have it.
    OutputDef d = {4, one_of({QUint8, QUint8, QUInt16, Float32, Float16, Int32})};
    d.max_sizes = {one_of({1u, 2u}), one_of({1u, 8u, 40u}), one_of({1u, 8u, 40u}),
                   one_of({1u, 3u, 32u, 300u})};
    d.zero_offset = one_of({0, 128}), d.stepsize = one_of({0.5f, 1.0f});
    OpRef const id = graph_.new_id({});
    graph_.make_op_node(name, id, inputs, name.view().ends_with("Output") ? nullptr : &d);
    return id;
  }

  Graph& graph_;
  std::mt19937 random_;
  bool const constants_;  // rather than ops, as operands
  std::map<string_tag_t, OpRef> bound_;
};

struct Findings {
  std::set<std::string> errors;
  std::set<string_tag_t> ops;  // that the rule makes
  bool ended = false;          // the replacement, once at least
};

// Other errors only tell that the rule never meets such nodes.
template <class F> bool runs(F f, Findings& found) {
  try {
    return f(), true;
  } catch (std::exception const& e) {
    // The text has to be exactly this one. An error with another message is dropped, and the call
    // merely counts as not having ended.
    if (e.what() == std::string("match parm not found"))
      found.errors.insert("names a tag that it does not bind");
    return false;
  }
}

// Matches, tests the condition and builds in turn, and goes on after a step has failed, so that
// one call can find several errors.
void try_rule(Rule const& rule, Graph& g, unsigned seed, Findings& found) {
  OpRef const root = Example(g, seed).make(rule.pattern);
  // Ids from here on belong to nodes made by the condition or the replacement. The graph may still
  // hold those of earlier rules and seeds.
  uint32_t const first_made = g.next_id;
  pelk::GraphOptContext context(g);
  context.thorough = true;
  if (!context.match(rule.pattern, *g.find(root))) found.errors.insert("does not match what it describes");
  runs([&] { rule.when(context); }, found);
  found.ended |= runs([&] { rule.replacement.build(context, *g.find(root)); }, found);
  // The upper half of a key is the node's id, so a walk back from the greatest key meets the new
  // nodes first and can stop at the first older one. Nodes that a replacement made before it threw
  // are looked at too.
  for (auto at = g.opdefs.rbegin(); at != g.opdefs.rend() && at->first >> 32 >= first_made; ++at) {
    OpDef const& def = *at->second.def;
    found.ops.insert(def.name);
    // Root is to give way to the new nodes, so none of them may have it as a direct input.
    if (std::count(def.inputs.begin(), def.inputs.end(), root)) found.errors.insert("keeps what it replaces");
  }
}

void collect_ops(Tree const& pattern, std::set<string_tag_t>& all) {
  if (!pattern.op.empty()) all.insert(pattern.op);
  for (Tree const& t : pattern.operands()) collect_ops(t, all);
}

TEST(RuleTables, MakeSense) {
  std::vector<Rule> const& all = pelk::get_optimization_passes().rules;
  std::map<int, std::set<string_tag_t>> rewritten;  // by priority
  for (Rule const& rule : all) collect_ops(rule.pattern, rewritten[rule.priority]);
  // For an op made at 2000, a pattern at 2000 or 2003 that contains it counts, but one at 1000
  // doesn't, since that pass is over by then.
  auto const known = [&](string_tag_t op, int priority) {
    auto const later = std::find_if(rewritten.lower_bound(priority), rewritten.end(),
                                    [&](auto const& pass) { return pass.second.contains(op); });
    return op.view()[0] == '$' || !pelk::registered_ops(op).empty() || later != rewritten.end() ||
           to_come.contains(op);
  };

  std::unique_ptr<Graph> g;
  for (Rule const& rule : all) {
    // Rules share a graph until it holds more than 100,000 nodes, which saves making one for each
    // rule but still bounds its size.
    if (!g || g->opdefs.size() > 100'000) g = std::make_unique<Graph>(1);
    Findings found;
    // If no replacement ends within the first 50 seeds, the search goes on until one does. When
    // seed 730 is the first to succeed, it is also the last one tried.
    for (unsigned seed = 0; seed < 50 || (seed < 2000 && !found.ended); ++seed)
      try_rule(rule, *g, seed, found);
    if (!found.ended) found.errors.insert("never makes anything");
    for (string_tag_t const op : found.ops)
      if (!known(op, rule.priority))
        found.errors.insert("makes " + std::string(op.view()) + ", which nothing implements or rewrites");
    for (std::string const& error : found.errors)
      ADD_FAILURE() << "a rule for " << rule.pattern.op.view() << " at " << rule.priority << " " << error;
  }
}

}  // namespace
}  // namespace rules
