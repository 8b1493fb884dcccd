#include "Runtime/Files/ApplicationPaths.h"
#include "Host/Paths.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/LoadingSystem.h"

#include <cstdlib>
#include <gtest/gtest.h>

struct ApplicationPathsTest : testing::Test, LoadingSystem
{
    ApplicationPathsTest()
    {
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        setenv("TMPDIR", folder.GetPath().c_str(), 1);
    }
    ~ApplicationPathsTest() override { unsetenv("TMPDIR"); }

    core::string GetFolder(const char* company, const char* product)
    {
        GetPlayerSettings().companyName = company;
        GetPlayerSettings().productName = product;
        return GetTemporaryCachePath();
    }
};

TEST_F(ApplicationPathsTest, AFolderOfTheSameGameIsKept)
{
    folder.Write("H__gel _ Co./Land_ 2/saved", "");
    const std::string ofGame = folder / "H__gel _ Co./Land_ 2";
    EXPECT_EQ(GetFolder("Hügel & Co.", "Land: 2"), ofGame.c_str());

    folder.Write("Hills.app/Contents/Info.plist",
                 "<plist><dict><key>CFBundleIdentifier</key><string>com.example.hills</string></dict></plist>");
    Host::OverrideExecutablePath(folder / "Hills.app/Contents/MacOS/Hills");
    EXPECT_EQ(GetFolder("Hügel & Co.", "Land: 2"), ofGame.c_str());
    Host::OverrideExecutablePath("");
}

TEST_F(ApplicationPathsTest, GamesWithoutABundleNameHaveFoldersOfTheirOwnInAnyLanguage)
{
    folder.Write("Caf_\uFFFD/Land_ 2/saved", ""); // by a script
    EXPECT_EQ(GetFolder("Café", "Land: 2"), (folder / "Caf_\uFFFD/Land_ 2").c_str());

    EXPECT_EQ(GetFolder("Hügel & Co.", "Café: 2"), (folder / "Hügel _ Co./Café_ 2").c_str());
    EXPECT_EQ(GetFolder("Студия", "夜の街"), (folder / "Студия/夜の街").c_str());
    EXPECT_EQ(GetFolder("Студия", "昼の街"), (folder / "Студия/昼の街").c_str());
}
