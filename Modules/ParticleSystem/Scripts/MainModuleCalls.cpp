#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

namespace
{
#define MAIN_MODULE PARTICLE_SYSTEM "/MainModule"

/// Changes the start delay, and draws it anew.
template <class Change>
void ChangeStartDelay(ParticleSystem& system, Change change)
{
    ChangeParticleSystem(system,
                         [&]
                         {
                             change(system.GetMainSettings().startDelay);
                             system.GetMainSettings().startDelay.Limit(kNotNegative);
                             system.GetState().startDelayRemaining = system.EvaluateStartDelay();
                         });
}

void BindStartDelay()
{
    BindProperty<[](const ParticleModuleStruct& module, ScriptingMinMaxCurve& value)
                 {
                     ParticleSystem* const system = module.Find();
                     system ? system->GetMainSettings().startDelay.CopyToScript(value)
                            : CopyDefaultCurveToScript(value);
                 },
                 [](const LiveParticleModuleStruct& module, const ScriptingMinMaxCurve& value) {
                     ChangeStartDelay(*module, [&](MinMaxCurve& curve) { curve.AssignFromScript(value); });
                 }>(MAIN_MODULE, "startDelay");
    BindProperty<[](const ParticleModuleStruct& module)
                 {
                     ParticleSystem* const system = module.Find();
                     return system ? system->GetMainSettings().startDelay.GetScalar() : 0.0f;
                 },
                 [](const LiveParticleModuleStruct& module, float value) {
                     ChangeStartDelay(*module, [&](MinMaxCurve& curve) { curve.SetScalar(value); });
                 }>(MAIN_MODULE, "startDelayMultiplier");
}

void BindEmitterVelocity()
{
    BindProperty<[](const ParticleModuleStruct& module)
                 {
                     ParticleSystem* const system = module.Find();
                     if (!system)
                         return Vector3f::kZero;
                     if (system->GetMainSettings().emitterVelocityMode == ParticleSystemEmitterVelocityMode::kCustom)
                         return system->GetModules().initial.customEmitterVelocity;
                     system->SyncJobs(false);
                     return system->GetState().emitterVelocity;
                 },
                 [](const LiveParticleModuleStruct& module, const Vector3f& velocity)
                 {
                     ParticleSystem& system = *module;
                     const auto change = [&]
                     {
                         system.GetMainSettings().emitterVelocityMode = ParticleSystemEmitterVelocityMode::kCustom;
                         system.GetModules().initial.customEmitterVelocity = system.GetState().emitterVelocity =
                             velocity;
                     };
                     ChangeParticleSystem(system, change);
                 }>(MAIN_MODULE, "emitterVelocity");
}

/// All systems that hang together have the same.
void SetPlayOnAwake(ParticleSystem& system, bool playOnAwake)
{
    const auto getParent = [](const ParticleSystem& child)
    {
        const Transform* const parent = child.GetGameObject().GetTransform()->GetParent();
        return parent ? parent->GetGameObject().GetComponent<ParticleSystem>() : nullptr;
    };
    ParticleSystem* top = &system;
    while (ParticleSystem* const parent = getParent(*top))
        top = parent;
    top->SetPlayOnAwake(playOnAwake);
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system && system->GetMainSettings().playOnAwake;
                     },
                     [](const LiveParticleModuleStruct& module, bool playOnAwake)
                     {
                         SetPlayOnAwake(*module, playOnAwake);
                         module->MarkScriptModified();
                     }>(MAIN_MODULE, "playOnAwake");
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system ? system->GetMainSettings().cullingMode : ParticleSystemCullingMode::kAutomatic;
                     },
                     [](const LiveParticleModuleStruct& module, int32_t mode)
                     {
                         module->PrepareChange();
                         module->SetCullingMode(ParticleSystemCullingMode(std::clamp(mode, 0, 3)));
                         module->MarkScriptModified();
                     }>(MAIN_MODULE, "cullingMode");
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system && system->GetMainSettings().useUnscaledTime;
                     },
                     [](const LiveParticleModuleStruct& module, bool useUnscaledTime)
                     {
                         module->PrepareChange();
                         module->SetUseUnscaledTime(useUnscaledTime);
                         module->MarkScriptModified();
                     }>(MAIN_MODULE, "useUnscaledTime");
        BindStartDelay();
        BindEmitterVelocity();
    });
