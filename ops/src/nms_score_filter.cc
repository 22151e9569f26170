// The scores of at least a threshold, row by row. In main memory the choice is left to whoever reads them.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/flat_operands.h"

using cls::Int32, cls::PlainFloat, cls::QuantUint8;
using kernels::saturate;

namespace {

// The passing scores of a row, each with its place: (place << 8) | score. Returns how many there are; the
// other entries are 0.
int32_t pick(int32_t* entries, uint8_t const* scores, uint32_t n, uint8_t least) {
  int32_t* next = entries;
  for (uint32_t i = 0; i < n; ++i) {
    *next = int32_t(i << 8 | scores[i]);  // there is room for all, so this needs no branch
    next += scores[i] >= least;
  }
  std::fill(next, entries + n, 0);
  return int32_t(next - entries);
}

}  // namespace

// `unfiltered` tells whether the entries are all scores, and nothing was counted.
template <class Entries, class Scores>
int score_filter_impl(Entries& entries, Int32& counts, Int32& unfiltered, QuantUint8& code,
                      Scores const& scores, PlainFloat const& threshold) {
  values const all = scores, to = entries, n = counts;
  auto const [_, height, width, depth] = all.at.size;
  coords const one = {1, 1, 1, 1};
  coords const image = {1, height, width, depth};
  bool const fits = contains(all, {}, image) && contains(to, {}, image) &&
                    contains(n, {}, {1, 1, height, width}) && contains(unfiltered, {}, one) &&
                    contains(code, {}, one) && contains(threshold, {}, one);
  if (!fits) return status::error;
  float const least = value(threshold);
  if (!(least >= 0)) {
    log_line("tarsine/ops/src/nms_score_filter:36:Score threshold must be >=0");
    return status::error;
  }
  float const wanted = float(scores.interface_offset()) + std::round(least / scores.interface_scale());
  int32_t const passing = std::clamp(kernels::to_int(std::trunc(wanted)), 0, 255);
  *view_of(code).template at<uint8_t>({}) = saturate<uint8_t>(
      kernels::to_int(float(passing) * code.interface_scale_recip() + float(code.interface_offset())));

  constexpr bool in_vtcm = std::is_same_v<Scores, cls::QuantUint8_TCM>;
  *view_of(unfiltered).template at<int32_t>({}) = !in_vtcm;
  for (uint32_t h = 0; h < height; ++h)
    for (uint32_t w = 0; w < width; ++w) {
      auto const* const row = all.at.at<uint8_t const>({0, h, w, 0});
      auto* const result = to.at.at<int32_t>({0, h, w, 0});
      std::fill_n(result + depth, to.at.size[3] - depth, 0);
      if (!in_vtcm) {
        std::copy_n(row, depth, result);
        *n.at.at<int32_t>({0, 0, h, w}) = 0;
        continue;
      }
      *n.at.at<int32_t>({0, 0, h, w}) = pick(result, row, depth, uint8_t(std::max(passing, 1)));
    }
  return 0;
}

void nms_score_filter_ops() {
  using namespace cls;
  op<score_filter_impl<QuantInt32, QuantUint8>>("ScoreFilter", DEFAULT, uses_zel);
  op<score_filter_impl<QuantInt32_TCM, QuantUint8_TCM>>("ScoreFilter", DEFAULT, uses_zel);
}

namespace rules {

void nms_score_filter_rules() {
  Tree const filter = Op("ScoreFilter", "Scores", "Threshold");
  reads_flat(2006, filter, {"Scores"});
  rule(4020, Op("ScoreFilter", Op(flats.out_of, "Scores"), "Threshold"),
       fits_vtcm({{"Scores", flats}, {"Scores", flats, {}, QInt32}}), filter);
}

}  // namespace rules
