#include "platform/testing.h"

#include <atomic>
#include <map>
#include <mutex>

namespace platform {

static constinit std::atomic<machine> current{machine{}};

void configure(machine const& m) { current = m; }
machine configuration() { return current; }

// Never destroyed: what the library does at its end still asks here.
struct failures {
  struct failure {
    int result;
    uint32_t calls_before;
  };
  std::mutex lock;
  std::map<std::string, failure, std::less<>> results;
};
static failures& wanted() {
  static failures& all = *new failures;
  return all;
}
static constinit std::atomic<int> wanted_count{0};

void fail_once(std::string const& function, int result, uint32_t calls_before) {
  std::lock_guard guard(wanted().lock);
  wanted_count += wanted().results.insert_or_assign(function, failures::failure{result, calls_before}).second;
}

std::optional<int> failure_of(char const* function) {
  if (!wanted_count) return {};
  std::lock_guard guard(wanted().lock);
  auto const found = wanted().results.find(std::string_view(function));
  if (found == wanted().results.end() || found->second.calls_before-- > 0) return {};
  int const result = found->second.result;
  wanted().results.erase(found);
  --wanted_count;
  return result;
}

}  // namespace platform
