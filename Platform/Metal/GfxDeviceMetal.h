#pragma once

#include "Platform/Metal/Draws/StereoWriterMetal.h"
#include "Platform/Metal/Draws/TextureBindingTable.h"
#include "Platform/Metal/MetalContext.h"
#include "Platform/Metal/Resources/MetalTextureUpload.h"
#include "Runtime/GfxDevice/EyeDraw.h"
#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/GfxDevice/VertexDeclarationTable.h"

#include <map>
#include <memory>

class ComputeProgramMetal;
class MetalBlitter;
class MetalClearShader;
class MetalHeapManager;
class MetalParallelPasses;
class MetalStateObjects;
class MetalSubmissionThread;
struct MetalTimerCalibration;
struct MetalTimestamps;
class ScratchBufferAllocator;
class SecondaryDisplayList;
struct DrawArgumentsMetal;
struct MetalDrawCaches;

/// A draw that is ready to be given to the encoder.
struct DrawSetupResult
{
    MetalPipelineKey key;
    bool isReady = false; ///< else the draw is left out
};

/// Draws through Metal, into one MetalContext. By itself it is a worker device, which draws a part of a render pass on
/// a job; whatever makes or changes resources does nothing there.
class GfxDeviceMetalBase : public GfxThreadableDevice
{
public:
    explicit GfxDeviceMetalBase(MemLabelId label);
    ~GfxDeviceMetalBase() override;

    MetalContext& GetContext() { return m_Context; }
    TextureBindingTable& GetTextureBindings() { return m_TextureBindings; }
    /// The step of the commands that is being recorded.
    CommandSequence GetCommandSequence() const { return m_CommandSequence; }
    void IncrementCommandSequence() { ++m_CommandSequence.value; }
    bool IsWorkerDevice() const;

    // GfxDeviceMetalBase.cpp: fixed-function state

    void InvalidateState() override;
    bool SetInvertProjectionMatrix(bool invert) override;
    uint32_t GetDeviceCountLimit() override { return 100; }
    void SetUserBackfaceMode(bool enable) override;
    void SetForceCullMode(CullMode mode) override;
    void SetWireframe(bool enable) override;
    bool GetWireframe() override { return m_Context.state.isWireframe; }
    /// Only for those who ask: whether colours are drawn with the curve of sRGB, their target's format says alone.
    void SetSRGBWrite(bool enable) override { m_Context.state.writesSRGB = enable; }
    bool GetSRGBWrite() override { return m_Context.state.writesSRGB; }
    void SetOddNegativeScale(bool flag) override;
    void SetGlobalDepthBias(float bias, float slopeBias) override;
    void SetViewport(const RectInt& rect) override;
    RectInt GetViewport() override;
    void SetScissorRect(const RectInt& rect) override;
    void DisableScissor() override;
    bool IsScissorEnabled() override { return m_Context.state.isScissorEnabled; }
    RectInt GetScissorRect() override;
    bool SkipsPresentBeforeUpdate() override { return true; }
    void BeginFrame() override;
    void EndFrame() override;
    void CreateGPUFence(GraphicsFence* fence, uint32_t type, uint32_t stage) override;
    bool HasGPUFencePassed(uint32_t frame) override;
    void* GetNativeGfxDevice() override { return GetMetalDevice(); }
    void BeginProfileEvent(ProfilerMarker* marker, uint32_t) override { m_Context.BeginProfileEvent(*marker); }
    void EndProfileEvent(ProfilerMarker* marker) override { m_Context.EndProfileEvent(*marker); }

    // Commands/GfxDeviceMetalPasses.cpp: targets and render passes

