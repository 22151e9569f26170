// Shapes and scalars as tensors, hashes of contents, comparing and copying.
#include <cmath>

#include "include/tensor_info.h"
#include "tests/support/silence.h"
#include "tests/support/tensors.h"

using namespace cls;
using pelk::tensor_copy_4d;

TEST(TensorShape, IsComparedHashedAndStored) {
  TensorShape<4> const t({1, 2, 3, 4});
  EXPECT_EQ(t.find_content_hash(), 0x8198D8D0);
  EXPECT_EQ(TensorShape<1>({7}).find_content_hash(), 0xB09117D3);
  TensorShape<2> const a({3, 5}), b({3, 7}), c({4, 0});
  EXPECT_EQ(a.compare(b), -2);
  EXPECT_EQ(c.compare(a), 1);
  EXPECT_EQ(a.compare(a), 0);
  EXPECT_EQ(t.interface()->read_float(nullptr), 0);
  EXPECT_EQ(t.interface()->element_size(), 0);

  std::unique_ptr<Tensor> copy;
  EXPECT_EQ(t.clone_util(nullptr, &copy, nullptr), nullptr);
  EXPECT_EQ(copy->compare(t), 0);

  std::vector<uint32_t> words(20);
  pelk::Serializer s(words.data(), 80);
  t.serialize(s);
  EXPECT_EQ(s.total_bytes(), 4 * (2 + 5 + 1 + 4));  // the type with its name, the info, the extents
  Graph g(1);
  // The stored record names its type, so the classes are registered before it is read. The reader
  // gets the 48 bytes written, not the 80 of the buffer.
  pelk::register_tensor_classes();
  pelk::Deserializer reader(words.data(), s.total_bytes(), &g);
  EXPECT_EQ(reader.deserialize_tensor(g)->compare(t), 0);
}

TEST(TensorSclrDT, HoldsANumber) {
  using Real = TensorSclrDT<DType::Float32>;
  using Whole = TensorSclrDT<DType::Int32>;
  EXPECT_EQ(Real(0).find_content_hash(), 0xBF7A5C4F);
  // The two zeros are equal as numbers though their bits differ, so they have to share a hash.
  EXPECT_EQ(Real(-0.0f).find_content_hash(), 0xBF7A5C4F);
  EXPECT_EQ(Real(1).find_content_hash(), 0x7FFA5C4F);
  EXPECT_EQ(Whole(0).find_content_hash(), 0x309D0C4E);
  EXPECT_EQ(Whole(1).find_content_hash(), 0x309D0C4F);
  EXPECT_EQ(Whole(-1).find_content_hash(), 0x309D0C4D);
  EXPECT_EQ(Whole(1).compare(Whole(2)), -1);
  EXPECT_EQ(Real(2).compare(Real(1)), 1);
  // A NaN is neither below nor equal to itself and the result is 1, so two such scalars do not
  // count as the same.
  EXPECT_EQ(Real(NAN).compare(Real(NAN)), 1);
  EXPECT_EQ(value(Real(0.1f)), 0.1f);
  EXPECT_EQ(value(Whole(-5)), -5);

  std::unique_ptr<Tensor> copy;
  Real(7).clone_util(nullptr, &copy, nullptr);
  EXPECT_EQ(value(*copy), 7);
}

// Equal hashes do not prove equal contents. Of 61 bytes even the last counts, but of 100 only
// those before 96, a multiple of 16. Of 2000 bytes windows are read: a change at 300 lies between
// two of them, and one at 1984 lies just behind the last, which is the 256 bytes from 1728 on.
TEST(ContentHash, SamplesWhatIsLong) {
  std::vector<uint8_t> bytes(2000);
  std::iota(bytes.begin(), bytes.end(), 1);
  auto const counts = [&](size_t n, size_t at) {  // whether the byte there makes a difference
    uint32_t const before = Tensor::content_hash_data(bytes.data(), n, false);
    bytes[at] ^= 4;
    uint32_t const after = Tensor::content_hash_data(bytes.data(), n, false);
    // Flipping the same bit again restores the byte, so the checks do not depend on their order.
    bytes[at] ^= 4;
    return before != after;
  };
  for (size_t const at : {0, 40, 60}) EXPECT_TRUE(counts(61, at));
  EXPECT_TRUE(counts(100, 95));
  EXPECT_FALSE(counts(100, 96));
  EXPECT_TRUE(counts(2000, 20));
  EXPECT_FALSE(counts(2000, 300));
  EXPECT_TRUE(counts(2000, 1000));  // from 896 on
  EXPECT_TRUE(counts(2000, 1983));  // from 1728 on
  EXPECT_FALSE(counts(2000, 1984));

  EXPECT_EQ(Tensor::content_hash_data(nullptr, 0, true), 0x982184DA);
  float const minus_zero = -0.0f;
  // The same four bytes give hashes that differ in the top bit alone: the last argument decides
  // whether the sign of a zero counts.
  EXPECT_EQ(Tensor::content_hash_data(&minus_zero, 4, true), 0x478D474A);
  EXPECT_EQ(Tensor::content_hash_data(&minus_zero, 4, false), 0xC78D474A);
}

