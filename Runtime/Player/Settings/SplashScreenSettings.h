#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Rectf.h"

#include <algorithm>

class Sprite;
class Texture2D;

struct SplashScreenLogo
{
    PPtr<Sprite> logo;
    float duration = 0; ///< in seconds

    static const char* GetTypeString() { return "SplashScreenLogo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

/// The settings of the splash screen. They are part of the player settings, and stored among their fields.
class SplashScreenSettings
{
public:
    /// Keeps the engine's logo.
    void Reset();

    bool GetShowSplashScreen() const { return m_ShowQuarnSplashScreen; }
    bool GetShowSplashLogo() const { return m_ShowQuarnSplashLogo; }
    float GetOverlayOpacity() const { return std::max(0.0F, m_SplashScreenOverlayOpacity); }
    float GetBackgroundLandscapeAspect() const { return m_SplashScreenBackgroundLandscapeAspect; }
    float GetBackgroundPortraitAspect() const { return m_SplashScreenBackgroundPortraitAspect; }
    const Rectf& GetBackgroundLandscapeUvs() const { return m_SplashScreenBackgroundLandscapeUvs; }
    const Rectf& GetBackgroundPortraitUvs() const { return m_SplashScreenBackgroundPortraitUvs; }
    int32_t GetBackgroundLandscape() const { return m_SplashScreenBackgroundLandscape.GetInstanceID(); }
    int32_t GetBackgroundPortrait() const { return m_SplashScreenBackgroundPortrait.GetInstanceID(); }
    int32_t GetSplashLogo() const { return m_QuarnSplashLogo.GetInstanceID(); }
    bool IsSplashLogo(const Sprite* sprite) const;

    /// Transfers the fields at the level of the settings that hold them.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool m_ShowQuarnSplashScreen = true;
    bool m_ShowQuarnSplashLogo = true; ///< among the logos
    int32_t m_SplashScreenLogoStyle = 1;
    int32_t m_SplashScreenAnimation = 1;
    int32_t m_SplashScreenDrawMode = 0;
    float m_SplashScreenBackgroundAnimationZoom = 1;
    float m_SplashScreenLogoAnimationZoom = 1;
    float m_SplashScreenBackgroundLandscapeAspect = 1;
    float m_SplashScreenBackgroundPortraitAspect = 1;
    float m_SplashScreenOverlayOpacity = 1;
    Rectf m_SplashScreenBackgroundLandscapeUvs = {0, 0, 1, 1}; ///< the part of the image that is shown
    Rectf m_SplashScreenBackgroundPortraitUvs = {0, 0, 1, 1};
    dynamic_array<SplashScreenLogo> m_SplashScreenLogos; ///< in the order in which they are shown
    PPtr<Texture2D> m_SplashScreenBackgroundLandscape;
    PPtr<Texture2D> m_SplashScreenBackgroundPortrait;
    ColorRGBAf m_SplashScreenBackgroundColor = {31 / 255.0F, 31 / 255.0F, 32 / 255.0F, 1};
    PPtr<Texture2D> m_VirtualRealitySplashScreen;
    PPtr<Sprite> m_QuarnSplashLogo;
};
