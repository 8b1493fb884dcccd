#include "GameData/SceneComponents.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "TestFolders.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct HaloTest : testing::Test, RenderingSystem
{
    HaloTest()
    {
        GetGraphicsSettings().SetCustomShader(kLightHalo, &AddEngineShader("Halo"));
        GetRenderSettings().ApplyRenderSettings();
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({0, 0, 1, 1});
    }

    static GameObject& AddHalo(const Vector3f& position)
    {
        GameObject& lamp = *CreateActiveGameObjectWithComponents("Lamp", {"Transform", "Halo"});
        lamp.GetTransform()->SetPosition(position);
        return lamp;
    }
    /// How much red there is in the middle.
    int Look()
    {
        RenderFrame();
        return window.GetPixel(32, 32)[0];
    }

    Camera& camera = *CreateActiveGameObjectWithComponents("Camera", {"Transform", "Camera"})->GetComponent<Camera>();
};
} // namespace

TEST_F(HaloTest, FadesAsTheCameraComesNear)
{
    GameObject& lamp = AddHalo({0, 0, 20}); // it reaches 5 units
    const int full = Look();
    EXPECT_NEAR(full, 128, 4);
    EXPECT_EQ(window.GetPixel(0, 0), (OffscreenDevice::Pixel{0, 0, 255, 255}));
    lamp.GetTransform()->SetPosition({0, 0, 7.5F});
    EXPECT_NEAR(Look(), full / 2, 2);
    lamp.GetTransform()->SetPosition({0, 0, 4.9F});
    EXPECT_EQ(Look(), 0);

    lamp.GetTransform()->SetPosition({0, 0, 20});
    camera.SetCullingMask(~1U);
    EXPECT_EQ(Look(), 0);
    camera.SetCullingMask(~0U);
    lamp.GetComponent<Behaviour>()->SetEnabled(false);
    EXPECT_EQ(Look(), 0);
}

TEST_F(HaloTest, KeepsItsTextureWhenThatIsUnloaded)
{
    GameData::StoredObject settings = GameData::RenderSettings();
    settings["m_HaloTexture"] = GameData::ObjectRef{GetStoredTexture(folder)->GetInstanceID()};
    ReadStored(GetRenderSettings(), settings);
    GetRenderSettings().ApplyRenderSettings();
    AddHalo({0, 0, 20});
    const int seen = Look();
    UnloadAsset(GetStoredTexture(folder));
    EXPECT_EQ(Look(), seen);
}

TEST_F(HaloTest, FadesInFog)
{
    AddHalo({0, 0, 20});
    const int clear = Look();
    RenderSettings& settings = GetRenderSettings();
    settings.SetUseFog(true);
    settings.SetFogColor({1, 1, 1, 1}); // of what is solid alone
    settings.SetFogMode(kFogLinear);
    settings.SetLinearFogStart(10);
    settings.SetLinearFogEnd(30);
    EXPECT_NEAR(Look(), clear / 2, clear / 10) << "it stands a little before its lamp";
    settings.SetLinearFogEnd(18);
    EXPECT_EQ(Look(), 0);
}

TEST_F(HaloTest, ManyAreDrawnTogether)
{
    for (int i = 0; i < 64; ++i)
        AddHalo({float(1000 + i), 0, 20}); // far aside
    AddHalo({0, 0, 20});
    EXPECT_NEAR(Look(), 128, 4);
    EXPECT_EQ(window.GetPixel(63, 32)[0], 0);
}

TEST_F(HaloTest, LightsMayHaveOne)
{
    GameObject& lamp = *CreateActiveGameObjectWithComponents("Lamp", {"Transform", "Light"});
    lamp.GetTransform()->SetPosition({0, 0, 20});
    Light& light = *lamp.GetComponent<Light>();
    EXPECT_EQ(Look(), 0);
    light.SetDrawHalo(true);
    const int usual = Look();
    EXPECT_GT(usual, 100);
    GetRenderSettings().SetHaloStrength(0.2F);
    EXPECT_LT(Look(), usual - 30);
    lamp.Deactivate();
    EXPECT_EQ(Look(), 0);
}

TEST_F(HaloTest, IsStoredAsAlways)
{
    using namespace GameData;
    StoredObject stored = AsBehaviour(
        {.classID = 122,
         .className = "Halo",
         .fields = {Struct("m_Color", "ColorRGBA", {UInt("rgba", 0x04030201, 1)}).Version(2), Float("m_Size", 3)}});
    Object& halo = *AddHalo({0, 0, 20}).GetComponent<Behaviour>();
    EXPECT_EQ(DescribeLayout(halo), DescribeLayout(stored));
}
