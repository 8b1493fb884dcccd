#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Joints/JointLimitsPhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>

// How a body hangs on the one above it. PhysX is told everything after each change.

// --- Frames ---

void ArticulationBody::UpdateJointFrames()
{
    PxArticulationJointReducedCoordinate* joint = GetInboundJoint();
    if (!joint)
        return;
    const Transform &transform = GetTransform(), &parent = GetParentInPhysX()->GetTransform();
    if (m_MatchAnchors)
    {
        m_ParentAnchorPosition = parent.InverseTransformPoint(transform.TransformPoint(m_AnchorPosition));
        m_ParentAnchorRotation = Conjugate(parent.GetRotation()) * transform.GetRotation() * m_AnchorRotation;
    }
    const auto makeFrame = [](const Transform& space, const Vector3f& position, const Quaternionf& rotation)
    {
        const Vector3f way = space.TransformVector(position); // a mere scale would know no skew
        return ToPx(RotateVectorByQuat(Conjugate(space.GetRotation()), way), NormalizeSafe(rotation));
    };
    const PxTransform frame = makeFrame(transform, m_AnchorPosition, m_AnchorRotation);
    const PxTransform parentFrame = makeFrame(parent, m_ParentAnchorPosition, m_ParentAnchorRotation);
    if (frame.isValid() && parentFrame.isValid())
    {
        joint->setChildPose(frame);
        joint->setParentPose(parentFrame);
    }
    if (m_MatchAnchors)
        SetJointState(kJointPositions, {}); // or an arm that is bent would leap as far again
}

namespace
{
constexpr float kSmallestChange = 1e-5F;

bool IsSame(const Vector3f& a, const Vector3f& b)
{
    return SqrMagnitude(a - b) <= kSmallestChange * kSmallestChange;
}

/// Quaternions of opposite signs are the same rotation.
bool IsSame(const Quaternionf& a, const Quaternionf& b)
{
    const Quaternionf less = a - b, more = a + b;
    return std::min(Dot(less, less), Dot(more, more)) <= kSmallestChange * kSmallestChange;
}
} // namespace

template <class T>
void ArticulationBody::SetAnchor(T& anchor, const T& value)
{
    if (IsSame(anchor, value))
        return;
    Store(anchor, value);
    SyncBatchQueries();
    UpdateJointFrames();
    WakeUp();
}
template void ArticulationBody::SetAnchor(Vector3f&, const Vector3f&);
template void ArticulationBody::SetAnchor(Quaternionf&, const Quaternionf&);

void ArticulationBody::SetMatchAnchors(bool match)
{
    if (m_MatchAnchors == match)
        return;
    Store(m_MatchAnchors, match);
    if (match)
        UpdateJointFrames();
}

// --- Ways to go ---

namespace
{
using LinkJoint = PxArticulationJointReducedCoordinate;

constexpr PxArticulationAxis::Enum kAllAxes[] = {PxArticulationAxis::eSWING1, PxArticulationAxis::eSWING2,
                                                 PxArticulationAxis::eTWIST,  PxArticulationAxis::eX,
                                                 PxArticulationAxis::eY,      PxArticulationAxis::eZ};

struct Axis
{
    PxArticulationAxis::Enum axis;
    ArticulationDofLock lock;
    const ArticulationDrive& drive;
};

bool IsAngular(PxArticulationAxis::Enum axis)
{
    return axis < PxArticulationAxis::eX;
}

void ApplyDrive(LinkJoint& joint, PxArticulationAxis::Enum axis, const ArticulationDrive& drive)
{
    const bool isKnown = drive.driveType >= kDriveByForce && drive.driveType <= kDriveAtVelocity;
    const auto type = PxArticulationDriveType::Enum(isKnown ? drive.driveType : int32_t(kDriveByForce));
    const float stiffness = drive.driveType == kDriveToTarget ? 1 : drive.stiffness;
    const float damping = drive.driveType == kDriveAtVelocity ? 1 : drive.damping;
    const bool isAngular = IsAngular(axis);
    joint.setDrive(axis, stiffness, damping, drive.forceLimit, type);
    joint.setDriveTarget(axis, isAngular ? ToRadians(drive.target) : drive.target);
    joint.setDriveVelocity(axis, isAngular ? ToRadians(drive.targetVelocity) : drive.targetVelocity);
}

void ApplyAxis(LinkJoint& joint, const Axis& axis)
{
    joint.setMotion(axis.axis, PxArticulationMotion::Enum(axis.lock));
    const ArticulationDrive& drive = axis.drive;
    if (axis.lock == kDofLimited && IsAngular(axis.axis))
        joint.setLimit(axis.axis, ToRadians(drive.lowerLimit), ToRadians(drive.upperLimit));
    else if (axis.lock == kDofLimited)
        joint.setLimit(axis.axis, drive.lowerLimit, drive.upperLimit);
    ApplyDrive(joint, axis.axis, drive);
}
} // namespace

