#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <span>

class Mesh;
class Sprite;
class SpriteShapeRenderer;
class Texture2D;

// The description of a shape, in the layout of scripts.

struct ScriptShapeParameters
{
    Matrix4x4f transform; ///< of the fill texture: only how it is turned and where it begins
    ScriptingObjectPtr fillTexture;
    uint32_t fillPixelsPerUnit; ///< 0: 100
    uint32_t splineDetail;
    float cornerAngleThreshold;
    float fillOffset;
    float bevelAngleLimit;
    float bevelFraction;
    uint8_t isClosed; ///< like the others, true when not 0
    uint8_t noCorners;
    uint8_t stretchTiles;
    uint8_t useSpriteBorders;
    uint8_t unused;
};
static_assert(sizeof(ScriptShapeParameters) == 104);

struct ScriptControlPoint
{
    Vector3f position;
    Vector3f leftTangent;
    Vector3f rightTangent;
    int32_t mode;
};
static_assert(sizeof(ScriptControlPoint) == 40);

/// The rest of a control point.
struct ScriptPointMetaData
{
    float height; ///< 0: 1
    float bevelAngleLimit;
    float bevelFraction;
    uint32_t spriteVariant;
    uint8_t isCorner;
};
static_assert(sizeof(ScriptPointMetaData) == 20);

struct ScriptAngleRange
{
    float start; ///< the direction of the line in degrees: 0 is to the right, 90 is down
    float end;
    uint32_t order;
    ScriptingArrayPtr sprites; ///< numbers of sprites
};
static_assert(sizeof(ScriptAngleRange) == 24);

/// Everything that scripts say about a shape.
struct ScriptShape
{
    const ScriptShapeParameters& parameters;
    std::span<const ScriptControlPoint> points;
    std::span<const ScriptPointMetaData> metaData; ///< one for each point
    std::span<const ScriptAngleRange> angleRanges;
    dynamic_array<PPtr<Sprite>> sprites;
    dynamic_array<PPtr<Sprite>> corners; ///< count only when there are 8
};

/// Makes shapes for scripts. Wrong arguments raise an exception, and change nothing. Main thread only.
namespace SpriteShapeUtility
{
PPtr<Texture2D> GetFillTexture(const ScriptShapeParameters& parameters);

/// Makes the mesh at once. Returns the number of the sprite that each part of it shows: 0 is the inside, then come the
/// sprites of the angle ranges, in their order, then the corners.
dynamic_array<int32_t> Generate(Mesh* mesh, const ScriptShape& shape, ScriptingExceptionPtr* exception);
/// Makes the shape in a job.
void GenerateSpriteShape(SpriteShapeRenderer* renderer, const ScriptShape& shape, ScriptingExceptionPtr* exception);
} // namespace SpriteShapeUtility
