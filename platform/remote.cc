#include "platform/remote.h"

#include <dlfcn.h>

#include <stdexcept>

remote_module::remote_module(std::string const& path, std::string const& interface)
    : library_(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL)) {
  if (!library_) throw std::runtime_error(dlerror());

  // The address reads "file:///library.so?entry&_modver=1.0".
  auto const address =
      static_cast<char const*>(dlsym(library_, (interface + "_skel_handle_invoke_uri").c_str()));
  std::string entry = address ? address : "";
  entry.erase(0, entry.find('?') + 1);
  entry.erase(std::min(entry.find('&'), entry.size()));
  entry_ = reinterpret_cast<decltype(entry_)>(dlsym(library_, entry.c_str()));
  if (!entry_) {
    dlclose(library_);
    throw std::runtime_error(path + " has no interface " + interface);
  }
}

remote_module::~remote_module() { dlclose(library_); }

int remote_module::invoke(uint64_t handle, uint32_t method_word, remote_arg* arguments) const {
  return entry_(uint32_t(handle), uint32_t(handle >> 32), method_word, arguments);
}
