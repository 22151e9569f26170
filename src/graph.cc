/*
 * Sets up and tears down a graph and turns its state into a status code.
 */
#include "include/graph.h"

#include "include/fa_alloc.h"

pelk::Crate& pelk::graph_crate(Graph& g) { return g.crate; }

Graph::Graph(uint32_t id) : allocator(new fa::FancyAllocator(pelk::Allocator::Plan, *this)), id_(id) {
  run.trace = &trace;
  nn_os_init_perf_hysteresis(options.perf_hysteresis);
}

Graph::~Graph() {
  // Transfers have to be finished before the VTCM that they may use is released below.
  dma.wait_all();
  os_deinit(this);
  nn_os_deinit_perf_hysteresis();
  vtcm_release_with_ddr_cache(vtcm);
}

GraphStatus Graph::get_status() {
  switch (state_) {
    case construction:
    case preparing:
    case prepared:
      return 0;
    case vtcm_too_small:
      return 97;
    case unreadable:
      return 95;
    default:
      return 255;
  }
}
