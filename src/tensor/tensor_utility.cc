/*
 * Hashes tensor contents, compares tensors and copies one into another. Copies of rank 4 work on
 * views of the tensors; where the extents still differ after join_rows, the elements go in their
 * order through a dense buffer. The other ranks, up to highest_rank, go element by element through
 * the float access of each tensor's interface, as every comparison does. tensor_compare and
 * tensor_copy call check_dims first, because their walks with advance rely on equal extents.
 */
#include "include/log.h"
#include "include/tensor_access.h"

// ---- Content hashes

uint32_t Tensor::build_hash(std::span<uint32_t const> words, uint32_t seed) {
  for (uint32_t const word : words) seed = word ^ seed * 0x112531;
  return seed;
}

// Small contents count whole, large ones by samples.
uint32_t Tensor::content_hash_data(void const* data, size_t bytes, bool is_float) {
  constexpr uint32_t seed = 0x982184DA, step = 0x6291E319, lane_step = 0x2FC75871;
  char const* const start = static_cast<char const*>(data);
  auto const word_at = [&](size_t at) {  // -0.0 counts as 0.0
    uint32_t word = 0;
    // Zero bytes fill up a last word that is cut short: 6 bytes count as one full word and one
    // with two bytes of data.
    std::memcpy(&word, start + at, std::min<size_t>(4, bytes - at));
    return is_float && word == 0x80000000 ? 0 : word;
  };
  uint32_t h = seed;
  if (bytes <= 64) {
    for (size_t at = 0; at < bytes; at += 4) h = h * step + word_at(at);
    return h;
  }
  uint32_t other = 0;
  auto const add = [&](size_t from, size_t chunks) {
    for (size_t at = from; at < from + 8 * chunks; at += 8) {
      other = other * lane_step + word_at(at);
      h = h * lane_step + word_at(at + 4);
    }
  };
  if (bytes < 1032) {
    add(0, bytes / 8);
  } else {
    // Three samples of 256 bytes. For 4096 bytes they begin at 0, 1920 and 3840, and the last ends
    // exactly at 4096. A change between them leaves the hash as it is, so equal hashes do not
    // prove equal contents.
    add(0, 32);
    add((bytes - 128) / 256 * 128, 32);
    add((bytes - 256) / 64 * 64, 32);
  }
  return h + other * step;
}

uint32_t Tensor::content_hash_data_indirect(uint32_t seed, void* const* blocks, uint32_t n, size_t blocksize,
                                            bool is_float) {
  auto const add = [&](uint32_t i) {
    seed = content_hash_data(blocks[i], blocksize, is_float) ^ seed * 0x5103031;
  };
  // At most three blocks count: of 10 blocks 0, 5 and 9, of 2 to 4 just the first and the last.
  // With no blocks the seed comes back unchanged.
  if (n > 0) add(0);
  if (n > 4) add(n / 2);
  if (n > 1) add(n - 1);
  return seed;
}

