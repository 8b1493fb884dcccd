/*
 * Does the work of a graphics device that needs no particular graphics API. It keeps matrices,
 * stereo state and depth bias, and builds quad indices, streamed draws and range updates from
 * basic calls such as CreateBuffer, BeginBufferWrite and DrawBuffersWithArgs. Matrix setters store
 * their value, flag the change and refresh or invalidate what is derived from it. Calls that take
 * a job fence wait for it before they touch the data. Geometry jobs, immediate mode and uploads
 * are passed on to helpers, and a few calls only log that they are not supported.
 */
#include "Runtime/GfxDevice/GfxDevice.h"

#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxDeviceImmediate.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Transform/TransformHierarchy.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace
{
ProfilerMarker s_ScheduleGeometryJobs("ScheduleGeometryJobs", kProfilerRender);
ProfilerMarker s_PutGeometryJobFence("PutGeometryJobFence", kProfilerRender);
ProfilerMarker s_PutAllGeometryJobFence("PutAllGeometryJobFence", kProfilerRender);
ProfilerMarker s_WaitForRenderJobs("WaitForRenderJobs", kProfilerRender);
} // namespace

// The helpers receive a device whose derived part is not built yet, so during construction they
// reach only this class's versions of virtual methods.
GfxDevice::GfxDevice(MemLabelId label) : m_MemLabel(label)
{
    m_StereoState.Init(nullptr, *this);
    m_Immediate = NewWithLabel<GfxDeviceImmediate>(m_MemLabel, *this);
}

// The derived part is gone by now. Buffers that need its DeleteBuffer are released earlier, by
// ReleaseSharedResources.
GfxDevice::~GfxDevice()
{
    DeleteWithLabel(m_FrameTiming, m_MemLabel);
    DeleteWithLabel(m_DynamicVBO, m_MemLabel);
    for (const TextureID texture : m_OwnedTextureIDs)
        ::FreeTextureID(texture);
    DeleteWithLabel(m_Immediate, m_MemLabel);
    GetMeshVertexFormatManager().ForgetDeclarations();
}

void GfxDevice::ReleaseSharedResources()
{
    DeleteWithLabel(m_Immediate, m_MemLabel);
    // Null, because the destructor deletes it again and InvalidateState tests it. Immediate mode
    // cannot be used from here on.
    m_Immediate = nullptr;
    // Only the buffers go; the object itself stays until the destructor.
    if (m_DynamicVBO)
        m_DynamicVBO->ReleaseBuffers();
    for (GfxBuffer** buffer :
         {&m_DefaultVertexBuffers[0], &m_DefaultVertexBuffers[1], &m_QuadIndexBuffers[0], &m_QuadIndexBuffers[1]})
        DeleteOwnBuffer(*buffer);
}

void GfxDevice::DeleteOwnBuffer(GfxBuffer*& buffer)
{
    if (!buffer)
        return;
    // The description goes with the buffer, so the ID is read first. It is freed only after the
    // buffer is deleted, so that no new resource gets it too early.
    const GfxBufferID id = buffer->GetDesc().id;
    DeleteBuffer(buffer);
    FreeGfxResourceID(id);
    // The caller's pointer is cleared, which makes a second call do nothing and lets
    // GetProceduralQuadIndexBuffer create a new buffer.
    buffer = nullptr;
}

// Forgets cached state after code outside the device may have changed it, as
// InsertCustomMarkerCallback does for plug-ins that say so.
void GfxDevice::InvalidateState()
{
    m_UserBackfaceMode = false;
    m_ForceCullMode = kCullUnknown;
    if (m_Immediate)
        m_Immediate->Reset();
}

void GfxDevice::SetCapsWord(uint32_t tier)
{
    constexpr uint32_t kLastTier = 2;
    const RenderManager* cameras = GetRenderManagerPtr();
    // The tier stays as it is while cameras render, so that one render does not mix two tiers.
    // Larger values are limited: 5 becomes 2.
    if (!cameras || !cameras->IsInsideRender())
        GetGraphicsCaps().m_ActiveTier = int32_t(std::min(tier, kLastTier));
}

uint64_t GfxDevice::GetBackBufferColorSurfaceHandle()
{
    // Zero when there is no back buffer.
    return m_BackBufferColor ? reinterpret_cast<uintptr_t>(m_BackBufferColor->resolveSurface) : 0;
}

// --- Transforms ---

