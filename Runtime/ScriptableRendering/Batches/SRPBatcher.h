#pragma once

#include "Runtime/Camera/Batches/BatchRenderer.h"
#include "Runtime/ScriptableRendering/Batches/PerDrawBlockWriter.h"

struct DrawMeshData;

/// Many instances of a mesh, which the shader finds in a buffer: see DrawBatchInstances. What it points to must stay
/// until it is drawn.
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
///     for (const MaterialPass& pass : passes) // those that are IsNodePassBatcherCompatible
///         if (!batcher.Add(pass))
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

    /// Returns false for what is to be drawn without batches, which can have many reasons. Any thread may ask.
    static bool IsNodePassBatcherCompatible(const RenderNode& node, uint32_t subMesh,
                                            const SharedMaterialData& material, const Shader& shader,
                                            int32_t subShader);

    /// Returns false when the pass can't be applied in a way that suits batches. What was added before is drawn then.
    bool Add(const MaterialPass& pass);
    /// Adds a draw of a batch renderer group. The pass's item doesn't matter.
    bool Add(const MaterialPass& pass, const InstancedDraw& draw);
    void Flush();
    /// Sets whether what is added next shows its back sides, too, whatever its pass says.
    void SetTwoSided(bool isTwoSided);

private:
    /// The properties of an object that decide on the variant of the shader.
    enum Variant : uint32_t
    {
        kCrossFades = 1,
        kHasStaticLightmap = 2,
        kHasDynamicLightmap = 4,
        kHasLightProbe = 8,
        kIsInstanced = 16
    };

    /// An object that waits for its batch.
    struct Entry
    {
        const SharedMaterialData* material;
        RenderItem item;
        LightProbeMode probeMode;
    };
    struct InstancedEntry
    {
        const SharedMaterialData* material;
        InstancedDraw draw;
    };

    /// The arrays of BatchedDraws. They lie in one block, which the device frees by the first of them.
    struct Arrays
    {
        DrawBatch* batches;
        DrawBuffersRange* ranges;
        uint8_t* rows;
        GfxTextureParam* textures;
        VertexStreamSetup* streams;
        DrawBatchLateLatch* lateLatches;
        DrawBatchInstances* instances;
        int32_t* instanceIndices;
    };

    LightProbeMode GetLightProbeMode(const RenderNode& node) const;
    uint32_t GetVariant(const RenderNode& node, LightProbeMode probeMode) const;
    bool NeedsPass(const MaterialPass& pass, uint32_t variant) const;
    bool UsePass(const MaterialPass& pass, const RendererData& lightmaps, uint32_t variant);
    void ApplyPass(const MaterialPass& pass, const RendererData& lightmaps, uint32_t variant);

    bool Allocate();
    void WriteDraw(const Entry& entry);
    void WriteInstances(const InstancedEntry& entry);
    bool FindRange(const DrawMeshData& mesh, uint32_t subMesh);
    DrawBatch& WriteBatch(const SharedMaterialData& material, bool isMirrored);
    bool JoinStaticBatch(const SharedMaterialData& material);
    void WriteMaterial(const SharedMaterialData& material, DrawBatch& batch);
    void WriteLateLatch(uint32_t index);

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

    // Objects that are not drawn yet. One of the two lists is empty
    dynamic_array<Entry> m_Entries{kMemTempAlloc};
    dynamic_array<InstancedEntry> m_InstancedEntries{kMemTempAlloc};

    // Only used while they are written
    Arrays m_Begin = {};
    Arrays m_End = {};
    const RenderNode* m_Node = nullptr; ///< of the last draw
    const SharedMaterialData* m_Material = nullptr;
    uint32_t m_IndexCount = 0;
    const DrawMeshData* m_Mesh = nullptr; ///< the last one that was looked at
    uint32_t m_SubMesh = 0;
    bool m_NeedsStreams = false; ///< the device doesn't have that mesh's yet
    bool m_HasRange = false;
    DrawBuffersRange m_Range;
};
