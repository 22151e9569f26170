// Croutons in VTCM are rarely copied: a slice, a pad or a join consists of blocks of its inputs.
#pragma once
#include "include/rule_function.h"

namespace rules {

// Enters ops whose result may consist of all blocks of their inputs. A family does so beside its rules.
void lends_blocks(std::initializer_list<std::string_view> ops);
// The same for a part of the first input. It begins where operand number `start` says, less what stands in
// front of that input by operand number `before`; without either, it begins with a block.
struct LentPart {
  size_t start = 0, before = 0;
};
void lends_blocks(std::initializer_list<std::string_view> ops, LentPart const&);

// Whether elements of others may stand in the blocks of a tensor.
bool shares_blocks(Context, OpRef);
// Where it begins among them. Multiples of a block wrap to multiples of a block.
std::array<uint32_t, 4> first_in_blocks(Context, OpRef);

}  // namespace rules
