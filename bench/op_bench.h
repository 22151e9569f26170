// Ops that move or convert a whole tensor, each beside a memcpy that reads and writes as many bytes. The
// column "of_memcpy" is the op's speed as a share of that one's.
//
//   bench::measure<QuantUint8, PlainFloat>("quantize", "Quantize");
#pragma once
#include <benchmark/benchmark.h>

#include "bench/timing.h"
#include "tests/support/ops.h"

namespace bench {

// An op, and the bytes that one run of it reads and writes.
struct Subject {
  OpPtr op;
  size_t bytes_moved;
};

inline void beside_memcpy(benchmark::State& state, test::Ops& t, Subject const& subject) {
  if (!subject.op) return state.SkipWithError("no implementation");
  if (failed(t.run(*subject.op))) return state.SkipWithError("the op fails");  // also pays for new memory
  double const of_op = seconds_of([&] {
    for (auto _ : state) t.run(*subject.op);
  });

  size_t const bytes = subject.bytes_moved / 2;
  std::vector<char> const from(bytes, 1);
  std::vector<char> to(bytes);
  double const of_memcpy = seconds_of([&] {
    for (benchmark::IterationCount i = 0; i < state.iterations(); ++i) {
      benchmark::DoNotOptimize(std::memcpy(to.data(), from.data(), bytes));
      benchmark::ClobberMemory();
    }
  });
  state.SetBytesProcessed(int64_t(state.iterations() * bytes));
  state.counters["of_memcpy"] = of_memcpy / of_op;
}

// A tensor whose blocks follow each other, as they do in a graph; those of `make` lie apart.
template <class T> T& input(test::Ops& t, coords size, kernels::encoding e = {0.125f, 100}) {
  T& tensor = t.make<T>(size, e);
  if (pelk::tensor_kind<T>.blocked()) {
    tensor.change_pad({});  // gives up its blocks
    tensor.allocate_func(*t.graph.allocator);
    test::fill_randomly(tensor);
  }
  return tensor;
}

// make(ops, size) returns the Subject. It is measured on what stays in the cache, and on 64 MB of elements
// that have `element_bytes`.
template <class Make> void measure(std::string const& name, uint32_t element_bytes, Make make) {
  auto const add = [&](char const* where, coords size, int runs) {
    auto const run = [=](benchmark::State& state) {
      test::Ops t;
      beside_memcpy(state, t, make(t, size));
    };
    benchmark::RegisterBenchmark((name + where).c_str(), run)
        ->Iterations(runs)
        ->Unit(benchmark::kMicrosecond);
  };
  add(", in the cache", {1, 32 / element_bytes, 64, 64}, 2000);
  add(", 64 MB", {1, 512 / element_bytes, 1024, 128}, 10);
}

// An op from one tensor to another, whose encoding is the same unless `scale` is given. The smaller of the
// two has the 64 MB.
template <class Out, class In> void measure(std::string const& name, char const* op, float scale = 0.125f) {
  DType const from = pelk::tensor_kind<In>.dtype, to = pelk::tensor_kind<Out>.dtype;
  measure(name, std::min(element_size(from), element_size(to)), [=](test::Ops& t, coords size) {
    Tensor const& in = input<In>(t, size);
    OpPtr made = t.make_op(op, {&in}, {t.def(size, to, {scale, 100})});
    size_t const written = made ? t.result(*made).total_storage_bytes() : 0;
    return Subject{std::move(made), in.total_storage_bytes() + written};
  });
}

}  // namespace bench