    /// Ends the open pass. The next one begins with the first draw; `colors` are for targets that it clears.
    void SetRenderTargetsImpl(const RenderTargetSetup& setup, const ColorRGBAf* colors,
                              const DepthStencilValue* depthStencil);
    /// Opens a render pass, unless there is one. Returns null when there is nothing behind the targets: nothing can be
    /// drawn.
    Gpu::RenderCommandEncoder* EnsureRenderEncoder();
    /// Tells a new encoder all state that is set.
    void ReapplyEncoderState();
    virtual void EndRenderEncoding(MetalWait wait = MetalWait::None) { EndRenderEncodingImpl(); }
    void EndRenderEncodingImpl();
    /// Ends the pass, which can't be continued.
    void LeaveTargets();
    void SetViewportImpl(const RectInt& rect);
    void ApplyViewportToEncoder();
    void SetScissorRectImpl(const RectInt& rect);
    void DisableScissorImpl();
    void MarkSurfaceStoreDontCare(const RenderSurfaceBase* surface);
    /// Call it before a surface goes.
    void ForgetTarget(const RenderSurfaceBase* surface);
    void ClearSurfaceOnFirstUse(RenderSurfaceMetal& surface);
    /// Returns null unless several threads draw the open pass.
    virtual Gpu::ParallelRenderCommandEncoder* GetParallelRenderCommandEncoder() { return nullptr; }
    bool HasOpenPass() { return m_Context.GetRenderEncoder() || GetParallelRenderCommandEncoder(); }
    virtual void CommitCommandBuffer(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait) {}
    /// Commits early, on GPUs that want their commands in smaller pieces.
    void RequestCommandBufferCommit();
    void DiscardContents(RenderSurfaceHandle& surface) override;
    void SetRenderSurfaceFlags(RenderSurfaceBase* surface, uint32_t flags) override;
    RenderSurfaceHandle GetActiveRenderColorSurface(uint32_t index) override;
    RenderSurfaceHandle GetActiveRenderDepthSurface() override { return m_Context.state.targets.depth; }
    int32_t GetActiveRenderTargetCount() override { return int32_t(m_Context.state.targets.colorCount); }
    void SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth) override;
    void SetRandomWriteTargetTexture(int32_t index, TextureID texture) override;
    void SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer) override;
    void ClearRandomWriteTargets() override;
    bool HasRandomWriteTargetsBound() override { return m_Context.state.lastRandomWriteTarget >= 0; }
    void SetFoveatedRenderingMode(uint32_t mode) override { m_Context.SetRasterizationRateMode(mode); }
    void ConfigureFoveatedRendering(const FoveatedRenderingConfiguration* configuration) override
    {
        m_Context.SetRasterizationRateParams(configuration);
    }
    bool RecordTimestamp(uint32_t index, uint32_t kind) override;
    void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil) override {}

    // Commands/MetalParallelPasses.cpp: for worker devices

    /// Gives a worker device the state of the main one.
    void TakeUpState(GfxDeviceMetalBase& main);
    /// Ends the worker's part of the pass. Returns the command buffer with its compute work, or null.
    Gpu::Ref<Gpu::CommandBuffer> FinishSlice();

    // Resources/GfxDeviceMetalSurfaces.cpp

    size_t RenderSurfaceStructSize(bool isColor) override { return sizeof(RenderSurfaceMetal); }
    RenderSurfaceBase* AllocRenderSurface(bool isColor) override;
    void DeallocRenderSurface(RenderSurfaceBase* surface) override;
    void CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source) override;
    bool CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override;
    bool CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override;
    bool CreateColorRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                              GraphicsFormat format) override;
    bool CreateDepthRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                              GraphicsFormat format) override;
    void DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) override;
    void ScaleRenderSurface(RenderSurfaceBase* surface, float scaleX, float scaleY) override;
    bool CreateRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface, uint32_t view) override;
    void ReleaseRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface) override;
    void RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID texture) override;

    // Resources/GfxDeviceMetalTextures.cpp

    void RegisterNativeTexture(TextureID texture, void* native, uint32_t flags) override;
    void UpdateNativeTexture(TextureID texture, void* native, TextureDimension dimension, GraphicsFormat format,
                             uint32_t mipCount, uint32_t width, uint32_t height, uint32_t depth, uint32_t faces,
                             uint32_t flags) override;
    void ReleaseTextureResource(TextureID texture) override;
    void* GetNativeTexturePointer(TextureID texture) override;
    void IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record) override;
    void SetTextureParams(TextureID, const TextureSamplerDesc&) override {}
    void UploadTexture2D(TextureID, TextureDimension, const void*, size_t, int, int, GraphicsFormat, int,
                         uint32_t) override
    {
    }
    void UploadTextureCube(TextureID, const void*, size_t, size_t, int, GraphicsFormat, int, uint32_t) override {}
    void UploadTexture3D(TextureID, const void*, size_t, int, int, int, GraphicsFormat, int, uint32_t) override {}
    void DeleteTexture(TextureID) override {}
    bool HasTexture(TextureID texture) const override;
    bool HasBuffer(GfxBufferID buffer) const override;
    bool ReadbackImage(int, int, int, int, ImageReference&) override { return false; }
    bool ReadPixels(ImageReference&, int, int, int, int, int, int) override { return false; }
    void ResolveColorSurface(RenderSurfaceHandle, RenderSurfaceHandle) override {}

    // Resources/GfxDeviceMetalPixels.cpp

    /// Ends the pass. The targets hold what was drawn so far, and keep it.
    void EndPassForReading();
    void GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y, int width,
                               int height) override;

    // Resources/GfxDeviceMetalBuffers.cpp

    // Worker devices have buffers, too: for geometry that is written and drawn at once
    GfxBuffer* CreateBuffer(const GfxBufferDesc& desc) override;
    void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) override;
    void UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags) override;
    void* BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size) override;
    void EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten) override;
    void* BeginBufferWriteThreadable(GfxBuffer* buffer, size_t offset, size_t size) override;
    bool EndBufferWriteThreadable(GfxBuffer* buffer, size_t bytesWritten) override;
    void DeleteBuffer(GfxBuffer* buffer) override;
    void CopyBuffer(GfxBufferID, GfxBufferID) override {}
    void* GetNativeBufferPointer(GfxBuffer* buffer) override;
    AsyncReadbackData* CreateAsyncReadbackData() override;
    void DestroyAsyncReadbackData(AsyncReadbackData* data) override;
    void RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request) override;
    void UpdateAsyncReadback(AsyncReadbackData* data, bool wait) override;

    // Programs/GfxDeviceMetalPrograms.cpp: state objects and programs

    const DeviceBlendState* CreateBlendState(const GfxBlendState& state) override;
    const DeviceDepthState* CreateDepthState(const GfxDepthState& state) override;
    const DeviceStencilState* CreateStencilState(const GfxStencilState& state) override;
    const DeviceRasterState* CreateRasterState(const GfxRasterState& state) override;
    void SetBlendState(const DeviceBlendState* state) override;
    void SetRasterState(const DeviceRasterState* state) override;
    void SetDepthState(const DeviceDepthState* state) override;
    void SetStencilState(const DeviceStencilState* state, int32_t stencilRef) override;
    void CreateGpuProgramParams(const GpuProgramWarmupRecord& record) override;
    bool IsShaderActive(ShaderType type) override;
    void DestroySubProgram(SharedObject* subProgram) override;
    void DestroyGpuProgram(GpuProgram* program) override;
    /// Makes the key for a draw with the current state, except for its vertices.
    MetalPipelineKey MakePipelineKey(GpuProgramMetal& vertexProgram, GpuProgramMetal& fragmentProgram,
                                     const GpuProgramParameters& vertexParameters, GfxPrimitiveType topology) const;

    // Draws/GfxDeviceMetalBindings.cpp: what shaders read

    void SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                              const uint8_t* const (&data)[kShaderTypeCount]) override;
    void SetTextures(ShaderType shaderType, int32_t count, const GfxTextureParam* textures) override;
    void SetShaderPropertiesCopied(const ShaderPropertySheet& properties) override;
    void UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size) override;
    void SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* replacements,
                            uint32_t instancingKey) override;
    void SetConstantBufferRanges(size_t count, const uint64_t* keys) override;
    /// Binds a buffer that shaders read or write. The lower half of `packedBinding` is the buffer's binding, the upper
    /// one its counter's and 1.
    void BindComputeBuffer(Gpu::Stage stage, GfxBufferID buffer, uint32_t packedBinding, bool isWritten);
    void BeforeDrawCall() override;
    void AfterDrawCallState() { m_StereoState.EndDraw(); }
    void ApplyDeviceBufferBindings(bool isAccumulated, Gpu::Stage first, Gpu::Stage last);
    void ApplyDeviceTextureBindings(bool isAccumulated);
    /// Call it for a new encoder, which knows no state.
    void MarkEncoderStateDirty();

    // Draws/GfxDeviceMetalBatches.cpp

    void DrawBuffers(const BatchedDraws& draws) override;

    // Draws/GfxDeviceMetalDraws.cpp

    /// A buffer of zeros, for channels that the vertices lack.
    Gpu::Buffer* GetMissingStream();
    VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) override;
    GfxBuffer* GetDefaultVertexBuffer(uint32_t index) override;
    void DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                             const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                             uint32_t rangeCount, VertexDeclaration* declaration) override;
    void DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                 const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                                 uint32_t rangeCount, VertexDeclaration* declaration) override;
    void DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                             const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                             GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) override;
    void DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                 const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                                 GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) override;
    void DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount) override;
    void DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset) override;
    void DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBuffer, uint32_t indexCount,
                               uint32_t instanceCount, uint32_t firstIndex) override;
    void DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer, GfxBufferID arguments,
                                       uint32_t offset) override;

    // Worker devices never get these calls.
    void BeginFrameCapture(uint32_t, const char*) override {}
    void EndFrameCapture() override {}
    void CaptureNextFrame(uint32_t, const char*) override {}
    void PresentFrame() override {}
    void FinishRendering() override {}
    void SetSwapInterval(uint32_t) override {}

