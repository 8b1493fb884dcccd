/*
 * Tests how scene lights become the entries of a GILightSet, and which of their properties count
 * as a change. The fixture's set listens to the light manager, and Update brings it up to date
 * before its entries are read. Other tests look at the hashes of single lights and at the sizes of
 * area lights.
 */
#include "Modules/GlobalIllumination/Inputs/GILightSet.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

namespace
{
struct GILightSetTest : testing::Test, RenderingSystem, TestScripts
{
    GILightSetTest() { GetLightManager().AddListener(set); }
    // The manager must not keep a listener that is gone. This body runs before the set and the
    // rendering system are destroyed.
    ~GILightSetTest() override { GetLightManager().RemoveListener(set); }

    static Light& AddLight(const char* name, const Vector3f& position, LightType type)
    {
        Light& light = Add<Light>(MakeGameObject(name, position));
        light.SetType(type);
        return light;
    }

    // The result refers to the set's own entries, so the next update may change it. A test that
    // needs an entry for longer copies it.
    const dynamic_array<LightDataGI>& Update()
    {
        set.UpdateChangedLights();
        return set.GetLights().GetEntries();
    }

    GILightSet set{"Test"};
};
} // namespace

TEST_F(GILightSetTest, FollowsRealtimeLights)
{
    Light& lamp = AddLight("lamp", {1, 2, 3}, kLightPoint);
    lamp.SetIntensity(2);
    lamp.SetBounceIntensity(3);
    ASSERT_EQ(Update().size(), 1U) << log.GetText();
    const LightDataGI first = Update()[0];
    EXPECT_EQ(first.type, LightDataGI::kPoint);
    EXPECT_EQ(first.position, Vector3f(1, 2, 3));
    EXPECT_FLOAT_EQ(first.color.red, lamp.GetData().finalColor.r);
    // The light is white, so each channel is 1 * 2 * 3 = 6 before the conversion to linear space.
    EXPECT_FLOAT_EQ(first.indirectColor.red, GammaToLinearSpace(6.0F));
    EXPECT_EQ(first.range, 10);

    Hash128 last = set.GetLights().GetCombinedHash();
    const auto hasChanged = [&]
    {
        Update();
        return std::exchange(last, set.GetLights().GetCombinedHash()) != last;
    };
    EXPECT_FALSE(hasChanged());
    // Setting the value it already has must not count as a change.
    lamp.SetIntensity(2);
    EXPECT_FALSE(hasChanged());
    lamp.GetTransform().SetLocalPosition({1, 2, 4});
    EXPECT_TRUE(hasChanged());
    lamp.SetColor(ColorRGBAf(1, 0, 0, 1));
    EXPECT_TRUE(hasChanged());

    // The twin stands where the lamp was moved to and shares its colour and intensities, so the
    // set still has one entry and the same hash.
    Light& twin = AddLight("twin", {1, 2, 4}, kLightPoint);
    twin.SetColor(ColorRGBAf(1, 0, 0, 1));
    twin.SetIntensity(2);
    twin.SetBounceIntensity(3);
    EXPECT_FALSE(hasChanged()) << "equal lights count once";
    // Another type tells the two apart, which makes two entries.
    twin.SetType(kLightSpot);
    EXPECT_EQ(Update().size(), 2U);

    // A light that has been baked as mixed leaves the set, though it still shines in the scene.
    // The spot light remains.
    LightBakingOutput baked;
    baked.isBaked = true;
    baked.lightmapBakeType = kLightMixed;
    lamp.SetBakingOutput(baked);
    ASSERT_EQ(Update().size(), 1U);
    EXPECT_EQ(Update()[0].type, LightDataGI::kSpot);
    twin.SetEnabled(false);
    EXPECT_EQ(Update().size(), 0U);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(GILightSetTest, TellsLightsApartByWhatShows)
{
    Light& sun = AddLight("sun", {0, 0, 0}, kLightDirectional);
    Transform& transform = sun.GetTransform();
    const auto getHash = [&]
    {
        // The light's data holds its place and direction, which have to follow the transform
        // before they are hashed.
        sun.EnsureTransformUpToDate();
        return ComputeLightHash(sun.GetData());
    };
    const Hash128 first = getHash();
    // A directional light has the same effect from everywhere, so its position is left out of the
    // hash. Tiny turns are ignored as well, but 0.1 is enough to show.
    transform.SetLocalPosition({5, 0, 0});
    EXPECT_EQ(getHash(), first);
    transform.SetLocalRotation(EulerToQuaternion(Vector3f(0.0001F, 0, 0)));
    EXPECT_EQ(getHash(), first);
    transform.SetLocalRotation(EulerToQuaternion(Vector3f(0.1F, 0, 0)));
    EXPECT_NE(getHash(), first);

    LightDataGI light = {};
    const Hash128 data = ComputeLightDataHash(light);
    // Identifiers say nothing about how a light looks, so equal lights of different objects get
    // equal hashes.
    light.instanceID = light.cookieID = 7;
    EXPECT_EQ(ComputeLightDataHash(light), data);
    light.color.red = 1;
    EXPECT_NE(ComputeLightDataHash(light), data);
}

TEST(AreaLightTest, HasASize)
{
    LightDataGI light = {};
    light.shape[0] = 2;
    light.shape[1] = 3;
    light.coneAngle = 1.5707964F;
    const struct
    {
        // One light is measured as each type in turn. The area is width times height, as in 2 * 3
        // = 6 and 4 * 2 = 8, but for the disc: its width is the radius, its height is 0, and its
        // area is pi * 2 * 2, about 12.566.
        uint8_t type;
        AreaLightSize expected;
    } cases[] = {{LightDataGI::kPoint, {0, 0, 0}},
                 {LightDataGI::kRectangle, {2, 3, 6}},
                 {LightDataGI::kDisc, {2, 0, 12.566371F}},
                 {LightDataGI::kSpotPyramid, {4, 2, 8}},
                 {LightDataGI::kSpotBox, {2, 3, 6}}};
    for (const auto& test : cases)
    {
        light.type = test.type;
        const AreaLightSize size = GetAreaLightSize(light);
        EXPECT_NEAR(size.width, test.expected.width, 1e-4) << int(test.type);
        EXPECT_NEAR(size.height, test.expected.height, 1e-4) << int(test.type);
        EXPECT_NEAR(size.area, test.expected.area, 1e-4) << int(test.type);
    }
}
