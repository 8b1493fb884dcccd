/*
 * Checks that the settings of two services start with known defaults and keep what a script sets.
 * The settings are static and outlive each call, so the order matters: ReadDefaults before
 * anything is changed, then Change, then ReadChanges in the same player.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Services.h"

using namespace QuarnEngine;
using Ads = Advertisements::QuarnAdsSettings;
using Connect::QuarnConnectSettings;

namespace
{
void ReadDefaults()
{
    Expect(!QuarnConnectSettings::GetEnabled() && !QuarnConnectSettings::GetTestMode());
    Expect(QuarnConnectSettings::GetTestInitMode() == 0);
    Expect(QuarnConnectSettings::GetEventUrl().empty() && QuarnConnectSettings::GetConfigUrl().empty());
    Expect(!Ads::GetEnabled() && Ads::GetInitializeOnStartup() && !Ads::GetTestMode() && Ads::GetGameId(2).empty());
}

void Change()
{
    QuarnConnectSettings::SetEnabled(true);
    QuarnConnectSettings::SetTestMode(true);
    // Negative, to show that the mode is stored as it is and not clamped to the default of 0.
    QuarnConnectSettings::SetTestInitMode(-1);
    QuarnConnectSettings::SetEventUrl("events");
    // Kept apart from the event URL above; different texts would reveal a mix-up.
    QuarnConnectSettings::SetEventOldUrl("old events");
    QuarnConnectSettings::SetConfigUrl("config");
    Ads::SetEnabled(true);
    Ads::SetInitializeOnStartup(false);
    Ads::SetTestMode(true);
    Ads::SetGameId(8, "game");
}

void ReadChanges()
{
    Expect(QuarnConnectSettings::GetEnabled() && QuarnConnectSettings::GetTestMode());
    Expect(QuarnConnectSettings::GetTestInitMode() == -1);
    Expect(QuarnConnectSettings::GetEventUrl() == "events" && QuarnConnectSettings::GetEventOldUrl() == "old events");
    Expect(QuarnConnectSettings::GetConfigUrl() == "config");
    Expect(Ads::GetEnabled() && !Ads::GetInitializeOnStartup() && Ads::GetTestMode());
    // The id was set under 8 and is read under 2, which had none at first: both numbers lead to
    // the same entry.
    Expect(Ads::GetGameId(2) == "game");
}

const auto s_ConnectSettings = Class<void>("Game.ConnectSettings")
                                   .StaticMethod("ReadDefaults", &ReadDefaults)
                                   .StaticMethod("Change", &Change)
                                   .StaticMethod("ReadChanges", &ReadChanges);
} // namespace
