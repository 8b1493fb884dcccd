/*
 * Checks lights from their stored bytes up to the lists that renderers read. The tests change a
 * Light through its setters or stored data, then look at the SharedLightData it hands out, at the
 * LightManager's lists and events, or at the bytes it writes back. The fixture destroys the
 * objects after each test, but listeners and context pointers lie outside it, so the test that
 * sets one also takes it back.
 */
#include "Runtime/Lighting/Light.h"

#include "GameData/SceneComponents.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>
#include <numbers>

namespace
{
struct LightTest : testing::Test, GameObjectSystem
{
    // This body runs before the members are destroyed, so the log capture still exists while the
    // objects go.
    ~LightTest() override { DestroyAllObjects(); }

    static Light& Add(const char* name = "light")
    {
        return *CreateActiveGameObjectWithComponents(name, {"Transform", "Light"})->GetComponent<Light>();
    }

    CapturedLog log;
};
} // namespace

TEST_F(LightTest, IsStored)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Light());
    Light& light = *MakeObject<Light>();
    light.Reset();
    EXPECT_EQ(DescribeLayout(light), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(light), StoredBytes(stored));

    // Fields with equal defaults could be swapped unnoticed above; distinct values expose that.
    // The game object reference is cleared again because a made-up one would refer to nothing.
    FillWithDistinctValues(stored);
    stored["m_GameObject"] = GameData::ObjectRef();
    ReadStored(light, stored);
    EXPECT_EQ(WriteStored(light), StoredBytes(stored));
}

TEST_F(LightTest, ReadsOldData)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Light());
    stored.version = 8;
    stored["m_Type"] = kLightRectangle;
    stored["m_SpotAngle"] = 60.0F;
    stored["m_Intensity"] = 0.004F;
    stored["m_BounceIntensity"] = 3.0F;
    // The rename comes last, since the lookup goes by the current name. The reader must then bring
    // the 3 from the old name to m_BounceIntensity.
    stored["m_BounceIntensity"].name = "m_IndirectIntensity";
    stored["m_BakingOutput"].version = 1;
    stored["m_BakingOutput"].children = {GameData::UInt("lightmapBakeMask", 8)};
    Light& light = *MakeObject<Light>();
    // Taken once and read after both passes, so reading has to update this object in place.
    const SharedLightData& data = light.GetData();
    ReadStoredWithTypeTree(light, stored);
    // The stored data is too old to be taken as it is. The result fits 2 * atan(46/64 * tan(60° /
    // 2)) = 45.074°.
    EXPECT_NEAR(data.m_InnerSpotAngle, 45.074F, 0.001F);
    EXPECT_EQ(data.m_Range, 0);
    EXPECT_EQ(data.m_BounceIntensity, 3);
    EXPECT_EQ(data.m_BakingOutput.lightmapBakeType, kLightMixed);
    EXPECT_EQ(data.m_BakingOutput.mixedLightingMode, 2);
    EXPECT_TRUE(data.m_BakingOutput.isBaked);

    // The same tree read as version 2 takes other upgrades: intensity 0.25 doubles to 0.5, and the
    // mask 8 now means baked instead of mixed.
    stored.version = 2;
    stored["m_Intensity"] = 0.25F;
    ReadStoredWithTypeTree(light, stored);
    EXPECT_EQ(data.m_CookieSize, 120);
    EXPECT_EQ(data.m_Intensity, 0.5F);
    EXPECT_EQ(data.m_BakingOutput.lightmapBakeType, kLightBaked);
}

TEST_F(LightTest, FramesKeepWhatWasWhenTheyBegan)
{
    Light& light = Add();
    light.SetIntensity(2);
    const SharedLightData& frame = light.GetData();
    // This second reference forces the next setter to copy: the frame stays at 2 while the light
    // moves on to 5.
    frame.AddRef();
    light.SetIntensity(5);
    light.SetColor(ColorRGBAf(1, 0, 0, 1));
    EXPECT_EQ(frame.m_Intensity, 2);
    EXPECT_EQ(light.GetData().m_Intensity, 5);
    EXPECT_EQ(light.GetData().finalColor.g, 0);
    frame.Release();
    const SharedLightData& own = light.GetData();
    light.SetIntensity(1);
    EXPECT_EQ(&light.GetData(), &own); // nobody else has it
}

