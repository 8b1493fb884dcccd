#include "Modules/Terrain/Patches/TerrainRenderer.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

// --- Finding patches ---

/// Finds a patch. One step beyond the grid lie the neighbours' patches, and corners are reached by way of the sides.
TerrainRenderer::FoundPatch TerrainRenderer::GetPatch(PatchPlace place)
{
    TerrainRenderer* renderer = this;
    constexpr int kMostSteps = 2;
    for (int step = 0; renderer && !renderer->m_Patches.empty() && step <= kMostSteps; ++step)
    {
        if (uint32_t(place.level) > uint32_t(renderer->m_Levels))
            return {};
        const int32_t side = renderer->GetTree().GetSide(place.level);
        const Neighbors& neighbors = renderer->m_Neighbors;
        if (place.x == -1 && neighbors.left)
        {
            renderer = neighbors.left;
            place.x = side - 1;
        }
        else if (place.x == side && neighbors.right)
        {
            renderer = neighbors.right;
            place.x = 0;
        }
        else if (place.y == side && neighbors.top)
        {
            renderer = neighbors.top;
            place.y = 0;
        }
        else if (place.y == -1 && neighbors.bottom)
        {
            renderer = neighbors.bottom;
            place.y = side - 1;
        }
        else if (uint32_t(place.x) < uint32_t(side) && uint32_t(place.y) < uint32_t(side))
            return {renderer, &renderer->m_Patches[size_t(renderer->GetTree().GetIndex(place))]};
        else
            return {};
    }
    return {};
}

TerrainRenderer::FoundPatch TerrainRenderer::GetNeighborPatch(const QuadTreeNode& patch, Direction direction)
{
    constexpr struct
    {
        int32_t x, y;
    } kSteps[kDirectionCount] = {{-1, 0}, {1, 0}, {0, 1}, {0, -1}};
    const PatchPlace& place = patch.place;
    return GetPatch({place.x + kSteps[direction].x, place.y + kSteps[direction].y, place.level});
}

TerrainRenderer::FoundPatch TerrainRenderer::GetParentPatch(const QuadTreeNode& patch)
{
    return GetPatch({patch.place.x / 2, patch.place.y / 2, patch.place.level + 1});
}

QuadTreeNode& TerrainRenderer::GetChildPatch(const QuadTreeNode& patch, int32_t child)
{
    return m_Patches[size_t(GetTree().GetIndex(PatchTree::GetChild(patch.place, child)))];
}

// --- What the camera needs ---

void TerrainRenderer::SelectPatches(const LODParameters& view, int32_t finestLevel, float pixelError,
                                    float nearDistance)
{
    if (m_Patches.empty())
        return;
    pixelError = std::max(pixelError, 0.0F);
    nearDistance = std::max(nearDistance, 0.0F);
    m_FinestLevel = std::clamp(finestLevel, 0, m_Levels);
    m_IsOrthographic = view.isOrthographic;
    m_CameraPosition = view.cameraPosition;
    const auto height = float(view.cameraPixelHeight);
    if (m_IsOrthographic)
    {
        m_RefinementFactor = pixelError;
        m_NearTerm = height / (2 * view.orthoSize);
    }
    else
    {
        const float halfHeight = std::fabs(std::tan(view.fieldOfView * 0.5F * kDegreesToRadians)); // a metre away
        m_RefinementFactor = height / (2 * pixelError * halfHeight);
        m_NearTerm = nearDistance * nearDistance;
    }
    Select(m_Patches.back());
}

/// Whether the patch's error is small enough on the screen.
bool TerrainRenderer::IsFineEnough(const QuadTreeNode& patch) const
{
    if (patch.place.level == m_FinestLevel)
        return true;
    if (m_IsOrthographic)
        return m_RefinementFactor > patch.error * m_NearTerm;
    const float neededDistance = m_RefinementFactor * patch.error;
    return patch.bounds.SqrDistance(m_CameraPosition) > neededDistance * neededDistance;
}

