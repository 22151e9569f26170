// The remote-call framework: loads a module and hands it the calls of its clients.
//
// A call carries a method word and an array of slots: the input buffers, the output buffers, then the
// handles. Buffers are the caller's and stay valid during the call. Calls may come from several threads at
// once.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

union remote_arg {
  struct {
    void* address;
    size_t length;
  } buffer;
  uint64_t handle;
};

constexpr uint32_t remote_method(uint32_t method, uint32_t inputs, uint32_t outputs, uint32_t in_handles = 0,
                                 uint32_t out_handles = 0) {
  return method << 24 | inputs << 16 | outputs << 8 | in_handles << 4 | out_handles;
}

class remote_module {
 public:
  // Loads the library at `path` and finds the entry of `interface` by the address that the module exports
  // for it. Throws std::runtime_error where either is missing.
  remote_module(std::string const& path, std::string const& interface);
  ~remote_module();
  remote_module(remote_module const&) = delete;

  int invoke(uint64_t handle, uint32_t method_word, remote_arg* arguments) const;

 private:
  void* library_;
  int (*entry_)(uint32_t, uint32_t, uint32_t, remote_arg*);
};
