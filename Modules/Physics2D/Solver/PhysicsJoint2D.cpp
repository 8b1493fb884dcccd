#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsDistanceJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsFixedJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsFrictionJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsHingeJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsMaxDistanceJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsPulleyJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsRelativeJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsSliderJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsTargetJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsWheelJoint2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

#include <algorithm>
#include <numbers>

/// Calls `function` with null pointers to the joint class of the type and to its definition.
template <class Function>
static auto WithJointClass(JointType2D type, const Function& function)
{
#define ENGINE_JOINT(Name)                                                                                             \
    case JointType2D::k##Name:                                                                                         \
        return function(static_cast<Physics##Name##Joint2D*>(nullptr), static_cast<Name##JointDef2D*>(nullptr));
    switch (type)
    {
        ENGINE_JOINT(Hinge)
        ENGINE_JOINT(Slider)
        ENGINE_JOINT(Distance)
        ENGINE_JOINT(Pulley)
        ENGINE_JOINT(Target)
        ENGINE_JOINT(Wheel)
        ENGINE_JOINT(Fixed)
        ENGINE_JOINT(Friction)
        ENGINE_JOINT(MaxDistance)
        ENGINE_JOINT(Relative)
    }
#undef ENGINE_JOINT
    __builtin_unreachable();
}

PhysicsJoint2D* PhysicsJoint2D::Create(const JointDef2D& definition, BlockAllocator2D& allocator)
{
    return WithJointClass(definition.type,
                          [&]<class Joint, class Definition>(Joint*, Definition*) -> PhysicsJoint2D*
                          { return allocator.New<Joint>(static_cast<const Definition&>(definition)); });
}

void PhysicsJoint2D::Destroy(PhysicsJoint2D* joint, BlockAllocator2D& allocator)
{
    WithJointClass(joint->type, [&]<class Joint, class Definition>(Joint*, Definition*)
                   { allocator.Delete(static_cast<Joint*>(joint)); });
}

PhysicsJoint2D::PhysicsJoint2D(const JointDef2D& definition, const Vector2f& anchorA, const Vector2f& anchorB)
    : type(definition.type)
    , collideConnected(definition.collideConnected)
    , bodyA(*definition.bodyA)
    , bodyB(*definition.bodyB)
    , joint(definition.joint)
    , localAnchorA(anchorA)
    , localAnchorB(anchorB)
{
}

Vector2f PhysicsJoint2D::GetAnchorA() const
{
    return bodyA.transform.Apply(localAnchorA);
}

Vector2f PhysicsJoint2D::GetAnchorB() const
{
    return bodyB.transform.Apply(localAnchorB);
}

float PhysicsJoint2D::GetTranslationAlong(const Vector2f& localAxisA) const
{
    return Dot(GetAnchorB() - GetAnchorA(), bodyA.transform.rotation.Apply(localAxisA));
}

float PhysicsJoint2D::GetSpeedAlong(const Vector2f& localAxisA) const
{
    const Vector2f anchorA = GetAnchorA();
    const Vector2f anchorB = GetAnchorB();
    const Vector2f axis = bodyA.transform.rotation.Apply(localAxisA);
    return Dot(anchorB - anchorA, Cross(bodyA.angularVelocity, axis)) +
           Dot(axis, bodyB.GetVelocityAt(anchorB) - bodyA.GetVelocityAt(anchorA));
}

bool PhysicsJoint2D::HasBadImpulses() const
{
    const Vector2f force = GetReactionForce(1);
    return !AreUsable(force.x, force.y, GetReactionTorque(1));
}

void PhysicsJoint2D::WakeBodies()
{
    bodyA.WakeUp();
    bodyB.WakeUp();
}

void PhysicsJoint2D::PrepareIsland()
{
    islandIndexA = bodyA.islandIndex;
    islandIndexB = bodyB.islandIndex;
    mA = bodyA.inverseMass;
    mB = bodyB.inverseMass;
    iA = bodyA.inverseInertia;
    iB = bodyB.inverseInertia;
    localCenterA = bodyA.sweep.localCenter;
    localCenterB = bodyB.sweep.localCenter;
    linearFactorsA = bodyA.linearFactors;
    linearFactorsB = bodyB.linearFactors;
}

void PhysicsJoint2D::TellTension(const SolverData2D& data) const
{
    if (GetReactionTorque(1) != 0)
        return;
    // In the last step, as force * dt * dt. Half of it will do, even for links that are pulled at both ends.
    const Vector2f pull = 0.5F * data.step.dt * GetReactionForce(1);
    const auto tell = [&](int32_t body, const Vector2f& ownPull, const Vector2f& lever)
    {
        SolverPosition2D& position = data.positions[body];
        position.leastInertia = std::max(position.leastInertia, Dot(ownPull, position.rotation.Apply(lever)));
    };
    tell(islandIndexA, -pull, localAnchorA - localCenterA);
    tell(islandIndexB, pull, localAnchorB - localCenterB);
}

void PhysicsJoint2D::LimitTurnsUnderTension(const SolverData2D& data)
{
    iA = std::min(iA, 1 / data.positions[islandIndexA].leastInertia);
    iB = std::min(iB, 1 / data.positions[islandIndexB].leastInertia);
}

PhysicsJoint2D::Velocities::Velocities(const PhysicsJoint2D& ownJoint, const SolverData2D& ownData)
    : vA(ownData.velocities[ownJoint.islandIndexA].v)
    , vB(ownData.velocities[ownJoint.islandIndexB].v)
    , wA(ownData.velocities[ownJoint.islandIndexA].w)
    , wB(ownData.velocities[ownJoint.islandIndexB].w)
    , joint(ownJoint)
    , data(ownData)
{
}

PhysicsJoint2D::Velocities::~Velocities()
{
    if (!AreUsable(vA.x, vA.y, wA, vB.x, vB.y, wB))
        return;
    data.velocities[joint.islandIndexA] = {Scale(vA, joint.linearFactorsA), wA};
    data.velocities[joint.islandIndexB] = {Scale(vB, joint.linearFactorsB), wB};
}

Vector2f PhysicsJoint2D::UpdateLeverArms(const SolverData2D& data)
{
    const SolverPosition2D& a = GetPositionA(data);
    const SolverPosition2D& b = GetPositionB(data);
    rA = a.rotation.Apply(localAnchorA - localCenterA);
    rB = b.rotation.Apply(localAnchorB - localCenterB);
    return b.c + rB - a.c - rA;
}

void PhysicsJoint2D::Move(const SolverData2D& data, const Vector2f& P, float LA, float LB) const
{
    if (!AreUsable(P.x, P.y, LA, LB))
        return;
    SolverPosition2D& a = GetPositionA(data);
    SolverPosition2D& b = GetPositionB(data);
    a.c -= Scale(mA * P, linearFactorsA);
    a.SetAngle(a.a - iA * LA);
    b.c += Scale(mB * P, linearFactorsB);
    b.SetAngle(b.a + iB * LB);
}

void PhysicsJoint2D::MoveAt(const SolverData2D& data, const Vector2f& P, float L) const
{
    Move(data, P, Cross(rA, P) + L, Cross(rB, P) + L);
}

Mat22 PhysicsJoint2D::GetPointMatrix() const
{
    const float mixed = -iA * rA.x * rA.y - iB * rB.x * rB.y;
    return {Vector2f(mA + mB + iA * rA.y * rA.y + iB * rB.y * rB.y, mixed),
            Vector2f(mixed, mA + mB + iA * rA.x * rA.x + iB * rB.x * rB.x)};
}

Mat33 PhysicsJoint2D::GetPoseMatrix() const
{
    const Mat22 point = GetPointMatrix();
    const float turnX = -rA.y * iA - rB.y * iB;
    const float turnY = rA.x * iA + rB.x * iB;
    Mat33 K;
    K.ex = Vector3f(point.ex.x, point.ex.y, turnX);
    K.ey = Vector3f(point.ey.x, point.ey.y, turnY);
    K.ez = Vector3f(turnX, turnY, GetInertiaSum());
    return K;
}

float PhysicsJoint2D::GetInverseMassAlong(const Vector2f& direction) const
{
    const float turnA = Cross(rA, direction);
    const float turnB = Cross(rB, direction);
    return mA + mB + iA * turnA * turnA + iB * turnB * turnB;
}

PhysicsJoint2D::Spring::Spring(float inverseMass, float error, float frequency, float dampingRatio, float h)
{
    const float m = inverseMass != 0 ? 1 / inverseMass : 0;
    const float omega = 2 * std::numbers::pi_v<float> * frequency;
    const float damping = 2 * m * dampingRatio * omega;
    const float stiffness = m * omega * omega;
    gamma = h * (damping + h * stiffness);
    gamma = gamma != 0 ? 1 / gamma : 0;
    bias = error * h * stiffness * gamma;
    mass = inverseMass + gamma != 0 ? 1 / (inverseMass + gamma) : 0;
}
