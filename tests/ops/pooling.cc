// Poolings, with padding that counts and padding that does not.
#include "internal_includes/pooling.h"

#include "tests/support/client.h"
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

struct Pool {
  coords in, out;
  // The paddings come in the order of the operand that `pads` makes. They default to 0, so a row
  // of the table may stop after the strides.
  uint32_t height, width, stride_h, stride_w, top = 0, bottom = 0, left = 0, right = 0;
};

Operand pair(uint32_t a, uint32_t b) { return constant({1, 1, 1, 2}, integers, {float(a), float(b)}); }
Operand pads(Pool const& p) {
  return constant({1, 1, 2, 2}, integers, {float(p.top), float(p.bottom), float(p.left), float(p.right)});
}

// f(pixel) for those under the window that lie inside the image.
template <class F> void each_inside(Pool const& p, Node const& in, coords c, F f) {
  for (uint32_t y = 0; y < p.height; ++y)
    for (uint32_t x = 0; x < p.width; ++x) {
      // Unsigned on purpose: with a top padding of 1, the first row of the first window is 0 + 0 -
      // 1, which wraps and fails the comparison just as a row behind the image does.
      uint32_t const row = c[1] * p.stride_h + y - p.top, column = c[2] * p.stride_w + x - p.left;
      if (row < p.in[1] && column < p.in[2]) f(in.at({c[0], row, column, c[3]}));
    }
}

// The output's size is stated, not derived, since an op may be asked for more or less than fits.
// Usually it is (9 + 1 + 1 - 3) / 2 + 1 = 5, as for the rows of the third pool. With 17 rows and
// windows of 2 by 2, 8 fit and the ninth has only row 16 to look at. Each window must touch at
// least one pixel, or the expected maximum would be -INFINITY and the mean 0 / 0.
Pool const pools[] = {{{2, 9, 17, 40}, {2, 4, 8, 40}, 2, 2, 2, 2},
                      {{1, 9, 17, 40}, {1, 9, 17, 40}, 3, 3, 1, 1, 1, 1, 1, 1},
                      {{1, 9, 17, 40}, {1, 5, 9, 40}, 3, 3, 2, 2, 1, 1, 1, 1},
                      {{1, 9, 17, 40}, {1, 4, 8, 40}, 3, 3, 2, 2},
                      {{1, 20, 17, 40}, {1, 20, 17, 40}, 5, 5, 1, 1, 2, 2, 2, 2},
                      {{1, 7, 7, 300}, {1, 1, 1, 300}, 7, 7, 1, 1},
                      {{1, 12, 9, 5}, {1, 5, 3, 5}, 4, 2, 2, 3, 0, 1, 1, 0},
                      {{1, 9, 8, 1}, {1, 4, 4, 1}, 2, 2, 2, 2},
                      {{1, 16, 16, 33}, {1, 4, 4, 33}, 4, 4, 4, 4},
                      // Some rows are left over.
                      {{1, 10, 14, 5}, {1, 2, 3, 5}, 4, 4, 4, 4},
                      {{1, 24, 24, 8}, {1, 6, 6, 8}, 4, 4, 4, 4, 1, 1, 1, 1},
                      // The last windows reach beyond the image.
                      {{1, 17, 17, 33}, {1, 9, 9, 33}, 2, 2, 2, 2},
                      {{1, 17, 13, 1}, {1, 9, 7, 1}, 2, 2, 2, 2},
                      {{1, 8, 8, 40}, {1, 4, 6, 40}, 3, 3, 2, 1},
                      {{1, 8, 8, 40}, {1, 4, 4, 40}, 3, 3, 2, 2},
                      {{1, 18, 10, 5}, {1, 5, 3, 5}, 4, 4, 4, 4},
                      // Single pixels, up to the last or not.
                      {{1, 12, 9, 33}, {1, 6, 5, 33}, 1, 1, 2, 2},
                      {{1, 12, 9, 33}, {1, 6, 4, 33}, 1, 1, 2, 2},
                      {{1, 8, 9, 5}, {1, 8, 8, 5}, 1, 1, 1, 1},
                      // Only the first of them.
                      {{2, 12, 9, 33}, {1, 6, 5, 9}, 1, 1, 2, 2},
                      {{1, 9, 9, 3}, {1, 7, 7, 2}, 3, 3, 1, 1},
                      // Rows, pixels and windows that are worked on in parts.
                      {{1, 3, 50, 70}, {1, 3, 50, 70}, 3, 3, 1, 1, 1, 1, 1, 1},
                      {{1, 4, 6, 600}, {1, 4, 3, 600}, 3, 3, 1, 2, 1, 1, 1, 1},
                      {{1, 12, 70, 40}, {1, 1, 3, 40}, 12, 66, 1, 2}};

