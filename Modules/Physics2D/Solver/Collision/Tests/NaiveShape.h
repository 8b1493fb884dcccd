#pragma once

#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"

#include <algorithm>
#include <complex>
#include <memory>
#include <random>
#include <vector>

/// A shape's core as plain points in the world, and measurements that try everything.
struct NaiveShape
{
    using Point = std::complex<double>;

    static Point ToPoint(const Vector2f& v) { return Point(v.x, v.y); }
    static double CrossOf(Point a, Point b) { return (std::conj(a) * b).imag(); }
    static double DotOf(Point a, Point b) { return (std::conj(a) * b).real(); }

    NaiveShape(const Shape2D& shape, const Transform2D& transform) : radius(shape.radius)
    {
        const auto add = [&](const Vector2f& v) { core.push_back(ToPoint(transform.Apply(v))); };
        if (auto* circle = dynamic_cast<const CircleShape2D*>(&shape))
            add(circle->center);
        else if (auto* edge = dynamic_cast<const EdgeShape2D*>(&shape))
            add(edge->vertex1), add(edge->vertex2);
        else if (auto* capsule = dynamic_cast<const CapsuleShape2D*>(&shape))
            add(capsule->vertex1), add(capsule->vertex2);
        else if (auto* chain = dynamic_cast<const ChainShape2D*>(&shape))
            add(chain->vertices[0]), add(chain->vertices[1]);
        else if (auto* polygon = dynamic_cast<const PolygonShape2D*>(&shape))
            for (int32_t i = 0; i < polygon->count; ++i)
                add(polygon->vertices[i]);
    }

    bool Contains(Point p) const
    {
        for (size_t i = 0; i < core.size(); ++i)
            if (CrossOf(core[(i + 1) % core.size()] - core[i], p - core[i]) < 0)
                return false;
        return core.size() > 2;
    }

    /// The way from the core to the point.
    Point GetWayTo(Point p) const
    {
        if (Contains(p))
            return 0;
        Point shortest = p - core[0];
        for (size_t i = 0; i < core.size(); ++i)
        {
            const Point edge = core[(i + 1) % core.size()] - core[i];
            const double t = edge == 0.0 ? 0 : std::clamp(DotOf(edge, p - core[i]) / std::norm(edge), 0.0, 1.0);
            const Point way = p - (core[i] + t * edge);
            if (std::norm(way) < std::norm(shortest))
                shortest = way;
        }
        return shortest;
    }

    /// The shortest way from this core to the other; 0 when they overlap.
    Point GetWayTo(const NaiveShape& other) const
    {
        for (size_t i = 0; i < core.size(); ++i)
            for (size_t j = 0; j < other.core.size(); ++j)
            {
                const Point a = core[i], b = core[(i + 1) % core.size()];
                const Point c = other.core[j], d = other.core[(j + 1) % other.core.size()];
                if (CrossOf(b - a, c - a) * CrossOf(b - a, d - a) < 0 &&
                    CrossOf(d - c, a - c) * CrossOf(d - c, b - c) < 0)
                    return 0;
            }
        Point shortest = GetWayTo(other.core[0]);
        for (const Point p : other.core)
            if (const Point way = GetWayTo(p); std::norm(way) < std::norm(shortest))
                shortest = way;
        for (const Point p : core)
            if (const Point way = -other.GetWayTo(p); std::norm(way) < std::norm(shortest))
                shortest = way;
        return shortest;
    }

    std::vector<Point> core;
    double radius;
};

/// Shapes of all kinds, of about the size of 1.
class RandomShapes
{
public:
    static constexpr int kKindCount = 6; ///< those of Shape2D, and rounded polygons

    float Get(float lowest, float highest) { return std::uniform_real_distribution<float>(lowest, highest)(m_Random); }
    Vector2f GetPoint(float reach) { return Vector2f(Get(-reach, reach), Get(-reach, reach)); }
    Transform2D GetTransform(float reach)
    {
        Transform2D transform;
        transform.position = GetPoint(reach);
        transform.rotation = Rotation2D(Get(-10, 10));
        return transform;
    }
    std::unique_ptr<Shape2D> Make(int kind)
    {
        const Vector2f a = GetPoint(1);
        const Vector2f b = a + Rotation2D(Get(0, 7)).Apply(Vector2f(Get(0.3F, 1.5F), 0));
        switch (kind)
        {
        case Shape2D::kCircle:
            return std::make_unique<CircleShape2D>(Get(0.1F, 1), a);
        case Shape2D::kEdge:
            return std::make_unique<EdgeShape2D>(a, b, 0.01F);
        case Shape2D::kCapsule:
            return std::make_unique<CapsuleShape2D>(a, b, Get(0.1F, 1));
        case Shape2D::kChain:
        {
            auto chain = std::make_unique<ChainShape2D>();
            const Vector2f points[] = {a, b};
            chain->CreateChain(points, 2);
            return chain;
        }
        default:
            auto polygon = std::make_unique<PolygonShape2D>();
            Vector2f points[8];
            const int32_t count = 3 + int32_t(m_Random() % 6);
            for (int32_t i = 0; i < count; ++i)
                points[i] = a + Rotation2D(6.28F * (float(i) + Get(0, 0.6F)) / float(count)).Apply(Vector2f(1, 0));
            polygon->Set(points, count);
            if (kind != Shape2D::kPolygon)
                polygon->radius = Get(0.05F, 0.5F);
            return polygon;
        }
    }

private:
    std::mt19937 m_Random{7};
};
