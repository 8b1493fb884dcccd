/*
 * Sorts the casters of a light into the splits or cube faces of its shadow, and tells renderers
 * that they will be drawn. Each caster gets a mask with one bit for each split or face, from
 * spheres and planes for directional lights and from the sides of six views for point lights.
 * BuildFaceCasterLists turns such masks into lists. Masks run parallel to the casters, not to the
 * nodes. The planes may also be stored in the view's ShadowCullData, where those of the next light
 * overwrite them.
 */
#include "Runtime/Lighting/Culling/ShadowSplits.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Lighting/Culling/ShadowCasterCulling.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/SharedLightData.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Ray.h"

#include <algorithm>
#include <cmath>

// --- Directional lights ---

namespace
{
/// A split as casters are tested against it.
struct SplitRecord
{
    // The split's own bit in the mask. Disabled splits have no record, so it can't be derived from
    // the record's index.
    uint8_t bit;
    Sphere sphere;
    Vector3f lightSpaceCenter;
    OptimizedPlanes planes[kPacketsFor<kMaximumCasterPlanes>];
    int planeCount = 0;
};
} // namespace

static Vector3f ToLightSpace(const Matrix4x4f& lightToWorld, const Vector3f& point)
{
    // Only turns the point and leaves out the light's place, which is enough because only
    // differences between such points are used.
    return Vector3f(Dot(lightToWorld.GetAxis(0), point), Dot(lightToWorld.GetAxis(1), point),
                    Dot(lightToWorld.GetAxis(2), point));
}

/// The planes stand around all that may throw a shadow into the split.
static void SetupSplitPlanes(ShadowCullData& view, std::span<const ShadowSplit> splits, size_t index,
                             const Vector3f& lightDirection, SplitRecord& record)
{
    enum
    {
        kSides = 0xF,
        kNear = 4,
        kFar = 5
    };
    Plane part[6];
    std::copy(std::begin(view.shadowViewPlanes), std::end(view.shadowViewPlanes), part);
    // With a near plane at 0.3 and a shadow distance of 150, a split from 20 to 50 moves the near
    // plane 19.7 forwards and the far plane 100 back.
    part[kNear].distance -= splits[index].zNear - view.nearPlane;
    part[kFar].distance += splits[index].zFar - view.shadowDistance;
    // Casters were tested against the planes of the whole view before: those needn't be tested again.
    const uint32_t known = kSides | (index == 0 ? 1 << kNear : 0) | (index + 1 == splits.size() ? 1 << kFar : 0);
    Plane planes[kMaximumCasterPlanes];
    const int count = ComputeShadowCasterCullingPlanes(part, known, lightDirection, true, planes);
    std::copy_n(planes, count, view.splitPlanes[index]);
    view.splitPlaneCounts[index] = uint32_t(count);
    record.planeCount = PrepareOptimizedPlanes(planes, count, record.planes);
}

/// A plane through which a light's shadows leave the view. Distances to it are measured along the light.
struct ShadowExit
{
    Plane plane;
    float wayPerRadius; ///< until all of a sphere's shadow has left
};

static dynamic_array<ShadowExit> FindShadowExits(const ShadowCullData& view, const Vector3f& direction)
{
    constexpr float kParallel = 1e-6F, kTiny = 0.0001F;
    dynamic_array<ShadowExit> exits(kMemTempAlloc);
    for (const auto& [normal, distance] : view.shadowViewPlanes)
    {
        // The sine of the angle between light and plane. It's positive only where the light heads
        // out through the plane; other planes, and nearly parallel ones, are no exits.
        const float sine = -Dot(normal, direction);
        if (!(sine > kParallel))
            continue;
        // A wide shadow leaves a slanted plane bit by bit, and its last edge needs the radius
        // divided by the tangent. At 30 degrees, a plane 10 away is 20 away along the light, and a
        // radius of 2 adds about 3.5. The clamp keeps rounding from yielding the root of a
        // negative number, and kTiny keeps the way per radius below 10000.
        const float tangent = sine / std::sqrt(std::max(1 - sine * sine, 0.0F)) + kTiny;
        exits.push_back({{normal / sine, distance / sine}, 1 / tangent});
    }
    return exits;
}

