// Graph inputs. A caller's data stay where they are; these ops bring them into the graph: whole, or the part
// that is wanted, with padding around it, straight into fast memory.
//
// The last three operands of each are shapes: a selector, whose depth is the number of the graph input; the
// extents that the client declared; and the extents under which it is read, which differ after a reshape.
#include <optional>

#include "include/graph.h"
#include "include/log.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/input_window.h"
#include "internal_includes/transfer.h"
#include "internal_includes/window.h"

namespace {

// The graph input that a selector names; null where there is none, or its data are missing.
LayoutTensor const* graph_input(Graph const& g, Shape4 const& selector) {
  uint32_t const index = selector.dims[3];
  if (index >= g.input_tensors.size()) {
    log_line("tarsine/ops/src/input:27:Graph does not have %d inputs\n", int(index + 1));
    return nullptr;
  }
  auto const* const in = dynamic_cast<LayoutTensor const*>(g.input_tensors[index].get());
  bool const usable = in && view_of(*in).order.flat() && (in->raw_data() || empty(view_of(*in)));
  return usable ? in : nullptr;
}

// Its elements under other extents; nothing where it has too few for them.
std::optional<values> graph_input(Graph const& g, Shape4 const& selector, Shape4 const& extents) {
  LayoutTensor const* const in = graph_input(g, selector);
  auto const [b, h, w, d] = extents.dims;
  if (!in || double(b) * h * w * d > double(in->total_storage_elements())) return std::nullopt;
  return values(kernels::flat(in->blocktab_ptr(), in->interface()->element_size(), extents.dims),
                in->interface());
}

// The very bits of an element, which a pad value of this class holds.
uint32_t raw_pad_bits(cls::Int32 const& pad) {
  uint32_t bits = 0;
  record(pad, bits);
  return bits;
}

}  // namespace

template <class T>
int input_impl(T& out, Shape4 const& selector, Shape4 const&, Shape4 const&, Graph const& g) {
  Tensor const* const in = graph_input(g, selector);
  return in ? assign_reshaped(out, *in) : status::error;
}

// A band of whole rows. Whatever of the output lies above or below the input, or beside the band, becomes 0.
template <class T, class In>
int Input_ContiguousSlice_dma(T& out, Shape4 const& before, Shape4 const& start, Shape4 const& size,
                              Shape4 const& selector, Shape4 const&, Shape4 const& extents, Graph& g) {
  std::optional<values> const in = graph_input(g, selector, extents);
  if (!in) return status::error;
  int64_t const top = int64_t(start.dims[1]) - before.dims[1], height = extents.dims[1];
  int64_t const first = std::clamp<int64_t>(top, 0, height);
  int64_t const end = std::clamp<int64_t>(top + size.dims[1], first, height);
  coords const band = {size.dims[0], uint32_t(end - first), size.dims[2], extents.dims[3]};
  if (band != view_of(out).size) clear(out);
  if (first == end) return 0;

  coords const from = {start.dims[0], uint32_t(first), 0, 0}, to = {0, uint32_t(first - top), 0, 0};
  if (!contains(*in, from, band) || !contains(out, to, band)) return status::error;
  return start_transfer(g.dma, part(out, to, band), part(*in, from, band));
}

// Any window, with the pad value where it reaches beyond the input.
template <class T, class In, class Pad>
int Input_SlicePad_impl(T& out, Shape4 const& before, Shape4 const& start, Shape4 const& size, Pad const& pad,
                        Shape4 const& selector, Shape4 const&, Shape4 const& extents, Graph const& g) {
  std::optional<values> const in = graph_input(g, selector, extents);
  if (in && size.dims[0] == 0) {
    clear(out);
    return 0;
  }
  if (!in || size.dims != view_of(out).size) return status::error;
  uint32_t element;
  if constexpr (std::is_same_v<Pad, cls::Int32>)
    element = raw_pad_bits(pad);
  else
    element = pad_code(out, pad);
  return copy_window(out, *in, before, start, element);
}

