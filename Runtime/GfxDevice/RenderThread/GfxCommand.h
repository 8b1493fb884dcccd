#pragma once

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/GfxDevice/RenderThread/ClientRecords.h"
#include "Runtime/Graphics/TextureSamplerDesc.h"
#include "Runtime/Threads/ThreadedStreamBuffer.h"

#include <algorithm>

// The commands through which the client device speaks to the render thread. A command is a plain struct. In the stream
// stand its number, then its bytes, then what its pointers lead to as far as VisitData says so; the render thread turns
// those pointers to where the data is now. So a command's contents are written down once, for both sides:
//
//     template <>
//     struct GfxCommand<kGfxCmd_SetTextures>
//     {
//         ShaderType shaderType;
//         int32_t count;
//         const GfxTextureParam* textures;
//
//         void VisitData(auto& data) { data(textures, count); }
//         void Execute(GfxDevice& device) const { device.SetTextures(shaderType, count, textures); }
//     };
//
// Execute runs on the thread that owns the real device. That may also be the client's own: then the command never goes
// through the stream. Commands that concern the render thread itself take its worker instead.

class GfxDeviceWorker;

/// Operations whose arguments are all that there is to say: see DeviceCall.
// clang-format off
#define GFX_DEVICE_CALLS(CALL) \
    CALL(InvalidateState, 10001) \
    CALL(SetMaxPendingFrames, 10002) \
    CALL(Clear, 10003) \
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
    CALL(SetStereoConstantBuffers, 10044) \
    CALL(PutAllGeometryJobFences, 10045) \
    CALL(WaitForRenderJobs, 10046) \
    CALL(ReservedBufferOp, 10047) \
    CALL(AllocateTransientGeometry, 10049) \
    CALL(ScheduleGeometryJobsWithFence, 10052) \
    CALL(AddSetPassCallStat, 10054) \
    CALL(AddShadowCasterStat, 10055) \
    CALL(ReleaseSharedMeshData, 10056) \
    CALL(ReleaseSharedByteArray, 10057) \
    CALL(ReleaseSharedObject, 10058) \
    CALL(UpdateSkinBoneBuffer, 10059) \
    CALL(CreateRenderSurfaceView, 10064) \
    CALL(ReleaseRenderSurfaceView, 10065) \
    CALL(SetColorSurfaceFlag, 10066) \
    CALL(SetDepthSurfaceFlag, 10067) \
    CALL(SetColorSurfaceParams, 10068) \
    CALL(SetDepthSurfaceParams, 10069) \
    CALL(ScaleRenderSurface, 10070) \
    CALL(DestroyRenderSurfacePlatform, 10072) \
    CALL(SetDynamicResolutionScale, 10073) \
    CALL(ResolveColorSurface, 10076) \
    CALL(ResolveDepthSurface, 10077) \
    CALL(SetRenderSurfaceFlags, 10079) \
    CALL(GenerateMips, 10080) \
    CALL(RegisterNativeTexture, 10081) \
    CALL(UpdateNativeTexture, 10082) \
    CALL(ReleaseTextureResource, 10083) \
    CALL(DeleteTexture, 10090) \
    CALL(CopyTexture, 10093) \
    CALL(CopyTextureSlice, 10094) \
    CALL(CopyTextureRegion, 10095) \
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
    CALL(GrabIntoRenderTexture, 10117) \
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
    CALL(MarkLateLatchMatrixShaderPropertyID, 10206) \
    CALL(UnmarkLateLatchMatrix, 10207) \
    CALL(NextSubPass, 10209) \
    CALL(EndRenderPass, 10210) \
    CALL(QueueAsyncUpload, 10221) \
    CALL(CompleteAsyncUpload, 10222) \
    CALL(SetExecutionQueue, 10223) \
    CALL(SetOpaqueDeviceValue, 10226) \
    CALL(FrameAsyncHook, 10228) \
    CALL(CreateGpuProgramParams, 10229) \
    CALL(EndFrameCapture, 10232)

