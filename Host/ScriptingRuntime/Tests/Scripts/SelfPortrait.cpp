#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
/// Takes a picture of the window, "Photo.png", and ends the game.
struct SelfPortrait : MonoBehaviour
{
    void Update()
    {
        constexpr int32_t kPicture = 5, kEnd = 8;
        ++m_FrameCount;
        if (m_FrameCount == kPicture)
            ScreenCapture::CaptureScreenshot("Photo.png");
        else if (m_FrameCount == kEnd)
            Application::Quit(6);
    }

private:
    int32_t m_FrameCount = 0;
};
const auto s_SelfPortrait = Class<SelfPortrait, MonoBehaviour>("Game.SelfPortrait");
} // namespace
