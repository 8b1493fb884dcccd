/*
 * Compares an asset with the exact fields that files hold, including their order, flags and
 * alignment, and lets a script class check the lookup of texts.
 */
#include "Modules/Localization/LocalizationAsset.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct LocalizationAssetTest : testing::Test, ScriptingSystem
{
};
} // namespace

TEST_F(LocalizationAssetTest, IsStoredAsFilesHaveIt)
{
    // Makes a function for one field name, which turns a string into a stored string of that name.
    // The map below needs two of them: one for the "first" and one for the "second" of each pair.
    const auto text = [](const char* name)
    { return [name](const std::string& text) { return GameData::String(name, text); }; };
    auto& asset = *MakeObject<LocalizationAsset>();
    asset.m_LocaleIsoCode = "de";
    asset.SetLocalizedString("Play", "Spielen");
    const GameData::StoredObject stored{
        .classID = 2083778819,
        .className = "LocalizationAsset",
        .fields = {GameData::String("m_Name", "", 0x80001), GameData::String("Locale ISO Code", "de", 0x4000000),
                   GameData::Bool("Editor Asset", true).Align(),
                   GameData::Map("String Table", std::vector<std::pair<std::string, std::string>>{{"Play", "Spielen"}},
                                 text("first"), text("second"))}};
    ExpectStoredAs(asset, stored);
    EXPECT_EQ(asset.GetLocalizedString("Play"), "Play") << "read anew";
}

TEST_F(LocalizationAssetTest, ScriptsFindTexts)
{
    RunScript("Game.Localization", "Check");
}