/// Numbers that are missing here and above mean nothing.
enum GfxCommandID : uint32_t
{
#define CALL(Name, number) kGfxCmd_##Name = number,
    GFX_DEVICE_CALLS(CALL)
#undef CALL
    kGfxCmd_ClearImpl = 10004,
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
    kGfxCmd_CreateColorRenderSurfacePlatformFrom = 10061,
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
    kGfxCmd_BeginRenderPass = 10208,
    kGfxCmd_ExecuteDeviceJobs = 10211,
    kGfxCmd_RunCommandQueue = 10212,
    kGfxCmd_ReleaseClientDevice = 10214,
    kGfxCmd_SetTextureName = 10216,
    kGfxCmd_SetRenderSurfaceName = 10217,
    kGfxCmd_SetBufferName = 10218,
    kGfxCmd_SetGpuProgramName = 10219,
    kGfxCmd_SetActiveDisplayImpl = 10220,
    kGfxCmd_CreateGPUFence = 10224,
    kGfxCmd_WaitOnGPUFence = 10225,
    kGfxCmd_BeginFrameCapture = 10231,
    kGfxCmd_CaptureNextFrame = 10233
};
// clang-format on
constexpr uint32_t kFirstGfxCommand = 10001;
constexpr uint32_t kLastGfxCommand = 10233;

template <GfxCommandID ID>
struct GfxCommand;

// --- Commands that only call an operation ---

/// Arrays that are passed by reference.
template <class T, size_t N>
struct StoredArray
{
    StoredArray(const T (&source)[N]) { std::copy_n(source, N, values); }
    T values[N];
};
template <class T, size_t N>
const T (&ForRealDevice(GfxDevice&, const StoredArray<T, N>& array))[N]
{
    return array.values;
}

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

/// What std::tuple would be, if it could be copied as bytes.
template <class... T>
struct Arguments
{
    template <class Function, class... Before>
    auto Pass(GfxDevice&, Function function, const Before&... before) const
    {
        return function(before...);
    }
};
template <class First, class... Rest>
struct Arguments<First, Rest...>
{
    Arguments(const First& inFirst, const Rest&... inRest) : first(inFirst), rest(inRest...) {}

    template <class Function, class... Before>
    auto Pass(GfxDevice& device, Function function, const Before&... before) const
    {
        return rest.Pass(device, function, before..., ForRealDevice(device, first));
    }

    First first;
    [[no_unique_address]] Arguments<Rest...> rest;
};

template <auto Operation, class Type = decltype(Operation)>
struct DeviceCall;
template <auto Operation, class Result, class... Parameters>
struct DeviceCall<Operation, Result (GfxDevice::*)(Parameters...)>
{
    explicit DeviceCall(Parameters... parameters) : arguments(parameters...) {}

    void Execute(GfxDevice& device) const
    {
        arguments.Pass(device, [&](const auto&... passed) { (device.*Operation)(passed...); });
    }

    [[no_unique_address]] Arguments<typename StoredArgument<Parameters>::Type...> arguments;
};

#define CALL(Name, number)                                                                                             \
    template <>                                                                                                        \
    struct GfxCommand<kGfxCmd_##Name> : DeviceCall<&GfxDevice::Name>                                                   \
    {                                                                                                                  \
        using DeviceCall::DeviceCall;                                                                                  \
    };
GFX_DEVICE_CALLS(CALL)
#undef CALL

// --- Writing and reading ---

// Data stands behind the command in one piece, each array where its elements want to lie. When that would take more
// than the stream allows, the arrays follow one by one in chunks instead.

constexpr uint32_t kCommandDataAlignment = 16;

/// Visits a command's data with its place in that piece.
template <class Function>
class CommandDataLayout
{
public:
    explicit CommandDataLayout(Function function) : m_Function(function) {}

