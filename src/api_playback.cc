// A recording is a sequence of 16-bit little-endian units: a head that names the recorder's element types,
// and then a record for each call. Persisted, don't change.
#include "src/api_playback.h"

#include <unistd.h>

#include <cerrno>
#include <functional>

#include "include/log.h"

namespace {

constexpr uint32_t magic = 0x57E8F341;

// Ends the playback.
struct Stop {
  int status;
};
constexpr Stop unknown_here{94}, makes_no_sense{95};

// The units, and what they are put together to. Nothing is made room for before it has arrived.
class Units {
 public:
  Units(void const* buffer, uint32_t bytes)
      : at_(static_cast<uint8_t const*>(buffer)), end_(at_ + (bytes & ~1u)) {}
  explicit Units(int file) : file_(file), buffer_(262144) {}

  // 0 behind the end.
  uint16_t unit() {
    if (end_ - at_ < 2 && !refill()) return ended = true, 0;
    at_ += 2;
    return uint16_t(at_[-2] | at_[-1] << 8);
  }
  uint32_t word() {
    uint32_t const low = unit();
    return low | uint32_t(unit()) << 16;
  }
  uint32_t count() { return rest_of_count(unit()); }
  uint32_t rest_of_count(uint32_t first) { return first & 0x8000 ? (first & 0x7FFF) << 16 | unit() : first; }

  // In whole units. They stay until the next read.
  std::span<uint8_t const> bytes(uint32_t n) {
    size_t const padded = size_t(n) + n % 2;
    if (size_t(end_ - at_) >= padded) return {std::exchange(at_, at_ + padded), n};
    for (block_.clear(); block_.size() < padded;) {
      if (end_ - at_ < 2 && !refill()) throw makes_no_sense;
      size_t const part = std::min<size_t>(padded - block_.size(), (end_ - at_) & ~1);
      block_.insert(block_.end(), at_, at_ + part);
      at_ += part;
    }
    return {block_.data(), n};
  }
  std::string text() {
    std::span const all = bytes(count());
    return {all.begin(), all.end()};
  }

  bool ended = false;  // somebody read past the end

 private:
  // At least one unit, unless the file ends. What comes in odd pieces is put together again.
  bool refill() {
    if (file_ < 0) return false;
    size_t have = std::copy(at_, end_, buffer_.data()) - buffer_.data();
    while (have < 2) {
      ssize_t const got = read(file_, buffer_.data() + have, buffer_.size() - have);
      if (got < 0 && errno == EINTR) continue;
      if (got <= 0) break;
      have += got;
    }
    at_ = buffer_.data(), end_ = at_ + have;
    return have >= 2;
  }

  uint8_t const *at_ = nullptr, *end_ = nullptr;
  int const file_ = -1;
  std::vector<uint8_t> buffer_, block_;
};

class Player {
 public:
  Player(TarsineNNGraph& g, Units& in) : graph_(g), in_(in) {}

  int play() {
    if (in_.word() != magic) throw makes_no_sense;
    uint16_t const head = in_.unit();
    if ((head & 0xFF) != 0xE0) return 255;
    if (head >> 8) {
      log_line("tarsine/src/api_playback:155:found version code 0x%X in DTYPE record- only 0 supported\n",
               head >> 8);
      throw unknown_here;
    }
    read_types();
    if (in_.unit() != (1 << 8 | sync)) throw makes_no_sense;
    for (uint32_t records = 1;;) {
      uint16_t const record = in_.unit();
      uint8_t const type = uint8_t(record), value = record >> 8;
      if (type == end) return value == 0 ? 0 : -1;
      if (type == sync) {
        if (value != uint8_t(records)) return 255;
        continue;
      }
      if (type < constant || type > fix_shape) return 255;
      std::function<GraphStatus()> const call = read_call(type, record);
      if (in_.ended) throw makes_no_sense;
      if (GraphStatus const status = call(); failed(status)) return status;
      ++records;
    }
  }

 private:
  enum Type : uint8_t { constant = 1, node, fix_axis, fix_batch, fix_shape, sync = 0xE5, end = 0xFF };
  enum Flag : uint16_t {
    long_id = 0x100,
    long_inputs = 0x200,
    input_outputs = 0x400,
    output_count = 0x800,
    no_data = 0x8000
  };

  void read_types() {
    uint16_t const n = in_.unit();
    if (n < 1 || n > 512) throw makes_no_sense;
    for (uint16_t i = 0; i < n; ++i) types_.push_back(in_.text());
  }

  DType type(uint32_t index) const {
    if (index >= types_.size() || types_[index].empty()) throw makes_no_sense;
    std::string const& name = types_[index];
    if (name == "QUInt8") return DType::QUint8;  // as recorders spell it
    for (uint32_t t = 0; t <= uint32_t(DType::Float16); ++t)
      if (name == DType_name(DType(t))) return DType(t);
    log_line("tarsine/src/api_playback:396:apirec uses dtype=%d; no corresponding dtype on platform\n",
             int(index));
    throw unknown_here;
  }

