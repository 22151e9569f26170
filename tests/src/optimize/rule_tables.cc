// Every registered rule is tried on nodes that its pattern describes, so that a typing error in one of many
// hundred rules comes to light here. Replacements also run where their conditions do not hold: there they may
// throw, but no more.
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "include/op_registry.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "tests/support/rewriting.h"
#include "tests/support/silence.h"

using pelk::string_tag_t;

namespace rules {
namespace {

// Nodes that a pattern describes, with whatever outputs.
class Example {
 public:
  // The seed fixes everything: modulo 3 it makes the operands ops, constants or a mix, and from
  // 1000 on constants may also hold an order of axes.
  Example(Graph& g, unsigned seed) : graph_(g), random_(seed), constants_(seed % 3), rare_(seed >= 1000) {}

  // A tag seen before gives the same node again, as a pattern that names X twice demands. A tree
  // without an op is an operand that may be anything.
  OpRef make(Tree const& t) {
    if (auto const known = bound_.find(t.tag); !t.tag.empty() && known != bound_.end()) return known->second;
    OpRef const x = t.op.empty() ? operand() : t.op == "$Const" ? constant() : op(t);
    if (!t.tag.empty()) bound_[t.tag] = x;
    return x;
  }

 private:
  template <class T> T one_of(std::initializer_list<T> all) { return all.begin()[random_() % all.size()]; }

  OpRef operand() {
    bool const is_constant = constants_ == some ? one_of({false, true}) : constants_ == all;
    return is_constant ? constant() : add(string_tag_t::map_str("$Any"), {constant()});
  }
  OpRef constant() {
    // Four rows of one repeated value from 0 to 3, unless a pattern below overwrites them: with 8
    // columns the second and third of each row become 1 and the rest 0.
    uint32_t const columns = one_of({1u, 4u, 8u, 8u});
    std::vector<int32_t> values(4 * columns, one_of({0, 1, 2, 3}));
    if (one_of({false, true}))  // ranges of one element: begin, end and stride
      for (uint32_t i = 0; i < values.size(); ++i) values[i] = i % columns == 1 || i % columns == 2;
    if (rare_ && one_of({false, true}))  // an order of the axes
      for (uint32_t i = 0; i < values.size(); ++i) values[i] = std::array{0, 3, 1, 2}[i % columns % 4];
    OpRef const id = graph_.new_id({});
    graph_.internal_const_node(id, {4, Int32, {1, 1, 4, columns}}, values.data(), 4 * values.size());
    return id;
  }
  OpRef op(Tree const& t) {
    std::vector<OpRef> inputs;
    for (Tree const& operand : t.operands()) inputs.push_back(make(operand));
    // A pattern that allows further inputs gets two, so that rules counting on them have something
    // to take.
    if (t.more) inputs.insert(inputs.end(), {operand(), operand()});
    return add(t.op, inputs);
  }
  OpRef add(string_tag_t name, std::vector<OpRef> const& inputs) {
    OutputDef d = {4, one_of({QUint8, QUint8, QUInt16, Float32, Float16, Int32})};
    d.max_sizes = {one_of({1u, 2u}), one_of({1u, 2u, 4u, 8u, 16u, 32u}),
                   one_of({1u, 2u, 4u, 8u, 16u, 32u, 1000u}), one_of({1u, 3u, 32u, 300u})};
    d.zero_offset = one_of({0, 128});
    d.stepsize = one_of({0.5f, 1.0f});
    OpRef const id = graph_.new_id({});
    graph_.make_op_node(name, id, inputs, name.view().ends_with("Output") ? nullptr : &d);
    return id;
  }

  Graph& graph_;
  std::mt19937 random_;
  enum : unsigned { none, all, some };
  unsigned const constants_;  // rather than ops, as operands
  bool const rare_;           // what few rules look for comes late
  std::map<string_tag_t, OpRef> bound_;
};

struct Findings {
  std::set<std::string> errors;
  std::set<std::pair<string_tag_t, size_t>> ops;  // that the rule makes, each with its number of inputs
  std::set<string_tag_t> heirs;                   // those of them that take the place of the rule's op
  bool ended = false;                             // the replacement, once at least

  // How often the condition held, and each part of it with each.
  unsigned examples = 0, held = 0;
  // Keyed by two parts of the condition; a part paired with itself counts how often it held.
  std::map<std::pair<void const*, void const*>, unsigned> parts;

