#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

namespace
{
/// Makes a small square of the numbers of its corners.
constexpr char kCorners[] = R"(#pragma shader Corners
#pragma property _Color color 1 1 1 1
#pragma pass
#pragma vertex
void main() { gl_Position = vec4(gl_VertexID / 2 * 0.5, (gl_VertexID + 1) / 2 % 2 * 0.5, 0, 1); }
#pragma fragment
uniform vec4 _Color;
out vec4 color;
void main() { color = _Color; }
)";

constexpr char kCrowd[] = R"(#pragma shader Crowd
#pragma property _Color color 1 1 1 1
#pragma keywords INSTANCING_ON
#pragma pass
#pragma vertex
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2
#endif
struct Instance { mat4 quarn_ObjectToWorldArray; vec4 _Color; };
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
flat out vec4 shirt;
void main()
{
    Instance instance = instances[gl_InstanceID + quarn_BaseInstanceID];
    gl_Position = quarn_MatrixVP * (instance.quarn_ObjectToWorldArray * vec4(in_POSITION0, 1));
    shirt = instance._Color;
}
#pragma fragment
flat in vec4 shirt;
out vec4 color;
void main() { color = shirt; }
)";

struct DrawCallsTest : testing::Test, RenderingSystem, TestScripts
{
};
} // namespace

TEST_F(DrawCallsTest, ScriptsDrawWithTheFrameAndAtOnce)
{
    AddEngineShader("SpritesDefault");
    AddShader(GameData::ReadShaderSource(kCorners));
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -5}}), GameData::Camera());
    LoadScene(scene);

    RunScript("Game.DrawCalls", "DrawWithFrame");
    RenderFrame();
    RunScript("Game.DrawCalls", "DrawAtOnce");
    EXPECT_EQ(log.TakeText(), "DrawProceduralNow requires material.SetPass before!\nMatrix stack empty\n");
    EXPECT_TRUE(window.Shows("Draws"));
}

TEST_F(DrawCallsTest, ScriptsDrawCrowdsAtOnce)
{
    AddShader(GameData::ReadShaderSource(kCrowd));
    AddEngineShader("SpritesDefault");
    AddEngineShader("UnlitColor");
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -5}}), GameData::Camera());
    LoadScene(scene);
    RunScript("Game.DrawCalls", "DrawCrowd");
    RenderFrame();
    EXPECT_EQ(window.GetPixel(21, 32), (OffscreenDevice::Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(43, 32), (OffscreenDevice::Pixel{0, 0, 255, 255}));
    for (const int y : {21, 43})
        EXPECT_EQ(window.GetPixel(32, y), (OffscreenDevice::Pixel{0, 255, 0, 255})) << y;
}

TEST_F(DrawCallsTest, ScriptsDrawForBothEyesAtOnce)
{
    GfxDevice& device = *GetGfxDevice();
    device.SetSinglePassStereo(kSinglePassStereoInstancing);
    RunScript("Game.DrawCalls", "FillEyes");
    device.SetSinglePassStereo(kSinglePassStereoNone);
    RenderTexture* const eyes = RenderTexture::GetActive();
    for (const int32_t eye : {0, 1})
    {
        Image image(4, 4, kFormatRGBA8_UNorm);
        RenderTexture::SetActive(eyes, 0, -1, eye);
        EXPECT_TRUE(device.ReadbackImage(0, 0, 4, 4, image));
        EXPECT_EQ(image.GetRowPtr(0)[1], 255) << eye;
    }
    RenderTexture::SetActive(nullptr);
}
