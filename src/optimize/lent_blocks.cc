#include "include/lent_blocks.h"

#include "include/rule_families.h"

namespace rules {

constexpr size_t enough = 1000;  // ops are looked at; from there on it is taken for granted

// The ops that lend blocks, each with the part that it lends, if that isn't all.
static std::map<pelk::string_tag_t, std::optional<LentPart>>& lenders() {
  static auto& ops = *new std::map<pelk::string_tag_t, std::optional<LentPart>>;
  return ops;
}
void lends_blocks(std::initializer_list<std::string_view> ops) {
  for (std::string_view const op : ops) lenders().insert({pelk::make_opname(op), {}});
}
void lends_blocks(std::initializer_list<std::string_view> ops, LentPart const& part) {
  for (std::string_view const op : ops) lenders().insert({pelk::make_opname(op), part});
}

bool shares_blocks(Context c, OpRef x) {
  std::vector<OpRef> open = {x};
  for (size_t i = 0; i < open.size(); ++i) {
    OpDef const& op = c.opdef(open[i]);
    if (Tensor const* const constant = op.get_tensor(); constant && view_of(*constant).first != coords{})
      return true;
    auto const lender = lenders().find(op.name);
    if (lender == lenders().end()) continue;
    if (lender->second || i == enough) return true;
    open.insert(open.end(), op.inputs.begin(), op.inputs.end());
  }
  return false;
}

std::array<uint32_t, 4> first_in_blocks(Context c, OpRef x) {
  std::array<uint32_t, 4> first = {};
  for (size_t i = 0; i < enough; ++i) {
    OpDef const& op = c.opdef(x);
    auto const lender = lenders().find(op.name);
    if (lender == lenders().end() || op.inputs.empty()) break;
    if (std::optional<LentPart> const& part = lender->second) {
      auto const [start, before] = *part;
      if (start == before || op.inputs.size() <= std::max(start, before)) break;
      for (size_t axis = 0; axis < first.size(); ++axis) {
        auto const extent = [&](size_t k) { return k ? c.outdef(op.inputs[k]).max_sizes[axis] : 0; };
        first[axis] += extent(start) - extent(before);
      }
    }
    x = op.inputs[0];  // of a join it is the axis: that begins with a block, as joins do
  }
  return first;
}

}  // namespace rules
