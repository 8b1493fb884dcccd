#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Modules/VFX/Particles/Tests/ParticleFixture.h"
#include "Modules/VFX/Particles/VFXParticleBatchSystemInfo.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/SceneObjects.h"

#include <random>

using VFXParticleSystemTest = ParticleFixture;

TEST_F(VFXParticleSystemTest, LightsLanterns)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {4, 4, -5}}), GameData::OrthographicCamera(4));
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
            const uint32_t stepCount = frame % 2 == 0 ? random() % 4 : 0; // without any, other threads update them
            for (auto& kind : effects)
                kind[i]->Simulate(stepCount, 1.0F / 30);
        }
        Frame(1.0 / 30);
    }
    for (int i = 0; i < kEffects; ++i)
    {
        EXPECT_GT(effects[0][i]->GetAliveParticleCount(), 10u);
        EXPECT_EQ(ReadLanterns(*effects[0][i]), ReadLanterns(*effects[1][i])) << i;
        EXPECT_EQ(ReadLanterns(*effects[0][i])[9 * 4], 1); // the tenth hangs in the second row
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, DrawsEffectsTogetherAsAlone)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {8, 8, -5}}), GameData::OrthographicCamera(8));
    LoadScene(scene);
    material.SetEnableInstancingVariants(true);
    ParticleEffect stored = MakeLanterns();
    stored.AddBuffer("deadList", 64);
    stored.AddBuffer("deadListCount", 1);
    stored.GetParticles()["flags"] = kVFXReadsEventAttributes | kVFXParticlesDie; // how many live is not known
    for (const VFXInstancingMode mode : {kVFXInstancingAutomatic, kVFXInstancingDisabled})
    {
        stored.infos["m_InstancingMode"] = int(mode);
        VisualEffectAsset& asset = MakeAsset(stored.stored);
        VisualEffect* effects[3];
        for (int i = 0; i < 3; ++i)
        {
            effects[i] = &MakeEffect(asset);
            effects[i]->GetGameObject().GetComponent<Transform>()->SetLocalPosition(
                Vector3f(float(i % 2) * 8, float(i / 2) * 8, 0));
        }
        Frame(0);
        for (VisualEffect* effect : effects)
            AskForMore(*effect, 64);
        Frame(0);
        ReloadDevice();
        RenderFrame();
        EXPECT_TRUE(window.Shows("ThreeEffects")) << mode;
        for (VisualEffect* effect : effects)
            DestroyObjectImmediate(&effect->GetGameObject());
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, MirroredEffectsShowTheirFronts)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 4, -5}}), GameData::OrthographicCamera(8));
    LoadScene(scene);
    material.SetEnableInstancingVariants(true);
    Picture pictures[2];
    for (const bool showsBacks : {false, true})
    {
        constexpr float kCullNothing = 0, kCullBacks = 2;
        material.SetFloat(FastPropertyName("_Culling"), showsBacks ? kCullNothing : kCullBacks);
        VisualEffectAsset& asset = MakeAsset(MakeLanterns().stored);
        VisualEffect* const effects[] = {&MakeEffect(asset), &MakeEffect(asset)};
        effects[1]->GetGameObject().GetComponent<Transform>()->SetLocalScale(Vector3f(-1, 1, 1));
        Frame(0);
        for (VisualEffect* effect : effects)
            AskForMore(*effect, 64);
        Frame(0);
        RenderFrame();
        pictures[showsBacks] = window.GetPicture();
        for (VisualEffect* effect : effects)
            DestroyObjectImmediate(&effect->GetGameObject());
    }
    EXPECT_TRUE(pictures[0].LooksLike(pictures[1]));
}

