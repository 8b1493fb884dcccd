#include "Runtime/Player/Loading/PreloadObjectsOperation.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Graphics/CollisionMeshBaking.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/Loading/AssetTypes.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Threads/ChainedRingBuffer.h"

#include <cstring>

namespace
{
struct UploadingObject
{
    AsyncUploadHandle upload;
    int32_t instanceID;
};

template <class T>
void Push(ChainedRingBuffer& queue, const T& item)
{
    size_t size = sizeof(item);
    uint8_t* space = queue.GetWritePtr(size);
    memcpy(space, &item, size);
    queue.CommitWrite(size);
}

/// False when there is none. It stays in the queue.
template <class T>
bool Peek(ChainedRingBuffer& queue, T& item)
{
    size_t size = sizeof(item);
    const uint8_t* bytes = queue.GetReadPtr(size);
    memcpy(&item, bytes, size);
    return size != 0;
}
} // namespace

/// These lead from the loading thread to the main thread. An object that waits for its upload may be in both.
struct PreloadObjectsOperation::Queues
{
    static constexpr size_t kFirstCapacity = 1024; // objects
    static constexpr size_t kLimit = 0xFFFFFFFF;

    ChainedRingBuffer uploading{kFirstCapacity * sizeof(UploadingObject), kLimit, kMemSerialization};
    ChainedRingBuffer ready{kFirstCapacity * sizeof(int32_t), kLimit, kMemSerialization}; // instance IDs

    /// Meshes that are not ready, by instance ID. Only the loading thread knows of these.
    core::hash_map<int32_t, std::shared_ptr<CollisionMeshBaking>> baking{kMemSerialization};
};

PreloadObjectsOperation::PreloadObjectsOperation(MemLabelId label)
    : PreloadManagerOperation(label), m_InstanceIDs(label), m_Queues(std::make_unique<Queues>())
{
}

PreloadObjectsOperation::~PreloadObjectsOperation() = default;

// --- On the loading thread ---

/// Passes on an object that costs the main thread much as soon as it is read, while others are still being read.
void PreloadObjectsOperation::IntegrateEarly(Object& object)
{
    const int32_t instanceID = object.GetInstanceID();
    if (const AsyncUploadHandle upload = GetPendingUpload(object); upload.request)
        Push(m_Queues->uploading, UploadingObject{upload, instanceID});
    else if (const auto* mesh = dynamic_object_cast<Mesh>(&object); mesh && mesh->GetBaking())
        m_Queues->baking.insert(instanceID, mesh->GetBaking());
    else if (IsLargeAssetType(object.GetType()))
        Push(m_Queues->ready, instanceID);
}

void PreloadObjectsOperation::SetUpProgress(LoadProgress& progress, size_t objectCount)
{
    progress.progress = GetProgressAddress();
    progress.scale = 0.9F;
    progress.total = float(objectCount);
    progress.listeners.push_back({[](Object& object, void* self)
                                  { static_cast<PreloadObjectsOperation*>(self)->IntegrateEarly(object); },
                                  this});
}

void PreloadObjectsOperation::QueueRemainingObjects()
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    GetPersistentManager()->GetLoadingInstanceIDs(instanceIDs);
    for (const int32_t instanceID : instanceIDs)
        if (!m_Queues->baking.contains(instanceID))
            Push(m_Queues->ready, instanceID);
}

void PreloadObjectsOperation::QueueBakedMeshes()
{
    // It does all that nobody has begun before it waits for others.
    for (const bool mayWait : {false, true})
        for (auto& [instanceID, baking] : m_Queues->baking)
            if (baking && baking->Finish(mayWait))
            {
                Push(m_Queues->ready, instanceID);
                baking = nullptr;
            }
}

void PreloadObjectsOperation::Perform()
{
    LoadProgress progress;
    SetUpProgress(progress, m_InstanceIDs.size());
    GetPersistentManager()->LoadObjectsThreaded(m_InstanceIDs.data(), m_InstanceIDs.size(), progress, !m_KeepOrder,
                                                false);
    QueueRemainingObjects();
    QueueBakedMeshes();
    m_InstanceIDs.clear();
    SetProgress(1);
}

// --- On the main thread ---

/// An object whose data is still on its way to the graphics device holds up all others. So does a loading thread that
/// is busy with the queue: it may be for long, and the game goes on meanwhile.
bool PreloadObjectsOperation::IntegrateTimeSliced(float budgetMilliseconds)
{
    const double end = GetTimeSinceStartup() + budgetMilliseconds / 1000;
    while (m_Queues) // objects that awake may wait for this operation, until it is done
    {
        int32_t instanceID = 0;
        UploadingObject uploading = {};
        const bool isAnyReady = Peek(m_Queues->ready, instanceID); // first: it may be one that waits, too
        const bool isAnyUploading = Peek(m_Queues->uploading, uploading);
        if (!isAnyReady && !isAnyUploading)
            return true;
        if (GetTimeSinceStartup() >= end || (isAnyUploading && IsUploadPending(uploading.upload)) ||
            !GetPersistentManager()->TryLockIntegrationMutex())
            return false;
        if (isAnyUploading)
        {
            instanceID = uploading.instanceID;
            m_Queues->uploading.CommitRead(sizeof(uploading));
        }
        else
        {
            m_Queues->ready.CommitRead(sizeof(instanceID));
        }
        GetPersistentManager()->LoadFromActivationQueue(instanceID); // it may be integrated already
    }
    return true;
}

/// Scripts may keep the operation for long.
void PreloadObjectsOperation::IntegrateMainThread()
{
    m_Queues = nullptr;
}
