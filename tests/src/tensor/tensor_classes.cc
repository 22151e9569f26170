#include "include/tensor_classes.h"

#include <set>
#include <sstream>

#include "include/fa_alloc.h"
#include "include/tensor_info.h"
#include "tests/support/tensors.h"

using namespace cls;

namespace {

using pelk::tensor_kind;

// The tests on element places and on size limits walk this list, so a layout missing here is not
// covered by them.
std::vector<pelk::TensorKind const*> const all_kinds = {&tensor_kind<PlainFloat>,
                                                        &tensor_kind<PlainFloat16_TCM>,
                                                        &tensor_kind<QuantInt8>,
                                                        &tensor_kind<QuantUint16>,
                                                        &tensor_kind<Int32>,
                                                        &tensor_kind<QUint8Crouton>,
                                                        &tensor_kind<QUint8Crouton4x1>,
                                                        &tensor_kind<QUint8Crouton2x2>,
                                                        &tensor_kind<QUint16Crouton_TCM>,
                                                        &tensor_kind<F16Crouton>,
                                                        &tensor_kind<QInt32Crouton>,
                                                        &tensor_kind<FloatCrouton>,
                                                        &tensor_kind<QUint8WideCrouton>,
                                                        &tensor_kind<QUint8WideCrouton2x2>,
                                                        &tensor_kind<QInt32WideCrouton>,
                                                        &tensor_kind<D32Float>,
                                                        &tensor_kind<D32PaddedFloat>,
                                                        &tensor_kind<SWeights>,
                                                        &tensor_kind<pkSWeights>,
                                                        &tensor_kind<WeightsF16_TCM>,
                                                        &tensor_kind<pkWeightsF16_TCM>,
                                                        &tensor_kind<dwUWeights>};

// Builds a rank 4 description; the default offset 0 and scale 1 leave quantized values equal to
// their codes.
OutputDef definition(DType type, coords d, int32_t offset = 0, float scale = 1) {
  return {4, type, {d[0], d[1], d[2], d[3]}, offset, scale};
}

// A record written and read again, without the contents.
struct Stored {
  std::vector<uint32_t> words = std::vector<uint32_t>(4096);
  size_t bytes;

  // The buffer is initialised before this body runs and holds 16 KB. The byte count is kept so
  // that a reader gets exactly the record and not the zeros behind it.
  Stored(Tensor const& t, pelk::Allocator& a) {
    pelk::Serializer s(words.data(), words.size() * 4, &a);
    t.serialize(s);
    bytes = s.total_bytes();
  }
  // Reads into the graph of the given test tensors and uses their allocator. Nothing may remain
  // afterwards, since a reader that stops early would misplace whatever follows the record in a
  // longer stream.
  TensorPtr read(test::Tensors& t) const {
    pelk::Deserializer d(words.data(), bytes, &t.graph);
    d.allocator = &t.memory;
    TensorPtr made = d.deserialize_tensor(t.graph);
    EXPECT_EQ(d.remaining(), 0);
    return made;
  }
};

}  // namespace

// Stored graphs name the classes so.
TEST(TensorClass, KeepsItsName) {
  // The names are the mangled ones, with a length before each identifier and enum values written
  // as numbers: Float32 appears as 4. Renaming a class, moving it to another namespace or
  // renumbering DType would therefore change what is stored.
  struct {
    std::type_info const& type;
    char const* name;
  } const names[] = {
      {typeid(DType), "5DType"},
      {typeid(TensorShape<1>), "11TensorShapeILj1EE"},
      {typeid(TensorShape<4>), "11TensorShapeILj4EE"},
      {typeid(TensorSclrDT<DType::Float32>), "12TensorSclrDTIL5DType4EE"},
      {typeid(TensorSclrDT<DType::Int32>), "12TensorSclrDTIL5DType5EE"},
      {typeid(Int32_TCM), "14ConcreteTensorIN5Tdefs9Int32_TCMEE"},
      {typeid(QUint8Crouton4x1), "14ConcreteTensorIN5Tdefs16QUint8Crouton4x1EE"},
      {typeid(QUint8Crouton2x2), "14ConcreteTensorIN5Tdefs16QUint8Crouton2x2EE"},
      {typeid(QUint8WideCrouton2x2), "14ConcreteTensorIN5Tdefs20QUint8WideCrouton2x2EE"},
  };
  for (auto const& [type, name] : names) EXPECT_STREQ(type.name(), name);
}

