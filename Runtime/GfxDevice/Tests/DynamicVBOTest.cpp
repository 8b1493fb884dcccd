/*
 * Draws through the dynamic vertex buffer, in immediate mode and with a chunk filled by hand, and
 * compares what reaches the recording device with lists of numbers. A vertex carries its own index
 * as its x coordinate, so a recorded draw reads as the order of its vertices. TakeDraws hands over
 * what was drawn since it was last called, so each check has to follow its own draws.
 */
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DrawRecorder.h"

#include <gtest/gtest.h>

#include <numeric>

namespace
{
// The end is exclusive: Count(766, 1000) gives the 234 numbers from 766 to 999.
std::vector<float> Count(float first, float end)
{
    std::vector<float> numbers(size_t(end - first));
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

struct DynamicVBOTest : testing::Test
{
    // The caps are global, so features that one test switches on would otherwise still be on in
    // the next.
    DynamicVBOTest() { GetGraphicsCaps() = GraphicsCaps(); }

    void DrawImmediately(GfxPrimitiveType mode, int vertexCount)
    {
        // The qualified calls bypass virtual dispatch, so GfxDevice's own immediate mode runs
        // whatever the recorder overrides.
        device.GfxDevice::ImmediateBegin(mode, 1 << kChannelPosition);
        for (int i = 0; i < vertexCount; ++i)
            device.GfxDevice::ImmediateVertex(float(i), 0, 0);
        device.GfxDevice::ImmediateEnd();
    }

    CapturedLog log;
    DrawRecorder device;
};
using Draws = std::vector<DrawRecorder::Draw>;
} // namespace

TEST_F(DynamicVBOTest, ImmediateModeGoesOnInTheNextChunk)
{
    // A chunk ends after 768 vertices. The next one repeats the last two, 766 and 767, so that the
    // triangle with 768 is not lost. It starts at an even vertex, which keeps the winding of the
    // strip.
    DrawImmediately(kPrimitiveTriangleStrip, 1000);
    EXPECT_EQ(device.TakeDraws(),
              (Draws{{kPrimitiveTriangleStrip, Count(0, 768)}, {kPrimitiveTriangleStrip, Count(766, 1000)}}));
    // A line strip needs just one repeated vertex: 767 leads on to 768.
    DrawImmediately(kPrimitiveLineStrip, 769);
    EXPECT_EQ(device.TakeDraws(), (Draws{{kPrimitiveLineStrip, Count(0, 768)}, {kPrimitiveLineStrip, {767, 768}}}));
    // A chunk that is filled exactly must not be followed by an empty draw.
    DrawImmediately(kPrimitiveTriangles, 768);
    EXPECT_EQ(device.TakeDraws(), (Draws{{kPrimitiveTriangles, Count(0, 768)}}));
    DrawImmediately(kPrimitiveTriangles, 2);
    EXPECT_EQ(device.TakeDraws(), Draws());
}

TEST_F(DynamicVBOTest, QuadsBecomeTriangles)
{
    // Two quads are complete and the last two vertices are dropped. A quad 0 1 2 3 becomes 0 1 2
    // and 0 2 3.
    DrawImmediately(kPrimitiveQuads, 10);
    EXPECT_EQ(device.TakeDraws(), (Draws{{kPrimitiveTriangles, {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}}}));

    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    EXPECT_FALSE(vbo.GetChunk(12, 4, 4, 4, kPrimitiveQuads, chunk)); // indices of 32 bits
    ASSERT_TRUE(vbo.GetChunk(4, 5, 2, 8, kPrimitiveQuads, chunk));
    std::iota(static_cast<float*>(chunk.vertices), static_cast<float*>(chunk.vertices) + 5, 0.0F);
    // Descending indices show that the triangles come from the indices and not from the order of
    // the vertices.
    const uint16_t indices[4] = {4, 3, 2, 1};
    memcpy(chunk.indices, indices, sizeof(indices));
    vbo.ReleaseChunk(5, 4);
    vbo.DrawChunk(nullptr, false);
    EXPECT_EQ(device.TakeDraws(), (Draws{{kPrimitiveTriangles, {4, 3, 2, 4, 2, 1}}}));

    GetGraphicsCaps().m_HasHardwareQuadTopology = true;
    DrawImmediately(kPrimitiveQuads, 4);
    EXPECT_EQ(device.TakeDraws(), (Draws{{kPrimitiveQuads, Count(0, 4)}}));
}

TEST_F(DynamicVBOTest, AppendsWhereTheDeviceCan)
{
    for (const bool appends : {false, true})
    {
        GetGraphicsCaps().m_HasAppendBuffers = appends;
        DynamicVBO& vbo = device.GetDynamicVBO();
        // Both rounds start with no buffer, so the first allocation is at 0 in either mode.
        vbo.ReleaseBuffers();
        EXPECT_EQ(vbo.Allocate(kGfxBufferVertex, 10, 32).begin, 0u);
        // The first allocation took 10 * 32 = 320 bytes. The next begins at a multiple of its own
        // stride, 14 * 24 = 336.
        EXPECT_EQ(vbo.Allocate(kGfxBufferVertex, 10, 24).begin, appends ? 336u : 0u);
        EXPECT_EQ(vbo.Allocate(kGfxBufferVertex, 1 << 20, 1).begin, 0u); // the whole buffer
        DynamicVBO::Chunk chunk;
        ASSERT_TRUE(vbo.GetChunk(32, 1000, 0, 0, kPrimitiveLines, chunk));
        // Room for 1000 vertices was reserved, but just the two reported here count as used: 2 *
        // 32 = 64 bytes.
        vbo.ReleaseChunk(2, 0);
        EXPECT_EQ(vbo.Allocate(kGfxBufferVertex, 10, 32).begin, appends ? 64u : 0u) << "behind what was written";
        EXPECT_EQ(vbo.Allocate(kGfxBufferVertex, 3 << 20, 1).buffer->GetDesc().size, 3u << 20);
        // A request this large fails, which shows as an end of 0.
        EXPECT_EQ(vbo.Allocate(kGfxBufferVertex, 1ULL << 40, 16).end, 0u);
    }
}
