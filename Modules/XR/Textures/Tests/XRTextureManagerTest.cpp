/*
 * Checks that the texture manager only queues requests and carries them out in
 * ProcessTextureRequests, and how textures depend on the sample count and on each other's depth.
 * Ids are handed out at once, but have no texture until the requests are processed.
 */
#include "Modules/XR/Textures/XRTextureManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct XRTextureManagerTest : testing::Test, RenderingSystem
{
    // Runs before the members and the RenderingSystem base are destroyed, so the textures go while
    // rendering still exists.
    ~XRTextureManagerTest() { manager.DestroyAllTextures(); }

    uint32_t Request(const QuarnXRRenderTextureDesc& desc)
    {
        uint32_t id = 0;
        EXPECT_TRUE(manager.RequestCreateTexture(desc, id));
        return id;
    }

    XRTextureManager manager;
    static constexpr QuarnXRRenderTextureDesc kPlain = {.width = 16, .height = 8, .flags = kXRTextureUsesMSAA};
};
} // namespace

TEST_F(XRTextureManagerTest, MakesTexturesAnewForOtherSamples)
{
    const uint32_t left = Request(kPlain);
    QuarnXRRenderTextureDesc desc = kPlain;
    desc.flags = 0;
    const uint32_t plain = Request(desc);
    desc.depthFormat = kXRDepthReference;
    // The right texture has no depth of its own and borrows that of the left one.
    desc.referenceDepthTextureId = left;
    const uint32_t right = Request(desc);
    // Made and destroyed within one batch, so it must never get a texture.
    const uint32_t neverMade = Request(kPlain);
    EXPECT_TRUE(manager.RequestDestroyTexture(neverMade));
    EXPECT_EQ(manager.GetRenderTexture(left), nullptr);
    manager.ProcessTextureRequests();
    EXPECT_FALSE(manager.HasRequests());
    EXPECT_EQ(manager.GetRenderTexture(neverMade), nullptr);
    EXPECT_TRUE(manager.QueryTextureDesc(left, desc));
    EXPECT_EQ(desc.nativeColorTexPtr, manager.GetRenderTexture(left)->GetNativeTexturePtr());
    EXPECT_EQ(manager.GetSharedDepthTexture(right), manager.GetRenderTexture(left));
    EXPECT_TRUE(manager.HasDepth(right));

    const RenderTexture* const old = manager.GetRenderTexture(plain);
    manager.SetMSAALevel(4);
    manager.ProcessTextureRequests();
    // Without kXRTextureUsesMSAA the same object stays. The right one lacks the flag too, yet its
    // depth has 4 samples, because that surface belongs to the left one.
    EXPECT_EQ(manager.GetRenderTexture(plain), old);
    EXPECT_EQ(manager.GetRenderTexture(left)->GetDescriptor().antiAliasing, 4);
    EXPECT_EQ(manager.GetRenderTexture(right)->GetDepthSurface()->samples, 4);

    DestroyObjectHighLevel(manager.GetRenderTexture(plain)); // as scripts can
    EXPECT_EQ(manager.GetRenderTexture(plain), nullptr);
    EXPECT_TRUE(manager.RequestDestroyTexture(left));
    // Asking twice within one batch is allowed, and so is asking for a texture whose object is
    // already gone.
    EXPECT_TRUE(manager.RequestDestroyTexture(left));
    EXPECT_TRUE(manager.RequestDestroyTexture(plain));
    manager.ProcessTextureRequests();
    EXPECT_FALSE(manager.QueryTextureDesc(left, desc));
    EXPECT_EQ(manager.GetSharedDepthTexture(right), nullptr);
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(XRTextureManagerTest, RefusesWhatItCannotRemember)
{
    uint32_t id = 7;
    int count = 0;
    while (manager.RequestCreateTexture(kPlain, id) && count < 1000)
        ++count;
    EXPECT_LT(count, 1000);
    manager.ProcessTextureRequests();
    // The refused request must leave the id of the last accepted one in place. Processing then
    // makes room for new requests.
    EXPECT_TRUE(manager.GetRenderTexture(id));
    EXPECT_TRUE(manager.RequestCreateTexture(kPlain, id));
}