TEST(TensorClass, PutsElementsWhereItsLayoutSays) {
  // Each case gives the size, the front padding, the element asked for, the padded extents, and
  // the expected block and byte. For QuantInt16 the index is ((1 * 3 + 2) * 4 + 3) * 5 + 4 = 119,
  // at 2 bytes each 238. For QUint8Crouton, width 8 and depth 32 each step into a second block,
  // giving 1 * 2 + 1 = 3, and row 4 starts at 4 * 8 * 32 = 1024. One row of front padding moves
  // that to 1280.
  struct {
    pelk::TensorKind const& kind;
    coords size, front, at, padded;
    uint32_t block, byte;
  } const cases[] = {
      {tensor_kind<QuantInt16>, {2, 3, 4, 5}, {1, 2, 3, 4}, {1, 2, 3, 4}, {2, 3, 4, 5}, 0, 238},
      {tensor_kind<QUint8Crouton>, {1, 5, 9, 33}, {}, {0, 4, 8, 32}, {1, 8, 16, 64}, 3, 1024},
      {tensor_kind<QUint8Crouton>, {1, 5, 9, 33}, {0, 1}, {0, 4, 8, 32}, {1, 8, 16, 64}, 3, 1280},
      {tensor_kind<QUint16Crouton>, {1, 8, 8, 32}, {}, {0, 3, 5, 7}, {1, 8, 8, 32}, 1, 798},
      {tensor_kind<QInt32Crouton>, {1, 8, 8, 32}, {}, {0, 3, 5, 7}, {1, 8, 8, 32}, 2, 924},
      {tensor_kind<QUint8Crouton4x1>, {1, 8, 8, 32}, {}, {0, 3, 5, 7}, {1, 8, 8, 32}, 0, 925},
      {tensor_kind<QUint8Crouton2x2>, {1, 8, 8, 32}, {}, {0, 3, 5, 7}, {1, 8, 8, 32}, 0, 799},
      {tensor_kind<QUint8WideCrouton>, {1, 3, 40, 16}, {}, {0, 2, 33, 5}, {1, 4, 64, 32}, 3, 37},
      {tensor_kind<QUint8WideCrouton2x2>, {1, 4, 32, 32}, {}, {0, 3, 5, 7}, {1, 4, 32, 32}, 1, 287},
      {tensor_kind<QInt32WideCrouton>, {1, 4, 8, 32}, {}, {0, 3, 5, 7}, {1, 4, 8, 32}, 1, 1692},
      {tensor_kind<D32Float>, {1, 2, 7, 40}, {}, {0, 1, 6, 33}, {1, 2, 8, 64}, 7, 260},
      {tensor_kind<D32PaddedFloat>, {1, 2, 6, 40}, {0, 0, 1, 0}, {0, 1, 4, 33}, {1, 2, 8, 64}, 7, 132},
      {tensor_kind<SWeights>, {1, 1, 6, 40}, {}, {0, 0, 5, 33}, {1, 1, 32, 64}, 0, 1157},
      {tensor_kind<pkSWeights>, {1, 1, 6, 40}, {}, {0, 0, 5, 33}, {1, 1, 8, 64}, 0, 389},
      {tensor_kind<WeightsF16_TCM>, {1, 1, 6, 40}, {}, {0, 0, 5, 33}, {1, 1, 32, 64}, 0, 2310},
      {tensor_kind<pkWeightsF16_TCM>, {1, 1, 7, 40}, {}, {0, 0, 5, 33}, {1, 1, 8, 64}, 0, 774},
      {tensor_kind<SWeights>, {3, 3, 3, 40}, {}, {2, 1, 2, 39}, {3, 3, 32, 64}, 0, 16 * 1024 + 30},
      {tensor_kind<pkSWeights>, {3, 3, 3, 40}, {}, {2, 1, 2, 39}, {3, 3, 4, 64}, 0, 16 * 128 + 30},
      {tensor_kind<dwUWeights>, {3, 8, 64, 1}, {}, {2, 5, 40, 0}, {3, 8, 64, 1}, 0, 1441},
  };
  test::Tensors t;
  for (auto const& c : cases) {
    LayoutTensor const& made = t.make(c.kind, c.size, {}, c.front);
    SCOPED_TRACE(typeid(made).name());
    // Padded extents depend on the layout: with 3 input channels SWeights pads to 32 and
    // pkSWeights only to 4. Element {2, 1, 2, 39} lies in slice 9 + 7 = 16 of both, but a slice is
    // 1024 bytes in one and 128 in the other.
    EXPECT_EQ(made.shape().max_dims, c.padded);
    EXPECT_EQ(made.total_storage_bytes(), made.blocktab_len() * made.blocktab_blocksize_bytes());
    ASSERT_LT(c.block, made.blocktab_len());
    // The address is formed from the block table and not from raw_data, because blocks need not
    // follow one another in memory.
    EXPECT_EQ(made.element_addr(c.at.data()), static_cast<char*>(made.blocktab_ptr()[c.block]) + c.byte);
  }
}

