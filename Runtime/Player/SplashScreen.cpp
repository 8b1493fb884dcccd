/*
 * Takes the splash screen through its stages, with one static state that the functions here share.
 * No timer runs: IsSplashScreenFinished and DrawSplashScreen compare the clock with the start and
 * length of the current phase, and begin the next phase when it is over. A phase is one logo, or
 * the fade at the end. BeginSplashScreen takes images and times from the player settings;
 * CancelSplashScreen, which also ends the fade, lets the images go. SplashScreenDrawing draws from
 * the same state.
 */
#include "Runtime/Player/SplashScreen.h"

#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/XRStartupInterface.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/SplashScreenDrawing.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>

namespace
{
constexpr float kShortestLogo = 2;
constexpr float kLongestLogo = 60; // more comes from damaged settings, and would keep the game from starting

ProfilerMarker s_Render("SplashScreenRender", kProfilerRender);
ProfilerMarker s_RenderBackground("SplashScreenRenderBackground", kProfilerRender);
ProfilerMarker s_RenderForeground("SplashScreenRenderForeground", kProfilerRender);

SplashScreenState s_State;

void EnterStage(SplashScreenStage stage)
{
    // Listeners hear of changes alone: starting again while logos are shown tells them nothing.
    if (s_State.m_Stage == stage)
        return;
    s_State.m_Stage = stage;
    GlobalCallbacks::Get().splashScreenStageChanged.Invoke(stage);
}

// --- Images and materials ---

/// Images that are shown stay in memory. The settings alone keep no image there, and the game may use the same ones.
void KeepImages(dynamic_array<int32_t>& instanceIDs)
{
    for (const PPtr<Sprite>& logo : {s_State.m_CurrentLogo, s_State.m_EngineLogo})
        instanceIDs.push_back(logo.GetInstanceID());
    for (const PPtr<Texture2D>& image : {s_State.m_BackgroundLandscape, s_State.m_BackgroundPortrait})
        instanceIDs.push_back(image.GetInstanceID());
}

void LetImagesGo()
{
    s_State.m_CurrentLogo = s_State.m_EngineLogo = {};
    s_State.m_BackgroundLandscape = s_State.m_BackgroundPortrait = {};
    // The materials stay for the next time, and would go on referring to an image through their
    // texture.
    for (Material* material :
         {static_cast<Material*>(s_State.m_BackgroundMaterial), static_cast<Material*>(s_State.m_ForegroundMaterial)})
        if (material)
            material->SetTexture(FastPropertyName("_MainTex"), nullptr);
}

/// Makes the material once for the whole process.
void CreateMaterial(PPtr<Material>& material, const char* name, const char* shaderName)
{
    if (material)
        return;
    Shader* shader = GetShaderNameRegistry().FindShader(shaderName);
    if (!shader)
    {
        LogError("Could not find splash screen shader: '%s'", shaderName);
        shader = GetShaderNameRegistry().FindShader("Hidden/InternalErrorShader");
    }
    // Without either shader the material stays null. Drawing then leaves its part out, and the
    // next call of CreateMaterial tries again.
    material = shader ? Material::CreateMaterial(*shader, kHiddenAndNeverSaved) : nullptr;
    if (material)
        material->SetName(name);
}

// --- The sequence of logos ---

float GetDuration(const SplashScreenLogo& logo)
{
    // std::max returns its first argument when the other is NaN, so the order matters. 0.5 becomes
    // 2, and 1000 becomes 60.
    return std::min(std::max(kShortestLogo, logo.duration), kLongestLogo); // the shortest for NaN
}

/// Returns false when there are no more.
bool SetupSplashScreenLogo(size_t index)
{
    s_State.m_CurrentLogo = {};
    s_State.m_LogoIndex = index;
    const dynamic_array<SplashScreenLogo>& logos = GetPlayerSettings().splashScreen.m_SplashScreenLogos;
    if (index >= logos.size())
        return false;
    s_State.m_PhaseDuration = GetDuration(logos[index]);
    // A logo without an image still takes its full time.
    s_State.m_CurrentLogo = static_cast<Sprite*>(logos[index].logo); // none when it cannot be loaded
    return true;
}

void SetupZoom(const SplashScreenSettings& settings)
{
    constexpr int32_t kPresetZoom = 1;
    constexpr int32_t kCustomZoom = 2;
    const bool isPreset = settings.m_SplashScreenAnimation == kPresetZoom;
    const bool isCustom = settings.m_SplashScreenAnimation == kCustomZoom;
    s_State.m_BackgroundZoom = isCustom ? settings.m_SplashScreenBackgroundAnimationZoom : isPreset ? 0.2F : 0;
    s_State.m_LogoZoom = isCustom ? settings.m_SplashScreenLogoAnimationZoom : isPreset ? 0.6F : 0;
}

void SetupSequence(const SplashScreenSettings& settings)
{
    const dynamic_array<SplashScreenLogo>& logos = settings.m_SplashScreenLogos;
    s_State.m_TotalDuration = 0;
    // Adds the limited times, as the phases use them: 1 and 100 seconds count as 2 + 60 = 62.
    for (const SplashScreenLogo& logo : logos)
        s_State.m_TotalDuration += GetDuration(logo);
    s_State.m_TotalDuration = std::max(s_State.m_TotalDuration, kShortestLogo);

    const bool showsEngineLogo = settings.GetShowSplashLogo();
    // The engine logo accompanies the others, unless it is one of them and has its own turn.
    s_State.m_EngineLogoFooter = showsEngineLogo && !logos.empty() &&
                                 std::ranges::none_of(logos, [&](const SplashScreenLogo& logo)
                                                      { return logo.logo == settings.m_QuarnSplashLogo; });
    if (SetupSplashScreenLogo(0))
        return;
    // There are no logos. The engine logo gets one short phase, or else the phase has no length
    // and the next advance begins the fade.
    s_State.m_PhaseDuration = showsEngineLogo ? kShortestLogo : 0;
    if (showsEngineLogo)
        s_State.m_CurrentLogo = s_State.m_EngineLogo;
}

/// Begins the next phase, when the current one is over after so many seconds.
void AdvanceSplashScreen(double secondsInPhase)
{
    if (s_State.m_Stage == kSplashScreenNotStarted)
        return BeginSplashScreen(false);
    if (s_State.m_Stage == kSplashScreenFinished || secondsInPhase < s_State.m_PhaseDuration)
        return;
    if (s_State.m_Stage == kSplashScreenFadingOut)
        CancelSplashScreen();
    else if (!SetupSplashScreenLogo(s_State.m_LogoIndex + 1))
        return BeginSplashScreenFade();
    // The new phase begins now, not when the old one was due to end. One call goes one phase
    // further, so a frame of 10 seconds delays the rest but skips no logo.
    s_State.m_PhaseStart = GetTimeSinceStartup();
}

void AdvanceSplashScreen()
{
    AdvanceSplashScreen(GetTimeSinceStartup() - s_State.m_PhaseStart);
}
} // namespace

