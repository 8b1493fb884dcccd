#include "Modules/Physics2D/Queries/ContactFilter2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Solver/PhysicsFixture2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

static constexpr float kWholeCircle = 360, kAlmostWholeCircle = 359.9999F; // in degrees

static bool IsOutsideOfOneTurn(float angle)
{
    return angle < -kWholeCircle || angle > kWholeCircle;
}

/// The first or last angle of a range, within a turn from 0, and the other one as far from it as before.
static void Unwind(float& angle, float& other)
{
    if (!IsOutsideOfOneTurn(angle))
        return;
    const float span = other - angle;
    angle -= std::floor(angle / kWholeCircle) * kWholeCircle;
    other = angle + span;
}

void ContactFilter2D::CheckConsistency()
{
    if (std::isinf(minDepth))
        minDepth = -std::numeric_limits<float>::max();
    if (std::isinf(maxDepth))
        maxDepth = std::numeric_limits<float>::max();
    if (minDepth > maxDepth)
        std::swap(minDepth, maxDepth);

    if (!std::isfinite(minNormalAngle))
        minNormalAngle = 0;
    if (!std::isfinite(maxNormalAngle))
        maxNormalAngle = kAlmostWholeCircle;
    if (std::abs(maxNormalAngle - minNormalAngle) >= kWholeCircle)
    {
        minNormalAngle = 0;
        maxNormalAngle = kWholeCircle;
        return;
    }
    if (minNormalAngle > maxNormalAngle)
        std::swap(minNormalAngle, maxNormalAngle);
    Unwind(minNormalAngle, maxNormalAngle);
    Unwind(maxNormalAngle, minNormalAngle);
    if (maxNormalAngle < 0)
    {
        minNormalAngle += kWholeCircle;
        maxNormalAngle += kWholeCircle;
    }
}

static bool IsOutside(const ContactFilter2D& filter, float angle)
{
    const float wrapped = angle - std::floor(angle / kAlmostWholeCircle) * kAlmostWholeCircle;
    const auto [low, high] = std::minmax({std::clamp(filter.minNormalAngle, -kAlmostWholeCircle, kAlmostWholeCircle),
                                          std::clamp(filter.maxNormalAngle, 0.0F, kAlmostWholeCircle)});
    return low < 0 ? wrapped > high && wrapped < low + kWholeCircle : wrapped < low || wrapped > high;
}

/// A ramp that is just as steep as the range allows is in it, however its normal is rounded.
bool ContactFilter2D::RejectsNormal(const Vector2f& normal) const
{
    constexpr float kRounding = 0.001F;
    if (!filterNormalAngle)
        return false;
    const float angle = std::atan2(normal.y, normal.x) * kRadiansToDegrees;
    const bool isOutside =
        IsOutside(*this, angle) && IsOutside(*this, angle - kRounding) && IsOutside(*this, angle + kRounding);
    return isOutside != outsideNormalAngle;
}

bool ContactFilter2D::RejectsNormalAngle(float angle) const
{
    return filterNormalAngle && IsOutside(*this, angle) != outsideNormalAngle;
}

bool ContactFilter2D::Rejects(const Collider2D& collider) const
{
    if (filterLayerMask && !(uint32_t(layerMask) >> (collider.GetGameObject().GetLayer() & 31) & 1))
        return true;
    if (!filterDepth)
        return false;
    const float depth = GetDepth2D(collider);
    return (depth < minDepth || depth > maxDepth) != outsideDepth;
}

bool ContactFilter2D::RejectsTrigger(const PhysicsFixture2D& shape) const
{
    if (!shape.isSensor)
        return false;
    const Physics2DSettings* settings = GetPhysics2DSettings();
    return !includeTriggers || (settings && !settings->GetQueriesHitTriggers());
}

ContactFilter2D MakeLayerFilter2D(uint32_t layerMask)
{
    return {.includeTriggers = true, .filterLayerMask = true, .layerMask = int32_t(layerMask)};
}

float GetDepth2D(const Collider2D& collider)
{
    return collider.GetTransform().GetPosition().z;
}
