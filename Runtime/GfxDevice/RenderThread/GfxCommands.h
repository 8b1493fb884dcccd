#pragma once

#include "Runtime/GfxDevice/RenderThread/GfxCommand.h"
#include "Runtime/Graphics/GraphicsFence.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"

#include <iterator>

// What each command says, save for those that only call an operation (see GfxCommand.h).

class GfxDeviceClient;

// --- State ---

template <>
struct GfxCommand<kGfxCmd_ClearImpl>
{
    uint32_t flags;
    uint32_t count;
    const ColorRGBAf* colors;
    uint32_t mask;
    float depth;
    uint32_t stencil;

    void VisitData(auto& data) { data(colors, count); }
    void Execute(GfxDevice& device) const { device.ClearImpl(flags, count, colors, mask, depth, stencil); }
};

/// Makes the record's real state, unless somebody needed it before.
template <class State>
struct CreateStateCommand
{
    const State* record;

    void Execute(GfxDevice& device) const { ForRealDevice(device, record); }
};
template <>
struct GfxCommand<kGfxCmd_CreateBlendState> : CreateStateCommand<DeviceBlendState>
{
};
template <>
struct GfxCommand<kGfxCmd_CreateDepthState> : CreateStateCommand<DeviceDepthState>
{
};
template <>
struct GfxCommand<kGfxCmd_CreateStencilState> : CreateStateCommand<DeviceStencilState>
{
};
template <>
struct GfxCommand<kGfxCmd_CreateRasterState> : CreateStateCommand<DeviceRasterState>
{
};

template <>
struct GfxCommand<kGfxCmd_SetLateLatchData>
{
    int32_t count;
    size_t recordCount;
    const LateLatchRecord* records;
    size_t indexCount;
    const uint32_t* indices;
    uint32_t settings[3];

    void VisitData(auto& data)
    {
        data(records, recordCount);
        data(indices, indexCount);
    }
    void Execute(GfxDevice& device) const
    {
        if (count > 0)
            device.SetLateLatchData(count, {records, recordCount}, {indices, indexCount}, settings);
    }
};

// --- Shaders, and what they read ---

template <>
struct GfxCommand<kGfxCmd_SetTextures>
{
    ShaderType shaderType;
    int32_t count;
    const GfxTextureParam* textures;

    void VisitData(auto& data) { data(textures, std::max(count, 0)); }
    void Execute(GfxDevice& device) const { device.SetTextures(shaderType, count, textures); }
};

template <>
struct GfxCommand<kGfxCmd_SetTexturesByID>
{
    ShaderType shaderType;
    uint32_t count;
    const uint64_t* entries;

    void VisitData(auto& data) { data(entries, count); }
    void Execute(GfxDevice& device) const { device.SetTexturesByID(shaderType, count, entries); }
};

template <>
struct GfxCommand<kGfxCmd_SetShaderPropertiesCopied>
{
    size_t size;
    const void* flattened;

    void VisitData(auto& data) { data(flattened, size); }
    void Execute(GfxDevice& device) const
    {
        ShaderPropertySheet properties(kMemTempAlloc);
        properties.AttachFlattened(flattened);
        device.SetShaderPropertiesCopied(properties);
    }
};

/// Holds a reference.
template <>
struct GfxCommand<kGfxCmd_SetShaderPropertiesShared>
{
    const ShaderPropertySheet* properties;

    void Execute(GfxDevice& device) const
    {
        device.SetShaderPropertiesShared(*properties);
        properties->Release();
    }
};

template <>
struct GfxCommand<kGfxCmd_SetShadersMainThread>
{
    GpuProgram* programs[kShaderTypeCount];
    const GpuProgramParameters* params[kShaderTypeCount];
    uint32_t sizes[kShaderTypeCount];
    const uint8_t* images[kShaderTypeCount]; ///< the parameters' values

    void VisitData(auto& data)
    {
        for (uint32_t type = 0; type < kShaderTypeCount; ++type)
            data(images[type], sizes[type]);
    }
    void Execute(GfxThreadableDevice& device) const
    {
        device.SetShadersThreadable(programs, params, images);
        device.ResetTransformChangedFlags();
    }
};

template <>
struct GfxCommand<kGfxCmd_UpdateConstantBuffer>
{
    ConstantBuffer* buffer;
    const void* source;
    size_t size;

