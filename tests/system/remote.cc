// The whole library, as its clients see it.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <thread>

#include "kernels/image_gain.h"
#include "tests/support/client.h"
#include "tests/support/door.h"

namespace {

// Copies its input.
Bytes copying_network(coords size, DType type = DType::Float32) {
  test::Client n;
  n.output({n.node("Nop", {n.input(size, type)}, size, type)});
  EXPECT_EQ(n.prepare(), 0);
  return n.graph().stored();
}
std::vector<float> numbers(uint32_t n) {
  std::vector<float> all(n);
  for (uint32_t i = 0; i < n; ++i) all[i] = float(i) - 0.5f;
  return all;
}

}  // namespace

TEST(RemoteInterface, RunsANetwork) {
  RemoteClient const client(LIBRARY);
  RemoteCall open(domains::open, domains::OpenIn{5}, std::vector<char>{'f', 'i', 'l', 'e', 0});
  open.out_handles = {0};
  ASSERT_EQ(open.on(client.library), 0);
  EXPECT_EQ(open.out_handles[0], 0xdeadc0de);

  RemoteNetwork const network = client.deserialize(7, copying_network({1, 1, 1, 100}));
  ASSERT_EQ(network.status, 0);
  EXPECT_NE(network.id, 0u);
  Bytes const in = bytes_of(numbers(100));
  for (int times = 0; times < 2; ++times) {
    RemoteCall run = RemoteClient::execute(network, {in}, {512});
    ASSERT_EQ(run.on(client.library), 0);
    auto const result = record_of<domains::OutputRecord>(run.out[0]);
    EXPECT_EQ(result.depth, 100u);
    EXPECT_EQ(result.data_valid_len, 400u);
    EXPECT_EQ(result.dtype, uint32_t(DType::Float32));
    run.out[1].resize(400);
    EXPECT_EQ(run.out[1], in);
  }
  EXPECT_EQ(RemoteClient::execute(network, {in}, {399}).on(client.library), 6);
  EXPECT_EQ(RemoteClient::execute(network, {in}, {512, 512}).on(client.library), -1);

  EXPECT_EQ(client.teardown(network), 0);
  EXPECT_EQ(client.teardown(network), -1);
  EXPECT_EQ(RemoteClient::execute(network, {in}, {512}).on(client.library), -1);
  RemoteCall close(domains::close);
  close.in_handles = open.out_handles;
  EXPECT_EQ(close.on(client.library), 0);
}

TEST(RemoteInterface, RefusesCallsThatDoNotFit) {
  RemoteClient const client(LIBRARY);
  EXPECT_EQ(client.library.invoke(0, remote_method(5, 0, 0), nullptr), domains::no_such_method);
  EXPECT_EQ(client.library.invoke(0, remote_method(31, 0, 0), nullptr), domains::no_such_method);

  RemoteNetwork const network = client.deserialize(7, copying_network({1, 1, 1, 4}));
  RemoteCall const run = RemoteClient::execute(network, {Bytes(16)}, {16});
  RemoteCall open(domains::open, domains::OpenIn{2}, std::vector<char>{'a', 0});
  open.out_handles = {0};
  RemoteCall teardown(domains::teardown, domains::TeardownIn{});
  RemoteCall deserialize(domains::deserialize, domains::DeserializeIn{7, 64, 0, {}}, std::vector<char>(64));
  deserialize.out = {Bytes(sizeof(domains::DeserializeOut))};

  auto const with = [](RemoteCall c, auto change) { return change(c), c; };
  auto const set = [](Bytes& b, size_t word, uint32_t value) { std::memcpy(&b[word * 4], &value, 4); };
  struct {
    char const* what;
    RemoteCall call;
  } const wrong[] = {
      {"open without text", with(open, [&](RemoteCall& c) { set(c.in[0], 0, 0); })},
      {"open, text longer than its buffer", with(open, [&](RemoteCall& c) { set(c.in[0], 0, 3); })},
      {"open, text without end", with(open, [&](RemoteCall& c) { set(c.in[0], 0, 1); })},
      {"open without handle", with(open, [&](RemoteCall& c) { c.out_handles.clear(); })},
      {"close without handle", RemoteCall(domains::close)},
      {"deserialize, more than there is", with(deserialize, [&](RemoteCall& c) { set(c.in[0], 1, 65); })},
      {"deserialize, short fields", with(deserialize, [&](RemoteCall& c) { c.in[0].resize(23); })},
      {"deserialize, short answer", with(deserialize, [&](RemoteCall& c) { c.out[0].resize(7); })},
      {"execute, short fields", with(run, [&](RemoteCall& c) { c.in[0].resize(43); })},
      {"execute, more inputs than buffers", with(run, [&](RemoteCall& c) { set(c.in[0], 1, 2); })},
      {"execute, endless inputs", with(run, [&](RemoteCall& c) { set(c.in[0], 1, ~0u); })},
      {"execute, endless outputs", with(run, [&](RemoteCall& c) { set(c.in[0], 2, ~0u); })},
      {"execute, input longer than its buffer", with(run, [&](RemoteCall& c) { set(c.in[1], 4, 17); })},
      {"execute, short input record", with(run, [&](RemoteCall& c) { c.in[1].resize(27); })},
      {"execute, output longer than its buffer", with(run, [&](RemoteCall& c) { set(c.in[3], 0, 17); })},
      {"execute, short output record", with(run, [&](RemoteCall& c) { c.out[0].resize(23); })},
      {"execute with a handle", with(run, [&](RemoteCall& c) { c.in_handles = {1}; })},
      {"teardown, short fields", with(teardown, [&](RemoteCall& c) { c.in[0].resize(15); })},
      {"teardown with an output", with(teardown, [&](RemoteCall& c) { c.out = {Bytes(4)}; })},
  };
  for (auto [what, call] : wrong) EXPECT_EQ(call.on(client.library), domains::bad_argument) << what;
  EXPECT_NE(deserialize.on(client.library), 0) << "that was no network";

  // Any other damage may be a sound call of something else.
  for (size_t b = 0; b < run.in.size(); ++b)
    for (size_t i = 0; i < run.in[b].size() / 4; ++i)
      for (uint32_t const x : {0u, 1u, 32u, 255u, 0x80000000u, ~0u})
        with(run, [&](RemoteCall& c) { set(c.in[b], i, x); }).on(client.library);
  EXPECT_EQ(RemoteCall(run).on(client.library), 0);
  EXPECT_EQ(client.teardown(network), 0);
}

