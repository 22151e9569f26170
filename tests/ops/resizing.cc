// Resizes, by any ratio and with each way to count the pixels.
#include "tests/support/ops.h"
#include "tests/support/silence.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// The reference the kernels are held against, worked out in double from the sizes alone. Batch and
// channels pass through unchanged.
struct Resize {
  coords in;
  uint32_t height, width;
  bool corners = false, centres = false;

  coords out() const { return {in[0], height, width, in[3]}; }
  // Where row or column i of the output lies in the input.
  double place(int axis, uint32_t i) const {
    // With corners the first and last pixels of both images coincide: from 5 to 17 rows, row 16
    // lies at 16 * 4 / 16 = 4. Testing m > 1 keeps a single output row from dividing by zero. With
    // centres, from 9 to 18, row 0 comes to -0.25 and row 17 to 8.25, so the clamp pulls them back
    // to 0 and 8.
    double const n = in[axis], m = out()[axis];
    double const at = corners && m > 1 ? i * (n - 1) / (m - 1)
                      : centres        ? (i + 0.5) * n / m - 0.5
                                       : i * n / m;
    return std::clamp(at, 0.0, n - 1);
  }
  float bilinear(Node const& x, coords c) const {
    // h and w are the shares of the next row and column. As place() gives nothing below zero, the
    // conversion to uint32_t in at() rounds down like floor: y = 2.75 blends a quarter of row 2
    // with three quarters of row 3.
    double const y = place(1, c[1]), z = place(2, c[2]), h = y - std::floor(y), w = z - std::floor(z);
    auto const at = [&](double row, double column) {
      // The last row and column have no neighbour behind them, so they stand in for it themselves.
      // The limit is applied while the place is still a double.
      return x.at({c[0], uint32_t(std::min<double>(row, in[1] - 1)),
                   uint32_t(std::min<double>(column, in[2] - 1)), c[3]});
    };
    return float((1 - h) * ((1 - w) * at(y, z) + w * at(y, z + 1)) +
                 h * ((1 - w) * at(y + 1, z) + w * at(y + 1, z + 1)));
  }
  float nearest(Node const& x, coords c) const {
    // corners rounds halves up: from 5 to 17, row 2 lies at 0.5 and takes pixel 1. centres drops
    // the fraction: from 16 to 8, row 0 gives 0.5 * 16 / 8 = 1. Since i + 0.5 is below m, the
    // result stays below n and needs no clamp.
    auto const along = [&](int axis, uint32_t i) {
      uint32_t const n = in[axis], m = out()[axis];
      if (corners) return uint32_t(std::floor(place(axis, i) + 0.5));
      if (centres) return uint32_t((i + 0.5) * n / m);
      // Whole numbers leave no rounding error where one pixel ends and the next begins, and the
      // product is widened because i * n could pass 32 bits.
      return m == 2 * n - 1 ? i / 2 : uint32_t(uint64_t(i) * n / m);
    };
    return x.at({c[0], along(1, c[1]), along(2, c[2]), c[3]});
  }
};

// Runs one resize through both ops with the same operands. Nearest has to match exactly unless the
// codes change on the way, and Int32 ends after it, so no bilinear op is asked for that type.
void expect_right(Resize const& r, Format const& from, Format const& to,
                  CheckedNetwork::Options const& options = {}) {
  std::vector<Operand> const operands = {data(r.in, from), integer(r.corners), integer(r.centres)};
  auto const nearest = [&](Nodes const& x, coords c) { return r.nearest(x[0], c); };
  expect_right_everywhere({"TKA_ResizeNearestNeighbor",
                           operands,
                           {{r.out(), to, nearest}},
                           {.tolerance = from.codes == to.codes ? 0.0f : 1.0f, .options = options}});
  if (from.type == DType::Int32) return;
  auto const bilinear = [&](Nodes const& x, coords c) { return r.bilinear(x[0], c); };
  expect_right_everywhere({"TKA_ResizeBilinear",
                           operands,
                           {{r.out(), to, bilinear}},
                           {.tolerance = from.type == DType::Float32 ? 128.0f : 1.0f, .options = options}});
}

