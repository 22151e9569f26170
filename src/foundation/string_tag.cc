/*
 * Interns texts in one table behind one lock, so that equal texts share one entry. map_str() adds
 * what is missing, map_str_checked() only looks, and make_opname() goes through map_str(). Entries
 * and their characters come from memory that is not given back.
 */
#include "include/string_tag.h"

#include <cstring>
#include <memory_resource>
#include <mutex>
#include <stdexcept>
#include <unordered_map>

#include "include/nn_sync.h"

namespace pelk {

constinit string_tag_t::entry const string_tag_t::empty_entry = {"", 0, 0};

namespace {

constexpr size_t longest_name = 4087;

struct Names {
  nn_mutex lock;
  std::pmr::monotonic_buffer_resource memory{1 << 16};
  std::unordered_map<std::string_view, string_tag_t::entry const*> entries;
};
// Never destroyed, so tags still work while other static objects are torn down.
Names& names() {
  static Names& all = *new Names;
  return all;
}

uint32_t opname_hash(std::string_view text) {
  uint32_t h = 0;
  for (unsigned char const c : text) h = h * 897 + c;
  // Wraps at 32 bits and keeps the low 16: "ab" gives 97 * 897 + 98 = 87107, which leaves 21571.
  return h & 0xFFFF;
}

}  // namespace

string_tag_t string_tag_t::map_str(std::string_view text) {
  if (text.empty()) return {};
  if (text.size() > longest_name) throw std::length_error("string too long");
  Names& all = names();
  std::lock_guard const held(all.lock);
  if (auto const known = all.entries.find(text); known != all.entries.end())
    return string_tag_t(known->second);

  char* const copy = static_cast<char*>(all.memory.allocate(text.size() + 1, 1));
  std::memcpy(copy, text.data(), text.size());
  copy[text.size()] = 0;
  entry const* const made = new (all.memory.allocate(sizeof(entry), alignof(entry)))
      entry{copy, uint32_t(text.size()), opname_hash(text)};
  // The key must view the copy, since the caller's text may be gone after the call.
  all.entries.emplace(string_tag_t(made).view(), made);
  return string_tag_t(made);
}

string_tag_t string_tag_t::map_str_checked(std::string_view text) {
  Names& all = names();
  std::lock_guard const held(all.lock);
  auto const known = all.entries.find(text);
  return known != all.entries.end() ? string_tag_t(known->second) : string_tag_t();
}

string_tag_t make_opname(std::string_view name, std::string_view package) {
  // "Add" in package "q" becomes "q::Add"; "$x" and "p::Add" stay as they are.
  if (name.starts_with('$') || name.find("::") != name.npos) return string_tag_t::map_str(name);
  return string_tag_t::map_str(std::string(package) + "::" + std::string(name));
}

std::string_view without_package(string_tag_t opname) {
  std::string_view const name = opname.view();
  size_t const at = name.find("::");
  return at == name.npos ? name : name.substr(at + 2);
}

}  // namespace pelk
