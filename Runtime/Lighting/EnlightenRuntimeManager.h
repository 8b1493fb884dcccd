#pragma once

/// Works out global illumination while the game runs.
// Provisional: there is none.
class EnlightenRuntimeManager
{
public:
    void ReleaseAllAlbedoData() {}
    void UpdateAllMaterials() {}
};

inline EnlightenRuntimeManager* GetEnlightenRuntimeManager()
{
    return nullptr;
}
