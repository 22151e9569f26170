// Codes are added in the narrowest lanes that hold them, and widened only every 256 of them. Two walks:
//
// - Croutons whose channels stay go by output: the totals of a few pixels stay in registers while all that
//   adds to them streams past, eight neighbours at a time.
// - Anything else is a copy that adds: where an axis is reduced, its elements all go to one place. It
//   advances in boxes, as many rows, columns and channels as lie at fixed distances on both sides.
#include "kernels/reduce.h"

#include <cstring>
#include <utility>

#include "kernels/each.h"
#include "kernels/pixels.h"

namespace kernels {
namespace {

// What a reduction does with what `of` makes of a code. A `part` holds the result of `most_in_part` codes, a
// `whole` that of all.
constexpr uint32_t most_in_part = 256;

struct codes_themselves {
  static auto of(auto codes) { return codes; }
};
template <class Whole> struct sum_of : codes_themselves {
  using part = uint16_t;
  using whole = Whole;
  static constexpr whole none = 0;
  static auto add(auto a, auto b) { return a + b; }
};
struct squares_of : sum_of<uint64_t> {
  using part = uint32_t;
  static uint32_t of(uint8_t code) { return code * code; }
  static auto of(x32<uint8_t> codes) {
    auto const x = convert<uint16_t>(codes);
    return x * x;
  }
};
struct largest_of : codes_themselves {
  using part = uint8_t;
  using whole = uint8_t;
  static constexpr whole none = 0;
  static auto add(auto a, auto b) { return a > b ? a : b; }
};
struct smallest_of : codes_themselves {
  using part = uint8_t;
  using whole = uint8_t;
  static constexpr whole none = 255;
  static auto add(auto a, auto b) { return a < b ? a : b; }
};

// The same for the 32 channels of a pixel.
template <class Op> struct lanes_of {
  using parts = x32<typename Op::part>;
  using wholes = x32<typename Op::whole>;

  static parts no_parts() { return parts{} + Op::none; }
  static wholes no_wholes() { return wholes{} + Op::none; }
  static parts read(uint8_t const* pixel) {
    return convert<typename Op::part>(Op::of(load<x32<uint8_t>>(pixel)));
  }
  static parts add(parts some, uint8_t const* pixel) { return Op::add(some, read(pixel)); }
  static wholes widen(wholes total, parts some) { return Op::add(total, convert<typename Op::whole>(some)); }

  // Four neighbouring pixels, added up until they fill one register: with parts of a byte, to two pixels.
  static auto read_four(uint8_t const* pixels) {
    if constexpr (sizeof(parts) == 32)
      return Op::add(load<u8x64>(pixels), load<u8x64>(pixels + 64));
    else
      return Op::add(add(read(pixels), pixels + 32), add(read(pixels + 64), pixels + 96));
  }
  static parts as_one_pixel(parts one) { return one; }
  static parts as_one_pixel(std::same_as<u8x64> auto two) {
    auto const* const bytes = reinterpret_cast<uint8_t const*>(&two);
    return add(read(bytes), bytes + 32);
  }
};

// ---- By output ----

template <class Op, layout L> class crouton_reduction {
  using lanes = lanes_of<Op>;
  using parts = typename lanes::parts;
  using wholes = typename lanes::wholes;
  using whole = typename Op::whole;
  static constexpr uint32_t group = pixel_row<L>::group, block_rows = 1u << L.bits[1];

 public:
  crouton_reduction(view const& out, view const& in)
      : out_(out), in_(in), images_(in.size[0] / out.size[0]), rows_(in.size[1] / out.size[1]) {}

  [[gnu::noinline, gnu::flatten]] void run() const {
    if (out_.size[2] > 1) return each_row(out_, [this](coords c) { keep_columns(c); });
    each_row(range(out_, 1, 0, 1), [this](coords c) {
      while (c[1] < out_.size[1]) {
        bool const whole_blocks =
            (in_.first[1] + c[1]) % block_rows == 0 && c[1] + block_rows <= out_.size[1];
        if (whole_blocks)
          join_columns<block_rows>(c);
        else
          join_columns<1>(c);
        c[1] += whole_blocks ? block_rows : 1;
      }
    });
  }

 private:
  // f(row) for every row of the input that adds to the output's row at c.
  template <class F> void each_source(coords c, F f) const {
    for (uint32_t b = 0; b < images_; ++b)
      for (uint32_t y = 0; y < rows_; ++y) f(pixel_row<L>(in_, {c[0] + b, c[1] + y, c[2], c[3]}));
  }

  // For n rows of the output whose sources share their blocks, so that these are read from end to end.
  template <uint32_t n> void join_columns(coords c) const {
    uint32_t const width = in_.size[2], begin = std::min(-in_.first[2] % group, width);
    uint32_t const end = width - (width - begin) % group;  // of the whole groups
    wholes total[n];
    for (wholes& of_row : total) of_row = lanes::no_wholes();
    each_source(c, [&](pixel_row<L> const& row) {
      for (uint32_t x = begin; x < end; x += most_in_part)
        add_groups(total, row, x, std::min(x + most_in_part, end));
      if (end - begin == width) return;
      for (uint32_t y = 0; y < n; ++y) {
        parts edges = lanes::no_parts();
        for (uint32_t x = 0; x < begin; ++x) edges = lanes::add(edges, row[x].address() + y * L.step[1]);
        for (uint32_t x = end; x < width; ++x) edges = lanes::add(edges, row[x].address() + y * L.step[1]);
        total[y] = lanes::widen(total[y], edges);
      }
    });
    for (uint32_t y = 0; y < n;) {
      stride const rows = stride_from(out_, 1, c[1] + y);
      whole* const to = out_.at<whole>({c[0], c[1] + y, 0, c[3]});
      for (uint32_t i = 0; i < rows.count && y < n; ++i, ++y) write(to + i * rows.step, c[3], total[y]);
    }
  }

  template <uint32_t n>
  static void add_groups(wholes (&total)[n], pixel_row<L> const& row, uint32_t begin, uint32_t end) {
    using full_register = decltype(lanes::read_four(nullptr));
    full_register some[n];
    for (full_register& of_row : some) of_row = full_register{} + Op::none;
    for (uint32_t x = begin; x < end; x += group)
      for (uint32_t y = 0; y < n; ++y) {
        uint8_t const* const pixels = row.group_of(x) + y * L.step[1];
        some[y] = Op::add(some[y], Op::add(lanes::read_four(pixels), lanes::read_four(pixels + 4 * 32)));
      }
    for (uint32_t y = 0; y < n; ++y) total[y] = lanes::widen(total[y], lanes::as_one_pixel(some[y]));
  }

  // Whole groups are added, with the padding in them; only the pixels of the image are written.
  void keep_columns(coords c) const {
    for (int64_t left = -int64_t(in_.first[2] % group); left < in_.size[2]; left += group) {
      wholes total[group];
      parts some[group];
      for (uint32_t i = 0; i < group; ++i) total[i] = lanes::no_wholes();
      for (uint32_t i = 0; i < group; ++i) some[i] = lanes::no_parts();
      uint32_t added = 0;
      each_source(c, [&](pixel_row<L> const& row) {
        uint8_t const* const pixels = row.group_of(uint32_t(left));
        for (uint32_t i = 0; i < group; ++i) some[i] = lanes::add(some[i], pixels + i * 32);
        if (++added % most_in_part) return;
        for (uint32_t i = 0; i < group; ++i)
          total[i] = lanes::widen(total[i], std::exchange(some[i], lanes::no_parts()));
      });
      for (uint32_t i = 0; i < group; ++i) total[i] = lanes::widen(total[i], some[i]);
      for (int64_t x = std::max<int64_t>(left, 0); x < std::min<int64_t>(left + group, in_.size[2]); ++x)
        write(out_.at<whole>({c[0], c[1], uint32_t(x), c[3]}), c[3], total[x - left]);
    }
  }

  void write(whole* to, uint32_t first_channel, wholes const& total) const {
    uint32_t const channels = out_.size[3] - first_channel;
    if (channels >= 32)
      std::memcpy(to, &total, sizeof total);
    else
      std::memcpy(to, &total, channels * sizeof *to);
  }

  view const out_, in_;
  uint32_t const images_, rows_;  // that add to one of the output
};

// ---- By boxes ----

// An axis of a box: either all its elements add to one output, or each has its own.
struct axis {
  uint32_t count, adds, outputs;
  ptrdiff_t in_step, out_step;
};
struct box {
  axis rows, columns, channels;
  bool first;  // nothing has been added to its outputs yet
};

template <class Op> class box_reduction {
  using lanes = lanes_of<Op>;
  using whole = typename Op::whole;
  using parts = typename lanes::parts;
  using wholes = typename lanes::wholes;

 public:
  box_reduction(view const& out, view const& in) : out_(repeated(out, in.size)), in_(in) {}

  [[gnu::noinline, gnu::flatten]] void run() const {
    auto const [B, H, W, D] = in_.size;
    box n;
    for (uint32_t b = 0; b < B; ++b)
      for (uint32_t h = 0; h < H; h += n.rows.count) {
        n.rows = along(1, h);
        for (uint32_t d = 0; d < D; d += n.channels.count) {
          n.channels = along(3, d);
          for (uint32_t w = 0; w < W; w += n.columns.count) {
            n.columns = along(2, w);
            n.first = begins(0, b) && begins(1, h) && begins(2, w) && begins(3, d);
            add_box(n, out_.at<whole>({b, h, w, d}), in_.at<uint8_t>({b, h, w, d}));
          }
        }
      }
  }

 private:
  bool stays(int i) const { return out_.every[i] != 0; }
  bool begins(int i, uint32_t at) const { return at == 0 || stays(i); }
  axis along(int i, uint32_t at) const {
    stride const to = stride_from(out_, i, at), from = stride_from(in_, i, at);
    uint32_t const count = std::min({in_.size[i] - at, to.count, from.count});
    return stays(i) ? axis{count, 1, count, from.step, to.step} : axis{count, count, 1, from.step, 0};
  }

  void add_box(box const n, whole* out, uint8_t const* in) const {
    auto const each_output = [&](auto add) {
      for (uint32_t y = 0; y < n.rows.outputs; ++y)
        for (uint32_t x = 0; x < n.columns.outputs; ++x)
          add(out + y * n.rows.out_step + x * n.columns.out_step,
              in + y * n.rows.in_step + x * n.columns.in_step);
    };
    if (stays(3))
      each_output([&](whole* to, uint8_t const* from) { keep_channels(n, to, from); });
    else
      each_output([&](whole* to, uint8_t const* from) { join_channels(n, to, from); });
  }

  // f(pixel) for all that add to one output.
  template <class F> static void each_source(box const& n, uint8_t const* in, F f) {
    for (uint32_t y = 0; y < n.rows.adds; ++y)
      for (uint32_t x = 0; x < n.columns.adds; ++x) f(in + y * n.rows.in_step + x * n.columns.in_step);
  }

  static void keep_channels(box const& n, whole* out, uint8_t const* in) {
    bool const side_by_side = n.channels.in_step == 1 && n.channels.out_step == 1;
    uint32_t c = 0;
    for (; side_by_side && c + 32 <= n.channels.count; c += 32) {
      wholes const total = add_pixels(n, n.first ? lanes::no_wholes() : load<wholes>(out + c), in + c);
      std::memcpy(out + c, &total, sizeof total);
    }
    for (; c < n.channels.count; ++c) {
      whole total = n.first ? Op::none : out[c * n.channels.out_step];
      each_source(n, in + c * n.channels.in_step,
                  [&](uint8_t const* code) { total = Op::add(total, Op::of(*code)); });
      out[c * n.channels.out_step] = total;
    }
  }

  static wholes add_pixels(box const& n, wholes total, uint8_t const* in) {
    uint32_t const columns = std::min(n.columns.adds, most_in_part), rows = most_in_part / columns;
    for (uint32_t top = 0; top < n.rows.adds; top += rows)
      for (uint32_t left = 0; left < n.columns.adds; left += columns) {
        parts some = lanes::no_parts();
        uint32_t const bottom = std::min(top + rows, n.rows.adds);
        uint32_t const right = std::min(left + columns, n.columns.adds);
        for (uint32_t y = top; y < bottom; ++y)
#pragma GCC unroll 4
          for (uint32_t x = left; x < right; ++x)
            some = lanes::add(some, in + y * n.rows.in_step + x * n.columns.in_step);
        total = lanes::widen(total, some);
      }
    return total;
  }

  static void join_channels(box const& n, whole* out, uint8_t const* in) {
    whole total = n.first ? Op::none : *out;
    each_source(n, in, [&](uint8_t const* pixel) {
      if (n.channels.in_step == 1)
        total = Op::add(total, join_neighbours(pixel, n.channels.count));
      else
        for (uint32_t c = 0; c < n.channels.count; ++c)
          total = Op::add(total, Op::of(pixel[c * n.channels.in_step]));
    });
    *out = total;
  }

  // 32 of them at a time, as the channels of a pixel are elsewhere. What is added up in the end has 32 bits
  // at most, as sums of 64 take four times as long.
  static whole join_neighbours(uint8_t const* codes, uint32_t count) {
    constexpr uint32_t most = most_in_part * 32;
    whole result = Op::none;
    for (; count > most; codes += most, count -= most)
      result = Op::add(result, whole(join_some(codes, most)));
    return Op::add(result, whole(join_some(codes, count)));
  }
  static auto join_some(uint8_t const* codes, uint32_t count) {
    std::conditional_t<sizeof(whole) == 1, whole, uint32_t> result = Op::none;
    uint32_t c = 0;
    if (count >= 4 * 32) {
      parts some = lanes::no_parts();
      for (; c + 32 <= count; c += 32) some = lanes::add(some, codes + c);
      for (int i = 0; i < 32; ++i) result = Op::add(result, some[i]);
    }
    for (; c < count; ++c) result = Op::add(result, Op::of(codes[c]));
    return result;
  }

  view const out_, in_;
};

template <class Op> void reduce(view const& out, view const& in) {
  if (empty(out)) return;
  if (empty(in)) {
    typename Op::whole none = Op::none;
    void* const address = &none;
    return copy(out, flat(&address, sizeof none, {1, 1, 1, 1}));
  }
  bool const keeps_pixels =
      out.size[3] == in.size[3] && out.order.step[3] == 1 && has_whole_pixels(out, out.order);
  if (keeps_pixels && has_whole_pixels(in, tall_8))
    crouton_reduction<Op, tall_8>(out, in).run();
  else if (keeps_pixels && has_whole_pixels(in, wide_8))
    crouton_reduction<Op, wide_8>(out, in).run();
  else
    box_reduction<Op>(out, in).run();
}

}  // namespace

void reduce_sum(view const& out, view const& in) { reduce<sum_of<uint32_t>>(out, in); }

#ifdef __AVX512BW__  // loads a part of a register at once
// Pixels with so few channels that to reach one takes longer than to add it up: both moments are made at
// once.
static void moments_of_small_pixels(view const& sums, view const& squares, view const& in) {
  auto const [B, H, W, D] = in.size;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; ++h) {
      uint8_t const* pixel = in.at<uint8_t const>({b, h, 0, 0});
      uint64_t *const sum = sums.at<uint64_t>({b, h, 0, 0}), *const square =
                                                                 squares.at<uint64_t>({b, h, 0, 0});
      for (uint32_t w = 0; w < W; ++w, pixel += in.order.step[2]) {
        auto const codes = load_first<x32<uint8_t>>(pixel, D);
        uint8_t channels[32];
        std::memcpy(channels, &codes, sizeof codes);
        int total = 0, of_squares = 0;
        for (int const x : channels) total += x, of_squares += x * x;
        sum[w] = uint64_t(total), square[w] = uint64_t(of_squares);
      }
    }
}
#endif

