// Padding of croutons in VTCM without copies. The result is a table of blocks: those of the image where they
// cover some of it, and one block full of the pad value everywhere else. What lies behind the image in its
// own last blocks has to be of that value too, which "Padzap" sees to.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "internal_includes/window.h"

namespace {

// The table of a tensor in croutons, by the coordinates of its blocks.
struct BlockGrid {
  kernels::view at;
  coords count;

  explicit BlockGrid(LayoutTensor const& t) : at(view_of(t)) {
    for (int i = 0; i < 4; ++i) count[i] = t.shape().max_dims[i] >> at.order.bits[i];
  }
  size_t entry(coords c) const {
    return c[0] * at.entry[0] + c[1] * at.entry[1] + c[2] * at.entry[2] + c[3] * at.entry[3];
  }
};

// The block that "FillCrouton" has filled; null where there is none.
void* block_of_padding(LayoutTensor const& filled) {
  kernels::view const v = view_of(filled);
  return empty(v) ? nullptr : v.blocks[v.find({}).block];
}

}  // namespace

// ---- Windows

// out(c) = in(c + start - before). Whole blocks are lent, so the output begins at the same place in its first
// block as that element does in its own. Channels are only cut: nothing can stand beside them in a block. The
// graph isn't needed, but it is part of the type by which a stored graph names the op.
template <class T>
int slicepad_inplace_alloc_notreally(T& out, T const& in, Shape4 const& before, Shape4 const& start,
                                     Shape4 const& size, T const& zero, Graph&) {
  auto const first_channel = int64_t(start.dims[3]) - before.dims[3];
  if (size.dims != view_of(out).size || first_channel < 0 || first_channel + out.dim(3) > in.dim(3) ||
      !block_of_padding(zero))
    return status::error;

  BlockGrid const from(in);
  coords pad;
  std::array<int64_t, 4> shift;  // in blocks
  for (int i = 0; i < 4; ++i) {
    int64_t const first = int64_t(start.dims[i]) - before.dims[i] + from.at.first[i];
    pad[i] = uint32_t(first) & (from.at.order.extent(i) - 1);
    shift[i] = first >> from.at.order.bits[i];
  }
  out.change_pad(pad);
  BlockGrid const to(out);
  kernels::each_coords(to.count, [&](coords c) {
    coords source;
    bool inside = true;
    for (int i = 0; i < 4; ++i) {
      int64_t const block = c[i] + shift[i];
      inside &= block >= 0 && block < from.count[i];
      source[i] = uint32_t(block);
    }
    out.blocktab_ptr()[to.entry(c)] = inside ? in.blocktab_ptr()[from.entry(source)] : block_of_padding(zero);
  });
  return 0;
}
template <class T>
int slicepad_croutons_inplace_tcm(T&, T const&, Shape4 const&, Shape4 const&, Shape4 const&, T const&) {
  return 0;
}

template <class T> int genpad_inplace_alloc_notreally(T& out, Shape4 const&, T const& zero) {
  void* const padding = block_of_padding(zero);
  std::fill_n(out.blocktab_ptr(), out.blocktab_len(), padding);
  return padding ? 0 : status::error;
}
template <class T> int genpad_croutons_inplace_tcm(T&, Shape4 const&, T const&) { return 0; }

// ---- Behind the last row and column

template <class T> int padzap_inplace_alloc(T& out, T const& in) {
  share_storage(out, in);
  return 0;
}

// Writes 0, as the tensor stores it, wherever its last blocks hold no element of a row or column.
template <class T> int padzap_inplace_impl(T& out, T const&) {
  kernels::view all = view_of(out);
  auto const [b, h, w, d] = all.size;
  for (int i = 1; i < 4; ++i) all.size[i] = out.shape().max_dims[i] - all.first[i];
  uint32_t const zero = out.interface_offset();
  fill(range(all, 1, h, all.size[1] - h), zero);
  fill(range(all, 2, w, all.size[2] - w), zero);
  return 0;
}
template <class T> int padzap_do_nothing(T&, T const&) { return 0; }
// Tensors in other layouts have nothing to overwrite.
template <class T> int padzap_generic(T& out, T const& in) { return assign_front(out, in); }

// Four columns a store, in the last columns of every row and in every column of the last rows.
static float zap_cost(Cost const&, Op const* op) {
  Tensor const& t = output_of(op);
  auto const [b, h, w, d] = t.get_dims_4();
  kernels::layout const& order = view_of(t).order;
  uint32_t const last_columns = (0 - w) >> 2 & (std::max(order.extent(2) / 4, 1u) - 1);
  uint32_t const last_rows = (0 - h) & (order.extent(1) - 1);
  return float((last_columns * h + (w >> 2) * last_rows) * d) / 16 + 100;
}

// Only where whole blocks are full of elements.
static float no_zap_cost(Cost const&, Op const* op) {
  kernels::view const v = view_of(input_of(op));
  bool const full = v.size[1] % v.order.extent(1) == 0 && v.size[2] % v.order.extent(2) == 0;
  return full && starts_at_block(v) ? FREE : 4 * DEFAULT;
}

// ---- Rows

template <class T> static void padzap_ops(char const* name) {
  inplace<padzap_inplace_impl<T>, padzap_inplace_alloc<T>>(name, zap_cost, uses_zel);
  if constexpr (sizeof(ElementOf<T>) < 4)
    inplace<padzap_do_nothing<T>, padzap_inplace_alloc<T>>(name, no_zap_cost, null_exec);
}

void pad_inplace_ops() {
  using namespace cls;
  each_class<QUint8Crouton_TCM, QUint8WideCrouton_TCM, QUint16Crouton_TCM, QInt32Crouton_TCM,
             Int32Crouton_TCM, F16Crouton_TCM>([]<class T>() {
    inplace<slicepad_croutons_inplace_tcm<T>, slicepad_inplace_alloc_notreally<T>>(
        "SlicePad_shape_inplace.tcm", DEFAULT, null_exec);
    inplace<genpad_croutons_inplace_tcm<T>, genpad_inplace_alloc_notreally<T>>("GenPad_inplace.tcm");
    padzap_ops<T>("Padzap.tcm");
  });
  each_class<QUint8Crouton, QUint8WideCrouton, QUint16Crouton, QInt32Crouton, Int32Crouton, F16Crouton>(
      []<class T>() {
        inplace<genpad_croutons_inplace_tcm<T>, genpad_inplace_alloc_notreally<T>>("GenPad_inplace");
        padzap_ops<T>("Padzap");
      });
  op<padzap_generic<QUint8WideCrouton_TCM>>("Padzap.tcm");
  op<padzap_generic<Tensor>>("Padzap");
}
