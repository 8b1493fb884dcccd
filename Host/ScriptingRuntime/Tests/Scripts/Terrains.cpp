#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Terrain.h"

using namespace QuarnEngine;

namespace
{
/// Checks the collider of the scene's one terrain, which has a hole at its corner.
void CheckTerrainCollider()
{
    auto* ground = GameObject::Find("Ground")->GetComponent<TerrainCollider>();
    TerrainData* data = ground->GetTerrainData();
    Expect(data && data->GetName() == "Hills");

    const Ray overHole = {{0.5F, 20, 0.5F}, {0, -1, 0}};
    RaycastHit hit;
    Expect(!ground->Raycast(overHole, &hit));
    Expect(ground->Raycast(overHole, &hit, 100, true) && hit.distance > 1);
    Expect(!ground->Raycast(overHole, &hit, 1, true));

    ground->SetTerrainData(nullptr);
    Expect(!ground->GetTerrainData() && !ground->Raycast({{5, 20, 5}, {0, -1, 0}}, &hit));
    ground->SetTerrainData(data);
    Expect(ground->Raycast({{5, 20, 5}, {0, -1, 0}}, &hit));
}

/// Expects two terrains, "West" with data and "East" without.
void CheckTerrains()
{
    auto* west = GameObject::Find("West")->GetComponent<Terrain>();
    auto* east = GameObject::Find("East")->GetComponent<Terrain>();
    Expect(Terrain::GetActiveTerrain() == west && Terrain::GetActiveTerrains()->Length() == 2);
    auto* list = New<List<Terrain*>>();
    for (int i = 0; i < 3; ++i)
        list->Add(east);
    Terrain::GetActiveTerrains(list);
    Expect(list->Count() == 2 && (*list)[0] == west && (*list)[1] == east);
    ExpectThrows<System::ArgumentNullException>([] { Terrain::GetActiveTerrains(nullptr); });

    for (const auto& [set, got] : {std::pair(7, 7), {-1, -1}, {70000, -1}, {65534, 65534}})
    {
        west->SetLightmapIndex(set);
        west->SetRealtimeLightmapIndex(3);
        Expect(west->GetLightmapIndex() == got && west->GetRealtimeLightmapIndex() == 3);
    }
    west->SetLightmapScaleOffset({1, 2, 3, 4});
    Expect(west->GetLightmapScaleOffset().w == 4 && west->GetRealtimeLightmapScaleOffset().w == 0);
    for (const auto& [set, got] : {std::pair(0.25F, 0.25F), {2, 1}, {-1, 0}})
    {
        west->SetDetailObjectDensity(set);
        Expect(west->GetDetailObjectDensity() == got);
    }
    west->SetTreeLODBiasMultiplier(0);
    Expect(west->GetTreeLODBiasMultiplier() == 0.001F);
    west->SetFreeUnusedRenderingResources(false);
    Expect(west->GetKeepUnusedRenderingResources());
    west->SetKeepUnusedCameraRenderingResources(5, true);
    Expect(west->GetKeepUnusedCameraRenderingResources(5) && !west->GetKeepUnusedCameraRenderingResources(6));

    east->SetDrawInstanced(true); // without data
    Expect(!east->GetDrawInstanced());
    west->SetDrawInstanced(true);
    Expect(east->GetDrawInstanced());

    Expect(east->GetPatchBoundsMultiplier() == Vector3{1, 1, 1} && east->SampleHeight({0, 0, 0}) == 0);
    west->SetPatchBoundsMultiplier({1, 2, 3});
    Expect(west->GetPatchBoundsMultiplier() == Vector3{1, 2, 3});
    const Vector3 place = west->GetPosition();
    Expect(west->SampleHeight({place.x + 16, 100, place.z}) == 5);
    east->SetTerrainData(west->GetTerrainData());
    Expect(east->GetTerrainData() == west->GetTerrainData());

    Terrain* north = Terrain::CreateTerrainGameObject(nullptr)->GetComponent<Terrain>();
    Expect(north->AllowsAutoConnect() && !north->GetTerrainData());
    west->SetNeighbors(nullptr, north, east, nullptr);
    Expect(west->GetRightNeighbor() == east && west->GetTopNeighbor() == north && !west->GetLeftNeighbor());
    Object::DestroyImmediate(north->GetGameObject());
    Expect(!west->GetTopNeighbor());

    auto* properties = New<MaterialPropertyBlock>();
    properties->SetFloat(Shader::PropertyToID("_Wetness"), 0.5F);
    west->SetSplatMaterialPropertyBlock(properties);
    properties->Clear();
    west->GetSplatMaterialPropertyBlock(properties);
    Expect(properties->GetFloat(Shader::PropertyToID("_Wetness")) == 0.5F);
    Expect(Terrain::GetNormalmapFormat() == 75 && Terrain::GetCompressedHolesFormat() == 101);

    auto* layer = New<TerrainLayer>();
    layer->SetTileSize({3, 4});
    layer->SetSpecular({0.1F, 0.2F, 0.3F, 1});
    Expect(layer->GetTileSize().y == 4 && layer->GetSpecular().b == 0.3F);
    Expect(layer->GetDiffuseRemapMax().w == 1 && !layer->GetDiffuseTexture());
}

struct Gardener : MonoBehaviour
{
    void OnTerrainChanged(int32_t) { hasNoticed = true; }

