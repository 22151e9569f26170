// The executable list: what a run calls, step by step.
#include <algorithm>
#include <optional>

#include "include/graph.h"
#include "include/nndebug.h"
#include "include/tensor_access.h"
#include "src/transfers/background_ops.h"

namespace {

using pelk::RunState;

int run_start(void const*, Graph* g) {
  g->run.flags.fetch_and(~RunState::finished);
  return 0;
}

int run_end(void const*, Graph* g) {
  g->run.resume = 0;
  g->run.flags.fetch_or(RunState::finished);
  return 0;
}

int never_reached(void const*, Graph*) { return status::error; }

int clear_results(void const*, Graph* g) {
  for (TensorPtr const& t : g->output_tensors)
    if (t && t->raw_data()) clear(*t);
  return 0;
}

// A part of a graph output: `size` elements from `start` on.
struct Piece {
  uint32_t output;
  coords start, size;
};

// What a step puts into a graph output. Such an op has no output of its own, and its last operands are
// shapes: the extents of the part and its start, as far as it has them, and the selector.
std::optional<Piece> written_by(Op const& step) {
  auto const* const start = dynamic_cast<pelk::StartOp const*>(&step);
  Op const& op = start ? start->bundle().worker() : step;
  auto const [inputs, outputs] = op.num_inputs_outputs();
  if (outputs > 0 || inputs < 2) return {};
  Piece piece = {~0u, {}, view_of(*op.get_input_output(0, true)).size};
  uint32_t left = inputs;
  auto const take_shape = [&](coords& to) {
    auto const* const shape = dynamic_cast<TensorShape<4> const*>(op.get_input_output(left - 1, true));
    if (shape) to = shape->dims, --left;
    return shape != nullptr;
  };
  coords selector;
  if (!take_shape(selector)) return {};
  piece.output = selector[3];
  if (take_shape(piece.start)) take_shape(piece.size);
  piece.start[3] = 0;
  return piece;
}

// Whether a run that succeeds has written every element of the results: no two pieces share one, and together
// they have as many. A stored graph may come from anybody.
bool fills_results(Graph const& g) {
  constexpr size_t most_pieces = 4096;  // that are compared with each other
  std::vector<std::vector<Piece>> pieces(g.output_tensors.size());
  for (Op const* const op : g.run_list)
    if (auto const piece = written_by(*op); piece && piece->output < pieces.size())
      pieces[piece->output].push_back(*piece);
  auto const overlap = [](Piece const& a, Piece const& b) {
    for (int i = 0; i < 4; ++i)
      if (uint64_t(a.start[i]) + a.size[i] <= b.start[i] || uint64_t(b.start[i]) + b.size[i] <= a.start[i])
        return false;
    return true;
  };
  for (size_t i = 0; i < pieces.size(); ++i) {
    if (!g.output_tensors[i]) continue;
    values const all = *g.output_tensors[i];
    uint64_t missing = count(all.at);
    if (pieces[i].size() > most_pieces) return false;
    for (auto a = pieces[i].begin(); a != pieces[i].end(); ++a) {
      if (!contains(all, a->start, a->size)) return false;
      if (std::any_of(a + 1, pieces[i].end(), [&](Piece const& b) { return overlap(*a, b); })) return false;
      missing -= kernels::count(a->size);
    }
    if (missing != 0) return false;
  }
  return true;
}

}  // namespace

GraphStatus Graph::compile() {
  executable.clear();
  entry_ops_.clear();
  spawn_work_items.clear();
  traced_ops_.clear();
  auto const add = [this](pelk::RunItem const& item, Op* op = nullptr) {
    executable.push_back(item);
    entry_ops_.push_back(op);
  };
  add({run_start, this});
  pelk::read_weights_in_place(run_list);
  if (!fills_results(*this)) add({clear_results, this});
  for (Op* const op : run_list) {
    pelk::RunItem const item = op->compile();
    if (item.run == pelk::Executable::no_op_function) continue;
    add(item, op);
    if (options.op_debug) add({nndebug_dump_op_outputs, op});
  }
  add({run_end, this});
  add({never_reached, nullptr});
  run.entries = executable.data();
  last_run_.yields.reserve(executable.size());  // each comes behind another step

  constexpr size_t records_per_op = 4;  // its step, its work in the background, its dump, and the graph's own
  trace_buffer.resize(records_per_op * run_list.size());
  trace.next = trace_buffer.data();
  trace.end = trace_buffer.data() + trace_buffer.size();
  return 0;
}
