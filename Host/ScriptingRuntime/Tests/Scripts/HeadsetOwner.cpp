#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/XRDisplays.h"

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
        if (!m_HasSplash && GameObject::Find("Quad"))
        {
            m_HasSplash = true; // on a slow machine no other frame may show it
            ScreenCapture::CaptureScreenshot(folder + "/Splash.png");
        }
        if (!GameObject::Find("Cube"))
            return;
        switch (++m_Frame)
        {
        case 4:
            return ScreenCapture::CaptureScreenshot(folder + "/Scene.png");
        case 8:
            return Application::Quit(9);
        }
    }

private:
    int32_t m_Frame = 0; // of the scene
    bool m_HasSplash = false;
};
const auto s_HeadsetOwner =
    Class<HeadsetOwner, MonoBehaviour>("Game.HeadsetOwner").StaticMethod("Begin", &HeadsetOwner::Begin);
} // namespace
