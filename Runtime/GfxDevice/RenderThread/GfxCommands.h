/*
 * Defines commands that a client device records into a queue and that are later carried out on the
 * real device. VisitPayload names a command's fields in a fixed order, both to write the record
 * and to read it back, so counts and flags come before the arrays that depend on them. Execute
 * then makes the call, with a GfxDevice where that suffices and a GfxDeviceWorker where the render
 * thread itself is concerned. Client records get their real objects when their create command
 * runs, so commands that use them must be queued later. kIsAwaited marks commands whose client
 * waits until they are done.
 */
#pragma once

#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GpuProgramWarmupRecord.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/RenderThread/GfxCommand.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <array>
#include <atomic>
#include <bit>

// The records of all commands, except those that only call an operation (see GfxCommand.h).

class GfxDeviceClient;
class GfxDeviceWorker;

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

    void VisitPayload(auto& payload)
    {
        // The count precedes the colors, because the reader must know the array's length before it
        // gets there. This order is the layout in the queue, and need not match the parameters of
        // ClearImpl.
        payload(flags, count);
        payload.Array(colors, count);
        payload(mask, depth, stencil);
    }
    void Execute(GfxDevice& device) const { device.ClearImpl(flags, count, colors, mask, depth, stencil); }
};

/// Makes the record's real state, unless somebody needed it before.
template <class State>
struct CreateStateCommand
{
    const State* record;

    void VisitPayload(auto& payload) { payload(record); }
    // The result is dropped: the call is made so that the real state exists before a later command
    // needs it.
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

    void VisitPayload(auto& payload)
    {
        payload(count);
        // With a count of 0 or less the record ends here, and nothing below is read back. Execute
        // therefore tests the same condition before it touches those fields.
        if (count <= 0)
            return;
        payload(recordCount);
        payload.Array(records, recordCount, 16);
        payload(indexCount);
        payload.Array(indices, indexCount);
        payload(settings);
    }
    void Execute(GfxDevice& device) const
    {
        if (count > 0)
            device.SetLateLatchData(count, {records, recordCount}, {indices, indexCount}, settings);
    }
};

template <>
struct GfxCommand<kGfxCmd_MarkLateLatchMatrixShaderPropertyID>
{
    uint32_t matrix;
    uint32_t property;

    // Stored in the reverse of the call's order. That does no harm, as writing and reading both go
    // through this line.
    void VisitPayload(auto& payload) { payload(property, matrix); }
    void Execute(GfxDevice& device) const { device.MarkLateLatchMatrixShaderPropertyID(matrix, property); }
};

template <>
struct GfxCommand<kGfxCmd_SetOpaqueDeviceValue>
{
    // The halves keep the value's bytes in their order in memory, so joining them in Execute gives
    // the same value on any byte order.
    explicit GfxCommand(uint64_t value = 0) : halves(std::bit_cast<std::array<uint32_t, 2>>(value)) {}

    void VisitPayload(auto& payload) { payload(halves); }
    void Execute(GfxDevice& device) const { device.SetOpaqueDeviceValue(std::bit_cast<uint64_t>(halves)); }

    std::array<uint32_t, 2> halves; // so that it lies at any multiple of four
};

// --- Shaders, and what they read ---

template <>
struct GfxCommand<kGfxCmd_SetTextures>
{
    ShaderType shaderType;
    int32_t count;
    const GfxTextureParam* textures;

    void VisitPayload(auto& payload)
    {
        payload(shaderType, count);
        // A negative count is taken as an empty array, since it would be a huge length if
        // converted to an unsigned type. Execute still passes on the count as it was recorded.
        payload.Array(textures, std::max(count, 0));
    }
    void Execute(GfxDevice& device) const { device.SetTextures(shaderType, count, textures); }
};

template <>
struct GfxCommand<kGfxCmd_SetTexturesByID>
{
    ShaderType shaderType;
    uint32_t count;
    const uint64_t* entries;

    void VisitPayload(auto& payload)
    {
        // The count must be known before the entries are visited, as it is their only length.
        payload(shaderType, count);
        payload.Array(entries, count, 4);
    }
    void Execute(GfxDevice& device) const { device.SetTexturesByID(shaderType, count, entries); }
};

template <>
struct GfxCommand<kGfxCmd_SetShaderPropertiesCopied>
{
    const ShaderPropertySheet* source; ///< for the writer
    size_t size;
    const uint8_t* flattened;

    void VisitPayload(auto& payload)
    {
        payload(size);
        // The writer flattens straight into the queue, without a copy in between, so size must
        // already be what Flatten is going to fill. The reader has no source, and gets the bytes
        // through flattened.
        payload.Bytes(flattened, size, [this](uint8_t* place) { source->Flatten(place); });
    }
    void Execute(GfxDevice& device) const
    {
        // This sheet lives for one call, so the device has to take what it needs before it
        // returns.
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

    void VisitPayload(auto& payload) { payload(properties); }
    void Execute(GfxDevice& device) const
    {
        device.SetShaderPropertiesShared(*properties);
        // Gives back the reference that kept the properties alive in the queue. A record must
        // therefore be executed exactly once: twice would release too much, and never would leak.
        properties->Release();
    }
};

template <>
struct GfxCommand<kGfxCmd_SetShadersMainThread>
{
    // Indexed by shader type, like params and images. A null program means that the type has no
    // image, and its entry in images must not be used.
    GpuProgram* programs[kShaderTypeCount];
    const GpuProgramParameters* params[kShaderTypeCount];
    const uint8_t* images[kShaderTypeCount]; ///< the parameters' values
    const PropertyValueSources* sources;     ///< for the writer