protected:
    // GpuProgramMetal.cpp

    GpuProgram* CreateGpuProgramImpl(uint32_t programType, const dynamic_array<uint8_t>& code,
                                     GpuProgramCreationRecord& output) override;

    // Commands/GfxDeviceMetalPasses.cpp

    void SetRenderTargetsImpl(const RenderTargetSetup&) override {}
    void UploadTextureSubData2DImpl(TextureID, const void*, size_t, int, int, int, int, int, GraphicsFormat,
                                    uint32_t) override
    {
    }
    void BeginRenderPassImpl(const RenderPassSetup& setup) override;
    void NextSubPassImpl() override;
    void EndRenderPassImpl() override;
    void ChangeTargetsForPass(const RenderTargetSetup& setup, const ColorRGBAf* colors = nullptr,
                              const DepthStencilValue* depthStencil = nullptr);
    void ApplyScissorToEncoder();

    // Draws/

    void WritePerDrawMatrix(BuiltinPerDrawMatrix matrix, const Matrix4x4f& value);
    void WriteMatrices();
    void WriteDrawCallInfo(uint32_t baseInstance, uint32_t instanceCount);
    void BindRandomWriteTargets();
    void BindMissingStreams(const MetalPipelineKey& key, uint32_t streamCount);
    bool LacksBuffers();
    /// Tells the encoder all that the next draws begin with, except for the buffers. With `preparesState`, it calls
    /// BeforeDrawCall first.
    DrawSetupResult PrepareDrawPipeline(const DrawArgumentsMetal& draw, GfxPrimitiveType topology, bool preparesState);
    void CheckDiscardedTargets();
    void ApplyDrawState(Gpu::RenderCommandEncoder& encoder, Gpu::RenderPipelineState* pipeline);
    /// Calls `draw(instance multiplier)` until all eyes have seen it.
    template <class Function>
    void DrawForEyes(const Function& draw)
    {
        const EyeDraw arguments(draw);
        m_StereoState.Draw(&arguments);
    }
    void IssueDrawRanges(const DrawSetupResult& setup, const DrawArgumentsMetal& draw, uint32_t instanceMultiplier);
    void DrawIndirect(const DrawArgumentsMetal& draw, GfxPrimitiveType topology, GfxBufferID arguments,
                      uint32_t argumentsOffset);
    void DrawProceduralRange(DrawArgumentsMetal draw, const DrawBuffersRange& range);
    class BatchDrawer;
    void DrawTessellated(const DrawSetupResult& setup, const DrawArgumentsMetal& draw, uint32_t instanceMultiplier);
    void DrawPatches(const DrawSetupResult& setup, const DrawArgumentsMetal& draw, uint32_t instanceMultiplier);
    void SetPatchOverlayState();

    MetalContext m_Context;
    StereoWriterMetal m_StereoWriter{*this};
    TextureBindingTable m_TextureBindings;
    CommandSequence m_CommandSequence;
    MetalStateObjects* m_StateObjects = nullptr;      ///< the main device's
    PipelineCreationQueue* m_PipelineQueue = nullptr; ///< the main device's
    Gpu::Ref<Gpu::Buffer> m_MissingStream;            ///< zeros for channels that vertices lack
};

