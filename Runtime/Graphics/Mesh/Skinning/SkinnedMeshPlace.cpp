/*
 * Works out a renderer's matrix and bounds after transforms have moved. UpdateJob does so on jobs
 * for renderers whose data lies in the hierarchy at hand, and puts the others on a list.
 * FinalizeUpdate works through that list on the main thread, where it may wait for other jobs and
 * rebuild the list of bones. Both end in UpdatePlace, which gets the bones' bounds from
 * CalculateBoneBounds. GetBoneMatrices hides where the bones are: in the animator's skeleton, in
 * one hierarchy or in several.
 */
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Threads/SimpleLock.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

// Where a skinned mesh is, and how far its bones carry it.

namespace
{
/// Renderers that need more than the job may look at wait for the main thread.
struct SkinnedMeshUpdate : RendererUpdateRecord
{
    SimpleLock lock; // guards `deferred`
    dynamic_array<SkinnedMeshRenderer*> deferred{kMemTempJobAlloc};
};
} // namespace

RendererUpdateRecord* SkinnedMeshRenderer::CreateUpdateRecord(Renderer*)
{
    return NewWithLabel<SkinnedMeshUpdate>(kMemTempJobAlloc);
}

void SkinnedMeshRenderer::UpdateJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    auto& update = *static_cast<SkinnedMeshUpdate*>(userData);
    const ObjectRegistryLock registry(ObjectRegistryLock::kRead); // where the roots are found
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformHierarchy& hierarchy = *changes[i].hierarchy;
        auto* renderer =
            hierarchy.transformPointers[changes[i].index]->GetGameObject().GetComponent<SkinnedMeshRenderer>();
        if (!renderer)
            continue;
        if (renderer->CanUpdateOnJob(hierarchy))
        {
            renderer->UpdatePlace(update);
            continue;
        }
        // Several jobs share the record. The lock is held only to append, not during the updates.
        const SimpleLock::AutoLock lock(update.lock);
        update.deferred.push_back(renderer);
    }
}

void SkinnedMeshRenderer::FinalizeUpdate(RendererUpdateRecord* record)
{
    auto* update = static_cast<SkinnedMeshUpdate*>(record);
    for (SkinnedMeshRenderer* renderer : update->deferred)
    {
        renderer->GetActualRootBone().GetTransformAccess(); // waits for its jobs
        // Has to come before UpdatePlace, which may calculate bounds from these bones.
        renderer->UpdateBoneTransforms();
        renderer->UpdatePlace(*update);
    }
    // Ends the record that CreateUpdateRecord made, so this must run once for each, even if
    // nothing was deferred.
    DeleteWithLabel(update, kMemTempJobAlloc);
}

/// Whether all that it looks at lies in the one hierarchy, as it did the last time.
bool SkinnedMeshRenderer::CanUpdateOnJob(const TransformHierarchy& hierarchy) const
{
    const Transform& root = GetActualRootBone();
    // With m_DirtyAABB set, UpdatePlace looks at the bones even if m_UpdateWhenOffscreen is off,
    // which the checks below don't cover. So this goes to the main thread.
    if (!root.HasHierarchy() || root.GetTransformAccessUnsynced().hierarchy != &hierarchy || m_DirtyAABB)
        return false;
    // In this case UpdatePlace needs nothing but the root.
    if (!m_UpdateWhenOffscreen || !IsMovedByBones())
        return true;
    const bool areBoundsKnown = !m_CachedMesh || m_CachedMesh->IsBonesAABBKnown();
    // Without bone transforms the skeleton would be asked, which is for the main thread only.
    return areBoundsKnown && !m_Bones.empty() && m_BoneTransforms.IsCurrent(hierarchy);
}

bool SkinnedMeshRenderer::IsMovedByBones() const
{
    // Without a mesh the answer must be true: UpdatePlace reads the mesh's own bounds when it is
    // false, and doesn't check for null there.
    return !m_CachedMesh || m_CachedMesh->GetSharedMeshData().HasBoneWeights();
}

/// Empty ones don't count.
static AABB Join(const AABB& a, const AABB& b)
{
    // Empty means no extent along any axis; a flat box still counts. If both are empty, the result
    // is b.
    if (a.GetExtent() == Vector3f::kZero || b.GetExtent() == Vector3f::kZero)
        return a.GetExtent() == Vector3f::kZero ? b : a;
    MinMaxAABB both(a);
    both.Encapsulate(MinMaxAABB(b));
    return both.ToAABB();
}

