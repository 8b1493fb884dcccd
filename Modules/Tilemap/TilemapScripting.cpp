/*
 * Carries calls from the native tilemap into the scripts of tiles, maps and renderers, and turns
 * cells, assets and tile data into the form scripts read. A call about tiles binds the shared
 * ITilemap object to the map while it runs, adds arguments in the order of the script method's
 * parameters and goes through Invoke, which turns an exception into a log entry and a false
 * result. Tilemap answers false by asking tile by tile, dropping the tile's data or buffering the
 * cells. Initialize has to run so that the shared object is let go when the scripting runtime
 * stops.
 */
#include "Modules/Tilemap/TilemapScripting.h"

#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Modules/Tilemap/Tilemap.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Sprites/Sprite.h"

// --- Classes ---

namespace
{
struct TilemapScriptingClasses
{
    // The names have to match those in the script assembly. A method that is null makes its call a
    // silent failure, because Invoke and CallRenderer test for it.
    void Find()
    {
        const auto findMethod = [](const char* className, const char* name)
        { return FindScriptingMethodInClass(kAssembly, kNamespace, className, name); };
        tileBase = FindScriptingClass(kAssembly, kNamespace, "TileBase");
        syncTile = FindScriptingClass(kAssembly, kNamespace, "Tilemap/SyncTile");
        createInstance = findMethod("ITilemap", "CreateInstance");
        findAllRefreshPositions = findMethod("ITilemap", "FindAllRefreshPositions");
        getAllTileData = findMethod("ITilemap", "GetAllTileData");
        // The two Ref methods hand back their bool through an extra last argument. What tiles
        // override are GetTileAnimationData and StartUp, which FindOverride looks up by those
        // names.
        getTileAnimationData = findMethod("TileBase", "GetTileAnimationDataRef");
        startUp = findMethod("TileBase", "StartUpRef");
        doPositionsChangedCallback = findMethod("Tilemap", "DoPositionsChangedCallback");
        doSyncTileCallback = findMethod("Tilemap", "DoSyncTileCallback");
        getSyncTileCallbackSettings = findMethod("Tilemap", "GetSyncTileCallbackSettings");
        registerSpriteAtlasRegistered = findMethod("TilemapRenderer", "RegisterSpriteAtlasRegistered");
        unregisterSpriteAtlasRegistered = findMethod("TilemapRenderer", "UnregisterSpriteAtlasRegistered");
    }

    static constexpr const char* kAssembly = "QuarnEngine.TilemapModule.dll";
    static constexpr const char* kNamespace = "QuarnEngine.Tilemaps";

    // FindOverride searches up to this class, so that its own methods don't count as overrides.
    ScriptingClassPtr tileBase;
    ScriptingClassPtr syncTile;
    ScriptingMethodPtr createInstance;
    ScriptingMethodPtr findAllRefreshPositions;
    ScriptingMethodPtr getAllTileData;
    ScriptingMethodPtr getTileAnimationData;
    ScriptingMethodPtr startUp;
    ScriptingMethodPtr doPositionsChangedCallback;
    ScriptingMethodPtr doSyncTileCallback;
    ScriptingMethodPtr getSyncTileCallbackSettings;
    ScriptingMethodPtr registerSpriteAtlasRegistered;
    ScriptingMethodPtr unregisterSpriteAtlasRegistered;
};

const TilemapScriptingClasses& GetClasses()
{
    return ScriptingClassTable<TilemapScriptingClasses>::Get();
}

// --- Calls ---

ScriptingGCHandle s_ITilemap;

// Clearing the handle matters as much as releasing it: the next BoundITilemap then creates a new
// object and doesn't resolve one of the stopped runtime.
void ReleaseITilemap()
{
    s_ITilemap.ReleaseAndClear();
}

/// The map as tiles see it. All maps share one script object, which stands for this map while a BoundITilemap lives.
class BoundITilemap
{
public:
    // Bindings nest. If a tile of map A changes map B, B is bound during the inner call, and the
    // destructor puts A back before A's script goes on.
    explicit BoundITilemap(Tilemap& tilemap)
    {
        if (!s_ITilemap.HasHandle() && GetClasses().createInstance)
            if (const ScriptingObjectPtr created = ScriptingInvocation(GetClasses().createInstance).Invoke())
                s_ITilemap.AcquireStrong(created);
        m_Instance = s_ITilemap.Resolve();
        // This has to be read before Bind overwrites it.
        if (m_Instance)
            m_Outer = GetTilemap();
        Bind(GetOrCreateScriptingWrapper(&tilemap));
    }
    BoundITilemap(const BoundITilemap&) = delete;
    ~BoundITilemap() { Bind(m_Outer); }

