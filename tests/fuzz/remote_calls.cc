// Remote calls, whose buffers are as long as they like. An input is the method word, then for each buffer its
// length and, if it goes in, its bytes. A network has been handed over before; graph ids count from its id.
#include "include/graph_registry.h"
#include "tests/fuzz/targets.h"

extern "C" int kavro_vul_v2_domains_skel_handle_invoke(uint32_t, uint32_t, uint32_t, remote_arg*);

namespace fuzz {
namespace {

Bytes const& network() {
  static Bytes const smallest = stored_networks.seeds().front();
  return smallest;
}
constexpr uint32_t image_bytes = 3 * 5 * 7 * sizeof(float);

Bytes written(RemoteCall const& call) {
  Bytes all;
  auto const add = [&](Bytes const& more) { all.insert(all.end(), more.begin(), more.end()); };
  auto const add_word = [&](uint32_t x) { add(bytes_of(std::vector{x})); };
  add_word(remote_method(call.method, call.in.size(), call.out.size(), call.in_handles.size(),
                         call.out_handles.size()));
  for (Bytes const& b : call.in) {
    add_word(b.size());
    add(b);
  }
  for (Bytes const& b : call.out) add_word(b.size());
  return all;
}

std::vector<Bytes> sound_calls() {
  RemoteCall open(domains::open, domains::OpenIn{4}, std::vector{'u', 'r', 'i', '\0'}), close(domains::close);
  open.out_handles = close.in_handles = {0};
  RemoteCall deserialize(domains::deserialize,
                         domains::DeserializeIn{1, uint32_t(network().size()), 1, {4, 8, 2}}, network());
  deserialize.out = {Bytes(sizeof(domains::DeserializeOut))};
  return {written(open), written(close), written(deserialize),
          written(RemoteClient::execute({0, 1, 0, 1}, {Bytes(image_bytes)}, {image_bytes})),
          written(RemoteCall(domains::teardown, domains::TeardownIn{0, 1, 1, 1}))};
}

bool take_call(Input input) {
  Choices c(input);
  uint32_t const word = c.number(), method = word >> 24 & 31;
  uint32_t const inputs = word >> 16 & 255, outputs = word >> 8 & 255,
                 handles = (word >> 4 & 15) + (word & 15);
  std::vector<Bytes> buffers;
  for (uint32_t i = 0; i < inputs; ++i) {
    Input const data = c.take(c.number());
    buffers.emplace_back(data.begin(), data.end());
  }
  for (uint32_t i = 0; i < outputs; ++i) buffers.emplace_back(uint16_t(c.number()));

  uint32_t const id = graph_registry_deserialize(network().data(), network().size(), 1);
  if ((method == domains::execute || method == domains::teardown) && inputs > 0 && buffers[0].size() >= 4) {
    uint32_t const named = id + record_of<uint32_t>(buffers[0]);
    std::memcpy(buffers[0].data(), &named, 4);
  }
  std::vector<remote_arg> slots(buffers.size() + handles);
  for (size_t i = 0; i < buffers.size(); ++i) slots[i].buffer = {buffers[i].data(), buffers[i].size()};
  bool const sound = kavro_vul_v2_domains_skel_handle_invoke(0, 0, word, slots.data()) == 0;

  if (sound && method == domains::deserialize) {
    auto const made = record_of<domains::DeserializeOut>(buffers[inputs]);
    kavro_vul_v2_domains_teardown({made.id, record_of<uint32_t>(buffers[0]), made.power_id, 0});
  }
  graph_registry_remove(id);
  return sound;
}

}  // namespace

Target const remote_calls = {"remote_calls", sound_calls, take_call};

}  // namespace fuzz
