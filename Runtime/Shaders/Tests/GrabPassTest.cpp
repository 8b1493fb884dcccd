/*
 * Draws a red background and three nested cubes whose shader samples the picture behind them, then
 * reads single pixels of the window to see what the cubes found there. Draw builds the scene,
 * loads it and renders one frame, so a test calls it before it looks at pixels. When the camera
 * draws into part of a texture, CheckPartOfTexture first copies that texture to the window.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>
#include <optional>

namespace
{
using namespace GameData;
using Pixel = OffscreenDevice::Pixel;

/// Three glass cubes, each before the last and smaller on the screen, which look at the image behind them.
struct GrabPassTest : testing::Test, RenderingSystem
{
    /// Each turns red into green, green into blue and blue into red, as far as the texture has it.
    void Draw(const std::string& texture, std::optional<bool> hdrInPartOfTexture = {})
    {
        SerializedFile scene;
        StoredObject camera = GameData::Camera();
        camera["m_ClearFlags"] = 2;
        camera["m_BackGroundColor"] = {1, 0, 0, 1};
        if (hdrInPartOfTexture)
        {
            // With a value, HDR or not, the camera draws into the middle half of a 64 by 64
            // texture, which is pixels 16 to 47 each way.
            camera["m_HDR"] = *hdrInPartOfTexture;
            camera["m_TargetTexture"] = scene.Add(GameData::RenderTexture("Target", 64, 64));
            camera["m_NormalizedViewPortRect"] = {0.25F, 0.25F, 0.5F, 0.5F};
        }
        AddBehaviour(scene, AddGameObject(scene, "Camera", {.position = {0, 0, -10}}), std::move(camera));
        const std::string name = texture.empty() ? "_GrabTexture" : texture;
        const ObjectRef shader =
            scene.Add(GameData::Shader(ReadShaderSource("#pragma shader Glass\n#pragma grab " + texture + R"(
#pragma tag QUEUE Transparent
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
out vec4 place;
void main() { gl_Position = place = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform sampler2D )" + name + R"(;
in vec4 place;
out vec4 color;
void main() { color = vec4(texture()" + name + R"(, place.xy / place.w * 0.5 + 0.5).brg, 1); }
)")));
        const ObjectRef material =
            scene.Add(GameData::Material({.name = "Glass", .shader = shader, .renderQueue = 3000}));
        const ObjectRef mesh = scene.Add(GameData::Mesh(CubeMesh()));
        for (const float depth : {0.0F, 1.0F, 2.0F})
        {
            // Sizes 6, 4 and 2: the smaller cubes are nearer to the camera at -10, so a rim of the
            // one behind stays visible.
            const float size = 6 - 2 * depth;
            const GameObjectRef cube =
                AddGameObject(scene, "Cube", {.position = {0, 0, -depth}, .scale = {size, size, 0.1F}});
            AddComponent(scene, cube, GameData::MeshFilter(mesh));
            AddComponent(scene, cube, GameData::MeshRenderer({material}));
        }
        LoadScene(scene);
        RenderFrame();
    }

    void CheckPartOfTexture()
    {
        Graphics::BlitCopy(FindAllObjects<::Camera>()[0]->GetTargetTexture(), nullptr);
        // Pixel x of the full picture lies at 16 + x / 2 here: 18 becomes 25, 24 becomes 28, and
        // the centre stays at 32.
        EXPECT_EQ(window.GetPixel(17, 32), (Pixel{255, 0, 0, 255}));
        EXPECT_EQ(window.GetPixel(25, 32), (Pixel{0, 255, 0, 255}));
        EXPECT_EQ(window.GetPixel(28, 32), (Pixel{0, 0, 255, 255}));
        EXPECT_EQ(window.GetPixel(32, 32), (Pixel{255, 0, 0, 255}));
    }
};
} // namespace

TEST_F(GrabPassTest, SeesWhatIsDrawnSoFar)
{
    // None, one, two and three cubes lie over these pixels: red turns to green, then to blue, then
    // to red again.
    Draw("");
    EXPECT_EQ(window.GetPixel(1, 32), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(18, 32), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(window.GetPixel(24, 32), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(window.GetPixel(32, 32), (Pixel{255, 0, 0, 255}));
}

TEST_F(GrabPassTest, CopiesOnceForANameOfItsOwn)
{
    Draw("_Behind");
    EXPECT_EQ(window.GetPixel(1, 32), (Pixel{255, 0, 0, 255}));
    // The cubes share one copy, made before the first of them is drawn. It holds only red here, so
    // the result is green however many cubes lie behind.
    for (const int x : {18, 24, 32})
        EXPECT_EQ(window.GetPixel(x, 32), (Pixel{0, 255, 0, 255})) << x;
}

TEST_F(GrabPassTest, SeesThePartOfATextureThatIsDrawn)
{
    Draw("", false);
    CheckPartOfTexture();
}

TEST_F(GrabPassTest, SeesThePartOfATextureThatIsDrawnInHDR)
{
    Draw("", true);
    CheckPartOfTexture();
}
