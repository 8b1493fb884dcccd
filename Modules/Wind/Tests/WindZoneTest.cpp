/*
 * Checks how a WindZone is stored, and which wind the registry computes for a tree while zones are
 * added, moved and switched off. The second test builds up step by step, so each expected sum
 * contains the zones of the steps before.
 */
#include "Modules/Wind/WindZone.h"
#include "GameData/SceneComponents.h"
#include "GameData/Wind.h"
#include "Modules/Wind/WindZoneRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <limits>
#include <numbers>

struct WindZoneTest : testing::Test, GameObjectSystem
{
    static WindZone& AddZone(const Vector3f& position, WindZoneMode mode)
    {
        auto& zone = Add<WindZone>(MakeGameObject("wind", position));
        zone.Set(&WindZoneSettings::mode, mode);
        // Without a pulse the factor from GetPulse is 1 at any time, which makes the expected
        // forces fixed numbers.
        zone.Set(&WindZoneSettings::pulseMagnitude, 0.0F);
        return zone;
    }
    const WindModuleInterface& wind = WindZoneRegistry::Get();
};

static void ExpectNear(const Vector4f& a, const Vector4f& b)
{
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(a[i], b[i], 1e-4F) << i;
}

TEST_F(WindZoneTest, IsStoredAsFilesHaveIt)
{
    ExpectStoredAs(*MakeObject<WindZone>(), GameData::AsBehaviour(GameData::WindZone()));
}

TEST_F(WindZoneTest, TreesFeelTheZonesThatReachThem)
{
    const AABB tree({10, 2, 0}, {1, 2, 1});
    ExpectNear(wind.ComputeWindForce(tree), Vector4f::kZero);

    WindZone& storm = AddZone({500, 0, 0}, kDirectionalWind);
    // A quarter turn about y points the zone's z axis along x.
    storm.GetTransform().SetRotation(EulerToQuaternion({0, std::numbers::pi_v<float> / 2, 0}));
    storm.Set(&WindZoneSettings::main, 3.0F);
    ExpectNear(wind.ComputeWindForce(tree), {3, 0, 0, 1});

    // The force isn't finite, so the whole zone is left out, its turbulence too.
    AddZone({0, 0, 0}, kDirectionalWind).Set(&WindZoneSettings::main, std::numeric_limits<float>::infinity());
    ExpectNear(wind.ComputeWindForce(tree), {3, 0, 0, 1});
    EXPECT_NEAR(wind.ComputeWindVector(tree, kDirectionalWind).x, 3, 1e-4F);

    WindZone& fan = AddZone({10, 3, -6}, kSphericalWind); // 5 m before the tree, as high as the middle of its crown
    fan.Set(&WindZoneSettings::radius, 10.0F);
    // The square of 5 m over that of the radius is 25 / 100, which leaves a strength of 0.75 for
    // both force and turbulence.
    ExpectNear(wind.ComputeWindForce(tree), {3, 0, 0.75F, 1.75F});
    EXPECT_EQ(wind.ComputeWindVector(tree, kSphericalWind), Vector3f(0, 0, 1));

    fan.GetTransform().SetPosition({10, 3, 0}); // where the tree is: it has no direction
    // At distance 0 the strength is 1, so the turbulence is 1 + 1 while the fan adds no force.
    ExpectNear(wind.ComputeWindForce(tree), {3, 0, 0, 2});
    storm.SetEnabled(false);
    // Both radii count as 0, and 0 / 0 must not get into the sum.
    for (const float radius : {0.0F, -10.0F})
    {
        fan.Set(&WindZoneSettings::radius, radius);
        ExpectNear(wind.ComputeWindForce(tree), Vector4f::kZero);
    }
}
