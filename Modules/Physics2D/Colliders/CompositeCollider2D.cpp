/*
 * Unites the outlines that colliders hand over into one set of paths and makes the solver's shapes
 * from them. SetColliderPaths and RemoveCollider change the records and end in
 * SubCollidersChanged, which either queues the composite in s_ToMerge or rebuilds at once. Both
 * ways lead to PrepareShapes, which merges if m_IsDirty is set and then builds loops or convex
 * pieces. m_AwaitedCount holds merging back until the colliders noted by GatherColliders have
 * delivered. MergeChanged empties the queue, so it has to run before results are read.
 */
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"

#include "Modules/Physics2D/Colliders/PathDecomposition2D.h"
#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <span>

REGISTER_NATIVE_CLASS(CompositeCollider2D, "Physics2D")

CompositeCollider2D::CompositeCollider2D(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_SubColliders(label), m_CompositePaths(label)
{
}

// isAwaited is not stored, so a loaded record counts as delivered. AwakeFromLoad relies on this
// when it keeps the records from a file.
template <class TransferFunction>
void CompositeCollider2D::SubCollider::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(collider, "m_Collider");
    transfer.Transfer(paths, "m_ColliderPaths");
}

template <class TransferFunction>
void CompositeCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    TransferEnum(transfer, m_GeometryType, "m_GeometryType", kMetaNotAnimatable);
    TransferEnum(transfer, m_GenerationType, "m_GenerationType", kMetaNotAnimatable);
    transfer.Transfer(m_EdgeRadius, "m_EdgeRadius", kMetaNotAnimatable);
    transfer.Transfer(m_SubColliders, "m_ColliderPaths", kMetaNotAnimatable);
    transfer.Transfer(m_CompositePaths, "m_CompositePaths", kMetaNotAnimatable);
    transfer.Transfer(m_VertexDistance, "m_VertexDistance", kMetaNotAnimatable);
    transfer.Transfer(m_OffsetDistance, "m_OffsetDistance", kMetaNotAnimatable);
    transfer.Transfer(m_UseDelaunayMesh, "m_UseDelaunayMesh", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_CompositeGameObject, "m_CompositeGameObject", kMetaNotAnimatable | kMetaHidden);
}
IMPLEMENT_OBJECT_TRANSFER(CompositeCollider2D)

static constexpr float kLargestDistance = 1000000;

void CompositeCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    if (m_GeometryType != kCompositePolygons)
        m_GeometryType = kCompositeOutlines;
    if (m_GenerationType != kGenerateManually)
        m_GenerationType = kGenerateAutomatically;
    // A comparison with NaN is false, so NaN becomes the smallest distance here and 0 for the
    // offset below. Infinity is cut to kLargestDistance.
    m_VertexDistance = m_VertexDistance > kCompositeVertexDistance ? std::min(m_VertexDistance, kLargestDistance)
                                                                   : kCompositeVertexDistance;
    m_OffsetDistance = m_OffsetDistance > 0 ? std::min(m_OffsetDistance, kLargestDistance) : 0;
    m_EdgeRadius = std::isfinite(m_EdgeRadius) ? std::clamp(m_EdgeRadius, 0.0F, kLargestEdgeRadius) : 0;
    m_CompositePaths.ZeroNonFinitePoints();
}

void CompositeCollider2D::Reset()
{
    Super::Reset();
    m_CompositePaths.SetPathCount(0);
    m_GeometryType = kCompositeOutlines;
    m_GenerationType = kGenerateAutomatically;
    m_VertexDistance = kCompositeVertexDistance;
    m_OffsetDistance = kCompositeOffsetDistance;
    m_EdgeRadius = 0;
    m_UseDelaunayMesh = false;
}

// --- Life ---