bool GfxDevice::SetInvertProjectionMatrix(bool invert)
{
    // The result tells the caller whether anything changed.
    if (m_InvertProjectionMatrix == invert)
        return false;
    m_InvertProjectionMatrix = invert;
    m_TransformChangedFlags |= kProjectionChanged;
    m_BuiltinParams.changed = true;
    m_BuiltinParams.vectors[kShaderVecProjectionParams].x = invert ? -1.0F : 1.0F;
    Matrix4x4f& projection = m_BuiltinParams.matrices[kShaderMatMatrixProjection];
    // Negating the row flips y in the matrix that is already converted. A second flip restores it,
    // so the original projection is not needed: 1.5 becomes -1.5 and then 1.5 again.
    projection.SetRow(1, -projection.GetRow(1));
    // The qualified call stays with this class's version, even if a derived device overrides it.
    GfxDevice::UpdateViewProjectionMatrix();
    return true;
}

void GfxDevice::SetWorldMatrixAndType(const Matrix4x4f& matrix, uint32_t transformType, const RendererData* renderer)
{
    // This must come before SetPerRendererParams below, because it clears the parameters of the
    // previous renderer.
    SetWorldMatrix(matrix);
    SetOddNegativeScale((transformType & kTransformTypeNegativeScale) != 0);
    const XRRenderInterface* xr = GetXRRenderInterface();
    if (!renderer || renderer->lateLatchIndex == RendererData::kNoLateLatchIndex || !xr || !xr->IsLateLatchingEnabled())
        return;
    const uint32_t index = renderer->lateLatchIndex;
    SetPerRendererParams(index, xr->GetLateLatchKind(index), xr->GetLateLatchSlot(index));
}

// Draws nothing here, but still takes ownership of the batches: they come from kMemTempJobAlloc
// and are freed by this call.
void GfxDevice::DrawBuffers(const BatchedDraws& draws)
{
    FreeWithLabel(draws.batches, kMemTempJobAlloc);
}

void GfxDevice::SetWorldMatrix(const Matrix4x4f& matrix)
{
    m_WorldMatrix = matrix;
    // The product with the view matrix is left to GetWorldViewMatrix, so that objects which never
    // ask for it cost nothing.
    m_WorldViewDirty = true;
    m_HasPerRendererParams = false;
}

void GfxDevice::SetViewMatrix(const Matrix4x4f& matrix)
{
    m_BuiltinParams.SetMatrix(kShaderMatMatrixV, matrix);
    // The inverse is an affine one, so the view matrix must not contain a projection.
    Matrix4x4f::Invert3DAffine(matrix, m_BuiltinParams.matrices[kShaderMatMatrixInvV]);
    // Setting the view resets the world matrix to identity and marks the world-view matrix as
    // outdated. Callers therefore set the view first and the world matrix after it.
    GfxDevice::SetWorldMatrix(Matrix4x4f::identity);
    m_TransformChangedFlags |= kViewChanged;
    GfxDevice::UpdateViewProjectionMatrix();
    MirrorToEyes(kStereoView, matrix);
}

// Gives both eyes the same matrix while the stereo state asks for it; otherwise the eyes keep
// their own.
void GfxDevice::MirrorToEyes(uint32_t kind, const Matrix4x4f& matrix)
{
    if (!m_StereoState.GetMirrorToEyes())
        return;
    SetStereoMatrix(kStereoEyeLeft, kind, matrix);
    SetStereoMatrix(kStereoEyeRight, kind, matrix);
}

void GfxDevice::SetProjectionMatrix(const Matrix4x4f& matrix)
{
    // The matrix is kept as given, next to the converted one that shaders get. The view-projection
    // matrix is not refreshed here: SetViewMatrix or UpdateViewProjectionMatrix does that, so one
    // of them has to follow.
    m_ProjectionMatrix = matrix;
    Matrix4x4f projection = matrix;
    ConvertToDeviceProjection(projection);
    m_BuiltinParams.SetMatrix(kShaderMatMatrixProjection, projection);
    m_TransformChangedFlags |= kProjectionChanged;
    // The eyes get the matrix as it was passed, not the converted one.
    MirrorToEyes(kStereoProjection, matrix);
}

void GfxDevice::ConvertToDeviceProjection(Matrix4x4f& projection)
{
    // A client device asks the real one for the conversion, but with its own flip setting.
    GfxDevice* device = m_IsClientDevice ? GetRealGfxDevice() : this;
    device->CalculateDeviceProjectionMatrix(projection, GetGraphicsCaps().m_UVStartsAtBottom, m_InvertProjectionMatrix);
}

void GfxDevice::UpdateViewProjectionMatrix()
{
    // The view is applied first, then the projection, so the order of the factors matters.
    m_BuiltinParams.SetMatrix(kShaderMatMatrixVP, GetDeviceProjectionMatrix() * GetViewMatrix());
}

const Matrix4x4f& GfxDevice::GetDeviceProjectionMatrix()
{
    return m_BuiltinParams.matrices[kShaderMatMatrixProjection];
}

