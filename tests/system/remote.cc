// The whole library, as its clients see it.
#include <gtest/gtest.h>
#include <malloc.h>

#include <set>
#include <sstream>
#include <thread>

#include "kernels/image_gain.h"
#include "tests/support/client.h"
#include "tests/support/door.h"
#include "tests/support/silence.h"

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

domains::ExecuteIn& fields_of(RemoteCall& execute) {
  return reinterpret_cast<domains::ExecuteIn&>(*execute.in[0].data());
}

// The source lines that the interface names in what it prints during a call.
using Lines = std::vector<int>;
template <class F> Lines lines_printed_by(F call) {
  std::istringstream printed(test::printed_by(call));
  Lines all;
  int number;
  for (std::string line; std::getline(printed, line);)
    if (std::sscanf(line.c_str(), "tarsine/src/kavro_interface:%d:", &number) == 1) all.push_back(number);
  return all;
}

}  // namespace

TEST(Library, ExportsItsEntryAndNothingOfItsInsides) {
  std::FILE* const list = popen(NM " --dynamic --defined-only --demangle '" LIBRARY "'", "r");
  ASSERT_NE(list, nullptr);
  std::set<std::string> names;
  for (char name[4096]; std::fscanf(list, "%*s %*c %4095[^\n]", name) == 1;) {
    std::string_view const with_arguments = name;
    names.emplace(with_arguments.substr(0, with_arguments.find('(')));
  }
  ASSERT_EQ(pclose(list), 0);
  std::string const entry = "kavro_vul_v2_domains_skel_handle_invoke";
  for (char const* const suffix : {"", "_uri", "_mide_version", "_names"})
    EXPECT_TRUE(names.contains(entry + suffix)) << suffix;
  for (std::string const elements : {"bbb", "hbh"})
    for (char const* const kernel : {"_stride1", "_stride1_aligned", "1x1_stride1", "1x1_stride1_unaligned",
                                     "_stride2", "Nx1_stride2", "1xN_stride2", "_dilate_stride1"})
      EXPECT_TRUE(names.contains("kro_conv" + elements + kernel)) << kernel;
  EXPECT_TRUE(names.contains("pelk::dma_memcpy"));
  for (std::string const& name : names)
    for (char const* const inner :
         {"std::", "__gnu_cxx", "typeinfo", "vtable", "drel_", "nn_os_", "capi_", "graph_registry"})
      EXPECT_EQ(name.find(inner), std::string::npos) << name;
}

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

TEST(RemoteInterface, TellsItsProgress) {
  Bytes const stored = copying_network({1, 1, 1, 4});
  RemoteClient const client(LIBRARY);
  RemoteNetwork network;
  std::string const printed = test::printed_by([&] {
    network = client.deserialize(7, stored);
    RemoteCall run = RemoteClient::execute(network, {Bytes(16)}, {16});
    fields_of(run).priority = 150;
    run.on(client.library);
    client.teardown(network);
  });
  std::string const graph = "graph_id " + std::to_string(network.id) + " \\(network 7\\) ";
  std::string expected;
  for (std::string const& line : std::vector<std::string>{
           "88:KAVRO_TEST: Net id in deserialize", "92:KAVRO VUL version: 2.5.4", "136:end ddserialize 0",
           "250:KAVRO_TEST start: " + graph + "issue execution call. Priority 150",
           "253:KAVRO_TEST: start exe for 7\n", "314:KAVRO_TEST: network 7 is running at [0-9]+ Hz.",
           "317:KAVRO_TEST: start net\n", "329:KAVRO_TEST: end net. Result 0\n",
           "477:KAVRO_TEST: " + graph + "return execution call. Latency [0-9]+ us",
           "479:KAVRO_TEST: return exe 0", "489:KAVRO_TEST: Net id in teardown",
           "518:destroyed context successfully", "523:return teardown, 0"})
    expected += "tarsine/src/kavro_interface:" + line + "\n";
  EXPECT_TRUE(testing::internal::RE::FullMatch(printed, expected)) << printed;
}

