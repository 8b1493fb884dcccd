#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/GameData/Managers.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredLayout.h"

#include <gtest/gtest.h>

using namespace GameData;

namespace
{
struct StoredSettings : testing::Test, ObjectSystem
{
};

void Remove(StoredObject& object, std::string_view name)
{
    std::erase_if(object.fields, [&](const Field& field) { return field.name == name; });
}
} // namespace

TEST_F(StoredSettings, EveryFieldIsWhereTheBuildPutsIt)
{
    StoredObject build = DefaultBuildSettings();
    FillWithDistinctValues(build);
    build["m_Version"] = "5.0.0a1";
    BuildSettings& buildSettings = *MakeObject<BuildSettings>();
    ReadStoredObject(buildSettings, build);
    ExpectStoredAs(buildSettings, build);

    StoredObject quality = DefaultQualitySettings({"a", "b"});
    FillWithDistinctValues(quality);
    QualitySettings& qualitySettings = *MakeObject<QualitySettings>();
    ReadStoredObject(qualitySettings, quality);
    ExpectStoredAs(qualitySettings, quality);

    StoredObject player = DefaultPlayerSettings();
    FillWithDistinctValues(player);
    PlayerSettings& playerSettings = *MakeObject<PlayerSettings>();
    ReadStoredObject(playerSettings, player);
    EXPECT_EQ(playerSettings.playerMinOpenGLESVersion, int32_t(player["playerMinOpenGLESVersion"].bits));
    // The player itself leaves these out.
    for (const char* name : {"mobileMTRenderingBaked", "AID", "playerMinOpenGLESVersion"})
        Remove(player, name);
    ExpectStoredAs(playerSettings, player);
}
