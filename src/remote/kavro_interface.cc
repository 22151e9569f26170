// The five remote methods, with the power votes and the locks around them.
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "include/c_interface.h"
#include "include/graph_registry.h"
#include "include/kavro_domains.h"
#include "include/log.h"
#include "platform/vek.h"
#include "src/remote/image_network.h"

using namespace domains;

namespace {

// ---- Power

// Clients of the power service are known to the remote side by number: never 0, and never one that is in use.
// Callers may name any number, at any time: only those in use vote.
class PowerIds {
 public:
  uint32_t take() {
    std::lock_guard const held(lock_);
    do ++last_;
    while (last_ == 0 || !in_use_.insert(last_).second);
    return last_;
  }
  // Calls `vote` unless the id has been given back, which waits meanwhile. 0 where nothing is called.
  template <class F> int if_in_use(uint32_t power_id, F vote) {
    std::lock_guard const held(lock_);
    return in_use_.contains(power_id) ? vote() : 0;
  }
  void give_back(uint32_t power_id) {
    std::lock_guard const held(lock_);
    in_use_.erase(power_id);
  }

 private:
  nn_mutex lock_;
  uint32_t last_ = 0;
  std::set<uint32_t> in_use_;
};

PowerIds& power_ids() {
  static auto& all = *new PowerIds;
  return all;
}

void* power_client(uint32_t power_id) { return reinterpret_cast<void*>(uintptr_t(power_id)); }

// Returns what the power service says. The faster the clocks, the less time the processor may take to wake
// up.
int kavro_power_vote(uint32_t power_id, Corners const& corners, VoteMode mode) {
  enum ServiceMode : uint8_t { released = 4, for_one_call = 16, lasting = 32 };
  constexpr uint32_t middle_corner = 4, any_latency = 65535;
  uint32_t const target = corners.targetCorner;
  VEK_power_request request;
  request.type = VEK_power_request::clocks;
  request.enable = request.has_mode = request.has_latency = request.core.given = 1;
  if (target == 0) {
    request.mode = released;
    request.latency = any_latency;
  } else {
    request.mode = mode == vote_per_execute ? for_one_call : lasting;
    request.latency = target > middle_corner ? 100 : target == middle_corner ? 500 : 1000;
    request.core.target = corner_code_to_level(target);
    request.core.min = corner_code_to_level(corners.minCorner);
    request.core.max = corner_code_to_level(corners.maxCorner);
  }
  request.bus = request.core;
  return power_ids().if_in_use(power_id, [&] { return VEK_power_set(power_client(power_id), &request); });
}

int release_vote(uint32_t power_id) { return kavro_power_vote(power_id, {}, vote_per_execute); }

// Its vote ends with it.
int destroy_power_client(uint32_t power_id) {
  power_ids().give_back(power_id);
  return VEK_power_destroy_client ? VEK_power_destroy_client(power_client(power_id)) : VEK_NO_DESTROY_CALL;
}

// ---- One run of a network at a time

class NetworkMutex {
 public:
  NetworkMutex() { drel_mutex_init(&mutex_); }
  ~NetworkMutex() { drel_mutex_destroy(&mutex_); }
  void lock() { drel_mutex_lock(&mutex_); }
  void unlock() { drel_mutex_unlock(&mutex_); }

 private:
  drel_mutex_t mutex_;
};

// Whoever got a network's mutex keeps it, also when it is replaced or removed meanwhile. A run may name a
// network that nobody has deserialized: its mutex is there for such runs only.
class NetworkMutexMap {
 public:
  template <class F> int run(uint32_t network_id, F graph) {
    struct Run {
      NetworkMutexMap& all;
      uint32_t const network_id;
      std::shared_ptr<NetworkMutex> mutex = all.get(network_id);
      ~Run() {
        mutex.reset();
        all.remove_unless_needed(network_id);
      }
    } const run{*this, network_id};
    std::lock_guard const one_run(*run.mutex);
    return graph();
  }
  void renew(uint32_t network_id) {
    std::lock_guard const held(lock_);
    mutexes_[network_id] = {std::make_shared<NetworkMutex>(), true};
  }
  void remove(uint32_t network_id) {
    std::lock_guard const held(lock_);
    mutexes_.erase(network_id);
  }

