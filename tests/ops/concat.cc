// Joins as single ops; tests/ops/slices_and_joins.cc has what rules make of them.
#include <climits>

#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace {

// The join of some tensors, which must have the right elements.
struct Joined {
  OpPtr op;
  bool in_place() const { return op->get_flag_word() & pelk::null_exec; }
};
// Builds the declared size from the first part, with the extents along `axis` added up: 16, 8 and
// 5 rows make 29. The result takes the element type of the first part and the encoding in `codes`.
// There must be at least one part.
Joined join(test::Ops& t, int axis, std::vector<Tensor const*> const& parts, kernels::encoding const& codes) {
  coords size = view_of(*parts[0]).size;
  // The size was copied from the first part, which the loop counts again.
  size[axis] = 0;
  for (Tensor const* x : parts) size[axis] += x->dim(axis);
  std::vector<Tensor const*> operands = parts;
  // The axis goes in front as operand 0. `parts` itself stays as it was, since the check below
  // indexes it without that shift.
  operands.insert(operands.begin(), t.integer(axis));
  OpPtr op = t.make_op("Concat", operands, {t.def(size, parts[0]->get_dtype_intfc().dtype, codes)});
  EXPECT_EQ(t.run(*op), 0);
  // Walks through the parts until the coordinate falls inside one. With 16, 8 and 5 rows, row 26
  // becomes 10, then 2, and is read from row 2 of the third part. The walk needs no bound, because
  // the result is as long as the parts together.
  test::expect_values(t.result(*op), [&](coords c) {
    size_t i = 0;
    for (; c[axis] >= parts[i]->dim(axis); ++i) c[axis] -= parts[i]->dim(axis);
    return value(*parts[i], c);
  });
  return {std::move(op)};
}

// Parts fit if those before the last end on whole blocks, of 8 rows, 8 columns or 32 channels.
// Thus 16 and 8 rows may be followed by 5, but 12 rows can't be followed by 8.
TEST(Concat, SharesTheBlocksOfItsInputsWhereTheyFit) {
  struct Part {
    coords size, front = {};
  };
  struct {
    int axis;
    std::vector<Part> parts;
    // Compared for equality, so a join that shares blocks against expectation fails as well.
    bool in_place;
  } const cases[] = {
      {0, {{{1, 5, 5, 5}}, {{2, 5, 5, 5}}}, true},
      {1, {{{1, 16, 9, 33}}, {{1, 8, 9, 33}}, {{1, 5, 9, 33}}}, true},
      {1, {{{1, 12, 3, 4}}, {{1, 8, 3, 4}}}, false},
      {2, {{{1, 3, 32, 40}}, {{1, 3, 5, 40}}}, true},
      {2, {{{1, 3, 5, 40}}, {{1, 3, 32, 40}}}, false},
      {3, {{{1, 3, 5, 64}}, {{1, 3, 5, 40}}}, true},
      {3, {{{1, 3, 5, 20}}, {{1, 3, 5, 20}}, {{1, 3, 5, 30}}}, false},
      {3, {{{1, 3, 5, 32}}}, true},
      {3, {{{1, 3, 5, 32}, {0, 8, 32, 32}}, {{1, 3, 5, 17}}}, true},  // whole blocks of padding
      {3, {{{1, 3, 5, 32}, {0, 1, 0, 0}}, {{1, 3, 5, 32}, {0, 1, 0, 0}}}, false},
      {0, {{{1, 3, 5, 32}, {0, 0, 3, 0}}, {{1, 3, 5, 32}}}, false},
  };
  auto const check = [&]<class T>() {
    // Taken by reference, as the trace finds the number of a case from its address within the
    // array.
    for (auto const& c : cases) {
      SCOPED_TRACE(DType_name(pelk::tensor_kind<T>.dtype) + std::string(" joined, case ") +
                   std::to_string(&c - cases));
      test::Ops t;
      std::vector<Tensor const*> parts;
      for (Part const& p : c.parts) parts.push_back(&t.make<T>(p.size, {0.5f, 7}, p.front));
      // The encodings are the same on both sides, which leaves the layout to decide. Values are
      // checked by `join` for the cases that have to copy, too.
      EXPECT_EQ(join(t, c.axis, parts, {0.5f, 7}).in_place(), c.in_place);
    }
  };
  check.operator()<cls::QUint8Crouton>();
  check.operator()<cls::QUint8Crouton_TCM>();
  check.operator()<cls::QUint16Crouton_TCM>();
  check.operator()<cls::F16Crouton>();

  // Not where that would change their meaning.
  test::Ops t;
  // The depth of 32 would fit, but code 27 means 10 in steps of 0.5 and 5 in steps of 0.25, so the
  // codes have to be converted.
  auto& x = t.make<cls::QUint8Crouton>({1, 8, 8, 32}, {0.5f, 7});
  EXPECT_FALSE(join(t, 3, {&x, &x}, {0.25f, 7}).in_place());
}