    /// Copies the values, and fills the rest of their room with 0.
    void PrepareImage(uint32_t type, uint8_t* place) const
    {
        // PrepareValues returns where the values end. If the image has 64 bytes and the values
        // take 48, the last 16 become 0, so that no leftover bytes of the queue pass for values.
        uint8_t* const end = params[type]->PrepareValues(*sources, place);
        memset(end, 0, place + params[type]->GetImageSize() - end);
    }
    void VisitPayload(auto& payload)
    {
        // Must come first: the reader needs the programs to know which types have an image. Where
        // a program is set, its params must be set as well, since the loop asks them for the size.
        payload.Record(programs, params);
        for (uint32_t type = 0; type < kShaderTypeCount; ++type)
        {
            if (!programs[type])
                continue;
            uint32_t size = params[type]->GetImageSize();
            payload(size);
            // The type is captured by value, and the writer lets PrepareImage fill the room in
            // place. It must fill exactly the size recorded just before.
            payload.Bytes(images[type], size, [=, this](uint8_t* place) { PrepareImage(type, place); });
        }
    }
    void Execute(GfxThreadableDevice& device) const
    {
        device.SetShadersThreadable(programs, params, images);
        device.ResetTransformChangedFlags();
    }
};

/// The worker knows of programs that other threads wait for.
template <>
struct GfxCommand<kGfxCmd_CreateGpuProgram>
{
    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_UpdateConstantBuffer>
{
    ConstantBuffer* buffer;
    const void* source;
    size_t size;

    void VisitPayload(auto& payload)
    {
        payload.Record(buffer, size);
        // An empty update has no data in the queue, so source means nothing when size is 0.
        if (size > 0)
            payload.Block(source, size);
    }
    void Execute(GfxDevice& device) const { device.UpdateConstantBuffer(buffer, source, size); }
};

template <>
struct GfxCommand<kGfxCmd_SetConstantBuffers>
{
    size_t count;
    ConstantBuffer* const* buffers;
    const uint64_t* offsets;
    uint32_t value;

    void VisitPayload(auto& payload)
    {
        // One count serves both arrays, so a buffer and its offset must have the same index.
        payload(count);
        payload.Array(buffers, count);
        payload.Array(offsets, count);
        payload(value);
    }
    void Execute(GfxDevice& device) const { device.SetConstantBuffers(count, buffers, offsets, value); }
};

template <>
struct GfxCommand<kGfxCmd_SetConstantBufferRanges>
{
    size_t count;
    const uint64_t* ranges;

    void VisitPayload(auto& payload)
    {
        // Counts the 64-bit entries, not bytes.
        payload(count);
        payload.Array(ranges, count);
    }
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

    void VisitPayload(auto& payload)
    {
        payload.Record(fence, count);
        // Only the pointers to the blocks are copied, not what the blocks hold. Their contents may
        // still be being written by jobs when this is recorded, which is why the fence travels
        // along.
        payload.Array(blocks, count);
        payload.Array(buffers, count);
        payload.Array(sizes, count);
    }
    void Execute(GfxDevice& device) const
    {
        // A copy, because the record is const here and the device gets a fence that it may change.
        JobFence own = fence;
        device.GfxDevice::SubmitBufferUploads(own, blocks, buffers, sizes, count); // the client allocated the blocks
    }
};

// --- Buffers ---

/// Has all of a buffer's contents. With kUploadTakeOverData, the caller keeps them until they are no longer needed.
template <>
struct GfxCommand<kGfxCmd_UpdateBuffer>
{
    GfxBuffer* buffer;
    const void* source;
    uint32_t flags;

    void VisitPayload(auto& payload)
    {
        // A null source is a valid update without contents. The flag tells the reader whether data
        // follows.
        bool hasData = source != nullptr;
        payload(buffer, hasData, flags);
        // The length is not recorded. Writer and reader both ask the buffer's description, so its
        // size must be the same at recording and at execution, or the reader would lose its place
        // in the queue.
        if (hasData)
            payload.Upload(source, buffer->GetDesc().size, flags & kUploadTakeOverData);
    }
    void Execute(GfxDevice& device) const { device.UpdateBuffer(buffer, source, flags); }
};

template <>
struct GfxCommand<kGfxCmd_UpdateBufferImmediate>
{
    GfxBuffer* buffer;
    const void* source;
    uint32_t flags;

    void VisitPayload(auto& payload)
    {
        // The same scheme as in UpdateBuffer, but the flag has 32 bits and comes last, so the two
        // layouts are not interchangeable.
        uint32_t hasData = source != nullptr;
        payload.Record(buffer, flags, hasData);
        if (hasData)
            payload.Upload(source, buffer->GetDesc().size, flags & kUploadTakeOverData);
    }
    void Execute(GfxDevice& device) const { device.UpdateBufferImmediate(buffer, source, flags); }
};

/// Counts writes to parts of buffers that the client has recorded, and that aren't done yet. They would overwrite what
/// the client puts into the device's own memory meanwhile.
inline std::atomic<uint32_t> g_QueuedBufferWrites{0};

/// Ends a write that the client has begun, and takes over the block in which the data waits.
template <>
struct GfxCommand<kGfxCmd_EndBufferWrite>
{
    static constexpr uint64_t kNoBlock = ~uint64_t(0); ///< the data is where it belongs already

    GfxBuffer* buffer;
    size_t offset;
    size_t size;
    // The block's address as an integer, or kNoBlock. Execute frees it with kMemTempJobAlloc, so
    // it must have been allocated with that label.
    uint64_t block;

    // Records the address, not the contents. From here on the client must neither write to the
    // block nor free it.
    void VisitPayload(auto& payload) { payload.Record(buffer, offset, size, block); }
    void Execute(GfxDevice& device) const;
};

/// The data are the offset and the size of each range, then their contents.
template <>
struct GfxCommand<kGfxCmd_UpdateBufferRanges>
{
    GfxBuffer* buffer;
    int32_t count;
    size_t begin;
    size_t end;
    const GfxBufferRange* ranges; ///< for the writer
    // Bytes in data, which the caller must set before recording, as WriteRanges does not check it:
    // 8 for each range plus the ranges' own sizes. Three ranges of 10 bytes need 24 + 30 = 54.
    size_t size;
    const uint8_t* data;