    void VisitData(auto& data) { data(source, size); }
    void Execute(GfxDevice& device) const { device.UpdateConstantBuffer(buffer, source, size); }
};

template <>
struct GfxCommand<kGfxCmd_SetConstantBuffers>
{
    size_t count;
    ConstantBuffer* const* buffers;
    const uint64_t* offsets;
    uint32_t value;

    void VisitData(auto& data)
    {
        data(buffers, count);
        data(offsets, count);
    }
    void Execute(GfxDevice& device) const { device.SetConstantBuffers(count, buffers, offsets, value); }
};

template <>
struct GfxCommand<kGfxCmd_SetConstantBufferRanges>
{
    size_t count;
    const uint64_t* ranges;

    void VisitData(auto& data) { data(ranges, count); }
    void Execute(GfxDevice& device) const { device.SetConstantBufferRanges(count, ranges); }
};

/// Takes over the blocks, and the wait for the jobs that write them.
template <>
struct GfxCommand<kGfxCmd_SubmitBufferUploads>
{
    JobFence fence;
    size_t count;
    void* const* blocks;
    ConstantBuffer* const* buffers;
    const size_t* sizes;

    void VisitData(auto& data)
    {
        data(blocks, count);
        data(buffers, count);
        data(sizes, count);
    }
    void Execute(GfxDevice& device) const
    {
        JobFence own = fence;
        device.GfxDevice::SubmitBufferUploads(own, blocks, buffers, sizes, count); // the client allocated the blocks
    }
};

/// Data that the render thread reads later, where it lies, is not copied.
void VisitUpload(auto& data, const void*& source, size_t size, uint32_t flags)
{
    if (!(flags & kUploadTakeOverData))
        data(source, size);
}

// --- Buffers ---

/// All of a buffer's contents. With kUploadTakeOverData the caller keeps them until they are no longer needed.
template <void (GfxDevice::*Operation)(GfxBuffer*, const void*, uint32_t)>
struct UpdateBufferCommand
{
    GfxBuffer* buffer;
    const void* source;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, buffer->GetDesc().size, flags); }
    void Execute(GfxDevice& device) const { (device.*Operation)(buffer, source, flags); }
};
template <>
struct GfxCommand<kGfxCmd_UpdateBuffer> : UpdateBufferCommand<&GfxDevice::UpdateBuffer>
{
};
template <>
struct GfxCommand<kGfxCmd_UpdateBufferImmediate> : UpdateBufferCommand<&GfxDevice::UpdateBufferImmediate>
{
};

/// Ends a write that the client has begun, and takes over the block in which the data waits.
template <>
struct GfxCommand<kGfxCmd_EndBufferWrite>
{
    GfxBuffer* buffer;
    size_t offset;
    size_t size;
    void* block; ///< null: the data is where it belongs already

    void Execute(GfxDevice& device) const;
};

/// Takes over one block with the ranges and, behind them, their data.
template <>
struct GfxCommand<kGfxCmd_UpdateBufferRanges>
{
    GfxBuffer* buffer;
    int32_t count;
    size_t begin;
    size_t end;
    GfxBufferRange* block;

    void Execute(GfxDevice& device) const
    {
        device.UpdateBufferRanges(buffer, block, count, begin, end);
        FreeWithLabel(block, kMemTempJobAlloc);
    }
};

template <>
struct GfxCommand<kGfxCmd_UpdateBufferData>
{
    GfxBufferID buffer;
    const void* source;
    size_t size;
    uint32_t offset;

    void VisitData(auto& data) { data(source, size); }
    void Execute(GfxDevice& device) const { device.UpdateBufferData(buffer, source, size, offset); }
};

template <>
struct GfxCommand<kGfxCmd_ReadBufferData>
{
    static constexpr bool kIsAwaited = true;

    GfxBufferID buffer;
    void* destination;
    size_t size;
    uint32_t offset;

    void Execute(GfxDevice& device) const { device.ReadBufferData(buffer, destination, size, offset); }
};

template <>
struct GfxCommand<kGfxCmd_UpdateBufferWithFence>
{
    JobFence fence;
    void* data;
    GfxBufferID buffer;
    size_t size;
    uint32_t offset;

    void Execute(GfxDevice& device) const
    {
        JobFence own = fence;
        device.UpdateBufferWithFence(own, data, buffer, size, offset);
    }
};

// --- Draws ---

