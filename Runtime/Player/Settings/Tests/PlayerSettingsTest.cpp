/*
 * Checks what the player settings make of older and current stored data, what Reset keeps, how
 * CheckConsistency mends bad values, and when the settings act on the log. The tests change,
 * rename or fill fields of the default stored object and read it into the fixture's player. The
 * results are compared member by member, or as the bytes that the player writes.
 */
#include "Runtime/Player/Settings/PlayerSettings.h"

#include "GameData/Managers.h"
#include "Runtime/Logging/LogType.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using namespace GameData;

namespace
{
struct PlayerSettingsTest : testing::Test, ObjectSystem
{
    PlayerSettings& player = *MakeObject<PlayerSettings>();
};

void Rename(StoredObject& object, std::string_view from, const char* to)
{
    object[from].name = to;
}
} // namespace

TEST_F(PlayerSettingsTest, ReadsOlderVersions)
{
    PlayerSettings::InitializeClass();
    StoredObject old = DefaultPlayerSettings();
    old.version = 18;
    old["hdrBitDepth"] = 2;
    Rename(old, "hdrBitDepth", "D3DHDRBitDepth");
    // A name that the player does not know makes the field absent. Version 18 then reads as false
    // here, and as true for legacyClampBlendShapeWeights.
    Rename(old, "androidUseSwappy", "forgotten");
    Rename(old, "legacyClampBlendShapeWeights", "forgotten too");
    old["defaultScreenWidthWeb"] = 333;
    Rename(old, "defaultScreenWidthWeb", "defaultWebScreenWidth");
    ReadStoredWithTypeTree(player, old);
    EXPECT_EQ(player.hdrBitDepth, 2);
    EXPECT_FALSE(player.androidUseSwappy);
    EXPECT_TRUE(player.legacyClampBlendShapeWeights);
    EXPECT_EQ(player.defaultScreenWidthWeb, 333);

    // Puts back what the first read has changed. The same data, now called version 20, gives true
    // for the absent androidUseSwappy: the result depends on the version.
    player.Reset();
    old.version = 20;
    ReadStoredWithTypeTree(player, old);
    EXPECT_TRUE(player.androidUseSwappy);
}

TEST_F(PlayerSettingsTest, BringsTheOldBackgroundColorUpToDate)
{
    const ColorRGBAf present = SplashScreenSettings().m_SplashScreenBackgroundColor;
    // The color (34, 44, 54) gives way to the present default in version 12, but is kept in
    // version 13. One step of red, 35 for 34, is enough to keep it in version 12 too.
    const struct
    {
        uint16_t version;
        float red;
        bool isReplaced;
    } cases[] = {{12, 34 / 255.0F, true}, {12, 35 / 255.0F, false}, {13, 34 / 255.0F, false}};
    for (const auto& test : cases)
    {
        StoredObject stored = DefaultPlayerSettings();
        stored.version = test.version;
        Field& color = stored["m_SplashScreenBackgroundColor"];
        color["r"] = test.red;
        color["g"] = 44 / 255.0F;
        color["b"] = 54 / 255.0F;
        ReadStoredWithTypeTree(player, stored);
        EXPECT_EQ(player.splashScreen.m_SplashScreenBackgroundColor == present, test.isReplaced) << test.version;
    }
}

TEST_F(PlayerSettingsTest, ResetsWhatIsNotTheProductsOwn)
{
    StoredObject stored = DefaultPlayerSettings();
    FillWithDistinctValues(stored);
    ReadStored(player, stored);
    const core::string productName = player.productName;
    const int32_t logo = player.splashScreen.GetSplashLogo();
    player.Reset();
    EXPECT_EQ(player.productName, productName);
    EXPECT_EQ(player.splashScreen.GetSplashLogo(), logo);

    // All else is as in a new project.
    StoredObject fresh = DefaultPlayerSettings();
    for (const char* kept : {"productGUID", "companyName", "productName", "AID", "m_QuarnSplashLogo",
                             "invalidatedPatternTexture", "cloudProjectId", "projectName", "organizationId"})
        fresh[kept] = stored[kept];
    fresh["reserved"] = stored["reserved"];
    // Taken from the player after Reset, so the comparison says nothing about what Reset does with
    // them.
    fresh["m_StackTraceTypes"] = std::vector<int32_t>(player.m_StackTraceTypes.begin(), player.m_StackTraceTypes.end());
    for (const char* name : {"mobileMTRenderingBaked", "AID", "playerMinOpenGLESVersion"})
        std::erase_if(fresh.fields, [&](const Field& field) { return field.name == name; });
    EXPECT_EQ(DescribeLayout(player), DescribeLayout(fresh));
    EXPECT_EQ(WriteStored(player), StoredBytes(fresh));
}

