/*
 * Checks that graphics settings match their stored form, that old data loses two light options,
 * and that pipelines, shader modes and shader defines are found again by their keys. Each test
 * starts from a new settings object. Defines need one more step than the rest: they are selected
 * for the current device first and only then can be asked for by tier and bit.
 */
#include "Runtime/Camera/GraphicsSettings.h"

#include "GameData/Managers.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using namespace GameData;

namespace
{
struct GraphicsSettingsTest : testing::Test, ObjectSystem
{
    GraphicsSettings& graphics = *MakeObject<GraphicsSettings>();
};
} // namespace

TEST_F(GraphicsSettingsTest, IsStoredAsTheBuildStoresIt)
{
    StoredObject stored = DefaultGraphicsSettings();
    FillWithDistinctValues(stored);
    ReadStored(graphics, stored);
    EXPECT_EQ(DescribeLayout(graphics), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(graphics), StoredBytes(stored));
    // Stops the test here if the list is short, since its first entry is read below.
    ASSERT_EQ(graphics.m_ShaderDefinesPerShaderCompiler.size(), 2u);
    const Field& words = stored["m_ShaderDefinesPerShaderCompiler"][0]["defines_Tier2"];
    // The data holds 32-bit words with the low one first, so a tier's 64 bits are the first word
    // plus the second shifted up by 32. Index 1 is Tier2.
    EXPECT_EQ(graphics.m_ShaderDefinesPerShaderCompiler[0].defines[1],
              words.children[0].elements[0].bits | words.children[0].elements[1].bits << 32);
}

TEST_F(GraphicsSettingsTest, OldDataNeverUsesLinearLights)
{
    StoredObject stored = DefaultGraphicsSettings();
    stored["m_LightsUseLinearIntensity"] = true;
    stored["m_LightsUseColorTemperature"] = true;
    // Version 11 proves that the values are read at all. Version 10 must then clear both, although
    // the same object still holds true from the round before.
    for (const uint16_t version : {11, 10})
    {
        stored.version = version;
        ReadStoredWithTypeTree(graphics, stored);
        EXPECT_EQ(graphics.m_LightsUseLinearIntensity, version == 11);
        EXPECT_EQ(graphics.m_LightsUseColorTemperature, version == 11);
    }
}

TEST_F(GraphicsSettingsTest, KeepsSettingsForPipelinesAndFeatures)
{
    // Any object will do as a pipeline's settings, so the graphics settings register themselves.
    graphics.RegisterRenderPipeline("Forward", &graphics);
    graphics.RegisterRenderPipeline("Other", nullptr);
    EXPECT_EQ(graphics.GetSettingsForRenderPipeline("Forward"), &graphics);
    EXPECT_EQ(graphics.GetSettingsForRenderPipeline("forward"), nullptr);
    EXPECT_EQ(graphics.GetSettingsForRenderPipeline("Other"), nullptr);
    graphics.UnregisterRenderPipeline("Forward");
    EXPECT_EQ(graphics.GetSettingsForRenderPipeline("Forward"), nullptr);

    graphics.SetShaderMode(42, 0);
    graphics.SetShaderMode(kLensFlare, 2);
    EXPECT_EQ(graphics.m_Deferred.m_Mode, 0);
    EXPECT_EQ(graphics.m_LensFlare.m_Mode, 2);
}

TEST_F(GraphicsSettingsTest, KnowsTheDefinesOfTheDevicesShaders)
{
    DrawRecorder device;
    constexpr int32_t kMetalShaders = 14, kOtherShaders = 26;
    // The first entry has every bit set, so picking it by mistake would make the checks at the end
    // fail.
    graphics.m_ShaderDefinesPerShaderCompiler = {{kMetalShaders, {~0ULL, ~0ULL, ~0ULL}},
                                                 {kOtherShaders, {0, 1ULL << 40, 0}}};
    EXPECT_FALSE(graphics.HasShaderDefine(1, 40));
    graphics.SelectPlatformShaderDefines();
    EXPECT_TRUE(graphics.HasShaderDefine(1, 40));
    // Bit 8 is 40 - 32, which would be set if the high word were taken for the low one. Tier 3
    // lies past the three stored and must answer false.
    EXPECT_FALSE(graphics.HasShaderDefine(0, 40) || graphics.HasShaderDefine(1, 8) || graphics.HasShaderDefine(3, 0));
}
