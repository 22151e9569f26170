// Graphs as JSON, for people who debug a plan.
#pragma once
#include <fstream>

#include "src/seq/dp_graph.h"

// A text in quotes.
inline std::string json_text(std::string_view text) {
  std::string all = "\"";
  for (char const c : text) {
    char code[8];
    std::snprintf(code, sizeof code, uint8_t(c) < ' ' || c == '"' || c == '\\' ? "\\u%04x" : "%c",
                  uint8_t(c));
    all += code;
  }
  return all + '"';
}

// Writes some figures, the "nodes" and the "edges", which are pairs of indices. `about` adds what a node has
// besides its index and name: about(file, node). Nothing where the file can't be opened.
template <class N, class F>
void write_dp_json(DPGraph<N> const& g, char const* path, F about,
                   std::vector<std::pair<char const*, uint64_t>> const& figures = {}) {
  std::ofstream file(path);
  file.imbue(std::locale::classic());
  file << std::boolalpha << "{\n";
  for (auto const& [name, value] : figures) file << json_text(name) << ": " << value << ",\n";
  char const* separator = "";
  auto const next = [&]() -> std::ostream& { return file << std::exchange(separator, ",\n"); };
  file << "\"nodes\": [\n";
  for (auto const& n : g.nodes()) {
    next() << "{\"index\": " << n->index << ", \"name\": " << json_text(n->name);
    about(file, *n);
    file << '}';
  }
  separator = "";
  file << "\n],\n\"edges\": [\n";
  for (auto const& n : g.nodes())
    for (auto const& [to, edge] : n->successors) next() << '[' << n->index << ", " << to->index << ']';
  file << "\n]\n}\n";
}

// A member with the indices of some nodes.
template <class N> void write_indices(std::ostream& file, char const* name, std::vector<N*> const& nodes) {
  file << ", " << json_text(name) << ": [";
  for (N const* const n : nodes) file << (n == nodes[0] ? "" : ", ") << n->index;
  file << ']';
}