/// The graphics device that draws through Metal. See GfxDevice for what it does, and these for how:
///
///     MetalContext          command buffers, encoders, and the state that draws begin in     Commands/
///     GfxBufferMetal,
///     MetalTextureTable     memory, and what the engine's numbers stand for                  Resources/
///     GpuProgramMetal       programs and pipelines                                           Programs/
///     MetalConstantBufferBinder,
///     TextureBindingTable   what shaders read; draws                                         Draws/
///
/// A frame goes through them like this:
///
///     BeginFrame();            // the window's image becomes the back buffer
///     SetRenderTargets(...);   // is only noted: the first draw opens the pass. See EnsureRenderEncoder
///     DrawBuffers...(...);     // finds a pipeline, then tells the encoder what has changed
///     ExecuteDeviceJobs(...);  // worker devices draw their parts of the pass. See MetalParallelPasses
///     EndFrame();
///     PresentFrame();          // the commands go to the GPU, in their order. See MetalSubmissionThread
///
/// Whatever else comes in between, a copy or a kernel, interrupts the pass, which keeps what it has drawn. Buffers and
/// textures that change have another version from then on, so that earlier commands see what they were given with.
///
/// It belongs to the render thread, or else to the main one. Three frames may be on their way to the screen.
class GfxDeviceMetal final : public GfxDeviceMetalBase
{
public:
    explicit GfxDeviceMetal(MemLabelId label);
    ~GfxDeviceMetal() override;

