/*
 * Turns the sources of a navigation mesh into the smallest set of tiles to build, and leads the
 * build from stage to stage. PrepareSources collects records, then Plan moves them into the space
 * of the data, chooses bounds, voxels and tiles, and starts a hashing job for each tile.
 * CombineTiles compares the hashes with those of the old tiles and schedules the mesh jobs for
 * what is left, after which the height mesh and the links follow. m_TileCoords and m_Results run
 * in parallel throughout: entry i of both means the same tile. The records own references to
 * shared geometry, so they may be released only when no job reads them.
 */
#include "Modules/AI/Builder/HeightMeshBuilder.h"
#include "Modules/AI/Builder/OffMeshLinkGenerator.h"
#include "Modules/AI/Builder/SourceGeometry.h"
#include "Modules/AI/Builder/TileDataWriter.h"
#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Modules/AI/World/HeightMeshQuery.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/TerrainModuleInterface.h"

#include <algorithm>
#include <cmath>

// Which tiles must be built, and of what.

// --- Sources ---

NavMeshBuildState::NavMeshBuildState(NavMeshData& data) : m_Data(data) {}

NavMeshBuildState::~NavMeshBuildState()
{
    // The jobs read the records and their geometry, so they must end before the references are
    // given back.
    WaitForJobs();
    ReleaseSources();
}

// Each stage starts the next one before it is done.

bool NavMeshBuildState::IsDone() const
{
    // The order matters. A fence found done has already set the one after it; read the other way
    // round, a later fence could be looked at before its stage is scheduled, and a running build
    // would pass for a finished one.
    return IsFenceDone(m_PlanFence) && IsFenceDone(m_BuildFence) && IsFenceDone(m_HeightFence) &&
           IsFenceDone(m_LinkFence);
}

void NavMeshBuildState::WaitForJobs()
{
    // Waits in the order of the stages, for the same reason as IsDone: once one fence is through,
    // the next has been set if it ever will be.
    for (JobFence* fence : {&m_PlanFence, &m_BuildFence, &m_HeightFence, &m_LinkFence})
        SyncFence(*fence);
}

// Gives back the reference that a record holds on its geometry; records of plain shapes hold none.
// The list is emptied as well, so that the destructor releases nothing twice after an early exit
// has called this.
void NavMeshBuildState::ReleaseSources()
{
    for (BuildSourceRecord& record : m_Records)
        if (record.m_Geometry)
            record.m_Geometry->Release();
    m_Records.clear_dealloc();
}

void NavMeshBuildState::PrepareSources(const NavMeshBuildSource* sources, size_t count, const AABB& localBounds)
{
    for (size_t i = 0; i < count; ++i)
    {
        const NavMeshBuildSource& source = sources[i];
        // Terrains and meshes bring triangles, while the other shapes are described by their size
        // alone. The range test relies on the values from box to modifier box being consecutive.
        // Areas are cut to their low five bits, so 33 would become 1.
        if (source.shape == kSourceShapeTerrain)
            AddTerrain(source, localBounds);
        else if (source.shape == kSourceShapeMesh)
            AddMesh(source, i);
        else if (source.shape >= kSourceShapeBox && source.shape <= kSourceShapeModifierBox)
            m_Records.push_back({.m_Transform = source.transform,
                                 .m_GenerateLinks = source.generateLinks != 0,
                                 .m_Area = uint8_t(source.area & 31),
                                 .m_Shape = source.shape,
                                 .m_Size = source.size});
        else
            LogError("RuntimeNavMeshBuilder. Unknown source type: %i\n", source.shape);
    }
}

