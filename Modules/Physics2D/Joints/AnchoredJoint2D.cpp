#include "Modules/Physics2D/Joints/AnchoredJoint2D.h"

#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <cmath>

REGISTER_ABSTRACT_CLASS(AnchoredJoint2D, "Physics2D")

template <class TransferFunction>
void AnchoredJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_AutoConfigureConnectedAnchor, "m_AutoConfigureConnectedAnchor");
    transfer.Align();
    transfer.Transfer(m_Anchor, "m_Anchor");
    transfer.Transfer(m_ConnectedAnchor, "m_ConnectedAnchor", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(AnchoredJoint2D)

void AnchoredJoint2D::CheckConsistency()
{
    Super::CheckConsistency();
    for (Vector2f* anchor : {&m_Anchor, &m_ConnectedAnchor})
        if (!IsFinite(*anchor))
            *anchor = Vector2f::kZero;
}

void AnchoredJoint2D::Reset()
{
    Super::Reset();
    m_Anchor = m_ConnectedAnchor = Vector2f::kZero;
    m_AutoConfigureConnectedAnchor = true;
}

AnchoredJoint2D::Anchors AnchoredJoint2D::GetStoredAnchors() const
{
    return {Scale(m_Anchor, GetOwnScale()), Scale(m_ConnectedAnchor, GetConnectedScale())};
}

AnchoredJoint2D::Anchors AnchoredJoint2D::FindAnchors(const JointBodies2D& bodies)
{
    Anchors anchors = GetStoredAnchors();
    if (!m_AutoConfigureConnectedAnchor)
        return anchors;
    anchors.connected = bodies.connected.transform.ApplyInverse(bodies.own.transform.Apply(anchors.own));
    const Vector2f scale = GetConnectedScale(); // where the scale is 0, the anchor keeps its old value
    if (scale.x != 0)
        m_ConnectedAnchor.x = anchors.connected.x / scale.x;
    if (scale.y != 0)
        m_ConnectedAnchor.y = anchors.connected.y / scale.y;
    return anchors;
}

float AnchoredJoint2D::FindDistance(const Anchors& anchors, const JointBodies2D& bodies)
{
    return Magnitude(bodies.connected.transform.Apply(anchors.connected) - bodies.own.transform.Apply(anchors.own));
}

// --- Reference angles ---

static float GetDifference(const PhysicsBody2D& a, const PhysicsBody2D& b)
{
    return b.GetAngle() - a.GetAngle();
}

float ReferenceAngle2D::Find(const JointBodies2D& bodies)
{
    const float difference = GetDifference(bodies.own, bodies.connected);
    if (!m_IsKept)
        return difference;
    m_Angle += kFullTurn * std::round((difference - m_Difference) / kFullTurn);
    m_Difference = difference;
    return m_Angle;
}

void ReferenceAngle2D::Keep(const PhysicsJoint2D& joint, float referenceAngle)
{
    m_Angle = referenceAngle;
    m_Difference = GetDifference(joint.bodyA, joint.bodyB);
    m_IsKept = true;
}
