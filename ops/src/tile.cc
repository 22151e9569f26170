// One tensor several times over.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/flat_operands.h"

// Along an axis where the extents differ, the first element serves all.
template <class T> int broadcast_impl(T& out, T const& in) {
  if (empty(view_of(in))) return empty(view_of(out)) ? 0 : status::error;
  if (!out.interface()->compare_equal(*in.interface())) return pointwise(out, std::identity(), in);
  copy(view_of(out), view_of(in));
  return 0;
}

// Every element three times in a row.
template <class T> int tile_16_by_depth_thrice(T& out, T const& in) {
  size_t const n = in.total_storage_elements();
  if (out.total_storage_elements() != 3 * n) return status::error;
  auto const flat = [&](LayoutTensor const& t, uint32_t channels) {
    return kernels::flat(t.blocktab_ptr(), t.def().layout.element_bytes(), {1, 1, uint32_t(n), channels});
  };
  copy(flat(out, 3), flat(in, 1));
  return 0;
}

void tile_ops() {
  using namespace cls;
  op<broadcast_impl<Tensor>>("Broadcast");
  each_class<QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, PlainFloat, PlainFloat_TCM>(
      []<class T>() { op<broadcast_impl<T>>("Broadcast", SNAIL, uses_zel); });
  each_class<QuantUint16, QuantUint16_TCM>(
      []<class T>() { op<tile_16_by_depth_thrice<T>>("Tile_depth_thrice", DEFAULT, uses_zel); });
}

namespace rules {

namespace {

// How often the last axes are repeated. Throws std::range_error for what is no constant, or too much of one.
std::array<uint32_t, 4> multiples_of(Context c, OpRef multiples) {
  std::array<uint32_t, 4> all = {1, 1, 1, 1};
  uint32_t const n = c.outdef(multiples).max_sizes[3];
  if (n > 4) throw std::range_error("tiles along more than four axes");
  for (uint32_t i = 0; i < n; ++i) {
    std::optional<double> const times = c.const_element(multiples, int(i));
    if (!times) {
      log_line("tarsine/ops/src/tile:44:Cannot get values of multiples tensor!");
      throw std::range_error("tiles are no constant");
    }
    if (*times > double(c.most_inputs)) throw std::range_error("too many tiles");
    all[4 - n + i] = uint32_t(std::max(1.0, *times));
  }
  return all;
}

// A join for each axis, from the last one on. That of the whole output refuses tiles which do not fill it.
OpRef tile_to_concats(Replacement& r, OpDef const& as, OpRef in, OpRef multiples) {
  std::array<uint32_t, 4> const times = multiples_of(r, multiples);
  OutputDef d = as.output;
  d.max_sizes = r.outdef(in).max_sizes;
  for (int axis = 3; axis >= 0; --axis) {
    if (times[axis] == 1) continue;
    d.max_sizes[axis] *= times[axis];
    bool const last = std::all_of(times.begin(), times.begin() + axis, [](uint32_t n) { return n == 1; });
    std::vector<OpRef> tiles(times[axis] + 1, in);
    tiles[0] = r.graph.gen_Const_int32_vec(as, std::array{int32_t(axis)});
    in = r.gen_node("Concat", std::move(tiles), last ? as : as.make_output_exemplar(&d, nullptr));
  }
  return in;
}

}  // namespace

void tile_rules() {
  rule(1000, Op("TKA_Tile", "In", "Multiples"), ALWAYS, Op("Tile", "In", "Multiples"));
  rule(2002, Op("Tile", "In", "Multiples"), ALWAYS, CALL(tile_to_concats, "In", "Multiples"));

  Tree const thrice = Op("Tile_depth_thrice", "In");
  fixed_encoding({"Tile_depth_thrice"});
  reads_flat(2006, thrice, {"In"});
  split(2008, thrice, 0, 1, {"In"});
  split(2008, thrice, 1, 8, {"In"});
  requantize_behind(thrice);
  push_out(4020, {.op = thrice, .data = {"In"}, .operands = flats});
}

}  // namespace rules
