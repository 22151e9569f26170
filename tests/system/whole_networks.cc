// Networks as they are trained, with random weights: layers that are right one by one must be so in a row,
// with all that preparation joins, cuts and moves between them.
#include "kernels/image_gain.h"
#include "src/transfers/background_ops.h"
#include "tests/support/checked_network.h"
#include "tests/support/silence.h"

namespace test {
namespace {

using Options = CheckedNetwork::Options;

Options const surroundings[] = {
    {{"initial_sequencer", "df"}}, {{"initial_sequencer", "stcut"}}, {{"vtcm_mb", "1"}}};

constexpr Format codes(float low, float high) {
  float const step = (high - low) / 255;
  return {DType::QUint8, {step, int32_t(-low / step + 0.5f)}};
}
constexpr Format long_codes(float low, float high) {
  float const step = (high - low) / 65535;
  return {DType::QUInt16, {step, int32_t(-low / step + 0.5f)}};
}

// What a tensor holds in place of x.
float held(Format const& f, float x) {
  if (!is_quantized(f.type)) return x;
  float const most = f.type == DType::QUint8 ? UINT8_MAX : UINT16_MAX;
  return (std::clamp(std::nearbyint(f.code_of(x)), 0.0f, most) - float(f.codes.offset)) * f.codes.scale;
}

class Layers : public CheckedNetwork {
 public:
  using CheckedNetwork::CheckedNetwork;

  // Any op, whose results are rounded as it has to store them.
  Node layer(char const* op, std::vector<Node> const& operands, coords size, Format format,
             std::function<float(coords)> const& plain) {
    std::vector<uint32_t> ids;
    for (Node const& x : operands) ids.push_back(x.id);
    return node(op, ids, size, format, [&](coords c) { return held(format, plain(c)); });
  }
  Node list(std::vector<float> const& numbers) {
    return constant({0, {1, 1, 1, uint32_t(numbers.size())}, integers, numbers});
  }
  Node number(float x) { return constant({0, {1, 1, 1, 1}, floats, {x}}); }

  // ---- Of images

  struct Filter {
    uint32_t edge, outputs, stride = 1, groups = 1;
  };
  // The output is as large as the input, but for the stride.
  Node convolution(Node const& x, Filter const& f, Format format) {
    auto const [_, h, w, depth] = x.size;
    uint32_t const inputs = depth / f.groups, before = f.edge / 2, after = f.edge - 1 - before;
    float const most = 2 / std::sqrt(float(f.edge * f.edge * inputs));
    Format const weight_codes = codes(-most, most);
    Node const weights = constant({{f.edge, f.edge, inputs, f.outputs}, weight_codes, -most, most});
    Node const bias = constant({{1, 1, 1, f.outputs},
                                {DType::QInt32, {x.format.codes.scale * weight_codes.codes.scale, 0}},
                                -0.5f,
                                0.5f});
    Node const pad =
        constant({0, {1, 1, 2, 2}, integers, {float(before), float(after), float(before), float(after)}});
    float const stride = float(f.stride);
    coords const size = {1, (h - 1) / f.stride + 1, (w - 1) / f.stride + 1, f.outputs};
    return layer("TKA_Conv2d",
                 {x, weights, bias, list({stride, stride}), pad, list({float(f.groups)}), list({1, 1})}, size,
                 format, [&](coords c) {
                   uint32_t const first = c[3] / (f.outputs / f.groups) * inputs;
                   double sum = bias.values[c[3]];
                   for (uint32_t y = 0; y < f.edge; ++y)
                     for (uint32_t z = 0; z < f.edge; ++z) {
                       coords at = {0, c[1] * f.stride + y - before, c[2] * f.stride + z - before, 0};
                       if (at[1] >= h || at[2] >= w) continue;
                       for (uint32_t i = 0; i < inputs; ++i) {
                         at[3] = first + i;
                         sum += x.at(at) * weights.at({y, z, i, c[3]});
                       }
                     }
                   return float(sum);
                 });
  }
  Node relu(Node const& x) {
    return map("TKA_Relu", x, [](float v) { return std::max(v, 0.0f); });
  }
  Node sum(Node const& a, Node const& b, Format format) {
    return layer("TKA_ElementWiseAdd", {a, b}, a.size, format, [&](coords c) { return a.at(c) + b.at(c); });
  }
  Node half_as_large(Node const& x) {
    auto const [_, h, w, d] = x.size;
    Node const pad = constant({0, {1, 1, 2, 2}, integers, {0, 0, 0, 0}});
    return layer("TKA_PoolMax2d", {x, list({2, 2}), list({2, 2}), pad}, {1, h / 2, w / 2, d}, x.format,
                 [&](coords c) {
                   float most = -INFINITY;
                   for (uint32_t i = 0; i < 4; ++i)
                     most = std::max(most, x.at({0, 2 * c[1] + i / 2, 2 * c[2] + i % 2, c[3]}));
                   return most;
                 });
  }
  Node twice_as_large(Node const& x) {
    auto const [_, h, w, d] = x.size;
    return layer("TKA_ResizeNearestNeighbor", {x, list({0}), list({0})}, {1, 2 * h, 2 * w, d}, x.format,
                 [&](coords c) {
                   return x.at({0, c[1] / 2, c[2] / 2, c[3]});
                 });
  }
  Node depth_to_space(Node const& x) {
    auto const [_, h, w, d] = x.size;
    return layer("TKA_DepthToSpace", {x, list({2, 2})}, {1, 2 * h, 2 * w, d / 4}, x.format, [&](coords c) {
      return x.at({0, c[1] / 2, c[2] / 2, (c[1] % 2 * 2 + c[2] % 2) * (d / 4) + c[3]});
    });
  }
  Node space_to_depth(Node const& x) {
    auto const [_, h, w, d] = x.size;
    return layer("TKA_SpaceToDepth", {x, list({2, 2})}, {1, h / 2, w / 2, 4 * d}, x.format, [&](coords c) {
      uint32_t const block = c[3] / d;
      return x.at({0, 2 * c[1] + block / 2, 2 * c[2] + block % 2, c[3] % d});
    });
  }
  // Of all channels, in an encoding of its own.
  Node joined(std::vector<Node> const& parts, Format format) {
    coords size = parts[0].size;
    size[3] = 0;
    for (Node const& x : parts) size[3] += x.size[3];
    std::vector<Node> operands = parts;
    operands.push_back(list({3}));
    return layer("TKA_Concat", operands, size, format, [&](coords c) {
      size_t i = 0;
      for (; c[3] >= parts[i].size[3]; ++i) c[3] -= parts[i].size[3];
      return parts[i].at(c);
    });
  }

