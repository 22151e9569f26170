// What is entered into the tables of the process while the library is loaded, in this order.
#include "include/op.h"
#include "include/op_units.h"
#include "include/tensor_info.h"
#include "src/transfers/background_ops.h"
#include "src/transfers/spill_fill_ops.h"

[[maybe_unused]] static bool const loaded = [] {
  pelk::register_tensor_classes();
  pelk::register_dummy_ops();
  pelk::register_spill_fill_ops();
  pelk::register_dma_ops();
  pelk::register_spawn_ops();
  for (OpUnit const& unit : op_units)
    if (unit.ops) unit.ops();
  return true;
}();
