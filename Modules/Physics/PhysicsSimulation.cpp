#include "Modules/Physics/PhysicsSimulation.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Contacts/PhysicsSceneCallbacks.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>
#include <cmath>

namespace
{
bool IsInterpolating()
{
    return GetPhysicsManager().GetSettings().simulationMode != kSimulateInUpdate;
}

bool IsAnythingInside(const PhysicsSceneRecord& scene)
{
    const VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface();
    return !scene.IsEmpty() || (vehicles && vehicles->HasVehicles(scene.GetHandle()));
}

void StoreInterpolationPoses(PhysicsSceneRecord& scene)
{
    dynamic_array<InterpolationEntry>& entries = scene.GetInterpolatedBodies();
    if (entries.empty() || !IsInterpolating())
        return;
    ForEachJobBlock(entries.size(), 256,
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first; i < end; ++i)
                        {
                            InterpolationEntry& entry = entries[i];
                            const PxTransform pose = entry.body->GetActor()->getGlobalPose();
                            entry.isRestarted = false;
                            entry.position = FromPx(pose.p);
                            entry.rotation = FromPx(pose.q);
                        }
                    });
}

/// Links by their index: parents come first there.
void WriteBackArticulations(const PxScene& scene)
{
    for (const PxArticulationBase* articulation : GetArticulations(scene))
    {
        dynamic_array<PxArticulationLink*> links(articulation->getNbLinks(), kMemTempAlloc);
        articulation->getLinks(links.data(), uint32_t(links.size()));
        std::sort(links.begin(), links.end(),
                  [](const PxArticulationLink* a, const PxArticulationLink* b)
                  { return a->getLinkIndex() < b->getLinkIndex(); });
        for (const PxArticulationLink* link : links)
            static_cast<ArticulationBody*>(static_cast<Object*>(link->userData))->WriteBackPose(GetPhysicsSystemMask());
    }
}

void WriteBackPoses(const PhysicsSceneRecord& scene)
{
    const uint64_t mask = GetPhysicsSystemMask();
    scene.ForEachBody([&](Rigidbody& body) { body.WriteBackPose(mask); });
    WriteBackArticulations(*scene.GetPxScene());
}

/// When it can't, the log says why.
bool CanSimulate(const PhysicsSceneRecord* scene, float step)
{
    if (!scene)
        LogWarning("Physics.Simulate(...) was called with an invalid scene handle therefore the simulation was not "
                   "run.");
    else if (step <= 0)
        LogWarning("Physics.Simulate(...) was called with a negative time. This is not supported therefore the "
                   "simulation was not run.");
    else if (!std::isfinite(step))
        LogError("Physics.Simulate(...) was called with a time that is no finite number therefore the simulation was "
                 "not run.");
    else if (scene->IsSimulating())
        LogWarning("Physics.Simulate(...) was called from a physics callback. This is not supported as it can cause "
                   "many side effects therefore the simulation was not run.");
    else
        return true;
    return false;
}

void WeighBodies(PhysicsSceneRecord& scene)
{
    while (!scene.bodiesToWeigh.IsEmpty())
        scene.bodiesToWeigh.GetFirst()->UpdateMassProperties();
}
} // namespace

void SimulatePhysics(uint32_t handle, float step)
{
    PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    if (!CanSimulate(scene, step))
        return;
    GetPhysicsManager().FlushDeferredMessages();
    SyncTransforms();
    SyncBatchQueries();
    if (!IsAnythingInside(*scene))
        return;

    StoreInterpolationPoses(*scene);
    scene->SetIsSimulating(true);
    const TimeManager& time = GetTimeManager();
    scene->lastSimulationTime = time.GetCurTime(); // of the fixed clock within a fixed step
    scene->lastSimulationDelta = step;
    scene->contacts.Clear();
    WeighBodies(*scene);
    if (VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface())
        vehicles->UpdateVehicles(handle, step);
    scene->Simulate(step);
    WriteBackPoses(*scene);
    ReportToScripts(*scene);
    scene->SetIsSimulating(false);
    if (scene->isUnwanted)
        ReleasePhysicsScene(handle);
}

// --- Between steps ---

