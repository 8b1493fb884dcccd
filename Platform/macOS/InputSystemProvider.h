#pragma once

#include "Host/Event.h"

// How keyboard, mouse, pen and game pads reach the input-system package, which a game may use instead of the input
// manager, or beside it. Each is a device that always tells its whole state. Without the package nothing happens. Main
// thread only.

/// Call it once, if the game uses the package.
void StartInputSystemProvider();

/// Call it once a frame: game pads may come and go.
void UpdateInputSystemDevices();

void QueueInputSystemEvent(const Host::Event& event);

/// Hands over what was typed; for the time see Host::Event.
void QueueTextInput(const std::u16string& text, uint64_t ticks = 0);
/// Hands over what an input method has made so far. The text is empty at the end.
void QueueIMECompositionForEvent(const std::u16string& composition);

/// Call it when the pointer has jumped without any movement of the mouse.
void NotifyInputSystemOfMouseWarp(float x, float y);