TEST(Pooling, TakesTheLargest) {
  for (Format const& in : {floats, halves, bytes, words, integers})
    for (Pool const& p : pools)
      for (Format const& out : {in, in.type == DType::QUint8 ? finer_bytes : in}) {
        auto const largest = [&](Nodes const& x, coords c) {
          // Padding never enters the maximum, so an image of negative numbers must not yield 0 at
          // its edges.
          float most = -INFINITY;
          each_inside(p, x[0], c, [&](float element) { most = std::max(most, element); });
          return most;
        };
        // The largest element is one of those stored, so with the same encoding it has to come out
        // exactly. Another encoding may round it by a step.
        expect_right_everywhere(
            {"TKA_PoolMax2d",
             {data(p.in, in), pair(p.height, p.width), pair(p.stride_h, p.stride_w), pads(p)},
             {{p.out, out, largest}},
             {.tolerance = in.type == out.type && in.codes == out.codes ? 0.0f : 1.0f}});
      }
}

TEST(Pooling, TakesTheMean) {
  struct {
    Format in, out;
  } const cases[] = {{floats, floats},
                     {halves, halves},
                     {finer_bytes, finer_bytes},
                     {words, words},
                     // None of these is 0.0, as padding is.
                     {{DType::QUint8, {0x1p-6f, -64}}, finer_bytes},
                     {{DType::QUInt16, {0x1p-13f, -8192}}, words}};
  for (auto const& [in, out] : cases)
    for (Pool const& p : pools)
      for (bool const counts_padding : {false, true}) {
        auto const mean = [&](Nodes const& x, coords c) {
          float sum = 0, n = 0;
          each_inside(p, x[0], c, [&](float element) { sum += element, ++n; });
          // What remains of the padded image from the window's first row or column on. A window
          // that reaches beyond even the padding counts only this part: with 17 rows and a stride
          // of 2, the ninth window has 17 - 16 = 1 row, so the divisor is smaller there. No pool
          // has a window that starts behind the padding, where this would wrap.
          uint32_t const rows = p.top + p.in[1] + p.bottom - c[1] * p.stride_h,
                         columns = p.left + p.in[2] + p.right - c[2] * p.stride_w;
          // Without counted padding the divisor is the number of pixels that were really added.
          return sum / (counts_padding ? float(std::min(p.height, rows) * std::min(p.width, columns)) : n);
        };
        OpCase c = {"TKA_PoolAvg2d",
                    {data(p.in, in), pair(p.height, p.width), pair(p.stride_h, p.stride_w), pads(p),
                     integer(counts_padding)},
                    {{p.out, out, mean}},
                    // Some are convolutions, whose scales have 10 bits.
                    {.tolerance = in.type == DType::QUInt16 ? 2.0f : 1.0f}};
        // Padding in front of it is no different from its own, which doesn't count.
        bool const has_padding = p.top + p.bottom + p.left + p.right > 0;
        // With a negative offset 0.0 has no code: the smallest value of the bytes above is (0 +
        // 64) / 64 = 1.0, so a pad of zeros in front couldn't be stored.
        if ((!counts_padding && has_padding) || in.codes.offset < 0)
          std::erase(c.details.places, Place::behind_pad);
        expect_right_everywhere(c);
      }
}

