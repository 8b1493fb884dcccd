#include "Modules/Physics2D/Effectors/BuoyancyEffector2D.h"

#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <limits>

REGISTER_NATIVE_CLASS(BuoyancyEffector2D, "Physics2D")

template <class TransferFunction>
void BuoyancyEffector2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.surfaceLevel, "m_SurfaceLevel");
    transfer.Transfer(m_Settings.density, "m_Density");
    transfer.Transfer(m_Settings.linearDrag, "m_LinearDrag");
    transfer.Transfer(m_Settings.angularDrag, "m_AngularDrag");
    transfer.Transfer(m_Settings.flowAngle, "m_FlowAngle");
    transfer.Transfer(m_Settings.flowMagnitude, "m_FlowMagnitude");
    transfer.Transfer(m_Settings.flowVariation, "m_FlowVariation");
}
IMPLEMENT_OBJECT_TRANSFER(BuoyancyEffector2D)

void BuoyancySettings2D::Limit()
{
    LimitSetting2D(surfaceLevel, -kLargestSetting2D);
    LimitSetting2D(density, 0);
    LimitSetting2D(linearDrag, 0);
    LimitSetting2D(angularDrag, 0);
    LimitSetting2D(flowAngle, -kLargestAngle2D, kLargestAngle2D);
    LimitSetting2D(flowMagnitude, -kLargestSetting2D);
    LimitSetting2D(flowVariation, -kLargestSetting2D);
}

void BuoyancyEffector2D::SettingsChanged(const Settings& old)
{
    if (old.density != m_Settings.density)
        WakeContactBodies();
}

/// Whether it is a body with a weight that water can bear.
static bool CanFloat(const PhysicsFixture2D& fixture)
{
    const Rigidbody2D* rigidbody = fixture.body->rigidbody;
    if (!fixture.body->IsDynamic() || fixture.isSensor || fixture.massData.area == 0)
        return false;
    return !rigidbody || !rigidbody->GetUseAutoMass() || fixture.density != 0;
}

void BuoyancyEffector2D::Apply(float step)
{
    if (!(step > 0))
        return;
    constexpr float kSmallestArea = std::numeric_limits<float>::epsilon();
    const float flow = m_Random.Vary(m_Settings.flowMagnitude, m_Settings.flowVariation);
    const Vector2f flowForce = Rotation2D(m_Settings.flowAngle * kDegreesToRadians).Apply(Vector2f(flow, 0));
    const Transform& transform = GetTransform();
    const float height = transform.GetPosition().y + transform.GetWorldScaleLossy().y * m_Settings.surfaceLevel;
    const Vector2f gravity = GetPhysics2DSettings() ? GetPhysics2DSettings()->GetGravity() : Vector2f::kZero;
    for (const EffectorContact2D& contact : GetContacts())
    {
        const PhysicsFixture2D& fixture = contact.GetOther();
        PhysicsBody2D& body = *fixture.body;
        if (!CanFloat(fixture))
            continue;
        const SubmergedPart2D part(fixture, height);
        if (part.area < kSmallestArea)
            continue;
        const Vector2f velocity = body.GetVelocityAt(part.center) - contact.GetOwn().body->GetVelocityAt(part.center);
        const float drag = std::min(body.mass / step, m_Settings.linearDrag * part.area);
        const Vector2f force =
            gravity * (-m_Settings.density * part.area * body.gravityScale) + flowForce * part.area - velocity * drag;
        const float torque = -body.angularVelocity * std::min(body.inertia / step, m_Settings.angularDrag * part.area);
        if (Magnitude(force) > g_SolverSettings2D.linearSleepTolerance)
            PushBody2D(body, force, part.center);
        if (std::abs(torque) > g_SolverSettings2D.angularSleepTolerance)
        {
            body.WakeUp();
            body.torque += torque;
        }
    }
}

// --- What lies below the surface ---

SubmergedPart2D::SubmergedPart2D(const PhysicsFixture2D& fixture, float surfaceHeight)
{
    switch (fixture.shape->type)
    {
    case Shape2D::kCircle:
        AddCircle(fixture.body->transform.Apply(static_cast<const CircleShape2D&>(*fixture.shape).center),
                  fixture.shape->radius, surfaceHeight);
        break;
    case Shape2D::kPolygon:
    {
        const auto& polygon = static_cast<const PolygonShape2D&>(*fixture.shape);
        AddPolygon(fixture, polygon.vertices, polygon.count, surfaceHeight);
        break;
    }
    case Shape2D::kCapsule:
    {
        const auto& capsule = static_cast<const CapsuleShape2D&>(*fixture.shape);
        const Vector2f along = ToDirection(capsule.vertex2 - capsule.vertex1) * capsule.radius;
        const Vector2f across(-along.y, along.x), start = capsule.vertex1 - along, end = capsule.vertex2 + along;
        const Vector2f corners[] = {start + across, start - across, end - across, end + across};
        AddPolygon(fixture, corners, 4, surfaceHeight);
        break;
    }
    case Shape2D::kEdge: // lines have no inside that could swim
    case Shape2D::kChain:
    case Shape2D::kTypeCount:
        break;
    }
}

void SubmergedPart2D::AddCircle(const Vector2f& circleCenter, float radius, float surfaceHeight)
{
    const float depth = surfaceHeight - circleCenter.y;
    if (depth <= -radius)
        return;
    center = circleCenter;
    if (depth >= radius)
    {
        area = kPi * radius * radius;
        return;
    }
    const float halfWidthSquared = radius * radius - depth * depth, halfWidth = std::sqrt(halfWidthSquared);
    area = radius * radius * (std::asin(depth / radius) + 0.5F * kPi) + depth * halfWidth;
    if (area > 0)
        center.y -= halfWidthSquared * halfWidth / (1.5F * area);
}

/// Whole shapes have the area and centre of their mass; what the surface cuts has sharp corners.
void SubmergedPart2D::AddPolygon(const PhysicsFixture2D& fixture, const Vector2f* vertices, int32_t count,
                                 float surfaceHeight)
{
    const Transform2D& transform = fixture.body->transform;
    Vector2f placed[kMaxPolygonVertices], below[kMaxPolygonVertices + 2];
    std::transform(vertices, vertices + count, placed, [&](const Vector2f& v) { return transform.Apply(v); });
    int32_t belowCount = 0, submergedCount = 0;
    for (int32_t i = 0; i < count; ++i)
    {
        const Vector2f& vertex = placed[i];
        const Vector2f& next = placed[i + 1 < count ? i + 1 : 0];
        const float depth = surfaceHeight - vertex.y, nextDepth = surfaceHeight - next.y;
        if (depth > 0)
        {
            ++submergedCount;
            below[belowCount++] = vertex;
        }
        if ((depth > 0) != (nextDepth > 0))
            below[belowCount++] = vertex + (depth / (depth - nextDepth)) * (next - vertex);
    }
    if (submergedCount == count)
    {
        area = fixture.massData.area;
        center = transform.Apply(fixture.massData.center);
        return;
    }
    for (int32_t i = 2; i < belowCount; ++i)
    {
        const float triangle = 0.5F * Cross(below[i - 1] - below[0], below[i] - below[0]);
        area += triangle;
        center += triangle / 3 * (below[0] + below[i - 1] + below[i]);
    }
    if (area > 0)
        center = center * (1 / area);
}