    template <class T>
    void operator()(const T*& data, size_t count)
    {
        // Bytes may be anything.
        constexpr size_t kAlignment = std::is_void_v<T> || sizeof(Element<T>) == 1 ? 8 : alignof(Element<T>);
        static_assert(kAlignment <= kCommandDataAlignment && std::is_trivially_copyable_v<Element<T>>);
        if (!data || count == 0)
        {
            data = nullptr;
            return;
        }
        m_Size = (m_Size + kAlignment - 1) & ~(kAlignment - 1);
        const size_t size = count * sizeof(Element<T>);
        const void* pointer = data;
        m_Function(pointer, m_Size, size);
        data = static_cast<const T*>(pointer);
        m_Size += size;
    }
    size_t GetSize() const { return m_Size; }

private:
    template <class T>
    using Element = std::conditional_t<std::is_void_v<T>, char, T>;

    Function m_Function;
    size_t m_Size = 0;
};

template <class Command>
concept HasCommandData = requires(Command& command, CommandDataLayout<void (*)(const void*&, size_t, size_t)>& data)
{
    command.VisitData(data);
};

template <class Command, class Function>
size_t VisitCommandData(Command& command, Function function)
{
    CommandDataLayout<Function> layout(function);
    command.VisitData(layout);
    return layout.GetSize();
}
template <class Command>
size_t GetCommandDataSize(Command& command)
{
    return VisitCommandData(command, [](const void*&, size_t, size_t) {});
}

/// The stream counts in 32 bits.
template <class Function>
void ForEachStreamPiece(size_t size, Function function)
{
    constexpr size_t kMost = 1 << 30;
    for (size_t done = 0; done < size; done += kMost)
        function(done, uint32_t(std::min(size - done, kMost)));
}

template <GfxCommandID ID>
void WriteGfxCommand(ThreadedStreamBuffer& stream, GfxCommand<ID>& command)
{
    stream.WriteValue(ID);
    if constexpr (!std::is_empty_v<GfxCommand<ID>>)
        stream.WriteValue(command);
    if constexpr (HasCommandData<GfxCommand<ID>>)
    {
        const size_t size = GetCommandDataSize(command);
        if (size > stream.GetFlushThreshold())
        {
            VisitCommandData(command,
                             [&](const void*& data, size_t, size_t dataSize)
                             {
                                 ForEachStreamPiece(
                                     dataSize, [&](size_t offset, uint32_t piece)
                                     { stream.WriteStreamingData(static_cast<const char*>(data) + offset, piece); });
                             });
        }
        else if (size > 0)
        {
            auto* place = static_cast<char*>(stream.GetWriteSpace(uint32_t(size), kCommandDataAlignment));
            VisitCommandData(command, [&](const void*& data, size_t offset, size_t dataSize)
                             { memcpy(place + offset, data, dataSize); });
        }
    }
}

/// Turns the command's pointers to the data. `buffer` takes what does not lie in the stream.
template <class Command>
void ReadGfxCommandData(ThreadedStreamBuffer& stream, Command& command, dynamic_array<uint8_t>& buffer)
{
    const size_t size = GetCommandDataSize(command);
    if (size == 0)
        return;
    const char* place;
    if (size > stream.GetFlushThreshold())
    {
        buffer.resize_uninitialized(size);
        VisitCommandData(command,
                         [&](const void*&, size_t offset, size_t dataSize)
                         {
                             ForEachStreamPiece(dataSize, [&](size_t done, uint32_t piece)
                                                { stream.ReadStreamingData(buffer.data() + offset + done, piece); });
                         });
        place = reinterpret_cast<const char*>(buffer.data());
    }
    else
        place = static_cast<const char*>(stream.GetReadData(uint32_t(size), kCommandDataAlignment));
    VisitCommandData(command, [&](const void*& data, size_t offset, size_t) { data = place + offset; });
}
