#pragma once

#include "Modules/Physics2D/WithSettings2D.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/BehaviourManager.h"
#include "Runtime/Math/Vector2f.h"

class PhysicsSceneWorld;
class Rigidbody2D;

/// Does something before each step of the 2D physics: with the fixed steps of the game, or by the clock of its scene.
class PhysicsUpdateBehaviour2D : public Behaviour
{
    DECLARE_NATIVE_CLASS(PhysicsUpdateBehaviour2D, Behaviour, 246)
    DECLARE_OBJECT_TRANSFER()

public:
    PhysicsUpdateBehaviour2D(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AddToManager() override;
    void RemoveFromManager() override;
    void FixedUpdate() final;

    /// Called before a step of a physics scene that no fixed step of the game has made.
    static void PrepareStep(const PhysicsSceneWorld& scene);

protected:
    virtual void BeforeStep(Rigidbody2D& body) = 0;

private:
    BehaviourListNode m_UpdateNode{this};
    ListNode<PhysicsUpdateBehaviour2D> m_Node{this};
};

struct ConstantForceSettings2D
{
    void Limit();

    Vector2f force = Vector2f::kZero;
    Vector2f relativeForce = Vector2f::kZero; ///< turns with the body
    float torque = 0;                         ///< 180 make a torque of pi
};

/// Pushes its body in each step.
class ConstantForce2D final : public WithSettings2D<PhysicsUpdateBehaviour2D, ConstantForceSettings2D>
{
    DECLARE_NATIVE_CLASS(ConstantForce2D, PhysicsUpdateBehaviour2D, 247)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;

protected:
    void BeforeStep(Rigidbody2D& body) override;
};