    void VisitPayload(auto& payload)
    {
        // A local that is written as 0. The reader takes it from the queue to stay in step, and
        // then drops it.
        uint32_t flags = 0;
        payload.Record(buffer, flags, count, begin, end);
        // Without ranges there is neither a size nor data. Execute still runs, so that the queued
        // write is counted as done.
        if (count <= 0)
            return;
        payload(size);
        payload.Block(data, size, [this](uint8_t* place) { WriteRanges(place); });
    }
    void WriteRanges(uint8_t* place) const;
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_UpdateBufferData>
{
    GfxBufferID buffer;
    const void* source;
    size_t size;
    // Recorded in 64 bits but handed on in 32, so it must stay below 4294967296.
    uint64_t offset;

    void VisitPayload(auto& payload)
    {
        payload(buffer, size, offset);
        // The contents are copied into the queue, so the caller may reuse its memory once the
        // command is recorded.
        payload.Block(source, size);
    }
    void Execute(GfxDevice& device) const { device.UpdateBufferData(buffer, source, size, uint32_t(offset)); }
};

template <>
struct GfxCommand<kGfxCmd_ReadBufferData>
{
    // The device writes straight to the caller's memory, which must stay valid until then, and the
    // caller needs the result at once.
    static constexpr bool kIsAwaited = true;

    GfxBufferID buffer;
    void* destination;
    size_t size;
    uint64_t offset;

    void VisitPayload(auto& payload) { payload(buffer, size, offset, destination); }
    void Execute(GfxDevice& device) const { device.ReadBufferData(buffer, destination, size, uint32_t(offset)); }
};

template <>
struct GfxCommand<kGfxCmd_UpdateBufferWithFence>
{
    JobFence fence;
    // Only the pointer is recorded. The memory must outlive the command, and the fence stands for
    // the jobs that have to be done with it first.
    void* data;
    uint64_t buffer;
    size_t size;
    uint64_t offset;

    void VisitPayload(auto& payload) { payload(fence, data, buffer, size, offset); }
    void Execute(GfxDevice& device) const
    {
        // The device gets its own fence to change, as the record is const.
        JobFence own = fence;
        device.UpdateBufferWithFence(own, data, GfxBufferID(buffer), size, uint32_t(offset));
    }
};

// --- Draws ---

/// Draws from vertex streams, with the strides of the buffers unless others are given.
template <auto Operation, class Buffer>
struct DrawBuffersCommand
{
    // The only type that differs between the two commands below: a pointer in one, an ID in the
    // other. Operation must be a device method that takes the same type.
    Buffer indexBuffer;
    uint8_t indexFormat;
    GfxBuffer* const* streams;
    const uint32_t* strides;
    uint16_t streamCount;
    const DrawBuffersRange* ranges;
    uint32_t rangeCount;
    VertexDeclaration* declaration;

