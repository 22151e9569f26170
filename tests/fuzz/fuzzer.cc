// Lets libFuzzer search for inputs that do harm:
//
//   fuzzer TARGET FOLDER [-max_total_time=SECONDS ...]   goes on from the seeds and what FOLDER holds
//   fuzzer TARGET FILE                                    tries one input, such as one that was found
//
// libFuzzer is made for another compiler's instrumentation. Ours only calls a function at each branch, so the
// counters are kept here, in the section where libFuzzer looks for further ones.
#include <filesystem>
#include <fstream>

#include "include/graph_registry.h"
#include "platform/testing.h"
#include "tests/fuzz/targets.h"

namespace {

[[gnu::section("__libfuzzer_extra_counters"), gnu::used]] uint8_t counters[1 << 17];

std::vector<Bytes> seeds;

void write_seeds(std::filesystem::path const& folder) {
  std::filesystem::create_directories(folder);
  int number = 0;
  for (Bytes const& seed : seeds)
    std::ofstream(folder / ("seed-" + std::to_string(++number)), std::ios::binary)
        .write(reinterpret_cast<char const*>(seed.data()), seed.size());
}

}  // namespace

extern "C" {

int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*try_one)(uint8_t const*, size_t));
size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);

[[gnu::no_sanitize("address", "undefined")]] void __wrap___sanitizer_cov_trace_pc() {
  // The same wherever the program is loaded.
  uintptr_t const place = uintptr_t(__builtin_return_address(0)) - uintptr_t(counters);
  ++counters[place * 0x9E3779B97F4A7C15 >> 47];
}

// The formats are made of words, and libFuzzer's own changes mostly shift them by bytes. What it keeps are
// mostly inputs that are refused in some new way, so every other change starts from a sound one.
size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned seed) {
  if (seed % 4 == 0 || size < 8) return LLVMFuzzerMutate(data, size, room);
  auto* const bytes = reinterpret_cast<std::byte*>(data);
  Bytes const other =
      fuzz::damaged(seed % 2 ? seeds[seed / 2 % seeds.size()] : Bytes(bytes, bytes + size), seed);
  return std::copy_n(other.begin(), std::min(other.size(), room), bytes) - bytes;
}

// A pool that a memory plan asks for may be refused, as on a small machine. `new` of that much is a finding.
[[gnu::visibility("default")]] char const* __asan_default_options() {
  return "max_allocation_size_mb=64:allocator_may_return_null=1:quarantine_size_mb=32:clear_shadow_mmap_"
         "threshold=16777216";
}
// Or the input that overflowed is not kept.
[[gnu::visibility("default")]] char const* __ubsan_default_options() {
  return "abort_on_error=1:print_stacktrace=1";
}

}  // extern "C"

int main(int argc, char** argv) {
  static fuzz::Target const* target = nullptr;
  for (fuzz::Target const* const t : fuzz::targets)
    if (argc > 2 && argv[1] == std::string_view(t->name)) target = t;
  if (!target) {
    std::fprintf(stderr, "usage: %s TARGET FOLDER|FILE [OPTIONS]\n", argv[0]);
    for (fuzz::Target const* const t : fuzz::targets) std::fprintf(stderr, "  %s\n", t->name);
    return 2;
  }
  platform::configure({.vtcm_bytes = 1 << 20});  // every graph has a copy, which the sanitizer has to watch
  if (std::filesystem::is_regular_file(argv[2])) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);  // the library's last words
  } else {
    if (!std::freopen("/dev/null", "w", stdout)) return 1;
  }
  seeds = target->seeds();
  if (!std::filesystem::is_regular_file(argv[2])) write_seeds(argv[2]);
  graph_registry_create();  // or the power voter's thread starts and ends with every input

  // Weighing the inputs by entropy takes longer than trying them.
  static char timeout[] = "-timeout=60", evenly[] = "-entropic=0";
  std::vector<char*> arguments = {argv[0], timeout, evenly};
  arguments.insert(arguments.end(), argv + 2, argv + argc);
  argc = arguments.size();
  argv = arguments.data();
  return LLVMFuzzerRunDriver(&argc, &argv, [](uint8_t const* data, size_t size) {
    target->take(std::as_bytes(std::span(data, size)));
    return 0;
  });
}
