/*
 * Works out a box around the places that particles can reach from a shape. CalculateBounds takes
 * the box of starting places, widens it, moves it by the shape and the emitter's scale, and adds
 * the box of directions multiplied by the distances travelled. The shape and direction boxes
 * mirror what the ShapeEmitter functions do, so a change to one of those needs a matching change
 * here.
 */
#include "Modules/ParticleSystem/Shape/ShapeModule.h"
#include "Modules/ParticleSystem/TransformDirectionBounds.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <cmath>

namespace
{
MinMaxAABB Around(const Vector3f& extent)
{
    return {-extent, extent};
}
} // namespace

Quaternionf ShapeModule::GetRotation() const
{
    // ShapeEmitter builds its matrix from this rotation too, so the box and the particles turn
    // alike.
    return NormalizeSafe(EulerToQuaternion(rotation * kDegreesToRadians));
}

/// The box in which particles start, before the shape is moved.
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
        // A particle on the rim moves up to the full length along its slanted direction. With an
        // angle of 30 degrees, length 4 and radius 1, the far end reaches 0.5 * 4 + 1 = 3.
        const float end = std::sin(shape.angle * kDegreesToRadians) * shape.length + r;
        return {{-end, -end, 0}, {end, end, shape.length}}; // those in the middle go straight on
    }
    case ParticleShapeType::kBox:
    case ParticleShapeType::kBoxShell:
    case ParticleShapeType::kBoxEdge:
        return Around({0.5F, 0.5F, 0.5F});
    case ParticleShapeType::kCircle:
    case ParticleShapeType::kCircleEdge:
        // Particles start at z = 0 here; the 0.1 just gives the box some thickness.
        return Around({r, r, 0.1F});
    case ParticleShapeType::kEdge:
        return Around({r, 0.1F, 0.1F});
    case ParticleShapeType::kDonut:
        // The tube lies around a ring of radius r: with r = 2 and a donutRadius of 0.5, the box
        // reaches 2.5 sideways and 0.5 along z.
        return Around({r + shape.donutRadius, r + shape.donutRadius, shape.donutRadius});
    case ParticleShapeType::kRectangle:
        return Around({0.5F, 0.5F, 0});
    case ParticleShapeType::kMesh:
    case ParticleShapeType::kMeshRenderer:
    case ParticleShapeType::kSkinnedMeshRenderer:
    case ParticleShapeType::kSprite:
    case ParticleShapeType::kSpriteRenderer:
        break;
    }
    return MinMaxAABB(shape.sourceBounds);
}

static bool IsEven(const Vector3f& scale)
{
    // Scales that mirror or flatten do not count as even: (2, 2, 2) does, (-1, -1, -1) and (0, 0,
    // 0) do not.
    return scale.x > 0 && scale.x == scale.y && scale.y == scale.z;
}

/// The directions in which particles go, before the shape is turned.
static MinMaxAABB GetDirectionBounds(const ShapeModule& shape, bool isScaledEvenly)
{
    // kConeBase is left out because EmitConeBase keeps its random directions within the cone, so
    // the narrower box below still holds.
    if (shape.randomDirectionAmount > 0 && shape.type != ParticleShapeType::kConeBase)
        return Around(Vector3f::kOne);
    // An uneven scale bends directions away from those the shape gave, so the narrow boxes below
    // would be too small.
    if (shape.sphericalDirectionAmount > 0 || !IsEven(shape.scale) || !isScaledEvenly)
        return Around(Vector3f::kOne);
    switch (shape.type)
    {
    case ParticleShapeType::kConeVolume:
    case ParticleShapeType::kConeBase:
    {
        const float side = std::sin(shape.angle * kDegreesToRadians);
        return {{-side, -side, 0}, {side, side, 1}};
    }
    case ParticleShapeType::kBox:
    case ParticleShapeType::kBoxShell:
    case ParticleShapeType::kBoxEdge:
    case ParticleShapeType::kRectangle:
        return {Vector3f::kZero, {0, 0, 1}};
    case ParticleShapeType::kEdge:
        return {Vector3f::kZero, {0, 1, 0}};
    default:
        return Around(Vector3f::kOne);
    }
}

MinMaxAABB ShapeModule::CalculateBounds(const Matrix3x3f& emitterScale, Vector2f distances) const
{
    const Quaternionf turned = GetRotation();
    const bool isScaledEvenly =
        IsEven(Vector3f(emitterScale.Get(0, 0), emitterScale.Get(1, 1), emitterScale.Get(2, 2)));
    // This goes by the order of the enumerators: types from kMeshRenderer on get the margin for
    // the normal offset as well.
    const bool isMesh = type == ParticleShapeType::kMesh || type >= ParticleShapeType::kMeshRenderer;
    // Added before the matrix is applied, as the emitter also shifts positions before it scales
    // them. The offset may point inwards, hence its absolute value.
    const Vector3f margin = Vector3f::kOne * (randomPositionAmount + (isMesh ? std::abs(meshNormalOffset) : 0));
    const MinMaxAABB start = GetShapeBounds(*this);
    Matrix4x4f matrix;
    matrix.SetTRS(position, turned, scale);
    const MinMaxAABB box =
        TransformMinMaxAABBCorners({start.m_Min - margin, start.m_Max + margin}, Matrix4x4f(emitterScale) * matrix);

    matrix.SetTRS(Vector3f::kZero, turned, Vector3f::kOne);
    const MinMaxAABB directions = TransformMinMaxAABBCorners(GetDirectionBounds(*this, isScaledEvenly), matrix);
    // Starts as a point at zero, so particles that have not moved stay inside. Directions from 0
    // to 1 with distances of -2 and 5 give a way from -2 to 5.
    MinMaxAABB ways(Vector3f::kZero, Vector3f::kZero);
    for (const float distance : {distances.x, distances.y})
    {
        ways.Encapsulate(directions.m_Min * distance);
        ways.Encapsulate(directions.m_Max * distance);
    }
    return {box.m_Min + ways.m_Min, box.m_Max + ways.m_Max};
}