TEST(TensorClass, GivesEachElementAPlaceOfItsOwn) {
  test::Tensors t;
  for (auto const* kind : all_kinds) {
    // The odd sizes and front padding leave partly filled blocks at both ends, where a wrong index
    // would most easily hit a neighbour or leave the block.
    LayoutTensor const& made = t.make(*kind, {2, 9, 5, 35}, {}, {0, 3, 2, 1});
    SCOPED_TRACE(typeid(made).name());
    // The subtraction is unsigned, so a place before the block wraps to a huge offset and the
    // single comparison rejects it too. The remainder test makes sure that the place starts an
    // element.
    auto const is_element_of = [&](void* block, void* place) {
      uintptr_t const offset = uintptr_t(place) - uintptr_t(block);
      return offset < made.blocktab_blocksize_bytes() && offset % made.def().layout.order.bytes == 0;
    };
    std::span<void* const> const blocks(made.blocktab_ptr(), made.blocktab_len());
    std::set<void*> places;
    test::each_coords({2, 9, 5, 35}, [&](coords c) {
      void* const place = made.element_addr(c.data());
      places.insert(place);
      ASSERT_TRUE(std::ranges::any_of(blocks, [&](void* block) { return is_element_of(block, place); }));
    });
    // The set drops duplicates, so a full count of 3150 proves that no two elements share an
    // address.
    EXPECT_EQ(places.size(), 2 * 9 * 5 * 35);
  }
}

TEST(TensorClass, RefusesSizesThatNoStorageHas) {
  test::Tensors t;
  for (auto const* kind : all_kinds) {
    // These aim at the arithmetic. Rounding ~0u up to a whole block overflows 32 bits, 2^31 * 2^31
    // * 2 * 2 is 2^64 and wraps to 0 in 64 bits, and 2^16 * 2^16 wraps to 0 in 32 bits. The last
    // has a zero extent and is still refused, so a zero does not excuse the other extents.
    OutputDef const too_large[] = {definition(kind->dtype, {1, 1, 1, ~0u}),
                                   definition(kind->dtype, {1, 1, 2, ~0u}),
                                   definition(kind->dtype, {1u << 31, 1u << 31, 2, 2}),
                                   definition(kind->dtype, {1, 1u << 16, 1u << 16, 1}),
                                   definition(kind->dtype, {1u << 16, 1u << 16, 0, 1})};
    for (OutputDef const& d : too_large) EXPECT_THROW(kind->make(d, t.graph), std::runtime_error);
    // An ordinary empty tensor is allowed, though: it needs no storage, and its checksum must be 0
    // without any having been given to it.
    auto const none = kind->make(definition(kind->dtype, {1, 0, 3, 3}), t.graph);
    EXPECT_EQ(none->total_storage_bytes(), 0);
    EXPECT_EQ(none->get_checksum(), 0);
  }
}