namespace {

class PowerVotes : public testing::Test {
 protected:
  PowerVotes() {
    void* const same = dlopen(LIBRARY_WITH_DOOR, RTLD_NOW | RTLD_NOLOAD);
    machine = static_cast<machine_door const*>(dlsym(same, "door"));
    dlclose(same);
  }
  // Those since the last time under numbers that clients have; graphs vote under their addresses.
  std::vector<VEK_power_request> votes() {
    std::vector<VEK_power_request> all;
    for (auto const& [client, request] : machine->take_power_votes())
      if (uintptr_t(client) < 4096) all.push_back(request);
    return all;
  }
  // The levels that they ask for; 0 gives them back.
  using Targets = std::vector<int>;
  Targets targets() {
    Targets all;
    for (VEK_power_request const& r : votes()) all.push_back(r.core.target);
    return all;
  }

  RemoteClient const client{LIBRARY_WITH_DOOR};
  machine_door const* machine;
  Bytes const stored = copying_network({1, 1, 1, 4});
};

}  // namespace

TEST_F(PowerVotes, SurroundTheWork) {
  RemoteNetwork const network = client.deserialize(1, stored);
  EXPECT_EQ(targets(), (Targets{7, 0}));
  RemoteCall run = RemoteClient::execute(network, {Bytes(16)}, {16});
  EXPECT_EQ(run.on(client.library), 0);
  EXPECT_EQ(targets(), Targets{});
  auto& fields = reinterpret_cast<domains::ExecuteIn&>(*run.in[0].data());
  fields.place_vote = fields.release_vote = 1, fields.corners = {5, 9, 1};
  EXPECT_EQ(run.on(client.library), 0);
  EXPECT_EQ(targets(), (Targets{4, 0}));
  fields.vote_mode = 1;
  EXPECT_EQ(run.on(client.library), 0);
  EXPECT_EQ(targets(), Targets{});
  EXPECT_EQ(client.teardown(network, 1), 0);
  EXPECT_EQ(targets(), Targets{0});

  client.teardown(client.deserialize(2, stored, 1));  // stays with the client's corners: 4, 8 and 2
  auto const all = votes();
  ASSERT_EQ(all.size(), 3u);
  VEK_power_request const& last = all[2];
  EXPECT_EQ(last.mode, 32);
  EXPECT_EQ(last.latency, 500u);
  for (auto const& levels : {last.core, last.bus})
    EXPECT_EQ((Targets{levels.target, levels.min, levels.max}), (Targets{3, 1, 7}));
}

TEST_F(PowerVotes, EndTheCallWhereTheyFail) {
  for (uint32_t const nth : {0, 1, 2}) {
    machine->fail_once("VEK_power_set", 77, nth);
    EXPECT_EQ(client.deserialize(1, stored, 1).status, 77);
  }
  RemoteNetwork const network = client.deserialize(1, stored);
  ASSERT_EQ(network.status, 0);
  for (uint32_t id = 1; id < network.id; ++id)
    EXPECT_EQ(client.teardown({0, 2, id, 0}), -1) << "a graph that nobody knows of";
  targets();

  RemoteCall run = RemoteClient::execute(network, {Bytes(16)}, {16});
  auto& fields = reinterpret_cast<domains::ExecuteIn&>(*run.in[0].data());
  fields.place_vote = fields.release_vote = 1, fields.corners = {5, 9, 1};
  machine->fail_once("VEK_power_set", 77, 0);
  EXPECT_EQ(run.on(client.library), 77);
  EXPECT_EQ(targets(), Targets{});
  machine->fail_once("drel_thread_set_priority", 78, 0);
  EXPECT_EQ(run.on(client.library), 78);
  EXPECT_EQ(targets(), (Targets{4, 0}));
  fields.id = 1;
  EXPECT_EQ(run.on(client.library), -1);
  EXPECT_EQ(targets(), (Targets{4, 0}));

  machine->fail_once("VEK_power_set", 77, 0);
  EXPECT_EQ(client.teardown(network, 1), 77);
  EXPECT_EQ(client.teardown(network, 1), 0) << "it was still there";
}