    ScriptingObjectPtr Get() const { return m_Instance; }

private:
    // The map reference is taken from the start of the object's data, so it has to stay the first
    // field of the script class. Needs a non-null m_Instance.
    ScriptingObjectPtr& GetTilemap() const { return GetScriptingObjectData<ScriptingObjectPtr>(m_Instance); }
    void Bind(ScriptingObjectPtr tilemap)
    {
        if (m_Instance)
            StoreScriptingReference(&GetTilemap(), tilemap);
    }

    ScriptingObjectPtr m_Instance = nullptr;
    // What the object referred to before this binding, which the destructor restores.
    ScriptingObjectPtr m_Outer = nullptr;
};

/// Returns false if there is no method, or if it has thrown an exception, which is logged with the context's ID: the
/// script may have destroyed the context.
bool Invoke(ScriptingInvocation& invocation, int32_t context, const char* failure)
{
    if (!invocation.method)
        return false;
    ScriptingExceptionPtr exception = nullptr;
    // The exception is logged below with the context and the failure text, so the invocation
    // mustn't log it too.
    invocation.logExceptions = false;
    invocation.Invoke(&exception);
    if (exception)
        LogScriptingException(exception, context, core::Format("%s: ", failure));
    return !exception;
}

/// A tile asset with its script.
struct TileScript
{
    // An asset that is no MonoBehaviour leaves both members null, and FindOverride then returns
    // null as well.
    explicit TileScript(PPtr<Object> reference)
        : asset(dynamic_object_cast<MonoBehaviour>(static_cast<Object*>(reference)))
        , object(asset ? GetCachedScriptingObject(asset) : nullptr)
    {
    }

    /// Returns null if the tile's class doesn't override the method.
    ScriptingMethodPtr FindOverride(const char* name) const
    {
        return object ? FindScriptingMethodUpTo(name, asset->GetScriptClass(), GetClasses().tileBase) : nullptr;
    }

    // Has to be declared before object, whose initializer reads it.
    MonoBehaviour* asset;
    ScriptingObjectPtr object;
};
} // namespace

void TilemapScripting::Initialize()
{
    GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ReleaseITilemap);
}

void TilemapScripting::Cleanup()
{
    // This only ends the notification. The handle itself is released by ReleaseITilemap.
    GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ReleaseITilemap);
}

// --- Tiles ---

bool TilemapScripting::RefreshTile(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset)
{
    const TileScript tile(asset);
    // A change from or to an empty cell has no script on that side, so there is nothing to ask.
    if (!tile.object)
        return false;
    const BoundITilemap bound(tilemap);
    // Scripts get the address of the struct, so they are given a copy and not the caller's
    // constant cell.
    int3_storage position = cell;
    ScriptingInvocation invocation(tile.object, "RefreshTile");
    invocation.AddStruct(&position);
    invocation.AddObject(bound.Get());
    return Invoke(invocation, Object::PointerToID(tile.asset), "Error running RefreshTile for previous Tile");
}

bool TilemapScripting::FindAllRefreshPositions(Tilemap& tilemap, std::span<const TileAssetChange> changes)
{
    // Entry i of the three arrays belongs to change i. The script gets bare pointers and a single
    // count, so the arrays must stay equally long and live until the call returns.
    dynamic_array<int3_storage> cells(kMemTilemap);
    dynamic_array<int32_t> oldAssets(kMemTilemap), newAssets(kMemTilemap);
    for (const TileAssetChange& change : changes)
    {
        cells.push_back(change.cell);
        oldAssets.push_back(change.oldAsset.GetInstanceID());
        newAssets.push_back(change.newAsset.GetInstanceID());
    }
    const BoundITilemap bound(tilemap);
    ScriptingInvocation invocation(GetClasses().findAllRefreshPositions);
    invocation.AddObject(bound.Get());
    invocation.AddInt(int32_t(changes.size()));
    // Old assets, new assets and cells all go as untyped pointers, so nothing here would notice if
    // two of them were swapped.
    invocation.AddIntPtr(oldAssets.data());
    invocation.AddIntPtr(newAssets.data());
    invocation.AddIntPtr(cells.data());
    // After false, FindCellsToRefresh asks tile by tile. Cells that a script added before it threw
    // may then come again, but they gather in a set.
    return Invoke(invocation, tilemap.GetInstanceID(), "Error running GetAllRefreshPositions for new Tilemap");
}

