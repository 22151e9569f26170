// The words of the rule language. Each turns its operands into one function of the match.
#include "include/rule.h"

#include <memory_resource>

namespace rules {

void* lasting(size_t bytes) {
  static auto& memory = *new std::pmr::monotonic_buffer_resource(1 << 16);
  return memory.allocate(bytes);
}

// ---- Values

template <class T> Function<T(Context)> Ex<T>::constant(T value) {
  return [=](Context) { return value; };
}

template <class T> Ex<T> Ex<T>::arithmetic(Ex a, operation what, Ex b) {
  return [=](Context c) {
    using Integer = std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>;
    using Wide = std::conditional_t<std::is_integral_v<T>, Integer, T>;
    Wide const x = a(c), y = b(c);
    if constexpr (std::is_integral_v<T>)
      if (what == by || what == modulo) return T(y == 0 ? 0 : what == by ? x / y : x % y);
    return T(what == plus ? x + y : what == minus ? x - y : what == times ? x * y : x / y);
  };
}

template <class T> Cond Ex<T>::comparison(Ex a, operation what, Ex b) {
  return [=](Context c) {
    T const x = a(c), y = b(c);
    return what == equal ? x == y : what == unequal ? x != y : what == less ? x < y : x <= y;
  };
}

template class Ex<uint32_t>;
template class Ex<int32_t>;
template class Ex<float>;
template Function<DType(Context)> Ex<DType>::constant(DType);
template Cond Ex<DType>::comparison(Ex, operation, Ex);
template Function<bool(Context)> Ex<bool>::constant(bool);

Cond operator&&(Cond a, Cond b) {
  return [=](Context c) { return c.thorough ? a(c) + b(c) == 2 : a(c) && b(c); };
}
Cond operator||(Cond a, Cond b) {
  return [=](Context c) { return c.thorough ? a(c) + b(c) != 0 : a(c) || b(c); };
}
Cond operator!(Cond a) {
  return [=](Context c) { return !a(c); };
}

// A function of what an operand looks like.
template <class F> static auto of(Ref x, F f) {
  return [=](Context c) { return f(c.outdef(x(c))); };
}

Ex<DType> DTYPE(Ref x) {
  return of(x, [](OutputDef const& d) { return d.dtype; });
}
Size ELEMENTSIZE(Ref x) {
  return of(x, [](OutputDef const& d) { return element_size(d.dtype); });
}
Int ZERO_OFFSET(Ref x) {
  return of(x, [](OutputDef const& d) { return d.dtype == Multi ? 0 : d.zero_offset; });
}
Real STEPSIZE(Ref x) {
  return of(x, [](OutputDef const& d) { return d.stepsize; });
}
Size RANK(Ref x) {
  return of(x, [](OutputDef const& d) { return d.rank; });
}
Size DIM(Ref x, int i) {  // a scalar's extent 0 is 1
  return of(x, [i](OutputDef const& d) { return uint32_t(i) > std::min(d.rank, 7u) ? 0 : d.max_sizes[i]; });
}
Cond SAME_ENCODING(Ref a, Ref b) {
  return [=](Context c) {
    OutputDef const &x = c.outdef(a(c)), &y = c.outdef(b(c));
    return x.dtype == y.dtype &&
           (!is_quantized(x.dtype) || (x.stepsize == y.stepsize && x.zero_offset == y.zero_offset));
  };
}
Int N_INPUTS(Ref x) {
  return [=](Context c) { return int32_t(c.opdef(x(c)).inputs.size()); };
}
Ref INPUT(Ref x, Int i) {
  return [=](Context c) { return c.input(x(c), i(c)); };
}
Int CONST_INT(Ref x, int i) {
  return [=](Context c) { return c.getconst_int(x(c), i); };
}
Real CONST_FLOAT(Ref x, int i) {
  return [=](Context c) { return c.getconst_float(x(c), i); };
}
Int START(Tag split) {
  return [=](Context c) { return c.split(split).start; };
}
Int SIZE(Tag split) {
  return [=](Context c) { return c.split(split).size; };
}

// A function of two numbers.
template <class F> static Size of(Size a, Size b, F f) {
  return [=](Context c) {
    uint32_t const x = a(c);
    return f(x, b(c));
  };
}

Size MIN(Size a, Size b) {
  return of(a, b, [](uint32_t x, uint32_t y) { return std::min(x, y); });
}
Size MAX(Size a, Size b) {
  return of(a, b, [](uint32_t x, uint32_t y) { return std::max(x, y); });
}
Size ROUNDUP(Size a, Size multiple) {
  return of(a, multiple, [](uint32_t x, uint32_t m) { return m == 0 ? 0 : x % m == 0 ? x : x + m - x % m; });
}
Size IF(Cond when, Size a, Size b) {
  return [=](Context c) { return when(c) ? a(c) : b(c); };
}
Real FLOAT(Size x) {
  return [=](Context c) { return float(x(c)); };
}
Real FLOAT(Int x) {
  return [=](Context c) { return float(x(c)); };
}
Size UINT(Real x) {
  return [=](Context c) { return kernels::to_uint(std::trunc(x(c))); };
}
Int INT(Real x) {
  return [=](Context c) { return kernels::to_int(std::trunc(x(c))); };
}
Int INT(Size x) {
  return [=](Context c) { return int32_t(x(c)); };
}
Int INT(Ex<DType> x) {
  return [=](Context c) { return int32_t(x(c)); };
}

// ---- Trees

Tree::Tree(std::string_view name, std::vector<Tree> const& in, bool any)
    : op(pelk::make_opname(name)), more(any), n_operands_(in.size()) {
  operands_ = static_cast<Tree*>(lasting(in.size() * sizeof(Tree)));
  std::uninitialized_copy(in.begin(), in.end(), const_cast<Tree*>(operands_));
}
Tree::Tree(Ref x) : make([=](Replacement& r, OpDef const&) { return x(r); }) {}

OpRef Tree::build(Replacement& r, OpDef const& as) const {
  if (make) return make(r, as);
  if (!tag.empty()) return r.lookup(tag);
  std::vector<OpRef> inputs;
  for (Tree const& t : operands()) inputs.push_back(t.build(r, as));
  return r.gen_node(op, inputs, as);
}

Tree LET(Tag tag, Tree t) { return t.tag = tag, t; }

static Tree described(Tree x, int what, Tree t) {
  return
      [=](Replacement& r, OpDef const& as) { return t.build(r, r.immed_modifier(x.build(r, as), as, what)); };
}
Tree like(Tree x, Tree t) { return described(x, 3, t); }
Tree shaped(Tree x, Tree t) { return described(x, 1, t); }
Tree typed(Tree x, Tree t) { return described(x, 2, t); }

Tree encoded(Ex<DType> type, Int zero_offset, Real stepsize, Tree t) {
  return [=](Replacement& r, OpDef const& as) {
    OutputDef const from{0, type(r), {}, zero_offset(r), stepsize(r)};
    return t.build(r, as.make_output_exemplar(nullptr, &from));
  };
}
Tree SELECT(Cond when, Tree a, Tree b) {
  return [=](Replacement& r, OpDef const& as) { return (when(r) ? a : b).build(r, as); };
}

Tree gen_Shape(Size b, Size h, Size w, Size d) {
  return [=](Replacement& r, OpDef const& as) { return r.gen_Shape(as, std::array{b(r), h(r), w(r), d(r)}); };
}
Tree gen_ShapeOf(Tree x) {
  return [=](Replacement& r, OpDef const& as) {
    OutputDef const& d = r.outdef(x.build(r, as));
    return r.gen_Shape(as, std::span(d.max_sizes).first(std::min(d.rank, 8u)));
  };
}
Tree gen_ConstScalar_i32(Int x) {
  return [=](Replacement& r, OpDef const& as) { return r.graph.gen_Const_scalar_int32(as, x(r)); };
}
Tree gen_ConstScalar_f32(Real x) {
  return [=](Replacement& r, OpDef const& as) { return r.graph.gen_Const_scalar_float(as, x(r)); };
}
Tree gen_ConstArr_i32(Int x, Size n) {
  return [=](Replacement& r, OpDef const& as) {
    int32_t const value = x(r);
    uint32_t const count = n(r);
    r.charge(4ull * count);
    return r.graph.gen_Const_1D_array_int32(as, value, count);
  };
}
Tree gen_ConstArr_f32(Real x, Size n) {
  return [=](Replacement& r, OpDef const& as) {
    float const value = x(r);
    uint32_t const count = n(r);
    r.charge(4ull * count);
    return r.graph.gen_Const_1D_array_float(as, value, count);
  };
}
Tree gen_ConstMat_i32(uint32_t rows, std::vector<Int> elements) {
  uint32_t const n = uint32_t(elements.size()), columns = n / std::max(rows, 1u);
  if (columns * rows != n) throw std::length_error("matrix with incomplete rows");
  return [=](Replacement& r, OpDef const& as) {
    std::vector<int32_t> values;
    for (Int const& x : elements) values.push_back(x(r));
    OutputDef const d = {4, Int32, {1, 1, rows, columns}, 0, 1};
    return r.graph.gen_Const_int32_common(as, d, values.data(), 4 * n);
  };
}

Tree OUT(uint32_t k, uint32_t n, Tree t) {
  Tree const all = [=](Replacement& r, OpDef const& as) { return t.build(r, r.immed_WITH_MULTI_OUT(as, n)); };
  return Op("$Out", all, gen_Shape(0, 0, n, k));
}

Tree AUTOSPLIT(int axis, Tag split, Size size, Tree t) {
  return [=](Replacement& r, OpDef const& as) {
    return r.do_AUTOSPLIT(as, axis, split, size(r), [&](OpDef const& each) { return t.build(r, each); });
  };
}
Tree CHANGEDIM_SLICE(Tree x, Tag split, int axis) {
  return [=](Replacement& r, OpDef const& as) { return r.do_TYPICAL_SLICE(as, x.build(r, as), split, axis); };
}
Tree AUTOSPLIT_SLICE(Tree x, Tree start, Tree size) {
  return [=](Replacement& r, OpDef const& as) {
    OpRef const data = x.build(r, as), from = start.build(r, as);
    return r.do_AUTOSPLIT_SLICE(as, data, from, size.build(r, as));
  };
}
Tree OP_ITER(Tree subject, Tag split, Int from, Int to, Tree t) {
  return [=](Replacement& r, OpDef const& as) {
    OpRef const op = subject.build(r, as);
    int32_t const first = from(r);
    return r.do_OP_ITER(as, op, split, first, to(r), [&](OpDef const& each) { return t.build(r, each); });
  };
}

}  // namespace rules
