#include "Modules/Physics2D/Joints/DistanceJoint2D.h"

#include "Modules/Physics2D/Solver/Constraints/PhysicsDistanceJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsMaxDistanceJoint2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(DistanceJoint2D, "Physics2D")
REGISTER_NATIVE_CLASS(SpringJoint2D, "Physics2D")

static void LimitDistance(float& distance)
{
    constexpr float kShortest = 0.005F;
    LimitSetting2D(distance, kShortest);
}

// --- Rods and ropes ---

template <class TransferFunction>
void DistanceJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.autoConfigureDistance, "m_AutoConfigureDistance");
    transfer.Align();
    transfer.Transfer(m_Settings.distance, "m_Distance");
    transfer.Transfer(m_Settings.maxDistanceOnly, "m_MaxDistanceOnly");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(DistanceJoint2D)

void DistanceSettings2D::Limit()
{
    LimitDistance(distance);
}

void DistanceJoint2D::Reset()
{
    JointWithSettings2D::Reset();
    m_AutoConfigureConnectedAnchor = false;
}

void DistanceJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = FindAnchors(bodies);
    if (m_Settings.autoConfigureDistance)
        m_Settings.distance = FindDistance(anchors, bodies);
    m_Settings.Limit();
    if (m_Settings.maxDistanceOnly)
    {
        MaxDistanceJointDef2D definition;
        definition.localAnchorA = anchors.own;
        definition.localAnchorB = anchors.connected;
        definition.maxLength = m_Settings.distance;
        Create(definition, bodies);
        return;
    }
    DistanceJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.length = m_Settings.distance;
    definition.dampingRatio = 1;
    Create(definition, bodies);
}

void DistanceJoint2D::ApplySettings()
{
    if (m_Settings.maxDistanceOnly)
        GetJoint<PhysicsMaxDistanceJoint2D>()->maxLength = m_Settings.distance;
    else
        GetJoint<PhysicsDistanceJoint2D>()->length = m_Settings.distance;
}

// --- Springs ---

template <class TransferFunction>
void SpringJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.autoConfigureDistance, "m_AutoConfigureDistance");
    transfer.Align();
    transfer.Transfer(m_Settings.distance, "m_Distance");
    transfer.Transfer(m_Settings.dampingRatio, "m_DampingRatio");
    transfer.Transfer(m_Settings.frequency, "m_Frequency");
}
IMPLEMENT_OBJECT_TRANSFER(SpringJoint2D)

void SpringSettings2D::Limit()
{
    LimitDistance(distance);
    LimitSetting2D(dampingRatio, 0, 1);
    LimitSetting2D(frequency, 0);
}

void SpringJoint2D::Reset()
{
    JointWithSettings2D::Reset();
    m_AutoConfigureConnectedAnchor = false;
}

void SpringJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = FindAnchors(bodies);
    if (m_Settings.autoConfigureDistance)
        m_Settings.distance = FindDistance(anchors, bodies);
    m_Settings.Limit();
    DistanceJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.length = m_Settings.distance;
    definition.frequency = m_Settings.frequency;
    definition.dampingRatio = m_Settings.dampingRatio;
    Create(definition, bodies);
}

void SpringJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsDistanceJoint2D>();
    joint.length = m_Settings.distance;
    joint.dampingRatio = m_Settings.dampingRatio;
    joint.frequency = m_Settings.frequency;
}
