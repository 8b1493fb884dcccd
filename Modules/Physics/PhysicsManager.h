#pragma once

#include "Modules/Physics/DeferredPhysicsMessage.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/AABB.h"

class PhysicMaterial;

constexpr uint32_t kLayerCount = 32;

/// When the default scene is stepped. Known to data and scripts by number.
enum SimulationMode : int32_t
{
    kSimulateInFixedUpdate = 0,
    kSimulateInUpdate = 1, ///< once a frame; nothing is interpolated
    kSimulateByScript = 2
};

/// How forces between bodies that touch or hang together are found.
enum PhysicsSolver : int32_t
{
    kSolverPGS,
    kSolverTGS ///< holds chains together that bear something heavy
};

/// How a scene finds those that are near each other.
enum PhysicsBroadphase : int32_t
{
    kBroadphaseAutomatic,
    kBroadphaseRegions ///< the world's bounds are divided: worldSubdivisions to each side
};

/// A project's settings for its physics. The numbers of the enumerations are PhysX's.
struct PhysicsSettings
{
    Vector3f gravity{0, -9.81F, 0};
    PPtr<PhysicMaterial> defaultMaterial;

    // These count for bodies and shapes that are made from now on.
    float sleepThreshold = 0.005F;
    float defaultContactOffset = 0.01F;
    float defaultMaxDepenetrationVelocity = 10;
    float defaultMaxAngularSpeed = 50;
    int32_t defaultSolverIterations = 6; ///< 1 to 255, like the next
    int32_t defaultSolverVelocityIterations = 1;

    // These are for scenes. All but the first take effect when a scene is made.
    float bounceThreshold = 2;
    bool enableAdaptiveForce = false;
    bool enableEnhancedDeterminism = false;
    bool enableUnifiedHeightmaps = true; ///< kept for scripts: PhysX knows no others
    int32_t contactsGeneration = 1;      ///< kept for scripts, too
    int32_t contactPairsMode = 0;        ///< bits: 1 kinematic with kinematic bodies, 2 with static colliders
    int32_t frictionType = 0;
    int32_t solverType = kSolverPGS;
    int32_t broadphaseType = kBroadphaseAutomatic;
    AABB worldBounds{Vector3f::kZero, Vector3f(250, 250, 250)};
    int32_t worldSubdivisions = 8;

    SimulationMode simulationMode = kSimulateInFixedUpdate;
    bool autoSyncTransforms = false; ///< transforms count at each look at the physics, not only at each step
    bool queriesHitBackfaces = false;
    bool queriesHitTriggers = true;
    bool improvedPatchFriction = false;
    // These tell which collisions scripts hear of, and how.
    bool invokeCollisionCallbacks = true;
    bool reuseCollisionCallbacks = false;

    float clothInterCollisionDistance = 0.1F;
    float clothInterCollisionStiffness = 0.2F;
    bool clothInterCollisionSettingsToggle = false;
    Vector3f clothGravity{0, -9.81F, 0};
};

/// The project's physics settings, and what all parts of the 3D physics share.
///
///     const float offset = GetPhysicsManager().GetSettings().defaultContactOffset;
///     GetPhysicsManager().SetGravity(Vector3f(0, -1.6F, 0));
///
/// Settings reach what exists already only where the setter says so. Main thread only, except for reading.
class PhysicsManager final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(PhysicsManager, GlobalGameManager, 55)
    DECLARE_OBJECT_TRANSFER()

public:
    PhysicsManager(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    const PhysicsSettings& GetSettings() const { return m_Settings; }

    void SetGravity(const Vector3f& gravity); ///< wakes all bodies
    void SetBounceThreshold(float threshold);
    void SetSleepThreshold(float threshold);
    void SetDefaultContactOffset(float offset);
    void SetDefaultMaxDepenetrationVelocity(float velocity);
    void SetDefaultMaxAngularSpeed(float speed);
    void SetDefaultSolverIterations(int32_t count);
    void SetDefaultSolverVelocityIterations(int32_t count);
    void SetSimulationMode(SimulationMode mode);
    void SetAutoSyncTransforms(bool automatic, bool report);
    void SetQueriesHitTriggers(bool hit) { m_Settings.queriesHitTriggers = hit; }
    void SetQueriesHitBackfaces(bool hit) { m_Settings.queriesHitBackfaces = hit; }
    void SetImprovedPatchFriction(bool improved); ///< of all materials
    void SetInvokeCollisionCallbacks(bool invoke);
    void SetReuseCollisionCallbacks(bool reuse);
    void SetClothGravity(const Vector3f& gravity);
    void SetClothInterCollisionDistance(float distance);
    void SetClothInterCollisionStiffness(float stiffness);
    void SetClothInterCollisionSettingsToggle(bool isOn) { m_Settings.clothInterCollisionSettingsToggle = isOn; }

    /// Gives the material of shapes without one the values of the project's default material.
    void ApplyDefaultMaterial();

    /// Divides the world again for the broadphase. Only projects that divide it need this.
    void RebuildBroadphaseRegions(const AABB& worldBounds, int32_t subdivisions);

    // --- Which layers collide ---

    /// The layers that collide with this one, as a bit for each.
    uint32_t GetLayerCollisionMask(uint32_t layer) const { return m_LayerCollisionMatrix[layer]; }
    void IgnoreLayerCollision(int32_t layer1, int32_t layer2, bool ignore);
    bool GetIgnoreLayerCollision(int32_t layer1, int32_t layer2) const;

    // --- Batches of queries: see Queries/BatchQueries.h ---

    void AddPendingQueryFence(const JobFence& fence) { m_PendingQueryFences.push_back(fence); }
    /// Waits for batches of queries. Call it before anything changes in PhysX.
    void SyncBatchQueries();

    /// Has a message logged before the next step, with the place of its object.
    void QueueDeferredMessage(DeferredPhysicsMessage& message) { m_DeferredMessages.PushBack(message.node); }
    void FlushDeferredMessages();

private:
    template <class T>
    bool Store(T& setting, const T& value);
    template <class T>
    void StoreWithPhysics(T& setting, const T& value);

    PhysicsSettings m_Settings;
    dynamic_array<uint32_t> m_LayerCollisionMatrix; // a row for each layer
    IntrusiveList<DeferredPhysicsMessage> m_DeferredMessages;
    dynamic_array<JobFence> m_PendingQueryFences{kMemPhysics};
};

inline PhysicsManager* GetPhysicsManagerPtr()
{
    return static_cast<PhysicsManager*>(GetManagerFromContext(kPhysicsManager));
}
/// The manager, which is there from the loading of the global managers on.
inline PhysicsManager& GetPhysicsManager()
{
    return *GetPhysicsManagerPtr();
}

inline void SyncBatchQueries()
{
    if (PhysicsManager* manager = GetPhysicsManagerPtr())
        manager->SyncBatchQueries();
}