TEST(RemoteInterface, RefusesNetworksThatCannotRun) {
  Bytes const sound = copying_network({1, 1, 1, 4});
  Bytes needs_a_gigabyte = sound;
  needs_a_gigabyte[3] = std::byte(0x40);
  RemoteClient const client(LIBRARY);
  RemoteNetwork const before = client.deserialize(7, sound);
  for (Bytes const& stored :
       {Bytes(), Bytes(sound.begin(), sound.begin() + sound.size() / 2), needs_a_gigabyte}) {
    RemoteNetwork refused;
    EXPECT_EQ(lines_printed_by([&] { refused = client.deserialize(7, stored); }), (Lines{88, 92, 118}));
    EXPECT_NE(refused.status, 0);
    EXPECT_EQ(refused.id, 0u);
  }
  EXPECT_EQ(client.deserialize(7, needs_a_gigabyte).status, 97);
  for (uint32_t id = before.id + 1; id <= before.id + 4; ++id)
    EXPECT_EQ(client.teardown({0, 7, id, 0}), -1) << "it was left behind";
  EXPECT_EQ(client.teardown(before), 0);
}

TEST(RemoteInterface, LetsNoExceptionOut) {
  auto const usual = std::exchange(VEK_power_destroy_client, [](void*) -> int { throw std::bad_alloc(); });
  domains::TeardownIn fields{};
  remote_arg slot = {{&fields, sizeof fields}};
  EXPECT_EQ(kavro_vul_v2_domains_skel_handle_invoke(0, 0, remote_method(domains::teardown, 1, 0), &slot), -1);
  VEK_power_destroy_client = usual;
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

  auto const with = [](RemoteCall c, auto change) {
    change(c);
    return c;
  };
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
  constexpr uint32_t unused_bits = 7 << 5;
  EXPECT_EQ(with(run, [](RemoteCall& c) { c.method |= unused_bits; }).on(client.library), 0);
  EXPECT_EQ(client.teardown(network), 0);
}

// Each under new ids, as they come from a client that has lost its own.
TEST(RemoteInterface, ACallThatFailsLeavesNothingBehind) {
  RemoteClient const client(LIBRARY);
  test::Silence const quiet;
  auto const fail = [&](uint32_t from, uint32_t to) {
    for (uint32_t id = from; id < to; ++id)
      EXPECT_EQ(RemoteClient::execute({0, id, 0, id}, {Bytes(16)}, {16}).on(client.library), -1);
  };
  constexpr uint32_t first = 1 << 20, calls = 4000;
  fail(first, first + 10);
  size_t const before = mallinfo2().uordblks;
  fail(first + 10, first + calls);
  EXPECT_LT(mallinfo2().uordblks, before + 4 * calls);
}

namespace {

class PowerVotes : public testing::Test {
 protected:
  PowerVotes() { votes(); }