void BeginSplashScreen(bool startedByScript)
{
    [[maybe_unused]] static const bool s_IsRegistered = (GetGCRootCallbacks().Register(&KeepImages), true);
    const SplashScreenSettings& settings = GetPlayerSettings().splashScreen;
    EnterStage(kSplashScreenShowingLogos);
    SetupZoom(settings);
    s_State.m_BackgroundLandscape = settings.m_SplashScreenBackgroundLandscape;
    s_State.m_BackgroundPortrait = settings.m_SplashScreenBackgroundPortrait;
    s_State.m_EngineLogo = static_cast<Sprite*>(settings.m_QuarnSplashLogo);
    if (s_State.m_EngineLogo.IsNull() && settings.GetShowSplashLogo())
    {
        // Damaged settings: the game begins without any logos.
        SetupSplashScreenLogo(settings.m_SplashScreenLogos.size());
        // The index is past the last logo and the phase has no length, so the next advance begins
        // the fade.
        s_State.m_PhaseDuration = 0;
    }
    else
    {
        CreateMaterial(s_State.m_BackgroundMaterial, "SplashScreen-Background", "Hidden/Internal-GUITexture");
        CreateMaterial(s_State.m_ForegroundMaterial, "SplashScreen-Foreground", "Sprites/Default");
        SetupSequence(settings);
    }
    // Read after images and materials are set up, so that the time for this is not taken from the
    // first logo.
    s_State.m_BeginTime = s_State.m_PhaseStart = GetTimeSinceStartup();
    s_State.m_StartedByScript = startedByScript;
}

