/*
 * Keeps an obstacle's shape and decides when the hole it cuts is out of date. Setters and loading
 * raise a settings flag, and the transform dispatcher raises a transform flag through
 * CollectMovedTransforms, which must run before UpdateState for a move to be noticed in that
 * frame. UpdateState weighs the flags against a snapshot of the last counted pose and raises the
 * carve version when the hole must change. GetCarveShape then gives the shape in world space.
 * Taking a snapshot clears the flags, so each change is counted once.
 */
#include "Modules/AI/Components/NavMeshObstacle.h"

#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <cmath>

REGISTER_NATIVE_CLASS(NavMeshObstacle, "AI",
                      {.initialize = &NavMeshObstacle::InitializeClass, .cleanup = &NavMeshObstacle::CleanupClass})

static TransformChangeSystemHandle s_NavMeshObstacleTRSInterest = -1;
constexpr float kMinSize = 1e-5F;

void NavMeshObstacle::InitializeClass()
{
    // The handle is -1 until this has run, so it must come before the first obstacle is added to
    // the manager.
    s_NavMeshObstacleTRSInterest =
        TransformChangeDispatch::Get().RegisterSystem("s_NavMeshObstacleTRSInterest", kInterestGlobalTRS);
}

void NavMeshObstacle::CleanupClass()
{
    TransformChangeDispatch::Get().UnregisterSystem(s_NavMeshObstacleTRSInterest);
}

template <class TransferFunction>
void NavMeshObstacle::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_Shape, "m_Shape");
    transfer.Transfer(m_Extents, "m_Extents");
    transfer.Transfer(m_MoveThreshold, "m_MoveThreshold");
    transfer.Transfer(m_Carve, "m_Carve");
    transfer.Transfer(m_CarveOnlyStationary, "m_CarveOnlyStationary");
    transfer.Align();
    transfer.Transfer(m_Center, "m_Center");
    transfer.Transfer(m_TimeToStationary, "m_TimeToStationary");
    if (!transfer.IsVersionSmallerOrEqual(2))
        return;

    // From here on, older data is converted to half sizes.
    Vector3f size = {m_Extents.x, 2 * m_Extents.y, m_Extents.z}; // a capsule's radius, and its height
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        m_Shape = kObstacleShapeCapsule;
        transfer.Transfer(size.x, "m_Radius");
        transfer.Transfer(size.y, "m_Height");
        size.z = size.x;
    }
    else
    {
        transfer.Transfer(size, "m_Size");
    }
    if (m_Shape == kObstacleShapeBox)
    {
        m_Extents = size * 0.5F;
    }
    else
    {
        // A capsule of radius 0.5 and height 2 becomes extents of 0.5, 1, 0.5 with its centre at y
        // = 1: the older data has the capsule standing on its origin, so the centre moves up by
        // half the height.
        m_Extents = {size.x, size.y * 0.5F, size.z};
        m_Center.y = size.y * 0.5F;
    }
    m_CarveOnlyStationary = false;
}
IMPLEMENT_OBJECT_TRANSFER(NavMeshObstacle)

void NavMeshObstacle::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    m_ChangeFlags |= kSettingsChanged;
}

void NavMeshObstacle::CheckConsistency()
{
    Super::CheckConsistency();
    if (m_Shape != kObstacleShapeBox)
        m_Shape = kObstacleShapeCapsule;
    // Each comparison is written so that NaN fails it and ends up at the minimum too.
    for (int i = 0; i < 3; ++i)
        m_Extents[i] = m_Extents[i] > kMinSize ? m_Extents[i] : kMinSize;
    m_MoveThreshold = m_MoveThreshold > 0 ? m_MoveThreshold : 0;
    m_TimeToStationary = m_TimeToStationary > 0 ? m_TimeToStationary : 0;
}

void NavMeshObstacle::Reset()
{
    Super::Reset();
    m_Shape = kObstacleShapeBox;
    m_Center = Vector3f::kZero;
    m_Extents = {0.5F, 1, 0.5F};
    m_Carve = false;
    m_CarveOnlyStationary = true;
    m_MoveThreshold = 0.1F;
    m_TimeToStationary = 0.5F;
}

void NavMeshObstacle::AddToManager()
{
    TransformChangeDispatch::Get().SetSystemInterested(GetTransform().GetTransformAccess(),
                                                       s_NavMeshObstacleTRSInterest, true);
    GetNavMeshManager().RegisterObstacle(*this);
    // The transform may have changed while nobody was listening. The flag makes the next update
    // take a fresh snapshot and raise the version.
    m_ChangeFlags |= kSettingsChanged;
}