/// Where the shadow of a sphere leaves the view.
static Vector3f FindShadowEnd(const Vector3f& center, float radius, const Vector3f& direction,
                              const dynamic_array<ShadowExit>& exits)
{
    // Without an exit ahead, the way stays 0 and the centre itself is returned.
    float nearest = __builtin_inff(), way = 0;
    for (const auto& [plane, wayPerRadius] : exits)
        if (const float distance = plane.GetDistance(center); distance > 0 && distance < nearest)
        {
            nearest = distance;
            way = distance + radius * wayPerRadius;
        }
    return center + direction * way;
}

/// Finds the spheres that the shadow of a sphere around the caster falls into, until it leaves the view.
static uint8_t ComputeSphereMask(const AABB& caster, std::span<const SplitRecord> records,
                                 const Matrix4x4f& lightToWorld, const dynamic_array<ShadowExit>& exits)
{
    const Vector3f center = caster.GetCenter();
    const float radius = Magnitude(caster.GetExtent());
    const Vector3f place = ToLightSpace(lightToWorld, center);
    uint8_t mask = 0;
    for (const SplitRecord& record : records)
    {
        const Vector3f offset = place - record.lightSpaceCenter;
        const float reach = radius + record.sphere.radius;
        // Seen along the light, the two spheres must overlap. The root is how far past the split's
        // centre the caster may lie and still touch it: with a reach of 10 and a sideways offset
        // of 6 it's 8, so a caster at 5 counts and one at 9 doesn't. Towards the light there's no
        // limit, as the shadow still comes this way.
        const float square = reach * reach - offset.x * offset.x - offset.y * offset.y;
        if (square < 0 || offset.z > std::sqrt(square))
            continue;
        mask |= record.bit;
        // How far the caster's centre may be from the split's if its whole sphere is to lie
        // inside. A sphere is convex, so checking both ends of the shadow is enough. A negative
        // room has to be ruled out, because its square would be positive.
        const float room = record.sphere.radius - radius;
        const auto isInside = [&](const Vector3f& point)
        { return SqrMagnitude(point - record.sphere.center) < room * room; };
        if (&record != &records.back() && room > 0 && isInside(center) &&
            isInside(FindShadowEnd(center, radius, lightToWorld.GetAxis(2), exits)))
            break; // the shadow lies within this sphere, and later splits aren't looked at there
    }
    return mask;
}

void ComputeCasterCascadeMasks(uint8_t* masks, std::span<const AABB> casters, std::span<const ShadowSplit> splits,
                               const Matrix4x4f& lightToWorld, bool usesSpheres, ShadowCullData& view)
{
    const bool usesPlanes = splits.size() > 1;
    // With a single split and no spheres there's nothing to sort, and the masks aren't written at
    // all.
    if (!usesPlanes && !usesSpheres)
        return;
    SplitRecord records[ShadowCullData::kMaximumSplits];
    size_t recordCount = 0;
    for (size_t i = 0; i < splits.size(); ++i)
    {
        if (!splits[i].isEnabled)
            continue;
        SplitRecord& record = records[recordCount++];
        record.bit = uint8_t(1 << i);
        record.sphere = splits[i].sphere;
        record.lightSpaceCenter = ToLightSpace(lightToWorld, record.sphere.center);
        if (usesPlanes)
            SetupSplitPlanes(view, splits, i, lightToWorld.GetAxis(2), record);
    }
    const uint8_t all = uint8_t((1 << splits.size()) - 1);
    const dynamic_array<ShadowExit> exits = FindShadowExits(view, lightToWorld.GetAxis(2));
    for (size_t i = 0; i < casters.size(); ++i)
    {
        // The mask starts from the spheres or from all splits (four give 15), and the planes then
        // only take bits away. A single split has no planes here.
        masks[i] = usesSpheres ? ComputeSphereMask(casters[i], {records, recordCount}, lightToWorld, exits) : all;
        for (size_t k = 0; k < recordCount; ++k)
            if ((masks[i] & records[k].bit) &&
                !IntersectAABBPlaneBoundsOptimized(casters[i], records[k].planes, records[k].planeCount))
                masks[i] &= uint8_t(~records[k].bit);
    }
}

// --- Point lights ---

