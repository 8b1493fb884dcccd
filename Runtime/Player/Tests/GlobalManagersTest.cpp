/*
 * Checks that the managers stored in a data folder reach their slots, and what is reported when
 * something is absent. Each test changes a complete set of data in memory, and Load() writes it to
 * the folder before loading it. An empty text means success, otherwise the text is the error.
 */
#include "Runtime/Player/GlobalManagers.h"
#include "GameData/DataFolder.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct GlobalManagersTest : testing::Test, ScriptingSystem
{
    GameData::DataFolder data;

    core::string Load()
    {
        GameData::WriteDataFolder(folder.GetPath(), data);
        return LoadGlobalManagers("globalgamemanagers", "globalgamemanagers.assets");
    }
};
} // namespace

TEST_F(GlobalManagersTest, FillTheirSlotsAndLoadTheirAssets)
{
    data.AddScript("Lamp");
    data.Manager("TagManager")["tags"] = std::vector<std::string>{"Moth"};
    data.Remove("BuildSettings");
    data.Remove("MonoManager");
    data.Remove("TimeManager");
    // Puts the data of another class in this place. The load still succeeds, but the slot stays
    // empty.
    data.Manager("QualitySettings") = data.Manager("TagManager"); // a damaged file

    EXPECT_EQ(Load(), "");
    // The only tag that the project adds gets the number 20000.
    EXPECT_EQ(GetTagManager().NameToTag("Moth"), 20000);
    EXPECT_TRUE(HasManagerInContext(kMonoManager)) << "the engine needs it";
    EXPECT_TRUE(HasManagerInContext(kTimeManager)) << "the engine needs it";
    EXPECT_FALSE(HasManagerInContext(kBuildSettings));
    EXPECT_FALSE(HasManagerInContext(kQualitySettings));
    EXPECT_FALSE(HasManagerInContext(kRenderSettings));
    // The script must already be in memory after loading the managers, without anybody having
    // asked for it.
    const int32_t script = GetPersistentManager()->GetInstanceIDFromPathAndFileID("globalgamemanagers.assets", 2);
    EXPECT_TRUE(Object::FindLoaded(script));
}

TEST_F(GlobalManagersTest, TellWhatIsMissing)
{
    data.Remove("PlayerSettings");
    // Missing player settings don't stop this step. Only loading the settings, which comes next,
    // reports them.
    EXPECT_EQ(Load(), "");
    EXPECT_EQ(LoadGlobalManagerSettings("globalgamemanagers"),
              "Failed to load PlayerSettings (internal index #0).\r\nMost likely data file is corrupted, or built with "
              "mismatching\r\neditor and platform support versions.");
    // The managers are the same as before, but the file of their assets doesn't exist, and the
    // preload data is reported as missing.
    EXPECT_EQ(LoadGlobalManagers("globalgamemanagers", "nothing"),
              "PreloadData is missing. It should always be there.");
}