TEST(ContentHash, SamplesThreeBlocks) {
  std::vector<uint32_t> words(7);
  void* blocks[7];
  for (int i = 0; i < 7; ++i) blocks[i] = &words[i];
  for (uint32_t const n : {0, 1, 2, 4, 5, 7})
    for (uint32_t i = 0; i < 7; ++i) {
      uint32_t const before = Tensor::content_hash_data_indirect(9, blocks, n, 4, false);
      ++words[i];
      // Up to four blocks, only the first and the last count; from five on also the one at n / 2,
      // so 0, 3 and 6 of seven. For n = 0 the test i < n has to come first, because n - 1 wraps
      // around.
      bool const counts = i < n && (i == 0 || i == n - 1 || (n > 4 && i == n / 2));
      EXPECT_EQ(Tensor::content_hash_data_indirect(9, blocks, n, 4, false) != before, counts)
          << i << " of " << n;
    }
}

TEST(Checksum, IsAShiftRegister) {
  uint8_t const bytes[] = {1, 0, 0};
  // The first argument is the state of the register, which comes back unchanged when there are no
  // bytes. Each byte shifts it twice and enters after that, which is why a 1 put into an empty
  // register is still 1.
  EXPECT_EQ(pelk::checksum_bytes(5, bytes, 0), 5);
  EXPECT_EQ(pelk::checksum_bytes(0, bytes, 1), 1);
  // 1 -> 1 << 63 -> 1 << 62
  EXPECT_EQ(pelk::checksum_bytes(0, bytes, 2), 1ull << 62);
  // 0b11010 -> 0b1101, odd number of taps -> bit 63; 0b1101 -> 0b110, even
  EXPECT_EQ(pelk::checksum_bytes(0b11010, bytes + 1, 1), 0b110 | 1ull << 62);
}

TEST(TensorUtility, ComparesAndCopiesElements) {
  test::Tensors t;
  auto& codes = t.make<QuantUint8>({1, 2, 3, 4}, {0.5f, 128});
  auto& real = t.make<PlainFloat>({1, 2, 3, 4});
  auto& longer = t.make<PlainFloat>({1, 2, 5, 4});
  auto const equal = [](float a, float b) { return a == b; };

  EXPECT_EQ(pelk::tensor_copy(real, codes), 0);
  test::expect_values(real, [&](coords c) { return 0.5f * (*codes.elements().at<uint8_t>(c) - 128); });
  EXPECT_EQ(pelk::tensor_compare(real, codes, equal), 0);
  *real.elements().at<float>({0, 1, 2, 3}) += 1;

  std::string const said = test::printed_by([&] {
    // The status tells what differs: 1 the rank, 2 an extent, 255 an element. Nothing is compared
    // or copied element by element unless the shapes agree.
    EXPECT_EQ(pelk::tensor_compare(real, codes, equal), 255);
    EXPECT_EQ(pelk::tensor_compare(real, longer, equal), 2);
    EXPECT_EQ(pelk::tensor_copy(longer, real), 2);
    EXPECT_EQ(pelk::tensor_compare(TensorShape<3>({1, 2, 3}), real, equal), 1);
  });
  EXPECT_PRED2(test::mentions, said, "tarsine/src/tensor_utility:23:lhs: ");
  EXPECT_PRED2(test::mentions, said, "tensor_utility:56:dim=2 lhs[dim]=5 rhs[dim=3]\n");
  EXPECT_PRED2(test::mentions, said, "tensor_utility:50:rank don't match lhs=4 rhs=3\n");

  TensorSclrDT<DType::Int32> scalar(1);
  EXPECT_EQ(pelk::tensor_copy(scalar, scalar), 7);
  // Where tensor_copy returns a status, the copy in four dimensions throws.
  EXPECT_THROW(tensor_copy_4d(real, scalar), std::runtime_error);
}

