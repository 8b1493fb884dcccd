#pragma once

#include "Modules/UIToolkit/Painter/PathCommand.h"
#include "Modules/UIToolkit/Painter/Vector2x4.h"
#include "Runtime/Core/DynamicArray.h"

#include <cmath>

/// A part of a curve that is as good as an arc or a line. Its points count from the curve's origin.
struct BezierPiece
{
    bool IsArc() const { return radius > 0.0F; }
    float GetLength() const;

    float t0 = 0.0F; ///< where it begins on the curve, from 0 to 1
    float t1 = 0.0F;
    Vector2f p0{0.0F, 0.0F};
    Vector2f mid{0.0F, 0.0F};
    Vector2f p1{0.0F, 0.0F};
    Vector2f centre{0.0F, 0.0F}; ///< set only for arcs, as are the next ones
    float radius = 0.0F;
    float height = 0.0F; ///< above the chord
};

/// Four pieces side by side, which are computed at once.
struct FourBezierPieces
{
    FourBezierPieces() = default; // not initialised
    FourBezierPieces(const BezierPiece& a, const BezierPiece& b, const BezierPiece& c, const BezierPiece& d);
    void Store(BezierPiece (&pieces)[4]) const;

    Float4 t0, t1;
    Vector2x4 p0, mid, p1, centre;
    Float4 radius, height;
};

/// A path's curve as a polynomial, which is quick to ask, for four places at once.
class BezierCurve
{
public:
    explicit BezierCurve(const PathCommand& command);

    Vector2x4 GetPoints(Float4 t) const { return ((m_A * t + m_B) * t + m_C) * t + m_Start; }
    Vector2f GetPoint(float t) const { return GetPoints(Splat(t)).Get(0); }

    /// Returns the slopes at four places. They may have any length.
    Vector2x4 GetSlopes(Float4 t) const { return (m_SlopeA * t + m_SlopeB) * t + m_C; }
    /// Returns the directions at four places, which have the length 1. There is one even where control points fall
    /// together.
    Vector2x4 GetTangents(Float4 t) const
    {
        const Vector2x4 slopes = GetSlopes(t);
        const Float4 squares = SqrMagnitude(slopes);
        Vector2x4 tangents = slopes / SquareRoot(squares);
        if (const uint32_t standstills = GetSetLanes(squares <= m_TooShort))
            for (int i = 0; i < 4; ++i)
                if (standstills >> i & 1)
                    tangents.Set(i, GetTangentOfStandstill(t[i]));
        return tangents;
    }
    Vector2f GetTangent(float t) const { return GetTangents(Splat(t)).Get(0); }

private:
    Vector2f GetTangentOfStandstill(float t) const;

    // Each holds the same vector four times.
    Vector2x4 m_A, m_B, m_C, m_Start;
    Vector2x4 m_SlopeA, m_SlopeB;
    float m_TooShort; ///< squares of slopes up to this may be rounding errors
};

/// Divides the whole curve into pieces, and appends them.
void ComputeBezierPieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces);

/// Returns the direction of the piece at its start or its end.
Vector2f PieceEndTangent(const BezierPiece& piece, const BezierCurve& curve, bool atStart);