// Adds one record for each piece of the terrain near the bounds, and one heightmap for the terrain
// as a whole. Each record takes over the reference to its piece, which ReleaseSources gives back.
void NavMeshBuildState::AddTerrain(const NavMeshBuildSource& source, const AABB& localBounds)
{
    const TerrainModuleInterface* terrains = GetTerrainModuleInterface();
    if (!terrains)
        return;
    const Vector3f position = source.transform.GetPosition();
    dynamic_array<SharedMeshData*> pieces(kMemTempAlloc);
    // The terrain is asked in world space, so the bounds, which are in the space of the data, are
    // first placed by the pose of the data.
    terrains->ExtractTerrainMeshes(Object::IDToPointer(source.object), position,
                                   TransformAABBByPose(localBounds, m_Data.m_Position, m_Data.m_Rotation), pieces);
    for (SharedMeshData* piece : pieces)
    {
        MinMaxAABB bounds; // local: the piece's own bounds are in the world
        for (const SubMesh& subMesh : piece->subMeshes)
            bounds.Encapsulate(MinMaxAABB(subMesh.localAABB));
        // The position is taken off here because Plan applies the record's transform, which adds
        // it again: a centre at x = 130 on a terrain at x = 100 is stored as 30.
        const AABB box = bounds.ToAABB();
        m_Records.push_back({.m_Transform = source.transform,
                             .m_GenerateLinks = source.generateLinks != 0,
                             .m_Area = uint8_t(source.area & 31),
                             .m_Shape = kSourceShapeTerrain,
                             .m_LocalBounds = AABB(box.GetCenter() - position, box.GetExtent()),
                             .m_Geometry = piece});
    }
    // A terrain without a piece near the bounds needs no heightmap either.
    if (pieces.empty())
        return;
    Matrix4x4f placement, worldToTerrain;
    placement.SetTR(m_Data.m_Position, m_Data.m_Rotation);
    Matrix4x4f::Invert3DAffine(source.transform, worldToTerrain);
    HeightmapData heightmap;
    // Read from right to left: the placement leads from the data to the world, and the inverse
    // from there to the terrain.
    heightmap.surfaceToTerrain = worldToTerrain * placement;
    heightmap.terrainData.SetInstanceID(source.object);
    heightmap.isRotated = IsRotated(heightmap.surfaceToTerrain.GetRotation());
    m_Heightmaps.push_back(heightmap);
}

// Adds a record for a mesh, or logs why it is skipped; a bad mesh does not stop the other sources.
// The checks that need no geometry come first, so that their exits have nothing to release.
void NavMeshBuildState::AddMesh(const NavMeshBuildSource& source, size_t index)
{
    constexpr float kMaxSourceMeshDimension = 100000;
    const Mesh* mesh = PPtr<Mesh>(source.object);
    if (!mesh)
    {
        LogError("RuntimeNavMeshBuilder. Source Mesh missing at index: %i", int32_t(index));
        return;
    }
    if (!mesh->CanAccess())
    {
        LogError("RuntimeNavMeshBuilder: Source mesh %s is skipped because it does not allow read access",
                 mesh->GetName());
        return;
    }
    // The extent is half the size: an extent of 60000 means 120000 units, which is too large. The
    // mesh is measured in its own space, before the source's transform scales it.
    const Vector3f size = mesh->GetLocalBounds().GetExtent() * 2;
    if (std::max({size.x, size.y, size.z}) > kMaxSourceMeshDimension)
    {
        LogWarningObject(mesh->GetInstanceID(),
                         "RuntimeNavMeshBuilder: Ignoring source mesh %s because it is too large. Each mesh dimension "
                         "must not exceed 100000 units.",
                         mesh->GetName());
        return;
    }
    // A reference is held from here on. The exit for an empty mesh must give it back; otherwise
    // the record takes it over.
    SharedMeshData* geometry = mesh->AcquireSharedMeshData();
    if (geometry->vertices.GetVertexCount() == 0)
    {
        geometry->Release();
        LogErrorObject(mesh->GetInstanceID(),
                       "RuntimeNavMeshBuilder: Source mesh %s has invalid vertex data and will be skipped.",
                       mesh->GetName());
        return;
    }
    m_Records.push_back({.m_Transform = source.transform,
                         .m_GenerateLinks = source.generateLinks != 0,
                         .m_Area = uint8_t(source.area & 31),
                         .m_Shape = kSourceShapeMesh,
                         .m_LocalBounds = mesh->GetLocalBounds(),
                         .m_Geometry = geometry});
}

// --- The plan ---

