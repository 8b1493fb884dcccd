#include "Runtime/Player/Loading/PreloadObjectsOperation.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/Loading/AssetTypes.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <cstring>

namespace
{
constexpr size_t kFirstQueueCapacity = 1024; // objects
constexpr size_t kQueueLimit = 0xFFFFFFFF;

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

PreloadObjectsOperation::PreloadObjectsOperation(MemLabelId label)
    : PreloadManagerOperation(label)
    , m_InstanceIDs(label)
    , m_UploadQueue(kFirstQueueCapacity * sizeof(UploadingObject), kQueueLimit, kMemSerialization)
    , m_IntegrationQueue(kFirstQueueCapacity * sizeof(int32_t), kQueueLimit, kMemSerialization)
{
}

// --- On the loading thread ---

/// Begins with those that cost the main thread much, while others are still being read.
void PreloadObjectsOperation::IntegrateEarly(Object& object)
{
    const int32_t instanceID = object.GetInstanceID();
    if (const AsyncUploadHandle upload = GetPendingUpload(object); upload.request)
        Push(m_UploadQueue, UploadingObject{upload, instanceID});
    else if (IsLargeAssetType(object.GetType()))
        Push(m_IntegrationQueue, instanceID);
}

void PreloadObjectsOperation::SetUpProgress(LoadProgress& progress, size_t objectCount)
{
    progress.progress = GetProgressAddress();
    progress.scale = 0.9f;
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
        Push(m_IntegrationQueue, instanceID);
}

void PreloadObjectsOperation::Perform()
{
    LoadProgress progress;
    SetUpProgress(progress, m_InstanceIDs.size());
    GetPersistentManager()->LoadObjectsThreaded(m_InstanceIDs.data(), m_InstanceIDs.size(), progress, !m_KeepOrder,
                                                false);
    QueueRemainingObjects();
    m_InstanceIDs.clear();
    SetProgress(1);
}

// --- On the main thread ---

/// An object whose data is still on its way to the graphics device holds up all others.
bool PreloadObjectsOperation::IntegrateTimeSliced(float budgetMilliseconds)
{
    const double end = GetTimeSinceStartup() + budgetMilliseconds / 1000;
    do
    {
        int32_t instanceID = 0;
        UploadingObject uploading = {};
        const bool isAnyReady = Peek(m_IntegrationQueue, instanceID); // first: it may be one that waits, too
        if (Peek(m_UploadQueue, uploading))
        {
            if (IsUploadPending(uploading.upload))
                return false;
            instanceID = uploading.instanceID;
            m_UploadQueue.CommitRead(sizeof(uploading));
        }
        else if (isAnyReady)
        {
            m_IntegrationQueue.CommitRead(sizeof(instanceID));
        }
        else
        {
            return true;
        }
        GetPersistentManager()->LoadFromActivationQueue(instanceID); // it may be integrated already
    } while (GetTimeSinceStartup() < end);
    return false;
}
