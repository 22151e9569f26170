// Reductions along all sets of axes, and the normalisations that rest on them.
#include "tests/support/ops.h"
#include "tests/support/silence.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Checks reductions and normalisations against totals taken in doubles over the elements that fall
// together. reduced turns a list of axes into a size with 1 at those axes; each_of uses that size
// to find the group behind a place in the result, and Total gathers the group's sum, squares,
// least and most. The references that use Total build a new one for each element, which would be
// slow for large images. Tests of large images, of refusals and of zeros and NaNs compare with
// fixed outcomes instead.
constexpr coords image = {2, 9, 11, 37};

Operand list(std::vector<float> const& axes) {
  return constant({1, 1, 1, uint32_t(axes.size())}, integers, axes);
}
// A negative axis counts from the end, and one that comes twice just sets its 1 again: {-1, 1}
// turns {2, 9, 11, 37} into {2, 1, 11, 1}. Axes must lie in -4 to 3.
coords reduced(coords size, std::vector<float> const& axes) {
  for (float const axis : axes) size[size_t(axis < 0 ? axis + 4 : axis)] = 1;
  return size;
}

// f(x) for each element that is reduced to the one at c.
template <class F> void each_of(Node const& in, coords const& out, coords c, F f) {
  // An extent of 1 in out means that the input's whole axis is walked, otherwise just the index in
  // c. What c holds on a reduced axis is ignored, so the normalisations can pass a place in the
  // full image.
  coords from = c, to;
  for (int i = 0; i < 4; ++i) {
    if (out[i] == 1) from[i] = 0;
    to[i] = out[i] == 1 ? in.size[i] : c[i] + 1;
  }
  for (coords at = from; at[0] < to[0]; ++at[0])
    for (at[1] = from[1]; at[1] < to[1]; ++at[1])
      for (at[2] = from[2]; at[2] < to[2]; ++at[2])
        for (at[3] = from[3]; at[3] < to[3]; ++at[3]) f(in.at(at));
}

struct Total {
  // The extremes start at the infinities, so the first number replaces both. n is a double, so the
  // divisions below are not those of integers.
  double sum = 0, squares = 0, least = INFINITY, most = -INFINITY, n = 0;
  Total(Node const& in, coords const& out, coords c) {
    each_of(in, out, c, [this](double x) {
      sum += x, squares += x * x, ++n;
      least = std::min(least, x), most = std::max(most, x);
    });
  }
  double mean() const { return sum / n; }
  // The mean of the squares less the square of the mean, divided by n and not by n - 1. For equal
  // elements it is 0, or near it after rounding.
  double variance() const { return squares / n - mean() * mean(); }
};

TEST(Reductions, AreRightEverywhere) {
  struct Reduction {
    char const* name;
    float (*result)(Total const&);
  };
  Reduction const all[] = {{"TKA_ReduceSum", [](Total const& t) { return float(t.sum); }},
                           {"TKA_ReduceMean", [](Total const& t) { return float(t.mean()); }},
                           {"TKA_ReduceMin", [](Total const& t) { return float(t.least); }},
                           {"TKA_ReduceMax", [](Total const& t) { return float(t.most); }}};
  for (Reduction const& r : all)
    for (std::vector<float> const& axes :
         {std::vector<float>{3}, {2}, {1}, {0}, {1, 2}, {-1, 1}, {2, 1, 3, 2, 1}, {0, 1, 2, 3}})
      for (Format const& in : {bytes, words, floats})
        for (bool const keeps : {true, false}) {
          if (!keeps && in.type != DType::QUint8) continue;
          coords const kept = reduced(image, axes);
          coords size = {1, 1, 1, 1};
          // Without kept axes, the remaining extents move to the right and 1 fills the left: axes
          // {1, 2} leave {2, 1, 1, 37}, which becomes {1, 1, 2, 37}. An extent of 1 counts as
          // reduced, which holds because the image has none of its own.
          if (keeps)
            size = kept;
          else
            for (int i = 3, to = 3; i >= 0; --i)
              if (kept[i] != 1) size[to--] = kept[i];
          auto const plain = [=](Nodes const& x, coords c) {
            // Dropping axes leaves the order of elements as it was, so the place is translated
            // through its index: {0, 0, 1, 5} in {1, 1, 2, 37} is 42, which is {1, 0, 0, 5} in {2,
            // 1, 1, 37}.
            uint32_t const index = ((c[0] * size[1] + c[1]) * size[2] + c[2]) * size[3] + c[3];
            coords at;
            for (uint32_t i = 4, rest = index; i-- > 0; rest /= kept[i]) at[i] = rest % kept[i];
            return r.result(Total(x[0], kept, at));
          };
          expect_right_everywhere({r.name,
                                   {data(image, in), list(axes), integer(keeps)},
                                   {{size, in, plain}},
                                   {.tolerance = in.type == DType::Float32 ? 64.0f : 1.0f}});
        }
}