void NavMeshBuildState::Plan(const NavMeshBuildSettings& settings, const AABB& localBounds)
{
    // The steps below build on each other: ChooseBounds may replace the settings, SetUpVoxels
    // reads them, ChooseTiles needs the cell size, and FitVoxelHeight needs the list of tiles.
    m_Settings = settings;
    Matrix4x4f worldToData;
    worldToData.SetTRInverse(m_Data.m_Position, m_Data.m_Rotation);
    // Moves the records from the world into the space of the data and computes their bounds there.
    // The transforms are changed in place, so a second pass over the same records would move them
    // twice.
    for (BuildSourceRecord& record : m_Records)
    {
        Matrix4x4f& transform = record.m_Transform;
        transform = worldToData * transform;
        if (record.HasMesh())
        {
            record.m_Bounds = MinMaxAABB(TransformAABB(record.m_LocalBounds, transform));
            continue;
        }
        // Half the size of the upright box around a turned shape: each axis adds what it reaches
        // along x, y and z, whatever its sign. A size of (2, 4, 6), turned by 90 degrees around y,
        // gives (3, 2, 1).
        Vector3f extent = Vector3f::kZero;
        for (int axis = 0; axis < 3; ++axis)
            for (int i = 0; i < 3; ++i)
                extent[i] += std::abs(transform.GetAxis(axis)[i] * record.m_Size[axis]) / 2;
        record.m_Bounds = MinMaxAABB(AABB(transform.GetPosition(), extent));
    }

    MinMaxAABB bounds;
    if (ChooseBounds(localBounds, bounds))
    {
        SetUpVoxels(bounds);
        if (ChooseTiles(bounds))
        {
            FitVoxelHeight();
            const auto isTurnedTerrain = [](const BuildSourceRecord& record)
            {
                return record.m_Shape == kSourceShapeTerrain &&
                       !CompareApproximately(record.m_Transform.GetAxis(1), Vector3f::kYAxis);
            };
            // Must be settled before the hashing jobs start, since the flag is among the settings
            // that go into the hash of each tile.
            if (m_KeepsOthers || std::any_of(m_Records.begin(), m_Records.end(), isTurnedTerrain))
                m_Settings.buildHeightMesh = 0;
            ScheduleBuildJobs<&NavMeshBuildState::HashTile, &NavMeshBuildState::CombineTiles>(m_PlanFence,
                                                                                              m_TileCoords.size());
            return;
        }
    }
    // No job was started, so nothing reads the sources any more. ChooseBounds may still have
    // listed old tiles for removal.
    ReleaseSources();
}

/// Returns false when there is nothing to build. Sources outside are dropped.
bool NavMeshBuildState::ChooseBounds(const AABB& localBounds, MinMaxAABB& bounds)
{
    const MinMaxAABB requested(localBounds);
    MinMaxAABB filled;
    // The index moves on only past records that stay. A dropped one is replaced by the last
    // record, which must be looked at in the same place.
    for (size_t i = 0; i < m_Records.size();)
    {
        if (IntersectMinMaxAABB(m_Records[i].m_Bounds, requested))
        {
            filled.Encapsulate(m_Records[i++].m_Bounds);
            continue;
        }
        // Erasing a record does not release its geometry here, so the reference is given back
        // first.
        if (m_Records[i].m_Geometry)
            m_Records[i].m_Geometry->Release();
        m_Records.erase_swap_back(&m_Records[i]);
    }
    // The part of the requested bounds that sources fill. It is empty if no source is left.
    const MinMaxAABB common(Max(requested.m_Min, filled.m_Min), Min(requested.m_Max, filled.m_Max));

    m_KeepsOthers = m_Settings.preserveTilesOutsideBounds != 0;
    if (!m_KeepsOthers)
    {
        bounds = common;
        // With no ground and no tiles to keep, the result is an empty mesh: all old tiles go, and
        // there is nothing to build.
        if (common.IsEmpty())
            for (size_t i = 0; i < m_Data.m_NavMeshTiles.size(); ++i)
                m_RemovedTiles.push_back(i);
        return !common.IsEmpty();
    }

    // The requested width and depth are kept whole, even where no source lies. FindRemovedTiles
    // looks for outdated tiles within the range chosen from them, so narrower bounds would leave
    // old tiles standing where their sources have gone. Only the height is fitted to the sources.
    bounds = requested.IsEmpty() ? MinMaxAABB(Vector3f::kZero, Vector3f::kZero) : requested;
    if (!common.IsEmpty())
    {
        bounds.m_Min.y = common.m_Min.y;
        bounds.m_Max.y = common.m_Max.y;
    }
    if (!m_Data.m_NavMeshTiles.empty()) // new tiles are to match the old ones
    {
        // The stored settings replace the given ones except for the five copied back, so that cell
        // size, tile size and agent agree with the tiles that stay.
        const NavMeshBuildSettings given = m_Settings;
        m_Settings = m_Data.m_NavMeshBuildSettings;
        m_Settings.minRegionArea = given.minRegionArea;
        m_Settings.buildHeightMesh = given.buildHeightMesh;
        m_Settings.maxJobWorkers = given.maxJobWorkers;
        m_Settings.preserveTilesOutsideBounds = given.preserveTilesOutsideBounds;
        m_Settings.debug = given.debug;
    }
    // Lowers the floor to a multiple of half a cell, which is the voxel height SetUpVoxels starts
    // from, so that separate builds share one vertical grid. With cells of 0.2, a floor at 1.27
    // becomes 1.2.
    const float halfVoxel = m_Settings.cellSize / 2;
    bounds.m_Min.y = std::floor(bounds.m_Min.y / halfVoxel) * halfVoxel;
    return true;
}

