#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "TestFolders.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>

namespace
{
struct LightCookiesTest : testing::Test, CubeScene
{
    LightCookiesTest() { GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading"); }
};

TEST_F(LightCookiesTest, LightsShineThroughTheirOwn)
{
    AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, 2);
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        for (const LightType type : {kLightPoint, kLightDirectional})
        {
            Light& light = AddLight(type, m_Camera.GetPosition(), {1, 1, 1, 1});
            light.SetRange(8);
            const auto getBrightness = [&](Texture* cookie)
            {
                light.SetCookie(cookie);
                RenderFrame();
                return int(window.GetPixel(80, 60)[0]);
            };
            const int whole = getBrightness(nullptr);
            EXPECT_GT(whole, 20) << path << type;
            if (type == kLightPoint)
            {
                EXPECT_EQ(getBrightness(GetBuiltinBlackCubeTexture()), 0) << path;
            }
            else
            {
                EXPECT_EQ(getBrightness(GetBuiltinBlackTexture()), 0) << path;
                EXPECT_NEAR(getBrightness(GetBuiltinWhiteTexture()), whole, 1) << path;
            }
            light.SetEnabled(false);
        }
    }
}

TEST_F(LightCookiesTest, UnloadedOnesAreLoadedAgain)
{
    AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, 2);
    AddLight(kLightDirectional, m_Camera.GetPosition(), {1, 1, 1, 1}).SetCookie(GetStoredTexture(folder));
    RenderFrame();
    const Picture seen = window.GetPicture();
    UnloadAsset(GetStoredTexture(folder));
    RenderFrame();
    EXPECT_EQ(seen.CountDifferences(window.GetPicture()), 0u);
}

TEST_F(LightCookiesTest, SpotlightsShineThroughThatOfTheScene)
{
    const std::string halves = {"\0\0\0\0\xFF\xFF\xFF\xFF", 8};
    Texture2D& cookie = MakeTexture({.name = "Halves", .width = 2, .height = 1, .pixels = halves, .filterMode = 0});
    GameData::StoredObject settings = GameData::RenderSettings();
    settings["m_SpotCookie"] = GameData::ObjectRef{cookie.GetInstanceID()};
    ReadStored(GetRenderSettings(), settings);

    AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, 2);
    Light& light = AddLight(kLightSpot, m_Camera.GetPosition(), {1, 1, 1, 1});
    light.SetRange(8);
    light.SetSpotAngle(60);
    light.GetTransform().SetRotation(m_Camera.GetTransform().GetRotation());
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        RenderFrame();
        const auto getLight = [&](int x) { return int(window.GetPixel(x, 60)[0]); };
        EXPECT_GT(getLight(90), getLight(70) + 40) << path;
    }
}

/// Along the ground, where shaders read the smallest levels of the cookie beside the light.
TEST_F(LightCookiesTest, NothingShinesBesideASpotlight)
{
    std::ifstream resources(TEST_BUILD_FOLDER "/Resources/quarn default resources", std::ios::binary);
    folder.Write("builtin", std::string(std::istreambuf_iterator<char>(resources), {}));
    GetPersistentManager()->SetPathRemap("library/quarn default resources", "builtin");
    GetBuiltinResourceManager().RegisterResources();
    GetRenderSettings().Reset();
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf::kBlack);
    ASSERT_TRUE(GetRenderSettings().GetSpotCookie());

    AddCube({0, -4.5F, 0}, {1, 1, 1, 1}, -1, 8);
    Light& light = AddLight(kLightSpot, {0, -0.2F, 0}, {1, 1, 1, 1});
    light.SetRange(8);
    light.SetSpotAngle(60);
    light.GetTransform().SetRotation(EulerToQuaternion({0, 1.5708F, 0})); // to the right
    RenderFrame();
    const auto findBrightest = [&](int from, int to)
    {
        int brightest = 0;
        for (int y = 0; y < 120; ++y)
            for (int x = from; x < to; ++x)
                brightest = std::max(brightest, int(window.GetPixel(x, y)[0]));
        return brightest;
    };
    // As a script makes it: only the largest level has a dark edge, and it is repeated.
    std::string levels(16 * 16 * 4, '\0');
    for (int i = 0; i < 16 * 16; ++i)
        if (i % 16 % 15 != 0 && i / 16 % 15 != 0)
            levels.replace(i * 4, 4, 4, '\xFF');
    levels.append((64 + 16 + 4 + 1) * 4, '\xC0');
    Texture& own =
        MakeTexture({.name = "Pane", .width = 16, .height = 16, .pixels = levels, .mipCount = 5, .wrapMode = 0});
    for (Texture* const cookie : std::initializer_list<Texture*>{nullptr, &own})
        for (const RenderingPath path : {kRenderPathDeferred, kRenderPathForward})
        {
            m_Camera.SetRenderingPath(path);
            light.SetCookie(cookie);
            RenderFrame();
            EXPECT_GT(findBrightest(90, 160), 40) << path;
            EXPECT_EQ(findBrightest(0, 84), 0) << path << ": the lamp is in the middle, above the ground";
        }
    light.SetCookie(nullptr);

    // Nor do dark lines run around things, whichever way they are lit.
    AddCube({2, 0, 0.5F}, {1, 1, 1, 1});
    std::vector<int> forward;
    int differentCount = 0;
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        RenderFrame();
        for (int i = 0; i < 160 * 120; ++i)
        {
            const int light = window.GetPixel(i % 160, i / 160)[0];
            if (path == kRenderPathForward)
                forward.push_back(light);
            else
                differentCount += std::abs(light - forward[i]) > 20;
        }
    }
    EXPECT_EQ(differentCount, 0);
    GetBuiltinResourceManager().DestroyLoadedResources();
}
} // namespace
