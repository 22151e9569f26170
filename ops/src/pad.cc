// Padding by copying, and the croutons full of a pad value that all other ways of padding start from.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "internal_includes/window.h"

namespace {

// A pad value that is no code yet is a real number.
uint32_t pad_element(Tensor const& out, Tensor const& pad) {
  if (pad.get_dtype_intfc().dtype == DType::Int32) return pad_code(out, pad);
  uint32_t bits = 0;
  out.interface()->write_float(&bits, value(pad));
  return bits;
}

// The output has what is added in front of and behind each axis.
int pad_common(Tensor& out, Tensor const& in, Tensor const& paddings, uint32_t element) {
  Paddings const added(paddings);
  if (!added.make(view_of(out).size, view_of(in).size)) return status::error;
  return copy_window(out, in, Shape4(added.before), Shape4({}), element);
}

}  // namespace

template <class T> int pad_impl(T& out, T const& in, Tensor const& paddings) {
  uint32_t zero = 0;
  out.interface()->write_float(&zero, 0);
  return pad_common(out, in, paddings, zero);
}
template <class T> int pad_value_impl(T& out, T const& in, Tensor const& paddings, Tensor const& pad) {
  return pad_common(out, in, paddings, pad_element(out, pad));
}

// ---- Windows

template <class T>
int slicepad_shape_impl(T& out, T const& in, Shape4 const& before, Shape4 const& start, Shape4 const& size,
                        Tensor const& pad) {
  if (size.dims != view_of(out).size) return status::error;
  return copy_window(out, in, before, start, pad_code(out, pad));
}

static uint32_t first_element(Tensor const& t) {
  uint32_t element = 0;
  std::memcpy(&element, view_of(t).at<void>({}), view_of(t).order.bytes);
  return element;
}

// The pad value is the first element of `zero`.
template <class T, class Zero>
int slicepad_shape_va_impl(T& out, T const& in, Shape4 const& before, Shape4 const& start, Shape4 const& size,
                           Zero const& zero) {
  if (size.dims != view_of(out).size || empty(view_of(zero))) return status::error;
  return copy_window(out, in, before, start, first_element(zero));
}

// Nothing but padding. In main memory it is flat, as most ops want it.
int genpad_flat_impl(Tensor& out, Shape4 const&, Tensor const& zero) {
  if (empty(view_of(zero)) || view_of(zero).order.bytes != view_of(out).order.bytes) return status::error;
  fill(view_of(out), first_element(zero));
  return 0;
}

// A window of croutons that begins in its first block where it does in the input's, so that whole rows of
// blocks are copied. Stored graphs know it as an ordinary op: there the output has its padding already.
template <class T> class AlignedWindow final : public pelk::TypicalOp<slicepad_shape_impl<T>> {
 public:
  using Stored = pelk::TypicalOp<slicepad_shape_impl<T>>;
  using Stored::Stored;
  std::type_info const& get_type_extended() const override { return typeid(Stored); }
  char const* true_name() const override { return typeid(Stored).name(); }

  GraphStatus place() override {
    auto const& before = static_cast<Shape4 const&>(*this->input(1));
    auto const& start = static_cast<Shape4 const&>(*this->input(2));
    kernels::view const in = view_of(*this->input(0));
    coords pad;
    for (int i = 0; i < 4; ++i)
      pad[i] = (in.first[i] + start.dims[i] - before.dims[i]) & (in.order.extent(i) - 1);
    static_cast<T*>(this->output(0))->change_pad(pad);
    return 0;
  }
};

// ---- Pad values

// Fills one block with the low bits of a whole number.
static int fill_block(LayoutTensor& out, Tensor const& pad) {
  if (out.blocktab_len() == 0) return status::error;
  uint32_t const bytes = view_of(out).order.bytes;
  void* block = out.blocktab_ptr()[0];
  fill(kernels::flat(&block, bytes, {1, 1, 1, kernels::crouton_bytes / bytes}), whole_bits(pad));
  return 0;
}
template <class T> int new_crouton_of_zero(T& out, Tensor const& pad) { return fill_block(out, pad); }
template <class T> int crouton_of_zero(T& out, Tensor const& pad) { return fill_block(out, pad); }

// The bits of a half-precision number. One that is too large becomes infinite.
int convert_fp32_to_fp16_to_int32(cls::Int32& out, Tensor const& in) {
  if (empty(view_of(out))) return status::error;
  *view_of(out).at<int32_t>({}) = Float16(value(in)).bits;
  return 0;
}

// ---- Rows

