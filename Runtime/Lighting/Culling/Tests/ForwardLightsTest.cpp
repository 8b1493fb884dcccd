#include "Runtime/Lighting/Culling/ForwardLights.h"

#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
struct TestLight
{
    LightType type;
    float score;
    int32_t renderMode = 0; // 1: important, 2: not important
    uint32_t cullingMask = ~0U;
};

struct ForwardLightsTest : testing::Test, ObjectSystem
{
    /// The main light, those with a pass each, those at the vertices, and what is left of the last one of each. A star:
    /// something shines from everywhere.
    static std::string Choose(std::initializer_list<TestLight> lights, uint32_t maximumPixelLights)
    {
        ActiveLights active;
        dynamic_array<PerObjectLight> candidates;
        for (const TestLight& each : lights)
        {
            auto* data = NewWithLabel<SharedLightData>(kMemRenderer, kMemRenderer);
            data->m_Type = each.type;
            data->finalColor = ColorRGBAf(1, 1, 1, 1);
            ActiveLight& light = active.lights.emplace_back();
            light.lightData = SharedObjectRef<const SharedLightData>(data);
            data->Release();
            light.type = each.type;
            light.renderMode = each.renderMode;
            light.cullingMask = each.cullingMask;
            light.isVisible = true;
            if (each.cullingMask & 1)
                candidates.push_back({uint32_t(active.lights.size()) - 1, each.score});
        }
        active.hasMainLight = active.lights[0].type == kLightDirectional;
        RenderNode node;
        node.worldBounds = AABB(Vector3f::kZero, Vector3f::kOne);
        dynamic_array<ForwardLight> chosen;
        const ForwardObjectLighting lighting = BuildForwardLighting(
            {.maximumPixelLights = maximumPixelLights}, node, candidates, active, LightProbeContext(), nullptr, chosen);
        std::string text;
        const auto add = [&](const ActiveLight* light) { text += char('0' + (light - active.lights.data())); };
        if (lighting.mainLight)
            add(lighting.mainLight);
        text += "|";
        for (uint32_t i = 0; i < chosen.size(); ++i)
        {
            text += i == lighting.pixelLightCount ? "|" : "";
            add(chosen[i].light);
        }
        for (const float fade : {lighting.lastPixelLightFade, lighting.lastVertexLightFade})
            text += " " + std::to_string(int(fade * 100));
        return text + (lighting.probe[0].w != 0 ? " *" : "");
    }
};
} // namespace

TEST_F(ForwardLightsTest, LightsAreDividedByTheirImportance)
{
    constexpr LightType kSun = kLightDirectional, kLamp = kLightPoint;
    EXPECT_EQ(Choose({{kSun, 9}, {kLamp, 5}, {kLamp, 4}}, 4), "0|12 100 100");
    // The last light with a pass goes over to the vertices as the next one comes near its importance.
    EXPECT_EQ(Choose({{kLamp, 3}, {kLamp, 2}, {kLamp, 1}}, 2), "|01|12 49 100");
    EXPECT_EQ(Choose({{kLamp, 3}, {kLamp, 2}, {kLamp, 2}}, 2), "|01|12 0 100");
    // The only one keeps its pass: else nothing between two equal lamps would have a shadow.
    EXPECT_EQ(Choose({{kLamp, 3}, {kLamp, 3}}, 1), "|0|1 100 100");
    // Only four fit at the vertices, the others shine from everywhere, and so does what the last one loses.
    EXPECT_EQ(Choose({{kLamp, 9}, {kLamp, 8}, {kLamp, 7}, {kLamp, 6}, {kLamp, 5}, {kLamp, 4}}, 0), "||0123 100 49 *");
    EXPECT_EQ(Choose({{kLamp, 9}, {kLamp, 8}, {kLamp, 7}, {kLamp, 6}, {kLamp, 5}, {kLamp, 4}}, 2), "|01|1234 49 49 *");
    // Where there is room, no lamp loses anything to the main light.
    EXPECT_EQ(Choose({{kSun, 99}, {kLamp, 3}, {kLamp, 2}}, 1), "0|1|2 100 100");
    EXPECT_EQ(Choose({{kSun, 99}, {kLamp, 4}, {kLamp, 3}, {kLamp, 2}, {kLamp, 2}}, 0), "0||1234 100 100");
    // Whatever the limit, important lights have a pass, and unimportant ones don't.
    EXPECT_EQ(Choose({{kLamp, 1003, 1}, {kLamp, 1002, 1}, {kLamp, 3}, {kLamp, -999, 2}}, 1), "|01|23 100 100");
    // The main light may not shine on the object's layer.
    EXPECT_EQ(Choose({{kSun, 9, 0, 2}, {kSun, 5, 2}, {kSun, 4}, {kLamp, 3}}, 4), "2|3 100 100 *");
}
