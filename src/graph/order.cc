// The order of the definitions, and the removal of those that nobody needs. Nothing here recurses: a graph
// may be as deep as it is long.
#include <algorithm>
#include <numeric>

#include "include/flat_lists.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/graph/fetch_ahead.h"

using pelk::ahead;

// ---- Order

namespace {

using Record = Definitions::GraphOrdering::record;

// Levels of records that have none yet.
constexpr uint32_t unplaced = ~0u, on_path = ~0u - 1;

// Finds levels from the sinks down, depth first. The definitions lie all over the heap, and each step of such
// a search would wait for the next one: so it goes by a copy of who reads whom, made in one walk.
class LevelFinder {
 public:
  // Makes the records.
  LevelFinder(IdMap<OpDefPtr>& opdefs, std::vector<Record>& records) : records_(records) {
    FlatLists<OpRef> read;
    records_.reserve(opdefs.size());
    for (auto& [id, entry] : ahead(opdefs)) {
      OpDef* const def = entry.def.get();
      entry.record = records_.size();
      if (def && !def->inputs.empty()) {
        records_.push_back({id, def, !def->has(opdef_flag_no_fold), unplaced});
        for (OpRef const input : def->inputs) read.add(input);
        if (entry.consumers.empty()) sinks.push_back(&records_.back());
      } else {
        records_.push_back({id, def, def && def->has(opdef_flag_const), 0});
        ++sources;
      }
      read.end_list();
    }
    for (size_t i = 0; i < read.size(); ++i) {
      for (OpRef const input : read[i]) {
        auto const at = opdefs.find(input.id);
        inputs_.add(at == opdefs.end() ? nullptr : &records_[at->second.record]);
      }
      inputs_.end_list();
    }
  }

  // Gives a level to the record and to all that it reads. False for a loop.
  bool place(Record& sink) {
    enter(sink);
    while (!path_.empty()) {
      Visit& visit = path_.back();
      if (visit.inputs.empty()) {
        visit.record->level = visit.level;
        path_.pop_back();
        continue;
      }
      Record* const input = visit.inputs.front();
      if (input && input->level == on_path) return false;
      if (input && input->level == unplaced) {
        enter(*input);
        continue;
      }
      visit.level = std::max(visit.level, input ? input->level + 1 : 1);
      visit.record->const_derived &= input && input->const_derived;
      visit.inputs = visit.inputs.subspan(1);
    }
    return true;
  }

  size_t sources = 0;          // how many read nothing
  std::vector<Record*> sinks;  // of the others, those that nobody reads

 private:
  struct Visit {
    Record* record;
    std::span<Record* const> inputs;  // those that `level` doesn't count yet
    uint32_t level = 0;
  };

  void enter(Record& r) {
    r.level = on_path;
    path_.push_back({&r, inputs_[&r - records_.data()]});
  }

  std::vector<Record>& records_;
  FlatLists<Record*> inputs_;  // of each record; null for a node that the graph has never heard of
  std::vector<Visit> path_;
};

}  // namespace

GraphStatus Definitions::order_nodes(bool make_sorted) {
  if (ordering_.valid) return 0;
  ordering_.clear();
  auto const refuse = [this](char const* message) {
    log_line("%s", message);
    ordering_.clear();
    return status::error;
  };
  LevelFinder finder(opdefs_, ordering_.records);
  if (finder.sources == 0 || (finder.sinks.empty() && finder.sources != opdefs.size()))
    return refuse("tarsine/src/graph:4510:Cannot order graph - must have sources and sinks");
  for (Record* const sink : finder.sinks)
    if (!finder.place(*sink)) return refuse("tarsine/src/graph:4557:Cannot order graph - loop detected");

  for (Record& r : ordering_.records) {
    if (r.level == unplaced) {  // in or before a loop that no sink reads
      r.level = 0;
      r.const_derived = r.def->has(opdef_flag_const);
    }
    ordering_.levels = std::max(ordering_.levels, r.level + 1);
  }
  if (make_sorted) ordering_.make_sorted_optrs();
  return 0;
}

// A counting sort, which keeps the order of the ids.
void Definitions::GraphOrdering::make_sorted_optrs() {
  std::vector<uint32_t> next(levels);  // by level: where its next record goes
  for (record const& r : records) ++next[r.level];
  std::exclusive_scan(next.begin(), next.end(), next.begin(), 0u);
  sorted.resize(records.size());
  for (record& r : records) sorted[next[r.level]++] = &r;
  valid = true;
}

// ---- Removal

