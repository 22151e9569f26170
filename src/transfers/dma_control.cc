/*
 * Turns ascending block places into the words that RecordReader::read_places takes apart, and lets
 * BlockTable view a tensor's own table.
 */
#include "src/transfers/dma_control.h"

namespace pelk {

void write_places(std::vector<uint32_t>& record, std::span<uint32_t const> places) {
  while (!places.empty()) {
    uint32_t n = 1;
    while (n < places.size() && places[n] == places[0] + n) ++n;
    // Places 4, 5, 6, 9 give 4 | several, 3, then 9 alone.
    if (n == 1)
      record.push_back(places[0]);
    else
      record.insert(record.end(), {places[0] | several, n});
    places = places.subspan(n);
  }
  record.push_back(end_of_places);
}

BlockTable::BlockTable(Tensor const& t) {
  auto const& stored = static_cast<LayoutTensor const&>(t);
  blocks = {stored.blocktab_ptr(), stored.blocktab_len()};
  block_bytes = stored.blocktab_blocksize_bytes();
}

}  // namespace pelk
