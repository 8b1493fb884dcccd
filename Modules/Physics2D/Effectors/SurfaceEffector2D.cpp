#include "Modules/Physics2D/Effectors/SurfaceEffector2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(SurfaceEffector2D, "Physics2D")

template <class TransferFunction>
void SurfaceEffector2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.speed, "m_Speed");
    transfer.Transfer(m_Settings.speedVariation, "m_SpeedVariation");
    transfer.Transfer(m_Settings.forceScale, "m_ForceScale");
    transfer.Transfer(m_Settings.useContactForce, "m_UseContactForce");
    transfer.Transfer(m_Settings.useFriction, "m_UseFriction");
    transfer.Transfer(m_Settings.useBounce, "m_UseBounce");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(SurfaceEffector2D)

void SurfaceSettings2D::Limit()
{
    LimitSetting2D(speed, -kLargestSetting2D);
    LimitSetting2D(speedVariation, -kLargestSetting2D);
    LimitSetting2D(forceScale, 0, 1);
}

void SurfaceEffector2D::AdjustMaterials(const EffectorContact2D& contact)
{
    if (contact.GetOther().isSensor)
        return;
    if (!m_Settings.useFriction)
        contact.contact->friction = 0;
    if (!m_Settings.useBounce)
        contact.contact->restitution = 0;
}

void SurfaceEffector2D::SettingsChanged(const Settings& old)
{
    if (old.useFriction != m_Settings.useFriction || old.useBounce != m_Settings.useBounce)
        RefreshContactMaterials();
}

void SurfaceEffector2D::Apply(float)
{
    for (const EffectorContact2D& contact : GetContacts())
    {
        if (contact.GetOther().isSensor || contact.contact->manifold.pointCount == 0)
            continue;
        const WorldManifold2D points = contact.GetPoints();
        const float speed = m_Random.Vary(m_Settings.speed, m_Settings.speedVariation);
        PhysicsBody2D& body = contact.GetOtherBody();
        if (!body.IsDynamic())
            continue;
        const Vector2f tangent = RightNormal(points.normal);
        const float missing = speed - Dot(tangent, body.linearVelocity);
        const Vector2f impulse = tangent * (missing * m_Settings.forceScale * body.mass);
        if (!body.IsAwake())
            body.WakeUp();
        body.linearVelocity += impulse * body.inverseMass;
        if (!m_Settings.useContactForce)
            continue;
        const Vector2f arm = points.points[0] - body.GetWorldCenter();
        // Behind a wall a ball turns in place, until its surface runs along with the belt.
        if (body.angularVelocity * Cross(arm, tangent) * missing < missing * missing)
            body.angularVelocity += Cross(arm, impulse) * body.inverseInertia;
    }
}