    MetalHeapManager& GetHeaps() { return *m_Heaps; }
    ScratchBufferAllocator& GetScratch() { return *m_Scratch; }               ///< for the CPU to write
    ScratchBufferAllocator& GetPrivateScratch() { return *m_PrivateScratch; } ///< for the GPU alone
    MetalSubmissionThread& GetSubmissionThread() { return *m_SubmissionThread; }
    MetalBlitter& GetBlitter() { return *m_Blitter; }
    MetalDrawCaches& GetDrawCaches() { return *m_DrawCaches; }
    SecondaryDisplayList& GetDisplays() { return *m_Displays; }

    // GfxDeviceMetal.cpp: life and frames

    void BeginFrame() override;
    void EndFrame() override;
    void PresentFrame() override;
    void PollCompletedFrames() override;
    double GetLastPresentationTime() override;
    uint64_t GetPresentWaitWord() override { return 1; }
    void Flush() override;
    void FinishRendering() override;
    void SetSwapInterval(uint32_t interval) override;
    /// Hands the frame's commands over. The frame's count is given back later: see FramesInFlightSemaphore. With
    /// several windows this is called several times for a frame, and the last call gives the count back.
    void SubmitFrame(bool isLast = true);
    /// Ends the frame's last pass. The next one draws into the back buffer, whose contents nobody needs.
    void EndLastPass();
    /// Hands over what was recorded so far, in the middle of a frame.
    void SubmitCurrentCommandBuffer(MetalWait wait);
    /// Makes the device draw into these surfaces from now on, as into the window's.
    void PrepareBackbufferTarget(RenderSurfaceBase* color, RenderSurfaceBase* depth);
    /// Does the same, but keeps what was drawn in this frame.
    void ReturnToBackbufferTarget(RenderSurfaceBase* color, RenderSurfaceBase* depth);
    /// Call it before the window goes. The back buffer takes another window's surface, or nothing is drawn into it any
    /// more.
    void ForgetDisplaySurface(const QuarnDisplaySurfaceMTL& surface);
    /// Uploads the constants that were written.
    void FinishConstantBuffers();
    void WaitForRenderJobs() override;
    void SetDynamicResolutionScale(const DynamicResolutionScale* scale) override;
    bool ActivateDisplay(uint32_t display) override;
    void BeginFrameCapture(uint32_t destination, const char* outputPath) override;
    void EndFrameCapture() override;
    void CaptureNextFrame(uint32_t destination, const char* outputPath) override;

    // Commands/GfxDeviceMetalTargets.cpp: clears, resolves, parallel passes

