#pragma once

#include <cstdint>

/// How many meshes with bones the cameras see.
// Provisional: there are no such renderers.
inline uint32_t GetVisibleSkinnedMeshRendererCount()
{
    return 0;
}
