/*
 * Numbers the render commands and turns their arguments into bytes of a ThreadedStreamBuffer and
 * back. WriteGfxCommand puts down the number and lets the command visit a GfxPayloadWriter; on the
 * other side the same visit with a GfxPayloadReader fills an empty command, which can then be
 * executed. Commands that merely forward to a GfxDevice method are generated from two lists:
 * DeviceCall keeps their arguments in a tuple and exchanges client records for real objects when
 * it executes. The reader has to outlive Execute, because array pointers in the command lead into
 * the reader's copies.
 */
#pragma once

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/GfxDevice/RenderThread/ClientRecords.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/ThreadedStreamBuffer.h"

#include <algorithm>
#include <tuple>

// The commands through which the client device speaks to the render thread. In the stream stands a command's number,
// then what its VisitPayload names, in that order: it serves the writer and the reader, so that they cannot disagree.
//
//     template <>
//     struct GfxCommand<kGfxCmd_SetTextures>
//     {
//         ShaderType shaderType;
//         int32_t count;
//         const GfxTextureParam* textures;
//
//         void VisitPayload(auto& payload)
//         {
//             payload(shaderType, count);
//             payload.Array(textures, count);
//         }
//         void Execute(GfxDevice& device) const { device.SetTextures(shaderType, count, textures); }
//     };
//
// Execute runs on the thread that owns the real device. That may also be the client's own: then the command never goes
// through the stream. Commands that concern the render thread itself take its worker instead.