// Computed on demand and kept until the world or the view changes. The reference shows the new
// values after the next call that recomputes it.
const Matrix4x4f& GfxDevice::GetWorldViewMatrix()
{
    if (m_WorldViewDirty)
    {
        MultiplyMatrices3x4(GetViewMatrix(), m_WorldMatrix, m_WorldViewMatrix);
        m_WorldViewDirty = false;
    }
    return m_WorldViewMatrix;
}

// Turns a projection with depth from -w to w into what the device expects. Returns whether depth
// is reversed.
bool GfxDevice::CalculateDeviceProjectionMatrix(Matrix4x4f& matrix, bool isNativeRange, bool invertY)
{
    const bool reversedZ = GetGraphicsCaps().m_UsesReversedZBuffer;
    if (isNativeRange)
    {
        // The depth range stays from -w to w, so reversing is just a change of sign. The y flip is
        // not applied in this branch.
        if (reversedZ)
            matrix.SetRow(2, -matrix.GetRow(2));
        return reversedZ;
    }
    if (invertY)
        matrix.SetRow(1, -matrix.GetRow(1));
    // Maps -w..w to 0..w. With w = 2, z = -2 gives 0 and z = 2 gives 2; reversed, they give 2 and
    // 0.
    matrix.SetRow(2, matrix.GetRow(2) * (reversedZ ? -0.5F : 0.5F) + matrix.GetRow(3) * 0.5F);
    return reversedZ;
}

void GfxDevice::SetStereoTarget(uint32_t eye)
{
    m_StereoState.UpdateViewProjection(eye, false);
}

void GfxDevice::SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix)
{
    m_StereoState.StoreEyeMatrix(eye, kind, matrix, true);
    m_StereoState.SetStereoMatrix(eye, kind, matrix);
}

void GfxDevice::GetStereoMatrix(uint32_t eye, uint32_t kind, Matrix4x4f& out)
{
    m_StereoState.GetStereoMatrix(eye, kind, out);
}

void GfxDevice::SetStereoViewport(uint32_t eye, const RectInt& rect)
{
    m_StereoState.SetEyeViewport(eye, rect, false);
}

void GfxDevice::SetStereoScissor(const RectInt (&rects)[2])
{
    m_StereoState.SetScissorRects(rects);
}

void GfxDevice::SetSinglePassStereo(SinglePassStereo mode)
{
    // Setting the current mode again does not reach the stereo state.
    if (mode == m_SinglePassStereo)
        return;
    m_StereoState.SetSinglePassStereo(mode);
    m_SinglePassStereo = mode;
}

void GfxDevice::SetStereoActiveEye(uint32_t eyes)
{
    m_StereoActiveEye = eyes;
}

void GfxDevice::SetPerRendererParams(uint32_t a, uint32_t b, uint32_t c)
{
    m_PerRendererParams[0] = a;
    m_PerRendererParams[1] = b;
    m_PerRendererParams[2] = c;
    // Valid until the next SetWorldMatrix, which clears the flag.
    m_HasPerRendererParams = true;
}

void GfxDevice::SetInstanceMultiplier(uint32_t multiplier)
{
    m_InstanceMultiplier = multiplier;
}

void GfxDevice::SetGlobalDepthBias(float bias, float slopeBias)
{
    m_GlobalDepthBias = bias;
    m_GlobalSlopeDepthBias = slopeBias;
}

void GfxDevice::GetGlobalDepthBias(float& bias, float& slopeBias)
{
    bias = m_GlobalDepthBias;
    slopeBias = m_GlobalSlopeDepthBias;
}

void GfxDevice::CopyBuiltinParamsFrom(GfxDevice& other)
{
    // The other device writes its parameters straight into this one's, replacing all that
    // SaveBuiltinParams covers.
    other.SaveBuiltinParams(&m_BuiltinParams);
}

// --- Programs and constant buffers ---

GpuProgram* GfxDevice::CreateGpuProgram(uint32_t programType, const dynamic_array<uint8_t>& code,
                                        GpuProgramCreationRecord& output)
{
    const auto isBetween = [programType](uint32_t first, uint32_t last)
    { return programType >= first && programType <= last; };
    // Accepts 1 to 12, 15 to 25, and 31. Types such as 13 or 28 are an error.
    if (!isBetween(1, 12) && !isBetween(15, 25) && programType != 31)
    {
        LogError(
            "GpuProgram creation error: shader program type is unrecognised. You might have a precompiled shader asset "
            "from an old Quarn version.");
        return nullptr;
    }
    // Null without an error: the type is known, but is skipped for this renderer and its
    // capabilities.
    if (ShouldSkipGpuProgramType(programType, m_Renderer, GetGraphicsCaps()))
        return nullptr;
    GpuProgram* const program = CreateGpuProgramImpl(programType, code, output);
    // The vertex inputs are read after creation, from the record that was passed to it.
    if (program)
        program->SetVertexInputs(output.vertexInputs);
    return program;
}

