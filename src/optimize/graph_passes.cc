// Rewriting: the rules of all priorities, one after the other, on all nodes until nothing changes.
#include <optional>
#include <set>

#include "include/log.h"
#include "src/graph/client_ops.h"
#include "src/graph/fetch_ahead.h"
#include "src/optimize/passes.h"

void Graph::init_once() { pelk::get_optimization_passes(); }

GraphStatus Graph::run_optimize_passes() { return pelk::rewrite(*this, pelk::get_optimization_passes()); }

namespace pelk {

namespace {

// The nodes of a graph in the order of their ids, small and side by side: most passes concern few of them.
// Some may be gone.
class NodeList {
 public:
  struct Node {
    OpRef id;
    string_tag_t name;
  };
  explicit NodeList(Graph const& g) : graph_(g) {
    for (Graph::GraphOrdering::record const& r : g.ordering.records)
      if (r.level == 0 && r.def && !r.def->inputs.empty()) left_out_.insert(r.id);
  }

  std::span<Node const> all() {
    if (2 * nodes_.size() > 3 * graph_.opdefs.size()) nodes_.clear();  // too many are gone
    added();
    return nodes_;
  }
  // Those made since the last call. Their ids are the highest, but for shared constants, which no pattern
  // begins with.
  std::span<Node const> added() {
    auto const& defs = graph_.opdefs;
    size_t const known = nodes_.size();
    auto at = known == 0 ? defs.begin() : defs.end();
    while (at != defs.begin() && std::prev(at)->first > nodes_.back().id.id) --at;
    for (auto const& [id, entry] : ahead(defs, at))
      if (entry.def && !left_out_.contains(id)) nodes_.push_back({{id}, entry.def->name});
    return std::span(nodes_).subspan(known);
  }

 private:
  Graph const& graph_;
  std::vector<Node> nodes_;
  // A loop that no sink reads. Rules would go round it for ever; it is refused when its ops are made.
  std::set<uint64_t> left_out_;
};

// The rules that the options switch off have any of these flags.
uint32_t switched_off(optim_config const& config) {
  uint32_t flags = 0;
  if (!config.fold_relu_flag) flags |= rules::when_fold_relu;
  if (!config.kro_short_conv_flag) flags |= rules::when_short_conv;
  if (!config.relaxed_precision_flag) flags |= rules::when_relaxed_precision;
  return flags;
}

// Tells a rewriting that would never end: there, nodes are made in place of others that were made in place of
// others, and so on. What travels along a chain of ops is made anew for each of them, and an op with many
// inputs perhaps for each of those, so a sound pass may do that as often as there are nodes or inputs.
class Generations {
 public:
  explicit Generations(Graph const& g)
      : graph_(g), first_made_(g.next_id), most_(Replacement::most_inputs + 2 * g.opdefs.size()) {}

  // All nodes made since the last call are there for one that is replaced.
  void add(OpRef replaced) {
    uint64_t const number = replaced.id >> 32;
    uint32_t const before = number < first_made_ ? 0 : generation_[number - first_made_];
    if (before > most_) throw std::length_error("rewriting does not end");
    generation_.resize(graph_.next_id - first_made_, before + 1);
  }

 private:
  Graph const& graph_;
  uint32_t const first_made_;
  uint64_t const most_;
  std::vector<uint32_t> generation_;  // of each node that was made
};

// One pass on one graph.
class PassRun {
 public:
  PassRun(GraphOptPass const& pass, GraphOptContext& context, NodeList& nodes)
      : pass_(pass), context_(context), graph_(context.graph), nodes_(nodes) {
    context.begin_pass();
    add_candidates(nodes.all());
  }

  // Walks over the nodes until no rule applies any more.
  GraphStatus run() {
    constexpr int usual_walks = 8;
    size_t end = candidates_.size();
    for (int walks = 1;; ++walks) {
      std::optional<size_t> const last_changed = walk(end);
      if (!last_changed) return 0;
      if (GraphStatus const status = remove_dead_nodes(); failed(status)) return status;
      end = *last_changed;  // those behind it have seen all changes
      if (walks % usual_walks != 0) continue;
      if (GraphStatus const status = follow_changes(); failed(status)) return status;
      end = candidates_.size();
    }
  }

  uint32_t applied() const { return applied_; }  // the flags of the rules that did

 private:
  void add_candidates(std::span<NodeList::Node const> nodes) {
    for (auto const& [id, name] : nodes)
      if (pass_.rules_for(name)) candidates_.push_back(id);
  }

  // Where a rule can't be worked out, the preparation ends. The client learns which of its nodes that was.
  bool attempt(rules::Rule const& rule, OpDef& op) {
    OpRef const id = op.id;
    try {
      return context_.attempt(rule, op);
    } catch (std::exception const& e) {
      log_line("%s: %s", client_name(graph_, id).c_str(), e.what());
      throw;
    }
  }

