#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/Vector3f.h"

class Rigidbody;

/// Pushes and turns the body of its game object in every fixed step. Where the physics goes by another clock, it does
/// so in every step of that.
class ConstantForce final : public Behaviour
{
    DECLARE_NATIVE_CLASS(ConstantForce, Behaviour, 75)
    DECLARE_OBJECT_TRANSFER()

public:
    ConstantForce(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void Reset() override;
    void FixedUpdate() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    /// Called before a step of a physics scene that no fixed step of the game has made.
    static void PushBodiesIn(uint32_t physicsScene);

    Vector3f m_Force = Vector3f::kZero;         ///< along the world's axes, like the torque
    Vector3f m_RelativeForce = Vector3f::kZero; ///< along the body's axes
    Vector3f m_Torque = Vector3f::kZero;
    Vector3f m_RelativeTorque = Vector3f::kZero;

private:
    void Push(Rigidbody& body) const;

    BehaviourListNode m_FixedUpdateNode{this};
    ListNode<ConstantForce> m_Node{this};
};
