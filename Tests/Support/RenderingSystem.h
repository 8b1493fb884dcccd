#pragma once

#include "Platform/macOS/ScreenManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/SerializedFile.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/OffscreenDevice.h"

/// What cameras need: the managers with the settings of a new project, and a window of 64 by 64 pixels, which is an
/// image that the test looks at.
///
///     struct CameraTest : testing::Test, RenderingSystem {};
///     ...
///     AddBehaviour(scene, AddGameObject(scene, "Eye"), GameData::Camera());
///     LoadScene(scene);
///     RenderFrame();
///     EXPECT_EQ(window.GetPixel(32, 32), (OffscreenDevice::Pixel{255, 0, 0, 255}));
struct RenderingSystem : JobThreads, GameObjectSystem
{
    RenderingSystem();
    ~RenderingSystem();

    void LoadScene(const GameData::SerializedFile& scene);
    /// All cameras.
    static void RenderFrame();

    CapturedLog log;
    ScreenManager screen;
    OffscreenDevice window;
};
