/*
 * Turns calls on the GfxDevice interface into commands. A typical method builds a GfxCommand from
 * its arguments, and m_Serialize decides whether it goes into m_CommandQueue or is executed on
 * m_RealDevice on the spot. State that callers may read back is stored in the client as it is
 * recorded, so the answer follows the order of the calls and not the progress of the render
 * thread. A method that needs an answer from the device either calls it directly, or submits and
 * blocks on the worker's signal. Order matters throughout: state is only recorded, and goes out
 * with a later command that submits.
 */
#pragma once

#include "Runtime/GfxDevice/RenderThread/GfxCommands.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceWorker.h"

#include <map>
#include <memory>

/// The main thread's device, in front of the real one. It writes each call into a queue, from which the render thread
/// has the real device carry them out. It remembers what callers may ask for, so that questions need not wait; what it
/// makes are records of its own (see ClientRecords.h).
///
/// The calls go straight to the real device when there is no render thread, and between AcquireThreadOwnership and
/// ReleaseThreadOwnership.
///
/// Graphics jobs record into further clients, which share the main one's render thread. They cannot wait for it.
class GfxDeviceClient final : public GfxDevice
{
public:
    /// The client ends the real device. With a render thread, each command and its data may take half of the queue;
    /// more is sent in chunks.
    GfxDeviceClient(GfxThreadableDevice& realDevice, bool isThreaded, uint32_t queueSize = 8 << 20);
    /// Makes a client for a graphics job.
    explicit GfxDeviceClient(GfxDeviceClient& mainClient);
    ~GfxDeviceClient() override;

    /// From then on, the calling thread owns the real device for the rest of its life.
    void StopRenderThread();

    // These are for graphics jobs

    void BeginRecording();
    /// Records the client's last command. The client may be in use again before the call returns.
    void EndRecording();
    void ResetCommandQueue();

    // True while calls are written to the queue. It is false while the caller owns the real
    // device, so it does not tell whether there is a render thread; m_Threaded does.
    bool IsRecording() const { return m_Serialize; }

    // The base of the other Record variants. It does not submit, which suits state: a new blend
    // state or matrix has no effect until something is drawn, and that later command hands over
    // the queue.
    template <GfxCommandID ID, class... Arguments>
    void Record(Arguments&&... arguments)
    {
        // Both routes run the same command type, so threaded and direct mode cannot drift apart in
        // what they pass on. The braces reject narrowing conversions, so a size_t does not slip
        // into a 32-bit field without an explicit cast, as around strlen further down.
        GfxCommand<ID> command{std::forward<Arguments>(arguments)...};
        // On the direct route the command has been executed when Record returns. On the queued
        // route it may run much later, so a caller must not count on its effect.
        if (m_Serialize)
            WriteGfxCommand(*m_CommandQueue, command);
        else
            command.Execute(m_RealDevice);
    }
    /// Ends a unit of work: the render thread may begin.
    template <GfxCommandID ID, class... Arguments>
    void RecordAndSubmit(Arguments&&... arguments)
    {
        // The submit covers what has been written to the queue so far, so state recorded before
        // this command goes out together with it.
        Record<ID>(std::forward<Arguments>(arguments)...);
        SubmitCommands();
    }
    /// Does the same for a draw, but need not submit it at once: more draws follow, and then a command that is
    /// submitted, such as the end of the frame.
    template <GfxCommandID ID, class... Arguments>
    void RecordDraw(Arguments&&... arguments)
    {
        // The order is the same as in RecordAndSubmit: the draw has to be in the queue before the
        // queue is offered, or the offer would leave it out.
        Record<ID>(std::forward<Arguments>(arguments)...);
        OfferCommands();
    }
    /// Returns once it is carried out.
    template <GfxCommandID ID, class... Arguments>
    void RecordAndWait(Arguments&&... arguments)
    {
        // When CanWait refuses, the command is not even recorded, and the caller's outputs keep
        // their old values. Callers therefore set them beforehand: ReadPixels starts from false,
        // GetSparseTextureTileSize from 1 by 1.
        if (!CanWait())
            return;
        // The submit has to come before the wait. The render thread signals when it has carried
        // out the command, and it cannot reach a command that was not handed over, so this thread
        // would block for good.
        RecordAndSubmit<ID>(std::forward<Arguments>(arguments)...);
        // On the direct route the command has already run inside Record on this thread. No signal
        // would come, so there must be no wait.
        if (m_Serialize)
            m_DeviceWorker->WaitForSignal();
    }
    void SubmitCommands()
    {
        // Without recording there is nothing to hand over, as the commands have already run.
        // Callers may therefore submit without knowing the mode.
        if (m_Serialize)
            m_CommandQueue->SubmitWrite();
    }
    void OfferCommands()
    {
        if (m_Serialize)
            m_CommandQueue->OfferWrite();
    }

    // The operations. If there is no comment, the client only passes them on.

    void InvalidateState() override;
    // Nothing is recorded for the two plug-in hooks, so a call here does not reach the real device
    // through this client.
    void BeforePluginRender() override {}
    void AfterPluginRender() override {}
    // Asked on the calling thread without a wait, so the answer does not take account of commands
    // that are still in the queue. The same goes for the other getters that call m_RealDevice
    // directly.
    uint32_t GetDeviceCapsWord() override { return m_RealDevice.GetDeviceCapsWord(); }
    void SetMaxPendingFrames(uint32_t count) override;

