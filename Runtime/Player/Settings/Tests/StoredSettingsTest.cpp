#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/GameData/Managers.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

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
    ReadStored(buildSettings, build);
    EXPECT_EQ(DescribeLayout(buildSettings), DescribeLayout(build));
    EXPECT_EQ(WriteStored(buildSettings), StoredBytes(build));

    StoredObject quality = DefaultQualitySettings({"a", "b"});
    FillWithDistinctValues(quality);
    QualitySettings& qualitySettings = *MakeObject<QualitySettings>();
    ReadStored(qualitySettings, quality);
    EXPECT_EQ(DescribeLayout(qualitySettings), DescribeLayout(quality));
    EXPECT_EQ(WriteStored(qualitySettings), StoredBytes(quality));

    StoredObject player = DefaultPlayerSettings();
    FillWithDistinctValues(player);
    PlayerSettings& playerSettings = *MakeObject<PlayerSettings>();
    ReadStored(playerSettings, player);
    EXPECT_EQ(playerSettings.playerMinOpenGLESVersion, int32_t(player["playerMinOpenGLESVersion"].bits));
    // The player itself leaves these out.
    for (const char* name : {"mobileMTRenderingBaked", "AID", "playerMinOpenGLESVersion"})
        Remove(player, name);
    EXPECT_EQ(DescribeLayout(playerSettings), DescribeLayout(player));
    EXPECT_EQ(WriteStored(playerSettings), StoredBytes(player));
}