/// What it reached was black.
TEST_F(LightTest, EndlessOnesStillShine)
{
    Light& light = Add();
    // Unlimited, red would be 1 * infinity and green 0 * infinity, which is NaN. Expecting a
    // finite red and a green of 0 demands a finite intensity before the multiplication.
    light.SetIntensity(std::numeric_limits<float>::infinity());
    light.SetColor(ColorRGBAf(1, 0, 0, 1));
    const ColorRGBAf& color = light.GetData().finalColor;
    EXPECT_TRUE(std::isfinite(color.r) && color.r > 1e9F);
    EXPECT_EQ(color.g, 0);
}

TEST_F(LightTest, FollowsItsGameObject)
{
    Light& light = Add();
    light.SetType(kLightDirectional);
    Transform& transform = light.GetTransform();
    transform.SetPosition(Vector3f(1, 2, 3));
    // A quarter turn about x, in radians, takes the z axis from (0, 0, 1) to (0, -1, 0).
    transform.SetRotation(EulerToQuaternion(Vector3f(std::numbers::pi_v<float> / 2, 0, 0)));
    light.EnsureTransformUpToDate();
    EXPECT_EQ(light.GetData().GetPosition(), Vector3f(1, 2, 3));
    EXPECT_NEAR(light.GetData().localToWorld.GetAxis(2).y, -1, 0.0001F);
}

TEST_F(LightTest, ManagerTellsWhoShines)
{
    struct Listener : LightListener
    {
        void OnLightAdded(Light& light) override { events += '+'; }
        void OnLightRemoved(Light& light) override { events += '-'; }
        void OnLightChanged(Light& light) override { events += '~'; }
        std::string events;
    } listener;
    LightManager& manager = GetLightManager();
    Light& first = Add();
    Light& second = Add();
    // A late listener is told of both existing lights at once, and RemoveListener below reports
    // both as removed.
    manager.AddListener(listener);
    EXPECT_EQ(listener.events, "++");
    first.SetEnabled(false);
    first.SetEnabled(true);
    second.SetRange(3);
    EXPECT_EQ(listener.events, "++-+~");
    EXPECT_EQ(manager.GetLights().front(), &second); // the first was switched on later

    LightBakingOutput baked;
    baked.isBaked = true;
    baked.lightmapBakeType = kLightBaked;
    second.SetBakingOutput(baked);
    // A fully baked light leaves the realtime list but stays among all lights.
    EXPECT_EQ(manager.GetRealtimeLights().size(), 1U);
    EXPECT_EQ(manager.GetLights().size(), 2U);
    second.SetBakingOutput(LightBakingOutput());
    EXPECT_EQ(manager.GetRealtimeLights().size(), 2U);
    manager.RemoveListener(listener);
    first.SetRange(3);
    EXPECT_EQ(listener.events, "++-+~~~--");
}

/// Render pipelines ask for them when the scene is there already.
TEST_F(LightTest, RectanglesShineOnceTheyAreAllowed)
{
    auto& settings = *MakeObject<GraphicsSettings>();
    SetManagerPtrInContext(kGraphicsSettings, &settings);
    Add().SetType(kLightRectangle);
    // The light exists before the first change, so each switch must re-sort lights already known,
    // in both directions.
    for (const bool areAllowed : {false, true, false})
    {
        settings.SetRealtimeDirectRectangularAreaLights(areAllowed);
        EXPECT_EQ(GetLightManager().GetRealtimeLights().size(), areAllowed ? 1U : 0U);
    }
    // The fixture destroys the settings next, and the context must not keep pointing at them.
    SetManagerPtrInContext(kGraphicsSettings, nullptr);
}

TEST_F(LightTest, AnimatedSpotsKeepTheirInnerPart)
{
    Light& light = Add();
    light.SetSpotAngle(5);
    // Half of 250° is 125°, whose cotangent is negative, so a positive one shows that the angle
    // was limited. Passing through 5° must not leave the inner angle narrow either.
    light.SetSpotAngle(250);
    EXPECT_GT(light.GetData().spotCotangent, 0);
    light.SetSpotAngle(30);
    EXPECT_EQ(light.GetData().m_InnerSpotAngle, 21.80208F);
}

TEST_F(LightTest, DropsCookiesThatDontFit)
{
    Texture2D& wide = *MakeObject<Texture2D>();
    wide.InitTexture(8, 4, kTextureFormatRGBA32);
    Light& light = Add();
    light.SetType(kLightDirectional);
    light.SetCookie(&wide);
    EXPECT_EQ(light.GetCookie(), &wide);
    light.SetType(kLightSpot);
    // An 8x4 cookie suits a directional light but not a spot. The exact log text also rules out
    // further messages.
    light.CheckConsistency();
    EXPECT_EQ(light.GetCookie(), nullptr);
    EXPECT_EQ(log.GetText(), "Spotlight cookies must be square (width and height must be equal)\n");
}
