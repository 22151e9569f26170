// The remote interface, as a client calls it. A call is a method with its buffers:
//
//   RemoteClient const client("libkavro_vul_v2_skel.so");
//   RemoteNetwork const network = client.deserialize(1, prepared);
//   RemoteCall run = RemoteClient::execute(network, {image}, {result_size});
//   if (run.on(client.library) == 0) use(run.out[1]);
//   client.teardown(network);
#pragma once
#include <cstring>
#include <string>
#include <vector>

#include "include/kavro_domains.h"

using Bytes = std::vector<std::byte>;

template <class T> Bytes bytes_of(std::vector<T> const& v) {
  auto const* const p = reinterpret_cast<std::byte const*>(v.data());
  return {p, p + v.size() * sizeof(T)};
}
// Record i of a buffer.
template <class T> T record_of(Bytes const& from, size_t i = 0) {
  T t;
  std::memcpy(&t, from.data() + i * sizeof t, sizeof t);
  return t;
}

// One call, which owns its buffers and may be made any number of times.
struct RemoteCall {
  uint32_t method;
  std::vector<Bytes> in, out;
  std::vector<uint64_t> in_handles, out_handles;

  // Each record, or vector of them, becomes an input buffer.
  template <class... T> explicit RemoteCall(uint32_t m, T const&... records) : method(m) {
    (add(records), ...);
  }
  template <class T> void add(std::vector<T> const& v) { in.push_back(bytes_of(v)); }
  template <class T> void add(T const& record) { add(std::vector<T>{record}); }

  // Returns the method's result; 0 is success.
  int on(remote_module const& library) {
    std::vector<remote_arg> slots;
    for (std::vector<Bytes>* const buffers : {&in, &out})
      for (Bytes& b : *buffers) slots.push_back({.buffer = {b.data(), b.size()}});
    for (std::vector<uint64_t>* const handles : {&in_handles, &out_handles})
      for (uint64_t const h : *handles) slots.push_back({.handle = h});
    uint32_t const word = remote_method(method, in.size(), out.size(), in_handles.size(), out_handles.size());
    int const result = library.invoke(0, word, slots.data());  // no method looks at the handle
    for (size_t i = 0; i < out_handles.size(); ++i)
      out_handles[i] = slots[slots.size() - out_handles.size() + i].handle;
    return result;
  }
};

// What a client has to keep of a network.
struct RemoteNetwork {
  int status;  // of its deserialize; the ids count where it is 0
  uint32_t network_id, id, power_id;
};

class RemoteClient {
 public:
  explicit RemoteClient(std::string const& path) : library(path, "kavro_vul_v2_domains") {}

  RemoteNetwork deserialize(uint32_t network_id, Bytes const& prepared,
                            uint32_t vote_mode = domains::vote_per_execute) const {
    constexpr domains::Corners moderate = {.targetCorner = 4, .maxCorner = 8, .minCorner = 2};
    domains::DeserializeIn const fields = {network_id, uint32_t(prepared.size()), vote_mode, moderate};
    RemoteCall c(domains::deserialize, fields, prepared);
    c.out = {Bytes(sizeof(domains::DeserializeOut))};
    int const status = c.on(library);
    auto const [id, power_id] = record_of<domains::DeserializeOut>(c.out[0]);
    return {status, network_id, id, power_id};
  }

  // A run on these inputs, with room for so many bytes of each result. Result i will lie in out[1 + i].
  static RemoteCall execute(RemoteNetwork const& n, std::vector<Bytes> const& in,
                            std::vector<uint32_t> const& out) {
    domains::ExecuteIn fields{};
    fields.id = n.id;
    fields.n_in = in.size();
    fields.n_out = out.size();
    fields.network_id = n.network_id;
    fields.power_id = n.power_id;
    std::vector<domains::InputRecord> records;
    for (Bytes const& b : in) records.push_back({1, 1, 1, 1, uint32_t(b.size()), uint32_t(b.size()), 0});
    RemoteCall c(domains::execute, fields, records);
    c.in.insert(c.in.end(), in.begin(), in.end());
    c.add(out);
    c.out.emplace_back(out.size() * sizeof(domains::OutputRecord));
    for (uint32_t const bytes : out) c.out.emplace_back(bytes);
    return c;
  }

  int teardown(RemoteNetwork const& n, uint32_t vote_mode = domains::vote_per_execute) const {
    return RemoteCall(domains::teardown, domains::TeardownIn{n.id, n.network_id, n.power_id, vote_mode})
        .on(library);
  }

  remote_module const library;
};
