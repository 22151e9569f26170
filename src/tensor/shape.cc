/*
 * Keeps shapes as shared objects of a graph and packs them into a few words for a record.
 * canonical_shape looks a shape up by hash and places a new one in the crate only if none is
 * equal. serialize and deserialize mirror each other, with store and read handling one extent at a
 * time, so a change to one side needs the same change on the other.
 */
#include "include/shape.h"

#include "include/graph.h"
#include "include/serialize.h"

using pelk::Deserializer;
using pelk::Serializer;

namespace {

// Multiplying before each word is added makes the position of a word count, not just its value.
template <uint32_t N> uint32_t hash_of(Shape<N> const& s) {
  uint32_t h = s.flags;
  for (uint32_t i = 0; i < N; ++i)
    for (uint32_t const word : {s.dims[i], s.max_dims[i], uint32_t(s.pad[i])}) h = h * 19136977 + word;
  return h;
}

// Stored, an extent is a code of 4 bits and up to three words: the extent, perhaps with the padding in its
// upper bits, then the padded extent and the padding where they did not fit. 0 stands for 1 without padding.
constexpr uint32_t with_padded = 4, with_pad = 8, flags_follow = 0xCCCC0000;

struct Extent {
  uint32_t size, padded, pad;
};

// Extent 5, padded to 8, with padding 1 becomes the single word 0x01030005 and code 1. Extent
// 70000, padded to 70016, needs the words 70000 and 70016 and code 2 + 4 = 6.
uint32_t store(Extent const& e, std::vector<uint32_t>& words) {
  auto const [size, padded, pad] = e;
  if (size == 1 && padded == 1 && pad == 0) return 0;
  bool const small = size < 1u << 16, medium = size < 1u << 24;
  // The subtraction is unsigned, so a padded extent below the size also counts as apart and is
  // written out in full.
  bool const apart = small ? padded - size > 255 : padded != size;
  words.push_back(size | (medium ? pad << 24 : 0) | (small && !apart ? (padded - size) << 16 : 0));
  if (apart) words.push_back(padded);
  if (!medium && pad) words.push_back(pad);
  return (small ? 1 : medium ? 2 : 3) | (apart ? with_padded : 0) | (!medium && pad ? with_pad : 0);
}

Extent read(uint32_t code, Deserializer& d) {
  Extent e = {1, 1, 0};
  if (uint32_t const form = code & 3) {
    uint32_t const word = d.simple_deserialize();
    e.size = form == 1 ? word & 0xFFFF : form == 2 ? word & 0xFFFFFF : word;
    e.padded = e.size + (form == 1 ? word >> 16 & 255 : 0);
    e.pad = form == 3 ? 0 : word >> 24;
  }
  // The padded extent precedes the padding, as in store. Each replaces what the first word gave.
  if (code & with_padded) e.padded = d.simple_deserialize();
  if (code & with_pad) e.pad = d.simple_deserialize();
  return e;
}

}  // namespace

// Shapes are shared by pointer, so a caller that wants another shape must ask for another object
// and not alter this one.
template <uint32_t N> Shape<N> const* Shape<N>::canonical_shape(Graph& g, Shape const& s) {
  auto& shapes = std::get<N - 1>(g.shapes);
  uint32_t const hash = hash_of(s);
  if (Shape const* const known = shapes.find(hash, [&](Shape const& other) { return other == s; }))
    return known;
  Shape const* const made = g.crate.emplace<Shape>(s);
  shapes.insert(hash, *made);
  return made;
}

template <uint32_t N> Shape<N> const* Shape<N>::canonical_shape(Graph& g, OutputDef const& d) {
  Shape s;
  std::copy_n(d.max_sizes.begin(), N, s.dims.begin());
  s.max_dims = s.dims;
  return canonical_shape(g, s);
}

template <uint32_t N> void Shape<N>::serialize(Serializer& s) const {
  if (!s.serialize_shared_obj(this)) return;
  if (flags) s.serialize_uint32(flags_follow | flags);
  std::vector<uint32_t> words = {N << 28};
  // Since C++17 the right side of the assignment is evaluated first, so words[0] is looked up
  // after store may have moved the vector. Extents 1, 8, 8, 3 without padding give 0x40001110,
  // followed by 8, 8 and 3.
  for (uint32_t i = 0; i < N; ++i) words[0] |= store({dims[i], max_dims[i], pad[i]}, words) << 4 * i;
  s.serialize_uint32_arr(words);
}

template <uint32_t N> Shape<N> const* Shape<N>::deserialize(Deserializer& d) {
  return d.deserialize_shared_obj<Shape>([&] {
    Shape s;
    uint32_t codes = d.simple_deserialize();
    // A word of codes has N << 12 in its upper half, at most 0x4000, so it cannot be mistaken for
    // the flags.
    if (codes >> 16 == flags_follow >> 16) {
      s.flags = uint16_t(codes);
      codes = d.simple_deserialize();
    }
    uint64_t elements = 1;
    for (uint32_t i = 0; i < N; ++i, codes >>= 4) {
      auto const [size, padded, pad] = read(codes & 15, d);
      elements *= std::max(padded, 1u);
      // Checking in every round keeps the product below 2^64, as both factors are under 2^32.
      // Counting an extent of 0 as 1 stops it from hiding huge ones. The padding is checked before
      // it is narrowed to 8 bits.
      if (size > padded || pad > 255 || elements > UINT32_MAX) throw std::runtime_error("impossible shape");
      s.dims[i] = size;
      s.max_dims[i] = padded;
      s.pad[i] = uint8_t(pad);
    }
    return d.graph->crate.emplace<Shape>(s);
  });
}

template struct Shape<1>;
template struct Shape<2>;
template struct Shape<3>;
template struct Shape<4>;
