#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Modules/UIToolkit/Shapes/VectorImageBackground.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Vector4f.h"

#define BUILDER "QuarnEngine.UIElements.MeshBuilderNative"

static MeshWriteData MakeStretchBackground(std::span<const UIRVertex> vertices, std::span<const uint16_t> indices,
                                           float width, float height, const Rectf& target, const Rectf& source,
                                           VectorImageBackground::ScaleMode mode, const ColorRGBAf& tint,
                                           const ShapeIds& ids, int32_t settingIndexOffset, int32_t& vertexCount,
                                           int32_t& indexCount)
{
    MeshBuildBuffer& buffer = MeshBuilder::GetMeshBuilderBuffer();
    buffer.Clear();
    VectorImageBackground{vertices, indices, Vector2f(width, height), target, tint, ids, settingIndexOffset}
        .MakeStretch(source, mode, buffer);
    vertexCount = int32_t(buffer.vertices.size());
    indexCount = int32_t(buffer.indices.size());
    return buffer.GetResult();
}

static MeshWriteData MakeNineSliceBackground(std::span<const UIRVertex> vertices, std::span<const uint16_t> indices,
                                             float width, float height, const Rectf& target, const Vector4f& slices,
                                             const ColorRGBAf& tint, const ShapeIds& ids, int32_t settingIndexOffset)
{
    MeshBuildBuffer& buffer = MeshBuilder::GetMeshBuilderBuffer();
    buffer.Clear();
    VectorImageBackground{vertices, indices, Vector2f(width, height), target, tint, ids, settingIndexOffset}
        .MakeNineSlice({slices.x, slices.y, slices.z, slices.w}, buffer);
    return buffer.GetResult();
}

void BindMeshBuilderCalls()
{
    BindInternalCall<&MeshBuilder::MakeBorder>(BUILDER "::MakeBorder_Injected");
    BindInternalCall<&MeshBuilder::MakeSolidRect>(BUILDER "::MakeSolidRect_Injected");
    BindInternalCall<&MeshBuilder::MakeTexturedRect>(BUILDER "::MakeTexturedRect_Injected");
    BindInternalCall<&MakeStretchBackground>(BUILDER "::MakeVectorGraphicsStretchBackground_Injected");
    BindInternalCall<&MakeNineSliceBackground>(BUILDER "::MakeVectorGraphics9SliceBackground_Injected");
}
