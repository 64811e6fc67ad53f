/*
 * Reports voice input through two functions of the desktop, one for a short symbol and one for a
 * notice, in place of a drawn panel. Calls that show something or set the language are posted to
 * the main queue, where the shared state is used; levels, partial texts and the anchor are
 * ignored.
 */
#include "KolvaIME/voice/voice_notices.h"

#include <utility>

#include "KolvaIME/voice/overlay_texts.h"
#include "platform/main_queue.h"

namespace kolva {
namespace {

class VoiceNotices : public mivora::VoiceUi {
 public:
  explicit VoiceNotices(VoiceNoticesDesktop desktop)
      : shared_(std::make_shared<Shared>(Shared{std::move(desktop)})) {}

  void start(std::function<void()>) override {}
  void stop() override { showSymbol(""); }
  void set_look(mivora::VoiceLook look) override {
    onMain([look = std::move(look)](Shared& shared) { shared.language = look.language; });
  }
  void show_listening(const std::string&) override { showSymbol("🎤"); }
  void add_level(float, bool) override {}
  void show_partial(const std::string&) override {}
  void show_recognizing() override { showSymbol("…"); }
  void show_waiting(const std::string&, int32_t seconds, bool) override {
    // Called again as the seconds go by; the symbol is set once, at 0.
    if (seconds == 0) showSymbol("…");
  }
  void show_message(Message message) override {
    onMain([message](Shared& shared) {
      // The symbol goes first, so that it does not stay beside the notice.
      shared.desktop.showSymbol("");
      const bool english = usesEnglish(shared.language, shared.desktop.prefersChinese);
      shared.desktop.showNotice(voiceMessageText(message, english).toStdString());
    });
  }
  void hide() override { showSymbol(""); }
  void set_anchor(double, double, double, double, int32_t) override {}

 private:
  struct Shared {
    VoiceNoticesDesktop desktop;
    std::string language = "auto";  // main thread
  };

  void onMain(std::function<void(Shared&)> act) {
    // The task holds a weak pointer: if the object is gone by the time it runs, it does nothing.
    platform::main_queue().post([weak = std::weak_ptr(shared_), act = std::move(act)] {
      if (const auto shared = weak.lock()) act(*shared);
    });
  }
  // The bare pointer is kept until the task runs, so pass string literals.
  void showSymbol(const char* symbol) {
    onMain([symbol](Shared& shared) { shared.desktop.showSymbol(symbol); });
  }

  const std::shared_ptr<Shared> shared_;
};

}  // namespace

std::unique_ptr<mivora::VoiceUi> makeVoiceNotices(VoiceNoticesDesktop desktop) {
  return std::make_unique<VoiceNotices>(std::move(desktop));
}

}  // namespace kolva