void CompositeCollider2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // Must come first: Find returns null for a composite that is leaving, and GatherColliders
    // would then take no colliders.
    m_IsLeaving = false;
    GameObject* const gameObject = GetGameObjectPtr();
    if (gameObject && gameObject->IsActive())
    {
        // In these two modes the records stay and are marked for another merge. Otherwise the
        // colliders are gathered, unless a file has brought records along, whose paths are used as
        // loaded.
        if (mode == kAwakeDefault || mode == kAwakeAnimated)
            m_IsDirty = true;
        else if (mode != kAwakeFromFile || m_SubColliders.empty())
            GatherColliders();
    }
    m_CompositeGameObject = gameObject;
    Behaviour::SetEnabled(true);
    Super::AwakeFromLoad(mode);
}

void CompositeCollider2D::Deactivate(DeactivateOperation operation)
{
    // Set before the colliders rebuild below, so that Find gives them null and they no longer hand
    // over their paths.
    m_IsLeaving = true;
    dynamic_array<SubCollider> left(kMemTempAlloc);
    // The records move to a local list, since a collider that rebuilds may call RemoveCollider
    // here. It then finds no record, and the list in the loop stays as it is.
    left.swap(m_SubColliders);
    ForgetColliders();
    if (operation == kWillDestroyComponentDeactivate)
        for (const SubCollider& record : left)
            if (Collider2D* collider = record.collider)
                collider->RecreateShapes();
    Super::Deactivate(operation);
}

void CompositeCollider2D::ForgetColliders()
{
    m_SubColliders.clear();
    m_AwaitedCount = 0;
    m_IsDirty = true;
}

/// Notes which colliders will hand over their paths, when they awake. Those that are awake do it now.
void CompositeCollider2D::GatherColliders()
{
    // Colliders are counted during the walk and rebuilt after it. Three awake ones raise
    // m_AwaitedCount to 3, and their paths lower it to 2, 1 and 0, which merges once. Rebuilding
    // during the walk would reach 0 after the first and merge too early.
    ForgetColliders();
    dynamic_array<Collider2D*> awake(kMemTempAlloc);
    const auto visit = [&](const auto& self, const Transform& transform) -> void
    {
        const GameObject& gameObject = transform.GetGameObject();
        if (!gameObject.IsActive())
            return;
        for (Collider2D& collider : gameObject.GetComponents<Collider2D>())
        {
            // A child may have a Rigidbody2D of its own. Find goes by the body that the collider
            // is attached to, so colliders of another body are left out, though the walk goes on
            // below them.
            if (!collider.GetEnabled() || !collider.IsUsedByComposite() ||
                Find(collider, collider.GetAttachedRigidbody()) != this)
                continue;
            SubCollider& record = m_SubColliders.emplace_back();
            record.collider = &collider;
            record.isAwaited = true;
            ++m_AwaitedCount;
            collider.SetComposite(this);
            if (collider.IsAddedToManager())
                awake.push_back(&collider);
        }
        for (const Transform& child : transform.GetChildren())
            self(self, child);
    };
    visit(visit, GetTransform());
    if (!m_SubColliders.empty())
        ReportObjectChanged(this);
    for (Collider2D* collider : awake)
        collider->RecreateShapes();
}

// --- Colliders ---

CompositeCollider2D* CompositeCollider2D::Find(const Collider2D& collider, const Rigidbody2D* body)
{
    auto* composite =
        body && collider.IsCompositeCapable() ? body->GetGameObject().GetComponent<CompositeCollider2D>() : nullptr;
    return composite && !composite->m_IsLeaving ? composite : nullptr;
}

// Searches in a circle from the last hit, so colliders asked for in the order of the records take
// a try or two each. With four records and m_LastFound at 2 it tries 2, 3, 0 and 1. Removals may
// leave m_LastFound past the end, and the search then starts at 0.
CompositeCollider2D::SubCollider* CompositeCollider2D::FindSubCollider(const Collider2D& collider) const
{
    const int32_t id = collider.GetInstanceID();
    size_t index = m_LastFound;
    for (size_t tried = 0; tried < m_SubColliders.size(); ++tried, ++index)
    {
        if (index >= m_SubColliders.size())
            index = 0;
        if (m_SubColliders[index].collider.GetInstanceID() != id)
            continue;
        m_LastFound = index;
        return const_cast<SubCollider*>(&m_SubColliders[index]);
    }
    return nullptr;
}

