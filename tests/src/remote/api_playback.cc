#include "src/remote/api_playback.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "include/graph.h"
#include "tests/support/silence.h"

namespace {

using Units = std::vector<uint16_t>;

Units text(std::string const& s) {
  Units all = {uint16_t(s.size())};
  for (size_t i = 0; i < s.size(); i += 2)
    all.push_back(uint16_t(uint8_t(s[i]) | (i + 1 < s.size() ? uint8_t(s[i + 1]) : 0xAA) << 8));
  return all;
}
Units joined(std::vector<Units> const& parts) {
  Units all;
  for (Units const& p : parts) all.insert(all.end(), p.begin(), p.end());
  return all;
}

constexpr uint16_t end = 0x00FF;
Units const types = joined({{4}, text("Float32"), text("Float64"), text("QUInt8"), text("")});
Units const head = joined({{0xF341, 0x57E8, 0x00E0}, types, {0x01E5}});

int play(Graph& g, Units const& all) { return api_playback_from_buffer(g, all.data(), all.size() * 2); }
int play(Units const& all) {
  Graph g(1);
  return play(g, all);
}
Units behind_head(Units const& records) { return joined({head, records}); }

// A constant with data, one without, and a node that reads both.
Units const network = behind_head(joined({
    {0x0001, 7, 0x0234, 3, 0, 0, 3, 0x0201, 0xAA03},  // QUint8 [1, 1, 1, 3] with 1, 2, 3, behind two zeros
    {0x8101, 8, 1, 0x0074, 0x0201, 0x0403},           // 0x10008: Float32 [1, 2, 3, 4]
    {0x03E5, 0x0E02, 9, 1},
    text("Either"),
    {2, 7, 0, 0, 8, 1, 0},                                    // inputs, each with its output
    {1, 0x0084, 0x0A04, 0x0000, 0x3F00, 1, 2, 3, 0x8001, 5},  // outputs: Float32, offset 10, step 0.5
    {0x0002, 10, 1, 0, 0x0000},                               // the same name, no inputs, a scalar
    {end},
}));

}  // namespace

TEST(ApiPlayback, EndsWhereTheRecordingDoes) {
  struct {
    char const* what;
    Units units;
    int status;
  } const cases[] = {
      {"nothing", behind_head({end}), 0},
      {"end with a value", behind_head({0x01FF}), -1},
      {"no end", head, 255},
      {"other magic", {0xF341, 0x57E9}, 95},
      {"no types", {0xF341, 0x57E8, 0x00E1}, 255},
      {"another version", {0xF341, 0x57E8, 0x01E0}, 94},
      {"0 types", {0xF341, 0x57E8, 0x00E0, 0}, 95},
      {"513 types", {0xF341, 0x57E8, 0x00E0, 513}, 95},
      {"nothing behind the types", joined({{0xF341, 0x57E8, 0x00E0}, types, {end}}), 95},
      {"unknown record", behind_head({6, 1, 1}), 255},
      {"one record too few", behind_head({0x02E5, end}), 255},
      {"a type that is not here", behind_head({0x8001, 7, 0x0100}), 94},
      {"a type without name", behind_head({0x8001, 7, 0x0300}), 95},
      {"a type that is not in the table", behind_head({0x8001, 7, 0x0400}), 95},
      {"rank 9", behind_head({0x8001, 7, 0x0009}), 95},
      {"more ones than axes", behind_head({0x8001, 7, 0x0021}), 95},
      {"odd encoding", behind_head({0x8001, 7, 0x0081, 0x0008}), 95},
      {"a name nobody recorded", behind_head({0x0002, 7, 2}), 95},
      {"a name with a zero byte", behind_head({0x0002, 7, 1, 2, 0x0041, 0}), 95},
      {"a name that never ends", behind_head({0x0002, 7, 1, 0xFFFF, 0xFFFF, 0x4141}), 95},
      {"endless inputs", behind_head({0x0002, 7, 1, 1, 0x41, 0xFFFF, 0xFFFF, 1, 2}), 95},
      {"endless data", behind_head({0x0001, 7, 0x0000, 0xFFFF, 0xFFFF, 1, 2}), 95},
      {"no data", joined({behind_head({0x0001, 7, 0x0000}), Units(500)}), 95},
      {"endless outputs", behind_head({0x0802, 7, 1, 1, 0x41, 0, 0xFFFF, 0xFFFF, 0}), 95},
      {"an endless shape", behind_head({0x0005, 7, 7, 0, 0, 0xFFFF, 0xFFFF, 1}), 95},
      {"120 zeros before data", joined({behind_head({0x0001, 7, 0x0044}), Units(120), {4, 0, 0, end}}), 0},
      {"121 zeros before data", joined({behind_head({0x0001, 7, 0x0044}), Units(121), {4, 0, 0, end}}), 95},
      {"a call that fails", behind_head({0x0004, 7, 1, end}), 10},
  };
  for (auto const& [what, units, status] : cases) EXPECT_EQ(play(units), status) << what;
}

