#include "Runtime/Transform/RectTransform.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <bit>
#include <cmath>
#include <cstdlib>

namespace
{
TransformChangeSystemHandle s_MovedInWorld = -1;
TransformChangeSystemHandle s_Moved = -1;
TransformHierarchySystemHandle s_ParentChanged = -1;
dynamic_array<int32_t> s_Reparented; // instance IDs

/// Layout may cause more layout. Only the outermost one looks for transforms that others have moved: the inner ones
/// would take values of the layout itself for such moves.
uint32_t s_Nesting = 0;
struct Nesting
{
    Nesting() { ++s_Nesting; }
    Nesting(const Nesting&) = delete;
    ~Nesting() { --s_Nesting; }
};

/// Up to 10 floats may lie between them.
bool IsNearlyEqual(float a, float b)
{
    if (std::signbit(a) != std::signbit(b))
        return a == b;
    return std::abs(std::bit_cast<int32_t>(a) - std::bit_cast<int32_t>(b)) <= 10;
}

RectTransform* FindRectTransform(int32_t instanceID)
{
    return dynamic_object_cast<RectTransform>(Object::FindLoaded(instanceID));
}

uint64_t GetOwnSystems()
{
    return 1ull << s_MovedInWorld | 1ull << s_Moved;
}
} // namespace

template <class TransferFunction>
void RectTransform::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_AnchorMin, "m_AnchorMin");
    transfer.Transfer(m_AnchorMax, "m_AnchorMax");
    if constexpr (TransferFunction::kIsWriting)
    {
        Vector2f anchoredPosition = ComputeAnchoredPosition();
        transfer.Transfer(anchoredPosition, "m_AnchoredPosition");
    }
    else
    {
        transfer.Transfer(m_AnchoredPosition, "m_AnchoredPosition");
    }
    transfer.Transfer(m_SizeDelta, "m_SizeDelta");
    transfer.Transfer(m_Pivot, "m_Pivot");
    if constexpr (TransferFunction::kIsReading)
        m_IsRectDirty = true;
}
IMPLEMENT_OBJECT_TRANSFER(RectTransform)
REGISTER_NATIVE_CLASS(RectTransform, "Core",
                      {.initialize = &RectTransform::InitializeClass, .cleanup = &RectTransform::CleanupClass}, "UI")

void RectTransform::InitializeClass()
{
    RegisterAllowNameConversion("RectTransform", "m_Position", "m_AnchoredPosition");
    s_MovedInWorld = TransformChangeDispatch::Get().RegisterSystemForType("gRectTransformGlobalTChangeSystem",
                                                                          GetClassType(), kInterestGlobalPosition);
    s_Moved = TransformChangeDispatch::Get().RegisterSystemForType("gRectTransformLocalTChangeSystem", GetClassType(),
                                                                   kInterestLocalPosition);
    // Layout calls scripts, which would pull the tree away from under the other systems. So it waits.
    const auto onParentChanged = [](const TransformAccess* transforms, uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
            s_Reparented.push_back(transforms[i].hierarchy->transformPointers[transforms[i].index]->GetInstanceID());
    };
    s_ParentChanged = TransformHierarchyChangeDispatch::Get().RegisterSystemForType(
        "gRectTransformParentHierarchyChangeSystem", GetClassType(), kHierarchyChangeParent, onParentChanged);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateRectTransform, &UpdateChangedRectTransforms);
    GetMessageHandler().Register<RectTransform, &RectTransform::OnBeforeParentChanged>(kOnBeforeTransformParentChanged);
    RegisterAnimationBinding();
}

void RectTransform::CleanupClass()
{
    UnregisterAnimationBinding();
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_ParentChanged);
    TransformChangeDispatch::Get().UnregisterSystem(s_Moved);
    TransformChangeDispatch::Get().UnregisterSystem(s_MovedInWorld);
    s_Reparented.clear_dealloc();
}

// --- Life ---

void RectTransform::ResetLayout()
{
    m_AnchorMin = m_AnchorMax = m_Pivot = Vector2f(0.5F, 0.5F);
    m_SizeDelta = Vector2f(100, 100);
    m_IsRectDirty = true;
}

void RectTransform::Reset()
{
    Super::Reset();
    ResetLayout();
    m_AnchoredPosition = Vector2f::kZero;
}

void RectTransform::ResetAfterReplacement()
{
    ResetLayout();
    ResetFromComponents();
}

void RectTransform::ResetFromComponents()
{
    const SpriteRenderer* renderer = GetGameObject().GetComponent<SpriteRenderer>();
    if (!renderer)
        return;
    const Sprite* sprite = renderer->GetSprite();
    if (!sprite)
    {
        SetSizeDelta(Vector2f(1, 1));
        return;
    }
    const Vector2f size = sprite->GetRect().GetSize() / sprite->GetPixelsToUnits();
    SetSizeDelta(size);
    if (size.x == 0 || size.y == 0)
        return;
    const Vector3f corner = sprite->GetBounds().GetMin();
    SetPivot(Vector2f(-corner.x / size.x, -corner.y / size.y));
}

