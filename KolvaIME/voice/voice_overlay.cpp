/*
 * Keeps the state of a dictation under a mutex and mirrors it in a small Qt window. A call that
 * changes the state edits it under the lock and, if people would see the change, posts one update
 * to the main queue; the update copies the state and hands the copy to the panel. The panel owns
 * the window and two timers, one that draws frames and one that ends a message. `start` has to
 * come before an update runs, because an update that finds no click handler does nothing. `stop`
 * destroys the window, so it belongs on the main thread.
 */
#include "KolvaIME/voice/voice_overlay.h"

#include <QTimer>
#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>
#include <utility>

#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/panel/x11_windows.h"
#include "KolvaIME/voice/overlay_view.h"
#include "platform/main_queue.h"

namespace kolva {
namespace {

using Mode = VoiceContent::Mode;

constexpr int frameMilliseconds = 33;
constexpr int messageMilliseconds = 2200;

// Copied whole under the lock, so that the panel never draws half a change.
struct State {
  Mode mode = Mode::hidden;
  VoiceMessage message = VoiceMessage::noSpeech;
  VoiceLevels levels{};
  QString partial;
  QString listener;  // the plugin that hears
  std::optional<VoiceContent::Wait> wait;
  bool keepsText = false;
  mivora::VoiceLook look;
  std::optional<Rect> caret;
  uint64_t serial = 0;  // one more for each new appearance
};

// Comparing with exact zero works because silence is stored as 0 and `render` cuts faint levels to
// 0.
bool isStill(const VoiceLevels& levels) {
  return std::all_of(levels.begin(), levels.end(), [](float level) { return level == 0; });
}

// In the middle of the screen that people look at, a little above its lower edge.
std::optional<Rect> placeOf(int width, const std::optional<Rect>& caret) {
  constexpr double above = 72;
  const Screens screens = currentScreens();
  if (screens.frames.empty()) return {};
  // The caret only chooses the screen; when there is none, or no screen is found for it, the first
  // one serves.
  const int index = caret ? screens.index(*caret).value_or(0) : 0;
  const Rect& usable = screens.bounds(index);
  const double high = VoiceOverlayView::height;
  // `y` counts upwards from the lower edge. With a panel 52 high, a screen of 1000 leaves 948,
  // which is cut to 72; a screen of 100 gives 48, and one lower than the panel gives 0.
  return Rect{std::floor(usable.x + (usable.width - width) / 2),
              std::floor(usable.y + std::clamp(usable.height - high, 0.0, above)),
              static_cast<double>(width), high};
}

// The window and its timers. Main thread.
class Panel {
 public:
  Panel(VoiceOverlayDesktop desktop, std::function<State()> read, std::function<void()> clicked,
        std::function<void(uint64_t)> expired)
      : desktop_(std::move(desktop)), read_(std::move(read)) {
    view_.stopClicked = std::move(clicked);
    frames_.setInterval(frameMilliseconds);
    // Reads the state afresh for each frame, because `add_level` posts no update while sound is
    // already showing.
    frames_.callOnTimeout([this] {
      phase_ += frameMilliseconds / 1000.0;
      render(read_());
    });
    message_.setSingleShot(true);
    message_.setInterval(messageMilliseconds);
    // Passes the serial that is shown when the time is up, so that `expire` can tell its message
    // from a later appearance.
    message_.callOnTimeout([this, expired = std::move(expired)] { expired(shown_); });
  }

  // Makes the window, with its font, before it is needed.
  void prepare(State state) {
    // `render` ignores a hidden state, so the copy gets another mode; `winId` then creates the
    // native window without showing it.
    state.mode = Mode::listening;
    render(state);
    view_.winId();
  }

  void show(const State& state) {
    if (state.mode == Mode::hidden) {
      frames_.stop();
      message_.stop();
      view_.resetPointer();
      view_.hide();
      return;
    }
    // Only a new appearance starts afresh: a second message gets its full 2200 ms. A change within
    // one, such as a longer partial text, keeps the falling levels and the running timers.
    if (state.serial != shown_) {
      shown_ = state.serial;
      levels_ = {};
      view_.resetPointer();
      frames_.stop();
      message_.stop();
      if (state.mode == Mode::message) message_.start();
    }
    // Started before `render`, which stops the frames again when listening has no sound to show.
    if (state.mode != Mode::message && !frames_.isActive()) frames_.start();
    render(state);
    if (!view_.isVisible()) {
      view_.show();
      view_.raise();
    }
  }

