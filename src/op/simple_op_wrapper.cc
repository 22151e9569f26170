// The op of a graph around an op from a package.
#include "include/op_package.h"
#include "include/tensor_info.h"

namespace pelk {

namespace {

std::vector<Slot> slots_of(SimpleOpBase const& op) {
  std::vector<Slot> slots(op.num_inputs(), Slot{Role::in, &tensor_kind<Tensor>});
  for (uint8_t const code : op.output_codes())
    slots.push_back({Role::out, get_tensor_info_map().at(code).kind});
  return slots;
}

// Stored graphs know it by the type of the op inside.
class SimpleOpWrapper final : public VariadicOpBase {
 public:
  SimpleOpWrapper(OpIoPtrs const& io, std::unique_ptr<SimpleOpBase> op)
      : VariadicOpBase(io.graph, io.id), op_(std::move(op)) {
    create(io);
  }
  SimpleOpWrapper(Deserializer& d, Graph& g, std::unique_ptr<SimpleOpBase> op)
      : VariadicOpBase(g, d), op_(std::move(op)) {
    read(d);
  }

  Signature const* signature() const override { return &signature_; }
  GraphStatus execute() const noexcept override {
    try {
      return op_->execute(inputs_, outputs_);
    } catch (...) { return exception_status(); }
  }
  GraphStatus prepare(OpIoPtrs const& io, bool to_keep) override {
    if (!to_keep && op_->check(io)) return status::not_before_a_run;
    return VariadicOpBase::prepare(io, to_keep);
  }
  char const* true_name() const override { return get_type_extended().name(); }
  std::type_info const& get_type_extended() const override {
    SimpleOpBase const& op = *op_;
    return typeid(op);
  }

 private:
  std::unique_ptr<SimpleOpBase> const op_;
  std::vector<Slot> const slots_ = slots_of(*op_);
  Signature const signature_ = {slots_};
};

}  // namespace

OpPtr make_simple_op(OpIoPtrs const& io, SimpleOpFactory make) {
  std::unique_ptr<SimpleOpBase> op = make();
  std::vector<Slot> const slots = slots_of(*op);
  if (!Signature{slots}.accepts(io) || !op->suits(io)) return {};
  return std::make_unique<SimpleOpWrapper>(io, std::move(op));
}

OpPtr deserialize_simple_op_wrapper(Deserializer& d, Graph& g, std::unique_ptr<SimpleOpBase> op) {
  return OpPtr(graph_crate(g).emplace<SimpleOpWrapper>(d, g, std::move(op)), DeleterWithDisable<Op>(true));
}

}  // namespace pelk
