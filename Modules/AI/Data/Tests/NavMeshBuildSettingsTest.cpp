/*
 * Runs a table of settings through validation and compares both the messages and the settings that
 * come out. A case starts from default settings, applies its change to get the input, and puts its
 * correction on top to get the expected result. The messages are taken from
 * InternalValidationReport, while ValidateNavMeshBuildSettings must yield the same settings
 * whether or not it is given a place for messages.
 */
#include "Modules/AI/Data/NavMeshBuildSettings.h"
#include "Runtime/Math/AABB.h"

#include <functional>
#include <gtest/gtest.h>

TEST(NavMeshBuildSettingsTest, AreCorrectedAndCommentedOn)
{
    using Settings = NavMeshBuildSettings;
    const struct
    {
        std::function<void(Settings&)> change;
        std::function<void(Settings&)> correct; ///< besides the change
        dynamic_array<core::string> messages;
        // Half the height of the bounds, so the default makes a scene 200 units high and the 3000
        // of the last case one of 6000.
        float halfHeight = 100;
    } cases[] = {
        {[](Settings&) {}, [](Settings&) {}, {}},
        {[](Settings& s) { s.agentRadius = 0.01F; },
         [](Settings& s)
         {
             // The cell size follows as a third of the corrected radius, not of the given 0.01.
             // Bounds of this height add no message here, although far lower ones do in the last
             // case.
             s.agentRadius = 0.05F;
             s.cellSize = 0.05F / 3;
         },
         {"The agent radius you've set is really small, this can slow down the build.\nIf you intended to allow the "
          "agent to move close to the borders and walls, please adjust voxel size in to ensure correct bake."},
         1e6F},
        {[](Settings& s)
         {
             s.agentRadius = -1;
             // With a manual size, the cell size is raised to its own minimum of 0.01.
             s.manualCellSize = 1;
             s.cellSize = 0.001F;
         },
         [](Settings& s)
         {
             s.agentRadius = 0;
             s.cellSize = 0.01F;
         },
         {"The agent radius must be larger than 0.", "The voxel size must be larger than 0.0100.",
          "The number of voxels per agent height is too high. This will reduce the accuracy of the navmesh. Consider "
          "using voxel size of at least 0.0160.",
          "The number of voxels per agent radius is too small. The agent may not avoid walls and ledges properly. "
          "Consider using a voxel size less than 0.0000 (2 voxels per agent radius).",
          "The NavMesh may not be generated properly as the ratio between Agent size and voxel size is large. Try "
          "setting voxel size to larger than 0.019."}},
        {[](Settings& s) { s.agentClimb = 2; },
         [](Settings& s) { s.agentClimb = 2 - 1.1920929e-7F; },
         {"Step height should be less than agent height.\nClamping step height to 2.0 internally when baking."}},
        {[](Settings& s) { s.agentSlope = 70; },
         [](Settings&) {},
         {"The maximum slope should be set to less than 60.0 degrees to prevent NavMesh build artifacts on slopes.",
          "Step Height conflicts with Max Slope. This makes some slopes unwalkable.\nConsider decreasing Max Slope to "
          "< 51.340 degrees.\nOr, increase Step Height to > 0.833."}},
        {[](Settings& s)
         {
             s.manualTileSize = 1;
             s.tileSize = 4096;
         },
         [](Settings& s) { s.tileSize = 1024; },
         {"Tile size must be in range 16 - 1024."}},
        {[](Settings&) {},
         [](Settings&) {},
         {"The NavMesh may not be generated properly as the vertical dimension of your Scene is too large. Try "
          "limiting "
          "the vertical size to less than 5461.0."},
         3000},
    };
    for (const auto& each : cases)
    {
        Settings given, expected;
        // The change goes into both, so a case's correction names just the fields that validation
        // alters.
        each.change(given);
        each.change(expected);
        each.correct(expected);
        const AABB bounds(Vector3f::kZero, Vector3f(10, each.halfHeight, 10));

        dynamic_array<core::string> messages = InternalValidationReport(given, bounds);
        // A different count ends the test here, because the loop below reads both arrays by the
        // same index.
        ASSERT_EQ(messages.size(), each.messages.size()) << (messages.empty() ? "" : messages.back().c_str());
        for (size_t i = 0; i < messages.size(); ++i)
            EXPECT_EQ(messages[i], each.messages[i]);
        Settings quiet, loud;
        ValidateNavMeshBuildSettings(quiet, nullptr, given, bounds);
        ValidateNavMeshBuildSettings(loud, &messages, given, bounds);
        // Raw bytes are compared, and what follows the first 61 is left out. The number depends on
        // the layout of the settings and has to follow it when fields are added or moved.
        EXPECT_EQ(memcmp(&quiet, &loud, 61), 0);
        EXPECT_EQ(memcmp(&quiet, &expected, 61), 0) << quiet.agentClimb << ' ' << quiet.cellSize;
    }
}
