/*
 * Places the detail instances of one terrain patch and stores a matrix for each, with one group
 * for each layer that got any. The job goes through the patch's layers, leaves out those whose
 * prototype isn't wanted, and gives the others to a placer that visits cell after cell. The
 * matrices of all layers lie one after another in the same array, and a group names its layer's
 * part by first index and count. The job deletes its own data at the end.
 */
#include "Modules/Terrain/Details/DetailPlacement.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <cmath>

static ProfilerMarker s_GenerateInstances("DetailMesh.InstanceGenerationJob", kProfilerRender);

/// Without this limit, thin details with a high coverage would fill all memory.
constexpr size_t kMostInstancesByCoverage = 1'000'000;

static float GetFraction(float value)
{
    return value - std::floor(value);
}

/// `rowCount` is the number of rows in all layers before this one.
static void AddLayerInstances(const DetailInstanceJobData& data, size_t slot, uint32_t rowCount)
{
    const DetailPatchSource& source = data.source;
    DetailInstances& output = *data.output;
    DetailLayerPlacer placer(source, slot);
    const DetailPrototype& prototype = placer.GetPrototype();
    const AABB box = prototype.bounds.ToAABB();
    const size_t first = output.matrices.size();
    MinMaxAABB bounds;
    placer.ForEachCell(
        [&]
        {
            const int32_t count = placer.CountInstances();
            // Rows count on across layers, so the same row of two layers starts at different
            // points of the even sequence. With 16 rows before, row 3 and seed 5000 this is 2 +
            // 255 * 19 + 905 = 5752.
            const uint32_t firstIndex = 2 + 255 * (rowCount + uint32_t(placer.GetRow())) + placer.GetSeed() % 4095;
            for (int32_t i = 0; i < count; ++i)
            {
                // The limit counts the matrices of all layers so far. What this layer has placed
                // by then still gets its group below.
                if (source.scatterMode == kDetailScatterCoverage && output.matrices.size() >= kMostInstancesByCoverage)
                    return false;
                Vector2f inCell;
                if (!placer.DrawPlace(inCell))
                    continue;
                if (!source.usesLegacyDistribution)
                {
                    // More instances in a cell move less: 4 of them get half of the jitter, 16 a
                    // quarter. The count is at least 1 inside the loop, so the root isn't zero.
                    const float jitter = prototype.positionJitter / std::sqrt(float(count));
                    const Vector2f even = GetEvenPlace(firstIndex + uint32_t(i));
                    // A place pushed over one side of the cell returns at the other: 0.1 - 0.25 =
                    // -0.15 becomes 0.85.
                    inCell = {GetFraction(even.x - (inCell.x - 0.5F) * jitter),
                              GetFraction(even.y - (inCell.y - 0.5F) * jitter)};
                }
                const Vector2f place = placer.GetCorner() + inCell * placer.GetCellSize();
                // Drawn before the place is checked, so a refused place takes its number from the
                // sequence too.
                const float turn = placer.DrawNumber();
                DetailPlace detail;
                if (!placer.GetDetailPlace({GetFraction(place.x), GetFraction(place.y)}, detail))
                    continue;
                Matrix4x4f& matrix = output.matrices.emplace_back();
                matrix.SetTRS(detail.position + data.offset,
                              placer.GetRotation(placer.GetGroundNormal(detail.place), turn),
                              {detail.width, detail.height, detail.width});
                bounds.Encapsulate(MinMaxAABB(TransformAABB(box, matrix)));
            }
            return true;
        });
    const size_t count = output.matrices.size() - first;
    if (count == 0)
        return;
    AABB local = bounds.ToAABB();
    // The matrices keep the offset, but the group's bounds are stored without it.
    local.m_Center -= data.offset;
    output.groups.push_back({source.patch->layerIndices[slot], uint32_t(first), uint32_t(count), local});
}

void DetailMesh::InstanceGenerationJob(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_GenerateInstances);
    auto* data = static_cast<DetailInstanceJobData*>(userData);
    const DetailPatchSource& source = data->source;
    uint32_t rowCount = 0;
    for (size_t slot = 0; slot < source.patch->layerIndices.size(); ++slot)
    {
        const int32_t index = source.patch->layerIndices[slot];
        // A negative index turns into a huge size_t, so this one comparison catches it as well.
        if (size_t(index) >= source.prototypes->size()) // scripts have taken it away
            continue;
        const DetailPrototype& prototype = (*source.prototypes)[size_t(index)];
        // The special filter is tested first. Any other negative filter takes every prototype, and
        // 0 or more takes just that index.
        const bool isWanted = data->prototypeFilter == DetailInstanceJobData::kAllInstanced
                                  ? prototype.useInstancing != 0
                                  : data->prototypeFilter < 0 || data->prototypeFilter == index;
        if (!isWanted || prototype.bounds.IsEmpty())
            continue;
        AddLayerInstances(*data, slot, rowCount);
        rowCount += uint32_t(source.patchSamples);
    }
    DeleteWithLabel(data, kMemTempJobAlloc);
}