/// Draws from vertex streams, with the strides of the buffers unless others are given.
template <auto Operation, class Buffer>
struct DrawBuffersCommand
{
    Buffer indexBuffer;
    uint8_t indexFormat;
    GfxBuffer* const* streams;
    const uint32_t* strides;
    uint16_t streamCount;
    const DrawBuffersRange* ranges;
    uint32_t rangeCount;
    VertexDeclaration* declaration;

    void VisitData(auto& data)
    {
        data(streams, streamCount);
        data(strides, streamCount);
        data(ranges, rangeCount);
    }
    void Execute(GfxDevice& device) const
    {
        (device.*Operation)(indexBuffer, indexFormat, streams, strides, streamCount, ranges, rangeCount, declaration);
    }
};
template <>
struct GfxCommand<kGfxCmd_DrawBuffersWithArgs> : DrawBuffersCommand<&GfxDevice::DrawBuffersWithArgs, GfxBuffer*>
{
};
template <>
struct GfxCommand<kGfxCmd_DrawBuffersWithArgsByID>
    : DrawBuffersCommand<&GfxDevice::DrawBuffersWithArgsByID, GfxBufferID>
{
};

template <auto Operation, class Buffer>
struct DrawIndirectCommand
{
    Buffer indexBuffer;
    uint8_t indexFormat;
    GfxBuffer* const* streams;
    const uint32_t* strides;
    uint16_t streamCount;
    VertexDeclaration* declaration;
    GfxPrimitiveType topology;
    GfxBufferID drawArguments;
    uint32_t drawArgumentsOffset;

    void VisitData(auto& data)
    {
        data(streams, streamCount);
        data(strides, streamCount);
    }
    void Execute(GfxDevice& device) const
    {
        (device.*Operation)(indexBuffer, indexFormat, streams, strides, streamCount, declaration, topology,
                            drawArguments, drawArgumentsOffset);
    }
};
template <>
struct GfxCommand<kGfxCmd_DrawBuffersIndirect> : DrawIndirectCommand<&GfxDevice::DrawBuffersIndirect, GfxBuffer*>
{
};
template <>
struct GfxCommand<kGfxCmd_DrawBuffersIndirectByID>
    : DrawIndirectCommand<&GfxDevice::DrawBuffersIndirectByID, GfxBufferID>
{
};

template <>
struct GfxCommand<kGfxCmd_DrawVertexStreams>
{
    GeometryBufferReference indices;
    uint32_t indexFormat;
    GeometryBufferReference vertices;
    uint32_t vertexStride;
    const DrawBuffersRange* ranges;
    size_t rangeCount;
    VertexDeclaration* declaration;
    int32_t defaultStream;

    void VisitData(auto& data) { data(ranges, rangeCount); }
    void Execute(GfxDevice& device) const
    {
        device.DrawVertexStreams(indices, indexFormat, vertices, vertexStride, ranges, rangeCount, declaration,
                                 defaultStream);
    }
};

template <>
struct GfxCommand<kGfxCmd_ScheduleGeometryJobs>
{
    JobFunction function;
    const GeometryJobEntry* entries;
    uint32_t count;

    void VisitData(auto& data) { data(entries, count); }
    void Execute(GfxDevice& device) const { device.ScheduleGeometryJobs(function, entries, count); }
};

template <>
struct GfxCommand<kGfxCmd_PutGeometryJobFence>
{
    GeometryJobFence fence;

    void Execute(GfxDevice& device) const
    {
        GeometryJobFence own = fence;
        device.PutGeometryJobFence(own);
    }
};

template <>
struct GfxCommand<kGfxCmd_ImmediateVertices>
{
    const Vector3f* positions;
    const Vector3f* texCoords;
    const ColorRGBAf* colors;
    int32_t count;

    void VisitData(auto& data)
    {
        data(positions, std::max(count, 0));
        data(texCoords, std::max(count, 0));
        data(colors, std::max(count, 0));
    }
    void Execute(GfxDevice& device) const
    {
        if (count > 0)
            device.ImmediateVertices(positions, texCoords, colors, count);
    }
};

/// The geometry of a chunk of the client's dynamic buffer.
template <>
struct GfxCommand<kGfxCmd_DynamicVBOReleaseChunk>
{
    uint32_t vertexStride;
    uint32_t vertexCount;
    uint32_t indexSize;
    uint32_t indexCount;
    GfxPrimitiveType mode;
    const void* vertices;
    const void* indices;