void reduce_moments(view const& sums, view const& squares, view const& in) {
#ifdef __AVX512BW__
  auto const is_plain = [](view const& v) { return v.order.flat() && v.every == coords{1, 1, 1, 1}; };
  auto const has_one_for_each_pixel = [&](view const& v) {
    return is_plain(v) && v.order.step[2] == 1 && v.size == coords{in.size[0], in.size[1], in.size[2], 1};
  };
  if (is_plain(in) && in.size[3] <= 32 && !empty(in) && has_one_for_each_pixel(sums) &&
      has_one_for_each_pixel(squares))
    return moments_of_small_pixels(sums, squares, in);
#endif
  reduce<sum_of<uint64_t>>(sums, in);
  reduce<squares_of>(squares, in);
}
void reduce_max(view const& out, view const& in) { reduce<largest_of>(out, in); }
void reduce_min(view const& out, view const& in) { reduce<smallest_of>(out, in); }

void reducesum_depth_b(view const& out, view const& in, rescale const& change) {
  constexpr uint32_t most_rows = 8, most_columns = 256;  // whose sums are made at a time
  auto const [B, H, W, D] = in.size;
  auto const code = [change, zeros = int64_t(change.zero_in) * D](int32_t sum) {
    return saturate<uint8_t>(change.factor(sum - zeros) + change.zero_out);
  };
  int32_t buffer[most_rows * most_columns];
  void* const address = buffer;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; h += most_rows)
      for (uint32_t w = 0; w < W; w += most_columns) {
        uint32_t const rows = std::min(H - h, most_rows), columns = std::min(W - w, most_columns);
        view const sums = flat(&address, sizeof(int32_t), {1, rows, columns, 1});
        reduce_sum(sums, part(in, {b, h, w, 0}, {1, rows, columns, D}));
        each(part(out, {b, h, w, 0}, sums.size), code, sums);
      }
}

}  // namespace kernels
