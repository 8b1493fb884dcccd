#include "Runtime/Lighting/Shadows/ShadowCascades.h"

#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Math/FrustumGeometry.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>
#include <cmath>
#include <limits>

CascadeLayout::CascadeLayout(const ShadowCullData& view, int cascadeCount, int width, int height)
    : count(cascadeCount)
    , columns(cascadeCount > 1 ? 2 : 1)
    , tileWidth(width / columns)
    , tileHeight(cascadeCount > 2 ? height / 2 : height)
{
    const QualitySetting& quality = GetQualitySettings().GetCurrent();
    const Vector3f& split = quality.shadowCascade4Split;
    const float inner[] = {0, cascadeCount == 2 ? quality.shadowCascade2Split : split.x, split.y, split.z};
    std::copy_n(inner, count, fractions);
    fractions[count] = 1;
    for (int i = 0; i <= count; ++i)
        distances[i] = view.nearPlane + (view.shadowDistance - view.nearPlane) * fractions[i];
    // No shader looks for a part that isn't there.
    for (int i = count + 1; i <= kMaximumCascades; ++i)
    {
        fractions[i] = fractions[i - 1] * 1.01F;
        distances[i] = distances[i - 1] * 1.01F;
    }
}

/// Shadows are fitted to what lies this near to the camera. In space things may be millions of times as far away, or as
/// large, and single numbers would have all shadows in one place.
static float GetFittedReach(const ShadowCullData& view)
{
    return 100 * std::max(view.shadowDistance, view.nearPlane);
}

/// The view that shadows are fitted to: parts of the depth that the camera sees.
struct FittedView
{
    explicit FittedView(const ShadowCullData& view)
    {
        Matrix4x4f projection = view.projectionMatrix;
        farPlane = std::min(view.farPlane, GetFittedReach(view));
        if (farPlane < view.farPlane)
            projection.AdjustDepthRange(view.nearPlane, farPlane);
        Matrix4x4f::Invert(projection, clipToView);
    }

    float farPlane;
    Matrix4x4f clipToView;
};

/// How much farther than the shadow distance stable cascades must look, to hold all that its sphere does. In tiles of
/// a larger picture, the nearest corner sees farthest.
static float GetStableDepthScale(const ShadowCullData& view, const FittedView& fitted)
{
    float nearest = std::numeric_limits<float>::max();
    for (const float x : {-1.0F, 1.0F})
        for (const float y : {-1.0F, 1.0F})
        {
            Vector3f corner;
            if (!UnprojectPoint(fitted.clipToView, {x, y, 1}, corner))
                return 1;
            nearest = std::min(nearest, Magnitude(corner));
        }
    const float d = nearest / fitted.farPlane;
    const float a = GetShadowCullingSphereOffset(view);
    return (a + std::sqrt(a * a + (1 - a) * (1 - a) * d * d - a * a * d * d)) / (d * d);
}

static MinMaxAABB GetLightSpaceBounds(const Matrix4x4f& worldToLight, const dynamic_array<Vector3f>& points)
{
    MinMaxAABB bounds;
    for (const Vector3f& point : points)
        bounds.Encapsulate(worldToLight.MultiplyPoint3(point));
    return bounds;
}

/// The remainder, exact also far from the middle of the world.
static float GetTexelOffset(const Vector3f& axis, const Vector3f& point, float texelSize)
{
    const double place = double(axis.x) * point.x + double(axis.y) * point.y + double(axis.z) * point.z;
    return float(std::fmod(place, double(texelSize)));
}

/// Returns the sphere around a slice of the view, as the camera sees it.
static Sphere FindSliceSphere(const FittedView& fitted, float from, float to, const CascadeFit& fit)
{
    const FrustumCorners corners = InterpolateFrustumSlice(ExtractFrustumCorners(fitted.clipToView), from, to);
    return fit.hasConservativeSphere ? CalculateCornersSphere(corners, fit.sphereIterations)
                                     : CalculateFrustumSliceSphere(corners);
}

/// Returns the box around what receives shadows in a slice of the view, as the light sees it.
static MinMaxAABB FindSliceBox(const ShadowCullData& view, const FittedView& fitted, float from, float to,
                               const Matrix4x4f& lightToWorld, const Matrix4x4f& worldToLight,
                               const MinMaxAABB& receivers)
{
    const FrustumCorners corners =
        InterpolateFrustumSlice(ExtractFrustumCorners(view.cameraToWorld * fitted.clipToView), from, to);
    const Vector3f eye = view.cameraToWorld.GetPosition(), reach = Vector3f::kOne * GetFittedReach(view);
    const MinMaxAABB near(Max(receivers.m_Min, eye - reach), Min(receivers.m_Max, eye + reach));
    return GetLightSpaceBounds(worldToLight, CalculateShadowCasterPoints(corners, lightToWorld.GetAxis(2), near));
}

