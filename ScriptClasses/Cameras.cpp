#include "ScriptClasses/Cameras.h"

namespace QuarnEngine
{

template <Camera::Listener* kListener>
static void Fire(Camera* camera)
{
    if (*kListener)
        (*kListener)(camera);
}

static const auto s_Camera = Class<Camera, Behaviour>("QuarnEngine.Camera", "QuarnEngine.CoreModule.dll")
                                 .ConstructedAtBirth()
                                 .StaticMethod("FireOnPreCull", &Fire<&Camera::onPreCull>)
                                 .StaticMethod("FireOnPreRender", &Fire<&Camera::onPreRender>)
                                 .StaticMethod("FireOnPostRender", &Fire<&Camera::onPostRender>);

static const auto s_OnDemandRendering =
    Class<OnDemandRendering, TrenoxObject>("QuarnEngine.Rendering.OnDemandRendering", "QuarnEngine.CoreModule.dll")
        .StaticMethod("GetRenderFrameInterval",
                      [](int32_t& interval) { interval = OnDemandRendering::renderFrameInterval; });

Array<Camera*>* Camera::GetAllCameras()
{
    auto* cameras = Array<Camera*>::New(CallEngine<"QuarnEngine.Camera::GetAllCamerasCount", int32_t>());
    CallEngine<"QuarnEngine.Camera::GetAllCamerasImpl", int32_t>(cameras);
    return cameras;
}

} // namespace QuarnEngine
