#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/ToldStory.h"

#include <vector>

// Effects that stand still are given other looks, in every way and any order, while a camera sees them. In the end they
// look as their clones do, as if each had a material of its own, as if they were never culled, and as the meshes that
// scripts make of them.

namespace
{
using Look = ParticleRendererSettings;
using Modules = ParticleSystemModules;

struct ParticleLookSetting
{
    const char* name;
    void (*set)(ParticleSystem& system, ParticleSystemRenderer& renderer, int value); ///< from 0 to 5
};

Vector3f MakeVector(int value)
{
    return {float(value % 3) * 0.4F - 0.4F, float(value / 3) * 0.5F, 0};
}

const ParticleLookSetting kSettings[] = {
    {"mode", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::renderMode, ParticleRenderMode(value % 6)); }},
    {"alignment", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::alignment, ParticleRenderAlignment(value % 5)); }},
    {"sort mode", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::sortMode, ParticleSortMode(value % 5)); }},
    {"smallest size", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::minParticleSize, 0.05F * float(value % 3)); }},
    {"greatest size", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::maxParticleSize, 0.1F + 0.1F * float(value)); }},
    {"length", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::lengthScale, 0.5F * float(value) - 1); }},
    {"length by speed", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::velocityScale, 0.3F * float(value)); }},
    {"free stretching", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::freeformStretching, value % 2 != 0); }},
    {"turning with it", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::rotateWithStretchDirection, value % 2 != 0); }},
    {"pivot", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::pivot, MakeVector(value)); }},
    {"flip", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::flip, Vector3f(float(value % 2), float(value / 2 % 2), 0)); }},
    {"roll", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSetting(&Look::allowRoll, value % 2 != 0); }},
    {"place", [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     { system.GetTransform().SetLocalPosition(MakeVector(value) * 14); }},
    {"angle", [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     { system.GetTransform().SetLocalRotation(EulerToQuaternion(MakeVector(value))); }},
    {"scale",
     [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     {
         constexpr Vector3f kScales[] = {{1, 1, 1}, {2, 2, 2}, {1, 2, 1}, {-1, 1, 1}, {0, 0, 0}, {1, 1, 3}};
         system.GetTransform().SetLocalScale(kScales[value]);
     }},
    {"scaling mode", [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     { system.GetMainSettings().scalingMode = ParticleSystemScalingMode(value % 3); }},
    {"space", [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     { system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace(value % 2); }},
    {"size over its life",
     [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     {
         system.GetModules().size.enabled = value;
         system.GetModules().size.curve.Reset(MinMaxCurve::kConstant, 0.5F * float(value));
     }},
    {"colour over its life",
     [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     {
         system.GetModules().color.enabled = value;
         system.GetModules().color.gradient.Reset(value < 3 ? MinMaxGradient::kColor : MinMaxGradient::kTwoColors);
         system.GetModules().color.gradient.maxColor = {1, 0.2F * float(value), 0, 1};
     }},
    {"pictures",
     [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     {
         UVModule& uv = system.GetModules().uv;
         uv.enabled = value;
         uv.tilesX = 1 + value % 2;
         uv.tilesY = 1 + value / 2;
         uv.frameOverTime.Reset(MinMaxCurve::kTwoConstants, 0.9F);
         uv.frameOverTime.SetMinScalar(0);
     }},
    {"ribbon",
     [](ParticleSystem& system, ParticleSystemRenderer&, int value)
     {
         system.GetModules().trail.enabled = value > 2;
         system.GetModules().trail.mode = TrailModule::Mode::kRibbon;
         system.GetModules().trail.ribbonCount = 1 + value % 2;
     }},
    {"order", [](ParticleSystem& system, ParticleSystemRenderer& renderer, int value)
     { renderer.SetSortingOrder(int16_t(value * 3 + atoi(system.GetName()))); }},
    {"switch", [](ParticleSystem&, ParticleSystemRenderer& renderer, int value) { renderer.SetEnabled(value); }},
};

struct ParticlePictureStoriesTest : testing::Test, RenderingSystem
{
    static constexpr int kSystemCount = 3, kParticleCount = 6;

    ParticlePictureStoriesTest() : RenderingSystem(96, 96)
    {
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -10}}), GameData::Camera());
        LoadScene(scene);
        camera = FindGameObject("Eye").GetComponent<Camera>();
        material = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
        std::string pixels;
        for (int i = 0; i < 64; ++i)
            pixels += {char(255 - i / 8 * 30), char(255 - i % 8 * 30), '\xFF', '\xFF'};
        GameData::SerializedFile assets;
        assets.Add(GameData::Texture2D({.name = "tiles", .width = 8, .height = 8, .pixels = pixels, .filterMode = 0}));
        assets.Add(GameData::Mesh({.name = "triangle",
                                   .vertices = {{{-0.5F, -0.5F, 0}}, {{0, 0.5F, 0}}, {{0.5F, -0.5F, 0}}},
                                   .subMeshes = {{0, 1, 2}}}));
        folder.Write("assets", assets.Bytes());
        material->SetTexture(FastPropertyName("_MainTex"), GetStoredAsset<Texture2D>("assets", 1));
    }

    void Begin()
    {
        camera->SetOrthographic(false);
        for (int i = 0; i < kSystemCount; ++i)
        {
            auto& system = Add<ParticleSystem>(MakeGameObject(std::to_string(i).c_str(), {0, 0, float(i)}));
            system.GetMainSettings().simulationSpeed = 0;
            system.GetModules().emission.enabled = false;
            ParticleSystemRenderer& renderer = *system.FindRenderer();
            renderer.SetMaterialCount(1);
            renderer.SetMaterial(material->GetInstanceID(), 0);
            renderer.SetTrailMaterial(PPtr<Material>(material));
            renderer.SetSortingOrder(int16_t(i));
            renderer.SetMesh(0, PPtr<Mesh>(GetStoredAsset<Mesh>("assets", 2)));
            renderer.OnMeshesChanged();
            system.Play(false);
            systems.push_back(&system);
            Scatter(system, uint32_t(i));
        }
    }
    static void Scatter(ParticleSystem& system, uint32_t seed)
    {
        std::mt19937 random(seed);
        const auto pick = [&] { return float(random() % 1000) / 500 - 1; };
        std::vector<ParticleRecord> particles(kParticleCount);
        for (ParticleRecord& particle : particles)
        {
            particle = {};
            particle.position = Vector3f(pick() * 4, pick() * 4, pick());
            particle.velocity = Vector3f(pick(), pick(), pick());
            particle.axisOfRotation = {0, 1, 0};
            particle.rotation.z = pick();
            particle.startSize = Vector3f::kOne * (1.2F + pick());
            particle.color = ColorRGBA32(uint8_t(random()), 255, uint8_t(random()), 200);
            particle.randomSeed = uint32_t(random());
            particle.startLifetime = 5;
            particle.remainingLifetime = 3 + pick();
            particle.meshIndex = -1;
        }
        system.SetParticles(particles, 0);
    }
    void End()
    {
        for (const PPtr<ParticleSystem>& system : systems)
            if (ParticleSystem* left = system)
                DestroyObjectHighLevel(&left->GetGameObject());
        systems.clear();
        log.TakeText();
    }

    void Change(ToldStory& story)
    {
        const int index = story.Pick(kSystemCount), value = story.Pick(6), kind = story.Pick(11);
        ParticleSystem& system = *systems[size_t(index)];
        if (kind == 0)
            SeeFrame(
                story, [this] { GetPicture(); }, [&] { Change(story); });
        else if (kind == 1)
        {
            story.Tell("the camera is orthographic: %d", value % 2);
            camera->SetOrthographic(value % 2);
        }
        else if (kind == 2)
        {
            story.Tell("%d has other particles: %d", index, value);
            Scatter(system, uint32_t(value));
        }
        else if (kind == 3)
        {
            story.Tell("the %s is unloaded", value % 2 ? "picture" : "mesh");
            UnloadAsset(GetStoredAsset("assets", value % 2 ? 1 : 2));
        }
        else
        {
            const ParticleLookSetting& setting = story.Pick(kSettings);
            story.Tell("%s of %d becomes %d", setting.name, index, value);
            ChangeParticleSystem(
                system, [&] { setting.set(system, *system.FindRenderer(), value); }, true);
        }
    }

    Picture GetPicture()
    {
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
        RenderFrame();
        return window.GetPicture();
    }
    template <class Function>
    void ForEach(Function function)
    {
        for (const PPtr<ParticleSystem>& system : systems)
            function(*system, *system->FindRenderer());
    }

    std::string FindDifference()
    {
        constexpr size_t kAtEdges = 6;
        ForEach(
            [](ParticleSystem& system, ParticleSystemRenderer& renderer)
            {
                system.UpdateBounds(); // those at rest don't
                renderer.SetRenderable(true);
            });
        Picture seen = GetPicture();
        const auto isSame = [&] { return seen.CountDifferences(GetPicture()) <= kAtEdges; };
        if (!isSame())
            return "they look different a frame later";
        if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
            return fault;
        ForEach(
            [](ParticleSystem& system, ParticleSystemRenderer& renderer)
            {
                // Bounds don't know how large each view has them, and are a point where the effect's size is 0.
                if (renderer.GetSettings().minParticleSize == 0 &&
                    system.GetTransform().GetLocalScale() != Vector3f::kZero)
                    renderer.SetLocalBounds({Vector3f::kZero, Vector3f::kOne * 1000});
            });
        if (!isSame())
            return "they look different when they aren't culled";
        ForEach([](ParticleSystem&, ParticleSystemRenderer& renderer) { renderer.ResetLocalBounds(); });

        // What modules make of particles' sizes is worked out when they move, or are set.
        const auto copyParticles = [](ParticleSystem& from, ParticleSystem& to)
        {
            dynamic_array<ParticleRecord> particles(from.GetParticles().GetCount(), {}, kMemTempAlloc);
            from.GetParticles(particles, 0);
            to.SetParticles(particles, 0);
            to.Play(false);
        };
        ForEach([&](ParticleSystem& system, ParticleSystemRenderer&) { copyParticles(system, system); });
        seen = GetPicture();
        for (PPtr<ParticleSystem>& system : systems)
        {
            ParticleSystem& original = *system;
            system = CloneObject(original.GetGameObject())->GetComponent<ParticleSystem>();
            copyParticles(original, *system);
            DestroyObjectHighLevel(&original.GetGameObject());
        }
        if (!isSame())
            return "their clones look different";

        std::vector<Object*> own;
        ForEach(
            [&](ParticleSystem&, ParticleSystemRenderer& renderer)
            {
                own.push_back(CloneObject(*material));
                renderer.SetMaterial(own.back()->GetInstanceID(), 0);
            });
        const bool isSameAlone = isSame();
        for (Object* each : own)
            DestroyObjectHighLevel(each);
        if (!isSameAlone)
            return "they look different with a material each";
        return CompareWithMeshes();
    }
    /// Seen from where the meshes have been made.
    std::string CompareWithMeshes()
    {
        ForEach(
            [&](ParticleSystem& system, ParticleSystemRenderer& renderer)
            {
                renderer.SetMaterial(material->GetInstanceID(), 0);
                system.GetTransform().SetLocalPosition(Vector3f::kZero);
            });
        const Picture seen = GetPicture();
        std::vector<Object*> made;
        ForEach(
            [&](ParticleSystem&, ParticleSystemRenderer& renderer)
            {
                for (const bool areTrails : {false, true})
                {
                    Mesh& mesh = *Mesh::Create();
                    GameObject& object = MakeGameObject("mesh", Vector3f::kZero);
                    made.insert(made.end(), {&mesh, &object});
                    if (!renderer.GetEnabled())
                        continue;
                    renderer.BakeMesh(mesh, *camera, true, areTrails);
                    Add<MeshFilter>(object).SetSharedMesh(&mesh);
                    auto& twin = Add<MeshRenderer>(object);
                    twin.SetMaterial(material->GetInstanceID(), 0);
                    twin.SetSortingOrder(int16_t(2 * renderer.GetSortingOrder() + !areTrails)); // they lie below
                }
            });
        ForEach([](ParticleSystem& system, ParticleSystemRenderer&) { system.GetGameObject().SetActive(false); });
        const size_t count = seen.CountDifferences(GetPicture());
        for (Object* each : made)
            DestroyObjectHighLevel(each);
        return count < 12 ? "" : "the meshes that are made of them look different: " + std::to_string(count);
    }

    Camera* camera;
    Material* material;
    std::vector<PPtr<ParticleSystem>> systems;
};
} // namespace

TEST_F(ParticlePictureStoriesTest, LookAsIfMadeLikeThat)
{
    TellStoriesOf(*this, {.count = 60, .length = 25});
}
