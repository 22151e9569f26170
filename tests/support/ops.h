// Ops by their registered names, made and run as the graph does it:
//
//   test::Ops t;
//   auto& in = t.make<cls::PlainFloat>({1, 5, 9, 33});
//   OpPtr const floor = t.make_op("Floor", {&in}, {t.like(in)});
//   ASSERT_EQ(t.run(*floor), 0);
//   test::expect_values(*floor->get_input_output(0, false), [&](coords c) { return std::floor(value(in, c));
//   });
#pragma once
#include "include/fa_alloc.h"
#include "include/op_registry.h"
#include "tests/support/tensors.h"

namespace test {

class Ops : public Tensors {
 public:
  Ops() { graph.allocator->set_mode(pelk::Allocator::DirectDDR); }

  static OutputDef like(Tensor const& t) { return t.gen_output_def(); }

  // The op that preparation would choose; empty where no implementation takes the operands, or it fails.
  OpPtr make_op(std::string const& name, std::vector<Tensor const*> in, std::vector<OutputDef> const& out) {
    std::vector<OutputDef const*> defs;
    for (OutputDef const& d : out) defs.push_back(&d);
    pelk::OpIoPtrs const io(graph, next_id_++, std::move(in), std::move(defs));
    OpPtr made = pelk::op_factory_generate(io, pelk::make_opname(name));
    if (made && failed(made->prepare(io, true))) made.reset();
    return made;
  }

  GraphStatus run(Op const& op) {
    pelk::RunItem const item = op.compile();
    return item.run(item.argument, &graph);
  }

 private:
  uint64_t next_id_ = 1;
};

}  // namespace test