    void VisitPayload(auto& payload)
    {
        // Null strides are a choice of their own and must reach the device as null. The flag tells
        // the reader whether an array of strides follows the streams.
        bool hasStrides = strides != nullptr;
        payload.Record(indexBuffer, indexFormat, hasStrides, streamCount, rangeCount, declaration);
        // The record holds pointers to the streams' buffers, not their contents, so those buffers
        // must exist until the draw is carried out.
        payload.Array(streams, streamCount);
        if (hasStrides)
            payload.Array(strides, streamCount);
        payload.Array(ranges, rangeCount);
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

// Like DrawBuffersCommand, but without ranges: what to draw is read from a buffer of arguments,
// starting at an offset. Earlier commands in the queue can thus still fill that buffer.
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

    void VisitPayload(auto& payload)
    {
        // As in DrawBuffersCommand, null strides are recorded as a flag, with no array behind it.
        bool hasStrides = strides != nullptr;
        payload.Record(indexBuffer, indexFormat, hasStrides, streamCount, declaration, topology, drawArguments,
                       drawArgumentsOffset);
        payload.Array(streams, streamCount);
        if (hasStrides)
            payload.Array(strides, streamCount);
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

    void VisitPayload(auto& payload)
    {
        // Takes up room in the record and is written as 0. Execute does not use it, but leaving it
        // out would shift what follows.
        uint64_t reserved = 0;
        payload.Record(indices, vertices, indexFormat, vertexStride, declaration, defaultStream, rangeCount, reserved);
        payload.Array(ranges, rangeCount);
    }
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

    void VisitPayload(auto& payload)
    {
        payload.Record(function, count);
        // Copies the entries themselves. Whatever they point to is not copied, and must live until
        // the jobs have been scheduled and run.
        payload.Array(entries, count);
    }
    void Execute(GfxDevice& device) const { device.ScheduleGeometryJobs(function, entries, count); }
};

template <>
struct GfxCommand<kGfxCmd_PutGeometryJobFence>
{
    GeometryJobFence fence;

    void VisitPayload(auto& payload) { payload(fence); }
    void Execute(GfxDevice& device) const
    {
        // A copy for the device to change, since Execute is const.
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

    void VisitPayload(auto& payload)
    {
        payload(count);
        if (count <= 0)
            return;
        // Missing arrays are recorded with a count of 0. Three vertices with colors but no texture
        // coordinates give 3, three positions, 0, 3 and three colors.
        int32_t texCoordCount = texCoords ? count : 0;
        int32_t colorCount = colors ? count : 0;
        payload.Array(positions, count);
        payload(texCoordCount);
        payload.Array(texCoords, texCoordCount);
        payload(colorCount);
        payload.Array(colors, colorCount);
    }
    void Execute(GfxDevice& device) const
    {
        // The same test as in VisitPayload, because without vertices none of the arrays was
        // recorded.
        if (count > 0)
            device.ImmediateVertices(positions, texCoords, colors, count);
    }
};

/// The geometry of a chunk of the client's dynamic buffer.
template <>
struct GfxCommand<kGfxCmd_DynamicVBOReleaseChunk>
{
    uint32_t vertexStride;
    uint32_t indexSize;
    uint32_t vertexCount;
    uint32_t indexCount;
    GfxPrimitiveType mode;
    const void* vertices;
    const void* indices;

    void VisitPayload(auto& payload)
    {
        // Both reserved values are written as zeros and ignored after reading. They are part of
        // the layout, so writer and reader must agree on them.
        uint64_t reserved[8] = {};
        bool reservedFlag = false;
        payload.Record(reserved, vertexStride, indexSize, vertexCount, indexCount, mode, reservedFlag);
        // Widened before the multiplication, so that a large chunk doesn't overflow 32 bits. For
        // example, 1000 vertices of 32 bytes stream 32000 bytes.
        if (vertexCount > 0)
            payload.Stream(vertices, size_t(vertexCount) * vertexStride);
        // Geometry without indices records none, and Execute then leaves the chunk's index memory
        // alone.
        if (indexCount > 0)
            payload.Stream(indices, size_t(indexCount) * indexSize);
    }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_DynamicVBODrawChunk>
{
    VertexDeclaration* declaration;
    bool usesDefaultStream;

    // Says nothing about which chunk to draw: that is up to the device's dynamic buffer, so this
    // has to follow the command that filled the chunk.
    void VisitPayload(auto& payload) { payload(declaration, usesDefaultStream); }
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

    void VisitPayload(auto& payload) { payload(surface, isColor); }
    // Until this has run, the client's record has no real surface from this command. Commands that
    // read surface->real must be queued behind it.
    void Execute(GfxDevice& device) const { surface->real = device.AllocRenderSurface(isColor); }
};

template <>
struct GfxCommand<kGfxCmd_DeallocRenderSurface>
{
    ClientRenderSurface* surface;

    void VisitPayload(auto& payload) { payload(surface); }
    void Execute(GfxDevice& device) const
    {
        // The real surface goes first, since the record holds the pointer to it. The record is
        // freed here and not by the client, because commands queued earlier may still refer to it.
        device.DeallocRenderSurface(surface->real);
        FreeWithLabel(surface, kMemGfxThread);
    }
};

/// Gives a real surface what its record said when the command was written.
inline RenderSurfaceBase* DescribeRealSurface(GfxDevice& device, ClientRenderSurface* surface,
                                              const RenderSurfaceBase& description)
{
    // Needs a real surface, so the allocation must have run before.
    RenderSurfaceBase& real = *surface->real;
    // The label belongs to the real surface and has to survive the assignment, which replaces the
    // whole description.
    const MemLabelId label = real.label;
    real = description;
    real.label = label;
    // The description was copied from a client's record and still says so. Left as it is, the real
    // surface would be taken for a record that needs translating.
    real.isClientRecord = false;
    // The copied pointer leads to the client's surface, and the device needs the real one.
    real.resolveSurface = ForRealDevice(device, description.resolveSurface);
    return &real;
}

inline void MarkAsFailed(ClientRenderSurface* surface)
{
    // Both sides must learn of the failure: the device looks at the real surface, the client at
    // its own record.
    surface->real->flags |= kSurfaceCreateFailed;
    std::atomic_ref(surface->flags).fetch_or(kSurfaceCreateFailed); // the client may look at the others
}

// Holds the steps that color and depth surfaces share. The operation is a template argument, so
// each command is just a name for one instance.
template <bool (GfxDevice::*Operation)(RenderSurfaceBase*, GraphicsFormat)>
struct CreateSurfaceCommand
{
    ClientRenderSurface* surface;
    // A copy from the time of recording. The client may change its own record before the command
    // runs, without an effect on the surface that is made here.
    RenderSurfaceBase description;
    GraphicsFormat format;

    void VisitPayload(auto& payload) { payload.Record(format, surface, description); }
    void Execute(GfxDevice& device) const
    {
        // The real surface must have its description before the operation sees it. A failure is
        // not reported to the caller directly, but through the flags of the client's record.
        if (!(device.*Operation)(DescribeRealSurface(device, surface, description), format))
            MarkAsFailed(surface);
    }
};
template <>
struct GfxCommand<kGfxCmd_CreateColorRenderSurfacePlatform>
    : CreateSurfaceCommand<&GfxDevice::CreateColorRenderSurfacePlatform>
{
};
template <>
struct GfxCommand<kGfxCmd_CreateDepthRenderSurfacePlatform>
    : CreateSurfaceCommand<&GfxDevice::CreateDepthRenderSurfacePlatform>
{
};

// Makes a surface with the help of an existing one. The source is also a client's surface and is
// translated on execution, so it must have been created earlier in the queue.
template <bool (GfxDevice::*Operation)(RenderSurfaceBase*, RenderSurfaceBase*, GraphicsFormat)>
struct CreateSurfaceFromCommand
{
    ClientRenderSurface* surface;
    RenderSurfaceBase* source;
    RenderSurfaceBase description;
    GraphicsFormat format;

    void VisitPayload(auto& payload) { payload.Record(surface, source, format, description); }
    void Execute(GfxDevice& device) const
    {
        // The surface is described before the source is looked up, and MarkAsFailed works on the
        // same two records as in CreateSurfaceCommand.
        RenderSurfaceBase* real = DescribeRealSurface(device, surface, description);
        if (!(device.*Operation)(real, ForRealDevice(device, source), format))
            MarkAsFailed(surface);
    }
};
template <>
struct GfxCommand<kGfxCmd_CreateColorRenderSurfacePlatformFrom>
    : CreateSurfaceFromCommand<&GfxDevice::CreateColorRenderSurfacePlatformFrom>
{
};
template <>
struct GfxCommand<kGfxCmd_CreateDepthRenderSurfacePlatformFrom>
    : CreateSurfaceFromCommand<&GfxDevice::CreateDepthRenderSurfacePlatformFrom>
{
};

template <>
struct GfxCommand<kGfxCmd_RegisterRenderSurfaceTexture>
{
    ClientRenderSurface* surface;
    RenderSurfaceBase description;
    TextureID texture;

    void VisitPayload(auto& payload)
    {
        payload(surface, texture, description); // the client may change its record meanwhile
    }
    void Execute(GfxDevice& device) const
    {
        // There is no result to check here, unlike in the commands that create a surface.
        device.RegisterRenderSurfaceTexture(DescribeRealSurface(device, surface, description), texture);
    }
};

template <>
struct GfxCommand<kGfxCmd_DiscardContents>
{
    RenderSurfaceBase* surface;

    void VisitPayload(auto& payload) { payload(surface); }
    void Execute(GfxDevice& device) const
    {
        // The translation waits until execution, when the create command queued earlier has stored
        // the real surface.
        RenderSurfaceHandle real = ForRealDevice(device, surface);
        device.DiscardContents(real);
    }
};

template <>
struct GfxCommand<kGfxCmd_SetRenderTargets>
{
    GfxCommand() = default;
    // Takes the resolve surfaces out of the client's records now, since these may point elsewhere
    // by the time the command runs. A target that is null has none.
    explicit GfxCommand(const RenderTargetSetup& inSetup) : setup(inSetup)
    {
        for (uint32_t i = 0; i < setup.colorCount; ++i)
            colorResolves[i] = setup.color[i] ? setup.color[i]->resolveSurface : nullptr;
        depthResolve = setup.depth ? setup.depth->resolveSurface : nullptr;
    }
    void VisitPayload(auto& payload)
    {
        // The setup comes first, as its colorCount tells how many resolve surfaces follow. With
        // two color targets, two pointers and the one for depth are recorded, whatever the size of
        // the array.
        payload(setup);
        for (uint32_t i = 0; i < setup.colorCount; ++i)
            payload(colorResolves[i]);
        payload(depthResolve);
    }
    void Execute(GfxDevice& device) const;

    RenderTargetSetup setup;
    RenderSurfaceBase* colorResolves[kMaxSupportedRenderTargets] = {};
    RenderSurfaceBase* depthResolve;
};

template <>
struct GfxCommand<kGfxCmd_BeginRenderPass>
{
    RenderPassSetup setup;
    RenderSurfaceBase* const* surfaceResolves; ///< of each attachment's surface

    void VisitPayload(auto& payload)
    {
        size_t subPassCount = setup.subPasses.size();
        payload(subPassCount);
        // For the reader, this makes room for the subpasses that the loop fills. For the writer
        // the size is right already, and nothing changes.
        setup.subPasses.resize(subPassCount);
        for (SubPass& subPass : setup.subPasses)
        {
            payload.List(subPass.inputs);
            payload.List(subPass.colors);
            payload(subPass.shadingRate, subPass.isDepthReadOnly, subPass.isStencilReadOnly);
        }
        payload.List(setup.attachments);
        // Has no count of its own, so the caller must supply exactly one entry per attachment,
        // null where there is no resolve surface. The attachments must be visited before, to give
        // the length.
        payload.Array(surfaceResolves, setup.attachments.size());
        payload(setup.depthAttachment);
    }
    void Execute(GfxDevice& device) const;
};

/// The client's records of the back buffer follow the device, which may have made other surfaces. The main thread may
/// look at them meanwhile.
struct BackBufferRecords
{
    ClientRenderSurface* color;
    ClientRenderSurface* depth;

    void Update(GfxDevice& device) const
    {
        // Released only now, so that a thread that loads the pointer with acquire also sees the
        // surface behind it complete. The two stores are separate: a reader may briefly meet the
        // new color surface with the old depth surface.
        std::atomic_ref(color->real).store(device.GetBackBufferColorSurface(), std::memory_order_release);
        std::atomic_ref(depth->real).store(device.GetBackBufferDepthSurface(), std::memory_order_release);
    }
};

template <>
struct GfxCommand<kGfxCmd_SetBackBufferColorDepthSurface>
{
    RenderSurfaceBase* color;
    RenderSurfaceBase* depth;
    // Here the records keep their real surfaces. Execute copies the new descriptions into them
    // instead of calling Update.
    BackBufferRecords backBuffer;

    void VisitPayload(auto& payload) { payload(color, depth, backBuffer.color, backBuffer.depth); }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_SetGraphicsContext>
{
    static constexpr bool kIsAwaited = true;

    uint64_t context;
    BackBufferRecords backBuffer;

    void VisitPayload(auto& payload) { payload(context, backBuffer.color, backBuffer.depth); }
    void Execute(GfxDevice& device) const
    {
        device.SetGraphicsContext(context);
        // After the change of context, since that is when the device may have other surfaces.
        backBuffer.Update(device);
    }
};

template <>
struct GfxCommand<kGfxCmd_SetActiveDisplayImpl>
{
    uint32_t display;
    // Updated on execution, and the client doesn't wait for it. Until then, its records still show
    // the surfaces of the display before.
    BackBufferRecords backBuffer;

    void VisitPayload(auto& payload) { payload(display, backBuffer.color, backBuffer.depth); }
    void Execute(GfxDevice& device) const
    {
        device.SetActiveDisplay(display);
        backBuffer.Update(device);
    }
};

// --- Textures ---

/// With kUploadTakeOverData the caller keeps the data until it is no longer needed.
void VisitTextureData(auto& payload, const void*& source, size_t& size, uint32_t flags, int32_t pieces = 1)
{
    // Must be called after size and flags were visited, because the reader needs both. Without
    // data, nothing follows in the queue and the size is set to 0 for the device. Otherwise one
    // size stands for several equal pieces: 6 pieces of 1024 bytes are 6144. A negative number of
    // pieces counts as 0, as it would become a huge factor in size_t.
    if (flags & kUploadWithoutData)
        size = 0;
    else
        payload.Upload(source, size * std::max(pieces, 0), flags & kUploadTakeOverData);
}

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

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, dimension, size, width, height, format, mipCount, flags);
        // The size covers the whole upload, with its mips, so it is a single piece.
        VisitTextureData(payload, source, size, flags);
    }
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

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, size, mip, x, y, width, height, format, flags);
        // Goes directly to the upload, so kUploadWithoutData has no effect on what is recorded:
        // part of a texture always comes with data.
        payload.Upload(source, size, flags & kUploadTakeOverData);
    }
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
    // Travels beside size, which alone decides how many bytes are recorded.
    uint32_t faceSize;
    int edge;
    GraphicsFormat format;
    int mipCount;
    uint32_t flags;

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, size, faceSize, edge, format, mipCount, flags);
        // One piece, since size is not multiplied by the faces here, unlike in a cube array.
        VisitTextureData(payload, source, size, flags);
    }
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

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, size, width, height, depth, format, mipCount, flags);
        // The slices are not counted as pieces, so size must cover the full depth.
        VisitTextureData(payload, source, size, flags);
    }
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

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, sliceSize, width, height, slices, format, mipCount, flags);
        // The size is that of one slice. With 4096 bytes and 8 slices, 32768 bytes are recorded.
        VisitTextureData(payload, source, sliceSize, flags, slices);
    }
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

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, faceSize, edge, cubes, format, mipCount, flags);
        // A copy, so that faceSize reaches the device unchanged even if the upload has no data and
        // the size is set to 0. A cube has 6 faces: 2 cubes with 1024 bytes per face are 12
        // pieces, 12288 bytes.
        size_t size = faceSize;
        VisitTextureData(payload, source, size, flags, cubes * 6);
    }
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
    // Points to two values in the caller's memory, which Execute fills. That is why the caller
    // waits.
    uint32_t* outSize; ///< width and height

    void VisitPayload(auto& payload) { payload.Record(texture, width, height, format, mipCount, outSize); }
    void Execute(GfxDevice& device) const
    {
        device.GetSparseTextureTileSize(texture, width, height, format, mipCount, outSize[0], outSize[1]);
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

    void VisitPayload(auto& payload)
    {
        payload.Record(texture, tileX, tileY, mip, size, rowPitch);
        // The size is signed. With 0 or less no data is recorded, but the device is still called
        // and has to go by the size.
        if (size > 0)
            payload.Block(source, size);
    }
    void Execute(GfxDevice& device) const
    {
        device.UploadSparseTextureTile(texture, tileX, tileY, mip, source, size, rowPitch);
    }
};

