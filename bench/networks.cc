// Whole networks of 8 bits and of floats, as a client runs them, beside the time that oneDNN takes for their
// convolutions and dense layers alone, on one core. Both take turns, and the counters are medians of
// milliseconds.
//
// Without vector threads the processor time of this thread counts. The second argument is their number; with
// any, it is the time that passes.
#include <benchmark/benchmark.h>
#include <omp.h>

#include <deque>
#include <random>

#include "bench/onednn.h"
#include "bench/timing.h"
#include "examples/silence.h"
#include "tests/support/client.h"
#include "tests/support/vector_threads.h"

namespace {

// A square result in the client's graph. `id` is what later nodes name as their operand; side and
// depth are kept here so that the next layer can work out its own shapes.
struct Image {
  uint32_t id, side, depth;
};

// The pixels of a single row: words of a text, or samples of a sound.
struct Row {
  uint32_t id, length, depth;
};

// Its weights are random. All codes have one encoding, in which negative results are cut off; of floats,
// those of layers are.
class Network {
 public:
  explicit Network(DType type) : type_(type) {}

  Image input(uint32_t side, uint32_t depth) {
    return {client.input({1, side, side, depth}, type_), side, depth};
  }
  Image convolution(Image const& in, uint32_t depth, uint32_t filter, uint32_t stride = 1) {
    // One result adds up filter * filter products for each channel of the input. That count sets
    // the scale of the weights.
    uint32_t const weights = this->weights({filter, filter, in.depth, depth}, in.depth * filter * filter);
    return node("TKA_Conv2d", in, depth, filter, stride,
                {in.id, weights, bias(depth), pair(stride, stride), same_padding(in, filter, stride),
                 client.integer(1), pair(1, 1)});
  }
  Image depthwise(Image const& in, uint32_t filter, uint32_t stride) {
    // The op below is given no padding operand, so a node of its own puts the zeros around the
    // image first. oneDNN pads within its convolution, and its twin is therefore described by the
    // image without padding.
    auto const [before, after] = padding(in, filter, stride);
    uint32_t const side = in.side + before + after, depth = in.depth;
    uint32_t const padded =
        client.node("TKA_Pad",
                    {in.id, client.integer(0),
                     integers({1, 1, 4, 2}, {0, 0, before, after, before, after, 0, 0}), client.scalar(0)},
                    {1, side, side, depth}, type_);
    uint32_t const scale =
        client.constant(client.def({1, 1, 1, depth}, DType::Float32), std::vector<float>(depth, 1.0f));
    // A channel sees itself alone, so a result has filter * filter products, whatever the depth.
    return node("DepthwiseConvLayerWithDilation", in, depth, filter, stride,
                {padded, weights({filter, filter, depth, 1}, filter * filter),
                 client.shape({1, stride, stride, 1}), bias(depth), scale, pair(1, 1)},
                true);
  }
  // Nothing is added to `theirs` here, nor for pooling and means: these steps count in our time
  // alone.
  Image sum(Image const& a, Image const& b) {
    return made("TKA_ElementWiseAdd", {a.id, b.id}, a.side, a.depth);
  }
  Image largest(Image const& in, uint32_t window, uint32_t stride) {
    return made("TKA_PoolMax2d",
                {in.id, pair(window, window), pair(stride, stride), same_padding(in, window, stride)},
                in.side / stride, in.depth);
  }
  // Averages over axes 1 and 2, the rows and columns, which leaves an image with a side of 1.
  Image mean(Image const& in) {
    return made("TKA_ReduceMean", {in.id, integers({1, 1, 1, 2}, {1, 2}), client.integer(1)}, 1, in.depth);
  }

