#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/GfxDevice/VertexDeclarationCache.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Threads/CurrentThread.h"

#include <atomic>
#include <span>

class DynamicVBO;
class FrameTimingManager;
class GfxDeviceImmediate;
class GraphicsFence;
class ImageReference;
class ProfilerMarker;
class SharedBoneData;
class SharedByteArray;
class SharedMeshData;
class SharedObject;
class ShaderPropertySheet;
struct AsyncUploadHandle;
struct AsyncUploadSettings;
struct BlendShapeDispatch;
struct ComputeShaderCB;
struct ComputeShaderKernel;
struct DynamicResolutionScale;
struct FoveatedRenderingConfiguration;
struct GeometryJobDesc;
struct GeometryJobEntry;
struct GeometryJobFence;
struct GpuProgramCreationRecord;
struct GpuProgramWarmupRecord;
struct RenderSurfaceDesc;
struct RendererData;
struct SkinningDispatch;
struct TextureSamplerDesc;
struct TextureUploadDesc;

enum GfxClearFlags : uint32_t
{
    kGfxClearColor = 1,
    kGfxClearDepth = 2,
    kGfxClearStencil = 4,
    kGfxClearDepthStencil = kGfxClearDepth | kGfxClearStencil,
    kGfxClearAll = kGfxClearColor | kGfxClearDepthStencil
};

enum TextureUploadFlags : uint32_t
{
    kUploadTakeOverData = 0x1,  ///< the data is not copied: the device reads it later, and its owner must keep it
    kUploadReadable = 0x2,      ///< the main thread keeps the pixels
    kUploadPreProcessed = 0x10, ///< the data was prepared for the device
    kUploadWithoutData = 0x20,  ///< makes the texture only
    kUploadAlphaIsOptional = 0x80
};

/// How both eyes are drawn in a single pass.
enum SinglePassStereo : uint32_t
{
    kSinglePassStereoNone,
    kSinglePassStereoSideBySide,
    kSinglePassStereoInstancing,
    kSinglePassStereoMultiview
};

/// Where in a frame the main thread waits for the render thread to show the one before.
enum PresentWaitPoint : uint32_t
{
    kPresentWaitBeginFrame,
    kPresentWaitEndFrame,
    kPresentWaitNever
};

constexpr uint32_t kStereoActiveEyeBoth = 3; ///< bit 0: left, bit 1: right

/// How a read-back stands. Before a device is given one, it counts as failed.
constexpr uint32_t kAsyncReadbackDone = 0;
constexpr uint32_t kAsyncReadbackPending = 1;
constexpr uint32_t kAsyncReadbackFailed = 0x7FFFFFFF;

class AsyncReadbackData
{
public:
    virtual ~AsyncReadbackData() = default;
    uint32_t status = kAsyncReadbackFailed;
};

using DeviceCallback = void (*)(GfxDevice* device, uint32_t isRenderThread, void* userData);
using PluginCallback = void (*)(int32_t eventID);
using PluginDataCallback = void (*)(int32_t eventID, void* data);

enum AsyncReadbackKind : uint32_t
{
    kReadbackBuffer,
    // One less than the texture's TextureDimension
    kReadbackTexture2D,
    kReadbackTexture3D,
    kReadbackCube,
    kReadbackTexture2DArray,
    kReadbackCubeArray,
    kReadbackKindCount
};

/// A part of a texture or a buffer, and where to put it.
struct AsyncReadbackRequest
{
    uint32_t resource; ///< a TextureID, or a GfxBufferID
    void* destination;
    GraphicsFormat format; ///< as the caller wants it; none for a buffer
    uint32_t kind;         ///< an AsyncReadbackKind
    uint32_t x;            ///< of a buffer, the first byte
    uint32_t y;
    uint32_t z;     ///< the first slice
    uint32_t width; ///< of a buffer, in bytes
    uint32_t height;
    uint32_t depth;
    uint32_t mip;
};
static_assert(sizeof(AsyncReadbackRequest) == 56);

/// The data that plug-ins get with events from the rendering.
struct PluginMarkerData
{
    uint64_t texture;           ///< a TextureID
    RenderSurfaceBase* surface; ///< the device's own; may be null
    uint32_t command;
    uint32_t parameter;
    uint32_t flags;
    uint32_t reserved;
};
struct PluginTextureUpdate
{
    uint64_t words[6];
};

/// A matrix that the display's driver puts into the commands at the last moment.
struct LateLatchRecord
{
    uint32_t words[12];
};

/// Where the processor writes an upload surface. The data are null when there is no such surface.
struct UploadSurfaceMapping
{
    void* data = nullptr;
    uint32_t rowBytes = 0;
    GraphicsFormat format = kFormatNone; ///< what the device has made of the wanted one
};
/// A part of an upload surface, and where it goes.
struct UploadSurfaceRegion
{
    uint32_t sourceX;
    uint32_t sourceY;
    uint32_t width;
    uint32_t height;
    TextureID texture;
    uint32_t element;
    uint32_t mip;
    uint32_t x;
    uint32_t y;
    uint32_t mipCount; ///< of the texture
};

/// One image of a texture. For an array or a cube map, that is an element.
struct TextureSlice
{
    TextureID texture;
    int element = 0;
    int mip = 0;
    int mipCount = 1; ///< of the texture
};
struct TexturePlace : TextureSlice
{
    int x = 0;
    int y = 0;
    int z = 0;
};
struct TexturePart : TexturePlace
{
    int width = 1;
    int height = 1;
    int depth = 1;
};

/// How large a texture becomes on the device when its first levels are left out.
struct TextureUploadSizes
{
    int firstMip;
    int width;
    int height;
    size_t skippedSize;
    size_t uploadSize;
};

/// Draws for the engine, whatever graphics interface lies below. The calling thread's device is GetGfxDevice():
///
///     GfxDevice* device = GetGfxDevice();
///     device->SetRenderTargets(setup);
///     device->Clear(kGfxClearAll, color, 1.0F, 0);
///
/// One thread at a time uses a device. When a device is asked for what it cannot do, it reports that and goes on.
/// Unless a comment says otherwise, the base class does nothing, or returns nothing.
class GfxDevice
{
public:
    explicit GfxDevice(MemLabelId label);
    GfxDevice(const GfxDevice&) = delete;
    virtual ~GfxDevice();

