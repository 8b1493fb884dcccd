#include "Modules/Physics2D/Colliders/ShapeHash2D.h"

#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"

#include <xxhash.h>

static uint32_t HashVertices(float radius, const Vector2f* vertices, int32_t count, uint32_t hash)
{
    if (count == 0)
        return hash;
    return XXH32(vertices, size_t(count) * sizeof(Vector2f), XXH32(&radius, sizeof(radius), hash));
}

uint32_t HashShape(const Shape2D& shape, uint32_t hash)
{
    switch (shape.type)
    {
    case Shape2D::kPolygon:
    {
        const auto& polygon = static_cast<const PolygonShape2D&>(shape);
        return HashVertices(polygon.radius, polygon.vertices, polygon.count, hash);
    }
    case Shape2D::kChain:
    {
        const auto& chain = static_cast<const ChainShape2D&>(shape);
        return HashVertices(chain.radius, chain.vertices.data(), chain.GetVertexCount(), hash);
    }
    case Shape2D::kCircle:
    {
        const struct
        {
            int32_t type;
            float radius;
            Vector2f center;
        } data = {shape.type, shape.radius, static_cast<const CircleShape2D&>(shape).center};
        return XXH32(&data, sizeof(data), hash);
    }
    case Shape2D::kCapsule:
    {
        const auto& capsule = static_cast<const CapsuleShape2D&>(shape);
        const struct
        {
            int32_t type;
            float radius;
            Vector2f centers[2];
        } data = {shape.type, shape.radius, {capsule.vertex1, capsule.vertex2}};
        return XXH32(&data, sizeof(data), hash);
    }
    case Shape2D::kEdge: // colliders have none: their lines are chains
    case Shape2D::kTypeCount:
        break;
    }
    return hash;
}
