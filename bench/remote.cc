// What the remote interface adds to a network. Each benchmark takes turns with its baseline, so that both
// meet the same disturbances, and reports the medians and their `ratio`:
//   image_network_end     beside one copy of its planes: at most 2
//   execute_remotely      beside the graph's own execute, of about 1 ms: at most 1.05
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <random>

#include "include/graph_registry.h"
#include "include/kavro_domains.h"
#include "kernels/image_gain.h"
#include "src/image_network.h"
#include "tests/support/silence.h"
#include "tests/support/toy_ops.h"

namespace {

double microseconds_of(auto const& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

double median(std::vector<double>& all) {
  std::ranges::nth_element(all, all.begin() + all.size() / 2);
  return all[all.size() / 2];
}

void compare(benchmark::State& bench, auto const& work, auto const& baseline) {
  test::Silence const quiet;  // the messages are formatted and written all the same
  work();
  std::vector<double> own, of_baseline;
  for (auto _ : bench) {
    of_baseline.push_back(microseconds_of(baseline));
    own.push_back(microseconds_of(work));
    bench.SetIterationTime(own.back() / 1e6);
  }
  bench.counters["us"] = median(own);
  bench.counters["baseline_us"] = median(of_baseline);
  bench.counters["ratio"] = median(own) / median(of_baseline);
}

// ---- The image network

struct Planes {
  // Gains from 0.5 on, in a range that is given in their units.
  explicit Planes(uint32_t range) {
    std::minstd_rand random;
    for (uint16_t& gain : from_graph) gain = 8192 + random() % range;
  }
  static tarsine_nn_tensordef def(auto& buffer) {
    return {1, 1, 1, 1, buffer.data(), uint32_t(std::span(buffer).size_bytes()), 0, 0};
  }

  using Words = std::vector<uint16_t>;
  Words from_graph = Words(kernels::gain_plane_bytes / 2), luma_gains = from_graph, chroma_gains = from_graph;
  Words tables = Words(kernels::gain_tables_bytes / 2, 60000);
  std::vector<uint8_t> image = std::vector<uint8_t>(kernels::image_bytes, 100), result = image;
};

// One image stays in the cache; many in turn, as they come from a camera, do not. Gains that lie more than 2
// apart within a few rows take longer.
void image_network_end(benchmark::State& bench) {
  std::vector<Planes> images(bench.range(0), Planes(bench.range(1) ? 57000 : 24000));
  size_t turn = 0;
  auto const finish = [&] {
    Planes& p = images[turn++ % images.size()];
    p.luma_gains = p.from_graph;
    tarsine_nn_tensordef const in[] = {{}, Planes::def(p.image), Planes::def(p.tables)};
    tarsine_nn_tensordef out[] = {Planes::def(p.luma_gains), Planes::def(p.result),
                                  Planes::def(p.chroma_gains)};
    finish_image(in, out);
  };
  auto const copy = [&] {
    Planes& p = images[turn++ % images.size()];
    p.result = p.image;
    p.luma_gains = p.from_graph;
    p.chroma_gains = p.from_graph;
  };
  compare(bench, finish, copy);
}
BENCHMARK(image_network_end)
    ->ArgNames({"images", "wild_gains"})
    ->ArgsProduct({{1, 21}, {0, 1}})
    ->Unit(benchmark::kMicrosecond)
    ->UseManualTime();

// ---- The skeleton

constexpr uint32_t floats = 1 << 16, bytes = floats * sizeof(float);

// Its id.
uint32_t chain_of_ops(uint32_t length) {
  toy_ops();
  uint32_t const id = graph_registry_create();
  auto const graph = graph_registry_find(id);
  OutputDef const def = {4, DType::Float32, {1, 1, 1, floats}};
  uint32_t last = 1;
  bool sound = graph->append_node("Input", last, {}, {{def}}) == 0;
  for (; last <= length; ++last)
    sound &= graph->append_node("ToyNegate", last + 1, {{{last, 0}}}, {{def}}) == 0;
  sound &= graph->append_node("Output", last + 1, {{{last, 0}}}, {}) == 0;
  if (!sound || graph->prepare() != 0) throw std::runtime_error("no such network");
  return id;
}

void execute_remotely(benchmark::State& bench) {
  uint32_t const id = chain_of_ops(100);
  std::vector<float> input(floats, 1), output(floats);
  bool failed = false;

  auto const graph = graph_registry_find(id);
  tarsine_nn_tensordef const in = {1, 1, 1, floats, input.data(), bytes, bytes, uint32_t(DType::Float32)};
  tarsine_nn_tensordef out = {0, 0, 0, 0, output.data(), bytes, 0, 0};
  auto const directly = [&] { failed |= graph->execute({&in, 1}, {&out, 1}) != 0; };

  domains::ExecuteIn fields = {.id = id,
                               .n_in = 1,
                               .n_out = 1,
                               .network_id = 1,
                               .power_id = 1,
                               .vote_mode = domains::vote_per_execute,
                               .vote_option = {1, 1, {}},
                               .power_corners = {8, 8, 8},
                               .priority = 192};
  domains::InputRecord in_record = {1, 1, 1, floats, bytes, bytes, in.dtype};
  domains::OutputRecord out_record;
  uint32_t capacity = bytes;
  remote_arg slots[] = {
      {{&fields, sizeof fields}},     {{&in_record, sizeof in_record}},   {{input.data(), bytes}},
      {{&capacity, sizeof capacity}}, {{&out_record, sizeof out_record}}, {{output.data(), bytes}}};
  auto const remotely = [&] {
    failed |=
        kavro_vul_v2_domains_skel_handle_invoke(0, 0, remote_method(domains::execute, 4, 2), slots) != 0;
  };

  compare(bench, remotely, directly);
  if (failed) bench.SkipWithError("a run failed");
  graph_registry_remove(id);
}
BENCHMARK(execute_remotely)->Unit(benchmark::kMicrosecond)->UseManualTime();

}  // namespace
