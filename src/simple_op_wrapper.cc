/*
 * Lets ops with a plain execute function run as ordinary ops of a graph, by wrapping each in an
 * object that derives its signature from the op's count of inputs and its output codes. Such an op
 * is either made from operands, after its signature and its own test accept them, or read from a
 * stored graph. Ops of a package are collected under the package's name first and reach the
 * registry when that package is registered.
 */
#include <map>

#include "include/log.h"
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
    // Not done by the base constructor, because signature() gives out a member of this class that
    // doesn't exist until the initialisers have run.
    create(io);
  }
  SimpleOpWrapper(Deserializer& d, Graph& g, std::unique_ptr<SimpleOpBase> op)
      : VariadicOpBase(g, d), op_(std::move(op)) {
    read(d);
  }

  Signature const* signature() const override { return &signature_; }
  GraphStatus execute() const noexcept override {
    try {
      // The function is noexcept, so an exception that got out would end the process; it becomes
      // status 99 instead.
      return op_->execute(inputs_, outputs_);
    } catch (...) { return 99; }
  }
  GraphStatus prepare(OpIoPtrs const& io, bool to_keep) override {
    // The op's own check is skipped for `to_keep`. Any result of it but zero is reported as 5.
    return !to_keep && op_->check(io) ? 5 : VariadicOpBase::prepare(io, to_keep);
  }
  char const* true_name() const override { return get_type_extended().name(); }
  std::type_info const& get_type_extended() const override {
    SimpleOpBase const& op = *op_;
    return typeid(op);
  }

 private:
  // The order of these three members matters: each is initialised from the one before it.
  std::unique_ptr<SimpleOpBase> const op_;
  std::vector<Slot> const slots_ = slots_of(*op_);
  Signature const signature_ = {slots_};
};

// Ops by package, until it is registered.
using PackageOps = std::map<std::string, std::vector<std::pair<std::string, op_reg_parms>>, std::less<>>;
PackageOps& waiting_ops() {
  static PackageOps& all = *new PackageOps;
  return all;
}

}  // namespace

OpPtr make_simple_op(OpIoPtrs const& io, SimpleOpFactory make) {
  std::unique_ptr<SimpleOpBase> op = make();
  std::vector<Slot> const slots = slots_of(*op);
  // An empty result means that the op doesn't take these operands.
  if (!Signature{slots}.accepts(io) || !op->suits(io)) return {};
  return std::make_unique<SimpleOpWrapper>(io, std::move(op));
}

OpPtr deserialize_simple_op_wrapper(Deserializer& d, Graph& g, std::unique_ptr<SimpleOpBase> op) {
  // Unlike in make_simple_op, the object lies in the graph's crate, so the pointer needs its own
  // deleter.
  return OpPtr(graph_crate(g).emplace<SimpleOpWrapper>(d, g, std::move(op)), DeleterWithDisable<Op>(true));
}

void add_package_op(std::string_view package, std::string_view full_name, op_reg_parms const& r) {
  waiting_ops()[std::string(package)].emplace_back(full_name, r);
}

void register_package_ops(std::string_view package) {
  register_op_package(package);
  auto const ops = waiting_ops().find(package);
  if (ops == waiting_ops().end()) return;
  for (auto const& [name, r] : ops->second) {
    if (package_of_op_name(name) == package)
      register_op(string_tag_t::map_str(name), r);
    else
      log_line(
          "tarsine/src/op_package_ops_opts_registration:27:Invalid op definition %s for package %s. "
          "Skipping this op registration.\n",
          name.c_str(), std::string(package).c_str());
  }
  // Destroys the collected names and parameters, so a second call doesn't register them again. Ops
  // added later wait for another call.
  waiting_ops().erase(ops);
}

}  // namespace pelk