namespace {

// The elements in the order of the extents.
std::vector<float> listed(Tensor const& t) {
  std::vector<float> all;
  // Values are read as floats through the interface, so tensors of different layouts and encodings
  // can be compared as plain lists.
  test::each_coords(t.get_dims_4(),
                    [&](coords c) { all.push_back(t.interface()->read_float(t.element_addr(c.data()))); });
  return all;
}

}  // namespace

// Any layout, encoding and shape to any other.
TEST(TensorUtility, CopiesIntoAnotherShape) {
  using pelk::tensor_kind;
  pelk::TensorKind const* const kinds[] = {&tensor_kind<QuantUint8>,        &tensor_kind<QUint8Crouton>,
                                           &tensor_kind<QUint8Crouton2x2>,  &tensor_kind<QUint16Crouton>,
                                           &tensor_kind<QUint8WideCrouton>, &tensor_kind<F16Crouton>,
                                           &tensor_kind<QInt32Crouton>,     &tensor_kind<D32Float>,
                                           &tensor_kind<PlainFloat>,        &tensor_kind<SWeights>};
  // Each shape has 4200 elements, so a copy fills its destination exactly. The first one is in
  // twice, which makes equal shapes on both sides more frequent.
  coords const shapes[] = {{1, 6, 10, 70}, {2, 3, 7, 100}, {1, 1, 1, 4200}, {7, 5, 40, 3}, {1, 6, 10, 70}};
  for (auto const* from_kind : kinds)
    for (auto const* to_kind : kinds) {
      test::Tensors t;
      coords const from_shape = shapes[test::up_to(4)], to_shape = shapes[test::up_to(4)];
      auto& from = t.make(*from_kind, from_shape, {0.25f, 10});
      auto& to = t.make(*to_kind, to_shape,
                        test::up_to(1) ? kernels::encoding{0.25f, 10} : kernels::encoding{0.5f, 100});
      std::vector<float> expected = listed(from);
      // The destination may not be able to hold a value exactly: with a step of 0.5, a 0.25 comes
      // back as a multiple of 0.5. So the expected values take the same way through its encoding
      // and back.
      for (float& x : expected) {
        uint32_t code;
        to.interface()->write_float(&code, x);
        x = to.interface()->read_float(&code);
      }
      tensor_copy_4d(to, from);
      ASSERT_EQ(listed(to), expected);
    }
}

TEST(TensorUtility, KeepsEveryBitOfEqualEncodingsAndStopsAtTheEnd) {
  test::Tensors t;
  auto& from = t.make<Int32>({1, 2, 2, 40});
  auto& same = t.make<Int32Crouton>({1, 2, 2, 40});
  auto& larger = t.make<Int32>({1, 1, 9, 20});
  auto& smaller = t.make<Int32Crouton>({1, 3, 5, 7});
  *from.elements().at<int32_t>({}) = 0x7FFFFFF1;
  *larger.elements().at<int32_t>({0, 0, 8, 19}) = 77;
  for (LayoutTensor* to : std::initializer_list<LayoutTensor*>{&same, &smaller, &larger}) {
    tensor_copy_4d(*to, from);
    // Compared as an integer, because a float has 24 bits of precision and would round 0x7FFFFFF1
    // to 2147483648.
    EXPECT_EQ(*to->elements().at<int32_t>({}), 0x7FFFFFF1);
  }
  // The shorter side ends the copy. The smaller tensor has 3 * 5 * 7 = 105 elements, so its last
  // is number 104 of the source; the larger has 180 against 160, so its last keeps the 77.
  EXPECT_EQ(listed(smaller).back(), listed(from)[104]);
  EXPECT_EQ(listed(larger).back(), 77);
  auto& none = t.make<Int32>({0, 2, 2, 40});
  // A tensor without elements is allowed on either side, and nothing is copied.
  tensor_copy_4d(larger, none);
  tensor_copy_4d(none, larger);
}