TEST_F(VFXParticleSystemTest, EffectsWithoutPictureDontShowThatOfOthers)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {8, 8, -5}}), GameData::OrthographicCamera(8));
    LoadScene(scene);
    ParticleEffect stored = MakeLanterns();
    const int picture = stored.AddExpression(kVFXValueTexture2D);
    StoredEffect::Map(stored.infos["m_ExposedExpressions"], "Picture", picture);
    stored.GetParticles()["instanceSplitDescs"].Append()["values"] = std::vector<uint32_t>{uint32_t(picture)};
    GameData::Field& output = stored.GetParticles()["tasks"][2];
    StoredEffect::Map(output["values"], "_Picture", picture);
    output["instanceSplitIndex"] = 1;

    VisualEffectAsset& asset = MakeAsset(stored.stored);
    VisualEffect *const plain = &MakeEffect(asset), *const black = &MakeEffect(asset);
    black->GetGameObject().GetComponent<Transform>()->SetLocalPosition(Vector3f(8, 0, 0));
    const Texture2D& texture = MakeTexture({.name = "Black", .width = 1, .height = 1, .pixels = {"\0\0\0\xFF", 4}});
    const uint32_t row = black->GetExposedValues().FindIndex(FastPropertyName("Picture"));
    black->GetValueStore().SetObject(black->GetExposedValues().rows[row].valueIndex, texture.GetInstanceID());
    Frame(0);
    for (VisualEffect* effect : {plain, black})
        AskForMore(*effect, 64);
    Frame(0);
    RenderFrame();
    constexpr int kGreen = 1, kLastColumn = 29, kMiddle = 17;
    EXPECT_GT(window.GetPixel(kLastColumn, kMiddle)[kGreen], 200);
    EXPECT_EQ(window.GetPixel(kLastColumn + 32, kMiddle)[kGreen], 0);
}

TEST_F(VFXParticleSystemTest, TellsEffectsApartByTheMeshesThatTheyRead)
{
    StoredEffect stored;
    stored.AddExpression(kVFXValueGraphicsBuffer);
    stored.wordCount += 3;
    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    const auto hash = [&](uint32_t mesh, uint32_t stream)
    {
        uint32_t* const words = effect.GetValueStore().GetWords(0);
        words[0] = mesh;
        words[2] = VFXValueContainer::kFirstMeshVertexStream + stream;
        return VFXHashValue(0, {effect, 0});
    };
    EXPECT_EQ(hash(1, 0), hash(1, 0));
    EXPECT_NE(hash(1, 0), hash(2, 0));
    EXPECT_NE(hash(1, 0), hash(1, 1));
}

