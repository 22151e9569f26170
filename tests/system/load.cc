// Many clients at once: what each gets is what it would get alone.
//
// KAVRO_VUL_TEST_SECONDS says for how long they go on, 2 by default. For a long time run the program itself,
// since ctest ends a test after five minutes.
#include <atomic>
#include <cstdlib>
#include <numeric>
#include <thread>

#include "include/c_interface.h"
#include "platform/testing.h"
#include "tests/support/client.h"
#include "tests/support/door.h"
#include "tests/support/silence.h"
#include "tests/support/yields.h"

using namespace std::chrono_literals;
using test::Client;

namespace {

std::chrono::duration<double> test_time() {
  char const* const seconds = std::getenv("KAVRO_VUL_TEST_SECONDS");
  return std::chrono::duration<double>(seconds ? std::stod(seconds) : 2);
}

// Little fast memory, so that the time does not go into saving and overwriting it.
constexpr platform::machine small_machine = {.vtcm_bytes = 1 << 20};

// A network as clients hold it, an input, and what must come out.
struct Known {
  Bytes stored, input, result;
};

Known activation_network(coords size, char const* activation, DType type) {
  kernels::encoding const e = {1 / 8.0f, 100};
  Client n;
  n.graph().options.vtcm_mb = 1;
  uint32_t const x = n.input(size, DType::Float32), codes = n.node("Quantize", {x}, size, type, e);
  uint32_t const y = n.node("ForceFormat_Crouton", {codes}, size, type, e);
  uint32_t const z = n.node(activation, {y}, size, type, e);
  n.output({n.node("Dequantize", {n.node("ForceFormat_Flat", {z}, size, type, e)}, size, DType::Float32)});
  std::vector<float> image(size[0] * size[1] * size[2] * size[3]);
  for (size_t i = 0; i < image.size(); ++i) image[i] = float(i * 37 % 1009) / 80 - 6;
  Bytes const input = bytes_of(image), result = n.run({input})[0];
  return {n.graph().stored(), input, result};
}

// Moves its input into the fast memory and back, again and again: so between most of its ops it has data
// there, which whoever takes the memory overwrites.
class MovingNetwork : public Client {
 public:
  MovingNetwork() {
    coords const size = {1, 16, 16, 64};
    graph().options.vtcm_mb = 1;
    uint32_t x = input(size, DType::Float32);
    for (int i = 0; i < 12; ++i)
      x = node("flat_from_vtcm", {node("flat_to_vtcm", {x}, size, DType::Float32)}, size, DType::Float32);
    output({x});
    EXPECT_EQ(prepare(), 0);
    std::vector<float> numbers(16 * 16 * 64);
    std::iota(numbers.begin(), numbers.end(), 1);
    image = bytes_of(numbers);
  }
  Known known() { return {graph().stored(), image, image}; }

  Bytes image;
};

// Convolutions in a row, each wider than the one before.
class ConvolvingNetwork : public Client {
 public:
  ConvolvingNetwork() {
    constexpr kernels::encoding e = {1 / 16.0f, 100};
    coords size = {1, 24, 20, 32};
    graph().options.vtcm_mb = 1;
    uint32_t x = input(size, DType::QUint8, e);
    for (uint32_t const outputs : {64u, 96u, 128u}) {
      std::vector<uint8_t> weights(9 * size[3] * outputs);
      for (size_t i = 0; i < weights.size(); ++i) weights[i] = uint8_t(i * i * 37 >> 4);
      OutputDef const weight_def = def({3, 3, size[3], outputs}, DType::QUint8, {1 / 1024.0f, 128});
      uint32_t const biases = constant(def({1, 1, 1, outputs}, DType::QInt32, {1 / 16384.0f, 0}),
                                       std::vector<int32_t>(outputs, 1000));
      uint32_t const ones = constant<int32_t>(def({1, 1, 1, 2}, DType::Int32), {1, 1}),
                     pad = constant<int32_t>(def({1, 1, 2, 2}, DType::Int32), {1, 1, 1, 1}),
                     groups = constant<int32_t>(def({1, 1, 1, 1}, DType::Int32), {1});
      size[3] = outputs;
      x = node("TKA_Conv2d", {x, constant(weight_def, weights), biases, ones, pad, groups, ones}, size,
               DType::QUint8, e);
    }
    output({x});
    EXPECT_EQ(prepare(), 0);
    std::vector<uint8_t> codes(24 * 20 * 32);
    for (size_t i = 0; i < codes.size(); ++i) codes[i] = uint8_t(i * 101 >> 3);
    image = bytes_of(codes);
    result = run({image})[0];
  }
  Known known() { return {graph().stored(), image, result}; }