// The sum of so many codes needs more than 32 bits, and a float would lose some of them.
TEST(Reductions, MeansOfVeryLargeImages) {
  // 2944 * 2944 codes of 254 add up to 2201452544, beyond a signed number of 32 bits; codes of 16
  // bits, here 0xFEFE, reach about 5.7 * 10^11, beyond an unsigned one. As the codes are all
  // equal, their mean must be the same code again.
  coords const size = {1, 2944, 2944, 1}, one = {1, 1, 1, 1};
  for (DType const type : {DType::QUint8, DType::QUInt16}) {
    Client n;
    uint32_t const x = n.input(size, type),
                   axes = n.constant<int32_t>(n.def({1, 1, 1, 2}, DType::Int32), {1, 2});
    n.output({n.node("TKA_ReduceMean", {x, axes, n.integer(1)}, one, type)});
    uint32_t const bytes = element_size(type);
    EXPECT_EQ(n.run({Bytes(elements(size) * bytes, std::byte(0xFE))})[0], Bytes(bytes, std::byte(0xFE)));
  }
}

TEST(Reductions, ManyFloatsKeepTheirDigits) {
  coords const size = {1, 1024, 1024, 1}, one = {1, 1, 1, 1};
  std::vector<float> image(elements(size));
  // Half the elements lie 0.05 below 7.35 and half 0.05 above, so the variance is 0.0025. The sum
  // is about 7.7 million, where neighbouring floats are 0.5 apart: a running sum in one float
  // would round each step to halves.
  for (size_t i = 0; i < image.size(); ++i) image[i] = i % 2 ? 7.4f : 7.3f;
  Client n;
  OutputDef const number = n.def(one, DType::Float32);
  auto const constant = [&](float x) { return n.constant<float>(number, {x}); };
  uint32_t const x = n.input(size, DType::Float32), keeps = n.integer(1),
                 axes = n.constant<int32_t>(n.def({1, 1, 1, 2}, DType::Int32), {1, 2});
  std::vector<uint32_t> results = n.nodes("TKA_Moments", {x, axes, keeps}, {number, number});
  results.push_back(n.node("TKA_ReduceMean", {x, axes, keeps}, one, DType::Float32));
  results.push_back(
      n.node("TKA_InstanceNorm", {x, constant(1), constant(0), constant(0)}, size, DType::Float32));
  n.output(results);
  std::vector<Bytes> const got = n.run({bytes_of(image)});
  EXPECT_NEAR(record_of<float>(got[0]), 7.35f, 1e-6);
  EXPECT_NEAR(record_of<float>(got[1]), 0.0025f, 1e-5);  // the difference of two larger numbers
  EXPECT_NEAR(record_of<float>(got[2]), 7.35f, 1e-6);
  // The first element, 7.3, lies one standard deviation of 0.05 below the mean.
  EXPECT_NEAR(record_of<float>(got[3]), -1, 1e-4);
}