/// Calls the function for each interpolated body that is awake, parents first: what is written to a parent moves its
/// children, too.
template <class Function>
static void ForEachInterpolated(PhysicsSceneRecord& scene, Function function)
{
    dynamic_array<const InterpolationEntry*> entries(kMemTempAlloc);
    for (const InterpolationEntry& entry : scene.GetInterpolatedBodies())
        if (!entry.body->IsSleeping())
            entries.push_back(&entry);
    std::stable_sort(entries.begin(), entries.end(),
                     [](const InterpolationEntry* a, const InterpolationEntry* b)
                     { return a->body->GetSceneDepth() < b->body->GetSceneDepth(); });
    for (const InterpolationEntry* entry : entries)
        function(*entry);
}

void ResetInterpolationPoses(uint32_t handle)
{
    PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    if (!scene || !IsInterpolating())
        return;
    ForEachInterpolated(*scene, [](const InterpolationEntry& entry) { entry.body->EndWay(); });
}

static PxTransform GetPoseBetween(const InterpolationEntry& entry, const PxTransform& actor, float part)
{
    return ToPx(entry.position * (1 - part) + FromPx(actor.p) * part, Slerp(entry.rotation, FromPx(actor.q), part));
}

void InterpolateBodies(uint32_t handle)
{
    if (!IsInterpolating())
        return;
    PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    if (!scene)
    {
        LogError("Invalid PhysicsScene was supplied to the InterpolateBodies function!");
        return;
    }
    if (scene->GetInterpolatedBodies().empty())
        return;
    SyncTransforms();

    const double elapsed = GetTimeManager().GetCurTime() - scene->lastSimulationTime;
    const auto part = float(std::clamp(elapsed / scene->lastSimulationDelta, 0.0, 1.0));
    ForEachInterpolated(*scene,
                        [&](const InterpolationEntry& entry)
                        {
                            Rigidbody& body = *entry.body;
                            if (entry.isRestarted)
                                return;
                            body.ShowAt(body.GetInterpolation() == kInterpolate
                                            ? GetPoseBetween(entry, body.GetActor()->getGlobalPose(), part)
                                            : body.GetPoseAfter(float(elapsed)),
                                        GetPhysicsSystemMask());
                        });
}

// --- The player loop ---

namespace
{
SimulationMode GetSimulationMode()
{
    return GetPhysicsManager().GetSettings().simulationMode;
}

/// They go on from where a script has put them, at any frame rate.
void MoveCharactersThatWerePut()
{
    PxControllerManager& controllers = *GetPhysicsSceneRecord(GetDefaultPhysicsScene())->GetControllerManager();
    for (uint32_t i = 0; i < controllers.getNbControllers(); ++i)
        static_cast<CharacterController*>(static_cast<Object*>(controllers.getController(i)->getUserData()))
            ->GoWhereItWasPut();
}

void EarlyUpdate()
{
    if (!IsPlayingThisFrame())
        return;
    if (GetTimeManager().HasFixedStepThisFrame())
        ResetInterpolationPoses(GetDefaultPhysicsScene());
    else
        MoveCharactersThatWerePut();
}

void FixedUpdate()
{
    if (!IsPlayingThisFrame())
        SyncTransforms();
    else if (GetSimulationMode() == kSimulateInFixedUpdate)
        SimulatePhysics(GetDefaultPhysicsScene(), GetTimeManager().GetFixedDeltaTime());
}

void PreUpdate()
{
    if (IsPlayingThisFrame())
        InterpolateBodies(GetDefaultPhysicsScene());
}

void LateUpdate()
{
    if (IsPlayingThisFrame() && GetSimulationMode() == kSimulateInUpdate && GetTimeManager().GetDeltaTime() > 0)
        SimulatePhysics(GetDefaultPhysicsScene(), GetTimeManager().GetDeltaTime());
}
} // namespace

void SetPhysicsPlayerLoopSteps(bool enabled)
{
    const auto set = [&](PlayerLoopSystem system, PlayerLoopStep step)
    { SetPlayerLoopStep(system, enabled ? step : nullptr); };
    set(PlayerLoopSystem::EarlyUpdate_PhysicsResetInterpolatedTransformPosition, &EarlyUpdate);
    set(PlayerLoopSystem::FixedUpdate_PhysicsFixedUpdate, &FixedUpdate);
    set(PlayerLoopSystem::PreUpdate_PhysicsUpdate, &PreUpdate);
    set(PlayerLoopSystem::PreLateUpdate_PhysicsLateUpdate, &LateUpdate);
}
