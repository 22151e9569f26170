// What the remote interface adds to a network. Each benchmark takes turns with its baseline, so that both
// meet the same disturbances, and reports the medians and their `ratio`:
//   image_network_end     beside one copy of its planes: at most 2
//   execute_remotely      beside the graph's own execute, of about 1 ms: at most 1.05
#include <benchmark/benchmark.h>

#include <random>

#include "bench/timing.h"
#include "include/graph_registry.h"
#include "include/kavro_domains.h"
#include "kernels/image_gain.h"
#include "src/remote/image_network.h"
#include "tests/support/silence.h"
#include "tests/support/toy_ops.h"

namespace {

void compare(benchmark::State& bench, auto const& work, auto const& baseline) {
  test::Silence const quiet;  // the messages are formatted and written all the same
  work();
  std::vector<double> own, of_baseline;
  for (auto _ : bench) {
    of_baseline.push_back(seconds_of(baseline));
    own.push_back(seconds_of(work));
    bench.SetIterationTime(own.back());
  }
  bench.counters["us"] = 1e6 * median_of(own);
  bench.counters["baseline_us"] = 1e6 * median_of(of_baseline);
  bench.counters["ratio"] = median_of(own) / median_of(of_baseline);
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

// Ops in a row, with buffers to run on.
struct Chain {
  explicit Chain(uint32_t length) {
    toy_ops();
    OutputDef const def = {4, DType::Float32, {1, 1, 1, floats}};
    uint32_t last = 1;
    bool sound = graph->append_node("Input", last, {}, {{def}}) == 0;
    for (; last <= length; ++last)
      sound &= graph->append_node("ToyNegate", last + 1, {{{last, 0}}}, {{def}}) == 0;
    sound &= graph->append_node("Output", last + 1, {{{last, 0}}}, {}) == 0;
    if (!sound || graph->prepare() != 0) throw std::runtime_error("no such network");
  }
  ~Chain() { graph_registry_remove(id); }

  void run_directly() {
    tarsine_nn_tensordef const in = {1, 1, 1, floats, input.data(), bytes, bytes, uint32_t(DType::Float32)};
    tarsine_nn_tensordef out = {0, 0, 0, 0, output.data(), bytes, 0, 0};
    if (graph->execute({&in, 1}, {&out, 1}) != 0) throw std::runtime_error("a run failed");
  }

  // With a vote before the run and one after it.
  void run_remotely() {
    domains::ExecuteIn fields{};
    fields.id = id;
    fields.n_in = fields.n_out = fields.network_id = fields.power_id = 1;
    fields.vote_option.placeVote = fields.vote_option.releaseVote = 1;
    fields.power_corners = {8, 8, 8};
    domains::InputRecord in = {1, 1, 1, floats, bytes, bytes, uint32_t(DType::Float32)};
    domains::OutputRecord out;
    uint32_t capacity = bytes;
    remote_arg slots[] = {{{&fields, sizeof fields}},     {{&in, sizeof in}},   {{input.data(), bytes}},
                          {{&capacity, sizeof capacity}}, {{&out, sizeof out}}, {{output.data(), bytes}}};
    if (kavro_vul_v2_domains_skel_handle_invoke(0, 0, remote_method(domains::execute, 4, 2), slots) != 0)
      throw std::runtime_error("a run failed");
  }

  uint32_t const id = graph_registry_create();
  std::shared_ptr<TarsineNNGraph> const graph = graph_registry_find(id);
  std::vector<float> input = std::vector<float>(floats, 1), output = input;
};

uint32_t length_of_a_millisecond() {
  constexpr uint32_t length = 100;
  Chain sample(length);
  std::vector<double> times;
  for (int i = 0; i < 11; ++i) times.push_back(seconds_of([&] { sample.run_directly(); }));
  return uint32_t(length * 1e-3 / median_of(times));
}

void execute_remotely(benchmark::State& bench) {
  Chain chain(length_of_a_millisecond());
  compare(
      bench, [&] { chain.run_remotely(); }, [&] { chain.run_directly(); });
}
BENCHMARK(execute_remotely)->Unit(benchmark::kMicrosecond)->UseManualTime();

}  // namespace
