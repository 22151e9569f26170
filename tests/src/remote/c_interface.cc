#include "include/c_interface.h"

#include <fstream>

#include "platform/testing.h"
#include "tests/support/client.h"

namespace {

capi_output_def output(DType t, uint32_t n) { return {4, {1, 1, 1, n}, uint32_t(t), 0, 1}; }
capi_output_def const floats = output(DType::Float32, 2);

// Two numbers, clamped.
struct GraphById : testing::Test {
  GraphById() {
    capi_create_empty_graph(&id);
    EXPECT_EQ(capi_append_node(id, 1, "Input", {}, {{floats}}), 0);
    EXPECT_EQ(capi_append_node(id, 2, "Relu", {{{1, 0}}}, {{floats}}), 0);
    EXPECT_EQ(capi_append_node(id, 3, "Output", {{{2, 0}}}, {}), 0);
  }
  ~GraphById() { graph_registry_remove(id); }
  std::vector<Bytes> run(uint32_t graph) {
    return test::Client::execute(*graph_registry_find_graph(graph), {bytes_of<float>({-1, 2})});
  }

  uint32_t id;
  std::vector<Bytes> const clamped = {bytes_of<float>({0, 2})};
};

}  // namespace

TEST_F(GraphById, IsBuiltStoredAndReadBack) {
  int64_t const size = capi_serialize_opdefs(id, nullptr, 0);
  ASSERT_GT(size, 64);
  std::vector<uint64_t> stored(size / 8);
  EXPECT_EQ(capi_serialize_opdefs(id, stored.data(), 48), 0);
  EXPECT_EQ(capi_serialize_opdefs(id, reinterpret_cast<char*>(stored.data()) + 1, 64), 0);
  EXPECT_EQ(capi_serialize_opdefs(id, stored.data(), size), size);
  EXPECT_EQ(capi_serialize_graph(id, stored.data(), size), -1) << "it is not prepared";

  uint32_t copy;
  capi_create_graph(&copy, stored.data(), size);
  for (uint32_t const graph : {id, copy}) {
    ASSERT_EQ(capi_prepare(graph), 0);
    EXPECT_EQ(run(graph), clamped);
  }
  std::vector<uint64_t> prepared(capi_serialize_graph(copy, nullptr, 0) / 8);
  EXPECT_EQ(capi_serialize_graph(copy, prepared.data(), prepared.size() * 8), int64_t(prepared.size() * 8));
  graph_handle const read = graph_handle_deserialize(prepared.data(), prepared.size() * 8);
  ASSERT_NE(read, nullptr);
  EXPECT_EQ(run(read->get_id()), clamped);
  graph_handle_destroy(read);
  graph_registry_remove(copy);

  capi_create_graph(&copy, stored.data(), 40);
  EXPECT_EQ(copy, 0u) << "that was only a part";
}

TEST_F(GraphById, TellsWhatItRefuses) {
  float const x[] = {1, 2};
  EXPECT_EQ(capi_append_const_node(id, 9, floats, x, sizeof x), 0);
  EXPECT_EQ(capi_append_const_node(id, 10, floats, x, 4), -1) << "too few bytes";
  EXPECT_EQ(capi_append_node(id, 9, "Relu", {{{1, 0}}}, {{floats}}), -1) << "there is a node 9";
  capi_output_def unknown = floats;
  unknown.dtype = 9;
  EXPECT_EQ(capi_append_node(id, 10, "Relu", {{{1, 0}}}, {{unknown}}), -1);
  EXPECT_EQ(capi_set_option(id, "no_such_option", "1"), -1);
  EXPECT_EQ(capi_set_option(id, "tile_height", "4"), 0);
  EXPECT_EQ(capi_load_apirec(id, x, sizeof x), -1);
  uint32_t const gone = ~0u;
  EXPECT_EQ(capi_prepare(gone), -1);
  EXPECT_EQ(capi_serialize_graph(gone, nullptr, 0), -1);
  EXPECT_EQ(graph_handle_create_from_opdefs(nullptr, 8), nullptr);
  EXPECT_EQ(graph_handle_serialize(nullptr, nullptr, 0), 0);
}

TEST_F(GraphById, DescribesTheOutputsThatItHas) {
  ASSERT_EQ(capi_prepare(id), 0);
  float data[2] = {};
  tarsine_nn_tensordef const buffer = {0, 0, 0, 0, data, sizeof data, 0, 0};
  tarsine_nn_tensordef one_too_many[] = {buffer, buffer};
  EXPECT_EQ(graph_execute_by_id(id, {&buffer, 1}, one_too_many), -1);
  auto const described = [](tarsine_nn_tensordef const& t) {
    return std::array{t.batches, t.height, t.width, t.depth, t.data_valid_len, t.dtype};
  };
  EXPECT_EQ(described(one_too_many[0]), (std::array{1u, 1u, 1u, 2u, 8u, 4u}));
  EXPECT_EQ(described(one_too_many[1]), described(buffer));
}

