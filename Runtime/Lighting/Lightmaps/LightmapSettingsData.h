#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/Vector4f.h"

enum LightmapsMode : int32_t
{
    kLightmapsNonDirectional,
    kLightmapsDirectional ///< they also know where most of the light comes from
};

/// One lightmap, as the graphics device knows it.
struct LightmapTextureIDs
{
    TextureID color;
    TextureID directional;
    TextureID shadowMask;
};

/// How global illumination is worked out while the game runs.
struct GISettings
{
    static const char* GetTypeString() { return "GISettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t materialUpdateTimeSlice = 8;
    float updateThreshold = 1;
    float m_BounceScale = 1;
    float m_AlbedoBoost = 1;
    float m_IndirectOutputScale = 1;
    uint32_t m_EnvironmentLightingMode = 0; ///< 1: it is baked
    bool m_EnableBakedLightmaps = true;
    bool m_EnableRealtimeLightmaps = false;
};

struct LightmapState
{
    /// The lightmap with this number. All IDs are 0 when there is none.
    LightmapTextureIDs GetLightmap(uint16_t index) const { return Find(lightmaps, index); }
    LightmapTextureIDs GetRealtimeLightmap(uint16_t index) const { return Find(realtimeLightmaps, index); }

    int32_t mode = kLightmapsDirectional; ///< of all lightmaps
    bool hasShadowMask = false;           ///< at least one of them has
    Vector4f decodeValues;                ///< of the baked ones: see TextureDecodeValues.h
    dynamic_array<LightmapTextureIDs> lightmaps;
    dynamic_array<LightmapTextureIDs> realtimeLightmaps; ///< in place of shadow masks, which way surfaces face
    GISettings gi;

private:
    static LightmapTextureIDs Find(const dynamic_array<LightmapTextureIDs>& list, uint16_t index)
    {
        return index < list.size() ? list[index] : LightmapTextureIDs();
    }
};

/// The lightmaps as frames see them: they hold a reference, and keep what was when they began. The settings copy the
/// block before they change anything in it, unless nobody else has it.
class LightmapSettingsData final : public SharedObject, public LightmapState
{
public:
    explicit LightmapSettingsData(MemLabelId label) : SharedObject(label) {}
    LightmapSettingsData(const LightmapState& state, MemLabelId label) : SharedObject(label), LightmapState(state) {}
};
