#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

// Scripts may ask when a game has no settings: they read what a new asset would say, and change nothing.

namespace
{
template <class T, auto kGet, auto kSet>
void BindSetting(const char* name)
{
    BindProperty<[]() -> T
                 {
                     const QuarnConnectSettings* const settings = GetQuarnConnectSettings();
                     return settings ? (settings->*kGet)() : T();
                 },
                 [](T value)
                 {
                     if (QuarnConnectSettings* const settings = GetQuarnConnectSettings())
                         (settings->*kSet)(value);
                 }>("QuarnEngine.Connect.QuarnConnectSettings", name);
}

template <auto kGet, auto kSet, bool kDefault>
void BindAdsSetting(const char* name)
{
    BindProperty<[]
                 {
                     QuarnConnectSettings* const settings = GetQuarnConnectSettings();
                     return settings ? (settings->GetAds().*kGet)() : kDefault;
                 },
                 [](bool value)
                 {
                     if (QuarnConnectSettings* const settings = GetQuarnConnectSettings())
                         (settings->GetAds().*kSet)(value);
                 }>("QuarnEngine.Advertisements.QuarnAdsSettings", name);
}

void BindConnectSettings()
{
    using Settings = QuarnConnectSettings;
    BindSetting<bool, &Settings::GetEnabled, &Settings::SetEnabled>("enabled");
    BindSetting<bool, &Settings::GetTestMode, &Settings::SetTestMode>("testMode");
    BindSetting<core::string, &Settings::GetEventUrl, &Settings::SetEventUrl>("eventUrl");
    BindSetting<core::string, &Settings::GetEventOldUrl, &Settings::SetEventOldUrl>("eventOldUrl");
    BindSetting<core::string, &Settings::GetConfigUrl, &Settings::SetConfigUrl>("configUrl");
    BindSetting<int32_t, &Settings::GetTestInitMode, &Settings::SetTestInitMode>("testInitMode");

    using Ads = QuarnAdsSettings;
    BindAdsSetting<&Ads::GetEnabled, &Ads::SetEnabled, false>("enabled");
    BindAdsSetting<&Ads::GetInitializeOnStartup, &Ads::SetInitializeOnStartup, true>("initializeOnStartup");
    BindAdsSetting<&Ads::GetTestMode, &Ads::SetTestMode, false>("testMode");
    BindInternalCall("QuarnEngine.Advertisements.QuarnAdsSettings::GetGameId",
                     [](int32_t platform)
                     {
                         QuarnConnectSettings* const settings = GetQuarnConnectSettings();
                         return settings ? settings->GetAds().GetGameId() : core::string();
                     });
    BindInternalCall("QuarnEngine.Advertisements.QuarnAdsSettings::SetGameId",
                     [](int32_t platform, const core::string& id)
                     {
                         if (QuarnConnectSettings* const settings = GetQuarnConnectSettings())
                             settings->GetAds().SetGameId(id);
                     });
}
} // namespace

void RegisterModule_QuarnConnect()
{
    static Module module{.registerInternalCalls = &BindConnectSettings};
    ModuleCallbacks::Get().AddModule(module);
}
