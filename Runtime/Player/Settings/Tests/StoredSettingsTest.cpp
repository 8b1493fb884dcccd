/*
 * Compares the settings objects with the stored data of a build: whether they write back, byte for
 * byte, what they have read, and whether a whole file of managers loads. The second test makes one
 * list of managers, writes it in three encodings and expects the same settings from each of them,
 * with nothing in the log.
 */
#include "GameData/Managers.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/GlobalManagers.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using namespace GameData;

namespace
{
struct StoredSettings : testing::Test, LoadingSystem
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
    // Different values show fields that trade places between reading and writing. A mistake made
    // the same way in both would leave the bytes equal, which is why the layouts are compared too.
    FillWithDistinctValues(build);
    // Set after the filling, which would otherwise overwrite the version.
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
    // The player reads this one but does not write it, so it is checked here, before Remove takes
    // it out of the stored object.
    EXPECT_EQ(playerSettings.playerMinOpenGLESVersion, int32_t(player["playerMinOpenGLESVersion"].bits));
    // The player itself leaves these out.
    for (const char* name : {"mobileMTRenderingBaked", "AID", "playerMinOpenGLESVersion"})
        Remove(player, name);
    EXPECT_EQ(DescribeLayout(playerSettings), DescribeLayout(player));
    EXPECT_EQ(WriteStored(playerSettings), StoredBytes(player));
}

TEST_F(StoredSettings, LoadWithTheGlobalManagers)
{
    SerializedFile managers;
    for (StoredObject manager :
         {DefaultPlayerSettings(), DefaultInputManager(), DefaultBuildSettings(), DefaultGraphicsSettings(),
          DefaultQualitySettings({"Low", "High"}), DefaultRuntimeInitializeOnLoadManager()})
        managers.Add(std::move(manager));
    // The index is the place in the list above: 0 for the player, 2 for the build, 3 for graphics.
    managers.objects[0]["playerMinOpenGLESVersion"] = 31;
    managers.objects[0]["numberOfMipsStripped"] = 2;
    managers.objects[2]["scenes"] = std::vector<std::string>{"Assets/A.quarn", "Assets/B.quarn"};
    managers.objects[3]["m_TransparencySortMode"] = 3;

    const struct
    {
        const char* name;
        bool typeTrees;
        ByteOrder byteOrder;
    } cases[] = {
        {"plain", false, ByteOrder::Little}, {"described", true, ByteOrder::Little}, {"swapped", true, ByteOrder::Big}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.name);
        managers.typeTrees = test.typeTrees;
        managers.byteOrder = test.byteOrder;
        folder.Write(test.name, managers.Bytes());
        // A new log for each case, made before the load, so that a message is charged to the case
        // that caused it.
        CapturedLog log;
        ASSERT_EQ(LoadGlobalManagerSettings(test.name), "");
        EXPECT_EQ(log.GetText(), "");
        EXPECT_EQ(GetPlayerSettings().playerMinOpenGLESVersion, 31);
        EXPECT_EQ(GetPlayerSettings().numberOfMipsStripped, 2);
        EXPECT_EQ(GetPlayerSettings().targetPixelDensity, 30) << "checked";
        EXPECT_EQ(GetInputManager().GetAxes().size(), 18u);
        // The names come from the place in the list, not from the paths of the scenes.
        EXPECT_EQ(GetBuildSettings().m_LevelNames, (dynamic_array<core::string>{"level0", "level1"}));
        EXPECT_EQ(GetGraphicsSettings().m_TransparencySortMode, 3);
        EXPECT_EQ(GetQualitySettings().GetCurrent().name, "High");
    }
}
