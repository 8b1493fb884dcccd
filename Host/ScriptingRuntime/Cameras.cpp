#include "Host/ScriptingRuntime/Cameras.h"

namespace QuarnEngine
{

static const auto s_Camera =
    Class<Camera, Behaviour>("QuarnEngine.Camera", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();

Array<Camera*>* Camera::GetAllCameras()
{
    auto* cameras = Array<Camera*>::New(CallEngine<"QuarnEngine.Camera::GetAllCamerasCount", int32_t>());
    CallEngine<"QuarnEngine.Camera::GetAllCamerasImpl", int32_t>(cameras);
    return cameras;
}

} // namespace QuarnEngine
