#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(PlatformEffector2D, "Physics2D", {.initialize = &PlatformEffector2D::InitializeClass})

void PlatformEffector2D::InitializeClass()
{
    RegisterAllowNameConversion("PlatformEffector2D", "m_OneWay", "m_UseOneWay");
    RegisterAllowNameConversion("PlatformEffector2D", "m_SideFriction", "m_UseSideFriction");
    RegisterAllowNameConversion("PlatformEffector2D", "m_SideBounce", "m_UseSideBounce");
    RegisterAllowNameConversion("PlatformEffector2D", "m_SideAngleVariance", "m_SideArc");
}

template <class TransferFunction>
void PlatformEffector2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.rotationalOffset, "m_RotationalOffset");
    transfer.Transfer(m_Settings.useOneWay, "m_UseOneWay");
    transfer.Transfer(m_Settings.useOneWayGrouping, "m_UseOneWayGrouping");
    transfer.Align();
    transfer.Transfer(m_Settings.surfaceArc, "m_SurfaceArc");
    transfer.Transfer(m_Settings.useSideFriction, "m_UseSideFriction");
    transfer.Transfer(m_Settings.useSideBounce, "m_UseSideBounce");
    transfer.Align();
    transfer.Transfer(m_Settings.sideArc, "m_SideArc");
}
IMPLEMENT_OBJECT_TRANSFER(PlatformEffector2D)

void PlatformSettings2D::Limit()
{
    for (float* angle : {&rotationalOffset, &surfaceArc, &sideArc})
        if (!std::isfinite(*angle))
            *angle = 0;
    LimitSetting2D(rotationalOffset, -kLargestAngle2D, kLargestAngle2D);
    LimitSetting2D(surfaceArc, 0, 360);
    LimitSetting2D(sideArc, 0, 180);
}

/// Upright on the surface, also when an unevenly scaled parent skews it. Returns false when its game object is too flat
/// to have an upper side.
bool PlatformEffector2D::FindUp(Vector2f& up) const
{
    const auto toWorld = [this](const Vector2f& direction)
    {
        const Vector3f world = GetTransform().TransformVector(Vector3f(direction.x, direction.y, 0));
        return Vector2f(world.x, world.y);
    };
    const Vector2f local = Rotation2D(m_Settings.rotationalOffset * kDegreesToRadians).Apply(Vector2f::kYAxis);
    const Vector2f normal = RightNormal(toWorld(RightNormal(local)));
    const float side = Dot(normal, toWorld(local));
    up = ToDirection(side < 0 ? -normal : normal);
    return side != 0 && SqrMagnitude(up) > 0.5F;
}

/// Whether another collider of the body is on its way through.
bool PlatformEffector2D::IsGroupPassing(const EffectorContact2D& contact) const
{
    for (const ContactEdge2D* edge = contact.GetOtherBody().contacts; edge; edge = edge->next)
    {
        if (!edge->contact->HasFlags(PhysicsContact2D::kHeldDisabled))
            continue;
        for (const PhysicsFixture2D* fixture : {edge->contact->fixtureA, edge->contact->fixtureB})
            if (fixture->collider->GetUsedByEffector() && fixture->collider->FindEffector() == this)
                return true;
    }
    return false;
}

bool PlatformEffector2D::PassesThrough(const EffectorContact2D& contact) const
{
    constexpr float kTolerance = 1e-6F;
    if (m_Settings.useOneWayGrouping && IsGroupPassing(contact))
        return true;
    if (m_Settings.surfaceArc < kSolverEpsilon)
        return true;
    Vector2f up;
    return FindUp(up) && Dot(up, contact.GetPoints().normal) <
                             std::cos(0.5F * m_Settings.surfaceArc * kDegreesToRadians) - kTolerance;
}

void PlatformEffector2D::ContactBegins(const EffectorContact2D& contact)
{
    if (contact.contact->hasSensor || contact.contact->HasFlags(PhysicsContact2D::kHeldDisabled))
        return;
    if (m_Settings.useOneWay && PassesThrough(contact))
        contact.contact->flags =
            (contact.contact->flags | PhysicsContact2D::kHeldDisabled) & ~PhysicsContact2D::kEnabled;
}

/// Walls hold nobody who jumps against them.
void PlatformEffector2D::AdjustMaterials(const EffectorContact2D& contact)
{
    PhysicsContact2D& touched = *contact.contact;
    Vector2f up;
    if ((m_Settings.useSideFriction && m_Settings.useSideBounce) || touched.hasSensor ||
        touched.HasFlags(PhysicsContact2D::kHeldDisabled) || !FindUp(up))
        return;
    const float sideways = std::abs(Cross(up, contact.GetPoints().normal));
    if (sideways <= std::cos(0.5F * m_Settings.sideArc * kDegreesToRadians))
        return;
    if (!m_Settings.useSideFriction)
        touched.friction = 0;
    if (!m_Settings.useSideBounce)
        touched.restitution = 0;
}

void PlatformEffector2D::Apply(float)
{
    if (m_Settings.useSideFriction && m_Settings.useSideBounce)
        return;
    for (const EffectorContact2D& contact : GetContacts())
        RefreshMaterials(*contact.contact); // what was its side may be its upper side by now
}

void PlatformEffector2D::RefreshColliders()
{
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    WakeContactBodies();
    dynamic_array<EffectorContact2D> contacts(GetContacts(), kMemTempAlloc);
    for (const EffectorContact2D& contact : contacts)
    {
        ContactManager2D& manager = contact.GetOtherBody().world.GetContactManager();
        manager.TouchProxies(contact.GetOwn()); // so that what still overlaps is found again
        const bool isThere =
            std::any_of(GetContacts().begin(), GetContacts().end(),
                        [&](const EffectorContact2D& each) { return each.contact == contact.contact; });
        if (isThere) // it may be gone: a contact between two platforms is listed twice
            manager.Destroy(contact.contact);
    }
    Super::RefreshColliders();
}
