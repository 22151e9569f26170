// The scheduler: finds an order of a graph's ops in which little fast memory is live at once.
#pragma once
#include <algorithm>
#include <map>
#include <span>
#include <vector>

#include "include/op.h"

namespace st_cut {

using OpMap = std::map<uint64_t, OpPtr>;

// Node `to` reads what node `from` makes.
struct Link {
  uint32_t from, to;
};

// The neighbours of each node on one side, in the order in which they were linked. They may repeat.
class Neighbours {
 public:
  Neighbours(uint32_t nodes, std::vector<Link> const&, uint32_t Link::*of, uint32_t Link::*other);
  std::span<uint32_t const> operator[](uint32_t node) const {
    return {all_.data() + begin_[node], all_.data() + begin_[node + 1]};
  }
  uint32_t size() const { return uint32_t(begin_.size() - 1); }

 private:
  std::vector<uint32_t> begin_, all_;
};

// All nodes that no cycle holds up, each in the first layer that follows all of its neighbours in `before`.
std::vector<uint32_t> layered_sort(Neighbours const& before, Neighbours const& after);

// The whole part of a number, as near as it comes; -1 for what is none.
inline int64_t whole(double x) { return x == x ? int64_t(std::clamp(x, -0x1p62, 0x1p62)) : -1; }

// Appends the ids of all ops that aren't constant, each as late as the others allow. Whether they fit into
// the fast memory so, with room to spare.
bool try_stupid_fast(Graph&, OpMap const&, std::vector<uint64_t>& order);

}  // namespace st_cut
