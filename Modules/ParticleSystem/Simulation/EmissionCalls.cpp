#include "Modules/ParticleSystem/ModuleCalls.h"

namespace
{
#define EMISSION_MODULE PARTICLE_SYSTEM "/EmissionModule"

/// A burst as scripts have it: all zero fires once, for sure.
struct ScriptingBurst
{
    float time;
    ScriptingMinMaxCurve count;
    int32_t repeatCount; ///< after the first time
    float repeatInterval;
    float improbability;
};
static_assert(sizeof(ScriptingBurst) == 56);

void AssignBurst(ParticleSystemEmissionBurst& burst, const ScriptingBurst& value)
{
    constexpr float kShortestInterval = 0.0001F;
    burst.time = std::max(value.time, 0.0F);
    burst.countCurve.AssignFromScript(value.count);
    burst.countCurve.Limit(kNotNegative);
    burst.cycleCount =
        value.repeatCount < 0 ? 0 : int32_t(std::min(int64_t(value.repeatCount) + 1, int64_t(INT32_MAX)));
    burst.repeatInterval = std::max(value.repeatInterval, kShortestInterval);
    burst.probability = std::clamp(1 - value.improbability, 0.0F, 1.0F);
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = EmissionModule;
        BindInternalCall(EMISSION_MODULE "::SetBurst_Injected",
                         [](const LiveParticleModuleStruct& module, int32_t index, const ScriptingBurst& value)
                         {
                             auto& bursts = module->GetModules().emission.bursts;
                             if (uint32_t(index) < uint32_t(M::kMaxBursts))
                                 ChangeParticleSystem(*module, [&] { AssignBurst(bursts[size_t(index)], value); });
                         });
        BindInternalCall(EMISSION_MODULE "::GetBurst_Injected",
                         [](const LiveParticleModuleStruct& module, int32_t index, ScriptingBurst& value)
                         {
                             const EmissionModule& emission = module->GetModules().emission;
                             const int32_t last = std::max(emission.burstCount - 1, 0);
                             const ParticleSystemEmissionBurst& burst = emission.bursts[std::clamp(index, 0, last)];
                             value.time = burst.time;
                             burst.countCurve.CopyToScript(value.count);
                             value.repeatCount = burst.cycleCount - 1;
                             value.repeatInterval = burst.repeatInterval;
                             value.improbability = 1 - burst.probability;
                         });
    });