void ArticulationBody::UpdateJoint(bool wakeUp)
{
    LinkJoint* joint = GetInboundJoint();
    if (!joint)
        return;
    SyncBatchQueries();
    joint->setFrictionCoefficient(m_JointFriction);
    m_Link->setLinearDamping(m_LinearDamping);
    m_Link->setAngularDamping(m_AngularDamping);

    const bool isKnown = m_Joint.type >= kPrismaticArticulation && m_Joint.type <= kSphericalArticulation;
    joint->setJointType(isKnown ? PxArticulationJointType::Enum(m_Joint.type) : PxArticulationJointType::eFIX);
    for (PxArticulationAxis::Enum axis : kAllAxes)
        joint->setMotion(axis, PxArticulationMotion::eLOCKED);

    const JointSettings& s = m_Joint;
    Axis linear[] = {{PxArticulationAxis::eX, s.linearX, s.xDrive},
                     {PxArticulationAxis::eY, s.linearY, s.yDrive},
                     {PxArticulationAxis::eZ, s.linearZ, s.zDrive}};
    Axis angular[] = {{PxArticulationAxis::eTWIST, s.twist, s.xDrive},
                      {PxArticulationAxis::eSWING1, s.swingY, s.yDrive},
                      {PxArticulationAxis::eSWING2, s.swingZ, s.zDrive}};
    const auto isFree = [](const Axis& axis) { return axis.lock != kDofLocked; };
    if (s.type == kPrismaticArticulation)
    {
        Axis* chosen = std::find_if(std::begin(linear), std::end(linear), isFree);
        if (chosen == std::end(linear))
            (chosen = linear)->lock = kDofFree;
        ApplyAxis(*joint, *chosen);
    }
    else if (s.type == kRevoluteArticulation)
    {
        if (!isFree(angular[0]))
            angular[0].lock = kDofFree;
        ApplyAxis(*joint, angular[0]);
    }
    else if (s.type == kSphericalArticulation)
    {
        const bool isLocked = std::none_of(std::begin(angular), std::end(angular), isFree);
        for (Axis& axis : angular)
        {
            if (isLocked)
                axis.lock = kDofFree;
            ApplyAxis(*joint, axis);
        }
    }
    if (wakeUp)
        WakeUp();
}

/// Changes a setting that decides in how many ways the joint can move. In a scene, PhysX would close all joints of the
/// articulation then, and a hinge that becomes a ball joint would come to no number.
template <class T>
void ArticulationBody::SetFreedom(T& setting, T value)
{
    if (setting == value)
        return;
    SyncBatchQueries();
    const bool wasInScene = m_Link && LeaveScene();
    Store(setting, value);
    UpdateJoint(false);
    if (wasInScene)
        AddToScene();
}

void ArticulationBody::SetJointType(ArticulationJointType type)
{
    if ((type == kPrismaticArticulation) != (m_Joint.type == kPrismaticArticulation))
        SetJointState(kJointPositions, {}); // metres are no angles
    SetFreedom(m_Joint.type, type);
}

void ArticulationBody::SetLock(ArticulationDofLock JointSettings::*which, ArticulationDofLock lock)
{
    SetFreedom(m_Joint.*which, lock);
}

void ArticulationBody::SetDrive(ArticulationDrive JointSettings::*which, ArticulationDrive drive)
{
    if (IsRefused(drive.IsFinite()))
        return;
    drive.OrderLimits();
    Store(m_Joint.*which, drive);
    UpdateJoint(true);
}

ArticulationDrive* ArticulationBody::SelectDrive(int32_t axis)
{
    ArticulationDrive* const drives[] = {&m_Joint.xDrive, &m_Joint.yDrive, &m_Joint.zDrive};
    return m_Articulation && axis >= 0 && axis < 3 ? drives[axis] : nullptr;
}

/// Smaller changes of a drive's value do nothing.
static constexpr float kSmallestDriveChange = 1e-6F;

void ArticulationBody::SetDriveValue(int32_t axis, float ArticulationDrive::*which, float value)
{
    ArticulationDrive* drive = SelectDrive(axis);
    if (!drive || std::abs(drive->*which - value) < kSmallestDriveChange)
        return;
    ArticulationDrive changed = *drive;
    changed.*which = value;
    if (IsRefused(changed.IsFinite()))
        return;
    *drive = changed;
    UpdateJoint(true);
    ReportObjectChanged(this);
}

void ArticulationBody::SetDriveLimits(int32_t axis, float lower, float upper)
{
    ArticulationDrive* drive = SelectDrive(axis);
    if (!drive || (std::abs(drive->lowerLimit - lower) < kSmallestDriveChange &&
                   std::abs(drive->upperLimit - upper) < kSmallestDriveChange))
        return;
    if (IsRefused(!std::isnan(lower) && !std::isnan(upper)))
        return;
    drive->lowerLimit = lower;
    drive->upperLimit = upper;
    drive->OrderLimits();
    UpdateJoint(true);
    ReportObjectChanged(this);
}

void ArticulationBody::SetJointFriction(float friction)
{
    Store(m_JointFriction, friction);
    if (LinkJoint* joint = GetInboundJoint())
        joint->setFrictionCoefficient(friction);
}

float ArticulationBody::GetMaxJointVelocity() const
{
    const LinkJoint* joint = GetInboundJoint();
    return joint ? joint->getMaxJointVelocity() : 0;
}

void ArticulationBody::SetMaxJointVelocity(float velocity)
{
    if (LinkJoint* joint = GetInboundJoint())
        joint->setMaxJointVelocity(velocity);
}
