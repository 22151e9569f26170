// Ops by their registered names, made and run as the graph does it:
//
//   test::Ops t;
//   auto& in = t.make<cls::PlainFloat>({1, 5, 9, 33});
//   OpPtr const floor = t.make_op("Floor", {&in}, {t.like(in)});
//   ASSERT_EQ(t.run(*floor), 0);
//   test::expect_values(t.result(*floor), [&](coords c) { return std::floor(value(in, c)); });
//
// A test of every implementation of a name goes through `rows("Floor")`, and asks each row for its classes.
#pragma once
#include "include/fa_alloc.h"
#include "include/op_registry.h"
#include "tests/support/descriptions.h"
#include "tests/support/tensors.h"

namespace test {

using Row = pelk::op_reg_parms;
inline std::span<Row const> rows(std::string_view name) {
  return pelk::registered_ops(pelk::make_opname(name));
}
inline pelk::TensorKind const& input_kind(Row const& r, uint32_t i = 0) {
  return *r.signature->kind(i, true);
}
// ... or this one, for a row that takes any.
inline pelk::TensorKind const& input_kind(Row const& r, uint32_t i, pelk::TensorKind const& otherwise) {
  return input_kind(r, i).def ? input_kind(r, i) : otherwise;
}
inline pelk::TensorKind const& output_kind(Row const& r) { return *r.signature->kind(0, false); }

// The bits of an element.
inline uint32_t bits_at(Tensor const& t, coords c) {
  uint32_t bits = 0;
  std::memcpy(&bits, view_of(t).at<void>(c), view_of(t).order.bytes);
  return bits;
}

// Every element of `out` has the low bits of plain(c).
template <class F> void expect_bits(Tensor const& out, F plain) {
  kernels::view const v = view_of(out);
  ASSERT_FALSE(empty(v));
  uint32_t const mask = ~0u >> (32 - 8 * v.order.bytes);
  each_coords(v.size, [&](coords c) {
    if (testing::Test::HasFailure()) return;
    ASSERT_EQ(bits_at(out, c), uint32_t(plain(c)) & mask) << "at " << testing::PrintToString(c);
  });
}

class Ops : public Tensors, public Descriptions {
 public:
  Ops() { graph.allocator->set_mode(pelk::Allocator::DirectDDR); }

  static OutputDef like(Tensor const& t) { return t.gen_output_def(); }

  // Operands as rules make them.
  Tensor const* shape(coords extents) { return keep(std::make_unique<TensorShape<4>>(extents)); }
  Tensor const* scalar(float x) { return keep(std::make_unique<TensorSclrDT<DType::Float32>>(x)); }
  Tensor const* integer(int32_t x) { return keep(std::make_unique<TensorSclrDT<DType::Int32>>(x)); }

  // One more graph input or output, with random elements.
  Tensor& add_input(OutputDef const& d) { return add_flat(graph.input_tensors, d); }
  Tensor& add_output(OutputDef const& d) { return add_flat(graph.output_tensors, d); }

  // The op that preparation would choose; empty where no implementation takes the operands, or it fails.
  OpPtr make_op(std::string const& name, std::vector<Tensor const*> in, std::vector<OutputDef> const& out) {
    pelk::OpIoPtrs const io = operands(std::move(in), out);
    return prepared(pelk::op_factory_generate(io, pelk::make_opname(name)), io);
  }
  // The same of one implementation, whatever it costs.
  OpPtr make_op(Row const& row, std::vector<Tensor const*> in, std::vector<OutputDef> const& out) {
    pelk::OpIoPtrs const io = operands(std::move(in), out);
    return prepared(row.factory(io, row.simple), io);
  }

  // Returns when its transfers are done too.
  GraphStatus run(Op const& op) {
    pelk::RunItem const item = op.compile();
    uint32_t const transfers = graph.dma.next_id();
    GraphStatus const status = item.run(item.argument, &graph);
    if (graph.dma.next_id() != transfers) {
      EXPECT_TRUE(op.get_flag_word() & pelk::uses_dma) << "or nobody waits for its transfers";
    }
    graph.dma.wait_all();
    return status;
  }
  static Tensor const& result(Op const& op) { return *op.get_input_output(0, false); }

 private:
  pelk::OpIoPtrs operands(std::vector<Tensor const*> in, std::vector<OutputDef> const& out) {
    std::vector<OutputDef const*> defs;
    for (OutputDef const& d : out) defs.push_back(&d);
    return {graph, next_id_++, std::move(in), std::move(defs)};
  }
  static OpPtr prepared(OpPtr op, pelk::OpIoPtrs const& io) {
    if (op && failed(op->prepare(io, true))) op.reset();
    return op;
  }
  Tensor const* keep(std::unique_ptr<Tensor> t) { return constants_.emplace_back(std::move(t)).get(); }
  Tensor& add_flat(std::vector<TensorPtr>& list, OutputDef const& d) {
    Tensor& t = *list.emplace_back(pelk::tensor_kind<Tensor>.make(d, graph));
    t.allocate_func(memory);
    fill_randomly(static_cast<LayoutTensor&>(t));
    return t;
  }

  std::vector<std::unique_ptr<Tensor>> constants_;
  uint64_t next_id_ = 1;
};

}  // namespace test