void GfxDevice::DestroyGpuProgram(GpuProgram* program)
{
    DeleteWithLabel(program, kMemGfxDevice);
}

// The blocks are to be filled, by jobs if need be, and then given to SubmitBufferUploads, which
// frees them under the same label.
void GfxDevice::AllocateBufferUploadMemory(void** outBlocks, const size_t* sizes, size_t count)
{
    for (size_t i = 0; i < count; ++i)
        outBlocks[i] = AllocateWithLabel(sizes[i], 16, kMemTempJobAlloc);
}

void GfxDevice::SubmitBufferUploads(JobFence& fence, void* const* blocks, ConstantBuffer* const* buffers,
                                    const size_t* sizes, size_t count)
{
    // Jobs may still be writing the blocks, so none is read or freed before the fence is done.
    SyncFence(fence);
    for (size_t i = 0; i < count; ++i)
    {
        UpdateConstantBuffer(buffers[i], blocks[i], sizes[i]);
        FreeWithLabel(blocks[i], kMemTempJobAlloc);
    }
}

// --- Buffers ---

GfxBuffer* GfxDevice::CreateAndInitBuffer(const GfxBufferDesc& desc, const void* data, uint32_t flags)
{
    GfxBuffer* buffer = CreateBuffer(desc);
    UpdateBuffer(buffer, data, flags);
    return buffer;
}

void GfxDevice::CreateDefaultVertexBuffers()
{
    // Colours and texture coordinates in bytes; a normal and a tangent in floats.
    constexpr uint8_t kColorAndTexCoords[20] = {0x00, 0x00, 0x00, 0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00,
                                                0xFF, 0x00, 0xFF, 0x00, 0x00, 0xFF, 0xFF, 0x00, 0x00, 0x00};
    constexpr float kNormalAndTangent[7] = {0, 0, -1, 1, 0, 0, -1};

    const auto create = [this](const void* vertex, uint32_t stride)
    {
        GfxBufferDesc desc;
        // The buffer holds a single vertex, so size and stride are equal: 20 bytes for the first,
        // 28 for the second. DrawVertexStreams takes the stride from this description.
        desc.size = stride;
        desc.stride = stride;
        desc.target = kGfxBufferVertex;
        return CreateAndInitBuffer(desc, vertex);
    };
    m_DefaultVertexBuffers[0] = create(kColorAndTexCoords, sizeof(kColorAndTexCoords));
    m_DefaultVertexBuffers[1] = create(kNormalAndTangent, sizeof(kNormalAndTangent));
}

template <class Index>
GfxBuffer* GfxDevice::CreateQuadIndexBuffer(uint32_t quadCount, const char* name)
{
    // Two triangles that share the diagonal from corner 0 to corner 2.
    constexpr uint32_t kPattern[6] = {0, 1, 2, 0, 2, 3};
    dynamic_array<Index> indices(kMemTempAlloc);
    indices.resize_uninitialized(size_t(quadCount) * 6);
    // Six indices for every four vertices. Index 8 belongs to quad 1 and is 4 + kPattern[2] = 6.
    for (size_t i = 0; i < indices.size(); ++i)
        indices[i] = Index(i / 6 * 4 + kPattern[i % 6]);

    GfxBufferDesc desc;
    desc.size = indices.size() * sizeof(Index);
    desc.stride = sizeof(Index);
    desc.target = kGfxBufferIndex;
    // DeleteOwnBuffer frees this ID again.
    desc.id = AllocateGfxResourceID();
    GfxBuffer* buffer = CreateAndInitBuffer(desc, indices.data());
    SetBufferName(buffer, name);
    return buffer;
}

// The buffer stays the device's own. A later call with more quads may replace the 32-bit one, so
// callers should fetch it for each use and not keep it.
GfxBuffer* GfxDevice::GetProceduralQuadIndexBuffer(uint32_t quadCount)
{
    // 16384 quads use the vertices 0 to 65535, which is just what 16 bits can name.
    constexpr uint32_t kMostQuads16 = 65536 / 4;
    auto& [buffer16, buffer32] = m_QuadIndexBuffers;
    if (quadCount <= kMostQuads16)
    {
        // Made once at its full size, so it never has to grow.
        if (!buffer16)
            buffer16 = CreateQuadIndexBuffer<uint16_t>(kMostQuads16, "ProceduralQuadIndexBuffer");
        return buffer16;
    }
    // Null tells the caller that this many quads cannot be drawn with one index buffer here.
    if (!GetGraphicsCaps().m_Has32BitIndexBuffer)
        return nullptr;
    // Grows only. A buffer for 20000 quads has 480000 bytes and also serves 18000; asking for
    // 30000 replaces it.
    if (!buffer32 || buffer32->GetDesc().size < quadCount * 6 * sizeof(uint32_t))
    {
        DeleteOwnBuffer(buffer32);
        buffer32 = CreateQuadIndexBuffer<uint32_t>(quadCount, "ProceduralQuadIndexBuffer32");
    }
    return buffer32;
}