// --- Frames, and waiting for the render thread ---

template <>
struct GfxCommand<kGfxCmd_PollCompletedFrames>
{
    // The caller goes on only after the poll, and can then rely on what the device found out.
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDevice& device) const { device.PollCompletedFrames(); }
};

template <>
struct GfxCommand<kGfxCmd_FinishRendering>
{
    // Otherwise the caller would go on while earlier commands are still in the queue, and nothing
    // would be finished yet.
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDevice& device) const { device.FinishRendering(); }
};

template <>
struct GfxCommand<kGfxCmd_PresentFrame>
{
    bool isAwaited; ///< the first one since the main thread last waited
    // -1 stands for a present without a parameter, so it can't be used as a parameter itself.
    int32_t parameter;
    uint32_t number;

    void VisitPayload(auto& payload) { payload.Record(isAwaited, parameter, number); }
    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_InsertCPUFence>
{
    // Signals when the render thread gets here, which shows that the commands queued before have
    // been carried out. It says nothing about the GPU.
    void Execute(GfxDeviceWorker& worker) const;
};

/// The render thread gives the real device up.
template <>
struct GfxCommand<kGfxCmd_AcquireThreadOwnership>
{
    // The client may take the device only after the render thread has let go of it, or both would
    // own it at once.
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDeviceWorker& worker) const;
};
/// Takes the real device back.
template <>
struct GfxCommand<kGfxCmd_ReleaseThreadOwnership>
{
    // The render thread must own the device again before the client records more for it.
    static constexpr bool kIsAwaited = true;

    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_Quit>
{
    static constexpr bool kIsAwaited = true;
    // Tells the reader of the queue to stop after this command. Execute itself has nothing to do.
    static constexpr bool kEndsQueue = true;

    void Execute(GfxDeviceWorker&) const {}
};

// --- Read-backs ---

template <>
struct GfxCommand<kGfxCmd_ReadbackImage>
{
    // Both destination and result point to the caller's memory, so the caller must not leave
    // before they are written.
    static constexpr bool kIsAwaited = true;

