#include "Runtime/Graphics/Lines/LineRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Lines/LineParametersTransfer.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/LineUtility.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

template <class TransferFunction>
void LineRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Positions, "m_Positions");
    transfer.Align();
    transfer.Transfer(TransferFunction::kIsReading ? ChangeParameters() : *m_Parameters, "m_Parameters");
    TransferEnum(transfer, m_MaskInteraction, "m_MaskInteraction", kMetaNotAnimatable);
    transfer.Transfer(m_UseWorldSpace, "m_UseWorldSpace");
    transfer.Transfer(m_Loop, "m_Loop");
    transfer.Transfer(m_ApplyActiveColorSpace, "m_ApplyActiveColorSpace", kMetaNotAnimatable);
    if (transfer.IsVersionSmallerOrEqual(1))
        m_ApplyActiveColorSpace = false;
}
IMPLEMENT_OBJECT_TRANSFER(LineRenderer)
REGISTER_NATIVE_CLASS(LineRenderer, "Core", {.initialize = &LineRenderer::InitializeClass})

void LineRenderer::InitializeClass()
{
    RegisterAllowNameConversion("LineRenderer", "m_WorldSpace", "m_UseWorldSpace");
    RegisterRendererType(kRendererLine, {.update = &UpdateJob, .willRender = &ScheduleGeometryJobs});
}

LineRenderer::LineRenderer(MemLabelId label, ObjectCreationMode mode)
    : StripRenderer(label, mode, kRendererLine), m_Positions(label)
{
}

LineRenderer::~LineRenderer() = default;

void LineRenderer::Reset()
{
    StripRenderer::Reset();
    m_UseWorldSpace = true;
    m_Loop = false;
    m_Positions.clear();
    m_Positions.push_back(Vector3f::kZero);
    m_Positions.push_back(Vector3f(0, 0, 1));
}

// --- Positions ---

void LineRenderer::PositionsChanged()
{
    ReportChange();
    MarkDirty();
}

void LineRenderer::SetPositionCount(int32_t count)
{
    if (count < 0)
        LogErrorObject(GetInstanceID(), "LineRenderer.SetPositionsCount: Vertex count can't be set to negative value!");
    constexpr int32_t kMostPositions = 1 << 24; // each takes its memory at once
    if (count > kMostPositions)
        return LogErrorObject(GetInstanceID(), "LineRenderer.SetPositionsCount: %d positions are too many.", count);
    count = std::max(count, 0);
    if (count == GetPositionCount())
        return;
    m_Positions.resize(size_t(count), Vector3f::kZero);
    PositionsChanged();
}

void LineRenderer::SetPosition(int32_t index, const Vector3f& position)
{
    if (uint32_t(index) < m_Positions.size())
        m_Positions[index] = position;
    else
        LogErrorObject(GetInstanceID(), "LineRenderer.SetPosition index out of bounds!");
    PositionsChanged();
}

Vector3f LineRenderer::GetPosition(int32_t index) const
{
    if (uint32_t(index) < m_Positions.size())
        return m_Positions[index];
    LogErrorObject(GetInstanceID(), "LineRenderer.GetPosition index out of bounds!");
    return Vector3f::kZero;
}

void LineRenderer::SetPositions(std::span<const Vector3f> positions)
{
    std::copy_n(positions.data(), std::min<size_t>(positions.size(), m_Positions.size()), m_Positions.data());
    PositionsChanged();
}

int32_t LineRenderer::GetPositions(std::span<Vector3f> positions) const
{
    if (m_Positions.size() > positions.size())
        LogErrorObject(GetInstanceID(), "LineRenderer.GetPositions array is too small!");
    const size_t count = std::min<size_t>(positions.size(), m_Positions.size());
    std::copy_n(m_Positions.data(), count, positions.data());
    return int32_t(count);
}

void LineRenderer::Simplify(float tolerance)
{
    dynamic_array<int32_t> kept(kMemTempAlloc);
    LineUtility::GeneratePointsToKeep3D(m_Positions.data(), m_Positions.size(), tolerance, kept);
    for (size_t i = 0; i < kept.size(); ++i)
        m_Positions[i] = m_Positions[kept[i]];
    m_Positions.resize(kept.size());
    PositionsChanged();
}

void LineRenderer::SetUseWorldSpace(bool useWorldSpace)
{
    if (std::exchange(m_UseWorldSpace, useWorldSpace) != useWorldSpace)
        PositionsChanged();
}

void LineRenderer::SetLoop(bool loop)
{
    if (std::exchange(m_Loop, loop) != loop)
        PositionsChanged(); // its ends become joints
}

void LineRenderer::GetPoints(Points& points, bool)
{
    points.positions = m_Positions;
    points.isLoop = m_Loop;
    points.isLocal = !m_UseWorldSpace;
}

// --- Place ---

void LineRenderer::UpdateJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        if (auto* renderer = gameObject.GetComponent<LineRenderer>())
            renderer->UpdateBounds(transform.GetLocalToWorldMatrix(),
                                   transform.hierarchy->GetCombinedTransformType(transform.index),
                                   *static_cast<RendererUpdateRecord*>(userData));
    }
}

void LineRenderer::UpdateBounds(const Matrix4x4f& localToWorld, uint8_t transformType,
                                const RendererUpdateRecord& record)
{
    if (m_Positions.empty() && !m_Data.flags.hasOwnLocalBounds)
        m_Data.localBounds = AABB::kZero;
    if (m_Positions.empty() || m_Data.flags.hasOwnLocalBounds)
        return UpdateRendererTransform(*this, localToWorld, transformType, record);
    constexpr float kRounding = 1.0001F;
    MinMaxAABB box;
    float length = 0;
    const Vector3f* last = &m_Positions.front();
    for (const Vector3f& position : m_Positions)
    {
        box.Encapsulate(position);
        length += Magnitude(position - *last);
        last = &position;
    }
    const bool hasCorners =
        m_Positions.size() > 2 && (m_Loop || length > Magnitude(*last - m_Positions.front()) * kRounding);
    StripRenderer::UpdateBounds(box.ToAABB(), hasCorners, !m_UseWorldSpace, localToWorld, transformType, record);
}
