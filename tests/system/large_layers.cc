// Every sound layer finds room, whatever its size, however little fast memory there is, and whatever stands
// before it: it is cut until its pieces fit, or runs in main memory.
#include <chrono>
#include <climits>

#include "kernels/activations.h"
#include "tests/support/checked_network.h"

namespace test {
namespace {

using std::chrono::steady_clock;

// Along one axis: `size` neighbours that lie `gap` apart, at each `stride`, in an image with padding on both
// sides.
struct Taps {
  // Offsets and counts are unsigned, so size must be at least 1: with 0, reach() wraps. pad is the
  // padding on one side, and gap 1 means adjacent taps.
  uint32_t size, stride = 1, gap = 1, pad = 0;
  // Pixels from the first tap to the last, both included: 3 taps with gap 12 reach over 2 * 12 + 1
  // = 25.
  uint32_t reach() const { return (size - 1) * gap + 1; }
  // The padded extent must not be shorter than reach(), or the difference wraps to a huge count.
  // With extent 224, size 8 and stride 8 it is 216 / 8 + 1 = 28; pixels left over at the end get
  // no result.
  uint32_t count(uint32_t extent) const { return (extent + 2 * pad - reach()) / stride + 1; }
};
// As many results as there are pixels for each stride.
constexpr Taps around(uint32_t size, uint32_t stride = 1, uint32_t gap = 1) {
  // For an odd size, twice this padding is reach() - 1, so that stride 1 keeps the extent. An even
  // size pads one gap more: 16 taps make 25 pixels into 26.
  return {size, stride, gap, size / 2 * gap};
}

// Each result of a layer is half the difference of two elements, so that the plain reference is fast.
class Layers : public CheckedNetwork {
 public:
  Layers(char const* vtcm_mb, unsigned seed = 0)
      : CheckedNetwork(Options{{"vtcm_mb", vtcm_mb}}), random_(seed) {}

  uint32_t below(size_t n) { return random_() % n; }
  Node image(coords size, Format f) { return inputs({{size, f}})[0]; }

  // Two taps are drawn for each output, and the reference reads just these, however large the
  // filter is. outputs must be a multiple of groups, since the lambda divides by their quotient.
  Node convolve(Node const& x, Taps const& v, Taps const& u, uint32_t outputs, uint32_t groups = 1) {
    uint32_t const inputs = x.size[3] / groups;
    Node weights = {0, {v.size, u.size, inputs, outputs}, weight_codes, {}};
    // Taps are numbered through the whole filter with the channel running fastest, then the
    // column, then the row. The lambda below takes these numbers apart in the same order.
    Pairs const pairs = half_differences(random_, weights, v.size * u.size * inputs, outputs);
    return with_bias("TKA_Conv2d", x, weights,
                     {pair(v.stride, u.stride), pads(v, u), client.integer(int(groups)), pair(v.gap, u.gap)},
                     {x.size[0], v.count(x.size[1]), u.count(x.size[2]), outputs}, [&](coords c) {
                       // The first input channel of the group that this output belongs to. With 64
                       // channels in and out and 2 groups, output 40 gives 40 / 32 * 32 = 32.
                       uint32_t const first = c[3] / (outputs / groups) * inputs;
                       auto const seen = [&](uint32_t tap) {
                         // With 32 inputs, tap 70 is position 2 in the filter and channel 6 of the
                         // group.
                         return element(x, v, u, c, tap / inputs, first + tap % inputs);
                       };
                       return (seen(pairs[c[3]][0]) - seen(pairs[c[3]][1])) / 2;
                     });
  }
  // Each channel by itself.
  Node depthwise(Node const& x, Taps const& v, Taps const& u) {
    uint32_t const depth = x.size[3];
    Node weights = {0, {v.size, u.size, depth, 1}, weight_codes, {}};
    // A filter sees one channel here, so tap numbers count positions alone and the channel comes
    // from c[3].
    Pairs const pairs = half_differences(random_, weights, v.size * u.size, depth);
    uint32_t const ones = constant({0, {1, 1, 1, depth}, floats, std::vector<float>(depth, 1)}).id;
    return with_bias(
        "TKA_DepthwiseConv_w_scale", x, weights,
        {client.shape({1, v.stride, u.stride, 1}), pads(v, u), client.integer(1), pair(v.gap, u.gap), ones},
        {x.size[0], v.count(x.size[1]), u.count(x.size[2]), depth}, [&](coords c) {
          auto const seen = [&](uint32_t tap) { return element(x, v, u, c, tap, c[3]); };
          return (seen(pairs[c[3]][0]) - seen(pairs[c[3]][1])) / 2;
        });
  }
  Node convolve(Node const& x, Taps const& both, uint32_t outputs) {
    return convolve(x, both, both, outputs);
  }

