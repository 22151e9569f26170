// Debug dumps of graphs and tensors, for tools to read. Persisted, don't change. None of them fails the
// graph.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <set>
#include <string>
#include <vector>

class Graph;
class PcyclePoint;
class Tensor;
struct OpDefPtr;
template <class> class IdMap;

// What a graph with options.nn_debug_graphs has looked like while it was prepared.
class NnDebugDumper {
 public:
  // "#12,34": of folded ops, only the outputs of those with these ids are saved. Any other text selects all,
  // and so does one without an id.
  explicit NnDebugDumper(std::string const& selection = "#");
  bool nndebug_is_excluded(uint64_t op_id) const { return !selected_.empty() && !selected_.contains(op_id); }

  // Remembers the definitions as they are now.
  void nndebug_capture_phase(IdMap<OpDefPtr> const&);
  // Captures the last phase, and writes all of them and the prepared graph to "serialized_nndebug_graphs.bin"
  // in the current directory. 0, or -1 with a message.
  int nndebug_save_all_graphs(Graph&);
  // Writes an output of an op that was folded and isn't excluded, as far as these directories exist: what it
  // is to "tensor_info/<op id>_<index>", and its elements to "tensor_data/<op id>_<index>_flat". 0, or -1
  // with a message.
  int nndebug_save_tensor_info_any(uint64_t op_id, int index, Tensor const&, PcyclePoint const& run);

 private:
  std::set<uint64_t> selected_;  // empty: all
  uint32_t tensors_seen_ = 0;
  std::vector<std::vector<std::byte>> phases_;
};

// Whether the graph that runs has options.op_debug set: one runs at a time. For messages of ops that would be
// too many for anybody else.
inline std::atomic<bool> nndebug_is_on = false;

// A step of the run list behind every op, where options.op_debug is set: writes the op's outputs to files in
// options.op_debug_dumpdir. Always 0.
int nndebug_dump_op_outputs(void const* op, Graph*);