    void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil) override;
    void ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask, float depth,
                   uint32_t stencil) override;
    MetalClearShader& GetClearShader() { return *m_ClearShader; }
    void ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override;
    void ResolveDepthSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override;
    void EndRenderEncoding(MetalWait wait = MetalWait::None) override;
    Gpu::ParallelRenderCommandEncoder* GetParallelRenderCommandEncoder() override;
    void CommitCommandBuffer(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait) override;
    void ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                           SharedObject* sharedData, JobFence* fence) override;
    bool CreateTimestampQueries() override;
    void DestroyTimestampQueries() override;
    void ResolveTimestamps(uint32_t first, uint32_t count) override;
    bool ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count) override;
    void BeginTimestampFrame(uint32_t frame) override;
    void EndTimestampFrame(uint32_t frame) override;
    bool GetTimestampFrequency(uint32_t frame, uint64_t& hz) override;

    // Resources/GfxDeviceMetalTextures.cpp

    void SetTextureParams(TextureID texture, const TextureSamplerDesc& desc) override;
    void CopyTextureResource(uint64_t, TextureID newID, TextureID oldID) override;
    bool CanCreateTextureEarly(TextureDimension dimension, GraphicsFormat format) override;
    uint64_t UploadTextureWithDescImpl(TextureID texture, const TextureUploadDesc& desc, uint32_t) override;
    void RegisterNativeTexture(TextureID texture, void* native, uint32_t flags) override;
    void UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size, int width,
                         int height, GraphicsFormat format, int mipCount, uint32_t flags) override;
    void UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                           GraphicsFormat format, int mipCount, uint32_t flags) override;
    void UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                         GraphicsFormat format, int mipCount, uint32_t flags) override;
    void UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height, int slices,
                              GraphicsFormat format, int mipCount, uint32_t flags) override;
    void UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                GraphicsFormat format, int mipCount, uint32_t flags) override;
    void DeleteTexture(TextureID texture) override;
    uint32_t CreateUploadSurface(int width, int height, GraphicsFormat format) override;
    void DestroyUploadSurface(uint32_t surface) override;
    UploadSurfaceMapping MapUploadSurface(uint32_t surface) override;
    void UploadFromSurface(uint32_t surface, const UploadSurfaceRegion* regions, int32_t count) override;
    void GenerateMips(RenderSurfaceBase* surface) override;
    void CopyTexture(TextureID source, TextureID destination) override;
    void CopyTextureSlice(const TextureSlice& source, const TextureSlice& destination) override;
    void CopyTextureRegion(const TexturePart& source, const TexturePlace& destination) override;
    void GetSparseTextureTileSize(TextureID texture, int width, int height, GraphicsFormat format, int mipCount,
                                  uint32_t& outWidth, uint32_t& outHeight) override;
    void UploadSparseTextureTile(TextureID texture, int tileX, int tileY, int mip, const void* data, int32_t size,
                                 int rowPitch) override;
    void SetTextureName(TextureID texture, const char* name) override;
    void SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) override;

    // Resources/GfxDeviceMetalPixels.cpp

    bool ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination) override;
    bool ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                    int destinationY) override;

    // Resources/GfxDeviceMetalBuffers.cpp

    void DeleteBuffer(GfxBuffer* buffer) override;
    void UpdateSkinBoneBuffer(GfxBuffer* buffer, SharedBoneData* bones) override;
    void UpdateBufferData(GfxBufferID buffer, const void* source, size_t size, uint32_t offset) override;
    void ReadBufferData(GfxBufferID buffer, void* destination, size_t size, uint32_t offset) override;
    void SetBufferCounterValue(GfxBufferID buffer, uint32_t value) override;
    void CopyBufferCounter(GfxBufferID source, GfxBufferID destination, uint32_t destinationOffset) override;
    void CopyBuffer(GfxBufferID source, GfxBufferID destination) override;
    void SetBufferName(GfxBuffer* buffer, const char* name) override;

    // Programs/GfxDeviceMetalPrograms.cpp

    void SetGpuProgramName(GpuProgram* program, const char* name) override;

    // Draws/GfxDeviceMetalDraws.cpp

    VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) override;
    GfxBuffer* GetDefaultVertexBuffer(uint32_t index) override { return m_DefaultVertexBuffers[index]; }

    // Draws/GfxDeviceMetalCompute.cpp

    ComputeProgramHandle CreateComputeProgram(const void* code, size_t size, const char* name) override;
    void DestroyComputeProgram(ComputeProgramHandle& program) override;
    void UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                      size_t dataSize, const void* data, const uint32_t* sizes, const uint32_t* offsets,
                                      const int32_t* bindings) override;
    void UpdateComputeResources(const ComputeResourceBindings& bindings) override;
    void PrepareComputeProgram(ComputeProgramHandle program) override;
    void DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) override;
    void DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments, uint32_t offset) override;
    Gpu::ComputeCommandEncoder* BeginDispatch(ComputeProgramMetal* program);

