#pragma once

/// Binds the calls for the settings, numbers and devices of head-mounted displays.
void BindXRSettings();