void TerrainRenderer::Select(QuadTreeNode& patch)
{
    const bool isDrawn = patch.holes != Heightmap::kAllHoles;
    if (isDrawn && !IsFineEnough(patch))
    {
        patch.state = QuadTreeNode::kSplit;
        for (int32_t i = 0; i < 4; ++i)
            Select(GetChildPatch(patch, i));
        return;
    }
    patch.isNear = m_IsOrthographic || m_NearTerm > patch.bounds.SqrDistance(m_CameraPosition);
    patch.state = isDrawn ? QuadTreeNode::kDrawn : QuadTreeNode::kNotDrawn;
    ClearBelow(patch);
}

/// Marks all patches below one as not drawn. Below a patch that isn't drawn, none is.
void TerrainRenderer::ClearBelow(const QuadTreeNode& patch)
{
    if (patch.place.level == 0)
        return;
    for (int32_t i = 0; i < 4; ++i)
    {
        QuadTreeNode& child = GetChildPatch(patch, i);
        if (child.state == QuadTreeNode::kNotDrawn)
            continue;
        child.state = QuadTreeNode::kNotDrawn;
        ClearBelow(child);
    }
}

// --- What the neighbours need ---

void TerrainRenderer::EnforceLevelRestriction()
{
    if (!m_Patches.empty())
        RestrictLevels(m_Patches.back());
}

void TerrainRenderer::RestrictLevels(QuadTreeNode& patch)
{
    if (patch.state == QuadTreeNode::kSplit)
        for (int32_t i = 0; i < 4; ++i)
            RestrictLevels(GetChildPatch(patch, i));
    if (patch.state != QuadTreeNode::kDrawn)
        return;
    for (int direction = 0; direction < kDirectionCount; ++direction)
    {
        const FoundPatch neighbor = GetNeighborPatch(patch, Direction(direction));
        if (!neighbor || neighbor.patch->state != QuadTreeNode::kNotDrawn)
            continue;
        const FoundPatch parent = neighbor.renderer->GetParentPatch(*neighbor.patch);
        if (parent && parent.patch->state == QuadTreeNode::kNotDrawn)
            neighbor.renderer->SplitParent(*parent.patch);
    }
}

/// Splits the patch above, so that this one is drawn itself. Nothing happens where there are only holes, since no patch
/// is drawn there.
void TerrainRenderer::SplitParent(const QuadTreeNode& patch)
{
    const FoundPatch found = GetParentPatch(patch);
    if (!found)
        return;
    QuadTreeNode& parent = *found.patch;
    if (parent.state == QuadTreeNode::kNotDrawn)
        SplitParent(parent);
    if (parent.state != QuadTreeNode::kDrawn)
        return;
    for (int32_t i = 0; i < 4; ++i)
    {
        QuadTreeNode& child = GetChildPatch(parent, i);
        child.isNear = m_IsOrthographic ? IsFineEnough(child) : m_NearTerm > child.bounds.SqrDistance(m_CameraPosition);
        child.state = child.holes == Heightmap::kAllHoles ? QuadTreeNode::kNotDrawn : QuadTreeNode::kDrawn;
        ClearBelow(child);
    }
    parent.state = QuadTreeNode::kSplit;
    for (int32_t i = 0; i < 4; ++i)
        RestrictLevels(GetChildPatch(parent, i));
}

/// A neighbour that isn't drawn belongs to one that is twice as large.
uint32_t TerrainRenderer::ComputeEdgeMask(const QuadTreeNode& patch)
{
    uint32_t edges = 0;
    for (int direction = 0; direction < kDirectionCount; ++direction)
    {
        const FoundPatch neighbor = GetNeighborPatch(patch, Direction(direction));
        if (!neighbor || neighbor.patch->state != QuadTreeNode::kNotDrawn)
            edges |= 1u << direction;
    }
    return edges;
}
