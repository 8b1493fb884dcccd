#include "Runtime/Player/Loading/AssetTypes.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TestClass.h"

#include <gtest/gtest.h>

namespace
{
TEST_CLASS(AudioClip, NamedObject, 5001)
TEST_CLASS(StreamedAudioClip, AudioClip, 5002)
TEST_CLASS(Sprite, NamedObject, 5003)
TEST_CLASS(Notebook, NamedObject, 5004)

struct AssetTypesTest : testing::Test, ObjectSystem
{
};
} // namespace

TEST_F(AssetTypesTest, GoByTheNamesOfClassesAndTheirBases)
{
    EXPECT_TRUE(IsLargeAssetType(StreamedAudioClip::GetClassType()));
    EXPECT_FALSE(IsLargeAssetType(Sprite::GetClassType()));
    EXPECT_TRUE(IsEarlyIntegratedAssetType(Sprite::GetClassType()));
    EXPECT_TRUE(IsEarlyIntegratedAssetType(StreamedAudioClip::GetClassType()));
    EXPECT_FALSE(IsEarlyIntegratedAssetType(Notebook::GetClassType()));
}
