#pragma once

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Modules/GlobalIllumination/Inputs/GIChangeHashes.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

/// The colour of a light, and its intensity. Both are linear.
struct LinearColor
{
    float red, green, blue, intensity;
};

/// A light as scripts describe it for global illumination. They know this layout.
struct LightDataGI
{
    enum Type : uint8_t
    {
        kDirectional,
        kPoint,
        kSpot,
        kRectangle,
        kDisc,
        kSpotPyramid,
        kSpotBox
    };
    enum Mode : uint8_t
    {
        kRealtime,
        kMixed,
        kBaked,
        kUnknown
    };

    int32_t instanceID;
    int32_t cookieID;
    float cookieScale;
    LinearColor color;
    LinearColor indirectColor; ///< for the light that bounces
    Quaternionf orientation;
    Vector3f position;
    float range;
    float coneAngle; ///< the whole angle, in radians
    float innerConeAngle;
    float shape[2]; ///< what the type says: width and height, a radius, or how much wider than high
    uint8_t type;
    uint8_t mode;
    uint8_t castsShadows;
    uint8_t falloff; ///< a LightFalloffType
};
static_assert(sizeof(LightDataGI) == 96);

inline Hash128 GetHashKey(const LightDataGI& light)
{
    return ComputeLightDataHash(light);
}

struct AreaLightSize
{
    float width = 0;
    float height = 0;
    float area = 0;
};
/// Returns the size of an area light. It is zero for lights that are points.
AreaLightSize GetAreaLightSize(const LightDataGI& light);

/// The lights that global illumination follows: those that are real-time altogether. It hears from the light manager
/// which ones have changed, and has scripts describe them:
///
///     GetLightManager().AddListener(lights);
///     lights.UpdateChangedLights();                  // once a frame
///     if (lights.GetLights().GetCombinedHash() != last) ...
///
/// Equal lights count once. Main thread only.
class GILightSet final : public LightListener
{
public:
    explicit GILightSet(core::string_ref name);
    ~GILightSet();
    GILightSet(const GILightSet&) = delete;
    GILightSet& operator=(const GILightSet&) = delete;

    void OnLightAdded(Light& light) override;
    void OnLightRemoved(Light& light) override;
    void OnLightChanged(Light& light) override;

    /// Has scripts describe the lights that have changed. If the scripts fail, they are asked again the next time.
    void UpdateChangedLights();
    const SortedHashSet<LightDataGI>& GetLights();

private:
    void Update(LightDataGI& data);
    void Remove(int32_t lightID) { m_IsDirty |= m_LightsByID.erase(lightID) > 0; }

    TransformChangeSystemHandle m_TransformSystem;
    core::hash_map<int32_t, LightDataGI> m_LightsByID;
    SortedHashSet<LightDataGI> m_Lights{kMemGI};
    bool m_IsDirty = false; // m_Lights isn't up to date
};
