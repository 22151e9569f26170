// Elements to real numbers and back, many at a time and one by one.
#include <benchmark/benchmark.h>

#include <random>

#include "include/interface.h"

namespace {

constexpr size_t n = 16384;

// The seed is fixed, so that runs compare the same numbers. 32 random bits, taken as signed and
// scaled by 2^-24, lie between -128 and 128, which is more than some encodings hold: that of u8
// ends at (255 - 100) * 0.7 = 108.5.
std::vector<float> const real = [] {
  std::mt19937 random(1);
  std::vector<float> all(n);
  for (float& x : all) x = float(int32_t(random())) * 0x1p-24f;
  return all;
}();

void measure(std::string const& name, Interface const& interface) {
  auto const add = [&](char const* what, auto f) {
    // `interface` is kept by reference and used when the benchmark runs, after this function has
    // returned, so it must be an object that lasts, as the constants below do.
    benchmark::RegisterBenchmark((what + name).c_str(), [f, &interface](benchmark::State& state) {
      // Four bytes an element are enough for the widest type here. The codes are written before
      // the clock starts, so that reading finds real ones.
      std::vector<char> codes(n * 4);
      std::vector<float> back(n);
      interface.write_floats(codes.data(), real.data(), n);
      for (auto _ : state) {
        f(interface, codes.data(), back.data());
        benchmark::ClobberMemory();
      }
      state.SetItemsProcessed(int64_t(state.iterations()) * n);
    });
  };
  add("read/", [](Interface const& i, char* codes, float* to) { i.read_floats(to, codes, n); });
  add("read one by one/", [](Interface const& i, char* codes, float* to) {
    for (size_t k = 0, size = i.element_size(); k < n; ++k) to[k] = i.read_float(codes + k * size);
  });
  add("write/", [](Interface const& i, char* codes, float*) { i.write_floats(codes, real.data(), n); });
  add("write one by one/", [](Interface const& i, char* codes, float*) {
    for (size_t k = 0, size = i.element_size(); k < n; ++k) i.write_float(codes + k * size, real[k]);
  });
}

ScaleOffsetInterface<uint8_t> const u8(100, 0.7f);
ScaleOffsetInterface<int8_t> const i8(3, 0.7f);
ScaleOffsetInterface<uint16_t> const u16(30000, 0.01f);
ScaleOffsetInterface<int16_t> const i16(0, 0.01f);
ScaleOffsetInterface<int32_t> const i32(0, 0.01f);
PlainInterface<float> const f32;
PlainInterface<Float16> const f16;
PlainInterface<int32_t> const whole;

// Must stay below the interfaces: objects of one file are initialized in the order in which they
// stand.
bool const registered = [] {
  measure("QUint8", u8);
  measure("QInt8", i8);
  measure("QUInt16", u16);
  measure("QInt16", i16);
  measure("QInt32", i32);
  measure("Float32", f32);
  measure("Float16", f16);
  measure("Int32", whole);
  return true;
}();

}  // namespace