// One line tells of it, though two ops read the list.
TEST(Reductions, RefuseWhatIsNoAxis) {
  Ops t;
  auto& axes = t.make<cls::Int32>({1, 1, 1, 5});
  // Two axes, 1 and 4, then unused places, and the count 2 at the end. Four extents have axes up
  // to 3, so 4 is none. The plan complains but still returns 0; it is Sum that fails.
  std::ranges::copy(std::array{1, 4, 0, 0, 2}, view_of(axes).at<int32_t>({}));
  OpPtr const plan =
      t.make_op("plan_reduction", {t.shape({2, 3, 4, 5}), &axes}, {t.def({1, 1, 1, 6}, DType::Int32)});
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(t.run(*plan), 0); }),
            "tarsine/ops/src/reduce:202:Unsupported reduction??\n");
  Tensor const& x = t.make<cls::PlainFloat>({2, 3, 4, 5});
  OpPtr const sum = t.make_op("Sum", {&x, &axes}, {t.def({2, 1, 4, 5}, DType::Float32)});
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(t.run(*sum), -1); }),
            "tarsine/ops/src/reduce:417:Reduce axis 1 is out of range\n");
}

// -0 lies below +0, and a NaN beside a number is ignored.
TEST(Reductions, OrderZerosAndNumbers) {
  struct {
    char const* op;
    std::array<float, 3> in;
    float out;
  } const cases[] = {
      {"Max", {NAN, 2, 1}, 2},          {"Max", {1, NAN, 2}, 2},          {"Max", {0.0f, -0.0f, -1}, 0.0f},
      {"Max", {-0.0f, 0.0f, -1}, 0.0f}, {"Min", {NAN, 2, 1}, 1},          {"Min", {1, NAN, 2}, 1},
      {"Min", {0.0f, -0.0f, 1}, -0.0f}, {"Min", {-0.0f, 0.0f, 1}, -0.0f}, {"Max", {NAN, NAN, NAN}, NAN}};
  for (auto const& [name, in, out] : cases) {
    Ops t;
    auto& axes = t.make<cls::Int32>({1, 1, 1, 5});
    std::ranges::copy(std::array{3, 0, 0, 0, 1}, view_of(axes).at<int32_t>({}));
    auto& x = t.make<cls::PlainFloat>({1, 1, 1, 3});
    std::ranges::copy(in, view_of(x).at<float>({}));
    OpPtr const op = t.make_op(name, {&x, &axes}, {t.def({1, 1, 1, 1}, DType::Float32)});
    ASSERT_EQ(t.run(*op), 0);
    float const result = value(t.result(*op));
    // The bits are compared, since == holds between -0 and +0. A NaN has many bit patterns and
    // equals nothing, so there it is enough that the result is one as well.
    EXPECT_TRUE(std::isnan(out) ? std::isnan(result)
                                : std::bit_cast<uint32_t>(result) == std::bit_cast<uint32_t>(out))
        << name << testing::PrintToString(in) << " gives " << result;
  }
}

// Without axes, each element would be normalised by itself.
TEST(Reductions, RefuseAxesThatAreNoConstant) {
  coords const size = {1, 4, 4, 8}, one = {1, 1, 1, 1};
  Client n;
  // The axes are a second output of the input node, so their values are not known yet when the
  // graph is prepared, and that is where it must fail.
  std::vector<uint32_t> const in =
      n.nodes("Input", {}, {n.def(size, DType::Float32), n.def(one, DType::Int32)});
  uint32_t const epsilon = n.constant<float>(n.def(one, DType::Float32), {1});
  n.output({n.node("TKA_L2Norm", {in[0], in[1], epsilon}, size, DType::Float32)});
  EXPECT_NE(n.prepare(), 0);
}

