/*
 * Sorts ops other than sources into groups of one key whose members don't depend on each other,
 * and links the groups along the edges of their ops. GroupBuilder::run() places the ops first,
 * then lets OpSetOrder fix their places, cuts groups that need too much fast memory, and last
 * halves those that live while too much data does, as far as the options ask for it. Both cuts
 * follow the order that OpSetOrder gives. Whatever moves an op to another group has to renew its
 * entry in group_of_, because connect() derives the edges between groups from it.
 */
#include "src/seq/groups.h"

#include <numeric>

void sort_groups_by_identity(std::vector<DPGroupNode*>& groups) {
  std::ranges::sort(groups, {}, &DPGroupNode::identity);
}

// ---- The order within a set

OpSetOrder::OpSetOrder(DPOpGraph const& g, SequencerOptions const& options)
    : options_(options), sort_(options.group_sort()) {
  if (!options.global_sort) return;
  place_.resize(g.end_index());
  uint32_t next = 0;
  // Places from one order of the whole graph hold for a subset too: an op has a lower number than
  // its readers, whichever others are left out.
  for (DPOpNode const* const n : topo_order(g, sort_)) place_[n->index] = next++;
}

// The numbers run on from group to group, so two ops of different groups can be compared as well.
// The groups need their members by then.
void OpSetOrder::precompute(DPGraph<DPGroupNode> const& groups) {
  constexpr size_t too_many_to_compare = 2000;
  if (options_.global_sort || !options_.precompute_sort()) return;
  uint32_t next = 0;
  for (auto const& g : groups.nodes()) {
    DPOrder members = g->members;
    (members.size() > too_many_to_compare ? sort_nodes_by_name<DPOpNode> : sort_)(members);
    for (DPOpNode const* const n : members) {
      // The table grows to the highest index met in a group; sources are in no group and get no
      // place of their own.
      if (place_.size() <= n->index) place_.resize(n->index + 1);
      place_[n->index] = next++;
    }
  }
}

BatchedOrder OpSetOrder::operator()(DPOrder const& ops, bool honour_spills, bool with_lifetimes) const {
  auto const by_place = [this](DPOrder& some) {
    std::ranges::sort(some, {}, [this](DPOpNode const* n) { return place_[n->index]; });
  };
  BatchedOrder result;
  // With global_sort the places alone are the order. Places given group by group needn't respect
  // dependences between groups, so there they merely serve topo_order_of_set() as its sort.
  if (options_.global_sort)
    by_place(result.order = ops);
  else if (options_.precompute_sort())
    result.order = topo_order_of_set(ops, by_place);
  else
    result.order = topo_order_of_set(ops, sort_);
  if (options_.parallelism.enable)
    return schedule_parallel_batches(result.order, {.limits = options_.parallelism,
                                                    .sort = sort_,
                                                    .consecutive = false,
                                                    .with_lifetimes = with_lifetimes,
                                                    .honour_spills = honour_spills});
  if (with_lifetimes) result.lifetimes = build_tcm_lifetimes(result.order, honour_spills);
  return result;
}

uint32_t OpSetOrder::need(DPOrder const& ops, bool honour_spills) const {
  return peak_tcm((*this)(ops, honour_spills, true).lifetimes, ops.size());
}

// ---- Groups

namespace {

class GroupBuilder {
 public:
  GroupBuilder(DPOpGraph const& g, SequencerOptions const& options, OpSetOrder& order)
      : ops_(g), options_(options), order_of_(order), group_of_(g.end_index()) {}

  DPGraph<DPGroupNode> run() {
    for (DPOpNode* const n : topo_order<DPOpNode>(ops_, sort_nodes_by_name))
      if (!n->is_source) place(*n);
    // Has to follow the placing, since it reads the members, and precede break_up(), whose
    // measuring may look up these places.
    order_of_.precompute(groups_);
    // The inner loop walks a copy of the list, because break_up() appends to the list itself. New
    // pieces need no visit: they fit, or hold a single op.
    if (options_.break_groups)
      for (auto& [key, groups] : by_key_)
        for (DPGroupNode* const g : std::vector(groups)) break_up(*g, groups);
    connect();
    // Halving leaves the edges stale until connect() has run again. The loop ends because a round
    // that changes something adds a group, and groups of one op are left alone.
    if (options_.ddr_group_break)
      while (halve_those_with_too_much_data()) connect();
    return std::move(groups_);
  }

