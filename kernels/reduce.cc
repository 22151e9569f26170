// A reduction is a copy that adds: where an axis is reduced, its elements all go to one place. It advances in
// boxes, as many rows, columns and channels as lie at fixed distances on both sides. In each box, 32 channels
// stay in registers while all that adds to them streams past.
#include "kernels/reduce.h"

#include <cstring>

#include "kernels/each.h"
#include "kernels/pixels.h"

namespace kernels {
namespace {

// `part` holds what 256 codes add up to.
struct sum_of {
  using part = uint16_t;
  using whole = uint32_t;
  static constexpr whole none = 0;
  static auto add(auto a, auto b) { return a + b; }
};
struct largest_of {
  using part = uint8_t;
  using whole = uint8_t;
  static constexpr whole none = 0;
  static auto add(auto a, auto b) { return a > b ? a : b; }
};
struct smallest_of {
  using part = uint8_t;
  using whole = uint8_t;
  static constexpr whole none = 255;
  static auto add(auto a, auto b) { return a < b ? a : b; }
};

// An axis of a box: either all its elements add to one output, or each has its own.
struct axis {
  uint32_t count, adds, outputs;
  ptrdiff_t in, out;
};
struct box {
  axis rows, columns, channels;
  bool first;  // nothing has been added to its outputs yet
};

template <class Op> struct reduction {
  using part = typename Op::part;
  using whole = typename Op::whole;
  using parts = x32<part>;
  using wholes = x32<whole>;

  static parts add(parts a, uint8_t const* pixel) {
    return Op::add(a, convert<part>(load<x32<uint8_t>>(pixel)));
  }

  // What goes to one output pixel: its 32 channels from up to 256 pixels, from all pixels, or one channel.
  static parts add_some(uint32_t rows, uint32_t columns, box const& b, uint8_t const* in) {
    parts some = parts{} + Op::none;
    for (uint32_t y = 0; y < rows; ++y, in += b.rows.in)
#pragma GCC unroll 8
      for (uint32_t x = 0; x < columns; ++x) some = add(some, in + x * b.columns.in);
    return some;
  }
  static wholes add_pixels(wholes total, box const& b, uint8_t const* in) {
    if (b.rows.adds * b.columns.adds <= 256)
      return Op::add(total, convert<whole>(add_some(b.rows.adds, b.columns.adds, b, in)));
    for (uint32_t y = 0; y < b.rows.adds; ++y)
      for (uint32_t x = 0; x < b.columns.adds; x += 256) {
        uint8_t const* const from = in + y * b.rows.in + x * b.columns.in;
        total = Op::add(total, convert<whole>(add_some(1, std::min(b.columns.adds - x, 256u), b, from)));
      }
    return total;
  }
  static whole add_channel(whole total, box const& b, uint8_t const* in) {
    for (uint32_t y = 0; y < b.rows.adds; ++y)
      for (uint32_t x = 0; x < b.columns.adds; ++x)
        total = Op::add(total, whole(in[y * b.rows.in + x * b.columns.in]));
    return total;
  }

  // Channels that don't lie side by side are added one by one.
  static uint32_t in_lanes(box const& b) {
    return b.channels.in == 1 && b.channels.out <= 1 ? b.channels.count / 32 * 32 : 0;
  }
  static void add_pixel(box const& b, whole* out, uint8_t const* in) {
    wholes const none = wholes{} + Op::none;
    uint32_t const lanes = in_lanes(b);
    for (uint32_t c = 0; c < lanes; c += 32) {
      wholes const total = add_pixels(b.first ? none : load<wholes>(out + c), b, in + c);
      std::memcpy(out + c, &total, sizeof total);
    }
    for (uint32_t c = lanes; c < b.channels.count; ++c) {
      whole& total = out[c * b.channels.out];
      total = add_channel(b.first ? Op::none : total, b, in + c * b.channels.in);
    }
  }
  static void add_sum_of_channels(box const& b, whole* out, uint8_t const* in) {
    uint32_t const lanes = in_lanes(b);
    wholes sums = wholes{} + Op::none;
    for (uint32_t c = 0; c < lanes; c += 32) sums = add_pixels(sums, b, in + c);
    whole total = b.first ? Op::none : *out, each[32];
    std::memcpy(each, &sums, sizeof sums);
    for (whole sum : each) total = Op::add(total, sum);
    for (uint32_t c = lanes; c < b.channels.count; ++c) total = add_channel(total, b, in + c * b.channels.in);
    *out = total;
  }

  static bool whole_pixels(view const& v) {
    return v.order.step[3] == 1 && v.first[3] == 0 && v.every == coords{1, 1, 1, 1};
  }

  // The rows of croutons, up to 256 columns: all rows of a block at once, block by block.
  template <layout L> [[gnu::flatten]] static void add_rows(view const out, view const in) {
    constexpr uint32_t rows = 1u << L.bits[1], columns = 1u << L.bits[2];
    auto const [B, H, W, D] = in.size;
    for (uint32_t b = 0; b < B; ++b)
      for (uint32_t d = 0; d < D; d += 32)
        for (uint32_t h = 0, y; h < H; h += y) {
          y = std::min(H - h, rows - (in.first[1] + h) % rows);
          parts total[rows];
          for (parts& row : total) row = parts{} + Op::none;
          for (uint32_t w = 0, x; w < W; w += x) {
            x = std::min(W - w, columns - (in.first[2] + w) % columns);
            uint8_t const* from = pixel<L>(in, {b, h, w, d});
            for (uint32_t r = 0; r < y; ++r, from += columns * 32) {
              parts sum = total[r];
              if (x == columns)
                for (uint32_t i = 0; i < columns; ++i) sum = add(sum, from + i * 32);
              else
                for (uint32_t i = 0; i < x; ++i) sum = add(sum, from + i * 32);
              total[r] = sum;
            }
          }
          for (uint32_t r = 0; r < y; ++r) {
            wholes const sum = convert<whole>(total[r]);
            std::memcpy(out.at<whole>({b, h + r, 0, d}), &sum, std::min(D - d, 32u) * sizeof(whole));
          }
        }
  }

  [[gnu::flatten]] static void reduce(view out, view const in) {
    bool const rows =
        out.size == reduced(in.size, 4) && in.size[2] <= 256 && whole_pixels(out) && whole_pixels(in);
    if (rows && in.order.bits == tall_8.bits) return add_rows<tall_8>(out, in);
    if (rows && in.order.bits == wide_8.bits) return add_rows<wide_8>(out, in);
    out = repeated(out, in.size);
    auto const along = [&](int i, uint32_t at) {
      stride const o = stride_from(out, i, at), s = stride_from(in, i, at);
      uint32_t const count = std::min({in.size[i] - at, o.count, s.count});
      return out.every[i] ? axis{count, 1, count, s.step, o.step} : axis{count, count, 1, s.step, 0};
    };
    auto const begins = [&](int i, uint32_t at) { return at == 0 || out.every[i]; };
    box n;
    for (uint32_t b = 0; b < in.size[0]; ++b)
      for (uint32_t h = 0; h < in.size[1]; h += n.rows.count) {
        n.rows = along(1, h);
        for (uint32_t d = 0; d < in.size[3]; d += n.channels.count) {
          n.channels = along(3, d);
          for (uint32_t w = 0; w < in.size[2]; w += n.columns.count) {
            n.columns = along(2, w);
            n.first = begins(0, b) && begins(1, h) && begins(2, w) && begins(3, d);
            auto const add = out.every[3] ? add_pixel : add_sum_of_channels;
            whole* const o = out.at<whole>({b, h, w, d});
            uint8_t const* const i = in.at<uint8_t>({b, h, w, d});
            for (uint32_t y = 0; y < n.rows.outputs; ++y)
              for (uint32_t x = 0; x < n.columns.outputs; ++x)
                add(n, o + y * n.rows.out + x * n.columns.out, i + y * n.rows.in + x * n.columns.in);
          }
        }
      }
  }
};

}  // namespace

void reduce_sum(view const& out, view const& in) { reduction<sum_of>::reduce(out, in); }
void reduce_max(view const& out, view const& in) { reduction<largest_of>::reduce(out, in); }
void reduce_min(view const& out, view const& in) { reduction<smallest_of>::reduce(out, in); }

void reducesum_depth_b(view const& out, view const& in, scaling const& scale, int32_t zero_in,
                       int32_t zero_out) {
  int64_t const zeros = int64_t(zero_in) * in.size[3];
  auto const code = [=](int32_t sum) { return saturate<uint8_t>(scale(sum - zeros) + zero_out); };
  auto const [B, H, W, D] = in.size;
  int32_t sums[512];
  void* const start = sums;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; ++h)
      for (uint32_t w = 0, n; w < W; w += n) {
        n = std::min(W - w, 512u);
        view const row = flat(&start, 4, {1, 1, n, 1});
        reduce_sum(row, part(in, {b, h, w, 0}, {1, 1, n, D}));
        each(part(out, {b, h, w, 0}, row.size), code, row);
      }
}

}  // namespace kernels