    void VisitData(auto& data)
    {
        data(vertices, size_t(vertexCount) * vertexStride);
        data(indices, size_t(indexCount) * indexSize);
    }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_DynamicVBODrawChunk>
{
    uint32_t vertexFormat;

    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_DynamicVBOReleaseBuffers>
{
    void Execute(GfxDevice& device) const;
};

// --- Render surfaces ---

template <>
struct GfxCommand<kGfxCmd_AllocRenderSurface>
{
    ClientRenderSurface* surface;
    bool isColor;

    void Execute(GfxDevice& device) const { surface->real = device.AllocRenderSurface(isColor); }
};

template <>
struct GfxCommand<kGfxCmd_DeallocRenderSurface>
{
    ClientRenderSurface* surface;

    void Execute(GfxDevice& device) const
    {
        device.DeallocRenderSurface(surface->real);
        FreeWithLabel(surface, kMemGfxThread);
    }
};

/// Gives a real surface what its record said when the command was written.
inline RenderSurfaceBase* DescribeRealSurface(GfxDevice& device, ClientRenderSurface* surface,
                                              const RenderSurfaceBase& description)
{
    RenderSurfaceBase& real = *surface->real;
    const MemLabelId label = real.label;
    real = description;
    real.label = label;
    real.isClientRecord = false;
    real.resolveSurface = ForRealDevice(device, description.resolveSurface);
    return &real;
}

template <bool (GfxDevice::*Operation)(RenderSurfaceBase*, RenderSurfaceBase*, GraphicsFormat)>
struct CreateSurfaceCommand
{
    ClientRenderSurface* surface;
    RenderSurfaceBase* source;
    RenderSurfaceBase description;
    GraphicsFormat format;

    void Execute(GfxDevice& device) const
    {
        RenderSurfaceBase* real = DescribeRealSurface(device, surface, description);
        if ((device.*Operation)(real, ForRealDevice(device, source), format))
            return;
        real->flags |= kSurfaceCreateFailed;
        std::atomic_ref(surface->flags).fetch_or(kSurfaceCreateFailed); // the client may look at the others
    }
};
template <>
struct GfxCommand<kGfxCmd_CreateColorRenderSurfacePlatformFrom>
    : CreateSurfaceCommand<&GfxDevice::CreateColorRenderSurfacePlatformFrom>
{
};
template <>
struct GfxCommand<kGfxCmd_CreateDepthRenderSurfacePlatformFrom>
    : CreateSurfaceCommand<&GfxDevice::CreateDepthRenderSurfacePlatformFrom>
{
};

template <>
struct GfxCommand<kGfxCmd_RegisterRenderSurfaceTexture>
{
    ClientRenderSurface* surface;
    RenderSurfaceBase description;
    TextureID texture;

    void Execute(GfxDevice& device) const
    {
        device.RegisterRenderSurfaceTexture(DescribeRealSurface(device, surface, description), texture);
    }
};

template <>
struct GfxCommand<kGfxCmd_DiscardContents>
{
    RenderSurfaceBase* surface;

    void Execute(GfxDevice& device) const
    {
        RenderSurfaceHandle real = ForRealDevice(device, surface);
        device.DiscardContents(real);
    }
};

template <>
struct GfxCommand<kGfxCmd_SetRenderTargets>
{
    explicit GfxCommand(const RenderTargetSetup& inSetup) : setup(inSetup)
    {
        for (uint32_t i = 0; i < setup.colorCount; ++i)
            colorResolves[i] = setup.color[i] ? setup.color[i]->resolveSurface : nullptr;
        depthResolve = setup.depth ? setup.depth->resolveSurface : nullptr;
    }
    void Execute(GfxDevice& device) const;

    RenderTargetSetup setup;
    RenderSurfaceBase* colorResolves[kMaxSupportedRenderTargets] = {};
    RenderSurfaceBase* depthResolve;
};

template <>
struct GfxCommand<kGfxCmd_BeginRenderPass>
{
    struct FixedSubPass
    {
        uint32_t colorCount;
        uint32_t inputCount;
        uint32_t colors[kMaxSupportedRenderTargets];
        uint32_t inputs[kMaxSupportedRenderTargets];
        int32_t shadingRate;
        bool isDepthReadOnly;
        bool isStencilReadOnly;
    };

    uint32_t subPassCount;
    const FixedSubPass* subPasses;
    uint32_t attachmentCount;
    const RenderPassAttachment* attachments;
    RenderSurfaceBase* const* surfaceResolves; ///< of each attachment's surface
    int32_t depthAttachment;

    void VisitData(auto& data)
    {
        data(subPasses, subPassCount);
        data(attachments, attachmentCount);
        data(surfaceResolves, attachmentCount);
    }
    void Execute(GfxDevice& device) const;
};

/// The client's records of the back buffer follow the device, which may have made other surfaces.
struct BackBufferRecords
{
    ClientRenderSurface* color;
    ClientRenderSurface* depth;

    void Update(GfxDevice& device) const
    {
        color->real = device.GetBackBufferColorSurface();
        depth->real = device.GetBackBufferDepthSurface();
    }
};

template <>
struct GfxCommand<kGfxCmd_SetBackBufferColorDepthSurface>
{
    RenderSurfaceBase* color;
    RenderSurfaceBase* depth;

    void Execute(GfxDevice& device) const
    {
        device.SetBackBufferColorDepthSurface(ForRealDevice(device, color), ForRealDevice(device, depth));
    }
};

template <>
struct GfxCommand<kGfxCmd_SetGraphicsContext>
{
    static constexpr bool kIsAwaited = true;

    uint64_t context;
    BackBufferRecords backBuffer;

    void Execute(GfxDevice& device) const
    {
        device.SetGraphicsContext(context);
        backBuffer.Update(device);
    }
};

template <>
struct GfxCommand<kGfxCmd_SetActiveDisplayImpl>
{
    uint32_t display;
    BackBufferRecords backBuffer;

    void Execute(GfxDevice& device) const
    {
        device.SetActiveDisplay(display);
        backBuffer.Update(device);
    }
};

// --- Textures ---

/// With kUploadTakeOverData the caller keeps the data until it is no longer needed.
template <>
struct GfxCommand<kGfxCmd_UploadTexture2D>
{
    TextureID texture;
    TextureDimension dimension;
    const void* source;
    size_t size;
    int width;
    int height;
    GraphicsFormat format;
    int mipCount;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, size, flags); }
    void Execute(GfxDevice& device) const
    {
        device.UploadTexture2D(texture, dimension, source, size, width, height, format, mipCount, flags);
    }
};

