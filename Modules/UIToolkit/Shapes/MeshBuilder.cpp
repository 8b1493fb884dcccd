#include "Modules/UIToolkit/Shapes/MeshBuilder.h"

#include "Modules/UIToolkit/Shapes/ShapeGeometry.h"

#include <algorithm>

static MeshBuildBuffer s_Buffer;

MeshBuildBuffer& MeshBuilder::GetMeshBuilderBuffer()
{
    return s_Buffer;
}

MeshWriteData MeshBuilder::MakeBorder(const BorderParams& params, float depth)
{
    s_Buffer.Clear();
    BorderGeometry(params, s_Buffer, depth);
    return s_Buffer.GetResult();
}

MeshWriteData MeshBuilder::MakeSolidRect(const RectParams& params, float depth)
{
    s_Buffer.Clear();
    RectGeometry(params, s_Buffer, false, depth);
    return s_Buffer.GetResult();
}

MeshWriteData MeshBuilder::MakeTexturedRect(const RectParams& params, float depth)
{
    s_Buffer.Clear();
    if (std::any_of(params.slices.begin(), params.slices.end(), [](int32_t slice) { return slice > 0; }))
        NineSliceGeometry(params, s_Buffer, depth);
    else
        RectGeometry(params, s_Buffer, true, depth);
    return s_Buffer.GetResult();
}

void MeshBuilder::Cleanup()
{
    s_Buffer.vertices.clear_dealloc();
    s_Buffer.indices.clear_dealloc();
}
