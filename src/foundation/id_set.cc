/*
 * Keeps a sorted set of ids without duplicates, first in a small inline array and, once that is
 * full, in a vector of sorted runs. Lookups pick a run and then search within it. No run is left
 * empty, so front() and back() can be read unchecked.
 */
#include "include/id_set.h"

#include <algorithm>

IdSet::iterator& IdSet::iterator::operator++() {
  ids_ = ids_.subspan(1);
  if (ids_.empty() && !further_.empty()) *this = {further_.front(), further_.subspan(1)};
  return *this;
}

IdSet::iterator IdSet::begin() const {
  if (runs_) return {runs_->front(), std::span(*runs_).subspan(1)};
  return {std::span(few_).first(size_), {}};
}

// The first that reaches the id, or the last one.
std::vector<IdSet::Run>::iterator IdSet::run_for(uint64_t id) {
  auto const last = runs_->end() - 1;
  if (last->front() <= id) return last;  // new ids are mostly the highest
  // An id between two runs goes to the later one: with {1, 5} and {9, 12}, 7 becomes the new front
  // of the second.
  return std::partition_point(runs_->begin(), last, [&](Run const& run) { return run.back() < id; });
}

void IdSet::insert(uint64_t id) {
  constexpr size_t longest_run = 128;
  if (!runs_) {
    if (std::ranges::count(std::span(few_).first(size_), id)) return;
    if (size_ < few_.size()) {
      few_[size_++] = id;
      std::ranges::sort(std::span(few_).first(size_));
      return;
    }
    runs_ = std::make_unique<std::vector<Run>>(1, Run(few_.begin(), few_.end()));
  }
  auto const run = run_for(id);
  auto const at = std::ranges::lower_bound(*run, id);
  if (at != run->end() && *at == id) return;
  run->insert(at, id);
  ++size_;
  if (run->size() < longest_run) return;
  Run lower_half(run->begin(), run->begin() + longest_run / 2);
  run->erase(run->begin(), run->begin() + longest_run / 2);
  // Goes in front of the upper half to keep the runs ascending; `run` is invalid afterwards.
  runs_->insert(run, std::move(lower_half));
}

void IdSet::erase(uint64_t id) {
  if (!runs_) {
    size_ = std::remove(few_.begin(), few_.begin() + size_, id) - few_.begin();
    return;
  }
  auto const run = run_for(id);
  auto const at = std::ranges::lower_bound(*run, id);
  if (at == run->end() || *at != id) return;
  run->erase(at);
  if (run->empty()) runs_->erase(run);
  if (--size_ == 0) runs_.reset();
}
