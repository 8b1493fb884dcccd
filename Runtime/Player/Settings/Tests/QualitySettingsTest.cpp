/*
 * Checks how quality levels come out of stored data of several versions, how the setters limit
 * what they are given, and what a change of level does to the textures and the screen manager. The
 * fixture registers its PlayerSettings as the manager and then resets the quality settings, so a
 * test starts from the levels that Reset makes unless it reads others.
 */
#include "Runtime/Player/Settings/QualitySettings.h"

#include "GameData/Managers.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using namespace GameData;

namespace
{
struct QualitySettingsTest : testing::Test, ObjectSystem
{
    QualitySettingsTest()
    {
        // The members below are already made when this body runs. The manager is set first because
        // the quality settings depend on the player settings for mip stripping.
        SetManagerPtrInContext(kPlayerSettings, &player);
        quality.Reset();
    }
    // Preferences outlast the object, so a level remembered in one test would otherwise reach the
    // next.
    ~QualitySettingsTest() { PlayerPrefs::DeleteKey("QuarnGraphicsQuality"); }

    PlayerSettings& player = *MakeObject<PlayerSettings>();
    QualitySettings& quality = *MakeObject<QualitySettings>();
};

Field GetLevelRecord(std::string name)
{
    // A copy, since the object that it comes from is gone after this line.
    Field record = DefaultQualitySettings({"old"})["m_QualitySettings"][0];
    record.name = std::move(name);
    record["shadowProjection"] = 1;
    return record;
}
} // namespace

TEST_F(QualitySettingsTest, ReadsOlderVersions)
{
    QualitySettings::InitializeClass();
    StoredObject stored = DefaultQualitySettings({"1", "2", "3", "4", "5", "6"});
    stored.version = 4;
    // In version 4 this index becomes the current one, and the names "1" to "6" give way to the
    // fixed ones.
    stored.fields.push_back(Int("m_DefaultStandaloneQuality", 2));
    ReadStoredWithTypeTree(quality, stored);
    EXPECT_EQ(quality.GetCurrentIndex(), 2);
    EXPECT_EQ(quality.GetNames(),
              (dynamic_array<core::string>{"Very Low", "Low", "Medium", "High", "Very High", "Ultra"}));

    for (const uint16_t version : {3, 2})
    {
        SCOPED_TRACE(version);
        // Versions 3 and 2 have no list: the levels are fields of the object itself, found by
        // their names.
        stored = {.classID = 47, .className = "QualitySettings", .version = version};
        for (const char* name : {"Fastest", "Fast", "Simple", "Good", "Beautiful", "Fantastic"})
            stored.fields.push_back(GetLevelRecord(name));
        stored["Good"]["pixelLightCount"] = 33;
        ReadStoredWithTypeTree(quality, stored);
        ASSERT_EQ(quality.GetLevels().size(), 6u);
        EXPECT_EQ(quality.GetCurrentIndex(), 3);
        EXPECT_EQ(quality.GetLevels()[3].pixelLightCount, 33);
        // GetLevelRecord stores 1; version 3 keeps it, and version 2 gives 0.
        EXPECT_EQ(quality.GetLevels()[5].shadowProjection, version == 3);
    }
}

TEST_F(QualitySettingsTest, ReadsOlderLevels)
{
    QualitySettings::InitializeClass();
    StoredObject stored = DefaultQualitySettings({"a"});
    for (Field* level : {&stored["m_QualitySettings"]["Array"].children[0], &stored["m_QualitySettings"][0]})
    {
        // It is the level that is old, not the object, whose version stays as it is.
        level->version = 1;
        (*level)["skinWeights"] = 4;
        (*level)["skinWeights"].name = "blendWeights";
        (*level)["globalTextureMipmapLimit"] = 5;
        (*level)["globalTextureMipmapLimit"].name = "textureQuality";
        (*level)["softParticles"] = true;
        (*level)["softParticles"].name = "syncToVBL";
    }
    ReadStoredWithTypeTree(quality, stored);
    ASSERT_EQ(quality.GetLevels().size(), 1u);
    const QualitySetting& level = quality.GetLevels()[0];
    EXPECT_EQ(level.skinWeights, 4);
    EXPECT_EQ(level.globalTextureMipmapLimit, 5);
    // The old field is a bool here: true becomes a count of 1.
    EXPECT_EQ(level.vSyncCount, 1);
    EXPECT_TRUE(level.useLegacyDetailDistribution);
}