 private:
  void render(const State& state) {
    if (state.mode == Mode::hidden) return;
    constexpr float fall = 0.82f;
    constexpr float invisible = 0.01f;
    for (size_t i = 0; i < levels_.size(); ++i) {
      // A level rises at once and falls by 18% a frame: from 1 to 0.82, 0.67 and so on, until
      // after 24 frames, about 0.8 s, it is under 0.01 and becomes 0. That exact 0 lets the frames
      // stop.
      levels_[i] = std::max(state.levels[i], levels_[i] * fall);
      if (levels_[i] < invisible) levels_[i] = 0;
    }
    // The next sound starts it again.
    if (state.mode == Mode::listening && isStill(levels_)) frames_.stop();

    VoiceContent content;
    content.mode = state.mode;
    content.message = state.message;
    content.levels = levels_;
    if (state.mode == Mode::listening || (state.mode == Mode::recognizing && state.keepsText)) {
      content.partial = singleLine(state.partial);
    }
    if (state.mode == Mode::recognizing) {
      content.wait = state.wait;
      content.phase = phase_;
    }
    // Asked at each render, so that running frames follow a change of theme. A palette in the look
    // goes before both.
    const bool dark = desktop_.isDark && desktop_.isDark();
    content.palette = state.look.palette.value_or(voicePalette(dark));
    content.english = usesEnglish(state.look.language, desktop_.prefersChinese);
    content.font = QString::fromStdString(state.look.font);
    place(view_.apply(content), state.caret);
  }

  void place(int width, const std::optional<Rect>& caret) {
    const auto frame = placeOf(width, caret);
    if (!frame) return;
    const Size size{frame->width, frame->height};
    const QRect wanted(toQtScreen({frame->x, frame->y}, size),
                       QSize(width, VoiceOverlayView::height));
    // The mask depends on the size alone, so an unchanged geometry needs no new one.
    if (view_.geometry() == wanted) return;
    view_.setGeometry(wanted);
    if (compositorRuns()) {
      view_.clearMask();
    } else {
      view_.setMask(roundedShape(view_.size(), VoiceOverlayView::height / 2.0));
    }
  }

  const VoiceOverlayDesktop desktop_;
  const std::function<State()> read_;
  VoiceOverlayView view_;
  QTimer frames_;
  QTimer message_;
  uint64_t shown_ = 0;
  VoiceLevels levels_{};
  double phase_ = 0;
};

class VoiceOverlay : public mivora::VoiceUi {
 public:
  explicit VoiceOverlay(VoiceOverlayDesktop desktop)
      : shared_(std::make_shared<Shared>(std::move(desktop))) {}
  ~VoiceOverlay() override { stop(); }

  // Main thread.
  void start(std::function<void()> clicked) override { shared_->clicked = std::move(clicked); }
  // Without `clicked`, an update that is still queued returns before it could make the panel
  // again.
  void stop() override {
    shared_->clicked = {};
    shared_->panel.reset();
  }

