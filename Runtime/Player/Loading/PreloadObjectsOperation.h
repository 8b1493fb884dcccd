#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Player/Loading/PreloadManagerOperation.h"

#include <memory>

class Object;
struct LoadProgress;

/// Loads a list of objects. They awake a few at a time, the large assets while others are still being read.
class PreloadObjectsOperation : public PreloadManagerOperation
{
public:
    explicit PreloadObjectsOperation(MemLabelId label);

    void Perform() override;
    bool IntegrateTimeSliced(float budgetMilliseconds) override;
    void IntegrateMainThread() override;
    bool TracksPendingIntegration() const override { return true; }

    dynamic_array<int32_t>& GetInstanceIDs() { return m_InstanceIDs; }
    /// With false, objects may be read in the order in which they lie in their files.
    void SetKeepOrder(bool keepOrder) { m_KeepOrder = keepOrder; }

protected:
    ~PreloadObjectsOperation() override;

    /// Sets up a progress that goes up to 0.9, and passes large assets on.
    void SetUpProgress(LoadProgress& progress, size_t objectCount);
    /// Passes on what has been read and not been passed on yet, except for meshes without their collision meshes.
    void QueueRemainingObjects();
    /// Finishes these meshes, and passes them on, too.
    void QueueBakedMeshes();

private:
    struct Queues;

    void IntegrateEarly(Object& object);

    dynamic_array<int32_t> m_InstanceIDs;
    bool m_KeepOrder = true;
    std::unique_ptr<Queues> m_Queues; // until all is integrated
};
