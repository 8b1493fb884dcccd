/*
 * Gives the splash screen's settings their defaults and carries them to and from stored data. A
 * single template serves writing, reading, remapping of references and type trees alike, so the
 * order of its calls is the layout of the stored fields, and moving one changes the format.
 * Whatever a transfer doesn't fill keeps the value that Reset() gave it in the constructor. One
 * old default colour is replaced on the way.
 */
#include "Runtime/Player/SplashScreenSettings.h"

#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <string_view>

// Provisional: the classes themselves are missing.
template <>
struct PPtrTypeString<Sprite>
{
    // A template can't be specialised after it has been used, so these names must stand before the
    // instantiations at the end.
    static constexpr std::string_view kText = "PPtr<Sprite>";
};
template <>
struct PPtrTypeString<Texture2D>
{
    static constexpr std::string_view kText = "PPtr<Texture2D>";
};

namespace
{
// About 0.122, 0.122 and 0.125. It serves both new settings and old ones that still hold the
// former default.
constexpr ColorRGBAf kBackgroundColor(31 / 255.0F, 31 / 255.0F, 32 / 255.0F, 1);
constexpr ColorRGBAf kFormerBackgroundColor(34 / 255.0F, 44 / 255.0F, 54 / 255.0F, 1);
constexpr int16_t kLastVersionWithFormerColor = 12; // of the player settings
} // namespace

void SplashScreenSettings::Reset()
{
    m_ShowQuarnSplashScreen = true;
    m_ShowQuarnSplashLogo = true;
    m_SplashScreenLogoStyle = 1;
    m_SplashScreenAnimation = 1;
    m_SplashScreenDrawMode = 0;
    m_SplashScreenBackgroundAnimationZoom = 1;
    m_SplashScreenLogoAnimationZoom = 1;
    m_SplashScreenBackgroundLandscapeAspect = 1;
    m_SplashScreenBackgroundPortraitAspect = 1;
    m_SplashScreenOverlayOpacity = 1;
    m_SplashScreenBackgroundLandscapeUvs = Rectf(0, 0, 1, 1);
    m_SplashScreenBackgroundPortraitUvs = Rectf(0, 0, 1, 1);
    m_SplashScreenLogos.clear();
    // Clearing alone may keep the memory of the list, so it is asked to give that back too.
    m_SplashScreenLogos.shrink_to_fit();
    m_SplashScreenBackgroundLandscape = {};
    m_SplashScreenBackgroundPortrait = {};
    m_SplashScreenBackgroundColor = kBackgroundColor;
    m_VirtualRealitySplashScreen = {};
}

template <class TransferFunction>
void SplashScreenSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_SplashScreenBackgroundColor, "m_SplashScreenBackgroundColor");
    // Needs the colour that was just transferred. Settings of version 12 with the former default
    // change to the new one, while any other colour in them was chosen by the project and stays.
    // From version 13 on, even the former default counts as chosen.
    if (transfer.IsVersionSmallerOrEqual(kLastVersionWithFormerColor) &&
        m_SplashScreenBackgroundColor == kFormerBackgroundColor)
        m_SplashScreenBackgroundColor = kBackgroundColor;

    transfer.Transfer(m_ShowQuarnSplashScreen, "m_ShowQuarnSplashScreen");
    transfer.Transfer(m_ShowQuarnSplashLogo, "m_ShowQuarnSplashLogo");
    // The two flags before it don't fill a whole word, so the stream is padded before the opacity.
    transfer.Align();
    transfer.Transfer(m_SplashScreenOverlayOpacity, "m_SplashScreenOverlayOpacity");
    transfer.Transfer(m_SplashScreenAnimation, "m_SplashScreenAnimation");
    transfer.Transfer(m_SplashScreenLogoStyle, "m_SplashScreenLogoStyle");
    transfer.Transfer(m_SplashScreenDrawMode, "m_SplashScreenDrawMode");
    transfer.Align();
    transfer.Transfer(m_SplashScreenBackgroundAnimationZoom, "m_SplashScreenBackgroundAnimationZoom");
    transfer.Transfer(m_SplashScreenLogoAnimationZoom, "m_SplashScreenLogoAnimationZoom");
    transfer.Transfer(m_SplashScreenBackgroundLandscapeAspect, "m_SplashScreenBackgroundLandscapeAspect");
    transfer.Transfer(m_SplashScreenBackgroundPortraitAspect, "m_SplashScreenBackgroundPortraitAspect");
    transfer.Transfer(m_SplashScreenBackgroundLandscapeUvs, "m_SplashScreenBackgroundLandscapeUvs");
    transfer.Transfer(m_SplashScreenBackgroundPortraitUvs, "m_SplashScreenBackgroundPortraitUvs");
    transfer.Transfer(m_SplashScreenLogos, "m_SplashScreenLogos");
    transfer.Transfer(m_SplashScreenBackgroundLandscape, "m_SplashScreenBackgroundLandscape");
    transfer.Transfer(m_SplashScreenBackgroundPortrait, "m_SplashScreenBackgroundPortrait");
    transfer.Transfer(m_QuarnSplashLogo, "m_QuarnSplashLogo");
    transfer.Transfer(m_VirtualRealitySplashScreen, "m_VirtualRealitySplashScreen");
}

// The template's body can be seen only here. A further kind of transfer needs its own line, or its
// callers fail to link.
template void SplashScreenSettings::Transfer(StreamedBinaryWrite&);
template void SplashScreenSettings::Transfer(StreamedBinaryRead&);
template void SplashScreenSettings::Transfer(PPtrRemapTransfer&);
template void SplashScreenSettings::Transfer(TypeTreeGenerator&);
template void SplashScreenSettings::Transfer(SafeBinaryRead&);
