#pragma once

#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Component.h"

class ArticulationBody;
class Rigidbody;
class Transform;

/// Tells which parts of a joint's frames have to be determined again. The values are bits.
enum JointFrameChange : uint32_t
{
    kJointRotationsChanged = 1,
    kJointPositionsChanged = 2,
    kJointFramesChanged = 3
};

/// Ties the Rigidbody of its game object to another body, or to the world.
///
///     auto* door = gameObject.GetComponent<HingeJoint>();
///     door->SetAxis(Vector3f::kYAxis);
///     door->SetConnectedBody(&frame); // where both are now is where they belong
///
/// While its game object is active, it has a joint in PhysX. The classes derived from it make that and tell it their
/// settings. Both bodies get a frame: the anchor, and the axis as x. The joint breaks when it has to bear too much;
/// scripts hear of it, and then it is gone (see Contacts/PhysicsSceneCallbacks.h).
///
/// A connected body that is switched off leaves the joint, and is back in it when it is switched on. Limits, springs
/// and drives count from where the bodies are then. Main thread only.
class Joint : public Component
{
    DECLARE_NATIVE_CLASS(Joint, Component, 57)

public:
    Joint(MemLabelId label, ObjectCreationMode mode) : Component(label, mode) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;

    /// Makes the joint in PhysX, or hands all settings and both bodies to the one that is there.
    virtual void Create();
    /// Called when the connected body is back. Makes the joint again if both can have it: else, what hangs on a body
    /// would fall for good once that was off for a moment.
    void Reconnect();

    PPtr<Rigidbody> GetConnectedBody() const { return m_ConnectedBody; }
    void SetConnectedBody(PPtr<Rigidbody> body); ///< null is the world
    PPtr<ArticulationBody> GetConnectedArticulationBody() const { return m_ConnectedArticulationBody; }
    void SetConnectedArticulationBody(PPtr<ArticulationBody> body); ///< a connected Rigidbody comes first

    // --- Frames ---

    Vector3f GetAnchor() const { return m_Anchor; }
    void SetAnchor(const Vector3f& anchor); ///< in the space of its own transform, like the axis
    Vector3f GetAxis() const { return m_Axis; }
    void SetAxis(const Vector3f& axis);
    Vector3f GetConnectedAnchor() const { return m_ConnectedAnchor; }
    void SetConnectedAnchor(const Vector3f& anchor); ///< in that of the connected body, or in the world
    /// Whether the connected anchor follows from the anchor.
    bool GetAutoConfigureConnectedAnchor() const { return m_AutoConfigureConnectedAnchor; }
    void SetAutoConfigureConnectedAnchor(bool automatic);

    // --- What all joints have ---

    float GetBreakForce() const { return m_BreakForce; }
    void SetBreakForce(float force);
    float GetBreakTorque() const { return m_BreakTorque; }
    void SetBreakTorque(float torque);
    bool GetEnableCollision() const { return m_EnableCollision; } ///< between its two bodies
    void SetEnableCollision(bool enable);
    bool GetEnablePreprocessing() const { return m_EnablePreprocessing; }
    void SetEnablePreprocessing(bool enable);
    void ApplyPreprocessing(); ///< called again when one of its bodies can turn about other axes than before
    /// The larger it is, the more the own body gives way to the joint: it scales the inverse of the mass that the joint
    /// sees.
    float GetMassScale() const { return m_MassScale; }
    void SetMassScale(float scale);
    float GetConnectedMassScale() const { return m_ConnectedMassScale; }
    void SetConnectedMassScale(float scale);

    /// Reads the force and torque that held the bodies in the last step.
    void GetCurrentForces(Vector3f& force, Vector3f& torque) const;

    PxJoint* GetPhysXJoint() const { return m_Joint; } ///< for tests

protected:
    /// The two actors in PhysX's order: the own body comes first, unless they are swapped. Null is the world.
    struct Actors
    {
        bool operator==(const Actors&) const = default;

        PxRigidActor* first = nullptr;
        PxRigidActor* second = nullptr;
    };
    struct WorldFrame
    {
        Vector3f anchor, axis, normal;
    };

