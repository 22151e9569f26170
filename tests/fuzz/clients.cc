// Networks that are put together call by call: from a recording, or by a client who makes mistakes.
#include "include/graph.h"
#include "src/remote/api_playback.h"
#include "tests/fuzz/sound_ops.h"
#include "tests/fuzz/targets.h"

namespace fuzz {
namespace {

// ---- Recordings

std::vector<Bytes> recorded_networks() {
  std::vector<uint16_t> units;
  auto const add = [&](std::vector<uint16_t> const& more, std::string text = "") {
    units.insert(units.end(), more.begin(), more.end());
    if (text.empty()) return;
    units.push_back(text.size());
    // Two characters to a unit, the first in the low byte. A text of odd length is filled up with
    // the zero that ends a std::string, so "Int32" becomes its length 5 and three units.
    for (size_t i = 0; i < text.size(); i += 2) units.push_back(text[i] | text[i + 1] << 8);
  };
  add({0xF341, 0x57E8, 0x00E0, 3}, "Float32");  // the element types
  add({}, "QUint8");
  add({}, "Int32");
  add({0x01E5});
  add({0x0002, 1, 1}, "Input");
  add({0, 0x0074, 0x0201, 0x0403});                   // floats [1, 2, 3, 4]
  add({0x0001, 2, 0x0274, 0x0101, 0x0101, 4, 2, 0});  // the number 2 in [1, 1, 1, 1],
  add({0x0003, 3, 2, 0, 1});                          // as an axis: 3
  add({0x0E02, 4, 2}, "Concat");
  add({3, 3, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0x0014, 2, 3, 7});
  add({0x0005, 0, 4, 0, 0, 4, 1, 2, 3, 8});  // it has 8 channels after all
  add({0x0004, 4, 1});
  add({0x0002, 5, 0}, "Quantize");
  add({1, 4, 0x01F4, 0x0A04, 0x0000, 0x3F00, 0x0201, 0x0803});  // offset 10, step 0.5
  add({0x0802, 6, 3}, "Output");
  add({1, 5, 0, 0x00FF});
  return {bytes_of(units)};
}

bool take_recording(Input recording) {
  Graph::init_once();
  Graph g(1);
  // A recording that doesn't play back to its end without an error is not prepared or run.
  return api_playback_from_buffer(g, recording.data(), recording.size()) == 0 && prepare_and_run(g);
}

// ---- Confused clients

struct Operation {
  char const* name;
  std::string_view operands;  // an earlier result, a shape, an integer, a float, paddings
};
constexpr Operation operations[] = {
    {"Relu6", "r"},
    {"Relu", "r"},
    {"ReluMinMax", "rff"},
    {"LeakyRelu", "rf"},
    {"HardSwish", "r"},
    {"Quantize", "r"},
    {"Dequantize", "r"},
    {"Requantize", "r"},
    {"Cast", "r"},
    {"Nop", "r"},
    {"NullRequant", "r"},
    {"InhibitConstProp", "r"},
    {"Reshape", "r"},
    {"TableLookup", "rr"},
    {"Add", "rr"},
    {"Concat", "irr"},
    {"Slice_shape", "rss"},
    {"Pad_shape", "rss"},
    {"Pad_value", "rpi"},
    {"SlicePad_shape", "rsssf"},
    {"ForceFormat_Crouton", "r"},
    {"ForceFormat_Flat", "r"},
    {"flat_to_vtcm", "r"},
    {"flat_from_vtcm", "r"},
    {"ConvLayer.opt.activations_to_vtcm", "r"},
    {"ConvLayer.opt.activations_from_vtcm", "r"},
    {"ConvLayer.opt.weights_to_vtcm", "r"},
    {"*Input", "sss"},
    {"*InputSlicePad", "sssfsss"},
    {"Input", ""},
    {"Output", "r"},
    {"$Out", "rs"},
    {"a::b", "r"},
    {"", ""},
};
// None of them names a file.
constexpr char const* options[] = {"O",
                                   "tile_height",
                                   "initial_sequencer",
                                   "allocator_version",
                                   "skip_optimize",
                                   "remove_null_exec",
                                   "disable_wide_croutons",
                                   "disable_tall_croutons",
                                   "sched_regions",
                                   "sched_regions_list",
                                   "sched_perf_range_limit",
                                   "sched_threshold_ratio",
                                   "sched_threshold_reduction_list",
                                   "df_tcm_reduction_list",
                                   "vtcm_mb",
                                   "largest_memory_alloc_size",
                                   "allocator_lifetime_extension_tcm_threshold",
                                   "no such option"};
// Any of them may go to any option, so an option also gets text of the wrong kind. 4294967296 is
// one more than 32 bits can hold, and 1e309 is beyond the range of a double.
constexpr char const* texts[] = {"",       "1",  "0",      "-1", "4294967296", "1e309",     "nan",
                                 "simple", "df", "1,2,,x", ",",  "0x",         "reserving", "3"};

// It begins with a few sound ops, which it gets nearly right. Most of its further nodes have the output of
// their first operand, and most of their constants are small.
class ConfusedClient {
 public:
  ConfusedClient(Graph& g, Input input) : graph_(g), c_(input) {}

