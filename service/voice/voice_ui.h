#pragma once

// What people see of a dictation. The application shows it; any thread may call, with
// locks held: nothing here waits for the main thread or calls back at once.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace mivora {

// How the panel looks. Colours are 0xBBGGRR.
struct VoiceLook {
  struct Palette {
    uint32_t background = 0;
    uint32_t border = 0;
    uint32_t text = 0;
    uint32_t comment = 0;
    uint32_t accent = 0;
    uint32_t accent_text = 0;

    bool operator==(const Palette&) const = default;
  };
  std::string language = "auto";   // "zh-CN", "en-US", or as the desktop has it
  std::optional<Palette> palette;  // none: light or dark, as the desktop is
  std::string font;                // none: the desktop's

  bool operator==(const VoiceLook&) const = default;
};

class VoiceUi {
 public:
  enum class Message : int32_t {
    noSpeech = 0,
    noText = 1,
    noMicrophone = 2,
    microphoneDenied = 3,
    microphoneFailed = 4,
    noModel = 5,
    disabled = 6,
    restartProgram = 7,
    failed = 8,
    pluginNotReady = 9,
    pluginLoading = 10,
    pluginFailed = 11,
    pluginTimeout = 12,
    pluginPrivate = 13,
    pluginSettingsChanged = 14,
    pluginLanguage = 15,
    microphoneAsk = 16,
    secureInput = 17,
  };

  virtual ~VoiceUi() = default;
  // `clicked`: the person wants the recording to end. On the main thread.
  virtual void start(std::function<void()> clicked) = 0;
  virtual void stop() = 0;
  virtual void set_look(VoiceLook look) = 0;
  // `listener`: the plugin that hears what is said; empty for ourselves.
  virtual void show_listening(const std::string& listener) = 0;
  virtual void add_level(float level, bool speech) = 0;  // from 0 to 1
  virtual void show_partial(const std::string& text) = 0;
  virtual void show_recognizing() = 0;
  // A plugin that has been at it for so long; `keep_text` leaves the last text visible.
  virtual void show_waiting(const std::string& plugin, int32_t seconds, bool keep_text) = 0;
  virtual void show_message(Message message) = 0;
  virtual void hide() = 0;
  // The caret in screen points, and the level of its window.
  virtual void set_anchor(double x, double y, double width, double height, int32_t level) = 0;
};

}  // namespace mivora
