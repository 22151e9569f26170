// What rewrite rules are made of: functions of a match, and expressions that combine them. To write a rule,
// include/rule.h is all that one needs to read.
#pragma once
#include <concepts>
#include <new>
#include <utility>

#include "include/optimize.h"

namespace rules {

// The name of an operand, or of a split.
struct Tag : pelk::string_tag_t {
  Tag() = default;
  Tag(char const* text) : string_tag_t(map_str(text)) {}
  Tag(std::string const& text) : string_tag_t(map_str(text)) {}
};

using Context = constraint_lib::Constraint const&;  // the match that a rule looks at

// Memory for the rest of the process, aligned for anything: rules last that long. Only for the one thread
// that builds them.
void* lasting(size_t bytes);
size_t lasting_bytes();  // all that was handed out; a rule that is tried adds nothing to it

// A callable in two words, whatever it holds: copied freely, never destroyed.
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

// What an expression of type T accepts. A literal: any integer for an integer, any number for a float.
template <class T> constexpr bool is_integer = std::integral<T> && !std::same_as<T, bool>;
template <class V, class T>
concept Literal = std::same_as<V, T> ||(std::integral<V>&& is_integer<T>) ||
                  (std::is_arithmetic_v<V> && std::floating_point<T>);
// A function of the match: int32_t turns into uint32_t and bool into int32_t, never back.
template <class From, class To> constexpr bool turns_into = std::same_as<From, To>;
template <> inline constexpr bool turns_into<int32_t, uint32_t> = true;
template <> inline constexpr bool turns_into<bool, int32_t> = true;
template <class F, class T>
concept Value = turns_into<std::invoke_result_t<F, Context>, T>;

// A value that is worked out when a rule is tried: a literal, an expression of others, or any function of the
// match. Working it out allocates nothing.
template <class T> class Ex {
 public:
  template <Literal<T> V> Ex(V value) : f_(constant(T(value))) {}
  template <Value<T> F> Ex(F f) : f_(f) {}
  // An operand, by its tag.
  template <class S>
  requires(std::same_as<T, OpRef>&& std::convertible_to<S, Tag>) Ex(S const& tag)
      : f_([tag = Tag(tag)](Context c) { return c.lookup(tag); }) {}

  T operator()(Context c) const { return f_(c); }

  friend Ex operator+(Ex a, Ex b) { return arithmetic(a, plus, b); }
  friend Ex operator-(Ex a, Ex b) { return arithmetic(a, minus, b); }
  friend Ex operator*(Ex a, Ex b) { return arithmetic(a, times, b); }
  friend Ex operator/(Ex a, Ex b) { return arithmetic(a, by, b); }
  friend Ex operator%(Ex a, Ex b) { return arithmetic(a, modulo, b); }
  friend Ex<bool> operator==(Ex a, Ex b) { return comparison(a, equal, b); }
  friend Ex<bool> operator!=(Ex a, Ex b) { return comparison(a, unequal, b); }
  friend Ex<bool> operator<(Ex a, Ex b) { return comparison(a, less, b); }
  friend Ex<bool> operator>(Ex a, Ex b) { return comparison(b, less, a); }
  friend Ex<bool> operator<=(Ex a, Ex b) { return comparison(a, at_most, b); }
  friend Ex<bool> operator>=(Ex a, Ex b) { return comparison(b, at_most, a); }

 private:
  // Not inline: a table of rules compiles several times as fast.
  enum Arithmetic : char { plus, minus, times, by, modulo };
  enum Comparison : char { equal, unequal, less, at_most };
  static Ex arithmetic(Ex, Arithmetic, Ex);
  static Ex<bool> comparison(Ex, Comparison, Ex);
  static Function<T(Context)> constant(T);

  Function<T(Context)> f_;
};

// A pattern or a replacement.
struct Tree {
  enum class Kind : char {
    tag,      // a pattern binds it to an operand, a replacement reads that
    op,       // over further trees. Only a pattern gives it a tag, for the replacement to read
    function  // whatever else yields a node: for replacements
  };
  Kind kind;
  Tag tag;
  pelk::string_tag_t op;  // the full name
  bool more = false;      // than the operands; for patterns
  Function<OpRef(Replacement&, OpDef const&)> make;

  Tree(char const* t) : Tree(Tag(t)) {}
  Tree(Tag t) : kind(Kind::tag), tag(t) {}
  Tree(Ex<OpRef>);
  template <class F>
  requires std::is_invocable_r_v<OpRef, F, Replacement&, OpDef const&> Tree(F f)
      : kind(Kind::function), make(f) {}
  Tree(std::string_view name, std::vector<Tree> const& operands, bool more);

  std::span<Tree const> operands() const { return {operands_, n_operands_}; }

 private:
  Tree const* operands_ = nullptr;
  size_t n_operands_ = 0;
};
using Trees = std::vector<Tree>;

// Throws std::invalid_argument for an op that would be made without its further inputs.
void check_replacement(Tree const&);

// A tree in a replacement, checked.
struct Recipe : Tree {
  using Tree::Tree;
  Recipe(Tree const& t) : Tree(t) { check_replacement(t); }
  // The node that it stands for. `as` describes the output of every op that is made for it.
  OpRef build(Replacement&, OpDef const& as) const;
};

inline void append(Trees& all, Trees const& more) { all.insert(all.end(), more.begin(), more.end()); }
inline void append(Trees& all, Tree const& one) { all.push_back(one); }

// What a called function gets for one of its arguments: the node of a tag or tree, else the value.
template <class T> auto argument(T x) {
  if constexpr (std::convertible_to<T, Tree>)
    return [tree = Recipe(x)](Replacement& r, OpDef const& as) { return tree.build(r, as); };
  else if constexpr (std::invocable<T, Context>)
    return [x](Replacement& r, OpDef const&) { return x(r); };
  else
    return [x](Replacement&, OpDef const&) { return x; };
}
// ... and the node that its result stands for.
inline OpRef node_of(Replacement&, OpDef const&, OpRef x) { return x; }
inline OpRef node_of(Replacement& r, OpDef const& as, QuickShape const& s) { return r.gen_Shape(as, s); }

}  // namespace rules
