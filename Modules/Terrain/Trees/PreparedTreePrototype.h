#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/ColorRGBAf.h"

class BillboardRenderer;
class GameObject;
class LODGroup;
class Material;
class Matrix4x4f;
class Mesh;
struct TreeInstance;

enum PreparedTreeKind : uint32_t
{
    kTreeNotUsable,
    kTreeMesh, ///< a single one, with pictures of it for what is far away
    kTreeLODGroup,
};

/// A kind of tree in the form in which it is drawn.
struct PreparedTreePrototype
{
    /// A material of a single mesh. The copies are ours.
    struct MaterialSlot
    {
        PPtr<Material> meshMaterial;
        PPtr<Material> billboardMaterial; ///< draws the tree into its picture
        ColorRGBAf color = {1, 1, 1, 1};
        float halfOverCutoff = 1; ///< half, by the alpha below which nothing is drawn
    };

    /// The matrix of an instance at that place. Single meshes don't turn.
    Matrix4x4f GetInstanceMatrix(const Vector3f& position, const TreeInstance& tree) const;
    Matrix4x4f GetUnrotatedInstanceMatrix(const Vector3f& position, const TreeInstance& tree) const;

    PPtr<GameObject> prefab;
    PreparedTreeKind kind = kTreeNotUsable;
    int32_t navMeshLod = INT32_MAX;
    AABB bounds = AABB::kZero;       ///< of the prefab with its scale
    Vector3f scale = Vector3f::kOne; ///< the prefab's

    // Only for trees with an LOD group
    PPtr<LODGroup> lodGroup;
    PPtr<BillboardRenderer> billboardRenderer; ///< its last level, if it has one

    // Only for trees of a single mesh. Sizes are those of the mesh itself
    PPtr<Mesh> mesh;
    dynamic_array<MaterialSlot> materials;
    float meshHeight = 1;
    float meshTop = 1;
    float treeWidth = 1;
    float treeAspect = 1; ///< the width by the height
    float bendFactor = 0;
};
