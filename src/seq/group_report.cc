/*
 * Writes what the planner made of a graph as text files in the working directory, replacing those
 * of an earlier call. Peaks come from asking the op order what a group or run needs; traffic
 * between runs comes from intersecting the blocks of ops joined by an edge. The ops must already
 * know their run, or no edge would seem to cross between runs. The correlation dump stands apart
 * and needs only the groups and their ops.
 */
#include "src/seq/group_report.h"

#include <fstream>

#include "include/fa_alloc.h"
#include "include/graph.h"

namespace {

// Writes nothing where the file can't be opened.
class Table {
 public:
  // The classic locale keeps digits ungrouped; a separator as in 1,024 would split a number into
  // two columns. A failed open leaves the stream in a failed state, in which later writes do
  // nothing.
  template <class... T> explicit Table(char const* path, T const&... columns) : file_(path) {
    file_.imbue(std::locale::classic());
    row(columns...);
  }
  template <class... T> void row(T const&... values) {
    file_ << std::boolalpha;
    ((file_ << values << ", "), ...);
    file_ << '\n';
  }

 private:
  std::ofstream file_;
};

// The node must have its op by now: it is null while the op is still to be made.
pelk::BlockSet tcm_blocks(DPOpNode const& n, bool inputs) {
  return n.op->input_output_blocks(inputs, int(MemoryClass::TCM));
}

class Reporter {
 public:
  Reporter(DPOpGraph const& g, OpSetOrder const& order_of)
      : allocator_(*g.graph.allocator), order_of_(order_of) {}

  void write_groups(DPGraph<DPGroupNode> const& groups) const {
    Table peaks("dp_group_graph_peak_tcm_allocation.csv", "group_id", "peak_allocation", "num_ops");
    for (auto const& g : groups.nodes()) peaks.row(g->number, order_of_.need(g->members), g->members.size());
  }

  void write_runs(std::vector<GroupRun> const& runs, bool by_number) const {
    Table peaks("dp_subgraph_peak_tcm_allocation.csv", "subgraph_id", "peak_allocation", "num_ops");
    Table info("dp_subgraph_graph_info.csv", "subgraph_id", "group_id", "op_id", "op_type", "input_memory",
               "output_memory", "input_to_subgraph_mem", "output_to_subgraph_mem", "tcm_allocation",
               "spilled", "spilled_blocks_size");
    for (GroupRun const& run : runs) {
      DPOrder const ops = ops_of(run);
      // Runs count from 1 here, so index 0 becomes 1. Either way the run must hold at least one
      // op.
      uint64_t const id = by_number ? ops[0]->subgraph_index + 1 : run[0]->number;
      peaks.row(id, order_of_.need(ops), ops.size());
      for (DPGroupNode const* const g : run)
        for (DPOpNode const* const n : g->members) {
          pelk::BlockSet const in = tcm_blocks(*n, true), out = tcm_blocks(*n, false);
          // Sets, so that a block shared with several neighbours counts once in each sum.
          pelk::BlockSet from_outside, to_outside, spilled;
          bool any_spilled = false;
          for (auto const& [producer, edge] : n->predecessors)
            if (producer->subgraph_index != n->subgraph_index)
              add_common(from_outside, in, tcm_blocks(*producer, false));
          for (auto const& [reader, edge] : n->successors) {
            if (reader->subgraph_index != n->subgraph_index)
              add_common(to_outside, out, tcm_blocks(*reader, true));
            // Unlike the two sums above, this one also takes edges that stay within the run.
            if (!edge->spilled) continue;
            any_spilled = true;
            add_common(spilled, out, tcm_blocks(*reader, true));
          }
          // The values must follow the order of the column names above. new_out_bytes is in whole
          // units and covers only blocks that this op writes first, while bytes() adds up block
          // sizes without rounding, so the two needn't agree.
          info.row(id, g->number, n->number, n->type.c_str(), bytes(in), bytes(out), bytes(from_outside),
                   bytes(to_outside), n->new_out_bytes, any_spilled, bytes(spilled));
        }
    }
  }

 private:
  static void add_common(pelk::BlockSet& all, pelk::BlockSet const& a, pelk::BlockSet const& b) {
    a.each([&](void* block, auto) {
      if (b.count(block)) all.insert(block);
    });
  }
  uint64_t bytes(pelk::BlockSet const& blocks) const {
    uint64_t sum = 0;
    blocks.each([&](void* block, auto) { sum += allocator_.block_size(block); });
    return sum;
  }

  fa::FancyAllocator& allocator_;
  OpSetOrder const& order_of_;
};

}  // namespace

void write_group_reports(DPOpGraph const& g, DPGraph<DPGroupNode> const& groups,
                         std::vector<GroupRun> const& runs, OpSetOrder const& order_of, bool by_number) {
  Reporter const reporter(g, order_of);
  reporter.write_groups(groups);
  reporter.write_runs(runs, by_number);
}

void write_correlation_dump(std::vector<DPGroupNode*> const& groups) {
  std::ofstream file("correlation_debug_dumps.csv");
  file.imbue(std::locale::classic());
  for (DPGroupNode const* const g : groups) {
    // Hex stays set on a stream until it is changed, so without the switch back the indices would
    // come out in hex too. Group 26 with indices 0 and 1 gives "0x1a 0 1".
    file << "0x" << std::hex << g->number << std::dec << ' ' << g->sub_index << ' ' << g->split_index << '\n';
    for (DPOpNode const* const n : g->members) {
      file << "\t,0x" << std::hex << n->number << std::dec << ' ' << n->type.view() << '\n';
      pelk::IoCounts const counts = n->op->num_inputs_outputs();
      // Inputs come first, then outputs, each on a line of its own that is written even if there
      // are none.
      for (bool const input : {true, false}) {
        file << "\t,\t,";
        for (uint32_t i = 0; i < (input ? counts.inputs : counts.outputs); ++i) {
          Tensor const& t = *n->op->get_input_output(i, input);
          file << '[' << t.dim(0) << ' ' << t.dim(1) << ' ' << t.dim(2) << ' ' << t.dim(3) << "],";
        }
        file << '\n';
      }
    }
  }
}
