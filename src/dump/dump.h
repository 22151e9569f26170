// Views of a graph as text, for whoever wants to see what preparation makes of it. None of them changes what
// it shows.
#pragma once
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "include/graph.h"

namespace pelk {

// Tells where not everything could be written.
struct CloseFile {
  std::string name;
  void operator()(FILE*) const;
};
using File = std::unique_ptr<FILE, CloseFile>;
// Nothing where it can't be opened.
inline File open_file(std::string const& path, char const* mode = "w") {
  return File(std::fopen(path.c_str(), mode), {path});
}
// Nothing for an empty name or a file that can't be opened, which is reported; "--" is the standard output.
File open_dump(std::string const& name);

// A name from outside as part of a string or comment of any of the languages below.
std::string escaped(std::string_view name);

// The definitions by their levels; none where these are not known.
std::vector<std::pair<OpDef const*, uint32_t>> by_level(Graph const&);

// What a node puts out, one by one. Nothing for a node whose "$Out" nodes are incomplete.
std::vector<OutputDef const*> outputs_of(Graph const&, OpDef const&, bool truegraph);

// A running record of a graph's preparation, which Python can load. Does nothing without a file.
class PythonDump {
 public:
  PythonDump(Graph const& g, std::string const& file);

  // The definitions. `truegraph` hides "$Out" nodes; `inorder` sorts by level, where the levels are known.
  void python_pprint_graph_summary(char const* name, bool truegraph = true, bool inorder = false) const;
  void python_pprint_detail() const;  // the ops and their tensors
  void python_pprint_runlist() const;
  void python_pprint_flags() const;  // of the ops
  void python_pprint_joins() const;  // which op waits for which background work

 private:
  void python_pprint_one_opdef(OpDef const&, size_t references, int distance, bool truegraph) const;
  void print_constant(OpDef const&) const;
  void python_pprint_dead_nodes(char const* name) const;

  Graph const& graph_;
  File const out_;
};

// The definitions as a drawing.
void graphviz_pprint(Graph const&, std::string const& file, bool with_consts);

// One line for each definition, with its inputs and their first values. Orders the graph anew.
void graph_by_dependency_pprint(Graph&, std::string const& file);

// A C program that builds the definitions again, in their present order; the data of constants is left out.
// Fails where the file can't be opened.
GraphStatus opdef_serialize(Graph const&, std::string const& file = "graph_dump.c", bool truegraph = false);

}  // namespace pelk
