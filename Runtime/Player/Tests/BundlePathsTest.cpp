/*
 * Checks where a player that runs from a macOS bundle finds its plugins and its data, and how
 * paths with links are resolved. The fixture pretends that the executable lies in a bundle within
 * a temporary folder. The tests then add files one after another and watch the answer change, so
 * the order of their steps is the order of precedence, from the weakest place to the strongest.
 */
#include "Host/Paths.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/MacLocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Mono/Plugins/PluginPath.h"
#include "Runtime/Player/DataFolder.h"
#include "Tests/Support/TemporaryFolder.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace
{
/// Runs from a bundle "Game.app".
struct BundlePathsTest : testing::Test
{
    // The path and the file system are set first, so that whatever is initialized can already use
    // them. The destructor goes the opposite way for the same reason.
    BundlePathsTest()
    {
        Host::OverrideExecutablePath(folder / "Game.app/Contents/MacOS/Game");
        SetFileSystem(&fileSystem);
        InitializeCleanupRecord::InitializeAll();
    }
    ~BundlePathsTest()
    {
        InitializeCleanupRecord::CleanupAll();
        SetFileSystem(nullptr);
        Host::OverrideExecutablePath("");
    }

    /// Below the folder that holds the bundle.
    std::string Relative(const core::string& path) const
    {
        return std::filesystem::path(path.c_str()).lexically_relative(folder.GetPath());
    }
    /// As after a new start.
    std::string FindDataFolder() const
    {
        // The folder is remembered once it was looked for. Cleaning up and initializing again
        // makes the next call search anew.
        InitializeCleanupRecord::CleanupAll();
        InitializeCleanupRecord::InitializeAll();
        return Relative(GetDataFolder());
    }

    TemporaryFolder folder;
    VirtualFileSystem fileSystem{NewWithLabel<MacLocalFileSystem>(kMemFile)};
};
} // namespace

TEST_F(BundlePathsTest, PluginsForTheProcessorGoFirst)
{
    const std::string plugins = "Game.app/Contents/PlugIns/";
    // Without a match, the name comes back unchanged.
    EXPECT_EQ(FindPluginPath("Foo"), "Foo");
    folder.Write(plugins + "libFoo.dylib", "");
    EXPECT_EQ(Relative(FindPluginPath("Foo")), plugins + "libFoo.dylib");
    folder.Write(plugins + "Foo.dylib", "");
    EXPECT_EQ(Relative(FindPluginPath("Foo")), plugins + "Foo.dylib");
    const std::string bundle = Relative(GetPluginsFolder()) + "/x86_64/Foo.bundle/Contents/";
    // The executable is called Bar and not Foo, which shows that its name is read from the
    // property list.
    folder.Write(bundle + "Info.plist",
                 "<plist><dict><key>CFBundleExecutable</key><string>Bar</string></dict></plist>");
    // The bundle doesn't count yet, since the executable that it names doesn't exist. The next
    // file changes that.
    EXPECT_EQ(Relative(FindPluginPath("Foo")), plugins + "Foo.dylib");
    folder.Write(bundle + "MacOS/Bar", "");
    EXPECT_EQ(Relative(FindPluginPath("Foo")), bundle + "MacOS/Bar");
}

TEST_F(BundlePathsTest, PathsAreResolvedAsFarAsTheyExist)
{
    // The temporary folder may itself lie behind a link, as /var does on macOS. Resolved paths
    // begin with the real folder, so only its length cuts them correctly.
    const std::string root = std::filesystem::canonical(folder.GetPath().c_str());
    std::filesystem::create_directories(root + "/real/there");
    std::filesystem::create_symlink("real", root + "/link");
    const auto resolve = [&](const std::string& path)
    {
        FileSystemEntry entry((root + path).c_str()), resolved;
        EXPECT_TRUE(entry.ResolveRealPath(resolved));
        return std::string(resolved.Path()).substr(root.size());
    };
    EXPECT_EQ(resolve("/link/there"), "/real/there");
    // The link is followed although the rest of the path doesn't exist, and that rest is kept as
    // it is.
    EXPECT_EQ(resolve("/link/not/yet"), "/real/not/yet");
    // Changing attributes needs something that exists, whereas resolving doesn't.
    EXPECT_FALSE(FileSystemEntry((root + "/link/not").c_str()).SetAttributes(1, 0));
    EXPECT_TRUE(FileSystemEntry((root + "/link").c_str()).SetAttributes(1, 0));
}

TEST_F(BundlePathsTest, TheDataLiesInTheBundleOrBesideIt)
{
    // Makes a folder with the name of a data file, which doesn't turn its parent into the data
    // folder.
    std::filesystem::create_directories(folder / "Game.app/Contents/Resources/Data/globalgamemanagers");
    EXPECT_EQ(GetDataFolder(), "");
    folder.Write("Data/data.quarn3d", "");
    // Even the empty answer is remembered, so the new file goes unnoticed until the search is
    // repeated.
    EXPECT_EQ(GetDataFolder(), "") << "it was looked for already";
    EXPECT_EQ(FindDataFolder(), "Data");
    // The folder beside the bundle is still there, so this shows that the one inside wins. The
    // last step does the same for Resources.
    folder.Write("Game.app/Contents/Data/boot.config", "");
    EXPECT_EQ(FindDataFolder(), "Game.app/Contents/Data");
    folder.Write("Game.app/Contents/Resources/Data/boot.config", "");
    EXPECT_EQ(FindDataFolder(), "Game.app/Contents/Resources/Data");
}