  // Whatever the shape of x, it is read as rows of its last axis: {1, 1, 2, 1024} is 2 rows of
  // 1024. Unlike in convolve, the weights have the outputs before the inputs.
  Node connect(Node const& x, uint32_t outputs, std::string const& op = "TKA_FullyConnected") {
    uint32_t const length = x.size[3], rows = uint32_t(elements(x.size)) / length;
    Node weights = {0, {1, 1, outputs, length}, weight_codes, {}};
    Pairs const pairs = half_differences(random_, weights, length, outputs, true);
    return with_bias(op, x, weights, {}, {1, 1, rows, outputs}, [&](coords c) {
      float const* const row = &x.values[size_t(c[2]) * length];
      return (row[pairs[c[3]][0]] - row[pairs[c[3]][1]]) / 2;
    });
  }

  Node enlarge(Node const& x) {
    coords const size = {x.size[0], 2 * x.size[1], 2 * x.size[2], x.size[3]};
    uint32_t const no = client.integer(0);
    // Halving the coordinates makes rows 2k and 2k + 1 both read row k of x, and likewise for
    // columns.
    return node("TKA_ResizeNearestNeighbor", {x.id, no, no}, size, x.format, [&](coords c) {
      return x.at({c[0], c[1] / 2, c[2] / 2, c[3]});
    });
  }
  // Of windows without padding.
  Node means(Node const& x, Taps const& v, Taps const& u) {
    uint32_t const taps = v.size * u.size;
    // The op is told of no padding at all, as pads({1}, {1}) gives four zeros, whereas count() and
    // element() do use the pad of v and u. So these must have pad 0.
    Node y = node("TKA_PoolAvg2d",
                  {x.id, pair(v.size, u.size), pair(v.stride, u.stride), pads({1}, {1}), client.integer(0)},
                  {x.size[0], v.count(x.size[1]), u.count(x.size[2]), x.size[3]}, x.format, [&](coords c) {
                    float sum = 0;
                    for (uint32_t tap = 0; tap < taps; ++tap) sum += element(x, v, u, c, tap, c[3]);
                    return sum / float(taps);
                  });
    // A mean is no further off than the worst of its elements, so just 1 is added for the op's own
    // rounding.
    y.tolerance = x.tolerance + 1;
    return y;
  }
  Node without_first_row(Node const& x) {
    auto const [b, h, w, d] = x.size;
    // Begin, end and step for each of the four axes. Only the rows begin at 1.
    uint32_t const ranges = list({1, 1, 4, 3}, {0, b, 1, 1, h, 1, 0, w, 1, 0, d, 1});
    return node("TKA_StridedSlice", {x.id, ranges}, {b, h - 1, w, d}, x.format, [&](coords c) {
      return x.at({c[0], c[1] + 1, c[2], c[3]});
    });
  }
  // x times its logistic, by a table.
  Node silu(Node const& x) { return multiply(x, logistic(x)); }
  // x times what its means say of each channel.
  Node excite(Node const& x) {
    // Averaged over axes 1 and 2, which leaves one number for each image and channel.
    Node const mean = node("TKA_ReduceMean", {x.id, list({1, 1, 1, 2}, {1, 2}), list({1, 1, 1, 1}, {1})},
                           {x.size[0], 1, 1, x.size[3]}, x.format, [&](coords c) {
                             // A double, as a float would lose digits over a large image. c is the
                             // lambda's own copy, so the loops may use it as their counter.
                             double sum = 0;
                             for (c[1] = 0; c[1] < x.size[1]; ++c[1])
                               for (c[2] = 0; c[2] < x.size[2]; ++c[2]) sum += x.at(c);
                             return float(sum / (x.size[1] * x.size[2]));
                           });
    // The division rounds down, so x needs at least 4 channels; 851 of them become 212.
    Node const inner = silu(convolve(mean, {1}, x.size[3] / 4));
    return multiply(x, logistic(convolve(inner, {1}, x.size[3])));
  }
  Node clamp(Node const& x) {
    return map("TKA_Relu", x, [](float v) { return std::max(v, 0.0f); });
  }