 private:
  std::shared_ptr<NetworkMutex> get(uint32_t network_id) {
    std::lock_guard const held(lock_);
    std::shared_ptr<NetworkMutex>& mutex = mutexes_[network_id].mutex;
    if (!mutex) mutex = std::make_shared<NetworkMutex>();
    return mutex;
  }
  void remove_unless_needed(uint32_t network_id) {
    std::lock_guard const held(lock_);
    auto const at = mutexes_.find(network_id);
    if (at != mutexes_.end() && !at->second.lasting && at->second.mutex.use_count() == 1) mutexes_.erase(at);
  }

  struct Entry {
    std::shared_ptr<NetworkMutex> mutex;
    bool lasting = false;  // until its network is torn down
  };
  nn_mutex lock_;
  std::map<uint32_t, Entry> mutexes_;
};

NetworkMutexMap& network_mutexes() {
  static auto& all = *new NetworkMutexMap;
  return all;
}

// ---- Steps of the methods

// What a deserialize has made so far. Unless the client learns its ids nobody can tear it down, so then it
// ends with the call.
struct NewNetwork {
  uint32_t const network_id;
  uint32_t const power_id = power_ids().take();
  uint32_t id = 0;
  bool handed_over = false;

  ~NewNetwork() {
    if (handed_over) return;
    destroy_power_client(power_id);
    if (id == 0) return;
    network_mutexes().remove(network_id);
    graph_registry_remove(id);
  }
};

void print_version(char const* message) { log_line(message, 2, 5, 4); }

void print_shapes(std::span<tarsine_nn_tensordef const> in) {
  log_line("tarsine/src/kavro_interface:289:KAVRO_TEST: netInTensor.shape %d\n", int(in[0].width));
  log_line("tarsine/src/kavro_interface:290:KAVRO_TEST: netInTensor.shape %d\n", int(in[0].height));
  log_line("tarsine/src/kavro_interface:291:KAVRO_TEST: netInTensor.shape %d\n", int(in[0].depth));
  log_line("tarsine/src/kavro_interface:293:KAVRO_TEST: netInTensor1.shape %d\n", int(in[1].width));
  log_line("tarsine/src/kavro_interface:294:KAVRO_TEST: netInTensor1.shape %d\n", int(in[1].height));
  log_line("tarsine/src/kavro_interface:295:KAVRO_TEST: netInTensor1.shape %d\n", int(in[1].depth));
}

int run_graph(ExecuteIn const& in, std::span<tarsine_nn_tensordef const> inputs,
              std::span<tarsine_nn_tensordef> outputs) {
  VEK_power_query clock;
  VEK_power_get(power_client(in.power_id), &clock);
  log_line("tarsine/src/kavro_interface:314:KAVRO_TEST: network %d is running at %d Hz.\n",
           int(in.network_id), int(clock.hertz));
  log_line("tarsine/src/kavro_interface:317:KAVRO_TEST: start net\n");
  int const result =
      network_mutexes().run(in.network_id, [&] { return graph_execute_by_id(in.id, inputs, outputs); });
  log_line("tarsine/src/kavro_interface:329:KAVRO_TEST: end net. Result %d\n\n", result);
  return result;
}

// Its graph has one input and one output. The other buffers are for what follows, however the run has ended.
int run_image_network(ExecuteIn const& in, std::span<tarsine_nn_tensordef const> inputs,
                      std::span<tarsine_nn_tensordef> outputs) {
  if (int const misfit = check_image_buffers(inputs, outputs)) return misfit;
  print_shapes(inputs);
  int const result = run_graph(in, inputs.first(1), outputs.first(1));
  finish_image(inputs, outputs);
  return result;
}

}  // namespace

int kavro_vul_v2_domains_open(char const*, uint64_t* h) {
  print_version("tarsine/src/kavro_interface:56:KAVRO VUL version: %d.%d.%d\n");
  if (!h) {
    log_line("tarsine/src/kavro_interface:64:DEBUG:Null domain handle");
    return 0;
  }
  *h = 0xdeadc0de;
  log_line("tarsine/src/kavro_interface:69:end domains_open");
  return 0;
}

