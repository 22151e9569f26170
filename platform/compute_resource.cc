#include "platform/compute_resource.h"

#include <sys/mman.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/testing.h"

namespace {

constexpr int FAILED = -1;
constexpr size_t ADDRESS_SPACE = size_t(1) << 30;  // more than any VTCM

struct client {
  int (*release)(unsigned, void*);
  void* argument;
};

// Who holds the memory and the matrix unit, and who waits for them. The callbacks run under the lock, so that
// none can run once its context has ended. Never destroyed: graphs may end very late.
class resource_manager {
 public:
  static resource_manager& get() {
    static resource_manager& only = *new resource_manager;
    return only;
  }

  // A context id, 0 where there is less memory than asked for. The address is the same whatever the size;
  // what lies behind the memory traps.
  unsigned open(compute_resource_attr_t& wanted) {
    std::lock_guard guard(lock_);
    uint32_t const there = platform::configuration().vtcm_bytes;
    if (wanted.vtcm_bytes > there || mprotect(vtcm_, there, PROT_READ | PROT_WRITE) != 0) return 0;
    madvise(vtcm_, there, MADV_HUGEPAGE);  // or the first run spends long on page faults
    vtcm_bytes_ = std::max(vtcm_bytes_, there);
    wanted.vtcm = vtcm_;
    if (queue_.capacity() <= clients_.size())
      queue_.reserve(2 * clients_.size() + 2);  // or a run would allocate
    clients_.emplace(++last_, client{wanted.release, wanted.argument});
    return last_;
  }

  int close(unsigned context) {
    std::lock_guard guard(lock_);
    end(context);
    return 0;
  }

  // In the order of arrival. Each one that waits asks each holder once.
  int acquire(unsigned context, uint32_t microseconds) {
    auto const deadline = std::chrono::steady_clock::now() + std::chrono::microseconds(microseconds);
    std::unique_lock lock(lock_);
    if (!clients_.contains(context)) return FAILED;
    if (holder_ != context) queue_.push_back(context);
    unsigned asked = 0;  // the holder that was asked to give it up
    for (bool late = false; holder_ != context;) {
      if (!clients_.contains(context)) return FAILED;  // ended while it waited
      if (!holder_ && queue_.front() == context) {
        queue_.erase(queue_.begin());
        holder_ = context;
        changed_.notify_all();  // the others in the queue ask for it
      } else if (late) {
        end(context);
      } else if (holder_ && asked != holder_) {
        asked = holder_;
        ask_holder(lock);
      } else {
        late = changed_.wait_until(lock, deadline) == std::cv_status::timeout;
      }
    }
    ++times_held_;
    return 0;
  }

  int give_back(unsigned context) {
    std::lock_guard guard(lock_);
    if (holder_ != context) return FAILED;
    if (--times_held_ == 0) free_memory();
    return 0;
  }

  bool wanted_from(unsigned context) {
    std::lock_guard guard(lock_);
    return holder_ == context && (!queue_.empty() || overwriter_waits_);
  }

  int lock_unit(unsigned context) {
    std::unique_lock lock(lock_);
    changed_.wait(lock, [&] { return !unit_locked_; });
    unit_locked_ = true;
    unit_holder_ = context;
    return 0;
  }

  int unlock_unit(unsigned context) {
    std::lock_guard guard(lock_);
    if (!unit_locked_ || unit_holder_ != context) return FAILED;
    unit_locked_ = false;
    changed_.notify_all();
    return 0;
  }

  void let_overwriter_wait() {
    std::unique_lock lock(lock_);
    if (!holder_) return;
    overwriter_waits_ = true;
    ask_holder(lock);
  }

 private:
  resource_manager()
      : vtcm_(mmap(nullptr, ADDRESS_SPACE, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)) {}

  // Runs the holder's release callback, on a thread that is not its own where there is memory for one. Gives
  // up the lock meanwhile.
  void ask_holder(std::unique_lock<std::mutex>& lock) {
    auto const ask = [this] {
      std::lock_guard guard(lock_);
      auto const holder = clients_.find(holder_);
      if (holder != clients_.end() && holder->second.release) {
        holder->second.release(holder_, holder->second.argument);
      }
    };
    lock.unlock();
    try {
      std::thread(ask).join();
    } catch (std::exception const&) { ask(); }
    lock.lock();
  }

  void free_memory() {
    if (overwriter_waits_)
      std::memset(vtcm_, 0xA5, std::min(vtcm_bytes_, platform::configuration().vtcm_bytes));
    overwriter_waits_ = false;
    holder_ = times_held_ = 0;
    changed_.notify_all();
  }

