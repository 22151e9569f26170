// Graph inputs. A caller's data stay where they are; these ops bring them into the graph: whole, or the part
// that is wanted, with padding around it, straight into fast memory.
#include "include/graph.h"
#include "include/log.h"
#include "include/rule_families.h"
#include "internal_includes/window.h"

namespace {

// The graph input that a selector names, as a tensor of the given extents; null where there is none.
struct Source {
  Tensor const* tensor = nullptr;
  void* data = nullptr;
  coords size{};

  Source(Graph const& g, Shape4 const& selector, Shape4 const& extents) {
    uint32_t const index = selector.dims[3];
    if (index >= g.input_tensors.size()) {
      log_line("tarsine/ops/src/input:27:Graph does not have %d inputs\n", int(index + 1));
      return;
    }
    Tensor const* const t = g.input_tensors[index].get();
    size = extents.dims;
    if (t && uint64_t(size[0]) * size[1] * size[2] <= t->total_storage_elements() / std::max(size[3], 1u))
      tensor = t, data = t->raw_data();
  }
  explicit operator bool() const { return data; }
  values elements() {
    return {kernels::flat(&data, tensor->interface()->element_size(), size), tensor->interface()};
  }
};

uint32_t pad_code(Tensor const&, cls::Int32 const& pad) {  // the bits of the element
  uint32_t code = 0;
  return record(pad, code), code;
}

}  // namespace

template <class T>
int input_impl(T& out, Shape4 const& selector, Shape4 const&, Shape4 const&, Graph const& g) {
  uint32_t const index = selector.dims[3];
  if (index >= g.input_tensors.size()) {
    log_line("tarsine/ops/src/input:27:Graph does not have %d inputs\n", int(index + 1));
    return 255;
  }
  Tensor const* const in = g.input_tensors[index].get();
  return in ? pelk::tensor_copy_4d(out, *in), 0 : 255;
}

// Whole rows, which lie together on both sides. The transfer goes on when the op is done.
template <class T, class In>
int Input_ContiguousSlice_dma(T& out, Shape4 const& before, Shape4 const& start, Shape4 const& size,
                              Shape4 const& selector, Shape4 const&, Shape4 const& extents, Graph& g) {
  Source in(g, selector, extents);
  if (!in) return 255;
  if (size.dims != view_of(out).size) return 255;
  values const source = in.elements();
  if (start.dims != before.dims || in.size != size.dims || !out.interface()->compare_equal(*source.codes))
    return copy_window(out, source, before, start, 0);
  return g.dma.do_memcpy(out.raw_data(), in.data, out.total_storage_bytes()), 0;
}

template <class T, class In, class Pad>
int Input_SlicePad_impl(T& out, Shape4 const& before, Shape4 const& start, Shape4 const& size, Pad const& pad,
                        Shape4 const& selector, Shape4 const&, Shape4 const& extents, Graph const& g) {
  Source in(g, selector, extents);
  if (!in || size.dims != view_of(out).size) return 255;
  return copy_window(out, in.elements(), before, start, pad_code(out, pad));
}

void input_ops() {
  using namespace cls;
  op<input_impl<Tensor>>("*Input");
  each_class<PlainFloat, QuantUint8, QuantInt8, QuantInt16>(
      []<class T>() { op<input_impl<T>>("*Input", SNAIL); });
  auto const slice = []<class T, class In>() {
    op<Input_ContiguousSlice_dma<T, In>>("*InputSlice", DEFAULT, uses_dma);
  };
  auto const slice_pad = []<class T, class In>() {
    op<Input_SlicePad_impl<T, In, Tensor>>("*InputSlicePad", DEFAULT, uses_zel);
  };
  slice.operator()<QuantUint8_TCM, QuantUint8>();
  slice.operator()<QuantInt8_TCM, QuantInt8>();
  slice.operator()<QuantInt16_TCM, QuantInt16>();
  slice.operator()<QuantUint16_TCM, QuantUint16>();
  slice.operator()<PlainFloat_TCM, PlainFloat>();
  slice_pad.operator()<QuantUint8_TCM, QuantUint8>();
  slice_pad.operator()<QuantInt8_TCM, QuantInt8>();
  slice_pad.operator()<QuantInt16_TCM, QuantInt16>();
  slice_pad.operator()<PlainFloat_TCM, PlainFloat>();
  op<Input_SlicePad_impl<PlainFloat_TCM, PlainFloat, Int32>>("*InputSlicePad", FAST, uses_zel);
  slice_pad.operator()<QuantUint16_TCM, QuantUint16>();
  slice.operator()<PlainFloat16_TCM, PlainFloat16>();
  slice_pad.operator()<PlainFloat16_TCM, PlainFloat16>();
}

