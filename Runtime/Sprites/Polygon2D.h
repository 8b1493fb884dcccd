#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"

class Sprite;

/// A closed line: the last point joins the first.
using Path2D = dynamic_array<Vector2f>;
using PathList2D = dynamic_array<Path2D>;

/// The closed paths of a 2D collider, in the space of its game object.
///
///     Polygon2D polygon;
///     polygon.GenerateFromSprite(*sprite, Vector2f::kZero, 200, true, 0.25F);
///     for (const Path2D& path : polygon.GetPaths()) ...
///
/// For one thread at a time. Colliders call ZeroNonFinitePoints after each change that comes from outside.
class Polygon2D
{
public:
    Polygon2D() = default;
    explicit Polygon2D(MemLabelId label) : m_Paths(label) {}

    const PathList2D& GetPaths() const { return m_Paths; }
    PathList2D& GetPaths() { return m_Paths; }
    int32_t GetPathCount() const { return int32_t(m_Paths.size()); }
    const Path2D& GetPath(int32_t index) const { return m_Paths[index]; }

    /// Makes it a single path.
    void SetPoints(const Vector2f* points, size_t count);
    /// New paths are empty. Negative counts mean 0.
    void SetPathCount(int32_t count);
    /// In a polygon without paths, number 0 makes the first. Other numbers that don't exist are an error in the log.
    void SetPath(int32_t index, const Path2D& points);
    void CopyFrom(const Polygon2D& other);

    /// Takes the sprite's own physics shape; if it has none, what its pixels show.
    void GenerateFromSprite(Sprite& sprite, const Vector2f& offset, uint8_t alphaTolerance, bool holeDetection,
                            float detail);
    /// The corners lie on an ellipse, from the top on, counter-clockwise.
    void GenerateRegularPolygon(int32_t sides, const Vector2f& scale, const Vector2f& offset);
    /// Adds the corners of a square from -1 to 1 to the first path.
    void SetDefaultSquare();

    /// Moves points to the origin whose coordinates are no finite numbers.
    void ZeroNonFinitePoints();

    static const char* GetTypeString() { return "Polygon2D"; }
    static const NativeTypeRecord& GetClassType() { return GetValueType(kPolygon2DType); }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Paths, "m_Paths");
    }

private:
    Path2D& MakeSinglePath();

    PathList2D m_Paths;
};

/// Tells polygon colliders to take this shape.
inline MessageIdentifier kOnSetPolygon2D("OnSetPolygon2D", 0, "Polygon2D");