// Derives the voxel grid from the settings. The voxel height is provisional: FitVoxelHeight may
// raise it, and turns the agent's height and climb into voxels only then.
void NavMeshBuildState::SetUpVoxels(const MinMaxAABB& bounds)
{
    constexpr float kMinCellSize = 0.01F, kMaxWalkableVoxels = 255, kMaxVoxels = 65534;
    const float height = m_Settings.agentHeight, climb = m_Settings.agentClimb;
    VoxelConfig& voxels = m_Voxels;
    voxels.cellSize = std::max(m_Settings.cellSize, kMinCellSize);
    voxels.cellHeight = voxels.cellSize / 2;
    voxels.bounds = bounds;
    // Leaves room for an agent to stand on the highest ground.
    voxels.bounds.m_Max.y += height + 0.1F;
    // Height and climb together must fit into 255 voxels. A sum of 2.5 with voxels 0.005 high
    // would take 500, so they are made about 0.0098 high.
    if (std::ceil((height + climb) / voxels.cellHeight) > kMaxWalkableVoxels)
        voxels.cellHeight = (height + climb) / kMaxWalkableVoxels;
    const float depth = voxels.bounds.m_Max.y - voxels.bounds.m_Min.y;
    // The same for the whole depth: 10000 units at 0.1 would take 100000 voxels, so the height
    // grows to about 0.153.
    if (std::ceil(depth / voxels.cellHeight) > kMaxVoxels)
        voxels.cellHeight = depth / (kMaxVoxels + 1);

    constexpr float kRounding = 0.001F; // so that agents climb ramps that are exactly as steep as allowed
    voxels.walkableSlope = std::clamp(m_Settings.agentSlope + kRounding, 0.1F, 90.0F);
    // The little that is taken off keeps a rounding error from adding a whole voxel. A radius of
    // 0.5 with cells of 0.25 gives 1.9975 and thus 2, and a quotient of 2.001 would still end up
    // as 2.
    voxels.walkableRadius =
        std::max(0, int32_t(std::ceil(m_Settings.agentRadius / voxels.cellSize - 0.01F * voxels.cellSize)));
    // From an area to a count of cells, rounded down: 2 units with cells of 0.3 make 22.
    voxels.minRegionArea = int32_t(m_Settings.minRegionArea / (voxels.cellSize * voxels.cellSize));
    voxels.tileSize = m_Settings.tileSize;
    voxels.borderSize = voxels.walkableRadius + 3;
}

/// A tile has a floor of its own, and at most so many voxels above it: see BuildTile.
constexpr int32_t kMaxTileVoxels = 8190;