bool CompositeCollider2D::HasPathsOf(const Collider2D& collider) const
{
    const SubCollider* record = FindSubCollider(collider);
    return record && !record->isAwaited;
}

void CompositeCollider2D::SetColliderPaths(const Collider2D& collider, IntPathList2D&& paths)
{
    SubCollider* record = FindSubCollider(collider);
    if (!record)
    {
        record = &m_SubColliders.emplace_back();
        record->collider = const_cast<Collider2D*>(&collider);
    }
    // The flag is cleared as it is read, so a collider that delivers twice lowers the count just
    // once.
    if (std::exchange(record->isAwaited, false))
        --m_AwaitedCount;
    record->paths = std::move(paths);
    SubCollidersChanged();
}

void CompositeCollider2D::RemoveCollider(const Collider2D& collider)
{
    SubCollider* record = FindSubCollider(collider);
    if (!record)
        return;
    // A collider that goes before it has delivered must leave the count, or the merge would wait
    // for it without end.
    if (record->isAwaited)
        --m_AwaitedCount;
    m_SubColliders.erase_swap_back(record);
    SubCollidersChanged();
}

void CompositeCollider2D::SubCollidersChanged()
{
    ReportObjectChanged(this);
    // Set before the early return, so that whichever call merges in the end includes this change.
    m_IsDirty = true;
    if (m_AwaitedCount > 0 || !GetGameObject().IsActive())
        return; // others are still to come, or it is going, too
    if (CanMergeLater())
        MergeSoon();
    else
        RecreateShapes();
}

// --- Merging ---

static int s_MergeLaterCount = 0;
// A composite may be destroyed while it waits here. Its PPtr then resolves to null, and
// MergeChanged skips it.
static dynamic_array<PPtr<CompositeCollider2D>> s_ToMerge(kMemPhysics2D);

CompositeCollider2D::MergeLater::MergeLater()
{
    ++s_MergeLaterCount;
}

CompositeCollider2D::MergeLater::~MergeLater()
{
    if (--s_MergeLaterCount == 0)
        MergeChanged();
}

void CompositeCollider2D::MergeChanged()
{
    if (s_ToMerge.empty())
        return;
    dynamic_array<PPtr<CompositeCollider2D>> composites(kMemTempAlloc);
    // Swapped out first, so that a composite queued during the loop goes into the new list, not
    // the one being walked. One that was merged in the meantime is no longer dirty and is skipped.
    composites.swap(s_ToMerge);
    for (CompositeCollider2D* composite : composites)
        if (composite && composite->m_IsDirty)
            composite->MergeNow();
}

void CompositeCollider2D::MergeSoon()
{
    // Returning here also protects m_KeepsShapes: once RecreateShapes has set it to false, a later
    // change to a collider must not turn it back on before the merge.
    if (contains(s_ToMerge, PPtr<CompositeCollider2D>(this)))
        return;
    s_ToMerge.push_back(this);
    m_KeepsShapes = !GetShapes().empty();
}

void CompositeCollider2D::MergeNow()
{
    // Calls the base class, because RecreateShapes of this class would see m_IsDirty and, for a
    // body that isn't dynamic, put the composite back into the queue.
    if (!m_KeepsShapes || GetShapes().empty() || !IsActiveAndEnabled())
        return Super::RecreateShapes();
    PreparedShapes2D shapes(GetPhysicsScene()->GetWorld()->GetBlockAllocator());
    if (!PrepareShapes(shapes, GetShapeSpace()))
        return Super::RecreateShapes();
    ReplaceChangedShapes(shapes);
}

static std::span<const Vector2f> GetVertices(const Shape2D& shape)
{
    if (shape.type == Shape2D::kChain)
        return static_cast<const ChainShape2D&>(shape).vertices;
    const auto& polygon = static_cast<const PolygonShape2D&>(shape);
    return {polygon.vertices, size_t(polygon.count)};
}

