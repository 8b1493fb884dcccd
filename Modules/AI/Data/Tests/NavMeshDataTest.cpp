/*
 * Checks how navigation data and project settings are read, written and changed. The storage tests
 * build an object as a file would hold it, read it into the real one, and compare bytes or single
 * fields. The others call the methods directly and look at what is left, at the indices handed
 * back and at the logged text. The fixture makes new objects for each test, so no test depends on
 * another.
 */
#include "Modules/AI/Data/NavMeshData.h"
#include "GameData/Navigation.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using GameData::Float;
using GameData::Int;

namespace
{
// GameObjectSystem is a base, so it is set up before the initializers of the members make their
// objects, and it outlives these references.
struct NavMeshDataTest : testing::Test, GameObjectSystem
{
    NavMeshData& data = *MakeObject<NavMeshData>();
    NavMeshProjectSettings& settings = *MakeObject<NavMeshProjectSettings>();
};

NavMeshTileData Tile(uint8_t content)
{
    NavMeshTileData tile;
    tile.m_MeshData = {content};
    // The hash repeats the content, which shows whether a tile's data and hash stay together when
    // tiles are moved.
    tile.m_Hash.words[0] = content;
    return tile;
}
} // namespace

TEST_F(NavMeshDataTest, IsStoredAsFilesHaveIt)
{
    ExpectStoredAs(data, GameData::NavMeshData());

    GameData::StoredObject project = GameData::DefaultNavMeshProjectSettings();
    // The stored defaults are the counterpart of what Reset yields, so both the layout and the
    // bytes can be compared before anything is read.
    settings.Reset();
    EXPECT_EQ(DescribeLayout(settings), DescribeLayout(project));
    EXPECT_EQ(WriteStored(settings), StoredBytes(project));
    // With distinct values, two fields that were mixed up would change the bytes.
    FillWithDistinctValues(project);
    // The first type gets ID 0 on reading. Any other number here would come back changed and break
    // the comparison.
    project["m_Settings"][0]["agentTypeID"] = 0; // always
    ReadStored(settings, project);
    EXPECT_EQ(WriteStored(settings), StoredBytes(project));
}

TEST_F(NavMeshDataTest, ReadsOldLayoutsAndTheOtherByteOrder)
{
    GameData::StoredObject old = GameData::NavMeshData();
    const GameData::GroundTile tile = GameData::FloorTile(1, 2, 3);
    old["m_NavMeshTiles"].Append()["m_MeshData"] = tile.Bytes(GameData::ByteOrder::Big);
    // Five bytes can't hold a tile's header. Such a tile must be reported but kept as it is,
    // without stopping the others from being read.
    old["m_NavMeshTiles"].Append()["m_MeshData"] = "short";
    const GameData::Field heightmap =
        GameData::Struct("data", "HeightmapData", {GameData::Vector3("position", {1, 2, 3})});
    old["m_Heightmaps"] = GameData::Sequence("m_Heightmaps", "vector", heightmap, {heightmap});
    old["m_NavMeshBuildSettings"].children.push_back(Int("accuratePlacement", 1));
    // The older versions make the reader take the old fields: accuratePlacement turns into
    // buildHeightMesh, and the separate NavMeshParams supply the climb and the cell size.
    old["m_NavMeshBuildSettings"].version = 2;
    old.fields.push_back(GameData::Struct("m_NavMeshParams", "NavMeshParams",
                                          {Float("walkableHeight", 2), Float("walkableRadius", 0.5F),
                                           Float("walkableClimb", 0.4F), Float("cellSize", 0.1F)}));
    old.version = 1;

    CapturedLog log;
    ReadStoredWithTypeTree(data, old, GameData::ByteOrder::Big);
    EXPECT_EQ(log.GetText(), "!NavMeshHeaderSwapEndian(&data[0])\n!NavMeshDataSwapEndian(&data[0], data.size())\n");
    const dynamic_array<uint8_t>& bytes = data.m_NavMeshTiles[0].m_MeshData;
    // The big-endian tile has to end up byte for byte like the same tile written in the native
    // order.
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), tile.Bytes());
    EXPECT_EQ(data.m_NavMeshTiles[1].m_MeshData.size(), 5);
    // An old heightmap has just a position. It becomes the matrix that leads back from there, so
    // the position itself maps to zero.
    EXPECT_EQ(data.m_Heightmaps[0].surfaceToTerrain.MultiplyPoint3(Vector3f(1, 2, 3)), Vector3f::kZero);
    EXPECT_EQ(data.m_NavMeshBuildSettings.cellSize, 0.1F);
    EXPECT_EQ(data.m_NavMeshBuildSettings.agentClimb, 0.4F);
    EXPECT_TRUE(data.m_NavMeshBuildSettings.buildHeightMesh);
}

TEST_F(NavMeshDataTest, TilesCloseUpWhenSomeLeave)
{
    for (const uint8_t content : {'A', 'B', 'C', 'D'})
        data.m_NavMeshTiles.push_back(Tile(content));
    // The empty tile moves the others up by one: A is at 1, B at 2, C at 3 and D at 4.
    data.m_NavMeshTiles.insert(data.m_NavMeshTiles.begin(), NavMeshTileData());

    dynamic_array<NavMeshTileData> added;
    added.push_back(Tile('E'));
    added.push_back(Tile('F'));
    // The old content must be replaced, not added to.
    dynamic_array<int32_t> indices = {7};
    // Takes out B and D. The empty tile goes as well, so A and C close up to 0 and 1, and the new
    // tiles land at 2 and 3.
    data.UpdateTiles({2, 4}, added, indices);

    std::string left;
    for (const NavMeshTileData& tile : data.m_NavMeshTiles)
    {
        left += char(tile.m_MeshData[0]);
        EXPECT_EQ(tile.m_Hash.words[0], tile.m_MeshData[0]);
    }
    EXPECT_EQ(left, "ACEF");
    EXPECT_EQ(indices, (dynamic_array<int32_t>{2, 3}));
    EXPECT_TRUE(added.empty());
}

