#pragma once

#include "Modules/Physics/Articulations/ArticulationJointSettings.h"
#include "Modules/Physics/Bodies/PendingForces.h"
#include "Modules/Physics/PhysX.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Behaviour.h"

#include <span>

class Joint;
class Transform;

/// The quantities that an articulation tells of its joints. They are PhysX's numbers, except for the last.
enum ArticulationQuantity : uint32_t
{
    kJointPositions = PxArticulationCache::ePOSITION,
    kJointVelocities = PxArticulationCache::eVELOCITY,
    kJointAccelerations = PxArticulationCache::eACCELERATION,
    kJointForces = PxArticulationCache::eFORCE,
    kDriveForces = 128
};

/// Has a value for each way that one joint can go. Turns are in radians. Scripts have the same struct.
struct ArticulationReducedSpace
{
    float values[3] = {};
    int32_t dofCount = 0;
};

/// A link of a robot arm, a crane or another chain of bodies whose joints never give way.
///
/// The body belongs to the next one up the hierarchy, by a joint that its own settings describe; without any, it is the
/// root of an articulation:
///
///     using S = ArticulationJointSettings;
///     auto* arm = armObject.GetComponent<ArticulationBody>(); // its parent has one, too
///     arm->SetJointType(kRevoluteArticulation);
///     arm->SetDrive(&S::xDrive, {.stiffness = 1000, .damping = 100, .target = 90});
///
/// Colliders on its game object and below, down to the next body, are the body's. The transform follows after each
/// step. Whenever a body comes, goes or gets another parent, all joints of its articulation stop. They stay as far open
/// as they were, but its own and those below are rebuilt, and count from where they are then.
///
/// Velocities, limits of speed and what concerns the solver live in PhysX alone: while the body isn't simulated, they
/// are 0, and setting them does nothing. Main thread only.
class ArticulationBody final : public Behaviour
{
    DECLARE_NATIVE_CLASS(ArticulationBody, Behaviour, 171741748)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointSettings = ArticulationJointSettings;

