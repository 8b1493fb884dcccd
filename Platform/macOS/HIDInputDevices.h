#pragma once

// Joysticks and game pads as the input-system package gets them: with every report that they send, and the descriptor
// that its scripts read these by. Main thread only.

/// Once a frame: they may come and go, and have new reports.
void UpdateHIDInputDevices();
void ForgetHIDInputDevices();
