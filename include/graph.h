// A network, from its first node to its last run.
//
// A graph is built of op definitions, which preparation rewrites, turns into ops and orders; or it is read
// with its ops. Then it runs; threads take turns. Else one at a time uses a graph, but for request_yield().
#pragma once
#include <cstdlib>
#include <deque>
#include <map>
#include <tuple>

#include "include/content_table.h"
#include "include/definitions.h"
#include "include/dma.h"
#include "include/graph_options.h"
#include "include/tarsine_nn_graph.h"
#include "include/vtcm.h"

namespace fa {
class FancyAllocator;
}
class NnDebugDumper;
namespace pelk {
struct SpillFillRequest;
struct SpillFillPair;
}  // namespace pelk

// What all parts of a graph share, and what outlives them. Later members are destroyed first.
struct GraphResources {
  explicit GraphResources(Graph&);
  GraphResources(GraphResources const&) = delete;
  ~GraphResources();

  GraphOptions options;
  struct Free {
    void operator()(void* p) const { std::free(p); }
  };
  pelk::minObj::hashmap<void*, std::unique_ptr<void, Free>, true> tracked_allocations;  // by aligned address
  std::unique_ptr<fa::FancyAllocator> allocator;
  mutable pelk::DMA_Manager dma;  // a transfer changes nothing of the graph
  VtcmData vtcm;
  pelk::Crate crate;
  // Shapes and interfaces that equal tensors share. They lie in the crate.
  template <uint32_t N> using Shapes = pelk::ContentTable<Shape<N> const>;
  std::tuple<Shapes<1>, Shapes<2>, Shapes<3>, Shapes<4>> shapes;
  pelk::ContentTable<Interface const> interfaces;
};

class Graph final : public TarsineNNGraph, public GraphResources, public Definitions {
 public:
  enum State : uint32_t {
    unprepared = 0,  // its preparation failed early
    construction = 1,
    preparing = 2,
    prepared = 3,
    retry = 4,  // the second half of preparation may still succeed with other parameters
    broken = 5,
    vtcm_too_small = 6,
    unreadable = 9
  };

  explicit Graph(uint32_t id);
  // Reads a prepared graph, and state() tells how that went; or the definitions of one that still has to be
  // prepared, and throws where they cannot be read.
  Graph(uint32_t id, pelk::Deserializer&, bool prepared);
  ~Graph() override;

  // First use of the process: builds the rewrite rules. Under the registry's lock.
  static void init_once();

  // ---- Preparation of the definitions, where it runs ops or rules

  // Replaces the nodes of a valid ordering that read only constants by their results. A node for which no op
  // can be made ends the pass, unless that is `tolerant`. Returns a status, perhaps with `something_folded`.
  static constexpr int something_folded = 0x100;
  int const_prop(bool tolerant);
  // The same, and then dead_code_removal_and_cse() where it is worth while.
  int const_prop_and_cse(bool tolerant);
  GraphStatus run_optimize_passes();

  // ---- Ops

  // What the client's nodes were, for messages: rewriting forgets it.
  std::map<uint32_t, pelk::string_tag_t> client_ops;

  IdMap<OpPtr> op_map;          // all, by node id
  std::vector<Op*> run_list;    // in the order in which they run
  std::vector<Op*> first_list;  // of a graph that was read: those that do not run
  std::vector<TensorPtr> input_tensors, output_tensors;
  uint32_t spawn_count = 0;

  using Failures = std::map<uint64_t, GraphStatus>;
  // Makes the op of a definition, after those that it reads, and enters them into op_map. nothing_to_do for
  // a "$Out" node, which gets none. A node in `failures` fails all that read it, and those that fail are
  // entered there.
  GraphStatus prepare_op(OpRef, bool to_keep, Failures* failures = nullptr);
  Tensor const* get_tensor(OpRef, uint32_t output) const;  // of a node's op; null where there is none
  // One for each output of the input node and each input of the output node; empty where no tensor is
  // described so.
  GraphStatus allocate_io_tensors();

  // ---- Preparation, in parts of its own

  GraphStatus prepare() override;
  // The ids of all ops that aren't constant, in an order in which little fast memory is live at once. The
  // scheduler numbers nodes of its own from next_id on.
  GraphStatus schedule_for_alloc(IdMap<OpPtr> const&, std::vector<uint64_t>& order, uint64_t& next_id);
  GraphStatus check_op_tcm_size();
  GraphStatus insert_spill_fill();
  // Only makes the ops: they are in no run list yet, and nobody reads what is filled. Throws where a tensor
  // cannot be copied.
  pelk::SpillFillPair make_spill_fill_pair(pelk::SpillFillRequest const&);
  // Gives blocks of some tensors other places, behind the op at `position` of the run list.
  GraphStatus insert_tcm_move_op(uint64_t id_hint, std::span<Tensor const* const>, pelk::BlockSet const&,
                                 size_t position);
  void make_dma_sync_pairs();
  void make_validate_pairs();
  void make_validate_multi();
  std::map<uint64_t, std::vector<uint64_t>> correlate_spawns_and_validates() const;
  // Reorders the run list, as far as the plan of the fast memory allows, so that ops wait less for others.
  void schedule_for_perf();
  // Puts ops without work, which are not in the list, just before the first op that reads them: as dummies,
  // which hold only their outputs. Those that nobody reads are destroyed. Returns 0.
  GraphStatus process_null_ops_to_dummy(std::vector<Op*>& run_list, std::vector<Op*>& null_ops);
  GraphStatus allocate_for_reschedule();  // places in the fast memory, by options.allocator_version
  GraphStatus allocate_physical();        // places in main memory, and addresses for all tensors

