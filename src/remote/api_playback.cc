// A recording is a sequence of 16-bit little-endian units: a head that names the recorder's element types,
// and then a record for each call. Persisted, don't change.
#include "src/remote/api_playback.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <utility>

#include "include/log.h"

namespace {

constexpr uint32_t magic = 0x57E8F341;

constexpr int out_of_step = 255;  // a record is not what has to come there

// Thrown to end the playback.
struct Stop {
  int status;
};
constexpr Stop unknown_here{94}, malformed{95};

// The units, and what they are put together to. Nothing is made room for before it has arrived, and
// whatever is cut off is malformed.
class Units {
 public:
  Units(void const* buffer, uint32_t bytes)
      : at_(static_cast<uint8_t const*>(buffer)), end_(at_ + (bytes & ~1u)) {}
  explicit Units(int file) : file_(file), buffer_(262144) {}

  bool at_end() { return end_ - at_ < 2 && !refill(); }

  uint16_t unit() {
    if (at_end()) throw malformed;
    at_ += 2;
    return uint16_t(at_[-2] | at_[-1] << 8);
  }
  uint32_t word() {
    uint32_t const low = unit();
    return low | uint32_t(unit()) << 16;
  }
  uint32_t unit_or_word(bool is_word) { return is_word ? word() : unit(); }
  // One unit, or with its top bit set the high half of two.
  uint32_t count() { return rest_of_count(unit()); }
  uint32_t rest_of_count(uint32_t first) { return first & 0x8000 ? (first & 0x7FFF) << 16 | unit() : first; }

