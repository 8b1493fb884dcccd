#pragma once

#include "Modules/UIToolkit/Painter/PathCommand.h"
#include "Runtime/Core/DynamicArray.h"

#include <cmath>

/// A part of a curve that is as good as an arc or a line. Its points count from the curve's origin.
struct BezierPiece
{
    float t0 = 0.0F; ///< on the curve, from 0 to 1
    float t1 = 0.0F;
    Vector2f p0{0.0F, 0.0F};
    Vector2f mid{0.0F, 0.0F};
    Vector2f p1{0.0F, 0.0F};
    Vector2f centre{0.0F, 0.0F};
    float radius = 0.0F;
    bool isArc = false;

    // For strokes.
    bool offsetsCross = false; ///< the inner edge is a point
    bool collapsed = false;    ///< turns too much, and is a dot
    bool turnsLeft = false;
    Vector2f outerStart{0.0F, 0.0F};
    Vector2f outerEnd{0.0F, 0.0F};
    Vector2f innerEnd{0.0F, 0.0F};
    Vector2f innerStart{0.0F, 0.0F};

    float GetLength() const;
};

/// A path's curve as a polynomial, which is quick to ask.
class BezierCurve
{
public:
    explicit BezierCurve(const PathCommand& command);

    Vector2f GetPoint(float t) const { return ((m_A * t + m_B) * t + m_C) * t + m_Start; }
    /// There is one where control points fall together, too.
    Vector2f GetTangent(float t) const
    {
        const Vector2f tangent = (3.0F * m_A * t + 2.0F * m_B) * t + m_C;
        const float square = SqrMagnitude(tangent);
        return square > kTooShort ? tangent / std::sqrt(square) : GetTangentOfStandstill(t);
    }

private:
    static constexpr float kTooShort = 1e-5F * 1e-5F;

    Vector2f GetTangentOfStandstill(float t) const;

    Vector2f m_A, m_B, m_C;
    Vector2f m_Start;
};

/// Appends the pieces of the whole curve.
void ComputeBezierPieces(const BezierCurve& curve, dynamic_array<BezierPiece>& pieces);

/// The direction of the piece.
Vector2f PieceEndTangent(const BezierPiece& piece, const BezierCurve& curve, bool atStart);
