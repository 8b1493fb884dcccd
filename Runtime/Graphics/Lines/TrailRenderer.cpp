#include "Runtime/Graphics/Lines/TrailRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Lines/LineParametersTransfer.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

/// Hears when trails move, and not when they are updated for other reasons.
static TransformChangeSystemHandle s_MoveSystem = -1;

template <class TransferFunction>
void TrailRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_Time, "m_Time");
    transfer.Transfer(TransferFunction::kIsReading ? ChangeParameters() : *m_Parameters, "m_Parameters");
    transfer.Transfer(m_MinVertexDistance, "m_MinVertexDistance");
    TransferEnum(transfer, m_MaskInteraction, "m_MaskInteraction", kMetaNotAnimatable);
    transfer.Transfer(m_Autodestruct, "m_Autodestruct");
    transfer.Transfer(m_Emitting, "m_Emitting");
    transfer.Transfer(m_ApplyActiveColorSpace, "m_ApplyActiveColorSpace", kMetaNotAnimatable);
    if (transfer.IsVersionSmallerOrEqual(2))
        m_ApplyActiveColorSpace = false;
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        LineParameters& parameters = ChangeParameters();
        TransferOldWidths(transfer, parameters, "m_StartWidth", "m_EndWidth");
        OldTrailColors colors;
        transfer.Transfer(colors, "m_Colors");
        colors.ApplyTo(parameters.colorGradient);
    }
    if (TransferFunction::kIsReading && !m_Autodestruct)
        m_HadPoints = false;
}
IMPLEMENT_OBJECT_TRANSFER(TrailRenderer)
REGISTER_NATIVE_CLASS(TrailRenderer, "Core",
                      {.initialize = &TrailRenderer::InitializeClass, .cleanup = &TrailRenderer::CleanupClass})

void TrailRenderer::InitializeClass()
{
    s_MoveSystem = TransformChangeDispatch::Get().RegisterSystem("gTrailRendererAddPointSystem", kInterestGlobalTRS);
    RegisterRendererType(
        kRendererTrail,
        {.update = &UpdateJob, .interestMask = 1ULL << s_MoveSystem, .willRender = &ScheduleGeometryJobs});
}

void TrailRenderer::CleanupClass()
{
    TransformChangeDispatch::Get().UnregisterSystem(s_MoveSystem);
}

static double GetNow()
{
    return GetTimeManager().GetCurTime();
}

// --- Life ---

TrailRenderer::TrailRenderer(MemLabelId label, ObjectCreationMode mode)
    : StripRenderer(label, mode, kRendererTrail), m_Points(label)
{
}

TrailRenderer::~TrailRenderer() = default;

void TrailRenderer::Reset()
{
    StripRenderer::Reset();
    m_Time = 5;
    m_MinVertexDistance = 0.1F;
    m_Autodestruct = false;
    m_Emitting = true;
    Clear();
}

void TrailRenderer::RegisterProbeAnchor()
{
    StripRenderer::RegisterProbeAnchor();
    TransformChangeDispatch::Get().SetSystemInterested(GetTransformForRendering().GetTransformAccess(), s_MoveSystem,
                                                       true);
}

void TrailRenderer::UnregisterProbeAnchor()
{
    StripRenderer::UnregisterProbeAnchor();
    TransformChangeDispatch::Get().SetSystemInterested(GetTransformForRendering().GetTransformAccess(), s_MoveSystem,
                                                       false);
}

// --- Points ---

void TrailRenderer::AddPoint(const Vector3f& position, double time)
{
    if (const float way = Magnitude(position - m_LastPosition); m_HasLastPosition && std::isfinite(way))
        m_TravelledLength += way;
    m_LastPosition = position;
    m_HasLastPosition = true;
    // Half of the places may be gone before the others move up.
    if (m_Oldest > 0 && m_Oldest >= GetCount())
    {
        m_Points.erase(m_Points.begin(), m_Points.begin() + ptrdiff_t(m_Oldest));
        m_Oldest = 0;
    }
    m_Points.push_back({position, m_Emitting, time});
    m_PointBox.Encapsulate(position);
}

/// The oldest stays as long as the next one does: the trail shrinks towards that.
void TrailRenderer::RemoveExpiredPoints(double now)
{
    const auto isExpired = [&](size_t index) { return now > GetPoint(index).time + m_Time; };
    while (GetCount() > 0 && isExpired(GetCount() > 1 ? 1 : 0))
    {
        ++m_Oldest;
        m_IsBoxDirty = true;
    }
    if (GetCount() > 0)
        m_HadPoints = true;
    else
        m_TravelledLength = 0;
}

void TrailRenderer::Move(const Vector3f& position, double now)
{
    if (IsFinite(position)) // else it goes on once the object is somewhere again
    {
        const Vector3f before = m_Data.worldMatrix.GetPosition();
        const bool isFirst = m_Data.previousMatrixFrame == RendererData::kNeverUpdated || !IsFinite(before);
        if (GetCount() == 0)
            AddPoint(isFirst ? position : before, now);
        const float least = m_MinVertexDistance * m_MinVertexDistance;
        if (!(SqrMagnitude(position - GetPoint(GetCount() - 1).position) <= least))
            AddPoint(position, now);
    }
    RemoveExpiredPoints(now);
}

void TrailRenderer::PositionsChanged()
{
    m_IsBoxDirty = true;
    ReportChange();
    MarkDirty();
}

void TrailRenderer::Clear()
{
    if (m_Data.previousMatrixFrame != RendererData::kNeverUpdated)
        UpdateNow(); // or the next update would begin where the object was before
    m_Points.clear_dealloc();
    m_Oldest = 0;
    m_HasLastPosition = false;
    m_TravelledLength = 0;
    PositionsChanged();
}

