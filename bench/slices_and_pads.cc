// Slices and pads that have to copy, and croutons that become flat under other extents.
#include "bench/op_bench.h"

namespace {

using namespace cls;
using bench::measure;
using bench::Subject;

// From the second row and the fourth column on, so that no block begins where one of the input does.
template <class T> Subject aligned_slice(test::Ops& t, coords size) {
  Tensor const& in = bench::input<T>(t, {size[0], size[1] + 1, size[2] + 3, size[3]});
  OutputDef d = t.like(in);
  std::ranges::copy(size, d.max_sizes.begin());
  OpPtr op = t.make_op("AlignedSlice", {&in, t.shape({0, 1, 3, 0})}, {d});
  size_t const bytes = op ? t.result(*op).total_storage_bytes() : 0;
  return {std::move(op), 2 * bytes};
}

// A row and a column of padding on each side.
template <class T, class Zero> Subject pad(test::Ops& t, coords size) {
  Tensor const &in = bench::input<T>(t, {size[0], size[1] - 2, size[2] - 2, size[3]}),
               &zero = t.make<Zero>({1, 1, 1, 32});
  OutputDef d = t.like(in);
  std::ranges::copy(size, d.max_sizes.begin());
  OpPtr op = t.make_op("SlicePad_shape_inplace",
                       {&in, t.shape({0, 1, 1, 0}), t.shape({}), t.shape(size), &zero}, {d});
  size_t const bytes = op ? t.result(*op).total_storage_bytes() : 0;
  return {std::move(op), 2 * bytes};
}

template <class T> Subject flatten(test::Ops& t, coords size) {
  Tensor const& in = bench::input<T>(t, size);
  OutputDef d = t.like(in);
  d.max_sizes = {1, 1, 1, size[0] * size[1] * size[2] * size[3]};
  return {t.make_op("Flatten", {&in}, {d}), 2 * in.total_storage_bytes()};
}

bool const registered = [] {
  measure("slice of croutons, columns shifted", 1, aligned_slice<QUint8Crouton>);
  measure("slice of croutons, columns shifted, 16 bits", 2, aligned_slice<QUint16Crouton>);
  measure("pad of croutons", 1, pad<QUint8Crouton, QUint8Crouton>);
  measure("pad of croutons, 16 bits", 2, pad<QUint16Crouton, QUint16Crouton>);
  measure("pad of flat bytes", 1, pad<QuantUint8, QUint8Crouton>);
  measure("flatten croutons", 1, flatten<QUint8Crouton>);
  measure("flatten croutons, 16 bits", 2, flatten<QUint16Crouton>);
  return true;
}();

}  // namespace
