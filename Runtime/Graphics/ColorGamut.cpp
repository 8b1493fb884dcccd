/*
 * Chooses the gamut to show the game in and remembers it for the frame. GetActiveColorGamut calls
 * ComputeActiveColorGamut when the frame number changes, which asks the HDR output first and then
 * tests the project's list with IsColorGamutSupported. sRGB is the answer when nothing else fits.
 */
#include "Runtime/Graphics/ColorGamut.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>

bool IsColorGamutSupported(ColorGamut gamut)
{
    const ScreenManager* screen = GetScreenManagerPtr();
    return gamut == kColorGamutSRGB ||
           (gamut == kColorGamutP3 && GetGraphicsCaps().m_HasWideColor && screen && screen->HasWideGamut());
}

ColorGamut ComputeActiveColorGamut()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    if (!settings)
        return kColorGamutSRGB;
    if (ScreenManager* screen = GetScreenManagerPtr())
    {
        const HDROutputSettings& output = screen->GetHDROutputSettings();
        if (output.m_Active && output.m_DisplayColorGamut != kColorGamutSRGB)
            return ColorGamut(output.m_DisplayColorGamut);
    }
    const dynamic_array<int32_t>& wanted = settings->m_ColorGamuts;
    // The list's order decides: for 3, 0 on a display without wide gamut, 3 is refused and 0 is
    // taken. Numbers other than these two are passed over.
    const auto* found = std::find_if(wanted.begin(), wanted.end(),
                                     [](int32_t gamut) { return IsColorGamutSupported(ColorGamut(gamut)); });
    return found != wanted.end() ? ColorGamut(*found) : kColorGamutSRGB;
}

ColorGamut GetActiveColorGamut()
{
    constexpr int32_t kNever = -1;
    static int32_t s_Frame = kNever;
    static ColorGamut s_Gamut = kColorGamutSRGB;
    const TimeManager* time = GetTimeManagerPtr();
    const int32_t frame = time ? time->GetRenderFrameCount() : kNever;
    // Without a time manager there is no frame to go by, so each call computes afresh.
    if (frame == kNever || frame != s_Frame)
        s_Gamut = ComputeActiveColorGamut();
    s_Frame = frame;
    return s_Gamut;
}
