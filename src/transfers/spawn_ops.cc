// Ops that run on the vector threads. Persisted, don't change: the names of the classes.
#include "include/log.h"
#include "include/op_registry.h"
#include "include/os_drel.h"
#include "src/transfers/background_ops.h"

using pelk::RunItem;
using pelk::VectorWorkItem;

// Its run-list entry is the sending of a work item that was made before.
class SpawnOp final : public pelk::StartOp {
 public:
  using StartOp::StartOp;
  GraphStatus execute() const override {
    // The qualified call takes Executable's own version of compile even if the worker overrides
    // it, while compile() below lets the worker choose. The item is needed only for this one
    // sending, so it isn't kept in the graph.
    pelk::send_to_vector_threads(work(worker_->Executable::compile()));
    return 0;
  }
  RunItem compile() const override {
    // The run-list entry holds the address of the new element, so elements of spawn_work_items
    // must stay where they are as long as the list is in use. Each call adds another item.
    return {pelk::os_spawn_workitem, &graph().spawn_work_items.emplace_back(work(worker_->compile()))};
  }
  uint64_t get_flag_word() const override { return pelk::for_zel | pelk::move_early; }
  // The graph's DMA transfers are not for other threads.
  bool operands_fit() const override {
    return StartOp::operands_fit() && !(worker_->get_flag_word() & pelk::uses_dma);
  }

 private:
  VectorWorkItem work(RunItem const& item) const {
    // The last member is the place for the result. It is the same one that wait_for later waits
    // on, which is how a spawn and its validate find each other.
    return {item.argument, item.run, &graph(), &bundle().returned};
  }
};

namespace {

bool asks_for_yield(GraphStatus status) { return code_of(status) == status::wants_yield; }

// Waits for all of them. Returns the status of the first that failed, or else of one that asks for a yield.
GraphStatus wait_for(std::span<TensorBundle const* const> bundles) {
  PcyclePoint wait(true);
  GraphStatus result = 0;
  for (TensorBundle const* const bundle : bundles) {
    // The loop goes on after a failure, so that every bundle has been waited for when the op
    // returns. A yield gives way to a later failure, but a failure stays: a yield, then failure A,
    // then failure B gives A.
    GraphStatus const status = pelk::wait_for_background(bundle->returned);
    if (failed(status) && (result == 0 || asks_for_yield(result))) result = status;
  }
  wait.stop();
  pelk::background_wait_cycles += wait.cycles();
  return result;
}

}  // namespace

class ValidateOp final : public pelk::WaitOp {
 public:
  using WaitOp::WaitOp;
  GraphStatus execute() const override { return wait_for(std::array{&bundle()}); }
  uint64_t get_flag_word() const override { return pelk::for_zel | pelk::move_late; }
};

// Several of them in one, once memory is allocated and nobody looks at their operands any more.
class ValidateMultiOp final : public Op {
 public:
  // The cast is unchecked, so the caller must pass ValidateOps only. Just the addresses of the
  // bundles are kept, and they must outlive the validates, which make_validate_multi erases.
  ValidateMultiOp(Graph& g, uint64_t id, std::span<Op* const> validates)
      : Op(g, id), bundles_(nullptr, validates.size()) {
    for (size_t i = 0; i < validates.size(); ++i)
      bundles_[i] = &static_cast<ValidateOp const*>(validates[i])->bundle();
  }
  ValidateMultiOp(Graph& g, pelk::Deserializer& d) : Op(g, d) {
    // Reads what serialize wrote after the common part: the number of bundles, then a reference to
    // each.
    bundles_.init(&g, d.deserialize_count(1));
    for (TensorBundle const*& b : bundles_) b = pelk::read_bundle(d);
  }
  std::span<TensorBundle const* const> bundles() const { return {bundles_.data(), bundles_.size()}; }

  GraphStatus execute() const override { return wait_for(bundles()); }
  GraphStatus prepare(pelk::OpIoPtrs const&, bool) override { return 0; }
  bool is_valid() const override { return false; }
  pelk::IoCounts num_inputs_outputs() const override { return {0, 0}; }
  uint64_t get_flag_word() const override { return pelk::for_zel | pelk::move_late; }
  void serialize(pelk::Serializer& s) const override {
    serialize_common(s);
    s.serialize_uint32(bundles_.size());
    for (TensorBundle const* const b : bundles_) s.write_ref1(b);
  }

