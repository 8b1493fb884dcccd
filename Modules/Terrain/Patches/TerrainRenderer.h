#pragma once

#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/Patches/PatchIndices.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"
#include "Runtime/Math/Vector4f.h"

class GfxBuffer;
class IntermediateRenderers;
class Material;
class Mesh;
class PatchBatchLists;
class ShaderPropertySheet;
class SharedMeshData;
class TerrainPatchGeometry;
class VertexFormat;
struct LODParameters;

/// A patch of one level in the state that one camera sees.
struct QuadTreeNode
{
    enum State : uint8_t
    {
        kNotDrawn,
        kSplit, ///< its children are drawn, or theirs
        kDrawn
    };
    static constexpr uint32_t kNoEdges = ~0u;

    GfxBuffer* indexBuffer = nullptr;  ///< shared by all with these edges
    GfxBuffer* vertexBuffer = nullptr; ///< its own
    uint32_t edges = kNoEdges;         ///< PatchEdge bits
    float error = 1;                   ///< how far it is from the truth at most. Infinite: not known yet
    PatchPlace place;
    AABB bounds = AABB::kZero; ///< in the world
    State state = kNotDrawn;
    State previousState = kNotDrawn; ///< when patches were emitted last
    Heightmap::HoleSummary holes = Heightmap::kNoHoles;
    bool isNear = false; ///< gets all layers, not the base map
    bool needsVertices = false;
    bool needsIndices = false;
};

/// Materials for the patches of a terrain.
struct PatchMaterials
{
    /// The materials of patches without holes, and of those with some.
    struct
    {
        std::span<const PPtr<Material>> splats; ///< the first, and others that add to it
        PPtr<Material> baseMap;                 ///< for what is far away
    } withoutHoles, withHoles;
};

struct PatchRenderSettings
{
    IntermediateRenderers& renderers; ///< gets one for each patch and material
    uint32_t layer;
    ShadowCastingMode shadowCastingMode;
    uint32_t renderingLayerMask;
    ReflectionProbeUsage reflectionProbeUsage;
    int32_t probeAnchor; ///< instance ID of a transform
    PatchMaterials materials;
};

/// Draws the ground of a terrain for one camera, as patches from the coarsest to the finest that it takes. Each frame:
///
///     renderer.SelectPatches(view, finestLevel, pixelError, nearDistance);   // all terrains, then
///     renderer.SetNeighbors({.left = ..., ...});                             // all, then
///     renderer.EnforceLevelRestriction();                                    // all, then
///     renderer.RenderPatches(settings, batches);
///
/// Neighbours are those of the same camera; their ground has the same resolution. What is drawn of it holds references.
/// Its patches stay where they are until somebody reloads them, which must wait for the others. Main thread only.
class TerrainRenderer final : public SharedObject
{
public:
    /// Makes a renderer. The shared geometry is that of the terrain, for drawing many patches at once. It may be null.
    TerrainRenderer(int32_t terrainDataID, TerrainPatchGeometry* sharedGeometry, const Vector3f& position);

    // --- What it shows ---

    TerrainData* GetTerrainData() const;
    const Vector3f& GetPosition() const { return m_Position; }
    Matrix4x4f GetLocalToWorld() const; ///< terrains don't turn
    void SetPosition(const Vector3f& position);
    /// Called when heights or the resolution have changed.
    void ReloadPatchTable();
    /// Called when there are other holes than before, or heights whose errors aren't known yet.
    void RefreshPatchErrorsAndHoles();
    /// Called when there are other heights behind the border, which the normals there depend on.
    void RefreshBorder();
    void ReleaseGfxResources();

    uint16_t lightmapIndex[kLightmapKindCount] = {RendererData::kNoLightmap, RendererData::kNoLightmap};
    Vector4f lightmapScaleOffset[kLightmapKindCount] = {{1, 1, 0, 0}, {1, 1, 0, 0}};
    bool isStaticShadowCaster = false;
    SharedObjectRef<ShaderPropertySheet> properties; ///< may be none

    // --- Which patches are drawn ---

