/*
 * Checks the navigation components and the static NavMesh functions against known floors, one
 * static method for each subject. Make puts a component on a new object at a given place, and each
 * method then sets values, reads them back and asks for paths, rays or edges whose results follow
 * from the floor's borders. Most values depend on the lines before them, so the order within a
 * method matters. CheckWorld ends by removing all navigation data, so a check that needs the
 * floors has to run before it.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Navigation.h"

using namespace QuarnEngine;
using namespace QuarnEngine::AI;

// On a floor from (0, 0, 0) to (8, 0, 8), and another one from (16, 0, 0) on.

namespace
{

// The position is set before the component is added, so the component begins life in its place.
// CheckAgent relies on this when it expects the agent to be on the mesh at once.
template <class T>
T* Make(const char* name, const Vector3& position)
{
    auto* gameObject = New<GameObject>(name);
    gameObject->GetTransform()->SetPosition(position);
    return gameObject->AddComponent<T>();
}

void CheckAgent()
{
    auto* agent = Make<NavMeshAgent>("Agent", {1, 0, 1});
    Expect(agent->IsOnNavMesh() && !agent->IsOnOffMeshLink() && !agent->HasPath() && !agent->IsPathStale());
    agent->SetRadius(0.25F);
    // Values out of range are clamped, not refused: the height 0 becomes 1e-5, the speed -1
    // becomes 0, and so does the priority -3.
    agent->SetHeight(0);
    agent->SetSpeed(-1);
    agent->SetAngularSpeed(90);
    agent->SetAcceleration(5);
    agent->SetStoppingDistance(0.5F);
    agent->SetAvoidancePriority(-3);
    agent->SetObstacleAvoidanceType(2);
    agent->SetAreaMask(5);
    agent->SetAutoBraking(false);
    agent->SetAutoRepath(false);
    agent->SetAutoTraverseOffMeshLink(false);
    // The offset lifts the agent and its transform at once, from (1, 0, 1) to (1, 2, 1).
    agent->SetBaseOffset(2);
    Expect(agent->GetRadius() == 0.25F && agent->GetHeight() == 1e-5F && agent->GetSpeed() == 0);
    Expect(agent->GetAngularSpeed() == 90 && agent->GetAcceleration() == 5 && agent->GetStoppingDistance() == 0.5F);
    Expect(agent->GetAvoidancePriority() == 0 && agent->GetObstacleAvoidanceType() == 2 && agent->GetAreaMask() == 5);
    Expect(!agent->GetAutoBraking() && !agent->GetAutoRepath() && !agent->GetAutoTraverseOffMeshLink());
    Expect(agent->GetBaseOffset() == 2 && agent->GetNextPosition() == Vector3{1, 2, 1});
    Expect(agent->GetTransform()->GetPosition() == Vector3{1, 2, 1});
    agent->SetUpdateRotation(false);
    agent->SetUpdateUpAxis(false);
    // From here on the agent and its transform part: the next position goes to x = 2 while the
    // transform stays at x = 1.
    agent->SetUpdatePosition(false);
    Expect(!agent->GetUpdateRotation() && !agent->GetUpdateUpAxis() && !agent->GetUpdatePosition());
    agent->SetNextPosition({2, 2, 1});
    Expect(agent->GetNextPosition() == Vector3{2, 2, 1} && agent->GetTransform()->GetPosition().x == 1);

    agent->SetDestination({7, 0, 7});
    // The destination can be read at once, but the path is still pending, as no frame runs within
    // this method.
    Expect(agent->GetDestination() == Vector3{7, 0, 7} && agent->GetPathPending());
    agent->SetStopped(true);
    Expect(agent->IsStopped());
    agent->SetStopped(false);
    auto* path = New<NavMeshPath>();
    // This path is worked out within the call, unlike the one from SetDestination, and the agent
    // takes it over only through SetPath.
    Expect(agent->CalculatePath({7, 0, 7}, path) && path->GetStatus() == NavMeshPathStatus::PathComplete);
    Expect(agent->SetPath(path) && agent->GetPathEndPosition() == Vector3{7, 0, 7});
    // Clearing the path object does not touch the agent's own path, which is why CopyPathTo can
    // bring both corners back.
    path->ClearCorners();
    Expect(path->GetStatus() == NavMeshPathStatus::PathInvalid && path->GetCorners()->Length() == 0);
    agent->CopyPathTo(path);
    auto* corners = Array<Vector3>::New(2);
    Expect(path->GetCornersNonAlloc(corners) == 2 && (*corners)[1] == Vector3{7, 0, 7});
    // An array too short for both corners gives 0, not 1, and so does a null array.
    Expect(path->GetCornersNonAlloc(Array<Vector3>::New(1)) == 0 && path->GetCornersNonAlloc(nullptr) == 0);
    Expect(agent->GetPathStatus() == NavMeshPathStatus::PathComplete);
    agent->ResetPath();
    ExpectThrows<System::ArgumentNullException>([&] { agent->SetPath(nullptr); });

    NavMeshHit hit;
    // The agent stands at z = 1, so the border at z = 0 is 1 away.
    Expect(agent->FindClosestEdge(&hit) && std::abs(hit.distance - 1) < 0.01F);
    // The ray aims for x = 9 and is stopped by the border at x = 8.
    Expect(agent->Raycast({9, 0, 1}, &hit) && std::abs(hit.position.x - 8) < 0.01F);
    Expect(!agent->SamplePathPosition(1, 0, &hit) && hit.mask == 1);
    agent->SetAreaCost(3, 7);
    Expect(agent->GetAreaCost(3) == 7 && agent->GetAreaCost(2) == 2);
    Expect(agent->GetNavMeshOwner() == nullptr && !agent->GetCurrentOffMeshLinkData().valid);
    Expect(!agent->GetNextOffMeshLinkData().valid && !agent->GetNextOffMeshLinkData().GetOffMeshLink());
    agent->Move({0, 0, 1});
    Expect(agent->GetNextPosition().z == 2);
    // The agent is on no link, so these two calls only have to return without harm to the checks
    // that follow.
    agent->CompleteOffMeshLink();
    agent->ActivateCurrentOffMeshLink(false);
    agent->SetVelocity({1, 0, 0});
    // The velocity just set does not show yet when it is read back in the same call.
    Expect(agent->GetVelocity() == Vector3{} && agent->GetDesiredVelocity() == Vector3{});
    Expect(agent->GetSteeringTarget().y == 0 && agent->GetRemainingDistance() == 0);
    Expect(agent->Warp({7, 0, 7}) && !agent->Warp({70, 0, 7}) && agent->GetAgentTypeID() == 0);
    agent->SetAgentTypeID(5);
    // Changing the agent type drops the destination, and having none is reported as infinity.
    Expect(std::isinf(agent->GetDestination().x));
}

void CheckObstacle()
{
    auto* obstacle = Make<NavMeshObstacle>("Crate", {4, 0, 4});
    obstacle->SetSize({2, 4, 6});
    // The radius is half the size along x: 2 / 2 = 1. The height is the size along y.
    Expect(obstacle->GetRadius() == 1 && obstacle->GetHeight() == 4 && obstacle->GetSize() == Vector3{2, 4, 6});
    obstacle->SetHeight(0);
    obstacle->SetRadius(3);
    // The height is clamped to the same smallest value as an agent's.
    Expect(obstacle->GetHeight() == 1e-5F && obstacle->GetSize().z == 6);
    obstacle->SetCenter({1, 0, 0});
    obstacle->SetVelocity({0, 0, 1});
    obstacle->SetCarving(true);
    obstacle->SetCarveOnlyStationary(false);
    obstacle->SetCarvingMoveThreshold(2);
    obstacle->SetCarvingTimeToStationary(3);
    Expect(obstacle->GetCenter().x == 1 && obstacle->GetVelocity().z == 1 && obstacle->GetCarving());
    Expect(!obstacle->GetCarveOnlyStationary() && obstacle->GetCarvingMoveThreshold() == 2);
    Expect(obstacle->GetCarvingTimeToStationary() == 3);
    obstacle->SetShape(0);
    obstacle->FitExtents();
    // Together the two calls above replace the height of 1e-5 with 2.
    Expect(obstacle->GetShape() == 0 && obstacle->GetHeight() == 2);
    // The crate carves near (4, 0, 4), where other checks start their paths and rays, so it must
    // not stay.
    Object::Destroy(obstacle->GetGameObject());
}

void CheckLink()
{
    auto* path = New<NavMeshPath>();
    // Asks for a way over the gap between x = 8 and x = 16. The status is checked as well, because
    // a path that stops short of the goal must not count.
    const auto leadsAcross = [&]
    {
        return NavMesh::CalculatePath({4, 0, 4}, {20, 0, 4}, kAllAreas, path) &&
               path->GetStatus() == NavMeshPathStatus::PathComplete;
    };
    Expect(!leadsAcross());
    auto* link = Make<OffMeshLink>("Bridge", {});
    // The ends are needed only for their transforms. They have an obstacle because Make has to add
    // some component.
    link->SetStartTransform(Make<NavMeshObstacle>("Start", {7.5F, 0, 4})->GetTransform());
    link->SetEndTransform(Make<NavMeshObstacle>("End", {16.5F, 0, 4})->GetTransform());
    link->SetAutoUpdatePositions(true);
    // Makes the link take up its two ends now, before the next path is asked for.
    link->UpdatePositions();
    Expect(link->GetStartTransform() && link->GetEndTransform()->GetPosition().x == 16.5F);
    Expect(link->GetAutoUpdatePositions() && leadsAcross() && !link->GetOccupied());
    link->SetActivated(false);
    Expect(!link->GetActivated() && !leadsAcross());
    link->SetActivated(true);
    link->SetCostOverride(100);
    link->SetBiDirectional(false);
    // A high cost does not close the link, and neither does the single direction, since the path
    // asked for runs from start to end.
    Expect(link->GetCostOverride() == 100 && !link->GetBiDirectional() && leadsAcross());
    link->SetArea(1);
    // Area 1 shuts the link even though the path is asked for with kAllAreas.
    Expect(link->GetArea() == 1 && !leadsAcross());
    link->SetStartTransform(nullptr);
    Expect(!link->GetStartTransform());
    // The data finds its link through the instance ID alone, and data without one gives null.
    const OffMeshLinkData data = {.instanceID = link->GetInstanceID()};
    Expect(data.GetOffMeshLink() == link && !OffMeshLinkData().GetOffMeshLink());

    const int32_t bridge = NavMesh::AddLink({.startPosition = {0, 0, 7.5F}, .endPosition = {0, 0, 16.5F}}, {8, 0, 4},
                                            {0, 0.70710677F, 0, 0.70710677F});
    // A link made in code is known by its handle, which is valid and leads to its owner until
    // RemoveLink.
    Expect(NavMesh::IsValidLink(bridge) && NavMesh::SetLinkOwner(bridge, link->GetInstanceID()));
    Expect(NavMesh::GetLinkOwner(bridge) == link);
    NavMesh::RemoveLink(bridge);
    Expect(!NavMesh::IsValidLink(bridge) && !NavMesh::GetLinkOwner(bridge));
}

void CheckWorld()
{
    NavMeshHit hit;
    // The first ray passes the border at x = 8 and hits, while the second ends at x = 7 and meets
    // nothing.
    Expect(NavMesh::Raycast({4, 0, 4}, {9, 0, 4}, &hit, kAllAreas) && hit.hit == 1);
    Expect(!NavMesh::RaycastFor({4, 0, 4}, {7, 0, 4}, &hit, 0, kAllAreas));
    // From z = 2 the nearest border is z = 0, at a distance of 2. The others are at least 4 away.
    Expect(NavMesh::FindClosestEdge({4, 0, 2}, &hit, kAllAreas) && std::abs(hit.distance - 2) < 0.01F);
    Expect(NavMesh::FindClosestEdgeFor({4, 0, 2}, &hit, 0, kAllAreas));
    // The point is 1 above the floor, within the search distance of 2, and the result is put on
    // the surface.
    Expect(NavMesh::SamplePosition({4, 1, 4}, &hit, 2, kAllAreas) && hit.position.y == 0 && hit.mask == 1);
    // The mask 4 admits area 2 alone, and the floor is area 0, so nothing is found and the
    // distance is infinite.
    Expect(!NavMesh::SamplePositionFor({4, 1, 4}, &hit, 2, 0, 4) && std::isinf(hit.distance));
    auto* path = New<NavMeshPath>();
    // More entries than an area mask has bits, which is accepted. No array at all is accepted too.
    auto* costs = Array<float>::New(40);
    Expect(NavMesh::CalculatePathFor({4, 0, 4}, {7, 0, 4}, path, 0, kAllAreas, costs));
    Expect(NavMesh::CalculatePathFor({4, 0, 4}, {7, 0, 4}, path, 0, kAllAreas, nullptr));
    ExpectThrows<System::ArgumentNullException>([] { NavMesh::CalculatePath({}, {}, kAllAreas, nullptr); });
    ExpectThrows<System::ArgumentNullException>([] { NavMesh::AddNavMeshData(nullptr); });
    const NavMeshTriangulation ground = NavMesh::CalculateTriangulation();
    // 768 indices make 256 triangles with one area each. With two triangles and four vertices to a
    // square, that is 128 squares and 512 vertices.
    Expect(ground.vertices->Length() == 512 && ground.indices->Length() == 768 && ground.areas->Length() == 256);

    NavMesh::SetAreaCost(4, 3);
    Expect(NavMesh::GetAreaCost(4) == 3 && NavMesh::GetAreaFromName("Jump") == 2);
    NavMesh::SetAvoidancePredictionTime(1);
    NavMesh::SetPathfindingIterationsPerFrame(50);
    Expect(NavMesh::GetAvoidancePredictionTime() == 1 && NavMesh::GetPathfindingIterationsPerFrame() == 50);

    const NavMeshBuildSettings settings = NavMesh::CreateSettings();
    // The new settings come after the one entry that was there, so they have index 1.
    Expect(NavMesh::GetSettingsCount() == 2 && NavMesh::GetSettingsByIndex(1).agentTypeID == settings.agentTypeID);
    Expect(!NavMesh::GetSettingsNameFromID(settings.agentTypeID)->Utf8().empty());
    NavMesh::RemoveSettings(settings.agentTypeID);
    // Removed settings come back with the ID -1. An ID that was not created here still gives
    // usable default values, such as the radius 0.5, but an empty name.
    Expect(NavMesh::GetSettingsByID(settings.agentTypeID).agentTypeID == -1 &&
           NavMesh::GetSettingsByID(9).agentRadius == 0.5F);
    Expect(NavMesh::GetSettingsNameFromID(9)->Utf8().empty());

    auto* data = New<NavMeshData>(0);
    // The handle, not the data object, is what the later calls take. The owner is set by instance
    // ID and read back as an object.
    const int32_t handle = NavMesh::AddNavMeshData(data, {0, 5, 0}, {0, 0, 0, 1});
    Expect(NavMesh::SetOwner(handle, data->GetInstanceID()) && NavMesh::GetOwner(handle) == data);
    NavMesh::RemoveNavMeshData(handle);
    Expect(!NavMesh::IsValidNavMeshData(handle));
    NavMesh::RemoveAllNavMeshData();
    // The same question found the floor above, so this shows that the floors are gone too.
    Expect(!NavMesh::SamplePosition({4, 1, 4}, &hit, 2, kAllAreas));
}

const auto s_Components = Class<void, System::Object>("Game.NavigationComponents")
                              .StaticMethod("CheckAgent", &CheckAgent)
                              .StaticMethod("CheckObstacle", &CheckObstacle)
                              .StaticMethod("CheckLink", &CheckLink)
                              .StaticMethod("CheckWorld", &CheckWorld);

} // namespace
