/*
 * Declares the device that carries out the engine's graphics calls through OpenGL, with its work
 * spread over several source files that share the members at the end. Calls arrive through the
 * overrides of GfxThreadableDevice and are passed on to m_Api and the helpers. Buffers come either
 * as GfxBuffer pointers or as GfxBufferIDs, and FindBuffer leads from the second to a BufferGLES.
 * Draws for stereo go through DrawForEyes, which repeats or multiplies them as m_StereoState
 * decides. Apart from m_Api and a few members made with the device, the helpers exist only after
 * Init has succeeded.
 */
#pragma once

#include "Platform/OpenGL/Device/RandomWritesGLES.h"
#include "Platform/OpenGL/Device/StereoWriterGLES.h"
#include "Platform/OpenGL/GLApi.h"
#include "Runtime/GfxDevice/EyeDraw.h"
#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/GfxDevice/VertexDeclarationTable.h"

#include <memory>
#include <unordered_map>
#include <vector>

// Declarations are enough for the pointers below, but a unique_ptr needs the full type where it is
// destroyed. The constructor and destructor are therefore defined in a source file that includes
// those headers, and must not move in here.
class BufferGLES;
class ConstantBuffersGLES;
class DataBufferGLES;
class FramebufferGLES;
class GLContextRecords;
class GfxDisplayGLES;
class RenderStateCacheGLES;
class TimerQueriesGLES;
struct DrawArgumentsGLES;

// Tells BindComputeBuffer what the program is going to do with the buffer.
enum class BufferAccessGLES
{
    Read,
    ReadByDraws, ///< it stays bound for the next ones: see DataBufferGLES::RecordShaderRead
    Write
};

/// Where a program has the counter of a buffer. -1: nowhere.
struct CounterPlaceGLES
{
    // With both values at -1, a CounterPlaceGLES made without arguments means that there is no
    // counter. BindComputeBuffer uses this as its default.
    int32_t binding = -1;
    int32_t offset = -1;
};

/// The graphics device that draws through OpenGL: Core, and on other machines ES. See GfxDevice for what it does, and
/// these for how:
///
///     GLApi                    the functions, and what they have set
///     RenderStateCacheGLES     textures, state objects and barriers of the next draw     State/
///     GLContextRecords         framebuffers, for each context                            Targets/
///     GlslGpuProgramGLES       programs                                                  Programs/
///     BufferGLES               buffers, draws, read-backs, queries                       Device/
///
/// It belongs to the thread that has its context: the render thread, or else the main one. Others put themselves in its
/// place by AcquireThreadOwnership.
class GfxDeviceGLES final : public GfxThreadableDevice
{
public:
    // Only passes the label to the base class and sets up members. No OpenGL call is possible
    // before Init.
    explicit GfxDeviceGLES(MemLabelId label);
    // Works after a failed Init too: it sees that m_Contexts is null and leaves OpenGL alone.
    // Otherwise it makes the master context current by itself.
    ~GfxDeviceGLES() override;

    /// Returns false when the machine has no OpenGL. The context may turn out to have a lower level.
    bool Init(uint32_t level);

    // The object exists from the start, but Init has to initialize it, with a context current,
    // before its functions can be called.
    GLApi& GetApi() { return m_Api; }
    // This and the next getters follow pointers that are null until Init has succeeded, and they
    // do not test them.
    RenderStateCacheGLES& GetState() { return *m_State; }
    GLContextRecords& GetContexts() { return *m_Contexts; }
    // Ask again after each SetGraphicsContext instead of keeping the reference, as another context
    // has other framebuffers.
    FramebufferGLES& GetFramebuffers(); ///< of the current context
    ConstantBuffersGLES& GetConstantBuffers() { return *m_ConstantBuffers; }

    // GfxDeviceGLES.cpp: life, frames, threads, fixed-function state

