/*
 * Ties a map to its stored form, its game object and its grid, and keeps its settings and bounds.
 * Setters store the value first, then mark the object as changed, and most then send a mask of
 * what changed to the components beside the map, which can thus read the new value at once. A new
 * parent and a message from the grid both lead to GridChanged, which looks for the grid again.
 * Changes of the bounds go through SetBounds, which stays silent if nothing differs. The bounds
 * don't remove tiles by themselves: ResizeBounds does that.
 */
#include "Modules/Tilemap/Tilemap.h"

#include "Modules/Tilemap/TilemapBatch.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

REGISTER_NATIVE_CLASS(Tilemap, "Tilemap", {.initialize = &Tilemap::InitializeClass, .cleanup = &Tilemap::CleanupClass})

static TransformHierarchySystemHandle s_ParentSystem = -1;

void Tilemap::InitializeClass()
{
    GetMessageHandler().Register<Tilemap, &Tilemap::GridChanged>(kOnGridDimensionsChanged);
    // Moving the map in the hierarchy may put it below another grid, so a change of parent is
    // handled like a change of the grid.
    s_ParentSystem = TransformHierarchyChangeDispatch::Get().RegisterSystemForType(
        "Tilemap::kSystemParentHierarchy", GetClassType(), kHierarchyChangeParent,
        [](const TransformAccess* transforms, uint32_t count)
        {
            for (uint32_t i = 0; i < count; ++i)
            {
                const Transform& transform = *transforms[i].hierarchy->transformPointers[transforms[i].index];
                if (auto* tilemap = transform.GetGameObject().GetComponent<Tilemap>())
                    tilemap->GridChanged();
            }
        });
    TilemapScripting::Initialize();
}

void Tilemap::CleanupClass()
{
    TilemapScripting::Cleanup();
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_ParentSystem);
}

// The names are the stored format. Of the fields listed here, only the colour may be animated. The
// table of frame sprites isn't stored, which is why Tile::Transfer drops the frame flags when it
// reads.
template <class TransferFunction>
void Tilemap::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenNotAnimatable = kMetaHidden | kMetaNotAnimatable;
    Super::Transfer(transfer);
    transfer.Transfer(m_Tiles.tiles, "m_Tiles", kHiddenNotAnimatable);
    transfer.Transfer(m_AnimatedTiles, "m_AnimatedTiles", kHiddenNotAnimatable);
    transfer.Transfer(m_Tiles.assets.entries, "m_TileAssetArray", kHiddenNotAnimatable);
    transfer.Transfer(m_Tiles.sprites.entries, "m_TileSpriteArray", kHiddenNotAnimatable);
    transfer.Transfer(m_Tiles.matrices.entries, "m_TileMatrixArray", kHiddenNotAnimatable);
    transfer.Transfer(m_Tiles.colors.entries, "m_TileColorArray", kHiddenNotAnimatable);
    transfer.Transfer(m_Tiles.objectsToInstantiate.entries, "m_TileObjectToInstantiateArray", kHiddenNotAnimatable);
    transfer.Transfer(m_Settings.animationFrameRate, "m_AnimationFrameRate", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.color, "m_Color");
    transfer.Transfer(m_Origin, "m_Origin", kMetaNotAnimatable);
    transfer.Transfer(m_Size, "m_Size", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.tileAnchor, "m_TileAnchor", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.orientation, "m_TileOrientation", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_Settings.customOrientation, "m_TileOrientationMatrix", kMetaNotAnimatable);
    if (transfer.HasFlag(kTransferWithoutHierarchy)) // clones have copies of them
        transfer.Transfer(m_InstantiatedObjects, "m_InstantiatedObjects", kHiddenNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(Tilemap)

// --- Life ---

void Tilemap::Reset()
{
    Super::Reset();
    m_Settings = {};
    ClearAllTiles();
}

void Tilemap::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode & (kAwakeFromFile | kAwakeInstantiated | kAwakeActivated))
        FindGrid();
    if (mode & (kAwakeFromFile | kAwakeInstantiated))
    {
        const ComponentInUse inUse(*this);
        // All animations get the same start, so that those with equal speed and offset run in
        // step. A frame of -1 means that none has been shown yet.
        m_AnimationStart = GetTimeManager().GetCurTime();
        for (auto& [cell, animation] : m_AnimatedTiles)
        {
            animation.lastUpdateTime = m_AnimationStart;
            animation.time = animation.timeOffset;
            animation.frame = -1;
        }
        // Cells are gathered first and erased afterwards, as erasing from the map while walking it
        // would upset the loop.
        dynamic_array<int3_storage> cells(kMemTempAlloc);
        // A clone has copies of its children. What has left the original's stays with that.
        for (const auto& [cell, object] : m_InstantiatedObjects)
            if (GameObject* copy = object; !copy || copy->GetTransform()->GetParent() != GetGameObject().GetTransform())
                cells.push_back(cell);
        for (const int3_storage& cell : cells)
            m_InstantiatedObjects.Erase(cell);
        cells.clear();
        // These cells are a copy for the same reason: the scripts called below may add or remove
        // tiles.
        for (const auto& [cell, tile] : m_Tiles.tiles)
            cells.push_back(cell);
        for (const int3_storage& cell : cells) // tiles start up, and may change the map
        {
            // A script that ran for an earlier cell may have removed this tile. Find then returns
            // null, for which GetAsset gives a null asset.
            if (GameObject* copy = GetInstantiatedObject(cell))
                TilemapScripting::StartUp(*this, cell, m_Tiles.GetAsset(m_Tiles.Find(cell)), copy);
            else
                InstantiateObject(cell);
        }
    }
    if (mode == kAwakeDefault || mode & kAwakeAnimated)
        SendChange(kTilemapLooksChanged);
}