    ArticulationBody(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void SupportedMessagesDidChange(uint32_t messageMask) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- The articulation ---

    PxArticulationLink* GetLink() const { return m_Link; } ///< null while there is none
    void HierarchyChanged();                               ///< the transform, or one above it, has another parent
    /// Called after a step. Brings the transform to where the link is. Systems of the mask don't hear of it.
    void WriteBackPose(uint64_t excludedSystems);
    bool IsRoot() const { return !FindParentBody(); }
    int32_t GetIndex() const; ///< -1 while it isn't simulated. Parents have smaller ones than their children

    IntrusiveList<Joint> m_ConnectedJoints; ///< joints of Rigidbodies that hang on this body

    bool GetImmovable() const { return m_Immovable; }
    void SetImmovable(bool immovable); ///< roots only, while they are simulated
    void TeleportRoot(const Vector3f& position, const Quaternionf& rotation);

    // --- The joint ---

    const JointSettings& GetJointSettings() const { return m_Joint; }
    void SetJointType(ArticulationJointType type);
    void SetLock(ArticulationDofLock JointSettings::*which, ArticulationDofLock lock);
    void SetDrive(ArticulationDrive JointSettings::*which, ArticulationDrive drive);
    // These take an axis by its number: x, y, z. Other numbers do nothing, and so do all of them while there is no
    // articulation.
    void SetDriveValue(int32_t axis, float ArticulationDrive::*which, float value);
    void SetDriveLimits(int32_t axis, float lower, float upper);

    // The place of the joint, in this body's space and in that of its parent.
    const Vector3f& GetAnchorPosition() const { return m_AnchorPosition; }
    void SetAnchorPosition(const Vector3f& position) { SetAnchor(m_AnchorPosition, position); }
    const Quaternionf& GetAnchorRotation() const { return m_AnchorRotation; }
    void SetAnchorRotation(const Quaternionf& rotation) { SetAnchor(m_AnchorRotation, rotation); }
    const Vector3f& GetParentAnchorPosition() const { return m_ParentAnchorPosition; }
    void SetParentAnchorPosition(const Vector3f& position) { SetAnchor(m_ParentAnchorPosition, position); }
    const Quaternionf& GetParentAnchorRotation() const { return m_ParentAnchorRotation; }
    void SetParentAnchorRotation(const Quaternionf& rotation) { SetAnchor(m_ParentAnchorRotation, rotation); }
    bool GetMatchAnchors() const { return m_MatchAnchors; } ///< the parent's follows from this body's
    void SetMatchAnchors(bool match);

    float GetJointFriction() const { return m_JointFriction; }
    void SetJointFriction(float friction);
    float GetMaxJointVelocity() const;
    void SetMaxJointVelocity(float velocity);

    // --- Motion ---

    Vector3f GetVelocity() const;
    void SetVelocity(const Vector3f& velocity);
    Vector3f GetAngularVelocity() const;
    void SetAngularVelocity(const Vector3f& velocity);
    Vector3f GetPointVelocity(const Vector3f& worldPoint) const;
    Vector3f GetRelativePointVelocity(const Vector3f& offset) const; ///< along the world's axes
    Vector3f GetClosestPoint(const Vector3f& point) const;           ///< on its colliders

    // These concern the whole articulation.
    bool IsSleeping() const;
    void Sleep();
    void WakeUp();

    void AddForce(const Vector3f& force, ForceMode mode);
    void AddRelativeForce(const Vector3f& force, ForceMode mode); ///< in its origin, along its own axes
    void AddTorque(const Vector3f& torque, ForceMode mode);
    void AddRelativeTorque(const Vector3f& torque, ForceMode mode);
    void AddForceAtPosition(const Vector3f& force, const Vector3f& position, ForceMode mode); ///< force or impulse
    /// The sum of all forces since the last step, as one force that lasts for `step` seconds.
    Vector3f GetAccumulatedForce(float step) const;
    Vector3f GetAccumulatedTorque(float step) const;

    // --- Settings ---

    float GetMass() const { return m_Mass; }
    void SetMass(float mass);
    void UpdateMassAndInertia(); ///< call it after its colliders have changed
    bool GetAutomaticCenterOfMass() const { return m_ImplicitCom; }
    void SetAutomaticCenterOfMass(bool automatic);
    void ResetCenterOfMass();
    Vector3f GetCenterOfMass() const;
    void SetCenterOfMass(const Vector3f& center); ///< turns the automatic one off
    Vector3f GetWorldCenterOfMass() const;
    bool GetAutomaticInertiaTensor() const { return m_ImplicitTensor; }
    void SetAutomaticInertiaTensor(bool automatic);
    void ResetInertiaTensor();
    Vector3f GetInertiaTensor() const;
    void SetInertiaTensor(const Vector3f& tensor); ///< turns the automatic one off
    Quaternionf GetInertiaTensorRotation() const;
    void SetInertiaTensorRotation(const Quaternionf& rotation); ///< turns the automatic one off

    /// PhysX multiplies this and the other by the time step: with 50 steps a second, 50 is a Rigidbody's drag of 1.
    float GetLinearDamping() const { return m_LinearDamping; }
    void SetLinearDamping(float damping);
    float GetAngularDamping() const { return m_AngularDamping; }
    void SetAngularDamping(float damping);
    bool GetUseGravity() const;
    void SetUseGravity(bool useGravity);
    int32_t GetCollisionDetectionMode() const { return m_CollisionDetectionMode; } ///< CollisionDetectionMode
    void SetCollisionDetectionMode(int32_t mode);
    uint32_t GetIncludeLayers() const { return m_IncludeLayers.m_Bits; }
    void SetIncludeLayers(uint32_t layers) { SetLayers(m_IncludeLayers, layers); }
    uint32_t GetExcludeLayers() const { return m_ExcludeLayers.m_Bits; }
    void SetExcludeLayers(uint32_t layers) { SetLayers(m_ExcludeLayers, layers); }

    float GetMaxAngularVelocity() const;
    void SetMaxAngularVelocity(float velocity);
    float GetMaxLinearVelocity() const;
    void SetMaxLinearVelocity(float velocity);
    float GetMaxDepenetrationVelocity() const;
    void SetMaxDepenetrationVelocity(float velocity);
    // These concern the whole articulation.
    float GetSleepThreshold() const;
    void SetSleepThreshold(float threshold);
    int32_t GetSolverIterations() const;
    void SetSolverIterations(int32_t count);
    int32_t GetSolverVelocityIterations() const;
    void SetSolverVelocityIterations(int32_t count);

    // --- All joints at once ---
    //
    // Lists have 6 values for the root, if it can move, which are always 0; then those of each body by its index. What
    // returns false has changed nothing: the body isn't simulated, or the size is wrong.

    int32_t GetDofCount() const; ///< how many ways the joint can go
    ArticulationReducedSpace GetJointState(ArticulationQuantity quantity) const;
    void SetJointState(ArticulationQuantity quantity, const ArticulationReducedSpace& state);
    bool GetJointValues(ArticulationQuantity quantity, dynamic_array<float>& values) const;
    bool SetJointValues(ArticulationQuantity quantity, std::span<const float> values);
    /// Finds where each body's values begin. `total` is the number of all values.
    bool GetDofStartIndices(dynamic_array<int32_t>& starts, int32_t& total) const;
    /// Reads a drive's target or its velocity, for all joints.
    bool GetDriveValues(float ArticulationDrive::*which, dynamic_array<float>& values) const;
    bool SetDriveValues(float ArticulationDrive::*which, std::span<const float> values);

    // The forces in the joints that hold against one influence.
    bool GetJointGravityForces(dynamic_array<float>& forces) const;
    bool GetJointCoriolisCentrifugalForces(dynamic_array<float>& forces) const;
    bool GetJointExternalForces(float step, dynamic_array<float>& forces) const;
    /// The forces that give this body's joint such an acceleration.
    ArticulationReducedSpace GetJointForcesForAcceleration(const ArticulationReducedSpace& acceleration) const;
    /// Gets the matrix that leads from the velocities of the joints to those of the bodies.
    bool GetDenseJacobian(int32_t& rows, int32_t& columns, dynamic_array<float>& elements) const;

private:
    struct Layout;
    template <class T>
    void Store(T& setting, const T& value)
    {
        if (setting == value)
            return;
        setting = value;
        ReportObjectChanged(this);
    }

    // The articulation
    bool IsSimulated() const { return m_Link && m_Articulation->getScene(); }
    bool IsActiveBody() const { return GetEnabled() && IsAddedToManager(); }
    ArticulationBody* FindParentBody() const;
    ArticulationBody* GetParentInPhysX() const;
    void CreateArticulation();
    void CreateLink(ArticulationBody* parent);
    void CreateLinksBelow(const Transform& transform);
    void Rebuild(ArticulationBody* parent);
    void Release();
    void AddToScene();
    bool LeaveScene();
    void RememberJoints() const;
    void ResumeJoints() const;
    static ArticulationBody* BuildChain(const Transform& transform);
    static void ReattachBodiesBelow(const Transform& transform);

    // The joint
    PxArticulationJointReducedCoordinate* GetInboundJoint() const;
    void UpdateJoint(bool wakeUp);
    void UpdateJointFrames();
    template <class T>
    void SetAnchor(T& anchor, const T& value);
    template <class T>
    void SetFreedom(T& setting, T value);
    ArticulationDrive* SelectDrive(int32_t axis);

    // The body
    bool IsRefused(bool isFinite) const;
    void ApplyMassFrame();
    void KeepTensor();
    void SetLayers(BitField& layers, uint32_t bits);
    bool CanFeelForce(const Vector3f& force, const Vector3f& position = Vector3f::kZero) const;
    PendingForces& GetPendingForces();
    const PendingForces* FindPendingForces(float step) const;
    template <class Compute>
    bool ComputeForces(PxArticulationCacheFlags state, Compute compute, dynamic_array<float>& forces) const;

    PxArticulationReducedCoordinate* m_Articulation = nullptr; // all its bodies share it
    PxArticulationLink* m_Link = nullptr;
    PendingForces m_PendingForces;
    ArticulationReducedSpace m_LastPosition; // of the joint, while its articulation is in no scene

    // Stored
    float m_Mass = 1;
    Vector3f m_ParentAnchorPosition = Vector3f::kZero;
    Quaternionf m_ParentAnchorRotation = kFromXToY;
    Vector3f m_AnchorPosition = Vector3f::kZero;
    Quaternionf m_AnchorRotation = kFromXToY;
    bool m_MatchAnchors = true;
    JointSettings m_Joint;
    float m_LinearDamping = 0.05F;
    float m_AngularDamping = 0.05F;
    float m_JointFriction = 0.05F;
    Vector3f m_CenterOfMass = Vector3f::kZero;
    Vector3f m_InertiaTensor = Vector3f::kOne;
    Quaternionf m_InertiaRotation = Quaternionf::kIdentity;
    BitField m_IncludeLayers;
    BitField m_ExcludeLayers;
    bool m_ImplicitCom = true;
    bool m_ImplicitTensor = true;
    bool m_Immovable = false;
    bool m_UseGravity = true;
    int32_t m_CollisionDetectionMode = 0;

    static constexpr Quaternionf kFromXToY{0, 0, 0.70710677F, 0.70710677F};
};
