/*
 * Tells random stories about two terrains side by side and checks that only their final state
 * counts, not the way there. Each step of a story goes through Change, which alters the ground,
 * the cover or the terrain itself, or looks at a frame while further changes are made. At the end
 * Look records the pixels and the heights that rays hit, and this impression is compared with what
 * is seen after switching off and on, with a second camera, as clones and when built anew. A
 * scriptable pipeline is held against a normal frame as well. The three cones must exist before a
 * story starts, and delayed edits must be synchronized before the first impression is taken.
 */
#include "GameData/Mesh.h"
#include "GameData/Texture.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Terrain/Tests/TerrainScene.h"
#include "Modules/TerrainPhysics/TerrainCollider.h"
#include "Modules/TerrainPhysics/TerrainPhysicsModule.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Modules/TerrainPhysicsModuleInterface.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoryCast.h"
#include "Tests/Support/ToldStory.h"

#include <array>
#include <cmath>

// Two terrains beside each other are shaped, painted, planted and moved, while a camera and the physics look at them or
// don't. In the end they look and feel as if they had been made like that.

namespace
{
using Terrains = std::array<Terrain*, 2>;

// The first terrain is the left one and the second the right one. Both sides are set together, so
// neither terrain can name a neighbour that doesn't name it back.
void Connect(const Terrains& terrains, bool areNeighbours)
{
    terrains[0]->SetNeighbors({.right = areNeighbours ? terrains[1] : nullptr});
    terrains[1]->SetNeighbors({.left = areNeighbours ? terrains[0] : nullptr});
}

// Kept outside the fixture because the setters in the tables below capture nothing. The fixture's
// constructor fills both before a story can use them.
PPtr<Material> s_Materials[2];

/// A block of properties that makes the first layer red.
SharedObjectRef<ShaderPropertySheet> MakeRedBlock()
{
    auto block = Adopt(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
    block->SetVector(FastPropertyName("_DiffuseRemapScale0"), Vector4f(1, 0.2F, 0.2F, 1));
    return block;
}

// Each entry turns a small whole number into a setting. Values must stay from 0 to 3, as the
// material is s_Materials[value / 2]: 0 and 1 give the first one, 2 and 3 the second. Several
// entries jump at one end to reach an extreme: the pixel error goes 0, 3, 6, 50, the distance of
// the base map 0, 35, 70, 1000, and the distance of pictures of trees 500, 25, 50, 75.
constexpr StorySetting<Terrain> kTerrainSettings[] = {
    {"pixel error", [](Terrain& terrain, int value)
     { terrain.GetSettings().heightmapPixelError = value == 3 ? 50 : float(value * 3); }},
    {"distance of the base map", [](Terrain& terrain, int value)
     { terrain.GetSettings().splatMapDistance = value == 3 ? 1000 : float(value * 35); }},
    {"finest level", [](Terrain& terrain, int value) { terrain.GetSettings().heightmapMaximumLOD = value; }},
    {"distance of details",
     [](Terrain& terrain, int value) { terrain.GetSettings().detailObjectDistance = float(value + 1) * 20; }},
    {"density of details", [](Terrain& terrain, int value) { terrain.SetDetailObjectDensity(float(value) * 0.35F); }},
    {"distance of trees",
     [](Terrain& terrain, int value) { terrain.GetSettings().treeDistance = 50 + float(value) * 30; }},
    {"distance of pictures of trees", [](Terrain& terrain, int value)
     { terrain.GetSettings().treeBillboardDistance = value ? float(value) * 25 : 500; }},
    {"way on which trees become pictures",
     [](Terrain& terrain, int value) { terrain.GetSettings().treeCrossFadeLength = float(value) * 15; }},
    {"trees and details", [](Terrain& terrain, int value) { terrain.GetSettings().drawTreesAndFoliage = value > 0; }},
    {"ground", [](Terrain& terrain, int value) { terrain.GetSettings().drawHeightmap = value > 0; }},
    {"material", [](Terrain& terrain, int value) { terrain.SetMaterialTemplate(s_Materials[value / 2]); }},
    {"block", [](Terrain& terrain, int value)
     { terrain.SetSplatMaterialPropertyBlock(value > 1 ? MakeRedBlock().Get() : nullptr); }},
    {"lightmap", [](Terrain& terrain, int value) { terrain.SetLightmapIndex(kStaticLightmap, value - 1); }},
    {"place in its lightmap",
     [](Terrain& terrain, int value) {
         // The scale stays at a half, while the first offset goes 0, 0.25, 0.5, 0.75.
         terrain.SetLightmapScaleOffset(kStaticLightmap, {0.5F, 0.5F, 0.25F * float(value), 0.1F});
     }},
};

// The value 0 is where each story starts: the test sets every entry to it, because the layers
// outlive a story. The size is then 4 by 8, whatever tile size MakeLayer was given.
constexpr StorySetting<TerrainLayer> kLayerSettings[] = {
    {"size",
     [](TerrainLayer& layer, int value) {
         layer.m_TileSize = {float(value + 4), 8};
     }},
    {"place",
     [](TerrainLayer& layer, int value) {
         layer.m_TileOffset = {float(value), 0.5F * float(value)};
     }},
    {"darkest colour",
     [](TerrainLayer& layer, int value) {
         layer.m_DiffuseRemapMin = {0.2F * float(value), 0, 0, 0};
     }},
    {"brightest colour",
     [](TerrainLayer& layer, int value) {
         layer.m_DiffuseRemapMax = {1, 1 - 0.2F * float(value), 1, 1};
     }},
};

// Applied to a copy of a prototype, bush or grass, with values from 0 to 3; SetDetailPrototypes
// then hands the copies over. The width has equal bounds, so it doesn't vary from plant to plant,
// while for the height only the upper bound is moved.
constexpr StorySetting<DetailPrototype> kDetailSettings[] = {
    {"width", [](DetailPrototype& kind, int value) { kind.minWidth = kind.maxWidth = 1 + 0.5F * float(value); }},
    {"height", [](DetailPrototype& kind, int value) { kind.maxHeight = float(value + 1); }},
    {"seed", [](DetailPrototype& kind, int value) { kind.noiseSeed = value; }},
    {"spread", [](DetailPrototype& kind, int value) { kind.noiseSpread = 0.1F + float(value); }},
    {"density", [](DetailPrototype& kind, int value) { kind.density = 0.5F * float(value + 1); }},
    {"coverage", [](DetailPrototype& kind, int value) { kind.targetCoverage = 0.3F * float(value); }},
    {"scaling by density", [](DetailPrototype& kind, int value) { kind.useDensityScaling = value > 1; }},
    {"way from holes", [](DetailPrototype& kind, int value) { kind.holeTestRadius = float(value); }},
    {"colour", [](DetailPrototype& kind, int value) { kind.healthyColor.r = 0.3F * float(value); }},
    {"leaning", [](DetailPrototype& kind, int value) { kind.alignToGround = 0.3F * float(value); }},
    {"scattering", [](DetailPrototype& kind, int value) { kind.positionJitter = 0.3F * float(value); }},
};

struct TerrainStoriesTest : testing::Test, TerrainScene
{
    /// The terrain as it is to be seen, and to stand on.
    struct Impression
    {
        // The whole window, as ReadPixels returns it.
        std::vector<ColorRGBA32> pixels;
        // One for each ray of Look, 16 rows of 32 with x running fastest, and -1000 where a ray
        // hits nothing.
        std::vector<float> heights;
    };

    // Physics starts before the terrain's physics module, and the destructor stops them in the
    // opposite order.
    TerrainStoriesTest() : TerrainScene(160, 100)
    {
        StartPhysics();
        InitializeTerrainPhysicsModule();
        // The first terrain reaches from x 0 to 64 and the second from 64 to 128, so the camera
        // stands over their border, a little before them, and has both in view.
        Look({64, 45, -12}, {0.75F, 0, 0});
        for (const char* file : {"TreeSoftOcclusionRendertex", "BillboardTree"})
            AddEngineShader(file);
        soft = &AddEngineShader("TreeSoftOcclusion");
        const ColorRGBAf colors[] = {{0.3F, 0.7F, 0.2F, 1},
                                     {0.6F, 0.6F, 0.6F, 1},
                                     {0.9F, 0.8F, 0.5F, 1},
                                     {0.2F, 0.3F, 0.8F, 1},
                                     {0.9F, 0, 0, 1}};
        // Five layers, of which MakeData uses just the first; ChangeCover brings in the others.
        for (const ColorRGBAf& color : colors)
            layers.push_back(MakeLayer(color, 8));
        Store("turf", GameData::Texture2D(
                          {.name = "turf", .width = 1, .height = 1, .pixels = "\x4D\xB3\x33\xFF", .isReadable = true}));
        // The first layer gets a texture that lies in a file, so that a story can unload it.
        // MakeData also takes it for the grass.
        static_cast<TerrainLayer*>(layers[0])->m_DiffuseTexture = GetStoredAsset<Texture2D>("turf");
        s_Materials[0] = material;
        s_Materials[1] = Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
        // The settings must be in the context before the next line asks for them. The only
        // lightmap is a layer's texture, so 0 is the only index that has one.
        SetManagerPtrInContext(kLightmapSettings, MakeObject<LightmapSettings>());
        GetLightmapSettings().SetLightmaps({{.m_Lightmap = MakeLayer({1, 0.7F, 0.4F, 1}, 1)->m_DiffuseTexture}});
    }
    ~TerrainStoriesTest() override
    {
        // Objects go first, while the modules that their components belong to are still running.
        DestroyGameObjects();
        DestroyAllObjects();
        CleanupTerrainPhysicsModule();
        StopPhysics();
    }

    // Writes the asset to a file of its own, under the name by which GetStoredAsset finds it. The
    // name is remembered too, so that ChangeCover can pick it for unloading.
    void Store(const std::string& name, const GameData::StoredObject& asset)
    {
        GameData::SerializedFile file;
        file.Add(asset);
        folder.Write(name, file.Bytes());
        storedAssets.push_back(name);
    }
    /// A cone that is as solid as a box.
    GameObject& MakeCone(const Vector3f& size, Shader& shader);
    TerrainData& MakeData(float firstX);
    Terrain& Place(TerrainData& data, const Vector3f& position);

    void Change(ToldStory& story, Terrains& terrains);
    void ChangeGround(ToldStory& story, TerrainData& data, TerrainData& other);
    void ChangeCover(ToldStory& story, TerrainData& data);
    void ChangeTerrain(ToldStory& story, Terrains& terrains, int which);

    using TerrainScene::Look;
    // Renders a frame and probes the ground; its results can be compared as long as the window
    // keeps its size.
    Impression Look();
    /// Reads the pixels of the active target.
    std::vector<ColorRGBA32> ReadPixels() const;
    // Looks again and says what differs, or returns an empty text if nothing does. The way goes at
    // the front of the message.
    std::string Compare(const Impression& before, const char* way);
    std::string CompareCameras(const Impression& before);
    std::string ComparePipelines();
    Terrain& BuildAnew(const Terrain& old);

    // Lies in one piece, so the first few can be handed over as a pointer and a count.
    dynamic_array<PPtr<TerrainLayer>> layers;
    Shader* soft;
    // Copied in this order into the default shaders of the details in MakeData.
    PPtr<Shader> detailShaders[3] = {&AddEngineShader("TerrainGrassBillboard"), &AddEngineShader("TerrainDetail"),
                                     &AddEngineShader("TerrainGrass")};
    std::vector<std::string> storedAssets; // a file for each
    // The three cones are null until the test makes them, and MakeData and ChangeCover read them.
    GameObject* tree = nullptr;
    GameObject* bush = nullptr;
    GameObject* stone = nullptr; // which is instanced
};

GameObject& TerrainStoriesTest::MakeCone(const Vector3f& size, Shader& shader)
{
    // Four triangles around the tip, which is corner 0; corners 1 to 4 go round the foot. The
    // underside is left open. A size of 2, 6, 2 gives a foot from -2 to 2 and a tip at 6.
    GameData::MeshDescription mesh = {.subMeshes = {{0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1}}};
    for (const std::array<float, 3>& corner :
         {std::array<float, 3>{0, size.y, 0}, {size.x, 0, 0}, {0, 0, -size.z}, {-size.x, 0, 0}, {0, 0, size.z}})
        mesh.vertices.push_back({.position = corner, .normal = corner});
    // The number of files so far makes the name unique: the turf is stored first, so the cones are
    // called "cone 1", "cone 2" and "cone 3".
    const std::string name = "cone " + std::to_string(storedAssets.size());
    Store(name, GameData::Mesh(mesh));
    GameObject& cone =
        *CreateGameObjectWithComponents("cone", true, 0, {"Transform", "MeshFilter", "MeshRenderer", "BoxCollider"});
    // The cone is a pattern to copy and is itself not to be seen. At -1000 it lies beyond the
    // camera's far distance of 500 and beneath the rays of Look, which end at -200.
    cone.GetTransform()->SetPosition({0, -1000, 0});
    cone.GetComponent<MeshFilter>()->SetSharedMesh(GetStoredAsset<Mesh>(name.c_str()));
    cone.GetComponent<MeshRenderer>()->SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
    return cone;
}

// Makes the ground that a story starts with, with one layer, one kind of tree and two kinds of
// details, but nothing planted yet. The cones must have been made.
TerrainData& TerrainStoriesTest::MakeData(float firstX)
{
    TerrainData& data = MakeGround(65, {64, 20, 64},
                                   [firstX](float x, float z) {
                                       // Stays between 0.5 - 0.45 = 0.05 and 0.5 + 0.45 = 0.95, so
                                       // inside the 0 to 1 that heights may have. Adding firstX
                                       // lets the wave run on: sample 64 of the left ground and
                                       // sample 0 of the right one, with firstX 64, both take the
                                       // sine of 64 * 0.2.
                                       return 0.5F + 0.25F * std::sin((x + firstX) * 0.2F) + 0.2F * std::cos(z * 0.23F);
                                   });
    data.GetSplatDatabase().SetTerrainLayers({layers.data(), 1});
    data.GetSplatDatabase().SetAlphamapResolution(16);
    data.GetSplatDatabase().SetBaseMapResolution(32);
    dynamic_array<TreePrototype> trees;
    trees.push_back({.prefab = tree});
    data.GetTreeDatabase().SetPrototypes(trees);
    DetailDatabase& details = data.GetDetailDatabase();
    std::ranges::copy(detailShaders, details.m_DefaultShaders);
    dynamic_array<DetailPrototype> kinds;
    // Filled in completely before the second kind is added, since growing the array may move its
    // elements and leave this reference behind.
    DetailPrototype& kind = kinds.emplace_back();
    kind.prototype = bush;
    kind.usePrototypeMesh = 1;
    kind.renderMode = kDetailVertexLit;
    // Kind 0 is the bush and kind 1 the grass; ChangeCover counts on this order.
    kinds.emplace_back().prototypeTexture = PPtr<Texture2D>(static_cast<TerrainLayer*>(layers[0])->m_DiffuseTexture);
    details.SetDetailScatterMode(kDetailScatterInstanceCount);
    // Four patches along each side with four cells each, so 16 by 16 cells.
    details.SetDetailResolution(4, 4);
    details.SetDetailPrototypes(kinds);
    return data;
}

// Collider and terrain get the same data, so that what the rays hit belongs to what is seen.
// Whoever gives the terrain other data later must give them to the collider too, as ChangeTerrain
// does.
Terrain& TerrainStoriesTest::Place(TerrainData& data, const Vector3f& position)
{
    Terrain& terrain = AddTerrain(data, position);
    terrain.GetSettings().treeBillboardDistance = 500;
    GetTerrainPhysicsModuleInterface()->AddTerrainCollider(terrain.GetGameObject(), &data);
    return terrain;
}

// --- What changes ---

RectInt PickRect(ToldStory& story, int32_t size)
{
    // Each pick lies below its argument, so the rectangle has at least one cell and stays inside.
    // With size 65 and x 60, the width is at most min(5, 30) = 5 and the right edge at most 65.
    // The limit of 30 also makes it fit the brush of 32 texels in ChangeCover.
    const int32_t x = story.Pick(size), y = story.Pick(size);
    return {x, y, 1 + story.Pick(std::min(size - x, 30)), 1 + story.Pick(std::min(size - y, 30))};
}

// Makes one random edit of the heightmap. Numbers that share a branch make it likelier: heights
// and holes have two chances in eight each, the others one. Both data can be the same object, once
// one terrain has got the data of the other; the ground is then painted onto itself.
void TerrainStoriesTest::ChangeGround(ToldStory& story, TerrainData& data, TerrainData& other)
{
    Heightmap& ground = data.GetHeightmap();
    const int32_t size = ground.GetResolution();
    const auto pickSync = [&] { return Heightmap::SyncControl(story.Pick(3)); };
    switch (story.Pick(8))
    {
    case 0:
    case 1:
    {
        const RectInt rect = PickRect(story, size);
        // One of 0, 0.25, 0.5, 0.75 and 1.
        const float height = float(story.Pick(5)) / 4;
        const bool delays = story.Toss();
        story.Tell("heights of %d %d %d %d are %g%s", rect.x, rect.y, rect.width, rect.height, height,
                   delays ? ", later" : "");
        const std::vector<float> heights(size_t(rect.width) * size_t(rect.height), height);
        return ground.SetHeights(rect, heights.data(), delays);
    }
    case 2:
    case 3:
    {
        // Holes belong to the cells between the samples, and there is one cell less along each
        // side: 64 for 65 samples.
        const RectInt rect = PickRect(story, size - 1);
        const bool isSolid = story.Pick(3) == 0, delays = story.Toss();
        story.Tell("%d %d %d %d are %s%s", rect.x, rect.y, rect.width, rect.height, isSolid ? "solid" : "a hole",
                   delays ? ", later" : "");
        // Chars, because a vector of bool packs its bits and has no array of bool to point to.
        // They hold just 0 or 1, as they come from a bool.
        const std::vector<char> solid(size_t(rect.width) * size_t(rect.height), isSolid);
        return ground.SetHoles(rect, reinterpret_cast<const bool*>(solid.data()), delays);
    }
    case 4:
    {
        // Taken from the smaller of the two grounds, since the resolutions may differ and the
        // rectangle must fit in both. With 33 samples here and 129 there, a width of 10 leaves x
        // from 0 to 23, and 23 + 10 = 33 still fits.
        const RectInt rect = PickRect(story, std::min(size, other.GetHeightmap().GetResolution()));
        const int32_t x = story.Pick(size - rect.width + 1), y = story.Pick(size - rect.height + 1);
        const Heightmap::SyncControl sync = pickSync();
        story.Tell("%d %d %d %d of the other one's heights are painted at %d %d, sync %d", rect.x, rect.y, rect.width,
                   rect.height, x, y, sync);
        // The copy reads from the active target, so the other ground's texture is made active for
        // it. The window must be activated again afterwards, or later drawing and reading would go
        // to that texture.
        RenderTexture::SetActive(other.GetHeightmap().GetHeightmapTexture());
        ground.CopyActiveRenderTextureToHeightmap(rect, x, y, sync);
        return window.Activate();
    }
    case 5:
    {
        // As with the heights, but counted in cells, so the bounds are one lower. With 65 samples
        // and a width of 10, x is at most 54, and 54 + 10 = 64 is the last edge.
        const RectInt rect = PickRect(story, std::min(size, other.GetHeightmap().GetResolution()) - 1);
        const int32_t x = story.Pick(size - rect.width), y = story.Pick(size - rect.height);
        const bool delays = story.Toss();
        story.Tell("%d %d %d %d of the other one's holes are painted at %d %d%s", rect.x, rect.y, rect.width,
                   rect.height, x, y, delays ? ", later" : "");
        RenderTexture::SetActive(other.GetHeightmap().GetHolesTexture());
        ground.CopyActiveRenderTextureToHoles(rect, x, y, delays);
        return window.Activate();
    }
    case 6:
        if (story.Pick(3) == 0)
        {
            const int32_t resolution = story.Pick({33, 65, 129});
            story.Tell("resolution %d", resolution);
            // Read before the resolution changes and set again after it, so that this step leaves
            // the extent as it was.
            const Vector3f extent = ground.GetSize();
            ground.SetResolution(resolution);
            return ground.SetSize(extent); // where two grounds lie in one another, it is luck which is seen
        }
        else
        {
            const Vector3f extent = story.Pick({Vector3f(64, 20, 64), Vector3f(64, 40, 64), Vector3f(50, 10, 80)});
            story.Tell("size %g %g %g", extent.x, extent.y, extent.z);
            return ground.SetSize(extent);
        }
    default:
        // Stands for a caller who synchronizes in the middle, while the edits told as "later" may
        // still be waiting.
        if (story.Toss())
        {
            story.Tell("heights are synchronized");
            return ground.SyncHeightmap();
        }
        story.Tell("holes are synchronized");
        return ground.SyncHoles();
    }
}

// Makes one random change to layers, trees or details. Planting has two of the fourteen chances,
// so that trees are there for the steps that change or fell them.
void TerrainStoriesTest::ChangeCover(ToldStory& story, TerrainData& data)
{
    SplatDatabase& splats = data.GetSplatDatabase();
    TreeDatabase& trees = data.GetTreeDatabase();
    DetailDatabase& grass = data.GetDetailDatabase();
    // Sixteenths from 0 to 1 with both ends, so things can stand right on the edge, and two trees
    // can stand in one place.
    const auto pickPlace = [&] { return float(story.Pick(17)) / 16; };
    switch (story.Pick(14))
    {
    case 0:
    {
        const int count = story.Pick(int(layers.size())) + 1;
        story.Tell("%d layers", count);
        // Counted from the front, so the first layer is always among them.
        return splats.SetTerrainLayers({layers.data(), size_t(count)});
    }
    case 1:
    {
        const int resolution = story.Pick({16, 32});
        story.Tell("alphamaps have %d texels", resolution);
        return splats.SetAlphamapResolution(resolution);
    }
    case 2:
    {
        const RectInt rect = PickRect(story, splats.GetAlphamapResolution());
        // Picked from the layers in use now, not from all five, as the weights have room for no
        // others.
        const size_t count = splats.GetTerrainLayers().size(), layer = size_t(story.Pick(int(count)));
        story.Tell("%d %d %d %d have layer %zu", rect.x, rect.y, rect.width, rect.height, layer);
        std::vector<float> weights(count * size_t(rect.width) * size_t(rect.height));
        // The weights of one texel lie side by side. With 3 layers and layer 1, the entries 1, 4,
        // 7 and so on become 1 and the rest stay 0, so the weights of each texel add up to 1.
        for (size_t i = layer; i < weights.size(); i += count)
            weights[i] = 1;
        return splats.SetAlphamaps(rect, weights.data());
    }
    case 3:
    case 4:
        story.Tell("trees are planted");
        for (int i = 0; i < 8; ++i)
        {
            // From 1 to 2, the same for width and height, so the tree keeps its proportions.
            const float size = 1 + pickPlace();
            trees.AddTree({.position = {pickPlace(), 0, pickPlace()},
                           .widthScale = size,
                           .heightScale = size,
                           .color = {255, 255, 255, 255},
                           .lightmapColor = {255, 255, 255, 255}});
        }
        return;
    case 5:
        // Without any tree there is nothing to pick an index from, so the step turns into felling,
        // which does without one.
        if (story.Toss() && !trees.m_TreeInstances.empty())
        {
            const int index = story.Pick(int(trees.m_TreeInstances.size()));
            story.Tell("tree %d grows", index);
            // A copy is changed and handed back through SetTreeInstance, instead of writing into
            // the database's own array.
            TreeInstance grown = trees.m_TreeInstances[size_t(index)];
            grown.heightScale += 1;
            trees.SetTreeInstance(index, grown);
            return;
        }
        story.Tell("trees are felled");
        trees.RemoveTrees({pickPlace(), pickPlace()}, 0.4F, -1);
        return;
    case 6:
    {
        const RectInt rect = PickRect(story, grass.GetResolution());
        // The amounts are 0, 1 or 2 when plants are counted, and 0, 100 or 200 when coverage is
        // given. With 0, the rectangle is cleared.
        const int32_t amount = story.Pick(3) * (grass.m_DetailScatterMode == kDetailScatterCoverage ? 100 : 1);
        const int32_t kind = story.Pick(2);
        story.Tell("%d %d %d %d have %d %s", rect.x, rect.y, rect.width, rect.height, amount,
                   kind ? "grass" : "bushes");
        const std::vector<int32_t> amounts(size_t(rect.width) * size_t(rect.height), amount);
        return grass.SetLayers(rect, kind, amounts.data());
    }
    case 7:
    {
        const RectInt rect = PickRect(story, splats.GetAlphamapResolution());
        Texture2D* const map = splats.GetAlphamapTexture(0);
        story.Tell("the first layer is painted on the texture at %d %d %d %d", rect.x, rect.y, rect.width, rect.height);
        // Paints on the graphics device as a brush tool would, past SetAlphamaps: the brush is
        // cleared to full red, the channel of the first layer, and a piece of it is copied into
        // the alphamap.
        RenderTexture& brush = *CreateEngineObject<RenderTexture>();
        brush.SetWidth(32);
        brush.SetHeight(32);
        brush.SetColorFormat(kFormatRGBA8_UNorm);
        RenderTexture::SetActive(&brush);
        GetGfxDevice()->Clear(kGfxClearColor, {1, 0, 0, 0}, 1, 0);
        Graphics::CopyTextureRegion({&brush}, {0, 0, rect.width, rect.height}, {map}, rect.x, rect.y);
        // The brush is still the active target, so the window takes its place before the brush is
        // destroyed.
        window.Activate();
        DestroyObjectHighLevel(&brush);
        // The copy went straight to the texture, so the database has to be told which part
        // changed. The test synchronizes the alphamaps at the end of the story.
        return splats.MarkAlphamapDirtyRegion(0, rect);
    }
    case 8:
    {
        const StorySetting<TerrainLayer>& setting = story.Pick(kLayerSettings);
        const int value = story.Pick(4);
        story.Tell("%s of the first layer becomes %d", setting.name, value);
        return setting.set(*layers[0], value);
    }
    case 9:
    {
        // A copy, as SetPrototypes is what makes the database take up the change. Trees planted
        // earlier thereby turn into the other kind as well.
        dynamic_array<TreePrototype> kinds = trees.m_TreePrototypes;
        kinds[0].prefab = story.Toss() ? tree : bush;
        story.Tell(kinds[0].prefab == PPtr<GameObject>(tree) ? "trees are trees" : "trees are bushes");
        return trees.SetPrototypes(kinds);
    }
    case 10:
    {
        dynamic_array<DetailPrototype> kinds = grass.m_DetailPrototypes;
        // Instancing and prototype change together: the stone has a shader of its own for it,
        // while the bush has the soft one.
        kinds[0].useInstancing = story.Toss();
        kinds[0].prototype = kinds[0].useInstancing ? stone : bush;
        kinds[1].renderMode = story.Toss() ? kDetailGrassBillboard : kDetailGrass;
        const int which = story.Pick(2), value = story.Pick(4);
        const StorySetting<DetailPrototype>& setting = story.Pick(kDetailSettings);
        // Applied to bush or grass alike, even where a setting may mean little to that kind.
        setting.set(kinds[size_t(which)], value);
        story.Tell("%s of %s becomes %d, bushes are %s, grass is of kind %d", setting.name, which ? "grass" : "bushes",
                   value, kinds[0].useInstancing ? "stones" : "bushes", kinds[1].renderMode);
        return grass.SetDetailPrototypes(kinds);
    }
    case 11:
    {
        const DetailScatterMode mode = story.Pick({kDetailScatterCoverage, kDetailScatterInstanceCount});
        story.Tell("bushes are scattered by %s", mode == kDetailScatterCoverage ? "coverage" : "count");
        return grass.SetDetailScatterMode(mode);
    }
    case 12:
    {
        // The turf or the mesh of one of the cones. Their files stay, so what was unloaded can be
        // read again.
        const std::string& asset = storedAssets[size_t(story.Pick(int(storedAssets.size())))];
        story.Tell("%s is unloaded", asset.c_str());
        return UnloadAsset(GetStoredAsset(asset.c_str()));
    }
    default:
    {
        const int samples = story.Pick({4, 8});
        story.Tell("bushes have patches of %d", samples);
        // The number of patches stays at 4, so a side has 16 or 32 cells.
        return grass.SetDetailResolution(4, samples);
    }
    }
}

// Changes the terrain component or its object instead of its data. Six numbers have a branch of
// their own, and the other seven of the thirteen pick from kTerrainSettings.
void TerrainStoriesTest::ChangeTerrain(ToldStory& story, Terrains& terrains, int which)
{
    Terrain& terrain = *terrains[size_t(which)];
    Terrain& other = *terrains[size_t(1 - which)];
    switch (story.Pick(13))
    {
    case 0:
    {
        // The left terrain goes only to the left and the right one only to the right, by 0 or 1,
        // so that moving doesn't push them into one another. Up and down it is -2 to 2, and along
        // z -1 to 1.
        const Vector3f away(float(which ? story.Pick(2) : -story.Pick(2)), float(story.Pick(5) - 2),
                            float(story.Pick(3) - 1));
        story.Tell("moves by %g %g %g", away.x, away.y, away.z);
        Transform& transform = terrain.GetTransform();
        return transform.SetPosition(transform.GetPosition() + away);
    }
    case 1:
    {
        // Two times out of three they become neighbours, whether or not they were.
        const bool meet = story.Pick(3) != 0;
        story.Tell(meet ? "they are neighbours" : "they are no neighbours");
        return Connect(terrains, meet);
    }
    case 2:
    {
        const bool isInstanced = story.Toss();
        story.Tell(isInstanced ? "instanced" : "not instanced");
        return terrain.SetDrawInstanced(isInstanced);
    }
    case 3:
    {
        // Turns round what is there now, so a second such step undoes the first. The same goes for
        // being active.
        const bool isEnabled = !terrain.GetEnabled();
        story.Tell(isEnabled ? "on" : "off");
        return terrain.SetEnabled(isEnabled);
    }
    case 4:
    {
        const bool isActive = !terrain.GetGameObject().IsSelfActive();
        story.Tell(isActive ? "active" : "inactive");
        return terrain.GetGameObject().SetActive(isActive);
    }
    case 5:
    {
        const bool isCopy = story.Toss();
        story.Tell(isCopy ? "gets a copy of the other one's data" : "gets the data of the other one");
        // Without a copy, both terrains share one object from now on, and every later change of
        // the ground or the cover shows on both.
        auto* data = other.GetTerrainData();
        if (isCopy)
            data = CloneObject(*data);
        terrain.SetTerrainData(data);
        // The collider keeps its own reference, so it needs the new data too, or the rays would
        // hit the old ground.
        return terrain.GetGameObject().GetComponent<TerrainCollider>()->SetTerrainData(data);
    }
    default:
        return ChangeOneOf(kTerrainSettings, terrain, story);
    }
}

// Does one step of a story on one of the terrains. Of eight chances two go to the ground, two to
// the cover, one to the terrain and three to a frame.
void TerrainStoriesTest::Change(ToldStory& story, Terrains& terrains)
{
    const int which = story.Pick(2);
    story.Tell("%s:", which ? "right" : "left");
    // Asked for anew in each step, since an earlier one may have given the terrain other data.
    TerrainData& data = *terrains[size_t(which)]->GetTerrainData();
    switch (story.Pick(8))
    {
    case 0:
    case 1:
        return ChangeGround(story, data, *terrains[size_t(1 - which)]->GetTerrainData());
    case 2:
    case 3:
        return ChangeCover(story, data);
    case 4:
        return ChangeTerrain(story, terrains, which);
    default:
        // The frame is handed this same function as its way to change things, so a look can hold
        // changes, and those can hold another look.
        SeeFrame(
            story, [this] { Look(); }, [&] { Change(story, terrains); });
    }
}

// --- How it is in the end ---

std::vector<ColorRGBA32> TerrainStoriesTest::ReadPixels() const
{
    // A passing texture as large as the window, so the active target must be at least that large.
    // It is deleted before returning, as Look may run many times in a story.
    Texture2D& picture = *Texture2D::Create();
    picture.InitTextureFromGraphicsFormat(window.width, window.height, kFormatRGBA8_UNorm);
    picture.ReadPixels(0, 0, 0, window.width, window.height, 0, 0, false, false);
    std::vector<ColorRGBA32> pixels(size_t(window.width) * size_t(window.height));
    picture.GetPixels32(0, pixels.data(), pixels.size());
    DeleteObjectInternal(&picture);
    return pixels;
}

TerrainStoriesTest::Impression TerrainStoriesTest::Look()
{
    Impression impression;
    RenderFrame();
    // Cameras and effects may leave another target active, and ReadPixels reads whichever is
    // active.
    window.Activate();
    impression.pixels = ReadPixels();

    // Steps may have moved terrains since physics last saw them, so the colliders must follow
    // before a ray is cast.
    SyncTransforms();
    for (int z = 0; z < 16; ++z)
        for (int x = 0; x < 32; ++x)
        {
            RaycastHit hit;
            // Rays stand 4 units apart, from x 0.3 to 124.3 and z 0.4 to 60.4, so they cover both
            // terrains at their first places. The odd fractions keep them off the lines between
            // samples, where two triangles meet. They go from 200 down to -200.
            const Ray down({float(x) * 4 + 0.3F, 200, float(z) * 4 + 0.4F}, {0, -1, 0});
            const bool isThere = SceneQuery::Raycast(GetDefaultPhysicsScene(), down, 400, {}, hit);
            // No hit can lie at -1000, as the rays end far above it. A ground that is gone
            // therefore differs clearly from one that is there.
            impression.heights.push_back(isThere ? hit.point.y : -1000);
        }
    return impression;
}

std::string TerrainStoriesTest::Compare(const Impression& before, const char* way)
{
    const Impression now = Look();
    int pixels = 0;
    // Pixels must be equal to the bit, while heights below may differ by a thousandth. The pixels
    // come first, so a fault in both is told as one of pixels.
    for (size_t i = 0; i < now.pixels.size(); ++i)
        pixels += now.pixels[i] != before.pixels[i];
    if (pixels > 0)
        return core::Format("%s: %d pixels differ", way, pixels).c_str();
    for (size_t i = 0; i < now.heights.size(); ++i)
        if (std::fabs(now.heights[i] - before.heights[i]) > 1e-3F)
            return core::Format("%s: at %g %g there was something solid at %g, now it is at %g", way,
                                float(i % 32) * 4 + 0.3F, float(i / 32) * 4 + 0.4F, before.heights[i], now.heights[i])
                .c_str();
    return "";
}

/// Each sees the same as if it were alone.
std::string TerrainStoriesTest::CompareCameras(const Impression& before)
{
    // The size of the window, which ReadPixels counts on.
    RenderTexture& picture = *CreateEngineObject<RenderTexture>();
    picture.SetWidth(window.width);
    picture.SetHeight(window.height);
    picture.SetColorFormat(kFormatRGBA8_UNorm);
    picture.SetDepthStencilFormat(kFormatD24_UNorm_S8_UInt);
    // Cloned from the scene's camera, so it differs just in place, target and depth.
    auto& other = *CloneObject(camera.GetGameObject())->GetComponent<Camera>();
    other.GetTransform().SetPositionAndRotation({20, 35, 10}, EulerToQuaternion({0.5F, 0.9F, 0}));
    other.SetTargetTexture(&picture);
    const auto readOther = [&]
    {
        // Leaves the window active again, so that reading the picture doesn't disturb the frame
        // that follows.
        RenderTexture::SetActive(&picture);
        std::vector<ColorRGBA32> pixels = ReadPixels();
        window.Activate();
        return pixels;
    };
    // With the first camera off, the frame shows what the second one sees by itself. This is what
    // it is held against below.
    camera.SetEnabled(false);
    RenderFrame();
    const std::vector<ColorRGBA32> alone = readOther();
    camera.SetEnabled(true);
    std::string fault;
    // The depth puts the cameras in order, so the second one is drawn once before the first and
    // once after it.
    for (const float depth : {-2.0F, 2.0F})
    {
        other.SetDepth(depth);
        if (fault.empty())
            fault = Compare(before, depth < 0 ? "after another camera" : "before another camera");
        // Compare has just rendered a frame with both cameras, and this reads what the second one
        // drew in it.
        if (fault.empty() && readOther() != alone)
            fault = "another camera sees something else alone";
    }
    // The camera goes before the picture that it draws into.
    DestroyObjectHighLevel(&other.GetGameObject());
    DestroyObjectHighLevel(&picture);
    return fault;
}

/// Render pipelines of the game's own see the same.
std::string TerrainStoriesTest::ComparePipelines()
{
    // The engine's ordinary frame is the measure. Then the same view is drawn by hand through a
    // ScriptableRenderContext, once without instancing and once with it.
    RenderFrame();
    const Picture picture = window.GetPicture();
    for (const uint32_t flags : {0U, uint32_t(RendererDrawingSettings::kInstancing)})
    {
        SCOPED_TRACE(flags);
        dynamic_array<Camera*> cameras;
        ScriptableRenderContext context(cameras);
        ScriptableCullingParameters parameters;
        EXPECT_TRUE(GetScriptableCullingParameters(camera, parameters));
        // The draw call further down takes its objects from these results, so culling must come
        // first.
        const ScriptableCullResults* const seen = context.Cull(parameters);
        context.SetupCameraProperties(camera);
        const SharedObjectRef<RenderingCommandBuffer> buffer(
            NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
        // The SharedObjectRef holds a reference of its own. This gives up the one the buffer was
        // made with, so that it goes away with the SharedObjectRef.
        buffer->Release();
        buffer->AddClearRenderTarget(kGfxClearAll, camera.GetClearColor(), 1, 0);
        // The third axis is the way the light shines, so its opposite leads to the sun. The 0 in
        // the fourth place marks a direction instead of a position. This pipeline has to set the
        // light for the shaders itself.
        const Vector3f toSun = -sun.GetData().localToWorld.GetAxis(2);
        buffer->AddSetGlobalVector(FastPropertyName("_WorldSpaceLightPos0"), Vector4f(toSun, 0));
        buffer->AddSetGlobalVector(FastPropertyName("_LightColor0"), sun.GetData().shaderColor);
        context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);
        RendererDrawingSettings drawing = {
            .perObjectData = kPerObjectLightProbe | kPerObjectLightmaps, .flags = flags, .mainLightIndex = -1};
        // Slots that stay at -1 name no pass; three are filled in next.
        std::ranges::fill(drawing.passNames, -1);
        drawing.passNames[0] = kShaderTagForwardBase;
        drawing.passNames[1] = kShaderTagVertex;
        drawing.passNames[2] = kShaderTagSRPDefaultUnlit;
        drawing.sorting.worldToCamera = camera.GetWorldToCameraMatrix();
        drawing.sorting.cameraPosition = camera.GetPosition();
        drawing.sorting.criteria = kSortByRenderQueue | kSortQuantizedFrontToBack;
        context.DrawRenderers({seen, drawing, {0, 5000, ~0U, ~0U, 0, -32768, 32767}});
        // The context gathers its work until it is submitted, so the picture must be taken after
        // this.
        context.Submit();
        const Picture drawn = window.GetPicture();
        // Out of 160 * 100 = 16000 pixels, so less than half a percent may differ.
        constexpr size_t kAtEdges = 60; // of steep cliffs
        if (picture.CountDifferences(drawn) > kAtEdges)
            return "a pipeline shows " + std::to_string(picture.CountDifferences(drawn)) +
                   " other pixels, with flags " + std::to_string(flags);
    }
    return "";
}

/// Makes the same terrain data anew, from all that one can ask the old ones for.
TerrainData& BuildDataAnew(const TerrainData& old)
{
    // Read from the samples in memory, so the old data must be synchronized first, as the test
    // does before its first impression.
    const Heightmap& before = old.GetHeightmap();
    const int32_t size = before.GetResolution(), cells = size - 1;
    TerrainData& data = TerrainScene::MakeGround(
        size, before.GetSize(),
        [&](float x, float z)
        { return float(before.GetSamples()[size_t(z) * size_t(size) + size_t(x)]) / Heightmap::kMaxHeight; });
    // An array of bool, since a vector of bool has none to hand over. SetHoles wants true for
    // solid ground, the opposite of IsHole. With 64 cells to a side, number 130 is the cell at 2,
    // 2.
    const auto solid = std::make_unique<bool[]>(size_t(cells) * size_t(cells));
    for (int32_t i = 0; i < cells * cells; ++i)
        solid[size_t(i)] = !before.IsHole(i % cells, i / cells);
    data.GetHeightmap().SetHoles({0, 0, cells, cells}, solid.get(), false);

    // The old data are only read; the cast is there to reach the database through a const
    // reference.
    auto& splats = const_cast<TerrainData&>(old).GetSplatDatabase();
    const int32_t texels = splats.GetAlphamapResolution();
    std::vector<float> weights(splats.GetTerrainLayers().size() * size_t(texels) * size_t(texels));
    splats.GetAlphamaps({0, 0, texels, texels}, weights.data());
    // Layers and resolution come before the weights, because the array has one weight for each
    // layer in each texel and is read by those counts.
    data.GetSplatDatabase().SetTerrainLayers({splats.GetTerrainLayers().data(), splats.GetTerrainLayers().size()});
    data.GetSplatDatabase().SetAlphamapResolution(texels);
    data.GetSplatDatabase().SetBaseMapResolution(splats.GetBaseMapResolution());
    data.GetSplatDatabase().SetAlphamaps({0, 0, texels, texels}, weights.data());

    const TreeDatabase& trees = old.GetTreeDatabase();
    // The kinds come before the trees, which refer to them by index.
    data.GetTreeDatabase().SetPrototypes(trees.m_TreePrototypes);
    data.GetTreeDatabase().SetTreeInstances(trees.m_TreeInstances, false);

    const DetailDatabase& grass = old.GetDetailDatabase();
    DetailDatabase& details = data.GetDetailDatabase();
    std::ranges::copy(grass.m_DefaultShaders, details.m_DefaultShaders);
    // Mode, resolution and kinds are in place before the amounts, which depend on all three.
    details.SetDetailScatterMode(grass.m_DetailScatterMode);
    details.SetDetailResolution(grass.m_PatchCount, grass.m_PatchSamples);
    details.SetDetailPrototypes(grass.m_DetailPrototypes);
    const int32_t side = grass.m_PatchSamples;
    std::vector<int32_t> amounts(size_t(side) * size_t(side));
    for (int32_t i = 0; i < grass.m_PatchCount * grass.m_PatchCount; ++i)
    {
        // Patches are numbered in rows. With 4 patches to a side of 8 cells each, number 5 begins
        // at cell 8, 8.
        const RectInt patch(i % grass.m_PatchCount * side, i / grass.m_PatchCount * side, side, side);
        for (const uint8_t kind : grass.m_Patches[size_t(i)].layerIndices) // who came later stands beside the others
        {
            grass.GetLayer(patch, kind, amounts.data());
            details.SetLayers(patch, kind, amounts.data());
        }
    }
    return data;
}

Terrain& TerrainStoriesTest::BuildAnew(const Terrain& old)
{
    // Neighbours and whether the object is active aren't carried over here; the test sees to both
    // for clones and new terrains alike.
    Terrain& terrain = Place(BuildDataAnew(*old.GetTerrainData()), old.GetPosition());
    // Must follow Place, which sets a distance for pictures of trees that the old settings have to
    // replace.
    terrain.GetSettings() = old.GetSettings();
    terrain.SetEnabled(old.GetEnabled());
    terrain.SetMaterialTemplate(old.GetMaterialTemplate());
    terrain.SetSplatMaterialPropertyBlock(old.GetSplatMaterialPropertyBlock());
    terrain.SetLightmapIndex(kStaticLightmap, old.GetLightmapIndex(kStaticLightmap));
    terrain.SetLightmapScaleOffset(kStaticLightmap, old.GetLightmapScaleOffset(kStaticLightmap));
    return terrain;
}

/// With its block, which isn't stored.
Terrain& Clone(const Terrain& old)
{
    // The whole object is cloned, so the collider comes along with the terrain.
    Terrain& clone = *CloneObject(old.GetGameObject())->GetComponent<Terrain>();
    clone.SetSplatMaterialPropertyBlock(old.GetSplatMaterialPropertyBlock());
    return clone;
}

// Tells 20 stories of 12 steps. Each story returns the first fault it finds, or an empty text, and
// cleans up either way, so the next one starts from fresh terrains.
TEST_F(TerrainStoriesTest, ChangesMakeNoDifferenceInTheEnd)
{
    // Made once for all stories, before the first MakeData needs them. The soft shader serves the
    // tree and the bush, and the stone gets one for instancing.
    tree = &MakeCone({2, 6, 2}, *soft);
    bush = &MakeCone({0.7F, 1, 0.7F}, *soft);
    stone = &MakeCone({1, 0.7F, 1}, AddShaderFile("Modules/Terrain/Tests/Cone.shader"));
    TellStories({.count = 20, .length = 12},
                [&](ToldStory& story) -> std::string
                {
                    // Layers are shared by all stories, so whatever the last one did to the first
                    // layer is put back here.
                    for (const StorySetting<TerrainLayer>& setting : kLayerSettings)
                        setting.set(*layers[0], 0);
                    Terrains terrains;
                    // The second ground begins at x 64, both in the world and in the wave, so the
                    // heights meet at the border. They aren't connected as neighbours until a step
                    // does it.
                    for (int i = 0; i < 2; ++i)
                        terrains[size_t(i)] = &Place(MakeData(64 * float(i)), {64 * float(i), 0, 0});
                    while (story.NextStep())
                        Change(story, terrains);
                    // Edits may still be delayed, or painted only on the graphics device. They
                    // must be complete before the impression is taken and before BuildDataAnew
                    // reads the data.
                    for (const Terrain* terrain : terrains)
                    {
                        terrain->GetTerrainData()->GetHeightmap().SyncHeightmap();
                        terrain->GetTerrainData()->GetHeightmap().SyncHoles();
                        terrain->GetTerrainData()->GetSplatDatabase().SyncAlphamaps();
                    }

                    const Impression impression = Look();
                    // Noted before anything is switched off, so that a terrain which the story
                    // left inactive isn't woken by activate(true).
                    const bool wereActive[] = {terrains[0]->GetGameObject().IsSelfActive(),
                                               terrains[1]->GetGameObject().IsSelfActive()};
                    const auto activate = [&](bool isBack)
                    {
                        for (size_t i = 0; i < 2; ++i)
                            terrains[i]->GetGameObject().SetActive(isBack && wereActive[i]);
                    };
                    activate(false);
                    activate(true);
                    std::string fault = Compare(impression, "off and on");
                    // Later checks run only while there is no fault, so the first one is reported
                    // and not covered by another.
                    if (fault.empty())
                        fault = CompareCameras(impression);
                    if (fault.empty())
                        fault = ComparePipelines();

                    // The second round builds from the clones of the first, as terrains then holds
                    // those. What is built anew thus has a clone behind it.
                    for (const bool areClones : {true, false})
                    {
                        // The old ones are switched off first, or they would stand in the same
                        // place as the new ones and be seen and hit in their stead.
                        activate(false);
                        const Terrains old = terrains;
                        for (size_t i = 0; i < 2; ++i)
                            terrains[i] = areClones ? &Clone(*old[i]) : &BuildAnew(*old[i]);
                        // Neighbours are set once both new terrains exist, as each has to name the
                        // other new one and not an old one.
                        Connect(terrains, old[0]->GetNeighbors().right);
                        // Also switches off again what BuildAnew made active although its model
                        // wasn't.
                        activate(true);
                        if (fault.empty())
                            fault = Compare(impression, areClones ? "as clones" : "built anew");
                        // Just the objects go; their terrain data stay until the end of the story.
                        for (Terrain* terrain : old)
                            DestroyObjectHighLevel(&terrain->GetGameObject());
                    }
                    for (Terrain* terrain : terrains)
                        DestroyObjectHighLevel(&terrain->GetGameObject());
                    // Steps and rebuilding leave several terrain data behind, some shared and some
                    // held by no terrain. All loaded ones are listed first and destroyed
                    // afterwards, so the search isn't disturbed by the destruction.
                    dynamic_array<int32_t> data;
                    Object::FindAllDerivedObjectIDs(TerrainData::GetClassType(), data, false);
                    for (const int32_t id : data)
                        DestroyObjectHighLevel(Object::FindLoaded(id));
                    log.TakeText();
                    return fault;
                });
}
} // namespace