/// Replaces the shapes that have changed. All others stay: large levels change in one place at a time, and bodies that
/// sleep elsewhere should sleep on.
void CompositeCollider2D::ReplaceChangedShapes(PreparedShapes2D& shapes)
{
    // Shapes match if their vertices are exactly equal and in the same order. Old shapes A, B, C
    // and new ones A, C, D leave B in gone and D in shapes, so index 1 is removed and D is added.
    // A multimap lets equal old shapes be matched one by one. The radius isn't compared.
    const auto isBefore = [](const Vector2f& a, const Vector2f& b) { return a.x != b.x ? a.x < b.x : a.y < b.y; };
    const auto areBefore = [&](const Shape2D* a, const Shape2D* b)
    {
        const auto first = GetVertices(*a), second = GetVertices(*b);
        return std::lexicographical_compare(first.begin(), first.end(), second.begin(), second.end(), isBefore);
    };
    std::multimap<const Shape2D*, size_t, decltype(areBefore)> gone(areBefore);
    for (size_t i = 0; i < GetShapes().size(); ++i)
        gone.emplace(GetShapes()[i]->shape, i);
    shapes.EraseIf(
        [&](const Shape2D& shape)
        {
            const auto same = gone.find(&shape);
            if (same == gone.end())
                return false;
            gone.erase(same);
            return true;
        });
    dynamic_array<size_t> removed(kMemTempAlloc);
    for (const auto& [shape, index] : gone)
        removed.push_back(index);
    std::sort(removed.begin(), removed.end());
    ReplaceShapes(removed, shapes);
}

/// Whether the paths may be merged later. Dynamic bodies need their mass, and so the merged shapes, at once.
bool CompositeCollider2D::CanMergeLater() const
{
    if (m_GenerationType == kGenerateManually)
        return false; // the shapes are made from paths that are there already
    const auto* body = GetGameObject().GetComponent<Rigidbody2D>();
    // Without a dynamic body the test differs: a missing body waits only inside a MergeLater
    // scope, a static or kinematic one does so at any time.
    return s_MergeLaterCount > 0 || (body && body->GetBodyType() != kDynamicRigidbody);
}

void CompositeCollider2D::RecreateShapes(const Rigidbody2D* ignoredBody)
{
    if (m_GenerationType == kGenerateManually && !ignoredBody && !GetShapes().empty())
        return; // the shapes stay until a script asks for new ones
    if (!m_IsDirty || ignoredBody || !CanMergeLater())
        return Super::RecreateShapes(ignoredBody);
    MergeSoon();
    // Undoes what MergeSoon may have set. A new edge radius, for example, leaves the vertices
    // alone, and ReplaceChangedShapes would keep shapes with the old radius.
    m_KeepsShapes = false; // more than their outlines may have changed
}

const PathList2D& CompositeCollider2D::GetPaths()
{
    MergeChanged();
    return m_CompositePaths.GetPaths();
}

void CompositeCollider2D::GenerateGeometry()
{
    // In manual mode each call merges again. m_IsGenerating lets PrepareShapes do so, and the base
    // class is called because RecreateShapes here would return while there are shapes.
    m_IsDirty |= m_GenerationType == kGenerateManually;
    m_IsGenerating = true;
    Super::RecreateShapes(nullptr);
    m_IsGenerating = false;
}

void CompositeCollider2D::MergeColliders()
{
    m_IsDirty = false;
    dynamic_array<const IntPathList2D*> lists(kMemTempAlloc);
    lists.reserve(m_SubColliders.size());
    for (const SubCollider& record : m_SubColliders)
        lists.push_back(&record.paths);
    // A single list needs no union. Otherwise windings are counted: where two outlines overlap,
    // the count is 2 and the area is filled, while a hole that runs against its outline gives 1 -
    // 1 = 0 and stays open. Another collider over that hole makes it 1, and fills it.
    IntPathList2D merged = lists.size() == 1 ? *lists[0] : UniteIntPaths(lists, kFillNonZero);
    SimplifyIntPaths(merged, m_OffsetDistance, m_VertexDistance);
    // The composite's own offset goes into the points here, which is why SetOffset marks the paths
    // as stale.
    ToPaths(merged, GetOffset(), m_CompositePaths.GetPaths());
}