  // Whether two parts hold often, but never together.
  bool exclude_each_other() const {
    auto const times = [&](void const* x, void const* y) {
      auto const found = parts.find({x, y});
      return found == parts.end() ? 0 : found->second;
    };
    // Were two parts independent, they would hold together about times(x) * times(y) / examples
    // times. With 30 and 30 of 50 examples that is 18, above 15, so never seeing both counts as a
    // contradiction; rarer parts prove nothing.
    return std::ranges::any_of(parts, [&](auto const& a) {
      return std::ranges::any_of(parts, [&](auto const& b) {
        void const *const x = a.first.first, *const y = b.first.first;
        double const expected = double(times(x, x)) * times(y, y) / examples;
        return expected > 15 && times(x, y) == 0;
      });
    });
  }
};

// Other errors only tell that the rule never meets such nodes.
template <class F> bool runs(F f, Findings& found) {
  try {
    f();
    return true;
  } catch (std::exception const& e) {
    std::string_view const what = e.what();
    // The texts are compared whole, so a reworded message would go unseen here; for the first two
    // the test of typing errors below would then fail.
    if (what == "match parm not found") found.errors.insert("names a tag that it does not bind");
    if (what == "map::at:  key not found") found.errors.insert("names a split that it is not in");
    if (what.starts_with("has no implementation in VTCM")) found.errors.insert(std::string(what));
    return false;
  }
}

// Matches the example against its own pattern, then runs condition and replacement apart from each
// other, so a rule whose condition fails still shows what it builds.
void try_rule(Rule const& rule, Graph& g, unsigned seed, Findings& found) {
  OpRef const root = Example(g, seed).make(rule.pattern);
  uint32_t const first_made = g.next_id;
  pelk::GraphOptContext context(g);
  pelk::GraphOptContext::Notes notes;
  // With notes both sides of a condition are evaluated, and both branches of SELECT and IF:
  // otherwise the misspelt tags behind `never` would stay hidden.
  context.thorough = &notes;
  // Builders such as DIM leave lasting bytes, which belongs to the time when the table is built.
  // Growth during the trial means that a condition or replacement calls them whenever it is asked.
  size_t const built = lasting_bytes();
  if (!context.match(rule.pattern, *g.find(root))) found.errors.insert("does not match what it describes");
  runs([&] { found.held += rule.when(context); }, found);
  ++found.examples;
  for (auto const& [x, x_holds] : notes.parts)
    for (auto const& [y, y_holds] : notes.parts)
      if (x_holds && y_holds) ++found.parts[{x, y}];
  OpRef heir;
  bool const ended = runs([&] { heir = rule.replacement.build(context, *g.find(root)); }, found);
  if (lasting_bytes() != built) found.errors.insert("calls builders of rules while it is tried");
  if (!ended) return;
  found.ended = true;
  if (OpDef const* const def = g.find(heir)) found.heirs.insert(def->name);
  // The key holds the id of the node in its upper half, and ids grow, so walking back from the end
  // visits just what this replacement made.
  for (auto at = g.opdefs.rbegin(); at != g.opdefs.rend() && at->first >> 32 >= first_made; ++at) {
    OpDef const& def = *at->second.def;
    if (!def.has(opdef_flag_dead)) found.ops.insert({def.name, def.inputs.size()});
    // The heir takes the place of the root for its readers, so a node that still reads the root
    // could end up reading its own result.
    if (std::ranges::count(def.inputs, root)) found.errors.insert("keeps what it replaces");
  }
}

bool matches_somewhere(Tree const& pattern, string_tag_t op, size_t inputs) {
  size_t const listed = pattern.operands().size();
  if (pattern.op == op && (pattern.more ? inputs >= listed : inputs == listed)) return true;
  return std::ranges::any_of(pattern.operands(),
                             [&](Tree const& t) { return matches_somewhere(t, op, inputs); });
}

// A row without signature takes any number of inputs; one with further inputs takes at least those
// listed.
bool implemented(string_tag_t op, size_t inputs) {
  return std::ranges::any_of(pelk::registered_ops(op), [&](pelk::op_reg_parms const& row) {
    if (!row.signature) return true;
    size_t const listed = row.signature->count(pelk::Role::in);
    return row.signature->count(pelk::Role::more_in) ? inputs >= listed : inputs == listed;
  });
}

// By the root of its pattern, what each rule makes, but for constants.
using Products = std::multimap<string_tag_t, std::set<string_tag_t>>;

// Whether a rule for the one op makes the other, or gives it another name under which one does.
bool keeps(Products const& made, Promise const& p, int further_names = 2) {
  auto const [first, last] = made.equal_range(p.op);
  return std::any_of(first, last, [&](auto const& product) {
    auto const& ops = product.second;
    // A lone product counts as another name for the op. The limit of two further names also ends a
    // circle of renames; Floor to A to B to TableLookup is still found.
    bool const is_renamed = ops.size() == 1 && further_names > 0;
    return ops.contains(p.becomes) ||
           (is_renamed && keeps(made, {*ops.begin(), p.becomes}, further_names - 1));
  });
}

// One line for each error.
std::string errors_in(pelk::OptimizationPasses const& passes) {
  std::vector<Rule> const& all = passes.rules;
  // Ops that start with $ need nobody. Others need an implementation or a rule that mentions them
  // at the same or a later priority, since earlier passes are over by then.
  auto const taken = [&](string_tag_t op, size_t inputs, int priority) {
    auto const rewrites = [&](Rule const& rule) {
      return rule.priority >= priority && matches_somewhere(rule.pattern, op, inputs);
    };
    return op.view().starts_with('$') || implemented(op, inputs) || std::ranges::any_of(all, rewrites);
  };
  test::Silence const no_complaints;  // about examples that make no sense
  std::string errors;
  Products made;
  for (Rule const& rule : all) {
    Findings found;
    // At least 50 examples, up to 1500 while the condition has not held, and up to 30000 while the
    // replacement has never run through. The seed runs on across graphs, so none is tried twice.
    for (unsigned seed = 0;
         seed < 50 || (seed < 1500 && found.held == 0) || (seed < 30000 && !found.ended);) {
      Graph g(1);  // a large one takes longer to look through
      for (int i = 0; i < 50; ++i) try_rule(rule, g, seed++, found);
    }
    if (!found.ended && found.errors.empty()) found.errors.insert("never makes anything");
    // A condition that never held is no error by itself, as the examples may just be too random.
    // Two parts that shut each other out are.
    if (found.held == 0 && found.exclude_each_other())
      found.errors.insert("has a condition that never holds");
    // A client's join asks for its encoding before the client's names are gone.
    if (without_package(rule.pattern.op).starts_with("TKA_") && !has_fixed_encoding(rule.pattern.op))
      for (string_tag_t const heir : found.heirs)
        if (has_fixed_encoding(heir))
          found.errors.insert("has no fixed encoding, but becomes " + std::string(heir.view()));
    std::set<string_tag_t> products;
    for (auto const& [op, inputs] : found.ops) {
      if (!op.view().starts_with('$')) products.insert(op);
      if (!taken(op, inputs, rule.priority))
        found.errors.insert("makes " + std::string(op.view()) + " with " + std::to_string(inputs) +
                            " inputs, which nothing implements or rewrites");
    }
    made.insert({rule.pattern.op, products});
    for (std::string const& error : found.errors)
      errors +=
          std::string(rule.pattern.op.view()) + " at " + std::to_string(rule.priority) + " " + error + "\n";
  }
  // Needs the products of all rules, since a promise may be kept by a chain of them.
  for (Promise const& p : passes.promises)
    if (!keeps(made, p))
      errors += std::string(p.op.view()) + " never becomes " + std::string(p.becomes.view()) + "\n";
  return errors;
}

TEST(RuleTables, MakeSense) { EXPECT_EQ(errors_in(pelk::get_optimization_passes()), ""); }

// Each rule carries one fault, which the expected text names by pattern and priority, but for rule
// 9, whose promise about Floor nobody keeps. Rule 6 makes an A when the passes 1 to 5 that rewrite
// A are over, and `square` in rule 8 calls DIM anew for each node instead of once.
void typing_errors() {
  Cond const never = DIM("In", 0) > 100;
  rule(1, Op("A", "In"), never && DIM("Inn", 0) == 1, "In");
  rule(2, Op("A", "In"), ALWAYS, SELECT(never, "Inn", "In"));
  rule(3, Op("A", "In"), ALWAYS, gen_Shape(IF(never, DIM("Inn", 0), 1), 1, 1, 1));
  rule(4, Op("A", "In"), ALWAYS, AUTOSPLIT(1, "I", 8, gen_Shape(START("J"), 1, 1, 1)));
  rule(5, Op("A", "In"), ALWAYS, Op("A", "*"));
  rule(6, Op("B", "In"), ALWAYS, Op("A", "In"));  // too late
  rule(7, Op("B", "In"), ALWAYS, Op("Slice_shape", "In", "In"));
  rule(7, Op("C", "In"), DTYPE("In") == QUint8 && DIM("In", 1) > 7 && DTYPE("In") == Float32, "In");
  Cond const square = [](Context c) { return (DIM("In", 1) == DIM("In", 2))(c); };
  rule(8, Op("B", "In"), square, "In");
  rule(9, Op("D", "In"),
       implemented(VtcmForm{.op = Op("Floor", "In"), .data = {"In"}, .by = {"TableLookup"}}), "In");
  fixed_encoding({"Nop"});
  rule(10, Op("TKA_E", "In"), ALWAYS, Op("Nop", "In"));
}

TEST(RuleTables, TypingErrorsAreFound) {
  EXPECT_EQ(errors_in(test::Rewriting(typing_errors).passes),
            "k::A at 1 names a tag that it does not bind\n"
            "k::A at 2 names a tag that it does not bind\n"
            "k::A at 3 names a tag that it does not bind\n"
            "k::A at 4 names a split that it is not in\n"
            "k::A at 5 keeps what it replaces\n"
            "k::B at 6 makes k::A with 1 inputs, which nothing implements or rewrites\n"
            "k::B at 7 makes k::Slice_shape with 2 inputs, which nothing implements or rewrites\n"
            "k::C at 7 has a condition that never holds\n"
            "k::B at 8 calls builders of rules while it is tried\n"
            "k::TKA_E at 10 has no fixed encoding, but becomes k::Nop\n"
            "k::Floor never becomes k::TableLookup\n");
}

}  // namespace
}  // namespace rules
