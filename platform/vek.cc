#include "platform/vek.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/testing.h"

namespace {

constexpr uint32_t idle_hertz = 300'000'000, hertz_per_level = 150'000'000;
constexpr size_t requests_kept = 1000, usual_clients = 256;

struct votes {
  void* client;
  uint8_t clock_level = 0;
  bool matrix_unit = false;
};

// Every run votes for the matrix unit, and a run allocates nothing. So the books have their room from the
// start, and whoever votes for clocks, as each network does when it is handed over, finds room for its runs
// too. Never destroyed: graphs may give up their votes at the very end, when there may be no memory left.
struct power_service {
  power_service() {
    clients.reserve(usual_clients);
    requests.reserve(requests_kept);
  }
  // What a request changes: null where a client without votes enables nothing.
  votes* votes_for(void* client, VEK_power_request const& request) {
    auto const known = std::ranges::find(clients, client, &votes::client);
    if (known != clients.end()) return &*known;
    if (!request.enable) return nullptr;
    if (request.type == VEK_power_request::clocks && clients.capacity() < 2 * (clients.size() + 1))
      clients.reserve(4 * clients.size());
    return &clients.emplace_back(client);
  }

  std::mutex lock;
  std::vector<votes> clients;
  std::vector<platform::power_vote> requests;  // the last ones
};
power_service& service() {
  static power_service& only = *new power_service;
  return only;
}
[[maybe_unused]] power_service const& made_before_any_run = service();

int destroy_client(void* client) {
  if (auto const failure = platform::failure_of("VEK_power_destroy_client")) return *failure;
  std::lock_guard guard(service().lock);
  std::erase_if(service().clients, [&](votes const& v) { return v.client == client; });
  return 0;
}

}  // namespace

int (*VEK_power_destroy_client)(void* client) = destroy_client;

int VEK_power_set(void* client, VEK_power_request const* request) {
  if (auto const failure = platform::failure_of("VEK_power_set")) return *failure;
  bool const of_clocks = request->type == VEK_power_request::clocks;
  if (!of_clocks && request->type != VEK_power_request::matrix_unit) return -1;
  std::lock_guard guard(service().lock);
  if (votes* const vote = service().votes_for(client, *request)) {
    if (of_clocks)
      vote->clock_level = request->enable ? std::max(request->core.target, request->bus.target) : 0;
    else
      vote->matrix_unit = request->enable;
  }
  auto& requests = service().requests;
  if (requests.size() == requests_kept)
    requests.erase(requests.begin(), requests.begin() + requests_kept / 2);
  requests.push_back({client, *request});
  return 0;
}

int VEK_power_get(void*, VEK_power_query* query) {
  if (auto const failure = platform::failure_of("VEK_power_get")) return *failure;
  if (query->type != VEK_power_query::clock) return -1;
  std::lock_guard guard(service().lock);
  uint32_t level = 0;
  for (votes const& vote : service().clients) level = std::max<uint32_t>(level, vote.clock_level);
  query->hertz = idle_hertz + level * hertz_per_level;
  return 0;
}

int VEK_mem_set_grow_size(uint32_t, uint32_t) { return 0; }

std::vector<platform::power_vote> platform::take_power_votes() {
  std::lock_guard guard(service().lock);
  std::vector votes(service().requests.begin(), service().requests.end());
  service().requests.clear();
  return votes;
}

bool platform::matrix_unit_powered() {
  std::lock_guard guard(service().lock);
  return std::ranges::any_of(service().clients, &votes::matrix_unit);
}
