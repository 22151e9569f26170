// Names that are compared by identity: one for each text in the whole process.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace pelk {

class string_tag_t {
 public:
  struct entry {
    char const* text;
    uint32_t length, hash;  // the hash has 16 bits
  };

  string_tag_t() : entry_(&empty_entry) {}
  // The name of a text. Throws std::length_error("string too long") from 4088 bytes on.
  static string_tag_t map_str(std::string_view);
  // The same, but the empty name where the text has none yet.
  static string_tag_t map_str_checked(std::string_view);

  char const* c_str() const { return entry_->text; }
  std::string_view view() const { return {entry_->text, entry_->length}; }
  uint32_t hash() const { return entry_->hash; }
  bool empty() const { return entry_->length == 0; }
  entry const* identity() const { return entry_; }  // a fixed order within a process

  friend bool operator==(string_tag_t a, string_tag_t b) { return a.entry_ == b.entry_; }
  friend bool operator==(string_tag_t a, std::string_view b) { return a.view() == b; }
  friend bool operator<(string_tag_t a, string_tag_t b) { return a.entry_ < b.entry_; }

 private:
  explicit string_tag_t(entry const* e) : entry_(e) {}
  static entry const empty_entry;
  entry const* entry_;
};

// The full name of an op: "package::name", or the name itself where it has a package or begins with "$".
string_tag_t make_opname(std::string_view name, std::string_view package = "k");
std::string_view without_package(string_tag_t opname);

}  // namespace pelk
