#include "include/concat_windows.h"

#include "include/log.h"
#include "include/rule_shapes.h"

namespace rules {

namespace {

// ---- Where the inputs of a "Concat" lie in it

struct ConcatOptMemo : OpDefMemoBase {
  uint32_t axis = 0;
  // Where each data input begins along the axis; at last, where all end. Empty where they don't add up.
  std::vector<uint32_t> offsets;

  // The data input that has this place; of empty ones, that behind them.
  size_t input_at(uint32_t place) const {
    return std::upper_bound(offsets.begin(), offsets.end() - 1, place) - offsets.begin() - 1;
  }
};

ConcatOptMemo examine(Context c, OpDef const& op) {
  if (!c.const_element(op.inputs[0], 0)) return {};
  ConcatOptMemo memo;
  memo.axis = c.getconst_int(op.inputs[0], 0);
  QuickShape const all = QuickShape::of(op.output);
  if (memo.axis >= all.rank) {
    log_line("tarsine/src/concat_opt:271:bad concat_dim=%zu for rank=%zu concat", size_t(memo.axis),
             size_t(all.rank));
    return {};
  }
  size_t sum = 0;
  for (OpRef const input : std::span(op.inputs).subspan(1)) {
    OutputDef const& d = c.outdef(input);
    if (d.rank != all.rank) return {};
    memo.offsets.push_back(uint32_t(sum));
    sum += d.max_sizes[memo.axis];
  }
  if (sum != all.dims[memo.axis]) {
    log_line(
        "tarsine/src/concat_opt:296:Concat node %llx: input sizes on dim %d add up to %zu, output size is "
        "%zu",
        op.id.id + 0ull, int(memo.axis), sum, size_t(all.dims[memo.axis]));
    return {};
  }
  memo.offsets.push_back(uint32_t(sum));
  return memo;
}

// Null where x is no sound "Concat". Worked out once, and again when its inputs change.
ConcatOptMemo const* get_concat_memo(Context c, OpRef x) {
  static auto const concat = pelk::make_opname("Concat");
  OpDef const* const op = c.graph.find(x);
  if (!op || op->name != concat || op->inputs.size() < 2) return nullptr;
  if (!c.graph.find_memo<ConcatOptMemo>(x))
    c.graph.add_memo(x, std::make_unique<ConcatOptMemo>(examine(c, *op)));
  ConcatOptMemo const* const memo = c.graph.find_memo<ConcatOptMemo>(x);
  return memo->offsets.empty() ? nullptr : memo;
}

// ---- Windows

// A part of a node, all inside it.
struct Window {
  OpRef node;
  QuickShape start, size;
};

// Whether two windows can be joined along an axis: their nodes are alike on all others, and so are they.
bool line_up(Context c, Window const& a, Window const& b, uint32_t axis) {
  auto const &x = c.outdef(a.node).max_sizes, &y = c.outdef(b.node).max_sizes;
  for (uint32_t d = 0; d < a.size.rank; ++d)
    if (d != axis && (x[d] != y[d] || a.start.dims[d] != b.start.dims[d])) return false;
  return true;
}

// What a window on a "Concat" covers of each input that it meets.
std::vector<Window> parts_of(Window const& window, OpDef const& concat, ConcatOptMemo const& memo) {
  uint32_t const from = window.start.dims[memo.axis], to = from + window.size.dims[memo.axis];
  size_t const last = memo.input_at(to - 1);
  std::vector<Window> parts;
  for (size_t i = memo.input_at(from); i <= last; ++i) {
    uint32_t const begin = std::max(from, memo.offsets[i]), end = std::min(to, memo.offsets[i + 1]);
    Window part = {concat.inputs[1 + i], window.start, window.size};
    part.start.dims[memo.axis] = begin - memo.offsets[i];
    part.size.dims[memo.axis] = end - begin;
    parts.push_back(part);
  }
  return parts;
}

// Finds the same elements as a window on the smallest node that has them all. Joins may read one join
// several times, and so on: each window is looked for once.
class Slicer {
 public:
  explicit Slicer(Replacement& r) : r_(r) {}
  // Deeper than any tiling goes, joins of joins are left as they are.
  Window slice_concat(Window const& window, int levels = 32) {
    ConcatOptMemo const* const memo = levels > 0 ? get_concat_memo(r_, window.node) : nullptr;
    if (!memo) return window;
    std::tuple const key(window.node, window.start.dims, window.size.dims);
    auto const known = found_.find(key);
    return known != found_.end() ? known->second : found_[key] = find(window, *memo, levels);
  }

 private:
  Window find(Window const&, ConcatOptMemo const&, int levels);

