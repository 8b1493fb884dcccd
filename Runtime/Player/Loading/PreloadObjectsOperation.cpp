#include "Runtime/Player/Loading/PreloadObjectsOperation.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Player/Loading/AssetTypes.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/PersistentManager.h"

static constexpr size_t kFirstQueueCapacity = 1024 * sizeof(int32_t);
static constexpr size_t kQueueLimit = 0xFFFFFFFF;

PreloadObjectsOperation::PreloadObjectsOperation(MemLabelId label)
    : PreloadManagerOperation(label)
    , m_InstanceIDs(label)
    , m_IntegrationQueue(kFirstQueueCapacity, kQueueLimit, kMemSerialization)
{
}

// --- On the loading thread ---

void PreloadObjectsOperation::QueueForIntegration(int32_t instanceID)
{
    size_t size = sizeof(instanceID);
    uint8_t* space = m_IntegrationQueue.GetWritePtr(size);
    __builtin_memcpy(space, &instanceID, size);
    m_IntegrationQueue.CommitWrite(size);
}

// Provisional: objects whose data is still on its way to the graphics device are not held back.
void PreloadObjectsOperation::SetUpProgress(LoadProgress& progress, size_t objectCount)
{
    progress.progress = GetProgressAddress();
    progress.scale = 0.9f;
    progress.total = float(objectCount);
    progress.listeners.push_back({[](Object& object, void* self)
                                  {
                                      if (IsLargeAssetType(object.GetType())) // begins with them early
                                          static_cast<PreloadObjectsOperation*>(self)->QueueForIntegration(
                                              object.GetInstanceID());
                                  },
                                  this});
}

void PreloadObjectsOperation::QueueRemainingObjects()
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    GetPersistentManager()->GetLoadingInstanceIDs(instanceIDs);
    for (const int32_t instanceID : instanceIDs)
        QueueForIntegration(instanceID);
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

bool PreloadObjectsOperation::IntegrateTimeSliced(float budgetMilliseconds)
{
    const double end = GetTimeSinceStartup() + budgetMilliseconds / 1000;
    do
    {
        size_t size = sizeof(int32_t);
        const uint8_t* bytes = m_IntegrationQueue.GetReadPtr(size);
        if (size == 0)
            return true;
        int32_t instanceID;
        __builtin_memcpy(&instanceID, bytes, sizeof(instanceID));
        m_IntegrationQueue.CommitRead(sizeof(instanceID));
        GetPersistentManager()->LoadFromActivationQueue(instanceID); // it may be integrated already
    } while (GetTimeSinceStartup() < end);
    return false;
}
