#include "Tests/Damage/RunningGame.h"

#include "Host/Paths.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/macOS/Player/StartPlayer.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Logging/LogFile.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Player/EngineScope.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerQuit.h"
#include "TestFolders.h"

#include <cstdlib>
#include <filesystem>
#include <unistd.h>

namespace fs = std::filesystem;

/// The engine's; the test still says how it goes.
static void KeepLogOut()
{
    const int output = dup(STDOUT_FILENO), errors = dup(STDERR_FILENO);
    OpenLogFile("/dev/null", false);
    dup2(output, STDOUT_FILENO);
    dup2(errors, STDERR_FILENO);
    close(output);
    close(errors);
}

RunningGame::RunningGame(const GameData::DataFolder& data, const std::map<std::string, std::string>& files)
    : m_Contents(m_Folder / "Game.app/Contents")
{
    for (const char* folder : {"/MacOS", "/Frameworks", "/Resources"})
        fs::create_directories(m_Contents + folder);
    fs::create_symlink(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib",
                       m_Contents + "/Frameworks/GameAssembly.dylib");
    fs::create_symlink(TEST_BUILD_FOLDER "/Resources/quarn default resources",
                       m_Contents + "/Resources/quarn default resources");
    GameData::WriteDataFolder(m_Contents + "/Resources/Data", data);
    for (const auto& [name, bytes] : files)
        Write(name, bytes);
    setenv("HOME", m_Folder.GetPath().c_str(), 1);
    Host::OverrideExecutablePath(m_Contents + "/MacOS/Game");

    static const char* s_Arguments[] = {"Game", "-batchmode", "-force-glcore43"}; // for effects
    constexpr int kCount = std::size(s_Arguments);
    InitCommandLineFlags(kCount, s_Arguments);
    EngineStartupScopeBegin();
    LoadBootConfig(s_Arguments + 1, kCount - 1, "%s/boot.config", GetDataFolder().c_str());
    KeepLogOut();
    ParseGraphicsCommandLine();
    PlayerStartEngine(kCount, s_Arguments);
    ChooseRenderer();
    PlayerInitScreenAndGraphics(true);
}

RunningGame::~RunningGame()
{
    PlayerCleanup(true);
    DestroyMasterGraphicsContext();
    EngineShutdownScopeEnd();
}

void RunningGame::RunFrames(int count)
{
    for (; count > 0; --count)
    {
        BeginPlayerLoopFrame();
        PlayerLoop();
        GetRenderManager().RenderOffscreenCameras();
        RenderUIOverlays(0);
    }
}

void RunningGame::Write(const std::string& file, const std::string& bytes) const
{
    m_Folder.Write("Game.app/Contents/Resources/Data/" + file, bytes);
}
