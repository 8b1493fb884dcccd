#pragma once

#include "Host/Event.h"

// How keyboard and mouse reach the input-system package, which a game may use instead of the input manager, or beside
// it. Main thread only.
//
// Provisional: the package's native half is missing.

inline void QueueInputSystemEvent(const Host::Event& event) {}

/// What was typed.
inline void QueueTextInput(const std::u16string& text) {}
/// What an input method has made so far; empty at the end.
inline void QueueIMECompositionForEvent(const std::u16string& composition) {}

/// The pointer has jumped, without any movement of the mouse.
inline void NotifyInputSystemOfMouseWarp(float x, float y) {}
