#pragma once

#include "Host/Enlighten/InputLight.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"
#include "Modules/GlobalIllumination/Inputs/GILightSet.h"

class HLRTManager;
struct ActiveLight;
struct LightState;

/// A light as the solver wants it, but for the table of its falloff.
struct SolverLight
{
    Enlighten::InputLight light;
    uint32_t falloff; ///< a LightFalloffType
};
inline Hash128 GetHashKey(const SolverLight& light)
{
    return ToHash128(light.light.guid);
}

/// Returns false for lights that are dark, or of a type that the solver doesn't know.
bool ConvertLightDataGI(const LightDataGI& data, SolverLight& light);
bool ConvertCustomLight(const LightState& data, SolverLight& light);

/// Keeps the solver's lights in step with those that shine in the scene: see GILightSet. Lights that are no components
/// come from culling. Main thread only.
class SolverLights
{
public:
    SolverLights() : m_SceneLights("EnlightenRuntime") {}

    /// The lights of the scene: a listener that has to be added to the light manager.
    GILightSet& GetSceneLights() { return m_SceneLights; }
    /// Replaces the custom lights.
    void SetCustomLights(const dynamic_array<ActiveLight>& lights);

    void UpdateLights(HLRTManager& manager);
    /// Call it before the next manager, which knows no lights.
    void ForgetManager()
    {
        m_Registered.Clear();
        m_Current.Reset();
    }

private:
    GILightSet m_SceneLights;
    SortedHashSet<SolverLight> m_CustomLights{kMemGI};
    SortedHashSet<Hash128> m_Registered{kMemGI}; // that the manager has
    Hash128 m_Current;                           // of all lights, as they were last looked at; zero for never
};
