#pragma once

#include "Runtime/BaseClasses/PPtr.h"

class Texture2D;

/// Provisional: there are no layers yet, only references to them.
class TerrainLayer
{
public:
    static constexpr char kClassName[] = "TerrainLayer";
};

/// How the ground of a terrain is painted.
///
/// Provisional: nobody paints it yet.
struct SplatDatabase
{
    static const char* GetTypeString() { return "SplatDatabase"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(m_TerrainLayers, "m_TerrainLayers");
        transfer.Transfer(m_AlphaTextures, "m_AlphaTextures");
        transfer.Transfer(m_AlphamapResolution, "m_AlphamapResolution");
        transfer.Transfer(m_BaseMapResolution, "m_BaseMapResolution");
    }

    dynamic_array<PPtr<TerrainLayer>> m_TerrainLayers;
    dynamic_array<PPtr<Texture2D>> m_AlphaTextures; ///< their channels say how much of each layer there is
    int32_t m_AlphamapResolution = 512;
    int32_t m_BaseMapResolution = 512;
};
