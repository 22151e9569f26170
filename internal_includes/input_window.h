// For rules that let "*InputSlicePad" do the work of a "SlicePad_shape". They tag the graph input "Inp" and
// the shapes of the window "Before", "Start" and "Out".
#pragma once
#include "include/rule.h"

namespace rules {

// The operands by which an op finds a graph input, and the op that reads it whole.
inline Trees input_operands() { return list("insel", "orig", "eff"); }
inline Tree whole_input() { return LET("Inp", Op("*Input", input_operands())); }

inline Cond one_image_all_channels() {
  return DIM("Out", 0) == 1 && DIM("Before", 0) == 0 && DIM("Before", 3) == DIM("Start", 3) &&
         DIM("Out", 3) == DIM("Inp", 3);
}

// Not where the window begins beyond that edge: the difference wraps.
inline Cond reaches_the_right_edge() {
  return DIM("Out", 2) >= DIM("Inp", 2) + DIM("Before", 2) - DIM("Start", 2);
}

}  // namespace rules
