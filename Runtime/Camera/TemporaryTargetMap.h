#pragma once

#include "Runtime/Math/Matrix4x4f.h"

#include <cstdint>
#include <map>

class RenderTexture;

/// A light's shadow map, with all that it takes to read it.
struct CachedShadowMap
{
    static constexpr int kMaximumCascades = 4;

    RenderTexture* shadowTexture = nullptr; ///< lent; of the screen, when shadows were collected there
    Matrix4x4f worldToShadow[kMaximumCascades];
    float splitDistances[kMaximumCascades + 1] = {};
    Vector4f splitSpheres[kMaximumCascades]; ///< centre and radius
    int32_t cascadeCount = 0;
};

/// The shadow maps of one camera's render, by the instance IDs of their lights: what comes later in the same render
/// finds them there. Records stay where they are until the map is cleared. Main thread only.
class TemporaryTargetMap
{
public:
    CachedShadowMap* Find(int32_t lightID)
    {
        const auto found = m_ShadowMaps.find(lightID);
        return found == m_ShadowMaps.end() ? nullptr : &found->second;
    }
    CachedShadowMap& Insert(int32_t lightID, const CachedShadowMap& map) { return m_ShadowMaps[lightID] = map; }
    /// Gives the textures back to those who lent them.
    void ClearAndRelease();

private:
    std::map<int32_t, CachedShadowMap> m_ShadowMaps;
};
