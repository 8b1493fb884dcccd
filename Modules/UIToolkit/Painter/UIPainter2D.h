#pragma once

#include "Modules/UIToolkit/Painter/BezierPieces.h"
#include "Modules/UIToolkit/Painter/FillSegment.h"
#include "Modules/UIToolkit/Painter/PathCommand.h"
#include "Modules/UIToolkit/Shapes/MeshBuildBuffer.h"
#include "Runtime/Math/Gradient.h"

#include <algorithm>

/// Draws lines and areas into elements, for scripts:
///
///     painter.BeginPath();
///     painter.MoveTo({10, 10});
///     painter.LineTo({90, 10});
///     painter.ArcTo({90, 90}, {10, 90}, 8);
///     painter.ClosePath();
///     MeshWriteData outline = painter.Stroke();
///
/// A path can be stroked and filled in turn. A mesh is good until the painter makes the next one. Edges are smoothed by
/// the toolkit's shader, which also makes arcs round: see UIRVertex. Values that aren't numbers are ignored.
class UIPainter2D
{
public:
    enum LineJoin : int32_t
    {
        kMiterJoin,
        kBevelJoin,
        kRoundJoin
    };
    enum LineCap : int32_t
    {
        kButtCap,
        kRoundCap
    };
    enum FillRule : int32_t
    {
        kNonZero,
        kOddEven
    };

    UIPainter2D();

    /// Sets everything but the stroke's gradient back to its default. There is no path until BeginPath.
    void Reset();

    void SetStrokeColor(const ColorRGBAf& color); ///< takes the place of a gradient
    const ColorRGBAf& GetStrokeColor() const { return m_StrokeColor; }
    void SetStrokeGradient(const Gradient* gradient); ///< runs along the path. Null: the stroke has its colour.
    const Gradient& GetStrokeGradient() const { return m_StrokeGradient; }
    void SetMiterLimit(float limit) { m_MiterLimit = limit > 1.0F ? limit : 1.0F; }
    float GetMiterLimit() const { return m_MiterLimit; }

    void BeginPath();
    void MoveTo(Vector2f point);
    void LineTo(Vector2f point);
    void Arc(Vector2f centre, float radius, float startAngle, float endAngle, int32_t direction);
    void ArcTo(Vector2f corner, Vector2f target, float radius);
    void BezierCurveTo(Vector2f control1, Vector2f control2, Vector2f point);
    void QuadraticCurveTo(Vector2f control, Vector2f point);
    void ClosePath();

    MeshWriteData Stroke();
    MeshWriteData Fill(int32_t fillRule);

    const dynamic_array<PathCommand>& GetCommands() const { return m_Commands; }

    float lineWidth = 1.0F;
    ColorRGBAf fillColor{0.0F, 0.0F, 0.0F, 1.0F};
    int32_t lineJoin = kMiterJoin; ///< any other number joins nothing
    int32_t lineCap = kButtCap;

private:
    /// How far a stroke has come.
    struct StrokeProgress
    {
        float GetPosition() const { return GetPosition(distance); }
        float GetPosition(float at) const { return total > 0.0001F ? std::clamp(at / total, 0.0F, 1.0F) : 0.0F; }

        float distance = 0.0F;
        float total = 0.0F; ///< the path's length, or 0 without a gradient
    };

    // --- Path ---
    bool CanAdd(const char* command, std::initializer_list<float> numbers) const;
    void BeginSegment(bool addBeginCap);
    void EndSubPath(bool addEndCap);
    void RemoveOpenEnd();
    void AddCurve(Vector2f control1, Vector2f control2, Vector2f point);

    // --- Meshes ---
    Vector2f GetPosition(int32_t vertex) const;
    /// Returns new vertices. The caller has to set each of them.
    UIRVertex* AddVertices(size_t count)
    {
        m_Mesh.vertices.resize_uninitialized(m_Mesh.vertices.size() + count);
        return m_Mesh.vertices.end() - count;
    }
    /// Writes the vertex in its place, as a copy would cost more than the rest.
    static void SetVertex(UIRVertex* vertex, Vector2f position, ColorRGBA32 tint, Vector2f outerArc,
                          Vector2f innerArc = UIRVertex::kNoArc)
    {
        static_assert(UIRVertex::kHasArcs == 2);
        new (vertex) UIRVertex{.position = Vector3f(position.x, position.y, 0.0F),
                               .tint = tint,
                               .uv = Vector2f::kZero,
                               .flags = {0, 0, 1, 0},
                               .outerArc = outerArc,
                               .innerArc = innerArc};
    }
    /// Does the same with values that lie as in memory: `place` ends with a 0 and the tint, `arcs` are the outer and
    /// the inner one.
    static void SetVertex(UIRVertex* vertex, Float4 place, Float4 arcs)
    {
        static_assert(offsetof(UIRVertex, tint) == 12 &&
                      offsetof(UIRVertex, innerArc) == offsetof(UIRVertex, outerArc) + 8);
        *vertex = {.position = Vector3f(0, 0, 0), .uv = Vector2f::kZero, .flags = {0, 0, 1, 0}};
        StoreFloat4(&vertex->position.x, place);
        StoreFloat4(&vertex->outerArc.x, arcs);
    }
    void WriteVertex(Vector2f position, ColorRGBA32 tint, Vector2f outerArc, Vector2f innerArc = UIRVertex::kNoArc);
    void WriteTriangle(size_t a, size_t b, size_t c);
    void AddTriangle(size_t a, size_t b, size_t c); ///< turns the triangle to the side that all face
    void AddFan(size_t first, int cornerCount);
    bool IsFull() const { return m_Mesh.vertices.size() >= MeshBuildBuffer::kMaxVertexCount; }
    MeshWriteData GetMesh();

