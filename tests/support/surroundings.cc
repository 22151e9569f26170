/*
 * Puts one op into different surroundings and checks that its results stay right there. For each
 * place a Trial builds a network in a fixed order: inputs from outside, then operands, then the op
 * with whatever follows its results. Expected numbers come from the plain function of the case and
 * are carried along through each node that is put around the op. Inputs are handed out by a
 * running index, so they must be used in the order in which they were requested. When a check
 * fails, the ops of the prepared graph are listed with it.
 */
#include "tests/support/surroundings.h"

#include <cxxabi.h>

#include "include/rule_families.h"
#include "include/tensor_access.h"

namespace test {
namespace {

using rules::croutons, rules::flats;

bool has(Format const& f, std::initializer_list<DType> types) { return std::ranges::count(types, f.type); }
bool has_croutons(Format const& f) {
  return has(f, {DType::QUint8, DType::QInt8, DType::QUInt16, DType::Float16});
}

// The nearest number in the range of a format.
float within(Format const& f, float x) {
  // Only quantized formats narrower than 4 bytes have a range to keep to here. With codes 0 to
  // 255, scale 0.5 and offset 0 it is 0 to 127.5, so 130 becomes 127.5.
  if (!is_quantized(f.type) || element_size(f.type) == 4) return x;
  auto const [least, most] = codes_of(f.type);
  auto const number = [&](int64_t code) { return float(double(code - f.codes.offset) * f.codes.scale); };
  float const low = number(least), high = number(most);
  return x < low ? low : x > high ? high : x;
}

// Another encoding with steps half as long, whose ends lie within those of `f`: so it makes no difference
// whether a result is first made in `f`, but for rounding. Where `f` begins at 0 it goes below, and what has
// served as a clamp must not get lost.
Format finer(Format f) {
  if (!has(f, {DType::QUint8, DType::QUInt16})) return f;
  int32_t const most = int32_t(codes_of(f.type).most), zero = f.codes.offset;
  // With codes up to 255 an offset of 0 becomes 63, 100 becomes 150 and 200 becomes 173. At scale
  // 1 the second case turns -100 to 155 into -75 to 52.5, which lies inside.
  int32_t const other = zero == 0 ? most / 4 : zero <= most / 2 ? zero + zero / 2 : zero - (most - zero) / 2;
  return {f.type, {f.codes.scale / 2, other}};
}

// A tensor's class, as op code names it; a shape or scalar as its numbers.
std::string description_of(Tensor const& t) {
  if (pelk::is_exactly<TensorShape<4>>(&t)) return testing::PrintToString(t.get_dims_4());
  if (t.rank() == 0 && !empty(view_of(t))) return testing::PrintToString(value(t));
  std::unique_ptr<char, decltype(&std::free)> const name(
      abi::__cxa_demangle(typeid(t).name(), nullptr, nullptr, nullptr), std::free);
  std::string const text = name.get(), prefix = "Tdefs::";
  size_t const at = text.find(prefix);
  // Keeps what stands between the prefix and the first closing bracket, or the whole name where
  // there is no prefix.
  return at == text.npos ? text : text.substr(at + prefix.size(), text.find('>') - at - prefix.size());
}

std::string name_of(Graph const& g, Op const& op) {
  // Ops that preparation adds have no node of their id, and so no name.
  OpDef const* const def = g.find({op.id()});
  if (!def) return "(made by the graph)";
  std::string_view const name = def->name.view();
  return std::string(name.substr(name.starts_with("k::") ? 3 : 0));
}

std::string listing(Graph const& g) {
  std::string text;
  for (Op const* const op : g.run_list) {
    auto const [inputs, outputs] = op->num_inputs_outputs();
    text += "  " + name_of(g, *op) + ":";
    // One loop over inputs and then outputs; the index starts again from 0 for the outputs. An
    // operand without a tensor is left out of the text.
    for (uint32_t i = 0; i < inputs + outputs; ++i) {
      bool const is_input = i < inputs;
      Tensor const* const t = op->get_input_output(is_input ? i : i - inputs, is_input);
      if (i == inputs) text += " ->";
      if (t) text += " " + description_of(*t);
      if (t && !is_input && t->rank() == 4) text += testing::PrintToString(t->get_dims_4());
    }
    text += "\n";
  }
  return text;
}

// Works only while a test runs, as there is no current test info otherwise. It counts every
// recorded part, so only the difference between two calls means something.
int failures_so_far() {
  return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
}

// One case in one place.
class Trial {
 public:
  // Keeps a reference to the case, which must outlive the trial. Inputs for the operands come
  // first, then one for each result that is to be joined with something; operand() and
  // make_results() take them in that order.
  Trial(OpCase const& c, Place place) : case_(c), place_(place), n_(c.details.options) {
    std::vector<CheckedNetwork::Input> inputs;
    for (Operand const& x : c.operands)
      if (comes_from_outside(x)) inputs.push_back({size_outside(x.node.size), x.node.format, x.low, x.high});
    if (place == Place::before_join || place == Place::before_concat)
      for (OpCase::Result const& r : c.results) inputs.push_back({r.size, finer(r.format)});
    if (!inputs.empty()) inputs_ = n_.inputs(inputs);
    for (Operand const& x : c.operands) operands_.push_back(operand(x));
    make_results();
  }

