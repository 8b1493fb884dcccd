/*
 * Turns a cubic curve into a row of arcs and lines that lie close enough to it to be drawn in its
 * place. ComputePieces fits circles to a span and its two halves at once, keeps what fits and
 * divides the rest; spans without a usable circle are tried as lines. Arcs that rise far above
 * their chord are split further, on the same circle. Pieces are appended in the curve's order, and
 * a radius of 0 marks a line.
 */
#include "Modules/UIToolkit/Painter/BezierPieces.h"

#include "Modules/UIToolkit/Painter/ArcGeometry.h"

static constexpr float kMaxRadius = 100000.0F; // flatter arcs are lines
// Depth 1 is the whole curve, and each further depth halves the span. At depth 8 a span becomes a
// line whatever its shape, so the fitting goes no finer than 1/128 of the curve.
static constexpr int kMaxDepth = 7;
static constexpr int kMaxArcDepth = 10; // enough for the largest arc

BezierCurve::BezierCurve(const PathCommand& command)
    : m_A(command.p3 - 3.0F * command.p2 + 3.0F * command.p1 - command.p0)
    , m_B(3.0F * command.p2 - 6.0F * command.p1 + 3.0F * command.p0)
    , m_C(3.0F * (command.p1 - command.p0))
    , m_Start(command.p0)
    , m_SlopeA(m_A * Splat(3.0F))
    , m_SlopeB(m_B * Splat(2.0F))
    , m_TooShort(1e-8F * (SqrMagnitude(command.p1 - command.p0) + SqrMagnitude(command.p2 - command.p1) +
                          SqrMagnitude(command.p3 - command.p2)))
{
}

/// The direction in which the curve goes next, or from which it came, at a point where it stands still.
Vector2f BezierCurve::GetTangentOfStandstill(float t) const
{
    const Vector2f a = m_A.Get(0), b = m_B.Get(0), c = m_C.Get(0);
    // Where the slope is 0 the second derivative gives the direction: as it is near the start, and
    // reversed near the end, where the curve arrives.
    Vector2f tangent = (6.0F * a * t + 2.0F * b) * (t < 0.5F ? 1.0F : -1.0F);
    // The sum is the curve's end minus its start. If that is too short as well, it is returned
    // without being normalised.
    if (SqrMagnitude(tangent) <= m_TooShort)
        tangent = a + b + c;
    return SqrMagnitude(tangent) > m_TooShort ? Normalize(tangent) : tangent;
}

Vector2f PieceEndTangent(const BezierPiece& piece, const BezierCurve& curve, bool atStart)
{
    const Vector2f chord = piece.p1 - piece.p0;
    const Vector2f ray = (atStart ? piece.p0 : piece.p1) - piece.centre;
    if (piece.IsArc() && Magnitude(ray) > kSamePoint)
    {
        // A circle has two tangents at a point. The one that goes along with the chord is right
        // for arcs of less than half a turn.
        const Vector2f tangent = GetNormal(ray) / Magnitude(ray);
        return Dot(-tangent, chord) > 0.0F ? -tangent : tangent;
    }
    if (!piece.IsArc() && Magnitude(chord) > kSamePoint)
        return Normalize(chord);
    return curve.GetTangent(atStart ? piece.t0 : piece.t1);
}

float BezierPiece::GetLength() const
{
    // An angle without a sign is enough, as ArcFits rejects spans whose direction leaves the
    // start's by more than a quarter turn.
    return IsArc() ? radius * GetAngleBetween(p0 - centre, p1 - centre) : Magnitude(p1 - p0);
}

// Each piece is three registers.