/// Operations that are recorded as nothing but their arguments: see DeviceCall.
// clang-format off
#define GFX_DEVICE_CALLS(CALL) \
    CALL(InvalidateState, 10001) \
    CALL(SetMaxPendingFrames, 10002) \
    CALL(SetUserBackfaceMode, 10005) \
    CALL(SetForceCullMode, 10006) \
    CALL(SetInvertProjectionMatrix, 10007) \
    CALL(RenderTargetBarrier, 10008) \
    CALL(SetBlendState, 10013) \
    CALL(SetDepthState, 10014) \
    CALL(SetStencilState, 10015) \
    CALL(SetRasterState, 10016) \
    CALL(SetSRGBWrite, 10017) \
    CALL(SetWorldMatrix, 10018) \
    CALL(SetViewMatrix, 10019) \
    CALL(SetProjectionMatrix, 10020) \
    CALL(UpdateViewProjectionMatrix, 10021) \
    CALL(SetStereoMatrix, 10022) \
    CALL(SetStereoTarget, 10023) \
    CALL(SetStereoActiveEye, 10024) \
    CALL(SaveStereoConstants, 10025) \
    CALL(RestoreStereoConstants, 10026) \
    CALL(SetOddNegativeScale, 10027) \
    CALL(SetViewport, 10028) \
    CALL(SetStereoViewport, 10029) \
    CALL(SetStereoScissor, 10030) \
    CALL(SetScissorRect, 10031) \
    CALL(DisableScissor, 10032) \
    CALL(SetTextureParams, 10035) \
    CALL(DestroySubProgram, 10039) \
    CALL(PutAllGeometryJobFences, 10045) \
    CALL(WaitForRenderJobs, 10046) \
    CALL(ReservedBufferOp, 10047) \
    CALL(AddSetPassCallStat, 10054) \
    CALL(AddShadowCasterStat, 10055) \
    CALL(ReleaseSharedMeshData, 10056) \
    CALL(ReleaseSharedByteArray, 10057) \
    CALL(ReleaseSharedObject, 10058) \
    CALL(UpdateSkinBoneBuffer, 10059) \
    CALL(SetColorSurfaceFlag, 10066) \
    CALL(SetDepthSurfaceFlag, 10067) \
    CALL(SetColorSurfaceParams, 10068) \
    CALL(SetDepthSurfaceParams, 10069) \
    CALL(ScaleRenderSurface, 10070) \
    CALL(DestroyRenderSurfacePlatform, 10072) \
    CALL(SetDynamicResolutionScale, 10073) \
    CALL(ResolveColorSurface, 10076) \
    CALL(GenerateMips, 10080) \
    CALL(ReleaseTextureResource, 10083) \
    CALL(DeleteTexture, 10090) \
    CALL(CopyTexture, 10093) \
    CALL(BeginFrame, 10097) \
    CALL(EndFrame, 10098) \
    CALL(SetSwapInterval, 10102) \
    CALL(Flush, 10104) \
    CALL(ImmediateVertex, 10107) \
    CALL(ImmediateNormal, 10108) \
    CALL(ImmediateColor, 10109) \
    CALL(ImmediateTexCoordAll, 10110) \
    CALL(ImmediateTexCoord, 10111) \
    CALL(ImmediateBegin, 10113) \
    CALL(ImmediateEnd, 10114) \
    CALL(BeginFrameStats, 10119) \
    CALL(EndFrameStats, 10120) \
    CALL(SynchronizeStats, 10121) \
    CALL(SetGlobalDepthBias, 10122) \
    CALL(SetWireframe, 10123) \
    CALL(SetDeviceStateValue, 10124) \
    CALL(ClearDeviceStateValue, 10125) \
    CALL(DeleteBuffer, 10128) \
    CALL(DrawBuffers, 10132) \
    CALL(CopyRenderSurfaceDesc, 10149) \
    CALL(IssuePluginEvent, 10163) \
    CALL(ExecutePluginCallback, 10167) \
    CALL(SetBufferCounterValue, 10170) \
    CALL(CopyBufferCounter, 10171) \
    CALL(CopyBuffer, 10173) \
    CALL(SetRandomWriteTargetTexture, 10178) \
    CALL(SetRandomWriteTargetBuffer, 10179) \
    CALL(ClearRandomWriteTargets, 10180) \
    CALL(PrepareComputeProgram, 10187) \
    CALL(DispatchComputeProgram, 10189) \
    CALL(DispatchComputeProgramIndirect, 10190) \
    CALL(DrawProcedural, 10191) \
    CALL(DrawProceduralIndirect, 10192) \
    CALL(DrawProceduralIndexed, 10193) \
    CALL(DrawProceduralIndexedIndirect, 10194) \
    CALL(DestroyGpuProgram, 10196) \
    CALL(SetDrawFlag, 10197) \
    CALL(ResetDrawState, 10198) \
    CALL(SetSinglePassStereo, 10199) \
    CALL(SetInstanceMultiplier, 10200) \
    CALL(SetFoveatedRenderingMode, 10201) \
    CALL(ConfigureFoveatedRendering, 10202) \
    CALL(SetPerRendererParams, 10204) \
    CALL(SetLateLatchProjectionMatrices, 10205) \
    CALL(UnmarkLateLatchMatrix, 10207) \
    CALL(NextSubPass, 10209) \
    CALL(EndRenderPass, 10210) \
    CALL(QueueAsyncUpload, 10221) \
    CALL(CompleteAsyncUpload, 10222) \
    CALL(SetExecutionQueue, 10223) \
    CALL(FrameAsyncHook, 10228) \
    CALL(CreateGpuProgramParams, 10229) \
    CALL(EndFrameCapture, 10232)

/// The same, but their arguments stand in one record, like the members of a struct.
#define GFX_DEVICE_RECORD_CALLS(CALL) \
    CALL(Clear, 10003) \
    CALL(SetStereoConstantBuffers, 10044) \
    CALL(AllocateTransientGeometry, 10049) \
    CALL(ScheduleGeometryJobsWithFence, 10052) \
    CALL(CreateRenderSurfaceView, 10064) \
    CALL(ReleaseRenderSurfaceView, 10065) \
    CALL(ResolveDepthSurface, 10077) \
    CALL(SetRenderSurfaceFlags, 10079) \
    CALL(RegisterNativeTexture, 10081) \
    CALL(UpdateNativeTexture, 10082) \
    CALL(CopyTextureSlice, 10094) \
    CALL(CopyTextureRegion, 10095) \
    CALL(GrabIntoRenderTexture, 10117)

