/*
 * Stores and loads the splash screen settings, resets them and recognizes the engine's logo. One
 * Transfer template serves reading, writing, remapping of references and type trees, so the order
 * of its lines is the order of the stored data.
 */
#include "Runtime/Player/Settings/SplashScreenSettings.h"

#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Runtime/Sprites/Sprite.h"

namespace
{
constexpr ColorRGBAf kFormerBackgroundColor(34 / 255.0F, 44 / 255.0F, 54 / 255.0F, 1);
}

template <class TransferFunction>
void SplashScreenLogo::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(logo, "logo");
    transfer.Transfer(duration, "duration");
    transfer.Align();
}

template <class TransferFunction>
void SplashScreenSettings::Transfer(TransferFunction& transfer)
{
// The stored name is the member's own name, so renaming a member changes the format.
#define TRANSFER(field) transfer.Transfer(field, #field)
    TRANSFER(m_SplashScreenBackgroundColor);
    // Older data that still holds the former default gets the present one, 31, 31, 32. Another
    // color was chosen on purpose and stays.
    if (transfer.IsVersionSmallerOrEqual(12) && m_SplashScreenBackgroundColor == kFormerBackgroundColor)
        m_SplashScreenBackgroundColor = SplashScreenSettings().m_SplashScreenBackgroundColor;
    TRANSFER(m_ShowQuarnSplashScreen);
    TRANSFER(m_ShowQuarnSplashLogo);
    // The two bools above would leave the float that follows unaligned.
    transfer.Align();
    TRANSFER(m_SplashScreenOverlayOpacity);
    TRANSFER(m_SplashScreenAnimation);
    TRANSFER(m_SplashScreenLogoStyle);
    TRANSFER(m_SplashScreenDrawMode);
    transfer.Align();
    TRANSFER(m_SplashScreenBackgroundAnimationZoom);
    TRANSFER(m_SplashScreenLogoAnimationZoom);
    TRANSFER(m_SplashScreenBackgroundLandscapeAspect);
    TRANSFER(m_SplashScreenBackgroundPortraitAspect);
    TRANSFER(m_SplashScreenBackgroundLandscapeUvs);
    TRANSFER(m_SplashScreenBackgroundPortraitUvs);
    // The fields that refer to assets come after this line, so that the return skips just them.
    if (transfer.HasFlag(kTransferForUnusedAssets))
        return; // the splash screen keeps its images, as long as it shows them
    TRANSFER(m_SplashScreenLogos);
    TRANSFER(m_SplashScreenBackgroundLandscape);
    TRANSFER(m_SplashScreenBackgroundPortrait);
    TRANSFER(m_QuarnSplashLogo);
    TRANSFER(m_VirtualRealitySplashScreen);
#undef TRANSFER
}
// The template's body is visible only here, so each kind of transfer needs its instantiation.
template void SplashScreenSettings::Transfer(StreamedBinaryWrite&);
template void SplashScreenSettings::Transfer(StreamedBinaryRead&);
template void SplashScreenSettings::Transfer(PPtrRemapTransfer&);
template void SplashScreenSettings::Transfer(TypeTreeGenerator&);
template void SplashScreenSettings::Transfer(SafeBinaryRead&);

void SplashScreenSettings::Reset()
{
    // Copied first, because the assignment below overwrites every field.
    const PPtr<Sprite> engineLogo = m_QuarnSplashLogo;
    *this = SplashScreenSettings();
    m_QuarnSplashLogo = engineLogo;
}

bool SplashScreenSettings::IsSplashLogo(const Sprite* sprite) const
{
    // Null is never the logo, even when no logo is set.
    return sprite && sprite->GetInstanceID() == m_QuarnSplashLogo.GetInstanceID();
}
