#pragma once

#include "Modules/Terrain/Details/DetailInstanceCBCache.h"
#include "Modules/Terrain/OwnedObject.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"

/// All details of a patch that have one render mode, as a single mesh. Main thread only.
class DetailMeshRecord final : public SharedObject
{
public:
    /// Makes a record of a geometry that isn't empty.
    explicit DetailMeshRecord(SharedMeshData& geometry);

    Mesh& GetMesh() const { return *m_Mesh; }
    const AABB& GetLocalBounds() const { return m_LocalBounds; }

private:
    ~DetailMeshRecord() override = default;

    const OwnedObject<Mesh> m_Mesh;
    const AABB m_LocalBounds;
};

/// Draws the mesh of a patch's details, for one cull.
class DetailCombinedMeshIntermediateRenderer final : public MeshBoundIntermediateRenderer
{
public:
    DetailCombinedMeshIntermediateRenderer(const RenderParams& params, const DetailMeshRecord& record,
                                           const Vector3f& terrainPosition);

    static void* operator new(size_t size);
    static void operator delete(void* memory);

private:
    void FillNode(RenderNode& node, DrawData& data) const override;

    const SharedObjectRef<const DetailMeshRecord> m_Record;
};

/// Draws one group of instances, for one cull.
class DetailInstancedMeshIntermediateRenderer final : public MeshBoundIntermediateRenderer
{
public:
    /// Makes a renderer of instances, which know where the terrain is. The cache may be null.
    DetailInstancedMeshIntermediateRenderer(const RenderParams& params, Mesh& mesh, const DetailInstanceData& instances,
                                            uint32_t group, DetailInstanceCBCache* cache,
                                            const Vector3f& terrainPosition);

    static void* operator new(size_t size);
    static void operator delete(void* memory);

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

private:
    void FillNode(RenderNode&, DrawData&) const override {}

    const SharedObjectRef<const DetailInstanceData> m_Instances;
    const uint32_t m_Group;
    const SharedObjectRef<DetailInstanceCBCache> m_Cache;
};
