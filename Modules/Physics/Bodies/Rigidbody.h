#pragma once

#include "Modules/Physics/Bodies/PendingForces.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Quaternionf.h"

class Collider;
class Joint;
class MeshCollider;
class PhysicsSceneRecord;
struct InterpolationEntry;
struct RaycastHit;
struct RootMotionData;
enum QueryTriggerInteraction : int32_t;
template <class T>
class dynamic_array;
namespace physx
{
class PxRigidDynamic;
class PxTransform;
class PxVehicleNoDrive;
struct PxWheelQueryResult;
} // namespace physx

/// The axes along which and about which a body is frozen. An OR of them is stored. Positions are along the world's
/// axes, rotations about the axes of the body's inertia.
enum RigidbodyConstraints : int32_t
{
    kFreezePositionX = 2,
    kFreezePositionY = 4,
    kFreezePositionZ = 8,
    kFreezePosition = 14,
    kFreezeRotationX = 16,
    kFreezeRotationY = 32,
    kFreezeRotationZ = 64,
    kFreezeRotation = 112,
};

enum CollisionDetectionMode : int32_t
{
    kDetectDiscrete = 0,
    kDetectContinuous = 1,        ///< no tunnelling through what is static
    kDetectContinuousDynamic = 2, ///< nor through other bodies
    kDetectContinuousSpeculative = 3
};

enum RigidbodyInterpolation : uint8_t
{
    kDontInterpolate = 0,
    kInterpolate = 1, ///< is shown between the last two steps
    kExtrapolate = 2  ///< is shown where it may be by now
};

/// Makes its game object fall, fly and bump into things. All colliders on the game object and below it, down to the
/// next body, are the body's.
///
///     Rigidbody* body = gameObject.GetComponent<Rigidbody>();
///     body->SetVelocity(Vector3f(0, 5, 0));
///     body->AddForce(Vector3f(10, 0, 0), kForce); // counts in the next step
///
/// The transform follows after each step; a transform that somebody moves takes the body along. A kinematic body only
/// goes where it is put, and pushes others. Main thread only.
///
/// It always has an actor in PhysX, which is in the scene while the game object is active. What operations refuse is
/// logged, and changes nothing.
class Rigidbody final : public Component
{
    DECLARE_NATIVE_CLASS(Rigidbody, Component, 54)
    DECLARE_OBJECT_TRANSFER()

public:
    Rigidbody(MemLabelId label, ObjectCreationMode mode) : Component(label, mode) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void SupportedMessagesDidChange(uint32_t messageMask) override;
    void Deactivate(DeactivateOperation operation) override;

    static void InitializeClass();

    // --- Actor and scene, for colliders and joints ---

    /// Makes the actor, or takes it into the scene or out of it. Nothing happens when it is there already.
    void Create(bool addToScene);
    /// Releases the actor. With `reattachColliders`, its colliders find another body or become static.
    void ReleaseActor(bool reattachColliders);
    physx::PxRigidDynamic* GetActor() const { return m_Actor; }
    PhysicsSceneRecord* GetPhysicsScene() const { return m_PhysicsScene; } ///< null while it is in none
    bool IsInScene() const { return m_InScene; }

    /// Adds a mesh collider that is not convex. It must be made again whenever the body becomes kinematic, or ceases to
    /// be so.
    void AddNonConvexCollider(ListNode<MeshCollider>& node);
    /// Called when the colliders have other shapes than before. What that means for the mass is found out before
    /// somebody looks, at the next step at the latest.
    void NotifyShapesChanged();
    void UpdateMassProperties();
    void NotifyVehicleShapesChanged();

    Rigidbody* GetParentBody() const { return m_ParentBody; } ///< the next one up the hierarchy
    int32_t GetSceneDepth() const { return m_SceneDepth; }    ///< how deep the transform lies
    void HierarchyChanged();                                  ///< the transform, or one above it, has another parent

    // --- Pose ---

    /// The position of the actor. After a change, the transform gets there in the next step at the latest.
    Vector3f GetPosition() const;
    Quaternionf GetRotation() const;
    /// Moves the body at once. A kinematic body in a scene gets there in the next step, unless it should `teleport`.
    void SetPosition(const Vector3f& position, bool teleport = true, bool followsTransform = false);
    void SetRotation(const Quaternionf& rotation, bool teleport = true, bool followsTransform = false);
    /// Moves a kinematic body there during the next step. It pushes what is in the way.
    void MovePosition(const Vector3f& position);
    void MoveRotation(const Quaternionf& rotation);
    void Move(const Vector3f& position, const Quaternionf& rotation);