    void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil) override
    {
        // A clear is work for the GPU in its own right, so it is submitted, and the state recorded
        // ahead of it goes with it.
        RecordAndSubmit<kGfxCmd_Clear>(clearFlags, color, depth, stencil);
    }
    void ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask, float depth,
                   uint32_t stencil) override
    {
        RecordAndSubmit<kGfxCmd_ClearImpl>(clearFlags, colorCount, colors, colorMask, depth, stencil);
    }

    // Fixed-function state

    bool SetInvertProjectionMatrix(bool invert) override;
    void RenderTargetBarrier() override { Record<kGfxCmd_RenderTargetBarrier>(); }
    uint32_t GetGraphicsJobWorkerCount() override { return m_RealDevice.GetGraphicsJobWorkerCount(); }
    uint32_t GetDeviceCountLimit() override { return m_RealDevice.GetDeviceCountLimit(); }
    const DeviceBlendState* CreateBlendState(const GfxBlendState& state) override;
    const DeviceDepthState* CreateDepthState(const GfxDepthState& state) override;
    const DeviceStencilState* CreateStencilState(const GfxStencilState& state) override;
    const DeviceRasterState* CreateRasterState(const GfxRasterState& state) override;
    // Takes a pointer from the matching Create call. The command stores which state to use, so the
    // state has to exist until the render thread has got there.
    void SetBlendState(const DeviceBlendState* state) override { Record<kGfxCmd_SetBlendState>(state); }
    void SetRasterState(const DeviceRasterState* state) override { Record<kGfxCmd_SetRasterState>(state); }
    void SetDepthState(const DeviceDepthState* state) override { Record<kGfxCmd_SetDepthState>(state); }
    void SetStencilState(const DeviceStencilState* state, int32_t stencilRef) override
    {
        Record<kGfxCmd_SetStencilState>(state, stencilRef);
    }
    void SetSRGBWrite(bool enable) override
    {
        // The value is stored before it is recorded because GetSRGBWrite answers from it. After
        // SetSRGBWrite(true) the getter says true at once, although the render thread may not have
        // applied it yet.
        m_SRGBWrite = enable;
        Record<kGfxCmd_SetSRGBWrite>(enable);
    }
    bool GetSRGBWrite() override { return m_SRGBWrite; }
    void SetUserBackfaceMode(bool enable) override
    {
        // m_UserBackfaceMode, like m_ForceCullMode below, belongs to the base class. Setting it
        // here keeps the client's base part in step with what is recorded for the real device.
        m_UserBackfaceMode = enable;
        Record<kGfxCmd_SetUserBackfaceMode>(enable);
    }
    void SetForceCullMode(CullMode mode) override
    {
        m_ForceCullMode = mode;
        Record<kGfxCmd_SetForceCullMode>(mode);
    }
    void SetWireframe(bool enable) override
    {
        m_Wireframe = enable;
        Record<kGfxCmd_SetWireframe>(enable);
    }
    bool GetWireframe() override { return m_Wireframe; }
    // The parameter is a reference to an array of exactly four values, so an array of another
    // length is a compile error and no count has to be passed.
    void SetDeviceStateValue(const uint32_t (&value)[4]) override { Record<kGfxCmd_SetDeviceStateValue>(value); }
    void ClearDeviceStateValue() override { Record<kGfxCmd_ClearDeviceStateValue>(); }
    void SetGlobalDepthBias(float bias, float slopeBias) override
    {
        // Named with its class, the call is not virtual and so does not come back to this method.
        // It updates the client's own copy; the command below updates the real device's.
        GfxDevice::SetGlobalDepthBias(bias, slopeBias);
        Record<kGfxCmd_SetGlobalDepthBias>(bias, slopeBias);
    }

    // Transforms

    void SetWorldMatrix(const Matrix4x4f& matrix) override
    {
        // There are two sets of matrices: the client's, which is current as soon as the call
        // returns, and the real device's, which follows when the command runs. The two agree only
        // after the queue has been worked through, so main-thread code has to read the client's.
        GfxDevice::SetWorldMatrix(matrix);
        Record<kGfxCmd_SetWorldMatrix>(matrix);
    }
    void SetViewMatrix(const Matrix4x4f& matrix) override
    {
        GfxDevice::SetViewMatrix(matrix);
        Record<kGfxCmd_SetViewMatrix>(matrix);
    }
    void SetProjectionMatrix(const Matrix4x4f& matrix) override
    {
        GfxDevice::SetProjectionMatrix(matrix);
        Record<kGfxCmd_SetProjectionMatrix>(matrix);
    }
    void UpdateViewProjectionMatrix() override
    {
        // Each side works the result out from the view and projection it has itself received, so
        // the command carries no data. It relies on coming after both matrices in the queue.
        GfxDevice::UpdateViewProjectionMatrix();
        Record<kGfxCmd_UpdateViewProjectionMatrix>();
    }
    void SetStereoTarget(uint32_t target) override
    {
        // The stereo state is part of the base class and is changed ahead of the command.
        // m_Serialize tells it whether the call is being recorded for later or is about to be
        // executed here.
        m_StereoState.UpdateViewProjection(target, m_Serialize);
        Record<kGfxCmd_SetStereoTarget>(target);
    }
    void SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix) override
    {
        m_StereoState.StoreEyeMatrix(eye, kind, matrix, m_Serialize);
        Record<kGfxCmd_SetStereoMatrix>(eye, kind, matrix);
    }
    void SetStereoViewport(uint32_t eye, const RectInt& rect) override
    {
        m_StereoState.SetEyeViewport(eye, rect, m_Serialize);
        Record<kGfxCmd_SetStereoViewport>(eye, rect);
    }
    void SetStereoScissor(const RectInt (&rects)[2]) override { Record<kGfxCmd_SetStereoScissor>(rects); }
    void SetStereoConstantBuffers(uint32_t a, uint32_t b, uint32_t c, uint64_t d) override
    {
        Record<kGfxCmd_SetStereoConstantBuffers>(a, b, c, d);
    }
    void SetStereoActiveEye(uint32_t eyes) override;
    void SaveStereoConstants() override { Record<kGfxCmd_SaveStereoConstants>(); }
    void RestoreStereoConstants() override { Record<kGfxCmd_RestoreStereoConstants>(); }
    void SetOddNegativeScale(bool flag) override { Record<kGfxCmd_SetOddNegativeScale>(flag); }
    void SetViewport(const RectInt& rect) override
    {
        m_Viewport = rect;
        Record<kGfxCmd_SetViewport>(rect);
    }
    RectInt GetViewport() override { return m_Viewport; }
    void SetScissorRect(const RectInt& rect) override
    {
        m_ScissorRect = rect;
        // Setting a rectangle also switches the scissor on. DisableScissor only clears the flag:
        // GetScissorRect still returns the last rectangle afterwards, so callers have to ask
        // IsScissorEnabled as well.
        m_ScissorEnabled = true;
        Record<kGfxCmd_SetScissorRect>(rect);
    }
    void DisableScissor() override
    {
        m_ScissorEnabled = false;
        Record<kGfxCmd_DisableScissor>();
    }
    bool IsScissorEnabled() override { return m_ScissorEnabled; }
    RectInt GetScissorRect() override { return m_ScissorRect; }

    void SetSinglePassStereo(SinglePassStereo mode) override;
    void SetLateLatchData(int32_t count, std::span<const LateLatchRecord> records, std::span<const uint32_t> indices,
                          const uint32_t (&settings)[3]) override
    {
        // A negative count is raised to 0, so -1 is recorded as 0. Each span is taken apart into
        // its length and its pointer, with the length first, since the command is told separately
        // how many elements belong to each array.
        RecordAndSubmit<kGfxCmd_SetLateLatchData>(std::max(count, 0), records.size(), records.data(), indices.size(),
                                                  indices.data(), settings[0], settings[1], settings[2]);
    }
    void MarkLateLatchMatrixShaderPropertyID(uint32_t matrix, uint32_t property) override
    {
        Record<kGfxCmd_MarkLateLatchMatrixShaderPropertyID>(matrix, property);
    }
    void UnmarkLateLatchMatrix(uint32_t matrix) override { Record<kGfxCmd_UnmarkLateLatchMatrix>(matrix); }
    void SetLateLatchProjectionMatrices(const Matrix4x4f (&matrices)[2]) override
    {
        Record<kGfxCmd_SetLateLatchProjectionMatrices>(matrices);
    }
    void SetPerRendererParams(uint32_t a, uint32_t b, uint32_t c) override
    {
        Record<kGfxCmd_SetPerRendererParams>(a, b, c);
    }
    void SetInstanceMultiplier(uint32_t multiplier) override;
    void SetFoveatedRenderingMode(uint32_t mode) override;
    void ConfigureFoveatedRendering(const FoveatedRenderingConfiguration* configuration) override
    {
        RecordAndSubmit<kGfxCmd_ConfigureFoveatedRendering>(configuration);
    }

    // Textures, shaders and constants

    void SetTextures(ShaderType shaderType, int32_t count, const GfxTextureParam* textures) override
    {
        Record<kGfxCmd_SetTextures>(shaderType, count, textures);
    }
    void SetTexturesByID(ShaderType shaderType, uint32_t count, const uint64_t* entries) override
    {
        Record<kGfxCmd_SetTexturesByID>(shaderType, count, entries);
    }
    void SetTextureParams(TextureID texture, const TextureSamplerDesc& desc) override
    {
        RecordAndSubmit<kGfxCmd_SetTextureParams>(texture, desc);
    }
    void SetShaderPropertiesCopied(const ShaderPropertySheet& properties) override;
    void SetShaderPropertiesShared(const ShaderPropertySheet& properties) override;
    void CreateGpuProgramParams(const GpuProgramWarmupRecord& record) override
    {
        // The caller may be on the thread that runs the real device, although the client is
        // recording. That thread is on the reading side of the queue, so the call goes straight to
        // the device instead of adding a second writer. From other threads it is recorded, and in
        // direct mode Record executes it.
        if (m_Serialize && IsRealGfxDeviceThread())
            m_RealDevice.CreateGpuProgramParams(record);
        else
            RecordAndSubmit<kGfxCmd_CreateGpuProgramParams>(record);
    }
    GpuProgram* CreateGpuProgram(uint32_t programType, const dynamic_array<uint8_t>& code,
                                 GpuProgramCreationRecord& output) override;
    void SetShadersMainThread(const GpuProgram* const (&programs)[kShaderTypeCount],
                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                              const ShaderPropertySheet* properties,
                              const ShaderPropertySheet* globalProperties) override;
    // Answered from the client's own array without asking the real device. The type is used as the
    // index, so it must be below kShaderTypeCount.
    bool IsShaderActive(ShaderType type) override { return m_ActiveShaderStages[type]; }
    void DestroySubProgram(SharedObject* subProgram) override
    {
        // Destruction goes through the queue so that it keeps its place: draws recorded earlier
        // still find the program when they are carried out. The caller must not record anything
        // with it afterwards.
        RecordAndSubmit<kGfxCmd_DestroySubProgram>(subProgram);
    }
    void DestroyGpuProgram(GpuProgram* program) override
    {
        // Makes the same choice as CreateGpuProgramParams. On the device's own thread the program
        // is destroyed immediately, so that thread has to be finished with it.
        if (m_Serialize && IsRealGfxDeviceThread())
            m_RealDevice.DestroyGpuProgram(program);
        else
            RecordAndSubmit<kGfxCmd_DestroyGpuProgram>(program);
    }
    void UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size) override
    {
        // Without data the size is forced to 0, so that no bytes are counted for a null pointer: a
        // call with null and 256 is recorded with null and 0.
        RecordAndSubmit<kGfxCmd_UpdateConstantBuffer>(buffer, data, data ? size : 0);
    }
    void SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* offsets,
                            uint32_t value) override
    {
        Record<kGfxCmd_SetConstantBuffers>(count, buffers, offsets, value);
    }
    void SetConstantBufferRanges(size_t count, const uint64_t* ranges) override
    {
        Record<kGfxCmd_SetConstantBufferRanges>(count, ranges);
    }
    void AllocateBufferUploadMemory(void** outBlocks, const size_t* sizes, size_t count) override;
    void SubmitBufferUploads(JobFence& fence, void* const* blocks, ConstantBuffer* const* buffers, const size_t* sizes,
                             size_t count) override;

    // Buffers. The objects are the real device's, which makes them at once.

    GfxBuffer* CreateBuffer(const GfxBufferDesc& desc) override { return m_RealDevice.CreateBuffer(desc); }
    void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) override
    {
        // The buffer object exists as soon as CreateBuffer returns, but its contents change in
        // recording order. A draw recorded before this update thus sees the old data, and one
        // recorded after it the new.
        RecordAndSubmit<kGfxCmd_UpdateBuffer>(buffer, data, flags);
    }
    void CreateComputeBuffer(GfxBuffer** out, size_t size, uint32_t stride, uint32_t target,
                             GfxBufferMode mode) override
    {
        m_RealDevice.CreateComputeBuffer(out, size, stride, target, mode);
    }
    bool InvokeBufferOperation(GfxBuffer* buffer, bool& isCompleted) override
    {
        return m_RealDevice.InvokeBufferOperation(buffer, isCompleted);
    }
    // An offset and size of 0 ask BeginBufferWrite for the whole buffer, not for an empty range.
    void* BeginBufferWriteWhole(GfxBuffer* buffer) override { return BeginBufferWrite(buffer, 0, 0); }
    uint64_t GetBufferQueryWord() override { return m_RealDevice.GetBufferQueryWord(); }
    void ReservedBufferOp(uint32_t value) override { Record<kGfxCmd_ReservedBufferOp>(value); }
    void UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags) override
    {
        RecordAndSubmit<kGfxCmd_UpdateBufferImmediate>(buffer, data, flags);
    }
    void UpdateBufferRanges(GfxBuffer* buffer, const GfxBufferRange* ranges, int32_t count, size_t begin,
                            size_t end) override;
    // Begins a write that EndBufferWrite has to complete. The caller fills the returned memory in
    // between and then reports how many bytes it has written, so the two calls belong together for
    // the same buffer.
    void* BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size) override;
    void EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten) override;
    void DeleteBuffer(GfxBuffer* buffer) override;
    void UpdateBufferData(GfxBufferID buffer, const void* source, size_t size, uint32_t offset) override
    {
        RecordAndSubmit<kGfxCmd_UpdateBufferData>(buffer, source, size, offset);
    }
    void ReadBufferData(GfxBufferID buffer, void* destination, size_t size, uint32_t offset) override
    {
        // Waits because destination is the caller's memory: it has to stay alive while it is being
        // written, and must be filled when the call returns. A client that cannot wait leaves it
        // untouched.
        RecordAndWait<kGfxCmd_ReadBufferData>(buffer, destination, size, offset);
    }
    void SetBufferCounterValue(GfxBufferID buffer, uint32_t value) override
    {
        Record<kGfxCmd_SetBufferCounterValue>(buffer, value);
    }
    void CopyBufferCounter(GfxBufferID source, GfxBufferID destination, uint32_t destinationOffset) override
    {
        Record<kGfxCmd_CopyBufferCounter>(source, destination, destinationOffset);
    }
    void UpdateBufferWithFence(JobFence& fence, void* data, GfxBufferID buffer, size_t size, uint32_t offset) override
    {
        // The command gets the fence first and the caller's copy is cleared second. In the other
        // order the command would carry an empty fence, and the data could be used before it was
        // ready.
        Record<kGfxCmd_UpdateBufferWithFence>(fence, data, buffer, size, offset);
        // Clears without waiting, since the wait is now up to the command. The caller's thread
        // does not block, and must not use this fence to find out when the data may be released.
        ClearFenceWithoutSync(fence);
    }
    void CopyBuffer(GfxBufferID source, GfxBufferID destination) override
    {
        Record<kGfxCmd_CopyBuffer>(source, destination);
    }

    // Draws

    void BeforeDrawCall() override {} // the real device gets ready itself
    void DrawBuffers(const BatchedDraws& draws) override { RecordDraw<kGfxCmd_DrawBuffers>(draws); }
    VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) override
    {
        // Draw commands refer to the declaration by pointer, so it is needed before they can be
        // recorded. The real device has to cope with this call while its render thread is at work.
        return m_RealDevice.GetVertexDeclarationForLayout(layout);
    }
    GfxBuffer* GetDefaultVertexBuffer(uint32_t index) override { return m_RealDevice.GetDefaultVertexBuffer(index); }
    void DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                             const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                             uint32_t rangeCount, VertexDeclaration* declaration) override
    {
        // streamCount goes for both streams and strides, so these arrays must be equally long.
        // rangeCount belongs to ranges alone.
        RecordDraw<kGfxCmd_DrawBuffersWithArgs>(indexBuffer, indexFormat, streams, strides, streamCount, ranges,
                                                rangeCount, declaration);
    }
    // Differs from DrawBuffersWithArgs in how the index buffer is named, by ID instead of by
    // pointer. The vertex streams are pointers in both.
    void DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                 const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                                 uint32_t rangeCount, VertexDeclaration* declaration) override
    {
        RecordDraw<kGfxCmd_DrawBuffersWithArgsByID>(indexBuffer, indexFormat, streams, strides, streamCount, ranges,
                                                    rangeCount, declaration);
    }
    void DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                             const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                             GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) override
    {
        // The counts are not known here: they are read from the arguments buffer, beginning at
        // argumentsOffset. Whatever fills that buffer must therefore be recorded ahead of the
        // draw.
        RecordDraw<kGfxCmd_DrawBuffersIndirect>(indexBuffer, indexFormat, streams, strides, streamCount, declaration,
                                                topology, arguments, argumentsOffset);
    }
    void DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                 const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                                 GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) override
    {
        RecordDraw<kGfxCmd_DrawBuffersIndirectByID>(indexBuffer, indexFormat, streams, strides, streamCount,
                                                    declaration, topology, arguments, argumentsOffset);
    }
    uint64_t AllocateTransientGeometry(uint32_t kind, uint64_t count, uint32_t stride) override
    {
        RecordAndSubmit<kGfxCmd_AllocateTransientGeometry>(kind, count, stride);
        // The allocation is made when the command is carried out, so there is no result to hand
        // back yet. The answer is 0 in direct mode as well, and callers must not take it for a
        // location.
        return 0;
    }
    void DrawVertexStreams(const GeometryBufferReference& indices, uint32_t indexFormat,
                           const GeometryBufferReference& vertices, uint32_t vertexStride,
                           const DrawBuffersRange* ranges, size_t rangeCount, VertexDeclaration* declaration,
                           int32_t defaultStream) override
    {
        RecordDraw<kGfxCmd_DrawVertexStreams>(indices, indexFormat, vertices, vertexStride, ranges, rangeCount,
                                              declaration, defaultStream);
    }
    void DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount) override
    {
        RecordDraw<kGfxCmd_DrawProcedural>(topology, vertexCount, instanceCount);
    }
    void DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset) override
    {
        RecordDraw<kGfxCmd_DrawProceduralIndirect>(topology, arguments, offset);
    }
    void DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBuffer, uint32_t indexCount,
                               uint32_t instanceCount, uint32_t firstIndex) override
    {
        RecordDraw<kGfxCmd_DrawProceduralIndexed>(topology, indexBuffer, indexCount, instanceCount, firstIndex);
    }
    void DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer, GfxBufferID arguments,
                                       uint32_t offset) override
    {
        RecordDraw<kGfxCmd_DrawProceduralIndexedIndirect>(topology, indexBuffer, arguments, offset);
    }
    void SetExecutionQueue(uint32_t queue) override { Record<kGfxCmd_SetExecutionQueue>(queue); }
    void SetDrawFlag(uint32_t value) override { Record<kGfxCmd_SetDrawFlag>(value); }
    void ResetDrawState(uint32_t value) override { Record<kGfxCmd_ResetDrawState>(value); }

    // The vertex is submitted, while normal, colour and texture coordinates are only recorded and
    // go out with the vertex that follows. They have to be set before the vertex they are meant
    // for.
    void ImmediateVertex(float x, float y, float z) override { RecordAndSubmit<kGfxCmd_ImmediateVertex>(x, y, z); }
    void ImmediateNormal(float x, float y, float z) override { Record<kGfxCmd_ImmediateNormal>(x, y, z); }
    void ImmediateColor(float r, float g, float b, float a) override { Record<kGfxCmd_ImmediateColor>(r, g, b, a); }
    void ImmediateTexCoordAll(float x, float y, float z) override { Record<kGfxCmd_ImmediateTexCoordAll>(x, y, z); }
    void ImmediateTexCoord(uint32_t unit, float x, float y, float z) override
    {
        Record<kGfxCmd_ImmediateTexCoord>(unit, x, y, z);
    }
    void ImmediateVertices(const Vector3f* positions, const Vector3f* texCoords, const ColorRGBAf* colors,
                           int32_t count) override
    {
        // The three arrays share one count. A negative one is recorded as 0, so -3 sends no
        // vertices and no array is measured with a negative length.
        RecordAndSubmit<kGfxCmd_ImmediateVertices>(positions, texCoords, colors, std::max(count, 0));
    }
    void ImmediateBegin(GfxPrimitiveType mode, uint32_t channels) override
    {
        // Begin, vertices and end rely on the order of the queue, so one sequence has to be
        // recorded on one client without other immediate drawing in between.
        RecordAndSubmit<kGfxCmd_ImmediateBegin>(mode, channels);
    }
    void ImmediateEnd() override { RecordAndSubmit<kGfxCmd_ImmediateEnd>(); }

    // Jobs

    void ScheduleGeometryJobs(JobFunction function, const GeometryJobEntry* entries, uint32_t count) override
    {
        // The jobs are scheduled when the command is carried out, after everything recorded before
        // it on this client. When recording, a caller cannot take them as started on return.
        RecordAndSubmit<kGfxCmd_ScheduleGeometryJobs>(function, entries, count);
    }
    void ScheduleGeometryJobsWithFence(const GeometryJobDesc& jobs, const GeometryBufferReference& vertices,
                                       const GeometryBufferReference& indices) override
    {
        RecordAndSubmit<kGfxCmd_ScheduleGeometryJobsWithFence>(jobs, vertices, indices);
    }
    void PutGeometryJobFence(GeometryJobFence& fence) override
    {
        // A fence with nothing pending needs no command, so putting an empty one costs nothing.
        if (fence.IsPending())
            Record<kGfxCmd_PutGeometryJobFence>(fence);
        // Reset in either case, and only after the command has taken what it needs. If the caller
        // puts the same fence again, it finds nothing pending and records nothing.
        fence = {};
    }
    void PutAllGeometryJobFences() override { RecordAndSubmit<kGfxCmd_PutAllGeometryJobFences>(); }
    void WaitForRenderJobs() override;
    /// Whether jobs were handed out that nobody has waited for.
    bool HasUnfinishedJobs() const { return m_HasUnfinishedJobs; }
    /// Waits until the jobs read nothing any more that the main thread may change. The render thread may still be busy
    /// with what they have recorded.
    void WaitForReadingJobs();
    void ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                           SharedObject* sharedData, JobFence* fence) override;
    // False for a graphics job's client even though it records, and false for the main client
    // while the caller owns the device. This is narrower than IsRecording.
    bool IsThreadedClient() override { return m_Serialize && !m_IsDeferred; }
    /// Record into this device between BeginRecording and EndRecording.
    GfxDevice* GetPreparedThreadedDeviceClient() override;
    GraphicsJobsSyncPoint GetDefaultGraphicsJobsSyncPoint() override
    {
        return m_RealDevice.GetDefaultGraphicsJobsSyncPoint();
    }
    void CopyBuiltinParamsFrom(GfxDevice& other) override;

    // Statistics and shared data. References are dropped after everything that was recorded before, on whichever thread
    // the device runs.

    void AddSetPassCallStat() override { Record<kGfxCmd_AddSetPassCallStat>(); }
    void AddShadowCasterStat(uint32_t count) override { Record<kGfxCmd_AddShadowCasterStat>(count); }
    // The release is written but not submitted, so the data lives at least until a later command
    // hands over the queue. The same goes for the two releases below.
    void ReleaseSharedMeshData(SharedMeshData* data) override { RecordInQueue<kGfxCmd_ReleaseSharedMeshData>(data); }
    void ReleaseSharedByteArray(SharedByteArray* data) override { RecordInQueue<kGfxCmd_ReleaseSharedByteArray>(data); }
    void ReleaseSharedObject(SharedObject* object) override { RecordInQueue<kGfxCmd_ReleaseSharedObject>(object); }
    void UpdateSkinBoneBuffer(GfxBuffer* buffer, SharedBoneData* bones) override
    {
        RecordAndSubmit<kGfxCmd_UpdateSkinBoneBuffer>(buffer, bones);
    }
    /// The real device takes the times.
    void ProcessTimestampFrame() override
    {
        // The call has no command of its own and uses the general one. As the lambda captures
        // nothing, it can be stored as a plain function pointer and run later on another thread;
        // with a capture it could not. It gets the real device as an argument, and ignores the
        // null user data.
        Record<kGfxCmd_InvokeWithDevice>([](GfxDevice* device, uint32_t, void*) { device->ProcessTimestampFrame(); },
                                         nullptr);
    }
    void BeginFrameStats() override { Record<kGfxCmd_BeginFrameStats>(); }
    void EndFrameStats() override { Record<kGfxCmd_EndFrameStats>(); }
    void SynchronizeStats() override { Record<kGfxCmd_SynchronizeStats>(); }
    void BeginFrameCapture(uint32_t destination, const char* outputPath) override
    {
        RecordCapture<kGfxCmd_BeginFrameCapture>(destination, outputPath);
    }
    void EndFrameCapture() override { Record<kGfxCmd_EndFrameCapture>(); }
    void CaptureNextFrame(uint32_t destination, const char* outputPath) override
    {
        RecordCapture<kGfxCmd_CaptureNextFrame>(destination, outputPath);
    }

    // Render surfaces

    void ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override
    {
        RecordAndSubmit<kGfxCmd_ResolveColorSurface>(source, destination);
    }
    void ResolveDepthSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override
    {
        RecordAndSubmit<kGfxCmd_ResolveDepthSurface>(source, destination);
    }
    void DiscardContents(RenderSurfaceHandle& surface) override;
    RenderSurfaceHandle GetActiveRenderColorSurface(uint32_t index) override;
    RenderSurfaceHandle GetActiveRenderDepthSurface() override;
    int32_t GetActiveRenderTargetCount() override;
    uint32_t GetCurrentTargetWidth() override;
    uint32_t GetCurrentTargetHeight() override;
    bool IsRenderingToBackBuffer() override;
    void SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth) override;
    void SetDynamicResolutionScale(const DynamicResolutionScale* scale) override
    {
        Record<kGfxCmd_SetDynamicResolutionScale>(scale);
    }
    // The answer is the same for colour and depth, so the argument has no name. Callers hold the
    // client's records and not the real device's surfaces, so the size has to be that of the
    // client's type.
    size_t RenderSurfaceStructSize(bool) override { return sizeof(ClientRenderSurface); }
    RenderSurfaceBase* AllocRenderSurface(bool isColor) override;
    void DeallocRenderSurface(RenderSurfaceBase* surface) override
    {
        // The surface must be one of the client's own records, since the cast does not check it.
        // It is given up through the queue because commands recorded earlier may still refer to
        // it; the caller must not touch it again.
        RecordAndSubmit<kGfxCmd_DeallocRenderSurface>(static_cast<ClientRenderSurface*>(surface));
    }
    bool CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override;
    bool CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override;
    bool CreateColorRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                              GraphicsFormat format) override;
    bool CreateDepthRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                              GraphicsFormat format) override;
    void SetColorSurfaceFlag(RenderSurfaceBase* surface, bool flag) override
    {
        Record<kGfxCmd_SetColorSurfaceFlag>(surface, flag);
    }
    void SetDepthSurfaceFlag(RenderSurfaceBase* surface, bool flag) override
    {
        Record<kGfxCmd_SetDepthSurfaceFlag>(surface, flag);
    }
    void SetColorSurfaceParams(RenderSurfaceBase* surface, uint32_t a, uint32_t b, bool c, float d) override
    {
        Record<kGfxCmd_SetColorSurfaceParams>(surface, a, b, c, d);
    }
    void SetDepthSurfaceParams(RenderSurfaceBase* surface, uint8_t selector, uint32_t a, uint32_t b, bool c,
                               float d) override
    {
        Record<kGfxCmd_SetDepthSurfaceParams>(surface, selector, a, b, c, d);
    }
    void ScaleRenderSurface(RenderSurfaceBase* surface, float scaleX, float scaleY) override;
    void AdjustDynamicResolutionScale(float* outX, float* outY, float x, float y) override
    {
        // Asked directly, so both results are available on return and nothing is recorded.
        m_RealDevice.AdjustDynamicResolutionScale(outX, outY, x, y);
    }
    void DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) override
    {
        // The command still needs the record when it is carried out, so DeallocRenderSurface may
        // only be recorded after this.
        RecordAndSubmit<kGfxCmd_DestroyRenderSurfacePlatform>(surface);
    }
    bool CreateRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface, uint32_t view) override;
    void ReleaseRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface) override
    {
        RecordAndSubmit<kGfxCmd_ReleaseRenderSurfaceView>(texture, surface);
    }
    void CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source) override;
    void RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID texture) override
    {
        // The surface goes in twice: as a pointer to the client's record, which says which surface
        // is meant, and as its base part, from which the command takes the description.
        RecordAndSubmit<kGfxCmd_RegisterRenderSurfaceTexture>(static_cast<ClientRenderSurface*>(surface), *surface,
                                                              texture);
    }
    void SetRenderSurfaceFlags(RenderSurfaceBase* surface, uint32_t flags) override
    {
        Record<kGfxCmd_SetRenderSurfaceFlags>(surface, flags);
    }
    RenderSurfaceBase* CreateSurfaceHandle() override;
    void SetSurfaceHandle(RenderSurfaceBase** handle, RenderSurfaceBase* real, uint32_t) override;
    void DestroySurfaceHandle(RenderSurfaceBase** handle) override;

    // Textures

    void RegisterNativeTexture(TextureID texture, void* native, uint32_t flags) override
    {
        RecordAndSubmit<kGfxCmd_RegisterNativeTexture>(texture, native, flags);
    }
    void UpdateNativeTexture(TextureID texture, void* native, TextureDimension dimension, GraphicsFormat format,
                             uint32_t mipCount, uint32_t width, uint32_t height, uint32_t depth, uint32_t faces,
                             uint32_t flags) override
    {
        RecordAndSubmit<kGfxCmd_UpdateNativeTexture>(texture, native, dimension, format, mipCount, width, height, depth,
                                                     faces, flags);
    }
    void ReleaseTextureResource(TextureID texture) override
    {
        // The release keeps its place in the queue, so uploads and draws recorded earlier come
        // before it.
        RecordAndSubmit<kGfxCmd_ReleaseTextureResource>(texture);
    }
    void UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size, int width,
                         int height, GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        RecordAndSubmit<kGfxCmd_UploadTexture2D>(texture, dimension, data, size, width, height, format, mipCount,
                                                 flags);
    }
    void UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                           GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        // The explicit cast is needed because the command's braces reject a size_t for a 32-bit
        // field. One face therefore has to take less than 4 GiB.
        RecordAndSubmit<kGfxCmd_UploadTextureCube>(texture, data, size, uint32_t(faceSize), edge, format, mipCount,
                                                   flags);
    }
    void UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                         GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        RecordAndSubmit<kGfxCmd_UploadTexture3D>(texture, data, size, width, height, depth, format, mipCount, flags);
    }
    void UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height, int slices,
                              GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        // The command gets the size of one slice and the number of slices instead of a total. The
        // data must cover all of them: 4 slices of 1024 bytes take 4096.
        RecordAndSubmit<kGfxCmd_UploadTexture2DArray>(texture, data, sliceSize, width, height, slices, format, mipCount,
                                                      flags);
    }
    void UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        // The size given is that of one face, while the count is in cubes of six faces each. For 2
        // cubes with faces of 1024 bytes, the data takes 2 * 6 * 1024 = 12288 bytes.
        RecordAndSubmit<kGfxCmd_UploadTextureCubeArray>(texture, data, faceSize, edge, cubes, format, mipCount, flags);
    }
    void DeleteTexture(TextureID texture) override;
    void GenerateMips(RenderSurfaceBase* surface) override { RecordAndSubmit<kGfxCmd_GenerateMips>(surface); }
    void CopyTexture(TextureID source, TextureID destination) override
    {
        RecordAndSubmit<kGfxCmd_CopyTexture>(source, destination);
    }
    void CopyTextureSlice(const TextureSlice& source, const TextureSlice& destination) override
    {
        RecordAndSubmit<kGfxCmd_CopyTextureSlice>(source, destination);
    }
    void CopyTextureRegion(const TexturePart& source, const TexturePlace& destination) override
    {
        RecordAndSubmit<kGfxCmd_CopyTextureRegion>(source, destination);
    }
    void GetSparseTextureTileSize(TextureID texture, int width, int height, GraphicsFormat format, int mipCount,
                                  uint32_t& outWidth, uint32_t& outHeight) override
    {
        // The command writes into this local array from the render thread. That works only because
        // RecordAndWait does not return before it is done. If the client cannot wait, the caller
        // gets 1 by 1, which it can still divide by.
        uint32_t size[2] = {1, 1};
        RecordAndWait<kGfxCmd_GetSparseTextureTileSize>(texture, width, height, format, mipCount, size);
        outWidth = size[0];
        outHeight = size[1];
    }
    void UploadSparseTextureTile(TextureID texture, int tileX, int tileY, int mip, const void* data, int32_t size,
                                 int rowPitch) override
    {
        RecordAndSubmit<kGfxCmd_UploadSparseTextureTile>(texture, tileX, tileY, mip, data, size, rowPitch);
    }

    // Frames and threads

    bool SkipsPresentBeforeUpdate() override { return m_Threaded || m_RealDevice.SkipsPresentBeforeUpdate(); }
    void PollCompletedFrames() override { RecordAndWait<kGfxCmd_PollCompletedFrames>(); }
    void BeginFrame() override;
    void EndFrame() override;
    void InvokeWithDevice(void* userData, DeviceCallback callback) override;
    // Both ways to present go through PresentFrameWithParam, so the bookkeeping for a frame is in
    // one place. A plain present passes -1.
    void PresentFrame() override { PresentFrameWithParam(-1); }
    void PresentFrameWithParam(int32_t parameter) override;
    // Read without waiting, so it may belong to an earlier frame than the last one recorded.
    double GetLastPresentationTime() override { return m_RealDevice.GetLastPresentationTime(); }
    uint64_t GetPresentWaitWord() override { return m_RealDevice.GetPresentWaitWord(); }
    bool IsReadyToRender() override { return m_RealDevice.IsReadyToRender(); }
    bool HandleDeviceReset() override;
    // Hands over what was recorded and returns without waiting. Use FinishRendering when the work
    // has to be done on return.
    void Flush() override { RecordAndSubmit<kGfxCmd_Flush>(); }
    // Commands are carried out in order, so once this one is done, so is everything recorded
    // before it on this client.
    void FinishRendering() override { RecordAndWait<kGfxCmd_FinishRendering>(); }
    uint32_t InsertCPUFence() override;
    // Without a render thread each fence counts as passed, because commands run as they are
    // issued. Testing m_Threaded first also keeps m_DeviceWorker, which is null by default, from
    // being used in that case.
    bool HasCPUFencePassed(uint32_t fence) override { return !m_Threaded || m_DeviceWorker->HasCPUFencePassed(fence); }
    void WaitOnCPUFence(uint32_t fence) override;
    void FrameAsyncHook() override { RecordAndSubmit<kGfxCmd_FrameAsyncHook>(); }
    void SetSwapInterval(uint32_t interval) override { RecordAndSubmit<kGfxCmd_SetSwapInterval>(interval); }
    /// Calls nest. The render thread waits until the last one is taken back.
    void AcquireThreadOwnership() override;
    void ReleaseThreadOwnership() override;
    void SetGraphicsContext(uint64_t context) override
    {
        // Waits so that the new context is in effect on return. The command also gets the
        // addresses of the client's back-buffer records, so they have to exist until it is done.
        RecordAndWait<kGfxCmd_SetGraphicsContext>(context, GetBackBufferRecords());
    }
    uint32_t ReservedDeviceQuery() override { return m_RealDevice.ReservedDeviceQuery(); }
    uint64_t GetFrameWord() override { return m_RealDeviceFrameWord; }
    void QueueAsyncUpload(uint32_t milliseconds, const AsyncUploadSettings& settings) override
    {
        RecordAndSubmit<kGfxCmd_QueueAsyncUpload>(milliseconds, settings);
    }
    void CompleteAsyncUpload(const AsyncUploadHandle& handle, const AsyncUploadSettings& settings) override
    {
        RecordAndSubmit<kGfxCmd_CompleteAsyncUpload>(handle, settings);
    }
    void SetOpaqueDeviceValue(uint64_t value) override
    {
        // Kept in the base part of the client as well, so that code there sees the new value
        // without waiting for the render thread.
        m_OpaqueDeviceValue = value;
        RecordAndSubmit<kGfxCmd_SetOpaqueDeviceValue>(value);
    }

    // Reading back

    bool ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination) override
    {
        // False is also what the caller gets when the client cannot wait, so a refused request
        // looks like a failed one.
        bool result = false;
        // The addresses of the local result and of the caller's image go to the render thread.
        // Both must stay valid until it has written them, and the wait sees to that. ReadPixels
        // works in the same way.
        RecordAndWait<kGfxCmd_ReadbackImage>(x0, y0, x1, y1, &destination, &result);
        return result;
    }
    bool ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                    int destinationY) override
    {
        bool result = false;
        RecordAndWait<kGfxCmd_ReadPixels>(&destination, x, y, width, height, destinationX, destinationY, &result);
        return result;
    }
    void GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y, int width,
                               int height) override;
    AsyncReadbackData* CreateAsyncReadbackData() override;
    void DestroyAsyncReadbackData(AsyncReadbackData* data) override
    {
        // The data must come from CreateAsyncReadbackData of a client, as the cast does not check
        // it. Destruction is recorded so that it comes after requests made earlier with the same
        // data.
        RecordAndSubmit<kGfxCmd_DestroyAsyncReadbackData>(static_cast<ClientAsyncReadbackData*>(data));
    }
    void RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request) override;
    void UpdateAsyncReadback(AsyncReadbackData* data, bool wait) override;

    // Compute

    void SetRandomWriteTargetTexture(int32_t index, TextureID texture) override
    {
        // Either kind of target sets the flag. It is not a count: binding a second target changes
        // nothing, and ClearRandomWriteTargets takes it back for all of them at once.
        m_HasRandomWriteTargets = true;
        Record<kGfxCmd_SetRandomWriteTargetTexture>(index, texture);
    }
    void SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer) override
    {
        m_HasRandomWriteTargets = true;
        Record<kGfxCmd_SetRandomWriteTargetBuffer>(index, buffer);
    }
    void ClearRandomWriteTargets() override
    {
        m_HasRandomWriteTargets = false;
        Record<kGfxCmd_ClearRandomWriteTargets>();
    }
    bool HasRandomWriteTargetsBound() override;
    ComputeProgramHandle CreateComputeProgram(const void* code, size_t size, const char* name) override;
    void DestroyComputeProgram(ComputeProgramHandle& program) override;
    bool ResolveComputeProgramResources(ComputeProgramHandle program, ComputeShaderKernel* kernel,
                                        dynamic_array<ComputeShaderCB>* constantBuffers,
                                        dynamic_array<ComputeUniform>* uniforms, bool isResolved) override;
    void CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out) override;
    void DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers) override;
    void UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                      size_t dataSize, const void* data, const uint32_t* sizes, const uint32_t* offsets,
                                      const int32_t* bindings) override;
    void UpdateComputeResources(const ComputeResourceBindings& bindings) override
    {
        Record<kGfxCmd_UpdateComputeResources>(bindings);
    }
    void PrepareComputeProgram(ComputeProgramHandle program) override
    {
        // An empty handle records nothing, so the render thread does not meet one. Callers may
        // pass on the handle of a program that was not created without checking it.
        if (program)
            Record<kGfxCmd_PrepareComputeProgram>(program);
    }
    void DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) override
    {
        // The dispatch is what submits. Resources and the prepared program are only recorded, so
        // they go out together with it and must be set before it.
        if (program)
            RecordAndSubmit<kGfxCmd_DispatchComputeProgram>(program, x, y, z);
    }
    void DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments, uint32_t offset) override
    {
        if (program)
            RecordAndSubmit<kGfxCmd_DispatchComputeProgramIndirect>(program, arguments, offset);
    }

    // Names, native access, plug-ins

    void BeginProfileEvent(ProfilerMarker* marker, uint32_t value) override
    {
        // The begin is not submitted by itself and stays in the queue with the work it encloses.
        Record<kGfxCmd_BeginProfileEvent>(marker, value);
    }
    // The submit hands over the section when it closes, so that the render thread can reach its
    // end even if nothing follows for a while.
    void EndProfileEvent(ProfilerMarker* marker) override { RecordAndSubmit<kGfxCmd_EndProfileEvent>(marker); }
    void SetTextureName(TextureID texture, const char* name) override
    {
        // The added 1 is for the terminating zero, so that the name arrives as a complete string:
        // "Sky" is recorded with a length of 4. The name must not be null, since strlen reads it.
        // The other name setters follow the same rule.
        Record<kGfxCmd_SetTextureName>(texture, uint32_t(strlen(name) + 1), name);
    }
    void SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) override
    {
        Record<kGfxCmd_SetRenderSurfaceName>(surface, uint32_t(strlen(name) + 1), name);
    }
    void SetBufferName(GfxBuffer* buffer, const char* name) override
    {
        Record<kGfxCmd_SetBufferName>(buffer, uint32_t(strlen(name) + 1), name);
    }
    void SetGpuProgramName(GpuProgram* program, const char* name) override
    {
        RecordAndSubmit<kGfxCmd_SetGpuProgramName>(program, uint32_t(strlen(name) + 1), name);
    }
    // While the caller owns the device, nothing is pending.
    void* GetNativeGfxDevice() override;
    void* GetNativeTexturePointer(TextureID texture) override;
    void* GetNativeBufferPointer(GfxBuffer* buffer) override;
    uint64_t InsertCustomMarkerImpl(PluginDataCallback callback, uint32_t eventID, void* data, uint64_t size) override
    {
        // Passes flags of 0, so that both kinds of marker share one command.
        return InsertCustomMarkerCallback(callback, eventID, 0, data, size);
    }
    uint64_t InsertCustomMarkerCallback(PluginDataCallback callback, uint32_t eventID, uint32_t flags, void* data,
                                        uint64_t size) override
    {
        RecordAndSubmit<kGfxCmd_InsertCustomMarkerCallback>(callback, eventID, flags, data, size);
        // The callback may not have run yet, so there is nothing of its own to return.
        return 0;
    }
    uint64_t InsertCustomMarkerCallbackAndData(PluginDataCallback callback, PluginMarkerData& record) override
    {
        RecordAndSubmit<kGfxCmd_InsertCustomMarkerCallbackAndData>(callback, record);
        return 0;
    }
    void IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record) override
    {
        RecordAndSubmit<kGfxCmd_IssuePluginCustomTextureUpdate>(callback, record);
    }
    int32_t IssuePluginEvent(int32_t eventID) override
    {
        RecordAndSubmit<kGfxCmd_IssuePluginEvent>(eventID);
        // Gives back the ID it was passed. This does not mean that the event has been carried out.
        return eventID;
    }
    void ExecutePluginCallback(PluginCallback callback, int32_t eventID) override
    {
        RecordAndSubmit<kGfxCmd_ExecutePluginCallback>(callback, eventID);
    }
    void CreateGPUFence(GraphicsFence* fence, uint32_t type, uint32_t stage) override
    {
        // The reference is for the command, since the caller may drop its own before the render
        // thread gets there. It has to be taken before recording: once submitted, the command may
        // run at any moment.
        fence->AddRef();
        RecordAndSubmit<kGfxCmd_CreateGPUFence>(fence, type, stage);
    }
    void WaitOnGPUFence(GraphicsFence* fence, uint32_t stage) override
    {
        // Takes a reference for the same reason as CreateGPUFence. As the wait is not submitted
        // here, the fence may stay in the queue for some time before it is used.
        fence->AddRef();
        Record<kGfxCmd_WaitOnGPUFence>(fence, stage);
    }
    void InvokeFrameCallbacks() override;