template <>
struct GfxCommand<kGfxCmd_UploadTextureSubData2D>
{
    TextureID texture;
    const void* source;
    size_t size;
    int mip;
    int x;
    int y;
    int width;
    int height;
    GraphicsFormat format;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, size, flags); }
    void Execute(GfxDevice& device) const
    {
        device.UploadTextureSubData2D(texture, source, size, mip, x, y, width, height, format, flags);
    }
};

template <>
struct GfxCommand<kGfxCmd_UploadTextureCube>
{
    TextureID texture;
    const void* source;
    size_t size;
    size_t faceSize;
    int edge;
    GraphicsFormat format;
    int mipCount;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, size, flags); }
    void Execute(GfxDevice& device) const
    {
        device.UploadTextureCube(texture, source, size, faceSize, edge, format, mipCount, flags);
    }
};

template <>
struct GfxCommand<kGfxCmd_UploadTexture3D>
{
    TextureID texture;
    const void* source;
    size_t size;
    int width;
    int height;
    int depth;
    GraphicsFormat format;
    int mipCount;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, size, flags); }
    void Execute(GfxDevice& device) const
    {
        device.UploadTexture3D(texture, source, size, width, height, depth, format, mipCount, flags);
    }
};

template <>
struct GfxCommand<kGfxCmd_UploadTexture2DArray>
{
    TextureID texture;
    const void* source;
    size_t sliceSize;
    int width;
    int height;
    int slices;
    GraphicsFormat format;
    int mipCount;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, sliceSize * std::max(slices, 0), flags); }
    void Execute(GfxDevice& device) const
    {
        device.UploadTexture2DArray(texture, source, sliceSize, width, height, slices, format, mipCount, flags);
    }
};

template <>
struct GfxCommand<kGfxCmd_UploadTextureCubeArray>
{
    TextureID texture;
    const void* source;
    size_t faceSize;
    int edge;
    int cubes;
    GraphicsFormat format;
    int mipCount;
    uint32_t flags;