FourBezierPieces::FourBezierPieces(const BezierPiece& a, const BezierPiece& b, const BezierPiece& c,
                                   const BezierPiece& d)
{
    // Reads four floats in a row from each piece and transposes them, so that a register holds one
    // value of all four. BezierPiece must therefore keep its members in this order and without
    // gaps.
    const auto load = [&](Float4& x, Float4& y, Float4& z, Float4& w, const auto& getPart)
    {
        const auto columns =
            Transpose(LoadFloat4(getPart(a)), LoadFloat4(getPart(b)), LoadFloat4(getPart(c)), LoadFloat4(getPart(d)));
        x = columns[0];
        y = columns[1];
        z = columns[2];
        w = columns[3];
    };
    load(t0, t1, p0.x, p0.y, [](const BezierPiece& piece) { return &piece.t0; });
    load(mid.x, mid.y, p1.x, p1.y, [](const BezierPiece& piece) { return &piece.mid.x; });
    load(centre.x, centre.y, radius, height, [](const BezierPiece& piece) { return &piece.centre.x; });
}

void FourBezierPieces::Store(BezierPiece (&pieces)[4]) const
{
    const auto first = Transpose(t0, t1, p0.x, p0.y);
    const auto second = Transpose(mid.x, mid.y, p1.x, p1.y);
    const auto third = Transpose(centre.x, centre.y, radius, height);
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i)
    {
        StoreFloat4(&pieces[i].t0, first[i]);
        StoreFloat4(&pieces[i].mid.x, second[i]);
        StoreFloat4(&pieces[i].centre.x, third[i]);
    }
}

/// Divides a piece until no arc rises more than 1 above its chord.
static void SplitArcPieceBySagitta(const BezierCurve& curve, const BezierPiece& piece,
                                   dynamic_array<BezierPiece>& pieces, int depth = 0)
{
    const float middle = (piece.t0 + piece.t1) * 0.5F;
    BezierPiece halves[] = {piece, piece};
    // Both halves get the same point in the middle, so that no gap opens between them. Centre and
    // radius stay those of the whole.
    halves[0].t1 = halves[1].t0 = middle;
    halves[0].p1 = halves[1].p0 = curve.GetPoint(middle);
    for (BezierPiece& half : halves)
    {
        half.mid = curve.GetPoint((half.t0 + half.t1) * 0.5F);
        // The radius less the distance from the centre to the chord. A quarter circle of radius
        // 100 has 29.3, its halves 7.6, then 1.9 and 0.5, so it ends as about eight pieces.
        half.height = half.radius - Magnitude((half.p0 + half.p1) * 0.5F - half.centre);
        if (half.height > 1.0F && depth < kMaxArcDepth)
            SplitArcPieceBySagitta(curve, half, pieces, depth + 1);
        else
            pieces.push_back(half);
    }
}

namespace
{
/// Circles through the start, the middle and the end of four spans of a curve.
struct ArcFits : FourBezierPieces
{
    ArcFits(const BezierCurve& curve, Float4 from, Float4 to);

    // A bit for each span.
    uint32_t good; ///< as good as an arc
    uint32_t bent; ///< neither as good as an arc nor a line
};

ArcFits::ArcFits(const BezierCurve& curve, Float4 from, Float4 to)
{
    const Float4 middle = (from + to) * 0.5F;
    t0 = from;
    t1 = to;
    p0 = curve.GetPoints(from);
    mid = curve.GetPoints(middle);
    p1 = curve.GetPoints(to);
    const Vector2x4 a = mid - p0, b = p1 - p0;
    const Float4 aa = SqrMagnitude(a), bb = SqrMagnitude(b), determinant = Cross(a, b);
    // The centre of the circle through three points. For (0, 0), (1, 1) and (2, 0), aa is 2, bb is
    // 4 and the determinant -2, which gives (1, 0). Points in a line have a determinant near 0,
    // and isRound drops their lanes.
    centre = p0 + Vector2x4(b.y * aa - a.y * bb, a.x * bb - b.x * aa) / (2.0F * determinant);
    radius = Magnitude(p0 - centre);
    height = radius - Magnitude((p0 + p1) * Splat(0.5F) - centre);
    const Int4 isClosed = (Abs(b.x) <= kSamePoint) & (Abs(b.y) <= kSamePoint);
    const Int4 isRound = (Abs(determinant) >= 1e-7F) & (radius < kMaxRadius) & ~isClosed;

    // The circle meets the curve at the start, middle and end by construction, so it is tested at
    // the quarters between them. Errors of 0.05 and 0.05 pass below, 0.1 and 0.05 don't.
    const Float4 error0 = Magnitude(curve.GetPoints((from + middle) * 0.5F) - centre) - radius;
    const Float4 error1 = Magnitude(curve.GetPoints((middle + to) * 0.5F) - centre) - radius;
    // At its very ends a span may stand still, and has no direction.
    const Float4 beside = (to - from) * 0.001F;
    const Vector2x4 start = curve.GetSlopes(from + beside);
    const Int4 turnsLittle =
        (Dot(start, curve.GetSlopes(middle)) >= 0.0F) & (Dot(start, curve.GetSlopes(to - beside)) >= 0.0F);
    const Int4 isGood = isRound & turnsLittle & (error0 * error0 + error1 * error1 <= 0.01F);
    good = GetSetLanes(isGood);
    bent = GetSetLanes(isRound & ~isGood);
}
} // namespace

