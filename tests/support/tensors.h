// Tensors of any class with random elements, and a check of what an op makes of them:
//
//   test::Tensors t;
//   auto& in = t.make<cls::QUint8Crouton>({1, 5, 9, 33});
//   auto& out = t.make<cls::QuantUint8>({1, 5, 9, 33}, {0.25f, 10});
//   ASSERT_EQ(floor_impl(out, in), 0);
//   test::expect_values(out, [&](coords c) { return std::floor(value(in, c)); });
#pragma once
#include "include/graph.h"
#include "include/tensor_access.h"
#include "tests/support/images.h"

namespace test {

// Gives every block memory of its own, so that the address sanitizer sees whatever happens beside it.
class BlockMemory final : public pelk::FakeAllocator {
 public:
  using FakeAllocator::FakeAllocator;
  void allocate_n(void** blocks, uint32_t n, size_t size, uint32_t alignment, MemoryClass,
                  uint32_t) override {
    for (uint32_t i = 0; i < n; ++i) {
      if (blocks[i]) continue;
      if (posix_memalign(&blocks[i], alignment, size) != 0) throw std::bad_alloc();
      all_.emplace_back(blocks[i], std::free);
    }
  }

 private:
  std::vector<std::unique_ptr<void, void (*)(void*)>> all_;
};

// Any code, where it has one or two bytes; else numbers that a float holds exactly.
inline void fill_randomly(LayoutTensor& t) {
  DType const type = t.def().dtype;
  for (void* block : std::span(t.blocktab_ptr(), t.blocktab_len()))
    for (size_t at = 0; at < t.blocktab_blocksize_bytes(); at += element_size(type)) {
      char* const element = static_cast<char*>(block) + at;
      int32_t bits = int32_t(random_number());
      if (element_size(type) == 4) bits >>= 11;
      if (DType_info(type) & 0x200)
        t.interface()->write_float(element, float(bits % 2048) / 256);
      else
        std::memcpy(element, &bits, element_size(type));
    }
}

// All elements of a flat tensor.
template <class T> void set(Tensor& t, std::vector<T> const& data) {
  ASSERT_EQ(t.total_storage_bytes(), data.size() * sizeof(T));
  std::memcpy(t.raw_data(), data.data(), data.size() * sizeof(T));
}

// A graph and tensors for it. `front` is the padding before the first element, where a class has any.
class Tensors {
 public:
  Graph graph{1};
  BlockMemory memory{graph};

  LayoutTensor& make(pelk::TensorKind const& kind, coords size, kernels::encoding e = {0.125f, 100},
                     coords front = {}) {
    OutputDef const d{4, kind.dtype, {size[0], size[1], size[2], size[3]}, e.offset, e.scale};
    all_.push_back(kind.make(d, graph));
    auto& t = static_cast<LayoutTensor&>(*all_.back());
    if (front != coords{}) t.change_pad(front);
    t.allocate_func(memory);
    fill_randomly(t);
    return t;
  }
  template <class T> T& make(coords size, kernels::encoding e = {0.125f, 100}, coords front = {}) {
    return static_cast<T&>(make(pelk::tensor_kind<T>, size, e, front));
  }

 private:
  std::vector<std::unique_ptr<Tensor>> all_;
};

// Every element of `out` is plain(c), as `out` stores it.
template <class F> void expect_values(Tensor const& out, F plain) {
  kernels::view const v = view_of(out);
  ASSERT_FALSE(empty(v));
  each_coords(v.size, [&](coords c) {
    if (testing::Test::HasFailure()) return;
    uint32_t expected = 0, stored = 0;
    out.interface()->write_float(&expected, plain(c));
    std::memcpy(&stored, v.at<void>(c), v.order.bytes);
    ASSERT_EQ(stored, expected) << "at " << c[0] << ", " << c[1] << ", " << c[2] << ", " << c[3];
  });
}

}  // namespace test