    // These take surfaces to draw into. Mistakes are logged, and change nothing.

    void SetRenderTargets(const RenderTargetSetup& setup);
    void BeginRenderPass(const RenderPassSetup& setup);
    void NextSubPass();
    void EndRenderPass();
    bool IsInsideRenderPass() const { return m_CurrentSubPass >= 0; }

    // These are made of the operations below.

    GfxBuffer* CreateAndInitBuffer(const GfxBufferDesc& desc, const void* data, uint32_t flags = 0);
    /// Makes streams of one vertex, for meshes that lack a colour and texture coordinates, or a normal and a tangent.
    void CreateDefaultVertexBuffers();
    /// Indices that turn every four vertices into two triangles, for draws of quads that have none. Null when there are
    /// too many for the device.
    GfxBuffer* GetProceduralQuadIndexBuffer(uint32_t quadCount);
    /// Called before the end of the device: releases what needs its other half, the render thread's device.
    void ReleaseSharedResources();
    RenderSurfaceHandle CloneRenderSurface(const RenderSurfaceBase& source);
    /// The new surface has a texture number of its own, and shares the memory.
    RenderSurfaceHandle CloneRenderSurface(const RenderSurfaceBase& source, TextureID textureID);
    bool SetActiveDisplay(uint32_t display);
    JobFence ScheduleRenderJob(JobFunction function, void* userData, const JobFence& dependsOn);
    void RegisterFrameCallback(DeviceCallback callback) { m_FrameCallbacks.push_back(callback); }
    /// The render thread may still call it once more.
    void UnregisterFrameCallback(DeviceCallback callback)
    {
        erase_if(m_FrameCallbacks, [&](DeviceCallback registered) { return registered == callback; });
    }
    void RegisterRenderJobsDoneCallback(DeviceCallback callback) { m_RenderJobsDoneCallbacks.push_back(callback); }

    /// The declaration that draws need for such vertices.
    VertexDeclaration* GetVertexDeclaration(const VertexChannelLayout& layout, VertexDeclarationKind kind)
    {
        return m_VertexDeclarationCaches[kind].Find(*this, layout);
    }
    /// The buffer for geometry that is written and drawn at once.
    DynamicVBO& GetDynamicVBO();
    FrameTimingManager* GetFrameTiming() const { return m_FrameTiming; }
    GfxDeviceType GetRenderer() const { return m_Renderer; }
    bool IsClientDevice() const { return m_IsClientDevice; }
    bool IsInsideFrame() const { return m_InsideFrame; }
    uint32_t GetStereoActiveEye() const { return m_StereoActiveEye; }
    SinglePassStereo GetSinglePassStereo() const { return m_SinglePassStereo; }
    uint32_t GetInstanceMultiplier() const { return m_InstanceMultiplier; }
    int32_t GetMaxPendingFrames() const { return m_MaxPendingFrames; }
    uint64_t GetOpaqueDeviceValue() const { return m_OpaqueDeviceValue; }
    uint32_t GetActiveDisplay() const { return m_ActiveDisplay; }
    // These tell which part of the targets is drawn into.
    int32_t GetActiveMipLevel() const { return m_ActiveMipLevel; }
    int32_t GetActiveCubeFace() const { return m_ActiveCubeFace; }
    int32_t GetActiveDepthSlice() const { return m_ActiveDepthSlice; }
    GraphicsJobsSyncPoint GetGraphicsJobsSyncPoint() const { return m_GraphicsJobsSyncPoint; }
    void SetGraphicsJobsSyncPoint(GraphicsJobsSyncPoint point) { m_GraphicsJobsSyncPoint = point; }
    BuiltinShaderParams& GetBuiltinParams() { return m_BuiltinParams; }
    uint32_t GetBufferCount() const { return m_BufferCount; }
    uint64_t GetBufferMemory() const { return m_BufferMemory; }
    /// Sets the newest CPU fence that the commands have passed.
    void SetLastCompletedCPUFence(uint32_t fence) { m_LastCompletedCPUFence = fence; }
    void ResetTransformChangedFlags() { m_TransformChangedFlags = 0; }
    bool UsesPreparedShaderParams() const { return m_UsesPreparedShaderParams; }
    PresentWaitPoint GetPresentWaitPoint() const { return m_PresentWaitPoint; }
    void SetPresentWaitPoint(PresentWaitPoint point) { m_PresentWaitPoint = point; }
    /// Turns a camera's projection into the one that shaders use on this device.
    void ConvertToDeviceProjection(Matrix4x4f& projection);

    // Life and plug-in brackets

    /// Forgets what is set, so that everything is set again: for when others have used the graphics interface.
    virtual void InvalidateState();
    virtual void BeforePluginRender() { InvalidateState(); }
    virtual void AfterPluginRender() { InvalidateState(); }
    virtual bool GetDeviceFlag() { return false; }
    virtual uint32_t GetDeviceCapsWord() { return 0; }
    /// Chooses the project's tier settings, 0 to 2. Ignored while a camera renders.
    virtual void SetCapsWord(uint32_t tier);
    virtual bool CanSetMaxPendingFramesDirectly(uint32_t) { return false; }
    /// Sets how many frames the main thread may be ahead.
    virtual void SetMaxPendingFrames(uint32_t count) { m_MaxPendingFrames = int32_t(count); }
    virtual uint64_t GetBackBufferColorSurfaceHandle();

    // Clearing

