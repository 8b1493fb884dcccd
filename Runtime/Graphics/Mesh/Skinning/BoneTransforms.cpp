/*
 * Computes the matrices of a skeleton's bones from the local transforms in a hierarchy. Build
 * lists the bones and their ancestors once, parents before children, so that GetMatrices can go
 * through the list in a single pass. Before a list is used again, IsCurrent tells whether it still
 * matches the hierarchy.
 */
#include "Runtime/Graphics/Mesh/Skinning/BoneTransforms.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Transform/Transform.h"

bool BoneTransforms::Build(const TransformHierarchy& hierarchy, const dynamic_array<PPtr<Transform>>& bones)
{
    // Stays null if Build fails halfway, so that IsCurrent rejects the unfinished list.
    m_Hierarchy = nullptr;
    m_Nodes.clear();
    m_Bones.clear();
    core::hash_map<uint32_t, uint32_t> nodes(kMemTempAlloc); // by slot
    dynamic_array<uint32_t> way(kMemTempAlloc);
    for (const PPtr<Transform>& reference : bones)
    {
        const Transform* bone = reference;
        if (!bone)
        {
            // A missing bone keeps its place in the list, and its matrix will be `worldToSpace`.
            m_Bones.push_back(kWorld);
            continue;
        }
        const TransformAccess access = bone->GetTransformAccess();
        if (access.hierarchy != &hierarchy)
            return false;
        // Goes up to a node that is in the list already, then down again.
        way.clear();
        uint32_t slot = access.index;
        // If slot 7 lies under 4, and 4 under 1, which is listed, this collects 7 and 4. The loop
        // below then adds 4 before 7.
        for (; slot != TransformHierarchy::kNoIndex && !nodes.contains(slot); slot = hierarchy.parentIndices[slot])
            way.push_back(slot);
        uint32_t node = slot == TransformHierarchy::kNoIndex ? kWorld : nodes[slot];
        for (; !way.empty(); way.pop_back())
        {
            const uint32_t next = way.back();
            m_Nodes.push_back({hierarchy.transformPointers[next], next, hierarchy.parentIndices[next], node});
            node = nodes[next] = uint32_t(m_Nodes.size() - 1);
        }
        m_Bones.push_back(node);
    }
    m_Hierarchy = &hierarchy;
    return true;
}

// Compares only which transforms there are and their parents. Changed positions don't matter, as
// GetMatrices reads them anew.
bool BoneTransforms::IsCurrent(const TransformHierarchy& hierarchy) const
{
    if (m_Hierarchy != &hierarchy)
        return false;
    for (const Node& node : m_Nodes)
        if (node.slot >= hierarchy.capacity || hierarchy.transformPointers[node.slot] != node.transform ||
            hierarchy.parentIndices[node.slot] != node.parentSlot)
            return false;
    return true;
}

// Needs a successful Build, and `count` must not exceed the number of bones given to it.
void BoneTransforms::GetMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count) const
{
    dynamic_array<Matrix4x4f> places(kMemTempAlloc);
    places.resize_uninitialized(m_Nodes.size());
    const auto get = [&](uint32_t node) -> const Matrix4x4f& { return node == kWorld ? worldToSpace : places[node]; };
    for (size_t i = 0; i < m_Nodes.size(); ++i)
    {
        const LocalTransform& local = m_Hierarchy->localTransforms[m_Nodes[i].slot];
        Matrix4x4f matrix;
        matrix.SetTRS(Vector3f(local.position[0], local.position[1], local.position[2]),
                      Quaternionf(local.rotation[0], local.rotation[1], local.rotation[2], local.rotation[3]),
                      Vector3f(local.scale[0], local.scale[1], local.scale[2]));
        // The parent's matrix is ready by now, because Build put it earlier in the list.
        MultiplyMatrices3x4(get(m_Nodes[i].parent), matrix, places[i]);
    }
    for (uint32_t i = 0; i < count; ++i)
        matrices[i] = get(m_Bones[i]);
}
