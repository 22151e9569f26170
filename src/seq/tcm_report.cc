#include "src/seq/tcm_report.h"

#include <fstream>
#include <unordered_map>

#include "include/fa_alloc.h"
#include "include/graph.h"

LargestOp check_single_op_tcm(DPOpGraph const& g) {
  LargestOp largest = {nullptr, 0};
  for (auto const& n : g.nodes()) {
    pelk::BlockSet blocks = n->op->input_output_blocks(true, int(MemoryClass::TCM));
    n->op->input_output_blocks(false, int(MemoryClass::TCM)).each([&](void* id, auto) { blocks.insert(id); });
    uint64_t need = 0;
    blocks.each([&](void* id, auto) { need += g.graph.allocator->block_size(id); });
    if (!largest.node || need > largest.bytes) largest = {n.get(), need};
  }
  return largest;
}

uint32_t write_tcm_usage_csv(DPOrder const& order, char const* path) {
  std::ofstream file;
  if (path) file.open(path);
  file.imbue(std::locale::classic());
  file << "node,phase,tcm_usage\n";
  std::unordered_map<DPOpNode const*, size_t> readers;  // still to come
  for (DPOpNode const* const n : order) readers[n] = n->successors.size();
  uint64_t in_use = 0, most = 0;
  for (DPOpNode const* const n : order) {
    auto const note = [&](char const* phase) {
      file << n->type.view() << ',' << phase << ',' << in_use << '\n';
    };
    note("deallocate_start");
    in_use += n->new_out_bytes;
    most = std::max(most, in_use);
    note("allocate");
    for (auto const& [producer, edge] : n->predecessors)
      if (auto const known = readers.find(producer); known != readers.end() && --known->second == 0)
        in_use -= producer->new_out_bytes;
    note("deallocate_end");
  }
  return saturated(most);
}
