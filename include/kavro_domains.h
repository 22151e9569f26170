// The remote interface kavro_vul_v2_domains: a client opens it, hands over a prepared network, runs it any
// number of times and tears it down. Persisted, don't change: the numbers, the records and their order.
#pragma once
#include <cstdint>
#include <span>

#include "platform/remote.h"

struct tarsine_nn_tensordef;  // include/tarsine_nn_graph.h

namespace domains {

enum Method : uint32_t { open, close, deserialize, execute, teardown };

// The skeleton's own answers.
constexpr int bad_argument = int(0x8000040e), no_such_method = int(0x80000414);

// How fast the clocks may and must be. Codes from 2 to 8 are levels; a target of 0 gives the vote back.
struct Corners {
  uint32_t targetCorner = 0, maxCorner = 0, minCorner = 0;
};

// Who decides how long a vote lasts: each execute by its options, or the network's life.
enum VoteMode : uint32_t { vote_per_execute = 0, vote_until_teardown = 1 };
struct VoteOption {
  uint8_t placeVote, releaseVote, unused[2];  // before the run, and after it
};

// An image pipeline: after its graph has run, the gains that it made are applied to the client's image. See
// src/remote/image_network.h for its buffers.
constexpr uint32_t image_network = 32;

// ---- The primary buffers, word by word

struct OpenIn {
  uint32_t uri_length;  // with the final zero
};
struct DeserializeIn {
  uint32_t network_id, bytes, vote_mode;
  Corners power_corners;
};
struct DeserializeOut {
  uint32_t id, power_id;
};
struct ExecuteIn {
  uint32_t id, n_in, n_out, network_id, power_id, vote_mode;
  VoteOption vote_option;
  Corners power_corners;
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

// Where all calls arrive. The method word counts the slots of `arguments`:
//
//   method       input buffers                            output buffers                  handles
//   open         OpenIn, the uri                                                          out: the handle
//   close                                                                                 in: the handle
//   deserialize  DeserializeIn, the network               DeserializeOut
//   execute      ExecuteIn, an InputRecord for each,      an OutputRecord for each,
//                each input, the capacity of each output  each output
//   teardown     TeardownIn
//
// Returns the method's result, one of the skeleton's own answers, or -1 where memory ran out. Records and
// handles are written on success only. Any number of threads may call at once; nobody looks at the handle. A
// process runs one graph at a time, though: threads that execute take turns, processes run side by side.
extern "C" [[gnu::visibility("default")]] int kavro_vul_v2_domains_skel_handle_invoke(uint32_t handle_low,
                                                                                      uint32_t handle_high,
                                                                                      uint32_t method_word,
                                                                                      remote_arg* arguments);

// ---- The methods behind it. 0 is success, anything else the result of the step that failed.

// Hands out the handle, which is the same for all clients.
int kavro_vul_v2_domains_open(char const* uri, uint64_t* h);
int kavro_vul_v2_domains_close(uint64_t h);

// Rebuilds a prepared network, at the highest clocks, and tells the ids by which it is run and torn down.
// Nothing stays of a call that fails, also where the network could not be read.
int kavro_vul_v2_domains_deserialize(domains::DeserializeIn const&, std::span<std::byte const> buf,
                                     domains::DeserializeOut*);

// Runs a graph on the caller's buffers and describes its outputs. Runs under one network id wait for each
// other. The calling thread keeps the priority that is asked for; a run that fails gives the vote back.
int kavro_vul_v2_domains_execute(domains::ExecuteIn const&, std::span<tarsine_nn_tensordef const> inputs,
                                 std::span<tarsine_nn_tensordef> outputs);

// Ends what deserialize began; -1 where there is no such graph. A run that is under way goes on to its end.
int kavro_vul_v2_domains_teardown(domains::TeardownIn const&);
