#pragma once

#include "Runtime/Lighting/Culling/ShadowSplits.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Math/Vector2f.h"

struct ShadowCullData;

constexpr int kMaximumCascades = 4;

/// Leads from a light to a part of its shadow map.
struct ShadowProjection
{
    Matrix4x4f view = Matrix4x4f::identity;
    Matrix4x4f projection = Matrix4x4f::identity;
    RectInt viewport = {0, 0, 0, 0};
    Vector2f texelSize = Vector2f(0, 0); ///< in the world
};

/// How a directional light's shadow map is divided: its near parts have as many texels as its far ones.
struct CascadeLayout
{
    /// `width` and `height` are those of the map.
    CascadeLayout(const ShadowCullData& view, int cascadeCount, int width, int height);

    int count;
    int columns;
    int tileWidth, tileHeight;
    float fractions[kMaximumCascades + 1]; ///< where each part begins, between the camera and the end of all shadows
    float distances[kMaximumCascades + 1];
};

/// How a cascade encloses its part of the view.
struct CascadeFit
{
    /// Stable cascades hold a sphere, and move in whole texels, so that their edges don't crawl when the camera turns.
    /// Others fit as closely as they can.
    bool isStable;
    float nearPlaneOffset; ///< what stands that much nearer to the light throws its shadow, too
    /// With this, the sphere of a stable cascade holds the corners of any frustum, also of one that isn't symmetrical.
    bool hasConservativeSphere = false;
    int32_t sphereIterations = 0; ///< of that sphere: the more, the smaller
};

/// Looks at one part of the view from the light. `receivers` are what shadows fall on. The split is disabled when it
/// has nothing to show.
void FitCascade(const ShadowCullData& view, const Matrix4x4f& lightToWorld, const MinMaxAABB& receivers,
                const CascadeLayout& layout, int cascade, const CascadeFit& fit, ShadowSplit& outSplit,
                ShadowProjection& out);
