// Every op that a client may name, with operands and outputs as it wants them: whatever goes wrong with such
// a node afterwards gets past the first checks.
#pragma once
#include <optional>

#include "examples/remote_client.h"
#include "include/output_def.h"

namespace fuzz {

struct SoundOp {
  struct Operand {
    OutputDef def;
    std::optional<Bytes> constant;  // nothing: it comes from an input of the graph
  };
  char const* name;
  std::vector<Operand> operands;
  std::vector<OutputDef> outputs;
};

std::vector<SoundOp> const& sound_ops();

}  // namespace fuzz
