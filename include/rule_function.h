// Functions that rewrite rules are made of. Rules last as long as the process, and so do their functions.
#pragma once
#include <concepts>
#include <new>
#include <utility>

namespace rules {

void* lasting(size_t bytes);  // memory for the rest of the process, aligned for anything

// Two words, whatever it holds: copied freely, never destroyed.
template <class Signature> class Function;
template <class R, class... A> class Function<R(A...)> {
 public:
  Function() = default;
  template <class F>
  requires std::is_invocable_r_v<R, F const&, A...> Function(F f)
      : call_([](void const* f, A... a) -> R { return (*static_cast<F const*>(f))(a...); }),
        f_(new (lasting(sizeof f)) F(std::move(f))) {}
  R operator()(A... a) const { return call_(f_, a...); }
  explicit operator bool() const { return call_ != nullptr; }

 private:
  R (*call_)(void const*, A...) = nullptr;
  void const* f_ = nullptr;
};

}  // namespace rules
