// Arithmetic of two operands on codes, in fixed point: whether an op can do without real numbers, and the
// factors that it then needs. They are worked out while a graph is prepared.
#pragma once
#include <vector>

#include "include/output_def.h"
#include "include/tensor_classes.h"

enum class Ewise : uint8_t { add = 1, sub, mul, maximum, minimum, div, weighted_sum };

// The kernels behind "addsub_op", "mul_op" and "minimax_op", as template arguments. Persisted, don't change.
enum class EwiseOper : uint8_t { sum = 1, product = 3, extreme = 4 };

// Whether the codes of these types and encodings suffice. Where they do not, the op runs in real numbers, and
// only in main memory.
bool runs_on_codes(Ewise, OutputDef const& out, OutputDef const& a, OutputDef const& b);

// ---- The constant that hands an op its factors

// Its words. Throws std::runtime_error where there are none; `runs_on_codes` tells beforehand.
std::vector<int32_t> elementwise_params(Ewise, OutputDef const& out, OutputDef const& a, OutputDef const& b);

// What they hold. Persisted, don't change.
namespace ewise {

struct Head {
  uint8_t type;
  EwiseOper oper;
  uint16_t broadcast;  // for other readers of stored graphs; here the tensors themselves tell
};
struct SumOfBytes {
  Head head;
  uint8_t subtracts, unused = 0;
  int16_t scale_a, scale_b, offset;
  uint16_t shift;
  uint8_t low_a, low_b, high_a, high_b;  // the scales once more, in 7 and 8 bits
  uint16_t unused_too = 0;
};
struct SumOfWords {
  Head head;
  uint8_t subtracts, unused = 0;
  uint16_t scale_a, scale_b, unused_too = 0;
  int32_t offset;
  uint16_t flip;
  int16_t shift;
};
struct SumOfSignedWords {
  Head head;
  uint16_t unused = 0;
  int16_t scale_a, scale_b;
  uint16_t subtracts;
  int16_t shift, unused_too = 0;
  int16_t pair_a[2], pair_b[2];
};
struct ProductOfBytes {
  Head head;
  uint16_t unused = 0;
  int16_t multiplier;
  uint8_t zero_a, zero_b;
  int16_t middle, centre, offset, shift;  // the middle of all products, and zero_a * zero_b less that
  uint16_t unused_too = 0;
};
struct ProductOfWords {
  Head head;
  uint32_t unused = 0;
  int32_t multiplier;
  uint16_t zero_a, zero_b;
  int32_t centre, offset;
};
struct ProductOfSignedWords {
  Head head;
  uint32_t unused = 0;
  int32_t multiplier, shift = 0;
};
struct ByteRequant {
  uint8_t mask, shift;
  int16_t zero, multiplier, offset;
};
struct ExtremeOfBytes {
  Head head;
  uint8_t is_minimum, unused = 0;
  ByteRequant a, b;
  uint8_t is_minimum_too, unused_too = 0;
};
struct WordRequant {
  int32_t multiplier, offset;
};
struct ExtremeOfWords {
  Head head;
  uint32_t is_minimum;
  WordRequant a, b;
  int16_t compare_a, compare_b;
  int32_t compare_offset;
};

}  // namespace ewise