// Among these are doubling and halving with centres, steps of 4 / 16 and 4 / 32 with corners, a
// single input pixel that fills the whole output, no change of size, and 2n - 1 rows and columns
// (9 to 17, 7 to 13). Depths such as 33, 70 and 300 don't divide by 32.
Resize const resizes[] = {{{1, 9, 7, 40}, 18, 14, false, true},
                          {{1, 9, 9, 33}, 36, 36},
                          {{1, 5, 5, 21}, 17, 33, true},
                          {{2, 1, 1, 300}, 9, 40},
                          {{1, 16, 20, 3}, 8, 10, false, true},
                          {{1, 3, 100, 5}, 2, 9},
                          {{1, 20, 130, 5}, 9, 17, false, true},
                          {{1, 7, 9, 8}, 7, 9},
                          {{1, 9, 7, 33}, 17, 13},
                          {{1, 3, 5, 70}, 24, 40},
                          {{1, 2, 5, 600}, 3, 9}};

TEST(Resizing, IsRightEverywhere) {
  for (Format const& f : {floats, halves, bytes, signed_bytes, words, integers})
    for (Resize const& r : resizes) {
      expect_right(r, f, f);
      if (f.type == DType::QUint8) expect_right(r, f, finer_bytes);
      if (f.type == DType::QUInt16)  // as ranges that were measured
        expect_right(r, f, {f.type, {f.codes.scale * 1.004f, f.codes.offset}});
    }
}

// A third is no sum of powers of two, and what is missing adds up.
TEST(Resizing, FindsTheNearestPixelFarFromTheFirst) {
  // Every third column begins a new pixel: column 597 is 597 * 200 / 600 = 199. A step held a
  // little below a third would put it just under 199 and pick pixel 198, while the first columns
  // might still come out right.
  Resize const r = {{1, 2, 200, 2}, 2, 600};
  for (Format const& f : {floats, halves, bytes, words})
    expect_right_everywhere({"TKA_ResizeNearestNeighbor",
                             {data(r.in, f), integer(0), integer(0)},
                             {{r.out(), f, [&](Nodes const& x, coords c) { return r.nearest(x[0], c); }}}});
}

// Some steps have a kernel of their own, with another rounding: for all pieces of an image, or for none.
TEST(Resizing, DoesNotDependOnThePieces) {
  std::vector<CheckedNetwork::Options> const cuts = {
      {}, {{"tile_height", "3"}}, {{"tile_height", "16"}}, {{"tile_height", "100"}}};
  struct {
    uint32_t height, width;
    bool corners, centres;
  } const cases[] = {{30, 75, true, false},   {40, 100, false, false}, {40, 100, false, true},
                     {80, 200, false, false}, {80, 200, false, true},  {10, 25, false, true}};
  for (char const* const op : {"TKA_ResizeBilinear", "TKA_ResizeNearestNeighbor"})
    for (Format const& f : {floats, bytes, words})
      for (auto const& [height, width, corners, centres] : cases) {
        coords const size = {1, 20, 50, 33};
        std::vector<float> image(elements(size));
        // Made anew with its default seed, the generator gives every combination the same image.
        // Values below 251 fit a byte, and with step 1 and offset 0 the same numbers serve as
        // codes of each type.
        std::minstd_rand random;
        for (float& x : image) x = float(random() % 251);
        Bytes first;
        for (CheckedNetwork::Options const& options : cuts) {
          Client n(options);
          uint32_t x = n.input(size, f.type, {1, 0});
          if (f.type != DType::Float32) x = n.node("ForceFormat_Crouton", {x}, size, f.type, {1, 0});
          n.output({n.node(op, {x, n.integer(corners), n.integer(centres)}, {1, height, width, 33}, f.type,
                           {1, 0})});
          ASSERT_EQ(n.prepare(), 0);
          auto const as = [&]<class T>(T) { return bytes_of(std::vector<T>(image.begin(), image.end())); };
          Bytes const codes = f.type == DType::QUint8    ? as(uint8_t())
                              : f.type == DType::QUInt16 ? as(uint16_t())
                                                         : as(0.0f);
          Bytes const got = n.run({codes})[0];
          if (first.empty()) first = got;
          // The first set of options is empty, yet options[0] is not read for it: got has just
          // become first there, so the two are equal and the message is not built.
          EXPECT_TRUE(got == first) << op << " to " << height << " by " << width << " in bands of "
                                    << options[0].second;
        }
      }
}

