#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/XorshiftRandom.h"

class Light;
class ParticleBuffer;
class ParticleSystemUpdateContext;
class SharedLightData;
struct ActiveLight;
struct CullResults;

struct LightsSettings
{
    bool enabled = false;
    PPtr<Light> light; ///< what they look like
    float ratio = 0;   ///< the part of the particles that have one
    bool randomDistribution = true;
    bool useParticleColor = true;
    bool sizeAffectsRange = true;
    bool alphaAffectsIntensity = true;
    MinMaxCurve rangeCurve{1}; ///< factors, over the particle's life
    MinMaxCurve intensityCurve{1};
    int32_t maxLights = 20;
};

/// Gives particles lights.
class LightsModule final : public ParticleSystemModule<LightsModule, LightsSettings>
{
public:
    static const char* GetTypeString() { return "LightsModule"; }

    LightsModule();
    ~LightsModule();

    /// Resets all settings but the light.
    void Reset();

    void ResetSeeds(uint32_t seed)
    {
        random.SetSeed(seed);
        ratioAccumulator = 0;
    }

    /// Gets the light for the jobs of the next update.
    void AcquireTemplateLight();
    /// Decides which of the new particles get a light.
    void SelectParticles(ParticleBuffer& particles, size_t first, size_t count);
    /// Recreates the lights of all particles.
    void UpdateLights(ParticleSystemUpdateContext& context);
    /// Gives all lights back when there are no particles left.
    void RetireLights();
    /// Gives all lights back when the system goes.
    void ReleaseLights();
    /// Sets whether culls find the lights of all systems that they see.
    static void SetShown(bool areShown);

    // These are only used while the system runs.
    XorshiftRandom random;
    float ratioAccumulator = 0; ///< the fraction of a light that is due
    SharedObjectRef<const SharedLightData> templateLight;

private:
    SharedLightData& AddLight();
    void AddVisibleLights(CullResults& cull, dynamic_array<ActiveLight>& found, int32_t type) const;

    // The lights of the last update, and those of earlier ones: a frame may still show them.
    dynamic_array<SharedObjectRef<SharedLightData>> m_Lights{kMemParticles};
    dynamic_array<SharedObjectRef<SharedLightData>> m_UnusedLights{kMemParticles};
};