    void VisitData(auto& data) { VisitUpload(data, source, faceSize * std::max(cubes, 0) * 6, flags); }
    void Execute(GfxDevice& device) const
    {
        device.UploadTextureCubeArray(texture, source, faceSize, edge, cubes, format, mipCount, flags);
    }
};

template <>
struct GfxCommand<kGfxCmd_GetSparseTextureTileSize>
{
    static constexpr bool kIsAwaited = true;

    TextureID texture;
    int width;
    int height;
    GraphicsFormat format;
    int mipCount;
    uint32_t* outWidth;
    uint32_t* outHeight;

    void Execute(GfxDevice& device) const
    {
        device.GetSparseTextureTileSize(texture, width, height, format, mipCount, *outWidth, *outHeight);
    }
};

template <>
struct GfxCommand<kGfxCmd_UploadSparseTextureTile>
{
    TextureID texture;
    int tileX;
    int tileY;
    int mip;
    const void* source;
    int32_t size;
    int rowPitch;

    void VisitData(auto& data) { data(source, std::max(size, 0)); }
    void Execute(GfxDevice& device) const
    {
        device.UploadSparseTextureTile(texture, tileX, tileY, mip, source, size, rowPitch);
    }
};

// --- Frames, and waiting for the render thread ---

template <>
struct GfxCommand<kGfxCmd_PollCompletedFrames>
{
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDevice& device) const { device.PollCompletedFrames(); }
};

template <>
struct GfxCommand<kGfxCmd_FinishRendering>
{
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDevice& device) const { device.FinishRendering(); }
};

template <>
struct GfxCommand<kGfxCmd_PresentFrame>
{
    int32_t parameter;
    bool isAwaited; ///< the first one since the main thread last waited

    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_InsertCPUFence>
{
    void Execute(GfxDeviceWorker& worker) const;
};

/// The render thread gives the real device up.
template <>
struct GfxCommand<kGfxCmd_AcquireThreadOwnership>
{
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDeviceWorker& worker) const;
};
/// And takes it back.
template <>
struct GfxCommand<kGfxCmd_ReleaseThreadOwnership>
{
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_Quit>
{
    static constexpr bool kIsAwaited = true;
    static constexpr bool kEndsQueue = true;

    void Execute(GfxDeviceWorker&) const {}
};

// --- Read-backs ---

template <>
struct GfxCommand<kGfxCmd_ReadbackImage>
{
    static constexpr bool kIsAwaited = true;

    int x0;
    int y0;
    int x1;
    int y1;
    ImageReference* destination;
    bool* result;

    void Execute(GfxDevice& device) const { *result = device.ReadbackImage(x0, y0, x1, y1, *destination); }
};

template <>
struct GfxCommand<kGfxCmd_ReadPixels>
{
    static constexpr bool kIsAwaited = true;

    ImageReference* destination;
    int x;
    int y;
    int width;
    int height;
    int destinationX;
    int destinationY;
    bool* result;

    void Execute(GfxDevice& device) const
    {
        *result = device.ReadPixels(*destination, x, y, width, height, destinationX, destinationY);
    }
};

template <>
struct GfxCommand<kGfxCmd_CreateAsyncReadbackData>
{
    ClientAsyncReadbackData* data;

    void Execute(GfxDevice& device) const { data->real = device.CreateAsyncReadbackData(); }
};

template <>
struct GfxCommand<kGfxCmd_DestroyAsyncReadbackData>
{
    ClientAsyncReadbackData* data;

    void Execute(GfxDevice& device) const
    {
        device.DestroyAsyncReadbackData(data->real);
        DeleteWithLabel(data, kMemGfxThread);
    }
};

template <>
struct GfxCommand<kGfxCmd_RequestAsyncReadback>
{
    ClientAsyncReadbackData* data;
    uint32_t number;
    AsyncReadbackRequest request;

    void Execute(GfxDevice& device) const
    {
        device.RequestAsyncReadback(data->real, request);
        data->report.store({number, data->real->status});
    }
};

template <>
struct GfxCommand<kGfxCmd_UpdateAsyncReadback>
{
    ClientAsyncReadbackData* data;
    uint32_t number;
    bool wait;

    bool IsAwaited() const { return wait; }
    void Execute(GfxDevice& device) const
    {
        device.UpdateAsyncReadback(data->real, wait);
        data->report.store({number, data->real->status});
    }
};

// --- Compute ---

template <>
struct GfxCommand<kGfxCmd_CreateComputeProgram>
{
    ClientComputeProgram* program;
    size_t nameSize; ///< with its end
    const char* name;
    size_t codeSize;
    const void* code;