/// Looks from the light at a box of that size. The texels lie where they did before the camera moved.
static void LookFromLight(const Matrix4x4f& lightToWorld, Vector3f center, const Vector3f& size, float nearPlaneOffset,
                          ShadowProjection& out)
{
    const Vector3f right = lightToWorld.GetAxis(0), up = lightToWorld.GetAxis(1), forward = lightToWorld.GetAxis(2);
    center -= right * GetTexelOffset(right, center, out.texelSize.x) + up * GetTexelOffset(up, center, out.texelSize.y);
    const float halfDepth = size.z / 2;
    Matrix4x4f cameraToWorld;
    cameraToWorld.SetPositionAndBasis(center - forward * (1.2F * halfDepth), right, up, -forward);
    Matrix4x4f::Invert3DAffine(cameraToWorld, out.view);
    out.projection.SetOrtho(-size.x / 2, size.x / 2, -size.y / 2, size.y / 2,
                            0.1F * halfDepth - 10 * std::max(nearPlaneOffset, 0.0F), 2.3F * halfDepth);
}

void FitCascade(const ShadowCullData& view, const Matrix4x4f& lightToWorld, const MinMaxAABB& receivers,
                const CascadeLayout& layout, int cascade, const CascadeFit& fit, ShadowSplit& outSplit,
                ShadowProjection& out)
{
    constexpr float kNothing = 1e-5F;
    constexpr int kBorder = 10; // texels around each of several cascades
    outSplit = {
        .isEnabled = false, .zNear = view.nearPlane, .zFar = view.nearPlane, .sphere = {Vector3f::kZero, -1e9F}};
    out = ShadowProjection();
    out.viewport = {cascade % layout.columns * layout.tileWidth, cascade / layout.columns * layout.tileHeight,
                    layout.tileWidth, layout.tileHeight};

    const FittedView fitted(view);
    const float depth = fitted.farPlane - view.nearPlane;
    const float scale = fit.isStable && !fit.hasConservativeSphere ? GetStableDepthScale(view, fitted) : 1;
    const float shadowStart = view.nearPlane - view.nearOffset;
    const float shadowed = // of the depth
        (view.shadowDistance - shadowStart) * scale / (fitted.farPlane - shadowStart);
    if (!(shadowed > kNothing))
        return;
    const float from = layout.fractions[cascade] * shadowed, to = layout.fractions[cascade + 1] * shadowed;
    outSplit.zNear = view.nearPlane + depth * from;
    outSplit.zFar = view.nearPlane + depth * to;

    Matrix4x4f worldToLight;
    Matrix4x4f::Invert3DAffine(lightToWorld, worldToLight);
    MinMaxAABB box; // as the light sees it
    if (fit.isStable)
    {
        const Sphere sphere = FindSliceSphere(fitted, from, to, fit);
        outSplit.zFar = std::min(view.shadowDistance, std::abs(sphere.center.z) + sphere.radius);
        outSplit.sphere = {view.cameraToWorld.MultiplyPoint3(sphere.center), sphere.radius};
        const Vector3f center = worldToLight.MultiplyPoint3(outSplit.sphere.center);
        const Vector3f radius(sphere.radius, sphere.radius, sphere.radius);
        box = {center - radius, center + radius};
    }
    else
    {
        box = FindSliceBox(view, fitted, from, to, lightToWorld, worldToLight, receivers);
        if (box.IsEmpty())
            return;
    }

    Vector3f size = box.m_Max - box.m_Min;
    if (layout.count > 1)
    {
        size.x += size.x / float(layout.tileWidth) * kBorder;
        size.y += size.y / float(layout.tileHeight) * kBorder;
    }
    out.texelSize = Vector2f(size.x / float(layout.tileWidth), size.y / float(layout.tileHeight));
    LookFromLight(lightToWorld, lightToWorld.MultiplyPoint3((box.m_Min + box.m_Max) * 0.5F), size, fit.nearPlaneOffset,
                  out);
    outSplit.isEnabled = true;
}