int kavro_vul_v2_domains_close(uint64_t) { return 0; }

int kavro_vul_v2_domains_deserialize(DeserializeIn const& in, std::span<std::byte const> buf,
                                     DeserializeOut* out) {
  log_line("tarsine/src/kavro_interface:88:KAVRO_TEST: Net id in deserialize");
  print_version("tarsine/src/kavro_interface:92:KAVRO VUL version: %d.%d.%d\n");
  NewNetwork made{in.network_id};
  constexpr Corners highest = {8, 8, 8};
  if (int const result = kavro_power_vote(made.power_id, highest, vote_per_execute)) {
    log_line("tarsine/src/kavro_interface:106:power up fail before deserialize, %d\n", result);
    return result;
  }
  if (int const result = graph_create_from_buffer(&made.id, buf)) {
    log_line("tarsine/src/kavro_interface:118:deserialize fail, %d\n", result);
    release_vote(made.power_id);
    return result;
  }
  network_mutexes().renew(in.network_id);
  if (int const result = release_vote(made.power_id)) {
    log_line("tarsine/src/kavro_interface:125:power down fail after deserialize, %d\n", result);
    return result;
  }
  int result = 0;
  if (in.vote_mode == vote_until_teardown)
    result = kavro_power_vote(made.power_id, in.power_corners, vote_until_teardown);
  log_line("tarsine/src/kavro_interface:136:end ddserialize %d\n", result);
  if (result != 0) return result;
  *out = {made.id, made.power_id};
  made.handed_over = true;
  return 0;
}

int kavro_vul_v2_domains_execute(ExecuteIn const& in, std::span<tarsine_nn_tensordef const> inputs,
                                 std::span<tarsine_nn_tensordef> outputs) {
  int const id = int(in.id), network = int(in.network_id);
  log_line(
      "tarsine/src/kavro_interface:250:KAVRO_TEST start: graph_id %d (network %d) "
      "issue execution call. Priority %d\n",
      id, network, int(in.priority));
  TimePoint const start;
  log_line("tarsine/src/kavro_interface:253:KAVRO_TEST: start exe for %d\n\n", network);
  bool const votes = in.vote_mode == vote_per_execute;
  if (votes && in.vote_option.placeVote) {
    if (int const result = kavro_power_vote(in.power_id, in.power_corners, vote_per_execute)) {
      log_line("tarsine/src/kavro_interface:262:power up error, %d\n", result);
      return result;
    }
  }
  if (int const result = nn_os_set_current_thread_priority(in.priority)) {
    log_line("tarsine/src/kavro_interface:270:power vote failure. %d\n", result);
    release_vote(in.power_id);
    return result;
  }

  auto const run = in.network_id == image_network ? run_image_network : run_graph;
  if (int const result = run(in, inputs, outputs)) {
    log_line("tarsine/src/kavro_interface:463:exe error, %d\n", result);
    release_vote(in.power_id);
    return result;
  }
  int const result = votes && in.vote_option.releaseVote ? release_vote(in.power_id) : 0;
  log_line(
      "tarsine/src/kavro_interface:477:KAVRO_TEST: graph_id %d (network %d) "
      "return execution call. Latency %lu us\n",
      id, network, TimePoint().usec_after(start));
  log_line("tarsine/src/kavro_interface:479:KAVRO_TEST: return exe %d\n", result);
  return result;
}

int kavro_vul_v2_domains_teardown(TeardownIn const& in) {
  log_line("tarsine/src/kavro_interface:489:KAVRO_TEST: Net id in teardown");
  if (in.vote_mode == vote_until_teardown) {
    if (int const result = release_vote(in.power_id)) {
      log_line("tarsine/src/kavro_interface:500:power down error, %d\n", result);
      return result;
    }
  }
  bool const client_stays = destroy_power_client(in.power_id) != 0;
  network_mutexes().remove(in.network_id);
  log_line(client_stays ? "tarsine/src/kavro_interface:516:error destroying vek client"
                        : "tarsine/src/kavro_interface:518:destroyed context successfully");
  int const result = graph_registry_remove(in.id);
  log_line("tarsine/src/kavro_interface:523:return teardown, %d\n", result);
  return result;
}