TEST(TensorClass, HasOtherBlocksWithOtherPadding) {
  test::Tensors t;
  auto& crouton = t.make<QUint8Crouton>({1, 8, 8, 32});
  void** const table = crouton.blocktab_ptr();
  // Setting the padding it already has keeps the table itself but clears the block in it, so the
  // contents must not be expected to survive this call.
  crouton.change_pad({0, 0, 0, 0});
  EXPECT_EQ(crouton.blocktab_ptr(), table);
  EXPECT_EQ(crouton.raw_data(), nullptr);
  // One row and one column in front make 9 of each, which round up to 16. That takes 2 * 2 = 4
  // blocks, and none of them has storage yet.
  crouton.change_pad({0, 1, 1, 0});
  EXPECT_EQ(crouton.blocktab_len(), 4);
  EXPECT_TRUE(std::all_of(crouton.blocktab_ptr(), crouton.blocktab_ptr() + 4, std::logical_not<>()));
}

TEST(TensorClass, ComparesEncodingThenExtentsThenBytes) {
  test::Tensors t;
  // Fills the whole storage with one byte value, so the tests below can make the bytes point the
  // other way from the encoding or the extents.
  auto const with = [&](coords size, kernels::encoding e, int value) -> auto& {
    auto& made = t.make<QuantUint8>(size, e);
    std::memset(made.raw_data(), value, made.total_storage_bytes());
    return made;
  };
  auto& a = with({1, 1, 3, 2}, {0.5f, 3}, 7);
  EXPECT_EQ(a.compare(with({1, 1, 3, 2}, {0.5f, 3}, 7)), 0);
  // The offsets differ by 3 - 10 = -7, and this wins although the bytes, 7 against 0, would order
  // the two the other way.
  EXPECT_EQ(a.compare(with({1, 1, 3, 2}, {0.5f, 10}, 0)), -7);
  EXPECT_EQ(a.compare(with({1, 1, 3, 2}, {0.25f, 3}, 9)), 1);
  EXPECT_EQ(a.compare(with({1, 1, 5, 2}, {0.5f, 3}, 0)), -1);
  EXPECT_LT(a.compare(with({1, 1, 3, 2}, {0.5f, 3}, 8)), 0);
  EXPECT_EQ(a.find_content_hash(), with({1, 1, 3, 2}, {0.5f, 3}, 7).find_content_hash());
  EXPECT_NE(a.find_content_hash(), with({1, 1, 3, 2}, {0.5f, 4}, 7).find_content_hash());
  // Both have six elements with the same bytes; only the extents differ, so the hash must take
  // them in as well.
  EXPECT_NE(a.find_content_hash(), with({1, 1, 2, 3}, {0.5f, 3}, 7).find_content_hash());
  EXPECT_EQ(a.compare(t.make<Int32>({1, 1, 1, 1})), -1);  // by name: "10QuantUint8" and "5Int32"
}

TEST(TensorClass, HasAChecksumOfItsElementsWhateverTheLayout) {
  test::Tensors t;
  auto& two = t.make<QuantUint8>({1, 1, 1, 2});
  std::memcpy(two.raw_data(), "\5\7", 2);
  // A plain sum would be 12. The expected 7 is what weighting by position from zero gives, 0 * 5 +
  // 1 * 7, so the order of elements matters.
  EXPECT_EQ(two.get_checksum(), 7);

  auto& flat = t.make<QuantUint8>({2, 9, 5, 35});
  auto& crouton = t.make<QUint8WideCrouton>({2, 9, 5, 35}, {}, {0, 1, 3, 0});
  copy(view_of(crouton), view_of(flat));
  EXPECT_EQ(crouton.get_checksum(), flat.get_checksum());
  // Changes the very last element by one, which would go unnoticed if the checksum stopped at a
  // block boundary or left out the end.
  ++*view_of(crouton).at<uint8_t>({1, 8, 4, 34});
  EXPECT_NE(crouton.get_checksum(), flat.get_checksum());
}

