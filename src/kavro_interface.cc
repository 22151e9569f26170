#include <map>

#include "include/c_interface.h"
#include "include/graph_registry.h"
#include "include/kavro_domains.h"
#include "include/log.h"
#include "platform/vek.h"

using namespace domains;

namespace {

// ---- Power

// Clients of the power service are known to the remote side by number.
void* power_client(uint32_t power_id) { return reinterpret_cast<void*>(uintptr_t(power_id)); }

uint32_t new_power_id() {
  static std::atomic<uint32_t> last{0};
  uint32_t id;
  while ((id = ++last) == 0) {}
  return id;
}

int kavro_power_vote(uint32_t power_id, Corners const& c, uint32_t mode) {
  VEK_power_request r;
  r.type = VEK_power_request::clocks;
  r.enable = r.has_mode = r.has_latency = r.core.given = r.bus.given = 1;
  if (c.target == 0) {
    r.mode = 4;
    r.latency = 65535;
  } else {
    r.mode = mode == 0 ? 16 : 32;
    r.latency = c.target > 4 ? 100 : c.target == 4 ? 500 : 1000;
    r.core.target = r.bus.target = corner_code_to_level(c.target);
    r.core.min = r.bus.min = corner_code_to_level(c.min);
    r.core.max = r.bus.max = corner_code_to_level(c.max);
  }
  return VEK_power_set(power_client(power_id), &r);
}

int release_power(uint32_t power_id, uint32_t mode = 0) { return kavro_power_vote(power_id, {}, mode); }

int destroy_power_client(uint32_t power_id) {
  return VEK_power_destroy_client ? VEK_power_destroy_client(power_client(power_id)) : int(0x8000046c);
}

// ---- One run of a network at a time. Whoever holds a network's lock keeps it, also when it is replaced.

struct NetworkLocks {
  using Lock = std::shared_ptr<nn_mutex>;
  void renew(uint32_t network) { set(network, std::make_shared<nn_mutex>()); }
  void remove(uint32_t network) { set(network, nullptr); }
  Lock get(uint32_t network) {
    std::lock_guard const held(lock_);
    Lock& l = locks_[network];
    if (!l) l = std::make_shared<nn_mutex>();
    return l;
  }

 private:
  void set(uint32_t network, Lock l) {
    std::lock_guard const held(lock_);
    if (l)
      locks_[network] = std::move(l);
    else
      locks_.erase(network);
  }
  nn_mutex lock_;
  std::map<uint32_t, Lock> locks_;
};

NetworkLocks& network_locks() {
  static auto& all = *new NetworkLocks;
  return all;
}

// ---- Graphs by id

// 0 with the id of a graph that can run, or the status of one that could not be read.
int graph_create_from_buffer(uint32_t& id, std::span<std::byte const> network) {
  id = graph_registry_deserialize(network.data(), network.size(), 1);
  auto const graph = graph_registry_find(id);
  int const status = graph ? graph->get_status() : 95;
  if (status == 0) return 0;
  graph_registry_remove(id);
  id = 0;
  return status;
}

int graph_execute_by_id(uint32_t id, std::span<tarsine_nn_tensordef const> inputs,
                        std::span<tarsine_nn_tensordef> outputs) {
  auto const graph = graph_registry_find(id);
  if (!graph) {
    log_line("tarsine/src/c_interface:356:oops, can't find graph id %lx\n", long(id));
    return -1;
  }
  GraphStatus const status = graph->execute(inputs, outputs);
  for (size_t i = 0; i < outputs.size(); ++i) {
    Tensor const* const t = graph->get_input_output_tensor(i, false);
    if (!t) continue;
    auto const dim = [t](uint32_t axis) { return axis < t->rank() ? t->dim(axis) : 1; };
    tarsine_nn_tensordef& o = outputs[i];
    o.batches = dim(0), o.height = dim(1), o.width = dim(2), o.depth = dim(3);
    o.data_valid_len = t->total_storage_bytes();
    o.dtype = uint32_t(t->get_dtype_intfc().dtype);
  }
  return int8_t(status);
}

void print_version(char const* message) { log_line(message, 2, 5, 4); }

void print_shapes(std::span<tarsine_nn_tensordef const> in) {
  log_line("tarsine/src/kavro_interface:289:KAVRO_TEST: netInTensor.shape %d\n", int(in[0].width));
  log_line("tarsine/src/kavro_interface:290:KAVRO_TEST: netInTensor.shape %d\n", int(in[0].height));
  log_line("tarsine/src/kavro_interface:291:KAVRO_TEST: netInTensor.shape %d\n", int(in[0].depth));
  log_line("tarsine/src/kavro_interface:293:KAVRO_TEST: netInTensor1.shape %d\n", int(in[1].width));
  log_line("tarsine/src/kavro_interface:294:KAVRO_TEST: netInTensor1.shape %d\n", int(in[1].height));
  log_line("tarsine/src/kavro_interface:295:KAVRO_TEST: netInTensor1.shape %d\n", int(in[1].depth));
}

int run_network(ExecuteIn const& in, std::span<tarsine_nn_tensordef> inputs,
                std::span<tarsine_nn_tensordef> outputs) {
  bool const image = in.network_id == image_network;
  if (image) print_shapes(inputs);
  VEK_power_query clock;
  VEK_power_get(power_client(in.power_id), &clock);
  log_line("tarsine/src/kavro_interface:314:KAVRO_TEST: network %d is running at %d Hz.\n",
           int(in.network_id), int(clock.hertz));
  log_line("tarsine/src/kavro_interface:317:KAVRO_TEST: start net\n");
  int r;
  {
    NetworkLocks::Lock const lock = network_locks().get(in.network_id);
    std::lock_guard const one_run(*lock);
    // The graph of the image network has one input and one output; the planes are for what follows.
    r = image ? graph_execute_by_id(in.id, inputs.first(1), outputs.first(1))
              : graph_execute_by_id(in.id, inputs, outputs);
  }
  log_line("tarsine/src/kavro_interface:329:KAVRO_TEST: end net. Result %d\n\n", r);
  if (image) finish_image(inputs, outputs);
  return r;
}

}  // namespace