  Replacement& r_;
  using Extents = decltype(QuickShape::dims);
  std::map<std::tuple<OpRef, Extents, Extents>, Window> found_;
};

Window Slicer::find(Window const& window, ConcatOptMemo const& join, int levels) {
  OpDef const& concat = r_.opdef(window.node);
  uint32_t const axis = join.axis;
  if (concat.output.rank != window.size.rank) {
    log_line("tarsine/src/concat_opt:433:slice operation applied to concat of different rank");
    return window;
  }
  if (window.size.dims[axis] == 0 || window.start.dims[axis] >= join.offsets.back()) {
    log_line("tarsine/src/concat_opt:453:What? slice selects no concat inputs");
    return window;
  }
  std::vector<Window> parts = parts_of(window, concat, join);
  // A join also converts, so an input that is encoded otherwise keeps one of its own.
  if (parts.size() == 1 && same_encoding(r_.outdef(parts[0].node), concat.output))
    return slice_concat(parts[0], levels - 1);

  // In a grid, every input is a join itself. They get smaller too, if they still fit together then.
  if (std::ranges::all_of(parts, [&](Window const& part) { return get_concat_memo(r_, part.node); })) {
    std::vector<Window> smaller;
    for (Window const& part : parts) smaller.push_back(slice_concat(part, levels - 1));
    if (std::ranges::all_of(smaller, [&](Window const& part) { return line_up(r_, smaller[0], part, axis); }))
      parts = std::move(smaller);
  }

  std::vector<OpRef> inputs = {concat.inputs[0]};
  OutputDef joined = r_.outdef(parts[0].node);
  joined.max_sizes[axis] = 0;
  for (Window const& part : parts) {
    inputs.push_back(part.node);
    joined.max_sizes[axis] += r_.outdef(part.node).max_sizes[axis];
  }
  if (inputs == concat.inputs) return window;
  OpRef const smaller =
      r_.gen_node(concat.name, std::move(inputs), concat.make_output_exemplar(&joined, nullptr));
  return {smaller, parts[0].start, window.size};
}

bool is_zero(QuickShape const& s) {
  return std::ranges::all_of(std::span(s.dims).first(s.rank), [](uint32_t x) { return x == 0; });
}
// Whether a part of a node is all of it, in this encoding.
bool is_all_of(Context c, OpRef x, QuickShape const& start, QuickShape const& size, OutputDef const& as) {
  OutputDef const& d = c.outdef(x);
  return is_zero(start) && std::ranges::equal(std::span(size.dims).first(size.rank), d.dims()) &&
         same_encoding(d, as);
}

// What a "SlicePad_shape" reads of its input, behind `before` elements of padding. Nothing where it is all
// padding.
std::optional<Window> window_read(Context c, Window whole, QuickShape const& before) {
  auto const& extents = c.outdef(whole.node).max_sizes;
  for (uint32_t d = 0; d < whole.size.rank; ++d) {
    if (whole.start.dims[d] >= extents[d]) {
      if (d > 3) log_line("tarsine/src/concat_opt:702:slice shape outside of input");
      return {};
    }
    if (whole.size.dims[d] <= before.dims[d]) return {};
    whole.size.dims[d] = std::min(whole.size.dims[d] - before.dims[d], extents[d] - whole.start.dims[d]);
  }
  return whole;
}

}  // namespace

OpRef slicepad_over_concat(Replacement& r, OpDef const& op) {
  constexpr uint32_t highest_rank = 5;
  auto const shape = [&](int i) { return QuickShape::of(r.outdef(op.inputs[i])); };
  QuickShape before = shape(1);
  Window window = {op.inputs[0], shape(2), shape(3)};
  if (std::max({shape(0).rank, before.rank, window.start.rank, window.size.rank}) > highest_rank)
    return op.id;
  window.start.rank = window.size.rank;

  bool changed = false;
  for (uint32_t d = 0; d < window.size.rank; ++d) {
    uint32_t const cut_off_again = std::min(before.dims[d], window.start.dims[d]);
    before.dims[d] -= cut_off_again;
    window.start.dims[d] -= cut_off_again;
    changed |= cut_off_again != 0;
  }
  if (get_concat_memo(r, window.node))
    if (std::optional<Window> const read = window_read(r, window, before))
      window = Slicer(r).slice_concat(*read);
  if (!changed && window.node == op.inputs[0]) return op.id;
  if (is_zero(before) && is_all_of(r, window.node, window.start, shape(3), op.output)) return window.node;
  OpRef const no_more = r.gen_Shape(op, before), start = r.gen_Shape(op, window.start);
  return r.gen_node(op.name, {window.node, no_more, start, op.inputs[3], op.inputs[4]}, op);
}

std::optional<OpRef> input_that_is(Context c, OpRef x, QuickShape const& start, QuickShape const& size) {
  ConcatOptMemo const* const memo = get_concat_memo(c, x);
  if (!memo || start.dims[memo->axis] >= memo->offsets.back()) return {};
  size_t const i = memo->input_at(start.dims[memo->axis]);
  QuickShape rest = start;
  rest.dims[memo->axis] -= memo->offsets[i];
  OpDef const& join = c.opdef(x);
  OpRef const input = join.inputs[1 + i];
  return is_all_of(c, input, rest, size, join.output) ? std::optional(input) : std::nullopt;
}

Tree offset_into_concat(Tag split, Ref concat, Ref base) {
  auto const moved = [](Replacement& r, OpDef const&, Split_Context index, OpRef concat, OpRef base) {
    QuickShape at = QuickShape::of(r.outdef(base));
    int const input = index.start - 1;  // the axis comes first
    if (input == 0) return at;
    ConcatOptMemo const* const memo = get_concat_memo(r, concat);
    if (!memo || r.outdef(concat).rank != at.rank) {
      log_line("tarsine/src/concat_opt:381:offset_into_concat, not concat, or rank mismatch");
      throw std::runtime_error("bad concat_offset");
    }
    if (size_t(input) >= memo->offsets.size()) {
      log_line("tarsine/src/concat_opt:384:index %d out of range for %d inputs in concat", input,
               int(memo->offsets.size() - 1));
      throw std::runtime_error("bad concat_offset");
    }
    at.dims[memo->axis] += memo->offsets[input];
    return at;
  };
  return SPLIT_CALL(moved, split, concat, base);
}

}  // namespace rules