namespace pelk {

// A shift register of 64 bits, moved on by two for every byte.
uint64_t checksum_bytes(uint64_t seed, uint8_t const* bytes, size_t n) {
  // The bit that enters at the top is the parity of bits 0, 1, 3 and 4: 1 becomes 1 << 63, while 3
  // has two of them set and becomes 1.
  auto const step = [](uint64_t x) { return x >> 1 | uint64_t(std::popcount(x & 0x1B) & 1) << 63; };
  for (size_t i = 0; i < n; ++i) seed = step(step(seed)) ^ bytes[i];
  return seed;
}

// ---- Comparing and copying

int check_dims(Tensor const& lhs, Tensor const& rhs) {
  if (lhs.rank() != rhs.rank()) {
    log_line("tarsine/src/tensor_utility:50:rank don't match lhs=%zd rhs=%zd\n", size_t(lhs.rank()),
             size_t(rhs.rank()));
    return 1;
  }
  for (uint32_t i = 0; i < rhs.rank(); ++i)
    if (lhs.dim(i) != rhs.dim(i)) {
      log_line("tarsine/src/tensor_utility:56:dim=%d lhs[dim]=%zd rhs[dim=%zd]\n", i, size_t(lhs.dim(i)),
               size_t(rhs.dim(i)));
      return 2;
    }
  return 0;
}

namespace {

constexpr uint32_t highest_rank = 8;
using Place = std::array<uint32_t, highest_rank>;

// The next element in the order of the extents. False behind the last.
bool advance(Place& at, Tensor const& t) {
  // Counts like an odometer, the last axis fastest: with extents 2 and 3, {0, 2} is followed by
  // {1, 0}, and behind {1, 2} the place is all zero again.
  for (uint32_t i = t.rank(); i-- > 0;) {
    if (++at[i] < t.dim(i)) return true;
    at[i] = 0;
  }
  return false;
}

// The walks handle an element before they first call advance, so a tensor with a zero extent has
// to be turned away beforehand.
bool has_elements(Tensor const& t) {
  for (uint32_t i = 0; i < t.rank(); ++i)
    if (t.dim(i) == 0) return false;
  return true;
}

float read(Tensor const& t, Place const& at) { return t.interface()->read_float(t.element_addr(at.data())); }

// For tensors of other ranks than 4.
void copy_one_by_one(Tensor& to, Tensor const& from) {
  if (!has_elements(to) || !has_elements(from)) return;
  Place out = {}, in = {};
  do to.interface()->write_float(to.element_addr(out.data()), read(from, in));
  while (advance(out, to) && advance(in, from));
}

size_t elements(kernels::view const& v, int from_axis = 0) {
  size_t n = 1;
  for (int i = from_axis; i < 4; ++i) n *= v.size[i];
  return n;
}

// f(box) for the few boxes that make up n elements from number `first` on, in the order of the extents.
template <int axis = 0, class F> void each_box(kernels::view const& v, size_t first, size_t n, F const& f) {
  // Cuts the run into the rest of an index already begun, whole indices as one box, and the start
  // of a last one. With extents 1, 2, 3, 4, nine elements from number 2 on become boxes of 2, 4
  // and 3. On the last axis inside is 1, which ends the recursion.
  size_t const inside = elements(v, axis + 1);
  auto const pieces = [&](size_t count) {  // of one index of the axis
    if constexpr (axis < 3) each_box<axis + 1>(range(v, axis, first / inside, 1), first % inside, count, f);
    first += count;
    n -= count;
  };
  if (size_t const before = first % inside; before || n < inside) pieces(std::min(n, inside - before));
  if (size_t const whole = n / inside) {
    f(range(v, axis, first / inside, whole));
    first += whole * inside;
    n -= whole * inside;
  }
  if (n) pieces(n);
}

void copy_in_order(values const& to, values const& from) {
  constexpr size_t most = 4096;
  alignas(128) char codes[most * 4];
  alignas(128) float real[most];
  bool const same = to.codes->compare_equal(*from.codes);
  for (size_t at = 0, n, total = std::min(elements(to.at), elements(from.at)); at < total; at += n) {
    n = std::min(total - at, most);
    // The elements lie dense in between.
    auto const exchange = [&](kernels::view const& v, auto copy_box) {
      void* next = codes;
      each_box(v, at, n, [&](kernels::view const& box) {
        copy_box(box, kernels::flat(&next, box.order.bytes, box.size));
        next = static_cast<char*>(next) + elements(box) * box.order.bytes;
      });
    };
    exchange(from.at, [](auto const& box, auto const& dense) { copy(dense, box); });
    // Up to here codes holds the source's encoding; the way through floats replaces it by the
    // target's in the same buffer.
    if (!same) {
      from.codes->read_floats(real, codes, n);
      to.codes->write_floats(codes, real, n);
    }
    exchange(to.at, [](auto const& box, auto const& dense) { copy(box, dense); });
  }
}

}  // namespace

int tensor_compare(Tensor const& a, Tensor const& b, std::function<int(float, float)> const& same) {
  if (int const status = check_dims(b, a)) return status;
  if (b.rank() == 0 || b.rank() > highest_rank) return status::bad_description;
  if (!has_elements(b)) return 0;
  Place at = {};
  do {
    float const of_a = read(a, at), of_b = read(b, at);
    if (!same(of_b, of_a)) {
      log_line("tarsine/src/tensor_utility:23:lhs: %f, != rhs(.): %f\n", of_a, of_b);
      return status::error;
    }
  } while (advance(at, b));
  return 0;
}

int tensor_copy(Tensor& to, Tensor const& from) {
  if (int const status = check_dims(from, to)) return status;
  if (from.rank() == 0 || from.rank() > highest_rank) return status::bad_description;
  if (from.rank() == 4)
    tensor_copy_4d(to, from);
  else
    copy_one_by_one(to, from);
  return 0;
}

void tensor_copy_4d(Tensor& to, Tensor const& from) {
  from.get_dims_4();
  values out(to), in(from);
  // After tensor_copy's check the extents agree already. For a direct caller they may differ:
  // elements are then paired by their number, and the smaller tensor limits how many are copied.
  if (out.at.size != in.at.size) {
    join_rows(out.at);
    join_rows(in.at);
  }
  if (out.at.size == in.at.size)
    assign_repeated(out, in);
  else
    copy_in_order(out, in);
}

}  // namespace pelk
