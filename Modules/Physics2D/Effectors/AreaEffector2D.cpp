#include "Modules/Physics2D/Effectors/AreaEffector2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(AreaEffector2D, "Physics2D", {.initialize = &AreaEffector2D::InitializeClass})
REGISTER_NATIVE_CLASS(PointEffector2D, "Physics2D")

void AreaEffector2D::InitializeClass()
{
    RegisterAllowNameConversion("AreaEffector2D", "m_ForceDirection", "m_ForceAngle");
}

template <class TransferFunction>
void AreaEffector2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.useGlobalAngle, "m_UseGlobalAngle");
    transfer.Align();
    transfer.Transfer(m_Settings.forceAngle, "m_ForceAngle");
    transfer.Transfer(m_Settings.forceMagnitude, "m_ForceMagnitude");
    transfer.Transfer(m_Settings.forceVariation, "m_ForceVariation");
    TransferEnum(transfer, m_Settings.forceTarget, "m_ForceTarget");
    transfer.Transfer(m_Settings.drag, "m_Drag");
    transfer.Transfer(m_Settings.angularDrag, "m_AngularDrag");
}
IMPLEMENT_OBJECT_TRANSFER(AreaEffector2D)

void AreaSettings2D::Limit()
{
    LimitSetting2D(forceAngle, -kLargestAngle2D, kLargestAngle2D);
    LimitSetting2D(forceMagnitude, -kLargestSetting2D);
    LimitSetting2D(forceVariation, -kLargestSetting2D);
    LimitSetting2D(drag, 0);
    LimitSetting2D(angularDrag, 0);
}

/// Treats unknown numbers in stored data as a selection of rigid bodies.
static void CheckSelection(EffectorSelection2D& selection)
{
    if (selection > kSelectCollider2D)
        selection = kSelectRigidbody2D;
}

void AreaEffector2D::CheckConsistency()
{
    WithSettings2D::CheckConsistency();
    CheckSelection(m_Settings.forceTarget);
}

void AreaEffector2D::Apply(float step)
{
    const float magnitude = m_Random.Vary(m_Settings.forceMagnitude, m_Settings.forceVariation);
    const float ownAngle = m_Settings.useGlobalAngle ? 0 : GetAngle2D(GetTransform().GetRotation());
    const Vector2f force =
        Rotation2D(m_Settings.forceAngle * kDegreesToRadians + ownAngle).Apply(Vector2f(magnitude, 0));
    ForEachBody(
        [&](const EffectorContact2D* first, const EffectorContact2D* end)
        {
            PhysicsBody2D& body = first->GetOtherBody();
            Vector2f target = body.GetWorldCenter();
            if (m_Settings.forceTarget != kSelectRigidbody2D)
            {
                AABB2D box = first->GetOtherBox();
                for (const EffectorContact2D* contact = first + 1; contact < end; ++contact)
                    box = box.GetUnion(contact->GetOtherBox());
                target = box.GetCenter();
            }
            PushBody2D(body, force, target);
            BrakeBody2D(body, m_Settings.drag, m_Settings.angularDrag, step);
        });
}

// --- Points ---

template <class TransferFunction>
void PointEffector2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.forceMagnitude, "m_ForceMagnitude");
    transfer.Transfer(m_Settings.forceVariation, "m_ForceVariation");
    transfer.Transfer(m_Settings.distanceScale, "m_DistanceScale");
    TransferEnum(transfer, m_Settings.forceSource, "m_ForceSource");
    TransferEnum(transfer, m_Settings.forceTarget, "m_ForceTarget");
    TransferEnum(transfer, m_Settings.forceMode, "m_ForceMode");
    transfer.Transfer(m_Settings.drag, "m_Drag");
    transfer.Transfer(m_Settings.angularDrag, "m_AngularDrag");
}
IMPLEMENT_OBJECT_TRANSFER(PointEffector2D)

void PointSettings2D::Limit()
{
    constexpr float kSmallestScale = 0.0001F;
    LimitSetting2D(forceMagnitude, -kLargestSetting2D);
    LimitSetting2D(forceVariation, -kLargestSetting2D);
    LimitSetting2D(distanceScale, kSmallestScale);
    LimitSetting2D(drag, 0);
    LimitSetting2D(angularDrag, 0);
}

void PointEffector2D::CheckConsistency()
{
    WithSettings2D::CheckConsistency();
    CheckSelection(m_Settings.forceSource);
    CheckSelection(m_Settings.forceTarget);
    m_Settings.forceMode = std::min(m_Settings.forceMode, kInverseSquaredForce2D);
}

Vector2f PointEffector2D::GetForceAt(const Vector2f& way, float magnitude) const
{
    const Vector2f direction = ToDirection(way);
    const float distance = std::max(Magnitude(way) * m_Settings.distanceScale, 1.0F); // near to it, the force is even
    switch (m_Settings.forceMode)
    {
    case kConstantForce2D:
        return direction * magnitude;
    case kInverseLinearForce2D:
        return direction * (magnitude / distance);
    case kInverseSquaredForce2D:
        return direction * (magnitude / (distance * distance));
    default:
        return direction;
    }
}

void PointEffector2D::Apply(float step)
{
    const float magnitude = m_Random.Vary(m_Settings.forceMagnitude, m_Settings.forceVariation);
    const PhysicsBody2D& ownBody = *GetContacts()[0].GetOwn().body;
    const Vector3f ownPosition = GetTransform().GetPosition();
    const Vector2f ownSource = ownBody.rigidbody ? ownBody.transform.position : Vector2f(ownPosition.x, ownPosition.y);
    ForEachBody(
        [&](const EffectorContact2D* first, const EffectorContact2D* end)
        {
            PhysicsBody2D& body = first->GetOtherBody();
            Vector2f force = Vector2f::kZero, target = Vector2f::kZero;
            for (const EffectorContact2D* contact = first; contact < end; ++contact)
            {
                const Vector2f from =
                    m_Settings.forceSource == kSelectRigidbody2D ? ownSource : contact->GetOwnMiddle();
                const Vector2f to =
                    m_Settings.forceTarget == kSelectRigidbody2D ? body.GetWorldCenter() : contact->GetOtherMiddle();
                force += GetForceAt(to - from, magnitude);
                target += to;
            }
            const float share = 1 / float(end - first);
            PushBody2D(body, force * share, target * share);
            BrakeBody2D(body, m_Settings.drag, m_Settings.angularDrag, step);
        });
}