 private:
  using Groups = std::vector<DPGroupNode*>;

  DPGroupNode& add(Groups& with_same_key, uint64_t key, uint32_t sub_index, uint32_t split_index) {
    // Levels are looked up by the group's index, so this table has to grow together with groups_.
    level_.push_back(0);
    return *with_same_key.emplace_back(
        &groups_.add(std::make_unique<DPGroupNode>(key, sub_index, split_index)));
  }
  void insert(DPOpNode& n, DPGroupNode& g) {
    g.members.push_back(&n);
    group_of_[n.index] = &g;
  }

  // The hash takes the upper half and the low 32 bits of the number the lower: hash 5 and number 7
  // give 0x500000007.
  static uint64_t key_of(DPOpNode const& n) { return uint64_t(n.type.hash()) << 32 | uint32_t(n.number); }

  // Into the first group of its key on which it doesn't depend, not even through others.
  void place(DPOpNode& n) {
    // Ops come in topological order, so the producers have their groups already. A group may be
    // listed twice if the op reads two of its members.
    Groups read;
    for (auto const& [producer, edge] : n.predecessors)
      if (!producer->is_source) read.push_back(group_of_[producer->index]);
    Groups& candidates = by_key_[key_of(n)];
    DPGroupNode* g = first_independent(candidates, read);
    if (!g) g = &add(candidates, key_of(n), uint32_t(candidates.size()), 0);
    // No cycle can arise, as g is neither one of the groups read nor an ancestor of one. Later
    // searches follow these edges.
    for (DPGroupNode* const from : read) {
      from->add_successor(*g);
      raise(*g, level_[from->index] + 1);
    }
    insert(n, *g);
  }

  // Only groups of a lower level can lead to one: nothing below the lowest candidate has to be looked at.
  DPGroupNode* first_independent(Groups const& candidates, Groups stack) {
    if (candidates.empty()) return nullptr;
    // With candidates at levels 3 and 5, a group at level 2 is skipped: what leads to it has a
    // level below 2, so no candidate is among its ancestors.
    uint32_t lowest = ~0u;
    for (DPGroupNode const* const c : candidates) lowest = std::min(lowest, level_[c->index]);
    std::set<DPGroupNode const*> ancestors;
    while (!stack.empty()) {
      DPGroupNode* const g = stack.back();
      stack.pop_back();
      if (level_[g->index] < lowest || !ancestors.insert(g).second) continue;
      for (auto const& [from, edge] : g->predecessors) stack.push_back(from);
    }
    auto const found =
        std::ranges::find_if(candidates, [&](DPGroupNode* c) { return !ancestors.contains(c); });
    return found == candidates.end() ? nullptr : *found;
  }
  // Passes the new level on to the readers and stops where it is high enough already. If a group
  // rises to 3, a reader at 2 goes to 4, and one at 5 stays.
  void raise(DPGroupNode& group, uint32_t level) {
    std::vector<std::pair<DPGroupNode*, uint32_t>> stack = {{&group, level}};
    while (!stack.empty()) {
      auto const [g, least] = stack.back();
      stack.pop_back();
      if (level_[g->index] >= least) continue;
      level_[g->index] = least;
      for (auto const& [to, edge] : g->successors) stack.push_back({to, least + 1});
    }
  }

  // Leaves the group as many of its ops as fit, and puts the others into new ones.
  void break_up(DPGroupNode& g, Groups& with_same_key) {
    if (order_of_.need(g.members) <= options_.tcm_limit) return;
    DPOrder const all = order_of_(g.members).order;
    DPGroupNode* piece = &g;
    // If ten ops fit by fours, the group keeps the first four, and new groups with split_index 1
    // and 2 get four and two. A piece has at least one op, so the loop moves on even if that op
    // alone is too large.
    for (size_t begin = 0; begin < all.size();) {
      size_t const end = begin + count_fitting(std::span(all).subspan(begin));
      if (begin) piece = &add(with_same_key, g.number, g.sub_index, piece->split_index + 1);
      piece->members.clear();
      for (; begin < end; ++begin) insert(*all[begin], *piece);
      std::ranges::sort(piece->members, by_index());
    }
  }
  // How many of the first ops: they don't depend on each other, so each further one only adds to the need.
  size_t count_fitting(std::span<DPOpNode* const> ops) const {
    auto const fits = [&](size_t n) {
      DPOrder first(ops.begin(), ops.begin() + n);
      std::ranges::sort(first, by_index());
      return order_of_.need(first) <= options_.tcm_limit;
    };
    // Doubles, then bisects. If five of ten ops fit, 2 and 4 pass and 8 fails, then 6 fails and 5
    // passes. One op is taken without a test.
    size_t good = 1, bad = 2;
    for (; bad <= ops.size() && fits(bad); bad *= 2) good = bad;
    bad = std::min(bad, ops.size() + 1);
    while (bad - good > 1) {
      size_t const middle = (good + bad) / 2;
      (fits(middle) ? good : bad) = middle;
    }
    return good;
  }

