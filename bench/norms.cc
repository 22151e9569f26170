// Softmax and normalisations, on codes and on floats.
#include "bench/op_bench.h"

namespace {

using namespace cls;
using bench::Subject;

// An op from In to Out with further operands, which `more` makes for so many channels.
template <class Out, class In, class More> void measure(std::string const& name, char const* op, More more) {
  DType const to = pelk::tensor_kind<Out>.dtype;
  // The width of In alone sets the extents, so the 64 MB are those of the input: 512 rows of 8-bit
  // elements, or 256 of 16-bit ones.
  bench::measure(name, element_size(pelk::tensor_kind<In>.dtype), [=](test::Ops& t, coords size) {
    Tensor const& in = bench::input<In>(t, size);
    std::vector<Tensor const*> operands = more(t, size[3]);
    operands.insert(operands.begin(), &in);
    // Steps of 1/256 from 0 let 8-bit codes span 0 to 255/256, which suits the results of a
    // softmax; the norms below get the same encoding.
    OpPtr made = t.make_op(op, operands, {t.def(size, to, {1 / 256.0f, 0})});
    // `made` is null when there is no op to run, and must not be dereferenced then;
    // beside_memcpy() reports that case. The size is read here because the next line moves `made`
    // away.
    size_t const written = made ? t.result(*made).total_storage_bytes() : 0;
    return Subject{std::move(made), in.total_storage_bytes() + written};
  });
}

// Initialising this constant runs the lambda at start-up, which registers the benchmarks.
bool const registered = [] {
  auto const beta = [](test::Ops& t, uint32_t) { return std::vector{t.scalar(1)}; };
  measure<PlainFloat, QuantUint8>("softmax", "Softmax", beta);
  measure<PlainFloat, QuantUint16>("softmax, 16 bits", "Softmax", beta);
  measure<QUint8Crouton, QUint8Crouton>("softmax of croutons", "Softmax_Crouton", beta);
  measure<PlainFloat, PlainFloat>("softmax of floats", "Softmax", beta);

  // Two 16-bit values and one 32-bit value for each channel: a depth of 64 gives 128 and 64
  // elements.
  auto const by_channel = [](test::Ops& t, uint32_t depth) {
    return std::vector<Tensor const*>{&t.make<QuantInt16>({1, 1, 1, 2 * depth}),
                                      &t.make<QuantInt32>({1, 1, 1, depth})};
  };
  measure<QUint8Crouton, QUint8Crouton>("batch norm", "Batchnorm.w1x1x1xd.opt", by_channel);
  measure<QUint16Crouton, QUint16Crouton>("batch norm, 16 bits", "Batchnorm.w1x1x1xd.opt", by_channel);

  auto const parameters = [](test::Ops& t, uint32_t depth) {
    return std::vector<Tensor const*>{&t.make<PlainFloat>({1, 1, 2, depth})};
  };
  measure<QUint8Crouton, QUint8Crouton>("instance norm", "InstanceNorm.Apply", parameters);
  measure<QUint16Crouton, QUint16Crouton>("instance norm, 16 bits", "InstanceNorm.Apply", parameters);
  auto const sums = [](std::string const& name, auto in) {
    using In = decltype(in);
    // The op writes four Int32 for each channel, 1 KB at a depth of 64 beside 128 KB of 8-bit
    // input. So bytes_moved counts the input alone, and the memcpy copies half as much.
    bench::measure(
        name, element_size(pelk::tensor_kind<typename In::type>.dtype), [](test::Ops& t, coords size) {
          Tensor const& x = bench::input<typename In::type>(t, size);
          return Subject{
              t.make_op("InstanceNorm.SumAndSquares_Tile", {&x}, {t.def({1, 1, 4, size[3]}, DType::Int32)}),
              x.total_storage_bytes()};
        });
  };
  sums("sums of squares", std::type_identity<QUint8Crouton>());
  sums("sums of squares, 16 bits", std::type_identity<QUint16Crouton>());
  sums("sums of squares, flat", std::type_identity<QuantUint8>());

  bench::measure("normalisation by pixel", 1, [](test::Ops& t, coords size) {
    Tensor const& x = bench::input<QuantUint8>(t, size);
    // Each call makes another tensor, with one value per pixel, so the op reads four separate
    // ones. The bytes below leave them out.
    auto const factors = [&] { return &t.make<QuantUint16>({size[0], size[1], size[2], 1}, {1, 0}); };
    return Subject{t.make_op("Normalize", {&x, factors(), factors(), factors(), factors()},
                             {t.def(size, DType::QUint8, {1 / 32.0f, 128})}),
                   2 * x.total_storage_bytes()};
  });

  auto const across = [](test::Ops& t, uint32_t) {
    auto& radius = t.make<Int32>({1, 1, 1, 1});
    *view_of(radius).at<int32_t>({}) = 2;
    // One tensor serves as three of the operands.
    Tensor const* const one = &t.make<PlainFloat>({1, 1, 1, 1});
    return std::vector<Tensor const*>{&radius, one, one, one, t.integer(0)};
  };
  measure<QUint8Crouton, QUint8Crouton>("norm by neighbours", "LRN", across);
  return true;
}();

}  // namespace