// Several networks run while others come and go.
TEST(RemoteInterfaceThreaded, ServesAllAtOnce) {
  RemoteClient const client(LIBRARY);
  auto const stored = copying_network({1, 1, 1, 1000});
  Bytes const in = bytes_of(numbers(1000));
  auto const run = [&](RemoteNetwork const& network) {
    RemoteCall c = RemoteClient::execute(network, {in}, {uint32_t(in.size())});
    int const result = c.on(client.library);
    return result == 0 && c.out[1] != in ? 1000 : result;
  };
  std::vector<RemoteNetwork> shared;
  for (uint32_t i = 0; i < 4; ++i) shared.push_back(client.deserialize(i, stored));
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < 8; ++t)
    threads.emplace_back([&, t] {
      for (uint32_t i = 0; i < 50; ++i) {
        RemoteNetwork network = shared[(t + i) % 4];
        network.network_id = i % 5;  // not always that of others who run the same graph
        EXPECT_EQ(run(network), 0);
        if (t % 2) continue;
        RemoteNetwork const own = client.deserialize(t % 4, stored);  // which also is the id of a shared one
        EXPECT_EQ(run(own), 0);
        EXPECT_EQ(client.teardown(own), 0);
      }
    });
  for (std::thread& t : threads) t.join();
  for (RemoteNetwork const& n : shared) EXPECT_EQ(client.teardown(n), 0);
}

// A network may be torn down while it runs: the run ends as it would have.
TEST(RemoteInterfaceThreaded, TearsDownWhatRuns) {
  RemoteClient const client(LIBRARY);
  auto const stored = copying_network({1, 1, 1, 1 << 20});
  Bytes const in = bytes_of(numbers(1 << 20));
  for (int times = 0; times < 20; ++times) {
    RemoteNetwork const network = client.deserialize(1, stored);
    std::thread other([&] {
      RemoteCall c = RemoteClient::execute(network, {in}, {uint32_t(in.size())});
      int const result = c.on(client.library);
      EXPECT_TRUE(result == -1 || (result == 0 && c.out[1] == in)) << result;
    });
    std::this_thread::sleep_for(std::chrono::microseconds(times * 100));
    EXPECT_EQ(client.teardown(network), 0);
    other.join();
  }
}

TEST(RemoteInterface, FinishesTheImageNetwork) {
  using namespace kernels;
  RemoteClient const client(LIBRARY);
  RemoteNetwork const network = client.deserialize(
      domains::image_network, copying_network({1, gain_rows, gain_row, 1}, DType::QUInt16));
  ASSERT_EQ(network.status, 0);
  std::vector<uint16_t> const gains(gain_rows * gain_row, 3 * 16384);
  std::vector<uint16_t> half_way(gain_tables_bytes / 2, 32768);
  std::fill_n(half_way.begin() + half_way.size() / 2, half_way.size() / 2, 0);  // chroma stays
  std::vector<uint8_t> const image(image_bytes, 100);

  std::vector<Bytes> const in = {bytes_of(gains), bytes_of(image), bytes_of(half_way)};
  std::vector<uint32_t> const out = {gain_plane_bytes, image_bytes, gain_plane_bytes};
  RemoteCall run = RemoteClient::execute(network, in, out);
  ASSERT_EQ(run.on(client.library), 0);
  EXPECT_EQ(int(run.out[2][luma_bytes / 2]), 200);
  EXPECT_EQ(int(run.out[2][luma_bytes + image_row * 300 + 5]), 100);
  EXPECT_EQ(record_of<uint16_t>(run.out[1], 1), 2 * 16384);
  EXPECT_EQ(record_of<uint16_t>(run.out[3], 1), 16384);
  auto const [batches, height, width, depth, bytes, dtype] = record_of<domains::OutputRecord>(run.out[0], 2);
  EXPECT_EQ((std::array{batches, height, width, depth, bytes}), (std::array{1u, 164u, 292u, 1u, 95776u}));
  EXPECT_EQ(record_of<domains::OutputRecord>(run.out[0], 1).height, image_bytes);

  auto const status = [&](auto const& inputs, auto const& outputs) {
    return RemoteClient::execute(network, inputs, outputs).on(client.library);
  };
  EXPECT_EQ(status(std::vector(in.begin(), in.begin() + 2), out), -1);
  EXPECT_EQ(status(in, std::vector<uint32_t>{gain_plane_bytes, image_bytes}), -1);
  EXPECT_EQ(status(in, std::vector<uint32_t>{gain_plane_bytes, image_bytes - 1, gain_plane_bytes}), 6);
  client.teardown(network);
}
