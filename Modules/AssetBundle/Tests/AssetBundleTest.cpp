/*
 * Checks how an AssetBundle reads its stored form, finds assets by path or name, and limits
 * preload ranges. The fixture keeps a stored model and one engine object; a test edits the model
 * and reads it into that same object again, so later expectations depend on the latest read. A
 * hand-built layout of version 1 covers bundles that can be read but not used by this runtime.
 */
#include "Modules/AssetBundle/AssetBundle.h"
#include "GameData/AssetBundle.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct AssetBundleTest : testing::Test, LoadingSystem
{
    AssetBundleTest()
    {
        // Two assets share one path, so lookups can yield two entries. The preload table gets
        // five: three for the first asset with its two extras, and one for each of the others.
        stored.AddAsset("assets/a/foo.prefab", {0, 3}, {{0, 5}, {0, 6}});
        stored.AddAsset("assets/a/foo.prefab", {0, 4});
        stored.AddAsset("assets/b.txt", {0, 7});
    }
    size_t Count(const char* path) const
    {
        const AssetBundle::Range range = bundle.GetPathRange(path);
        return size_t(std::distance(range.begin(), range.end()));
    }

    GameData::AssetBundle stored{"things"};
    AssetBundle& bundle = *MakeObject<AssetBundle>();
};
} // namespace

TEST_F(AssetBundleTest, KeepsItsLayout)
{
    GameData::StoredObject contents = stored.Contents();
    EXPECT_EQ(DescribeLayout(bundle), DescribeLayout(contents));
    FillWithDistinctValues(contents);
    // Has to follow the filling, which gives the fields values of its own.
    contents["m_ExplicitDataLayout"] = 1; // true, in four bytes
    ReadStored(bundle, contents);
    // Reads over the result of the previous read, so the bytes written below come from the
    // big-endian copy.
    ReadStoredWithTypeTree(bundle, contents, GameData::ByteOrder::Big);
    EXPECT_EQ(WriteStored(bundle), StoredBytes(contents));
}

TEST_F(AssetBundleTest, FindsAssetsByPathAndName)
{
    ReadStored(bundle, stored.Contents());
    EXPECT_EQ(Count("Assets\\A\\Foo.prefab"), 2u);
    // The file name matches with or without its extension, but a partial path such as "a/foo" does
    // not. The shared path is listed once in the asset names.
    EXPECT_EQ(Count("foo"), 2u);
    EXPECT_EQ(Count("foo.prefab"), 2u);
    EXPECT_EQ(Count("a/foo"), 0u);
    EXPECT_EQ(bundle.GetAllAssetNames(), (dynamic_array<core::string>{"assets/a/foo.prefab", "assets/b.txt"}));
    EXPECT_TRUE(bundle.GetAllScenePaths().empty());

    // Without path flags only the full path is found. Case is still ignored until the explicit
    // layout flag is set, after which "Assets" no longer matches "assets".
    stored.Contents()["m_PathFlags"] = 0;
    ReadStored(bundle, stored.Contents());
    EXPECT_EQ(Count("Assets/b.txt"), 1u); // older bundles always ignore case
    EXPECT_EQ(Count("b"), 0u);
    stored.Contents()["m_ExplicitDataLayout"] = 1;
    ReadStored(bundle, stored.Contents());
    EXPECT_EQ(Count("Assets/b.txt"), 0u);

    bundle.SetUnloaded();
    EXPECT_FALSE(bundle.Contains("assets/b.txt"));
    EXPECT_TRUE(bundle.GetAllAssetNames().empty());
}

TEST_F(AssetBundleTest, PreloadRangesStayInTheTable)
{
    // Of five entries, starting at index 4 leaves one, however large the stored size. A negative
    // index and size give an empty range.
    stored.Contents()["m_MainAsset"]["preloadIndex"] = 4;
    stored.Contents()["m_MainAsset"]["preloadSize"] = 1000000;
    ReadStored(bundle, stored.Contents());
    EXPECT_EQ(bundle.GetPreloadRange(bundle.GetMainAsset()).size(), 1u);
    EXPECT_EQ(bundle.GetPreloadRange({.preloadIndex = -3, .preloadSize = -1}).size(), 0u);
}

TEST_F(AssetBundleTest, OlderLayoutsAreForOlderEngines)
{
    using namespace GameData;
    // The container holds only pairs of path and object, without preload information. The type
    // tree tells the reader about this different layout.
    Field container = Sequence("m_Container", "map",
                               Struct("data", "pair", {String("first", ""), Reference("second", "Object", {})}), {});
    container.Append()["first"] = "assets/old.txt";
    ReadStoredWithTypeTree(
        bundle, {.classID = 142,
                 .className = "AssetBundle",
                 .fields = {String("m_Name", "old"), std::move(container), Reference("m_MainAsset", "Object", {})},
                 .version = 1});
    EXPECT_EQ(Count("old"), 1u);
    core::string error;
    EXPECT_FALSE(bundle.CheckRuntimeCompatibility("old", error));
    EXPECT_EQ(error, "The AssetBundle 'old' could not be loaded because it is not compatible with this newer version "
                     "of the Quarn runtime. Rebuild the AssetBundle to fix this error.");

    // Reading the current layout into the same object must also replace what made it incompatible.
    ReadStored(bundle, stored.Contents());
    EXPECT_TRUE(bundle.CheckRuntimeCompatibility("things", error));
}
