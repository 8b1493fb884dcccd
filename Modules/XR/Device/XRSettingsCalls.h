#pragma once

/// The settings, numbers and devices of head-mounted displays, for scripts.
void BindXRSettings();
