// A graph's fast memory, with a copy in main memory for the times when somebody else needs it.
#pragma once
#include "include/os_drel.h"

namespace pelk {
class DMA_Manager;
}
class Graph;

struct VtcmData : VtcmRegion {
  explicit VtcmData(Graph& g) : graph(&g) {}
  void* copy = nullptr;  // as large as the region; the graph's allocator owns it
  Graph* graph;
};

// The graph then has `size` bytes, however much there is.
int vtcm_acquire_with_ddr_cache(VtcmData&, uint32_t size, int (*release)(unsigned, void*), void* argument);
void vtcm_release_with_ddr_cache(VtcmData&) noexcept;
int vtcm_save_to_ddr_cache(VtcmData const&, pelk::DMA_Manager&);
int vtcm_restore_from_ddr_cache(VtcmData const&, pelk::DMA_Manager&);
bool vtcm_release_requested(VtcmData const&);

// The time during which a graph really holds its fast memory. What another graph has left there is cleared:
// no client may see the data of others, whatever the network says that it hands in.
class VtcmCacheInstance {
 public:
  enum Contents { cleared, will_be_restored };

  VtcmCacheInstance() = default;
  // Waits. After a failure the graph's context is gone.
  explicit VtcmCacheInstance(VtcmData&, Contents = cleared);
  VtcmCacheInstance(VtcmCacheInstance&&) noexcept;
  VtcmCacheInstance& operator=(VtcmCacheInstance&&) noexcept;  // gives back what it held before
  ~VtcmCacheInstance() { release(); }

  int result() const { return result_; }  // 0: held
  void release() noexcept;

 private:
  VtcmRegion region_;
  int result_ = 0;
};