TEST_F(NavMeshDataTest, HeightMeshesThatLeadAstrayAreDropped)
{
    HeightMeshData mesh;
    mesh.m_Vertices = {Vector3f(0, 0, 0), Vector3f(0, 0, 1), Vector3f(1, 0, 0)};
    mesh.m_Indices = {0, 1, 2};
    mesh.m_Nodes = {{.i = 0, .n = 1}};
    // Each copy gets one wrong value. Index 3, for example, is one too many for three vertices.
    HeightMeshData badIndex = mesh, badNode = mesh, badSkip = mesh;
    badIndex.m_Indices[2] = 3;
    badNode.m_Nodes[0].n = 2;
    badSkip.m_Nodes[0].i = -2;
    // The good mesh stands between bad ones, and two bad ones are neighbours, so a removal that
    // skips the next element would be noticed.
    for (const HeightMeshData& each : {badIndex, mesh, badNode, badSkip})
        data.m_HeightMeshes.push_back(each);
    data.CheckConsistency();
    ASSERT_EQ(data.m_HeightMeshes.size(), 1);
    EXPECT_TRUE(data.m_HeightMeshes[0].IsConsistent());
    EXPECT_TRUE(data.HasHeightMeshData());
}

TEST_F(NavMeshDataTest, ProjectSettingsKnowAreasAndTypesOfAgents)
{
    CapturedLog log;
    settings.Reset();
    EXPECT_EQ(settings.GetAreaFromName("Jump"), 2);
    // Names are compared with regard to case.
    EXPECT_EQ(settings.GetAreaFromName("walkable"), -1);
    EXPECT_EQ(settings.GetAreaFromName(""), 3);
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_EQ(settings.GetAreaFromName("Default"), 0);
    EXPECT_EQ(log.TakeText(), "The area name 'Default' is obsolete, please use 'Walkable' instead.\n");
    settings.SetAreaCost(31, 5);
    EXPECT_EQ(settings.GetAreaCost(31), 5);
    // As an unsigned number, -1 is far above the last area, 31, so it fails the same check as 40.
    settings.SetAreaCost(-1, 5);
    EXPECT_EQ(settings.GetAreaCost(40), 0);
    EXPECT_EQ(log.TakeText(), "Index out of bounds\nIndex out of bounds\n");

    const int32_t first = settings.CreateSettings().agentTypeID;
    // The product wraps around at 32 bits. The ID is signed and may be negative, hence the cast
    // before comparing.
    EXPECT_EQ(uint32_t(first), 0xCB1AB31F * 1664525 + 1013904223);
    const int32_t second = settings.CreateSettings().agentTypeID;
    // "New Agent" is taken by the first new type, so the second gets a number.
    EXPECT_EQ(*settings.GetSettingsNameFromID(second), "New Agent 1");
    settings.RemoveSettings(0);
    EXPECT_EQ(log.TakeText(), "Default Agent type cannot be removed\n");
    settings.RemoveSettings(first);
    // Removing a type that is already gone must leave the others alone. Of three types two remain,
    // and the second new one moves to index 1 together with its name.
    settings.RemoveSettings(first);
    EXPECT_EQ(settings.GetSettingsCount(), 2);
    EXPECT_EQ(settings.GetSettingsByIndex(1)->agentTypeID, second);
    EXPECT_EQ(*settings.GetSettingsNameFromID(second), "New Agent 1");
    EXPECT_EQ(settings.GetSettingsByIndex(-1), nullptr);
    EXPECT_EQ(settings.GetSettingsByIndex(2), nullptr);
}

TEST_F(NavMeshDataTest, ProjectSettingsMendWhatDataLack)
{
    GameData::StoredObject stored = GameData::DefaultNavMeshProjectSettings();
    // Just three areas are stored. Those behind them keep what they had before, as the cost of 7
    // for area 3 shows.
    stored["areas"]["Array"].elements.resize(3);
    stored["areas"][0]["name"] = "Default";
    // The first type must get ID 0 whatever is stored, so that 5 finds nothing afterwards.
    stored["m_Settings"][0]["agentTypeID"] = 5;
    stored["m_SettingNames"].Clear();
    settings.Reset();
    settings.SetAreaCost(3, 7);
    ReadStored(settings, stored);
    EXPECT_EQ(settings.GetAreaFromName("Walkable"), 0);
    EXPECT_EQ(settings.GetAreaCost(3), 7);
    EXPECT_EQ(settings.GetSettingsByIndex(0)->agentClimb, 0.75F);
    EXPECT_EQ(*settings.GetSettingsNameFromID(0), "Humanoid");
    EXPECT_EQ(settings.GetSettingsNameFromID(5), nullptr);
    const int32_t added = settings.CreateSettings().agentTypeID;
    EXPECT_EQ(*settings.GetSettingsNameFromID(added), "New Agent");
}
