#pragma once

#include "Modules/UIToolkit/Painter/PathCommand.h"
#include "Runtime/Core/DynamicArray.h"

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

/// Appends the pieces of the whole curve.
void ComputeBezierPieces(const PathCommand& curve, dynamic_array<BezierPiece>& pieces);

/// The direction of the curve. It has one where control points fall together, too.
Vector2f BezierTangent(const PathCommand& curve, float t);
/// The direction of the piece.
Vector2f PieceEndTangent(const BezierPiece& piece, const PathCommand& curve, bool atStart);
