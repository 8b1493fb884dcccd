/*
 * Builds a navigation mesh from box colliders at run time and sends an agent around a wall, first
 * freely and then with one end blocked on the way. The methods have to be called in the order
 * Build, Walk, HasArrived, CloseTheWay, DropCrate, TakesTheOtherEnd, with enough frames between
 * them for the agent to move. The statics carry the agent, the frame count and the chosen end from
 * one call to the next.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Navigation.h"
#include "ScriptClasses/Physics.h"

using namespace QuarnEngine;
using namespace QuarnEngine::AI;

// A yard with a wall across it, and somebody who wants to go to the other side. The engine's frames run between the
// methods.

namespace
{

NavMeshData* s_Ground;
NavMeshAgent* s_Walker;
bool s_IsFirstEndBelow;
int32_t s_PreUpdates;

GameObject* MakeBox(const char* name, const Vector3& position, const Vector3& size)
{
    auto* box = New<GameObject>(name);
    box->GetTransform()->SetPosition(position);
    box->AddComponent<BoxCollider>()->SetSize(size);
    return box;
}

// Copies the collected sources into a list, the form in which Build hands them to
// UpdateNavMeshData.
List<NavMeshBuildSource>* CollectSources()
{
    auto* sources = New<List<NavMeshBuildSource>>();
    for (const NavMeshBuildSource& source :
         *NavMeshBuilder::CollectSources({{}, {15, 15, 15}}, ~0, NavMeshCollectGeometry::PhysicsColliders))
        sources->Add(source);
    return sources;
}

const Bounds kYard = {{}, {15, 15, 15}};

void Build()
{
    // The floor's top is at y = 0 and reaches to z = 10 both ways. The wall ends at z = 6 and z =
    // -6, which leaves a gap of 4 at each end.
    MakeBox("Floor", {0, -0.5F, 0}, {20, 1, 20});
    MakeBox("Wall", {0, 1, 0}, {0.5F, 2, 12});
    List<NavMeshBuildSource>* sources = CollectSources();
    Expect(sources->Count() == 2 && (*sources)[0].GetComponent() && !(*sources)[0].GetSourceObject());

    s_Ground = New<NavMeshData>(0);
    Expect(NavMeshBuilder::UpdateNavMeshData(s_Ground, NavMesh::GetSettingsByID(0), sources, kYard));
    Expect(NavMesh::IsValidNavMeshData(NavMesh::AddNavMeshData(s_Ground)));

    auto* path = New<NavMeshPath>();
    Expect(NavMesh::CalculatePath({-8, 0, 0}, {8, 0, 0}, kAllAreas, path));
    Expect(path->GetStatus() == NavMeshPathStatus::PathComplete);
    Array<Vector3>* corners = path->GetCorners();
    float length = 0;
    // Written as i + 1 because Length() - 1 would wrap around for an empty array.
    for (uint32_t i = 0; i + 1 < corners->Length(); ++i)
        length += ((*corners)[i + 1] - (*corners)[i]).Length();
    // The straight line would be 16. Touching the wall's corners would take about 20.1, and the
    // rest is the distance kept from the wall.
    Expect(std::abs(length - 20.7F) < 0.2F);
}

void Walk()
{
    NavMesh::onPreUpdate = [] { ++s_PreUpdates; };
    auto* walker = New<GameObject>("Walker");
    walker->GetTransform()->SetPosition({-8, 0, 0});
    s_Walker = walker->AddComponent<NavMeshAgent>();
    Expect(s_Walker->IsOnNavMesh() && s_Walker->SetDestination({8, 0, 0}));
}

void HasArrived()
{
    const Vector3 position = s_Walker->GetTransform()->GetPosition();
    // Puts the walker's own height into the target, so that only x and z are compared. The height
    // has its own, wider limit below.
    Expect((position - Vector3{8, position.y, 0}).Length() < 0.1F && s_PreUpdates > 100);
    Expect(std::abs(position.y) < 0.2F && s_Walker->GetRemainingDistance() < 0.1F);
}

/// The shorter end is closed while somebody is on the way there.
void CloseTheWay()
{
    s_Walker->Warp({-8, 0, 0});
    s_Walker->SetDestination({8, 0, 0});
}

void DropCrate()
{
    const Vector3 position = s_Walker->GetTransform()->GetPosition();
    s_IsFirstEndBelow = position.z < 0;
    // The walker must have turned towards one end but not reached the wall yet, or the sign of z
    // would not tell which end it chose.
    Expect(std::abs(position.z) > 1 && position.x < -1);
    auto* crate = New<GameObject>("Crate");
    // The gap runs from 6 to 10 with its middle at 8. A crate 5 long covers 5.5 to 10.5 and closes
    // it.
    crate->GetTransform()->SetPosition({0, 1, s_IsFirstEndBelow ? -8.0F : 8.0F});
    auto* obstacle = crate->AddComponent<NavMeshObstacle>();
    obstacle->SetSize({2, 2, 5});
    obstacle->SetCarving(true);
}

/// Half the way around.
void TakesTheOtherEnd()
{
    const Vector3 position = s_Walker->GetTransform()->GetPosition();
    // The limit of 2 makes sure that the walker is well on the other side and not just crossing
    // the middle.
    Expect((position.z < 0) != s_IsFirstEndBelow && std::abs(position.z) > 2);
}

const auto s_Yard = Class<void, System::Object>("Game.NavigationYard")
                        .StaticMethod("Build", &Build)
                        .StaticMethod("Walk", &Walk)
                        .StaticMethod("HasArrived", &HasArrived)
                        .StaticMethod("CloseTheWay", &CloseTheWay)
                        .StaticMethod("DropCrate", &DropCrate)
                        .StaticMethod("TakesTheOtherEnd", &TakesTheOtherEnd);

} // namespace
