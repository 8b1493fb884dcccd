#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"

#include "Runtime/Graphics/RendererUpdateManager.h"

static RendererTypeRecord s_Records[kRendererTypeCount];

void RegisterRendererType(RendererType type, const RendererTypeRecord& record)
{
    s_Records[type] = record;
    if (record.update)
        GetRendererUpdateManager().WatchTransforms(type);
}

const RendererTypeRecord& GetRendererTypeRecord(RendererType type)
{
    return s_Records[type];
}
