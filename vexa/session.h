#pragma once

// One neural network as a graph file, and what goes into and comes out of a run.
//
// Everything here throws std::exception with a readable text when the library is not
// loaded, the file is damaged or a run fails. Sessions may run on several threads at
// once.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace vexa {

using Shape = std::vector<int64_t>;

// The named inputs of one run. They point at the caller's data.
class Inputs {
 public:
  enum class Type { int64, int32, float32, boolean };
  struct Input {
    const char* name;
    Type type;
    const void* data;
    size_t count;
    Shape shape;
  };

  void add(const char* name, std::span<const int64_t> values, Shape shape);
  void add(const char* name, std::span<const int32_t> values, Shape shape);
  void add(const char* name, std::span<const float> values, Shape shape);
  void add(const char* name, std::span<const uint8_t> flags, Shape shape);  // 0 or 1
  void add(const char* name, bool flag);                                    // no dimensions

  const std::vector<Input>& all() const { return inputs_; }

 private:
  std::vector<Input> inputs_;
};

// The outputs of one run, in the order in which they were asked for.
class Outputs {
 public:
  struct Values;
  explicit Outputs(std::unique_ptr<Values> values);
  ~Outputs();
  Outputs(Outputs&&) noexcept;
  Outputs& operator=(Outputs&&) noexcept;

  Shape shape(size_t index) const;
  // All elements there are; none when the output holds another type.
  std::span<const float> floats(size_t index) const;
  std::span<const uint8_t> flags(size_t index) const;

  // Copies exactly `count` elements from the start. False, and nothing copied, when
  // the output holds fewer.
  bool copy(size_t index, size_t count, std::vector<float>* out) const;
  bool copy(size_t index, size_t count, std::vector<uint8_t>* out) const;

 private:
  std::unique_ptr<Values> values_;
};

// An output that a run writes to memory of the caller, for large ones that go into the
// next run. The run fails when the output has another shape.
struct Target {
  const char* name;
  std::span<float> values;
  Shape shape;
};

struct SessionSettings {
  int threads = 1;
  std::string optimized_path;  // where to write the optimized graph; empty: nowhere
  bool arena = true;           // keeps memory between runs; off when these differ in size
  bool prepack = true;         // a second copy of the weights, made for speed
};

class Session {
 public:
  struct Graph;
  explicit Session(std::unique_ptr<Graph> graph);
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  // Inputs with a default value count as well. No dimensions when there is no such
  // input; −1 for a dimension that is free.
  Shape input_shape(const std::string& name) const;
  bool has_input(const std::string& name) const;
  bool has_output(const std::string& name) const;
  // In the model's order, without inputs that have a default value.
  std::vector<std::string> input_names() const;
  const std::vector<std::string>& output_names() const;
  // What the model's maker wrote under the key; empty when there is nothing.
  std::string metadata(const std::string& key) const;

  Outputs run(const Inputs& inputs, const std::vector<const char*>& outputs,
              const std::vector<Target>& targets = {}) const;

 private:
  std::unique_ptr<Graph> graph_;
};

// Opens a graph. On arm64 its int8 multiplications run in fp32, which is faster there;
// `note` then gets a line about it.
std::unique_ptr<Session> cpu_session(const std::string& path, const SessionSettings& settings,
                                     std::string* note = nullptr);

// The rewrite itself, on the bytes of a graph. Returns how many places it changed.
size_t matmulnbits_int8_compute_to_fp32(std::string* model);

// An exception as a short text for the load note.
std::string load_error_note(const std::exception& error);

}  // namespace vexa