namespace rules {

// Flat tensors of these types can be read right into fast memory, if they take no more than half of it.
static Cond slices(Ref x) {
  return [=](Context c) {
    OutputDef const& d = c.outdef(x(c));
    bool const type = d.dtype != Int32 && d.dtype != QInt32 && element_size(d.dtype) != 0;
    uint64_t bytes = element_size(d.dtype);
    for (int i = 0; i < 4; ++i) bytes *= d.max_sizes[i];
    return type && 2 * bytes <= c.config.vtcm_size;
  };
}
static Size elements(Ref x) { return DIM(x, 0) * DIM(x, 1) * DIM(x, 2) * DIM(x, 3); }

void input_rules() {
  Tree const zeros = gen_Shape(0, 0, 0, 0);
  Trees const selected = list("insel", "orig", "eff");
  rule(2000, Op("Input"), DTYPE("*") != Multi, Op("*Input", zeros, gen_ShapeOf("*"), gen_ShapeOf("*")));
  rule(2000, Op("Reshape", LET("Inp", Op("*Input", selected))),
       elements("*") == elements("orig") && SAME_ENCODING("*", "Inp"),
       Op("*Input", "insel", "orig", gen_ShapeOf("*")));
  rule(2000, Op("$Out", Op("Input"), "insel"), ALWAYS,
       Op("*Input", "insel", gen_ShapeOf("*"), gen_ShapeOf("*")));

  // Slices and pads of an input are done while it is read.
  Tree const padded =
      Op("SlicePad_shape", LET("Inp", Op("*Input", selected)), "Before", "Start", "Out", "Value");
  Cond const codes = DTYPE("Inp") == QUint8 || DTYPE("Inp") == QUInt16 || SAME_ENCODING("*", "Inp");
  Cond const possible = slices("Inp") && slices("*") && codes;
  Cond const only_rows_and_columns = DIM("Out", 0) == 1 && DIM("Before", 0) == 0 &&
                                     DIM("Before", 3) == DIM("Start", 3) && DIM("Out", 3) == DIM("Inp", 3);
  Cond const columns =
      DIM("Out", 2) >= DIM("Inp", 2) + DIM("Before", 2) - DIM("Start", 2) || DIM("Out", 2) < DIM("Inp", 2);
  rule(3000, padded, possible && only_rows_and_columns && columns,
       Op("flat_from_vtcm", Op("*InputSlicePad", "Before", "Start", "Out", "Value", selected)));

  // Where batches or channels change too, that comes afterwards.
  auto const rows_and_columns = [](Tag x) { return gen_Shape(0, DIM(x, 1), DIM(x, 2), 0); };
  auto const others = [](Tag x) { return gen_Shape(DIM(x, 0), 0, 0, DIM(x, 3)); };
  Tree const between = gen_Shape(DIM("Inp", 0), DIM("*", 1), DIM("*", 2), DIM("Inp", 3));
  Tree const read = Op("flat_from_vtcm", Op("*InputSlicePad", rows_and_columns("Before"),
                                            rows_and_columns("Start"), between, "Value", selected));
  rule(3000, padded, possible && !only_rows_and_columns,
       Op("SlicePad_shape", typed("Inp", shaped(between, read)), others("Before"), others("Start"),
          gen_Shape(DIM("Out", 0), DIM("*", 1), DIM("*", 2), DIM("Out", 3)), "Value"));

  rule(3001, Op("*Input", selected), slices("*"),
       Op("flat_from_vtcm", Op("*InputSlice", zeros, zeros, gen_ShapeOf("*"), selected)));
}

}  // namespace rules
