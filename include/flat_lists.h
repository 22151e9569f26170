// Many short lists in one piece of memory.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

template <class T> class FlatLists {
 public:
  void add(T element) { all_.push_back(element); }              // to the list at hand
  void end_list() { first_.push_back(uint32_t(all_.size())); }  // the next element begins another one
  void add_list(std::span<T const> list) {
    all_.insert(all_.end(), list.begin(), list.end());
    end_list();
  }

  size_t size() const { return first_.size() - 1; }
  std::span<T const> operator[](size_t i) const {
    return {all_.data() + first_[i], all_.data() + first_[i + 1]};
  }
  // The elements of all lists have numbers: those of list i count from here.
  uint32_t first(size_t i) const { return first_[i]; }
  std::vector<T> const& all() const { return all_; }

 private:
  std::vector<T> all_;
  std::vector<uint32_t> first_ = {0};  // of each list, and the end
};
