// A network that is built twice: as a client builds it, and in plain floats.
//
//   test::CheckedNetwork n;
//   test::Node const image = n.inputs({{{1, 9, 7, 3}, test::floats}})[0];
//   test::Node const codes = n.convert("Quantize", image, test::bytes);
//   n.expect_results({n.map("Relu", codes, [](float x) { return std::max(x, 0.0f); })});
//
// The floats know nothing of encodings. Inputs are quarters from -8 to 8, which all formats below hold
// exactly, so results are exact too, in whatever order the rules put the conversions.
#pragma once
#include <functional>
#include <random>

#include "include/interface.h"
#include "tests/support/client.h"

namespace test {

struct Format {
  DType type;
  kernels::encoding codes = {};

  float code_of(float x) const { return is_quantized(type) ? x / codes.scale + float(codes.offset) : x; }
  // The distance of two neighbouring codes; of floats near x, that of numbers with as many good digits.
  float step_at(float x) const {
    if (type == DType::Float32) return 0x1p-20f * std::max(std::abs(x), 1.0f);
    if (type == DType::Float16) return 0x1p-10f * std::max(std::abs(x), 0x1p-4f);
    return codes.scale;
  }
};
inline constexpr Format floats = {DType::Float32}, halves = {DType::Float16};
inline constexpr Format bytes = {DType::QUint8, {0.25f, 100}}, finer_bytes = {DType::QUint8, {0.125f, 128}};
inline constexpr Format words = {DType::QUInt16, {0x1p-8f, 30000}},
                        finer_words = {DType::QUInt16, {0x1p-11f, 20000}};
inline constexpr Format signed_bytes = {DType::QInt8, {0.125f, 3}},
                        signed_words = {DType::QInt16, {0x1p-10f, 0}};
inline constexpr Format wide_codes = {DType::QInt32, {0x1p-12f, 0}}, integers = {DType::Int32};

inline size_t elements(coords size) { return size_t(size[0]) * size[1] * size[2] * size[3]; }

// A tensor of the network, and what it must hold.
struct Node {
  uint32_t id;
  coords size;
  Format format;
  std::vector<float> values;
  float tolerance = 0;  // in codes

  // An axis of length 1 is repeated, as beside a larger operand.
  float at(coords c) const {
    for (int i = 0; i < 4; ++i)
      if (size[i] == 1) c[i] = 0;
    return values[((size_t(c[0]) * size[1] + c[1]) * size[2] + c[2]) * size[3] + c[3]];
  }
};

// Fills the weights of a layer, [inputs, outputs] or transposed, so that each output is half the difference
// of two inputs: those that are returned. That leaves little to do for the plain reference.
using Pairs = std::vector<std::array<uint32_t, 2>>;
inline Pairs half_differences(auto& random, Node& weights, uint32_t inputs, uint32_t outputs,
                              bool transposed = false) {
  weights.values.assign(size_t(inputs) * outputs, 0);
  Pairs pairs(outputs);
  for (uint32_t i = 0; i < outputs; ++i) {
    auto const weight = [&](uint32_t input) -> float& {
      return weights.values[transposed ? size_t(i) * inputs + input : size_t(input) * outputs + i];
    };
    pairs[i] = {uint32_t(random() % inputs), uint32_t(random() % inputs)};
    weight(pairs[i][0]) += 0.5f;
    weight(pairs[i][1]) -= 0.5f;
  }
  return pairs;
}

class CheckedNetwork {
 public:
  using Options = std::vector<std::pair<char const*, char const*>>;
  explicit CheckedNetwork(Options const& options = {}) : client(options) {}

  struct Input {
    coords size;
    Format format;
    float low = -8, high = 8;  // of its random elements
  };
  // All inputs of the graph.
  std::vector<Node> inputs(std::vector<Input> const& wanted) {
    std::vector<OutputDef> defs;
    for (Input const& w : wanted) defs.push_back(Client::def(w.size, w.format.type, w.format.codes));
    std::vector<uint32_t> const ids = client.nodes("Input", {}, defs);
    std::vector<Node> all;
    for (size_t i = 0; i < wanted.size(); ++i) {
      all.push_back(random_node(wanted[i]));
      all[i].id = ids[i];
      data_.push_back(stored(all[i]));
      tell("Input", all[i]);
    }
    return all;
  }