TEST(TensorClass, SharesThePartOfAnother) {
  test::Tensors t;
  for (auto const* kind : {&tensor_kind<QUint8Crouton>, &tensor_kind<F16Crouton>,
                           &tensor_kind<D32PaddedFloat>, &tensor_kind<QUint8WideCrouton2x2>}) {
    // With the front padding of the source, the part begins at row 2 + 5 = 7, column 3 + 7 = 10
    // and depth 4 + 3 = 7. For 8x8x32 blocks that is column 2 of the second block across, so the
    // sharing tensor must begin inside a block as well.
    coords const start = {1, 5, 7, 3}, size = {1, 8, 9, 33};
    LayoutTensor const& in = t.make(*kind, {2, 13, 17, 40}, {}, {1, 2, 3, 4});
    LayoutTensor& out = t.make(*kind, size);
    share_storage(out, in, start);
    SCOPED_TRACE(typeid(in).name());
    test::each_coords(size, [&](coords c) {
      coords const from = {c[0] + start[0], c[1] + start[1], c[2] + start[2], c[3] + start[3]};
      // Compares addresses and not values, since both tensors must see the same memory.
      ASSERT_EQ(view_of(out).at<void>(c), view_of(in).at<void>(from));
    });
    // Rows 6 to 13 would be needed, but the source ends at row 12.
    EXPECT_THROW(share_storage(out, in, {1, 6, 7, 3}), std::out_of_range);
  }
  auto &flat = t.make<Int32>({1, 4, 5, 6}), &reshaped = t.make<Int32>({1, 5, 1, 12});
  share_storage(reshaped, flat);
  EXPECT_EQ(reshaped.raw_data(), flat.raw_data());
  // A flat layout may be shared under other extents as long as the elements lie in one run. Row 2
  // starts at element 2 * 30 = 60, and the 60 elements wanted end exactly at 120. From row 3 they
  // would end at 150, which is refused.
  share_storage(reshaped, flat, {0, 2});
  EXPECT_EQ(reshaped.raw_data(), view_of(flat).at<void>({0, 2, 0, 0}));
  EXPECT_THROW(share_storage(reshaped, flat, {0, 3}), std::out_of_range);

  // So far behind the start that, in 64 bits, it is 4096 bytes before it.
  auto const many = tensor_kind<QuantUint8>.make(definition(DType::QUint8, {1, 1, 1, 3u << 30}), t.graph);
  // The first three coordinates add up to 5726623061, and times 3 that is 2^34 - 1. Times 2^30 it
  // is 2^64 - 2^30, and the last coordinate brings it to 2^64 - 4096. A check of the wrapped end
  // alone would see 8192 - 4096 = 4096 and accept it.
  EXPECT_THROW(share_storage(t.make<QuantUint8>({1, 1, 1, 8192}), static_cast<LayoutTensor&>(*many),
                             {1908874353, 1908874353, 1908874355, 1073737728}),
               std::out_of_range);
}

TEST(TensorClass, CopiesOutliveWhatTheyWereMadeFrom) {
  test::Tensors t;
  pelk::Allocator& a = *t.graph.allocator;
  for (auto const* kind : {&tensor_kind<QUint8Crouton>, &tensor_kind<QuantInt16>, &tensor_kind<pkSWeights>}) {
    LayoutTensor& from = t.make(*kind, {1, 9, 5, 40});
    // Taken before the source is overwritten, as it is the only record of the old contents.
    uint64_t const sum = from.get_checksum();
    std::unique_ptr<Tensor> const constant = from.persistent_clone(&a);
    EXPECT_EQ(typeid(*constant), typeid(from));
    // The clone has a shape of its own kind, with the flag set, so it cannot be the shape object
    // of the source.
    EXPECT_EQ(static_cast<LayoutTensor&>(*constant).shape().flags, 1);
    test::fill_randomly(from);
    EXPECT_EQ(constant->get_checksum(), sum);

    std::unique_ptr<Tensor> const second = constant->shallow_clone_Op(&a);
    EXPECT_EQ(second->raw_data(), constant->raw_data());
    // The two clones share one set of contents and each is released once. After this first release
    // the second must still read them, so they may go only with the last user.
    constant->persistent_decref(&a, false);
    EXPECT_EQ(second->get_checksum(), sum);
    second->persistent_decref(&a, true);

    // With true the clone keeps the storage of the source. With false it starts without any, and
    // the source must keep its own.
    EXPECT_EQ(from.reallocate_clone(&a, true)->raw_data(), from.raw_data());
    EXPECT_EQ(from.reallocate_clone(&a, false)->raw_data(), nullptr);
    EXPECT_NE(from.raw_data(), nullptr);
  }
  TensorShape<2> const shape({3, 5});
  EXPECT_EQ(shape.persistent_clone(&a)->compare(shape), 0);
}