  uint32_t node_id(bool is_long) {
    uint32_t const low = in_.unit();
    return is_long ? low | uint32_t(in_.unit()) << 16 : low;
  }

  // Recorded once, and named by its number afterwards.
  std::string name() {
    uint32_t const number = in_.count();
    if (number == 0) return in_.text();
    if (number > names_.size() + 1) throw makes_no_sense;
    if (number > names_.size()) {
      names_.push_back(in_.text());
      if (names_.back().find('\0') != std::string::npos) throw makes_no_sense;
    }
    return names_[number - 1];
  }

  OutputDef output() {
    constexpr uint32_t quantized = 0x80, four_small_ones = 0x74;
    uint32_t const head = in_.unit(), rank = head & 15, ones = head >> 4 & 7;
    bool const packed = (head & 0x7F) == four_small_ones;
    if (head > 0x8FF || rank > 8 || (rank < ones && !packed)) throw makes_no_sense;
    OutputDef d{rank, type(head >> 8), {}, 0, 1};
    if (head & quantized) read_encoding(d);
    if (packed) {
      uint32_t const sizes = in_.word();
      for (int i = 0; i < 4; ++i) d.max_sizes[i] = sizes >> 8 * i & 0xFF;
    } else {
      for (uint32_t i = 0; i < rank; ++i) d.max_sizes[i] = i < ones ? 1 : in_.count();
    }
    return d;
  }
  void read_encoding(OutputDef& d) {
    enum : uint32_t { offset_follows = 1, long_offset = 2, step_follows = 4 };
    uint32_t const head = in_.unit();
    if (head & offset_follows) {
      if (head >> 3) throw makes_no_sense;
      d.zero_offset = int32_t(node_id(head & long_offset));
    } else {
      if (head & 0xFB) throw makes_no_sense;
      d.zero_offset = int32_t(head >> 8);
    }
    if (head & step_follows) d.stepsize = std::bit_cast<float>(in_.word());
  }

  std::span<uint8_t const> data() {
    constexpr int most_padding = 120;
    uint16_t first = in_.unit();
    for (int i = 0; first == 0; ++i, first = in_.unit())
      if (i == most_padding) throw makes_no_sense;
    return in_.bytes(in_.rest_of_count(first));
  }

  std::function<GraphStatus()> read_call(uint8_t type, uint16_t flags) {
    uint32_t const id = node_id(flags & long_id);
    switch (type) {
      case constant: {
        OutputDef const d = output();
        std::span<uint8_t const> const bytes = flags & no_data ? std::span<uint8_t const>() : data();
        return [=, this] { return graph_.append_const_node(id, d, bytes.data(), bytes.size()); };
      }
      case node:
        return read_node(id, flags);
      case fix_axis: {
        uint32_t const axis = in_.word(), backfill = in_.count();
        return [=, this] { return graph_.fixup_axis_const_node(axis, id, backfill); };
      }
      case fix_batch: {
        uint32_t const axis = in_.count();
        return [=, this] { return graph_.fixup_batch_axis(id, axis); };
      }
      default: {
        InputDef const from{in_.word(), in_.count()};
        auto const shape = list<uint32_t>(in_.count(), [&] { return in_.count(); });
        return [=, this] { return graph_.fixup_node_shape(from, shape.data(), uint32_t(shape.size())); };
      }
    }
  }

  std::function<GraphStatus()> read_node(uint32_t id, uint16_t flags) {
    std::string const op = name();
    auto const inputs = list<InputDef>(in_.count(), [&] {
      uint32_t const from = node_id(flags & long_inputs);
      return InputDef{from, flags & input_outputs ? in_.count() : 0};
    });
    auto const outputs = list<OutputDef>(flags & output_count ? in_.count() : 1, [&] { return output(); });
    return [=, this] { return graph_.append_node(op, id, inputs, outputs); };
  }

  // Grows only as long as there is something to read.
  template <class T, class F> std::vector<T> list(uint32_t n, F read) {
    std::vector<T> all;
    for (; n > 0 && !in_.ended; --n) all.push_back(read());
    return all;
  }

  TarsineNNGraph& graph_;
  Units& in_;
  std::vector<std::string> types_, names_;
};

int play(TarsineNNGraph& g, Units units, char const* message) {
  try {
    return Player(g, units).play();
  } catch (Stop const& s) {
    if (s.status == makes_no_sense.status) log_line(message, 0);
    return s.status;
  }
}

}  // namespace

int api_playback_from_buffer(TarsineNNGraph& g, void const* buffer, uint32_t bytes) {
  return play(g, Units(buffer, bytes), "tarsine/src/api_playback:128:error decoding API stream");
}
int api_playback_from_fd(TarsineNNGraph& g, int file) {
  return play(g, Units(file), "tarsine/src/api_playback:117:error decoding API stream");
}