  struct PhaseRecord {
    char const* name;
    TimePoint time;
  };
  std::vector<PhaseRecord> phases;        // when options.collect_timing is set
  std::unique_ptr<NnDebugDumper> dumper;  // when options.nn_debug_graphs is set

  // ---- Running

  GraphStatus compile();  // makes the executable list of the run list; 0
  GraphStatus execute(std::span<tarsine_nn_tensordef const> inputs,
                      std::span<tarsine_nn_tensordef> outputs) override;
  GraphStatus do_execute();  // one run on the buffers that are bound; exceptions pass
  // From any thread: after its current step, the run offers its fast memory to whoever waits for it.
  void request_yield() { run.flags.fetch_or(pelk::RunState::yield_requested); }
  static int request_yield_callback(unsigned, void* graph);
  uint64_t perfinfo() const;                                 // the counter that perf_counter selects
  uint64_t last_count() const { return last_run_.counter; }  // how far it went in the last run
  // The op behind an address in a trace record, which may be its own; null for an address that none of the
  // run list has. The caller holds `busy`.
  Op const* locate_op(void const*);
  bool is_spill_fill_compression_enabled() const { return aperture_open; }

  pelk::RunState run;
  std::vector<pelk::RunItem> executable;
  std::deque<pelk::VectorWorkItem> spawn_work_items;  // the executable list holds their addresses
  std::vector<pelk::TraceRecord> trace_buffer;        // of the last run, up to trace.next
  pelk::OpTrace trace;
  uint32_t perf_counter = 0;  // what perfinfo() reads
  bool aperture_open = false;
  // Held while the graph is prepared, runs (also through its yields), is written or is asked about its last
  // run. Taken before execution_mutex().
  nn_mutex busy;

  // ---- Clients

  uint32_t get_id() const override { return id_; }
  void* power_client() { return this; }  // under which the graph votes for power
  State state() const { return state_; }
  void set_state(State s) { state_ = s; }
  GraphStatus get_status() override;
  GraphStatus append_node(std::string const& op, uint32_t node, std::span<InputDef const> inputs,
                          std::span<OutputDef const> outputs) override;
  GraphStatus append_const_node(uint32_t node, OutputDef const&, void const* data, size_t bytes) override;
  bool is_opname_registered(std::string const&) override;
  GraphStatus fixup_axis_const_node(uint32_t axis_node, uint32_t new_node, uint32_t backfill) override;
  GraphStatus fixup_batch_axis(uint32_t node, uint32_t batch_axis) override;
  GraphStatus fixup_node_shape(InputDef node, uint32_t const* shape, uint32_t rank) override;
  GraphStatus get_profiles(ProfileStat*, int capacity, bool with_ops) override;
  uint32_t get_num_inputs() override { return input_tensors.size(); }
  uint32_t get_num_outputs() override { return output_tensors.size(); }
  void get_defs_for_inputs(std::vector<OutputDef>&) override;
  void get_defs_for_outputs(std::vector<OutputDef>&) override;
  Tensor* get_input_output_tensor(int index, bool input) override;

  // ---- Stored forms

  // Writes a prepared graph, whose inputs and outputs are then no longer bound. The caller holds `busy`.
  // Returns the bytes written, or 0 with an error text.
  size_t serialize(pelk::Serializer&);
  // The same into memory; takes `busy` itself. Throws std::runtime_error where the graph cannot be stored.
  std::vector<std::byte> stored();
  void serialize_opdefs(pelk::Serializer&) const;

 private:
  void create_optimized_graph(pelk::Deserializer&);
  void read_ops(pelk::Deserializer&);
  void create_from_opdefs(pelk::Deserializer&);
  GraphStatus do_append_node(std::string const&, uint32_t, std::span<InputDef const>,
                             std::span<OutputDef const>);
  GraphStatus do_append_const_node(uint32_t, OutputDef const&, void const*, size_t);

  class Execution;  // one run, and what it holds

  uint32_t const id_;
  State state_ = construction;
  struct {
    uint64_t counter = 0, vtcm_acquire_usec = 0, power_and_lock_usec = 0;
    std::vector<ProfileStat::yield_record> yields;
  } last_run_;
  std::vector<Op*> entry_ops_;  // for each entry of the executable list, null for the graph's own
  // By the other addresses that a trace record may hold. Filled when locate_op() first needs it.
  pelk::minObj::hashmap<void const*, Op const*, false> traced_ops_;
};

// The fast memory that a stored, prepared graph needs, in MB, and the version of its writer.
std::pair<uint32_t, std::string> pickle_header_info(void const* buffer, size_t bytes);

namespace pelk {
inline bool tensor_wide_crouton_disabled(Graph const& g) {
  return g.options.disable_wide_croutons.value_or(true);
}
inline bool tensor_tall_crouton_disabled(Graph const& g) {
  return g.options.disable_tall_croutons.value_or(false);
}

// One graph runs or is prepared at a time.
nn_mutex& execution_mutex();
}  // namespace pelk
