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

Vector2f BezierCurve::GetTangent(float t) const
{
    constexpr float kTooShort = 1e-5F * 1e-5F;
    Vector2f tangent = (3.0F * m_A * t + 2.0F * m_B) * t + m_C;
    if (SqrMagnitude(tangent) <= kTooShort) // the curve stands still: where it goes next, or came from
        tangent = (6.0F * m_A * t + 2.0F * m_B) * (t < 0.5F ? 1.0F : -1.0F);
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
    CurvePoint(const BezierCurve& curve, float inT)
        : t(inT), position(curve.GetPoint(inT)), tangent(curve.GetTangent(inT))
    {
    }

    float t;
    Vector2f position, tangent;
};
} // namespace

static void ComputePieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces, int depth,
                          const CurvePoint& from, const CurvePoint& to)
{
    const CurvePoint middle(curve, (from.t + to.t) * 0.5F);
    const Vector2f mid = middle.position;
    BezierPiece piece{.t0 = from.t, .t1 = to.t, .p0 = from.position, .p1 = to.position};
    const bool isLoop = AreSamePoint(piece.p0, piece.p1) && (depth == 1 || !AreSamePoint(piece.p0, mid));
    if (depth > kMaxDepth || (AreSamePoint(piece.p0, piece.p1) && !isLoop))
    {
        pieces.push_back(piece);
        return;
    }
    if (!isLoop)
    {
        const Vector2f tangents[] = {from.tangent, middle.tangent, to.tangent};
        Vector2f centre;
        const float radius = FindCircle(piece.p0, mid, piece.p1, centre) ? Magnitude(piece.p0 - centre) : kMaxRadius;
        if (radius < kMaxRadius)
        {
            const float error0 = Magnitude(curve.GetPoint((from.t + middle.t) * 0.5F) - centre) - radius;
            const float error1 = Magnitude(curve.GetPoint((middle.t + to.t) * 0.5F) - centre) - radius;
            if (Dot(tangents[2], tangents[0]) >= 0.0F && Dot(tangents[0], tangents[1]) >= 0.0F &&
                error0 * error0 + error1 * error1 <= 0.01F)
            {
                piece.mid = mid;
                piece.centre = centre;
                piece.radius = radius;
                piece.isArc = true;
                SplitArcPieceBySagitta(curve, piece, pieces, 0);
                return;
            }
        }
        else
        {
            const Vector2f chord = Normalize(piece.p1 - piece.p0);
            if (std::ranges::all_of(tangents, [&](Vector2f tangent) { return Dot(chord, tangent) >= 0.999F; }))
            {
                pieces.push_back(piece);
                return;
            }
        }
    }
    ComputePieces(curve, pieces, depth + 1, from, middle);
    ComputePieces(curve, pieces, depth + 1, middle, to);
}

void ComputeBezierPieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces)
{
    ComputePieces(curve, pieces, 1, CurvePoint(curve, 0.0F), CurvePoint(curve, 1.0F));
}
