#pragma once

#include "GameData/SerializedFile.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/OffscreenDevice.h"

/// What cameras need: the managers with the settings of a new project, and a window, which is an image that the test
/// looks at.
///
///     struct CameraTest : testing::Test, RenderingSystem {};
///     ...
///     AddBehaviour(scene, AddGameObject(scene, "Eye"), GameData::Camera());
///     LoadScene(scene);
///     RenderFrame();
///     EXPECT_EQ(window.GetPixel(32, 32), (OffscreenDevice::Pixel{255, 0, 0, 255}));
struct RenderingSystem : JobThreads, GameObjectSystem
{
    explicit RenderingSystem(int width = 64, int height = 64);
    ~RenderingSystem();

    void LoadScene(const GameData::SerializedFile& scene);
    /// Renders a frame with all cameras.
    static void RenderFrame();

    struct Screen : ScreenManager
    {
        Screen(int width, int height) { SetSize(width, height, kWindowed); }
        using ScreenManager::SetSize; ///< smaller than the window's image
    };

    /// Destroys all game objects, as when a scene is left: assets outlive those who show them.
    static void DestroyGameObjects();

    CapturedLog log;
    Screen screen;
    OffscreenDevice window;
};