  void expect_right() { n_.expect_results(results_); }
  Graph& graph() { return n_.client.graph(); }
  GraphStatus prepare() {
    std::vector<uint32_t> ids;
    for (Node const& x : results_) ids.push_back(x.id);
    n_.client.output(ids);
    return n_.client.prepare();
  }

 private:
  // When folded, data operands become constants instead, so the op has nothing from outside to
  // read.
  bool comes_from_outside(Operand const& x) const {
    return x.kind == Operand::data && place_ != Place::folded;
  }

  // How many rows and columns the pad adds in front, or the slice cuts off there.
  static coords margin(coords size) { return {0, size[1] > 1, size[2] > 1, 0}; }
  // What the client must supply so that the op still sees `size`. For {1, 5, 9, 33} that is {1, 4,
  // 8, 33} behind a pad and {1, 6, 10, 33} behind a slice. A single row or column is not padded,
  // since nothing would be left outside.
  coords size_outside(coords size) const {
    for (int i = 0; i < 4; ++i) {
      if (place_ == Place::behind_pad) size[i] -= margin(size)[i];
      if (place_ == Place::behind_slice) size[i] += i == 1 || i == 2;
    }
    return size;
  }

  Node operand(Operand const& x) {
    if (comes_from_outside(x)) return surrounded(inputs_[next_input_++], x.node.size);
    if (x.kind == Operand::shape) {
      Node node = x.node;
      node.id = n_.client.shape(node.size);
      return node;
    }
    if (x.kind == Operand::scalar) {
      Node node = x.node;
      float const value = node.values[0];
      node.id =
          node.format.type == DType::Int32 ? n_.client.integer(int32_t(value)) : n_.client.scalar(value);
      return node;
    }
    return x.node.values.empty() ? n_.constant({x.node.size, x.node.format, x.low, x.high})
                                 : n_.constant(x.node);
  }

  Node surrounded(Node const& x, coords size) {
    auto const in_croutons = [&](bool wanted) {
      return wanted && has_croutons(x.format) ? n_.pass("ForceFormat_Crouton", x) : x;
    };
    // The caller has already advanced the index, so 1 means the first input.
    bool const is_first = next_input_ == 1;
    switch (place_) {
      case Place::croutons:
        return in_croutons(true);
      case Place::first_only:
        return in_croutons(is_first);
      case Place::all_others:
        return in_croutons(!is_first);
      case Place::behind_pad:
        return n_.window(x, margin(size), {}, size, 0);
      case Place::behind_slice:
        return n_.window(x, {}, {0, 1, 1, 0}, size, 0);
      case Place::vtcm:
        return through_vtcm(x);
      default:
        return x;
    }
  }

  Node through_vtcm(Node const& x) {
    // The inner pass runs first: into fast memory, then out again. Types that fit neither family
    // stay as they are.
    if (has_croutons(x.format)) return n_.pass(croutons.out_of, n_.pass(croutons.into, x));
    if (has(x.format, {DType::Float32})) return n_.pass(flats.out_of, n_.pass(flats.into, x));
    return x;
  }

