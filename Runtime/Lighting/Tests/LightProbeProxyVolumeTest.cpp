#include "Runtime/Lighting/LightProbeProxyVolume.h"

#include "GameData/SceneComponents.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

struct LightProbeProxyVolumeTest : testing::Test, GameObjectSystem
{
};

TEST_F(LightProbeProxyVolumeTest, IsStored)
{
    LightProbeProxyVolume& volume = *MakeObject<LightProbeProxyVolume>();
    volume.Reset();
    GameData::StoredObject stored = GameData::LightProbeProxyVolume();
    EXPECT_EQ(WriteStored(volume), StoredBytes(GameData::AsBehaviour(stored)));
    FillWithDistinctValues(stored);
    stored = GameData::AsBehaviour(stored);
    EXPECT_EQ(DescribeLayout(volume), DescribeLayout(stored));
    ReadStored(volume, stored);
    EXPECT_EQ(WriteStored(volume), StoredBytes(stored));
}