  // In whole units. They stay until the next read.
  std::span<uint8_t const> bytes(uint32_t n) {
    size_t const padded = size_t(n) + n % 2;
    if (size_t(end_ - at_) >= padded) return {std::exchange(at_, at_ + padded), n};
    for (block_.clear(); block_.size() < padded;) {
      if (at_end()) throw malformed;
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

 private:
  // At least one unit, unless the file ends. What comes in odd pieces is put together again.
  bool refill() {
    if (file_ < 0) return false;
    size_t have = 0;
    if (at_ != end_) buffer_[have++] = *at_;
    while (have < 2) {
      ssize_t const got = read(file_, buffer_.data() + have, buffer_.size() - have);
      if (got < 0 && errno == EINTR) continue;
      if (got <= 0) break;
      have += got;
    }
    at_ = buffer_.data();
    end_ = at_ + have;
    return have >= 2;
  }

  uint8_t const *at_ = nullptr, *end_ = nullptr;
  int const file_ = -1;
  std::vector<uint8_t> buffer_;  // what was read from the file
  std::vector<uint8_t> block_;   // bytes that did not lie in it in one piece
};

// Makes each call as soon as its whole record is read.
class Player {
 public:
  Player(TarsineNNGraph& g, Units& in) : graph_(g), in_(in) {}

  int api_playback_decode() {
    if (in_.word() != magic) throw malformed;
    uint16_t const head = record_word();
    if ((head & 0xFF) != type_table) return out_of_step;
    if (int const version = head >> 8) {
      log_line("tarsine/src/api_playback:155:found version code 0x%X in DTYPE record- only 0 supported\n",
               version);
      throw unknown_here;
    }
    read_types();
    if (in_.unit() != (1 << 8 | sync)) throw malformed;
    for (uint32_t played = 1;;) {
      uint16_t const record = record_word();
      uint8_t const type = uint8_t(record), value = record >> 8;
      if (type == end) return value == 0 ? 0 : -1;
      if (type == sync) {
        if (value != uint8_t(played)) return out_of_step;
      } else {
        if (GraphStatus const status = play_call(type, record); failed(status)) return status;
        ++played;
      }
    }
  }

 private:
  enum Type : uint8_t {
    constant = 1,
    node,
    fix_axis,
    fix_batch,
    fix_shape,
    type_table = 0xE0,
    sync = 0xE5,
    end = 0xFF
  };
  enum Flag : uint16_t {
    long_id = 0x100,
    long_inputs = 0x200,
    input_outputs = 0x400,
    output_count = 0x800,
    no_data = 0x8000
  };

  // Its type in the low byte, and flags or a value above. Behind the end there is one of no type.
  uint16_t record_word() { return in_.at_end() ? 0 : in_.unit(); }

  void read_types() {
    constexpr uint16_t most = 512;
    uint16_t const n = in_.unit();
    if (n < 1 || n > most) throw malformed;
    for (uint16_t i = 0; i < n; ++i) types_.push_back(in_.text());
  }

  DType element_type(uint32_t index) const {
    if (index >= types_.size() || types_[index].empty()) throw malformed;
    std::string const& name = types_[index];
    if (name == "QUInt8") return DType::QUint8;  // as recorders spell it
    for (uint32_t t = 0; t <= uint32_t(DType::Float16); ++t)
      if (name == DType_name(DType(t))) return DType(t);
    log_line("tarsine/src/api_playback:396:apirec uses dtype=%d; no corresponding dtype on platform\n",
             int(index));
    throw unknown_here;
  }

  // Recorded once, and named by its number afterwards.
  std::string name() {
    uint32_t const number = in_.count();
    if (number == 0) return in_.text();
    if (number > names_.size() + 1) throw malformed;
    if (number > names_.size()) {
      names_.push_back(in_.text());
      if (names_.back().find('\0') != std::string::npos) throw malformed;
    }
    return names_[number - 1];
  }

  // The head holds the rank, how many sizes of 1 come first, a flag and the index of the element type. Four
  // sizes below 256 may be packed into one word.
  OutputDef output() {
    constexpr uint32_t quantized = 0x80, four_small_sizes = 0x74, last_type_index = 8, highest_rank = 8;
    uint32_t const head = in_.unit(), rank = head & 15, ones = head >> 4 & 7, type_index = head >> 8;
    bool const packed = (head & 0x7F) == four_small_sizes;
    if (type_index > last_type_index || rank > highest_rank || (rank < ones && !packed)) throw malformed;
    OutputDef d{rank, element_type(type_index), {}, 0, 1};
    if (head & quantized) read_encoding(d);
    if (packed) {
      uint32_t const sizes = in_.word();
      for (int i = 0; i < 4; ++i) d.max_sizes[i] = sizes >> 8 * i & 0xFF;
    } else {
      for (uint32_t i = 0; i < rank; ++i) d.max_sizes[i] = i < ones ? 1 : in_.count();
    }
    return d;
  }

  // A small zero offset lies in the upper byte of the head.
  void read_encoding(OutputDef& d) {
    enum : uint32_t { offset_follows = 1, long_offset = 2, step_follows = 4 };
    uint32_t const head = in_.unit();
    if (head & offset_follows) {
      if (head >> 3) throw malformed;
      d.zero_offset = int32_t(in_.unit_or_word(head & long_offset));
    } else {
      if (head & 0xFF & ~step_follows) throw malformed;
      d.zero_offset = int32_t(head >> 8);
    }
    if (head & step_follows) d.stepsize = std::bit_cast<float>(in_.word());
  }

  // Zeros may come first, which give the bytes an alignment.
  std::span<uint8_t const> data() {
    constexpr int most_padding = 120;
    uint16_t first = in_.unit();
    for (int i = 0; first == 0; ++i, first = in_.unit())
      if (i == most_padding) throw malformed;
    return in_.bytes(in_.rest_of_count(first));
  }

  GraphStatus play_call(uint8_t type, uint16_t flags) {
    if (type < constant || type > fix_shape) return out_of_step;
    uint32_t const id = in_.unit_or_word(flags & long_id);
    switch (type) {
      case constant: {
        OutputDef const def = output();
        std::span<uint8_t const> const bytes = flags & no_data ? std::span<uint8_t const>() : data();
        return graph_.append_const_node(id, def, bytes.data(), bytes.size());
      }
      case node:
        return play_node(id, flags);
      case fix_axis: {
        uint32_t const axis_node = in_.word();
        return graph_.fixup_axis_const_node(axis_node, id, in_.count());
      }
      case fix_batch:
        return graph_.fixup_batch_axis(id, in_.count());
      default: {  // fix_shape, which has no use for the id
        InputDef const producer{in_.word(), in_.count()};
        std::vector<uint32_t> shape;
        for (uint32_t n = in_.count(); n > 0; --n) shape.push_back(in_.count());
        return graph_.fixup_node_shape(producer, shape.data(), uint32_t(shape.size()));
      }
    }
  }

  GraphStatus play_node(uint32_t id, uint16_t flags) {
    std::string const op = name();
    std::vector<InputDef> inputs;
    for (uint32_t n = in_.count(); n > 0; --n)
      inputs.push_back({in_.unit_or_word(flags & long_inputs), flags & input_outputs ? in_.count() : 0});
    std::vector<OutputDef> outputs;
    for (uint32_t n = flags & output_count ? in_.count() : 1; n > 0; --n) outputs.push_back(output());
    return graph_.append_node(op, id, inputs, outputs);
  }

  TarsineNNGraph& graph_;
  Units& in_;
  std::vector<std::string> types_, names_;
};

int play(TarsineNNGraph& g, Units units, char const* if_malformed) {
  try {
    return Player(g, units).api_playback_decode();
  } catch (Stop const& s) {
    if (s.status == malformed.status) log_line("%s", if_malformed);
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
