/*
 * Tests the pool of data buffers against a GPU whose progress the test controls through replaced
 * fence functions. One test takes, uses and releases buffers at random and checks that none comes
 * back while a pending fence still covers it. The other counts the frames until released buffers
 * are deleted.
 */
#include "Platform/OpenGL/State/DataBufferGLES.h"
#include "Platform/OpenGL/State/Tests/OffscreenGL.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

namespace
{
/// A GPU that is done with its work when the test says so.
struct FakeFences
{
    // Numbers the fences from 1 and passes the number off as the GLsync. A fence is signaled once
    // s_Signaled has reached its number. The functions are plain pointers and can't capture
    // anything, hence the static counters, which start anew with each test.
    explicit FakeFences(GLApi& api)
    {
        s_Inserted = s_Signaled = 0;
        api.glFenceSync = [](GLenum, GLbitfield) { return reinterpret_cast<GLsync>(++s_Inserted); };
        api.glDeleteSync = [](GLsync) {};
        api.glClientWaitSync = [](GLsync sync, GLbitfield, GLuint64 timeout)
        {
            if (reinterpret_cast<uintptr_t>(sync) <= s_Signaled)
                return GLenum(GL_ALREADY_SIGNALED);
            // A timeout of 0 only asks. A real wait succeeds at once and completes this fence and
            // all before it.
            if (timeout == 0)
                return GLenum(GL_TIMEOUT_EXPIRED);
            s_Signaled = reinterpret_cast<uintptr_t>(sync);
            return GLenum(GL_CONDITION_SATISFIED);
        };
    }
    static inline uintptr_t s_Inserted;
    static inline uintptr_t s_Signaled;
};
} // namespace

TEST(DataBufferTest, NeverGivesAwayWhatTheGPUStillReads)
{
    OffscreenGL gl;
    FakeFences gpu(gl.api);
    DataBufferPoolGLES pool(gl.api);
    // A fixed seed makes each run take the same steps.
    std::mt19937 random(9);
    const auto pick = [&](uint32_t count) { return random() % count; };
    std::map<DataBufferGLES*, uintptr_t> lastUses; // the fence behind it
    std::vector<DataBufferGLES*> owned;
    for (int i = 0; i < 20000; ++i)
    {
        switch (pick(8))
        {
        case 0:
        case 1:
        case 2:
        {
            const size_t size = 1 + pick(400);
            const auto usage = DataBufferUsage(pick(kDataBufferUsageCount));
            DataBufferGLES* buffer = pool.AcquireDataBuffer(size, usage, pick(2));
            ASSERT_TRUE(!contains(owned, buffer));
            ASSERT_EQ(buffer->GetUsage(), usage);
            ASSERT_GE(buffer->GetSize(), size);
            // Reuse may waste half of the request, or fill up to 64 bytes: a request for 100 may
            // get 150, and one for 10 may get 64.
            ASSERT_LE(buffer->GetSize(), std::max<size_t>(size * 3 / 2, 64));
            const auto lastUse = lastUses.find(buffer);
            // A buffer that was used before may come back only after its fence has signaled.
            ASSERT_TRUE(lastUse == lastUses.end() || lastUse->second <= FakeFences::s_Signaled);
            owned.push_back(buffer);
            break;
        }
        case 3:
            if (!owned.empty())
            {
                DataBufferGLES* buffer = owned[pick(owned.size())];
                buffer->RecordUse();
                // The use comes after all fences inserted so far, so only the next one can cover
                // it.
                lastUses[buffer] = FakeFences::s_Inserted + 1;
            }
            break;
        case 4:
        case 5:
            if (!owned.empty())
            {
                std::swap(owned[pick(owned.size())], owned.back());
                // The entry in lastUses stays, because the GPU may still read the buffer after its
                // owner let go.
                owned.back()->Release();
                owned.pop_back();
            }
            break;
        case 6:
            // The GPU advances by one fence at most and never passes the last one inserted.
            FakeFences::s_Signaled += FakeFences::s_Signaled < FakeFences::s_Inserted ? pick(2) : 0;
            break;
        default:
            pool.AdvanceFrame();
            std::erase_if(lastUses, [](const auto& use) { return use.second <= FakeFences::s_Signaled; });
        }
    }
    // Waiting completes the fences it needs, so the last finished frame has to be reported as
    // completed right after.
    EXPECT_TRUE(pool.WaitForFrame(pool.GetFrame() - 1));
    EXPECT_TRUE(pool.IsFrameCompleted(pool.GetFrame() - 1));
    EXPECT_FALSE(pool.WaitForFrame(pool.GetFrame())) << "it is not over yet";
    for (DataBufferGLES* buffer : owned)
        buffer->Release();
    EXPECT_EQ(gl.api.glGetError(), GLenum(GL_NO_ERROR));
}

TEST(DataBufferTest, LargeBuffersGoSoonerThanSmallOnes)
{
    OffscreenGL gl;
    FakeFences gpu(gl.api);
    static int s_DeletedCount;
    // Only counts, so the test learns when a buffer is deleted but not which one.
    gl.api.glDeleteBuffers = [](GLsizei, const GLuint*) { ++s_DeletedCount; };
    DataBufferPoolGLES pool(gl.api);
    for (const size_t size : {64, 600000})
    {
        DataBufferGLES* buffer = pool.AcquireDataBuffer(size, kDataBufferVertexStatic);
        buffer->Upload(0, size, nullptr);
        buffer->RecordUse();
        buffer->Release();
    }
    int deletedAfter[2] = {};
    for (int frame = 1; frame <= 100; ++frame)
    {
        pool.AdvanceFrame();
        // All fences are signaled in every frame, so the GPU holds nothing back and age alone
        // decides.
        FakeFences::s_Signaled = FakeFences::s_Inserted;
        // Entry 0 keeps the frame of the first deletion and entry 1 that of the second. Once set,
        // they stay.
        for (int i = 0; i < 2; ++i)
            deletedAfter[i] = deletedAfter[i] == 0 && s_DeletedCount > i ? frame : deletedAfter[i];
    }
    // Every tenth frame looks for them; the first is number 4.
    EXPECT_EQ(deletedAfter[0], 16);
    EXPECT_EQ(deletedAfter[1], 66);
}