bool TilemapScripting::GetTileData(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, TileDataNative& data)
{
    const TileScript tile(asset);
    const BoundITilemap bound(tilemap);
    int3_storage position = cell;
    // The script fills this local, so one that throws halfway leaves the caller's data as it was.
    TileDataNative filled;
    // Without an override the method is null and Invoke returns false, upon which RefreshCell
    // releases the tile's data.
    ScriptingInvocation invocation(tile.object, tile.FindOverride("GetTileData"));
    invocation.AddStruct(&position);
    invocation.AddObject(bound.Get());
    invocation.AddStruct(&filled);
    if (!Invoke(invocation, Object::PointerToID(tile.asset), "Error running GetTileData for new Tile"))
        return false;
    data = filled;
    return true;
}

bool TilemapScripting::GetAllTileData(Tilemap& tilemap, const dynamic_array<int3_storage>& cells,
                                      const dynamic_array<PPtr<Object>>& assets, dynamic_array<TileDataNative>& data)
{
    static_assert(sizeof(PPtr<Object>) == sizeof(int32_t), "scripts read instance IDs");
    // The script writes one element for each cell through a bare pointer and can't grow the array,
    // so it needs its full size before the call.
    data.resize(cells.size());
    const BoundITilemap bound(tilemap);
    ScriptingInvocation invocation(GetClasses().getAllTileData);
    invocation.AddObject(bound.Get());
    invocation.AddInt(int32_t(cells.size()));
    invocation.AddIntPtr(const_cast<PPtr<Object>*>(assets.data()));
    invocation.AddIntPtr(const_cast<int3_storage*>(cells.data()));
    invocation.AddIntPtr(data.data());
    // Unlike GetTileData, this fills the caller's array directly, so after false it may be half
    // written. RefreshNow then ignores it.
    return Invoke(invocation, tilemap.GetInstanceID(), "Error running GetTileData for new Tile");
}

bool TilemapScripting::GetTileAnimationData(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset,
                                            TileAnimationData& animation)
{
    // Scripts write this by address, so the order and types of its fields have to match the
    // script's struct. A field that the script leaves alone keeps its default, such as speed 1.
    struct ManagedAnimation
    {
        ScriptingArrayPtr sprites = nullptr;
        float speed = 1;
        float timeOffset = 0;
        uint32_t flags = 0;
    };
    const TileScript tile(asset);
    // Turns away tiles without an override, or without a script, before anything is bound or
    // called.
    if (!tile.FindOverride("GetTileAnimationData"))
        return false;
    const BoundITilemap bound(tilemap);
    int3_storage position = cell;
    ManagedAnimation managed;
    bool hasAnimation = false;
    ScriptingInvocation invocation(tile.object, GetClasses().getTileAnimationData);
    invocation.AddStruct(&position);
    invocation.AddObject(bound.Get());
    invocation.AddStruct(&managed);
    invocation.AddStruct(&hasAnimation);
    if (!Invoke(invocation, Object::PointerToID(tile.asset), "Error running GetTileAnimationDataRef for new Tile") ||
        !hasAnimation)
        return false;
    // Assigning the whole struct also drops any sprites the caller's value held.
    animation = {.speed = managed.speed, .timeOffset = managed.timeOffset, .flags = managed.flags};
    // Sprites are kept by instance ID in the array's order, so the script array isn't needed after
    // this.
    for (uint32_t i = 0; i < GetScriptingArrayLength(managed.sprites); ++i)
        animation.sprites.emplace_back(GetInstanceIDFromScriptingWrapper(GetScriptingArrayElement(managed.sprites, i)));
    return true;
}

void TilemapScripting::StartUp(Tilemap& tilemap, const int3_storage& cell, PPtr<Object> asset, GameObject* instance)
{
    const TileScript tile(asset);
    if (!tile.FindOverride("StartUp"))
        return;
    const BoundITilemap bound(tilemap);
    int3_storage position = cell;
    bool hasStarted = false;
    ScriptingInvocation invocation(tile.object, GetClasses().startUp);
    invocation.AddStruct(&position);
    invocation.AddObject(bound.Get());
    // The instance is null if the tile has no game object, or if the object was destroyed while it
    // was set up. The tile is told all the same.
    invocation.AddObject(GetOrCreateScriptingWrapper(instance));
    // The Ref method needs a place for its result, though nothing here depends on it.
    invocation.AddStruct(&hasStarted);
    Invoke(invocation, Object::PointerToID(tile.asset), "Error running StartUp for Tile.");
}

// --- Renderers ---

