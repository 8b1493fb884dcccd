#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Player/SplashScreen.h"

class GfxDevice;
class Material;
class Rectf;
class Sprite;
class Texture2D;

/// The pictures of the splash screen, and since when they are shown. Times are in seconds since the start-up.
struct SplashScreenState
{
    SplashScreenStage m_Stage = kSplashScreenNotStarted;
    double m_BeginTime = 0;
    float m_TotalDuration = 0; ///< of all logos
    double m_PhaseStart = 0;   ///< of the current logo, or of the fading
    double m_PhaseDuration = 0;
    size_t m_LogoIndex = 0;
    PPtr<Sprite> m_CurrentLogo; ///< none: there is only the background
    PPtr<Sprite> m_EngineLogo;
    bool m_EngineLogoFooter = false;       ///< the engine's logo stands below each of the others
    PPtr<Texture2D> m_BackgroundLandscape; ///< the project's images; one that cannot be loaded is asked for only once
    PPtr<Texture2D> m_BackgroundPortrait;
    PPtr<Material> m_BackgroundMaterial; ///< none: the shader is missing, and nothing is drawn
    PPtr<Material> m_ForegroundMaterial;
    float m_BackgroundZoom = 0; ///< 1: 5 % a second
    float m_LogoZoom = 0;
    bool m_StartedByScript = false;
};

constexpr float kSplashScreenFadeDuration = 0.5F;

// For these, screens are in pixels, with the device's projection to match.

/// The colour with which the background is drawn. Images stay as they are. The project's colour is made darker or
/// lighter, so that the logos stand out, as far as the project wants it.
ColorRGBAf GetSplashScreenBackgroundColor(const Texture2D* image);

void ClearSplashScreen(GfxDevice& device);
void DrawSplashScreenBackground(GfxDevice& device, SplashScreenState& state, const Rectf& screen, double now);
void DrawSplashScreenForeground(GfxDevice& device, const SplashScreenState& state, const Rectf& screen, double now);
