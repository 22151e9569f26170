// The remote interface kavro_vul_v2_domains: a client opens it, hands over a prepared network, runs it any
// number of times and tears it down. Persisted, don't change: the numbers, the records and their order.
#pragma once
#include <cstdint>
#include <span>

#include "include/tarsine_nn_graph.h"
#include "platform/remote.h"

namespace domains {

enum Method : uint32_t { open, close, deserialize, execute, teardown };

// The skeleton's own answers.
constexpr int bad_argument = int(0x8000040e), no_such_method = int(0x80000414);

// How fast the clocks may and must be. Codes from 2 to 8 are levels; a target of 0 gives the vote back.
struct Corners {
  uint32_t target = 0, max = 0, min = 0;
};

// ---- The primary buffers, word by word

struct OpenIn {
  uint32_t uri_length;  // with the final zero
};
struct DeserializeIn {
  uint32_t network_id, bytes, vote_mode;
  Corners corners;
};
struct DeserializeOut {
  uint32_t id, power_id;
};
struct ExecuteIn {
  uint32_t id, n_in, n_out, network_id, power_id, vote_mode;
  uint8_t place_vote, release_vote, unused[2];
  Corners corners;
  uint32_t priority;
};
struct TeardownIn {
  uint32_t id, network_id, power_id, vote_mode;
};
struct InputRecord {
  uint32_t batches, height, width, depth, data_len, data_valid_len, dtype;
};
struct OutputRecord {
  uint32_t batches, height, width, depth, data_valid_len, dtype;
};
static_assert(sizeof(DeserializeIn) == 24 && sizeof(ExecuteIn) == 44 && sizeof(TeardownIn) == 16 &&
              sizeof(InputRecord) == 28 && sizeof(OutputRecord) == 24);

}  // namespace domains

// ---- The methods. 0 is success.

int kavro_vul_v2_domains_open(char const* uri, uint64_t* handle);
int kavro_vul_v2_domains_close(uint64_t handle);
int kavro_vul_v2_domains_deserialize(domains::DeserializeIn const&, std::span<std::byte const> network,
                                     domains::DeserializeOut*);
int kavro_vul_v2_domains_execute(domains::ExecuteIn const&, std::span<tarsine_nn_tensordef> inputs,
                                 std::span<tarsine_nn_tensordef> outputs);
int kavro_vul_v2_domains_teardown(domains::TeardownIn const&);

// Network 32 is an image pipeline: what happens to its planes after its graph has run.
namespace domains {
constexpr uint32_t image_network = 32;
// Whether the buffers are as many and as large as the planes.
bool fits_image_network(std::span<tarsine_nn_tensordef const> in, std::span<tarsine_nn_tensordef const> out);
void finish_image(std::span<tarsine_nn_tensordef const> in, std::span<tarsine_nn_tensordef> out);
}  // namespace domains
