/*
 * Checks how temporary render textures and graphics buffers are pooled: one that came back is lent
 * again for a matching request, and one that is still out is not. Borrow() builds the description,
 * the manager answers it from the pool or makes a texture, and ReleaseTempBuffer() puts it back.
 * The tests share one global manager, so the fixture empties it after each of them.
 */
#include "Runtime/Graphics/RenderBufferManager.h"

#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"

namespace
{
struct RenderBufferManagerTest : testing::Test, CameraSystem
{
    RenderBufferManagerTest() { GetGraphicsCaps().m_MaxRenderTextureSize = 4096; }
    // The manager outlives the fixture, so its textures go here, while the CameraSystem base still
    // exists.
    ~RenderBufferManagerTest() { buffers.Cleanup(); }

    RenderTexture* Borrow(int32_t width, int32_t height, uint32_t flags = kRTFlagsDefault)
    {
        RenderTextureDesc desc;
        desc.width = width;
        desc.height = height;
        desc.depthStencilFormat = kFormatNone;
        desc.flags = flags;
        return buffers.GetTempBufferFromDesc(desc);
    }

    RenderBufferManager& buffers = *RenderBufferManager::Get();
};

TEST_F(RenderBufferManagerTest, LendsWhatCameBackToTheLikeOnly)
{
    RenderTexture* const first = Borrow(256, 128);
    RenderTexture* const second = Borrow(256, 128);
    EXPECT_STREQ(second->GetName(), "TempBuffer 2 256x128");
    EXPECT_TRUE(first != second && first->IsCreated());
    first->SetWrapMode(kTexWrapMirror);
    // If the second release entered the texture twice, two later requests would both get it; the
    // last request of this size below has to get another.
    buffers.ReleaseTempBuffer(first);
    buffers.ReleaseTempBuffer(first); // does no harm
    RenderTexture* const fromScript = Borrow(256, 128, kRTFlagsDefault | kRTFlagCreatedFromScript);
    EXPECT_TRUE(fromScript != first && !fromScript->IsCreated()) << "scripts may want to change it first";
    EXPECT_EQ(Borrow(256, 128), first);
    EXPECT_EQ(first->GetSettings().m_WrapU, kTexWrapClamp);
    EXPECT_NE(Borrow(256, 128), first);

    // A device that lacks something must not make it forget what it has.
    RenderTexture* const scaled = Borrow(64, 64, kRTFlagsDefault | kRTFlagDynamicallyScalable);
    buffers.ReleaseTempBuffer(scaled);
    EXPECT_EQ(Borrow(64, 64, kRTFlagsDefault | kRTFlagDynamicallyScalable), scaled);

    // A script changes what it has given back.
    buffers.ReleaseTempBuffer(fromScript);
    // The width may change because this texture has no surfaces yet. The pool has to go by its
    // present size, 32x128, and not by the one it was lent with.
    fromScript->SetWidth(32);
    EXPECT_EQ(Borrow(32, 128, kRTFlagsDefault | kRTFlagCreatedFromScript), fromScript);
    EXPECT_NE(Borrow(256, 128, kRTFlagsDefault | kRTFlagCreatedFromScript), fromScript);

    buffers.ReleaseTempBuffer(second);
    second->Release();
    EXPECT_TRUE(Borrow(256, 128) == second && second->IsCreated());
    buffers.ReleaseTempBuffer(second);
    // The pool must drop a texture that died in it. Names are compared because a new object could
    // lie at the old address.
    DestroyObjectHighLevel(second);
    EXPECT_STRNE(Borrow(256, 128)->GetName(), "TempBuffer 2 256x128");
    EXPECT_EQ(log.TakeText(), "");
    buffers.ReleaseTempBuffer(&AddTexture(8, 8));
    EXPECT_EQ(log.TakeText(), "Attempting to release a non-temporary RenderTexture as a temporary texture.\n");
}

TEST_F(RenderBufferManagerTest, DestroysWhatNobodyWants)
{
    // Ids are kept instead of pointers, since the objects are looked for after they may be gone.
    const int32_t id = Borrow(16, 16)->GetInstanceID();
    const int32_t lent = Borrow(16, 16)->GetInstanceID();
    buffers.ReleaseTempBuffer(static_cast<RenderTexture*>(Object::FindLoaded(id)));
    // Fifteen rounds with a limit of 15 leave the texture alive, and the sixteenth destroys it.
    // The lent one survives them all and goes with Cleanup().
    for (int frame = 0; frame < 15; ++frame)
        buffers.GarbageCollect(15);
    EXPECT_NE(Object::FindLoaded(id), nullptr);
    buffers.GarbageCollect(15);
    EXPECT_EQ(Object::FindLoaded(id), nullptr);
    EXPECT_NE(Object::FindLoaded(lent), nullptr);
    buffers.Cleanup();
    EXPECT_EQ(Object::FindLoaded(lent), nullptr);
}

TEST_F(RenderBufferManagerTest, TakesSizesFromTheCamera)
{
    // Without a current camera there is no size to derive from, so the answer is null.
    EXPECT_EQ(Borrow(-1, -1), nullptr);
    GetRenderManager().SetCurrentCameraAndStackState(Add().GetInstanceID(), nullptr);
    // Negative sizes divide the camera's 800x600: -2 gives 800 / 2 = 400 and -4 gives 600 / 4 =
    // 150. A height of 0 takes the whole camera size for both sides, so 512x0 becomes 800x600.
    const struct
    {
        int32_t width, height, expectedWidth, expectedHeight;
    } cases[] = {{-1, -1, 800, 600}, {-2, -4, 400, 150}, {0, 0, 800, 600}, {512, 0, 800, 600}};
    for (const auto& size : cases)
    {
        const RenderTexture* texture = Borrow(size.width, size.height);
        EXPECT_EQ(texture->GetDataWidth(), size.expectedWidth) << size.width;
        EXPECT_EQ(texture->GetDataHeight(), size.expectedHeight) << size.height;
    }
    RenderTextureDesc cube;
    cube.dimension = kTexDimCube;
    cube.height = 128;
    EXPECT_EQ(buffers.GetTempBufferFromDesc(cube), nullptr);
}

TEST_F(RenderBufferManagerTest, LendsBuffersThatTheDeviceIsThroughWith)
{
    GfxBuffer* const first = buffers.GetTempGraphicsBuffer(64, kGfxBufferVertex, 16);
    buffers.ReleaseTempGraphicsBuffer(first);
    // This request differs from the first in its last argument alone, which is enough to keep the
    // free buffer from being lent.
    GfxBuffer* const other = buffers.GetTempGraphicsBuffer(64, kGfxBufferVertex, 32);
    EXPECT_NE(other, first);
    EXPECT_EQ(buffers.GetTempGraphicsBuffer(64, kGfxBufferVertex, 16), first);
    buffers.ReleaseTempGraphicsBuffer(first);
    buffers.ReleaseTempGraphicsBuffer(other);
}
} // namespace
