#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"

class StreamingController;

/// Tells the texture streaming manager, in every frame, from where textures are seen: by the StreamingControllers, and
/// by all other cameras, if the quality settings want them. In games without this manager, cameras count all the same.
class StreamingManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(StreamingManager, GlobalGameManager, 1403656975)

public:
    StreamingManager(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;

    // Controllers are added while they are enabled.
    void AddController(const StreamingController& controller);
    void RemoveController(const StreamingController& controller);

    void Update();

private:
    dynamic_array<int32_t> m_ControllerIDs{kMemStreamingManager};
};

/// Returns null in games that don't have it.
inline StreamingManager* GetStreamingManagerPtr()
{
    return static_cast<StreamingManager*>(GetManagerFromContext(kStreamingManager));
}