int32_t TrailRenderer::GetPositionCount()
{
    UpdateNow();
    return int32_t(GetCount());
}

void TrailRenderer::SetPosition(int32_t index, const Vector3f& position)
{
    if (uint32_t(index) < uint32_t(GetPositionCount()))
        GetPoint(size_t(index)).position = position;
    else
        LogErrorObject(GetInstanceID(), "TrailRenderer.SetPosition index out of bounds!");
    PositionsChanged();
}

Vector3f TrailRenderer::GetPosition(int32_t index)
{
    if (uint32_t(index) < uint32_t(GetPositionCount()))
        return GetPoint(size_t(index)).position;
    LogError("TrailRenderer.GetPosition index out of bounds!");
    return Vector3f::kZero;
}

void TrailRenderer::SetPositions(std::span<const Vector3f> positions)
{
    const size_t count = std::min(positions.size(), size_t(GetPositionCount()));
    for (size_t i = 0; i < count; ++i)
        GetPoint(i).position = positions[i];
    PositionsChanged();
}

int32_t TrailRenderer::CopyPositions(std::span<Vector3f> positions, bool onlyVisible)
{
    const auto count = size_t(GetPositionCount());
    size_t copied = 0;
    for (size_t i = 0; i < count; ++i)
    {
        if (onlyVisible && !GetPoint(i).isEmitting)
            continue;
        if (copied == positions.size())
        {
            LogError("TrailRenderer.GetPositions array is too small!");
            break;
        }
        positions[copied++] = GetPoint(i).position;
    }
    return int32_t(copied);
}

void TrailRenderer::AddPositions(std::span<const Vector3f> positions)
{
    UpdateNow();
    const double now = GetNow();
    RemoveExpiredPoints(now); // or the new ones would be as old
    const double last = GetCount() == 0 ? now : m_Points.back().time;
    for (size_t i = 0; i < positions.size(); ++i)
        AddPoint(positions[i], double(i + 1) / double(positions.size() + 1) * (now - last) + last);
    MarkDirty();
}

// --- Settings ---

void TrailRenderer::SetTime(float seconds)
{
    m_Time = seconds;
    ReportChange();
}

void TrailRenderer::SetMinVertexDistance(float distance)
{
    m_MinVertexDistance = distance;
    ReportChange();
}

void TrailRenderer::SetAutodestruct(bool autodestruct)
{
    m_Autodestruct = autodestruct;
    ReportChange();
}

void TrailRenderer::SetEmitting(bool emitting)
{
    m_Emitting = emitting;
    ReportChange();
}

// --- The strip ---

/// Gives the points from where the transform is now back to the oldest.
void TrailRenderer::GetPoints(Points& points, bool isSeen)
{
    const double now = GetNow();
    if (isSeen)
    {
        RemoveExpiredPoints(now);
        if (GetCount() == 0 && m_Autodestruct && m_HadPoints && IsPlayingThisFrame())
            DestroyObjectDelayed(&GetGameObject(), -100);
    }
    const size_t count = GetCount();
    if (count == 0)
        return;
    const Vector3f position = m_Data.worldMatrix.GetPosition();
    points.positions.reserve(count + 1);
    points.widths.reserve(count + 1);
    points.positions.push_back(position);
    points.widths.push_back(m_Emitting);
    for (size_t i = count; i-- > 0;)
    {
        points.positions.push_back(GetPoint(i).position);
        points.widths.push_back(GetPoint(i).isEmitting);
    }
    points.distanceOffset = Magnitude(position - GetPoint(count - 1).position) + m_TravelledLength;
    if (count < 2)
        return;
    const double gap = std::max(GetPoint(1).time - GetPoint(0).time, 1e-9);
    const auto expired = float(std::clamp((now - m_Time - GetPoint(0).time) / gap, 0.0, 1.0));
    Vector3f& end = points.positions.back();
    end += (points.positions[count - 1] - end) * expired;
}

// --- Place ---

void TrailRenderer::UpdateJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    const auto& record = *static_cast<RendererUpdateRecord*>(userData);
    const double now = GetNow();
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        auto* renderer = gameObject.GetComponent<TrailRenderer>();
        if (!renderer)
            continue;
        const Matrix4x4f localToWorld = transform.GetLocalToWorldMatrix();
        if (changes[i].changedSystems & 1ULL << s_MoveSystem)
            renderer->Move(localToWorld.GetPosition(), now);
        renderer->UpdateBounds(localToWorld, transform.hierarchy->GetCombinedTransformType(transform.index), record);
    }
}

void TrailRenderer::UpdateBounds(const Matrix4x4f& localToWorld, uint8_t transformType,
                                 const RendererUpdateRecord& record)
{
    if (std::exchange(m_IsBoxDirty, false))
    {
        m_PointBox = MinMaxAABB();
        for (size_t i = 0; i < GetCount(); ++i)
            m_PointBox.Encapsulate(GetPoint(i).position);
    }
    if (m_Data.flags.hasOwnLocalBounds)
        return UpdateRendererTransform(*this, localToWorld, transformType, record);
    MinMaxAABB box = m_PointBox;
    box.Encapsulate(localToWorld.GetPosition());
    if (GetCount() > 1 && m_Parameters->numCornerVertices == 0) // where it turns back, a spike reaches that far beyond
    {
        const Vector3f spike = Vector3f::kOne * m_Parameters->GetMaximumWidth();
        box = MinMaxAABB(box.m_Min - spike, box.m_Max + spike);
    }
    StripRenderer::UpdateBounds(box.ToAABB(), false, localToWorld, transformType, record);
}