TEST(Reductions, OpsWithTheirOwnNames) {
  coords const size = {1, 3, 4, 5}, row = {1, 3, 1, 5};
  auto const product = [](Nodes const& x, coords c) {
    float all = 1;
    each_of(x[0], {1, 3, 1, 5}, c, [&](float element) { all *= element; });
    return all;
  };
  auto const squares = [=](Nodes const& x, coords c) { return float(Total(x[0], row, c).squares); };
  auto const lengths = [=](Nodes const& x, coords c) { return float(Total(x[0], {1, 3, 4, 1}, c).squares); };
  auto const mean = [=](Nodes const& x, coords c) { return float(Total(x[0], row, c).mean()); };
  auto const variance = [=](Nodes const& x, coords c) { return float(Total(x[0], row, c).variance()); };
  for (OpCase const& c : {
           // Four factors from -2 to 2 keep each product within 16.
           OpCase{"Prod", {data(size, floats, -2, 2), list({2})}, {{row, floats, product}}, {.tolerance = 8}},
           OpCase{"SumSquared", {data(size, floats), list({2})}, {{row, floats, squares}}, {.tolerance = 8}},
           OpCase{"SumSquared",
                  {data({1, 3, 4, 37}, floats), list({3})},
                  {{{1, 3, 4, 1}, floats, lengths}},
                  {.tolerance = 8}},
           OpCase{"TKA_Moments",
                  {data(size, floats), list({2}), integer(1)},
                  {{row, floats, mean}, {row, floats, variance}},
                  {.tolerance = 256}},
       })
    expect_right_everywhere(c);
}

// The result would have the first channel's gamma everywhere.
TEST(Normalisations, RefuseSeveralGammasForAGroup) {
  coords const size = {1, 4, 4, 8}, one = {1, 1, 1, 1};
  auto const is_taken = [&](coords gammas) {
    Client n;
    auto const constant = [&](coords extents) {
      return n.constant<float>(n.def(extents, DType::Float32), std::vector<float>(elements(extents), 1));
    };
    uint32_t const x = n.input(size, DType::QUint8),
                   axes = n.constant<int32_t>(n.def(one, DType::Int32), {3});
    n.output({n.node("Normalization", {x, axes, constant(gammas), constant(one), constant(one)}, size,
                     DType::QUint8)});
    return !failed(n.prepare());
  };
  // Needs a name: a temporary would be destroyed at the end of this line, before the graphs are
  // prepared.
  Silence const no_complaints;
  EXPECT_TRUE(is_taken(one));
  EXPECT_FALSE(is_taken({1, 1, 1, 8}));
}

TEST(Normalisations, AreRightEverywhere) {
  coords const size = {1, 9, 11, 37};
  Operand const epsilon = constant({1, 1, 1, 1}, floats, std::vector{0.001f});
  for (std::vector<float> const& axes : {std::vector<float>{3}, {1, 2}, {2, 1, 2, 2, 1}}) {
    coords const groups = reduced(size, axes);
    auto const unit = [=](Nodes const& x, coords c) {
      return x[0].at(c) / std::sqrt(float(Total(x[0], groups, c).squares) + 0.001f);
    };
    for (Format const& f : {bytes, words, floats}) {
      Format const out = f.type == DType::Float32 ? f : Format{f.type, {2 / f.codes.scale / 65536, 100}};
      expect_right_everywhere({"TKA_L2Norm",
                               {data(size, f), list(axes), epsilon},
                               {{size, out, unit}},
                               {.tolerance = f.type == DType::Float32 ? 256.0f : 1.0f}});
    }

    // The length of the list, repeats included, chooses the case: {3} gets one gamma and one beta,
    // {1, 2} one gamma and 37 betas, {2, 1, 2, 2, 1} 37 of both. The reference reads them at c[3]
    // regardless, and relies on at to give the single value where the extent is 1.
    coords const gammas = {1, 1, 1, axes.size() < 3 ? 1 : size[3]},
                 betas = {1, 1, 1, axes.size() < 2 ? 1 : size[3]};
    auto const normal = [=](Nodes const& x, coords c) {
      Total const t(x[0], groups, c);
      coords const p = {0, 0, 0, c[3]};
      double const variance = t.variance(), distance = x[0].at(c) - t.mean();
      // A group of equal elements has no variance to divide by; its distance counts as 0, and beta
      // alone remains.
      return (variance > 0 ? float(distance / std::sqrt(variance)) * x[2].at(p) : 0) + x[3].at(p);
    };
    expect_right_everywhere({"Normalization",
                             {data(size, bytes), list(axes), constant(gammas, floats, 0.5f, 1.5f),
                              constant(betas, floats, -1, 1), epsilon},
                             {{size, {DType::QUint8, {1 / 32.0f, 128}}, normal}},
                             {.tolerance = 1}});
  }
}

}  // namespace
}  // namespace test