TEST(TensorClass, IsReadAsItWasWritten) {
  test::Tensors t;
  for (auto const* kind :
       {&tensor_kind<PlainFloat>, &tensor_kind<QuantInt8_TCM>, &tensor_kind<QUint16Crouton>,
        &tensor_kind<D32Float>, &tensor_kind<F16Weights>, &tensor_kind<dwUWeights>}) {
    LayoutTensor const& from = t.make(*kind, {2, 9, 5, 35}, {0.5f, 7}, {0, 3, 0, 0});
    TensorPtr const made = Stored(from, t.memory).read(t);
    ASSERT_EQ(typeid(*made), typeid(from));
    EXPECT_EQ(static_cast<LayoutTensor&>(*made).shape(), from.shape());
    EXPECT_TRUE(made->interface()->compare_equal(*from.interface()));
    // A record holds class, encoding and shape only, so a tensor read without stored constants has
    // no storage.
    EXPECT_EQ(made->raw_data(), nullptr);
  }
  Stored const record(t.make<QuantInt16>({1, 2, 3, 4}), t.memory);
  // The record closes with a fixed word, which lets a reader notice that it has lost its place.
  EXPECT_EQ(record.words[record.bytes / 4 - 1], 0x1337BEEF);
}

TEST(TensorClass, FindsItsStoredConstantsAndNothingElse) {
  test::Tensors t;
  pelk::Allocator& a = *t.graph.allocator;
  std::vector<std::unique_ptr<Tensor>> constants;
  for (auto const* kind : {&tensor_kind<QUint8WideCrouton>, &tensor_kind<Int32>, &tensor_kind<pkSWeights>})
    constants.push_back(t.make(*kind, {2, 9, 5, 35}).persistent_clone(&a, true));
  std::vector<char> plan(1 << 20);
  pelk::Serializer s(plan.data(), plan.size(), &a);
  // The allocator writes its constants apart from the tensor records. The other graph must take
  // them in before the records are read, or the tensors would find no contents.
  a.serialize(s);
  ASSERT_FALSE(s.overflowed());
  Graph other(2);
  pelk::Deserializer plan_reader(plan.data(), s.total_bytes(), &other);
  other.allocator->deserialize(plan_reader);

  for (auto const& constant : constants) {
    Stored record(*constant, a);
    auto const read = [&] {
      pelk::Deserializer d(record.words.data(), record.bytes, &other);
      d.allocator = other.allocator.get();
      return d.deserialize_tensor(other);
    };
    // A result of 0 covers encoding, extents and bytes, so the contents were found again as well.
    EXPECT_EQ(read()->compare(*constant), 0);

    for (int i = 0; i < 1000; ++i) {  // damaged ones
      // Damages one word at a time, either by flipping a bit or by moving it a little up or down;
      // small moves turn sizes and numbers into plausible neighbours. The good value is put back
      // after each round so that damage does not pile up.
      uint32_t& word = record.words[test::up_to(uint32_t(record.bytes / 4 - 1))];
      uint32_t const good = word, bit = 1u << test::up_to(31);
      word = test::up_to(1) ? word ^ bit : word + test::up_to(64) - 32;
      try {
        TensorPtr const made = read();
        auto& layout = dynamic_cast<LayoutTensor&>(*made);
        std::span const blocks(layout.blocktab_ptr(), layout.blocktab_len());
        // A damaged record may still make a tensor, but the contents can be read only if each
        // block has an address and is not the marker for an absent one.
        if (std::ranges::all_of(blocks, [](void* p) { return p && p != pelk::absent_block; })) {
          layout.get_checksum();
          layout.find_content_hash();
        }
      } catch (std::exception const&) {}
      word = good;
    }
  }
}

