#include "Runtime/BaseClasses/TagManager.h"
#include "GameData/Managers.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct TagManagerTest : testing::Test, ObjectSystem
{
    TagManager& tags = *MakeObject<TagManager>();
    GameData::StoredObject stored = GameData::DefaultTagManager();
    CapturedLog log;

    void AddSortingLayer(const char* name, uint32_t uniqueID)
    {
        GameData::Field& layer = stored["m_SortingLayers"].Append();
        layer["name"] = name;
        layer["uniqueID"] = uniqueID;
    }
};
} // namespace

TEST_F(TagManagerTest, KnowsTheGamesNames)
{
    stored["tags"] = std::vector<std::string>{"Lamp", "Moth"};
    stored["layers"][3] = "Fog";
    stored["layers"][4] = "Lava"; // the engine's own
    stored["layers"][31] = "Roof";
    stored["m_SortingLayers"].Clear();
    AddSortingLayer("Behind", 11);
    AddSortingLayer("Default", 0);
    AddSortingLayer("Front", 22);

    ReadStored(tags, stored);
    EXPECT_EQ(tags.NameToTag("Moth"), 20001);
    EXPECT_EQ(tags.TagToName(20000), "Lamp");
    EXPECT_EQ(tags.NameToTag("Player"), 6);
    EXPECT_EQ(tags.TagToName(4), "");
    EXPECT_EQ(tags.NameToTag("Candle"), -1);

    EXPECT_EQ(tags.NameToLayer("Fog"), 3);
    EXPECT_EQ(tags.LayerToName(4), "Water");
    EXPECT_EQ(tags.NameToLayer("Lava"), -1);
    EXPECT_EQ(tags.LayerToName(31), "Roof");
    EXPECT_EQ(tags.LayerToName(32), "");
    EXPECT_EQ(log.GetText(), "Layer index out of bounds\n");

    EXPECT_EQ(tags.GetSortingLayerIndexFromUniqueID(11), -1);
    EXPECT_EQ(tags.GetSortingLayerIndexFromName("Front"), 1);
    EXPECT_EQ(tags.GetSortingLayerUniqueIDFromIndex(1), 22u);
    EXPECT_EQ(tags.GetSortingLayerNameFromIndex(-2), "<unknown layer>");
    EXPECT_EQ(tags.SortingLayerNameToID("Behind"), 11u);
    EXPECT_EQ(tags.SortingLayerIDToName(5), "<unknown layer>");
    EXPECT_FALSE(tags.IsSortingLayerUniqueIDValid(5));

    stored["layers"][4] = "Water";
    EXPECT_EQ(WriteStored(tags), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(tags), DescribeLayout(stored));
}

TEST_F(TagManagerTest, DuplicatesAndAMissingDefaultLayerAreMended)
{
    stored["tags"] = std::vector<std::string>{"Lamp", "Player", "Lamp"};
    stored["m_SortingLayers"].Clear();
    AddSortingLayer("Front", 22);
    ReadStored(tags, stored);
    EXPECT_EQ(log.GetText(), "Default GameObject Tag: Player already registered\n"
                             "Default GameObject Tag: Lamp already registered\n");
    EXPECT_EQ(tags.NameToTag("Player"), 6);
    EXPECT_EQ(tags.GetSortingLayerIndexFromUniqueID(22), 1);
    EXPECT_EQ(tags.SortingLayerIDToName(0), "Default");
}

TEST_F(TagManagerTest, ReadsAFieldForEachLayer)
{
    std::vector<GameData::Field> fields = {GameData::Strings("tags", {"Lamp"})};
    for (int i = 0; i < 32; ++i)
        fields.push_back(GameData::String((i < 8 ? "Builtin Layer " : "User Layer ") + std::to_string(i),
                                          "Layer " + std::to_string(i)));
    ReadStoredWithTypeTree(tags, {.classID = 78, .className = "TagManager", .fields = fields},
                           GameData::ByteOrder::Big);
    EXPECT_EQ(tags.NameToTag("Lamp"), 20000);
    EXPECT_EQ(tags.LayerToName(3), "");
    EXPECT_EQ(tags.NameToLayer("Layer 8"), 8);
    EXPECT_EQ(tags.NameToLayer("Layer 31"), 31);
    EXPECT_TRUE(tags.IsSortingLayerUniqueIDValid(0));
}
