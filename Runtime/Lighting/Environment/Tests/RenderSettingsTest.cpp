/*
 * Checks how RenderSettings stores its values, passes them on to shaders and turns ambient colours
 * into a probe. The fixture registers one settings object as the manager and gives it a
 * NullGfxDevice, so that a test can call setters and then read the device's built-in constants,
 * the global keywords or the final probe. Tests don't call ApplyRenderSettings after a setter: the
 * setter must have taken effect by itself. The tests of stored data build it with GameData and
 * compare bytes or single values.
 */
#include "Runtime/Lighting/Environment/RenderSettings.h"

#include "GameData/SceneComponents.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct RenderSettingsTest : testing::Test, ScriptingSystem
{
    RenderSettingsTest()
    {
        // The device has to be set before ApplyRenderSettings, because GetConstant reads back what
        // that call leaves in it.
        SetGfxDevice(&device);
        settings.Reset();
        SetManagerPtrInContext(kRenderSettings, &settings);
        settings.ApplyRenderSettings();
    }
    ~RenderSettingsTest() override
    {
        // Destroys the objects while the device is still set. The `settings` reference is dead
        // from here on; the device is a member and outlives this body.
        DestroyAllObjects();
        SetGfxDevice(nullptr);
    }

    /// What lights a surface that faces this way.
    Vector4f GetAmbient(const Vector3f& direction) const
    {
        Vector4f color;
        settings.GetFinalAmbientProbe().Evaluate(&direction, 1, &color);
        return color;
    }
    const Vector4f& GetConstant(BuiltinShaderVector index) { return device.GetBuiltinParams().vectors[index]; }

    NullGfxDevice device{kMemGfxDevice};
    RenderSettings& settings = *MakeObject<RenderSettings>();
    CapturedLog log;
};
} // namespace

TEST_F(RenderSettingsTest, AreStored)
{
    // First the values after Reset must give the same layout and bytes as the default data. Then
    // every field gets a value of its own, so that two swapped or forgotten fields would show
    // after reading and writing.
    GameData::StoredObject stored = GameData::RenderSettings();
    EXPECT_EQ(DescribeLayout(settings), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(settings), StoredBytes(stored));
    FillWithDistinctValues(stored);
    ReadStored(settings, stored);
    EXPECT_EQ(WriteStored(settings), StoredBytes(stored));
}

TEST_F(RenderSettingsTest, ReadOldData)
{
    GameData::StoredObject stored = GameData::RenderSettings();
    stored.version = 1;
    // The entry is renamed first and looked up by its old name "m_Ambient" afterwards. In version
    // 1 this one colour was multiplied by the intensity: 0.5 * (0.2, 0.4, 0.6, 1) gives (0.1, 0.2,
    // 0.3, 0.5), alpha included, and even the ground colour takes it.
    stored["m_AmbientSkyColor"].name = "m_Ambient";
    stored["m_Ambient"] = GameData::Color("m_Ambient", {0.2F, 0.4F, 0.6F, 1});
    stored["m_AmbientIntensity"] = 0.5F;
    stored["m_UseRadianceAmbientProbe"] = true;
    ReadStoredWithTypeTree(settings, stored);
    EXPECT_EQ(settings.GetAmbientMode(), kAmbientFlat);
    EXPECT_EQ(settings.GetAmbientGroundColor(), ColorRGBAf(0.1F, 0.2F, 0.3F, 0.5F));
    EXPECT_FALSE(settings.GetUseRadianceAmbientProbe());
}

TEST_F(RenderSettingsTest, FogReachesShaders)
{
    EXPECT_EQ(GetConstant(kShaderVecFogStart), Vector4f(10000, 10000, 10000, 10000));
    settings.SetUseFog(true);
    settings.SetFogDensity(0.5F);
    // A reference, so the checks below see the keywords as they are at that moment.
    const GlobalKeywordState& keywords = GetGlobalShaderProperties().keywords;
    EXPECT_TRUE(keywords.IsEnabled(kBuiltinKeywordFogExp2));
    // For a density of 0.5, x is 0.5 / sqrt(ln 2) = 0.60056 and y is 0.5 / ln 2 = 0.72135.
    EXPECT_NEAR(GetConstant(kShaderVecFogParams).x, 0.6005612F, 1e-6F);
    EXPECT_NEAR(GetConstant(kShaderVecFogParams).y, 0.7213475F, 1e-6F);
    settings.SetFogDensity(-0.1F); // as scripts leave it that thin it out
    EXPECT_EQ(GetConstant(kShaderVecFogParams), Vector4f(0, 0, 0, 0));
    settings.SetLinearFogStart(10);
    settings.SetLinearFogEnd(30);
    settings.SetFogMode(kFogLinear);
    EXPECT_TRUE(keywords.IsEnabled(kBuiltinKeywordFogLinear));
    EXPECT_FALSE(keywords.IsEnabled(kBuiltinKeywordFogExp2));
    // For a fog from 10 to 30, z is -1 / (30 - 10) = -0.05 and w is 30 / (30 - 10) = 1.5, so that
    // distance * z + w falls from 1 at the start to 0 at the end.
    EXPECT_FLOAT_EQ(GetConstant(kShaderVecFogParams).z, -0.05F);
    EXPECT_FLOAT_EQ(GetConstant(kShaderVecFogParams).w, 1.5F);

    // These settings aren't the registered manager, so waking them must leave the shaders with the
    // fog of `settings`.
    RenderSettings& otherScene = *MakeObject<RenderSettings>();
    otherScene.Reset();
    otherScene.AwakeFromLoad(kAwakeDefault);
    EXPECT_TRUE(keywords.IsEnabled(kBuiltinKeywordFogLinear));

    settings.Reset(); // another scene takes the place of this one
    settings.AwakeFromLoad(kAwakeFromFile);
    EXPECT_FALSE(keywords.IsEnabled(kBuiltinKeywordFogLinear));
}

