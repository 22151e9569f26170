// The whole way of a network, from its nodes to its result.
//
// First it is put together node by node, prepared, and written to a file. Then a client opens the library,
// hands over that file, and runs the network on an image: real numbers become codes of 8 bits, go through an
// activation, and come back as real numbers.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "examples/remote_client.h"
#include "examples/silence.h"
#include "include/graph_registry.h"

namespace {

constexpr uint32_t height = 224, width = 224, channels = 3, elements = height * width * channels;
constexpr float step = 8.0f / 255;  // the codes stand for -4 to 4

void check(int status, char const* what) {
  if (status != 0) throw std::runtime_error(std::string(what) + " failed with " + std::to_string(status));
}

// ---- Whoever prepares a network

void write_network(char const* path) {
  uint32_t const graph_id = graph_registry_create();
  auto const graph = graph_registry_find_graph(graph_id);
  OutputDef const image = {4, DType::Float32, {1, height, width, channels}};
  OutputDef const codes = {4, DType::QUint8, {1, height, width, channels}, 128, step};

  uint32_t last = 0;
  auto const node = [&](char const* op, std::vector<InputDef> const& inputs,
                        std::vector<OutputDef> const& out) {
    check(graph->append_node(op, ++last, inputs, out), op);
    return InputDef{last, 0};
  };
  InputDef const in = node("Input", {}, {image});
  InputDef const quantized = node("Quantize", {in}, {codes});
  InputDef const activated = node("HardSwish", {quantized}, {codes});
  InputDef const result = node("Dequantize", {activated}, {image});
  node("Output", {result}, {});

  check(graph->prepare(), "preparation");
  Bytes const prepared = graph->stored();
  std::ofstream file(path, std::ios::binary);
  if (!file.write(reinterpret_cast<char const*>(prepared.data()), prepared.size()).flush())
    throw std::runtime_error(std::string("can't write ") + path);
  graph_registry_remove(graph_id);
}

// ---- Whoever runs it

Bytes read_file(char const* path) {
  std::ifstream file(path, std::ios::binary);
  std::vector<char> const all{std::istreambuf_iterator<char>(file), {}};
  return bytes_of(all);
}

void run_network(char const* path, char const* library) {
  std::vector<float> image(elements);
  for (uint32_t i = 0; i < elements; ++i) image[i] = 3.9f * std::sin(0.001f * float(i));

  RemoteClient const client(library);
  RemoteNetwork const network = client.deserialize(1, read_file(path));
  check(network.status, "reading the network");
  RemoteCall run = RemoteClient::execute(network, {bytes_of(image)}, {elements * sizeof(float)});
  check(run.on(client.library), "the first run");
  std::vector<double> latencies;  // in microseconds
  for (Silence const quiet; latencies.size() < 301;) {
    auto const start = std::chrono::steady_clock::now();
    check(run.on(client.library), "running it again");
    latencies.push_back(
        std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
  }
  check(client.teardown(network), "teardown");
  std::ranges::nth_element(latencies, latencies.begin() + latencies.size() / 2);

  float worst = 0;
  for (uint32_t i = 0; i < elements; ++i) {
    float const x = image[i], expected = x * std::fmin(std::fmax(x + 3, 0.0f), 6.0f) / 6;
    worst = std::fmax(worst, std::fabs(record_of<float>(run.out[1], i) - expected));
  }
  std::printf(
      "\n%u x %u x %u elements in %.0f us, the median of %zu runs; the largest error is %.4f, with codes "
      "%.4f apart\n",
      height, width, channels, latencies[latencies.size() / 2], latencies.size(), worst, step);
  if (!(worst < 1.5f * step)) throw std::runtime_error("wrong result");
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "usage: %s LIBRARY FILE\n", argv[0]);
    return 2;
  }
  try {
    write_network(argv[2]);
    run_network(argv[2], argv[1]);
  } catch (std::exception const& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