    void InvalidateState() override;
    // Comes in a pair with AfterPluginRender. The first prepares the framebuffer for the plug-in's
    // draws, the second drops cached state that the plug-in may have changed.
    void BeforePluginRender() override;
    void AfterPluginRender() override;
    // Returns the level in the capabilities, which can differ from the one passed to Init.
    uint32_t GetDeviceCapsWord() override;
    // Needed between overlapping draws with advanced blend modes where the hardware does not keep
    // them in order by itself. Does nothing elsewhere.
    void RenderTargetBarrier() override;
    // Returns false when the base class does, and then leaves the winding and the stereo matrices
    // as they were.
    bool SetInvertProjectionMatrix(bool invert) override;
    void SetOddNegativeScale(bool flag) override;
    void SetUserBackfaceMode(bool enable) override;
    void SetForceCullMode(CullMode mode) override;
    // Ignored without an error where OpenGL has no polygon mode. GetWireframe then returns false
    // whatever was set.
    void SetWireframe(bool enable) override;
    bool GetWireframe() override;
    void SetSRGBWrite(bool enable) override;
    bool GetSRGBWrite() override;
    void SetGlobalDepthBias(float bias, float slopeBias) override;
    // Only marks the matrix as changed, while the view and projection setters below write to the
    // stereo buffers at once.
    void SetWorldMatrix(const Matrix4x4f& matrix) override;
    void SetViewMatrix(const Matrix4x4f& matrix) override;
    void SetProjectionMatrix(const Matrix4x4f& matrix) override;
    void UpdateViewProjectionMatrix() override;
    void SetStereoConstantBuffers(uint32_t left, uint32_t right, uint32_t mono, uint64_t size) override;
    void SetViewport(const RectInt& rect) override;
    RectInt GetViewport() override;
    // Also switches the scissor test on, so no separate call is needed for that.
    void SetScissorRect(const RectInt& rect) override;
    void DisableScissor() override;
    bool IsScissorEnabled() override;
    // Returns the last rectangle set, even after DisableScissor. Ask IsScissorEnabled whether it
    // applies.
    RectInt GetScissorRect() override;
    bool SkipsPresentBeforeUpdate() override { return true; }
    void BeginFrame() override;
    void EndFrame() override;
    void PresentFrame() override;
    // Applies to the context that is current at the time of the call.
    void SetSwapInterval(uint32_t interval) override;
    void AcquireThreadOwnership() override;
    void ReleaseThreadOwnership() override;
    /// Makes the device draw with this context from now on. It is a GraphicsContextHandle.
    void SetGraphicsContext(uint64_t context) override;
    /// Call it before the context goes. The device draws with another one already.
    void ForgetGraphicsContext(uint64_t context);
    /// Shows images of another size than the window, which the back buffer's surfaces hold then. Leaves black borders.
    void BlitBackBufferToWindow(const RectInt& target);
    // Makes the current graphics context current for OpenGL too. The argument makes no difference.
    void MakeContextCurrent(bool isRenderThread) override;
    // Tells whether the master context has been created, not whether this thread has it.
    bool IsReadyToRender() override;
    // Returns false when the state of the context is not to be had, and true otherwise, lost or
    // not.
    bool HandleDeviceReset() override;
    void Flush() override;
    void FinishRendering() override;
    // Frame captures are accepted and ignored: these three do nothing.
    void BeginFrameCapture(uint32_t, const char*) override {}
    void EndFrameCapture() override {}
    void CaptureNextFrame(uint32_t, const char*) override {}
    // Display 0 is refused, and so is an index without a display record. SetActiveDisplayImpl can
    // choose the display only once it has been activated here.
    bool ActivateDisplay(uint32_t display) override;

    // State/GfxDeviceGLESState.cpp: state objects

    const DeviceBlendState* CreateBlendState(const GfxBlendState& state) override;
    const DeviceDepthState* CreateDepthState(const GfxDepthState& state) override;
    const DeviceStencilState* CreateStencilState(const GfxStencilState& state) override;
    const DeviceRasterState* CreateRasterState(const GfxRasterState& state) override;
    void SetBlendState(const DeviceBlendState* state) override;
    // SetForceCullMode and SetGlobalDepthBias call this with the state that is already set, to
    // bring in their new values. An early return for an equal pointer would have to take those
    // values into account.
    void SetRasterState(const DeviceRasterState* state) override;
    void SetDepthState(const DeviceDepthState* state) override;
    // The reference value comes beside the state object, so one object can serve draws with
    // different references.
    void SetStencilState(const DeviceStencilState* state, int32_t stencilRef) override;

