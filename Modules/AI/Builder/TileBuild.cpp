#include "Modules/AI/Builder/OffMeshLinkGenerator.h"
#include "Modules/AI/Builder/SourceGeometry.h"
#include "Modules/AI/Builder/TileDataWriter.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Runtime/Math/Vector4f.h"

#include <RecastAlloc.h>
#include <algorithm>
#include <cmath>
#include <span>

// From sources to voxels, from voxels to polygons.

static const bool s_UsesEngineMemory =
    (rcAllocSetCustom([](size_t size, rcAllocHint) { return AllocateWithLabel(size, 16, kMemAI); },
                      [](void* memory) { FreeWithLabel(memory, kMemAI); }),
     true);

namespace
{
bool IsAlignedBox(const BuildSourceRecord& record)
{
    if (record.m_Shape != kSourceShapeBox)
        return false;
    const Matrix4x4f& transform = record.m_Transform;
    const Vector3f rows[] = {transform.GetRow(0).GetXYZ(), transform.GetRow(1).GetXYZ(), transform.GetRow(2).GetXYZ()};
    return IsAxisPermutationMatrix(rows);
}

/// Columns or rows that a box covers, and whether its first and last one are its sides: others lie outside the field.
struct CellRange
{
    CellRange(float min, float max, float fieldMin, float cellSize, int32_t count)
    {
        const auto getCell = [&](float value, int32_t& cell)
        {
            const float place = (value - fieldMin) / cellSize;
            cell = int32_t(std::clamp(place, 0.0F, float(count - 1)));
            return place >= 0 && place < float(count);
        };
        hasFirstSide = getCell(min, first);
        hasLastSide = getCell(max, last);
    }