TEST_F(VFXParticleSystemTest, KernelsReadMeshesAndCurves)
{
    ParticleEffect stored(60);
    stored.AddBuffer("readings", 4);
    GameData::Field& update = stored.AddDeviceTask(kVFXTaskUpdate, GetKernel("Readings"));
    const int firstStream = stored.AddInt(0);
    const auto read = [&](const char* name, int32_t operation, int operand, int size)
    {
        const int expression = stored.AddExpression(kVFXValueNone);
        GameData::Field& made = stored.infos["m_Expressions"]["m_Expressions"][size_t(expression)];
        made["op"] = operation;
        made["data[0]"] = operand;
        made["data[1]"] = firstStream;
        stored.wordCount += size - 1;
        StoredEffect::Map(update["values"], name, expression);
    };
    const int mesh = stored.AddExpression(kVFXValueMesh), curve = stored.AddExpression(kVFXValueCurve);
    const uint32_t meshPlace = uint32_t(stored.wordCount) - 2, curvePlace = meshPlace + 1;
    read("vertices", kVFXMeshVertexBufferRef, mesh, 4);
    read("curve", kVFXCurveToTexture, curve, 4);
    stored.infos["m_Expressions"]["m_DynamicBakeCurveCount"] = 1;

    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    ASSERT_EQ(effect.GetSystems().size(), 2u) << log.GetText();
    for (const float value : {3.0F, 5.0F}) // and when others come in their place
    {
        SCOPED_TRACE(value);
        const Vector3f positions[] = {{0, 0, 0}, {value, 1, 2}, {0, 1, 0}};
        Mesh& triangle = *Mesh::Create();
        triangle.SetVertices(positions, 3);
        AnimationCurve constant;
        constant.AddKeyWithTangents(0, value);
        effect.GetValueStore().SetObject(meshPlace, triangle.GetInstanceID());
        effect.GetValueStore().Set(curvePlace, constant);
        Frame(0.05);
        Frame(0.05);
        float readings[4] = {};
        effect.GetInstance().batch->GetGPUBuffer(0).GetBuffer()->GetData(readings, sizeof(readings), 0);
        EXPECT_THAT(readings, testing::ElementsAre(value, 1, 2, value));
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, ClonesBeginAnewWithTheirValues)
{
    VisualEffect& effect = MakeEffect(MakeAsset(MakeLanterns().stored));
    VFXExposedValues::Row& growth = effect.GetExposedValues().rows[0];
    growth.isOverridden = true;
    effect.GetValueStore().Set(growth.valueIndex, 0.5F);
    effect.Simulate(10, 1.0F / 60);
    Frame(0);
    VisualEffect& clone = *CloneObject(effect.GetGameObject())->GetComponent<VisualEffect>();
    EXPECT_EQ(clone.GetValueStore().Get<float>(growth.valueIndex), 0.5F);
    EXPECT_EQ(clone.GetAliveParticleCount(), 0u);
    EXPECT_EQ(clone.GetInstance().batch, effect.GetInstance().batch);
    VFXRenderer* const renderer = clone.GetRenderer();
    EXPECT_EQ(renderer, clone.GetGameObject().GetComponent<VFXRenderer>());
    EXPECT_EQ(renderer->GetMaterialCount(), 1);
    EXPECT_EQ(renderer->batchInstanceIndex, clone.GetInstance().slot);
    DestroyObjectImmediate(&effect.GetGameObject());
    Frame(0);
    clone.Simulate(3, 1.0F / 60);
    Frame(0);
    EXPECT_EQ(clone.GetAliveParticleCount(), 3u);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, SleepsWhenAllAreDead)
{
    ParticleEffect stored = MakeSparks();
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

TEST_F(VFXParticleSystemTest, KnowsWhereParticlesAreWhileOthersBeginAnew)
{
    VisualEffectAsset& asset = MakeAsset(MakeSparks().stored);
    VisualEffect &effect = MakeEffect(asset), &other = MakeEffect(asset);
    ASSERT_EQ(effect.GetInstance().batch, other.GetInstance().batch);
    for (int i = 0; i < 6; ++i)
    {
        AskForMore(effect, 5);
        Frame(1.0 / 60);
        AsyncGPUReadbackManager::Get().WaitAllRequests();
        other.Reinit(true);
    }
    MinMaxAABB bounds;
    effect.GetComputedBounds(FastPropertyName("Particles"), bounds);
    EXPECT_EQ(bounds, MinMaxAABB(Vector3f::kZero, Vector3f(4, 0, 0)));
    EXPECT_GE(effect.GetAliveParticleCount(), 5u);
    other.GetComputedBounds(FastPropertyName("Particles"), bounds);
    EXPECT_EQ(bounds, MinMaxAABB(Vector3f::kZero, Vector3f::kZero));
}

struct VFXMeshesTest : ParticleFixture
{
    /// Four sparks, each of them a square, below halves of squares and one that is a part of the effect.
    void ShowMeshes()
    {
        ParticleEffect stored = MakeSparks();
        stored.infos["m_InstancingMode"] = int(kVFXInstancingDisabled); // as the shader of the meshes wants it
        const int mesh = stored.Add(kVFXValueMesh, "m_NamedObject", GameData::ObjectRef{square.GetInstanceID(), 0});
        const int secondPart = stored.Add(kVFXValueUint32, "m_Uint", 2);
        const Material& meshes =
            *Material::CreateMaterial(AddShaderFile("Modules/VFX/Particles/Tests/SparkMeshes.shader"), 0);

        // Those that are drawn whole are counted by the graphics device. Above them there are halves, as many as there
        // is room for.
        GameData::Field& counted = stored.AddDeviceTask(kVFXTaskMeshOutput, meshes);
        StoredEffect::Map(counted["params"], "mesh", mesh);
        StoredEffect::Map(counted["params"], "subMeshMask", 0);
        StoredEffect::Map(counted["params"], "indirectDraw", 0);
        StoredEffect::Map(counted["values"], "isDirect", stored.AddFloat(0));
        GameData::Field& direct = stored.AddDeviceTask(kVFXTaskMeshOutput, meshes);
        StoredEffect::Map(direct["params"], "mesh", mesh);
        StoredEffect::Map(direct["params"], "subMeshMask", secondPart);
        StoredEffect::Map(direct["values"], "isDirect", stored.AddFloat(1));

        Material& green = *Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
        green.SetColor(FastPropertyName("_Color"), {0, 1, 0, 1});
        GameData::Field& system = stored.AddSystem(kVFXSystemMesh, "Square");
        StoredEffect::AddTask(system, kVFXTaskMeshOutput)["processor"] = GameData::ObjectRef{green.GetInstanceID(), 0};
        StoredEffect::Map(system["values"], "mesh", mesh);
        const int transform = stored.AddExpression(kVFXValueMatrix4x4);
        StoredEffect::Map(system["values"], "transform", transform);
        StoredEffect::Map(stored.infos["m_ExposedExpressions"], "Place", transform);

        VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
        ASSERT_EQ(effect.GetSystems().size(), 3u) << log.GetText();
        Matrix4x4f place;
        place.SetTRS(Vector3f(1, 3.5F, 0), Quaternionf::kIdentity, Vector3f(3, 1, 1));
        effect.GetValueStore().Set(effect.GetExposedValues().rows[0].valueIndex, place);
        Frame(0);
        AskForMore(effect, 4);
        Frame(0);
    }

    Mesh& square = MakeMesh({.name = "Square",
                             .vertices = {{.position = {0, 0, 0}},
                                          {.position = {0, 1, 0}},
                                          {.position = {1, 0, 0}},
                                          {.position = {1, 1, 0}}},
                             .subMeshes = {{0, 1, 2}, {2, 1, 3}}});
};

TEST_F(VFXMeshesTest, AreDrawn)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {2.5F, 2.5F, -5}}),
                 GameData::OrthographicCamera(2.5F));
    LoadScene(scene);
    ShowMeshes();
    RenderFrame();
    EXPECT_TRUE(window.Shows("Meshes"));

    ReloadDevice();
    RenderFrame(); // nothing is counted yet
    Frame(0);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Meshes"));

    // A script destroys the mesh, and has the camera render at once.
    DestroyObjectImmediate(&square, true);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(0, 0), window.GetPixel(63, 63));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXMeshesTest, HaveTheirPlaceWhateverTheMaterialAllows)
{
    Add<Camera>(MakeGameObject("Eye", {1, 1, -3})).SetClearFlags(kCameraClearSolidColor);
    Material& white = *Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
    Picture pictures[2];
    for (const bool allowsInstances : {false, true})
    {
        white.SetEnableInstancingVariants(allowsInstances);
        StoredEffect stored;
        GameData::Field& system = stored.AddSystem(kVFXSystemMesh, "Square");
        StoredEffect::AddTask(system, kVFXTaskMeshOutput)["processor"] = ParticleEffect::Refer(white);
        StoredEffect::Map(system["values"], "mesh",
                          stored.Add(kVFXValueMesh, "m_NamedObject", ParticleEffect::Refer(square)));
        const int transform = stored.AddExpression(kVFXValueMatrix4x4);
        StoredEffect::Map(system["values"], "transform", transform);
        StoredEffect::Map(stored.infos["m_ExposedExpressions"], "Place", transform);
        VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
        Matrix4x4f place;
        place.SetScale(Vector3f(2, 2, 2));
        effect.GetValueStore().Set(effect.GetExposedValues().rows[0].valueIndex, place);
        Frame(0);
        RenderFrame();
        pictures[allowsInstances] = window.GetPicture();
        DestroyObjectImmediate(&effect.GetGameObject());
    }
    EXPECT_TRUE(pictures[0].LooksLike(pictures[1]));
}

