#include "src/st_cut.h"

#include "include/graph.h"

GraphStatus Graph::schedule_for_alloc(std::map<uint64_t, OpPtr> const& ops, std::vector<uint64_t>& order,
                                      uint64_t&) {
  st_cut::try_stupid_fast(*this, ops, order);
  return 0;
}
