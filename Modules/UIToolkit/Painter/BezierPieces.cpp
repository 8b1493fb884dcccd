#include "Modules/UIToolkit/Painter/BezierPieces.h"

#include "Modules/UIToolkit/Painter/ArcGeometry.h"

static constexpr float kMaxRadius = 100000.0F; // flatter arcs are lines
static constexpr int kMaxDepth = 7;
static constexpr int kMaxArcDepth = 10; // enough for the largest arc

static Vector2f GetPoint(const PathCommand& curve, float t)
{
    const Vector2f a = curve.p3 - 3.0F * curve.p2 + 3.0F * curve.p1 - curve.p0;
    const Vector2f b = 3.0F * curve.p2 - 6.0F * curve.p1 + 3.0F * curve.p0;
    const Vector2f c = 3.0F * (curve.p1 - curve.p0);
    return ((a * t + b) * t + c) * t + curve.p0;
}

Vector2f BezierTangent(const PathCommand& curve, float t)
{
    constexpr float kTooShort = 1e-5F * 1e-5F;
    const Vector2f a = curve.p3 - 3.0F * curve.p2 + 3.0F * curve.p1 - curve.p0;
    const Vector2f b = 3.0F * curve.p2 - 6.0F * curve.p1 + 3.0F * curve.p0;
    const Vector2f c = 3.0F * (curve.p1 - curve.p0);
    Vector2f tangent = (3.0F * a * t + 2.0F * b) * t + c;
    if (SqrMagnitude(tangent) <= kTooShort) // the curve stands still: where it goes next, or came from
        tangent = (6.0F * a * t + 2.0F * b) * (t < 0.5F ? 1.0F : -1.0F);
    if (SqrMagnitude(tangent) <= kTooShort)
        tangent = curve.p3 - curve.p0;
    return SqrMagnitude(tangent) > kTooShort ? Normalize(tangent) : tangent;
}

Vector2f PieceEndTangent(const BezierPiece& piece, const PathCommand& curve, bool atStart)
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
    return BezierTangent(curve, atStart ? piece.t0 : piece.t1);
}

float BezierPiece::GetLength() const
{
    return isArc ? radius * GetAngleBetween(p0 - centre, p1 - centre) : Magnitude(p1 - p0);
}

/// Until no arc rises more than 1 above its chord.
static void SplitArcPieceBySagitta(const PathCommand& curve, const BezierPiece& piece,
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
    first.p1 = second.p0 = GetPoint(curve, middle);
    first.mid = GetPoint(curve, (first.t0 + first.t1) * 0.5F);
    second.mid = GetPoint(curve, (second.t0 + second.t1) * 0.5F);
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

static void ComputePieces(const PathCommand& curve, dynamic_array<BezierPiece>& pieces, int depth, float t0, float t1)
{
    const float middle = (t0 + t1) * 0.5F;
    BezierPiece piece{.t0 = t0, .t1 = t1, .p0 = GetPoint(curve, t0), .p1 = GetPoint(curve, t1)};
    const Vector2f mid = GetPoint(curve, middle);
    const bool isLoop = AreSamePoint(piece.p0, piece.p1) && (depth == 1 || !AreSamePoint(piece.p0, mid));
    if (depth > kMaxDepth || (AreSamePoint(piece.p0, piece.p1) && !isLoop))
    {
        pieces.push_back(piece);
        return;
    }
    if (!isLoop)
    {
        const Vector2f tangents[] = {BezierTangent(curve, t0), BezierTangent(curve, middle), BezierTangent(curve, t1)};
        Vector2f centre;
        const float radius = FindCircle(piece.p0, mid, piece.p1, centre) ? Magnitude(piece.p0 - centre) : kMaxRadius;
        if (radius < kMaxRadius)
        {
            const float error0 = Magnitude(GetPoint(curve, (t0 + middle) * 0.5F) - centre) - radius;
            const float error1 = Magnitude(GetPoint(curve, (middle + t1) * 0.5F) - centre) - radius;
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
    ComputePieces(curve, pieces, depth + 1, t0, middle);
    ComputePieces(curve, pieces, depth + 1, middle, t1);
}

void ComputeBezierPieces(const PathCommand& curve, dynamic_array<BezierPiece>& pieces)
{
    ComputePieces(curve, pieces, 1, 0.0F, 1.0F);
}