TEST(Concat, RefusesWhatDoesNotAddUp) {
  test::Ops t;
  auto& x = t.make<cls::QUint8Crouton>({1, 8, 8, 32});
  auto& y = t.make<cls::QUint8Crouton>({1, 8, 7, 32});
  // The first input stays x; the axis, the second input and the declared size vary.
  auto const run = [&](Tensor const* axis, Tensor const& second, coords size) {
    return t.run(*t.make_op("Concat", {axis, &x, &second}, {t.def(size, DType::QUint8, {0.125f, 100})}));
  };
  EXPECT_EQ(run(t.scalar(2.5f), x, {1, 8, 8, 64}), 0);  // no axis: the depth
  EXPECT_EQ(run(t.scalar(NAN), x, {1, 8, 8, 64}), 0);
  // Two depths of 32 make 64. Declaring 32 or 65 is refused, and so is a difference in an extent
  // that isn't joined: 7 rows in the result, or 7 columns in y.
  EXPECT_EQ(run(t.integer(3), x, {1, 8, 8, 32}), 2);
  EXPECT_EQ(run(t.integer(3), x, {1, 8, 8, 65}), 2);
  EXPECT_EQ(run(t.integer(3), x, {1, 7, 8, 64}), 2);
  EXPECT_EQ(run(t.integer(3), y, {1, 8, 8, 64}), 2);
  // Here -1 does not count from the end, as it does for a new axis in TKA_Pack.
  for (int const axis : {4, -1, INT_MIN, INT_MAX}) EXPECT_EQ(run(t.integer(axis), x, {1, 8, 8, 64}), 2);
}

// From a client's op on, with inputs that differ in their encodings and layouts.
TEST(Concat, OfClientsKeepsEveryNumber) {
  using namespace test;
  std::pair<Format, Format> const formats[] = {{bytes, finer_bytes},
                                               {words, finer_words},
                                               {halves, halves},
                                               {floats, floats},
                                               {signed_bytes, signed_bytes}};
  for (auto const& [first, second] : formats)
    for (int axis = 0; axis < 4; ++axis)
      for (uint32_t const length : {8, 5}) {
        CheckedNetwork n;
        coords size = {1, 6, 7, 33}, longer = size;
        // 8 fills whole blocks of rows or columns and 5 doesn't. The second input is longer by 2,
        // so that mixing up the inputs shows.
        size[axis] = length;
        longer[axis] = length + 2;
        std::vector<Node> x = n.inputs({{size, first}, {longer, second}});
        bool const blocked = first.type == DType::QUint8 || first.type == DType::QUInt16;
        // Leaves the two inputs in different layouts.
        if (blocked) x[1] = n.pass("ForceFormat_Crouton", x[1]);
        coords joined = size;
        joined[axis] += longer[axis] + size[axis];
        Node const join = n.node("TKA_Concat", {x[0].id, x[1].id, x[0].id, n.client.integer(axis)}, joined,
                                 first, [&](coords c) {
                                   // For lengths 8, 10 and 8, position 19 becomes 11, then 1, and
                                   // is read from the first input again.
                                   if (c[axis] < size[axis]) return x[0].at(c);
                                   c[axis] -= size[axis];
                                   if (c[axis] < longer[axis]) return x[1].at(c);
                                   c[axis] -= longer[axis];
                                   return x[0].at(c);
                                 });
        n.expect_results({join, blocked ? n.pass("ForceFormat_Crouton", join) : n.pass("Nop", join)});
      }
}

