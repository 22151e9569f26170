// Prints the values of a tensor.
#include "include/op_unit.h"

namespace {

// The operand of PPrint_id is read into this as it lies, so the order of the fields is the order
// of its numbers. A `mute` above 0 suppresses the output.
struct Control {
  int32_t number, mute, wrap, precision;  // `wrap` values a line, or 0
};

// Everything is one text, since other threads print too. Only a very long one comes in pieces: no memory may
// hold that.
class Printer {
 public:
  // The title becomes the start of the text. A negative `wrap` turns into a huge unsigned number,
  // which no depth exceeds in practice, so lines are not wrapped.
  Printer(std::string title, Tensor const& t, Control const& c)
      : values_(t), wrap_(c.wrap), precision_(std::clamp(c.precision, 0, 99)), text_(std::move(title)) {
    // A first pass over the values finds the longest one, so that columns line up: with one
    // decimal, 3.5 and -12.5 take 3 and 5 characters, and the width becomes 7 with the gap.
    kernels::each_coords(values_.at.size, [&](coords at) {
      width_ = std::max(width_, std::snprintf(nullptr, 0, "%.*f", precision_, of(at)));
    });
    width_ += 2;
  }

  void print() {
    auto const [images, height, width, depth] = values_.at.size;
    // With a depth of 10 and a wrap of 4, lines hold 4, 4 and 2 values. As `wraps` implies that
    // wrap_ is not 0, the remainder below never divides by 0.
    bool const wraps = wrap_ != 0 && depth > wrap_;
    for (coords c{}; c[0] < images; ++c[0]) {
      say("\n[");
      for (c[1] = 0; c[1] < height; ++c[1]) {
        say("\n  [");
        for (c[2] = 0; c[2] < width; ++c[2]) {
          say(wraps ? "\n    [" : "\n    ");
          for (c[3] = 0; c[3] < depth; ++c[3]) {
            if (wraps && c[3] % wrap_ == 0) say("\n      ");
            add(of(c));
          }
          if (wraps) say("\n    ]");
        }
        say("\n  ]");
      }
      say("\n]");
    }
    say("\n\n");
    print_piece();
  }

 private:
  double of(coords c) const { return values_.codes->read_float(values_.at.at<void>(c)); }
  void print_piece() {
    std::fputs(text_.c_str(), stdout);
    text_.clear();
  }
  void say(char const* text) {
    // The size is tested before appending, so the text may pass the limit by one piece.
    constexpr size_t most = 1 << 20;
    if (text_.size() > most) print_piece();
    text_ += text;
  }
  void add(double x) {
    // May empty the text, so it has to come before `end` is taken.
    say("");
    size_t const end = text_.size();
    text_.resize(end + width_);
    // The terminating zero lands on the string's own terminator, so width_ characters are enough.
    std::snprintf(text_.data() + end, width_ + 1, "%*.*f", width_, precision_, x);
  }

  values const values_;
  uint32_t const wrap_;
  int const precision_;
  std::string text_;
  int width_ = 0;
};

int print(Tensor const& t, Control const& c) {
  if (c.mute > 0) return 0;
  coords const size = view_of(t).size;
  char title[160];
  std::snprintf(title, sizeof title, "tarsine/ops/src/pprint:47:printing #%d (rank=%zd %zdx%zdx%zdx%zd)\n",
                c.number, size_t(t.rank()), size_t(size[0]), size_t(size[1]), size_t(size[2]),
                size_t(size[3]));
  Printer(title, t, c).print();
  return 0;
}

}  // namespace

int pprint_impl(Tensor const& t) { return print(t, {0, 0, 0, 6}); }

int pprint_id_impl(Tensor const& t, cls::Int32 const& control) {
  Control c;
  return record(control, c) ? print(t, c) : status::error;
}

void pprint_ops() {
  op<pprint_impl>("PPrint", DEFAULT, no_fold);
  op<pprint_id_impl>("PPrint_id", DEFAULT, no_fold);
}
