#pragma once

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Terrain/Heightmap/Heightmap.h"

class TerrainData;
struct TreeDatabase;

/// The ground of a terrain, and its trees. The ground is a height field, which never turns or scales with the
/// transform. The trees get the boxes, spheres and capsules of their prefabs: shapes on static actors of their own, one
/// for each part of the terrain, which count as the terrain's. When trees change, only their parts are rebuilt.
class TerrainCollider final : public Collider, HeightmapUser
{
    DECLARE_NATIVE_CLASS(TerrainCollider, Collider, 154)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider::Collider;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    bool SupportsIsTrigger() const override { return false; }
    void SetIsTrigger(bool isTrigger) override;
    bool GetIsTrigger() const override { return false; }
    bool HasInside() const override { return false; }
    void Create(const Component* ignoredBody) override;
    void Cleanup() override;
    void PoseChanged(bool force) override;

    static void InitializeClass();

    PPtr<TerrainData> GetTerrainData() const { return m_TerrainData; }
    void SetTerrainData(PPtr<TerrainData> data);

    /// Does what Collider::Raycast does. With `includesHoles`, the ray also hits the ground that is missing in the
    /// terrain's holes.
    bool Raycast(const Ray& ray, bool includesHoles, float distance, RaycastHit& hit) const;

private:
    struct TreeShape;
    struct TreePart
    {
        physx::PxRigidStatic* actor = nullptr; ///< null: no trees there
        uint64_t hash = 0;                     ///< of all that the actor was made from
    };

    void HeightFieldReplaced(bool isGone) override;
    void RefreshHeightField() override;
    void TreesChanged() override;
    void OnTerrainChanged(int32_t flags);

    void UpdateTrees(const TerrainData& data, bool reportsOthers);
    dynamic_array<bool> ReleaseChangedParts(const dynamic_array<uint64_t>& hashes);
    bool KeepsTreeLayers() const;
    dynamic_array<TreeShape> CollectTreeShapes(const TreeDatabase& trees, bool reportsOthers) const;
    static uint64_t ComputeHash(const dynamic_array<TreeShape>& shapes, const Vector3f& terrainSize);
    bool AddTreeShape(const TreeShape& tree, physx::PxRigidActor& actor, physx::PxMaterial& material);
    void CopySettings(physx::PxShape& tree, uint32_t layer) const;
    void ShapeSettingsChanged() override;
    void ReleaseTrees();

    PPtr<TerrainData> m_TerrainData;
    bool m_EnableTreeColliders = true;
    bool m_AreTreesDirty = false;
    dynamic_array<TreePart> m_TreeParts{kMemPhysics}; // a square of them
};
