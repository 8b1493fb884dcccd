#pragma once

#include "GameData/ComputeShader.h"
#include "Modules/VFX/Particles/Tests/ParticleEffect.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Modules/VFX/Values/VFXEventAttribute.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/ScriptingSystem.h"

#include <map>

/// Two effects whose shaders lie beside this file: lanterns hang for ever, sparks die.
struct ParticleFixture : testing::Test, EffectSystem, TestScripts
{
    ParticleFixture() { log.TakeText(); }
    /// The next device knows nothing of what this one still reads back.
    ~ParticleFixture() override { AsyncGPUReadbackManager::Get().WaitAllRequests(); }

    ComputeShader& GetKernel(const char* file)
    {
        ComputeShader*& kernel = kernels[file];
        if (!kernel)
            kernel = EffectSystem::MakeShader(GameData::ComputeShader(
                file,
                GameData::ReadComputeFile(std::filesystem::path(TEST_KERNELS) / (std::string(file) + ".compute"))));
        return *kernel;
    }

    ParticleEffect MakeLanterns()
    {
        ParticleEffect effect(60);
        AddLanterns(effect, material);
        return effect;
    }
    void AddLanterns(ParticleEffect& effect, const Material& shown)
    {
        effect.AddLanterns(ParticleEffect::Refer(GetKernel("LanternsInit")),
                           ParticleEffect::Refer(GetKernel("LanternsUpdate")), ParticleEffect::Refer(shown));
    }
    /// Particles that live for three updates.
    ParticleEffect MakeSparks(float rate = 0)
    {
        ParticleEffect effect(rate);
        AddSparks(effect);
        return effect;
    }
    void AddSparks(ParticleEffect& effect)
    {
        effect.GetParticles()["flags"] =
            kVFXParticlesDie | kVFXIndirectDraws | kVFXComputesBounds | kVFXAutomaticBounds;
        for (const auto& [name, size] :
             {std::pair("attributeBuffer", 256), std::pair("deadList", 64), std::pair("deadListCount", 1),
              std::pair("deadListCountCopy", 1), std::pair("instancingPrefixSum", 1),
              std::pair("instancingActiveIndirect", 1), std::pair("instancingIndirect", 1),
              std::pair("indirectBuffer", 65), std::pair("boundsBuffer", 6)})
            effect.AddBuffer(name, size);
        effect.AddDeviceTask(kVFXTaskInitialize, GetKernel("SparksInit"));
        effect.AddDeviceTask(kVFXTaskUpdate, GetKernel("SparksUpdate"));
    }

    /// Each update tells of three events, for which another system makes children. Both are counted: buffer 2 has the
    /// events, buffer 1 the children.
    ParticleEffect MakeParents()
    {
        ParticleEffect effect(60);
        effect.AddBuffer("events", 4);
        effect.AddBuffer("born", 64);
        effect.AddBuffer("told", 64);
        GameData::Field& update = effect.AddDeviceTask(kVFXTaskUpdate, GetKernel("EventsUpdate"));
        StoredEffect::Map(update["buffers"], "eventListOut", 0);
        StoredEffect::Map(update["buffers"], "toldEvents", 2);
        GameData::Field& child = effect.AddSystem(kVFXSystemParticle, "Children");
        child["capacity"] = 64;
        child["layer"] = 1;
        child["flags"] = int(kVFXReceivesGPUEvents);
        StoredEffect::Map(child["buffers"], "eventList", 0);
        StoredEffect::Map(child["values"], "parentSystemIndex", 1);
        GameData::Field& initialize = StoredEffect::AddTask(child, kVFXTaskInitialize);
        initialize["processor"] = ParticleEffect::Refer(GetKernel("EventsInit"));
        StoredEffect::Map(initialize["buffers"], "eventList", 0);
        StoredEffect::Map(initialize["buffers"], "attributeBuffer", 1);
        return effect;
    }

    /// Does what happens when the device has lost its memory.
    static void ReloadDevice()
    {
        GlobalCallbacks::Get().gfxResourcesReleased.Invoke();
        GlobalCallbacks::Get().gfxResourcesRecreated.Invoke();
    }

    static void AskForMore(VisualEffect& effect, float count, const Vector3f& position = Vector3f::kZero)
    {
        auto* const attribute = NewWithLabel<VFXEventAttribute>(kMemDefault, kMemDefault);
        attribute->InitFromAsset(*effect.GetAssetData());
        attribute->Set(FastPropertyName("spawnCount"), count);
        attribute->Set(FastPropertyName("position"), position);
        effect.SendEvent(FastPropertyName("OnMore"), attribute);
        attribute->Release();
    }
    static uint32_t ReadFirstWord(VisualEffect& effect, uint32_t buffer)
    {
        uint32_t word = 0;
        effect.GetInstance().batch->GetGPUBuffer(buffer).GetBuffer()->GetData(&word, sizeof(word), 0);
        return word;
    }
    static std::vector<float> ReadLanterns(VisualEffect& effect, uint32_t buffer = 0)
    {
        const VFXBatchedEffect::Location location = effect.GetInstance();
        std::vector<float> words(256);
        location.batch->GetGPUBuffer(buffer).GetBuffer()->GetData(words.data(), 1024, location.slot * 1024);
        return words;
    }

    std::map<std::string, ComputeShader*> kernels;
    Material& material = *Material::CreateMaterial(AddShaderFile("Modules/VFX/Particles/Tests/Lanterns.shader"), 0);
};