    /// Places the actor where the transform is.
    void SyncPoseFromTransform();
    /// Called for a transform that somebody has moved. Does nothing when the actor is there already.
    void PushTransformToActor(bool teleport);
    /// Called after a step. Brings the transform to where the actor is. Systems of the mask don't hear of it.
    void WriteBackPose(uint64_t excludedSystems);
    void ApplyConstraints(); ///< holds what is frozen
    void HandleRootMotion(RootMotionData* motion);

    /// Brings the transform to that pose, and nothing else. Systems of the mask don't hear of it.
    void ShowAt(const physx::PxTransform& pose, uint64_t excludedSystems);
    /// Called when a script has moved the transform: where it wants the body. While that is shown between two steps, a
    /// script that moves it along one axis, as to keep it in a plane, leaves the others to the physics. Or else a hero
    /// would run half as fast at 144 frames a second.
    Vector3f TakePlaceOfTransform();
    /// Called before a step for a body that was shown on its way. Brings the transform back, unless a script has put it
    /// elsewhere: heroes turn whom a script turns in each frame, and swords stay in their hands. A kinematic body that
    /// follows its transform gets there in the step, or else lifts would throw off their crates.
    void EndWay();
    physx::PxTransform GetPoseAfter(float seconds) const; ///< if nothing stops the actor

    // --- Motion ---

    Vector3f GetVelocity() const;
    void SetVelocity(const Vector3f& velocity);
    Vector3f GetAngularVelocity() const;
    void SetAngularVelocity(const Vector3f& velocity);
    Vector3f GetPointVelocity(const Vector3f& worldPoint) const;
    Vector3f GetRelativePointVelocity(const Vector3f& offset) const; ///< along the world's axes

    bool IsSleeping() const;
    /// Puts the body to sleep until something that is awake touches it.
    void Sleep();
    void WakeUp();
    bool CanBeWoken() const { return m_Actor && m_InScene && !m_IsKinematic; }

    // --- Forces: only bodies that are in a scene and not kinematic feel them ---

    void AddForce(const Vector3f& force, ForceMode mode);
    void AddRelativeForce(const Vector3f& force, ForceMode mode);
    void AddTorque(const Vector3f& torque, ForceMode mode);
    void AddRelativeTorque(const Vector3f& torque, ForceMode mode);
    void AddForceAtPosition(const Vector3f& force, const Vector3f& position, ForceMode mode);
    /// Pushes the body away from an explosion, and less so further away. `upwards` lets it begin that much deeper.
    void AddExplosionForce(float force, const Vector3f& position, float radius, float upwards, ForceMode mode);
    /// The sum of all forces since the last step, as one force that lasts for `step` seconds.
    Vector3f GetAccumulatedForce(float step) const;
    Vector3f GetAccumulatedTorque(float step) const;

    // --- Settings ---

    float GetMass() const;
    void SetMass(float mass);
    void SetDensity(float density); ///< sets the mass that its present colliders have at this density
    float GetDrag() const;
    void SetDrag(float drag);
    float GetAngularDrag() const;
    void SetAngularDrag(float drag);
    bool GetUseGravity() const;
    void SetUseGravity(bool useGravity);
    bool GetIsKinematic() const { return m_IsKinematic; }
    void SetIsKinematic(bool isKinematic);
    int32_t GetConstraints() const { return m_Constraints; }
    void SetConstraints(int32_t constraints); ///< RigidbodyConstraints
    bool GetFreezeRotation() const { return (m_Constraints & kFreezeRotation) == kFreezeRotation; }
    void SetFreezeRotation(bool freeze);
    CollisionDetectionMode GetCollisionDetectionMode() const { return m_CollisionDetection; }
    void SetCollisionDetectionMode(CollisionDetectionMode mode);
    bool GetDetectCollisions() const { return m_DetectCollisions; }
    void SetDetectCollisions(bool detect);
    uint8_t GetInterpolation() const { return m_Interpolate; }
    void SetInterpolation(uint8_t interpolation);
    uint32_t GetIncludeLayers() const { return m_IncludeLayers.m_Bits; }
    void SetIncludeLayers(uint32_t layers);
    uint32_t GetExcludeLayers() const { return m_ExcludeLayers.m_Bits; }
    void SetExcludeLayers(uint32_t layers);

    // Where the mass lies, and how. What is automatic follows from the colliders.
    bool GetAutomaticCenterOfMass() const { return m_ImplicitCom; }
    void SetAutomaticCenterOfMass(bool automatic);
    Vector3f GetCenterOfMass() const;
    void SetCenterOfMass(const Vector3f& center); ///< turns the automatic one off
    Vector3f GetWorldCenterOfMass() const;
    bool GetAutomaticInertiaTensor() const { return m_ImplicitTensor; }
    void SetAutomaticInertiaTensor(bool automatic);
    Vector3f GetInertiaTensor() const;
    void SetInertiaTensor(const Vector3f& tensor); ///< turns the automatic one off
    Quaternionf GetInertiaTensorRotation() const;
    void SetInertiaTensorRotation(const Quaternionf& rotation); ///< turns the automatic one off

