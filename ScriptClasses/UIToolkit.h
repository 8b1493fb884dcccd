#pragma once

#include "ScriptClasses/Events.h"
#include "ScriptClasses/QuarnEngine.h"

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
#define CALL "QuarnEngine.UIElements.MeshBuilderNative::"
struct MeshBuilderNative
{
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
};
#undef CALL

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
    /// Goes clockwise, or the other way with direction 1. Angles are in radians, from the right.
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

/// When panels are updated and drawn. A game sets what it needs, then registers.
#define CALL "QuarnEngine.UIElements.UIElementsRuntimeUtilityNative::"
struct UIElementsRuntimeUtilityNative
{
    static void RegisterPlayerloopCallback() { CallEngine<CALL "RegisterPlayerloopCallback">(); }
    static void UnregisterPlayerloopCallback() { CallEngine<CALL "UnregisterPlayerloopCallback">(); }

    static inline std::function<void()> s_UpdatePanels;   ///< once a frame
    static inline std::function<void()> s_RepaintOverlay; ///< after the cameras, into the window

    // For the engine
    static void UpdateRuntimePanels() { Tell(s_UpdatePanels); }
    static void RepaintOverlayPanels() { Tell(s_RepaintOverlay); }
    static void RepaintOffscreenPanels() {}
};
#undef CALL

struct TextNativeSettings
{
    String* text = nullptr;
    Object* font = nullptr;
    int32_t fontSize = 0;
    float scaling = 1;
    int32_t fontStyle = 0;
    Color color = {1, 1, 1, 1};
    int32_t anchor = 0;
    bool wordWrap = false;
    float wordWrapWidth = 0;
    bool richText = false;
};

#define CALL "QuarnEngine.UIElements.TextNative::"
struct TextNative
{
    static float ComputeTextWidth(const TextNativeSettings& settings)
    {
        return CallEngine<CALL "DoComputeTextWidth_Injected", float>(settings);
    }
    static float ComputeTextHeight(const TextNativeSettings& settings)
    {
        return CallEngine<CALL "DoComputeTextHeight_Injected", float>(settings);
    }
    static Vector2 GetOffset(const TextNativeSettings& settings, const Rect& rect)
    {
        return CallEngine<CALL "DoGetOffset_Injected", Vector2>(settings, rect);
    }
    static Vector2 GetCursorPosition(const TextNativeSettings& settings, const Rect& rect, int32_t index)
    {
        return CallEngine<CALL "DoGetCursorPosition_Injected", Vector2>(settings, rect, index);
    }
    static int32_t GetVertexCount(const TextNativeSettings& settings)
    {
        int32_t count = 0;
        CallEngine<CALL "GetVertices_Injected">(settings, static_cast<void*>(nullptr), 0, &count);
        return count;
    }
};
#undef CALL

/// Draws elements at once, inside OnGUI. Borders: left, top, right, bottom. Radii: clockwise, from the upper left.
#define CALL "QuarnEngine.UIElements.ImmediateStylePainter::"
struct ImmediateStylePainter
{
    static void DrawRect(const Rect& rect, const Color& color, const Vector4& borderWidths, const Vector4& radii)
    {
        CallEngine<CALL "DrawRect_Injected">(rect, color, borderWidths, radii);
    }
    static void DrawTexture(const Rect& rect, Object* texture, const Rect& source, const Color& color,
                            const Vector4& borderWidths, const Vector4& radii)
    {
        CallEngine<CALL "DrawTexture_Injected">(rect, texture, source, color, borderWidths, radii, 0, 0, 0, 0, false);
    }
    static void DrawText(const Rect& rect, std::string_view text, Object* font, int32_t size, const Color& color)
    {
        constexpr int32_t kUpperLeft = 0, kPlain = 0, kClips = 1;
        CallEngine<CALL "DrawText_Injected">(rect, text, font, size, kPlain, color, kUpperLeft, false, false, kClips,
                                             0.0F);
    }
};
#undef CALL

namespace UIR
{
/// The calls with which the toolkit's renderer uses the graphics device.
#define CALL "QuarnEngine.UIElements.UIR.Utility::"
struct Utility
{
    struct BufferRange
    {
        uint32_t offset;
        uint32_t size;
        const void* data;
    };
    struct DrawRange
    {
        uint32_t firstIndex;
        uint32_t indexCount;
        uint32_t firstVertex;
        uint32_t vertexCount;
    };
    struct VertexAttribute
    {
        int32_t attribute;
        int32_t format;
        int32_t dimension;
        int32_t stream;
    };

