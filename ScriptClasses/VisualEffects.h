#pragma once

#include "ScriptClasses/BatchRendererGroups.h"
#include "ScriptClasses/Shaders.h"

namespace QuarnEngine::VFX
{

/// What a VisualEffect plays.
#define CALL "QuarnEngine.VFX.VisualEffectAsset::"
struct VisualEffectAsset : Object
{
    VisualEffectAsset() {}

    void GetEvents(List<System::String*>* names) { CallEngine<CALL "GetEvents">(this, names); }
    bool HasSystem(int32_t name) { return CallEngine<CALL "HasSystem", bool>(this, name); }
    void GetSystemNames(List<System::String*>* names) { CallEngine<CALL "GetSystemNames">(this, names); }
    void GetParticleSystemNames(List<System::String*>* names)
    {
        CallEngine<CALL "GetParticleSystemNames">(this, names);
    }
};
#undef CALL

/// What an event tells the effect: "spawnCount", and what new particles should have.
///
///     auto* attribute = New<VFXEventAttribute>(effect->GetAsset());
///     attribute->SetVector3(Shader::PropertyToID("position"), hit);
///     effect->SendEvent("OnHit", attribute);
#define CALL "QuarnEngine.VFX.VFXEventAttribute::"
struct VFXEventAttribute : System::Object
{
    explicit VFXEventAttribute(VisualEffectAsset* asset) : m_Ptr(CallEngine<CALL "Internal_Create", void*>())
    {
        CallEngine<CALL "Internal_InitFromAsset">(this, asset);
    }
    ~VFXEventAttribute() noexcept(false) { Dispose(); }
    void Dispose() { CallEngine<CALL "Internal_Destroy">(std::exchange(m_Ptr, nullptr)); }

    bool HasFloat(int32_t name) { return CallEngine<CALL "HasFloat", bool>(this, name); }
    float GetFloat(int32_t name) { return CallEngine<CALL "GetFloat", float>(this, name); }
    void SetFloat(int32_t name, float value) { CallEngine<CALL "SetFloat">(this, name, value); }
    Vector3 GetVector3(int32_t name) { return CallEngine<CALL "GetVector3_Injected", Vector3>(this, name); }
    void SetVector3(int32_t name, const Vector3& value) { CallEngine<CALL "SetVector3_Injected">(this, name, value); }

    void* m_Ptr;
};
#undef CALL

struct VFXSpawnerState;

/// Plays an effect at the place of its object.
///
///     auto* effect = lantern->GetComponent<VisualEffect>();
///     effect->SetFloat(Shader::PropertyToID("Brightness"), 2);
///     effect->SendEvent("OnLit");
#define CALL "QuarnEngine.VFX.VisualEffect::"
struct VisualEffect : Behaviour
{
    VisualEffect() {}

    VisualEffectAsset* GetAsset() { return CallEngine<CALL "get_visualEffectAsset", VisualEffectAsset*>(this); }
    void SetAsset(VisualEffectAsset* asset) { CallEngine<CALL "set_visualEffectAsset">(this, asset); }
    void SendEvent(std::string_view name, VFXEventAttribute* attribute = nullptr)
    {
        CallEngine<CALL "SendEventFromScript">(this, Shader::PropertyToID(name), attribute);
    }
    void Reinit()
    {
        constexpr bool kSendsInitialEvent = true;
        CallEngine<CALL "Reinit">(this, kSendsInitialEvent);
    }
    void Simulate(float stepDeltaTime, uint32_t stepCount)
    {
        CallEngine<CALL "Simulate">(this, stepDeltaTime, stepCount);
    }
    /// Returns for how many seconds the effect has played.
    float GetTime() { return CallEngine<CALL "get_time", float>(this); }
    bool IsPaused() { return CallEngine<CALL "get_pause", bool>(this); }
    void SetPaused(bool isPaused) { CallEngine<CALL "set_pause">(this, isPaused); }
    void GetSpawnSystemInfo(std::string_view name, VFXSpawnerState* state);
    int32_t GetAliveParticleCount() { return CallEngine<CALL "get_aliveParticleCount", int32_t>(this); }

