// Boxes around what a network has found: those of its anchors with the best scores, as far as they don't
// overlap.
#include <cmath>
#include <numeric>

#include "include/log.h"
#include "include/nndebug.h"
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

struct Found {
  Box box;
  float score;
};

// Moves those to the front that overlap no better one by `threshold` or more, the best first; `most` at most.
// Returns how many.
size_t proposal_nms(std::span<Found> all, float threshold, size_t most) {
  bool const prints = nndebug_is_on;
  size_t kept = 0;
  for (Found const& other : all) {
    if (kept == most) break;
    auto const suppresses = [&](Found const& best) {
      if (prints)
        log_line("tarsine/include/bbox_utils:53:Roi 1 is %f  and Roi 2 is %f", double(other.box.x1),
                 double(best.box.x1));
      return overlap(other.box, best.box) >= threshold;
    };
    if (std::ranges::none_of(all.first(kept), suppresses)) all[kept++] = other;
  }
  return kept;
}

// How many boxes an image may get, and which.
struct Limits {
  int32_t before, after;  // boxes that are looked at, if any, and kept, if not negative
  float overlap, least;   // of two boxes; width and height
};

uint64_t elements(Tensor const& t) { return t.total_storage_elements(); }

// The results of all images, one behind the other.
struct Results {
  PlainFloat &scores, &boxes;
  Int32& images;
  size_t count = 0;

  void clear() const {
    ::clear(scores);
    ::clear(boxes);
    ::clear(images);
  }
  bool have_room_for(size_t more) const {
    size_t const all = count + more;
    return elements(scores) >= all && elements(boxes) >= 4 * all && elements(images) >= all;
  }
  void add(Found const& x, uint32_t image) {
    static_cast<float*>(scores.raw_data())[count] = x.score;
    static_cast<Box*>(boxes.raw_data())[count] = x.box;
    static_cast<int32_t*>(images.raw_data())[count++] = int32_t(image);
  }
};

// Later runs find their room here. That of very many candidates is given back: nobody else could have it.
struct Room {
  std::vector<uint32_t> indices;
  std::vector<Found> found;
};
struct RoomForOthers {
  static constexpr size_t most_kept = 1 << 20;  // candidates
  Room& room;
  explicit RoomForOthers(Room& r) : room(r) {}
  ~RoomForOthers() {
    if (room.indices.capacity() > most_kept) room = {};
  }
};

// Of the first n candidates, which are all that there are.
int add_best(Results& results, Candidates const& all, size_t n, uint32_t image, Limits const& limits) {
  static thread_local Room room;
  RoomForOthers const given_back(room);
  auto& [indices, found] = room;
  indices.resize(n);
  std::iota(indices.begin(), indices.end(), 0);
  auto const degenerate = [&](uint32_t i) {
    Box const a = all.anchor(i);
    return a.x1 >= a.x2 || a.y1 >= a.y2;
  };
  if (std::ranges::any_of(indices, degenerate)) return status::refused;

  if (limits.before > 0) n = std::min<size_t>(n, limits.before);
  std::span const best = std::span(indices).first(n);
  std::partial_sort(indices.begin(), indices.begin() + best.size(), indices.end(),
                    [&](uint32_t a, uint32_t b) { return all.better(a, b); });
  found.clear();
  found.reserve(n);
  for (uint32_t const i : best) {
    Box const b = all(i);
    if (b.width() > limits.least && b.height() > limits.least && b.x1 + b.width() * 0.5f < all.width &&
        b.y1 + b.height() * 0.5f < all.height)
      found.push_back({b, all.scores[i]});
  }
  size_t const most = limits.after < 0 ? SIZE_MAX : size_t(limits.after);
  size_t const kept = proposal_nms(found, limits.overlap, most);

  if (!results.have_room_for(kept)) return status::refused;
  for (Found const& x : std::span(found).first(kept)) results.add(x, image);
  return 0;
}

}  // namespace

int generateProposals(PlainFloat& scores, PlainFloat& boxes, Int32& images, PlainFloat const& in_scores,
                      PlainFloat const& deltas, PlainFloat const& anchors, PlainFloat const& image_sizes,
                      PlainFloat const& row_step, PlainFloat const& column_step, Int32 const& pre_nms_limit,
                      Int32 const& post_nms_limit, PlainFloat const& iou_threshold,
                      PlainFloat const& min_size) {
  auto const [n, height, width, per_cell] = view_of(in_scores).size;
  uint64_t const candidates = n == 0 ? 0 : uint64_t(height) * width * per_cell;
  uint64_t const sizes = n == 0 ? 0 : (n - 1) * uint64_t(image_sizes.dim(3)) + 2;
  bool fits = candidates <= UINT32_MAX && elements(deltas) >= 4 * candidates * n &&
              elements(anchors) >= 4 * per_cell && elements(image_sizes) >= sizes;
  for (Tensor const* const number : std::initializer_list<Tensor const*>{
           &row_step, &column_step, &pre_nms_limit, &post_nms_limit, &iou_threshold, &min_size})
    fits &= elements(*number) > 0;
  if (!fits) return status::refused;

  Limits const limits = {whole_value(pre_nms_limit), whole_value(post_nms_limit), value(iou_threshold),
                         value(min_size)};
  Results results = {scores, boxes, images};
  results.clear();  // there may be fewer boxes than room for them
  auto const numbers = [](Tensor const& t) { return static_cast<float const*>(t.raw_data()); };
  for (uint32_t image = 0; image < n; ++image) {
    size_t const first = image * candidates;
    float const* const size = numbers(image_sizes) + size_t(image) * image_sizes.dim(3);
    Candidates const all = {.scores = numbers(in_scores) + first,
                            .deltas = numbers(deltas) + 4 * first,
                            .anchors = numbers(anchors),
                            .columns = width,
                            .per_cell = per_cell,
                            .row_step = value(row_step),
                            .column_step = value(column_step),
                            .height = size[0],
                            .width = size[1]};
    if (int const s = add_best(results, all, candidates, image, limits)) return s;
  }
  return 0;
}

void proposal_ops() { op<generateProposals>("Proposal"); }

namespace rules {

void proposal_rules() {
  Trees const data = list("scores", "deltas", "anchors", "image_sizes"),
              limits = list("pre_nms", "post_nms", "iou");
  auto const step = [](int i) { return gen_ConstArr_f32(CONST_FLOAT("steps", i), 1); };
  rule(1000, Op("TKA_GenerateProposals", data, "steps", "min_size", limits), ALWAYS,
       Op("Proposal", data, step(0), step(1), limits, "min_size"));
}

}  // namespace rules
