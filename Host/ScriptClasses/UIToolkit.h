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

/// Draws lines and areas. Its meshes are good until it makes the next one.
class UIPainter2D
{
#define CALL "QuarnEngine.UIElements.UIPainter2D::"
#define PAINTER_PROPERTY(Type, Name, suffix)                                                                           \
    Type Get##Name() const                                                                                             \
    {                                                                                                                  \
        return CallEngine<CALL "Get" #Name suffix, Type>(m_Painter);                                                   \
    }                                                                                                                  \
    void Set##Name(const Type& value)                                                                                  \
    {                                                                                                                  \
        CallEngine<CALL "Set" #Name suffix>(m_Painter, value);                                                         \
    }

public:
    explicit UIPainter2D(float value = 0) : m_Painter(CallEngine<CALL "Create", void*>(value)) {}
    ~UIPainter2D() noexcept(false)
    {
        CallEngine<CALL "Destroy">(m_Painter);
    }
    UIPainter2D(const UIPainter2D&) = delete;

    void Reset()
    {
        CallEngine<CALL "Reset">(m_Painter);
    }
    PAINTER_PROPERTY(float, LineWidth, "")
    PAINTER_PROPERTY(Color, StrokeColor, "_Injected")
    PAINTER_PROPERTY(Color, FillColor, "_Injected")
    PAINTER_PROPERTY(int32_t, LineJoin, "") ///< mitre, bevel, round
    PAINTER_PROPERTY(int32_t, LineCap, "")  ///< butt, round
    PAINTER_PROPERTY(float, MiterLimit, "")
    Gradient* GetStrokeGradient() const
    {
        return CallEngine<CALL "GetStrokeGradient", Gradient*>(m_Painter);
    }
    void SetStrokeGradient(Gradient* gradient)
    {
        CallEngine<CALL "SetStrokeGradient">(m_Painter, gradient);
    }

    void BeginPath()
    {
        CallEngine<CALL "BeginPath">(m_Painter);
    }
    void MoveTo(const Vector2& point)
    {
        CallEngine<CALL "MoveTo_Injected">(m_Painter, point);
    }
    void LineTo(const Vector2& point)
    {
        CallEngine<CALL "LineTo_Injected">(m_Painter, point);
    }
    void ArcTo(const Vector2& corner, const Vector2& target, float radius)
    {
        CallEngine<CALL "ArcTo_Injected">(m_Painter, corner, target, radius);
    }
    void Arc(const Vector2& centre, float radius, float startAngle, float endAngle, int32_t direction = 0)
    {
        CallEngine<CALL "Arc_Injected">(m_Painter, centre, radius, startAngle, endAngle, direction);
    }
    void BezierCurveTo(const Vector2& control1, const Vector2& control2, const Vector2& point)
    {
        CallEngine<CALL "BezierCurveTo_Injected">(m_Painter, control1, control2, point);
    }
    void QuadraticCurveTo(const Vector2& control, const Vector2& point)
    {
        CallEngine<CALL "QuadraticCurveTo_Injected">(m_Painter, control, point);
    }
    void ClosePath()
    {
        CallEngine<CALL "ClosePath">(m_Painter);
    }

    MeshWriteData Stroke()
    {
        return CallEngine<CALL "Stroke_Injected", MeshWriteData>(m_Painter);
    }
    MeshWriteData Fill(int32_t rule = 0)
    {
        return CallEngine<CALL "Fill_Injected", MeshWriteData>(m_Painter, rule);
    }

private:
    void* m_Painter;
#undef PAINTER_PROPERTY
#undef CALL
};

} // namespace QuarnEngine::UIElements
