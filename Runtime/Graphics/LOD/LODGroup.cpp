#include "Runtime/Graphics/LOD/LODGroup.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

// --- Stored form ---

namespace
{
struct StoredRenderer
{
    static const char* GetTypeString() { return "LODRenderer"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(renderer, "renderer");
    }

    PPtr<Renderer> renderer;
};

struct StoredLOD
{
    static const char* GetTypeString() { return "LOD"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(lod.screenRelativeHeight, "screenRelativeHeight");
        transfer.Transfer(lod.fadeTransitionWidth, "fadeTransitionWidth");
        TransferRenderers(transfer);
    }

    template <class TransferFunction>
    void TransferRenderers(TransferFunction& transfer)
    {
        dynamic_array<StoredRenderer> renderers(kMemTempAlloc);
        for (const PPtr<Renderer> renderer : lod.renderers)
            renderers.push_back({renderer});
        transfer.Transfer(renderers, "renderers", kMetaNotInJSON);
        transfer.Align();
        lod.renderers.clear();
        for (const StoredRenderer& stored : renderers)
            lod.renderers.push_back(stored.renderer);
    }

    LOD lod;
};

/// In layout version 1 each level said how it fades.
struct OldStoredLOD : StoredLOD
{
    static const char* GetTypeString() { return "LODStruct50"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(lod.screenRelativeHeight, "screenRelativeHeight");
        transfer.Transfer(fadeMode, "fadeMode");
        transfer.Transfer(lod.fadeTransitionWidth, "fadeTransitionWidth");
        TransferRenderers(transfer);
    }

    int32_t fadeMode = 0;
};

template <class Stored, class TransferFunction>
dynamic_array<Stored> TransferLODs(TransferFunction& transfer, dynamic_array<LOD>& lods)
{
    dynamic_array<Stored> stored(kMemTempAlloc);
    for (const LOD& lod : lods)
        stored.emplace_back().lod = lod;
    transfer.Transfer(stored, "m_LODs");
    if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
    {
        lods.clear();
        for (const Stored& entry : stored)
            lods.push_back(entry.lod);
    }
    return stored;
}
} // namespace

template <class TransferFunction>
void LODGroup::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_LocalReferencePoint, "m_LocalReferencePoint", kMetaVector);
    transfer.Transfer(m_Size, "m_Size");
    transfer.Transfer(m_FadeMode, "m_FadeMode");
    transfer.Transfer(m_AnimateCrossFading, "m_AnimateCrossFading");
    transfer.Transfer(m_LastLODIsBillboard, "m_LastLODIsBillboard");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        const auto stored = TransferLODs<OldStoredLOD>(transfer, m_LODs);
        if (const int32_t mode = stored.empty() ? 0 : stored[0].fadeMode; mode == 1 || mode == 2)
            m_FadeMode = mode == 1 ? kLODSpeedTree : kLODCrossFade;
    }
    else
        TransferLODs<StoredLOD>(transfer, m_LODs);
    transfer.Align();
    transfer.Transfer(m_Enabled, "m_Enabled", kMetaHidden);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(LODGroup)
REGISTER_NATIVE_CLASS(LODGroup, "Core")

// --- Life ---

LODGroup::LODGroup(MemLabelId label, ObjectCreationMode mode)
    : Component(label, mode), m_LODs(label), m_RegisteredRenderers(label)
{
}

void LODGroup::Reset()
{
    Super::Reset();
    m_LocalReferencePoint = Vector3f::kZero;
    m_Size = 1;
    m_LODs.clear();
    m_FadeMode = kLODNoFading;
    m_AnimateCrossFading = false;
    m_LastLODIsBillboard = false;
}

void LODGroup::ResetFromComponents()
{
    Super::ResetFromComponents();
    for (const float height : {0.6F, 0.3F, 0.1F})
        m_LODs.emplace_back().screenRelativeHeight = height;
}

void LODGroup::CheckConsistency()
{
    Super::CheckConsistency();
    if (m_LODs.size() > kLODGroupMaxLODs)
        m_LODs.resize(kLODGroupMaxLODs);
    m_Size = std::max(m_Size, 0.0F);
}

void LODGroup::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    SyncRegistration(GetGameObject().IsActive());
}

void LODGroup::Deactivate(DeactivateOperation operation)
{
    Super::Deactivate(operation);
    SyncRegistration(false);
}

void LODGroup::SetEnabled(bool enabled)
{
    if (std::exchange(m_Enabled, enabled) == enabled)
        return;
    SyncRegistration(GetGameObjectPtr() && GetGameObject().IsActive());
    ReportObjectChanged(this);
}

// --- The manager ---

void LODGroup::SyncRegistration(bool registerAgain)
{
    if (m_ManagerIndex)
    {
        UnregisterRenderers();
        GetLODGroupManagerPtr()->RemoveLODGroup(std::exchange(m_ManagerIndex, 0));
    }
    if (!registerAgain || !m_Enabled)
        return;
    m_ManagerIndex = GetLODGroupManagerPtr()->AddLODGroup(*this, GetWorldReferencePoint(), GetWorldSize(), true);
    if (m_ManagerIndex)
        RegisterRenderers();
}

void LODGroup::UpdateManagerData()
{
    if (!m_ManagerIndex)
        return;
    GetLODGroupManagerPtr()->UpdateLODGroupData(m_ManagerIndex, *this, GetWorldReferencePoint(), GetWorldSize());
    UnregisterRenderers();
    RegisterRenderers();
}

static void SetSceneNodeLOD(const Renderer& renderer, uint32_t group, uint8_t levels)
{
    if (!renderer.IsInScene())
        return;
    SceneNode& node = GetRendererScene().GetNode(renderer.GetSceneHandle());
    node.lodManager = 0;
    node.lodGroup = group;
    node.lodMask = levels;
}