bool CompositeCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    if (m_IsDirty && (m_GenerationType == kGenerateAutomatically || m_IsGenerating))
    {
        // m_IsDirty stays set, so a later call merges once the others have delivered.
        if (m_AwaitedCount > 0)
            return false;
        MergeColliders();
    }
    if (m_GeometryType == kCompositeOutlines)
    {
        PrepareOutlines(shapes);
    }
    else if (m_GeometryType == kCompositePolygons)
    {
        constexpr float kShortestWeldDistance = 0.005F;
        const float weldDistance = std::max(m_VertexDistance, kShortestWeldDistance);
        const PathPlacement2D placement = {.weldDistanceSquared = weldDistance * weldDistance};
        PathList2D pieces(kMemTempAlloc);
        DecomposePaths(m_CompositePaths.GetPaths(), placement, m_UseDelaunayMesh, pieces);
        AddConvexShapes(pieces, placement, shapes);
    }
    return !shapes.IsEmpty();
}

// Makes a closed chain from each path that has three points or more after thinning. Points are
// compared with the last one kept, so a run of short steps isn't lost: with a spacing of 0.1, x
// values of 0, 0.06 and 0.12 keep 0 and 0.12.
void CompositeCollider2D::PrepareOutlines(PreparedShapes2D& shapes) const
{
    constexpr float kClosestSquared = 2.5e-05F;
    const float spacing = std::max(m_VertexDistance * m_VertexDistance, kClosestSquared);
    Path2D kept(kMemTempAlloc);
    for (const Path2D& path : m_CompositePaths.GetPaths())
    {
        kept.clear();
        for (const Vector2f& point : path)
            if (kept.empty() || SqrMagnitude(point - kept.back()) > spacing)
                kept.push_back(point);
        // The loop also has a side from the last point to the first, which the pass above hasn't
        // measured.
        while (kept.size() >= 3 && SqrMagnitude(kept.back() - kept[0]) <= spacing)
            kept.pop_back();
        if (kept.size() < 3)
            continue;
        auto& chain = shapes.Add<ChainShape2D>();
        chain.CreateLoop(kept.data(), int32_t(kept.size()));
        chain.radius += m_EdgeRadius;
    }
}

// --- Settings ---

void CompositeCollider2D::GeometryChanged()
{
    ReportObjectChanged(this);
    m_IsDirty = true;
    RecreateShapes();
}

void CompositeCollider2D::SetOffset(const Vector2f& offset)
{
    // Compared before the base class takes the new offset, while GetOffset still returns the old
    // one.
    m_IsDirty |= offset != GetOffset();
    Super::SetOffset(offset);
}

void CompositeCollider2D::SetGeometryType(CompositeGeometryType type)
{
    if (std::exchange(m_GeometryType, type) != type)
        GeometryChanged();
}

void CompositeCollider2D::SetGenerationType(CompositeGenerationType type)
{
    if (type == m_GenerationType)
        return;
    MergeChanged(); // earlier changes are merged as the old type wants it
    m_GenerationType = type;
    ReportObjectChanged(this);
}

void CompositeCollider2D::SetUseDelaunayMesh(bool use)
{
    if (std::exchange(m_UseDelaunayMesh, use) == use)
        return;
    // m_IsDirty isn't set: this changes how the paths are cut into polygons, not the paths.
    ReportObjectChanged(this);
    RecreateShapes();
}

void CompositeCollider2D::SetEdgeRadius(float radius)
{
    if (Store(m_EdgeRadius, radius, 0, kLargestEdgeRadius))
        GeometryChanged();
}

void CompositeCollider2D::SetDistance(float& field, float distance)
{
    constexpr float kSmallestChange = 1e-6F;
    // Negated so that NaN is refused too, since comparing it gives false. Changes of up to a
    // millionth are ignored, such as from 0.0005 to 0.0005005.
    if (!(std::abs(distance - field) > kSmallestChange))
        return;
    field = distance;
    GeometryChanged();
}

void CompositeCollider2D::SetVertexDistance(float distance)
{
    SetDistance(m_VertexDistance, distance);
}

void CompositeCollider2D::SetOffsetDistance(float distance)
{
    SetDistance(m_OffsetDistance, distance);
}