void GfxDevice::CreateComputeBuffer(GfxBuffer** out, size_t size, uint32_t stride, uint32_t target, GfxBufferMode mode)
{
    GfxBufferDesc desc;
    desc.size = size;
    desc.stride = stride;
    desc.target = target;
    desc.mode = mode;
    *out = CreateBuffer(desc);
}

// Writes several pieces through one mapping of the bytes from begin to end. Each piece must lie
// within them, as nothing here checks it.
void GfxDevice::UpdateBufferRanges(GfxBuffer* buffer, const GfxBufferRange* ranges, int32_t count, size_t begin,
                                   size_t end)
{
    auto* target = static_cast<uint8_t*>(BeginBufferWrite(buffer, begin, end - begin));
    if (!target)
        return;
    // Offsets count from the start of the buffer, the pointer from `begin`: with begin 256, a
    // piece at 300 goes 44 bytes into the mapped memory.
    for (int32_t i = 0; i < count; ++i)
        memcpy(target + ranges[i].offset - begin, ranges[i].data, ranges[i].size);
    EndBufferWrite(buffer, end - begin);
}

// Takes over the data, which must come from kMemTempJobAlloc and may still be written by jobs
// until the fence is done.
void GfxDevice::UpdateBufferWithFence(JobFence& fence, void* data, GfxBufferID buffer, size_t size, uint32_t offset)
{
    SyncFence(fence);
    UpdateBufferData(buffer, data, size, offset);
    FreeWithLabel(data, kMemTempJobAlloc);
}

// Pairs with UnregisterBufferStats. Size and isNotCounted must be the same in both calls, or the
// totals drift.
void GfxDevice::RegisterBufferStats(const GfxBuffer& buffer)
{
    if (buffer.GetDesc().isNotCounted)
        return;
    ++m_BufferCount;
    m_BufferMemory += buffer.GetDesc().size;
}

void GfxDevice::UnregisterBufferStats(const GfxBuffer& buffer)
{
    if (buffer.GetDesc().isNotCounted)
        return;
    --m_BufferCount;
    m_BufferMemory -= buffer.GetDesc().size;
}

uint64_t GfxDevice::AllocateTransientGeometry(uint32_t kind, uint64_t count, uint32_t stride)
{
    // Only the start is returned; the other details of the range are not passed on.
    return GetDynamicVBO().Allocate(kind, count, stride).begin;
}

void GfxDevice::DrawVertexStreams(const GeometryBufferReference& indices, uint32_t indexFormat,
                                  const GeometryBufferReference& vertices, uint32_t vertexStride,
                                  const DrawBuffersRange* ranges, size_t rangeCount, VertexDeclaration* declaration,
                                  int32_t defaultStream)
{
    const DynamicVBO::Range vertexRange = DynamicVBO::Resolve(*this, vertices);
    const DynamicVBO::Range indexRange = DynamicVBO::Resolve(*this, indices);
    // Without vertices there is nothing to draw, and a stride of 0 would be divided by below.
    if (!vertexRange.buffer || vertexStride == 0)
        return;
    // The caller's ranges are relative to its own geometry and must not change, so the shift is
    // made in a copy.
    dynamic_array<DrawBuffersRange> moved(ranges, ranges + rangeCount, kMemTempAlloc);
    for (DrawBuffersRange& range : moved)
    {
        // The start of the index range is added in bytes, that of the vertex range in whole
        // vertices: 640 bytes at stride 32 are 20 vertices. Indexed draws take the shift in
        // baseVertex, others in firstVertex. The vertex range has to begin at a multiple of the
        // stride, or the division loses the rest.
        range.firstIndexByte += indexRange.begin;
        (indexRange.buffer ? range.baseVertex : range.firstVertex) += vertexRange.begin / vertexStride;
    }
    GfxBuffer* streams[2] = {vertexRange.buffer};
    uint32_t strides[2] = {vertexStride};
    uint16_t streamCount = 1;
    // A negative number means no default stream. When the default buffer is missing, the draw goes
    // ahead with one stream.
    if (defaultStream >= 0 && (streams[1] = GetDefaultVertexBuffer(defaultStream)))
        strides[streamCount++] = streams[1]->GetDesc().stride;
    DrawBuffersWithArgs(indexRange.buffer, uint8_t(indexFormat), streams, strides, streamCount, moved.data(),
                        uint32_t(rangeCount), declaration);
}

