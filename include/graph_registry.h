// All graphs of the process, by their ids.
//
// Whoever finds a graph keeps it alive: one that is removed meanwhile is destroyed by its last user.
#pragma once
#include <memory>

#include "include/graph.h"

uint32_t graph_registry_create();  // an empty graph
// A graph from its stored form; bit 0 of `flags`: a prepared one. 0 when the reader reports an error; a graph
// that could not be read to its end is registered all the same, and its status tells.
uint32_t graph_registry_deserialize(void const* buffer, size_t bytes, uint32_t flags);
std::shared_ptr<TarsineNNGraph> graph_registry_find(uint32_t id);
std::shared_ptr<Graph> graph_registry_find_graph(uint32_t id);
int graph_registry_remove(uint32_t id);  // 0, or -1 when there is none
