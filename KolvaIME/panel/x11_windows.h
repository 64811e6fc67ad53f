#pragma once

// What the small windows beside the caret need of the X server. Elsewhere nothing of it
// is needed, and these do nothing. Main thread only, with a QApplication.

class QWindow;

namespace kolva {

// Whether windows may be translucent. Without a compositor what should be clear is
// black.
bool compositorRuns();

// Until it is first drawn, and where it grows, a window is clear rather than grey. For
// windows that may be translucent.
void startClear(QWindow& window);

// Spares Qt asking the server where such a window is, several times for each key: nobody
// but us moves them.
void trustOwnGeometry();

}  // namespace kolva