void ComputeCasterFaceMasks(uint8_t* masks, std::span<const AABB> casters, const Matrix4x4f (&views)[6],
                            const Matrix4x4f (&projections)[6], ShadowCullData* view)
{
    // Only the first four planes count, so the near and far planes don't remove a caster from a
    // face.
    constexpr uint32_t kSides = 0xF;
    Plane planes[6][6];
    for (int face = 0; face < 6; ++face)
    {
        ExtractProjectionPlanes(projections[face] * views[face], planes[face]);
        if (!view)
            continue;
        std::copy(std::begin(planes[face]), std::end(planes[face]), view->splitPlanes[face]);
        view->splitPlaneCounts[face] = 6;
    }
    for (size_t i = 0; i < casters.size(); ++i)
    {
        masks[i] = 0;
        // A box across the border of two faces gets both bits: faces 0 and 2 give 5.
        for (int face = 0; face < 6; ++face)
            if (IntersectAABBPlaneBoundsMasked(casters[i], planes[face], kSides))
                masks[i] |= uint8_t(1 << face);
    }
}

// --- Lists ---

void BuildFaceCasterLists(dynamic_array<IndexList>& lists, const uint8_t* masks, const IndexSlice& casters,
                          uint32_t listCount)
{
    lists.resize(listCount);
    for (uint32_t list = 0; list < listCount; ++list)
    {
        const auto hasBit = [&](uint8_t mask) { return (mask >> list & 1) != 0; };
        IndexList& output = lists[list];
        // Counted first, so that each list gets just the room it needs. A caster with several bits
        // goes into several lists.
        output.Allocate(uint32_t(std::count_if(masks, masks + casters.size, hasBit)));
        for (uint32_t i = 0; i < casters.size; ++i)
            if (hasBit(masks[i]))
                output.indices[output.size++] = casters.indices[i];
    }
}

/// How the light sees the casters, which have that point in their middle.
static Matrix4x4f GetLightView(const LightState& light, const ShadowCullData& view, const Vector3f& middle)
{
    Matrix4x4f lightToWorld = light.localToWorld;
    // A point light has no direction of its own, so it's turned towards the casters. A spot light
    // keeps its place and direction.
    if (light.m_Type == kLightPoint)
        lightToWorld.SetTR(light.GetPosition(), FromToQuaternion(Vector3f::kZAxis, middle - light.GetPosition()));
    else if (light.m_Type == kLightDirectional) // it comes from far away
        lightToWorld.SetPosition(middle - lightToWorld.GetAxis(2) * (10 * view.shadowDistance));
    // Has to follow the lines above, which use axis 2 as the light's direction.
    lightToWorld.SetColumn(2, -lightToWorld.GetColumn(2)); // views look along -z
    Matrix4x4f lightView;
    Matrix4x4f::Invert3DAffine(lightToWorld, lightView);
    return lightView;
}

bool InvokeShadowCasterCallbacks(const dynamic_array<IndexList>& casters, const ShadowCullData& view,
                                 const LightState& light, const ReplacementShader& replacement)
{
    // Renderers that cast a shadow into the picture count as seen. Scripts hear of it when the next frame begins: now
    // they might destroy what is being drawn.
    if (casters.size() > kDynamicNodes)
        GetRendererScene().MarkVisible(casters[kStaticNodes], casters[kDynamicNodes]);
    dynamic_array<BaseRenderer*> renderers[kRendererTypeCount];
    MinMaxAABB bounds;
    for (size_t list = 0; list < casters.size(); ++list)
    {
        if (list == kTerrainNodes)
            continue;
        // The lists of casters must have the order of the view's node lists, since their indices
        // refer to the nodes there.
        const SceneNodeList& nodes = view.parameters->sceneNodeLists[list];
        for (uint32_t i = 0; i < casters[list].size; ++i)
        {
            const uint32_t index = casters[list].indices[i];
            const SceneNode& node = nodes.nodes[index];
            // Renderers left out here don't count for the bounds or for the result either.
            if (node.isRemovalPending || !GetRendererTypeRecord(RendererType(node.type)).willRender)
                continue;
            renderers[node.type].push_back(node.renderer);
            bounds.Encapsulate(nodes.bounds[index].GetCenter());
        }
    }
    const Matrix4x4f lightView = GetLightView(light, view, bounds.ToAABB().GetCenter());
    CullingViewInfo info = CullingViewInfo::FromShadowCullData(view, lightView);
    info.isSeenInParallel = light.m_Type == kLightDirectional;
    info.hasOtherShaders = replacement.shader != nullptr;
    info.replacement = replacement;
    InvokeRendererTypeWillRender(renderers, info);
    return !renderers[kRendererTrail].empty() || !renderers[kRendererLine].empty() ||
           !renderers[kRendererParticleSystem].empty();
}
