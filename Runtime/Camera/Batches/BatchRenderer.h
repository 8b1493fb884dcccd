#pragma once

#include "Runtime/Camera/Batches/PassInputs.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Graphics/Instancing/InstancingLayout.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

/// A pass with the material and the shader that it is drawn for.
struct MaterialPass
{
    const SharedMaterialData* material;
    Shader* shader;
    ShaderPass* pass;
    int32_t subShader;
    int32_t passIndex;
    RenderItem item;             ///< the first item that the pass draws
    bool isForOneItem = false;   ///< `item` is the only item of the pass
    bool isOneOfSeveral = false; ///< the object has other passes, too: all must put the vertices in the same places
    const RenderStateOverride* stateOverride = nullptr;
    GrabPassRecordMap* grabRecords = nullptr;
};

/// Whether the project lets the engine draw the meshes of several nodes as one.
bool IsDynamicBatchingEnabled();

struct BatchSettings
{
    bool allowsDynamicBatching = IsDynamicBatchingEnabled();
    bool allowsInstancing = true;                               ///< false: only nodes that are always instanced are
    uint32_t previousMatrixFrame = RendererData::kNeverUpdated; ///< for draws of motion, see InstanceList
};

/// Draws render nodes with as few calls as possible. A pass is applied once; the nodes that follow it are collected
/// until something changes that the shader reads:
///
///     BatchRenderer batches(device, queue);
///     if (batches.ApplyPass(pass, shaderContext))
///         for (const RenderItem& item : items)
///             batches.Add(item);
///     batches.Flush();
///
/// What differs from object to object is set by SetConstant, between the items. Materials that say so are instanced:
/// their shader reads much of that for each item, so that equal meshes are one draw all the same.
///
/// Lives on the stack of one drawing job.
class BatchRenderer
{
public:
    BatchRenderer(GfxDevice& device, const RenderNodeQueue& nodes, const BatchSettings& settings = {});
    BatchRenderer(const BatchRenderer&) = delete;
    ~BatchRenderer() { Flush(); }

    /// Draws what was added before, then applies the pass. Returns false when there is nothing to draw with: then Add
    /// does nothing.
    bool ApplyPass(const MaterialPass& pass, GlobalShaderProperties& shaderContext);
    void Add(const RenderItem& item);
    /// Adds an item for which no constants have changed since the last one, if they have the same material and their
    /// nodes look alike, as those of most neighbours do. That spares all further questions. Returns false when the item
    /// needs these questions.
    bool AddAlike(const RenderItem& item, const SharedMaterialData* material);
    /// Goes on with the applied pass for another item, whose material and renderer may have values of their own: values
    /// that differ are set like constants. Returns false when the pass must be applied again.
    bool ContinuePass(const MaterialPass& pass);
    void Flush();

    // These are constants of the items that are added next, also in the middle of a pass. What was added before is
    // drawn first, unless the shader doesn't read them, or has its own for each instance.

    void SetConstant(BuiltinShaderVector constant, const Vector4f& value);
    void SetConstant(BuiltinShaderMatrix constant, const Matrix4x4f& value);
    void SetTexture(BuiltinShaderTexEnv texture, const TexturePropertyBinding& value);

    GfxDevice& GetDevice() { return m_Device; }

private:
    struct BatchKey
    {
        RenderNode::DrawFunction draw;
        RenderNode::DrawBatchFunction drawBatch;
        uint32_t capabilities;
        uint32_t geometryFlags;

        bool operator==(const BatchKey&) const = default;
    };

    /// The engine's constants that are the same for all items of a draw, since the shader reads them only once: a bit
    /// for each.
    struct SharedConstants
    {
        uint32_t vectors[4];
        uint32_t matrices;
        uint32_t textures;
    };

    InstancingMode GetInstancingMode(uint32_t capabilities) const;
    void ApplyVariant(const MaterialPass& pass, GlobalShaderProperties& shaderContext);
    bool SuitsSprites() const;
    void ReadPrograms(const MaterialPass& pass, const ShaderVariants& variants);
    bool SuitsInstances(const RenderNodeProperties& properties);
    bool IsUnread(const RenderNodeProperties& properties);
    bool AreDrawnTogether(const RenderNodeProperties& a, const RenderNodeProperties& b);
    bool CanFollow(const RenderNode& node) const;
    PassInputs::Difference CompareMaterial(const MaterialPass& pass) const;
    void AddInstance(const RenderItem& item);

    GfxDevice& m_Device;
    BuiltinShaderParams& m_Constants; ///< the device's, which a pass takes up when it is applied
    ShaderPropertySheet m_Changed;    ///< since the pass was applied
    const RenderNodeQueue& m_Nodes;
    const BatchSettings m_Settings;
    const bool m_CanInstance; ///< the device

    // These belong to the applied pass
    const Shader* m_Shader = nullptr;
    bool m_IsOneOfSeveral = false;
    PassInputs m_Inputs;
    const SharedMaterialData* m_Material = nullptr; ///< of the next item
    uint32_t m_Channels = ShaderPass::kCannotBeApplied;
    RuntimeShader::DisableBatching m_DisableBatching = RuntimeShader::kBatchingAllowed;
    SharedConstants m_SharedConstants = {};
    bool m_IsAlwaysInstanced = false;
    bool m_HasInstancingVariant = false;
    bool m_HasProceduralVariant = false;
    InstancingMode m_InstancingMode = kInstancingOff;
    RenderNodeProperties m_Properties = {}; ///< of its first item
    uint32_t m_GeometryFlags = 0;
    RenderNode::DrawFunction m_Draw = nullptr;
    InstancingLayout m_Instancing;
    uint32_t m_SuitableLayout = 0; ///< of properties that instances can have of their own: the last one found
    uint32_t m_UnreadLayout = 0;   ///< of properties that make no difference: the last one found

    dynamic_array<RenderItem> m_Pending{kMemTempAlloc};
    dynamic_array<Vector4f> m_InstanceVectors{kMemTempAlloc}; ///< see RenderBatch
    dynamic_array<const SharedMaterialData*> m_InstanceMaterials{kMemTempAlloc};
    BatchKey m_Key = {}; ///< of all that are pending
};
