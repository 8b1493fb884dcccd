#pragma once

#include "Runtime/GameCode/Behaviour.h"

class Camera;
struct StreamingCameraRecord;

/// Says how well textures are to be seen from its game object: by the camera there, or, without one, by an imagined
/// camera. A camera that is switched off counts while the controller preloads what it will see:
///
///     controller.SetPreloading(2, true, currentCamera);      // cuts to our camera in two seconds
class StreamingController : public Behaviour
{
    DECLARE_NATIVE_CLASS(StreamingController, Behaviour, 1542919678)
    DECLARE_OBJECT_TRANSFER()

public:
    StreamingController(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, true) {}

    void Reset() override;
    void Update() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    /// Preloads until the camera is switched on, for `timeout` seconds at most; 0 is for as long as it takes. Then, if
    /// wanted, the camera is switched on, and the other one off. Does nothing when the camera is on already.
    void SetPreloading(float timeout, bool activateCameraOnTimeout, const Camera* cameraToDisable);
    void CancelPreloading();
    bool IsPreloading() const { return m_IsPreloading; }

    float GetStreamingMipmapBias() const { return m_StreamingMipmapBias; }
    /// Added to all levels: less than 0 for sharper textures.
    void SetStreamingMipmapBias(float bias) { m_StreamingMipmapBias = bias; }

    /// False while nobody looks from here.
    bool GetCameraRecord(StreamingCameraRecord& record) const;

private:
    Camera* FindCamera() const;
    void ActivateCameraOnTimeout();

    float m_StreamingMipmapBias = 0;
    bool m_IsPreloading = false;
    bool m_ActivateCameraOnTimeout = false;
    float m_PreloadTimeLeft = 0; // in seconds; 0: no end
    int32_t m_CameraToDisable = 0;
    BehaviourListNode m_UpdateNode{this};
};
