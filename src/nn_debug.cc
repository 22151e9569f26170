#include <cinttypes>

#include "include/graph.h"
#include "include/nndebug.h"
#include "src/dump.h"

// Two files: what the output is, as a Python dictionary, and its elements as real numbers. Nothing where they
// can't be opened.
static void dump_output(std::string const& directory, Op const& op, uint32_t index) {
  auto const open = [&](char const* kind, char const* type) {
    char name[64];
    std::snprintf(name, sizeof name, "/%s_%016" PRIx64 "_%02u.%s", kind, op.id(), index, type);
    return pelk::File(std::fopen((directory + name).c_str(), "w"));
  };
  pelk::File const about = open("meta", "py");
  pelk::File const data = about ? open("data", "raw") : pelk::File();
  if (!data) return;
  Tensor const& t = *op.get_input_output(index, false);
  coords const size = {t.dim(0), t.dim(1), t.dim(2), t.dim(3)};
  std::fprintf(about.get(), "{\t'id':0x%016" PRIx64 ", 'out_idx':%u,\n\t'dims':[%u,%u,%u,%u],\n}\n", op.id(),
               index, size[0], size[1], size[2], size[3]);
  kernels::each_coords(size, [&](coords c) {
    float const x = t.interface()->read_float(t.element_addr(c.data()));
    std::fwrite(&x, sizeof x, 1, data.get());
  });
}

int nndebug_dump_op_outputs(void const* p, Graph* graph) {
  Op const& op = *static_cast<Op const*>(p);
  std::string const& directory = graph->options.op_debug_dumpdir;
  for (uint32_t i = 0; !directory.empty() && i < op.num_inputs_outputs().outputs; ++i)
    dump_output(directory, op, i);
  return 0;
}