    // Targets/GfxDeviceGLESTargets.cpp: surfaces, clears, copies

    void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil) override;
    // Takes an array of colours with its count, where Clear has a single colour.
    void ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask, float depth,
                   uint32_t stencil) override;
    void ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override;
    void ResolveDepthSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override;
    void DiscardContents(RenderSurfaceHandle& surface) override;
    RenderSurfaceHandle GetActiveRenderColorSurface(uint32_t index) override;
    RenderSurfaceHandle GetActiveRenderDepthSurface() override;
    int32_t GetActiveRenderTargetCount() override;
    // The two surfaces are handed to the framebuffers on each change of context.
    // BlitBackBufferToWindow reads the size of the colour surface without a null test, so it must
    // be set by then.
    void SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth) override;
    size_t RenderSurfaceStructSize(bool isColor) override;
    bool CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override;
    bool CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override;
    void DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) override;
    void RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID texture) override;
    void EnsureRenderSurfaceTextureID(RenderSurfaceBase* surface) override;
    void SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) override;
    bool ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination) override;
    bool ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                    int destinationY) override;
    void GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y, int width,
                               int height) override;
    /// Chooses the eye whose back buffer is drawn into: the right one when not 0.
    void SetDrawFlag(uint32_t isRightEye) override;
    /// The depth of what is drawn into is not needed any more.
    void ResetDrawState(uint32_t) override;

    // Targets/GfxDeviceGLESTextures.cpp: textures

    void SetTextures(ShaderType shaderType, int32_t count, const GfxTextureParam* textures) override;
    void SetTextureParams(TextureID texture, const TextureSamplerDesc& desc) override;
    void RegisterNativeTexture(TextureID texture, void* native, uint32_t flags) override;
    void UpdateNativeTexture(TextureID texture, void* native, TextureDimension dimension, GraphicsFormat format,
                             uint32_t mipCount, uint32_t width, uint32_t height, uint32_t depth, uint32_t faces,
                             uint32_t flags) override;
    void ReleaseTextureResource(TextureID texture) override;
    // The new texture comes before the old one, the reverse of CopyTexture below, which has the
    // source first. Both are plain TextureIDs, so the compiler will not notice a swap.
    void CopyTextureResource(uint64_t, TextureID newID, TextureID oldID) override;
    void UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size, int width,
                         int height, GraphicsFormat format, int mipCount, uint32_t flags) override;
    void UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                           GraphicsFormat format, int mipCount, uint32_t flags) override;
    void UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                         GraphicsFormat format, int mipCount, uint32_t flags) override;
    // Receives the size of one slice and not of all the data, unlike the uploads above, which have
    // a total size.
    void UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height, int slices,
                              GraphicsFormat format, int mipCount, uint32_t flags) override;
    // Counts cubes, while OpenGL counts the faces as layers: 4 cubes are 24 layers.
    void UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                GraphicsFormat format, int mipCount, uint32_t flags) override;
    void DeleteTexture(TextureID texture) override;
    bool HasTexture(TextureID texture) const override;
    void GenerateMips(RenderSurfaceBase* surface) override;
    void CopyTexture(TextureID source, TextureID destination) override;
    void CopyTextureSlice(const TextureSlice& source, const TextureSlice& destination) override;
    void CopyTextureRegion(const TexturePart& source, const TexturePlace& destination) override;
    void GetSparseTextureTileSize(TextureID texture, int width, int height, GraphicsFormat format, int mipCount,
                                  uint32_t& outWidth, uint32_t& outHeight) override;
    void UploadSparseTextureTile(TextureID texture, int tileX, int tileY, int mip, const void* data, int32_t size,
                                 int rowPitch) override;
    void IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record) override;
    void SetTextureName(TextureID texture, const char* name) override;
    void* GetNativeTexturePointer(TextureID texture) override;

    // Programs/GfxDeviceGLESPrograms.cpp: programs and their parameters

    void SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                              const uint8_t* const (&data)[kShaderTypeCount]) override;
    void SetShaderPropertiesCopied(const ShaderPropertySheet& properties) override;
    bool IsShaderActive(ShaderType type) override;
    void DestroySubProgram(SharedObject* subProgram) override;
    void DestroyGpuProgram(GpuProgram* program) override;
    void SetGpuProgramName(GpuProgram* program, const char* name) override;
    /// Makes a program current. With tessellation, patches have `patchVertices` vertices.
    void UseProgramGLES(GLuint program, bool hasTessellation, uint32_t patchVertices, uint32_t clipDistanceMask);

    // Device/GfxDeviceGLESBuffers.cpp: buffers and constant buffers. Their counters are in GfxDeviceGLESCompute.cpp.

    void UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size) override;
    void SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* replacements,
                            uint32_t instancingKey) override;
    // Receives keys of 64 bits in place of pointers, and `count` tells how many.
    void SetConstantBufferRanges(size_t count, const uint64_t* keys) override;
    GfxBuffer* CreateBuffer(const GfxBufferDesc& desc) override;
    void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) override;
    void UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags) override;
    // Comes in a pair with EndBufferWrite. The pointer is meant for use between the two calls, and
    // EndBufferWrite is told how many bytes were really written, which may be fewer than `size`.
    void* BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size) override;
    void EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten) override;
    void DeleteBuffer(GfxBuffer* buffer) override;
    // From here to CopyBuffer, buffers are named by ID and not by pointer. Source and size come
    // before the offset.
    void UpdateBufferData(GfxBufferID buffer, const void* source, size_t size, uint32_t offset) override;
    void ReadBufferData(GfxBufferID buffer, void* destination, size_t size, uint32_t offset) override;
    void SetBufferCounterValue(GfxBufferID buffer, uint32_t value) override;
    void CopyBufferCounter(GfxBufferID source, GfxBufferID destination, uint32_t destinationOffset) override;
    void CopyBuffer(GfxBufferID source, GfxBufferID destination) override;
    void SetBufferName(GfxBuffer* buffer, const char* name) override;
    void* GetNativeBufferPointer(GfxBuffer* buffer) override;
    // Returns null for an ID that no buffer has, which is what HasBuffer relies on. Callers have
    // to test the result if the ID may be stale.
    BufferGLES* FindBuffer(GfxBufferID id) const;
    bool HasBuffer(GfxBufferID id) const override { return FindBuffer(id) != nullptr; }
    /// Binds somebody's own buffer for programs that read it instead of a constant buffer.
    void SetUniformBufferRangeById(uint32_t index, GfxBufferID buffer, size_t offset, size_t size);

    // Device/GfxDeviceGLESDraws.cpp, and for batches Device/GfxDeviceGLESBatches.cpp: draws

    void BeforeDrawCall() override;
    VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) override;
    void DrawBuffers(const BatchedDraws& draws) override;
    // Differs from DrawBuffersWithArgsByID only in how the index buffer is named: by pointer here,
    // by ID there. The vertex streams are pointers in both.
    void DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                             const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                             uint32_t rangeCount, VertexDeclaration* declaration) override;
    void DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                 const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                                 uint32_t rangeCount, VertexDeclaration* declaration) override;
    // The counts lie in the `arguments` buffer, from `argumentsOffset` on. OpenGL reads 20 bytes
    // there for a draw with indices and 16 for one without, and the offset has to be a multiple of
    // 4.
    void DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                             const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                             GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) override;
    void DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                 const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                                 GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) override;
    // Procedural draws are given no vertex streams or declaration, so the shader has to make up or
    // fetch its vertices itself.
    void DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount) override;
    void DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset) override;
    void DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBuffer, uint32_t indexCount,
                               uint32_t instanceCount, uint32_t firstIndex) override;
    void DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer, GfxBufferID arguments,
                                       uint32_t offset) override;

    // Device/GfxDeviceGLESCompute.cpp: what shaders write, and compute programs

    /// Binds a buffer for a program that reads or writes it. `binding` is its place, and how it is seen there.
    void BindComputeBuffer(GfxBufferID buffer, int32_t binding, BufferAccessGLES access, CounterPlaceGLES counter = {});
    /// Lets a program whose buffer is missing read zeros there, and not what the draw before had.
    void BindEmptyBuffer(int32_t binding);
    void SetRandomWriteTargetTexture(int32_t index, TextureID texture) override;
    void SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer) override;
    void ClearRandomWriteTargets() override;
    bool HasRandomWriteTargetsBound() override;
    ComputeProgramHandle CreateComputeProgram(const void* code, size_t size, const char* name) override;
    // Takes the handle by reference, as DiscardContents does with a surface, so pass the variable
    // that holds it and not a copy.
    void DestroyComputeProgram(ComputeProgramHandle& program) override;
    bool ResolveComputeProgramResources(ComputeProgramHandle program, ComputeShaderKernel* kernel,
                                        dynamic_array<ComputeShaderCB>* constantBuffers,
                                        dynamic_array<ComputeUniform>* uniforms, bool isResolved) override;
    void CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out) override;
    void DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers) override;
    void SetComputeUniform(ComputeProgramHandle program, const ComputeUniform& uniform, size_t size,
                           const void* data) override;
    // `sizes`, `offsets` and `bindings` run parallel to `buffers`, while all values share the one
    // block at `data`. A mask of 32 bits cannot mark more than 32 buffers as changed.
    void UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                      size_t dataSize, const void* data, const uint32_t* sizes, const uint32_t* offsets,
                                      const int32_t* bindings) override;
    void UpdateComputeResources(const ComputeResourceBindings& bindings) override;
    void DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) override;
    // The three group counts are read from the buffer when the GPU gets there. They take 12 bytes,
    // and OpenGL wants the offset to be a multiple of 4.
    void DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments, uint32_t offset) override;

    // Device/GfxDeviceGLESQueries.cpp: read-backs, times, fences

    AsyncReadbackData* CreateAsyncReadbackData() override;
    void DestroyAsyncReadbackData(AsyncReadbackData* data) override;
    void RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request) override;
    void UpdateAsyncReadback(AsyncReadbackData* data, bool wait) override;
    bool CreateTimestampQueries() override;
    void DestroyTimestampQueries() override;
    bool RecordTimestamp(uint32_t index, uint32_t kind) override;
    // `out` needs room for `count` values. With `first` 4 and `count` 3 these are the timestamps
    // 4, 5 and 6.
    bool ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count) override;
    void BeginTimestampFrame(uint32_t frame) override;
    void EndTimestampFrame(uint32_t frame) override;
    // The frequency comes back in `hz`. Use it only when the result is true.
    bool GetTimestampFrequency(uint32_t frame, uint64_t& hz) override;
    void BeginProfileEvent(ProfilerMarker* marker, uint32_t) override;
    void EndProfileEvent(ProfilerMarker* marker) override;
    void CreateGPUFence(GraphicsFence* fence, uint32_t type, uint32_t stage) override;
    bool HasGPUFencePassed(uint32_t frame) override;

