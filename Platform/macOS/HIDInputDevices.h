#pragma once

// Joysticks and game pads as the input-system package gets them: with every report that they send, and the descriptor
// that its scripts read these by. Main thread only.

/// Call it once a frame: devices may come and go, and have new reports.
void UpdateHIDInputDevices();
void ForgetHIDInputDevices();
