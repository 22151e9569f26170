// The whole way of a network, from its nodes to its result: two convolutions find the letters in a picture.
//
// First the network is put together node by node, prepared, and written to a file. Then a client opens the
// library, hands over that file, and runs the network on pictures. Nothing is trained: the first layer sees
// edges in eight directions, and the second looks for what the first makes of each letter.
#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <numbers>
#include <random>
#include <stdexcept>

#include "examples/remote_client.h"
#include "examples/silence.h"
#include "include/graph_registry.h"

namespace {

constexpr int size = 5, height = 32, width = 72, directions = 8;
constexpr std::string_view letters = "OXTH";
constexpr char const* drawn[][size] = {
    {".###.", "#...#", "#...#", "#...#", ".###."},
    {"#...#", ".#.#.", "..#..", ".#.#.", "#...#"},
    {"#####", "..#..", "..#..", "..#..", "..#.."},
    {"#...#", "#...#", "#####", "#...#", "#...#"},
};

void check(int status, char const* what) {
  if (status != 0) throw std::runtime_error(std::string(what) + " failed with " + std::to_string(status));
}

// ---- Pictures

struct Picture {
  int height, width;
  std::vector<float> ink = std::vector<float>(size_t(height) * width);
  float at(int y, int x) const {
    return y < 0 || x < 0 || y >= height || x >= width ? 0 : ink[y * width + x];
  }
  void draw(size_t letter, int top, int left) {
    for (int y = 0; y < size; ++y)
      for (int x = 0; x < size; ++x) ink[(top + y) * width + left + x] = drawn[letter][y][x] == '#';
  }
};

// ---- The layers' weights, [row, column, input channel, output channel]

struct Weights {
  uint32_t rows, columns, in, out;
  std::vector<float> values = std::vector<float>(size_t(rows) * columns * in * out);
  float& at(int y, int x, int i, int o) { return values[((y * columns + x) * in + i) * out + o]; }
};

// How fast the ink grows in each direction.
Weights edges() {
  Weights w{3, 3, 1, directions};
  for (int d = 0; d < directions; ++d) {
    double const angle = d * std::numbers::pi / 4;
    for (int y = -1; y <= 1; ++y)
      for (int x = -1; x <= 1; ++x)
        w.at(y + 1, x + 1, 0, d) = float(std::cos(angle) * x + std::sin(angle) * y);
  }
  return w;
}

// For each letter: where its edges are, and a little against edges anywhere else. The letter itself gives 1.
Weights shapes() {
  constexpr int seen = size + 2;  // edges reach one pixel further
  constexpr float dislike = 0.6f;
  Weights w{seen, seen, directions, uint32_t(letters.size())}, edge = edges();
  for (size_t letter = 0; letter < letters.size(); ++letter) {
    Picture picture{seen, seen};
    picture.draw(letter, 1, 1);
    float own = 0;
    for (int y = 0; y < seen; ++y)
      for (int x = 0; x < seen; ++x)
        for (int d = 0; d < directions; ++d) {
          float sum = 0;
          for (int i = 0; i < 9; ++i)
            sum += edge.at(i / 3, i % 3, 0, d) * picture.at(y + i / 3 - 1, x + i % 3 - 1);
          float const response = std::max(sum, 0.0f);
          w.at(y, x, d, int(letter)) = response - dislike;
          own += response * (response - dislike);
        }
    for (size_t i = letter; i < w.values.size(); i += letters.size()) w.values[i] /= own;
  }
  return w;
}

// ---- Whoever prepares a network

class Builder {
 public:
  explicit Builder(TarsineNNGraph& g) : graph_(g) {}

  InputDef node(char const* op, std::vector<InputDef> const& inputs, std::vector<OutputDef> const& out) {
    check(graph_.append_node(op, ++last_, inputs, out), op);
    return {last_, 0};
  }
  template <class T> InputDef constant(OutputDef const& def, std::vector<T> const& data) {
    check(graph_.append_const_node(++last_, def, data.data(), data.size() * sizeof(T)), "a constant");
    return {last_, 0};
  }
  InputDef ints(std::array<uint32_t, 4> extents, std::vector<int32_t> const& values) {
    return constant(OutputDef{4, DType::Int32, {extents[0], extents[1], extents[2], extents[3]}}, values);
  }