  // Those since the last time under numbers that clients have; graphs vote under their addresses.
  std::vector<VEK_power_request> votes() {
    std::vector<VEK_power_request> all;
    for (auto const& [client, request] : machine.take_power_votes())
      if (uintptr_t(client) <= UINT32_MAX) all.push_back(request);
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
  machine_door const& machine = door_of(LIBRARY_WITH_DOOR);
  Bytes const stored = copying_network({1, 1, 1, 4});
};

}  // namespace

TEST_F(PowerVotes, SurroundTheWork) {
  RemoteNetwork const network = client.deserialize(1, stored);
  EXPECT_EQ(targets(), (Targets{7, 0}));
  RemoteCall run = RemoteClient::execute(network, {Bytes(16)}, {16});
  EXPECT_EQ(run.on(client.library), 0);
  EXPECT_EQ(targets(), Targets{});
  domains::ExecuteIn& fields = fields_of(run);
  fields.vote_option.placeVote = fields.vote_option.releaseVote = 1;
  fields.power_corners = {5, 9, 1};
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

TEST_F(PowerVotes, AreTheRecordsThatTheServiceReads) {
  struct {
    domains::Corners corners;
    uint8_t mode;
    uint32_t latency;
    uint8_t target, min, max;
  } const cases[] = {{{4, 9, 1}, 16, 500, 3, 0, 0},
                     {{3, 8, 2}, 16, 1000, 2, 1, 7},
                     {{~0u, 5, 6}, 16, 100, 0, 5, 4},
                     {{0, 5, 6}, 4, 65535, 0, 0, 0}};
  RemoteNetwork const network = client.deserialize(1, stored);
  RemoteCall run = RemoteClient::execute(network, {Bytes(16)}, {16});
  fields_of(run).vote_option.placeVote = 1;
  votes();
  for (auto const& [corners, mode, latency, target, min, max] : cases) {
    fields_of(run).power_corners = corners;
    EXPECT_EQ(run.on(client.library), 0);
    std::vector<uint8_t> record(120);
    record[0] = 12;
    for (int const flag : {8, 9, 11, 16, 36}) record[flag] = 1;
    record[10] = mode;
    std::memcpy(&record[12], &latency, 4);
    for (int const levels : {20, 40}) std::ranges::copy(std::array{target, min, max}, &record[levels]);
    EXPECT_EQ(bytes_of(votes()), bytes_of(record)) << corners.targetCorner;
  }
  client.teardown(network);
}

TEST_F(PowerVotes, EndTheCallWhereTheyFail) {
  int const message_of_vote[] = {106, 125, 136};
  for (uint32_t const nth : {0, 1, 2}) {
    machine.fail_once("VEK_power_set", 77, nth);
    EXPECT_EQ(lines_printed_by([&] { EXPECT_EQ(client.deserialize(1, stored, 1).status, 77); }),
              (Lines{88, 92, message_of_vote[nth]}));
  }
  RemoteNetwork const network = client.deserialize(1, stored);
  ASSERT_EQ(network.status, 0);
  for (uint32_t id = network.id - 2; id < network.id; ++id)
    EXPECT_EQ(client.teardown({0, 2, id, 0}), -1) << "a graph that nobody knows of";
  targets();

  RemoteCall run = RemoteClient::execute(network, {Bytes(16)}, {16});
  domains::ExecuteIn& fields = fields_of(run);
  fields.vote_option.placeVote = fields.vote_option.releaseVote = 1;
  fields.power_corners = {5, 9, 1};
  machine.fail_once("VEK_power_set", 77, 0);
  EXPECT_EQ(run.on(client.library), 77);
  EXPECT_EQ(targets(), Targets{});
  machine.fail_once("drel_thread_set_priority", 78, 0);
  EXPECT_EQ(run.on(client.library), 78);
  EXPECT_EQ(targets(), (Targets{4, 0}));
  fields.id = 1;
  EXPECT_EQ(run.on(client.library), -1);
  EXPECT_EQ(targets(), (Targets{4, 0}));

  machine.fail_once("VEK_power_set", 77, 0);
  EXPECT_EQ(client.teardown(network, 1), 77);
  machine.fail_once("VEK_power_destroy_client", 79, 0);
  EXPECT_EQ(lines_printed_by([&] { EXPECT_EQ(client.teardown(network, 1), 0) << "it was still there"; }),
            (Lines{489, 516, 523}));
}

// Whoever calls may name any power client: one that has ended, or never was, votes for nothing.
TEST_F(PowerVotes, ComeOnlyFromClientsInUse) {
  RemoteNetwork const network = client.deserialize(1, stored);
  RemoteNetwork gone = client.deserialize(1, stored);
  client.teardown(gone);
  gone.id = network.id;
  RemoteNetwork unknown = network;
  unknown.power_id += 1000;
  votes();
  for (RemoteNetwork const& n : {gone, unknown}) {
    RemoteCall run = RemoteClient::execute(n, {Bytes(16)}, {16});
    fields_of(run).vote_option.placeVote = fields_of(run).vote_option.releaseVote = 1;
    fields_of(run).power_corners = {8, 8, 8};
    EXPECT_EQ(run.on(client.library), 0);
    EXPECT_EQ(targets(), Targets{});
  }
  client.teardown(network);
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

namespace {

using namespace kernels;

// The graph says 3 everywhere. The tables make 2 of that for luma, and 1.5 for chroma.
class ImageNetworkThreaded : public testing::Test {
 protected:
  ImageNetworkThreaded() {
    std::vector<uint16_t> tables(gain_tables_bytes / 2, 32768);
    std::fill(tables.begin() + tables.size() / 2, tables.end(), 16384);
    in = {bytes_of(std::vector<uint16_t>(gain_rows * gain_row, 3 * 16384)),
          Bytes(image_bytes, std::byte(100)), bytes_of(tables)};
  }
  ~ImageNetworkThreaded() override { client.teardown(network); }

  // In the first and the last row of each half.
  static void expect_scaled(RemoteCall const& run) {
    auto const code = [&](size_t row) { return int(run.out[2][row * image_row + 1000]); };
    for (size_t const row : {0, 651, 652, 1295}) EXPECT_EQ(code(row), 200) << row;
    for (size_t const row : {0, 325, 326, 647}) EXPECT_EQ(code(luma_rows + row), 128 - 42) << row;
  }

  RemoteClient const client{LIBRARY_WITH_DOOR};
  RemoteNetwork const network = client.deserialize(
      domains::image_network, copying_network({1, gain_rows, gain_row, 1}, DType::QUInt16));
  std::vector<Bytes> in;
  std::vector<uint32_t> const out = {gain_plane_bytes, image_bytes, gain_plane_bytes};
};

}  // namespace

TEST_F(ImageNetworkThreaded, ScalesTheImageByTheGainsOfItsGraph) {
  RemoteCall run = RemoteClient::execute(network, in, out);
  EXPECT_EQ(lines_printed_by([&] { EXPECT_EQ(run.on(client.library), 0); }),
            (Lines{250, 253, 289, 290, 291, 293, 294, 295, 314, 317, 329,
                   210, 229, 352, 409, 415, 417, 442, 456, 477, 479}));
  expect_scaled(run);
  EXPECT_EQ(record_of<uint16_t>(run.out[1], 1), 2 * 16384);
  EXPECT_EQ(record_of<uint16_t>(run.out[3], 1), 24576);
  using Record = std::array<uint32_t, 6>;
  EXPECT_EQ(record_of<Record>(run.out[0], 0), (Record{1, 164, 292, 1, 95776, uint32_t(DType::QUInt16)}));
  EXPECT_EQ(record_of<Record>(run.out[0], 1), (Record{1, 4727808, 1, 1, 4727808, 0}));
  EXPECT_EQ(record_of<Record>(run.out[0], 2), (Record{1, 164, 292, 1, 95776, 0}));
}

TEST_F(ImageNetworkThreaded, DoesWithoutStacksAndThreads) {
  struct {
    char const* failing;
    uint32_t calls_before;
    Lines printed;
  } const cases[] = {{"drel_malloc", 0, {352, 376, 409, 415, 417, 442, 456}},
                     {"drel_malloc", 1, {352, 391, 405, 415, 417, 438, 456}},
                     {"drel_thread_create", 0, {352, 409, 415, 417, 442, 456}},
                     {"drel_thread_create", 1, {352, 405, 415, 417, 442, 456}},
                     {"drel_thread_create", 3, {352, 409, 415, 417, 438, 456}}};
  for (auto const& [failing, calls_before, printed] : cases) {
    RemoteCall run = RemoteClient::execute(network, in, out);
    door_of(LIBRARY_WITH_DOOR).fail_once(failing, 12, calls_before);
    Lines lines = lines_printed_by([&] { EXPECT_EQ(run.on(client.library), 0); });
    std::erase_if(lines, [](int line) { return line < 352 || line > 456; });
    EXPECT_EQ(lines, printed);
    expect_scaled(run);
  }
}

TEST_F(ImageNetworkThreaded, RefusesBuffersThatAreTooFewOrTooSmall) {
  auto const refusal = [&](std::vector<Bytes> const& inputs, std::vector<uint32_t> const& outputs) {
    int status = 0;
    RemoteCall run = RemoteClient::execute(network, inputs, outputs);
    EXPECT_EQ(lines_printed_by([&] { status = run.on(client.library); }), (Lines{250, 253, 463}));
    return status;
  };
  EXPECT_EQ(refusal({}, {}), -1);
  EXPECT_EQ(refusal({in[0], in[1]}, out), -1);
  EXPECT_EQ(refusal(in, {out[0], out[1]}), -1);
  for (size_t const i : {1, 2}) {
    std::vector<Bytes> one_short = in;
    one_short[i].pop_back();
    EXPECT_EQ(refusal(one_short, out), 6) << i;
  }
  for (size_t const i : {0, 1, 2}) {
    std::vector<uint32_t> one_short = out;
    --one_short[i];
    EXPECT_EQ(refusal(in, one_short), 6) << i;
  }
}