    // Only the actor keeps these; without one they are 0.
    float GetMaxDepenetrationVelocity() const;
    void SetMaxDepenetrationVelocity(float velocity);
    float GetMaxLinearVelocity() const;
    void SetMaxLinearVelocity(float velocity);
    float GetMaxAngularVelocity() const;
    void SetMaxAngularVelocity(float velocity);
    float GetSleepThreshold() const;
    void SetSleepThreshold(float threshold);
    int32_t GetSolverIterations() const;
    void SetSolverIterations(int32_t count);
    int32_t GetSolverVelocityIterations() const;
    void SetSolverVelocityIterations(int32_t count);

    // --- Queries ---

    /// Finds the closest point on the boxes around its colliders. Without an actor, it returns false and writes
    /// nothing.
    bool ClosestPointOnBounds(const Vector3f& point, Vector3f& closest, float& squaredDistance) const;
    /// Finds the first thing that the body would hit on its way.
    bool SweepTest(const Vector3f& direction, float distance, QueryTriggerInteraction triggers, RaycastHit& hit) const;
    dynamic_array<RaycastHit> SweepTestAll(const Vector3f& direction, float distance,
                                           QueryTriggerInteraction triggers) const;

    IntrusiveList<Joint> m_ConnectedJoints; ///< of other game objects: they take hold of each new actor

    // --- For the vehicles module ---

    physx::PxVehicleNoDrive* m_Vehicle = nullptr;       ///< of its wheel colliders; null without any
    physx::PxWheelQueryResult* m_VehicleData = nullptr; ///< for each wheel
    int32_t m_VehicleIndex = -1;                        ///< in the scene
    bool m_HasAutomaticSprungMasses = true;

private:
    friend class PhysicsSceneRecord;

    /// The actor, with its mass where it belongs. Null without one.
    physx::PxRigidDynamic* GetWeighedActor() const;
    bool CanFeelForce(const Vector3f& force, const Vector3f& position = Vector3f::kZero) const;
    PendingForces& GetPendingForces();
    const PendingForces* FindPendingForces(float step) const;

    dynamic_array<Collider*> CopyNonConvexColliders() const;
    void ApplySettings();
    void ApplyMassFrame();
    void FreezeMotion(); ///< the part of ApplyConstraints that moves nothing
    void KeepTensor();
    void UpdateSprungMasses();
    void UpdateJoints();
    InterpolationEntry* GetInterpolationEntry() const; ///< null unless the body is shown between two steps
    void UpdateInterpolationRegistration();
    void RemoveInterpolationEntry();
    /// Called when the body jumps, also a kinematic one with its transform. Shown on its way, it would hardly get on
    /// when a script moves it from where it sees it.
    void RestartInterpolation();
    void SetKinematicTarget(const physx::PxTransform& target, bool followsTransform);
    physx::PxTransform GetKinematicTarget() const;
    void UpdateParentBody(const Rigidbody* excluded = nullptr);
    void UpdateParentOfDescendants(const Rigidbody* excluded);

    // The body in PhysX
    physx::PxRigidDynamic* m_Actor = nullptr;
    PhysicsSceneRecord* m_PhysicsScene = nullptr;
    bool m_InScene = false;
    bool m_KinematicFollowsTransform = false; // the transform leads, also after a step
    bool m_DetectCollisions = true;
    int32_t m_SceneDepth = -1; // in the scene's lists
    uint32_t m_SceneIndex = 0;
    int32_t m_InterpolationIndex = -1; // in the scene
    Rigidbody* m_ParentBody = nullptr;
    IntrusiveList<MeshCollider> m_NonConvexColliders;
    ListNode<Rigidbody> m_WeighingNode{this};
    PendingForces m_PendingForces;

    // Stored
    float m_Mass = 1;
    float m_Drag = 0;
    float m_AngularDrag = 0.05F;
    Vector3f m_CenterOfMass = Vector3f::kZero;
    Vector3f m_InertiaTensor = Vector3f::kOne;
    Quaternionf m_InertiaRotation = Quaternionf::kIdentity;
    BitField m_IncludeLayers;
    BitField m_ExcludeLayers;
    bool m_ImplicitCom = true;
    bool m_ImplicitTensor = true;
    bool m_UseGravity = true;
    bool m_IsKinematic = false;
    uint8_t m_Interpolate = kDontInterpolate;
    int32_t m_Constraints = 0;
    CollisionDetectionMode m_CollisionDetection = kDetectDiscrete;
};
