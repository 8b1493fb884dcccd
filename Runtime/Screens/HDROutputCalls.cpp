/*
 * Lets scripts read and change the HDROutputSettings that the screen manager keeps, and look up
 * how a colour gamut shows colours. Calls on the settings fetch them anew through GetSettings or
 * GetCheckedHDROutputSettings, so they hold no pointer between calls. Both raise an exception
 * without a screen manager; the second also raises one while HDR is not available, but still hands
 * out the settings. An exception can therefore come together with a real value or a change that
 * was made.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"

#include <array>

// Scripts name a display with every call, yet there are only the settings of the one that shows the player.

namespace
{
/// Returns null, with an exception, when there are none.
HDROutputSettings* GetSettings(ScriptingExceptionPtr* exception)
{
    if (ScreenManager* screen = GetScreenManagerPtr())
        return &screen->GetHDROutputSettings();
    *exception = CreateInvalidOperationException(
        "Cannot obtain the HDROutputSettings as HDR displays are not supported on this platform.");
    return nullptr;
}

/// For what depends on the display: raises an exception, too, when it can't show HDR. What a script sets then holds
/// anyway.
HDROutputSettings* GetCheckedHDROutputSettings(ScriptingExceptionPtr* exception)
{
    HDROutputSettings* settings = GetSettings(exception);
    // Without settings, GetSettings has raised its exception already, and a second one must not
    // replace it.
    if (!settings || settings->IsAvailable())
        return settings;
    // Missing player settings count as HDR not being enabled. With useHDRDisplay set, the cause
    // must be the platform or the display, so the other message is used.
    const PlayerSettings* player = GetPlayerSettingsPtr();
    *exception =
        player && player->useHDRDisplay
            ? CreateInvalidOperationException(
                  "Cannot obtain information from an HDR display, check that one is available via "
                  "HDROutputSettings::available before trying to retrieve data from it.")
            : CreateInvalidOperationException("Cannot obtain information from an HDR display. HDR is not enabled in "
                                              "the player settings for this project.");
    return settings;
}

// Binds a call that reads one field. Field and check are template arguments, so the lambda needs
// no capture. Without a screen manager the script gets the exception and the field's default, such
// as 160 for m_PaperWhiteNits.
template <auto kField, auto kGetSettings = &GetCheckedHDROutputSettings>
void BindGetter(const char* name)
{
    BindInternalCall(name,
                     [](int32_t display, ScriptingExceptionPtr* exception)
                     {
                         const HDROutputSettings* settings = kGetSettings(exception);
                         return settings ? settings->*kField : HDROutputSettings().*kField;
                     });
}

void SetAutomaticTonemapping(int32_t, bool enable, ScriptingExceptionPtr* exception)
{
    // Only switching it on needs the platform's support, and a refusal is a line in the log, not
    // an exception. Switching it off goes through on any platform.
    if (enable && !(GetGraphicsCaps().m_HDRDisplaySupportFlags & HDROutputSettings::kAutomaticTonemapping))
        LogError("Cannot enable automatic HDR tonemapping if the platform doesn't support it.");
    else if (HDROutputSettings* settings = GetCheckedHDROutputSettings(exception))
        settings->m_AutomaticHDRTonemapping = enable;
}

/// How a display of each colour gamut shows colours, in the numbers of the script API; -1 for gamuts that don't exist.
void BindColorGamuts()
{
    // Being static, it can be used in the lambdas below without a capture. The gamut is unsigned,
    // so a negative number from a script becomes a huge one and gives -1 as well.
    static constexpr auto kLookUp = [](std::span<const int8_t> values, uint32_t gamut)
    { return gamut < values.size() ? int32_t(values[gamut]) : -1; };

    BindInternalCall("QuarnEngine.ColorGamutUtility::GetColorPrimaries",
                     [](uint32_t gamut) {
                         // The gamut is the index: 3 gives 2, and 6 is past the end and gives -1.
                         // The array lives until the call returns, which is as long as the span
                         // needs it.
                         return kLookUp(std::array<int8_t, 6>{0, 0, 1, 2, 1, 1}, gamut);
                     });
    // The answer is 0 for gamuts 0 to 5; the array is there for its length, which makes others -1.
    BindInternalCall("QuarnEngine.ColorGamutUtility::GetWhitePoint",
                     [](uint32_t gamut) { return kLookUp(std::array<int8_t, 6>{}, gamut); });
    BindInternalCall("QuarnEngine.ColorGamutUtility::GetTransferFunction",
                     [](uint32_t gamut) {
                         return kLookUp(std::array<int8_t, 6>{0, 3, 3, 0, 2, 2}, gamut);
                     });
}

bool GetAvailable(int32_t display, ScriptingExceptionPtr* exception)
{
    // Takes the unchecked settings, as scripts ask this to find out whether HDR can be had: a
    // plain false must not come with an exception.
    const HDROutputSettings* settings = GetSettings(exception);
    return settings && settings->IsAvailable();
}

void SetPaperWhiteNits(int32_t display, float nits, ScriptingExceptionPtr* exception)
{
    if (HDROutputSettings* settings = GetCheckedHDROutputSettings(exception))
        settings->m_PaperWhiteNits = nits;
}

void RequestHDRModeChange(int32_t display, bool enable, ScriptingExceptionPtr* exception)
{
    // The request is passed on even when the exception is raised. HDROutputSettings decides by
    // itself whether it can switch.
    if (HDROutputSettings* settings = GetCheckedHDROutputSettings(exception))
        settings->RequestHDRModeChange(enable);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindColorGamuts();
        // Calls bound with GetSettings, like this one, can be read without an HDR display. Those
        // that leave out the second argument raise an exception then.
        BindGetter<&HDROutputSettings::m_Active, &GetSettings>("QuarnEngine.HDROutputSettings::GetActive");
        BindInternalCall<&GetAvailable>("QuarnEngine.HDROutputSettings::GetAvailable");
        BindGetter<&HDROutputSettings::m_AutomaticHDRTonemapping, &GetSettings>(
            "QuarnEngine.HDROutputSettings::GetAutomaticHDRTonemapping");
        BindInternalCall<&SetAutomaticTonemapping>("QuarnEngine.HDROutputSettings::SetAutomaticHDRTonemapping");

        BindGetter<&HDROutputSettings::m_DisplayColorGamut>("QuarnEngine.HDROutputSettings::GetDisplayColorGamut");
        BindGetter<&HDROutputSettings::m_GraphicsFormat>("QuarnEngine.HDROutputSettings::GetGraphicsFormat");
        BindGetter<&HDROutputSettings::m_MaxFullFrameToneMapLuminance>(
            "QuarnEngine.HDROutputSettings::GetMaxFullFrameToneMapLuminance");
        BindGetter<&HDROutputSettings::m_MaxToneMapLuminance>("QuarnEngine.HDROutputSettings::GetMaxToneMapLuminance");
        BindGetter<&HDROutputSettings::m_MinToneMapLuminance>("QuarnEngine.HDROutputSettings::GetMinToneMapLuminance");
        BindGetter<&HDROutputSettings::m_PaperWhiteNits>("QuarnEngine.HDROutputSettings::GetPaperWhiteNits");
        BindInternalCall<&SetPaperWhiteNits>("QuarnEngine.HDROutputSettings::SetPaperWhiteNits");
        BindGetter<&HDROutputSettings::m_HDRModeChangeRequested>(
            "QuarnEngine.HDROutputSettings::GetHDRModeChangeRequested");
        BindInternalCall<&RequestHDRModeChange>("QuarnEngine.HDROutputSettings::RequestHDRModeChangeInternal");
    });
} // namespace
