// The memory of a graph: objects are placed one behind the other and destroyed together, newest first.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

class Graph;

namespace pelk {

class Crate {
 public:
  Crate();
  Crate(Crate const&) = delete;
  ~Crate();

  // A new object. Where its constructor throws, nothing stays behind.
  template <class T, class... A> T* emplace(A&&... arguments) {
    recposn const at = add_record_slot(sizeof(T), alignof(T));
    try {
      T* const object = new (at.record) T(std::forward<A>(arguments)...);
      if constexpr (std::is_trivially_destructible_v<T>)
        ++objects_;
      else
        install_dtor(at, [](void* p) { static_cast<T*>(p)->~T(); });
      return object;
    } catch (...) {
      recover_ctor_throw(at);
      throw;
    }
  }
  // n zeroed bytes without a destructor.
  void* bytes(size_t n, size_t alignment);

  // Destroys one object. Throws std::runtime_error("bad Crate::erase") where p is none.
  void erase(void* p);
  // Destroys all objects and keeps the memory for the next ones.
  void clear();

  size_t objects() const { return objects_; }
  // The pieces of memory in use, the newest last.
  std::vector<std::span<std::byte const>> chunks() const;
  size_t chunk_count() const { return chunks_.size(); }

 private:
  struct entry {
    uint32_t offset;
    void (*destroy)(void*);
  };
  struct chunk;
  struct recposn {
    chunk* in;
    void* record;
    uint32_t index;
  };
  recposn add_record_slot(size_t size, size_t alignment);
  void install_dtor(recposn const&, void (*)(void*));
  void recover_ctor_throw(recposn const&);

  std::vector<std::unique_ptr<chunk>> chunks_, free_;
  bool clearing_ = false;
  size_t objects_ = 0;
};

Crate& graph_crate(Graph&);

// An array of fixed length in a graph's crate, or on the heap where there is no graph.
template <class T> class cratevec {
 public:
  cratevec() = default;
  cratevec(Graph* g, size_t n) { init(g, n); }
  cratevec(Graph* g, std::span<T const> from) {
    init(g, from.size());
    std::copy(from.begin(), from.end(), begin());
  }
  cratevec(cratevec const&) = delete;
  ~cratevec() {
    if (owned_) delete[] data_;
  }

  void init(Graph* g, size_t n) {  // once; zeros
    if (n == 0) return;
    owned_ = g == nullptr;
    data_ = g ? static_cast<T*>(graph_crate(*g).bytes(n * sizeof(T), alignof(T))) : new T[n]();
    size_ = n;
  }
  T* begin() const { return data_; }
  T* end() const { return data_ + size_; }
  T* data() const { return data_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T& operator[](size_t i) const { return data_[i]; }
  T& at(size_t i) const { return i < size_ ? data_[i] : throw std::range_error("cratevec"); }

 private:
  T* data_ = nullptr;
  size_t size_ = 0;
  bool owned_ = false;
};

// The deleter of what may live in a crate: then it is disabled, and the crate destroys the object.
template <class T> class DeleterWithDisable {
 public:
  DeleterWithDisable(bool disabled = false) : disabled_(disabled) {}
  template <class Derived> DeleterWithDisable(std::default_delete<Derived>) {}
  void operator()(T* p) const {
    if (!disabled_) delete p;
  }
  bool delete_disabled() const { return disabled_; }

 private:
  bool disabled_ = false;
};

}  // namespace pelk