 private:
  // x must have 8-bit codes, since the table has one entry for each of 256 codes. The reference
  // computes the function itself, not the table's rounded entries.
  Node logistic(Node const& x) {
    auto const f = [](float v) { return 1 / (1 + std::exp(-v)); };
    std::vector<uint8_t> table(256);
    for (int code = 0; code < 256; ++code) {
      float const v = float(code - x.format.codes.offset) * x.format.codes.scale;
      // Entries count 1/256ths, to match the scale of `part`. A result near 1 would round to 256,
      // which doesn't fit a byte, hence the limit: for v = 7 it is 255 instead of 256.
      table[kernels::lut_index(code)] = uint8_t(std::min(std::round(f(v) * 256), 255.0f));
    }
    Format const part = {DType::QUint8, {1 / 256.0f, 0}};
    uint32_t const entries = client.constant(Client::def({1, 1, 1, 256}, part.type, part.codes), table);
    return node("TableLookup", {x.id, entries}, x.size, part, [&](coords c) { return f(x.at(c)); });
  }
  Node multiply(Node const& x, Node const& y) {
    Node z = node("TKA_ElementWiseMultiply", {x.id, y.id}, x.size, x.format,
                  [&](coords c) { return x.at(c) * y.at(c); });
    // An error in x counts twice, in x itself and in y, which silu and excite derive from x.
    z.tolerance = 2 * x.tolerance + 4;
    return z;
  }

  // Covers -2 to 127 / 64, and has exact codes for the halves: 0.5 is 128 + 32 = 160, and -0.5 is
  // 96.
  static constexpr Format weight_codes = {DType::QUint8, {1 / 64.0f, 128}};
  // What tap number `tap` sees for the pixel c.
  static float element(Node const& x, Taps const& v, Taps const& u, coords c, uint32_t tap,
                       uint32_t channel) {
    // Unsigned on purpose: a tap in the padding before the image wraps to a huge number, so that
    // the one comparison below catches both sides. In a 3 by 3 filter, tap 5 is in row 1, column
    // 2.
    uint32_t const row = c[1] * v.stride + tap / u.size * v.gap - v.pad,
                   column = c[2] * u.stride + tap % u.size * u.gap - u.pad;
    return row < x.size[1] && column < x.size[2] ? x.at({c[0], row, column, channel}) : 0;
  }
  uint32_t pair(uint32_t a, uint32_t b) { return list({1, 1, 1, 2}, {a, b}); }
  uint32_t pads(Taps const& v, Taps const& u) { return list({1, 1, 2, 2}, {v.pad, v.pad, u.pad, u.pad}); }
  // The numbers pass through floats, which hold integers exactly up to 2^24.
  uint32_t list(coords size, std::vector<uint32_t> const& x) {
    return constant({0, size, integers, {x.begin(), x.end()}}).id;
  }
  template <class F>
  Node with_bias(std::string const& op, Node const& x, Node const& weights, std::vector<uint32_t> const& more,
                 coords size, F plain) {
    // Stays all zero for MatMul, which gets no bias operand, so the reference can add it in either
    // case.
    Node bias = {0, {1, 1, 1, size[3]}, wide_codes, std::vector<float>(size[3])};
    std::vector<uint32_t> operands = {x.id, constant(weights).id};
    if (op != "MatMul") operands.push_back((bias = constant({bias.size, wide_codes, -1, 1})).id);
    operands.insert(operands.end(), more.begin(), more.end());
    // The lambda refers to locals here and in the callers, so it must not be called after this
    // function returns.
    Node y = node(op, operands, size, x.format, [&](coords c) { return plain(c) + bias.values[c[3]]; });
    // Sums of long codes lose their last 8 bits.
    y.tolerance = x.tolerance + (x.format.type == DType::QUint8 ? 1 : 10);
    return y;
  }

