#include "Host/ScriptClasses/Script.h"
#include "Host/ScriptClasses/Terrain.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;

namespace
{
/// Of the scene's one terrain, which has a hole at its corner.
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

/// There are two, "West" with data and "East" without.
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
const auto s_Calls = Class<void, System::Object>("Game.Terrains")
                         .StaticMethod("CheckTerrainCollider", &CheckTerrainCollider)
                         .StaticMethod("CheckTerrains", &CheckTerrains);
} // namespace