/// Numbers that are missing here and above mean nothing.
enum GfxCommandID : uint32_t
{
// Both lists are expanded twice, here into numbers and at the end of the file into GfxCommand
// specialisations, so a new entry gets both at once. Its name must be that of a GfxDevice method
// without overloads, since the method's address is taken by name alone.
#define CALL(Name, number) kGfxCmd_##Name = number,
    GFX_DEVICE_CALLS(CALL)
    GFX_DEVICE_RECORD_CALLS(CALL)
#undef CALL
    kGfxCmd_ClearImpl = 10004,
    // The commands from here on stand in neither list, so each needs a GfxCommand specialisation
    // written by hand.
    kGfxCmd_CreateBlendState = 10009,
    kGfxCmd_CreateDepthState = 10010,
    kGfxCmd_CreateStencilState = 10011,
    kGfxCmd_CreateRasterState = 10012,
    kGfxCmd_SetTextures = 10033,
    kGfxCmd_SetTexturesByID = 10034,
    kGfxCmd_SetShaderPropertiesCopied = 10036,
    kGfxCmd_SetShaderPropertiesShared = 10037,
    kGfxCmd_SetShadersMainThread = 10038,
    kGfxCmd_UpdateConstantBuffer = 10040,
    kGfxCmd_SetConstantBuffers = 10041,
    kGfxCmd_SetConstantBufferRanges = 10042,
    kGfxCmd_SubmitBufferUploads = 10043,
    kGfxCmd_PutGeometryJobFence = 10048,
    kGfxCmd_DrawVertexStreams = 10050,
    kGfxCmd_ScheduleGeometryJobs = 10051,
    kGfxCmd_CreateColorRenderSurfacePlatform = 10060,
    kGfxCmd_CreateColorRenderSurfacePlatformFrom = 10061,
    kGfxCmd_CreateDepthRenderSurfacePlatform = 10062,
    kGfxCmd_CreateDepthRenderSurfacePlatformFrom = 10063,
    kGfxCmd_RegisterRenderSurfaceTexture = 10071,
    kGfxCmd_DiscardContents = 10074,
    kGfxCmd_SetRenderTargets = 10075,
    kGfxCmd_SetBackBufferColorDepthSurface = 10078,
    kGfxCmd_UploadTexture2D = 10084,
    kGfxCmd_UploadTextureSubData2D = 10085,
    kGfxCmd_UploadTextureCube = 10086,
    kGfxCmd_UploadTexture3D = 10087,
    kGfxCmd_UploadTexture2DArray = 10088,
    kGfxCmd_UploadTextureCubeArray = 10089,
    kGfxCmd_GetSparseTextureTileSize = 10091,
    kGfxCmd_UploadSparseTextureTile = 10092,
    kGfxCmd_PollCompletedFrames = 10096,
    kGfxCmd_InvokeWithDevice = 10099,
    kGfxCmd_PresentFrame = 10100,
    kGfxCmd_InvokeFrameCallbacks = 10101,
    kGfxCmd_FinishRendering = 10105,
    kGfxCmd_InsertCPUFence = 10106,
    kGfxCmd_ImmediateVertices = 10112,
    kGfxCmd_ReadbackImage = 10115,
    kGfxCmd_ReadPixels = 10116,
    kGfxCmd_SetGraphicsContext = 10118,
    kGfxCmd_Quit = 10126,
    kGfxCmd_UpdateBuffer = 10127,
    kGfxCmd_UpdateBufferImmediate = 10129,
    kGfxCmd_EndBufferWrite = 10130,
    kGfxCmd_UpdateBufferRanges = 10131,
    kGfxCmd_DrawBuffersWithArgs = 10134,
    kGfxCmd_DrawBuffersWithArgsByID = 10135,
    kGfxCmd_DrawBuffersIndirect = 10136,
    kGfxCmd_DrawBuffersIndirectByID = 10137,
    kGfxCmd_DynamicVBOReleaseChunk = 10138,
    kGfxCmd_DynamicVBODrawChunk = 10139,
    kGfxCmd_DynamicVBOReleaseBuffers = 10140,
    kGfxCmd_AllocRenderSurface = 10148,
    kGfxCmd_DeallocRenderSurface = 10150,
    kGfxCmd_ReleaseThreadOwnership = 10151,
    kGfxCmd_AcquireThreadOwnership = 10152,
    kGfxCmd_BeginProfileEvent = 10153,
    kGfxCmd_EndProfileEvent = 10154,
    kGfxCmd_IssuePluginCustomTextureUpdate = 10164,
    kGfxCmd_InsertCustomMarkerCallbackAndData = 10165,
    kGfxCmd_InsertCustomMarkerCallback = 10166,
    kGfxCmd_UpdateBufferData = 10168,
    kGfxCmd_ReadBufferData = 10169,
    kGfxCmd_UpdateBufferWithFence = 10172,
    kGfxCmd_CreateAsyncReadbackData = 10174,
    kGfxCmd_DestroyAsyncReadbackData = 10175,
    kGfxCmd_RequestAsyncReadback = 10176,
    kGfxCmd_UpdateAsyncReadback = 10177,
    kGfxCmd_CreateComputeProgram = 10181,
    kGfxCmd_DestroyComputeProgram = 10182,
    kGfxCmd_ResolveComputeProgramResources = 10183,
    kGfxCmd_CreateComputeConstantBuffers = 10184,
    kGfxCmd_DestroyComputeConstantBuffers = 10185,
    kGfxCmd_UpdateComputeConstantBuffers = 10186,
    kGfxCmd_UpdateComputeResources = 10188,
    kGfxCmd_SetLateLatchData = 10203,
    kGfxCmd_MarkLateLatchMatrixShaderPropertyID = 10206,
    kGfxCmd_BeginRenderPass = 10208,
    kGfxCmd_ExecuteDeviceJobs = 10211,
    kGfxCmd_RunCommandQueue = 10212,
    kGfxCmd_ReleaseClientDevice = 10214,
    kGfxCmd_CreateGpuProgram = 10215,
    kGfxCmd_SetTextureName = 10216,
    kGfxCmd_SetRenderSurfaceName = 10217,
    kGfxCmd_SetBufferName = 10218,
    kGfxCmd_SetGpuProgramName = 10219,
    kGfxCmd_SetActiveDisplayImpl = 10220,
    kGfxCmd_CreateGPUFence = 10224,
    kGfxCmd_WaitOnGPUFence = 10225,
    kGfxCmd_SetOpaqueDeviceValue = 10226,
    kGfxCmd_BeginFrameCapture = 10231,
    kGfxCmd_CaptureNextFrame = 10233
};
// clang-format on
constexpr uint32_t kFirstGfxCommand = 10001;
// The bounds have to move along when a number is added beyond them. A number between them need not
// be a command: 10053, for one, is a gap.
constexpr uint32_t kLastGfxCommand = 10233;