void RectTransform::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    const Nesting nesting;
    // Transforms that are loaded, cloned or added together with others awake without a word.
    const bool notify = mode == kAwakeActivated || mode == kAwakeDefault || mode == kAwakeAnimated;
    const int32_t instanceID = GetInstanceID();
    if (mode == kAwakeActivated && !SyncAnchoredPositions(true))
        return;
    m_IsAwaking = true;
    UpdateRectTransform(notify);
    if (FindRectTransform(instanceID) != this)
        return;
    m_IsAwaking = false;
    if (notify)
        SendReapplyDrivenProperties();
}

void RectTransform::Deactivate(DeactivateOperation operation)
{
    if (operation == kWillDestroyComponentDeactivate)
        BroadcastMessage(kOnRectTransformRemoved, {});
    SendReapplyDrivenProperties();
}

void RectTransform::SendReapplyDrivenProperties()
{
    const ScriptingMethodPtr method = HasManagerInContext(kMonoManager)
                                          ? GetCoreScriptingClasses().RectTransform_SendReapplyDrivenProperties
                                          : nullptr;
    if (!method) // games without an interface may leave it out
        return;
    ScriptingInvocation invocation(method);
    invocation.AddObject(GetOrCreateScriptingWrapper(this));
    invocation.Invoke();
}

// --- Layout ---

/// The layout is in the space of the parent, which has no size when it is no rectangle.
RectTransform::Layout RectTransform::ComputeLayout() const
{
    Rectf parentRect(0, 0, 0, 0);
    if (RectTransform* parent = dynamic_object_cast<RectTransform>(GetParent()))
    {
        if (parent->m_IsRectDirty)
            parent->UpdateRectTransform(false);
        parentRect = parent->m_Rect;
    }
    const Vector2f low = Scale(m_AnchorMin, parentRect.GetSize()) + parentRect.GetPosition();
    const Vector2f high = Scale(m_AnchorMax, parentRect.GetSize()) + parentRect.GetPosition();
    return {low + Scale(high - low, m_Pivot), high - low + m_SizeDelta};
}

/// Called when only the anchored position is known to be right.
Vector2f RectTransform::ComputeLocalPositionFromAnchors() const
{
    return ComputeLayout().anchorReference + m_AnchoredPosition;
}

/// Returns whether the rectangle has changed.
bool RectTransform::UpdatePositionAndRect()
{
    const Vector3f previous = GetLocalPosition();
    const Layout layout = [&]
    {
        const Nesting nesting;
        return ComputeLayout();
    }();
    const Vector2f position = layout.anchorReference + m_AnchoredPosition;
    const TransformAccess access = GetTransformAccess();
    if (access.SetLocalPosition(Vector3f(position.x, position.y, previous.z), {.excludedSystems = GetOwnSystems()}))
        PrepareHierarchyForChanges();

    const Rectf rect(-m_Pivot.x * layout.size.x, -m_Pivot.y * layout.size.y, layout.size.x, layout.size.y);
    const bool isOther = !(rect == m_Rect);
    m_Rect = rect;
    m_IsRectDirty = false;
    return isOther;
}

/// Updates everything inside, too. Scripts that hear of it may destroy the transform.
void RectTransform::UpdateRectTransform(bool notify)
{
    if (!UpdatePositionAndRect())
        return;
    const int32_t instanceID = GetInstanceID();
    for (Transform& each : GetChildren())
    {
        auto* child = dynamic_object_cast<RectTransform>(&each);
        if (!child)
            continue;
        if (notify)
            child->SyncOwnAnchoredPosition();
        child->UpdateRectTransform(notify);
        if (notify && FindRectTransform(instanceID) != this)
            return;
    }
    if (notify)
        SendMessage(kOnRectTransformDimensionsChange, {});
}

Rectf RectTransform::GetRect()
{
    const Nesting nesting;
    if (!SyncAnchoredPositions(true))
        return Rectf(0, 0, 0, 0);
    if (m_IsRectDirty)
        UpdateRectTransform(false);
    return m_Rect;
}

Vector2f RectTransform::GetAnchoredPosition()
{
    const Nesting nesting;
    return SyncAnchoredPositions(true) ? m_AnchoredPosition : Vector2f::kZero;
}

Vector2f RectTransform::ComputeAnchoredPosition() const
{
    if (!HasHierarchy())
        return m_AnchoredPosition;
    const TransformAccess access = GetTransformAccess();
    const bool isMoved = access.hierarchy->changedMask[access.index] & 1ull << s_MovedInWorld;
    if (!isMoved || m_IsRectDirty || s_Nesting > 0)
        return m_AnchoredPosition;
    const Vector3f position = access.GetLocalPosition();
    const Vector2f inParent(position.x, position.y), anchorReference = ComputeLayout().anchorReference;
    return inParent == anchorReference + m_AnchoredPosition ? m_AnchoredPosition : inParent - anchorReference;
}

