/*
 * Sends two or three hand-made vertices through the convert and nudge jobs and compares the
 * results with worked numbers. Each test schedules an array of one job and waits for its fence
 * before it reads, since the job writes into arrays on the test's stack.
 */
#include "Modules/UIToolkit/Renderer/MeshJobs.h"

#include <gtest/gtest.h>

static Matrix4x4f MakeTransform()
{
    // Scales x by 2 and y by 3, then moves by (10, 20, 5): (2, 1, 1) becomes (14, 23, 6).
    return Matrix4x4f(2, 0, 0, 10, 0, 3, 0, 20, 0, 0, 1, 5, 0, 0, 0, 1);
}

static UIRVertex MakeVertex(float x, float y)
{
    UIRVertex vertex{};
    vertex.position = Vector3f(x, y, 1);
    vertex.uv = Vector2f(x, y);
    vertex.ids = vertex.pageIds = {1, 2, 3, 4};
    vertex.flags = {250, 0, 1, 1};
    return vertex;
}

TEST(MeshJobsTest, MeshesGetTheirPlaceAndTheirIds)
{
    const UIRVertex source[] = {MakeVertex(1, 1), MakeVertex(2, 1)};
    constexpr uint16_t kIndices[] = {0, 1, 2, 3, 4, 65535};
    for (const bool isOverridden : {false, true})
    {
        SCOPED_TRACE(isOverridden);
        UIRVertex vertices[2];
        uint16_t indices[6];
        ConvertMeshJobData job{source, vertices, 2, MakeTransform(), isOverridden, 77, {11, 12, 13, 14}, 10};
        job.pageIds = {21, 22, 0, 0};
        job.shapePageIds = {23, 24, 0, 0};
        job.overridesShapeIds = isOverridden;
        job.textureSlot = 5;
        job.sourceIndices = kIndices;
        job.destinationIndices = indices;
        job.indexCount = 6;
        job.indexOffset = 10;
        job.flipsWinding = isOverridden;
        JobFence fence = UIRJobs::ScheduleConvertMeshJobs(&job, 1);
        SyncFence(fence);

        using Bytes = std::array<uint8_t, 4>;
        EXPECT_EQ(vertices[1].position, Vector3f(14, 23, 6));
        // When overridden, uv is scaled by the matrix but not moved: (2 * 2, 1 * 3).
        EXPECT_EQ(vertices[1].uv, isOverridden ? Vector2f(4, 3) : Vector2f(2, 1));
        // The first byte wraps: 250 + 10 = 260, which leaves 4.
        EXPECT_EQ(vertices[1].flags, (Bytes{4, 0, 1, 1}));
        EXPECT_EQ(vertices[1].ids, isOverridden ? (Bytes{11, 12, 13, 14}) : (Bytes{11, 12, 13, 4}));
        EXPECT_EQ(vertices[1].pageIds, isOverridden ? (Bytes{21, 22, 23, 24}) : (Bytes{21, 22, 3, 4}));
        EXPECT_EQ(vertices[1].pageData, 77);
        EXPECT_EQ(vertices[1].textureSlot, 5);
        using Indices = std::array<uint16_t, 6>;
        // 65535 + 10 wraps to 9. Flipping swaps the first two indices of each triangle.
        EXPECT_EQ(std::to_array(indices),
                  isOverridden ? (Indices{11, 10, 12, 14, 13, 9}) : (Indices{10, 11, 12, 13, 14, 9}));
    }
}

TEST(MeshJobsTest, MovedMeshesTakeTexturePlacesAlong)
{
    const UIRVertex source[] = {MakeVertex(1, 1), MakeVertex(2, 1), MakeVertex(3, 1)};
    UIRVertex first[3], second[2];
    NudgeJobData job{source, first, 3, source + 1, second, 2, MakeTransform(), 1, 2};
    JobFence fence = UIRJobs::ScheduleNudgeJobs(&job, 1);
    SyncFence(fence);
    EXPECT_EQ(first[0].uv, Vector2f(1, 1));
    // Only vertex 1 changes its uv, to its new position (14, 23) scaled once more by 2 and 3.
    EXPECT_EQ(first[1].uv, Vector2f(28, 69));
    EXPECT_EQ(first[2].uv, Vector2f(3, 1));
    // The second range starts at source[1], so this is (3, 1, 1) moved.
    EXPECT_EQ(second[1].position, Vector3f(16, 23, 6));
}
