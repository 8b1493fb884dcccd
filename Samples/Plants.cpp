#include "Samples/Plants.h"

#include "GameData/EngineValues.h"
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"

#include <cmath>
#include <numbers>
#include <random>

using namespace GameData;

ObjectRef AddPlantShaders(DataFolder& data, StoredObject& ground)
{
    const auto add = [&](const std::string& name)
    { return data.AddShader(ReadShaderFile(SHADER_FOLDER "/" + name + ".shader")); };
    int mode = 0;
    for (const char* const grass : {"TerrainGrassBillboard", "TerrainDetail", "TerrainGrass"})
        ground["m_DetailDatabase"]["m_DefaultShaders[" + std::to_string(mode++) + "]"] = add(grass);
    add("BillboardTree");
    for (const char* const inHeadset : {"CameraFacingBillboardTree", "TreeAlbedoRendertex", "TreeNormalRendertex"})
        add(inHeadset);
    add("TreeSoftOcclusionRendertex");
    return add("TreeSoftOcclusion");
}

/// A trunk and three cones. The lower half of the picture is bark.
static MeshDescription MakeFirMesh()
{
    constexpr int kSides = 7;
    MeshDescription fir{.name = "fir", .subMeshes = {{}}};
    const auto addCone = [&](float radius, float bottom, float top, float v)
    {
        for (int side = 0; side < kSides; ++side)
        {
            const auto add = [&](int i, float distance, float height)
            {
                const float angle = 2 * std::numbers::pi_v<float> * float(i) / kSides;
                const std::array<float, 3> out = {std::cos(angle), 0, std::sin(angle)};
                fir.subMeshes[0].push_back(uint16_t(fir.vertices.size()));
                fir.vertices.push_back({.position = {out[0] * distance, height, out[2] * distance},
                                        .normal = {out[0] * 0.9F, 0.43F, out[2] * 0.9F},
                                        .texture = {0.5F, v}});
            };
            add(side, radius, bottom);
            add(side, 0, top);
            add(side + 1, radius, bottom);
        }
    };
    addCone(0.25F, 0, 3, 0.25F);
    for (const float height : {0.8F, 1.8F, 2.8F})
        addCone(1.5F - 0.3F * height, height, height + 1.7F, 0.75F);
    return fir;
}

void AddFirs(Scene& scene, StoredObject& ground, float size, float highest, ObjectRef shader,
             float (*getHeight)(float x, float z), IsFertile isFertile)
{
    const std::string bark = "\x60\x40\x20\xFF", needles = "\x22\x58\x34\xFF";
    const ObjectRef picture = scene.sharedAssets.Add(
        Texture2D({.name = "fir", .width = 1, .height = 2, .pixels = bark + needles, .filterMode = 0}));
    const ObjectRef material =
        scene.sharedAssets.Add(Material({.name = "fir", .shader = shader, .textures = {{"_MainTex", {picture}}}}));
    const GameObjectRef fir = AddGameObject(scene.sharedAssets, "a fir");
    AddComponent(scene.sharedAssets, fir, MeshFilter(scene.sharedAssets.Add(Mesh(MakeFirMesh()))));
    AddComponent(scene.sharedAssets, fir, MeshRenderer({material}));
    Field& plants = ground["m_DetailDatabase"];
    plants["m_TreePrototypes"].Append()["prefab"] = fir.gameObject;

    std::mt19937 random(4);
    const auto choose = [&](float most) { return most * float(random() % 1000) / 1000; };
    constexpr uint32_t kWhite = 0xFFFFFFFF;
    for (int i = 0; i < 400; ++i)
    {
        const float x = choose(size), z = choose(size), scale = 0.7F + choose(0.5F);
        if (!isFertile(x, z))
            continue;
        Field& tree = plants["m_TreeInstances"].Append();
        tree["position"] = {x / size, getHeight(x, z) / highest, z / size};
        tree["widthScale"] = scale;
        tree["heightScale"] = scale;
        tree["rotation"] = choose(6);
        tree["color"] = Color32("color", kWhite);
        tree["lightmapColor"] = Color32("lightmapColor", kWhite);
    }
}

/// Blades that grow narrower.
static StoredObject MakeBlades()
{
    constexpr int kSize = 32;
    std::string pixels;
    for (int y = 0; y < kSize; ++y)
        for (int x = 0; x < kSize; ++x)
        {
            const bool isBlade = std::abs(x % 8 - 4 + (x / 8 % 2 ? y : -y) / 12) * 8 < 22 - y * (3 + x / 8 % 2) / 4;
            pixels.append(3, '\xFF');
            pixels += isBlade ? '\xFF' : '\0';
        }
    return Texture2D(
        {.name = "blades", .width = kSize, .height = kSize, .pixels = std::move(pixels), .isReadable = true});
}

void AddGrass(Scene& scene, StoredObject& ground, int size, IsFertile isFertile)
{
    constexpr int kPatch = 32; // metres, with a value for each
    constexpr int32_t kAmounts = 1;
    Field& plants = ground["m_DetailDatabase"];
    Field& grass = plants["m_DetailPrototypes"].Append();
    grass["prototypeTexture"] = scene.sharedAssets.Add(MakeBlades());
    grass["minWidth"] = 0.5F;
    grass["maxWidth"] = 0.9F;
    grass["minHeight"] = 0.3F;
    grass["maxHeight"] = 0.7F;
    grass["healthyColor"] = {0.6F, 0.9F, 0.4F, 1};
    grass["dryColor"] = {0.75F, 0.85F, 0.4F, 1};
    plants["m_DetailScatterMode"] = kAmounts;
    plants["m_PatchCount"] = size / kPatch;
    for (int z = 0; z < size; z += kPatch)
        for (int x = 0; x < size; x += kPatch)
        {
            std::string amounts;
            for (int i = 0; i < kPatch * kPatch; ++i)
                amounts += isFertile(float(x + i % kPatch) + 0.5F, float(z + i / kPatch) + 0.5F) ? '\3' : '\0';
            Field& patch = plants["m_Patches"].Append();
            patch["layerIndices"] = Bytes("layerIndices", std::string(1, '\0'));
            patch["coverage"] = Bytes("coverage", amounts);
        }
}
