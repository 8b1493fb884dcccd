#include "Modules/SpriteShape/SpriteShapeUtility.h"

#include "Modules/SpriteShape/SpriteShapeBuilder.h"
#include "Modules/SpriteShape/SpriteShapeRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>
#include <cmath>

PPtr<Texture2D> SpriteShapeUtility::GetFillTexture(const ScriptShapeParameters& parameters)
{
    return PPtr<Texture2D>(parameters.fillTexture ? GetInstanceIDFromScriptingWrapper(parameters.fillTexture) : 0);
}

// --- Checks ---

static ScriptingExceptionPtr CheckTextures(const dynamic_array<PPtr<Sprite>>& sprites)
{
    for (const Sprite* sprite : sprites)
        if (sprite && sprite->GetRenderData().IsTextureless())
            return CreateArgumentException("(%s) is textureless sprite (Vector Graphics). This is not supported by "
                                           "SpriteShape.",
                                           sprite->GetName());
    return nullptr;
}

static ScriptingExceptionPtr CheckShape(const ScriptShape& shape)
{
    constexpr uint32_t kLeastDetail = 4, kMostDetail = 32;
    if (const ScriptingExceptionPtr exception = CheckTextures(shape.sprites))
        return exception;
    if (shape.metaData.size() != shape.points.size())
        return CreateArgumentException("metaData array size (%u) must match points array size (%u).",
                                       uint32_t(shape.metaData.size()), uint32_t(shape.points.size()));
    const uint32_t detail = shape.parameters.splineDetail;
    if (detail < kLeastDetail || detail > kMostDetail)
        return CreateArgumentException("shapeParams.splineDetail (%u) must be within 4 - 32.", detail);
    if (shape.corners.size() > SpriteShapeBuilder::kCornerCount)
        return CreateArgumentException("corners array (%u) cannot contain more than 8 elements.",
                                       uint32_t(shape.corners.size()));
    return CheckTextures(shape.corners);
}

// --- For the builder ---

static SpriteShapeBuildSettings GetSettings(const ScriptShapeParameters& parameters)
{
    constexpr uint32_t kUsualPixelsPerUnit = 100;
    SpriteShapeBuildSettings settings;
    settings.isClosed = parameters.isClosed;
    settings.hasCorners = !parameters.noCorners;
    settings.stretchTiles = parameters.stretchTiles;
    settings.useSpriteBorders = parameters.useSpriteBorders;
    settings.detail = parameters.splineDetail;
    settings.cornerAngleThreshold = parameters.cornerAngleThreshold;
    settings.bevelAngleLimit = parameters.bevelAngleLimit;
    settings.bevelFraction = parameters.bevelFraction;
    settings.fillOffset = parameters.fillOffset;
    const Texture2D* const texture = SpriteShapeUtility::GetFillTexture(parameters);
    if (!texture)
        return settings;
    settings.hasFill = true;
    const float angle = QuaternionToEuler(parameters.transform.GetRotation()).z;
    const Vector3f origin = parameters.transform.GetPosition();
    const uint32_t given = parameters.fillPixelsPerUnit;
    const auto pixelsPerUnit = float(given != 0 ? given : kUsualPixelsPerUnit);
    settings.fillXAxis = Vector2f(std::cos(angle), std::sin(angle));
    settings.fillYAxis = TurnLeft(settings.fillXAxis);
    settings.fillOrigin = Vector2f(origin.x, origin.y);
    settings.fillSize = Vector2f(float(texture->GetDataWidth()), float(texture->GetDataHeight())) / pixelsPerUnit;
    return settings;
}

