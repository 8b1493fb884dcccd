#pragma once

/// Displays and their descriptors, for scripts.
void BindXRDisplays();
