// Many clients at once: what each gets is what it would get alone.
#include <atomic>
#include <numeric>
#include <thread>

#include "include/kavro_domains.h"
#include "platform/testing.h"
#include "tests/support/client.h"
#include "tests/support/silence.h"

using namespace std::chrono_literals;
using test::Client;

namespace {

// A network as clients hold it, an input, and what must come out.
struct Known {
  uint32_t number;  // by which its client knows it
  Bytes stored, input, result;
};

Known known_network(uint32_t number, coords size, char const* activation, DType type) {
  test::Encoding const e = {1 / 8.0f, 100};
  Client n;
  uint32_t const x = n.input(size, DType::Float32), codes = n.node("Quantize", {x}, size, type, e);
  uint32_t const y = n.node("ForceFormat_Crouton", {codes}, size, type, e);
  uint32_t const z = n.node(activation, {y}, size, type, e);
  n.output({n.node("Dequantize", {n.node("ForceFormat_Flat", {z}, size, type, e)}, size, DType::Float32)});
  std::vector<float> image(size[0] * size[1] * size[2] * size[3]);
  for (size_t i = 0; i < image.size(); ++i) image[i] = float(i * (37 + number) % 1009) / 80 - 6;
  Bytes const input = bytes_of(image), result = n.run({input})[0];
  return {number, n.graph().stored(), input, result};
}

// The remote methods, for one network.
class Remote {
 public:
  explicit Remote(Known const& k) : known_(k) {
    EXPECT_EQ(kavro_vul_v2_domains_deserialize({k.number, uint32_t(k.stored.size()), 0, {}}, k.stored, &ids_),
              0);
  }
  ~Remote() { EXPECT_EQ(kavro_vul_v2_domains_teardown({ids_.id, known_.number, ids_.power_id, 0}), 0); }

  bool run_is_right() const {
    Bytes input = known_.input, result(known_.result.size());
    tarsine_nn_tensordef in{}, out{};
    in.data = input.data(), in.data_len = in.data_valid_len = input.size();
    out.data = result.data(), out.data_len = result.size();
    domains::ExecuteIn call{};
    call.id = ids_.id, call.network_id = known_.number, call.power_id = ids_.power_id;
    return kavro_vul_v2_domains_execute(call, {&in, 1}, {&out, 1}) == 0 && result == known_.result;
  }

 private:
  Known const& known_;
  domains::DeserializeOut ids_{};
};

TEST(LoadThreaded, EveryClientGetsItsOwnResult) {
  Known const networks[] = {known_network(1, {1, 8, 8, 32}, "Relu6", DType::QUint8),
                            known_network(2, {1, 31, 17, 40}, "Relu", DType::QUint8),
                            known_network(3, {1, 7, 13, 37}, "Relu6", DType::QUInt16),
                            known_network(4, {2, 50, 20, 64}, "Relu6", DType::QUint8)};
  std::atomic<int> wrong = 0, runs = 0, visits = 0;
  {
    test::Silence const quiet;
    std::vector<std::unique_ptr<Remote>> shared;
    for (Known const& k : networks) shared.push_back(std::make_unique<Remote>(k));
    auto const end = std::chrono::steady_clock::now() + 2s;
    std::vector<std::jthread> clients;
    for (int i = 0; i < 8; ++i)
      clients.emplace_back([&, i] {
        for (int k = i; std::chrono::steady_clock::now() < end; ++k, ++runs)
          wrong += !shared[k % 4]->run_is_right();
      });
    for (int i = 0; i < 3; ++i)  // these come and go
      clients.emplace_back([&, i] {
        for (int k = i; std::chrono::steady_clock::now() < end; ++k, ++visits)
          wrong += !Remote(networks[k % 4]).run_is_right();
      });
    clients.clear();
  }
  EXPECT_EQ(wrong, 0);
  EXPECT_GT(runs, 8);
  EXPECT_GT(visits, 3);
  RecordProperty("runs", runs);
  RecordProperty("visits", visits);
}

// Between most of its ops the network has data in fast memory, which whoever takes it overwrites.
TEST(LoadThreaded, FastMemoryIsTakenAwayInMidRun) {
#ifdef __SANITIZE_THREAD__
  constexpr uint32_t wanted = 100;
#else
  constexpr uint32_t wanted = 1000;
#endif
  coords const size = {1, 32, 32, 64};
  Client n;
  n.graph().options.vtcm_mb = 1;
  uint32_t x = n.input(size, DType::Float32);
  for (int i = 0; i < 12; ++i)
    x = n.node("flat_from_vtcm", {n.node("flat_to_vtcm", {x}, size, DType::Float32)}, size, DType::Float32);
  n.output({x});
  ASSERT_EQ(n.prepare(), 0);
  std::vector<float> image(32 * 32 * 64);
  std::iota(image.begin(), image.end(), 1);
  Bytes const expected = bytes_of(image);

  std::jthread const taker([](std::stop_token stop) {
    while (!stop.stop_requested()) {
      platform::request_release();
      std::this_thread::sleep_for(20us);
    }
  });
  ProfileStat::op_record no_op;
  ProfileStat::yield_record no_yield;
  uint32_t yields = 0;
  auto const end = std::chrono::steady_clock::now() + 60s;
  while (yields < wanted && std::chrono::steady_clock::now() < end) {
    ASSERT_EQ(n.run({expected})[0], expected);
    ProfileStat last{};
    last.ops = &no_op, last.yields = &no_yield;
    ASSERT_EQ(n.graph().get_profiles(&last, 0, false), 0);
    yields += last.n_yields;
  }
  EXPECT_GE(yields, wanted);
}

}  // namespace
