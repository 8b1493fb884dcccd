/*
 * Hands the texture streaming manager its viewers once a frame, from a player loop step that is
 * set in the constructor and cleared in MainThreadCleanup. For that time the streaming manager's
 * own adding of cameras is switched off, and Update does it instead: first the listed controllers,
 * then the cameras without one.
 */
#include "Modules/Streaming/StreamingManager.h"

#include "Modules/Streaming/StreamingController.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

REGISTER_NATIVE_CLASS(StreamingManager, "Streaming")

StreamingManager::StreamingManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    GetTextureStreamingManager().SetAddsRenderingCameras(false);
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_UpdateStreamingManager,
                      []
                      {
                          // The step captures nothing and asks for the manager in each frame, so
                          // it does nothing when there is none.
                          StreamingManager* const manager = GetStreamingManagerPtr();
                          if (manager && GetTextureStreamingManager().IsStreamingInEffect())
                              manager->Update();
                      });
}

void StreamingManager::MainThreadCleanup()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_UpdateStreamingManager, nullptr);
    GetTextureStreamingManager().SetAddsRenderingCameras(true);
    Super::MainThreadCleanup();
}

void StreamingManager::AddController(const StreamingController& controller)
{
    m_ControllerIDs.push_back(controller.GetInstanceID());
}

void StreamingManager::RemoveController(const StreamingController& controller)
{
    erase(m_ControllerIDs, controller.GetInstanceID());
}

void StreamingManager::Update()
{
    TextureStreamingManager& streaming = GetTextureStreamingManager();
    for (const int32_t controllerID : m_ControllerIDs)
    {
        // IDs are kept instead of pointers, so a controller that is no longer loaded is found as
        // null and skipped.
        const auto* const controller = static_cast<StreamingController*>(Object::FindLoaded(controllerID));
        StreamingCameraRecord record;
        if (controller && controller->GetCameraRecord(record))
            streaming.AddCamera(record);
    }
    // Leaves out cameras with a controller, which has spoken for them above. Otherwise such a
    // camera would count a second time, without its bias, and also undo the effect of a bias above
    // 0.
    streaming.AddRenderingCameras([](const Camera& camera)
                                  { return camera.GetGameObject().GetComponent<StreamingController>() != nullptr; });
}