  Row row(uint32_t length, uint32_t depth) {
    return {client.input({1, 1, length, depth}, type_), length, depth};
  }
  // The result takes the length and depth of `x`, whatever the operands are. The caller has to
  // pass a row of the shape that the op will produce.
  Row like(Row const& x, char const* op, std::vector<uint32_t> const& operands) {
    return {client.node(op, operands, {1, 1, x.length, x.depth}, type_), x.length, x.depth};
  }
  Row dense(Row const& in, uint32_t depth) {
    // To oneDNN a dense layer is a 1x1 convolution over an image of one row.
    theirs.emplace_back(test::convolution{1, in.length, in.depth, depth, 1, 1},
                        std::array<int64_t, 2>{1, in.length}, std::array<int64_t, 2>{}, floats());
    // The 0 stands for no node: like() reads the length and depth of this row, not its id. The
    // weights have the output's depth in front of the input's, the other way round than for a
    // convolution.
    return like({0, in.length, depth}, "TKA_FullyConnected",
                {in.id, weights({1, 1, depth, in.depth}, in.depth), bias(depth)});
  }
  // Three taps, so far apart, with padding in front and behind.
  Row dilated(Row const& in, uint32_t gap) {
    test::convolution c = {1, in.length, in.depth, in.depth, 1, 3};
    c.column_dilation = gap;
    // The taps span 2 * gap + 1 samples, so a padding of `gap` at both ends keeps the length.
    // There is none above and below the single row.
    theirs.emplace_back(c, std::array<int64_t, 2>{1, in.length}, std::array<int64_t, 2>{0, gap}, floats());
    return like(in, "TKA_Conv2d",
                {in.id, weights({1, 3, in.depth, in.depth}, 3 * in.depth), bias(in.depth), pair(1, 1),
                 integers({1, 1, 2, 2}, {0, 0, gap, gap}), client.integer(1), pair(1, gap)});
  }
  // Each word looks at all others, in several ways at once.
  Row attention(Row const& in, uint32_t heads) {
    // The depth has to be a multiple of `heads`, or the reshaping below would not keep the number
    // of elements: 512 by 8 heads gives 64.
    uint32_t const each = in.depth / heads;
    coords const apart = {1, heads, in.length, each};
    // Swaps axes 1 and 2. Doing so twice restores the order, so the same operand serves to split
    // the heads and to join them.
    uint32_t const order = integers({1, 1, 1, 4}, {0, 2, 1, 3}), no = client.integer(0),
                   yes = client.integer(1);
    // Every call adds a dense layer with weights of its own. For 128 words of depth 512 its result
    // becomes 1x128x8x64, and then 1x8x128x64, with the heads in front.
    auto const part = [&] {
      uint32_t const all =
          client.node("TKA_Reshape", {dense(in, in.depth).id}, {1, in.length, heads, each}, type_);
      return client.node("Transpose", {all, order}, apart, type_);
    };
    coords const pairs = {1, heads, in.length, in.length};
    uint32_t const query = part(), key = part(), value = part();
    // The second flag turns the keys around: 128x64 times 64x128 gives, for each head, a score for
    // every pair of words.
    uint32_t const scores = client.node("TKA_MatMul", {query, key, no, yes}, pairs, type_);
    // Shares lie between 0 and 1, so they get an encoding of their own with steps of 1/256 from 0;
    // its last code, 255, stands for 0.996.
    uint32_t const shares =
        client.node("TKA_Softmax", {scores, client.scalar(0.1f)}, pairs, type_, {1 / 256.0f, 0});
    uint32_t const seen = client.node("TKA_MatMul", {shares, value, no, no}, apart, type_);
    // The heads go back behind the words, so that the reshaping below puts the 8 parts of 64 of
    // one word side by side again.
    uint32_t const joined = client.node("Transpose", {seen, order}, {1, in.length, heads, each}, type_);
    return dense(like(in, "TKA_Reshape", {joined}), in.depth);
  }
  Row norm(Row const& x) {
    // These operands are floats even in a network of codes.
    auto const number = [&](float v) {
      return client.constant(client.def({1, 1, 1, 1}, DType::Float32), std::vector{v});
    };
    return like(x, "Normalization", {x.id, integers({1, 1, 1, 1}, {3}), number(1), number(0), number(1e-5f)});
  }
  Row sum(Row const& a, Row const& b) { return like(a, "TKA_ElementWiseAdd", {a.id, b.id}); }
  Row rectified(Row const& x) { return like(x, "TKA_Relu", {x.id}); }

  test::Client client;
  // A deque builds its elements in place and never moves them when it grows at the end, so the
  // convolutions need not be movable.
  std::deque<OneDnn> theirs;

 private:
  Image made(char const* op, std::vector<uint32_t> const& operands, uint32_t side, uint32_t depth) {
    return {client.node(op, operands, {1, side, side, depth}, type_), side, depth};
  }
  // Adds the layer twice, to the client's graph and to `theirs`, so that both sides do the same
  // convolutions. Codes cut off negative results by their encoding; floats have no such limit and
  // need a node for it.
  Image node(char const* op, Image const& in, uint32_t depth, uint32_t filter, uint32_t stride,
             std::vector<uint32_t> const& operands, bool depthwise = false) {
    uint32_t const side = in.side / stride;
    test::convolution c = {side, side, in.depth, depth, filter, filter, stride};
    c.depthwise = depthwise;
    theirs.emplace_back(c, in.side, padding(in, filter, stride).first, floats());
    Image const y = made(op, operands, side, depth);
    return floats() ? made("TKA_Relu", {y.id}, side, depth) : y;
  }

