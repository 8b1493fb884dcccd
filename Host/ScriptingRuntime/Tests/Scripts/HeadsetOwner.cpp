#include "Host/ScriptClasses/ScreenCapture.h"
#include "Host/ScriptClasses/Script.h"
#include "Host/ScriptClasses/XRDisplays.h"

#include <cstdlib>

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
/// Puts a headset on before the game begins, and makes pictures of the window: one while the first scene is awaited,
/// and one of the scene.
struct HeadsetOwner : MonoBehaviour
{
    static void Begin()
    {
        auto* const displays = SubsystemManager::GetSubsystemDescriptors<XRDisplaySubsystemDescriptor>();
        As<XRDisplaySubsystem>((*displays)[0]->Create())->Start();
        Object::DontDestroyOnLoad(New<GameObject>("Owner")->AddComponent<HeadsetOwner>());
    }

    void Update()
    {
        const std::string folder = getenv("HOME");
        if (!m_HasScene && GameObject::Find("Cube"))
        {
            m_HasScene = true;
            m_Frame = 20;
        }
        switch (++m_Frame)
        {
        case 10:
            return ScreenCapture::CaptureScreenshot(folder + "/Splash.png");
        case 20: // goes on when the scene is there
            m_Frame = 19;
            return;
        case 24:
            return ScreenCapture::CaptureScreenshot(folder + "/Scene.png");
        case 28:
            return Application::Quit(9);
        }
    }

private:
    int32_t m_Frame = 0;
    bool m_HasScene = false;
};
const auto s_HeadsetOwner =
    Class<HeadsetOwner, MonoBehaviour>("Game.HeadsetOwner").StaticMethod("Begin", &HeadsetOwner::Begin);
} // namespace
