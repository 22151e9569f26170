#include <atomic>
#include <cstring>
#include <new>
#include <utility>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/vtcm.h"

// Whose data lies in the fast memory.
static constinit std::atomic<VtcmData const*> last_holder{nullptr};

static void free_copy(VtcmData& d) {
  if (d.copy) d.graph->allocator->tracked_free(std::exchange(d.copy, nullptr));
}

int vtcm_acquire_with_ddr_cache(VtcmData& d, uint32_t size, int (*release)(unsigned, void*), void* argument) {
  if (int const result = nn_os_vtcm_kro_acquire(d, size, release, argument)) return result;
  free_copy(d);
  if (!d.address) return 0;
  d.size = size;  // the graph keeps to what it asked for, although it gets all
  try {
    d.copy = d.graph->allocator->tracked_aligned_alloc(256, d.size, false);
    return 0;
  } catch (std::bad_alloc const&) {
    log_line("tarsine/src/vtcm_wrapper:34:Failed to allocate DDR cache for vtcm");
    nn_os_vtcm_kro_release(d);
    return -1;
  }
}

void vtcm_release_with_ddr_cache(VtcmData& d) noexcept {
  VtcmData const* self = &d;  // the next graph may get its address
  last_holder.compare_exchange_strong(self, nullptr);
  nn_os_vtcm_kro_release(d);
  free_copy(d);
}

int vtcm_save_to_ddr_cache(VtcmData const& d, pelk::DMA_Manager& dma) {
  if (d.address) dma.wait_for(dma.do_memcpy(d.copy, d.address, d.size, pelk::dma_bypass_dst));
  return 0;
}

int vtcm_restore_from_ddr_cache(VtcmData const& d, pelk::DMA_Manager& dma) {
  if (d.address) dma.wait_for(dma.do_memcpy(d.address, d.copy, d.size, pelk::dma_bypass_src));
  return 0;
}

bool vtcm_release_requested(VtcmData const& d) { return nn_os_vtcm_kro_release_status(d); }

// A graph that lost its context has addresses into memory that is not its own any more.
VtcmCacheInstance::VtcmCacheInstance(VtcmData& d, Contents contents)
    : result_(d.address && !d.context ? -1 : nn_os_vtcm_kro_cached_acquire(d)) {
  if (result_ != 0) {
    d.context = 0;
    log_line("tarsine/src/vtcm_wrapper:105:%p Failed to aquire cache\n", static_cast<void*>(this));
  } else if (contents == will_be_restored) {
    last_holder = nullptr;  // until then it is not the graph's
  } else if (d.address && last_holder.exchange(&d) != &d) {
    std::memset(d.address, 0, d.size);
  }
  region_ = d;
}

VtcmCacheInstance::VtcmCacheInstance(VtcmCacheInstance&& other) noexcept
    : region_(std::exchange(other.region_, {})), result_(other.result_) {}

VtcmCacheInstance& VtcmCacheInstance::operator=(VtcmCacheInstance&& other) noexcept {
  release();
  region_ = std::exchange(other.region_, {});
  result_ = other.result_;
  return *this;
}

void VtcmCacheInstance::release() noexcept {
  if (region_.context) nn_os_vtcm_kro_cached_release(region_);
  region_ = {};
}