    int x0;
    int y0;
    int x1;
    int y1;
    ImageReference* destination;
    bool* result;

    void VisitPayload(auto& payload) { payload.Record(x0, y0, x1, y1, destination, result); }
    void Execute(GfxDevice& device) const { *result = device.ReadbackImage(x0, y0, x1, y1, *destination); }
};

template <>
struct GfxCommand<kGfxCmd_ReadPixels>
{
    // As for ReadbackImage, the pixels and the result go straight to the caller.
    static constexpr bool kIsAwaited = true;

    ImageReference* destination;
    int x;
    int y;
    int width;
    int height;
    int destinationX;
    int destinationY;
    bool* result;

    void VisitPayload(auto& payload)
    {
        payload.Record(destination, x, y, width, height, destinationX, destinationY, result);
    }
    void Execute(GfxDevice& device) const
    {
        *result = device.ReadPixels(*destination, x, y, width, height, destinationX, destinationY);
    }
};

template <>
struct GfxCommand<kGfxCmd_CreateAsyncReadbackData>
{
    ClientAsyncReadbackData* data;

    void VisitPayload(auto& payload) { payload(data); }
    // The client has its record at once, while the real data exists only from here on. Requests
    // must be queued behind this command.
    void Execute(GfxDevice& device) const { data->real = device.CreateAsyncReadbackData(); }
};

template <>
struct GfxCommand<kGfxCmd_DestroyAsyncReadbackData>
{
    ClientAsyncReadbackData* data;

    void VisitPayload(auto& payload) { payload(data); }
    void Execute(GfxDevice& device) const
    {
        // The real data has to go before the record that points to it. Deleting the record here
        // lets requests and updates queued earlier still use it.
        device.DestroyAsyncReadbackData(data->real);
        DeleteWithLabel(data, kMemGfxThread);
    }
};

template <>
struct GfxCommand<kGfxCmd_RequestAsyncReadback>
{
    ClientAsyncReadbackData* data;
    // Comes back with the status, so that the client can tell which of its requests a report is
    // about.
    uint32_t number;
    AsyncReadbackRequest request;

