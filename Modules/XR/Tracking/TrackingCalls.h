#pragma once

/// What scripts may call.
void BindInputTracking();
void BindInputDevices();