    virtual PxJoint* CreatePhysXJoint(const Actors& actors) = 0;
    /// Hands the stored settings to the PhysX joint.
    virtual void ApplySettings() = 0;
    /// Finds the joint's frame in the world. The base class finds a normal that suits the axis.
    virtual WorldFrame CalculateWorldFrame() const;
    virtual bool AreBodiesSwapped() const { return false; }
    virtual bool LocksTurns() const { return false; } ///< about one axis at least

    /// Makes a frame of the joint's axis and a normal, which is made to fit the axis. Both turn with the transform,
    /// unless they should not.
    WorldFrame MakeWorldFrame(Vector3f normal, bool areAxesInWorldSpace = false) const;

    bool IsActive() const;
    /// The PhysX joint. Null when there is none, or when it is broken.
    PxJoint* GetUsableJoint() const
    {
        return m_Joint && !(m_Joint->getConstraintFlags() & PxConstraintFlag::eBROKEN) ? m_Joint : nullptr;
    }
    /// The PhysX joint as one of this type. Null when it is of another one.
    template <class T>
    T* GetUsableJoint() const
    {
        PxJoint* joint = GetUsableJoint();
        return joint ? joint->is<T>() : nullptr;
    }
    Actors GetActors() const; ///< the actors that the PhysX joint holds
    bool IsHolding(const Actors& actors) const;

    /// Takes both bodies to their scene, and to where their transforms are. Without an own actor, there are none
    /// afterwards.
    Actors PrepareActors();
    /// Makes a PhysX joint with the frames of the one before.
    void ReplacePhysXJoint(const Actors& actors);
    void ReleasePhysXJoint();
    void ApplyCommonSettings();
    void ConnectActors(const Actors& actors);
    void ApplyFrameChange(JointFrameChange change);
    static void Wake(const Actors& actors); ///< those that can sleep
    static void RefilterPair(const Actors& actors);
    bool IsRefused(const Vector3f& v) const; ///< whether it is not finite, which is logged
    void WakeJointActors() const { Wake(GetActors()); }
    const Transform* GetConnectedTransform() const; ///< null is the world
    /// The axis in the space of the own body, which is never mirrored like its parents.
    Vector3f GetAxisOfBody() const;

    /// Every setter begins with this: nobody looks into PhysX any more, and others hear of the change.
    template <class T>
    void Store(T& setting, const T& value)
    {
        SyncBatchQueries();
        if (setting == value)
            return;
        setting = value;
        WakeJointActors();
        ReportObjectChanged(this);
    }

    template <class TransferFunction>
    void TransferConnections(TransferFunction& transfer);
    template <class TransferFunction>
    void TransferAnchors(TransferFunction& transfer, bool hasAxis = true);
    template <class TransferFunction>
    void TransferCommonSettings(TransferFunction& transfer);

    Vector3f m_Anchor = Vector3f::kZero;
    Vector3f m_Axis = Vector3f::kXAxis;

private:
    template <class Body>
    void Connect(PPtr<Body>& connection, PPtr<Body> body);
    PxRigidActor* PrepareConnectedActor();
    void UpdateJointFrames(JointFrameChange change);
    void ApplyBreakForce();
    void ApplyMassScales();
    void SetLocalFrame(PxJointActorIndex::Enum actor, const Transform* transform, const WorldFrame& frame,
                       JointFrameChange change);

    PxJoint* m_Joint = nullptr;
    bool m_AreFramesDirty = true;
    ListNode<Joint> m_ConnectedNode{this}; // in the list of the connected body

    PPtr<Rigidbody> m_ConnectedBody;
    PPtr<ArticulationBody> m_ConnectedArticulationBody;
    bool m_AutoConfigureConnectedAnchor = true;
    Vector3f m_ConnectedAnchor = Vector3f::kZero;
    float m_BreakForce = __builtin_inff();
    float m_BreakTorque = __builtin_inff();
    bool m_EnableCollision = false;
    bool m_EnablePreprocessing = true;
    float m_MassScale = 1;
    float m_ConnectedMassScale = 1;
};