// Twice as large with mirrored edges, and half as large in two ways.
TEST(Resizing, DoublesAndHalvesBytes) {
  Silence const no_traces;
  coords const small = {1, 9, 13, 40}, large = {1, 18, 26, 40};
  auto const doubled = [&](Nodes const& x, coords c) {
    // Three quarters of the way from the next pixel but one: beyond the edge, that at the edge.
    auto const along = [&](uint32_t i, uint32_t n) {
      // Row 5 of the output takes row 2 and, being odd, row 3; row 4 takes rows 2 and 1. At the
      // edges both are the same: 17 gives 8 and min(9, 8), 0 gives 0 and max(0, 1) - 1. Taking the
      // maximum first keeps the unsigned 0 from wrapping.
      uint32_t const nearest = i / 2,
                     other = i % 2 ? std::min(nearest + 1, n - 1) : std::max(nearest, 1u) - 1;
      return std::pair(nearest, other);
    };
    auto const [y, other_y] = along(c[1], 9);
    auto const [z, other_z] = along(c[2], 13);
    auto const at = [&](uint32_t row, uint32_t column) { return x[0].at({c[0], row, column, c[3]}); };
    return (9 * at(y, z) + 3 * at(y, other_z) + 3 * at(other_y, z) + at(other_y, other_z)) / 16;
  };
  Operand const pads = constant({1, 1, 4, 2}, integers, std::vector<float>{0, 0, 1, 1, 1, 1, 0, 0});
  expect_right_everywhere(
      {"bilinear_upsample", {data(small, bytes), pads, integer(0), integer(1)}, {{large, bytes, doubled}}});

  auto const mean = [](Nodes const& x, coords c) {
    auto const at = [&](uint32_t i, uint32_t j) { return x[0].at({c[0], 2 * c[1] + i, 2 * c[2] + j, c[3]}); };
    return (at(0, 0) + at(0, 1) + at(1, 0) + at(1, 1)) / 4;
  };
  auto const first = [](Nodes const& x, coords c) { return x[0].at({c[0], 2 * c[1], 2 * c[2], c[3]}); };
  // Half of an odd size rounds down, so the last row and column count for nothing: the reference
  // reads up to row 2 * 17 + 1 = 35 of 37 and column 2 * 12 + 1 = 25 of 27.
  coords const odd = {1, 37, 27, 40}, half = {1, 18, 13, 40};
  std::vector const in_croutons = {Place::croutons, Place::vtcm};
  for (Format const& out : {bytes, finer_bytes}) {
    expect_right_everywhere({"bilinear_downsample",
                             {data(odd, bytes)},
                             {{half, out, mean}},
                             {.tolerance = 1, .places = in_croutons}});
    expect_right_everywhere(
        {"interleave_downsample", {data(odd, bytes)}, {{half, out, first}}, {.places = in_croutons}});
  }
}

TEST(Resizing, FindsTheLargestChannel) {
  coords const image = {2, 5, 10, 21}, enlarged = {2, 20, 40, 1};
  // The third word is the step through the input for one output pixel, in parts of 2^32: 5 / 20
  // and 10 / 40 are a quarter, 2^30, which a float holds exactly. The table for twice the size
  // further down has 2^31.
  auto const table = [](uint32_t in, uint32_t out) {  // four times as large
    return constant({1, 1, 1, 7}, integers,
                    std::vector<float>{float(in), float(out), 0x1p30f, 0, 0, 0, float(in)});
  };
  auto const largest = [](Nodes const& x, coords c) {
    // Channels are compared by interpolated codes rounded to whole numbers. At down = 1 and along
    // = 2 the four pixels weigh 3 * 2, 3 * 2, 1 * 2 and 1 * 2, together 16.
    auto const code = [&](uint32_t channel) {
      auto const at = [&](uint32_t row, uint32_t column) {
        return bytes.code_of(x[0].at({c[0], std::min(row, 4u), std::min(column, 9u), channel}));
      };
      uint32_t const y = c[1] / 4, z = c[2] / 4, down = c[1] % 4, along = c[2] % 4;
      return std::floor(((4 - down) * ((4 - along) * at(y, z) + along * at(y, z + 1)) +
                         down * ((4 - along) * at(y + 1, z) + along * at(y + 1, z + 1))) /
                            16 +
                        0.5f);
    };
    // A later channel has to be strictly larger, so of equal ones the lowest wins.
    uint32_t best = 0;
    for (uint32_t channel = 1; channel < 21; ++channel)
      if (code(channel) > code(best)) best = channel;
    return float(best);
  };
  // Where the labels are 7 the result is 7 whatever the image holds; where they are 255 the
  // largest channel has to be found.
  auto const label = [](Nodes const&, coords) { return 7.0f; };
  auto const labelled = [](float x) { return data({2, 5, 10, 1}, Format{DType::QUint8, {1, 0}}, x, x); };
  Operand const sevens = labelled(7), unknown = labelled(255);
  OpCase known = {"ArgmaxResize.depth",
                  {data(image, bytes), sevens, table(5, 20), table(10, 40)},
                  {{enlarged, integers, label}}};
  std::erase(known.details.places, Place::behind_pad);  // which has another label
  expect_right_everywhere(known);
  expect_right_everywhere({"ArgmaxResize.depth",
                           {data(image, bytes), unknown, table(5, 20), table(10, 40)},
                           {{enlarged, integers, largest}}});
}

