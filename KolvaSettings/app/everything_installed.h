/*
 * Fills a test folder with glossaries, voice models and a translator, and the fake backend with
 * plugins, then makes new controllers that find all this. The parts begin as a copy of the
 * context's; folder, packs, models, learning and voice are replaced, and the others stay shared
 * with the context. The context must therefore be one with the fake backend and must not be closed
 * while this is in use.
 */
#pragma once

// For pictures and benchmarks: the window's parts as they are for a person who has
// everything, 50 plugins, all language packs and a model for each kind of work.

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <utility>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/packs/glossary_catalog.h"
#include "formats/glossary_writer.h"
#include "formats/test_voice_model.h"
#include "platform/test_folder.h"

namespace kolva::settings {

class EverythingInstalled {
 public:
  static constexpr int plugins = 50;

  // `application` has the programs that try models. The translator is the file `model`, if
  // any; the models for speech are those of the build's folder, in which the program runs.
  EverythingInstalled(const AppContext& context, PackApplication application,
                      const std::string& model = {})
      : parts_(context.parts()) {
    // Files and plugins are put in place before the controllers that look for them are made.
    install(model);
    addPlugins(&context.fake()->pluginStore);
    parts_.folder = std::make_shared<FixedPhraseFolder>(folder_.path());
    // No transport is given, so nothing can be downloaded.
    parts_.packs = std::make_shared<PackController>(
        PackController::Parts{parts_.folder, std::move(application), "1.0", nullptr});
    ModelsController::Parts models{parts_.model, parts_.packs, parts_.requester, parts_.folder};
    // A twentieth of a second, so that pictures and benchmarks don't wait long for a change to be
    // seen.
    models.pollSeconds = 0.05;
    parts_.models = std::make_shared<ModelsController>(std::move(models));
    parts_.models->connect();
    parts_.learning =
        std::make_shared<LearningController>(parts_.model, parts_.packs, parts_.models);
    parts_.learning->connect();
    parts_.voice = std::make_shared<VoiceController>(
        VoiceController::Parts{parts_.model, parts_.packs, parts_.models});
    parts_.voice->connect();
  }
  // Closes the controllers made here; the context closes its own. Learning and voice go before the
  // packs that they use.
  ~EverythingInstalled() {
    parts_.learning->close();
    parts_.voice->close();
    parts_.packs->close();
  }
  // A copy would share the controllers and close them a second time.
  EverythingInstalled(const EverythingInstalled&) = delete;
  EverythingInstalled& operator=(const EverythingInstalled&) = delete;

  const PageParts& parts() const { return parts_; }
  const std::string& folder() const { return folder_.path(); }  // of the user's data

 private:
  void install(const std::string& model) const {
    namespace fs = std::filesystem;
    fs::create_directories(folder_ / "glossary");
    std::vector<mivora::GlossaryEntry> words;
    // 5,000 words with one reading give the glossary some bulk. The three added after them share
    // the reading "shi:jian", so one reading leads to several words, one of them with two
    // meanings.
    for (int i = 0; i < 5'000; ++i) {
      words.push_back({"词" + std::to_string(i), "ci", {{mivora::GlossPos::noun, "word"}}});
    }
    words.push_back({"时间",
                     "shi:jian",
                     {{mivora::GlossPos::noun, "time"}, {mivora::GlossPos::none, "moment"}}});
    words.push_back({"事件", "shi:jian", {{mivora::GlossPos::noun, "event, incident"}}});
    words.push_back({"实践", "shi:jian", {{mivora::GlossPos::verb, "put into practice"}}});
    // Every language pair gets the same words under its own file name.
    for (const auto& [source, target] : GlossaryCatalog::pairs()) {
      std::ofstream(folder_ / ("glossary/" + GlossaryCatalog::id(source, target) + ".gloss"),
                    std::ios::binary)
          << mivora::glossary_pack(source, target, 3, words);
    }
    for (const auto kind :
         {mivora::voice::VoiceModel::SenseVoice, mivora::voice::VoiceModel::Qwen3Asr}) {
      mivora::voice::install_stand_in(folder_ / "local", kind);
    }
    fs::create_directories(folder_ / "translator/v1");
    // Names the folder "v1" and the file "m.gguf", so the model has to lie at translator/v1/m.gguf
    // below.
    std::ofstream(folder_ / "translator/translator.json")
        << R"({"dir":"v1","model":"m.gguf","prompt":"kolva-mt-1","version":1})";
    if (model.empty()) {
      std::ofstream(folder_ / "translator/v1/m.gguf") << "sick";
    } else {
      // Throws if the model cannot be copied, which ends the constructor.
      fs::copy_file(model, folder_ / "translator/v1/m.gguf");
    }
  }

  static void addPlugins(FakePluginStore* store) {
    // The ids run from "assistant-10" to "assistant-59". All have two digits, so sorting them as
    // text keeps their order.
    for (int i = 0; i < plugins; ++i) {
      FakePlugin plugin;
      plugin.id = "assistant-" + std::to_string(10 + i);
      // Odd numbers get a long Chinese name and even ones an English one, to try both scripts in a
      // row's width.
      plugin.name = i % 2 ? "离线语言模型助手：逐字排序、整句组合与下一个词的预测（第 " +
                                std::to_string(i) + " 版）"
                          : "Offline language assistant for ranking and sentences, edition " +
                                std::to_string(i);
      // Every fifth plugin, beginning with the first, has a long version text; number 6 has "1.6".
      plugin.version = i % 5 ? "1." + std::to_string(i) : "2026.12.24-rc.1+build.20261224";
      plugin.declares = {"rank", "compose", "next"};
      // The two conditions overlap: number 12 can both translate and do voice, number 7 neither.
      if (i % 3 == 0) plugin.declares.emplace_back("translate");
      if (i % 4 == 0) plugin.declares.emplace_back("voice");
      plugin.recorded = i % 2 == 0;
      if (i == 7) plugin.error = "manifest.json: \"command\" must be a list of texts";
      store->plugins.push_back(std::move(plugin));
    }
    // These are numbers 0 and 2 of the loop, one running and one disabled after an error. The
    // other plugins have no state.
    store->states = {
        {"assistant-10", JSONValue::Object{{"state", "running"}, {"calls", 1204}, {"p50_ms", 12}}},
        {"assistant-12", JSONValue::Object{{"state", "disabled"},
                                           {"calls", 3},
                                           {"p50_ms", 212},
                                           {"last_error", "the plugin ended with status 1"}}}};
  }

  // Declared before parts_, so it is made first and destroyed last: the controllers are let go
  // while their folder is still there.
  const platform::TestFolder folder_;
  PageParts parts_;
};

}  // namespace kolva::settings
