// Boxes around what a network has found: those of its anchors with the best scores, as far as they don't
// overlap.
#include <cmath>
#include <numeric>

#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule.h"

using cls::Int32, cls::PlainFloat;

namespace {

struct Box {
  float x1, y1, x2, y2;
  float width() const { return x2 - x1; }
  float height() const { return y2 - y1; }
};

float overlap(Box const& a, Box const& b) {
  float const width = std::max(std::min(a.x2, b.x2) - std::max(a.x1, b.x1), 0.0f);
  float const height = std::max(std::min(a.y2, b.y2) - std::max(a.y1, b.y1), 0.0f);
  float const common = width * height;
  return common / (a.width() * a.height() + b.width() * b.height() - common);
}

// All boxes of one image. A box is worked out when it is asked for.
struct Candidates {
  float const *scores, *deltas, *anchors;
  uint32_t columns, per_cell;
  float row_step, column_step;  // of the anchors
  float height, width;          // of the image

  Box anchor(uint32_t n) const {
    float const* const a = anchors + 4 * (n % per_cell);
    float const x = float(n / per_cell % columns) * column_step, y = float(n / per_cell / columns) * row_step;
    return {a[0] + x, a[1] + y, a[2] + x, a[3] + y};
  }
  Box operator()(uint32_t n) const {
    Box const a = anchor(n);
    float const* const d = deltas + 4 * size_t(n);
    float const w = a.width() * std::exp(d[2]), h = a.height() * std::exp(d[3]);
    float const x = (a.x2 + a.x1) * 0.5f + a.width() * d[0], y = (a.y1 + a.y2) * 0.5f + a.height() * d[1];
    auto const inside = [](float at, float end) { return std::min(std::max(at, 0.0f), end); };
    return {inside(x - w * 0.5f, width), inside(y - h * 0.5f, height), inside(x + w * 0.5f, width),
            inside(y + h * 0.5f, height)};
  }
  // A total order, whatever the scores are: a NaN comes last.
  bool better(uint32_t a, uint32_t b) const {
    float const x = scores[a], y = scores[b];
    if (x > y || (x == x && y != y)) return true;
    if (x < y || (x != x && y == y)) return false;
    return a < b;
  }
};

// Keeps the best box, then the best of those that overlap it less than `threshold`, and so on, `most` in all.
std::span<uint32_t> proposal_nms(Candidates const& box, float threshold, size_t most,
                                 std::span<uint32_t> all) {
  size_t kept = 0;
  for (; kept < std::min(most, all.size()); ++kept) {
    Box const best = box(all[kept]);
    auto const suppressed = [&](uint32_t n) {
      Box const other = box(n);
      log_line("tarsine/include/bbox_utils:53:Roi 1 is %f  and Roi 2 is %f", double(other.x1),
               double(best.x1));
      return overlap(other, best) >= threshold;
    };
    auto const end = std::remove_if(all.begin() + kept + 1, all.end(), suppressed);
    all = all.first(end - all.begin());
  }
  return all.first(kept);
}

}  // namespace

// What a run needs: the operands, and room for the indices of all boxes of an image.
class Proposal {
 public:
  pelk::RunFn fill(PlainFloat& scores, PlainFloat& boxes, Int32& images, PlainFloat const& in_scores,
                   PlainFloat const& deltas, PlainFloat const& anchors, PlainFloat const& image_sizes,
                   PlainFloat const& row_step, PlainFloat const& column_step, Int32 const& pre_nms_limit,
                   Int32 const& post_nms_limit, PlainFloat const& iou_threshold, PlainFloat const& min_size) {
    outputs_ = {&scores, &boxes, &images};
    data_ = {&in_scores, &deltas, &anchors, &image_sizes};
    numbers_ = {&row_step, &column_step, &pre_nms_limit, &post_nms_limit, &iou_threshold, &min_size};
    auto const [n, height, width, per_cell] = view_of(in_scores).size;
    uint64_t const candidates = n == 0 ? 0 : uint64_t(height) * width * per_cell;
    uint64_t const sizes = n == 0 ? 0 : (n - 1) * uint64_t(image_sizes.dim(3)) + 2;
    fits_ = candidates <= UINT32_MAX && elements(deltas) >= 4 * candidates * n &&
            elements(anchors) >= 4 * per_cell && elements(image_sizes) >= sizes &&
            std::ranges::all_of(numbers_, [](Tensor const* t) { return elements(*t) > 0; });
    if (fits_) indices_.resize(candidates);
    return [](void const* p, Graph*) { return static_cast<Proposal const*>(p)->run(); };
  }