TEST(ApiPlayback, RepeatsTheCalls) {
  auto const check = [](Graph const& g) {
    OpDef const &codes = *g.find({7}), &shape = *g.find({0x10008}), &node = *g.find({9}),
                &last = *g.find({10});
    ASSERT_EQ(std::memcmp(codes.get_tensor()->raw_data(), "\1\2\3", 3), 0);
    EXPECT_EQ(codes.output.dtype, DType::QUint8);
    EXPECT_EQ(shape.output.max_sizes, (std::array<uint32_t, 8>{1, 2, 3, 4}));
    EXPECT_EQ(node.name, pelk::make_opname("Either"));
    EXPECT_EQ(last.name, node.name);
    EXPECT_EQ(node.inputs, (std::vector<OpRef>{{7}, {0x10008}}));
    EXPECT_EQ(node.output.max_sizes, (std::array<uint32_t, 8>{1, 2, 3, 65541}));
    EXPECT_EQ(node.output.zero_offset, 10);
    EXPECT_EQ(node.output.stepsize, 0.5f);
  };
  Graph g(1);
  ASSERT_EQ(play(g, network), 0);
  check(g);

  // In pieces of any length, from a file that stays open.
  for (size_t const piece : {1, 3, 1000}) {
    int pair[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, pair), 0);
    std::span<char const> left(reinterpret_cast<char const*>(network.data()), network.size() * 2);
    while (!left.empty()) left = left.subspan(write(pair[0], left.data(), std::min(piece, left.size())));
    Graph other(2);
    EXPECT_EQ(api_playback_from_fd(other, pair[1]), 0);
    check(other);
    close(pair[0]);
    close(pair[1]);
  }
}

TEST(ApiPlayback, HandsOnTheOperandsOfFixUps) {
  struct Listener : TarsineNNGraph {
    using Call = std::vector<uint32_t>;
    std::vector<Call> calls;
    GraphStatus note(Call const& call) {
      calls.push_back(call);
      return 0;
    }
    GraphStatus fixup_axis_const_node(uint32_t axis_node, uint32_t new_node, uint32_t backfill) override {
      return note({3, axis_node, new_node, backfill});
    }
    GraphStatus fixup_batch_axis(uint32_t node, uint32_t axis) override { return note({4, node, axis}); }
    GraphStatus fixup_node_shape(InputDef from, uint32_t const* shape, uint32_t rank) override {
      return note({5, from.node, from.output, rank, shape[0], shape[1]});
    }
    GraphStatus append_node(std::string const& op, uint32_t node, std::span<InputDef const> inputs,
                            std::span<OutputDef const> outputs) override {
      OutputDef const& def = outputs[0];
      return note({2, uint32_t(op[0]), node, inputs[0].node, inputs[0].output, uint32_t(def.zero_offset)});
    }

    uint32_t get_id() const override { return 0; }
    GraphStatus append_const_node(uint32_t, OutputDef const&, void const*, size_t) override { return 255; }
    bool is_opname_registered(std::string const&) override { return true; }
    GraphStatus prepare() override { return 255; }
    GraphStatus execute(std::span<tarsine_nn_tensordef const>, std::span<tarsine_nn_tensordef>) override {
      return 255;
    }
    GraphStatus get_status() override { return 0; }
    GraphStatus get_profiles(ProfileStat*, int, bool) override { return 255; }
    uint32_t get_num_inputs() override { return 0; }
    uint32_t get_num_outputs() override { return 0; }
    void get_defs_for_inputs(std::vector<OutputDef>&) override {}
    void get_defs_for_outputs(std::vector<OutputDef>&) override {}
    Tensor* get_input_output_tensor(int, bool) override { return nullptr; }
  } listener;
  Units const records =
      behind_head(joined({{0x0003, 7, 0x0008, 0x0001, 2},
                          {0x0104, 9, 2, 0x8001, 3},
                          {0x0005, 99, 0x000A, 0x0003, 1, 2, 5, 0x8002, 6},
                          {0x0402, 11, 0, 1, 'A', 1, 10, 4},  // a name that is not remembered
                          {0x0080, 0x0003, 0xFFFE, 0xFFFF},   // an offset of 32 bits
                          {0x05E5, end}}));
  EXPECT_EQ(api_playback_from_buffer(listener, records.data(), records.size() * 2), 0);
  EXPECT_EQ(listener.calls, (std::vector<Listener::Call>{{3, 0x10008, 7, 2},
                                                         {4, 0x20009, 0x10003},
                                                         {5, 0x3000A, 1, 2, 5, 0x20006},
                                                         {2, 'A', 11, 10, 4, uint32_t(-2)}}));
}

TEST(ApiPlayback, TakesConstantsOfAnySizeFromAFile) {
  constexpr uint32_t n = 300000;
  Units all =
      behind_head({0x0001, 7, 0x0034, 0x8000 | n >> 16, n & 0xFFFF, 0x8000 | 4 * n >> 16, 4 * n & 0xFFFF});
  for (uint32_t i = 0; i < 2 * n; ++i) all.push_back(uint16_t(i * 7));
  all.push_back(end);
  std::FILE* const file = std::tmpfile();
  std::fwrite(all.data(), 2, all.size(), file);
  std::rewind(file);
  Graph g(1);
  ASSERT_EQ(api_playback_from_fd(g, fileno(file)), 0);
  std::fclose(file);
  EXPECT_EQ(std::memcmp(g.find({7})->get_tensor()->raw_data(), &all[all.size() - 1 - 2 * n], 4 * n), 0);
}

TEST(ApiPlayback, SurvivesAnyDamage) {
  size_t whole = 0;  // of the streams that are cut off
  {
    test::Silence const quiet;
    for (size_t i = 0; i < network.size(); ++i) {
      for (int bit = i % 3; bit < 16; bit += 3) {
        Units damaged = network;
        damaged[i] ^= 1 << bit;
        play(damaged);
      }
      whole += play(Units(network.begin(), network.begin() + i)) == 0;
    }
  }
  EXPECT_EQ(whole, 0u);
}