    void VisitPayload(auto& payload) { payload(data, request, number); }
    void Execute(GfxDevice& device) const
    {
        device.RequestAsyncReadback(data->real, request);
        // Number and status are stored in one go. Apart, the client could take the status of an
        // old request for that of a new one.
        data->report.store({number, data->real->status});
    }
};

template <>
struct GfxCommand<kGfxCmd_UpdateAsyncReadback>
{
    ClientAsyncReadbackData* data;
    uint32_t number;
    bool wait;

    void VisitPayload(auto& payload) { payload(data, wait, number); }
    // Decided for each record rather than by a constant: the client only waits if it asked for the
    // read-back to be complete.
    bool IsAwaited() const { return wait; }
    void Execute(GfxDevice& device) const
    {
        device.UpdateAsyncReadback(data->real, wait);
        // Stored after the update, so that a client that waited finds the final status in the
        // report.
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

    void VisitPayload(auto& payload)
    {
        // Both lengths come ahead of the name and the code, which follow in this order.
        payload.Record(program, nameSize, codeSize);
        payload.Bytes(name, nameSize);
        payload.Block(code, codeSize);
    }
    // The pointers lead into the queue, so the device must not keep them after the call.
    void Execute(GfxDevice& device) const { program->real = device.CreateComputeProgram(code, codeSize, name); }
};

template <>
struct GfxCommand<kGfxCmd_DestroyComputeProgram>
{
    ClientComputeProgram* program;

    void VisitPayload(auto& payload) { payload(program); }
    void Execute(GfxDevice& device) const
    {
        // The device's program is destroyed while the record that names it still exists. Commands
        // queued later must not use the record any more.
        device.DestroyComputeProgram(program->real);
        DeleteWithLabel(program, kMemGfxThread);
    }
};

template <>
struct GfxCommand<kGfxCmd_ResolveComputeProgramResources>
{
    // The arrays and the result are the caller's own and are filled on the render thread. Only
    // waiting keeps the two threads from using them at the same time.
    static constexpr bool kIsAwaited = true;

    ComputeProgram* program;
    ComputeShaderKernel* kernel;
    dynamic_array<ComputeShaderCB>* constantBuffers;
    dynamic_array<ComputeUniform>* uniforms;
    bool isResolved;
    bool* result;

    void VisitPayload(auto& payload) { payload.Record(program, kernel, constantBuffers, uniforms, isResolved, result); }
    void Execute(GfxDevice& device) const
    {
        *result = device.ResolveComputeProgramResources(ForRealDevice(device, program), kernel, constantBuffers,
                                                        uniforms, isResolved);
    }
};

template <>
struct GfxCommand<kGfxCmd_CreateComputeConstantBuffers>
{
    uint32_t count;
    // The list is copied, the records are not. Execute reads their sizes and stores the real
    // buffers in them, so they must live until then.
    ClientConstantBuffer* const* buffers;

    void VisitPayload(auto& payload)
    {
        payload(count);
        payload.Array(buffers, count);
    }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_DestroyComputeConstantBuffers>
{
    uint32_t count;
    ClientConstantBuffer* const* buffers; ///< some may be null

    void VisitPayload(auto& payload)
    {
        payload(count);
        // Null entries are recorded like the others, and Execute passes them on as null without
        // deleting anything.
        payload.Array(buffers, count);
    }
    void Execute(GfxDevice& device) const;
};

// The room in the record and in Execute's local array. A count above 16 would run past the end of
// both, and neither place checks it.
constexpr uint32_t kMaxComputeConstantBuffers = 16;

template <>
struct GfxCommand<kGfxCmd_UpdateComputeConstantBuffers>
{
    uint32_t count;
    uint32_t dirtyMask;
    ConstantBuffer* buffers[kMaxComputeConstantBuffers]; ///< the client's records where the binding is not negative
    uint32_t sizes[kMaxComputeConstantBuffers];
    uint32_t offsets[kMaxComputeConstantBuffers];
    int32_t bindings[kMaxComputeConstantBuffers];
    size_t size;
    const void* source;

    void VisitPayload(auto& payload)
    {
        payload(count, dirtyMask);
        // Only the used entries are recorded: with a count of 3 these are three groups of four
        // values, not sixteen.
        for (uint32_t i = 0; i < count; ++i)
            payload(buffers[i], sizes[i], offsets[i], bindings[i]);
        payload(size);
        // One block of data for all the buffers, of which sizes and offsets describe the parts.
        payload.Block(source, size);
    }
    void Execute(GfxDevice& device) const;
};

template <>
struct GfxCommand<kGfxCmd_UpdateComputeResources>
{
    ComputeResourceBindings bindings;

    void VisitPayload(auto& payload)
    {
        // Records a count and then any number of arrays of that length. The fold over the comma
        // runs from left to right, so the arrays have the same order for writing and for reading.
        const auto visit = [&payload](uint32_t& count, auto&... arrays)
        {
            payload(count);
            (payload.Array(arrays, count, 4), ...);
        };
        // Bound by position, not by name. If the members of ComputeResourceBindings change places,
        // these names must follow, or the calls below use the wrong group.
        auto& [textures, samplers, buffers, writes] = bindings;
        visit(textures.count, textures.textures, textures.dimensions, textures.bindings, textures.samplers);
        visit(samplers.count, samplers.samplers, samplers.bindings);
        visit(buffers.count, buffers.buffers, buffers.bindings, buffers.counters);
        visit(writes.count, writes.buffers, writes.textures, writes.dimensions, writes.mips, writes.bindings,
              writes.counters);
    }
    void Execute(GfxDevice& device) const { device.UpdateComputeResources(bindings); }
};

// --- Names, events, plug-ins ---

/// The length counts the end, too.
template <auto Operation, class Object>
struct SetNameCommand
{
    Object object;
    uint32_t nameSize;
    const char* name;