// Raises the voxel height until the tallest tile fits its limit, then measures the agent in
// voxels. It needs the tiles from ChooseTiles, and must end before the jobs start, which read the
// result.
void NavMeshBuildState::FitVoxelHeight()
{
    VoxelConfig& voxels = m_Voxels;
    // If the whole depth fits, the tiles need not be measured one by one.
    if (voxels.bounds.m_Max.y - voxels.bounds.m_Min.y > voxels.cellHeight * kMaxTileVoxels)
    {
        int32_t most = 0;
        for (const BuildTileCoord tile : m_TileCoords)
        {
            int32_t lowest, highest;
            GetTileHeights(GetVoxelRange(tile), lowest, highest);
            most = std::max(most, highest - lowest);
        }
        // The two extra voxels leave room for rounding at both ends. If a tile needs 16378, the
        // factor is 16380 / 8190 = 2, and the tile then takes about 8189.
        if (most > kMaxTileVoxels)
            voxels.cellHeight *= float(most + 2) / kMaxTileVoxels;
    }
    // Height is rounded down and climb up, so the climb could reach the height. It is held at
    // least one voxel below: 3 and 3 become 3 and 2, and a height of 0 gives a climb of 0.
    voxels.walkableHeight = int32_t(std::floor(m_Settings.agentHeight / voxels.cellHeight));
    voxels.walkableClimb = int32_t(std::ceil(m_Settings.agentClimb / voxels.cellHeight));
    if (voxels.walkableClimb >= voxels.walkableHeight)
        voxels.walkableClimb = std::max(voxels.walkableHeight, 1) - 1;
}

// Lists the tiles of the bounds row by row and makes an empty result for each. Returns false if an
// axis has no tile or too many, and then leaves the list empty.
bool NavMeshBuildState::ChooseTiles(const MinMaxAABB& bounds)
{
    constexpr float kMaxTilesPerAxis = 2500, kLastTile = 1e8F;
    const float width = float(m_Voxels.tileSize) * m_Voxels.cellSize;
    // With tiles 10 wide and bounds from 5 to 38, the range is 0 to 3, or just 1 to 2 if others
    // are kept, since tiles 0 and 3 lie partly outside.
    const auto getRange = [&](float min, float max, int32_t& first, int32_t& last)
    {
        // If tiles outside the bounds are kept, so are those that lie there in part.
        const float low = m_KeepsOthers ? std::ceil(min / width) : std::floor(min / width);
        const float high = m_KeepsOthers ? std::floor(max / width) - 1 : std::floor(max / width);
        // Put as the negation of what must hold, so that NaN fails as well. The limit on the
        // coordinates also makes the conversion to integers below well defined.
        if (!(low >= -kLastTile && high <= kLastTile && low <= high && high - low < kMaxTilesPerAxis))
            return false;
        first = int32_t(low);
        last = int32_t(high);
        return true;
    };
    if (!getRange(bounds.m_Min.x, bounds.m_Max.x, m_FirstTile.x, m_LastTile.x) ||
        !getRange(bounds.m_Min.z, bounds.m_Max.z, m_FirstTile.z, m_LastTile.z))
        return false;
    for (int32_t z = m_FirstTile.z; z <= m_LastTile.z; ++z)
        for (int32_t x = m_FirstTile.x; x <= m_LastTile.x; ++x)
            m_TileCoords.push_back({x, z});
    m_Results.resize(m_TileCoords.size());
    // The share of one tile in the progress: 0.25 for four tiles.
    m_ProgressStep = 1 / float(m_TileCoords.size());
    return true;
}

// Gives the voxels of a tile that lie within the bounds, and the space they take with the border
// around. With 64 voxels per tile, tile 2 spans 128 to 192; bounds that begin at voxel 150 let it
// start there. Beyond the bounds both ends fall on the same edge, which leaves no voxels.
VoxelRange NavMeshBuildState::GetVoxelRange(BuildTileCoord tile) const
{
    const float cellSize = m_Voxels.cellSize;
    const int32_t size = m_Voxels.tileSize;
    const MinMaxAABB& bounds = m_Voxels.bounds;
    // Bounds may lie farther than integers reach.
    const auto clampToTile = [&](float cell, int32_t coord)
    { return int32_t(std::clamp(double(cell), double(coord) * size, (double(coord) + 1) * size)); };
    VoxelRange range;
    range.startX = clampToTile(std::floor(bounds.m_Min.x / cellSize), tile.x);
    range.endX = clampToTile(std::ceil(bounds.m_Max.x / cellSize), tile.x);
    range.startZ = clampToTile(std::floor(bounds.m_Min.z / cellSize), tile.z);
    range.endZ = clampToTile(std::ceil(bounds.m_Max.z / cellSize), tile.z);
    const int32_t border = m_Voxels.borderSize;
    // The border is added after clamping, so this space reaches into the neighbouring tiles and
    // past the bounds. Sources there count for the tile too.
    range.bounds =
        MinMaxAABB({float(range.startX - border) * cellSize, bounds.m_Min.y, float(range.startZ - border) * cellSize},
                   {float(range.endX + border) * cellSize, bounds.m_Max.y, float(range.endZ + border) * cellSize});
    return range;
}

