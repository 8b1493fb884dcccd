#pragma once

/// Whether the device draws many copies of a mesh with one call.
// Provisional: these draws are missing.
inline bool IsGPUInstancingEnabled()
{
    return false;
}
