#include "Modules/QuarnConnect/QuarnConnectSettings.h"

#include "GameData/Managers.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct QuarnConnectSettingsTest : testing::Test, ScriptingSystem
{
    QuarnConnectSettings& settings = *MakeObject<QuarnConnectSettings>();
};
} // namespace

TEST_F(QuarnConnectSettingsTest, AreStored)
{
    ExpectStoredAs(settings, GameData::DefaultQuarnConnectSettings());
}

TEST_F(QuarnConnectSettingsTest, PurchasesAreCounted)
{
    settings.GetPurchasing().SetEnabled(true);
    EXPECT_TRUE(settings.GetPurchasing().GetEnabled());
    EXPECT_TRUE(settings.GetAnalytics().GetEnabled());
    settings.GetAnalytics().SetEnabled(false);
    EXPECT_FALSE(settings.GetPurchasing().GetEnabled());
    EXPECT_FALSE(settings.GetAnalytics().GetEnabled());
}

TEST_F(QuarnConnectSettingsTest, ScriptsReadAndChangeThem)
{
    RunScript("Game.ConnectSettings", "Change");
    RunScript("Game.ConnectSettings", "ReadDefaults"); // the game has none

    SetManagerPtrInContext(kQuarnConnectSettings, &settings);
    RunScript("Game.ConnectSettings", "ReadDefaults");
    RunScript("Game.ConnectSettings", "Change");
    RunScript("Game.ConnectSettings", "ReadChanges");

    settings.Reset();
    EXPECT_FALSE(settings.GetEnabled());
    EXPECT_EQ(settings.GetEventUrl(), "events");
}