// Left undefined on purpose of the lookup: recording a number that has no specialisation fails to
// compile.
template <GfxCommandID ID>
struct GfxCommand;

// --- Payloads ---

/// The alignment of the type in the stream, which has multiples of 4 and 8 alone.
template <class T>
constexpr uint32_t kPayloadAlignment = std::clamp<uint32_t>(alignof(T), 4, 8);

/// A flag or byte that stands alone takes four bytes.
template <class T>
constexpr bool kIsPayloadByte = std::is_same_v<T, bool> || std::is_same_v<T, uint8_t>;

// Lays the fields out as a struct would, but with no alignment above 8. A bool, a double and an
// int32_t lie at 0, 8 and 16 and end at 20, which is rounded up to 24 because the double makes the
// whole record a multiple of 8.
template <class... T>
constexpr uint32_t GetPayloadRecordSize()
{
    uint32_t end = 0;
    ((end = AlignUp(end, std::min<uint32_t>(alignof(T), 8)) + sizeof(T)), ...);
    return AlignUp(end, std::max({kPayloadAlignment<T>...}));
}

/// Calls the function with each field and its place in the record.
template <class Function, class... T>
void VisitPayloadRecord(Function function, T&... fields)
{
    // The places must come out as in GetPayloadRecordSize, or the last fields would reach past the
    // space that was asked for.
    uint32_t place = 0;
    ((place = AlignUp(place, std::min<uint32_t>(alignof(T), 8)), function(fields, place), place += sizeof(T)), ...);
}

