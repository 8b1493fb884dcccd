#include "Modules/VFX/Particles/VFXParticleBatchSystemInfo.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Modules/VFX/Tests/StoredEffect.h"
#include "Modules/VFX/Values/VFXEventAttribute.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameData/ComputeShader.h"
#include "Tests/Support/GameData/Scene.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/ScriptingSystem.h"

#include <random>

namespace
{
/// Particles that a spawner makes, at most 64 in each effect.
struct ParticleEffect : StoredEffect
{
    explicit ParticleEffect(float rate)
    {
        const int spawned = AddRecords();
        GameData::Field& spawner = AddSystem(kVFXSystemSpawner, "Spawner");
        Map(spawner["buffers"], "spawner_output", spawned);
        Map(AddTask(spawner, kVFXTaskConstantRate)["values"], "Rate", AddFloat(rate));
        AddEvent("OnPlay", "playSystems", 0);
        AddEvent("OnMore", "initSystems", 1);

        AddSystem(kVFXSystemParticle, "Particles");
        GameData::Field& system = GetParticles();
        system["capacity"] = 64;
        Map(system["buffers"], "spawner_input", spawned);
    }
    GameData::Field& GetParticles() { return stored["m_Systems"][1]; }

    int AddBuffer(const char* name, int wordCount, int stride = 4)
    {
        GameData::Field& buffer = infos["m_Buffers"].Append();
        buffer["size"] = wordCount * 4 / stride;
        buffer["stride"] = stride;
        Map(GetParticles()["buffers"], name, bufferCount);
        buffers.emplace_back(name);
        return bufferCount++;
    }
    /// The task sees all buffers.
    GameData::Field& AddDeviceTask(uint32_t type, const Object& processor)
    {
        GameData::Field& task = AddTask(GetParticles(), type);
        task["processor"] = GameData::ObjectRef{processor.GetInstanceID(), 0};
        for (int i = 0; i < bufferCount; ++i)
            Map(task["buffers"], buffers[size_t(i)].c_str(), i);
        return task;
    }

    std::vector<std::string> buffers;
    int bufferCount = 0;
};

struct VFXParticleSystemTest : testing::Test, EffectSystem, TestScripts
{
    VFXParticleSystemTest() { log.TakeText(); }

    static ComputeShader& MakeKernel(const char* file)
    {
        return *EffectSystem::MakeShader(GameData::ComputeShader(
            file, GameData::ReadComputeFile(std::filesystem::path(TEST_KERNELS) / (std::string(file) + ".compute"))));
    }

