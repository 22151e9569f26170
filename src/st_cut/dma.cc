// Transfers come in pairs: an op that starts one, and an op that waits for what it brings. Memory that
// arrives early only takes up room.
#include <unordered_map>

#include "src/st_cut/st_cut.h"

namespace st_cut {

namespace {

bool has(Op const* op, uint64_t flags) { return op && (op->get_flag_word() & flags) == flags; }

struct Pair {
  uint32_t first, second;  // places in the order
};

// The pairs that may move, by the tensor that they bring: its first reader is no transfer, and nobody else
// reads an output of either op before that.
class Pairs {
 public:
  explicit Pairs(std::vector<Op const*> const& order) : order_(order) {
    std::unordered_map<Tensor const*, uint32_t> started;
    for (uint32_t i = 0; i < order.size(); ++i) {
      if (!order[i]) continue;
      pelk::IoCounts const n = order[i]->num_inputs_outputs();
      for (uint32_t k = 0; k < n.inputs; ++k) readers_[order[i]->get_input_output(k, true)].push_back(i);
      if (n.outputs && has(order[i], pelk::for_dma | pelk::move_early))
        started[order[i]->get_input_output(0, false)] = i;
    }
    for (uint32_t i = 0; i < order.size(); ++i) {
      if (!has(order[i], pelk::for_dma | pelk::move_late)) continue;
      pelk::IoCounts const n = order[i]->num_inputs_outputs();
      if (!n.inputs || !n.outputs) continue;
      auto const first = started.find(order[i]->get_input_output(0, true));
      if (first == started.end() || !may_move({first->second, i})) continue;
      all_[order[i]->get_input_output(0, false)] = {first->second, i};
      started.erase(first);
    }
  }

  // The pair that brings a tensor, once.
  auto take(Tensor const* t) { return all_.extract(t); }
  std::vector<bool> moving() const {
    std::vector<bool> places(order_.size());
    for (auto const& [t, p] : all_) places[p.first] = places[p.second] = true;
    return places;
  }

 private:
  bool may_move(Pair p) const {
    auto const reader = readers_.find(order_[p.second]->get_input_output(0, false));
    if (reader == readers_.end()) return false;
    uint32_t const target = reader->second[0];
    if (has(order_[target], pelk::for_dma)) return false;
    for (Op const* const op : {order_[p.first], order_[p.second]})
      for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
        if (auto const r = readers_.find(op->get_input_output(i, false)); r != readers_.end())
          for (uint32_t const place : r->second)
            if (place < target && place != p.second) return false;
    return true;
  }

  std::vector<Op const*> const& order_;
  std::unordered_map<Tensor const*, Numbers> readers_;  // their places, in order
  std::unordered_map<Tensor const*, Pair> all_;
};

}  // namespace

void delay_dma_nodes(Ops const& ops, Nodes& order) {
  std::vector<Op const*> in_order;
  for (uint32_t const x : order) in_order.push_back(x < ops.size() ? ops.ops[x] : nullptr);
  if (std::none_of(in_order.begin(), in_order.end(), [](Op const* op) { return has(op, pelk::for_dma); }))
    return;

  Pairs pairs(in_order);
  std::vector<bool> const moving = pairs.moving();
  Nodes delayed;
  for (uint32_t i = 0; i < order.size(); ++i) {
    if (moving[i]) continue;
    if (Op const* const op = in_order[i])
      for (uint32_t k = 0; k < op->num_inputs_outputs().inputs; ++k)
        if (auto const pair = pairs.take(op->get_input_output(k, true)))
          delayed.insert(delayed.end(), {order[pair.mapped().first], order[pair.mapped().second]});
    delayed.push_back(order[i]);
  }
  order = std::move(delayed);
}

}  // namespace st_cut