  Node constant(Input const& wanted) { return constant(random_node(wanted)); }
  // With these values, and a new id.
  Node constant(Node x) {
    x.id = client.constant(Client::def(x.size, x.format.type, x.format.codes), stored(x));
    tell(x.values.size() <= 12 ? testing::PrintToString(x.values) : "a constant", x);
    return x;
  }

  // Any op. plain(c) is its result there.
  template <class F>
  Node node(std::string const& op, std::vector<uint32_t> const& operands, coords size, Format format,
            F plain) {
    return nodes(op, operands, {{size, format, plain}})[0];
  }
  // The same with several outputs.
  struct Output {
    coords size;
    Format format;
    std::function<float(coords)> plain;
  };
  std::vector<Node> nodes(std::string const& op, std::vector<uint32_t> const& operands,
                          std::vector<Output> const& outputs) {
    std::string text = op;
    for (uint32_t const id : operands) text += " #" + std::to_string(id);
    std::vector<OutputDef> defs;
    for (Output const& o : outputs) defs.push_back(Client::def(o.size, o.format.type, o.format.codes));
    std::vector<uint32_t> const ids = client.nodes(op, operands, defs);
    std::vector<Node> all;
    for (size_t i = 0; i < outputs.size(); ++i) {
      auto const& [size, format, plain] = outputs[i];
      Node& x = all.emplace_back(Node{ids[i], size, format, {}});
      x.values.reserve(elements(size));
      kernels::each_coords(size, [&](coords c) { x.values.push_back(plain(c)); });
      tell(text, x);
    }
    return all;
  }

  // One that does f to every element, with further operands behind x.
  template <class F> Node map(std::string const& op, Node const& x, F f, std::vector<uint32_t> more = {}) {
    more.insert(more.begin(), x.id);
    return node(op, more, x.size, x.format, [&](coords c) { return f(x.at(c)); });
  }

  // One that keeps the values.
  Node convert(std::string const& op, Node const& x, Format to, std::vector<uint32_t> more = {}) {
    more.insert(more.begin(), x.id);
    return node(op, more, x.size, to, [&](coords c) { return x.at(c); });
  }
  Node pass(std::string const& op, Node const& x) { return convert(op, x, x.format); }

  // `size` elements from `start` on of x with padding around it, `before` elements of it in front. Where that
  // is only a slice, or only pads with zeros, it is said so.
  Node window(Node const& x, coords before, coords start, coords size, float pad) {
    story_ +=
        "  before " + testing::PrintToString(before) + ", start " + testing::PrintToString(start) + ":\n";
    auto const plain = [&](coords c) {
      for (int i = 0; i < 4; ++i)
        if ((c[i] += start[i] - before[i]) >= x.size[i]) return pad;
      return x.at(c);
    };
    bool only_cuts = true, only_pads = pad == 0;
    for (int i = 0; i < 4; ++i) {
      only_cuts &= before[i] == 0 && start[i] + size[i] <= x.size[i];
      only_pads &= start[i] == 0 && before[i] + x.size[i] <= size[i];
    }
    uint32_t const front = client.shape(before), first = client.shape(start), extents = client.shape(size);
    if (only_cuts) return node("Slice_shape", {x.id, first, extents}, size, x.format, plain);
    if (only_pads) return node("Pad_shape", {x.id, front, extents}, size, x.format, plain);
    uint32_t const value =
        is_quantized(x.format.type) ? client.integer(int32_t(x.format.code_of(pad))) : client.scalar(pad);
    return node("SlicePad_shape", {x.id, front, first, extents, value}, size, x.format, plain);
  }

