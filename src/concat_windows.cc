#include "src/concat_windows.h"

#include "include/log.h"
#include "include/rule_shapes.h"

namespace rules {

namespace {

using Context = constraint_lib::Constraint const&;

struct ConcatOptMemo : OpDefMemoBase {
  ConcatLayout layout{};  // without offsets: of no use
};

ConcatLayout layout_of(Context c, OpDef const& op) {
  ConcatLayout l = {uint32_t(c.getconst_int(op.inputs[0], 0)), {}};
  uint32_t const rank = op.output.rank;
  if (l.axis >= std::min(rank, 8u)) {
    log_line("tarsine/src/concat_opt:271:bad concat_dim=%zu for rank=%zu concat\n", size_t(l.axis),
             size_t(rank));
    return {};
  }
  uint64_t at = 0;
  for (OpRef const input : std::span(op.inputs).subspan(1)) {
    l.offsets.push_back(uint32_t(at));
    OutputDef const& d = c.outdef(input);
    if (d.rank != rank) return {};
    at += d.max_sizes[l.axis];
  }
  uint32_t const all = op.output.max_sizes[l.axis];
  if (at != all) {
    log_line(
        "tarsine/src/concat_opt:296:Concat node %llx: input sizes on dim %d add up to %zu, output size is "
        "%zu\n",
        op.id.id + 0ull, int(l.axis), size_t(at), size_t(all));
    return {};
  }
  l.offsets.push_back(all);
  return l;
}

}  // namespace

ConcatLayout const* concat_layout(Context c, OpRef x) {
  static auto const concat = pelk::make_opname("Concat");
  OpDef const* const op = c.graph.find(x);
  if (!op || op->name != concat || op->inputs.size() < 2) return nullptr;
  auto* memo = c.graph.find_memo<ConcatOptMemo>(x);
  if (!memo) {
    auto made = std::make_unique<ConcatOptMemo>();
    memo = made.get();
    memo->layout = layout_of(c, *op);
    c.graph.add_memo(x, std::move(made));
  }
  return memo->layout.offsets.empty() ? nullptr : &memo->layout;
}

Window narrowed(Replacement& r, OpRef x, Extents const& start, Extents const& size) {
  ConcatLayout const* const layout = concat_layout(r, x);
  if (!layout || start[layout->axis] >= layout->offsets.back()) return {x, start};
  auto const& [axis, offsets] = *layout;
  uint32_t const from = start[axis], to = from + std::max(size[axis], 1u);
  auto const input_at = [&offsets = offsets](uint32_t i) {  // the last that begins at i or before
    return size_t(std::upper_bound(offsets.begin(), offsets.end() - 1, i) - offsets.begin()) - 1;
  };
  size_t const first = input_at(from), last = input_at(to - 1);
  OpDef const& op = r.opdef(x);
  auto const part_of = [&, axis = axis, &offsets = offsets](size_t i) {
    Extents begin = start, length = size;
    begin[axis] = i == first ? from - offsets[i] : 0;
    length[axis] = std::min(to, offsets[i + 1]) - std::max(from, offsets[i]);
    return narrowed(r, op.inputs[1 + i], begin, length);
  };
  Window result = part_of(first);
  if (first == last) return result;

  // Parts that are cut alike across the axis are joined as they are; else the inputs are, whole.
  std::vector<OpRef> parts = {op.inputs[0], result.node};
  OutputDef joined = r.outdef(result.node);
  bool alike = true;
  for (size_t i = first + 1; i <= last; ++i) {
    Window const part = part_of(i);
    Extents const& extents = r.outdef(part.node).max_sizes;
    for (uint32_t d = 0; d < joined.rank; ++d)
      alike &= d == axis || (part.start[d] == result.start[d] && extents[d] == joined.max_sizes[d]);
    joined.max_sizes[axis] += extents[axis];
    parts.push_back(part.node);
  }
  if (!alike) {
    std::copy_n(op.inputs.begin() + 1 + first, last + 1 - first, parts.begin() + 1);
    joined.max_sizes = op.output.max_sizes;
    joined.max_sizes[axis] = offsets[last + 1] - offsets[first];
    result.start = start;
    result.start[axis] = from - offsets[first];
  }
  if (parts == op.inputs) return {x, start};
  return {r.gen_node(op.name, parts, op.make_output_exemplar(&joined, nullptr)), result.start};
}

Tree offset_into_concat(Tag split, Ref concat, Ref base) {
  return [=](Replacement& r, OpDef const& as) {
    uint32_t const input = uint32_t(START(split)(r)) - 1;
    OutputDef const& d = r.outdef(base(r));
    Extents at = d.max_sizes;
    if (input != 0) {
      ConcatLayout const* const layout = concat_layout(r, concat(r));
      if (!layout || r.outdef(concat(r)).rank != d.rank) {
        log_line("tarsine/src/concat_opt:381:offset_into_concat, not concat, or rank mismatch\n");
        throw std::runtime_error("bad concat_offset");
      }
      if (input >= layout->offsets.size()) {
        log_line("tarsine/src/concat_opt:384:index %d out of range for %d inputs in concat\n", int(input),
                 int(layout->offsets.size() - 1));
        throw std::runtime_error("bad concat_offset");
      }
      at[layout->axis] += layout->offsets[input];
    }
    return r.gen_Shape(as, std::span(at).first(std::min(d.rank, 8u)));
  };
}

}  // namespace rules
