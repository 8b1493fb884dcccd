#pragma once

#include "Runtime/Math/Rectf.h"
#include "Runtime/Sprites/Polygon2D.h"

/// Leaves out corners of an outline, the cheapest first. A notch is closed by a straight line. Where that would cut
/// into what is solid, the two neighbours move outwards, until their line runs through the corner that goes.
///
///     simplifier.Simplify(path, vertexCount / 2, min, max);
///
/// The object may be used again, and keeps its memory.
class OutlineSimplifier
{
public:
    /// Removes points until so many are left, or none can go without a crossing, or the outline would no longer fill
    /// its bounds.
    void Simplify(Path2D& path, size_t leastCount, const Vector2f& min, const Vector2f& max);

private:
    struct Vertex
    {
        Vector2f normal = Vector2f::kZero;
        bool isNotch = false;
        float inheritedCost = 0; ///< of neighbours that are gone
        float cost = 0;          ///< twice the area that is added without it. Below 0: it stays.
        float push = 0;          ///< how far the neighbours move
    };

    static constexpr size_t kAfterRing = 4;

    uint32_t Wrap(int64_t index) const;
    void CloseRing();
    void Update(uint32_t index);
    void ComputeConvexCost(uint32_t index);
    bool Crosses(const Vector2f& from, const Vector2f& to) const;
    bool FillsBoundsWithout(uint32_t index, const Vector2f& min, const Vector2f& max) const;
    bool RemoveCheapestVertex(const Vector2f& min, const Vector2f& max);

    dynamic_array<Vertex> m_Vertices{kMemTempAlloc};
    dynamic_array<Vector2f> m_Positions{kMemTempAlloc}; // of the vertices, then the first one again and again
    dynamic_array<uint32_t> m_Changed{kMemTempAlloc};
};

/// Points away from what is solid; zero where there is no direction.
Vector2f ComputeOutlineNormal(const Vector2f& before, const Vector2f& vertex, const Vector2f& after);
