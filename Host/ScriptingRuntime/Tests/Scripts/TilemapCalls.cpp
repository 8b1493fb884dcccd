/*
 * Places tiles whose scripts read or change maps while the engine asks them about a cell, and
 * checks what the maps say afterwards. A check builds its map with MakeMap, sets tiles, and reads
 * colours, sprites, objects and frames back through Expect. The tile classes answer from callbacks
 * such as GetTileData and StartUp. Several take what they need from static fields, such as
 * Beacon::s_Light or Seed::s_Home, which have to be set before the first tile is placed. The Make
 * functions and PaintMaps check nothing: they leave maps, tiles or callbacks behind.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Tilemaps.h"

// Maps of tiles, as games use them.

using namespace QuarnEngine;

namespace
{
// The map is a child of its grid, so callers reach the cell size or the active state through its
// parent. The name "map" matters, because Troublemaker finds its map by it.
Tilemap* MakeMap(CellLayout layout = CellLayout::kRectangle)
{
    auto* grid = New<GameObject>("grid")->AddComponent<Grid>();
    grid->SetCellLayout(layout);
    auto* map = New<GameObject>("map");
    map->GetTransform()->SetParent(grid->GetTransform());
    return map->AddComponent<Tilemap>();
}

/// A fence whose colour tells how many of the four cells around it are fences, too.
struct Fence : TileBase
{
    // A fence that comes or goes changes the count of its neighbors, so they are refreshed, too.
    // The cell itself is refreshed even if it is empty, as it is after a removal. Empty neighbors
    // are left out.
    void RefreshTile(const Vector3Int& cell, ITilemap* map) override
    {
        for (const Vector3Int& each : GetCross(cell))
            if (map->GetTile(each) || (each.x == cell.x && each.y == cell.y))
                map->RefreshTile(each);
    }
    void GetTileData(const Vector3Int& cell, ITilemap* map, TileData& data) override
    {
        // Throws before data is touched, so the cell gets its tile but no colour from it.
        if (cell.x == s_BrokenColumn)
            Throw<System::InvalidOperationException>("The fence is broken.");
        // Starts at -1 because the cross contains the cell itself, which counts as 1. A fence
        // alone ends at -1 + 1 = 0, one with two neighbors at -1 + 3 = 2.
        float neighbors = -1;
        for (const Vector3Int& each : GetCross(cell))
            neighbors += map->GetTile(each) == this;
        // The count travels in the red channel, where CountNeighbors reads it. The lock keeps a
        // later SetColor from overwriting it.
        data.color = {neighbors, 0, 0, 1};
        data.flags = kTileLockColor;
    }

    // With -1 no fence is broken, as the fences here stand in columns from 0 on. A 3 left behind
    // would also break the fences that other checks place in column 3.
    static inline int32_t s_BrokenColumn = -1;

private:
    static std::array<Vector3Int, 5> GetCross(const Vector3Int& c)
    {
        return {{{c.x, c.y, 0}, {c.x - 1, c.y, 0}, {c.x + 1, c.y, 0}, {c.x, c.y - 1, 0}, {c.x, c.y + 1, 0}}};
    }
};
const auto s_Fence = Class<Fence, TileBase>("Game.Fence")
                         .Method("RefreshTile", &Fence::RefreshTile)
                         .Method("GetTileData", &Fence::GetTileData);

// A white cell, whose tile gave no colour, reads as 1, just as a fence with one neighbor does.
int32_t CountNeighbors(Tilemap* map, const Vector3Int& cell)
{
    return int32_t(map->GetColor(cell).r);
}

void CheckFences()
{
    Tilemap* map = MakeMap();
    auto* fence = ScriptableObject::CreateInstance<Fence>();
    map->SetTile({0, 0}, fence);
    Expect(map->GetTile({0, 0}) == fence && CountNeighbors(map, {0, 0}) == 0);
    map->SetTile({1, 0}, fence);
    Expect(CountNeighbors(map, {0, 0}) == 1 && CountNeighbors(map, {1, 0}) == 1);
    map->SetColor({0, 0}, {9, 0, 0, 1}); // it is locked
    Expect(CountNeighbors(map, {0, 0}) == 1);

    // The box reaches from {0, 1} to {9, 9}, both included, and touches the two fences in row 0.
    // So {0, 0} has {1, 0} and {0, 1} beside it, and the corner {9, 9} has {8, 9} and {9, 8}.
    map->BoxFill({0, 1}, fence, 0, 1, 9, 9); // all at once
    Expect(CountNeighbors(map, {0, 0}) == 2 && CountNeighbors(map, {4, 4}) == 4 && CountNeighbors(map, {9, 9}) == 2);
    map->SetTile({4, 4}, nullptr);
    Expect(!map->GetTile({4, 4}) && CountNeighbors(map, {4, 5}) == 3);

    // Column 3 throws in the middle of a fill. Its fences are placed all the same but stay white,
    // hence the 1 at {3, 2} in spite of four neighbors. {2, 2} still counts 4, because GetTile
    // finds the fence at {3, 2} without its data.
    Fence::s_BrokenColumn = 3;
    map->ClearAllTiles();
    map->BoxFill({0, 0}, fence, 0, 0, 4, 4);
    Fence::s_BrokenColumn = -1;
    Expect(map->GetTile({3, 2}) == fence && CountNeighbors(map, {3, 2}) == 1); // white
    Expect(CountNeighbors(map, {2, 2}) == 4);                                  // the others are whole
}

/// Lights a lamp in another map for each of its own, and asks its own map afterwards.
struct Beacon : TileBase
{
    void GetTileData(const Vector3Int& cell, ITilemap* map, TileData& data) override
    {
        // The field is cleared before SetTile runs, because that call asks this same beacon for
        // its data in the other map. If it were still set, the inner call would set the tile
        // again, without end.
        if (s_Other)
            std::exchange(s_Other, nullptr)->SetTile(cell, this);
        // Asked after the other map has changed, so this is kGrid only if the ITilemap still
        // speaks for the map that asked.
        data.colliderType = map->GetTile(cell) == this ? TileColliderType::kGrid : TileColliderType::kNone;
        if (s_Home)
            s_LastLight = s_Home->GetInstantiatedObject(cell);
        data.gameObject = s_Light->GetInstanceID();
    }
    // Writes down the object's name, or "nothing" if the object is gone by now. The space after
    // each word separates the entries.
    bool StartUp(const Vector3Int& cell, ITilemap*, GameObject* instance) override
    {
        s_Started += instance ? instance->GetName() + ' ' : "nothing ";
        return true;
    }

    static inline Tilemap* s_Other;
    static inline Tilemap* s_Home;
    // GetTileData takes the ID of s_Light unasked, so the light has to exist before a beacon is
    // placed.
    static inline GameObject *s_Light, *s_LastLight;
    static inline std::string s_Started;
};
const auto s_Beacon = Class<Beacon, TileBase>("Game.Beacon")
                          .Method("GetTileData", &Beacon::GetTileData)
                          .Method("StartUp", &Beacon::StartUp);

struct Loner : MonoBehaviour
{
    // A map's copy of an object gets its parent when it is put into the map, and destroys itself
    // right then. It is gone at once, so StartUp already finds no instance.
    void OnTransformParentChanged() { Object::DestroyImmediate(GetGameObject()); }
};
const auto s_Loner = Class<Loner, MonoBehaviour>("Game.Loner");

void CheckObjects()
{
    Tilemap* map = MakeMap();
    Tilemap* other = MakeMap(CellLayout::kHexagon);
    Beacon::s_Other = other;
    Beacon::s_Light = New<GameObject>("light");
    map->SetTile({2, 3}, ScriptableObject::CreateInstance<Beacon>());
    // One SetTile lights two lamps: the beacon sets itself in the other map while it is asked
    // here, and each map makes its own copy of the light.
    Expect(Beacon::s_Started == "light(Clone) light(Clone) ");
    for (Tilemap* each : {map, other})
        Expect(CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetColliderType_Injected", int32_t>(each, Vector3Int{2, 3}) ==
               2);

    GameObject* light = map->GetInstantiatedObject({2, 3});
    Expect(light->GetTransform()->GetParent() == map->GetTransform());
    // Cells have a size of 1 and the object stands in the middle: 2 + 0.5 and 3 + 0.5.
    Expect(light->GetTransform()->GetPosition() == Vector3{2.5F, 3.5F, 0});

    Beacon::s_Home = map;
    // During a refresh the beacon is asked while its former object still exists, so s_LastLight is
    // the light from before.
    map->RefreshTile({2, 3});
    Expect(Beacon::s_LastLight == light); // it may say how the tile looks
    Beacon::s_Home = nullptr;
    // Fetched again, because the refresh may have put a new object in the place of the old one.
    light = map->GetInstantiatedObject({2, 3});

    // A single child means that the clone has its object once, and not both a copied child and a
    // newly made one.
    Tilemap* clone = Object::Instantiate(map);
    GameObject* copy = clone->GetInstantiatedObject({2, 3});
    Expect(copy != light && clone->GetTransform()->GetChildCount() == 1);
    Expect(copy->GetTransform()->GetParent() == clone->GetTransform());
    map->SetTile({2, 3}, nullptr);
    Expect(!Object::Exists(light) && Object::Exists(other->GetInstantiatedObject({2, 3})));

    // In a room that isn't shown yet, each stands in its cell, too.
    map->GetTransform()->GetParent()->GetGameObject()->SetActive(false);
    map->SetTile({4, 5}, other->GetTile({2, 3}));
    Expect(map->GetInstantiatedObject({4, 5})->GetTransform()->GetPosition() == Vector3{4.5F, 5.5F, 0});
    map->GetTransform()->GetParent()->GetGameObject()->SetActive(true);

    // From now on, copies of the light carry a Loner and destroy themselves. The story then ends
    // with "light(Clone) nothing ", where the space before "nothing" belongs to the entry before.
    Beacon::s_Light->AddComponent<Loner>();
    map->SetTile({2, 3}, other->GetTile({2, 3}));
    Expect(!map->GetInstantiatedObject({2, 3}) && Beacon::s_Started.ends_with(" nothing "));
}

/// A flower grows in its place as soon as it is looked at.
struct Seed : Tile
{
    // The flower takes the cell while the seed is still being asked, so the seed's data come back
    // for a tile that is no longer there. The flower is a plain Tile and plants nothing, which
    // ends the recursion.
    void GetTileData(const Vector3Int& cell, ITilemap* map, TileData& data) override
    {
        s_Home->SetTile(cell, s_Flower);
        Tile::GetTileData(cell, map, data);
    }

    static inline Tilemap* s_Home;
    static inline Tile* s_Flower;
};
const auto s_Seed = Class<Seed, Tile>("Game.Seed").Method("GetTileData", &Seed::GetTileData);

void CheckSeeds()
{
    Tilemap* map = Seed::s_Home = MakeMap();
    Seed::s_Flower = ScriptableObject::CreateInstance<Tile>();
    Seed::s_Flower->color = {0.5F, 0, 0, 1};
    Seed::s_Flower->gameObject = New<GameObject>("bee");
    map->SetTile({2, 3}, ScriptableObject::CreateInstance<Seed>());
    // The colour and the bee have to be the flower's: the late answer of the seed must not
    // overwrite them.
    Expect(map->GetTile({2, 3}) == Seed::s_Flower && map->GetColor({2, 3}).r == 0.5F);
    Expect(Object::Exists(map->GetInstantiatedObject({2, 3})));
}

/// Goes through its sprites, but in the first column only when it is told to.
struct Waterfall : Tile
{
    bool GetTileAnimationData(const Vector3Int& cell, ITilemap*, TileAnimationData& data) override
    {
        constexpr uint32_t kPaused = 2;
        data = {.sprites = sprites, .speed = 1, .flags = cell.x == 0 ? kPaused : 0};
        return true;
    }

    // These places are empty until a caller fills them. They count as four frames even so, which
    // CheckPlaceholders relies on.
    Array<Sprite*>* sprites = Array<Sprite*>::New(4);
};
const auto s_Waterfall =
    Class<Waterfall, Tile>("Game.Waterfall").Method("GetTileAnimationData", &Waterfall::GetTileAnimationData);

void CheckAnimations()
{
    Tilemap* map = MakeMap();
    auto* waterfall = ScriptableObject::CreateInstance<Waterfall>();
    for (Sprite*& sprite : *waterfall->sprites)
        sprite = Sprite::Create({0, 0, 8, 8}, {}, 8);
    waterfall->sprite = (*waterfall->sprites)[0];
    // This cell is in column 0, so the animation is paused and can't move on between a call and
    // its check.
    map->SetTile({}, waterfall);
    Expect(map->GetSprite({}) == waterfall->sprite);
    const auto getFrame = [&]
    { return CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetAnimationFrame_Injected", int32_t>(map, Vector3Int()); };
    // No frame has been asked for yet, and the map shows the tile's own sprite.
    Expect(getFrame() == -1);
    // Frames wrap around in both directions: of four, 5 becomes 5 - 4 = 1, and -1 becomes 3.
    for (const auto& [asked, frame] : {std::pair(5, 1), {-1, 3}, {2, 2}})
    {
        CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetAnimationFrame_Injected">(map, Vector3Int(), asked);
        Expect(getFrame() == frame && map->GetSprite({}) == (*waterfall->sprites)[frame]);
    }
    // Times wrap, too: half a second before the start lies in the last frame, not in frame 2,
    // which was set just before.
    CallEngine<"QuarnEngine.Tilemaps.Tilemap::SetAnimationTime_Injected">(map, Vector3Int(), -0.5F);
    Expect(getFrame() == 3);
}

/// Stands in a map as its builder leaves it. Once the game begins, another tile comes here, or beside it.
struct Placeholder : Tile
{
    bool StartUp(const Vector3Int& cell, ITilemap*, GameObject*) override
    {
        // Runs while the placeholder itself is being placed. With a distance of 0 the new tile
        // takes this very cell, with 1 the cell to the right, and a null tile clears it. The map
        // has to be set beforehand.
        map->SetTile({cell.x + distance, cell.y}, tile);
        return true;
    }

    Tilemap* map = nullptr;
    TileBase* tile = nullptr;
    int32_t distance = 0;
};
const auto s_Placeholder = Class<Placeholder, Tile>("Game.Placeholder").Method("StartUp", &Placeholder::StartUp);

void CheckPlaceholders()
{
    auto* fence = ScriptableObject::CreateInstance<Fence>();
    auto* waterfall = ScriptableObject::CreateInstance<Waterfall>();
    for (const int32_t length : {3, 6}) // so many are asked one by one, or all at once
    {
        auto* placeholder = ScriptableObject::CreateInstance<Placeholder>();
        placeholder->map = MakeMap();
        placeholder->tile = fence;
        auto* row = Array<TileBase*>::New(length);
        for (TileBase*& tile : *row)
            tile = fence;
        (*row)[1] = placeholder;
        // The placeholder at {1, 0} turns into a fence during the call. {0, 0} had no fence beside
        // it until then, so its count of 1 shows that the late fence has refreshed its neighbors.
        // {2, 0} has a right neighbor only in the longer row.
        placeholder->map->SetTilesBlock({{}, {length, 1, 1}}, row);
        Expect(placeholder->map->GetTile({1, 0}) == fence && CountNeighbors(placeholder->map, {0, 0}) == 1);
        Expect(CountNeighbors(placeholder->map, {1, 0}) == 2);
        Expect(CountNeighbors(placeholder->map, {2, 0}) == (length > 3 ? 2 : 1));

        // The placeholder has no animation, but the waterfall that replaces it has one. Its four
        // frames must survive the end of the outer SetTile.
        placeholder->tile = waterfall;
        placeholder->map->SetTile({0, 1}, placeholder);
        Expect(CallEngine<"QuarnEngine.Tilemaps.Tilemap::GetAnimationFrameCount_Injected", int32_t>(
                   placeholder->map, Vector3Int{0, 1}) == 4);
    }
}

void CheckFollowers()
{
    Tilemap* map = MakeMap();
    auto* fence = ScriptableObject::CreateInstance<Fence>();
    std::string heard;
    // The callback refers to local variables, so it has to be removed before this function
    // returns.
    Tilemap::s_TilesChanged = [&](Tilemap* changed, Array<Tilemap::SyncTile>* tiles)
    {
        Expect(changed == map);
        for (const Tilemap::SyncTile& tile : *tiles)
            heard += std::to_string(tile.cell.x) + (tile.tile == fence ? "+ " : "- ");
        heard += "; ";
    };
    map->SetTile({1, 0}, fence);
    // The fill is heard of in one call. It starts with 1, outside the box, because the new fence
    // at 2 refreshes its neighbor. In the same way, clearing 1 also reports 2.
    map->BoxFill({2, 0}, fence, 2, 0, 7, 0);
    map->SetTile({1, 0}, nullptr);
    Tilemap::s_TilesChanged = nullptr;
    Expect(heard == "1+ ; 1+ 2+ 3+ 4+ 5+ 6+ 7+ ; 1- 2+ ; ");
}

/// A room on a slanted grid, as its builder changes it.
void CheckRooms()
{
    Tilemap* map = MakeMap(CellLayout::kIsometricZAsY);
    auto* grid = map->GetComponentInParent<Grid>();
    grid->SetCellSize({1, 0.5F, 1});
    grid->SetCellGap({0.2F, 0.1F, 0});
    // A cell must come back from the world unchanged, even with a negative column, a height, gaps
    // and swapped axes.
    for (const CellSwizzle swizzle : {CellSwizzle::kXZY, CellSwizzle::kYXZ})
    {
        grid->SetCellSwizzle(swizzle);
        const Vector3Int cell = map->WorldToCell(map->GetCellCenterWorld({-2, 3, 1}));
        Expect(cell.x == -2 && cell.y == 3 && cell.z == 1);
    }
    Tile* tiles[3]; // boards, a carpet, a wall
    for (Tile*& tile : tiles)
        tile = ScriptableObject::CreateInstance<Tile>();
    map->BoxFill({0, 0}, tiles[0], 0, 0, 3, 4);
    map->BoxFill({0, 2}, tiles[2], 0, 2, 3, 2);
    // The wall in row 2 stops the carpet, which covers rows 0 and 1, while row 3 keeps its boards.
    map->FloodFill({1, 1}, tiles[1]);
    Expect(map->GetTile({3, 0}) == tiles[1] && map->GetTile({3, 2}) == tiles[2] && map->GetTile({3, 3}) == tiles[0]);
    // A new column at 2 pushes columns 2 and 3 to 3 and 4, so the width grows from 4 to 5.
    map->InsertCells({2, 0}, 1, 0);
    Expect(!map->GetTile({2, 0}) && map->GetTile({4, 0}) == tiles[1] && map->GetCellBounds().size.x == 5);
    // Row 2, the wall, vanishes and the boards of row 3 move down into it. The swap then turns the
    // carpet into wall, for instance at {4, 1}.
    map->DeleteCells({0, 2}, 0, 1);
    map->SwapTile(tiles[1], tiles[2]);
    Expect(map->GetTile({4, 1}) == tiles[2] && map->GetTile({4, 2}) == tiles[0]);

    Matrix4x4 raised;
    raised.m[13] = 0.5F;
    // Both cells hold the same tile by now, so the lock must belong to the cell and not to the
    // tile: {0, 0} keeps its matrix, and {1, 0} is raised.
    map->SetTileFlags({0, 0}, kTileLockTransform);
    map->SetTransformMatrix({0, 0}, raised);
    map->SetTransformMatrix({1, 0}, raised);
    Expect(map->GetTransformMatrix({0, 0}) == Matrix4x4() && map->GetTransformMatrix({1, 0}) == raised);
}

/// A tile for a test of the engine. A hostile one throws an exception for some cells, and others change the tiles
/// beside them.
struct Troublemaker : Tile
{
    void GetTileData(const Vector3Int& cell, ITilemap* map, TileData& data) override
    {
        // Cells such as {1, 2} or {3, 0} throw, before any data is written.
        if (isHostile && (cell.x + cell.y) % 3 == 0)
            Throw<System::InvalidOperationException>("Not here.");
        Tile::GetTileData(cell, map, data);
        // Red is between 0 and 3, for negative columns as well: -1 & 3 is 3. Without flags, the
        // colour stays unlocked.
        data.color.r = float(cell.x & 3);
        data.flags = 0;
        if (!isHostile && !s_IsBusy && (cell.x + cell.y) % 5 == 0)
        {
            // While this is set, a GetTileData that the inner SetTile causes changes no tiles
            // itself. So one change never leads to a chain of them.
            s_IsBusy = true;
            GameObject::Find("map")->GetComponent<Tilemap>()->SetTile({cell.x + 1, cell.y, 0}, this);
            s_IsBusy = false;
        }
    }

    bool isHostile = false;
    static inline bool s_IsBusy;
};
const auto s_Troublemaker =
    Class<Troublemaker, Tile>("Game.Troublemaker").Method("GetTileData", &Troublemaker::GetTileData);

void MakeTrouble()
{
    MakeMap();
    for (int i = 0; i < 6; ++i)
    {
        auto* tile = ScriptableObject::CreateInstance<Troublemaker>();
        // The first two tiles throw, the other four change their neighbors.
        tile->isHostile = i < 2;
        tile->sprite = Sprite::Create({0, 0, 8, 8}, {}, 8);
    }
}

/// Makes a map for a test of colliders. Its grass doesn't collide.
void MakeBricks()
{
    MakeMap();
    const auto make = [](const char* name, TileColliderType type)
    {
        auto* tile = ScriptableObject::CreateInstance<Tile>();
        tile->SetName(name);
        tile->colliderType = type;
        return tile;
    };
    make("brick", TileColliderType::kGrid);
    make("grass", TileColliderType::kNone);
    Sprite* slope = Sprite::Create({0, 0, 8, 8}, {0.5F, 0.5F}, 8);
    slope->SetPhysicsShapeCount(1);
    // Half of the sprite's square, cut along its diagonal. At 8 pixels a unit its legs are 1 unit
    // long.
    slope->SetPhysicsShape(0, Array<Vector2>::New({{0, 0}, {8, 0}, {8, 8}}));
    make("slope", TileColliderType::kSprite)->sprite = slope;
    auto* flag = ScriptableObject::CreateInstance<Waterfall>();
    flag->SetName("flag");
    flag->colliderType = TileColliderType::kSprite;
    // The flag's own sprite has the large triangle, and its frames have one with legs half as
    // long, so the two shapes can be told apart.
    flag->sprite = slope;
    for (Sprite*& sprite : *flag->sprites)
    {
        sprite = Sprite::Create({0, 0, 8, 8}, {0.5F, 0.5F}, 8);
        sprite->SetPhysicsShapeCount(1);
        sprite->SetPhysicsShape(0, Array<Vector2>::New({{0, 0}, {4, 0}, {4, 4}}));
    }
}

/// Has a sprite for each number of neighbors.
struct Hedge : Fence
{
    void GetTileData(const Vector3Int& cell, ITilemap* map, TileData& data) override
    {
        Fence::GetTileData(cell, map, data);
        // Fence has left the count in red. It runs from 0 to 4 as long as the hedge is found in
        // its own cell, which is why there are five sprites.
        data.sprite = (*sprites)[int32_t(data.color.r)]->GetInstanceID();
    }

    Array<Sprite*>* sprites = Array<Sprite*>::New(5);
};
const auto s_Hedge = Class<Hedge, Fence>("Game.Hedge").Method("GetTileData", &Hedge::GetTileData);

/// Plants something whenever he hears of a change.
struct Planter : MonoBehaviour
{
    void OnTransformParentChanged() { Plant(); }
    void OnDestroy() { Plant(); }

    static void Plant()
    {
        // Planting can destroy or move a gardener and also calls s_TilesChanged, which all lead
        // back here. The inner calls return at once, and the outer one clears the flag. A
        // destroyed map is left alone.
        if (!Exists(s_Map) || std::exchange(s_IsBusy, true))
            return;
        ++s_Count;
        // The place and the plant follow from the count alone: the first three are a fountain at
        // {3, 1}, nothing at {6, 2} and a hedge at {2, 3}.
        s_Map->SetTile({s_Count * 3 % 7, s_Count % 4}, s_Plants[s_Count % 3]);
        s_IsBusy = false;
    }

    static inline bool s_IsBusy;
    static inline int32_t s_Count;
    static inline Tilemap* s_Map;
    static inline TileBase* s_Plants[3]; // the last is none
};
const auto s_Planter = Class<Planter, MonoBehaviour>("Game.Planter");

/// Makes a map for random stories, and tiles whose scripts change it.
void MakeGarden()
{
    Tilemap* map = MakeMap();
    const auto name = [](auto* object, const std::string& itsName)
    {
        object->SetName(itsName);
        return object;
    };
    auto* hedge = name(ScriptableObject::CreateInstance<Hedge>(), "hedge");
    for (size_t i = 0; i < hedge->sprites->Length(); ++i)
        (*hedge->sprites)[i] = name(Sprite::Create({0, 0, 8, 8}, {}, 8), std::to_string(i));
    auto* fountain = name(ScriptableObject::CreateInstance<Waterfall>(), "fountain");
    for (size_t i = 0; i < fountain->sprites->Length(); ++i)
        (*fountain->sprites)[i] = (*hedge->sprites)[i];
    TileBase* const plants[] = {hedge, fountain, nullptr};
    // Each of the three plants gets two placeholders: 0 to 2 replace themselves, 3 to 5 plant in
    // the next cell.
    for (int32_t i = 0; i < 6; ++i)
    {
        auto* placeholder = name(ScriptableObject::CreateInstance<Placeholder>(), "placeholder");
        placeholder->map = map;
        placeholder->tile = plants[i % 3];
        placeholder->distance = i / 3;
    }
    auto* shed = name(ScriptableObject::CreateInstance<Tile>(), "shed");
    shed->gameObject = New<GameObject>("gardener");
    shed->gameObject->AddComponent<Planter>();
    Planter::s_Count = 0;
    Planter::s_Map = map;
    std::copy(std::begin(plants), std::end(plants), Planter::s_Plants);
    // Set last, when Planter has its map and plants. It captures nothing, so it may outlive this
    // function.
    Tilemap::s_TilesChanged = [](Tilemap*, Array<Tilemap::SyncTile>*) { Planter::Plant(); };
}

Sprite* FindSprite(const char* name)
{
    return GameObject::Find(name)->GetComponent<SpriteRenderer>()->GetSprite();
}

/// Three tiles. The last shows the sprites of both others.
std::array<Tile*, 3> s_Scenery;

/// Gives the tiles the sprites that it finds. Scripts lose an asset when it is unloaded.
void GiveSprites()
{
    // Tiles 0 and 2 get the tree and tile 1 the rock, while the frames take turns. The cast below
    // relies on MakeScenery, which puts the waterfall last and has to run first.
    Sprite* const sprites[] = {FindSprite("tree"), FindSprite("rock")};
    for (size_t i = 0; i < s_Scenery.size(); ++i)
        s_Scenery[i]->sprite = sprites[i % 2];
    Array<Sprite*>& frames = *static_cast<Waterfall*>(s_Scenery[2])->sprites;
    for (size_t i = 0; i < frames.Length(); ++i)
        frames[i] = sprites[i % 2];
}

const std::array<Tile*, 3>& MakeScenery()
{
    auto* waterfall = ScriptableObject::CreateInstance<Waterfall>();
    s_Scenery = {ScriptableObject::CreateInstance<Tile>(), ScriptableObject::CreateInstance<Tile>(), waterfall};
    GiveSprites();
    return s_Scenery;
}

/// Maps of all kinds.
void PaintMaps()
{
    const std::array<Tile*, 3> tiles = MakeScenery();
    for (int i = 0; i < 6; ++i)
    {
        const CellLayout layout = i < 4    ? CellLayout::kRectangle
                                  : i == 4 ? CellLayout::kHexagon
                                           : CellLayout::kIsometric;
        Tilemap* map = MakeMap(layout);
        map->GetComponentInParent<Grid>()->SetCellSize({0.25F, i == 5 ? 0.125F : 0.25F, 1});
        // Two rows of three maps, 1.3 apart: x is -1.8, -0.5 and 0.8.
        map->GetTransform()->SetPosition({float(i % 3) * 1.3F - 1.8F, i < 3 ? 0.2F : -1.2F, 0});
        auto* renderer = map->GetGameObject()->AddComponent<TilemapRenderer>();
        renderer->SetSortOrder(TilemapSortOrder(i & 3));
        // With four columns and three rows, a map needs several chunks of 2 by 2 cells.
        renderer->SetChunkSize({2, 2, 1});
        // Cells 3 and 8, which are {3, 0} and {0, 2}, show the rock, the others the tree.
        for (int cell = 0; cell < 12; ++cell)
            map->SetTile({cell % 4, cell / 4}, tiles[cell % 5 == 3]);
        // Orange, and turned by 90 degrees: the matrix is stored by columns, so x becomes y and y
        // becomes -x.
        map->SetTile({{1, 1}, tiles[0], {1, 0.5F, 0, 1}, {{0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}}});
    }
}

const auto s_TilemapCalls = Class<void>("Game.TilemapCalls")
                                .StaticMethod("CheckFences", &CheckFences)
                                .StaticMethod("CheckObjects", &CheckObjects)
                                .StaticMethod("CheckSeeds", &CheckSeeds)
                                .StaticMethod("CheckAnimations", &CheckAnimations)
                                .StaticMethod("CheckPlaceholders", &CheckPlaceholders)
                                .StaticMethod("CheckFollowers", &CheckFollowers)
                                .StaticMethod("CheckRooms", &CheckRooms)
                                .StaticMethod("MakeTrouble", &MakeTrouble)
                                .StaticMethod("MakeBricks", &MakeBricks)
                                .StaticMethod("MakeGarden", &MakeGarden)
                                .StaticMethod(
                                    "MakeScenery", +[] { MakeScenery(); })
                                .StaticMethod("GiveSprites", &GiveSprites)
                                .StaticMethod("PaintMaps", &PaintMaps);
} // namespace
