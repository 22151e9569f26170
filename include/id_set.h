// The ids of the nodes that read a node.
#pragma once
#include <array>
#include <cstdint>
#include <iterator>
#include <memory>
#include <span>
#include <utility>
#include <vector>

// A set in ascending order. Nearly every node has one or two readers, which lie in the set itself. A constant
// may have thousands: they lie in short sorted runs, so that a change moves few of them, and each takes a
// quarter of the memory that it would in a tree. Every change ends all iterators.
class IdSet {
  using Run = std::vector<uint64_t>;  // never empty

 public:
  class iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = uint64_t;
    using difference_type = std::ptrdiff_t;
    using pointer = uint64_t const*;
    using reference = uint64_t const&;

    iterator() = default;  // the end of any set
    iterator(std::span<uint64_t const> ids, std::span<Run const> further) : ids_(ids), further_(further) {}

    reference operator*() const { return ids_.front(); }
    iterator& operator++();
    iterator operator++(int) { return std::exchange(*this, std::next(*this)); }
    bool operator==(iterator const& other) const { return position() == other.position(); }

   private:
    pointer position() const { return ids_.empty() ? nullptr : ids_.data(); }

    std::span<uint64_t const> ids_;  // what is left of a run
    std::span<Run const> further_;
  };

  iterator begin() const;
  iterator end() const { return {}; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

  void insert(uint64_t id);
  void erase(uint64_t id);

 private:
  std::vector<Run>::iterator run_for(uint64_t id);

  size_t size_ = 0;
  std::array<uint64_t, 2> few_{};
  std::unique_ptr<std::vector<Run>> runs_;  // all ids, from when they outgrow `few_` until none is left
};
