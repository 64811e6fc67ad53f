/*
 * Asks the X server, over the connection that Qt already has, which window holds the focus, and
 * climbs through its parents until one names a process. The answer is the file name of that
 * process's executable. A failed reply ends the search with no answer.
 */
#include "KolvaIME/bus/active_program.h"

#include <xcb/xcb.h>

#include <QtGui/QGuiApplication>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "platform/linux/process_table.h"

namespace kolva {
namespace {

// XCB hands out replies from malloc, so they go back through free.
template <class T>
using Reply = std::unique_ptr<T, decltype(&std::free)>;

template <class T>
Reply<T> own(T* reply) {
  return {reply, &std::free};
}

uint32_t processOf(xcb_connection_t* x, xcb_window_t window) {
  static const xcb_atom_t name = [x] {
    constexpr std::string_view text = "_NET_WM_PID";
    const auto cookie = xcb_intern_atom(x, 0, text.size(), text.data());
    const auto reply = own(xcb_intern_atom_reply(x, cookie, nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
  }();
  const auto cookie = xcb_get_property(x, 0, window, name, XCB_ATOM_CARDINAL, 0, 1);
  const auto reply = own(xcb_get_property_reply(x, cookie, nullptr));
  // A window without the property gives a length of 0; the result 0 then stands for no process.
  if (!reply || xcb_get_property_value_length(reply.get()) != sizeof(uint32_t)) return 0;
  return *static_cast<uint32_t*>(xcb_get_property_value(reply.get()));
}

}  // namespace

std::optional<std::string> activeProgram() {
  auto* native = qGuiApp ? qGuiApp->nativeInterface<QNativeInterface::QX11Application>() : nullptr;
  xcb_connection_t* x = native ? native->connection() : nullptr;
  if (!x) return {};
  const auto focus = own(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
  xcb_window_t window = focus ? focus->focus : 0;

  // The focus may be on a window inside the program's own.
  constexpr int deepest = 16;
  // The values 0 and 1 mean no focus and focus by pointer, not windows. The root's parent is 0,
  // which ends the climb.
  for (int i = 0; i < deepest && window > XCB_INPUT_FOCUS_POINTER_ROOT; i++) {
    if (const uint32_t process = processOf(x, window)) {
      const std::string path = platform::process_executable_path(std::to_string(process));
      if (path.empty()) return {};
      // "/usr/bin/kate" gives "kate"; without a slash, npos + 1 is 0 and the path stays whole.
      return path.substr(path.rfind('/') + 1);
    }
    const auto tree = own(xcb_query_tree_reply(x, xcb_query_tree(x, window), nullptr));
    if (!tree) return {};
    window = tree->parent;
  }
  return {};
}

}  // namespace kolva
