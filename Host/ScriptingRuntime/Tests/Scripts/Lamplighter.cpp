#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/VisualEffects.h"

#include <cstdlib>

using namespace QuarnEngine;

namespace
{
/// Lights forty lanterns of the effect beside it, tells how many there are, and makes a picture.
struct Lamplighter : MonoBehaviour
{
    void Update()
    {
        auto* const effect = GetComponent<VFX::VisualEffect>();
        switch (++m_Frame)
        {
        case 1:
            return effect->SetPaused(true);
        case 3:
            return effect->Simulate(1 / 60.0F, 40);
        case 4:
            Debug::Log(std::to_string(effect->GetAliveParticleCount()) + " lanterns after " +
                       std::to_string(effect->GetTime()) + " s");
            return ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/Lanterns.png");
        case 8:
            return Application::Quit(7);
        }
    }

private:
    int32_t m_Frame = 0;
};
const auto s_Lamplighter = Class<Lamplighter, MonoBehaviour>("Game.Lamplighter");
} // namespace