  // Weights depend on the seed and on the order in which layers are built. For this generator the
  // standard replaces a state of 0 by 1, so seeds 0 and 1 draw the same numbers.
  std::minstd_rand random_;
};

TEST(LargeLayersThreaded, FindRoom) {
  struct Case {
    char const* what;
    std::function<Node(Layers&)> result;
    char const* vtcm_mb = "1";
  };
  // Cases get "1" for vtcm_mb unless they name another value, as the last one does.
  for (auto const& [what, result, vtcm_mb] : {
           Case{"gaps between the taps",
                [](Layers& n) {
                  // The taps reach over 25 pixels, as wide as the image, so a result may need rows
                  // from one end to the other.
                  return n.convolve(n.image({1, 25, 25, 512}, words), around(3, 1, 12), 32);
                }},
           Case{"long filters under many channels",
                [](Layers& n) {
                  // One row of 15 taps: 15 * 2048 * 32 = 983,040 weights of a byte each, nearly a
                  // megabyte before any pixel is stored.
                  return n.convolve(n.image({1, 16, 16, 2048}, bytes), {1}, around(15), 32);
                }},
           Case{"large filters",
                [](Layers& n) {
                  return n.convolve(n.image({1, 8, 8, 257}, words), around(11), 32);
                }},
           Case{"large filters under few channels",
                [](Layers& n) {
                  return n.convolve(n.image({1, 32, 32, 3}, bytes), around(9), around(15), 1001);
                }},
           Case{"larger ones yet",
                [](Layers& n) {
                  return n.convolve(n.image({1, 40, 40, 1}, words), around(31), 8);
                }},
           Case{"several images",
                [](Layers& n) {
                  return n.depthwise(n.image({8, 17, 33, 96}, words), {3, 2}, {3, 2});
                }},
           Case{"more weights than memory",
                [](Layers& n) {
                  // The 1024 * 1024 weights fill a megabyte by themselves.
                  return n.connect(n.image({1, 1, 2, 1024}, bytes), 1024, "MatMul");
                }},
           Case{"bands that begin in the middle of a block",
                [](Layers& n) {
                  return n.convolve(n.convolve(n.image({1, 24, 1280, 8}, bytes), around(3), 8), around(3), 8);
                }},
           Case{"joins of rows that don't fill their blocks",
                [](Layers& n) {
                  // Both inputs are asked for in one call. Each part has 12 rows, so the second
                  // begins at row 12 of the joined image.
                  auto const in = n.inputs({{{1, 12, 960, 8}, words}, {{1, 12, 960, 8}, words}});
                  return n.convolve(n.join(1, n.clamp(in[0]), n.clamp(in[1])), {1}, 8);
                }},
           Case{"an image beside itself",
                [](Layers& n) {
                  Node const in = n.image({1, 47, 738, 6}, bytes);
                  return n.convolve(n.join(2, in, in), {1}, 8);
                }},
           Case{"padding without copies",
                [](Layers& n) {
                  Node const in = n.image({1, 24, 160, 16}, words);
                  auto const part = [&](uint32_t outputs) { return n.convolve(in, around(3), outputs); };
                  return n.convolve(n.join(3, n.join(3, part(32), part(48)), part(24)), around(3), 32);
                }},
           Case{"large strides",
                [](Layers& n) {
                  // Size 8 and stride 8: windows touch without overlap and make 28 by 28 results
                  // from 1,605,632 elements.
                  return n.convolve(n.image({1, 224, 224, 32}, bytes), {8, 8}, 8);
                }},
           Case{"many channels behind a resize",
                [](Layers& n) {
                  return n.convolve(n.enlarge(n.image({1, 12, 12, 1280}, bytes)), around(3), 8);
                }},
           Case{"many channels behind a layer",
                [](Layers& n) {
                  return n.convolve(n.convolve(n.image({1, 9, 9, 32}, words), around(3), 2048), around(3), 8);
                }},
           Case{"several images behind a resize",
                [](Layers& n) {
                  return n.convolve(n.enlarge(n.image({2, 1, 107, 320}, bytes)), around(3), 112);
                }},
           Case{"means, joined behind bands that take much of the memory",
                [](Layers& n) {
                  return n.means(n.clamp(n.image({1, 32, 32, 768}, words)), {7, 2}, {7, 2});
                }},
           Case{"slices that begin in the middle of a block",
                [](Layers& n) {
                  return n.without_first_row(n.clamp(n.image({1, 20, 200, 256}, words)));
                }},
           Case{"joins of all that came before",
                [](Layers& n) {
                  Node const x = n.image({1, 1, 1000, 3}, bytes),
                             a = n.silu(n.convolve(x, around(3, 1, 4), 320)),
                             b = n.silu(n.convolve(a, around(3), 16));
                  // The joins add up to 512 + 3 + 320 + 16 = 851 channels, and x, a and b must be
                  // kept until then.
                  return n.excite(n.join(3, n.join(3, n.join(3, n.convolve(b, {1}, 512), x), a), b));
                },
                "4"},
       }) {
    SCOPED_TRACE(what);
    Layers n(vtcm_mb);
    n.expect_results({result(n)});
  }
}

// ---- Layers drawn at random

class RandomLayer {
 public:
  // "1" stands twice in the list to be drawn half the time. The seed also goes to Layers, so one
  // number fixes the weights too.
  explicit RandomLayer(unsigned seed)
      : random_(seed), n_(one_of({"1", "1", "2", "4"}), seed), format_(one_of({bytes, words})) {}