void input_ops() {
  using namespace cls;
  op<input_impl<Tensor>>("*Input");
  each_class<PlainFloat, QuantUint8, QuantInt8, QuantInt16>(
      []<class T>() { op<input_impl<T>>("*Input", SNAIL); });

  each_pair<OutIn<QuantUint8_TCM, QuantUint8>, OutIn<QuantInt8_TCM, QuantInt8>,
            OutIn<QuantInt16_TCM, QuantInt16>, OutIn<QuantUint16_TCM, QuantUint16>,
            OutIn<PlainFloat_TCM, PlainFloat>, OutIn<PlainFloat16_TCM, PlainFloat16>>(
      []<class Out, class In>() {
        op<Input_ContiguousSlice_dma<Out, In>>("*InputSlice", DEFAULT, uses_dma);
        op<Input_SlicePad_impl<Out, In, Tensor>>("*InputSlicePad", DEFAULT, uses_zel);
      });
  op<Input_SlicePad_impl<PlainFloat_TCM, PlainFloat, Int32>>("*InputSlicePad", FAST, uses_zel);
}

namespace rules {

// Whether a slice form makes the matched op's type, with these extents, in no more than half of VTCM.
static Cond readable_into_vtcm(Tree slice, std::vector<Size> const& size) {
  Resident const made = {.x = "*", .as = flats, .size = size};
  return implemented({.op = slice, .data = {}, .operands = flats}) && fits_vtcm({made, made});
}

static Cond as_many_elements(Ref a, Ref b) {
  return [=](Context c) {
    auto const elements = [&](OpRef x) {
      auto const& size = c.outdef(x).max_sizes;
      return double(size[0]) * size[1] * size[2] * size[3];
    };
    return elements(a(c)) == elements(b(c));
  };
}

void input_rules() {
  Tree const zeros = gen_Shape(0, 0, 0, 0), own_shape = gen_ShapeOf("*");
  Trees const source = input_operands();

  // One op for each graph input. A reshape only changes the extents under which it is read.
  rule(2000, Op("Input"), DTYPE("*") != Multi, Op("*Input", zeros, own_shape, own_shape));
  rule(2000, Op("Reshape", whole_input()), as_many_elements("*", "orig") && SAME_ENCODING("*", "Inp"),
       Op("*Input", "insel", "orig", own_shape));
  rule(2000, Op("$Out", Op("Input"), "insel"), ALWAYS, Op("*Input", "insel", own_shape, own_shape));
  // It is flat as it is.
  rule(2000, Op("ForceFormat_Flat", whole_input()), same_shape("*", "Inp") && SAME_ENCODING("*", "Inp"),
       "Inp");

  // Rows and columns are cut and padded while the input is read. Unsigned codes may differ in their encoding:
  // where that matters, a "Requantize" has been put behind the window by now.
  Tree const window = Op("SlicePad_shape", whole_input(), "Before", "Start", "Out", "Value");
  auto const read = [&](Tree before, Tree start, Tree size) {
    return Op("*InputSlicePad", before, start, size, "Value", source);
  };
  Cond const unsigned_codes = DTYPE("*") == DTYPE("Inp") && has_unsigned_codes("*");
  Cond const same_codes = unsigned_codes || SAME_ENCODING("*", "Inp");
  Tree const at_once = read("Before", "Start", "Out");
  rule(3000, window,
       same_codes && one_image_all_channels() &&
           (reaches_the_right_edge() || DIM("Out", 2) < DIM("Inp", 2)) && readable_into_vtcm(at_once, {}),
       Op(flats.out_of, at_once));

  // Where images or channels change too, that comes afterwards.
  auto const rows_and_columns = [](Tag x) { return gen_Shape(0, DIM(x, 1), DIM(x, 2), 0); };
  auto const images_and_channels = [](Tag x) { return gen_Shape(DIM(x, 0), 0, 0, DIM(x, 3)); };
  Tree const between = gen_Shape(DIM("Inp", 0), DIM("*", 1), DIM("*", 2), DIM("Inp", 3));
  Tree const first_step = read(rows_and_columns("Before"), rows_and_columns("Start"), between);
  rule(3000, window,
       same_codes && !one_image_all_channels() &&
           readable_into_vtcm(first_step, {DIM("Inp", 0), DIM("*", 1), DIM("*", 2), DIM("Inp", 3)}),
       Op("SlicePad_shape", shaped(between, Op(flats.out_of, first_step)), images_and_channels("Before"),
          images_and_channels("Start"), gen_Shape(DIM("Out", 0), DIM("*", 1), DIM("*", 2), DIM("Out", 3)),
          "Value"));

  // What is read whole goes into VTCM too. Ops that can work there will take the move away.
  Tree const whole = Op("*InputSlice", zeros, zeros, own_shape, source);
  rule(3001, Op("*Input", source), readable_into_vtcm(whole, {}), Op(flats.out_of, whole));
}

}  // namespace rules