  // These need operands, and this op has none, so a call is a mistake of the caller and throws.
  GraphStatus allocate() override { bad_call(); }
  bool set_input(uint32_t, Tensor const*) override { bad_call(); }
  void enumerate_blocks(pelk::MemBlockEnumerator&, bool) const override { bad_call(); }
  Tensor const* get_input_output(uint32_t, bool) const override { bad_call(); }

 private:
  [[noreturn]] static void bad_call() {
    log_line("tarsine/src/spawn_bg_op:294:bad method call in ValidateMutiOp");
    throw std::runtime_error("bad method call in ValidateMutiOp");
  }

  pelk::cratevec<TensorBundle const*> bundles_;
};

void pelk::register_spawn_ops() {
  deserialize_op_register(typeid(SpawnOp), read_op<SpawnOp>);
  deserialize_op_register(typeid(ValidateOp), read_op<ValidateOp>);
  deserialize_op_register(typeid(ValidateMultiOp), read_op<ValidateMultiOp>);
}

// Compares the exact class, so an op of a derived class would not match. The pointer must not be
// null.
template <class O> static bool is(Op const* op) { return typeid(*op) == typeid(O); }

void Graph::make_validate_pairs() {
  std::vector<Op*> with_pairs;
  for (Op* const op : run_list) {
    if (op->get_flag_word() & pelk::uses_zel)
      pelk::run_in_background<SpawnOp, ValidateOp>(*this, *op, with_pairs);
    else
      with_pairs.push_back(op);
  }
  run_list = std::move(with_pairs);
  // Counted in the finished list and not by the flags seen above, so the number is that of the
  // SpawnOps really present.
  spawn_count = uint32_t(std::count_if(run_list.begin(), run_list.end(), is<SpawnOp>));
}

void Graph::make_validate_multi() {
  std::vector<Op*> merged;
  for (auto op = run_list.begin(); op != run_list.end();) {
    // Finds the end of the stretch of validates that begins here. If the op is no validate, the
    // stretch is empty and the op is taken over as it is. The list A, V1, V2, B, V3 becomes A, M1,
    // B, M3, where M1 has the id of V1; a single validate is replaced, too.
    auto const end = std::find_if_not(op, run_list.end(), is<ValidateOp>);
    if (op == end) {
      merged.push_back(*op++);
      continue;
    }
    uint64_t const id = (*op)->id();
    auto multi = std::make_unique<ValidateMultiOp>(*this, id, std::span(op, end));
    merged.push_back(multi.get());
    // The new op has the id of the first validate, so it can enter the map only after the old ones
    // are erased; otherwise it would be erased with them. Its constructor has read their bundles
    // by then.
    for (; op != end; ++op) op_map.erase((*op)->id());
    op_map[id] = std::move(multi);
  }
  run_list = std::move(merged);
}

std::vector<TensorBundle const*> pelk::awaited_by(Op const& op) {
  // Covers each kind of WaitOp, not just ValidateOp. Ops that wait for nothing give an empty list.
  if (auto const* const wait = dynamic_cast<WaitOp const*>(&op)) return {&wait->bundle()};
  if (!is<ValidateMultiOp>(&op)) return {};
  auto const bundles = static_cast<ValidateMultiOp const&>(op).bundles();
  return {bundles.begin(), bundles.end()};
}

std::map<uint64_t, std::vector<uint64_t>> Graph::correlate_spawns_and_validates() const {
  std::map<uint64_t, std::vector<uint64_t>> spawns;
  // The key is the waiting op and the values are the workers it waits for: a multi with id 7 over
  // workers 3 and 5 gives 7: [3, 5]. The check of the class leaves out other WaitOps, for which
  // awaited_by has an answer as well.
  for (Op const* const op : run_list)
    if (is<ValidateOp>(op) || is<ValidateMultiOp>(op))
      for (TensorBundle const* const b : pelk::awaited_by(*op)) spawns[op->id()].push_back(b->worker().id());
  return spawns;
}