TEST_F(QualitySettingsTest, KeepsValuesInRange)
{
    const auto check = [&](auto setter, auto field, auto value, auto expected)
    {
        (quality.*setter)(value);
        EXPECT_EQ(quality.GetCurrent().*field, expected) << value;
    };
    using Q = QualitySettings;
    using L = QualitySetting;
    // Counts between the allowed ones go down, 3 to 2, while 0 goes up to 1. The first pair gives
    // the list its type, which lets the others be plain braces.
    for (const auto& [count, expected] : {std::pair(3, 2), {0, 1}, {9, 4}})
        check(&Q::SetShadowCascades, &L::shadowCascades, count, expected);
    for (const auto& [samples, expected] : {std::pair(3, 2), {5, 4}, {16, 8}, {1, 0}})
        check(&Q::SetAntiAliasing, &L::antiAliasing, samples, expected);
    // Unlike samples, bones go up to the next allowed number: 3 to 4, and 7 to 255.
    for (const auto& [bones, expected] : {std::pair(3, 4), {7, 255}, {0, 0}, {2, 2}})
        check(&Q::SetSkinWeights, &L::skinWeights, bones, expected);
    check(&Q::SetLODBias, &L::lodBias, 0.0F, 0.01F);
    check(&Q::SetMaximumLODLevel, &L::maximumLODLevel, 9, 7);
    check(&Q::SetGlobalTextureMipmapLimit, &L::globalTextureMipmapLimit, 20, 14);
    check(&Q::SetAsyncUploadBufferSize, &L::asyncUploadBufferSize, 4000, 2047);
    check(&Q::SetAsyncUploadTimeSlice, &L::asyncUploadTimeSlice, 0, 1);
    check(&Q::SetResolutionScalingFixedDPIFactor, &L::resolutionScalingFixedDPIFactor, 20.0F, 10.0F);
    check(&Q::SetShadowDistance, &L::shadowDistance, -1.0F, 0.0F);
    quality.SetVSyncCount(9);
    EXPECT_EQ(quality.GetCurrent().vSyncCount, 4);
}

TEST_F(QualitySettingsTest, TellsTheScreenOfItsSamples)
{
    struct Screen : ScreenManager
    {
        void ReapplyResolution() override { ++count; }
        int count = 0;
    } screen;
    SetScreenManager(&screen);
    quality.SetAntiAliasing(4);
    quality.SetAntiAliasing(5); // which is 4
    EXPECT_EQ(screen.count, 1);
    quality.SetQualityLevel(0, true);
    EXPECT_EQ(screen.count, 2);
    // The screen lives on the stack, so the manager must not point to it after the test.
    SetScreenManager(nullptr);
}

TEST_F(QualitySettingsTest, RemembersTheLevel)
{
    EXPECT_EQ(quality.GetCurrentIndex(), 5);
    quality.SetQualityLevel(-3, false);
    EXPECT_EQ(quality.GetCurrentIndex(), 0);
    EXPECT_EQ(Texture::GetGlobalMipmapLimit(), 1);
    quality.SetQualityLevel(99, true);
    EXPECT_EQ(Texture::GetGlobalMipmapLimit(), 0);
    EXPECT_EQ(Texture::GetAnisotropicFiltering(), kAnisotropicFilteringForceEnable);

    QualitySettings& loaded = *MakeObject<QualitySettings>();
    ReadStored(loaded, DefaultQualitySettings({"a", "b", "c"}));
    loaded.CheckConsistency();
    // A remembered level past the end becomes the last one: 10 gives 2 with three levels.
    PlayerPrefs::SetInt("QuarnGraphicsQuality", 10);
    loaded.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(loaded.GetCurrentIndex(), 2);
}

TEST_F(QualitySettingsTest, HasAtLeastOneLevel)
{
    QualitySettings& empty = *MakeObject<QualitySettings>();
    empty.CheckConsistency();
    EXPECT_EQ(empty.GetNames(), (dynamic_array<core::string>{"High"}));
}

TEST_F(QualitySettingsTest, LimitsMipmapsOfGroups)
{
    StoredObject stored = DefaultQualitySettings({"a", "b"});
    stored["m_TextureMipmapLimitGroupNames"].Append() = "Walls";
    stored["m_TextureMipmapLimitGroupNames"].Append() = "Faces";
    // Both levels get the same limit, so it does not matter which of them is current.
    for (int level : {0, 1})
        stored["m_QualitySettings"][level]["globalTextureMipmapLimit"] = 1;
    ReadStored(quality, stored);
    quality.CheckConsistency();
    quality.AwakeFromLoad(kAwakeFromFile);

    MipmapLimitSettings settings;
    // Group names are compared with their case, so "walls" is not found.
    EXPECT_FALSE(quality.SetTextureMipmapLimitSettings("walls", {}));
    EXPECT_FALSE(quality.GetTextureMipmapLimitSettings("walls", settings));
    EXPECT_EQ(settings, (MipmapLimitSettings{-1, -1}));
    EXPECT_TRUE(quality.SetTextureMipmapLimitSettings("Walls", {kMipmapLimitOffset, 2}));
    EXPECT_TRUE(quality.SetTextureMipmapLimitSettings("Faces", {kMipmapLimitOverride, 0}));
    // The offset is added to the global limit, 1 + 2 = 3; the override replaces it; an unknown
    // group gets the global limit.
    EXPECT_EQ(Texture::GetMipmapLimitForGroup("Walls"), 3);
    EXPECT_EQ(Texture::GetMipmapLimitForGroup("Faces"), 0);
    EXPECT_EQ(Texture::GetMipmapLimitForGroup("Other"), 1);

    // What the build left out cannot come back.
    player.mipStripping = true;
    // Two stripped mips raise the global limit from 1 to 2. Walls has lost 5, so its offset
    // becomes 5 - 2 = 3. Faces has no number of its own, so its override rises from 0 to the
    // general 2.
    player.numberOfMipsStripped = 2;
    player.numberOfMipsStrippedPerMipmapLimitGroup["Walls"] = 5;
    EXPECT_EQ(quality.GetEffectiveGlobalTextureMipmapLimit(), 2);
    EXPECT_TRUE(quality.GetTextureMipmapLimitSettings("Walls", settings));
    EXPECT_EQ(settings.limitBias, 3);
    EXPECT_TRUE(quality.GetTextureMipmapLimitSettings("Faces", settings));
    EXPECT_EQ(settings.limitBias, 2);
}