/// Records the arguments of a command in the stream, from which a GfxPayloadReader takes them in the same order.
class GfxPayloadWriter
{
public:
    explicit GfxPayloadWriter(ThreadedStreamBuffer& stream) : m_Stream(stream) {}

    /// Records items that follow each other, each where it wants to lie.
    template <class... T>
    void operator()(const T&... items)
    {
        (WriteItem(items), ...);
    }
    /// Records items in one piece.
    template <class... T>
    void Record(const T&... fields)
    {
        // The fields travel as plain bytes, possibly to another thread. Of a pointer only the
        // address goes along, so what it points to has to live until the command is executed.
        static_assert((std::is_trivially_copyable_v<T> && ...));
        constexpr uint32_t kSize = GetPayloadRecordSize<T...>();
        auto* record = static_cast<uint8_t*>(m_Stream.GetWriteSpace(kSize, std::max({kPayloadAlignment<T>...})));
        // A size beyond the sum of the fields means gaps: a bool before an int32_t takes 8 bytes
        // for 5. The copies below don't touch the gaps, which would otherwise carry whatever the
        // stream's memory held before.
        if constexpr (kSize != (sizeof(T) + ...))
            memset(record, 0, kSize);
        // Copied bytewise because a type that wants an alignment of 16 may lie at a mere multiple
        // of 8 here.
        VisitPayloadRecord([&](const auto& field, uint32_t place) { memcpy(record + place, &field, sizeof(field)); },
                           fields...);
    }
    // The count is not recorded. VisitPayload must name it before the array, so that the reader
    // has it by the time it gets here.
    template <class T>
    void Array(const T* data, size_t count, uint32_t alignment = kPayloadAlignment<T>)
    {
        Write(data, count * sizeof(T), alignment);
    }
    /// An array behind its length.
    template <class T>
    void List(const dynamic_array<T>& list)
    {
        // The reader takes the length as a size_t, so what size() returns must be just as wide.
        WriteItem(list.size());
        Array(list.data(), list.size());
    }
    // An alignment of 4 is enough for any type here, since the reader moves the bytes to a place
    // aligned to 16 before they are used.
    template <class T>
    void Bytes(const T* data, size_t size)
    {
        Write(data, size, 4);
    }
    /// `fill` writes the data to where it belongs.
    template <class T, class Fill>
    void Bytes(const T*, size_t size, Fill fill)
    {
        // Up to the threshold, `fill` writes straight into the stream and a copy is saved. Larger
        // data never get one contiguous space there, so they are put together in temporary memory
        // and sent in pieces.
        if (size <= m_Stream.GetFlushThreshold())
            return fill(static_cast<uint8_t*>(m_Stream.GetWriteSpace(uint32_t(size))));
        dynamic_array<uint8_t> data(kMemTempAlloc);
        data.resize_uninitialized(size);
        fill(data.data());
        Stream(data.data(), size);
    }
    /// Records data that may be large, at the end of a payload. The render thread can begin with what comes before.
    template <class T>
    void Block(const T* data, size_t size)
    {
        // Goes with the ReleaseRead in the reader's Block: what came before is handed over here
        // and given back there, before either side deals with the block.
        m_Stream.SubmitWrite();
        Write(data, size, 4);
    }
    template <class T, class Fill>
    void Block(const T* data, size_t size, Fill fill)
    {
        m_Stream.SubmitWrite();
        Bytes(data, size, fill);
    }
    /// A block, or only a pointer to it when the owner keeps it.
    template <class T>
    void Upload(const T* data, size_t size, bool isKept)
    {
        // Only the address is recorded for kept data, so the owner must leave them in place until
        // the command has been executed. The reader decides by the same flag, which therefore has
        // to stand earlier in the payload, as does the size.
        if (isKept)
            WriteItem(data);
        else
            Block(data, size);
    }
    /// Records in chunks, even if the data are small.
    void Stream(const void* data, size_t size)
    {
        // What is written by a direct call must be read by a direct call of the reader's Stream:
        // its other operations choose between pieces and one contiguous read by the size, and
        // would take small data for the latter.
        ForEachPiece(size, [&](size_t begin, uint32_t piece)
                     { m_Stream.WriteStreamingData(static_cast<const char*>(data) + begin, piece); });
    }

