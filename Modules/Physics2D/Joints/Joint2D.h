#pragma once

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"
#include "Modules/Physics2D/WithSettings2D.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Behaviour.h"

class PhysicsSceneWorld;
class Rigidbody2D;

/// The consequences when a joint breaks. Known to data and scripts by number.
enum JointBreakAction2D : int32_t
{
    kJointNeverBreaks2D = 0,
    kJointTellsOfBreak2D = 1, ///< scripts hear of it: `void OnJointBreak2D(Joint2D* joint)`
    kJointIsDisabled2D = 2,   ///< scripts hear of it, then the joint is switched off
    kJointIsDestroyed2D = 3   ///< scripts hear of it, then the joint is destroyed
};

/// The two bodies of a joint: the one that has it, and the other one, or the ground.
struct JointBodies2D
{
    PhysicsBody2D& own;
    PhysicsBody2D& connected;
};

/// Ties the Rigidbody2D on its game object to another one, or to the world.
///
/// While it is enabled, and both bodies are there, it has a joint in the solver. But once the other body has been
/// switched off, nothing is held any more, until the component is switched off and on, or connected again. The classes
/// derived from it build that joint, with the settings of now. Some changes reach it; for others it is rebuilt. What a
/// joint can find out by itself, as its length, it finds out each time. Main thread only, not while a scene is stepped.
class Joint2D : public Behaviour
{
    DECLARE_NATIVE_CLASS(Joint2D, Behaviour, 230)
    DECLARE_OBJECT_TRANSFER()

public:
    Joint2D(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}
    static void InitializeClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    Rigidbody2D* GetAttachedRigidbody() const;
    PPtr<Rigidbody2D> GetConnectedBody() const { return m_ConnectedRigidBody; }
    void SetConnectedBody(PPtr<Rigidbody2D> body);
    bool GetEnableCollision() const { return m_EnableCollision; } ///< whether its bodies may touch
    void SetEnableCollision(bool enable);

    // --- Breaking. The limits are forces in the joint; infinite ones hold everything. ---

    float GetBreakForce() const { return m_BreakForce; }
    void SetBreakForce(float force);
    float GetBreakTorque() const { return m_BreakTorque; }
    void SetBreakTorque(float torque);
    JointBreakAction2D GetBreakAction() const { return m_BreakAction; }
    void SetBreakAction(JointBreakAction2D action);
    /// Breaks the joint if the last step was too much for it.
    void BreakIfOverloaded();

    /// Returns how long the last step was in which the joint had to hold its bodies. They may sleep since.
    float GetSolvedStep() const;
    // These tell what it took to hold the bodies during that step, if it was long enough.
    Vector2f GetReactionForce(float step) const;
    float GetReactionTorque(float step) const;

    // --- For bodies ---

    /// Rebuilds the joint, after something else has moved its bodies.
    void Rebuild(bool haveBodiesChanged = false);
    /// Destroys the solver's joint. Called, too, when one of its bodies is about to go.
    virtual void DestroyJoint(bool haveBodiesChanged);

protected:
    /// Builds the solver's joint, through Create. Both bodies exist then.
    virtual void Build(const JointBodies2D& bodies) = 0;
    /// Hands the present settings to the solver's joint.
    virtual void ApplySettings() = 0;
    /// When this is false, the joint ties its body to the world, and always lets them touch.
    virtual bool HasConnectedBody() const { return true; }

    void Create(JointDef2D& definition, const JointBodies2D& bodies);

    /// The solver's joint, or null. T is its type.
    template <class T = PhysicsJoint2D>
    T* GetJoint() const
    {
        return static_cast<T*>(m_Joint);
    }
    /// The scale of the connected body; 1 for the world.
    Vector2f GetConnectedScale() const;
    Vector2f GetOwnScale() const;

    PPtr<Rigidbody2D> m_ConnectedRigidBody;
    bool m_EnableCollision = false;

private:
    PhysicsBody2D* FindConnectedBody() const;
    void TryToBuild();
    void UpdateBreakList();

    float m_BreakForce = __builtin_inff();
    float m_BreakTorque = __builtin_inff();
    JointBreakAction2D m_BreakAction = kJointIsDestroyed2D;

    PhysicsJoint2D* m_Joint = nullptr;
    PhysicsSceneWorld* m_PhysicsScene = nullptr;
    PPtr<Rigidbody2D> m_LastConnectedRigidBody;
    ListNode<Joint2D> m_BreakNode{this}; // in its scene's list of joints that can break
};

/// A joint with settings. They reach the solver's joint, or it is rebuilt.
template <class Base, class SettingsStruct>
class JointWithSettings2D : public WithSettings2D<Base, SettingsStruct>
{
public:
    using typename WithSettings2D<Base, SettingsStruct>::Settings;
    using WithSettings2D<Base, SettingsStruct>::WithSettings2D;

protected:
    /// Whether the solver's joint must be rebuilt after a change.
    virtual bool MustRebuild(const Settings& old) const { return false; }
    /// Whether the bodies' angle counts from where they are now, once it is rebuilt.
    virtual bool AreBodiesToMeasure() const { return false; }

private:
    void SettingsChanged(const Settings& old) override
    {
        if (!this->GetJoint())
            return;
        if (MustRebuild(old))
            return this->Rebuild(AreBodiesToMeasure());
        if (this->GetJoint()->HasBadImpulses())
        {
            const Settings wanted = this->m_Settings; // before the joint finds some out by itself
            this->Rebuild();
            this->m_Settings = wanted;
        }
        if (!this->GetJoint())
            return;
        this->ApplySettings();
        if (old != this->m_Settings)
            this->GetJoint()->WakeBodies(); // they may hang on a rope that is wound up
    }
};

/// The shortest step that tells anything about forces.
constexpr float kShortestJointStep2D = 0.0001F;