// Estimates the lowest and highest voxel that a tile needs, counted from the floor of the bounds.
// Sources count with their whole height even if only a corner reaches in, so the span may be
// larger than needed, but covers them up to the top of the bounds.
void NavMeshBuildState::GetTileHeights(const VoxelRange& range, int32_t& lowest, int32_t& highest) const
{
    MinMaxAABB filled;
    for (const BuildSourceRecord& record : m_Records)
        if (record.m_Shape != kSourceShapeModifierBox && IntersectMinMaxAABB(record.m_Bounds, range.bounds))
            filled.Encapsulate(record.m_Bounds);
    const float floor = range.bounds.m_Min.y;
    const float top = std::min(filled.m_Max.y + m_Settings.agentHeight + 0.1F, range.bounds.m_Max.y);
    // With a floor at 0, voxels 0.25 high, an agent of 2 and sources from 2.1 to 3, the lowest is
    // 8 and the highest 22: the top at 5.1 rounds up to 21, plus one. A tile without sources gets
    // 0 and 1.
    lowest = filled.IsEmpty() ? 0 : int32_t(std::max(0.0F, (filled.m_Min.y - floor) / m_Voxels.cellHeight));
    highest = filled.IsEmpty() ? 1 : int32_t(std::ceil((top - floor) / m_Voxels.cellHeight)) + 1;
}

// --- What has changed ---

static bool IsHashBefore(const Hash128& a, const Hash128& b)
{
    // The order itself has no meaning, but sorting and searching must both use it.
    return a.words[0] != b.words[0] ? a.words[0] < b.words[0] : a.words[1] < b.words[1];
}

// Computes a fingerprint of all that shapes one tile, so that an unchanged tile is recognised in a
// later build. Each job writes only the result of its own index. A tile without voxels or sources
// keeps the empty hash, by which DropKnownTiles leaves it out.
void NavMeshBuildState::HashTile(uint32_t index)
{
    const BuildTileCoord tile = m_TileCoords[index];
    const VoxelRange range = GetVoxelRange(tile);
    if (m_IsCancelled || range.IsEmpty())
        return;

    Hash128 hash;
    NavMeshBuildSettings settings = m_Settings;
    uint8_t bytes[sizeof(settings)] = {}; // hashed with the padding behind the last field
    // These two steer the run and not the shape of a tile, so changing them must not make old
    // tiles look outdated.
    settings.maxJobWorkers = 0;
    settings.preserveTilesOutsideBounds = 0;
    memcpy(bytes, static_cast<const void*>(&settings), offsetof(NavMeshBuildSettings, debug) + 1);
    hash.Append(bytes, sizeof(bytes));
    hash.Append(tile.x);
    hash.Append(tile.z);

    MinMaxAABB filled;
    dynamic_array<Vector3f> positions(kMemTempAlloc);
    // Records are hashed in the order they are stored. Modifier boxes count here, unlike in
    // GetTileHeights, because they too change the tile.
    for (const BuildSourceRecord& record : m_Records)
    {
        if (!IntersectMinMaxAABB(record.m_Bounds, range.bounds))
            continue;
        filled.Encapsulate(record.m_Bounds);
        hash.Append(&record.m_Transform, sizeof(record.m_Transform));
        hash.Append(record.m_Area);
        hash.Append(uint8_t(record.m_Shape));
        if (!record.HasMesh())
        {
            hash.Append(&record.m_Size, sizeof(record.m_Size));
            continue;
        }
        // The vertices and indices themselves are hashed rather than the identity of the mesh, so
        // an edited mesh gives a new hash.
        const SharedMeshData& mesh = *record.m_Geometry;
        positions.resize(mesh.vertices.GetVertexCount());
        mesh.ExtractChannelToArray(kChannelPosition, kVertexFloat, 3, positions.data());
        for (const Vector3f& position : positions)
            hash.Append(&position, sizeof(position));
        hash.Append(mesh.indices.data(), mesh.indices.size());
    }
    if (filled.IsEmpty())
        return;
    const Vector3f min = Max(filled.m_Min, range.bounds.m_Min), max = Min(filled.m_Max, range.bounds.m_Max);
    hash.Append(&min, sizeof(min));
    hash.Append(&max, sizeof(max));
    // Sources that reach a little beyond the bounds are cut off there: the range of voxels tells where.
    const MinMaxAABB &bounds = m_Voxels.bounds, &reach = range.bounds;
    // The clipped bounds above can miss this cut. Take a border of 1 and a source that starts at
    // 9.5: whether the bounds begin at 10 or at 10.25, the clipped minimum stays 9.5, yet the tile
    // loses a column of voxels.
    if ((filled.m_Min.x >= reach.m_Min.x && filled.m_Min.x < bounds.m_Min.x) ||
        (filled.m_Min.z >= reach.m_Min.z && filled.m_Min.z < bounds.m_Min.z) ||
        (filled.m_Max.x <= reach.m_Max.x && filled.m_Max.x > bounds.m_Max.x) ||
        (filled.m_Max.z <= reach.m_Max.z && filled.m_Max.z > bounds.m_Max.z))
        for (const int32_t voxel : {range.startX, range.endX, range.startZ, range.endZ})
            hash.Append(voxel);
    m_Results[index].m_Hash = hash;
}

