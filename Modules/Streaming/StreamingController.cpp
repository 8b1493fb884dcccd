/*
 * Lets a switched-off camera count as a viewer for texture streaming while a countdown runs.
 * SetPreloading starts that state, Update ends it once the camera is on or the time is up, and
 * GetCameraRecord reads it whenever StreamingManager asks for a view. The camera is looked up anew
 * at each use and not kept, so it may come and go between frames. Update runs only between
 * AddToManager and RemoveFromManager, which also put the controller on the manager's list and take
 * it off.
 */
#include "Modules/Streaming/StreamingController.h"

#include "Modules/Streaming/StreamingManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/TextureStreaming/TextureStreamingJobData.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

template <class TransferFunction>
void StreamingController::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_StreamingMipmapBias, "m_StreamingMipmapBias");
}
IMPLEMENT_OBJECT_TRANSFER(StreamingController)
REGISTER_NATIVE_CLASS(StreamingController, "Streaming")

void StreamingController::Reset()
{
    Super::Reset();
    m_StreamingMipmapBias = 0;
    m_ActivateCameraOnTimeout = false;
    // The ID of the other camera may stay as it is: it is read only after a timeout, and
    // SetPreloading, which must come before that, sets it again.
    CancelPreloading();
}

void StreamingController::AddToManager()
{
    GetBehaviourManager().AddBehaviour(m_UpdateNode, kNativeBehaviourOrder);
    if (StreamingManager* const manager = GetStreamingManagerPtr())
        manager->AddController(*this);
}

void StreamingController::RemoveFromManager()
{
    GetBehaviourManager().RemoveBehaviour(m_UpdateNode);
    if (StreamingManager* const manager = GetStreamingManagerPtr())
        manager->RemoveController(*this);
}

Camera* StreamingController::FindCamera() const
{
    return GetGameObject().GetComponent<Camera>();
}

// --- Preloading ---

void StreamingController::SetPreloading(float timeout, bool activateCameraOnTimeout, const Camera* cameraToDisable)
{
    if (const Camera* const camera = FindCamera(); camera && camera->GetEnabled())
        return;
    m_IsPreloading = true;
    m_PreloadTimeLeft = timeout;
    m_ActivateCameraOnTimeout = activateCameraOnTimeout;
    // Kept as an ID and looked up at the timeout, so a camera destroyed during the countdown
    // leaves no dangling pointer.
    m_CameraToDisable = Object::PointerToID(cameraToDisable);
}

void StreamingController::CancelPreloading()
{
    m_IsPreloading = false;
    m_PreloadTimeLeft = 0;
}

void StreamingController::Update()
{
    if (!m_IsPreloading)
        return;
    if (const Camera* const camera = FindCamera(); camera && camera->GetEnabled())
    {
        // Somebody else switched the camera on, so the other camera is left alone.
        m_IsPreloading = false;
        return;
    }
    // Must come before the comparison below, where 0 seconds left would count as a timeout in the
    // very next frame.
    if (m_PreloadTimeLeft == 0)
        return;
    const float passed = GetTimeManager().GetDeltaTime();
    // With 3 seconds left and frames of 1 second, 2 and then 1 are left, and the third frame ends
    // it, as 1 < 1 is false. Ending on equality also keeps the subtraction from arriving at 0,
    // which would mean no end.
    if (passed < m_PreloadTimeLeft)
    {
        m_PreloadTimeLeft -= passed;
        return;
    }
    m_IsPreloading = false;
    if (m_ActivateCameraOnTimeout)
        ActivateCameraOnTimeout();
}

void StreamingController::ActivateCameraOnTimeout()
{
    if (Camera* const camera = FindCamera())
        camera->SetEnabled(true);
    if (auto* const other = dynamic_object_cast<Camera>(Object::FindLoaded(m_CameraToDisable)))
        other->SetEnabled(false);
}

// --- What is seen ---

bool StreamingController::GetCameraRecord(StreamingCameraRecord& record) const
{
    record.mipBias = m_StreamingMipmapBias;
    if (Camera* const camera = FindCamera())
    {
        record.view = camera->GetLODParameters();
        record.aspect = camera->m_Aspect;
        // The record is filled in either way; the result says whether it counts.
        return m_IsPreloading || camera->GetEnabled();
    }
    record.view = {.cameraPosition = GetTransform().GetPosition(),
                   .fieldOfView = 60,
                   .orthoSize = 1,
                   .cameraPixelHeight = GetScreenManager().GetHeight()};
    record.aspect = 1;
    return true;
}