TEST_F(VFXMeshesTest, EachEffectShowsItsOwn)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {8, 8, -5}}), GameData::OrthographicCamera(8));
    LoadScene(scene);
    Material& instanced =
        *Material::CreateMaterial(AddShaderFile("Modules/VFX/Particles/Tests/LanternMeshes.shader"), 0);
    instanced.SetEnableInstancingVariants(true);
    ParticleEffect stored(0);
    AddLanterns(stored, instanced);
    stored.AddBuffer("deadList", 64);
    stored.AddBuffer("deadListCount", 1);
    stored.GetParticles()["flags"] = kVFXReadsEventAttributes | kVFXParticlesDie;
    const int mesh = stored.Add(kVFXValueMesh, "m_NamedObject", ParticleEffect::Refer(square));
    GameData::Field& output = stored.GetParticles()["tasks"][2];
    output["type"] = int(kVFXTaskMeshOutput);
    StoredEffect::Map(output["params"], "mesh", mesh);
    StoredEffect::Map(output["params"], "subMeshMask", 0);
    StoredEffect::Map(stored.infos["m_ExposedExpressions"], "Mesh", mesh);

    VisualEffectAsset& asset = MakeAsset(stored.stored);
    VisualEffect *const squares = &MakeEffect(asset), *const nothing = &MakeEffect(asset),
                        *const triangles = &MakeEffect(asset);
    nothing->GetGameObject().GetComponent<Transform>()->SetLocalPosition(Vector3f(0, 8, 0));
    triangles->GetGameObject().GetComponent<Transform>()->SetLocalPosition(Vector3f(8, 0, 0));
    const auto show = [](VisualEffect& effect, int32_t id)
    {
        const uint32_t row = effect.GetExposedValues().FindIndex(FastPropertyName("Mesh"));
        effect.GetValueStore().SetObject(effect.GetExposedValues().rows[row].valueIndex, id);
    };
    const Mesh& triangle =
        MakeMesh({.name = "Triangle",
                  .vertices = {{.position = {0, 0, 0}}, {.position = {0, 1, 0}}, {.position = {1, 0, 0}}},
                  .subMeshes = {{0, 1, 2}}});
    show(*nothing, 0);
    show(*triangles, triangle.GetInstanceID());
    Frame(0);
    for (VisualEffect* effect : {squares, nothing, triangles})
        AskForMore(*effect, 64);
    Frame(0);
    RenderFrame();
    const auto isLit = [&](int x, int y) { return window.GetPixel(x, y)[0] == 255; };
    // The lower left and the upper right corner of a lantern, which is 4 pixels large
    EXPECT_TRUE(isLit(8, 8) && isLit(11, 11));
    EXPECT_TRUE(isLit(40, 8) && !isLit(43, 11));
    EXPECT_FALSE(isLit(8, 40));
}