  // A convolution with a ReLU, in codes of 8 bits, of an output as large as its input.
  InputDef layer(InputDef in, float in_step, Weights const& w, float bias, OutputDef const& out) {
    auto const [least, most] = std::minmax_element(w.values.begin(), w.values.end());
    float const step = std::max(-*least, *most) / 127;
    std::vector<uint8_t> codes;
    for (float const x : w.values) codes.push_back(uint8_t(128 + std::lround(x / step)));
    std::vector<int32_t> const biases(w.out, int32_t(std::lround(bias / (in_step * step))));
    int32_t const above = int32_t(w.rows / 2), left = int32_t(w.columns / 2);

    InputDef const sum =
        node("TKA_Conv2d",
             {in, constant(OutputDef{4, DType::QUint8, {w.rows, w.columns, w.in, w.out}, 128, step}, codes),
              constant(OutputDef{4, DType::QInt32, {1, 1, 1, w.out}, 0, in_step * step}, biases),
              ints({1, 1, 1, 2}, {1, 1}), ints({1, 1, 2, 2}, {above, above, left, left}),
              ints({1, 1, 1, 1}, {1}), ints({1, 1, 1, 2}, {1, 1})},
             {out});
    return node("TKA_Relu", {sum}, {out});
  }

 private:
  TarsineNNGraph& graph_;
  uint32_t last_ = 0;
};

constexpr float threshold = 0.8f;  // the other letters stay below

void write_network(char const* path) {
  uint32_t const graph_id = graph_registry_create();
  auto const graph = graph_registry_find_graph(graph_id);
  auto const codes = [](uint32_t channels, float most) {
    return OutputDef{4, DType::QUint8, {1, height, width, channels}, 0, most / 255};
  };
  OutputDef const ink = codes(1, 1), edge = codes(directions, 4),
                  found = codes(letters.size(), 1 - threshold);
  OutputDef const picture = {4, DType::Float32, {1, height, width, 1}};
  OutputDef const result = {4, DType::Float32, {1, height, width, uint32_t(letters.size())}};

  Builder network(*graph);
  InputDef x = network.node("Input", {}, {picture});
  x = network.node("TKA_Quantize", {x}, {ink});
  x = network.layer(x, ink.stepsize, edges(), 0, edge);
  x = network.layer(x, edge.stepsize, shapes(), -threshold, found);
  x = network.node("TKA_Dequantize", {x}, {result});
  network.node("Output", {x}, {});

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

// Letters at random, one for each cell of a grid and never side by side. `names` has them where their middle
// is.
Picture random_picture(std::mt19937& random, std::string& names) {
  constexpr int cell = size + 4;  // with a free row and column at either side
  Picture picture{height, width};
  names.assign(picture.ink.size(), ' ');
  auto const below = [&](int n) { return int(random() % unsigned(n)); };
  for (int top = 0; top + cell <= height; top += cell)
    for (int left = 0; left + cell <= width; left += cell) {
      size_t const letter = size_t(below(int(letters.size())));
      int const y = top + 1 + below(cell - size - 1), x = left + 1 + below(cell - size - 1);
      picture.draw(letter, y, x);
      names[(y + size / 2) * width + x + size / 2] = letters[letter];
    }
  return picture;
}

// What the network found, in the same form.
std::string names_in(Bytes const& result) {
  std::string names(size_t(height) * width, ' ');
  for (size_t i = 0; i < names.size(); ++i)
    for (size_t letter = 0; letter < letters.size(); ++letter)
      if (record_of<float>(result, i * letters.size() + letter) > (1 - threshold) / 2)
        names[i] = letters[letter];
  return names;
}

void run_network(char const* path, char const* library) {
  RemoteClient const client(library);
  RemoteNetwork const network = client.deserialize(1, read_file(path));
  check(network.status, "reading the network");

  constexpr int runs = 201;
  std::mt19937 random(1);
  std::vector<double> microseconds;
  for (int i = 0; i < runs; ++i) {
    std::string drawn_names;
    Picture const picture = random_picture(random, drawn_names);
    RemoteCall run = RemoteClient::execute(network, {bytes_of(picture.ink)},
                                           {uint32_t(picture.ink.size() * letters.size() * sizeof(float))});
    {
      Silence const quiet;
      auto const start = std::chrono::steady_clock::now();
      check(run.on(client.library), "a run");
      microseconds.push_back(
          std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
    }

    std::string const found = names_in(run.out[1]);
    if (i == 0)
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x)
          std::putchar(found[y * width + x] != ' ' ? found[y * width + x] : picture.at(y, x) > 0 ? '.' : ' ');
        std::putchar('\n');
      }
    if (found != drawn_names) throw std::runtime_error("a letter was missed, or seen where none is");
  }
  check(client.teardown(network), "teardown");

  std::nth_element(microseconds.begin(), microseconds.begin() + runs / 2, microseconds.end());
  std::printf("\nThe network named every letter in %d pictures, in %.0f us each (median)\n", runs,
              microseconds[runs / 2]);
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