void SetSplashScreenTime(float time)
{
    BeginSplashScreen(true);
    double left = std::max(0.0F, time);
    s_State.m_BeginTime -= left;
    // Goes through whole phases. With logos of 3 and 2 seconds, a time of 4 passes the first and
    // goes 1 second into the second. The length is saved because advancing replaces it.
    while (s_State.m_Stage != kSplashScreenFinished && left >= s_State.m_PhaseDuration)
    {
        const double duration = s_State.m_PhaseDuration;
        AdvanceSplashScreen(duration);
        left -= duration;
    }
    // Advancing has set the start to now, so the rest is taken off at the end.
    s_State.m_PhaseStart = GetTimeSinceStartup() - left;
}

void BeginSplashScreenFade()
{
    EnterStage(kSplashScreenFadingOut);
    // Called during a fade, this starts it again from full opacity.
    s_State.m_PhaseStart = GetTimeSinceStartup();
    s_State.m_PhaseDuration = kSplashScreenFadeDuration;
}

void CancelSplashScreen()
{
    EnterStage(kSplashScreenFinished);
    s_State.m_StartedByScript = false;
    LetImagesGo();
}

bool IsSplashScreenFinished()
{
    // Asking moves the sequence on. Before the start it does not begin it: that is left to
    // DrawSplashScreen.
    if (s_State.m_Stage != kSplashScreenNotStarted)
        AdvanceSplashScreen();
    else if (!GetPlayerSettings().splashScreen.GetShowSplashScreen())
        EnterStage(kSplashScreenFinished);
    return s_State.m_Stage == kSplashScreenFinished;
}

bool IsSplashScreenFadingOrDone()
{
    // Depends on the order of the stages' numbers.
    return s_State.m_Stage >= kSplashScreenFadingOut;
}

bool DrawSplashScreen(bool clearScreen)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Render);
    XRStartupInterface* headset = GetXRStartupInterface();
    if (headset && headset->HandlesSplashScreen())
    {
        CancelSplashScreen();
        return false;
    }
    // Comes before the checks below, so that the phases go on also in frames that draw nothing.
    AdvanceSplashScreen();
    if (!s_State.m_StartedByScript && !WillCurrentFrameRender())
        return false;
    if (!device.IsReadyToRender())
    {
        device.HandleDeviceReset();
        return false;
    }

    // The caller may have begun the frame already, and then has to end it as well.
    const bool beginsFrame = !device.IsInsideFrame();
    if (beginsFrame)
        device.BeginFrame();
    if (clearScreen)
        ClearSplashScreen(device);
    {
        const SavedDeviceMatrices saved(device);
        const Rectf screen = SetupDisplayPixelViewport(device, GetMainDisplayIndex());
        const double now = GetTimeSinceStartup();
        if (s_State.m_Stage != kSplashScreenFinished)
        {
            const DeviceSample backgroundSample(device, s_RenderBackground);
            DrawSplashScreenBackground(device, s_State, screen, now);
        }
        if (s_State.m_Stage == kSplashScreenShowingLogos)
        {
            const DeviceSample foregroundSample(device, s_RenderForeground);
            DrawSplashScreenForeground(device, s_State, screen, now);
        }
    }
    if (beginsFrame)
        device.EndFrame();
    return true;
}

void UpdateSplashScreenFrame()
{
    if (IsSplashScreenFinished())
        return;
    BeginOverlay();
    // Clearing during the fade would wipe out the game that shows through.
    DrawSplashScreen(!IsSplashScreenFadingOrDone());
}
