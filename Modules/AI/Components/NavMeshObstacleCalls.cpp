/*
 * Makes obstacles and off-mesh links reachable from scripts by tying native accessors to property
 * and method names. Most bindings pass a getter and a setter straight through. The obstacle's
 * height, radius and size are read through lambdas, because the component keeps half extents while
 * scripts deal in full heights and sizes.
 */
#include "Modules/AI/AICalls.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/Components/OffMeshLink.h"
#include "Runtime/Export/InternalCalls.h"

#define OBSTACLE "QuarnEngine.AI.NavMeshObstacle"
#define LINK "QuarnEngine.AI.OffMeshLink"

void BindNavMeshObstacleCalls()
{
    using O = NavMeshObstacle;
    // A y extent of 1.5 reads as height 3, and setting height 4 leaves a y extent of 2.
    BindProperty<[](O& self) { return 2 * self.GetExtents().y; }, &O::SetHeight>(OBSTACLE, "height");
    BindProperty<[](O& self) { return self.GetExtents().x; }, &O::SetRadius>(OBSTACLE, "radius");
    // Halving on the way in undoes the doubling on the way out: size 1, 2, 3 is kept as 0.5, 1,
    // 1.5.
    BindProperty<[](O& self) { return self.GetExtents() * 2; },
                 [](O& self, const Vector3f& size) { self.SetExtents(size * 0.5F); }>(OBSTACLE, "size");
    BindProperty<&O::GetCenter, &O::SetCenter>(OBSTACLE, "center");
    BindProperty<&O::GetShape, &O::SetShape>(OBSTACLE, "shape");
    BindProperty<&O::GetVelocity, &O::SetVelocity>(OBSTACLE, "velocity");
    BindProperty<&O::GetCarving, &O::SetCarving>(OBSTACLE, "carving");
    BindProperty<&O::GetCarveOnlyStationary, &O::SetCarveOnlyStationary>(OBSTACLE, "carveOnlyStationary");
    BindProperty<&O::GetCarvingMoveThreshold, &O::SetCarvingMoveThreshold>(OBSTACLE, "carvingMoveThreshold");
    BindProperty<&O::GetCarvingTimeToStationary, &O::SetCarvingTimeToStationary>(OBSTACLE, "carvingTimeToStationary");
    BindInternalCall<&O::FitExtents>(OBSTACLE "::FitExtents");

    using L = OffMeshLink;
    BindProperty<&L::GetActivated, &L::SetActivated>(LINK, "activated");
    // Has no setter, since the answer comes from the manager and not from a field.
    BindProperty<&L::IsOccupied>(LINK, "occupied");
    BindProperty<&L::GetCostOverride, &L::SetCostOverride>(LINK, "costOverride");
    BindProperty<&L::GetBiDirectional, &L::SetBiDirectional>(LINK, "biDirectional");
    BindProperty<&L::GetArea, &L::SetArea>(LINK, "area");
    BindProperty<&L::GetAutoUpdatePositions, &L::SetAutoUpdatePositions>(LINK, "autoUpdatePositions");
    BindProperty<&L::GetStartTransform, &L::SetStartTransform>(LINK, "startTransform");
    BindProperty<&L::GetEndTransform, &L::SetEndTransform>(LINK, "endTransform");
    BindInternalCall<&L::UpdatePositions>(LINK "::UpdatePositions");
    // The cast gives null if the ID belongs to an object of another class.
    BindInternalCall("QuarnEngine.AI.OffMeshLinkData::GetOffMeshLinkInternal", [](int32_t instanceID)
                     { return dynamic_object_cast<OffMeshLink>(Object::IDToPointer(instanceID)); });
}
