#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"

#include <cstdint>

class Camera;
class MonoBehaviour;

/// Has the cameras render, once a frame.
// Provisional: there are no cameras.
class RenderManager
{
public:
    /// The one that is rendering, or null.
    Camera* GetCurrentCamera() const { return nullptr; }

    /// The instance IDs of those that draw to a display, in the order in which they render.
    const dynamic_array<int32_t>& GetOnscreenCameras() const { return m_OnscreenCameras; }
    /// Those that draw into textures.
    void RenderOffscreenCameras() {}
    void RenderCameras(int32_t display) {}
    /// The draws that scripts asked for, in a frame in which no camera renders.
    void DiscardCameraIntermediateRenderers() {}

    bool AnyCameraNeedsMotionVectors() const { return false; }
    /// What they saw becomes what they saw a frame ago.
    void StorePreviousCameraMatrices() {}

    /// The screen has another size: cameras take its proportions, unless they have their own.
    void ResetCameraAspects() {}

    /// The scripts with an OnRenderObject, which is called after each camera.
    IntrusiveList<MonoBehaviour>& GetOnRenderObjectCallbacks() { return m_OnRenderObjectCallbacks; }

private:
    dynamic_array<int32_t> m_OnscreenCameras;
    IntrusiveList<MonoBehaviour> m_OnRenderObjectCallbacks;
};

inline RenderManager& GetRenderManager()
{
    static RenderManager s_RenderManager;
    return s_RenderManager;
}
