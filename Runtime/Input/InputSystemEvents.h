#pragma once

#include "Host/Event.h"

// How keyboard and mouse reach the input-system package, which a game may use instead of the input manager, or beside
// it. Main thread only.
//
// Provisional: the package's native half is missing.

inline void QueueInputSystemEvent(const Host::Event& event) {}

/// The pointer has jumped, without any movement of the mouse.
inline void NotifyInputSystemOfMouseWarp(float x, float y) {}
