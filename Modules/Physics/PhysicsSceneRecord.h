#pragma once

#include "Modules/Physics/Bodies/InterpolationEntry.h"
#include "Modules/Physics/Contacts/ContactBuffers.h"
#include "Modules/Physics/Contacts/TriggerPairs.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/AABB.h"

#include <functional>

class PhysicsSceneCallbacks;
class Rigidbody;
struct PhysicsSettings;
namespace physx
{
class PxControllerManager;
class PxScene;
} // namespace physx

struct BrokenJoint
{
    int32_t instanceID;
    float force; ///< that was too much
};

/// One physics scene: the PhysX scene, the bodies in it that move transforms, and what it has to report to scripts.
///
///     if (PhysicsSceneRecord* scene = GetPhysicsSceneForGameObject(gameObject))
///         scene->GetPxScene()->addActor(*actor);
///
/// PhysicsSimulation.h steps it. Main thread only; a step's jobs and batches of queries read it meanwhile.
class PhysicsSceneRecord
{
public:
    static constexpr int32_t kMaxSubdivisions = 16; ///< PhysX takes 256 regions

    explicit PhysicsSceneRecord(uint32_t handle) : m_Handle(handle) {}
    PhysicsSceneRecord(const PhysicsSceneRecord&) = delete;
    ~PhysicsSceneRecord() { Release(); }

    void CreatePxScene(const PhysicsSettings& settings);
    /// Releases everything but the handle. Components must have left the scene before.
    void Release();

    uint32_t GetHandle() const { return m_Handle; }
    physx::PxScene* GetPxScene() const { return m_Scene; }
    physx::PxControllerManager* GetControllerManager() const { return m_ControllerManager; }

    /// Whether the scene has neither colliders nor bodies of any kind.
    bool IsEmpty() const;
    /// Divides the world's bounds into as many regions to each side, at most kMaxSubdivisions.
    void RebuildBroadphaseRegions(const AABB& worldBounds, int32_t subdivisions);

    // --- Bodies, by how deep their transforms lie: parents are written before their children ---

    static constexpr int32_t kMaxDepth = 63; ///< deeper bodies are in the last list, too

    /// Adds a body, or moves it when it is there already, but in another depth.
    void AddBody(Rigidbody& body);
    void RemoveBody(Rigidbody& body); ///< harmless when it isn't there
    template <class Function>
    void ForEachBody(Function function) const
    {
        for (const dynamic_array<Rigidbody*>& bodies : m_Bodies)
            for (Rigidbody* body : bodies)
                std::invoke(function, *body);
    }

    /// Bodies whose colliders have changed. Each counts once, however many colliders it has: see
    /// Rigidbody::NotifyShapesChanged.
    IntrusiveList<Rigidbody> bodiesToWeigh;

    /// Bodies that are shown between two steps. Each body knows the index of its entry.
    dynamic_array<InterpolationEntry>& GetInterpolatedBodies() { return m_InterpolatedBodies; }

    // --- A step ---

    /// Runs PhysX, on the job system if there is much to do, and waits for it.
    void Simulate(float step);

    bool IsSimulating() const { return m_IsSimulating; } ///< from the start of a step until all is reported
    void SetIsSimulating(bool isSimulating) { m_IsSimulating = isSimulating; }
    bool isUnwanted = false; ///< goes as soon as the step is over
    /// The number of steps so far.
    uint32_t GetStepCount() const { return m_StepCount; }

    double lastSimulationTime = 0;
    float lastSimulationDelta = 0;

    // --- What is reported after a step: see Contacts/ ---

    ContactBuffers contacts;
    TriggerPairs triggers;
    dynamic_array<BrokenJoint> brokenJoints{kMemPhysics};

private:
    bool HasLittleToDo() const;

    const uint32_t m_Handle;
    bool m_IsSimulating = false;
    uint32_t m_StepCount = 1;
    physx::PxScene* m_Scene = nullptr;
    physx::PxControllerManager* m_ControllerManager = nullptr;
    PhysicsSceneCallbacks* m_Callbacks = nullptr;
    dynamic_array<uint32_t> m_BroadphaseRegions{kMemPhysics}; // PhysX's handles
    dynamic_array<Rigidbody*> m_Bodies[kMaxDepth + 1];
    dynamic_array<InterpolationEntry> m_InterpolatedBodies{kMemPhysics};
    bool m_RunsInPlace = true; // the last step ran on the main thread alone
    double m_LastWorkTime = 0; // of all threads together
};
