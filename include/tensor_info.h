// Tensor classes by number, for code that does not know them as types: op packages name their outputs so.
#pragma once
#include "include/tensor_classes.h"

namespace pelk {

struct TensorInfo {
  std::type_info const* type;
  TensorKind const* kind;
  tensor_deserializer on_request;  // of classes that are read from stored graphs only once somebody asked
};

// Persisted, don't change: the numbers.
struct TensorInfoMap {
  std::span<TensorInfo const> all;
  TensorInfo const& at(int code) const;  // throws std::out_of_range
};
TensorInfoMap get_tensor_info_map();

// Stored graphs may hold tensors of all classes that ops make. Called once, while the library is loaded.
void register_tensor_classes();

// From now on stored graphs may hold tensors of these classes too. Not while another thread reads a graph.
// Returns 0; throws std::out_of_range at a number that names no class.
[[gnu::visibility("default")]] int tensor_deserializer_register_ext(uint32_t n, uint8_t const* codes);

}  // namespace pelk