TEST_F(PlayerSettingsTest, MendsValuesOutOfRange)
{
    player.m_ActiveColorSpace = 7;
    player.m_SpriteBatchVertexThreshold = 0;
    player.targetPixelDensity = 5000;
    // Two entries of six: these are kept, and the missing four are filled with 1.
    player.m_StackTraceTypes = {0, 2};
    player.xboxOnePresentImmediateThreshold = -1;
    player.vulkanNumSwapchainBuffers = 0;
    player.CheckConsistency();
    EXPECT_EQ(player.m_ActiveColorSpace, 1);
    EXPECT_EQ(player.m_SpriteBatchVertexThreshold, 300);
    EXPECT_EQ(player.targetPixelDensity, 1000);
    EXPECT_EQ(player.m_StackTraceTypes, (dynamic_array<int32_t>{0, 2, 1, 1, 1, 1}));
    EXPECT_EQ(player.xboxOnePresentImmediateThreshold, 100u);
    EXPECT_EQ(player.vulkanNumSwapchainBuffers, 2u);
}

TEST_F(PlayerSettingsTest, OnlyThePlayersOwnSettingsReachTheLog)
{
    // The log's setting outlasts the test, so it is put back at the end. The checks between are
    // EXPECT, which lets that line run after a failure.
    const StackTraceLogType before = GetStackTraceLogType(kLogTypeWarning);
    player.m_StackTraceTypes[kLogTypeWarning] = kStackTraceNone;
    player.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(GetStackTraceLogType(kLogTypeWarning), kStackTraceNone);

    EXPECT_EQ(GetActiveColorSpace(), kUninitializedColorSpace);
    SetManagerPtrInContext(kPlayerSettings, &player);
    EXPECT_EQ(GetActiveColorSpace(), kGammaColorSpace);
    // Once player is the manager, another object's AwakeFromLoad leaves the log alone: it stays at
    // none although other asks for full.
    PlayerSettings& other = *MakeObject<PlayerSettings>();
    other.m_StackTraceTypes[kLogTypeWarning] = kStackTraceFull;
    other.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(GetStackTraceLogType(kLogTypeWarning), kStackTraceNone);
    SetStackTraceLogType(kLogTypeWarning, before);
}

TEST_F(PlayerSettingsTest, FindsQualityLevelsByNameOrNumber)
{
    player.qualitySettingsNames = {"low ", "Ultra"};
    // Case and outer blanks do not count in names. Text that matches no name is taken as a number,
    // which is not held against the two levels: "3" gives 3. A leading zero or blank makes it no
    // number, and the answer is -1.
    const struct
    {
        const char* name;
        int32_t index;
    } cases[] = {{" ultra\t", 1}, {"LOW", 0}, {"3", 3}, {"+2", 2}, {"-4", -4}, {"03", -1}, {" 3", -1}, {"", -1}};
    for (const auto& test : cases)
        EXPECT_EQ(player.GetQualitySettingsIndex(test.name), test.index) << test.name;
}

TEST_F(PlayerSettingsTest, SplashScreenIsNeverLessThanTransparent)
{
    EXPECT_FALSE(player.splashScreen.IsSplashLogo(nullptr));
    player.splashScreen.m_SplashScreenOverlayOpacity = -0.5F;
    EXPECT_EQ(player.splashScreen.GetOverlayOpacity(), 0);
}