    /// Clears the colour of the first target, or the depth, or both.
    virtual void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil) = 0;
    /// Clears the targets whose bits are set in the mask.
    virtual void ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask,
                           float depth, uint32_t stencil)
    {
    }

    // Fixed-function state

    /// Draws upside down. Returns whether that is new.
    virtual bool SetInvertProjectionMatrix(bool invert);
    bool GetInvertProjectionMatrix() const { return m_InvertProjectionMatrix; }
    virtual void RenderTargetBarrier() {}
    virtual bool ProvidesGraphicsJobCount() { return false; }
    virtual uint32_t GetGraphicsJobWorkerCount();
    virtual uint32_t GetDeviceCountLimit() { return 128; }
    virtual const DeviceBlendState* CreateBlendState(const GfxBlendState& state) = 0;
    virtual const DeviceDepthState* CreateDepthState(const GfxDepthState& state) = 0;
    virtual const DeviceStencilState* CreateStencilState(const GfxStencilState& state) = 0;
    virtual const DeviceRasterState* CreateRasterState(const GfxRasterState& state) = 0;
    virtual void SetBlendState(const DeviceBlendState* state) = 0;
    virtual void SetRasterState(const DeviceRasterState* state) = 0;
    virtual void SetDepthState(const DeviceDepthState* state) = 0;
    virtual void SetStencilState(const DeviceStencilState* state, int32_t stencilRef) = 0;
    /// Sets the reference value that a pass wants, for render loops that set the stencil state themselves.
    void SetStencilRefValue(int32_t stencilRef) { m_StencilRef = stencilRef; }
    int32_t GetStencilRefValue() const { return m_StencilRef; }
    virtual void SetDeviceStateWord(uint32_t value) { m_DeviceStateWord = value; }
    virtual void SetSRGBWrite(bool enable) = 0;
    virtual bool GetSRGBWrite() = 0;
    /// Takes the front faces for back faces.
    virtual void SetUserBackfaceMode(bool enable) = 0;
    bool GetUserBackfaceMode() const { return m_UserBackfaceMode; }
    /// Overrides every raster state. kCullUnknown ends it.
    virtual void SetForceCullMode(CullMode mode) = 0;
    virtual void SetWireframe(bool enable) = 0;
    virtual bool GetWireframe() = 0;
    virtual void SetDeviceStateValue(const uint32_t (&value)[4]) {}
    virtual void ClearDeviceStateValue() {}

    // Transforms. The camera sets the projection and the view, each object its world matrix.

    /// `transformType` has bit 2 set for mirrored objects.
    virtual void SetWorldMatrixAndType(const Matrix4x4f& matrix, uint32_t transformType, const RendererData* renderer);
    virtual void SetWorldMatrix(const Matrix4x4f& matrix);
    virtual void SetViewMatrix(const Matrix4x4f& matrix);
    virtual void SetProjectionMatrix(const Matrix4x4f& matrix);
    virtual void UpdateViewProjectionMatrix();
    /// Works out an eye's view and projection together.
    virtual void SetStereoTarget(uint32_t eye);
    virtual void SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix);
    virtual void GetStereoMatrix(uint32_t eye, uint32_t kind, Matrix4x4f& out);
    virtual void SetStereoViewport(uint32_t eye, const RectInt& rect);
    virtual void SetStereoScissor(const RectInt (&rects)[2]);
    /// Takes names of constant buffers: a shader's own for each eye, and the one that stands for both without stereo.
    virtual void SetStereoConstantBuffers(uint32_t left, uint32_t right, uint32_t mono, uint64_t size) {}
    virtual void SetStereoActiveEye(uint32_t eyes);
    virtual void SaveStereoConstants() { m_StereoState.PushStereoGlobals(); }
    virtual void RestoreStereoConstants() { m_StereoState.PopStereoGlobals(); }
    virtual const Matrix4x4f& GetWorldViewMatrix();
    virtual const Matrix4x4f& GetWorldMatrix() { return m_WorldMatrix; }
    virtual const Matrix4x4f& GetViewMatrix() { return m_BuiltinParams.matrices[kShaderMatMatrixV]; }
    virtual const Matrix4x4f& GetDeviceProjectionMatrix();
    /// The matrix as it was set, before it is converted for the device.
    virtual const Matrix4x4f& GetProjectionMatrix() { return m_ProjectionMatrix; }
    /// Flips the image and maps depth to 0 ... 1 as the device wants it; `isNativeRange` leaves both. Returns whether
    /// near things have the greater depth.
    virtual bool CalculateDeviceProjectionMatrix(Matrix4x4f& matrix, bool isNativeRange, bool invertY);
    virtual void SetOddNegativeScale(bool flag) = 0;
    virtual void SetViewport(const RectInt& rect) = 0;
    virtual RectInt GetViewport() = 0;
    virtual RectInt GetViewportCopy() { return GetViewport(); }

    // Scissor

    virtual void SetScissorRect(const RectInt& rect) = 0;
    virtual void DisableScissor() = 0;
    virtual bool IsScissorEnabled() = 0;
    virtual RectInt GetScissorRect() = 0;

    // Textures, shader properties, programs, constant buffers

    virtual void SetTextures(ShaderType shaderType, int32_t count, const GfxTextureParam* textures) = 0;
    virtual void SetTexturesByID(ShaderType shaderType, uint32_t count, const uint64_t* entries) {}
    virtual void SetTextureParams(TextureID texture, const TextureSamplerDesc& desc) = 0;
    /// The sheet may change or go as soon as the call returns.
    virtual void SetShaderPropertiesCopied(const ShaderPropertySheet& properties) = 0;
    /// The device takes a reference instead of a copy.
    virtual void SetShaderPropertiesShared(const ShaderPropertySheet& properties)
    {
        SetShaderPropertiesCopied(properties);
    }
    virtual void CreateGpuProgramParams(const GpuProgramWarmupRecord& record) {}
    /// Returns null when the device can't run programs of this type.
    virtual GpuProgram* CreateGpuProgram(uint32_t programType, const dynamic_array<uint8_t>& code,
                                         GpuProgramCreationRecord& output);
    /// Sets the programs of the next draws, by their stages. What the object's properties lack is taken from
    /// everybody's.
    virtual void SetShadersMainThread(const GpuProgram* const (&programs)[kShaderTypeCount],
                                      const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                      const ShaderPropertySheet* properties,
                                      const ShaderPropertySheet* globalProperties) = 0;
    virtual bool IsShaderActive(ShaderType type) = 0;
    virtual void DestroySubProgram(SharedObject* subProgram) = 0;
    virtual void DestroyGpuProgram(GpuProgram* program);
    virtual void UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size) {}
    virtual void SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* offsets, uint32_t) {}
    virtual void SetConstantBufferRanges(size_t count, const uint64_t* ranges) {}
    /// Gives blocks for jobs to write, which SubmitBufferUploads takes back.
    virtual void AllocateBufferUploadMemory(void** outBlocks, const size_t* sizes, size_t count);
    virtual void SubmitBufferUploads(JobFence& fence, void* const* blocks, ConstantBuffer* const* buffers,
                                     const size_t* sizes, size_t count);

    // Buffers and draws

    /// The buffer gets its contents by UpdateBuffer.
    virtual GfxBuffer* CreateBuffer(const GfxBufferDesc& desc) = 0;
    /// Gives a new buffer its first contents. With null they are undefined.
    virtual void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) = 0;
    virtual void CreateComputeBuffer(GfxBuffer** out, size_t size, uint32_t stride, uint32_t target,
                                     GfxBufferMode mode);
    virtual bool InvokeBufferOperation(GfxBuffer* buffer, bool& isCompleted) { return buffer->IsBusy(isCompleted); }
    virtual void* BeginBufferWriteWhole(GfxBuffer* buffer) { return BeginBufferWrite(buffer, 0, 0); }
    virtual uint64_t GetBufferQueryWord() { return 0; }
    virtual void ReservedBufferOp(uint32_t) {}
    /// Replaces the contents.
    virtual void UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags) = 0;
    /// Writes all ranges at once. They lie between `begin` and `end`, and what they leave out there becomes undefined.
    virtual void UpdateBufferRanges(GfxBuffer* buffer, const GfxBufferRange* ranges, int32_t count, size_t begin,
                                    size_t end);
    /// Gives the place to write to, or null. With a size of 0, it is the whole buffer from the offset on.
    virtual void* BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size) = 0;
    virtual void EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten) = 0;
    virtual void DeleteBuffer(GfxBuffer* buffer) = 0;
    /// Only devices with GraphicsCaps::m_HasBatchedDraws draw these. Others draw nothing.
    virtual void DrawBuffers(const BatchedDraws& draws);
    /// The declaration is made on first use, and kept as long as the device lives.
    virtual VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) { return nullptr; }
    virtual GfxBuffer* GetDefaultVertexBuffer(uint32_t index) { return m_DefaultVertexBuffers[index]; }
    /// Without strides, those of the buffers hold. The index format is the size of an index; 0 is the buffer's own.
    virtual void DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                     const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                                     uint32_t rangeCount, VertexDeclaration* declaration)
    {
    }
    virtual void DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                         const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                                         uint32_t rangeCount, VertexDeclaration* declaration)
    {
    }
    virtual void DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                     const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                                     GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset)
    {
    }
    virtual void DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                         const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                                         GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset)
    {
    }
    /// Gives room in the device's own buffer of this kind, kGfxBufferVertex or kGfxBufferIndex. A
    /// GeometryBufferReference without a buffer names it, until the next allocation.
    virtual uint64_t AllocateTransientGeometry(uint32_t kind, uint64_t count, uint32_t stride);
    /// `defaultStream` is the number of a default vertex buffer to add, or -1. The ranges begin where the geometry
    /// does.
    virtual void DrawVertexStreams(const GeometryBufferReference& indices, uint32_t indexFormat,
                                   const GeometryBufferReference& vertices, uint32_t vertexStride,
                                   const DrawBuffersRange* ranges, size_t rangeCount, VertexDeclaration* declaration,
                                   int32_t defaultStream);

    // Render jobs and geometry jobs: see GeometryJobTasks.h

    virtual void ScheduleGeometryJobs(JobFunction function, const GeometryJobEntry* entries, uint32_t count);
    virtual void ScheduleGeometryJobsWithFence(const GeometryJobDesc& jobs, const GeometryBufferReference& vertices,
                                               const GeometryBufferReference& indices);
    virtual void PutGeometryJobFence(GeometryJobFence& fence);
    virtual void WaitForRenderJobs();
    virtual void SyncRenderJobs() { WaitForRenderJobs(); }
    virtual void PutAllGeometryJobFences();

    // Statistics, shared data, skinning, frame capture

    virtual void AddSetPassCallStat();
    virtual void AddShadowCasterStat(uint32_t count);
    // Each drops a reference, after every command that was given before.
    virtual void ReleaseSharedMeshData(SharedMeshData* data);
    virtual void ReleaseSharedByteArray(SharedByteArray* data);
    virtual void ReleaseSharedObject(SharedObject* object);
    virtual void SkinOnGPU(const SkinningDispatch& dispatch);
    virtual void ApplyBlendShapes(const BlendShapeDispatch& dispatch);
    virtual void UpdateSkinBoneBuffer(GfxBuffer* buffer, SharedBoneData* bones);
    virtual uint8_t GetSkinPoseBufferMode(const GfxBuffer* buffer, const SharedBoneData* bones) { return 0; }
    /// Destination 2 is a file, all others the tools that watch the process.
    virtual void BeginFrameCapture(uint32_t destination, const char* outputPath) = 0;
    virtual void EndFrameCapture() = 0;
    virtual void CaptureNextFrame(uint32_t destination, const char* outputPath) = 0;

    // GPU timestamps: see GpuTimestamps.h

    virtual bool CreateTimestampQueries() { return false; }
    virtual void DestroyTimestampQueries() {}
    virtual bool RecordTimestamp(uint32_t index, uint32_t kind) { return false; }
    virtual void ResolveTimestamps(uint32_t first, uint32_t count) {}
    virtual bool ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count) { return false; }
    virtual void BeginTimestampFrame(uint32_t frame) {}
    virtual void EndTimestampFrame(uint32_t frame) {}
    virtual bool GetTimestampFrequency(uint32_t frame, uint64_t& hz) { return false; }
    virtual void ProcessTimestampFrame();

    // Render surfaces

    /// For surfaces without mip levels.
    virtual RenderSurfaceHandle CreateRenderColorSurfaceSimple(const RenderSurfaceDesc& desc);
    /// `source` may give the new surface its memory.
    virtual RenderSurfaceHandle CreateRenderColorSurface(const RenderSurfaceDesc& desc, RenderSurfaceBase* source);
    virtual RenderSurfaceHandle CreateRenderDepthSurface(const RenderSurfaceDesc& desc, RenderSurfaceBase* source);
    virtual RenderSurfaceHandle CreateRenderColorSurfaceFromDesc(const RenderSurfaceDesc& desc);
    virtual RenderSurfaceHandle CreateRenderDepthSurfaceFromDesc(const RenderSurfaceDesc& desc);
    virtual bool CreateRenderSurfaceViewFromHandle(TextureID texture, RenderSurfaceHandle& surface, uint32_t view);
    /// Clears the handle, which may be null.
    virtual void DestroyRenderSurface(RenderSurfaceHandle& surface);
    virtual void ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) = 0;
    virtual void ResolveDepthSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) {}
    /// Tells the device that the contents are not needed any more.
    virtual void DiscardContents(RenderSurfaceHandle& surface) = 0;
    virtual RenderSurfaceHandle GetActiveRenderColorSurface(uint32_t index) = 0;
    virtual RenderSurfaceHandle GetActiveRenderDepthSurface() = 0;
    virtual int32_t GetActiveRenderTargetCount() = 0;
    /// There must be room for kMaxSupportedRenderTargets colours. Returns how many there are.
    virtual int32_t GetActiveRenderSurfaces(RenderSurfaceHandle* colors, RenderSurfaceHandle* depth);
    virtual uint32_t GetCurrentTargetWidth();
    virtual uint32_t GetCurrentTargetHeight();
    virtual bool IsRenderingToBackBuffer();
    virtual RenderSurfaceHandle GetBackBufferColorSurface() { return m_BackBufferColor; }
    virtual RenderSurfaceHandle GetBackBufferDepthSurface() { return m_BackBufferDepth; }
    /// Makes these surfaces the back buffer's.
    virtual void SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth);
    /// The record lives as long as the device.
    virtual void SetDynamicResolutionScale(const DynamicResolutionScale* scale) {}
    virtual size_t RenderSurfaceStructSize(bool isColor) = 0;
    virtual RenderSurfaceBase* AllocRenderSurface(bool isColor);
    virtual void DeallocRenderSurface(RenderSurfaceBase* surface);
    virtual bool CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) = 0;
    virtual bool CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) = 0;
    virtual bool CreateColorRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                      GraphicsFormat format)
    {
        return CreateColorRenderSurfacePlatform(surface, format);
    }
    virtual bool CreateDepthRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                      GraphicsFormat format)
    {
        return CreateDepthRenderSurfacePlatform(surface, format);
    }
    virtual void SetColorSurfaceFlag(RenderSurfaceBase* surface, bool flag) {}
    virtual void SetDepthSurfaceFlag(RenderSurfaceBase* surface, bool flag) {}
    virtual void SetColorSurfaceParams(RenderSurfaceBase* surface, uint32_t, uint32_t, bool, float) {}
    virtual void SetDepthSurfaceParams(RenderSurfaceBase* surface, uint8_t selector, uint32_t, uint32_t, bool, float) {}
    virtual void ScaleRenderSurface(RenderSurfaceBase* surface, float scaleX, float scaleY) {}
    /// Changes a wanted scale to one that the device can have.
    virtual void AdjustDynamicResolutionScale(float* outX, float* outY, float x, float y);
    virtual void DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) = 0;
    virtual bool CreateRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface, uint32_t view) { return false; }
    virtual void ReleaseRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface) {}
    virtual void CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source);
    virtual void RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID texture) {}
    virtual void SetRenderSurfaceFlags(RenderSurfaceBase* surface, uint32_t flags) {}

    // Textures. The sizes are in bytes; without data the texture keeps its contents.

    virtual TextureID CreateTextureID();
    virtual void EnsureRenderSurfaceTextureID(RenderSurfaceBase* surface) {}
    virtual void FreeTextureID(TextureID texture);
    /// Takes over a texture that others made.
    virtual void RegisterNativeTexture(TextureID texture, void* native, uint32_t flags);
    virtual void UpdateNativeTexture(TextureID texture, void* native, TextureDimension dimension, GraphicsFormat format,
                                     uint32_t mipCount, uint32_t width, uint32_t height, uint32_t depth, uint32_t faces,
                                     uint32_t flags)
    {
        RegisterNativeTexture(texture, native, flags);
    }
    virtual void ReleaseTextureResource(TextureID texture);
    /// Moves a texture to another number. The old one is free then.
    virtual void CopyTextureResource(uint64_t, TextureID newID, TextureID oldID);
    /// Whether a job may make textures of this kind, with UploadTextureWithDesc. RegisterNativeTexture then gives them
    /// their numbers.
    virtual bool CanCreateTextureEarly(TextureDimension dimension, GraphicsFormat format) { return false; }
    virtual uint64_t UploadTextureWithDescImpl(TextureID texture, const TextureUploadDesc& desc, uint32_t) { return 0; }
    virtual uint64_t UploadTextureWithDesc(TextureID texture, const TextureUploadDesc& desc, uint32_t value)
    {
        return UploadTextureWithDescImpl(texture, desc, value);
    }
    virtual uint64_t GetNativeTextureData(uint64_t, uint64_t, uint64_t* out)
    {
        *out = 0;
        return 0;
    }
    /// These are eight places for operations to come.
    virtual uint64_t ReservedTextureOp(uint32_t place) { return 0; }
    virtual void UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size,
                                 int width, int height, GraphicsFormat format, int mipCount, uint32_t flags) = 0;
    virtual void UploadTextureSubData2D(TextureID texture, const void* data, size_t size, int mip, int x, int y,
                                        int width, int height, GraphicsFormat format, uint32_t flags)
    {
        UploadTextureSubData2DImpl(texture, data, size, mip, x, y, width, height, format, flags);
    }
    /// The faces follow each other as +X, -X, +Y, -Y, +Z, -Z.
    virtual void UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                                   GraphicsFormat format, int mipCount, uint32_t flags) = 0;
    virtual void UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                                 GraphicsFormat format, int mipCount, uint32_t flags) = 0;
    virtual void DeleteTexture(TextureID texture) = 0;
    virtual TextureUploadSizes GetTextureUploadSizes(TextureDimension dimension, int width, int height,
                                                     GraphicsFormat format, int mipCount, int firstMip);
    virtual void UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height,
                                      int slices, GraphicsFormat format, int mipCount, uint32_t flags)
    {
    }
    virtual void UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                        GraphicsFormat format, int mipCount, uint32_t flags)
    {
    }
    // Images in memory that many small parts of textures are uploaded from, where m_HasUploadSurface says so
    /// Returns its number, or 0.
    virtual uint32_t CreateUploadSurface(int width, int height, GraphicsFormat format) { return 0; }
    virtual void DestroyUploadSurface(uint32_t surface) {}
    virtual UploadSurfaceMapping MapUploadSurface(uint32_t surface) { return {}; }
    virtual void UploadFromSurface(uint32_t surface, const UploadSurfaceRegion* regions, int32_t count) {}
    /// Each number is one more than the last, across all devices.
    virtual int32_t NextGfxCounter();
    virtual void GenerateMips(RenderSurfaceBase* surface) {}
    virtual void CopyTexture(TextureID source, TextureID destination) {}
    virtual void CopyTextureSlice(const TextureSlice& source, const TextureSlice& destination) {}
    virtual void CopyTextureRegion(const TexturePart& source, const TexturePlace& destination) {}
    /// Makes a texture whose memory comes tile by tile, and tells the size of its tiles. 1 x 1 when there is no such
    /// thing.
    virtual void GetSparseTextureTileSize(TextureID texture, int width, int height, GraphicsFormat format, int mipCount,
                                          uint32_t& outWidth, uint32_t& outHeight);
    /// Null gives the tile's memory back.
    virtual void UploadSparseTextureTile(TextureID texture, int tileX, int tileY, int mip, const void* data,
                                         int32_t size, int rowPitch)
    {
    }

    // Frames, presentation, CPU fences, threads

    /// Whether a frame is shown right after it is drawn, and not before the next one begins.
    virtual bool SkipsPresentBeforeUpdate() = 0;
    virtual void PollCompletedFrames() {}
    virtual void BeginFrame() = 0;
    virtual void EndFrame() = 0;
    virtual void InvokeWithDevice(void* userData, DeviceCallback callback) { callback(this, 1, userData); }
    virtual void PresentFrame() = 0;
    virtual void PresentFrameWithParam(int32_t parameter) { PresentFrame(); }
    /// The time is in seconds, by the clock of GetTimeSinceStartup.
    virtual double GetLastPresentationTime();
    virtual uint64_t GetPresentWaitWord() { return 0; }
    virtual void XRDisplayFrameHook() {}
    virtual bool IsReadyToRender() { return true; }
    virtual bool HandleDeviceReset() { return true; }
    virtual void Flush() {}
    /// Waits until the device has done everything.
    virtual void FinishRendering() = 0;
    /// Marks a place in the commands. Returns 0 when the device carries them out at once.
    virtual uint32_t InsertCPUFence() { return 0; }
    virtual bool HasCPUFencePassed(uint32_t fence) { return true; }
    virtual void WaitOnCPUFence(uint32_t fence) {}
    virtual void FrameAsyncHook() {}
    virtual void SetSwapInterval(uint32_t interval) = 0;
    /// Between these two calls, the calling thread uses the real device itself.
    virtual void AcquireThreadOwnership() {}
    virtual void ReleaseThreadOwnership() {}

    // Immediate mode: see GfxDeviceImmediate.h

    virtual void ImmediateVertex(float x, float y, float z);
    virtual void ImmediateNormal(float x, float y, float z);
    virtual void ImmediateColor(float r, float g, float b, float a);
    virtual void ImmediateTexCoordAll(float x, float y, float z);
    virtual void ImmediateTexCoord(uint32_t unit, float x, float y, float z);
    /// Texture coordinates and colours may be null.
    virtual void ImmediateVertices(const Vector3f* positions, const Vector3f* texCoords, const ColorRGBAf* colors,
                                   int32_t count);
    /// `channels` are the ShaderChannel bits that the shader reads.
    virtual void ImmediateBegin(GfxPrimitiveType mode, uint32_t channels);
    virtual void ImmediateEnd();

    // Reading back, and preparing draws

    virtual bool ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination) = 0;
    virtual bool ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                            int destinationY) = 0;
    virtual void GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y, int width,
                                       int height) = 0;
    virtual void BeforeDrawCall() = 0;
    virtual uint64_t GetStereoStateWord() { return 0; }
    virtual void SetGraphicsContext(uint64_t context) {}

    // Statistics: see GfxDeviceStats.h

    virtual void ResetFrameStats();
    virtual void BeginFrameStats();
    virtual void EndFrameStats();
    virtual void SynchronizeStats();
    /// The bias is added to every raster state's.
    virtual void SetGlobalDepthBias(float bias, float slopeBias);
    virtual void GetGlobalDepthBias(float& bias, float& slopeBias);
    virtual void BeginProfileEvent(ProfilerMarker* marker, uint32_t) {}
    virtual void EndProfileEvent(ProfilerMarker* marker) {}

    // Names, native access, plug-ins

    virtual void SetDeviceIdleMarker(ProfilerMarker* marker) {}
    /// Places for operations to come.
    virtual uint64_t ReservedDeviceOp(uint32_t place) { return 0; }
    // These give names to things, for the tools that show them.
    virtual void SetTextureName(TextureID texture, const char* name) {}
    virtual void SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) {}
    virtual void SetBufferName(GfxBuffer* buffer, const char* name) {}
    virtual void SetGpuProgramName(GpuProgram* program, const char* name) {}
    virtual void* GetNativeGfxDevice() { return nullptr; }
    virtual void* GetNativeTexturePointer(TextureID texture) { return nullptr; }
    virtual void* GetNativeBufferPointer(GfxBuffer* buffer) { return nullptr; }
    virtual uint64_t InsertCustomMarkerImpl(PluginDataCallback callback, uint32_t eventID, void* data, uint64_t size);
    /// Bit 2 of the flags says that the plug-in changes what is set.
    virtual uint64_t InsertCustomMarkerCallback(PluginDataCallback callback, uint32_t eventID, uint32_t flags,
                                                void* data, uint64_t size);
    virtual uint64_t InsertCustomMarkerCallbackAndData(PluginDataCallback callback, PluginMarkerData& record);
    virtual void IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record);
    virtual int32_t IssuePluginEvent(int32_t eventID);
    virtual void ExecutePluginCallback(PluginCallback callback, int32_t eventID);

    // Buffers by number, and read-backs that don't wait

    virtual void UpdateBufferData(GfxBufferID buffer, const void* source, size_t size, uint32_t offset) {}
    virtual void ReadBufferData(GfxBufferID buffer, void* destination, size_t size, uint32_t offset) {}
    virtual void SetBufferCounterValue(GfxBufferID buffer, uint32_t value) {}
    virtual void CopyBufferCounter(GfxBufferID source, GfxBufferID destination, uint32_t destinationOffset) {}
    /// Waits for the job that writes the data, then frees the data under kMemTempJobAlloc.
    virtual void UpdateBufferWithFence(JobFence& fence, void* data, GfxBufferID buffer, size_t size, uint32_t offset);
    virtual void CopyBuffer(GfxBufferID source, GfxBufferID destination) = 0;
    virtual AsyncReadbackData* CreateAsyncReadbackData();
    virtual void DestroyAsyncReadbackData(AsyncReadbackData* data);
    virtual void RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request);
    virtual void UpdateAsyncReadback(AsyncReadbackData* data, bool wait) {}

    // Random-write targets and compute

    virtual void SetRandomWriteTargetTexture(int32_t index, TextureID texture) {}
    virtual void SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer) {}
    virtual void ClearRandomWriteTargets() {}
    virtual bool HasRandomWriteTargetsBound() { return false; }
    virtual ComputeProgramHandle CreateComputeProgram(const void* code, size_t size, const char* name)
    {
        return nullptr;
    }
    virtual void DestroyComputeProgram(ComputeProgramHandle& program) {}
    /// Asks the linked program where its resources are, and writes that into the kernel, the layouts of its constant
    /// buffers and its loose values. With `isResolved`, the kernel knows its resources already, and only lacks their
    /// places.
    virtual bool ResolveComputeProgramResources(ComputeProgramHandle program, ComputeShaderKernel* kernel,
                                                dynamic_array<ComputeShaderCB>* constantBuffers,
                                                dynamic_array<ComputeUniform>* uniforms, bool isResolved)
    {
        return false;
    }
    virtual void CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out) {}
    virtual void DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers) {}
    virtual void SetComputeUniform(ComputeProgramHandle program, const ComputeUniform& uniform, size_t size,
                                   const void* data)
    {
    }
    /// The data hold all buffers; those in the mask have changed. A binding with the top bit says that the entry is no
    /// constant buffer of the program's, but the number of the buffer that takes its place. -1 says that there is none.
    virtual void UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                              size_t dataSize, const void* data, const uint32_t* sizes,
                                              const uint32_t* offsets, const int32_t* bindings)
    {
    }
    virtual void UpdateComputeResources(const ComputeResourceBindings& bindings) {}
    virtual void PrepareComputeProgram(ComputeProgramHandle program) {}
    virtual void DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) {}
    virtual void DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments, uint32_t offset) {}

    // Draws without buffers: the shader makes the vertices of their numbers

    virtual void SetExecutionQueue(uint32_t queue) {}
    virtual void DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount) {}
    virtual void DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset) {}
    virtual void DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBuffer, uint32_t indexCount,
                                       uint32_t instanceCount, uint32_t firstIndex)
    {
    }
    virtual void DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer,
                                               GfxBufferID arguments, uint32_t offset)
    {
    }
    virtual void SetDrawFlag(uint32_t) {}
    virtual void ResetDrawState(uint32_t) {}

    // Stereo modes

    virtual void SetSinglePassStereo(SinglePassStereo mode);
    virtual void SetLateLatchData(int32_t count, std::span<const LateLatchRecord> records,
                                  std::span<const uint32_t> indices, const uint32_t (&settings)[3])
    {
    }
    virtual void MarkLateLatchMatrixShaderPropertyID(uint32_t matrix, uint32_t property) {}
    virtual void UnmarkLateLatchMatrix(uint32_t matrix) {}
    virtual void SetLateLatchProjectionMatrices(const Matrix4x4f (&matrices)[2]) {}
    virtual void SetPerRendererParams(uint32_t a, uint32_t b, uint32_t c);
    virtual void SetInstanceMultiplier(uint32_t multiplier);
    virtual void SetFoveatedRenderingMode(uint32_t mode) {}
    virtual uint32_t GetFoveatedRenderingMode() { return m_FoveatedRenderingMode; }
    virtual void ConfigureFoveatedRendering(const FoveatedRenderingConfiguration* configuration) {}
    virtual uint32_t ReservedDeviceQuery() { return 1; }
    virtual uint64_t GetFrameWord() { return 0; }
    /// Opens a window on the display, so that SetActiveDisplay finds it. Only for the real device.
    virtual bool ActivateDisplay(uint32_t display) { return false; }

    // Uploads, built-in parameters, jobs, callbacks

    // See AsyncUploadManager.h
    virtual void QueueAsyncUpload(uint32_t milliseconds, const AsyncUploadSettings& settings);
    virtual void CompleteAsyncUpload(const AsyncUploadHandle& handle, const AsyncUploadSettings& settings);
    virtual void SaveBuiltinParams(BuiltinShaderParams* out) { *out = m_BuiltinParams; }
    virtual void RestoreBuiltinParams(const BuiltinShaderParams* params) { m_BuiltinParams = *params; }
    virtual void CopyBuiltinParamsFrom(GfxDevice& other);
    virtual void SetRealGfxDeviceThreadId(CurrentThread::ThreadID thread) {}
    using DeviceJobFunction = void (*)(SharedObject* job, SharedObject* sharedData);
    /// Runs each job with this as the thread's device, after the fence.
    virtual void ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                                   SharedObject* sharedData, JobFence* fence);
    virtual bool IsThreadedClient() { return false; }
    virtual GfxDevice* GetPreparedThreadedDeviceClient();
    virtual GraphicsJobsSyncPoint GetDefaultGraphicsJobsSyncPoint() { return kGraphicsJobsSyncAfterScriptUpdate; }
    virtual bool DeviceCompletesGeometryJobFences() { return false; }
    virtual void HandOverGeometryJobFence(const JobFence& fence, uint32_t) {}
    /// Sets the value with which scripts debug a device.
    virtual void SetOpaqueDeviceValue(uint64_t value) { m_OpaqueDeviceValue = value; }
    virtual RenderSurfaceBase* CreateSurfaceHandle() { return nullptr; }
    virtual void SetSurfaceHandle(RenderSurfaceBase** handle, RenderSurfaceBase* real, uint32_t) { *handle = real; }
    virtual void DestroySurfaceHandle(RenderSurfaceBase** handle) { *handle = nullptr; }
    virtual void CreateGPUFence(GraphicsFence* fence, uint32_t type, uint32_t stage) {}
    virtual void WaitOnGPUFence(GraphicsFence* fence, uint32_t stage) {}
    virtual void InvokeFrameCallbacks();
    virtual void InvokeRenderJobsDoneCallbacks();

