/*
 * Talks to the X server over the connection that Qt already holds: it asks for the compositor,
 * sets a window's background and keeps some move events from Qt. Each entry point looks for that
 * connection first, and without one returns a fixed answer or does nothing.
 */
#include "KolvaIME/panel/x11_windows.h"

#include <xcb/xcb.h>

#include <QAbstractNativeEventFilter>
#include <QGuiApplication>
#include <QScreen>
#include <QWindow>
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>

namespace kolva {
namespace {

xcb_connection_t* x11Connection() {
  const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
  return x11 ? x11->connection() : nullptr;
}

// XCB hands over replies that the caller must free. A null reply, which means the request failed,
// is never passed to free.
template <class Reply>
std::unique_ptr<Reply, decltype(&std::free)> owned(Reply* reply) {
  return {reply, &std::free};
}

class GeometryFilter : public QAbstractNativeEventFilter {
 public:
  // Returning true keeps the event from Qt.
  bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override {
    if (type != "xcb_generic_event_t") return false;
    const auto* event = static_cast<const xcb_generic_event_t*>(message);
    // The top bit only marks events that another client sent; without the mask those would be
    // missed.
    if ((event->response_type & 0x7F) != XCB_CONFIGURE_NOTIFY) return false;
    const auto id = reinterpret_cast<const xcb_configure_notify_event_t*>(event)->window;
    const auto windows = QGuiApplication::topLevelWindows();
    // handle() is asked first because winId() would create a native window for one that has none.
    const auto found = std::ranges::find_if(
        windows, [&](QWindow* window) { return window->handle() && window->winId() == id; });
    if (found == windows.end() || !((*found)->flags() & Qt::BypassWindowManagerHint)) return false;
    // Qt learns from the event that a window has come to another screen.
    return QGuiApplication::screenAt((*found)->geometry().center()) == (*found)->screen();
  }
};

}  // namespace

bool compositorRuns() {
  xcb_connection_t* connection = x11Connection();
  if (!connection) return true;  // no X server: Wayland and pictures are always composed
  // The atom stays the same while the server runs and is asked for once; the owner is asked for at
  // each call, as a compositor can come and go.
  static const xcb_atom_t selection = [&]() -> xcb_atom_t {
    const std::string name = "_NET_WM_CM_S0";
    const auto reply = owned(xcb_intern_atom_reply(
        connection, xcb_intern_atom(connection, 0, name.size(), name.c_str()), nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
  }();
  const auto owner = owned(xcb_get_selection_owner_reply(
      connection, xcb_get_selection_owner(connection, selection), nullptr));
  return owner && owner->owner != XCB_WINDOW_NONE;
}

void startClear(QWindow& window) {
  xcb_connection_t* connection = x11Connection();
  if (!connection) return;
  const uint32_t clear = 0;
  xcb_change_window_attributes(connection, static_cast<xcb_window_t>(window.winId()),
                               XCB_CW_BACK_PIXEL, &clear);
}

void trustOwnGeometry() {
  // Static because Qt does not take ownership of the filter and calls it for as long as it is
  // installed.
  static GeometryFilter filter;
  if (x11Connection()) qApp->installNativeEventFilter(&filter);
}

}  // namespace kolva