  Node join(int axis, Node const& a, Node const& b) {
    return joined("Concat", {client.integer(axis), a.id, b.id}, axis, a, b, a.format);
  }
  // The same as clients name it.
  Node concat(int axis, Node const& a, Node const& b, Format to) {
    return joined("TKA_Concat", {a.id, b.id, client.integer(axis)}, axis, a, b, to);
  }

  // Makes these nodes the outputs and runs the graph: just prepared, and read from its stored form, which
  // must give the same bytes and the same stored form again.
  void expect_results(std::vector<Node> const& results, float tolerance = 0) {
    SCOPED_TRACE("the network:\n" + story_);
    std::vector<uint32_t> ids;
    for (Node const& x : results) ids.push_back(x.id);
    client.output(ids);
    ASSERT_EQ(client.prepare(), 0);
    if (client.graph().get_num_inputs() == 0) data_.clear();  // no result depends on any
    std::vector<Bytes> const got = client.run(data_);
    ASSERT_EQ(got.size(), results.size());
    for (size_t i = 0; i < got.size(); ++i) expect_values(got[i], results[i], tolerance);

    Bytes const pickle = client.graph().stored();
    pelk::Deserializer d(pickle.data(), pickle.size());
    Graph read(7, d, true);
    ASSERT_EQ(read.get_status(), 0) << (d.error_text ? d.error_text : "");
    EXPECT_TRUE(Client::execute(read, data_) == got) << "the stored graph has other results";
    EXPECT_TRUE(read.stored() == pickle) << "the stored graph is stored otherwise";
  }

  Client client;

 private:
  Node joined(char const* op, std::vector<uint32_t> const& operands, int axis, Node const& a, Node const& b,
              Format to) {
    coords size = a.size;
    size[axis] += b.size[axis];
    return node(op, operands, size, to, [&](coords c) {
      if (c[axis] < a.size[axis]) return a.at(c);
      c[axis] -= a.size[axis];
      return b.at(c);
    });
  }
  void tell(std::string const& text, Node const& x) {
    story_ += "#" + std::to_string(x.id) + " = " + text + " " + testing::PrintToString(x.size) + " " +
              DType_name(x.format.type) + " at " + std::to_string(x.format.codes.offset) + " by " +
              testing::PrintToString(x.format.codes.scale) + "\n";
  }

  // One of 65 numbers for each element, as its format holds them.
  Node random_node(Input const& wanted) {
    auto const& [size, format, low, high] = wanted;
    Node x = {0, size, format, std::vector<float>(elements(size))};
    for (float& value : x.values) value = low + (high - low) * float(random_() % 65) / 64;
    interface_of(x).read_floats(x.values.data(), stored(x).data(), x.values.size());
    return x;
  }
  Interface const& interface_of(Node const& x) {
    return *pelk::make_interface(scratch_, x.format.type, Client::def(x.size, x.format.type, x.format.codes));
  }
  Bytes stored(Node const& x) {
    Bytes data(x.values.size() * element_size(x.format.type));
    interface_of(x).write_floats(data.data(), x.values.data(), x.values.size());
    return data;
  }
  void expect_values(Bytes const& data, Node const& x, float tolerance) {
    ASSERT_EQ(data.size(), x.values.size() * element_size(x.format.type));
    std::vector<float> got(x.values.size());
    interface_of(x).read_floats(got.data(), data.data(), got.size());
    auto const is_right = [&](float got, float wanted) {
      return got == wanted || (got != got && wanted != wanted) ||
             std::abs(got - wanted) <= tolerance + x.tolerance * x.format.step_at(wanted);
    };
    for (size_t i = 0; i < got.size(); ++i)
      if (!is_right(got[i], x.values[i]))
        FAIL() << "element " << i << " of #" << x.id << " is " << got[i] << ", not " << x.values[i];
  }

  std::minstd_rand random_;
  Graph scratch_{1};  // owns the interfaces
  std::vector<Bytes> data_;
  std::string story_;  // for whoever has to find out why it fails
};

}  // namespace test
