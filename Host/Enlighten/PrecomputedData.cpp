#include "Host/Enlighten/PrecomputedData.h"

#include "Host/Enlighten/Solver/Tables.h"

namespace Enlighten
{
bool GetTextureSize(const RadSystemCore* core, int level, uint32_t& width, uint32_t& height)
{
    if (!core || core->outputWidth < 0 || core->outputHeight < 0)
        return false;
    TableReader transfers(core->blocks[0], kLightTransfers);
    transfers.Take<TransferInput>(transfers.GetCount(1));
    const std::span<const uint32_t> rows = transfers.Take<uint32_t>(uint64_t(transfers.GetCount(0)) + 1);
    if (uint64_t(core->outputWidth) * uint64_t(core->outputHeight) + 1 != rows.size())
        return false;
    width = uint32_t(core->outputWidth) >> level;
    height = uint32_t(core->outputHeight) >> level;
    return true;
}

int32_t GetNumberOfPointsInInputWorkspace(const InputWorkspace* workspace)
{
    if (!workspace)
        return 0;
    TableReader reader(workspace->blocks[0], kInputPoints);
    return int32_t(reader.Take<SurfacePoint>(reader.GetCount(0)).size());
}
} // namespace Enlighten