  void build() {
    for (uint32_t n = c_.below(3); n > 0; --n) {
      char const* const name = c_.of(options);
      graph_.options.set_option(name, c_.of(texts));
    }
    // Leaves at least one result behind, which the rest of build() and every later operand rely
    // on.
    append_sound_ops();
    for (uint32_t n = c_.below(8); n > 0; --n) append(c_.of(operations));
    std::vector<InputDef> outputs = {results_.back().name};
    while (c_.one_in(8)) outputs.push_back(result().name);
    // Goes to the graph directly and not through append, since this node has no outputs that could
    // become results.
    graph_.append_node("Output", new_id(), outputs, {});
  }

 private:
  struct Result {
    InputDef name;
    OutputDef def;
  };

  // The counter goes up even if another number is handed out, so one odd id doesn't shift those
  // after it.
  uint32_t new_id() { return c_.mostly(++last_id_); }
  // Small as a rule: extent(1) starts from 1 to 4, and now and then from up to 40, before mostly()
  // has its say.
  uint32_t extent(uint32_t least) { return c_.mostly(least + c_.below(c_.one_in(8) ? 40 : 4)); }
  // Index 0 from the back is the latest result, so nodes tend to form a chain. The reference is
  // good only until the next append, which may move the elements; callers copy the name at once.
  Result const& result() { return results_.rbegin()[c_.one_in(2) ? c_.below(results_.size()) : 0]; }

  OutputDef any_output() {
    // The members of a braced list are evaluated in order, so the same input leads to the same
    // definition. The step passes through mostly() as bits, so its replacement need not be a
    // sensible float.
    return {c_.mostly(4),
            DType(c_.mostly(1 + c_.below(8))),
            {extent(1), extent(1), extent(1), extent(1)},
            int32_t(c_.mostly(c_.below(200))),
            std::bit_cast<float>(c_.mostly(std::bit_cast<uint32_t>(0.5f)))};
  }
  OutputDef output_like(OutputDef d) {
    if (c_.one_in(4)) {
      OutputDef const other = any_output();
      // Keeps the sizes and changes the rest, so that types and quantization can disagree with the
      // operand while the shape still fits.
      d = {other.rank, other.dtype, d.max_sizes, other.zero_offset, other.stepsize};
    }
    while (c_.one_in(8)) {
      uint32_t const axis = c_.below(4);
      d.max_sizes[axis] = extent(1);
    }
    return d;
  }

  InputDef constant_of_bytes(OutputDef const& d, Bytes const& data) {
    uint32_t const id = new_id();
    // Constants don't enter results_, so result() never picks one, and only the node they were
    // made for uses them.
    graph_.append_const_node(id, d, data.data(), data.size());
    return {id, 0};
  }
  InputDef constant(OutputDef const& d, std::vector<uint32_t> const& words) {
    return constant_of_bytes(d, bytes_of(words));
  }
  InputDef operand(char kind, OutputDef const& out) {
    // The operations use just the five letters that have a case, so the default can be reached
    // only through the zero that ends this literal.
    switch (c_.one_in(32) ? c_.of("rsifp") : kind) {
      case 'r':
        return result().name;
      case 's':
        // A shape is given by the extents of the constant itself, which therefore has no data.
        if (c_.one_in(2)) return constant({4, DType::Int32, out.max_sizes}, {});
        return constant({4, DType::Int32, {extent(0), extent(0), extent(0), extent(0)}}, {});
      case 'i':
        return constant({0, DType::Int32, {1, 1, 1, 1}}, {extent(0)});
      case 'f':
        return constant({0, DType::Float32, {1, 1, 1, 1}},
                        {c_.mostly(std::bit_cast<uint32_t>(1.0f * extent(0)))});
      // Four axes with two numbers each: none for the first axis, both for the second, only the
      // first number for the third and only the second for the last.
      case 'p':
        return constant({4, DType::Int32, {1, 1, 4, 2}},
                        {0, 0, extent(0), extent(0), extent(0), 0, 0, extent(0)});
      default:
        if (c_.one_in(2)) return {c_.trouble(), c_.mostly(0)};
        // The data is 1024 bytes long whatever the definition asks for, so the two seldom need to
        // agree.
        return constant(output_like(out), std::vector<uint32_t>(256, 0x3F804005));
    }
  }

  // The same, or nearly so.
  OutputDef altered(OutputDef d) {
    if (c_.one_in(32)) d.dtype = DType(1 + c_.below(8));
    if (c_.one_in(32)) d.max_sizes[c_.below(4)] = extent(1);
    return d;
  }
  Bytes altered(Bytes data) {
    // Works on whole words: of 10 bytes, the last two stay as they are. Data shorter than a word
    // is left alone, which also keeps below() from being asked for a number below zero words.
    while (data.size() >= 4 && c_.one_in(16)) {
      size_t const word = c_.below(data.size() / 4);
      // Either something troublesome or the old word moved by -4 to 4. The arithmetic is unsigned,
      // so a 0 may turn into 0xFFFFFFFC.
      uint32_t const x = c_.one_in(2) ? c_.trouble() : record_of<uint32_t>(data, word) + c_.below(9) - 4;
      std::memcpy(&data[word * 4], &x, 4);
    }
    return data;
  }