    int32_t first, last;
    bool hasFirstSide, hasLastSide;
};

/// Rasterizes a box without making triangles of it, exact to the voxel.
void RasterizeAlignedBox(rcContext& context, rcHeightfield& field, const BuildSourceRecord& record,
                         int32_t walkableClimb)
{
    const bool isWalkable = record.m_Area != kNotWalkableArea;
    const uint8_t surfaceCode = EncodeArea(record.m_Area, record.m_GenerateLinks);
    const uint8_t wallCode = isWalkable ? RC_NULL_AREA : kAreaCodeNotWalkable;
    const MinMaxAABB& box = record.m_Bounds;
    const CellRange columns(box.m_Min.x, box.m_Max.x, field.bmin[0], field.cs, field.width);
    const CellRange rows(box.m_Min.z, box.m_Max.z, field.bmin[2], field.cs, field.height);

    const float bottom = std::max(0.0F, box.m_Min.y - field.bmin[1]) / field.ch;
    const float top = (std::min(box.m_Max.y, field.bmax[1]) - field.bmin[1]) / field.ch;
    if (top < 0)
        return;
    const auto getLow = [](float height) { return std::min(int32_t(height), RC_SPAN_MAX_HEIGHT - 1); };
    const auto getHigh = [&](float height)
    { return std::clamp(int32_t(std::ceil(height)), getLow(height) + 1, RC_SPAN_MAX_HEIGHT); };
    const auto fill = [&](int32_t firstColumn, int32_t lastColumn, int32_t firstRow, int32_t lastRow, int32_t low,
                          int32_t high, uint8_t code)
    {
        for (int32_t z = firstRow; z <= lastRow; ++z)
            for (int32_t x = firstColumn; x <= lastColumn && low < high; ++x)
                rcAddSpan(&context, field, x, z, low, high, code, walkableClimb);
    };

    const int32_t wallLow = getHigh(bottom), wallHigh = getLow(top);
    if (rows.hasFirstSide)
        fill(columns.first, columns.last, rows.first, rows.first, wallLow, wallHigh, wallCode);
    if (rows.hasLastSide && (rows.last != rows.first || !rows.hasFirstSide))
        fill(columns.first, columns.last, rows.last, rows.last, wallLow, wallHigh, wallCode);
    const int32_t firstBetween = rows.first + rows.hasFirstSide, lastBetween = rows.last - rows.hasLastSide;
    if (columns.hasFirstSide)
        fill(columns.first, columns.first, firstBetween, lastBetween, wallLow, wallHigh, wallCode);
    if (columns.hasLastSide && (columns.last != columns.first || !columns.hasFirstSide))
        fill(columns.last, columns.last, firstBetween, lastBetween, wallLow, wallHigh, wallCode);
    if (box.m_Max.y <= field.bmax[1])
        fill(columns.first, columns.last, rows.first, rows.last, getLow(top), getHigh(top), surfaceCode);
    if (box.m_Min.y >= field.bmin[1])
        fill(columns.first, columns.last, rows.first, rows.last, getLow(bottom), getHigh(bottom), wallCode);
}

/// Cuts triangles that reach far away at the sides of the field. Recast has room for 7 corners, and where numbers get
/// coarse its own cuts make more. What is at no finite place is dropped.
void CutFarTriangles(dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles,
                     dynamic_array<uint8_t>& codes, const rcHeightfield& field)
{
    const float farAway = 10000 * field.cs;
    const auto isNear = [&](const Vector3f& point)
    {
        return std::abs(point.x - field.bmin[0]) < farAway && std::abs(point.z - field.bmin[2]) < farAway &&
               std::isfinite(point.y);
    };
    if (std::all_of(vertices.begin(), vertices.end(), isNear))
        return;
    const Vector4f sides[] = {
        {1, 0, 0, -field.bmin[0]}, {-1, 0, 0, field.bmax[0]}, {0, 0, 1, -field.bmin[2]}, {0, 0, -1, field.bmax[2]}};
    dynamic_array<int32_t> cutTriangles(kMemTempAlloc);
    dynamic_array<uint8_t> cutCodes(kMemTempAlloc);
    for (size_t i = 0; i < codes.size(); ++i)
    {
        const int32_t* triangle = &triangles[3 * i];
        Vector3f corners[16] = {vertices[triangle[0]], vertices[triangle[1]], vertices[triangle[2]]};
        if (std::all_of(corners, corners + 3, isNear))
        {
            cutTriangles.insert(cutTriangles.end(), triangle, triangle + 3);
            cutCodes.push_back(codes[i]);
            continue;
        }
        int32_t count = 3;
        for (const Vector4f& side : sides)
        {
            Vector3f cut[16];
            count = ClipPolygonByPlane(corners, count, cut, side.GetXYZ(), side.w);
            std::copy_n(cut, count, corners);
        }
        if (!std::all_of(corners, corners + count, isNear))
            continue;
        const auto first = int32_t(vertices.size());
        vertices.insert(vertices.end(), corners, corners + count);
        for (int32_t corner = 2; corner < count; ++corner)
        {
            for (const int32_t vertex : {first, first + corner - 1, first + corner})
                cutTriangles.push_back(vertex);
            cutCodes.push_back(codes[i]);
        }
    }
    triangles.swap(cutTriangles);
    codes.swap(cutCodes);
}

void RasterizeTriangles(rcContext& context, rcHeightfield& field, const BuildSourceRecord& record,
                        const VoxelConfig& voxels)
{
    dynamic_array<Vector3f> vertices(kMemTempAlloc);
    dynamic_array<int32_t> triangles(kMemTempAlloc);
    if (!MeshTriangles(record, vertices, triangles))
        return;
    const int32_t count = triangles.size() / 3;
    const uint8_t code = EncodeArea(record.m_Area, record.m_GenerateLinks);
    dynamic_array<uint8_t> codes(kMemTempAlloc);
    codes.resize(count, record.m_Area == kNotWalkableArea ? code : RC_NULL_AREA);
    if (record.m_Area != kNotWalkableArea)
    {
        rcMarkWalkableTriangles(&context, voxels.walkableSlope, vertices[0].GetPtr(), vertices.size(), triangles.data(),
                                count, codes.data());
        for (uint8_t& triangleCode : codes)
            if (triangleCode != RC_NULL_AREA)
                triangleCode = code;
    }
    CutFarTriangles(vertices, triangles, codes, field);
    rcRasterizeTriangles(&context, vertices.data()->GetPtr(), vertices.size(), triangles.data(), codes.data(),
                         codes.size(), field, voxels.walkableClimb);
}

/// Rasterizes all that is solid. Returns what only gives the ground another area: the highest area comes last, and
/// wins.
dynamic_array<const BuildSourceRecord*> RasterizeSources(rcContext& context, rcHeightfield& field,
                                                         const dynamic_array<BuildSourceRecord>& records,
                                                         const VoxelConfig& voxels)
{
    const auto isInField = [&](const MinMaxAABB& box)
    {
        return box.m_Min.x <= field.bmax[0] && field.bmin[0] <= box.m_Max.x && box.m_Min.z <= field.bmax[2] &&
               field.bmin[2] <= box.m_Max.z;
    };
    dynamic_array<const BuildSourceRecord*> modifiers(kMemTempAlloc);
    for (const BuildSourceRecord& record : records)
    {
        if (!isInField(record.m_Bounds))
            continue;
        if (record.m_Shape == kSourceShapeModifierBox)
            modifiers.insert(modifiers.begin(), &record);
        else if (IsAlignedBox(record))
            RasterizeAlignedBox(context, field, record, voxels.walkableClimb);
        else
            RasterizeTriangles(context, field, record, voxels);
    }
    std::stable_sort(modifiers.begin(), modifiers.end(),
                     [](const BuildSourceRecord* a, const BuildSourceRecord* b) { return a->m_Area < b->m_Area; });
    return modifiers;
}

/// Removes voxels that may not be walked on. They have done their work: they have won over those that may.
bool ClearNotWalkable(rcHeightfield& field)
{
    bool hasSpans = false;
    for (int32_t i = 0; i < field.width * field.height; ++i)
        for (rcSpan* span = field.spans[i]; span; span = span->next)
        {
            hasSpans = true;
            if (span->area == kAreaCodeNotWalkable)
                span->area = RC_NULL_AREA;
        }
    return hasSpans;
}

/// Returns false when there is nothing in the field.
bool KeepPlacesToStand(rcContext& context, rcHeightfield& field, const VoxelConfig& voxels)
{
    rcFilterLowHangingWalkableObstacles(&context, voxels.walkableClimb, field);
    if (!ClearNotWalkable(field))
        return false;
    rcFilterLedgeSpans(&context, voxels.walkableHeight, voxels.walkableClimb, field);
    rcFilterWalkableLowHeightSpans(&context, voxels.walkableHeight, field);
    return true;
}

/// Gives its area to the ground inside the box.
void MarkModifierBox(rcCompactHeightfield& field, const BuildSourceRecord& record)
{
    const uint8_t code =
        record.m_Area == kNotWalkableArea ? RC_NULL_AREA : EncodeArea(record.m_Area, record.m_GenerateLinks);
    Vector4f planes[6];
    for (int axis = 0; axis < 3; ++axis)
    {
        const Vector3f scaled = record.m_Transform.GetAxis(axis), normal = scaled / SqrMagnitude(scaled);
        const float place = Dot(normal, record.m_Transform.GetPosition()), half = std::abs(record.m_Size[axis]) / 2;
        planes[2 * axis] = Vector4f(normal, -place - half);
        planes[2 * axis + 1] = Vector4f(-normal, place - half);
    }
    const MinMaxAABB& box = record.m_Bounds;
    const CellRange columns(box.m_Min.x, box.m_Max.x, field.bmin[0], field.cs, field.width);
    const CellRange rows(box.m_Min.z, box.m_Max.z, field.bmin[2], field.cs, field.height);
    for (int32_t z = rows.first; z <= rows.last; ++z)
        for (int32_t x = columns.first; x <= columns.last; ++x)
        {
            const rcCompactCell& cell = field.cells[x + z * field.width];
            for (uint32_t i = cell.index, end = i + cell.count; i < end; ++i)
            {
                const float floor = field.bmin[1] + float(field.spans[i].y) * field.ch;
                if (field.areas[i] == RC_NULL_AREA || floor < box.m_Min.y || floor > box.m_Max.y)
                    continue;
                const Vector3f point(field.bmin[0] + (float(x) + 0.5F) * field.cs, floor - field.ch / 2,
                                     field.bmin[2] + (float(z) + 0.5F) * field.cs);
                if (std::all_of(std::begin(planes), std::end(planes),
                                [&](const Vector4f& plane) { return Dot(plane.GetXYZ(), point) + plane.w <= 0; }))
                    field.areas[i] = code;
            }
        }
}

/// Keeps a corner where two regions meet at the border of the tile, which Recast would take away later. When one of the
/// regions was too small for an outline, the other one needs it, or it would lose its way into the next tile.
void KeepSingleBorderCorners(rcContourSet& contours)
{
    const auto countAt = [&](const int* place)
    {
        int count = 0;
        for (const rcContour& contour : std::span(contours.conts, size_t(contours.nconts)))
            for (const int* corner = contour.verts; corner != contour.verts + 4 * contour.nverts; corner += 4)
                count += corner[0] == place[0] && corner[2] == place[2] && std::abs(corner[1] - place[1]) <= 2;
        return count;
    };
    for (const rcContour& contour : std::span(contours.conts, size_t(contours.nconts)))
        for (int* corner = contour.verts; corner != contour.verts + 4 * contour.nverts; corner += 4)
            if (corner[3] & RC_BORDER_VERTEX && countAt(corner) == 1)
                corner[3] &= ~RC_BORDER_VERTEX;
}

/// Returns false when there is no room to walk.
bool BuildPolygons(rcContext& context, rcCompactHeightfield& open, const VoxelConfig& voxels, rcPolyMesh& mesh,
                   rcPolyMeshDetail& detail)
{
    constexpr float kMaxSimplificationError = 1.3F;
    const ContourSet contours(rcAllocContourSet());
    if (!contours || !rcErodeWalkableArea(&context, voxels.walkableRadius, open) ||
        !rcBuildRegionsMonotone(&context, open, voxels.borderSize, voxels.minRegionArea, 0) ||
        !rcBuildContours(&context, open, kMaxSimplificationError, 0, *contours, RC_CONTOUR_TESS_WALL_EDGES) ||
        contours->nconts == 0)
        return false;
    KeepSingleBorderCorners(*contours);
    return rcBuildPolyMesh(&context, *contours, kNavMeshVertsPerPoly, mesh) &&
           rcBuildPolyMeshDetail(&context, mesh, open, 6 * voxels.cellSize, voxels.cellHeight, detail);
}
} // namespace