static void pad_ops_by_amounts() {
  using namespace cls;
  op<pad_impl<Tensor>>("Pad");
  op<pad_impl<PlainFloat>>("Pad", SNAIL);
  op<pad_impl<PlainFloat16>>("Pad", SNAIL);
  op<pad_impl<F16Crouton>>("Pad");
  each_class<QUint8Crouton, QUint8WideCrouton, QUint16Crouton>(
      []<class T>() { op<pad_impl<T>>("Pad", SNAIL); });
  each_class<QuantInt32, QInt32Crouton>([]<class T>() { op<pad_impl<T>>("Pad"); });
  each_class<QUint8Crouton, QUint8WideCrouton, Tensor>([]<class T>() { op<pad_value_impl<T>>("Pad_value"); });
  each_class<PlainFloat, PlainFloat16, F16Crouton>(
      []<class T>() { op<pad_value_impl<T>>("Pad_value", SNAIL); });
}

static void window_ops() {
  using namespace cls;
  op<slicepad_shape_impl<Tensor>>("SlicePad_shape", DEFAULT, uses_zel);
  op<slicepad_shape_impl<PlainFloat>>("SlicePad_shape", SNAIL, uses_zel);
  each_class<QUint8Crouton, QUint16Crouton, QInt32Crouton, Int32Crouton, F16Crouton>([]<class T>() {
    using Window = AlignedWindow<T>;
    auto const make = [](pelk::OpIoPtrs const& io, pelk::SimpleOpFactory) {
      return Window::S::value.accepts(io) ? OpPtr(new Window(io)) : OpPtr();
    };
    using Stored = typename Window::Stored;
    uint64_t const flags = std::is_same_v<T, F16Crouton> ? 0 : uint64_t(uses_zel);
    pelk::make_op_custom("SlicePad_shape", {.factory = make,
                                            .type = &typeid(Stored),
                                            .read = pelk::read_op<Stored>,
                                            .cost = FREE,
                                            .flags = flags,
                                            .signature = &Window::S::value});
  });

  // The window, and the crouton with the pad value.
  each_pair<OutIn<QUint8Crouton, QUint8Crouton>, OutIn<QUint8Crouton_TCM, QUint8Crouton>,
            OutIn<QUint8WideCrouton, QUint8WideCrouton>, OutIn<QUint8WideCrouton_TCM, QUint8WideCrouton>,
            OutIn<QuantUint8, QUint8Crouton>, OutIn<QuantUint8_TCM, QUint8Crouton>,
            OutIn<QuantUint8, QUint8WideCrouton>, OutIn<QuantUint8_TCM, QUint8WideCrouton>,
            OutIn<QUint16Crouton, QUint16Crouton>, OutIn<QUint16Crouton_TCM, QUint16Crouton>,
            OutIn<QuantUint16, QUint16Crouton>, OutIn<QuantUint16_TCM, QUint16Crouton>,
            OutIn<QInt32Crouton_TCM, QInt32Crouton>, OutIn<QInt32Crouton, QInt32Crouton>,
            OutIn<QuantInt32, QInt32Crouton>, OutIn<QuantInt32_TCM, QInt32Crouton>,
            OutIn<Int32Crouton_TCM, Int32Crouton>, OutIn<Int32Crouton, Int32Crouton>,
            OutIn<Int32, Int32Crouton>, OutIn<Int32_TCM, Int32Crouton>, OutIn<F16Crouton, F16Crouton>,
            OutIn<F16Crouton_TCM, F16Crouton>, OutIn<PlainFloat16, F16Crouton>,
            OutIn<PlainFloat16_TCM, F16Crouton>>([]<class T, class Zero>() {
    op<slicepad_shape_va_impl<T, Zero>>("SlicePad_shape_inplace", DEFAULT, uses_zel);
  });
}

void pad_ops() {
  using namespace cls;
  pad_ops_by_amounts();
  window_ops();
  op<genpad_flat_impl>("GenPad_inplace", SNAIL);
  op<new_crouton_of_zero<QUint8Crouton>>("FillCrouton", DEFAULT, uses_zel);
  op<new_crouton_of_zero<QUint8WideCrouton>>("FillCrouton", DEFAULT, uses_zel);
  op<new_crouton_of_zero<QUint16Crouton>>("FillCrouton_h", DEFAULT, uses_zel);
  op<crouton_of_zero<QInt32Crouton>>("FillCrouton_w", DEFAULT, uses_zel);
  op<crouton_of_zero<Int32Crouton>>("FillCrouton_w", DEFAULT, uses_zel);
  op<crouton_of_zero<F16Crouton>>("FillCrouton_f16", DEFAULT, uses_zel);
  op<convert_fp32_to_fp16_to_int32>("ConvertFp16Padding");
}
