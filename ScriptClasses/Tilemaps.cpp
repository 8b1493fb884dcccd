#include "ScriptClasses/Tilemaps.h"

namespace QuarnEngine
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.TilemapModule.dll";

void GetTileAnimationDataRef(TileBase* tile, const Vector3Int& cell, ITilemap* tilemap, TileAnimationData& data,
                             bool& hasAnimation)
{
    hasAnimation = tile->GetTileAnimationData(cell, tilemap, data);
}

void StartUpRef(TileBase* tile, const Vector3Int& cell, ITilemap* tilemap, GameObject* instance, bool& hasStarted)
{
    hasStarted = tile->StartUp(cell, tilemap, instance);
}

const auto s_GridLayout =
    Class<GridLayout, Behaviour>("QuarnEngine.GridLayout", "QuarnEngine.GridModule.dll").ConstructedAtBirth();
const auto s_Grid = Class<Grid, GridLayout>("QuarnEngine.Grid", "QuarnEngine.GridModule.dll").ConstructedAtBirth();

const auto s_TileData = Class<TileData>("QuarnEngine.Tilemaps.TileData", kAssembly);
const auto s_TileAnimationData = Class<TileAnimationData>("QuarnEngine.Tilemaps.TileAnimationData", kAssembly)
                                     .Field("m_AnimatedSprites", &TileAnimationData::sprites);
const auto s_TileChangeData =
    Class<TileChangeData>("QuarnEngine.Tilemaps.TileChangeData", kAssembly).Field("m_TileAsset", &TileChangeData::tile);
const auto s_ITilemap = Class<ITilemap>("QuarnEngine.Tilemaps.ITilemap", kAssembly)
                            .StaticMethod("CreateInstance", &ITilemap::CreateInstance)
                            .StaticMethod("FindAllRefreshPositions", &ITilemap::FindAllRefreshPositions)
                            .StaticMethod("GetAllTileData", &ITilemap::GetAllTileData);
const auto s_TileBase = Class<TileBase, ScriptableObject>("QuarnEngine.Tilemaps.TileBase", kAssembly)
                            .Method("RefreshTile", &TileBase::RefreshTile)
                            .Method("GetTileData", &TileBase::GetTileData)
                            .Method("GetTileAnimationData", &TileBase::GetTileAnimationData)
                            .Method("GetTileAnimationDataRef", &GetTileAnimationDataRef)
                            .Method("StartUp", &TileBase::StartUp)
                            .Method("StartUpRef", &StartUpRef);
const auto s_Tile = Class<Tile, TileBase>("QuarnEngine.Tilemaps.Tile", kAssembly)
                        .Field("m_Sprite", &Tile::sprite)
                        .Field("m_Color", &Tile::color)
                        .Field("m_Transform", &Tile::transform)
                        .Field("m_InstancedGameObject", &Tile::gameObject)
                        .Field("m_Flags", &Tile::flags)
                        .Field("m_ColliderType", &Tile::colliderType)
                        .Method("GetTileData", &Tile::GetTileData);

const auto s_SyncTile = Class<Tilemap::SyncTile>("QuarnEngine.Tilemaps.Tilemap/SyncTile", kAssembly)
                            .Field("m_Tile", &Tilemap::SyncTile::tile);
const auto s_SyncTileCallbackSettings =
    Class<Tilemap::SyncTileCallbackSettings>("QuarnEngine.Tilemaps.Tilemap/SyncTileCallbackSettings", kAssembly);
const auto s_Tilemap = Class<Tilemap, GridLayout>("QuarnEngine.Tilemaps.Tilemap", kAssembly)
                           .Method("GetSyncTileCallbackSettings", &Tilemap::GetSyncTileCallbackSettings)
                           .Method("DoSyncTileCallback", &Tilemap::DoSyncTileCallback)
                           .ConstructedAtBirth();