    /// Lights in rows of eight, which grow brighter with each update.
    ParticleEffect MakeLanterns()
    {
        ParticleEffect effect(60);
        effect.AddBuffer("attributeBuffer", 256);
        for (const char* name : {"instancingActiveIndirect", "instancingIndirect", "instancingPrefixSum",
                                 "batchedInitParams", "eventCountPrefixSum", "spawnCountPrefixSum"})
            effect.AddBuffer(name, 4);
        effect.AddBuffer("sourceAttributeBuffer", 4);
        GameData::Field& attribute = effect.infos["m_Buffers"][7]["layout"].Append();
        attribute["name"] = "position";
        attribute["type"] = int(kVFXValueFloat3);
        attribute["offset"]["structure"] = 4;
        effect.GetParticles()["flags"] = int(kVFXReadsEventAttributes);

        effect.AddDeviceTask(kVFXTaskInitialize, initLanterns);
        GameData::Field& update = effect.AddDeviceTask(kVFXTaskUpdate, updateLanterns);
        const int growth = effect.AddFloat(1.0F / 64);
        StoredEffect::Map(update["values"], "growth", growth);
        StoredEffect::Map(effect.infos["m_ExposedExpressions"], "Growth", growth);
        effect.GetParticles()["instanceSplitDescs"].Append()["values"] = std::vector<uint32_t>{uint32_t(growth)};
        effect.AddDeviceTask(kVFXTaskQuadOutput, material);
        return effect;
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
    static std::vector<float> ReadLanterns(VisualEffect& effect)
    {
        const VFXBatchedEffect::Location location = effect.GetInstance();
        std::vector<float> words(256);
        location.batch->GetGPUBuffer(0).GetBuffer()->GetData(words.data(), 1024, location.slot * 1024);
        return words;
    }

    ComputeShader& initLanterns = MakeKernel("LanternsInit");
    ComputeShader& updateLanterns = MakeKernel("LanternsUpdate");
    Material& material = *Material::CreateMaterial(AddShaderFile("Modules/VFX/Particles/Tests/Lanterns.shader"), 0);
};
} // namespace

TEST_F(VFXParticleSystemTest, LightsLanterns)
{
    GameData::SerializedFile scene;
    GameData::StoredObject camera = GameData::Camera();
    camera["orthographic"] = true;
    camera["orthographic size"] = 4;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {4, 4, -5}}), camera);
    LoadScene(scene);
    VisualEffect& effect = MakeEffect(MakeAsset(MakeLanterns().stored));
    ASSERT_EQ(effect.GetSystems().size(), 2u) << log.GetText();
    effect.SetPaused(true);
    Frame(0);
    effect.Simulate(40, 1.0F / 60);
    Frame(0);
    EXPECT_EQ(effect.GetAliveParticleCount(), 40u);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Lanterns"));

    AskForMore(effect, 10, {0.5F, 0.25F, 0});
    Frame(0);
    EXPECT_EQ(effect.GetAliveParticleCount(), 50u);
    EXPECT_EQ(ReadLanterns(effect)[41 * 4], 1.5F);
    EXPECT_EQ(ReadLanterns(effect)[41 * 4 + 1], 5.25F);

    // As many as there is room for, whatever is asked for.
    for (const float count : {-1.0F, NAN, 0.9F})
        AskForMore(effect, count);
    Frame(0);
    EXPECT_EQ(effect.GetAliveParticleCount(), 50u);
    AskForMore(effect, 1e30F);
    Frame(0);
    EXPECT_EQ(effect.GetAliveParticleCount(), 64u);
    effect.Reinit(false);
    EXPECT_FALSE(effect.HasAnySystemAwake());
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, MovesEffectsTogetherAsAlone)
{
    manager.SetMaxDeltaTime(1);
    ParticleEffect stored = MakeLanterns();
    VisualEffectAsset& together = MakeAsset(stored.stored);
    stored.infos["m_InstancingMode"] = int(kVFXInstancingDisabled);
    VisualEffectAsset& alone = MakeAsset(stored.stored);
    constexpr int kEffects = 5;
    VisualEffect* effects[2][kEffects];
    for (int i = 0; i < kEffects; ++i)
        for (int kind = 0; kind < 2; ++kind)
        {
            VisualEffect& effect = MakeEffect(kind == 0 ? together : alone);
            effects[kind][i] = &effect;
            VFXExposedValues::Row& growth = effect.GetExposedValues().rows[0];
            growth.isOverridden = true;
            effect.GetExposedValues().values.Set(growth.valueIndex, float(i / 2 + 1) / 64);
        }
    ASSERT_EQ(effects[0][0]->GetInstance().batch, effects[0][4]->GetInstance().batch);
    ASSERT_NE(effects[1][0]->GetInstance().batch, effects[1][4]->GetInstance().batch);
    Frame(0);
    std::mt19937 random(1);
    for (int frame = 0; frame < 12; ++frame)
    {
        for (int i = 0; i < kEffects; ++i)
        {
            const uint32_t stepCount = random() % 4;
            for (auto& kind : effects)
                kind[i]->Simulate(stepCount, 1.0F / 30);
        }
        Frame(0);
    }
    for (int i = 0; i < kEffects; ++i)
    {
        EXPECT_GT(effects[0][i]->GetAliveParticleCount(), 10u);
        EXPECT_EQ(ReadLanterns(*effects[0][i]), ReadLanterns(*effects[1][i])) << i;
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, SleepsWhenAllAreDead)
{
    ParticleEffect stored(0);
    stored.GetParticles()["flags"] = kVFXParticlesDie | kVFXIndirectDraws | kVFXComputesBounds | kVFXAutomaticBounds;
    for (const auto& [name, size] :
         {std::pair("attributeBuffer", 256), std::pair("deadList", 64), std::pair("deadListCount", 1),
          std::pair("deadListCountCopy", 1), std::pair("instancingPrefixSum", 1), std::pair("indirectBuffer", 65),
          std::pair("boundsBuffer", 6)})
        stored.AddBuffer(name, size);
    stored.infos["m_InstancingMode"] = int(kVFXInstancingDisabled);
    stored.AddDeviceTask(kVFXTaskInitialize, MakeKernel("SparksInit"));
    stored.AddDeviceTask(kVFXTaskUpdate, MakeKernel("SparksUpdate"));
    StoredEffect::Map(stored.AddDeviceTask(kVFXTaskPointOutput, material)["params"], "indirectDraw", 0);
    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    ASSERT_EQ(effect.GetSystems().size(), 2u) << log.GetText();
    const auto frame = [&](bool bringsData = true)
    {
        Frame(1.0 / 60);
        if (bringsData)
            AsyncGPUReadbackManager::Get().WaitAllRequests();
    };
    for (int i = 0; i < 3; ++i) // until somebody has counted for the first time
        frame();
    EXPECT_FALSE(effect.HasAnySystemAwake());

    AskForMore(effect, 5);
    frame(); // they are born
    EXPECT_TRUE(effect.HasAnySystemAwake());
    frame(); // and counted
    frame();
    EXPECT_EQ(effect.GetAliveParticleCount(), 5u);
    MinMaxAABB bounds;
    effect.GetComputedBounds(FastPropertyName("Particles"), bounds);
    EXPECT_EQ(bounds, MinMaxAABB(Vector3f::kZero, Vector3f(4, 0, 0)));
    EXPECT_TRUE(effect.HasAnySystemAwake());
    // They are dead long before somebody counts them again. Late data change nothing.
    int frames = 0;
    while (effect.HasAnySystemAwake() && frames < 100)
        frame(++frames % 4 == 0);
    EXPECT_GT(frames, 50);
    EXPECT_LT(frames, 70);
    EXPECT_EQ(effect.GetAliveParticleCount(), 0u);
    AskForMore(effect, 100);
    frame();
    EXPECT_TRUE(effect.HasAnySystemAwake());
    frame();
    frame();
    EXPECT_EQ(effect.GetAliveParticleCount(), 64u);
    EXPECT_EQ(log.GetText(), "");
}