void Tilemap::AddToManager()
{
    constexpr int32_t kBeforeScripts = -1;
    GetBehaviourManager().AddBehaviour(m_UpdateNode, kBeforeScripts);
}

void Tilemap::RemoveFromManager()
{
    GetBehaviourManager().RemoveBehaviour(m_UpdateNode);
    // Regions asked for in this frame are dropped, as the map has just left the list of behaviours
    // that get updates.
    m_AnimatedRegions.clear_dealloc();
}

/// Finds the nearest grid that is switched on, or would be if nothing above it were off.
static const Grid* FindGridAbove(const GameObject& gameObject, bool mayBeOff)
{
    // Starts at the map's own game object, so a grid beside the map wins over one above it. A grid
    // that is disabled is passed over in both modes, and the search goes on upwards.
    for (const Transform* transform = gameObject.GetTransform(); transform; transform = transform->GetParent())
    {
        const Grid* grid = transform->GetGameObject().GetComponent<Grid>();
        if (grid && (mayBeOff ? grid->GetEnabled() : grid->IsAddedToManager()))
            return grid;
    }
    return nullptr;
}

// Keeps a plain pointer, which has to be renewed whenever the grid or the parents change. Without
// a game object there is no grid.
void Tilemap::FindGrid()
{
    m_Grid = GetGameObjectPtr() ? FindGridAbove(GetGameObject(), false) : nullptr;
}

/// While a map is off, its grid may be off, too, and tells nobody when it goes.
const Grid* Tilemap::GetGrid() const
{
    return GetGameObjectPtr() && !GetGameObject().IsActive() ? FindGridAbove(GetGameObject(), true) : m_Grid;
}

void Tilemap::GridChanged()
{
    // Has to come before the message, or listeners that ask for the grid would get the old one.
    FindGrid();
    SendChange(kTilemapGeometryChanged);
}

// --- Messages ---

void Tilemap::SendTileMessage(const MessageIdentifier& message, const int3_storage& cell, uint32_t changes)
{
    // Lives on the stack, and receivers get its address. They must copy what they need before they
    // return.
    TileChangeRecord record = {cell, changes};
    if (GetGameObjectPtr())
        GetGameObject().SendMessage(message, MessageArgument(GetValueType(kVoidType), &record));
}

void Tilemap::SendChange(uint32_t changes)
{
    if (GetGameObjectPtr())
        GetGameObject().SendMessage(kOnTilemapChanged, MessageArgument(int32_t(changes)));
}

// --- Settings ---

void Tilemap::SetAnimationFrameRate(float rate)
{
    m_Settings.animationFrameRate = rate;
    ReportObjectChanged(this);
}

void Tilemap::SetColor(const ColorRGBAf& color)
{
    if (m_Settings.color == color)
        return;
    m_Settings.color = color;
    ReportObjectChanged(this);
    SendChange(kTilemapLooksChanged);
}

void Tilemap::SetTileAnchor(const Vector3f& anchor)
{
    // The new anchor is compared with the stored one, so tiny steps are ignored one by one, but
    // take effect once they add up to more than this.
    constexpr float kSmallestDistance = 1e-6F;
    if (CompareApproximately(m_Settings.tileAnchor, anchor, kSmallestDistance))
        return;
    m_Settings.tileAnchor = anchor;
    ReportObjectChanged(this);
    SendChange(kTilemapLooksChanged | kTilemapGeometryChanged);
}

void Tilemap::SetOrientation(int32_t orientation)
{
    if (m_Settings.orientation == orientation)
        return;
    m_Settings.orientation = orientation;
    ReportObjectChanged(this);
    SendChange(kTilemapLooksChanged | kTilemapGeometryChanged);
}

void Tilemap::SetCustomOrientation(const Matrix4x4f& matrix)
{
    constexpr float kSmallestChange = 0.00001F;
    if (CompareApproximately(m_Settings.customOrientation, matrix, kSmallestChange))
        return;
    m_Settings.customOrientation = matrix;
    ReportObjectChanged(this);
    // With one of the six fixed orientations this matrix isn't used, so it is stored and nobody
    // has to rebuild.
    if (m_Settings.orientation == kCustomOrientation)
        SendChange(kTilemapLooksChanged | kTilemapGeometryChanged);
}

