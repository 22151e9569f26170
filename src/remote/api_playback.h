// Recorded calls that built a graph, made again on another one.
#pragma once
#include "include/tarsine_nn_graph.h"

// Both return 0 at the end of the recording, or else: the status of a call that failed; 94 for a version or
// an element type that is not known here; 95, with a message, for a recording that makes no sense; 255 or -1
// where it stops in the wrong place.
int api_playback_from_buffer(TarsineNNGraph&, void const* buffer, uint32_t bytes);
int api_playback_from_fd(TarsineNNGraph&,
                         int file);  // reads ahead, but waits for nothing behind the end record