/// A tile without a hash was built by somebody else, and equals none.
template <class Tile>
static dynamic_array<Hash128> SortHashes(const dynamic_array<Tile>& tiles)
{
    dynamic_array<Hash128> hashes(kMemTempAlloc);
    for (const Tile& tile : tiles)
        if (tile.m_Hash != Hash128())
            hashes.push_back(tile.m_Hash);
    std::sort(hashes.begin(), hashes.end(), &IsHashBefore);
    return hashes;
}

static bool Contains(const dynamic_array<Hash128>& sortedHashes, const Hash128& hash)
{
    return std::binary_search(sortedHashes.begin(), sortedHashes.end(), hash, &IsHashBefore);
}

// Lists the old tiles that the new build does not produce again. It must run before
// DropKnownTiles, which takes unchanged tiles out of m_Results and would make them look removed.
// The indices come out in ascending order, and GenerateHeightMesh relies on that for its search.
void NavMeshBuildState::FindRemovedTiles()
{
    const dynamic_array<NavMeshTileData>& old = m_Data.m_NavMeshTiles;
    const dynamic_array<Hash128> newHashes = SortHashes(m_Results);
    for (size_t i = 0; i < old.size(); ++i)
    {
        NavMeshTileLayout layout;
        const bool isTile = !old[i].m_MeshData.empty() && GetTileDataLayout(old[i].m_MeshData.data(), layout);
        // Tiles outside the chosen range are left alone if others are kept. The header's y holds
        // the coordinate called z here.
        if (m_KeepsOthers && isTile &&
            (layout.m_Header->x < m_FirstTile.x || layout.m_Header->x > m_LastTile.x ||
             layout.m_Header->y < m_FirstTile.z || layout.m_Header->y > m_LastTile.z))
            continue;
        if (!Contains(newHashes, old[i].m_Hash))
            m_RemovedTiles.push_back(i);
    }
}

/// Drops tiles that the data have already, which are not built again. Links need all tiles, since they are looked for
/// everywhere. Returns false when nothing has changed.
bool NavMeshBuildState::DropKnownTiles(bool generatesLinks)
{
    const dynamic_array<Hash128> oldHashes = SortHashes(m_Data.m_NavMeshTiles);
    // A removal is a change even if no tile has to be built.
    bool hasChanged = !m_RemovedTiles.empty();
    size_t count = 0;
    for (size_t i = 0; i < m_Results.size(); ++i)
    {
        const Hash128 hash = m_Results[i].m_Hash;
        const bool isKept = Contains(oldHashes, hash);
        if (hash == Hash128() || (isKept && !generatesLinks))
            continue;
        hasChanged |= !isKept;
        // Closes the gaps in place; count never passes i, so no unread entry is overwritten. For a
        // known, a new, an empty and another known tile, only the new one stays, or all but the
        // empty one if links are generated.
        m_TileCoords[count] = m_TileCoords[i];
        m_Results[count].m_IsKept = isKept;
        m_Results[count++].m_Hash = hash;
    }
    // With links, unchanged tiles are still in the list at this point. They are dropped too if
    // nothing is new or removed.
    if (!hasChanged)
        count = 0;
    m_TileCoords.resize(count);
    m_Results.resize(count);
    return hasChanged;
}

