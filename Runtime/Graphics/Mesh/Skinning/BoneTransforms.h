#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix4x4f.h"

class Transform;
struct TransformHierarchy;

/// Where the bones of a skinned mesh are. Bones and all their parents form a list, parents first, so that one pass
/// through the hierarchy's arrays finds all of their matrices:
///
///     if (!bones.IsCurrent(hierarchy) && !bones.Build(hierarchy, transforms))
///         ...                                         // some lie elsewhere
///     bones.GetMatrices(worldToRoot, matrices, bones.GetBoneCount());
///
/// The main thread builds the list. Jobs that have the hierarchy to themselves may read it.
class BoneTransforms
{
public:
    explicit BoneTransforms(MemLabelId label) : m_Nodes(label), m_Bones(label) {}

    void Clear() { m_Hierarchy = nullptr; }
    bool IsBuilt() const { return m_Hierarchy != nullptr; }
    /// Makes the list. Returns false when a bone belongs to another hierarchy: then there is none.
    bool Build(const TransformHierarchy& hierarchy, const dynamic_array<PPtr<Transform>>& bones);
    /// Whether everything still hangs where it did.
    bool IsCurrent(const TransformHierarchy& hierarchy) const;
    /// Whether any bone is there.
    bool HasBones() const { return !m_Nodes.empty(); }

    uint32_t GetBoneCount() const { return uint32_t(m_Bones.size()); }
    /// Gives the matrices of the first `count` bones, in another space than the world. Missing bones lie at the world's
    /// origin.
    void GetMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count) const;

private:
    static constexpr uint32_t kWorld = 0xFFFFFFFF;
    struct Node
    {
        const Transform* transform;
        uint32_t slot;
        uint32_t parentSlot;
        uint32_t parent; // in the list, or kWorld
    };

    const TransformHierarchy* m_Hierarchy = nullptr;
    dynamic_array<Node> m_Nodes;
    dynamic_array<uint32_t> m_Bones; // their nodes, or kWorld
};