  void append_sound_ops() {
    std::vector<SoundOp const*> ops(c_.below(4));
    // Two bytes choose the op, and the remainder makes any value a good index. lucky_clients
    // writes its bytes to suit this.
    for (SoundOp const*& op : ops) op = &sound_ops()[c_.number(2) % sound_ops().size()];
    std::vector<OutputDef> data;
    for (SoundOp const* const op : ops)
      for (SoundOp::Operand const& x : op->operands)
        if (!x.constant) data.push_back(altered(x.def));
    // Without any operand that needs data there would be no result yet, so the client gets an
    // Input of its own making.
    if (data.empty()) return append("Input", {}, any_output());
    // One Input node supplies all the ops. If the first takes two tensors and the second one, they
    // read outputs 0 and 1, then output 2.
    append("Input", {}, data);
    InputDef input = results_.front().name;
    for (SoundOp const* const op : ops) {
      bool const in_croutons = c_.one_in(4);
      std::vector<InputDef> operands;
      for (SoundOp::Operand const& x : op->operands) {
        if (x.constant) {
          operands.push_back(constant_of_bytes(altered(x.def), altered(*x.constant)));
          continue;
        }
        operands.push_back(c_.one_in(16) ? result().name : input);
        // Goes on even if another result was taken instead, or all later operands would read the
        // wrong output.
        ++input.output;
        if (!in_croutons) continue;
        // Puts a change of format between the Input and the op, which then reads the result of
        // that node.
        append("ForceFormat_Crouton", {operands.back()}, std::vector{x.def});
        operands.back() = results_.back().name;
      }
      if (c_.one_in(32)) std::swap(operands[c_.below(operands.size())], operands[0]);
      std::vector<OutputDef> outputs;
      for (OutputDef const& d : op->outputs) outputs.push_back(altered(d));
      append(op->name, operands, outputs);
    }
  }

  void append(Operation const& op) {
    // Fixed before the operands are made, because shape operands may repeat its sizes.
    OutputDef const out = output_like(results_.back().def);
    std::vector<InputDef> inputs;
    for (char const kind : op.operands) inputs.push_back(operand(kind, out));
    // Now and then there is an operand too few, or some too many, which no table entry would give.
    if (c_.one_in(32) && !inputs.empty()) inputs.pop_back();
    while (c_.one_in(32)) inputs.push_back(operand('r', out));
    append(op.name, inputs, out);
  }
  void append(char const* name, std::vector<InputDef> const& inputs, OutputDef const& out) {
    std::vector<OutputDef> outputs = {out};
    while (c_.one_in(inputs.empty() ? 4 : 32)) outputs.push_back(output_like(out));
    append(name, inputs, outputs);
  }
  void append(char const* name, std::vector<InputDef> const& inputs, std::vector<OutputDef> const& outputs) {
    uint32_t const id = new_id();
    graph_.append_node(name, id, inputs, outputs);
    // Every output counts as a result under the id that was really handed out, even an odd one, so
    // that later references match the node.
    for (uint32_t i = 0; i < outputs.size(); ++i) results_.push_back({{id, i}, outputs[i]});
  }

  Graph& graph_;
  Choices c_;
  uint32_t last_id_ = 0;
  std::vector<Result> results_;
};

bool take_client(Input decisions) {
  Graph::init_once();
  Graph g(1);
  ConfusedClient(g, decisions).build();
  return prepare_and_run(g);
}

// Clients who get one op right, each another, and some who happen to get it right.
std::vector<Bytes> lucky_clients() {
  std::vector<Bytes> all;
  constexpr uint8_t no_options = 0, one_op = 1;
  // The four bytes answer the client's first questions in turn: no options, one op, and which one,
  // low byte first. Op 258 gives 0, 1, 2, 1.
  for (size_t op = 0; op < sound_ops().size(); ++op)
    all.push_back(bytes_of(std::vector<uint8_t>{no_options, one_op, uint8_t(op), uint8_t(op >> 8)}));
  // Tries the seeds from 0 upwards until 32 of them have led to a network that prepares and runs,
  // so the search takes longer as such seeds get rarer.
  for (uint32_t seed = 0, lucky = 0; lucky < 32; ++seed)
    if (Bytes const decisions = noise(seed, 256); take_client(decisions)) {
      all.push_back(decisions);
      ++lucky;
    }
  return all;
}

}  // namespace

Target const recordings = {"recordings", recorded_networks, take_recording};
Target const confused_clients = {"confused_clients", lucky_clients, take_client};

}  // namespace fuzz