TEST(WriteBufferToFile, TellsWhetherItDid) {
  std::string const path = testing::TempDir() + "buffer";
  ASSERT_EQ(write_buffer_to_file("abc", path.c_str(), 2), 0);
  std::string written;
  std::ifstream(path) >> written;
  EXPECT_EQ(written, "ab");
  EXPECT_EQ(write_buffer_to_file("abc", "/no/such/folder/buffer", 2), -1);
  EXPECT_EQ(write_buffer_to_file("abc", "/dev/full", 2), -1);
}

TEST_F(GraphById, NamesOpsByTheirType) {
  struct {
    int32_t type;
    capi_padding padding;
    DType element;
    char const* name;
  } const cases[] = {
      {3, capi_padding::valid, DType::QUint8, "Conv2d_valid"},
      {13, capi_padding::same, DType::QUint8, "Quantize_same_uint8"},
      {13, capi_padding::none, DType::QInt8, "Quantize"},
      {99, capi_padding::none, DType::Float32, "unknown"},
  };
  uint32_t node = 10;
  for (auto const& [type, padding, element, name] : cases) {
    ASSERT_EQ(capi_append_node_by_type(id, ++node, type, padding, {{{1, 0}}}, {{output(element, 2)}}), 0);
    EXPECT_EQ(graph_registry_find_graph(id)->find({node})->name, pelk::make_opname(name));
  }
  int32_t code;
  EXPECT_EQ(capi_op_type_from_name("Add", &code), 0);
  EXPECT_EQ(code, 4);
  EXPECT_EQ(capi_op_type_from_name("Close", &code), 0);
  EXPECT_EQ(code, 17);
  for (char const* const name : {"Sub", "unknown"}) {
    EXPECT_EQ(capi_op_type_from_name(name, &code), 1);
    EXPECT_EQ(code, -1);
  }
}

TEST_F(GraphById, TellsWhatRan) {
  capi_trace_info step;
  ASSERT_EQ(tarsine_nn_get_trace_info(id, -1, &step), 0);
  EXPECT_EQ(step.start, 0u);
  ASSERT_EQ(capi_prepare(id), 0);
  EXPECT_EQ(run(id), clamped);
  uint32_t low = 0, high = 0;
  EXPECT_EQ(capi_get_graph_counters(id, &low, &high), 0);
  EXPECT_NE(low | high, 0u);

  ASSERT_EQ(tarsine_nn_get_trace_info(id, -1, &step), 0);
  uint32_t const steps = step.start;
  bool clamps = false;
  for (uint32_t i = 0; i < steps; ++i) {
    ASSERT_EQ(tarsine_nn_get_trace_info(id, i, &step), 0);
    EXPECT_EQ(step.execute != nullptr, step.op != 0);
    clamps |= uint32_t(step.op) == 2;
  }
  EXPECT_TRUE(clamps);
  EXPECT_EQ(tarsine_nn_get_trace_info(id, steps, &step), -1);

  std::string const path = testing::TempDir() + "trace";
  ASSERT_EQ(capi_write_trace_file(path.c_str(), id), 0);
  std::ifstream file(path);
  uint32_t lines = 0;
  for (std::string line; std::getline(file, line); ++lines)
    EXPECT_EQ(line.size(), lines == 0 ? 12 : lines == 1 ? 13 : 52) << line;
  EXPECT_EQ(lines, steps + 2);
  EXPECT_EQ(capi_write_trace_file("/no/such/folder/trace", id), -1);
}

TEST_F(GraphById, CountsWhatItIsTold) {
  struct {
    uint32_t selection, status, pmu[2];
  } const cases[] = {{2, 1 << 10, {}}, {5, 1 << 11, {}}, {6, 1 << 12, {}}, {0x3AB, 1 << 12, {3, 0x1AB}}};
  for (auto const& [selection, status, pmu] : cases) {
    EXPECT_EQ(capi_set_pmu_config(id, selection), 0);
    EXPECT_EQ(drel_user_status_get() & 7 << 10, status);
    EXPECT_EQ(drel_pmu_get(4), pmu[0]);
    EXPECT_EQ(drel_pmu_get(5), pmu[1]);
  }
}
