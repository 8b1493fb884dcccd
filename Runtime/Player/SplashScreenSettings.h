/*
 * Holds what a project sets for its splash screen: whether it is shown, its background for wide
 * and for tall screens, its logos and how they move. The values change only through Reset() and
 * Transfer(), and the rest of the player reads them by getters. Pictures are kept as references
 * and handed out as instance IDs, so the classes of the pictures need only be declared here.
 */
#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Rectf.h"

class Sprite;
class Texture2D;

// One entry of the list of logos. It has a Transfer() of its own because the list is transferred
// entry by entry, and its order of fields is part of the stored format as well.
struct SplashScreenLogo
{
    PPtr<Sprite> logo;
    float duration = 0; ///< in seconds

    static const char* GetTypeString() { return "SplashScreenLogo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(logo, "logo");
        transfer.Transfer(duration, "duration");
        transfer.Align();
    }
};

/// What the player shows while the first scene loads: a part of the player settings.
class SplashScreenSettings
{
public:
    // The plain fields below have no initial values of their own. A new one must be set in
    // Reset(), or it stays undefined until a transfer fills it.
    SplashScreenSettings() { Reset(); }

    /// Keeps the engine's logo.
    void Reset();

    /// Inline among the fields of the player settings, whose stored version decides how old colours are read.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool GetShowSplashScreen() const { return m_ShowQuarnSplashScreen; }
    bool GetShowSplashLogo() const { return m_ShowQuarnSplashLogo; }
    // Negative values become 0, and so does NaN, since it is not greater than 0. There is no upper
    // limit: -0.5 gives 0, but 1.5 stays 1.5.
    float GetOverlayOpacity() const { return m_SplashScreenOverlayOpacity > 0 ? m_SplashScreenOverlayOpacity : 0; }
    const ColorRGBAf& GetBackgroundColor() const { return m_SplashScreenBackgroundColor; }
    int32_t GetAnimation() const { return m_SplashScreenAnimation; }
    int32_t GetLogoStyle() const { return m_SplashScreenLogoStyle; }
    int32_t GetDrawMode() const { return m_SplashScreenDrawMode; }
    float GetBackgroundAnimationZoom() const { return m_SplashScreenBackgroundAnimationZoom; }
    float GetLogoAnimationZoom() const { return m_SplashScreenLogoAnimationZoom; }
    float GetBackgroundLandscapeAspect() const { return m_SplashScreenBackgroundLandscapeAspect; }
    float GetBackgroundPortraitAspect() const { return m_SplashScreenBackgroundPortraitAspect; }
    const Rectf& GetBackgroundLandscapeUvs() const { return m_SplashScreenBackgroundLandscapeUvs; }
    const Rectf& GetBackgroundPortraitUvs() const { return m_SplashScreenBackgroundPortraitUvs; }
    // The reference is to the list itself, so it must not be used across a Reset() or a
    // Transfer(), which change the entries.
    const dynamic_array<SplashScreenLogo>& GetLogos() const { return m_SplashScreenLogos; }

    // Instance IDs; 0 for none.
    int32_t GetBackgroundLandscape() const { return m_SplashScreenBackgroundLandscape.GetInstanceID(); }
    int32_t GetBackgroundPortrait() const { return m_SplashScreenBackgroundPortrait.GetInstanceID(); }
    int32_t GetVirtualRealitySplashScreen() const { return m_VirtualRealitySplashScreen.GetInstanceID(); }
    int32_t GetSplashLogo() const { return m_QuarnSplashLogo.GetInstanceID(); }
    // Compares IDs, not pointers. The check for null comes first, so that no sprite is never taken
    // for the logo, even while none is set and the ID is 0.
    bool IsSplashLogo(const Object* sprite) const { return sprite && sprite->GetInstanceID() == GetSplashLogo(); }

private:
    bool m_ShowQuarnSplashScreen;
    bool m_ShowQuarnSplashLogo;
    int32_t m_SplashScreenLogoStyle;
    int32_t m_SplashScreenAnimation;
    int32_t m_SplashScreenDrawMode;
    float m_SplashScreenBackgroundAnimationZoom;
    float m_SplashScreenLogoAnimationZoom;
    float m_SplashScreenBackgroundLandscapeAspect;
    float m_SplashScreenBackgroundPortraitAspect;
    float m_SplashScreenOverlayOpacity;
    Rectf m_SplashScreenBackgroundLandscapeUvs;
    Rectf m_SplashScreenBackgroundPortraitUvs;
    dynamic_array<SplashScreenLogo> m_SplashScreenLogos;
    PPtr<Texture2D> m_SplashScreenBackgroundLandscape;
    PPtr<Texture2D> m_SplashScreenBackgroundPortrait;
    ColorRGBAf m_SplashScreenBackgroundColor;
    PPtr<Texture2D> m_VirtualRealitySplashScreen;
    // The one field that Reset() leaves alone. Until a transfer fills it, it is what PPtr's own
    // constructor makes it.
    PPtr<Sprite> m_QuarnSplashLogo;
};
