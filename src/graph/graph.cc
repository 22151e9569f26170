/*
 * Builds and tears down a graph, and answers questions about it: its state, its input and output
 * tensors, its profile. The profile comes from the trace records that the last run left between
 * trace_buffer and trace.next: get_profiles has locate_op turn the address in each into an op, and
 * sums the cycles by op. It holds the graph's lock and the execution mutex meanwhile, so no run
 * writes to these records.
 */
#include "include/graph.h"

#include <mutex>

#include "include/fa_alloc.h"
#include "include/log.h"
#include "include/nndebug.h"
#include "src/transfers/background_ops.h"

// This base is constructed before the members of Graph itself, so g may be referred to here, but
// those members not yet read.
GraphResources::GraphResources(Graph& g)
    : allocator(new fa::FancyAllocator(pelk::Allocator::Plan, g)), vtcm(g) {}
GraphResources::~GraphResources() = default;

Graph::Graph(uint32_t id) : GraphResources(*this), Definitions(*this), id_(id) {
  run.trace = &trace;
  nn_os_init_perf_hysteresis(options.perf_hysteresis);
}

Graph::~Graph() {
  // Transfers still under way may use the graph's memory, so they end before any of it is given
  // back.
  dma.wait_all();
  os_deinit(power_client());
  nn_os_deinit_perf_hysteresis();
  vtcm_release_with_ddr_cache(vtcm);
}

pelk::Crate& pelk::graph_crate(Graph& g) { return g.crate; }

GraphStatus Graph::get_status() {
  switch (state_) {
    case construction:
    case preparing:
    case prepared:
      return 0;
    case vtcm_too_small:
      return status::vtcm_too_small;
    case unreadable:
      return status::unreadable;
    default:
      return status::error;
  }
}

Tensor* Graph::get_input_output_tensor(int index, bool input) {
  auto const& all = input ? input_tensors : output_tensors;
  // Null for an index out of range, and also for an entry that holds no tensor.
  return index < 0 || size_t(index) >= all.size() ? nullptr : all[index].get();
}

static void append_defs(std::vector<OutputDef>& to, std::vector<TensorPtr> const& tensors) {
  to.reserve(to.size() + tensors.size());
  for (TensorPtr const& t : tensors)
    if (t) to.push_back(t->gen_output_def());
}
void Graph::get_defs_for_inputs(std::vector<OutputDef>& to) { append_defs(to, input_tensors); }
void Graph::get_defs_for_outputs(std::vector<OutputDef>& to) { append_defs(to, output_tensors); }

int Graph::request_yield_callback(unsigned, void* graph) {
  if (graph) static_cast<Graph*>(graph)->request_yield();
  return 0;
}

Op const* Graph::locate_op(void const* p) {
  auto const* const entry = static_cast<pelk::RunItem const*>(p);
  // The function objects order unrelated pointers too, which the built-in operators need not do,
  // and p may lie outside the list.
  if (std::greater_equal()(entry, executable.data()) &&
      std::less()(entry, executable.data() + executable.size()))
    return entry_ops_[entry - executable.data()];
  // Filled at the first address outside the list and then kept, so whoever changes run_list must
  // empty it.
  if (traced_ops_.size() == 0)
    for (Op const* const op : run_list) {
      traced_ops_[op] = op;
      auto const* const start = dynamic_cast<pelk::StartOp const*>(op);
      if (!start) continue;
      Op const* const worker = &start->bundle().worker();
      traced_ops_[worker] = worker;
      traced_ops_[&start->bundle().returned] = worker;  // stands for its work on a vector thread
    }
  auto const* const known = traced_ops_.find(p);
  return known ? known->value : nullptr;
}

uint64_t Graph::perfinfo() const {
  switch (perf_counter) {
    case 0:
    case 2:  // these three count packets, of which this machine runs one in each cycle
    case 5:
    case 6:
      return drel_cycle_counter();
    case 1:
      return pelk::dma_wait_cycles;
    case 9:
      return pelk::background_wait_cycles;
    default:
      // Widened first, since a 32-bit value cannot be shifted by 32.
      return drel_pmu_get(0) | uint64_t(drel_pmu_get(1)) << 32;
  }
}

GraphStatus Graph::get_profiles(ProfileStat* stat, int capacity, bool with_ops) {
  if (!stat || !stat->ops || !stat->yields) {
    log_line("tarsine/src/graph:3616:Profile Stats wasn't allocated correctly, aborting profiling");
    return status::error;
  }
  // The same order as in execute, whose run takes the execution mutex while busy is held. The
  // other way round, two callers could wait for each other.
  std::lock_guard const one_user(busy);  // a run that yields has not ended
  std::lock_guard const no_run(pelk::execution_mutex());
  if (with_ops) {
    stat->counter = last_run_.counter;
    // By the low word of the op's id. What runs on a vector thread has records of its own: to start it and to
    // wait for it is no work, and may take as long as the work itself.
    std::map<uint32_t, uint64_t> cycles;
    // The cast keeps the low 32 bits of the difference, so a wrap between start and end does no
    // harm: from 0xFFFFFFF0 to 0x10 gives 32.
    for (pelk::TraceRecord const* r = trace_buffer.data(); r != trace.next; ++r)
      if (Op const* const op = locate_op(r->entry); op && !(op->get_flag_word() & pelk::for_zel))
        cycles[uint32_t(op->id())] += uint32_t(r->end - r->start);
    if (capacity < 0 || cycles.size() > size_t(capacity)) {
      log_line("tarsine/src/graph:3689:Incorrect number of op stats were find, more than allocated: %d\n\n",
               capacity);
      return status::error;
    }
    stat->n_ops = cycles.size();
    ProfileStat::op_record* to = stat->ops;
    for (auto const& [id, sum] : cycles) *to++ = {id, sum, 0};
    stat->vtcm_acquire_usec = last_run_.vtcm_acquire_usec;
    stat->power_and_lock_usec = last_run_.power_and_lock_usec;
  }
  // The full count, though at most yield_capacity are copied: with 5 yields and room for 3,
  // n_yields is 5.
  stat->n_yields = last_run_.yields.size();
  std::copy_n(last_run_.yields.begin(), std::min(stat->n_yields, stat->yield_capacity), stat->yields);
  return 0;
}