  void make_results() {
    std::vector<CheckedNetwork::Output> outputs;
    std::vector<uint32_t> ids;
    for (Node const& x : operands_) ids.push_back(x.id);
    for (OpCase::Result const& r : case_.results)
      outputs.push_back({r.size, r.format, [&](coords c) {
                           float const x = r.plain(operands_, c), stored = within(r.format, x);
                           // Only the lower end counts: a result of -3 stored as 0 sets this, one
                           // above the range does not. other_than() reads it later, so nodes()
                           // makes all results before the loop puts anything behind them.
                           cuts_off_ |= x < stored;
                           return stored;
                         }});
    for (Node const& x : n_.nodes(case_.op, ids, outputs)) {
      results_.push_back(place_ == Place::vtcm            ? through_vtcm(x)
                         : place_ == Place::before_join   ? clamped(n_.join(1, inputs_[next_input_++], x))
                         : place_ == Place::before_concat ? concatenated(x)
                         : place_ == Place::reshaped      ? reshaped(x)
                                                          : x);
      results_.back().tolerance = tolerance_of(results_.back().format, x.format);
    }
  }
  Node concatenated(Node const& x) { return clamped(n_.concat(1, inputs_[next_input_++], x, other_than(x))); }
  Node reshaped(Node const& x) {
    // Batches and rows merge, {2, 3, 4, 5} into {1, 6, 4, 5}, without changing the order of
    // elements. The function ignores its coordinates and relies on being asked in the order of
    // `values`.
    size_t next = 0;
    auto const in_order = [&](coords) { return x.values[next++]; };
    coords const all_rows = {1, x.size[0] * x.size[1], x.size[2], x.size[3]};
    return clamped(n_.node("TKA_Reshape", {x.id}, all_rows, other_than(x), in_order));
  }
  Format other_than(Node const& x) const {
    // An offset of 0 makes the new range begin at 0 as well, so a number below it is cut off in
    // either encoding.
    Format to = finer(x.format);
    // Numbers that only the encoding has cut off, and no clamp, may come back in another one.
    if (cuts_off_ && x.format.codes.offset == 0) to.codes.offset = 0;
    return to;
  }
  static Node clamped(Node x) {
    // The finer encoding holds less than that of the op: with codes up to 255, scale 1 and offset
    // 0 become -31.5 to 96, and an expected 200 must become 96.
    for (float& value : x.values) value = within(x.format, value);
    return x;
  }
  // Each format rounds on the way.
  float tolerance_of(Format const& result, Format const& op) const {
    // In steps of the format, slightly more than half of one; whole numbers need none.
    float const rounding = result.type == DType::Int32 ? 0 : 0.501f;
    float const of_op = case_.details.tolerance + rounding;
    // An error of the op is counted in its own steps and must be converted. With steps half as
    // long and no tolerance of the case, 0.501 * 2 + 0.501 gives 1.503 steps.
    return result.codes == op.codes ? of_op : of_op * op.codes.scale / result.codes.scale + rounding;
  }

  OpCase const& case_;
  Place const place_;
  CheckedNetwork n_;
  std::vector<Node> inputs_, operands_, results_;
  size_t next_input_ = 0;
  bool cuts_off_ = false;  // whether a result lies below what its format holds
};

}  // namespace

std::string name_of(Place p) {
  // Indexed by the value of the enumerator, so the order must be that of Place.
  static constexpr char const* names[] = {"alone",
                                          "with its data in croutons",
                                          "with only the first of its data in croutons",
                                          "with all but the first of its data in croutons",
                                          "behind a pad",
                                          "behind a slice",
                                          "with its data and results in fast memory",
                                          "in front of a join of another encoding",
                                          "in front of a client's join of another encoding",
                                          "in front of a reshape into another encoding",
                                          "of constants"};
  return names[size_t(p)];
}

void expect_right_everywhere(OpCase const& c) {
  bool const has_several = std::ranges::count(c.operands, Operand::data, &Operand::kind) > 1;
  for (Place const place : c.details.places) {
    // With a single data operand these two would only repeat the places with all data in croutons
    // and alone.
    if (!has_several && (place == Place::first_only || place == Place::all_others)) continue;
    SCOPED_TRACE(c.op + " " + name_of(place));
    // Taken before the trial is built, so that failures while building it bring the listing too.
    int const failures = failures_so_far();
    Trial trial(c, place);
    trial.expect_right();
    if (failures_so_far() != failures)
      ADD_FAILURE() << "the ops of the prepared graph:\n" << listing(trial.graph());
  }
}

std::vector<std::string> ops_of(Graph const& g) {
  std::vector<std::string> all;
  for (Op const* const op : g.run_list)
    if (g.find({op->id()})) all.push_back(name_of(g, *op));
  return all;
}

std::vector<std::string> ops_made(OpCase const& c, Place place) {
  Trial trial(c, place);
  // A failed preparation is reported but does not stop here; the list then shows whatever ops the
  // graph has.
  EXPECT_EQ(trial.prepare(), 0) << c.op << " " << name_of(place);
  return ops_of(trial.graph());
}

}  // namespace test
