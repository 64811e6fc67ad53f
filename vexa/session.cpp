/*
 * Opens ONNX graphs with ONNX Runtime and runs them on the caller's buffers. cpu_session loads the
 * library, sets the options, opens the graph and lists its names and shapes in Session::Graph;
 * Session::run then turns Inputs into tensors and hands the results back as Outputs. Input and
 * target tensors are views, not copies, so that memory must stay alive through the run. Without
 * KOLVA_ONNX_RUNTIME a second set of definitions takes over, in which opening or running a graph
 * throws.
 */
#include "vexa/session.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "platform/files.h"
#include "vexa/onnx_headers.h"
#include "vexa/onnx_runtime.h"

namespace vexa {

// Keeps the pointers to the name and the values, so both must outlive the run. Whether the shape
// fits the count is checked later, in tensor_of.
void Inputs::add(const char* name, std::span<const int64_t> values, Shape shape) {
  inputs_.push_back({name, Type::int64, values.data(), values.size(), std::move(shape)});
}

void Inputs::add(const char* name, std::span<const int32_t> values, Shape shape) {
  inputs_.push_back({name, Type::int32, values.data(), values.size(), std::move(shape)});
}

void Inputs::add(const char* name, std::span<const float> values, Shape shape) {
  inputs_.push_back({name, Type::float32, values.data(), values.size(), std::move(shape)});
}

void Inputs::add(const char* name, std::span<const uint8_t> flags, Shape shape) {
  inputs_.push_back({name, Type::boolean, flags.data(), flags.size(), std::move(shape)});
}

// The parameter is gone before the run, so the input points at one of two static bytes instead. An
// empty shape means a single value, hence the count of 1.
void Inputs::add(const char* name, bool flag) {
  static constexpr uint8_t kFlags[] = {0, 1};
  inputs_.push_back({name, Type::boolean, &kFlags[flag ? 1 : 0], 1, {}});
}

// Searches for the attribute as protobuf stores it: tag 0A, length 0E (14) and the name, then tag
// 18 and the integer. For MatMulNBits, level 4 asks for int8 compute and 1 for fp32. Both fit in
// one byte, so no length stored around the attribute has to change. The literal is split because
// the letters after 0E would otherwise be read as further hex digits.
size_t matmulnbits_int8_compute_to_fp32(std::string* model) {
  // An attribute "accuracy_level" with the value 4, as it is stored.
  static const std::string pattern =
      "\x0A\x0E"
      "accuracy_level"
      "\x18\x04";
  size_t changed = 0;
  for (size_t at = 0; (at = model->find(pattern, at)) != std::string::npos; ++changed) {
    // Moves behind the match, so the value is the byte before: a match at 100 is 18 bytes long and
    // has its value at 117.
    at += pattern.size();
    (*model)[at - 1] = 1;
  }
  return changed;
}

// The order of the casts matters: a filesystem_error is also a system_error, and testing for that
// first would lose the paths. Code 2 with the one path a.onnx gives "filesystem error 2 at
// a.onnx".
std::string load_error_note(const std::exception& error) {
  if (const auto* file = dynamic_cast<const std::filesystem::filesystem_error*>(&error)) {
    std::string note = "filesystem error " + std::to_string(file->code().value());
    if (!file->path1().empty()) note += " at " + file->path1().string();
    if (!file->path2().empty()) note += " -> " + file->path2().string();
    return note;
  }
  if (const auto* system = dynamic_cast<const std::system_error*>(&error)) {
    return "system error " + std::to_string(system->code().value());
  }
  const char* text = error.what();
  return text && *text ? text : "unknown error";
}

#ifdef KOLVA_ONNX_RUNTIME

namespace {

constexpr uint64_t kMaxModelBytes = uint64_t{4} << 30;

// One for all sessions. Never destroyed: sessions may still run at exit.
Ort::Env& environment() {
  static Ort::Env& shared = *[] {
    auto* made = new Ort::Env(ORT_LOGGING_LEVEL_WARNING, "vexa");
    made->DisableTelemetryEvents();
    return made;
  }();
  return shared;
}

const Ort::MemoryInfo& cpu_memory() {
  static const Ort::MemoryInfo& memory =
      *new Ort::MemoryInfo(Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault));
  return memory;
}

Ort::SessionOptions common_options(const SessionSettings& settings) {
  Ort::SessionOptions options;
  // Zero would let the library choose the number of threads, so anything below 1 becomes 1.
  options.SetIntraOpNumThreads(std::max(settings.threads, 1));
  options.SetInterOpNumThreads(1);
  options.SetGraphOptimizationLevel(ORT_ENABLE_ALL);
  options.SetLogSeverityLevel(ORT_LOGGING_LEVEL_ERROR);
  if (!settings.arena) options.DisableCpuMemArena();
  if (!settings.prepack) options.AddConfigEntry("session.disable_prepacking", "1");
  // The library writes the optimized graph while the session is being created. Weights from 4,096
  // bytes up go to vexa.data beside it, and smaller ones stay in the graph file.
  if (!settings.optimized_path.empty()) {
    options.SetOptimizedModelFilePath(settings.optimized_path.c_str());
    options.AddConfigEntry("session.optimized_model_external_initializers_file_name", "vexa.data");
    options.AddConfigEntry("session.optimized_model_external_initializers_min_size_in_bytes",
                           "4096");
    options.AddConfigEntry("session.save_external_prepacked_constant_initializers", "1");
  }
  return options;
}

// The library does not compare the shape with the data that it is given.
bool holds(const Shape& shape, size_t count) {
  // A zero anywhere means no elements; handling it first also keeps the loop from dividing by
  // zero.
  if (std::find(shape.begin(), shape.end(), 0) != shape.end()) return count == 0;
  size_t elements = 1;
  for (const int64_t size : shape) {
    // Dividing the count keeps the product from overflowing. Shape {2, 3} with 6 values passes 1
    // <= 6 / 2 and 2 <= 6 / 3 and ends at 6; with 5 values it stops, as 2 > 5 / 3. A free
    // dimension of −1 is refused, and an empty shape needs exactly one value.
    if (size < 0 || elements > count / static_cast<size_t>(size)) return false;
    elements *= static_cast<size_t>(size);
  }
  return elements == count;
}

template <class T>
Ort::Value tensor(const Inputs::Input& input) {
  // The library takes inputs as writable and only reads them.
  return Ort::Value::CreateTensor<T>(cpu_memory(), static_cast<T*>(const_cast<void*>(input.data)),
                                     input.count, input.shape.data(), input.shape.size());
}

Ort::Value tensor_of(const Inputs::Input& input) {
  if (!holds(input.shape, input.count)) {
    throw std::runtime_error(std::string("input ") + input.name + " does not fit its shape");
  }
  switch (input.type) {
    case Inputs::Type::int64:
      return tensor<int64_t>(input);
    case Inputs::Type::int32:
      return tensor<int32_t>(input);
    case Inputs::Type::float32:
      return tensor<float>(input);
    // Flags are stored as uint8_t and read here as bool, so each byte must be 0 or 1.
    default:
      return tensor<bool>(input);
  }
}

// The raw pointer does not tell its type, so the element type is compared before the cast. Flags
// come as T = uint8_t with the BOOL type. The span is a view and must not outlive the value.
template <class T>
std::span<const T> elements(const Ort::Value& value, ONNXTensorElementDataType type) {
  if (!value.IsTensor()) return {};
  const auto info = value.GetTensorTypeAndShapeInfo();
  if (info.GetElementType() != type) return {};
  return {static_cast<const T*>(value.GetTensorRawData()), info.GetElementCount()};
}

}  // namespace