    bool HasFloat(int32_t name) { return CallEngine<CALL "HasFloat", bool>(this, name); }
    float GetFloat(int32_t name) { return CallEngine<CALL "GetFloat", float>(this, name); }
    void SetFloat(int32_t name, float value) { CallEngine<CALL "SetFloat">(this, name, value); }
    Vector3 GetVector3(int32_t name) { return CallEngine<CALL "GetVector3_Injected", Vector3>(this, name); }
    void SetVector3(int32_t name, const Vector3& value) { CallEngine<CALL "SetVector3_Injected">(this, name, value); }
    Texture* GetTexture(int32_t name) { return CallEngine<CALL "GetTexture", Texture*>(this, name); }
    void SetTexture(int32_t name, Texture* texture) { CallEngine<CALL "SetTexture">(this, name, texture); }
    /// Returns another object each time. If you dispose of one, the buffer is gone for all.
    GraphicsBuffer* GetGraphicsBuffer(int32_t name)
    {
        return CallEngine<CALL "GetGraphicsBuffer", GraphicsBuffer*>(this, name);
    }
    void SetGraphicsBuffer(int32_t name, GraphicsBuffer* buffer)
    {
        CallEngine<CALL "SetGraphicsBuffer">(this, name, buffer);
    }
    void ResetOverride(int32_t name) { CallEngine<CALL "ResetOverride">(this, name); }

    /// Called for events that the effect sends to the game. The attribute is the same object each time.
    void (*outputEventReceived)(VisualEffect* effect, int32_t name, VFXEventAttribute* attribute) = nullptr;
    VFXEventAttribute* cachedEventAttribute = nullptr;
};
#undef CALL

/// Tells how far a spawner is: that of an effect, while it calls VFXSpawnerCallbacks, or a copy.
#define CALL "QuarnEngine.VFX.VFXSpawnerState::"
struct VFXSpawnerState : System::Object
{
    VFXSpawnerState() : m_Ptr(CallEngine<CALL "Internal_Create", void*>()), m_IsOwner(true) {}
    void Dispose()
    {
        if (std::exchange(m_IsOwner, false))
            CallEngine<CALL "Internal_Destroy">(std::exchange(m_Ptr, nullptr));
    }

    bool IsNewLoop() { return CallEngine<CALL "get_newLoop", bool>(this); }
    int32_t GetLoopState() { return CallEngine<CALL "get_loopState", int32_t>(this); }
    void SetLoopState(int32_t state) { CallEngine<CALL "set_loopState">(this, state); }
    float GetSpawnCount() { return CallEngine<CALL "get_spawnCount", float>(this); }
    void SetSpawnCount(float count) { CallEngine<CALL "set_spawnCount">(this, count); }
    float GetDeltaTime() { return CallEngine<CALL "get_deltaTime", float>(this); }
    float GetTotalTime() { return CallEngine<CALL "get_totalTime", float>(this); }
    void SetTotalTime(float time) { CallEngine<CALL "set_totalTime">(this, time); }
    int32_t GetLoopCount() { return CallEngine<CALL "get_loopCount", int32_t>(this); }
    /// Returns another object each time.
    VFXEventAttribute* GetEventAttribute()
    {
        return CallEngine<CALL "Internal_GetVFXEventAttribute", VFXEventAttribute*>(this);
    }

    void* m_Ptr;
    bool m_IsOwner = false;
};
#undef CALL

/// The values that a spawner's script may read while it is called.
#define CALL "QuarnEngine.VFX.VFXExpressionValues::"
struct VFXExpressionValues : System::Object
{
    VFXExpressionValues() {}

    int32_t GetInt(int32_t name) { return CallEngine<CALL "GetInt", int32_t>(this, name); }
    float GetFloat(int32_t name) { return CallEngine<CALL "GetFloat", float>(this, name); }
    Vector3 GetVector3(int32_t name) { return CallEngine<CALL "GetVector3_Injected", Vector3>(this, name); }
    Texture* GetTexture(int32_t name) { return CallEngine<CALL "GetTexture", Texture*>(this, name); }
    void GetAnimationCurve(int32_t name, AnimationCurve* curve)
    {
        CallEngine<CALL "Internal_GetAnimationCurveFromScript">(this, name, curve);
    }

    void* m_Ptr = nullptr;
};
#undef CALL

/// The parent of scripts that play a part of a spawner. They have all three of these methods:
///
///     void OnPlay(VFXSpawnerState* state, VFXExpressionValues* values, VisualEffect* effect);
///     void OnUpdate(...);
///     void OnStop(...);
struct VFXSpawnerCallbacks : ScriptableObject
{
    VFXSpawnerCallbacks() {}
};

#define CALL "QuarnEngine.VFX.VFXManager::"
struct VFXManager
{
    static Array<VisualEffect*>* GetComponents() { return CallEngine<CALL "GetComponents", Array<VisualEffect*>*>(); }
    static float GetFixedTimeStep() { return CallEngine<CALL "get_fixedTimeStep", float>(); }
    static void SetFixedTimeStep(float step) { CallEngine<CALL "set_fixedTimeStep">(step); }
};
#undef CALL

} // namespace QuarnEngine::VFX