TEST(Resizing, OneWayToCountPixelsIsEnough) {
  Silence const no_complaints;
  for (char const* const op : {"TKA_ResizeBilinear", "TKA_ResizeNearestNeighbor"})
    for (DType const type : {DType::Float32, DType::QUint8}) {
      Client n;
      // One integer node serves as both flags. Preparing such a graph has to fail rather than pick
      // one of the two ways.
      uint32_t const in = n.input({1, 2, 2, 3}, type, {1, 0}), set = n.integer(1);
      n.output({n.node(op, {in, set, set}, {1, 4, 4, 3}, type, {1, 0})});
      EXPECT_EQ(n.prepare(), status::no_implementation) << op;
    }
}

TEST(Resizing, WritesItsPartOfAResult) {
  Silence const no_complaints;
  for (Row const& row : rows("*OutputResizeBilinear_slice")) {
    Ops t;
    t.graph.options.disable_wide_croutons = false;
    Tensor const& in = t.make(input_kind(row), {1, 4, 4, 33}, {0.25f, 100});
    OutputDef whole = t.like(in);
    // Room for 10 x 9 pixels, of which the result takes 8 x 8 from row 1 and column 1 on. Row 9
    // stays free, so a value there shows whether anything was written outside the part.
    whole.max_sizes[1] = 10, whole.max_sizes[2] = 9;
    Tensor& out = t.add_output(whole);
    auto& table = t.make<cls::Int32>({1, 1, 1, 7});  // twice as large
    std::ranges::copy(std::array<uint32_t, 7>{4, 8, 1u << 31, 0, 0, 0, 4}, view_of(table).at<uint32_t>({}));
    auto const status = [&](coords offset, uint32_t output) {
      return t.run(*t.make_op(
          row, {&in, &table, &table, t.shape({1, 8, 8, 33}), t.shape(offset), t.shape({0, 0, 0, output})},
          {}));
    };
    float const beside = value(out, {0, 9, 8, 32});
    ASSERT_EQ(status({0, 1, 1, 0}, 0), 0);
    kernels::each_coords({1, 4, 4, 33}, [&](coords c) {
      ASSERT_EQ(value(out, {0, 1 + 2 * c[1], 1 + 2 * c[2], c[3]}), value(in, c));
    });
    EXPECT_EQ(value(out, {0, 9, 8, 32}), beside);
    // From row 3 on, 8 rows would end at 11, past the 10 there are. The graph has one output,
    // number 0, so number 1 names none.
    EXPECT_TRUE(failed(status({0, 3, 1, 0}, 0))) << "no room";
    EXPECT_TRUE(failed(status({0, 1, 1, 0}, 1))) << "no such output";
  }
}

// A stored graph may hold any tables.
TEST(Resizing, NoTableLeadsOutOfTheImage) {
  std::minstd_rand random;
  for (char const* const op :
       {"ResizeBilinear_slice", "ResizeBilinear_slice.tcm", "ResizeNear_slice", "ResizeNear_slice.tcm"})
    for (Row const& row : rows(op))
      for (int i = 0; i < 50; ++i) {
        Ops t;
        pelk::TensorKind const& kind = input_kind(row, 0, pelk::tensor_kind<cls::PlainFloat>);
        t.graph.options.disable_wide_croutons = false;
        Tensor const& in = t.make(kind, {1, 5, 7, 33}, {});
        auto const table = [&](uint32_t outputs) -> Tensor const* {
          auto& words = t.make<cls::Int32>({1, 1, 1, 7});
          // Word 1 is the number of outputs and has to agree with the size of the result: 9 runs
          // and 8 is refused. The other words are random. The generator gives 31 bits, so its
          // number is doubled and one more bit added to fill 32.
          for (uint32_t word = 0; word < 7; ++word)
            *view_of(words).at<uint32_t>({0, 0, 0, word}) = word == 1 ? outputs : random() * 2 + random() % 2;
          return &words;
        };
        auto const status = [&](uint32_t height) {
          OutputDef out = t.like(in);
          out.max_sizes[1] = 9, out.max_sizes[2] = 12;
          return t.run(*t.make_op(row, {&in, table(height), table(12)}, {out}));
        };
        ASSERT_EQ(status(9), 0) << op;
        ASSERT_TRUE(failed(status(8))) << op;
      }
}

}  // namespace
}  // namespace test