void NavMeshBuildState::BuildTileMesh(uint32_t index)
{
    if (m_IsCancelled)
        return;
    const BuildTileCoord tile = m_TileCoords[index];
    if (!BuildTile(tile, index))
        CreateEmptyTileData(m_Results[index].m_Data, m_Settings.agentTypeID, tile.x, tile.z);
    ++m_ProgressCount;
}

/// Each tile stands on a floor of its own, a whole number of voxels above that of the build: voxels count their height
/// in 13 bits.
bool NavMeshBuildState::BuildTile(BuildTileCoord tile, uint32_t index)
{
    const VoxelRange range = GetVoxelRange(tile);
    if (range.IsEmpty())
        return false;
    const VoxelConfig& voxels = m_Voxels;
    int32_t lowest, highest;
    GetTileHeights(range, lowest, highest);
    const int32_t width = range.endX - range.startX + 2 * voxels.borderSize;
    const int32_t depth = range.endZ - range.startZ + 2 * voxels.borderSize;
    Vector3f min = range.bounds.m_Min, max = range.bounds.m_Max;
    max.y = std::min(max.y, min.y + float(highest) * voxels.cellHeight);
    min.y += float(lowest) * voxels.cellHeight;

    rcContext context(false);
    Heightfield solid(rcAllocHeightfield());
    if (!solid || !rcCreateHeightfield(&context, *solid, width, depth, min.GetPtr(), max.GetPtr(), voxels.cellSize,
                                       voxels.cellHeight))
        return false;
    const dynamic_array<const BuildSourceRecord*> modifiers = RasterizeSources(context, *solid, m_Records, voxels);
    if (!KeepPlacesToStand(context, *solid, voxels))
        return false;

    const CompactHeightfield open(rcAllocCompactHeightfield());
    if (!open || !rcBuildCompactHeightfield(&context, voxels.walkableHeight, voxels.walkableClimb, *solid, *open))
        return false;
    for (const BuildSourceRecord* modifier : modifiers)
        MarkModifierBox(*open, *modifier);

    PolyMesh mesh(rcAllocPolyMesh());
    PolyMeshDetail detail(rcAllocPolyMeshDetail());
    if (!mesh || !detail || !BuildPolygons(context, *open, voxels, *mesh, *detail) ||
        !CreateTileData(m_Results[index].m_Data, *mesh, *detail, m_Settings.agentTypeID, tile.x, tile.z))
        return false;
    if (m_LinkGenerator)
        m_LinkGenerator->SetTile(tile, std::move(solid), std::move(mesh), std::move(detail));
    return true;
}