void SkinnedMeshRenderer::UpdatePlace(const RendererUpdateRecord& record)
{
    const TransformAccess root = GetActualRootBone().GetTransformAccessUnsynced();
    const Matrix4x4f rootToWorld = root.GetLocalToWorldMatrix();
    const uint8_t rootType = root.hierarchy->GetCombinedTransformType(root.index);

    // The bones have the scale in them already.
    Matrix4x4f localToWorld = rootToWorld;
    uint8_t transformType = rootType;
    // If the root is scaled by 2, the bones' matrices hold that factor already, and a localToWorld
    // with scale would apply it twice. For type 0 the matrix can stay as it is.
    const bool leavesOutScale = rootType != 0 && (IsMovedByBones() || m_ClothSlot != kNoCloth);
    if (leavesOutScale)
    {
        localToWorld.SetTR(root.GetPosition(), root.GetRotation());
        transformType &= kTransformTypeNegativeScale;
    }

    AABB bounds = m_AABB;                                                       // in the root's space
    const bool followsBones = m_UpdateWhenOffscreen && m_ClothSlot == kNoCloth; // cloth tells where it is
    if ((followsBones || m_DirtyAABB) && IsMovedByBones())
    {
        const MinMaxAABB moved = CalculateBoneBounds(GetWorldToObject(rootToWorld));
        // When no bone gives a box, the stored bounds stay, unless they were marked as dirty.
        if (!moved.IsEmpty() || m_DirtyAABB)
            bounds = moved.ToAABB();
    }
    else if (m_DirtyAABB)
        bounds = m_CachedMesh->GetLocalBounds();
    // Clears the mark, so this happens once. The stored box can only grow here: what was set
    // before stays inside.
    if (std::exchange(m_DirtyAABB, false))
        m_AABB = bounds = Join(m_AABB, bounds);

    m_Data.localBounds = bounds;
    if (leavesOutScale)
    {
        Matrix4x4f worldToLocal;
        Matrix4x4f::Invert3DAffine(localToWorld, worldToLocal);
        // The bounds so far are in the root's space with its scale, but must fit the matrix
        // without it. The product leaves just the scale: under a root scaled by 2, an extent of 1
        // becomes 2. The world's bounds below still start from the unscaled box.
        m_Data.localBounds = TransformAABB(bounds, worldToLocal * rootToWorld);
    }
    // The first time in a frame, the vertices become those of the last one. What is there now is older still.
    if (m_SkinnedMotionVectors && !IsUpdatedInFrame(m_Data, record))
    {
        // The buffers and their frame numbers must change places together. A second swap in the
        // same frame would bring the old vertices back, hence the check above.
        std::swap(m_Vertices, m_PreviousVertices);
        std::swap(m_VerticesFrame, m_PreviousVerticesFrame);
        m_NeedsSkinning = true;
    }
    UpdateRendererPlace(*this, localToWorld, transformType, TransformAABB(bounds, rootToWorld), record);
}

void SkinnedMeshRenderer::SetLocalBounds(const AABB& bounds)
{
    m_AABB = bounds;
    // Otherwise the next update would join the given box with the mesh's.
    m_DirtyAABB = false;
    Super::SetLocalBounds(bounds);
}

void SkinnedMeshRenderer::SetLocalAABB(const AABB& bounds)
{
    m_AABB = bounds;
    m_DirtyAABB = false;
    MarkDirty();
}

const AABB& SkinnedMeshRenderer::GetLocalBounds()
{
    UpdateNow();
    return m_UpdateWhenOffscreen ? m_Data.localBounds : m_AABB;
}

// --- Bones ---

/// Brings up to date what jobs will ask for.
void SkinnedMeshRenderer::UpdateBoneTransforms()
{
    if (m_Bones.empty())
    {
        // Without transforms the bones can only be in an animator's skeleton. Bind returns quickly
        // while that animator is the same.
        if (m_CachedMesh && m_CachedMesh->GetSharedMeshData().HasBoneWeights())
            m_SkeletonBones.Bind(GetGameObject(), *m_CachedMesh);
        return;
    }
    const TransformAccess own = GetTransform().GetTransformAccess();
    if (m_BoneTransforms.IsCurrent(*own.hierarchy))
        return;
    // May fail, when bones lie in several hierarchies. Then nothing is built, and GetBoneMatrices
    // asks each transform by itself.
    m_BoneTransforms.Build(*own.hierarchy, m_Bones);
}

bool SkinnedMeshRenderer::GetBoneMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count)
{
    if (m_Bones.empty())
        return m_SkeletonBones.GetMatrices(worldToSpace, matrices, count);
    if (count > m_Bones.size())
        return false;
    if (m_BoneTransforms.IsBuilt())
    {
        m_BoneTransforms.GetMatrices(worldToSpace, matrices, count);
        return m_BoneTransforms.HasBones();
    }
    bool hasBones = false;
    for (uint32_t i = 0; i < count; ++i)
    {
        const Transform* bone = m_Bones[i];
        // A missing bone lies at the world's origin, just as in BoneTransforms, so both ways give
        // the same matrices.
        matrices[i] = bone ? worldToSpace * bone->GetLocalToWorldMatrix() : worldToSpace;
        hasBones = hasBones || bone;
    }
    // False only when every bone asked for is missing; a few gaps are tolerated.
    return hasBones;
}

static void Encapsulate(MinMaxAABB& bounds, const MinMaxAABB& box, const Matrix4x4f& matrix)
{
    if (!box.IsEmpty())
        bounds.Encapsulate(MinMaxAABB(TransformAABB(box.ToAABB(), matrix)));
}

MinMaxAABB SkinnedMeshRenderer::CalculateBoneBounds(const Matrix4x4f& worldToSpace)
{
    MinMaxAABB bounds;
    const auto count = m_CachedMesh ? uint32_t(m_CachedMesh->GetSharedMeshData().bindPoses.size()) : 0;
    dynamic_array<Matrix4x4f> matrices(kMemTempAlloc);
    matrices.resize_uninitialized(count);
    // Empty bounds mean that the bones can't tell. UpdatePlace and BakeMesh check for that and use
    // other bounds.
    if (count == 0 || !GetBoneMatrices(worldToSpace, matrices.data(), count))
        return bounds;
    const dynamic_array<MinMaxAABB>& boxes = m_CachedMesh->GetBonesAABB();
    // The matrices here are the bones' own places, without bind poses, so each box is in the space
    // of its bone. The lists may differ in length, and bones beyond the shorter one add nothing.
    for (uint32_t i = 0; i < count && i < boxes.size(); ++i)
        Encapsulate(bounds, boxes[i], matrices[i]);
    return bounds;
}
