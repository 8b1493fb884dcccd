/*
 * Brings the settings for a navigation mesh build within usable limits and words what was wrong as
 * warnings. ValidateNavMeshBuildSettings copies the input and runs the helpers in a fixed order:
 * radius, heights, voxels and tiles, proportions. Each gets the untouched copy beside the result,
 * and later ones rely on what earlier ones corrected, as the automatic cell size does on the
 * raised radius. Corrections are made with or without a list for messages; the proportion checks
 * correct nothing.
 */
#include "Modules/AI/Data/NavMeshBuildSettings.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Angles.h"

#include <cmath>

namespace
{
/// Formats warnings only when somebody wants them.
struct Warnings
{
    template <class... Values>
    void Add(const char* format, Values... values) const
    {
        if (!messages)
            return;
        if constexpr (sizeof...(values) == 0)
            messages->emplace_back(format);
        else
            messages->push_back(core::Format(format, values...));
    }

    dynamic_array<core::string>* messages;
};

// Each looks at what was given, and puts right what is to be used.

/// Returns false when voxels that suit the agent's radius would be too small.
bool ValidateRadius(const NavMeshBuildSettings& given, NavMeshBuildSettings& v, const Warnings& warnings)
{
    // A manual cell size does not depend on the radius, so here just negative radii are raised, to
    // 0. Otherwise cells are a third of the radius, and 0.05 keeps them from shrinking below about
    // 0.017.
    if (given.manualCellSize)
    {
        if (given.agentRadius < 0)
        {
            v.agentRadius = 0;
            warnings.Add("The agent radius must be larger than 0.");
        }
    }
    else if (given.agentRadius < 0.05F)
    {
        v.agentRadius = 0.05F;
        warnings.Add("The agent radius you've set is really small, this can slow down the build.\nIf you intended to "
                     "allow the agent to move close to the borders and walls, please adjust voxel size in to ensure "
                     "correct bake.");
        // Makes the caller leave out WarnOfProportions; heights, voxels and tiles are still
        // corrected.
        return false;
    }
    return true;
}

void ValidateHeights(const NavMeshBuildSettings& given, NavMeshBuildSettings& v, const Warnings& warnings)
{
    if (given.agentHeight < 0.001F)
    {
        v.agentHeight = 0.001F;
        warnings.Add("The agent height must be larger than zero.");
    }
    if (given.agentSlope < 0)
    {
        v.agentSlope = 0;
        warnings.Add("The agent max slope must be larger than zero.");
    }
    // Reported but not clamped: a slope of 70 stays 70.
    if (v.agentSlope > 60)
        warnings.Add("The maximum slope should be set to less than %.1f degrees to prevent NavMesh build artifacts on "
                     "slopes.",
                     60.0F);
    // Compares with the corrected height: one of 0 has become 0.001 above, so a step of 0.4 comes
    // down to about 0.001 too.
    if (given.agentClimb >= v.agentHeight)
    {
        warnings.Add("Step height should be less than agent height.\nClamping step height to %.1f internally when "
                     "baking.",
                     v.agentHeight);
        v.agentClimb = v.agentHeight - __FLT_EPSILON__;
    }
}

void ValidateVoxelsAndTiles(const NavMeshBuildSettings& given, NavMeshBuildSettings& v, const Warnings& warnings)
{
    if (given.manualCellSize)
    {
        if (given.cellSize < 0.01F)
        {
            v.cellSize = 0.01F;
            warnings.Add("The voxel size must be larger than %.4f.", 0.01F);
        }
        const float voxelsPerRadius = v.cellSize > 0 ? v.agentRadius / v.cellSize : 0;
        // Cells are half as high as wide. A height of 2 with cells of 0.01 makes 400 of them, and
        // the message suggests 2 * 2 / 250 = 0.016.
        if (std::floor(v.agentHeight / (v.cellSize / 2)) >= 251)
            warnings.Add("The number of voxels per agent height is too high. This will reduce the accuracy of the "
                         "navmesh. Consider using voxel size of at least %.4f.",
                         2 * v.agentHeight / 250);
        if (voxelsPerRadius < 1)
            warnings.Add("The number of voxels per agent radius is too small. The agent may not avoid walls and ledges "
                         "properly. Consider using a voxel size less than %.4f (2 voxels per agent radius).",
                         v.agentRadius / 2);
        else if (voxelsPerRadius > 8)
            warnings.Add("The number of voxels per agent radius is too high. It can cause excessive build times. "
                         "Consider using voxel size closer to %.4f (8 voxels per radius).",
                         v.agentRadius / 8);
    }
    else
    {
        // Replaces the given cell size without a warning. The radius has been raised to 0.05 if it
        // was smaller, so the result is above 0.
        v.cellSize = 2 * v.agentRadius / 6;
    }

    constexpr int32_t kMinTileSize = 16, kMaxTileSize = 1024;
    // Without the manual flag a given size is ignored, even one out of range. With it 8 becomes 16
    // and 2000 becomes 1024.
    if (!given.manualTileSize)
        v.tileSize = 256;
    else if (given.tileSize < kMinTileSize || given.tileSize > kMaxTileSize)
    {
        v.tileSize = given.tileSize < kMinTileSize ? kMinTileSize : kMaxTileSize;
        warnings.Add("Tile size must be in range %d - %d.", kMinTileSize, kMaxTileSize);
    }
}

/// Warns of settings with which building is possible, but doesn't give good results.
void WarnOfProportions(const NavMeshBuildSettings& given, const NavMeshBuildSettings& v, const AABB& bounds,
                       const Warnings& warnings)
{
    // Slopes are walked in steps, as high as two cells rise.
    const float cellSize = v.cellSize, cellHeight = cellSize / 2;
    // How many cell heights the slope rises over two cells. With cells of 1/6, 45 degrees rise
    // about 4, and a step of 0.4 makes 4.8, rounded up to 5, so they agree. 60 degrees rise 6.9,
    // rounded up to 7: the warning then suggests a slope below 51.3 degrees or a step above 6 / 12
    // = 0.5.
    const float slopeStep = std::ceil(2 * cellSize * std::tan(v.agentSlope / 180 * kPi) / cellHeight);
    const float climb = std::ceil(v.agentClimb / cellHeight);
    if (slopeStep > climb)
        warnings.Add("Step Height conflicts with Max Slope. This makes some slopes unwalkable.\nConsider decreasing "
                     "Max Slope to < %.3f degrees.\nOr, increase Step Height to > %.3f.",
                     std::atan(climb * cellHeight / (2 * cellSize)) * 180 / kPi, (slopeStep - 1) * cellHeight);
    if (std::ceil((v.agentClimb + v.agentHeight) / cellHeight) >= 256)
        warnings.Add("The NavMesh may not be generated properly as the ratio between Agent size and voxel size is "
                     "large. Try setting voxel size to larger than %.3f.",
                     2 * (given.agentHeight + given.agentClimb) / 255);
    // The extent is half the box, hence the doubling. Cells of 1/6 allow a height of about 5461.
    if (std::ceil(2 * bounds.GetExtent().y / cellHeight) >= 65535)
        warnings.Add("The NavMesh may not be generated properly as the vertical dimension of your Scene is too large. "
                     "Try limiting the vertical size to less than %.1f.",
                     std::floor(cellHeight * 65535));
}
} // namespace

void ValidateNavMeshBuildSettings(NavMeshBuildSettings& validated, dynamic_array<core::string>* messages,
                                  const NavMeshBuildSettings& settings, const AABB& bounds)
{
    const Warnings warnings{messages};
    const NavMeshBuildSettings given = settings; // may be the same
    // Fields that no helper touches, such as minRegionArea, pass through unchecked.
    validated = given;
    const bool suitsVoxels = ValidateRadius(given, validated, warnings);
    ValidateHeights(given, validated, warnings);
    ValidateVoxelsAndTiles(given, validated, warnings);
    if (suitsVoxels && messages)
        WarnOfProportions(given, validated, bounds, warnings);
}

dynamic_array<core::string> InternalValidationReport(const NavMeshBuildSettings& settings, const AABB& bounds)
{
    dynamic_array<core::string> messages;
    // The corrected settings are dropped; the caller gets just the messages.
    NavMeshBuildSettings validated;
    ValidateNavMeshBuildSettings(validated, &messages, settings, bounds);
    return messages;
}