struct VFXEyesTest : VFXMeshesTest, VRPlayer
{
    VFXEyesTest() : VRPlayer({"MockHMD"}) { AddEngineShader("BlitTexArraySlice"); }
};

TEST_F(VFXEyesTest, SeeEffectsHoweverTheyAreDrawn)
{
    Camera& camera = Add<Camera>(MakeGameObject("Eyes", {2, 2, -3}));
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor(ColorRGBAf::kBlack);
    ShowMeshes();
    Picture seen;
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        Restart(path);
        PlayFrame();
        PlayFrame();
        if (path == kStereoMultiPass)
            seen = window.GetPicture();
        EXPECT_TRUE(seen.LooksLike(window.GetPicture())) << path;
    }
}

TEST_F(VFXParticleSystemTest, SpawnsFromEventsOfOthers)
{
    VisualEffect& effect = MakeEffect(MakeAsset(MakeParents().stored));
    ASSERT_EQ(effect.GetSystems().size(), 3u) << log.GetText();
    EXPECT_EQ(effect.GetInstance().batch->GetCapacity(), 1u);
    Frame(0);
    for (const uint32_t stepCount : {1, 3, 2})
    {
        effect.Simulate(stepCount, 1.0F / 60);
        Frame(0);
    }
    EXPECT_EQ(ReadFirstWord(effect, 1), 3 * (1 + 3 + 2 + 3u)); // each frame has a step of its own
    EXPECT_EQ(log.GetText(), "");
}