protected:
    enum TransformChange : uint32_t
    {
        kViewChanged = 1,
        kProjectionChanged = 2
    };

    // These are behind the calls that check their arguments

    virtual void SetRenderTargetsImpl(const RenderTargetSetup& setup) = 0;
    virtual void UploadTextureSubData2DImpl(TextureID texture, const void* data, size_t size, int mip, int x, int y,
                                            int width, int height, GraphicsFormat format, uint32_t flags) = 0;

public:
    virtual bool HasGPUFencePassed(uint32_t frame) { return true; }
    virtual void ReservedRenderPassOp() {}

protected:
    // The base class draws a pass with plain changes of the targets.
    virtual void BeginRenderPassImpl(const RenderPassSetup& setup);
    virtual void NextSubPassImpl();
    virtual void EndRenderPassImpl();
    virtual bool SetActiveDisplayImpl(uint32_t display) { return false; }
    /// Makes a program of one of the device's own types.
    virtual GpuProgram* CreateGpuProgramImpl(uint32_t programType, const dynamic_array<uint8_t>& code,
                                             GpuProgramCreationRecord& output)
    {
        return nullptr;
    }

    void RegisterBufferStats(const GfxBuffer& buffer);
    void UnregisterBufferStats(const GfxBuffer& buffer);
    RenderSurfaceHandle CreateRenderSurface(const RenderSurfaceDesc& desc, bool isColor, RenderSurfaceBase* source);
    bool IsValidRenderPass(const RenderPassSetup& setup);
    void SyncPendingRenderJobs();
    void DeleteOwnBuffer(GfxBuffer*& buffer);
    void MirrorToEyes(uint32_t kind, const Matrix4x4f& matrix);
    template <class Index>
    GfxBuffer* CreateQuadIndexBuffer(uint32_t quadCount, const char* name);
    void BeginEmulatedSubPass(uint32_t index);

    const MemLabelId m_MemLabel;
    GfxDeviceType m_Renderer = kGfxDeviceNone;
    bool m_IsClientDevice = false;
    bool m_InsideFrame = false;
    bool m_UsesPreparedShaderParams = false; ///< SetShadersThreadable takes the parameters' values ready-made
    int32_t m_StencilRef = 0;
    uint32_t m_TransformChangedFlags = 0; ///< TransformChange bits, since the shaders were set
    int32_t m_MaxPendingFrames = 2;
    PresentWaitPoint m_PresentWaitPoint = kPresentWaitBeginFrame;
    GraphicsJobsSyncPoint m_GraphicsJobsSyncPoint = kGraphicsJobsSyncAfterScriptUpdate;

    // Transforms. The view, its inverse, the device's projection and their product are built-in shader parameters.
    BuiltinShaderParams m_BuiltinParams;
    Matrix4x4f m_WorldMatrix = Matrix4x4f::identity;
    Matrix4x4f m_ProjectionMatrix = Matrix4x4f::identity;
    Matrix4x4f m_WorldViewMatrix = Matrix4x4f::identity;
    bool m_WorldViewDirty = true;
    bool m_InvertProjectionMatrix = false;
    bool m_HasPerRendererParams = false;
    uint32_t m_PerRendererParams[3] = {};

    StereoGlobalsState m_StereoState;
    SinglePassStereo m_SinglePassStereo = kSinglePassStereoNone;
    uint32_t m_StereoActiveEye = kStereoActiveEyeBoth;
    uint32_t m_FoveatedRenderingMode = 0;
    uint32_t m_InstanceMultiplier = 0;

    bool m_UserBackfaceMode = false;
    CullMode m_ForceCullMode = kCullUnknown;
    float m_GlobalDepthBias = 0.0F;
    float m_GlobalSlopeDepthBias = 0.0F;

    // Targets
    uint32_t m_ActiveDisplay = 0;
    int32_t m_ActiveMipLevel = -1;
    int32_t m_ActiveCubeFace = 0;
    int32_t m_ActiveDepthSlice = 0;
    uint32_t m_ActiveTargetWidth = 0;
    RenderSurfaceBase* m_BackBufferColor = nullptr;
    RenderSurfaceBase* m_BackBufferDepth = nullptr;
    int32_t m_CurrentSubPass = -1;
    RenderPassSetup m_CurrentRenderPass;
    TextureID m_ReadOnlyDepthTextureID = kNoTextureID; ///< for shaders that read the depth while it is drawn with

    GfxBuffer* m_DefaultVertexBuffers[2] = {};
    GfxBuffer* m_QuadIndexBuffers[2] = {}; ///< with 16 and with 32 bits
    VertexDeclarationCache m_VertexDeclarationCaches[kVertexDeclarationKindCount];
    GfxDeviceImmediate* m_Immediate;
    DynamicVBO* m_DynamicVBO = nullptr;
    FrameTimingManager* m_FrameTiming = nullptr;
    std::atomic<uint32_t> m_LastCompletedCPUFence{0};
    std::atomic<uint32_t> m_BufferCount{0}; ///< the main thread looks on while the render thread counts
    std::atomic<uint64_t> m_BufferMemory{0};

    dynamic_array<JobFence> m_PendingRenderJobs{kMemTempJobAlloc};
    dynamic_array<DeviceCallback> m_FrameCallbacks;
    dynamic_array<DeviceCallback> m_RenderJobsDoneCallbacks;
    dynamic_array<TextureID> m_OwnedTextureIDs; ///< freed with the device

    uint32_t m_DeviceStateWord = 0;
    uint64_t m_OpaqueDeviceValue = 0;
};
