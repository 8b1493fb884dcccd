#include "Runtime/Files/ApplicationPaths.h"
#include "Host/Paths.h"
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
    const std::string ofGame = folder / "H__gel _ Co./Land_ 2";
    EXPECT_EQ(GetTemporaryCachePath(), ofGame.c_str()) << "no bundle gives it another name";

    folder.Write("Hills.app/Contents/Info.plist",
                 "<plist><dict><key>CFBundleIdentifier</key><string>com.example.hills</string></dict></plist>");
    Host::OverrideExecutablePath(folder / "Hills.app/Contents/MacOS/Hills");
    EXPECT_EQ(GetTemporaryCachePath(), ofGame.c_str());
    Host::OverrideExecutablePath("");
    unsetenv("TMPDIR");
}
