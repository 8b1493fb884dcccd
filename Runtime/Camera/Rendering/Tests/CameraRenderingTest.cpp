#include "Runtime/Camera/Camera.h"
#include "Tests/Support/GameData/Scene.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct CameraRenderingTest : testing::Test, RenderingSystem
{
    GameData::SerializedFile scene;
    /// Shows a colour between two sides of the window.
    void AddCamera(const char* name, std::array<float, 4> color, float left, float right)
    {
        GameData::StoredObject camera = GameData::Camera();
        camera["m_ClearFlags"] = 2;
        camera["m_BackGroundColor"] = GameData::Color("m_BackGroundColor", color);
        camera["m_NormalizedViewPortRect"] = GameData::Rect("m_NormalizedViewPortRect", {left, 0, right - left, 1});
        AddBehaviour(scene, AddGameObject(scene, name), std::move(camera));
    }
};
using Pixel = OffscreenDevice::Pixel;
} // namespace

TEST_F(CameraRenderingTest, TwoCamerasShareTheWindow)
{
    AddCamera("left", {1, 0, 0, 1}, 0, 0.5F);
    AddCamera("right", {0, 0, 1, 1}, 0.5F, 1);
    LoadScene(scene);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(0, 0), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(31, 63), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(32, 0), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(window.GetPixel(63, 63), (Pixel{0, 0, 255, 255}));
}
