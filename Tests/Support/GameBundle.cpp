#include "Tests/Support/GameBundle.h"

#include "TestFolders.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sys/wait.h>

namespace fs = std::filesystem;

GameBundle::GameBundle(const std::string& scriptLibrary) : contents(folder / "Game.app/Contents")
{
    const fs::path build = TEST_BUILD_FOLDER;
    fs::create_directories(contents + "/MacOS");
    fs::create_directories(contents + "/Frameworks");
    fs::create_directories(contents + "/Resources");
    // A symbolic link would lead out of here. A copy cannot be started while a thread of the test forks, with the copy
    // still open for writing: it is for other file systems.
    const fs::path launcher = build / "bin/Launcher";
    std::error_code error;
    fs::create_hard_link(launcher, contents + "/MacOS/Game", error);
    if (error)
        fs::copy(launcher, contents + "/MacOS/Game");
    fs::create_symlink(build / "lib/QuarnPlayer.dylib", contents + "/Frameworks/QuarnPlayer.dylib");
    fs::create_symlink(build / "Resources/quarn default resources", contents + "/Resources/quarn default resources");
    fs::create_symlink(scriptLibrary, contents + "/Frameworks/GameAssembly.dylib");
    data.bootConfig = {{"headless", ""}, {"force-gfx-direct", ""}};
    data.Manager("PlayerSettings")["m_ShowQuarnSplashScreen"] = false; // would make each test wait
}

int GameBundle::Play(const std::string& arguments, const std::function<void(const fs::path&)>& change)
{
    const fs::path dataFolder = contents + "/Resources/Data";
    GameData::WriteDataFolder(dataFolder, data);
    if (change)
        change(dataFolder);
    const std::string outputFile = folder / "output";
    const std::string command = "HOME='" + folder.GetPath() + "' timeout 600 '" + contents + "/MacOS/Game' " +
                                arguments + " >'" + outputFile + "' 2>&1 </dev/null";
    const int status = system(command.c_str());
    std::ifstream file(outputFile, std::ios::binary);
    output.assign(std::istreambuf_iterator<char>(file), {});
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