struct Outputs::Values {
  std::vector<Ort::Value> values;
};

struct Session::Graph {
  Ort::Session session{nullptr};
  std::vector<std::pair<std::string, Shape>> inputs;  // those with a default value last
  size_t required = 0;
  std::vector<std::string> outputs;
};

// An index past the results throws std::out_of_range. A single value and an output that is not a
// tensor both give an empty shape.
Shape Outputs::shape(size_t index) const {
  const Ort::Value& value = values_->values.at(index);
  return value.IsTensor() ? value.GetTensorTypeAndShapeInfo().GetShape() : Shape();
}

std::span<const float> Outputs::floats(size_t index) const {
  return elements<float>(values_->values.at(index), ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT);
}

std::span<const uint8_t> Outputs::flags(size_t index) const {
  return elements<uint8_t>(values_->values.at(index), ONNX_TENSOR_ELEMENT_DATA_TYPE_BOOL);
}

// Results stand in the order of outputs, followed by the targets: with two outputs and one target,
// the target has index 2 in the returned Outputs. A shape that does not fit its data throws before
// the graph runs.
Outputs Session::run(const Inputs& inputs, const std::vector<const char*>& outputs,
                     const std::vector<Target>& targets) const {
  std::vector<const char*> names;
  std::vector<Ort::Value> values;
  for (const Inputs::Input& input : inputs.all()) {
    names.push_back(input.name);
    values.push_back(tensor_of(input));
  }
  std::vector<const char*> result_names = outputs;
  auto results = std::make_unique<Outputs::Values>();
  // An empty value makes the library allocate that output; the targets added below bring their own
  // memory.
  for (size_t i = 0; i < outputs.size(); ++i) results->values.emplace_back(nullptr);
  for (const Target& target : targets) {
    if (!holds(target.shape, target.values.size())) {
      throw std::runtime_error(std::string("output ") + target.name + " does not fit its shape");
    }
    result_names.push_back(target.name);
    // The returned Outputs refers to this memory too, so reading a target through it needs the
    // caller's buffer alive.
    results->values.push_back(
        Ort::Value::CreateTensor<float>(cpu_memory(), target.values.data(), target.values.size(),
                                        target.shape.data(), target.shape.size()));
  }
  graph_->session.Run(Ort::RunOptions{nullptr}, names.data(), values.data(), values.size(),
                      result_names.data(), results->values.data(), results->values.size());
  return Outputs(std::move(results));
}

