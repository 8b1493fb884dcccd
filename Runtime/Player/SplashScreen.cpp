#include "Runtime/Player/SplashScreen.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>

namespace
{
constexpr float kShortestLogo = 2;
constexpr float kFadeDuration = 0.5f;

ProfilerMarker s_Render("SplashScreenRender", kProfilerRender);

struct SplashScreenState
{
    SplashScreenStage stage = kSplashScreenNotStarted;
    size_t logo = 0;
    double phaseStart = 0; // of this logo, or of the fading
    double phaseDuration = 0;
    bool isForScripts = false;
};
SplashScreenState s_State;

void EnterStage(SplashScreenStage stage)
{
    if (s_State.stage == stage)
        return;
    s_State.stage = stage;
    GlobalCallbacks::Get().splashScreenStageChanged.Invoke(stage);
}

bool ShowLogo(size_t index)
{
    const SplashScreenSettings& settings = GetPlayerSettings().splashScreen;
    const bool isEngineLogoAlone = settings.m_SplashScreenLogos.empty() && settings.GetShowSplashLogo();
    if (index >= settings.m_SplashScreenLogos.size() + isEngineLogoAlone)
        return false;
    s_State.logo = index;
    s_State.phaseDuration =
        isEngineLogoAlone ? kShortestLogo : std::max(settings.m_SplashScreenLogos[index].duration, kShortestLogo);
    return true;
}

/// Begins the next phase, when the current one is over after so many seconds.
void Advance(double secondsInPhase)
{
    if (s_State.stage == kSplashScreenNotStarted)
        return BeginSplashScreen(false);
    if (s_State.stage == kSplashScreenFinished || secondsInPhase < s_State.phaseDuration)
        return;
    if (s_State.stage == kSplashScreenFadesOut)
        CancelSplashScreen();
    else if (!ShowLogo(s_State.logo + 1))
        return BeginSplashScreenFade();
    s_State.phaseStart = GetTimeSinceStartup();
}

void Advance()
{
    Advance(GetTimeSinceStartup() - s_State.phaseStart);
}
} // namespace

SplashScreenStage GetSplashScreenStage()
{
    return s_State.stage;
}

void BeginSplashScreen(bool forScripts)
{
    s_State.isForScripts = forScripts;
    EnterStage(kSplashScreenShowsLogos);
    s_State.phaseStart = GetTimeSinceStartup();
    if (!ShowLogo(0))
        s_State.phaseDuration = 0;
}

void SetSplashScreenTime(float time)
{
    BeginSplashScreen(true);
    double left = std::max(time, 0.0f);
    while (s_State.stage != kSplashScreenFinished && left >= s_State.phaseDuration)
    {
        const double duration = s_State.phaseDuration;
        Advance(duration);
        left -= duration;
    }
    s_State.phaseStart = GetTimeSinceStartup() - left;
}

void BeginSplashScreenFade()
{
    EnterStage(kSplashScreenFadesOut);
    s_State.phaseStart = GetTimeSinceStartup();
    s_State.phaseDuration = kFadeDuration;
}

void CancelSplashScreen()
{
    EnterStage(kSplashScreenFinished);
    s_State.isForScripts = false;
}

bool IsSplashScreenFinished()
{
    if (s_State.stage != kSplashScreenNotStarted)
        Advance();
    else if (!GetPlayerSettings().splashScreen.GetShowSplashScreen())
        EnterStage(kSplashScreenFinished);
    return s_State.stage == kSplashScreenFinished;
}

ColorRGBAf GetSplashScreenBackgroundColor()
{
    constexpr int32_t kLightLogos = 1;
    constexpr float kEnough = 0.5f; // from the logos' own brightness
    const SplashScreenSettings& settings = GetPlayerSettings().splashScreen;
    const auto& [r, g, b, a] = settings.m_SplashScreenBackgroundColor;
    const bool isDarkened = settings.m_SplashScreenLogoStyle == kLightLogos;
    const float distance = isDarkened ? std::max({r, g, b}) : 1 - std::min({r, g, b});
    const float share = distance > kEnough ? (1 - kEnough / distance) * settings.GetOverlayOpacity() : 0;
    const auto mix = [&](float channel) { return channel * (1 - share) + (isDarkened ? 0 : share); };
    return {mix(r), mix(g), mix(b), 1};
}

bool DrawSplashScreen(bool clearScreen)
{
    ProfilerMarker::AutoSample sample(s_Render);
    Advance();
    GfxDevice& device = *GetGfxDevice();
    const bool isWanted = s_State.isForScripts || WillCurrentFrameRender();
    if (!isWanted || (!device.IsReadyToRender() && !device.HandleDeviceReset()))
        return false;

    const bool beginsFrame = !device.IsInsideFrame();
    if (beginsFrame)
        device.BeginFrame();
    if (clearScreen)
    {
        const ColorRGBAf color = GetSplashScreenBackgroundColor();
        const bool isLinear = GetActiveColorSpace() == kLinearColorSpace;
        device.Clear(kGfxClearAll, isLinear ? GammaToLinearSpace(color) : color, 1, 0);
    }
    if (beginsFrame)
        device.EndFrame();
    return true;
}

void UpdateSplashScreenFrame()
{
    if (!IsSplashScreenFinished())
        DrawSplashScreen(s_State.stage < kSplashScreenFadesOut);
}