// Records as they stand in stored graphs.
TEST(TensorClass, IsFoundByItsStoredName) {
  test::Tensors t;
  // Builds the record by hand, so the stored form is pinned independently of the serializer. For
  // PlainFloat the name has 38 characters and takes (38 + 3) / 4 = 10 words, the last one filled
  // up with zeros.
  auto const expect = [&](std::string const& name, std::vector<uint32_t> const& encoding) {
    std::string const stored = "14ConcreteTensorIN5Tdefs" + std::to_string(name.size()) + name + "EE";
    std::vector<uint32_t> words((stored.size() + 3) / 4);
    stored.copy(reinterpret_cast<char*>(words.data()), stored.size());
    words.insert(words.begin(), {0, uint32_t(stored.size())});  // a new type
    words.push_back(0);                                         // the info word: not looked at
    words.insert(words.end(), encoding.begin(), encoding.end());
    words.insert(words.end(), {99, 0x40001111, 0, 0, 0, 0, 0x1337BEEF});  // a new shape without elements
    pelk::Deserializer d(words.data(), words.size() * 4, &t.graph);
    d.allocator = &t.memory;
    EXPECT_EQ(typeid(*d.deserialize_tensor(t.graph)).name(), stored);
    EXPECT_EQ(d.remaining(), 0);
  };
  std::istringstream plain(
      "PlainFloat PlainFloat_TCM PlainFloat16 PlainFloat16_TCM Int32 Int32_TCM QFloat QFloatCrouton "
      "Int32Crouton Int32Crouton_TCM F16Crouton F16Crouton_TCM D32Float D32PaddedFloat "
      "F16Weights F16Weights_TCM WeightsF16_TCM pkWeightsF16_TCM");
  // These carry an encoding in the record, offset 7 and scale 0.5 behind a number, while the names
  // above go straight on to the shape.
  std::istringstream quantized(
      "QuantUint8 QuantUint8_TCM QuantInt8 QuantInt8_TCM QuantUint16 QuantUint16_TCM QuantInt16 "
      "QuantInt16_TCM QuantInt32 QuantInt32_TCM QUint8Crouton QUint8Crouton_TCM QInt8Crouton "
      "QInt8Crouton_TCM QUint16Crouton QUint16Crouton_TCM QInt32Crouton QInt32Crouton_TCM "
      "QInt32WideCrouton QInt32WideCrouton_TCM QUint8WideCrouton QUint8WideCrouton_TCM "
      "QUint8Crouton2x2_TCM QUint8WideCrouton2x2_TCM SWeights SWeights_TCM pkSWeights pkSWeights_TCM "
      "dwUWeights");
  for (std::string name; plain >> name;) expect(name, {});
  for (std::string name; quantized >> name;) expect(name, {99, 7, std::bit_cast<uint32_t>(0.5f)});
}

TEST(TensorClass, RefusesStoredShapesThatDontSuitIt) {
  test::Tensors t;
  using S = Shape<4>;
  coords const d = {1, 5, 9, 33};
  struct {
    pelk::TensorKind const& kind;
    S shape;
  } const bad[] = {
      {tensor_kind<QUint8Crouton>, {0, 0, d, {1, 5, 9, 33}, {}}},          // no whole blocks
      {tensor_kind<QUint8Crouton>, {0, 0, d, {1, 8, 16, 64}, {0, 4}}},     // padding and elements exceed them
      {tensor_kind<QUint8Crouton>, {0, 0, d, {8, 8192, 8192, 32}, {}}},    // a table longer than the record
      {tensor_kind<PlainFloat>, {0, 0, d, {1, 1 << 15, 1 << 15, 1}, {}}},  // 4 GB
      {tensor_kind<PlainFloat>, {0, 0, d, {1, 5, 9, 32}, {}}},
      {tensor_kind<SWeights>, {0, 0, d, {1, 5, 9, 64}, {}}},
  };
  for (auto const& [kind, shape] : bad) {
    LayoutTensor const& from = t.make(kind, {1, 1, 1, 1});
    std::vector<uint32_t> words(100);
    pelk::Serializer s(words.data(), 400, &t.memory);
    // The qualified call writes only the common head of the record. The encoding and the
    // unsuitable shape are then added by hand in the order in which a reader expects them.
    from.Tensor::serialize(s);
    from.interface()->serialize(s);
    shape.serialize(s);
    pelk::Deserializer d(words.data(), 400, &t.graph);
    d.allocator = &t.memory;
    EXPECT_THROW(d.deserialize_tensor(t.graph), std::runtime_error) << typeid(from).name();
  }
}