DynamicVBO& GfxDevice::GetDynamicVBO()
{
    // One mutex for all devices. It guards the creation on first use, since several threads may
    // ask at once, but not the use of the object afterwards.
    static Mutex s_Mutex;
    Mutex::AutoLock lock(s_Mutex);
    if (!m_DynamicVBO)
        m_DynamicVBO = NewWithLabel<DynamicVBO>(m_MemLabel, *this);
    return *m_DynamicVBO;
}

// --- Jobs ---

void GfxDevice::ScheduleGeometryJobs(JobFunction function, const GeometryJobEntry* entries, uint32_t count)
{
    const ProfilerMarker::AutoSample sample(s_ScheduleGeometryJobs);
    for (uint32_t i = 0; i < count; ++i)
        GeometryJobTasks::ScheduleJobs(*this, function, entries[i]);
}

void GfxDevice::ScheduleGeometryJobsWithFence(const GeometryJobDesc& jobs, const GeometryBufferReference& vertices,
                                              const GeometryBufferReference& indices)
{
    const ProfilerMarker::AutoSample sample(s_ScheduleGeometryJobs);
    GeometryJobTasks::ScheduleSharedJobs(*this, jobs, vertices, indices);
}

void GfxDevice::PutGeometryJobFence(GeometryJobFence& fence)
{
    const ProfilerMarker::AutoSample sample(s_PutGeometryJobFence);
    GeometryJobTasks::PutFence(*this, fence);
    // Clears the caller's fence only. Other copies stay pending until the frame ends, and putting
    // them again finds the jobs already completed.
    fence = {};
}

void GfxDevice::PutAllGeometryJobFences()
{
    const ProfilerMarker::AutoSample sample(s_PutAllGeometryJobFence);
    GeometryJobTasks::PutAllFences(*this);
}

JobFence GfxDevice::ScheduleRenderJob(JobFunction function, void* userData, const JobFence& dependsOn)
{
    JobFence fence;
    ScheduleJobDepends(fence, function, userData, dependsOn);
    // A copy is kept, so that WaitForRenderJobs covers the job even when the caller drops the
    // returned fence.
    m_PendingRenderJobs.push_back(fence);
    return fence;
}

void GfxDevice::SyncPendingRenderJobs()
{
    for (JobFence& fence : m_PendingRenderJobs)
        SyncFence(fence);
    m_PendingRenderJobs.clear_dealloc();
}

// The order matters: the callbacks announce that the render jobs are done, so they run last, after
// the jobs and the pending GPU fences.
void GfxDevice::WaitForRenderJobs()
{
    const ProfilerMarker::AutoSample sample(s_WaitForRenderJobs);
    SyncPendingRenderJobs();
    GPUFencePool::ProcessPending();
    InvokeRenderJobsDoneCallbacks();
}

void GfxDevice::InvokeFrameCallbacks()
{
    for (const DeviceCallback callback : m_FrameCallbacks)
    {
        // Each callback gets both calls, 0 and then 1, before the next callback has its turn.
        callback(this, 0, nullptr);
        callback(this, 1, nullptr);
    }
}

void GfxDevice::InvokeRenderJobsDoneCallbacks()
{
    // On other threads the callbacks are skipped, not put off.
    if (!CurrentThread::IsMainThread())
        return;
    for (const DeviceCallback callback : m_RenderJobsDoneCallbacks)
        callback(this, 0, nullptr);
}

// Runs the jobs one after the other on the calling thread, once the fence, if there is one, is
// done.
void GfxDevice::ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                                  SharedObject* sharedData, JobFence* fence)
{
    if (fence)
        SyncFence(*fence);
    GfxDevice* const previous = GetGfxDeviceThreadLocal();
    // Jobs find their device through GetGfxDevice, so this one has to be current while they run.
    // The previous one, which may be null, is put back at the end.
    SetGfxDeviceThreadLocal(this);
    for (int32_t i = 0; i < count; ++i)
        function(jobs[i], sharedData);
    SetGfxDeviceThreadLocal(previous);
}

GfxDevice* GfxDevice::GetPreparedThreadedDeviceClient()
{
    LogError("GetPreparedThreadedDeviceClient is not supported by this GfxDevice");
    return nullptr;
}

void GfxDevice::QueueAsyncUpload(uint32_t milliseconds, const AsyncUploadSettings& settings)
{
    GetAsyncUploadManager().ProcessUploads(*this, milliseconds, settings);
}

