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
const auto s_Calls =
    Class<void, System::Object>("Game.Terrains").StaticMethod("CheckTerrainCollider", &CheckTerrainCollider);
} // namespace
