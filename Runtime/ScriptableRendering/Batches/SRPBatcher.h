#pragma once

#include "Runtime/Camera/Batches/BatchRenderer.h"
#include "Runtime/ScriptableRendering/Batches/PerDrawBlock.h"

struct DrawMeshData;

/// Many instances of a mesh, which the shader finds in a buffer: see DrawBatchInstances.
struct InstancedDraw
{
    const DrawMeshData& mesh;
    uint32_t subMesh;
    std::span<const int32_t> instances;
    uint32_t flags; ///< for the shader
    bool isMirrored;
    bool isCrossFading;
    GfxBuffer* const* metadata; ///< three; null: none
    GfxBufferID buffer;
    uint32_t offset;
    uint32_t size;
};

/// Draws many objects with few calls, though they have materials and meshes of their own: as long as the shader stays
/// the same, the device gets all that differs from object to object in one list.
///
///     SRPBatcher batcher(device, nodes, shaderContext, {&scene, &settings, frame});
///     for (const MaterialPass& pass : passes)
///         if (!SRPBatcher::IsNodePassBatcherCompatible(nodes.GetNode(pass.item.node), pass) || !batcher.Add(pass))
///             ... draw it otherwise ...
///     batcher.Flush();
///
/// Lives on the stack of one drawing job. While it does, nobody else may draw on the job's device.
class SRPBatcher
{
public:
    SRPBatcher(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& shaderContext,
               const PerDrawBlockWriter::Source& source);
    SRPBatcher(const SRPBatcher&) = delete;
    ~SRPBatcher();

    /// What is to be drawn without batches: for this, many things can be the reason. Any thread.
    static bool IsNodePassBatcherCompatible(const RenderNode& node, uint32_t subMesh,
                                            const SharedMaterialData& material, const Shader& shader,
                                            int32_t subShader);

    /// False when the pass can't be applied in a way that suits batches. What was added before is drawn then.
    bool Add(const MaterialPass& pass);
    /// Of a batch renderer group: the pass's item doesn't matter.
    bool Add(const MaterialPass& pass, const InstancedDraw& draw);
    void Flush();
    /// Whether what is added next shows its back sides, too, whatever its pass says.
    void SetTwoSided(bool isTwoSided);

private:
    /// What of an object decides on the variant of the shader.
    enum Variant : uint32_t
    {
        kCrossFades = 1,
        kHasStaticLightmap = 2,
        kHasDynamicLightmap = 4,
        kHasLightProbe = 8,
        kIsInstanced = 16
    };

    uint32_t GetVariant(const RenderNode& node) const;
    bool NeedsPass(const MaterialPass& pass, uint32_t variant) const;
    void ApplyPass(const MaterialPass& pass, const RendererData& lightmaps, uint32_t variant);
    bool FindRange(const DrawMeshData& mesh, uint32_t subMesh);
    DrawBatch& AddBatch(const DrawMeshData& mesh, const SharedMaterialData& material, bool isMirrored);
    void AddDraw(const MaterialPass& pass, const RenderNode& node);
    bool JoinStaticBatch(const DrawMeshData& mesh, const SharedMaterialData& material, const DrawBuffersRange& range);
    void AddInstances(const InstancedDraw& draw, DrawBatch& batch);
    void AddStreams(const DrawMeshData& mesh, DrawBatch& batch);
    void AddMaterial(const SharedMaterialData& material, DrawBatch& batch);
    void AddLateLatch(uint32_t index);

    GfxDevice& m_Device;
    const RenderNodeQueue& m_Nodes;
    GlobalShaderProperties& m_ShaderContext;
    const PerDrawBlockWriter::Source m_Source;
    PerDrawBlockWriter m_Objects;

    // The pass that is applied
    MaterialPass m_Pass = {}; ///< without a pass: none
    uint32_t m_Variant = 0;
    bool m_IsUsable = false;
    uint32_t m_Channels = 0;
    bool m_IsTessellated = false;
    bool m_IsTwoSided = false;
    BatchBindings m_Bindings;

    // See FindRange
    const DrawMeshData* m_MeshOfRange = nullptr;
    uint32_t m_SubMeshOfRange = 0;
    bool m_HasRange = false;
    DrawBuffersRange m_Range;

    // What is not drawn yet: see BatchedDraws
    dynamic_array<DrawBatch> m_Batches{kMemTempAlloc};
    dynamic_array<DrawBuffersRange> m_Ranges{kMemTempAlloc};
    dynamic_array<GfxTextureParam> m_Textures{kMemTempAlloc};
    dynamic_array<VertexStreamSetup> m_Streams{kMemTempAlloc};
    dynamic_array<DrawBatchLateLatch> m_LateLatches{kMemTempAlloc};
    dynamic_array<uint8_t> m_Rows{kMemTempAlloc};
    dynamic_array<DrawBatchInstances> m_Instances{kMemTempAlloc};
    dynamic_array<int32_t> m_InstanceIndices{kMemTempAlloc}; ///< of all of them

    // Of the last draw among them
    const SharedMaterialData* m_Material = nullptr;
    const DrawMeshData* m_Mesh = nullptr;
    const RenderNode* m_Node = nullptr;
    uint32_t m_IndexCount = 0;
};
