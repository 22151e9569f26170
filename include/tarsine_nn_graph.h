// A graph as its clients see it.
#pragma once
#include <string>
#include <vector>

#include "include/op.h"

// Output `output` of the client's node `node`.
struct InputDef {
  uint32_t node, output;
};

// A client's tensor, in its own buffer. A run looks at `data` and the lengths only: it converts nothing.
struct tarsine_nn_tensordef {
  uint32_t batches, height, width, depth;
  void* data;
  uint32_t data_len;        // what there is room for
  uint32_t data_valid_len;  // what it holds
  uint32_t dtype;
};

// The last run. The client brings the arrays.
struct ProfileStat {
  struct op_record {
    uint64_t op_id, cycles, unused;
  };
  struct yield_record {
    uint64_t release_cycles, wait_cycles, restore_cycles;
  };
  uint32_t n_ops;
  uint64_t counter;  // how far the selected counter went
  op_record* ops;
  uint32_t n_yields;  // all, also those that found no room
  yield_record* yields;
  uint32_t yield_capacity;
  uint64_t vtcm_acquire_usec, power_and_lock_usec;
};

class TarsineNNGraph {
 public:
  virtual ~TarsineNNGraph() = default;
  virtual uint32_t get_id() const = 0;

  virtual GraphStatus append_node(std::string const& op, uint32_t node, std::span<InputDef const> inputs,
                                  std::span<OutputDef const> outputs) = 0;
  virtual GraphStatus append_const_node(uint32_t node, OutputDef const&, void const* data, size_t bytes) = 0;
  // Whether there is an op of this full name, "k::Relu6", say. That is what runs after rewriting: the names
  // in docs/ops.md that begin with "TKA_" are not among them.
  virtual bool is_opname_registered(std::string const&) = 0;
  virtual GraphStatus fixup_axis_const_node(uint32_t axis_node, uint32_t new_node, uint32_t backfill) = 0;
  virtual GraphStatus fixup_batch_axis(uint32_t node, uint32_t batch_axis) = 0;
  virtual GraphStatus fixup_node_shape(InputDef node, uint32_t const* shape, uint32_t rank) = 0;

  // Makes a graph that runs of the nodes, once. Other graphs wait meanwhile. Every failure is printed. In the
  // order of the steps, by their names in namespace status:
  //   wrong_state, no_vtcm, no_vtcm_address   nothing was done
  //   no_order                                of the nodes as the client gave them
  //   rewriting_failed, folding_failed
  //   no_implementation                       for one of the nodes that the rules have made
  //   op_too_large, out_of_vtcm               the fast memory is too small for the graph
  //   spilling_failed, planning_failed
  //   exception                               in any step
  //   error                                   the graph needs more main memory than can be addressed
  virtual GraphStatus prepare() = 0;
  // Runs on this thread, in the caller's buffers, and tells in `outputs` how long each result is. Returns the
  // status of the first op that fails, or, printed:
  //   error               not as many buffers as the graph has inputs and outputs: none before prepare()
  //   buffer_too_small
  //   no_vtcm, wrong_state, nothing_to_run, no_power, no_matrix_unit
  //   exception           after which the graph is broken
  virtual GraphStatus execute(std::span<tarsine_nn_tensordef const> inputs,
                              std::span<tarsine_nn_tensordef> outputs) = 0;

  // Whether the graph could be read, and has not broken since: 0, unreadable, vtcm_too_small, or error for
  // all else. It doesn't tell every failure of prepare().
  virtual GraphStatus get_status() = 0;
  // The yields of the last run and, `with_ops`, its times and the cycles of each client node. An error where
  // an array is missing or there are more nodes than `capacity`.
  virtual GraphStatus get_profiles(ProfileStat*, int capacity, bool with_ops) = 0;
  virtual uint32_t get_num_inputs() = 0;
  virtual uint32_t get_num_outputs() = 0;
  // Both append to the vector.
  virtual void get_defs_for_inputs(std::vector<OutputDef>&) = 0;
  virtual void get_defs_for_outputs(std::vector<OutputDef>&) = 0;
  virtual Tensor* get_input_output_tensor(int index, bool input) = 0;  // null where there is none
};
