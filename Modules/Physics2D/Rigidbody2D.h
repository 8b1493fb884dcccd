#pragma once

#include "Modules/Physics2D/MovementState2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Component.h"

class Collider2D;
class Joint2D;
class PhysicsMaterial2D;
class PhysicsSceneWorld;
struct RootMotionData;

// Data and scripts know these by number.

enum RigidbodyType2D : int32_t
{
    kDynamicRigidbody = 0,
    kKinematicRigidbody = 1,
    kStaticRigidbody = 2 ///< as is every other number
};

enum RigidbodyConstraints2D : int32_t
{
    kFreezePositionX2D = 1,
    kFreezePositionY2D = 2,
    kFreezeRotation2D = 4
};

enum RigidbodySleepMode2D : int32_t
{
    kNeverSleep2D = 0,
    kStartAwake2D = 1,
    kStartAsleep2D = 2
};

enum RigidbodyInterpolation2D : int32_t
{
    kDontInterpolate2D = 0,
    kInterpolate2D = 1, ///< the transform goes from the pose before the last step to the one after it
    kExtrapolate2D = 2  ///< the transform is where the body may be by now
};

enum CollisionDetectionMode2D : int32_t
{
    kDetectDiscrete2D = 0,
    kDetectContinuous2D = 1 ///< never passes through anything
};

enum ForceMode2D : int32_t
{
    kForce2D = 0,  ///< acts over the whole next step
    kImpulse2D = 1 ///< acts at once
};