  int run() const {
    if (!fits_) return status::refused;
    kept_ = 0;
    for (Tensor* const t : outputs_) clear(*t);  // there may be fewer boxes than room for them
    auto const [n, height, width, per_cell] = view_of(*data_[0]).size;
    auto const numbers = [&](int i) { return static_cast<float const*>(data_[i]->raw_data()); };
    for (uint32_t b = 0; b < n; ++b) {
      size_t const first = b * indices_.size();
      float const* const size = numbers(3) + size_t(b) * data_[3]->dim(3);
      Candidates const all = {.scores = numbers(0) + first,
                              .deltas = numbers(1) + 4 * first,
                              .anchors = numbers(2),
                              .columns = width,
                              .per_cell = per_cell,
                              .row_step = value(*numbers_[0]),
                              .column_step = value(*numbers_[1]),
                              .height = size[0],
                              .width = size[1]};
      if (int const status = add_best(all, b)) return status;
    }
    return 0;
  }

 private:
  static uint64_t elements(Tensor const& t) { return t.total_storage_elements(); }

  int add_best(Candidates const& all, uint32_t image) const {
    std::iota(indices_.begin(), indices_.end(), 0);
    auto const degenerate = [&](uint32_t n) {
      Box const a = all.anchor(n);
      return a.x1 >= a.x2 || a.y1 >= a.y2;
    };
    if (std::ranges::any_of(indices_, degenerate)) return status::refused;

    std::span<uint32_t> best = indices_;
    if (int32_t const limit = whole(2); limit > 0) best = best.first(std::min<size_t>(best.size(), limit));
    std::partial_sort(indices_.begin(), indices_.begin() + best.size(), indices_.end(),
                      [&](uint32_t a, uint32_t b) { return all.better(a, b); });
    float const least = value(*numbers_[5]);
    auto const is_out = [&](uint32_t n) {
      Box const b = all(n);
      return !(b.width() > least && b.height() > least && b.x1 + b.width() * 0.5f < all.width &&
               b.y1 + b.height() * 0.5f < all.height);
    };
    best = best.first(std::remove_if(best.begin(), best.end(), is_out) - best.begin());
    int32_t const most = whole(3);
    best = proposal_nms(all, value(*numbers_[4]), most < 0 ? SIZE_MAX : size_t(most), best);

    size_t const end = kept_ + best.size();
    if (elements(*outputs_[0]) < end || elements(*outputs_[1]) < 4 * end || elements(*outputs_[2]) < end)
      return status::refused;
    for (uint32_t const n : best) {
      static_cast<float*>(outputs_[0]->raw_data())[kept_] = all.scores[n];
      static_cast<Box*>(outputs_[1]->raw_data())[kept_] = all(n);
      static_cast<int32_t*>(outputs_[2]->raw_data())[kept_++] = int32_t(image);
    }
    return 0;
  }
  int32_t whole(int i) const { return whole_value(*numbers_[i]); }

  std::array<Tensor*, 3> outputs_;
  std::array<Tensor const*, 4> data_;
  std::array<Tensor const*, 6> numbers_;
  bool fits_ = false;
  mutable std::vector<uint32_t> indices_;
  mutable size_t kept_ = 0;
};

int generateProposals(PlainFloat& scores, PlainFloat& boxes, Int32& images, PlainFloat const& in_scores,
                      PlainFloat const& deltas, PlainFloat const& anchors, PlainFloat const& image_sizes,
                      PlainFloat const& row_step, PlainFloat const& column_step, Int32 const& pre_nms_limit,
                      Int32 const& post_nms_limit, PlainFloat const& iou_threshold,
                      PlainFloat const& min_size) {
  Proposal p;
  p.fill(scores, boxes, images, in_scores, deltas, anchors, image_sizes, row_step, column_step, pre_nms_limit,
         post_nms_limit, iou_threshold, min_size);
  return p.run();
}

void proposal_ops() { compiled<generateProposals, Proposal>("Proposal"); }

namespace rules {

void proposal_rules() {
  Trees const data = list("scores", "deltas", "anchors", "image_sizes"),
              limits = list("pre_nms", "post_nms", "iou");
  auto const step = [](int i) { return gen_ConstArr_f32(CONST_FLOAT("steps", i), 1); };
  rule(1000, Op("TKA_GenerateProposals", data, "steps", "min_size", limits), ALWAYS,
       Op("Proposal", data, step(0), step(1), limits, "min_size"));
}

}  // namespace rules