void NavMeshObstacle::RemoveFromManager()
{
    TransformChangeDispatch::Get().SetSystemInterested(GetTransform().GetTransformAccess(),
                                                       s_NavMeshObstacleTRSInterest, false);
    GetNavMeshManager().UnregisterObstacle(*this);
}

// --- Settings ---

void NavMeshObstacle::SetShape(int32_t shape)
{
    if (m_Shape == shape)
        return;
    m_Shape = shape;
    // Changing the shape discards the centre and extents set before. Setting the same shape again
    // returns early and keeps them.
    FitExtents();
    m_ChangeFlags |= kSettingsChanged;
    ReportObjectChanged(this);
}

void NavMeshObstacle::SetRadius(float radius)
{
    radius = radius > kMinSize ? radius : kMinSize;
    SetExtents({radius, m_Extents.y, radius});
}

void NavMeshObstacle::SetHeight(float height)
{
    SetExtents({m_Extents.x, (height > kMinSize ? height : kMinSize) * 0.5F, m_Extents.z});
}

// Reports the change but leaves the settings flag alone: these values decide when to cut, not
// what, so the existing hole stays valid.
void NavMeshObstacle::StoreQuietly(float& setting, float value)
{
    if (setting == value)
        return;
    setting = value;
    ReportObjectChanged(this);
}

/// Rounds to millimetres.
static Vector3f Snap(const Vector3f& v)
{
    // Adding a half before floor rounds to the nearest step for negative values as well: 1.2346
    // becomes 1.235 and -1.2346 becomes -1.235.
    const auto snap = [](float value) { return std::floor(value / 0.001F + 0.5F) * 0.001F; };
    return {snap(v.x), snap(v.y), snap(v.z)};
}

void NavMeshObstacle::FitExtents()
{
    // SetShape stores any number, so an unknown one is noticed here. The old size is kept, and
    // CheckConsistency turns such a shape into a capsule.
    if (m_Shape != kObstacleShapeBox && m_Shape != kObstacleShapeCapsule)
    {
        LogErrorObject(GetInstanceID(), "Unknown NavMeshObstacle shape");
        return;
    }
    AABB bounds;
    if (GetGameObjectRendererAABB(GetGameObject(), bounds))
    {
        Vector3f extents = Snap(bounds.GetExtent());
        // A capsule is round, so it takes the wider horizontal side: 0.3 by 0.5 gives a radius of
        // 0.5.
        if (m_Shape == kObstacleShapeCapsule)
            extents.x = extents.z = std::max(extents.x, extents.z);
        SetCenter(Snap(bounds.GetCenter()));
        SetExtents(extents);
    }
    else
    {
        SetCenter(Vector3f::kZero);
        SetExtents({0.5F, m_Shape == kObstacleShapeBox ? 0.5F : 1, 0.5F});
    }
}

// --- In the world ---

static Vector3f Abs(const Vector3f& v)
{
    return {std::abs(v.x), std::abs(v.y), std::abs(v.z)};
}

// Mirrored objects have negative scales, hence the absolute values. A capsule stays round by using
// the larger horizontal scale: extents of 0.5, 1, 0.5 under a scale of 2, 3, 1 give a radius of 1
// and half a height of 3.
Vector3f NavMeshObstacle::GetWorldExtents() const
{
    const Vector3f scale = Abs(GetTransform().GetWorldScaleLossy());
    if (m_Shape == kObstacleShapeBox)
        return Scale(scale, m_Extents);
    const float radius = std::max(scale.x, scale.z) * m_Extents.x;
    return {radius, scale.y * m_Extents.y, radius};
}

NavMeshCarveShape NavMeshObstacle::GetCarveShape() const
{
    const Transform& transform = GetTransform();
    const Quaternionf rotation = transform.GetRotation();
    NavMeshCarveShape shape;
    shape.m_Shape = NavMeshObstacleShape(m_Shape);
    shape.m_Center = transform.TransformPoint(m_Center);
    shape.m_Extents = GetWorldExtents();
    // The axes carry rotation only, because the extents already contain the scale.
    shape.m_XAxis = RotateVectorByQuat(rotation, Vector3f::kXAxis);
    shape.m_YAxis = RotateVectorByQuat(rotation, Vector3f::kYAxis);
    shape.m_ZAxis = RotateVectorByQuat(rotation, Vector3f::kZAxis);
    const Vector3f reach = m_Shape == kObstacleShapeBox
                               ? CalcBoxWorldExtents(shape.m_Extents, shape.m_XAxis, shape.m_YAxis, shape.m_ZAxis)
                               : CalcCapsuleWorldExtents(shape.m_Extents, shape.m_YAxis);
    shape.m_Bounds = MinMaxAABB(shape.m_Center - reach, shape.m_Center + reach);
    return shape;
}