std::string Session::metadata(const std::string& key) const {
  Ort::AllocatorWithDefaultOptions allocator;
  const auto value =
      graph_->session.GetModelMetadata().LookupCustomMetadataMapAllocated(key.c_str(), allocator);
  return value ? value.get() : std::string();
}

// The library has to be loaded before the first Ort object is made, and the options have to be
// complete before the session is created, because it takes them in at that point.
std::unique_ptr<Session> cpu_session(const std::string& path, const SessionSettings& settings,
                                     std::string* note) {
  if (std::string error; !load_onnx_runtime(&error)) throw std::runtime_error(error);
  if (!kolva::platform::file_exists(path)) throw std::runtime_error("cannot read the model file");
  Ort::SessionOptions options = common_options(settings);
  auto graph = std::make_unique<Session::Graph>();
#if defined(__aarch64__)
  std::string model;
  if (!kolva::platform::read_file(path, kMaxModelBytes, &model)) {
    throw std::runtime_error("cannot read the model file");
  }
  // Without a match the bytes in memory go unused, and the graph is opened by its path below, as
  // on other processors.
  if (const size_t changed = matmulnbits_int8_compute_to_fp32(&model); changed > 0) {
    // A graph in memory does not know where the files beside it are.
    options.AddConfigEntry("session.model_external_initializers_file_folder_path",
                           std::filesystem::path(path).parent_path().c_str());
    graph->session = Ort::Session(environment(), model.data(), model.size(), options);
    if (note) *note += std::to_string(changed) + " MatMulNBits with fp32 compute (arm64); ";
  }
#else
  static_cast<void>(note);
  static_cast<void>(kMaxModelBytes);
#endif
  if (!graph->session) graph->session = Ort::Session(environment(), path.c_str(), options);

  Ort::AllocatorWithDefaultOptions allocator;
  const Ort::Session& session = graph->session;
  const auto shape = [](const Ort::TypeInfo& type) {
    return type.GetONNXType() == ONNX_TYPE_TENSOR ? type.GetTensorTypeAndShapeInfo().GetShape()
                                                  : Shape();
  };
  for (size_t i = 0; i < session.GetInputCount(); ++i) {
    // The name is copied into a std::string before the library's own text is freed at the end of
    // the statement.
    graph->inputs.emplace_back(session.GetInputNameAllocated(i, allocator).get(),
                               shape(session.GetInputTypeInfo(i)));
  }
  // Has to be taken between the two loops: with 3 plain inputs and 2 that have a default, required
  // is 3 while the list ends up with 5.
  graph->required = graph->inputs.size();
  for (size_t i = 0; i < session.GetOverridableInitializerCount(); ++i) {
    graph->inputs.emplace_back(session.GetOverridableInitializerNameAllocated(i, allocator).get(),
                               shape(session.GetOverridableInitializerTypeInfo(i)));
  }
  for (size_t i = 0; i < session.GetOutputCount(); ++i) {
    graph->outputs.emplace_back(session.GetOutputNameAllocated(i, allocator).get());
  }
  return std::make_unique<Session>(std::move(graph));
}

