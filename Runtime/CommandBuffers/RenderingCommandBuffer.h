#pragma once

#include "Runtime/CommandBuffers/RecordedCommands.h"
#include "Runtime/Core/String.h"

#include <memory>
#include <span>

class GraphicsBuffer;
class Material;
class Mesh;
class RenderTexture;
class Renderer;
class TextureStackCompletions;

/// The queue on which the device does everything. Queues with lower numbers only compute, beside it.
constexpr uint32_t kGraphicsQueue = 3;

enum CommandBufferExecutionFlags : uint32_t
{
    kCommandBufferAsyncCompute = 2 ///< may run where the device only computes
};

/// Rendering commands that are recorded once, and carried out as often as somebody wants: at once, by a camera or a
/// light when its rendering gets to some moment, or by a scripted render pipeline.
///
///     auto* buffer = NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
///     buffer->AddSetRenderTarget(RenderTargetIdentifier::Of(texture->GetInstanceID()), {}, {});
///     buffer->AddDrawMesh(matrix, mesh, material, 0, 0, nullptr);
///     ExecuteCommandBuffer(*buffer, nodes);
///     buffer->Release();
///
/// Recording touches neither the graphics device nor the objects that are named. These may go before the buffer runs:
/// then their commands do nothing. Property sheets are copied. Main thread only, except for the references.
class RenderingCommandBuffer final : public SharedObject
{
public:
    explicit RenderingCommandBuffer(MemLabelId label);
    /// Copies the commands. Each buffer may be changed without the other.
    RenderingCommandBuffer(const RenderingCommandBuffer& source, MemLabelId label);

    void Clear();
    const RecordedCommands& GetCommands() const { return *m_Commands; }
    bool IsEmpty() const { return GetSizeInBytes() == 0; }
    size_t GetSizeInBytes() const { return m_Commands->stream.GetSize(); }

    /// The name for messages.
    const core::string& GetName() const { return m_Name; }
    void SetName(core::string_ref name) { m_Name = name; }

    /// Returns false, and changes nothing, unless the buffer is empty. Clear resets the flags.
    bool SetExecutionFlags(uint32_t flags);
    uint32_t GetExecutionFlags() const { return m_ExecutionFlags; }
    /// Sets the queue on which cameras and lights run it.
    void SetQueueType(uint32_t queue) { m_QueueType = queue; }
    uint32_t GetQueueType() const { return m_QueueType; }
    /// Tiles of textures that the commands make. Virtual texturing makes the list, and is told each time the buffer has
    /// run. Scripts may still have the buffer when the module has ended.
    std::shared_ptr<TextureStackCompletions>& GetTextureStackCompletions() { return m_TextureStackCompletions; }
    TextureStackCompletions* GetTextureStackCompletions() const { return m_TextureStackCompletions.get(); }
    /// Whether something reads what the camera draws into.
    bool UsesCameraTarget() const { return m_UsesCameraTarget; }

    // --- Draws. Materials may be null, which draws nothing. Pass -1 is all of them, one after the other. Properties go
    // before those of the material, and may be null. ---

    void AddDrawRenderer(const Renderer& renderer, const Material* material, int32_t subMesh, int32_t pass);
    void AddDrawMesh(const Matrix4x4f& matrix, const Mesh* mesh, const Material* material, int32_t subMesh,
                     int32_t pass, const ShaderPropertySheet* properties);
    void AddDrawMeshInstanced(const Mesh* mesh, int32_t subMesh, const Material* material, int32_t pass,
                              std::span<const Matrix4x4f> matrices, const ShaderPropertySheet* properties);
    void AddDrawMeshInstancedProcedural(const Mesh* mesh, int32_t subMesh, const Material* material, int32_t pass,
                                        int32_t instanceCount, const ShaderPropertySheet* properties);
    void AddDrawMeshInstancedIndirect(const Mesh* mesh, int32_t subMesh, const Material* material, int32_t pass,
                                      GfxBufferID arguments, uint32_t argumentsOffset,
                                      const ShaderPropertySheet* properties);
    void AddDrawProcedural(const Matrix4x4f& matrix, const Material* material, int32_t pass, GfxPrimitiveType topology,
                           uint32_t vertexCount, uint32_t instanceCount, const ShaderPropertySheet* properties);
    void AddDrawProceduralIndexed(GfxBufferID indexBuffer, const Matrix4x4f& matrix, const Material* material,
                                  int32_t pass, GfxPrimitiveType topology, uint32_t indexCount, uint32_t instanceCount,
                                  const ShaderPropertySheet* properties);
    void AddDrawProceduralIndirect(const Matrix4x4f& matrix, const Material* material, int32_t pass,
                                   GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset,
                                   const ShaderPropertySheet* properties);
    void AddDrawProceduralIndexedIndirect(GfxBufferID indexBuffer, const Matrix4x4f& matrix, const Material* material,
                                          int32_t pass, GfxPrimitiveType topology, GfxBufferID arguments,
                                          uint32_t argumentsOffset, const ShaderPropertySheet* properties);
    void AddDrawOcclusionMesh(const RectInt& viewport) { Add<RenderingCommands::DrawOcclusionMesh>(viewport); }
    void AddDrawRendererList(const RendererList& list) { Add<RenderingCommands::DrawRendererList>(list); }