void NavMeshObstacle::CollectMovedTransforms()
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(s_NavMeshObstacleTRSInterest, changed);
    // The flag is added to those already set, so a pending settings change survives. Objects
    // without an obstacle component are skipped.
    for (const TransformAccess& transform : changed)
        if (auto* obstacle = transform.hierarchy->transformPointers[transform.index]
                                 ->GetGameObject()
                                 .GetComponent<NavMeshObstacle>())
            obstacle->m_ChangeFlags |= kTransformChanged;
}

void NavMeshObstacle::TakeSnapshot()
{
    const Transform& transform = GetTransform();
    m_LastPosition = transform.GetPosition();
    m_LastRotation = transform.GetRotation();
    m_LastScale = transform.GetWorldScaleLossy();
    m_SizeSqr = SqrMagnitude(GetWorldExtents());
    m_ChangeFlags = 0;
}

/// Whether any point has moved by more than the threshold since the last snapshot: slow moves add up.
bool NavMeshObstacle::HasMoved(float threshold) const
{
    // Without a flag nothing is computed, which keeps resting obstacles cheap. A changed setting
    // counts as a move whatever the threshold.
    if (m_ChangeFlags == 0 || m_ChangeFlags & kSettingsChanged)
        return m_ChangeFlags != 0;
    const Transform& transform = GetTransform();
    // Lengths are compared squared. With a threshold of 0.1 the limit is 0.01: a step of 0.06
    // gives 0.0036 and passes unnoticed, but a second one in the same direction gives 0.0144 and
    // counts, since the snapshot is still the old one.
    const float limit = threshold * threshold;
    // A quaternion and its negative are the same rotation, hence the absolute value. Rounding can
    // push the product just above 1, where acos would give NaN, hence the limit.
    const float angle = 2 * std::acos(std::min(std::abs(Dot(m_LastRotation, transform.GetRotation())), 1.0F));
    const float largestSize = std::max(m_SizeSqr, SqrMagnitude(GetWorldExtents())); // it may grow out of nothing
    return SqrMagnitude(m_LastPosition - transform.GetPosition()) > limit ||
           angle * angle * SqrMagnitude(m_LastScale) * m_SizeSqr > limit ||
           SqrMagnitude(m_LastScale - transform.GetWorldScaleLossy()) * largestSize > limit;
}

void NavMeshObstacle::UpdateState()
{
    // Handled first: the snapshot clears the flags, so the movement tests below don't raise the
    // version a second time for the same change.
    if (m_ChangeFlags & kSettingsChanged)
    {
        ++m_CarveVersion;
        TakeSnapshot();
    }
    constexpr float kMinThreshold = 1e-5F;
    const float threshold = std::max(m_MoveThreshold, kMinThreshold);
    if (!m_CarveOnlyStationary)
    {
        if (HasMoved(threshold))
        {
            ++m_CarveVersion;
            TakeSnapshot();
        }
        m_Moving = false;
        m_StationaryTime = 0;
    }
    else if (m_Moving)
    {
        // An obstacle in motion is held to a tenth of the threshold, so with 0.1 it must stay
        // within 0.01 to count as still. Any larger move restarts the clock.
        if (HasMoved(std::max(m_MoveThreshold * 0.1F, kMinThreshold)))
        {
            m_StationaryTime = 0;
            TakeSnapshot();
        }
        else
        {
            m_StationaryTime += GetTimeManager().GetDeltaTime();
            // With 0.5 seconds to wait and frames of 0.2, the sum passes the limit in the third
            // still frame, at 0.6. The new version then lets the hole be cut at the resting place.
            if (m_StationaryTime > m_TimeToStationary)
            {
                m_Moving = false;
                ++m_CarveVersion;
            }
        }
    }
    else if (HasMoved(threshold))
    {
        m_Moving = true;
        m_StationaryTime = 0;
        // Setting off also changes the version, so that the hole at the old place can be closed.
        ++m_CarveVersion;
        TakeSnapshot();
    }
    // The member is passed in to be overwritten; without a physics module it keeps the value from
    // SetVelocity.
    if (const PhysicsModuleInterface* physics = GetPhysicsModuleInterface())
        physics->GetRigidbodyVelocity(GetGameObject(), m_Velocity);
}
