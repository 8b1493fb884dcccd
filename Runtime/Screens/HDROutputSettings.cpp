/*
 * Decides whether HDR can be used, passes on requests to switch it, and tidies the luminances that
 * a display reports. What the platform can do comes from the graphics caps, what the project wants
 * from the player settings, and the rest from the fields. A switch is only noted here and in the
 * screen manager, which must exist by then.
 */
#include "Runtime/Screens/HDROutputSettings.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"

static bool IsSupported(HDROutputSettings::Support what)
{
    return GetGraphicsCaps().m_HDRDisplaySupportFlags & what;
}

static bool IsWanted()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    return settings && settings->useHDRDisplay;
}

bool HDROutputSettings::IsAvailable() const
{
    return IsSupported(kSupported) && m_DisplayHDRCapable && IsWanted();
}

void HDROutputSettings::RequestHDRModeChange(bool enable)
{
    if (!IsSupported(kSwitchableAtRuntime))
    {
        LogError("Cannot switch in or out of HDR mode at runtime if the platform doesn't support it.");
        return;
    }
    // A waiting request can't be taken back: after a request for true while HDR is off, one for
    // false ends here and the first stays.
    if (enable == m_Active || m_HDRModeChangeRequested)
        return;
    m_HDRModeChangeRequested = true;
    m_RequestedHDRMode = enable;
    // This makes the manager's pending request differ from an empty one, so that the surfaces are
    // remade though the size stays.
    GetScreenManager().RequestHDRMode(enable);
}

void HDROutputSettings::ValidateLuminance()
{
    constexpr int32_t kBrightest = 10000;
    for (int32_t* maximum : {&m_MaxFullFrameToneMapLuminance, &m_MaxToneMapLuminance})
        if (*maximum == 0 || *maximum > kBrightest)
            *maximum = kUnknownLuminance;
    // A minimum of 0 is fine beside a known maximum, say 0 and 1000, but 0 and 0 means that the
    // display told nothing. The loop must run first, as it turns that maximum into
    // kUnknownLuminance.
    const bool isNothingKnown = m_MinToneMapLuminance == 0 && m_MaxToneMapLuminance == kUnknownLuminance;
    if (m_MinToneMapLuminance > kBrightest || isNothingKnown)
        m_MinToneMapLuminance = kUnknownLuminance;

    if (!IsWanted())
        return;
    if (m_MaxFullFrameToneMapLuminance == kUnknownLuminance)
        LogStringOnce("Unable to determine Max Full Frame Tonemap Luminance from display.", kWarning);
    if (m_MaxToneMapLuminance == kUnknownLuminance)
        LogStringOnce("Unable to determine Max Tonemap Luminance from display", kWarning);
    if (m_MinToneMapLuminance == kUnknownLuminance)
        LogStringOnce("Unable to determine Min Tonemap Luminance from display", kWarning);
}