  void expect_right() {
    Node const x = before_it();
    uint32_t const rows = uint32_t(elements(x.size) / x.size[3]),
                   outputs = one_of({1u, 33u, 256u, 1000u, 2048u});
    // below(8) is drawn anew for the second question, so the shares are 8/64 connect, 7/64 pool
    // and 49/64 convolve. With 100,000 rows, connect gets at most 80 outputs.
    n_.expect_results({below(8) == 0   ? n_.connect(x, std::min(outputs, most_elements / rows))
                       : below(8) == 0 ? pool(x)
                                       : convolve(x)});
  }

 private:
  // Each draw moves random_ on, so adding, dropping or reordering draws changes which layer a seed
  // stands for.
  uint32_t below(size_t n) { return random_() % n; }
  template <class T> T one_of(std::initializer_list<T> all) { return all.begin()[below(all.size())]; }
  // Small ones are as likely as large ones.
  uint32_t up_to(uint32_t most, uint32_t least = 1) {
    // Evenly spread on a logarithmic scale: from 1 to 10,000, the middle draw gives 100. The
    // product with the logarithm comes first, which keeps the division by 1000 in floating point.
    return uint32_t(least * std::exp2(std::log2(double(most) / least) * below(1001) / 1000));
  }

  static constexpr uint32_t most_elements = 8'000'000;  // of a tensor
  coords any_size(uint32_t most = most_elements) {
    uint32_t const depth = one_of({1u, 3u, 8u, 16u, 24u, 32u, 40u, 64u, 96u, 256u, 320u, 1024u, 2048u});
    // From here on `most` counts pixels of all images together, not elements.
    most /= depth;
    uint32_t const images = below(4) ? 1 : up_to(std::min(most, 16u)),
                   pixels = up_to(most / images, std::max(most / images / 50, 1u));
    // Half the images are about square. Rows never exceed pixels, so the division below leaves at
    // least one column.
    uint32_t const rows = below(2) ? uint32_t(std::sqrt(pixels)) : up_to(std::min(pixels, 5000u));
    return {images, rows, std::min(pixels / rows, 50'000u), depth};
  }

  // What the layer reads.
  Node before_it() {
    auto const image = [&](coords size) { return n_.image(size, format_); };
    // Five cases build a layer first; the other three draws of eight give a plain input.
    switch (below(8)) {
      case 0:
        return convolve(image(any_size(1'000'000)));
      case 1:
        // Twice the rows and columns make four times the elements, so 2,000,000 grow to at most
        // 8,000,000.
        return n_.enlarge(image(any_size(2'000'000)));
      case 2: {
        int const axis = 1 + int(below(3));
        coords const size = any_size(3'000'000);
        // Parts of a join may differ along the joined axis alone, so the other sizes are copied.
        coords other = size;
        other[axis] = up_to(2 * size[axis]);
        std::vector<Node> const parts = n_.inputs({{size, format_}, {other, format_}});
        return n_.join(axis, parts[0], parts[1]);
      }
      case 3: {
        Node const x = n_.clamp(image(any_size(3'000'000)));
        auto const [b, h, w, d] = x.size;
        coords const before = {0, below(3), below(3), 0};
        // Rows are added on both sides but columns only in front, so the padding is uneven.
        return n_.window(x, before, {}, {b, h + 2 * before[1], w + before[2], d}, 0);
      }
      case 4: {
        Node const x = n_.clamp(image(any_size()));
        auto const [b, h, w, d] = x.size;
        // Drawn below the size itself, so at least one row and one column remain; at most 8 are
        // cut off.
        coords const start = {0, below(std::min(h, 9u)), below(std::min(w, 9u)), 0};
        return n_.window(x, {}, start, {b, h - start[1], w - start[2], d}, 0);
      }
      default:
        return image(any_size());
    }
  }

  // The loop at the end keeps count() from wrapping: it narrows the gap first, then drops taps.
  // Without padding, 3 taps with gap 6 on 5 pixels go down to gap 2, which reaches over exactly 5.
  Taps taps_along(uint32_t extent, uint32_t stride) {
    Taps t = {one_of({1u, 1u, 3u, 3u, 3u, 5u, 7u, 9u, 16u, 31u}), stride};
    if (below(3) == 0) t.gap = one_of({2u, 3u, 6u, 12u, 24u});
    // An image that is mostly padding only takes memory.
    if (below(2) && t.reach() <= 2 * extent) t = around(t.size, stride, t.gap);
    while (extent + 2 * t.pad < t.reach()) --(t.gap > 1 ? t.gap : t.size);
    return t;
  }

  Node convolve(Node const& x) {
    uint32_t const stride = one_of({1u, 1u, 1u, 2u, 2u, 3u, 4u, 8u});
    Taps const v = taps_along(x.size[1], stride);
    Taps const u = below(4) ? taps_along(x.size[2], stride) : Taps{1, stride};
    if (below(3) == 0) return n_.depthwise(x, v, u);
    // Groups occur only if depth is a multiple of 32, and have 4 or 32 channels each: depth 64
    // gives 16 groups or 2.
    uint32_t const depth = x.size[3], groups = depth % 32 || below(4) ? 1 : depth / one_of({4u, 32u});
    // With groups, outputs equal depth, which the group count divides, as Layers::convolve needs.
    uint32_t outputs = groups > 1 ? depth : one_of({1u, 8u, 32u, 48u, 64u, 112u, 256u});
    // It shall take no time or memory that counts.
    double const pixels = double(x.size[0]) * v.count(x.size[1]) * u.count(x.size[2]);
    // Limits both the elements of the result and the multiplications. For 62,500 pixels, 256
    // outputs would be 16,000,000 elements, so they are halved to 128. Grouped layers are left as
    // they are.
    while (groups == 1 && outputs > 1 &&
           (pixels * outputs > most_elements || pixels * outputs * v.size * u.size * depth > 2e9))
      outputs /= 2;
    return n_.convolve(x, v, u, outputs, groups);
  }

  Node pool(Node const& x) {
    auto const taps = [&](uint32_t extent) {
      // No window is larger than the image, since means() has no padding to make up for it.
      uint32_t const size = std::min(one_of({2u, 3u, 7u}), extent);
      return Taps{size, one_of({1u, 2u, size})};
    };
    return n_.means(x, taps(x.size[1]), taps(x.size[2]));
  }

  // Must stay the first member: the constructor draws from it to initialize both n_ and format_,
  // and members are initialized in the order of declaration.
  std::minstd_rand random_;
  Layers n_;
  Format const format_;
};

// For so many seconds as KAVRO_VUL_TEST_SECONDS says. KAVRO_VUL_TEST_SEEDS=500-99999 draws other layers than
// the usual ones, 17-17 one of them again.
TEST(LargeLayersThreaded, OfAnyKindFindRoom) {
  char const* const seconds = std::getenv("KAVRO_VUL_TEST_SECONDS");
  // Text that is not a number counts as 0 seconds, and then no layer is drawn.
  auto const end = steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 2);
  unsigned seed = 0, last = UINT_MAX;
  // A single number without a dash sets the first seed and leaves the end open.
  if (char const* const seeds = std::getenv("KAVRO_VUL_TEST_SEEDS"))
    std::sscanf(seeds, "%u-%u", &seed, &last);
  // Time is looked at between layers, so the last one may run past the end. The first failure
  // stops the loop, and its trace names the seed to repeat.
  for (; seed <= last && steady_clock::now() < end && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    RandomLayer(seed).expect_right();
  }
}

}  // namespace
}  // namespace test