    /// Selects the patches that are drawn. Those that are nearer than the distance get all layers.
    void SelectPatches(const LODParameters& view, int32_t finestLevel, float pixelError, float nearDistance);
    struct Neighbors
    {
        TerrainRenderer* left = nullptr;
        TerrainRenderer* right = nullptr;
        TerrainRenderer* top = nullptr; ///< along z
        TerrainRenderer* bottom = nullptr;
        bool operator==(const Neighbors&) const = default;
    };
    void SetNeighbors(const Neighbors& neighbors);
    /// Call this once everything is drawn, since the neighbours may be destroyed afterwards.
    void ForgetNeighbors() { m_Neighbors = {}; }
    const Neighbors& GetNeighbors() const { return m_Neighbors; }
    /// Splits patches that are more than twice as large as those next to them, including those of neighbours.
    void EnforceLevelRestriction();

    const dynamic_array<QuadTreeNode>& GetPatches() const { return m_Patches; } ///< as PatchTree has them
    PatchTree GetTree() const { return PatchTree(m_Levels); }

    // --- Drawing them ---

    /// Adds a renderer for each patch, or fills the lists, if they are in use.
    void RenderPatches(const PatchRenderSettings& settings, PatchBatchLists& batches);
    /// Called before a patch is drawn.
    void PreparePatchBuffers(QuadTreeNode& patch);
    const VertexFormat& GetVertexFormat();

    // --- The ground as geometry: one piece for each patch of the finest level, without holes ---

    /// Makes meshes of all patches, named after the terrain data. They belong to the caller.
    void CreatePatchMeshes(dynamic_array<Mesh*>& meshes);
    /// Collects meshes that have nothing but positions, which are local, for all patches that reach into the box. The
    /// caller gets the references.
    void CollectPatchMeshData(dynamic_array<SharedMeshData*>& meshes, const AABB& worldBox);

private:
    /// A patch of this terrain or of a neighbour.
    struct FoundPatch
    {
        explicit operator bool() const { return patch != nullptr; }

        TerrainRenderer* renderer = nullptr;
        QuadTreeNode* patch = nullptr;
    };
    enum Direction
    {
        kLeft,
        kRight,
        kTop,
        kBottom,
        kDirectionCount
    };

    ~TerrainRenderer() override;

    void BuildPatchTable();
    void SetPatchBounds(QuadTreeNode& patch, const Heightmap& heightmap) const;

    // Selection
    FoundPatch GetPatch(PatchPlace place);
    FoundPatch GetNeighborPatch(const QuadTreeNode& patch, Direction direction);
    FoundPatch GetParentPatch(const QuadTreeNode& patch);
    QuadTreeNode& GetChildPatch(const QuadTreeNode& patch, int32_t child);
    void Select(QuadTreeNode& patch);
    bool IsFineEnough(const QuadTreeNode& patch) const;
    void ClearBelow(const QuadTreeNode& patch);
    void RestrictLevels(QuadTreeNode& patch);
    void SplitParent(const QuadTreeNode& patch);
    uint32_t ComputeEdgeMask(const QuadTreeNode& patch);

    // Output
    void EmitPatches(QuadTreeNode& patch, const PatchRenderSettings& settings, PatchBatchLists& batches);
    void EmitPatch(QuadTreeNode& patch, const PatchRenderSettings& settings, PatchBatchLists& batches);
    void ReleaseSubtree(QuadTreeNode& patch);

    // Buffers
    void RetireBuffers(QuadTreeNode& patch);
    void CreatePatchVertexBuffer(QuadTreeNode& patch);
    GfxBuffer* GetIndexBuffer(uint32_t edges);

    const int32_t m_TerrainDataID;
    TerrainPatchGeometry* const m_SharedGeometry;
    Vector3f m_Position;
    Neighbors m_Neighbors;
    Neighbors m_LastNeighbors; // by which the border was made. They may be gone
    int32_t m_Levels = 0;
    dynamic_array<QuadTreeNode> m_Patches;

    // The results of the last selection
    Vector3f m_CameraPosition = Vector3f::kZero;
    int32_t m_FinestLevel = 0;
    float m_RefinementFactor = 0; // the error that is allowed; or, in perspective, the distance for each metre of error
    float m_NearTerm = 0;         // the near distance, squared; or pixels for each metre
    bool m_IsOrthographic = false;

    /// A vertex buffer that no patch has any more. The list begins with the oldest one. The next frame may use them
    /// again.
    struct RetiredBuffer
    {
        int64_t frame;
        GfxBuffer* buffer;
    };
    int64_t m_Frame = 0;
    dynamic_array<RetiredBuffer> m_RetiredBuffers{kMemTerrain};
    GfxBuffer* m_IndexBuffers[kAllPatchEdges + 1] = {};
    const VertexFormat* m_VertexFormat = nullptr;
};
