// Vertices that go from a resource file straight to the graphics device.

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/CollisionMeshBaking.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <atomic>

/// An upload on its way. The mesh has a reference, and so has the upload, which goes on alone when the mesh dies.
struct MeshUploadRecord : SharedObject
{
    enum State : uint32_t
    {
        kPending,
        kDone,
        kFailed
    };

    MeshUploadRecord(MemLabelId label, Mesh& owner, SharedMeshData* geometry)
        : SharedObject(label), data(geometry), mesh(&owner), name(owner.GetName())
    {
    }
    ~MeshUploadRecord() override
    {
        for (uint32_t i = 0; i < buffers.streamCount; ++i)
            RenderBufferManager::ReleaseGraphicsBufferDeferred(buffers.streams[i]);
        RenderBufferManager::ReleaseGraphicsBufferDeferred(buffers.indexBuffer);
        data->Release();
    }

    void Complete(State newState)
    {
        state.store(newState, std::memory_order_release);
        state.notify_all();
    }

    SharedMeshData* const data; // for its indices
    Mutex meshMutex;            // held while a job works for the mesh
    Mesh* mesh;                 // null once it is gone
    const core::string name;
    VertexDataLayout source; // as they are stored
    VertexDataLayout target; // as the device wants them
    bool needsConversion = false;
    dynamic_array<uint8_t> indices{kMemDynamicArray}; // with triangles for strips and quads; else empty
    GfxBufferMode mode = kGfxBufferModeImmutable;
    uint32_t collisionMeshes = 0; // CollisionMeshData::UsageFlags
    uint8_t* read = nullptr;      // the stored vertices
    uint8_t* vertices = nullptr;  // those for the device, perhaps the same
    AsyncUploadHandle upload;
    MeshDrawBufferList buffers;
    std::atomic<uint32_t> state{kPending};
};

namespace
{
ProfilerMarker s_AwakeFromLoad("Mesh.AwakeFromLoad", kProfilerLoading);
ProfilerMarker s_ReadComplete("Async.AsyncVertexDataReadCompleteCallback", kProfilerLoading);
ProfilerMarker s_ProcessVertices("Async.ProcessRawVertexJob", kProfilerLoading);
ProfilerMarker s_UploadMesh("Async.UploadMesh", kProfilerLoading);

constexpr size_t kTail = 16; // that may be read behind the last vertex

void ProcessVertices(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_ProcessVertices);
    auto& record = *static_cast<MeshUploadRecord*>(userData);
    for (uint32_t i = 0; record.needsConversion && i < kShaderChannelCount; ++i)
        if (record.source.HasChannel(i))
            CopyVertexChannel(record.source.GetVertexCount(), {record.source, record.read, i},
                              {record.target, record.vertices, i});
    if (record.collisionMeshes != 0)
    {
        const Mutex::AutoLock lock(record.meshMutex);
        if (record.mesh)
        {
            record.data->vertices.SetBorrowedData(record.vertices);
            record.mesh->GetCollisionMeshData().BakeFromUsageFlags(*record.mesh, record.collisionMeshes);
            record.data->vertices.SetBorrowedData(nullptr);
        }
    }
}

uint8_t* GetVertices(const MeshUploadRecord& record, const AsyncUploadInfo& info)
{
    return static_cast<uint8_t*>(record.needsConversion ? info.extra : info.buffer);
}

/// Called when nothing comes of the upload.
void Fail(void* userData)
{
    auto& record = *static_cast<MeshUploadRecord*>(userData);
    record.Complete(MeshUploadRecord::kFailed);
    record.Release();
}

/// Called on the reading thread. The upload waits for the job.
JobFence ReadComplete(bool success, const AsyncUploadInfo& info)
{
    const ProfilerMarker::AutoSample sample(s_ReadComplete);
    auto& record = *static_cast<MeshUploadRecord*>(info.userData);
    JobFence fence;
    if (!success)
    {
        Fail(&record);
    }
    else if (record.needsConversion || record.collisionMeshes != 0)
    {
        record.read = static_cast<uint8_t*>(info.buffer);
        record.vertices = GetVertices(record, info);
        ScheduleJob(fence, &ProcessVertices, &record); // it may take many frames
    }
    return fence;
}

/// Called with the device, on its thread.
AsyncUploadResult Upload(GfxDevice& device, const AsyncUploadInfo& info)
{
    const ProfilerMarker::AutoSample sample(s_UploadMesh);
    auto& record = *static_cast<MeshUploadRecord*>(info.userData);
    const auto create = [&](size_t size, uint32_t stride, uint32_t target, const void* data)
    {
        GfxBufferDesc desc = {size, stride, target, record.mode};
        desc.id = AllocateGfxResourceID();
        GfxBuffer* buffer = device.CreateAndInitBuffer(desc, data);
        device.SetBufferName(buffer, record.name.c_str());
        return buffer;
    };
    const VertexDataLayout& layout = record.target;
    for (uint32_t i = 0; i < VertexDataLayout::kMaxStreams; ++i)
        if (const StreamInfo& stream = layout.GetStream(i); stream.stride != 0 && layout.GetVertexCount() != 0)
            record.buffers.streams[record.buffers.streamCount++] =
                create(size_t(layout.GetVertexCount()) * stream.stride, stream.stride, kGfxBufferVertex,
                       GetVertices(record, info) + stream.offset);
    const dynamic_array<uint8_t>& indices = record.indices.empty() ? record.data->indices : record.indices;
    if (!indices.empty())
        record.buffers.indexBuffer =
            create(indices.size(), record.data->GetIndexSize(), kGfxBufferIndex, indices.data());
    record.Complete(MeshUploadRecord::kDone);
    record.Release();
    return kUploadFinished;
}
} // namespace