    static void* AllocateBuffer(int32_t count, int32_t stride, bool isVertexBuffer)
    {
        return CallEngine<CALL "AllocateBuffer", void*>(count, stride, isVertexBuffer);
    }
    static void FreeBuffer(void* buffer) { CallEngine<CALL "FreeBuffer">(buffer); }
    static void UpdateBuffer(void* buffer, const void* data, uint32_t size)
    {
        const BufferRange range = {0, size, data};
        CallEngine<CALL "UpdateBufferRanges">(buffer, &range, 1, 0, int32_t(size));
    }
    /// Describes `Vertex` as the toolkit's shader reads it.
    static void* GetVertexDeclaration()
    {
        constexpr int32_t kFloat = 0, kBytes = 2;
        return CallEngine<CALL "GetVertexDeclaration", void*>(Array<VertexAttribute>::New({{0, kFloat, 3, 0},
                                                                                           {3, kBytes, 4, 0},
                                                                                           {4, kFloat, 2, 0},
                                                                                           {5, kBytes, 4, 0},
                                                                                           {6, kBytes, 4, 0},
                                                                                           {7, kBytes, 4, 0},
                                                                                           {8, kBytes, 4, 0},
                                                                                           {9, kBytes, 4, 0},
                                                                                           {10, kFloat, 4, 0},
                                                                                           {11, kFloat, 1, 0}}));
    }
    /// Draws ranges of triangles with the pass that is set.
    static void Draw(void* indexBuffer, void* vertexBuffer, const DrawRange* ranges, int32_t count, void* declaration)
    {
        CallEngine<CALL "DrawRanges">(indexBuffer, &vertexBuffer, 1, ranges, count, declaration);
    }
    static void NotifyOfUIREvents(bool subscribe) { CallEngine<CALL "NotifyOfUIREvents">(subscribe); }
    /// `userData` are copied, and handed to the callbacks below: 1 when it is added, 2 drawn, 4 done with.
    static void RegisterIntermediateRenderer(Object* camera, Object* material, const Matrix4x4& transform,
                                             const Bounds& bounds, int32_t callbacks, const void* userData,
                                             int32_t userDataSize)
    {
        constexpr int32_t kLayer = 0, kNoShadows = 0, kOrder = 0;
        constexpr uint64_t kEverywhere = ~0ULL;
        CallEngine<CALL "RegisterIntermediateRenderer_Injected">(camera, material, transform, bounds, kLayer,
                                                                 kNoShadows, false, kOrder, kEverywhere, callbacks,
                                                                 userData, userDataSize);
    }

    static inline std::function<void(Object* camera)> s_RegisterIntermediateRenderers;
    static inline std::function<void(int32_t callback, void* userData)> s_RenderNode;

    // For the engine
    static void RaiseGraphicsResourcesRecreate(bool) {}
    static void RaiseFlushPendingResources() {}
    static void RaiseRegisterIntermediateRenderers(Object* camera) { Tell(s_RegisterIntermediateRenderers, camera); }
    static void RaiseRenderNodeAdd(void* userData) { Tell(s_RenderNode, 1, userData); }
    static void RaiseRenderNodeExecute(void* userData) { Tell(s_RenderNode, 2, userData); }
    static void RaiseRenderNodeCleanup(void* userData) { Tell(s_RenderNode, 4, userData); }
};
#undef CALL
} // namespace UIR

} // namespace QuarnEngine::UIElements

namespace QuarnEngine::Yoga
{

/// An element that the layout asks for its size.
struct Measured : System::Object
{
    virtual Vector2 Measure(float width, float height) = 0;
};

/// Layout nodes. The constants are those of the Yoga library.
#define CALL "QuarnEngine.Yoga.Native::"
struct Native
{
    static void* NewNode() { return CallEngine<CALL "YGNodeNew", void*>(); }
    static void FreeNode(void* node) { CallEngine<CALL "YGNodeFreeInternal">(node); }
    static int32_t GetNodeCount() { return CallEngine<CALL "YGNodeGetInstanceCount", int32_t>(); }
    static void Insert(void* node, void* child, uint32_t index)
    {
        CallEngine<CALL "YGNodeInsertChild">(node, child, index);
    }
    static void SetWidth(void* node, float width) { CallEngine<CALL "YGNodeStyleSetWidth">(node, width); }
    static void SetWidthPercent(void* node, float width) { CallEngine<CALL "YGNodeStyleSetWidthPercent">(node, width); }
    static void SetHeight(void* node, float height) { CallEngine<CALL "YGNodeStyleSetHeight">(node, height); }
    static void SetFlexGrow(void* node, float grow) { CallEngine<CALL "YGNodeStyleSetFlexGrow">(node, grow); }
    static void SetMeasured(void* node, Measured* object)
    {
        CallEngine<CALL "YGSetManagedObject">(node, object);
        CallEngine<CALL "YGNodeSetMeasureFunc">(node);
    }
    static void CalculateLayout(void* node, float width, float height)
    {
        constexpr int32_t kLeftToRight = 1;
        CallEngine<CALL "YGNodeCalculateLayout">(node, width, height, kLeftToRight);
    }
    /// Returns the node's rectangle in its parent. Call this after the layout.
    static Rect GetLayout(void* node)
    {
        return {CallEngine<CALL "YGNodeLayoutGetLeft", float>(node), CallEngine<CALL "YGNodeLayoutGetTop", float>(node),
                CallEngine<CALL "YGNodeLayoutGetWidth", float>(node),
                CallEngine<CALL "YGNodeLayoutGetHeight", float>(node)};
    }

    // For the engine
    static void YGNodeMeasureInvoke(Measured* object, float width, int32_t, float height, int32_t, void* size)
    {
        *static_cast<Vector2*>(size) = object->Measure(width, height);
    }
    static void YGNodeBaselineInvoke(Measured*, float, float height, void* baseline)
    {
        *static_cast<float*>(baseline) = height;
    }
};
#undef CALL

} // namespace QuarnEngine::Yoga
