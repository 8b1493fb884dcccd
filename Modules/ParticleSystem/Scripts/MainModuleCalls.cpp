#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

namespace
{
#define MAIN_MODULE PARTICLE_SYSTEM "/MainModule"

/// A setting of the system as a whole. It only changes when it becomes another one.
template <auto kField, auto kRange = AnyValue{}>
void BindSetting(const char* property)
{
    using Value = std::remove_reference_t<decltype(std::declval<ParticleSystemMainSettings&>().*kField)>;
    using Passed = std::conditional_t<InternalCallDetail::Struct<Value>, const Value&, Value>;
    BindProperty<[](const ParticleModuleStruct& module)
                 {
                     ParticleSystem* const system = module.Find();
                     return system ? Value(system->GetMainSettings().*kField) : Value();
                 },
                 [](const LiveParticleModuleStruct& module, Passed passed)
                 {
                     Value& setting = module->GetMainSettings().*kField;
                     Value value = passed;
                     if (!(value == setting))
                     {
                         module->PrepareChange();
                         if constexpr (std::is_enum_v<Value>)
                             value = Value(std::clamp(int32_t(value), 0, int32_t(kRange)));
                         else if constexpr (std::is_same_v<Value, Vector2f>)
                         {
                             kRange.Limit(value.x);
                             kRange.Limit(value.y);
                         }
                         else
                             kRange.Limit(value);
                         setting = value;
                     }
                     module->MarkScriptModified();
                 }>(MAIN_MODULE, property);
}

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

void BindStartValues()
{
    using M = InitialModule;
    constexpr ParticleModuleCalls<M> kCalls(MAIN_MODULE);
    kCalls.Bind<&M::startLifetime, M::kLifetimeRange>("startLifetime");
    kCalls.Bind<&M::startSpeed, M::kSpeedRange>("startSpeed");
    kCalls.Bind<&M::size3D>("startSize3D");
    kCalls.Bind<&M::startSize, M::kSizeRange>("startSize");
    kCalls.Bind<&M::startSize, M::kSizeRange>("startSizeX");
    kCalls.Bind<&M::startSizeY, M::kSizeRange>("startSizeY");
    kCalls.Bind<&M::startSizeZ, M::kSizeRange>("startSizeZ");
    kCalls.Bind<&M::rotation3D>("startRotation3D");
    kCalls.Bind<&M::startRotation, M::kRotationRange>("startRotation");
    kCalls.Bind<&M::startRotationX, M::kRotationRange>("startRotationX");
    kCalls.Bind<&M::startRotationY, M::kRotationRange>("startRotationY");
    kCalls.Bind<&M::startRotation, M::kRotationRange>("startRotationZ");
    kCalls.Bind<&M::randomizeRotationDirection, kFactorRange>("flipRotation");
    kCalls.Bind<&M::startColor>("startColor");
    kCalls.Bind<&M::gravitySource, ParticleGravitySource::k2D>("gravitySource");
    kCalls.Bind<&M::gravityModifier, M::kSpeedRange>("gravityModifier");
    kCalls.Bind<&M::maxNumParticles, kAnyCount>("maxParticles");
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        using S = ParticleSystemMainSettings;
        BindSetting<&S::lengthInSec, S::kLengthRange>("duration");
        BindSetting<&S::looping>("loop");
        BindSetting<&S::prewarm>("prewarm");
        BindSetting<&S::simulationSpace, ParticleSystemSimulationSpace::kCustom>("simulationSpace");
        BindSetting<&S::customSimulationSpace>("customSimulationSpace");
        BindSetting<&S::simulationSpeed, S::kSpeedRange>("simulationSpeed");
        BindSetting<&S::useUnscaledTime>("useUnscaledTime");
        BindSetting<&S::scalingMode, ParticleSystemScalingMode::kShape>("scalingMode");
        BindSetting<&S::emitterVelocityMode, ParticleSystemEmitterVelocityMode::kCustom>("emitterVelocityMode");
        BindSetting<&S::stopAction, ParticleSystemStopAction::kCallback>("stopAction");
        BindSetting<&S::ringBufferMode, ParticleSystemRingBufferMode::kLoopUntilReplaced>("ringBufferMode");
        BindSetting<&S::ringBufferLoopRange, kFactorRange>("ringBufferLoopRange");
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
        BindStartDelay();
        BindEmitterVelocity();
        BindStartValues();
    });