protected:
    // Commands/GfxDeviceMetalTargets.cpp

    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override;

    // Resources/GfxDeviceMetalTextures.cpp

    void UploadTextureSubData2DImpl(TextureID texture, const void* data, size_t size, int mip, int x, int y, int width,
                                    int height, GraphicsFormat format, uint32_t flags) override;

    // GfxDeviceMetal.cpp

    bool SetActiveDisplayImpl(uint32_t display) override;

private:
    void EnsureOffscreenBackbuffer();
    void SubmitForCapture();
    void EndCapturedFrame();
    void CopyIntoSurface(Gpu::Texture* source, RenderSurfaceMetal& destination);
    void ReleaseFrameResources();
    void AdvanceFrameSequence();
    void ResetFrameAllocators();

    struct UploadSurface
    {
        Gpu::Ref<Gpu::Buffer> buffer;
        uint32_t rowBytes;
        GraphicsFormat format;
        SubmittedFrame lastUse = {}; ///< by the GPU
    };

    std::unique_ptr<MetalStateObjects> m_OwnStateObjects;
    std::unique_ptr<PipelineCreationQueue> m_OwnPipelineQueue;
    std::unique_ptr<MetalHeapManager> m_Heaps;
    std::unique_ptr<ScratchBufferAllocator> m_Scratch;
    std::unique_ptr<ScratchBufferAllocator> m_PrivateScratch;
    std::unique_ptr<MetalBlitter> m_Blitter;
    std::map<uint32_t, UploadSurface> m_UploadSurfaces;
    Mutex m_EarlyTextureMutex;
    std::map<const void*, TextureUpload> m_EarlyTextures; ///< textures without a number yet. Jobs add them.
    std::unique_ptr<MetalDrawCaches> m_DrawCaches;
    std::unique_ptr<MetalClearShader> m_ClearShader;
    std::unique_ptr<MetalParallelPasses> m_ParallelPasses;
    std::unique_ptr<MetalSubmissionThread> m_SubmissionThread;
    std::shared_ptr<MetalTimestamps> m_Timestamps; ///< null unless somebody measures
    std::unique_ptr<MetalTimerCalibration[]> m_TimerCalibrations;
    std::unique_ptr<SecondaryDisplayList> m_Displays;
    VertexDeclarationTable m_Declarations;
    // The back buffer, as the engine knows it. Each frame it becomes what the window shows next.
    RenderSurfaceMetal m_BackBufferColorSurface;
    RenderSurfaceMetal m_BackBufferDepthSurface;
    RenderSurfaceMetal* m_OffscreenColor = nullptr; // the back buffer, when there is no window
    RenderSurfaceMetal* m_OffscreenDepth = nullptr;
    SubmittedFrame m_LastBackbufferFrame;
    std::atomic<bool> m_IsVSyncEnabled{true};
    double m_LastPresentationTime = 0; // main thread

    struct CaptureRequest
    {
        uint32_t destination;
        core::string outputPath;
    };
    std::optional<CaptureRequest> m_RequestedCapture; // of the next frame
    bool m_IsCapturingFrame = false;
};

/// The main device. Null while there is none.
GfxDeviceMetal* GetMainMetalDevice();
/// The device of the calling thread: a worker device on jobs that draw, and otherwise the main one.
GfxDeviceMetalBase* GetCurrentMetalDevice();

/// Gives the surfaces of a display's window. Leaves both as they are when it has none.
void GetMetalDisplayRenderingBuffers(int32_t display, RenderSurfaceBase*& color, RenderSurfaceBase*& depth);
