#include "Modules/Tilemap/Tilemap.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <vector>

// A map changes, and so do scripts of its tiles and their game objects meanwhile. In the end each cell shows what its
// tile says of it.

namespace
{
struct GardenStoriesTest : testing::Test, ScriptingSystem
{
    void Begin()
    {
        RunScript("Game.TilemapCalls", "MakeGarden");
        map = FindAllObjectsInOrder<Tilemap>()[0];
        tiles.clear();
        for (MonoBehaviour* each : FindAllObjects<MonoBehaviour>())
            if (!each->GetGameObjectPtr())
                tiles.push_back(each);
        std::ranges::sort(tiles, {}, [](const Object* tile) { return tile->GetInstanceID(); });
    }
    void End()
    {
        map->ClearAllTiles();
        const dynamic_array<GameObject*> objects = FindAllObjectsInOrder<GameObject>();
        std::vector<PPtr<Object>> all(objects.begin(), objects.end());
        all.insert(all.end(), tiles.begin(), tiles.end());
        for (Object* const each : all)
            if (each)
                DestroyObjectHighLevel(each);
    }
    void Change(ToldStory& story);
    std::string FindDifference();

    Object* PickTile(ToldStory& story) const
    {
        const int tile = story.Pick(int(tiles.size()) + 1);
        story.Tell("%s %d:", tile ? tiles[size_t(tile - 1)]->GetName() : "nothing", tile);
        return tile ? tiles[size_t(tile - 1)] : nullptr;
    }
    std::string GetTile(const int3_storage& cell) const
    {
        const Object* const tile = map->GetTiles().GetAsset(map->GetTiles().Find(cell));
        return tile ? tile->GetName() : "";
    }

    Tilemap* map;
    std::vector<Object*> tiles;
};

void GardenStoriesTest::Change(ToldStory& story)
{
    constexpr int kWidth = 6, kHeight = 4;
    const int3_storage cell = {story.Pick(kWidth), story.Pick(kHeight), 0};
    Object* const tile = PickTile(story);
    const auto tell = [&](const char* what) { story.Tell("%s at %d, %d", what, cell.x, cell.y); };
    switch (story.Pick(14))
    {
    case 0:
        tell("box");
        return map->BoxFill(cell, tile, 0, 0, kWidth - 1, kHeight - 1);
    case 1:
    {
        tell("block");
        std::vector<PPtr<Object>> block(6, tile);
        block[2] = block[5] = tiles[0];
        return map->SetTileAssetsBlock(cell, {3, 2, 1}, block);
    }
    case 2:
        tell("swapped for the next");
        if (tile && tile != tiles.back())
            map->SwapTileAsset(tile, *(std::ranges::find(tiles, tile) + 1));
        return;
    case 3:
        tell("a column or row comes");
        return map->InsertCells(cell, story.Toss() ? int3_storage{1, 0, 0} : int3_storage{0, 1, 0});
    case 4:
        tell("a column or row goes");
        return map->DeleteCells(cell, story.Toss() ? int3_storage{1, 0, 0} : int3_storage{0, 1, 0});
    case 5:
        tell("all are refreshed");
        return map->RefreshAllTiles();
    case 6:
        tell("all go");
        return map->ClearAllTiles();
    default:
        tell("a tile");
        return map->SetTileAsset(cell, tile);
    }
}

std::string GardenStoriesTest::FindDifference()
{
    GetDelayedCallManager().Update(kRunDynamicFrameRate); // who was busy goes now
    std::ostringstream fault;
    int shedCount = 0;
    for (const auto& [cell, tile] : map->GetTiles().tiles)
    {
        const std::string name = GetTile(cell);
        const auto tell = [&, &place = cell](const char* what)
        { fault << "the " << name << " at " << place.x << ", " << place.y << ' ' << what << '\n'; };
        const Sprite* const sprite = map->GetTileData(cell).sprite;
        const int neighbors =
            (GetTile({cell.x - 1, cell.y, 0}) == "hedge") + (GetTile({cell.x + 1, cell.y, 0}) == "hedge") +
            (GetTile({cell.x, cell.y - 1, 0}) == "hedge") + (GetTile({cell.x, cell.y + 1, 0}) == "hedge");
        if (name == "hedge" && (!sprite || sprite->GetName() != std::to_string(neighbors)))
            tell("doesn't fit its neighbors");
        if ((name == "fountain") != (map->FindAnimation(cell) != nullptr))
            tell("is still, or moves");
        if ((name == "shed") != (static_cast<GameObject*>(map->GetInstantiatedObject(cell)) != nullptr))
            tell("has no gardener, or one too many");
        shedCount += name == "shed";
    }
    for (const auto& [cell, animation] : map->GetAnimations())
        if (!map->GetTiles().Find(cell))
            fault << "nothing moves at " << cell.x << ", " << cell.y << '\n';
    if (const int32_t count = map->GetTransform().GetChildCount(); count != shedCount)
        fault << count << " gardeners for " << shedCount << " sheds\n";
    return fault.str();
}
} // namespace

TEST_F(GardenStoriesTest, CellsShowWhatTheirTilesSay)
{
    TellStoriesOf(*this, {.count = 200, .length = 15});
}
