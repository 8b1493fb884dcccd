#pragma once

#include "Modules/Physics2D/WithSettings2D.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/BehaviourManager.h"
#include "Runtime/Math/Vector2f.h"

/// Does something in each fixed step of the game, before the 2D physics.
class PhysicsUpdateBehaviour2D : public Behaviour
{
    DECLARE_NATIVE_CLASS(PhysicsUpdateBehaviour2D, Behaviour, 246)
    DECLARE_OBJECT_TRANSFER()

public:
    PhysicsUpdateBehaviour2D(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AddToManager() override;
    void RemoveFromManager() override;

private:
    BehaviourListNode m_UpdateNode{this};
};

struct ConstantForceSettings2D
{
    void Limit();

    Vector2f force = Vector2f::kZero;
    Vector2f relativeForce = Vector2f::kZero; ///< turns with the body
    float torque = 0;                         ///< 180 make a torque of pi
};

/// Pushes its body in each fixed step.
class ConstantForce2D final : public WithSettings2D<PhysicsUpdateBehaviour2D, ConstantForceSettings2D>
{
    DECLARE_NATIVE_CLASS(ConstantForce2D, PhysicsUpdateBehaviour2D, 247)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;

    void FixedUpdate() override;
};
