#pragma once

/// Binds the calls of scripts.
void BindInputTracking();
void BindInputDevices();
