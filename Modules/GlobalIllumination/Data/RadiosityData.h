#pragma once

#include "Host/Enlighten/MaterialInput.h"
#include "Modules/GlobalIllumination/Data/GIFiles.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

/// All that was precomputed for a GI system, and the colours of its surfaces, which are drawn while the game runs. The
/// memory for those is made when somebody first asks for any of it:
///
///     if (uint8_t* albedo = data.GetAlbedoTextureData()) ...
///
/// It is copied as it is: of all copies, one owns what they point to, and is released.
struct RadiosityData
{
    /// Frees everything but the hash.
    void Release();
    /// Frees the memory that is allocated on demand. It comes back when it is needed again.
    void ReleaseMaterialMemory();

    // These return null if there is no memory, or if the data aren't complete.

    uint8_t* GetAlbedoTextureData() { return GetCreated(m_AlbedoTextureData); }      ///< 4 bytes for each texel
    uint16_t* GetEmissiveTextureData() { return GetCreated(m_EmissiveTextureData); } ///< 4 half floats for each
    Enlighten::AlbedoBuffer* GetAlbedoBuffer() { return GetCreated(m_AlbedoBuffer); }
    Enlighten::EmissiveBuffer* GetEmissiveBuffer() { return GetCreated(m_EmissiveBuffer); }
    Enlighten::DynamicMaterialWorkspace* GetDynamicMaterialWorkspace()
    {
        return GetCreated(m_DynamicMaterialWorkspace);
    }

    /// Returns whether the texture data have been made.
    bool HasMaterialMemory() const { return m_AlbedoTextureData != nullptr; }
    /// Gets the size of both textures. Returns false without a system core.
    bool GetAlbedoTextureSize(uint32_t& width, uint32_t& height) const;

    Enlighten::InputWorkspace* inputWorkspace = nullptr;
    Enlighten::PrecomputedVisibilityData* visibilityData = nullptr;
    Enlighten::RadSystemCore* systemCore = nullptr;
    Enlighten::ClusterAlbedoWorkspaceMaterialData* materialData = nullptr;
    Geo::GeoRGBXTexture* rgbxTexture = nullptr;
    TexelGroupMap* texelGroupMap = nullptr;
    Hash128 systemHash;

private:
    template <class T>
    T* GetCreated(T*& memory)
    {
        return memory || CreateMaterialMemory() ? memory : nullptr;
    }
    bool CreateMaterialMemory();

    uint8_t* m_AlbedoTextureData = nullptr;
    uint16_t* m_EmissiveTextureData = nullptr;
    Enlighten::DynamicMaterialWorkspace* m_DynamicMaterialWorkspace = nullptr;
    Enlighten::AlbedoBuffer* m_AlbedoBuffer = nullptr;
    Enlighten::EmissiveBuffer* m_EmissiveBuffer = nullptr;
};

/// The places of the probes of a set.
class ProbeSetPositions
{
public:
    static ProbeSetPositions* Create();
    /// Ignores null.
    static void Destroy(ProbeSetPositions* positions);

    /// Reads the places. Returns false, and has none, if the file is cut off.
    bool Read(Geo::IGeoInputStream& stream);
    const dynamic_array<Vector4f>& Get() const { return m_Positions; }

private:
    dynamic_array<Vector4f> m_Positions{kMemDynamicArray};
};

/// Everything that was precomputed for a set of light probes. It is copied like RadiosityData.
struct ProbeSetData
{
    /// Frees everything but the hash.
    void Release();

    Enlighten::RadProbeSetCore* core = nullptr;
    ProbeSetPositions* positions = nullptr;
    Hash128 probeSetHash;
};