bool RectTransform::SetLayoutValue(Vector2f& stored, const Vector2f& value)
{
    const Nesting nesting;
    if (!SyncAnchoredPositions(true) || (IsNearlyEqual(stored.x, value.x) && IsNearlyEqual(stored.y, value.y)))
        return false;
    stored = value;
    const int32_t instanceID = GetInstanceID();
    UpdateRectTransform(true);
    if (FindRectTransform(instanceID) == this)
        ReportObjectChanged(this);
    return true;
}

void RectTransform::SetLocalPositionZ(float z)
{
    Vector3f position = GetLocalPosition();
    if (position.z == z)
        return;
    position.z = z;
    SyncAnchoredPositions(false);
    GetTransformAccess().SetLocalPosition(position);
    ReportObjectChanged(this);
    AwakeFromLoad(kAwakeAnimated); // last: scripts may destroy it
}

// --- Transforms that were moved by other means ---

void RectTransform::UpdateAnchoredPositionFromLocalPosition(bool notify)
{
    const TransformAccess access = GetTransformAccess();
    if (m_IsAwaking)
    {
        const Vector2f position = ComputeLocalPositionFromAnchors();
        if (access.SetLocalPosition(Vector3f(position.x, position.y, access.GetLocalPosition().z),
                                    {.excludedSystems = 1ull << s_MovedInWorld}))
            PrepareHierarchyForChanges();
        m_IsAwaking = false;
    }
    const Vector3f position = access.GetLocalPosition();
    const Vector2f anchoredPosition = Vector2f(position.x, position.y) - ComputeLayout().anchorReference;
    if (notify)
        SetAnchoredPosition(anchoredPosition);
    else
        m_AnchoredPosition = anchoredPosition;
}

/// A script that hears of sizes may move this one in the middle of a layout. Those below it may have no place yet.
void RectTransform::SyncOwnAnchoredPosition()
{
    const TransformAccess access = GetTransformAccess();
    if (!(access.hierarchy->changedMask[access.index] & 1ull << s_Moved))
        return;
    access.hierarchy->SetChangedBits(access.index, GetOwnSystems(), false);
    UpdateAnchoredPositionFromLocalPosition(false);
}

bool RectTransform::SyncAnchoredPositions(bool notify)
{
    if (!HasHierarchy())
        return true;
    if (s_Nesting > 1)
    {
        SyncOwnAnchoredPosition();
        return true;
    }
    TransformAccess top = GetTransformAccess();
    TransformHierarchy& hierarchy = *top.hierarchy;
    const uint64_t movedInWorld = 1ull << s_MovedInWorld;
    if (!(hierarchy.combinedChangedMask & movedInWorld))
        return true;

    // A move takes everything below along: this is the highest transform that was moved.
    for (uint32_t parent = hierarchy.parentIndices[top.index];
         parent != TransformHierarchy::kNoIndex && hierarchy.changedMask[parent] & movedInWorld;
         parent = hierarchy.parentIndices[parent])
        top.index = parent;
    dynamic_array<int32_t> moved(kMemTempAlloc);
    hierarchy.ForEachInSubtree(top.index,
                               [&](uint32_t slot)
                               {
                                   if (!(hierarchy.changedMask[slot] & movedInWorld))
                                       return;
                                   hierarchy.SetChangedBits(slot, GetOwnSystems(), false);
                                   moved.push_back(hierarchy.transformPointers[slot]->GetInstanceID());
                               });
    const int32_t ownID = GetInstanceID();
    for (const int32_t instanceID : moved)
        if (RectTransform* transform = FindRectTransform(instanceID))
            transform->UpdateAnchoredPositionFromLocalPosition(notify);
    return FindRectTransform(ownID) == this;
}

void RectTransform::UpdateChangedRectTransforms()
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(s_Moved, changed);
    TransformChangeDispatch::Get().ClearChanges(1ull << s_MovedInWorld);
    dynamic_array<int32_t> moved(kMemTempAlloc);
    for (const TransformAccess& access : changed)
        moved.push_back(access.hierarchy->transformPointers[access.index]->GetInstanceID());
    for (const int32_t instanceID : moved)
        if (RectTransform* transform = FindRectTransform(instanceID))
            transform->UpdateAnchoredPositionFromLocalPosition(true);
}

// --- Another parent ---

void RectTransform::UpdateReparentedRectTransforms()
{
    if (s_Reparented.empty())
        return;
    const Nesting nesting;
    const dynamic_array<int32_t> reparented = std::move(s_Reparented);
    for (const int32_t instanceID : reparented)
        if (RectTransform* transform = FindRectTransform(instanceID))
            transform->UpdateRectTransform(true);
}

void RectTransform::GetWorldPositionAndRectSize(Vector3f& position, Vector2f& size)
{
    size = GetRect().GetSize();
    position = GetPosition();
}

void RectTransform::RestoreWorldPositionAndSize(const Vector3f& position, const Vector2f& size, bool notify)
{
    const Nesting nesting;
    m_SizeDelta += size - ComputeLayout().size;
    UpdatePositionAndRect();
    const Transform& space = GetParent() ? *GetParent() : *this;
    const Vector3f offset = space.InverseTransformVector(position - GetPosition());
    m_AnchoredPosition += Vector2f(offset.x, offset.y);
    UpdateRectTransform(notify);
}