void GfxDevice::CompleteAsyncUpload(const AsyncUploadHandle& handle, const AsyncUploadSettings& settings)
{
    GetAsyncUploadManager().WaitForUpload(*this, handle, settings);
}

uint32_t GfxDevice::GetGraphicsJobWorkerCount()
{
    const bool runsJobs = g_GfxThreadingMode == kGfxThreadingModeLegacyJobs || AreNativeGraphicsJobsActive();
    // At least 1, even when the job queue has no workers, so callers can divide work by the
    // result.
    return runsJobs ? std::max(GetJobQueueWorkerCount(), 1) : 1;
}

// --- Shared data and skinning ---

void GfxDevice::ReleaseSharedMeshData(SharedMeshData* data)
{
    data->Release();
}

void GfxDevice::ReleaseSharedByteArray(SharedByteArray* data)
{
    data->Release();
}

void GfxDevice::ReleaseSharedObject(SharedObject* object)
{
    object->Release();
}

void GfxDevice::UpdateSkinBoneBuffer(GfxBuffer* buffer, SharedBoneData* bones)
{
    // Jobs may still be computing the matrices.
    SyncFence(bones->fence);
    UpdateBufferData(buffer->GetDesc().id, bones->matrices.data(), bones->matrices.size() * sizeof(Matrix4x4f), 0);
    // Gives up the reference that came with the call. It has to be last, as the bones may be
    // deleted with it.
    bones->Release();
}

// --- Textures ---

TextureID GfxDevice::CreateTextureID()
{
    // The scope operator picks the global function; without it the method would call itself
    // without end.
    return ::CreateTextureID();
}

void GfxDevice::FreeTextureID(TextureID texture)
{
    ::FreeTextureID(texture);
}

void GfxDevice::RegisterNativeTexture(TextureID texture, void* native, uint32_t)
{
    // The table stores plain integers, so the native pointer is kept as one. Zero stands for no
    // resource, as ReleaseTextureResource sets it.
    s_TextureResources.SetResource(GetResourcePlace(texture), reinterpret_cast<uintptr_t>(native));
}

void GfxDevice::ReleaseTextureResource(TextureID texture)
{
    s_TextureResources.SetResource(GetResourcePlace(texture), 0);
}

void GfxDevice::CopyTextureResource(uint64_t, TextureID newID, TextureID oldID)
{
    // A swap leaves each resource with exactly one ID. A plain copy would let DeleteTexture
    // destroy what the new ID has just received.
    SwapTextureResources(newID, oldID);
    DeleteTexture(oldID); // it has what the new one had before
    FreeTextureID(oldID);
}

// Splits a mip chain at firstMip into the bytes to skip and the bytes to upload, over all six
// faces for a cube.
TextureUploadSizes GfxDevice::GetTextureUploadSizes(TextureDimension dimension, int width, int height,
                                                    GraphicsFormat format, int mipCount, int firstMip)
{
    const size_t faces = dimension == kTexDimCube ? 6 : 1;
    const size_t skipped = faces * ComputeDeviceMipChainSize(width, height, format, firstMip);
    const size_t all = faces * ComputeDeviceMipChainSize(width, height, format, mipCount);
    // A 256 x 128 texture from mip 2 on starts at 64 x 32. From mip 8 on the height would shift to
    // 0, so it is held at 1.
    return {firstMip, std::max(width >> firstMip, 1), std::max(height >> firstMip, 1), skipped, all - skipped};
}

int32_t GfxDevice::NextGfxCounter()
{
    static std::atomic<int32_t> s_Counter{0};
    // The first caller gets 1. All devices share the counter, and threads get different numbers.
    return ++s_Counter;
}

void GfxDevice::GetSparseTextureTileSize(TextureID, int, int, GraphicsFormat, int, uint32_t& outWidth,
                                         uint32_t& outHeight)
{
    // One rather than zero, so that callers can divide by the tile size.
    outWidth = outHeight = 1;
}

// --- Frames and statistics ---

double GfxDevice::GetLastPresentationTime()
{
    return GetTimeSinceStartup();
}

void GfxDevice::AddSetPassCallStat()
{
    std::atomic_ref(g_GfxDeviceStats.m_Counters.setPassCalls).fetch_add(1, std::memory_order_relaxed); // jobs draw, too
}

void GfxDevice::AddShadowCasterStat(uint32_t count)
{
    g_GfxDeviceStats.m_Counters.shadowCasters += count;
}

void GfxDevice::ResetFrameStats()
{
    g_GfxDeviceStats.ResetFrame();
}

void GfxDevice::BeginFrameStats()
{
    g_GfxDeviceStats.BeginTimedSection();
}

void GfxDevice::EndFrameStats()
{
    g_GfxDeviceStats.EndTimedSection();
}

