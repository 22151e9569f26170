// All graphs of the process, by their ids.
//
// Whoever finds a graph keeps it alive: one that is removed meanwhile is destroyed by its last user.
#pragma once
#include <memory>

#include "include/graph.h"

// The id of a new, empty graph. Ids count up from 256 and are never 0.
uint32_t graph_registry_create();
// The id of a graph read from its stored form; bit 0 of `flags`: a prepared one. 0, with a message, when the
// reader reports an error or a list of definitions cannot be read. A prepared graph that is cut off or does
// not suit the machine is registered all the same, and its status tells.
uint32_t graph_registry_deserialize(void const* buffer, size_t bytes, uint32_t flags);
// Both null where there is none.
std::shared_ptr<TarsineNNGraph> graph_registry_find(uint32_t id);
std::shared_ptr<Graph> graph_registry_find_graph(uint32_t id);
int graph_registry_remove(uint32_t id);  // 0, or -1 when there is none