#else

// The same fields as above but no library types, so that the shared methods further down compile
// in this build too.
struct Outputs::Values {};
struct Session::Graph {
  std::vector<std::pair<std::string, Shape>> inputs;  // those with a default value last
  size_t required = 0;
  std::vector<std::string> outputs;
};

Shape Outputs::shape(size_t) const { return {}; }
std::span<const float> Outputs::floats(size_t) const { return {}; }
std::span<const uint8_t> Outputs::flags(size_t) const { return {}; }

std::string Session::metadata(const std::string&) const { return {}; }

Outputs Session::run(const Inputs&, const std::vector<const char*>&,
                     const std::vector<Target>&) const {
  throw std::runtime_error("built without ONNX Runtime");
}

std::unique_ptr<Session> cpu_session(const std::string&, const SessionSettings&, std::string*) {
  throw std::runtime_error("built without ONNX Runtime");
}

#endif

// These members are defined where Values is complete, because unique_ptr needs the whole type to
// destroy it. A moved-from Outputs holds a null pointer and must not be read.
Outputs::Outputs(std::unique_ptr<Values> values) : values_(std::move(values)) {}
Outputs::~Outputs() = default;
Outputs::Outputs(Outputs&&) noexcept = default;
Outputs& Outputs::operator=(Outputs&&) noexcept = default;

// floats gives an empty span for another type, so that case fails like an output that is too
// short. A count of 0 succeeds and empties out.
bool Outputs::copy(size_t index, size_t count, std::vector<float>* out) const {
  const std::span<const float> values = floats(index);
  if (values.size() < count) return false;
  out->assign(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(count));
  return true;
}

bool Outputs::copy(size_t index, size_t count, std::vector<uint8_t>* out) const {
  const std::span<const uint8_t> values = flags(index);
  if (values.size() < count) return false;
  out->assign(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(count));
  return true;
}

Session::Session(std::unique_ptr<Graph> graph) : graph_(std::move(graph)) {}
Session::~Session() = default;

// An empty result has two meanings, since a single value has no dimensions either; has_input tells
// them apart.
Shape Session::input_shape(const std::string& name) const {
  for (const auto& [input, shape] : graph_->inputs) {
    if (input == name) return shape;
  }
  return {};
}

bool Session::has_input(const std::string& name) const {
  return std::any_of(graph_->inputs.begin(), graph_->inputs.end(),
                     [&](const auto& input) { return input.first == name; });
}

// Relies on the inputs without a default standing first in the list.
std::vector<std::string> Session::input_names() const {
  std::vector<std::string> names;
  for (size_t i = 0; i < graph_->required; ++i) names.push_back(graph_->inputs[i].first);
  return names;
}

const std::vector<std::string>& Session::output_names() const { return graph_->outputs; }

bool Session::has_output(const std::string& name) const {
  return std::find(graph_->outputs.begin(), graph_->outputs.end(), name) != graph_->outputs.end();
}

}  // namespace vexa