void GfxDevice::SynchronizeStats()
{
    g_GfxDeviceStats.EndFrame();
}

void GfxDevice::ProcessTimestampFrame()
{
    // Takes the CPU's time for this frame before the GPU timestamps are processed. Without a
    // profiler only the latter happens.
    if (ProfilerManager* profiler = ProfilerManager::Get())
        profiler->GetRecorders().CloseFrame(ProfilerRecorders::kCpuFrameOfGpu,
                                            Stavlex_Timer_GetHighPrecisionTimerTicks());
    GpuTimestamps::ProcessFrame(*this);
}

// --- Immediate mode ---

void GfxDevice::ImmediateVertex(float x, float y, float z)
{
    m_Immediate->AddVertex(Vector3f(x, y, z));
}

void GfxDevice::ImmediateNormal(float x, float y, float z)
{
    m_Immediate->SetNormal(Vector3f(x, y, z));
}

void GfxDevice::ImmediateColor(float r, float g, float b, float a)
{
    m_Immediate->SetColor(ColorRGBAf(r, g, b, a));
}

void GfxDevice::ImmediateTexCoordAll(float x, float y, float z)
{
    // Sets the same coordinate for units 0 to 3.
    for (uint32_t unit = 0; unit < 4; ++unit)
        m_Immediate->SetTexCoord(unit, Vector3f(x, y, z));
}

void GfxDevice::ImmediateTexCoord(uint32_t unit, float x, float y, float z)
{
    m_Immediate->SetTexCoord(unit, Vector3f(x, y, z));
}

void GfxDevice::ImmediateVertices(const Vector3f* positions, const Vector3f* texCoords, const ColorRGBAf* colors,
                                  int32_t count)
{
    // Coordinates and colour are set before the vertex they belong to. A null array leaves the
    // current value in place for the whole run.
    for (int32_t i = 0; i < count; ++i)
    {
        if (texCoords)
            m_Immediate->SetTexCoord(0, texCoords[i]);
        if (colors)
            m_Immediate->SetColor(colors[i]);
        m_Immediate->AddVertex(positions[i]);
    }
}

void GfxDevice::ImmediateBegin(GfxPrimitiveType mode, uint32_t channels)
{
    m_Immediate->Begin(mode, channels);
}

void GfxDevice::ImmediateEnd()
{
    m_Immediate->End();
}

// --- Plug-ins ---

uint64_t GfxDevice::InsertCustomMarkerImpl(PluginDataCallback callback, uint32_t eventID, void* data, uint64_t)
{
    // Runs the callback at once on the calling thread, so the data only has to live until this
    // returns. The size is not used.
    callback(int32_t(eventID), data);
    return 0;
}

uint64_t GfxDevice::InsertCustomMarkerCallback(PluginDataCallback callback, uint32_t eventID, uint32_t flags,
                                               void* data, uint64_t size)
{
    constexpr uint32_t kChangesState = 4;
    const uint64_t result = InsertCustomMarkerImpl(callback, eventID, data, size);
    // Done after the callback, because what it changed makes the cached state wrong.
    if (flags & kChangesState)
        InvalidateState();
    return result;
}

uint64_t GfxDevice::InsertCustomMarkerCallbackAndData(PluginDataCallback callback, PluginMarkerData& record)
{
    // The callback gets the record itself as its data and can write results into it.
    return InsertCustomMarkerImpl(callback, 6, &record, sizeof(record));
}

void GfxDevice::IssuePluginCustomTextureUpdate(PluginDataCallback, PluginTextureUpdate&)
{
    LogError("IssuePluginCustomTextureUpdate is not supported by this GfxDevice");
}

int32_t GfxDevice::IssuePluginEvent(int32_t eventID)
{
    PluginsRenderEvent(eventID);
    return eventID;
}

void GfxDevice::ExecutePluginCallback(PluginCallback callback, int32_t eventID)
{
    // The callback runs between these two calls, which frame the plug-in's own rendering.
    BeforePluginRender();
    callback(eventID);
    AfterPluginRender();
}

// --- Read-backs ---

AsyncReadbackData* GfxDevice::CreateAsyncReadbackData()
{
    return NewWithLabel<AsyncReadbackData>(kMemGfxDevice);
}

void GfxDevice::DestroyAsyncReadbackData(AsyncReadbackData* data)
{
    // The label must match the one in CreateAsyncReadbackData.
    DeleteWithLabel(data, kMemGfxDevice);
}

void GfxDevice::RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest&)
{
    LogError("This GfxDevice does not support asynchronous readback");
    // Marks the request as finished, so that a caller who polls the status does not wait forever.
    data->status = kAsyncReadbackFailed;
}