  Bytes image, result;
};

// Does something again and again, on a thread that ends with the result.
template <class F> std::jthread repeatedly(F step) {
  return std::jthread([step](std::stop_token stop) {
    uint32_t round = 0;
    do step(round++);
    while (!stop.stop_requested());
  });
}

TEST(LoadThreaded, EveryClientGetsItsOwnResult) {
  std::array const networks = {activation_network({1, 8, 8, 32}, "Relu6", DType::QUint8),
                               activation_network({2, 18, 10, 40}, "Relu", DType::QUint8),
                               activation_network({1, 7, 13, 37}, "Relu6", DType::QUInt16),
                               MovingNetwork().known(), ConvolvingNetwork().known()};
  RemoteClient const client(LIBRARY_WITH_DOOR);
  machine_door const& machine = door_of(LIBRARY_WITH_DOOR);
  machine.configure(small_machine);
  std::atomic<int> wrong = 0, runs = 0, visits = 0;
  auto const deserialize = [&](uint32_t number) {
    return client.deserialize(number, networks[number].stored);
  };
  auto const run = [&](RemoteNetwork const& network) {
    Known const& known = networks[network.network_id];
    RemoteCall call = RemoteClient::execute(network, {known.input}, {uint32_t(known.result.size())});
    wrong += call.on(client.library) != 0 || call.out[1] != known.result;
    ++runs;
  };
  {
    test::Silence const quiet;
    std::array const shared = {deserialize(0), deserialize(1), deserialize(2), deserialize(3),
                               deserialize(4)};
    std::vector<std::jthread> threads;
    for (uint32_t i = 0; i < 8; ++i)
      threads.push_back(repeatedly([&, i](uint32_t round) { run(shared[(i + round) % shared.size()]); }));
    for (uint32_t i = 0; i < 3; ++i)  // these come and go, under the same network ids
      threads.push_back(repeatedly([&, i](uint32_t round) {
        RemoteNetwork const own = deserialize((i + round) % networks.size());
        run(own);
        wrong += client.teardown(own) != 0;
        ++visits;
      }));
    threads.push_back(repeatedly([&](uint32_t) {
      machine.request_release();
      std::this_thread::sleep_for(10ms);
    }));
    std::this_thread::sleep_for(test_time());
    for (std::jthread& t : threads) t.request_stop();
    threads.clear();
    for (RemoteNetwork const& network : shared) wrong += client.teardown(network) != 0;
  }
  machine.configure({});
  EXPECT_EQ(wrong, 0);
  std::printf("%d runs, %d of them by networks that came and went\n", int(runs), int(visits));
}

// Whoever knows the id of a graph may run it, whatever others do with it at that time.
TEST(LoadThreaded, GraphsAreRunWhileTheyAreBuilt) {
  constexpr coords size = {1, 1, 1, 4};
  constexpr uint32_t outputs = 200;  // so that describing them takes a while
  std::atomic<uint32_t> newest = 0;
  std::atomic<int> wrong = 0, runs = 0;
  {
    test::Silence const quiet;
    std::vector<std::jthread> threads;
    threads.push_back(repeatedly([&](uint32_t) {
      Client n;
      newest = n.graph().get_id();
      uint32_t const clamped = n.node("Relu6", {n.input(size, DType::Float32)}, size, DType::Float32);
      n.output(std::vector(outputs, clamped));
      wrong += n.prepare() != 0;
      std::this_thread::yield();
    }));
    for (int i = 0; i < 3; ++i)
      threads.push_back(repeatedly([&](uint32_t) {
        std::array<float, 4> x = {-1, 2, 7, 3}, y[outputs] = {};
        tarsine_nn_tensordef const in = {1, 1, 1, 4, x.data(), sizeof x, sizeof x, 0};
        std::vector<tarsine_nn_tensordef> out;
        for (auto& result : y) out.push_back({0, 0, 0, 0, result.data(), sizeof result, 0, 0});
        if (graph_execute_by_id(newest, {&in, 1}, out) != 0) return;
        wrong += y[outputs - 1] != std::array<float, 4>{0, 2, 6, 3} || out[outputs - 1].depth != 4;
        ++runs;
      }));
    std::this_thread::sleep_for(test_time());
  }
  EXPECT_EQ(wrong, 0);
  EXPECT_GT(runs, 0);
}

void expect_same_when_robbed(Client& network, Bytes const& image, Bytes const& result) {
  test::Taker taker(network.graph());
  size_t const last = taker.steps() - 2;
  for (size_t i = 1; i < last; ++i) taker.come_before(i);
  for (int run = 0; run < 3; ++run) {
    EXPECT_TRUE(network.run({image})[0] == result);
    EXPECT_EQ(test::yields_of(network.graph()), last - 1);
  }
}

TEST(LoadThreaded, FastMemoryIsTakenAwayBeforeEachStep) {
  platform::configure(small_machine);
  MovingNetwork moving;
  expect_same_when_robbed(moving, moving.image, moving.image);
  ConvolvingNetwork convolving;
  expect_same_when_robbed(convolving, convolving.image, convolving.result);
  platform::configure({});
}

}  // namespace