namespace {

// A node with several outputs goes when nobody reads any of them.
void check_remove_multi_output(Definitions& g, OpDefPtr const& entry) {
  if (entry.consumers.size() < Definitions::truegraph_n_outputs(*entry.def)) return;  // already on its way
  bool any_dead = false;
  for (uint64_t const id : entry.consumers) {
    OpDefPtr const& out = g.opdefs.at(id);
    if (!out.def->has(opdef_flag_out) || !out.consumers.empty()) return;
    any_dead |= out.def->has(opdef_flag_dead);
  }
  if (entry.def->has(opdef_flag_sink) && !any_dead) return;
  for (uint64_t const id : entry.consumers) g.queue_deletion(*g.find({id}));
}

// Whether a node that is read has something to read. Prints why not.
bool can_be_read(uint64_t id, OpDefPtr const& entry) {
  if (entry.def && entry.def->has_output()) return true;
  uint64_t const reader = *entry.consumers.begin();
  if (entry.def) {
    log_line("tarsine/src/graph:2002:Node %llx with 0 outputs referred to by node %llx", id + 0ull,
             reader + 0ull);
  } else {
    log_line("tarsine/src/graph:1991:no node %llx defined! Referred to by node %llx", id + 0ull,
             reader + 0ull);
  }
  return false;
}

// Only a stored list of definitions can hold a "$Out" of a node that has not several outputs.
bool is_stray_out(Definitions const& g, OpDef const& def) {
  OpDef const* const node = def.has(opdef_flag_out) ? g.find(def.inputs[0]) : nullptr;
  if (!node || node->output.dtype == DType::Multi) return false;
  log_line("tarsine/src/graph:1670:$Out has bad predecessor");
  return true;
}

}  // namespace

void Definitions::opdef_delete(uint64_t id) {
  ordering_.clear();
  auto const at = opdefs_.find(id);
  OpDef const* const def = at->second.def.get();
  if (def && def->has(opdef_flag_in_const_table)) {
    auto const& constant = static_cast<pelk::OpDef_ConstBase const&>(*def);
    constants_.erase(constant.content_hash(), constant);
  }
  bool const shown_by_dumps = def && !def->has(opdef_flag_const) && !def->has(opdef_flag_replaced);
  if (shown_by_dumps) {
    deleted_.insert(opdefs_.extract(at));
  } else {
    opdefs_.erase(at);
  }
}

void Definitions::queue_deletion(OpDef& def) {
  if (def.has(opdef_flag_queued)) return;
  def.flags |= opdef_flag_queued | opdef_flag_dead;
  pending_deletions_.push_back(def.id.id);
}

void Definitions::delete_opdef_if_no_refs(OpRef id) {
  auto const at = opdefs_.find(id.id);
  if (at != opdefs_.end() && at->second.def && at->second.consumers.empty()) queue_deletion(*at->second.def);
}

GraphStatus Definitions::remove_dead_code(bool strict) {
  if (!pending_deletions_.empty()) return collect_deletable_nodes();
  bool sound = true;
  for (auto const& [id, entry] : ahead(opdefs_)) {
    if (strict && entry.def && is_stray_out(*this, *entry.def)) sound = false;
    if (entry.consumers.empty()) {
      if (!entry.def) {
        opdef_delete(id);
      } else if (!entry.def->has(opdef_flag_sink)) {
        queue_deletion(*entry.def);
      }
    } else if (!can_be_read(id, entry)) {
      sound = false;
    } else if (entry.def->output.dtype == DType::Multi) {
      check_remove_multi_output(*this, entry);
    }
  }
  if (!sound) return strict ? status::bad_id : status::error;
  if (!pending_deletions_.empty()) return collect_deletable_nodes();
  dead_code_scan = false;
  return 0;
}

// Inputs that nobody else reads follow.
GraphStatus Definitions::delete_pending(uint64_t id) {
  auto const at = opdefs_.find(id);
  if (at == opdefs_.end()) {
    log_line("tarsine/src/graph:2217:can't find node %llx", id + 0ull);
    return status::error;
  }
  for (OpRef const input : at->second.def->inputs) {
    auto const found = opdefs_.find(input.id);
    if (found == opdefs_.end()) {
      log_line("tarsine/src/graph:2236:can't find node %llx", input.id + 0ull);
      return status::error;
    }
    OpDefPtr& source = found->second;
    source.consumers.erase(id);
    if (!source.def || !source.consumers.empty()) continue;
    bool const stays = source.def->has(opdef_flag_sink) && source.def->output.dtype != DType::Multi;
    if (!stays) queue_deletion(*source.def);
  }
  graph_.op_map.erase(id);
  opdef_delete(id);
  return 0;
}

GraphStatus Definitions::collect_deletable_nodes() {
  GraphStatus status = 0;
  size_t done = 0;
  for (uint64_t const id : ahead(opdefs, pending_deletions_)) {
    status = delete_pending(id);
    ++done;
    if (failed(status)) break;
  }
  pending_deletions_.erase(pending_deletions_.begin(), pending_deletions_.begin() + done);
  return status;
}

GraphStatus Definitions::dead_code_removal_and_cse() {
  if (GraphStatus const status = remove_dead_code(false); failed(status)) return status;
  if (GraphStatus const status = order_nodes(true); failed(status)) return status;
  return common_subexpr_eliminate(true);
}