    /// The stream counts in 32 bits.
    template <class Function>
    static void ForEachPiece(size_t size, Function function)
    {
        // A size of 2.5 GiB gives pieces of 1, 1 and 0.5 GiB; a size of 0 gives none. The reader
        // cuts with this same function, so the pieces match.
        constexpr size_t kMost = 1 << 30;
        for (size_t begin = 0; begin < size; begin += kMost)
            function(begin, uint32_t(std::min(size - begin, kMost)));
    }

private:
    // Only items that stand alone are widened; within a Record of several fields a bool keeps its
    // single byte. A uint16_t needs no case of its own, as its record is rounded up to 4 bytes
    // anyway.
    template <class T>
    void WriteItem(const T& item)
    {
        if constexpr (kIsPayloadByte<T>)
            Record(uint32_t(item));
        else
            Record(item);
    }
    // Has to choose as the reader's ReadCopy does: pieces above the threshold, one contiguous copy
    // up to it, and nothing at all for a size of 0, where `data` may be null.
    void Write(const void* data, size_t size, uint32_t alignment)
    {
        if (size > m_Stream.GetFlushThreshold())
            Stream(data, size);
        else if (size > 0)
            memcpy(m_Stream.GetWriteSpace(uint32_t(size), alignment), data, size);
    }

    ThreadedStreamBuffer& m_Stream;
};

/// The counterpart of GfxPayloadWriter, with the same operations: it fills in what it is given. Arrays are copied,
/// since waiting for more gives back what has been read; they last as long as the reader. Blocks are read where they
/// lie.
class GfxPayloadReader
{
public:
    explicit GfxPayloadReader(ThreadedStreamBuffer& stream) : m_Stream(stream) {}
    // A copy would free the same large allocations a second time, and pointers already given out
    // would still lead into the first reader.
    GfxPayloadReader(const GfxPayloadReader&) = delete;
    ~GfxPayloadReader()
    {
        // Small copies lie within the reader and go with it; just those with an allocation of
        // their own are freed.
        for (void* copy : m_LargeCopies)
            FreeWithLabel(copy, kMemTempAlloc);
    }

    template <class... T>
    void operator()(T&... items)
    {
        (ReadItem(items), ...);
    }
    template <class... T>
    void Record(T&... fields)
    {
        // Size and alignment come from the field types alone, so these must be the very types that
        // were written. A uint32_t read back as a size_t would shift everything behind it.
        auto* record = static_cast<const uint8_t*>(
            m_Stream.GetReadData(GetPayloadRecordSize<T...>(), std::max({kPayloadAlignment<T>...})));
        VisitPayloadRecord([&](auto& field, uint32_t place)
                           { memcpy(static_cast<void*>(&field), record + place, sizeof(field)); },
                           fields...);
    }
    // Leaves `data` null when the count is 0.
    template <class T>
    void Array(const T*& data, size_t count, uint32_t alignment = kPayloadAlignment<T>)
    {
        data = static_cast<const T*>(ReadCopy(count * sizeof(T), alignment));
    }
    // The elements are copied twice, first into the reader and then into the list, which can
    // therefore outlive the reader. An empty list is assigned the empty range from null to null.
    template <class T>
    void List(dynamic_array<T>& list)
    {
        size_t count;
        const T* elements;
        ReadItem(count);
        Array(elements, count);
        list.assign(elements, elements + count);
    }
    // `Fill` is accepted and ignored, so that one VisitPayload compiles for the writer, which
    // needs the function, and for the reader, which doesn't.
    template <class T, class... Fill>
    void Bytes(const T*& data, size_t size, Fill...)
    {
        data = static_cast<const T*>(ReadCopy(size, 4));
    }
    template <class T, class... Fill>
    void Block(const T*& data, size_t size, Fill...)
    {
        // Fields and arrays read so far have been copied out, so no pointer to them breaks here.
        // An earlier small block would be lost, as it lies in the stream itself: hence one block
        // to a payload, and at its end.
        m_Stream.ReleaseRead(); // it may need the room
        // Above the threshold the data came in pieces and have to be joined in a copy. Smaller
        // ones are used in place, which makes the pointer good only until the stream's room is
        // given back. An empty block is null.
        data = static_cast<const T*>(size > m_Stream.GetFlushThreshold() ? ReadCopy(size, 4)
                                     : size > 0                          ? m_Stream.GetReadData(uint32_t(size))
                                                                         : nullptr);
        m_HasBlock = true;
    }
    // Kept data are reached through the owner's pointer; the reader neither copies nor frees them.
    template <class T>
    void Upload(const T*& data, size_t size, bool isKept)
    {
        if (isKept)
            ReadItem(data);
        else
            Block(data, size);
    }
    // The pieces are joined in one allocation that belongs to the reader. For a size of 0 nothing
    // is read, yet `data` is not null, unlike with Array and Bytes.
    void Stream(const void*& data, size_t size)
    {
        void* const copy = Allocate(size);
        GfxPayloadWriter::ForEachPiece(size, [&](size_t begin, uint32_t piece)
                                       { m_Stream.ReadStreamingData(static_cast<char*>(copy) + begin, piece); });
        data = copy;
    }