void LODGroup::RegisterRenderers()
{
    for (const LOD& lod : m_LODs)
        for (Renderer* const renderer : lod.renderers)
        {
            if (!renderer)
                continue;
            if (LODGroup* const other = renderer->GetLODGroup(); other && other != this)
            {
                LogWarningObject(renderer->GetInstanceID(),
                                 "Renderer '%s' is registered with more than one LODGroup ('%s' and '%s').",
                                 renderer->GetName(), GetName(), other->GetName());
                continue;
            }
            if (!renderer->GetLODGroup())
                m_RegisteredRenderers.push_back(renderer);
            renderer->SetLODGroup(this);
        }
    OnManagerIndexChanged(m_ManagerIndex);
}

void LODGroup::OnManagerIndexChanged(uint32_t index)
{
    m_ManagerIndex = index;
    for (const Renderer* renderer : m_RegisteredRenderers)
    {
        uint8_t levels;
        GetLODGroupIndexAndMask(*renderer, levels);
        SetSceneNodeLOD(*renderer, index, levels);
    }
}

void LODGroup::UnregisterRenderers()
{
    for (Renderer* renderer : m_RegisteredRenderers)
    {
        renderer->SetLODGroup(nullptr);
        SetSceneNodeLOD(*renderer, 0, 0);
    }
    m_RegisteredRenderers.clear();
}

void LODGroup::RemoveRenderer(Renderer& renderer)
{
    erase_swap_back(m_RegisteredRenderers, &renderer);
}

uint32_t LODGroup::GetLODGroupIndexAndMask(const Renderer& renderer, uint8_t& levels) const
{
    const PPtr<Renderer> wanted(renderer.GetInstanceID());
    levels = 0;
    for (size_t i = 0; i < m_LODs.size(); ++i)
        if (const auto& renderers = m_LODs[i].renderers; contains(renderers, wanted))
            levels |= uint8_t(1U << i);
    return m_ManagerIndex;
}

// --- Settings ---

void LODGroup::SetLODs(dynamic_array<LOD> lods)
{
    m_LODs = std::move(lods);
    RecalculateBounds();
}

void LODGroup::SetLocalReferencePoint(const Vector3f& point)
{
    m_LocalReferencePoint = point;
    UpdateManagerData();
    ReportObjectChanged(this);
}

void LODGroup::SetSize(float size)
{
    m_Size = size;
    UpdateManagerData();
    ReportObjectChanged(this);
}

template <class T>
void LODGroup::SetFading(T& setting, T value)
{
    if (std::exchange(setting, value) == value)
        return;
    ReportObjectChanged(this);
    if (m_ManagerIndex)
        GetLODGroupManagerPtr()->UpdateLODGroupData(m_ManagerIndex, *this, GetWorldReferencePoint(), GetWorldSize());
}
template void LODGroup::SetFading(int32_t& setting, int32_t value);
template void LODGroup::SetFading(bool& setting, bool value);

void LODGroup::ForceLOD(int32_t index)
{
    if (m_ManagerIndex)
        GetLODGroupManagerPtr()->SetForcedMask(
            m_ManagerIndex, index < 0 ? 0 : uint8_t(1U << std::min(index, int32_t(kLODGroupMaxLODs) - 1)));
    else
        LogWarning("SetLODs: Attempting to force a LOD on a disabled LODGroup");
}

// --- Place ---

Vector3f LODGroup::GetWorldReferencePoint() const
{
    return GetTransform().TransformPoint(m_LocalReferencePoint);
}

float LODGroup::GetWorldSize() const
{
    const Vector3f scale = GetTransform().GetWorldScaleLossy();
    return m_Size * std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
}

/// The box around all boxes that `getBox(renderer, box)` finds, in the world.
template <class Function>
static MinMaxAABB CalculateBounds(const LODGroup& group, const Function& getBox)
{
    const Matrix4x4f toLocal = group.GetTransform().GetWorldToLocalMatrix();
    MinMaxAABB bounds;
    for (const LOD& lod : group.GetLODs())
        for (Renderer* const renderer : lod.renderers)
        {
            AABB box;
            Matrix4x4f toWorld;
            if (!renderer || !renderer->GetGameObjectPtr() || !getBox(*renderer, box, toWorld))
                continue;
            box = TransformAABB(box, toLocal * toWorld);
            if (std::isfinite(SqrMagnitude(box.m_Center) + SqrMagnitude(box.m_Extent)))
                bounds.Encapsulate(MinMaxAABB(box));
        }
    return bounds;
}

MinMaxAABB LODGroup::CalculateLocalBounds() const
{
    return CalculateBounds(*this,
                           [](Renderer& renderer, AABB& box, Matrix4x4f& toWorld)
                           {
                               toWorld = renderer.GetTransform().GetLocalToWorldMatrix();
                               return CalculateRendererLocalAABB(&renderer, box);
                           });
}

MinMaxAABB LODGroup::CalculateLocalBoundsFromAssets() const
{
    return CalculateBounds(*this,
                           [](Renderer& renderer, AABB& box, Matrix4x4f& toWorld)
                           {
                               toWorld = renderer.GetLocalToWorldMatrix();
                               return renderer.GetAssetBounds(box);
                           });
}

void LODGroup::RecalculateBounds()
{
    const MinMaxAABB bounds = CalculateLocalBounds();
    const AABB box = bounds.IsEmpty() ? AABB(Vector3f::kZero, Vector3f::kOne * 0.5F) : bounds.ToAABB();
    m_LocalReferencePoint = box.m_Center;
    m_Size = 2 * std::max({box.m_Extent.x, box.m_Extent.y, box.m_Extent.z});
    UpdateManagerData();
    ReportObjectChanged(this);
}
