#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

class TerrainData;
class TerrainLayer;
class Texture2D;

/// What terrains had instead of layers. Scripts may still ask for them.
struct SplatPrototype
{
    static const char* GetTypeString() { return "SplatPrototype"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<Texture2D> texture;
    PPtr<Texture2D> normalMap;
    Vector2f tileSize = {15, 15};
    Vector2f tileOffset = {0, 0};
    Vector4f specularMetallic = {0, 0, 0, 0};
    float smoothness = 0;
};

/// How the ground of a terrain is painted: the layers, and textures that say how much of each there is. Layer 4 * t + c
/// has channel c of texture t.
///
/// Provisional: nobody paints it yet.
class SplatDatabase
{
public:
    explicit SplatDatabase(TerrainData& owner) : m_Owner(owner) {}

    static const char* GetTypeString() { return "SplatDatabase"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    void AwakeFromLoad();
    void MainThreadCleanup() {}

    const dynamic_array<PPtr<TerrainLayer>>& GetTerrainLayers() const { return m_TerrainLayers; }
    const dynamic_array<PPtr<Texture2D>>& GetAlphaTextures() const { return m_AlphaTextures; }
    int32_t GetAlphamapResolution() const { return m_AlphamapResolution; }
    int32_t GetBaseMapResolution() const { return m_BaseMapResolution; }

private:
    TerrainData& m_Owner;
    dynamic_array<PPtr<TerrainLayer>> m_TerrainLayers{kMemTerrain};
    dynamic_array<SplatPrototype> m_Splats{kMemTerrain}; // of old files, until it awakes
    dynamic_array<PPtr<Texture2D>> m_AlphaTextures{kMemTerrain};
    int32_t m_AlphamapResolution = 512;
    int32_t m_BaseMapResolution = 512;
    bool m_IsClone = false; // the textures are still those of another terrain
};