    void VisitPayload(auto& payload)
    {
        payload.Record(object, nameSize);
        // The end is copied too, so the device can use the text as a C string right from the
        // queue. For "Sky", nameSize is 4.
        payload.Bytes(name, nameSize);
    }
    // The kind of object picks the overload of ForRealDevice, so one body serves textures,
    // surfaces, buffers and programs. Naming an object must come after its creation in the queue.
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

// The one destination that has a path.
constexpr uint32_t kCaptureToFile = 2;

template <void (GfxDevice::*Operation)(uint32_t, const char*)>
struct CaptureCommand
{
    uint32_t destination;
    uint32_t pathSize;
    const char* path;

    void VisitPayload(auto& payload)
    {
        payload(destination);
        // For other destinations the record ends here, and neither a size nor a path is read back.
        if (destination != kCaptureToFile)
            return;
        payload(pathSize);
        payload.Bytes(path, pathSize);
    }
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

// The profiler sees the events on the thread that carries them out. If that is the client's own, the caller has told it
// already.
template <>
struct GfxCommand<kGfxCmd_BeginProfileEvent>
{
    ProfilerMarker* marker;
    uint32_t value; ///< no device reads it

    void VisitPayload(auto& payload) { payload(marker, value); }
    // This overload is for a device alone and leaves the profiler out. The one for the worker
    // begins the sample and then calls this one.
    void Execute(GfxDevice& device) const { device.BeginProfileEvent(marker, 0); }
    void Execute(GfxDeviceWorker& worker) const;
};
template <>
struct GfxCommand<kGfxCmd_EndProfileEvent>
{
    ProfilerMarker* marker;

    void VisitPayload(auto& payload) { payload(marker); }
    // Also called by the overload for the worker, which ends the profiler's sample afterwards.
    void Execute(GfxDevice& device) const { device.EndProfileEvent(marker); }
    void Execute(GfxDeviceWorker& worker) const;
};

template <>
struct GfxCommand<kGfxCmd_InvokeWithDevice>
{
    DeviceCallback callback;
    void* userData;

    void VisitPayload(auto& payload)
    {
        // A local that is recorded as 1 and not kept. Execute passes 1 by itself, as there is a
        // single device.
        size_t count = 1;
        payload(count, callback, userData);
    }
    void Execute(GfxDevice& device) const { callback(&device, 1, userData); }
};

template <>
struct GfxCommand<kGfxCmd_InvokeFrameCallbacks>
{
    size_t count;
    const DeviceCallback* callbacks;

    void VisitPayload(auto& payload)
    {
        payload(count);
        // A copy of the list, so the client may add or remove callbacks while the frame is still
        // queued.
        payload.Array(callbacks, count);
    }
    void Execute(GfxDevice& device) const
    {
        // Called in the order of the list, with null in place of user data.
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

    void VisitPayload(auto& payload)
    {
        payload(callback, eventID, flags, size);
        // The size decides what source is. With 16, that many bytes are copied and the caller's
        // memory is free again; with 0, the pointer itself is recorded and what it points to must
        // live until the callback has run.
        if (size > 0)
            payload.Bytes(source, size);
        else
            payload(source);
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

    void VisitPayload(auto& payload) { payload(callback, record); }
    void Execute(GfxDevice& device) const
    {
        // The translation is made in a copy, since the record is const. Only the surface needs it
        // here; the other members go on as they are.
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

    void VisitPayload(auto& payload) { payload(callback, record); }
    void Execute(GfxDevice& device) const
    {
        // The device gets a copy that it may change, while the record stays as it was written.
        PluginTextureUpdate own = record;
        device.IssuePluginCustomTextureUpdate(callback, own);
    }
};

/// Holds a reference.
template <>
struct GfxCommand<kGfxCmd_CreateGPUFence>
{
    GraphicsFence* fence;
    uint32_t type;
    uint32_t stage;

    void VisitPayload(auto& payload) { payload(fence, type, stage); }
    void Execute(GfxDevice& device) const
    {
        device.CreateGPUFence(fence, type, stage);
        // Released only after the device has used the fence. The client may have dropped its own
        // reference long before.
        fence->Release();
    }
};
template <>
struct GfxCommand<kGfxCmd_WaitOnGPUFence>
{
    // This command holds a reference of its own, too, which Execute gives back after the wait is
    // set up. Creation and wait each need one, as either may be the last user.
    GraphicsFence* fence;
    uint32_t stage;

    void VisitPayload(auto& payload) { payload(fence, stage); }
    void Execute(GfxDevice& device) const
    {
        device.WaitOnGPUFence(fence, stage);
        fence->Release();
    }
};

// --- Graphics jobs ---

/// Has jobs that the real device runs itself. Holds a reference to each, and to their shared data, which may be null.
template <>
struct GfxCommand<kGfxCmd_ExecuteDeviceJobs>
{
    int32_t count;
    GfxDevice::DeviceJobFunction function;
    // Each entry carries a reference that Execute releases after the device call, so the recorder
    // must have taken one for every job.
    SharedObject* const* jobs;
    SharedObject* sharedData;
    JobFence fence;
    bool isSRGBWrite;
    BuiltinShaderParams params;

    void VisitPayload(auto& payload)
    {
        payload.Record(count, function, sharedData, fence, params, isSRGBWrite);
        // The array is empty for a negative count, and the release loop in Execute then does
        // nothing either.
        payload.Array(jobs, std::max(count, 0));
    }
    void Execute(GfxDevice& device) const;
};

/// Carries out the commands of a job at this place.
template <>
struct GfxCommand<kGfxCmd_RunCommandQueue>
{
    // Just the pointer is recorded. The queue must stay alive until its commands have been run,
    // and these take effect between the commands before and after this one.
    ThreadedStreamBuffer* queue;

    void VisitPayload(auto& payload) { payload(queue); }
    void Execute(GfxDeviceWorker& worker) const;
};

/// The end of a job's commands.
template <>
struct GfxCommand<kGfxCmd_ReleaseClientDevice>
{
    // Must be the last command of the job's queue, as reading stops behind it.
    static constexpr bool kEndsQueue = true;

    // Goes back to the pool when the command runs, so nobody may record with this client
    // afterwards.
    GfxDeviceClient* client;

    void VisitPayload(auto& payload) { payload(client); }
    void Execute(GfxDeviceWorker& worker) const;
};
