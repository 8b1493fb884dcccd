/*
 * Checks how the engine lists, places and resets cameras, by calling it from a script and
 * comparing the answers with values worked out by hand. CheckCameras must start in a scene without
 * cameras and leaves three behind. ChangeCurrentCamera goes through whatever cameras exist, so
 * without any it tests only the null case. A static object at the end registers both under the
 * name of a script class.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Script.h"

#include <cmath>

using namespace QuarnEngine;

namespace
{
Camera* AddCamera(const char* name, float depth)
{
    auto* camera = New<GameObject>(name)->AddComponent<Camera>();
    camera->SetDepth(depth);
    return camera;
}

/// Expects a screen of 800 by 600 pixels.
void CheckCameras()
{
    Expect(!Camera::GetMain() && Camera::GetAllCameras()->Length() == 0);
    Camera* back = AddCamera("back", 1);
    Camera* front = AddCamera("front", 2);
    back->GetGameObject()->SetTag("MainCamera");
    Expect(Camera::GetMain() == back);
    Array<Camera*>* cameras = Camera::GetAllCameras();
    Expect(cameras->Length() == 2 && (*cameras)[0] == back && (*cameras)[1] == front);
    back->SetEnabled(false);
    // A disabled camera is not the main one, in spite of its tag, and is missing from the list.
    Expect(!Camera::GetMain() && Camera::GetAllCameras()->Length() == 1);
    // What doesn't fit is left out.
    back->SetEnabled(true);
    cameras = Array<Camera*>::New(1);
    Expect(CallEngine<"QuarnEngine.Camera::GetAllCamerasImpl", int32_t>(cameras) == 1 && (*cameras)[0] == back);
    ExpectThrows<System::ArgumentNullException>(
        [] { CallEngine<"QuarnEngine.Camera::GetAllCamerasImpl", int32_t>(static_cast<Array<Camera*>*>(nullptr)); });

    front->SetRect({0.5F, 0, 0.5F, 1});
    // The right half of the screen: 0.5 * 800 = 400 for both the left edge and the width, at the
    // full height of 600.
    Expect(front->GetPixelWidth() == 400 && front->GetPixelRect() == Rect{400, 0, 400, 600});
    front->GetTransform()->SetPosition({1, 2, 3});
    const Vector3 screen = front->WorldToScreenPoint({1, 2, 13});
    // The point lies straight ahead, so it lands in the middle of the camera's own half, 400 + 400
    // / 2 = 600, with its distance 13 - 3 = 10 as z.
    Expect(screen == Vector3{600, 300, 10});
    const Vector3 place = front->ScreenPointToRay(screen).GetPoint(10);
    // The ray starts 0.3 in front of the camera, not at it, so 10 along it is 3 + 0.3 + 10 = 13.3.
    Expect(std::abs(place.x - 1) + std::abs(place.y - 2) + std::abs(place.z - 13.3F) < 0.001F);

    front->SetFieldOfView(500);
    Expect(front->GetFieldOfView() == 179);
    front->SetOrthographic(true);
    Expect(front->GetProjectionMatrix() != back->GetProjectionMatrix());
    back->CopyFrom(front);
    Expect(front->GetProjectionMatrix() == back->GetProjectionMatrix());

    CallEngine<"QuarnEngine.Camera::Reset">(front);
    Expect(front->GetProjectionMatrix() == AddCamera("new", 3)->GetProjectionMatrix());
    // The reset undid the depth of 2 as well, so front is now sorted before the others.
    Expect((*Camera::GetAllCameras())[0] == front);
}

/// Each camera in turn is the current one, then none is.
void ChangeCurrentCamera()
{
    for (Camera* camera : *Camera::GetAllCameras())
    {
        CallEngine<"QuarnEngine.Camera::SetupCurrent">(camera);
        Expect(CallEngine<"QuarnEngine.Camera::get_current", Camera*>() == camera);
    }
    CallEngine<"QuarnEngine.Camera::SetupCurrent">(static_cast<Camera*>(nullptr));
    Expect(!CallEngine<"QuarnEngine.Camera::get_current", Camera*>());
}

const auto s_CameraCalls = Class<void>("Game.CameraCalls")
                               .StaticMethod("CheckCameras", &CheckCameras)
                               .StaticMethod("ChangeCurrentCamera", &ChangeCurrentCamera);
} // namespace
