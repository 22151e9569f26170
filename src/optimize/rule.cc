// The words of the rule language. Each turns its operands into one function of the match.
#include "include/rule.h"

#include <cmath>
#include <memory_resource>

#include "include/log.h"

namespace rules {

static size_t handed_out = 0;
size_t lasting_bytes() { return handed_out; }
// The resource is created with new and never deleted, so pointers from here stay valid even while
// static objects are destroyed at exit. Neither the counter nor the resource is locked: one thread
// at a time.
void* lasting(size_t bytes) {
  handed_out += bytes;
  static auto& memory = *new std::pmr::monotonic_buffer_resource(1 << 16);
  return memory.allocate(bytes);
}

// ---- Values

template <class T> Function<T(Context)> Ex<T>::constant(T value) {
  return [=](Context) { return value; };
}

// Integers are worked out in 64 bits, where nothing traps, and then wrap.
template <class T> Ex<T> Ex<T>::arithmetic(Ex a, Arithmetic what, Ex b) {
  using Integer = std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>;
  using Wide = std::conditional_t<std::is_integral_v<T>, Integer, T>;
  // Unsigned differences wrap when cast back: 3 - 5 on uint32_t gives 4294967294. The width also
  // lets the smallest int32_t be divided by -1: 2147483648 fits into 64 bits and then wraps to
  // -2147483648.
  return [=](Context c) {
    Wide const x = a(c), y = b(c);
    if (what == plus) return T(x + y);
    if (what == minus) return T(x - y);
    if (what == times) return T(x * y);
    // Integer division and remainder by zero both yield 0; floats give infinity or NaN.
    if constexpr (std::is_integral_v<T>)
      return y == 0 ? T(0) : T(what == by ? x / y : x % y);
    else
      return what == by ? x / y : std::fmod(x, y);
  };
}

template <class T> Cond Ex<T>::comparison(Ex a, Comparison what, Ex b) {
  return [=](Context c) {
    T const x = a(c), y = b(c);
    if (what == equal) return x == y;
    if (what == unequal) return x != y;
    return what == less ? x < y : x <= y;
  };
}

// The member templates are defined here, so other files can link against just these instances. For
// DType, OpRef and bool there is no arithmetic.
template class Ex<uint32_t>;
template class Ex<int32_t>;
template class Ex<float>;
template Function<DType(Context)> Ex<DType>::constant(DType);
template Cond Ex<DType>::comparison(Ex, Comparison, Ex);
template Cond Ex<OpRef>::comparison(Ex, Comparison, Ex);
template Function<bool(Context)> Ex<bool>::constant(bool);

// For the notes of a check, what is joined by && in turn is no part by itself.
static bool noted(Context c, Cond const& part) {
  // A part that is itself a conjunction adds its own notes, so the size has grown and the whole
  // gets none: (a && b) && c leaves three notes, for a, b and c. A note keeps the address of its
  // condition, which has to outlive it.
  auto& parts = c.thorough->parts;
  size_t const before = parts.size();
  bool const holds = part(c);
  if (parts.size() == before) parts.push_back({&part, holds});
  return holds;
}
// Inside of other conditions, nothing has to hold.
static bool unnoted(Context c, Cond const& x) {
  size_t const before = c.thorough ? c.thorough->parts.size() : 0;
  bool const holds = x(c);
  if (c.thorough) c.thorough->parts.resize(before);
  return holds;
}

Cond operator&&(Cond a, Cond b) {
  // Normally b runs only if a holds, so a can guard it. A thorough run evaluates both, so there b
  // must also cope with operands for which a is false.
  return [=](Context c) {
    if (!c.thorough) return a(c) && b(c);
    bool const first = noted(c, a), second = noted(c, b);
    return first && second;
  };
}
Cond operator||(Cond a, Cond b) {
  return [=](Context c) {
    if (!unnoted(c, a)) return unnoted(c, b);
    if (c.thorough) unnoted(c, b);
    return true;
  };
}
Cond operator!(Cond a) {
  return [=](Context c) { return !unnoted(c, a); };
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
Size DIM(Ref x, int axis) {  // the slot at the rank is read too: axis 0 of a scalar constant is 1
  return of(x, [i = uint32_t(axis)](OutputDef const& d) {
    // An axis beyond the rank or the array reads as 0, and so does a negative one: -1 turns into
    // 4294967295.
    return i <= d.rank && i < d.max_sizes.size() ? d.max_sizes[i] : 0;
  });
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
Int N_OUTPUTS(Ref x) {
  return [=](Context c) {
    OpDef const& op = c.opdef(x(c));
    return int32_t(Graph::truegraph_n_outputs(op.has(opdef_flag_out) ? c.opdef(c.input(op.id, 0)) : op));
  };
}
Ref OUTPUT(Ref x, Int i) {
  return [=](Context c) { return c.graph.implement_OUTPUT_OF(x(c), i(c), true)->id; };
}
Int CONST_INT(Ref x, int i, int32_t otherwise) {
  return [=](Context c) { return c.getconst_int(x(c), i, otherwise); };
}
Real CONST_FLOAT(Ref x, int i) {
  return [=](Context c) { return c.getconst_float(x(c), i); };
}
// The member is read when the condition is tried, not when the rule is entered, so one table of
// rules serves different configurations.
Cond OPTION(bool optim_config::*option) {
  return [=](Context c) { return c.config.*option; };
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
  // 33 with a multiple of 32 gives 33 + 32 - 1 = 64, while 64 stays as it is. The sum wraps at 32
  // bits: 4294967295 with 32 gives 0.
  return of(a, multiple, [](uint32_t x, uint32_t m) { return m == 0 ? 0 : x % m == 0 ? x : x + m - x % m; });
}
Size IF(Cond when, Size then, Size otherwise) {
  return [=](Context c) {
    bool const holds = unnoted(c, when);
    // In a thorough run the branch not taken is evaluated too, and its value dropped, so one graph
    // exercises both.
    if (c.thorough) (holds ? otherwise : then)(c);
    return (holds ? then : otherwise)(c);
  };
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
// Cut toward zero before the conversion: -2.9 becomes -2, not -3.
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

Tree::Tree(std::string_view name, Trees const& operands, bool more)
    : kind(Kind::op), op(pelk::make_opname(name)), more(more), n_operands_(operands.size()) {
  // The memory is raw, so the operands are constructed in place instead of assigned. It is never
  // given back, so the array outlives this tree.
  auto* const copies = static_cast<Tree*>(lasting(operands.size() * sizeof(Tree)));
  std::uninitialized_copy(operands.begin(), operands.end(), copies);
  operands_ = copies;
}
Tree::Tree(Ref x) : Tree([=](Replacement& r, OpDef const&) { return x(r); }) {}

// Takes the same path as build: it does not look below functions or tagged trees, which build does
// not expand. Elsewhere an op with open-ended inputs cannot be made, as nothing says how many to
// generate.
void check_replacement(Tree const& t) {
  if (t.kind != Tree::Kind::op || !t.tag.empty()) return;
  if (t.more) throw std::invalid_argument(std::string(t.op.view()) + " is made of any number of inputs");
  for (Tree const& operand : t.operands()) check_replacement(operand);
}

// Works from the leaves up, operands from left to right. A tag wins over the op that carries it:
// the matched node is reused and its operands are not looked at. Operands get the same `as` as
// their parent, so an inner op of another shape or type has to be wrapped in shaped, typed or the
// like.
static OpRef build(Tree const& t, Replacement& r, OpDef const& as) {
  if (t.kind == Tree::Kind::function) return t.make(r, as);
  if (!t.tag.empty()) return r.lookup(t.tag);
  std::vector<OpRef> inputs;
  inputs.reserve(t.operands().size());
  for (Tree const& operand : t.operands()) inputs.push_back(build(operand, r, as));
  return r.gen_node(t.op, std::move(inputs), as);
}
OpRef Recipe::build(Replacement& r, OpDef const& as) const { return rules::build(*this, r, as); }

static bool contains(Tree const& t, Tag tag) {
  return t.tag == tag || std::ranges::any_of(t.operands(), [&](Tree const& x) { return contains(x, tag); });
}

// A bad tag is logged and the tree comes back as it was, so the caller goes on without the new
// tag. The last test keeps one tag from naming both an op and something below it.
Tree LET(Tag tag, Tree op) {
  if (tag.empty())
    log_line("tarsine/src/match_op:79:LET tag can't be empty string");
  else if (!op.tag.empty())
    log_line("tarsine/src/match_op:84:LET(\"%s\",...) applied to LET(\"%s\",...)", tag.c_str(),
             op.tag.c_str());
  else if (contains(op, tag))
    log_line("tarsine/src/match_op:88:LET(\"%s\",...) can't be applied to Op containing \"%s\"", tag.c_str(),
             tag.c_str());
  else
    op.tag = tag;
  return op;
}

// x is built just to serve as the model: a plain tag costs a lookup, but a recipe that makes ops
// adds them to the graph.
static Tree described(Recipe x, Replacement::Like what, Recipe t) {
  return [=](Replacement& r, OpDef const& as) {
    OpRef const model = x.build(r, as);
    return t.build(r, r.immed_modifier(model, as, what));
  };
}
Tree like(Recipe x, Recipe t) { return described(x, Replacement::like_both, t); }
Tree shaped(Recipe x, Recipe t) { return described(x, Replacement::like_shape, t); }
Tree typed(Recipe x, Recipe t) { return described(x, Replacement::like_type, t); }

Tree encoded(Ex<DType> type, Int zero_offset, Real stepsize, Recipe t) {
  return [=](Replacement& r, OpDef const& as) {
    OutputDef const model = {.dtype = type(r), .zero_offset = zero_offset(r), .stepsize = stepsize(r)};
    return t.build(r, as.make_output_exemplar(nullptr, &model));
  };
}
Tree ResizeDim(int axis, Size size, Recipe t) {
  return [=](Replacement& r, OpDef const& as) {
    OpDef changed = as.make_output_exemplar(nullptr, nullptr);
    // A size beyond int32_t turns negative and, like an axis out of range, leaves the shape alone.
    // Where 3 - 5 has wrapped to 4294967294, it reads as -2 here and the old extent stays.
    int32_t const extent = int32_t(size(r));
    if (size_t(axis) < changed.output.max_sizes.size() && extent >= 0)
      changed.output.max_sizes[axis] = extent;
    return t.build(r, changed);
  };
}
Tree WITH_MULTI_OUT(uint32_t n, Recipe t) {
  return [=](Replacement& r, OpDef const& as) { return t.build(r, r.immed_WITH_MULTI_OUT(as, n)); };
}
// Count and index travel in a constant shape: OUT(1, 3, t) makes $Out of t and the shape 0, 0, 3,
// 1.
Tree OUT(uint32_t k, uint32_t n, Recipe t) { return Op("$Out", WITH_MULTI_OUT(n, t), gen_Shape(0, 0, n, k)); }

Tree SELECT(Cond when, Recipe then, Recipe otherwise) {
  return [=](Replacement& r, OpDef const& as) {
    bool const holds = when(r);
    if (r.thorough) (holds ? otherwise : then).build(r, as);
    return (holds ? then : otherwise).build(r, as);
  };
}

// ---- Constants

Tree gen_Shape(Size b, Size h, Size w, Size d) {
  return [=](Replacement& r, OpDef const& as) { return r.gen_Shape(as, {4, {b(r), h(r), w(r), d(r)}}); };
}
Tree gen_ShapeOf(Recipe x) {
  return [=](Replacement& r, OpDef const& as) {
    return r.gen_Shape(as, QuickShape::of(r.outdef(x.build(r, as))));
  };
}
Tree gen_ConstScalar_i32(Int x) {
  return [=](Replacement& r, OpDef const& as) { return r.graph.gen_Const_scalar_int32(as, x(r)); };
}
Tree gen_ConstScalar_f32(Real x) {
  return [=](Replacement& r, OpDef const& as) { return r.graph.gen_Const_scalar_float(as, x(r)); };
}

template <class T>
static Tree filled(Ex<T> x, Size n, OpRef (Definitions::*generate)(OpDef const&, T, uint32_t)) {
  return [=](Replacement& r, OpDef const& as) {
    T const value = x(r);
    uint32_t const count = n(r);
    // Reported before the array is generated. The product is taken in 64 bits: 1073741824 elements
    // of 4 bytes are 4294967296, which in 32 bits would be 0.
    r.memory.take(uint64_t(count) * sizeof(T));
    return (r.graph.*generate)(as, value, count);
  };
}
Tree gen_ConstArr_i32(Int x, Size n) { return filled(x, n, &Graph::gen_Const_1D_array_int32); }
Tree gen_ConstArr_f32(Real x, Size n) { return filled(x, n, &Graph::gen_Const_1D_array_float); }

Tree gen_ConstMat_i32(uint32_t rows, std::vector<Int> elements) {
  // Zero rows count as one. Six elements in 2 rows make a matrix of 1, 1, 2, 3; five throw,
  // already when the tree is put together and not when the rule is tried.
  rows = std::max(rows, 1u);
  if (elements.size() % rows != 0) throw std::length_error("matrix with incomplete rows");
  OutputDef const matrix = {4, Int32, {1, 1, rows, uint32_t(elements.size() / rows)}, 0, 1};
  return [=](Replacement& r, OpDef const& as) {
    std::vector<int32_t> values;
    for (Int const& x : elements) values.push_back(x(r));
    return r.graph.gen_Const_int32_common(as, matrix, values.data(), values.size() * sizeof(int32_t));
  };
}

// ---- Splits

Tree AUTOSPLIT(Int axis, Tag split, Size size, Recipe t) {
  return [=](Replacement& r, OpDef const& as) {
    // Axis and size are worked out once, ahead of the split. t is handed over unbuilt and made
    // inside the callback, with the model given there instead of `as`.
    int32_t const along = axis(r), most = int32_t(size(r));
    return r.do_AUTOSPLIT(as, along, split, most, [&](OpDef const& piece) { return t.build(r, piece); });
  };
}
Tree CHANGEDIM_SLICE(Recipe x, Tag split, int axis) {
  return [=](Replacement& r, OpDef const& as) { return r.do_TYPICAL_SLICE(as, x.build(r, as), split, axis); };
}
Tree AUTOSPLIT_SLICE(Recipe x, Recipe start, Recipe size) {
  return [=](Replacement& r, OpDef const& as) {
    // The order in which a call evaluates its arguments is open. The named values put data before
    // start and start before size, so nodes are created in the same order with every compiler.
    OpRef const data = x.build(r, as), from = start.build(r, as);
    return r.do_AUTOSPLIT_SLICE(as, data, from, size.build(r, as));
  };
}
Tree OP_ITER(Recipe subject, Tag split, Int from, Int to, Recipe t) {
  return [=](Replacement& r, OpDef const& as) {
    OpRef const op = subject.build(r, as);
    int32_t const first = from(r);
    return r.do_OP_ITER(as, op, split, first, to(r), [&](OpDef const& each) { return t.build(r, each); });
  };
}

}  // namespace rules
