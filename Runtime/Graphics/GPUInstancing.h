#pragma once

/// Whether the device draws many copies of a mesh with one call.
bool IsGPUInstancingEnabled();