    // --- What is drawn into ---

    struct Actions
    {
        GfxLoadAction load = kGfxLoad;
        GfxStoreAction store = kGfxStore;
    };
    void AddSetRenderTarget(const RenderTargetIdentifier& target, const Actions& color, const Actions& depth);
    /// Sets up to eight colours at once. Missing actions are 0. `flags` are ReadOnlyTargetFlags.
    void AddSetRTBuffers(std::span<const RenderTargetIdentifier> colors, std::span<const int32_t> colorLoad,
                         std::span<const int32_t> colorStore, const RenderTargetIdentifier& depth,
                         const Actions& depthActions, const RenderTargetPart& part, uint32_t flags);
    void AddSetRandomWriteTarget(int32_t index, const RenderTargetIdentifier& target);
    /// A buffer that has gone is left out.
    void AddSetRandomWriteTarget(int32_t index, const GraphicsBuffer* buffer, bool keepsCounter);
    void AddClearRandomWriteTargets() { Add<RenderingCommands::ClearRandomWriteTargets>(); }
    void AddClearRenderTarget(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
    {
        Add<RenderingCommands::ClearRenderTarget>(color, clearFlags, depth, stencil);
    }
    void AddSetViewport(const RectInt& rect) { Add<RenderingCommands::SetViewport>(rect); }
    void AddEnableScissor(const RectInt& rect) { Add<RenderingCommands::EnableScissor>(rect); }
    void AddDisableScissor() { Add<RenderingCommands::DisableScissor>(); }

    // --- Textures. Temporary ones are borrowed under a shader property's name, by which shaders and
    // RenderTargetIdentifiers know them until they are given back, at the latest when the buffer has run. ---

    /// With `isForPresentEyes`, the texture is for the eyes that are being drawn then, whatever the description says.
    void AddGetTemporaryRT(FastPropertyName name, const RenderTextureDesc& desc, TextureFilterMode filterMode,
                           bool isForPresentEyes);
    void AddReleaseTemporaryRT(FastPropertyName name) { Add<RenderingCommands::ReleaseTemporaryRT>(name); }
    /// The values are, for the source, its element, mip, x, y, width and height; for the destination, its element, mip,
    /// x and y. `mode` says how much is copied: a RenderingCommands::CopyTexture::Mode.
    void AddCopyTexture(const RenderTargetKey& source, const int32_t (&sourceValues)[6],
                        const RenderTargetKey& destination, const int32_t (&destinationValues)[4], int32_t mode);
    void AddConvertTexture(const RenderTargetKey& source, int32_t sourceElement, const RenderTargetKey& destination,
                           int32_t destinationElement);
    void AddBlit(const RenderTargetKey& source, const RenderTargetKey& destination, const Material* material,
                 int32_t pass, const Vector2f& scale, const Vector2f& offset, int32_t sourceSlice,
                 int32_t destinationSlice);
    void AddGenerateMips(const RenderTargetKey& texture);
    /// Without a destination, the texture is resolved into itself.
    void AddResolveAntiAliasedSurface(const RenderTexture* source, const RenderTexture* destination);
    void AddIncrementUpdateCount(const RenderTargetKey& texture);
    void AddSetShadowSamplingMode(const RenderTargetKey& texture, ShadowSamplingMode mode);
    void AddSwitchIntoFastMemory(const RenderTargetKey& texture, uint32_t flags, float residency, bool copiesContents);
    void AddSwitchOutOfFastMemory(const RenderTargetKey& texture, bool copiesContents);
    void AddProcessVTFeedback(const RenderTargetKey& texture, uint32_t resolver, int32_t slice, int32_t mip, int32_t x,
                              int32_t width, int32_t y, int32_t height);

    // --- Shader properties and keywords of everybody ---

    void AddSetGlobalInt(FastPropertyName name, int32_t value) { Add<RenderingCommands::SetGlobalInt>(name, value); }
    void AddSetGlobalFloat(FastPropertyName name, float value) { Add<RenderingCommands::SetGlobalFloat>(name, value); }
    void AddSetGlobalVector(FastPropertyName name, const Vector4f& value)
    {
        Add<RenderingCommands::SetGlobalVector>(name, value);
    }
    void AddSetGlobalMatrix(FastPropertyName name, const Matrix4x4f& value)
    {
        Add<RenderingCommands::SetGlobalMatrix>(name, value);
    }
    /// `element` is a RenderTextureSubElement.
    void AddSetGlobalTexture(FastPropertyName name, const RenderTargetKey& texture, int32_t element);
    void AddSetGlobalBuffer(FastPropertyName name, GfxBufferID buffer)
    {
        Add<RenderingCommands::SetGlobalBuffer>(name, buffer);
    }
    void AddSetGlobalConstantBuffer(GfxBufferID buffer, FastPropertyName name, uint32_t offset, uint32_t size)
    {
        Add<RenderingCommands::SetGlobalConstantBuffer>(buffer, name, offset, size);
    }
    void AddSetGlobalFloatArray(FastPropertyName name, std::span<const float> values);
    void AddSetGlobalVectorArray(FastPropertyName name, std::span<const Vector4f> values);
    void AddSetGlobalMatrixArray(FastPropertyName name, std::span<const Matrix4x4f> values);
    /// Keywords are given by their numbers, in the global space or the shader's own.
    void AddSetShaderKeyword(uint32_t keyword, bool enabled)
    {
        Add<RenderingCommands::SetShaderKeyword>(keyword, enabled);
    }
    void AddSetMaterialKeyword(const Material* material, uint32_t keyword, bool enabled);

    // --- Compute shaders, by their instance IDs ---

    void AddSetComputeParam(int32_t shader, FastPropertyName name, ComputeValue::Type type, const void* data,
                            size_t size);
    void AddSetComputeTextureParam(int32_t shader, int32_t kernel, FastPropertyName name,
                                   const RenderTargetKey& texture, int32_t mipLevel, int32_t element)
    {
        Add<RenderingCommands::SetComputeTextureParam>(shader, kernel, name, texture, mipLevel, element);
    }
    void AddSetComputeBufferParam(int32_t shader, int32_t kernel, FastPropertyName name, GfxBufferID buffer)
    {
        Add<RenderingCommands::SetComputeBufferParam>(shader, kernel, name, buffer);
    }
    void AddSetComputeConstantBufferParam(int32_t shader, FastPropertyName name, GfxBufferID buffer, uint32_t offset,
                                          uint32_t size)
    {
        Add<RenderingCommands::SetComputeConstantBufferParam>(shader, name, buffer, offset, size);
    }
    void AddSetComputeParamsFromMaterial(int32_t shader, int32_t kernel, const Material* material);
    void AddSetComputeKeyword(int32_t shader, uint32_t keyword, bool enabled)
    {
        Add<RenderingCommands::SetComputeKeyword>(shader, uint16_t(keyword), enabled);
    }
    void AddDispatchCompute(int32_t shader, int32_t kernel, int32_t x, int32_t y, int32_t z);
    /// The numbers of groups come from a buffer.
    void AddDispatchComputeIndirect(int32_t shader, int32_t kernel, GfxBufferID arguments, uint32_t argumentsOffset);

    // --- Buffers. Commands with none, or with no data, are left out. ---

    void AddSetGraphicsBufferData(GfxBufferID buffer, const void* data, size_t size, size_t offset);
    void AddSetGraphicsBufferCounterValue(const GraphicsBuffer* buffer, uint32_t value);
    void AddCopyCounterValue(const GraphicsBuffer* source, const GraphicsBuffer* destination,
                             uint32_t destinationOffset);
    void AddCopyBuffer(GfxBufferID source, GfxBufferID destination)
    {
        Add<RenderingCommands::CopyBuffer>(source, destination);
    }

    // --- Matrices, and how everything is drawn ---

    /// A null matrix stays as it is.
    void AddSetViewProjectionMatrices(const Matrix4x4f* view, const Matrix4x4f* projection);
    void AddSetGlobalDepthBias(float bias, float slopeBias)
    {
        Add<RenderingCommands::SetGlobalDepthBias>(bias, slopeBias);
    }
    void AddSetInvertCulling(bool invert) { Add<RenderingCommands::SetInvertCulling>(invert); }
    void AddSetSinglePassStereo(SinglePassStereo mode) { Add<RenderingCommands::SetSinglePassStereo>(mode); }
    void AddSetInstanceMultiplier(uint32_t multiplier) { Add<RenderingCommands::SetInstanceMultiplier>(multiplier); }
    void AddSetFoveatedRenderingMode(uint32_t mode) { Add<RenderingCommands::SetFoveatedRenderingMode>(mode); }
    void AddConfigureFoveatedRendering(const FoveatedRenderingConfiguration* configuration)
    {
        Add<RenderingCommands::ConfigureFoveatedRendering>(configuration);
    }
    /// There is a matrix for each eye.
    void AddSetLateLatchProjectionMatrices(std::span<const Matrix4x4f, 2> matrices);
    void AddMarkLateLatchMatrixShaderPropertyID(FastPropertyName name, uint32_t matrix)
    {
        Add<RenderingCommands::MarkLateLatchMatrixShaderPropertyID>(name, matrix);
    }
    void AddUnmarkLateLatchMatrix(uint32_t matrix) { Add<RenderingCommands::UnmarkLateLatchMatrix>(matrix); }

    // --- Plug-ins, which are called when the device gets there ---

    void AddIssuePluginEvent(PluginCallback callback, int32_t eventID)
    {
        Add<RenderingCommands::IssuePluginEvent>(callback, eventID);
    }
    void AddIssuePluginEventAndData(PluginDataCallback callback, int32_t eventID, void* data)
    {
        Add<RenderingCommands::IssuePluginEventAndData>(callback, eventID, data);
    }
    void AddIssuePluginEventAndDataWithFlags(PluginDataCallback callback, int32_t eventID, uint32_t flags, void* data)
    {
        Add<RenderingCommands::IssuePluginEventAndDataWithFlags>(callback, eventID, flags, data);
    }
    void AddIssuePluginCustomBlit(PluginDataCallback callback, uint32_t command, const RenderTargetKey& source,
                                  const RenderTargetKey& destination, uint32_t parameter, uint32_t flags)
    {
        Add<RenderingCommands::IssuePluginCustomBlit>(callback, command, source, destination, parameter, flags);
    }
    void AddIssuePluginTextureUpdate(PluginDataCallback callback, TextureID texture, uint32_t userData,
                                     bool isSecondVersion)
    {
        Add<RenderingCommands::IssuePluginTextureUpdate>(callback, texture, userData, isSecondVersion);
    }

    // --- Fences, read-backs, and samples for the device's profiler ---

    /// Returns null when the device has none.
    GraphicsFence* AddCreateGPUFence(uint32_t type, uint32_t stage);
    void AddWaitOnGPUFence(GraphicsFence& fence, uint32_t stage);

    /// The callback of a read-back, and the place for its data. Without a destination, they go into the engine's own
    /// memory.
    struct ReadbackReceiver
    {
        ScriptingObjectPtr callback;
        const ReadbackNativeArrayData* destination = nullptr;
    };
    void AddRequestAsyncReadback(GfxBufferID buffer, uint64_t bufferSize, uint64_t size, uint64_t offset,
                                 const ReadbackReceiver& receiver);
    void AddRequestAsyncReadback(const Texture& texture, const TextureRegion& region, GraphicsFormat format,
                                 const ReadbackReceiver& receiver);
    /// The engine itself calls these.
    void AddRequestAsyncReadbackNative(const GraphicsBuffer& buffer, uint32_t size, uint32_t offset,
                                       NativeReadbackCallback callback, uint64_t firstWord, uint64_t secondWord);
    void AddWaitAllAsyncReadbackRequests() { Add<RenderingCommands::WaitAllAsyncReadbackRequests>(); }

    void AddBeginSample(ProfilerMarker& marker) { Add<RenderingCommands::BeginSample>(&marker); }
    void AddEndSample(ProfilerMarker& marker) { Add<RenderingCommands::EndSample>(&marker); }

private:
    ~RenderingCommandBuffer() override;

    /// Makes a copy first if others hold the commands.
    RecordedCommands& GetWritableCommands()
    {
        if (!m_Commands->IsOnlyReference()) [[unlikely]]
            CopyCommands();
        return *m_Commands;
    }
    void CopyCommands();

    template <class Command, class... Values>
    void Add(const Values&... values)
    {
        GetWritableCommands().Append<Command>() = Command{values...};
    }

    const MemLabelId m_Label;
    RecordedCommands* m_Commands;
    core::string m_Name;
    uint32_t m_QueueType = kGraphicsQueue;
    uint32_t m_ExecutionFlags = 0;
    bool m_UsesCameraTarget = false;
    std::shared_ptr<TextureStackCompletions> m_TextureStackCompletions;
};
