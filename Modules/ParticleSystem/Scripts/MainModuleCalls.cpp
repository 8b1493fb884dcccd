/*
 * Gives scripts access to a particle system's main settings, from its start delay to its use of
 * unscaled time. Each property is a getter and a setter, bound under one name by the static object
 * at the end. Getters look the system up with Find() and answer with a default when there is none,
 * while setters dereference their live module at once. Start delay and emitter velocity are
 * changed inside ChangeParticleSystem; culling mode and unscaled time put PrepareChange before the
 * change and MarkScriptModified after it.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#define MAIN_MODULE PARTICLE_SYSTEM "/MainModule"

namespace
{
using Module = const ParticleModuleStruct&;
using LiveModule = const LiveParticleModuleStruct&;

// --- Start delay ---

/// Changes the start delay. If that makes a difference, the system begins to wait anew.
template <class Change>
void ChangeStartDelay(ParticleSystem& system, Change change)
{
    // The delay is evaluated on both sides of the change, and the curve is limited before the
    // second evaluation, so the new wait comes from the limited curve. With constant delays, going
    // from 2 to 5 sets the remaining wait to 5, while writing 2 over 2 leaves a wait that is half
    // over as it is.
    const auto changeAndDraw = [&]
    {
        const float before = system.EvaluateStartDelay();
        change(system.GetMainSettings().startDelay);
        system.GetMainSettings().startDelay.Limit(kNotNegative);
        if (const float now = system.EvaluateStartDelay(); now != before)
            system.GetState().startDelayRemaining = now;
    };
    ChangeParticleSystem(system, changeAndDraw);
}

void GetStartDelay(Module module, ScriptingMinMaxCurve& value)
{
    if (ParticleSystem* const system = module.Find())
        system->GetMainSettings().startDelay.CopyToScript(value);
    else
        CopyDefaultCurveToScript(value);
}

void SetStartDelay(LiveModule module, const ScriptingMinMaxCurve& value)
{
    ChangeStartDelay(*module, [&](MinMaxCurve& curve) { curve.AssignFromScript(value); });
}

float GetStartDelayMultiplier(Module module)
{
    ParticleSystem* const system = module.Find();
    return system ? system->GetMainSettings().startDelay.GetScalar() : 0;
}

void SetStartDelayMultiplier(LiveModule module, float value)
{
    ChangeStartDelay(*module, [&](MinMaxCurve& curve) { curve.SetScalar(value); });
}

// --- Emitter velocity ---

Vector3f GetEmitterVelocity(Module module)
{
    ParticleSystem* const system = module.Find();
    if (!system)
        return Vector3f::kZero;
    // A custom velocity is a plain setting and needs no waiting. The other modes read the state,
    // so SyncJobs has to come first.
    if (system->GetMainSettings().emitterVelocityMode == ParticleSystemEmitterVelocityMode::kCustom)
        return system->GetModules().initial.customEmitterVelocity;
    system->SyncJobs();
    return system->GetState().emitterVelocity;
}

void SetEmitterVelocity(LiveModule module, const Vector3f& velocity)
{
    ParticleSystem& system = *module;
    // Setting a velocity also switches the mode to custom; otherwise the getter would go on
    // answering from the state. The state receives the same value, so both places agree at once.
    const auto change = [&]
    {
        system.GetMainSettings().emitterVelocityMode = ParticleSystemEmitterVelocityMode::kCustom;
        system.GetModules().initial.customEmitterVelocity = system.GetState().emitterVelocity = velocity;
    };
    ChangeParticleSystem(system, change);
}

// --- How it plays ---

bool GetPlayOnAwake(Module module)
{
    ParticleSystem* const system = module.Find();
    return system && system->GetMainSettings().playOnAwake;
}

/// Sets whether the effect plays by itself. All systems that hang together have the same setting.
void SetPlayOnAwake(LiveModule module, bool playOnAwake)
{
    const auto getParent = [](const ParticleSystem& child)
    {
        const Transform* const parent = child.GetTransform().GetParent();
        return parent ? parent->GetGameObject().GetComponent<ParticleSystem>() : nullptr;
    };
    ParticleSystem* top = &*module;
    // The climb ends at the first parent without a particle system, or at the root. With systems A
    // > B > C, a call on C reaches A; if B had none, C itself would be the top.
    while (ParticleSystem* const parent = getParent(*top))
        top = parent;
    top->SetPlayOnAwake(playOnAwake);
    module->MarkScriptModified();
}

ParticleSystemCullingMode GetCullingMode(Module module)
{
    ParticleSystem* const system = module.Find();
    return system ? system->GetMainSettings().cullingMode : ParticleSystemCullingMode::kAutomatic;
}

void SetCullingMode(LiveModule module, int32_t mode)
{
    module->PrepareChange();
    // Scripts pass a plain integer, so it is brought into 0 to 3 before the cast: 7 becomes 3 and
    // -1 becomes 0.
    module->SetCullingMode(ParticleSystemCullingMode(std::clamp(mode, 0, 3)));
    module->MarkScriptModified();
}

bool GetUseUnscaledTime(Module module)
{
    ParticleSystem* const system = module.Find();
    return system && system->GetMainSettings().useUnscaledTime;
}

void SetUseUnscaledTime(LiveModule module, bool useUnscaledTime)
{
    module->PrepareChange();
    module->SetUseUnscaledTime(useUnscaledTime);
    module->MarkScriptModified();
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindProperty<&GetStartDelay, &SetStartDelay>(MAIN_MODULE, "startDelay");
        BindProperty<&GetStartDelayMultiplier, &SetStartDelayMultiplier>(MAIN_MODULE, "startDelayMultiplier");
        BindProperty<&GetEmitterVelocity, &SetEmitterVelocity>(MAIN_MODULE, "emitterVelocity");
        BindProperty<&GetPlayOnAwake, &SetPlayOnAwake>(MAIN_MODULE, "playOnAwake");
        BindProperty<&GetCullingMode, &SetCullingMode>(MAIN_MODULE, "cullingMode");
        BindProperty<&GetUseUnscaledTime, &SetUseUnscaledTime>(MAIN_MODULE, "useUnscaledTime");
    });