void Mesh::AwakeFromLoadThreaded()
{
    Super::AwakeFromLoadThreaded();
    if (m_StreamData.path.empty())
    {
        m_Baking = CollisionMeshBaking::Begin(*this, m_MeshUsageFlags);
        return;
    }

    VertexData& vertices = m_SharedData->vertices;
    if (m_StreamData.size < vertices.GetDataSize())
        return DropDamagedGeometry();
    auto* record = NewWithLabel<MeshUploadRecord>(kMemGfxDevice, kMemGfxDevice, *this, AcquireSharedMeshData());
    vertices.CopyLayout(record->source);
    vertices.CopyLayout(record->target);
    uint32_t changed;
    const VertexAttributeFormats formats = GetDeviceSupportedVertexFormats(GetGraphicsCaps(), vertices, changed);
    record->target.SetLayout(GetVertexCount(), changed, 0, ChooseChannelOrder(GetAvailableChannels()), formats);
    record->needsConversion = !record->target.HasSameChannels(record->source);
    record->target.CopyLayout(vertices);
    if (std::ranges::any_of(m_SharedData->subMeshes, &NeedsTriangleList))
    {
        record->indices = m_SharedData->indices;
        AppendTriangleLists(*m_SharedData, record->indices);
    }
    record->mode = m_State & kDynamic ? kGfxBufferModeDiscard : kGfxBufferModeImmutable;
    if (GetPhysicsModuleInterface())
        record->collisionMeshes = (m_MeshUsageFlags | m_CollisionMeshData.GetStoredUsageFlags()) &
                                  (CollisionMeshData::kNeedsConvexMesh | CollisionMeshData::kNeedsTriangleMesh);

    m_Upload = record;
    record->AddRef(); // the upload's
    record->upload = GetAsyncUploadManager().QueueUpload(
        {.path = m_StreamData.path,
         .offset = m_StreamData.offset,
         .size = m_StreamData.size,
         .extraSize = kTail + (record->needsConversion ? record->target.GetDataSize() : 0)},
        {&ReadComplete, &Upload, record, &Fail});
}

void Mesh::AwakeFromLoad(AwakeFromLoadMode mode)
{
    const ProfilerMarker::AutoSample sample(s_AwakeFromLoad);
    if (m_Baking)
        m_Baking->Finish();
    Super::AwakeFromLoad(mode);
    if (mode & kAwakeInstantiated && !m_IsReadable && m_StreamData.path.empty() && !m_SharedData->vertices.GetData())
        LogErrorObject(GetInstanceID(),
                       "No mesh data available. Please mark the mesh readable or don't instantiate it.");
    if (m_StreamData.path.empty())
        UploadMeshData(!m_IsReadable);
    else if (m_Upload)
        FinishStreamedUpload();
    if (m_MeshID == 0)
        m_MeshID = AllocateMeshID();
}

AsyncUploadHandle Mesh::GetUploadHandle() const
{
    return m_Upload ? m_Upload->upload : AsyncUploadHandle();
}

void Mesh::FinishStreamedUpload()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (device && !GetAsyncUploadManager().IsDone(m_Upload->upload))
    {
        // The device's thread starts the reads. It has to be told before this thread waits.
        const QualitySettings* settings = GetQualitySettingsPtr();
        const QualitySetting quality = settings ? settings->GetCurrent() : QualitySetting();
        device->CompleteAsyncUpload(m_Upload->upload,
                                    {uint32_t(quality.asyncUploadBufferSize), quality.asyncUploadPersistentBuffer});
        m_Upload->state.wait(MeshUploadRecord::kPending, std::memory_order_acquire);
    }
    if (m_Upload->state.load(std::memory_order_acquire) == MeshUploadRecord::kDone)
    {
        UnshareMeshRenderingData().ReplaceBuffers(std::exchange(m_Upload->buffers, {}));
        m_VertexFormat = GetMeshVertexFormatManager().GetVertexFormat(m_SharedData->vertices.GetChannels());
        m_State &= ~(kVerticesDirty | kIndicesDirty);
    }
    else
        LogErrorObject(GetInstanceID(), "Failed loading async data for mesh\n'%s' lies in '%s'", GetName(),
                       m_StreamData.path.c_str());
    DropStreamedUpload();
    DropUploadedData();
}

void Mesh::DropStreamedUpload()
{
    if (!m_Upload)
        return;
    {
        const Mutex::AutoLock lock(m_Upload->meshMutex);
        m_Upload->mesh = nullptr;
    }
    std::exchange(m_Upload, nullptr)->Release();
}