    // True once Block has run, even if the block was empty or had to be copied. It tells whoever
    // executes the command that its data may still lie in the stream, so their room must not be
    // given back before Execute is done.
    bool HasBlock() const { return m_HasBlock; }

private:
    // Undoes the widening of WriteItem: four bytes are taken from the stream, and the value is
    // narrowed again.
    template <class T>
    void ReadItem(T& item)
    {
        if constexpr (kIsPayloadByte<T>)
        {
            uint32_t value;
            Record(value);
            item = T(value);
        }
        else
            Record(item);
    }
    // Mirrors the writer's Write case by case. The copy is what lets a pointer survive further
    // reads, each of which may give the stream's room back to the writer.
    const void* ReadCopy(size_t size, uint32_t alignment)
    {
        const void* data = nullptr;
        if (size > m_Stream.GetFlushThreshold())
            Stream(data, size);
        else if (size > 0)
            data = memcpy(Allocate(size), m_Stream.GetReadData(uint32_t(size), alignment), size);
        return data;
    }
    // Takes small copies from the reader's own buffer, which spares an allocation. After 100
    // bytes, 1888 of the 2000 are left, so a request for 1900 gets an allocation of its own, while
    // the rest of the buffer stays available to smaller ones.
    void* Allocate(size_t size)
    {
        if (size > sizeof(m_Copies) - m_CopiesSize)
            return m_LargeCopies.emplace_back(AllocateWithLabel(size, 16, kMemTempAlloc));
        void* const place = m_Copies + m_CopiesSize;
        // Rounding keeps the next place aligned to 16: 100 bytes move it to 112. The upper bound
        // keeps the subtraction above from wrapping around, should the buffer's size ever be no
        // multiple of 16.
        m_CopiesSize = std::min(RoundUp(m_CopiesSize + size, 16), sizeof(m_Copies));
        return place;
    }

    ThreadedStreamBuffer& m_Stream;
    bool m_HasBlock = false;
    // Bytes of m_Copies given out so far, rounded up to 16. It only grows: single copies are not
    // returned.
    size_t m_CopiesSize = 0;
    // Copies that didn't fit into m_Copies, owned by the reader until its destructor.
    dynamic_array<void*> m_LargeCopies{kMemTempAlloc};
    alignas(16) uint8_t m_Copies[2000];
};

// Lets a command without arguments leave VisitPayload out. The check is silent: a command whose
// method has another name is recorded as its bare number.
template <class Command, class Payload>
concept HasGfxPayload = requires(Command& command, Payload& payload)
{
    command.VisitPayload(payload);
};

