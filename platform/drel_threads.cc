// Starting a thread of this machine takes many times as long as waking one. So a thread that was joined is
// not ended: it sleeps until it is given the body of a later one.
#include <pthread.h>

#include <cerrno>
#include <map>
#include <memory>
#include <vector>

#include "platform/drel.h"
#include "platform/testing.h"

namespace {

constexpr size_t stack_bytes = 8 << 20;  // of every thread
constexpr uint16_t priority_from_outside = 192;

struct thread {
  drel_thread_t id = 0;
  std::atomic<uint16_t> priority{0};
  drel_thread_attr_t attr{};
  void (*body)(void*) = nullptr;
  void* argument = nullptr;
  std::atomic<uint32_t> has_work{0};  // from drel_thread_create until the body has returned

  void set_work(uint32_t state) {
    has_work = state;
    drel_futex_wake(&has_work, 2);  // the thread itself, and the one that joins it
  }
  void wait_while_work_is(uint32_t state) const {
    while (has_work == state) drel_futex_wait(&has_work, state);
  }
};

constinit std::atomic<drel_thread_t> last_id{0};
constinit thread_local thread* started_here = nullptr;

thread& current() {
  if (started_here) return *started_here;
  thread_local thread from_outside{++last_id, priority_from_outside};
  return from_outside;
}

// Never destroyed, as the threads in it.
struct thread_table {
  std::mutex lock;
  std::map<drel_thread_t, thread*> not_joined;
  std::vector<thread*> spare;
};
thread_table& table() {
  static thread_table& only = []() -> thread_table& {
    pthread_atfork(nullptr, nullptr, [] { table().spare.clear(); });  // a new process has none of them
    return *new thread_table;
  }();
  return only;
}

[[noreturn]] void* run_bodies(void* self) {
  thread& t = *(started_here = static_cast<thread*>(self));
  for (;;) {
    t.wait_while_work_is(0);
    pthread_setname_np(pthread_self(), t.attr.name);
    t.body(t.argument);
    t.set_work(0);
  }
}

// 0, or why there cannot be another one. Under the table's lock.
int add_spare_thread() {
  table().spare.reserve(table().not_joined.size() + 1);  // for all: to join one must not take memory
  pthread_attr_t native;
  pthread_attr_init(&native);
  pthread_attr_setstacksize(&native, stack_bytes);
  pthread_attr_setdetachstate(&native, PTHREAD_CREATE_DETACHED);
  auto t = std::make_unique<thread>();
  pthread_t handle;
  int const result = pthread_create(&handle, &native, run_bodies, t.get());
  pthread_attr_destroy(&native);
  if (result == 0) table().spare.push_back(t.release());
  return result;
}

// Null where there is none. Threads from outside are known only to themselves.
thread* find(drel_thread_t id) {
  if (id == current().id) return &current();
  std::lock_guard const guard(table().lock);
  auto const found = table().not_joined.find(id);
  return found == table().not_joined.end() ? nullptr : found->second;
}

}  // namespace

int drel_thread_create(drel_thread_t* id, drel_thread_attr_t const* attr, void (*body)(void*),
                       void* argument) try {
  if (auto const failure = platform::failure_of("drel_thread_create")) return *failure;
  if (attr->stack_size > stack_bytes) return EINVAL;
  std::unique_lock lock(table().lock);
  if (int const result = table().spare.empty() ? add_spare_thread() : 0) return result;
  thread& t = *table().spare.back();
  *id = t.id = ++last_id;
  table().not_joined.emplace(t.id, &t);
  table().spare.pop_back();
  lock.unlock();

  t.priority = attr->priority;
  t.attr = *attr;
  t.body = body;
  t.argument = argument;
  t.set_work(1);
  return 0;
} catch (std::bad_alloc const&) { return ENOMEM; }

int drel_thread_join(drel_thread_t id, int* status) {
  std::unique_lock lock(table().lock);
  auto const found = table().not_joined.extract(id);
  if (!found) return DREL_ALREADY_ENDED;
  lock.unlock();
  found.mapped()->wait_while_work_is(1);
  lock.lock();
  table().spare.push_back(found.mapped());
  *status = 0;
  return 0;
}

drel_thread_t drel_thread_get_id() { return current().id; }

int drel_thread_get_priority(drel_thread_t id) {
  thread const* const t = find(id);
  return t ? int(t->priority) : -1;
}

int drel_thread_set_priority(drel_thread_t id, uint16_t priority) {
  if (auto const failure = platform::failure_of("drel_thread_set_priority")) return *failure;
  thread* const t = find(id);
  if (!t) return -1;
  t->priority = priority;
  return 0;
}