const Matrix4x4f& Tilemap::GetOrientationMatrix() const
{
    // Where the tile's x, y and z axes point.
    static constexpr float kAxes[kCustomOrientation][3][3] = {
        {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}, {{0, 1, 0}, {1, 0, 0}, {0, 0, -1}},
        {{0, 1, 0}, {0, 0, 1}, {1, 0, 0}}, {{0, 0, 1}, {1, 0, 0}, {0, 1, 0}},  {{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}};
    // Built once, at the first call. The matrices are static because callers get references to
    // them.
    static const auto s_Matrices = []
    {
        std::array<Matrix4x4f, kCustomOrientation> matrices;
        for (int i = 0; i < kCustomOrientation; ++i)
        {
            // The loops fill only the upper 3x3 part, so the identity supplies the last row and
            // column: no translation.
            matrices[i] = Matrix4x4f::identity;
            // Each axis becomes a column, as a matrix sends the y axis to its second column. In
            // entry 1 that column is (0, 0, 1), so the tile's y axis points along z.
            for (int column = 0; column < 3; ++column)
                for (int row = 0; row < 3; ++row)
                    matrices[i].Get(row, column) = kAxes[i][column][row];
        }
        return matrices;
    }();
    // As an unsigned number, -1 becomes 4294967295. One comparison thus sends negative numbers,
    // kCustomOrientation and greater ones to the custom matrix.
    const auto orientation = uint32_t(m_Settings.orientation);
    return orientation < s_Matrices.size() ? s_Matrices[orientation] : m_Settings.customOrientation;
}

// --- Bounds ---

void Tilemap::SetBounds(const int3_storage& origin, const int3_storage& size)
{
    if (m_Origin == origin && m_Size == size)
        return;
    m_Origin = origin;
    m_Size = size;
    ReportObjectChanged(this);
    SendChange(kTilemapBoundsChanged);
}

// Stretches one axis of a box until it holds the cell. Origin 2 and size 3 cover 2 to 4: cell 7
// makes the size 6, and cell -1 makes the origin -1 and the size 6.
static void Grow(int32_t& origin, int32_t& size, int32_t cell)
{
    // The old end has to be taken before the origin moves. It needs 64 bits, as the sum may pass
    // the range of int32_t, and the size is cut off at INT32_MAX.
    const int64_t end = std::max(int64_t(origin) + size, int64_t(cell) + 1);
    origin = std::min(origin, cell);
    size = int32_t(std::min<int64_t>(end - origin, INT32_MAX));
}

void Tilemap::GrowBounds(const int3_storage& cell)
{
    // Works on copies, so that three axes make one message, and a cell that is already inside
    // makes none.
    int3_storage origin = m_Origin, size = m_Size;
    Grow(origin.x, size.x, cell.x);
    Grow(origin.y, size.y, cell.y);
    Grow(origin.z, size.z, cell.z);
    SetBounds(origin, size);
}

void Tilemap::CompressBounds()
{
    m_Tiles.Compress();
    // A map without tiles ends up with this size, the same that a new map has.
    int3_storage origin, size = {0, 0, 1};
    bool isFirst = true;
    for (const auto& [cell, tile] : m_Tiles.tiles)
    {
        // The first tile starts the box. Growing from a default origin would take that in as well:
        // a lone tile at x = 5 would give a width of 6 from 0, not 1.
        if (std::exchange(isFirst, false))
        {
            origin = cell;
            size = {1, 1, 1};
        }
        Grow(origin.x, size.x, cell.x);
        Grow(origin.y, size.y, cell.y);
        Grow(origin.z, size.z, cell.z);
    }
    SetBounds(origin, size);
    // SetBounds reports nothing if the bounds stay the same, but the stored tables and indices may
    // have changed in Compress.
    ReportObjectChanged(this);
}

// The end is not part of the box: origin 2 and size 3 hold 2, 3 and 4. A size of zero or less
// holds nothing. The sums use 64 bits, so a box at the edge of the range doesn't wrap round.
bool Tilemap::IsWithinBounds(const int3_storage& cell) const
{
    const auto isWithin = [](int64_t value, int64_t first, int64_t count)
    { return value >= first && value < first + count; };
    return isWithin(cell.x, m_Origin.x, m_Size.x) && isWithin(cell.y, m_Origin.y, m_Size.y) &&
           isWithin(cell.z, m_Origin.z, m_Size.z);
}

void Tilemap::ResizeBounds()
{
    dynamic_array<int3_storage> outside(kMemTempAlloc);
    for (const auto& [cell, tile] : m_Tiles.tiles)
        if (!IsWithinBounds(cell))
            outside.push_back(cell);
    if (outside.empty())
        return;
    // Scripts hear of the removed tiles together, when the batch ends with this function.
    const SyncBatch batch(*this);
    for (const int3_storage& cell : outside)
    {
        EraseTile(cell);
        // Looks like a read, but puts the cell into the set of changes that scripts have yet to
        // hear of.
        m_ChangedCells[cell];
    }
    // Sent while the batch is still open, so this message goes out before scripts get the changed
    // cells.
    SendChange(kTilemapLooksChanged | kTilemapGeometryChanged);
}