TEST_F(RenderSettingsTest, LightComesFromAllSides)
{
    const ColorRGBAf sky(0.5F, 0.6F, 0.9F, 1), ground(0.3F, 0.2F, 0.1F, 1);
    settings.SetAmbientSkyColor(sky);
    const float flat = GammaToLinearSpace(0.6F); // there is no sky to take it from
    EXPECT_FLOAT_EQ(GetAmbient({0, -1, 0}).y, flat);

    // With three equal colours the trilight must give the same as a flat light, whichever way a
    // surface faces.
    settings.SetAmbientEquatorColor(sky);
    settings.SetAmbientGroundColor(sky);
    for (const bool usesRadiance : {false, true})
    {
        SCOPED_TRACE(usesRadiance);
        settings.SetUseRadianceAmbientProbe(usesRadiance);
        // The second round starts in trilight mode already. Going through flat makes it a real
        // change of mode in both rounds.
        settings.SetAmbientMode(kAmbientFlat);
        settings.SetAmbientMode(kAmbientTrilight);
        EXPECT_NEAR(GetAmbient({0, 1, 0}).y, flat, 1e-5F);
        settings.SetAmbientGroundColor(ground);
        EXPECT_GT(GetAmbient({0, 1, 0}).y, GetAmbient({1, 0, 0}).y);
        EXPECT_GT(GetAmbient({1, 0, 0}).y, GetAmbient({0, -1, 0}).y);
        // The next round expects three equal colours again.
        settings.SetAmbientGroundColor(sky);
    }

    SphericalHarmonicsL2 own;
    own.AddAmbient({1, 2, 3, 1});
    // The mode is still trilight, so the own probe must not show yet: blue stays at the 0.9 of the
    // colours. In custom mode its 3 arrives as it is, without a conversion from gamma.
    settings.SetAmbientProbe(own);
    EXPECT_NEAR(GetAmbient({1, 0, 0}).z, GammaToLinearSpace(0.9F), 1e-5F);
    settings.SetAmbientMode(kAmbientCustom);
    EXPECT_FLOAT_EQ(GetAmbient({1, 0, 0}).z, 3);
}

TEST_F(RenderSettingsTest, FindTheSun)
{
    const auto add = [](float intensity, int32_t shadows)
    {
        Light& light = *CreateActiveGameObjectWithComponents("light", {"Transform", "Light"})->GetComponent<Light>();
        light.SetType(kLightDirectional);
        light.SetIntensity(intensity);
        light.SetShadows(shadows);
        return &light;
    };
    constexpr uint64_t kEverything = ~0ULL;
    EXPECT_EQ(settings.FindSun(kEverything), nullptr);
    // Even a light of intensity 0 is taken if there is no other.
    Light* const dark = add(0, kShadowNone);
    EXPECT_EQ(settings.FindSun(kEverything), dark);
    add(10, kShadowNone);
    // Shadows count for more than intensity: 1 with shadows wins over 10 without.
    Light* const withShadows = add(1, kShadowSoft);
    EXPECT_EQ(settings.FindSun(kEverything), withShadows);
    EXPECT_EQ(settings.FindSun(0), nullptr);
    // A sun that was set by hand is returned even if the mask lets no light through.
    settings.SetSun(dark);
    EXPECT_EQ(settings.FindSun(0), dark);
}

TEST_F(RenderSettingsTest, RepairWhatTheyAreTold)
{
    // Sizes go to the nearest power of two, not below 16: 80 is nearer to 64 than to 128, and 96,
    // which lies halfway, goes up.
    for (const auto& [given, expected] : {std::pair(96, 128), {80, 64}, {3000, 2048}, {8, 16}, {-5, 16}})
    {
        settings.SetDefaultReflectionResolution(given);
        EXPECT_EQ(settings.GetDefaultReflectionResolution(), expected) << given;
    }
    settings.SetLinearFogStart(50);
    settings.SetLinearFogEnd(20); // turned around on purpose
    settings.SetReflectionBounces(9);
    EXPECT_EQ(settings.GetReflectionBounces(), 5);
    EXPECT_EQ(settings.GetLinearFogEnd(), 20);

    ScriptingExceptionPtr exception = nullptr;
    // The setter keeps a texture of the wrong kind; the complaint comes from CheckConsistency.
    settings.SetCustomReflection(MakeObject<Texture2D>(), &exception);
    EXPECT_TRUE(settings.GetCustomReflection());
    settings.CheckConsistency();
    EXPECT_EQ(log.GetText(),
              "RenderSettings customReflection texture has invalid type, 2D given while only CUBE is supported. Custom "
              "reflection texture will not be used\n");
}