  // Padding that makes in.side / stride windows fit, with the odd pixel behind. For 224, a filter
  // of 7 and stride 2, the 112 windows reach over 111 * 2 + 7 = 229 pixels: 2 in front and 3
  // behind.
  static std::pair<uint32_t, uint32_t> padding(Image const& in, uint32_t filter, uint32_t stride) {
    uint32_t const read = (in.side / stride - 1) * stride + filter;
    // Windows may also cover less than the image: a filter of 1 with stride 2 reads 55 of 56
    // pixels. The numbers are unsigned, so the difference would wrap around without this test.
    uint32_t const all = read > in.side ? read - in.side : 0;
    return {all / 2, all - all / 2};
  }
  uint32_t same_padding(Image const& in, uint32_t filter, uint32_t stride) {
    auto const [before, after] = padding(in, filter, stride);
    return integers({1, 1, 2, 2}, {before, after, before, after});
  }
  uint32_t integers(coords size, std::vector<uint32_t> const& x) {
    return client.constant(client.def(size, DType::Int32), x);
  }
  uint32_t pair(uint32_t a, uint32_t b) { return integers({1, 1, 1, 2}, {a, b}); }
  bool floats() const { return type_ == DType::Float32; }
  uint32_t bias(uint32_t depth) {
    if (floats())
      return client.constant(client.def({1, 1, 1, depth}, type_), std::vector<float>(depth, 0.1f));
    return client.constant(client.def({1, 1, 1, depth}, DType::QInt32), std::vector<int32_t>(depth, 100));
  }
  // Sums of so many products fill the range of the results.
  uint32_t weights(coords size, uint32_t products) {
    std::vector<uint8_t> codes(size_t(size[0]) * size[1] * size[2] * size[3]);
    for (uint8_t& code : codes) code = uint8_t(random_());
    // A sum of p products with random signs grows like the root of p, so the step shrinks by that.
    // With 64 channels and a filter of 3, p is 576 and the step 1 / (171 * 24); the weights then
    // stay within 128 / 4104, about 0.03.
    float const step = 1 / (171 * std::sqrt(float(products)));
    if (!floats()) return client.constant(client.def(size, DType::QUint8, {step, 128}), codes);
    // Floats are the values of the same codes, so a network has equal weights in either type.
    std::vector<float> numbers(codes.begin(), codes.end());
    for (float& x : numbers) x = (x - 128) * step;
    return client.constant(client.def(size, type_), numbers);
  }
  DType const type_;
  // Starts from the default seed, so that every run builds the same weights.
  std::minstd_rand random_;
};

void resnet50(Network& n) {
  Image x = n.largest(n.convolution(n.input(224, 3), 64, 7, 2), 3, 2);
  for (auto const& [depth, blocks] : {std::pair{64u, 3}, {128, 4}, {256, 6}, {512, 3}})
    for (int i = 0; i < blocks; ++i) {
      // The first block of a stage halves the side, except in the first stage, whose input has
      // been halved twice already: 56, 28, 14, 7.
      uint32_t const stride = i == 0 && depth > 64 ? 2 : 1;
      Image const y =
          n.convolution(n.convolution(n.convolution(x, depth, 1), depth, 3, stride), 4 * depth, 1);
      // A sum needs equal shapes. In the first block of a stage the depth changes, and mostly the
      // side too, so a 1x1 convolution with the same stride brings x into line; later blocks add x
      // as it is.
      x = n.sum(y, i ? x : n.convolution(x, 4 * depth, 1, stride));
    }
  n.client.output({n.convolution(n.mean(x), 1000, 1).id});
}

void mobilenet_v2(Network& n) {
  Image x = n.convolution(n.input(224, 3), 32, 3, 2);
  // For each stage: how many times the depth is widened, the depth that comes out, the number of
  // blocks, and the stride of the first of them.
  uint32_t const stages[][4] = {{1, 16, 1, 1}, {6, 24, 2, 2},  {6, 32, 3, 2}, {6, 64, 4, 2},
                                {6, 96, 3, 1}, {6, 160, 3, 2}, {6, 320, 1, 1}};
  for (auto const& [times, depth, blocks, stride] : stages)
    for (uint32_t i = 0; i < blocks; ++i) {
      Image const wide = times > 1 ? n.convolution(x, times * x.depth, 1) : x;
      Image const y = n.convolution(n.depthwise(wide, 3, i ? 1 : stride), depth, 1);
      // The first block changes depth or side, so there is nothing of equal shape to add to it.
      x = i ? n.sum(x, y) : y;
    }
  n.client.output({n.convolution(n.mean(n.convolution(x, 1280, 1)), 1000, 1).id});
}

void transformer(Network& n) {
  Row x = n.row(128, 512);
  for (int i = 0; i < 4; ++i) {
    x = n.norm(n.sum(x, n.attention(x, 8)));
    // Four times as deep in between: 512 to 2048 and back, which the sum with x requires.
    x = n.norm(n.sum(x, n.dense(n.rectified(n.dense(x, 4 * x.depth)), x.depth)));
  }
  n.client.output({x.id});
}

void sound(Network& n) {
  Row x = n.row(16000, 32);
  // Ten rounds, with gaps of 1, 2, 4 up to 512. As every round looks `gap` samples to both sides,
  // a result depends on 2 * 1023 + 1 = 2047 samples in the end.
  for (uint32_t gap = 1; gap < 1024; gap *= 2) x = n.sum(x, n.dense(n.rectified(n.dilated(x, gap)), x.depth));
  n.client.output({x.id});
}

void beside_onednn(benchmark::State& state, void (*build)(Network&), DType type) {
  omp_set_num_threads(1);
  // Stands before the network, so that the threads are still there when the network is destroyed.
  test::pool_of const pool(uint32_t(state.range(0)));
  // The clock of this thread does not see work done on other threads, so it would flatter a run
  // that uses them.
  auto* const clock = state.range(0) ? seconds_now : seconds_of_this_thread;
  Network n(type);
  build(n);
  // Building the network is not counted, and the time that passes is taken whatever `clock` is.
  double preparing = seconds_now();
  {
    Silence const quiet;
    if (n.client.prepare() != 0) return state.SkipWithError("it cannot be prepared");
  }
  preparing = seconds_now() - preparing;

  Graph& g = n.client.graph();
  // The builders above make one input and one output each, and this function relies on it.
  Bytes in(g.input_tensors[0]->total_storage_bytes()), out(g.output_tensors[0]->total_storage_bytes());
  std::minstd_rand random;
  // Random bytes are valid codes, but as floats they could be NaN or huge, so floats are drawn
  // between 0 and 1.
  if (type == DType::Float32) {
    std::vector<float> numbers(in.size() / sizeof(float));
    for (float& x : numbers) x = float(random()) * 0x1p-31f;
    in = bytes_of(numbers);
  } else {
    for (std::byte& code : in) code = std::byte(random());
  }
  tarsine_nn_tensordef const from = {0, 0, 0, 0, in.data(), uint32_t(in.size()), uint32_t(in.size()), 0};
  tarsine_nn_tensordef to = {0, 0, 0, 0, out.data(), uint32_t(out.size()), 0, 0};
  std::vector<double> our_seconds, their_seconds;
  for (auto _ : state) {
    double const start = clock();
    if (g.execute({&from, 1}, {&to, 1}) != 0) return state.SkipWithError("the run failed");
    // This reading ends our time and begins theirs, so a round needs three in all.
    double const middle = clock();
    for (OneDnn& convolution : n.theirs) convolution.run();
    our_seconds.push_back(middle - start);
    their_seconds.push_back(clock() - middle);
  }
  double const ours = median_of(our_seconds), theirs = median_of(their_seconds);
  state.counters["ours"] = ours * 1e3;
  state.counters["oneDNN"] = theirs * 1e3;
  // Time of ours by time of theirs, so that less is better here. Ours includes the sums, pools and
  // other steps that oneDNN is not asked to do.
  state.counters["ratio"] = ours / theirs;
  state.counters["prepared_in"] = preparing * 1e3;
}
// The name comes first, then the builder that is passed on. The cases with Arg(4) run with four
// vector threads.
BENCHMARK_CAPTURE(beside_onednn, resnet50, resnet50, DType::QUint8)->Arg(0)->Arg(4)->MinTime(3);
BENCHMARK_CAPTURE(beside_onednn, mobilenet_v2, mobilenet_v2, DType::QUint8)->Arg(0)->Arg(4)->MinTime(3);
BENCHMARK_CAPTURE(beside_onednn, transformer, transformer, DType::QUint8)->Arg(0)->MinTime(3);
BENCHMARK_CAPTURE(beside_onednn, sound, sound, DType::QUint8)->Arg(0)->MinTime(3);
BENCHMARK_CAPTURE(beside_onednn, resnet50_floats, resnet50, DType::Float32)->Arg(0)->MinTime(3);
BENCHMARK_CAPTURE(beside_onednn, mobilenet_v2_floats, mobilenet_v2, DType::Float32)->Arg(0)->MinTime(3);

}  // namespace