static void CallRenderer(TilemapRenderer& renderer, ScriptingMethodPtr TilemapScriptingClasses::*method)
{
    // The runtime is tested first, so the class table isn't read when no scripts run.
    if (!IsScriptingRuntimeRunning() || !(GetClasses().*method))
        return;
    // This doesn't go through Invoke above, so an exception is left to the invocation's own
    // handling.
    if (const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(&renderer))
        ScriptingInvocation(wrapper, GetClasses().*method).Invoke();
}

void TilemapScripting::RegisterSpriteAtlasRegistered(TilemapRenderer& renderer)
{
    CallRenderer(renderer, &TilemapScriptingClasses::registerSpriteAtlasRegistered);
}

void TilemapScripting::UnregisterSpriteAtlasRegistered(TilemapRenderer& renderer)
{
    CallRenderer(renderer, &TilemapScriptingClasses::unregisterSpriteAtlasRegistered);
}

// --- Who follows the map's changes ---

namespace
{
// A script fills this by address, so the order of the flags is fixed. They start as false, which
// means that nobody listens.
struct SyncTileCallbackSettings
{
    bool hasSyncTileCallback = false;
    bool hasPositionsChangedCallback = false;
    bool isBufferSyncTile = false;
};

/// A cell as scripts get it.
struct SyncTile
{
    int3_storage position;
    // The position takes 12 bytes, so the reference starts at byte 16 and the data follows it.
    alignas(8) ScriptingObjectPtr tile;
    TileDataNative data;
};
// Elements are written straight into a script array. With another size than the script's struct,
// each element after the first would land in the wrong place.
static_assert(sizeof(SyncTile) == 120);

ScriptingArrayPtr CreateSyncTileArray(const Tilemap& tilemap, const CellSet& cells)
{
    const ScriptingArrayPtr array = scripting_array_new(GetClasses().syncTile, cells.size());
    auto* element = GetScriptingArrayElements<SyncTile>(array);
    for (const auto& [cell, nothing] : cells)
    {
        // This is null for a cell that has been emptied. It still gets its element, so that
        // listeners hear of removals too.
        const Tile* tile = tilemap.GetTiles().Find(cell);
        element->position = cell;
        element->data = tilemap.GetTileData(cell);
        StoreScriptingReference(&element->tile, GetOrCreateScriptingWrapper(tilemap.GetTiles().GetAsset(tile)));
        ++element;
    }
    return array;
}
} // namespace

bool TilemapScripting::SendSyncTiles(Tilemap& tilemap, const CellSet& cells, bool deliversNow)
{
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(&tilemap);
    SyncTileCallbackSettings settings;
    ScriptingInvocation getSettings(wrapper, GetClasses().getSyncTileCallbackSettings);
    getSettings.AddStruct(&settings);
    // True means that nothing is left to deliver. Without a wrapper, an answer or a listener the
    // cells are dropped, since ReportChangedCells buffers them only on false.
    if (!wrapper ||
        !Invoke(getSettings, tilemap.GetInstanceID(), "Error getting SyncTileCallback status for Tilemap.") ||
        !(settings.hasSyncTileCallback || settings.hasPositionsChangedCallback))
        return true;
    // ReportChangedCells passes false for deliversNow and then keeps the cells in the buffer.
    // SendAndClearSyncTileBuffer passes true later, which gets them past this line.
    if (settings.isBufferSyncTile && !deliversNow)
        return false;
    if (settings.hasSyncTileCallback)
    {
        ScriptingInvocation invocation(wrapper, GetClasses().doSyncTileCallback);
        invocation.AddArray(CreateSyncTileArray(tilemap, cells));
        Invoke(invocation, tilemap.GetInstanceID(), "Error doing SyncTileCallback for Tilemap.");
    }
    // Only this callback is left out for an empty set: sending an empty buffer still runs the one
    // above, with an array of no elements. Both callers have taken the set out of the map, so
    // scripts that change cells in the first callback don't alter what is listed here.
    if (settings.hasPositionsChangedCallback && !cells.empty())
    {
        dynamic_array<int3_storage> positions(kMemTilemap);
        for (const auto& [cell, nothing] : cells)
            positions.push_back(cell);
        ScriptingInvocation invocation(wrapper, GetClasses().doPositionsChangedCallback);
        invocation.AddInt(int32_t(positions.size()));
        invocation.AddIntPtr(positions.data());
        Invoke(invocation, tilemap.GetInstanceID(), "Error doing PositionsChangedCallback for Tilemap.");
    }
    return true;
}