// A float that adds up so many pixels loses digits.
TEST(Pooling, TakesTheMeanOfAMillionPixels) {
  // All elements are equal, so their mean is any one of them and needs no summing here either.
  auto const first = [](Nodes const& x, coords) { return x[0].at({}); };
  // The same 2^20 pixels as one tall column and as a square of 1024 by 1024.
  for (uint32_t const columns : {1, 1024})
    for (auto const& [f, element] : {std::pair(floats, 0.7f), {{DType::QUInt16, {1, 0}}, 50001}}) {
      uint32_t const rows = (1 << 20) / columns;
      // Near the end a float sum of 0.7s is above 2^19, where neighbouring floats are 1/16 apart,
      // so each addition is off. The words add up to 50001 * 2^20, about 5.2e10, which is too much
      // for 32 bits.
      expect_right_everywhere({"TKA_PoolAvg2d",
                               {data({1, rows, columns, 1}, f, element, element), pair(rows, columns),
                                pair(1, 1), pads({}), integer(0)},
                               {{{1, 1, 1, 1}, f, first}},
                               {.places = {Place::alone}}});
    }
}

// Halves may go either way, but not in both.
TEST(Pooling, RoundsAllRowsAlike) {
  coords const in = {1, 45, 46, 32};
  for (char const* const op : {"TKA_PoolMax2d", "TKA_PoolAvg2d"})
    for (char const* const tile_height : {"3", "5", "8"})
      for (auto const& [window, stride] : {std::pair(2, 2), {3, 2}, {5, 2}, {3, 1}, {4, 4}, {4, 2}})
        for (DType const type : {DType::QUint8, DType::QUInt16}) {
          // Different band heights put the seams between bands at different rows, where a change
          // in rounding would show.
          Client n(CheckedNetwork::Options{{"tile_height", tile_height}});
          uint32_t const x = n.node("ForceFormat_Crouton", {n.input(in, type, {1, 0})}, in, type, {1, 0});
          auto const pair = [&](int32_t i) {
            return n.constant<int32_t>(Client::def({1, 1, 1, 2}, DType::Int32), {i, i});
          };
          std::vector<uint32_t> operands = {
              x, pair(window), pair(stride),
              n.constant<int32_t>(Client::def({1, 1, 2, 2}, DType::Int32), {0, 0, 0, 0})};
          // The average takes one more operand than the maximum: whether padding counts, here 0.
          if (op == std::string("TKA_PoolAvg2d")) operands.push_back(n.integer(0));
          // Only windows that fit: for 3 by 2, (45 - 3) / 2 + 1 = 22 rows.
          coords const out = {1, (in[1] - window) / stride + 1, (in[2] - window) / stride + 1, 32};
          // The output's step is twice the input's. Each element is 5, so the maximum and the mean
          // are too, and 5 / 2 = 2.5 is a tie that may be stored as 2 or as 3.
          n.output({n.node(op, operands, out, type, {2, 0})});
          ASSERT_EQ(n.prepare(), 0);
          Bytes image(elements(in) * element_size(type));
          // Sets the low byte of each element and leaves the high byte of a word at 0.
          for (size_t i = 0; i < image.size(); i += element_size(type)) image[i] = std::byte(5);
          Bytes const got = n.run({image})[0];
          Bytes all_alike = got;
          // Repeats the first element all over, byte by byte: for words, even places take byte 0
          // and odd ones byte 1. Which way the tie went doesn't matter, only that it went the same
          // way everywhere.
          for (size_t i = 0; i < got.size(); ++i) all_alike[i] = got[i % element_size(type)];
          EXPECT_TRUE(got == all_alike) << op << window << " by " << stride << " in bands of " << tile_height;
        }
}

// Of the last one, the first row has 63 bits.
TEST(Pooling, SeesNothingBehindTheImageHoweverFar) {
  constexpr uint32_t most = ~0u;
  // Arithmetic in 32 bits would go wrong here: (2^32 - 1) * (2^32 - 1) wraps to 1, which looks
  // like a row of the 5 that exist.
  for (auto const& [window, stride] : {std::pair(5u, 1u), {most, 1u}, {most, most}, {1u << 31, most}})
    EXPECT_EQ(stretch_under(window, stride, 0, most, 5).count, 0u) << window << " by " << stride;
}

