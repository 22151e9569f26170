// Ops on two operands, between graphs' usual layouts.
#include "bench/op_bench.h"
#include "internal_includes/ewise_param.h"

namespace {

using namespace cls;
using bench::measure;
using bench::Subject;

// The result's step is twice that of the operands, so a sum fits whatever the codes are: (a - 100)
// / 8 + (b - 100) / 8, in steps of 1/4 from 100, is the code (a + b) / 2. Two codes of 255 give
// 255 again.
constexpr kernels::encoding codes = {0.125f, 100}, result = {0.25f, 100};

// The second operand is as large as the first, but for the axes on which `most` is smaller.
template <class T> auto on_codes(char const* name, Ewise op, coords most = {~0u, ~0u, ~0u, ~0u}) {
  return [=](test::Ops& t, coords size) {
    coords other = size;
    // A limit of ~0u leaves the axis as it is, and 1 makes the operand stretch over it: `channels`
    // turns 1x64x64x32 into 1x1x1x32.
    for (int i = 0; i < 4; ++i) other[i] = std::min(size[i], most[i]);
    Tensor const &a = bench::input<T>(t, size, codes), &b = bench::input<T>(t, other, codes);
    OutputDef const out = t.def(size, pelk::tensor_kind<T>.dtype, result);
    std::vector<Tensor const*> in = {&a, &b};
    // Ops whose names end in "_op" take a third operand, a row of 32-bit words worked out from the
    // definitions of result and operands. For the others `op` goes unused, so "Less" can be given
    // Ewise::add.
    if (std::string_view(name).ends_with("_op")) {
      std::vector<int32_t> const words = elementwise_params(op, out, t.like(a), t.like(b));
      in.push_back(&t.make<Int32>({1, 1, 1, uint32_t(words.size())}));
      std::memcpy(in[2]->raw_data(), words.data(), words.size() * 4);
    }
    // The result has the size and type of the first operand, whose bytes therefore count twice.
    return Subject{t.make_op(name, in, {out}), 2 * a.total_storage_bytes() + b.total_storage_bytes()};
  };
}

constexpr coords channels = {1, 1, 1, ~0u}, number = {1, 1, 1, 1};

bool const registered = [] {
  measure("sum in VTCM", 1, on_codes<QUint8Crouton_TCM>("Add.tcm", Ewise::add));
  measure("sum in VTCM, 16 bits", 2, on_codes<QUint16Crouton_TCM>("Add.tcm", Ewise::add));
  measure("sum, flat", 1, on_codes<QuantUint8>("addsub_op", Ewise::add));
  measure("sum with a vector", 1, on_codes<QUint8Crouton_TCM>("addsub_op", Ewise::add, channels));
  measure("product", 1, on_codes<QUint8Crouton>("mul_op", Ewise::mul));
  measure("product with a number", 1, on_codes<QUint8Crouton>("mul_op", Ewise::mul, number));
  measure("product with a vector", 1, on_codes<QUint8Crouton>("mul_op", Ewise::mul, channels));
  measure("product, 16 bits", 2, on_codes<QUint16Crouton>("mul_op", Ewise::mul));
  measure("maximum", 1, on_codes<QUint8Crouton>("minimax_op", Ewise::maximum));
  measure("maximum, 16 bits", 2, on_codes<QUint16Crouton>("minimax_op", Ewise::maximum));
  measure("sum of floats", 4, on_codes<PlainFloat>("Add", Ewise::add));
  measure("sum of floats with a vector", 4, on_codes<PlainFloat>("BiasAdd", Ewise::add, channels));
  measure("comparison", 1, on_codes<QUint8Crouton_TCM>("Less", Ewise::add));
  measure("sum of half floats", 2, on_codes<PlainFloat16>("Add", Ewise::add));
  measure("sum of half floats in croutons", 2, on_codes<F16Crouton>("Add", Ewise::add));
  return true;
}();

}  // namespace
