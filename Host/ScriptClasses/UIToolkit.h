#pragma once

#include "Host/ScriptClasses/QuarnEngine.h"

namespace QuarnEngine::UIElements
{

struct Vertex
{
    Vector3 position;
    uint8_t tint[4] = {};
    Vector2 uv;
    uint32_t pageData = 0;
    uint8_t ids[4] = {};
    uint8_t flags[4] = {};
    uint8_t pageIds[4] = {};
    uint8_t settingIndex[4] = {};
    Vector2 outerArc;
    Vector2 innerArc;
    float textureSlot = 0;
};

/// Belongs to the player, which writes the next mesh into the same place.
struct MeshWriteData
{
    const Vertex* vertices = nullptr;
    const uint16_t* indices = nullptr;
    uint32_t vertexCount = 0;
    uint32_t indexCount = 0;
};

struct ShapeIds
{
    uint32_t isSet = 0;
    uint8_t ids[4] = {};
};

/// Sides: left, top, right, bottom. Corners: clockwise, from the top left one.
struct BorderParams
{
    Rect rect;
    Color colors[4];
    float widths[4] = {};
    Vector2 radii[4];
    ShapeIds ids[4];
};

struct RectParams
{
    Rect rect;
    Rect subRect = {0, 0, 1, 1};
    Rect uv = {0, 0, 1, 1};
    Rect uvRegion = {0, 0, 1, 1};
    Color color = {1, 1, 1, 1};
    int32_t scaleMode = 0;
    Vector2 radii[4];
    Vector2 spriteSize;
    Vector2 textureSize;
    float texelsPerSlice = 1;
    int32_t slices[4] = {};
    float sliceScale = 1;
    ShapeIds ids;
};

/// The meshes behind elements.
struct MeshBuilderNative
{
#define CALL "QuarnEngine.UIElements.MeshBuilderNative::"
    static MeshWriteData MakeBorder(const BorderParams& params, float depth)
    {
        return CallEngine<CALL "MakeBorder_Injected", MeshWriteData>(params, depth);
    }
    static MeshWriteData MakeSolidRect(const RectParams& params, float depth)
    {
        return CallEngine<CALL "MakeSolidRect_Injected", MeshWriteData>(params, depth);
    }
    static MeshWriteData MakeTexturedRect(const RectParams& params, float depth)
    {
        return CallEngine<CALL "MakeTexturedRect_Injected", MeshWriteData>(params, depth);
    }
    static MeshWriteData MakeVectorGraphicsStretchBackground(Array<Vertex>* vertices, Array<uint16_t>* indices,
                                                             float width, float height, const Rect& target,
                                                             const Rect& source, int32_t scaleMode, const Color& tint,
                                                             const ShapeIds& ids, int32_t settingIndexOffset,
                                                             int32_t& vertexCount, int32_t& indexCount)
    {
        return CallEngine<CALL "MakeVectorGraphicsStretchBackground_Injected", MeshWriteData>(
            vertices, indices, width, height, target, source, scaleMode, tint, ids, settingIndexOffset, &vertexCount,
            &indexCount);
    }
    static MeshWriteData MakeVectorGraphics9SliceBackground(Array<Vertex>* vertices, Array<uint16_t>* indices,
                                                            float width, float height, const Rect& target,
                                                            const Vector4& slices, const Color& tint,
                                                            const ShapeIds& ids, int32_t settingIndexOffset)
    {
        return CallEngine<CALL "MakeVectorGraphics9SliceBackground_Injected", MeshWriteData>(
            vertices, indices, width, height, target, slices, tint, ids, settingIndexOffset);
    }
#undef CALL
};

} // namespace QuarnEngine::UIElements
