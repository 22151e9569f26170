// Keeps the matrix unit powered while runs follow each other, since powering it takes time.
#pragma once

// A vote on the matrix unit's power alone.
int kro_power_set(void* client, bool enable);

enum class VoterRequest { vote_on = 1, vote_off = 2, add_client = 4, remove_client = 8 };

// 0, or what went wrong. The unit is on from the first vote until 300 ms after the last one has gone, or
// until the last client leaves.
int nn_rsrc_perf_request(VoterRequest);