/// Each rocket sets off sparks when it dies. The device counts both, but only from time to time.
TEST_F(VFXParticleSystemTest, SparksLiveOnAfterTheirRocket)
{
    ParticleEffect stored = MakeParents();
    stored.infos["m_PropertySheet"]["m_Float"]["m_Array"][0]["m_Value"] =
        0.0F; // no rockets but those that are asked for
    const auto makeMortal = [&](size_t system)
    {
        GameData::Field& desc = stored.stored["m_Systems"][system];
        desc["flags"] = int(kVFXParticlesDie | (system == 2 ? kVFXReceivesGPUEvents : 0));
        for (const char* name : {"deadList", "deadListCount"})
        {
            GameData::Field& buffer = stored.infos["m_Buffers"].Append();
            buffer["size"] = 64;
            buffer["stride"] = 4;
            StoredEffect::Map(desc["buffers"], name, stored.bufferCount++);
        }
        return uint32_t(stored.bufferCount - 1);
    };
    const uint32_t rocketCount = makeMortal(1), sparkCount = makeMortal(2);
    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    ASSERT_EQ(effect.GetSystems().size(), 3u) << log.GetText();
    const auto setAlive = [&](uint32_t buffer, uint32_t count)
    {
        const uint32_t dead = 64 - count;
        effect.GetInstance().batch->GetGPUBuffer(buffer).GetBuffer()->SetData(&dead, sizeof(dead), 0);
    };
    const auto play = [&](uint32_t frames)
    {
        for (uint32_t i = 0; i < frames; ++i)
        {
            Frame(1.0 / 60);
            AsyncGPUReadbackManager::Get().WaitAllRequests();
        }
    };
    std::mt19937 random(1);
    for (int rocket = 0; rocket < 20; ++rocket)
    {
        AskForMore(effect, 1);
        setAlive(rocketCount, 1);
        play(1 + random() % 20);
        setAlive(sparkCount, 0); // those of the last rocket
        play(60 + random() % 60);
        setAlive(rocketCount, 0);
        setAlive(sparkCount, 40);
        for (int frame = 0; frame < 100; ++frame)
        {
            play(1);
            ASSERT_FALSE(effect.FindSystemByIndex(2)->IsSleeping()) << rocket << ' ' << frame;
        }
    }
}

TEST_F(VFXParticleSystemTest, RefusesWrongDescriptions)
{
    const auto findFault = [&](auto change)
    {
        ParticleEffect stored = MakeSparks();
        change(stored, stored.GetParticles());
        const VisualEffectAsset& asset = MakeAsset(stored.stored);
        const char* const fault = VFXParticleBatchSystemInfo::FindFault(asset, asset.GetSystems()[1]);
        return fault ? std::string(fault) : "none";
    };
    using Field = GameData::Field;
    const auto setFlags = [](int flags) { return [=](ParticleEffect&, Field& system) { system["flags"] = flags; }; };
    EXPECT_EQ(findFault([](ParticleEffect&, Field&) {}), "none");
    EXPECT_EQ(findFault([](ParticleEffect&, Field& system) { system["capacity"] = 65; }),
              "VFX Particle System has a capacity that its buffers don't have");
    EXPECT_EQ(findFault([](ParticleEffect&, Field& system) { system["tasks"][0]["type"] = int(kVFXTaskQuadOutput); }),
              "");
    EXPECT_EQ(
        findFault([](ParticleEffect&, Field& system) { StoredEffect::Map(system["buffers"], "spawner_input", 9); }),
        "");
    EXPECT_EQ(findFault(setFlags(kVFXAutomaticBounds)),
              "VFX Particle system with Automatic Bounds must also have the Needs Compute Bounds flag.");
    EXPECT_EQ(findFault(setFlags(kVFXHasStrips)), "VFX Particle System has no strip data buffer");
    EXPECT_EQ(findFault(
                  [](ParticleEffect& effect, Field& system)
                  {
                      system["flags"] = int(kVFXHasStrips);
                      effect.AddBuffer("stripDataBuffer", 4);
                      StoredEffect::Map(system["values"], "stripCount", 0);
                  }),
              "VFX Particle System strip count is invalid");

    ParticleEffect stored = MakeSparks();
    stored.GetParticles()["flags"] = int(kVFXAutomaticBounds);
    EXPECT_EQ(MakeEffect(MakeAsset(stored.stored)).GetSystems().size(), 1u);
    EXPECT_EQ(log.GetText(), "VFX Particle system with Automatic Bounds must also have the Needs Compute Bounds "
                             "flag.\nInvalid VFX Particle System. It is skipped.\n");
}