  void set_look(mivora::VoiceLook look) override {
    change([&](State& state) {
      // A look that arrives while nothing is shown is stored without an update; the next
      // appearance brings it along.
      if (state.look == look) return false;
      state.look = std::move(look);
      return state.mode != Mode::hidden;
    });
  }
  void show_listening(const std::string& listener) override {
    change([&](State& state) {
      appear(state, Mode::listening);
      state.levels = {};
      state.listener = QString::fromStdString(listener);
      // The plugin's name stands where the text will come, as "→ Open Ears". `show_waiting`
      // compares with this same form.
      state.partial = listener.empty() ? QString() : QStringLiteral("→ ") + state.listener;
      state.keepsText = false;
      return true;
    });
  }
  void add_level(float level, bool speech) override {
    change([&](State& state) {
      const bool wasStill = isStill(state.levels);
      std::rotate(state.levels.begin(), state.levels.begin() + 1, state.levels.end());
      // The oldest level has left at the front. Sound that is no speech, or a level that is not
      // finite, counts as silence.
      state.levels.back() = speech && std::isfinite(level) ? std::clamp(level, 0.0f, 1.0f) : 0;
      // Otherwise the panel looks at them by itself.
      return wasStill && state.levels.back() > 0 && state.mode == Mode::listening;
    });
  }
  void show_partial(const std::string& text) override {
    change([&](State& state) {
      QString shown = QString::fromStdString(text);
      // A partial text that comes after listening has ended is dropped.
      if (state.mode != Mode::listening || state.partial == shown) return false;
      state.partial = std::move(shown);
      return true;
    });
  }
  void show_recognizing() override {
    change([](State& state) {
      appear(state, Mode::recognizing);
      state.wait.reset();
      state.keepsText = false;
      return true;
    });
  }
  void show_waiting(const std::string& plugin, int32_t seconds, bool keepText) override {
    change([&](State& state) {
      // Worked out before `appear` changes the mode. Text is kept from listening, or from an
      // earlier call that kept it, but not when it is empty or only the plugin's name.
      state.keepsText = keepText && (state.mode == Mode::listening || state.keepsText) &&
                        !state.partial.isEmpty() &&
                        state.partial != QStringLiteral("→ ") + state.listener;
      // Repeated calls only change the seconds; the serial stays, so the panel does not start
      // afresh.
      if (state.mode != Mode::recognizing) appear(state, Mode::recognizing);
      state.wait = {QString::fromStdString(plugin), std::max(seconds, 0)};
      return true;
    });
  }
  void show_message(Message message) override {
    change([&](State& state) {
      appear(state, Mode::message);
      state.message = message;
      return true;
    });
  }
  void hide() override {
    change([](State& state) {
      appear(state, Mode::hidden);
      return true;
    });
  }
  void set_anchor(double x, double y, double width, double height, int32_t) override {
    change([&](State& state) {
      const Rect caret{x, y, width, height};
      const auto wanted = isUsableRect(caret) ? std::optional(caret) : std::nullopt;
      if (state.caret == wanted) return false;
      state.caret = wanted;
      return state.mode != Mode::hidden;
    });
  }

 private:
  // Queued updates hold it weakly.
  struct Shared : std::enable_shared_from_this<Shared> {
    explicit Shared(VoiceOverlayDesktop desktop) : desktop(std::move(desktop)) {}

    State read() {
      std::lock_guard lock(mutex);
      return state;
    }

    void update() {
      // The flag is cleared under the same lock as the copy: a change made after it posts an
      // update of its own, so none is lost.
      const State now = [&] {
        std::lock_guard lock(mutex);
        scheduled = false;
        return state;
      }();
      if (!clicked) return;  // stopped
      if (!panel) {
        panel = std::make_unique<Panel>(
            desktop, [this] { return read(); },
            [this] {
              // Acts on a copy, because the handler may call `stop`, which clears `clicked` while
              // it runs.
              if (const auto act = clicked; act && read().mode == Mode::listening) act();
            },
            [this](uint64_t serial) { expire(serial); });
        // A dictation begins by hiding what was shown before it: the window is made while
        // the microphone opens.
        if (now.mode == Mode::hidden) panel->prepare(now);
      }
      panel->show(now);
    }

    void expire(uint64_t serial) {
      {
        std::lock_guard lock(mutex);
        // If message 5 runs out after message 6 has appeared, the serials differ and message 6
        // stays.
        if (state.mode != Mode::message || state.serial != serial) return;
        state.mode = Mode::hidden;
      }
      // Outside the lock, since `update` takes the same mutex.
      update();
    }

    const VoiceOverlayDesktop desktop;
    std::mutex mutex;  // the next two
    State state;
    bool scheduled = false;
    std::function<void()> clicked;  // main thread, as the panel
    // Declared last, so it goes before the members that its callbacks use.
    std::unique_ptr<Panel> panel;
  };

  // The caller holds the lock. Even the same mode again counts as a new appearance.
  static void appear(State& state, Mode mode) {
    state.mode = mode;
    ++state.serial;
  }

  // `apply` tells whether people would see the change. However many there are, one
  // update waits for the main thread.
  template <class Apply>
  void change(const Apply& apply) {
    {
      std::lock_guard lock(shared_->mutex);
      // The flag is set only for a change that shows. Three partial texts before the main thread
      // gets its turn make one update, which shows the third.
      if (!apply(shared_->state) || std::exchange(shared_->scheduled, true)) return;
    }
    platform::main_queue().post([weak = std::weak_ptr(shared_)] {
      if (const auto shared = weak.lock()) shared->update();
    });
  }

  const std::shared_ptr<Shared> shared_;
};

}  // namespace

std::unique_ptr<mivora::VoiceUi> makeVoiceOverlay(VoiceOverlayDesktop desktop) {
  return std::make_unique<VoiceOverlay>(std::move(desktop));
}

}  // namespace kolva
