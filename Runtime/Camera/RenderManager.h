#pragma once

#include "Runtime/Core/IntrusiveList.h"

class Camera;
class MonoBehaviour;

/// Has the cameras render, once a frame.
// Provisional: there are no cameras.
class RenderManager
{
public:
    /// The one that is rendering, or null.
    Camera* GetCurrentCamera() const { return nullptr; }

    /// The screen has another size: cameras take its proportions, unless they have their own.
    void ResetCameraAspects() {}

    /// The scripts with an OnRenderObject, which is called after each camera.
    IntrusiveList<MonoBehaviour>& GetOnRenderObjectCallbacks() { return m_OnRenderObjectCallbacks; }

private:
    IntrusiveList<MonoBehaviour> m_OnRenderObjectCallbacks;
};

inline RenderManager& GetRenderManager()
{
    static RenderManager s_RenderManager;
    return s_RenderManager;
}