  void end(unsigned context) {
    if (!clients_.erase(context)) return;
    if (holder_ == context) free_memory();
    if (unit_locked_ && unit_holder_ == context) unit_locked_ = false;
    std::erase(queue_, context);
    changed_.notify_all();
  }

  std::mutex lock_;
  std::condition_variable changed_;
  void* const vtcm_;
  uint32_t vtcm_bytes_ = 0;  // the most there ever was
  std::map<unsigned, client> clients_;
  unsigned last_ = 0;
  std::vector<unsigned> queue_;  // those that wait for the memory, in their order
  unsigned holder_ = 0, times_held_ = 0;
  bool overwriter_waits_ = false;  // see platform::request_release()
  bool unit_locked_ = false;
  unsigned unit_holder_ = 0;
};

int query(unsigned, compute_resource_vtcm_layout_t* layout) {
  if (auto const failure = platform::failure_of("compute_resource_query_VTCM")) return *failure;
  *layout = {platform::configuration().vtcm_bytes, platform::configuration().vtcm_bytes};
  return 0;
}

int init(compute_resource_attr_t* a) {
  *a = {};
  return 0;
}
int set_kro(compute_resource_attr_t* a, int on) {
  a->kro = on;
  return 0;
}
int set_cached(compute_resource_attr_t* a, int on) {
  a->cached = on;
  return 0;
}
int set_vtcm(compute_resource_attr_t* a, uint32_t size, uint32_t /*min_page*/, uint32_t /*min_size*/) {
  a->vtcm_bytes = size;
  return 0;
}
int set_release(compute_resource_attr_t* a, int (*release)(unsigned, void*), void* argument) {
  a->release = release;
  a->argument = argument;
  return 0;
}
int get_vtcm(compute_resource_attr_t* a, void** address, uint32_t* size) {
  if (auto const failure = platform::failure_of("compute_resource_attr_get_vtcm_ptr_v2")) return *failure;
  if (!a->vtcm) return FAILED;
  *address = a->vtcm;
  *size = a->vtcm_bytes;
  return 0;
}

unsigned acquire(compute_resource_attr_t* a, uint32_t) {
  if (auto const failure = platform::failure_of("compute_resource_acquire")) return *failure;
  return resource_manager::get().open(*a);
}
int release(unsigned context) { return resource_manager::get().close(context); }

int acquire_cached(unsigned context, uint32_t microseconds) {
  if (auto const failure = platform::failure_of("compute_resource_acquire_cached")) return *failure;
  return context ? resource_manager::get().acquire(context, microseconds) : 0;
}
int release_cached(unsigned context) { return resource_manager::get().give_back(context); }
int check_release_request(unsigned context) { return resource_manager::get().wanted_from(context); }

int kro_lock(unsigned context) {
  if (auto const failure = platform::failure_of("compute_resource_kro_lock")) return *failure;
  return resource_manager::get().lock_unit(context);
}
int kro_unlock(unsigned context) { return resource_manager::get().unlock_unit(context); }

}  // namespace

int (*compute_resource_query_VTCM)(unsigned, compute_resource_vtcm_layout_t*) = query;
int (*compute_resource_attr_init)(compute_resource_attr_t*) = init;
int (*compute_resource_attr_set_kro_param)(compute_resource_attr_t*, int) = set_kro;
int (*compute_resource_attr_set_cache_mode)(compute_resource_attr_t*, int) = set_cached;
int (*compute_resource_attr_set_vtcm_param_v2)(compute_resource_attr_t*, uint32_t, uint32_t,
                                               uint32_t) = set_vtcm;
int (*compute_resource_attr_set_release_callback)(compute_resource_attr_t*, int (*)(unsigned, void*),
                                                  void*) = set_release;
int (*compute_resource_attr_get_vtcm_ptr_v2)(compute_resource_attr_t*, void**, uint32_t*) = get_vtcm;
unsigned (*compute_resource_acquire)(compute_resource_attr_t*, uint32_t) = acquire;
int (*compute_resource_release)(unsigned) = release;
int (*compute_resource_acquire_cached)(unsigned, uint32_t) = acquire_cached;
int (*compute_resource_release_cached)(unsigned) = release_cached;
int (*compute_resource_check_release_request)(unsigned) = check_release_request;
int (*compute_resource_kro_lock)(unsigned) = kro_lock;
int (*compute_resource_kro_unlock)(unsigned) = kro_unlock;

void platform::request_release() { resource_manager::get().let_overwriter_wait(); }