// A stored graph may hold windows, strides and paddings of any size.
TEST(Pooling, BadOperandsDoNoHarm) {
  auto const extent = [] {
    // About one draw in four is extreme: zero, or a number at which signed or unsigned sums
    // overflow. The rest are 0 to 9, so that ordinary operands occur too.
    uint32_t const odd[] = {0, INT32_MAX, 1u << 31, UINT32_MAX};
    return up_to(3) == 0 ? odd[up_to(3)] : up_to(9);
  };
  for (char const* const name : {"MaxPool_valid", "MaxPool_valid.tcm", "AvgPool_valid", "AvgPool_same",
                                 "AvgPool_with_pad", "AvgPool_with_pad.tcm", "Decimate", "Decimate.tcm"})
    for (Row const& row : rows(name))
      for (int i = 0; i < 200; ++i) {
        Ops t;
        t.graph.options.disable_wide_croutons = false;
        pelk::TensorKind const& kind = input_kind(row, 0, pelk::tensor_kind<cls::QuantUint8>);
        coords const front = kind.blocked() ? coords{0, up_to(8), up_to(8), 0} : coords{};
        std::vector<Tensor const*> in = {
            &t.make(kind, {up_to(2), up_to(9), up_to(9), up_to(40)}, {0.5f, 7}, front)};
        // The number of inputs differs from op to op, so the signature says how many shapes to add
        // after the image.
        while (in.size() < row.signature->count(pelk::Role::in))
          in.push_back(t.shape({up_to(1), extent(), extent(), up_to(1)}));
        OpPtr const op =
            t.make_op(row, in, {t.def({up_to(2), up_to(9), up_to(9), up_to(40)}, kind.dtype, {0.25f, 3})});
        ASSERT_TRUE(op) << name;
        // What was in the output before is gone afterwards, or there is an error.
        kernels::view const out = view_of(t.result(*op));
        // One result for each prior content of the output. An element that the op skips keeps
        // bytes of 0 in the first run and of 1 in the second, so the two differ.
        std::vector<uint32_t> results[2];
        GraphStatus status = 0;
        for (int before : {0, 1}) {
          each_coords(out.size, [&](coords c) { std::memset(out.at<void>(c), before, out.order.bytes); });
          status = t.run(*op);
          each_coords(out.size, [&](coords c) { results[before].push_back(bits_at(t.result(*op), c)); });
        }
        // An error excuses any content. The status is that of the second run.
        EXPECT_TRUE(failed(status) || results[0] == results[1]) << name;
      }
}

// It would fill gigabytes, if a client likes.
TEST(Pooling, RefusesPaddingThatIsNotRead) {
  auto const is_taken = [](char const* op, int32_t below) {
    Client n;
    auto const integers = [&](coords size, std::vector<int32_t> const& x) {
      return n.constant(Client::def(size, DType::Int32), x);
    };
    uint32_t const x = n.input({1, 4, 4, 8}, DType::QUint8), two = integers({1, 1, 1, 2}, {2, 2});
    std::vector<uint32_t> operands = {x, two, two, integers({1, 1, 2, 2}, {0, below, 0, 0})};
    if (op == std::string("TKA_PoolAvg2d")) operands.push_back(n.integer(0));
    // Rows: (4 + 2 - 2) / 2 + 1 = 3, which is right for a padding of 2. The size stays the same
    // for the huge padding, of which these windows would read only the first 2 rows.
    n.output({n.node(op, operands, {1, 3, 2, 8}, DType::QUint8)});
    return !failed(n.prepare());
  };
  for (char const* const op : {"TKA_PoolMax2d", "TKA_PoolAvg2d"}) {
    EXPECT_TRUE(is_taken(op, 2)) << op;
    // Stored in full, 2^23 rows of 4 columns and 8 channels would take 2^28 bytes, so preparing
    // must fail rather than make room for them.
    EXPECT_FALSE(is_taken(op, 1 << 23)) << op;
  }
}

}  // namespace
}  // namespace test