static bool IsLine(const BezierCurve& curve, const BezierPiece& piece)
{
    const Vector2f chord = Normalize(piece.p1 - piece.p0);
    // 0.999 is the cosine of about 2.6 degrees.
    const auto isAlong = [&](float t) { return Dot(chord, curve.GetTangent(t)) >= 0.999F; };
    return isAlong(piece.t0) && isAlong((piece.t0 + piece.t1) * 0.5F) && isAlong(piece.t1);
}

/// Adds the span as a line if it is one, or if it is too short for anything else. Returns false if the span has to be
/// divided.
static bool AddLine(const BezierCurve& curve, const BezierPiece& span, int depth, dynamic_array<BezierPiece>& pieces)
{
    if (depth <= kMaxDepth)
    {
        const bool isClosed = AreSamePoint(span.p0, span.p1);
        // At depth 1 a middle on the same point doesn't prove a dot: with both ends at (0, 0) and
        // control points at (10, 0) and (-10, 0), the curve is back there half way.
        const bool isLoop = isClosed && (depth == 1 || !AreSamePoint(span.p0, span.mid));
        if (isLoop || (!isClosed && !IsLine(curve, span)))
            return false;
    }
    pieces.push_back({.t0 = span.t0, .t1 = span.t1, .p0 = span.p0, .mid = span.mid, .p1 = span.p1});
    return true;
}

static void ComputePieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces, int depth, float from, float to)
{
    // The whole and its halves at once.
    const float middle = (from + to) * 0.5F;
    // Lane 0 is the whole, lanes 1 and 2 are the halves. Lane 3 only fills the register and isn't
    // read.
    const ArcFits fits(curve, Float4{from, from, middle, middle}, Float4{to, middle, to, to});
    BezierPiece spans[4];
    fits.Store(spans);
    const auto add = [&](int span, int spanDepth)
    {
        if (spanDepth > kMaxDepth || !((fits.good | fits.bent) >> span & 1))
            return AddLine(curve, spans[span], spanDepth, pieces);
        // A bent span has a circle, but not a close one, so it is divided without being tried as a
        // line.
        if (fits.bent >> span & 1)
            return false;
        if (spans[span].height > 1.0F)
            SplitArcPieceBySagitta(curve, spans[span], pieces);
        else
            pieces.push_back(spans[span]);
        return true;
    };
    if (add(0, depth))
        return;
    for (const int half : {1, 2})
        if (!add(half, depth + 1))
        {
            const float start = spans[half].t0, end = spans[half].t1;
            ComputePieces(curve, pieces, depth + 2, start, (start + end) * 0.5F);
            ComputePieces(curve, pieces, depth + 2, (start + end) * 0.5F, end);
        }
}

void ComputeBezierPieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces)
{
    ComputePieces(curve, pieces, 1, 0.0F, 1.0F);
}