  void connect() {
    // Old edges go first, since a cut may have moved the ops that they stood for into another
    // group.
    for (auto const& g : groups_.nodes()) g->detach();
    for (auto const& n : ops_.nodes())
      for (auto const& [reader, edge] : n->successors)
        if (DPGroupNode* from = group_of_[n->index], *to = group_of_[reader->index]; from && to && from != to)
          from->add_successor(*to);
  }

  // Those that live while more data does than main memory may hold, and their readers.
  std::set<DPGroupNode*, by_index> groups_with_too_much_data() const {
    std::set<DPGroupNode*, by_index> found, live;                        // but for those that have been found
    std::map<DPGroupNode*, std::pair<uint64_t, size_t>, by_index> data;  // bytes, and readers to come
    uint64_t in_use = 0;
    for (DPGroupNode* const g : topo_order<DPGroupNode>(groups_, sort_groups_by_identity)) {
      // A cluster that several members write counts once.
      std::set<BlockCluster const*> written;
      for (DPOpNode const* const n : g->members)
        written.insert(n->out_clusters.begin(), n->out_clusters.end());
      uint64_t bytes = 0;
      for (BlockCluster const* const c : written) bytes += c->bytes;
      data[g] = {bytes, g->successors.size()};
      // The group's output is added before its inputs are released, because both exist while it
      // runs.
      in_use += bytes;
      live.insert(g);
      // With a limit of 100, a group of 50 bytes that reads one of 60 makes 110: both are found,
      // and so are the readers of the second.
      if (in_use > options_.ddr_limit) {
        found.merge(live);
        live.clear();
        for (auto const& [reader, edge] : g->successors) found.insert(reader);
      }
      // The last reader frees a producer's bytes. Those of a group without readers stay in use to
      // the end.
      for (auto const& [from, edge] : g->predecessors)
        if (--data[from].second == 0) {
          in_use -= data[from].first;
          live.erase(from);
        }
    }
    return found;
  }
  bool halve_those_with_too_much_data() {
    bool changed = false;
    for (DPGroupNode* const g : groups_with_too_much_data()) {
      if (g->members.size() < 2) continue;
      DPOrder const all = order_of_(g->members).order;
      Groups& with_same_key = by_key_.at(g->number);
      // Makes room for the new half: when piece 0 of 0, 1 and 2 is halved, 1 and 2 become 2 and 3,
      // and the half gets 1. Identities stay distinct that way.
      for (DPGroupNode* const other : with_same_key)
        if (other->sub_index == g->sub_index && other->split_index > g->split_index) ++other->split_index;
      DPGroupNode& half = add(with_same_key, g->number, g->sub_index, g->split_index + 1);
      g->members.clear();
      // Of five ops, two stay and three move.
      for (size_t i = 0; i < all.size(); ++i) insert(*all[i], i < all.size() / 2 ? *g : half);
      for (DPGroupNode* const piece : {g, &half}) std::ranges::sort(piece->members, by_index());
      changed = true;
    }
    return changed;
  }

  DPOpGraph const& ops_;
  SequencerOptions const& options_;
  OpSetOrder& order_of_;
  DPGraph<DPGroupNode> groups_;
  std::vector<DPGroupNode*> group_of_;  // by the op's index
  // Kept up while ops are placed. Later cuts don't renew it, and first_independent(), which relies
  // on it, isn't called after them.
  std::vector<uint32_t> level_;         // by the group's: more than that of any it depends on
  std::map<uint64_t, Groups> by_key_;
};

}  // namespace

// Also fills in `order` through precompute().
DPGraph<DPGroupNode> build_groups(DPOpGraph const& g, SequencerOptions const& options, OpSetOrder& order) {
  return GroupBuilder(g, options, order).run();
}
