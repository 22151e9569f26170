// Where remote calls arrive: unpacks their buffers, calls the method and packs its results. Nothing that the
// buffers say is believed before it is compared with their lengths.
#include <cstring>
#include <vector>

#include "include/kavro_domains.h"
#include "include/tarsine_nn_graph.h"

#pragma GCC visibility push(default)
extern "C" {

// By which the framework finds the entry.
extern char const kavro_vul_v2_domains_skel_handle_invoke_uri[] =
    "file:///libkavro_vul_v2_skel.so?kavro_vul_v2_domains_skel_handle_invoke&_modver=1.0";
extern uint32_t const kavro_vul_v2_domains_skel_handle_invoke_mide_version = 10043;

// What the methods and their parameters are called; the fields of a structure follow it.
extern char const kavro_vul_v2_domains_skel_handle_invoke_names[] =
    "execute id inputs batches height width depth data data_valid_len dtype"
    " outputs batches height width depth data data_valid_len dtype network_id power_id vote_mode"
    " vote_option placeVote releaseVote power_corners targetCorner maxCorner minCorner priority\n"
    "deserialize id network_id buf power_id vote_mode power_corners targetCorner maxCorner minCorner\n"
    "teardown id network_id power_id vote_mode\n"
    "open uri h\n"
    "close h\n";
}
#pragma GCC visibility pop

namespace {

using namespace domains;

// The slots of a call, by their kind.
struct Call {
  uint32_t inputs, outputs, in_handles, out_handles;
  remote_arg* slots;

  Call(uint32_t word, remote_arg* arguments)
      : inputs(word >> 16 & 255),
        outputs(word >> 8 & 255),
        in_handles(word >> 4 & 15),
        out_handles(word & 15),
        slots(arguments) {}
  bool has(uint32_t in, uint32_t out, uint32_t in_handle = 0, uint32_t out_handle = 0) const {
    return inputs == in && outputs == out && in_handles == in_handle && out_handles == out_handle;
  }
  std::span<std::byte> in(uint32_t i) const { return buffer(i); }
  std::span<std::byte> out(uint32_t i) const { return buffer(inputs + i); }
  uint64_t& handle(uint32_t i) const { return slots[inputs + outputs + i].handle; }

 private:
  std::span<std::byte> buffer(uint32_t i) const {
    return {static_cast<std::byte*>(slots[i].buffer.address), slots[i].buffer.length};
  }
};

// Record i of a buffer, which need not be aligned; false where it ends before.
template <class T> bool read(std::span<std::byte const> from, T& to, size_t i = 0) {
  if (from.size() / sizeof(T) <= i) return false;
  std::memcpy(&to, from.data() + i * sizeof(T), sizeof(T));
  return true;
}
// The same where there is room for it, which has to be known before the method is called.
template <class T> void write(std::span<std::byte> to, T const& from, size_t i = 0) {
  std::memcpy(to.data() + i * sizeof(T), &from, sizeof(T));
}

int call_open(Call const& call) {
  OpenIn in;
  if (!call.has(2, 0, 0, 1) || !read(call.in(0), in)) return bad_argument;
  std::span<std::byte const> const uri = call.in(1);
  if (in.uri_length == 0 || in.uri_length > uri.size() || uri[in.uri_length - 1] != std::byte(0))
    return bad_argument;
  uint64_t handle = 0;
  if (int const result = kavro_vul_v2_domains_open(reinterpret_cast<char const*>(uri.data()), &handle))
    return result;
  call.handle(0) = handle;
  return 0;
}

int call_close(Call const& call) {
  return call.has(0, 0, 1) ? kavro_vul_v2_domains_close(call.handle(0)) : bad_argument;
}

int call_deserialize(Call const& call) {
  DeserializeIn in;
  if (!call.has(2, 1) || !read(call.in(0), in) || call.out(0).size() < sizeof(DeserializeOut))
    return bad_argument;
  if (in.bytes > call.in(1).size()) return bad_argument;
  DeserializeOut out;
  if (int const result = kavro_vul_v2_domains_deserialize(in, call.in(1).first(in.bytes), &out))
    return result;
  write(call.out(0), out);
  return 0;
}

// The graph works on the buffers where they are.
int call_execute(Call const& call) {
  ExecuteIn in;
  if (call.inputs < 1 || call.in_handles || call.out_handles || !read(call.in(0), in)) return bad_argument;
  if (uint64_t(in.n_in) + 3 > call.inputs || uint64_t(in.n_out) + 1 > call.outputs) return bad_argument;

  std::vector<tarsine_nn_tensordef> inputs(in.n_in), outputs(in.n_out);
  for (uint32_t i = 0; i < in.n_in; ++i) {
    InputRecord r;
    std::span<std::byte> const data = call.in(2 + i);
    if (!read(call.in(1), r, i) || r.data_len > data.size()) return bad_argument;
    inputs[i] = {r.batches, r.height, r.width, r.depth, data.data(), r.data_len, r.data_valid_len, r.dtype};
  }
  for (uint32_t i = 0; i < in.n_out; ++i) {
    uint32_t capacity;
    std::span<std::byte> const data = call.out(1 + i);
    if (!read(call.in(in.n_in + 2), capacity, i) || capacity > data.size()) return bad_argument;
    outputs[i].data = data.data();
    outputs[i].data_len = capacity;
  }
  if (call.out(0).size() / sizeof(OutputRecord) < in.n_out) return bad_argument;

  if (int const result = kavro_vul_v2_domains_execute(in, inputs, outputs)) return result;
  for (uint32_t i = 0; i < in.n_out; ++i) {
    auto const& o = outputs[i];
    write(call.out(0), OutputRecord{o.batches, o.height, o.width, o.depth, o.data_valid_len, o.dtype}, i);
  }
  return 0;
}

int call_teardown(Call const& call) {
  TeardownIn in;
  return call.has(1, 0) && read(call.in(0), in) ? kavro_vul_v2_domains_teardown(in) : bad_argument;
}

}  // namespace

int kavro_vul_v2_domains_skel_handle_invoke(uint32_t, uint32_t, uint32_t method_word, remote_arg* arguments) {
  constexpr int (*methods[])(Call const&) = {call_open, call_close, call_deserialize, call_execute,
                                             call_teardown};
  uint32_t const method = method_word >> 24 & 31;
  if (method >= std::size(methods)) return no_such_method;
  try {
    return methods[method](Call(method_word, arguments));
  } catch (...) { return -1; }
}
