/*
 * Turns a failed start into text for the user and keeps the same failure from being shown twice in
 * a row. A StartFailure carries step, paths and reasons; message picks the wording by the step,
 * and StartFailureReporter compares whole failures before it calls its callback.
 */
#include "KolvaIME/app/start_failure.h"

#include <algorithm>

namespace kolva {
namespace {

struct Text {
  const char* chinese;
  const char* english;

  std::string in(bool useChinese) const { return useChinese ? chinese : english; }
};

// One line for each path that has a label.
std::string pathList(const std::vector<std::string>& labels,
                     const std::vector<std::string>& paths) {
  std::string text;
  // The shorter list sets the number of lines: three labels with two paths give two lines, and
  // surplus paths are left out.
  for (size_t i = 0; i < std::min(labels.size(), paths.size()); i++) {
    text += "\n" + labels[i] + paths[i];
  }
  return text;
}

}  // namespace

std::optional<StartStep> startStep(int rawValue) {
  // The cast below relies on the steps being numbered from 0 without gaps and on configWriter
  // being the last: 6 passes, -1 and 7 give nothing.
  if (rawValue < 0 || rawValue > static_cast<int>(StartStep::configWriter)) return {};
  return StartStep{rawValue};
}

std::string StartFailure::chinese(const std::string& reason) {
  static constexpr Text texts[] = {
      {"输入引擎服务已经在运行。", "The service is already running."},
      {"本进程中已有另一个输入引擎服务在运行。", "Another service is running in this process."},
      {"这个输入引擎服务已经启动过。",
       "The engine service of this object has already been started."},
      {"没有设置数据文件夹或用户数据文件夹。",
       "The data folder or the user data folder is not set."},
      {"无法创建用户数据文件夹。", "The user data folder cannot be created."},
      {"后台保存线程未能启动。", "The save worker did not start."},
      {"输入引擎启动失败（内部错误）。", "The service failed to start (internal error)."},
  };
  for (const Text& text : texts) {
    // The whole text must match, so a reason worded differently gets the general heading with the
    // reason itself below it.
    if (reason == text.english) return text.chinese;
  }
  return "输入引擎启动失败。\n\n" + reason;
}

std::string StartFailure::message(bool inChinese) const {
  const auto settingsFailure = [&](Text text) {
    // Labels and paths are matched by place, so paths must hold the default settings, the user
    // settings and the themes file in that order.
    const std::vector<std::string> labels = {Text{"默认配置: ", "Default settings: "}.in(inChinese),
                                             Text{"用户配置: ", "User settings: "}.in(inChinese),
                                             Text{"主题文件: ", "Themes file: "}.in(inChinese)};
    return text.in(inChinese) + "\n" + pathList(labels, paths) + "\n" +
           Text{"错误代码: ", "Error code: "}.in(inChinese) + std::to_string(errorCode);
  };
  switch (step) {
    case StartStep::other:
      // Without a Chinese reason the plain one is shown, even to a Chinese reader.
      return inChinese && !chineseReason.empty() ? chineseReason : reason;
    case StartStep::defaultConfig:
      return settingsFailure({"默认配置加载失败。", "Failed to load the default settings."});
    case StartStep::userConfig:
      return settingsFailure({"用户配置加载失败。", "Failed to load the user settings."});
    case StartStep::themes:
      return settingsFailure(
          {"主题配置加载失败。请检查 themes.json 的格式和主题内容。",
           "Failed to load the themes. Check the format and the themes of themes.json."});
    case StartStep::config:
      return settingsFailure({"配置加载失败。", "Failed to load the settings."});
    case StartStep::engine:
      return Text{"输入引擎初始化失败。", "The input engine failed to initialize."}.in(inChinese) +
             "\n" + pathList({"Dict: ", "Config: ", "Data dir: ", "User data dir: "}, paths);
    case StartStep::configWriter:
      return "Failed to start config writer.";
  }
  return reason;
}

void StartFailureReporter::failed(const StartFailure& failure) {
  // All fields are compared: the same step with another error code or path is news.
  if (said_ == failure) return;
  // Stored before the callback runs, so the same failure reported from inside it returns at once.
  said_ = failure;
  present_(failure);
}

}  // namespace kolva
