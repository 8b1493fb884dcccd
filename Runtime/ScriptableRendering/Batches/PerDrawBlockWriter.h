#pragma once

#include "Runtime/Camera/Batches/ObjectConstants.h"
#include "Runtime/ScriptableRendering/Batches/ObjectLights.h"
#include "Runtime/Shaders/Batching/BatchBindings.h"

#include <optional>

/// Writes what batched shaders know of an object: their constant buffer "QuarnPerDraw", and the textures that come with
/// the object.
///
///     PerDrawBlockWriter objects({&scene, &settings, frame});
///     objects.BeginPass(layout, bindings);
///     textures = objects.FillPerDrawBlock(node, nodeIndex, probeMode, memory, textures); // GetBlockSize() bytes
///
/// What the objects of one run share is worked out once. Belongs to one drawing job.
class PerDrawBlockWriter
{
public:
    struct Source
    {
        const SharedRendererScene* scene = nullptr;        ///< null for shadows, which know places and layers alone
        const RendererDrawingSettings* settings = nullptr; ///< likewise
        uint32_t frame = 0;                                ///< see RendererUpdateManager::GetFrameCount
    };
    explicit PerDrawBlockWriter(const Source& source);

    /// Both must last as long as the pass.
    void BeginPass(const PerDrawLayout& layout, const BatchBindings& bindings);
    uint32_t GetBlockSize() const { return m_BlockSize; }
    uint32_t GetBufferSize() const { return uint32_t(m_Layout->size); } ///< that the shader declares

    /// `probeMode` is the node's, unless nobody has asked for the light of probes. Only textures that differ from those
    /// of the object before are written; returns their end.
    GfxTextureParam* FillPerDrawBlock(const RenderNode& node, uint32_t nodeIndex, LightProbeMode probeMode,
                                      uint8_t* block, GfxTextureParam* textures);
    /// Whether shaders see no difference between two objects, except for their numbers and boxes.
    bool AreEqual(const uint8_t* block, const uint8_t* other) const;

private:
    bool Wants(PerDrawGroup group) const { return (m_Groups >> group & 1) != 0; }
    bool IsAsked(uint32_t perObjectData) const
    {
        return m_Source.settings && (m_Source.settings->perObjectData & perObjectData) != 0;
    }
    template <size_t kCount>
    void WriteVectors(PerDrawGroup group, const Vector4f* vectors);
    void WriteTransform(const RenderNode& node);
    void WriteLightmaps(const RenderNode& node);
    void WriteLightProbes(const RenderNode& node, LightProbeMode mode);
    void WriteReflectionProbes(const RenderNode& node, uint32_t nodeIndex);
    void WriteMotion(const RenderNode& node);
    void Bind(PerDrawTexture texture, TextureID id);

    const Source m_Source;
    std::optional<ObjectLights> m_Lights;
    ObjectConstants::LightProbeConstants m_AmbientProbe = {};

    // These are the pass's
    const PerDrawLayout* m_Layout = nullptr;
    const BatchBindings* m_Bindings = nullptr;
    uint32_t m_Groups = 0;
    uint32_t m_BlockSize = 0;
    bool m_HasGaps = false; ///< the block has unused bytes between its groups
    bool m_ReadsReflections = false;
    std::optional<TextureID> m_BoundTextures[kPerDrawTextureCount];

    // Values of the object before
    std::optional<ProbeVolumeConstants> m_ProbeVolume;
    uint16_t m_ProbeVolumeIndex = RenderNode::kNoProbe;
    LightProbeMode m_ProbeVolumeMode = kLightProbesLightmapped;
    struct Reflections
    {
        bool areDefaults = false; ///< those that all objects without a probe near them share
        TextureID textures[2];
        ReflectionProbeConstants constants[2];
    } m_Reflections;

    // Only used while an object is written
    uint8_t* m_Block = nullptr;
    GfxTextureParam* m_Textures = nullptr;
};

/// Inverts matrices of objects that are scaled to a plane, a line or a point, too: what is lost there becomes 0.
void InvertObjectMatrix(const Matrix4x4f& matrix, Matrix4x4f& inverse);