    void VisitData(auto& data)
    {
        data(name, nameSize);
        data(code, codeSize);
    }
    void Execute(GfxDevice& device) const { program->real = device.CreateComputeProgram(code, codeSize, name); }
};

template <>
struct GfxCommand<kGfxCmd_DestroyComputeProgram>
{
    ClientComputeProgram* program;

    void Execute(GfxDevice& device) const
    {
        device.DestroyComputeProgram(program->real);
        DeleteWithLabel(program, kMemGfxThread);
    }
};

template <>
struct GfxCommand<kGfxCmd_ResolveComputeProgramResources>
{
    static constexpr bool kIsAwaited = true;

    ComputeProgram* program;
    const void* resources;
    void* out;
    int64_t count;
    bool flag;
    bool* result;

    void Execute(GfxDevice& device) const
    {
        *result = device.ResolveComputeProgramResources(ForRealDevice(device, program), resources, out, count, flag);
    }
};

template <>
struct GfxCommand<kGfxCmd_CreateComputeConstantBuffers>
{
    uint32_t count;
    ClientConstantBuffer* const* buffers;

    void VisitData(auto& data) { data(buffers, count); }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_DestroyComputeConstantBuffers>
{
    uint32_t count;
    ClientConstantBuffer* const* buffers; ///< some may be null

    void VisitData(auto& data) { data(buffers, count); }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_UpdateComputeConstantBuffers>
{
    uint32_t count;
    ConstantBuffer* const* buffers; ///< the client's records where the binding is not negative
    uint32_t dirtyMask;
    size_t size;
    const void* source;
    const uint32_t* offsets;
    const uint32_t* sizes;
    const int32_t* bindings;

    void VisitData(auto& data)
    {
        data(buffers, count);
        data(source, size);
        data(offsets, count);
        data(sizes, count);
        data(bindings, count);
    }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_UpdateComputeResources>
{
    ComputeResourceBindings bindings;

    void VisitData(auto& data)
    {
        auto& [textures, samplers, buffers, writes] = bindings;
        for (const uint32_t** array : {&textures.textures, &textures.kinds, &textures.bindings, &textures.samplers})
            data(*array, textures.count);
        data(samplers.samplers, samplers.count);
        data(samplers.bindings, samplers.count);
        data(buffers.buffers, buffers.count);
        data(buffers.bindings, buffers.count);
        data(buffers.offsets, buffers.count);
        for (const uint32_t** array : {&writes.resources, &writes.mips, &writes.slices, &writes.bindings})
            data(*array, writes.count);
        data(writes.flags, writes.count);
        data(writes.offsets, writes.count);
    }
    void Execute(GfxDevice& device) const { device.UpdateComputeResources(bindings); }
};

// --- Names, events, plug-ins ---

/// The length counts the end, too.
template <auto Operation, class Object>
struct SetNameCommand
{
    Object object;
    size_t nameSize;
    const char* name;

    void VisitData(auto& data) { data(name, nameSize); }
    void Execute(GfxDevice& device) const { (device.*Operation)(ForRealDevice(device, object), name); }
};
template <>
struct GfxCommand<kGfxCmd_SetTextureName> : SetNameCommand<&GfxDevice::SetTextureName, TextureID>
{
};
template <>
struct GfxCommand<kGfxCmd_SetRenderSurfaceName> : SetNameCommand<&GfxDevice::SetRenderSurfaceName, RenderSurfaceBase*>
{
};
template <>
struct GfxCommand<kGfxCmd_SetBufferName> : SetNameCommand<&GfxDevice::SetBufferName, GfxBuffer*>
{
};
template <>
struct GfxCommand<kGfxCmd_SetGpuProgramName> : SetNameCommand<&GfxDevice::SetGpuProgramName, GpuProgram*>
{
};

/// Destination 2 is a file.
template <void (GfxDevice::*Operation)(uint32_t, const char*)>
struct CaptureCommand
{
    uint32_t destination;
    size_t pathSize;
    const char* path;

    void VisitData(auto& data) { data(path, pathSize); }
    void Execute(GfxDevice& device) const { (device.*Operation)(destination, path); }
};
template <>
struct GfxCommand<kGfxCmd_BeginFrameCapture> : CaptureCommand<&GfxDevice::BeginFrameCapture>
{
};
template <>
struct GfxCommand<kGfxCmd_CaptureNextFrame> : CaptureCommand<&GfxDevice::CaptureNextFrame>
{
};

// The profiler sees the events on the thread that carries them out. Where that is the client's own, the caller has
// told it already.
template <>
struct GfxCommand<kGfxCmd_BeginProfileEvent>
{
    ProfilerMarker* marker;

    void Execute(GfxDevice& device) const { device.BeginProfileEvent(marker, 0); }
    void Execute(GfxDeviceWorker& worker) const;
};
template <>
struct GfxCommand<kGfxCmd_EndProfileEvent>
{
    ProfilerMarker* marker;

    void Execute(GfxDevice& device) const { device.EndProfileEvent(marker); }
    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_InvokeWithDevice>
{
    DeviceCallback callback;
    void* userData;

    void Execute(GfxDevice& device) const { callback(&device, 1, userData); }
};

template <>
struct GfxCommand<kGfxCmd_InvokeFrameCallbacks>
{
    size_t count;
    const DeviceCallback* callbacks;

    void VisitData(auto& data) { data(callbacks, count); }
    void Execute(GfxDevice& device) const
    {
        for (size_t i = 0; i < count; ++i)
            callbacks[i](&device, 1, nullptr);
    }
};

template <>
struct GfxCommand<kGfxCmd_InsertCustomMarkerCallback>
{
    PluginDataCallback callback;
    uint32_t eventID;
    uint32_t flags;
    const void* source;
    uint64_t size; ///< 0: the plug-in gets the caller's own pointer

    void VisitData(auto& data)
    {
        if (size > 0)
            data(source, size);
    }
    void Execute(GfxDevice& device) const
    {
        device.InsertCustomMarkerCallback(callback, eventID, flags, const_cast<void*>(source), size);
    }
};

template <>
struct GfxCommand<kGfxCmd_InsertCustomMarkerCallbackAndData>
{
    PluginDataCallback callback;
    PluginMarkerData record;

    void Execute(GfxDevice& device) const
    {
        PluginMarkerData real = record;
        real.surface = ForRealDevice(device, real.surface);
        device.InsertCustomMarkerCallbackAndData(callback, real);
    }
};

template <>
struct GfxCommand<kGfxCmd_IssuePluginCustomTextureUpdate>
{
    PluginDataCallback callback;
    PluginTextureUpdate record;

    void Execute(GfxDevice& device) const
    {
        PluginTextureUpdate own = record;
        device.IssuePluginCustomTextureUpdate(callback, own);
    }
};

/// Holds a reference.
template <>
struct GfxCommand<kGfxCmd_CreateGPUFence>
{
    GraphicsFence* fence;
    uint32_t stage;
    uint32_t type;

    void Execute(GfxDevice& device) const
    {
        device.CreateGPUFence(fence, stage, type);
        fence->Release();
    }
};
template <>
struct GfxCommand<kGfxCmd_WaitOnGPUFence>
{
    GraphicsFence* fence;
    uint32_t stage;

    void Execute(GfxDevice& device) const
    {
        device.WaitOnGPUFence(fence, stage);
        fence->Release();
    }
};

// --- Graphics jobs ---

/// Jobs that the real device runs itself. Holds a reference to each, and to their shared data, which may be null.
template <>
struct GfxCommand<kGfxCmd_ExecuteDeviceJobs>
{
    int32_t count;
    GfxDevice::DeviceJobFunction function;
    SharedObject* const* jobs;
    SharedObject* sharedData;
    JobFence fence;
    bool isSRGBWrite;
    BuiltinShaderParams params;

    void VisitData(auto& data) { data(jobs, std::max(count, 0)); }
    void Execute(GfxDevice& device) const;
};

/// Carries out the commands of a job at this place.
template <>
struct GfxCommand<kGfxCmd_RunCommandQueue>
{
    ThreadedStreamBuffer* queue;

    void Execute(GfxDeviceWorker& worker) const;
};

/// The end of a job's commands.
template <>
struct GfxCommand<kGfxCmd_ReleaseClientDevice>
{
    static constexpr bool kEndsQueue = true;

    GfxDeviceClient* client;

    void Execute(GfxDeviceWorker& worker) const;
};
