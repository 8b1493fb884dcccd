#include "Modules/UIToolkit/Painter/BezierPieces.h"

#include "Modules/UIToolkit/Painter/ArcGeometry.h"

static constexpr float kMaxRadius = 100000.0F; // flatter arcs are lines
static constexpr int kMaxDepth = 7;
static constexpr int kMaxArcDepth = 10; // enough for the largest arc

BezierCurve::BezierCurve(const PathCommand& command)
    : m_A(command.p3 - 3.0F * command.p2 + 3.0F * command.p1 - command.p0)
    , m_B(3.0F * command.p2 - 6.0F * command.p1 + 3.0F * command.p0)
    , m_C(3.0F * (command.p1 - command.p0))
    , m_Start(command.p0)
{
}

/// Where the curve goes next, or came from.
Vector2f BezierCurve::GetTangentOfStandstill(float t) const
{
    Vector2f tangent = (6.0F * m_A * t + 2.0F * m_B) * (t < 0.5F ? 1.0F : -1.0F);
    if (SqrMagnitude(tangent) <= kTooShort)
        tangent = m_A + m_B + m_C;
    return SqrMagnitude(tangent) > kTooShort ? Normalize(tangent) : tangent;
}

Vector2f PieceEndTangent(const BezierPiece& piece, const BezierCurve& curve, bool atStart)
{
    const Vector2f chord = piece.p1 - piece.p0;
    const Vector2f ray = (atStart ? piece.p0 : piece.p1) - piece.centre;
    if (piece.isArc && Magnitude(ray) > kSamePoint)
    {
        const Vector2f tangent = GetNormal(ray) / Magnitude(ray);
        return Dot(-tangent, chord) > 0.0F ? -tangent : tangent;
    }
    if (!piece.isArc && Magnitude(chord) > kSamePoint)
        return Normalize(chord);
    return curve.GetTangent(atStart ? piece.t0 : piece.t1);
}

float BezierPiece::GetLength() const
{
    return isArc ? radius * GetAngleBetween(p0 - centre, p1 - centre) : Magnitude(p1 - p0);
}

/// Until no arc rises more than 1 above its chord.
static void SplitArcPieceBySagitta(const BezierCurve& curve, const BezierPiece& piece,
                                   dynamic_array<BezierPiece>& pieces, int depth)
{
    const float sagitta = piece.radius - Magnitude((piece.p0 + piece.p1) * 0.5F - piece.centre);
    if (!(sagitta > 1.0F) || depth > kMaxArcDepth)
    {
        pieces.push_back(piece);
        return;
    }
    const float middle = (piece.t0 + piece.t1) * 0.5F;
    BezierPiece first = piece, second = piece;
    first.t1 = second.t0 = middle;
    first.p1 = second.p0 = curve.GetPoint(middle);
    first.mid = curve.GetPoint((first.t0 + first.t1) * 0.5F);
    second.mid = curve.GetPoint((second.t0 + second.t1) * 0.5F);
    SplitArcPieceBySagitta(curve, first, pieces, depth + 1);
    SplitArcPieceBySagitta(curve, second, pieces, depth + 1);
}

static bool FindCircle(Vector2f a, Vector2f b, Vector2f c, Vector2f& centre)
{
    const Vector2f ab = b - a, ac = c - a;
    const float determinant = Cross(ab, ac);
    if (!(std::abs(determinant) >= 1e-7F))
        return false;
    centre = a + Vector2f(ac.y * SqrMagnitude(ab) - ab.y * SqrMagnitude(ac),
                          ab.x * SqrMagnitude(ac) - ac.x * SqrMagnitude(ab)) /
                     (2.0F * determinant);
    return true;
}

namespace
{
struct CurvePoint
{
    float t;
    Vector2f position;
    Vector2f tangent;
};
} // namespace

/// `mid` is the curve's point halfway between the two.
static void ComputePieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces, int depth,
                          const CurvePoint& from, Vector2f mid, const CurvePoint& to)
{
    const float t = (from.t + to.t) * 0.5F;
    const CurvePoint middle{t, mid, curve.GetTangent(t)};
    const Vector2f p0 = from.position, p1 = to.position;
    const bool isLoop = AreSamePoint(p0, p1) && (depth == 1 || !AreSamePoint(p0, mid));
    if (depth > kMaxDepth || (AreSamePoint(p0, p1) && !isLoop))
    {
        pieces.push_back({.t0 = from.t, .t1 = to.t, .p0 = p0, .p1 = p1});
        return;
    }
    const Vector2f firstQuarter = curve.GetPoint((from.t + t) * 0.5F);
    const Vector2f lastQuarter = curve.GetPoint((t + to.t) * 0.5F);
    if (!isLoop)
    {
        Vector2f centre;
        const float radius = FindCircle(p0, mid, p1, centre) ? Magnitude(p0 - centre) : kMaxRadius;
        if (radius < kMaxRadius)
        {
            const float error0 = Magnitude(firstQuarter - centre) - radius;
            const float error1 = Magnitude(lastQuarter - centre) - radius;
            if (Dot(to.tangent, from.tangent) >= 0.0F && Dot(from.tangent, middle.tangent) >= 0.0F &&
                error0 * error0 + error1 * error1 <= 0.01F)
            {
                SplitArcPieceBySagitta(curve,
                                       {.t0 = from.t,
                                        .t1 = to.t,
                                        .p0 = p0,
                                        .mid = mid,
                                        .p1 = p1,
                                        .centre = centre,
                                        .radius = radius,
                                        .isArc = true},
                                       pieces, 0);
                return;
            }
        }
        else
        {
            const Vector2f chord = Normalize(p1 - p0);
            const auto isAlong = [&](const CurvePoint& point) { return Dot(chord, point.tangent) >= 0.999F; };
            if (isAlong(from) && isAlong(middle) && isAlong(to))
            {
                pieces.push_back({.t0 = from.t, .t1 = to.t, .p0 = p0, .p1 = p1});
                return;
            }
        }
    }
    ComputePieces(curve, pieces, depth + 1, from, firstQuarter, middle);
    ComputePieces(curve, pieces, depth + 1, middle, lastQuarter, to);
}

void ComputeBezierPieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces)
{
    const auto getPoint = [&](float t) { return CurvePoint{t, curve.GetPoint(t), curve.GetTangent(t)}; };
    ComputePieces(curve, pieces, 1, getPoint(0.0F), curve.GetPoint(0.5F), getPoint(1.0F));
}