TEST(Concat, TakesInputsOfSeveralTypes) {
  using namespace test;
  coords const image = {1, 9, 7, 37}, joined = {1, 9, 7, 74};
  // Operand 0 is the axis, hence the 1: channel 40 is channel 3 of operand 2.
  auto const plain = [](Nodes const& in, coords c) {
    return in[1 + c[3] / 37].at({c[0], c[1], c[2], c[3] % 37});
  };
  for (auto const& [first, second] :
       {std::pair(bytes, words), {words, signed_bytes}, {floats, halves}, {signed_bytes, signed_bytes}})
    for (Format const& to : {first, second})
      expect_right_everywhere(
          {"Concat", {integer(3), data(image, first), data(image, second)}, {{joined, to, plain}}});
}

// Only a join of whole blocks needs no room there beside its inputs.
TEST(Concat, StaysOutsideVtcmWhereThatHasNoRoom) {
  using namespace test;
  // Filled up to 32 channels a block, two inputs of 70 channels take 602112 bytes and their join
  // 501760, more than a megabyte together. Twenty inputs of one channel take 2007040 by
  // themselves.
  for (auto const& [n, depth] : {std::pair(2, 70), {20, 1}}) {
    coords const image = {1, 56, 56, uint32_t(depth)}, joined = {1, 56, 56, uint32_t(n * depth)};
    std::vector<Operand> operands = {integer(3)};
    operands.resize(n + 1, data(image, bytes));
    auto const plain = [d = uint32_t(depth)](Nodes const& in, coords c) {
      return in[1 + c[3] / d].at({c[0], c[1], c[2], c[3] % d});
    };
    expect_right_everywhere({"Concat",
                             operands,
                             {{joined, bytes, plain}},
                             {.options = {{"vtcm_mb", "1"}}, .places = {Place::vtcm}}});
  }
}

// The new axis counts from 1; 0 is the same, and -1 the last one.
TEST(Concat, PacksAlongANewAxis) {
  using namespace test;
  // Different extents, so that swapped axes can't go unnoticed.
  coords const one = {1, 5, 7, 9};
  struct {
    int named, axis;
    coords packed;
  } const cases[] = {{0, 0, {2, 5, 7, 9}},
                     {1, 0, {2, 5, 7, 9}},
                     {2, 1, {5, 2, 7, 9}},
                     {3, 2, {5, 7, 2, 9}},
                     {-1, 3, {5, 7, 9, 2}}};
  for (auto const& c : cases) {
    auto const plain = [&](Nodes const& in, coords at) {
      uint32_t const which = at[c.axis];
      // Moves the coordinates before the new axis one place up, over the new one. For axis 2, {3,
      // 4, 1, 8} reads input 1 at {0, 3, 4, 8}. The ranges overlap, so the copy has to start from
      // the back.
      std::copy_backward(at.begin(), at.begin() + c.axis, at.begin() + c.axis + 1);
      at[0] = 0;
      return in[which].at(at);
    };
    for (auto const& [first, second] : {std::pair(bytes, finer_bytes), {words, words}, {floats, floats}})
      expect_right_everywhere(
          {"TKA_Pack", {data(one, first), data(one, second), integer(c.named)}, {{c.packed, first, plain}}});
  }
}

}  // namespace
