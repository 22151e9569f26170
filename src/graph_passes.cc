// Rewriting: the rules of all priorities, one after the other, on all nodes until nothing changes.
#include "include/log.h"
#include "src/optimize_passes.h"

void Graph::init_once() { pelk::get_optimization_passes(); }

GraphStatus Graph::run_optimize_passes() { return pelk::rewrite(*this, pelk::get_optimization_passes()); }

// What takes the place of an op without output is another one, or a node "$" that only holds several
// together.
void Graph::supersede_outputless_op(OpDef& old, OpRef replacement) {
  std::vector<OpRef> made = {replacement};
  while (!made.empty()) {
    OpDef* const def = find(made.back());
    made.pop_back();
    if (!def) continue;
    if (def->has_output())
      log_line("tarsine/src/optimize:138:Replacement for outputless OpDef 0x%llx has outputs",
               def->id.id + 0ull);
    if (def->has_output() || def->name != "$") continue;
    for (OpRef const input : std::exchange(def->inputs, {})) {
      auto& consumers = opdefs.at(input.id).consumers;
      if (consumers != std::set{def->id.id})
        log_line("tarsine/src/optimize:155:bad Op(\"$\") input, replacing 0x%llx", def->id.id + 0ull);
      consumers.clear();
      made.push_back(input);
    }
    queue_deletion(*def);
  }
  queue_deletion(old);
}

namespace pelk {

namespace {

// The nodes of a graph in the order of their ids, small and side by side: most passes concern few of them.
class NodeList {
 public:
  struct node {
    OpRef id;
    string_tag_t name;
  };
  explicit NodeList(Graph& g) : graph_(g) {}

  // Adds what is new. Its ids are the highest, but for shared constants, which no pattern begins with.
  void grow() {
    auto const& defs = graph_.opdefs;
    uint64_t const last = nodes_.empty() ? 0 : nodes_.back().id.id;
    auto at = defs.end();
    while (at != defs.begin() && std::prev(at)->first > last) --at;
    for (; at != defs.end(); ++at)
      if (at->second.def) nodes_.push_back({{at->first}, at->second.def->name});
  }
  // Also drops what is gone, once that is worth while.
  void update() {
    if (nodes_.size() > 2 * graph_.opdefs.size()) nodes_.clear();
    grow();
  }
  void drop(size_t i) { nodes_[i].name = {}; }
  size_t size() const { return nodes_.size(); }
  node const& operator[](size_t i) const { return nodes_[i]; }

 private:
  Graph& graph_;
  std::vector<node> nodes_;
};

class Rewriting {
 public:
  Rewriting(Graph& g, OptimizationPasses const& p)
      : graph_(g), passes_(p.by_priority), context_(g), nodes_(g) {
    if (!g.options.fold_relu_flag) skipped_ |= rules::when_fold_relu;
    if (!g.options.kro_short_conv_flag) skipped_ |= rules::when_short_conv;
    if (!g.options.relaxed_precision_flag) skipped_ |= rules::when_relaxed_precision;
  }

  GraphStatus run() {
    uint32_t since_cleanup = 0;  // the flags of the rules that have applied
    for (auto pass = passes_.begin(); pass != passes_.end(); ++pass) {
      uint32_t applied = 0;
      if (GraphStatus const status = run(pass->second, applied); failed(status)) return gave_up(991, status);
      auto const next = std::next(pass);
      if (next == passes_.end()) break;
      since_cleanup |= applied & (any_rule | rules::cleanup_when_needed);
      if (since_cleanup == 0) continue;

      uint32_t const flags = pass->second.flags;
      bool const wanted =
          since_cleanup & rules::cleanup_when_needed && next->second.flags & rules::needs_cleanup;
      if (flags & rules::cleanup_after || applied & rules::cleanup_if_applied || wanted) {
        if (GraphStatus const status = graph_.dead_code_removal_and_cse(); failed(status))
          return gave_up(1007, status);
        since_cleanup = 0;
      }
      if (flags & rules::const_prop_after) {
        if (GraphStatus const status = graph_.dead_code_removal_and_cse(); failed(status))
          return gave_up(1019, status);
        if (GraphStatus const status = graph_.const_prop_and_cse(true); failed(status))
          return gave_up(1025, status);
        since_cleanup = 0;
      }
    }
    return 0;
  }

 private:
  // Walks over the nodes until no rule of the pass applies any more.
  GraphStatus run(GraphOptPass const& pass, uint32_t& applied) {
    nodes_.update();
    for (size_t end = nodes_.size();;) {
      size_t const last_changed = walk(pass, end, applied);
      if (last_changed == unchanged) return 0;
      GraphStatus const status =
          graph_.dead_code_scan ? graph_.remove_dead_code(false) : graph_.collect_deletable_nodes();
      if (failed(status)) return status;
      end = last_changed;  // those behind it have seen all changes
    }
  }

  // Tries the rules on each node up to `end`, and beyond once something changes. Returns the place of the
  // last node that changed, or `unchanged`.
  size_t walk(GraphOptPass const& pass, size_t end, uint32_t& applied) {
    size_t last_changed = unchanged;
    for (size_t i = 0; i < end; ++i) {
      auto const [id, name] = nodes_[i];
      if (!(pass.root_mask >> (name.hash() & 63) & 1)) continue;
      auto const* const rules = pass.rules.find(name.identity());
      if (!rules) continue;
      OpDef* const op = graph_.find(id);
      if (!op) nodes_.drop(i);
      if (!op || op->has(opdef_flag_dead)) continue;
      if (++looked_at_ > most_looks) throw std::length_error("rewriting does not end");
      for (rules::Rule const* const rule : rules->value) {
        if (rule->flags & skipped_ || !context_.attempt(*rule, *op)) continue;
        applied |= rule->flags;
        nodes_.grow();
        last_changed = i;
        end = nodes_.size();
        break;
      }
    }
    return last_changed;
  }

  GraphStatus gave_up(int line, GraphStatus status) {
    graph_.set_state(Graph::unprepared);
    log_line("tarsine/src/graph:%d:%s failed during optimization with err:%d\n", line,
             line == 991 ? "Graph prepare" : "Prepare", int8_t(status));
    return 17;
  }

  static constexpr uint32_t any_rule = 1;  // a flag that all of them have
  static constexpr size_t unchanged = -1;
  // Some seconds of work. Graphs whose rewriting ends need far less.
  static constexpr uint64_t most_looks = 1 << 28;

  Graph& graph_;
  std::map<int, GraphOptPass> const& passes_;
  GraphOptContext context_;
  NodeList nodes_;
  uint32_t skipped_ = 0;  // rules with any of these flags are not tried
  uint64_t looked_at_ = 0;
};

}  // namespace

GraphStatus rewrite(Graph& g, OptimizationPasses const& passes) { return Rewriting(g, passes).run(); }

}  // namespace pelk
