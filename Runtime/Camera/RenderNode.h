#pragma once

#include "Runtime/Camera/LightProbeSample.h"
#include "Runtime/Camera/RenderNodes/RenderNodeMemory.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"

class InstancingLayout;
class LightProbeContext;
class RenderNodeQueue;
class SharedMaterialData;

/// A node's part that the render loop draws next.
struct RenderItem
{
    uint32_t node;
    uint32_t subMesh;
};

/// Items that follow each other and share a pass.
struct RenderBatch
{
    const RenderItem* items;
    uint32_t count;
    bool allowsDynamicBatching;

    // Only for passes that draw many instances with one call
    const InstancingLayout* instancing = nullptr;
    const Vector4f* instanceVectors = nullptr;                  ///< for each item, those that its layout asks for
    const SharedMaterialData* const* materials = nullptr;       ///< of each item: see InstanceList
    uint32_t previousMatrixFrame = RendererData::kNeverUpdated; ///< see InstanceList
};

/// The arguments for a renderer that writes its node.
struct AddRenderNodeArgs
{
    uint32_t lodFade; ///< see EncodeLODFade
    uint32_t nodeIndex;
    RenderNodeMemory& memory; ///< for all that the node points to
    const LightProbeContext& lightProbes;
};

/// A material as the node of one frame needs it.
struct RenderNodeMaterial
{
    const SharedMaterialData* data; ///< null: it is built when the node is drawn
    int32_t renderQueue;            ///< the material's own; -1: the shader's
};

/// A renderer's properties for one of its materials.
struct RenderNodeProperties
{
    const ShaderPropertySheet* sheet; ///< may be null
    uint32_t valueHash;               ///< of the sheet, times 2; 0 without one
    uint32_t layoutHash;
};

/// A renderer that a camera sees in this frame, with all that it takes to draw it: the renderer itself may change or go
/// meanwhile. Nodes are plain memory. What they point to is kept by a RenderNodeMemory.
struct alignas(64) RenderNode : RendererData
{
    // `channels` are the ShaderChannel bits that the pass reads.
    using DrawFunction = void (*)(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
    using DrawBatchFunction = void (*)(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels);

    static constexpr uint16_t kNoProbe = 0xFFFF;

    enum Capabilities : uint8_t
    {
        kCanBeBatched = 1,               ///< with others, as one draw of many meshes
        kCanBeInstanced = 2,             ///< with others that have the same mesh
        kCanBeInstancedProcedurally = 4, ///< the shader alone knows where the instances are
        kIsAlwaysInstanced = 8           ///< also when it is drawn by itself
    };

    // --- Filling, for renderers. See Renderer::AddAsRenderNode for the whole. ---

    /// Sets what all nodes begin with. Everything that nobody sets later becomes "none".
    void InitFromRenderer(const BaseRenderer& renderer, uint32_t lodFade)
    {
        InitFromRenderer(renderer, lodFade, renderer.GetLayer());
    }
    void InitFromRenderer(const BaseRenderer& renderer, uint32_t lodFade, uint32_t layer);

    /// The hashes of the sheets must be up to date.
    void SetCustomProperties(const ShaderPropertySheet* sheet, RenderNodeMemory& memory);
    void SetCustomPropertiesPerMaterial(const ShaderPropertySheet* const* sheets, uint32_t count,
                                        RenderNodeMemory& memory);

    /// Chooses reflection probes, and samples the light probes at the anchor, or else at the renderer's centre. The
    /// hint is the tetrahedron of the last time.
    void SetupLightingData(int32_t probeAnchor, int32_t& hint, uint16_t proxyVolume,
                           const LightProbeContext& lightProbes);
    void ClearLightingData();

    /// Loads and builds what is missing. Main thread only.
    void SetupMaterials(const BaseRenderer& renderer, RenderNodeMemory& memory);
    /// Does the same on jobs, which hold the object registry. Only for renderers that pass CheckAllMaterials.
    void FillMaterialList(const BaseRenderer& renderer, RenderNodeMemory& memory);
    /// Uses the materials of another node of the same queue.
    void ShareMaterials(const RenderNode& other);

    /// The renderer's own properties for a material; null when there are none.
    const ShaderPropertySheet* GetProperties(uint32_t subMesh) const { return GetPropertiesWithHashes(subMesh).sheet; }
    RenderNodeProperties GetPropertiesWithHashes(uint32_t subMesh) const
    {
        if (!HasPropertiesPerMaterial())
            return {properties, propertiesKey, propertiesLayoutHash};
        const uint32_t index = subMesh - staticBatchFirstSubMesh;
        return index < materialCount ? materialProperties[index] : RenderNodeProperties();
    }
    bool HasPropertiesPerMaterial() const { return (propertiesKey & 1) != 0; }

    /// The mesh's part that a material is for. Further materials draw the last one again.
    uint32_t GetSubMesh(uint32_t material) const
    {
        const uint32_t count = staticBatchSubMeshCount;
        return staticBatchFirstSubMesh + (count != 0 && material >= count ? count - 1 : material);
    }

    // --- What the render loops read: it lies in two cache lines, of which the renderer's data begins the first ---

    void PrefetchForLoops() const { Prefetch<2 * 64>(&worldBounds); }

    uint8_t capabilities = 0; ///< Capabilities
    uint32_t layer = 0;
    uint32_t materialCount = 0;
    uint16_t lodFade = 0;                          ///< as a fraction of 65535
    uint8_t lodFadeMode = 0;                       ///< a LODFadeMode
    uint8_t lodMask = 0;                           ///< levels of detail to which the renderer belongs
    const RenderNodeMaterial* materials = nullptr; ///< one for each of `materialCount`
    void* drawData = nullptr;                      ///< for the functions; of meshes a DrawMeshData
    DrawFunction draw = nullptr;
    DrawBatchFunction drawBatch = nullptr; ///< null: each item is drawn by itself
    union
    {
        const ShaderPropertySheet* properties = nullptr; ///< of this renderer alone. May be null.
        const RenderNodeProperties* materialProperties;  ///< see HasPropertiesPerMaterial
    };
    uint32_t propertiesKey = 0; ///< nodes with equal keys and layouts have equal properties. 1: one set per material
    uint32_t propertiesLayoutHash = 0; ///< of the names alone
    uint32_t meshID = 0;               ///< the same for all who share a mesh; 0: none
    uint32_t geometryFlags = 0;        ///< other traits of its draws. When they change, a pass is applied again
    float sortBias = 0;                ///< how much farther it counts when transparent things are sorted
    uint16_t order = 0;                ///< among those that are equally far away: the batches of a canvas have one
    uint16_t proxyVolume = kNoProbe;   ///< of light probes

    uint16_t anchorProbe = kNoProbe;      ///< the only reflection probe that counts; none: the bounds choose
    AABB probeAnchorBounds = AABB::kZero; ///< by which reflection probes are chosen
    LightProbeSample lightProbe;
    int32_t rendererID = 0;   ///< instance ID; 0: no component
    int32_t sceneHandle = -1; ///< of its node in the RendererScene; -1: none
    const BaseRenderer* renderer = nullptr;
};
static_assert(sizeof(RenderNode) == 6 * 64); // nodes are written by the thousand

/// Whether jobs may make the node of the renderer: all of its materials are loaded and built. The caller holds the
/// object registry.
bool CheckAllMaterials(const BaseRenderer& renderer);
