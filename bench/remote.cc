// What the remote interface adds to a network: the image network's end beside one copy of its planes, and an
// execute through the skeleton beside that of the graph itself.
#include <benchmark/benchmark.h>

#include <cstring>

#include "include/graph_registry.h"
#include "include/kavro_domains.h"
#include "kernels/image_gain.h"
#include "tests/support/toy_ops.h"

extern "C" int kavro_vul_v2_domains_skel_handle_invoke(uint32_t, uint32_t, uint32_t method, remote_arg*);

namespace {

struct Quiet {  // while it lives, messages go nowhere
  std::FILE* const before = std::exchange(stdout, std::fopen("/dev/null", "w"));
  ~Quiet() { std::fclose(std::exchange(stdout, before)); }
};

// The planes of several images in turn, as they come from a camera.
struct Planes {
  using Buffer = std::vector<uint8_t>;
  Buffer luma_gains, tables, image, result, chroma_gains;
  Planes()
      : luma_gains(kernels::gain_plane_bytes, 70),
        tables(kernels::gain_tables_bytes, 130),
        image(kernels::image_bytes, 100),
        result(kernels::image_bytes, 1),
        chroma_gains(kernels::gain_plane_bytes, 1) {}
  static tarsine_nn_tensordef def(Buffer& b) { return {1, 1, 1, 1, b.data(), uint32_t(b.size()), 0, 0}; }
};

template <class F> void per_image(benchmark::State& bench, F work) {
  std::vector<Planes> images(bench.range());
  size_t i = 0;
  for (auto _ : bench) work(images[i++ % images.size()]);
}

void copy_planes(benchmark::State& bench) {
  per_image(bench, [](Planes& p) {
    std::memcpy(p.result.data(), p.image.data(), p.image.size());
    std::memcpy(p.chroma_gains.data(), p.luma_gains.data(), p.luma_gains.size());
  });
}
void finish_image(benchmark::State& bench) {
  Quiet const quiet;
  per_image(bench, [](Planes& p) {
    tarsine_nn_tensordef const in[] = {{}, Planes::def(p.image), Planes::def(p.tables)};
    tarsine_nn_tensordef out[] = {Planes::def(p.luma_gains), Planes::def(p.result),
                                  Planes::def(p.chroma_gains)};
    domains::finish_image(in, out);
  });
}
BENCHMARK(copy_planes)->Arg(1)->Arg(40)->UseRealTime();
BENCHMARK(finish_image)->Arg(1)->Arg(40)->UseRealTime();

// A network that takes about a millisecond.
struct Client {
  static constexpr uint32_t floats = 1 << 16;
  Client() : id(graph_registry_create()) {
    toy_ops();
    auto const graph = graph_registry_find(id);
    OutputDef const d = {4, DType::Float32, {1, 1, 1, floats}};
    uint32_t last = 1;
    bool sound = graph->append_node("Input", last, {}, {{d}}) == 0;
    for (; last <= 100; ++last) sound &= graph->append_node("ToyNegate", last + 1, {{{last, 0}}}, {{d}}) == 0;
    sound &= graph->append_node("Output", last + 1, {{{last, 0}}}, {}) == 0;
    if (!sound || graph->prepare() != 0) throw std::runtime_error("no such network");
  }
  ~Client() { graph_registry_remove(id); }

  Quiet const quiet;
  std::vector<float> in = std::vector<float>(floats, 1), out = std::vector<float>(floats);
  uint32_t const bytes = floats * 4;
  uint32_t const id;
};

void run_graph(benchmark::State& bench) {
  Client c;
  tarsine_nn_tensordef const in = {1, 1, 1, Client::floats, c.in.data(), c.bytes, c.bytes, 4};
  tarsine_nn_tensordef out = {1, 1, 1, Client::floats, c.out.data(), c.bytes, c.bytes, 4};
  auto const graph = graph_registry_find(c.id);
  for (auto _ : bench)
    if (graph->execute({&in, 1}, {&out, 1}) != 0) return bench.SkipWithError("failed");
}
void execute_remotely(benchmark::State& bench) {
  Client c;
  domains::ExecuteIn fields{};
  fields.id = c.id, fields.n_in = fields.n_out = fields.network_id = 1;
  domains::InputRecord in = {1, 1, 1, Client::floats, c.bytes, c.bytes, 4};
  domains::OutputRecord out;
  uint32_t capacity = c.bytes;
  remote_arg slots[] = {{{&fields, sizeof fields}}, {{&in, sizeof in}},   {{c.in.data(), c.bytes}},
                        {{&capacity, 4}},           {{&out, sizeof out}}, {{c.out.data(), c.bytes}}};
  for (auto _ : bench)
    if (kavro_vul_v2_domains_skel_handle_invoke(0, 0, remote_method(domains::execute, 4, 2), slots) != 0)
      return bench.SkipWithError("failed");
}
BENCHMARK(run_graph)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(execute_remotely)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