  // Applies the first rule that can be applied to a node.
  bool try_rules(OpRef id) {
    OpDef* const op = graph_.find(id);
    auto const* const chain = op && !op->has(opdef_flag_dead) ? pass_.rules_for(op->name) : nullptr;
    if (!chain) return false;
    for (rules::Rule const* const rule : *chain) {
      if (rule->flags & switched_off_ || !attempt(*rule, *op)) continue;
      generations_.add(id);
      applied_ |= rule->flags;
      add_candidates(nodes_.added());
      return true;
    }
    return false;
  }

  // Tries the candidates before `end` and, once something changes, all further ones. Returns the place of the
  // last one that changed.
  std::optional<size_t> walk(size_t end) {
    std::optional<size_t> last_changed;
    size_t i = 0;
    for (OpRef const id : ahead(graph_.opdefs, candidates_)) {
      if (i == end) break;
      if (try_rules(id)) {
        last_changed = i;
        end = candidates_.size();
      }
      ++i;
    }
    return last_changed;
  }

  // A change that runs along a chain against the order of the ids gets only one node further with each walk.
  // These walks leave out all nodes but the new ones and those that read a change, directly or through
  // another op. The full walk after them finds whatever they miss.
  GraphStatus follow_changes() {
    constexpr int reach_of_patterns = 2;
    std::map<uint64_t, int> due;  // by id: through how many more ops a change may be seen
    for (OpRef const id : candidates_) due.emplace_hint(due.end(), id.id, 0);
    std::vector<uint64_t> readers;
    while (!due.empty()) {
      for (auto at = due.begin(); at != due.end(); at = due.erase(at)) {
        auto const entry = graph_.opdefs.find(at->first);
        if (entry == graph_.opdefs.end()) continue;
        readers.assign(entry->second.consumers.begin(), entry->second.consumers.end());
        size_t const known = candidates_.size();
        int const reach = try_rules({at->first}) ? reach_of_patterns : at->second;
        if (reach == 0) continue;
        for (uint64_t const reader : readers) due[reader] = std::max(due[reader], reach - 1);
        for (OpRef const made : std::span(candidates_).subspan(known)) due.try_emplace(made.id, 0);
      }
      if (GraphStatus const status = remove_dead_nodes(); failed(status)) return status;
    }
    return 0;
  }

  GraphStatus remove_dead_nodes() {
    return graph_.dead_code_scan ? graph_.remove_dead_code(false) : graph_.collect_deletable_nodes();
  }

  GraphOptPass const& pass_;
  GraphOptContext& context_;
  Graph& graph_;
  NodeList& nodes_;
  uint32_t const switched_off_ = switched_off(context_.config);
  Generations generations_{graph_};
  std::vector<OpRef> candidates_;  // the nodes that the pass has rules for, in the order of their ids
  uint32_t applied_ = 0;
};

// `step` is the message up to "failed".
GraphStatus give_up(Graph& g, char const* step, GraphStatus status) {
  g.set_state(Graph::unprepared);
  log_line("%s failed during optimization with err:%d", step, int8_t(status));
  return status::rewriting_failed;
}

}  // namespace

GraphStatus rewrite(Graph& g, OptimizationPasses const& passes, uint64_t most_bytes) {
  using enum rules::RuleFlag;
  GraphOptContext context(g, most_bytes);
  NodeList nodes(g);
  uint32_t applied = 0;  // the flags of the rules that have applied since the last clean-up
  for (auto next = passes.by_priority.begin(); next != passes.by_priority.end();) {
    GraphOptPass const& pass = next++->second;
    PassRun run(pass, context, nodes);
    if (GraphStatus const status = run.run(); failed(status))
      return give_up(g, "tarsine/src/graph:991:Graph prepare", status);
    applied |= run.applied();
    if (!applied || next == passes.by_priority.end()) continue;

    bool const needed = applied & cleanup_when_needed && next->second.flags & needs_cleanup;
    if (pass.flags & cleanup_after || applied & cleanup_if_applied || needed) {
      if (GraphStatus const status = g.dead_code_removal_and_cse(); failed(status))
        return give_up(g, "tarsine/src/graph:1007:Prepare", status);
      applied = 0;
    }
    if (pass.flags & const_prop_after) {
      if (GraphStatus const status = g.dead_code_removal_and_cse(); failed(status))
        return give_up(g, "tarsine/src/graph:1019:Prepare", status);
      if (GraphStatus const status = g.const_prop_and_cse(true); failed(status))
        return give_up(g, "tarsine/src/graph:1025:Prepare", status);
      applied = 0;
    }
  }
  return 0;
}

}  // namespace pelk
