/*
 * Builds the surroundings in which tests can run effects: an active scene, a manager with its
 * compute shaders, and a clock that moves only when the test says so. The constructor registers
 * the manager and the module before a test can make any effect. A test then makes an asset and an
 * effect that uses it, and each call of Frame takes both the time and the manager one step
 * further.
 */
#pragma once

#include "GameData/VisualEffects.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Modules/VFXModuleInterface.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

/// What effects need to run: a device that computes, and a manager with its shaders.
///
///     struct SpawnerTest : testing::Test, EffectSystem {};
///     ...
///     VisualEffect& effect = MakeEffect(MakeAsset(stored));
///     Frame(1.0 / 60);
struct EffectSystem : OffscreenCompute, RenderingSystem
{
    EffectSystem()
    {
        RuntimeScene* const scene = GetSceneManager().CreateScene(0);
        scene->SetLoadingState(kSceneLoaded);
        GetSceneManager().SetActiveScene(scene);
        SetManagerPtrInContext(kVFXManager, &manager);
        SetVFXModuleInterface(&module);
        manager.Reset();
        const GameData::EffectShaders shaders(EFFECT_SHADERS);
        VFXBufferOperations& operations = manager.GetBufferOperations();
        operations.indirectShader = MakeShader(shaders.indirect);
        operations.copyBufferShader = MakeShader(shaders.copyBuffer);
        operations.sortShader = MakeShader(shaders.sort);
        // Both calls pass the same time, so these frames are over before the first call of Frame
        // moves the clock.
        for (int i = 0; i < 2; ++i) // the first frames have a length of their own
            GetTimeManager().Update(now);
    }
    ~EffectSystem()
    {
        // The objects go first, while the module and the manager are still registered.
        DestroyGameObjects();
        SetVFXModuleInterface(nullptr);
    }

    static ComputeShader* MakeShader(const GameData::StoredObject& stored)
    {
        auto* shader = MakeObject<ComputeShader>();
        ReadStored(*shader, stored);
        // Comes after the stored data has been read, since waking works on what was loaded.
        shader->AwakeFromLoad(kAwakeFromFile);
        return shader;
    }
    static VisualEffectAsset& MakeAsset(const GameData::StoredObject& stored, int32_t instanceID = 0)
    {
        const NativeTypeRecord& type = VisualEffectAsset::GetClassType();
        auto& asset = static_cast<VisualEffectAsset&>(
            *Object::Produce(type, type, instanceID, kMemBaseObject, kCreateObjectDefault));
        ReadStored(asset, stored);
        return asset;
    }
    static VisualEffect& MakeEffect(VisualEffectAsset& asset)
    {
        VisualEffect& effect = Add<VisualEffect>(MakeGameObject("Lanterns", Vector3f::kZero));
        effect.SetVisualEffectAsset(&asset);
        return effect;
    }
    void Frame(double delta)
    {
        // The time manager takes a point in time, not a step, so the steps are summed here. It has
        // to be updated before the manager, which would otherwise work with the last frame's time.
        now += delta;
        GetTimeManager().Update(now);
        manager.Update();
    }

    /// Cameras that are through wait for the jobs that look at their effects.
    struct Module final : VFXModuleInterface
    {
        void ForgetCull(const CullResults& cull) override { GetVFXManager()->ForgetCull(cull); }
    } module;

    // Members are made before the constructor's body runs, so the manager exists when it is
    // registered there.
    VFXManager& manager = *MakeObject<VFXManager>();
    double now = 100;
};