int kavro_vul_v2_domains_open(char const*, uint64_t* handle) {
  print_version("tarsine/src/kavro_interface:56:KAVRO VUL version: %d.%d.%d\n");
  if (!handle) {
    log_line("tarsine/src/kavro_interface:64:DEBUG:Null domain handle");
    return 0;
  }
  *handle = 0xdeadc0de;
  log_line("tarsine/src/kavro_interface:69:end domains_open");
  return 0;
}

int kavro_vul_v2_domains_close(uint64_t) { return 0; }

int kavro_vul_v2_domains_deserialize(DeserializeIn const& in, std::span<std::byte const> network,
                                     DeserializeOut* out) {
  log_line("tarsine/src/kavro_interface:88:KAVRO_TEST: Net id in deserialize");
  print_version("tarsine/src/kavro_interface:92:KAVRO VUL version: %d.%d.%d\n");
  uint32_t const power_id = new_power_id();
  if (int const r = kavro_power_vote(power_id, {8, 8, 8}, 0)) {
    log_line("tarsine/src/kavro_interface:106:power up fail before deserialize, %d\n", r);
    return r;
  }
  uint32_t id;
  if (int const r = graph_create_from_buffer(id, network)) {
    log_line("tarsine/src/kavro_interface:118:deserialize fail, %d\n", r);
    release_power(power_id);
    destroy_power_client(power_id);
    return r;
  }
  network_locks().renew(in.network_id);
  int r = release_power(power_id);
  if (r != 0)
    log_line("tarsine/src/kavro_interface:125:power down fail after deserialize, %d\n", r);
  else if (in.vote_mode == 1)
    r = kavro_power_vote(power_id, in.corners, 1);
  if (r != 0) {  // the client learns no id, so nobody could tear it down
    graph_registry_remove(id);
    network_locks().remove(in.network_id);
    destroy_power_client(power_id);
  }
  log_line("tarsine/src/kavro_interface:136:end ddserialize %d\n", r);
  *out = {id, power_id};
  return r;
}

int kavro_vul_v2_domains_execute(ExecuteIn const& in, std::span<tarsine_nn_tensordef> inputs,
                                 std::span<tarsine_nn_tensordef> outputs) {
  int const id = int(in.id), network = int(in.network_id);
  log_line(
      "tarsine/src/kavro_interface:250:KAVRO_TEST start: graph_id %d (network %d) issue execution call. "
      "Priority "
      "%d\n",
      id, network, int(in.priority));
  TimePoint const start;
  log_line("tarsine/src/kavro_interface:253:KAVRO_TEST: start exe for %d\n\n", network);
  if (in.vote_mode == 0 && in.place_vote)
    if (int const r = kavro_power_vote(in.power_id, in.corners, 0)) {
      log_line("tarsine/src/kavro_interface:262:power up error, %d\n", r);
      return r;
    }
  if (int const r = nn_os_set_current_thread_priority(in.priority)) {
    log_line("tarsine/src/kavro_interface:270:power vote failure. %d\n", r);
    release_power(in.power_id);
    return r;
  }

  int r;
  if (in.network_id == image_network && !fits_image_network(inputs, outputs))
    r = inputs.size() < 3 || outputs.size() < 3 ? -1 : 6;
  else
    r = run_network(in, inputs, outputs);
  if (r != 0) {
    log_line("tarsine/src/kavro_interface:463:exe error, %d\n", r);
    release_power(in.power_id);
    return r;
  }
  int const result = in.vote_mode == 0 && in.release_vote ? release_power(in.power_id) : 0;
  log_line(
      "tarsine/src/kavro_interface:477:KAVRO_TEST: graph_id %d (network %d) return execution call. Latency "
      "%lu "
      "us\n",
      id, network, long(TimePoint().usec_after(start)));
  log_line("tarsine/src/kavro_interface:479:KAVRO_TEST: return exe %d\n", result);
  return result;
}

int kavro_vul_v2_domains_teardown(TeardownIn const& in) {
  log_line("tarsine/src/kavro_interface:489:KAVRO_TEST: Net id in teardown");
  if (in.vote_mode == 1)
    if (int const r = release_power(in.power_id, 1)) {
      log_line("tarsine/src/kavro_interface:500:power down error, %d\n", r);
      return r;
    }
  int const destroyed = destroy_power_client(in.power_id);
  network_locks().remove(in.network_id);
  log_line(destroyed ? "tarsine/src/kavro_interface:516:error destroying vek client"
                     : "tarsine/src/kavro_interface:518:destroyed context successfully");
  int const r = graph_registry_remove(in.id);
  log_line("tarsine/src/kavro_interface:523:return teardown, %d\n", r);
  return r;
}
