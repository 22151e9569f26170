// Ops that move and convert whole tensors, of 64 M elements and of what stays in the cache, beside a memcpy
// of as many bytes as they read and write.
#include "tests/support/ops.h"

#include <benchmark/benchmark.h>

#include <cstring>

namespace {

using namespace cls;

constexpr kernels::coords small = {1, 32, 64, 64}, large = {1, 512, 1024, 128};

void bytes_moved(benchmark::State& state, size_t read, size_t written) {
  state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(read + written) / 2);
}

void plain_memcpy(benchmark::State& state, size_t bytes) {
  std::vector<char> const from(bytes, 1);
  std::vector<char> to(bytes);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), bytes);
    benchmark::ClobberMemory();
  }
  bytes_moved(state, bytes, bytes);
}

// One op on a tensor of a class.
template <class Out, class In> void measure(std::string const& name, char const* op, float scale = 0.125f) {
  for (auto const& [where, size] : {std::pair(", in the cache", small), std::pair(", large", large)})
    benchmark::RegisterBenchmark((name + where).c_str(), [=, size = size](benchmark::State& state) {
      test::Ops t;
      std::vector<Tensor const*> in = {&t.make<In>(size)};
      if (op == std::string("TableLookup")) in.push_back(&t.make<QuantUint8>({1, 1, 1, 256}));
      DType const type = pelk::tensor_kind<Out>.dtype;
      OpPtr const made = t.make_op(op, in, {{4, type, {size[0], size[1], size[2], size[3]}, 100, scale}});
      if (!made) return state.SkipWithError("no implementation");
      t.run(*made);  // the first run also pays for new memory
      for (auto _ : state) t.run(*made);
      Tensor const& out = *made->get_input_output(0, false);
      bytes_moved(state, in[0]->total_storage_bytes(), out.total_storage_bytes());
    });
}

int const registered = [] {
  for (size_t const bytes : {128 << 10, 64 << 20})
    benchmark::RegisterBenchmark(("memcpy/" + std::to_string(bytes)).c_str(), plain_memcpy, bytes);
  measure<QUint8Crouton, QuantUint8>("flat to croutons", "ForceFormat_Crouton");
  measure<QuantUint8, QUint8Crouton>("croutons to flat", "ForceFormat_Flat");
  measure<QUint16Crouton, QuantUint16>("flat to croutons, 16 bits", "ForceFormat_Crouton");
  measure<QuantUint16, QUint16Crouton>("croutons to flat, 16 bits", "ForceFormat_Flat");
  measure<QuantUint8_TCM, QuantUint8>("into fast memory", "flat_to_vtcm");
  measure<QuantUint8, QuantUint8_TCM>("out of fast memory", "flat_from_vtcm");
  measure<QUint8Crouton_TCM, QUint8Crouton>("croutons into fast memory", "ConvLayer.opt.activations_to_vtcm");
  measure<QUint8Crouton, QUint8Crouton_TCM>("croutons out of it", "ConvLayer.opt.activations_from_vtcm");
  measure<QuantUint8, QuantUint8>("table lookup", "TableLookup");
  measure<QuantUint8, PlainFloat>("quantize", "Quantize");
  measure<PlainFloat, QuantUint8>("dequantize", "Dequantize");
  measure<QuantUint8, QuantUint8>("requantize", "Requantize", 0.25f);
  return 0;
}();

}  // namespace