TEST(TensorGenerator, MakesWhatTheDescriptionSays) {
  test::Tensors t;
  using generic = pelk::tensor_generator_lookup<Tensor>;
  for (uint32_t type = 0; type < 10; ++type) {
    OutputDef d = definition(DType(type), {1, 5, 9, 33}, 3, 0.5f);
    // Types 0 and 9 lie just outside the known range and must give null and not an exception, as
    // must a rank other than 4 below.
    bool const known = type >= 1 && type <= 8;
    std::unique_ptr<Tensor> const made = generic::make(d, t.graph);
    ASSERT_EQ(made != nullptr, known);
    EXPECT_EQ(tensor_kind<Tensor>.makes(d, t.graph), known);
    if (made) {
      EXPECT_EQ(made->get_dtype_intfc().dtype, DType(type));
      EXPECT_EQ(made->total_storage_elements(), 5 * 9 * 33);
      EXPECT_EQ(made->interface(), generic::make(d, t.graph)->interface());
      EXPECT_EQ(made->gen_output_def().max_sizes, d.max_sizes);
    }
    d.rank = 3;
    EXPECT_EQ(generic::make(d, t.graph), nullptr);
  }
  OutputDef const bytes = definition(DType::QUint8, {1, 5, 9, 33});
  EXPECT_EQ(tensor_kind<QInt8Crouton>.make(bytes, t.graph), nullptr);
  // Both switches are set first, so the outcome does not depend on defaults. Turning off tall
  // croutons then affects QUint8Crouton but neither the wide nor the flat class.
  t.graph.options.disable_tall_croutons = t.graph.options.disable_wide_croutons = false;
  EXPECT_TRUE(tensor_kind<QUint8Crouton>.makes(bytes, t.graph));
  t.graph.options.disable_tall_croutons = true;
  EXPECT_FALSE(tensor_kind<QUint8Crouton>.makes(bytes, t.graph));
  EXPECT_TRUE(tensor_kind<QUint8WideCrouton>.makes(bytes, t.graph));
  EXPECT_TRUE(tensor_kind<QuantUint8>.makes(bytes, t.graph));

  float const x = 2.5f;
  EXPECT_EQ(value(*pelk::tensor_generator_scalar(definition(DType::Float32, {}), &x)), 2.5f);
  EXPECT_EQ(pelk::tensor_generator_scalar(bytes, &x), nullptr);
}

TEST(TensorInfo, RegistersSomeClassesOnRequest) {
  test::Tensors t;
  EXPECT_EQ(*pelk::get_tensor_info_map().at(42).type, typeid(F16Crouton_TCM));
  Stored const record(t.make<QUint8Crouton4x1>({1, 1, 1, 1}), t.memory);
  // An unknown code throws, and the record stays unreadable afterwards. It can be read only once
  // the valid codes are registered, so the order of these checks matters.
  uint8_t const wrong[] = {12, 99}, codes[] = {26, 40};
  EXPECT_THROW(pelk::tensor_deserializer_register_ext(2, wrong), std::out_of_range);
  EXPECT_THROW(record.read(t), std::runtime_error);
  EXPECT_EQ(pelk::tensor_deserializer_register_ext(2, codes), 0);
  EXPECT_NE(record.read(t), nullptr);
}

TEST(FakeTensor, TellsWhatWasAskedOfIt) {
  struct : FakeTensor {
  } const t;
  EXPECT_EQ(t.dim(7), 0);
  try {
    // The exception carries the name of the method called. FAIL is reached only if nothing was
    // thrown.
    t.total_storage_bytes();
    FAIL();
  } catch (FakeTensor_badmethod const& e) { EXPECT_STREQ(e.what(), "total_storage_bytes"); }
  EXPECT_THROW(t.read_tile(0, nullptr, 0, 0, 0, 0), std::runtime_error);
}
