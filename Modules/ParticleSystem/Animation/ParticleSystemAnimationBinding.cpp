/*
 * Gives animation clips access to a ParticleSystem. One table collects the entries of the main
 * settings, the start delay and the modules, and is registered for the class when an animation
 * module is present.
 */
#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"

namespace
{
struct ParticleSystemProperties
{
    ParticleSystemProperties()
    {
        ParticleSystemMainSettings::AddAnimatedSettings(table);
        table.Add("startDelay", &GetStartDelay, &SetStartDelay);
        // The modules visited here are temporaries, so the entries they add must not refer to
        // them.
        ParticleSystemModules().ForEach([this](auto& module) { module.AddAnimatedSettings(table); });
    }

    static float GetStartDelay(Object& object)
    {
        return static_cast<ParticleSystem&>(object).GetMainSettings().startDelay.GetScalar();
    }
    // The start delay has its own functions because a write must also renew the running state. The
    // remaining delay is evaluated last, from the limited value, and replaces what was left of the
    // old one.
    static void SetStartDelay(Object& object, float value)
    {
        auto& system = static_cast<ParticleSystem&>(object);
        system.PrepareChange();
        system.GetMainSettings().startDelay.SetScalar(value);
        system.GetMainSettings().startDelay.Limit(kNotNegative);
        system.GetState().startDelayRemaining = system.EvaluateStartDelay();
    }

    AnimationPropertyBindingTable table;
};
} // namespace

void RegisterParticleSystemAnimationBinding()
{
    constexpr uint32_t kStoredNumber = 27;
    static LazyStaticObject<ParticleSystemProperties> s_Properties(kMemAnimation, "Animation", "ParticleSystem");
    if (AnimationModuleInterface* const animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(ParticleSystem::GetClassType(), kStoredNumber, s_Properties->table);
}
