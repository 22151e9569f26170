// What an op, a graph or a step of its preparation returns.
#pragma once
#include <cstdint>

// 0 is success, and only the low byte tells. Clients see the numbers: don't change them.
using GraphStatus = int;
constexpr uint8_t code_of(GraphStatus s) { return uint8_t(s); }  // to be compared with those below
constexpr bool failed(GraphStatus s) { return code_of(s) != 0; }
namespace status {
inline constexpr GraphStatus refused = -1;          // by an op; its code is that of `error`
inline constexpr GraphStatus bad_shapes = 2;        // of operands that don't fit each other
inline constexpr GraphStatus not_before_a_run = 5;  // this op can't be folded: it writes to fast memory, say
inline constexpr GraphStatus buffer_too_small = 6;  // of a client
inline constexpr GraphStatus bad_description = 7;   // of a node's name, output or constant
inline constexpr GraphStatus wrong_state = 8;       // the graph is not under construction, or not prepared
inline constexpr GraphStatus bad_id = 9;            // 0, taken already, or of no possible input
inline constexpr GraphStatus cannot_adapt = 10;     // a node does not have what a fixup call changes
inline constexpr GraphStatus no_vtcm_address = 11;  // fast memory was granted, but none came
inline constexpr GraphStatus no_implementation = 12;  // of some node, for its operands; or it refused them
inline constexpr GraphStatus bad_schedule = 12;       // found, and not to be tolerated
inline constexpr GraphStatus op_too_large = 13;       // for the fast memory, even alone
inline constexpr GraphStatus out_of_vtcm = 14;        // another attempt with another order may succeed
inline constexpr GraphStatus no_order = 15;           // an input is missing, or nodes read each other
inline constexpr GraphStatus unknown_package = 16;    // in the name of an op
inline constexpr GraphStatus rewriting_failed = 17;
inline constexpr GraphStatus folding_failed = 18;  // or making one of equal nodes
inline constexpr GraphStatus spilling_failed = 19;
inline constexpr GraphStatus planning_failed = 20;  // of the fast memory
inline constexpr GraphStatus nothing_to_run = 21;
inline constexpr GraphStatus no_vtcm = 24;  // another user holds the fast memory
inline constexpr GraphStatus no_matrix_unit = 25;
inline constexpr GraphStatus no_power = 26;
inline constexpr GraphStatus unreadable = 95;      // a stored graph with bad records
inline constexpr GraphStatus vtcm_too_small = 97;  // on this machine, for a stored graph
inline constexpr GraphStatus too_late = 98;        // for a further constant
inline constexpr GraphStatus exception = 99;       // one was caught; the graph may be broken
inline constexpr GraphStatus nothing_to_do = 100;  // no failure: the node needs no op, or cannot be folded
inline constexpr GraphStatus wants_yield = 101;    // a running op lets others have the fast memory first
inline constexpr GraphStatus error = 255;          // anything else
}  // namespace status