protected:
    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override;
    void UploadTextureSubData2DImpl(TextureID texture, const void* data, size_t size, int mip, int x, int y, int width,
                                    int height, GraphicsFormat format, uint32_t flags) override
    {
        RecordAndSubmit<kGfxCmd_UploadTextureSubData2D>(texture, data, size, mip, x, y, width, height, format, flags);
    }
    void BeginRenderPassImpl(const RenderPassSetup& setup) override;
    void NextSubPassImpl() override;
    void EndRenderPassImpl() override;
    bool SetActiveDisplayImpl(uint32_t display) override
    {
        RecordAndSubmit<kGfxCmd_SetActiveDisplayImpl>(display, GetBackBufferRecords());
        // Says that the request was accepted. The switch itself may still be waiting in the queue,
        // so its outcome is not known here.
        return true;
    }

private:
    /// Descriptions are compared as bytes, and have no gaps.
    struct CompareBytes
    {
        // The order has no meaning beyond being consistent: on a little-endian machine 256 comes
        // before 1, since its first byte is 0. What counts is that two keys are equal exactly when
        // all bytes match. Values that compare equal may thus still be separate keys, such as 0.0f
        // and -0.0f.
        template <class T>
        bool operator()(const T& a, const T& b) const
        {
            return memcmp(&a, &b, sizeof(T)) < 0;
        }
    };
    // The key is the description a state was made from, taken from the type of its sourceState. A
    // std::map does not move its entries when it grows, so a pointer to a cached record stays
    // valid while others are added.
    template <class State>
    using StateCache = std::map<decltype(State::sourceState), ClientState<State>, CompareBytes>;

    struct DeviceJobRecord;

    // Asked by RecordAndWait and AskRealDevice before they do anything. If the answer is no, they
    // give up without recording.
    bool CanWait();
    // Colour comes first, then depth. The pointers lead into this client, so a command that holds
    // them has to be finished before the client goes away.
    BackBufferRecords GetBackBufferRecords() { return {&m_BackBuffer[0], &m_BackBuffer[1]}; }
    static void ResetSurface(ClientRenderSurface& surface, bool isColor);
    // One template for the four kinds of state. Cache and description type both follow from State,
    // so a blend description cannot be looked up in the cache for depth states.
    template <GfxCommandID ID, class State>
    const State* CreateState(StateCache<State>& cache, const decltype(State::sourceState)& description);
    // Source is an empty pack when a surface is made from nothing, and holds the other surface
    // when it is made from one, so one template can serve both forms.
    template <GfxCommandID ID, class... Source>
    bool CreateSurface(RenderSurfaceBase* surface, GraphicsFormat format, Source... source);
    /// The render thread gets it even while the client owns the real device.
    template <GfxCommandID ID, class... Arguments>
    void WriteCommand(Arguments&&... arguments)
    {
        // Unlike Record, this does not look at m_Serialize and has no direct route. It may only be
        // used when the client has a queue.
        GfxCommand<ID> command{std::forward<Arguments>(arguments)...};
        WriteGfxCommand(*m_CommandQueue, command);
    }
    template <GfxCommandID ID>
    void WriteCommandAndWait()
    {
        // Calls SubmitWrite itself, because SubmitCommands does nothing while m_Serialize is
        // false. During ownership the command would then stay where it is, and the wait would not
        // end.
        WriteCommand<ID>();
        m_CommandQueue->SubmitWrite();
        m_DeviceWorker->WaitForSignal();
    }
    template <GfxCommandID ID, class... Arguments>
    void RecordInQueue(Arguments&&... arguments)
    {
        // Tests m_Threaded and not m_Serialize. While the caller owns the device, Record would
        // drop the reference on the spot; written to the queue, it cannot overtake commands that
        // were put there before.
        if (m_Threaded)
            WriteCommand<ID>(std::forward<Arguments>(arguments)...);
        else
            Record<ID>(std::forward<Arguments>(arguments)...);
    }
    template <GfxCommandID ID>
    void RecordCapture(uint32_t destination, const char* outputPath)
    {
        // The path is used only for a capture to a file, where it must not be null. Its length
        // includes the terminating zero. For other destinations the command is built without a
        // length or path, so outputPath may be null.
        if (destination == kCaptureToFile)
            RecordAndSubmit<ID>(destination, uint32_t(strlen(outputPath) + 1), outputPath);
        else
            RecordAndSubmit<ID>(destination);
    }
    // Gets pointers from the real device for callers that need them at once. Null may mean that
    // the client cannot wait, and not only that the device has nothing to give.
    template <class Function>
    void* AskRealDevice(Function function)
    {
        if (!CanWait())
            return nullptr;
        // The device belongs to the calling thread only between these two calls, so function has
        // to do all its work on it there and return normally, or the count would not balance. As
        // ownership nests, this also works for a caller who already has it.
        AcquireThreadOwnership();
        void* const answer = function();
        ReleaseThreadOwnership();
        return answer;
    }
    static void DropStagedWrite(GfxBuffer::StagedWrite& write);
    // The first argument is a pointer to a member: it selects which 16-bit dimension of the
    // surface is read, so width and height can share the code.
    uint32_t GetTargetSize(uint16_t RenderSurfaceBase::*size, float scale);
    void WaitForPresentOnGfxThread();
    void TakeUpState(GfxDeviceClient& mainClient);
    GfxDeviceClient& InsertClientDevice();
    void ResendRenderState();
    // Being static, it has no client to work on. Whatever the job needs has to come through the
    // record.
    static void ClientDeviceJobEntry(void* record);

    // Getters above call it from the client's thread even while the render thread is using it. A
    // new direct call may only be added for functions of the device that allow this.
    GfxThreadableDevice& m_RealDevice;
    // Belongs to this client alone. It is used without a check whenever m_Serialize is set, so it
    // must exist before that flag becomes true.
    std::unique_ptr<ThreadedStreamBuffer> m_CommandQueue;
    GfxDeviceWorker* m_DeviceWorker = nullptr; // the main client's
    // This flag and the two below have no default value, so each constructor has to set them.
    bool m_Threaded;                           // there is a render thread
    bool m_Serialize;                          // the render thread owns the real device: commands are recorded for it
    bool m_IsDeferred;                         // the client records for a graphics job
    // The number of acquisitions not yet taken back. After two acquisitions and one release it is
    // 1, and the render thread still waits; it goes on at 0.
    int32_t m_ThreadOwnershipCount = 0;

    // The maps hold the records by value, so these end with the client at the latest. A state
    // pointer must not be used after that.
    StateCache<DeviceBlendState> m_BlendStates;
    StateCache<DeviceDepthState> m_DepthStates;
    StateCache<DeviceStencilState> m_StencilStates;
    StateCache<DeviceRasterState> m_RasterStates;

    // The values that were set
    RectInt m_Viewport;
    RectInt m_ScissorRect;
    bool m_ScissorEnabled = false;
    bool m_Wireframe = false;
    bool m_SRGBWrite = false;
    bool m_HasRandomWriteTargets = false;
    // Indexed by ShaderType, and false for each stage at first. IsShaderActive reads it without
    // asking the real device.
    bool m_ActiveShaderStages[kShaderTypeCount] = {};
    RenderSurfaceHandle m_ActiveColors[kMaxSupportedRenderTargets] = {};
    RenderSurfaceHandle m_ActiveDepth = nullptr;
    // Starts at 1 and not at 0, although the first colour handle is still null at that point.
    int32_t m_ActiveColorCount = 1;
    // Part of the client itself, so the addresses do not change and can be given to commands. The
    // order is fixed: GetBackBufferRecords takes element 0 for colour and element 1 for depth.
    ClientRenderSurface m_BackBuffer[2]; // colour and depth

    uint32_t m_CurrentCPUFence = 0; // the last fence; in a graphics job the next one of the main client
    uint32_t m_PresentCount = 0;
    bool m_PresentPending = false; // nobody has waited yet for the last frame to be presented
    bool m_HasUnfinishedJobs = false;
    // What GetFrameWord returns. Keeping it here lets the question be answered without a wait, but
    // the value is only as recent as the last time it was stored.
    uint64_t m_RealDeviceFrameWord = 0;
};

/// The main thread's device for the threading mode, or null when there is none of this type.
GfxDevice* CreateClientGfxDevice(GfxDeviceType type);