/// Makes its game object move in the plane of x and y, as forces and contacts tell. All 2D colliders on the game object
/// and below it, down to the next body, are the body's.
///
///     Rigidbody2D* body = gameObject.GetComponent<Rigidbody2D>();
///     body->SetVelocity(Vector2f(0, 5));
///     body->AddForce(Vector2f(10, 0), kForce2D); // counts in the next step
///
/// The transform follows after each step, and keeps its depth and its tilt; a transform that somebody moves takes the
/// body along. While its game object is active, it has a body in the world of its physics scene. Without one, it stores
/// its settings, and what needs a body does nothing. Angles are in degrees, as scripts have them. Main thread only, not
/// while a scene is stepped.
class Rigidbody2D final : public Component
{
    DECLARE_NATIVE_CLASS(Rigidbody2D, Component, 50)
    DECLARE_OBJECT_TRANSFER()

public:
    Rigidbody2D(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;

    // --- Its place among others ---

    PhysicsBody2D* GetBody() const { return m_Body; }
    PhysicsSceneWorld* GetPhysicsScene() const { return m_PhysicsScene; }
    /// The next body up the hierarchy. A static body has none.
    Rigidbody2D* GetParentBody() const { return m_ParentBody; }
    MovementState2D& GetMovementState() { return m_MovementState; }
    ListNode<Rigidbody2D>& GetSceneNode() { return m_SceneNode; }
    /// Makes the solver's body, which joints need before this one awakes.
    void EnsurePhysicsBody();
    /// Called when the transform, or one above it, has another parent.
    void HierarchyChanged();
    /// Finds the body of a game object, or the next one above it. Only active game objects count.
    static Rigidbody2D* FindAttachedRigidbody(const GameObject& gameObject, const Rigidbody2D* ignored = nullptr);

    /// The colliders of the body, in the order of their instance IDs.
    dynamic_array<Collider2D*> GetAttachedColliders() const;
    /// Decides again about the contacts of all its colliders.
    void RecalculateContacts();

    // --- Settings. Each setter tells those who follow changes. ---

    RigidbodyType2D GetBodyType() const { return m_BodyType; }
    bool IsStatic() const { return m_BodyType != kDynamicRigidbody && m_BodyType != kKinematicRigidbody; }
    void SetBodyType(RigidbodyType2D type) { SetBodyType(type, false); }
    bool GetSimulated() const { return m_Simulated; }
    /// Sets whether the body takes part in the simulation. While it doesn't, its colliders and joints stay out of it at
    /// little cost. When it takes part again, it begins where the transform is.
    void SetSimulated(bool simulated);
    bool GetUseFullKinematicContacts() const { return m_UseFullKinematicContacts; }
    void SetUseFullKinematicContacts(bool use); ///< a kinematic body then also touches others that are not dynamic

    float GetMass() const { return m_MassSettings.mass; }
    void SetMass(float mass);
    bool GetUseAutoMass() const { return m_MassSettings.useAutoMass; }
    void SetUseAutoMass(bool use); ///< the mass is that of its colliders
    float GetDrag() const { return m_LinearDrag; }
    void SetDrag(float drag);
    float GetAngularDrag() const { return m_AngularDrag; }
    void SetAngularDrag(float drag);
    float GetGravityScale() const { return m_GravityScale; }
    void SetGravityScale(float scale);
    PPtr<PhysicsMaterial2D> GetMaterial() const { return m_Material; }
    void SetMaterial(PPtr<PhysicsMaterial2D> material); ///< for colliders that have none
    uint32_t GetIncludeLayers() const { return m_IncludeLayers.m_Bits; }
    void SetIncludeLayers(uint32_t layers);
    uint32_t GetExcludeLayers() const { return m_ExcludeLayers.m_Bits; }
    void SetExcludeLayers(uint32_t layers);
    int32_t GetConstraints() const { return m_Constraints; }
    void SetConstraints(int32_t constraints); ///< RigidbodyConstraints2D
    bool GetFreezeRotation() const { return m_Constraints & kFreezeRotation2D; }
    void SetFreezeRotation(bool freeze);
    RigidbodyInterpolation2D GetInterpolation() const { return m_Interpolate; }
    void SetInterpolation(RigidbodyInterpolation2D interpolation);
    CollisionDetectionMode2D GetCollisionDetectionMode() const { return m_CollisionDetection; }
    void SetCollisionDetectionMode(CollisionDetectionMode2D mode);
    RigidbodySleepMode2D GetSleepMode() const { return m_SleepingMode; }
    void SetSleepMode(RigidbodySleepMode2D mode);
    /// Makes the body kinematic while somebody drags it about.
    void SetDragBehaviour(bool isDragged);

    // --- Where it is ---

    Vector2f GetPosition() const;
    void SetPosition(const Vector2f& position);
    float GetRotation() const;
    void SetRotation(float degrees);
    void SetRotationFromQuaternion(const Quaternionf& rotation);
    /// Moves the body there during the next step. It pushes what is in the way.
    void MovePosition(const Vector2f& position);
    void MoveRotation(float degrees);
    void MoveRotationFromQuaternion(const Quaternionf& rotation);

    // These convert between the world and the body. Vectors are only turned.
    Vector2f GetPoint(const Vector2f& worldPoint) const;
    Vector2f GetRelativePoint(const Vector2f& bodyPoint) const;
    Vector2f GetVector(const Vector2f& worldVector) const;
    Vector2f GetRelativeVector(const Vector2f& bodyVector) const;

    // --- Motion ---

    Vector2f GetVelocity() const;
    void SetVelocity(const Vector2f& velocity);
    float GetAngularVelocity() const;
    void SetAngularVelocity(float degreesPerSecond);
    Vector2f GetPointVelocity(const Vector2f& worldPoint) const;
    Vector2f GetRelativePointVelocity(const Vector2f& bodyPoint) const;

    bool IsSleeping() const { return m_Body && !m_Body->IsAwake(); }
    void Sleep();
    void WakeUp();

    // These push the body, if it is dynamic. Torques are in the solver's units, radians.
    void AddForce(const Vector2f& force, ForceMode2D mode);
    void AddRelativeForce(const Vector2f& force, ForceMode2D mode);
    void AddForceAtPosition(const Vector2f& force, const Vector2f& position, ForceMode2D mode);
    void AddTorque(float torque, ForceMode2D mode);
    Vector2f GetTotalForce() const { return m_Body ? m_Body->force : Vector2f::kZero; } ///< of all since the last step
    void SetTotalForce(const Vector2f& force);
    float GetTotalTorque() const { return m_Body ? m_Body->torque : 0; }
    void SetTotalTorque(float torque);

    // The centre of mass and the inertia are those of the colliders until somebody sets them.
    Vector2f GetCenterOfMass() const;
    void SetCenterOfMass(const Vector2f& center);
    Vector2f GetWorldCenterOfMass() const;
    float GetInertia() const;
    void SetInertia(float inertia);

    // --- For the Physics2DManager ---

    /// Called when the transform was moved, turned, scaled or animated since the last step, by itself or with a parent.
    void FollowTransform(bool hasMoved, bool hasTurned, bool hasScaled, bool isAnimated, bool isItself);
    /// Called after a step. Brings the transform to where the body is, and ends the body's moves.
    void WriteBackPose(uint64_t excludedSystems);
    void HandleRootMotion(RootMotionData* motion);

private:
    void CreateBody();
    void ApplySettings();
    void SetBodyType(RigidbodyType2D type, bool force);
    PhysicsBodyType2D GetSolverType() const;
    void RejoinScene();
    void UpdateParentBody(const Rigidbody2D* ignored = nullptr);
    void UpdateParentOfDescendants(const Rigidbody2D* ignored);

    Transform2D GetPose() const;
    void Place(const Vector2f& position, float angle);
    void TurnTo(float angle, const Quaternionf& rotation);
    void MoveToAngle(float angle);
    void CancelMoves(); ///< those that wait for the next step
    void FinishMoves();
    void ResetPoses();
    void TakePoseOfTransform(); ///< puts the body where its transform is
    void MoveTo(const Pose2D& pose, bool hasMoved, bool hasTurned);
    void GoAlong(const Pose2D& seen, bool hasTurned, bool isAnimated);
    void ResetInvalidPose();
    dynamic_array<Joint2D*> GetJoints() const;
    void RebuildJoints();
    bool CanFeelForce() const;
    bool CanMove(const char* operation) const;

    // Stored
    BodyMassSettings2D m_MassSettings; // its centre and inertia are only in clones
    float m_LinearDrag = 0;
    float m_AngularDrag = 0.05F;
    float m_GravityScale = 1;
    bool m_Simulated = true;
    bool m_UseFullKinematicContacts = false;
    int32_t m_Constraints = 0;
    RigidbodyInterpolation2D m_Interpolate = kDontInterpolate2D;
    RigidbodySleepMode2D m_SleepingMode = kStartAwake2D;
    CollisionDetectionMode2D m_CollisionDetection = kDetectDiscrete2D;
    RigidbodyType2D m_BodyType = kDynamicRigidbody;
    PPtr<PhysicsMaterial2D> m_Material;
    BitField m_IncludeLayers;
    BitField m_ExcludeLayers;

    PhysicsBody2D* m_Body = nullptr;
    PhysicsSceneWorld* m_PhysicsScene = nullptr;
    Rigidbody2D* m_ParentBody = nullptr;
    ListNode<Rigidbody2D> m_SceneNode{this};
    MovementState2D m_MovementState{*this};
};

/// How far a rotation turns about z, in radians.
float GetAngle2D(const Quaternionf& rotation);
/// Turns a rotation about the world's z axis, so that it has this angle. Its tilt stays.
Quaternionf WithAngle2D(const Quaternionf& rotation, float angle);