static ShapeBuildPoint GetPoint(const ScriptControlPoint& point, const ScriptPointMetaData& metaData)
{
    const auto flatten = [](const Vector3f& v) { return Vector2f(v.x, v.y); };
    return {.position = flatten(point.position),
            .leftTangent = flatten(point.leftTangent),
            .rightTangent = flatten(point.rightTangent),
            .depth = point.position.z,
            .mode = ShapeBuildPoint::Mode(point.mode),
            .height = metaData.height != 0 ? metaData.height : 1,
            .bevelAngleLimit = metaData.bevelAngleLimit,
            .bevelFraction = metaData.bevelFraction,
            .spriteVariant = metaData.spriteVariant,
            .isCorner = metaData.isCorner != 0};
}

/// Adds the sprites that the range names.
static ShapeAngleRange GetAngleRange(const ScriptAngleRange& range, const dynamic_array<PPtr<Sprite>>& sprites,
                                     dynamic_array<ShapeSpriteInfo>& edges)
{
    constexpr float kQuarterTurn = 90; // between what scripts and the builder call 0
    constexpr uint32_t kMostSprites = 64;
    if ((range.start == 0 && range.end == 0) || !range.sprites)
        return {};
    const size_t first = edges.size();
    const auto* const numbers = GetScriptingArrayElements<int32_t>(range.sprites);
    for (uint32_t i = 0; i < std::min(GetScriptingArrayLength(range.sprites), kMostSprites); ++i)
        if (size_t(numbers[i]) < sprites.size())
            edges.push_back(ShapeSpriteInfo(sprites[numbers[i]]));
    return {.start = std::min(range.start, range.end) + kQuarterTurn,
            .end = std::max(range.start, range.end) + kQuarterTurn,
            .spriteCount = uint32_t(edges.size() - first)};
}

static SpriteShapeBuilder MakeBuilder(const ScriptShape& shape)
{
    dynamic_array<ShapeBuildPoint> points(kMemTempAlloc);
    for (size_t i = 0; i < shape.points.size(); ++i)
        points.push_back(GetPoint(shape.points[i], shape.metaData[i]));
    dynamic_array<ShapeAngleRange> ranges(kMemTempAlloc);
    dynamic_array<ShapeSpriteInfo> edges(kMemTempAlloc), corners(kMemTempAlloc);
    for (const ScriptAngleRange& range : shape.angleRanges)
        ranges.push_back(GetAngleRange(range, shape.sprites, edges));
    if (shape.corners.size() == SpriteShapeBuilder::kCornerCount)
        for (const PPtr<Sprite>& corner : shape.corners)
            corners.push_back(ShapeSpriteInfo(corner));
    return SpriteShapeBuilder(GetSettings(shape.parameters), points, ranges, edges, corners);
}

// --- The calls ---

dynamic_array<int32_t> SpriteShapeUtility::Generate(Mesh* mesh, const ScriptShape& shape,
                                                    ScriptingExceptionPtr* exception)
{
    *exception = CheckShape(shape);
    if (!*exception && !mesh)
        *exception = CreateArgumentException("outMesh cannot be null.");
    if (*exception)
        return {};
    SpriteShapeBuilder builder = MakeBuilder(shape);
    dynamic_array<int32_t> parts;
    if (!builder.IsEmpty())
    {
        builder.Build();
        parts = builder.WriteMesh(mesh->UnshareMeshData());
    }
    mesh->SetChannelsDirty(mesh->GetAvailableChannels(), Mesh::kIndicesChanged);
    mesh->UploadMeshData(false);
    return parts;
}

void SpriteShapeUtility::GenerateSpriteShape(SpriteShapeRenderer* renderer, const ScriptShape& shape,
                                             ScriptingExceptionPtr* exception)
{
    *exception = CheckShape(shape);
    if (!*exception && !renderer)
        *exception = CreateArgumentException("renderer cannot be null.");
    if (*exception)
        return;
    dynamic_array<PPtr<Sprite>> sprites = shape.sprites;
    sprites.insert(sprites.end(), shape.corners.begin(), shape.corners.end());
    renderer->SetTextures(GetFillTexture(shape.parameters), sprites);
    renderer->SetGeometry(MakeBuilder(shape));
}