// Runs once all tiles are hashed, decides what is left to do and starts the next stage. The exits
// that start none release the sources.
void NavMeshBuildState::CombineTiles()
{
    if (m_IsCancelled)
    {
        ReleaseSources();
        return;
    }
    FindRemovedTiles();
    const auto hasLinks = [](const BuildSourceRecord& record) { return record.m_GenerateLinks; };
    // Links need all tiles of the mesh, and a build that keeps others sees only its own range.
    const bool generatesLinks = !m_KeepsOthers && OffMeshLinkGenerator::IsWanted(m_Settings) &&
                                std::any_of(m_Records.begin(), m_Records.end(), hasLinks);
    if (!DropKnownTiles(generatesLinks))
    {
        ReleaseSources();
        return;
    }
    if (generatesLinks)
        m_LinkGenerator = std::make_unique<OffMeshLinkGenerator>(m_Settings, m_Voxels, m_FirstTile, m_LastTile);
    // If tiles were only removed, there is nothing to mesh, but the height mesh must still be made
    // anew from the tiles that stay.
    if (!m_Results.empty())
        ScheduleBuildJobs<&NavMeshBuildState::BuildTileMesh, &NavMeshBuildState::ScheduleFinalJobs>(m_BuildFence,
                                                                                                    m_Results.size());
    else
        ScheduleFinalJobs();
}

// --- What needs all tiles ---

void NavMeshBuildState::ScheduleFinalJobs()
{
    if (m_Settings.buildHeightMesh)
        ScheduleJob(
            m_HeightFence, [](void* state) { static_cast<NavMeshBuildState*>(state)->GenerateHeightMesh(); }, this);
    // With a single worker, the links wait for the height mesh, so that the two do not run at
    // once. Otherwise they may run side by side.
    if (m_LinkGenerator)
        ScheduleJobDepends(
            m_LinkFence, [](void* state) { static_cast<NavMeshBuildState*>(state)->GenerateOffMeshLinks(); }, this,
            m_Settings.maxJobWorkers == 1 ? m_HeightFence : JobFence());
}

// Collects the source triangles near the ground of all tiles of the finished mesh, new and old.
// All sources must be added before the first tile is marked, since marking looks only at those
// present.
void NavMeshBuildState::GenerateHeightMesh()
{
    if (m_IsCancelled)
        return;
    constexpr float kToleranceInVoxels = 7;
    // The tolerance grows with the voxels: at a voxel height of 0.1, ground up to 0.7 above or
    // below a tile counts.
    HeightMeshBuilder builder(m_Voxels.cellHeight * kToleranceInVoxels);
    dynamic_array<Vector3f> vertices(kMemTempAlloc);
    dynamic_array<int32_t> triangles(kMemTempAlloc);
    // Terrains are left out; AddTerrain has recorded a heightmap for them.
    for (const BuildSourceRecord& record : m_Records)
        if (record.m_Shape != kSourceShapeTerrain && record.m_Area != kNotWalkableArea &&
            MeshTriangles(record, vertices, triangles))
            builder.AddSourceMesh(vertices, triangles);

    const auto mark = [&](const dynamic_array<uint8_t>& data)
    {
        NavMeshTileLayout tile;
        if (!data.empty() && GetTileDataLayout(data.data(), tile))
            builder.MarkTileTriangles(tile);
    };
    // A kept result is also among the old tiles, whose data the next loop marks.
    for (const TileResult& result : m_Results)
        if (!result.m_IsKept)
            mark(result.m_Data);
    for (size_t i = 0; i < m_Data.m_NavMeshTiles.size(); ++i)
        if (!std::binary_search(m_RemovedTiles.begin(), m_RemovedTiles.end(), int32_t(i)))
            mark(m_Data.m_NavMeshTiles[i].m_MeshData);
    builder.BuildHeightMesh(m_HeightMeshes);
}

void NavMeshBuildState::GenerateOffMeshLinks()
{
    if (!m_IsCancelled)
        m_LinkGenerator->Generate(m_OffMeshLinks);
}
