#include "Host/Enlighten/PrecomputedData.h"

#include "Host/Enlighten/Solver/Tables.h"

namespace Enlighten
{
bool GetTextureSize(const RadSystemCore* core, int level, uint32_t& width, uint32_t& height)
{
    if (!core || core->outputWidth < 0 || core->outputHeight < 0)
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