protected:
    // The functions ending in Impl are protected: the engine reaches them through the base class
    // and not directly.
    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override;
    void UploadTextureSubData2DImpl(TextureID texture, const void* data, size_t size, int mip, int x, int y, int width,
                                    int height, GraphicsFormat format, uint32_t flags) override;
    bool SetActiveDisplayImpl(uint32_t display) override;
    GpuProgram* CreateGpuProgramImpl(uint32_t programType, const dynamic_array<uint8_t>& code,
                                     GpuProgramCreationRecord& output) override;

private:
    void LogCreation(uint32_t level) const;
    // Works out the winding from three flags, so it has to run after a change to any one of them,
    // and again for each context that becomes current.
    void ApplyFrontFace();
    void ApplyMatrices();
    /// Calls `draw(instance multiplier)` until all eyes have seen it.
    template <class Function>
    void DrawForEyes(const Function& draw)
    {
        // Wraps the function for the length of this call only. It lies on the stack, so
        // m_StereoState must be done with the pointer when Draw returns.
        const EyeDraw arguments(draw);
        m_StereoState.Draw(&arguments);
    }
    void SetupStreams(const DrawArgumentsGLES& draw, uint32_t firstVertex);
    // The multiplier is the number that DrawForEyes hands to its function.
    void DrawRanges(const DrawArgumentsGLES& draw, uint32_t instanceMultiplier);
    // Being nested, it may use the private members of the device. It is only declared here, so its
    // definition can change without touching this header.
    class BatchDrawer;
    void DrawIndirect(GfxPrimitiveType topology, GfxBuffer* indexBuffer, uint32_t indexSize, BufferGLES& arguments,
                      uint32_t offset);
    // Overloads the public function of the same name. The extra index buffer in second place tells
    // the two apart.
    void DrawProceduralIndirect(GfxPrimitiveType topology, BufferGLES* indexBuffer, GfxBufferID arguments,
                                uint32_t offset);
    void FlushRandomWriteTargets();
    void SetRandomWriteTarget(int32_t index, const RandomWritesGLES::Target& target);
    void BindImageTexture(TextureID texture, uint32_t binding, uint32_t mip);
    void BindTypedBuffer(BufferGLES& buffer, uint32_t binding);
    void BindCounter(BufferGLES& buffer, int32_t binding, int32_t offset);
    void ForgetComputeState(BufferGLES& buffer);

    // Stays ahead of the helpers that keep using it. Members are destroyed in reverse order, so it
    // outlives them all.
    GLApi m_Api;
    std::unique_ptr<RenderStateCacheGLES> m_State;
    // Built on *m_State, so it stays below it and goes first. The destructor also takes a null
    // here as the sign that Init never got a context.
    std::unique_ptr<GLContextRecords> m_Contexts;
    std::unique_ptr<ConstantBuffersGLES> m_ConstantBuffers;
    // Receives the device while that is still being constructed, so it may keep the reference but
    // not use members that come later. Init gives its address to m_StereoState.
    StereoWriterGLES m_StereoWriter{*this};
    std::unique_ptr<TimerQueriesGLES> m_TimerQueries;
    // Displays with index 0 have been unplugged. They stay until the next ActivateDisplay removes
    // them.
    std::vector<std::unique_ptr<GfxDisplayGLES>> m_Displays; ///< all that were activated
    VertexDeclarationTable m_Declarations;
    // Plain pointers, so the map destroys no buffer. An entry has to go together with its buffer,
    // or a later lookup by that ID would find a dangling pointer.
    std::unordered_map<uint32_t, BufferGLES*> m_Buffers; ///< by their GfxBufferID
    std::unordered_map<uint32_t, DataBufferGLES*> m_ComputeConstants;
    // Made with the device and not in Init, so it is there whenever the members are. Its two
    // buffers may be null, and the destructor tests each before releasing it.
    std::unique_ptr<RandomWritesGLES> m_RandomWrites = std::make_unique<RandomWritesGLES>();
    // One of the three flags behind the winding. The other two are m_InvertProjectionMatrix and
    // m_UserBackfaceMode.
    bool m_HasOddNegativeScale = false;
    uint32_t m_InstancingKey = 0;   ///< how many instances the program's arrays must hold: one of its variants
    // Starts out true so that the first program is told the matrix even if nobody has set one.
    // SetWorldMatrix raises it again without comparing the old matrix with the new.
    bool m_WorldMatrixDirty = true; ///< since the current program was told
};

/// Makes a program of all stages of a shader, linked for this device.
GpuProgram* CreateGpuProgramGLES(const dynamic_array<uint8_t>& source, GpuProgramCreationRecord& output);
