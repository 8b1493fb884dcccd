#pragma once

#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/Vector3f.h"

/// Pushes and turns the body of its game object in every fixed step.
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

    Vector3f m_Force = Vector3f::kZero;         ///< along the world's axes, like the torque
    Vector3f m_RelativeForce = Vector3f::kZero; ///< along the body's axes
    Vector3f m_Torque = Vector3f::kZero;
    Vector3f m_RelativeTorque = Vector3f::kZero;

private:
    BehaviourListNode m_FixedUpdateNode{this};
};