const auto s_TilemapRenderer =
    Class<TilemapRenderer, Renderer>("QuarnEngine.Tilemaps.TilemapRenderer", kAssembly)
        .Method("RegisterSpriteAtlasRegistered", &TilemapRenderer::RegisterSpriteAtlasRegistered)
        .Method("UnregisterSpriteAtlasRegistered", &TilemapRenderer::UnregisterSpriteAtlasRegistered)
        .ConstructedAtBirth();
const auto s_TilemapCollider2D =
    Class<TilemapCollider2D, Collider2D>("QuarnEngine.Tilemaps.TilemapCollider2D", kAssembly).ConstructedAtBirth();

TileBase* FindTile(int32_t instanceID)
{
    return As<TileBase>(CallEngine<"QuarnEngine.Object::FindObjectFromInstanceID", Object*>(instanceID));
}
} // namespace

static List<TilemapRenderer*>* s_RenderersInScene;

void TilemapRenderer::RegisterSpriteAtlasRegistered()
{
    if (!s_RenderersInScene)
        s_RenderersInScene = New<List<TilemapRenderer*>>();
    s_RenderersInScene->Add(this);
    SpriteAtlasManager::s_TellTilemaps = [](SpriteAtlas* atlas)
    {
        for (TilemapRenderer* renderer : *s_RenderersInScene)
            CallEngine<"QuarnEngine.Tilemaps.TilemapRenderer::OnSpriteAtlasRegistered">(renderer, atlas);
    };
}

void TilemapRenderer::UnregisterSpriteAtlasRegistered()
{
    const auto* found = std::find(s_RenderersInScene->begin(), s_RenderersInScene->end(), this);
    if (found != s_RenderersInScene->end())
        s_RenderersInScene->RemoveAt(int32_t(found - s_RenderersInScene->begin()));
}

void TileBase::RefreshTile(const Vector3Int& cell, ITilemap* tilemap)
{
    tilemap->RefreshTile(cell);
}

void Tile::GetTileData(const Vector3Int&, ITilemap*, TileData& data)
{
    data = {.sprite = Exists(sprite) ? sprite->GetInstanceID() : 0,
            .color = color,
            .transform = transform,
            .gameObject = Exists(gameObject) ? gameObject->GetInstanceID() : 0,
            .flags = flags,
            .colliderType = colliderType};
}

TileBase* ITilemap::GetTile(const Vector3Int& cell)
{
    return m_Tilemap->GetTile(cell);
}

void ITilemap::RefreshTile(const Vector3Int& cell)
{
    if (m_CellsToRefresh)
        m_CellsToRefresh->push_back(cell);
    else
        m_Tilemap->RefreshTile(cell);
}

void ITilemap::FindAllRefreshPositions(ITilemap* tilemap, int32_t count, void* oldTiles, void* newTiles, void* cells)
{
    std::vector<Vector3Int> found;
    struct Gathering
    {
        ~Gathering() { tilemap->m_CellsToRefresh = outer; }
        ITilemap* tilemap;
        std::vector<Vector3Int>* outer;
    };
    {
        const Gathering gathering = {tilemap, std::exchange(tilemap->m_CellsToRefresh, &found)};
        for (int32_t i = 0; i < count; ++i)
            for (void* tiles : {oldTiles, newTiles})
                if (TileBase* tile = FindTile(static_cast<int32_t*>(tiles)[i]))
                    tile->RefreshTile(static_cast<Vector3Int*>(cells)[i], tilemap);
    }
    CallEngine<"QuarnEngine.Tilemaps.Tilemap::RefreshTilesNative">(tilemap->m_Tilemap, found.data(),
                                                                   int32_t(found.size()));
}

void ITilemap::GetAllTileData(ITilemap* tilemap, int32_t count, void* tiles, void* cells, void* data)
{
    for (int32_t i = 0; i < count; ++i)
        if (TileBase* tile = FindTile(static_cast<int32_t*>(tiles)[i]))
            tile->GetTileData(static_cast<Vector3Int*>(cells)[i], tilemap, static_cast<TileData*>(data)[i]);
}

} // namespace QuarnEngine