    // --- Stroke ---
    static constexpr int kMaxGradientSteps = 16; ///< for a line, or a piece of a curve
    static constexpr float kSameTime = 0.001F;   ///< keys of a gradient that are closer count as one

    ColorRGBA32 EvaluateStrokeColor(float position) const;
    float GetNextGradientKey(float position) const;
    float ComputePathLength() const;
    void StrokeLine(const PathCommand& line, StrokeProgress& progress, StrokeSegmentEnds& ends);
    void WriteLineSection(Vector2f centre, Vector2f tangent, int section, ColorRGBA32 color);
    void StrokeArc(const PathCommand& arc, StrokeProgress& progress, StrokeSegmentEnds& ends);
    void StrokeArcTo(const PathCommand& arcTo, StrokeProgress& progress, StrokeSegmentEnds& ends);
    void PrepareBezier(const PathCommand& curve, size_t ordinal);
    void SplitPiecesAtGradientKeys(dynamic_array<BezierPiece>& pieces, StrokeProgress progress) const;
    void StrokeBezier(const PathCommand& command, size_t ordinal, size_t index, StrokeProgress& progress,
                      StrokeSegmentEnds& ends);
    struct PieceOffsets;
    void ComputePieceOffsets(PieceOffsets& pieces, const Vector2x4& start, const Vector2x4& end) const;
    void WriteBezierPieces(const PieceOffsets& pieces, size_t count, Vector2f origin, ColorRGBA32 color);
    void WriteRoundEdge(const PieceOffsets& pieces, int piece, Vector2f origin, size_t quad);

    // --- Joins and caps ---
    void Join(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next);
    void MiterJoin(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next);
    void BevelJoin(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next);
    void RoundJoin(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next);
    void RoundCap(const StrokeSegmentEnd& end, bool atStart);
    void ClipInnerCorner(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next);
    std::array<Vector2f, 4> GetOuterCornerEdges(const StrokeSegmentEnd& previous, const StrokeSegmentEnd& next) const;

    // --- Fill ---
    void BuildFillSegments();
    void AddFillSegment(const FillSegment& segment);
    void AddArcFillSegments(const PathCommand& arc);
    void AddBezierFillSegments(const PathCommand& curve);
    void BuildFillContours();
    void Tessellate(int32_t fillRule);
    bool CutArcsThatMayCross();
    void GenerateFillMesh();
    void GenerateTriangle(const std::array<int32_t, 3>& points, const std::array<Vector2f, 3>& corners);
    void WriteArcCutTriangle(const FillSegment& segment, Vector2f apex);
    void WriteEdgeTriangle(const FillSegment& segment, Vector2f apex);
    void WriteArcBulge(const FillSegment& segment);

    Vector2f m_CurrentPoint{0.0F, 0.0F};
    bool m_SubPathEnded = true; ///< no segment has been added since the sub-path began
    bool m_HasCurrentPoint = false;
    bool m_SubPathClosed = false;
    bool m_InPath = false;
    size_t m_SubPathFirstIndex = 0;
    dynamic_array<PathCommand> m_Commands;
    ColorRGBAf m_StrokeColor{0.0F, 0.0F, 0.0F, 1.0F};
    ColorRGBA32 m_StrokeTint; ///< the stroke's colour as vertices have it
    Gradient m_StrokeGradient;
    bool m_HasStrokeGradient = false;
    float m_MiterLimit = 10.0F;
    MeshBuildBuffer m_Mesh;

    // These are kept from mesh to mesh, for their memory.
    dynamic_array<StrokeSegmentEnds> m_SegmentEnds;           ///< for each command of the path
    dynamic_array<dynamic_array<BezierPiece>> m_StrokePieces; ///< for each curve of the path
    dynamic_array<BezierPiece> m_FillBezierPieces;
    dynamic_array<FillSegment> m_FillSegments;
    FillOutline m_FillOutline;
};