  // ---- Of rows

  Node connected(Node const& x, uint32_t outputs, Format format) {
    uint32_t const length = x.size[3], rows = uint32_t(elements(x.size)) / length;
    float const most = 2 / std::sqrt(float(length));
    Format const weight_codes = codes(-most, most);
    Node const weights = constant({{1, 1, outputs, length}, weight_codes, -most, most});
    Node const bias = constant({{1, 1, 1, outputs},
                                {DType::QInt32, {x.format.codes.scale * weight_codes.codes.scale, 0}},
                                -0.5f,
                                0.5f});
    return layer("TKA_FullyConnected", {x, weights, bias}, {1, 1, rows, outputs}, format, [&](coords c) {
      double sum = bias.values[c[3]];
      for (uint32_t k = 0; k < length; ++k) sum += x.values[c[2] * length + k] * weights.at({0, 0, c[3], k});
      return float(sum);
    });
  }
  Node product(Node const& a, Node const& b, bool b_is_turned, Format format) {
    coords const size = {1, a.size[1], a.size[2], b.size[b_is_turned ? 2 : 3]};
    return layer("TKA_MatMul", {a, b, list({0}), list({float(b_is_turned)})}, size, format, [&](coords c) {
      double sum = 0;
      for (uint32_t k = 0; k < a.size[3]; ++k)
        sum += a.at({0, c[1], c[2], k}) * b.at({0, c[1], b_is_turned ? c[3] : k, b_is_turned ? k : c[3]});
      return float(sum);
    });
  }
  Node softmax(Node const& x, Format format) {
    return layer("TKA_Softmax", {x, number(1)}, x.size, format, [&](coords c) {
      double sum = 0;
      for (uint32_t i = 0; i < x.size[3]; ++i) sum += std::exp(x.at({c[0], c[1], c[2], i}) - x.at(c));
      return float(1 / sum);
    });
  }
};

// So many codes away from what it should hold, since roundings differ on the way.
Node within(float tolerance, Node x) {
  x.tolerance = tolerance;
  return x;
}

TEST(WholeNetworksThreaded, WithResiduals) {
  for (Options const& options : surroundings) {
    Layers n(options);
    Node x = n.convert("TKA_Quantize", n.inputs({{{1, 33, 30, 3}, floats, -1, 1}})[0], codes(-1, 1));
    for (float& value : x.values) value = held(x.format, value);
    x = n.relu(n.convolution(x, {3, 32, 2}, codes(-1, 3)));
    for (auto const& [outputs, stride] : {std::pair(32u, 1u), {64u, 2u}, {64u, 1u}}) {
      bool const changes = outputs != x.size[3] || stride != 1;
      Node const past = changes ? n.convolution(x, {1, outputs, stride}, codes(-3, 4)) : x;
      Node const inner = n.relu(n.convolution(x, {3, outputs, stride}, codes(-2, 4)));
      x = n.relu(n.sum(n.convolution(inner, {3, outputs}, codes(-4, 3)), past, codes(-2, 6)));
    }
    coords const size = x.size;
    Node const mean = n.layer("TKA_ReduceMean", {x, n.list({1, 2}), n.list({1})}, {1, 1, 1, size[3]},
                              codes(0, 3), [&](coords c) {
                                double sum = 0;
                                for (size_t i = c[3]; i < x.values.size(); i += size[3]) sum += x.values[i];
                                return float(sum / (size[1] * size[2]));
                              });
    Node const scores = n.connected(mean, 10, codes(-4, 4));
    n.expect_results({within(7, x), within(2, scores), within(4, n.softmax(scores, codes(0, 1)))});
  }
}

// On this machine. What is stored for any machine still copies them to their place in fast memory.
TEST(WholeNetworksThreaded, ReadTheirWeightsWhereTheyLie) {
  Layers n;
  Node const x = n.convert("TKA_Quantize", n.inputs({{{1, 16, 16, 32}, floats, -1, 1}})[0], codes(-1, 1));
  n.expect_results({n.convolution(n.convolution(x, {3, 64}, codes(-4, 4)), {3, 32}, codes(-4, 4))}, 1);

  Graph& g = n.client.graph();
  Bytes const stored = g.stored();
  int weights = 0;
  for (Op const* const op : g.run_list) {
    auto const* const start = dynamic_cast<pelk::StartOp const*>(op);
    if (!start || start->bundle().size() != 1) continue;
    auto* const copy = const_cast<Tensor*>(start->bundle().at(0));
    if (!pelk::is_exactly<cls::SWeights_TCM>(copy)) continue;
    ++weights;
    EXPECT_EQ(copy->raw_data(), start->get_input_output(0, true)->raw_data());
    copy->set_raw_data_despite_danger(g.vtcm.address);
  }
  EXPECT_EQ(weights, 2);
  EXPECT_EQ(g.stored(), stored);
}

// Down and up again, where each level is joined with what it was on the way down.
TEST(WholeNetworksThreaded, InTheShapeOfAU) {
  for (Options const& options : surroundings) {
    Layers n(options);
    Node const image = n.inputs({{{1, 32, 24, 4}, codes(-1, 1), -1, 1}})[0];
    Node const top = n.relu(n.convolution(image, {3, 16}, codes(0, 3)));
    Node const middle = n.relu(n.convolution(n.half_as_large(top), {3, 40}, codes(0, 4)));
    Node const bottom = n.relu(n.convolution(n.half_as_large(middle), {5, 64}, codes(0, 5)));
    Node const raised = n.joined({n.twice_as_large(bottom), middle, n.space_to_depth(top)}, codes(0, 5));
    Node const mixed =
        n.convolution(n.convolution(raised, {1, 64}, codes(-6, 6)), {3, 64, 1, 64}, codes(-6, 6));
    Node const all = n.joined({n.depth_to_space(mixed), top}, codes(-6, 6));
    n.expect_results({within(4, n.convolution(all, {1, 5}, codes(-6, 6))), within(2, bottom)});
  }
}

// Four heads over twelve tokens. Products take their second operand in 8 bits.
TEST(WholeNetworksThreaded, OfAttentionInLongCodes) {
  constexpr uint32_t tokens = 12, heads = 4, width = 16;
  for (Options const& options : surroundings) {
    Layers n(options);
    Format const wide = long_codes(-8, 8);
    Node const x = n.inputs({{{1, 1, tokens, heads * width}, wide, -2, 2}})[0];
    auto const head = [&](Format format) {
      Node const all = n.connected(x, heads * width, wide);
      Node const split = n.layer("TKA_Reshape", {all}, {1, tokens, heads, width}, wide, [&](coords c) {
        return all.at({0, 0, c[1], c[2] * width + c[3]});
      });
      Node const turned =
          n.layer("Transpose", {split, n.list({0, 2, 1, 3})}, {1, heads, tokens, width}, wide, [&](coords c) {
            return split.at({0, c[2], c[1], c[3]});
          });
      return format.type == wide.type ? turned
                                      : n.layer("TKA_Convert", {turned, n.list({0}), n.list({0})},
                                                turned.size, format, [&](coords c) { return turned.at(c); });
    };
    Node const queries = head(wide), keys = head(codes(-8, 8)), values = head(codes(-8, 8));
    Node const weights = n.softmax(n.product(queries, keys, true, long_codes(-100, 100)), long_codes(0, 1));
    Node const seen = n.product(weights, values, false, wide);
    Node const turned =
        n.layer("Transpose", {seen, n.list({0, 2, 1, 3})}, {1, tokens, heads, width}, wide, [&](coords c) {
          return seen.at({0, c[2], c[1], c[3]});
        });
    Node const together = n.layer("TKA_Reshape", {turned}, x.size, wide, [&](coords c) {
      return turned.at({0, c[2], c[3] / width, c[3] % width});
    });
    Node const result = n.sum(n.connected(together, heads * width, wide), x, long_codes(-16, 16));
    n.expect_results({within(200, result)});
  }
}

// It makes the gains by which the remote end scales the client's image.
TEST(WholeNetworksThreaded, OfImagesThroughTheRemoteEnd) {
  using namespace kernels;
  constexpr Format coarse = {DType::QUint8, {1 / 64.0f, 0}}, gains = {DType::QUInt16, {1 / 16384.0f, 0}};
  constexpr uint32_t rows = gain_rows / 2, columns = gain_row;
  std::vector<uint16_t> tables(gain_tables_bytes / 2);
  for (size_t i = 0; i < tables.size(); ++i) tables[i] = uint16_t(i * 7919);
  std::vector<uint8_t> source(image_bytes);
  for (size_t i = 0; i < source.size(); ++i) source[i] = uint8_t(i * i >> 8);

  RemoteClient const client(LIBRARY);
  for (Options const& options : surroundings) {
    Layers n(options);
    Node const image = n.inputs({{{1, rows - 2, columns - 2, 32}, coarse, 0, 2}})[0];
    Node const padded = n.layer("pad128_python", {n.pass("ForceFormat_Crouton", image)},
                                {1, rows, columns, 32}, coarse, [&](coords c) {
                                  bool const inside = c[1] - 1 < rows - 2 && c[2] - 1 < columns - 2;
                                  return inside ? image.at({0, c[1] - 1, c[2] - 1, c[3]}) : 2;
                                });
    Node const narrow = n.layer("maxpool_PDN", {padded}, {1, rows, columns / 2, 32}, coarse, [&](coords c) {
      return std::max(padded.at({0, c[1], 2 * c[2], c[3]}), padded.at({0, c[1], 2 * c[2] + 1, c[3]}));
    });
    Node const large = n.layer("RuvUza_Upsize", {narrow}, {1, gain_rows, gain_row, 8}, coarse, [&](coords c) {
      return narrow.at({0, c[1] / 2, c[2] / 2, 8 * (c[1] % 2 * 2 + c[2] % 2) + c[3]});
    });
    Node const plane =
        n.window(n.pass("ForceFormat_Flat", large), {}, {0, 0, 0, 5}, {1, gain_rows, gain_row, 1}, 0);
    Node const result = n.convert("TKA_Convert", plane, gains, {n.client.integer(0), n.client.integer(0)});
    n.client.output({result.id});
    ASSERT_EQ(n.client.prepare(), 0);

    std::vector<uint16_t> luma, chroma(gain_plane_bytes / 2);
    for (float const gain : result.values) luma.push_back(uint16_t(gain * 16384));
    std::vector<uint8_t> scaled(image_bytes), codes;
    modulate_gains(luma.data(), chroma.data(), tables.data());
    zel_gain_apply_luma_top({source.data(), luma.data(), scaled.data()});
    zel_gain_apply_luma_bottom({source.data(), luma.data(), scaled.data()});
    zel_gain_apply_chroma_top({source.data(), chroma.data(), scaled.data()});
    zel_gain_apply_chroma_bottom({source.data(), chroma.data(), scaled.data()});

    for (float const x : image.values) codes.push_back(uint8_t(x * 64));
    RemoteNetwork const network = client.deserialize(domains::image_network, n.client.graph().stored());
    RemoteCall run = RemoteClient::execute(network, {bytes_of(codes), bytes_of(source), bytes_of(tables)},
                                           {gain_plane_bytes, image_bytes, gain_plane_bytes});
    {
      Silence const quiet;
      EXPECT_EQ(run.on(client.library), 0);
    }
    EXPECT_TRUE(run.out[1] == bytes_of(luma));
    EXPECT_TRUE(run.out[2] == bytes_of(scaled));
    EXPECT_EQ(client.teardown(network), 0);
  }
}

}  // namespace
}  // namespace test
