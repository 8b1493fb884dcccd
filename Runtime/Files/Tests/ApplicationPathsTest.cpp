#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/LoadingSystem.h"

#include <cstdlib>
#include <gtest/gtest.h>

struct ApplicationPathsTest : testing::Test, LoadingSystem
{
};

TEST_F(ApplicationPathsTest, AFolderOfTheSameGameIsKept)
{
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    GetPlayerSettings().companyName = "Hügel & Co.";
    GetPlayerSettings().productName = "Land: 2";
    setenv("TMPDIR", folder.GetPath().c_str(), 1);
    EXPECT_EQ(GetTemporaryCachePath(), folder.GetPath().c_str()) << "no folder of that name, and no bundle";

    folder.Write("H__gel _ Co./Land_ 2/save", "");
    EXPECT_EQ(GetTemporaryCachePath(), (folder / "H__gel _ Co./Land_ 2").c_str());
    unsetenv("TMPDIR");
}
