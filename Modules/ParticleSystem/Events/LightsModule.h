#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/XorshiftRandom.h"

class Light;
class ParticleBuffer;
class ParticleSystemUpdateContext;
class SharedLightData;

/// Gives particles lights.
class LightsModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "LightsModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    LightsModule();
    ~LightsModule() override;

    void Reset() override;
    void ResetSeeds(uint32_t seed)
    {
        random.SetSeed(seed);
        ratioAccumulator = 0;
    }

    /// For the jobs of the next update.
    void AcquireTemplateLight();
    /// Decides which of the new particles get a light.
    void SelectParticles(ParticleBuffer& particles, size_t first, size_t count);
    /// Makes the lights of all particles anew.
    void UpdateLights(ParticleSystemUpdateContext& context);
    /// There are no particles left.
    void RetireLights();

    PPtr<Light> light; ///< what they look like
    float ratio;       ///< the part of the particles that have one
    bool randomDistribution;
    bool useParticleColor;
    bool sizeAffectsRange;
    bool alphaAffectsIntensity;
    MinMaxCurve rangeCurve; ///< factors, over the particle's life
    MinMaxCurve intensityCurve;
    int32_t maxLights;

    // While the system runs
    XorshiftRandom random;
    float ratioAccumulator; ///< the fraction of a light that is due
    SharedObjectRef<const SharedLightData> templateLight;
};
