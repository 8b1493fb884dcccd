/*
 * Stores a small manifest through the GameData model, reads it into the engine's
 * AssetBundleManifest, and compares layout, bytes and the answers to queries. The stored form
 * links bundles by index, while the answers give names in alphabetical order.
 */
#include "Modules/AssetBundle/AssetBundleManifest.h"
#include "GameData/AssetBundle.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using Names = dynamic_array<core::string>;

struct AssetBundleManifestTest : testing::Test, ObjectSystem
{
    AssetBundleManifest& manifest = *MakeObject<AssetBundleManifest>();
};

TEST_F(AssetBundleManifestTest, KeepsItsLayout)
{
    GameData::StoredObject stored = GameData::AssetBundleManifest({{"a"}});
    EXPECT_EQ(DescribeLayout(manifest), DescribeLayout(stored));
    FillWithDistinctValues(stored);
    ReadStored(manifest, stored);
    EXPECT_EQ(WriteStored(manifest), StoredBytes(stored));
}

TEST_F(AssetBundleManifestTest, FollowsDependencies)
{
    // The braces give a name, a hash and the indices of direct dependencies: {3, 1} means sounds
    // and trees. Trees leads to bark and back to levels/forest, which must not appear among its
    // own dependencies.
    GameData::StoredObject stored = GameData::AssetBundleManifest(
        {{"levels/forest", {1, 2}, {3, 1}}, {"trees", {}, {2, 0}}, {"bark", {}, {1}}, {"sounds"}, {"alone"}});
    stored["AssetBundlesWithVariant"] = std::vector<int32_t>{4, 2};
    ReadStored(manifest, stored);

    EXPECT_EQ(manifest.GetAllAssetBundles(), (Names{"alone", "bark", "levels/forest", "sounds", "trees"}));
    EXPECT_EQ(manifest.GetAllAssetBundlesWithVariant(), (Names{"alone", "bark"}));
    // A backslash counts as a slash here, but case matters, as the lookups of "Trees" show.
    EXPECT_EQ(manifest.GetDirectDependencies("levels\\forest"), (Names{"sounds", "trees"}));
    EXPECT_EQ(manifest.GetAllDependencies("levels/forest"), (Names{"bark", "sounds", "trees"})); // in a ring
    EXPECT_EQ(manifest.GetAllDependencies("Trees"), Names());
    EXPECT_NE(manifest.GetAssetBundleHash("levels/forest"), Hash128());

    // Capturing starts here, so the text below comes from the one failed hash lookup.
    CapturedLog log;
    EXPECT_EQ(manifest.GetAssetBundleHash("Trees"), Hash128());
    EXPECT_EQ(log.GetText(), "AssetBundle with name \"Trees\" doesn't exist in the AssetBundleManifest.\n");
}