    bool hasNoticed = false;
};

/// The scene's only terrain, 32 m wide and 10 m high, is a slope towards x.
void CheckTerrainData()
{
    using Heights = TerrainData::Grid<float>;
    TerrainData* const slope = Terrain::GetActiveTerrain()->GetTerrainData();
    Expect(slope->GetSize() == Vector3{32, 10, 32} && slope->GetHeightmapResolution() == 33);
    Expect(slope->GetUsers()->Length() == 1 && slope->GetBounds().extents.x == 16);
    Heights* beyond = slope->GetHeights(31, 32, 3, 1);
    Expect(beyond->At(0, 1) == 1 && beyond->At(0, 2) == 1 && beyond->GetLength(1) == 3);
    Heights* half = Heights::New(33, 33);
    std::fill(half->begin(), half->end(), 0.5F);
    std::string heard;
    TerrainCallbacks::heightmapChanged = [&](Terrain* terrain, const RectInt& samples, bool isSynched)
    { heard = terrain->GetName() + " " + std::to_string(samples.width) + (isSynched ? " synched" : ""); };
    auto* gardener = Terrain::GetActiveTerrain()->GetGameObject()->AddComponent<Gardener>();
    slope->SetHeights(0, 0, half);
    Expect(gardener->hasNoticed);
    TerrainCallbacks::heightmapChanged = nullptr;
    Expect(heard == Terrain::GetActiveTerrain()->GetName() + " 33 synched");
    Expect(std::abs(Terrain::GetActiveTerrain()->SampleHeight({8, 0, 8}) - 5) < 0.001F);
    ExpectThrows<System::ArgumentException>([=] { slope->SetHeights(1, 0, half); });
    ExpectThrows<System::ArgumentException>([=] { slope->GetHeights(0, 0, -1, 5); });
    Expect(slope->GetPatchMinMaxHeights()->Length() == 5 && slope->GetMaximumHeightError()->Length() == 5);

    TerrainCallbacks::textureChanged = [&](Terrain*, const std::string& texture, const RectInt& texels, bool isSynched)
    { heard = texture + std::to_string(texels.x) + (isSynched ? " synched" : ""); };
    slope->SetHolesDelayLOD(20, 20, TerrainData::Grid<bool>::New(2, 2));
    Expect(heard == "holes20");
    slope->SyncHoles();
    TerrainCallbacks::textureChanged = nullptr;
    Expect(heard == "holes16 synched"); // the whole patch

    // Trees fall into holes, but those of a delayed change later.
    auto* oak = New<TreePrototype>();
    oak->prefab = New<GameObject>("Oak");
    slope->SetTreePrototypes(Array<TreePrototype*>::New({oak}));
    ExpectThrows<System::NullReferenceException>(
        [=] {
            slope->SetTreePrototypes(Array<TreePrototype*>::New({oak, nullptr}));
        });
    Expect((*slope->GetTreePrototypes())[0]->prefab == oak->prefab);
    TreeInstance tree;
    tree.position = {4.5F / 32, 0, 4.5F / 32};
    slope->SetTreeInstances(Array<TreeInstance>::New({tree}), true);
    Expect(std::abs(slope->GetTreeInstance(0).position.y - 0.5F) < 0.001F);
    tree = slope->GetTreeInstance(0);
    tree.rotation = 2;
    slope->SetTreeInstance(0, tree);
    Expect((*slope->GetTreeInstances())[0].rotation == 2);
    ExpectThrows<System::IndexOutOfRangeException>([=] { slope->GetTreeInstance(1); });
    tree.position.x = 0;
    ExpectThrows<System::ArgumentException>([=] { slope->SetTreeInstance(0, tree); });
    ExpectThrows<System::ArgumentNullException>([=] { slope->SetTreeInstances(nullptr, true); });
    Expect(slope->GetHoles(3, 4, 2, 1)->At(0, 1) && !slope->IsHole(4, 4));
    auto* hole = TerrainData::Grid<bool>::New(1, 1);
    slope->SetHolesDelayLOD(4, 4, hole);
    Expect(slope->IsHole(4, 4) && !slope->IsHole(3, 4) && slope->GetTreeInstanceCount() == 1);
    slope->SetHoles(4, 4, hole);
    Expect(slope->GetTreeInstanceCount() == 0);

    auto* layer = New<TerrainLayer>();
    layer->SetSpecular({0.2F, 0.3F, 0.4F, 0.9F});
    layer->SetMetallic(0.5F);
    slope->SetTerrainLayers(Array<TerrainLayer*>::New({layer, nullptr}));
    Expect(slope->GetTerrainLayers()->Length() == 2 && !(*slope->GetTerrainLayers())[1]);
    const Vector4 specular = (*slope->GetSplatPrototypes())[0]->specularMetallic;
    Expect(specular.z == 0.4F && specular.w == 0.5F);
    auto* weights = TerrainData::Weights::New(1, 2, 2);
    weights->At(0, 1, 1) = 1;
    slope->SetAlphamaps(5, 6, weights);
    Expect(slope->GetAlphamaps(6, 6, 1, 1)->At(0, 0, 1) == 1 && slope->GetAlphamaps(7, 6, 1, 1)->At(0, 0, 0) == 1);

    auto* fresh = New<TerrainData>();
    Expect(fresh->GetHeightmapResolution() == 33 && fresh->GetUsers()->Length() == 0);
    fresh->SetHeightmapResolution(500);
    Expect(fresh->GetHeightmapResolution() == 513);
}

void CheckDetails()
{
    using Amounts = TerrainData::Grid<int32_t>;
    auto* data = New<TerrainData>();
    data->SetSize({32, 10, 32});
    auto* grass = New<DetailPrototype>();
    System::String* message = nullptr;
    Expect(!DetailPrototype::Validate(grass, &message) && message->Utf8() == "Prototype is missing texture.");
    ExpectThrows<System::ArgumentNullException>([&] { DetailPrototype::Validate(nullptr, &message); });
    Expect(message->Utf8().empty());
    grass->prototypeTexture = New<Texture2D>(8, 4);
    grass->minWidth = grass->maxWidth = 0.5F;
    Expect(DetailPrototype::Validate(grass, &message));
    data->SetDetailPrototypes(Array<DetailPrototype*>::New({grass, grass}));
    Expect((*data->GetDetailPrototypes())[1]->minWidth == 0.5F);

    data->SetDetailResolution(16, 8);
    data->SetDetailScatterMode(1);
    Expect(data->GetDetailResolution() == 16 && data->GetMaxDetailScatterPerRes() == 16);
    auto* amounts = Amounts::New(3, 3);
    std::fill(amounts->begin(), amounts->end(), 200);
    amounts->At(0, 0) = -5;
    data->SetDetailLayer(7, 7, 1, amounts);   // across all patches
    data->SetDetailLayer(20, 3, 0, amounts);  // outside
    data->SetDetailLayer(-2, -2, 0, amounts); // one sample is inside
    Amounts* stored = data->GetDetailLayer(6, 6, 4, 4, 1);
    Expect(stored->At(1, 1) == 0 && stored->At(1, 2) == 16 && stored->At(3, 3) == 16 && stored->At(0, 3) == 0);
    Expect(data->GetDetailLayer(0, 0, 1, 1, 0)->At(0, 0) == 16);
    Expect(data->GetSupportedLayers(0, 0, 16, 16)->Length() == 2);
    Expect((*data->GetSupportedLayers(8, 8, 1, 1))[0] == 1);

    Bounds bounds;
    auto* places = data->ComputeDetailInstanceTransforms(1, 1, 1, 1, &bounds);
    Expect(places->Length() > 4 * 8 && bounds.center.x > 16 && (*places)[0].horizontalScale == 0.5F);
    Expect(data->ComputeDetailInstanceTransforms(1, 1, 0, 1, &bounds)->Length() == 0 && bounds.extents.x == 0);
    data->SetDetailPrototypes(nullptr); // patches keep what they have
    Expect(data->ComputeDetailInstanceTransforms(1, 1, 1, 1, &bounds)->Length() == 0);
}

/// "West" and "East" lie side by side, "Far" doesn't fit.
void CheckAutoConnect()
{
    const auto find = [](const char* name) { return GameObject::Find(name)->GetComponent<Terrain>(); };
    Expect(find("West")->GetRightNeighbor() == find("East") && find("East")->GetLeftNeighbor() == find("West"));
    Expect(!find("West")->GetLeftNeighbor() && !find("Far")->GetLeftNeighbor());
}

const auto s_Gardener = Class<Gardener, MonoBehaviour>("Game.Gardener");
const auto s_Calls = Class<void, System::Object>("Game.Terrains")
                         .StaticMethod("CheckTerrainCollider", &CheckTerrainCollider)
                         .StaticMethod("CheckTerrains", &CheckTerrains)
                         .StaticMethod("CheckTerrainData", &CheckTerrainData)
                         .StaticMethod("CheckDetails", &CheckDetails)
                         .StaticMethod("CheckAutoConnect", &CheckAutoConnect);
} // namespace