// The command is not const because VisitPayload also serves the reader, which writes into the
// fields. This function does not submit the finished command itself; that is up to the caller.
template <GfxCommandID ID>
void WriteGfxCommand(ThreadedStreamBuffer& stream, GfxCommand<ID>& command)
{
    GfxPayloadWriter payload(stream);
    // The number takes 4 bytes in front of every payload, so it can be read before the command's
    // type is known.
    payload(ID);
    if constexpr (HasGfxPayload<GfxCommand<ID>, GfxPayloadWriter>)
        command.VisitPayload(payload);
}

// --- Commands that only call an operation ---

/// Arrays that are passed by reference.
template <class T, size_t N>
struct StoredArray
{
    // The default constructor lets the reader make an empty array to fill. The other one is
    // implicit, so that the tuple in DeviceCall can be built straight from the caller's array,
    // which could not be a tuple element that is copied.
    StoredArray() = default;
    StoredArray(const T (&source)[N]) { std::copy_n(source, N, values); }
    T values[N];
};
// Turns the stored copy back into the array reference that the device's method expects. It is more
// specialised than the general ForRealDevice and so wins over it.
template <class T, size_t N>
const T (&ForRealDevice(GfxDevice&, const StoredArray<T, N>& array))[N]
{
    return array.values;
}

// References and const are dropped so that the command holds values: a reference to a caller's
// local matrix would dangle by the time another thread executes the command. Pointers stay
// pointers, and their targets must last.
template <class T>
struct StoredArgument
{
    using Type = std::remove_cvref_t<T>;
};
template <class T, size_t N>
struct StoredArgument<const T (&)[N]>
{
    using Type = StoredArray<T, N>;
};

template <auto Operation, class Type = decltype(Operation)>
struct DeviceCall;
// Takes the method's signature apart, so the recorded types follow the declaration in GfxDevice by
// themselves. A const method would not match this pattern.
template <auto Operation, class Result, class... Parameters>
struct DeviceCall<Operation, Result (GfxDevice::*)(Parameters...)>
{
    DeviceCall() = default;
    // For a method without parameters this would be a second default constructor; the condition
    // rules it out.
    explicit DeviceCall(Parameters... parameters) requires(sizeof...(Parameters) > 0) : arguments(parameters...) {}

    // Each argument becomes an item of its own, so a bool takes 4 bytes. With no arguments the
    // payload is called with nothing and stays empty.
    void VisitPayload(auto& payload) { std::apply(payload, arguments); }
    void Execute(GfxDevice& device) const
    {
        // Client records are exchanged here and not while recording, because the render thread
        // fills in `real` only as it gets to the commands before this one. A result of the
        // operation is dropped.
        std::apply([&](const auto&... passed) { (device.*Operation)(ForRealDevice(device, passed)...); }, arguments);
    }

    std::tuple<typename StoredArgument<Parameters>::Type...> arguments;
};

// Differs in the layout alone: two bools and a float take 8 bytes as one record, but 12 as
// separate items. Execute and the arguments are inherited.
template <auto Operation>
struct DeviceRecordCall : DeviceCall<Operation>
{
    using DeviceCall<Operation>::DeviceCall;

    // Hides the base's version without being virtual, which works because WriteGfxCommand calls it
    // on the command's full type.
    void VisitPayload(auto& payload)
    {
        std::apply([&](auto&... fields) { payload.Record(fields...); }, this->arguments);
    }
};

// The number goes unused here, since the enumerator already carries it. The inherited constructors
// take the operation's own parameters, so recording a command looks like calling the method.
#define CALL(Name, number)                                                                                             \
    template <>                                                                                                        \
    struct GfxCommand<kGfxCmd_##Name> : DeviceCall<&GfxDevice::Name>                                                   \
    {                                                                                                                  \
        using DeviceCall::DeviceCall;                                                                                  \
    };
GFX_DEVICE_CALLS(CALL)
#undef CALL

#define CALL(Name, number)                                                                                             \
    template <>                                                                                                        \
    struct GfxCommand<kGfxCmd_##Name> : DeviceRecordCall<&GfxDevice::Name>                                             \
    {                                                                                                                  \
        using DeviceRecordCall::DeviceRecordCall;                                                                      \
    };
GFX_DEVICE_RECORD_CALLS(CALL)
#undef CALL