TEST_F(VFXParticleSystemTest, SortsParticles)
{
    ParticleEffect stored(60);
    stored.AddBuffer("sortBufferA", 128, 8);
    stored.AddBuffer("sortBufferB", 128, 8);
    stored.AddBuffer("indirectBuffer", 130, 8); // how many are drawn comes first
    stored.GetParticles()["flags"] = int(kVFXIndirectDraws);
    GameData::Field& sort = stored.AddDeviceTask(kVFXTaskComputeSort, GetKernel("SortKeys"));
    StoredEffect::Map(sort["params"], "globalSort", 1);
    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    ASSERT_EQ(effect.GetSystems().size(), 2u) << log.GetText();
    Frame(0);
    effect.Simulate(64, 1.0F / 60);
    Frame(0);
    std::vector<uint32_t> pairs(128);
    VFXBatch& batch = *effect.GetInstance().batch;
    batch.GetGPUBuffer(2).GetBuffer()->GetData(pairs.data(), 512, batch.GetCapacity() * 8);
    for (uint32_t i = 0; i < 64; ++i)
        ASSERT_EQ(pairs[i * 2 + 1] * 37 % 64, i);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXParticleSystemTest, ShortensStrips)
{
    ComputeShader& shader = *MakeShader(GameData::EffectShaders(EFFECT_SHADERS).stripUpdate);
    GameData::StoredObject settings = GameData::DefaultVFXManager();
    const auto refer = [&](const char* name, const Object& object) {
        settings[name] = GameData::ObjectRef{object.GetInstanceID(), 0};
    };
    const VFXBufferOperations& operations = manager.GetBufferOperations();
    refer("m_IndirectShader", *static_cast<ComputeShader*>(operations.indirectShader));
    refer("m_CopyBufferShader", *static_cast<ComputeShader*>(operations.copyBufferShader));
    refer("m_SortShader", *static_cast<ComputeShader*>(operations.sortShader));
    refer("m_StripUpdateShader", shader);
    ReadStored(manager, settings);

    ParticleEffect stored(60);
    stored.AddBuffer("stripDataBuffer", 8);
    stored.AddBuffer("instancingIndirect", 1);
    stored.GetParticles()["flags"] = kVFXHasStrips | kVFXParticlesDie;
    StoredEffect::Map(stored.GetParticles()["values"], "stripCount", 2);
    StoredEffect::Map(stored.GetParticles()["values"], "particlePerStripCount", 7);
    stored.AddDeviceTask(kVFXTaskUpdate, GetKernel("StripsUpdate"));
    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    ASSERT_EQ(effect.GetSystems().size(), 2u) << log.GetText();
    Frame(0);
    std::vector<uint32_t> strips(8);
    effect.GetInstance().batch->GetGPUBuffer(0).GetBuffer()->GetData(strips.data(), 32, 0);
    constexpr uint32_t kNone = 0xFFFFFFFF;
    EXPECT_EQ(strips, (std::vector<uint32_t>{0, 3, kNone, 0, 0, 0, kNone, 0}));
    EXPECT_EQ(log.GetText(), "");
}
