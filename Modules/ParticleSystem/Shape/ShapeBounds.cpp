#include "Modules/ParticleSystem/Shape/ShapeModule.h"
#include "Modules/ParticleSystem/TransformDirectionBounds.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr float kDegrees = 0.017453292f;

MinMaxAABB Around(const Vector3f& extent)
{
    return {-extent, extent};
}
} // namespace

Quaternionf ShapeModule::GetRotation() const
{
    return NormalizeSafe(EulerToQuaternion(rotation * kDegrees));
}

/// Where particles start, before the shape is moved.
static MinMaxAABB GetShapeBounds(const ShapeModule& shape)
{
    const float r = shape.radius.value;
    switch (shape.type)
    {
    case ParticleShapeType::kSphere:
    case ParticleShapeType::kSphereShell:
        return Around({r, r, r});
    case ParticleShapeType::kHemisphere:
    case ParticleShapeType::kHemisphereShell:
        return {{-r, -r, 0}, {r, r, r}};
    case ParticleShapeType::kConeBase:
    case ParticleShapeType::kConeShell:
        return Around({r, r, 0});
    case ParticleShapeType::kConeVolume:
    case ParticleShapeType::kConeVolumeShell:
    {
        const float end = std::sin(shape.angle * kDegrees) * shape.length + r;
        return {{-end, -end, 0}, {end, end, std::cos(shape.angle * kDegrees) * shape.length}};
    }
    case ParticleShapeType::kBox:
    case ParticleShapeType::kBoxShell:
    case ParticleShapeType::kBoxEdge:
        return Around({0.5f, 0.5f, 0.5f});
    case ParticleShapeType::kCircle:
    case ParticleShapeType::kCircleEdge:
        return Around({r, r, 0.1f});
    case ParticleShapeType::kEdge:
        return Around({r, 0.1f, 0.1f});
    case ParticleShapeType::kDonut:
        return Around({r + shape.donutRadius, r + shape.donutRadius, shape.donutRadius});
    case ParticleShapeType::kRectangle:
        return Around({0.5f, 0.5f, 0});
    case ParticleShapeType::kMesh:
    case ParticleShapeType::kMeshRenderer:
    case ParticleShapeType::kSkinnedMeshRenderer:
    case ParticleShapeType::kSprite:
    case ParticleShapeType::kSpriteRenderer:
        break;
    }
    return MinMaxAABB(shape.sourceBounds);
}

/// In which directions they go.
static MinMaxAABB GetDirectionBounds(const ShapeModule& shape)
{
    const bool isRandom = shape.randomDirectionAmount > 0;
    switch (shape.type)
    {
    case ParticleShapeType::kConeVolume:
        if (isRandom)
            break;
        [[fallthrough]];
    case ParticleShapeType::kConeBase:
    {
        const float side = std::sin(shape.angle * kDegrees);
        return {{-side, -side, 0}, {side, side, 1}};
    }
    case ParticleShapeType::kHemisphere:
        if (isRandom)
            break;
        return {{-1, -1, 0}, {1, 1, 1}};
    case ParticleShapeType::kBox:
    case ParticleShapeType::kBoxShell:
    case ParticleShapeType::kBoxEdge:
    case ParticleShapeType::kRectangle:
    case ParticleShapeType::kSprite:
    case ParticleShapeType::kSpriteRenderer:
        if (isRandom)
            break;
        return {Vector3f::kZero, {0, 0, 1}};
    case ParticleShapeType::kEdge:
        if (isRandom)
            break;
        return {Vector3f::kZero, {0, 1, 0}};
    case ParticleShapeType::kSphereShell: // these emit nothing
    case ParticleShapeType::kHemisphereShell:
    case ParticleShapeType::kConeShell:
    case ParticleShapeType::kConeVolumeShell:
    case ParticleShapeType::kCircleEdge:
        return {Vector3f::kZero, Vector3f::kZero};
    default:
        break;
    }
    return Around(Vector3f::kOne);
}

MinMaxAABB ShapeModule::CalculateBounds(const Vector3f& emitterScale, Vector2f distances) const
{
    const Quaternionf turned = GetRotation();
    Matrix4x4f matrix;
    matrix.SetTRS(position, turned, scale);
    const MinMaxAABB shape = TransformMinMaxAABBCorners(GetShapeBounds(*this), matrix);
    MinMaxAABB box; // a mirrored emitter exchanges the corners
    box.Encapsulate(Scale(shape.m_Min, emitterScale));
    box.Encapsulate(Scale(shape.m_Max, emitterScale));

    if (randomDirectionAmount > 0 && type != ParticleShapeType::kConeBase)
        distances = {std::abs(distances.x), std::abs(distances.y)};
    matrix.SetTRS(Vector3f::kZero, turned, Vector3f::kOne);
    const MinMaxAABB directions = TransformMinMaxAABBCorners(GetDirectionBounds(*this), matrix);
    box.m_Min = Min(box.m_Min + directions.m_Min * distances.y, box.m_Min);
    box.m_Max = Max(box.m_Max + directions.m_Max * distances.y, box.m_Max);
    box.Encapsulate(directions.m_Min * distances.x);
    box.Encapsulate(directions.m_Max * distances.x);
    return box;
}
